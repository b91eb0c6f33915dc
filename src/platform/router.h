// URL rules and what stands around their handlers. The whole application is a value: a table of
// rules, a list of hooks, the look of errors.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <tuple>
#include <type_traits>
#include <utility>
#include <vector>

#include "platform/http.h"
#include "platform/text.h"

namespace zarn {

enum Methods : unsigned { GET = 1, POST = 2, PUT = 4, PATCH = 8, DELETE = 16 };
constexpr Methods operator|(Methods a, Methods b) {
    return Methods(unsigned(a) | unsigned(b));
}

// Stands before a handler and answers in its place, or lets the request through.
using Gate = std::optional<Response> (*)();

// The variables of a matched rule, in the order of the rule.
using PathVariables = std::vector<std::string>;

struct Handler {
    std::function<Response(const PathVariables&)> call;
    void (*function)() = nullptr;  // what `call` wraps: rules of one endpoint share it
};

struct Route {
    std::string rule;         // "/browse/<path:subpath>", "/scheduler/log/<int:rid>", "/dl/<token>"
    Methods methods = GET;    // HEAD comes with GET; OPTIONS is answered for every rule
    std::vector<Gate> gates;  // outermost first
    std::string endpoint;
    Handler handler;
    unsigned waives = 0;  // flags of the application: which of its hooks let this rule through
};

// Wraps a function that takes the rule's variables as text or whole numbers; a number too large for
// its argument is a 404. A rule with fewer variables than the function has arguments leaves the
// last ones empty.
template <class... Arguments>
Handler handler(Response (*function)(Arguments...)) {
    auto call = [function](const PathVariables& variables) {
        [[maybe_unused]] size_t next = 0;
        [[maybe_unused]] auto take = [&]<class T>(std::type_identity<T>) -> T {
            std::string text = next < variables.size() ? variables[next++] : "";
            if constexpr (std::is_integral_v<T>) {
                int64_t number = parse_int(text).value_or(0);
                if (!std::in_range<T>(number)) fail(404);
                return T(number);
            } else {
                return text;
            }
        };
        // Braces fix the order of evaluation.
        return std::apply(function, std::tuple<std::decay_t<Arguments>...>{
                                        take(std::type_identity<std::decay_t<Arguments>>{})...});
    };
    return {call, reinterpret_cast<void (*)()>(function)};
}

struct App {
    std::vector<Route> routes;
    std::vector<Gate> before;                // run on every request, missing pages included
    Gate after_wait = nullptr;               // that of them which a wait can change
    void (*put_aside)(Response&) = nullptr;  // runs on what a handler answers, and may refuse it
    void (*after)(Response&) = nullptr;      // runs on every answer
    // Whether a session was ended by another request meanwhile: its cookie isn't sent any more.
    bool (*was_ended)(const Session&) = nullptr;
    std::function<Response(const HttpError&)> error_page;
    std::function<Response()> crash_page;  // inside the catch block of an unexpected error
    std::string session_secret;
};

// Checks the table (malformed rules, one endpoint with two handlers) and makes it the one that the
// functions below know. Throws ValueError. Comes before the first request.
void install(App app);

// The way of one request: match, hooks, 404 or 405, gates, handler, errors, session cookie, after.
// Throws nothing.
Response answer(Request& request);

// For whatever keeps people waiting, for a lock or for their last byte. Their session may have ended
// meanwhile: then the request ends here, with the answer of App::after_wait. Does nothing without one.
void check_session_again();

// The path of an endpoint. Values that the rule has no variable for become the query, where "/"
// stays readable. Works without a request; an unknown endpoint or a missing variable is a
// ValueError.
std::string url_for(const std::string& endpoint, const Values& values = {});

bool has_endpoint(std::string_view name);

// Whether the rule that a request fits has one of these flags.
bool waives(const Request& request, unsigned flags);

// Whether requests for an endpoint have to pass this gate, login_required for instance.
bool has_gate(const std::string& endpoint, Gate gate);

// The rule that a request's path fits, "" for none: what the log may show, since paths hold
// secrets.
std::string rule_of(const Request& request);

}  // namespace zarn
