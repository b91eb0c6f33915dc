import assert from "node:assert/strict";
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { decline, drop, panelTest, user } from "./panel.mjs";

const settings = { upload_links_enabled: true, web_users: { alice: user("alice") } };
const file = (name, size = 4) => ({ name, mimeType: "application/octet-stream", buffer: Buffer.alloc(size, "text") });

// Makes a link as the page's own script does; returns the address of its page.
const makeLink = (page, fields) => page.evaluate(async (fields) => {
  const body = new FormData();
  for (const [name, value] of Object.entries(fields)) body.append(name, value);
  return (await (await fetch("/uplink", { method: "POST", body })).json()).url;
}, fields);

panelTest("a guest with a password leaves files", settings, async (panel) => {
  const folder = join(panel.storage, "alice/Photos for the album");
  mkdirSync(folder, { recursive: true });
  const owner = await panel.open("/uploads", { user: "alice" });
  await panel.picture(owner, "uploads-empty");
  assert.equal(await owner.locator("main .btn-d:visible").count(), 0, "there is nothing to delete");

  await owner.click("#make");
  await owner.selectOption("#uldir", { label: "- Photos for the album" });
  await owner.fill("#ulmb", "1");
  await owner.fill("#ulfiles", "3");
  await owner.fill("#ullabel", "Wedding, <b>Ioana & Ștefan</b>");
  await owner.fill("#ulpw", "correct horse");
  await panel.picture(owner, "uploads-create");
  await owner.click("#uplinkbox button:text('Create link')");
  await owner.locator("#uplinkbox .made").waitFor();
  const url = await owner.locator("#uplinkbox .made input").inputValue();
  await panel.picture(owner, "uploads-created");

  const guest = await panel.open(url);
  await panel.picture(guest, "guest-password");
  await guest.fill("#pw", "parolă");  // no header can carry it: nothing is sent
  await guest.press("#pw", "Enter");
  await guest.locator("#gate [role=alert]", { hasText: "Wrong password." }).waitFor();
  assert.deepEqual(panel.complaints, []);
  await guest.fill("#pw", "wrong horse");
  await guest.click("#gate button");
  await guest.locator("#gate [role=alert]", { hasText: "Wrong password." }).waitFor();
  await panel.picture(guest, "guest-wrong-password");
  await guest.fill("#pw", "correct horse");
  await guest.press("#pw", "Enter");
  await guest.locator("#zone").waitFor();
  await panel.picture(guest, "guest-ready");

  await guest.setInputFiles("#zone input", [
    file("IMG_2041.jpg"), file("The whole evening, in full length and with every speech.mov", 2_000_000),
    file("setup.exe"), file("Ștefan & Ioana 😀.jpg"),
  ]);
  await guest.locator("#files > :nth-child(4).done").waitFor();
  await panel.picture(guest, "guest-done");
  const last = join(mkdtempSync(join(tmpdir(), "drop-")), "last.txt");
  writeFileSync(last, "text");
  await drop(guest, "#zone", [last]);
  await guest.locator("#files > :nth-child(5).done").waitFor();
  await guest.setInputFiles("#zone input", [file("one too many.txt")]);
  await guest.locator("#files > :nth-child(6).bad").waitFor();
  assert.deepEqual(readdirSync(folder).sort(), ["IMG_2041.jpg", "Stefan__Ioana_.jpg", "last.txt"]);
  panel.complaints.length = 0;  // the browser names the refused requests

  await guest.reload();
  await panel.picture(guest, "guest-full");
  await owner.click("#uplinkbox .made button:text('Close')");
  await owner.locator(".link").waitFor();
  await owner.click("summary");
  await panel.picture(owner, "uploads-one");
});

