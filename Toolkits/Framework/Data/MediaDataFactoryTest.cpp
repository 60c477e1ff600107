/*
 * Checks how the factory turns buffers, packets and blocks into media data objects, and how the
 * resulting vectors share, join and clone their bytes. Small helpers build the packets and
 * property sets, and the cases then look at item times, numeric properties and byte addresses.
 * Equal addresses stand for shared storage, different ones for a separate copy. Unusable packets
 * are expected to give null, contradictory arguments an integrity error whose text is compared.
 */
#include "Toolkits/Framework/Data/ToolkitMediaDataFactory.h"

#include <gmock/gmock.h>

#include <thread>

#include "MediaProcessing/GenericByteData/GenericByteDataBlock.h"
#include "MediaProcessing/GenericByteData/GenericByteDataSinglePacket.h"
#include "MediaProcessing/StreamAnalyzer/PacketsForTests.h"
#include "MediaProcessing/VideoCodecH264/H264ForTests.h"
#include "Primitives/Error/Error.h"
#include "Toolkits/Framework/Data/MediaDataVector.h"
#include "Toolkits/Framework/Properties/Properties.h"

using namespace NmToolkit;
using namespace NmMediaProcessing;
using NmTimeStamp::CmTimeStamp;
using testing::ElementsAre;

namespace {

// Builds a packet of the given type with the payload "body". Only video uses keyFrame; the other
// types leave it unread.
template <class Packet>
CmSharedPacket MakePacket(std::int64_t time, bool keyFrame = true) {
    constexpr bool isVideo = std::is_same_v<Packet, CmGenericVideoStreamDataPacket>;
    std::unique_ptr<Packet> packet;
    if constexpr (std::is_default_constructible_v<Packet>)
        packet = std::make_unique<Packet>();
    else
        packet = std::make_unique<Packet>(true);
    packet->SetReleaseOnDestruction(true);
    EXPECT_TRUE(packet->Allocate(4));
    EXPECT_TRUE(packet->SetPayload(reinterpret_cast<const std::uint8_t*>("body"), 4));
    if constexpr (isVideo) {
        packet->SetCodec(SmVideoCodec::H264);
        packet->SetKeyFrame(keyFrame);
        // Video gets the time as its end time stamp, the other types as their time stamp. The
        // tests read both back as the item's begin time.
        packet->SetEndTimeStamp(CmTimeStamp(time));
    } else {
        packet->SetTimeStamp(CmTimeStamp(time));
    }
    return CmSharedPacket(packet.release());
}
// These are function pointers, which do not carry default arguments, so each call has to pass
// keyFrame, even for audio and metadata.
const auto MakeVideo = MakePacket<CmGenericVideoStreamDataPacket>;
const auto MakeAudio = MakePacket<CmGenericAudioStreamDataPacket>;
const auto MakeMetaData = MakePacket<CmGenericMetaDataStreamPacket>;

CmSharedPacket Share(const Bytes& bytes) { return CmSharedPacket::Make(CmGenericByteData(bytes.data(), bytes.size())); }

Bytes KeyPicture() { return NmH264::Sps() + NmH264::Pps() + NmH264::Idr(); }

// Four pictures, 40 ms apart from 100 ms on.
CmSharedPacket MakeBlock() {
    // The range from 100 to 260 is split over 4 pictures: (260 - 100) / 4 = 40 ms each, which
    // gives the starts 100, 140, 180 and 220.
    return Share(Block(SmPacketType::H264Block, 0, 100, 260, 4,
                       KeyPicture() + NmH264::Slice(1) + NmH264::Slice(2) + NmH264::Slice(3)));
}

// Makes a vector of two pictures. The first has time 1 and the given bytes, the second only the
// byte 7, so callers control through the first picture, the codec and the second time how joining
// turns out.
std::unique_ptr<ImData> MakeGroup(const Bytes& keyPicture, std::uint32_t codec = SmVideoCodec::H264,
                                  std::int64_t secondTime = 2) {
    return CmMediaDataFactory().CreateMediaData(
        {Share(Picture(1, 1, 1, 0, keyPicture, codec)), Share(Picture(1, secondTime, 2, 0, {7}, codec))}, CmTimeStamp(),
        {}, nullptr);
}

std::unique_ptr<ImPropertySet> With(const std::string& name, std::int64_t value) {
    auto set = std::make_unique<CmPropertySet>();
    set->SetProperty(name, new CmInt64Property(value));
    return set;
}

// Gives -1 for a missing property and for one of another type. The tests store only positive
// numbers, so -1 cannot be mistaken for a value.
std::int64_t NumberIn(const ImData& data, const std::string& name) {
    const auto* property = dynamic_cast<const ImInt64Property*>(data.GetProperty(name));
    return property != nullptr ? property->GetValue() : -1;
}

CmMediaDataFactory::SubProperties Each(std::initializer_list<std::int64_t> values) {
    CmMediaDataFactory::SubProperties all;
    for (const std::int64_t value : values) all.push_back(With("own", value));
    return all;
}

// The cast to a reference throws std::bad_cast for anything but a vector, so a wrong result fails
// the test instead of giving an empty list.
std::vector<std::int64_t> TimesOf(const ImData& data) {
    std::vector<std::int64_t> times;
    for (const ImMediaData* item : dynamic_cast<const ImMediaDataVector&>(data).GetMediaDataVector())
        times.push_back(item->GetBeginTimeStamp());
    return times;
}

// Returns the message of the integrity error that the work throws, or an empty text if it throws
// nothing, so a missing error shows up as a mismatch. Other exceptions pass through.
template <class Work>
std::string TextOf(Work&& work) {
    try {
        work();
    } catch (const NmError::CmIntegrityError& error) {
        EXPECT_EQ(error.GetErrorCode(), NmError::CmIntegrityErrorCode::InvalidInput);
        return error.what();
    }
    return "";
}

}  // namespace

