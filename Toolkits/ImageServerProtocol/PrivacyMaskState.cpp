/*
 * Turns the value of a "PrivacyMask:" header into the mask that is in force. UpdatePrivacyMask
 * chooses between the XML and the text form, and each change ends in Set, which replaces the
 * shared mask by a new one with the next version. Values that cannot be read go to SetUnreadable,
 * which prefers hiding too much to showing too much. The getters fall back to fixed values until a
 * first mask is set.
 */
#include "Toolkits/ImageServerProtocol/PrivacyMaskState.h"

#include <atomic>
#include <stdexcept>

#include "MediaProcessing/Masking/PrivacyMaskXml.h"
#include "Primitives/Common/Base64.h"
#include "Toolkits/Framework/Configuration/ConfigurationHelpers.h"
#include "Toolkits/Framework/Properties/PrivacyMaskProperty.h"
#include "Toolkits/ImageServerProtocol/ProtocolFormat.h"

namespace NmImageServer {

using NmTimeStamp::CmTimeStamp;

struct CmPrivacyMaskState::SmMask {
    NmToolkit::CmPrivacyMaskProperty property;
    CmTimeStamp time;
    std::string text;
};

bool CmPrivacyMaskState::IsEmpty() const { return !mMask || mMask->property.IsEmpty(false); }

std::shared_ptr<const CmPrivacyMaskState::Grid> CmPrivacyMaskState::GetGridDefinition() const {
    // The result points to the grid but shares ownership of the whole SmMask, so it stays valid
    // after the state has moved on to another mask.
    return {mMask, mMask ? &mMask->property.GetGridDefinition() : nullptr};
}

std::shared_ptr<const NmToolkit::CmPrivacyMaskProperty> CmPrivacyMaskState::GetProperty() const {
    return {mMask, mMask ? &mMask->property : nullptr};
}

std::int64_t CmPrivacyMaskState::GetVersion() const {
    return mMask ? static_cast<std::int64_t>(mMask->property.GetMaskId()) : -1;
}

CmTimeStamp CmPrivacyMaskState::GetTimeStamp() const {
    return mMask ? mMask->time : CmTimeStamp(NmTimeStamp::SmStampKind::Minimum);
}

std::string CmPrivacyMaskState::GetText() const { return mMask ? mMask->text : std::string(); }

void CmPrivacyMaskState::Set(const std::string& text, Grid grid, const CmTimeStamp& time) {
    // Shared by all states in the process and atomic, because they may change on different
    // threads.
    static std::atomic<std::uint64_t> nextVersion{0};
    mMask.reset(new SmMask{{nextVersion++, std::move(grid)}, time, text});
}

void CmPrivacyMaskState::SetEmpty(const CmTimeStamp& time) { Set(GetText(), Grid(), time); }

void CmPrivacyMaskState::SetFromXml(const std::string& text, const CmTimeStamp& time) {
    try {
        Set(text, NmMediaProcessing::ReadPrivacyMaskXml(text), time);
    } catch (const std::invalid_argument&) {
        SetUnreadable(time);
    }
}

void CmPrivacyMaskState::SetFromText(const std::string& text, const CmTimeStamp& time) {
    try {
        Set(text, NmToolkit::PrivacyMaskFromString(text), time);
    } catch (const std::invalid_argument&) {
        SetUnreadable(time);
    }
}

void CmPrivacyMaskState::SetUnreadable(const CmTimeStamp& time) {
    // IsEmpty is also true after "none", so an unreadable mask then hides the picture too: 1x1;1
    // is a single masked cell. A second unreadable mask changes nothing, not even the version.
    if (IsEmpty()) Set(std::string(), NmToolkit::PrivacyMaskFromString("1x1;1"), time);
}

bool UpdatePrivacyMask(const std::string& value, CmPrivacyMaskState& state, const CmTimeStamp& time,
                       std::int32_t version) {
    constexpr std::string_view GridPrefix = "grid;";
    const bool isXml = version >= FirstXmlMaskVersion;
    // An absent value keeps the current mask and fails only if none was ever set.
    if (value.empty()) return state.HasGridDefinition();
    if (value == "none" || (!isXml && value == "none;")) {
        state.SetEmpty(time);
    } else if (isXml) {
        try {
            state.SetFromXml(NmCommon::CmBase64::Decode(value), time);
        } catch (const NmError::CmError&) {
            // The state changes before the value is refused, so the images that follow are hidden
            // even if the caller drops this one.
            state.SetUnreadable(time);
            return false;
        }
    } else {
        if (!value.starts_with(GridPrefix) || value == GridPrefix) {
            state.SetUnreadable(time);
            return false;
        }
        state.SetFromText(value.substr(GridPrefix.size()), time);
    }
    // Each branch that gets here has left a mask in place. Decoded XML that is not a valid mask
    // therefore still returns true, unlike bad Base64.
    return state.HasGridDefinition();
}

}  // namespace NmImageServer
