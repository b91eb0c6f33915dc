// A container whose services get no view of the host of their own.
import { test } from "node:test";

process.env.ZARN_BOX_REFUSES = "unshare";
const { browser, healthy, inside, install } = await import("./box.mjs");

test("the panel is reached and the FTP service runs", () => {
  install();
  inside("systemctl", "is-active", "apache2", "vsftpd");
  return healthy();
});
test.after(() => browser.close());
