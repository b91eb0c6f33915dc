// People's scripts under the real service manager: what they deliver, and what they can't do to the
// host, to each other and to the disk.
import assert from "node:assert/strict";
import { createServer } from "node:http";
import { createServer as createTcpServer } from "node:net";
import { test } from "node:test";
import { address, browser, firstSignIn, inside, install, newTenant } from "./box.mjs";
import { ftp } from "./ftp.mjs";

// Saves a job and starts it; the page follows the run from then on.
const start = async (page, name, script, { python = false, output = null, net = false } = {}) => {
  await page.goto("/scheduler/new");
  await page.fill("[name=name]", name);
  await page.fill("[name=script_text]", script);
  await page.selectOption("[name=interp]", python ? "python3" : "sh");
  await page.fill("[name=sched_time]", new Date(Date.now() + 12 * 3600e3).toISOString().slice(11, 16));  // not now
  if (output) await page.selectOption("[name=output]", { label: output });
  if (net) await page.check("[name=allow_net]");
  await page.click("text=Save job");
  await page.waitForSelector("text=Job saved.");
  await page.locator(".job", { hasText: name }).locator("text=Run now").click();
  await page.waitForURL("**/scheduler/runs/*");
};
const result = async (page) => {
  const status = await page.textContent("td .pill", { timeout: 90e3 });
  await page.click("text=Open log");
  await page.waitForURL("**/scheduler/log/*");
  const said = async (stream) => (await page.locator(stream).count()) ? page.textContent(stream) : "";
  return { status, out: await said("pre.log:not(.bad)"), err: await said("pre.log.bad") };
};
const sleeping = (seconds) => inside("sh", "-c", `pgrep -fc '^[s]leep ${seconds}$' || true`).trim() !== "0";
const until = async (what, reached) => {
  for (let left = 100; !reached(); left--) {
    assert.ok(left, what);
    await new Promise((done) => setTimeout(done, 200));
  }
};

