// A booted Debian at 10.77.0.2 that becomes the appliance by its package alone, and a browser for it.
import assert from "node:assert/strict";
import { execFile, execFileSync } from "node:child_process";
import http from "node:http";
import https from "node:https";
import { fileURLToPath } from "node:url";
import { promisify } from "node:util";
import { chromium } from "playwright-core";

export const run = (program, ...words) => execFileSync(program, words, { encoding: "utf8", maxBuffer: 1 << 26 });
export const later = promisify(execFile);  // while this process has something to answer itself
const boot = () => run(fileURLToPath(new URL("boot", import.meta.url))).trim();
let init = boot();
export const restart = () => { init = boot(); };
const entry = () => ["-t", init, "-a", "env", "-i", "PATH=/usr/sbin:/usr/bin:/sbin:/bin", "DEBIAN_FRONTEND=noninteractive"];
export const inside = (...words) => run("nsenter", ...entry(), ...words);
export const insideLater = (...words) => later("nsenter", [...entry(), ...words]);
const PACKAGE = "/root/zarnstorage.deb";
export const install = () => inside("dpkg", "-i", PACKAGE);
export const installLater = () => insideLater("dpkg", "-i", PACKAGE);
// With what it depends on, as people do it.
export const aptInstall = () => inside("apt-get", "install", "-y", "--no-install-recommends", "--reinstall", "--allow-downgrades", PACKAGE);
export const address = "10.77.0.2", url = `https://${address}:8443`;

export const browser = await chromium.launch({ executablePath: "/usr/bin/chromium-headless-shell", args: ["--disable-quic"] });
// Without service workers, whose requests no test could hold back.
export const open = async (baseURL = url) => {
  const context = await browser.newContext({ ignoreHTTPSErrors: true, baseURL, serviceWorkers: "block" });
  context.setDefaultTimeout(120e3);  // a busy machine takes its time
  return context.newPage();
};
// The status that somebody gets, "000" without a connection. `from` is his address.
export const status = (target, from) =>
  new Promise((done) => {
    const { get } = target.startsWith("https") ? https : http;
    const asked = get(target, { agent: false, rejectUnauthorized: false, localAddress: from, timeout: 3000 },
                      (reply) => reply.resume().on("error", () => {}).on("close", () => done(String(reply.statusCode))));
    asked.on("socket", (line) => line.once("connect", () => line.setTimeout(10e3)));
    asked.on("timeout", () => asked.destroy()).on("error", () => done("000"));
  });
export const until = async (what, wanted, seconds) => {
  for (const end = Date.now() + seconds * 1000; Date.now() < end; ) {
    if ((await what()) === wanted) return;
    await new Promise((done) => setTimeout(done, 200));
  }
  assert.equal(await what(), wanted);
};
export const healthy = () => until(() => status(`${url}/healthz`), "200", 30);
// It is done within so many milliseconds: once in three tries, as any one may take long on a busy machine.
export const within = async (limit, what) => {
  for (let left = 3, took = limit; took >= limit; left--) {
    assert.ok(left, `it took ${took} ms`);
    const started = Date.now();
    await what();
    took = Date.now() - started;
  }
};
export const signIn = async (page, name, password) => {
  await page.goto("/login");
  await page.fill("[name=username]", name);
  await page.fill("[name=password]", password);
  await page.press("[name=password]", "Enter");
  await page.waitForURL((now) => now.pathname !== "/login");
};
export const agree = async (page) => {
  await page.waitForURL("**/terms");
  await page.click("button:has-text('I Agree')");
  await page.waitForURL(url + "/");
};
// The first sign-in, with the password that the installation showed.
export const firstSignIn = async (said) => {
  const page = await open();
  await signIn(page, "admin", said.match(/password +(\S+)/)[1]);
  await page.waitForURL("**/change-password");
  for (const field of ["new1", "new2"]) await page.fill(`[name=${field}]`, "Mine-alone-2027");
  await page.press("[name=new2]", "Enter");
  await agree(page);
  return page;
};
// A tenant with an FTP account, signed in on a page of its own. `account` is as FTP clients take it.
export const newTenant = async (admin, name) => {
  await admin.goto("/tenants");
  await admin.fill("[name=username]", name);
  await admin.fill("[name=email]", `${name}@b.example`);
  await admin.fill("[name=quota_gb]", "1");
  await admin.click("#tenantpw + button");
  const word = await admin.inputValue("[name=password]");
  await admin.click("button:has-text('Create tenant')");
  await admin.waitForSelector(`text=Tenant '${name}' created.`);
  const page = await open();
  await signIn(page, name, word);
  await agree(page);
  await page.fill("[name=username]", `${name}-nas`);
  await page.click("#addpw + button");
  const account = `${name}-nas,${await page.inputValue("#addpw")}`;
  await page.click("button:has-text('Create account')");
  await page.waitForSelector(`text=FTP account '${name}-nas' created`);
  return { page, account };
};
