// What all players share: the shape of the picture, and the way to a TV. `film` is the page's video.
const aspects = document.querySelector("#aspects");
const pause = (milliseconds) => new Promise((done) => setTimeout(done, milliseconds));

const press = (buttons, chosen) => {
  for (const button of buttons) button.setAttribute("aria-pressed", button === chosen);
};

// --- The TV ---

const tvSession = () => window.cast?.framework?.CastContext.getInstance().getCurrentSession() ?? null;

// The casting service's own receiver doesn't know our messages: there they are lost, and nothing else.
const tellTv = async (message) => {
  try {
    await tvSession()?.sendMessage({{ cast_namespace()|tojson }}, message);
  } catch {}
};

// The framework comes from its maker's address, perhaps late, perhaps never: no page waits for it, nor
// shows itself as loading meanwhile.
const whenCastIsReady = (start) => {
  const attempt = () => {
    if (!window.cast?.framework || !window.chrome?.cast) return;
    clearInterval(looking);
    window.__onGCastApiAvailable = () => {};
    cast.framework.CastContext.getInstance().setOptions({
      receiverApplicationId: {{ cast_app_id()|tojson }},
      autoJoinPolicy: chrome.cast.AutoJoinPolicy.ORIGIN_SCOPED,
      resumeSavedSession: true,
    });
    start(cast.framework.CastContext.getInstance());
  };
  const looking = setInterval(attempt, 2000);  // some browsers don't say when it is there
  window.__onGCastApiAvailable = (available) => { if (available) attempt(); };
  const script = document.createElement("script");
  script.src = "https://www.gstatic.com/cv/js/sender/v1/cast_sender.js?loadCastFramework=1";
  script.async = true;
  window.addEventListener("load", () => document.head.append(script));
};

// What the TV is to play, from the panel's answer. It never learns a file's name.
const loadRequest = ({ media, mime, subs = [] }, { type, title = "Playing from ZarnStorage", live = false, subtitle = -1 }) => {
  const { MediaInfo, GenericMediaMetadata, LoadRequest, StreamType, TextTrackEdgeType, TextTrackStyle, TextTrackType, Track, TrackType } = chrome.cast.media;
  const info = new MediaInfo(media, mime || type);
  info.metadata = Object.assign(new GenericMediaMetadata(), { title });
  if (live) info.streamType = StreamType.LIVE;  // nothing to seek in
  if (subs.length) {
    info.tracks = subs.map(({ abs, label, lang }, i) => Object.assign(new Track(i + 1, TrackType.TEXT), {
      trackContentId: abs, trackContentType: "text/vtt", subtype: TextTrackType.SUBTITLES, name: label, language: lang,
    }));
    info.textTrackStyle = Object.assign(new TextTrackStyle(), {
      foregroundColor: "#FFFFFFFF", backgroundColor: "#00000000", edgeType: TextTrackEdgeType.OUTLINE, edgeColor: "#000000FF",
    });
  }
  const request = new LoadRequest(info);
  if (subs[subtitle]) request.activeTrackIds = [subtitle + 1];
  return request;
};

// What the panel says of an address, once it can be reached. Whoever is signed out hears it.
const statusOf = async (url) => {
  for (;; await pause(2000)) {
    const { status, redirected } = await fetch(url, { method: "HEAD" }).catch(() => ({ status: 502 }));
    if (redirected) return 403;  // to the sign-in
    if (status === 403) await fetch({{ url_for("terms")|tojson }}, { method: "HEAD" }).catch(() => {});
    if (status < 502) return status;
  }
};

// --- The picture ---

let fit = "contain";
const sendFit = () => tellTv({ fit });

const chooseAspect = (button) => {
  const { ratio } = button.dataset;
  fit = button.dataset.fit;
  film.style.objectFit = fit;
  if (ratio) film.parentElement.style.aspectRatio = ratio;
  press(aspects.querySelectorAll("button"), button);
  sendFit();
};
aspects.addEventListener("click", ({ target }) => { if (target.dataset.fit) chooseAspect(target); });
film.addEventListener("contextmenu", (event) => event.preventDefault());

// Whoever watches is still there, and stays signed in: a film can come in one answer that lasts for hours.
setInterval(() => {
  if (!film.paused) fetch({{ url_for("terms")|tojson }}, { method: "HEAD" }).catch(() => {});
}, 20000);

// What can't be seen says so in place of the picture. Streams have words of their own.
const words = document.querySelector("#nofilm");
if (words) {
  const say = (text) => {
    words.textContent = text;
    words.hidden = !text;
  };
  film.addEventListener("emptied", () => say(""));
  film.addEventListener("loadedmetadata", () => say(film.videoWidth ? "" : {{ t("film_no_picture")|tojson }}));
  film.addEventListener("error", async () => {
    const { src, currentTime, error } = film;
    const status = await statusOf(src);
    if (film.src !== src) return;
    if (status >= 400) return say({{ t("film_gone")|tojson }});
    if (error.code !== MediaError.MEDIA_ERR_NETWORK) return say({{ t("film_unknown")|tojson }});
    film.load();  // the line is back
    film.currentTime = currentTime;
    film.play().catch(() => {});
  });
}
