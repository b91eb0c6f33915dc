import { createCipheriv, randomBytes, scryptSync } from "node:crypto";
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { startPanel, user } from "../browser/panel.mjs";

const FILES = 20000, names = Array.from({ length: FILES }, (_, i) => `Backup of the office ${i}.txt`);

// A vault with an index alone, which is all that its page reads: storing the files would take minutes.
const seal = (key, nonce, text, mark = "") => {
  const cipher = createCipheriv("aes-256-gcm", key, nonce).setAAD(Buffer.from(mark));
  return Buffer.concat([cipher.update(text), cipher.final(), cipher.getAuthTag()]);
};
const passphrase = "twelve characters", salt = randomBytes(16), nonce = randomBytes(12), fileKey = randomBytes(32);
const key = scryptSync(passphrase, salt, 32, { N: 32768, r: 8, p: 1, maxmem: 64 << 20 });
const vault = {
  salt: salt.toString("base64"),
  ver: Buffer.concat([nonce, seal(key, nonce, "vault opens")]).toString("base64"),
};
const index = Object.fromEntries(names.map((name, i) => [randomBytes(16).toString("hex"), { name, size: i * 77, ts: 1.7e9 }]));
const chunk = seal(fileKey, Buffer.alloc(12), JSON.stringify(index), "\x01\0\0\0\0"), length = Buffer.alloc(4);
length.writeUInt32BE(chunk.length);

const panel = await startPanel({ web_users: { alice: { ...user("alice"), vault } } }, {
  fill({ storage }) {
    for (const folder of ["alice/many", "alice.vault"]) mkdirSync(join(storage, folder), { recursive: true });
    for (const name of names) writeFileSync(join(storage, "alice/many", name), "");
    writeFileSync(join(storage, "alice.vault/.zarnvault.idx"),
                  Buffer.concat([Buffer.from("ZVLT2"), nonce, seal(key, nonce, fileKey), length, chunk]));
  },
});
try {
  const page = await panel.open("/vault", { user: "alice" });
  await page.fill("#pass", passphrase);
  await Promise.all([page.waitForNavigation(), page.press("#pass", "Enter")]);
  for (const [what, path, rows] of [["a vault", "/vault", "#files tbody tr"], ["a folder", "/browse/many", "tr[data-tok]"]]) {
    const times = [];
    for (let i = 0; i < 5; i++) {
      const started = Date.now();
      await page.goto(path, { waitUntil: "commit" });
      await page.waitForFunction((rows) => document.querySelector(rows)?.clientHeight, rows);
      times.push((Date.now() - started) / 1000);
      await page.waitForLoadState();
    }
    if (await page.locator(rows).count() !== FILES) throw new Error(`${path} doesn't show them all`);
    console.log(`${what} of 20,000 files until a browser shows it, seconds  ${times.sort((a, b) => a - b)[2].toFixed(2)}  <=2`);
  }
} finally {
  await panel.stop();
}
