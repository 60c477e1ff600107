// Keeps the coded form of pictures, so that a snapshot can decode the shown one again at full size.
//
// Every queued or shown image holds a reference to its group of pictures. A group therefore lives exactly as long as it
// is needed, whatever the camera's clock does and whether or not anybody draws.
#pragma once

#include <Ostrakit/Data.h>

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "MediaProcessing/DxSurface/DxSurface.h"
#include "Primitives/Lock/CriticalSection.h"
#include "Toolkits/Framework/Properties/PrivacyMaskProperty.h"
#include "Toolkits/Renderer/Common/RenderingParameters.h"

namespace NmToolkit {

// The packets of one group of pictures, in decoding order. Thread-safe.
class CmGOP {
public:
    // Adds the items of a vector, or else the record itself.
    void AddRecord(const std::shared_ptr<const ImData>& record);
    // Returns the packet's index. A camera may never send another key frame, so packets beyond a generous limit are not
    // kept.
    std::optional<std::size_t> Add(std::shared_ptr<const ImData> packet, std::int64_t time);
    // Returns the index of the last packet with that time.
    std::optional<std::size_t> Find(std::int64_t packetTime) const;
    // Returns the picture that was coded in one packet, or null. Errors of the decoder pass through.
    NmMediaProcessing::DxSurfacePtr DecodeUpTo(std::size_t index, std::int64_t pictureTime) const;

private:
    struct SmPacket {
        std::shared_ptr<const ImData> data;
        std::int64_t time;
    };

    mutable NmThread::CmCriticalSection mLock{"CmGOP"};
    std::vector<SmPacket> mPackets NM_GUARDED_BY(mLock);
    std::uint64_t mBytes NM_GUARDED_BY(mLock) = 0;
};

// Everything that it takes to make a picture again.
struct SmCodedPicture {
    // Returns the masked picture at its own size, or null. Any thread may call it.
    NmMediaProcessing::DxSurfacePtr DecodeSnapshot(const SmImageRenderingParameters& parameters) const;

    std::shared_ptr<const CmGOP> group = {};  // Null if the packets are not available.
    std::size_t index = 0;
    std::int64_t time = 0;
    CmSharedMaskGrid mask = {};
};

// Sorts live packets into groups. Not thread-safe.
class CmGOPBuffer {
public:
    // Returns where the packet is, or nothing if the key frame that it depends on was not received.
    std::optional<SmCodedPicture> Add(std::shared_ptr<const ImData> packet, bool isKeyFrame, std::int64_t keyTime,
                                      std::int64_t time);

private:
    std::shared_ptr<CmGOP> mGroup;  // The newest.
    std::int64_t mKeyTime = 0;
};

}  // namespace NmToolkit
