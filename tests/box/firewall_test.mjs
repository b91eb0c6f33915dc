// The appliance on a network with strangers in it: its list, its certificate and its public port, with
// the real Apache and packet filter. Only the certificate authority is a stand-in.
import assert from "node:assert/strict";
import { createServer } from "node:http";
import { test } from "node:test";
import { address, browser, firstSignIn, inside, insideLater, install, later, restart, run, signIn, status, until, url, within } from "./box.mjs";

const friend = "10.77.0.1", stranger = "10.77.0.3", name = "box.example";
// Who gets an answer from the panel: a friend and a stranger of each family.
const guests = async () => {
  const answers = [friend, stranger, "fd77::1", "fd77::3"].map(async (from) => {
    const there = from.includes(":") ? "https://[fd77::2]:8443" : url;
    return (await status(`${there}/healthz`, from)) === "200" ? from : "";
  });
  return (await Promise.all(answers)).filter(Boolean).join(" ");
};
const everybody = "10.77.0.1 10.77.0.3 fd77::1 fd77::3", friends = "10.77.0.1 fd77::1";
const strangersArrive = () => {
  run("ip", "addr", "add", `${stranger}/24`, "dev", "ve-box");
  run("ip", "addr", "add", "fd77::3/64", "dev", "ve-box", "nodad");
};
strangersArrive();
// The page of a new list leads back by itself, and would break off a slow way to another page.
const confirmed = async (page) => {
  await page.waitForSelector("text=Firewall rules applied and confirmed.");
  await page.waitForSelector("[name=fw_enable]");
};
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
    assert.equal(await guests(), friend);
    await until(guests, everybody, 70);
    await page.waitForSelector("[name=fw_enable]");
    await page.unroute("**/settings/fw/confirm*");
  });
  await t.test("one that was sent three times and confirmed stays, also when the host starts anew", async () => {
    await page.goto("/settings");
    const form = { form: "firewall", fw_enable: "on", ipv6_enable: "on", allow: "fd77::1" };
    const headers = { "X-CSRF-Token": await page.getAttribute("meta[name=csrf-token]", "content") };
    const others = [1, 2].map(() => page.request.post("/settings", { form, headers }));
    await apply("fd77::1");
    for (const other of others) assert.match(await (await other).text(), /Confirm you are still connected/);
    await confirmed(page);
    assert.equal(await guests(), friends);
    await new Promise((done) => setTimeout(done, 62e3));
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
  await t.test("no log of Apache keeps a link, whatever goes wrong", async () => {
    await page.goto("/settings");
    await page.check("[name=upload_links_enable]");
    await page.locator("form:has([name=upload_links_enable]) button").click();
    await page.waitForSelector("text=Public link port turned on automatically on :8444.");
    const link = await page.evaluate(async () =>
      (await (await fetch("/uplink", { method: "POST", body: new URLSearchParams({ dir: "" }) })).json()).url);
    for (const at of [link, link.replace("8444", "8443")]) {
      const uploads = [link, "x"].map((referer) => later("curl", ["-skm", "5", "-e", referer, "--limit-rate", "100k", "-F", `file=@${process.execPath}`, at]).catch((error) => error));
      await new Promise((done) => setTimeout(done, 2000));
      inside("pkill", "-9", "-x", "zarnstorage");
      await Promise.all(uploads);
      await until(() => status(`${url}/healthz`), "200", 20);
    }
    for (const at of [link, link.replace("8444", "8443")]) {
      inside("pkill", "-STOP", "-x", "zarnstorage");
      const asked = status(at);
      await new Promise((done) => setTimeout(done, 1000));
      inside("pkill", "-9", "-x", "zarnstorage");
      await asked;
      await until(() => status(`${url}/healthz`), "200", 20);
    }
    const secret = link.split("/").pop();
    assert.equal(inside("sh", "-c", `(cat /var/log/apache2/*; journalctl --namespace=apache2) | grep -F -e '${secret}' || true`), "");
    assert.match(inside("journalctl", "--namespace=apache2"), /proxy_http:error.*failed/);
  });
  await t.test("a newer site takes the place of the former one, but not of somebody's own", () => {
    const site = "/etc/apache2/sites-available/zarnstorage.conf", mark = inside("head", "-n", "1", site);
    const upgraded = (change) =>
      inside("sh", "-c", `${change}; bash /opt/zarnstorage/deploy/apache/apply-web-redirects.sh >&2; head -n 1 ${site}; tail -n 1 ${site}`);
    assert.equal(upgraded(`sed -i '1s/v3.*/v3.0/; $a # mine' ${site}`), "# zarnstorage-vhost v3.0\n# mine\n");
    assert.equal(upgraded(`cp ${site} ${site}.brought`), `${mark}</VirtualHost>\n`);
  });
  await t.test("an update renews the site of an older release, and certificates that took port 80 for themselves", async () => {
    const site = "/etc/apache2/sites-available/zarnstorage.conf", renewal = "/etc/letsencrypt/renewal/box.example.conf";
    const [mark] = inside("head", "-n", "1", site).split("\n");
    const { version } = JSON.parse(run("curl", "-sk", `${url}/healthz`));
    inside("sh", "-c", `sed -i 1d ${site}; mkdir -p /etc/letsencrypt/renewal; rm /etc/cron.d/zarnstorage-certbot
      printf '[renewalparams]\\nauthenticator = standalone\\n' >${renewal}
      echo '{"old":"/opt/zarnstorage.bak","new":"/opt/zarnstorage","version":"${version}"}' >/etc/quenlo/update_pending.json
      systemctl restart quenlo`);
    await until(() => inside("sh", "-c", `head -n 1 ${site}; ls /etc/cron.d | grep zarn || true`), `${mark}\nzarnstorage-certbot\n`, 60);
    assert.match(inside("cat", renewal), /authenticator = webroot/);
    inside("test", "-e", `${site}.bak`);
    await until(() => status(`${url}/healthz`), "200", 10);
  });
  await t.test("an upgrade doesn't end an Apache that has a mistake in another site", () => {
    const site = "/etc/apache2/sites-enabled/other.conf";
    inside("sh", "-c", `echo 'Mistake on' >${site}; rm /etc/apache2/conf-enabled/zarnstorage-room.conf`);
    install();
    assert.equal(inside("systemctl", "is-active", "apache2").trim(), "active");
    inside("rm", site);
  });
  await t.test("purging the package takes all of it away", async () => {
    inside("apt-get", "purge", "-y", "zarnstorage");
    assert.equal(inside("sh", "-c", "find /etc -path /etc/quenlo -prune -o -name '*zarn*' -print").trim().split("\n")
      .filter((path) => /cron|apache|letsencrypt|hardening/.test(path)).join(), "");
    // The certificate is still in use then. Installed again, the panel has it renewed.
    install();
    inside("test", "-e", "/etc/cron.d/zarnstorage-certbot");
    await until(() => status(`${url}/healthz`), "200", 20);
    assert.match(certificate(), /box\.example/);
  });
});
test.after(async () => {
  await browser.close();
  authority.close();
});
