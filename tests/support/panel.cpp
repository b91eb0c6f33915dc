/*
 * Runs the real panel as a child process in a temporary folder of its own and talks to it over
 * HTTP. Panel writes the configuration, starts the program and waits until it answers; on
 * destruction it kills it and looks through its output for errors. Client acts as a browser: its
 * requests all go through send(), which keeps cookies and the CSRF token from the replies for the
 * next request. Redirects are not followed by send(), so tests see them as they are.
 */
#include "support/panel.h"

#include <arpa/inet.h>
#include <curl/curl.h>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <stdexcept>

#include "core/settings_tables.h"
#include "core/this_host.h"
#include "platform/clock.h"
#include "platform/crypto.h"
#include "platform/files.h"
#include "platform/text.h"
#include "support/page_form.h"

namespace zarn::testing {
namespace {

std::string make_temp_folder() {
    // mkdtemp writes the final name over the X's, so the string must be its own and writable.
    std::string name = std::filesystem::temp_directory_path() / "zarn-test-XXXXXX";
    if (!mkdtemp(name.data())) throw_errno(name);
    return name;
}

// A file that doesn't exist reads as "", so logs can be asked for before anything is written.
std::string read_text(const std::string& path) {
    std::ostringstream text;
    text << std::ifstream(path, std::ios::binary).rdbuf();
    return text.str();
}

void write_text(const std::string& path, std::string_view text, mode_t mode) {
    std::ofstream file(path, std::ios::binary);
    file << text;
    // Closed before the check, as a failed write may show only when the buffer is flushed. The
    // chmod sets the exact mode whatever the umask is.
    file.close();
    if (!file || chmod(path.c_str(), mode) != 0) throw std::runtime_error("can't write " + path);
}

int free_port() {
    int fd = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t size = sizeof address;
    auto* generic = reinterpret_cast<sockaddr*>(&address);
    // Port 0 lets the kernel pick a free one, getsockname tells which, and the close leaves it to
    // the panel.
    if (bind(fd, generic, size) != 0 || getsockname(fd, generic, &size) != 0) throw_errno();
    close(fd);
    return ntohs(address.sin_port);
}

bool listens(int port) {
    sockaddr_in address{.sin_family = AF_INET, .sin_port = htons(uint16_t(port))};
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    const Fd fd(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    return connect(fd.get(), reinterpret_cast<sockaddr*>(&address), sizeof address) == 0;
}

std::string url_encoded(const Values& form) {
    std::string text;
    for (const auto& [name, value] : form.items())
        text += (text.empty() ? "" : "&") + percent_encode(name) + "=" + percent_encode(value);
    return text;
}

// The content of <meta name="csrf-token" content="...">.
std::string token_in(const std::string& page) {
    size_t name = page.find("csrf-token\"");
    size_t content = page.find("content=\"", name);
    // A content attribute beyond the next '>' belongs to another tag and isn't the token.
    if (name == page.npos || content == page.npos || content > page.find('>', name)) return "";
    content += strlen("content=\"");
    return page.substr(content, page.find('"', content) - content);
}

// curl calls this for each piece of the body, hence the append. Returning anything but the size
// would abort the transfer.
size_t on_body(char* data, size_t, size_t size, void* reply) {
    static_cast<Reply*>(reply)->body.append(data, size);
    return size;
}

size_t on_header(char* data, size_t, size_t size, void* reply) {
    std::string line = trim({data, size});
    auto& headers = static_cast<Reply*>(reply)->headers;
    if (line.starts_with("HTTP/"))
        headers = {};  // after a "100 Continue"
    else if (size_t colon = line.find(':'); colon != line.npos)
        headers.add(line.substr(0, colon), trim(line.substr(colon + 1)));
    return size;
}

// Frees the handle and the list even when send() throws. curl doesn't copy the list, so it has to
// live until the transfer is over.
struct Curl {
    CURL* handle = curl_easy_init();
    curl_slist* headers = nullptr;
    void header(const std::string& line) { headers = curl_slist_append(headers, line.c_str()); }
    ~Curl() {
        curl_slist_free_all(headers);
        curl_easy_cleanup(handle);
    }
};

}  // namespace

TempFolder::TempFolder() : path(make_temp_folder()) {}
TempFolder::~TempFolder() {
    std::error_code ignored;
    // With an error code a failure doesn't throw, which a destructor mustn't do.
    std::filesystem::remove_all(path, ignored);
}

// --- Replies and the client ----------------------------------------------------------------------

json Reply::as_json() const {
    // A body that isn't JSON, such as an error page, gives null instead of an exception.
    try {
        return parse_json(body);
    } catch (const ValueError&) {
        return nullptr;
    }
}

std::string Reply::location() const {
    std::string target = headers.get("Location");
    size_t host = target.find("://");
    if (host == target.npos) return target;
    size_t path = target.find('/', host + 3);
    return path == target.npos ? "/" : target.substr(path);
}

std::string Client::cookie(std::string_view name) const {
    for (const auto& [known, value] : cookies_)
        if (known == name) return value;
    return "";
}

// The old entry goes first, so a name occurs once at most. An empty value just removes the cookie.
void Client::set_cookie(const std::string& name, const std::string& value) {
    std::erase_if(cookies_, [&](const auto& cookie) { return cookie.first == name; });
    if (!value.empty()) cookies_.emplace_back(name, value);
}

Reply Client::send(const std::string& method, const std::string& path, const std::string& body,
                   const Headers& extra) {
    Curl curl;
    Reply reply;
    reply.path = path;
    Headers all = headers;
    // Headers of this one request come after the client's own and take their place. The kept
    // cookies are used only if neither brought a Cookie header.
    for (const auto& [name, value] : extra.fields()) all.set(name, value);
    if (!address.empty()) all.set("X-Forwarded-For", address);
    std::string cookies;
    for (const auto& [name, value] : cookies_)
        cookies += (cookies.empty() ? "" : "; ") + name + "=" + value;
    if (!cookies.empty()) all.set_default("Cookie", cookies);
    // "Name;" is how curl is told to send a header with an empty value; "Name:" would leave the
    // header out.
    for (const auto& [name, value] : all.fields())
        curl.header(value.empty() ? name + ";" : name + ": " + value);

    // curl_easy_setopt is variadic and reads the type that the option calls for, hence 1L and
    // curl_off_t: a plain int could be read wrongly. The body isn't copied by curl, but outlives
    // the transfer as the caller's string.
    auto set = [&](CURLoption option, auto value) { curl_easy_setopt(curl.handle, option, value); };
    set(CURLOPT_URL, (base_url_ + path).c_str());
    set(CURLOPT_PATH_AS_IS, 1L);
    set(CURLOPT_PROXY, "");
    set(CURLOPT_TIMEOUT, 120L);
    set(CURLOPT_NOSIGNAL, 1L);
    // The method's name alone wouldn't do: curl would wait for a body that the answer to a HEAD
    // never brings.
    if (method == "HEAD") set(CURLOPT_NOBODY, 1L);
    // An empty POST also goes through here, so that it is sent with a length of 0. The explicit
    // size lets a body contain NUL bytes.
    if (!body.empty() || method == "POST") {
        set(CURLOPT_POSTFIELDSIZE_LARGE, curl_off_t(body.size()));
        set(CURLOPT_POSTFIELDS, body.data());
        if (!all.has("Content-Type"))
            curl.header("Content-Type:");  // else curl adds one of its own
    }
    set(CURLOPT_CUSTOMREQUEST, method.c_str());
    set(CURLOPT_HTTPHEADER, curl.headers);
    set(CURLOPT_WRITEFUNCTION, on_body);
    set(CURLOPT_WRITEDATA, static_cast<void*>(&reply));
    set(CURLOPT_HEADERFUNCTION, on_header);
    set(CURLOPT_HEADERDATA, static_cast<void*>(&reply));
    // Only a failed transfer throws. Statuses such as 404 or 500 are returned for the test to
    // judge.
    if (CURLcode code = curl_easy_perform(curl.handle); code != CURLE_OK)
        throw std::runtime_error(method + " " + path + ": " + curl_easy_strerror(code));
    long status = 0;
    curl_easy_getinfo(curl.handle, CURLINFO_RESPONSE_CODE, &status);
    reply.status = int(status);

    for (const auto& [name, value] : reply.headers.fields()) {
        if (lower(name) != "set-cookie") continue;
        size_t equals = value.find('='), end = value.find(';');
        bool gone = lower(value).find("max-age=0") != value.npos;
        // "sid=abc; Path=/" gives "sid" and "abc". Without a ';' the count is huge and substr
        // takes all the rest.
        set_cookie(value.substr(0, equals), gone ? "" : value.substr(equals + 1, end - equals - 1));
        csrf_.clear();  // a new session can have a new token
    }
    // Must follow the loop above, which clears the token: a page that sets a cookie and brings a
    // token leaves the new token in place.
    if (std::string token = token_in(reply.body); !token.empty()) csrf_ = token;
    return reply;
}

const std::string& Client::csrf() {
    // Whoever still owes the terms or a password is led there, to a page like any other.
    std::string path = "/login";
    // send() picks the token out of each page as a side effect. At most four pages are fetched,
    // each being where the last one led; if none has a token, "" is returned. The reference is to
    // csrf_, so later replies can change it.
    for (int i = 0; csrf_.empty() && i < 4; i++) path = get(path).headers.get("Location", path);
    return csrf_;
}

Reply Client::change(const std::string& path, const std::string& body, const std::string& type,
                     Headers extra) {
    // A token from the caller is kept, and no page is fetched for one, so a test can send a wrong
    // token.
    if (!extra.has("X-CSRF-Token")) extra.add("X-CSRF-Token", csrf());
    extra.set_default("Content-Type", type);
    return send("POST", path, body, extra);
}

Reply Client::get(const std::string& path, const Headers& extra) {
    return send("GET", path, "", extra);
}

Reply Client::submit(const Reply& page, const std::string& action, const Values& changes) {
    // An empty action posts to the page's own path, but filled_in() gets it unchanged, since it
    // compares it with the form's attribute.
    return post(action.empty() ? page.path : action, filled_in(page.body, action, changes));
}

// Follows the redirect after a change and returns the message shown there, "" if there is none.
// `refused` is the second result: it tells whether the message is marked as an error, and is reset
// at each call.
std::string Client::said(const Reply& reply) {
    refused = false;
    if (reply.status != 302) return "status " + std::to_string(reply.status);
    const std::string page = follow(reply).body;
    // Without a message `begin` is meaningless, so it isn't used until `at` has been checked.
    const size_t at = page.find("<div class=\"flash "), begin = page.find('>', at) + 1;
    if (at == page.npos) return "";
    refused = page.substr(at, begin - at).find("flash err") != page.npos;
    std::string text = trim(page.substr(begin, page.find("</div>", begin) - begin));
    // "&amp;" comes last, else "&amp;#39;" would be decoded twice and end as a quote instead of
    // "&#39;".
    for (const auto& [escape, plain] : {std::pair{"&#39;", "'"}, {"&#34;", "\""}, {"&amp;", "&"}})
        text = replace_all(text, escape, plain);
    return text;
}

Reply Client::post(const std::string& path, const Values& form, const Headers& extra) {
    return change(path, url_encoded(form), "application/x-www-form-urlencoded", extra);
}

Reply Client::post_json(const std::string& path, const json& body, const Headers& extra) {
    return change(path, dump_json(body), "application/json", extra);
}

Reply Client::upload(const std::string& path, const std::vector<FileUpload>& files,
                     const Values& fields, const Headers& extra) {
    // Random, so that the content of a file won't contain it by chance. In the body it has two
    // more hyphens in front, and after the last part two behind as well.
    const std::string boundary = "----" + random_token(18);
    std::string body;
    auto part = [&](const std::string& disposition, const std::string& content) {
        body += "--" + boundary + "\r\nContent-Disposition: form-data; " + disposition +
                "\r\n\r\n" + content + "\r\n";
    };
    for (const auto& [name, value] : fields.items()) part("name=\"" + name + "\"", value);
    // The part's Content-Type travels in the disposition string, as part() puts the blank line
    // after it. Quotes in a file name become %22, as browsers write them, so they don't end the
    // attribute.
    for (const auto& file : files)
        part("name=\"" + file.field + "\"; filename=\"" + replace_all(file.name, "\"", "%22") +
                 "\"\r\nContent-Type: " + file.type,
             file.content);
    body += "--" + boundary + "--\r\n";
    return change(path, body, "multipart/form-data; boundary=" + boundary, extra);
}

// --- The panel -----------------------------------------------------------------------------------

json_object Panel::user(const std::string& name, const std::string& role) {
    // A cheap cost: what is tested here isn't how long it takes.
    const std::string salt = "0123456789abcdef";
    // The cost and salt used here must be the ones written in the record below, from which a
    // password is checked.
    std::string digest = hex(scrypt(password_of(name), salt, {.n = 128, .r = 8, .p = 1}, 64));
    return {{"hash", "scrypt:128:8:1$" + salt + "$" + digest},
            {"role", role},
            {"email", name + "@example.com"}};
}

// The program is looked for one folder above that of the test: for "/build/tests/some_test" it is
// "/build/zarnstorage". Folders and config.json must be complete before start(), as the panel gets
// their places from there.
Panel::Panel(const json_object& settings)
    : program(std::filesystem::read_symlink("/proc/self/exe").parent_path().parent_path() /
              "zarnstorage"),
      settings_{{"secret_key", random_token(32)},
                // They would run the host's commands beside every test.
                {"repairs_done",
                 {"2.43-vault-quota-notice", "2.43-tenant-groups", "2.55-small-files",
                  "2.26-web-folder-owners", "2.55-ftp-service " + this_host()}},
                {"web_users", json_object{{"admin", user("admin", "admin")}}}} {
    storage = root_ / "storage";
    data = root_ / "data";
    // Given settings replace the defaults, but web_users is merged by name: the admin stays unless
    // a record called "admin" is given.
    for (const auto& [key, value] : settings) {
        if (key != "web_users")
            settings_[key] = value;
        else
            for (const auto& [name, record] : value.as_object())
                settings_["web_users"].as_object()[name] = record;
    }
    for (const auto& folder : {storage, data, root_ / "answers"})
        std::filesystem::create_directory(folder);
    for (const auto& [name, record] : settings_["web_users"].as_object())  // as their creation does
        if (text_of(member(record, "role")) == "tenant")
            std::filesystem::create_directory(join_path(storage, name));
    chmod(root_.path.c_str(), 0755);  // accounts of the panel reach their homes through it
    write_text(data + "/config.json", dump_json(settings_), 0600);
    start();
}

Panel::~Panel() {
    // Killed first, so that the output no longer grows while it is read.
    kill();
    if (may_fail) return;
    const std::vector<std::string> lines = split(output(), "\n");
    const std::string error = "unhandled error on ";
    for (size_t i = 0; i < lines.size(); i++) {
        const size_t at = lines[i].find(error);
        if (at == std::string::npos) continue;
        const std::string request = lines[i].substr(at + error.size());
        // After "unhandled error on GET /x" the test fails if there is also a line "GET /x 500".
        // The line after the error goes into the message.
        EXPECT_EQ(std::ranges::count(lines, request + " 500"), 0)
            << "Something went wrong: " << lines[i + 1];
    }
}

void Panel::start() {
    if (!port) port = free_port();  // clients survive a restart
    url = "http://127.0.0.1:" + std::to_string(port);
    const std::string output = root_ / "stderr";
    const std::string no_update =
        std::getenv("ZARN_UPDATE_URL") ? "" : "1";  // with a feed of its own
    // env removes and sets the variables and then replaces itself with the panel, so pid_ is the
    // panel's own and kill() hits it directly.
    std::vector<std::string> command{"env",
                                     "--unset=ZARN_UPLOAD_TMP",
                                     "--unset=ZARN_JOBS_TMP",
                                     "ZARN_STORAGE_ROOT=" + storage,
                                     "QUENLO_DIR=" + data,
                                     "ZARN_BIND_HOST=127.0.0.1",
                                     "ZARN_BIND_PORT=" + std::to_string(port),
                                     "ZARN_NO_UPDATE=" + no_update,
                                     "ZARN_COMMANDS=" + (root_ / "commands"),
                                     "ZARN_ANSWERS=" + (root_ / "answers"),
                                     program};
    // All is ready before the fork: another thread of the test may hold a lock of the memory then,
    // and a child that allocates would wait for it for ever.
    std::vector<char*> words;
    // These point into the strings of `command`, which must not change from here on. execv needs
    // the null at the end.
    for (std::string& word : command) words.push_back(word.data());
    words.push_back(nullptr);

    pid_ = fork();
    if (pid_ < 0) throw_errno();
    if (pid_ == 0) {
        // The kernel kills the panel when the thread that forked it ends, so a crashed test leaves
        // none behind. Start a Panel from a thread that outlives it.
        prctl(PR_SET_PDEATHSIG, SIGKILL);
        // Appends, so after a restart output() still has what was said before.
        int log = open(output.c_str(), O_WRONLY | O_CREAT | O_APPEND, 0600);
        dup2(log, 1);
        dup2(log, 2);
        execv("/usr/bin/env", words.data());
        // Unlike exit, this doesn't flush the buffers copied from the test or run its exit
        // handlers.
        _exit(127);
    }

    for (double end = steady_now() + 120; steady_now() < end; usleep(10'000)) {
        // A panel that ended is reaped here, so pid_ must become 0: kill() could otherwise hit a
        // process that got the number later.
        if (waitpid(pid_, nullptr, WNOHANG) == pid_) {
            pid_ = 0;
            throw std::runtime_error("the panel ended while starting:\n" + read_text(output));
        }
        // Asks for the port first, since get() throws when nothing listens there yet.
        if (listens(port) && client().get("/healthz").status == 200) return;
    }
    // The destructor doesn't run when the constructor throws, so the child has to be ended here.
    kill();
    throw std::runtime_error("the panel doesn't answer:\n" + read_text(output));
}

void Panel::kill() {
    if (pid_ <= 0) return;
    ::kill(pid_, SIGKILL);
    // Reaps the child, so it is really gone before a new start() takes the same port. With pid_ at
    // 0 a second call does nothing.
    waitpid(pid_, nullptr, 0);
    pid_ = 0;
}

Client Panel::signed_in(const std::string& user) const {
    Client client(url);
    Reply reply = client.post("/login", {{"username", user}, {"password", password_of(user)}});
    // A successful login redirects; any other status is taken as a failure. The terms are accepted
    // next, so that the client isn't led to them later.
    if (reply.status != 302) throw std::runtime_error(user + " can't sign in:\n" + reply.body);
    client.post("/terms");
    return client;
}

json_object Panel::settings() const {
    // Reads the panel's saved settings straight from its database. Only the file's name is taken
    // from DB_FILE, as its folder is this panel's own.
    Db saved(data + "/" + std::string(base_name(DB_FILE)));
    return read_settings(saved);
}

std::string Panel::log() const {
    return read_text(data + "/logs/app.log");
}

std::string Panel::output() const {
    return read_text(root_ / "stderr");
}

std::vector<std::string> Panel::commands() const {
    auto lines = split(read_text(root_ / "commands"), "\n");
    // The text ends with a line break, so the last piece is empty: "a\nb\n" splits into "a", "b"
    // and "".
    lines.pop_back();
    return lines;
}

void Panel::answer(const std::string& program, const std::string& script) const {
    // Stored as an executable script under the program's name, in the folder given as
    // ZARN_ANSWERS. A second answer for the same program replaces the first.
    write_text(root_ / ("answers/" + program), "#!/bin/sh\n" + script + "\n", 0755);
}

}  // namespace zarn::testing
