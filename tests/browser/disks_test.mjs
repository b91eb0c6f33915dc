// New drives become storage, and their data survives being detached, all with the buttons of one page.
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { test } from "node:test";
import { decline, panelTest } from "./panel.mjs";

const root = "/dev/shm/appliance/root";
const inside = (...words) => execFileSync("chroot", [root, "/usr/bin/env", "PATH=/usr/sbin:/usr/bin", ...words], { encoding: "utf8" });
const drives = execFileSync("tests/support/appliance", { encoding: "utf8" }).trim().split(" ");

panelTest("a drive is added and detached", {}, async (panel) => {
  const page = await panel.open("/disks", { user: "admin" });
  const row = (text) => page.locator("tr", { hasText: text });
  const answer = (how) => page.once("dialog", (dialog) => { asked = dialog.message(); return dialog[how](); });
  let asked = "";

  answer("dismiss");
  await row(drives[0]).locator("button").click();
  assert.equal(asked, `This will ERASE ALL DATA on ${drives[0]} (64.0 MB) and add it as new storage. Continue?`);
  await page.click("text=Refresh");
  await page.waitForSelector("text=Storage re-scanned.");
  assert.equal(await row("Available").count(), 2);

  for (const number of [1, 2]) {
    answer("accept");
    await row("Available").first().locator("button").click();
    await page.waitForSelector(`text=datastore${number} added: 64.0 MB of new storage on ${drives[number - 1]}.`);
  }
  writeFileSync(`${root}/storage/datastore1/backup`, "the only copy");
  const source = inside("findmnt", "-no", "SOURCE", "/storage/datastore1").trim();
  inside("umount", "/storage/datastore2");  // its cable is loose
  execFileSync("losetup", ["-d", drives[1]]);
  await page.reload();
  assert.equal(await row("OFFLINE — drive missing").count(), 1);
  const back = execFileSync("losetup", ["--show", "-f", "/dev/shm/drive2"], { encoding: "utf8" }).trim();
  execFileSync("sed", ["-i", `s#${drives[1]}\\b#${back}#`, "/dev/shm/tools/lsblk"]);  // somebody else may have its name
  drives[1] = back;
  inside("partx", "-a", drives[1]);
  await page.reload();
  await panel.picture(page, "disks-in-use");
  assert.equal(await row("Not mounted · /storage/datastore2").locator("button").count(), 0, "it can be erased");
  assert.equal(await row("OFFLINE — not mounted").count(), 1);
  await page.click("text=Refresh");
  await page.waitForSelector("text=Storage re-scanned.");
  assert.equal(await row("Online").count(), 2);
  inside("mount", "-o", "remount,ro", "/storage/datastore2");  // as its errors do it
  await page.reload();
  assert.match(await row("/storage/datastore2").innerText(), /Online · Read-only/);

  inside("sh", "-c", "for name in nas cams; do useradd -M -d /storage/datastore1/$name $name; echo $name >>/etc/vsftpd.userlist; done");
  await page.reload();
  assert.match(await decline(page, "tr:has-text('/storage/datastore1') button"), /left intact\. FTP accounts that live on it: cams, nas\.$/);
  assert.match(await decline(page, "tr:has-text('/storage/datastore2') button"), /left intact\.$/);
  for (const number of [1, 2]) {
    answer("accept");
    await row(`/storage/datastore${number}`).locator("button").click();
    await page.waitForSelector(`text=datastore${number} detached. The disk and its data were left untouched.`);
    assert.ok(!existsSync(`${root}/storage/datastore${number}`));
  }
  inside("mount", source, "/mnt");
  assert.equal(readFileSync(`${root}/mnt/backup`, "utf8"), "the only copy");
  inside("umount", "/mnt");
  assert.equal(await row("Has data").count(), 2);
}, { root, env: { PATH: "/dev/shm/tools:/usr/sbin:/usr/bin", ZARN_STORAGE_ROOT: "/storage" } });

panelTest("where storage lies elsewhere, drives are only shown", {}, async (panel) => {
  const page = await panel.open("/disks", { user: "admin" });
  await page.locator(".flash.err").waitFor();
  assert.ok(await page.locator("tr", { hasText: drives[0] }).count());
  assert.equal(await page.locator("main button").count(), 0);
}, { env: { PATH: "/dev/shm/tools:/usr/sbin:/usr/bin" } });
test.after(() => execFileSync("losetup", ["-d", ...drives]));
