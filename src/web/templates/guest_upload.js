// A guest's files go up one at a time, so that each is judged by what the link has taken so far.
(() => {
  const texts = {
    toobig: {{ t("ul_up_toobig")|tojson }}, toomany: {{ t("ul_up_toomany")|tojson }}, blocked: {{ t("ul_up_blocked")|tojson }},
    quota: {{ t("ul_up_quota")|tojson }}, pw: {{ t("ul_up_wrongpass")|tojson }}, locked: {{ t("ul_up_locked")|tojson }},
    inactive: {{ t("ul_up_inactive")|tojson }}, busy: {{ t("ul_up_busy")|tojson }},
  };
  const failed = {{ t("ul_up_failed")|tojson }};
  const gate = document.getElementById("gate"), area = document.getElementById("area");
  const zone = document.getElementById("zone"), list = document.getElementById("files");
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

  const queue = [];
  let sending = false;

  const add = (files) => {
    for (const file of files) {
      const row = document.createElement("li");
      row.append(...["b", "span", "i"].map((tag) => document.createElement(tag)));
      row.firstChild.textContent = row.firstChild.title = file.name;
      show(row, 0);
      list.append(row);
      queue.push({ file, row });
    }
    list.hidden = !list.children.length;
    if (!sending) next();
  };
  const show = (row, percent, text = `${percent}%`) => {
    row.querySelector("i").style.backgroundSize = `${percent}%`;
    row.querySelector("span").textContent = text;
  };
  const next = () => {
    const item = queue.shift();
    sending = Boolean(item);
    if (item) send(item);
  };
  const send = ({ file, row }) => {
    const request = new XMLHttpRequest(), body = new FormData();
    const fail = (message) => {
      row.className = "failed";
      show(row, 0, "✗");
      row.firstChild.textContent = row.title = message;
      next();
    };
    body.append("file", file);
    request.open("POST", {{ post_url|tojson }});
    if (password !== null) request.setRequestHeader("X-Upload-Password", password);
    request.upload.onprogress = ({ lengthComputable, loaded, total }) => {
      if (lengthComputable) show(row, Math.round(loaded / total * 100));
    };
    request.onerror = () => fail(failed);
    request.onload = () => {
      let answer = {};
      try {
        answer = JSON.parse(request.responseText);
      } catch { /* no answer of ours */ }
      if (request.status !== 200 || !answer.ok) return fail(texts[answer.msg] || answer.msg || failed);
      row.className = "done";
      show(row, 100, "✓ " + {{ t("ul_up_done")|tojson }});
      next();
    };
    request.send(body);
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
