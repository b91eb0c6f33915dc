// A plain Debian becomes the appliance by its package alone, whatever goes wrong on the way.
import assert from "node:assert/strict";
import { statSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";

process.env.ZARN_BOX_SYSTEM = "system";
const { address, aptInstall, browser, firstSignIn, inside, newTenant, run, url } = await import("./box.mjs");
const { ftp, work } = await import("./ftp.mjs");

test("the appliance, from its package to a restored backup", async (t) => {
  inside("ln", "-sf", "/usr/share/zoneinfo/Europe/Bucharest", "/etc/localtime");
  // The disk of the settings is away at first, then full. There is room when the host has started anew.
  inside("mkdir", "/etc/quenlo");
  inside("sh", "-c", "echo settings /etc/quenlo tmpfs size=4k,mode=700 0 0 >>/etc/fstab; systemctl daemon-reload");
  assert.throws(aptInstall);
  assert.equal(inside("ls", "/etc/quenlo"), "");
  inside("mount", "/etc/quenlo");
  inside("sh", "-c", "echo >/etc/quenlo/full");
  assert.throws(aptInstall);
  inside("mount", "-o", "remount,size=1g", "/etc/quenlo");
  inside("systemctl", "daemon-reload");
  inside("systemctl", "start", "multi-user.target");
  // The power goes as soon as there are settings: somebody still has to learn the password.
  inside("sh", "-c", "setsid dpkg --configure zarnstorage & timeout 60 sh -c 'until [ -e /etc/quenlo/config.json ]; do :; done'; kill -9 -$!; wait");
  const said = inside("dpkg", "--configure", "zarnstorage");
  assert.match(said, /https:\/\/10\.77\.0\.2:8443/);
  for (const typed of [`http://${address}/`, `https://${address}/browse/100%25%20sure?sort=a%26b`])
    assert.equal(run("curl", "-sk", "-o", "/dev/null", "-w", "%{redirect_url}", typed), typed.replace(/^.*?2(?=\/)/, url));

  const admin = await firstSignIn(said);
  const { account } = await newTenant(admin, "acme");
  await t.test("a backup over FTPS comes back as it was", () => {
    const stored = ftp(account, `mirror -R ${work}/backup backup`);
    assert.equal(stored.status, 0, stored.stderr);
    const fetched = ftp(account, `mirror backup ${work}/restored`);
    assert.equal(fetched.status, 0, fetched.stderr);
    run("diff", "-r", join(work, "backup"), join(work, "restored"));
    const age = Date.now() - statSync(join(work, "restored/big")).mtimeMs;
    assert.ok(Math.abs(age) < 600e3, `a new file seems to be ${age} ms old`);
  });
});
test.after(() => browser.close());
