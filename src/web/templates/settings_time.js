(() => {
  const zones = {{ zones|tojson }}, current = {{ current|tojson }};
  const area = document.getElementById("tzarea"), city = document.getElementById("tzcity");
  const fill = () => {
    const { value: chosen } = city;
    city.replaceChildren(...(zones[area.value] ?? []).map((name) => {
      const zone = `${area.value}/${name}`;
      return new Option(name.replaceAll("_", " "), zone, zone === current, zone === current);
    }));
    for (const option of city.options) if (option.value === chosen) option.selected = true;
  };
  area.addEventListener("change", fill);
  fill();
  window.addEventListener("pageshow", fill);  // the browser may have kept another area

  // Saves a wait for what can't work; the server looks closer.
  const looksRight = (host) => {
    if (/^[\d.]+$/.test(host)) return /^\d+\.\d+\.\d+\.\d+$/.test(host) && host.split(".").every((part) => part <= 255);
    if (host.includes(":")) return /^[\da-f:]+$/i.test(host);
    return host.length <= 253 && host.split(".").every((label) => /^[a-z\d]([a-z\d-]{0,61}[a-z\d])?$/i.test(label));
  };
  document.getElementById("ntp").addEventListener("submit", (event) => {
    const hosts = ["ntp1", "ntp2", "ntp3"].map((name) => event.target.elements[name].value.trim()).filter(Boolean);
    const bad = hosts.filter((host) => !looksRight(host)), error = document.getElementById("ntperror");
    error.hidden = hosts.length > 0 && !bad.length;
    if (error.hidden) return;
    error.textContent = hosts.length ? {{ t("ntp_badfmt")|tojson }}.replace("{bad}", () => bad.join(", ")) : {{ t("ntp_none")|tojson }};
    event.preventDefault();
  });
})();
