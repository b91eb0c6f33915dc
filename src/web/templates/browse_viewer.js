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

const press = (buttons, chosen) => {
  for (const button of buttons) button.setAttribute("aria-pressed", button === chosen);
};

const chooseSubtitle = (index) => {
  press($("#subtitles").querySelectorAll("button"), $("#subtitles").children[index + 2]);
  [...film.textTracks].forEach((track, i) => { track.mode = i === index ? "showing" : "hidden"; });
};

const offerSubtitles = (subs) => {
  const names = [{{ t("cc_off")|tojson }}, ...subs.map(({ label, lang }, i) => label || lang || `CC ${i + 1}`)];
  const caption = document.createElement("span");
  caption.textContent = {{ t("subtitles")|tojson }} + ":";
  $("#subtitles").replaceChildren(caption, ...names.map((name, i) => {
    const button = Object.assign(document.createElement("button"), { type: "button", textContent: name });
    button.onclick = () => chooseSubtitle(i - 1);
    return button;
  }));
  $("#subtitles").hidden = !subs.length;
  chooseSubtitle(subs.length ? 0 : -1);
};

const chooseAspect = (button) => {
  const { fit, ratio } = button.dataset;
  film.style.objectFit = fit;
  if (ratio) film.parentElement.style.aspectRatio = ratio;
  press($("#aspects").querySelectorAll("button"), button);
};
$("#aspects").addEventListener("click", ({ target }) => { if (target.dataset.fit) chooseAspect(target); });

const play = ({ name, url, subs }) => {
  film.replaceChildren(...subs.map(({ url: src, lang, label }) =>
    Object.assign(document.createElement("track"), { kind: "subtitles", src, srclang: lang, label })));
  film.src = url;
  offerSubtitles(subs);
  chooseAspect($("#aspects [data-ratio='16/9'][data-fit=cover]"));
  player.querySelector("b").textContent = name.length > 34 ? name.slice(0, 32) + "…" : name;
  openBox(player);
};
player.addEventListener("close", () => {
  film.pause();
  film.removeAttribute("src");
  film.load();  // ends the download
});

$("#full").addEventListener("click", async () => {
  if (!document.fullscreenEnabled && film.webkitEnterFullscreen) return film.webkitEnterFullscreen();
  await (film.requestFullscreen ? film : film.parentElement).requestFullscreen();
  screen.orientation?.lock?.("landscape").catch(() => {});
});
film.addEventListener("contextmenu", (event) => event.preventDefault());

$("#playpause").addEventListener("click", () => { film.paused ? film.play() : film.pause(); });
$("#stop").addEventListener("click", () => {
  film.pause();
  film.currentTime = 0;
});
$("#mute").addEventListener("click", () => { film.muted = !film.muted; });
$("#volume").addEventListener("input", ({ target }) => {
  film.volume = target.value / 100;
  film.muted = false;
});
const follow = () => {
  player.classList.toggle("playing", !film.paused);
  $("#mute").textContent = film.muted || !film.volume ? "🔇" : "🔊";
  if (document.activeElement !== $("#volume")) $("#volume").value = film.volume * 100;
};
for (const change of ["play", "pause", "volumechange"]) film.addEventListener(change, follow);
follow();
