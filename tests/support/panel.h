// The real panel on throw-away folders, and a browser-like client for it.
//
//     Panel panel;  // one administrator, "admin", who owes nothing
//     Client admin = panel.signed_in("admin");
//     EXPECT_EQ(admin.said(admin.post("/folders/create", {{"folder", "x"}})), "Folder 'x' created.");
//
// Tests run as root on a private host (scripts/private-host), so accounts that the panel creates
// are real and leave no trace.
#pragma once

#include <sys/types.h>

#include <string>
#include <string_view>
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
    const std::string path;
    std::string operator/(std::string_view name) const { return path + "/" + std::string(name); }
};

// What a ValueError of the work says, "" when it was done.
template <class Work>
std::string refusal_of(Work work) {
    try {
        work();
        return "";
    } catch (const ValueError& refusal) {
        return refusal.what();
    }
}

struct Reply {
    std::string path;  // what was asked for
    int status = 0;
    Headers headers;
    std::string body;
    json as_json() const;          // null when the body is no JSON
    std::string location() const;  // path and query of a redirect
    bool has(std::string_view text) const { return body.find(text) != body.npos; }
};

struct FileUpload {
    std::string name;
    std::string content;
    std::string field = "file";
    std::string type = "application/octet-stream";
};

// Keeps cookies, Secure ones too, and follows no redirect by itself. A copy is a second browser
// with the same session.
class Client {
  public:
    explicit Client(std::string base_url) : base_url_(std::move(base_url)) {}
    std::string address;  // the client address that the panel sees; "" for the real one
    Headers headers;      // sent with every request

    Reply get(const std::string& path, const Headers& extra = {});
    Reply follow(const Reply& reply) { return get(reply.location()); }
    // Sends a form of that page as a browser does, with these changes: see page_form.h.
    //     admin.submit(admin.get("/"), "/users/add", {{"username", "nas"}, {"password", "..."}})
    Reply submit(const Reply& page, const std::string& action, const Values& changes = {});
    // The message on the page to which a form led; "status 400" when it led nowhere.
    std::string said(const Reply& reply);
    bool refused = false;  // whether that message was red

    // These carry the session's CSRF token as the pages' own scripts do.
    Reply post(const std::string& path, const Values& form = {}, const Headers& extra = {});
    Reply post_json(const std::string& path, const json& body, const Headers& extra = {});
    Reply upload(const std::string& path, const std::vector<FileUpload>& files,
                 const Values& fields = {}, const Headers& extra = {});
    const std::string& csrf();  // from the last page, or from a new one

    // Exactly this request, without a token. Throws when no answer comes.
    Reply send(const std::string& method, const std::string& path, const std::string& body = "",
               const Headers& extra = {});

    std::string cookie(std::string_view name) const;
    void set_cookie(const std::string& name, const std::string& value);  // "" removes it

  private:
    friend class Panel;
    Reply change(const std::string& path, const std::string& body, const std::string& type,
                 Headers extra);
    std::string base_url_;
    std::string csrf_;
    std::vector<std::pair<std::string, std::string>> cookies_;
};

class Panel {
  public:
    // `settings` are merged over those of a fresh installation, web users one by one. Returns when
    // /healthz answers; throws with the panel's last words when it doesn't start.
    explicit Panel(const json_object& settings = {});
    ~Panel();
    Panel(const Panel&) = delete;

    // Whether "something went wrong" is an answer that the test wants to see. Any other test fails by it:
    // people need to hear what they did wrong, or what is missing.
    bool may_fail = false;

    const std::string program;  // its path
    std::string url;            // "http://127.0.0.1:40123"
    int port = 0;
    std::string storage;  // ZARN_STORAGE_ROOT
    std::string data;     // QUENLO_DIR

    Client client() const { return Client(url); }
    // Signs in a user whose password is password_of(name), and accepts the terms.
    Client signed_in(const std::string& user) const;
    static std::string password_of(const std::string& user) { return "password of " + user; }
    // A web-user record with that password, as the settings hold it:
    // Panel panel({{"web_users", {{"alice", Panel::user("alice", "tenant")}}}});
    static json_object user(const std::string& name, const std::string& role);

    void kill();   // SIGKILL, as a power cut would
    void start();  // on the same folders

    json_object settings() const;  // as they are saved
    std::string log() const;       // app.log so far
    std::string output() const;    // the same with a line for every request, as the journal has it
    // Calls of programs that would change the machine, "systemctl restart vsftpd", oldest first.
    std::vector<std::string> commands() const;
    // What such a program does from now on, as a shell script: answer("systemctl", "echo active").
    void answer(const std::string& program, const std::string& script) const;

  private:
    TempFolder root_;
    json_object settings_;
    pid_t pid_ = 0;
};

}  // namespace zarn::testing
