// The appliance on a network with strangers in it: its list, its certificate and its public port, with
// the real Apache and packet filter. Only the certificate authority is a stand-in.
import assert from "node:assert/strict";
import { execFile, execFileSync } from "node:child_process";
import { createServer } from "node:http";
import { test } from "node:test";
import { promisify } from "node:util";
import { fileURLToPath } from "node:url";
import { chromium } from "playwright-core";

const run = (program, ...words) => execFileSync(program, words, { encoding: "utf8", maxBuffer: 1 << 26 });
const later = promisify(execFile);
const init = run(fileURLToPath(new URL("boot", import.meta.url))).trim();
const box = ["-t", init, "-a", "env", "-i", "PATH=/usr/sbin:/usr/bin:/sbin:/bin", "DEBIAN_FRONTEND=noninteractive"];
const inside = (...words) => run("nsenter", ...box, ...words);
const address = "10.77.0.2", friend = "10.77.0.1", stranger = "10.77.0.3", name = "box.example";
run("ip", "addr", "add", `${stranger}/24`, "dev", "ve-box");

// The status that somebody gets, "000" without a connection.
const status = async (from, url) =>
  (await later("curl", ["-sk", "-m", "3", "--interface", from, "-o", "/dev/null", "-w", "%{http_code}", url]).catch((error) => error)).stdout;
const certificate = (port = 8443) =>
  run("sh", "-c", `openssl s_client -connect ${address}:${port} </dev/null 2>/dev/null | openssl x509 -noout -subject -serial`);
const until = async (what, wanted, seconds) => {
  for (const end = Date.now() + seconds * 1000; Date.now() < end; ) {
    if ((await what()) === wanted) return;
    await new Promise((done) => setTimeout(done, 500));
  }
  assert.equal(await what(), wanted);
};

// The authority fetches the challenge from an address that the box has never heard of.
const authority = createServer(async (request, reply) => {
  reply.statusCode = Number(await status(stranger, `http://${address}/.well-known/acme-challenge${request.url}`));
  reply.end();
}).listen(5002, friend);
const CERTBOT = `#!/usr/bin/python3
import os, subprocess, sys, urllib.request
words, live = sys.argv[1:], "/etc/letsencrypt/live"
value = lambda name: words[words.index(name) + 1] if name in words else ""
def issue(name):
    with open("/var/www/zarnstorage-acme/.well-known/acme-challenge/" + name, "w") as challenge:
        challenge.write("mine")
    urllib.request.urlopen("http://${friend}:5002/" + name).read()
    os.makedirs(f"{live}/{name}", exist_ok=True)
    subprocess.run(["openssl", "req", "-x509", "-newkey", "rsa:2048", "-noenc", "-days", "90", "-subj", "/CN=" + name,
                    "-keyout", f"{live}/{name}/privkey.pem", "-out", f"{live}/{name}/fullchain.pem"], check=True, capture_output=True)
if words[0] == "certonly":
    issue(value("-d"))
else:
    hook = lambda command, **env: command and subprocess.run(command, shell=True, env={**os.environ, **env})
    hook(value("--pre-hook"))
    try:
        for name in os.listdir(live):
            issue(name)
            folder = "/etc/letsencrypt/renewal-hooks/deploy"
            for command in [f"{folder}/{entry}" for entry in os.listdir(folder)] + [value("--deploy-hook")]:
                hook(command, RENEWED_LINEAGE=f"{live}/{name}")
    finally:
        hook(value("--post-hook"))
`;