TEST(MediaDataFactory, MovesABufferWithoutCopyingIt) {
    const CmSharedPacket packet = MakeAudio(1234, true);
    const auto buffer = CmMediaDataByteBufferFactory::CreateMediaDataByteBuffer(packet->GetData(), packet->GetLength());
    // Read before the call, because the factory takes the bytes out of the buffer. The clone must
    // still show this address, which proves that neither the factory nor Clone copied them.
    const std::uint8_t* bytes = buffer->GetData();
    const auto data = CmMediaDataFactory().CreateMediaDataFromPacket(buffer, CmTimeStamp(), With("own", 1));
    EXPECT_TRUE(buffer->IsEmpty());
    const std::unique_ptr<ImData> clone(data->Clone());
    EXPECT_EQ(clone->GetDataPointer(), bytes);
    const auto& media = dynamic_cast<const ImMediaData&>(*clone);
    EXPECT_EQ(std::string(media.GetMediaBodyPointer(), media.GetMediaBodyPointer() + media.GetMediaBodySize()), "body");
    EXPECT_EQ(media.GetBeginTimeStamp(), 1234);
    EXPECT_EQ(NumberIn(media, "own"), 1);
}

TEST(MediaDataFactory, AnItemWithoutBytesHasOnlyProperties) {
    const auto data = CmMediaDataFactory().CreateMediaDataFromPacket({}, CmTimeStamp(), With("own", 1));
    EXPECT_EQ(data->GetDataSize(), 0u);
    EXPECT_EQ(data->GetDataPointer(), nullptr);
    EXPECT_EQ(NumberIn(*data, "own"), 1);
}

TEST(MediaDataFactory, AListWithoutBytesGivesAnEmptyVector) {
    using Buffers = std::vector<CmSharedByteBuffer>;
    const auto emptied = CmMediaDataByteBufferFactory::CreateMediaDataByteBuffer(8);
    emptied->Release();
    // No buffers, one null handle, and one real buffer whose bytes were released all count as
    // having no bytes. The sub-properties are sized to match, so their number is no reason to
    // throw.
    for (const Buffers& buffers : {Buffers(), Buffers(1), Buffers{emptied}}) {
        const auto data = CmMediaDataFactory().CreateMediaData(
            buffers, CmTimeStamp(), CmMediaDataFactory::SubProperties(buffers.size()), With("whole", 7));
        EXPECT_THAT(TimesOf(*data), ElementsAre());
        EXPECT_EQ(NumberIn(*data, "whole"), 7);
    }
}

