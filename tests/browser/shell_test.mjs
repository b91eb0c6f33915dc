import assert from "node:assert/strict";
import { mkdirSync, writeFileSync } from "node:fs";
import { panelTest, passwordOf, user } from "./panel.mjs";

// The shell around markup of the test's own. What scripts send to a path that ends in "echo" is kept
// in `sent`: the URL's origin, and the token or nothing.
async function shellAround(panel, markup) {
  const page = await panel.open("/healthz", { serviceWorkers: "block" });
  await page.route("**/sample", async (route) => {
    const shell = await route.fetch();
    await route.fulfill({ status: 200, contentType: "text/html",
                          body: (await shell.text()).replace("</main>", () => markup + "</main>") });
  });
  const sent = [];
  await page.route("**/echo", async (route) => {
    const request = route.request();
    sent.push([new URL(request.url()).origin, request.headers()["x-csrf-token"]]);
    await route.fulfill({ status: 200, body: "{}", headers: { "access-control-allow-origin": "*" } });
  });
  await page.goto("/sample");
  const token = await page.getAttribute("meta[name=csrf-token]", "content");
  return { page, sent, token };
}

const table = (rows) => "<table id=t><thead><tr><th>Value</th><th>Row</th><th></th></tr></thead>" +
  rows.map((value, i) => `<tr><td>${value}</td><td>${i}</td><td></td></tr>`).join("") + "</table>";

panelTest("tables sort by value and filter as one types", async (panel) => {
  const cases = [
    ["sizes", ["1.5 GB", "—", "900 MB", "", "1,024 KB", "12 B"], ["12 B", "1,024 KB", "900 MB", "1.5 GB"]],
    ["numbers before texts", ["beta", "10 %", "-3", "1,000", "Alpha", "9.5"],
     ["-3", "9.5", "10 %", "1,000", "Alpha", "beta"]],
    ["dates", ["2026-02-01 09:00", "-", "2025-12-31", "2026-02-01 08:59"],
     ["2025-12-31", "2026-02-01 08:59", "2026-02-01 09:00"]],
  ];
  for (const [what, rows, sorted] of cases) {
    const { page } = await shellAround(panel, table(rows));
    const values = async () =>
      (await page.locator("#t td:first-child").allTextContents()).filter((text) => !["", "—", "-"].includes(text));
    await page.click("th >> nth=0");
    assert.deepEqual(await values(), sorted, what);
    await page.focus("th >> nth=0");
    await page.keyboard.press("Enter");
    assert.deepEqual(await values(), [...sorted].reverse(), what);
    const blanks = rows.length - sorted.length;
    const last = (await page.locator("#t td:first-child").allTextContents()).slice(rows.length - blanks);
    assert.ok(last.every((text) => ["", "—", "-"].includes(text)), `${what}: blanks stay last`);
  }

  const { page } = await shellAround(panel,
    `<input data-filter="#t" data-count="n"><b id="n"></b>${table(["Ana", "Bogdan", "Ioana"])}
     <table id="one"><tr><th>a</th><th>b</th></tr><tr><td>1</td><td>2</td></tr></table>`);
  await page.fill("[data-filter]", " ANA ");
  assert.equal(await page.textContent("#n"), "2/3");
  assert.equal(await page.locator("#t td:first-child:visible").count(), 2);
  await page.fill("[data-filter]", "");
  assert.equal(await page.textContent("#n"), "");
  assert.equal(await page.locator("#t td:first-child:visible").count(), 3);
  assert.equal(await page.locator("#one .srt-h").count(), 0);
});

