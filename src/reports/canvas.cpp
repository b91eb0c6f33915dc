#include "reports/canvas.h"

#include <hpdf.h>
#include <png.h>

#include <map>
#include <stdexcept>
#include <vector>

#include "platform/files.h"
#include "platform/text.h"

namespace zarn::reports {
namespace {

// What the standard faces call these characters; all others below U+0100 keep their number.
constexpr uint32_t WINDOWS_1252[32] = {
    0x20AC, 0,      0x201A, 0x0192, 0x201E, 0x2026, 0x2020, 0x2021, 0x02C6, 0x2030, 0x0160,
    0x2039, 0x0152, 0,      0x017D, 0,      0,      0x2018, 0x2019, 0x201C, 0x201D, 0x2022,
    0x2013, 0x2014, 0x02DC, 0x2122, 0x0161, 0x203A, 0x0153, 0,      0x017E, 0x0178};

std::string western(std::string_view text) {
    std::string bytes;
    for (size_t at = 0; at < text.size();) {
        const size_t start = at;
        const uint32_t character = decode_utf8(text, at);
        if (character < 0x80 || (character >= 0xA0 && character < 0x100)) {
            bytes += char(character);
            continue;
        }
        char byte = 0;
        for (int i = 0; i < 32; i++)
            if (WINDOWS_1252[i] == character) byte = char(0x80 + i);
        if (!byte) {
            const std::string plain = nfkd(text.substr(start, at - start));  // "ș" begins with "s"
            byte = plain[0] & 0x80 ? '?' : plain[0];
        }
        bytes += byte;
    }
    return bytes;
}

// The PDF library's own reader ends the program on a damaged file.
void check_picture(const std::string& content, const std::string& file) {
    png_image image{};
    image.version = PNG_IMAGE_VERSION;
    bool good = png_image_begin_read_from_memory(&image, content.data(), content.size());
    if (good) {
        image.format = PNG_FORMAT_RGB;
        std::vector<png_byte> pixels(PNG_IMAGE_SIZE(image));
        const png_color white{255, 255, 255};
        good = png_image_finish_read(&image, &white, pixels.data(), 0, nullptr);
    }
    const std::string reason = image.message;
    png_image_free(&image);
    if (!good) throw ValueError(format("%s can't be shown: %s", base_name(file), reason));
}

void set_colour(HPDF_Page page, decltype(HPDF_Page_SetRGBFill) of, uint32_t colour) {
    const auto part = [&](int shift) { return float((colour >> shift) & 255) / 255; };
    of(page, part(16), part(8), part(0));
}

}  // namespace

struct Canvas::Impl {
    HPDF_Doc document = HPDF_New(nullptr, nullptr);
    HPDF_Page page = nullptr;
    int pages = 0;
    std::string regular, bold;  // the own faces, as the document calls them
    std::map<std::string, HPDF_Image> pictures;

    ~Impl() { HPDF_Free(document); }

    // The library remembers its first error and does nothing more.
    void check() const {
        if (const HPDF_STATUS error = HPDF_GetError(document))
            throw std::runtime_error(format("the document can't be written: error 0x%x", error));
    }

    bool is_own(Face face) const {
        return !regular.empty() && (face == Face::own || face == Face::own_bold);
    }
    HPDF_Font font(Face face) const {
        if (is_own(face))
            return HPDF_GetFont(document, (face == Face::own ? regular : bold).c_str(), "UTF-8");
        const char* name = face == Face::courier                          ? "Courier"
                           : face == Face::helvetica || face == Face::own ? "Helvetica"
                                                                          : "Helvetica-Bold";
        return HPDF_GetFont(document, name, "WinAnsiEncoding");
    }
    std::string coded(std::string_view text, Face face) const {
        return is_own(face) ? valid_utf8(text) : western(text);
    }

