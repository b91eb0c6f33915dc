// The language of templates as a tree, and the parser that builds it from text.
#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

#include "platform/json.h"
#include "platform/template_values.h"

namespace zarn::templates {

// Where something stands in which template, for errors.
struct Place {
    std::string_view name;
    int line = 1;
};
[[noreturn]] void fail_at(const Place& place,
                          const std::string& text);  // ValueError "name:line: text"

// Expressions. An absent one is a missing value.

struct Expression;
using ExpressionPtr = std::unique_ptr<Expression>;

struct Arguments {
    std::vector<ExpressionPtr> values;
    std::vector<std::string> names;  // of the last ones
};

struct Constant {
    json value;
};
struct Name {
    std::string name;
};
struct Member {
    ExpressionPtr object;
    std::string name;
};
struct List {
    std::vector<ExpressionPtr> items;
};
struct Object {
    std::vector<std::pair<ExpressionPtr, ExpressionPtr>> members;
};
struct Either {  // the left operand, unless its truth is `asked`: then the right one
    bool asked;
    ExpressionPtr left, right;
};
struct Choice {
    ExpressionPtr condition, yes, no;
};
struct Apply {
    const Operation* operation;
    std::vector<ExpressionPtr> operands;
};
struct Call {  // of a macro or a registered function
    std::string name;
    Arguments arguments;
};

struct Expression {
    std::variant<Constant, Name, Member, List, Object, Either, Choice, Apply, Call> node;
};

// Statements

struct Statement;
using Block = std::vector<Statement>;

struct Text {
    std::string text;
};
struct Print {
    ExpressionPtr value;
};
struct If {
    ExpressionPtr condition;
    Block body, otherwise;
};
struct For {
    std::vector<std::string> targets;
    ExpressionPtr source;
    Block body, otherwise;
};
struct Set {
    std::string name;
    ExpressionPtr value;
};
struct Macro {
    std::string name;
    std::vector<std::pair<std::string, ExpressionPtr>> parameters;  // with their defaults
    Block body;
};
struct Include {
    std::string name;
};

struct Statement {
    Place place;
    std::variant<Text, Print, If, For, Set, Macro, Include> node;
};

struct CallSite {
    Place place;
    std::string name;
    std::vector<std::string> subjects;  // texts that stand there as the first argument
};

struct Template {
    Block body;
    // For the check that everything named exists, once all templates are read.
    std::vector<std::pair<Place, std::string>> includes;
    std::vector<CallSite> calls;
    std::vector<std::string> macros;
};

// `name` must outlive the template.
Template parse_template(std::string_view name, std::string_view text);

}  // namespace zarn::templates
