// The administrators' reports: a page, and the same to take along.
#pragma once

#include "platform/http.h"

namespace zarn::reports {

Response reports();            // GET /reports
Response reports_pdf();        // GET /reports/pdf
Response reports_users_csv();  // GET /reports/users.csv

}  // namespace zarn::reports
