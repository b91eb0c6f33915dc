// Signing in, one's own language and password.
import assert from "node:assert/strict";
import { once } from "node:events";
import http from "node:http";
import net from "node:net";
import { panelTest, passwordOf, user } from "./panel.mjs";

const signIn = async (page, password) => {
  await page.fill("[name=username]", "alice");
  await page.fill("[name=password]", password);
  await page.press("[name=password]", "Enter");
};

panelTest("a tenant signs in, reads Romanian and takes a new password", { web_users: { alice: user("alice") } }, async (panel) => {
  const page = await panel.open("/settings");  // leads back here after signing in
  await panel.picture(page, "sign-in");
  await signIn(page, "a wrong one");
  await page.waitForSelector(".flash.err");
  await panel.picture(page, "sign-in-refused");
  await signIn(page, passwordOf("alice"));
  await page.waitForURL("**/terms");
  await panel.picture(page, "terms");
  await page.click("button:has-text('I Agree')");
  await page.goto("/settings");

  await page.click("text=Română");
  await page.waitForSelector("text=Contul meu");
  await page.reload();
  assert.equal(await page.getAttribute("html", "lang"), "ro");
  await panel.picture(page, "settings-tenant");

  for (const field of ["current", "new1", "new2"])
    await page.fill(`[name=${field}]`, field === "current" ? passwordOf("alice") : "Another-one-2027");
  await page.click("button:has-text('Actualizează parola')");
  await page.waitForSelector(".flash.ok");

  const again = await panel.open("/login");
  await signIn(again, "Another-one-2027");
  await again.waitForURL(panel.url + "/");

  // Without the token that every page carries, nothing changes.
  const forged = await page.evaluate(() => fetch("/settings", { method: "POST", body: new URLSearchParams({ form: "email", email: "x@evil.example" }) }).then((r) => r.status, () => 0));
  assert.equal(forged, 200);  // the page's own script adds it
  const bare = await page.request.post("/settings", { form: { form: "email", email: "x@evil.example" } });
  assert.equal(bare.status(), 400);
});

panelTest("another site's page signs nobody out, in as somebody else, or locks his house out",
          { web_users: { alice: user("alice"), mallory: user("mallory") } }, async (panel) => {
  const page = await panel.open("/", { user: "alice" });
  const evil = http.createServer((_, answer) => answer.setHeader("Content-Type", "text/html").end(
    `<form method=post><input name=username value=mallory><input name=password value="${passwordOf("mallory")}"><button>`)).listen(0, "127.0.0.1");
  try {
    const tab = await page.context().newPage(), site = `http://127.0.0.1:${evil.address().port}`;
    await tab.goto(site);
    await tab.evaluate(async (url) => {
      for (let i = 0; i < 9; i++)
        await fetch(`${url}/login`, { method: "POST", mode: "no-cors", body: new URLSearchParams({ username: "alice", password: `${i}` }) }).catch(() => {});
    }, panel.url);
    for (const path of ["/login", "/folders/create", "/nowhere"]) {
      await tab.goto(site);
      await tab.locator("form").evaluate((form, action) => { form.action = action; }, panel.url + path);
      const answer = tab.waitForResponse(panel.url + path);
      await tab.click("button");
      assert.equal((await answer).status(), 400, path);
      await page.reload();
      await page.waitForSelector("h1:has-text('alice')");
    }
    await panel.open("/", { user: "alice" });  // from a browser that has never been here
  } finally {
    evil.close();
    evil.closeAllConnections();
  }
});

panelTest("an administrator's settings", async (panel) => {
  const page = await panel.open("/settings", { user: "admin" });
  await page.uncheck("[name=session_timeout_enable]");
  await page.click("form:has([name=session_timeout_enable]) button");
  await page.waitForSelector("text=Automatic sign-out settings saved.");
  await panel.picture(page, "settings-admin");
});

const mails = net.createServer().listen(0, "127.0.0.1");
await once(mails, "listening");
mails.unref();
panelTest("whoever has forgotten his password gets a mail",
          { smtp: { host: "127.0.0.1", port: mails.address().port, security: "none", from: "panel@backup.example" } }, async (panel) => {
  const page = await panel.open("/login"), asked = once(mails, "connection");
  await page.click("text=Forgot");
  await page.fill("#username", "admin");
  await page.press("#username", "Enter");
  await page.waitForLoadState();
  (await Promise.race([asked, page.waitForTimeout(15e3).then(() => assert.fail("nobody sends it"))]))[0].destroy();
});

panelTest("a new user generates a password of their own, on a phone",
          { web_users: { alice: { ...user("alice"), must_change_pw: true, email: "" } } }, async (panel) => {
  const page = await panel.open("/login", { width: 390 });
  await page.click("text=RO");
  await page.waitForSelector("text=Autentificare");
  await signIn(page, passwordOf("alice"));
  await page.waitForURL("**/change-password");
  const wish = page.locator(".flash a[href='/settings']");  // for an address, where he couldn't go yet
  assert.equal(await wish.count(), 0);
  await page.click("button:has-text('Generează')");
  const password = await page.inputValue("[name=new1]");
  await panel.picture(page, "change-password");
  await page.click("button:has-text('Setează parola nouă')");
  await page.waitForURL("**/terms");

  const again = await panel.open("/forgot");
  await panel.picture(again, "forgot");
  await again.click("text=Back to sign in");
  await signIn(again, password);
  await again.waitForURL("**/terms");
  assert.equal(await wish.count(), 0);
  await page.click("form[method=post i] button");
  await wish.waitFor();
});
