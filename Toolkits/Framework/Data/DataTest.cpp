/*
 * Checks the data objects that toolkits deliver: what they show through the public interfaces,
 * what their clones share or copy, and which errors they raise. Several tests clone an object
 * through ImData and get back to the special interface with dynamic_cast. The reference form of
 * that cast throws if the interface is missing, which fails the test, and the pointer form is used
 * where its absence is expected.
 */
#include <gmock/gmock.h>

#include <new>
#include <thread>

#include "Primitives/Xerces/Xerces.h"
#include "Toolkits/Framework/Data/EventData.h"
#include "Toolkits/Framework/Data/ExportData.h"
#include "Toolkits/Framework/Data/ImageData.h"
#include "Toolkits/Framework/Data/LiveStatusData.h"
#include "Toolkits/Framework/Data/RawDataFactory.h"
#include "Toolkits/Framework/Data/SearchData.h"
#include "Toolkits/Framework/Data/SharedData.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"
#include "Toolkits/Framework/Properties/Properties.h"

using namespace NmToolkit;
using namespace NmMediaProcessing;
using NmTimeStamp::CmTimeStamp;

static CmTimeStamp At(std::int64_t milliseconds) { return CmTimeStamp(milliseconds); }

// Makes a set with a single property, so that a test can tell by the name which set an object
// uses.
static CmPropertySet With(const std::string& name) {
    CmPropertySet set;
    set.SetProperty(name, new CmBooleanProperty(true));
    return set;
}

TEST(ImageData, ShowsThePlanesOfItsImage) {
    CmImage image;
    // The odd width shows that the chroma planes round up: 641 columns need 321 chroma columns,
    // and 480 rows need 240.
    image.Allocate(641, 480, SmColorFormat::YCbCr420_Planar);
    image.GetAttributes().timeStamp = At(77);
    image.GetAttributes().subColorFormat = SmSubColorFormat::BT601;
    const CmImageData data(image, With("a"));
    // Plain numbers are compared because hosts see these and not the enumerators. Reordering the
    // enumeration would fail here.
    EXPECT_EQ(data.GetColorFormat(), 5u);
    EXPECT_EQ(data.GetColorSpaceDetail(), 2u);
    EXPECT_EQ(data.GetWidth(), 641u);
    EXPECT_EQ(data.GetPlaneWidth(1), 321u);
    EXPECT_EQ(data.GetPlaneHeight(2), 240u);
    // The planar format has the planes 0 to 2. Asking for plane 3 gives null and zero instead of
    // an error.
    EXPECT_EQ(data.GetPlaneData(3), nullptr);
    EXPECT_EQ(data.GetPlaneWidth(3), 0u);
    EXPECT_EQ(data.GetEndTimeStamp(), 77);
    const std::unique_ptr<ImData> clone(data.Clone());
    // Equal addresses mean that a clone shares the pixels and does not copy them.
    EXPECT_EQ(dynamic_cast<const ImImage&>(*clone).GetPlaneData(0), data.GetPlaneData(0));
}

TEST(ImageData, RefusesFormatsThatThePublicInterfaceLacks) {
    const CmImageData empty(CmImage(), {});
    EXPECT_EQ(empty.GetPlaneData(0), nullptr);
    EXPECT_THROW((void)empty.GetColorFormat(), NmError::CmIntegrityError);
    CmImage odd;
    // The cast makes a value above FullRange, the greatest that GetColorSpaceDetail accepts.
    odd.GetAttributes().subColorFormat = static_cast<SmSubColorFormat>(7);
    EXPECT_THROW((void)CmImageData(odd, {}).GetColorSpaceDetail(),
                 CmInvalidArgumentError<ImInvalidArgumentError::InvalidValue>);
}

