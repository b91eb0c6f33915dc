// Every request to the panel that changes something carries the session's token: forms in a field,
// scripts in a header. It never goes to another site. Scripts also say that they are none who read pages:
// a refusal reaches them as JSON. Stands in the head: people are quicker than a long page on a slow line.
{
  const HEADER = "X-CSRF-Token", ENDED = "X-Signed-Out", SCRIPT = ["X-Requested-With", "XMLHttpRequest"];
  const token = document.querySelector("meta[name=csrf-token]")?.content;

  const needsToken = (method, target) => {
    if (["GET", "HEAD"].includes(method.toUpperCase())) return false;
    const url = typeof target === "string" ? target : target instanceof Request ? target.url : "";
    if (!url.startsWith("/") && !url.startsWith(location.origin)) return false;
    // "/\other.example" and "https://this.example.other.example" begin like ours.
    try {
      return new URL(url, location.href).origin === location.origin;
    } catch {
      return false;
    }
  };

  // A script's request that was refused for want of a sign-in, or led there.
  const notice = (url, refused) => {
    if (!url.startsWith(location.origin)) return;
    if (refused() || new URL(url).pathname === {{ url_for("login")|tojson }}) window.signedOut?.();
  };

  if (token) {
    document.addEventListener("DOMContentLoaded", () => {
      for (const form of document.querySelectorAll("form[method=post i]")) {
        if (form.querySelector("[name=_csrf]")) continue;
        const field = document.createElement("input");
        Object.assign(field, { type: "hidden", name: "_csrf", value: token });
        form.append(field);
      }
    });

    document.addEventListener("formdata", ({ target, formData }) => {  // sent before that
      if (target.method === "post" && !formData.has("_csrf") && needsToken("POST", target.action)) formData.set("_csrf", token);
    });

    const fetch = window.fetch;
    window.fetch = async (target, options) => {
      if (needsToken(options?.method ?? target?.method ?? "GET", target)) {
        const headers = new Headers(options?.headers ?? target.headers);
        if (!headers.has(HEADER)) headers.set(HEADER, token);
        headers.set(...SCRIPT);
        options = { ...options, headers };
      }
      const reply = await fetch(target, options);
      notice(reply.url, () => reply.headers.has(ENDED));
      return reply;
    };

    const { open, send } = XMLHttpRequest.prototype;
    const marked = new WeakSet();
    XMLHttpRequest.prototype.open = function (method, target, ...rest) {
      marked[needsToken(method, target) ? "add" : "delete"](this);
      return open.call(this, method, target, ...rest);
    };
    XMLHttpRequest.prototype.send = function (body) {
      try {
        if (marked.has(this)) for (const header of [[HEADER, token], SCRIPT]) this.setRequestHeader(...header);
      } catch {
        // Not open: send() itself tells the caller.
      }
      this.addEventListener("load", () => notice(this.responseURL, () => this.getResponseHeader(ENDED)), { once: true });
      return send.call(this, body);
    };
  }
}
