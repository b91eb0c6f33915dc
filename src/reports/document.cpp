#include "reports/document.h"

#include <algorithm>

#include "platform/errors.h"
#include "platform/text.h"

namespace zarn::reports {
namespace {

constexpr double PADDING = 6;
constexpr double ROW = 22;
constexpr uint32_t STRIPE = 0xF3F4F6, RULE = 0xE5E7EB, WHITE = 0xFFFFFF;

struct Run {
    std::string text;
    Face face;
};
// What stands between two blanks: several runs where the face changes inside.
using Word = std::vector<Run>;

Face bold_of(Face face) {
    return face == Face::own         ? Face::own_bold
           : face == Face::helvetica ? Face::helvetica_bold
                                     : face;
}

std::vector<Word> words_of(const std::string& markup, Face plain) {
    std::vector<Word> words(1);
    Face face = plain;
    const auto add = [&](std::string_view text) {
        Word& word = words.back();
        if (word.empty() || word.back().face != face) word.push_back({"", face});
        word.back().text += text;
    };
    for (size_t at = 0; at < markup.size();) {
        const std::string_view rest = std::string_view(markup).substr(at);
        if (rest[0] == ' ') {
            if (!words.back().empty()) words.emplace_back();
            at++;
        } else if (rest[0] == '<') {
            const std::string_view tag = rest.substr(0, rest.find('>') + 1);
            if (tag == "<b>")
                face = bold_of(plain);
            else if (tag.starts_with("<font "))
                face = Face::courier;
            else if (tag == "</b>" || tag == "</font>")
                face = plain;
            else
                throw ValueError("unknown markup in a document: " + markup);
            at += tag.size();
        } else if (rest[0] == '&') {
            const std::string_view entity = rest.substr(0, rest.find(';') + 1);
            add(entity == "&lt;" ? "<" : entity == "&gt;" ? ">" : "&");
            at += std::max<size_t>(1, entity.size());
        } else {
            const size_t end = std::min(rest.size(), rest.find_first_of(" <&"));
            add(rest.substr(0, end));
            at += end;
        }
    }
    if (words.back().empty()) words.pop_back();
    return words;
}

class Flow {
  public:
    Flow(Canvas& canvas, const Margins& margins, const std::function<void(Canvas&)>& on_page)
        : canvas_(canvas), margins_(margins), on_page_(on_page) {}

    void set(const std::vector<Block>& blocks) {
        for (const Block& block : blocks)
            std::visit([&](const auto& one) { set(one); },
                       static_cast<const Block::variant&>(block));
    }
    void end() {
        if (canvas_.page() == 0) begin_page();
    }

  private:
    struct Line {
        std::vector<Run> runs;
        double width = 0;
    };

    double text_left() const { return margins_.side + PADDING; }
    double text_width() const { return A4_WIDTH - 2 * text_left(); }
    double top() const { return A4_HEIGHT - margins_.top - PADDING; }
    double bottom() const { return margins_.bottom + PADDING; }

    void begin_page() {
        canvas_.new_page();
        if (on_page_) on_page_(canvas_);
        y_ = top();
        at_top_ = true;
        after_ = 0;
    }
    // Room for something of that height; what fits on no page is refused.
    void need(double height) {
        if (height > top() - bottom() + 0.01)
            throw ValueError(format("%.1f points are too high for a page", height));
        if (canvas_.page() == 0 || (!at_top_ && y_ - height < bottom() - 0.01)) begin_page();
    }
    void advance(double height) {
        y_ -= height;
        at_top_ = false;
        after_ = 0;
    }
    void keep_distance(double before) {
        if (!at_top_) y_ -= std::max(0.0, before - after_);
        after_ = 0;
    }

    std::vector<Line> lines_of(const Paragraph& paragraph) const {
        const Style& style = paragraph.style;
        const double blank = canvas_.width_of(" ", style.ink);
        std::vector<Line> lines(1);
        lines[0].width = style.indent;
        for (const Word& word : words_of(paragraph.markup, style.ink.face)) {
            double width = 0;
            for (const Run& run : word)
                width += canvas_.width_of(run.text, {run.face, style.ink.size});
            const bool first = lines.back().runs.empty();
            if (!first && lines.back().width + blank + width > text_width()) {
                lines.emplace_back();
                lines.back().width = style.indent;
            } else if (!first) {
                lines.back().runs.push_back({" ", style.ink.face});
                lines.back().width += blank;
            }
            lines.back().runs.insert(lines.back().runs.end(), word.begin(), word.end());
            lines.back().width += width;
        }
        return lines;
    }

