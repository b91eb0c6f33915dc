// The button of a page that plays one thing: it starts a cast, or stops it. `mint` asks the panel for
// the TV's own address, `about` describes what it is.
const castButton = (mint, about) => {
  const button = document.querySelector("#castbtn"), hint = document.querySelector("#casthint");

  const paint = (on) => {
    button.textContent = on ? "⏹︎ " + {{ t("stop_cast")|tojson }} : {{ t("cast")|tojson }};
    if (!on) button.insertAdjacentHTML("afterbegin", {{ icon("tv")|tojson }});
    button.classList.toggle("on", on);
  };

  // The first request right after a session has opened often does nothing.
  const load = async (request) => {
    for (let left = 3; ; left--) {
      const session = tvSession();
      try {
        if (session) {
          await session.loadMedia(request);
          film.pause();
          return setTimeout(sendFit, 800);
        }
      } catch (error) {
        if (!left) return alert("Cast: " + error);
      }
      if (!left) return;
      await pause(session ? 700 : 500);
    }
  };

  whenCastIsReady((context) => {
    const { CastContextEventType, SessionState } = cast.framework;
    context.addEventListener(CastContextEventType.SESSION_STATE_CHANGED, ({ sessionState }) =>
      paint([SessionState.SESSION_STARTED, SessionState.SESSION_RESUMED].includes(sessionState)));
    button.addEventListener("click", async () => {
      if (tvSession()) {
        context.endCurrentSession(true);
        return paint(false);
      }
      try {
        await context.requestSession();
      } catch {
        return;  // nobody chose a TV
      }
      let answer;
      try {
        const reply = await mint();
        if (!reply.ok) throw new Error("refused");
        answer = await reply.json();
      } catch {
        return alert("Cast: link failed");
      }
      load(loadRequest(answer, about));
    });
    button.hidden = hint.hidden = false;
    paint(Boolean(tvSession()));
  });
};
