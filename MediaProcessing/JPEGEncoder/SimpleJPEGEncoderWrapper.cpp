/*
 * Encodes an image through the JPEG encoder and wraps the bytes in a video stream packet. DoEncode
 * works on a copy of the picture, which DoEncodeImage normalizes if asked and then compresses. The
 * packet gets its payload first, then the codec and time stamps, and last the picture format if
 * normalization was skipped. The caller receives the packet only when every step has succeeded.
 */
#include "MediaProcessing/JPEGEncoder/SimpleJPEGEncoderWrapper.h"

#include <utility>

#include "MediaProcessing/Error/MediaProcessingError.h"
#include "MediaProcessing/GenericByteData/GenericByteDataSinglePacket.h"
#include "MediaProcessing/Image/Operations/ImageColorFormatConvert.h"
#include "MediaProcessing/Image/Operations/NormalizeImage.h"

namespace NmMediaProcessing {
namespace {

// Writes nothing for a progressive picture. SeparateBottomFirst, for example, becomes
// OneAboveTheOther with topFirst false, and TopField becomes SingleField with topFirst true.
bool WriteInterlacing(SmInterlacing interlacing, CmGenericVideoStreamDataPacket& packet) {
    using enum SmInterlacing;
    if (interlacing == Progressive) return true;
    const bool topFirst =
        interlacing == InterleavedTopFirst || interlacing == SeparateTopFirst || interlacing == TopField;
    std::uint32_t fieldMode = SmFieldMode::InterleavedFrame;
    if (interlacing == SeparateTopFirst || interlacing == SeparateBottomFirst)
        fieldMode = SmFieldMode::OneAboveTheOther;
    if (interlacing == TopField || interlacing == BottomField) fieldMode = SmFieldMode::SingleField;
    return packet.SetInterlacing(true, topFirst, fieldMode);
}

// The last flag tells only whether there is a turn, not how many quarter turns, so the orientation
// must be normalized before it is read. The parameter is a copy, so the image's attributes stay as
// they are.
bool WriteOrientation(SmImageOrientation orientation, CmGenericVideoStreamDataPacket& packet) {
    orientation.Normalize();
    return packet.SetOrientationFlags(orientation.verticalFlip, orientation.horizontalMirror,
                                      orientation.quarterTurns != 0);
}

}  // namespace

bool CmSimpleJPEGEncoderWrapper::DoEncodeImage(std::uint64_t quality, bool skipNormalization, bool keepPixelAspectRatio,
                                               CmImage& image, std::uint8_t*& data, std::uint64_t& size) {
    data = nullptr;
    size = 0;
    // Checked before the image is touched, so a bad quality throws without leaving the caller's
    // image normalized.
    CmSimpleJPEGEncoder::CheckQuality(quality);
    if (!image.IsValid()) return false;
    if (!skipNormalization) {
        // Normalising cannot work on NV12.
        if (image.GetColorFormat() == SmColorFormat::NV12)
            CmImageColorFormatConvert(SmColorFormat::YCbCr420_Planar, 0).Execute(image);
        CmNormalizeImage(!keepPixelAspectRatio, SmImageOrientation()).Execute(image);
    }
    // The flag that kept normalization from squaring the pixels now makes the encoder write their
    // ratio into the header.
    return mEncoder->Encode(image, quality, data, size, keepPixelAspectRatio);
}

void CmSimpleJPEGEncoderWrapper::DoEncode(const CmImage& image, std::uint64_t quality, bool skipNormalization,
                                          bool keepPixelAspectRatio, PacketPtr& output) {
    output = PacketPtr();
    CmImage picture = image;
    // Both may start uninitialized, because DoEncodeImage sets them before it does anything else.
    std::uint8_t* data;
    std::uint64_t size;
    if (!DoEncodeImage(quality, skipNormalization, keepPixelAspectRatio, picture, data, size)) return;

    auto packet = NmCountedPtr::CmCountedPtrTSFast<CmGenericVideoStreamDataPacket>::Make(true);
    // The order matters: the conditions run from left to right, and the space is allocated before
    // the payload is set.
    if (!packet->Allocate(size) || !packet->SetDataType(SmPacketType::VideoStream) || !packet->SetPayload(data, size))
        NM_THROW(CmMediaProcessingError, "Could not properly create byte data for encoded JPEG data!");
    const CmStandardImageAttributes& attributes = image.GetAttributes();
    // A JPEG picture does not depend on others, so each packet is a key frame. It shows one
    // moment, hence the equal time stamps.
    if (!packet->SetCodec(SmVideoCodec::JPEG) || !packet->SetSequenceNumber(0) || !packet->SetKeyFrame(true) ||
        !packet->SetBeginTimeStamp(attributes.timeStamp) || !packet->SetEndTimeStamp(attributes.timeStamp))
        NM_THROW(CmMediaProcessingError, "Could not update byte data specifics for encoded JPEG data!");
    // The attributes are those of the caller's image. After normalization they no longer describe
    // the encoded picture, and writing them would have a receiver turn an upright picture again.
    if (skipNormalization &&
        (!WriteInterlacing(attributes.interlacing, *packet) || !WriteOrientation(attributes.orientation, *packet)))
        NM_THROW(CmMediaProcessingError, "Could not update byte data pic. format for encoded JPEG data!");
    output = std::move(packet);
}

}  // namespace NmMediaProcessing
