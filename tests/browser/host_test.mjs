// The host's own cards and pages: the time zone is chosen in two steps, a fixed address asks for its
// confirmation and moves on to the new address.
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { mkdirSync, readlinkSync, writeFileSync } from "node:fs";
import { panelTest } from "./panel.mjs";

// Before there is a browser, which breaks off what it loads when the network changes. So does an IPv6
// address that arises later by itself.
for (const words of ["link add eth7 type veth peer name eth8", "link set eth7 addrgenmode none", "link set eth8 addrgenmode none",
                     "addr add 192.0.2.10/24 dev eth7", "link set eth8 up", "link set eth7 up", "route add default via 192.0.2.1"])
  execFileSync("ip", words.split(" "));

// The panel sets the time zone itself where the host's own tool doesn't.
const answers = "/dev/shm/host/answers";
mkdirSync(answers, { recursive: true });
writeFileSync(`${answers}/timedatectl`, "#!/bin/sh\n[ $1 != set-timezone ]\n", { mode: 0o755 });

panelTest("time, address and disks", {}, async (panel) => {
  mkdirSync("/etc/network", { recursive: true });
  writeFileSync("/etc/network/interfaces", "iface eth7 inet dhcp\n");
  const started = Date.now();
  const page = await panel.open("/settings", { user: "admin", serviceWorkers: "block" });
  console.log(`the settings came after ${Date.now() - started} ms, signing in included`);
  assert.equal(await page.inputValue("#tzcity"), await page.textContent("form:has(#tzcity) code"), "whoever saves it changes it");
  await page.selectOption("#tzarea", "America");
  await page.selectOption("#tzcity", "America/Argentina/Buenos_Aires");
  await page.click("text=Save timezone");
  await page.waitForSelector("text=Timezone updated to America/Argentina/Buenos_Aires.");
  assert.equal(await page.inputValue("#tzcity"), "America/Argentina/Buenos_Aires", "the next click would change it");
  await page.fill("#ntp1", "not a host");
  await page.click("text=Verify & save servers");
  await page.waitForSelector("text=Not a valid IP or domain: not a host");
  await panel.picture(page, "settings-host");

  await page.check("#network [value=static]");
  await page.fill("#address", "192.0.2.20/24");
  await page.fill("#gateway", "192.0.2.1");
  await page.clock.install();
  let answer = { ok: false, early: true, kept: false };
  await page.route("**/net/confirm*", (route) => route.fulfill({ json: answer }));
  const refused = page.waitForResponse("**/net/confirm*");
  await page.click("text=Apply network settings");
  await page.waitForSelector("text=Confirm the new network settings");
  await page.clock.runFor(8e3);
  await (await refused).finished();
  assert.equal(await page.textContent("#state"), "Confirming automatically…");
  await panel.picture(page, "net-confirm");
  await page.getByText("You reach this server via").waitFor();
  const link = await page.getAttribute("a:has-text('confirm from'), a.btn, a[href*='/net/confirm']", "href");
  const confirmed = await panel.open(new URL(link).pathname + new URL(link).search);
  await confirmed.waitForSelector("text=Network settings confirmed");
  await panel.picture(confirmed, "net-confirmed");
  await page.evaluate(() => {  // what the page says before it goes on
    const state = document.getElementById("state");
    new MutationObserver(() => { sessionStorage.said = state.textContent; }).observe(state, { childList: true });
  });
  answer = { ok: false, early: false, kept: true };  // over that link
  await page.clock.runFor(9e3);
  await page.waitForSelector("#network [value=static]");
  assert.equal(await page.evaluate(() => sessionStorage.said), "✓ Network settings confirmed");
  await page.goto("/disks");
  await page.waitForSelector("text=this looks like a test instance");
  await panel.picture(page, "disks");
}, { env: { ZARN_ANSWERS: answers } });
