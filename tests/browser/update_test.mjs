// The update page, with a server that has nothing to give: what fails is said, and can be tried again.
import assert from "node:assert/strict";
import { createPrivateKey, sign } from "node:crypto";
import { readFileSync } from "node:fs";
import { createServer } from "node:http";
import { panelTest } from "./panel.mjs";

let announced = null;  // the version that the feed tells, signed
const key = createPrivateKey(readFileSync("tests/update/key.pem"));
const feed = createServer((request, reply) => {
  const manifest = { version: announced }, sig = sign(null, Buffer.from(JSON.stringify(manifest)), key).toString("base64");
  reply.writeHead(announced ? 200 : 404).end(JSON.stringify({ ...manifest, sig }));
});
await new Promise((done) => feed.listen(0, "127.0.0.1", done));
feed.unref();
process.env.ZARN_UPDATE_URL = `http://127.0.0.1:${feed.address().port}/version.json`;
const waiting = { update_latest: "2.56", update_url: "x", update_sha256: "x", update_checked_at: Date.now() / 1000,
                  update_fail_count: 5, update_ok_at: Date.now() / 1000 - 5 * 86400 };

panelTest("an update that fails can be tried again", waiting, async (panel) => {
  const page = await panel.open("/", { user: "admin" });
  assert.equal(new URL(page.url()).pathname, "/update");
  await panel.picture(page, "update");
  await page.click("#go");
  await page.waitForSelector("#go:has-text('Try again')");
  assert.equal(await page.textContent("#pstep"), "Update failed");
  assert.doesNotMatch(await page.textContent("#perr"), /^(Update failed)?$/, "it doesn't say why");
  await panel.picture(page, "update-failed");
  await Promise.all([page.waitForRequest("**/update/apply"), page.click("#go")]);
  await page.waitForSelector("#go:has-text('Try again')");
  await page.click("button:has-text('Skip for now')");
  await page.goto("/settings");
  await page.waitForSelector("text=failing for 5 day(s)");
  await panel.picture(page, "settings-update");
});

panelTest("a mandatory one lets its administrator in when it fails, or was withdrawn", { ...waiting, update_mandatory: true }, async (panel) => {
  const other = await panel.open("/", { user: "admin" });
  await other.click("#go");
  await other.click("button:has-text('Skip for now')");
  await other.waitForURL((url) => url.pathname === "/");
  panel.complaints.length = 0;

  announced = "2.55";
  const page = await panel.open("/settings", { user: "admin" });
  await page.click("#go");
  await page.waitForURL((url) => url.pathname === "/");
  await page.goto("/settings");
  assert.equal(new URL(page.url()).pathname, "/settings");
});
