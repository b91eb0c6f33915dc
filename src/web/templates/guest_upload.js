// A guest's files go up one at a time, so that each is judged by what the link has taken so far.
(() => {
  const texts = {
    toobig: {{ t("ul_up_toobig")|tojson }}, toomany: {{ t("ul_up_toomany")|tojson }}, blocked: {{ t("ul_up_blocked")|tojson }},
    quota: {{ t("ul_up_quota")|tojson }}, pw: {{ t("ul_up_wrongpass")|tojson }}, locked: {{ t("ul_up_locked")|tojson }},
    inactive: {{ t("ul_up_inactive")|tojson }}, busy: {{ t("ul_up_busy")|tojson }}, invalid: {{ t("ul_up_invalid")|tojson }},
    expired: {{ t("ul_up_expired")|tojson }}, revoked: {{ t("ul_up_revoked")|tojson }},
  };
  const failed = {{ t("ul_up_failed")|tojson }};
  const room = {{ room|tojson }};  // bytes that the link still took when the page was opened, or null
  const gate = document.getElementById("gate"), area = document.getElementById("area");
  const zone = document.getElementById("zone"), list = document.getElementById("files");
  const count = document.getElementById("count"), said = area.querySelector("[role=status]");
  let password = null;  // only as long as the page is open

  // --- The password step ---

  gate?.addEventListener("submit", async (event) => {
    event.preventDefault();
    const field = gate.querySelector("input"), button = gate.querySelector("button"), error = gate.querySelector("p");
    const refuse = (text) => {
      error.textContent = text;
      error.hidden = false;
      field.select();
    };
    if (!field.value) return field.focus();
    let headers;
    try {
      headers = new Headers({ "X-Upload-Password": field.value });
    } catch {  // no header carries such a letter, and no link has it in its password
      return refuse(texts.pw);
    }
    button.disabled = true;
    error.hidden = true;
    try {
      const reply = await fetch({{ check_url|tojson }}, { method: "POST", headers });
      const answer = await reply.json().catch(() => ({}));
      if (reply.ok && answer.ok) {
        password = field.value;
        gate.hidden = true;
        area.hidden = false;
      } else {
        refuse(texts[answer.msg] || texts.pw);
      }
    } catch {
      refuse(failed);
    }
    button.disabled = false;
  });

  // --- The queue ---

  {% include "upload_row.js" %}
  {% include "upload_send.js" %}
  const queue = [];
  let sending = false;
  window.addEventListener("beforeunload", (event) => { if (sending) event.preventDefault(); });

  const add = (files) => {
    for (const file of files) queue.push({ file, row: addRow(list, file.name) });
    list.hidden = !list.children.length;
    if (!sending) sendAll();
  };

  const rows = (state) => list.querySelectorAll(state);
  const countUp = (text) => {
    count.textContent = text;
    count.hidden = list.children.length < 2;
  };

  const sendAll = async () => {
    sending = true;
    while (queue.length) {
      const item = queue.shift(), { row } = item;
      countUp(`${rows(".done,.bad").length + 1} / ${list.children.length}`);
      row.scrollIntoView({ block: "nearest" });
      const problem = await send(item);
      if (!problem) showShare(row, 100);
      finish(row, problem ? "bad" : "done", problem ? "✗" : "✓ " + {{ t("ul_up_done")|tojson }}, problem);
      said.textContent = row.innerText;  // for those who can't see the row
    }
    sending = false;
    const lost = rows(".bad");
    countUp(`✓ ${rows(".done").length}` + (lost.length ? ` · ✗ ${lost.length}` : ""));
    said.append(" ", count.textContent);
    lost[0]?.scrollIntoView({ block: "nearest" });
  };

  // Gives what went wrong, or "".
  const send = async (item) => {
    // Browsers read a refusal only after they have sent the whole file.
    if (room !== null && item.file.size > room) return texts.toobig;
    const headers = password === null ? {} : { "X-Upload-Password": password };
    const { stored, words } = await sendFile(item, { url: {{ post_url|tojson }}, page: location.pathname, headers });
    return stored ? "" : texts[words.msg] || words.msg || words.error || failed;
  };

  // --- Choosing and dropping ---

  zone.querySelector("input").addEventListener("change", ({ target }) => {
    add([...target.files]);
    target.value = "";
  });
  // A file dropped beside the zone must not replace the page.
  let inside = 0;
  const mark = () => zone.classList.toggle("over", inside > 0);
  for (const name of ["dragover", "drop"]) window.addEventListener(name, (event) => event.preventDefault());
  zone.addEventListener("dragenter", (event) => { if (event.dataTransfer.types.includes("Files")) inside++; mark(); });
  zone.addEventListener("dragleave", () => { inside = Math.max(0, inside - 1); mark(); });
  zone.addEventListener("drop", (event) => {
    inside = 0;
    mark();
    add([...event.dataTransfer.files]);
  });
})();
