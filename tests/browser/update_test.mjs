// The update page, with a server that has nothing to give: what fails is said, and can be tried again.
import assert from "node:assert/strict";
import { panelTest } from "./panel.mjs";

process.env.ZARN_UPDATE_URL = "http://127.0.0.1:9/version.json";
const waiting = { update_latest: "2.56", update_url: "x", update_sha256: "x", update_checked_at: Date.now() / 1000,
                  update_fail_count: 5, update_ok_at: Date.now() / 1000 - 5 * 86400 };

panelTest("an update that fails can be tried again", waiting, async (panel) => {
  const page = await panel.open("/", { user: "admin" });
  assert.equal(new URL(page.url()).pathname, "/update");
  await panel.picture(page, "update");
  await page.click("#go");
  await page.waitForSelector("#go:has-text('Try again')");
  assert.notEqual(await page.textContent("#perr"), "");
  assert.equal(await page.textContent("#pstep"), "Update failed");
  await panel.picture(page, "update-failed");
  await page.click("button:has-text('Skip for now')");
  await page.goto("/settings");
  await page.waitForSelector("text=failing for 5 day(s)");
  await panel.picture(page, "settings-update");
});
