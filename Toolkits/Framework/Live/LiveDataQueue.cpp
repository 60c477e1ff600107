/*
 * Classifies a packet for the queue by its stream header or, if that is not valid, by its parts.
 */
#include "Toolkits/Framework/Live/LiveDataQueue.h"

#include "MediaProcessing/GenericByteData/GenericByteDataHelpers.h"
#include "MediaProcessing/GenericByteData/GenericByteDataMultiPacket.h"

namespace NmToolkit {

using namespace NmMediaProcessing;

SmLiveItemKind GetLiveItemKind(const void* packet, std::uint64_t size) {
    const SmStreamPacketHeader header(packet, size);
    if (header.IsValid())
        return header.keyFrame    ? SmLiveItemKind::VideoKeyFrame
               : header.IsVideo() ? SmLiveItemKind::Video
                                  : SmLiveItemKind::Other;
    const CmGenericByteDataMultiPacket parts(packet, size, SmAttach::OneThread);
    if (parts.IsBlock()) return SmLiveItemKind::VideoKeyFrame;  // A block begins with one.
    void* video = nullptr;
    std::uint64_t videoSize = 0;
    // The video part is classified by the same function, so a picture inside a multi-packet counts
    // like one on its own.
    return parts.FindVideoPacket(video, videoSize) ? GetLiveItemKind(video, videoSize) : SmLiveItemKind::Other;
}

}  // namespace NmToolkit
