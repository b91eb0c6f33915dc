// Signing in and out.
#pragma once

#include <optional>
#include <string>

#include "platform/http.h"

namespace zarn::web {

Response login();   // GET, POST /login
Response logout();  // GET /logout

// Why a password doesn't prove that this is its user, in words for him: `wrong`, or how long he is
// locked out. Nothing when it does.
std::optional<std::string> refuse_password(const std::string& user, const std::string& password,
                                           const std::string& wrong);

// While one exists, nobody proves to be that user. A power cut ends it, and locks nobody out.
class NoSignIn {
  public:
    explicit NoSignIn(std::string user);
    ~NoSignIn();
    NoSignIn(const NoSignIn&) = delete;

  private:
    const std::string user_;
};

// The form's user name, trimmed. Whoever isn't signed in may type anything there, and the log and
// the table of failures keep it: no more than any user's name needs.
std::string typed_username();

}  // namespace zarn::web
