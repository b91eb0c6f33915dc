// --- The TV ---
//
// Pages and TVs come and go: a film that plays on a TV is joined, from any page of its user, and never
// started again unless somebody asks for the beginning. What a TV says about itself is true. Without one
// there is the panel's record of the last cast, from which a film goes on where it stopped.
//
// A press on "Cast" asks a TV what it plays, and that answer alone decides: take the film over, or load it.

const LAST_CAST = {{ cast_last()|tojson }};
let place = LAST_CAST && { ...LAST_CAST, since: Date.now() };  // of the film on the TV: vid pos dur live
let speaks = false;     // the TV answers our messages
let tap = null;  // from a press on "Cast" until the TV plays: { intent, undecided }
let tries = 0;          // a press may begin again once when the TV can't play
let settled = false;    // a session that ran before this page would have come back by now
let connected = false;  // this page drives a TV
let watchHere = false;  // in spite of the session
let tvVid = null;       // what the TV plays
let reported = 0, idleSaid = 0;
let castContext = null, remote = null, remoteControl = null;
const heard = new WeakSet();  // sessions whose messages we listen to

const clientId = (() => {
  try {
    localStorage.castClient ??= Array.from({ length: 8 }, () => Math.floor(Math.random() * 36).toString(36)).join("");
    return localStorage.castClient;
  } catch {
    return "nostore";
  }
})();
const DRIVER = { user: {{ session.user|tojson }}, cid: clientId };

// --- What the panel hears ---

const postCast = (url, fields, keepalive = true) =>
  fetch(url, { method: "POST", body: new URLSearchParams(fields), keepalive });
const log = (event) => {
  const known = Object.entries(event).filter(([, value]) => value != null);
  fetch("/cast/log?" + known.map((pair) => pair.map(encodeURIComponent).join("=")).join("&"), { keepalive: true }).catch(() => {});
};
const trace = (ev, details) => log({ src: "sender", ev, cid: clientId, ...details });

const notePlace = (pos, dur, atOnce) => {
  if (!tvVid || !(dur > 0)) return;
  place = { vid: tvVid, pos, dur, live: true, since: Date.now() };
  if (!atOnce && Date.now() - reported < 10000) return;
  reported = Date.now();
  postCast({{ url_for("cast_state")|tojson }}, {
    vid: tvVid, pos: Math.round(pos), dur: Math.round(dur), sid: tvSession()?.getSessionId() ?? "",
  }).catch(() => {});
};
const noteEnd = (pos) => { if (place) place = { ...place, pos: pos || place.pos, live: false, since: Date.now() }; };

// The film that plays on a TV by all we know, unless it has come to its end since.
const liveVid = () => {
  if (!place?.live || !place.dur) return null;
  if (place.pos + (Date.now() - place.since) / 1000 < place.dur - 5) return place.vid;
  place = null;
  return null;
};
const canResume = () => Boolean(settled && shown && place?.vid === shown.vid && place.pos > 1);

// --- What the page shows ---

const paintCast = () => {
  const state = castContext?.getCastState(), button = $("#castbtn"), resume = canResume();
  const [look, label] =
    tap ? ["wait", (tap.intent === "cast" ? {{ t("cast")|tojson }} : {{ t("resume_cast")|tojson }}) + "…"] :
    connected ? ["on", "⏹︎ " + {{ t("stop_cast")|tojson }}] :
    resume ? ["wait", "▶︎ " + {{ t("resume_cast")|tojson }}] : ["", {{ t("cast")|tojson }}];
  button.className = look;
  button.textContent = label;
  if (!look) button.insertAdjacentHTML("afterbegin", {{ icon("tv")|tojson }});
  $("#casts").hidden = !shown?.castable || !state || state === "NO_DEVICES_AVAILABLE";
  $("#fromstart").hidden = Boolean(tap) || !resume;
  $("#tvsign").hidden = !connected;
};

// While the TV has the picture, this page needn't download it.
const showOnTv = (on) => {
  $("#ontv").hidden = !on;
  if (on && film.hasAttribute("src")) unload();
  if (!on && isOpen() && !film.hasAttribute("src")) film.src = shown.url;
};

