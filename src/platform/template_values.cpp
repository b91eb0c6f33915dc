#include "platform/template_values.h"

#include <utf8proc.h>

#include <algorithm>
#include <cmath>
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
    if (is_whole(a) && is_whole(b)) return whole_of(a) < whole_of(b);
    if (is_number(a) && is_number(b)) return number_of(a) < number_of(b);
    if (a.is_string() && b.is_string()) return a.get_string() < b.get_string();
    if (a.is_array() && b.is_array())
        return std::lexicographical_compare(a.get_array().begin(), a.get_array().end(),
                                            b.get_array().begin(), b.get_array().end(), less);
    refuse("order", a.is_string() || is_number(a) ? b : a);
}

// Operators

Value concatenated(Operands v) {
    bool markup = v[0].is_markup() || v[1].is_markup();
    return text_value(shown_in(v[1], v[0]) + shown_in(v[0], v[1]), markup);
}

template <class Whole, class Real>
Value calculated(std::string_view action, Operands v, Whole whole, Real real) {
    const json &a = v[0].get(), &b = v[1].get();
    for (auto* value : {&a, &b})
        if (!is_number(*value)) refuse(action, *value);
    int64_t result;
    if (is_whole(a) && is_whole(b) && !whole(whole_of(a), whole_of(b), &result))
        return Value(json(result));
    return Value(json(real(number_of(a), number_of(b))));
}

Value sum(Operands v) {
    if (v[0].get().is_string() && v[1].get().is_string()) return concatenated(v);
    return calculated(
        "add", v, [](auto a, auto b, auto* r) { return __builtin_add_overflow(a, b, r); },
        std::plus<double>());
}

Value difference(Operands v) {
    return calculated(
        "subtract", v, [](auto a, auto b, auto* r) { return __builtin_sub_overflow(a, b, r); },
        std::minus<double>());
}

Value product(Operands v) {
    if (v[0].get().is_string() && is_whole(v[1].get())) {
        std::string text;
        for (int64_t i = 0; i < whole_of(v[1].get()); i++) text += v[0].get().get_string();
        return text_value(text, v[0].is_markup());
    }
    return calculated(
        "multiply", v, [](auto a, auto b, auto* r) { return __builtin_mul_overflow(a, b, r); },
        std::multiplies<double>());
}

Value quotient(Operands v) {
    if (is_number(v[1].get()) && number_of(v[1].get()) == 0) throw ValueError("division by zero");
    return calculated(
        "divide", v, [](auto...) { return true; }, std::divides<double>());
}

// The remainder has the sign of the divisor.
Value remainder(Operands v) {
    if (is_number(v[1].get()) && number_of(v[1].get()) == 0) throw ValueError("division by zero");
    return calculated(
        "divide", v,
        [](int64_t a, int64_t b, int64_t* r) {
            *r = b == -1 ? 0 : a % b;
            if (*r && (*r < 0) != (b < 0)) *r += b;
            return false;
        },
        [](double a, double b) {
            double r = std::fmod(a, b);
            return r && (r < 0) != (b < 0) ? r + b : r;
        });
}

Value negative(Operands v) {
    Value zero(json(0));
    return difference(std::vector{zero, v[0]});
}

bool contains(const json& whole, const json& part) {
    if (auto* text = whole.if_string()) {
        if (!part.is_string()) refuse("look in text for", part);
        return std::string_view(*text).find(std::string_view(part.get_string())) !=
               std::string_view::npos;
    }
    if (auto* object = whole.if_object())
        return part.is_string() && object->contains(part.get_string());
    if (auto* list = whole.if_array())
        return std::any_of(list->begin(), list->end(),
                           [&](auto& item) { return equal(item, part); });
    if (whole.is_null()) return false;
    refuse("look into", whole);
}

// Where one end of a slice lies in a sequence of that size; negative ones count from its end.
size_t bound(const json& position, size_t size, size_t fallback) {
    if (position.is_null()) return fallback;
    if (!is_whole(position)) refuse("count with", position);
    int64_t at = whole_of(position);
    if (at < 0) at += int64_t(size);
    return size_t(std::clamp<int64_t>(at, 0, int64_t(size)));
}

