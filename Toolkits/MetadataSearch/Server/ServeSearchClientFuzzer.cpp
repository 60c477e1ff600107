// Feeds a client's bytes to the request dispatcher, whole and in single bytes. Both must get the same reply.
#include <cstdint>
#include <cstdlib>

#include "Primitives/HTTP/StreamsForTests.h"
#include "Primitives/Xerces/Xerces.h"
#include "Toolkits/MetadataSearch/Server/ServerConnection.h"

using namespace NmToolkit;

namespace {

enum class SmPriority { Results, Requests };

std::string Serve(const std::string& bytes, std::size_t longestPiece, SmPriority priority) {
    // With one worker, even the place of an error among the results is always the same.
    static const auto& collection = *[] {
        const auto made = std::make_shared<CmSearchEngineCollection>(1);
        made->AddSearchEngine(*NmXerces::CmXmlWrapper::LoadXml("<search_engine id='e' plugin='scripted-engine'>"
                                                               "<plugin_configuration><finite/></plugin_configuration>"
                                                               "</search_engine>")
                                   ->GetDocumentElement());
        return new std::shared_ptr(made);
    }();
    NmHTTP::CmTextInput input(bytes, longestPiece);
    NmHTTP::CmTextOutput output;
    CmRequestDispatcher dispatcher(input, output, collection);
    try {
        for (;;) {
            const SmInterest interest = dispatcher.GetInterest();
            if ((interest.write || interest.event) && (priority == SmPriority::Results || !interest.read)) {
                if (interest.event) interest.event->Wait();
                dispatcher.ReadyForWrite();
            } else if (interest.read) {
                dispatcher.ReadyForRead();
            } else {
                break;
            }
        }
    } catch (const std::exception&) {
    }
    // The text of a parser's error names the line that threw it, which can depend on how the input was split.
    return output.text.substr(0, output.text.find("Content-Length", output.text.find(" 501 ")));
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const std::string bytes(data, data + size);
    if (Serve(bytes, SIZE_MAX, SmPriority::Results) != Serve(bytes, 1, SmPriority::Results)) std::abort();
    Serve(bytes, SIZE_MAX, SmPriority::Requests);  // Here requests arrive in the middle of a stream.
    return 0;
}
