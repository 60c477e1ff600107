/*
 * Sends small ONVIF documents through a chain with the stage set_onvif_properties and checks which
 * typed properties the items carry afterwards. InProperties and InFrame wrap a fragment in
 * elements that the parser follows, Read sends the result as one live packet and pulls the item,
 * and Describe turns a property into text that shows its type as well as its value.
 * NumberOfObjects tells how a document fared: it is "int32 0" for one that was read and has no
 * objects, and missing for one that was rejected.
 */
#include <gtest/gtest.h>

#include "Testing/TemporaryFolder.h"
#include "Testing/ToolkitPage.h"
#include "Toolkits/Framework/Properties/Properties.h"
#include "Toolkits/Processing/Testing/TestChain.h"

namespace {

using namespace NmTesting;
using namespace NmToolkit;

std::string InFrame(const std::string& content) {
    return "<metadatastream><VideoAnalytics><Frame>" + content + "</Frame></VideoAnalytics></metadatastream>";
}

std::string InProperties(const std::string& content) {
    return "<Extension><Properties>" + content + "</Properties></Extension>";
}

// The camera itself sets ExportDisallowed to true, and the chain asks for it, so a test can see
// whether a document changes it.
CmItem Read(const std::string& document) {
    CmSourceScript camera;
    camera.SetProperty(0, PropertyKeys::ExportDisallowed, CmBooleanProperty(true));
    camera.PushLive(MakeMetadataPacket(document, ClipBeginTime));
    return CmTestChain(camera, Nest({"set_onvif_properties"})).Connect({PropertyKeys::ExportDisallowed}).Start().Pull();
}

// Returns a property's type and value, or an empty string.
std::string Describe(const ImData& item, const std::string& name) {
    if (const auto value = ValueOf<ImStringProperty>(item, name)) return "string " + *value;
    if (const auto value = ValueOf<ImBooleanProperty>(item, name)) return *value ? "true" : "false";
    if (const auto value = ValueOf<ImInt32Property>(item, name)) return "int32 " + std::to_string(*value);
    if (const auto value = ValueOf<ImInt64Property>(item, name)) return "int64 " + std::to_string(*value);
    if (const auto value = ValueOf<ImUTCTimeProperty>(item, name)) return "time " + std::to_string(*value);
    if (const auto value = ValueOf<ImDoubleProperty>(item, name)) return "double " + std::to_string(*value);
    if (const auto value = ValueOf<ImByteArrayProperty>(item, name))
        return "bytes " + std::string(value->begin(), value->end());
    return "";
}

struct SmValueCase {
    const char* name;
    const char* type;
    const char* text;
    const char* result;
};
class CmONVIFValue : public testing::TestWithParam<SmValueCase> {};

TEST_P(CmONVIFValue, IsConvertedOrLeftOut) {
    const SmValueCase& c = GetParam();
    const CmItem item =
        Read(InFrame(InProperties(std::string("<Property Name='A' Type='") + c.type + "'>" + c.text + "</Property>")));
    EXPECT_EQ(Describe(*item, "A"), c.result);
    // A value that cannot be converted drops only its own property; the document still counts as
    // read.
    EXPECT_EQ(Describe(*item, "NumberOfObjects"), "int32 0");
}
// 4294967297 is 2^32 + 1, so its low 32 bits are 1. 1e999 overflows a double and is left out. In
// a<b>c</b>d the end of b stores "ac" and clears the name, so the d after it belongs to no name
// and is dropped.
INSTANTIATE_TEST_SUITE_P(
    , CmONVIFValue,
    testing::Values(SmValueCase{"TextIsNotTrimmed", "", " \xC3\xA6&amp; ", "string  \xC3\xA6& "},
                    SmValueCase{"True", "Bool", "True", "true"}, SmValueCase{"TrueIsExact", "Bool", "true", "false"},
                    SmValueCase{"TypeIsExact", "bool", "True", ""},
                    SmValueCase{"LowBitsAreKept", "Int32", "4294967297", "int32 1"},
                    SmValueCase{"Int64", "Int64", "-4294967297", "int64 -4294967297"},
                    SmValueCase{"NotAnInteger", "Int32", "1.5", ""}, SmValueCase{"Time", "UTCTime", "12", "time 12"},
                    SmValueCase{"Double", "Double", " 1.5 km", "double 1.500000"},
                    SmValueCase{"NotADouble", "Double", "fast", ""}, SmValueCase{"HugeDouble", "Double", "1e999", ""},
                    SmValueCase{"Bytes", "ByteArray", "YWJj", "bytes abc"},
                    SmValueCase{"NestedElementEndsIt", "String", "a<b>c</b>d", "string ac"}),
    NameOfRow);

TEST(ONVIF, ReadsThePagesExampleFromARecordAndHandsOutTheVector) {
    CmSourceScript camera;
    camera.AddRecord({MakeMetadataPacket(ReadDescriptionFromPage("processing-chain.md", 1), ClipBeginTime)});
    const CmItems items = CmTestChain(camera, Nest({"set_onvif_properties"})).Connect().Walk();
    EXPECT_EQ(ElementsOf(*items.at(0)).size(), 1u);
    EXPECT_EQ(Describe(*items[0], "NumberOfObjects"), "int32 2");
    EXPECT_EQ(Describe(*items[0], "ObjectId[1]"), "string 9");
    EXPECT_EQ(Describe(*items[0], "Speed[0]"), "double 1.500000");
    EXPECT_EQ(Describe(*items[0], "Crowded"), "true");
}

TEST(ONVIF, SkipsWhatIsOutOfPlace) {
    const std::string property = InProperties("<Property Name='A'>1</Property>");
    // Inside Other neither the object nor the property counts. The second Object is in its place
    // but has no ObjectId, so the object count stays 0 and its property gets the index 0 - 1 = -1.
    const CmItem item =
        Read(InFrame("<Other><Object ObjectId='1'/>" + property + "</Other><Object>" + property + "</Object>"));
    EXPECT_EQ(Describe(*item, "NumberOfObjects"), "int32 0");
    EXPECT_EQ(Describe(*item, "A"), "");
    EXPECT_EQ(Describe(*item, "A[-1]"), "string 1");
}

TEST(ONVIF, CannotForgeWhatProtectsARecording) {
    const CmItem item =
        Read(InFrame(InProperties("<Property Name='Export_Disallowed' Type='Bool'>False</Property>"
                                  "<Property Name='Privacy_Mask'>none</Property>")));
    // The count shows that the document was accepted, so the two properties were dropped singly
    // and not along with the document.
    EXPECT_EQ(Describe(*item, "NumberOfObjects"), "int32 0");
    EXPECT_EQ(Describe(*item, PropertyKeys::ExportDisallowed), "true");
    EXPECT_EQ(item->GetProperty(PropertyKeys::PrivacyMask), nullptr);
}

TEST(ONVIF, PassesABadDocumentUnchangedAndGoesOn) {
    const CmTemporaryFolder folder;
    WriteText(folder / "secret", "secret");
    // These fail in four ways: an element that is never closed, invalid Base64, an external
    // entity, and a size over 2^20 bytes, since the tags come on top of 2^20 blanks. The file
    // exists, so the third cannot fail merely because it is absent.
    const std::string documents[] = {"<MetadataStream>",
                                     InFrame(InProperties("<Property Name='A' Type='ByteArray'>!</Property>")),
                                     "<!DOCTYPE a [<!ENTITY e SYSTEM 'file://" + folder / "secret" + "'>]>" +
                                         InFrame(InProperties("<Property Name='A'>&e;</Property>")),
                                     InFrame(std::string(1 << 20, ' '))};
    CmSourceScript camera;
    CmTestChain chain(camera, Nest({"set_onvif_properties"}));
    chain.Start();
    for (const std::string& document : documents) {
        // A good document follows each bad one through the same stage, which shows that a failure
        // leaves no state behind.
        camera.PushLive(CmClip{MakeMetadataPacket(document, 1), MakeMetadataPacket(InFrame(""), 2)});
        EXPECT_EQ(Describe(*chain.Pull(), "NumberOfObjects"), "");
        EXPECT_EQ(Describe(*chain.Pull(), "NumberOfObjects"), "int32 0");
    }
}

}  // namespace
