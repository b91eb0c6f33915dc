// Dialogs and fields that can be copied, for the pages that have them.
const $ = (selector) => document.querySelector(selector);

// --- Dialogs: [data-close] closes the one it is in, [data-backdrop] closes by a click beside its box ---

// An open dialog has the focus, and nothing behind it can get it.
const openBox = (box) => {
  if (above.has(box)) return;
  const from = document.activeElement, behind = [], heading = box.querySelector("h2,header b");
  for (let part = box; part !== document.body; part = part.parentElement)
    behind.push(...[...part.parentElement.children].filter((other) => other !== part && !other.inert && other.id !== "signedout"));
  comeAbove(box, () => {
    for (const other of behind) other.inert = false;
    box.classList.remove("show");
    box.dispatchEvent(new Event("close"));
    from?.focus();
  });
  for (const other of behind) other.inert = true;
  for (const [name, value] of Object.entries({ role: "dialog", "aria-modal": true, "aria-label": heading?.textContent, tabindex: -1 }))
    box.setAttribute(name, value);
  box.classList.add("show");
  box.focus();
};
let pressed = null;  // a text that is marked with the mouse may end beside the box
document.addEventListener("pointerdown", ({ target }) => { pressed = target; });
document.addEventListener("click", ({ target }) => {
  const box = target.closest(".vmodal,.fvmodal,.mvmodal"), forms = [...box?.querySelectorAll("form") ?? []];
  if (target.closest("[data-close]")) {
    forms.forEach((form) => form.reset());  // nobody wants what was typed
    closeAbove(box);
  } else if (target === box && pressed === box && "backdrop" in box.dataset && !forms.flatMap(unsavedIn).length) {
    closeAbove(box);
  }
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
