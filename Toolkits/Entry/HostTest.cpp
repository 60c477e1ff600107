// The library as a host sees it: public headers and the shared object, nothing else.
#include <Ostrakit/Ostrakit.h>
#include <gtest/gtest.h>

#include <cstdlib>
#include <memory>
#include <string>

using namespace NmToolkit;

// Makes toolkits from XML descriptions with CreateInstance and checks what a caller can observe:
// null or an object, the interfaces that dynamic_cast finds, the exceptions that leave the
// library, and the lines in the debug file. The tests take their toolkits from Create, whose
// unique_ptr gives the object back to DeleteInstance, so that the library frees what it has
// allocated. If there is no toolkit, the unique_ptr holds null and skips the deleter. The table of
// descriptions covers creation alone, and the tests after it go on to connect or to read.
static std::unique_ptr<ImToolkit, void (*)(ImToolkit*)> Create(const std::string& description) {
    return {CreateInstance(description.c_str()), DeleteInstance};
}

struct SmDescriptionCase {
    // Becomes the end of the test's name, so it must be unique in the table and consist of
    // letters, digits and underscores.
    const char* name;
    const char* description;
    bool isToolkit;
};
// GoogleTest finds this by argument-dependent lookup and prints the XML of a failed case instead
// of the bytes of the struct.
void PrintTo(const SmDescriptionCase& c, std::ostream* out) { *out << c.description; }
class CmDescription : public testing::TestWithParam<SmDescriptionCase> {};

TEST_P(CmDescription, MakesAToolkitOrNone) {
    const auto toolkit = Create(GetParam().description);
    // Nothing is connected here, so true means that the description was accepted, not that the
    // source could deliver.
    EXPECT_EQ(toolkit != nullptr, GetParam().isToolkit);
}
// Near misses stand beside accepted rows to fix the rules of matching: the provider is trimmed and
// lowered, so "\n ImageFolder\t" is found, while the type is compared as it stands, so 'Source' is
// not.
INSTANTIATE_TEST_SUITE_P(
    , CmDescription,
    testing::Values(
        SmDescriptionCase{"Plain", "<toolkit type='source'><provider>imagefolder</provider></toolkit>", true},
        SmDescriptionCase{"ProviderIsTrimmedAndLowered",
                          "<toolkit type='source'><provider>\n ImageFolder\t</provider></toolkit>", true},
        SmDescriptionCase{"ProcessingChain", "<toolkit type='source'><provider>zkr</provider></toolkit>", true},
        SmDescriptionCase{"Dictionary", "<toolkit type='generic'><provider>qtd</provider><config/></toolkit>", true},
        SmDescriptionCase{"StorageSource", "<toolkit type='source'><provider>qvks</provider></toolkit>", true},
        SmDescriptionCase{"StorageExport", "<toolkit type='export'><provider>qvks</provider></toolkit>", true},
        SmDescriptionCase{"StorageServerThatCannotStart",
                          "<toolkit type='source'><provider>qvks</provider><config><database_server><table_database>"
                          "<path>/dev/null/catalogue</path></table_database></database_server></config></toolkit>",
                          false},
        SmDescriptionCase{"SearchServer",
                          "<toolkit type='search'><provider>metadata</provider><config><server/></config></toolkit>",
                          true},
        SmDescriptionCase{"SearchOfNoKind", "<toolkit type='search'><provider>metadata</provider></toolkit>", false},
        SmDescriptionCase{"TypeIsNot", "<toolkit type='Source'><provider>imagefolder</provider></toolkit>", false},
        SmDescriptionCase{"OneLetterMore", "<toolkit type='source'><provider>imagefolders</provider></toolkit>", false},
        SmDescriptionCase{"Renderer", "<toolkit type='renderer'><provider>vr</provider></toolkit>", true},
        SmDescriptionCase{"RendererOfAnotherProvider", "<toolkit type='renderer'><provider>is</provider></toolkit>",
                          false},
        SmDescriptionCase{"NoProvider", "<toolkit type='source'/>", false},
        SmDescriptionCase{"EmptyProvider", "<toolkit type='source'><provider/></toolkit>", false},
        SmDescriptionCase{"BlankProvider", "<toolkit type='source'><provider>  </provider></toolkit>", false},
        SmDescriptionCase{"Audio", "<toolkit type='audio'><provider>aud</provider></toolkit>", true},
        SmDescriptionCase{"AudioOfAnotherProvider", "<toolkit type='audio'><provider>is</provider></toolkit>", false},
        SmDescriptionCase{"NoType", "<toolkit><provider>imagefolder</provider></toolkit>", false},
        SmDescriptionCase{"AnotherRoot", "<tool type='source'><provider>imagefolder</provider></tool>", false},
        SmDescriptionCase{"NoXml", "toolkit", false}, SmDescriptionCase{"Empty", "", false}),
    [](const auto& info) { return std::string(info.param.name); });

