/*
 * Reads the attributes of an XML element as typed settings, with updates laid over them by key.
 * Every value comes through GetConfigurationValue, which also records the setting's name and its
 * update key. RefuseMisspelling, GetSettingsOf and Update depend on these records, so the settings
 * must have been read before. Update only stores a value; it takes effect when the settings are
 * read again.
 */
#include "Toolkits/Processing/Stage/StageSettings.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <stdexcept>
#include <string_view>

#include "Primitives/Common/Strings.h"
#include "Primitives/Common/ValueText.h"
#include "Primitives/TimeStamp/TimeStamp.h"
#include "Primitives/Xerces/Xerces.h"
#include "Toolkits/Framework/Configuration/Description.h"

namespace NmToolkit {
namespace {

// NaN needs its own case, because clamp would pass it on and converting it to an integer is
// undefined.
std::int64_t Saturate(double number, double lowest, double highest) {
    return static_cast<std::int64_t>(std::isnan(number) ? lowest : std::clamp(number, lowest, highest));
}

}  // namespace

// Fractions are cut off, so 3.9 gives 3 and -0.5 gives 0. Values from -1 downwards, from 2^64
// upwards and NaN, which fails both comparisons, give the maximum.
std::uint64_t ToCount(double number) {
    return number > -1.0 && number < 0x1p64 ? static_cast<std::uint64_t>(number)
                                            : std::numeric_limits<std::uint64_t>::max();
}

std::string CmStageSettings::GetElementName() const { return mElement ? mElement->GetName() : std::string(); }

boost::shared_ptr<NmXerces::CmXmlDocumentWrapper> CmStageSettings::GetDocument() const {
    return mElement ? mElement->GetDocument() : nullptr;
}

std::optional<std::string> CmStageSettings::GetConfigurationValue(const std::string& name) {
    // Recorded even if the attribute is absent, so that the name counts as known.
    mNames.insert(name);
    std::string value;
    const bool hasValue = mElement->GetAttributeValue(name, value);
    if (std::string key; mElement->GetAttributeValue(name + "_update_key", key)) {
        mKeys[key].insert(name);
        // An update wins over the written value, and also applies where only the key attribute is
        // present.
        if (const auto update = mUpdates.find(key); update != mUpdates.end()) return update->second;
    }
    return hasValue ? std::optional(value) : std::nullopt;
}

std::string CmStageSettings::GetStringValue(const std::string& name, const std::string& defaultValue) {
    return GetConfigurationValue(name).value_or(defaultValue);
}

void CmStageSettings::ReportUnknown(const std::string& name, const std::string& value) const {
    // Empty text counts as an absent setting and is not reported.
    if (!value.empty()) ReportUnknownValue(GetElementName() + "/@" + name, value);
}

double CmStageSettings::GetDoubleValue(const std::string& name, double defaultValue) {
    const std::string text = GetStringValue(name, "");
    if (double value; NmCommon::FromString(value, text)) return value;
    ReportUnknown(name, text);
    return defaultValue;
}

// The default survives the detour through double even if it is the maximum: that rounds to 2^64,
// which ToCount turns back into the maximum.
std::uint64_t CmStageSettings::GetCount(const std::string& name, std::uint64_t defaultValue) {
    return ToCount(GetDoubleValue(name, static_cast<double>(defaultValue)));
}

// Out-of-range numbers stop at the nearest limit, so 3000000000 becomes 2147483647.
std::int32_t CmStageSettings::GetInteger(const std::string& name, std::int32_t defaultValue) {
    using Limits = std::numeric_limits<std::int32_t>;
    return static_cast<std::int32_t>(Saturate(GetDoubleValue(name, defaultValue), Limits::min(), Limits::max()));
}

std::int64_t CmStageSettings::GetMilliseconds(const std::string& name, std::int64_t defaultValue) {
    constexpr double longest = 0x1p48;  // About 9000 years, which CmTimeSpan can hold too.
    return Saturate(GetDoubleValue(name, static_cast<double>(defaultValue)), -longest, longest);
}

std::int64_t CmStageSettings::GetTimeValue(const std::string& name, std::int64_t defaultValue) {
    const std::string text = GetStringValue(name, "");
    if (NmTimeStamp::CmTimeStamp time; NmTimeStamp::FromString(time, text)) return time.GetAsMilliseconds();
    ReportUnknown(name, text);
    return defaultValue;
}

bool CmStageSettings::GetBoolValue(const std::string& name, bool defaultValue) {
    const std::string text = GetStringValue(name, "");
    const bool isTrue = NmCommon::EqualsNoCase(text, "true");
    if (isTrue || NmCommon::EqualsNoCase(text, "false")) return isTrue;
    ReportUnknown(name, text);
    return defaultValue;
}

// The default applies only if there is no value. Any other text than "true", such as "TRUE", gives
// false even if the default is true.
bool CmStageSettings::IsExactlyTrue(const std::string& name, bool defaultValue) {
    const auto text = GetConfigurationValue(name);
    if (text && *text != "true" && *text != "false") ReportUnknown(name, *text);
    return text ? *text == "true" : defaultValue;
}

bool CmStageSettings::IsOn(const std::string& name, bool defaultValue) {
    const auto text = GetConfigurationValue(name);
    if (!text) return defaultValue;
    if (NmCommon::EqualsNoCase(*text, "true")) return true;
    // An update needs the exact word to uncover something.
    std::string written;
    // The value does not tell where it came from, so its text is compared with the attribute.
    // "False" is accepted if the attribute reads exactly so; as an update of an attribute that
    // reads "true" it throws.
    const bool isWritten = mElement->GetAttributeValue(name, written) && written == *text;
    if (*text == "false" || (isWritten && NmCommon::EqualsNoCase(*text, "false"))) return false;
    throw std::invalid_argument("The setting '" + name + "' must be \"true\" or \"false\", but not \"" + *text + "\"");
}

// Unknown text is reported and does not match "true" or "false" as the lifting value, so the masks
// stay.
bool CmStageSettings::LiftsMasks(const std::string& name, const std::string& liftingValue) {
    const std::string text = GetStringValue(name, "");
    if (!NmCommon::EqualsNoCase(text, "true") && !NmCommon::EqualsNoCase(text, "false")) ReportUnknown(name, text);
    return NmCommon::EqualsNoCase(text, liftingValue);
}

// Run this only after all settings have been read, or valid names are refused. A key attribute is
// checked under the name of its setting, which need not be written itself.
void CmStageSettings::RefuseMisspelling() const {
    constexpr std::string_view keySuffix = "_update_key";
    for (const auto& attribute : mElement->SelectNodes("@*")) {
        const std::string name = attribute->GetName();
        const std::string setting = name.ends_with(keySuffix) ? name.substr(0, name.size() - keySuffix.size()) : name;
        if (!mNames.contains(setting)) throw std::invalid_argument("There is no setting '" + name + "'");
    }
}

const std::set<std::string>& CmStageSettings::GetSettingsOf(const std::string& key) const {
    static const std::set<std::string> none;
    const auto found = mKeys.find(key);
    return found != mKeys.end() ? found->second : none;
}

// Returns whether the settings need to be read again. If a setting has the key k, then k=5 gives
// true, a second k=5 false and k=6 true. The first update counts as a change even if it equals the
// written value. Values for unknown keys are stored too, but give false.
bool CmStageSettings::Update(const std::string& key, const std::string& value) {
    const auto [entry, isNew] = mUpdates.try_emplace(key, value);
    if (!isNew && std::exchange(entry->second, value) == value) return false;
    return mKeys.contains(key);
}

}  // namespace NmToolkit
