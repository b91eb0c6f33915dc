// A request and its answer, as plain values.
//
// The request is ambient: request() is the one that the current thread is answering. Its body is
// unread until somebody asks for it, so a handler can refuse by the declared length first.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

#include "platform/json.h"
#include "platform/publish.h"

namespace zarn {

// Header fields in order; names compare without case. A value with a line break is a ValueError.
class Headers {
  public:
    using Field = std::pair<std::string, std::string>;
    Headers() = default;
    Headers(std::initializer_list<Field> fields);
    void add(std::string name, std::string value);
    void set(std::string name, std::string value);          // replaces all of that name
    void set_default(std::string name, std::string value);  // only where absent
    void remove(std::string_view name);
    bool has(std::string_view name) const;
    std::string get(std::string_view name, std::string_view fallback = "") const;  // the first one
    std::string media_type() const;  // of "Content-Type": without parameters, lower case
    const std::vector<Field>& fields() const { return fields_; }

  private:
    std::vector<Field> fields_;
};

// Fields of a query string or form: repeated names keep their order, the first value wins.
class Values {
  public:
    Values() = default;
    Values(std::initializer_list<std::pair<std::string, std::string>> items) : items_(items) {}
    static Values parse(std::string_view urlencoded);
    void add(std::string name, std::string value);
    bool has(std::string_view name) const;
    std::string get(std::string_view name, std::string_view fallback = "") const;
    std::vector<std::string> all(std::string_view name) const;
    const std::vector<std::pair<std::string, std::string>>& items() const { return items_; }

  private:
    std::vector<std::pair<std::string, std::string>> items_;
};

// One file of a multipart body. `spool` has no name on disk; publish() gives it one in place.
struct FilePart {
    std::string field;
    std::string filename;  // as the client sent it: clean it before use
    std::string content_type;
    Spool spool;
};

// Bytes of a form without its files, and of any other body of which a handler names no limit: the
// script of a scheduled job with all of its percent signs fits in.
constexpr size_t MOST_FORM = 2 << 20;
// The same where anybody may send a form, or files beside it: names, passwords and other short fields.
constexpr size_t MOST_SHORT_FORM = 64 << 10;

// Takes the bytes of one file part as they arrive, and an empty piece when the part came whole.
using PartWriter = std::function<void(std::string_view piece)>;

// The cookie session: JSON members signed into the client's cookie. Nothing of it is on the server.
class Session {
  public:
    const json& get(std::string_view key) const { return member(values_, key); }
    std::string text(std::string_view key) const { return text_of(get(key)); }
    void set(std::string_view key, json value);
    void remove(std::string_view key);
    void clear();
    bool permanent = false;  // outlives the browser's session: 30 days

    const json_object& values() const { return values_; }
    bool changed() const { return changed_ || permanent != was_permanent_; }

    // Messages for the next page that is rendered; taking them empties the list.
    void flash(const std::string& text, const std::string& category = "ok");
    std::vector<std::pair<std::string, std::string>> take_flashes();  // category, text

    // The cookie's value. Opening a forged, foreign or 30 days old one gives an empty session;
    // sealing cuts flashes short where the cookie would pass the 4096 bytes that browsers keep.
    static Session open(std::string_view cookie, std::string_view secret);
    std::string seal(std::string_view secret) const;

  private:
    json_object values_;
    bool changed_ = false;
    bool was_permanent_ = false;
};

// What the server, or a test, knows about a request before anybody reads its body.
struct RequestHead {
    std::string method = "GET";
    std::string target = "/";  // path and query as sent
    Headers headers;
    std::string remote_addr = "127.0.0.1";
    std::string scheme = "http";
    std::string host = "localhost";  // with its port, as the client sees it
};

class Request {
  public:
    // Reads the next bytes of the body into a buffer; 0 at its end. Throws HttpError 400 when the
    // body ends too early and 408 when the client falls silent.
    using BodyReader = std::function<size_t(char* buffer, size_t size)>;
    explicit Request(RequestHead head, BodyReader body = {}, std::function<bool()> hung_up = {});

    const std::string method;
    const std::string path;  // percent-decoded, raw bytes
    const std::string query_string;
    const Values query;
    const Headers headers;
    const std::string remote_addr;  // behind the one trusted proxy, the client's
    const std::string scheme;
    const std::string host;

    std::string endpoint;  // "" until a rule has matched, and on 404 and 405
    std::string language;  // of the answer; "" until somebody has asked for it
    Session session;