// The public port passes on nothing but the links' own addresses.
panelTest("a dead link shows a page that needs no other", settings, async (panel) => {
  const page = await panel.open("/healthz", { serviceWorkers: "block" });
  const asked = [];
  page.on("request", (request) => asked.push(request.url()));
  for (const path of ["/dl/none", "/up/none"]) {
    await page.goto(path);
    await panel.picture(page, `guest${path.replaceAll("/", "-")}`);
    assert.equal(await page.locator("a, [action]").count(), 0);
  }
  assert.deepEqual(asked.filter((url) => !url.startsWith("data:")), [`${panel.url}/dl/none`, `${panel.url}/up/none`]);
  panel.complaints.length = 0;  // the browser complains of both
});

panelTest("uploads wait for a server that is away, and say so when it stays away", settings, async (panel) => {
  const owner = await panel.open("/browse/", { user: "alice" });
  const guest = await panel.open(await makeLink(owner, { dir: "" }));
  for (const [page, input] of [[owner, "#filepick"], [guest, "#zone input"]]) {
    await page.clock.install();
    await page.reload();
    let tries = 0;
    await page.route(/\/(upload\?|up\/)/, (route) =>
      ++tries === 3 ? route.continue() :
        route.fulfill({ status: tries % 2 ? 502 : 503, contentType: "text/html", body: "<h1>Service Unavailable</h1>" }));
    let upload;
    page.on("request", (request) => { if (request.method() === "POST") upload = request; });
    await page.setInputFiles(input, [file(`kept${input}.txt`), file(`lost${input}.txt`)]);
    const lost = page.locator(".up.bad", { hasText: "lost" });
    for (let left = 40; left && !(await lost.count()); left--) {
      await upload?.response();  // hours would pass in the page while the server is busy
      await page.clock.runFor(5000);
    }
    assert.match(await lost.innerText(), /✗[^]*temporarily unable/);
    assert.equal(await page.locator(".up.done", { hasText: "kept" }).count(), 1);
  }
  assert.equal(readdirSync(join(panel.storage, "alice")).filter((name) => name.startsWith("kept")).length, 2);
  panel.complaints.length = 0;  // the browser names the refused requests
});

