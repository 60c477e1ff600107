// Collects a video stream into video blocks, one for each group of pictures. See CmVideoGOPTracker for how groups are
// formed and how refusals are reported.
//
// Payloads are copied once, when their group closes. Until then the bytes of every appended packet must stay valid.
//
// Not thread-safe. The errors of the size analysis pass through, for example for an unsupported codec. A group that
// cannot be stored throws CmVideoStreamCollectorError and is lost.
#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <span>
#include <utility>
#include <vector>

#include "MediaProcessing/StreamCollector/VideoGOPTracker.h"

namespace NmMediaProcessing {

class CmVideoStreamCollector final : public CmVideoGOPTracker {
public:
    explicit CmVideoStreamCollector(const CmDynamicVideoGOPLimits& limits = CmVideoBlockGOPLimits())
        : CmVideoGOPTracker(limits) {}

    std::size_t GetBlockCount() const { return mBlocks.size(); }
    // Removes and returns the oldest finished block, which owns its bytes. Throws CmIntegrityError if there is none.
    std::unique_ptr<CmGenericVideoByteDataBlock> RetrieveBlock();
    // Also discards the finished blocks.
    void Reset() override;

private:
    bool AnalyzeGOPSize(const CmGenericVideoStreamDataPacket& keyFrame) override;
    void OnFrameAppended(const CmGenericVideoStreamDataPacket& packet) override;
    void OnGroupClosed(const SmGroup& group) override;
    void OnBlockTaken(const CmGenericVideoByteDataBlock& block) override;
    bool HandleJPEG(const CmGenericByteData& image, const NmTimeStamp::CmTimeStamp& time) override;
    bool FillBlockHeader(const SmGroup& group, CmGenericVideoByteDataBlock& block) const;

    CmStreamAnalyzer<SmVideoSizeKeyFrameAnalysisTraits> mSizeAnalyzer;
    SmVideoAnalysisResult mSize;
    std::vector<std::span<const std::uint8_t>> mPayloads;  // Those of the open group.
    std::deque<std::unique_ptr<CmGenericVideoByteDataBlock>> mBlocks;
};

// Joins the packets of one group of pictures into one block. Calls are independent of each other.
class CmVideoStreamConverter {
public:
    using Item = std::pair<const std::uint8_t*, std::uint64_t>;

    // Returns a block that owns its bytes, or null if an item is refused or the items do not form exactly one group.
    // `time` is used for a bare JPEG image.
    std::unique_ptr<CmGenericVideoByteDataBlock> Convert(std::span<const Item> items,
                                                         const NmTimeStamp::CmTimeStamp& time,
                                                         const SmVideoCollectorOptions& options) const;
};

}  // namespace NmMediaProcessing
