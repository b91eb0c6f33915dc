// Installs the service worker. A new version takes over at once, and the page reloads with it.
if ("serviceWorker" in navigator) {
  const workers = navigator.serviceWorker;
  const hadWorker = Boolean(workers.controller);
  let reloading = false;
  workers.addEventListener("controllerchange", () => {
    if (!hadWorker || reloading) return;
    reloading = true;
    location.reload();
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
