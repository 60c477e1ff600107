// One of the seven moves of a playback source as a value, so that a stage can handle them in one place.
#pragma once

#include <Ostrakit/Toolkit.h>

#include <cstdint>

#include "Toolkits/Framework/Playback/RecordSearch.h"

namespace NmToolkit {

struct SmMove {
    enum class SmKind { First, Last, Next, Previous, NextSequence, PreviousSequence, To };

    bool IsStep() const { return kind == SmKind::Next || kind == SmKind::Previous; }
    bool IsSequenceMove() const { return kind == SmKind::NextSequence || kind == SmKind::PreviousSequence; }

    // Returns where to continue from a record that cannot be delivered.
    SmSearch GetSearch() const {
        switch (kind) {
            case SmKind::First:
            case SmKind::Last:
                return SmSearch::Anywhere;
            case SmKind::Next:
            case SmKind::NextSequence:
                return SmSearch::Forward;
            case SmKind::Previous:
            case SmKind::PreviousSequence:
                return SmSearch::Backward;
            case SmKind::To:
                break;
        }
        return NmToolkit::GetSearch(mode);
    }

    std::uint32_t ApplyTo(ImPlaybackSourceToolkit& source) const {
        switch (kind) {
            case SmKind::First:
                return source.MoveFirst();
            case SmKind::Last:
                return source.MoveLast();
            case SmKind::Next:
                return source.MoveNext();
            case SmKind::Previous:
                return source.MovePrevious();
            case SmKind::NextSequence:
                return source.MoveNextSequence();
            case SmKind::PreviousSequence:
                return source.MovePreviousSequence();
            case SmKind::To:
                break;
        }
        return source.MoveTo(time, mode);
    }

    SmKind kind;
    std::int64_t time = 0;  // This and the mode are used only by To.
    MoveToMode mode = MoveToMode::Time;
};

}  // namespace NmToolkit
