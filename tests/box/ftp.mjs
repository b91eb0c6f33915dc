// Backup clients of a box, and what they store.
import assert from "node:assert/strict";
import { spawnSync } from "node:child_process";
import { mkdirSync, mkdtempSync, writeFileSync } from "node:fs";
import net from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { address, inside, newTenant } from "./box.mjs";

export const work = mkdtempSync(join(tmpdir(), "box-"));
mkdirSync(join(work, "backup/deep"), { recursive: true });
writeFileSync(join(work, "backup/deep/poză.txt"), "a picture");
writeFileSync(join(work, "backup/deep/.hidden"), "settings");
writeFileSync(join(work, "backup/deep/log.txt"), Buffer.alloc(3 << 20, "a line\n"));
writeFileSync(join(work, "backup/big"), Buffer.alloc(20 << 20, "zarn"));

// lftp speaks TLS when the server offers it; `tls` false insists on plain FTP.
export const ftp = (account, commands, tls = true) =>
  spawnSync("lftp", ["-u", account, "-e", `set ssl:verify-certificate no; set ftp:ssl-allow ${tls}; set net:max-retries 1; set net:timeout 10; ${commands}; exit`, `ftp://${address}`], { encoding: "utf8" });

export const begins = (upload) => inside("timeout", "30", "sh", "-c", `until [ -s /storage/acme/acme-nas/${upload} ]; do sleep 0.1; done`);

// A session in which one command follows another; each gives the reply's number.
export const ftpSession = async (account) => {
  const line = net.connect(21, address), replies = createInterface({ input: line })[Symbol.asyncIterator]();
  const reply = async () => {
    for (;;) {
      const { value = "" } = await replies.next();
      if (!/^\d+-/.test(value)) return value.slice(0, 3);
    }
  };
  const say = (command) => (line.write(`${command}\r\n`), reply());
  await reply();
  const [name, word] = account.split(",");
  await say(`USER ${name}`);
  assert.equal(await say(`PASS ${word}`), "230");
  return { say, end: () => line.destroy() };
};

export const allowPlainFtp = async (admin) => {
  await admin.goto("/settings");
  await admin.check("[name=allow_plain_ftp]");
  await admin.click("button:has-text('Save FTP encryption setting')");
  await admin.waitForSelector("text=Plaintext FTP is now allowed");
};

// Two tenants, each with an FTP account; the first has stored a backup.
export const withBackups = async (admin) => {
  const accounts = {}, tenants = {};
  for (const name of ["acme", "rival"])
    ({ page: tenants[name], account: accounts[name] } = await newTenant(admin, name));
  assert.equal(ftp(accounts.acme, `mirror -R ${work}/backup backup`).status, 0);
  return { accounts, tenants };
};