Value sliced(Operands v) {
    const json& whole = v[0].get();
    if (whole.is_null()) return {};
    if (!whole.is_string() && !whole.is_array()) refuse("slice", whole);
    size_t size = whole.is_string() ? length(whole.get_string()) : whole.get_array().size();
    size_t begin = bound(v[1].get(), size, 0), end = bound(v[2].get(), size, size);
    end = std::max(begin, end);
    if (whole.is_string()) {
        std::string_view text = whole.get_string();
        text.remove_prefix(cut(text, begin).size());
        return text_value(cut(text, end - begin), v[0].is_markup());
    }
    auto first = whole.get_array().begin();
    return Value(json_array(first + begin, first + end));
}

Value item(Operands v) {
    const json &whole = v[0].get(), &key = v[1].get();
    if (key.is_string()) return v[0].member(key.get_string());
    if (whole.is_null()) return {};
    if (!is_whole(key)) refuse("find an item by", key);
    if (!whole.is_array()) refuse("number the items of", whole);
    auto& list = whole.get_array();
    int64_t at = whole_of(key), size = int64_t(list.size());
    if (at < 0) at += size;
    return at >= 0 && at < size ? v[0].part(list[size_t(at)]) : Value();
}

const Operations OPERATORS = {
    {"+", {sum}},
    {"-", {difference}},
    {"*", {product}},
    {"/", {quotient}},
    {"%", {remainder}},
    {"~", {concatenated}},
    {"negative", {negative}},
    {"==", {[](Operands v) { return Value(json(equal(v[0].get(), v[1].get()))); }}},
    {"!=", {[](Operands v) { return Value(json(!equal(v[0].get(), v[1].get()))); }}},
    {"<", {[](Operands v) { return Value(json(less(v[0].get(), v[1].get()))); }}},
    {">", {[](Operands v) { return Value(json(less(v[1].get(), v[0].get()))); }}},
    {"<=", {[](Operands v) { return Value(json(!less(v[1].get(), v[0].get()))); }}},
    {">=", {[](Operands v) { return Value(json(!less(v[0].get(), v[1].get()))); }}},
    {"in", {[](Operands v) { return Value(json(contains(v[1].get(), v[0].get()))); }}},
    {"not", {[](Operands v) { return Value(json(!truthy(v[0].get()))); }}},
    {"[]", {item}},
    {"[:]", {sliced}},
    {"is defined",
     {.run = [](Operands v) { return Value(json(!v[0].is_missing())); }, .asks = true}},
    {"is none",
     {[](Operands v) { return Value(json(!v[0].is_missing() && v[0].get().is_null())); }}},
};

// Filters and methods

Value escaped(Operands v) {
    return v[0].is_markup() ? v[0] : Value::markup(escape_html(shown(v[0].get())));
}

