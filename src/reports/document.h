// A document that flows: a list of blocks, set one below the other on A4 pages.
#pragma once

#include <functional>
#include <string>
#include <variant>
#include <vector>

#include "reports/canvas.h"

namespace zarn::reports {

struct Style {
    Ink ink;
    double leading = 12;  // from line to line
    bool centred = false;
    double before = 0,
           after = 0;  // between two blocks the larger one counts, on top of a page none
    double indent = 0, bullet_indent = 0;
    double company = 0;  // so much of what follows stands on the same page, below a heading
};

// Text with <b>bold</b> and <font face='Courier'>fixed</font> parts, and &amp; &lt; &gt;.
struct Paragraph {
    std::string markup;
    Style style;
    std::string bullet = {};
};

struct Space {
    double height;
};

struct Picture {
    std::string file;
    double width, height;  // centred; may be as wide as the page between its margins
    Strip part = {};
};

// One line a cell, set smaller where it is too long; 22 points a row, as many pages as it takes.
struct Table {
    std::vector<double> columns;  // widths
    std::vector<std::vector<std::string>> rows;
    std::vector<Ink> inks;  // one a column, the last for all others
    bool has_head = false;  // the first row, white on `head_colour`
    uint32_t head_colour = 0;
    bool has_rules = false;  // below each row
};

struct Block;
// Stays on one page, unless it needs more than a whole one.
struct Together {
    std::vector<Block> blocks;
};

struct PageBreak {};

// Tells the number of the page that comes next in the flow.
struct Mark {
    int* page;
};

struct Block : std::variant<Paragraph, Space, Picture, Table, Together, PageBreak, Mark> {
    using variant::variant;
};

struct Margins {
    double side, top, bottom;
};

// Text keeps 6 more points from the margins. `on_page` draws on each page when it is begun.
void set_document(Canvas& canvas, const Margins& margins, const std::vector<Block>& story,
                  const std::function<void(Canvas&)>& on_page = {});

}  // namespace zarn::reports
