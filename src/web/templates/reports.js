// The clock goes on from the server's own time, whatever zone the browser is in.
const clock = document.getElementById("srvclock");
const time = new Date(clock.textContent.replace(" ", "T"));
if (!isNaN(time)) setInterval(() => {
  time.setSeconds(time.getSeconds() + 1);
  const two = (number) => String(number).padStart(2, "0");
  clock.textContent = [time.getFullYear(), two(time.getMonth() + 1), two(time.getDate())].join("-") + " " +
    [time.getHours(), time.getMinutes(), time.getSeconds()].map(two).join(":");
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
