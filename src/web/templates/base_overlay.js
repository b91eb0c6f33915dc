// The page is covered while a form is on its way; <form data-load="Saving…"> says what happens.
// <form data-confirm="Delete it?"> asks before that.
{
  const overlay = () => document.getElementById("ov");

  window.showLoading = (message) => {
    document.getElementById("ovmsg").textContent = message || "Working…";
    overlay().classList.add("show");
  };
  document.addEventListener("submit", (event) => {
    const { confirm: question, load } = event.target.dataset;
    if (event.defaultPrevented) return;
    if (question && !confirm(question)) event.preventDefault();
    else showLoading(load);
  });
  // Also when the browser's back button brings the page back as it was left.
  window.addEventListener("pageshow", () => overlay().classList.remove("show"));
}
