// The line icons of navigation and buttons, 24 by 24, in the colour of the text around them.
#include "web/icons.h"

#include <utility>

namespace zarn::web {
namespace {

std::string svg(std::string_view drawing) {
    return "<svg viewBox=\"0 0 24 24\" width=\"19\" height=\"19\" fill=\"none\" "
           "stroke=\"currentColor\""
           " stroke-width=\"1.9\" stroke-linecap=\"round\" stroke-linejoin=\"round\""
           " style=\"flex:none\">" +
           std::string(drawing) + "</svg>";
}

constexpr std::pair<std::string_view, std::string_view> NAV_ICONS[] = {
    {"home", R"(<path d="M3 9l9-7 9 7v11a2 2 0 0 1-2 2H5a2 2 0 0 1-2-2z" />)"
             R"(<path d="M9 22V12h6v10" />)"},
    {"folder",
     R"(<path d="M22 19a2 2 0 0 1-2 2H4a2 2 0 0 1-2-2V5a2 2 0 0 1 2-2h5l2 3h9a2 2 0 0 1 2 2z" />)"},
    {"users", R"(<path d="M17 21v-2a4 4 0 0 0-4-4H5a4 4 0 0 0-4 4v2" />)"
              R"(<circle cx="9" cy="7" r="4" />)"
              R"(<path d="M23 21v-2a4 4 0 0 0-3-3.87" />)"
              R"(<path d="M16 3.13a4 4 0 0 1 0 7.75" />)"},
    {"settings",
     R"(<circle cx="12" cy="12" r="3" />)"
     R"(<path d="M19.4 15a1.65 1.65 0 0 0 .33 1.82l.06.06a2 2 0 1 1-2.83 2.83l-.06-.06a1.65 )"
     R"(1.65 0 0 0-1.82-.33 1.65 1.65 0 0 0-1 1.51V21a2 2 0 0 1-4 0v-.09A1.65 1.65 0 0 0 9 )"
     R"(19.4a1.65 1.65 0 0 0-1.82.33l-.06.06a2 2 0 1 1-2.83-2.83l.06-.06a1.65 1.65 0 0 0 )"
     R"(.33-1.82 1.65 1.65 0 0 0-1.51-1H3a2 2 0 0 1 0-4h.09A1.65 1.65 0 0 0 4.6 9a1.65 1.65 0 0 )"
     R"(0-.33-1.82l-.06-.06a2 2 0 1 1 2.83-2.83l.06.06a1.65 1.65 0 0 0 1.82.33H9a1.65 1.65 0 0 )"
     R"(0 1-1.51V3a2 2 0 0 1 4 0v.09a1.65 1.65 0 0 0 1 1.51 1.65 1.65 0 0 0 1.82-.33l.06-.06a2 )"
     R"(2 0 1 1 2.83 2.83l-.06.06a1.65 1.65 0 0 0-.33 1.82V9a1.65 1.65 0 0 0 1.51 1H21a2 2 0 0 )"
     R"(1 0 4h-.09a1.65 1.65 0 0 0-1.51 1z" />)"},
    {"help", R"(<circle cx="12" cy="12" r="10" />)"
             R"(<path d="M9.09 9a3 3 0 0 1 5.83 1c0 2-3 3-3 3" />)"
             R"(<path d="M12 17h.01" />)"},
    {"logout", R"(<path d="M9 21H5a2 2 0 0 1-2-2V5a2 2 0 0 1 2-2h4" />)"
               R"(<path d="M16 17l5-5-5-5" />)"
               R"(<path d="M21 12H9" />)"},
    {"chart", R"(<path d="M18 20V10" />)"
              R"(<path d="M12 20V4" />)"
              R"(<path d="M6 20v-6" />)"},
    {"tv", R"(<rect x="2" y="7" width="20" height="15" rx="2" />)"
           R"(<path d="m17 2-5 5-5-5" />)"},
    {"logs", R"(<path d="M14 2H6a2 2 0 0 0-2 2v16a2 2 0 0 0 2 2h12a2 2 0 0 0 2-2V8z" />)"
             R"(<path d="M14 2v6h6" />)"
             R"(<path d="M8 13h8" />)"
             R"(<path d="M8 17h8" />)"
             R"(<path d="M8 9h2" />)"},
    {"cpu", R"(<rect x="4" y="4" width="16" height="16" rx="2" />)"
            R"(<rect x="9" y="9" width="6" height="6" />)"
            R"(<path d="M9 1v3M15 1v3M9 20v3M15 20v3M20 9h3M20 14h3M1 9h3M1 14h3" />)"},
    {"server", R"(<rect x="2" y="3" width="20" height="8" rx="2" />)"
               R"(<rect x="2" y="13" width="20" height="8" rx="2" />)"
               R"(<path d="M6 7h.01M6 17h.01" />)"},
    {"activity", R"(<path d="M22 12h-4l-3 9L9 3l-3 9H2" />)"},
    {"link", R"(<path d="M10 13a5 5 0 0 0 7.54.54l3-3a5 5 0 0 0-7.07-7.07l-1.72 1.71" />)"
             R"(<path d="M14 11a5 5 0 0 0-7.54-.54l-3 3a5 5 0 0 0 7.07 7.07l1.71-1.71" />)"},
    {"harddrive",
     R"(<line x1="22" y1="12" x2="2" y2="12" />)"
     R"(<path d="M5.45 5.11 2 12v6a2 2 0 0 0 2 2h16a2 2 0 0 0 2-2v-6l-3.45-6.89A2 2 0 0 0 16.76 )"
     R"(4H7.24a2 2 0 0 0-1.79 1.11z" />)"
     R"(<path d="M6 16h.01M10 16h.01" />)"},
    {"lock", R"(<rect x="3" y="11" width="18" height="11" rx="2" />)"
             R"(<path d="M7 11V7a5 5 0 0 1 10 0v4" />)"},
    {"key", R"(<circle cx="8" cy="15" r="5" />)"
            R"(<path d="M11.5 11.5 21 2" />)"
            R"(<path d="m16 7 3 3" />)"
            R"(<path d="m18.5 4.5 3 3" />)"},
    {"mail", R"(<rect x="2" y="4" width="20" height="16" rx="2" />)"
             R"(<path d="m22 6-10 7L2 6" />)"},
    {"clock", R"(<circle cx="12" cy="12" r="10" />)"
              R"(<path d="M12 6v6l4 2" />)"},
    {"globe",
     R"(<circle cx="12" cy="12" r="10" />)"
     R"(<path d="M2 12h20" />)"
     R"(<path d="M12 2a15.3 15.3 0 0 1 4 10 15.3 15.3 0 0 1-4 10 15.3 15.3 0 0 1-4-10 15.3 15.3 )"
     R"(0 0 1 4-10z" />)"},
    {"shield", R"(<path d="M12 22s8-4 8-10V5l-8-3-8 3v7c0 6 8 10 8 10z" />)"},
    {"upload", R"(<path d="M21 15v4a2 2 0 0 1-2 2H5a2 2 0 0 1-2-2v-4" />)"
               R"(<path d="M17 8l-5-5-5 5" />)"
               R"(<path d="M12 3v12" />)"},
    {"download", R"(<path d="M21 15v4a2 2 0 0 1-2 2H5a2 2 0 0 1-2-2v-4" />)"
                 R"(<path d="M7 10l5 5 5-5" />)"
                 R"(<path d="M12 15V3" />)"},
    {"play", R"(<polygon points="5 3 19 12 5 21 5 3" />)"},
    {"pause", R"(<rect x="6" y="4" width="4" height="16" rx="1" />)"
              R"(<rect x="14" y="4" width="4" height="16" rx="1" />)"},
    {"plus", R"(<line x1="12" y1="5" x2="12" y2="19" />)"
             R"(<line x1="5" y1="12" x2="19" y2="12" />)"},
    {"phone", R"(<rect x="5" y="2" width="14" height="20" rx="2" />)"
              R"(<path d="M12 18h.01" />)"},
    {"database", R"(<ellipse cx="12" cy="5" rx="9" ry="3" />)"
                 R"(<path d="M21 12c0 1.66-4 3-9 3s-9-1.34-9-3" />)"
                 R"(<path d="M3 5v14c0 1.66 4 3 9 3s9-1.34 9-3V5" />)"},
    {"terminal", R"(<polyline points="4 17 10 11 4 5" />)"
                 R"(<line x1="12" y1="19" x2="20" y2="19" />)"},
    {"plug", R"(<path d="M12 22v-5" />)"
             R"(<path d="M9 8V2M15 8V2" />)"
             R"(<path d="M18 8v3a6 6 0 0 1-12 0V8z" />)"},
    {"refresh",
     R"(<polyline points="23 4 23 10 17 10" />)"
     R"(<polyline points="1 20 1 14 7 14" />)"
     R"(<path d="M3.51 9a9 9 0 0 1 14.85-3.36L23 10M1 14l4.64 4.36A9 9 0 0 0 20.49 15" />)"},
    {"trash", R"(<path d="M3 6h18M8 6V4a2 2 0 0 1 2-2h4a2 2 0 0 1 2 2v2" />)"
              R"(<path d="M19 6v14a2 2 0 0 1-2 2H7a2 2 0 0 1-2-2V6M10 11v6M14 11v6" />)"},
    {"volume", R"(<path d="M11 5 6 9H2v6h4l5 4z" />)"
               R"(<path d="M15.5 8.5a5 5 0 0 1 0 7M19 5a10 10 0 0 1 0 14" />)"},
    {"mute", R"(<path d="M11 5 6 9H2v6h4l5 4z" />)"
             R"(<path d="m22 9-6 6M16 9l6 6" />)"},
    {"search", R"(<circle cx="11" cy="11" r="8" />)"
               R"(<path d="m21 21-4.35-4.35" />)"},
};

}  // namespace

std::string icon(std::string_view name) {
    for (const auto& [known, drawing] : NAV_ICONS)
        if (known == name) return svg(drawing);
    return "";
}

}  // namespace zarn::web
