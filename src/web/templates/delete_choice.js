// <button data-delete="laptop"> opens the dialog that deletes it.
{
  const box = $("#delbox"), form = box.querySelector("form");
  for (const button of document.querySelectorAll("[data-delete]"))
    button.addEventListener("click", () => {
      const name = button.dataset.delete;
      box.querySelector("h2").textContent = `${form.dataset.before} ${name}${form.dataset.after}`;
      form.elements.username.value = name;
      form.elements.shown.value = button.dataset.shown;
      openBox(box);
    });
}
