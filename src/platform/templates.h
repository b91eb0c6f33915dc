// Page templates in Jinja's syntax, as far as our pages use it. Escaping is always on; only a value
// marked `safe` goes in as markup, and so do the results of `tojson` and of macros. Missing names
// and null print nothing and are false; so are their members. Where `strict` is set, a name that
// nobody gave is an error except for `default`, and so is printing a member that isn't there.
//
// What no page uses isn't there: a template that needs more doesn't compile.
// Statements: if/elif/else, for with else, tuple unpacking and `loop` (index index0 first), set, macro,
// include, comments, "-" trimming. Included scripts are templates too. Expressions: literals, lists, dicts,
// attributes, indexes, calls with named arguments, + - * / % ~, == != < >, in (lists), and/or/not (and, or
// give an operand), inline if, `is none`. For filters and methods see template_values.cpp.
//
// `format` fills {name} placeholders with named values, t('key').format(n=5), and printf directives
// with others, '%.1f'|format(x). A list made inside a template holds no markup: apply `safe` where
// an item is printed. "{#" begins a comment in styles and scripts, too: write "{ #id".
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "platform/json.h"

namespace zarn {

// A function that templates can call, from any thread. Computed at every call. Its name without
// parentheses is its result without arguments, so `session.user` can be a function, too.
using TemplateFunction = std::function<json(const json_array& arguments, const json_object& named)>;

class Templates {
  public:
    explicit Templates(bool strict = false);
    ~Templates();
    void add_value(const std::string& name, json value);
    // `knows` tells whether there is what the first argument names: t('nothing') doesn't compile.
    void add_function(const std::string& name, TemplateFunction function,
                      bool (*knows)(std::string_view) = nullptr);
    // All functions and texts first, then compile: it checks that every include, macro and function
    // exists, and what they name. Errors name the template and the line (ValueError "browse.html:12: ...").
    void add_template(const std::string& name, std::string_view text);
    void compile();

    // Safe from every thread once compiled. Refers to the values, copies none of them. A ValueError
    // names the template and the line; what else a function throws passes through.
    std::string render(std::string_view name, const json_object& values = {}) const;

  private:
    struct Impl;
    std::unique_ptr<Impl> impl_;
};

}  // namespace zarn