TEST(MediaDataFactory, ChoosesTheVideoOfAMultiPacket) {
    const CmSharedPacket audio = MakeAudio(1, true), video = MakeVideo(2, false);
    std::vector<std::uint8_t> multi{0xFE, 0xF0, 0, 0, 0, 0, 0, 2, 0, 0, 0, 0, 0, 0, 0, 0};
    for (const CmSharedPacket& packet : {audio, video})
        multi.insert(multi.end(), packet->GetData(), packet->GetData() + packet->GetLength());
    const auto data = CmMediaDataFactory().CreateSingleMediaData(multi.data(), multi.size(), CmTimeStamp(), nullptr);
    ASSERT_NE(data, nullptr);
    // The audio comes first and has time 1, so time 2 and the video's length show that the choice
    // is not simply the first packet.
    EXPECT_EQ(data->GetBeginTimeStamp(), 2);
    EXPECT_EQ(data->GetDataSize(), video->GetLength());
}

TEST(MediaDataFactory, GivesAPacketThatIsNotLaterTheNextFreeMillisecond) {
    const auto data =
        CmMediaDataFactory().CreateMediaData({MakeAudio(10, true), MakeAudio(10, true), MakeAudio(20, true)},
                                             CmTimeStamp(), Each({1, 2, 3}), With("whole", 7));
    // The second 10 is not later than the first and becomes 11; 20 is later than 11 and stays.
    EXPECT_THAT(TimesOf(*data), ElementsAre(10, 11, 20));
    const auto items = dynamic_cast<const ImMediaDataVector&>(*data).GetMediaDataVector();
    EXPECT_EQ(NumberIn(*items[1], "own"), 2);
    EXPECT_EQ(NumberIn(*data, "whole"), 7);
    EXPECT_EQ(data->GetEndTimeStamp(), 20);
}

TEST(MediaDataFactory, KeepsEveryPictureOfARecord) {
    const auto key = [](std::int64_t time) { return MakeVideo(time, true); };
    const auto picture = [](std::int64_t time) { return MakeVideo(time, false); };
    const struct {
        const char* name;
        std::vector<CmSharedPacket> packets;
        // The expected times, which must rise by at least 1 ms. For 1, 1, 1, 3 the repeats become
        // 2 and 3, so the last 3 is no longer later and becomes 4. For 0, 120, 40, 160 the 40
        // becomes 121, and 160 still fits.
        std::vector<std::int64_t> times;
    } cases[] = {{"a group", {key(1), picture(2), picture(3)}, {1, 2, 3}},
                 {"a record that continues a group", {picture(4), picture(5)}, {4, 5}},
                 {"several key frames", {key(1), key(2), key(3)}, {1, 2, 3}},
                 {"repeated times", {key(1), picture(1), picture(1), picture(3)}, {1, 2, 3, 4}},
                 {"times in display order", {key(0), picture(120), picture(40), picture(160)}, {0, 120, 121, 160}}};
    for (const auto& c : cases) {
        const auto data = CmMediaDataFactory().CreateMediaData(c.packets, CmTimeStamp(), {}, nullptr);
        ASSERT_NE(data, nullptr) << c.name;
        EXPECT_EQ(TimesOf(*data), c.times) << c.name;
        EXPECT_EQ(data->GetEndTimeStamp(), c.times.back()) << c.name;
        // Even an item with a moved time must point at its source packet: the new time lives in
        // the item, and the packet keeps its own.
        const auto items = dynamic_cast<const ImMediaDataVector&>(*data).GetMediaDataVector();
        for (std::size_t i = 0; i < items.size(); ++i)  // Signatures cover the stored bytes.
            EXPECT_EQ(items[i]->GetDataPointer(), c.packets[i]->GetData()) << c.name;
    }
}

TEST(MediaDataFactory, AVectorOfOneItemHasTheItemsProperties) {
    const auto one = CmMediaDataFactory().CreateMediaData({MakeVideo(5, true)}, CmTimeStamp(), Each({9}), nullptr);
    EXPECT_THAT(TimesOf(*one), ElementsAre(5));
    EXPECT_EQ(NumberIn(*one, "own"), 9);
}

