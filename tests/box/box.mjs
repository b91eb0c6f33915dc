// A booted Debian at 10.77.0.2 that becomes the appliance by its package alone, and a browser for it.
import { execFileSync } from "node:child_process";
import { fileURLToPath } from "node:url";
import { chromium } from "playwright-core";

export const run = (program, ...words) => execFileSync(program, words, { encoding: "utf8", maxBuffer: 1 << 26 });
const init = run(fileURLToPath(new URL("boot", import.meta.url))).trim();
export const inside = (...words) =>
  run("nsenter", "-t", init, "-a", "env", "-i", "PATH=/usr/sbin:/usr/bin:/sbin:/bin", "DEBIAN_FRONTEND=noninteractive", ...words);
export const install = () =>
  inside("apt-get", "install", "-y", "--no-install-recommends", "--reinstall", "--allow-downgrades", "/root/zarnstorage.deb");
export const address = "10.77.0.2", url = `https://${address}:8443`;

export const browser = await chromium.launch({ executablePath: "/usr/bin/chromium", args: ["--disable-quic"] });
export const open = async () => (await browser.newContext({ ignoreHTTPSErrors: true, baseURL: url })).newPage();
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
