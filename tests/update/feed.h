// An update server in the test, whose releases are signed with the key that this build believes.
#pragma once

#include <map>
#include <mutex>
#include <string>

#include "core/constants.h"
#include "platform/crypto.h"
#include "platform/files.h"
#include "platform/json.h"
#include "platform/process.h"
#include "platform/text.h"
#include "support/panel.h"
#include "support/servers.h"
#include "update/manifest.h"

namespace zarn::testing {

// Pages are answered from the server's own thread while a test changes them, so both sides take
// lock_. Paths that were never served get a 404, which is also the state of a new feed before its
// first announcement.
class Feed {
  public:
    // The address is a setting of the whole process: the latest Feed to be constructed is the one
    // asked. The server already has its port here, because members are initialised before this
    // body.
    Feed() { UPDATE_MANIFEST_URL = url("/version.json"); }

    std::string url(const std::string& path) const {
        return format("http://127.0.0.1:%d%s", server_.port(), path);
    }
    void serve(const std::string& path, const std::string& body, int status = 200) {
        const std::lock_guard lock(lock_);
        pages_[path] = {status, body};
    }
    // Announces a version, with a package or without.
    void announce(const std::string& version, const std::string& package = "",
                  json_object more = {}) {
        // The package is in place before the manifest that names it. An empty one replaces an
        // earlier package too.
        serve("/package", package);
        more["version"] = json(version);
        // The hash is that of the package given here. A test that serves other bytes at /package
        // afterwards gets a mismatch.
        if (!package.empty())
            more["bin"] = {{"url", url("/package")}, {"sha256", hex(sha256(package))}};
        serve("/version.json", with_signature(more));
    }

    static std::string with_signature(json_object manifest) {
        const TempFolder work;
        // What is signed is the canonical form of the manifest, not the text that is sent. The
        // signature is added afterwards, since it can't cover itself. The key's path is relative,
        // so tests must run from the top folder of the sources.
        replace_file(work / "text", update::canon_manifest_bytes(dump_json(manifest)));
        const RunResult signing =
            run({"openssl", "pkeyutl", "-sign", "-rawin", "-inkey", "tests/update/key.pem", "-in",
                 work / "text", "-out", work / "signature"});
        if (!signing.ok()) throw std::runtime_error(signing.err);
        manifest["sig"] = json(base64(read_file(work / "signature")));
        return dump_json(manifest);
    }

  private:
    void answer(Connection& client) {
        // The path is the second word of the request line, as in "GET /package HTTP/1.1". The
        // headers are read up to the empty line and ignored.
        const std::string path = split(client.line(), " ").at(1);
        while (!client.line().empty()) continue;
        const std::lock_guard lock(lock_);
        const auto found = pages_.find(path);
        const auto [status, body] =
            found == pages_.end() ? std::pair<int, std::string>{404, ""} : found->second;
        client.write(format("HTTP/1.1 %d X\r\nContent-Length: %d\r\n\r\n", status, body.size()));
        client.write(body);
    }

    std::mutex lock_;
    std::map<std::string, std::pair<int, std::string>> pages_;
    // Declared last, so the server starts when the lock and the pages exist, and is destroyed
    // before them.
    TestServer server_{[this](Connection& client) { answer(client); }};
};

// What a folder holds, as a compressed tar archive. `options` are further ones of tar.
inline std::string packed(const std::string& folder, const std::vector<std::string>& options = {},
                          const std::vector<std::string>& members = {"."}) {
    const TempFolder work;
    // The P keeps a leading "/" or "../" in member names, which tar would otherwise strip. Tests
    // of bad packages rely on it.
    std::vector<std::string> command{"tar", "-C", folder, "-czPf", work / "package"};
    command.insert(command.end(), options.begin(), options.end());
    command.insert(command.end(), members.begin(), members.end());
    const RunResult packing = run(command);
    if (!packing.ok()) throw std::runtime_error(packing.err);
    return read_file(work / "package");
}

}  // namespace zarn::testing
