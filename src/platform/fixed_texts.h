// Short lists of texts that are part of the program, looked up without a container.
#pragma once

#include <string_view>

namespace zarn {

// A fixed list of texts: VIDEO_EXTS.contains(extension).
template <size_t N>
struct TextSet {
    std::string_view items[N];
    constexpr const std::string_view* begin() const { return items; }
    constexpr const std::string_view* end() const { return items + N; }
    constexpr bool contains(std::string_view text) const {
        for (auto item : items)
            if (item == text) return true;
        return false;
    }
};
template <class... Texts>
TextSet(const Texts&...) -> TextSet<sizeof...(Texts)>;

}  // namespace zarn
