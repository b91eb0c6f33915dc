"""A panel with tenants and a browser that signs in, for the comparisons beside this file."""
import http.client
import json
import os
import re
import subprocess
import tempfile
import time
from urllib.parse import urlencode


class Panel:
    """Runs until the end of a `with`; each tenant has a quota of 10 GB and the administrator's password."""

    def __init__(self, tenants):
        self.work = tempfile.TemporaryDirectory()
        self.data, self.storage = self.work.name + "/data", self.work.name + "/storage"
        self.password = subprocess.check_output(["deploy/new-settings", self.data], text=True).strip()
        with open(self.data + "/config.json", "r+") as file:
            settings = json.load(file)
            admin = settings["web_users"]["admin"]
            for name in tenants:
                settings["web_users"][name] = {**admin, "role": "tenant", "quota_gb": 10}
            file.seek(0)
            json.dump(settings, file)
        for name in tenants:
            os.makedirs(f"{self.storage}/{name}")

    def __enter__(self):
        self.program = subprocess.Popen(
            [os.environ["ZARN_PROGRAM"]], stdout=subprocess.DEVNULL, stderr=subprocess.DEVNULL,
            env={**os.environ, "ZARN_NO_UPDATE": "1", "ZARN_STORAGE_ROOT": self.storage, "QUENLO_DIR": self.data})
        self.line = http.client.HTTPConnection("127.0.0.1", 8000)
        self.sent = {}  # the headers of whoever is signed in
        for _ in range(600):
            try:
                self.ask("GET", "/healthz")
                return self
            except ConnectionRefusedError:
                self.line.close()
                time.sleep(0.05)
        raise TimeoutError("the panel didn't answer within half a minute")

    def __exit__(self, *_):
        self.program.kill()
        self.program.wait()

    def ask(self, method, path, body=None, kind="application/x-www-form-urlencoded"):
        self.line.request(method, path, body, {**self.sent, "Content-Type": kind})
        reply = self.line.getresponse()
        for cookie in reply.headers.get_all("Set-Cookie") or []:
            self.sent["Cookie"] = cookie.split(";")[0]
        return reply.status, reply.read()

    def signed_in(self, name):
        self.sent = {}
        self.ask("POST", "/login", urlencode({"username": name, "password": self.password}))
        page = self.ask("GET", "/terms")[1]
        self.sent["X-CSRF-Token"] = re.search(rb'csrf-token" content="([^"]+)', page)[1].decode()
        self.ask("POST", "/terms")
        return self.sent

    def seconds(self, path):
        start = time.monotonic()
        status, page = self.ask("GET", path)
        assert status == 200, status
        return time.monotonic() - start, page

    def memory(self):
        """What the panel holds now, in MiB."""
        with open(f"/proc/{self.program.pid}/status") as file:
            return int(re.search(r"VmRSS:\s*(\d+)", file.read())[1]) / 1024

    def upload(self, user, count):
        """Returns how long it took."""
        self.sent = user
        start = time.monotonic()
        for i in range(count):
            body = f'--x\r\nContent-Disposition: form-data; name="file"; filename="{i}.txt"\r\n\r\nsmall\r\n--x--'
            status, text = self.ask("POST", "/upload?base=&xhr=1", body, "multipart/form-data; boundary=x")
            assert status == 200, text
        return time.monotonic() - start
