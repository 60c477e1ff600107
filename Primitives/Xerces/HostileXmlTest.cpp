// Documents that would read files, exhaust memory, occupy the parser or overflow the stack.
#include <gtest/gtest.h>

#include <xercesc/framework/MemoryManager.hpp>
#include <xercesc/util/OutOfMemoryException.hpp>
#include <xercesc/util/PlatformUtils.hpp>
#include <xercesc/util/XMLString.hpp>

#include <utility>

#include "Primitives/File/File.h"
#include "Primitives/Xerces/LibraryInitializer.h"
#include "Primitives/Xerces/SaxReader.h"
#include "Primitives/Xerces/Xerces.h"

using namespace NmXerces;

namespace {

// Part of the message that CmWithDeclarationLimits gives for entity declarations. The declaration
// itself is refused, so cases that never get to use their entity expect it too.
constexpr char NoEntities[] = "entity declarations";

std::string Repeat(int times, const std::string& text) {
    std::string all;
    for (int i = 0; i < times; ++i) all += text;
    return all;
}

// Each entity refers to the previous one ten times.
std::string EntityBomb(const char* kind, const char* reference) {
    // The result ends inside the document type, so callers must add the closing bracket and the
    // content. If expanded, e9 would give a billion copies of "ha". For parameter entities, the
    // reference spells the percent sign as a character reference, because XML forbids a direct one
    // inside a declaration of the internal subset.
    std::string text = std::string("<!DOCTYPE a [<!ENTITY ") + kind + "e0 'ha'>";
    for (int i = 1; i < 10; ++i)
        text += std::string("<!ENTITY ") + kind + "e" + std::to_string(i) + " '" +
                Repeat(10, reference + std::to_string(i - 1) + ";") + "'>";
    return text;
}

std::string Numbered(int count, const std::string& before, const std::string& after) {
    std::string all;
    for (int i = 0; i < count; ++i) all += before + std::to_string(i) + after;
    return all;
}

// Elements whose names share a hash bucket of the tree.
std::string NamesOfOneList(int count) {
    std::string all;
    // Only a match lowers count. About one name in 257 lands in bucket 0, so 101 matches take
    // roughly 26,000 tries.
    for (int i = 0; count > 0; ++i) {
        const std::string name = "n" + std::to_string(i);
        if (xercesc::XMLString::hash(name.c_str(), 257) != 0) continue;
        all += "<" + name + "/>";
        --count;
    }
    return all;
}

// The parser would need hours to check that these names are all different.
std::string AttributesOfOneHash(int count) {
    std::string all;
    for (int i = 0; i < count; ++i) {
        all += ' ';
        // Each bit of i selects one of two pairs, so 17 bits give 131,072 different names, enough
        // for the 100,000 in use. The pairs collide in a hash that multiplies by 38 and adds the
        // next character: 65 times 38 plus 122 and 66 times 38 plus 84 are both 2592.
        for (int bit = 0; bit < 17; ++bit) all += (i >> bit & 1) != 0 ? "Az" : "BT";
        all += "=''";
    }
    return all;
}

// Discards all events, so an exception in these tests comes from the reader and not from the
// callback.
class CmCounter : public CmSaxReaderCallback {
public:
    void StartElement(const std::string&, const std::map<std::string, std::string>&) override {}
    void EndElement(const std::string&) override {}
    void Characters(const std::string&) override {}
};

// During its lifetime, the XML library cannot allocate a megabyte at once.
class CmScarceMemory : public xercesc::MemoryManager {
public:
    // The manager is a global of the library, so this affects the whole process until the
    // destructor puts the old one back. The library must already be initialized, or there is no
    // heap to forward to.
    CmScarceMemory() : mHeap(std::exchange(xercesc::XMLPlatformUtils::fgMemoryManager, this)) {}
    ~CmScarceMemory() override { xercesc::XMLPlatformUtils::fgMemoryManager = mHeap; }
    // Exceptions take their memory from the real heap, so reporting a failure does not run into
    // the limit.
    MemoryManager* getExceptionMemoryManager() override { return mHeap; }
    void* allocate(XMLSize_t size) override {
        if (size > 1'000'000) throw xercesc::OutOfMemoryException();
        return mHeap->allocate(size);
    }
    // Memory comes from the same heap with or without this object, so blocks allocated before its
    // lifetime can be freed during it.
    void deallocate(void* memory) override { mHeap->deallocate(memory); }

private:
    MemoryManager* const mHeap;
};

}  // namespace

