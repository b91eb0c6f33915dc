// Every form of the settings page, used once by an administrator on the real appliance.
import assert from "node:assert/strict";
import { createSocket } from "node:dgram";
import { createServer } from "node:net";
import { test } from "node:test";
import { address, browser, firstSignIn, healthy, inside, install, run, signIn, url } from "./box.mjs";

const outside = "10.77.0.1", later = "10.77.0.4", domain = "box.example";

// A time server and a mail server for the box.
const clock = createSocket("udp4").on("message", (asked, { port, address }) => {
  const reply = Buffer.alloc(48), now = Date.now() / 1000 + 2208988800;
  reply.set([0x24, 2]);
  asked.copy(reply, 24, 40, 48);
  for (const at of [16, 32, 40]) {
    reply.writeUInt32BE(Math.floor(now), at);
    reply.writeUInt32BE(Math.floor((now % 1) * 2 ** 32), at + 4);
  }
  clock.send(reply, port, address);
}).bind(123, outside);
const mails = [];
const post = createServer((line) => {
  let text = "", inMail = false;
  line.on("error", () => {}).on("data", (piece) => {
    text += piece;
    for (let end; (end = text.indexOf("\r\n")) >= 0; text = text.slice(end + 2)) {
      const said = text.slice(0, end);
      if (inMail) {
        mails[mails.length - 1] += said + "\n";
        if (said !== ".") continue;
        inMail = false;
      } else if (said === "DATA") {
        mails.push("");
        inMail = true;
        line.write("354 go on\r\n");
        continue;
      }
      line.write(said === "QUIT" ? "221 bye\r\n" : "250 ok\r\n");
    }
  }).write("220 mail\r\n");
}).listen(2525, outside);
const CERTBOT = `#!/bin/sh
mkdir -p /etc/letsencrypt/live/${domain}
cd /etc/letsencrypt/live/${domain}
openssl req -x509 -newkey rsa:2048 -noenc -days 90 -subj /CN=${domain} -keyout privkey.pem -out fullchain.pem`;
// A container may not set the clock that it shares with its host.
const DATE = `#!/bin/sh
[ "$1" != -s ] || exec sh -c 'echo "$*" >/run/clock-set' date "$@"
exec /usr/bin/date.real "$@"`;

