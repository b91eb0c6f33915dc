// Whoever sends a form comes back to where he was: the same place in the page, its lists sorted and
// filtered as before, and after a refusal what he had typed. Secrets are never kept, nor how somebody
// wanted a switch to be: it shows what is.
{
  const KEY = "came-from";
  const SECRET = "[type=hidden],[type=password],[type=file],[autocomplete=off],[autocomplete=new-password]";
  const SWITCH = ".switches [type=checkbox]";
  const filters = () => [...document.querySelectorAll("input[data-filter]")];
  const headings = () => [...document.querySelectorAll("th.srt-h")];
  const shapeOf = (form) => [...form.elements].map((field) => field.name).join();
  const stateOf = (field) => /^(checkbox|radio)$/.test(field.type) ? "checked" : "value";

  const controls = () => [...document.querySelectorAll("main :is(a[href],button,input,select,textarea)")]
    .filter((control) => !control.closest("#flashes"));

  // The next Tab goes on from there, as if somebody had clicked beside it.
  const goOnFrom = (control) => {
    const place = control?.closest("tr") ?? control?.closest("form");
    if (!place) return;
    place.tabIndex = -1;
    place.focus({ preventScroll: true });
    place.blur();
    place.removeAttribute("tabindex");
  };

  const remember = (form) => ({
    path: location.pathname,
    y: scrollY,
    at: controls().indexOf(document.activeElement),
    filters: filters().map((input) => input.value),
    sorted: headings().findIndex((cell) => cell.matches(".srt-a,.srt-d")),
    down: Boolean(document.querySelector("th.srt-d")),
    form: [...document.forms].indexOf(form),
    shape: shapeOf(form),
    typed: [...form.elements].map((field) => field.name && !field.matches(SECRET + "," + SWITCH) ? field[stateOf(field)] : null),
  });

  const change = (field, value) => {
    const state = stateOf(field);
    if (value === null || field[state] === value) return;
    field[state] = value;
    for (const type of ["input", "change"]) field.dispatchEvent(new Event(type, { bubbles: true }));
  };

  const restore = ({ y, at, filters: texts, sorted, down, form: index, shape, typed }) => {
    const heading = headings()[sorted], form = document.forms[index];
    for (let click = heading ? 1 + down : 0; click; click--) heading.click();
    filters().forEach((input, i) => change(input, texts[i] ?? ""));
    goOnFrom(controls()[at]);
    if (document.querySelector("#flashes .err") && form && shapeOf(form) === shape) {
      [...form.elements].forEach((field, i) => change(field, typed[i]));
      if (typed.some(Boolean)) form.querySelector(":invalid:not(fieldset)")?.focus({ preventScroll: true });
    }
    if (!y || location.hash) return;
    scrollTo(0, y);
    const said = document.getElementById("flashes");
    said?.classList.add("afloat");
    if (said?.querySelector(".err")) scrollBy(0, -said.offsetHeight);  // it would cover what was refused
  };

  window.addEventListener("submit", (event) => {  // after everybody who could have cancelled it
    if (event.defaultPrevented || event.target.method !== "post") return;
    try {
      sessionStorage.setItem(KEY, JSON.stringify(remember(event.target)));
    } catch {
      // No room, or not allowed: the page begins at its top.
    }
  });
  document.addEventListener("DOMContentLoaded", () => {
    try {
      const left = JSON.parse(sessionStorage.getItem(KEY));
      sessionStorage.removeItem(KEY);
      if (left?.path === location.pathname) restore(left);
    } catch {
      // As above.
    }
  });
  document.querySelector("#flashes button")?.addEventListener("click", ({ target }) => target.parentElement.remove());
}