// The debug file is chosen once in a process, so the calls run in a new one.
TEST(HostDeathTest, TheDebugFileTellsWhyThereIsNoToolkit) {
    // This style starts the test program again for the death test, whereas a plain fork would
    // inherit a debug file that earlier tests had already made the library choose.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto run = [] {
        // Must come before the first Create, which may fix the choice. It is stderr because
        // EXPECT_EXIT matches its pattern against that stream.
        setenv("OSTRAKIT_DEBUG", "/dev/stderr", 1);
        // The three calls fail for different reasons: a provider that is not registered, an entity
        // that is not declared although the provider is right, and a configuration that refers to
        // an unknown name.
        Create("<toolkit type='source'><provider>imagefolders</provider></toolkit>");
        Create("<toolkit type='source'><provider>imagefolder</provider>&secret;</toolkit>");
        Create("<toolkit type='generic'><provider>qtd</provider><config><lookup name='nobody'/></config></toolkit>");
        // Ends the new process at once with the expected code 0, without running destructors of
        // static objects.
        std::_Exit(0);
    };
    // The pattern demands the three lines in the order of the calls. Only the rest of the second
    // line is left open by [^\n]*.
    EXPECT_EXIT(run(), testing::ExitedWithCode(0),
                "CreateInstance: There is no toolkit of type 'source' with provider 'imagefolders'.\n"
                "CreateInstance: The description is not well-formed XML, or [^\n]*\n"
                "CreateInstance: Could not parse toolkit configuration xml! : No toolkit is registered as 'nobody'.\n");
}

TEST(Host, LearnsWhyANestedDescriptionMakesNoToolkit) {
    const auto toolkit = Create(
        "<toolkit type='source'><provider>zkr</provider><config><video_decoder><toolkit type='source'>"
        "<provider>imagefolders</provider></toolkit></video_decoder></config></toolkit>");
    try {
        // The outer toolkit exists although the inner provider does not, so the host learns of the
        // mistake only here, as an exception.
        dynamic_cast<ImSourceToolkit&>(*toolkit).ConnectSimple(0);
        FAIL();
    } catch (const ImToolkitError& error) {
        // The message must name the inner provider, since the outer one, zkr, is not at fault.
        EXPECT_NE(error.GetDescription().find("with provider 'imagefolders'"), std::string::npos)
            << error.GetDescription();
    }
}

// A host that tests the pointer must not find the object that it has deleted before.
TEST(Host, FindsNullWhenASourceDeliversNothing) {
    for (const char* provider : {"dd", "imagefolder", "is", "qvks", "tav", "zkr"}) {
        const auto toolkit =
            Create(std::string("<toolkit type='source'><provider>") + provider + "</provider><config/></toolkit>");
        ASSERT_NE(toolkit, nullptr) << provider;
        const auto expectNull = [&](const auto& get) {
            // The pointer starts with its own address, which is not null and belongs to no data
            // object. A call that leaves it untouched is thus noticed below.
            ImData* data = reinterpret_cast<ImData*>(&data);
            try {
                // Without a connection the call may return another status or throw; both are
                // accepted, but success is not.
                EXPECT_NE(get(data), StatusSuccess) << provider;
            } catch (const ImToolkitError&) {  // It is not connected.
            }
            // Stands after the try block so that it also holds when the call has thrown.
            EXPECT_EQ(data, nullptr) << provider;
        };
        // A provider may offer one of the two interfaces or both, and only those that it has are
        // called.
        if (auto* live = dynamic_cast<ImLiveSourceToolkit*>(toolkit.get()))
            expectNull([&](ImData*& data) { return live->GetLiveData(data, 0); });
        if (auto* playback = dynamic_cast<ImPlaybackSourceToolkit*>(toolkit.get()))
            expectNull([&](ImData*& data) { return playback->GetData(data); });
    }
}

TEST(Host, FindsInterfacesAndCatchesErrorsByKind) {
    const auto toolkit = Create("<toolkit type='source'><provider>imagefolder</provider></toolkit>");
    auto* live = dynamic_cast<ImLiveSourceToolkit*>(toolkit.get());
    ASSERT_NE(live, nullptr);
    // This provider is live only, and a host finds that out by a null result of the cast.
    EXPECT_EQ(dynamic_cast<ImPlaybackSourceToolkit*>(toolkit.get()), nullptr);
    try {
        live->ConnectSimple(0);
        // Without this, a connection that succeeds would let the test pass.
        FAIL();
    } catch (const ImNotConnectedError& error) {
        // The handler takes a reference, so the error keeps its dynamic type and its inner error,
        // which tells that the cause was an invalid argument.
        EXPECT_EQ(error.GetTypeName(), "NmToolkit::ImNotConnectedError");
        EXPECT_NE(dynamic_cast<const ImInvalidArgumentError*>(error.GetInnerError()), nullptr);
    }
    // Null must be accepted here as it is by delete. There is nothing to compare; a crash would
    // end the test program.
    DeleteInstance(nullptr);
}
