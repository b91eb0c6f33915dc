// What holds for every form of every page. Sent as it opened, it changes nothing: a field that opens empty,
// or with another value than the stored one, would take that away with the next "Save". And what was typed
// into it is lost only when somebody says so.
//
// The tests find pages and forms itself, on a box where everything is set, and nothing as it usually is.
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { createSocket } from "node:dgram";
import { mkdirSync, writeFileSync } from "node:fs";
import { createServer } from "node:net";
import { panelTest, user } from "./panel.mjs";

// Forms whose button alone is the act, by their address and the field that names them. All others show
// what is stored, or have to be filled in first.
const ACTS = [
  "/files/delete-selected", "/folders/delete", "/ftp/enable", "/logs/purge", "/disks/rescan",
  "/passwords/access remove", "/passwords/2fa setup", "/passwords/2fa disable", "/passwords/revoke", "/passwords/reset-vault",
  "/scheduler/suspend", "/scheduler/run", "/scheduler/toggle", "/scheduler/delete", "/streaming/del",
  "/settings letsencrypt", "/settings check_update", "/settings ntpsync", "/settings smtptest",
  "/tenants/reset", "/tenants/sendlink", "/uplink/delete", "/uplink/revoke", "/vault/lock", "/vault/reset",
];

// Links that sign out or change the language, files, and films.
const NO_PAGE = /_csrf=|pdf|csv|^\/download|\/play\//;

// What a button says and how it looks: red ones take something away, and no other does.
const TAKES_AWAY = /delete|remove|revoke|purge|detach|suspend all|disable 2fa|reset vault/i;
const KEEPS = ["Delete, keep the data"];

const run = (line) => execFileSync("/bin/sh", ["-ec", line], { encoding: "utf8", maxBuffer: 1 << 26 });

// --- The box ---

run(`ip link add eth7 type veth peer name eth8; ip link set eth7 addrgenmode none; ip link set eth8 addrgenmode none
     ip addr add 192.0.2.10/24 dev eth7; ip link set eth8 up; ip link set eth7 up; ip route add default via 192.0.2.1
     mkdir -p /etc/network /dev/shm/host/answers
     echo "nameserver 127.0.0.1" >/etc/resolv.conf`);
writeFileSync("/etc/network/interfaces",
              "auto eth7\niface eth7 inet static\n    address 192.0.2.10/24\n    gateway 192.0.2.1\n    dns-nameservers 127.0.0.1\n");
const answers = "/dev/shm/host/answers";
writeFileSync(`${answers}/timedatectl`, "#!/bin/sh\n[ $1 != set-timezone ]\n", { mode: 0o755 });  // the panel does it itself

const servers = ["127.0.0.11", "127.0.0.12", "127.0.0.13"];
for (const address of servers) {  // of the time
  const clock = createSocket("udp4", (question, { port, address: client }) => {
    const answer = Buffer.alloc(48);
    answer.set([0x24, 2]);
    question.copy(answer, 24, 40, 48);
    answer.writeUInt32BE(Math.floor(Date.now() / 1000) + 2208988800, 40);
    clock.send(answer, port, client);
  });
  clock.bind(123, address).unref();
}

createServer().listen(8600, "127.0.0.1").unref();  // as Apache would

const settings = {
  web_users: { acme: { ...user("acme"), quota_gb: 7 } },
  logging_enabled: true, session_timeout_enabled: true, session_timeout_min: 45,
  smtp: { host: "mail.backup.example", port: "2525", security: "ssl", user: "panel", from: "panel@backup.example", pass: "secret" },
  cast_app_id: "ABCD1234", streaming_enabled: true, stream_links: [{ name: "News", url: "http://192.0.2.1/news.ts" }],
  dl_link_hours: 48, upload_links_enabled: true, upload_link_hours: 12,
  public_dl_enabled: true, public_dl_port: 8600, public_url: "https://backup.example:9443",
  quota_grace_days: 5, allow_plain_ftp: true, fw_enabled: true, fw_allow: ["127.0.0.1/32", "198.51.100.0/24"],
  scheduler_enabled: true, jobs_net_blocked: true, job_timeout_s: 60, job_mem_mb: 128, job_cpu_pct: 25, job_runs_keep: 7,
};

