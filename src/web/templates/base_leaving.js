// Pages that move on or load anew by themselves ask first: nobody is dragged away from the link that he
// has just clicked. It may have been a download, after which the page stays.
{
  let since = -Infinity;
  window.addEventListener("beforeunload", () => { since = performance.now(); });
  window.isLeaving = () => performance.now() - since < 10000;
  // What would be lost besides: a film, an open dialog, what somebody has ticked or typed.
  window.isAtWork = () => isLeaving() || document.querySelector(".show:is(.vmodal,.fvmodal,.mvmodal),.selchk:checked") ||
    [...document.querySelectorAll("video")].some((film) => !film.paused) ||
    [...document.querySelectorAll("main :is(input:not([type=checkbox],[type=radio]),textarea)")].some((field) => field.offsetWidth && field.value !== field.defaultValue);
}