TEST(MediaDataFactory, SplitsABlockAndKeepsItForSigning) {
    CmMediaDataFactory factory;
    factory.SetOriginalDataPropertyName("block");
    const CmSharedPacket block = MakeBlock();
    const auto data = factory.CreateMediaData({block}, CmTimeStamp(std::int64_t{100}), Each({9}), With("whole", 7));
    EXPECT_THAT(TimesOf(*data), ElementsAre(100, 140, 180, 220));
    // One set was given for the one packet, and each of the four items cut from it has its value.
    for (const ImMediaData* item : dynamic_cast<const ImMediaDataVector&>(*data).GetMediaDataVector())
        EXPECT_EQ(NumberIn(*item, "own"), 9);
    const auto* original = dynamic_cast<const ImDataProperty*>(data->GetProperty("block"));
    ASSERT_NE(original, nullptr);
    EXPECT_EQ(original->GetValue()->GetDataPointer(), block->GetData());
    EXPECT_EQ(NumberIn(*data, "whole"), 7);
    // The caller's set already uses the name under which the factory stores the block. That is an
    // error, not an overwrite.
    EXPECT_EQ(TextOf([&] { factory.CreateMediaData({MakeBlock()}, CmTimeStamp(), {}, With("block", 1)); }),
              "Properties already contain given property");
}

TEST(MediaDataFactory, ReturnsNullForAnUnusablePacket) {
    CmMediaDataFactory factory;
    const std::uint8_t bytes[5] = {};
    EXPECT_EQ(factory.CreateSingleMediaData(bytes, 5, CmTimeStamp(), With("a", 1)), nullptr);
    EXPECT_EQ(factory.CreateSingleMediaData(std::make_unique<std::uint8_t[]>(5), 5, CmTimeStamp(), nullptr), nullptr);
    const std::uint8_t videoWithoutItsHeader[] = {0, 0x10, 0, 0, 0, 8, 0, 10};
    EXPECT_EQ(factory.CreateSingleMediaData(videoWithoutItsHeader, 8, CmTimeStamp(), nullptr), nullptr);
    EXPECT_EQ(factory.CreateMediaData({MakeAudio(1, true), MakeMetaData(2, true)}, CmTimeStamp(), {}, nullptr),
              nullptr);
    EXPECT_EQ(factory.CreateMediaData({MakeVideo(1, true), MakeBlock()}, CmTimeStamp(), {}, nullptr), nullptr);
    EXPECT_EQ(
        factory.CreateMediaData(std::vector<CmMediaDataFactory::ByteRange>{{bytes, 5}}, CmTimeStamp(), {}, nullptr),
        nullptr);
}

TEST(MediaDataFactory, ThrowsForContradictoryArguments) {
    CmMediaDataFactory factory;
    using Packets = std::vector<CmSharedPacket>;
    using Buffers = std::vector<CmSharedByteBuffer>;
    const std::uint8_t byte = 0;
    EXPECT_EQ(TextOf([&] { factory.CreateSingleMediaData(&byte, 0, CmTimeStamp(), nullptr); }),
              "Invalid media data given!");
    EXPECT_EQ(TextOf([&] { factory.CreateMediaData(Packets{}, CmTimeStamp(), Each({1}), nullptr); }),
              "Sub-properties defined for empty media data!");
    EXPECT_EQ(TextOf([&] {
                  factory.CreateMediaData(Packets{MakeAudio(1, true)}, CmTimeStamp(), Each({1, 2}), nullptr);
              }),
              "Invalid amount of properties defined!");
    // The only entry is a null handle, yet it counts as one, so two sets do not match it.
    EXPECT_EQ(TextOf([&] {
                  factory.CreateMediaData(Packets(1), CmTimeStamp(), Each({1, 2}), nullptr);
              }),
              "Invalid amount of properties defined!");
    EXPECT_EQ(TextOf([&] { factory.CreateMediaData(Buffers(2), CmTimeStamp(), Each({1}), nullptr); }),
              "Invalid media data pointers given!");
    EXPECT_EQ(TextOf([&] { CmMediaDataByteBufferFactory::CreateMediaDataByteBuffer(&byte, 0); }),
              "Invalid external byte pointer and length given");
}

