// How a stored picture has to be turned and flipped to stand upright: first the quarter turns, then the flips.
// Half a turn equals both flips, so every orientation has a normalised form with at most one quarter turn.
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
    // For flipping the stored picture: behind an odd number of quarter turns the other flag tells of it.
    constexpr void FlipVertically() {
        bool& flag = IsOnItsSide() ? horizontalMirror : verticalFlip;
        flag = !flag;
    }
    constexpr void FlipHorizontally() {
        bool& flag = IsOnItsSide() ? verticalFlip : horizontalMirror;
        flag = !flag;
    }
    // Adds 0 to 3 quarter turns; any other number changes nothing.
    constexpr void Rotate(std::uint32_t turns) {
        if (turns <= 3) quarterTurns = (quarterTurns + turns) % 4;
    }
    // Width and height of the upright picture are exchanged.
    constexpr bool IsOnItsSide() const { return quarterTurns == 1 || quarterTurns == 3; }

    // Of the normalised forms.
    friend constexpr bool operator==(SmImageOrientation a, SmImageOrientation b) {
        a.Normalize();
        b.Normalize();
        return a.quarterTurns == b.quarterTurns && a.verticalFlip == b.verticalFlip &&
               a.horizontalMirror == b.horizontalMirror;
    }
};

}  // namespace NmMediaProcessing
