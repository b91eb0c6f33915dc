// Vaults as their owners use them, and what the disk holds meanwhile.
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <map>
#include <random>
#include <set>
#include <thread>

#include "core/constants.h"
#include "core/db.h"
#include "platform/clock.h"
#include "platform/files.h"
#include "platform/folder.h"
#include "platform/process.h"
#include "platform/text.h"
#include "support/panel.h"
#include "support/servers.h"
#include "support/trouble.h"
#include "vault/index.h"
#include "vault/keys.h"

namespace zarn::vault {
namespace {

using testing::Client;
using testing::Panel;
using testing::Reply;

const char* const FIRST = "the first passphrase";
const char* const SECOND = "the second passphrase";
const char* const FAILED =
    "Re-encryption failed — nothing was changed, your old passphrase still works.";

constexpr uint64_t QUOTA = 10ull << 30;

json_object with_quota(json_object user) {
    user["quota_gb"] = QUOTA >> 30;
    return user;
}

struct Vaults : ::testing::Test {
    Panel panel{{{"web_users", {{"alice", with_quota(Panel::user("alice", "tenant"))}}}}};
    Client alice = panel.signed_in("alice");
    const std::string folder = panel.storage + "/alice.vault";
    const std::string index = folder + "/.zarnvault.idx";

    std::string create(const std::string& pass, const std::string& pass2) {
        return alice.said(alice.post("/vault/create", {{"pass", pass}, {"pass2", pass2}}));
    }
    std::string unlock(Client& client, const std::string& pass) {
        return client.said(client.post("/vault/unlock", {{"pass", pass}}));
    }
    std::string change(const std::string& current, const std::string& pass,
                       const std::string& pass2 = "") {
        return alice.said(alice.post(
            "/vault/change-pass",
            {{"current", current}, {"pass", pass}, {"pass2", pass2.empty() ? pass : pass2}}));
    }
    Reply store(const std::string& name, const std::string& text) {
        return alice.upload("/vault/upload?xhr=1", {{name, text}});
    }

