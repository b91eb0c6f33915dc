// On narrow screens the sidebar is a drawer: the menu button opens it, or a finger from the left edge.
{
  const sidebar = document.getElementById("sb");
  const backdrop = document.getElementById("navov");
  const burger = document.getElementById("burger");
  const narrow = () => window.innerWidth < 920;
  const isOpen = () => sidebar.classList.contains("open");

  const setOpen = (open) => {
    for (const element of [sidebar, backdrop]) element.removeAttribute("style");
    sidebar.classList.toggle("open", open);
    backdrop.classList.toggle("show", open);
    burger.setAttribute("aria-expanded", open);
    document.querySelector("main").inert = document.getElementById("bnav").inert = open;
    if (!open) return closeAbove(sidebar);
    comeAbove(sidebar, () => {
      setOpen(false);
      burger.focus();
    });
  };

  const followFinger = () => {
    const EDGE = 32, DECIDED = 6;
    let drag = null;  // {x, y, width, from, offset, horizontal}

    document.addEventListener("touchstart", (event) => {
      const { clientX: x, clientY: y } = event.touches[0];
      const width = sidebar.offsetWidth || 236;
      const from = isOpen() ? 0 : -width;
      drag = narrow() && (isOpen() || x <= EDGE) ? { x, y, width, from, offset: from } : null;
    }, { passive: true });

    document.addEventListener("touchmove", (event) => {
      if (!drag) return;
      const across = event.touches[0].clientX - drag.x, down = event.touches[0].clientY - drag.y;
      if (!drag.horizontal) {
        if (Math.max(Math.abs(across), Math.abs(down)) < DECIDED) return;
        if (Math.abs(across) <= Math.abs(down)) return void (drag = null);
        drag.horizontal = true;
      }
      if (event.cancelable) event.preventDefault();
      drag.offset = Math.max(-drag.width, Math.min(0, drag.from + across));
      Object.assign(sidebar.style, {
        transition: "none", visibility: "visible", transform: `translateX(${drag.offset}px)`,
      });
      Object.assign(backdrop.style, {
        display: "block", opacity: (drag.width + drag.offset) / drag.width,
      });
    }, { passive: false });

    for (const end of ["touchend", "touchcancel"]) {
      document.addEventListener(end, () => {
        if (drag?.horizontal) setOpen(drag.offset > -drag.width / 2);
        drag = null;
      });
    }
  };

  if (sidebar) {
    burger.addEventListener("click", () => {
      setOpen(!isOpen());
      if (isOpen()) sidebar.querySelector("a").focus();
    });
    backdrop.addEventListener("click", () => setOpen(false));
    sidebar.addEventListener("click", (event) => {
      if (narrow() && event.target.closest("a")) setOpen(false);
    });
    window.addEventListener("resize", () => {
      if (!narrow() && isOpen()) setOpen(false);
    });
    followFinger();
  }
}