test("every form of the settings page", async (t) => {
  const page = await firstSignIn(install());
  inside("sh", "-c", "systemctl stop quenlo; cp -a /etc/quenlo /root/older; systemctl start quenlo");
  await healthy();
  inside("sh", "-c", `mv /usr/bin/date /usr/bin/date.real
    cat >/usr/bin/certbot <<'END'\n${CERTBOT}\nEND\ncat >/usr/bin/date <<'END'\n${DATE}\nEND
    chmod +x /usr/bin/certbot /usr/bin/date`);

  // Fills in a form, sends it and waits for a text on the page that comes.
  const send = async (name, fields, text) => {
    await page.goto("/settings");
    const form = page.locator(`form:has([name=form][value=${name}])`);
    for (const [field, value] of Object.entries(fields)) {
      const input = form.locator(`[name=${field}], #${field}`).first();
      if (typeof value === "boolean") await input.setChecked(value);
      else if (await input.evaluate((element) => element.tagName === "SELECT")) await input.selectOption(value);
      else await input.fill(value);
    }
    await form.locator("button").click();
    await page.waitForSelector(`text=${text}`, { timeout: 60e3 }).catch(async (error) => {
      throw new Error(`${name}: ${await page.locator("main").first().innerText().then((said) => said.slice(0, 300), String)}`, { cause: error });
    });
  };
  // What all fields of the page hold.
  const shown = async () => {
    await page.goto("/settings");
    return page.$$eval("main :is(input:not([type=hidden]),select,textarea)", (inputs) =>
      inputs.map(({ name, id, type, value, checked }) => [name || id, ["checkbox", "radio"].includes(type) ? checked : value]));
  };

  for (const [name, fields, text, effect] of [
    ["email", { email: "me@box.example" }, "Contact email updated."],
    ["password", { current: "Mine-alone-2027", new1: "Mine-alone-2028", new2: "Mine-alone-2028" }, "Password updated."],
    ["session_timeout", { session_timeout_enable: true, session_timeout_min: "45" }, "Automatic sign-out settings saved."],
    ["letsencrypt", { domain, email: "me@box.example" }, "Certificate issued & auto-renew scheduled. certificate deployed to Apache + vsftpd.",
     () => assert.match(run("sh", "-c", `openssl s_client -connect ${address}:8443 </dev/null 2>/dev/null`), /CN ?= ?box\.example/)],
    ["ftptls", { allow_plain_ftp: true }, "Plaintext FTP is now allowed",
     () => assert.match(run("sh", "-c", `curl -sv -m 5 ftp://nobody:x@${address}/ 2>&1 || true`), /^< 331/m)],
    ["smtp", { host: outside, port: "2525", security: "none", from: "box@box.example" }, "Mail settings saved."],
    ["smtptest", { to: "you@box.example" }, "Test email sent to you@box.example.", () => assert.match(mails.join(), /This is a test email from ZarnStorage/)],
    ["cast", { cast_app_id: "ABCD1234" }, "Cast settings saved."],
    ["dllink", { hours: "48" }, "Download-link validity saved."],
    ["streaming_feat", { streaming_enable: true }, "URL streaming enabled."],
    ["upload_links", { upload_links_enable: true, upload_link_hours: "12" }, "Public link port turned on automatically on :8444."],
    ["public_dl", { public_dl_port: "8600" }, "Public link port ENABLED on :8600.",
     () => assert.equal(run("curl", "-sk", "-o", "/dev/null", "-w", "%{http_code}", `https://${address}:8600/dl/none`), "404")],
    ["scheduler_feat", { scheduler_enable: true }, "Scheduler enabled."],
    ["jobs_net", { jobs_net_block: true }, "Internet access for all scripts is now blocked."],
    ["job_limits", { job_timeout_s: "60", job_mem_mb: "128" }, "Sandbox limits saved."],
    ["logging", { logging_enable: false }, "Logging disabled."],
    ["publicurl", { public_url: `https://${domain}:8443/` }, "Public address saved."],
    ["quotagrace", { quota_grace_days: "14" }, "Quota grace period saved."],
    ["check_update", {}, "Couldn't reach the update server."],
    ["timezone", { tzarea: "Europe", timezone: "Europe/Bucharest" }, "Timezone updated to Europe/Bucharest.",
     () => assert.match(inside("date", "+%Z"), /^EES?T$/m)],
    ["ntp", { ntp1: outside, ntp2: "", ntp3: "" }, "Time servers verified and saved.",
     () => assert.match(inside("cat", "/etc/openntpd/ntpd.conf"), /^servers 10\.77\.0\.1$/m)],
    ["ntpsync", {}, "Clock sync forced from the time servers.",
     () => assert.ok(Math.abs(inside("cat", "/run/clock-set").match(/^-s @(\d+)$/m)[1] - Date.now() / 1000) < 60)],
  ]) await t.test(name, async () => {
    await send(name, fields, text);
    await effect?.();
  });

  await t.test("a new firewall list confirms itself and leads back", async () => {
    await send("firewall", { fw_enable: true, ipv6_enable: true, allow: "10.77.0.0/24" }, "Firewall rules applied and confirmed.");
    await page.waitForSelector("[name=fw_enable]");
    for (const tool of ["iptables", "ip6tables"]) assert.match(inside(tool, "-S", "INPUT"), /-P INPUT DROP/);
  });
  await t.test("after a restart the page shows the same", async () => {
    const before = await shown();
    inside("systemctl", "restart", "quenlo");
    await healthy();
    assert.deepEqual(await shown(), before);
  });
  await t.test("settings that are put back hold on the host, older ones and newer ones", async () => {
    const state = () => [...["iptables", "ip6tables"].map((tool) => inside(tool, "-S", "INPUT").split("\n", 1)[0]),
                         inside("grep", "^force_local_logins_ssl", "/etc/vsftpd.conf").trim()].join();
    const putBack = async (copy) => {
      inside("sh", "-c", `systemctl stop quenlo; cp -a /etc/quenlo /root/latest
        rm -rf /etc/quenlo/*; cp -a ${copy}/. /etc/quenlo; systemctl start quenlo`);
      await healthy();
      await page.context().clearCookies();
    };
    const newer = state();
    assert.equal(newer, "-P INPUT DROP,-P INPUT DROP,force_local_logins_ssl=NO");
    await putBack("/root/older");
    inside("mv", "/root/latest", "/root/newer");
    await signIn(page, "admin", "Mine-alone-2027");
    await page.goto("/settings");
    assert.equal(await page.isChecked("[name=fw_enable]"), false);
    assert.equal(state(), "-P INPUT ACCEPT,-P INPUT ACCEPT,force_local_logins_ssl=YES");
    await putBack("/root/newer");
    await signIn(page, "admin", "Mine-alone-2028");
    assert.equal(state(), newer);
  });
  await t.test("a new address confirms itself, over itself or over a name that stays", async () => {
    await page.goto("/settings");
    await page.check("#network [value=static]");
    await page.fill("#address", `${later}/24`);
    await page.click("button:has-text('Apply network settings')");
    await page.waitForSelector("text=Network settings confirmed", { timeout: 60e3 });
    assert.equal(new URL(page.url()).hostname, later);
    assert.match(inside("ip", "addr", "show", "host0"), /10\.77\.0\.4\/24/);
  });
});
test.after(async () => {
  await browser.close();
  clock.close();
  post.close();
});
