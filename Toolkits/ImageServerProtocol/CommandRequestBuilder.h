// Writes the method calls that a client sends to an image server (doc/image-server-protocol.md).
//
// Every Build method returns the whole request including its terminator, or an empty string if the request cannot be
// written. XML that does not parse and invalid element names throw NmXerces::CmXmlError. Not thread-safe.
#pragma once

#include <concepts>
#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "Primitives/TimeStamp/TimeSlice.h"
#include "Toolkits/ImageServerProtocol/ConnectParams.h"

namespace NmToolkit {
class ImInternalLiveStreamSelection;
}
namespace NmXerces {
class CmXmlNodeWrapper;
}

namespace NmImageServer {

// One element of a request. It holds a text, a decimal number, "yes" or "no", or further elements.
struct SmRequestElement {
    SmRequestElement(std::string elementName, std::string value)
        : name(std::move(elementName)), text(std::move(value)) {}
    template <std::integral Number>
    SmRequestElement(std::string elementName, Number value)
        : name(std::move(elementName)),
          text(std::same_as<Number, bool> ? (value != Number{} ? "yes" : "no") : std::to_string(value)) {}

    std::string name, text;
    std::vector<SmRequestElement> children;
};
using RequestElements = std::vector<SmRequestElement>;

struct SmClientCapabilities {
    bool privacyMask = false;
    bool multipartData = false;
};

struct SmImageServerConnectOptions {
    bool includeHasMotionFlags = false;
    bool includeSequenceNumber = false;
    bool includeSignatures = false;
    std::optional<NmTimeStamp::CmTimeSlice> timeRestriction = {};
};

struct SmImageFormat {
    bool alwaysStandardJpeg = false;
    bool transcode = false;
    std::int32_t width = -1, height = -1;  // of transcoded images; sent only if positive
};

class CmCommandRequestBuilder {
public:
    using Selection = NmToolkit::ImInternalLiveStreamSelection;

    // An empty name selects ASCII.
    void SetEncoding(const std::string& name) { mEncoding = name.empty() ? "ascii" : name; }

    // Writes any request that consists of a method name and a list of elements.
    std::string BuildRequest(std::uint32_t id, const std::string& method, const RequestElements& elements = {}) const;
    // The elements are written in ascending order of their names.
    std::string BuildGenericRequest(std::uint32_t id, const std::string& method,
                                    const std::map<std::string, std::string>& elements) const;

    std::string BuildConnectRequest(std::uint32_t id, const std::string& cameraId, const CmConnectParams& params,
                                    const SmImageFormat& format, const SmClientCapabilities& capabilities,
                                    const SmImageServerConnectOptions& options) const;
    std::string BuildConnectUpdateRequest(std::uint32_t id, const CmConnectParams& params) const;
    // `attributes` is a list of XML attributes, such as motiononly="yes". The selection may be null.
    std::string BuildLiveRequest(std::uint32_t id, std::int32_t compressionRate, const std::string& attributes,
                                 bool sendInitialImage, const Selection* selection) const;
    std::string BuildChangeLiveAdaptiveStreamingRequest(std::uint32_t id, const Selection* selection) const;
    // `commandList` is an XML document whose root is "commandlist".
    std::string BuildPtzCommandListRequest(std::uint32_t id, const std::string& commandList) const;

private:
    // `finish`, if given, appends further nodes to the root and returns false if it cannot.
    std::string Build(std::uint32_t id, const std::string& method, const RequestElements& elements,
                      const std::function<bool(NmXerces::CmXmlNodeWrapper& root)>& finish) const;

    std::string mEncoding = "UTF-8";
};

}  // namespace NmImageServer