    void set(const Paragraph& paragraph) {
        const Style& style = paragraph.style;
        if (canvas_.page() == 0) begin_page();
        keep_distance(style.before);
        if (style.company) need(style.leading + style.after + style.company);
        bool first = true;
        for (const Line& line : lines_of(paragraph)) {
            need(style.leading);
            const double base = y_ - (style.leading + style.ink.size) / 2 + 0.2 * style.ink.size;
            double x = text_left();
            if (first && !paragraph.bullet.empty())
                canvas_.text(x + style.bullet_indent, base, paragraph.bullet, style.ink);
            x += style.centred ? (text_width() - line.width) / 2 : style.indent;
            for (const Run& run : line.runs) {
                const Ink ink{run.face, style.ink.size, style.ink.colour};
                canvas_.text(x, base, run.text, ink);
                x += canvas_.width_of(run.text, ink);
            }
            advance(style.leading);
            first = false;
        }
        y_ -= after_ = style.after;
    }

    void set(const Space& space) {
        if (canvas_.page() == 0) begin_page();
        advance(space.height);
    }

    void set(const Picture& picture) {
        need(picture.height);
        canvas_.picture(picture.file, (A4_WIDTH - picture.width) / 2, y_ - picture.height,
                        picture.width, picture.height, picture.part);
        advance(picture.height);
    }

    void set(const Table& table) {
        double width = 0;
        for (const double column : table.columns) width += column;
        for (size_t row = 0; row < table.rows.size(); row++) {
            need(ROW);
            const bool head = table.has_head && row == 0;
            const bool striped = (row - table.has_head) % 2 == 1;
            double x = (A4_WIDTH - width) / 2;
            canvas_.box(x, y_ - ROW, width, ROW,
                        head      ? table.head_colour
                        : striped ? STRIPE
                                  : WHITE);
            if (table.has_rules) canvas_.line(x, x + width, y_ - ROW + 0.2, 0.4, RULE);
            for (size_t i = 0; i < table.columns.size(); i++) {
                Ink ink = table.inks[std::min(i, table.inks.size() - 1)];
                if (head) ink = {Face::helvetica_bold, ink.size, WHITE};
                const std::string& text = table.rows[row][i];
                const double room = table.columns[i] - 2 * PADDING;
                ink.size *= room / std::max(room, canvas_.width_of(text, ink));
                canvas_.text(x + PADDING, y_ - 5 - 6 - 0.3 * ink.size, text, ink);
                x += table.columns[i];
            }
            advance(ROW);
        }
    }

    void set(const Together& group) {
        const double height = height_of(group);
        if (height <= top() - bottom()) need(height);
        set(group.blocks);
    }

    void set(const PageBreak&) { begin_page(); }
    void set(const Mark& mark) { *mark.page = std::max(1, canvas_.page()); }

    double height_of(const Together& group) const {
        double height = 0, after = 0;
        for (const Block& block : group.blocks) {
            if (const auto paragraph = std::get_if<Paragraph>(&block)) {
                height += std::max(0.0, paragraph->style.before - after) +
                          double(lines_of(*paragraph).size()) * paragraph->style.leading;
                height += after = paragraph->style.after;
                continue;
            }
            after = 0;
            if (const auto space = std::get_if<Space>(&block)) height += space->height;
            if (const auto picture = std::get_if<Picture>(&block)) height += picture->height;
            if (const auto table = std::get_if<Table>(&block))
                height += double(table->rows.size()) * ROW;
        }
        return height;
    }

    Canvas& canvas_;
    const Margins margins_;
    const std::function<void(Canvas&)>& on_page_;
    double y_ = 0;
    double after_ = 0;  // the distance that the last paragraph keeps by itself
    bool at_top_ = true;
};

}  // namespace

void set_document(Canvas& canvas, const Margins& margins, const std::vector<Block>& story,
                  const std::function<void(Canvas&)>& on_page) {
    Flow flow(canvas, margins, on_page);
    flow.set(story);
    flow.end();
}

}  // namespace zarn::reports
