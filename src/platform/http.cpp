#include "platform/http.h"

#include <algorithm>
#include <boost/beast/core/string.hpp>

#include "platform/crypto.h"
#include "platform/errors.h"
#include "platform/text.h"

namespace zarn {
namespace {

namespace beast = boost::beast;

constexpr size_t MOST_SESSION = 4000;  // leaves room for the cookie's name and attributes
constexpr int64_t SESSION_LIFETIME = 30 * 86400;
constexpr const char* FLASHES = "_flashes";
constexpr const char* PERMANENT = "_permanent";

// Whatever breaks a line could add a header of its own.
void check_field(std::string_view name, std::string_view value) {
    constexpr std::string_view bad("\r\n\0", 3);
    if (name.find_first_of(bad) != name.npos || value.find_first_of(bad) != value.npos)
        throw ValueError("line break in a header value");
}

// "/path?query" of a target, which may also be a whole URL.
std::string_view path_and_query(std::string_view target) {
    if (target.starts_with('/')) return target;
    size_t scheme = target.find("://");
    if (scheme == target.npos) return target;
    size_t path = target.find_first_of("/?", scheme + 3);
    return path == target.npos ? "/" : target.substr(path);
}

std::string path_of(std::string_view target) {
    std::string_view whole = path_and_query(target);
    std::string path = percent_decode(whole.substr(0, whole.find('?')));
    return path.empty() ? "/" : path;
}

std::string query_of(std::string_view target) {
    std::string_view whole = path_and_query(target);
    size_t mark = whole.find('?');
    return std::string(mark == whole.npos ? "" : whole.substr(mark + 1));
}

// The newest messages that fit into so many bytes of JSON; a single long one is cut short.
json_array newest_flashes(const json_array& flashes, size_t room) {
    json_array kept;
    for (size_t i = flashes.size(); i-- > 0;) {
        json flash = flashes[i];
        const std::string text = text_of(flash.as_array()[1]);
        size_t characters = length(text);
        size_t size = dump_json(flash).size() + 2;
        while (kept.empty() && size > room) {
            if (!(characters /= 2)) return kept;
            flash.as_array()[1] = cut(text, characters) + "…";
            size = dump_json(flash).size() + 2;
        }
        if (size > room) break;
        room -= size;
        kept.insert(kept.begin(), std::move(flash));
    }
    return kept;
}

thread_local Request* current = nullptr;

}  // namespace

Headers::Headers(std::initializer_list<Field> fields) : fields_(fields) {
    for (auto& [name, value] : fields_) check_field(name, value);
}

void Headers::add(std::string name, std::string value) {
    check_field(name, value);
    fields_.emplace_back(std::move(name), std::move(value));
}

void Headers::set(std::string name, std::string value) {
    check_field(name, value);
    remove(name);
    fields_.emplace_back(std::move(name), std::move(value));
}

void Headers::set_default(std::string name, std::string value) {
    if (!has(name)) add(std::move(name), std::move(value));
}

void Headers::remove(std::string_view name) {
    std::erase_if(fields_, [&](const Field& field) { return beast::iequals(field.first, name); });
}

bool Headers::has(std::string_view name) const {
    return std::any_of(fields_.begin(), fields_.end(),
                       [&](const Field& field) { return beast::iequals(field.first, name); });
}

std::string Headers::get(std::string_view name, std::string_view fallback) const {
    for (auto& field : fields_)
        if (beast::iequals(field.first, name)) return field.second;
    return std::string(fallback);
}

std::string Headers::media_type() const {
    return lower(trim(split(get("Content-Type"), ";")[0]));
}

Values Values::parse(std::string_view urlencoded) {
    Values values;
    while (!urlencoded.empty()) {
        std::string_view item = urlencoded.substr(0, urlencoded.find('&'));
        urlencoded.remove_prefix(std::min(item.size() + 1, urlencoded.size()));
        if (item.empty()) continue;
        size_t equals = std::min(item.find('='), item.size());
        values.add(percent_decode(item.substr(0, equals), true),
                   percent_decode(item.substr(std::min(equals + 1, item.size())), true));
    }
    return values;
}

void Values::add(std::string name, std::string value) {
    items_.emplace_back(std::move(name), std::move(value));
}

bool Values::has(std::string_view name) const {
    return std::any_of(items_.begin(), items_.end(),
                       [&](auto& item) { return item.first == name; });
}

std::string Values::get(std::string_view name, std::string_view fallback) const {
    for (auto& item : items_)
        if (item.first == name) return item.second;
    return std::string(fallback);
}

std::vector<std::string> Values::all(std::string_view name) const {
    std::vector<std::string> found;
    for (auto& item : items_)
        if (item.first == name) found.push_back(item.second);
    return found;
}

// --- Session ---

void Session::set(std::string_view key, json value) {
    values_[key] = std::move(value);
    changed_ = true;
}

void Session::remove(std::string_view key) {
    if (remove_member(values_, key)) changed_ = true;
}

void Session::clear() {
    if (!values_.empty()) changed_ = true;
    values_.clear();
    permanent = false;
}

void Session::flash(const std::string& text, const std::string& category) {
    json& flashes = values_[FLASHES];
    if (!flashes.is_array()) flashes = json_array();
    flashes.as_array().push_back(json_array{valid_utf8(category), valid_utf8(text)});
    changed_ = true;
}

std::vector<std::pair<std::string, std::string>> Session::take_flashes() {
    std::vector<std::pair<std::string, std::string>> taken;
    const json& flashes = get(FLASHES);
    if (!flashes.is_array()) return taken;
    for (const json& flash : flashes.as_array())
        if (flash.is_array() && flash.as_array().size() == 2)
            taken.emplace_back(text_of(flash.as_array()[0]), text_of(flash.as_array()[1]));
    remove(FLASHES);
    return taken;
}

Session Session::open(std::string_view cookie, std::string_view secret) {
    Session session;
    if (cookie.empty()) return session;
    auto opened = open_signed(secret, "session", cookie, SESSION_LIFETIME);
    if (!opened || !opened->is_object()) return session;
    session.values_ = std::move(opened->as_object());
    session.permanent = session.was_permanent_ = remove_member(session.values_, PERMANENT);
    return session;
}

std::string Session::seal(std::string_view secret) const {
    json_object kept = values_;
    if (permanent) kept[PERMANENT] = true;
    std::string cookie = sign_value(secret, "session", kept);
    if (cookie.size() <= MOST_SESSION || !get(FLASHES).is_array()) return cookie;

    kept[FLASHES] = json_array();
    size_t rest = sign_value(secret, "session", kept).size();
    size_t room = rest < MOST_SESSION ? (MOST_SESSION - rest) * 3 / 4 : 0;  // Base64 takes the rest
    kept[FLASHES] = newest_flashes(get(FLASHES).as_array(), room);
    return sign_value(secret, "session", kept);
}

// --- Request ---

Request::Request(RequestHead head, BodyReader body, std::function<bool()> hung_up)
    : method(std::move(head.method)),
      path(path_of(head.target)),
      query_string(query_of(head.target)),
      query(Values::parse(query_string)),
      headers(std::move(head.headers)),
      remote_addr(std::move(head.remote_addr)),
      scheme(std::move(head.scheme)),
      host(std::move(head.host)),
      body_(std::move(body)),
      hung_up_(std::move(hung_up)) {}

std::string Request::cookie(std::string_view name) const {
    for (auto& [field, value] : headers.fields()) {
        if (!beast::iequals(field, "cookie")) continue;
        for (const std::string& item : split(value, ";")) {
            size_t equals = item.find('=');
            if (equals != item.npos && trim(item.substr(0, equals)) == name)
                return trim(item.substr(equals + 1));
        }
    }
    return "";
}

uint64_t Request::content_length() const {
    return uint64_t(std::max<int64_t>(0, parse_int(headers.get("content-length")).value_or(0)));
}

std::string Request::host_name() const {
    if (host.starts_with('[')) return host.substr(1, host.find(']') - 1);
    size_t colon = host.find(':');
    return host.rfind(':') == colon ? host.substr(0, colon) : host;  // several: a bare IPv6 address
}

std::string Request::root_url() const {
    return scheme + "://" + host + "/";
}

Request& request() {
    if (!current) throw std::logic_error("this thread answers no request");
    return *current;
}

bool has_request() {
    return current;
}

RequestScope::RequestScope(Request& request) : outer_(std::exchange(current, &request)) {}
RequestScope::~RequestScope() {
    current = outer_;
}

// --- Answers ---

Response::Response(std::string html, int status)
    : status(status),
      headers{{"Content-Type", "text/html; charset=utf-8"}},
      body(std::move(html)) {}

Response text_response(std::string text, const std::string& content_type, int status) {
    Response response;
    response.status = status;
    response.headers.add("Content-Type", content_type);
    response.body = std::move(text);
    return response;
}

Response json_response(const json& value, int status) {
    return text_response(dump_json(value), "application/json", status);
}

Response redirect(const std::string& url) {
    std::string location;
    for (char c : url) {
        bool plain = c > ' ' && c < 127 && c != '\\';
        location += plain ? std::string(1, c) : percent_encode({&c, 1});
    }
    Response response("", 302);
    response.headers.add("Location", location);
    return response;
}

Response empty_response(int status) {
    Response response;
    response.status = status;
    return response;
}

void set_cookie(Response& response, const std::string& name, const std::string& value,
                const CookieOptions& options) {
    for (char c : value)
        if (c <= ' ' || c >= 127 || c == ';' || c == ',' || c == '"' || c == '\\')
            throw ValueError("character that a cookie can't hold");
    std::string text = name + "=" + value + "; Path=/";
    if (options.max_age) text += "; Max-Age=" + std::to_string(*options.max_age);
    if (options.http_only) text += "; HttpOnly";
    if (options.secure) text += "; Secure";
    response.headers.add("Set-Cookie", text + "; SameSite=Lax");
}

HttpError::HttpError(int status, Headers headers)
    : std::runtime_error("HTTP " + std::to_string(status)),
      status(status),
      headers(std::move(headers)) {}

void fail(int status, Headers headers) {
    throw HttpError(status, std::move(headers));
}

}  // namespace zarn
