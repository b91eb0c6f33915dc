#include "platform/template_parser.h"

#include <algorithm>
#include <cctype>
#include <map>

#include "platform/errors.h"
#include "platform/text.h"

namespace zarn::templates {
namespace {

constexpr std::string_view BLANKS = " \t\r\n\v\f";

struct Token {
    enum Kind { TEXT, SYMBOL, NAME, NUMBER, STRING, END } kind;
    std::string text;
    int line;
};

bool is_name_part(char c) {
    return isalnum(uint8_t(c)) || c == '_';
}

// Cuts a template into the text between its tags and the tokens inside them. The marks of the tags
// are symbols; comments and trimmed blanks are gone.
class Lexer {
  public:
    Lexer(std::string_view name, std::string_view text) : place_{name}, rest_(text) {
        if (rest_.ends_with('\n')) rest_.remove_suffix(1);
    }

    std::vector<Token> run() {
        while (!rest_.empty()) {
            read_text();
            if (rest_.starts_with("{#"))
                skip_comment();
            else if (!rest_.empty())
                read_tag();
        }
        add(Token::END, "the end");
        return std::move(tokens_);
    }

  private:
    std::string_view take(size_t size) {
        auto taken = rest_.substr(0, size);
        place_.line += int(std::ranges::count(taken, '\n'));
        rest_.remove_prefix(taken.size());
        return taken;
    }

    void add(Token::Kind kind, std::string_view text) {
        tokens_.push_back({kind, std::string(text), place_.line});
    }

    void read_text() {
        size_t open = 0;
        while (open < rest_.size() &&
               !(rest_[open] == '{' && open + 1 < rest_.size() &&
                 std::string_view("{%#").find(rest_[open + 1]) != rest_.npos))
            open++;
        std::string_view text = take(open);
        if (trim_next_) text.remove_prefix(std::min(text.find_first_not_of(BLANKS), text.size()));
        if (rest_.size() > 2 && rest_[2] == '-')
            text = text.substr(0, text.find_last_not_of(BLANKS) + 1);
        trim_next_ = false;
        if (!text.empty()) add(Token::TEXT, text);
    }

    void skip_comment() {
        size_t end = rest_.find("#}", 2);
        if (end == rest_.npos) fail_at(place_, "the comment is never closed");
        trim_next_ = rest_[end - 1] == '-';
        take(end + 2);
    }

    void read_tag() {
        Place start = place_;
        std::string_view open = take(2), close = open == "{{" ? "}}" : "%}";
        add(Token::SYMBOL, open);
        if (rest_.starts_with('-')) take(1);
        for (int depth = 0;;) {
            take(std::min(rest_.find_first_not_of(BLANKS), rest_.size()));
            if (rest_.empty()) fail_at(start, "'" + std::string(open) + "' is never closed");
            // Inside brackets "}}" ends two objects, not the tag.
            trim_next_ = depth == 0 && rest_.starts_with('-') && rest_.substr(1).starts_with(close);
            if (trim_next_) take(1);
            if (depth == 0 && rest_.starts_with(close)) return add(Token::SYMBOL, take(2));
            read_token();
            if (tokens_.back().kind != Token::SYMBOL) continue;
            char symbol = tokens_.back().text[0];
            if (symbol == '(' || symbol == '[' || symbol == '{') depth++;
            if (depth > 0 && (symbol == ')' || symbol == ']' || symbol == '}')) depth--;
        }
    }

    void read_token() {
        char first = rest_[0];
        if (first == '"' || first == '\'') return read_string();
        size_t size = 0;
        if (is_name_part(first)) {
            while (size < rest_.size() && is_name_part(rest_[size])) size++;
            return add(isdigit(first) ? Token::NUMBER : Token::NAME, take(size));
        }
        for (std::string_view symbol : {"==", "!="})
            if (rest_.starts_with(symbol)) return add(Token::SYMBOL, take(2));
        if (std::string_view("+-*/%~<>=()[]{}.,:|").find(first) == std::string_view::npos)
            fail_at(place_, "unexpected character '" + cut(rest_, 1) + "'");
        add(Token::SYMBOL, take(1));
    }

