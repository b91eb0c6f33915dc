// Nothing leaves or loads anew by itself while somebody is at work, and nobody is dragged away from the
// link that he has just clicked. It may have been a download, after which the page stays.
{
  let since = -Infinity;
  window.addEventListener("beforeunload", () => { since = performance.now(); });
  window.isLeaving = () => performance.now() - since < 10000;

  const isTouched = (field) => {
    if (field.options) return field.selectedOptions[0] !== ([...field.options].find((one) => one.defaultSelected) ?? field.options[0]);
    return /^(checkbox|radio)$/.test(field.type) ? field.checked !== field.defaultChecked : field.value !== field.defaultValue;
  };
  // The fields of a form that hold what isn't saved. Whoever closes a dialog doesn't want it any more.
  window.unsavedIn = (form) => form.closest("[hidden],:is(.vmodal,.mvmodal):not(.show)") ? [] : [...form.elements].filter((field) =>
    field.name && !field.matches("button,fieldset,output,[type=hidden],[hidden],[type=file],[type=search],.selchk") && isTouched(field));
  window.unsaved = () => [...document.forms].flatMap(unsavedIn);

  // What would be lost besides: a film, an open dialog, what somebody has ticked or looks for.
  window.isAtWork = () => isLeaving() || unsaved().length || document.querySelector(".show:is(.vmodal,.fvmodal,.mvmodal),.selchk:checked") ||
    [...document.querySelectorAll("video")].some((film) => !film.paused) ||
    [...document.querySelectorAll("[type=search]")].some(isTouched);

  // What is saved while the page has something to lose comes through a window of its own: the browser would
  // ask whether to leave, and an error would take the page's place.
  document.addEventListener("click", ({ target }) => {
    const link = target.closest("a");
    if (!/^\/(download|vault\/dl)\//.test(link?.pathname)) return;
    link.target = window.dispatchEvent(new Event("beforeunload", { cancelable: true })) ? "" : "_blank";
  });
}
