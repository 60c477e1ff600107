// Pairs the pictures that leave a decoder with the units that went in.
//
// Pictures leave in display order. Each keeps the tag of its own unit and takes the earliest time that is still
// waiting, so times rise whether the units were stamped in coding order or in display order. Times never move from one
// group of pictures to another: a lost picture or a jump of the camera's clock cannot affect the next group.
//
// Not thread-safe.
#pragma once

#include <cstdint>
#include <deque>
#include <optional>
#include <set>
#include <utility>

namespace NmPlatform {

struct SmUnitLabel {
    std::int64_t tag = 0;
    std::uint64_t time = 0;  // In any unit; times are only compared.
    bool key = false;        // The unit begins a group of pictures.
    bool isInvalid = false;  // Some of the data is known to be wrong. Set by the engine.
};

enum class SmLoss {
    // The unit gave no picture and takes its own time with it.
    Plain,
    // The picture would have been shown before the key picture at which decoding began. It takes the earliest time, so
    // that the other pictures get the same times as when decoding begins earlier.
    Leading
};

class CmPictureTimes {
public:
    using Id = std::int64_t;

    // Registers a unit and returns the number that the decoder must carry to its picture. Numbers rise.
    Id Add(const SmUnitLabel& label);
    // Removes a unit that will give no picture. Unknown numbers are ignored.
    void Drop(Id id, SmLoss loss);
    // Removes all older units. For decoders that do not reorder, whose older units can no longer give a picture.
    void DropBefore(Id id);
    // Removes the unit and returns its label with the time that its picture takes; nothing for an unknown number.
    std::optional<SmUnitLabel> Take(Id id);
    void Clear();

private:
    // No decoder holds this many pictures, so older units are lost.
    static constexpr std::size_t MaximumWaiting = 128;

    struct SmWaiting {
        Id id;
        Id group;  // The number of the group's key unit.
        SmUnitLabel label;
    };

    std::deque<SmWaiting> mUnits;                        // In coding order.
    std::multiset<std::pair<Id, std::uint64_t>> mTimes;  // Group and time. A group has as many times as units.
    Id mLastId = 0;
    Id mGroup = 0;
};

}  // namespace NmPlatform
