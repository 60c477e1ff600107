// Compares reading XML documents with using the parser library directly.
#include <xercesc/dom/DOM.hpp>
#include <xercesc/framework/MemBufInputSource.hpp>
#include <xercesc/framework/Wrapper4InputSource.hpp>
#include <xercesc/util/TransService.hpp>
#include <xercesc/util/XMLString.hpp>

#include <string>

#include "Primitives/Xerces/LibraryInitializer.h"
#include "Primitives/Xerces/Xerces.h"
#include "benchmarks/Compare.h"

using namespace NmXerces;
using NmMeasure::Compare;
using NmMeasure::Keep;

namespace {

// A device makes four elements, itself included, below three outer ones, so 5 devices make 23
// elements. The name contains a two-byte character and an escaped ampersand, so that reading it
// needs real decoding.
std::string MakeText(int devices) {
    std::string text = "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n<toolkit type=\"source\"><config><devices>\n";
    for (int i = 0; i < devices; ++i) {
        const std::string n = std::to_string(i);
        text += "<device id=\"" + n + "\" enabled=\"true\"><name>Entrée &amp; hall " + n + "</name><address>192.0.2." +
                n + "</address><rate>25</rate></device>\n";
    }
    return text + "</devices></config></toolkit>";
}

void ParseDirectly(const std::string& text) {
    auto* const parser = xercesc::DOMImplementationRegistry::getDOMImplementation(u"LS")->createLSParser(
        xercesc::DOMImplementationLS::MODE_SYNCHRONOUS, nullptr);
    // The source refers to the bytes of text without copying them, and the false tells the wrapper
    // not to delete the source, which is on the stack.
    xercesc::MemBufInputSource source(reinterpret_cast<const XMLByte*>(text.data()), text.size(), "text");
    const xercesc::Wrapper4InputSource input(&source, false);
    Keep(parser->parse(&input));
    // The document belongs to the parser and is freed with it.
    parser->release();
}

std::size_t ReadDevices(const std::string& text) {
    const auto document = CmXmlWrapper::LoadXml(text);
    std::size_t bytes = 0;
    std::string value;
    for (const auto& device : document->SelectNodes("/toolkit/config/devices/device")) {
        if (device->GetAttributeValue("id", value)) bytes += value.size();
        // The loop relies on MakeText giving each device these three elements.
        for (const char* name : {"name", "address", "rate"})
            if (device->SelectSingleNode(name)->GetValue(value)) bytes += value.size();
    }
    return bytes;
}

// The buffer belongs to the TranscodeToStr object, so it is copied into the string before that
// object goes.
std::string ToUtf8Directly(const XMLCh* text) {
    const xercesc::TranscodeToStr utf8(text, "UTF-8");
    return {reinterpret_cast<const char*>(utf8.str()), utf8.length()};
}

std::size_t ReadDevicesDirectly(const std::string& text) {
    auto* const parser = xercesc::DOMImplementationRegistry::getDOMImplementation(u"LS")->createLSParser(
        xercesc::DOMImplementationLS::MODE_SYNCHRONOUS, nullptr);
    xercesc::MemBufInputSource source(reinterpret_cast<const XMLByte*>(text.data()), text.size(), "text");
    const xercesc::Wrapper4InputSource input(&source, false);
    xercesc::DOMDocument* const document = parser->parse(&input);
    // The context node is the toolkit element, so the path starts below it. A snapshot is read by
    // index: snapshotItem selects the node that getNodeValue then returns, and gives false past
    // the end.
    auto* const found = document->evaluate(u"./config/devices/device", document->getDocumentElement(), nullptr,
                                           xercesc::DOMXPathResult::ORDERED_NODE_SNAPSHOT_TYPE, nullptr);
    std::size_t bytes = 0;
    for (XMLSize_t i = 0; found->snapshotItem(i); ++i) {
        const auto* const device = static_cast<const xercesc::DOMElement*>(found->getNodeValue());
        bytes += ToUtf8Directly(device->getAttribute(u"id")).size();
        // Walks the children once for each name and compares tag names in UTF-16, so that only the
        // values are converted.
        for (const XMLCh* name : {u"name", u"address", u"rate"})
            for (auto* child = device->getFirstElementChild(); child != nullptr; child = child->getNextElementSibling())
                if (xercesc::XMLString::equals(child->getTagName(), name))
                    bytes += ToUtf8Directly(child->getTextContent()).size();
    }
    // Released before the parser, whose document the result refers to.
    found->release();
    parser->release();
    return bytes;
}

// Reads the same elements with the parser library's own interface, and converts their names.
std::string ReadDirectly(const xercesc::DOMDocument* document) {
    const xercesc::DOMNode* node = document->getDocumentElement();
    // Goes down one level per name to the first match: config, devices, the first device, its
    // rate. Text nodes such as the line breaks between devices are skipped. A name that is not
    // found leaves node null, so the document must have this path.
    for (const char* name : {"config", "devices", "device", "rate"}) {
        XMLCh* const wanted = xercesc::XMLString::transcode(name);
        for (node = node->getFirstChild(); node != nullptr; node = node->getNextSibling())
            if (node->getNodeType() == xercesc::DOMNode::ELEMENT_NODE &&
                xercesc::XMLString::equals(node->getNodeName(), wanted))
                break;
        xercesc::XMLString::release(const_cast<XMLCh**>(&wanted));
    }
    // An element has no node value of its own; the text 25 is in its first child.
    char* const value = xercesc::XMLString::transcode(node->getFirstChild()->getNodeValue());
    const std::string text = value;
    xercesc::XMLString::release(const_cast<char**>(&value));
    return text;
}

}  // namespace

int main() {
    // The functions that use Xerces directly do not initialize it, so this comes before the first
    // of them.
    CmLibraryInitializer::Request();
    // Both ways must read the same before they are timed: devices 0 to 8 with 28 bytes each make
    // 252.
    if (ReadDevices(MakeText(9)) != ReadDevicesDirectly(MakeText(9))) return 1;
    for (const int devices : {5, 500}) {
        const std::string text = MakeText(devices);
        const std::string name = "LoadXml, " + std::to_string(devices * 4 + 3) + " elements";
        Compare(
            name.c_str(), 1, [&] { Keep(CmXmlWrapper::LoadXml(text).get()); }, "DOMLSParser",
            [&] { ParseDirectly(text); });
        Compare(
            "  and 4 values of each device", 1, [&] { Keep(ReadDevices(text)); }, "DOMLSParser, evaluate",
            [&] { Keep(ReadDevicesDirectly(text)); });
    }

    const auto document = CmXmlWrapper::LoadXml(MakeText(1500));
    const xercesc::DOMDocument* const dom = document->GetDomDocument();
    Compare(
        "select a path of 4 and read its value", 1,
        [&] {
            std::string value;
            document->SelectSingleNode("config/devices/device/rate")->GetValue(value);
            Keep(value.data());
        },
        "by hand with XMLString::transcode", [&] { Keep(ReadDirectly(dom).data()); });
    Compare(
        "\"//name\" over 6,000 nodes", 1, [&] { Keep(document->SelectNodes("//rate").size()); }, "getElementsByTagName",
        [&] { Keep(dom->getElementsByTagName(u"rate")->getLength()); });
    // A single match, against 1500 for rate, so this shows the search with hardly any result to
    // build.
    Compare(
        "\"//config\" over 6,000 nodes", 1, [&] { Keep(document->SelectNodes("//config").size()); },
        "getElementsByTagName", [&] { Keep(dom->getElementsByTagName(u"config")->getLength()); });
}
