// A passphrase of five groups of five characters, none of which looks like another.
document.getElementById("generate")?.addEventListener("click", ({ target }) => {
  const letters = "23456789abcdefghjkmnpqrstuvwxyzABCDEFGHJKLMNPQRSTUVWXYZ";
  const made = Array.from(crypto.getRandomValues(new Uint32Array(25)), (value) => letters[value % letters.length]);
  const { pass, pass2 } = target.closest("form").elements;
  pass2.value = made.join("").match(/.{5}/g).join("-");
  showpw(pass, pass2.value);
  document.getElementById("keepit").hidden = false;
});

// One form deletes them all: thousands of forms, or of buttons that name theirs, keep a browser busy.
document.getElementById("files")?.addEventListener("click", ({ target }) => {
  if (!target.matches(".btn-d")) return;
  const form = document.getElementById("delfile"), name = target.closest("tr").cells[0].textContent;
  form.dataset.confirm = {{ t("vault_del_confirm")|tojson }}.replace("{name}", () => name);
  form.action = target.value;
  form.requestSubmit();
});
