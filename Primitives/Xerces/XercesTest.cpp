/*
 * Exercises the XML wrappers through their public interface: the tests load short documents,
 * select or change nodes, and compare the joined values or the serialized text. Two parameterized
 * suites cover selection and the reading of values; the others cover namespaces, writing,
 * lifetimes, errors, encodings, files, threads and use outside main. Several tests share
 * toolkitText, so a change to it shifts their expected results. Expected failures are checked by
 * exception type and, for the wrappers' own errors, by code.
 */
#include "Primitives/Xerces/Xerces.h"

#include <gmock/gmock.h>

#include <xercesc/dom/DOM.hpp>

#include <limits>
#include <new>
#include <thread>
#include <utility>

#include "Primitives/Common/Strings.h"
#include "Primitives/File/File.h"
#include "Primitives/GUID/GUID.h"
#include "Primitives/TimeStamp/TimeStamp.h"
#include "Primitives/Xerces/XPath.h"
#include "Testing/Errors.h"
#include "Testing/FailingMemory.h"
#include "Testing/TemporaryFolder.h"

using namespace NmXerces;
using NmError::CmIntegrityError;
using NmError::CmIntegrityErrorCode;
using NmTesting::CodeOf;

namespace {

// The expected values below depend on these details: the three x elements at two depths, the last
// one in CDATA, the empty id, the kept attribute on the second bank alone, and two port elements
// in different namespaces. The line breaks between elements are text nodes, which element lists
// must leave out.
const char* const toolkitText = R"(<toolkit type="source">
  <provider>files</provider>
  <config id="" a="1">
    <bank><path>/mnt/"1"</path><x>one</x></bank>
    <bank kept="yes"><path>/mnt/2</path><x>two</x><deep><x><![CDATA[three]]></x></deep></bank>
    <p:port xmlns:p="urn:p">1</p:port>
    <port xmlns="urn:q">2</port>
  </config>
</toolkit>)";

// Returns the value of each node, or its name if it has no value.
template <class Nodes>
std::string Join(const Nodes& nodes) {
    std::string all;
    for (const auto& node : nodes) {
        std::string value;
        // Whitespace alone reads as empty, so the root, whose first text is a line break and
        // blanks, appears as toolkit.
        if (!node->GetValue(value) || value.empty()) value = node->GetName();
        all += (all.empty() ? "" : " ") + value;
    }
    return all;
}

}  // namespace

TEST(UnreadPaths, NameTheOutermostNodesThatNobodyHasRead) {
    const auto document = CmXmlWrapper::LoadXml(
        "<a xmlns='urn:a' x='1' y='2'><b>1</b><c><d/><e z='3'/></c><f><g/></f><h u='4'><i/></h><b>2</b></a>");
    EXPECT_TRUE(document->GetUnreadPaths().empty());  // Nothing is tracked yet.
    document->TrackReading();
    std::string value;
    document->GetDocumentElement()->GetAttributeValue("x", value);
    // Marks the first b. The second one stays unread and is listed as /a/b too, because the paths
    // carry no positions.
    document->SelectSingleNode("/a/b");
    // Reading z keeps c and e off the list, but the unread sibling d is still named.
    document->SelectNodes("c/e/@z");
    document->SelectSingleNode("h")->ToString("UTF-8");
    // The order is that of the document. g is missing because f already stands for it, and the
    // xmlns declaration is not reported.
    EXPECT_THAT(document->GetUnreadPaths(), testing::ElementsAre("/a/@y", "/a/c/d", "/a/f", "/a/b"));
}

struct SmSelectCase {
    const char* name;
    const char* expression;
    // The output of Join, so an empty string means no match.
    const char* found;
};
class CmSelect : public testing::TestWithParam<SmSelectCase> {};

