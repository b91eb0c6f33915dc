import assert from "node:assert/strict";
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { decline, drop, panelTest, pictures, user } from "./panel.mjs";

const settings = { web_users: { alice: user("alice") } };
const HATED = ["with space.txt", `"quoted" 'single'.txt`, "<img src=x onerror=alert(1)>.txt", "Ștefan & Ioana.txt",
               "😀.txt", "50%?#.txt", "ă".repeat(125) + ".txt"];

function fill(folder, files) {
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(join(folder, name, ".."), { recursive: true });
    writeFileSync(join(folder, name), text);
  }
}

panelTest("a folder is dropped, shared and fetched by somebody else", settings, async (panel) => {
  const photos = join(mkdtempSync(join(tmpdir(), "drop-")), "photos");
  const files = Object.fromEntries(Array.from({ length: 130 }, (_, i) => [`2026/${i}.txt`, `text ${i}`]));
  fill(photos, { ...files, "to cancel.txt": "x", "...": "no letter of this name can be kept" });
  mkdirSync(join(panel.storage, "alice/in"), { recursive: true });

  // The first file waits until another one has been cancelled.
  const page = await panel.open("/browse/in", { user: "alice" });
  const [all, empty] = await page.evaluate(() => ["#files", ".none"].map((place) => document.querySelector(place).offsetWidth));
  assert.equal(empty, all, '"Empty folder." stands in the middle');
  let go;
  const cancelled = new Promise((done) => { go = done; });
  await page.route("**/upload?*", async (route) => {
    await cancelled;
    await route.continue();
  }, { times: 1 });
  await drop(page, "#drop", [photos]);
  const row = (name) => page.locator(".up", { hasText: name });
  await page.waitForFunction(() => document.querySelectorAll(".up").length === 132);
  await row("photos/to cancel.txt").locator("button").click();
  go();
  await row("photos/...").and(page.locator(".bad")).waitFor();
  await page.waitForFunction(() => document.querySelectorAll(".up.done").length === 130);
  await panel.picture(page, "files-uploaded");
  assert.equal(await row("photos/...").getAttribute("title"), "Invalid file name.");
  assert.equal(await row("photos/to cancel.txt").and(page.locator(".off")).locator("small").textContent(), "Cancelled");
  assert.equal(await page.locator("#progress header span").textContent(), "✓ 130 · ✗ 1");
  assert.deepEqual(readdirSync(join(panel.storage, "alice/in/photos")), ["2026"]);
  assert.equal(readdirSync(join(panel.storage, "alice/in/photos/2026")).length, 130);
  panel.complaints.length = 0;  // the browser names the refused request

  for (const [path, above] of [["in/photos/2026", "in/photos"], ["in/photos", "in"], ["in", ""]]) {
    await page.goto(`/browse/${path}`);
    await page.click(".way >> text=Up");
    await page.waitForURL(`**/browse/${above}`);
  }
  await page.goto("/browse/in/photos/2026");
  let asked = 0;
  page.on("request", (request) => { asked += request.url().endsWith("/link"); });
  await page.locator("tr:has(a[title='17.txt']) .a-link").dblclick();
  const link = await page.locator("#dlbox.show input").inputValue();
  await panel.picture(page, "files-link");
  const reply = await fetch(link);
  assert.equal(await reply.text(), "text 17");
  assert.equal(asked, 1);
});

