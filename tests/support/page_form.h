#pragma once

#include <string>

#include "platform/http.h"

namespace zarn::testing {

// What a browser sends when somebody makes these changes in a page's form and presses its button.
//
// A form is found by its action ("" when it sends to its own page) and by its hidden fields: nobody
// can change what they hold, so a value given for one says which form is meant. Fields, options and
// boxes that the form lacks throw. A box is emptied with "".
Values filled_in(const std::string& page, const std::string& action, const Values& changes);

}  // namespace zarn::testing