TEST_P(CmSelect, FindsInDocumentOrder) {
    const auto document = CmXmlWrapper::LoadXml(toolkitText);
    const auto nodes = document->SelectNodes(GetParam().expression);
    EXPECT_EQ(Join(nodes), GetParam().found);
    const auto first = document->SelectSingleNode(GetParam().expression);
    // An assertion that ends the test here, since front of an empty list below would be undefined.
    ASSERT_EQ(first == nullptr, nodes.empty());
    if (first) {
        EXPECT_EQ(first->GetDomNode(), nodes.front()->GetDomNode());
    }
}
// Relative paths start at the root element: toolkit finds nothing because the root is not its own
// child, while //toolkit starts above it. The path config/port compares qualified names, so it
// skips p:port and gives 2. The empty id shows up as its name through Join. In ReverseAxis, deep
// lies in the second bank, whose preceding sibling holds the x with one; the union with //x must
// not list that node twice.
INSTANTIATE_TEST_SUITE_P(
    , CmSelect,
    testing::Values(
        SmSelectCase{"Absolute", "/toolkit/provider", "files"}, SmSelectCase{"Relative", "provider", "files"},
        SmSelectCase{"RootAlone", "/toolkit", "toolkit"}, SmSelectCase{"RootIsNoChild", "toolkit", ""},
        SmSelectCase{"OtherRoot", "/other/provider", ""}, SmSelectCase{"CaseCounts", "/toolkit/Provider", ""},
        SmSelectCase{"EveryBranch", "config/bank/x", "one two"}, SmSelectCase{"FromDot", "./config/bank/x", "one two"},
        SmSelectCase{"AnyDepth", "//x", "one two three"}, SmSelectCase{"BelowDot", ".//x", "one two three"},
        SmSelectCase{"AnyDepthMeetsTheRoot", "//toolkit", "toolkit"}, SmSelectCase{"BelowDotDoesNot", ".//toolkit", ""},
        SmSelectCase{"PlainNamesKnowNoNamespaces", "config/port", "2"},
        SmSelectCase{"DeclaredPrefix", "config/*[local-name()='port' and namespace-uri()='urn:p']", "1"},
        SmSelectCase{"Position", "config/bank[2]/x", "two"},
        SmSelectCase{"AttributeIsThere", "//bank[@kept]/path", "/mnt/2"},
        SmSelectCase{"ChildText", "config/bank[path=\"/mnt/2\"]/x", "two"}, SmSelectCase{"Attribute", "config/@a", "1"},
        SmSelectCase{"AttributeAtAnyDepth", "//config/@a", "1"}, SmSelectCase{"NoAttribute", "/toolkit/config/@b", ""},
        SmSelectCase{"EmptyAttribute", "config/@id", "id"}, SmSelectCase{"CDataIsText", "//x[text()='three']", "three"},
        SmSelectCase{"ReverseAxis", "//deep/ancestor::bank/preceding-sibling::bank/x | //x", "one two three"}),
    [](const auto& info) { return std::string(info.param.name); });

TEST(Select, SeesFromTheNode) {
    const auto config = CmXmlWrapper::LoadXml(toolkitText)->SelectSingleNode("config");
    EXPECT_EQ(Join(config->SelectNodes("bank/x")), "one two");
    EXPECT_EQ(Join(config->SelectSingleNode("bank[2]")->SelectNodes(".//x")), "two three");
    // A leading // starts at the document even when asked of the second bank.
    EXPECT_EQ(Join(config->SelectSingleNode("bank[2]")->SelectNodes("//x")), "one two three");
    EXPECT_EQ(config->SelectSingleNode("/")->GetName(), "#document");
    EXPECT_EQ(config->SelectSingleNode("@a")->SelectSingleNode("..")->GetName(), "config");
    // The banks have no text of their own and appear by name; the ports give 1 and 2.
    EXPECT_EQ(Join(config->GetChildNodes()), "bank bank 1 2");

    const auto removed = config->SelectSingleNode("bank");
    config->GetDomNode()->removeChild(removed->GetDomNode());
    EXPECT_EQ(Join(removed->SelectNodes("x")), "one");
    // The predicate needs the engine, and its copy of the document no longer contains this node.
    EXPECT_EQ(CodeOf<CmXmlError>([&] { removed->SelectNodes("x[1]"); }), CmXmlError::Select);

    const auto empty = CmXmlWrapper::LoadXml("<a><b/></a>");
    empty->GetDomDocument()->removeChild(empty->GetDocumentElement()->GetDomNode());
    EXPECT_TRUE(empty->SelectNodes("b").empty() && empty->SelectNodes("b[1]").empty());
}

