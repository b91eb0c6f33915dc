// The reports and the help on a new box and on a full one, and both documents as a reader shows them.
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { appendFileSync, mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { panelTest, pictures, user } from "./panel.mjs";

// Fetches a document with the page's session and keeps it beside the pictures.
async function pdf(page, path, name) {
  const reply = await page.request.get(path);
  assert.equal(reply.headers()["content-type"], "application/pdf");
  const file = join(pictures, `${name}.pdf`);
  writeFileSync(file, await reply.body());
  return { file, text: execFileSync("pdftotext", ["-layout", file, "-"], { encoding: "utf8" }) };
}

panelTest("the reports of a new box", async (panel) => {
  const page = await panel.open("/reports", { user: "admin" });
  for (const text of ["No accounts yet.", "No logins recorded yet."]) assert.ok(await page.isVisible(`text=${text}`), text);
  await panel.picture(page, "reports-empty");
  const { text } = await pdf(page, "/reports/pdf", "report-empty");
  assert.match(text, /Web users +1\n/);
  assert.doesNotMatch(text, /Files per FTP account/);
});

const names = Array.from({ length: 40 }, (_, i) => `tenant${i}`);
const many = Object.fromEntries(names.map((name) => [name, user(name)]));
panelTest("the reports of a box with 40 tenants", { web_users: many }, async (panel) => {
  names.forEach((name, i) => {
    const home = join(panel.storage, name, "backup");
    mkdirSync(home, { recursive: true });
    for (let file = 0; file <= i; file++) writeFileSync(join(home, `${file}.tar`), "x".repeat(1000 * i));
    appendFileSync("/etc/passwd", `${name}-with-a-long-account-name:x:${20000 + i}:20000::${home}:/usr/sbin/nologin\n`);
    appendFileSync("/etc/vsftpd.userlist", `${name}-with-a-long-account-name\n`);
  });
  for (const [name, ip] of [["tenant3", "203.0.113.3"], ["tenant7", "203.0.113.7"], ["tenant7", "2001:db8::7"]])
    await panel.open("/", { user: name, extraHTTPHeaders: { "X-Forwarded-For": ip } });

  const page = await panel.open("/reports", { user: "admin", timezoneId: "Pacific/Auckland" });
  const clock = () => page.textContent("#srvclock");
  const started = await clock();
  await panel.picture(page, "reports");
  await page.waitForFunction((old) => document.getElementById("srvclock").textContent !== old, started);
  assert.ok(Math.abs(Date.parse(await clock()) - Date.parse(started)) < 600e3, "the hour of the browser");

  await page.clock.install();
  await page.reload();
  const shown = Date.parse(await clock());
  await page.clock.fastForward("02:00:00");  // the computer slept
  assert.ok(Date.parse(await clock()) - shown >= 7200e3, "the hour in which the page was opened");

  const rows = page.locator("#histtable tbody tr:visible");
  assert.equal(await rows.count(), 3);
  await page.selectOption("#fuser", "tenant7");
  assert.equal(await rows.count(), 2);
  await page.fill("#fsearch", " 2001:DB8 ");
  assert.equal(await rows.count(), 1);
  await page.fill("#fsearch", "nobody");
  await page.locator("text=No matching entries.").waitFor();
  await page.selectOption("#fuser", "");
  await page.click("#sb >> text=RO");
  await page.goto("/reports");
  await panel.picture(page, "reports-ro");

  const { text } = await pdf(page, "/reports/pdf", "report");
  assert.match(text, /tenant39-with-a-long-account-name +tenant39 +40 /);
});

panelTest("help on a page and in a book", { web_users: { alice: user("alice") }, scheduler_enabled: true }, async (panel) => {
  const admin = await panel.open("/help", { user: "admin" });
  await panel.picture(admin, "help");
  const tenant = await panel.open("/help", { user: "alice" });
  assert.equal(await tenant.locator("h2:has-text('Firewall')").count(), 0);
  await tenant.click("#sb >> text=RO");
  await tenant.goto("/help");
  await panel.picture(tenant, "help-tenant-ro");

  const { file, text } = await pdf(tenant, "/help.pdf", "help-book");
  assert.match(text, /fișiere/);
  const romanian = Number(text.match(/de la pagina (\d+)/)[1]);
  assert.match(text.split("\f")[romanian - 1], /^\s*Română\n[^]*\n.* {8}(\d+) {8}/);
  execFileSync("pdftoppm", ["-r", "60", "-png", file, join(pictures, "help-book")]);
});