    std::string cookie(std::string_view name) const;
    std::string content_type() const { return headers.media_type(); }
    uint64_t content_length() const;  // 0 when missing or chunked
    std::string host_name() const;    // without the port and IPv6 brackets
    std::string root_url() const;     // "https://host:8443/"
    // Whether nobody waits for the answer any more: long work ends then.
    bool has_hung_up() const { return hung_up_ && hung_up_(); }

    // The body, in one of these forms; the first to be asked for reads it. Files come in only where
    // a handler asks for them: everywhere else they are refused with 400.
    const Values& form();                              // also the text fields of a multipart body
    const std::string& text(size_t most = MOST_FORM);  // 413 beyond `most`
    std::string take_text(size_t most);       // the same, once: a large one isn't kept here, too
    json body_json(size_t most = MOST_FORM);  // whatever the content type; null if not JSON
    void read_body();                         // now, for whoever asks later
    Request detached();  // with its body, for work that may outlive the connection
    // The one file of the form, spooled to an unlinked file; any other one is refused. `admit`
    // hears how large it becomes before each piece is written, and throws when that is too much.
    // It waits on the disk of `folder`, where it is to stay, since another one may have no room for it.
    using Admit = std::function<void(uint64_t size)>;
    std::optional<FilePart> file(std::string_view field, const Admit& admit = {},
                                 const std::string& folder = "");
    // Gives the bytes of each file part to a function of the caller's, for what must not lie on the
    // disk as it came. Text fields that came before it are in form() by then; without a function
    // the part is passed over. Text beside files is a few short fields: there may be any number of
    // such forms at once.
    using PartOpener = std::function<PartWriter(const FilePart& part)>;
    void receive(const PartOpener& open);

  private:
    void read_form();
    void read_multipart(const PartOpener& open, size_t most_text);
    BodyReader body_;
    std::function<bool()> hung_up_;
    bool body_taken_ = false;
    bool form_read_ = false;
    Values form_;
    std::string text_;
};

Request& request();
bool has_request();
inline Session& session() {
    return request().session;
}
inline void flash(const std::string& text, const std::string& category = "ok") {
    session().flash(text, category);
}

// Makes a request the current thread's own for the length of a block.
class RequestScope {
  public:
    explicit RequestScope(Request& request);
    ~RequestScope();
    RequestScope(const RequestScope&) = delete;

  private:
    Request* outer_;
};

// --- Answers ---

struct FileSlice {
    std::shared_ptr<Fd> file;
    uint64_t offset = 0;
    uint64_t length = 0;
};
// Writes one piece to the client; false once the client has gone. An empty piece only asks.
using Writer = std::function<bool(std::string_view piece)>;
struct Stream {
    std::function<void(const Writer& write)> produce;
    // Where known, the client hears it and a short body is an error.
    std::optional<uint64_t> length;
};

struct Response {
    Response() = default;
    Response(std::string html, int status = 200);
    Response(const char* html) : Response(std::string(html)) {}
    int status = 200;
    Headers headers;
    std::variant<std::string, FileSlice, Stream> body;
};

Response text_response(std::string text, const std::string& content_type, int status = 200);
Response json_response(const json& value, int status = 200);
// 302. Control characters, blanks, backslashes and non-ASCII bytes of the URL are percent-encoded.
Response redirect(const std::string& url);
Response empty_response(int status = 204);

struct CookieOptions {
    std::optional<int64_t> max_age;
    bool http_only = false;
    bool secure = false;
};
void set_cookie(Response& response, const std::string& name, const std::string& value,
                const CookieOptions& options = {});

// A file, or the part of it that the current request asks for: ranges, conditions and HEAD are
// taken care of. The type is guessed from the name when not given.
struct SendOptions {
    std::string name;  // what the client may call it; UTF-8 or raw bytes
    bool attachment = false;
    std::string content_type;
    std::optional<int> max_age;
};
Response send_file(const std::string& path, const SendOptions& options = {});
Response send_file(Fd file, const SendOptions& options);
// Both "" when unknown.
std::string guess_type(std::string_view filename);
std::string usual_extension(std::string_view media_type);  // ".jpg" of "image/jpeg"

// Ends the request with an error page. The headers go out with it.
struct HttpError : std::runtime_error {
    explicit HttpError(int status, Headers headers = {});
    int status;
    Headers headers;
};
[[noreturn]] void fail(int status, Headers headers = {});
// Ends the request with an answer that is already made.
struct Answered {
    Response response;
};

}  // namespace zarn