TEST(Select, EndsNoProcessWithoutMemory) {
    if (!NmTesting::CanAllocationsFail()) GTEST_SKIP() << "A sanitizer allocates the memory.";
    const auto document = CmXmlWrapper::LoadXml(toolkitText);
    static int failAt = 0;  // The number of the next allocation that fails, or 0.
    // Counts down and fails one allocation: from 3 it gives 2, 1 and 0, so the third fails, and
    // later ones succeed.
    NmTesting::allocationFails = [] { return failAt > 0 && --failAt == 0; };
    // Repeats the selection with a failure at the first allocation, then the second and so on,
    // until a run makes fewer than nth allocations.
    for (int nth = 1, done = 0; !done; ++nth) {
        failAt = nth;
        try {
            document->SelectNodes("/toolkit/config/@a");
        } catch (const std::bad_alloc&) {
        }
        // A rest above 0 means that the failure was never reached: with 40 allocations, nth 41
        // leaves 1. Setting 0 also keeps the test's own code from failing.
        done = std::exchange(failAt, 0) > 0;
    }
    NmTesting::allocationFails = nullptr;
}

TEST(Select, ReportsWhatIsNoSelection) {
    const auto document = CmXmlWrapper::LoadXml(toolkitText);
    testing::internal::CaptureStderr();
    // Besides syntax errors, the list has a number instead of a node set, a prefix declared on
    // p:port alone and so not in scope at the root, a variable, an unknown function and one that
    // belongs to XSLT.
    for (const char* expression : {"", "a/", "x[", "count(//x)", "p:x", "$x", "x[f()]", "document('/etc/passwd')"})
        EXPECT_EQ(CodeOf<CmXmlError>([&] { document->SelectNodes(expression); }), CmXmlError::Select) << expression;
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
}

TEST(Select, GivesEachNodeOfAUnionOnceInDocumentOrder) {
    const auto document = CmXmlWrapper::LoadXml("<r><a x='1' y='2'><b/></a><c/></r>");
    const auto namesOf = [&](const char* expression) {
        std::string names;
        for (const auto& node : document->SelectNodes(expression)) names += node->GetName() + " ";
        return names;
    };
    EXPECT_EQ(namesOf("//* | //*/.."), "#document r a b c ");
    // The operands are not in document order. Attributes sort behind their element and before its
    // children, and r is not selected.
    EXPECT_EQ(namesOf("//c | //@* | /r/.. | //b | //a"), "#document a x y b c ");
}

TEST(Select, KnowsNamespaces) {
    const auto document = CmXmlWrapper::LoadXml(
        "<m:Stream xmlns:m='urn:m' xmlns:o='urn:o'><m:Frame UtcTime='then'/><o:Frame/></m:Stream>");
    // The empty prefix puts Stream and Frame into urn:m, whatever prefix the document uses.
    // UtcTime has no namespace and stays as it is.
    const auto time = document->SelectSingleNode("/Stream/Frame/@UtcTime", {{"", "urn:m"}});
    ASSERT_TRUE(time);
    EXPECT_TRUE(time->SetValue("now"));
    std::string value;
    EXPECT_TRUE(document->SelectSingleNode("m:Frame")->GetAttributeValue("UtcTime", value));
    EXPECT_EQ(value, "now");
    EXPECT_EQ(document->SelectNodes("x:*", {{"x", "urn:o"}}).size(), 1u);
    // The caller's m hides the document's m, so the element in urn:o is found.
    EXPECT_EQ(document->SelectNodes("m:Frame", {{"m", "urn:o"}}).front()->GetName(), "o:Frame");
    // Binding x alone leaves unprefixed names without a namespace, and the elements are in urn:m
    // and urn:o.
    EXPECT_FALSE(document->SelectSingleNode("/Stream/Frame", {{"x", "urn:m"}}));
    EXPECT_TRUE(CmXmlWrapper::LoadXml("<a xml:lang='da'/>")->SelectSingleNode("@xml:lang"));
    // Names without a prefix belong to the document's default namespace.
    EXPECT_TRUE(CmXmlWrapper::LoadXml("<a xmlns='urn:a'><b/></a>")->SelectSingleNode("/a/b[1]"));
}

