// Asks how the job is doing, and loads the page anew as soon as a run has ended. Gives up after about
// ten minutes without one: a forgotten tab must not ask for ever.
const followRuns = (address, last, running) => {
  const banner = document.getElementById("running");
  let polls = 0;
  const poll = async () => {
    if (polls++ > 300) return;
    let pause = 2000;
    try {
      const state = await (await fetch(address, { credentials: "same-origin", cache: "no-store" })).json();
      if (!isLeaving()) {
        if (state.last_id !== last || (running && !state.running)) return location.reload();
        running = state.running;
        banner.hidden = !running;
        if (running) polls = 0;
      }
    } catch {
      pause = 5000;
    }
    setTimeout(poll, pause);
  };
  setTimeout(poll, 1500);
};
