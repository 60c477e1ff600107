/*
 * Flattens the XML of one method call into a list of paths and texts. XML_Parse calls OnStart,
 * OnText and OnEnd in document order, and these share one SmReading through the context pointer.
 * The id and the method are then looked up in the finished list.
 */
#include "Testing/ImageServer/Request.h"

#include <expat.h>

#include <memory>

namespace NmTesting {
namespace {

struct SmReading {
    SmServerRequest request;
    std::string root;
    // A stack with the innermost element last. Indexes stay valid when the vector of elements
    // grows; pointers would not.
    std::vector<std::size_t> open;  // indexes into the request's elements
};

void OnStart(void* context, const char* name, const char** attributes) {
    SmReading& reading = *static_cast<SmReading*>(context);
    // The root is remembered only by name, so paths start below it.
    if (reading.root.empty()) {
        reading.root = name;
        return;
    }
    auto& elements = reading.request.elements;
    const std::string path = reading.open.empty() ? name : elements[reading.open.back()].first + "/" + name;
    reading.open.push_back(elements.size());
    elements.emplace_back(path, "");
    // Expat passes names and values in turn, with a null after the last pair.
    for (; *attributes != nullptr; attributes += 2) elements.emplace_back(path + "/@" + attributes[0], attributes[1]);
}

void OnEnd(void* context, const char*) {
    SmReading& reading = *static_cast<SmReading*>(context);
    // The stack is already empty at the root's own end tag.
    if (!reading.open.empty()) reading.open.pop_back();
}

void OnText(void* context, const char* text, int length) {
    SmReading& reading = *static_cast<SmReading*>(context);
    // Expat may deliver one text in several pieces, so they are appended. Text directly in the
    // root is dropped.
    if (!reading.open.empty())
        reading.request.elements[reading.open.back()].second.append(text, static_cast<std::size_t>(length));
}

}  // namespace

std::optional<std::string> SmServerRequest::Find(const std::string& path) const {
    for (const auto& element : elements)
        if (element.first == path) return element.second;
    return std::nullopt;
}

std::optional<SmServerRequest> ParseServerRequest(const std::string& text) {
    SmReading reading;
    const std::unique_ptr<XML_ParserStruct, void (*)(XML_Parser)> parser(XML_ParserCreate(nullptr), XML_ParserFree);
    XML_SetUserData(parser.get(), &reading);
    XML_SetElementHandler(parser.get(), OnStart, OnEnd);
    XML_SetCharacterDataHandler(parser.get(), OnText);
    // XML_TRUE marks the text as complete, so a document that breaks off is an error.
    if (XML_Parse(parser.get(), text.data(), static_cast<int>(text.size()), XML_TRUE) != XML_STATUS_OK ||
        reading.root != "methodcall")
        return std::nullopt;
    SmServerRequest& request = reading.request;
    request.id = request.Find("requestid").value_or("");
    request.method = request.Find("methodname").value_or("");
    request.text = text;
    // `request` is a reference, so without the move the elements would be copied.
    return std::move(request);
}

}  // namespace NmTesting