TEST(Select, PrefixesElementNamesOnly) {
    // The first div stands where an operand must, after or, and is an element; the second follows
    // one and is the operator. The 2, the quoted text, last and p:g stay unchanged.
    EXPECT_EQ(PrefixElementNames("/a/b[c and @d='e f' or div div 2]//*[last()]/p:g/self :: h", "x"),
              "/x:a/x:b[x:c and @d='e f' or x:div div 2]//*[last()]/p:g/self :: x:h");
    // The star after a multiplies, f-g is a single name, and text before its parenthesis is a node
    // test.
    EXPECT_EQ(PrefixElementNames("a*b | attribute::c | $d | e[.=1.5]/text() | f-g", "x"),
              "x:a*x:b | attribute::c | $d | x:e[.=1.5]/text() | x:f-g");
}

struct SmValueCase {
    const char* name;
    const char* text;
    bool found;
    // What the variable holds afterwards; if no value is found, it keeps its initial "before".
    const char* value;
};
class CmValue : public testing::TestWithParam<SmValueCase> {};

TEST_P(CmValue, IsTheFirstTextAsItStands) {
    std::string value = "before";
    EXPECT_EQ(CmXmlWrapper::LoadXml(GetParam().text)->GetDocumentElement()->GetValue(value), GetParam().found);
    EXPECT_EQ(value, GetParam().value);
}
// A child's text does not count as the parent's, and a comment splits text into two nodes, of
// which the first is read. The byte E6 is æ in ISO-8859-1 and comes back as UTF-8; &#50; is the
// digit 2.
INSTANTIATE_TEST_SUITE_P(
    , CmValue,
    testing::Values(SmValueCase{"Empty", "<a/>", false, "before"},
                    SmValueCase{"NoText", "<a><b>x</b><!--y--></a>", false, "before"},
                    SmValueCase{"Blank", "<a> \t\r\n </a>", true, ""},
                    SmValueCase{"Untrimmed", "<a> x </a>", true, " x "},
                    SmValueCase{"CData", "<a><![CDATA[<x>]]></a>", true, "<x>"},
                    SmValueCase{"FirstOfTwo", "<a>x<!--c-->y</a>", true, "x"},
                    SmValueCase{"BeyondAscii", "<a>Übersicht \U0001F4F7</a>", true, "Übersicht \U0001F4F7"},
                    SmValueCase{"Declared", "<?xml version='1.0' encoding='ISO-8859-1'?><a>\xE6</a>", true, "æ"},
                    SmValueCase{"PredefinedEntities", "<a>1&amp;&#50;</a>", true, "1&2"}),
    [](const auto& info) { return std::string(info.param.name); });

TEST(Value, ConvertsWholeTexts) {
    const auto root =
        CmXmlWrapper::LoadXml("<a n='-7' g='x' t='2021-09-17T10:36:59Z'><b>42 </b></a>")->GetDocumentElement();
    int number = 5;
    unsigned short small = 5;
    EXPECT_TRUE(root->GetAttributeValue("n", number));
    EXPECT_FALSE(root->GetAttributeValue("none", number));
    EXPECT_EQ(number, -7);
    try {
        root->SelectSingleNode("b")->GetValue(small);
        FAIL();
    } catch (const CmXmlError& error) {
        EXPECT_EQ(error.GetErrorCode(), CmXmlError::ConvertValue);
        EXPECT_STREQ(error.what(), "Error converting node value '42 ' to type unsigned short!");
        EXPECT_TRUE(error.GetLocation().starts_with("NmXerces::CmXmlNodeWrapper::GetValue")) << error.GetLocation();
        EXPECT_TRUE(error.GetDescription().ends_with("It is the value of '/a/b'.")) << error.GetDescription();
    }
    try {
        root->GetAttributeValue("g", number);
        FAIL();
    } catch (const CmXmlError& error) {
        EXPECT_TRUE(error.GetDescription().ends_with("It is the value of '/a/@g'.")) << error.GetDescription();
    }
    EXPECT_EQ(small, 5);
    NmGUID::CmGUID guid;
    EXPECT_EQ(CodeOf<CmXmlError>([&] { root->GetAttributeValue("g", guid); }), CmXmlError::ConvertValue);
    NmTimeStamp::CmTimeStamp time;
    EXPECT_TRUE(root->GetAttributeValue("t", time));
    // That is 1631875019 whole seconds since 1970, times 1000.
    EXPECT_EQ(time.GetAsMilliseconds(), 1631875019000);
}

