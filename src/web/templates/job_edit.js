// Shows the fields that belong to the chosen kind of script and of schedule. Those of other schedules
// aren't sent: the browser would refuse a wrong value that nobody sees.
{
  const form = document.querySelector("form[action$='/scheduler/save']");
  const show = (id, shown) => { document.getElementById(id).hidden = !shown; };
  let restored = false;
  const use = (name, used) => {
    show(`f_${name}`, used);
    form.elements[`sched_${name}`].disabled = restored && !used;
  };
  const update = () => {
    const file = form.elements.kind.value === "file";
    show("box_inline", !file);
    show("box_file", file);
    const type = form.elements.sched_type.value;  // "" for a cron expression
    use("dow", type === "weekly");
    use("dom", type === "monthly");
    use("date", type === "once");
  };
  form.addEventListener("change", update);
  // The browser's back button brings back what was typed: late, only into fields that aren't disabled,
  // and with the edition that it was typed into, since that too was set after the page had come.
  form.elements.shown.value = form.elements.shown.dataset.now;
  window.addEventListener("pageshow", () => {
    restored = true;
    update();
  });
  update();
}
