import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { mkdtempSync, readFileSync } from "node:fs";
import { createServer } from "node:http";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import { decline, panelTest } from "./panel.mjs";
import { Tv } from "./tv.mjs";

// A provider that only looks public: the private host's own network has its address.
const PUBLIC = "93.184.216.36";
const films = mkdtempSync(join(tmpdir(), "stream-"));
const encode = (...target) => execFileSync("ffmpeg", [
  "-v", "error", "-f", "lavfi", "-i", "testsrc=size=320x180:rate=10", "-f", "lavfi", "-i", "sine", "-t", "12", "-c:v", "libx264", "-pix_fmt", "yuv420p",
  "-g", "10", "-c:a", "aac", ...target]);
encode(join(films, "live.ts"));
encode("-hls_time", "2", "-hls_playlist_type", "vod", join(films, "live.m3u8"));
encode(join(films, "film.mp4"));
execFileSync("ip", ["addr", "replace", `${PUBLIC}/32`, "dev", "lo"]);
const provider = createServer((request, reply) => {
  const { url, headers } = request;
  if (headers["user-agent"].startsWith("VLC/") !== url.endsWith("?own")) {  // some give their films to viewers alone
    try {
      return reply.end(readFileSync(join(films, basename(url.split("?")[0]))));
    } catch {}
  }
  reply.writeHead(404).end();
});
await new Promise((done) => provider.listen(0, PUBLIC, done));
provider.unref();
const base = `http://${PUBLIC}:${provider.address().port}/`;
const links = ["live.ts", "live.m3u8", "film.mp4", "gone.ts", "film.mp4?own"].map((name) => ({ name, url: base + name }));

panelTest("streams of every kind play through the panel", { streaming_enabled: true, stream_links: links }, async (panel) => {
  const page = await panel.open("/streaming", { user: "admin" });
  await panel.picture(page, "streaming");
  for (const i of [0, 1, 2]) {
    await page.goto(`/streaming/play/${i}`);
    await page.locator("#player").evaluate((film) => { film.muted = true; film.play().catch(() => {}); });
    await page.waitForFunction(() => document.querySelector("#player").currentTime > 1, null, { timeout: 20000 });
    assert.equal(await page.locator("#strmmsg").isVisible(), false);
  }
  await page.locator("#player").evaluate((film) => { film.currentTime = 11; });
  await page.locator("#strmmsg", { hasText: "The stream has ended" }).waitFor();
  await panel.picture(page, "streaming-play");
  assert.deepEqual(panel.complaints.splice(0), []);

  await page.goto("/streaming/play/3");
  await page.locator("#strmmsg", { hasText: "The source refused the stream" }).waitFor({ timeout: 20000 });
  await page.goto("/streaming/play/4");
  await page.locator("#strmmsg", { hasText: "Relay refused" }).waitFor({ state: "attached" });
  await page.locator("#strmmsg").waitFor({ state: "hidden" });  // there are pictures
  panel.complaints.length = 0;  // the browser names what was refused

  const tv = new Tv(panel);
  const phone = await tv.phone("/streaming/play/2", { user: "admin" });
  await phone.click("#castbtn");
  await phone.waitForFunction(() => document.querySelector("#castbtn").textContent.includes("Stop casting"));
  await tv.page.waitForFunction(() => document.querySelector("cast-media-player").getMediaElement().currentTime > 0);
  assert.equal(tv.loads[0].media.metadata.title, "film.mp4");
  assert.equal(tv.loads[0].media.streamType, undefined, "a film isn't live: people move in it");
  assert.match(tv.loads[0].media.contentId, /\/streaming\/castr\//);
});

panelTest("the list of streams is kept and tested", { streaming_enabled: true }, async (panel) => {
  const page = await panel.open("/streaming", { user: "admin" });
  for (const [name, url] of [["Here", base + "live.ts"], ["Gone", base + "gone.ts"]]) {
    await page.fill("[name=name]", name);
    await page.fill("[name=url]", url);
    await page.click("button:text('Add link')");
    await page.waitForSelector(".flash.ok");
  }
  for (const test of await page.locator("[data-test]").all()) await test.click();
  await page.locator("#tst0", { hasText: "✓ OK (HTTP 200)" }).waitFor();
  await page.locator("#tst1", { hasText: "✗ HTTP 404" }).waitFor();
  await page.click("#vrow1 a[data-turn]");
  await panel.picture(page, "streaming-edit");
  await page.fill("#erow1 [name=name]", "Back");
  await page.click("#erow1 button:text('Save')");
  await page.locator("#vrow1", { hasText: "Back" }).waitFor();
  await decline(page, "#vrow0 .btn-d");
  page.once("dialog", (dialog) => dialog.accept());
  await page.click("#vrow0 .btn-d");
  await page.locator("#vrow1").waitFor({ state: "detached" });
  assert.match(await page.locator("#vrow0").textContent(), /Back/);
});
