// genpw(12) is a random password with a letter of each kind and none that looks like another;
// fillpw("id") puts one into a field and shows it, with a button that copies it: once the form is sent,
// nobody can see it any more. showpw(field, secret) does that with a secret made elsewhere.
{
  const KINDS = ["abcdefghijkmnopqrstuvwxyz", "ABCDEFGHJKLMNPQRSTUVWXYZ", "23456789", "!@#$%^&*-_=+"];

  window.genpw = (length = 12) => {
    const random = crypto.getRandomValues(new Uint32Array(length));
    const letters = Array.from(random, (number, i) => {
      const from = KINDS[i] ?? KINDS.join("");
      return from[number % from.length];
    });
    for (let i = length - 1; i > 0; i--) {
      const other = random[i] % (i + 1);
      [letters[i], letters[other]] = [letters[other], letters[i]];
    }
    return letters.join("");
  };

  window.copyField = async (field) => {
    field.select();
    try {
      await navigator.clipboard.writeText(field.value);
    } catch {  // only there behind TLS
      document.execCommand("copy");
    }
  };

  const addCopy = (field) => {
    const button = document.createElement("button");
    Object.assign(button, { type: "button", className: "btn-s", textContent: {{ t("ul_copy")|tojson }} });
    button.addEventListener("click", async () => {
      await copyField(field);
      button.textContent = {{ t("ul_copied")|tojson }};
    });
    field.parentElement.append(button);
    return button;
  };
  const copies = new Map();  // field: its button

  window.fillpw = (id, length = 12) => showpw(document.getElementById(id), genpw(length));
  window.showpw = (field, secret) => {
    field.value = secret;
    field.type = "text";
    field.dispatchEvent(new Event("input", { bubbles: true }));
    field.select();
    if (!copies.has(field)) copies.set(field, addCopy(field));
    copies.get(field).textContent = {{ t("ul_copy")|tojson }};
  };
}
