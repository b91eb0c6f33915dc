// Short lists of texts that are part of the program, looked up without a container.
#pragma once

#include <string_view>
#include <utility>

namespace zarn {

// A fixed list of texts: VIDEO_EXTS.contains(extension).
template <size_t N>
struct TextSet {
    std::string_view items[N];
    constexpr const std::string_view* begin() const { return items; }
    constexpr const std::string_view* end() const { return items + N; }
    constexpr size_t size() const { return N; }
    constexpr bool contains(std::string_view text) const {
        for (auto item : items)
            if (item == text) return true;
        return false;
    }
};
template <class... Texts>
TextSet(const Texts&...) -> TextSet<sizeof...(Texts)>;

template <size_t A, size_t B>
constexpr TextSet<A + B> operator+(const TextSet<A>& first, const TextSet<B>& second) {
    TextSet<A + B> both{};
    for (size_t i = 0; i < A + B; i++) both.items[i] = i < A ? first.items[i] : second.items[i - A];
    return both;
}

// Fixed pairs, in order: URL_EXT.get("image/png") is ".png", and "" for an unknown name.
template <size_t N>
struct TextMap {
    std::pair<std::string_view, std::string_view> items[N];
    constexpr auto begin() const { return items; }
    constexpr auto end() const { return items + N; }
    constexpr std::string_view get(std::string_view name) const {
        for (auto& [key, value] : items)
            if (key == name) return value;
        return "";
    }
};

}  // namespace zarn