panelTest("files are looked at, selected and deleted under any name", settings, async (panel) => {
  const home = join(panel.storage, "alice");
  fill(home, Object.fromEntries(HATED.map((name) => [name, name])));
  fill(home, { "a picture.svg": `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 4 3"><rect width="4" height="3" fill="#43B02A"/></svg>`,
               "Folder/inner.txt": "x", "film.mp4": "x", "film.en.srt": "1\n00:00:01,000 --> 00:00:02,000\nHi" });
  const page = await panel.open("/browse/", { user: "alice" });
  await panel.picture(page, "files");
  const row = (name) => page.locator(`tr:has(a[title=${JSON.stringify(name)}])`);

  for (const name of HATED) {
    const [download] = await Promise.all([page.waitForEvent("download"), row(name).locator("td a").first().click()]);
    assert.equal(readFileSync(await download.path(), "utf8"), name);
  }
  const [saved] = await Promise.all([page.waitForEvent("download"), row("film.en.srt").locator(".a-get").click()]);
  assert.equal(saved.suggestedFilename(), "film.en.srt");
  await row("a picture.svg").locator("a").first().click();
  await page.waitForFunction(() => document.querySelector("#viewer img").naturalWidth > 0);
  await panel.picture(page, "files-viewer");
  await page.goBack();  // as people close it on a phone
  assert.equal(await page.locator("#viewer img").count(), 0);
  await row("film.mp4").locator("a").first().click();
  await page.keyboard.press("Escape");
  await row("a picture.svg").locator("a").first().click();
  await page.waitForTimeout(200);
  assert.equal(await page.locator("#viewer img").count(), 1);
  await page.click("#viewer [data-close]");
  await page.waitForTimeout(200);
  await row("a picture.svg").locator("a").first().evaluate((link) => {  // quicker than the browser steps back
    for (let times = 3; times; times--) {
      link.click();
      document.querySelector("#viewer [data-close]").click();
    }
  });
  await page.waitForTimeout(200);
  assert.equal(new URL(page.url()).pathname, "/browse/");
  await page.goBack();
  assert.notEqual(new URL(page.url()).pathname, "/browse/");
  await page.goto("/browse/");

  await page.fill("[name=q]", "INNER");
  await page.press("[name=q]", "Enter");
  await page.waitForURL(/q=INNER/);
  assert.equal(await page.locator("#files .loc").textContent(), "Folder");
  assert.equal(await page.locator(".selchk").count(), 0);
  page.once("dialog", (dialog) => dialog.accept());
  await page.click("#files .a-del");  // people delete several
  await page.locator(".flash.ok", { hasText: "inner.txt" }).waitFor();
  assert.match(page.url(), /q=INNER/);
  fill(home, { "Folder/inner.txt": "x" });
  await page.goto("/browse/");

  await row("Folder").locator(".selchk").check();
  assert.equal(await page.locator("#pickall").evaluate((box) => box.indeterminate), true);
  await page.locator("#pickall").check();
  assert.equal(await page.locator("#pickcount").textContent(), `${HATED.length + 4} selected`);
  await panel.picture(page, "files-selected");
  await row("Folder").locator(".selchk").uncheck();
  await row("film.mp4").locator(".selchk").uncheck();

  // "Cancel" keeps what was asked about.
  const before = readdirSync(home);
  for (const button of ["#delpicked button", "tr:has(a[title='50%?#.txt']) .a-del", "tr:has(a[title=Folder]) .a-del"])
    await decline(page, button);
  assert.deepEqual(readdirSync(home), before);
  page.once("dialog", (dialog) => dialog.accept());
  await page.locator("#delpicked button").click();
  await page.waitForSelector(".flash.ok");
  assert.deepEqual(readdirSync(home).sort(), ["Folder", "film.mp4"]);

  await row("film.mp4").locator(".selchk").check();
  await page.click("#movepicked");
  assert.deepEqual(await page.locator("#movebox label:visible:has(:enabled)").allInnerTexts(), ["Folder"]);
  await page.locator("#movebox").getByLabel("Folder").check();
  await panel.picture(page, "files-move");
  await page.click("#movebox form button:not([type])");
  await page.waitForSelector(".flash.ok");
  assert.deepEqual(readdirSync(join(home, "Folder")).sort(), ["film.mp4", "inner.txt"]);

  // A folder can't go into itself, nor into what it holds.
  mkdirSync(join(home, "Folder/sub/deeper"), { recursive: true });
  mkdirSync(join(home, "Folder 2"));
  await page.reload();
  await row("Folder").locator(".a-move").click();
  assert.deepEqual(await page.locator("#movefolder label:visible:has(:enabled)").allInnerTexts(), ["Folder 2"],
                   "neither itself nor where it is");
  await page.keyboard.press("Escape");

  // Where a file lies can't be chosen, but it heads what lies in it: that would seem to lie elsewhere.
  await page.goto("/browse/Folder");
  await row("inner.txt").locator(".selchk").check();
  await page.click("#movepicked");
  assert.equal(await page.locator("#movebox .dests").innerText(), "Home (top level)\nFolder\nsub\ndeeper\nFolder 2");
  assert.equal(await page.locator("#movebox").getByLabel("Folder", { exact: true }).isDisabled(), true);
  await page.goto("/browse/");

  const questions = [], names = ["Ferien in Köln", " New name "];
  page.on("dialog", (dialog) => {
    questions.push(dialog.message());
    dialog.accept(dialog.type() === "prompt" ? names.shift() : undefined);
  });
  await row("Folder").locator(".a-rename").click();
  await row("New name").locator(".a-del").click();
  await page.waitForSelector(".flash:has-text('deleted')");
  assert.deepEqual(questions, ["New name for this folder:", await page.locator("#newfolder").getAttribute("title"),
                               "New name for this folder:",
                               "Delete folder 'New name' and everything inside it? This cannot be undone."]);
  assert.equal(existsSync(join(home, "New name")), false);
});