panelTest("the session's token goes with every change, and to nobody else", async (panel) => {
  const { page, sent, token } = await shellAround(panel,
    `<form id="post" method="POST"></form><form id="get"></form>
     <form id="own" method="post"><input name="_csrf" value="own"></form>`);
  assert.ok(token);
  const headScript = await page.textContent("head script");
  assert.deepEqual(await page.locator("[name=_csrf]").evaluateAll((all) => all.map((one) => [one.form.id, one.value])),
                   [["post", token], ["own", "own"]]);

  // Somebody is quicker than the rest of a long page.
  await page.route("**/quick", (route) => route.fulfill({ contentType: "text/html", body:
    `<head><meta name="csrf-token" content="${token}"><script>${headScript}</script></head>
     <form method="post" action="/said"><input name="a" value="1"></form><script>document.forms[0].submit()</script>` }));
  await page.route("**/said", (route) => route.fulfill({ body: "" }));
  const said = page.waitForRequest("**/said");
  await page.goto("/quick").catch(() => {});  // it has left already
  assert.equal((await said).postData(), `a=1&_csrf=${encodeURIComponent(token)}`);
  await page.goto("/sample");

  const origin = new URL(panel.url).origin;
  const cases = [
    ["POST", "/echo", token],
    ["delete", origin + "/echo", token],
    ["GET", "/echo", undefined],
    ["POST", "echo", undefined],
    ["POST", "//other.example/echo", undefined],
    ["POST", "/\\other.example/echo", undefined],
  ];
  for (const [method, url, expected] of cases) {
    sent.length = 0;
    await page.evaluate(([method, url]) => fetch(url, { method }), [method, url]);
    await page.evaluate(([method, url]) => new Promise((done) => {
      const request = new XMLHttpRequest();
      request.open(method, url);
      request.onloadend = done;
      request.send();
    }), [method, url]);
    assert.deepEqual(sent.map(([, header]) => header), [expected, expected], `${method} ${url}`);
  }

  sent.length = 0;
  await page.evaluate(() => fetch(new Request("/echo", { method: "POST", headers: { "X-Mine": "1" } })));
  await page.evaluate(() => fetch("/echo", { method: "POST", headers: { "X-CSRF-Token": "own" } }));
  assert.deepEqual(sent.map(([, header]) => header), [token, "own"]);
});

