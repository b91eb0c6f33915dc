// A plain Debian becomes the appliance by its package alone, and serves real clients over its network.
import assert from "node:assert/strict";
import { spawn, spawnSync } from "node:child_process";
import { mkdirSync, mkdtempSync, readFileSync, statSync, truncateSync, writeFileSync } from "node:fs";
import https from "node:https";
import net from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { test } from "node:test";
import tls from "node:tls";
import { address, browser, firstSignIn, inside, install, newTenant, restart, run, status, until, url } from "./box.mjs";

const work = mkdtempSync(join(tmpdir(), "box-"));

// lftp speaks TLS when the server offers it; `tls` false insists on plain FTP.
const ftp = (account, commands, tls = true) =>
  spawnSync("lftp", ["-u", account, "-e", `set ssl:verify-certificate no; set ftp:ssl-allow ${tls}; set net:max-retries 1; set net:timeout 10; ${commands}; exit`, `ftp://${address}`], { encoding: "utf8" });

const healthy = () => run("curl", "-sSkf", "--retry", "30", "--retry-all-errors", "--retry-delay", "1", `${url}/healthz`);

const begins = (upload) => inside("timeout", "30", "sh", "-c", `until [ -s /storage/acme/acme-nas/${upload} ]; do sleep 0.1; done`);

// A session in which one command follows another; each gives the reply's number.
const ftpSession = async (account) => {
  const line = net.connect(21, address), replies = createInterface({ input: line })[Symbol.asyncIterator]();
  const reply = async () => {
    for (;;) {
      const { value = "" } = await replies.next();
      if (!/^\d+-/.test(value)) return value.slice(0, 3);
    }
  };
  const say = (command) => (line.write(`${command}\r\n`), reply());
  await reply();
  const [name, word] = account.split(",");
  await say(`USER ${name}`);
  assert.equal(await say(`PASS ${word}`), "230");
  return { say, end: () => line.destroy() };
};

