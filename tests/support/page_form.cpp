/*
 * Works out what a browser would send for a form, from the page's HTML and the changes a test
 * makes. Document parses the page with libxml2 and finds nodes by XPath, value_of() decides what a
 * single field contributes, and filled_in() tries the forms with the right action until one has
 * taken up all the changes. A change that no form can take ends in an exception, so a test can't
 * send what the page doesn't offer.
 */
#include "support/page_form.h"

#include <libxml/HTMLparser.h>
#include <libxml/xpath.h>

#include <algorithm>
#include <memory>
#include <optional>
#include <set>
#include <stdexcept>

#include "platform/text.h"

namespace zarn::testing {
namespace {

const xmlChar* chars(const char* text) {
    return reinterpret_cast<const xmlChar*>(text);
}

// Takes over a string that libxml2 allocated and frees it after the copy. Null, as for a missing
// attribute, becomes "", so has() is needed to tell missing from empty.
std::string taken(xmlChar* text) {
    const std::unique_ptr<xmlChar, xmlFreeFunc> owned(text, xmlFree);
    return text ? reinterpret_cast<const char*>(text) : "";
}

bool has(xmlNode* node, const char* attribute) {
    return xmlHasProp(node, chars(attribute));
}

std::string get(xmlNode* node, const char* attribute) {
    return taken(xmlGetProp(node, chars(attribute)));
}

// The nodes that find() returns belong to the document and are valid only as long as it lives. The
// context refers to the document, so it is declared after it and freed before it.
class Document {
  public:
    explicit Document(const std::string& page)
        : document_(htmlReadMemory(page.data(), int(page.size()), nullptr, "utf-8",
                                   HTML_PARSE_NOERROR | HTML_PARSE_NOWARNING),
                    xmlFreeDoc),
          context_(xmlXPathNewContext(document_.get()), xmlXPathFreeContext) {}

    // In their order on the page.
    std::vector<xmlNode*> find(const std::string& path, xmlNode* from = nullptr) const {
        // A path that starts with "." searches below this node; one that starts with "//" searches
        // the whole page.
        context_->node = from ? from : xmlDocGetRootElement(document_.get());
        const std::unique_ptr<xmlXPathObject, decltype(&xmlXPathFreeObject)> found(
            xmlXPathEval(chars(path.c_str()), context_.get()), xmlXPathFreeObject);
        if (!found || !found->nodesetval) return {};
        return {found->nodesetval->nodeTab, found->nodesetval->nodeTab + found->nodesetval->nodeNr};
    }

  private:
    std::unique_ptr<xmlDoc, decltype(&xmlFreeDoc)> document_;
    std::unique_ptr<xmlXPathContext, decltype(&xmlXPathFreeContext)> context_;
};

// An option without a value attribute sends its text.
std::string value_of_option(xmlNode* option) {
    return has(option, "value") ? get(option, "value") : taken(xmlNodeGetContent(option));
}

// The value that one field sends, if it sends any. `typed` are those given for its name.
std::optional<std::string> value_of(const Document& page, xmlNode* field,
                                    const std::vector<std::string>& typed) {
    const std::string tag = reinterpret_cast<const char*>(field->name), type = get(field, "type"),
                      value = get(field, "value");
    const auto is_typed = [&](const std::string& text) {
        return std::ranges::find(typed, text) != typed.end();
    };
    if (tag == "button")  // sends its value when it is the one that was pressed
        return is_typed(value) ? std::optional(value) : std::nullopt;
    if (type == "checkbox" || type == "radio") {
        // A ticked box without a value sends "on".
        const std::string on = has(field, "value") ? value : "on";
        // Typed values replace the ticks of the page: with "b" typed, a ticked box "a" is left out
        // and "b" is sent. A typed "" matches neither, which empties them.
        return (typed.empty() ? has(field, "checked") : is_typed(on)) ? std::optional(on)
                                                                      : std::nullopt;
    }
    // Keeps its own value whatever is typed. A different typed value thus stays open in
    // filled_in() and rules this form out.
    if (type == "hidden" && has(field, "value")) return value;
    if (tag == "select") {
        const auto options = page.find(".//option[not(@disabled)]", field);
        if (options.empty() && typed.empty()) return {};
        // Those of an empty one come from a script.
        if (options.empty()) return typed[0];
        for (xmlNode* option : options)
            if (typed.empty() ? has(option, "selected") : is_typed(value_of_option(option)))
                return value_of_option(option);
        // Without a selected option a browser sends the first. If something else was typed, it
        // stays open in filled_in(), which then rejects the form.
        return value_of_option(options[0]);
    }
    if (!typed.empty()) return typed[0];
    if (tag != "textarea") return value;
    const std::string text = taken(xmlNodeGetContent(field));
    // HTML ignores a line break right after the opening tag, and forms send line ends as CRLF:
    // "\na\nb" becomes "a\r\nb".
    return replace_all(text.substr(text.starts_with("\n")), "\n", "\r\n");
}

}  // namespace

Values filled_in(const std::string& page, const std::string& action, const Values& changes) {
    const Document document(page);
    std::string problem = "The page has no form that sends to '" + action + "'";
    for (xmlNode* form : document.find("//form[@method='post']")) {
        if (get(form, "action") != action) continue;
        Values sent;
        // The changes that no field has taken up yet. A form fits when none are left.
        std::set<std::pair<std::string, std::string>> open(changes.items().begin(),
                                                           changes.items().end());
        const std::string of_form = "[@name][not(@disabled)]";
        // Fields inside the form, and those elsewhere on the page that name it by its id. XPath
        // gives the union in page order.
        for (xmlNode* field : document.find(
                 ".//*" + of_form + "|//*[@form='" + get(form, "id") + "']" + of_form, form)) {
            const std::string name = get(field, "name");
            // An emptied box sends nothing, so its change is settled here and not by a sent value.
            if (get(field, "type") == "checkbox") open.erase({name, ""});
            const auto value = value_of(document, field, changes.all(name));
            if (!value) continue;
            sent.add(name, *value);
            open.erase({name, *value});
        }
        // With two forms whose hidden "id" is 1 and 2, the change id=2 stays open in the first and
        // is settled in the second, which is returned. If none fits, the problem of the last one
        // tried is thrown.
        if (open.empty()) return sent;
        problem = "The form that sends to '" + action + "' has no field '" + open.begin()->first +
                  "' for '" + open.begin()->second + "'";
    }
    throw std::runtime_error(problem);
}

}  // namespace zarn::testing
