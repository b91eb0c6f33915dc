#include "platform/templates.h"

#include <map>
#include <set>

#include "platform/errors.h"
#include "platform/template_parser.h"

namespace zarn {
namespace {

using namespace templates;

// Macros and includes may call themselves, but threads have small stacks.
constexpr int MAX_DEPTH = 30;

template <class Value>
using Table = std::map<std::string, Value, std::less<>>;

template <class Value>
const Value* find(const Table<Value>& table, std::string_view name) {
    auto found = table.find(name);
    return found == table.end() ? nullptr : &found->second;
}

struct Library {
    bool strict;
    Table<json> values;
    Table<TemplateFunction> functions;
    Table<bool (*)(std::string_view)> knows;  // what functions are asked for
    Table<Template> templates;
};

struct Variable {
    std::string_view name;
    Value value;
    const Macro* macro = nullptr;
};

// The variables of one template, pass through a loop or macro call, inside those of the place where
// it is written.
struct Scope {
    const Scope* outer = nullptr;
    std::vector<Variable> variables = {};

    void set(Variable changed) {
        for (auto& variable : variables)
            if (variable.name == changed.name) return void(variable = std::move(changed));
        variables.push_back(std::move(changed));
    }
};

// One rendering.
class Renderer {
  public:
    Renderer(const Library& library, const json_object& values)
        : library_(library), values_(values) {}

    std::string render(const Template& page) {
        Scope scope;
        try {
            run(page.body, scope);
        } catch (const ValueError& error) {
            fail_at(place_, error.what());
        }
        return std::move(out_);
    }

  private:
    void run(const Block& block, Scope& scope) {
        for (auto& statement : block) {
            place_ = statement.place;
            std::visit([&](auto& node) { run(node, scope); }, statement.node);
        }
    }

    void run(const Text& node, Scope&) { out_ += node.text; }
    void run(const Print& node, Scope& scope) {
        const Value value = evaluate(node.value, scope);
        if (library_.strict && value.is_missing()) throw ValueError("there is nothing to print");
        print(out_, value);
    }
    void run(const If& node, Scope& scope) {
        run(is_true(node.condition, scope) ? node.body : node.otherwise, scope);
    }
    void run(const Set& node, Scope& scope) { scope.set({node.name, evaluate(node.value, scope)}); }
    void run(const Macro& node, Scope& scope) { scope.set({node.name, {}, &node}); }

    void run(const Include& node, Scope& scope) {
        Scope inside{&scope};
        run_deeper(find(library_.templates, node.name)->body, inside);
    }

    void run_deeper(const Block& block, Scope& scope) {
        if (++depth_ > MAX_DEPTH)
            throw ValueError("macros or includes call each other without end");
        run(block, scope);
        depth_--;
    }

    void run(const For& node, Scope& scope) {
        const Value source = evaluate(node.source, scope);
        const json& items = source.get();
        const Place place = place_;
        size_t index = 0;
        Scope inside{&scope};
        std::vector<Value> values;  // for the names of this pass

        auto pass = [&] {
            place_ = place;
            if (values.size() != node.targets.size())
                throw ValueError("the loop has " + std::to_string(node.targets.size()) +
                                 " names for " + std::to_string(values.size()) + " values");
            inside.variables = {
                {"loop", Value({{"index", index + 1}, {"index0", index}, {"first", !index}})}};
            for (size_t i = 0; i < values.size(); i++)
                inside.variables.push_back({node.targets[i], std::move(values[i])});
            values.clear();
            run(node.body, inside);
            index++;
        };

        auto* object = items.if_object();
        auto* list = items.if_array();
        if (!object && !list && !items.is_null()) throw ValueError("can't loop over this value");
        if (object) {
            for (auto& member : *object) {
                values.emplace_back(json(member.key()));
                values.push_back(source.part(member.value()));
                pass();
            }
        } else if (list) {
            for (auto& item : *list) {
                auto* parts = node.targets.size() > 1 ? item.if_array() : nullptr;
                if (!parts)
                    values.push_back(source.part(item));
                else
                    for (auto& part : *parts) values.push_back(source.part(part));
                pass();
            }
        }
        if (!index) {
            Scope instead{&scope};
            run(node.otherwise, instead);
        }
    }

    Value evaluate(const ExpressionPtr& expression, const Scope& scope) {
        if (!expression) return {};
        return std::visit([&](auto& node) { return evaluate(node, scope); }, expression->node);
    }

    bool is_true(const ExpressionPtr& expression, const Scope& scope) {
        return truthy(evaluate(expression, scope).get());
    }

    Value evaluate(const Constant& node, const Scope&) { return Value::refer(node.value); }

    Value look_up(const Name& node, const Scope& innermost) {
        for (auto* scope = &innermost; scope; scope = scope->outer)
            for (auto& variable : scope->variables)
                if (variable.name == node.name) return variable.value;
        if (auto* value = values_.if_contains(node.name)) return Value::refer(*value);
        if (auto* value = find(library_.values, node.name)) return Value::refer(*value);
        if (auto* function = find(library_.functions, node.name)) return Value((*function)({}, {}));
        return {};
    }