TEST(Value, WritesWhatItReads) {
    const auto root = CmXmlWrapper::CreateDocument("a")->GetDocumentElement();
    const auto keeps = [&](auto value) {
        auto fromText = value, fromAttribute = value;
        root->SetValue(value);
        root->SetAttributeValue("v", value);
        return root->GetValue(fromText) && root->GetAttributeValue("v", fromAttribute) && fromText == value &&
               fromAttribute == value;
    };
    EXPECT_TRUE(keeps(std::numeric_limits<std::int64_t>::min()));
    EXPECT_TRUE(keeps(std::numeric_limits<std::uint64_t>::max()));
    EXPECT_TRUE(keeps(std::int32_t{-1}) && keeps(std::uint32_t{0xFFFFFFFF}));
    // Nothing is serialized here, so markup characters and the carriage return must come back
    // exactly.
    EXPECT_TRUE(keeps(std::string("\U0001F4F7 & <'\">\r\n\t]]>")));
    EXPECT_TRUE(keeps(NmCommon::cistring_t("Name")));
    NmGUID::CmGUID guid;
    guid.GenerateNew();
    EXPECT_TRUE(keeps(guid));
    root->SetValue("\xFF");
    std::string value;
    EXPECT_TRUE(root->GetValue(value));
    EXPECT_EQ(value, std::string(3, '?'));
}

TEST(Value, IsWrittenWhatItReplaces) {
    const auto document = CmXmlWrapper::LoadXml("<!DOCTYPE a [<!ELEMENT a ANY>]><a><![CDATA[old]]>&quot;</a>");
    // A CDATA section cannot contain ]]>, so the new value has to end up as ordinary text.
    document->GetDocumentElement()->SetValue("x]]>y");
    // Loading the output again shows that it is well formed. The quote from &quot; is a second
    // text node and survives.
    EXPECT_EQ(CmXmlWrapper::LoadXml(document->ToString("UTF-8"))->GetDocumentElement()->ToString("UTF-8"),
              "<a>x]]&gt;y\"</a>");
}

TEST(Value, ReplacesTheFirstTextOnly) {
    // The first text is x, behind the element b, and the CDATA section is a second one that must
    // stay.
    const auto document = CmXmlWrapper::LoadXml("<a><b/>x<![CDATA[y]]></a>");
    document->GetDocumentElement()->SetValue("new");
    document->SelectSingleNode("b")->SetValue("text");
    EXPECT_EQ(document->GetDocumentElement()->ToString("UTF-8"), "<a><b>text</b>new<![CDATA[y]]></a>");
}

TEST(Node, KeepsItsDocumentAlive) {
    auto document = CmXmlWrapper::LoadXml("<a><b>x</b></a>");
    auto other = CmXmlWrapper::CreateDocument("c");
    const auto parsed = document->SelectSingleNode("b"), made = other->GetDocumentElement();
    // From here on the node wrappers alone hold the two documents.
    document.reset();
    other.reset();
    EXPECT_EQ(made->AddChild(parsed)->ToString("UTF-8"), "<b>x</b>");  // From another document.
    // AddChild returns the copy, so y goes into the second b and the first keeps x.
    made->AddChild(made->SelectSingleNode("b"))->SetValue("y");        // From the same document.
    EXPECT_EQ(made->ToString("UTF-8"), "<c><b>x</b><b>y</b></c>");
    EXPECT_EQ(parsed->ToString("UTF-8"), "<b>x</b>");
}