    void read_string() {
        const size_t end = rest_.find(rest_[0], 1);
        if (end == rest_.npos) fail_at(place_, "the text is never closed");
        add(Token::STRING, rest_.substr(1, end - 1));
        take(end + 1);
    }

    Place place_;
    std::string_view rest_;
    std::vector<Token> tokens_;
    bool trim_next_ = false;
};

template <class Node>
ExpressionPtr make(Node node) {
    return std::make_unique<Expression>(Expression{std::move(node)});
}

template <class... Operands>
ExpressionPtr operate(const Operation* operation, Operands... operands) {
    Apply node{operation, {}};
    (node.operands.push_back(std::move(operands)), ...);
    return make(std::move(node));
}

class Parser {
  public:
    Parser(std::string_view name, std::string_view text)
        : name_(name), tokens_(Lexer(name, text).run()) {}

    Template run() {
        result_.body = block();
        if (token().kind != Token::END) {
            at_++;
            unexpected();
        }
        return std::move(result_);
    }

  private:
    const Token& token() const { return tokens_[at_]; }
    Place place() const { return {name_, token().line}; }
    [[noreturn]] void fail(const std::string& text) const { fail_at(place(), text); }
    [[noreturn]] void unexpected() const { fail("unexpected '" + token().text + "'"); }

    bool sees(Token::Kind kind, std::string_view text) const {
        return token().kind == kind && token().text == text;
    }
    bool accept(Token::Kind kind, std::string_view text) {
        return sees(kind, text) ? (at_++, true) : false;
    }
    bool accept(std::string_view symbol) { return accept(Token::SYMBOL, symbol); }
    bool accept_word(std::string_view word) { return accept(Token::NAME, word); }
    void expect(std::string_view symbol) {
        if (!accept(symbol))
            fail("'" + std::string(symbol) + "' expected before '" + token().text + "'");
    }
    std::string expect(Token::Kind kind) {
        if (token().kind != kind) unexpected();
        return tokens_[at_++].text;
    }

    // Statements

    // Up to the tag that ends the block or goes on with its other half, which the caller reads.
    Block block() {
        Block statements;
        while (token().kind != Token::END) {
            auto& tag = tokens_[at_ + 1];
            bool ends = sees(Token::SYMBOL, "{%") &&
                        (tag.text.starts_with("end") || tag.text == "else" || tag.text == "elif");
            if (ends) break;
            statements.push_back(statement());
        }
        return statements;
    }

    Statement statement() {
        Place start = place();
        if (token().kind == Token::TEXT) return {start, Text{expect(Token::TEXT)}};
        if (accept("{{")) {
            Print print{expression()};
            expect("}}");
            return {start, std::move(print)};
        }
        expect("{%");
        if (accept_word("if")) return {start, if_statement(start)};
        if (accept_word("for")) return {start, for_statement(start)};
        if (accept_word("macro")) return {start, macro(start)};
        if (accept_word("set")) return {start, set()};
        if (accept_word("include")) return {start, include()};
        fail("unknown tag '" + token().text + "'");
    }

    bool accept_tag(std::string_view name) {
        if (!sees(Token::SYMBOL, "{%") || tokens_[at_ + 1].text != name) return false;
        at_ += 2;
        return true;
    }

    void end_tag(const std::string& name, const Place& start) {
        if (!accept_tag("end" + name)) {
            bool at_end = token().kind == Token::END;
            std::string found = at_end ? "" : " before '" + tokens_[at_ + 1].text + "'";
            fail_at(start, "'" + name + "' isn't closed" + found);
        }
        expect("%}");
    }

    Block else_block() {
        if (!accept_tag("else")) return {};
        expect("%}");
        return block();
    }

    If if_statement(const Place& start) {
        If node{expression(), {}, {}};
        expect("%}");
        node.body = block();
        if (accept_tag("elif")) {
            Place next = place();
            node.otherwise.push_back({next, if_statement(start)});
            return node;
        }
        node.otherwise = else_block();
        end_tag("if", start);
        return node;
    }