test("the appliance, from its package to a restored backup", async (t) => {
  inside("ln", "-sf", "/usr/share/zoneinfo/Europe/Bucharest", "/etc/localtime");
  // The disk of the settings is away at first, then full. There is room when the host has started anew.
  inside("mkdir", "/etc/quenlo");
  inside("sh", "-c", "echo settings /etc/quenlo tmpfs size=4k,mode=700 0 0 >>/etc/fstab; systemctl daemon-reload");
  assert.throws(install);
  assert.equal(inside("ls", "/etc/quenlo"), "");
  inside("mount", "/etc/quenlo");
  inside("sh", "-c", "echo >/etc/quenlo/full");
  assert.throws(install);
  inside("mount", "-o", "remount,size=1g", "/etc/quenlo");
  inside("systemctl", "daemon-reload");
  inside("systemctl", "start", "multi-user.target");
  // The power goes as soon as there are settings: somebody still has to learn the password.
  inside("sh", "-c", "setsid dpkg --configure zarnstorage & until [ -e /etc/quenlo/config.json ]; do :; done; kill -9 -$!; wait");
  const said = inside("dpkg", "--configure", "zarnstorage");
  assert.match(said, /https:\/\/10\.77\.0\.2:8443/);
  for (const typed of [`http://${address}/`, `https://${address}/browse/100%25%20sure?sort=a%26b`])
    assert.equal(run("curl", "-sk", "-o", "/dev/null", "-w", "%{redirect_url}", typed), typed.replace(/^.*?2(?=\/)/, url));

  const admin = await firstSignIn(said);
  const accounts = {};
  const tenants = {};
  for (const name of ["acme", "rival"])
    ({ page: tenants[name], account: accounts[name] } = await newTenant(admin, name));

  mkdirSync(join(work, "backup/deep"), { recursive: true });
  writeFileSync(join(work, "backup/deep/poză.txt"), "a picture");
  writeFileSync(join(work, "backup/deep/.hidden"), "settings");
  writeFileSync(join(work, "backup/deep/log.txt"), Buffer.alloc(3 << 20, "a line\n"));
  writeFileSync(join(work, "backup/big"), Buffer.alloc(20 << 20, "zarn"));
  await t.test("a backup over FTPS comes back as it was", () => {
    const stored = ftp(accounts.acme, `mirror -R ${work}/backup backup`);
    assert.equal(stored.status, 0, stored.stderr);
    const fetched = ftp(accounts.acme, `mirror backup ${work}/restored`);
    assert.equal(fetched.status, 0, fetched.stderr);
    run("diff", "-r", join(work, "backup"), join(work, "restored"));
    const age = Date.now() - statSync(join(work, "restored/big")).mtimeMs;
    assert.ok(Math.abs(age) < 600e3, `a new file seems to be ${age} ms old`);
    // Many backup programs begin a new TLS session for each file.
    const [name, word] = accounts.acme.split(",");
    run("python3", "-c", `import ftplib, io, sys
client = ftplib.FTP_TLS(*sys.argv[1:])
client.prot_p()
client.storbinary("STOR of-a-script", io.BytesIO(b"x"))`, address, name, word);
  });
  await t.test("plain FTP is refused until an administrator allows it", async () => {
    assert.notEqual(ftp(accounts.acme, "ls", false).status, 0);
    const encryptsOnlyThePassword = () =>
      spawnSync("curl", ["-sk", "--ftp-ssl-control", "-u", accounts.acme.replace(",", ":"), "-T", join(work, "backup/big"), `ftp://${address}/`]).status;
    assert.notEqual(encryptsOnlyThePassword(), 0);
    await admin.goto("/settings");
    await admin.check("[name=allow_plain_ftp]");
    await admin.click("button:has-text('Save FTP encryption setting')");
    await admin.waitForSelector("text=Plaintext FTP is now allowed");
    const stored = ftp(accounts.acme, `mirror -R ${work}/backup plain`, false);
    assert.equal(stored.status, 0, stored.stderr);
    assert.equal(encryptsOnlyThePassword(), 0);
  });
  await t.test("an FTP session stays at home, and disks come and go around it", async () => {
    const shell = (script) => inside("sh", "-c", script);
    const home = "/storage/acme/acme-nas", store = "/storage/datastore9";
    const plug = (place, folder) => shell(`mkdir -p ${place} && mount -t tmpfs -o mode=755 disk ${place} && install -d -o acme-nas ${place}/${folder}`);
    const views = async () => shell("lsns -nt mnt -o COMMAND | grep -c vsftpd").trim();
    const first = await ftpSession(accounts.acme);
    await first.say("MKD sub");
    await first.say("CWD sub");
    shell(`mv ${home}/sub /storage/acme/out`);
    plug(`${home}/disk`, "new");
    for (const [command, reply] of [["CWD ..", "550"], ["MKD here", "257"], ["CWD /disk/new", "250"]])
      assert.equal(await first.say(command), reply, command);
    assert.throws(() => shell(`umount ${home}/disk`), /busy/);
    await first.say("CWD /");
    shell(`umount ${home}/disk && rmdir ${home}/disk && rm -r /storage/acme/out`);
    assert.equal(await views(), "2");
    shell("pkill -KILL -u acme-nas");
    await until(views, "1", 10);

    // Who lives on a disk keeps it in use while he is signed in. When it was pulled out and comes back, the next finds it.
    plug(store, "home/old");
    shell(`chown acme-nas ${store}/home; usermod -d ${store}/home acme-nas`);
    const old = await ftpSession(accounts.acme);
    assert.throws(() => shell(`umount ${store}`), /busy/);
    shell(`umount -l ${store}`);
    plug(store, "home/new");
    const next = await ftpSession(accounts.acme);
    for (const [session, command, reply] of [[old, "CWD /new", "550"], [old, "CWD /old", "250"], [next, "CWD /new", "250"], [next, "CWD /old", "550"]])
      assert.equal(await session.say(command), reply, command);
    old.end();
    next.end();
    await until(views, "1", 10);
    shell(`umount ${store} && rmdir ${store}; usermod -d ${home} acme-nas`);
  });
  await t.test("an FTP session that gets out of its home finds nothing to change or to steal", async () => {
    inside("sed", "-i", "/pam_ftp_home/d", "/etc/pam.d/zarnstorage-ftp");
    await assert.rejects(ftpSession(accounts.acme), "nothing keeps it in its home");
    inside("sh", "-c", "sed -i /^local_root/d /etc/vsftpd.conf; systemctl restart vsftpd; until ss -Hltn sport = :21 | grep -q .; do sleep 0.1; done");  // now it gets out
    inside("mkdir", "-p", "-m", "700", "/storage/.zarn-jobs/acme");
    const { say, end } = await ftpSession(accounts.acme);
    await say("MKD sub");
    await say("CWD sub");
    inside("mv", "/storage/acme/acme-nas/sub", "/storage/acme/out");
    inside("sh", "-c", "mkdir /storage/datastore9 && mount -t tmpfs -o mode=777 later /storage/datastore9");
    for (let i = 0; i < 9; i++) await say("CWD ..");
    assert.equal(await say("SIZE etc/passwd"), "213", "it hasn't got out");
    const told = {};
    for (const command of ["CWD etc/quenlo", "CWD storage/.zarn-tmp", "CWD storage/.zarn-jobs/acme", "CWD proc", "MKD run/lock/x", "MKD dev/shm/x",
                           "MKD tmp/x", "MKD storage/datastore9/x"])
      told[command] = await say(command);
    end();
    inside("/opt/zarnstorage/deploy/set-up-ftp-sign-ins");
    assert.deepEqual(told, { "CWD etc/quenlo": "550", "CWD storage/.zarn-tmp": "550", "CWD storage/.zarn-jobs/acme": "550", "CWD proc": "550",
                             "MKD run/lock/x": "550", "MKD dev/shm/x": "550", "MKD tmp/x": "257", "MKD storage/datastore9/x": "257" });
    inside("sh", "-c", "! test -e /tmp/x && test -e /storage/datastore9/x && umount /storage/datastore9 && rmdir /storage/datastore9 /storage/acme/out");
  });
  await t.test("clients mirror, delete and fetch without an error", () => {
    for (const commands of [`mirror -R ${work}/backup twice; rm twice/big`, `mirror -R --delete ${work}/restored/deep twice`, `mirror --delete twice ${work}/again`]) {
      const said = ftp(accounts.acme, commands);
      assert.deepEqual([said.status, said.stderr], [0, ""], commands);
    }
    run("diff", "-r", join(work, "backup/deep"), join(work, "again"));
    const curl = (...words) =>
      run("curl", "-sSk", "--ssl-reqd", "-u", accounts.acme.replace(",", ":"), ...words, `ftp://${address}/new/folder/big`);
    curl("--ftp-create-dirs", "-T", join(work, "backup/big"));
    curl("-o", join(work, "fetched"));
    run("cmp", join(work, "fetched"), join(work, "backup/big"));
  });
  await t.test("a backup outlives a restart and an upgrade of the FTP service", async () => {
    // A box from before sessions had their own view of the host gets it by an update from the panel.
    const unit = "/lib/systemd/system/vsftpd.service.d/zarnstorage.conf";
    inside("sh", "-c", `echo '[Service]' >${unit} && systemctl daemon-reload && systemctl restart vsftpd`);
    const update = "touch /opt/zarnstorage/deploy/to-do && systemctl restart quenlo && until systemctl show vsftpd | grep -q ^ReadOnlyPaths=/ ; do sleep 0.2; done; sleep 1";
    for (const change of [["sh", "-c", update], ["systemctl", "restart", "vsftpd"], ["apt-get", "install", "-y", "--reinstall", "vsftpd"]]) {
      const client = spawn("lftp", ["-u", accounts.acme, "-e", `set ssl:verify-certificate no; set net:max-retries 1; set net:timeout 300; set net:limit-rate 5000000; put ${work}/backup/big -o slow; exit`, `ftp://${address}`]);
      const ended = new Promise((resolve) => client.on("close", resolve));
      begins("slow");
      client.kill("SIGSTOP");  // however long the change takes
      inside(...change);
      client.kill("SIGCONT");
      assert.equal(await ended, 0, change.join(" "));
      inside("cmp", "/storage/acme/acme-nas/slow", "/storage/acme/acme-nas/backup/big");
      inside("rm", "/storage/acme/acme-nas/slow");
    }
  });
  await t.test("FTP accounts don't get in through SSH", () => {
    inside("apt-get", "install", "-y", "--no-install-recommends", "openssh-server");
    const [name, word] = accounts.acme.split(","), ask = join(work, "ask");
    writeFileSync(ask, `#!/bin/sh\necho '${word}'\n`, { mode: 0o755 });
    // -N asks for no shell; the tunnel alone would reach the panel behind its front end. Who gets in
    // leaves at once.
    const tunnel = () =>
      spawnSync("ssh", ["-N", "-o", "PermitLocalCommand=yes", "-o", "LocalCommand=kill $PPID", "-L", "9021:127.0.0.1:8000", "-o", "StrictHostKeyChecking=no", "-o", "UserKnownHostsFile=/dev/null",
                        "-o", "NumberOfPasswordPrompts=1", "-v", `${name}@${address}`],
                { encoding: "utf8", timeout: 60e3, env: { ...process.env, SSH_ASKPASS: ask, SSH_ASKPASS_REQUIRE: "force" } }).stderr;
    const rule = "/etc/ssh/sshd_config.d/zarnstorage-ftp.conf";
    assert.match(tunnel(), /Permission denied/);
    // An administrator's own settings don't look into that folder; an upgrade sees to it.
    inside("sh", "-c", "sed -i /^Include/d /etc/ssh/sshd_config && /opt/zarnstorage/deploy/set-up-host && systemctl restart ssh");
    assert.match(tunnel(), /Permission denied/);
    inside("sh", "-c", `mv ${rule} /root/rule && systemctl restart ssh`);
    assert.match(tunnel(), /Authenticated to/, "it isn't our rule that keeps them out");
    inside("sh", "-c", `mv /root/rule ${rule} && systemctl restart ssh`);
  });
  await t.test("the panel shows it to its owner alone", async () => {
    const page = tenants.acme;
    await page.goto("/browse/acme-nas/backup");
    const [download] = await Promise.all([page.waitForEvent("download"), page.click("text=big")]).catch(async () => {
      const link = page.locator("a[href*='/download']").first();
      return Promise.all([page.waitForEvent("download"), link.click()]);
    });
    assert.ok(readFileSync(await download.path()).equals(readFileSync(join(work, "backup/big"))));
    const log = await page.request.get("/download/acme-nas/backup/deep/log.txt");
    assert.equal(log.headers()["content-length"], String(3 << 20), "nobody sees how long it takes");
    assert.equal((await tenants.rival.goto("/browse/acme-nas/backup")).status(), 404);
    inside("mkdir", "/storage/acme/100% sure");
    assert.equal((await page.goto("/browse/100%25%20sure")).status(), 200);
    const seen = ftp(accounts.rival, `put ${work}/backup/big -o own; cd ..; ls -a; ls /`);
    assert.equal(seen.status, 0, seen.stderr);
    assert.match(seen.stdout, / own\n/);
    assert.doesNotMatch(seen.stdout, /backup|acme/);
  });
  await t.test("the front end's log holds no links, which open files to everybody", async () => {
    const log = inside("journalctl", "--namespace=apache2", "-t", "apache2");
    assert.match(log, /:8443 10\.77\.0\.1 .* 200 /);
    assert.doesNotMatch(log, /browse|download/);
    // Nor does its list of errors, when the panel dies over an answer.
    inside("pkill", "-STOP", "-x", "zarnstorage");
    const cut = ["dl/secret", "help"].map((path) => status(`${url}/${path}`));
    await new Promise((done) => setTimeout(done, 2000));
    inside("pkill", "-9", "-x", "zarnstorage");
    const answers = await Promise.all(cut);
    healthy();
    assert.deepEqual(answers, ["502", "502"]);
    const errors = inside("journalctl", "--namespace=apache2", "-p", "err");
    assert.match(errors, /\/help/);
    assert.doesNotMatch(errors, /secret/);
  });
  await t.test("accounts of the host itself are no FTP accounts", () => {
    inside("sh", "-c", "useradd -m someone && echo someone:secret-word | chpasswd");
    assert.notEqual(ftp("someone,secret-word", "ls").status, 0);
  });
  await t.test("an upload beyond the quota is refused before it is sent", async () => {
    const huge = join(work, "huge");
    writeFileSync(huge, "");
    truncateSync(huge, 3 * 2 ** 30);
    const page = tenants.acme;
    const cookies = (await page.context().cookies()).map(({ name, value }) => `${name}=${value}`).join("; ");
    const token = await page.getAttribute("meta[name=csrf-token]", "content");
    const [status, sent] = run("curl", "-sk", "-o", join(work, "answer"), "-w", "%{http_code} %{size_upload}", "-H", `Cookie: ${cookies}`,
                               "-H", `X-CSRF-Token: ${token}`, "-F", `file=@${huge}`, `${url}/upload?base=&xhr=1`).split(" ");
    assert.equal(status, "413", readFileSync(join(work, "answer"), "utf8"));
    assert.ok(sent < 64 << 20, `${sent} bytes were sent`);
  });
  await t.test("a tenant over its quota loses FTP until there is room again", async () => {
    const page = tenants.acme, suspended = page.locator("text=Your FTP access is suspended");
    inside("truncate", "-s", "2G", "/storage/acme/acme-nas/huge");
    await page.goto("/");  // looks at once, and not only every two minutes
    assert.equal(await suspended.count(), 1);
    assert.notEqual(ftp(accounts.acme, "ls").status, 0);
    assert.equal(ftp(accounts.rival, "ls").status, 0);
    inside("rm", "/storage/acme/acme-nas/huge");
    await page.reload();
    assert.equal(await suspended.count(), 0);
    assert.equal(ftp(accounts.acme, "ls").status, 0);
  });
  await t.test("requests that only trickle in keep nobody out", async () => {
    const slow = Array.from({ length: 160 }, () => {
      const line = tls.connect({ host: address, port: 8443, rejectUnauthorized: false }).on("error", () => {});
      line.write("POST /login HTTP/1.1\r\nHost: box\r\nContent-Length: 50000\r\n\r\n");
      return line;
    });
    const trickle = setInterval(() => slow.forEach((line) => line.writable && line.write("x")), 1000);
    await new Promise((done) => setTimeout(done, 5000));
    const status = await new Promise((done, fail) =>
      https.get(`${url}/healthz`, { rejectUnauthorized: false, timeout: 60e3 }, (reply) => done(reply.statusCode))
        .on("timeout", () => fail(new Error("nobody else is answered"))).on("error", fail));
    clearInterval(trickle);
    slow.forEach((line) => line.destroy());
    assert.equal(status, 200);
  });
  await t.test("a killed panel comes back, an upgrade keeps everything", async () => {
    assert.notEqual(inside("systemctl", "show", "-P", "SubState", "zarn-watchdog.timer"), "elapsed\n", "the watchdog never looks");
    inside("pkill", "-9", "-x", "zarnstorage");
    healthy();
    // However long it can't start, it does as soon as it can.
    inside("sh", "-c", "cd /opt/zarnstorage && mv zarnstorage away && pkill -9 -x zarnstorage; sleep 12; mv away zarnstorage");
    healthy();
    const looks = (count) => { for (let look = 0; look < count; look++) inside("systemctl", "start", "zarn-watchdog"); };
    looks(1);
    inside("systemctl", "stop", "quenlo");
    looks(3);
    inside("sh", "-c", "! systemctl is-active quenlo && systemctl start quenlo");
    inside("sh", "-c", "echo '# mine' >>/etc/vsftpd.conf");
    inside("systemctl", "mask", "--now", "openntpd");
    inside("systemctl", "disable", "--now", "zarn-watchdog.timer", "apache2");
    assert.doesNotMatch(install(), /password/);
    inside("grep", "-q", "^# mine", "/etc/vsftpd.conf");
    assert.match(inside("zarnstorage-rescue", "rival"), /^New password of rival/);
    // Other tests run a build in which a guess costs next to nothing.
    assert.equal(inside("sh", "-c", "grep -aohE 'scrypt:[0-9]+' /etc/quenlo/app.db* | sort -u").trim(), "scrypt:32768");
    inside("grep", "-q", "^force_local_logins_ssl=NO", "/etc/vsftpd.conf");
    inside("sh", "-c", "! systemctl is-active openntpd zarn-watchdog.timer apache2 && ! systemctl is-enabled zarn-watchdog.timer");
    inside("systemctl", "enable", "--now", "apache2");
    healthy();
    await tenants.acme.goto("/browse/acme-nas/backup");
    await tenants.acme.waitForSelector("text=big");
  });
  await t.test("FTP can write wherever the storage is, and where accounts lived before the panel", () => {
    const place = "/etc/systemd/system/quenlo.service.d/place.conf";
    const move = (home, change) => {
      inside("sh", "-c", `${change} && usermod -d ${home} acme-nas && systemctl daemon-reload && systemctl restart quenlo`);
      healthy();
      const stored = ftp(accounts.acme, `put ${work}/backup/deep/log.txt`);
      assert.equal(stored.status, 0, stored.stderr);
      inside("rm", `${home}/log.txt`);
    };
    move("/srv/other/acme/acme-nas", `cp -a /storage /srv/other && mkdir -p /etc/systemd/system/quenlo.service.d && printf '[Service]\\nEnvironment=ZARN_STORAGE_ROOT=/srv/other\\n' >${place}`);
    move("/home/nas", `mv /srv/other/acme/acme-nas /home/nas && rm ${place}`);
    move("/storage/acme/acme-nas", "rm -r /srv/other /home/nas");
  });
  await t.test("the FTP service comes back by itself, unless somebody has stopped it", async () => {
    const main = () => inside("systemctl", "show", "-P", "MainPID", "vsftpd").trim(), former = main();
    inside("kill", "-9", former);
    inside("timeout", "20", "sh", "-c", `until systemctl is-active -q vsftpd && [ $(systemctl show -P MainPID vsftpd) != ${former} ]; do sleep 0.2; done`);
    assert.equal(ftp(accounts.acme, "ls").status, 0);
    const down = admin.locator("text=The FTP service isn't running");
    await admin.goto("/");
    assert.equal(await down.count(), 0);
    inside("systemctl", "stop", "vsftpd");
    await new Promise((done) => setTimeout(done, 4000));
    assert.equal(main(), "0");
    await admin.reload();
    assert.equal(await down.count(), 1);
    inside("systemctl", "start", "vsftpd");
  });
  await t.test("what Debian brings for FTP doesn't stay, and a new host gets the accounts with the settings", async () => {
    const start = (change) => {
      inside("sh", "-c", `systemctl stop quenlo; ${change}; systemctl start quenlo`);
      run("curl", "-sSkf", "--retry", "30", "--retry-all-errors", "--retry-delay", "1", `${url}/healthz`);
      // The panel has just started FTP anew, which takes a moment.
      inside("timeout", "20", "sh", "-c", "until ss -Hltn sport = :21 | grep -q .; do sleep 0.1; done");
    };
    start("cp /etc/vsftpd.conf.before-zarnstorage /etc/vsftpd.conf && systemctl restart vsftpd");
    inside("grep", "-q", "^ssl_enable=YES", "/etc/vsftpd.conf");
    assert.equal(ftp(accounts.acme, "ls", false).status, 0, "the settings still allow plain FTP");
    const names = Object.values(accounts).map((account) => account.split(",")[0]).join(" ");
    start(`for name in ${names}; do userdel $name; done; rm /etc/vsftpd.userlist; systemd-id128 new >/etc/machine-id`);
    for (const account of Object.values(accounts)) {
      const stored = ftp(account, `put ${work}/backup/deep/log.txt -o moved`);
      assert.equal(stored.status, 0, stored.stderr);
    }
  });
  await t.test("removing everything leaves the data, for another installation", () => {
    const ipv6 = "/etc/sysctl.d/99-zarnstorage-ipv6.conf";  // as the panel switches it off
    inside("sh", "-c", `echo net.ipv6.conf.all.disable_ipv6 = 1 >${ipv6}; sysctl -p ${ipv6}`);
    inside("/var/lib/dpkg/info/zarnstorage.prerm", "remove");
    inside("test", "-x", "/usr/local/sbin/zarn-watchdog");  // the power goes, and the panel is still there
    inside("apt-get", "purge", "-y", "zarnstorage", "vsftpd");
    assert.equal(inside("dpkg", "--verify", "apache2", "logrotate"), "", "files of Debian's stay changed");
    inside("sh", "-c", "! ls -d /usr/local/lib/zarnstorage /usr/local/sbin/zarn-* /opt/zarnstorage*");
    inside("test", "-e", "/storage/acme/acme-nas/backup/big");
    inside("grep", "-q", "^DenyGroups", "/etc/ssh/sshd_config.d/zarnstorage-ftp.conf");
    assert.equal(inside("cat", "/proc/sys/net/ipv6/conf/all/disable_ipv6"), "0\n");
    inside("test", "!", "-e", ipv6);
    inside("sh", "-c", "mv /storage /srv/kept && ln -s /srv/disk /storage");  // to a disk that comes later
    assert.doesNotMatch(install(), /password/);
    inside("sh", "-c", "mv /srv/kept /srv/disk && systemctl restart vsftpd && sleep 1");
    assert.match(ftp(accounts.acme, "ls").stdout, / backup\n/);
    assert.equal(ftp(accounts.acme, "ls", false).status, 0, "the settings still allow plain FTP");
    assert.equal(inside("systemctl", "show", "--value", "-p", "MemoryMax", "quenlo"), `${2 << 30 >>> 0}\n`);
    // Lists that nobody reads end their own sessions.
    assert.equal(inside("systemctl", "show", "--value", "-p", "MemoryMax", "-p", "OOMPolicy", "vsftpd"), `continue\n${1 << 30}\n`);
    assert.notEqual(ftp("someone,secret-word", "ls").status, 0);
  });
  await t.test("a restart of the box lets a short transfer finish, and waits for nobody for long", async () => {
    const [quick, stuck] = [5000000, 1000000].map((rate) =>
      spawn("lftp", ["-u", accounts.acme, "-e", `set ssl:verify-certificate no; set net:max-retries 1; set net:limit-rate ${rate}; put ${work}/backup/big -o at-${rate}; exit`, `ftp://${address}`]));
    const ended = new Promise((resolve) => quick.on("close", resolve));
    for (const rate of [5000000, 1000000]) begins(`at-${rate}`);
    stuck.kill("SIGSTOP");
    const started = Date.now();
    restart();
    assert.ok(Date.now() - started < 90e3, `it took ${Date.now() - started} ms`);
    stuck.kill("SIGKILL");
    assert.equal(await ended, 0);
    inside("cmp", "/storage/acme/acme-nas/at-5000000", "/storage/acme/acme-nas/backup/big");
  });
});
test.after(() => browser.close());
