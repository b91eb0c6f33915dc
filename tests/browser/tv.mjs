// A TV with the panel's own receiver page on it, and the casting service between it and the browsers.
// Both of its frameworks are small fakes: what they stand for is only reachable with real devices.
//
//     const tv = new Tv(panel);
//     const page = await tv.phone("/browse/", { user: "alice" });
//
// What runs inside the pages calls `castHub` and is called back as `castEvent`.

const script = (run) => ({ contentType: "text/javascript", body: `(${run})()` });

export class Tv {
  // `speaks` false: the casting service's own receiver, which knows none of our messages.
  constructor(panel, { address = "192.0.2.1", speaks = true } = {}) {
    Object.assign(this, { panel, address, speaks, phones: new Set(), loads: [], launches: 0, status: {}, page: null, sid: null });
  }

  async phone(path, options) {
    const page = await this.panel.open("/healthz", { ...options, serviceWorkers: "block" });
    await page.context().route("https://www.gstatic.com/**", (route) => route.fulfill(script(senderFramework)));
    await page.exposeFunction("castHub", (name, ...values) => this[name](page, ...values));
    await page.goto(path);
    return page;
  }

  tell(page, ...event) {
    return page.evaluate((event) => window.castEvent?.(...event), event).catch(() => {});  // it may be leaving
  }
  tellAll(...event) {
    return Promise.all([...this.phones].map((page) => this.tell(page, ...event)));
  }

  // --- What the browsers ask for ---

  hello(page) {  // a page that is loaded again finds its session again
    return this.phones.has(page) ? { sid: this.sid, status: this.status } : null;
  }
  async choose(page) {
    await this.end();  // a receiver that runs is started again
    this.sid = `session ${++this.launches}`;
    this.page = await this.panel.open("/healthz", { extraHTTPHeaders: { "X-Forwarded-For": this.address }, serviceWorkers: "block" });
    await this.page.context().route("https://www.gstatic.com/**", (route) => route.fulfill(script(receiverFramework)));
    await this.page.exposeFunction("castHub", (name, ...values) => this[name](...values));
    await this.page.clock.install();
    await this.page.goto("/cast/receiver");
    return this.join(page, this.sid);
  }
  join(page, sid) {
    if (sid !== this.sid) return null;
    this.phones.add(page);
    return { sid, status: this.status };
  }
  async end() {
    if (!this.sid) return;
    this.sid = null;
    this.status = {};
    await this.page.context().close();
    await this.tellAll("ended");
    this.phones.clear();
  }
  load(page, request) {
    this.loads.push(request);
    return this.tell(this.page, "load", request, this.sid);
  }
  say(page, data) {
    return this.speaks ? this.tell(this.page, "message", data, [...this.phones].indexOf(page)) : null;
  }
  control(page, ...order) {
    return this.tell(this.page, "control", ...order);
  }

  // --- What the TV says ---

  answer(data, phone) {
    if (!this.speaks) return null;
    return phone == null ? this.tellAll("message", data) : this.tell([...this.phones][phone], "message", data);
  }
  changed(status) {
    this.status = status;
    return this.tellAll("status", status);
  }
}

function senderFramework() {
  const kinds = (...names) => Object.fromEntries(names.map((name) => [name, name]));
  const make = (...fields) => class { constructor(...values) { fields.forEach((field, i) => { this[field] = values[i]; }); } };
  const listeners = {};
  const events = (target) => Object.assign(target, {
    addEventListener: (type, listener) => (listeners[type] ??= []).push(listener),
  });
  const fire = (type, event) => (listeners[type] ?? []).forEach((listener) => listener(event));

  let session = null;
  const player = { isPaused: false, isMuted: false, volumeLevel: 1, currentTime: 0, duration: 0, playerState: null };
  const apply = (status) => {
    const before = { ...player };
    Object.assign(player, { playerState: null, ...status });
    for (const [field, type] of Object.entries({ playerState: "PLAYER_STATE_CHANGED", isPaused: "IS_PAUSED_CHANGED", isMuted: "IS_MUTED_CHANGED",
                                                 volumeLevel: "VOLUME_LEVEL_CHANGED", duration: "DURATION_CHANGED", currentTime: "CURRENT_TIME_CHANGED" }))
      if (before[field] !== player[field]) fire(type);
  };
  const begin = (found, state) => {
    if (!found || session) return;
    const heard = [];
    session = {
      heard,
      getSessionId: () => found.sid,
      addMessageListener: (namespace, listener) => heard.push((data) => listener(namespace, JSON.stringify(data))),
      sendMessage: (_, data) => castHub("say", data),
      loadMedia: (request) => castHub("load", JSON.parse(JSON.stringify(request))),
      endSession: () => castHub("end"),
      getMediaSession: () => player.playerState && player.media && {
        media: player.media, activeTrackIds: player.activeTrackIds,
        editTracksInfo: ({ activeTrackIds }) => castHub("control", "tracks", activeTrackIds),
      },
    };
    fire("SESSION_STATE_CHANGED", { sessionState: state });
    fire("CAST_STATE_CHANGED");
    apply(found.status);
  };
  window.castEvent = (type, value) => {
    if (type === "status") apply(value);
    if (type === "message") session?.heard.forEach((listener) => listener(value));
    if (type !== "ended") return;
    session = null;
    fire("SESSION_STATE_CHANGED", { sessionState: "SESSION_ENDED" });
    fire("CAST_STATE_CHANGED");
  };

  window.chrome ??= {};
  chrome.cast = {
    AutoJoinPolicy: kinds("ORIGIN_SCOPED"),
    requestSessionById: async (sid) => begin(await castHub("join", sid), "SESSION_STARTED"),
    media: {
      MediaInfo: make("contentId", "contentType"), GenericMediaMetadata: make(), LoadRequest: make("media"), Track: make("trackId", "type"),
      TextTrackStyle: make(), EditTracksInfoRequest: make("activeTrackIds"), StreamType: kinds("LIVE"), TrackType: kinds("TEXT"),
      TextTrackType: kinds("SUBTITLES"), TextTrackEdgeType: kinds("OUTLINE"),
    },
  };
  const context = events({
    setOptions: (options) => { window.castOptions = options; },
    getCurrentSession: () => session,
    getCastState: () => session ? "CONNECTED" : window.noTv ? "NO_DEVICES_AVAILABLE" : "NOT_CONNECTED",
    endCurrentSession: (stops) => { if (stops) session?.endSession(); },
    requestSession: async () => {
      if (window.nobodyChooses) throw "cancel";
      begin(await castHub("choose"), "SESSION_STARTED");
    },
  });
  window.cast = {
    framework: {
      CastContext: { getInstance: () => context },
      CastContextEventType: kinds("SESSION_STATE_CHANGED", "CAST_STATE_CHANGED"),
      SessionState: kinds("SESSION_STARTED", "SESSION_RESUMED", "SESSION_ENDED"),
      RemotePlayer: function () { return player; },
      RemotePlayerController: function () {
        return events({
          playOrPause: () => castHub("control", player.isPaused ? "play" : "pause"),
          seek: () => castHub("control", "seek", player.currentTime),
          muteOrUnmute: () => castHub("control", "mute", !player.isMuted),
          setVolumeLevel: () => castHub("control", "volume", player.volumeLevel),
        });
      },
      RemotePlayerEventType: kinds("PLAYER_STATE_CHANGED", "VOLUME_LEVEL_CHANGED", "IS_MUTED_CHANGED", "IS_PAUSED_CHANGED",
                                   "CURRENT_TIME_CHANGED", "DURATION_CHANGED"),
    },
  };
  window.__onGCastApiAvailable?.(true);
  castHub("hello").then((found) => begin(found, "SESSION_RESUMED"));
}

