// One file on its way: its name, how far it has come, and in the end what became of it.
const addRow = (list, name) => {
  const row = document.createElement("div");
  row.className = "up";
  row.innerHTML = `<b></b><span class="dzpct"></span><i></i>`;
  row.firstChild.textContent = row.firstChild.title = name;
  showShare(row, 0);
  list.append(row);
  return row;
};
const showShare = (row, percent, text = `${percent}%`) => {
  row.querySelector("i").style.backgroundSize = `${percent}%`;
  row.querySelector(".dzpct").textContent = text;
};
// `state` is "done", "bad" or "off": nobody wants it any more.
const finish = (row, state, sign, why) => {
  row.classList.add(state);
  row.querySelector(".dzpct").textContent = sign;
  if (!why) return;
  row.title = why;
  row.append(Object.assign(document.createElement("small"), { textContent: why }));
};
