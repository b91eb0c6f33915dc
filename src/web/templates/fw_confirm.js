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

  let seconds = {{ secs|tojson }}, done = false;
  const confirm = async () => {
    if (done) return;
    try {
      const reply = await fetch("/settings/fw/confirm?token=" + encodeURIComponent({{ token|tojson }}),
                                { credentials: "same-origin", cache: "no-store" });
      if ((await reply.json()).ok !== true || done) return;
    } catch {
      return;  // locked out, or not yet connected again
    }
    done = true;
    end("✓ " + {{ t("fw_saved")|tojson }}, "#2f9d5f", 1400);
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
