// The file browser's table, its selection and its dialogs.
const rows = $("#files tbody");

// --- Selection ---

const boxes = () => [...rows.querySelectorAll(".selchk")];
const picked = () => boxes().filter((box) => box.checked);

const recount = () => {
  const all = $("#pickall"), count = picked().length;
  if (!all) return;
  all.checked = count > 0 && count === boxes().length;
  all.indeterminate = count > 0 && !all.checked;
  all.nextElementSibling.textContent = all.checked ? {{ t("unselect_all")|tojson }} : {{ t("select_all")|tojson }};
  $("#pickcount").textContent = `${count} ${ {{ t("selected")|tojson }} }`;
  $("#picked").hidden = !count;
};
const pickAll = (on) => {  // as many as are moved or deleted at once
  boxes().forEach((box, i) => { box.checked = on && i < {{ DELETE_SELECTED_MAX }}; });
  recount();
};
rows.addEventListener("change", recount);
$("#pickall")?.addEventListener("change", (event) => pickAll(event.target.checked));
$("#picknone").addEventListener("click", () => pickAll(false));
window.addEventListener("pageshow", recount);  // browsers bring ticks back

const sourcesOf = (chosen) => chosen.map((box) =>
  Object.assign(document.createElement("input"), { type: "hidden", name: "srcs", value: box.value }));

$("#delpicked").addEventListener("submit", (event) => {
  const chosen = picked(), form = event.target;
  const question = {{ t("confirm_del_sel")|tojson }}.replace("{n}", chosen.length);
  if (!chosen.length || !confirm(question)) return event.preventDefault();
  form.querySelectorAll("[name=srcs]").forEach((old) => old.remove());
  form.append(...sourcesOf(chosen));
});

// The bytes of a path token, so that one can be told to lie in another.
const pathOf = (token) => atob(token.replaceAll("-", "+").replaceAll("_", "/"));

// Asks where these go. Neither into themselves, nor to where they are: that only heads what lies in it.
const askWhere = (box, tokens, what) => {
  const paths = tokens.map(pathOf), here = paths[0].slice(0, Math.max(0, paths[0].lastIndexOf("/")));
  for (const choice of box.querySelectorAll("[name=dest]")) {
    const to = pathOf(choice.value);
    choice.parentElement.hidden = paths.some((path) => `${to}/`.startsWith(`${path}/`));
    choice.disabled = choice.parentElement.hidden || to === here;
    if (choice.disabled) choice.checked = false;
  }
  box.querySelector("p").textContent = what;
  openBox(box);
};

$("#movepicked").addEventListener("click", () => {
  const chosen = picked(), box = $("#movebox");
  if (!chosen.length) return;
  box.querySelector(".srcs").replaceChildren(...sourcesOf(chosen));
  askWhere(box, chosen.map(({ value }) => value), $("#pickcount").textContent);
});

for (const form of document.querySelectorAll(".mvmodal form")) {
  form.addEventListener("submit", (event) => {
    if (form.querySelector("[name=dest]:checked")) return;
    event.preventDefault();
    alert({{ t("choose_dest_folder")|tojson }});
  });
}

// --- What the buttons of a row do ---

const submit = (form, fields) => {
  for (const [name, value] of Object.entries(fields)) form.elements[name].value = value;
  form.requestSubmit();
};

let linking = false;  // of two clicks the second has nothing to add
const makeLink = async (path) => {
  if (linking) return;
  linking = true;
  const body = new URLSearchParams({ path }), box = $("#dlbox");
  try {
    const reply = await fetch({{ url_for("make_link")|tojson }}, { method: "POST", body });
    const { ok, name, url, hours } = await reply.json();
    if (!ok) throw new Error("refused");
    box.querySelector(".dlname").textContent = name;
    box.querySelector(".note").textContent = {{ t("dl_link_valid")|tojson }}.replace("{h}", hours);
    openBox(box);
    showLink(box.querySelector("input"), url);
  } catch {
    alert({{ t("dl_link_err")|tojson }});
  }
  linking = false;
};

const actions = {
  rename: ({ path, name }) => {
    const form = $("#renamefolder"), { newname } = form.elements;
    for (newname.value = name; ; alert(newname.title)) {  // the browser is silent about hidden fields
      newname.value = prompt({{ t("rename_folder_ph")|tojson }}, newname.value)?.trim() ?? "";
      if (!newname.value || newname.value === name) return;
      if (form.checkValidity()) return submit(form, { path });
    }
  },
  move: ({ path, name }) => {
    const box = $("#movefolder");
    box.querySelector("[name=path]").value = path;
    askWhere(box, [path], name);
  },
  uplink: ({ path, name }) => openUplink(path, name),  // of uplink_dialog.js
  play: ({ link }) => link.click(),
  link: ({ path }) => makeLink(path),
  del: ({ path, name, folder }) => {
    const question = folder ?
      `${ {{ t("confirm_del_folder_a")|tojson }} } '${name}' ${ {{ t("confirm_del_folder_b")|tojson }} }` :
      `${ {{ t("confirm_del_file_a")|tojson }} } '${name}'?`;
    if (confirm(question)) submit($(folder ? "#delfolder" : "#delfile"), { path });
  },
};

// On phones a row's buttons wait in a sheet behind its "⋮".
const openSheet = (row) => {
  const more = row.querySelector(".more");
  const show = (shown) => {
    row.classList.toggle("open", shown);
    more.setAttribute("aria-expanded", shown);
    more.focus();
  };
  show(true);
  comeAbove(row, () => show(false));
};

document.body.addEventListener("click", (event) => {
  const button = event.target.closest("#files .actions button"), row = button?.closest("tr");
  const opened = rows.querySelector("tr.open");
  if (opened) closeAbove(opened);  // a dialog gives the focus back to what is in sight
  if (!button) return;
  if (button.className === "more") return row !== opened && openSheet(row);
  const link = row.querySelector("a");
  actions[button.className.slice(2)]({
    link, path: row.dataset.tok, name: link.title, folder: link.className === "dir",
  });
});

// Where their text has no room, buttons say it in a hint.
rows.addEventListener("pointerover", ({ target }) => {
  if (target.matches("[class^=a-]:not([title])")) target.title = target.textContent;
});

$("#pickfiles").addEventListener("click", () => $("#filepick").click());
$("#uplinkhere")?.addEventListener("click", ({ currentTarget: { dataset } }) => openUplink(dataset.tok, dataset.name));

uploadZone({
  file: `{{ url_for("upload") }}?base=${encodeURIComponent($("#drop").dataset.base)}&xhr=1`,
  address: {{ url_for("upload_url")|tojson }},
  fields: { base: $("#drop").dataset.base },
  page: {{ url_for("terms")|tojson }},  // a light one
});
