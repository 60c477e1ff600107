// Finds the NAL units of an H.264 Annex B byte stream. Stateless; nothing is copied.
#pragma once

#include <cstdint>

namespace NmMediaProcessing {

// The range includes the unit's start code, as the parser expects.
struct SmNALUnitPosition {
    bool complete = false;  // Another start code follows, so the unit's end is certain.
    std::uint64_t offset = 0;
    std::uint64_t size = 0;  // Zero if the buffer holds no start code.
};

class ImVideoUnitStreamSplitter {
public:
    virtual ~ImVideoUnitStreamSplitter() = default;

    // Finds the first unit of the buffer. An empty buffer throws CmIntegrityError with code 3.
    virtual bool FindNALUnit(const std::uint8_t* data, std::uint64_t size, SmNALUnitPosition& position) = 0;
    virtual void Reset() = 0;
};

class CmVideoUnitStreamSplitterH264 final : public ImVideoUnitStreamSplitter {
public:
    bool FindNALUnit(const std::uint8_t* data, std::uint64_t size, SmNALUnitPosition& position) override;
    void Reset() override {}
};

}  // namespace NmMediaProcessing
