// What the home page asks before it changes accounts and folders.
const each = (selector, ask) => {
  for (const form of document.querySelectorAll(selector))
    form.addEventListener("submit", (event) => { if (!ask(form)) event.preventDefault(); });
};

each(".resetpw", (form) => {
  const name = form.elements.username.value;
  const password = prompt(`${ {{ t("prompt_new_pw_a")|tojson }} } ${name} ${ {{ t("prompt_new_pw_b")|tojson }} }`, genpw(12));
  form.elements.password.value = password || "";
  return Boolean(password);
});

each(".deluser", (form) => {
  const name = form.elements.username.value;
  if (!confirm(`${ {{ t("confirm_del_ftp_a")|tojson }} } ${name}${ {{ t("confirm_del_ftp_b")|tojson }} }`)) return false;
  form.elements.purge.value = confirm({{ t("confirm_purge_ftp")|tojson }}) ? "1" : "0";
  return true;
});

each(".delfolder", (form) =>
  confirm(`${ {{ t("confirm_del_folder_a")|tojson }} } '${form.dataset.name}' ${ {{ t("confirm_del_folder_b")|tojson }} }`));