test("strangers reach what is meant for them, and nothing else", async (t) => {
  const password = inside("apt-get", "install", "-y", "--no-install-recommends", "/root/zarnstorage.deb").match(/password +(\S+)/)[1];
  inside("sh", "-c", `cat >/usr/bin/certbot <<'END'\n${CERTBOT}END\nchmod +x /usr/bin/certbot`);
  const browser = await chromium.launch({ executablePath: "/usr/bin/chromium", args: ["--disable-quic"] });
  t.after(() => { authority.close(); return browser.close(); });
  const page = await (await browser.newContext({
    ignoreHTTPSErrors: true, baseURL: `https://${address}:8443`, serviceWorkers: "block",  // whose requests can't be held back
  })).newPage();
  await page.goto("/login");
  await page.fill("[name=username]", "admin");
  await page.fill("[name=password]", password);
  await page.press("[name=password]", "Enter");
  await page.waitForURL("**/change-password");
  for (const field of ["new1", "new2"]) await page.fill(`[name=${field}]`, "Mine-alone-2027");
  await page.press("[name=new2]", "Enter");
  await page.waitForURL("**/terms");
  await page.click("button:has-text('I Agree')");
  await page.waitForURL((now) => now.pathname === "/");

  const panel = `https://${address}:8443/healthz`;
  const apply = async (list) => {
    await page.goto("/settings");
    await page.check("[name=fw_enable]");
    await page.fill("[name=allow]", list);
    await page.click("button:has-text('Apply firewall rules')");
  };
  await t.test("an unconfirmed list is gone after a minute", async () => {
    await page.route("**/settings/fw/confirm*", (route) => route.abort());
    await apply("192.0.2.1");
    await page.waitForSelector("text=Confirm you are still connected");
    assert.equal(await status(stranger, panel), "000");
    await until(() => status(stranger, panel), "200", 70);
    await page.unroute("**/settings/fw/confirm*");
  });
  await t.test("a confirmed one stays, also when the host starts anew", async () => {
    await apply("192.0.2.1");
    await page.waitForSelector("text=Firewall rules applied and confirmed.");
    await page.waitForURL("**/settings");
    inside("sh", "-c", "for tool in iptables ip6tables; do $tool -P INPUT ACCEPT; $tool -F; done; systemctl restart quenlo");
    await until(() => status(friend, panel), "200", 20);
    assert.equal(await status(stranger, panel), "000");
  });
  await t.test("a certificate is issued and renewed over port 80, which is closed again", async () => {
    await page.goto("/settings");
    await page.fill("[name=domain]", name);
    await page.fill("#leemail", "admin@box.example");
    await page.click("button:has-text('Request / renew certificate')");
    await page.waitForSelector("text=Certificate issued & auto-renew scheduled. certificate deployed to Apache + vsftpd.");
    const first = certificate();
    assert.match(first, /box\.example/);
    assert.equal(await status(stranger, `http://${address}/`), "000");

    inside("mkdir", "/etc/letsencrypt/live/former.example");  // its renewals are no longer ours
    await later("nsenter", [...box, "sh", "-c", inside("sh", "-c", "sed -n 's/.* root certbot/certbot/p' /etc/cron.d/zarnstorage-certbot")]);
    assert.match(certificate(), /box\.example/);
    assert.notEqual(certificate(), first);
    assert.equal(await status(stranger, `http://${address}/`), "000");
    assert.equal(inside("stat", "-c", "%a", "/etc/ssl/zarnstorage/key.pem").trim(), "640");
    inside("systemctl", "is-active", "cron");
  });
  await t.test("guests reach links on the public port", async () => {
    await page.goto("/settings");
    await page.check("[name=public_dl_enable]");
    await page.locator("form:has([name=public_dl_enable]) button").click();
    await page.waitForSelector("text=Public link port ENABLED on :8444.");
    const open = `https://${address}:8444`;
    const answers = ["/dl/none", "/up/none", "/api/pw/meta", "/", "/login", "/dl/a/b", "/static/logo_icon.png"].map((path) => status(stranger, open + path));
    const [link, upload, api, ...others] = await Promise.all(answers);
    assert.deepEqual([link, upload, others], ["404", "404", ["403", "403", "403", "403"]]);
    assert.ok(!["000", "403", "502", "503"].includes(api), api);
    assert.match(certificate(8444), /box\.example/);
    assert.equal(await status(stranger, panel), "000");
    assert.doesNotMatch(inside("sh", "-c", "cat /var/log/apache2/*access.log"), /none/);

    await page.goto("/settings");
    await page.uncheck("[name=public_dl_enable]");
    await page.locator("form:has([name=public_dl_enable]) button").click();
    await page.waitForSelector("text=Public link port disabled on :8444.");
    assert.equal(await status(stranger, open + "/dl/none"), "000");
    assert.equal(await status(friend, open + "/dl/none"), "000");
  });
  await t.test("purging the package takes all of it away", () => {
    inside("apt-get", "purge", "-y", "zarnstorage");
    assert.equal(inside("sh", "-c", "find /etc -path /etc/quenlo -prune -o -name '*zarn*' -print").trim().split("\n")
      .filter((path) => /cron|apache|letsencrypt|hardening/.test(path)).join(), "");
  });
});
