// Passwords of upload links: ten wrong ones within 300 seconds lock an address out of that link for
// 300.
#pragma once

#include <optional>
#include <string>

#include "files/upload_links.h"
#include "platform/http.h"

namespace zarn::files {

// The answer that keeps a guest out, or nothing when the request carries the link's password.
std::optional<Response> refuse_guest(const UploadLink& link);

// Why a link can't have this password, in the user's language.
std::optional<std::string> uplink_pw_policy_error(const std::string& password);

}  // namespace zarn::files
