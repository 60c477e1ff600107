/*
 * Tests the wrappers against plug-ins made for testing, and the services through their function
 * table without a plug-in. The scripted engine is steered in two ways: tags in its settings make a
 * named function refuse or throw, or leave out a table member, and callbacks in the journal of the
 * CmEngineWatch run during Index and GetData. The expectations in these callbacks therefore check
 * what a plug-in sees during a call. UseEverything walks an object through its whole life, so one
 * call brings out the error of whichever function the tag names.
 */
#include "Toolkits/MetadataSearch/Engine/SearchEngine.h"

#include "Primitives/Xerces/Xerces.h"
#include "Testing/Clips.h"
#include "Toolkits/Framework/Data/ToolkitMediaDataFactory.h"
#include "Toolkits/Framework/Properties/PrivacyMaskProperty.h"
#include "Toolkits/Framework/Properties/Properties.h"
#include "Toolkits/MetadataSearch/Testing/Helpers.h"

using namespace NmToolkit;
using namespace NmTesting;
using testing::ElementsAre;

namespace {

auto Element(const std::string& xml) { return NmXerces::CmXmlWrapper::LoadXml(xml)->GetDocumentElement(); }
std::string Text(const taviString_t& text) { return {text.data, text.length}; }

std::unique_ptr<ImData> MakeItem(std::unique_ptr<CmPropertySet> properties = nullptr) {
    const SmClipPacket packet = MakeMetadataPacket("<a/>", 1234);
    return CmMediaDataFactory().CreateSingleMediaData(packet.bytes.data(), packet.bytes.size(), {},
                                                      std::move(properties));
}

enum SmKind { EngineItself, Index, Query, AssistantObject };

// Creates an object with the settings, and calls each of its functions.
void UseEverything(SmKind kind, const std::string& settings) {
    // The settings reach the engine only if it is the one under test. Otherwise a tag meant for
    // the object could already act on the engine.
    CmSearchEngine engine(*Element(Engine(kind == EngineItself ? settings : "")));
    const auto element = Element(Engine(settings));
    if (kind == Index) {
        const auto index = engine.CreateIndex("d", false, "p", *element);
        index->UpdateConfiguration("k", "v");
        index->Index(*MakeItem());
    } else if (kind == Query) {
        const auto query = engine.CreateQuery("d", false, "p", *element, {});
        query->UpdateConfiguration("k", "v");
        query->Start(0, 1);
        query->GetData();
        query->Stop();
    } else if (kind == AssistantObject) {
        const auto assistant = engine.CreateAssistant("d", false, "p", *element);
        std::string response;
        assistant->ProcessRequest("<a/>", response);
        assistant->Erase(0, 1);
    }
}

TEST(SearchEngine, ReportsEachFunctionThatRefusesOrThrows) {
    const CmEngineWatch watch;
    const struct {
        SmKind kind;
        std::string function, error, table;
    } cases[] = {{Index, "CreateIndex", "ImConfigurationError 0", "taviSearchEngine_t"},
                 {Query, "CreateQuery", "ImConfigurationError 0", "taviSearchEngine_t"},
                 {AssistantObject, "CreateAssistant", "ImConfigurationError 0", "taviSearchEngine_t"},
                 {Index, "UpdateConfiguration", "ImInvalidArgumentError 1", "taviIndex_t"},
                 {Index, "Index", "ImStreamError 3", "taviIndex_t"},
                 {Query, "UpdateConfiguration", "ImInvalidArgumentError 1", "taviQuery_t"},
                 {Query, "Start", "ImStreamError 0", "taviQuery_t"},
                 {Query, "GetData", "ImStreamError 0", "taviQuery_t"},
                 {Query, "Stop", "ImStreamError 0", "taviQuery_t"},
                 {AssistantObject, "ProcessRequest", "ImStreamError 3", "taviAssistant_t"},
                 {AssistantObject, "Erase", "ImStreamError 3", "taviAssistant_t"}};
    // A function that returns false and one that throws must give the same error, since
    // FalseIfThrows makes them equal. Eleven functions tested in two ways give 22 cases, and the
    // entry point adds two.
    for (const char* how : {"refuse", "throw"}) {
        for (const auto& c : cases)
            EXPECT_THAT(ErrorOf([&] { UseEverything(c.kind, Tag(how, c.function)); }),
                        IsError(c.error, "Plug-in implementation of '" + c.function + "' method in '" + c.table +
                                             "' reported an error!"));
        EXPECT_THAT(ErrorOf([&] { UseEverything(EngineItself, Tag(how, "taviCreateSearchEngine")); }),
                    IsError("ImConfigurationError 0", "Error creating search engine!"));
    }
    // An exception that left a destructor would end the process, so getting past this line is the
    // check. The two kinds cover the destructors of the engine and of the wrappers.
    for (const SmKind kind : {EngineItself, Query}) UseEverything(kind, Tag("throw", "Destroy"));
}

TEST(SearchEngine, RefusesIncompleteTables) {
    const CmEngineWatch watch;  // It also checks that an incomplete engine is destroyed.
    const struct {
        SmKind kind;
        std::string name;
        CmStrings members;
    } cases[] = {{EngineItself, "search engine", {"Reserved", "CreateIndex", "CreateQuery", "CreateAssistant"}},
                 {Index, "index", {"Destroy", "UpdateConfiguration", "Index"}},
                 {Query, "query", {"Destroy", "UpdateConfiguration", "Start", "Stop", "GetData"}},
                 {AssistantObject, "assistant", {"Destroy", "Erase", "ProcessRequest"}}};
    // Leaves out one member at a time, so the test fails if one of these 15 is no longer checked
    // for null. The engine's own Destroy is not in the list.
    for (const auto& c : cases)
        for (const std::string& member : c.members)
            EXPECT_THAT(ErrorOf([&] { UseEverything(c.kind, Tag("omit", member)); }),
                        IsError("ImToolkitIntegrityError 0", "failed to fill the " + c.name + " object"))
                << member;
}

TEST(SearchEngine, ReportsLibrariesThatAreNoEngines) {
    const auto load = [](const std::string& attribute) {
        return ErrorOf([&] { const CmSearchEngine engine(*Element("<search_engine " + attribute + "/>")); });
    };
    // The three loads stop at different stages: no attribute, no such file, and a file that loads
    // but lacks the entry point.
    EXPECT_THAT(load(""), IsError("ImConfigurationError 0", "must have an 'plugin' attribute"));
    EXPECT_THAT(load("plugin='missing'"), IsError("ImFileError 6", "'missing'"));
    EXPECT_THAT(load("plugin='empty-engine'"), IsError("ImFileError 6", "taviCreateSearchEngine missing"));
}

class CmLoadedEngine : public testing::Test {
protected:
    // The order of the members matters. The engine is built from the element, and the watch comes
    // first so that it still exists when the engine is destroyed.
    CmEngineWatch watch;
    const decltype(Element("")) element = Element("<search_engine plugin='scripted-engine'/>");
    std::optional<CmSearchEngine> engine{std::in_place, *element};
};

TEST_F(CmLoadedEngine, PassesArgumentsToObjectsThatOutliveIt) {
    const auto query = engine->CreateQuery("d", true, "p", *element, {"b", "a"});
    // The query keeps working because it has its own table and services and the plug-in is never
    // unloaded. Its properties were given as b, a and arrive sorted, since they pass through a
    // std::set.
    engine.reset();
    query->Start(-1, 2);
    EXPECT_THAT(watch.GetCalls("CreateQuery"),
                ElementsAre(std::string("CreateQuery p d tracked a b ") + Prolog + "<plugin_configuration/>"));
    EXPECT_THAT(watch.GetCalls("Start"), ElementsAre("Start p -1 2"));
}

TEST_F(CmLoadedEngine, LendsTheItemToTheIndex) {
    auto properties = std::make_unique<CmPropertySet>();
    properties->SetProperty("NumberOfObjects", new CmInt32Property(2));
    properties->SetProperty("ObjectId[0]", new CmStringProperty("car"));
    properties->SetProperty("ObjectId[1]", new CmInt32Property(1));
    properties->SetProperty("Speed[1]", new CmDoubleProperty(2.5));
    properties->SetProperty("Time", new CmUTCTimeProperty(77));
    properties->SetProperty("Mask", new CmPrivacyMaskProperty());
    watch.journal.onIndex = [](taviIndexData_t& data) {
        taviString_t text, speed = ToPlugInString("Speed"), time = ToPlugInString("Time"),
                           mask = ToPlugInString("Mask");
        taviProperty_t value;
        EXPECT_EQ(data.beginTime, 1234);
        EXPECT_TRUE(data.ReadPayload(&data, &text) && Text(text) == "<a/>");
        EXPECT_EQ(data.ReadNumberOfObjects(&data), 2);
        EXPECT_TRUE(data.ReadObjectId(&data, 0, &text) && Text(text) == "car");
        EXPECT_FALSE(data.ReadObjectId(&data, 1, &text));
        // The type numbers are written out, so the test also fails if the enumerators get other
        // values in the plug-in interface.
        EXPECT_TRUE(data.ReadIndexedProperty(&data, &speed, 1, &value) && value.type == 3 && value.value.real == 2.5);
        EXPECT_TRUE(data.ReadProperty(&data, &time, &value) && value.type == 4 && value.value.time == 77);
        EXPECT_FALSE(data.ReadProperty(&data, &speed, &value));
        EXPECT_FALSE(data.ReadProperty(&data, &mask, &value));  // Its string value throws.
        return true;
    };
    engine->CreateIndex("d", false, "p", *element)->Index(*MakeItem(std::move(properties)));
}

TEST_F(CmLoadedEngine, TakesTheLastResultAndFailsOnAnImpossibleOne) {
    const auto query = engine->CreateQuery("d", false, "p", *element, {});
    // `noData` claims five bytes behind a null pointer, and type 7 on the next line matches no
    // case in CreateProperty.
    const taviString_t name = ToPlugInString("n"), noData{5, nullptr};
    const taviProperty_t number{taviInt64, {.int64 = 9}}, unknown{7, {}};
    watch.journal.onGetData = [&](taviQueryResult_t& result, const taviLibrary_t&) {
        // Gives true only if both results and the number are accepted and the unknown type is
        // refused; otherwise GetData would throw.
        return result.WriteResult(&result, 1, 2, false, true, nullptr, nullptr) &&
               result.WriteResult(&result, 3, 4, true, false, &name, &name) &&
               result.WriteProperty(&result, &name, &number) && !result.WriteProperty(&result, &name, &unknown);
    };
    const auto hit = query->GetData();
    EXPECT_EQ(ShowResult(*hit), "3-4 n");
    EXPECT_TRUE(hit->IsSequenceStart() && !hit->IsSequenceEnd() && hit->GetDataSize() == 1);
    EXPECT_EQ(dynamic_cast<const ImInt64Property&>(*hit->GetProperty("n")).GetValue(), 9);

    watch.journal.onGetData = [&](taviQueryResult_t& result, const taviLibrary_t&) {
        return result.WriteProperty(&result, &name, &number);
    };
    EXPECT_EQ(query->GetData(), nullptr);
    watch.journal.onGetData = [&](taviQueryResult_t& result, const taviLibrary_t&) {
        // The plug-in reports success because its result was refused, so the error has to come
        // from `refused`. Here the end time causes the refusal.
        return !result.WriteResult(&result, 1, INT64_MAX, true, true, &name, &name);
    };
    EXPECT_THAT(ErrorOf([&] { query->GetData(); }), IsError("ImStreamError 0"));
    watch.journal.onGetData = [&](taviQueryResult_t& result, const taviLibrary_t&) {
        return !result.WriteResult(&result, 1, 2, true, true, &noData, &name);
    };
    EXPECT_THAT(ErrorOf([&] { query->GetData(); }), IsError("ImStreamError 0"));
}

TEST_F(CmLoadedEngine, KeepsTheStringsOfGetDataAcrossAStop) {
    const auto query = engine->CreateQuery("d", false, "p", *element, {});
    watch.journal.onGetData = [&](taviQueryResult_t&, const taviLibrary_t& library) {
        // 99 bytes are 33 groups of three, and each group becomes four characters, so zero bytes
        // give 132 times 'A'.
        const std::string bytes(99, '\0');
        taviString_t input = ToPlugInString(bytes), text;
        EXPECT_TRUE(library.EncodeBase64(library.context, &input, &text));
        // This inner call ends while GetData is still running, so its EndCall must clear nothing.
        query->Stop();
        EXPECT_EQ(Text(text), std::string(132, 'A'));
        return true;
    };
    query->GetData();
}

TEST(SearchServices, ReadXml) {
    // Nothing here goes through Call, so EndCall does not run and the strings last as long as
    // `services`.
    CmMetadataSearchLibrary services;
    const taviLibrary_t& library = *services.GetInterface();
    const auto value = [&](taviString_t xml, const char* path, const char* defaultValue = nullptr) {
        taviString_t text;
        return library.GetXmlValue(library.context, &xml, path, defaultValue, &text) ? Text(text) : "false";
    };
    EXPECT_EQ(value({0, "<a><b>x</b></a>"}, "/a/b"), "x");
    // The first 8 bytes are the whole element, so the junk after them is not parsed.
    EXPECT_EQ(value({8, "<a>y</a>junk"}, "/a"), "y");
    EXPECT_EQ(value({0, "<a>x<b/>y</a>"}, "/a/text()[2]"), "y");
    EXPECT_EQ(value({0, "<a> </a>"}, "/a", "d"), "");
    EXPECT_EQ(value({0, "<a/>"}, "/a/c", "d"), "d");
    EXPECT_EQ(value({0, "<a/>"}, "/a/c"), "false");
    // A default stands in for a missing node, but not for XML or a path that is invalid.
    EXPECT_EQ(value({0, "<a"}, "/a", "d"), "false");
    EXPECT_EQ(value({0, "<a/>"}, "[[", "d"), "false");
    std::string reused = "<a>1</a>";
    EXPECT_EQ(value(ToPlugInString(reused), "/a"), "1");
    // The address and the length stay the same but the contents differ, so the kept document must
    // not be used again.
    reused[3] = '2';
    EXPECT_EQ(value(ToPlugInString(reused), "/a"), "2");
    // The element has 4 bytes, so this text has exactly 1,048,576, the longest allowed. The next
    // one has one byte more.
    EXPECT_EQ(value(ToPlugInString("<a/>" + std::string((1 << 20) - 4, ' ')), "/a"), "");
    EXPECT_EQ(value(ToPlugInString("<a/>" + std::string((1 << 20) - 3, ' ')), "/a"), "false");

    const taviString_t xml = ToPlugInString("<t><r id='1'>x<c>a</c></r><r id='2'/></t>");
    // In `lenient` the id is required and c falls back to "-". In `strict` both are required,
    // which the second row fails because it has no c.
    const char *const columns[] = {"@id", "c", nullptr}, *const lenient[] = {nullptr, "-"}, *const strict[2] = {};
    taviStringArray_t cells;
    ASSERT_TRUE(library.GetXmlTable(library.context, &xml, "/t/r", columns, lenient, &cells));
    CmStrings texts;
    for (std::uint32_t i = 0; i < cells.count; ++i) texts.push_back(Text(cells.items[i]));
    EXPECT_THAT(texts, ElementsAre("x", "1", "a", "", "2", "-"));
    EXPECT_FALSE(library.GetXmlTable(library.context, &xml, "/t/r", columns, strict, &cells));
    // Without rows the columns are never looked at, so even strict defaults succeed with 0 cells.
    EXPECT_TRUE(library.GetXmlTable(library.context, &xml, "/t/none", columns, strict, &cells) && cells.count == 0);
}

TEST(SearchServices, ConvertBase64AndTimes) {
    CmMetadataSearchLibrary services;
    const taviLibrary_t& library = *services.GetInterface();
    // Length 4 cuts the input to "AGEA", which stands for the bytes 0, 'a', 0. `invalid` serves
    // both conversions: a colon is no Base64 character, and RFC 3339 requires a time zone offset.
    const taviString_t encoded{4, "AGEAjunk"}, invalid = ToPlugInString("2024-01-01T00:00:00");
    taviString_t text;
    std::int64_t time;
    EXPECT_TRUE(library.DecodeBase64(library.context, &encoded, &text) && Text(text) == std::string("\0a\0", 3));
    EXPECT_FALSE(library.DecodeBase64(library.context, &invalid, &text));
    ASSERT_TRUE(library.FormatTime(library.context, 1'700'000'000'123, &text));
    // ParseTime ignores its context, so null will do. The 123 milliseconds survive the way through
    // text.
    EXPECT_TRUE(library.ParseTime(nullptr, &text, &time) && time == 1'700'000'000'123);
    EXPECT_FALSE(library.FormatTime(library.context, INT64_MIN, &text));
    EXPECT_FALSE(library.ParseTime(nullptr, &invalid, &time));
}

}  // namespace
