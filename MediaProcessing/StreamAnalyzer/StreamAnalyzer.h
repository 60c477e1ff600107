// Answers questions about the packets of one stream. The traits select the question:
//
//     SmVideoSizeKeyFrameAnalysisTraits      What size are the pictures?
//     SmByteDataSequenceAnalysisTraits       Does the packet follow the previous one in time and number?
//     SmVideoStreamAttributesAnalysisTraits  Did the codec, interlacing or orientation change within a group?
//     SmByteDataHeaderAnalysisTraits         What are the packet's time, kind and number?
//
// An analyzer remembers what it needs of earlier packets, but keeps no pointer to them. Analyze returns false for a
// packet that the question does not apply to.
//
// Not thread-safe. An empty packet throws CmIntegrityError with code 3.
#pragma once

#include <cstdint>
#include <memory>

#include "MediaProcessing/GenericByteData/GenericByteDataBlock.h"
#include "MediaProcessing/GenericByteData/GenericByteDataSinglePacket.h"
#include "MediaProcessing/VideoCodecCommon/VideoAnalyzer.h"
#include "Primitives/Error/Error.h"

namespace NmMediaProcessing {

// Passes the payload to the ImVideoAnalyzer of its codec. A codec that is not supported throws (see CodecTable.h).
class CmVideoSizeSpecificAnalyzer {
public:
    bool Analyze(const CmGenericByteData& item, SmVideoAnalysisResult& result);
    bool AnalyzeRawData(std::uint32_t codec, const std::uint8_t* data, std::uint64_t size,
                        SmVideoAnalysisResult& result);

private:
    std::unique_ptr<ImVideoAnalyzer> mAnalyzer;
    std::uint32_t mCodec = SmVideoCodec::None;
};

enum class SmSequenceState : std::uint32_t {
    InOrder = 0,
    LegacyData = 1,    // A bare JPEG image, which has no time.
    TimeWarp = 2,      // The packet begins a group, block or sound that is not later than the packet before it.
    KeyFrameLost = 3,  // A non-key frame that depends on a key frame which was not seen.
    NumberGap = 4      // The sequence numbers are not consecutive. Streams without numbers always report this.
};

struct SmSequenceAnalysisResult {
    SmSequenceState state = SmSequenceState::InOrder;
    bool sync = false;  // The packet can be used without those before it.
};

// Video, audio and metadata need separate analyzers; mixing them throws CmIntegrityError with code 0.
class CmByteDataSequenceSpecificAnalyzer {
public:
    bool Analyze(const CmGenericByteData& item, SmSequenceAnalysisResult& result);
    // The same for a packet that is known to be a video packet.
    SmSequenceAnalysisResult AnalyzeVideoPacket(const CmGenericVideoStreamDataPacket& packet);

private:
    enum class SmKind { VideoPacket, AudioPacket, VideoBlock, MetadataPacket, None };

    SmSequenceState AnalyzeAudio(const CmGenericAudioStreamDataPacket& packet);
    SmSequenceState AnalyzeMetadata(const CmGenericMetaDataStreamPacket& packet);
    SmSequenceState AnalyzeBlock(const CmGenericVideoByteDataBlock& block);
    SmSequenceState FindVideoState(const CmGenericVideoStreamDataPacket& packet);
    SmSequenceState AnalyzeInstant(SmKind kind, const NmTimeStamp::CmTimeStamp& time, std::uint16_t number);
    bool IsNextNumber(std::uint16_t number) const { return static_cast<std::uint16_t>(mLastNumber + 1) == number; }

