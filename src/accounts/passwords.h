// Stored passwords: "scrypt:32768:8:1$<salt>$<128 hex digits>", the salt used as the text it is.
// Older forms ("pbkdf2:...", a bare "scrypt") are still checked.
#pragma once

#include <string>
#include <string_view>

namespace zarn::accounts {

std::string generate_password_hash(std::string_view password);

// An empty hash matches nothing, at once. A hash of an unknown form is a ValueError: whoever stored
// it must hear of it.
bool check_pw(std::string_view stored, std::string_view password);

// A hash as costly as a real user's, to check against for names that don't exist, so that the time
// an answer takes doesn't tell which do.
std::string dummy_hash();

}  // namespace zarn::accounts