panelTest("on a phone a row's buttons wait in a sheet, which \"Back\" closes", settings, async (panel) => {
  const home = join(panel.storage, "alice"), long = "x".repeat(200);
  fill(home, { "one.txt": "1", "two.txt": "2", "three.txt": "3", [long]: "4" });
  const page = await panel.open("/", { user: "alice", width: 390, hasTouch: true });
  await page.goto("/browse/");
  const buttons = page.locator("#files .open .actions");
  const open = async (name) => {
    await page.locator(`tr:has(a[title="${name}"]) .more`).tap();
    await buttons.waitFor();
  };
  await open("one.txt");
  await panel.picture(page, "files-sheet");
  await page.goBack();
  assert.equal(await buttons.count(), 0);
  assert.equal(page.url(), `${panel.url}/browse/`);

  // Closing it stops nothing that its buttons do.
  await open("one.txt");
  await Promise.all([page.waitForEvent("download"), buttons.locator(".a-get").tap()]);
  await open(long);
  await buttons.locator(".a-link").tap();
  await page.locator("#dlbox.show").waitFor();
  await panel.picture(page, "files-link-long");
  await page.goBack();
  assert.equal(await page.locator("#dlbox.show").count(), 0);
  page.on("dialog", (dialog) => dialog.accept());
  for (const name of ["one.txt", "two.txt"]) {
    await open(name);
    await buttons.locator(".a-del").tap();
    await page.locator(".flash.ok", { hasText: name }).waitFor();
  }
  assert.deepEqual(readdirSync(home), ["three.txt", long]);
  await page.locator("tr:has(a[title='three.txt']) .more").dblclick();
  await buttons.waitFor();
  await page.locator("#files .open").click({ position: { x: 5, y: 5 } });  // beside it
  await buttons.waitFor({ state: "detached" });
  assert.equal(page.url(), `${panel.url}/browse/`);
});

