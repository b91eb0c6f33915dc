// The home page of a new box, a small one and a large one.
import assert from "node:assert/strict";
import { appendFileSync, mkdirSync, truncateSync, writeFileSync } from "node:fs";
import { decline, panelTest, user } from "./panel.mjs";

const tenants = (names, more) => Object.fromEntries(names.map((name) => [name, { ...user(name), quota_gb: 10, ...more }]));
const fromOutside = { extraHTTPHeaders: { "X-Forwarded-For": "203.0.113.7" } };

// FTP accounts as the panel would make them, without the wait for hundreds of them.
function addAccounts(panel, homes) {
  homes.forEach((home, i) => {
    const name = home.replaceAll("/", "-");
    mkdirSync(`${panel.storage}/${home}`, { recursive: true });
    appendFileSync("/etc/passwd", `${name}:x:${20000 + i}:20000::${panel.storage}/${home}:/usr/sbin/nologin\n`);
    appendFileSync("/etc/vsftpd.userlist", name + "\n");
  });
}
function store(panel, path, megabytes) {
  writeFileSync(`${panel.storage}/${path}`, "");
  truncateSync(`${panel.storage}/${path}`, megabytes * 2 ** 20);
}

panelTest("the home page of a new box", async (panel) => {
  const page = await panel.open("/", { user: "admin" });
  for (const text of ["No FTP accounts yet.", "No folders yet.", "No logins recorded yet."])
    assert.ok(await page.isVisible(`text=${text}`), text);
  assert.equal(await page.locator("table").count(), 0);
  await panel.picture(page, "home-empty");
});

const three = { ...tenants(["acme", "birch"]), ...tenants(["cedar"], { quota_gb: 1 }) };
panelTest("the home page of a box with three tenants",
          { web_users: three, quota_vault_notice: ["cedar"] }, async (panel) => {
  addAccounts(panel, ["acme/laptop", "acme/a-server-with-a-rather-long-name", "birch", "cedar/nas"]);
  mkdirSync(`${panel.storage}/datastore1`);
  mkdirSync(`${panel.storage}/photos of <b>2026`);
  store(panel, "acme/laptop/disk.img", 3500);
  store(panel, "cedar/nas/disk.img", 1100);

  const admin = await panel.open("/", { user: "admin", ...fromOutside });
  assert.match(await admin.textContent(".alert"), /cedar.*No grace period is set/s);
  assert.equal(await admin.locator("#ftptbl tbody tr").count(), 4);
  assert.equal(await admin.locator(".delfolder").count(), 1);  // neither the disk nor the tenants' homes
  await panel.picture(admin, "home-three");
  assert.equal(await decline(admin, ".delfolder button"),
               "Delete folder 'photos of <b>2026' and everything inside it? This cannot be undone.");
  admin.once("dialog", (dialog) => dialog.accept());
  await admin.click(".delfolder button");
  await admin.waitForSelector(".flash.ok");
  assert.equal(await admin.locator(".delfolder").count(), 0);

  const over = await panel.open("/", { user: "cedar" });
  await over.click("#sb >> text=RO");
  await over.waitForSelector(".alert >> text=Accesul tău FTP este suspendat");
  await panel.picture(over, "home-suspended-ro");

  await admin.goto("/tenants");
  assert.ok(await admin.isVisible("tr:has-text('cedar') >> text=Suspended"));
  await panel.picture(admin, "tenants-three");
  await admin.click("#sb >> text=RO");
  for (const [path, name] of [["/", "home"], ["/tenants", "tenants"], ["/tenants/edit/cedar", "tenant-edit"],
                              ["/users/edit?username=acme-laptop", "edit-ftp"], ["/logs", "logs"], ["/settings", "settings"]]) {
    await admin.goto(path);
    await panel.picture(admin, `${name}-ro`);
  }
  await admin.goto("/logs");
  await decline(admin, "#purge button");

  const tenant = await panel.open("/", { user: "acme", ...fromOutside });
  assert.match(await tenant.textContent(".sov"), /3\.4 GB.*10\.0 GB.*34\.2%/s);
  assert.equal(await tenant.locator("#ftptbl tbody tr").count(), 2);
  assert.ok(await tenant.isVisible("text=203.0.113.7"));
  await panel.picture(tenant, "home-tenant");
});

const many = Array.from({ length: 200 }, (_, i) => `tenant${i}`);
panelTest("the home page of a box with 200 tenants", { web_users: tenants(many) }, async (panel) => {
  addAccounts(panel, many.map((name) => `${name}/backup`));
  const page = await panel.open("/", { user: "admin" });
  assert.equal(await page.locator("#ftptbl tbody tr").count(), 200);
  let least = Infinity;  // on a busy machine any one may take long
  for (let left = 6; left && least >= 3000; left--) {
    const started = Date.now();
    await page.reload();
    least = Math.min(least, Date.now() - started);
  }
  assert.ok(least < 3000, `it takes its time: ${least} ms`);
  await panel.picture(page, "home-many");
  await page.fill("[data-filter]", "tenant199");
  assert.equal(await page.locator("#ftptbl tbody tr:visible").count(), 1);
});
