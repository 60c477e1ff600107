// Tells the recorder where the groups of pictures in its video begin, and which packets belong to no usable group. A
// group may have any length.
//
// It keeps no pointer to a packet. Not thread-safe. A refusal is part of the result; the tracker's integrity errors
// propagate.
#pragma once

#include <cstdint>
#include <string>

#include "MediaProcessing/StreamCollector/VideoGOPTracker.h"

namespace NmToolkit {

class CmGenericStreamCollector {
public:
    struct SmResult {
        bool groupBoundary = false;  // A group that had pictures was closed.
        bool accepted = false;
        std::string error;  // Why the packet was refused.
    };

    CmGenericStreamCollector();

    SmResult Collect(const std::uint8_t* packet, std::uint64_t length);
    // Forgets the open group and the times seen so far, so that any key frame is accepted next.
    void Reset() { mTracker.Reset(); }

private:
    NmMediaProcessing::CmVideoGOPTracker mTracker;
};

}  // namespace NmToolkit