struct SmHostileCase {
    // Also the suffix of the test's name, so it may contain only letters and digits. A name that
    // starts with "Tree" limits the case to the DOM parser.
    const char* name;
    std::string text;
    // A fragment that the error message must contain. It shows that the intended limit stopped the
    // document, and not some other error.
    const char* message;
};
// GoogleTest finds this overload through the type's namespace. It keeps the long texts out of the
// test output.
void PrintTo(const SmHostileCase& c, std::ostream* out) { *out << c.name; }
class CmHostileXml : public testing::TestWithParam<SmHostileCase> {};

TEST_P(CmHostileXml, IsRefused) {
    try {
        CmXmlWrapper::LoadXml(GetParam().text);
        // Does not end the test, so the SAX reader is still tried after the DOM parser has
        // accepted a document.
        ADD_FAILURE() << "taken as a document";
    } catch (const CmXmlError& error) {
        EXPECT_EQ(error.GetErrorCode(), CmXmlError::Parse);
        EXPECT_TRUE(error.GetMessage().starts_with("Fatal parse error in '")) << error.what();
        EXPECT_NE(error.GetMessage().find(GetParam().message), std::string::npos) << error.what();
    }
    if (std::string(GetParam().name).starts_with("Tree")) return;  // Harmless if no tree is built.
    CmCounter callback;
    EXPECT_THROW(ReadFileOrString(NmFile::CmFile(), GetParam().text, callback), NmError::CmError);
}
// Several sizes lie just above a limit. In Declarations, each attribute list counts twice, once
// for the list and once for its attribute: 201 + 2 times 200 + 400 makes 1001. In OpenAttributes,
// each element stays below 1000, but the two open ones have 1002 together.
// FewExpansionsOfManyNodes would create 99 times 99 times 200, almost two million, elements. Nul
// passes its length of 10, because the string would otherwise end at the zero byte.
INSTANTIATE_TEST_SUITE_P(
    , CmHostileXml,
    testing::Values(
        SmHostileCase{"ExternalEntity", "<!DOCTYPE a [<!ENTITY e SYSTEM 'file:///etc/passwd'>]><a>&e;</a>", NoEntities},
        SmHostileCase{"ExternalParameterEntity", "<!DOCTYPE a [<!ENTITY % e SYSTEM 'file:///etc/passwd'>%e;]><a/>",
                      NoEntities},
        SmHostileCase{"EntityBomb", EntityBomb("", "&e") + "]><a>&e9;</a>", NoEntities},
        SmHostileCase{"EntityBombInDefault", EntityBomb("", "&e") + "<!ATTLIST a b CDATA '&e9;'>]><a/>", NoEntities},
        SmHostileCase{"ParameterEntityBomb", EntityBomb("% ", "&#37;e") + "%e9;]><a/>", NoEntities},
        SmHostileCase{"FewExpansionsOfManyNodes",
                      "<!DOCTYPE a [<!ENTITY x '" + Repeat(200, "x<b/>") + "'><!ENTITY y '" + Repeat(99, "&x;") +
                          "'>]><a>" + Repeat(99, "&y;") + "</a>",
                      NoEntities},
        SmHostileCase{"DefaultAttribute", "<!DOCTYPE a [<!ATTLIST a b CDATA 'x'>]><a/>", "default attribute"},
        SmHostileCase{"Declarations",
                      "<!DOCTYPE a [" + Numbered(201, "<!ELEMENT a", " ANY>") +
                          Numbered(200, "<!ATTLIST a b", " CDATA #IMPLIED>") +
                          Numbered(400, "<!NOTATION n", " SYSTEM 's'>") + "]><a/>",
                      "1000 declarations"},
        SmHostileCase{"Depth", Repeat(100000, "<a>"), "deeper than"},
        SmHostileCase{"Attributes", "<a " + Numbered(1001, " a", "=''") + "/>", "more than 1000 attributes"},
        SmHostileCase{"AttributesOfOneHash", "<a" + AttributesOfOneHash(100000) + "/>", "more than 1000 attributes"},
        SmHostileCase{"OpenAttributes", Repeat(2, "<a " + Numbered(501, " a", "=''") + ">"), "open elements have"},
        SmHostileCase{"Names", "<a>" + Numbered(26000, "<a", "/>") + "</a>", "different names"},
        SmHostileCase{"TreeAttributeNames", "<a>" + Numbered(26000, "<a a", "=''/>") + "</a>", "different names"},
        SmHostileCase{"TreeInstructionNames", "<a>" + Numbered(26000, "<?a", "?>") + "</a>", "different names"},
        SmHostileCase{"LongNamespace", "<a xmlns='" + std::string(1001, 'u') + "'/>", "longer than"},
        SmHostileCase{"NamesOfOneList", "<a>" + NamesOfOneList(101) + "</a>", "different names"},
        SmHostileCase{"TreeQuoteInSystemId", "<!DOCTYPE a SYSTEM '\"'><a/>", "system identifier"},
        SmHostileCase{"Nul", std::string("<a>x\0y</a>", 10), "invalid character"},
        SmHostileCase{"NoUtf8", "<a>\xE6</a>", "invalid byte"}, SmHostileCase{"Blank", " ", "invalid"}),
    [](const auto& info) { return std::string(info.param.name); });

