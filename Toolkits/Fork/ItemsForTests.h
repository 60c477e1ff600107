// Small data objects for the tests of forks and recorders. Link toolkit::TestClips and toolkit::ToolkitData.
#pragma once

#include <Ostrakit/PropertyKeys.h>

#include <cstdint>
#include <memory>
#include <stdexcept>
#include <vector>

#include "MediaProcessing/GenericByteData/GenericByteDataSinglePacket.h"
#include "Testing/Clips.h"
#include "Toolkits/Framework/Data/EventData.h"
#include "Toolkits/Framework/Data/ToolkitMediaDataFactory.h"
#include "Toolkits/Framework/Properties/Properties.h"

namespace NmTesting {

using CmItem = std::unique_ptr<NmToolkit::ImData>;

// A type of its own keeps the motion from being mixed up with the times and sizes passed beside
// it.
enum class SmMotion { No, Yes };

// Every item also has the property "Export_Disallowed", so that tests can see whether properties survive.
inline std::unique_ptr<NmToolkit::CmPropertySet> MakeItemProperties(SmMotion motion) {
    using namespace NmToolkit;
    auto properties = std::make_unique<CmPropertySet>();
    // Set in both cases, so an item without motion says so explicitly instead of lacking the
    // property.
    properties->SetProperty(PropertyKeys::HasMotion, new CmBooleanProperty(motion == SmMotion::Yes));
    properties->SetProperty(PropertyKeys::ExportDisallowed, new CmBooleanProperty(true));
    properties->SetProperty(PropertyKeys::SequenceNumber, new CmInt64Property(-1));
    return properties;
}

// Builds a new property set for each item, so a test that changes one item's properties leaves the
// others alone.
inline CmItem MakeItem(const SmClipPacket& packet, SmMotion motion = SmMotion::No) {
    return NmToolkit::CmMediaDataFactory().CreateSingleMediaData(packet.bytes.data(), packet.bytes.size(), {},
                                                                 MakeItemProperties(motion));
}

// The picture is a key frame if both times are equal.
inline CmItem MakePicture(std::int64_t time, std::int64_t keyFrameTime, SmMotion motion = SmMotion::No,
                          std::uint16_t number = 0, std::size_t size = 8) {
    // Only the length of the payload can be chosen, for tests that need larger items.
    // MakePicture(40, 40) gives a key frame, while MakePicture(80, 40) gives a picture that
    // depends on the one at 40.
    const std::vector<std::uint8_t> payload(size, 1);
    return MakeItem(MakeVideoPacket(NmMediaProcessing::SmVideoCodec::H264, payload, time, keyFrameTime, number),
                    motion);
}

inline CmItem MakeSound(std::int64_t time, SmMotion motion = SmMotion::No) {
    NmMediaProcessing::CmGenericAudioStreamDataPacket packet(/*releaseOnDestruction=*/true);
    const std::uint8_t payload[8] = {};
    // The steps run from left to right and the first failure skips the rest, so the payload is set
    // only after the allocation has succeeded.
    if (!packet.Allocate(sizeof payload) || !packet.SetPayload(payload, sizeof payload) ||
        !packet.SetTimeStamp(NmTimeStamp::CmTimeStamp(time)))
        throw std::runtime_error("Cannot make an audio packet");
    // The bytes are taken while the packet still exists, because its destructor releases the
    // memory they come from.
    return MakeItem({.bytes = {packet.GetData(), packet.GetData() + packet.GetLength()}}, motion);
}

// The text is the same for every event, so tests have to tell events apart by their times.
inline CmItem MakeEvent(std::int64_t time, SmMotion motion = SmMotion::No) {
    return std::make_unique<NmToolkit::CmEventData>("event", NmTimeStamp::CmTimeStamp(time),
                                                    MakeItemProperties(motion));
}

}  // namespace NmTesting
