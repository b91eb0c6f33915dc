// Backup programs and a camera at a box whose strangers would like to be in their place.
import assert from "node:assert/strict";
import { spawn, spawnSync } from "node:child_process";
import { mkdirSync, mkdtempSync, writeFileSync } from "node:fs";
import net from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { test } from "node:test";
import tls from "node:tls";
import { address, browser, firstSignIn, inside, install, newTenant, run, status, until, url } from "./box.mjs";

const stranger = "10.77.0.3", work = mkdtempSync(join(tmpdir(), "strangers-"));
run("ip", "addr", "add", `${stranger}/24`, "dev", "ve-box");

// One FTP session over TLS. Each command gives the reply's number.
const session = async (from) => {
  const plain = net.connect({ port: 21, host: address, localAddress: from });
  let line = plain, replies = createInterface({ input: line })[Symbol.asyncIterator]();
  const reply = async () => ((await replies.next()).value ?? "").slice(0, 3);
  const say = async (command, times = 1) => {
    line.write(`${command}\r\n`.repeat(times));
    for (; times > 1; times--) await reply();
    return reply();
  };
  await reply();
  assert.equal(await say("AUTH TLS"), "234");
  line = tls.connect({ socket: plain, rejectUnauthorized: false }).on("error", () => {});
  replies = createInterface({ input: line })[Symbol.asyncIterator]();
  return { say, end: () => plain.destroy() };
};
const signIn = async (name, word, from) => {
  const { say, end } = await session(from);
  const said = [await say(`USER ${name}`), await say(`PASS ${word}`)].join(" ");
  end();
  return said;
};

