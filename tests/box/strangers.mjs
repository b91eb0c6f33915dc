// Friends and strangers on the network of a box, and the list that tells them apart.
import { run, status, url } from "./box.mjs";

export const friend = "10.77.0.1", stranger = "10.77.0.3";
// Who gets an answer from the panel: a friend and a stranger of each family.
export const guests = async () => {
  const answers = [friend, stranger, "fd77::1", "fd77::3"].map(async (from) => {
    const there = from.includes(":") ? "https://[fd77::2]:8443" : url;
    return (await status(`${there}/healthz`, from)) === "200" ? from : "";
  });
  return (await Promise.all(answers)).filter(Boolean).join(" ");
};
export const everybody = "10.77.0.1 10.77.0.3 fd77::1 fd77::3", friends = "10.77.0.1 fd77::1";
export const strangersArrive = () => {
  run("ip", "addr", "add", `${stranger}/24`, "dev", "ve-box");
  run("ip", "addr", "add", "fd77::3/64", "dev", "ve-box", "nodad");
};
strangersArrive();
// The page of a new list leads back by itself, and would break off a slow way to another page.
export const confirmed = async (page) => {
  await page.waitForSelector("text=Firewall rules applied and confirmed.");
  await page.waitForSelector("[name=fw_enable]");
};
export const apply = async (page, list) => {
  await page.goto("/settings");
  await page.check("[name=fw_enable]");
  await page.fill("[name=allow]", list);
  await page.click("button:has-text('Apply firewall rules')");
};
