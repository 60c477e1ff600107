// Writes and reads the lines of the text form (doc/h264-text-form.md). Both classes have the same operations, so that
// one list of fields serves both directions. Numbers look the same whatever locale the host has set. Internal to this
// module.
#pragma once

#include <charconv>
#include <cstdint>
#include <istream>
#include <ostream>
#include <string>
#include <type_traits>
#include <vector>

#include "MediaProcessing/VideoCodecCommon/VideoParserError.h"

namespace NmMediaProcessing {

class CmTextWriter {
public:
    explicit CmTextWriter(std::ostream& text) : mText(text) {}

    void Heading(const char* heading) { mText << heading << '\n'; }
    // The unary plus prints bytes and flags as numbers.
    void Value(const char* label, auto value) { mText << label << ' ' << std::to_string(+value) << '\n'; }
    void Element(const char* label, std::size_t index, auto value) {
        mText << label << ' ' << std::to_string(index) << ' ' << std::to_string(+value) << '\n';
    }
    void Array(const char* label, const auto& values) {
        for (std::size_t i = 0; i < values.size(); ++i) Element(label, i, values[i]);
    }
    void List(const char* label, const auto& values, std::uint64_t) { Array(label, values); }
    void Resize(const auto&, std::uint64_t) {}

private:
    std::ostream& mText;
};

// Labels, headings and indices are read and discarded.
class CmTextReader {
public:
    explicit CmTextReader(std::istream& text) : mText(text) {}

    void Heading(const char*) { Read<std::string>(); }
    template <class T>
    void Value(const char*, T& value) {
        Read<std::string>();
        value = Read<T>();
    }
    template <class T>
    void Element(const char*, std::size_t, T& value) {
        Read<std::string>();
        Read<std::uint64_t>();
        value = Read<T>();
    }
    void Array(const char* label, auto& values) {
        for (auto& value : values) Element(label, 0, value);
    }
    // The list grows as it is read, so a false count cannot allocate more than the text holds.
    template <class T>
    void List(const char* label, std::vector<T>& values, std::uint64_t count) {
        values.clear();
        while (values.size() < count) {
            T value;
            Element(label, values.size(), value);
            values.push_back(value);
        }
    }
    void Resize(auto& values, std::uint64_t count) { values.assign(count, {}); }

    // Returns true if `heading` is the next word, without consuming it.
    bool IsAt(const char* heading) {
        const std::istream::pos_type position = mText.tellg();
        std::string word;
        mText >> word;
        mText.clear();
        mText.seekg(position);
        return word == heading;
    }

private:
    template <class T>
    T Read() {
        std::string word;
        if (mText >> word) {
            if constexpr (std::is_same_v<T, std::string>) {
                return word;
            } else {
                std::conditional_t<std::is_same_v<T, bool>, unsigned, T> value{};
                if (std::from_chars(word.data(), word.data() + word.size(), value).ec == std::errc())
                    return static_cast<T>(value);
            }
        }
        NM_THROW(CmVideoParserError, "The text of a unit is cut short or damaged",
                 CmVideoParserErrorCode::UnitTooShort);
    }

    std::istream& mText;
};

}  // namespace NmMediaProcessing