TEST(LiveStatusData, ReadsTheDocument) {
    const std::string text =
        "<livepackage><status><statustime>4096</statustime><statusitem id=\"1\" value=\"1\"/>"
        "<statusitem id=\"3\" value=\"0\"/><statusitem id=\"8\" value=\"1\"/><statusitem id=\"100\" value=\"1\"/>"
        "<statusitem id=\"2\"/></status></livepackage>";
    const CmLiveStatusData status(text);
    const std::unique_ptr<ImData> clone(status.Clone());
    bool on = false;
    EXPECT_EQ(clone->GetBeginTimeStamp(), 4096);
    // The size is that of the source text, and the clone keeps it.
    EXPECT_EQ(clone->GetDataSize(), text.size());
    // The result tells whether the state is known, and the argument receives the state. The call
    // must stand left of &&, so that it has set the argument before that is read.
    EXPECT_TRUE(status.GetStatusItem1(on) && on);
    EXPECT_TRUE(status.GetStatusItem3(on) && !on);
    // Item 2 has no value attribute, so its state is unknown. Item 3 has the value 0, which is
    // known to be off.
    EXPECT_FALSE(status.GetStatusItem2(on));
    EXPECT_TRUE(status.GetStatusItem100(on) && on);
}

TEST(LiveStatusData, DistinguishesInvalidDocuments) {
    // This document is well-formed but lacks the status, which is a configuration error. The
    // unclosed element and the time that is no number below are XML errors.
    EXPECT_THROW(CmLiveStatusData("<livepackage/>"), CmConfigurationError<ImConfigurationError::Invalid>);
    EXPECT_THROW(CmLiveStatusData("<livepackage>"), NmXerces::CmXmlError);
    EXPECT_THROW(CmLiveStatusData("<livepackage><status><statustime>soon</statustime></status></livepackage>"),
                 NmXerces::CmXmlError);
}

TEST(EventData, ConvertsBetweenTextAndPacket) {
    const CmEventData fromText("abc", At(5), nullptr);
    // The 3 bytes of the text and 32 bytes that the packet adds.
    EXPECT_EQ(fromText.GetDataSize(), 35u);
    // Reads the event back from its serialized bytes alone, so the time and the text must both
    // survive in them.
    const CmGenericMetaDataStreamPacket packet(fromText.GetDataPointer(), fromText.GetDataSize());
    EXPECT_EQ(packet.GetTimeStamp(), At(5));
    const CmEventData fromPacket(packet, nullptr);
    const std::unique_ptr<ImData> clone(fromPacket.Clone());
    EXPECT_EQ(dynamic_cast<const ImEventData&>(*clone).GetEventText(), "abc");
    EXPECT_EQ(clone->GetBeginTimeStamp(), 5);
    EXPECT_THROW((void)CmEventData("", At(5), nullptr).GetDataSize(), std::bad_alloc);
}

TEST(EventData, ThreadsShareOneSerializedForm) {
    const CmEventData event("text", At(1), nullptr);
    const std::uint8_t* pointers[4];
    std::vector<std::thread> threads;
    // The capture refers to the array element itself and not to the loop variable, so each thread
    // writes its own slot, even after the loop has moved on.
    for (auto& pointer : pointers) threads.emplace_back([&] { pointer = event.GetDataPointer(); });
    for (std::thread& thread : threads) thread.join();
    // If two threads had each built a packet, the addresses would differ.
    EXPECT_THAT(pointers, testing::Each(event.GetDataPointer()));
}

TEST(SearchData, ClonesItsBytes) {
    const CmSearchData data(At(1), At(2), "text", std::make_unique<std::vector<std::uint8_t>>(3, 7),
                            std::make_unique<CmPropertySet>(With("a")));
    const std::unique_ptr<ImData> clone(data.Clone());
    // Unlike an image, search data copies its bytes for a clone.
    EXPECT_NE(clone->GetDataPointer(), data.GetDataPointer());
    EXPECT_EQ(clone->GetDataSize(), 3u);
    EXPECT_NE(clone->GetProperty("a"), nullptr);
    EXPECT_EQ(dynamic_cast<const ImSearchData&>(*clone).GetText(), "text");
    EXPECT_EQ(CmSearchData(At(1), At(2), "", nullptr, nullptr).GetDataPointer(), nullptr);
}

