// Help: a page that explains this box, and a book about the product.
#pragma once

#include "platform/http.h"

namespace zarn::reports {

Response help_page();  // GET /help
Response help_pdf();   // GET /help.pdf

// Makes the book once after the start, so that nobody waits for it.
void start_help_prewarm();

}  // namespace zarn::reports
