// Whoever tries passwords on the FTP service has eight for a name. Then it stays closed to him for five
// minutes, also for the right one; other names, and the same for other clients, stay open. The service
// asks src/tools/ftp-sign-in before it looks at a password.
//
// The same wrong password again is no new guess: a forgotten device that knows only an old one closes
// the account to nobody. And a new password begins with none.
#pragma once

#include <cstddef>

namespace zarn::accounts {

constexpr size_t MOST_GUESSES = 8;
constexpr int GUESSES_CLOSED_SECS = 300;

// A file "NAME@CLIENT" for each that was wrong lately, with a line for each password: when it came, in
// seconds of the steady clock, and what it is with the salt and the costs of the account's own one. Who
// could read this finds out no more, and no faster, than from the host's own list of passwords.
constexpr const char* FTP_GUESSES = "/run/vsftpd/guesses";

// Notes in the log what has been closed since the last call, and forgets what is open again.
void note_ftp_guesses();
void start_guess_watch();  // every few seconds

}  // namespace zarn::accounts
