#include "reports/help_book.h"

#include <algorithm>
#include <cmath>

#include "core/constants.h"
#include "core/embedded.h"
#include "platform/files.h"
#include "platform/json.h"
#include "platform/text.h"
#include "reports/document.h"
#include "reports/report_pdf.h"

namespace zarn::reports {
namespace {

constexpr uint32_t GREEN = 0x43B02A, NAVY = 0x1F2937, GREY = 0x6B7280, TEXT = 0x374151;
constexpr const char* MAKER = "zarnstorage.example";

const Style TITLE{{Face::own_bold, 22, NAVY}, 22, true, 0, 4};
const Style VERSION{{Face::own, 11, GREEN}, 12, true, 0, 2};
const Style NOTE{{Face::own, 9.5, GREY}, 13, true};
const Style LANGUAGE{{Face::own_bold, 16, GREEN}, 22, false, 2, 9};
const Style HEADING{{Face::own_bold, 13.5, NAVY}, 18, false, 13, 5};
const Style BODY{{Face::own, 10.5, TEXT}, 15, false, 0, 5};
const Style REASON{{Face::own, 10.5, TEXT}, 15, false, 0, 3, 15, 2};

constexpr double SIDE = 16 * MM;
constexpr double WIDTH = A4_WIDTH - 2 * SIDE;   // pictures reach from margin to margin
constexpr double MAX_HEIGHT = 0.7 * A4_HEIGHT;  // of a picture in one piece

std::string asset(const std::string& name) {
    return join_path(INSTALL_DIR, "static/" + name);
}

// A picture of a page. Tall ones are cut into strips, between which the document may break.
std::vector<Block> shot(Canvas& canvas, const std::string& name) {
    const std::string file = asset("help/" + name + ".png");
    if (name.empty() || !exists(file)) return {};
    const auto size = canvas.picture_size(file);
    const double aspect = size.height / size.width;
    if (aspect <= 1.3) {
        const double height = std::min(WIDTH * aspect, MAX_HEIGHT);
        return {Picture{file, height / aspect, height}};
    }
    const int strips = std::clamp(int(std::ceil(aspect / 1.1)), 2, 6);
    const double rows = std::floor(size.height / strips);
    std::vector<Block> pictures;
    for (int i = 0; i < strips; i++) {
        const double from = i * rows, to = i == strips - 1 ? size.height : from + rows;
        pictures.push_back(Picture{
            file, WIDTH, WIDTH * (to - from) / size.width, {from / size.height, to / size.height}});
    }
    return pictures;
}

std::string with_ports(const std::string& text) {
    return fill(text, {{"ftp_port", format("%d", FTP_PORT)},
                       {"pasv_min", format("%d", FTP_PASV_MIN)},
                       {"pasv_max", format("%d", FTP_PASV_MAX)}});
}

// One language's part of the book.
void add_guide(Canvas& canvas, const json& guide, std::vector<Block>& story) {
    story.push_back(Paragraph{text_of(guide.at("language")), LANGUAGE});
    story.push_back(Paragraph{text_of(guide.at("intro")), BODY});
    story.push_back(Paragraph{text_of(guide.at("why")), HEADING});
    for (const json& reason : guide.at("reasons").as_array())
        story.push_back(Paragraph{text_of(reason), REASON, "•"});

    for (const json& section : guide.at("sections").as_array()) {
        Together block{{Paragraph{text_of(section.at("heading")), HEADING}}};
        for (const json& text : section.at("text").as_array())
            block.blocks.push_back(Paragraph{with_ports(text_of(text)), BODY});
        const auto pictures = shot(canvas, text_of(member(section, "picture")));
        if (!pictures.empty()) {
            block.blocks.push_back(Space{5});
            block.blocks.push_back(pictures[0]);
        }
        story.push_back(std::move(block));
        for (size_t i = 1; i < pictures.size(); i++) {
            story.push_back(Space{4});
            story.push_back(pictures[i]);
        }
    }
}

void draw_footer(Canvas& canvas) {
    const Ink ink{Face::helvetica, 8, GREY};
    const double y = 9 * MM;
    const std::string number = format("%d", canvas.page());
    canvas.text(SIDE, y, TAGLINE, ink);
    canvas.text(A4_WIDTH - SIDE - canvas.width_of(MAKER, ink), y, MAKER, ink);
    canvas.text((A4_WIDTH - canvas.width_of(number, ink)) / 2, y, number, ink);
}

// Sets the book, and tells on which page the Romanian part begins.
std::string set_book(const std::string& romanian_page, int& found_page) {
    Canvas canvas("ZarnStorage Help — English & Română");
    canvas.load_faces(asset("fonts/Poppins-Regular.ttf"), asset("fonts/Poppins-SemiBold.ttf"));
    const json texts = parse_json(embedded("reports/help_book.json"));

    std::vector<Block> story;
    if (const std::string banner = asset("report-banner.png"); exists(banner)) {
        const auto size = canvas.picture_size(banner);
        story.push_back(Picture{banner, WIDTH, WIDTH * size.height / size.width});
        story.push_back(Space{10});
    }
    story.push_back(Paragraph{"Help &amp; User Guide", TITLE});
    story.push_back(Paragraph{format("Version %s", APP_VERSION), VERSION});
    story.push_back(Space{6});
    story.push_back(Paragraph{format("This guide is written in both languages — English (from page "
                                     "1) · Română (de la pagina %s).",
                                     romanian_page),
                              NOTE});
    story.push_back(Space{20});
    add_guide(canvas, texts.at("en"), story);
    story.push_back(PageBreak{});
    story.push_back(Mark{&found_page});
    add_guide(canvas, texts.at("ro"), story);

    set_document(canvas, {SIDE, 13 * MM, 17 * MM}, story, draw_footer);
    return canvas.bytes();
}

}  // namespace

std::string build_help_pdf() {
    int romanian_page = 0, same = 0;
    set_book("?", romanian_page);
    return set_book(format("%d", romanian_page), same);
}

}  // namespace zarn::reports
