// What people do with the FTP accounts that they have.
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { existsSync } from "node:fs";
import { panelTest, user } from "./panel.mjs";

const entry = (name) => execFileSync("getent", ["passwd", name], { encoding: "utf8" }).split(":");
const secret = (name) => execFileSync("getent", ["shadow", name], { encoding: "utf8" });

// What the button beside a new password puts into the clipboard, seen by pasting it somewhere else.
const copied = async (page, box) => {
  await page.context().grantPermissions(["clipboard-read", "clipboard-write"]);
  await page.click(`${box} >> text=Copy`);
  await page.waitForSelector(`${box} >> text=Copied`);
  return page.evaluate(() => navigator.clipboard.readText());
};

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
  await page.waitForLoadState();
  assert.equal(entry("laptop")[5], `${panel.storage}/alice/backups/work`);

  const before = secret("laptop"), sent = [];
  page.on("request", (request) => { if (request.method() === "POST") sent.push(request.url()); });
  // The second of two quick taps may meet the button that has just come there.
  const tapTwice = async (button, box) => {
    const answers = await button.evaluate((button, box) => {
      button.click();
      const answer = document.querySelector(`${box} .ends :last-child`), { x, y } = answer.getBoundingClientRect();
      return document.elementFromPoint(x + 5, y + 5) === answer;
    }, box);
    assert.equal(answers, false);
  };
  for (const no of [() => page.keyboard.press("Escape"), () => page.click("#pwbox >> text=Cancel")]) {
    await tapTwice(row.locator("text=Reset password"), "#pwbox");
    await no();
    assert.equal(await page.isVisible("#pwbox"), false);
  }
  await row.locator("text=Reset password").click();
  await panel.picture(page, "reset-ftp");
  const shown = await page.inputValue("#resetpw");
  assert.equal(await page.evaluate(() => getSelection().toString()), shown, "ready to be copied");
  assert.equal(await copied(page, "#pwbox"), shown);
  assert.deepEqual(sent, []);
  await page.click("#pwbox >> text=Set new password");
  await page.waitForSelector("text=Password updated for 'laptop'.");
  await page.waitForLoadState();
  assert.notEqual(secret("laptop"), before);

  sent.length = 0;
  for (const no of [() => page.keyboard.press("Escape"), () => page.click("#delbox >> text=Cancel")]) {
    await tapTwice(row.locator("text=Delete"), "#delbox");
    for (const key of ["Enter", "Enter"]) await page.keyboard.press(key);  // two quick OKs
    await no();
    assert.equal(await page.isVisible("#delbox"), false);
  }
  assert.deepEqual(sent, []);
  await row.locator("text=Delete").click();
  await panel.picture(page, "delete-ftp");
  await page.click("#delbox >> text=Delete, keep the data");
  await page.waitForSelector("text=Account 'laptop' deleted. Its folder and data were kept.");
  await page.waitForLoadState();
  assert.ok(existsSync(`${panel.storage}/alice/backups/work`));
  await page.click("#ftptbl >> text=Delete");
  await page.click("#delbox >> text=Delete with all data");
  await page.waitForSelector("text=Account 'phone' deleted. Its folder and all data were permanently removed.");
  assert.equal(existsSync(`${panel.storage}/alice/phone`), false);
});
