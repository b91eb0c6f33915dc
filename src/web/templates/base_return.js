// What people typed is lost only when they say so. A form that is sent takes nothing from the others: they
// come back as they were, and so does the place in the page, with its lists sorted and filtered as before.
// After a refusal the sent form comes back too, also when somebody had to sign in again before. The browser
// asks before anything else that isn't saved goes. Secrets are never kept, nor how somebody wanted a
// switch to be that was refused alone: it shows what is.
{
  const LEFT = "came-from", WAITING = "goes-on-at";
  const between = document.querySelector(".gate");  // the sign-in or an error: nobody stays here
  const FILLED = "[type=password]:is(:autofill)";  // by the browser, which asks nobody
  const SECRET = "[type=password],[autocomplete=off],[autocomplete=new-password]";
  const filters = () => [...document.querySelectorAll("input[data-filter]")];
  const headings = () => [...document.querySelectorAll("th.srt-h")];
  const fieldsOf = (form) => [...form.elements].filter((field) => field.name);  // buttons come and go
  const keyOf = (form) => [form.getAttribute("action"), form.elements.form?.value, ...fieldsOf(form).map((field) => field.name)].join();
  const isLoneSwitch = (field) => field.matches(".switches [type=checkbox]") &&
    fieldsOf(field.form).every((other) => other === field || other.type === "hidden");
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

  const formsLeft = (sent) => [...document.forms].map((form) => {
    const open = unsavedIn(form).filter((field) => !field.matches(SECRET) && !(form === sent && isLoneSwitch(field)));
    return {
      key: keyOf(form), sent: form === sent, shown: form.elements.shown?.value,
      typed: fieldsOf(form).map((field) => open.includes(field) ? field[stateOf(field)] : null),
    };
  }).filter(({ sent, typed }) => sent || typed.some((value) => value !== null));

  const remember = (sent) => ({
    path: location.pathname,
    user: document.body.dataset.user,
    between: Boolean(between),
    y: scrollY,
    at: controls().indexOf(document.activeElement),
    filters: filters().map((input) => input.value),
    sorted: headings().findIndex((cell) => cell.matches(".srt-a,.srt-d")),
    down: Boolean(document.querySelector("th.srt-d")),
    forms: formsLeft(sent),
  });

  const unfold = (element) => element.closest("details")?.setAttribute("open", "");
  const change = (field, value) => {
    const state = stateOf(field);
    if (value === null || field[state] === value) return;
    field[state] = value;
    unfold(field);
    for (const type of ["input", "change"]) field.dispatchEvent(new Event(type, { bubbles: true }));
  };

  const comeTo = (y) => {
    if (!y || location.hash) return;
    scrollTo(0, y);
    const said = document.getElementById("flashes");
    said?.classList.add("afloat");
    if (said?.querySelector(".err")) scrollBy(0, -said.offsetHeight);  // it would cover what was refused
  };

  // With `old`, still_shows() hears what the page showed into which it was typed. Gives the forms that the
  // page doesn't have.
  const fillIn = (forms, refused, old) => forms.filter(({ key, sent, shown, typed }) => {
    if (sent && !refused) return false;
    const same = [...document.forms].filter((form) => keyOf(form) === key);
    const form = same.find((one) => one.elements.shown?.value === shown) ?? same[0];
    if (!form) return !sent;
    if (sent) unfold(form);
    fieldsOf(form).forEach((field, i) => change(field, typed[i]));
    if (shown && (old || !sent)) form.elements.shown.value = shown;
    if (sent && typed.some(Boolean)) form.querySelector(":invalid:not(fieldset)")?.focus({ preventScroll: true });
    return false;
  });

  const restore = ({ y, at, filters: texts = [], sorted, down, forms }, refused, old) => {
    const heading = headings()[sorted];
    for (let click = heading ? 1 + down : 0; click; click--) heading.click();
    filters().forEach((input, i) => change(input, texts[i] ?? ""));
    goOnFrom(controls()[at]);
    const homeless = fillIn(forms, refused, old);
    comeTo(y);
    return homeless;
  };

  const keep = (key, left) => {
    try {
      sessionStorage.setItem(key, JSON.stringify(left));
      return true;
    } catch {
      return false;  // no room, or not allowed: the page begins at its top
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

  // Since the page came, or came back: the browser brings back what was sent, or left before.
  let typed = new WeakSet();
  document.addEventListener("input", ({ target }) => typed.add(target));
  window.addEventListener("pagehide", () => { typed = new WeakSet(); });

  let leaves = {};  // the form that is sent, and whether the others' text is kept
  window.addEventListener("submit", ({ defaultPrevented, target }) => {  // after everybody who could have cancelled it
    if (!defaultPrevented && target.method === "post") leaves = { sent: target, kept: keep(LEFT, remember(target)) };
  });
  window.addEventListener("beforeunload", (event) => {
    const { sent, kept } = leaves;
    leaves = {};
    if (!between && unsaved().some((field) => typed.has(field) && !field.matches(FILLED) && field.form !== sent && !(kept && !field.matches(SECRET)))) event.preventDefault();
    // Whoever stays after all has the page back.
    setTimeout(() => { if (event.defaultPrevented) document.getElementById("ov").classList.remove("show"); }, 300);
  });

  document.addEventListener("DOMContentLoaded", () => {
    const { pathname: path } = location, { user } = document.body.dataset;
    let left = take(LEFT);
    if (between && left && !left.between) return keep(WAITING, left);
    if (left?.user !== user) left = null;  // somebody else has signed in
    // Whoever comes back with it has had no answer: the line was down.
    const unanswered = performance.getEntriesByType("navigation")[0]?.type === "back_forward";
    if (left?.path === path) left.forms = restore(left, unanswered || document.querySelector("#flashes .err"));
    if (between) return;
    // What the answer has no place for waits until its page is shown again.
    const forms = left?.between ? [] : left?.forms.filter(({ sent }) => unanswered || !sent) ?? [];
    if (forms.length) return keep(WAITING, { path: left.path, user, forms });
    const waiting = take(WAITING);
    if (waiting?.user !== user) return;
    if (waiting.path === path) restore(waiting, true, true);
    else keep(WAITING, waiting);
  });

  window.addEventListener("pageshow", ({ persisted }) => { if (persisted) take(LEFT); });  // the page still has it all

  // The sign-in that answers a form stands at the form's address, which can't be loaded again.
  const signIn = document.querySelector(".gate form[action]");
  if (signIn) history.replaceState(null, "", signIn.action);

  // The session has ended while the page was open, as a script has heard. Whoever calls this: people are
  // told once, and the link leads over the sign-in back to here.
  window.signedOut = () => {
    if (document.getElementById("signedout") || !document.body.dataset.user) return;
    const told = document.createElement("div"), link = document.createElement("a");
    Object.assign(told, { id: "signedout", className: "flash err" });
    told.setAttribute("role", "alert");
    link.href = {{ url_for("login", next="")|tojson }} + encodeURIComponent(location.pathname + location.search);
    link.textContent = {{ t("err_signin")|tojson }};
    link.addEventListener("click", () => { leaves = { kept: keep(WAITING, remember()) }; });
    told.append({{ t("err_401_m")|tojson }} + " ", link);
    document.body.append(told);
  };

  document.querySelector("#flashes button")?.addEventListener("click", ({ target }) => target.parentElement.remove());
}
