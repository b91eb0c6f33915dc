// The real panel on throw-away folders, and a browser-like client for it.
//
//     Panel panel;                                   // one administrator, "admin", who owes nothing
//     Client admin = panel.signed_in("admin");
//     EXPECT_EQ(admin.post("/folders/create", {{"folder", "x"}}).status, 302);
//
// Tests run as root in a private mount namespace (see ./test), so accounts that the panel creates are
// real and leave no trace.
#pragma once

#include <string>
#include <vector>

#include "platform/http.h"
#include "platform/json.h"

namespace zarn::testing {

// A folder that is gone at the end of the test.
class TempFolder {
  public:
    TempFolder();
    ~TempFolder();
    TempFolder(const TempFolder&) = delete;
    std::string path;
    std::string operator/(std::string_view name) const { return join_path(path, name); }
};

struct Reply {
    int status = 0;
    Headers headers;
    std::string body;
    json as_json() const;                 // null when the body is no JSON
    std::string location() const;         // path and query of a redirect
    bool has(std::string_view text) const { return body.find(text) != body.npos; }
};

struct FileUpload {
    std::string name;
    std::string content;
    std::string field = "file";
    std::string type = "application/octet-stream";
};

// Keeps cookies (Secure ones too) and sends the CSRF token of the last page with every change.
class Client {
  public:
    explicit Client(std::string base_url);
    std::string address;  // the client address that the panel sees; "" for the real one
    std::string csrf;     // taken from every page that carries one
    std::vector<std::pair<std::string, std::string>> headers;  // sent with every request

    Reply get(const std::string& path, const Headers& extra = {});
    Reply post(const std::string& path, const Values& form = {}, const Headers& extra = {});
    Reply post_json(const std::string& path, const json& body, const Headers& extra = {});
    Reply upload(const std::string& path, const std::vector<FileUpload>& files,
                 const Values& fields = {}, const Headers& extra = {});
    Reply send(const std::string& method, const std::string& path, const std::string& body = "",
               const Headers& extra = {});
    Reply follow(const Reply& reply);     // GETs where a redirect points

    std::string cookie(const std::string& name) const;
    void set_cookie(const std::string& name, const std::string& value);

  private:
    std::string base_url_;
    std::vector<std::pair<std::string, std::string>> cookies_;
};

class Panel {
  public:
    // `settings` are merged over those of a fresh installation. Waits until /healthz answers.
    explicit Panel(const json_object& settings = {});
    ~Panel();
    Panel(const Panel&) = delete;

    std::string url;      // "http://127.0.0.1:40123"
    int port = 0;
    std::string storage;  // ZARN_STORAGE_ROOT
    std::string data;     // QUENLO_DIR

    Client client() const { return Client(url); }
    // Signs in a user whose password is password_of(name).
    Client signed_in(const std::string& user) const;
    static std::string password_of(const std::string& user);
    // A web-user record as the settings hold it, with that password, the terms accepted and an
    // e-mail address: for {"web_users", {{"alice", Panel::user("tenant")}}}.
    static json_object user(const std::string& name, const std::string& role);

    void kill();          // SIGKILL, as a power cut would
    void start();         // on the same folders
    std::string log() const;  // app.log so far

  private:
    TempFolder root_;
    int pid_ = 0;
};

}  // namespace zarn::testing
