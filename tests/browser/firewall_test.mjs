// The firewall's card and the page that confirms a new list by itself.
import assert from "node:assert/strict";
import { panelTest } from "./panel.mjs";

panelTest("a new list confirms itself through the browser that sent it", async (panel) => {
  const page = await panel.open("/settings", { user: "admin", serviceWorkers: "block" });
  const apply = page.locator("button:has-text('Apply firewall rules')");
  await page.check("[name=fw_enable]");
  await page.fill("[name=allow]", "198.51.100.0/24, 10.0.0.0/0\nbox");
  await apply.click();
  assert.equal(await page.textContent("#fwbad"), "Not a valid IP/CIDR: 10.0.0.0/0, box");
  await panel.picture(page, "settings");
  await page.fill("[name=allow]", "198.51.100.0/24\n2001:db8::/32");
  // Another administrator's list takes its place meanwhile.
  const other = await panel.open("/settings", { user: "admin", serviceWorkers: "block" });
  let letThrough;
  const held = new Promise((done) => { letThrough = done; });
  await page.route("**/settings/fw/confirm*", (route) => held.then(() => route.continue()));
  await apply.click();
  await page.waitForSelector("text=Confirm you are still connected");
  await panel.picture(page, "firewall-confirm");
  await other.check("[name=fw_enable]");
  await other.fill("[name=allow]", "192.0.2.7");
  await other.click("button:has-text('Apply firewall rules')");
  await other.waitForSelector("text=Firewall rules applied and confirmed.");
  letThrough();
  await page.waitForSelector("text=These settings have been changed since you opened the page.");
  await page.waitForURL("**/settings");
  assert.equal(await page.inputValue("[name=allow]"), "192.0.2.7/32\n127.0.0.1/32");

  // On a busy host the page has asked again before the first answer comes.
  let asked = 0, answered;
  const again = new Promise((done) => { answered = done; });
  await page.route("**/settings/fw/confirm*", async (route) => {
    const first = !asked++, response = await route.fetch();
    if (first) await again;
    await route.fulfill({ response });
    answered();
  });
  await page.fill("[name=allow]", "198.51.100.0/24\n2001:db8::/32");
  await apply.click();
  await page.waitForSelector("text=Firewall rules applied and confirmed.");
  assert.equal(await page.isChecked("[name=fw_enable]"), true);
  assert.equal(await page.inputValue("[name=allow]"), "198.51.100.0/24\n2001:db8::/32\n127.0.0.1/32");
  await page.uncheck("[name=fw_enable]");
  await apply.click();
  await page.waitForSelector("text=Access filtering disabled");
});
