import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { cpSync, mkdtempSync, readFileSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { panelTest, user } from "./panel.mjs";
import { Tv } from "./tv.mjs";

const settings = { web_users: { alice: user("alice") } };

// Two minutes of film with subtitles, and one that no TV can play.
const films = mkdtempSync(join(tmpdir(), "films-"));
const film = (name, seconds, ...more) =>
  execFileSync("ffmpeg", ["-v", "error", "-f", "lavfi", "-i", "testsrc=size=320x180:rate=5", ...more, "-t", seconds, join(films, name)]);
film("film.mp4", "120", "-pix_fmt", "yuv420p", "-g", "10");
for (const [name, text] of [["film.en.srt", "Hello"], ["film.Ro.srt", "Salut"]])
  writeFileSync(join(films, name), `1\n00:00:00,000 --> 00:02:00,000\n${text}\n`);
writeFileSync(join(films, "broken.mp4"), "no film");
for (const name of ["pictures.mp4", "unseen.mp4"]) film(name, "9", "-pix_fmt", "yuv420p");
// Sound that every browser knows, under a picture that none does.
film("old.mp4", "9", "-f", "lavfi", "-i", "sine", "-c:v", "mpeg4", "-c:a", "aac");
const addFilms = (panel) => cpSync(films, join(panel.storage, "alice"), { recursive: true });
const openFilm = (page, name = "film.mp4") => page.locator("a.video", { hasText: name }).click();
const button = (page, label) => page.locator("#castbtn", { hasText: label });
const record = (panel) => JSON.parse(readFileSync(join(panel.data, "cast_state.json"), "utf8")).alice;
const isPaused = (tv) => tv.page.evaluate(() => document.querySelector("cast-media-player").getMediaElement().paused);
const time = (tv) => tv.page.evaluate(() => document.querySelector("cast-media-player").getMediaElement().currentTime);
const until = async (holds, what) => {
  const end = performance.now() + 120e3;  // a busy machine takes its time
  for (; performance.now() < end; await new Promise((done) => setTimeout(done, 100))) if (await holds()) return;
  assert.fail(`never came: ${what}`);
};

panelTest("a film goes to the TV, is driven by two phones and goes on where it stopped", settings, async (panel) => {
  addFilms(panel);
  const tv = new Tv(panel);
  const phone = await tv.phone("/browse/", { user: "alice" });
  await openFilm(phone);
  await phone.locator("#subtitles button", { hasText: "Ro" }).click();
  await button(phone, "Cast to TV").click();
  await button(phone, "Stop casting").waitFor();
  assert.equal(tv.loads.length, 1);
  assert.equal(tv.loads[0].media.metadata.title, "Playing from ZarnStorage");
  assert.equal(tv.loads[0].media.tracks[tv.loads[0].activeTrackIds[0] - 1].name, "Ro");
  await phone.locator("#tvtime input").waitFor();
  await panel.picture(phone, "cast-remote");
  await panel.picture(tv.page, "cast-tv");
  assert.equal(await phone.locator("#player video").getAttribute("src"), null);  // it downloads nothing

  await until(async () => await time(tv) > 2, "a place to go on from");
  await phone.click("#playpause");
  await until(() => isPaused(tv), "the pause");
  await phone.locator("#player:not(.playing)").waitFor();  // its button offers to go on

  // Another phone finds the film, paused as it is, and takes over.
  const second = await tv.phone("/browse/", { user: "alice" });
  await openFilm(second);
  await button(second, "Resume on TV").click();
  await button(second, "Stop casting").waitFor();
  for (const [share, place] of [["1000", 105], ["250", 30]]) {  // never so near the end that it is lost
    await second.locator("#tvtime input").fill(share);
    await until(async () => await time(tv) === place, `the place at ${place} seconds`);
  }
  await second.click("#playpause");
  await until(async () => !await isPaused(tv), "the film going on");
  assert.equal(tv.loads.length, 1);
  assert.equal(tv.launches, 1);
  await second.locator("#tvtime input").fill("500");
  await until(async () => await time(tv) >= 60 && await time(tv) < 70, "the middle of the film");

  // Another film, watched and stopped in a browser, leaves the one on the TV alone.
  const laptop = await panel.open("/browse/", { user: "alice" });
  await openFilm(laptop, "pictures.mp4");
  await laptop.click("#playpause");
  const forgotten = laptop.waitForResponse("**/cast/reset");
  await laptop.click("#stop");
  await forgotten;
  assert.equal(record(panel).name, "film.mp4");

  // A page that is loaded again has its TV back.
  await phone.reload();
  await openFilm(phone);
  await button(phone, "Stop casting").waitFor();
  const place = await time(tv);
  await phone.locator("#sounds").waitFor();
  await button(phone, "Stop casting").click();
  await button(phone, "Resume on TV").waitFor();
  assert.equal(await phone.isVisible("#sounds"), false, "the TV's languages are still offered");
  await until(() => record(panel).stopped, "the end of the cast");
  assert.ok(Math.abs(record(panel).pos - place) < 20, `${record(panel).pos} instead of ${place}`);

  const bedroom = new Tv(panel, { address: "192.0.2.2" });
  const third = await bedroom.phone("/browse/", { user: "alice" });
  await openFilm(third);
  await button(third, "Resume on TV").click();
  await until(async () => bedroom.page && await time(bedroom).catch(() => 0) >= 60, "the film at the other TV");
  await third.click("#fromstart");
  await until(() => bedroom.loads.length === 2, "the film from its start");
  assert.equal(bedroom.loads[1].currentTime, undefined);
  await third.locator("#ontv button").click();  // back to the phone
  await until(() => third.locator("#player video").evaluate((film) => !film.paused), "the film on the phone");
  await third.click("#stop");
  await until(() => !record(panel), "the place forgotten");
  panel.complaints.length = 0;
});

panelTest("a receiver that knows none of our messages plays, pauses and resumes too", settings, async (panel) => {
  addFilms(panel);
  const tv = new Tv(panel, { speaks: false });
  const phone = await tv.phone("/browse/", { user: "alice" });
  await phone.evaluate(() => { window.noTv = true; });
  await openFilm(phone);
  await phone.locator("#castbtn").waitFor({ state: "hidden" });
  await phone.waitForFunction("settled");
  await phone.evaluate(() => { window.noTv = false; });  // somebody switches it on
  await button(phone, "Cast to TV").click();
  await button(phone, "Stop casting").waitFor();
  await until(async () => await time(tv) > 0, "the film");
  let beats = 0;
  tv.page.on("request", (request) => { beats += request.url().endsWith("/cast/beat"); });
  await tv.page.clock.runFor(45e3);  // after that the panel takes a silent film for one that has ended
  await until(() => beats > 1, "the TV's reports");
  await phone.locator("#tvtime input").fill("500");
  await until(async () => await time(tv) >= 60, "the middle of the film");
  await phone.click("#playpause");
  await until(() => isPaused(tv), "the pause");
  await button(phone, "Stop casting").click();
  await button(phone, "Resume on TV").click();
  await until(() => tv.loads.length === 2, "the second load");
  assert.ok(tv.loads[1].currentTime >= 60);

  // Without the phone, the panel hears from the TV alone how far the film is and that it has ended.
  await until(async () => await time(tv) > 60, "the film going on");
  await phone.close();
  const jump = (seconds) => tv.page.evaluate((seconds) => {
    document.querySelector("cast-media-player").getMediaElement().currentTime = seconds;
  }, seconds);
  await jump(90);
  await until(async () => await time(tv) > 90, "the last part");
  await tv.page.clock.runFor(15e3);
  await until(() => record(panel).pos >= 90, "its place");
  await jump(118);
  await until(() => !record(panel), "the film forgotten");
});

panelTest("a film that the TV can't play is tried twice, the phone says so, and asking for its state ends", settings, async (panel) => {
  addFilms(panel);
  const tv = new Tv(panel);
  const phone = await tv.phone("/browse/", { user: "alice" });
  const reports = [];
  phone.on("request", (request) => { if (request.url().endsWith("/cast/state")) reports.push(request); });
  await openFilm(phone, "broken.mp4");
  const said = phone.waitForEvent("dialog");
  await button(phone, "Cast to TV").click();
  await until(() => tv.loads.length === 2, "the second try");
  const dialog = await said;
  assert.match(dialog.message(), /The TV doesn't play this film/);
  await dialog.accept();
  assert.notEqual(tv.loads[0].media.contentId, tv.loads[1].media.contentId);
  await phone.waitForTimeout(4000);
  assert.equal(tv.loads.length, 2);

  await phone.keyboard.press("Escape");
  await openFilm(phone);
  await phone.click("#castbtn");
  await until(() => reports.length > 0, "a report");
  await phone.waitForTimeout(4000);
  assert.ok(reports.length < 6, `${reports.length} reports`);
  panel.complaints.length = 0;  // the browser names the broken film
});

panelTest("the page of a single film casts it, and keeps working without the framework", settings, async (panel) => {
  addFilms(panel);
  const tv = new Tv(panel);
  const page = await tv.phone("/play/film.mp4", { user: "alice" });
  await panel.picture(page, "play");
  await page.click("#aspects button:text('Zoom')");
  await page.click("#castbtn");
  await until(() => tv.loads.length === 1, "the film");
  assert.deepEqual(tv.loads[0].activeTrackIds, [1]);
  await until(() => tv.page.evaluate(() => document.querySelector("cast-media-player").getMediaElement().style.objectFit === "cover"), "the shape");
  await page.click("#castbtn:text('Stop casting')");
  await until(() => !tv.sid, "the end");

  const plain = await panel.open("/healthz", { user: "alice" });
  await plain.clock.install();
  await plain.goto("/play/film.mp4");
  const sign = plain.waitForResponse((reply) => reply.request().method() === "HEAD");
  assert.equal(await plain.locator("#castbtn").isVisible(), false);
  assert.equal(await plain.locator("[name=_csrf]").count(), 0);
  await plain.evaluate(() => Object.assign(document.querySelector("#player"), { muted: true }).play());
  await until(() => plain.locator("#player").evaluate((film) => film.currentTime > 0), "the picture");
  await plain.clock.runFor(20e3);
  assert.equal((await sign).status(), 200);  // whoever watches stays signed in
});

panelTest("no page seems to load for ever because the casting service doesn't answer", settings, async (panel) => {
  addFilms(panel);
  const page = await panel.open("/", { user: "alice" });
  await page.context().route("https://www.gstatic.com/**", () => {});
  for (const path of ["/browse/", "/play/film.mp4"]) await page.goto(path, { timeout: 10000 });
});

panelTest("a film goes on where it was when the line is back", settings, async (panel) => {
  addFilms(panel);
  const page = await panel.open("/browse/", { user: "alice", serviceWorkers: "block" });
  await openFilm(page);
  const player = page.locator("#player video");
  await player.evaluate((film) => new Promise((done) => {
    film.addEventListener("seeked", done, { once: true });
    film.currentTime = 50;
  }));
  await page.context().setOffline(true);
  await player.evaluate((film) => {  // as after a minute without a line
    Object.defineProperty(film, "error", { configurable: true, value: { code: MediaError.MEDIA_ERR_NETWORK } });
    film.dispatchEvent(new Event("error"));
  });
  await page.waitForTimeout(500);
  assert.equal(await page.locator("#nofilm").isVisible(), false);
  await page.context().setOffline(false);
  await until(() => player.evaluate((film) => !film.paused && film.currentTime >= 50), "the film going on");
  panel.complaints.length = 0;  // the browser names the lost requests
});

panelTest("a film that the browser can't show says so", settings, async (panel) => {
  addFilms(panel);
  const page = await panel.open("/browse/", { user: "alice" });
  for (const [name, words] of [["broken.mp4", "can't play"], ["old.mp4", "no picture"]]) {
    await openFilm(page, name);
    await page.locator("#nofilm", { hasText: words }).waitFor();
    await panel.picture(page, "unseen-" + name);
    await page.keyboard.press("Escape");
  }
  await openFilm(page);
  await page.keyboard.press("Escape");
  await openFilm(page, "pictures.mp4");
  assert.equal(await page.locator("#player track").count(), 0, "it has the subtitles of another film");
  await page.waitForFunction(() => document.querySelector("#player video").readyState > 0);
  assert.equal(await page.locator("#nofilm").isVisible(), false);
  await page.keyboard.press("Escape");
  await page.context().clearCookies();  // signed out meanwhile
  await openFilm(page, "unseen.mp4");  // the browser still has the others
  await page.locator("#nofilm", { hasText: "Load this page again" }).waitFor();
  panel.complaints.length = 0;  // the browser names what it couldn't play
});
