// A host records groups of pictures as several records through the database's port, and then plays and exports them.
#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <memory>

#include "DatabaseRecorder.h"
#include "Host.h"
#include "Testing/ClipTimes.h"
#include "Testing/DataItems.h"
#include "Testing/PacketData.h"
#include "Testing/TemporaryFolder.h"
#include "Toolkits/Export/ExportsForTests.h"

namespace {

using namespace NmExamples;
using namespace NmTesting;
using namespace NmToolkit;

using CmPictures = std::vector<std::vector<std::uint8_t>>;

// Gives the three planes one after the other without padding, the layout of ffmpeg's raw yuv420p,
// so that the result can be compared with mPictures byte for byte. A picture of 64 by 48 takes
// 3072 + 768 + 768 = 4608 bytes.
std::vector<std::uint8_t> PixelsOf(const ImImage& image) {
    std::vector<std::uint8_t> pixels;
    for (std::uint64_t plane = 0; plane < 3; ++plane)
        for (std::uint64_t row = 0; row < image.GetPlaneHeight(plane); ++row) {
            // The stride can be larger than the width, so rows are copied one by one.
            const std::uint8_t* const begin = image.GetPlaneData(plane) + row * image.GetPlaneRowStride(plane);
            pixels.insert(pixels.end(), begin, begin + image.GetPlaneWidth(plane));
        }
    return pixels;
}

class StoredGroups : public testing::Test {
protected:
    static constexpr int Length = 60;

    // Each record has at most that many pictures. A record with metadata follows each of them.
    std::string Record(const std::string& table, std::size_t picturesPerRecord) {
        CmDatabaseConnection connection(mPort);
        CmTableRecorder recorder(connection, mFolder / "bank", table, SmSigning::On);
        std::vector<std::unique_ptr<CmPacketData>> owned;
        std::vector<ImMediaData*> record;
        const auto store = [&] {
            // The clip begins with a key frame, which calls this before anything has been
            // collected.
            if (record.empty()) return;
            recorder.Add(record);
            // One more than the begin of the last picture, so the metadata comes after the record
            // that it follows.
            const std::int64_t time = record.back()->GetBeginTimeStamp() + 1;
            CmPacketData metadata(MakeMetadataPacket("<at>" + std::to_string(time) + "</at>", time));
            recorder.Add({&metadata});
            // This drops only the pointers; the packets stay in owned until the function ends.
            record.clear();
        };
        for (const SmClipPacket& packet : mClip) {
            // A key frame opens a new record even if the last one is not full, so no record spans
            // two groups. With 7 pictures per record, a group of 30 becomes 7 + 7 + 7 + 7 + 2.
            if (packet.keyFrame || record.size() == picturesPerRecord) store();
            record.push_back(owned.emplace_back(std::make_unique<CmPacketData>(packet)).get());
        }
        // The last pictures have no key frame after them that would store them.
        store();
        recorder.Close();
        // The description refers to mServer and can be used as long as the fixture lives.
        return Describe("source", "qvks",
                        "<get_source>" + mServer.Refer() + "<table><name>" + table + "</name></table></get_source>");
    }
    CmPictures DecodeFile(const std::vector<std::string>& input) {
        std::vector<std::string> arguments = input;
        // Passthrough keeps ffmpeg from doubling or dropping pictures to even out the rate, which
        // would spoil the comparison. The raw file is overwritten by the next call.
        arguments.insert(arguments.end(),
                         {"-vsync", "passthrough", "-pix_fmt", "yuv420p", "-f", "rawvideo", "-y", mFolder / "raw"});
        RunFfmpeg(arguments);
        const std::string bytes = ReadText(mFolder / "raw");
        CmPictures pictures;
        // The raw file has no marks between pictures, so it is cut by the size of the first
        // reference picture. An incomplete rest is left out.
        for (std::size_t at = 0, size = mPictures.front().size(); at + size <= bytes.size(); at += size)
            pictures.emplace_back(bytes.begin() + static_cast<std::ptrdiff_t>(at),
                                  bytes.begin() + static_cast<std::ptrdiff_t>(at + size));
        return pictures;
    }
    std::unique_ptr<ImData> Export(const std::string& provider, const std::string& settings,
                                   const std::string& source) {
        // The span reaches from the first picture to the end of the last one.
        const CmToolkit<ImExportToolkit> toolkit(DescribeExport(
            provider, NmTesting::DescribeSpan(0, Length * PictureInterval) + settings + DescribeTrack(source)));
        ImData* result = nullptr;
        std::string text;
        EXPECT_EQ(toolkit->Export(result, &text), StatusSuccess) << provider;
        // Each export replaces the text of the one before, so it must be used before the next
        // call.
        mExported = text;
        return std::unique_ptr<ImData>(result);
    }

