/*
 * Turns bytes, buffers or packets into media data objects, either a single item or a vector. The
 * public overloads check their arguments, wrap the input as packets and lead to CreateItem for one
 * object or to CreateVector for a list. There the stream header is read, and its pointers go into
 * the item together with the packet that keeps them valid. Contradictory arguments throw
 * CmIntegrityError, while bytes that cannot be understood give null.
 */
#include "Toolkits/Framework/Data/ToolkitMediaDataFactory.h"

#include <algorithm>
#include <utility>

#include "MediaProcessing/GenericByteData/GenericByteDataHelpers.h"
#include "MediaProcessing/GenericByteData/GenericByteDataMultiPacket.h"
#include "MediaProcessing/GenericByteData/RisingTime.h"
#include "Toolkits/Framework/Data/MediaDataVector.h"
#include "Toolkits/Framework/Data/VideoBlocks.h"
#include "Toolkits/Framework/Properties/Properties.h"

namespace NmToolkit {
namespace {

using namespace NmMediaProcessing;
using NmCountedPtr::CmCountedPtrTSFast;
using NmTimeStamp::CmTimeStamp;

// Data objects hold only packets that own their bytes.
CmSharedPacket OwnCopy(CmSharedPacket packet) {
    // Without a copy, the result shares its bytes with the caller's packet. Both conditions must
    // hold, or the bytes could disappear while a data object still points to them.
    if (packet->GetReleaseOnDestruction() && packet->IsBufferOwner()) return packet;
    return CmSharedPacket::Make(*packet);
}

// Returns an empty packet if the bytes are not a valid one.
CmSharedPacket Copy(const std::uint8_t* bytes, std::uint64_t size) {
    return CmSharedPacket::Make(CmGenericByteData(bytes, size, SmAttach::OneThread));
}

// The header has pointers into the packet's bytes, so it must not be used once the packet is gone
// or replaced.
SmStreamPacketHeader ReadHeader(const CmGenericByteData& packet) {
    std::uint64_t length;
    std::uint32_t dataType;
    const std::uint8_t* const data = packet.GetData(length, dataType);
    return SmStreamPacketHeader(data, length);
}

// Returns a multi packet's first video packet, or else its first audio packet, or else its first metadata packet.
CmSharedPacket ChooseFrom(const CmGenericByteData& packet) {
    const CmGenericByteDataMultiPacket multi(packet.GetData(), packet.GetLength(), SmAttach::OneThread);
    void* data = nullptr;
    std::uint64_t length = 0;
    // The order of the calls sets the preference, since && stops at the first packet found. With
    // both audio and video present, the video packet is returned.
    if (!multi.FindVideoPacket(data, length) && !multi.FindAudioPacket(data, length) &&
        !multi.FindMetadataPacket(data, length))
        return CmSharedPacket();
    return Copy(static_cast<const std::uint8_t*>(data), length);
}

// Reads the header of a stream packet. A multi packet is first replaced by the packet chosen from it. The header is
// invalid for blocks, bare JPEG images, types that are not media, and packets that end within their header.
SmStreamPacketHeader Describe(CmSharedPacket& packet) {
    const SmStreamPacketHeader header = ReadHeader(*packet);
    if (header.IsValid()) return header;
    CmSharedPacket chosen = ChooseFrom(*packet);
    if (!chosen) return header;
    packet = std::move(chosen);
    // The first header points into the packet just replaced, so the header is read anew. Only one
    // level is unpacked, because ChooseFrom is not called again.
    return ReadHeader(*packet);
}

CmMediaData MakeItem(CmSharedPacket packet, const SmStreamPacketHeader& header, CmSharedPropertySet properties,
                     const CmTimeStamp& time) {
    return CmMediaData(std::move(packet), header.packet, header.packetLength, header.payload, header.payloadLength,
                       std::move(properties), time, time);
}

// Creates the result for a list that is empty or whose only entry has no bytes. Such an entry can have no properties.
std::unique_ptr<ImData> MakeEmptyVector(std::size_t entries, const CmMediaDataFactory::SubProperties& subProperties,
                                        CmMediaDataFactory::Properties properties) {
    // For one entry, a single null is accepted and a real property set is refused. For no entries,
    // even a single null is too many.
    if (subProperties.size() > entries || (!subProperties.empty() && subProperties.front()))
        NM_THROW(NmError::CmIntegrityError, "Sub-properties defined for empty media data!",
                 NmError::CmIntegrityErrorCode::InvalidInput);
    return std::make_unique<CmMediaDataVector_NEW>(CmSharedPropertySet(properties.release()));
}

// Without sub-properties any count is fine; otherwise 3 packets need exactly 3 entries. An empty
// packet list is left to MakeEmptyVector, which has its own check.
void CheckCount(const CmMediaDataFactory::SubProperties& subProperties, std::size_t packets) {
    if (packets != 0 && !subProperties.empty() && subProperties.size() != packets)
        NM_THROW(NmError::CmIntegrityError, "Invalid amount of properties defined!",
                 NmError::CmIntegrityErrorCode::InvalidInput);
}

[[noreturn]] void ThrowInvalidPointers() {
    NM_THROW(NmError::CmIntegrityError, "Invalid media data pointers given!",
             NmError::CmIntegrityErrorCode::InvalidInput);
}

// Creates an item from a packet that owns its bytes. Reading the header takes a lock, so pass it if it is known.
std::unique_ptr<ImData> CreateItem(CmVideoBlockConverter& converter, CmSharedPacket packet, SmStreamPacketHeader header,
                                   const CmTimeStamp& time, CmMediaDataFactory::Properties properties) {
    // Describe may swap the packet for one chosen from a multi packet, so packet and header belong
    // together from here on.
    if (!header.IsValid()) header = Describe(packet);
    if (!header.IsValid() && packet->IsBlock()) {
        std::vector<CmSharedPacket> split;
        // One picture is enough, as the result is one item. The time parameter is used for this
        // split and nowhere else; the item's time comes from the header.
        if (!SplitVideoBlock(converter, *packet, time, SmPictures::OnlyFirst, split) || split.empty()) return nullptr;
        // The header must be read after this step, since a copy has its bytes at another address.
        packet = OwnCopy(std::move(split.front()));
        header = Describe(packet);
    }
    if (!header.IsValid()) return nullptr;
    return std::unique_ptr<ImData>(new CmMediaData(
        MakeItem(std::move(packet), header, CmSharedPropertySet(properties.release()), header.timeStamp)));
}

}  // namespace

std::unique_ptr<ImData> CmMediaDataFactory::CreateSingleMediaData(const std::uint8_t* bytes, std::uint64_t size,
                                                                  const CmTimeStamp& time, Properties properties) {
    // Pointer and size must agree: null with size 5 throws, and so does a pointer with size 0.
    // Null with size 0 is valid and gives an object that has properties but no bytes.
    if ((bytes == nullptr) != (size == 0))
        NM_THROW(NmError::CmIntegrityError, "Invalid media data given!", NmError::CmIntegrityErrorCode::InvalidInput);
    if (bytes == nullptr) return CreateSingleMediaDataFromByteData(CmSharedPacket(), time, std::move(properties));
    return CreateItem(mBlockConverter, Copy(bytes, size), {}, time, std::move(properties));
}

std::unique_ptr<ImData> CmMediaDataFactory::CreateSingleMediaData(Bytes bytes, std::uint64_t size,
                                                                  const CmTimeStamp& time, Properties properties) {
    if ((bytes == nullptr) != (size == 0))
        NM_THROW(NmError::CmIntegrityError, "Invalid media data given!", NmError::CmIntegrityErrorCode::InvalidInput);
    if (bytes == nullptr) return CreateSingleMediaDataFromByteData(CmSharedPacket(), time, std::move(properties));
    // Read before the bytes are moved, which relies on the move leaving them at the same address.
    // A valid header spares CreateItem the lock; for a block or a multi packet it is invalid, and
    // CreateItem examines the packet itself.
    const SmStreamPacketHeader header(bytes.get(), size);
    return CreateItem(mBlockConverter, CmSharedPacket::Make(std::move(bytes), size), header, time,
                      std::move(properties));
}

std::unique_ptr<ImData> CmMediaDataFactory::CreateMediaDataFromPacket(const CmSharedByteBuffer& buffer,
                                                                      const CmTimeStamp& time, Properties properties) {
    // Taken before Release, which gives the bytes away. It needs its own statement, because the
    // order in which arguments are evaluated is not fixed.
    const std::uint64_t size = buffer ? buffer->GetSize() : 0;
    return CreateSingleMediaData(buffer ? buffer->Release() : nullptr, size, time, std::move(properties));
}

std::unique_ptr<ImData> CmMediaDataFactory::CreateSingleMediaDataFromByteData(CmSharedPacket packet,
                                                                              const CmTimeStamp& time,
                                                                              Properties properties) {
    // A null pointer means that no bytes were given, which is valid. A packet that exists but is
    // empty gives null instead, as Copy returns one for invalid bytes.
    if (!packet) return std::make_unique<CmMediaData>(CmSharedPropertySet(properties.release()));
    if (packet->IsEmpty()) return nullptr;
    return CreateItem(mBlockConverter, OwnCopy(std::move(packet)), {}, time, std::move(properties));
}

std::unique_ptr<ImData> CmMediaDataFactory::CreateMediaData(const std::vector<ByteRange>& ranges,
                                                            const CmTimeStamp& time, SubProperties subProperties,
                                                            Properties properties) {
    CheckCount(subProperties, ranges.size());
    if (ranges.empty() || (ranges.size() == 1 && ranges.front() == ByteRange()))
        return MakeEmptyVector(ranges.size(), subProperties, std::move(properties));
    std::vector<CmSharedPacket> packets;
    packets.reserve(ranges.size());
    for (const auto& [bytes, size] : ranges) {
        if (bytes == nullptr || size == 0) ThrowInvalidPointers();
        packets.push_back(Copy(bytes, size));
        if (packets.back()->IsEmpty()) return nullptr;
    }
    return CreateMediaData(packets, time, std::move(subProperties), std::move(properties));
}

std::unique_ptr<ImData> CmMediaDataFactory::CreateMediaData(const std::vector<CmSharedByteBuffer>& buffers,
                                                            const CmTimeStamp& time, SubProperties subProperties,
                                                            Properties properties) {
    // Must come before the search for null buffers, which would throw for this permitted case.
    if (buffers.size() == 1 && !buffers.front()) return MakeEmptyVector(1, subProperties, std::move(properties));
    if (std::find(buffers.begin(), buffers.end(), CmSharedByteBuffer()) != buffers.end()) ThrowInvalidPointers();
    CheckCount(subProperties, buffers.size());
    // A single empty buffer counts as no data, so the loop below meets empty buffers only in
    // longer lists, where they throw.
    if (buffers.empty() || (buffers.size() == 1 && buffers.front()->IsEmpty()))
        return MakeEmptyVector(buffers.size(), subProperties, std::move(properties));
    std::vector<CmSharedPacket> packets;
    packets.reserve(buffers.size());
    for (const CmSharedByteBuffer& buffer : buffers) {
        if (buffer->IsEmpty()) ThrowInvalidPointers();
        // Read before Release, as above. The buffers lose their bytes here, even if a later one
        // makes the result null.
        const std::uint64_t size = buffer->GetSize();
        packets.push_back(CmSharedPacket::Make(buffer->Release(), size));
        if (packets.back()->IsEmpty()) return nullptr;
    }
    return CreateMediaData(packets, time, std::move(subProperties), std::move(properties));
}

std::unique_ptr<ImData> CmMediaDataFactory::CreateMediaData(const std::vector<CmSharedPacket>& packets,
                                                            const CmTimeStamp& time, SubProperties subProperties,
                                                            Properties properties) {
    CheckCount(subProperties, packets.size());
    if (packets.empty() || (packets.size() == 1 && !packets.front()))
        return MakeEmptyVector(packets.size(), subProperties, std::move(properties));
    // Blocks are split only when they come alone. In a longer list a block has no valid header, so
    // CreateVector returns null.
    if (packets.size() > 1)
        return CreateVector(packets, CmSharedPacket(), std::move(subProperties), std::move(properties));
    std::vector<CmSharedPacket> split;
    if (packets.front()->IsBlock() && !SplitVideoBlock(mBlockConverter, *packets.front(), time, SmPictures::All, split))
        return nullptr;
    // Either the packet is no block or the split gave no pictures; it is then tried as an ordinary
    // packet.
    if (split.empty()) return CreateVector(packets, CmSharedPacket(), std::move(subProperties), std::move(properties));
    return CreateVector(split, packets.front(), std::move(subProperties), std::move(properties));
}

std::unique_ptr<ImData> CmMediaDataFactory::CreateVector(const std::vector<CmSharedPacket>& packets,
                                                         CmSharedPacket splitBlock, SubProperties subProperties,
                                                         Properties properties) {
    // All pictures of a block get the properties that were given for the block.
    const Properties forLaterPictures(
        splitBlock && !subProperties.empty() && subProperties.front() ? subProperties.front()->Clone() : nullptr);
    std::vector<CmSharedMediaElement> items;
    items.reserve(packets.size());
    std::uint32_t dataType = 0;
    CmTimeStamp begin, end;
    CmSharedPropertySet lastItemProperties;
    for (std::size_t index = 0; index < packets.size(); ++index) {
        if (!packets[index]) ThrowInvalidPointers();
        if (packets[index]->IsEmpty()) return nullptr;
        // Comes before Describe, because the header will point into the packet that the item
        // keeps.
        CmSharedPacket packet = OwnCopy(packets[index]);
        const SmStreamPacketHeader header = Describe(packet);
        if (!header.IsValid()) return nullptr;
        if (!items.empty() && header.dataType != dataType) return nullptr;
        // Releasing a set leaves null in the list, so the copy for later pictures was made before
        // the loop. If a block with one set gives 3 pictures, the first gets that set and the
        // other two get a clone each.
        CmSharedPropertySet itemProperties(index < subProperties.size() ? subProperties[index].release()
                                           : forLaterPictures           ? forLaterPictures->Clone()
                                                                        : nullptr);
        // Until this line, end is the time of the preceding item. After the loop it is the time of
        // the last item, and begin that of the first. The item must be added after these lines, as
        // an empty list marks the first round.
        end = items.empty() ? header.timeStamp : GetRisingTime(header.timeStamp, end);
        if (items.empty()) begin = end;
        dataType = header.dataType;
        // Kept here because itemProperties is moved away in the next statement.
        lastItemProperties = itemProperties;
        items.push_back(
            CmCountedPtrTSFast<CmMediaData>::Make(MakeItem(std::move(packet), header, std::move(itemProperties), end)));
    }
    if (items.empty()) return nullptr;
    // AddOriginalData never returns null, so a vector that gets the original block does not take
    // over the properties of a lone picture below.
    if (splitBlock && !mOriginalDataPropertyName.empty())
        properties = AddOriginalData(std::move(splitBlock), begin, end, std::move(properties));
    // A vector of one item has the properties of that item, unless it was given its own.
    CmSharedPropertySet shared(properties.release());
    if (!shared && items.size() == 1) shared = lastItemProperties;
    const auto join = dataType == SmPacketType::VideoStream ? CmMediaDataVector_NEW::SmJoin::Video
                                                            : CmMediaDataVector_NEW::SmJoin::Never;
    return std::make_unique<CmMediaDataVector_NEW>(std::move(shared), std::move(items), join, begin, end);
}

CmMediaDataFactory::Properties CmMediaDataFactory::AddOriginalData(CmSharedPacket block, const CmTimeStamp& begin,
                                                                   const CmTimeStamp& end,
                                                                   Properties properties) const {
    block = OwnCopy(std::move(block));
    if (properties && properties->HasProperty(mOriginalDataPropertyName))
        NM_THROW(NmError::CmIntegrityError, "Properties already contain given property",
                 NmError::CmIntegrityErrorCode::InvalidInput);
    // Cloned before the original data is added, so the properties of the block do not contain the
    // block again.
    const CmSharedPropertySet clone(properties ? properties->Clone() : nullptr);
    // The block is passed without std::move, because the same call reads its payload and the
    // arguments are evaluated in no fixed order.
    auto data = std::make_unique<CmMediaData>(block, block->GetPayload(), block->GetPayloadLength(), clone, begin, end);
    std::unique_ptr<CmPropertySetWrapper> wrapper(new CmPropertySetWrapper(properties.release()));
    wrapper->SetProperty(mOriginalDataPropertyName, new CmDataProperty(data.release()));
    return wrapper;
}

}  // namespace NmToolkit