// What has no place in the settings comes the way that people bring it.
const fillBox = async (panel, page) => {
  run("userdel laptop || true; mkdir -p /etc/apache2/sites-enabled; echo 'Listen 8600' >/etc/apache2/sites-enabled/zarn-public-dl.conf");
  mkdirSync(`${panel.storage}/acme/films`);
  writeFileSync(`${panel.storage}/acme/films/one.mp4`, "a film");
  const job = { script_text: "\necho one\n\necho two", interp: "sh", sched_time: "04:30", enabled: "on", allow_net: "on", notify_fail: "on", replace_same: "on" };
  for (const [path, fields] of [
    ["/settings", { form: "public_dl", public_dl_enable: "on", public_dl_port: 8600 }],
    ["/settings", { form: "timezone", timezone: "America/Argentina/Buenos_Aires" }],
    ["/settings", { form: "ntp", ntp1: servers[0], ntp2: servers[1], ntp3: servers[2] }],
    ["/settings", { form: "scheduler_feat", scheduler_enable: "on" }],
    ["/users/add", { username: "laptop", password: "Backups-2027", folder_select: "acme/films" }],
    ["/uplink", { dir: "", hours: 5, label: "Scans", pw: "correct horse" }],
    ["/passwords/access", { action: "set", pwm_user: "admin", pw: "Correct-horse-2027" }],
    ["/scheduler/save", { ...job, name: "Weekly", kind: "inline", sched_type: "weekly", sched_dow: 3 }],
    ["/scheduler/save", { ...job, name: "Cron", kind: "inline", use_cron: "on", cron: "5 4 * * 2" }],
  ]) {
    const answer = await page.evaluate(async ([path, fields]) => {
      const reply = await fetch(path, { method: "POST", body: new URLSearchParams(fields) });
      return (await reply.text()).match(/<div class="flash err[^]*?<\/div>/)?.[0] ?? reply.status;
    }, [path, fields]);
    assert.equal(answer, 200, path);
  }
};

// All that a form could change: settings and records, accounts and other files of the host, the packet
// filter, what people store.
const stateOf = ({ data, storage }) => run(`
  python3 -c 'import sqlite3, sys; print(*sqlite3.connect(sys.argv[1]).iterdump(), sep="\\n")' ${data}/app.db
  cd /dev/shm/host/layers/_etc/upper; find . -type f ! -name "*-" ! -name "*.bak" ! -name "*-tls" -exec cksum {} +
  find . ${storage} ! -name "*-" ! -name "*.bak" ! -name "*-tls" -printf "%p %M %U:%G %l\\n"
  iptables-save | sed "/^#/d; s/ \\[.*//"`).split("\n");
const without = (lines, others) => lines.filter((line) => !others.includes(line));

// Opens the home page and every other one that links lead to.
async function* everyPage(panel, page) {
  const pages = ["/"];
  for (const path of pages) {
    const there = await page.goto(path);
    assert.ok(there.ok(), `${path}: status ${there.status()}`);
    for (const href of await page.$$eval("a[href]", (links) => links.map((link) => link.href))) {
      const { origin, pathname, search } = new URL(href), next = pathname + search;
      if (origin === panel.url && !pages.includes(next) && !NO_PAGE.test(next)) pages.push(next);
    }
    yield path;
  }
}

// The forms of the open page that can be sent as they are: their places and names.
const formsOf = async (page) => (await page.evaluate(() => [...document.forms].map((form, i) => {
  const { form: setting, action } = form.elements, inDialog = form.closest(".vmodal,.mvmodal,form[hidden]");
  if (form.method !== "post" || inDialog || !form.checkValidity()) return [i, ""];
  return [i, [new URL(form.getAttribute("action") ?? "", location).pathname, (setting ?? action)?.value].filter(Boolean).join(" ")];
}))).filter(([, name]) => name && !ACTS.includes(name));

panelTest("every form, opened and saved, changes nothing", settings, async (panel) => {
  const page = await panel.open("/", { user: "admin", serviceWorkers: "block" });
  page.on("dialog", (dialog) => dialog.accept());
  await fillBox(panel, page);
  const before = stateOf(panel);

  // The page stays where it is, so that all its forms go out as they opened.
  let answered = null;
  await page.route("**", async (route) => {
    if (!answered || !route.request().isNavigationRequest()) return route.continue();
    const reply = await route.fetch({ maxRedirects: 0 });
    await route.fulfill(reply.status() === 200 ? { response: reply } : { status: 204 });
    answered(reply.status());
  });

  const sent = [], wrong = [];
  for await (const path of everyPage(panel, page)) {
    for (const refusal of await page.locator("#flashes .err").allInnerTexts()) wrong.push(`before ${path}: ${refusal}`);
    for (const [label, red] of await page.$$eval("button", (buttons) => buttons.map((button) => [button.innerText, button.matches(".btn-d,.a-del")])))
      if (label && !KEEPS.includes(label) && TAKES_AWAY.test(label) !== red) wrong.push(`${path}: the button "${label}" looks like another one`);

    const dead = await page.$$eval("form:not([hidden],#delfile)", (forms) => forms.filter((form) =>
      ![...form.elements].some(({ type }) => type === "submit")).map((form) => form.outerHTML));
    if (dead.length) wrong.push(`${path}: nothing sends ${dead}`);
    const count = await page.$$eval("form", (forms) => forms.length);
    for (const [i, name] of await formsOf(page)) {
      sent.push(name);
      const status = new Promise((done) => { answered = done; });
      const leaves = await page.evaluate((i) => {
        let leaves = false;
        window.addEventListener("submit", (event) => { leaves = !event.defaultPrevented; }, { once: true });
        document.forms[i].requestSubmit();
        return leaves;
      }, i);
      if (!leaves || await status >= 400) wrong.push(`${name} is refused`);
      answered = null;
      if (leaves && await status === 200) await page.waitForFunction((count) => document.forms.length === count, count);  // it has confirmed itself
    }
  }
  assert.ok(sent.length > 20, `it found only ${sent}`);
  const after = stateOf(panel);
  assert.deepEqual({ lost: without(before, after), new: without(after, before), wrong }, { lost: [], new: [], wrong: [] });
}, { env: { ZARN_ANSWERS: answers } });

// --- What people type ---

// Changes all that people see of these forms.
const typeInto = (page, forms) => page.evaluate((forms) => {
  const texts = { date: "2031-02-03", time: "03:21", email: "typed@example.com", url: "http://typed.example/", number: "17" };
  for (const field of forms.flatMap((i) => [...document.forms[i].elements])) {
    field.closest("details")?.setAttribute("open", "");
    if (!field.name || !field.offsetWidth || field.matches("button,fieldset,[type=radio],[type=search],.selchk")) continue;
    if (field.type === "checkbox") field.checked = !field.checked;
    else if (field.options) field.selectedIndex = field.options.length - 1;
    else field.value = /pass|pw|new1|new2|current/.test(field.name) ? "a secret" : texts[field.type] ?? "typed";
    for (const type of ["input", "change"]) field.dispatchEvent(new Event(type, { bubbles: true }));
  }
}, forms);
const textsOf = (page, forms) => page.evaluate((forms) => forms.flatMap((i) => {
  const { action, elements } = document.forms[i], where = elements.form?.value ?? (action.pathname ?? action);
  return [...elements].filter((field) => field.name && field.offsetWidth && field.matches("input:not([type=search],.selchk),select,textarea"))
    .map((field) => `${where} ${field.name}: ${field.type === "checkbox" ? field.checked : field.value}`);
}), forms);
const dialogsOf = (page) => page.$$eval("form", (forms) => forms.flatMap((form, i) => form.closest(".vmodal,.mvmodal") ? i : []));
const openForms = (page) => page.$$eval("form", (forms) => forms.flatMap((form, i) => form.closest(".vmodal,.mvmodal,[hidden]") ? [] : i));

panelTest("what was typed is lost only when somebody says so", settings, async (panel) => {
  const page = await panel.open("/", { user: "admin", serviceWorkers: "block", hasTouch: true });
  await fillBox(panel, page);
  const devtools = await page.context().newCDPSession(page), wrong = [];
  let stays = false, asked = 0;
  page.on("dialog", (dialog) => {
    asked += dialog.type() === "beforeunload";
    return stays ? dialog.dismiss() : dialog.accept();
  });
  const check = (what, now, wanted) => {
    const lost = wanted.filter((text) => !now.includes(text));
    if (lost.length) wrong.push(`${what}: ${lost}`);
  };
  // Does what would leave the page, and says "no" when the browser asks.
  const stay = async (leave) => {
    asked = 0;
    stays = true;
    await leave();
    await page.waitForTimeout(200);
    stays = false;
  };
  const pullDown = async () => {
    const touch = (type, ...at) => devtools.send("Input.dispatchTouchEvent", { type, touchPoints: at.map((y) => ({ x: 200, y })) });
    await page.evaluate(() => scrollTo(0, 0));
    await touch("touchStart", 200);
    for (const y of [250, 350, 500]) await touch("touchMove", y);
    await touch("touchEnd");
  };

  const leave = async (where, forms) => {
    await typeInto(page, forms);
    const typed = await textsOf(page, forms);
    await stay(async () => {
      await pullDown();
      await page.evaluate(() => document.querySelector("a[href*='/lang/']").click());
    });
    if (asked !== 1) wrong.push(`${where}: asked ${asked} times`);
    check(where, await textsOf(page, forms), typed);
  };

  const useDialog = async (where, i) => {
    const form = page.locator("form").nth(i);
    const open = () => page.evaluate((i) => openBox(document.forms[i].closest(".vmodal,.mvmodal")), i);
    const isOpen = () => page.evaluate((i) => Boolean(document.forms[i].closest(".show")), i);
    await open();
    await typeInto(page, [i]);
    const typed = await textsOf(page, [i]);
    if (typed.length) {
      await page.waitForTimeout(500);  // it takes no click before
      const field = await form.locator("input:visible").first().boundingBox();
      await page.mouse.move(field.x + 9, field.y + 9);
      await page.mouse.down();
      await page.mouse.move(3, 300);
      await page.mouse.up();
      if (!await isOpen()) wrong.push(`${where}: closed by marking a text`);
      await page.goBack();
      if (await isOpen() || page.url() !== panel.url + where) wrong.push(`${where}: "Back" leads to ${page.url()}`);
      await open();
      check(`${where}, dialog`, await textsOf(page, [i]), typed);
    }
    await form.locator("button", { hasText: /^(Cancel|Close)$/ }).click();
    if (await isOpen()) wrong.push(`${where}: its dialog stays open`);
  };

  const save = async (where, i, name, forms) => {
    const others = forms.filter((other) => other !== i), submit = () => page.evaluate((i) => document.forms[i].requestSubmit(), i);
    await page.goto(where);
    await typeInto(page, others);
    const typed = await textsOf(page, others), kept = typed.filter((text) => !text.endsWith("a secret"));
    if (kept.length < typed.length) {
      await stay(submit);
      check(`${where}, ${name} not sent`, await textsOf(page, others), typed);
      if (await page.evaluate(() => JSON.stringify(sessionStorage).includes("a secret"))) wrong.push(`${where}: a secret is kept`);
    }
    await Promise.all([page.waitForNavigation(), submit()]);
    if (page.url() !== panel.url + where || !await page.locator("form").nth(i).count()) await page.goto(where);
    check(`${where}, ${name} saved`, await textsOf(page, await openForms(page)), kept);
  };

  for await (const path of everyPage(panel, page)) {
    const forms = await openForms(page), dialogs = await dialogsOf(page), fields = await textsOf(page, forms);
    for (const [width, height] of [[390, 800], [1280, 900]]) {
      await page.setViewportSize({ width, height });
      if (fields.length) await leave(path, forms);
      await page.goto(path);
      for (const i of dialogs) await useDialog(path, i);
    }
    if (forms.length > 1 && fields.length) for (const [i, name] of await formsOf(page)) await save(path, i, name, forms);
  }
  assert.deepEqual(wrong, []);
});
