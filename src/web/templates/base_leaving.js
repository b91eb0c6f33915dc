// Pages that move on or load anew by themselves ask first: nobody is dragged away from the link that he
// has just clicked. It may have been a download, after which the page stays.
{
  let since = -Infinity;
  window.addEventListener("beforeunload", () => { since = performance.now(); });
  window.isLeaving = () => performance.now() - since < 10000;
}
