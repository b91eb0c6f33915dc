// Plays a stream through the panel, or from its source where that refuses the panel.
const STREAM = { kind: {{ kind|tojson }}, url: {{ url|tojson }}, relay: {{ (hls_relay if kind == "hls" else relay)|tojson }} };

const say = (text) => {
  const line = document.querySelector("#strmmsg");
  line.textContent = text;
  line.hidden = false;
};
// There are pictures, though the browser may want a click before it plays them.
for (const sign of ["loadeddata", "playing"])
  film.addEventListener(sign, () => { document.querySelector("#strmmsg").hidden = true; });

film.addEventListener("ended", () => say({{ t("stream_ended")|tojson }}));

const loadScript = (src) => new Promise((done, failed) => {
  document.head.append(Object.assign(document.createElement("script"), { src, onload: done, onerror: failed }));
});

// Each way to play an address resolves when it has failed for good.
const playPlain = (src) => new Promise((failed) => {
  film.onerror = failed;
  film.src = src;
});

const playTs = (url) => new Promise((failed) => {
  if (!window.mpegts?.isSupported()) return failed(playPlain(url));
  const player = mpegts.createPlayer({ type: "mpegts", isLive: true, url: new URL(url, location).href });
  player.on(mpegts.Events.ERROR, () => {
    try {
      player.destroy();
    } catch {}
    failed();
  });
  player.attachMediaElement(film);
  player.load();
  player.play()?.catch(() => {});  // the browser may want a click first
});

const playHls = (url) => new Promise((failed) => {
  if (!window.Hls?.isSupported()) return failed(playPlain(url));
  const player = new Hls();
  player.on(Hls.Events.ERROR, (_, { fatal }) => {
    if (!fatal) return;
    try {
      player.destroy();
    } catch {}
    failed();
  });
  player.loadSource(url);
  player.attachMedia(film);
});

const WAYS = {
  ts: { script: "/static/players/mpegts.js", play: playTs },
  hls: { script: "/static/players/hls.min.js", play: playHls },
  direct: { play: playPlain },
};

const playStream = async ({ script, play }) => {
  if (script) await loadScript(script).catch(() => {});
  await play(STREAM.relay);
  say({{ t("stream_try_direct")|tojson }});
  await play(STREAM.url);
  say({{ t("stream_err")|tojson }});
};
playStream(WAYS[STREAM.kind]);
