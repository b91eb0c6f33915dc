// Releases that come over the network: a good one stays, a bad one is taken back by the watchdog.
import assert from "node:assert/strict";
import { createHash, createPrivateKey, randomBytes, sign } from "node:crypto";
import { mkdirSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { browser, firstSignIn, inside, install, run, url } from "./box.mjs";

const feed = "http://10.77.0.1:8099", key = createPrivateKey(readFileSync("tests/update/key.pem"));
const files = {};
for (const name of ["version.json", "zarnstorage-99.1.tar.gz"]) files[`/${name}`] = readFileSync(`build/release/feed/${name}`);
const server = createServer((request, reply) => {
  const file = files[request.url];
  reply.writeHead(file ? 200 : 404).end(file);
}).listen(8099, "10.77.0.1");

// Announces what a folder holds as a release.
const publish = (version, folder, ...members) => {
  run("tar", "-C", folder, "-cf", join(folder, "../package"), ...members);
  files["/package"] = readFileSync(join(folder, "../package"));
  const sha256 = createHash("sha256").update(files["/package"]).digest("hex");
  const manifest = { bin: { sha256, url: `${feed}/package` }, mandatory: true, version };  // sorted, as it is signed
  const sig = sign(null, Buffer.from(JSON.stringify(manifest)), key).toString("base64");
  files["/version.json"] = JSON.stringify({ ...manifest, sig });
};
const version = () => JSON.parse(run("curl", "-sSkf", "--retry", "20", "--retry-all-errors", "--retry-delay", "1", `${url}/healthz`)).version;
const beside = () => inside("sh", "-c", "cd /opt && echo zarnstorage*").trim();
const until = async (what, reached) => {
  for (let left = 240; !(await reached()); left--) {
    assert.ok(left, what);
    await new Promise((done) => setTimeout(done, 500));
  }
};

// What stands on the host beside the panel's own folder, what people keep and what differs each time.
const PLACES = "etc usr/lib/systemd usr/local";
const host = () => inside("sh", "-c", `cd / && find ${PLACES} -path etc/quenlo -prune -o -type l -printf '%l  %p\\n' -o -type f ! -name '*-' ! -name '*.bak' ! -name '*.before-*' -exec sha256sum {} + | sort -k 2
  dpkg-query -W -f '\${db:Status-Abbrev} \${Package}\\n'`).split("\n");

test("releases from the update server", async (t) => {
  // Before ours comes, to know what it does to the host by itself.
  inside("tar", "-C", "/", "-cf", "/root/plain", ...PLACES.split(" "));
  inside("mkdir", "-p", "/etc/systemd/system/quenlo.service.d");
  inside("sh", "-c", `printf '[Service]\\nEnvironment=ZARN_UPDATE_URL=${feed}/version.json\\n' >/etc/systemd/system/quenlo.service.d/feed.conf`);
  files["/later"] = files["/version.json"];
  delete files["/version.json"];
  const page = await firstSignIn(install());
  inside("systemctl", "stop", "zarn-watchdog.timer");  // it looks when we say so
  const find = async () => {
    await page.goto("/settings");
    await page.click("button:has-text('Check for updates')");
    await page.waitForURL("**/update");
  };

  await t.test("a good one is installed with one click, and stays", async () => {
    const before = version(), watchdog = "/usr/local/sbin/zarn-watchdog", installed = host();
    // A box so old that its release brought nothing but the panel and its service.
    inside("sh", "-c", `cd /; unit=usr/lib/systemd/system/quenlo.service
      tar -tf /root/plain | sed 's,/$,,' | sort >/root/before
      find ${PLACES} | sort | comm -13 /root/before - | grep -vE "^(etc/quenlo|etc/systemd|etc/ssl|$unit)" | tac | xargs -d '\\n' rm -d
      tar -xf /root/plain --exclude=etc/systemd && echo '# older' >>$unit && dpkg -r --force-depends python3-yaml`);
    files["/version.json"] = files["/later"];
    await find();
    await page.click("#go");
    await page.waitForURL(`${url}/`, { timeout: 60e3 });
    assert.equal(version(), "99.1");
    assert.notEqual(before, "99.1");
    await until("it was never finished", () => beside() === "zarnstorage");
    assert.match(inside("cat", "/etc/quenlo/logs/app.log"), /self-update to v99.1 finalized/);
    assert.equal(inside("find", "/opt/zarnstorage", "!", "-user", "root"), "");
    await until("not everything came along", () => inside("sh", "-c", "ls /opt/zarnstorage/deploy | grep to-do || true") === "");
    const updated = host();
    assert.deepEqual(updated.filter((line) => !installed.includes(line)), [], "an update has brought it alone");
    assert.deepEqual(installed.filter((line) => !updated.includes(line)), [], "an update hasn't brought it");
    inside("cmp", watchdog, "/opt/zarnstorage/deploy/watchdog/zarn-watchdog.dist/zarn-watchdog");
    // The log still says where an error arose.
    inside("sh", "-c", "rm -f /etc/fstab && mkdir /etc/fstab");
    const token = await page.getAttribute("meta[name=csrf-token]", "content");
    await page.request.post("/disks/remove", { form: { name: "datastore7" }, headers: { "X-CSRF-Token": token } });
    inside("rmdir", "/etc/fstab");
    assert.match(inside("cat", "/etc/quenlo/logs/app.log"), /datastore remove failed[^]*zarn::host::/);
  });
  const bad = join(mkdtempSync(join(tmpdir(), "release-")), "bad");
  mkdirSync(bad);
  writeFileSync(join(bad, "zarnstorage"), "#!/bin/sh\nexec sleep 9999\n", { mode: 0o755 });
  await t.test("one that never answers is taken back", async () => {
    writeFileSync(join(bad, "large"), randomBytes(390 << 20));
    publish("99.2", bad, ".");
    rmSync(join(bad, "large"));
    await find();
    await page.click("#go");
    let most = 0;  // kB of memory that the panel ever took
    await until("the new release never came", () => {
      const [, size] = inside("sh", "-c", "grep VmHWM /proc/$(pgrep -x zarnstorage)/status || true").match(/(\d+) kB/) ?? [0, 0];
      most = Math.max(most, size);
      return inside("head", "-c", "2", "/opt/zarnstorage/zarnstorage") === "#!";
    });
    assert.ok(most > 0 && most < 150e3, `the panel took ${most} kB`);
    await until("it wasn't started", () => inside("sh", "-c", "pgrep -x sleep || true") !== "");
    for (let look = 0; look < 3; look++) inside("systemctl", "start", "zarn-watchdog");
    assert.equal(version(), "99.1");
    await page.waitForSelector("button:has-text('Skip for now')", { timeout: 60e3 });  // or it can be tried again
    assert.match(inside("cat", "/var/log/zarn-watchdog.log"), /rolled back failed update to v99.2/);
    assert.equal(beside(), "zarnstorage zarnstorage.failed");
  });
  await t.test("one with a link in it changes nothing", async () => {
    const names = [...Array(9).keys()].map(String);
    for (const name of names) writeFileSync(join(bad, name), name);
    symlinkSync("/etc/passwd", join(bad, "link"));
    publish("99.3", bad, ...names, "link", "zarnstorage");
    await page.click("button:has-text('Skip for now')");
    await find();
    await page.click("#go");
    await page.waitForSelector("#perr:has-text('unsafe tar member: link')");
    assert.equal(beside(), "zarnstorage zarnstorage.failed");
    assert.equal(version(), "99.1");
  });
  await t.test("the next package installs over all that", () => {
    install();
    assert.notEqual(version(), "99.1");
    inside("systemctl", "is-active", "quenlo");
  });
});
test.after(async () => {
  await browser.close();
  server.close();
});
