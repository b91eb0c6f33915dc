// What the page says of the network and the disks is what the host has, also after its restart. Here
// systemd-networkd runs the network.
import assert from "node:assert/strict";
import { test } from "node:test";
import { browser, firstSignIn, healthy, inside, install, open, restart, signIn, status, until, url } from "./box.mjs";

const later = "10.77.0.20", laterUrl = `https://${later}:8443`;
const addresses = () => inside("ip", "-o", "addr", "show", "host0", "scope", "global").match(/(?<=inet6? )\S+/g)?.join(" ");
const NETWORK = "[Match]\\nName=host0\\n[Network]\\nAddress=10.77.0.2/24\\nGateway=10.77.0.1\\nAddress=fd77::2/64\\nGateway=fd77::1\\n";

test("the host does what the page says", async (t) => {
  inside("sh", "-c", `printf '${NETWORK}' >/etc/systemd/network/50-host0.network
    systemctl enable systemd-networkd
    sed /BindsTo/d /lib/systemd/system/ifup@.service >/etc/systemd/system/ifup@.service`);
  restart();
  inside("apt-mark", "auto", "ifupdown", "iptables");  // the package has brought them
  let page = await firstSignIn(install());

  const change = async (address, gateway = "10.77.0.1") => {
    await page.goto("/settings");
    await page.check("#network [value=static]");
    await page.fill("#address", `${address}/24`);
    await page.fill("#gateway", gateway);
    await page.click("text=Apply network settings");
  };
  await t.test("the card's fixed address is shown as one", async () => {
    await page.goto("/settings");
    assert.ok(await page.isChecked("#network [value=static]"));
    await change(later, later);
    await page.waitForSelector("text=Invalid gateway IP.");
  });
  await t.test("IPv6 comes back with its address", async () => {
    for (const [on, wanted] of [[true, "10.77.0.2/24 fd77::2/64"], [false, "10.77.0.2/24"], [true, "10.77.0.2/24 fd77::2/64"]]) {
      await page.goto("/settings");
      await page.setChecked("[name=ipv6_enable]", on);
      await page.locator("form:has([name=ipv6_enable]) button").click();
      await page.waitForLoadState();
      await until(addresses, wanted, 10);
    }
    assert.match(inside("ip", "-6", "route"), /^default via fd77::1 dev host0/m);
  });
  await t.test("an unconfirmed address goes back to whoever had the card", async () => {
    await change(later);
    await page.waitForSelector("text=Confirm the new network settings");
    await page.goto("about:blank");
    await until(() => status(`${laterUrl}/healthz`), "200", 30);
    inside("pkill", "-9", "-x", "zarnstorage");
    await healthy();
    await until(addresses, "10.77.0.2/24 fd77::2/64", 30);
    assert.equal(inside("ls", "/etc/systemd/network").trim(), "50-host0.network");
  });
  await t.test("a confirmed one is there after a restart, and the former one isn't", async () => {
    await change(later);
    await page.waitForURL(`${laterUrl}/net/confirm?token=*`);
    await page.waitForSelector("text=Network settings confirmed");
    inside("systemctl", "add-wants", "multi-user.target", "ifup@host0.service");  // as its device manager would, which a container lacks
    restart();
    await until(() => status(`${laterUrl}/healthz`), "200", 60);
    assert.equal(addresses(), `${later}/24 fd77::2/64`);
    assert.equal(await status(`${url}/healthz`), "000");
  });
  await t.test("a disk that can only be read stands on the home page", async () => {
    inside("sh", "-c", "mkdir -p /storage/datastore1; mount -t tmpfs -o ro disk /storage/datastore1");
    page = await open(laterUrl);
    await signIn(page, "admin", "Mine-alone-2027");
    await page.waitForSelector(".alert:has-text('A disk can only be read') b:text-is('/storage/datastore1')");
  });
  await t.test("its address stays when the package goes, with all that came with it", () => {
    inside("apt-get", "remove", "-y", "--autoremove", "zarnstorage");
    restart();
    assert.equal(addresses(), `${later}/24 fd77::2/64`);
  });
});
test.after(() => browser.close());
