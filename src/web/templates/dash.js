// The dialog that gives an account a new password.
for (const button of document.querySelectorAll("[data-reset]"))
  button.addEventListener("click", () => {
    const box = $("#pwbox"), name = button.dataset.reset;
    box.querySelector("h2").textContent = `${ {{ t("prompt_new_pw_a")|tojson }} } ${name}`;
    box.querySelector("[name=username]").value = name;
    box.querySelector("[name=shown]").value = button.dataset.shown;
    openBox(box);
    fillpw("resetpw");
  });
