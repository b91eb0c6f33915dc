// Uploads of a page with a drop zone: files dropped, picked or pasted go out one after the other, each
// in a request of its own; an address dropped from another page is fetched by the server.
//
//     uploadZone({ file: "/upload?xhr=1", address: "/upload_url", fields: { base: "…" }, page: "/terms" });
//
// `fields` go with the address. `page` is asked for now and then while files go out: the server signs out
// whoever it hasn't seen for long, and a long upload is no sign of life. When everything went well the
// page reloads and shows what is new.
window.uploadZone = ({ file: fileUrl, address: addressUrl, fields = {}, page }) => {
  const RELOAD_MS = 700, AWAKE_MS = 20000;
  const TYPES = ["Files", "text/uri-list", "text/plain", "text/html"];
  const $ = (id) => document.getElementById(id);
  const zone = $("drop"), progress = $("progress");
  let batch = null;  // {items, at, stored, failed}: what is being uploaded
  let fetching = 0;  // addresses on their way
  let reload = 0;
  const CANCELLED = ["off", "✗", {{ t("cancelled")|tojson }}];

  const reloadSoon = () => {
    clearTimeout(reload);
    reload = setTimeout(() => isAtWork() ? reloadSoon() : location.reload(), RELOAD_MS);
  };

  // --- What people see of it ---

  {% include "upload_row.js" %}
  {% include "upload_send.js" %}
  const list = progress.querySelector("div"), said = progress.querySelector("header span");
  const cancelAll = $("cancelall"), closeList = $("closelist");
  const showState = () => {
    progress.hidden = false;
    cancelAll.hidden = !batch;
    closeList.hidden = Boolean(batch || fetching);
  };
  const begin = () => {
    clearTimeout(reload);
    if (batch || fetching) return;
    list.replaceChildren();
    said.textContent = {{ t("upload")|tojson }};
  };

  // Rows stand in groups, so that the browser passes over thousands of them at once.
  const groupWithRoom = () => {
    if (!list.lastChild || list.lastChild.childElementCount === 100) list.append(document.createElement("div"));
    return list.lastChild;
  };

  const scrollTo = (row) => {
    const top = (element) => element.getBoundingClientRect().top;
    if (row) list.scrollTop += top(row) - top(list) - list.clientHeight / 3;
  };

  const countUp = () => {
    said.textContent = `${Math.min(batch.at + 1, batch.items.length)} / ${batch.items.length}`;
  };

  cancelAll.addEventListener("click", () => batch?.items.forEach(cancel));
  closeList.addEventListener("click", () => {
    progress.hidden = true;
    if (list.querySelector(".done")) reloadSoon();  // shows what did arrive
  });

  // Whoever leaves now loses files.
  window.addEventListener("beforeunload", (event) => { if (batch) event.preventDefault(); });

  const unexplained = (status) => `${ {{ t("err_gen_t")|tojson }} } (${status})`;
  const whyNot = ({ status, words: { msg, error } }) =>
    msg || error || (status ? unexplained(status) : {{ t("upload_failed")|tojson }});

  // --- Files ---

  const cancel = (item) => {
    if (item.over) return;
    item.over = true;
    finish(item.row, ...CANCELLED);
    item.stop?.();
  };

  const add = (files) => {
    if (!files.length) return;
    begin();
    const idle = !batch;
    batch ??= { items: [], at: 0, stored: 0, failed: 0 };
    showState();
    for (const { file, path } of files) {
      const item = { file, path, row: addRow(groupWithRoom(), path || file.name) };
      const button = document.createElement("button");
      Object.assign(button, { type: "button", title: {{ t("cancel")|tojson }}, textContent: "✕" });
      button.onclick = () => cancel(item);
      item.row.querySelector("i").before(button);
      batch.items.push(item);
    }
    if (idle) run();
    else countUp();
  };

  // Strictly one at a time: two large files on one line starve each other until both stall.
  const run = async () => {
    const awake = setInterval(() => fetch(page, { method: "HEAD" }).catch(() => {}), AWAKE_MS);
    let signedOut = null;  // the answer that said so: all others would hear the same
    for (; batch.at < batch.items.length; batch.at++) {
      const item = batch.items[batch.at], { path, row } = item;
      countUp();
      if (item.over) continue;
      scrollTo(row);
      // What the server must know rides in the address, so it can refuse before gigabytes arrive.
      const url = fileUrl + (path ? `&relpath=${encodeURIComponent(path)}` : "");
      const outcome = signedOut ?? await sendFile(item, { url, page });
      if (item.over) continue;
      item.over = true;
      if (outcome.signedOut) signedOut = outcome;
      batch[outcome.stored ? "stored" : "failed"]++;
      if (outcome.stored) finish(row, "done", "✓");
      else finish(row, "bad", outcome.sign ?? "✗", whyNot(outcome));
    }
    clearInterval(awake);
    const { stored, failed } = batch;
    said.textContent = `✓ ${stored}` + (failed ? ` · ✗ ${failed}` : "");
    scrollTo(progress.querySelector(".bad"));
    if (stored && !failed) reloadSoon();
    batch = null;
    showState();
  };

  // --- An address ---

  const fetchAddress = async (url) => {
    begin();
    fetching++;
    showState();
    const row = addRow(groupWithRoom(), url.split("/").pop().split("?")[0].slice(0, 40) || url);
    row.firstChild.title = url;
    showShare(row, 35, "…");
    const body = new URLSearchParams({ ...fields, url });
    const { ok, error } = await fetch(addressUrl, { method: "POST", body, headers: { Accept: "application/json" }, keepalive: true }).then(
      (reply) => reply.json().catch(() => ({ error: unexplained(reply.status) })),
      () => ({ error: {{ t("upload_failed")|tojson }} }));
    fetching--;
    showShare(row, 100);
    finish(row, ok ? "done" : "bad", ok ? "✓" : "✗", error);
    showState();
    if (ok && !batch && !fetching) reloadSoon();
  };

  // The address that was dragged here: of a link, a text, or an image in another page.
  const addressIn = (data) => {
    const first = data.getData("text/uri-list").split(/\r?\n/).find((line) => line && !line.startsWith("#"));
    let url = first || data.getData("text/plain").trim();
    if (!/^https?:\/\//i.test(url)) {
      const page = new DOMParser().parseFromString(data.getData("text/html"), "text/html");
      url = page.querySelector("img")?.getAttribute("src") ?? "";
    }
    return /^https?:\/\//i.test(url) ? url : "";
  };

  // --- Drops, picks and pastes ---

  // The files of a dropped entry, each with its path inside the drop; without a file where the browser
  // can't read it.
  const filesIn = async (entry, above = "") => {
    // A name from an old system comes as "": below it, such a folder would hold the one around it.
    if (!entry.name) return [{ path: above + "\uFFFD", file: null }];
    const path = above + entry.name, found = [];
    if (entry.isFile) return [{ path, file: await new Promise((done) => entry.file(done, () => done(null))) }];
    const reader = entry.createReader();
    for (;;) {
      const some = await new Promise((done) => reader.readEntries(done, () => done(null)));
      if (!some) found.push([{ path: `${path}/…`, file: null }]);  // the rest of it
      if (!some?.length) return found.flat();
      found.push(...await Promise.all(some.map((child) => filesIn(child, `${path}/`))));
    }
  };

  const plain = (files) => Array.from(files, (file) => ({ file, path: file.webkitRelativePath }));

  const drop = async (data) => {
    const entries = Array.from(data.items, (item) => item.webkitGetAsEntry?.()).filter(Boolean);
    if (entries.some((entry) => entry.isDirectory))
      return add((await Promise.all(entries.map((entry) => filesIn(entry)))).flat());
    if (data.files.length) return add(plain(data.files));
    const url = addressIn(data);
    if (url) fetchAddress(url);
  };

  // Pasted pictures are all called "image.png".
  const renamed = (file, i) => {
    if (file.name.includes(".") && !/^image\.\w+$/i.test(file.name)) return file;
    const type = (file.type.split("/")[1] || "bin").split(/[+;]/)[0].replace(/^jpeg$/, "jpg");
    const name = `pasted_${Date.now()}_${Math.floor(Math.random() * 10000)}${i ? `_${i}` : ""}.${type}`;
    return new File([file], name, { type: file.type });
  };

  const welcome = (event) => TYPES.some((type) => event.dataTransfer?.types.includes(type));
  let inside = 0;
  const highlight = (depth) => {
    inside = Math.max(0, depth);
    zone.classList.toggle("drag", inside > 0);
  };
  zone.addEventListener("dragenter", (event) => { if (welcome(event)) highlight(inside + 1); });
  zone.addEventListener("dragleave", (event) => { if (welcome(event)) highlight(inside - 1); });
  zone.addEventListener("drop", (event) => {
    highlight(0);
    if (welcome(event)) drop(event.dataTransfer);
  });

  // In a long page the zone comes to whoever drags files, and goes back when the dragging ends.
  let leaving = 0;
  const come = (near) => {
    clearTimeout(leaving);
    if (near) leaving = setTimeout(come, 600, false);
    const { top, bottom } = zone.getBoundingClientRect();
    if (!near || bottom < 0 || top > innerHeight - 80) zone.classList.toggle("near", near);
  };
  // A file dropped beside the zone must not replace the page.
  window.addEventListener("dragover", (event) => {
    event.preventDefault();
    event.dataTransfer.dropEffect = zone.contains(event.target) ? "copy" : "none";
    if (event.dataTransfer.types.includes("Files")) come(true);
  });
  window.addEventListener("drop", (event) => {
    event.preventDefault();
    come(false);
  });

  const pickers = { files: $("filepick"), folder: $("folderpick") };
  for (const picker of Object.values(pickers)) {
    picker.addEventListener("change", () => {
      add(plain(picker.files));
      picker.value = "";
    });
  }
  zone.addEventListener("click", (event) => {
    if (event.target.type === "file") return;  // our own click on a picker comes by here
    pickers[event.target.closest("#dropfolder") ? "folder" : "files"].click();
  });

  document.addEventListener("paste", (event) => {
    if (event.target.closest?.("input, textarea") || event.target.isContentEditable) return;
    const { files, items } = event.clipboardData;
    const found = files.length ? [...files] :
      [...items].filter((item) => item.kind === "file").map((item) => item.getAsFile()).filter(Boolean);
    if (!found.length) return;
    event.preventDefault();
    add(found.map((file, i) => ({ file: renamed(file, i) })));
  });
};