    NmTimeStamp::CmTimeStamp mLastBegin{NmTimeStamp::SmStampKind::Minimum};
    NmTimeStamp::CmTimeStamp mLastEnd{NmTimeStamp::SmStampKind::Minimum};
    std::uint16_t mLastNumber = 0;
    bool mMayTouch = false;  // The last end time was exclusive, so the next block may begin at it.
    SmKind mLastKind = SmKind::None;
};

struct SmVideoStreamAttributes {
    std::uint32_t codec = SmVideoCodec::JPEG;
    bool interlaced = false;
    bool topFieldFirst = false;
    std::uint32_t fieldMode = SmFieldMode::InterleavedFrame;
    std::uint32_t orientation = 0;
};

enum class SmAttributesState : std::uint32_t {
    Unchanged = 0,
    ChangedOnNonKeyFrame = 1,
    Inconsistent = 2  // Field properties are set for video that is not interlaced.
};

struct SmVideoStreamAttributesAnalysisResult : SmVideoStreamAttributes {
    SmAttributesState state = SmAttributesState::Unchanged;
};

// Returns false, and resets itself, for an invalid video header and for a non-key frame that is out of order.
class CmVideoStreamAttributesSpecificAnalyzer {
public:
    bool Analyze(const CmGenericByteData& item, SmVideoStreamAttributesAnalysisResult& result);
    // The same for a caller that has checked the order of the packets. `continuesGroup` is false for a packet that may
    // differ from the one before it.
    bool Compare(const CmGenericByteData& item, bool continuesGroup, SmVideoStreamAttributesAnalysisResult& result);

private:
    SmVideoStreamAttributes mLast;
    CmByteDataSequenceSpecificAnalyzer mSequence;
};

enum class SmHeaderMediaKind : std::uint32_t { Video = 0, Audio = 1, Metadata = 2 };
enum class SmHeaderFrameKind : std::uint32_t {
    Key = 0,  // Also audio, metadata and blocks of several images.
    NonKey = 1,
    SingleImageBlock = 2
};

struct SmByteDataHeaderAnalysisResult {
    NmTimeStamp::CmTimeStamp timeStamp;  // The time of the first picture or sample; 1970 for a bare JPEG image.
    SmHeaderMediaKind mediaKind = SmHeaderMediaKind::Metadata;
    SmHeaderFrameKind frameKind = SmHeaderFrameKind::Key;
    std::uint16_t sequenceNumber = 0;  // Blocks have none, so the analyzer counts them from 1.
    bool valid = false;                // False only for a non-key video packet.
};

class CmByteDataHeaderSpecificAnalyzer {
public:
    bool Analyze(const CmGenericByteData& item, SmByteDataHeaderAnalysisResult& result);

private:
    std::uint16_t mNextBlockNumber = 1;
};

struct SmVideoSizeKeyFrameAnalysisTraits {
    using Analyzer = CmVideoSizeSpecificAnalyzer;
    using Result = SmVideoAnalysisResult;
};
struct SmByteDataSequenceAnalysisTraits {
    using Analyzer = CmByteDataSequenceSpecificAnalyzer;
    using Result = SmSequenceAnalysisResult;
};
struct SmVideoStreamAttributesAnalysisTraits {
    using Analyzer = CmVideoStreamAttributesSpecificAnalyzer;
    using Result = SmVideoStreamAttributesAnalysisResult;
};
struct SmByteDataHeaderAnalysisTraits {
    using Analyzer = CmByteDataHeaderSpecificAnalyzer;
    using Result = SmByteDataHeaderAnalysisResult;
};

template <class Traits>
class CmStreamAnalyzer {
public:
    using Result = typename Traits::Result;

    bool Analyze(const CmGenericByteData& item, Result& result) {
        if (item.IsEmpty()) NM_THROW(NmError::CmIntegrityError, NullInput, NmError::CmIntegrityErrorCode::InvalidInput);
        result = {};
        return mAnalyzer.Analyze(item, result);
    }
    // Takes the bytes of a whole packet, and returns false if they do not form one.
    bool Analyze(const void* data, std::uint64_t size, Result& result) {
        if (data == nullptr || size == 0)
            NM_THROW(NmError::CmIntegrityError, NullInput, NmError::CmIntegrityErrorCode::InvalidInput);
        const CmGenericByteData item(data, size, SmAttach::OneThread);
        return !item.IsEmpty() && Analyze(item, result);
    }
    // Takes coded video without a packet header. Only the size traits have this operation.
    bool AnalyzeRawData(std::uint32_t codec, const std::uint8_t* data, std::uint64_t size, Result& result) {
        if (data == nullptr || size == 0)
            NM_THROW(NmError::CmIntegrityError, NullInput, NmError::CmIntegrityErrorCode::InvalidInput);
        return mAnalyzer.AnalyzeRawData(codec, data, size, result);
    }
    // Forgets all earlier packets.
    void Reset() { mAnalyzer = {}; }

private:
    static constexpr const char* NullInput = "Null input parameters given";

    typename Traits::Analyzer mAnalyzer;
};

}  // namespace NmMediaProcessing
