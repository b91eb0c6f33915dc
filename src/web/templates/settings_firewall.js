// Typing errors in the firewall's list show before it is sent. The server checks again.
{
  const form = document.getElementById("fwform"), note = document.getElementById("fwbad");
  const fits = (entry) => {
    const [address, prefix] = entry.split("/");
    return /^(\d{1,3}(\.\d{1,3}){3}(\/\d{1,2})?|[0-9a-f:]+(\/\d{1,3})?)$/i.test(entry) &&
      !["0.0.0.0", "::"].includes(address) && (prefix === undefined || Number(prefix) > 0);
  };
  form.addEventListener("submit", (event) => {
    const entries = form.elements.allow.value.split(/[\s,]+/).filter(Boolean);
    const bad = entries.filter((entry) => !fits(entry));
    note.hidden = !form.elements.fw_enable.checked || (entries.length > 0 && bad.length === 0);
    if (note.hidden) return;
    note.textContent = {{ t("fw_badaddr")|tojson }}.replace("{bad}", () => bad.join(", ") || "(empty)");
    event.preventDefault();
  });
}
