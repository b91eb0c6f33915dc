// Shows the fields that belong to the chosen kind of script and of schedule. The others are sent too.
{
  const form = document.querySelector("form[action$='/scheduler/save']");
  const show = (id, shown) => { document.getElementById(id).hidden = !shown; };
  const update = () => {
    const file = form.elements.kind.value === "file";
    show("box_inline", !file);
    show("box_file", file);
    const type = form.elements.sched_type.value;  // "" for a cron expression
    show("f_dow", type === "weekly");
    show("f_dom", type === "monthly");
    show("f_date", type === "once");
  };
  form.addEventListener("change", update);
  window.addEventListener("pageshow", update);  // the browser's back button restores fields late
  update();
}
