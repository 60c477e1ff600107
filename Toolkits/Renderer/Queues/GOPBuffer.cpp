#include "Toolkits/Renderer/Queues/GOPBuffer.h"

#include <utility>

#include "MediaProcessing/GenericVideo/SequentialVideoDecoder.h"
#include "Toolkits/Framework/Data/VideoBlocks.h"
#include "Toolkits/Renderer/Queues/DxSurfaceTransformer.h"

namespace NmToolkit {
namespace {

using namespace NmMediaProcessing;
using NmThread::CmScopedCriticalSectionLock;

constexpr std::size_t MostPacketsInGroup = 10'000;
constexpr std::uint64_t MostBytesInGroup = 64 << 20;

// Chooses by the packet, because with B pictures a picture's time depends on the packets that follow. The time only
// decides among the pictures of a video block.
class CmPictureChooser : public ImSurfaceConsumer {
public:
    CmPictureChooser(std::int64_t packetTime, std::int64_t pictureTime)
        : mPacketTime(packetTime), mPictureTime(pictureTime) {}

    void OnSurface(const DxSurfacePtr& surface) override {
        if (surface->GetPacketTime().GetAsMilliseconds() != mPacketTime) return;
        if (!mResult || !HasWantedTime(*mResult) || HasWantedTime(*surface)) mResult = surface;
    }
    const DxSurfacePtr& GetResult() const { return mResult; }

private:
    bool HasWantedTime(const CmDxSurface& surface) const {
        return surface.GetTimeStamp().GetAsMilliseconds() == mPictureTime;
    }

    const std::int64_t mPacketTime, mPictureTime;
    DxSurfacePtr mResult;
};

}  // namespace

void CmGOP::AddRecord(const std::shared_ptr<const ImData>& record) {
    const auto* const vector = dynamic_cast<const ImMediaDataVector*>(record.get());
    if (vector == nullptr)
        Add(record, record->GetBeginTimeStamp());
    else
        for (const ImMediaData* item : vector->GetMediaDataVector()) Add({record, item}, item->GetBeginTimeStamp());
}

std::optional<std::size_t> CmGOP::Add(std::shared_ptr<const ImData> packet, std::int64_t time) {
    const CmScopedCriticalSectionLock lock(mLock);
    if (mPackets.size() >= MostPacketsInGroup || mBytes >= MostBytesInGroup) return std::nullopt;
    mBytes += packet->GetDataSize();
    mPackets.push_back({std::move(packet), time});
    return mPackets.size() - 1;
}

std::optional<std::size_t> CmGOP::Find(std::int64_t packetTime) const {
    const CmScopedCriticalSectionLock lock(mLock);
    for (std::size_t index = mPackets.size(); index-- > 0;)
        if (mPackets[index].time == packetTime) return index;
    return std::nullopt;
}

DxSurfacePtr CmGOP::DecodeUpTo(std::size_t index, std::int64_t pictureTime) const {
    std::vector<SmPacket> packets;
    {
        const CmScopedCriticalSectionLock lock(mLock);
        packets.assign(mPackets.begin(), mPackets.begin() + static_cast<std::ptrdiff_t>(index) + 1);
    }
    CmPictureChooser chooser(packets.back().time, pictureTime);
    CmSequentialVideoDecoder decoder({.lowDelay = true, .numberOfThreads = -1, .deferReset = true}, &chooser);
    for (const SmPacket& packet : packets) {
        CmGenericByteData bytes(/*releaseOnDestruction=*/true);
        CopyPacket(*packet.data, bytes);
        decoder.Decode(bytes);
    }
    decoder.Flush();
    return chooser.GetResult();
}

DxSurfacePtr SmCodedPicture::DecodeSnapshot(const SmImageRenderingParameters& parameters) const {
    const DxSurfacePtr decoded = group ? group->DecodeUpTo(index, time) : nullptr;
    return decoded ? CmDxSurfaceTransformer(parameters).Transform(decoded, std::nullopt, mask) : nullptr;
}

std::optional<SmCodedPicture> CmGOPBuffer::Add(std::shared_ptr<const ImData> packet, bool isKeyFrame,
                                               std::int64_t keyTime, std::int64_t time) {
    if (isKeyFrame) {
        mGroup = std::make_shared<CmGOP>();
        mKeyTime = keyTime;
    }
    if (!mGroup || keyTime != mKeyTime) return std::nullopt;
    const std::optional<std::size_t> index = mGroup->Add(std::move(packet), time);
    return index ? SmCodedPicture{mGroup, *index, time} : SmCodedPicture{.time = time};
}

}  // namespace NmToolkit
