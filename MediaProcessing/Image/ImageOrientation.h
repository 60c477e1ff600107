// The rotation and flips that make a stored picture upright. The quarter turns are applied first, then the flips. A
// half turn equals both flips, so every orientation has a normalized form with at most one quarter turn.
#pragma once

#include <cstdint>

namespace NmMediaProcessing {

struct SmImageOrientation {
    std::uint32_t quarterTurns = 0;  // 0 to 3
    bool verticalFlip = false;
    bool horizontalMirror = false;

    constexpr void Normalize() {
        if (quarterTurns != 2 && quarterTurns != 3) return;
        quarterTurns -= 2;
        verticalFlip = !verticalFlip;
        horizontalMirror = !horizontalMirror;
    }
    // These record a flip of the stored picture. With an odd number of quarter turns, that toggles the other flag.
    constexpr void FlipVertically() {
        bool& flag = IsOnItsSide() ? horizontalMirror : verticalFlip;
        flag = !flag;
    }
    constexpr void FlipHorizontally() {
        bool& flag = IsOnItsSide() ? verticalFlip : horizontalMirror;
        flag = !flag;
    }
    // Adds 0 to 3 quarter turns. Any other number has no effect.
    constexpr void Rotate(std::uint32_t turns) {
        if (turns <= 3) quarterTurns = (quarterTurns + turns) % 4;
    }
    // Returns true if the upright picture has width and height swapped.
    constexpr bool IsOnItsSide() const { return quarterTurns == 1 || quarterTurns == 3; }

    // Compares the normalized forms.
    friend constexpr bool operator==(SmImageOrientation a, SmImageOrientation b) {
        a.Normalize();
        b.Normalize();
        return a.quarterTurns == b.quarterTurns && a.verticalFlip == b.verticalFlip &&
               a.horizontalMirror == b.horizontalMirror;
    }
};

}  // namespace NmMediaProcessing
