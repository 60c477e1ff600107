// The restrictions that a live request asks the server to apply, motion-only delivery and a frame rate, and the update
// keys under which a host changes them.
//
// Not thread-safe. An invalid value throws ImInvalidArgumentError and changes nothing.
#pragma once

#include <string>

namespace NmXerces {
class CmXmlDocumentWrapper;
}

namespace NmToolkit {

class CmVideoStreamAttributes {
public:
    enum class SmChange { None = 0, MotionOnly = 1, FrameRate = 2 };

    CmVideoStreamAttributes() = default;
    // Reads "/toolkit/config/video_stream_attributes".
    explicit CmVideoStreamAttributes(NmXerces::CmXmlDocumentWrapper& description);

    bool IsMotionOnly() const { return mMotionOnly == "yes"; }
    // Returns a list of XML attributes, such as: motiononly="yes" framerate="low"
    std::string GetAttributesText() const;
    // The name is compared with the update keys, case-sensitively.
    SmChange UpdateAttribute(const std::string& name, const std::string& value);

private:
    void SetMotionOnly(const std::string& value);
    void SetFrameRate(const std::string& value);

    // All are empty unless they are configured.
    std::string mFrameRateKind, mFrameRate, mFrameRateUpdateKey;
    std::string mMotionOnly, mMotionOnlyUpdateKey;
};

}  // namespace NmToolkit
