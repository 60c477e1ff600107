// Streams over strings, for the tests and fuzz targets of the protocol.
#pragma once

#include <algorithm>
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

}  // namespace NmDatabase