test("backups and cameras go on, whatever strangers try", async (t) => {
  const admin = await firstSignIn(install());
  const { account } = await newTenant(admin, "acme"), [name, word] = account.split(",");

  // It stores a file each second, and stays connected for as long as it lives.
  const picture = join(work, "picture"), stored = () => inside("stat", "-c", "%Y", "/storage/acme/acme-nas/picture");
  writeFileSync(picture, "a picture");
  const camera = spawn("lftp", ["-u", account, "-e", `set ssl:verify-certificate no; set net:max-retries 1; repeat --while-ok -d 1 put ${picture}; exit`, `ftp://${address}`], { stdio: "ignore" });
  const line = () => run("ss", "-Htn", "dst", `${address}:21`).match(/10\.77\.0\.1:\d+/)?.[0];
  await until(() => inside("ls", "/storage/acme/acme-nas").trim(), "picture", 20);
  const cameras = line();
  const service = inside("systemctl", "show", "-P", "MainPID", "vsftpd").trim();
  assert.equal(inside("nsenter", "-t", service, "-m", "ls", "-A", "/etc/quenlo"), "", "who breaks into the FTP service finds the settings");

  await t.test("programs that keep their TLS session store and restore, older TLS is refused", async () => {
    mkdirSync(join(work, "backup/deep"), { recursive: true });
    writeFileSync(join(work, "backup/deep/poză.txt"), "a picture");
    writeFileSync(join(work, "backup/big"), Buffer.alloc(20 << 20, "zarn"));
    const rclone = (...words) =>
      run("rclone", "--config", "/dev/null", "--retries", "1", "--ftp-host", address, "--ftp-user", name, "--ftp-pass", run("rclone", "obscure", "--", word).trim(),
          "--ftp-explicit-tls", "--ftp-no-check-certificate", ...words);
    rclone("copy", join(work, "backup"), ":ftp:rclone");
    rclone("copy", ":ftp:rclone", join(work, "restored"));
    run("diff", "-r", join(work, "backup"), join(work, "restored"));
    const asking = net.connect(21, address).setEncoding("utf8");
    asking.write("FEAT\r\nQUIT\r\n");
    assert.match((await asking.toArray()).join(""), /AUTH TLS/);
    const speaks = (version) =>
      spawnSync("openssl", ["s_client", "-connect", `${address}:21`, "-starttls", "ftp", version, "-cipher", "ALL:@SECLEVEL=0"], { input: "QUIT\n", encoding: "utf8" }).status === 0;
    assert.deepEqual(["-tls1", "-tls1_1", "-tls1_2"].map(speaks), [false, false, true]);
  });

  await t.test("nobody guesses a password, or learns which names exist", async () => {
    const { account: other } = await newTenant(admin, "rival");
    for (const unknown of ["nobody-here", "root"]) assert.equal(await signIn(unknown, "x", stranger), "331 530");
    const guesses = await Promise.all(Array.from({ length: 20 }, (_, i) => signIn(name, `guess-${i}`, stranger)));
    assert.deepEqual([...new Set(guesses)], ["331 530"]);
    assert.equal(await signIn(name, word, stranger), "331 530");
    assert.equal(await signIn(name, word), "331 230", "the same name from elsewhere");
    assert.equal(await signIn(...other.split(","), stranger), "331 230", "others behind the same address");
    const log = async () => {
      await admin.goto("/logs");
      return (await admin.textContent("#log")).includes(`${name} is closed to ${stranger} for 5 minutes`);
    };
    await until(log, true, 20);
  });

  await t.test("one address can't take all places of the front end", async () => {
    const greeting = Buffer.from("16030102000100", "hex");
    const silent = Array.from({ length: 2500 }, () =>
      net.connect({ port: 8443, host: address, localAddress: stranger }, function () { this.write(greeting); }).on("error", () => {}));
    await new Promise((done) => setTimeout(done, 3000));
    assert.equal(await status(`${url}/healthz`), "200");
    const open = silent.filter((each) => !each.connecting && !each.destroyed).length;
    assert.ok(open > 250 && open <= 300, `${open} got in`);
    // Where there is no packet filter, they don't stay for long either.
    await until(() => run("ss", "-Htn", "state", "established", "src", stranger).trim(), "", 40);
    silent.forEach((each) => each.destroy());
    assert.equal(await status(`${url}/healthz`, stranger), "200");
  });
  await t.test("whoever sends many commands doesn't fill the system's disk with the log", async () => {
    const { say, end } = await session();
    await say(`USER ${name}`);
    await say(`PASS ${word}`);
    const deep = "d".repeat(250);
    for (let depth = 0; depth < 15; depth++) for (const command of ["MKD", "CWD"]) await say(`${command} ${deep}`);
    const logs = () => Number(inside("du", "-sm", "/var/log").split("\t")[0]), before = logs();
    assert.equal(await say("DELE none", 30000), "550");
    end();
    assert.ok(logs() - before < 40, `120 MB of lines have made it ${logs() - before} MB larger`);
    assert.match(inside("journalctl", "--namespace=vsftpd", "-g", "FAIL LOGIN"), new RegExp(`\\[${name}\\] FAIL LOGIN: Client "${stranger}"`));
  });
  await t.test("whoever sends requests without end doesn't fill it with Apache's lines, and nobody else's go", async () => {
    const sites = "/etc/apache2/sites-available", debians = inside("cat", `${sites}/000-default.conf`);
    inside("sh", "-c", "a2ensite -q 000-default && systemctl reload apache2");
    const logs = () => Number(inside("du", "-sm", "/var/log").split("\t")[0]), before = logs();
    const bad = `GET /../../${"A".repeat(8000)} HTTP/1.1\r\nHost: box\r\n\r\n`;
    const ask = (port) => new Promise((done) =>
      net.connect(port, address, function () { this.end(bad); }).on("error", () => {}).on("close", done).resume());
    for (const port of [80, 8080]) for (let i = 0; i < 100; i++) await Promise.all(Array.from({ length: 100 }, () => ask(port)));
    assert.ok(logs() - before < 40, `160 MB of requests have made it ${logs() - before} MB larger`);
    assert.match(inside("journalctl", "--namespace=apache2", "-n", "9000"), /invalid URI path/);
    assert.doesNotMatch(inside("journalctl"), /invalid URI path/);
    assert.doesNotMatch(debians, /APACHE_LOG_DIR/);
    // One that somebody has changed is his.
    inside("sh", "-c", `sed -i 's#CustomLog .*#CustomLog /var/log/apache2/mine.log combined#' ${sites}/000-default.conf; /opt/zarnstorage/deploy/set-up-host`);
    assert.match(inside("cat", `${sites}/000-default.conf`), /mine.log/);
  });
  await t.test("an Apache that dies comes back", async () => {
    const main = () => inside("systemctl", "show", "-P", "MainPID", "apache2").trim(), former = main();
    inside("kill", "-ABRT", former);
    await until(() => main() !== former && status(`${url}/healthz`), "200", 20);
  });
  assert.equal(line(), cameras);
  assert.ok(Date.now() / 1000 - stored() < 5, "the camera has stopped");
  camera.kill();
});
test.after(() => browser.close());
