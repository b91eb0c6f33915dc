#include "platform/template_values.h"

#include <algorithm>
#include <map>

#include "platform/errors.h"
#include "platform/text.h"

namespace zarn::templates {
namespace {

using Operands = std::span<const Value>;
using Operations = std::map<std::string_view, Operation>;

const json NOTHING;

json text_json(std::string_view text) {
    return json(boost::json::string_view(text));
}

Value text_value(std::string_view text, bool markup = false) {
    return markup ? Value::markup(text) : Value(text_json(text));
}

// The value as text, unescaped.
std::string shown(const json& value) {
    if (value.is_string()) return text_of(value);
    if (value.is_null()) return "";
    if (value.is_bool()) return value.get_bool() ? "True" : "False";
    return dump_json(value);
}

// The text of `part` for use inside `whole`: escaped when only the whole is markup.
std::string shown_in(const Value& whole, const Value& part) {
    std::string text = shown(part.get());
    return whole.is_markup() && !part.is_markup() ? escape_html(text) : text;
}

[[noreturn]] void refuse(std::string_view action, const json& value) {
    static constexpr const char* KINDS[] = {"nothing",  "a truth value", "a number", "a number",
                                            "a number", "text",          "a list",   "an object"};
    throw ValueError("can't " + std::string(action) + " " + KINDS[int(value.kind())]);
}

// Truth values count as 0 and 1, as in Jinja.
bool is_number(const json& value) {
    return value.is_number() || value.is_bool();
}
bool is_whole(const json& value) {
    return value.is_int64() || value.is_bool() ||
           (value.is_uint64() && value.get_uint64() <= INT64_MAX);
}
int64_t whole_of(const json& value) {
    return value.is_bool() ? value.get_bool() : int_of(value);
}
double number_of(const json& value) {
    return value.is_bool() ? value.get_bool() : real_of(value);
}

bool equal(const json& a, const json& b) {
    if (is_whole(a) && is_whole(b)) return whole_of(a) == whole_of(b);
    if (is_number(a) && is_number(b)) return number_of(a) == number_of(b);
    return a == b;
}

bool less(const json& a, const json& b) {
    for (auto* value : {&a, &b})
        if (!is_number(*value)) refuse("order", *value);
    return number_of(a) < number_of(b);
}

// Operators

Value concatenated(Operands v) {
    bool markup = v[0].is_markup() || v[1].is_markup();
    return text_value(shown_in(v[1], v[0]) + shown_in(v[0], v[1]), markup);
}

Value calculated(Operands v, auto calculate) {
    const json &a = v[0].get(), &b = v[1].get();
    for (auto* value : {&a, &b})
        if (!is_number(*value)) refuse("calculate with", *value);
    return Value(is_whole(a) && is_whole(b) ? json(calculate(whole_of(a), whole_of(b)))
                                            : json(calculate(number_of(a), number_of(b))));
}

Value product(Operands v) {
    if (!v[0].get().is_string()) return calculated(v, std::multiplies<>());
    std::string text;
    for (int64_t i = 0; i < whole_of(v[1].get()); i++) text += v[0].get().get_string();
    return text_value(text, v[0].is_markup());
}

Value quotient(Operands v) {
    return calculated(
        v, [](double a, double b) { return b ? a / b : throw ValueError("division by zero"); });
}

Value remainder(Operands v) {
    return calculated(
        v, [](int64_t a, int64_t b) { return b ? a % b : throw ValueError("division by zero"); });
}

bool contains(const json& list, const json& part) {
    if (!list.is_array()) refuse("look into", list);
    return std::ranges::any_of(list.get_array(), [&](auto& item) { return equal(item, part); });
}

Value item(Operands v) {
    const json &whole = v[0].get(), &key = v[1].get();
    if (key.is_string()) return v[0].member(key.get_string());
    if (whole.is_null()) return {};
    if (!is_whole(key)) refuse("find an item by", key);
    if (!whole.is_array()) refuse("number the items of", whole);
    const json* found = whole.get_array().if_contains(size_t(whole_of(key)));
    return found ? v[0].part(*found) : Value();
}

const Operations OPERATORS = {
    {"+", {[](Operands v) { return calculated(v, std::plus<>()); }}},
    {"-", {[](Operands v) { return calculated(v, std::minus<>()); }}},
    {"*", {product}},
    {"/", {quotient}},
    {"%", {remainder}},
    {"~", {concatenated}},
    {"==", {[](Operands v) { return Value(json(equal(v[0].get(), v[1].get()))); }}},
    {"!=", {[](Operands v) { return Value(json(!equal(v[0].get(), v[1].get()))); }}},
    {"<", {[](Operands v) { return Value(json(less(v[0].get(), v[1].get()))); }}},
    {">", {[](Operands v) { return Value(json(less(v[1].get(), v[0].get()))); }}},
    {"in", {[](Operands v) { return Value(json(contains(v[1].get(), v[0].get()))); }}},
    {"not", {[](Operands v) { return Value(json(!truthy(v[0].get()))); }}},
    {"[]", {item}},
    {"is none",
     {[](Operands v) { return Value(json(!v[0].is_missing() && v[0].get().is_null())); }}},
};

// Filters, which can also be called as methods

// Safe in scripts and in attributes with single quotes: what could end them only stands inside
// texts, where it can be written as an escape.
Value script_json(Operands v) {
    return Value::markup(replace_letters(dump_json(v[0].get()), "<>&'",
                                         {"\\u003c", "\\u003e", "\\u0026", "\\u0027"}));
}

Value truncated(Operands v) {
    size_t limit = size_t(std::max<int64_t>(1, int_of(v[1].get())));
    std::string text = shown(v[0].get());
    if (length(text) <= limit) return v[0];
    return text_value(cut(text, limit - 1) + "…", v[0].is_markup());
}

Value file_size(Operands v) {
    if (!is_number(v[0].get())) refuse("show as a file size", v[0].get());
    double size = number_of(v[0].get());
    if (size == 1) return text_value("1 Byte");
    if (size < 1000) return text_value(format("%d Bytes", size));
    double unit = 1000;
    std::string_view prefixes = "kMGTPEZY";
    for (; size >= unit * 1000 && prefixes.size() > 1; unit *= 1000) prefixes.remove_prefix(1);
    return text_value(format("%.1f %sB", size / unit, prefixes.substr(0, 1)));
}

Value joined(Operands v) {
    const json& source = v[0].get();
    if (source.is_null()) return text_value("");
    if (!source.is_array()) refuse("join", source);
    std::vector<std::string> parts;
    for (auto& item : source.get_array()) parts.push_back(shown_in(v[1], v[0].part(item)));
    return text_value(join(parts, shown(v[1].get())), v[1].is_markup());
}

Value length_of(Operands v) {
    if (!v[0].get().is_array()) refuse("measure", v[0].get());
    return Value(json(v[0].get().get_array().size()));
}

// Halves go to the even neighbour; whole numbers stay whole.
Value rounded(Operands v) {
    const json& value = v[0].get();
    if (!is_number(value)) refuse("round", value);
    if (!value.is_double()) return v[0];
    int digits = int(std::clamp<int64_t>(int_of(v[1].get()), 0, 20));
    return Value(json(*parse_real(format("%." + std::to_string(digits) + "f", value))));
}

Value lowered(Operands v) {
    return text_value(lower(shown(v[0].get())), v[0].is_markup());
}

Value starts_with(Operands v) {
    return Value(json(shown(v[0].get()).starts_with(shown(v[1].get()))));
}

// Named values fill {name} placeholders, others the printf directives.
Value formatted(Operands v) {
    const json_array& names = v[1].get().get_array();
    std::string text = shown(v[0].get());
    if (names.empty()) {
        std::vector<FormatValue> values;
        for (auto& value : v.subspan(2)) {
            if (is_number(value.get()))
                values.push_back(value.get());
            else
                values.push_back(shown_in(v[0], value));
        }
        return text_value(format_values(text, values), v[0].is_markup());
    }
    if (names.size() != v.size() - 2)
        throw ValueError("format takes either named values or others");
    std::vector<std::pair<std::string_view, std::string>> values;
    for (size_t i = 0; i < names.size(); i++)
        values.emplace_back(names[i].get_string(), shown_in(v[0], v[i + 2]));
    return text_value(fill(text, values), v[0].is_markup());
}

const Operations FILTERS = {
    {"safe", {[](Operands v) { return v[0].as_markup(); }}},
    {"tojson", {script_json}},
    {"truncate", {truncated, 1}},
    {"filesizeformat", {file_size}},
    {"join", {joined, 1}},
    {"length", {length_of}},
    {"default",
     {.run = [](Operands v) { return v[0].is_missing() ? v[1] : v[0]; },
      .arguments = 1,
      .asks = true}},
    {"lower", {lowered}},
    {"round", {rounded, 1}},
    {"startswith", {starts_with, 1}},
    {"format", {formatted, 0, true}},
};

const Operation* find(const Operations& operations, std::string_view name) {
    auto found = operations.find(name);
    return found == operations.end() ? nullptr : &found->second;
}

}  // namespace

Value Value::refer(const json& value) {
    Value result;
    result.data_ = std::shared_ptr<const json>(std::shared_ptr<void>(), &value);
    return result;
}

Value Value::markup(std::string_view text) {
    return Value(text_json(text)).as_markup();
}

const json& Value::get() const {
    return data_ ? *data_ : NOTHING;
}

Value Value::part(const json& inside) const {
    Value result;
    result.data_ = std::shared_ptr<const json>(data_, &inside);
    return result;
}

Value Value::member(std::string_view name) const {
    auto* object = get().if_object();
    auto* found = object ? object->if_contains(name) : nullptr;
    return found ? part(*found) : Value();
}

Value Value::as_markup() const {
    Value result = *this;
    result.markup_ = true;
    return result;
}

void print(std::string& out, const Value& value) {
    auto* text = value.get().if_string();
    std::string other = text ? "" : shown(value.get());
    std::string_view plain = text ? std::string_view(*text) : other;
    if (value.is_markup())
        out += plain;
    else
        out += escape_html(plain);
}

const Operation* find_operator(std::string_view name) {
    return find(OPERATORS, name);
}
const Operation* find_filter(std::string_view name) {
    return find(FILTERS, name);
}

}  // namespace zarn::templates
