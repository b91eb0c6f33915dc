#include "platform/templates.h"

#include <gtest/gtest.h>

#include "platform/errors.h"

namespace zarn {
namespace {

const json_object VALUES = parse_json(R"({
    "name": "<Ana & \"Ion\">", "html": "<b>bold</b>", "long": "șabcdefghij", "none": null, "zero": 0,
    "five": 5, "words": ["b", "A", "c"], "pairs": [["a", 1], ["b", 2]],
    "size": {"used": 1.5, "free": 2.0, "full": true},
    "files": [{"name": "b", "kb": 2}, {"name": "A", "kb": 3}, {"name": "B", "kb": 1}]
})")
                               .as_object();

struct Page : Templates {
    explicit Page(bool strict = false) : Templates(strict) {
        add_value("VERSION", "2.55");
        add_function(
            "t", [](auto& arguments, auto&) { return arguments.at(0); },
            [](std::string_view key) { return key != "nothing"; });
        add_function("session", [](auto&, auto&) { return json{{"user", "ana"}}; });
        add_function("url_for", [](auto& arguments, auto& named) {
            return json("/" + text_of(arguments.at(0)) + "?" + dump_json(named));
        });
        // A script that needs a macro of the page that includes it.
        add_template("row.js", "let row = {{ file|tojson }}, {{ twice('x') }};\n");
        add_template("other.html", "{% macro twice(x) %}{% endmacro %}");
    }
};

std::string render(std::string_view text, bool strict = false) {
    Page page(strict);
    page.add_template("page.html", text);
    page.compile();
    return page.render("page.html", VALUES);
}

std::string error_of(std::string_view text, bool strict = false) {
    try {
        return "no error: " + render(text, strict);
    } catch (const ValueError& error) {
        return error.what();
    }
}

struct Case {
    std::string_view text, expected;
};

void check(const std::vector<Case>& cases) {
    for (auto& [text, expected] : cases) EXPECT_EQ(render(text), expected) << text;
}

TEST(Templates, EscapeEverythingButMarkup) {
    check({
        {"{{ name }}", "&lt;Ana &amp; &#34;Ion&#34;&gt;"},
        {"{{ html|safe }}{{ html }}", "<b>bold</b>&lt;b&gt;bold&lt;/b&gt;"},
        {"{{ size }}", "{&#34;used&#34;: 1.5, &#34;free&#34;: 2.0, &#34;full&#34;: true}"},
        {"{% macro m(x) %}<i>{{ x }}</i>{% endmacro %}{{ m('<') }}{{ m(m(1)) }}",
         "<i>&lt;</i><i><i>1</i></i>"},
        // Text that is put into markup is escaped on its way in.
        {"{{ html|safe ~ '<' }}{{ '<' ~ ('>'|safe) }}", "<b>bold</b>&lt;&lt;>"},
        {"{{ ['<', 1]|join('<br>'|safe) }}{{ ['<', 1]|join('>') }}", "&lt;<br>1&lt;&gt;1"},
        {"{{ ('<b>{n}</b>'|safe).format(n='<') }}{{ ('<b>%s</b>'|safe)|format('<') }}",
         "<b>&lt;</b><b>&lt;</b>"},
        {"{{ [html|safe][0] }}", "&lt;b&gt;bold&lt;/b&gt;"},
        {"<a data-x='{{ [\"</script>'&\", none, 2]|tojson }}'>",
         "<a data-x='[\"\\u003c/script\\u003e\\u0027\\u0026\", null, 2]'>"},
    });
}

TEST(Templates, PrintValues) {
    check({
        {"[{{ none }}{{ nobody }}{{ nobody.at.all }}{{ words[7] }}{{ 'x' if zero }}]", "[]"},
        {"{{ true }} {{ size.full }} {{ size.used }} {{ size.free }} {{ VERSION }}",
         "True True 1.5 2.0 2.55"},
        {"{{ words[2] }}{{ size['used'] }}{{ files[1].name }}{{ {'a': {'b': 1}}.a.b }}", "c1.5A1"},
        {"{{ url_for('browse', t=five) }} {{ session.user }}", "/browse?{&#34;t&#34;: 5} ana"},
        {"{{ '}}' }}{{ \"%}\" }}{{ \"it's\" }}body{color:red} { { } }",
         "}}%}it&#39;sbody{color:red} { { } }"},
    });
}

TEST(Templates, Calculate) {
    check({
        {"{{ 1 + 2 * 3 }} {{ (1 + 2) * 3 }} {{ 7 / 2 }} {{ 4 / 2 }} {{ 7 % 3 }} {{ 2 - five }}",
         "7 9 3.5 2.0 1 -3"},
        {"{{ 'a' ~ 1 ~ none ~ size.used }} {{ 'ab' * 2 }}", "a11.5 abab"},
        {"{{ 2 == size.free }} {{ 2 != 2 }} {{ 1 < 2 }} {{ size.used > five }}",
         "True False True False"},
        {"{{ 'c' in words }} {{ 'c' not in ['a', 'b'] }}", "True True"},
        {"{{ zero or 'x' }} {{ 'a' and 'b' }} {{ not zero and not none }}", "x b True"},
        {"{{ none is none }} {{ nobody is none }} {{ not five is none }}", "True False True"},
        {"{{ 'a' if zero else 'b' if none else 'c' }}", "c"},
    });
}

TEST(Templates, Filter) {
    check({
        {"{{ long|truncate(11) }} {{ long|truncate(5) }}", "șabcdefghij șabc…"},
        {"{{ 0|filesizeformat }}, {{ 1|filesizeformat }}, {{ 999|filesizeformat }}, {{ "
         "13000|filesizeformat }}, "
         "{{ 2500000000000|filesizeformat }}",
         "0 Bytes, 1 Byte, 999 Bytes, 13.0 kB, 2.5 TB"},
        {"{{ words|length }} {{ words|join(', ') }}", "3 b, A, c"},
        {"{{ nobody|default('x') }} {{ zero|default('x') }} {{ 'ȘA'|lower }}", "x 0 șa"},
        {"{{ (5 / 2)|round(0) }} {{ (851 / 20)|round(1) }} {{ 3|round(1) }}", "2.0 42.5 3"},
        {"{{ '%.1f%% of %d'|format(9 / 4, five) }} {{ '{n} of {all}'.format(n='{all}', all=five) "
         "}}",
         "2.2% of 5 {all} of 5"},
        {"{{ long.startswith('ș') }}", "True"},
    });
}

TEST(Templates, RunStatements) {
    check({
        {"{% if zero %}a{% elif five == 5 %}b{% else %}c{% endif %}", "b"},
        {"{% for w in words %}{{ loop.index }}{{ loop.index - 2 }}{{ w }}{{ ',' if loop.first "
         "}}{% endfor %}",
         "1-1b,20A31c"},
        {"{% for x in nobody %}x{% else %}none{% endfor %}{% for x in words %}{% else %}none{% "
         "endfor %}",
         "none"},
        {"{% for k, v in pairs %}{{ k }}{{ v }}{% endfor %} {% for k, v in size %}{{ k "
         "}}={{ v }} {% endfor %}",
         "a1b2 used=1.5 free=2.0 full=True "},
        // What a loop sets ends with its pass; what an untaken branch sets stays unset.
        {"{% set x = 1 %}{% for i in words %}{% set x = x + 1 %}{{ x }}{% endfor %}{{ x }}",
         "2221"},
        {"{% for i in [1, 0] %}{% if i %}{% set five = 6 %}{% endif %}{{ five }}{% endfor %}",
         "65"},
        {"{% macro m(a, b='-') %}{{ a }}{{ b }}{{ five }};{% endmacro %}"
         "{% for five in [9] %}{{ m(1) }}{{ m(1, 2) }}{{ m() }}{% endfor %}",
         "1-5;125;-5;"},
        {"{% macro m(n) %}{{ n }}{% if n %}({{ m(n - 1) }}){% endif %}{{ n }}{% endmacro %}{{ m(2) "
         "}}",
         "2(1(00)1)2"},
        {"{% macro twice(x) %}{{ x }}{{ x }}{% endmacro %}"
         "{% for file in [files[0]] %}<script>{% include \"row.js\" %}</script>{% endfor %}",
         "<script>let row = {\"name\": \"b\", \"kb\": 2}, xx;</script>"},
    });
}

TEST(Templates, TrimWhereToldTo) {
    check({
        {"a\n{% if five %}\nb\n{% endif %}\nc\n\n", "a\n\nb\n\nc\n"},
        {"a \n {%- if five -%} \n b {%- endif %} c {{- 1 -}} \n d {#- x -#} e", "ab c1de"},
        {"a {# {{ no }} {% never %} #} b", "a  b"},
    });
}

TEST(Templates, NameTheLineOfAnError) {
    const Case CASES[] = {
        {"\n{% if five %}\n{% for x in words %}\n{% endif %}",
         "page.html:3: 'for' isn't closed before 'endif'"},
        {"\n{% if five %}x", "page.html:2: 'if' isn't closed"},
        {"x\n{% endif %}", "page.html:2: unexpected 'endif'"},
        {"{{ five\n", "page.html:1: '{{' is never closed"},
        {"a\n{# b", "page.html:2: the comment is never closed"},
        {"{{ 'a }}", "page.html:1: the text is never closed"},
        {"\n{{ five|shout }}", "page.html:2: unknown filter 'shout'"},
        {"{{ name.shout() }}", "page.html:1: unknown method 'shout'"},
        {"{{ five is odd }}", "page.html:1: unknown test 'odd'"},
        {"{% block x %}", "page.html:1: unknown tag 'block'"},
        {"{{ long|truncate(5, true) }}",
         "page.html:1: filter 'truncate' doesn't take these arguments"},
        {"{{ five five }}", "page.html:1: '}}' expected before 'five'"},
        {"{% for x in words if x %}", "page.html:1: '%}' expected before 'if'"},
        {"\n{{ tt('x') }}", "page.html:2: there is no macro or function 'tt'"},
        {"\n{% include 'row.css' %}", "page.html:2: there is no template 'row.css'"},
        {"{% if zero %}\n{{ t('x' if five else 'nothing') }}{% endif %}",
         "page.html:2: 't' knows no 'nothing'"},
        // While rendering
        {"a\n{{ none + 1 }}", "page.html:2: can't calculate with nothing"},
        {"{% for a, b in words %}{% endfor %}", "page.html:1: the loop has 2 names for 1 values"},
        {"{% macro m() %}\n{{ 1 / zero }}{% endmacro %}\n{{ m() }}",
         "page.html:2: division by zero"},
        {"{% macro m() %}\n\n{% endmacro %}\n{{ m() ~ (1 / zero) }}",
         "page.html:4: division by zero"},
        {"{% include 'row.js' %}", "row.js:1: no macro 'twice' is known here"},
        {"{% macro m() %}{{ m() }}{% endmacro %}{{ m() }}",
         "page.html:1: macros or includes call each other without end"},
    };
    for (auto& [text, expected] : CASES) EXPECT_EQ(error_of(text), expected) << text;
}

TEST(Templates, MissNothingWhereTheyAreStrict) {
    const Case CASES[] = {
        {"{{ nobody }}", "page.html:1: there is no value 'nobody'"},
        {"{% if not nobody %}x{% endif %}", "page.html:1: there is no value 'nobody'"},
        {"\n{{ size.fre }}", "page.html:2: there is nothing to print"},
        {"{{ nobody|default('x') }}{{ none }}{{ 'x' if zero }}"
         "{% if size.fre %}x{% endif %}",
         "no error: x"},
    };
    for (auto& [text, expected] : CASES) EXPECT_EQ(error_of(text, true), expected) << text;
}

}  // namespace
}  // namespace zarn
