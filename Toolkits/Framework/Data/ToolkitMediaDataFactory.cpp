#include "Toolkits/Framework/Data/ToolkitMediaDataFactory.h"

#include <optional>
#include <type_traits>

#include "MediaProcessing/GenericByteData/GenericByteDataMultiPacket.h"
#include "MediaProcessing/GenericByteData/GenericByteDataSinglePacket.h"
#include "Toolkits/Framework/Data/MediaDataVector.h"
#include "Toolkits/Framework/Data/VideoBlocks.h"
#include "Toolkits/Framework/Properties/Properties.h"

namespace NmToolkit {
namespace {

using namespace NmMediaProcessing;
using NmTimeStamp::CmTimeStamp;

constexpr std::uint32_t BadInput = 3;

enum class SmKind { Video, Audio, MetaData };

// A packet as one look under its lock shows it.
struct SmPacketView {
    explicit SmPacketView(const CmGenericByteData& packet) : data(packet.GetData(length, type)) {}
    std::uint64_t length = 0;
    std::uint32_t type = 0;
    const std::uint8_t* data;
};

// A stream packet and what its data object says of it. Where the body begins only the packet's own class knows.
struct SmStreamPacket {
    CmSharedPacket packet;
    SmPacketView view;
    SmKind kind;
    CmTimeStamp time;
    const std::uint8_t* body;
    std::uint64_t bodySize;
    bool isKeyFrame = false;
};

// Data objects hold only packets that own their bytes.
CmSharedPacket OwnCopy(CmSharedPacket packet) {
    if (packet->GetReleaseOnDestruction() && packet->IsBufferOwner()) return packet;
    return CmSharedPacket(new CmGenericByteData(*packet));
}

CmSharedPacket Copy(const std::uint8_t* bytes, std::uint64_t size) {
    const CmGenericByteData borrowed(bytes, size, SmAttach::OneThread);
    return CmSharedPacket(borrowed.IsEmpty() ? nullptr : new CmGenericByteData(borrowed));
}

CmSharedPacket TakeOver(CmMediaDataFactory::Bytes bytes, std::uint64_t size) {
    auto packet = std::make_unique<CmGenericByteData>(bytes.get(), size, SmAttach::TakeOver);
    if (packet->IsEmpty()) return CmSharedPacket();
    (void)bytes.release();
    return CmSharedPacket(packet.release());
}

// The first video packet of a multi packet, else its first audio packet, else its first metadata packet.
CmSharedPacket ChooseFrom(const SmPacketView& view) {
    const CmGenericByteDataMultiPacket multi(view.data, view.length, SmAttach::OneThread);
    void* data = nullptr;
    std::uint64_t length = 0;
    if (!multi.FindVideoPacket(data, length) && !multi.FindAudioPacket(data, length) &&
        !multi.FindMetadataPacket(data, length))
        return CmSharedPacket();
    return Copy(static_cast<const std::uint8_t*>(data), length);
}

template <class Packet>
std::optional<SmStreamPacket> DescribeAs(SmKind kind, CmSharedPacket packet, const SmPacketView& view) {
    const Packet stream(view.data, view.length, SmAttach::OneThread);
    const std::uint8_t* const body = stream.GetPayload();
    if (body == nullptr) return std::nullopt;
    SmStreamPacket described{std::move(packet), view, kind, {}, body, stream.GetPayloadLength()};
    if constexpr (std::is_same_v<Packet, CmGenericVideoStreamDataPacket>) {
        described.time = stream.GetEndTimeStamp();
        described.isKeyFrame = stream.IsKeyFrame();
    } else {
        described.time = stream.GetTimeStamp();
    }
    return described;
}

// Nothing for blocks, bare pictures, types that are no media and packets that end within the header of their type.
std::optional<SmStreamPacket> Describe(CmSharedPacket packet, SmPacketView view) {
    if (view.data != nullptr && view.type == SmPacketType::Multi) {
        packet = ChooseFrom(view);
        if (packet) view = SmPacketView(*packet);
    }
    if (!packet || view.data == nullptr) return std::nullopt;
    switch (view.type) {
        case SmPacketType::VideoStream:
            return DescribeAs<CmGenericVideoStreamDataPacket>(SmKind::Video, std::move(packet), view);
        case SmPacketType::AudioStream:
            return DescribeAs<CmGenericAudioStreamDataPacket>(SmKind::Audio, std::move(packet), view);
        case SmPacketType::MetaDataStream:
            return DescribeAs<CmGenericMetaDataStreamPacket>(SmKind::MetaData, std::move(packet), view);
        default:
            return std::nullopt;
    }
}

std::optional<SmStreamPacket> Describe(CmSharedPacket packet) {
    const SmPacketView view(*packet);
    return Describe(std::move(packet), view);
}

std::unique_ptr<CmMediaData_NEW> MakeItem(SmStreamPacket&& stream, CmSharedPropertySet properties) {
    return std::make_unique<CmMediaData_NEW>(std::move(stream.packet), stream.view.data, stream.view.length,
                                             stream.body, stream.bodySize, std::move(properties), stream.time,
                                             stream.time);
}

std::unique_ptr<ImData> MakeEmptyVector(const CmMediaDataFactory::SubProperties& subProperties,
                                        CmMediaDataFactory::Properties properties) {
    if (subProperties.size() > 1 || (subProperties.size() == 1 && subProperties.front()))
        NM_THROW(NmError::CmIntegrityError, "Sub-properties defined for empty media data!", BadInput);
    return std::make_unique<CmMediaDataVector_NEW>(CmSharedPropertySet(properties.release()));
}

void CheckCount(const CmMediaDataFactory::SubProperties& subProperties, std::size_t packets) {
    if (!subProperties.empty() && subProperties.size() != packets)
        NM_THROW(NmError::CmIntegrityError, "Invalid amount of properties defined!", BadInput);
}

[[noreturn]] void ThrowInvalidPointers() {
    NM_THROW(NmError::CmIntegrityError, "Invalid media data pointers given!", BadInput);
}

// What a packet becomes before its streams are looked at: itself, or the packets of the block that it is.
bool SplitIfBlock(const CmGenericByteData& packet, const SmPacketView& view, const CmTimeStamp& time, bool single,
                  std::vector<CmSharedPacket>& packets) {
    return !SmPacketType::IsBlock(view.type) || SplitVideoBlock(packet, time, single, packets);
}

// An item from a packet that owns its bytes.
std::unique_ptr<ImData> CreateItem(CmSharedPacket packet, const CmTimeStamp& time,
                                   CmMediaDataFactory::Properties properties) {
    const SmPacketView view(*packet);
    std::vector<CmSharedPacket> split;
    if (view.data == nullptr || !SplitIfBlock(*packet, view, time, true, split)) return nullptr;
    auto stream = split.empty() ? Describe(std::move(packet), view) : Describe(OwnCopy(split.front()));
    return stream ? MakeItem(std::move(*stream), CmSharedPropertySet(properties.release())) : nullptr;
}

}  // namespace

std::unique_ptr<ImData> CmMediaDataFactory::CreateSingleMediaData(const std::uint8_t* bytes, std::uint64_t size,
                                                                  const CmTimeStamp& time, Properties properties) {
    if ((bytes == nullptr) != (size == 0)) NM_THROW(NmError::CmIntegrityError, "Invalid media data given!", BadInput);
    if (bytes == nullptr) return CreateSingleMediaDataFromByteData(CmSharedPacket(), time, std::move(properties));
    CmSharedPacket packet = Copy(bytes, size);
    return packet ? CreateItem(std::move(packet), time, std::move(properties)) : nullptr;
}

std::unique_ptr<ImData> CmMediaDataFactory::CreateSingleMediaData(Bytes bytes, std::uint64_t size,
                                                                  const CmTimeStamp& time, Properties properties) {
    if ((bytes == nullptr) != (size == 0)) NM_THROW(NmError::CmIntegrityError, "Invalid media data given!", BadInput);
    if (bytes == nullptr) return CreateSingleMediaDataFromByteData(CmSharedPacket(), time, std::move(properties));
    CmSharedPacket packet = TakeOver(std::move(bytes), size);
    return packet ? CreateItem(std::move(packet), time, std::move(properties)) : nullptr;
}

std::unique_ptr<ImData> CmMediaDataFactory::CreateMediaDataFromPacket(const CmSharedByteBuffer& buffer,
                                                                      const CmTimeStamp& time, Properties properties) {
    const std::uint64_t size = buffer ? buffer->GetSize() : 0;
    return CreateSingleMediaData(buffer ? buffer->Release() : nullptr, size, time, std::move(properties));
}

std::unique_ptr<ImData> CmMediaDataFactory::CreateSingleMediaDataFromByteData(CmSharedPacket packet,
                                                                              const CmTimeStamp& time,
                                                                              Properties properties) {
    if (!packet) return std::make_unique<CmMediaData_NEW>(CmSharedPropertySet(properties.release()));
    if (packet->IsEmpty()) return nullptr;
    return CreateItem(OwnCopy(std::move(packet)), time, std::move(properties));
}

std::unique_ptr<ImData> CmMediaDataFactory::CreateMediaData(const std::vector<ByteRange>& ranges,
                                                            const CmTimeStamp& time, SubProperties subProperties,
                                                            Properties properties) {
    if (ranges.empty() || (ranges.size() == 1 && ranges.front() == ByteRange()))
        return MakeEmptyVector(subProperties, std::move(properties));
    CheckCount(subProperties, ranges.size());
    std::vector<CmSharedPacket> packets;
    packets.reserve(ranges.size());
    for (const auto& [bytes, size] : ranges) {
        if (bytes == nullptr || size == 0) ThrowInvalidPointers();
        packets.push_back(Copy(bytes, size));
        if (!packets.back()) return nullptr;
    }
    return CreateMediaData(packets, time, std::move(subProperties), std::move(properties));
}

std::unique_ptr<ImData> CmMediaDataFactory::CreateMediaData(const std::vector<CmSharedByteBuffer>& buffers,
                                                            const CmTimeStamp& time, SubProperties subProperties,
                                                            Properties properties) {
    if (buffers.empty() || (buffers.size() == 1 && !buffers.front()))
        return MakeEmptyVector(subProperties, std::move(properties));
    CheckCount(subProperties, buffers.size());
    std::vector<CmSharedPacket> packets;
    packets.reserve(buffers.size());
    for (const CmSharedByteBuffer& buffer : buffers) {
        if (!buffer || buffer->IsEmpty()) ThrowInvalidPointers();
        const std::uint64_t size = buffer->GetSize();
        packets.push_back(TakeOver(buffer->Release(), size));
        if (!packets.back()) return nullptr;
    }
    return CreateMediaData(packets, time, std::move(subProperties), std::move(properties));
}

std::unique_ptr<ImData> CmMediaDataFactory::CreateMediaData(const std::vector<CmSharedPacket>& packets,
                                                            const CmTimeStamp& time, SubProperties subProperties,
                                                            Properties properties) {
    if (packets.empty() || (packets.size() == 1 && !packets.front()))
        return MakeEmptyVector(subProperties, std::move(properties));
    CheckCount(subProperties, packets.size());
    if (packets.size() > 1)
        return CreateVector(packets, CmSharedPacket(), std::move(subProperties), std::move(properties));
    const SmPacketView view(*packets.front());
    std::vector<CmSharedPacket> split;
    if (view.data == nullptr || !SplitIfBlock(*packets.front(), view, time, false, split)) return nullptr;
    if (split.empty()) return CreateVector(packets, CmSharedPacket(), std::move(subProperties), std::move(properties));
    return CreateVector(split, packets.front(), std::move(subProperties), std::move(properties));
}

std::unique_ptr<ImData> CmMediaDataFactory::CreateVector(const std::vector<CmSharedPacket>& packets,
                                                         CmSharedPacket splitBlock, SubProperties subProperties,
                                                         Properties properties) {
    // The pictures of a block share what was given for the block.
    const Properties forLaterPictures(
        splitBlock && !subProperties.empty() && subProperties.front() ? subProperties.front()->Clone() : nullptr);
    std::vector<CmSharedMediaElement> items;
    items.reserve(packets.size());
    std::optional<SmKind> kind;
    CmTimeStamp begin, end;
    CmSharedPropertySet lastItemProperties;
    for (std::size_t index = 0; index < packets.size(); ++index) {
        if (!packets[index]) ThrowInvalidPointers();
        if (packets[index]->IsEmpty()) return nullptr;
        auto stream = Describe(OwnCopy(packets[index]));
        if (!stream) return nullptr;
        if (stream->kind == SmKind::Video && stream->isKeyFrame != (index == 0))
            NM_THROW(NmError::CmIntegrityError, "Invalid index and byte data relationship", BadInput);
        if (kind && *kind != stream->kind) return nullptr;
        // A skipped packet uses up its properties too.
        CmSharedPropertySet itemProperties(index < subProperties.size() ? subProperties[index].release()
                                           : forLaterPictures           ? forLaterPictures->Clone()
                                                                        : nullptr);
        if (index > 0 && stream->time <= end) continue;
        if (!kind) begin = stream->time;
        kind = stream->kind;
        end = stream->time;
        lastItemProperties = itemProperties;
        items.push_back(CmSharedMediaElement(MakeItem(std::move(*stream), std::move(itemProperties)).release()));
    }
    if (items.empty()) return nullptr;
    if (splitBlock && !mOriginalDataPropertyName.empty() && !splitBlock->IsPlainJPEG())
        properties = AddOriginalData(std::move(splitBlock), begin, end, std::move(properties));
    // Whoever asks a vector of one for its properties means those of the one.
    CmSharedPropertySet shared(properties.release());
    if (!shared && items.size() == 1) shared = lastItemProperties;
    const auto join =
        *kind == SmKind::Video ? CmMediaDataVector_NEW::SmJoin::Video : CmMediaDataVector_NEW::SmJoin::Never;
    return std::make_unique<CmMediaDataVector_NEW>(std::move(shared), std::move(items), join, begin, end);
}

CmMediaDataFactory::Properties CmMediaDataFactory::AddOriginalData(CmSharedPacket block, const CmTimeStamp& begin,
                                                                   const CmTimeStamp& end,
                                                                   Properties properties) const {
    block = OwnCopy(std::move(block));
    if (properties && properties->HasProperty(mOriginalDataPropertyName))
        NM_THROW(NmError::CmIntegrityError, "Properties already contain given property", BadInput);
    const CmSharedPropertySet clone(properties ? properties->Clone() : nullptr);
    auto data =
        std::make_unique<CmMediaData_NEW>(block, block->GetPayload(), block->GetPayloadLength(), clone, begin, end);
    std::unique_ptr<CmPropertySetWrapper> wrapper(new CmPropertySetWrapper(properties.release()));
    wrapper->SetProperty(mOriginalDataPropertyName, new CmDataProperty(data.release()));
    return wrapper;
}

}  // namespace NmToolkit
