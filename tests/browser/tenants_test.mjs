// The main job of the box: an administrator makes a tenant, the tenant an FTP account, and a backup
// client uses it at once.
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { existsSync, readFileSync, statSync } from "node:fs";
import { fileURLToPath } from "node:url";
import { panelTest, user } from "./panel.mjs";

const withFtp = fileURLToPath(new URL("../../scripts/with-ftp", import.meta.url));
const run = (program, ...words) => execFileSync(program, words, { encoding: "utf8" });

panelTest("from a new tenant to a stored backup", async (panel) => {
  execFileSync(withFtp, ["2121", "true"], { stdio: "ignore" });  // serves until the private host ends
  const admin = await panel.open("/tenants", { user: "admin" });
  await panel.picture(admin, "tenants-none");
  await admin.fill("[name=username]", "acme");
  await admin.fill("[name=email]", "office@acme.example");
  await admin.click("#tenantpw + button");
  const password = await admin.inputValue("[name=password]");
  assert.match(await admin.innerText("label[for=quota]"), /0 = unlimited/);  // or somebody means "none" by it
  await admin.click("button:has-text('Create tenant')");
  await admin.waitForSelector("text=Tenant 'acme' created.");
  assert.ok(statSync(`${panel.storage}/acme`).isDirectory());

  const tenant = await panel.open("/login");
  await tenant.fill("[name=username]", "acme");
  await tenant.fill("[name=password]", password);
  await tenant.click("button:has-text('Sign in')");
  await tenant.waitForURL("**/terms");
  await tenant.click("button:has-text('I Agree')");
  await tenant.waitForURL(panel.url + "/");
  await panel.picture(tenant, "home-new-tenant");

  await tenant.fill("[name=username]", "laptop");
  await tenant.click("#addpw + button");
  const ftpPassword = await tenant.inputValue("#addpw");
  await tenant.click("button:has-text('Create account')");
  await tenant.waitForSelector("text=FTP account 'laptop' created in folder 'laptop'.");
  assert.match(run("getent", "passwd", "laptop"), /:\/.*\/acme\/laptop:\/usr\/sbin\/nologin$/m);
  assert.match(readFileSync("/etc/vsftpd.userlist", "utf8"), /^laptop$/m);

  const ftp = (...words) => run("curl", "-sSk", ...words, "ftp://localhost:2121/daily/backup.txt");
  const account = `laptop:${ftpPassword}`;
  ftp("--ssl-reqd", "--user", account, "--ftp-create-dirs", "-T", "/etc/hostname");
  assert.equal(ftp("--ssl-reqd", "--user", account), readFileSync("/etc/hostname", "utf8"));
  assert.throws(() => ftp("--ssl-reqd", "--user", "laptop:wrong"), /Access denied/);
  assert.throws(() => ftp("--user", account), /Access denied/);  // in the clear
  await tenant.goto("/browse/laptop/daily");
  await tenant.waitForSelector("text=backup.txt");

  await admin.fill("[name=username]", "rival");
  await admin.fill("[name=email]", "office@rival.example");
  await admin.click("#tenantpw + button");
  await admin.click("button:has-text('Create tenant')");
  await admin.locator("#tenants", { hasText: "rival" }).waitFor();
  await admin.goto("/");
  await admin.fill("#username", "nas");
  await admin.click("#addpw + button");
  await admin.fill("#new_folder", "rival/nas");
  await admin.click("button:has-text('Create account')");
  await admin.waitForSelector("text=FTP account 'nas' created");
  await admin.goto("/tenants");
  const ask = async (name) => {
    await admin.waitForLoadState();  // with the scripts that open the dialog
    await admin.click(`[data-delete=${name}]`);
  };
  await ask("rival");
  await panel.picture(admin, "delete-tenant");
  await admin.click("#delbox >> text=Cancel");
  await ask("rival");
  await admin.click("#delbox >> text=Delete, keep the data");
  await admin.waitForSelector("text=Tenant 'rival' login removed.");
  assert.ok(existsSync(`${panel.storage}/rival`));

  // The dialog has said how a new user gets that name.
  const post = (path, fields) => admin.evaluate(async ([path, fields]) => {
    const reply = await fetch(path, { method: "POST", body: new URLSearchParams(fields) });
    return new DOMParser().parseFromString(await reply.text(), "text/html").querySelector("#flashes .flash")?.textContent;
  }, [path, fields]);
  const rename = () => post("/folders/rename", { path: btoa("rival"), base: "", newname: "former" });
  const again = () => post("/tenants/add", { username: "rival", password: ftpPassword, email: "new@rival.example" });
  assert.match(await again(), /collides/);
  assert.match(await rename(), /nas/);
  assert.match(await post("/users/delete", { username: "nas", purge: "0" }), /nas/);
  assert.match(await rename(), /Folder renamed/);
  assert.match(await again(), /Tenant 'rival' created/);
  await ask("acme");
  await admin.click("#delbox >> text=Delete with all data");
  await admin.waitForSelector("text=Tenant 'acme' deleted with all data (1 FTP account(s) and its folder removed).");
  assert.equal(existsSync(`${panel.storage}/acme`), false);
  await tenant.reload();
  assert.equal(new URL(tenant.url()).pathname, "/login");
});

const many = Object.fromEntries(Array.from({ length: 200 }, (_, i) => [`tenant${i}`, user(`tenant${i}`)]));
panelTest("a box with many tenants", { web_users: many, smtp: { host: "127.0.0.1", port: 1 } }, async (panel) => {
  const admin = await panel.open("/tenants", { user: "admin" });
  assert.equal(await admin.locator("#tenants tbody tr").count(), 200);
  await admin.fill("[data-filter='#tenants']", "tenant19");
  await admin.waitForSelector("text=11/200");
  await panel.picture(admin, "tenants-filtered");
  await admin.goto("/tenants/edit/tenant7");
  await panel.picture(admin, "tenant-edit");
  const sent = [];
  admin.on("request", (request) => { if (request.method() === "POST") sent.push(request.url()); });
  admin.on("dialog", (dialog) => dialog.dismiss());
  for (const mail of ["Reset password", "Send reset link"]) await admin.click(`button:has-text('${mail}')`);
  assert.deepEqual(sent, []);
  await admin.goto("/");
  await panel.picture(admin, "home-admin");
  await admin.goto("/logs");
  await panel.picture(admin, "logs");
});
