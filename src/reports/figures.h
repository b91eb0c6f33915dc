// Every figure of the reports: who signed in, what each account holds, how the storage fills.
#pragma once

#include <string>

#include "platform/json.h"

namespace zarn::reports {

// Read afresh at every call, but for sizes, which the home page's measurements serve too:
//
//   n_web n_tenants n_never n_signed signed_pct, n_ftp total_files n_folders, mount as
//   storage_usage() gives it
//   per         {name files size size_h owner}, most files first; max_files
//   web_users   {name role email last_login last_login_h last_ip last_device}, by name; never
//   by_day      {label count}, 14 days up to today; max_day
//   by_browser  {name count}, the six most used; max_br
json_object reports_data();

// The sign-ins and changes of address among the newest records, of one user or of all, as tables show
// them: user ts ip device. Those from the box itself are left out.
json_array newest_visits(size_t records, const std::string& user = "", size_t most = SIZE_MAX);

}  // namespace zarn::reports