panelTest("pasted pictures get names of their own, and dropped addresses are fetched", settings, async (panel) => {
  const page = await panel.open("/browse/", { user: "alice" });
  const sent = [];
  await page.route(/\/upload(_url)?(\?|$)/, async (route) => {
    const body = route.request().postDataBuffer().toString();
    sent.push(/filename="(.*?)"/.exec(body)?.[1] ?? new URLSearchParams(body).get("url"));
    await route.fulfill({ status: 400, json: { ok: false, msg: "refused", error: "refused" } });
  });

  await page.evaluate(() => {
    const clipboardData = new DataTransfer();
    for (const [name, type] of [["image.png", "image/png"], ["photo.jpeg", "image/jpeg"], ["drawing", "image/svg+xml"]])
      clipboardData.items.add(new File(["x"], name, { type }));
    document.body.dispatchEvent(new ClipboardEvent("paste", { clipboardData, bubbles: true }));
  });
  await page.locator(".up.bad").nth(2).waitFor();
  assert.match(sent.splice(0).join(" "), /^pasted_\d+_\d{1,4}\.png photo\.jpeg pasted_\d+_\d{1,4}_2\.svg$/);

  const drops = [
    { "text/uri-list": "# from a page\r\nhttps://a.example/x.png?size=1" },
    { "text/plain": " HTTP://b.example/ " },
    { "text/plain": "a picture", "text/html": `<p><img src="https://c.example/z.jpg"></p>` },
    { "text/plain": "no address" },
  ];
  await page.evaluate((drops) => {
    for (const drop of drops) {
      const dataTransfer = new DataTransfer();
      for (const [type, text] of Object.entries(drop)) dataTransfer.setData(type, text);
      document.getElementById("drop").dispatchEvent(new DragEvent("drop", { dataTransfer, bubbles: true, cancelable: true }));
    }
  }, drops);
  await page.locator(".up.bad", { hasText: "refused" }).nth(2).waitFor();
  await page.unroute(/\/upload(_url)?(\?|$)/);
  await page.route("**/upload_url", async (route) => {  // it has come
    fill(join(panel.storage, "alice"), { "fetched.png": "x" });
    await route.fulfill({ json: { ok: true, name: "fetched.png" } });
  });
  await page.evaluate(() => {
    const dataTransfer = new DataTransfer();
    dataTransfer.setData("text/plain", "https://d.example/fetched.png");
    document.getElementById("drop").dispatchEvent(new DragEvent("drop", { dataTransfer, bubbles: true, cancelable: true }));
  });
  await page.locator("#files a[title='fetched.png']").waitFor();
  assert.deepEqual(sent.sort(), ["HTTP://b.example/", "https://a.example/x.png?size=1", "https://c.example/z.jpg"]);
  panel.complaints.length = 0;  // the browser names the refused requests
});

panelTest("an upload that stalls twice is given up, and the next one goes on", settings, async (panel) => {
  const page = await panel.open("/browse/", { user: "alice" });
  await page.clock.install();
  await page.reload();
  let tries = 0;
  await page.route("**/upload?*", () => { tries++; }, { times: 2 });  // never sent, never answered
  await page.setInputFiles("#filepick", ["a.txt", "b.txt"].map((name) => ({ name, mimeType: "text/plain", buffer: Buffer.from(name) })));
  // Whoever uploads for long is still there, and stays signed in.
  const sign = page.waitForResponse((reply) => reply.request().method() === "HEAD");
  await page.clock.runFor(59000);
  assert.equal((await sign).status(), 200);
  assert.deepEqual(await page.locator(".dzpct").allTextContents(), ["0%", "0%"]);
  await page.clock.runFor(7000);
  while (tries < 2) await page.waitForTimeout(50);
  await page.clock.runFor(66000);
  await page.locator(".up.done", { hasText: "b.txt" }).waitFor();
  assert.match(await page.locator(".up.bad", { hasText: "a.txt" }).innerText(), /⏱[^]*stalled/);
  await page.clock.runFor(1000);  // time enough to reload, which would hide what went wrong
  assert.equal(await page.locator(".up").count(), 2);
  assert.deepEqual(readdirSync(join(panel.storage, "alice")), ["b.txt"]);
});