TEST(Node, RefusesWhatItCannotDo) {
    const auto document = CmXmlWrapper::LoadXml("<a>x</a>");
    const auto root = document->GetDocumentElement(), text = document->SelectSingleNode("text()");
    CmXmlNodeWrapper empty(document, nullptr);
    std::string value;
    EXPECT_EQ(CodeOf<CmIntegrityError>([&] { empty.GetName(); }), CmIntegrityErrorCode::InvalidState);
    EXPECT_EQ(CodeOf<CmIntegrityError>([&] { empty.GetValue(value); }), CmIntegrityErrorCode::InvalidState);
    EXPECT_EQ(CodeOf<CmIntegrityError>([&] { empty.SetValue(""); }), CmIntegrityErrorCode::InvalidState);
    EXPECT_EQ(CodeOf<CmIntegrityError>([&] { empty.AddChild("b"); }), CmIntegrityErrorCode::InvalidState);
    EXPECT_EQ(CodeOf<CmIntegrityError>([&] { empty.SelectNodes("b"); }), CmIntegrityErrorCode::InvalidState);
    EXPECT_EQ(CodeOf<CmIntegrityError>([&] { empty.SelectSingleNode("b"); }), CmIntegrityErrorCode::InvalidState);
    EXPECT_EQ(CodeOf<CmIntegrityError>([&] { empty.ToString("UTF-8"); }), CmIntegrityErrorCode::InvalidState);
    EXPECT_EQ(CodeOf<CmIntegrityError>([&] { text->GetAttributeValue("b", value); }),
              CmIntegrityErrorCode::InvalidState);
    EXPECT_EQ(CodeOf<CmIntegrityError>([&] { text->SetAttributeValue("b", ""); }), CmIntegrityErrorCode::InvalidState);
    // A null argument is reported as OutOfRange, unlike a wrapper that is itself empty.
    EXPECT_EQ(CodeOf<CmIntegrityError>([&] { root->AddChild(boost::shared_ptr<CmXmlNodeWrapper>()); }),
              CmIntegrityErrorCode::OutOfRange);
    EXPECT_EQ(CodeOf<CmXmlError>([&] { text->AddChild(root); }), CmXmlError::AddNode);
    EXPECT_EQ(CodeOf<CmXmlError>([&] { root->AddChild(document->SelectSingleNode("/")); }), CmXmlError::AddNode);
    EXPECT_TRUE(empty.GetChildNodes().empty());
    // The blank makes the name invalid, and the library's own exception comes through.
    EXPECT_THROW(root->AddChild("no name"), xercesc::DOMException);
    // The exception outlives the parser whose document threw it.
    EXPECT_THROW(CmXmlWrapper::LoadXml("<a/>")->SelectSingleNode("/a")->AddChild("no name"), xercesc::DOMException);
    // Here the same bad name is reported as CmXmlError.
    EXPECT_EQ(CodeOf<CmXmlError>([&] { CmXmlWrapper::CreateDocument("no name"); }), CmXmlError::CreateDocument);
}

TEST(ToString, WritesInTheEncodingNamed) {
    const auto document = CmXmlWrapper::LoadXml("<a b='é'/>");
    EXPECT_EQ(document->ToString("UTF-8"), R"(<?xml version="1.0" encoding="UTF-8" standalone="no" ?><a b="é"/>)");
    std::string text;
    document->GetDocumentElement()->ToString(text, "UTF-16");
    using namespace std::string_literals;
    // Two bytes for each character, low byte first, so é is E9 00. The s suffix keeps the embedded
    // zeros, at which a plain C string would end.
    EXPECT_EQ(text, "<\0a\0 \0b\0=\0\"\0\xE9\0\"\0/\0>\0"s);
    EXPECT_EQ(CodeOf<CmXmlError>([&] { document->ToString("none such"); }), CmXmlError::SerializeDocument);
    // XML 1.0 has no way to write this character, so setting it works but serializing fails.
    document->GetDocumentElement()->SetValue("\x01");
    EXPECT_EQ(CodeOf<CmXmlError>([&] { document->GetDocumentElement()->ToString("UTF-8"); }),
              CmXmlError::SerializeNode);
}

