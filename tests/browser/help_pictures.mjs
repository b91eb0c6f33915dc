// Takes the pictures of the help book from a demonstration box. Everybody can fetch them, so all that
// they show is invented: names, addresses, even the size of the machine. scripts/help-pictures runs it.
import { execFileSync } from "node:child_process";
import { appendFileSync, mkdirSync, mkdtempSync, readFileSync, statSync, truncateSync, utimesSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { startPanel, user } from "./panel.mjs";

const target = fileURLToPath(new URL("../../static", import.meta.url));
const wanted = process.argv.slice(2);
const GB = 2 ** 30, HOUR = 3600, DAY = 24 * HOUR;
const now = Date.now() / 1000;

// --- The box --------------------------------------------------------------------------------------

const run = (line) => execFileSync("/bin/sh", ["-ec", line], { stdio: ["ignore", "ignore", "inherit"] });

// A host of another size: the panel reads its own from these files.
function inventHost() {
  const folder = mkdtempSync("/run/host-");
  const file = (name, text) => {
    writeFileSync(join(folder, name), text);
    return join(folder, name);
  };
  run(`mount --bind ${file("meminfo", "MemTotal: 16338208 kB\nMemAvailable: 11024816 kB\n")} /proc/meminfo`);
  const busy = [18, 7, 31, 12], started = Date.now();
  const times = () => {
    const ticks = 1e6 + Date.now() - started;
    file("stat", busy.map((share, i) => `cpu${i} ${Math.round((ticks * share) / 100)} 0 0 ${Math.round((ticks * (100 - share)) / 100)} 0\n`).join("")
         + "btime 1700000000\n");
  };
  times();
  run(`mount --bind ${join(folder, "stat")} /proc/stat`);
  setInterval(times, 20).unref();
  run("ln -sfn /usr/share/zoneinfo/Europe/Bucharest /etc/localtime; echo Europe/Bucharest >/etc/timezone");
  run(`ip link add eth0 type veth peer name eth1; ip addr add 192.0.2.10/24 dev eth0
       ip link set eth1 up; ip link set eth0 up; ip route add default via 192.0.2.1`);
  mkdirSync("/etc/network", { recursive: true });
  writeFileSync("/etc/network/interfaces", "auto eth0\niface eth0 inet static\n    address 192.0.2.10/24\n    gateway 192.0.2.1\n");
  writeFileSync("/etc/resolv.conf", "nameserver 192.0.2.1\n");
}

const customer = (name, quota, seen) => ({
  ...user(name), email: `office@${name}.example`, quota_gb: quota,
  ...(seen && { last_login: now - seen[0], last_ip: seen[1], last_device: seen[2] }),
});
const people = {
  admin: { ...user("admin", "admin"), email: "admin@backup.example", last_login: now - HOUR, last_ip: "198.51.100.24", last_device: "Firefox · Linux" },
  bakery: customer("bakery", 200, [5 * HOUR, "203.0.113.18", "Chrome · Windows"]),
  clinic: customer("clinic", 1000, [2 * DAY, "198.51.100.77", "Edge · Windows"]),
  harbour: customer("harbour", 500, [8 * DAY, "203.0.113.140", "Safari · macOS"]),
  studio: customer("studio", 2000, [3 * HOUR, "192.0.2.201", "Safari · iOS"]),
  vineyard: customer("vineyard", 100),
};

// Account, its home, and how many files of which size lie there.
const accounts = [
  ["bakery-till", "bakery/till", 214, 0.31], ["bakery-office", "bakery/office", 96, 0.62],
  ["clinic-server", "clinic/server", 388, 1.4], ["clinic-images", "clinic/images", 1240, 0.2],
  ["harbour-nas", "harbour/nas", 157, 1.1], ["studio-edit", "studio/edit", 104, 12.5],
];

// Sparse: the disk holds nothing of it.
function store(folder, name, gigabytes, age) {
  mkdirSync(folder, { recursive: true });
  const path = join(folder, name);
  writeFileSync(path, "");
  truncateSync(path, Math.round(gigabytes * GB));
  utimesSync(path, now - age, now - age);
}

function fill({ data, storage }) {
  run(`mount -t tmpfs -o size=8T,mode=755 storage ${storage}`);
  accounts.forEach(([name, home, files, size], i) => {
    for (let n = 0; n < files; n++) store(join(storage, home, "2026"), `backup-${String(n).padStart(4, "0")}.tar.gz`, size * (0.7 + (n % 7) / 10), n * DAY);
    appendFileSync("/etc/passwd", `${name}:x:${20000 + i}:20000::${storage}/${home}:/usr/sbin/nologin\n`);
    appendFileSync("/etc/vsftpd.userlist", name + "\n");
  });
  mkdirSync(join(storage, "vineyard"));
  const office = join(storage, "bakery/office");
  for (const [name, size, age] of [["accounts-2026.xlsx", 0.002, 4 * HOUR], ["Christmas recipes.pdf", 0.0046, 3 * DAY],
                                   ["opening-night.mp4", 1.24, 20 * DAY], ["price list.docx", 0.0003, 26 * HOUR],
                                   ["shop-window.jpg", 0.0031, 9 * DAY], ["till-database.sql.gz", 0.41, 7 * HOUR]])
    store(office, name, size, age);
  for (const folder of ["Contracts", "Photos", "Photos from guests"]) store(join(office, folder), "readme.txt", 0.000001, DAY);

  const devices = ["Chrome · Windows", "Chrome · Windows", "Firefox · Linux", "Safari · iOS", "Chrome · Android", "Edge · Windows", "Safari · macOS"];
  const names = ["bakery", "studio", "admin", "clinic", "studio", "bakery", "harbour"];
  const sign_ins = [];
  for (let day = 20; day >= 0; day--)
    for (let i = 0; i < [5, 3, 7, 4, 6, 2, 1][day % 7]; i++) {
      const who = (day * 3 + i) % 7;
      sign_ins.push({ ts: now - day * DAY - (i + 1) * 1700, user: names[who], ip: `203.0.113.${18 + who * 9}`, device: devices[(who + day) % 7], ua: "", kind: "login" });
    }
  writeFileSync(join(data, "login_log.json"), JSON.stringify(sign_ins));

  mkdirSync(join(data, "logs"));
  const yesterday = new Date((now - DAY) * 1000).toISOString().slice(0, 10);
  writeFileSync(join(data, "logs/app.log"), [
    "18:02:11,480 zarnstorage INFO cast mint user=bakery ip=203.0.113.18 file=opening-night.mp4 pos=0",
    "18:47:35,022 zarnstorage INFO cast stop user=bakery ip=203.0.113.18 file=opening-night.mp4 at=0:45:12 (by user)",
    "20:15:40,771 zarnstorage INFO login FAIL user='clinik' ip=198.51.100.77",
    "21:30:04,316 zarnstorage INFO move user=studio dest='edit/finished' moved=14 failed=0 repointed=0",
    "22:00:01,905 zarnstorage INFO delete-selected user=harbour deleted=6 failed=0",
  ].map((line) => `${yesterday} ${line}\n`).join(""));
}

const settings = {
  web_users: people, upload_links_enabled: true, scheduler_enabled: true, public_url: "https://backup.example:8443",
  repairs_done: ["2.43-vault-quota-notice", "2.43-tenant-groups", "2.26-web-folder-owners"],
  smtp: { host: "mail.backup.example", port: 587, security: "starttls", user: "panel", from: "panel@backup.example" },
};

// --- The pictures ---------------------------------------------------------------------------------

// The logo and the name, before a large Z that the page cuts off.
const logo = readFileSync(join(target, "logo.svg"), "utf8");
const banner = `<style>
  @font-face{font-family:Poppins;src:url(/static/fonts/Poppins-Bold.ttf)}
  body{margin:0;width:1024px;height:378px;overflow:hidden;position:relative;background:#1F2937}
  svg{position:absolute;left:84px;top:94px;width:190px}
  .mark{left:690px;top:-118px;width:620px;opacity:.07}
  b{position:absolute;left:314px;top:136px;font:76px/1.4 Poppins;letter-spacing:-.02em;color:#fff} i{font-style:normal;color:#43B02A}
</style>${logo.replace(/<rect.*?>/, "").replace("<svg", "<svg class=mark")}${logo}<b>Zarn<i>Storage</i></b>`;

async function sendAsGuest(panel, link) {
  const guest = await panel.open(new URL(link).pathname, { extraHTTPHeaders: { "X-Forwarded-For": "198.51.100.131" } });
  await guest.setInputFiles("#zone input", ["IMG_2041.jpg", "IMG_2042.jpg", "The cake.jpg"].map((name, i) =>
    ({ name, mimeType: "image/jpeg", buffer: Buffer.alloc(2_400_000 + i * 310_000) })));
  await guest.locator("#files > :nth-child(3).done").waitFor();
}

async function pictures(panel) {
  const from = (ip) => ({ extraHTTPHeaders: { "X-Forwarded-For": ip } });
  const admin = await panel.open("/", { user: "admin", ...from("198.51.100.24") });
  const baker = await panel.open("/", { user: "bakery", ...from("203.0.113.18") });
  return {
    async banner() {
      const page = await panel.open("/healthz", { width: 1024, height: 378 });
      await page.setContent(banner);
      await page.evaluate(() => document.fonts.ready);
      return page;
    },
    login: () => panel.open("/login", { height: 625 }),
    dashboard: () => visit(admin, "/", 700),
    files: () => visit(baker, "/browse/office", 750),
    async uploads() {
      await baker.goto("/uploads");
      for (const [folder, label, max_files] of [["Photos from guests", "Photos of the summer party", 50], ["Contracts", "Signed lease", 2]]) {
        await baker.click("#make");
        await baker.selectOption("#uldir", { label: `- - ${folder}` });
        await baker.fill("#ullabel", label);
        await baker.fill("#ulfiles", String(max_files));
        await baker.click("#uplinkbox button:text('Create link')");
        await baker.locator("#uplinkbox .made").waitFor();
        await baker.reload();
      }
      const guest = await panel.open(new URL(await baker.locator(".link input[readonly]").last().inputValue()).pathname, from("198.51.100.131"));
      await guest.setInputFiles("#zone input", files(["IMG_2041.jpg", "IMG_2042.jpg", "The cake.jpg"]));
      await guest.locator("#files > :nth-child(3).done").waitFor();
      return visit(baker, "/uploads");
    },
    async vault() {
      await baker.goto("/vault");
      for (const field of ["pass", "pass2"]) await baker.fill(`[name=${field}]`, "a long phrase for the picture");
      await baker.click("form[action$=create] button:not([type])");
      await baker.locator(".none").waitFor();
      const stored = baker.waitForNavigation();
      await baker.locator("#drop input").first().setInputFiles(files(["family recipe.docx", "passport.pdf", "tax return 2025.pdf", "will.pdf"]));
      await stored;
      return visit(baker, "/vault");
    },
    async passwords() {
      const access = { username: "bakery", password: "a password for the picture" };
      await baker.goto("/passwords");
      await baker.fill("[name=pw]", access.password);
      await baker.click("text=Create access");
      await baker.locator("text=Enable 2FA").waitFor();
      for (const [label, ip] of [["Office PC", "203.0.113.18"], ["Laptop at home", "198.51.100.61"]])
        await fetch(`${panel.url}/api/pw/enroll`, {
          method: "POST", headers: { "Content-Type": "application/json", "X-Forwarded-For": ip }, body: JSON.stringify({ ...access, label }),
        });
      await baker.setExtraHTTPHeaders({ "X-Forwarded-Proto": "https", "X-Forwarded-Host": "backup.example:8443" });
      await visit(baker, "/passwords", 600);
      await baker.setExtraHTTPHeaders({});
      return baker;
    },
    tenants: () => visit(admin, "/tenants"),
    tenant_edit: () => visit(admin, "/tenants/edit/bakery"),
    async reports() {
      await visit(admin, "/reports");
      await admin.evaluate(() => {  // the kernel tells the load to nobody but by a call
        const line = [...document.querySelectorAll(".sysgrid p")].find((line) => line.textContent.includes("Load average"));
        line.lastElementChild.textContent = "0.62, 0.48, 0.41";
        Object.assign(line.nextElementSibling.firstElementChild.style, { width: "15.5%", background: "#2f9d5f" });
      });
      return admin;
    },
    logs: () => visit(admin, "/logs"),
    settings: () => visit(admin, "/settings", 850),
  };
}

const files = (names) => names.map((name, i) => ({ name, mimeType: "", buffer: Buffer.alloc(2_400_000 / (i + 1)) }));

// Opens a page, in a window as high as its menu and as many whole cards as end above `most`.
async function visit(page, path, most = 1310) {
  await page.setViewportSize({ width: 1280, height: 500 });
  await page.goto(path);
  const height = await page.evaluate((most) => {
    for (const closed of document.querySelectorAll(".link details")) closed.open = true;
    // The files are hollow: the disk has more room than their sizes leave.
    const texts = document.createTreeWalker(document.querySelector("main"), NodeFilter.SHOW_TEXT);
    while (texts.nextNode()) {
      const text = texts.currentNode;
      if (text.data.includes("8.0 TB") && !text.parentNode.parentNode.textContent.includes("Total")) text.data = text.data.replace("8.0", "5.7");
    }
    const ends = [...document.querySelectorAll("main > *")].map((card) => card.getBoundingClientRect().bottom + 20);
    return Math.ceil(Math.max(document.getElementById("sb").scrollHeight, ...ends.filter((end) => end < most)));
  }, most);
  await page.setViewportSize({ width: 1280, height });
  return page;
}

// With 256 colours a picture takes a third of the room, here and in the book.
async function keep(page, name) {
  const file = join(target, name === "banner" ? "report-banner.png" : `help/${name}.png`);
  const input = await page.screenshot({ animations: "disabled" });
  writeFileSync(file, execFileSync("pngquant", ["--speed=1", "--nofs", "--strip", "256", "-"], { input, maxBuffer: 2 ** 24 }));
  console.log(`${file}: ${Math.round(statSync(file).size / 1000)} kB`);
}

inventHost();
const panel = await startPanel(settings, { fill });
try {
  for (const [name, take] of Object.entries(await pictures(panel)))
    if (!wanted.length || wanted.includes(name)) await keep(await take(), name);
  if (panel.complaints.length) throw new Error(panel.complaints.join("\n"));
} finally {
  run(`umount -l ${panel.storage}`);
  await panel.stop();
}