panelTest("every failed upload says why, and no new version of the page breaks one off", settings, async (panel) => {
  const page = await panel.open("/browse/", { user: "alice" });
  await page.evaluate(() => navigator.serviceWorker.ready);
  await page.reload();
  const send = (...names) => page.setInputFiles("#filepick", names.map((name) => ({ name, mimeType: "text/plain", buffer: Buffer.from(name) })));
  const html = { contentType: "text/html", body: "<h1>Gateway Timeout</h1>" };
  const answers = {
    "told.txt": [(route) => route.fulfill({ status: 400, json: { ok: false, msg: "No room." } }), "No room."],
    "proxy.txt": [(route) => route.fulfill({ status: 504, ...html }), "That didn't work (504)"],
    "hotel.txt": [(route) => route.fulfill({ status: 200, ...html }), "That didn't work (200)"],
    "late.txt": [(route) => route.fulfill({ status: 408, ...html }), "Upload failed — the connection dropped. Try again."],
    "lost.txt": [(route) => route.abort(), "Upload failed — the connection dropped. Try again."],
    "token.txt": [(route) => route.continue({ headers: { ...route.request().headers(), "x-csrf-token": "" } }), "That request didn't make sense"],
  };
  await page.route("**/upload?*", (route) => answers[/filename="(.*?)"/.exec(route.request().postData())[1]][0](route));
  await send(...Object.keys(answers));
  for (const [name, [, why]] of Object.entries(answers))
    assert.equal(await page.locator(".up.bad", { hasText: name }).locator("small").textContent(), why);
  await page.click("#closelist");
  await page.unroute("**/upload?*");
  panel.complaints.length = 0;  // the browser names them too

  let go;
  const held = new Promise((done) => { go = done; });
  await page.route("**/upload?*", async (route) => {
    await held;
    await route.continue();
  });
  await send("long.iso", "next.txt");
  await page.evaluate(() => navigator.serviceWorker.dispatchEvent(new Event("controllerchange")));
  await page.waitForTimeout(1500);
  const reloaded = page.waitForEvent("load");
  go();
  await reloaded;
  await page.fill("#newfolder", "half a na");
  await page.evaluate(() => navigator.serviceWorker.dispatchEvent(new Event("controllerchange")));
  await page.waitForTimeout(1500);
  assert.equal(await page.inputValue("#newfolder"), "half a na");
  assert.deepEqual(readdirSync(join(panel.storage, "alice")).sort(), ["long.iso", "next.txt"]);

  await page.context().clearCookies();  // signed out meanwhile: all of them would hear the same
  let sent = 0;
  page.on("request", (request) => { sent += request.method() === "POST"; });
  const photo = { mimeType: "image/jpeg", buffer: Buffer.alloc(100_000) };
  await page.setInputFiles("#filepick", ["1.jpg", "2.jpg", "3.jpg"].map((name) => ({ name, ...photo })));
  await page.locator("#progress header span", { hasText: "✓ 0 · ✗ 3" }).waitFor();
  assert.deepEqual(await page.locator(".up.bad small").allTextContents(), Array(3).fill("Your sign-in has ended"));
  assert.equal(sent, 1);
  panel.complaints.length = 0;
});

