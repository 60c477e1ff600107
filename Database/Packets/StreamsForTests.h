// Streams over strings, for the tests and fuzz targets of the protocol.
#pragma once

#include <algorithm>
#include <cctype>
#include <cstdint>
#include <string>
#include <string_view>

#include "Primitives/Common/Streams.h"

namespace NmDatabase {

class CmStringInput : public NmCommon::ImInputStream {
public:
    // The bytes are borrowed. No Read returns more than `pieceSize` of them.
    explicit CmStringInput(std::string_view bytes, std::size_t pieceSize = SIZE_MAX)
        : rest(bytes), mPieceSize(pieceSize) {}

    std::size_t Read(void* buffer, std::size_t count, std::uint32_t = OwnMode) override {
        count = rest.copy(static_cast<char*>(buffer), std::min(count, mPieceSize));
        rest.remove_prefix(count);
        return count;
    }

    std::string_view rest;

private:
    std::size_t mPieceSize;
};

class CmStringOutput : public NmCommon::ImOutputStream {
public:
    std::size_t Write(const void* data, std::size_t count, std::uint32_t = OwnMode) override {
        bytes.append(static_cast<const char*>(data), count);
        return count;
    }
    void Flush() override {}

    std::string bytes;
};

// Converts pairs of hexadecimal digits to bytes, and copies what is between single quotes. Whitespace is skipped.
inline std::string FromHex(std::string_view text) {
    std::string bytes;
    for (std::size_t i = 0; i < text.size(); ++i) {
        if (text[i] == '\'') {
            while (text.at(++i) != '\'') bytes += text[i];
        } else if (!std::isspace(static_cast<unsigned char>(text[i]))) {
            bytes += static_cast<char>(std::stoi(std::string(text.substr(i++, 2)), nullptr, 16));
        }
    }
    return bytes;
}

}  // namespace NmDatabase
