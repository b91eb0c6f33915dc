// The appliance gets another address from its panel, with the real ifupdown and a DHCP server.
import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { appendFileSync, mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { address, browser, firstSignIn, inside, install, open, restart, signIn, status, until, url } from "./box.mjs";

const FILE = "/etc/network/interfaces", fixed = "10.77.0.20", fixedUrl = `https://${fixed}:8443`;
const BY_HAND = "# by hand\nauto lo host0\niface lo inet loopback\nallow-hotplug host0\niface host0 inet dhcp\n    hostname box  \n\n";

// Leases the address that the box had all along.
const dhcp = spawn("dnsmasq", ["--keep-in-foreground", "--user=root", "--port=0", "--interface=ve-box", "--bind-interfaces", "--conf-file=/dev/null",
  `--dhcp-range=${address},${address},2m`, `--dhcp-leasefile=${join(mkdtempSync(join(tmpdir(), "dhcp-")), "leases")}`], { stdio: "ignore" });
const answering = async () =>
  (await Promise.all([url, fixedUrl].map(async (at) => ((await status(`${at}/healthz`)) === "200" ? at : "")))).filter(Boolean).join(" ");

test("a new address that can't lock anybody out", async (t) => {
  let page = await firstSignIn(install());
  // As after the start of a host: its device manager, which a container lacks, has started this unit.
  inside("sh", "-c", `printf '${BY_HAND.replaceAll("\n", "\\n")}' >${FILE}
    sed /BindsTo/d /lib/systemd/system/ifup@.service >/etc/systemd/system/ifup@.service
    systemctl daemon-reload; ip addr flush dev host0; systemctl restart networking; ifdown host0; systemctl start ifup@host0`);
  await until(answering, url, 20);

  const change = async (mode) => {
    await page.goto("/settings");
    await page.check(`#network [value=${mode}]`);
    if (mode === "static") {
      await page.fill("#address", `${fixed}/24`);
      await page.fill("#gateway", "10.77.0.1");
    }
    await page.click("text=Apply network settings");
    await page.waitForSelector("text=Confirm the new network settings");
  };
  await t.test("an unconfirmed one goes back when the panel is killed", async () => {
    await change("static");
    await page.goto("about:blank");
    await until(answering, fixedUrl, 20);
    inside("pkill", "-9", "-x", "zarnstorage");
    await until(answering, url, 60);
    assert.equal(inside("cat", FILE), BY_HAND);
  });
  await t.test("the browser is led to the new one and confirms it", async () => {
    await change("static");
    await page.waitForURL(`${fixedUrl}/net/confirm?token=*`);
    await page.waitForSelector("text=Network settings confirmed");
    await page.waitForURL((now) => now.href.startsWith(`${fixedUrl}/login`));
    assert.equal(await answering(), fixedUrl);
    assert.equal(inside("sh", "-c", "pgrep dhclient || true"), "", "it would take the address away with its last lease");
  });
  await t.test("it is there after a restart, though a container has no device manager", async () => {
    restart();
    await until(answering, fixedUrl, 60);
  });
  // The page asks for the confirmation over the name, and still reaches the old address.
  await t.test("an unconfirmed one goes back after 90 seconds, however slowly the old one went, also where the network's own service doesn't start", async () => {
    const before = inside("cat", FILE);
    inside("sh", "-c", `mkdir /etc/systemd/system/ifup@.service.d
      printf '[Service]\nExecStop=\nExecStop=/bin/sleep 10\n' >/etc/systemd/system/ifup@.service.d/slow.conf
      systemctl daemon-reload; systemctl start ifup@host0; systemctl mask networking`);
    appendFileSync("/etc/hosts", `${fixed} box.example\n`);
    page = await open("https://box.example:8443");
    await signIn(page, "admin", "Mine-alone-2027");
    dhcp.kill();
    await change("dhcp");
    await until(answering, "", 30);
    await until(answering, fixedUrl, 120);
    assert.equal(inside("cat", FILE), before);
  });
});
test.after(async () => {
  await browser.close();
  dhcp.kill();
});
