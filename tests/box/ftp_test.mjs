// Real backup clients, and what they find, may and can't do.
import assert from "node:assert/strict";
import { spawn, spawnSync } from "node:child_process";
import { readFileSync, truncateSync, writeFileSync } from "node:fs";
import https from "node:https";
import { join } from "node:path";
import { test } from "node:test";
import tls from "node:tls";
import { address, browser, firstSignIn, healthy, inside, install, run, status, until, url } from "./box.mjs";
import { allowPlainFtp, begins, ftp, ftpSession, withBackups, work } from "./ftp.mjs";

test("backups over FTP", async (t) => {
  const admin = await firstSignIn(install());
  const { accounts, tenants } = await withBackups(admin);

  await t.test("plain FTP is refused until an administrator allows it", async () => {
    assert.notEqual(ftp(accounts.acme, "ls", false).status, 0);
    const encryptsOnlyThePassword = () =>
      spawnSync("curl", ["-sk", "--ftp-ssl-control", "-u", accounts.acme.replace(",", ":"), "-T", join(work, "backup/big"), `ftp://${address}/`]).status;
    assert.notEqual(encryptsOnlyThePassword(), 0);
    await allowPlainFtp(admin);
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
  await t.test("a home can be a link of the administrator's, but none that came with a restored backup", async () => {
    const shell = (script) => inside("sh", "-c", script), home = "/storage/acme/acme-nas";
    shell(`mv /storage/acme /srv/acme && ln -s /srv/acme /storage/acme`);
    assert.match(ftp(accounts.acme, "ls").stdout, /backup/);
    shell(`rm /storage/acme && mv /srv/acme /storage/acme && ln -s / ${home}/z: && mkdir ${home}/inner && usermod -d ${home}/inner acme-nas`);
    assert.equal(ftp(accounts.acme, "ls").status, 0);
    shell(`mv ${home}/inner ${home}/former && mv ${home}/z: ${home}/inner`);  // as whoever lives around it can
    await assert.rejects(ftpSession(accounts.acme));
    shell(`rm ${home}/inner && rmdir ${home}/former && usermod -d ${home} acme-nas`);
  });
  await t.test("an FTP session that gets out of its home finds nothing to change or to steal", async () => {
    inside("sed", "-i", "/^account.*pam_ftp_sign_in/d", "/etc/pam.d/zarnstorage-ftp");
    await assert.rejects(ftpSession(accounts.acme), "nothing keeps it in its home");
    inside("sh", "-c", "sed -i /^local_root/d /lib/systemd/system/vsftpd.service.d/settings; systemctl restart vsftpd");  // now it gets out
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
    inside("/opt/zarnstorage/deploy/set-up-host");
    assert.deepEqual(told, { "CWD etc/quenlo": "550", "CWD storage/.zarn-tmp": "550", "CWD storage/.zarn-jobs/acme": "550", "CWD proc": "550",
                             "MKD run/lock/x": "550", "MKD dev/shm/x": "550", "MKD tmp/x": "257", "MKD storage/datastore9/x": "257" });
    inside("sh", "-c", "! test -e /tmp/x && test -e /storage/datastore9/x && umount /storage/datastore9 && rmdir /storage/datastore9 /storage/acme/out");
  });
  await t.test("clients mirror, delete and fetch without an error", () => {
    for (const commands of [`mirror -R ${work}/backup twice; rm twice/big`, `mirror -R --delete ${work}/backup/deep twice`, `mirror --delete twice ${work}/again`]) {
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
  await t.test("nobody else takes a transfer; clients from before that go on until the owner says otherwise", () => {
    // Python's ftplib opens its transfers as a stranger would: without the TLS session of whoever signed in.
    const store = `import ftplib, io, ssl, sys
client = ftplib.FTP_TLS(sys.argv[1], *sys.argv[2].split(","), context=ssl._create_unverified_context())
client.prot_p()
try: print(client.storbinary("STOR taken", io.BytesIO(b"other"))[:3])
except ftplib.error_perm as error: print(str(error)[:3])`;
    const answer = (change = "true") => {
      inside("sh", "-ec", `${change}; /opt/zarnstorage/deploy/set-up-host`);
      return run("python3", "-c", store, address, accounts.acme).trim();
    };
    assert.equal(answer(), "522");
    const former = "sed -i s/^require_ssl_reuse=.*/require_ssl_reuse=NO/ /lib/systemd/system/vsftpd.service.d/settings";
    // Until the owner's file can be written, the service keeps its former settings.
    const locked = answer(`${former}; chattr +i /etc/vsftpd.conf`), unlocked = answer("chattr -i /etc/vsftpd.conf");
    assert.deepEqual([locked, unlocked, answer(), answer("sed -i /^require_ssl_reuse/d /etc/vsftpd.conf"), answer()],
                     ["226", "226", "226", "522", "522"]);
    // The file can lie on a disk that is away: an update goes on.
    inside("sh", "-ec", "mv /etc/vsftpd.conf /root; ln -s /away/file /etc/vsftpd.conf; /opt/zarnstorage/deploy/set-up-host; mv /root/vsftpd.conf /etc; systemctl start vsftpd");
    // Where nobody stores yet, it holds at once.
    inside("sh", "-ec", `mv /etc/vsftpd.userlist /root; ${former}; /opt/zarnstorage/deploy/set-up-host; mv /root/vsftpd.userlist /etc; ! grep ^require_ssl_reuse /etc/vsftpd.conf`);
  });
  await t.test("a backup outlives a restart and an upgrade of the FTP service", async () => {
    // A box from before sessions had their own view of the host gets it by an update from the panel.
    const unit = "/lib/systemd/system/vsftpd.service.d/zarnstorage.conf";
    inside("sh", "-c", `sed -i '1i [Service]\n; /^ExecStart/!d' ${unit} && systemctl daemon-reload && systemctl restart vsftpd`);
    const update = "touch /opt/zarnstorage/deploy/to-do && systemctl restart quenlo && while [ -e /opt/zarnstorage/deploy/to-do ]; do sleep 0.2; done; systemctl show vsftpd | grep ^ReadOnlyPaths=/";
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
  await t.test("an update from the panel replaces what an older release has put on the host", () => {
    const ours = "/usr/sbin/zarnstorage-rescue", setUp = "/opt/zarnstorage/deploy";
    inside("sh", "-ec", `echo older >${ours}; ${setUp}/set-up-host; cmp ${ours} ${setUp}/host${ours}`);
  });
  await t.test("the panel shows it to its owner alone", async () => {
    const page = tenants.acme;
    await page.goto("/browse/acme-nas/backup");
    const [download] = await Promise.all([page.waitForEvent("download"), page.click("text=big")]).catch(async () => {
      const link = page.locator("a[href*='/download']").first();
      return Promise.all([page.waitForEvent("download"), link.click()]);
    });
    assert.ok(readFileSync(await download.path()).equals(readFileSync(join(work, "backup/big"))));
    await page.click("tr:has-text('big') .a-link");
    const link = await page.locator("#dlbox.show input").inputValue();
    assert.equal(await status(link), "200", `guests can't open ${link}`);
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
    await healthy();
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
  await t.test("FTP can write wherever the storage is, and where accounts lived before the panel", async () => {
    const place = "/etc/systemd/system/quenlo.service.d/place.conf";
    const move = async (home, change) => {
      inside("sh", "-c", `${change} && usermod -d ${home} acme-nas && systemctl daemon-reload && systemctl restart quenlo`);
      await healthy();
      const stored = ftp(accounts.acme, `put ${work}/backup/deep/log.txt`);
      assert.equal(stored.status, 0, stored.stderr);
      inside("rm", `${home}/log.txt`);
    };
    await move("/srv/other/acme/acme-nas", `cp -a /storage /srv/other && mkdir -p /etc/systemd/system/quenlo.service.d && printf '[Service]\\nEnvironment=ZARN_STORAGE_ROOT=/srv/other\\n' >${place}`);
    await move("/home/nas", `mv /srv/other/acme/acme-nas /home/nas && rm ${place}`);
    await move("/storage/acme/acme-nas", "rm -r /srv/other /home/nas");
  });
  await t.test("the FTP service counts as started once it listens, and as failed when it never does", () => {
    const dials = "exec 3<>/dev/tcp/127.0.0.1/21";
    inside("bash", "-c", `for i in 1 2 3 4 5 6 7 8 9 10; do systemctl restart vsftpd && ${dials} || exit 1; done`);
    inside("bash", "-c", "systemctl stop vsftpd; timeout 20 python3 -m http.server 21 >/dev/null 2>&1 & until " + dials + "; do sleep 0.1; done 2>/dev/null; ! systemctl start vsftpd 2>/dev/null; kill $!; wait; systemctl restart vsftpd");
  });
  await t.test("its owner chooses how it listens with one line", () => {
    for (const line of ["\tlisten_ipv6=YES", "listen=NO"]) {
      inside("sh", "-c", `cp /etc/vsftpd.conf /root; echo "${line}" >>/etc/vsftpd.conf; systemctl restart vsftpd`);
      assert.equal(ftp(accounts.acme, "ls").status, 0, line);
      assert.equal(inside("ss", "-Hltn6", "sport", "=", ":21") !== "", line !== "listen=NO");
      inside("sh", "-c", "mv /root/vsftpd.conf /etc; systemctl restart vsftpd");
    }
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
});
test.after(() => browser.close());
