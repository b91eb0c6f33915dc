// A guest's files go up one at a time, so that each is judged by what the link has taken so far.
(() => {
  const texts = {
    toobig: {{ t("ul_up_toobig")|tojson }}, toomany: {{ t("ul_up_toomany")|tojson }}, blocked: {{ t("ul_up_blocked")|tojson }},
    quota: {{ t("ul_up_quota")|tojson }}, pw: {{ t("ul_up_wrongpass")|tojson }}, locked: {{ t("ul_up_locked")|tojson }},
    inactive: {{ t("ul_up_inactive")|tojson }}, busy: {{ t("ul_up_busy")|tojson }}, invalid: {{ t("ul_up_invalid")|tojson }},
    expired: {{ t("ul_up_expired")|tojson }}, revoked: {{ t("ul_up_revoked")|tojson }},
  };
  const failed = {{ t("ul_up_failed")|tojson }}, awayText = {{ t("err_503_m")|tojson }};
  const room = {{ room|tojson }};  // bytes that the link still took when the page was opened, or null
  const gate = document.getElementById("gate"), area = document.getElementById("area");
  const zone = document.getElementById("zone"), list = document.getElementById("files");
  const said = area.querySelector("[role=status]");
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
  const queue = [];
  let sending = false;
  window.addEventListener("beforeunload", (event) => { if (sending) event.preventDefault(); });

  const add = (files) => {
    for (const file of files) queue.push({ file, row: addRow(list, file.name) });
    list.hidden = !list.children.length;
    if (!sending) sendAll();
  };

  const sendAll = async () => {
    let cut = false;
    sending = true;
    while (queue.length) {
      const { file, row } = queue.shift();
      row.scrollIntoView({ block: "nearest" });
      if (cut) await reconnect(location.pathname, row);
      const { problem, lost } = await send(file, row);
      cut = lost;
      if (!problem) showShare(row, 100);
      finish(row, problem ? "bad" : "done", problem ? "✗" : "✓ " + {{ t("ul_up_done")|tojson }}, problem);
      said.textContent = row.innerText;  // for those who can't see the row
    }
    sending = false;
  };

  // Gives what went wrong, or "", and whether the connection was lost. While the server is away it is
  // tried again.
  const send = async (file, row) => {
    for (const pause of [1, 2, 4, 8, 15, 15, 15, 15]) {
      const outcome = await sendOnce(file, row);
      if (!outcome.away) return outcome;
      showShare(row, 0, "…");
      await new Promise((go) => setTimeout(go, pause * 1000));
    }
    return sendOnce(file, row);
  };
  const sendOnce = (file, row) => new Promise((done) => {
    // Browsers read a refusal only after they have sent the whole file.
    if (room !== null && file.size > room) return done({ problem: texts.toobig });
    const request = new XMLHttpRequest(), body = new FormData();
    body.append("file", file);
    request.open("POST", {{ post_url|tojson }});
    request.setRequestHeader("Accept", "application/json");  // errors too
    if (password !== null) request.setRequestHeader("X-Upload-Password", password);
    request.upload.onprogress = ({ lengthComputable, loaded, total }) => {
      if (lengthComputable) showShare(row, Math.round((loaded / total) * 100));
    };
    request.onerror = () => done({ problem: failed, lost: true });
    request.onload = () => {
      const away = request.status === 502 || request.status === 503;
      let answer = {};
      try {
        answer = JSON.parse(request.responseText);
      } catch { /* no answer of ours */ }
      const stored = request.status === 200 && answer.ok;
      done({ away, problem: stored ? "" : texts[answer.msg] || answer.msg || answer.error || (away ? awayText : failed) });
    };
    request.send(body);
  });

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
