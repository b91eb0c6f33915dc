// Files from addresses that users give. The panel fetches them from inside the appliance, so only
// public hosts will do: nobody reaches the box itself or its networks this way.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "platform/http.h"

namespace zarn::files {

constexpr int64_t MEDIA_URL_MAX = 314572800;  // a file fetched from an address that a user typed

struct WebAddress {
    std::string url;   // as given
    std::string host;  // ask is_public_host() to refuse early
    std::string name;  // the last part of the path, decoded: "my photo.jpg", perhaps ""
};
// Nothing for other schemes than http and https, and for what is no address with a host.
std::optional<WebAddress> web_address(const std::string& url);

// Hands the file to `write` as it arrives and returns a clean name for it, extension included.
// ValueError, worded for the user, when it can't be fetched or passes MEDIA_URL_MAX; what came
// until then is nothing to keep. What `write` throws passes through.
std::string fetch_file(const WebAddress& address,
                       const std::function<void(std::string_view piece)>& write);

Response upload_url();  // POST /upload_url

}  // namespace zarn::files
