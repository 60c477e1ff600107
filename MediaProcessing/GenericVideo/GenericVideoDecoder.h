// Decodes video packets and blocks of any codec into images or surfaces.
//
// It creates the decoder for the packet's codec, falls back from hardware to software, and gives every picture the
// orientation and interlacing of the packet that it was coded in. Pictures come in display order with rising times, and
// a delivered picture is never written to again. A packet whose key frame never came, or could not be decoded, gives no
// picture. An empty packet flushes the decoder, after which decoding continues at a key frame.
//
// A surface has the notes of the packet that it was coded in, and the privacy mask that covers it.
//
// A packet may hold many pictures, but no more than MostPicturesPerPacket, and fewer if they are large. The rest of a
// packet beyond that is dropped.
//
// Not thread-safe. Data that cannot be decoded gives false. A packet that is not video, or whose codec is not
// supported, throws NmError::CmIntegrityError; errors of the decoders pass through.
#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <optional>
#include <string>

#include "MediaProcessing/GenericByteData/GenericByteData.h"
#include "MediaProcessing/GenericVideo/DecodedFrameTracker.h"
#include "MediaProcessing/GenericVideo/PictureMasks.h"
#include "MediaProcessing/GenericVideo/SmartVideoDecoderPointer.h"
#include "MediaProcessing/Image/Image.h"

namespace NmMediaProcessing {

class CmGenericVideoDecoder {
public:
    static constexpr std::uint64_t MostPicturesPerPacket = 10000;
    static constexpr std::uint64_t MostPixelsPerPacket = std::uint64_t{1} << 32;  // 500 pictures of 4K.

    CmGenericVideoDecoder() = default;
    explicit CmGenericVideoDecoder(const SmVideoDecoderConfiguration& configuration) : mConfiguration(configuration) {}
    virtual ~CmGenericVideoDecoder() = default;

    // Both deliver at most one picture and set pictureTaken if they do. While they set inputPending, the caller must
    // call again with the same packet, or call Reset.
    [[nodiscard]] virtual bool DecodeImage(const CmGenericByteData& packet, CmImage& output, bool& inputPending,
                                           bool& pictureTaken);
    [[nodiscard]] virtual bool DecodeSurface(const CmGenericByteData& packet, std::shared_ptr<CmDxSurface>& output,
                                             bool& inputPending, bool& pictureTaken);
    // The same step without taking a picture; pictures are queued for the two calls above.
    [[nodiscard]] bool FeedData(const CmGenericByteData& packet, bool& inputPending);
    // Forgets the stream and all waiting pictures, but keeps the choice of implementation.
    virtual void Reset();

    virtual const SmVideoDecoderConfiguration& GetConfiguration() const { return mConfiguration; }
    virtual void SetConfiguration(const SmVideoDecoderConfiguration& configuration);
    // See ImVideoDecoder::SetSeekTarget.
    void SetSeekTarget(const NmTimeStamp::CmTimeStamp& time);

    // An SmVideoCodec value; None before the first packet.
    virtual std::uint32_t GetCodec() const { return mDecoder.GetCodec(); }
    // The implementation that handled the last call.
    virtual SmDecoderImplementation GetUsedImplementation() const { return mUsedImplementation; }
    virtual bool IsNvdecDecoder() const;
    // Leaves both texts alone before the first packet.
    virtual void GetImplementationDetails(std::string& first, std::string& second) const;
    // The first time of the packet in which the picture handed out last was coded. With B pictures this differs from
    // the picture's own time.
    NmTimeStamp::CmTimeStamp GetPacketTime() const { return mPacketTime; }
    // That picture's mask, and the notes of its packet. Only for pictures that are taken as images; surfaces have them.
    const CmSharedMaskGrid& GetMask() const { return mMask; }
    const CmSharedNotes& GetNotes() const { return mNotes; }
    // Gives this mask to all pictures of the packets that were fed until now.
    void ReplaceMasks(const CmSharedMaskGrid& mask);
    // See CmPictureMasks.
    void SetMaskDrawnLater(const CmSharedMaskGrid& mask) { mMasks.SetMaskDrawnLater(mask); }

protected:
    void SetDecoderMaker(CmSmartVideoDecoderPointer::DecoderMaker maker) { mDecoder.SetDecoderMaker(std::move(maker)); }
    void SetSurfaceOutput(bool surfaceOutput) { mConfiguration.surfaceOutput = surfaceOutput; }
    void SetPacketTime(const NmTimeStamp::CmTimeStamp& time) { mPacketTime = time; }
    // Returns true if the class itself feeds each packet after its key frame. Recordings do not always name its time.
    virtual bool FindsKeyFrames() const { return false; }

private:
    // What one call of the codec's decoder gave.
    struct SmStep {
        bool succeeded = true;
        SmVideoDecodingResult status;
        std::shared_ptr<CmDxSurface> surface = {};

        bool HasPicture() const { return succeeded && status.pictureReady; }
    };
    enum class SmStart { Current, Configured };

    // Writes a line to the debug file if the key frames give no pictures.
    void WatchKeyFrame(const CmRawVideoByteDataAccess& packet);
    SmStep FeedPacket(const CmRawVideoByteDataAccess& packet, const CmGenericByteData& bytes);
    SmFrameInfo DescribeNextPicture(const CmRawVideoByteDataAccess& packet);
    SmStep DecodeWithFallback(const CmRawVideoByteDataAccess& packet, const SmFrameInfo& input);
    bool SelectNextImplementation(SmStart start);
    void UpdateDecoder(std::uint32_t codec);
    SmStep DrainOne();
    void DrainAll();
    void Enqueue(SmStep& step);
    bool HasTakenEnough() const { return mImageIndex >= MostPicturesPerPacket || mPixels >= MostPixelsPerPacket; }
    void DropRestOfPacket();

    SmVideoDecoderConfiguration mConfiguration;
    CmSmartVideoDecoderPointer mDecoder;
    CmDecodedFrameTracker mTracker;
    CmPictureMasks mMasks;                             // It outlives a reset, as the memory of the codec does.
    std::optional<NmTimeStamp::CmTimeStamp> mKeyTime;  // The next packets may depend on the key frame at this time.
    NmTimeStamp::CmTimeStamp mInputTime;               // That of the latest picture that the decoder got.
    NmTimeStamp::CmTimeSpan mInterval;                 // Between the latest packet and the picture before it.
    std::deque<std::shared_ptr<CmDxSurface>> mQueue;
    NmTimeStamp::CmTimeStamp mPacketTime;
    CmSharedMaskGrid mMask;
    CmSharedNotes mNotes;

    // Progress through the current packet.
    bool mInputPending = false;
    std::uint64_t mPayloadLength = 0;
    std::uint64_t mImageIndex = 0;
    std::uint64_t mPixels = 0;              // In the pictures that came out.
    std::uint64_t mEstimatedFromIndex = 0;  // 0 while the packet knows the times of its pictures.
    NmTimeStamp::CmTimeStamp mEstimatedBaseTime;

    SmDecoderImplementation mEffectiveImplementation = SmDecoderImplementation::None;
    SmDecoderImplementation mUsedImplementation = SmDecoderImplementation::None;
    bool mImplementationChanged = false;  // The configured one has changed since the decoder was made.
    bool mDecodedWithEffective = false;   // A picture has come out since the effective one was chosen.

    // Since a picture came out.
    int mKeyFramesInVain = 0;
    NmTimeStamp::CmTimeStamp mFirstInVain;
    bool mIsReported = false, mHasFailed = false;
};

}  // namespace NmMediaProcessing
