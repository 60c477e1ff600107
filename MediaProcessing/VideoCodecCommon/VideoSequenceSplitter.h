// Cuts a buffer that holds one sequence (a key picture followed by non-key pictures) into its pictures.
//
// Call Split with the same buffer until `moreData` is false. Nothing is copied; the result holds offsets.
//
// Not thread-safe. Split returns false if the buffer is not a valid sequence. It throws CmIntegrityError for an empty
// buffer (code 2) and for a different buffer while more data is pending (code 3). Every failure resets the splitter.
#pragma once

#include <cstdint>

namespace NmMediaProcessing {

enum class SmUnitFlag : std::uint32_t {
    Unspecified = 0,
    ProgressiveFrame = 1,  // A frame of a sequence that cannot hold fields.
    Frame = 2,             // A frame of a sequence that may also hold fields.
    TopField = 3,
    BottomField = 4
};

constexpr bool IsSingleField(SmUnitFlag flag) {
    return flag == SmUnitFlag::TopField || flag == SmUnitFlag::BottomField;
}

struct SmSequenceSplitResult {
    bool operator==(const SmSequenceSplitResult&) const = default;

    bool sequenceStart = false;  // The unit is a key picture.
    bool moreData = false;       // Further units follow in the same buffer.
    std::uint64_t offset = 0;
    std::uint64_t length = 0;  // Zero if the buffer holds no picture.
    std::uint64_t index = 0;   // Counts frames from 0; both fields of a frame have the same index.
    SmUnitFlag unitFlag = SmUnitFlag::Unspecified;
};

class ImVideoSequenceSplitter {
public:
    virtual ~ImVideoSequenceSplitter() = default;

    virtual bool Split(const std::uint8_t* data, std::uint64_t size, SmSequenceSplitResult& result) = 0;
    // Forgets the buffer that is being split.
    virtual void Reset() = 0;
};

}  // namespace NmMediaProcessing
