// A list that locks its own administrator out, and the front end behind it.
import assert from "node:assert/strict";
import { once } from "node:events";
import { test } from "node:test";
import tls from "node:tls";
import { address, browser, firstSignIn, healthy, inside, install, later, status, until, url } from "./box.mjs";
import { apply, everybody, friend, guests } from "./strangers.mjs";

test("nobody is locked out, and nothing leaks", async (t) => {
  const page = await firstSignIn(install());
  await t.test("an unconfirmed list is gone after a minute", async () => {
    await page.route("**/settings/fw/confirm*", (route) => route.abort());
    await apply(page, "192.0.2.1");
    await page.waitForSelector("text=Confirm you are still connected");
    assert.equal(await guests(), friend);
    await until(guests, everybody, 70);
    await page.waitForSelector("[name=fw_enable]");
    await page.unroute("**/settings/fw/confirm*");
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
      await healthy();
    }
    for (const at of [link, link.replace("8444", "8443")]) {
      inside("pkill", "-STOP", "-x", "zarnstorage");
      const asked = status(at);
      await new Promise((done) => setTimeout(done, 1000));
      inside("pkill", "-9", "-x", "zarnstorage");
      await asked;
      await healthy();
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
  await t.test("an update cuts no guest's transfer", async () => {
    await page.goto("about:blank");
    await until(() => inside("ss", "-Htn", "state", "established", "sport", "=", ":8443"), "", 30);
    const guest = tls.connect({ host: address, port: 8444, rejectUnauthorized: false });
    await once(guest, "secureConnect");
    const main = () => inside("systemctl", "show", "-P", "MainPID", "apache2"), before = main();
    inside("sh", "-c", "rm /etc/apache2/conf-enabled/zarnstorage-room.conf; bash /opt/zarnstorage/deploy/apache/apply-web-redirects.sh");
    guest.destroy();
    assert.equal(main(), before);
  });
  await t.test("an upgrade doesn't end an Apache that has a mistake in another site", () => {
    const site = "/etc/apache2/sites-enabled/other.conf";
    inside("systemctl", "restart", "apache2");  // after a reload it reads its files later, and this one would end it
    inside("sh", "-c", `echo 'Mistake on' >${site}; rm /etc/apache2/conf-enabled/zarnstorage-room.conf`);
    install();
    assert.equal(inside("systemctl", "is-active", "apache2").trim(), "active");
    inside("rm", site);
  });
});
test.after(() => browser.close());
