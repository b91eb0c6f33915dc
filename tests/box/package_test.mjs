// The appliance over the years: killed, upgraded, moved, removed, installed again and restarted.
import assert from "node:assert/strict";
import { spawn, spawnSync } from "node:child_process";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { address, aptInstall, browser, firstSignIn, healthy, inside, install, restart, status, until } from "./box.mjs";
import { allowPlainFtp, begins, ftp, withBackups, work } from "./ftp.mjs";
import { apply, confirmed, friend, stranger, strangersArrive } from "./strangers.mjs";

test("an appliance that lives long", async (t) => {
  inside("sh", "-c", "echo ftpd_banner=Mine >>/etc/vsftpd.conf; cp /etc/vsftpd.conf /root");
  const admin = await firstSignIn(install());
  const { accounts, tenants } = await withBackups(admin);
  await allowPlainFtp(admin);
  inside("sh", "-c", "useradd -m someone && echo someone:secret-word | chpasswd");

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
  await t.test("a killed panel comes back, an upgrade keeps everything", async () => {
    assert.notEqual(inside("systemctl", "show", "-P", "SubState", "zarn-watchdog.timer"), "elapsed\n", "the watchdog never looks");
    inside("pkill", "-9", "-x", "zarnstorage");
    await healthy();
    // However long it can't start, it does as soon as it can.
    inside("sh", "-c", "cd /opt/zarnstorage && mv zarnstorage away && pkill -9 -x zarnstorage; sleep 12; mv away zarnstorage");
    await healthy();
    const looks = (count) => { for (let look = 0; look < count; look++) inside("systemctl", "start", "zarn-watchdog"); };
    looks(1);
    inside("systemctl", "stop", "quenlo");
    looks(3);
    inside("sh", "-c", "! systemctl is-active quenlo && systemctl start quenlo");
    inside("sh", "-c", "echo '# mine' >>/etc/vsftpd.conf");
    inside("systemctl", "mask", "--now", "openntpd");
    inside("systemctl", "disable", "--now", "zarn-watchdog.timer", "apache2");
    inside("sh", "-c", "cd /etc/systemd/system; mkdir -p quenlo.service.d; printf '[Service]\\nMemoryMax=infinity\\n' >quenlo.service.d/mine.conf");
    assert.doesNotMatch(install(), /password/);
    assert.equal(inside("systemctl", "show", "-P", "MemoryMax", "quenlo"), "infinity\n", "the owner's choice");
    inside("grep", "-q", "^# mine", "/etc/vsftpd.conf");
    assert.match(inside("zarnstorage-rescue", "rival"), /^New password of rival/);
    // Other tests run a build in which a guess costs next to nothing.
    assert.equal(inside("sh", "-c", "grep -aohE 'scrypt:[0-9]+' /etc/quenlo/app.db* | sort -u").trim(), "scrypt:32768");
    inside("grep", "-q", "^force_local_logins_ssl=NO", "/etc/vsftpd.conf");
    inside("sh", "-c", "! systemctl is-active openntpd zarn-watchdog.timer apache2 && ! systemctl is-enabled zarn-watchdog.timer");
    inside("systemctl", "enable", "--now", "apache2");
    await healthy();
    await tenants.acme.goto("/browse/acme-nas/backup");
    await tenants.acme.waitForSelector("text=big");
  });
  await t.test("what Debian brings for FTP doesn't stay, and a new host gets the accounts with the settings", async () => {
    const start = async (change) => {
      inside("sh", "-c", `systemctl stop quenlo; ${change}; systemctl start quenlo`);
      await healthy();
    };
    await start("cp /etc/vsftpd.conf.before-zarnstorage /etc/vsftpd.conf && systemctl restart vsftpd");
    assert.equal(ftp(accounts.acme, "ls").status, 0);
    assert.equal(ftp(accounts.acme, "ls", false).status, 0, "the settings still allow plain FTP");
    const names = Object.values(accounts).map((account) => account.split(",")[0]).join(" ");
    await start(`for name in ${names}; do userdel $name; done; rm /etc/vsftpd.userlist; systemd-id128 new >/etc/machine-id`);
    await start("mkdir /srv/larger && mv /storage/acme /srv/larger && ln -s /srv/larger/acme /storage");
    for (const account of Object.values(accounts)) assert.equal(ftp(account, `put ${work}/backup/deep/log.txt -o moved`).stderr, "");
  });
  await t.test("what goes on serving after its removal keeps its guards, also when the host starts anew", async () => {
    await apply(admin, friend);
    await confirmed(admin);
    inside("/var/lib/dpkg/info/zarnstorage.prerm", "remove");
    inside("test", "-x", "/usr/local/sbin/zarn-watchdog");  // the power goes, and the panel is still there
    inside("apt-get", "remove", "-y", "zarnstorage");
    restart();
    strangersArrive();
    const apache = (from) => status(`http://${address}/`, from);
    assert.deepEqual([await apache(friend), await apache(stranger)], ["200", "000"]);
    assert.equal(ftp(accounts.acme, "ls").status, 0);
    assert.equal(ftp(accounts.rival, "ls").status, 0);
    for (let guess = 0; guess < 8; guess++) ftp(`rival-nas,guess-${guess}`, "ls");
    assert.notEqual(ftp(accounts.rival, "ls").status, 0, "he can guess for ever");
  });
  await t.test("removing everything leaves the data, for another installation", () => {
    const ipv6 = "/etc/sysctl.d/99-zarnstorage-ipv6.conf";  // as the panel switches it off
    inside("sh", "-c", `echo net.ipv6.conf.all.disable_ipv6 = 1 >${ipv6}; sysctl -p ${ipv6}`);
    inside("apt-get", "purge", "-y", "zarnstorage");
    assert.equal(ftp(accounts.acme, `put ${work}/backup/deep/log.txt -o later`).stderr, "");
    inside("apt-get", "purge", "-y", "vsftpd");
    assert.equal(inside("dpkg", "--verify", "apache2", "logrotate"), "", "files of Debian's stay changed");
    inside("sh", "-c", "! ls -d /usr/local/lib/zarnstorage /usr/local/sbin/zarn-* /opt/zarnstorage*");
    inside("test", "-e", "/storage/acme/acme-nas/backup/big");
    inside("grep", "-q", "^DenyGroups", "/etc/ssh/sshd_config.d/zarnstorage-ftp.conf");
    assert.equal(inside("cat", "/proc/sys/net/ipv6/conf/all/disable_ipv6"), "0\n");
    inside("test", "!", "-e", ipv6);
    inside("sh", "-c", "mv /storage /srv/kept && ln -s /srv/disk /storage");  // to a disk that comes later
    assert.doesNotMatch(aptInstall(), /password/);
    inside("sh", "-c", "mv /srv/kept /srv/disk && systemctl restart vsftpd");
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
  await t.test("when nobody is left, FTP is as it was before the panel, and off where it came with it", () => {
    // The panel has started, and changed the settings, before the service looks at them.
    const late = "/etc/systemd/system/vsftpd.service.d";
    inside("sh", "-c", `mkdir -p ${late}; printf '[Service]\\nExecStartPre=/bin/sleep 5\\n' >${late}/late.conf`);
    for (const [came, serves] of [["auto", false], ["manual", true]]) {
      aptInstall();
      inside("systemctl", "is-active", "vsftpd");
      inside("apt-get", "remove", "-y", "zarnstorage");  // a panel that has just started would bring them back
      inside("sh", "-c", "for name in acme-nas rival-nas; do pkill -KILL -u $name; userdel $name; done; true");
      inside("apt-mark", came, "vsftpd");
      inside("apt-get", "purge", "-y", "zarnstorage");
      inside("cmp", "/etc/vsftpd.conf", "/root/vsftpd.conf");
      restart();
      assert.equal(ftp("someone,secret-word", "ls", false).status === 0, serves, `${came}: the host's own users`);
    }
  });
});
test.after(() => browser.close());
