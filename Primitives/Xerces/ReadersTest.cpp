/*
 * Exercises the DOM value readers and the SAX event stream through results that can be compared as
 * text. For the DOM part, a literal is loaded, its root node goes to a reader, and either the
 * value or the error message comes back as one string, so successes and failures share one form of
 * expectation. For the SAX part, a callback writes the events back as markup, while certain names
 * or texts make it throw. That shows whether errors of the callback, of the parser and of file
 * access can still be told apart.
 */
#include <gtest/gtest.h>

#include "Primitives/File/File.h"
#include "Primitives/Xerces/DomReaders.h"
#include "Primitives/Xerces/SaxReader.h"
#include "Primitives/Xerces/Xerces.h"
#include "Testing/TemporaryFolder.h"

using namespace NmXerces;

namespace {

// Returns what a reader gives for the root element, or its error message.
template <class Reader>
std::string Read(const char* text, Reader&& reader) {
    const auto document = CmXmlWrapper::LoadXml(text);
    try {
        return reader(document->GetDocumentElement()->GetDomNode());
    } catch (const xercesc::XMLException& exception) {
        EXPECT_EQ(ToUtf8(exception.getType()), "XMLExceptionUtils");
        // The message is read from a copy, so each expected error also checks that copying the
        // exception keeps its text. The cast throws std::bad_cast if the exception has another
        // type.
        const XMLExceptionUtils copy = dynamic_cast<const XMLExceptionUtils&>(exception);
        return copy.GetMessage();
    }
}

std::string ReadNumber(const char* text, bool ignoreTail = false) {
    return Read(text, [&](const auto* node) { return std::to_string(ReadNodeNumber(node, ignoreTail)); });
}
std::string ReadBool(const char* text) {
    return Read(text, [](const auto* node) { return ReadNodeBool(node) ? "yes" : "no"; });
}

}  // namespace

TEST(DomReaders, ReadNumbers) {
    EXPECT_EQ(ReadNumber("<a><!--x--> 123 \n</a>"), "123");
    EXPECT_EQ(ReadNumber("<a>-9223372036854775808</a>"), "-9223372036854775808");
    // One more than the largest signed 64-bit number, 9223372036854775807, has to fail instead of
    // wrapping around.
    EXPECT_EQ(ReadNumber("<a>9223372036854775808</a>"), "Error reading number: '9223372036854775808'!");
    EXPECT_EQ(ReadNumber("<a>+5</a>"), "5");
    EXPECT_EQ(ReadNumber("<a>12abc </a>"), "Error reading number: '12abc '!");
    EXPECT_EQ(ReadNumber("<a>12abc </a>", true), "12");
    // Ignoring the tail still requires a number at the start.
    EXPECT_EQ(ReadNumber("<a>abc</a>", true), "Error reading number: 'abc'!");
    EXPECT_EQ(ReadNumber("<a> </a>"), "Error reading number: ' '!");
    // An empty element has no text node at all, so its message differs from that for the blank
    // text above.
    EXPECT_EQ(ReadNumber("<a/>"), "Error reading number. Unexpected DOM tree node found!");
}

TEST(DomReaders, ReadTextsAndBooleans) {
    const auto readText = [](const auto* node) { return ReadNodeText(node); };
    // For texts, unlike for numbers and booleans, an empty element is a valid value.
    EXPECT_EQ(Read("<a/>", readText), "");
    EXPECT_EQ(Read("<a><b/> x </a>", readText), " x ");
    EXPECT_EQ(Read("<a><![CDATA[x]]></a>", readText), "Error reading string. Unexpected DOM tree node found!");
    EXPECT_EQ(ReadBool("<a>TRUE</a>") + ReadBool("<a>False</a>"), "yesno");
    // Letter case does not matter, but spaces are not skipped as they are for numbers.
    EXPECT_EQ(ReadBool("<a> true</a>"), "Error reading boolean: ' true' must be either 'true' or 'false'!");
    EXPECT_EQ(ReadBool("<a/>"), "Error reading boolean. Unexpected DOM tree node found!");
    EXPECT_THROW(GetNodeName(nullptr), XMLExceptionUtils);
    EXPECT_THROW(GetNodeValue(nullptr), XMLExceptionUtils);
    EXPECT_THROW(ReadNodeText(nullptr), XMLExceptionUtils);
}

namespace {

// Records the events as text.
class CmWriter : public CmSaxReaderCallback {
public:
    void StartElement(const std::string& name, const std::map<std::string, std::string>& attributes) override {
        if (name == "stop") NM_THROW(NmError::CmIntegrityError, "Stopped!", 7);
        // An int matches no handler for exception classes, so only a catch-all can receive it.
        if (name == "odd") throw 1;
        if (name == "read") ReadNodeBool(nullptr);
        text += "<" + name;
        for (const auto& [key, value] : attributes) text += " " + key + "=" + value;
        text += ">";
    }
    void EndElement(const std::string& name) override { text += "</" + name + ">"; }
    void Characters(const std::string& characters) override {
        if (characters == "read") ReadNodeBool(nullptr);
        text += characters;
    }
    std::string text;
};

std::string MessageOf(const std::string& text) {
    CmWriter writer;
    try {
        // The text is not empty, so the default file object is not read.
        ReadFileOrString(NmFile::CmFile(), text, writer);
    } catch (const NmError::CmError& error) {
        return error.GetMessage();
    }
    return "";
}

}  // namespace

TEST(SaxReader, ReportsEventsInOrder) {
    CmWriter writer;
    // The attributes arrive in a map, so y comes before z although the tag has them the other way
    // round. The namespace declaration is not among them, and the empty element c still gives a
    // start and an end.
    ReadFileOrString(std::string("/none"), "<a><p:b xmlns:p='u' z='1' y='&lt;é'>x &amp; y</p:b><c/></a>", writer);
    EXPECT_EQ(writer.text, "<a><p:b y=<é z=1>x & y</p:b><c></c></a>");
}

TEST(SaxReader, ReadsLargeFilesWithoutLoss) {
    const NmTesting::CmTemporaryFolder folder;
    // The single x moves the pairs to odd positions, so a piece with an even number of UTF-16
    // units would end between two halves.
    std::string text = "<a>x";
    while (text.size() < 1000000) text += "\U0001F4F7";  // Two units each, so that some piece would end inside a pair.
    text += "</a>";
    NmTesting::WriteText(folder / "a.xml", text);
    CmWriter writer;
    ReadFileOrString(folder / "a.xml", writer);
    // A plain truth check keeps a failure from printing two texts of a megabyte each.
    EXPECT_TRUE(writer.text == text);
}

TEST(SaxReader, KeepsErrorsApart) {
    // The end tag does not match the element b, which is still open on the second line.
    const std::string message = MessageOf("<a>\n<b></a>");
    EXPECT_NE(message.find(", line 2, column "), std::string::npos) << message;
    EXPECT_TRUE(message.ends_with(", system id: 'cache (in memory)'")) << message;
    EXPECT_EQ(MessageOf("<stop/>"), "Stopped!");
    EXPECT_EQ(MessageOf("<odd/>"), "Error parsing start element of bank cache file!");
    for (const char* text : {"<read/>", "<a>read</a>"})
        EXPECT_EQ(MessageOf(text), "Error reading boolean. Unexpected DOM tree node found!") << text;
    CmWriter writer;
    EXPECT_THROW(ReadFileOrString(std::string("/none"), writer), NmFile::CmFileError);
    EXPECT_THROW(ReadFileOrString(std::string("/proc/self/mem"), writer), NmFile::CmFileError);  // It cannot be read.
}