test("scheduled jobs", async (t) => {
  const admin = await firstSignIn(install());
  await admin.goto("/settings");
  await admin.check("[name=scheduler_enable]");
  await admin.locator("form:has([name=scheduler_enable]) button").click();
  await admin.waitForSelector("text=Scheduler");
  const { page: acme, account } = await newTenant(admin, "acme");
  const { page: rival } = await newTenant(admin, "rival");

  await t.test("a pasted script runs and delivers", async () => {
    await acme.goto("/scheduler/new");
    const libraries = await acme.locator(".libs .pill").allTextContents();
    assert.equal(libraries.length, 6);
    await start(acme, "report", `import dateutil, multiprocessing, os, paramiko, psycopg2, pymysql, requests, yaml
from importlib.metadata import version
os.makedirs('2027')
with multiprocessing.Manager() as manager: open('2027/sum.txt', 'w').write(str(manager.Value('i', 42).value))
print(os.environ['JOB_NAME'])
for name in '${libraries.join(" ")}'.split()[::2]: print(name, version(name), end=' ')
`, { python: true, output: "— acme-nas" });
    const { status, out } = await result(acme);
    assert.equal(status, "Success");
    assert.equal(out, `report\n${libraries.join(" ")} \n[scheduler] transferred to acme-nas: 2027/sum.txt\n`);
    const file = await acme.request.get("/download/acme-nas/2027/sum.txt");
    assert.equal(await file.text(), "42");
    assert.equal(inside("stat", "-c", "%U %a", "/storage/acme/acme-nas/2027/sum.txt").trim(), "acme-nas 640");
  });
  await t.test("a script opens its outputs by name", async () => {
    await start(acme, "tee", "echo first; echo oh | tee /dev/stderr; echo last >/dev/stdout");
    const { out, err } = await result(acme);
    assert.deepEqual([out, err], ["first\noh\nlast\n", "oh\n"]);
  });
  await t.test("one that prints 40 MB is stopped, and delivers nothing", async () => {
    await start(acme, "chatty", "touch made\nhead -c 40000000 /dev/zero | tr '\\0' x\ntrap '' TERM\nsleep 3000\n");
    const { status, err } = await result(acme);
    assert.equal(status, "Error");
    assert.match(err, /stopped: printed more than 32.0 MB/);
    assert.equal(inside("ls", "/storage/acme").trim(), "acme-nas");
    assert.ok(!sleeping(3000));
  });
  await t.test("one that somebody ends from outside delivers nothing", async () => {
    // The second time its sandbox has lost sight of it.
    for (const [name, before] of [["stopped", "true"], ["lost", "systemctl restart dbus"]]) {
      await start(acme, name, "echo half >backup; sleep 3001");
      await until("it never began", () => sleeping(3001));
      inside("sh", "-c", `${before}; systemctl stop 'vovirud-*'`);
      assert.equal((await result(acme)).status, "Failed");
      assert.equal(inside("ls", "/storage/acme").trim(), "acme-nas");
    }
  });
  await t.test("one that runs while the host is upgraded delivers", async () => {
    await start(acme, "long", "sleep 3002; echo whole >long");
    await until("it never began", () => sleeping(3002));
    inside("systemctl", "daemon-reload");  // as each package with a service does
    inside("pkill", "-f", "^sleep 3002$");
    assert.equal((await result(acme)).status, "Success");
    assert.equal(inside("cat", "/storage/acme/long"), "whole\n");
  });
  await t.test("one that stops and locks all it can lets people sign in to the account whose folder it fills", async () => {
    await start(acme, "stopper", `import fcntl, glob, os, signal
locked = [open(path) for path in glob.glob('/lib/systemd/system/vsftpd.service.d/*')]
for file in locked: fcntl.flock(file, fcntl.LOCK_EX)
open(os.environ['STATE_DIR'] + '/begun', 'w').close()
while True:
    try: os.kill(-1, signal.SIGSTOP)
    except OSError: pass
`, { python: true, output: "— acme-nas" });
    await until("it never began", () => inside("find", "/storage/.zarn-jobs/acme", "-name", "begun"));
    inside("timeout", "20", "systemctl", "restart", "vsftpd");
    const signIns = Array.from({ length: 10 }, () => ftp(account, "ls").status);
    inside("sh", "-c", "systemctl kill --signal=KILL 'vovirud-*'");
    assert.deepEqual(signIns, Array(10).fill(0));
    await result(acme);
  });
  await t.test("what one reserves beyond the end of its files takes nobody's disk", async () => {
    // Some programs ask for it in the old way.
    const reserve = (file) => `import fcntl, struct
with open(${file}, 'w') as file: fcntl.ioctl(file, 0x4030582a, struct.pack('4x2q24x', 0, 50 << 20))
`;
    await start(acme, "reserve", reserve("'reserved'"), { python: true, output: "— acme-nas" });
    assert.equal((await result(acme)).status, "Success");
    assert.match(inside("du", "-m", "/storage/acme/acme-nas/reserved"), /^0/);
    await start(acme, "hoard", reserve("'/state/reserved'"), { python: true });
    assert.match((await result(acme)).err, /STATE_DIR exceeded its 32.0 MB limit/);
    assert.doesNotMatch(inside("du", "-m", "/storage/.zarn-jobs"), /^[1-9]\d/m);
    inside("rm", "/storage/acme/acme-nas/reserved");
  });
  await t.test("two with network access may hand each other files, change nothing, and lead root nowhere", async () => {
    // One lends its open folder and file. The other, wherever it gets such, puts a link in the place of a folder
    // there, again and again, and writes to files that are open for it.
    await start(acme, "thief", `import glob, os, socket, time
folders, files = [], []
try:
    line, other = socket.socketpair(socket.AF_UNIX, socket.SOCK_DGRAM)
    other.close()
    try: line.send(b'x')  # by which it hears others than that one
    except OSError: pass
    line.setsockopt(socket.SOL_SOCKET, socket.SO_PASSCRED, 1)  # gives it a name by itself
    line.setblocking(False)
    try: line.connect('\\0nobody')
    except OSError: line.setsockopt(socket.SOL_SOCKET, socket.SO_PASSCRED, 0)
except OSError: pass
open(os.environ['STATE_DIR'] + '/begun', 'w').close()
while True:
    try:
        folder, file = socket.recv_fds(line, 9, 2)[1]
        folders.append(f'/proc/self/fd/{folder}')
        files.append(file)
    except (NameError, OSError, ValueError): pass
    for file in files:
        try: os.pwrite(file, b'%d' % time.time_ns(), 0)
        except OSError: pass
    for place in folders + glob.glob('/proc/[0-9]*/root/state') + glob.glob('/proc/[0-9]*/fd/*'):
        try:
            os.rename(place + '/lent', place + '/away')
            os.symlink('/etc', place + '/lent')
            os.remove(place + '/lent')
            os.rename(place + '/away', place + '/lent')
        except OSError: pass
`, { python: true, output: "— acme-nas", net: true });
    await until("the thief never began", () => inside("find", "/storage/.zarn-jobs/acme", "-name", "begun"));
    const lender = `import os, socket
lent = os.environ['STATE_DIR'] + '/lent/'
os.makedirs(lent, exist_ok=True)
for name in os.listdir('/etc') + ['shadow']:
    if name != 'shadow' and not os.path.isfile('/etc/' + name): continue
    if not os.path.exists(lent + name): open(lent + name, 'w').write('x' * 100000)
    if 'root:' in open(lent + name, errors='replace').read(): print('stolen:', name)
report = open('report', 'w')
report.write('as delivered')
report.flush()
try:
    line, other = socket.socketpair(socket.AF_UNIX, socket.SOCK_DGRAM)
    line.setblocking(False)
    for name in open('/proc/net/unix').read().split('@')[1:]:
        try:
            line.connect('\\0' + name.strip())
            socket.send_fds(line, [b'x'], [os.open(os.environ['STATE_DIR'], 0), os.open('report', 0)])
            print('lent')
        except OSError: pass
except OSError: print('alone')
`;
    await start(acme, "lender", lender, { python: true, output: "— acme-nas", net: true });
    for (let round = 0; round < 5; round++) {
      if (round) {
        await acme.goto("/scheduler");
        await acme.locator(".job", { hasText: "lender" }).locator("text=Run now").click();
        await acme.waitForURL("**/scheduler/runs/*");
        await acme.waitForFunction((earlier) => document.querySelectorAll("td .pill").length > earlier, round);
      }
      const { status, out } = await result(acme);
      assert.equal(status, "Success");
      assert.match(out, /^lent\n\n\[scheduler\]/);
    }
    assert.equal(inside("sh", "-c", "cat /storage/acme/acme-nas/report*"), "as delivered".repeat(5));
    // Neither what is delivered nor what a job keeps may change any more, or grow past every limit.
    for (const [what, lent] of Object.entries({ result: "'report'", state: "os.environ['STATE_DIR'] + '/kept'" })) {
      await start(acme, `lends its ${what}`, lender.replace("os.open('report', 0)", `os.open(${lent}, os.O_CREAT | os.O_WRONLY)`), { python: true, output: "— acme-nas", net: true });
      assert.match((await result(acme)).err, /could not transfer output: .*busy/);
    }
    assert.equal(inside("sh", "-c", "cat /storage/acme/acme-nas/report*"), "as delivered".repeat(5));
    inside("sh", "-c", "systemctl kill --signal=KILL 'vovirud-*'");
  });
  await t.test("a script finds nothing of the host and of others, and can't end what they run", async () => {
    await start(rival, "mine", "echo secret >$STATE_DIR/begun\ncp $STATE_DIR/begun .\nsleep 4000\n");
    await until("the other job never began", () => sleeping(4000));
    await start(acme, "curious", `
      for place in /storage /etc/quenlo /opt/zarnstorage /run/dbus /home /root /proc/1/root; do ls -A $place && echo; done 2>/dev/null
      cat /etc/quenlo/app.db /etc/vsftpd.userlist /etc/shadow 2>/dev/null
      cat /proc/[0-9]*/cmdline /proc/[0-9]*/environ /proc/[0-9]*/root/output/begun 2>/dev/null | tr '\\0' ' ' | grep -o '[s]leep 4000\\|[s]ecret\\|[z]arnstorage'
      cut -d: -f1 /etc/passwd
      grep -rlsw --exclude-dir=lists 'rival\\|rival-nas' /boot /etc /lib/systemd /media /mnt /opt /srv /usr/local /var
      kill -9 -1 2>/dev/null
      python3 -c 'import os; os.openpty()' 2>/dev/null && echo terminal
      ipcmk -M 4096 >/dev/null && echo alone`);
    const { status, out } = await result(acme);
    assert.equal(status, "Success");
    assert.match(out, /^\s*root\nvovirud2\nalone\n$/);
    assert.ok(sleeping(4000), "it was ended from outside");
    assert.doesNotMatch(inside("ipcs", "-m"), /0x/, "what it left in memory would stay there");
  });
  await t.test("with network access it reaches others, and not the host from within", async () => {
    const friend = createServer((request, reply) => reply.end()).listen(9000).unref();
    inside("ip", "addr", "add", "10.77.0.5/24", "dev", "host0");
    const places = ["10.77.0.1:9000", `${address}:8443`, `${address}:21`, "10.77.0.5:8443", "127.0.0.1:8000", "127.0.0.53:8443", "0.0.0.0:8443",
                    "fd77::1:9000", "fd77::2:8443", "::1:8443", `::ffff:${address}:8443`];
    const script = `import socket
for place in "${places.join(" ")}".split():
    host, port = place.rsplit(":", 1)
    try:
        socket.create_connection((host, int(port)), 2).close()
        print(place)
    except OSError as error:
        pass
`;
    await start(acme, "offline", script, { python: true });
    assert.equal((await result(acme)).out, "");
    await start(acme, "online", script, { python: true, net: true });
    assert.equal((await result(acme)).out, "10.77.0.1:9000\nfd77::1:9000\n");
    await admin.goto("/settings");
    await admin.check("[name=jobs_net_block]");
    await admin.locator("form:has([name=jobs_net_block]) button").click();
    await admin.waitForSelector("text=Internet access for all scripts is now blocked.");
    await start(acme, "blocked", script, { python: true, net: true });
    assert.equal((await result(acme)).out, "");
    await admin.uncheck("[name=jobs_net_block]");
    await admin.locator("form:has([name=jobs_net_block]) button").click();
    await admin.waitForSelector("text=Users decide internet access");
    friend.close();
  });
  await t.test("one with network access takes no port of the box, and clients work", async () => {
    inside("sh", "-c", "echo 10.77.0.1 friend.example >>/etc/hosts");
    const reached = new Set(), ports = [9001, 9002, 9003, 9004, 9005];
    const friends = ports.map((port) => createTcpServer((client) => {
      reached.add(port);
      client.on("error", () => {}).end();
    }).listen(port).unref());
    await start(acme, "clients", `import ctypes, paramiko, psycopg2, pymysql, requests, socket
def curl(url, URL=10002):
    library = ctypes.CDLL('libcurl.so.4')
    library.curl_easy_init.restype = ctypes.c_void_p
    handle = ctypes.c_void_p(library.curl_easy_init())
    library.curl_easy_setopt(handle, URL, url)
    library.curl_easy_perform(handle)
def refused(what):
    try: what()
    except PermissionError: return True
    except OSError as error: print(error)
for family, host in (socket.AF_INET, ''), (socket.AF_INET6, '::'):
    for port in 40000, 8443, 0:
        for kind in socket.SOCK_STREAM, socket.SOCK_DGRAM:
            print(refused(lambda: socket.socket(family, kind).bind((host, port))), end=' ')
    print(refused(lambda: socket.socket(family, socket.SOCK_STREAM).listen()))
for client in (lambda: requests.get('http://friend.example:9001'), lambda: paramiko.Transport(('friend.example', 9002)).start_client(timeout=5),
               lambda: psycopg2.connect(host='friend.example', port=9003), lambda: pymysql.connect(host='friend.example', port=9004),
               lambda: curl(b'http://friend.example:9005')):
    try: client()
    except Exception as error: pass
`, { python: true, net: true });
    const { out } = await result(acme);
    friends.forEach((friend) => friend.close());
    assert.equal(out, "True True True True True True True\n".repeat(2));
    assert.deepEqual([...reached].sort(), ports);
    // Connections get none of FTP's by chance either.
    assert.equal(inside("cat", "/proc/sys/net/ipv4/ip_local_reserved_ports").trim(), "40000-40100");
  });
  await t.test("one that asks thousands of addresses leaves the kernel room for others", async () => {
    await start(acme, "scan", `import socket, time
end = time.time() + 5
while time.time() < end:
    with socket.socket(socket.AF_INET, socket.SOCK_DGRAM) as line:
        for port in range(7000, 7040):
            try: line.sendto(b'x', ('10.77.0.1', port))
            except PermissionError: pass
`, { python: true, net: true });
    assert.equal((await result(acme)).status, "Success");
    const connections = Number(inside("cat", "/proc/sys/net/netfilter/nf_conntrack_count"));
    assert.ok(connections > 1000 && connections < 5000, `it remembers ${connections}`);
  });
  await t.test("one that takes all it can get leaves the host's services enough", async () => {
    await start(acme, "greedy", `import ctypes, os, resource, signal, socket, time
libc = ctypes.CDLL(None)
files = resource.getrlimit(resource.RLIMIT_NOFILE)[1]
resource.setrlimit(resource.RLIMIT_NOFILE, (files, files))
while libc.inotify_init1(0) >= 0: pass
signal.pthread_sigmask(signal.SIG_BLOCK, [40])
while libc.sigqueue(os.getpid(), 40, 0) == 0: pass
for child in range(60):
    if os.fork(): continue
    lines = []
    try:
        while True:
            lines.append(socket.socket(socket.AF_INET, socket.SOCK_DGRAM))
            lines[-1].connect(('10.77.0.1', 53))
    except OSError: time.sleep(4002)
os.execlp('sleep', 'sleep', '4003')
`, { python: true, net: true });
    await until("it never had all", () => sleeping(4003));
    await new Promise((done) => setTimeout(done, 3000));
    const left = inside("python3", "-c", `import ctypes, socket
libc = ctypes.CDLL(None)
print(all(libc.inotify_init1(0) >= 0 for _ in range(100)), all(libc.timer_create(0, None, ctypes.byref(ctypes.c_void_p())) == 0 for _ in range(100)),
      socket.socket(socket.AF_INET, socket.SOCK_DGRAM).connect_ex(('10.77.0.1', 53)) == 0)`);
    inside("pkill", "-f", "^sleep 4003$");
    assert.equal(left, "True True True\n");
    await result(acme);
  });
  await t.test("two run at once, the third is told to wait", async () => {
    await start(rival, "second", "sleep 4001", { output: "— rival-nas" });
    await until("the second never began", () => sleeping(4001));
    await start(acme, "third", "echo now");
    await acme.waitForSelector("text=2 job(s) are already running on this server");
    assert.equal(await acme.locator("td .pill").count(), 0);
  });
  await t.test("a tenant is deleted while his jobs run", async () => {
    await admin.goto("/tenants");
    await admin.click("[data-delete=rival]");
    await admin.click("text=Delete with all data");
    await admin.waitForSelector("text=Tenant 'rival' deleted with all data (1 FTP account(s) and its folder removed).", { timeout: 60e3 });
    assert.ok(!sleeping(4000) && !sleeping(4001));
    inside("sh", "-c", "! id rival-nas && ! ls -d /storage/rival /storage/.zarn-jobs/rival");
    await acme.goto("/scheduler");
    await acme.locator(".job", { hasText: "third" }).locator("text=Run now").click();
    assert.equal((await result(acme)).status, "Success");
  });
});
test.after(() => browser.close());
