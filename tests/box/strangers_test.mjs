// The appliance on a network with strangers in it: its list, its certificate and its public port, with
// the real Apache and packet filter. Only the certificate authority is a stand-in.
import assert from "node:assert/strict";
import { createServer } from "node:http";
import { test } from "node:test";
import { address, browser, firstSignIn, healthy, inside, insideLater, install, restart, run, signIn, status, until, url, within } from "./box.mjs";
import { apply, confirmed, friend, friends, guests, stranger, strangersArrive } from "./strangers.mjs";

const name = "box.example";
const certificate = (port = 8443) =>
  run("sh", "-c", `openssl s_client -connect ${address}:${port} </dev/null 2>/dev/null | openssl x509 -noout -subject -serial`);

// The authority fetches the challenge from an address that the box has never heard of.
const authority = createServer(async (request, reply) => {
  reply.statusCode = Number(await status(`http://${address}/.well-known/acme-challenge${request.url}`, stranger));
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
  const page = await firstSignIn(install());
  inside("sh", "-c", `cat >/usr/bin/certbot <<'END'\n${CERTBOT}END\nchmod +x /usr/bin/certbot`);
  let confirmedAt;
  await t.test("a list that was sent three times is confirmed once", async () => {
    await page.goto("/settings");
    const form = { form: "firewall", fw_enable: "on", ipv6_enable: "on", allow: "fd77::1" };
    const headers = { "X-CSRF-Token": await page.getAttribute("meta[name=csrf-token]", "content") };
    const others = [1, 2].map(() => page.request.post("/settings", { form, headers }));
    await apply(page, "fd77::1");
    for (const other of others) assert.match(await (await other).text(), /Confirm you are still connected/);
    await confirmed(page);
    assert.equal(await guests(), friends);
    confirmedAt = Date.now();
  });
  // This leaves the list alone, which would be taken back meanwhile.
  await t.test("a certificate is issued and renewed over port 80, which is closed again", async () => {
    await page.goto("/settings");
    await page.fill("[name=domain]", name);
    await page.fill("#leemail", "admin@box.example");
    await page.click("button:has-text('Request / renew certificate')");
    await page.waitForSelector("text=Certificate issued & auto-renew scheduled. certificate deployed to Apache + vsftpd.");
    const first = certificate();
    assert.match(first, /box\.example/);
    assert.equal(await status(`http://${address}/`, stranger), "000");

    inside("mkdir", "/etc/letsencrypt/live/former.example");  // its renewals are no longer ours
    await insideLater("sh", "-c", inside("sed", "-n", "s/.* root certbot/certbot/p", "/etc/cron.d/zarnstorage-certbot"));
    assert.match(certificate(), /box\.example/);
    assert.notEqual(certificate(), first);
    assert.equal(await status(`http://${address}/`, stranger), "000");
    assert.equal(inside("stat", "-Lc", "%a", "/etc/ssl/zarnstorage/key.pem").trim(), "640");
    inside("systemctl", "is-active", "cron");
    const warning = page.locator("text=Visitors still get a former certificate");
    await page.goto("/");
    assert.equal(await warning.count(), 0);
    inside("sh", "-c", "cd /etc/ssl/zarnstorage && openssl req -x509 -key key.pem -subj /CN=box.example >newer && cat newer >cert.pem");
    await page.reload();
    assert.equal(await warning.count(), 1);
    inside("systemctl", "reload", "apache2");
  });
  await t.test("the confirmed list stays, also when the host starts anew", async () => {
    await new Promise((done) => setTimeout(done, confirmedAt + 62e3 - Date.now()));
    assert.equal(await guests(), friends);
    restart();
    strangersArrive();
    await until(guests, friends, 60);
    // A container's clock began with its machine: the panel takes its users for long gone.
    await page.context().clearCookies();
    await signIn(page, "admin", "Mine-alone-2027");
  });
  await t.test("IPv6 that was off when the host started leads in as soon as it is switched on", async () => {
    const ipv6 = async (on, said) => {
      await page.goto("/settings");
      await page.setChecked("[name=ipv6_enable]", on);
      await page.click("button:has-text('Apply firewall rules')");
      await page.waitForSelector(`text=${said}`);
      inside("systemctl", "reload", "apache2");  // it ends idle connections: whoever reads a page seems to be gone
      await confirmed(page);
    };
    await ipv6(false, "IPv6 disabled on this box.");
    inside("sh", "-c", "cp /etc/resolv.conf /run/before; echo nameserver 10.77.0.99 >/etc/resolv.conf");  // nobody is there
    try {
      await within(5e3, () => inside("systemctl", "restart", "apache2"));
    } finally {
      inside("sh", "-c", "cat /run/before >/etc/resolv.conf");
    }
    await ipv6(true, "IPv6 enabled on this box.");
    inside("ip", "addr", "replace", "fd77::2/64", "dev", "host0", "nodad");
    await until(guests, friends, 60);
  });
  await t.test("guests reach links on the public port", async () => {
    await page.goto("/settings");
    await page.check("[name=public_dl_enable]");
    await page.locator("form:has([name=public_dl_enable]) button").click();
    await page.waitForSelector("text=Public link port ENABLED on :8444.");
    const open = `https://${address}:8444`;
    const answers = ["/dl/none", "/up/none", "/api/pw/meta", "/", "/login", "/dl/a/b", "/static/logo_icon.png"].map((path) => status(open + path, stranger));
    const [link, upload, api, ...others] = await Promise.all(answers);
    assert.deepEqual([link, upload, others], ["404", "404", ["403", "403", "403", "403"]]);
    assert.ok(!["000", "403", "502", "503"].includes(api), api);
    assert.match(certificate(8444), /box\.example/);
    assert.equal(await status(`${url}/healthz`, stranger), "000");
    assert.doesNotMatch(inside("sh", "-c", "cat /var/log/apache2/*access.log; journalctl --namespace=apache2"), /none/);

    await page.goto("/settings");
    await page.uncheck("[name=public_dl_enable]");
    await page.locator("form:has([name=public_dl_enable]) button").click();
    await page.waitForSelector("text=Public link port disabled on :8444.");
    assert.equal(await status(open + "/dl/none", stranger), "000");
    assert.equal(await status(open + "/dl/none", friend), "000");
  });
  await t.test("an update renews the site of an older release, and certificates that took port 80 for themselves", async () => {
    const site = "/etc/apache2/sites-available/zarnstorage.conf", renewal = "/etc/letsencrypt/renewal/box.example.conf";
    const [mark] = inside("head", "-n", "1", site).split("\n");
    const { version } = JSON.parse(run("curl", "-sk", `${url}/healthz`));
    inside("sh", "-c", `sed -i 1d ${site}; mkdir -p /etc/letsencrypt/renewal; rm /etc/cron.d/zarnstorage-certbot
      printf '[renewalparams]\\nauthenticator = standalone\\n' >${renewal}
      echo '{"old":"/opt/zarnstorage.bak","new":"/opt/zarnstorage","version":"${version}"}' >/etc/quenlo/update_pending.json
      touch /opt/zarnstorage/deploy/to-do; systemctl restart quenlo`);
    await until(() => inside("sh", "-c", `head -n 1 ${site}; ls /etc/cron.d | grep zarn || true`), `${mark}\nzarnstorage-certbot\n`, 60);
    assert.match(inside("cat", renewal), /authenticator = webroot/);
    inside("test", "-e", `${site}.bak`);
    await healthy();
  });
  await t.test("purging the package takes all of it away, also while an update still sets up the host", async () => {
    inside("sh", "-ec", `cd /opt/zarnstorage/deploy; touch to-do
      sed -i 's#^a2ensite.*#touch /run/held; while [ -e /etc/apache2/sites-enabled/zarnstorage.conf ]; do sleep 0.01; done; &#' apache/apply-web-redirects.sh
      systemctl restart quenlo; timeout 60 sh -c 'until [ -e /run/held ]; do sleep 0.1; done'`);
    inside("dpkg", "--purge", "zarnstorage");
    assert.equal(inside("sh", "-c", "find /etc -path /etc/quenlo -prune -o -name '*zarn*' -print").trim().split("\n")
      .filter((path) => /cron|apache|letsencrypt|hardening/.test(path)).join(), "");
    // The certificate is still in use then. Installed again, the panel has it renewed.
    install();
    inside("test", "-e", "/etc/cron.d/zarnstorage-certbot");
    await healthy();
    assert.match(certificate(), /box\.example/);
  });
});
test.after(async () => {
  await browser.close();
  authority.close();
});
