// Installs the service worker. A new version takes over at once, and the page reloads with it as soon
// as nobody loses anything by that.
if ("serviceWorker" in navigator) {
  const workers = navigator.serviceWorker;
  const hadWorker = Boolean(workers.controller);
  let reloading = false;
  workers.addEventListener("controllerchange", () => {
    if (!hadWorker || reloading) return;
    reloading = true;
    const reload = () => {
      if (isAtWork() || document.querySelector("#progress:not([hidden])")) return setTimeout(reload, 1000);
      location.reload();
    };
    reload();
  });

  window.addEventListener("load", async () => {
    try {
      const registration = await workers.register("/sw.js");
      const update = () => registration.update().catch(() => {});
      const takeOver = () => registration.waiting?.postMessage({ type: "SKIP_WAITING" });
      registration.addEventListener("updatefound", () => {
        const worker = registration.installing;
        worker?.addEventListener("statechange", () => {
          if (worker.state === "installed" && workers.controller) takeOver();
        });
      });
      takeOver();
      update();
      setInterval(update, 60000);
      window.addEventListener("focus", update);
    } catch {
      // The pages work without it.
    }
  });
}
