// What people do with the FTP accounts that they have.
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { existsSync } from "node:fs";
import { panelTest, user } from "./panel.mjs";

const entry = (name) => execFileSync("getent", ["passwd", name], { encoding: "utf8" }).split(":");
const secret = (name) => execFileSync("getent", ["shadow", name], { encoding: "utf8" });

panelTest("an account gets a new folder and password, and goes", { web_users: { alice: user("alice") } }, async (panel) => {
  const page = await panel.open("/", { user: "alice" });
  for (const name of ["laptop", "phone"]) {
    await page.fill("#username", name);
    await page.click("#addpw + button");
    await page.click("button:has-text('Create account')");
    await page.waitForSelector(`text=FTP account '${name}' created`);
  }
  const row = page.locator("#ftptbl tr", { hasText: "laptop" });

  await row.locator("text=Edit").click();
  await panel.picture(page, "edit-ftp");
  assert.equal(await page.isVisible("#new_folder"), false);
  await page.selectOption("#folder_select", "__new__");
  await page.fill("#new_folder", "backups/work");
  await panel.picture(page, "edit-ftp-new-folder");
  await page.click("button:has-text('Save')");
  await page.waitForSelector("text=Account 'laptop' updated (folder).");
  assert.equal(entry("laptop")[5], `${panel.storage}/alice/backups/work`);

  const before = secret("laptop");
  page.once("dialog", (dialog) => dialog.accept(dialog.defaultValue()));
  await row.locator(".resetpw button").click();
  await page.waitForSelector("text=Password updated for 'laptop'.");
  assert.notEqual(secret("laptop"), before);

  const answers = [true, false];  // delete the account, keep its files
  page.on("dialog", (dialog) => (answers.shift() ? dialog.accept() : dialog.dismiss()));
  await row.locator(".deluser button").click();
  await page.waitForSelector("text=Account 'laptop' deleted. Its folder and data were kept.");
  assert.ok(existsSync(`${panel.storage}/alice/backups/work`));
  answers.push(false);
  await page.locator(".deluser button").click();
  answers.push(true, true);
  await page.locator(".deluser button").click();
  await page.waitForSelector("text=Account 'phone' deleted. Its folder and all data were permanently removed.");
  assert.equal(existsSync(`${panel.storage}/alice/phone`), false);
});
