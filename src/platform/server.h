// The HTTP server: one thread a connection, blocking, no limit on how long an answer takes. Behind
// the one trusted proxy: client address, scheme, host and port come from the last value of its
// X-Forwarded headers when they are there.
#pragma once

#include <functional>
#include <string>

#include "platform/http.h"

namespace zarn {

struct ServerOptions {
    std::string host = "127.0.0.1";
    int port = 8000;
    std::string socket;  // where the proxy finds it too when set: quicker than through a port
    std::string name;    // the Server header
    int silence = 600;   // seconds without a byte after which a connection is given up
    // Runs with the request in scope and must not throw. Its answer leaves as it is.
    std::function<Response(Request&)> handle;
    // One line a request, after its answer, when set: never holds a query or a secret of the path.
    std::function<void(const Request&, int status)> log;
};

// Serves until the process ends. Ignores SIGPIPE for the whole process. Throws OsError when it
// can't listen.
[[noreturn]] void serve(const ServerOptions& options);

}  // namespace zarn