    // The order of the members matters: the server needs the folder and the port, and the
    // reference pictures need the clip. In reverse, the server ends before its folder is removed.
    const CmTemporaryFolder mFolder;
    const std::uint16_t mPort = FindFreePort();
    const CmRegistration mServer{
        "database", Describe("source", "qvks",
                             "<database_server><banks><bank><path>" + (mFolder / "bank") +
                                 "</path></bank></banks><socket_communication><port_number>" + std::to_string(mPort) +
                                 "</port_number></socket_communication></database_server>")};
    const CmClip mClip = MakeVideoClip({.width = 64, .height = 48, .pictures = Length, .groupLength = 30});
    // The reference is decoded by ffmpeg directly from the clip, without the database.
    const CmPictures mPictures = DecodeWithFfmpeg(mClip);
    std::string mExported;
};

TEST_F(StoredGroups, PlayStepAndExportLikeWholeOnes) {
    for (const std::size_t picturesPerRecord : {1, 7}) {
        SCOPED_TRACE(picturesPerRecord);
        const std::string number = std::to_string(picturesPerRecord);
        const std::string source = Record("gate" + number, picturesPerRecord);

        const CmToolkit<ImPlaybackSourceToolkit> decoder(
            Describe("source", "zkr", "<video_decoder>" + source + "</video_decoder>"));
        decoder->ConnectSimple(Timeout);
        // The assertions leave only this function, so the loops below go on after a failure and
        // report further pictures by their index.
        const auto expectPicture = [&](std::uint32_t status, int index) {
            ASSERT_EQ(status, StatusSuccess) << index;
            ImData* data = nullptr;
            ASSERT_EQ(decoder->GetData(data), StatusSuccess) << index;
            const std::unique_ptr<ImData> picture(data);
            EXPECT_EQ(picture->GetBeginTimeStamp(), TimeOf(index));
            EXPECT_EQ(PixelsOf(dynamic_cast<const ImImage&>(*picture)), mPictures[static_cast<std::size_t>(index)]);
        };
        for (int i = 0; i < Length; ++i) expectPicture(i == 0 ? decoder->MoveFirst() : decoder->MoveNext(), i);
        // The failed step must leave the position on picture 59, because the way back begins with
        // 58.
        EXPECT_EQ(decoder->MoveNext(), StatusNone);
        for (int i = Length - 2; i >= 0; --i) expectPicture(decoder->MovePrevious(), i);
        // The jumps go back and forth between the two groups: into the middle of the second, to
        // the last picture of the first, to a key frame, to the very end and to the second record
        // of the first group.
        for (const int i : {45, 29, 30, 59, 8}) expectPicture(decoder->MoveTo(TimeOf(i), MoveToMode::Time), i);

        const std::string film = mFolder / (number + ".mkv"), images = mFolder / ("images" + number);
        Export("mkv", "<file>" + film + "</file>", source);
        EXPECT_EQ(DecodeFile({"-i", film}), mPictures);
        Export("qvsi", "<codec_name>bitmap</codec_name><directory>" + images + "</directory>", source);
        // The pictures are converted to bitmaps and back, which can change pixels, so only their
        // number is compared.
        EXPECT_EQ(DecodeFile({"-pattern_type", "glob", "-i", images + "/*.bmp"}).size(), mPictures.size());

        Export("qvks",
               "<bank_path>" + (mFolder / ("case" + number)) +
                   "</bank_path><table><name>gate</name></table><signing recorded_signatures='include'/>",
               source);
        // The text of the last export is itself the description of a source that plays the
        // exported table.
        const CmToolkit<ImPlaybackSourceToolkit> exported(mExported);
        exported->ConnectSimple(Timeout);
        CmPictures packets;
        for (auto status = exported->MoveFirst(); status == StatusSuccess; status = exported->MoveNext()) {
            ImData* data = nullptr;
            ASSERT_EQ(exported->GetData(data), StatusSuccess);
            const std::unique_ptr<ImData> record(data);
            for (const ImMediaData* packet : ElementsOf(*record))
                packets.emplace_back(packet->GetDataPointer(), packet->GetDataPointer() + packet->GetDataSize());
        }
        // Packets are compared without regard to the records they came in. Metadata packets are
        // collected too, but no packet of the clip equals them, so they do not disturb the count.
        for (const SmClipPacket& packet : mClip)
            EXPECT_EQ(std::count(packets.begin(), packets.end(), packet.bytes), 1) << packet.time;
    }
}

}  // namespace
