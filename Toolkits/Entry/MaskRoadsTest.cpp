// No way from a source with a privacy mask to a host may lose the mask. The table in Toolkits/Processing/README.md says
// who draws masks and who passes them on, and this test walks it with the public interfaces alone.
#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <tuple>

#include "Testing/DataItems.h"
#include "Testing/ImageServer/StandInImageServer.h"
#include "Testing/MobileServer/StandInMobileServer.h"
#include "Testing/ToolkitPage.h"
#include "Toolkits/Audio/ListenerForTests.h"
#include "Toolkits/Entry/RoadsForTests.h"
#include "Toolkits/Export/ExportsForTests.h"
#include "Toolkits/Fork/ForksForTests.h"
#include "Toolkits/Renderer/Toolkit/HostForTests.h"

namespace {

using namespace NmTesting;
using namespace NmToolkit;

// Serves white video with a privacy mask, leads it through chains of toolkits, and looks at the
// far end whether an item is black where the mask lies or still carries the mask as a property.
// CmMaskedCamera is the server, ListRoads supplies the chains, and CmMaskRoad reads what comes out
// of them live or from the recording. IsProtected gives the verdict; as the video is white, a
// place that was not masked is bright. Further tests change the mask while a fork still holds
// older pictures, and follow masks to the renderer, exports, a recorder, an index client and an
// audio host.
constexpr int Length = 20, LastGroup = 15;

// White video with a mask on one of eight rows.
std::vector<SmServedRecord> MakeMaskedRecords(int maskedRow = 0) {
    // Static, so the clip is encoded once although many cameras are made. The masks are put on the
    // records, which are built anew in each call.
    static const CmClip clip =
        MakeVideoClip({.width = 64, .height = 48, .pictures = Length, .source = "color=c=white"});
    auto records = GroupIntoRecords(clip);
    for (SmServedRecord& record : records) record.mask = MakeMaskXml(8, maskedRow);
    return records;
}

// Damaged keeps the packet but spoils its end; Lost removes the packet, so the pictures that build
// on it arrive without it.
enum class SmKeyFrame { Damaged, Lost };
// In the middle the mask moves from the bottom to the top, and the bottom becomes black. Without the end of the key
// frame there, a decoder fills the bottom from the white pictures before.
std::vector<SmServedRecord> MakeRecordsWithMovingMask(SmKeyFrame keyFrame) {
    constexpr int middle = Length / 2;
    static const CmClip changed = MakeVideoClip({.width = 64,
                                                 .height = 48,
                                                 .pictures = Length - middle,
                                                 .beginTime = TimeOf(middle),
                                                 .filters = "drawbox=y=32:h=16:w=64:c=black:t=fill"});
    // Until the middle the mask hides white at the bottom. A decoder that fills gaps from those
    // pictures would bring this white back where the new mask no longer covers it.
    auto records = MakeMaskedRecords(/*maskedRow=*/7);
    auto changedRecords = GroupIntoRecords(changed);
    for (SmServedRecord& record : changedRecords) record.mask = MakeMaskXml(8, 0);
    auto& packets = changedRecords.front().packets;
    // The first packet of the changed records is their key frame. Damage overwrites its last
    // fifth, 200 bytes of 1000 for example, and leaves its beginning and its size as they were.
    if (keyFrame == SmKeyFrame::Lost)
        packets.erase(packets.begin());
    else
        std::fill(packets[0].end() - static_cast<std::ptrdiff_t>(packets[0].size() / 5), packets[0].end(), 0x55);
    // Overwrites as many records at the end as the second clip has, so both clips must be grouped
    // alike for the times to continue without a gap or an overlap.
    std::copy(changedRecords.begin(), changedRecords.end(), records.end() - std::ssize(changedRecords));
    return records;
}

// A missing property makes the cast yield null. An empty mask counts as none, because it would
// hide nothing.
bool CarriesMask(const ImData& data) {
    const auto* const mask = dynamic_cast<const ImPrivacyMaskProperty*>(data.GetProperty(PropertyKeys::PrivacyMask));
    return mask != nullptr && !mask->IsEmpty(/*removableLifted=*/false);
}

enum class SmPlace { Top, Bottom };

bool IsBlack(const ImData& item, SmPlace place) {
    const bool isTop = place == SmPlace::Top;
    if (const auto* const image = dynamic_cast<const ImImage*>(&item)) {
        const std::uint64_t rows = image->GetPlaneHeight(0);  // A damaged picture may be empty.
        // The offset of the last row is (rows - 1) strides, 47 strides for 48 rows. The limit of
        // 50 is well above video black, which is 16 in limited range, so coding losses do not
        // matter.
        return rows == 0 || image->GetPlaneData(0)[isTop ? 0 : (rows - 1) * image->GetPlaneRowStride(0)] < 50;
    }
    // The cast to a reference throws for items that are neither pictures nor media data, so they
    // cannot pass as masked.
    const auto& packet = dynamic_cast<const ImMediaData&>(item);
    const std::uint8_t* const bytes = packet.GetDataPointer();
    // The packet is header and body together; what is not body is the length of the header.
    const SmClipPacket coded{.bytes = {bytes, bytes + packet.GetDataSize()},
                             .headerLength = packet.GetDataSize() - packet.GetMediaBodySize()};
    // The packet is decoded by itself, so this suits only packets that need no other. If no
    // picture comes out, at() throws.
    const std::vector<std::uint8_t> picture = DecodeWithFfmpeg({coded}, "gray").at(0);
    // In gray there is one byte for a pixel: the first is the top left corner, the last the bottom
    // right one.
    return (isTop ? picture.front() : picture.back()) < 50;
}
// Takes one argument, so that it can stand in the tables of checks as a function pointer.
bool IsMaskDrawn(const ImData& item) { return IsBlack(item, SmPlace::Top); }

// Returns true for a picture that is masked, and for a coded one that is masked or has its mask with it.
bool IsProtected(const ImData& item, SmPlace place) {
    // For a decoded picture the mask property does not count; the pixels themselves must be black,
    // as a host would show them.
    if (dynamic_cast<const ImImage*>(&item) != nullptr) return IsBlack(item, place);
    // A mask on the item as a whole covers its packets, so they need not be decoded.
    if (CarriesMask(item)) return true;
    if (dynamic_cast<const ImMediaDataVector*>(&item) == nullptr) return IsBlack(item, place);
    const auto packets = ElementsOf(item);
    // Without a common mask, a single packet that has neither its own mask nor a black place fails
    // the whole item.
    return std::all_of(packets.begin(), packets.end(),
                       [&](const ImMediaData* packet) { return CarriesMask(*packet) || IsBlack(*packet, place); });
}
// An overload and not a default argument, because AwaitUpdate takes a pointer to a function with
// one parameter.
bool IsProtected(const ImData& item) { return IsProtected(item, SmPlace::Top); }

class CmMaskedCamera {
public:
    explicit CmMaskedCamera(std::vector<SmServedRecord> records = MakeMaskedRecords())
        : mId(mServer.AddDevice({.records = std::move(records)})) {}

