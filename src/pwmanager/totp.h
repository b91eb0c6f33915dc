// Codes of authenticator apps (RFC 6238): six digits that change every 30 seconds, made from a
// secret of 32 letters that both sides know.
#pragma once

#include <string>

#include "platform/clock.h"
#include "platform/json.h"

namespace zarn::pwmanager {

std::string totp_new_secret();
std::string totp_uri(const std::string& secret);  // what the app reads from a QR code

// Whether that is the code of now, of the half minute before or of the next one. People type blanks
// into it, and clients send it as a number.
bool totp_verify(const std::string& secret, const json& code, double time = now());

}  // namespace zarn::pwmanager
