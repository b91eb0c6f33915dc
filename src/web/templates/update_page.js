// Starts the update and follows it through the restart of the service, until the new version answers.
{
  const installed = {{ cur|tojson }};
  const token = {{ csrf|tojson }};
  const text = {
    updating: {{ t("upd_updating")|tojson }},
    retry: {{ t("upd_retry")|tojson }},
    failed: {{ t("upd_failed")|tojson }},
    restarting: {{ t("upd_restarting")|tojson }},
    finishing: {{ t("upd_finishing")|tojson }},
    newest: {{ t("upd_uptodate")|tojson }},
    loaded: {{ t("upd_loaded")|tojson }},
    downloading: {{ t("upd_downloading")|tojson }},
    verifying: {{ t("upd_verifying")|tojson }},
    applying: {{ t("upd_installing")|tojson }},
  };
  const button = document.getElementById("go");
  const problem = document.getElementById("perr");

  const sleep = (milliseconds) => new Promise((done) => setTimeout(done, milliseconds));

  const show = (percent, step) => {
    document.getElementById("fill").style.width = `${percent || 0}%`;
    if (step) document.getElementById("pstep").textContent = step;
  };

  const status = async () => {
    const reply = await fetch("/update/status", { credentials: "same-origin", cache: "no-store" });
    if (reply.redirected) location.href = "/";  // to the sign-in
    return reply.json();
  };

  const leave = async (step, after) => {
    show(100, step);
    await sleep(after);
    if (!isLeaving()) location.href = "/";
  };

  // A mandatory release that fails can be put off from then on: the page has a button for it now.
  const offerToWait = async () => {
    if (document.querySelector(".answer form")) return;
    const page = await fetch("/update").then((reply) => reply.text(), () => "");
    const form = new DOMParser().parseFromString(page, "text/html").querySelector(".answer form");
    if (!form) return;
    form.append(Object.assign(document.createElement("input"), { type: "hidden", name: "_csrf", value: token }));
    button.after(form);
  };

  const fail = (message) => {
    button.disabled = false;
    button.textContent = text.retry;
    problem.textContent = message || text.failed;
    offerToWait();
  };

  // The service is restarting: it answers again when it is done.
  const waitForService = async () => {
    for (;;) {
      await sleep(2000);
      try {
        const { available } = await status();
        return available === false ? leave(text.loaded, 1200) : leave(text.finishing, 1500);
      } catch {
        // Not yet.
      }
    }
  };

  const follow = async () => {
    for (let begun = false;;) {
      let now;
      try {
        now = await status();
      } catch {
        show(98, text.restarting);
        return waitForService();
      }
      if (now.state === "error") {
        show(0, text.failed);
        return fail(now.error);
      }
      if (now.available === false && now.version && now.version !== installed) return leave(text.loaded, 1200);
      if (now.available === false && now.state === "idle") return leave(text.newest, 1200);  // it was withdrawn
      if (begun && now.state === "idle") return leave(text.finishing, 1500);  // somebody restarted the panel
      begun ||= now.state !== "idle";
      if (now.state === "restarting") show(98, text.restarting);
      else show(now.pct, ["downloading", "verifying", "applying"].includes(now.state) && text[now.state]);
      await sleep(1500);
    }
  };

  button.addEventListener("click", async () => {
    button.disabled = true;
    button.textContent = text.updating;
    problem.textContent = "";
    const progress = document.getElementById("prog");
    progress.hidden = false;
    progress.scrollIntoView({ block: "center" });
    try {
      const reply = await fetch("/update/apply", {
        method: "POST", credentials: "same-origin", headers: { "X-CSRF-Token": token },
      });
      const answer = await reply.json();
      if (answer.ok === false) return fail(answer.error);
    } catch {
      // It may have begun all the same: the status tells.
    }
    follow();
  });
}
