// <input data-filter="#table" data-count="shown"> shows only the rows that contain what is typed, with or
// without its accents.
const plain = (text) => text.normalize("NFKD").replace(/\p{M}/gu, "").toLowerCase();
document.addEventListener("DOMContentLoaded", () => {
  for (const input of document.querySelectorAll("input[data-filter]")) {
    const table = document.querySelector(input.dataset.filter);
    if (!table) continue;
    const count = document.getElementById(input.dataset.count);
    input.addEventListener("input", () => {
      const wanted = plain(input.value.trim());
      const head = table.tHead?.rows[0] ?? table.rows[0];
      const rows = [...table.rows].filter((row) => row !== head && row.querySelector("td"));
      for (const row of rows) row.hidden = !plain(row.textContent).includes(wanted);
      if (count) count.textContent = wanted && `${rows.filter((row) => !row.hidden).length}/${rows.length}`;
    });
  }
});
