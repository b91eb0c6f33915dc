// A real browser on the real panel, started on throw-away folders.
//
//     panelTest("tenants see folders", { web_users: { alice: user("alice") } }, async (panel) => {
//       const page = await panel.open("/browse/", { user: "alice" });
//       await panel.picture(page, "browse");
//     });
//
// A test also fails when a page complained on its console, and when somebody was told that "something
// went wrong": people need to hear what they did wrong, or what is missing.
// ./test browser runs these files on a private host and says where the pictures are. ./test alone takes
// none: nobody looks at them, and each takes its time.
import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { randomBytes, scryptSync } from "node:crypto";
import { setDefaultResultOrder } from "node:dns";
import { chmodSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { createServer } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { after, test } from "node:test";
import { fileURLToPath } from "node:url";
import { chromium } from "playwright-core";

setDefaultResultOrder("ipv4first");  // the panel isn't on ::1, and Node 18 asks no second address

const program = process.env.ZARN_PROGRAM ?? fileURLToPath(new URL("../../build/test/zarnstorage", import.meta.url));
export const pictures = process.env.ZARN_PICTURES ?? tmpdir();  // and documents, for whoever wants to see them
export const passwordOf = (name) => `password of ${name}`;

// A web-user record as the settings hold it.
export function user(name, role = "tenant") {
  const salt = "0123456789abcdef";
  const digest = scryptSync(passwordOf(name), salt, 64, { N: 128, r: 8, p: 1 }).toString("hex");
  return { hash: `scrypt:128:8:1$${salt}$${digest}`, role, email: `${name}@example.com` };
}

// Files and folders of the disk, dropped in the middle of an element.
export async function drop(page, selector, paths) {
  await page.locator(selector).scrollIntoViewIfNeeded();
  const box = await page.locator(selector).boundingBox();
  const devtools = await page.context().newCDPSession(page);
  for (const type of ["dragEnter", "dragOver", "drop"]) {
    await devtools.send("Input.dispatchDragEvent", {
      type, x: box.x + box.width / 2, y: box.y + box.height / 2, data: { items: [], files: paths, dragOperationsMask: 1 },
    });
  }
}

// Clicks a button and answers its question with "Cancel": then nothing may be sent. Returns the question.
export async function decline(page, button) {
  const sent = [], others = page.listeners("dialog");
  const note = (request) => {  // the page's own icon may come late
    if (!request.url().includes("/static/")) sent.push(`${request.method()} ${request.url()}`);
  };
  page.removeAllListeners("dialog");
  page.on("request", note);
  const asked = page.waitForEvent("dialog", { timeout: 5000 });
  const click = page.locator(button).click();
  const dialog = await asked;
  await dialog.dismiss();
  await click;
  await page.waitForTimeout(200);
  page.off("request", note);
  for (const other of others) page.on("dialog", other);
  assert.deepEqual(sent, [], `"${dialog.message()}" was answered with "Cancel"`);
  return dialog.message();
}

function freePort() {
  return new Promise((done) => {
    const server = createServer().listen(0, "127.0.0.1", () => {
      const { port } = server.address();
      server.close(() => done(port));
    });
  });
}

// The tests of a file share one browser, whose start takes longer than most of them.
let browser, shared = false;

// `settings` are merged over those of a fresh installation, web users one by one. The panel can have
// another root folder and more environment variables: { root: "/folder", env: { PATH: "..." } }.
export function panelTest(name, settings, body, system) {
  if (!body) [settings, body] = [{}, settings];
  if (!shared) after(() => browser?.close());
  shared = true;
  test(name, async () => {
    const panel = await startPanel(settings, system);
    try {
      await body(panel);
      assert.deepEqual(panel.complaints, []);
      const answered = panel.log().split("\n");
      for (const [, request, reason] of panel.log().matchAll(/unhandled error on (.*)\n *(.*)/g))
        assert.ok(!answered.includes(`${request} 500`), `${request}: something went wrong, ${reason}`);
    } catch (error) {
      console.log(panel.log());
      throw error;
    } finally {
      await panel.stop();
    }
  });
}

// For what isn't a test. `fill` prepares the two folders before the panel starts.
export async function startPanel(settings, { fill = () => {}, root: system = "/", env } = {}) {
  const root = mkdtempSync(join(tmpdir(), "zarn-browser-"));
  const [data, storage, output] = ["data", "storage", "output"].map((name) => join(root, name));
  for (const folder of [tmpdir(), root]) chmodSync(folder, 0o755);  // accounts reach their homes through them
  mkdirSync(data);
  mkdirSync(storage);
  for (const [name, { role }] of Object.entries(settings.web_users ?? {}))  // as their creation does
    if (role === "tenant") mkdirSync(join(storage, name));
  writeFileSync(join(data, "config.json"), JSON.stringify({
    secret_key: randomBytes(32).toString("hex"), ...settings,
    web_users: { admin: user("admin", "admin"), ...settings.web_users },
  }));
  fill({ data, storage });
  const port = await freePort();
  const url = `http://localhost:${port}`;
  const child = spawn("chroot", [system, "/bin/sh", "-c", `exec "${program}" >"${output}" 2>&1`], {
    env: { ...process.env, ZARN_STORAGE_ROOT: storage, QUENLO_DIR: data,
           ZARN_NO_UPDATE: process.env.ZARN_UPDATE_URL ? "" : "1",  // with a feed of its own
           ZARN_BIND_PORT: String(port), ...env },
  });
  const said = () => readFileSync(output, "utf8");
  const patience = 120_000, latest = performance.now() + patience;
  const answers = () => fetch(url + "/healthz", { signal: AbortSignal.timeout(patience) }).then((reply) => reply.ok, () => false);
  while (!(await answers())) {
    if (child.exitCode !== null) throw new Error("the panel ended while starting:\n" + said());
    if (performance.now() > latest) {
      child.kill("SIGKILL");
      throw new Error(`the panel didn't answer at ${url} within two minutes:\n` + said());
    }
    await new Promise((done) => setTimeout(done, 10));
  }

  if (!browser?.isConnected()) browser = await chromium.launch({
    executablePath: "/usr/bin/chromium-headless-shell",
    args: ["--disable-quic", "--disable-background-networking", "--disable-component-update",
           "--overscroll-history-navigation=0"],  // a finger's way across the page leads nowhere else
  }).catch((error) => {
    child.kill("SIGKILL");  // the test would wait for it
    rmSync(root, { recursive: true, force: true });
    throw error;
  });
  const complaints = [], contexts = [];

  return {
    url, data, storage, complaints, log: said,

    // A window of its own: nobody else's cookies. With `user`, after signing in. `more` goes to
    // newContext: { hasTouch: true }.
    async open(path, { user, width = 1280, height = 900, ...more } = {}) {
      const context = await browser.newContext({ viewport: { width, height }, baseURL: url, ...more });
      contexts.push(context);
      context.setDefaultTimeout(120e3);  // a busy machine takes its time
      const page = await context.newPage();
      page.on("console", (message) => {
        const { url } = message.location();
        if (message.type() !== "error" || url.endsWith("/favicon.ico")) return;  // never linked
        if (url.startsWith("https://www.gstatic.com/")) return;  // the casting service is out of reach here
        complaints.push(`${page.url()}: ${message.text()} ${url}`);
      });
      page.on("pageerror", (error) => complaints.push(`${page.url()}: ${error.stack}`));
      if (user) {
        await page.goto("/login");
        await page.fill("[name=username]", user);
        await page.fill("[name=password]", passwordOf(user));
        await page.press("[name=password]", "Enter");
        await page.waitForURL((now) => now.pathname !== "/login");
        if (new URL(page.url()).pathname === "/terms") {
          await page.click("form[method=post i] button");
          await page.waitForURL((now) => now.pathname !== "/terms");
        }
      }
      await page.goto(path);
      return page;
    },

    // The whole page as a phone and as a desk show it. One that must be moved sideways is a complaint, and
    // so is a text without a gap to the form or table above it.
    async picture(page, name) {
      const before = page.viewportSize();
      for (const width of [390, 1280]) {
        await page.setViewportSize({ width, height: 900 });
        const needed = await page.locator("html, .show > .card").evaluateAll((parts) =>
          Math.max(...parts.map((part) => part.scrollWidth - part.clientWidth + innerWidth)));
        if (needed > width) complaints.push(`${name} needs ${needed} of ${width} pixels`);
        const stuck = await page.locator(":is(form, table) + p:visible").evaluateAll((texts) => texts.filter((text) =>
          text.getBoundingClientRect().top - text.previousElementSibling.getBoundingClientRect().bottom < 8).map((text) => text.textContent));
        if (stuck.length) complaints.push(`${name} at ${width} pixels has texts stuck to what is above them: ${stuck.join(" | ")}`);
        if (process.env.ZARN_PICTURES)
          await page.screenshot({ path: join(pictures, `${name}-${width}.png`), fullPage: true, animations: "disabled" });
      }
      await page.setViewportSize(before);
    },

    async stop() {
      await Promise.all(contexts.map((context) => context.close()));
      if (!shared) await browser.close();
      child.kill("SIGKILL");
      rmSync(root, { recursive: true, force: true });
    },
  };
}
