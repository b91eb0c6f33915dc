// The owner's list of upload links.
const ticks = () => [...document.querySelectorAll("[name=ids]")];

$("#make").addEventListener("click", () => openUplink());
uplinkBox.addEventListener("close", () => {
  if (uplinkMade.hidden) return;
  if (history.state !== OPEN) return location.reload();
  window.addEventListener("popstate", () => location.reload(), { once: true });  // the step back would stop it
});

$("#tickall")?.addEventListener("click", () => {
  const on = ticks().some((tick) => !tick.checked);
  for (const tick of ticks()) tick.checked = on;
});
$("#delsome")?.addEventListener("submit", (event) => {
  const some = ticks().some((tick) => tick.checked);
  if (!some) alert({{ t("ul_delete_none")|tojson }});
  if (!some || !confirm({{ t("ul_delete_confirm")|tojson }})) event.preventDefault();
});

// --- The password of a link ---

const pwBox = $("#pwbox"), pwForm = pwBox.querySelector("form"), pwError = pwBox.querySelector(".flash");

const openPassword = ({ currentTarget }) => {
  const link = currentTarget.closest(".link");
  pwForm.elements.id.value = link.dataset.id;
  pwForm.elements.pw.value = "";
  pwError.hidden = true;
  $("#pwremove").hidden = !("haspw" in link.dataset);
  openBox(pwBox);
  pwForm.elements.pw.focus();
};

for (const button of document.querySelectorAll(".a-pw")) button.addEventListener("click", openPassword);

const savePassword = async (password) => {
  const body = new FormData(pwForm);
  body.set("pw", password);
  let problem = {{ t("ul_err")|tojson }};
  try {
    const answer = await (await fetch({{ url_for("uplink_setpass")|tojson }}, { method: "POST", body })).json();
    if (answer.ok) {
      pwForm.reset();
      return location.reload();
    }
    problem = answer.error || problem;
  } catch { /* told below */ }
  pwError.textContent = problem;
  pwError.hidden = false;
};
pwForm.addEventListener("submit", (event) => {
  event.preventDefault();
  savePassword(pwForm.elements.pw.value);
});
$("#pwremove").addEventListener("click", () => {
  if (confirm({{ t("ul_pw_remove_confirm")|tojson }})) savePassword("");
});

$("#pwmake").addEventListener("click", () => {
  pwForm.elements.pw.value = genpw(14);
  pwError.hidden = true;
});
