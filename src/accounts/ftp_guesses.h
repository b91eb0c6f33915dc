// Whoever tries passwords on the FTP service has eight for a name. Then it stays closed to his address
// for five minutes, also for the right one; other names, and the same from elsewhere, stay open. The
// service asks src/tools/ftp-guesses before it looks at a password.
#pragma once

namespace zarn::accounts {

constexpr int MOST_GUESSES = 8;
constexpr int GUESSES_CLOSED_SECS = 300;

// A file "NAME@ADDRESS" for each that was wrong lately: how many passwords, and when the last was, in
// seconds of the steady clock.
constexpr const char* FTP_GUESSES = "/run/vsftpd/guesses";

// Notes in the log what has been closed since the last call, and forgets what is open again.
void note_ftp_guesses();
void start_guess_watch();  // every few seconds

}  // namespace zarn::accounts
