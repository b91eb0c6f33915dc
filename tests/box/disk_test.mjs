// A box whose disk is full, or gone, and an upgrade while people work: nobody loses anything, and
// everybody reads what is wrong.
import assert from "node:assert/strict";
import { spawn, spawnSync } from "node:child_process";
import { mkdtempSync, writeFileSync } from "node:fs";
import https from "node:https";
import { connect } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { address, agree, browser, firstSignIn, inside, install, installLater, open, signIn, status, until, url, within } from "./box.mjs";

const work = mkdtempSync(join(tmpdir(), "disk-"));
const big = join(work, "big.bin"), small = join(work, "small.txt");
writeFileSync(big, Buffer.alloc(24 << 20, "zarn"));
writeFileSync(small, "a letter");

const shell = (script) => inside("sh", "-c", script);
const lftp = (account, commands) =>
  ["-u", account, "-e", `set ssl:verify-certificate no; set net:max-retries 1; set net:timeout 10; ${commands}; exit`, `ftp://${address}`];
const ftp = (account, commands) => spawnSync("lftp", lftp(account, commands), { encoding: "utf8" }).status;

// How the row of an uploaded file ends.
const upload = async (page, file) => {
  await page.setInputFiles("#filepick", file);
  const row = page.locator(".up:is(.done,.bad)").last();
  await row.waitFor({ timeout: 120e3 });
  const text = await row.innerText();
  if (text.includes("✓")) await page.waitForFunction(() => !document.querySelector(".up"));  // it reloads
  return text;
};

