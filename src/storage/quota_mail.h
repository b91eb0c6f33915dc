// Tells a tenant by mail that FTP access was suspended or came back: at most one mail of each kind
// an hour, in the tenant's language, sent on a thread of its own.
#pragma once

#include <string>

#include "storage/quota.h"

namespace zarn::storage {

void notify_quota(const std::string& tenant, bool suspended);
void forget_quota_mails(const std::string& tenant);  // his successor gets his own at once

// "You are using 12.0 GB of your 10.0 GB limit ..."; "" without a quota.
std::string quota_line(const QuotaStatus& status, const std::string& lang);

}  // namespace zarn::storage
