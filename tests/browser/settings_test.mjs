// The settings page as somebody sees it who looks for one setting.
import assert from "node:assert/strict";
import { panelTest, user } from "./panel.mjs";

panelTest("the page begins with a list that leads to every card", { web_users: { alice: user("alice") } }, async (panel) => {
  const page = await panel.open("/settings", { user: "admin" });
  await panel.picture(page, "settings");
  await page.setViewportSize({ width: 390, height: 780 });
  await page.click("#contents a:has-text('HTTPS')");
  assert.ok(await page.locator("#certificate h2").evaluate((title) => {
    const { x, y } = title.getBoundingClientRect();
    return title.contains(document.elementFromPoint(x + 40, y + 2));
  }), "the title is behind the bar");
  const links = await page.$$eval("#contents a", (all) => all.map((link) => link.hash.slice(1)));
  assert.deepEqual(links, await page.$$eval("main > .card[id]:not(nav)", (all) => all.map((card) => card.id)));
  await page.goto("/settings");
  await page.click("#account a:has-text('Română')");
  await panel.picture(page, "settings-ro");

  const tenant = await panel.open("/settings", { user: "alice", width: 390 });
  assert.equal(await tenant.locator("main > .card").count(), 1);
  await panel.picture(tenant, "settings-tenant");
});
