/*
 * Provides two vectors of media data objects. The owning one clones its elements whenever it is
 * cloned. The other shares them through counted handles and can join video elements into one block
 * when its bytes are first asked for. Its size, data and body getters all go through GetBlock,
 * which builds the block under a lock and keeps it for later calls and later clones.
 */
#include "Toolkits/Framework/Data/MediaDataVector.h"

#include <deque>
#include <utility>

#include "Toolkits/Framework/Data/VideoBlocks.h"

namespace NmToolkit {

using NmMediaProcessing::CmGenericByteData;

CmMediaDataVector::CmMediaDataVector(std::vector<std::unique_ptr<ImMediaData>> elements,
                                     const NmTimeStamp::CmTimeStamp& begin, const NmTimeStamp::CmTimeStamp& end,
                                     std::unique_ptr<ImPropertySet> properties)
    : mBegin(begin), mEnd(end), mProperties(std::move(properties)), mElements(std::move(elements)) {}

std::vector<ImMediaData*> CmMediaDataVector::GetMediaDataVector() const {
    std::vector<ImMediaData*> elements;
    elements.reserve(mElements.size());
    // The vector keeps ownership, so these pointers must not be deleted or used after it is gone.
    for (const auto& element : mElements) elements.push_back(element.get());
    return elements;
}

ImData* CmMediaDataVector::Clone() const {
    std::vector<std::unique_ptr<ImMediaData>> elements;
    elements.reserve(mElements.size());
    // The cast relies on an element's clone being media data too. Thanks to the reserve above,
    // adding it cannot reallocate and lose the raw pointer.
    for (const auto& element : mElements) elements.emplace_back(static_cast<ImMediaData*>(element->Clone()));
    std::unique_ptr<ImPropertySet> properties(mProperties ? mProperties->Clone() : nullptr);
    return new CmMediaDataVector(std::move(elements), mBegin, mEnd, std::move(properties));
}

CmMediaDataVector_NEW::CmMediaDataVector_NEW(CmSharedPropertySet properties, std::vector<CmSharedMediaElement> elements,
                                             SmJoin join, const NmTimeStamp::CmTimeStamp& begin,
                                             const NmTimeStamp::CmTimeStamp& end)
    : mProperties(std::move(properties)), mElements(std::move(elements)), mBegin(begin), mEnd(end), mJoin(join) {}

CmMediaDataVector_NEW::CmMediaDataVector_NEW(CmSharedPropertySet properties)
    : mProperties(std::move(properties)), mJoin(SmJoin::Never) {}

CmMediaDataVector_NEW::CmMediaDataVector_NEW(const CmMediaDataVector_NEW& other, CmSharedPacket block, SmJoin join)
    : mProperties(other.mProperties),
      mElements(other.mElements),
      mBegin(other.mBegin),
      mEnd(other.mEnd),
      mBlock(std::move(block)),
      mJoin(join) {}

std::vector<ImMediaData*> CmMediaDataVector_NEW::GetMediaDataVector() const {
    std::vector<ImMediaData*> elements;
    elements.reserve(mElements.size());
    for (const auto& element : mElements) elements.push_back(element.Get());
    return elements;
}

ImData* CmMediaDataVector_NEW::Clone() const {
    // GetBlock may be setting the block and the join state in another thread, so both are read
    // under its lock.
    const NmThread::CmScopedCriticalSectionLock lock(mSection);
    return new CmMediaDataVector_NEW(*this, mBlock, mJoin);
}

const CmGenericByteData* CmMediaDataVector_NEW::GetBlock() const {
    const NmThread::CmScopedCriticalSectionLock lock(mSection);
    if (!mBlock && mJoin == SmJoin::Video && !mElements.empty()) {
        std::vector<std::pair<const std::uint8_t*, std::uint64_t>> packets;
        packets.reserve(mElements.size());
        // The packet list points at these copies until the join is done. A deque does not relocate
        // its elements when it grows at the end, as a vector would.
        std::deque<CmGenericByteData> retimed;
        for (const auto& element : mElements) {
            packets.emplace_back(element->GetDataPointer(), element->GetDataSize());
            if (!HasOtherTimeInPacket(*element)) continue;
            CopyPacket(*element, retimed.emplace_back(/*releaseOnDestruction=*/true));
            // Replaces the entry just added, so the join reads the copy while the shared packet
            // stays unchanged.
            packets.back() = {retimed.back().GetData(), retimed.back().GetLength()};
        }
        mBlock = CmSharedPacket(JoinVideoPackets(packets, mBegin).release());
        // Remembers the failure, so later calls return null without trying again.
        if (!mBlock) mJoin = SmJoin::Never;
    }
    // The pointer stays usable after the lock is released, because a block is set only while there
    // is none and is not replaced afterwards.
    return mBlock.Get();
}

std::uint64_t CmMediaDataVector_NEW::GetDataSize() const {
    const auto* block = GetBlock();
    return block != nullptr ? block->GetLength() : 0;
}

const std::uint8_t* CmMediaDataVector_NEW::GetDataPointer() const {
    const auto* block = GetBlock();
    return block != nullptr ? block->GetData() : nullptr;
}

std::uint64_t CmMediaDataVector_NEW::GetMediaBodySize() const {
    const auto* block = GetBlock();
    return block != nullptr ? block->GetPayloadLength() : 0;
}

const std::uint8_t* CmMediaDataVector_NEW::GetMediaBodyPointer() const {
    const auto* block = GetBlock();
    return block != nullptr ? block->GetPayload() : nullptr;
}

}  // namespace NmToolkit
