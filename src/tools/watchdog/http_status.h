// A plain HTTP request, for the little that a health check asks.
#pragma once

#include <string>

namespace zarn {

// The status of the final answer, redirects followed; 0 when there is none. `server` is
// "host:port". The limit holds for connecting and for every wait.
int http_status(std::string server, std::string path, int seconds);

}  // namespace zarn