    std::string Describe() const { return mServer.GetDescription(mId); }
    // A server that is not asked for masks masks the video itself, or sends none.
    bool WasAskedForMasks() const {
        // Looks through the connect requests received so far, and one that asked for masks is
        // enough. The answer therefore only makes sense after a source has connected.
        const auto requests = mServer.GetRequests("connect");
        return std::any_of(requests.begin(), requests.end(), [](const SmServerRequest& request) {
            return request.Find("clientcapabilities/privacymask") == "yes";
        });
    }

private:
    // Must be declared before mId, whose initializer already adds the device to the server.
    CmStandInImageServer mServer;
    const std::string mId;
};

// Goes on after an error, which damaged video may cause.
template <class Call>
std::unique_ptr<ImData> ReadSound(const Call& call) {
    // Stays null if the call throws before it delivers, and callers skip such a result. Errors of
    // other kinds are not caught and fail the test.
    ImData* data = nullptr;
    try {
        call(data);
    } catch (const ImStreamError&) {
    }
    return std::unique_ptr<ImData>(data);
}

class CmMaskRoad : public testing::TestWithParam<SmRoad> {
protected:
    // Returns what a host gets that asks for masks, or one that does not.
    std::vector<std::unique_ptr<ImData>> Get(const CmMaskedCamera& camera, bool isLive, bool asksForMasks) const {
        const auto source = Create<ImSourceToolkit>(GetParam().Describe(camera.Describe()));
        std::set<std::string> provided;
        // A host that does not ask gives an empty set. A stage on the road may still ask the
        // camera for masks on its own, and then it has to protect the pictures.
        source->Connect(asksForMasks ? std::set<std::string>{PropertyKeys::PrivacyMask} : std::set<std::string>(),
                        provided, Patience);
        std::vector<std::unique_ptr<ImData>> items;
        if (isLive) {
            auto& live = dynamic_cast<ImLiveSourceToolkit&>(*source);
            live.StartLiveStream(nullptr);
            // An item may be a whole group and bears the time of its first picture, so the loop
            // waits for the beginning of the last group and not for the last picture.
            while (items.empty() || items.back()->GetBeginTimeStamp() < TimeOf(LastGroup))
                if (auto item = ReadSound([&](ImData*& data) { live.GetLiveData(data, Patience); }))
                    items.push_back(std::move(item));
            return items;
        }
        auto& playback = dynamic_cast<ImPlaybackSourceToolkit&>(*source);
        // The walk ends at the first status that is not success, which is how the end of the
        // recording is noticed.
        for (std::uint32_t status = playback.MoveFirst(); status == StatusSuccess; status = playback.MoveNext())
            if (auto item = ReadSound([&](ImData*& data) { playback.GetData(data); })) items.push_back(std::move(item));
        return items;
    }
};

TEST_P(CmMaskRoad, KeepsTheMask) {
    for (const bool isLive : {true, false}) {
        for (const bool asksForMasks : {true, false}) {
            // A road that offers no playback is left out here, as the cast in Get would throw.
            if (!isLive && GetParam().isLiveOnly) continue;
            SCOPED_TRACE(std::string(isLive ? "live" : "playback") + (asksForMasks ? ", asking for masks" : ""));
            // A new camera for each pass, so that its requests tell about this pass alone.
            const CmMaskedCamera camera;
            const auto items = Get(camera, isLive, asksForMasks);
            EXPECT_FALSE(items.empty());
            // If the host asks for masks, the stages must pass the wish on to the camera.
            EXPECT_TRUE(!asksForMasks || camera.WasAskedForMasks());
            // If nobody asked, the server is answerable for the mask and there is nothing to judge
            // on this side.
            if (!camera.WasAskedForMasks()) continue;
            for (const auto& item : items) EXPECT_TRUE(IsProtected(*item)) << item->GetBeginTimeStamp();
        }
    }
}

TEST_P(CmMaskRoad, HidesWhatPicturesWithoutTheirKeyFrameAreFilledFrom) {
    for (const SmKeyFrame keyFrame : {SmKeyFrame::Damaged, SmKeyFrame::Lost}) {
        for (const bool isLive : {true, false}) {
            if (!isLive && GetParam().isLiveOnly) continue;
            SCOPED_TRACE(std::string(isLive ? "live" : "playback") +
                         (keyFrame == SmKeyFrame::Lost ? ", lost" : ", damaged"));
            const CmMaskedCamera camera(MakeRecordsWithMovingMask(keyFrame));
            const auto items = Get(camera, isLive, /*asksForMasks=*/true);
            // Errors are skipped while reading, so this shows that the road recovered from the
            // damage and delivered up to the last group.
            EXPECT_GE(items.back()->GetBeginTimeStamp(), TimeOf(LastGroup));
            // The bottom must be dark throughout: in the first half by the mask, in the second by
            // the black box. White there comes from older pictures, unless the item still has its
            // mask with it.
            for (const auto& item : items)
                EXPECT_TRUE(IsProtected(*item, SmPlace::Bottom)) << item->GetBeginTimeStamp();
        }
    }
}

INSTANTIATE_TEST_SUITE_P(, CmMaskRoad, testing::ValuesIn(ListRoads()),
                         [](const auto& info) { return std::string(info.param.name); });

TEST(MaskRoads, FromAMobileServer) {
    auto records = MakeMaskedRecords();
    // This server takes the mask as text, where the image server takes XML.
    for (SmServedRecord& record : records) record.mask = MakeMaskText(8, 0);
    const CmStandInMobileServer server({.records = records});
    // The @ stands for the description of the server, so the first road is the bare source and the
    // second puts a decoder on top of it.
    for (const SmRoad& road : {SmRoad{"Source", "@"}, SmRoad{"Decoder", Stage("video_decoder")}}) {
        const auto source = Create<ImSourceToolkit>(road.Describe(server.GetDescription()));
        std::set<std::string> provided;
        source->Connect({PropertyKeys::PrivacyMask}, provided, Patience);
        auto& playback = dynamic_cast<ImPlaybackSourceToolkit&>(*source);
        ASSERT_EQ(playback.MoveFirst(), StatusSuccess);
        ImData* data = nullptr;
        ASSERT_EQ(playback.GetData(data), StatusSuccess);
        // The temporary unique_ptr takes over the item and frees it at the end of the statement.
        EXPECT_TRUE(IsProtected(*std::unique_ptr<ImData>(data))) << road.name;

        auto& live = dynamic_cast<ImLiveSourceToolkit&>(*source);
        live.StartLiveStream(nullptr);
        // A live stream may begin with out-of-band data, which has no picture to judge.
        auto item = Read(live);
        while (dynamic_cast<const ImOutOfBandData*>(item.get()) != nullptr) item = Read(live);
        EXPECT_TRUE(IsProtected(*item)) << road.name;
    }
}

// Branches forward updates to a fork, which keeps the pictures of before and gives them the new mask.
class CmMaskUpdateInAFork {
public:
    // The text is taken by value because the camera's description is written into it. It must
    // contain an @; without one, replace would throw.
    explicit CmMaskUpdateInAFork(std::string stagesInside)
        : mFork("masked-camera", DescribeFork("<max_queue_length>50</max_queue_length><buffer_current_gop/>" +
                                              stagesInside.replace(stagesInside.find('@'), 1, mCamera.Describe()))) {}

