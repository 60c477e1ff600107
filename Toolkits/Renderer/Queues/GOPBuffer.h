// Keeps the coded form of pictures, so that a snapshot can decode the shown one again at full size.
//
// A group has the packets that a decoder got. Every queued or shown image holds a reference to its group of pictures. A
// group therefore lives exactly as long as it is needed, whatever the camera's clock does and whether or not anybody
// draws.
#pragma once

#include <Ostrakit/Data.h>

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "MediaProcessing/DxSurface/DxSurface.h"
#include "MediaProcessing/GenericByteData/GenericByteData.h"
#include "Primitives/Lock/CriticalSection.h"
#include "Toolkits/Framework/Properties/ItemNotes.h"
#include "Toolkits/Framework/Properties/PrivacyMaskProperty.h"
#include "Toolkits/Renderer/Common/RenderingParameters.h"

namespace NmMediaProcessing {
class CmSequentialVideoDecoder;
}

namespace NmToolkit {

// The packets of one group of pictures, in decoding order. Thread-safe.
class CmGOP {
public:
    // Takes the latest parameter sets, because some cameras send them only once.
    explicit CmGOP(std::vector<std::uint8_t> parameterSets) : mParameterSets(std::move(parameterSets)) {}

    // Returns the packet's index. A camera may never send another key frame, so packets beyond a generous limit are not
    // kept.
    std::optional<std::size_t> Add(std::shared_ptr<const SmItemNotes> packet);
    NmMediaProcessing::CmSharedNotes GetPacket(std::size_t index) const;
    // Decodes packets until the function returns true. Errors of the decoder pass through.
    void Decode(NmMediaProcessing::CmSequentialVideoDecoder& decoder, const std::function<bool()>& isEnough) const;

private:
    const std::vector<std::uint8_t> mParameterSets;
    mutable NmThread::CmCriticalSection mLock{"CmGOP"};
    std::vector<std::shared_ptr<const SmItemNotes>> mPackets NM_GUARDED_BY(mLock);
    std::uint64_t mBytes NM_GUARDED_BY(mLock) = 0;
};

// Everything that it takes to make a picture again.
struct SmCodedPicture {
    // Returns the masked picture at its own size, or null. Any thread may call it.
    NmMediaProcessing::DxSurfacePtr DecodeSnapshot(const SmImageRenderingParameters& parameters) const;

    std::shared_ptr<const CmGOP> group = {};  // Null if the packets are not available.
    // The group before, if the picture may refer to it: its own group is open, or begins with the refresh of only a
    // part of the picture.
    std::shared_ptr<const CmGOP> before = {};
    std::size_t index = 0;
    std::int64_t time = 0;
    CmSharedMaskGrid mask = {};

private:
    // Returns null if the picture refers to other groups than these two.
    NmMediaProcessing::DxSurfacePtr Decode(const CmGOP* earlier) const;
};

// The notes of a packet that is in a group.
struct SmCodedNotes : SmItemNotes {
    SmCodedNotes(const SmItemNotes& notes, SmCodedPicture place) : SmItemNotes(notes), coded(std::move(place)) {}

    SmCodedPicture coded;
};

// Sorts the packets that a decoder gets into groups. Not thread-safe.
class CmGOPBuffer {
public:
    // `input` is the packet as the decoder gets it, which may have been completed. Returns where it is, or nothing if
    // no key frame has come before.
    std::optional<SmCodedPicture> Add(std::shared_ptr<const SmItemNotes> packet,
                                      const NmMediaProcessing::CmGenericByteData& input);

private:
    std::shared_ptr<CmGOP> mGroup, mBefore;  // The newest, and the one before it.
    std::vector<std::uint8_t> mParameterSets;
};

}  // namespace NmToolkit