TEST(HostileXml, IsHarmlessWithinTheLimits) {
    // The deepest allowed tree can be copied, written and searched.
    const std::string deepest = Repeat(1000, "<a>") + Repeat(1000, "</a>");
    const auto document = CmXmlWrapper::LoadXml(deepest);
    const auto copy = CmXmlWrapper::CreateDocument("b");
    copy->GetDocumentElement()->AddChild(document->GetDocumentElement());
    // Only the innermost element has no child of its own name, so one match shows that the search
    // reached the bottom.
    EXPECT_EQ(copy->SelectNodes("//a[not(a)]").size(), 1u);
    // The slack of 10 allows for the innermost element being written as one self-closing tag,
    // which saves 3 of the 7,000 characters.
    EXPECT_GT(copy->ToString("UTF-8").size(), deepest.size() - 10);
    EXPECT_TRUE(CmXmlWrapper::LoadXml("<!DOCTYPE a [<!ELEMENT a ANY><!ATTLIST a b CDATA #IMPLIED>]><a b='&amp;'/>"));
    // An external DTD may be named, but is not read.
    EXPECT_TRUE(CmXmlWrapper::LoadXml("<!DOCTYPE a SYSTEM 'file:///etc/passwd'><a/>"));
    // An inclusion as text would leave a text node below the root, so finding none shows that the
    // include element was not processed.
    EXPECT_FALSE(CmXmlWrapper::LoadXml("<a xmlns:i='http://www.w3.org/2001/XInclude'>"
                                       "<i:include href='file:///etc/passwd' parse='text'/></a>")
                     ->SelectSingleNode("text()"));
}

TEST(HostileXml, RunningOutOfMemoryIsAnOrdinaryException) {
    const std::string text = "<a b='" + std::string(1'000'000, 'x') + "'/>";
    // Must come before CmScarceMemory, which saves the manager that initialization sets up.
    CmLibraryInitializer::Request();
    const CmScarceMemory memory;
    // The attribute's million characters take two bytes each in the parser's UTF-16, so a buffer
    // for the whole value exceeds the limit. The two interfaces report this differently: LoadXml
    // with std::bad_alloc, ReadFileOrString with a CmError.
    EXPECT_THROW(CmXmlWrapper::LoadXml(text), std::bad_alloc);
    CmCounter callback;
    EXPECT_THROW(ReadFileOrString(NmFile::CmFile(), text, callback), NmError::CmError);
}
