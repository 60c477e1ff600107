/*
 * Turns picture items into JPEG packets that keep the begin time and a copy of the properties of
 * the picture. ReadSettings gathers the options, and its commit replaces them all at once. Process
 * then encodes with them and wraps the packet in the form that live or recorded playback needs.
 */
#include "Toolkits/Processing/Pictures/JPEGEncoder.h"

#include <stdexcept>
#include <utility>
#include <vector>

#include "Toolkits/Framework/Playback/ImageAdapter.h"

namespace NmToolkit {

CmCommit CmJPEGEncoder::ReadSettings() {
    constexpr std::uint64_t bestQuality = 100;
    const std::uint64_t quality = Settings().GetCount("quality", 75);
    if (quality > bestQuality) throw std::invalid_argument("The quality must be a number from 0 to 100");
    const SmOptions options{quality, Settings().IsExactlyTrue("normalize", true),
                            Settings().IsExactlyTrue("keep_pixel_aspect_ratio", true),
                            Settings().IsExactlyTrue("non_bitmap_pass_through", false)};
    return [this, options] { mOptions = options; };
}

CmDataPtr CmJPEGEncoder::Process(CmDataPtr item) {
    if (GetKind(*item) != SmItemKind::Image) {
        if (!mOptions.passesNonBitmaps) RefuseItem(NeedsPictures);
        return item;
    }
    CmSharedPacket packet;
    try {
        // The encoder takes the opposite of the setting "normalize", hence the negation.
        mEncoder.DoEncode(*CmImageAdapter(item.get()).GetImage(), packet, mOptions.quality, !mOptions.normalizes,
                          mOptions.keepsPixelAspectRatio);
    } catch (const NmError::CmError&) {
        return nullptr;
    }
    // An encoder that reports no error but writes nothing is treated like one that fails.
    if (!packet || packet->IsEmpty()) return nullptr;

    const NmTimeStamp::CmTimeStamp time(item->GetBeginTimeStamp());
    auto properties = std::make_unique<CmPropertySet>(CopyProperties(*item));
    if (IsLive()) return mFactory.CreateSingleMediaDataFromByteData(std::move(packet), time, std::move(properties));
    // For recorded playback packets and properties travel as lists, here with one entry each.
    CmMediaDataFactory::SubProperties packetProperties;
    packetProperties.push_back(std::move(properties));
    return mFactory.CreateMediaData(std::vector{std::move(packet)}, time, std::move(packetProperties), nullptr);
}

}  // namespace NmToolkit
