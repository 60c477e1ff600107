// Runs arbitrary text through parsing, selection, typed reads, writing and the SAX reader.
#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <string>

#include "Primitives/Common/Strings.h"
#include "Primitives/File/File.h"
#include "Primitives/GUID/GUID.h"
#include "Primitives/TimeStamp/TimeStamp.h"
#include "Primitives/Xerces/DomReaders.h"
#include "Primitives/Xerces/SaxReader.h"
#include "Primitives/Xerces/Xerces.h"

namespace {

// Swallows the errors by which the library rejects input. Other exceptions escape and end the
// process, so the fuzzer notices them.
template <class Work>
void Try(Work&& work) {
    try {
        work();
    } catch (const NmError::CmError&) {
    } catch (const NmXerces::XMLExceptionUtils&) {
    }
}

// Tries each type in turn with a fresh value. The value and the attribute are read in separate
// attempts, so a failed conversion of one does not skip the other.
template <class... Types>
void ReadAs(const NmXerces::CmXmlNodeWrapper& node) {
    const auto read = [&](auto value) {
        Try([&] { node.GetValue(value); });
        Try([&] { node.GetAttributeValue("a", value); });
    };
    (read(Types()), ...);
}

// Drops all events, as only the reader's own work is being exercised.
class CmIgnore : public NmXerces::CmSaxReaderCallback {
    void StartElement(const std::string&, const std::map<std::string, std::string>&) override {}
    void EndElement(const std::string&) override {}
    void Characters(const std::string&) override {}
};

void ReadDocument(const std::string& text) {
    const auto document = NmXerces::CmXmlWrapper::LoadXml(text);
    // The first two are plain paths as described in PlainPath.h. The others have predicates, a
    // wildcard or text(), which need the XPath engine.
    for (const char* path : {"a/b", "//b", "//*[@a]", "b[a=\"x\"]/b", "//b/text()"})
        for (const auto& node : document->SelectNodes(path)) {
            // Only the last path selects text nodes. They are no elements, so reading an attribute
            // of them would always throw.
            if (node->GetName() == "#text") continue;
            ReadAs<std::string, int, unsigned short, std::int64_t, std::uint64_t, double, float, bool,
                   NmCommon::cistring_t, NmGUID::CmGUID, NmTimeStamp::CmTimeStamp>(*node);
            Try([&] { NmXerces::ReadNodeNumber(node->GetDomNode()); });
            Try([&] { NmXerces::ReadNodeBool(node->GetDomNode()); });
            Try([&] { NmXerces::ReadNodeText(node->GetDomNode()); });
        }
    // An accepted document can be written and read again.
    try {
        NmXerces::CmXmlWrapper::LoadXml(document->ToString("UTF-8"));
    } catch (const NmError::CmError& error) {
        error.Print();
        // Aborts instead of throwing, because the caller's Try would swallow the error.
        std::abort();
    }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const std::string text(reinterpret_cast<const char*>(data), size);
    CmIgnore callback;
    // The two readers run in separate attempts, so text that the first one rejects still reaches
    // the second.
    if (!text.empty()) Try([&] { NmXerces::ReadFileOrString(NmFile::CmFile(), text, callback); });
    Try([&] { ReadDocument(text); });
    return 0;
}
