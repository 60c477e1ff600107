// The privacy mask that is in force on a connection.
//
// A state points to an immutable mask, so every response can carry a copy for the price of one shared pointer.
// One object is not thread-safe, but its copies may be used on different threads. Only memory exhaustion throws.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "MediaProcessing/Masking/PrivacyMaskGridDefinition.h"
#include "Primitives/TimeStamp/TimeStamp.h"

namespace NmToolkit {
class CmPrivacyMaskProperty;
}

namespace NmImageServer {

class CmPrivacyMaskState {
public:
    using Grid = NmMediaProcessing::CmPrivacyMaskGridDefinition;

    bool HasGridDefinition() const { return mMask != nullptr; }
    // Returns true if there is no grid, or none of its cells is masked.
    bool IsEmpty() const;
    // Both return null if there is no grid. The property's mask id is the version.
    std::shared_ptr<const Grid> GetGridDefinition() const;
    std::shared_ptr<const NmToolkit::CmPrivacyMaskProperty> GetProperty() const;
    // -1 before the first change. Consumers keep a prepared mask as long as its version stays the same, even across a
    // reconnect, so no two changes in the process get the same version.
    std::int64_t GetVersion() const;
    NmTimeStamp::CmTimeStamp GetTimeStamp() const;
    std::string GetText() const;

    void Set(const std::string& text, Grid grid, const NmTimeStamp::CmTimeStamp& time);
    // Sets a grid without cells and keeps the text.
    void SetEmpty(const NmTimeStamp::CmTimeStamp& time);
    // A text that is not a valid mask has the effect of SetUnreadable.
    void SetFromXml(const std::string& text, const NmTimeStamp::CmTimeStamp& time);
    void SetFromText(const std::string& text, const NmTimeStamp::CmTimeStamp& time);
    // The server has sent a mask that cannot be read. An earlier mask stays in force. If there is none, the whole
    // picture is hidden.
    void SetUnreadable(const NmTimeStamp::CmTimeStamp& time);

private:
    struct SmMask;
    std::shared_ptr<const SmMask> mMask;
};

// Applies a "PrivacyMask:" value in the form that the connection's mask version selects. Returns false if the value
// does not have that form, or if the state has no grid afterwards.
[[nodiscard]] bool UpdatePrivacyMask(const std::string& value, CmPrivacyMaskState& state,
                                     const NmTimeStamp::CmTimeStamp& time, std::int32_t version);

}  // namespace NmImageServer
