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
  // Another list may have taken its place: a refused confirmation confirms nothing.
  await page.route("**/settings/fw/confirm*", (route) => route.fulfill({ json: { ok: false } }));
  const refused = page.waitForResponse("**/settings/fw/confirm*");
  await apply.click();
  await (await refused).finished();
  await panel.picture(page, "firewall-confirm");
  assert.equal(await page.textContent("#said"), "");
  await page.unroute("**/settings/fw/confirm*");
  await page.waitForSelector("text=Firewall rules applied and confirmed.");
  assert.equal(await page.isChecked("[name=fw_enable]"), true);
  assert.equal(await page.inputValue("[name=allow]"), "198.51.100.0/24\n2001:db8::/32\n127.0.0.1/32");
  await page.uncheck("[name=fw_enable]");
  await apply.click();
  await page.waitForSelector("text=Access filtering disabled");
});
