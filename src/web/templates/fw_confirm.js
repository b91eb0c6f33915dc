// Confirms the new firewall rules for as long as they let this page through. Whoever they lock out
// never confirms, and gets the old ones back.
{
  const left = document.getElementById("left"), said = document.getElementById("said");
  const keep = document.getElementById("keep");
  const end = (text, colour, wait) => {
    said.textContent = text;
    said.style.color = colour;
    keep.hidden = true;
    clearInterval(ticker);
    setTimeout(() => { if (!isLeaving()) location.assign("/settings"); }, wait);
  };

  let seconds = {{ secs|tojson }}, done = false, open = 0;
  const confirm = async () => {
    if (done) return;
    open++;
    try {
      const { ok } = await fetch("/settings/fw/confirm?token=" + encodeURIComponent({{ token|tojson }}),
                                 { credentials: "same-origin", cache: "no-store" })
        .then((reply) => reply.json()).finally(() => open--);
      // Only one of several answers says that the list stays, and it may come last.
      if (done || (!ok && open)) return;
      done = true;
      if (ok) end("✓ " + {{ t("fw_saved")|tojson }}, "#2f9d5f", 1400);
      else end({{ t("fw_changed")|tojson }}, "#b3261e", 4000);  // another one has taken its place
    } catch {}  // locked out, or not yet connected again
  };

  const ticker = setInterval(() => {
    left.textContent = --seconds;
    if (seconds <= 0) {
      done = true;
      end({{ t("fw_reverted")|tojson }}, "#b3261e", 2500);
    } else if (seconds % 2 === 0) {
      confirm();
    }
  }, 1000);
  keep.addEventListener("click", confirm);
  confirm();
}