panelTest("what the browser can't read of a dropped folder is named and counted", settings, async (panel) => {
  const photos = join(mkdtempSync(join(tmpdir(), "drop-")), "photos");
  fill(photos, Object.fromEntries(Array.from({ length: 120 }, (_, i) => [`${i}.txt`, "x"])));
  mkdirSync(Buffer.from(`${photos}/\xe4`, "latin1"));  // a name from an old system
  const page = await panel.open("/browse/", { user: "alice" });
  await page.evaluate(() => {  // the system stops in the middle of the folder, after 100 of its entries
    const { webkitGetAsEntry } = DataTransferItem.prototype;
    DataTransferItem.prototype.webkitGetAsEntry = function () {
      const entry = webkitGetAsEntry.call(this), reader = entry.createReader();
      let looks = 0;
      entry.createReader = () => ({
        readEntries: (done, fail) => looks++ ? fail(new DOMException("guarded", "NotReadableError")) : reader.readEntries(done, fail),
      });
      return entry;
    };
  });
  await drop(page, "#drop", [photos]);
  await page.locator("#progress header span", { hasText: "✓ 99 · ✗ 2" }).waitFor();
  await panel.picture(page, "files-unreadable");
  assert.deepEqual(await page.locator(".up.bad b").allTextContents(), ["photos/\uFFFD", "photos/…"]);
  await page.locator(".up.bad small", { hasText: "couldn't be read" }).first().waitFor();
  await page.click("#closelist");

  // The card is pulled out while its last file waits.
  let go;
  const held = new Promise((done) => { go = done; });
  await page.route("**/upload?*", (route) => held.then(() => route.continue()));
  await page.setInputFiles("#filepick", ["0.txt", "1.txt"].map((name) => join(photos, name)));
  rmSync(join(photos, "1.txt"));
  go();
  assert.match(await page.locator(".up.bad", { hasText: "1.txt" }).locator("small").textContent(), /couldn't be read/);
  panel.complaints.length = 0;  // the browser names it, too
});

panelTest("all that is selected is deleted, and the rest is seen not to be", settings, async (panel) => {
  const home = join(panel.storage, "alice");
  fill(home, Object.fromEntries(Array.from({ length: 1001 }, (_, i) => [`${i}.txt`, "x"])));
  const page = await panel.open("/browse/", { user: "alice" });
  await page.click("#pickall");
  assert.equal(await page.locator("#pickcount").textContent(), "1000 selected");
  const left = await page.locator("tr:has(.selchk:not(:checked)) td a").first().getAttribute("title");
  page.once("dialog", (dialog) => dialog.accept());
  await page.click("#delpicked button");
  await page.locator(".flash.ok", { hasText: "1000 item(s) deleted." }).waitFor();
  assert.deepEqual(readdirSync(home), [left]);
});

panelTest("an upload into a long list stays in sight, and leaving asks first", settings, async (panel) => {
  fill(join(panel.storage, "alice"), Object.fromEntries(Array.from({ length: 300 }, (_, i) => [`${i}.txt`, "x"])));
  const page = await panel.open("/browse/", { user: "alice", width: 390, height: 800 });
  let go;
  const held = new Promise((done) => { go = done; });
  await page.route("**/upload?*", async (route) => {
    await held;
    await route.fulfill({ status: 413, json: { ok: false, msg: "There is no room for it." } });
  });
  const [chooser] = await Promise.all([page.waitForEvent("filechooser"), page.click("#pickfiles")]);
  await chooser.setFiles([{ name: "new.txt", mimeType: "text/plain", buffer: Buffer.from("new") }]);
  const question = page.waitForEvent("dialog");
  const leaving = page.evaluate(() => { location.href = "/settings"; });
  const dialog = await question;
  assert.equal(dialog.type(), "beforeunload");
  await dialog.dismiss();
  await leaving;
  let asked = 0;
  page.on("dialog", (dialog) => {
    asked++;
    dialog.dismiss();
  });
  const saved = page.waitForEvent("download");
  await page.evaluate(() => document.querySelector("a[title='7.txt']").click());
  await page.waitForTimeout(500);
  assert.equal(asked, 0, "a download leaves nothing");
  assert.equal((await saved).suggestedFilename(), "7.txt");
  page.removeAllListeners("dialog");
  go();
  const reason = page.locator(".up.bad small");
  await reason.waitFor();
  const { y, height } = await reason.boundingBox();
  assert.ok(y > 0 && y + height < 800 && await page.evaluate(() => scrollY) === 0, `it is at ${y}`);
  await panel.picture(page, "files-refused");
  await page.click("#closelist");
  assert.equal(await page.isVisible("#progress"), false);
  panel.complaints.length = 0;  // the browser names the refused request

  // The whole row opens a file, but for its box and its menu.
  await page.reload();  // the menu is still leaving after the picture of a desk
  const row = page.locator("tr:has(a[title='0.txt'])"), { x, width, ...box } = await row.boundingBox();
  await page.mouse.click(x + 20, box.y + 6);
  assert.ok(await row.locator(".selchk").isChecked());
  const download = page.waitForEvent("download");
  await page.mouse.click(x + width / 2, box.y + box.height - 4);
  assert.equal((await download).suggestedFilename(), "0.txt");
});

panelTest("a dialog takes the focus, keeps it and gives it back", settings, async (panel) => {
  fill(join(panel.storage, "alice"), { "one/a.txt": "a", "two/b.txt": "b" });
  const page = await panel.open("/browse/", { user: "alice" });
  const focused = () => page.evaluate(() => document.activeElement.closest(".mvmodal")?.id ?? document.activeElement.className);
  await page.locator("tr:has(a[title=one]) .a-move").focus();
  await page.keyboard.press("Enter");
  for (let i = 0; i < 9; i++) {
    assert.ok(["movefolder", "auth"].includes(await focused()), await focused());  // or the browser's own bar
    await page.keyboard.press("Tab");
  }
  await page.keyboard.press("Escape");
  assert.equal(await focused(), "a-move");
  assert.equal(await page.isVisible("#movefolder"), false);

  await page.goto("/browse/one");
  for (const [width, opener] of [[1280, "a-link"], [390, "more"]]) {
    await page.setViewportSize({ width, height: 780 });
    await page.click(`.${opener}`);
    if (width === 390) await page.click(".a-link");
    await page.locator("#dlbox.show").waitFor();
    await page.keyboard.press("Escape");
    assert.equal(await focused(), opener);
  }
});

panelTest("what is new after an upload waits until nobody is disturbed", settings, async (panel) => {
  fill(join(panel.storage, "alice"), { "old.txt": "x", "picture.svg": `<svg xmlns="http://www.w3.org/2000/svg"/>` });
  const page = await panel.open("/browse/", { user: "alice" });
  const box = page.locator(".selchk").first();
  let files = 2;
  for (const [start, end] of [
    [() => page.fill("#newfolder", "half a na"), () => page.fill("#newfolder", "")],
    [() => box.check(), () => box.uncheck()],
    [() => page.click("[title='picture.svg']"), () => page.click("#viewer [data-close]")],
  ]) {
    await start();
    await page.setInputFiles("#filepick", { name: `${files}.txt`, mimeType: "text/plain", buffer: Buffer.from("a") });
    await page.locator(".up.done").waitFor();
    await page.waitForTimeout(1500);
    assert.equal(await page.locator("#files tbody tr").count(), files, "the page was loaded anew");
    await end();
    await page.locator("#files tbody tr").nth(files++).waitFor();
  }
});

panelTest("a phone speaks of fingers, and shows a film in its whole height", { ...settings, upload_links_enabled: true }, async (panel) => {
  fill(join(panel.storage, "alice"), { "film.mp4": "x" });
  const phone = { isMobile: true, hasTouch: true, width: 844, height: 390 };
  const page = await panel.open("/browse/", { user: "alice", ...phone });
  const link = await page.evaluate(() => fetch("/uplink", { method: "POST", body: new FormData() }).then((reply) => reply.json()));
  const guest = await panel.open(link.url, phone);
  for (const box of [page.locator("#drop"), guest.locator("#zone")])
    assert.match(await box.innerText(), /^(?!.*(drag|drop|ctrl)).*Choose files/is);
  await panel.picture(page, "files-phone");
  await panel.picture(guest, "guest-phone");
  const chooser = page.waitForEvent("filechooser");
  await page.tap("#drop button:visible");
  await chooser;

  await page.tap("[title='film.mp4']");
  await page.locator("#player.show").waitFor();
  const { y, width, height } = await page.locator("#player .frame").boundingBox();
  await page.screenshot({ path: join(pictures, "film-sideways.png") });
  assert.ok(height > 300 && y + height <= 390, `${width} by ${height} at ${y}`);
  panel.complaints.length = 0;  // it is no film
});

panelTest("what can't be shown says so", settings, async (panel) => {
  fill(join(panel.storage, "alice"), { "half a picture.jpg": "x", "half a song.mp3": "x", "unseen.jpg": "x" });
  const page = await panel.open("/browse/", { user: "alice" });
  for (const name of ["half a picture.jpg", "half a song.mp3"]) {
    await page.dblclick(`[title='${name}']`);  // as in other programs
    await page.locator("#viewer", { hasText: "can't be shown" }).waitFor();
    await panel.picture(page, "files-not-shown");
    await page.keyboard.press("Escape");
  }
  await page.context().clearCookies();  // signed out meanwhile
  await page.click("[title='unseen.jpg']");
  await page.locator("#viewer .stage", { hasText: "Your sign-in has ended" }).waitFor();
  await panel.picture(page, "files-signed-out");
  await page.click("#viewer header a");  // no "login.html" is saved
  await page.waitForURL(({ pathname }) => pathname === "/login");
  panel.complaints.length = 0;  // the browser names what was refused
});
