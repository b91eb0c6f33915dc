// What lies over the page for a while: a dialog, the sheet of a row, the menu. The browser's back button and
// Escape close it, and do nothing else: on a phone people reach for "Back" first.
const OPEN = "dialog";  // the step back
const above = new Map();  // what: the function that takes it away
let returning = false;  // closed by another button, which takes the step back itself
const stepBack = () => {
  if (returning || history.state !== OPEN || above.size) return;
  returning = true;
  setTimeout(() => { returning = false; }, 1000);  // in some browsers a download stops it
  history.back();
};
const comeAbove = (what, leave) => {
  above.set(what, leave);
  if (history.state !== OPEN) history.pushState(OPEN, "");
  // The second of two quick clicks is no answer, and doesn't close it either.
  document.body.style.pointerEvents = "none";
  setTimeout(() => { document.body.style.pointerEvents = ""; }, 300);
};
const closeAbove = (what) => {
  const leave = above.get(what);
  above.delete(what);
  leave?.();
  stepBack();
};
window.addEventListener("pageshow", () => {  // it hasn't come back with its page
  returning = false;
  stepBack();
});
window.addEventListener("popstate", () => {
  if (!returning) [...above.keys()].forEach(closeAbove);
  else if (above.size) history.pushState(OPEN, "");  // the next one was quicker
  returning = false;
});
document.addEventListener("keydown", ({ key }) => { if (key === "Escape") closeAbove([...above.keys()].pop()); });
