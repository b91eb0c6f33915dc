// The list of streams: a name opens the row in which it can be changed, "Test" asks the panel whether
// the source answers.
const turn = (i) => {
  const seen = document.querySelector("#vrow" + i), change = document.querySelector("#erow" + i);
  seen.hidden = change.hidden;
  change.hidden = !change.hidden;
  if (change.hidden) change.querySelector("form").reset();
  else change.querySelector("[name=name]").focus();
};

const test = async (button) => {
  const result = document.querySelector("#tst" + button.dataset.test);
  const show = (text, color) => {
    result.textContent = text;
    result.style.color = color;
  };
  show("…", "");
  button.disabled = true;
  try {
    const reply = await fetch(button.dataset.check);
    const { ok, status } = await reply.json();
    if (ok) show(`✓ OK (HTTP ${status})`, "#1a7f37");
    else show("✗ " + (status ? "HTTP " + status : {{ t("stream_test_fail")|tojson }}), "#c62828");
  } catch {
    show("✗ " + {{ t("stream_test_fail")|tojson }}, "#c62828");
  }
  button.disabled = false;
};

// What was typed before the page was loaded anew comes back.
document.addEventListener("input", ({ target }) => {
  const row = target.closest("tr[hidden]");
  if (row) turn(row.id.slice("erow".length));
});
document.addEventListener("click", (event) => {
  const { turn: place, test: tested } = event.target.dataset;
  if (place) {
    event.preventDefault();
    turn(place);
  }
  if (tested) test(event.target);
});