TEST(MediaDataVector, ClonesShareTheBlockOnceItIsJoined) {
    const auto data = MakeGroup(KeyPicture());
    // Cloned before the bytes are first asked for, so it has no block to share and later joins its
    // own. The late clone copies the handle of the finished block.
    const std::unique_ptr<ImData> early(data->Clone());
    const std::uint8_t* block = data->GetDataPointer();
    EXPECT_NE(block, nullptr);
    EXPECT_EQ(data->GetDataPointer(), block);
    const std::unique_ptr<ImData> late(data->Clone());
    EXPECT_EQ(late->GetDataPointer(), block);
    EXPECT_NE(early->GetDataPointer(), block);
}

TEST(MediaDataVector, HasNoBytesIfItCannotBeJoined) {
    // None of these can become a block: a first picture that holds only the byte 7, with either
    // codec, audio alone, and a video packet that is not a key frame.
    for (const auto& data : {MakeGroup({7}), MakeGroup({7}, SmVideoCodec::MPEG2),
                             CmMediaDataFactory().CreateMediaData({MakeAudio(1, true)}, CmTimeStamp(), {}, nullptr),
                             CmMediaDataFactory().CreateMediaData({MakeVideo(2, false)}, CmTimeStamp(), {}, nullptr)}) {
        EXPECT_EQ(data->GetDataSize(), 0u);
        EXPECT_EQ(data->GetDataPointer(), nullptr);
    }
}

TEST(MediaDataVector, JoinsPicturesWhoseTimesFall) {
    // The first picture has time 1 and the second 0, so the second item moves to 2. The block must
    // end at 2 as well, which shows that the join uses the item's time and not the one in its
    // packet.
    const auto data = MakeGroup(KeyPicture(), SmVideoCodec::H264, /*secondTime=*/0);
    const CmGenericVideoByteDataBlock block(data->GetDataPointer(), data->GetDataSize());
    EXPECT_EQ(block.GetNumberOfImages(), 2u);
    EXPECT_EQ(block.GetEndTimeStamp(), CmTimeStamp(std::int64_t{2}));
}

TEST(MediaDataVector, ThreadsShareOneBlock) {
    const auto data = MakeGroup(KeyPicture());
    // Each thread writes only its own slot, and the slots are read after all threads have been
    // joined, so the array needs no lock.
    const std::uint8_t* blocks[4];
    std::vector<std::thread> threads;
    for (auto& block : blocks)
        threads.emplace_back([&] {
            const std::unique_ptr<ImData> clone(data->Clone());  // Another thread may be joining the elements.
            block = data->GetDataPointer();
        });
    for (std::thread& thread : threads) thread.join();
    EXPECT_THAT(blocks, testing::Each(data->GetDataPointer()));
    EXPECT_NE(blocks[0], nullptr);
}

TEST(MediaDataVector, OwningVectorsCloneDeeply) {
    std::vector<std::unique_ptr<ImMediaData>> elements;
    elements.push_back(std::make_unique<CmMediaData>(CmSharedPropertySet(With("own", 4).release())));
    const ImMediaData* element = elements.front().get();
    auto vector = std::make_unique<CmMediaDataVector>(std::move(elements), CmTimeStamp(std::int64_t{1}),
                                                      CmTimeStamp(std::int64_t{2}), With("whole", 5));
    EXPECT_THAT(vector->GetMediaDataVector(), ElementsAre(element));
    const std::unique_ptr<ImData> clone(vector->Clone());
    // With the original gone, the clone can answer only from its own copies of the elements and
    // properties.
    vector.reset();
    EXPECT_EQ(NumberIn(*clone, "whole"), 5);
    EXPECT_EQ(NumberIn(*dynamic_cast<const ImMediaDataVector&>(*clone).GetMediaDataVector().front(), "own"), 4);
    EXPECT_EQ(clone->GetDataSize(), 0u);
}
