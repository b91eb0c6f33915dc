// Page templates in Jinja's syntax, as far as our pages use it. Escaping is always on; only a value
// marked `safe` goes in as markup. Missing names print nothing and are false.
//
// Statements: if/elif/else, for with else, tuple unpacking and `loop`, set, macro, include, comments,
// "-" trimming. Expressions: literals, lists, dicts, attributes, indexes, slices, calls with named
// arguments, + - * / % ~, comparisons, in, and/or/not (and, or give an operand), inline if,
// `is none`, `is defined`. Filters: safe e tojson truncate filesizeformat sort join length default
// lower round int. Methods of text: startswith replace format.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "platform/json.h"

namespace zarn {

// A function that templates can call. Computed at every call.
using TemplateFunction = std::function<json(const json_array& arguments, const json_object& named)>;

class Templates {
  public:
    Templates();
    ~Templates();
    void add_value(const std::string& name, json value);
    void add_function(const std::string& name, TemplateFunction function);
    // All texts first, then compile: includes and macros may point anywhere. Errors name the
    // template and the line (ValueError).
    void add_template(const std::string& name, std::string_view text);
    void compile();

    // Safe from every thread once compiled.
    std::string render(std::string_view name, const json_object& values = {}) const;

  private:
    struct Impl;
    std::unique_ptr<Impl> impl_;
};

}  // namespace zarn
