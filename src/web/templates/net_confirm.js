// The confirmation only counts once the old address is gone. It gets through where the new settings let
// this browser reach the box: over the name or address that it came from, or else at the new address, to
// which this page moves.
(() => {
  const token = {{ token|tojson }}, target = {{ (link(new_base) if new_base and not behind_nat else "")|tojson }};
  const moves = target && new URL(target).host !== location.host, asks = {{ behind_nat|tojson }} || (target && !moves);
  const state = document.getElementById("state");
  let left = {{ secs }}, ticks = 0, gone = 0, done = false;

  const end = (text, colour, wait) => {
    done = true;
    state.textContent = text;
    state.style.color = colour;
    setTimeout(() => { if (!isLeaving()) location.href = {{ url_for("settings")|tojson }}; }, wait);
  };
  const confirmChange = async () => {
    const reply = await fetch(`/net/confirm?token=${encodeURIComponent(token)}&ajax=1`, { cache: "no-store" });
    const { early, kept } = await reply.json();
    if (done || early) return;
    if (kept) end("✓ " + {{ t("net_ok_title")|tojson }}, "#2f9d5f", 1500);  // perhaps over the link
    else end({{ t("fw_changed")|tojson }}, "#b3261e", 4000);  // another change has taken its place
  };
  // The new address needs some seconds after the old one has gone, however long that takes.
  const moveOn = async () => {
    const answers = await fetch("/healthz", { cache: "no-store", signal: AbortSignal.timeout(900) }).then(() => true, () => false);
    gone = answers ? 0 : gone + 1;
    if (gone === 4) location.href = target;
  };
  const clock = setInterval(() => {
    if (done) return clearInterval(clock);
    left--;
    ticks++;
    document.getElementById("left").textContent = Math.max(left, 0);
    if (asks && ticks >= 7 && ticks % 2) confirmChange().catch(() => {});  // the next one may get through
    if (moves) moveOn();
    if (left > 0) return;
    clearInterval(clock);
    state.textContent = {{ t("net_confirm_expired")|tojson }};
    state.style.color = "#b3261e";
  }, 1000);
})();