const clock = (seconds) => {
  const [h, m, s] = [seconds / 3600, seconds / 60 % 60, seconds % 60].map((part) => String(Math.floor(part)));
  return (h > 0 ? h + ":" + m.padStart(2, "0") : m) + ":" + s.padStart(2, "0");
};
const slider = $("#tvtime input");
const chosenTime = () => {
  const { duration } = remote;  // a film that is drawn to its end would lose its place
  return Math.min(slider.value / 1000 * duration, duration > 20 ? duration - 15 : duration);
};
const showTime = (time) => {
  $("#tvtime").hidden = !connected || !(remote?.duration > 0);
  if (!$("#tvtime").hidden) $("#tvtime span").textContent = `${clock(time)} / ${clock(remote.duration)}`;
};
const showProgress = () => {
  if (slider.matches(":active")) return;
  slider.value = remote.duration > 0 ? remote.currentTime / remote.duration * 1000 : 0;
  showTime(remote.currentTime);
};
slider.addEventListener("input", () => showTime(chosenTime()));
slider.addEventListener("change", () => onTv.seek(chosenTime()));

// --- The TV as the player's controls see it ---

const onTv = {
  get there() { return connected && Boolean(tvSession()); },
  get paused() { return remote.isPaused; },
  get muted() { return remote.isMuted; },
  get volume() { return remote.volumeLevel; },
  set volume(share) {
    if (remote.isMuted) remoteControl.muteOrUnmute();
    remote.volumeLevel = share;
    remoteControl.setVolumeLevel();
  },
  // Both ways: our own receiver may be busy, the casting service's knows only the second.
  toggle() {
    tellTv({ type: remote.isPaused ? "play" : "pause", ...DRIVER });
    remoteControl.playOrPause();
  },
  seek(time) {
    tellTv({ type: "seek", time, ...DRIVER });
    remote.currentTime = time;
    remoteControl.seek();
  },
  mute() { remoteControl.muteOrUnmute(); },
  stop() { disconnect(); },
};

// Languages and subtitles, which a TV knows a while after it has begun.
const tvTracks = {
  sound: null,
  texts: [],
  media: () => tvSession()?.getMediaSession(),
  choose() {
    const media = this.media();
    if (!media) return;
    const text = subtitle < 0 ? null : this.texts[subtitle]?.trackId ?? subtitle + 1;
    const chosen = [this.sound, text].filter((id) => id != null);
    media.editTracksInfo(new chrome.cast.media.EditTracksInfoRequest(chosen), () => {}, () => {});
  },
  async read() {
    for (let left = 14; left >= 0 && connected; left--, await pause(700)) {
      const media = this.media(), tracks = media?.media?.tracks ?? [], active = media?.activeTrackIds ?? [];
      const sounds = tracks.filter(({ type }) => type === "AUDIO");
      if (!this.texts.length) {
        this.texts = tracks.filter(({ type }) => type === "TEXT");
        subtitle = this.texts.length ? this.texts.findIndex(({ trackId }) => active.includes(trackId)) : subtitle;
        if (this.texts.length) offerSubtitles(this.texts.map(({ name, language }) => ({ label: name, lang: language })));
      }
      if (sounds.length < 2) continue;
      const current = Math.max(0, sounds.findIndex(({ trackId }) => active.includes(trackId)));
      this.sound = sounds[current].trackId;
      return offer($("#sounds"), "Audio", sounds.map(({ language, name, trackId }) => language || name || `Track ${trackId}`), current, (i) => {
        this.sound = sounds[i].trackId;
        this.choose();
      });
    }
  },
  forget() {
    if (this.texts.length) {
      chooseSubtitle(chosenIn(shown.subs));
      offerSubtitles(shown.subs);
    }
    this.sound = null;
    this.texts = [];
    $("#sounds").hidden = true;
  },
};

// --- Connecting ---

const askTv = () => {
  tellTv({ type: "hello", ...DRIVER });
  tellTv({ type: "getstate", ...DRIVER });
};

// Once for each session, or page and TV would answer each other without end.
const listenToTv = () => {
  const session = tvSession();
  if (!session || heard.has(session)) return;
  heard.add(session);
  session.addMessageListener({{ cast_namespace()|tojson }}, (_, message) => {
    const said = typeof message === "string" ? JSON.parse(message) : message;
    if (said.type === "state") tvSays(said);
    if (said.type !== "diag") return;
    log({ cid: clientId, ...said });
    if (said.ev === "error") beginAgain(said.code ?? "");
  });
  askTv();
};

const connect = () => {
  if (!connected) {
    connected = true;
    tvVid ??= liveVid();
    setTimeout(sendFit, 800);
    setTimeout(() => tvTracks.read(), 1400);
  }
  showOnTv(!watchHere);
  paintCast();
  follow();
  showProgress();
  listenToTv();
};

