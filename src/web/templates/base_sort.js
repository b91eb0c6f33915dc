// Tables sort by a click on a column's heading. Sizes, numbers and dates go by value, blanks last.
{
  const UNITS = ["B", "KB", "MB", "GB", "TB", "PB", "EB"];

  const keyOf = (text) => {
    const size = /^([\d.,]+)\s*([KMGTPE]?B)$/i.exec(text);
    if (size) return parseFloat(size[1].replaceAll(",", "")) * 1024 ** UNITS.indexOf(size[2].toUpperCase());
    const number = text.replace(/[\s,%]/g, "");
    if (/^-?\d+(\.\d+)?$/.test(number)) return parseFloat(number);
    const time = /^\d{4}-\d\d-\d\d/.test(text) ? Date.parse(text.replace(" ", "T")) : NaN;
    return isNaN(time) ? text.toLowerCase() : time;
  };

  const compare = (a, b) => {
    if (typeof a !== typeof b) return typeof a === "number" ? -1 : 1;
    return a < b ? -1 : a > b ? 1 : 0;
  };

  const sort = (rows, column, direction) => {
    const parent = rows[0].parentNode;
    const keyed = rows.map((row) => {
      const text = (row.cells[column]?.textContent ?? "").trim();
      return { row, blank: ["", "—", "-"].includes(text), key: keyOf(text) };
    });
    keyed.sort((a, b) => a.blank - b.blank || (a.blank ? 0 : direction * compare(a.key, b.key)));
    // Thousands of rows move at once while they are out of the page, but take seconds inside it.
    const table = parent.parentNode, next = parent.nextSibling;
    parent.remove();
    parent.append(...keyed.map(({ row }) => row));
    table.insertBefore(parent, next);
  };

  const wire = (table) => {
    const head = table.tHead?.rows[0] ?? table.rows[0];
    const body = () => [...table.rows].filter((row) => row !== head && row.querySelector("td"));
    if (!head?.querySelector("th") || head.cells.length < 2 || body().length < 2) return;

    let sorted = null, direction = 1;
    for (const cell of head.cells) {
      if (!cell.textContent.trim()) continue;
      const click = () => {
        direction = sorted === cell ? -direction : 1;
        sorted = cell;
        sort(body(), cell.cellIndex, direction);
        for (const other of head.cells) {
          other.classList.toggle("srt-a", other === cell && direction > 0);
          other.classList.toggle("srt-d", other === cell && direction < 0);
          other.removeAttribute("aria-sort");
        }
        cell.setAttribute("aria-sort", direction > 0 ? "ascending" : "descending");
      };
      cell.classList.add("srt-h");
      cell.tabIndex = 0;
      cell.addEventListener("click", click);
      cell.addEventListener("keydown", (event) => {
        if (event.key !== "Enter" && event.key !== " ") return;
        event.preventDefault();
        click();
      });
    }
  };

  document.addEventListener("DOMContentLoaded", () => {
    document.querySelectorAll("table:not([role=presentation]):not([data-nosort])").forEach(wire);
  });
}
