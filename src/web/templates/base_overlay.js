// The page is covered while a form is on its way; <form data-load="Saving…"> says what happens.
{
  const overlay = () => document.getElementById("ov");

  window.showLoading = (message) => {
    document.getElementById("ovmsg").textContent = message || "Working…";
    overlay().classList.add("show");
  };
  document.addEventListener("submit", (event) => {
    if (!event.defaultPrevented) showLoading(event.target.dataset.load);
  });
  // Also when the browser's back button brings the page back as it was left.
  window.addEventListener("pageshow", () => overlay().classList.remove("show"));
}
