#include "reports/dashboard.h"

#include "web/pages.h"

namespace zarn::reports {

Response index() { return web::page("DASH"); }

}  // namespace zarn::reports
