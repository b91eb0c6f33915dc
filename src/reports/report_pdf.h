#pragma once

#include <string>

#include "platform/json.h"

namespace zarn::reports {

// The slogan below the report and on each page of the help book.
constexpr const char* TAGLINE = "Your backups. Your hardware.";

std::string build_report_pdf(const json_object& data);  // the figures of reports_data()

}  // namespace zarn::reports
