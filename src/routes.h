// Every URL of the panel, and what stands around all of them.
#pragma once

#include <map>
#include <string>

#include "platform/router.h"
#include "platform/templates.h"

namespace zarn {

// The whole application: rules, hooks, error pages. `session_secret` signs the session cookies.
App panel(const std::string& session_secret);

// What pages ask the features: whether one is on, what was cast last.
std::map<std::string, TemplateFunction> page_functions();

}  // namespace zarn
