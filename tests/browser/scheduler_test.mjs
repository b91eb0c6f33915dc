// A tenant pastes a script, has it run, and finds what it made and said.
import assert from "node:assert/strict";
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { decline, panelTest, pictures, user } from "./panel.mjs";

panelTest("from a pasted script to its files", { scheduler_enabled: true, web_users: { acme: user("acme") } }, async (panel) => {
  mkdirSync(`${panel.storage}/acme/reports`, { recursive: true });
  const page = await panel.open("/scheduler", { user: "acme" });
  await panel.picture(page, "scheduler-none");
  assert.equal(await page.locator(".flash").count(), 0);
  await page.click("text=New job");
  await page.fill("[name=name]", "Nightly report");
  await page.fill("[name=script_text]", "\n\necho working\nuntil [ -e /etc/go ]; do sleep 0.1; done\necho done >result.txt\n");
  await page.selectOption("[name=interp]", "sh");
  await page.selectOption("[name=output]", { label: "— reports" });
  await page.check("[value=weekly]");
  await page.selectOption("[name=sched_dow]", "4");
  await panel.picture(page, "scheduler-edit");
  let asked = 0;
  page.on("dialog", (dialog) => {
    asked++;
    dialog.accept();
  });
  for (const times of [1, 2]) {
    await page.click("text=Back to scheduler");  // by mistake
    await page.waitForURL("**/scheduler");
    await page.goBack();
    assert.equal(asked, 1, `asked ${asked} times after leaving ${times} times: what the browser brings back isn't new`);
  }
  page.removeAllListeners("dialog");
  assert.match(await page.inputValue("[name=script_text]"), /echo working/);
  await page.click("text=Save job");
  await page.waitForSelector("text=Every Friday at 02:00");
  const stored = async () => {
    await page.waitForSelector("[name=script_text]");
    await page.waitForLoadState();
    return page.inputValue("[name=script_text]");
  };

  await page.click(".tools >> text=Edit");
  await page.check("[value=monthly]");  // what was typed for another schedule holds nothing up
  await page.fill("[name=sched_dom]", "45");
  await page.check("[value=daily]");
  const script = await stored();
  assert.ok(script.startsWith("\n\necho"), JSON.stringify(script));
  await page.click("text=Save job");
  await page.waitForSelector("text=Every day at 02:00");
  await page.click(".tools >> text=Edit");
  assert.equal(await stored(), script);

  // An old page overwrites nothing, not even when the back button brings it back.
  await page.fill("[name=script_text]", "echo old");
  await page.click("text=Back to scheduler");
  const tab = await page.context().newPage();
  await tab.goto("/scheduler");
  await tab.click(".tools >> text=Edit");
  await tab.check("[name=notify_fail]");
  await tab.click("text=Save job");
  await tab.waitForURL("**/scheduler");
  await page.goBack();
  assert.equal(await stored(), "echo old");
  await page.click("text=Save job");
  await page.locator(".flash.err").waitFor();  // it has changed meanwhile
  await stored();
  await page.fill("[name=script_text]", script);
  await page.click("text=Save job");
  await page.waitForURL("**/scheduler");

  await page.goto("/scheduler");
  // An hour on the page takes seconds, and a backup may run for as long.
  await page.addInitScript(() => {
    const later = window.setTimeout;
    window.setTimeout = (work, pause) => later(work, pause / 1000);
  });
  let looks = 0;
  page.on("request", (request) => { looks += request.url().includes("/scheduler/state/"); });
  await page.click("text=Run now");
  await page.waitForSelector("#running:not([hidden])");
  await panel.picture(page, "scheduler-running");
  for (let left = 600; looks < 310 && left; left--) await page.waitForTimeout(100);
  writeFileSync("/etc/go", "");
  await page.waitForSelector("td >> text=Success");  // by itself
  assert.equal(readFileSync(`${panel.storage}/acme/reports/result.txt`, "utf8"), "done\n");
  await panel.picture(page, "scheduler-runs");
  assert.equal(await page.getAttribute("a:text('Open output folder')", "href"), "/browse/reports");
  await page.click("text=Open log");
  await page.waitForSelector("text=transferred to reports: result.txt");
  await panel.picture(page, "scheduler-log");
  await page.goto("/scheduler");
  await panel.picture(page, "scheduler");
  await decline(page, ".tools >> text=Delete");
  page.on("dialog", (dialog) => dialog.accept());
  await page.click(".tools >> text=Delete");
  await page.waitForSelector("text=Job deleted.");

  const admin = await panel.open("/settings", { user: "admin" });
  await admin.fill("[name=job_timeout_s]", "60");
  await admin.click("#scheduler form:last-of-type button");
  await admin.waitForSelector("text=Sandbox limits saved.");
  await admin.locator("#scheduler").screenshot({ path: `${pictures}/scheduler-card.png` });
});