panelTest("what a lost connection interrupted is sent once more, and what failed is counted and shown", settings, async (panel) => {
  const owner = await panel.open("/browse/", { user: "alice" });
  const guest = await panel.open(await makeLink(owner, { dir: "" }));
  for (const [page, input, count] of [[owner, "#filepick", "#progress header span"], [guest, "#zone input", "#count"]]) {
    const names = Array.from({ length: 130 }, (_, i) => `${i}${input}.txt`);
    await page.route(/\/(upload\?|up\/)/, async (route) => {
      const sent = /filename="(\d+)#/.exec(route.request().postData())?.[1];
      if (sent === "104") return route.abort();  // whenever it is tried
      if (sent === "1" && !page.late) {  // the line was down for so long that the server has given up
        page.late = true;
        return route.fulfill({ status: 408, body: "" });
      }
      if (sent !== "0" || page.tried) return route.continue();
      page.tried = true;
      await page.context().setOffline(true);
      await route.abort();
    });
    await page.setInputFiles(input, names.map((name) => file(name)));
    await page.waitForTimeout(500);
    assert.equal(await page.locator(".up.bad").count(), 0, "the others wait until the connection is back");
    await page.context().setOffline(false);
    await page.locator(count, { hasText: "✓ 129 · ✗ 1" }).waitFor();
    const [hidden, row] = await page.locator(".up.bad").evaluate((row) => {
      const box = row.getBoundingClientRect(), list = row.closest("#progress > div, #files").getBoundingClientRect();
      return [box.top < list.top - 1 || box.bottom > list.bottom + 1, row.innerText];
    });
    assert.match(row, /^104#[^]*✗[^]*failed/);
    assert.equal(hidden, false, "it is in sight");
    await panel.picture(page, page === guest ? "guest-lost-one" : "files-lost-one");
  }
  assert.equal(readdirSync(join(panel.storage, "alice")).length, 258);
  panel.complaints.length = 0;  // the browser names the lost requests
});

panelTest("links are copied, protected, revoked and deleted", settings, async (panel) => {
  for (const folder of ["Scans", "Projects/Harbour extension/Drawings and plans of the contractor, second round"])
    mkdirSync(join(panel.storage, "alice", folder), { recursive: true });
  const page = await panel.open("/browse/", { user: "alice" });
  await page.context().grantPermissions(["clipboard-read", "clipboard-write"]);
  await page.locator("tr", { hasText: "Scans" }).locator(".a-uplink").click();
  assert.equal(await page.locator(".ulname").textContent(), "Scans");
  await page.fill("#ullabel", "From the office");
  await page.fill("#ulpw", "a secret");
  await page.goBack();  // closes the dialog, which keeps what was typed
  await page.locator("tr", { hasText: "Scans" }).locator(".a-uplink").click();
  assert.deepEqual([await page.inputValue("#ullabel"), await page.inputValue("#ulpw")], ["From the office", "a secret"],
                   "or the link would be open to all");
  await page.click("#uplinkbox button:text('Create link')");
  await page.locator("#uplinkbox .made").waitFor();
  await panel.picture(page, "browse-uplink");

  await page.goto("/uploads");
  const folders = await page.locator("#uldir option").evaluateAll((all) => all.map((option) => option.value));
  await makeLink(page, { dir: folders.at(-1), label: "Drawings", max_mb: 500 });
  await makeLink(page, { dir: folders.at(1), pw: "correct horse" });
  await page.reload();
  const links = page.locator(".link"), first = links.first();
  await panel.picture(page, "uploads-three");

  await first.getByText("Copy").click();
  await first.getByText("Copied to clipboard.").waitFor();
  const url = await page.evaluate(() => navigator.clipboard.readText());
  assert.equal(url, await first.locator("input[readonly]").inputValue());

  const questions = [];
  page.on("dialog", (dialog) => {
    questions.push(dialog.message());
    dialog.accept();
  });
  await first.getByText("Change password").click();
  await page.fill("#pwbox [name=pw]", "short");
  await page.click("#pwbox button:text('Save')");
  await page.locator("#pwbox .flash", { hasText: "at least 8 characters" }).waitFor();
  await page.click("#pwmake");
  assert.match(await page.inputValue("#pwbox [name=pw]"), /^(?=.*[2-9])(?=.*[-!@#$%^&*_=+])[\x21-\x7e]{14}$/);
  await panel.picture(page, "uploads-password");
  await decline(page, "#pwremove");
  await page.click("#pwremove");
  await first.getByText("Set password").click();
  assert.equal(await page.isVisible("#pwremove"), false, "there is none to remove");
  await page.keyboard.press("Escape");
  panel.complaints.length = 0;  // the browser names the refused request

  await decline(page, ".revoke button >> nth=0");
  await first.getByText("Revoke").click();
  await first.getByText("Revoked").waitFor();
  assert.equal(await first.locator("button").count(), 0);
  const guest = await panel.open(url);
  await guest.getByText("This link has been revoked.").waitFor();
  await panel.picture(guest, "guest-revoked");

  await page.click("#delsome button");
  await first.locator(".selchk").check();
  await decline(page, "#delsome button");
  await page.click("#delsome button");
  await page.getByText("Deleted 1 upload link.").waitFor();
  for (let i = 0; i < 58; i++) await makeLink(page, { dir: folders[i % folders.length], label: i % 3 ? "" : `Number ${i}` });
  await page.reload();
  assert.equal(await links.count(), 60);
  await panel.picture(page, "uploads-sixty");
  await decline(page, "#delall button");
  await page.click("#delall button");
  await page.locator(".none").waitFor();
  assert.deepEqual(questions, [
    "Remove the password? Anyone with the link will be able to upload without one.",
    "Revoke this upload link? It will stop working immediately.",
    "Select at least one link to delete.",
    "Delete the selected upload links? This also removes their upload history.",
    "Delete ALL your upload links and their upload history? This cannot be undone."]);
});
