import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { createServer } from "node:http";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { decline, panelTest, user } from "./panel.mjs";

// What a QR reader makes of a picture, and the code that an authenticator app shows.
const scan = async (element) => {
  const path = join(tmpdir(), "qr.png");  // the folder of this run alone
  await element.screenshot({ path });
  return execFileSync("zbarimg", ["--quiet", "--raw", path], { encoding: "utf8" }).trim();
};
const codeOf = (secret) => execFileSync("oathtool", ["--totp", "--base32", secret], { encoding: "utf8" }).trim();

panelTest("an extension is set up, enrols with a code and syncs from its own origin", { web_users: { alice: user("alice") } }, async (panel) => {
  const page = await panel.open("/passwords", { user: "alice" });
  await panel.picture(page, "passwords-new");
  assert.equal(await scan(page.locator("figure .qr")), "https://extensions.zarnstorage.example/zarnstorage-passwords");
  assert.equal(await page.inputValue("[name=pwm_user]"), "alice");
  await page.click("text=Generate");
  const password = await page.inputValue("[name=pw]");
  assert.equal(password.length, 16);
  await page.click("text=Create access");

  await page.click("text=Enable 2FA");
  const secret = await page.locator(".scan code").textContent();
  assert.equal(await scan(page.locator(".scan .qr")),
               `otpauth://totp/ZarnStorage:Lockhold?secret=${secret}&issuer=ZarnStorage&digits=6&period=30`);
  await panel.picture(page, "passwords-pending");
  await page.fill("[name=code]", codeOf(secret));
  await page.click("text=Confirm & enable");
  await page.locator("text=Disable 2FA").waitFor();

  const elsewhere = createServer((request, reply) => reply.setHeader("Content-Type", "text/html").end("<link rel=icon href=data:>"));
  await new Promise((done) => elsewhere.listen(0, "127.0.0.1", done).unref());
  const extension = await panel.open(`http://127.0.0.1:${elsewhere.address().port}/`);
  const address = await page.locator("#address").textContent();
  const call = (method, path, token, body) => extension.evaluate(async ([url, method, token, body]) => {
    const blob = body?.fill ? "A".repeat(body.fill) : body?.blob;
    const reply = await fetch(url, {
      method, headers: { Authorization: `Bearer ${token}`, "Content-Type": "application/json" },
      body: body && JSON.stringify({ ...body, blob }),
    });
    return { status: reply.status, ...await reply.json() };
  }, [`${address}/api/pw/${path}`, method, token, body]);

  const { token } = await call("POST", "enroll", "", { username: "alice", password, label: "Laptop", totp: codeOf(secret) });
  assert.ok(Number.isSafeInteger((await call("PUT", "vault", token, { blob: "AAE=", base_revision: 0 })).revision));
  assert.equal((await call("GET", "vault", token)).blob, "AAE=");
  const refusals = [
    await call("GET", "meta", "x"),
    await call("PUT", "vault", token, { blob: "", base_revision: 0 }),
    await call("PUT", "vault", token, { fill: 11 << 20, base_revision: 1 }),
  ];
  assert.deepEqual(refusals.map(({ status, error }) => `${status} ${error}`), ["401 unauthorized", "409 conflict", "413 too_large"]);
  // The browser's own complaints about them.
  panel.complaints.splice(0, panel.complaints.length, ...panel.complaints.filter((text) => !/status of (401|409|413)/.test(text)));
  elsewhere.close();
  for (const kept of [password, secret, token]) assert.ok(!panel.log().includes(kept));

  await page.reload();
  await panel.picture(page, "passwords");
  assert.match(await page.locator("#devices tbody").textContent(), /Laptop.*127\.0\.0\.1/);
  for (const button of ["#devices button", "text=Remove access", "text=Disable 2FA", "form[action$=reset-vault] button"])
    await decline(page, button);
  page.once("dialog", (dialog) => dialog.accept());
  await page.click("#devices button");
  await page.locator("text=No browsers enrolled yet.").waitFor();
});
