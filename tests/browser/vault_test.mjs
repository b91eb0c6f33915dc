import assert from "node:assert/strict";
import { mkdirSync, mkdtempSync, readFileSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { decline, drop, panelTest, user } from "./panel.mjs";

panelTest("a vault is created, filled, locked and opened again", { web_users: { alice: user("alice") } }, async (panel) => {
  const page = await panel.open("/vault", { user: "alice" });
  await panel.picture(page, "vault-none");
  assert.equal(await page.locator("[type=password]").count(), 0, "nobody can read what he has to keep");
  await page.click("#generate");
  const passphrase = await page.inputValue("[name=pass]");
  assert.match(passphrase, /^([2-9a-zA-Z]{5}-){4}[2-9a-zA-Z]{5}$/);
  assert.equal(await page.inputValue("[name=pass2]"), passphrase);
  await page.locator("#keepit").waitFor();
  await page.context().grantPermissions(["clipboard-read", "clipboard-write"]);
  await page.click("text=Copy");
  assert.equal(await page.evaluate(() => navigator.clipboard.readText()), passphrase);
  await page.click("form[action$=create] button:not([type])");
  await page.locator(".none").waitFor();
  await panel.picture(page, "vault-empty");

  const photos = join(mkdtempSync(join(tmpdir(), "drop-")), "photos");
  mkdirSync(join(photos, "2026"), { recursive: true });
  for (let i = 0; i < 12; i++) writeFileSync(join(photos, "2026", `Ștefan & Ioana ${i}.jpg`), `picture ${i}`.repeat(1 + i ** 4));
  writeFileSync(join(photos, `${"a very long name ".repeat(12)}.txt`), "text");
  const reloaded = page.waitForNavigation();
  await drop(page, "#drop", [photos]);
  await reloaded;
  assert.equal(await page.locator("#files tbody tr").count(), 13);
  await panel.picture(page, "vault");

  await page.fill("[type=search]", "ioana 7");
  const row = page.locator("#files tbody tr:visible");
  assert.match(await row.textContent(), /photos\/2026\/Ștefan & Ioana 7\.jpg\s*21\.6 kB/);
  const [download] = await Promise.all([page.waitForEvent("download"), row.locator("a").click()]);
  assert.equal(readFileSync(await download.path(), "utf8"), "picture 7".repeat(2402));
  const name = "photos/2026/Ștefan & Ioana 7.jpg";
  assert.equal(await decline(page, "#files tr:not([hidden]) .btn-d"), `Delete the encrypted file '${name}'? This cannot be undone.`);
  page.once("dialog", (dialog) => dialog.accept());
  await row.locator("button").click();
  await page.locator(".flash", { hasText: `File '${name}' deleted.` }).waitFor();
  assert.equal(await page.locator("#files tbody tr").count(), 12);

  // It locks itself half an hour after its last use in any tab. The open page shows it, whatever was begun
  // there, and asks nothing of the panel: that would be a use.
  await page.clock.install();
  await page.reload();
  await page.click("summary");
  await page.locator("#current").pressSequentially(passphrase.slice(0, 9));
  const sent = [], minutes = (count) => page.clock.runFor(count * 60e3);
  page.on("request", (request) => { if (!/^\/(sw.js|static)/.test(new URL(request.url()).pathname)) sent.push(request.url()); });
  await minutes(29);
  const tab = await page.context().newPage();
  await tab.goto("/vault");
  await tab.close();
  await minutes(29);
  assert.equal(await page.locator("#files").count(), 1);
  await decline(page, "#files .btn-d >> nth=0");  // asks nothing of the panel either
  await minutes(2);
  await page.locator(".head .pill", { hasText: "Locked" }).waitFor();
  assert.deepEqual(sent, []);
  assert.equal(await page.locator("#files, #current").count(), 0);
  await panel.picture(page, "vault-locks-itself");
  await page.fill("[name=pass]", passphrase);
  await page.keyboard.press("Enter");
  await page.locator("#files").waitFor();

  await page.click("summary");
  await panel.picture(page, "vault-change");
  for (const name of ["current", "pass", "pass2"]) await page.fill(`details [name=${name}]`, "not the passphrase");
  await page.click("details button:not([type])");
  await page.locator(".flash.err").waitFor();
  await page.waitForLoadState();
  assert.equal(await page.isVisible("#current"), true, "the refused form stays open");
  await page.click("form[action$=lock] button");
  await page.locator("form[action$=unlock]").waitFor();
  await panel.picture(page, "vault-locked");
  await decline(page, "form[action$=reset] button");
  // A password that the browser has filled in by itself isn't what somebody typed.
  await page.fill("[name=pass]", "the panel's own");
  const devtools = await page.context().newCDPSession(page);
  for (const domain of ["DOM", "CSS"]) await devtools.send(`${domain}.enable`);
  const { root } = await devtools.send("DOM.getDocument");
  const { nodeId } = await devtools.send("DOM.querySelector", { nodeId: root.nodeId, selector: "[name=pass]" });
  await devtools.send("CSS.forcePseudoState", { nodeId, forcedPseudoClasses: ["autofill"] });
  let asked = 0;
  page.once("dialog", (dialog) => {
    asked++;
    dialog.accept();
  });
  await page.click(".langs a:text('RO')");
  await page.waitForSelector("html[lang=ro]");
  assert.equal(asked, 0);
  await panel.picture(page, "vault-locked-ro");
  await page.fill("[name=pass]", passphrase);
  await page.keyboard.press("Enter");
  await page.locator("#files").waitFor();
  await page.click("summary");
  await panel.picture(page, "vault-ro");
});