    HPDF_Image load(const std::string& file) {
        HPDF_Image& picture = pictures[file];
        if (picture) return picture;
        const std::string content = read_file(file);
        check_picture(content, file);
        picture =
            HPDF_LoadPngImageFromMem(document, reinterpret_cast<const HPDF_BYTE*>(content.data()),
                                     HPDF_UINT(content.size()));
        check();
        return picture;
    }
};

Canvas::Canvas(const std::string& title) : impl_(new Impl) {
    if (!impl_->document) throw std::bad_alloc();
    HPDF_UseUTFEncodings(impl_->document);
    HPDF_SetCurrentEncoder(impl_->document, "UTF-8");  // of the title
    HPDF_SetCompressionMode(impl_->document, HPDF_COMP_ALL);
    HPDF_SetInfoAttr(impl_->document, HPDF_INFO_TITLE, title.c_str());
    impl_->check();
}
Canvas::~Canvas() = default;

bool Canvas::load_faces(const std::string& regular_file, const std::string& bold_file) {
    const char* regular = HPDF_LoadTTFontFromFile(impl_->document, regular_file.c_str(), HPDF_TRUE);
    const char* bold =
        regular ? HPDF_LoadTTFontFromFile(impl_->document, bold_file.c_str(), HPDF_TRUE) : nullptr;
    HPDF_ResetError(impl_->document);
    if (bold) impl_->regular = regular, impl_->bold = bold;
    return bold;
}

void Canvas::new_page() {
    impl_->page = HPDF_AddPage(impl_->document);
    impl_->check();
    HPDF_Page_SetSize(impl_->page, HPDF_PAGE_SIZE_A4, HPDF_PAGE_PORTRAIT);
    impl_->pages++;
}

int Canvas::page() const {
    return impl_->pages;
}

double Canvas::width_of(std::string_view text, const Ink& ink) const {
    const std::string bytes = impl_->coded(text, ink.face);
    const HPDF_TextWidth width =
        HPDF_Font_TextWidth(impl_->font(ink.face), reinterpret_cast<const HPDF_BYTE*>(bytes.data()),
                            HPDF_UINT(bytes.size()));
    return double(width.width) * ink.size / 1000;
}

void Canvas::text(double x, double y, std::string_view text, const Ink& ink) {
    HPDF_Page page = impl_->page;
    set_colour(page, HPDF_Page_SetRGBFill, ink.colour);
    HPDF_Page_BeginText(page);
    HPDF_Page_SetFontAndSize(page, impl_->font(ink.face), float(ink.size));
    HPDF_Page_TextOut(page, float(x), float(y), impl_->coded(text, ink.face).c_str());
    HPDF_Page_EndText(page);
}

void Canvas::box(double x, double y, double width, double height, uint32_t colour) {
    set_colour(impl_->page, HPDF_Page_SetRGBFill, colour);
    HPDF_Page_Rectangle(impl_->page, float(x), float(y), float(width), float(height));
    HPDF_Page_Fill(impl_->page);
}

void Canvas::line(double x1, double x2, double y, double thickness, uint32_t colour) {
    set_colour(impl_->page, HPDF_Page_SetRGBStroke, colour);
    HPDF_Page_SetLineWidth(impl_->page, float(thickness));
    HPDF_Page_MoveTo(impl_->page, float(x1), float(y));
    HPDF_Page_LineTo(impl_->page, float(x2), float(y));
    HPDF_Page_Stroke(impl_->page);
}

Canvas::Size Canvas::picture_size(const std::string& file) {
    HPDF_Image picture = impl_->load(file);
    return {double(HPDF_Image_GetWidth(picture)), double(HPDF_Image_GetHeight(picture))};
}

// A strip is the whole picture behind a window: so the document holds it once.
void Canvas::picture(const std::string& file, double x, double y, double width, double height,
                     Strip part) {
    HPDF_Image picture = impl_->load(file);
    const double whole = height / (part.to - part.from);
    HPDF_Page_GSave(impl_->page);
    HPDF_Page_Rectangle(impl_->page, float(x), float(y), float(width), float(height));
    HPDF_Page_Clip(impl_->page);
    HPDF_Page_EndPath(impl_->page);
    HPDF_Page_DrawImage(impl_->page, picture, float(x), float(y - whole * (1 - part.to)),
                        float(width), float(whole));
    HPDF_Page_GRestore(impl_->page);
}

std::string Canvas::bytes() {
    HPDF_SaveToStream(impl_->document);
    impl_->check();
    std::string all(HPDF_GetStreamSize(impl_->document), '\0');
    HPDF_UINT32 size = HPDF_UINT32(all.size());
    HPDF_ReadFromStream(impl_->document, reinterpret_cast<HPDF_BYTE*>(all.data()), &size);
    all.resize(size);
    return all;
}

}  // namespace zarn::reports
