// The order of table and column names: byte by byte, ignoring the case of ASCII letters only.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <map>
#include <set>
#include <string>
#include <string_view>

namespace NmDatabase {

struct CmNameLess {
    using is_transparent = void;

    bool operator()(std::string_view a, std::string_view b) const {
        // The archives of a camera have a long beginning in common.
        constexpr std::size_t step = 8;
        while (a.size() >= step && b.size() >= step && std::memcmp(a.data(), b.data(), step) == 0) {
            a.remove_prefix(step);
            b.remove_prefix(step);
        }
        const auto [x, y] = std::mismatch(a.begin(), a.end(), b.begin(), b.end(), [](char left, char right) {
            return left == right || Fold(left) == Fold(right);
        });
        return y != b.end() && (x == a.end() || Fold(*x) < Fold(*y));
    }

private:
    static unsigned char Fold(char c) { return static_cast<unsigned char>(c >= 'A' && c <= 'Z' ? c - 'A' + 'a' : c); }
};

template <class T>
using CmNameMap = std::map<std::string, T, CmNameLess>;
using CmNameSet = std::set<std::string, CmNameLess>;

}  // namespace NmDatabase
