// Reads the input as packets that follow each other, collects them, and splits every packet and every finished block.
#include <cstdlib>

#include "MediaProcessing/StreamCollector/VideoBlockConverter.h"
#include "MediaProcessing/StreamCollector/VideoStreamCollector.h"

using namespace NmMediaProcessing;

namespace {

// Swallows the errors that the library reports for bad input. Other exceptions escape and end the
// run as a finding.
void IgnoringErrors(auto work) {
    try {
        work();
    } catch (const NmError::CmError&) {
    }
}

void Split(CmVideoBlockConverter& converter, const CmGenericByteData& item) {
    const NmTimeStamp::CmTimeStamp time;
    CmVideoBlockConverter::Packets packets;
    // The return value must agree with the output: true with at least one packet, false with none.
    if (converter.Convert(item.GetData(), item.GetLength(), &time, packets) == packets.empty()) std::abort();
    std::uint64_t length = 0;
    for (const auto& packet : packets) length += packet->GetPayloadLength();
    // Splitting must not create data, so the payloads together may not exceed the item they came
    // from.
    if (length > item.GetLength()) std::abort();
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const CmDynamicVideoGOPLimits limits(8, 4096, NmTimeStamp::CmTimeSpan::FromSeconds(10));
    CmVideoStreamCollector collector(limits);
    // The input size picks the options, so the same input always runs the same way: 10 bytes turn
    // both on, 7 turn both off.
    collector.SetOptions({.endAtLastFrame = size % 2 == 0, .keyFramesOnly = size % 5 == 0});
    CmVideoGOPTracker tracker(limits);
    CmVideoBlockConverter converter;
    for (std::size_t at = 0; at < size;) {
        const CmGenericByteData item(data + at, size - at, SmAttach::OneThread);
        // An empty item would not advance `at`, so the loop has to end here.
        if (item.IsEmpty()) break;
        at += item.GetLength();
        // Called outside IgnoringErrors, because the tracker has to report a refusal by its return
        // value and last error, which must agree.
        if (tracker.HandleData(item) != (tracker.GetLastError() == nullptr)) std::abort();
        IgnoringErrors([&] { collector.HandleData(item); });
        IgnoringErrors([&] { Split(converter, item); });
    }
    // Finishes the group that is still open, so that its block is also checked below.
    IgnoringErrors([&] { collector.Flush(); });
    while (collector.GetBlockCount() > 0) {
        const auto block = collector.RetrieveBlock();
        if (!block->HasValidTiming()) std::abort();
        IgnoringErrors([&] { Split(converter, *block); });
    }
    return 0;
}
