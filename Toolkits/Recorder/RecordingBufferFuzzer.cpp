// Feeds the recording buffer with any sequence of packets, times, motion flags and reconnections. Nothing may be
// written twice or out of order, the video of each sequence must begin with a key frame, the times of a group must
// rise, and always mode must write all that it accepts.
#include <Ostrakit/Ostrakit.h>

#include <map>

#include "MediaProcessing/GenericByteData/GenericByteDataHelpers.h"
#include "Testing/Require.h"
#include "Toolkits/Fork/ItemsForTests.h"
#include "Toolkits/Recorder/RecordingBuffer.h"

using namespace NmTesting;
using namespace NmToolkit;

// The linker may take parts of the recorder that create nested toolkits.
ImToolkit* CreateInstance(const char*) { return nullptr; }
void DeleteInstance(ImToolkit*) {}

namespace {

struct SmWriteFault {};

class CmChecker {
public:
    // Items are recognized by the address of a property. A later item may reuse it once the earlier one is gone.
    void Note(const ImData& item, bool isKeyFrame) {
        mItems[item.GetProperty(PropertyKeys::ExportDisallowed)] = {++mReceived, isKeyFrame, mLastPicture};
    }
    // Call this after the buffer has received the item that was noted last.
    void Note(const SmItemReceipt& receipt) {
        if (receipt.kind != SmItemReceipt::SmKind::Video) return;
        if (receipt.isRepeated)
            mLastPicture = mLastAcceptedPicture;
        else if (receipt.isRejected)
            mLastPicture = 0;  // No picture can follow this one.
        else
            mLastPicture = mLastAcceptedPicture = mReceived;
    }

    void Check(const ImData& entry) {
        const auto* const vector = dynamic_cast<const ImMediaDataVector*>(&entry);
        if (vector == nullptr) return void(Take(entry));
        for (const ImMediaData* const element : vector->GetMediaDataVector()) {
            const SmItem item = Take(*element);
            const auto sequence =
                dynamic_cast<const ImInt64Property&>(*element->GetProperty(PropertyKeys::SequenceNumber)).GetValue();
            Require(sequence >= std::exchange(mSequence, sequence) && sequence >= 1);
            if (!IsVideo(*element)) continue;
            Require(item.isKeyFrame || (sequence == mVideoSequence && item.previousPicture == mLastWrittenPicture));
            Require(item.isKeyFrame || element->GetBeginTimeStamp() > mLastTime);
            mLastTime = element->GetBeginTimeStamp();
            mVideoSequence = sequence;
            mLastWrittenPicture = item.number;
        }
    }

    int written = 0;

private:
    struct SmItem {
        int number;
        bool isKeyFrame;
        int previousPicture;
    };

    static bool IsVideo(const ImData& item) {
        return NmMediaProcessing::SmStreamPacketHeader(item.GetDataPointer(), item.GetDataSize()).IsVideo();
    }
    SmItem Take(const ImData& data) {
        const SmItem item = mItems.at(data.GetProperty(PropertyKeys::ExportDisallowed));
        Require(item.number > std::exchange(mLastWritten, item.number));
        ++written;
        return item;
    }

    std::map<const ImProperty*, SmItem> mItems;
    int mReceived = 0, mLastPicture = 0, mLastAcceptedPicture = 0, mLastWritten = 0, mLastWrittenPicture = 0;
    std::int64_t mLastTime = 0;
    std::int64_t mSequence = 0, mVideoSequence = 0;
};

}  // namespace

// Three bytes select the mode and the two buffer lengths. Each further pair is one step: its kind and flags, and a
// signed change of the time.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* bytes, std::size_t size) {
    if (size < 3) return 0;
    constexpr std::int64_t lengths[] = {0, 1, 100, 3000, 20'000, -100, INT64_MAX, INT64_MIN};
    constexpr std::int64_t scales[] = {1, 40, 1000, 3'600'000};
    const auto mode = bytes[0] % 4 == 0 ? SmRecordingMode::Always : SmRecordingMode::OnMotion;
    CmRecordingBuffer buffer({mode, lengths[bytes[1] % 8], lengths[bytes[2] % 8]});
    CmChecker checker;
    std::int64_t time = ClipBeginTime, keyFrameTime = time;
    int accepted = 0;
    bool isFaultPending = false, hasLostData = false;
    const auto write = [&] {
        try {
            buffer.WriteBufferedData([&](const ImData& entry) {
                if (std::exchange(isFaultPending, false)) throw SmWriteFault();
                checker.Check(entry);
            });
        } catch (const SmWriteFault&) {
            hasLostData = true;
        }
    };

    enum SmStep { KeyFrame, Picture, OtherPicture, Sound, Event, Timeout, Fault, LostKeyFrame };
    for (std::size_t i = 3; i + 1 < size; i += 2) {
        const auto step = static_cast<SmStep>(bytes[i] & 7);
        const SmMotion motion = (bytes[i] & 8) != 0 ? SmMotion::Yes : SmMotion::No;
        const std::int64_t stamp = time + static_cast<std::int8_t>(bytes[i + 1]) * scales[bytes[i] >> 4 & 3];
        if ((bytes[i] & 64) == 0) time = stamp;  // Otherwise only this item has that time.
        if (step == KeyFrame || step == LostKeyFrame) keyFrameTime = stamp;
        if (step == Fault) isFaultPending = true;
        if (step == Timeout) motion == SmMotion::Yes ? buffer.Interrupt() : buffer.FlushGroup();
        if (step <= Event) {
            const auto number = static_cast<std::uint16_t>((bytes[i] & 128) != 0 ? i / 2 : 0);
            CmItem item = step == Sound   ? MakeSound(stamp, motion)
                          : step == Event ? MakeEvent(stamp, motion)
                                          : MakePicture(stamp, keyFrameTime, motion, number);
            checker.Note(*item, stamp == keyFrameTime);
            const SmItemReceipt receipt = buffer.HandleData(std::move(item));
            checker.Note(receipt);
            if (!receipt.isRejected && !receipt.isRepeated) ++accepted;
        }
        write();
    }
    buffer.FlushGroup();
    write();
    Require(mode != SmRecordingMode::Always || hasLostData || checker.written == accepted);
    return 0;
}