const disconnect = () => {
  tap = null;
  connected = false;
  tvSession()?.endSession(true);
  tvTracks.forget();
  showOnTv(false);
  showTime(0);
  paintCast();
  follow();
};

const notTaken = () => {
  tries = 0;
  disconnect();
  alert({{ t("cast_refused")|tojson }});
};

const loadOnTv = async (fromStart) => {
  const wanted = shown;
  let answer;
  try {
    const reply = await postCast({{ url_for("cast_mint")|tojson }}, { subpath: wanted.subpath }, false);
    if (!reply.ok) throw new Error("refused");
    answer = await reply.json();
  } catch {
    return notTaken();
  }
  const at = fromStart ? 0 : answer.pos;
  const request = loadRequest(answer, { type: wanted.mime, subtitle: chosenIn(answer.subs) });
  if (at > 0) request.currentTime = at;
  request.customData = { vid: answer.vid, resume: at > 0 };
  tvVid = answer.vid;
  tvTracks.forget();
  trace(at > 0 ? "load-resume" : "load-start", { vid: answer.vid, at: Math.trunc(at) });
  await pause(400);
  // Once only: a TV that shows an introduction would begin it again. Whether the film plays is told by
  // the TV's state, not by this answer, which often never comes.
  tvSession()?.loadMedia(request).then(connect, () => { if (!speaks && tries) notTaken(); });
};

// Once for each press, so that a film which the TV can't play doesn't go round for ever.
const beginAgain = async (code) => {
  if (!tries) return;  // another page has asked for it
  if (!--tries) return notTaken();
  const why = "receiver-error:" + code;
  trace("reset-retry", { why });
  place = null;
  await postCast({{ url_for("cast_reset")|tojson }}, { vid: shown.vid, why }, false).catch(() => {});
  loadOnTv(true);
};

const tvSays = ({ playing: plays, vid, time, dur, title }) => {
  speaks = true;
  const same = plays && shown && (vid || liveVid()) === shown.vid;
  if (plays) {
    tvVid = vid || tvVid;
    notePlace(time, dur, true);
  } else if (!tap || tap.undecided) {  // else it only waits for the film that we have sent
    tvVid = place = null;
  }
  if (tap?.undecided) {
    tap.undecided = false;
    if (same) {
      trace("takeover", { vid, t: Math.trunc(time) });
      tap = null;
      connect();
    } else {
      trace("load-fresh", { playing: Number(plays), tv: vid, want: shown.vid });
      loadOnTv();
    }
  } else if (plays) {
    tap = null;
    connect();
    if (isOpen() && !same && title) player.querySelector("b").textContent = shortened(title);
  } else if (!tap) {
    if (Date.now() - idleSaid > 5000) trace("state-idle", { want: shown?.vid });
    idleSaid = Date.now();
    connected = false;
    showOnTv(false);
    paintCast();
  }
};

// Joining leaves the film alone, where choosing a TV anew would start its receiver again.
const joinSession = async (sid) => {
  trace("join-try", { sid });
  try {
    chrome.cast.requestSessionById(sid);
  } catch {
    trace("join-throw");
  }
  for (let i = 0; i < 8; i++) {
    await pause(500);
    if (tvSession()) return trace("joined"), true;
  }
  trace("join-failed");
  return false;
};

const chooseTv = async () => {
  try {
    await castContext.requestSession();  // as long as it takes
  } catch {
    trace("pick-cancel");
  }
  if (tvSession()) trace("picked");
  return Boolean(tvSession());
};

const startCast = async (fromStart) => {
  const intent = fromStart ? "start" : canResume() ? "resume" : "cast";
  const own = tap = { intent, undecided: !fromStart };
  tries = 2;
  watchHere = false;
  paintCast();
  setTimeout(() => {
    if (tap !== own) return;
    trace("busy-timeout");
    if (connected) return notTaken();
    tap = null;  // nobody has chosen a TV yet
    paintCast();
  }, 45000);
  const sid = LAST_CAST?.sid;
  trace("tap", { intent, state: castContext.getCastState(), live: Number(Boolean(tvSession())), sid: sid ?? "", want: shown.vid });

  const wasThere = Boolean(tvSession());
  if (!wasThere) {
    const join = !fromStart && sid && liveVid() === shown.vid;
    if (!(join && await joinSession(sid)) && !await chooseTv()) return disconnect();
  }
  if (own.undecided || fromStart) tap = own;  // choosing may have taken longer than a minute
  const known = heard.has(tvSession());
  connect();
  if (fromStart) {
    trace(wasThere ? "load-from-start-live" : "load-from-start");
    return loadOnTv(true);
  }
  if (known) askTv();
  await pause(3000);
  if (!own.undecided) return;
  // The casting service's own receiver doesn't answer.
  own.undecided = false;
  const media = tvTracks.media();
  if (media && liveVid() === shown.vid) {
    trace("takeover-silent");
    tap = null;
    return connect();
  }
  trace("load-fresh-silent", { media: Number(Boolean(media)) });
  loadOnTv();
};