    // Name and blob id of every listed file, in the page's order.
    std::vector<std::pair<std::string, std::string>> listed(Client& client) {
        std::vector<std::pair<std::string, std::string>> files;
        const std::string page = client.get("/vault").body;
        const std::string title = "<tr><td>", link = "href=\"/vault/dl/";
        for (size_t at = 0; (at = page.find(title, at)) != page.npos;) {
            at += title.size();
            const size_t id = page.find(link, at) + link.size();
            files.emplace_back(page.substr(at, page.find('<', at) - at), page.substr(id, 32));
        }
        return files;
    }
    std::map<std::string, std::string> contents(Client& client) {
        std::map<std::string, std::string> texts;
        for (const auto& [name, id] : listed(client))
            texts[name] = client.get("/vault/dl/" + id).body;
        return texts;
    }
    std::vector<std::string> on_disk(std::string_view ending) const {
        std::vector<std::string> names;
        for (const Entry& entry : list_folder(folder))
            if (entry.name.ends_with(ending)) names.push_back(entry.name);
        return names;
    }
    std::string blob_of(const std::string& name) {
        for (const auto& [listed_name, id] : listed(alice))
            if (listed_name == name) return folder + "/" + id + ".tv";
        return "";
    }
    json saved(const char* key) const {
        return member(member(member(panel.settings(), "web_users"), "alice"), key);
    }
    bool pending() const {  // a change that neither ended nor was undone
        return !saved("vault_prev").is_null();
    }
};

TEST_F(Vaults, AreCreatedLockedUnlockedAndReset) {
    EXPECT_EQ(create("only eleven", "different"), "The passphrase must be at least 12 characters.");
    EXPECT_EQ(create("twelve chars", "twelve Chars"), "The passphrases do not match.");
    EXPECT_TRUE(alice.refused);
    EXPECT_FALSE(exists(folder));
    EXPECT_EQ(create(" ășțîâ ășțîâ", " ășțîâ ășțîâ"), "Vault created and unlocked.");
    EXPECT_FALSE(alice.refused);
    EXPECT_EQ(create(FIRST, FIRST), "A vault already exists.");
    EXPECT_EQ(lstat_of(folder)->st_mode & 07777, 0700u);
    EXPECT_EQ(store("a.txt", "secret").status, 200);
    EXPECT_EQ(contents(alice), (std::map<std::string, std::string>{{"a.txt", "secret"}}));

    const std::string blob = "/vault/dl/" + listed(alice)[0].second;
    Client elsewhere = panel.signed_in("alice"), admin = panel.signed_in("admin");
    EXPECT_EQ(elsewhere.get(blob).status, 403);
    Client old_cookie = alice;  // may still be somewhere
    alice.post("/vault/lock");
    EXPECT_EQ(alice.get(blob).status, 403);
    EXPECT_TRUE(alice.get(blob).has("Unlock it, and try again.")) << "its page may still be open";
    EXPECT_EQ(old_cookie.get(blob).status, 403);
    EXPECT_EQ(store("b.txt", "x").body, R"({"ok": false, "msg": "Locked"})");
    EXPECT_TRUE(listed(alice).empty());
    EXPECT_EQ(unlock(alice, "ășțîâ ășțîâ"), "Wrong passphrase.");
    EXPECT_TRUE(alice.refused);
    EXPECT_EQ(unlock(alice, " ășțîâ ășțîâ"), "");
    EXPECT_EQ(unlock(elsewhere, " ășțîâ ășțîâ"), "");
    EXPECT_EQ(alice.get(blob).body, "secret");
    EXPECT_EQ(admin.get(blob).status, 403);
    admin.post("/vault/create", {{"pass", FIRST}, {"pass2", FIRST}});
    EXPECT_EQ(admin.get(blob).status, 404) << "another user's vault";

    // Whoever still had it open can't write into the next one.
    make_folders(panel.storage + "/alice/Vault");
    alice.post("/vault/lock");
    const auto locked = alice.get("/vault");
    EXPECT_EQ(alice.said(alice.submit(locked, "/vault/reset")),
              "Vault reset. You can create a new one.");
    EXPECT_FALSE(exists(folder));
    EXPECT_TRUE(is_folder(panel.storage + "/alice/Vault"));
    EXPECT_EQ(create(FIRST, FIRST), "Vault created and unlocked.");
    EXPECT_EQ(elsewhere.upload("/vault/upload?xhr=1", {{"old.txt", "x"}}).status, 403);
    EXPECT_TRUE(listed(alice).empty());
    // Nor does a page that still shows the old one delete its files.
    store("new.txt", "x");
    alice.submit(locked, "/vault/reset");
    EXPECT_EQ(listed(alice).size(), 1u);

    // Signing out locks, too.
    old_cookie = alice;
    EXPECT_TRUE(old_cookie.get("/vault").has("/vault/lock"));
    EXPECT_EQ(alice.get("/logout?_csrf=" + alice.csrf()).status, 302);
    EXPECT_FALSE(old_cookie.get("/vault").has("/vault/lock"));
}

TEST_F(Vaults, TakeFilesUnderTheNamesPeopleGave) {
    create(FIRST, FIRST);
    const struct {
        std::string relpath, filename, name;
    } cases[] = {
        {"", "b.txt", "b.txt"},
        {"", "A.txt", "A.txt"},
        {" \\docs\\a.txt ", "x", "docs/a.txt"},
        {"", "x/y/Bericht über.pdf", "Bericht über.pdf"},
        {"", "<img src=x onerror=alert(1)>", "&lt;img src=x onerror=alert(1)&gt;"},
        {std::string(300, 'z'), "x", std::string(255, 'z')},
    };
    for (const auto& c : cases)
        EXPECT_EQ(alice
                      .upload("/vault/upload?xhr=0&relpath=" + percent_encode(c.relpath),
                              {{c.filename, c.name}})
                      .body,
                  R"({"ok": true, "msg": ""})");
    std::vector<std::string> names;
    for (const auto& [name, id] : listed(alice)) names.push_back(name);
    EXPECT_EQ(names, (std::vector<std::string>{cases[4].name, "A.txt", "b.txt", "Bericht über.pdf",
                                               "docs/a.txt", cases[5].name}));
    const Reply reply = alice.get("/vault/dl/" + listed(alice)[3].second);
    EXPECT_EQ(reply.body, "Bericht über.pdf");
    EXPECT_EQ(reply.headers.get("Content-Disposition"),
              "attachment; filename*=UTF-8''Bericht%20%C3%BCber.pdf");
    EXPECT_EQ(reply.headers.get("Content-Length"), "17");
    EXPECT_EQ(reply.headers.get("Cache-Control"), "no-store");

    // Forms without scripts, and what belongs to neither field.
    EXPECT_EQ(alice.said(alice.upload(
                  "/vault/upload", {{"1", "1", "files"}, {"2", "2", "files"}, {"", "", "file"}})),
              "2 file(s) encrypted and stored.");
    EXPECT_EQ(alice.said(alice.upload(
                  "/vault/upload", {{"3", "3", "files"}, {"4", "4", "file"}, {"5", "5", "other"}})),
              "1 file(s) encrypted and stored.");
    EXPECT_EQ(alice.said(alice.upload("/vault/upload", {})), "0 file(s) encrypted and stored.");
    EXPECT_EQ(alice.upload("/vault/upload", {}, {{"xhr", "1"}}).body,
              R"({"ok": false, "msg": "no file"})");
    EXPECT_EQ(listed(alice).size(), 9u);

    const std::string gone = listed(alice)[0].second;
    EXPECT_EQ(alice.post("/vault/delete/" + gone).location(), "/vault");
    EXPECT_EQ(alice.get("/vault/dl/" + gone).status, 404);
    EXPECT_EQ(alice.post("/vault/delete/" + gone).status, 302);
    EXPECT_EQ(alice.post("/vault/delete/" + std::string(32, 'A')).status, 404);
    EXPECT_EQ(alice.get("/vault/dl/" + std::string(31, 'a')).status, 404);
    EXPECT_EQ(on_disk(".tv").size(), 8u);
}

// Nor does a file for a vault ever lie on the disk as it came: there is no room for one here.
TEST_F(Vaults, TakeNothingWhileTheyAreLocked) {
    const std::string incoming = panel.storage + "/.zarn-tmp", text(1 << 20, 'x');
    ASSERT_EQ(mount("none", incoming.c_str(), "tmpfs", 0, "size=64k"), 0);
    create(FIRST, FIRST);
    EXPECT_EQ(alice.said(alice.upload("/vault/upload", {{"a", text, "files"}})),
              "1 file(s) encrypted and stored.");
    alice.post("/vault/lock");
    EXPECT_EQ(alice.said(alice.upload("/vault/upload", {{"b", text, "files"}})), "Locked");
    EXPECT_TRUE(alice.refused);
    EXPECT_EQ(on_disk(".tv").size(), 1u);
    umount(incoming.c_str());
}

// A large file takes hours, in which the owner of a stolen session may set a new password.
TEST_F(Vaults, TakeNothingOnceTheSessionHasEnded) {
    create(FIRST, FIRST);
    const std::string body =
        "--x\r\nContent-Disposition: form-data; name=\"file\"; "
        "filename=\"a\"\r\n\r\nx\r\n--x--\r\n";
    testing::Connection line = testing::connect_to(panel.port);
    line.write(
        format("POST /vault/upload?xhr=1 HTTP/1.1\r\nHost: box\r\nCookie: session=%s\r\n"
               "X-CSRF-Token: %s\r\nContent-Type: multipart/form-data; boundary=x\r\n"
               "Expect: 100-continue\r\nContent-Length: %d\r\n\r\n",
               alice.cookie("session"), alice.csrf(), body.size()));
    EXPECT_EQ(line.line() + line.line(), "HTTP/1.1 100 Continue");
    Client owner = panel.signed_in("alice");
    EXPECT_EQ(owner.said(owner.post("/settings", {{"current", Panel::password_of("alice")},
                                                  {"new1", "a better password"},
                                                  {"new2", "a better password"}})),
              "Password updated.");
    line.write(body);
    EXPECT_EQ(line.line(), "HTTP/1.1 401 Unauthorized");
    EXPECT_TRUE(on_disk(".tv").empty());
}

// Pages don't go through a large folder again, and know what the panel has put there. Each file takes 4 KB.
TEST_F(Vaults, CountAtOnceLikeOtherFolders) {
    create(FIRST, FIRST);
    make_folders(panel.storage + "/alice/many");
    const std::string many = panel.storage + "/alice/many/";
    for (int i = 0; i < 30'000; i++) open_file(many + std::to_string(i), O_CREAT | O_WRONLY);
    const auto used = [&](const char* size) {
        return alice.get("/").has(format("<b>%s</b>", size));
    };
    alice.get("/");
    const std::string text(5 << 20, 'x');
    EXPECT_EQ(alice.upload("/upload?xhr=1&base=", {{"a", text}}).status, 200);
    EXPECT_TRUE(used("122.2 MB"));
    EXPECT_EQ(store("a", text).status, 200);
    EXPECT_TRUE(used("127.2 MB"));
}

TEST_F(Vaults, KeepToTheQuota) {
    make_folders(folder);
    ASSERT_EQ(mount("none", folder.c_str(), "tmpfs", 0, "size=1m"), 0);
    create(FIRST, FIRST);
    const std::string ballast = panel.storage + "/alice/ballast";
    make_folders(parent_path(ballast));
    replace_file(ballast, "");
    const auto leave = [&](uint64_t room) {  // beside what the vault takes up
        panel.kill();                        // and forgets what it measured
        uint64_t used = 0;
        for (const Entry& entry : list_folder(folder))
            used += std::max<uint64_t>(4096, lstat_of(folder + "/" + entry.name)->st_size);
        ASSERT_EQ(truncate(ballast.c_str(), off_t(QUOTA - used - room)), 0);
        panel.start();
        unlock(alice, FIRST);
    };
    const std::string over =
        "Storage quota exceeded — this upload would put you over your limit. Delete some files or "
        "ask an administrator to raise your quota.";
    leave(2 * 4096 - 1);  // a file and its entry in the index
    EXPECT_EQ(text_of(member(store("a", std::string(1000, 'x')).as_json(), "msg")), over);
    EXPECT_TRUE(on_disk(".tv").empty());
    // What is too much never fills the disk, where others have their backups.
    EXPECT_EQ(text_of(member(store("a", std::string(2 << 20, 'x')).as_json(), "msg")), over);
    leave(2 * 4096);
    EXPECT_EQ(store("a", std::string(1000, 'x')).status, 200);
    EXPECT_EQ(store("b", "").status, 400);
    leave(4 * 4096 - 1);
    const std::string block(4096, 'x');
    EXPECT_EQ(alice.said(alice.upload("/vault/upload", {{"first", block, "files"},
                                                        {"second", block, "files"},
                                                        {"third", "x", "files"}})),
              over);
    EXPECT_EQ(contents(alice), (std::map<std::string, std::string>{{"a", std::string(1000, 'x')},
                                                                   {"first", block}}));
    umount(folder.c_str());
}

TEST_F(Vaults, AreNotMadeForSomebodyWhoIsDeletedMeanwhile) {
    const std::string form = "pass=0123456789ab&pass2=0123456789ab";
    testing::Connection browser = testing::connect_to(panel.port);
    browser.write(
        format("POST /vault/create HTTP/1.1\r\nHost: x\r\nCookie: session=%s\r\n"
               "X-CSRF-Token: %s\r\nContent-Type: application/x-www-form-urlencoded\r\n"
               "Expect: 100-continue\r\nContent-Length: %d\r\n\r\n",
               alice.cookie("session"), alice.csrf(), form.size()));
    ASSERT_EQ(browser.line(), "HTTP/1.1 100 Continue");  // past every gate
    Client admin = panel.signed_in("admin");
    admin.post("/tenants/delete", {{"username", "alice"}, {"purge", "1"}});
    browser.write(form);
    browser.line();
    EXPECT_EQ(browser.line(), "HTTP/1.1 401 Unauthorized");
    EXPECT_FALSE(exists(folder));
}

// A new passphrase for a large vault takes hours, in which its tenant may be deleted and made anew.
TEST_F(Vaults, AreNotGivenToTheNextTenantOfThatName) {
    create(FIRST, FIRST);
    const std::string pipe = folder + "/" + std::string(32, 'f') + ".tv";
    ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
    std::thread changing([client = alice]() mutable {
        client.post("/vault/change-pass",
                    {{"current", FIRST}, {"pass", SECOND}, {"pass2", SECOND}});
    });
    Fd copied = open_file(pipe, O_WRONLY);  // from now on the panel waits for us
    Client admin = panel.signed_in("admin");
    admin.post("/tenants/delete", {{"username", "alice"}, {"purge", "0"}});
    admin.post("/tenants/add", {{"username", "alice"},
                                {"password", Panel::password_of("alice")},
                                {"email", "alice@example.com"},
                                {"quota_gb", "1"}});
    copied = Fd();
    changing.join();
    remove_file(pipe);
    EXPECT_TRUE(saved("id").is_string());
    EXPECT_TRUE(saved("vault").is_null());
    EXPECT_TRUE(panel.signed_in("alice").get("/vault").has("/vault/create"));
}

// Whoever comes back has his passphrase; whoever only has the name can't even be in his way.
TEST_F(Vaults, OpenAgainForTheirDeletedOwner) {
    create(FIRST, FIRST);
    store("a", "one");
    const std::string names = read_file(index);
    replace_file(index, names.substr(0, names.rfind('{')));  // as earlier versions wrote it
    Client admin = panel.signed_in("admin");
    admin.post("/tenants/delete", {{"username", "alice"}, {"purge", "0"}});
    ASSERT_TRUE(run({"mv", panel.storage + "/alice", panel.storage + "/kept"}).ok());
    for (const std::string name : {"ali", "alice"})
        admin.post("/tenants/add", {{"username", name},
                                    {"password", Panel::password_of(name)},
                                    {"email", name + "@example.com"},
                                    {"quota_gb", "1"}});
    const Reply others = panel.signed_in("ali").get("/vault");
    EXPECT_TRUE(others.has("/vault/create") && !others.has("/vault/unlock"));
    alice = panel.signed_in("alice");
    EXPECT_EQ(unlock(alice, SECOND), "Wrong passphrase.");
    EXPECT_EQ(create(SECOND, SECOND), "Vault created and unlocked.");
    EXPECT_EQ(unlock(alice, FIRST), "Wrong passphrase.");
    alice.post("/vault/lock");
    alice.submit(alice.get("/vault"), "/vault/reset");
    for (int guess = 0; guess < 8; guess++) unlock(alice, SECOND);
    EXPECT_EQ(unlock(alice, FIRST), "Too many attempts. Wait a few minutes and try again.");
    panel.kill();
    panel.start();
    alice = panel.signed_in("alice");
    EXPECT_EQ(alice.said(alice.submit(alice.get("/vault"), "/vault/unlock", {{"pass", FIRST}})),
              "");
    EXPECT_EQ(contents(alice), (std::map<std::string, std::string>{{"a", "one"}}));
    EXPECT_EQ(member(panel.settings(), "vaults_retired"), json_array{});
    EXPECT_FALSE(exists(panel.storage + "/alice.1.vault"));
}

TEST_F(Vaults, FetchFilesFromTheWeb) {
    constexpr const char* PUBLIC = "93.184.216.34";
    ASSERT_TRUE(run({"ip", "addr", "replace", format("%s/32", PUBLIC), "dev", "lo"}).ok());
    testing::TestServer server(
        [](testing::Connection& client) {
            const std::string path = split_words(client.line()).at(1);
            while (!client.line().empty()) continue;
            client.write("HTTP/1.1 " + std::string(path == "/missing" ? "404 Gone" : "200 OK") +
                         "\r\n\r\nthe text");
        },
        PUBLIC);
    const std::string base = format("http://%s:%d", PUBLIC, server.port());
    const auto fetch = [&](const std::string& url) {
        return alice.post("/vault/upload_url", {{"url", url}}).body;
    };
    EXPECT_EQ(fetch(base), R"({"ok": false, "error": "Vault is locked."})");
    create(FIRST, FIRST);
    EXPECT_EQ(fetch(" " + base + "/a/report%20final.exe?x=1 "), R"({"ok": true})");
    EXPECT_EQ(contents(alice),
              (std::map<std::string, std::string>{{"report_final.exe", "the text"}}));
    const struct {
        std::string url, error;
    } cases[] = {
        {"ftp://" + std::string(PUBLIC), "Only http/https links are supported."},
        {"http://[", "Only http/https links are supported."},
        {panel.url + "/healthz", "That address is not allowed."},
        {base + "/missing", "Could not fetch: HTTP Error 404: Gone"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(fetch(c.url), R"({"ok": false, "error": ")" + c.error + "\"}") << c.url;
    EXPECT_EQ(on_disk(".tv").size(), 1u);
}

TEST_F(Vaults, TellWhatWasDamaged) {
    panel.may_fail = true;
    create(FIRST, FIRST);
    const std::string large(600000, 'x');
    ASSERT_EQ(store("large", large).status, 200);
    const auto [name, id] = listed(alice)[0];
    const std::string path = folder + "/" + id + ".tv", blob = read_file(path),
                      names = read_file(index);

    std::string bent = blob;
    bent.back() ^= 1;
    replace_file(path, bent);
    EXPECT_THROW(alice.get("/vault/dl/" + id), std::runtime_error) << "ends short";
    replace_file(path, blob.substr(0, 300));
    EXPECT_EQ(alice.get("/vault/dl/" + id).status, 500) << "nothing was sent yet";
    EXPECT_NE(panel.log().find("truncated chunk in zarn::vault::BlobReader::read_chunk < "),
              std::string::npos);
    replace_file(path, blob);
    EXPECT_EQ(alice.get("/vault/dl/" + id).body, large);

    // An index that can't be read is no empty one.
    replace_file(index, names.substr(0, names.size() / 2));
    const std::string damaged = text_of(member(store("new", "x").as_json(), "msg"));
    EXPECT_TRUE(damaged.starts_with("The vault's list of files is damaged")) << damaged;
    EXPECT_EQ(alice.said(alice.post("/vault/delete/" + id)), damaged);
    EXPECT_EQ(read_file(index), names.substr(0, names.size() / 2));
    EXPECT_EQ(on_disk(".tv"), (std::vector<std::string>{id + ".tv"}));
    EXPECT_EQ(change(FIRST, SECOND), FAILED);

    // Nor is that of a later version, after an update was taken back: it stays as it is.
    replace_file(index, names);
    const auto key = vault_key_from(FIRST, meta_in(Folder(real_path(folder))));
    std::string_view left = R"([2, {"files": {}}])";
    replace_file(index, [&](int file) {
        vault_encrypt(
            *key, [&] { return std::exchange(left, {}); }, file);
    });
    const std::string later = read_file(index);
    EXPECT_EQ(text_of(member(store("new", "x").as_json(), "msg")), damaged);
    EXPECT_EQ(read_file(index), later);

    // Nor does it take the files with it. Reading the one from /proc fails like a bad spot on a disk.
    const std::map<std::string, std::string> unnamed{{"File without a name", large}};
    EXPECT_EQ(contents(alice), unnamed);
    ASSERT_EQ(mount("/proc/1/mem", index.c_str(), "", MS_BIND, ""), 0);
    alice.post("/vault/lock");
    EXPECT_EQ(unlock(alice, FIRST), "");
    EXPECT_TRUE(alice.get("/vault").has(damaged.substr(20)));
    EXPECT_EQ(contents(alice), unnamed);
    const std::string other = folder + "/" + std::string(32, 'a') + ".tv";
    replace_file(other, "");
    ASSERT_EQ(mount("/proc/1/mem", other.c_str(), "", MS_BIND, ""), 0);
    EXPECT_EQ(listed(alice).size(), 2u);
    for (const std::string& bad : {index, other}) umount(bad.c_str());
    remove_file(other);
    replace_file(index, names);
    EXPECT_EQ(contents(alice)["large"], large);
}

// The power went before a file was listed, or a backup copied the list before the files.
TEST_F(Vaults, ShowFilesThatTheirListDoesNotName) {
    create(FIRST, FIRST);
    store("a", "one");
    const std::string older = read_file(index);
    store("b", "two");
    replace_file(index, older);
    const auto unnamed = [&] {
        const auto files = listed(alice);
        return files.size() == 2 && files[1].first == "File without a name"
                   ? alice.get("/vault/dl/" + files[1].second).body
                   : "";
    };
    ASSERT_EQ(unnamed(), "two");
    EXPECT_EQ(change(FIRST, SECOND), "Passphrase changed and the vault re-encrypted.");
    ASSERT_EQ(unnamed(), "two");
    alice.post("/vault/delete/" + listed(alice)[1].second);
    EXPECT_EQ(contents(alice), (std::map<std::string, std::string>{{"a", "one"}}));
    EXPECT_EQ(on_disk(".tv").size(), 1u);
}

// Every page and every change takes the whole list into memory.
TEST_F(Vaults, HaveAListThatEnds) {
    create(FIRST, FIRST);
    const json meta = saved("vault");
    const std::string id(32, 'a');
    const std::string text =
        dump_json({{id, {{"name", "large"}, {"more", std::string(17 << 20, 'x')}}}});
    std::string_view left = text;
    const Fd list(::open(index.c_str(), O_WRONLY | O_TRUNC | O_CLOEXEC));
    vault_encrypt(
        *vault_key_from(FIRST, meta), [&] { return std::exchange(left, {}); }, list.get());
    write_all(list.get(), dump_json(meta));
    EXPECT_TRUE(store("a", "one").has("The vault can't list more files."));
    alice.post("/vault/delete/" + id);
    EXPECT_EQ(store("a", "one").status, 200);
    EXPECT_EQ(contents(alice), (std::map<std::string, std::string>{{"a", "one"}}));
}

TEST_F(Vaults, ChangeTheirPassphrase) {
    create(FIRST, FIRST);
    const std::map<std::string, std::string> files{
        {"a", "one"}, {"b", std::string(600000, 'b')}, {"c", ""}};
    for (const auto& [name, text] : files) store(name, text);
    replace_file(folder + "/notes", "no blob");
    replace_file(folder + "/" + std::string(32, 'f') + ".tv",
                 "ZVLT2 cut short");  // no index names it
    replace_file(folder + "/" + std::string(32, 'e') + ".tv.rk", "of a change that was killed");
    Client elsewhere = panel.signed_in("alice");
    EXPECT_EQ(
        elsewhere
            .post("/vault/change-pass", {{"current", FIRST}, {"pass", SECOND}, {"pass2", SECOND}})
            .status,
        403);
    unlock(elsewhere, FIRST);

    EXPECT_EQ(change(SECOND, "short"), "Wrong passphrase.");
    EXPECT_EQ(change(FIRST, "short"), "The passphrase must be at least 12 characters.");
    EXPECT_EQ(change(FIRST, SECOND, FIRST), "The passphrases do not match.");
    EXPECT_EQ(change(FIRST, SECOND), "Passphrase changed and the vault re-encrypted.");
    EXPECT_EQ(contents(alice), files);
    EXPECT_TRUE(on_disk(".rk").empty());
    EXPECT_EQ(read_file(folder + "/notes"), "no blob");
    EXPECT_FALSE(pending());
    EXPECT_TRUE(panel.log().find("vault re-keyed: 4 file(s), 3 entr(ies) in the index") !=
                std::string::npos);
    EXPECT_EQ(elsewhere.upload("/vault/upload?xhr=1", {{"d", "x"}}).status, 403);
    EXPECT_EQ(unlock(elsewhere, FIRST), "Wrong passphrase.");
    EXPECT_EQ(unlock(elsewhere, SECOND), "");
    EXPECT_EQ(contents(elsewhere), files);

    // One listed file that doesn't open, and nothing changes.
    const std::string path = blob_of("a"), blob = read_file(path);
    replace_file(path, read_file(blob_of("b")).substr(0, 1000));
    EXPECT_EQ(change(SECOND, FIRST), FAILED);
    EXPECT_TRUE(panel.log().find("vault re-key aborted, nothing changed: truncated chunk") !=
                std::string::npos);
    EXPECT_TRUE(on_disk(".rk").empty());
    replace_file(path, blob);
    EXPECT_EQ(contents(alice), files);
    EXPECT_EQ(unlock(alice, SECOND), "");

    // Without an index there must be no files either.
    remove_file(index);
    EXPECT_EQ(change(SECOND, FIRST), FAILED);
    EXPECT_EQ(store("new", "text").status, 400);
    remove_tree(folder);
    make_folders(folder);  // as earlier versions left a new one
    EXPECT_EQ(change(SECOND, FIRST), "Passphrase changed and the vault re-encrypted.");
    EXPECT_EQ(unlock(alice, FIRST), "");
    EXPECT_EQ(store("new", "text").status, 200);
    EXPECT_EQ(contents(alice), (std::map<std::string, std::string>{{"new", "text"}}));
}

TEST_F(Vaults, LoseNothingOnAFullDisk) {
    make_folders(folder);
    ASSERT_EQ(mount("none", folder.c_str(), "tmpfs", 0, "size=3m"), 0);
    create(FIRST, FIRST);
    std::map<std::string, std::string> files;
    for (int i = 0; i < 50; i++) {
        const std::string name = "file " + std::to_string(i);
        files[name] = std::string(40000, char('0' + i));
        ASSERT_EQ(store(name, files[name]).status, 200);
    }
    EXPECT_EQ(store("too large", std::string(2 << 20, 'x')).body,
              R"({"ok": false, "msg": "The disk is full"})");
    // Nor do others, whose backups are just arriving.
    const auto room = [&] {
        struct statvfs disk {};
        return statvfs(folder.c_str(), &disk) == 0 ? disk.f_bavail : 0;
    };
    const auto before = room();
    std::atomic<bool> over = false;
    std::thread others([&] {
        auto least = before;
        while (!over) least = std::min(least, room());
        EXPECT_GT(least, before / 2);
    });
    EXPECT_EQ(change(FIRST, SECOND), FAILED);
    over = true;
    others.join();
    EXPECT_EQ(contents(alice), files);
    EXPECT_EQ(list_folder(folder).size(), 51u);

    // Not a byte is free: deleting must still make room.
    const std::string ballast = folder + "/ballast";
    EXPECT_THROW(write_all(open_file(ballast, O_WRONLY | O_CREAT).get(), std::string(3 << 20, 'x')),
                 OsError);
    EXPECT_EQ(alice.post("/vault/delete/" + listed(alice)[0].second).status, 302);
    files.erase("file 0");
    EXPECT_EQ(contents(alice), files);
    remove_file(ballast);
    ASSERT_EQ(mount("none", folder.c_str(), "tmpfs", MS_REMOUNT, "size=9m"), 0);
    EXPECT_EQ(change(FIRST, SECOND), "Passphrase changed and the vault re-encrypted.");
    EXPECT_EQ(contents(alice), files);
    umount(folder.c_str());
}

// A box is restored from what its owner kept: settings and files can be of different days.
TEST_F(Vaults, OpenWithSettingsOfAnotherDay) {
    const std::string db = panel.data + "/" + base_name(DB_FILE), kept = panel.data + "/kept";
    const auto keep = [&](const std::string& day) {
        panel.kill();
        Db(db).script("PRAGMA wal_checkpoint(TRUNCATE)");
        run({"mkdir", "-p", kept});
        EXPECT_TRUE(run({"cp", "-a", db, kept + "/" + day + ".db"}).ok());
        if (is_folder(folder)) run({"cp", "-a", folder, kept + "/" + day});
        panel.start();
    };
    const auto restore = [&](const std::string& settings, const std::string& files) {
        panel.kill();
        run({"sh", "-c", "rm -rf \"$0\"-wal \"$0\"-shm \"$1\"", db, folder});
        EXPECT_TRUE(run({"cp", "-a", kept + "/" + settings + ".db", db}).ok());
        EXPECT_TRUE(run({"cp", "-a", kept + "/" + files, folder}).ok());
        panel.start();
        alice = panel.signed_in("alice");
    };
    keep("none");
    create(FIRST, FIRST);
    store("a", "one");
    keep("first");
    EXPECT_EQ(change(FIRST, SECOND), "status 403");  // locked by the restart
    unlock(alice, FIRST);
    EXPECT_EQ(change(FIRST, SECOND), "Passphrase changed and the vault re-encrypted.");
    store("b", "two");
    keep("second");

    const std::map<std::string, std::string> one{{"a", "one"}}, both{{"a", "one"}, {"b", "two"}};
    const struct {
        const char *settings, *files, *passphrase, *other;
        const std::map<std::string, std::string>& holds;
    } cases[] = {
        {"first", "second", SECOND, FIRST, both},
        {"second", "first", FIRST, SECOND, one},
        {"none", "second", SECOND, FIRST, both},
        {"second", "half", SECOND, FIRST, both},  // copied while files took their places
    };
    run({"sh", "-c",
         "cd \"$0\" && cp -a first half && cp -a second/.zarnvault.idx half && "
         "for blob in second/*.tv; do cp -a $blob half/${blob#*/}.rk; done",
         kept});
    for (const auto& c : cases) {
        restore(c.settings, c.files);
        EXPECT_EQ(create("another passphrase", "another passphrase"), "A vault already exists.");
        EXPECT_EQ(unlock(alice, c.other), "Wrong passphrase.");
        EXPECT_EQ(unlock(alice, c.passphrase), "");
        EXPECT_EQ(contents(alice), c.holds) << c.settings << " " << c.files;
    }

    restore("first", "second");
    const std::string bad = folder + "/" + std::string(32, '0') + ".tv";  // as above
    replace_file(bad, "");
    ASSERT_EQ(mount("/proc/1/mem", bad.c_str(), "", MS_BIND, ""), 0);
    EXPECT_EQ(unlock(alice, SECOND), "");
    umount(bad.c_str());

    // Of a damaged vault somebody brought back the index alone, from before the other passphrase.
    run({"sh", "-c", "cd \"$0\" && cp -a second mixed && cp -a first/.zarnvault.idx mixed", kept});
    restore("second", "mixed");
    EXPECT_EQ(unlock(alice, FIRST), "Wrong passphrase.");
    EXPECT_EQ(unlock(alice, SECOND), "");
    std::set<std::string> texts;
    for (const auto& [name, id] : listed(alice)) texts.insert(alice.get("/vault/dl/" + id).body);
    EXPECT_EQ(texts, (std::set<std::string>{"one", "two"}));

    // Earlier versions kept the salt in the settings alone. Then a new vault must spare the files,
    // for other settings; and the next unlocking brings the salt to them.
    restore("none", "second");
    const std::string names = read_file(index);
    replace_file(index, names.substr(0, names.rfind('{')));
    EXPECT_EQ(create(FIRST, FIRST), "Vault created and unlocked.");
    EXPECT_TRUE(contents(alice).empty());
    ASSERT_TRUE(run({"mv", panel.storage + "/alice.1.vault", kept + "/aside"}).ok());
    restore("second", "aside");
    EXPECT_EQ(unlock(alice, SECOND), "");
    keep("later");
    restore("none", "later");
    EXPECT_EQ(unlock(alice, SECOND), "");
    EXPECT_EQ(contents(alice), both);
}

// After a power cut the new names could lead to nothing, and the old files would be gone.
TEST_F(Vaults, TakeNoCopiesThatAreNotOnTheDisk) {
    create(FIRST, FIRST);
    store("a", "text");
    std::thread([&] {  // the panel ends with it
        testing::refuse_call(SYS_syncfs, EIO);
        panel.kill();
        panel.start();
        EXPECT_EQ(unlock(alice, FIRST), "");
        EXPECT_EQ(change(FIRST, SECOND), FAILED);
        EXPECT_EQ(contents(alice), (std::map<std::string, std::string>{{"a", "text"}}));
        panel.kill();
    })
        .join();
    panel.start();
    EXPECT_EQ(unlock(alice, FIRST), "");
    EXPECT_EQ(contents(alice), (std::map<std::string, std::string>{{"a", "text"}}));
}

// Killed anywhere in a change, the panel finds the vault under one of the two passphrases, whole.
TEST_F(Vaults, SurviveAKilledPassphraseChange) {
    create(FIRST, FIRST);
    std::map<std::string, std::string> files;
    for (int i = 0; i < 50; i++) {
        const std::string name = "file " + std::to_string(i);
        files[name] = std::string(size_t(i) * 500, char('0' + i));
        ASSERT_EQ(store(name, files[name]).status, 200);
    }
    std::mt19937 random(20261223);
    std::string current = FIRST;
    double lasts = 0;
    int left_pending = 0;
    for (int round = 0; round < 50; round++) {
        const std::string next = "passphrase number " + std::to_string(round);
        std::atomic<bool> over = false;
        std::thread changing([&, client = alice]() mutable {
            const double start = steady_now();
            try {
                client.post("/vault/change-pass",
                            {{"current", current}, {"pass", next}, {"pass2", next}});
                lasts = steady_now() - start;
            } catch (const std::runtime_error&) {
                // Killed on the way.
            }
            over = true;
        });
        // Every second time it goes by the clock, else by the copies that are there, growing or
        // shrinking.
        if (round % 2 == 0) {
            usleep(useconds_t(random() % 1000 * (lasts ? lasts : 0.5) * 1000));
        } else {
            const size_t wanted = random() % 52;
            const bool shrinking = random() % 4;
            while (!over && on_disk(".rk").size() < (shrinking ? 51 : wanted)) continue;
            while (!over && shrinking && on_disk(".rk").size() > wanted) continue;
        }
        panel.kill();
        changing.join();
        left_pending += pending();
        panel.start();

        std::vector<std::string> passphrases{current, next};
        std::ranges::shuffle(passphrases, random);
        if (unlock(alice, passphrases[0]) != "") {
            std::swap(passphrases[0], passphrases[1]);
            ASSERT_EQ(unlock(alice, passphrases[0]), "") << "round " << round;
        }
        ASSERT_EQ(contents(alice), files) << "round " << round;
        ASSERT_FALSE(pending());
        ASSERT_EQ(list_folder(folder).size(), 51u);
        current = "after round " + std::to_string(round);
        ASSERT_EQ(change(passphrases[0], current),
                  "Passphrase changed and the vault re-encrypted.");
        ASSERT_EQ(contents(alice), files);
    }
    EXPECT_GT(left_pending, 0) << "no kill met the moment that matters most";
}

// What only the panel's memory knows is gone at its next start, with all that was stored under it.
TEST_F(Vaults, AreNeverUnderAPassphraseThatWasNotSaved) {
    panel.may_fail = true;
    const std::string data = panel.data;
    const auto without_saving = [&](const auto& action) {
        testing::make_read_only(data);
        const std::string said = action();
        EXPECT_EQ(umount2(data.c_str(), MNT_DETACH), 0);
        return said;
    };
    EXPECT_EQ(without_saving([&] { return create(SECOND, SECOND); }), "status 500");
    EXPECT_EQ(create(FIRST, FIRST), "Vault created and unlocked.");
    // A reset that only the memory knows can be repeated: its folder must not seem to be away.
    EXPECT_EQ(without_saving([&] { return alice.said(alice.post("/vault/reset")); }), "status 500");
    panel.kill();
    panel.start();
    EXPECT_EQ(alice.said(alice.post("/vault/reset")), "Vault reset. You can create a new one.");
    EXPECT_EQ(create(FIRST, FIRST), "Vault created and unlocked.");

    EXPECT_EQ(without_saving([&] { return change(FIRST, SECOND); }), FAILED);
    EXPECT_EQ(store("a", "text").status, 200);
    panel.kill();
    panel.start();
    EXPECT_EQ(unlock(alice, FIRST), "");
    EXPECT_EQ(contents(alice), (std::map<std::string, std::string>{{"a", "text"}}));

    // The end of a change wasn't saved, and the next one was killed at its start.
    panel.kill();
    Db(data + "/" + base_name(DB_FILE))
        .script(
            "UPDATE users SET extra = json_set(extra, '$.vault_prev', json('{}')) "
            "WHERE username = 'alice'");
    replace_file(index + ".rk", "under a key that nobody has");
    panel.start();
    EXPECT_EQ(without_saving([&] { return unlock(alice, FIRST); }), "");
    EXPECT_TRUE(on_disk(".rk").empty());
    EXPECT_EQ(contents(alice), (std::map<std::string, std::string>{{"a", "text"}}));
}

// A change that stopped when it was recorded but had replaced nothing yet. Earlier versions let
// people go on with the old passphrase then.
TEST_F(Vaults, KeepWhatWasStoredAfterAHalfDoneChange) {
    create(FIRST, FIRST);
    store("a", "one");
    const std::string before = panel.data + "/before", after = panel.data + "/after";
    const json first = saved("vault");
    ASSERT_TRUE(run({"cp", "-a", folder, before}).ok());
    ASSERT_EQ(change(FIRST, SECOND), "Passphrase changed and the vault re-encrypted.");
    const json second = saved("vault");
    ASSERT_TRUE(run({"cp", "-a", folder, after}).ok());

    const auto record = [&](const json& vault, const json& previous) {
        Db d(panel.data + "/" + base_name(DB_FILE));
        d.run(
            "UPDATE users SET extra = json_set(extra, '$.vault', json(?), '$.vault_prev', json(?)) "
            "WHERE username = 'alice'",
            dump_json(vault), dump_json(previous));
        d.commit();
    };
    const auto stop_half_way = [&](const std::string& stored_since) {
        panel.kill();
        run({"sh", "-c", "rm -rf \"$1\" && cp -a \"$0\" \"$1\"", before, folder});
        record(first, nullptr);
        panel.start();
        EXPECT_EQ(unlock(alice, FIRST), "");
        if (!stored_since.empty()) store(stored_since, "two");
        panel.kill();
        for (const Entry& entry : list_folder(after))
            run({"cp", "-a", after + "/" + entry.name, folder + "/" + entry.name + ".rk"});
        record(second, first);
        panel.start();
    };
    const std::map<std::string, std::string> one{{"a", "one"}}, both{{"a", "one"}, {"b", "two"}};
    stop_half_way("");
    EXPECT_EQ(unlock(alice, SECOND), "");
    EXPECT_EQ(contents(alice), one);
    EXPECT_EQ(on_disk("").size(), 2u);
    stop_half_way("b");
    EXPECT_EQ(unlock(alice, SECOND), "Wrong passphrase.");
    EXPECT_EQ(unlock(alice, FIRST), "");
    EXPECT_EQ(contents(alice), both);
    EXPECT_FALSE(pending());

    // A failing disk can often still be read: that is when people want to save their files.
    const auto set_writable = [&](bool on) {
        const unsigned long flags = MS_REMOUNT | MS_BIND | (on ? 0 : MS_RDONLY);
        ASSERT_EQ(mount("", folder.c_str(), "", flags, ""), 0);
    };
    stop_half_way("");
    ASSERT_EQ(mount(folder.c_str(), folder.c_str(), "", MS_BIND, ""), 0);
    panel.kill();
    panel.start();
    for (const char* passphrase : {SECOND, FIRST, FIRST}) {
        set_writable(false);
        EXPECT_EQ(unlock(alice, passphrase), "");
        EXPECT_EQ(contents(alice), one);
        EXPECT_EQ(on_disk("").size(), 4u);
        set_writable(true);
    }
    set_writable(false);
    EXPECT_EQ(alice.said(alice.post("/vault/reset")),
              "Not every file could be deleted: Read-only file system. The vault is still there; "
              "try again.");
    set_writable(true);
    EXPECT_EQ(unlock(alice, FIRST), "");
    EXPECT_EQ(contents(alice), one);
    EXPECT_EQ(on_disk("").size(), 2u);
    EXPECT_EQ(umount2(folder.c_str(), MNT_DETACH), 0);
}

TEST_F(Vaults, OutliveADiskThatGoesDuringAChange) {
    const testing::TempFolder disk;
    ASSERT_EQ(mount("none", disk.path.c_str(), "tmpfs", 0, ""), 0);
    make_folders(folder);
    const auto attach = [&] {
        ASSERT_EQ(mount(disk.path.c_str(), folder.c_str(), "", MS_BIND, ""), 0);
    };
    attach();
    create(FIRST, FIRST);
    std::map<std::string, std::string> files;
    for (int i = 0; i < 60; i++) {
        const std::string name = "file " + std::to_string(i);
        ASSERT_EQ(store(name, files[name] = name).status, 200);
    }
    const auto before = lstat_of(disk / ".zarnvault.idx")->st_ino;
    std::atomic<bool> over = false;
    std::thread unplug([&] {
        while (!over && lstat_of(disk / ".zarnvault.idx")->st_ino == before) continue;
        umount2(folder.c_str(), MNT_DETACH);
    });
    change(FIRST, SECOND);
    over = true;
    unplug.join();
    unlock(alice, SECOND);  // without its disk this must do no harm
    attach();
    EXPECT_EQ(unlock(alice, SECOND), "");
    EXPECT_EQ(contents(alice), files);
    umount2(folder.c_str(), MNT_DETACH);
    umount(disk.path.c_str());
}

// What people can do then must not cost them the files on it.
TEST_F(Vaults, WaitForTheirDisk) {
    create(FIRST, FIRST);
    store("a", "text");
    const std::string id = listed(alice)[0].second, old_copy = panel.data + "/old copy";
    ASSERT_TRUE(run({"cp", "-a", folder, old_copy}).ok());
    EXPECT_EQ(change(FIRST, SECOND), "Passphrase changed and the vault re-encrypted.");
    const std::string disk = panel.data + "/disk";
    ASSERT_EQ(rename(folder.c_str(), disk.c_str()), 0);

    const auto refuses_everything = [&] {
        const json record = saved("vault");
        Client elsewhere = panel.signed_in("alice");
        EXPECT_TRUE(elsewhere.get("/vault").has("A disk is missing"));
        for (const char* passphrase : {FIRST, SECOND})
            EXPECT_EQ(unlock(elsewhere, passphrase), "status 503");
        EXPECT_EQ(alice.get("/vault").status, 503);
        EXPECT_EQ(alice.get("/vault/dl/" + id).status, 503);
        EXPECT_EQ(alice.post("/vault/delete/" + id).status, 503);
        EXPECT_EQ(store("b", "x").body, R"({"ok": false, "msg": "Its disk is missing"})");
        EXPECT_EQ(change(SECOND, FIRST), "status 503");
        EXPECT_EQ(alice.post("/vault/reset").status, 503);
        EXPECT_EQ(create(FIRST, FIRST), "A vault already exists.");
        EXPECT_EQ(saved("vault"), record);
    };
    refuses_everything();  // mounted by hand, it stands in no table
    EXPECT_FALSE(exists(folder));

    ASSERT_EQ(rename(old_copy.c_str(), folder.c_str()), 0);
    const std::string table = read_file("/etc/fstab");
    replace_file("/etc/fstab", table + format("UUID=x %s ext4 nofail 0 2\n", folder));
    refuses_everything();
    EXPECT_EQ(list_folder(folder).size(), 2u);
    replace_file("/etc/fstab", table);

    remove_tree(folder);
    ASSERT_EQ(rename(disk.c_str(), folder.c_str()), 0);
    EXPECT_EQ(contents(alice), (std::map<std::string, std::string>{{"a", "text"}}));
    EXPECT_EQ(unlock(alice, SECOND), "");
}

// The copies of a change are the panel's doing: they must not lock anybody's backups out.
TEST_F(Vaults, DontCountTwiceWhileTheyChange) {
    create(FIRST, FIRST);
    const std::string blob = folder + "/" + std::string(32, 'a') + ".tv";
    for (const std::string& path : {blob, blob + ".rk"}) {
        replace_file(path, "");
        ASSERT_EQ(truncate(path.c_str(), off_t(QUOTA / 3 * 2)), 0);
    }
    alice.get("/");
    EXPECT_FALSE(truthy(saved("ftp_suspended")));
    EXPECT_EQ(store("a", "text").status, 200);
}

// Nobody must be shown an empty vault while his files are on their way to another key.
TEST_F(Vaults, ShowAllTheirFilesOrNone) {
    create(FIRST, FIRST);
    for (int i = 0; i < 20; i++) store(std::to_string(i), "x");
    std::atomic<bool> over = false;
    std::thread watching([&, client = alice]() mutable {
        while (!over) {
            const std::string page = client.get("/vault").body;
            EXPECT_TRUE(page.find("/vault/unlock") != page.npos ||
                        page.find("/vault/dl/") != page.npos);
        }
    });
    EXPECT_EQ(change(FIRST, SECOND), "Passphrase changed and the vault re-encrypted.");
    over = true;
    watching.join();
}

TEST_F(Vaults, KeepWhatArrivesWhileOthersAreDeleted) {
    create(FIRST, FIRST);
    for (int i = 0; i < 30; i++) store("old " + std::to_string(i), "x");
    const auto old = listed(alice);
    std::thread deleting([&, client = alice]() mutable {
        for (const auto& [name, id] : old) client.post("/vault/delete/" + id);
    });
    std::map<std::string, std::string> arrived;
    for (int i = 0; i < 30; i++) {
        const std::string name = "new " + std::to_string(i);
        EXPECT_EQ(store(name, arrived[name] = name).status, 200);
    }
    deleting.join();
    EXPECT_EQ(contents(alice), arrived);
}

TEST_F(Vaults, KeepWhatArrivesWhileTheyChange) {
    std::vector<std::thread> people;
    std::atomic<int> created = 0;
    for (int i = 0; i < 4; i++)
        people.emplace_back([&, client = alice]() mutable {
            const Values form{{"pass", FIRST}, {"pass2", FIRST}};
            created +=
                client.said(client.post("/vault/create", form)) == "Vault created and unlocked.";
        });
    for (auto& person : people) person.join();
    EXPECT_EQ(created, 1);
    unlock(alice, FIRST);

    people.clear();
    std::mutex lock;
    std::map<std::string, std::string> stored;
    for (int i = 0; i < 4; i++)
        people.emplace_back([&, i, client = alice]() mutable {
            for (int k = 0; k < 20; k++) {
                const std::string name = std::to_string(i) + "-" + std::to_string(k);
                if (client.upload("/vault/upload?xhr=1", {{name, name}}).status != 200) break;
                std::lock_guard guard(lock);
                stored[name] = name;
            }
        });
    EXPECT_EQ(change(FIRST, SECOND), "Passphrase changed and the vault re-encrypted.");
    for (auto& person : people) person.join();
    EXPECT_EQ(contents(alice), stored);
    EXPECT_EQ(on_disk(".tv").size(), stored.size());
}

}  // namespace
}  // namespace zarn::vault