    For for_statement(const Place& start) {
        For node;
        do node.targets.push_back(expect(Token::NAME));
        while (accept(","));
        if (!accept_word("in")) fail("'in' expected before '" + token().text + "'");
        node.source = either();
        expect("%}");
        node.body = block();
        node.otherwise = else_block();
        end_tag("for", start);
        return node;
    }

    Macro macro(const Place& start) {
        Macro node{expect(Token::NAME), {}, {}};
        result_.macros.push_back(node.name);
        expect("(");
        while (!accept(")")) {
            std::string name = expect(Token::NAME);
            node.parameters.emplace_back(name, accept("=") ? expression() : nullptr);
            if (!sees(Token::SYMBOL, ")")) expect(",");
        }
        expect("%}");
        node.body = block();
        end_tag("macro", start);
        return node;
    }

    Set set() {
        Set node{expect(Token::NAME), nullptr};
        expect("=");
        node.value = expression();
        expect("%}");
        return node;
    }

    Include include() {
        result_.includes.emplace_back(place(), token().text);
        Include node{expect(Token::STRING)};
        expect("%}");
        return node;
    }

    // Expressions, from the loosest binding to the tightest

    ExpressionPtr expression() {
        auto value = either();
        while (accept_word("if")) {
            auto condition = either();
            auto no = accept_word("else") ? expression() : nullptr;
            value = make(Choice{std::move(condition), std::move(value), std::move(no)});
        }
        return value;
    }

    ExpressionPtr either() {
        auto left = both();
        while (accept_word("or")) left = make(Either{false, std::move(left), both()});
        return left;
    }

    ExpressionPtr both() {
        auto left = negation();
        while (accept_word("and")) left = make(Either{true, std::move(left), negation()});
        return left;
    }

    ExpressionPtr negation() {
        return accept_word("not") ? operate(find_operator("not"), negation()) : comparison();
    }

    ExpressionPtr comparison() {
        auto left = sum();
        for (std::string_view symbol : {"==", "!=", "<", ">"})
            if (accept(symbol)) return operate(find_operator(symbol), std::move(left), sum());
        if (accept_word("in")) return operate(find_operator("in"), std::move(left), sum());
        if (accept_word("not")) {
            if (!accept_word("in")) unexpected();
            return operate(find_operator("not"),
                           operate(find_operator("in"), std::move(left), sum()));
        }
        return left;
    }

    ExpressionPtr sum() { return chain(&Parser::concatenation, {"+", "-"}); }
    ExpressionPtr concatenation() { return chain(&Parser::product, {"~"}); }
    ExpressionPtr product() { return chain(&Parser::filtered, {"*", "/", "%"}); }

    ExpressionPtr chain(ExpressionPtr (Parser::*operand)(), std::vector<std::string_view> symbols) {
        auto left = (this->*operand)();
        while (token().kind == Token::SYMBOL && std::ranges::count(symbols, token().text)) {
            auto operation = find_operator(expect(Token::SYMBOL));
            left = operate(operation, std::move(left), (this->*operand)());
        }
        return left;
    }

    ExpressionPtr filtered() {
        auto value = with_parts(primary());
        for (;;) {
            if (accept("|")) {
                std::string name = expect(Token::NAME);
                value = operation("filter", name, find_filter(name), std::move(value));
            } else if (accept_word("is")) {
                bool inverted = accept_word("not");
                auto test = find_operator("is " + token().text);
                if (!test) fail("unknown test '" + token().text + "'");
                at_++;
                value = operate(test, std::move(value));
                if (inverted) value = operate(find_operator("not"), std::move(value));
            } else {
                return value;
            }
        }
    }

    ExpressionPtr with_parts(ExpressionPtr value) {
        for (;;) {
            if (accept(".")) {
                std::string name = expect(Token::NAME);
                bool call = sees(Token::SYMBOL, "(");
                value = call ? operation("method", name, find_filter(name), std::move(value))
                             : make(Member{std::move(value), name});
            } else if (accept("[")) {
                value = operate(find_operator("[]"), std::move(value), expression());
                expect("]");
            } else {
                return value;
            }
        }
    }

