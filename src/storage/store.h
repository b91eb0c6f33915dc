// Where every received, fetched or produced file enters the storage: whole, owned by the FTP
// account that the folder belongs to, and never over something that is there unless somebody wants
// that. The caller holds room for it.
#pragma once

#include <string>

#include "platform/publish.h"

namespace zarn::storage {

struct Place {
    std::string folder;     // as safe_subpath() gives it
    std::string name;       // one clean file name; a taken one gets a number
    bool replaces = false;  // the file that has this name, in place of getting a number
};

struct Stored {
    std::string name;         // the name that was free
    std::string account;      // the FTP account that owns the file; "" for none
    std::string owner_error;  // why the account couldn't get it; the file is there all the same
};

// OsError when it can't be written.
Stored store(Spool spool, const Place& place);

// False for a name that leads elsewhere, being a link, or into a private area such as a vault: what
// is received must not be named so. `folder` need not exist yet.
bool stays_in(const std::string& folder, const std::string& name);

}  // namespace zarn::storage