// Safe in scripts and in attributes with single quotes: what could end them only stands inside
// texts, where it can be written as an escape.
Value script_json(Operands v) {
    std::string out;
    for (char c : dump_json(v[0].get())) {
        if (c == '<')
            out += "\\u003c";
        else if (c == '>')
            out += "\\u003e";
        else if (c == '&')
            out += "\\u0026";
        else if (c == '\'')
            out += "\\u0027";
        else
            out += c;
    }
    return Value::markup(out);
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

json_array keys_of(const json_object& object) {
    json_array keys;
    for (auto& member : object) keys.emplace_back(member.key());
    return keys;
}

// Letter case doesn't count, equal items keep their order.
Value sorted(Operands v) {
    const json& source = v[0].get();
    if (source.is_null()) return Value(json_array());
    if (!source.is_array() && !source.is_object()) refuse("sort", source);
    const json_array keys = source.is_object() ? keys_of(source.get_object()) : json_array();
    const json_array& items = source.is_object() ? keys : source.get_array();

    std::vector<std::pair<json, const json*>> order;
    for (auto& item : items) {
        const json& key = v[1].is_missing() ? item : member(item, text_of(v[1].get()));
        order.emplace_back(key.is_string() ? text_json(lower(key.get_string())) : key, &item);
    }
    std::stable_sort(order.begin(), order.end(),
                     [](auto& a, auto& b) { return less(a.first, b.first); });
    json_array result;
    for (auto& entry : order) result.push_back(*entry.second);
    return Value(std::move(result));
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
    const json& value = v[0].get();
    if (value.is_null()) return Value(json(0));
    if (auto* text = value.if_string()) return Value(json(length(*text)));
    if (auto* list = value.if_array()) return Value(json(list->size()));
    if (auto* object = value.if_object()) return Value(json(object->size()));
    refuse("measure", value);
}

Value or_default(Operands v) {
    bool use = v[0].is_missing() || (truthy(v[2].get()) && !truthy(v[0].get()));
    return use ? v[1] : v[0];
}

// Halves go to the even neighbour; whole numbers stay whole.
Value rounded(Operands v) {
    const json& value = v[0].get();
    if (!is_number(value)) refuse("round", value);
    if (!value.is_double()) return v[0];
    int digits = int(std::clamp<int64_t>(int_of(v[1].get()), 0, 20));
    return Value(json(*parse_real(format("%." + std::to_string(digits) + "f", value))));
}

Value to_whole(Operands v) {
    const json& value = v[0].get();
    if (is_whole(value)) return Value(json(whole_of(value)));
    std::string text = shown(value);
    if (auto number = parse_int(text)) return Value(json(*number));
    auto real = parse_real(text);
    if (!real || !(std::fabs(*real) < 9.2e18)) return v[1].is_missing() ? Value(json(0)) : v[1];
    return Value(json(int64_t(*real)));
}

Value lowered(Operands v) {
    return text_value(lower(shown(v[0].get())), v[0].is_markup());
}
Value trimmed(Operands v) {
    return text_value(trim(shown(v[0].get())), v[0].is_markup());
}

Value uppered(Operands v) {
    std::string text = valid_utf8(shown(v[0].get())), out;
    for (size_t i = 0; i < text.size();)
        append_utf8(out, uint32_t(utf8proc_toupper(utf8proc_int32_t(decode_utf8(text, i)))));
    return text_value(out, v[0].is_markup());
}

Value starts_with(Operands v) {
    return Value(json(shown(v[0].get()).starts_with(shown(v[1].get()))));
}

Value ends_with(Operands v) {
    return Value(json(shown(v[0].get()).ends_with(shown(v[1].get()))));
}

Value replaced(Operands v) {
    std::string text = replace_all(shown(v[0].get()), shown_in(v[0], v[1]), shown_in(v[0], v[2]));
    return text_value(text, v[0].is_markup());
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

Value pairs_of(Operands v) {
    json_array pairs;
    if (auto* object = v[0].get().if_object())
        for (auto& member : *object) pairs.push_back(json_array{member.key(), member.value()});
    else if (!v[0].get().is_null())
        refuse("list the members of", v[0].get());
    return Value(std::move(pairs));
}

Value member_or(Operands v) {
    Value found = v[0].member(shown(v[1].get()));
    return found.is_missing() ? v[2] : found;
}

const Operation FORMAT = {formatted, {}, 0, true};
const Operation REPLACE = {replaced, {"old", "new"}, 2};

const Operations FILTERS = {
    {"safe", {[](Operands v) { return v[0].as_markup(); }}},
    {"e", {escaped}},
    {"tojson", {script_json}},
    {"truncate", {truncated, {"length"}, 1}},
    {"filesizeformat", {file_size}},
    {"sort", {sorted, {"attribute"}}},
    {"join", {joined, {"d"}}},
    {"length", {length_of}},
    {"default", {.run = or_default, .parameters = {"default_value", "boolean"}, .asks = true}},
    {"lower", {lowered}},
    {"round", {rounded, {"precision"}}},
    {"int", {to_whole, {"default"}}},
    {"format", FORMAT},
    {"replace", REPLACE},
};

const Operations METHODS = {
    {"startswith", {starts_with, {"prefix"}, 1}},
    {"endswith", {ends_with, {"suffix"}, 1}},
    {"replace", REPLACE},
    {"format", FORMAT},
    {"lower", {lowered}},
    {"upper", {uppered}},
    {"strip", {trimmed}},
    {"items", {pairs_of}},
    {"get", {member_or, {"key", "default"}, 1}},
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
const Operation* find_method(std::string_view name) {
    return find(METHODS, name);
}

}  // namespace zarn::templates