TEST(RawDataFactory, CopiesTheBytesOfAGrid) {
    // The last two of the 30 bytes are the motion levels, and the 28 before them are the header.
    std::vector<std::uint8_t> grid{0x30, 0x75, 0x6C, 0x6D, 2, 0, 0, 0, 1, 0, 0, 0, 64, 0, 0,
                                   0,    32,   0,    0,    0, 0, 0, 0, 0, 1, 0, 0, 0,  5, 9};
    const auto data = CmRawDataFactory().CreateMotionLevelGridData(grid.data(), grid.size(), At(1), At(2), nullptr);
    // Overwrites the source in place. Data that only pointed to it would now show the levels 0 and
    // 0.
    grid.assign(grid.size(), 0);
    const std::unique_ptr<ImData> clone(data->Clone());
    EXPECT_THAT(dynamic_cast<const ImMotionLevelGridData&>(*clone).GetMotionLevels(), testing::ElementsAre(5, 9));
}

TEST(SharedData, HasTheSameInterfacesAndKeepsTheOriginalAlive) {
    CmImage image;
    image.Allocate(8, 8, SmColorFormat::Gray);
    auto original = std::make_shared<CmImageData>(image, With("own"));
    const std::uint8_t* pixels = original->GetPlaneData(0);
    auto shared = ShareData(original);
    // From here on, the event's own property set lives only through the shared object, and after
    // the second reset only through the clone.
    original.reset();
    const std::unique_ptr<ImData> clone(shared->Clone());
    shared.reset();
    EXPECT_EQ(dynamic_cast<const ImImage&>(*clone).GetPlaneData(0), pixels);
    EXPECT_NE(clone->GetProperty("own"), nullptr);
    EXPECT_EQ(ShareData(nullptr), nullptr);
}

TEST(SharedData, AddedPropertiesReplaceTheOriginalOnes) {
    const auto event = std::make_shared<CmEventData>("text", At(1), std::make_unique<CmPropertySet>(With("own")));
    const auto data = AddPropertiesToData(event, std::make_shared<CmPropertySet>(With("added")));
    EXPECT_NE(data->GetProperty("added"), nullptr);
    // A plain set hides the original properties altogether, even those whose names it lacks.
    EXPECT_EQ(data->GetProperty("own"), nullptr);
    EXPECT_EQ(dynamic_cast<const ImEventData&>(*data).GetEventText(), "text");

    // This set falls back to the event for names that it lacks, so both properties are found.
    const auto both = std::make_shared<CmPropertySetOverData>(event);
    both->SetProperty("added", new CmBooleanProperty(true));
    const auto layered = AddPropertiesToData(event, both);
    EXPECT_NE(layered->GetProperty("own"), nullptr);
    EXPECT_NE(layered->GetProperty("added"), nullptr);
}

TEST(SharedData, ASharedSequenceKeepsOnlyTheCommonInterface) {
    const auto sequence =
        std::make_shared<CmSequenceInfoData>(At(3), At(4), NmTimeStamp::CmTimeSlice(At(1), At(9)), nullptr);
    // The end of the time slice, 9, and not that of the data object, 4.
    EXPECT_EQ(sequence->GetSequenceEndTimeStamp(), 9);
    const auto shared = ShareData(sequence);
    EXPECT_EQ(dynamic_cast<const ImSequenceInfoData*>(shared.get()), nullptr);
    EXPECT_EQ(shared->GetBeginTimeStamp(), 3);
    const auto result = ShareData(std::make_shared<CmToolkitExportData>(nullptr));
    // The error of the original passes through the shared object unchanged.
    EXPECT_THROW((void)result->GetDataSize(), CmNotSupportedError<ImNotSupportedError::Method>);
}
