// Pictures, sound and documents open in the viewer, films in the player; everything else downloads.
const viewer = $("#viewer"), player = $("#player"), film = player.querySelector("video");

const view = (link) => {
  const { see } = link.dataset, name = link.title;
  const make = (tag, more) => Object.assign(document.createElement(tag), { src: see, ...more });
  const shown = {
    image: () => make("img", { alt: name }),
    pdf: () => make("iframe", { title: name }),
    audio: () => make("audio", { controls: true }),
  }[link.className]();
  let tries = 2;  // the line may have been down
  shown.onerror = async () => {
    const signedIn = await statusOf(see) !== 403;
    if (signedIn && --tries) shown.src = see;
    else shown.replaceWith(signedIn ? {{ t("not_shown")|tojson }} : {{ t("err_401_t")|tojson }});
  };
  viewer.querySelector("b").textContent = name;
  viewer.querySelector("header a").href = link.href;
  viewer.querySelector(".stage").replaceChildren(shown);
  openBox(viewer);
};
viewer.addEventListener("close", () => viewer.querySelector(".stage").replaceChildren());

rows.addEventListener("click", (event) => {
  const link = event.target.closest("a");
  if (!link?.dataset.see && !link?.dataset.play) return;
  event.preventDefault();
  if (link.dataset.see) view(link);
  else play(JSON.parse(link.dataset.play));
});

// --- The player ---

{% include "film.js" %}

// A row of choices, none of them when there are no names: what it is about, then a button for each.
const offer = (row, caption, names, chosen, choose) => {
  const label = Object.assign(document.createElement("span"), { textContent: caption + ":" });
  const buttons = names.map((name, i) => {
    const button = Object.assign(document.createElement("button"), { type: "button", textContent: name });
    button.onclick = () => {
      press(buttons, button);
      choose(i);
    };
    return button;
  });
  press(buttons, buttons[chosen]);
  row.replaceChildren(label, ...buttons);
  row.hidden = !names.length;
};

let shown = null;   // the film in the player, as the listing describes it
let subtitle = -1;  // -1: off
let offered = [];   // the subtitles to choose from

// The page and the TV list the same subtitles, but not in the same order.
const chosenIn = (subs) => subs.findIndex(({ label, lang }) => label === offered[subtitle]?.label && lang === offered[subtitle].lang);

const chooseSubtitle = (index) => {
  subtitle = index;
  [...film.textTracks].forEach((track, i) => { track.mode = i === index ? "showing" : "hidden"; });
};
const offerSubtitles = (subs) => {
  offered = subs;
  const names = subs.map(({ label, lang }, i) => label || lang || `CC ${i + 1}`);
  offer($("#subtitles"), {{ t("subtitles")|tojson }}, names.length ? [{{ t("cc_off")|tojson }}, ...names] : [], subtitle + 1,
        (i) => {
          chooseSubtitle(i - 1);
          tvTracks.choose();
        });
};

const shortened = (name) => name.length > 34 ? name.slice(0, 32) + "…" : name;
const isOpen = () => player.classList.contains("show");

const play = (chosen) => {
  shown = chosen;
  film.replaceChildren(...shown.subs.map(({ url: src, lang, label }) =>
    Object.assign(document.createElement("track"), { kind: "subtitles", src, srclang: lang, label })));
  film.src = shown.url;
  chooseSubtitle(shown.subs.length ? 0 : -1);
  offerSubtitles(shown.subs);
  chooseAspect(aspects.querySelector("[data-ratio='16/9'][data-fit=cover]"));
  player.querySelector("b").textContent = shortened(shown.name);
  openBox(player);
  tvOpened();
};

const unload = () => {
  film.pause();
  film.removeAttribute("src");
  film.load();  // ends the download
};
player.addEventListener("close", unload);

$("#full").addEventListener("click", async () => {
  if (!document.fullscreenEnabled && film.webkitEnterFullscreen) return film.webkitEnterFullscreen();
  await (film.requestFullscreen ? film : film.parentElement).requestFullscreen();
  screen.orientation?.lock?.("landscape").catch(() => {});
});

// The controls work on what plays: the film here, or the one on the TV.
const onPage = {
  get paused() { return film.paused; },
  get muted() { return film.muted || !film.volume; },
  get volume() { return film.volume; },
  set volume(share) {
    film.volume = share;
    film.muted = false;
  },
  toggle() { film.paused ? film.play() : film.pause(); },
  mute() { film.muted = !film.muted; },
  stop() {
    film.pause();
    film.currentTime = 0;
  },
};
const playing = () => onTv.there ? onTv : onPage;

$("#playpause").addEventListener("click", () => playing().toggle());
$("#mute").addEventListener("click", () => playing().mute());
$("#volume").addEventListener("input", ({ target }) => { playing().volume = target.value / 100; });
$("#stop").addEventListener("click", () => {
  trace("stop-btn", { casting: Number(onTv.there) });
  forget();  // on every device
  playing().stop();
});
const follow = () => {
  const { paused, muted, volume } = playing();
  player.classList.toggle("playing", !paused);
  $("#mute").innerHTML = muted ? {{ icon("mute")|tojson }} : {{ icon("volume")|tojson }};
  if (document.activeElement !== $("#volume")) $("#volume").value = volume * 100;
};
for (const change of ["play", "pause", "volumechange"]) film.addEventListener(change, follow);

{% include "browse_cast.js" %}
follow();