    Value evaluate(const Name& node, const Scope& scope) {
        Value value = look_up(node, scope);
        if (library_.strict && value.is_missing())
            throw ValueError("there is no value '" + node.name + "'");
        return value;
    }

    Value evaluate(const Member& node, const Scope& scope) {
        return evaluate(node.object, scope).member(node.name);
    }

    Value evaluate(const List& node, const Scope& scope) {
        json_array list;
        for (auto& item : node.items) list.push_back(evaluate(item, scope).get());
        return Value(std::move(list));
    }

    Value evaluate(const Object& node, const Scope& scope) {
        json_object object;
        for (auto& [key, value] : node.members)
            object[text_of(evaluate(key, scope).get())] = evaluate(value, scope).get();
        return Value(std::move(object));
    }

    Value evaluate(const Either& node, const Scope& scope) {
        Value left = evaluate(node.left, scope);
        return truthy(left.get()) == node.asked ? evaluate(node.right, scope) : left;
    }

    Value evaluate(const Choice& node, const Scope& scope) {
        const ExpressionPtr& chosen = is_true(node.condition, scope) ? node.yes : node.no;
        return chosen ? evaluate(chosen, scope) : Value(json(""));
    }

    Value evaluate(const Apply& node, const Scope& scope) {
        std::vector<Value> operands;
        operands.reserve(node.operands.size());
        for (auto& operand : node.operands) {
            auto* name = operand ? std::get_if<Name>(&operand->node) : nullptr;
            operands.push_back(name && node.operation->asks ? look_up(*name, scope)
                                                            : evaluate(operand, scope));
        }
        return node.operation->run(operands);
    }

    Value evaluate(const Call& node, const Scope& innermost) {
        for (auto* scope = &innermost; scope; scope = scope->outer)
            for (auto& variable : scope->variables)
                if (variable.macro && variable.name == node.name)
                    return expand(*variable.macro, *scope, node.arguments, innermost);

        auto* function = find(library_.functions, node.name);
        if (!function) throw ValueError("no macro '" + node.name + "' is known here");
        json_array unnamed;
        json_object named;
        auto& [values, names] = node.arguments;
        for (size_t i = 0; i < values.size(); i++) {
            const Value value = evaluate(values[i], innermost);
            if (i < values.size() - names.size())
                unnamed.push_back(value.get());
            else
                named[names[i - (values.size() - names.size())]] = value.get();
        }
        return Value((*function)(unnamed, named));
    }

    // The macro sees what surrounds its definition, not its caller.
    Value expand(const Macro& macro, const Scope& home, const Arguments& arguments,
                 const Scope& caller) {
        Scope scope{&home};
        auto& parameters = macro.parameters;
        if (arguments.values.size() > parameters.size() || !arguments.names.empty())
            throw ValueError("macro '" + macro.name + "' doesn't take these arguments");
        for (size_t i = 0; i < parameters.size(); i++)
            scope.set({parameters[i].first, i < arguments.values.size()
                                                ? evaluate(arguments.values[i], caller)
                                                : evaluate(parameters[i].second, scope)});

        const Place place = place_;
        std::string outside = std::exchange(out_, {});
        run_deeper(macro.body, scope);
        place_ = place;
        return Value::markup(std::exchange(out_, std::move(outside)));
    }

    const Library& library_;
    const json_object& values_;
    std::string out_;
    Place place_;
    int depth_ = 0;
};

}  // namespace

struct Templates::Impl : Library {};

Templates::Templates(bool strict) : impl_(std::make_unique<Impl>()) {
    impl_->strict = strict;
}
Templates::~Templates() = default;

void Templates::add_value(const std::string& name, json value) {
    impl_->values.insert_or_assign(name, std::move(value));
}

void Templates::add_function(const std::string& name, TemplateFunction function,
                             bool (*knows)(std::string_view)) {
    impl_->functions.insert_or_assign(name, std::move(function));
    if (knows) impl_->knows[name] = knows;
}

void Templates::add_template(const std::string& name, std::string_view text) {
    auto& [key, page] = *impl_->templates.try_emplace(name).first;
    page = parse_template(key, text);
}

void Templates::compile() {
    std::set<std::string> macros;
    for (auto& [_, page] : impl_->templates) macros.insert(page.macros.begin(), page.macros.end());
    for (auto& [_, page] : impl_->templates) {
        for (auto& [place, name] : page.includes)
            if (!find(impl_->templates, name))
                fail_at(place, "there is no template '" + name + "'");
        for (auto& [place, name, subjects] : page.calls) {
            if (!macros.contains(name) && !find(impl_->functions, name))
                fail_at(place, "there is no macro or function '" + name + "'");
            auto* knows = find(impl_->knows, name);
            for (auto& subject : subjects)
                if (knows && !(*knows)(subject))
                    fail_at(place, "'" + name + "' knows no '" + subject + "'");
        }
    }
}

std::string Templates::render(std::string_view name, const json_object& values) const {
    auto* page = find(impl_->templates, name);
    if (!page) throw ValueError("there is no template '" + std::string(name) + "'");
    return Renderer(*impl_, values).render(*page);
}

}  // namespace zarn