panelTest("generated passwords have every kind of letter and no doubtful one", async (panel) => {
  const { page } = await shellAround(panel, `<div class="field"><input id="new" type="password"></div>`);
  const passwords = await page.evaluate(() => Array.from({ length: 300 }, (_, i) => genpw(4 + (i % 13))));
  for (const [i, password] of passwords.entries()) {
    assert.equal(password.length, 4 + (i % 13));
    for (const kind of [/[a-z]/, /[A-Z]/, /[2-9]/, /[!@#$%^&*\-_=+]/]) assert.match(password, kind);
    assert.doesNotMatch(password, /[01lIO]/);
  }
  await page.evaluate(() => fillpw("new"));
  assert.equal((await page.inputValue("#new")).length, 12);
  assert.equal(await page.getAttribute("#new", "type"), "text");
});

panelTest("a form on its way covers the page, a cancelled one doesn't", async (panel) => {
  const { page } = await shellAround(panel,
    `<form id="no" onsubmit="return false"><button>no</button></form>
     <form id="yes" data-load="Saving…"><button>yes</button></form>`);
  await page.evaluate(() => window.addEventListener("submit", (event) => event.preventDefault()));  // after the shell
  await page.click("#no button");
  assert.equal(await page.isVisible("#ov"), false);
  await page.click("#yes button");
  assert.equal(await page.textContent("#ovmsg"), "Saving…");
  assert.equal(await page.isVisible("#ov"), true);
});

panelTest("on a phone the menu is a drawer, for fingers and for the keyboard", async (panel) => {
  const page = await panel.open("/", { user: "admin", width: 390, hasTouch: true });
  const isOpen = () => page.evaluate(() => document.getElementById("sb").getBoundingClientRect().left > -1);
  const settled = (open) => page.waitForFunction((open) => {
    const box = document.getElementById("sb").getBoundingClientRect();
    return open ? box.left === 0 : box.right <= 0;
  }, open);
  assert.equal(await isOpen(), false);
  const cut = await page.$$eval("#bnav span", (names) => names.filter((name) => name.scrollWidth > name.clientWidth).map((name) => name.textContent));
  assert.deepEqual(cut, [], "the bar below has room for its names");
  await page.focus("#burger");
  await page.keyboard.press("Enter");
  await settled(true);
  assert.equal(await page.evaluate(() => document.activeElement.closest("nav")?.id), "sb");
  await page.click("#navov", { position: { x: 380, y: 400 } });
  await settled(false);
  await page.dblclick("#burger");  // the second click is too much, and no answer
  await settled(true);
  await page.goBack();
  await settled(false);
  assert.equal(page.url(), panel.url + "/");
  await page.click("#burger");
  await settled(true);
  await page.click("#sb a[href='/help']");
  await page.waitForURL("/help");
  await page.goBack();
  await page.waitForURL("/");
  await settled(false);

  const devtools = await page.context().newCDPSession(page);
  const swipe = async (...xs) => {
    const touch = (type, x) => devtools.send("Input.dispatchTouchEvent", { type, touchPoints: x === undefined ? [] : [{ x, y: 300 }] });
    await touch("touchStart", xs[0]);
    for (const x of xs.slice(1)) await touch("touchMove", x);
    await touch("touchEnd");
  };
  await swipe(10, 30, 90);
  await settled(false);  // not half of it
  await swipe(100, 200, 300);
  await settled(false);  // not from the edge
  await swipe(10, 30, 180);
  await settled(true);
  await swipe(200, 150, 40);
  await settled(false);
});

panelTest("whoever sends a form comes back to where he was", {
  scheduler_enabled: true, web_users: { acme: user("acme") },
}, async (panel) => {
  mkdirSync(`${panel.storage}/acme`, { recursive: true });
  for (let i = 100; i < 400; i++) writeFileSync(`${panel.storage}/acme/${i}.txt`, "x".repeat(i));
  const page = await panel.open("/browse/", { user: "acme" });
  page.on("dialog", (dialog) => dialog.accept());
  await page.click("th:text('Size')");
  await page.click("th:text('Size')");  // the largest first
  const top = (name) => page.locator(`tr:has(a[title="${name}"])`).evaluate((row) => row.getBoundingClientRect().top);
  await page.locator("tr:has(a[title='149.txt'])").scrollIntoViewIfNeeded();
  const before = await top("149.txt");
  await page.locator("tr:has(a[title='148.txt']) .a-del").click();
  await page.locator(".flash.ok", { hasText: "148.txt" }).waitFor();
  assert.ok(Math.abs(await top("149.txt") - before) < 50, `it went from ${before} to ${await top("149.txt")}`);
  const message = await page.locator(".flash.ok").boundingBox();
  assert.ok(message.y >= 0 && message.y < 100, JSON.stringify(message));
  await page.keyboard.press("Tab");
  assert.equal(await page.evaluate(() => document.activeElement.closest("tr")?.querySelector("a").title), "147.txt");
  await page.click("#flashes button");
  assert.equal(await page.locator(".flash").count(), 0);
  await page.goto("/browse/");
  assert.equal(await page.evaluate(() => scrollY), 0);
  await page.fill("#newfolder", "200.txt");
  await page.press("#newfolder", "Enter");
  await page.locator(".flash.err", { hasText: "Could not create folder" }).waitFor();
  await page.waitForLoadState();
  assert.equal(await page.inputValue("#newfolder"), "200.txt");
  assert.equal(await page.locator("th[aria-sort]").count(), 0, "nobody has sorted the list");
  await page.goto("/scheduler/new");
  await page.fill("[name=name]", "My job");
  await page.fill("textarea", "echo one");
  await page.click("summary:text('Advanced')");
  await page.check("[name=use_cron]");
  await page.fill("#cron", "99 * *");
  await page.press("#cron", "Enter");
  await page.locator(".flash.err", { hasText: "cron" }).waitFor();
  await page.waitForLoadState();
  assert.equal(await page.inputValue("#cron"), "99 * *");
  assert.equal(await page.isVisible("#cron"), true);

  // A refused form keeps what was typed, but no password; the browser itself refuses what can't be right.
  const admin = await panel.open("/tenants", { user: "admin" });
  await admin.fill("#username", "a".repeat(41));
  await admin.fill("#email", "office@acme.example");
  await admin.click("form:has(#tenantpw) button:text('Generate')");  // and one that copies it appears
  await admin.fill("#quota", "25");
  await admin.click("text=Create tenant");
  assert.equal(await admin.locator("#username:invalid").getAttribute("title"),
               "Up to 32 characters: lower-case letters, digits, _ and -, beginning with a letter.");
  await admin.fill("#username", "acme");
  await admin.click("text=Create tenant");
  await admin.locator(".flash.err", { hasText: "already exists" }).waitFor();
  await admin.waitForLoadState();
  const typed = await admin.locator("form:has(#username) input:not([type=hidden])").evaluateAll((all) => all.map((field) => field.value));
  assert.deepEqual(typed, ["acme", "office@acme.example", "", "25"]);
  assert.equal(await admin.evaluate(() => document.activeElement.id), "tenantpw");
  await admin.reload();
  assert.equal(await admin.inputValue("#username"), "");

  // When no answer came, "Back" leads to what was typed, but nobody else.
  for (const then of ["acme", "admin"]) {
    await page.goto("/");
    await page.fill("#username", "laptop");
    await page.fill("#addpw", "Backups-2027");
    await page.context().setOffline(true);
    await page.press("#username", "Enter");
    await page.waitForURL(({ protocol }) => protocol === "chrome-error:", { waitUntil: "commit" });
    await page.context().setOffline(false);
    if (then !== "acme") {
      const tab = await page.context().newPage();
      await tab.goto("/");
      await tab.click("#sb .leave");
      await tab.fill("#username", then);
      await tab.fill("#password", passwordOf(then));
      await tab.press("#password", "Enter");
      await tab.waitForURL((url) => url.pathname !== "/login");
    }
    await page.goBack();
    await page.waitForLoadState();
    assert.deepEqual([await page.inputValue("#username"), await page.inputValue("#addpw")], [then === "acme" ? "laptop" : "", ""]);
  }
  panel.complaints.length = 0;  // the browser complains of the line
});

panelTest("nobody is dragged away from the link that he has just clicked",
          { scheduler_enabled: true, web_users: { acme: user("acme") } }, async (panel) => {
  mkdirSync(`${panel.storage}/acme/photos`);
  // Clicks a link whose answer comes when the page would have moved on by itself.
  const follow = async (page, link, path, meanwhile) => {
    let go;
    const held = new Promise((done) => { go = done; });
    await page.route(`**${path}`, async (route) => {
      await held;
      await route.continue();
    }, { times: 1 });
    await page.click(link, { noWaitAfter: true });
    await meanwhile();
    go();
    await page.waitForURL(`**${path}`);
  };
  const page = await panel.open("/browse/", { user: "acme", serviceWorkers: "block" });
  await page.setInputFiles("#filepick", { name: "a.txt", mimeType: "text/plain", buffer: Buffer.from("a") });
  await page.locator(".up.done").waitFor();
  await follow(page, "a[title=photos]", "/browse/photos", () => page.waitForTimeout(1500));

  await page.goto("/scheduler/new");
  await page.fill("[name=name]", "job");
  await page.fill("textarea", "until [ -e /etc/go ]; do sleep 0.1; done");
  await page.selectOption("[name=interp]", "sh");
  await page.click("text=Save job");
  await page.click("text=Run now");
  await page.waitForSelector("#running:not([hidden])");
  await follow(page, "#sb a[href='/help']", "/help", async () => {
    writeFileSync("/etc/go", "");
    for (let i = 0; i < 2; i++) await page.waitForResponse("**/scheduler/state/*");
    await page.waitForTimeout(500);
  });

  const admin = await panel.open("/settings", { user: "admin", serviceWorkers: "block" });
  await admin.check("[name=fw_enable]");
  await admin.fill("[name=allow]", "198.51.100.0/24");
  await admin.click("text=Apply firewall rules");
  await admin.waitForSelector("text=Firewall rules applied and confirmed.");
  await follow(admin, "#sb a[href='/reports']", "/reports", () => admin.waitForTimeout(2000));
});

panelTest("after the automatic sign-out people sign in and go on, with what they typed", {
  scheduler_enabled: true, web_users: { acme: user("acme") },
}, async (panel) => {
  const page = await panel.open("/scheduler/new?a=1", { user: "acme" });
  let password = passwordOf("acme");
  const endSession = async () => {
    const other = await panel.open("/login");
    const submit = () => other.press("[type=password] >> nth=-1", "Enter");
    await other.fill("#username", "acme");
    await other.fill("#password", password);
    await submit();
    await other.goto("/settings");
    await other.fill("#current", password);
    await other.fill("#new1", password += "!");
    await other.fill("#new2", password);
    await submit();
    await other.locator(".flash.ok").waitFor();
  };
  const signIn = async () => {
    await page.waitForLoadState();
    await page.fill("#username", "acme");
    await page.fill("#password", "wrong");
    await page.press("#password", "Enter");
    await page.locator(".flash", { hasText: "Invalid" }).waitFor();
    await page.waitForLoadState();
    assert.equal(await page.inputValue("#username"), "acme");
    await page.fill("#password", password);
    await page.press("#password", "Enter");
    await page.waitForURL("**/scheduler/new?a=1");
  };

  await page.fill("[name=name]", "My job");
  await page.fill("textarea", "echo one\necho two");
  await endSession();
  const answer = page.waitForResponse("**/scheduler/save");
  await page.click("form[action] button:not([type=button])");
  assert.equal((await answer).status(), 401);
  await page.locator(".flash.err", { hasText: "Your sign-in has ended" }).waitFor();
  await panel.picture(page, "signed-out");
  await page.reload();  // asks nothing
  await signIn();
  assert.equal(await page.inputValue("[name=name]"), "My job");
  assert.equal(await page.inputValue("textarea"), "echo one\necho two");

  // A script hears it, and says it once.
  await page.fill("textarea", "echo three");
  await endSession();
  await page.evaluate(() => Promise.all([fetch("/help"), fetch("/cast/state", { method: "POST" })]));
  assert.equal(await page.evaluate(() => new Promise((done) => {
    const request = new XMLHttpRequest();
    request.onloadend = () => done(JSON.parse(request.response).error);
    request.open("POST", "/upload?xhr=1");
    request.send();
  })), "Your sign-in has ended");
  assert.equal(await page.locator("[role=alert]").count(), 1);
  await panel.picture(page, "signed-out-script");
  await page.click("[role=alert] a");
  await signIn();
  assert.equal(await page.inputValue("textarea"), "echo three");
  await page.goto("/scheduler/new");
  assert.equal(await page.inputValue("textarea"), "");

  // Somebody signed out and in again in another tab: this page is older than that.
  await page.fill("[name=name]", "My job");
  await page.fill("textarea", "echo four");
  const tab = await page.context().newPage();
  await tab.goto("/");
  await tab.click("#sb >> text=Log out");
  await tab.fill("#username", "acme");
  await tab.fill("#password", password);
  await tab.press("#password", "Enter");
  await tab.waitForURL("/");
  await page.click("form[action] button:not([type=button])");
  await page.locator("h1", { hasText: "Your sign-in has ended" }).waitFor();
  await panel.picture(page, "signed-in-again");
  await page.click("button:text('Go back')");
  await page.locator("textarea").waitFor();
  await page.waitForLoadState();
  assert.equal(await page.inputValue("textarea"), "echo four");
  await page.click("form[action] button:not([type=button])");
  await page.locator(".flash.ok", { hasText: "Job saved" }).waitFor();
  panel.complaints.length = 0;  // the browser complains of each 401
});
