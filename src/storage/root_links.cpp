// The FTP service loads this too: it needs nothing else of the panel.
#include "storage/root_links.h"

#include <sys/stat.h>
#include <sys/xattr.h>

namespace zarn::storage {

bool is_roots_link(const std::string& link) {
    constexpr const char* TENANT = "trusted.zarnstorage.tenant";  // admin/tenant_marks.h
    for (size_t end = 1;; end = link.find('/', end + 1)) {
        const std::string part = link.substr(0, end);
        struct stat status {};
        if (::lstat(part.c_str(), &status) != 0 || status.st_uid != 0) return false;
        if (end == link.npos) return S_ISLNK(status.st_mode);
        // In a folder like "/tmp" everybody writes, but moves only his own.
        const bool others_write = status.st_mode & 022 && !(status.st_mode & S_ISVTX);
        if (!S_ISDIR(status.st_mode) || others_write ||
            ::lgetxattr(part.c_str(), TENANT, nullptr, 0) > 0)
            return false;
    }
}

}  // namespace zarn::storage
