// What the expressions of templates work with: values, and everything that can be done to them.
#pragma once

#include <memory>
#include <span>
#include <string>
#include <string_view>

#include "platform/json.h"

namespace zarn::templates {

// JSON that is referred to, not copied, or nothing at all (a missing name). Texts can be markup,
// which isn't escaped again when it is printed.
class Value {
  public:
    Value() = default;
    explicit Value(json value) : data_(std::make_shared<const json>(std::move(value))) {}
    static Value refer(const json& value);  // to something that outlives the rendering
    static Value markup(std::string_view text);

    bool is_missing() const { return !data_; }
    bool is_markup() const { return markup_; }
    const json& get() const;               // null for a missing value
    Value part(const json& inside) const;  // a member or an item; keeps the whole alive
    Value member(std::string_view name) const;
    Value as_markup() const;

  private:
    std::shared_ptr<const json> data_;
    bool markup_ = false;
};

// Adds the value as pages show it: null and missing values as nothing, everything but markup
// escaped.
void print(std::string& out, const Value& value);

// An operator, filter or method: the first operand is the value it is applied to, its arguments follow.
struct Operation {
    Value (*run)(std::span<const Value> operands);
    size_t arguments = 0;
    // Takes any number of operands. The names of the last ones come first, as a list.
    bool open = false;
    bool asks = false;  // whether there is a value at all: a name that nobody gave is no mistake
};

// Null when there is none of that name.
const Operation* find_operator(std::string_view name);  // also "not", "in", "[]", "is none"
const Operation* find_filter(std::string_view name);

}  // namespace zarn::templates