TEST(XmlFile, IsLoadedAsSaved) {
    const NmTesting::CmTemporaryFolder folder;
    const std::string path = folder / "a & ü.xml";
    const auto document = CmXmlWrapper::LoadXml(toolkitText);
    document->Save(path, "UTF-8");
    EXPECT_TRUE(NmTesting::ReadText(path).starts_with("\xEF\xBB\xBF<?xml"));
    EXPECT_EQ(Join(CmXmlWrapper::Load(path)->SelectNodes("//x")), "one two three");
    // Saving a loaded file must give the same bytes, so that indentation does not grow with each
    // round.
    const std::string saved = NmTesting::ReadText(path);
    CmXmlWrapper::Load(path)->Save(path, "UTF-8");
    EXPECT_EQ(NmTesting::ReadText(path), saved);
    // Indenting would add blanks to the text of such mixed content, so it must come back
    // unchanged.
    for (const char* mixed : {"<a>text<b/></a>", "<a>text<!--b--></a>"}) {
        CmXmlWrapper::LoadXml(mixed)->Save(path, "UTF-8");
        EXPECT_EQ(CmXmlWrapper::Load(path)->GetDocumentElement()->ToString("UTF-8"), mixed);
    }
    document->Save(path, "UTF-8");

    // If a document cannot be written, the file does not change. A full disk is reported.
    document->GetDocumentElement()->AddChild("bad")->SetValue("\x01");
    EXPECT_EQ(CodeOf<CmXmlError>([&] { document->Save(path, "UTF-8"); }), CmXmlError::SaveFile);
    EXPECT_TRUE(CmXmlWrapper::Load(path)->SelectSingleNode("provider"));
    // On Linux, writes to this device fail as if the disk were full.
    EXPECT_EQ(CodeOf<CmXmlError>([] { CmXmlWrapper::CreateDocument("a")->Save(std::string("/dev/full"), "UTF-8"); }),
              CmXmlError::SaveFile);
}

TEST(XmlFile, FailsWithItsReason) {
    const NmTesting::CmTemporaryFolder folder;
    const std::string bad = folder / "bad.xml", none = folder / "none.xml";
    for (const std::string& path : {none, std::string("/proc/self/mem")}) {  // The second one opens, but is unreadable.
        SCOPED_TRACE(path);
        try {
            CmXmlWrapper::Load(path);
            ADD_FAILURE();
        } catch (const CmXmlError& error) {
            EXPECT_EQ(error.GetErrorCode(), CmXmlError::LoadFile);
            EXPECT_EQ(error.what(), "Failed to load file '" + path + "'!");
            EXPECT_NE(NmError::FindCause<NmError::CmSystemError>(error), nullptr);
        }
    }
    // The end tag does not match b, and it stands on the second line, which the message must name.
    NmTesting::WriteText(bad, "<a>\n<b></a>");
    try {
        CmXmlWrapper::Load(bad);
        FAIL();
    } catch (const CmXmlError& error) {
        EXPECT_EQ(error.GetErrorCode(), CmXmlError::LoadFile);
        EXPECT_TRUE(error.GetMessage().starts_with("Fatal parse error in '" + bad + "', line 2, position "))
            << error.what();
    }
}

// Hosts may create and delete toolkits in static objects, before main and while the process exits.
struct SmEarlyAndLate {
    // Runs while static objects are destroyed, so serializing and parsing must still work then.
    ~SmEarlyAndLate() { CmXmlWrapper::LoadXml(document->ToString("UTF-8")); }
    boost::shared_ptr<CmXmlDocumentWrapper> document = CmXmlWrapper::LoadXml("<a>x</a>");
};
static const SmEarlyAndLate earlyAndLate;

TEST(Xml, WorksBeforeAndAfterMain) { EXPECT_EQ(earlyAndLate.document->GetDocumentElement()->GetName(), "a"); }

TEST(Xml, ThreadsWorkOnDocumentsOfTheirOwn) {
    const auto work = [] {
        // Fifty rounds in two threads make it likely that their work overlaps, including the error
        // paths.
        for (int i = 0; i < 50; ++i) {
            const auto document = CmXmlWrapper::LoadXml(toolkitText);
            EXPECT_EQ(Join(document->SelectNodes("config/bank/x")), "one two");
            EXPECT_EQ(Join(document->SelectNodes("//bank[@kept]/x")), "two");
            EXPECT_EQ(CodeOf<CmXmlError>([&] { document->SelectNodes("x["); }), CmXmlError::Select);
            EXPECT_EQ(CodeOf<CmXmlError>([] { CmXmlWrapper::LoadXml("<a>"); }), CmXmlError::Parse);
            CmXmlWrapper::CreateDocument("a")->GetDocumentElement()->AddChild(document->GetDocumentElement());
            document->ToString("UTF-8");
        }
    };
    std::thread one(work), two(work);
    one.join();
    two.join();
}
