// The video of a Matroska export. Frames that can be copied go to track 1, in the recording's own codec. All others
// are encoded as JPEG and go to track 2, unless track 1 is JPEG itself.
//
// Not thread-safe. Failures: those of the sources and of the strategies.
#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <optional>
#include <string>

#include "MediaProcessing/GenericByteData/GenericByteData.h"
#include "Platform/Video/PictureOrder.h"
#include "Toolkits/Export/Matroska/MatroskaSegment.h"
#include "Toolkits/Export/Matroska/ShownTimes.h"
#include "Toolkits/Export/Matroska/VideoStrategies.h"
#include "Toolkits/Export/MatroskaExport/SourceConsumer.h"
#include "Toolkits/Framework/Playback/VideoReader.h"

namespace NmToolkit {

class CmVideoTrack {
public:
    struct SmOptions {
        bool forceTranscoding = false;
        bool removableMasksLifted = false;
        std::int64_t spanEnd = 0;  // Later pictures are not searched for.
    };

    explicit CmVideoTrack(ImSourceConsumer& consumer) : mConsumer(consumer) {}

    // Opens the source to learn its codec and picture size. With an empty description there is no video.
    void SetConfiguration(const std::string& description, std::int64_t spanEnd);

    // Begins a file. The entries must be the file's first. Returns the next free track number.
    std::uint64_t WriteTrackEntries(CmMatroskaEmitter& emitter);
    // Opens the chain that delivers the items for WriteItem, with their privacy masks drawn.
    SmOpenSource Open(const SmOptions& options);
    // Writes an item, which must have a packet. fileBegin is the instant of the file's time 0. If the next item may
    // hold pictures that are shown before the last ones of this item, it is written by a later call.
    void WriteItem(CmMatroskaSegment& segment, std::unique_ptr<ImData> item, std::int64_t fileBegin);
    // Writes what is left. Must be called after the last item of a group of pictures.
    void EndGroup(CmMatroskaSegment& segment);
    // Removes the track that has no blocks. Some players show nothing if the first track is empty, and ffmpeg refuses
    // to convert a file with an empty track.
    void RemoveUnusedEntry(CmMatroskaEmitter& emitter) const;
    // Call this if Open has found no picture. Throws if there is video up to that time, which then cannot be decoded.
    void RequireNoVideo(std::int64_t spanEnd) const;

private:
    struct SmFileRange {
        std::uint64_t begin = 0, end = 0;
    };
    struct SmWaitingItem {
        std::unique_ptr<ImData> item;
        std::uint64_t track;
        std::vector<SmBlock> blocks;  // They point into the item.
    };

    // Returns false if the packet does not have what a decoder needs to begin.
    bool ReadFormat(const NmMediaProcessing::CmGenericByteData& packet);
    // Moves the source from the first group of pictures whose format was read to the first one with the usual format,
    // and reads that.
    void ReadUsualFormat(SmOpenSource& probe, CmVideoReader& reader, std::int64_t spanEnd);
    void ReadCodedSize(const NmMediaProcessing::CmGenericByteData& packet);
    // Decodes the first picture from that time on.
    void ProbeSize(std::int64_t time, std::int64_t spanEnd);
    void WriteVideoElement(CmMatroskaEmitter& emitter) const;
    void WriteFinishedItems(CmMatroskaSegment& segment);
    bool HasCompanionTrack() const;

    ImSourceConsumer& mConsumer;
    std::string mDescription;
    std::optional<std::int64_t> mFirstTime;  // The first packet's, if there is any.
    std::uint32_t mCodec = 0;                // Its codec.
    std::unique_ptr<ImVideoStrategy> mStrategy = std::make_unique<CmJPEGStrategy>();
    std::vector<std::uint8_t> mParameterSets;  // The same packet's.
    std::uint64_t mWidth = 1, mHeight = 1;
    std::optional<double> mPixelAspectRatio = 1;  // Nothing if only the player's decoder will know it.

    // These describe the current file.
    SmFileRange mMainEntry, mCompanionEntry, mOverlayElement;
    bool mMainTrackIsUsed = false, mCompanionTrackIsUsed = false;
    std::unique_ptr<NmPlatform::CmPictureOrder> mOrder;  // Null if pictures are shown in decoding order.
    CmShownTimes mTimes;
    std::deque<SmWaitingItem> mWaiting;
};

}  // namespace NmToolkit
