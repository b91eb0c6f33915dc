// Pulling the page down at its top reloads it, as apps do, unless somebody is at work.
{
  const FAR = 70, FARTHEST = 96;
  let startY = null, distance = 0, badge = null;

  const atTop = (element) => {
    for (; element; element = element.parentElement) if (element.scrollTop > 0) return false;
    return true;
  };

  const show = (pulled) => {
    distance = pulled;
    if (!badge && !pulled) return;
    if (!badge) {
      badge = document.createElement("div");
      badge.id = "ptr";
      badge.setAttribute("aria-hidden", "true");
      document.body.append(badge);
    }
    badge.textContent = pulled >= FAR ? "↻" : "↓";
    badge.style.opacity = Math.min(1, pulled / FAR);
    badge.style.transform = `translateY(${pulled}px)`;
  };

  document.addEventListener("touchstart", (event) => {
    startY = event.touches.length === 1 && atTop(event.target) && !isAtWork() ? event.touches[0].clientY : null;
  }, { passive: true });

  document.addEventListener("touchmove", (event) => {
    if (startY === null) return;
    const travel = event.touches[0].clientY - startY;
    if (travel > 0 && window.scrollY <= 0) return show(Math.min(FARTHEST, travel / 2));
    startY = null;
    show(0);
  }, { passive: true });

  for (const end of ["touchend", "touchcancel"]) {
    document.addEventListener(end, () => {
      const reload = end === "touchend" && startY !== null && distance >= FAR;
      startY = null;
      show(reload ? FAR : 0);
      if (reload) location.reload();
    }, { passive: true });
  }
}