// --- Stopping ---

const lastTime = () => remote.currentTime || place?.pos || 0;

const stopCast = () => {
  const pos = lastTime();
  trace("stop-user", { at: Math.trunc(pos) });
  postCast({{ url_for("cast_stop")|tojson }}, { vid: tvVid ?? "", pos: Math.round(pos) }).catch(() => {});
  noteEnd(pos);
  disconnect();
};

// The next play starts at the beginning, on every device. Another film may go on at a TV meanwhile.
const forget = () => {
  const vid = onTv.there ? tvVid ?? "" : shown.vid;
  postCast({{ url_for("cast_reset")|tojson }}, { vid, why: "user-stop" }).catch(() => {});
  if (!vid || place?.vid === vid) place = null;
  if (onTv.there) tvVid = null;
  reported = 0;
  paintCast();
};

$("#castbtn").addEventListener("click", () => connected ? stopCast() : startCast(false));
$("#fromstart").addEventListener("click", () => startCast(true));
$("#ontv button").addEventListener("click", () => {
  const pos = lastTime();
  trace("play-in-app", { at: Math.trunc(pos) });
  watchHere = true;
  showOnTv(false);
  film.addEventListener("loadedmetadata", () => { if (Math.abs(film.currentTime - pos) > 1) film.currentTime = pos; }, { once: true });
  film.play().catch(() => {});  // at once: phones allow it only as an answer to the press
  stopCast();
});

// --- What happens by itself ---

const findSession = () => {
  const session = tvSession();
  if (session && !tap && !heard.has(session)) {
    settled = true;
    connect();
  }
  paintCast();
};

const tvOpened = () => {
  watchHere = false;
  if (onTv.there) connect();
  paintCast();
};

whenCastIsReady((context) => {
  const { CastContextEventType, RemotePlayer, RemotePlayerController, RemotePlayerEventType, SessionState } = cast.framework;
  castContext = context;
  remote = new RemotePlayer();
  remoteControl = new RemotePlayerController(remote);

  context.addEventListener(CastContextEventType.CAST_STATE_CHANGED, findSession);
  context.addEventListener(CastContextEventType.SESSION_STATE_CHANGED, ({ sessionState }) => {
    if (sessionState === SessionState.SESSION_ENDED) {
      trace("session-ended");
      noteEnd(remote.currentTime);
      disconnect();
    } else if ([SessionState.SESSION_STARTED, SessionState.SESSION_RESUMED].includes(sessionState)) {
      trace("session", { st: sessionState });
      findSession();
    }
  });

  remoteControl.addEventListener(RemotePlayerEventType.PLAYER_STATE_CHANGED, () => {
    if (["PLAYING", "BUFFERING"].includes(remote.playerState) && !tap?.undecided) {
      tap = null;
      connect();
    } else if (remote.playerState === "IDLE") {
      trace("idle");
      noteEnd();
      if (connected && !tap) disconnect();  // while a film is being loaded, the one before ends
    }
    follow();
  });
  for (const change of ["VOLUME_LEVEL_CHANGED", "IS_MUTED_CHANGED", "IS_PAUSED_CHANGED"])
    remoteControl.addEventListener(RemotePlayerEventType[change], follow);
  for (const change of ["CURRENT_TIME_CHANGED", "DURATION_CHANGED"])
    remoteControl.addEventListener(RemotePlayerEventType[change], () => {
      showProgress();
      if (connected && !remote.isPaused) notePlace(remote.currentTime, remote.duration);
    });

  findSession();
  setInterval(findSession, 2000);  // a TV may turn up later
  setTimeout(() => {
    settled = true;
    paintCast();
  }, 3000);
});
