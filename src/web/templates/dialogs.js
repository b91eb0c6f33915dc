// Dialogs and fields that can be copied, for the pages that have them.
const $ = (selector) => document.querySelector(selector);

// --- Dialogs: [data-close] closes the one it is in, [data-backdrop] closes by a click beside its box ---

// An open dialog has the focus, and nothing behind it can get it. The browser's back button closes it, and
// does nothing else: on a phone people reach for it first.
const OPEN = "dialog";  // the step back
const openBoxes = new Map();  // box: {from, behind}
let returning = false;  // closed by another button, which takes the step back itself
const stepBack = () => {
  if (returning || history.state !== OPEN || openBoxes.size) return;
  returning = true;
  history.back();
};
window.addEventListener("pageshow", stepBack);  // the dialog hasn't come back with its page
window.addEventListener("popstate", () => {
  if (!returning) [...openBoxes.keys()].forEach(closeBox);
  else if (openBoxes.size) history.pushState(OPEN, "");  // the next one was quicker
  returning = false;
});

const openBox = (box) => {
  if (openBoxes.has(box)) return;
  const from = document.activeElement, behind = [], heading = box.querySelector("h2,header b");
  for (let part = box; part !== document.body; part = part.parentElement)
    behind.push(...[...part.parentElement.children].filter((other) => other !== part && !other.inert && other.id !== "signedout"));
  openBoxes.set(box, { from, behind });
  if (history.state !== OPEN) history.pushState(OPEN, "");
  for (const other of behind) other.inert = true;
  for (const [name, value] of Object.entries({ role: "dialog", "aria-modal": true, "aria-label": heading?.textContent, tabindex: -1 }))
    box.setAttribute(name, value);
  box.classList.add("show");
  box.focus();
  // The second of two quick clicks is no answer, and doesn't close it either.
  box.style.pointerEvents = "none";
  setTimeout(() => { box.style.pointerEvents = ""; }, 500);
};
const closeBox = (box) => {
  const { from, behind } = openBoxes.get(box) ?? { behind: [] };
  openBoxes.delete(box);
  for (const other of behind) other.inert = false;
  box.classList.remove("show");
  box.dispatchEvent(new Event("close"));
  from?.focus();
  stepBack();
};
let pressed = null;  // a text that is marked with the mouse may end beside the box
document.addEventListener("pointerdown", ({ target }) => { pressed = target; });
document.addEventListener("click", ({ target }) => {
  const box = target.closest(".vmodal,.fvmodal,.mvmodal"), forms = [...box?.querySelectorAll("form") ?? []];
  if (target.closest("[data-close]")) {
    forms.forEach((form) => form.reset());  // nobody wants what was typed
    closeBox(box);
  } else if (target === box && pressed === box && "backdrop" in box.dataset && !forms.flatMap(unsavedIn).length) {
    closeBox(box);
  }
});
document.addEventListener("keydown", (event) => {
  if (event.key === "Escape" && openBoxes.size) closeBox([...openBoxes.keys()].pop());
});

const showLink = (field, url) => {
  field.value = url;
  field.setSelectionRange(0, 0);  // or its end would show
  field.focus();
};

// A link in a field, with a button that copies it. The line below, or else the button itself, says so
// for a moment.
const copyFrom = async (button) => {
  const box = button.closest(".card"), field = box.querySelector("input[readonly]");
  const note = box.querySelector(".note") ?? button;
  await copyField(field);
  if (note.textContent === button.dataset.copy) return;
  const before = note.textContent;
  note.textContent = button.dataset.copy;
  setTimeout(() => { note.textContent = before; }, 1500);
};
document.addEventListener("click", (event) => {
  if (event.target.matches("input[readonly]")) event.target.select();
  if (event.target.dataset.copy) copyFrom(event.target);
});
