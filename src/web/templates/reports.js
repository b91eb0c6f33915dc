// The clock goes on from the server's own time, whatever zone the browser is in, and however long the
// computer sleeps meanwhile.
const clock = document.getElementById("srvclock");
const ahead = Date.parse(clock.textContent.replace(" ", "T") + "Z") - Date.now();
if (!isNaN(ahead)) setInterval(() => {
  clock.textContent = new Date(Date.now() + ahead).toISOString().slice(0, 19).replace("T", " ");
}, 1000);

const chosen = document.getElementById("fuser"), search = document.getElementById("fsearch");
const repFilter = () => {
  const user = chosen.value.toLowerCase(), text = search.value.trim().toLowerCase();
  const rows = [...document.querySelectorAll("#histtable tbody tr")];
  for (const row of rows)
    row.hidden = !((!user || row.dataset.user === user) && row.dataset.text.includes(text));
  const none = document.getElementById("histempty");
  if (none) none.hidden = rows.some((row) => !row.hidden);
};
chosen.addEventListener("change", repFilter);
search.addEventListener("input", repFilter);
