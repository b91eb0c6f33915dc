// Pages of a PDF document to draw on. Lengths are points, y counts from the lower edge of the page.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

namespace zarn::reports {

constexpr double MM = 72 / 25.4;
constexpr double A4_WIDTH = 210 * MM, A4_HEIGHT = 297 * MM;

// Helvetica is in every reader. It knows the letters of Western Europe; others lose their accents.
enum class Face { helvetica, helvetica_bold, courier, own, own_bold };

struct Ink {
    Face face = Face::helvetica;
    double size = 10;
    uint32_t colour = 0;  // 0xRRGGBB
};

// A part of a picture, between two shares of its height: 0 is its upper edge, 1 the lower one.
struct Strip {
    double from = 0, to = 1;
};

class Canvas {
  public:
    explicit Canvas(const std::string& title);
    ~Canvas();

    // Faces of the program's own, embedded with the letters that are used. False where one can't be
    // read: Face::own is Helvetica then.
    bool load_faces(const std::string& regular_file, const std::string& bold_file);

    void new_page();
    int page() const;  // the number of the current one; 0 before the first

    double width_of(std::string_view text, const Ink& ink) const;
    void text(double x, double y, std::string_view text, const Ink& ink);  // y is the base line
    void box(double x, double y, double width, double height, uint32_t colour);
    void line(double x1, double x2, double y, double thickness, uint32_t colour);

    struct Size {
        double width, height;  // pixels
    };
    // PNG files, each stored once however often it is shown. ValueError for a damaged one.
    Size picture_size(const std::string& file);
    void picture(const std::string& file, double x, double y, double width, double height,
                 Strip part = {});

    std::string bytes();  // the whole document; the canvas is done with

  private:
    struct Impl;
    std::unique_ptr<Impl> impl_;
};

}  // namespace zarn::reports