function receiverFramework() {
  const kinds = (...names) => Object.fromEntries(names.map((name) => [name, name]));
  const video = Object.assign(document.createElement("video"), { muted: true });
  video.style.cssText = "width:100%;height:100vh";
  customElements.define("cast-media-player", class extends HTMLElement {
    connectedCallback() { this.attachShadow({ mode: "open" }).append(video); }
    getMediaElement() { return video; }
  });

  const listeners = {};
  const fire = (type, event = {}) => (listeners[type] ?? []).forEach((listener) => listener(event));
  let intercept = (request) => request, hear, media, activeTrackIds, sid;
  const report = () => castHub("changed", !media ? {} : {
    playerState: video.paused ? "PAUSED" : "PLAYING", isPaused: video.paused, isMuted: false, volumeLevel: video.volume,
    currentTime: video.currentTime, duration: video.duration || 0, media, activeTrackIds,
  });
  const finish = (endedReason) => {
    media = null;
    fire("MEDIA_FINISHED", { endedReason });
    report();
  };
  for (const change of ["timeupdate", "play", "volumechange", "durationchange", "seeked"]) video.addEventListener(change, report);
  video.addEventListener("playing", () => fire("PLAYING"));
  video.addEventListener("pause", () => {
    report();
    fire("PAUSE");
  });
  video.addEventListener("ended", () => finish("END_OF_STREAM"));
  video.addEventListener("error", () => {
    fire("ERROR", { detailedErrorCode: 104, reason: "LOAD_FAILED" });
    finish("ERROR");
  });

  const control = {
    play: () => video.play(),
    pause: () => video.pause(),
    seek: (time) => { video.currentTime = time; },
    volume: (level) => { video.volume = level; },
    tracks: (ids) => {
      activeTrackIds = ids;
      report();
    },
  };
  window.castEvent = async (type, ...values) => {
    if (type === "message") hear({ data: values[0], senderId: values[1] });
    if (type === "control") control[values[0]](values[1]);
    if (type !== "load") return;
    if (media) fire("MEDIA_FINISHED", { endedReason: "INTERRUPTED" });
    sid = values[1];
    const request = await intercept(values[0]);
    ({ media, activeTrackIds } = request);
    media.tracks = [...media.tracks ?? [], ...["ro", "en"].map((language, i) => ({ trackId: 90 + i, type: "AUDIO", language }))];
    video.src = media.contentId;
    video.currentTime = request.currentTime ?? 0;
    await video.play().catch(() => {});
  };

  const player = {
    getCurrentTimeSec: () => video.currentTime, getDurationSec: () => video.duration,
    play: control.play, pause: control.pause, seek: control.seek,
    setMessageInterceptor: (_, interceptor) => { intercept = interceptor; },
    addEventListener: (type, listener) => (listeners[type] ??= []).push(listener),
  };
  const context = {
    getPlayerManager: () => player,
    getApplicationData: () => ({ sessionId: sid }),
    addCustomMessageListener: (_, listener) => { hear = listener; },
    sendCustomMessage: (_, senderId, data) => castHub("answer", data, senderId),
    start: () => {},
  };
  window.cast = {
    framework: {
      CastReceiverContext: { getInstance: () => context },
      events: { EventType: kinds("PLAYING", "PAUSE", "ERROR", "MEDIA_FINISHED"), EndedReason: kinds("END_OF_STREAM", "INTERRUPTED", "ERROR", "STOPPED") },
      messages: { MessageType: kinds("LOAD") }, system: { MessageType: kinds("JSON") },
    },
  };
}
