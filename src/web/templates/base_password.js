// genpw(12) is a random password with a letter of each kind and none that looks like another;
// fillpw("id") puts one into a field and shows it.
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

  window.fillpw = (id) => {
    const field = document.getElementById(id);
    field.value = genpw(12);
    field.type = "text";
    field.focus();
  };
}
