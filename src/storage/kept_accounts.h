// A copy of the FTP accounts beside the settings. The accounts themselves are the host's: where the
// settings are put back on another one, no backup client would get in.
#pragma once

namespace zarn::storage {

void keep_accounts();  // as they are now; whoever changes them calls it. Failures are logged.

// Boot step. Makes the accounts that came with the settings of another host, with their passwords, and
// with their numbers, by which their files belong to them. On the same host, one that somebody has
// deleted by hand stays away.
void bring_accounts_along();

}  // namespace zarn::storage
