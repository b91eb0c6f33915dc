// The dialog that makes an upload link. Without a path the folder is chosen in the dialog itself.
const uplinkBox = $("#uplinkbox"), uplinkForm = uplinkBox.querySelector("form"), uplinkMade = uplinkBox.querySelector(".made");

const openUplink = (path, name) => {
  if (path !== undefined) uplinkForm.elements.dir.value = path;
  if (name !== undefined) uplinkBox.querySelector(".ulname").textContent = name;
  uplinkForm.hidden = false;
  uplinkMade.hidden = true;
  openBox(uplinkBox);
};

uplinkForm.addEventListener("submit", async (event) => {
  event.preventDefault();
  const button = uplinkForm.querySelector("button:not([type])");
  button.disabled = true;
  try {
    const reply = await fetch({{ url_for("uplink_create")|tojson }}, { method: "POST", body: new FormData(uplinkForm) });
    const { ok, url, has_pw, error } = await reply.json();
    if (ok) {
      uplinkForm.reset();
      uplinkForm.hidden = true;
      uplinkMade.hidden = false;
      uplinkMade.querySelector(".note").textContent = has_pw ? {{ t("ul_share_note_pw")|tojson }} : {{ t("ul_share_note")|tojson }};
      showLink(uplinkMade.querySelector("input"), url);
    } else {
      alert(error || {{ t("ul_err")|tojson }});
    }
  } catch {
    alert({{ t("ul_err")|tojson }});
  }
  button.disabled = false;
});