    ExpressionPtr operation(const std::string& kind, const std::string& name,
                            const Operation* operation, ExpressionPtr value) {
        if (!operation) fail("unknown " + kind + " '" + name + "'");
        Arguments given = sees(Token::SYMBOL, "(") ? arguments() : Arguments();
        if (!operation->open &&
            (given.values.size() != operation->arguments || !given.names.empty()))
            fail(kind + " '" + name + "' doesn't take these arguments");
        Apply node{operation, {}};
        node.operands.push_back(std::move(value));
        if (operation->open)
            node.operands.push_back(
                make(Constant{json(json_array(given.names.begin(), given.names.end()))}));
        for (auto& argument : given.values) node.operands.push_back(std::move(argument));
        return make(std::move(node));
    }

    Arguments arguments() {
        Arguments result;
        expect("(");
        while (!accept(")")) {
            bool named = token().kind == Token::NAME && tokens_[at_ + 1].kind == Token::SYMBOL &&
                         tokens_[at_ + 1].text == "=";
            if (named) {
                result.names.push_back(expect(Token::NAME));
                expect("=");
            } else if (!result.names.empty()) {
                fail("an argument without a name follows one with a name");
            }
            result.values.push_back(expression());
            if (!sees(Token::SYMBOL, ")")) expect(",");
        }
        return result;
    }

    ExpressionPtr primary() {
        if (token().kind == Token::STRING) return make(Constant{json(expect(Token::STRING))});
        if (token().kind == Token::NUMBER) return make(Constant{*parse_int(expect(Token::NUMBER))});
        if (token().kind == Token::NAME) return name();
        if (accept("(")) {
            auto inner = expression();
            expect(")");
            return inner;
        }
        if (accept("[")) return make(List{items("]")});
        if (accept("{")) return object();
        unexpected();
    }

    ExpressionPtr name() {
        static const std::map<std::string_view, json> CONSTANTS = {
            {"true", true}, {"false", false}, {"none", nullptr}};
        static constexpr std::string_view WORDS[] = {"and", "or", "not", "in", "is", "if", "else"};
        if (std::count(std::begin(WORDS), std::end(WORDS), token().text)) unexpected();
        Place start = place();
        std::string name = expect(Token::NAME);
        if (auto constant = CONSTANTS.find(name); constant != CONSTANTS.end())
            return make(Constant{constant->second});
        if (!sees(Token::SYMBOL, "(")) return make(Name{name});
        Call call{name, arguments()};
        CallSite site{start, name, {}};
        if (!call.arguments.values.empty()) add_texts(site.subjects, *call.arguments.values[0]);
        result_.calls.push_back(std::move(site));
        return make(std::move(call));
    }

    static void add_texts(std::vector<std::string>& texts, const Expression& value) {
        if (auto* constant = std::get_if<Constant>(&value.node);
            constant && constant->value.is_string())
            texts.push_back(text_of(constant->value));
        if (auto* choice = std::get_if<Choice>(&value.node))
            for (auto* side : {&choice->yes, &choice->no})
                if (*side) add_texts(texts, **side);
    }

    std::vector<ExpressionPtr> items(std::string_view end) {
        std::vector<ExpressionPtr> result;
        while (!accept(end)) {
            result.push_back(expression());
            if (!sees(Token::SYMBOL, end)) expect(",");
        }
        return result;
    }

    ExpressionPtr object() {
        Object result;
        while (!accept("}")) {
            auto key = expression();
            expect(":");
            result.members.emplace_back(std::move(key), expression());
            if (!sees(Token::SYMBOL, "}")) expect(",");
        }
        return make(std::move(result));
    }

    std::string_view name_;
    std::vector<Token> tokens_;
    size_t at_ = 0;
    Template result_;
};

}  // namespace

void fail_at(const Place& place, const std::string& text) {
    throw ValueError(std::string(place.name) + ":" + std::to_string(place.line) + ": " + text);
}

Template parse_template(std::string_view name, std::string_view text) {
    return Parser(name, text).run();
}

}  // namespace zarn::templates
