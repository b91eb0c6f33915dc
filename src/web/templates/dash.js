// What the home page asks before it changes accounts and folders.
for (const button of document.querySelectorAll("[data-reset]"))
  button.addEventListener("click", () => {
    const box = $("#pwbox"), name = button.dataset.reset;
    box.querySelector("h2").textContent = `${ {{ t("prompt_new_pw_a")|tojson }} } ${name}`;
    box.querySelector("[name=username]").value = name;
    box.querySelector("[name=shown]").value = button.dataset.shown;
    openBox(box);
    fillpw("resetpw");
  });

for (const form of document.querySelectorAll(".delfolder"))
  form.addEventListener("submit", (event) => {
    const question = `${ {{ t("confirm_del_folder_a")|tojson }} } '${form.dataset.name}' ${ {{ t("confirm_del_folder_b")|tojson }} }`;
    if (!confirm(question)) event.preventDefault();
  });
