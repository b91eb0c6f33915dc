// The field for a new folder's name shows while "new folder" is chosen.
(() => {
  const choice = document.getElementById("folder_select"), block = document.getElementById("new_folder_block");
  const show = () => { block.hidden = choice.value !== "__new__"; };
  choice.addEventListener("change", show);
  window.addEventListener("pageshow", show);  // the browser may have kept a choice
  show();
})();
