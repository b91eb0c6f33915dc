// The settings page as somebody sees it who looks for one setting.
import assert from "node:assert/strict";
import { panelTest, passwordOf, user } from "./panel.mjs";

panelTest("the page begins with a list that leads to every card", { web_users: { alice: user("alice") } }, async (panel) => {
  const page = await panel.open("/settings", { user: "admin" });
  await panel.picture(page, "settings");
  await page.setViewportSize({ width: 390, height: 780 });
  await page.click("#contents a:has-text('HTTPS')");
  await page.waitForFunction(() => {  // it scrolls there, and must not end up behind the bar
    const title = document.querySelector("#certificate h2"), { x, y } = title.getBoundingClientRect();
    return title.contains(document.elementFromPoint(x + 40, y + 2));
  });
  const links = await page.$$eval("#contents a", (all) => all.map((link) => link.hash.slice(1)));
  assert.deepEqual(links, await page.$$eval("main > .card[id]:not(nav)", (all) => all.map((card) => card.id)));
  await page.goto("/settings");
  // A refused form is corrected and sent again, and does what was wanted at first.
  for (const [name, tick, field, typed, refusal, corrected, said] of [
    ["firewall", "fw_enable", "allow", "198.51.100.0/24 0.1.2.3/8", "Not a valid IP/CIDR: 0.1.2.3/8", "198.51.100.0/24", "Firewall rules applied and confirmed."],
    ["public_dl", "public_dl_enable", "public_dl_port", "22", "Port not allowed: port 22", "8444", "Apache is not installed"],
  ]) {
    const form = page.locator(`form:has([name=form][value=${name}])`);
    await form.locator(`[name=${tick}]`).check();
    await form.locator(`[name=${field}]`).fill(typed);
    await form.locator("button").click();
    await page.locator(".flash.err", { hasText: refusal }).waitFor();
    await page.waitForLoadState();
    assert.equal(await form.locator(`[name=${field}]`).inputValue(), typed);
    assert.ok(await form.locator(`[name=${tick}]`).isChecked());
    await form.locator(`[name=${field}]`).fill(corrected);
    await form.locator("button").click();
    await page.getByText(said).first().waitFor();
    await page.waitForLoadState();  // what was typed comes back at the end of the page
    assert.ok(await form.locator(`[name=${tick}]`).isChecked());
  }

  // One of yesterday is shown as it is today: else a second click would switch off what somebody has
  // switched on since.
  const firewall = page.locator("#fwform"), list = firewall.locator("[name=allow]"), now = await list.inputValue();
  await firewall.locator("[name=shown]").evaluate((field) => { field.value = "yesterday"; });
  await firewall.locator("[name=fw_enable]").uncheck();
  await list.fill("192.0.2.1");
  await firewall.locator("button").click();
  await page.locator(".flash", { hasText: "This is how they are now" }).waitFor();
  await page.waitForLoadState();
  assert.ok(await firewall.locator("[name=fw_enable]").isChecked());
  assert.equal(await list.inputValue(), now);

  // A test mail takes what is saved: what was typed would be lost, and seem to have been tried.
  const test = page.locator("form:has([value=smtptest]) button");
  await page.fill("#smtphost", "mail.backup.example");
  assert.ok(await test.isDisabled());
  await page.getByText("Save the mail settings first").waitFor();
  for (const [security, port] of [["ssl", "465"], ["none", "25"], ["starttls", "587"]]) {  // as it reads there
    await page.selectOption("#security", security);
    assert.equal(await page.inputValue("#smtpport"), port);
  }
  await page.fill("#smtpport", "2525");
  await page.selectOption("#security", "ssl");
  assert.equal(await page.inputValue("#smtpport"), "2525");
  await page.click("text=Save mail settings");
  await page.locator(".flash.ok", { hasText: "Mail settings saved." }).waitFor();
  assert.ok(await test.isEnabled());

  await page.click("#account a:has-text('Română')");
  await panel.picture(page, "settings-ro");

  const tenant = await panel.open("/settings", { user: "alice", width: 390 });
  assert.equal(await tenant.locator("main > .card").count(), 1);
  await panel.picture(tenant, "settings-tenant");
});

panelTest("what somebody sends after a night undoes nothing of what others have changed", { web_users: { eve: user("eve", "admin") } }, async (panel) => {
  const page = await panel.open("/settings", { user: "admin" }), other = await panel.open("/settings", { user: "eve" });
  const form = (window, name) => window.locator(`form:has([name=form][value=${name}])`);
  const send = async (name) => {  // his session has ended
    await page.context().clearCookies();
    await form(page, name).locator("button").click();
    await page.locator(".flash.err", { hasText: "Your sign-in has ended" }).waitFor();
    await page.fill("#username", "admin");
    await page.fill("#password", passwordOf("admin"));
    await page.press("#password", "Enter");
    await page.waitForURL("**/settings");
    await page.waitForLoadState();
  };
  const limit = form(page, "session_timeout");
  await form(other, "session_timeout").locator("[type=checkbox]").uncheck();
  await form(other, "session_timeout").locator("button").click();
  await other.locator(".flash.ok").waitFor();
  await limit.locator("[type=number]").fill("45");
  await send("session_timeout");
  assert.equal(await limit.locator("[type=number]").inputValue(), "45");
  assert.equal(await limit.locator("[type=checkbox]").isChecked(), false);

  await form(other, "firewall").locator("[name=fw_enable]").check();
  await form(other, "firewall").locator("[name=allow]").fill("198.51.100.0/24");
  await form(other, "firewall").locator("button").click();
  await other.getByText("Firewall rules applied and confirmed.").waitFor();
  const list = form(page, "firewall").locator("[name=allow]");
  await list.fill("192.0.2.1");
  await send("firewall");
  assert.equal(await list.inputValue(), "192.0.2.1");
  await form(page, "firewall").locator("button").click();
  await page.locator(".flash", { hasText: "This is how they are now" }).waitFor();
  await page.waitForLoadState();
  assert.match(await list.inputValue(), /^198\.51\.100\.0\/24/);
  panel.complaints.length = 0;  // the browser names each 400
});
