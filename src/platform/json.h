// JSON values: members keep their order and are found by hash; whole numbers, real numbers and
// booleans stay apart. The helpers read a member that may be missing or of another type, which is
// the normal case for settings, records and request bodies.
#pragma once

#include <boost/json.hpp>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace zarn {

using json = boost::json::value;
using json_object = boost::json::object;
using json_array = boost::json::array;

// Accepts NaN, Infinity and -Infinity; the last of several equal members wins. Throws ValueError on
// anything that isn't one JSON text, and on nesting deeper than 100 or more than `most` values: each
// takes far more memory than the text of it.
json parse_json(std::string_view text, size_t most = SIZE_MAX);

// What a file holds; null for one that is missing or broken.
json read_json(const std::string& path);

// The stored form: ", " and ": " between items, non-ASCII as \u escapes, the shortest digits that
// read back. Bytes that aren't UTF-8 become U+FFFD. Throws nothing.
std::string dump_json(const json& value);

// False for null, false, 0, 0.0, "" and empty lists and objects; true for everything else.
bool truthy(const json& value);

// The member of an object, or null when `value` is no object or has no such member.
const json& member(const json& value, std::string_view key);
const json& member(const json_object& object, std::string_view key);

// The value when it has that type, else the fallback. int_of also takes a real number without a
// fraction; real_of any number.
std::string text_of(const json& value, std::string_view fallback = "");
int64_t int_of(const json& value, int64_t fallback = 0);
double real_of(const json& value, double fallback = 0);
std::vector<std::string> texts_in(const json& list);  // none in what is no list

// Removes a member without disturbing the order of the others. True when it was there.
bool remove_member(json_object& object, std::string_view key);

}  // namespace zarn