test("a box with trouble", async (t) => {
  // One small disk holds the backups and the settings. It can be taken away while the host runs.
  shell(`mkdir -p /disk /storage /etc/quenlo
    mount -t tmpfs -o size=160m,mode=755 disk /disk
    mkdir /disk/storage /disk/settings
    echo '/disk/storage /storage none bind 0 0' >>/etc/fstab
    mount /storage
    mount --bind /disk/settings /etc/quenlo
    systemctl daemon-reload`);
  const admin = await firstSignIn(install());
  const newTenant = async (name) => {
    await admin.goto("/tenants");
    await admin.fill("[name=username]", name);
    await admin.fill("[name=email]", `${name}@b.example`);
    await admin.click("#tenantpw + button");
    const word = await admin.inputValue("[name=password]");
    await admin.click("button:has-text('Create tenant')");
    await admin.waitForLoadState();
    return word;
  };
  const word = await newTenant("acme");
  const page = await open();
  await signIn(page, "acme", word);
  await agree(page);
  await page.fill("[name=username]", "acme-nas");
  await page.click("#addpw + button");
  const account = `acme-nas,${await page.inputValue("#addpw")}`;
  await page.click("button:has-text('Create account')");
  await page.waitForSelector("text=FTP account 'acme-nas' created");
  await page.goto("/browse/acme-nas");
  assert.match(await upload(page, small), /✓/);
  await page.waitForSelector("tr:has-text('small.txt')");

  await t.test("its disk is full to the last byte, and then isn't any more", async (step) => {
    step.after(() => shell("rm -f /disk/filler /storage/acme/acme-nas/big.bin"));
    shell("cat /dev/zero >/disk/filler 2>/dev/null || true");
    await page.goto("/browse/acme-nas");
    assert.match(await upload(page, big), /✗[^]*The disk is full/);
    assert.notEqual(ftp(account, `put ${big}`), 0);
    await newTenant("late");
    await admin.waitForSelector("text=The disk is full");
    assert.equal(shell("ls -A /storage/late"), "", "his name is taken");
    shell("rm /disk/filler");
    await newTenant("late");
    await admin.waitForSelector("text=Tenant 'late' created");
    await page.goto("/browse/acme-nas");
    assert.match(await upload(page, small), /✓/);
  });

  await t.test("its disk is away: nothing is stored elsewhere, and everything is there when it is back", async (step) => {
    step.after(() => shell("mountpoint -q /storage || mount /storage"));
    const names = shell("cd /disk/storage && find . | sort");
    const opened = await admin.context().newPage();
    await opened.goto(`${url}/browse/`);
    for (const change of ["umount -l /storage", "systemctl restart quenlo"]) {
      shell(`${change}; until python3 -c 'import urllib.request as u; u.urlopen("http://127.0.0.1:8000/healthz")' 2>/dev/null; do sleep 0.2; done`);
      await page.goto("/");
      await page.waitForSelector("text=Your files can't be reached at the moment");
      assert.doesNotMatch(await page.innerText("main"), /0 B/);
      await page.fill("[name=username]", "acme-new");
      await page.click("#addpw + button");
      await page.click("button:has-text('Create account')");
      await page.waitForSelector("text=Its disk is missing");
      await page.fill("[name=folder]", "new");
      await page.click("form[action*=folders] button");
      await page.waitForSelector("text=Its disk is missing");
      await admin.goto("/");
      await admin.waitForSelector(".alert b:text-is('/storage')");
      assert.match(await upload(opened, small), /✗[^]*Its disk is missing/);
      for (const each of [page, admin]) {
        await each.goto("/browse/");
        await each.waitForSelector("h1:has-text('A disk is missing')");  // neither "not found" nor "empty"
      }
      assert.notEqual(ftp(account, `put ${small}`), 0);
      assert.equal(shell("ls /storage"), "");
    }
    shell("mount /storage");
    assert.equal(shell("cd /disk/storage && find . | sort"), names);
    await page.goto("/browse/acme-nas");
    await page.waitForSelector("tr:has-text('small.txt')");
    assert.equal(ftp(account, `put ${small} -o back.txt`), 0);
  });

  // What many FTP clients at one address are greeted with.
  const greetings = async () => {
    const lines = Array.from({ length: 60 }, () => connect(21, address));
    const said = await Promise.all(lines.map((line) => new Promise((done) => line.once("data", (text) => done(String(text).slice(0, 3))).on("error", done))));
    lines.forEach((line) => line.destroy());
    return [...new Set(said)].join(" ");
  };

  await t.test("it is upgraded while a backup and an upload run", async () => {
    // As it was before there was room for many clients, and before Apache had a journal of its own. Settings that change while the panel runs are undone
    // by the next that it saves itself.
    shell(`sed -i '/^max_per_ip=/d' /lib/systemd/system/vsftpd.service.d/settings
      rm /etc/apache2/conf-enabled/zarnstorage-room.conf
      rm /lib/systemd/system-generators/zarnstorage-journals
      systemctl daemon-reload
      systemctl restart vsftpd apache2
      systemctl stop 'systemd-journald@*'
      rm -r /run/systemd/journal.apache2
      cat >/root/older <<'END'
#!/usr/bin/python3
import json, sqlite3
box = sqlite3.connect("/etc/quenlo/app.db")
done = json.loads(box.execute("SELECT value FROM settings WHERE key = 'repairs_done'").fetchone()[0])
done = [each for each in done if not each.startswith("2.55-")]
box.execute("UPDATE settings SET value = ? WHERE key = 'repairs_done'", [json.dumps(done)])
box.commit()
END
      chmod +x /root/older
      mkdir -p /run/systemd/system/quenlo.service.d
      printf '[Service]\nExecStartPre=/root/older\n' >/run/systemd/system/quenlo.service.d/older.conf`);
    assert.equal(await greetings(), "220 421");
    await page.goto("/browse/acme-nas");
    const devtools = await page.context().newCDPSession(page);
    await devtools.send("Network.emulateNetworkConditions", { offline: false, latency: 0, downloadThroughput: -1, uploadThroughput: 3 << 20 });
    const client = spawn("lftp", lftp(account, `set net:limit-rate 600000; put ${big} -o backup.bin`));
    const ended = new Promise((done) => client.on("close", done));
    const row = upload(page, big);
    await new Promise((done) => setTimeout(done, 2000));
    const refused = [];  // nobody waits for the end of somebody else's upload
    const upgrade = installLater().finally(() => refused.push("done"));
    while (!refused.includes("done")) if ((await status(`${url}/healthz`)) === "000") refused.push("000");
    await upgrade;
    assert.deepEqual(refused, ["done"]);
    assert.equal(client.exitCode, null, "the backup ended before the upgrade did");
    assert.match(await row, /✓/);
    assert.equal(await ended, 0);
    shell("cd /storage/acme/acme-nas && cmp big.bin backup.bin");
    shell("systemctl reload apache2");  // or it never takes a renewed certificate
  });

  await t.test("200 slow transfers leave room for others", async () => {
    assert.match(shell("apache2ctl -t 2>&1; cat /etc/apache2/conf-enabled/zarnstorage-room.conf"), /Syntax OK[^]*MaxRequestWorkers 2000/);
    const cookies = (await page.context().cookies()).map(({ name, value }) => `${name}=${value}`).join("; ");
    let begun = 0;
    // They take what fits into their buffers, and then nothing.
    const slow = Array.from({ length: 200 }, () =>
      https.get(`${url}/download/acme-nas/big.bin`, { agent: false, rejectUnauthorized: false, headers: { Cookie: cookies } }, (reply) => {
        assert.equal(reply.statusCode, 200);
        begun++;
      }).on("error", () => {}));
    await until(() => begun, 200, 60);
    await within(5e3, async () => assert.equal((await admin.goto("/healthz")).status(), 200));
    slow.forEach((asked) => asked.destroy());
  });
  await t.test("many backup clients share one address", async () => assert.equal(await greetings(), "220"));
});
test.after(() => browser.close());
