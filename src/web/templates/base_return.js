// Whoever sends a form comes back to where he was: the same place in the page, its lists sorted and
// filtered as before, and after a refusal what he had typed, also when he had to sign in again before.
// Secrets are never kept, nor how somebody wanted a switch to be that stands alone: it shows what is.
{
  const LEFT = "came-from", WAITING = "goes-on-at";
  const between = document.querySelector(".gate");  // the sign-in or an error: nobody stays here
  const SECRET = "[type=hidden],[hidden],[type=password],[type=file],[autocomplete=off],[autocomplete=new-password]";
  const filters = () => [...document.querySelectorAll("input[data-filter]")];
  const headings = () => [...document.querySelectorAll("th.srt-h")];
  const fieldsOf = (form) => [...form.elements].filter((field) => field.name);  // buttons come and go
  const shapeOf = (form) => fieldsOf(form).map((field) => field.name).join();
  const isLoneSwitch = (field) => field.matches(".switches [type=checkbox]") &&
    fieldsOf(field.form).every((other) => other === field || other.type === "hidden");
  const stateOf = (field) => /^(checkbox|radio)$/.test(field.type) ? "checked" : "value";
  // What he left alone may be different by now, and stays so.
  const isTouched = (field) => field.options ? !field.selectedOptions[0]?.defaultSelected :
    field[stateOf(field)] !== field[stateOf(field) === "checked" ? "defaultChecked" : "defaultValue"];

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
    user: document.body.dataset.user,
    between: Boolean(between),
    y: scrollY,
    at: controls().indexOf(document.activeElement),
    filters: filters().map((input) => input.value),
    sorted: headings().findIndex((cell) => cell.matches(".srt-a,.srt-d")),
    down: Boolean(document.querySelector("th.srt-d")),
    form: [...document.forms].indexOf(form),
    shape: shapeOf(form),
    shown: form.elements.shown?.value,
    typed: fieldsOf(form).map((field) => field.matches(SECRET) || isLoneSwitch(field) || !isTouched(field) ? null : field[stateOf(field)]),
  });

  const unfold = (element) => element.closest("details")?.setAttribute("open", "");
  const change = (field, value) => {
    const state = stateOf(field);
    if (value === null || field[state] === value) return;
    field[state] = value;
    unfold(field);
    for (const type of ["input", "change"]) field.dispatchEvent(new Event(type, { bubbles: true }));
  };

  // `shown` is what the page showed into which it was typed, for still_shows().
  const restore = ({ y, at, filters: texts, sorted, down, form: index, shape, typed }, refused, shown) => {
    const heading = headings()[sorted], form = document.forms[index];
    for (let click = heading ? 1 + down : 0; click; click--) heading.click();
    filters().forEach((input, i) => change(input, texts[i] ?? ""));
    goOnFrom(controls()[at]);
    if (refused && form && shapeOf(form) === shape) {
      unfold(form);
      fieldsOf(form).forEach((field, i) => change(field, typed[i]));
      if (shown) form.elements.shown.value = shown;
      if (typed.some(Boolean)) form.querySelector(":invalid:not(fieldset)")?.focus({ preventScroll: true });
    }
    if (!y || location.hash) return;
    scrollTo(0, y);
    const said = document.getElementById("flashes");
    said?.classList.add("afloat");
    if (said?.querySelector(".err")) scrollBy(0, -said.offsetHeight);  // it would cover what was refused
  };

  const keep = (key, left) => {
    try {
      sessionStorage.setItem(key, JSON.stringify(left));
    } catch {
      // No room, or not allowed: the page begins at its top.
    }
  };
  const take = (key) => {
    try {
      const left = JSON.parse(sessionStorage.getItem(key));
      sessionStorage.removeItem(key);
      return left;
    } catch {
      return null;  // as above
    }
  };

  window.addEventListener("submit", (event) => {  // after everybody who could have cancelled it
    if (!event.defaultPrevented && event.target.method === "post") keep(LEFT, remember(event.target));
  });
  document.addEventListener("DOMContentLoaded", () => {
    const left = take(LEFT);
    if (between && left && !left.between) return keep(WAITING, left);
    if (left?.path === location.pathname) return restore(left, document.querySelector("#flashes .err"));
    const waiting = between ? null : take(WAITING);
    if (waiting?.path === location.pathname && waiting.user === document.body.dataset.user) restore(waiting, true, waiting.shown);
  });

  // The sign-in that answers a form stands at the form's address, which can't be loaded again.
  const signIn = document.querySelector(".gate form[action]");
  if (signIn) history.replaceState(null, "", signIn.action);

  // The session has ended while the page was open, as a script has heard. Whoever calls this: people are
  // told once, and the link leads over the sign-in back to here.
  let typedIn = null;
  document.addEventListener("input", ({ target }) => { typedIn = target.form ?? typedIn; });
  window.signedOut = () => {
    if (document.getElementById("signedout") || !document.body.dataset.user) return;
    const told = document.createElement("div"), link = document.createElement("a");
    Object.assign(told, { id: "signedout", className: "flash err" });
    told.setAttribute("role", "alert");
    link.href = {{ url_for("login", next="")|tojson }} + encodeURIComponent(location.pathname + location.search);
    link.textContent = {{ t("err_signin")|tojson }};
    link.addEventListener("click", () => { if (typedIn) keep(WAITING, remember(typedIn)); });
    told.append({{ t("err_401_m")|tojson }} + " ", link);
    document.body.append(told);
  };

  document.querySelector("#flashes button")?.addEventListener("click", ({ target }) => target.parentElement.remove());
}