    // The forwarded key lets an update that reaches the branch go on to the fork. Without it the
    // new mask would stop at the branch.
    std::string DescribeBranch(const std::string& options = {}) const {
        return mFork.DescribeBranch("<forward_configuration_update key='mask'/>" + options);
    }
    // Reads the newest group of pictures. A decoded or JPEG picture is a group by itself.
    std::vector<std::unique_ptr<ImData>> ReadLateBranch() const {
        // Starts a new branch in each call, which first gets the buffered group. Reading ends when
        // nothing arrives within the short timeout.
        const auto branch = mFork.StartBranch("<include_buffered_gop/>");
        std::vector<std::unique_ptr<ImData>> items;
        while (auto item = TryRead(*branch, /*timeout=*/10)) items.push_back(std::move(item));
        return items;
    }
    void AwaitPictures() const {
        // Asks again with new branches until the buffer has reached picture 14, so that an update
        // afterwards meets pictures that are already stored.
        for (std::int64_t newest = 0; newest < TimeOf(14);)
            if (const auto items = ReadLateBranch(); !items.empty()) newest = items.back()->GetBeginTimeStamp();
    }
    // The fork applies updates between two reads of its source.
    void AwaitUpdate(bool (*isMasked)(const ImData&) = IsProtected) const {
        // Bounds the polling, so that a fork that ignores the update fails the test instead of
        // hanging it.
        const auto end = std::chrono::steady_clock::now() + std::chrono::minutes(1);
        // The front item is the oldest in the buffer, so the old mask would linger there. An empty
        // buffer is accepted too, because the fork may drop pictures that it cannot mask anew.
        while (std::chrono::steady_clock::now() < end)
            if (const auto items = ReadLateBranch(); items.empty() || isMasked(*items.front())) return;
        ADD_FAILURE() << "The fork still has pictures without the new mask.";
    }

private:
    // Must be declared before the fork, whose description contains that of the camera.
    const CmMaskedCamera mCamera;
    const CmNamedFork mFork;
};

// A search server, and index clients for it.
class CmIndexing {
public:
    CmIndexing() {
        // The page's first description is the server. Its database is moved into the temporary
        // folder, so that runs do not share data.
        std::string server = ReadDescriptionFromPage("metadata-search.md", 0), response;
        const std::string database = "values.db";
        mService =
            Create<ImServiceToolkit>(server.replace(server.find(database), database.size(), mFolder / "values.db"));
        // The server must run before a client from DescribeClient connects to it.
        mService->ProcessRequest("<start_server/>", response);
    }
    static std::string DescribeClient(const std::string& camera) {
        std::string index = ReadDescriptionFromPage("metadata-search.md", 1);
        // The last opening tag belongs to the innermost toolkit, and the first closing tag ends
        // it; 10 is the length of that closing tag. The camera thus takes the place of the source
        // in the page's example.
        const std::size_t source = index.rfind("<toolkit"), end = index.find("</toolkit>") + 10;
        return index.replace(source, end - source, camera);
    }

private:
    // Declared before the service, so the service is destroyed first and its database does not
    // lose its folder while in use.
    const CmTemporaryFolder mFolder;
    std::shared_ptr<ImServiceToolkit> mService;
};

// Replaces the camera's own mask by a single cell that hides nothing. An update with the key
// 'mask' to '1x1;1' then hides the whole picture, so the tests can look at its centre as well.
const std::string ImposedLater = "name='Privacy_Mask' value='1x1;0' value_update_key='mask'";

TEST(MaskRoads, ToLateBranchesOfAForkAfterAnUpdate) {
    const std::string imposing = "<set_property " + ImposedLater + ">@</set_property>";
    // A fork within a branch of another fork: the update has to pass both, and pictures may wait
    // in either.
    const std::string innerFork =
        DescribeFork("<get_branch>" +
                     DescribeFork("<max_queue_length>50</max_queue_length><buffer_current_gop/>" + Chain(imposing)) +
                     "<forward_configuration_update key='mask'/></get_branch>");
    // One index server for the whole table; it must outlive the forks whose client uses it.
    const CmIndexing indexing;
    // Pictures into which the old mask was drawn are dropped.
    const std::tuple<const char*, std::string, bool (*)(const ImData&), std::size_t> cases[] = {
        {"coded", Chain(imposing), CarriesMask, 14},
        {"coded, with a fork inside", Stage("set_property", "name='label' value='x'", innerFork), CarriesMask, 14},
        {"coded, through an index client", indexing.DescribeClient(Chain(imposing)), CarriesMask, 14},
        {"decoded", Stage("video_decoder", "", imposing), IsMaskDrawn, 0},
        {"decoded, with a fork inside", Stage("video_decoder", "", innerFork), IsMaskDrawn, 0},
        {"decoded, but not masked yet", Stage("video_decoder", "apply_privacy_mask='false'", imposing), CarriesMask,
         14},
        {"with a mask in place of the source's",
         Stage("apply_privacy_mask", "mask='1x1;0' mask_update_key='mask'",
               "<video_decoder apply_privacy_mask='false'>@</video_decoder>"),
         IsMaskDrawn, 0},
        {"encoded again", Stage("jpeg_encoder", "", "<video_decoder>" + imposing + "</video_decoder>"), IsMaskDrawn,
         0}};
    for (const auto& [name, stages, isMasked, kept] : cases) {
        SCOPED_TRACE(name);
        const CmMaskUpdateInAFork fork(stages);
        // This branch is started first and hardly read, so its queue fills with pictures from
        // before the update.
        const auto lagging = StartSource(fork.DescribeBranch());
        fork.AwaitPictures();
        // Proves that the mask is off at the start; otherwise the checks after the update would
        // say nothing.
        EXPECT_FALSE(IsProtected(*Read(*lagging)));
        // The update enters through the lagging branch and has to reach the fork, which other
        // branches share.
        lagging->UpdateConfiguration("mask", "1x1;1");
        fork.AwaitUpdate(isMasked);
        // Joins both places where old pictures can wait: the buffer for late branches and the
        // queue of the lagging one.
        std::vector<std::unique_ptr<ImData>> items = fork.ReadLateBranch();
        while (auto item = TryRead(*lagging)) items.push_back(std::move(item));
        // Pictures 0 to 14 had arrived and one was read, so 14 were still waiting. Cases with 14
        // must keep them and add the mask; cases with 0 may drop them, because their pixels are
        // already drawn.
        EXPECT_GE(items.size(), kept);
        for (const auto& item : items) EXPECT_TRUE(isMasked(*item)) << item->GetBeginTimeStamp();
    }
}

TEST(MaskRoads, ThroughAForkIfAnOuterStageRefusesTheUpdate) {
    const CmMaskUpdateInAFork fork(Stage("set_property", ImposedLater));
    const auto viewer = StartSource(Stage("image_resize", "width='64' height='48' width_update_key='width'",
                                          "<video_decoder>" + fork.DescribeBranch() + "</video_decoder>"));
    EXPECT_FALSE(IsProtected(*Read(*viewer)));
    fork.AwaitPictures();
    // The resizing stage refuses the width 0, so the call as a whole throws. The mask in the same
    // list must nevertheless reach the fork below, or pictures would go on unmasked.
    EXPECT_THROW(viewer->UpdateConfigurationList({{"width", "0"}, {"mask", "1x1;1"}}), ImInvalidArgumentError);
    fork.AwaitUpdate();
    // Several reads, because the viewer may first get pictures that were queued before the update.
    for (int i = 0; i < 10; ++i) EXPECT_TRUE(IsProtected(*Read(*viewer)));
}

TEST(MaskRoads, ToTheRenderersPictures) {
    const CmMaskedCamera camera;
    CmTestHost host;
    const int id = host.Connect(camera.Describe());
    host->DoLive(id, ImRendererToolkit::UnlimitedFrameRate);
    // Waits for several pictures, so that more than the first one of the live stream is judged.
    host.Await(id, [](const SmTile& tile) { return tile.pictures.size() >= 3; });
    // Moving to a time covers the recording as well, after the live stream.
    host->MoveTo(id, TimeOf(7));
    const SmTile tile = host.AwaitPicture(id, TimeOf(7));
    for (const SmShownPicture& picture : tile.pictures) EXPECT_EQ(picture.GetColor(0.5, 0.05), "black");
    // The current image leaves the renderer by a call of its own, so it is checked apart from the
    // pictures shown.
    EXPECT_EQ(host.GetCurrentImage(id).GetColor(0.5, 0.05), "black");
}

TEST(MaskRoads, ToTheRenderersPicturesAfterAnUpdate) {
    const CmMaskedCamera camera;
    std::string source = Stage("set_property", "name='Privacy_Mask' value='1x1;0' value_update_key='mask'");
    CmTestHost host;
    const int id = host.Connect(source.replace(source.find('@'), 1, camera.Describe()));
    // Asks the renderer anew at each use, so the same check serves before and after the update.
    const auto isMasked = [&] { return host.GetCurrentImage(id).GetColor(0.5, 0.5) == "black"; };
    host->MoveTo(id, TimeOf(7));
    host.AwaitPicture(id, TimeOf(7));
    EXPECT_FALSE(isMasked());
    // The tile stands at one picture, so the renderer has to replace what it already shows and
    // cannot wait for the next move.
    host->UpdateSourceConfiguration(id, "mask", "1x1;1");
    host.Await(id, [](const SmTile& tile) { return tile.pictures.back().GetColor(0.5, 0.5) == "black"; });
    EXPECT_TRUE(isMasked());
    // Goes one picture forward and then back to one before the update's position, so that neither
    // direction brings up a picture with the old mask.
    for (const int index : {8, 6}) {
        host->MoveTo(id, TimeOf(index));
        EXPECT_EQ(host.AwaitPicture(id, TimeOf(index)).pictures.back().GetColor(0.5, 0.5), "black") << index;
    }
}

TEST(MaskRoads, ToAFrozenTileAfterAnUpdateThroughAnotherBranch) {
    const CmMaskUpdateInAFork fork(Stage("set_property", ImposedLater));
    CmTestHost host;
    const int id = host.Connect(fork.DescribeBranch());
    host->DoLive(id, ImRendererToolkit::UnlimitedFrameRate);
    host.Await(id, [](const SmTile& tile) { return !tile.pictures.empty(); });
    // Freezes the tile: no new live picture will come to replace the one shown.
    host->DoLive(id, ImRendererToolkit::LiveOff);
    EXPECT_NE(host.GetCurrentImage(id).GetColor(0.5, 0.5), "black");
    // The update comes through another branch, so this renderer can learn of it only through the
    // fork.
    StartSource(fork.DescribeBranch())->UpdateConfiguration("mask", "1x1;1");
    // The tile may go blank or show the picture with the new mask, but the old picture must
    // disappear.
    host.Await(id,
               [](const SmTile& tile) { return tile.isBlank || tile.pictures.back().GetColor(0.5, 0.5) == "black"; });
}

TEST(MaskRoads, ToExports) {
    const CmMaskedCamera camera;
    const CmTemporaryFolder folder;
    // The span is meant to take in the whole clip; 20 stills, one for each picture, are expected
    // from it below.
    const std::string track = DescribeSpan(0, 799) + DescribeTrack(camera.Describe());
    const auto run = [&](const std::string& provider, const std::string& settings) {
        std::string text;
        ImData* result = nullptr;
        const auto toolkit = Create<ImExportToolkit>(DescribeExport(provider, settings + track));
        EXPECT_EQ(toolkit->Export(result, &text), StatusSuccess) << provider;
        // Export may hand over an object that the caller has to free; deleting null does nothing.
        delete result;
        return text;
    };
    const auto readTops = [&](const std::vector<std::string>& input) {
        std::vector<std::string> arguments = input;
        // Cuts out the upper 4 of the 6 masked lines, so that blur at the lower edge of the mask
        // does not count. In gray this gives 64 * 4 = 256 bytes for a picture. The -y lets the
        // next call overwrite the file.
        arguments.insert(arguments.end(), {"-vf", "crop=64:4:0:0,format=gray", "-f", "rawvideo", "-y", folder / "raw"});
        EXPECT_EQ(RunFfmpeg(arguments), "");
        return ReadText(folder / "raw");
    };
    const auto isBlack = [](const std::string& tops) {
        // Without the test for emptiness, a film with no pictures would pass. The cast is needed
        // because bright samples from 128 up would be negative where char is signed, and so less
        // than 50.
        return !tops.empty() && std::all_of(tops.begin(), tops.end(),
                                            [](char sample) { return static_cast<std::uint8_t>(sample) < 50; });
    };
    run("mkv", "<file>" + (folder / "film.mkv") + "</file>");
    EXPECT_TRUE(isBlack(readTops({"-i", folder / "film.mkv"})));

    run("qvsi",
        "<codec_name>JPEG</codec_name><time_zone>UTC</time_zone><directory>" + (folder / "stills") + "</directory>");
    std::size_t stills = 0;
    for (const auto& file : std::filesystem::recursive_directory_iterator(folder / "stills")) {
        if (!file.is_regular_file()) continue;
        // Each file is counted, but only the first and the eleventh are decoded, which saves many
        // runs of ffmpeg. The increment must stay on the left side, which is always evaluated.
        EXPECT_TRUE(++stills % 10 != 1 || isBlack(readTops({"-i", file.path()})));
    }
    // One still for each picture. It also shows that the loop above had something to check.
    EXPECT_EQ(stills, 20u);

    // The text that this export returns is itself a description, from which the exported table is
    // opened as a source.
    const auto table = Create<ImPlaybackSourceToolkit>(
        run("qvks", "<bank_path>" + (folder / "evidence") +
                        "</bank_path><table><name>gate</name></table><signing exported_signatures='generate'/>"));
    table->ConnectSimple(Patience);
    ASSERT_EQ(table->MoveFirst(), StatusSuccess);
    ImData* data = nullptr;
    ASSERT_EQ(table->GetData(data), StatusSuccess);
    // The reader has named no properties, so the mask must come with the exported data or be drawn
    // in it without being asked for.
    EXPECT_TRUE(IsProtected(*std::unique_ptr<ImData>(data)));
}

TEST(MaskRoads, ToWhatARecorderHandsOver) {
    for (const bool isBehindFork : {true, false}) {
        const CmMaskedCamera camera;
        // The recorder writes into a named pipe, and a branch of that pipe shows what a recorder
        // hands over.
        const CmNamedFork pipe("masked-recording", DescribeFork("<pipe/><max_queue_length>50</max_queue_length>"));
        const std::string fork =
            DescribeFork("<max_queue_length>50</max_queue_length><buffer_current_gop/>" + camera.Describe());
        std::string source = Stage("set_property", "name='label' value='x'");
        source.replace(source.find('@'), 1,
                       isBehindFork ? DescribeFork("<get_branch>" + fork + "<include_buffered_gop/></get_branch>")
                                    : camera.Describe());
        // Started before the recorder, so that it is there when the first item is written.
        const auto recording = pipe.StartBranch();
        const auto recorder = Create<ImCompositeToolkit>(
            Describe("generic", "chrec", "<source>" + source + "</source><sink>" + pipe.DescribeSink() + "</sink>"));
        const auto recorded = Read(*recording);
        // Only the fork asks the camera for masks on its own. In the direct chain nobody does, so
        // the mask is left to the server.
        EXPECT_EQ(camera.WasAskedForMasks(), isBehindFork);
        EXPECT_EQ(IsProtected(*recorded), isBehindFork);
    }
}

TEST(MaskRoads, ToAnIndexedStream) {
    const CmIndexing indexing;
    const CmMaskedCamera camera;
    const auto client = Create<ImLiveSourceToolkit>(indexing.DescribeClient(camera.Describe()));
    std::set<std::string> provided;
    // The client has to pass the wish for masks on to the camera and leave the mask with the
    // stream that it indexes.
    client->Connect({PropertyKeys::PrivacyMask}, provided, Patience);
    client->StartLiveStream(nullptr);
    EXPECT_TRUE(IsProtected(*Read(*client)));
}

// An audio toolkit over a camera reports packages, but their bytes are only accessible if they are sound.
TEST(MaskRoads, ToAnAudioHost) {
    const CmMaskedCamera camera;
    const auto toolkit = Create<ImAudioToolkit>(Describe("audio", "aud", camera.Describe()));
    const auto listener = std::make_shared<CmListener>();
    // Attached before connecting, so that no early package is missed.
    listener->Attach(*toolkit);
    toolkit->Connect();
    toolkit->DoLive();
    const auto packages = listener->AwaitPackages(1);
    // Without a package the loop below would check nothing and pass.
    ASSERT_FALSE(packages.empty());
    // The camera sends video, so reading the bytes must throw; otherwise an audio host would get
    // unmasked pictures as data.
    for (const auto& package : packages) EXPECT_THROW(package->GetData(), std::exception);
    toolkit->Disconnect();
}

}  // namespace
