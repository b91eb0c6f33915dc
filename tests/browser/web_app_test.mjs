import assert from "node:assert/strict";
import { panelTest } from "./panel.mjs";

panelTest("the service worker installs with every asset of the pages", async (panel) => {
  const page = await panel.open("/healthz");
  const cached = await page.evaluate(async () => {
    await navigator.serviceWorker.register("/sw.js");
    await navigator.serviceWorker.ready;
    const [name] = await caches.keys();
    const cache = await caches.open(name);
    return (await cache.keys()).map((request) => new URL(request.url).pathname);
  });
  assert.equal(cached.length, 8);

  // Pages find their pictures and letters there.
  await page.goto("/healthz");
  const widths = await page.evaluate(async () => {
    const picture = new Image();
    picture.src = "/static/logo_icon.png";
    await picture.decode();
    const font = await new FontFace("Poppins", "url(/static/fonts/Poppins-Bold.ttf)").load();
    return [picture.naturalWidth, font.status];
  });
  assert.deepEqual(widths, [256, "loaded"]);

  // What is asked for later is kept too, unless it failed.
  const kept = await page.evaluate(async () => {
    const isKept = async (path) => {
      await fetch(path);
      for (let left = 50; left && !(await caches.match(path)); left--) await new Promise((done) => setTimeout(done, 20));
      return Boolean(await caches.match(path));
    };
    return [await isKept("/static/logo.svg"), await isKept("/static/none.svg")];
  });
  assert.deepEqual(kept, [true, false]);
  assert.match(panel.complaints.pop(), /404.*none\.svg/);
  await panel.picture(page, "healthz");
});
