// A rule is kept as a list of parts: "/up/<secret>/check" is the text "/up/", a variable, the text
// "/check". A variable always fills its segment, so one pass from left to right decides. Paths are
// matched as the hooks see them, percent-decoded: one reading of a path everywhere.
#include "platform/router.h"

#include <map>

#include "platform/clock.h"
#include "platform/log.h"

namespace zarn {
namespace {

constexpr int64_t KEPT_SIGN_IN = 30 * 86400;
constexpr const char* SESSION_COOKIE = "session";

struct Part {
    enum Kind { literal, segment, rest, number };
    Kind kind;
    std::string text;  // the literal itself, or the variable's name
};

struct Rule {
    Route route;
    std::vector<Part> parts;
};

struct Table {
    App app;
    std::vector<Rule> rules;
    std::multimap<std::string, const Rule*> by_endpoint;
};

// Written once, before the first request; never destroyed, since threads use it to the end.
Table* table = nullptr;

Part parse_variable(const std::string& rule, const std::string& text) {
    const size_t colon = text.find(':');
    const std::string type = colon == text.npos ? "" : text.substr(0, colon);
    const std::string name = colon == text.npos ? text : text.substr(colon + 1);
    const std::map<std::string, Part::Kind> kinds = {
        {"", Part::segment}, {"path", Part::rest}, {"int", Part::number}};
    const auto kind = kinds.find(type);
    if (kind == kinds.end() || name.empty()) throw ValueError("malformed rule " + rule);
    return {kind->second, name};
}

std::vector<Part> parse_rule(const std::string& rule) {
    std::vector<Part> parts;
    size_t at = 0;
    while (at < rule.size()) {
        const size_t open = std::min(rule.find('<', at), rule.size());
        if (open > at) parts.push_back({Part::literal, rule.substr(at, open - at)});
        if (open == rule.size()) break;
        const size_t close = rule.find('>', open);
        const bool fills_segment = close != rule.npos && open > 0 && rule[open - 1] == '/' &&
                                   (close + 1 == rule.size() || rule[close + 1] == '/');
        if (!fills_segment) throw ValueError("malformed rule " + rule);
        parts.push_back(parse_variable(rule, rule.substr(open + 1, close - open - 1)));
        at = close + 1;
        if (parts.back().kind == Part::rest && at < rule.size())
            throw ValueError("malformed rule " + rule + ": a path comes last");
    }
    if (!rule.starts_with('/')) throw ValueError("malformed rule " + rule);
    return parts;
}

bool is_number(std::string_view text) {
    const auto digit = [](char c) { return c >= '0' && c <= '9'; };
    // parse_int saturates; a number beyond its range names nothing here.
    return std::ranges::all_of(text, digit) && parse_int(text) != INT64_MAX;
}

std::optional<PathVariables> match(const std::vector<Part>& parts, std::string_view path) {
    PathVariables variables;
    for (const Part& part : parts) {
        if (part.kind == Part::literal) {
            if (!path.starts_with(part.text)) return {};
            path.remove_prefix(part.text.size());
            continue;
        }
        const std::string_view value =
            part.kind == Part::rest ? path : path.substr(0, path.find('/'));
        if (value.empty() || (part.kind == Part::number && !is_number(value))) return {};
        variables.emplace_back(value);
        path.remove_prefix(value.size());
    }
    if (!path.empty()) return {};
    return variables;
}

unsigned method_bit(std::string_view method) {
    const std::pair<std::string_view, Methods> known[] = {{"GET", GET},     {"HEAD", GET},
                                                          {"POST", POST},   {"PUT", PUT},
                                                          {"PATCH", PATCH}, {"DELETE", DELETE}};
    for (const auto& [name, bit] : known)
        if (name == method) return bit;
    return 0;
}

std::string allow_header(unsigned methods) {
    std::string text = "OPTIONS";
    for (const char* name : {"GET", "HEAD", "POST", "PUT", "PATCH", "DELETE"})
        if (method_bit(name) & methods) text += std::string(", ") + name;
    return text;
}

struct Found {
    const Route* route = nullptr;  // none for 404 and 405
    PathVariables variables;
    const Route* by_path = nullptr;  // the first rule that fits the path, whatever its methods
    unsigned allowed = 0;            // methods of all rules that fit the path
};

Found find_route(const Request& request) {
    Found found;
    for (const Rule& rule : table->rules) {
        auto variables = match(rule.parts, request.path);
        if (!variables) continue;
        found.allowed |= rule.route.methods;
        if (!found.by_path) found.by_path = &rule.route;
        const bool fits =
            request.method == "OPTIONS" || rule.route.methods & method_bit(request.method);
        if (found.route || !fits) continue;
        found.route = &rule.route;
        found.variables = std::move(*variables);
    }
    return found;
}

std::optional<Response> first_answer(const std::vector<Gate>& gates) {
    for (const Gate gate : gates)
        if (auto response = gate()) return response;
    return {};
}

Response respond(const Request& request, const Found& found) {
    const Headers allow = {{"Allow", allow_header(found.allowed)}};
    if (!found.by_path) fail(404);
    if (!found.route) fail(405, allow);
    if (request.method == "OPTIONS") {
        Response response = empty_response(200);
        response.headers = allow;
        return response;
    }
    if (auto refusal = first_answer(found.route->gates)) return std::move(*refusal);
    return found.route->handler.call(found.variables);
}

Response error_answer(const HttpError& error) {
    try {
        return table->app.error_page(error);
    } catch (...) {
        log_exception("error page failed for %d", error.status);
        return text_response(std::to_string(error.status), "text/plain; charset=utf-8",
                             error.status);
    }
}

// Turns whatever escapes `work` into an answer.
Response guarded(const std::function<Response()>& work) {
    try {
        return work();
    } catch (Answered& answered) {
        return std::move(answered.response);
    } catch (const HttpError& error) {
        return error_answer(error);
    } catch (...) {
        try {
            return table->app.crash_page();
        } catch (...) {
            return error_answer(HttpError(500));
        }
    }
}

void save_session(const Request& request, Response& response) {
    const Session& session = request.session;
    const bool ended = session.values().empty();
    if (ended && request.cookie(SESSION_COOKIE).empty()) return;
    CookieOptions options{.http_only = true, .secure = true};
    if (ended)
        options.max_age = 0;
    else if (session.permanent)
        options.max_age = KEPT_SIGN_IN;
    set_cookie(response, SESSION_COOKIE, ended ? "" : session.seal(table->app.session_secret),
               options);
}

// While a long upload runs, other tabs go on: they sign out, unlock a vault, renew their sign-in.
// What the upload's request knows of the session is old by then and must not come back over it. A
// message for the next page is worth a longer wait than the mere mark of activity that a hook left.
bool still_current(double began, bool handler_changed) {
    return steady_now() - began < (handler_changed ? 600 : 10);
}

void check_endpoints(const std::vector<Rule>& rules) {
    std::map<std::string, const Rule*> first;
    for (const Rule& rule : rules) {
        const auto [known, is_new] = first.emplace(rule.route.endpoint, &rule);
        if (rule.route.endpoint.empty()) throw ValueError("no endpoint for " + rule.route.rule);
        if (!is_new && known->second->route.handler.function != rule.route.handler.function)
            throw ValueError("two handlers for endpoint " + rule.route.endpoint);
    }
}

// The rule's path with the values in it, which are then taken out of `values`; nothing if one
// lacks.
std::optional<std::string> fill_rule(const Rule& rule, std::vector<Headers::Field>& values) {
    std::string path;
    for (const Part& part : rule.parts) {
        if (part.kind == Part::literal) {
            path += part.text;
            continue;
        }
        const auto named = [&](const Headers::Field& value) { return value.first == part.text; };
        const auto value = std::ranges::find_if(values, named);
        if (value == values.end()) return {};
        path += percent_encode(value->second, part.kind == Part::rest ? "/=" : "=");
        values.erase(value);
    }
    return path;
}

}  // namespace

void install(App app) {
    auto next = std::make_unique<Table>();
    for (const Route& route : app.routes) next->rules.push_back({route, parse_rule(route.rule)});
    check_endpoints(next->rules);
    for (const Rule& rule : next->rules) next->by_endpoint.emplace(rule.route.endpoint, &rule);
    next->app = std::move(app);
    delete std::exchange(table, next.release());
}

Response answer(Request& request) {
    const RequestScope scope(request);
    const double began = steady_now();
    const Found found = find_route(request);
    request.endpoint = found.route ? found.route->endpoint : "";
    request.session = Session::open(request.cookie(SESSION_COOKIE), table->app.session_secret);

    json_object after_hooks;
    Response response = guarded([&] {
        auto refusal = first_answer(table->app.before);
        if (refusal) return std::move(*refusal);
        after_hooks = request.session.values();
        Response made = respond(request, found);
        if (table->app.put_aside) table->app.put_aside(made);
        return made;
    });
    const bool handler_changed = request.session.values() != after_hooks;
    if (request.session.changed() && still_current(began, handler_changed) &&
        !table->app.was_ended(request.session))
        save_session(request, response);
    table->app.after(response);
    return response;
}

void check_session_again() {
    if (!has_request() || !table || !table->app.after_wait) return;
    if (auto refusal = table->app.after_wait()) throw Answered{std::move(*refusal)};
}

std::string url_for(const std::string& endpoint, const Values& values) {
    const auto [begin, end] = table->by_endpoint.equal_range(endpoint);
    if (begin == end) throw ValueError("unknown endpoint " + endpoint);
    // Of two rules the one that uses more of the values.
    std::optional<std::string> best;
    std::vector<Headers::Field> query;
    for (auto rule = begin; rule != end; ++rule) {
        auto left = values.items();
        auto path = fill_rule(*rule->second, left);
        if (!path || (best && left.size() >= query.size())) continue;
        best = std::move(path);
        query = std::move(left);
    }
    if (!best) throw ValueError("a variable is missing for endpoint " + endpoint);
    char separator = '?';
    for (const auto& [name, value] : query) {
        *best += separator + percent_encode(name, "/") + "=" + percent_encode(value, "/");
        separator = '&';
    }
    return *best;
}

bool has_endpoint(std::string_view name) {
    return table->by_endpoint.contains(std::string(name));
}

bool waives(const Request& request, unsigned flags) {
    const auto rule = table->by_endpoint.find(request.endpoint);
    return rule != table->by_endpoint.end() && (rule->second->route.waives & flags);
}

bool has_gate(const std::string& endpoint, Gate gate) {
    const auto rule = table->by_endpoint.find(endpoint);
    if (rule == table->by_endpoint.end()) return false;
    const std::vector<Gate>& gates = rule->second->route.gates;
    return std::ranges::find(gates, gate) != gates.end();
}

std::string rule_of(const Request& request) {
    const Found found = find_route(request);
    return found.by_path ? found.by_path->rule : "";
}

}  // namespace zarn
