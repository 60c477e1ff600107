// The settings of one stage. They are the attributes of its element, unless an update has replaced them.
//
// The attribute "NAME_update_key" binds the setting NAME to an update key. A value that is stored under that key takes
// the place of the attribute's. A value that is missing or unreadable gives the default. Settings on which masks depend
// are stricter: LiftsMasks lifts them for one word only, and IsOn and RefuseMisspelling throw std::invalid_argument.
//
// Not thread-safe.
#pragma once

#include <boost/smart_ptr/shared_ptr.hpp>
#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <utility>

namespace NmXerces {
class CmXmlDocumentWrapper;
class CmXmlNodeWrapper;
}  // namespace NmXerces

namespace NmToolkit {

using CmStageElement = boost::shared_ptr<NmXerces::CmXmlNodeWrapper>;

// Drops the fraction. A number that is negative, too large or not a number gives the largest value, which every user
// treats as out of range or as no limit.
std::uint64_t ToCount(double number);

class CmStageSettings {
public:
    using CmUpdates = std::map<std::string, std::string>;

    explicit CmStageSettings(CmStageElement element) : mElement(std::move(element)) {}

    std::string GetElementName() const;
    // Returns the description of the whole chain, or null.
    boost::shared_ptr<NmXerces::CmXmlDocumentWrapper> GetDocument() const;

    std::optional<std::string> GetConfigurationValue(const std::string& name);
    std::string GetStringValue(const std::string& name, const std::string& defaultValue);
    double GetDoubleValue(const std::string& name, double defaultValue);
    // See ToCount.
    std::uint64_t GetCount(const std::string& name, std::uint64_t defaultValue);
    // Drops the fraction and limits the number to the range of the result. Not-a-number gives the lowest value.
    std::int32_t GetInteger(const std::string& name, std::int32_t defaultValue);
    // The same for a duration. Its range is narrow enough for sums with time stamps.
    std::int64_t GetMilliseconds(const std::string& name, std::int64_t defaultValue);
    // Reads an RFC 3339 time and returns milliseconds since 1970.
    std::int64_t GetTimeValue(const std::string& name, std::int64_t defaultValue);
    // There are two kinds of yes/no settings. GetBoolValue accepts "true" and "false" in any case, and any other value
    // gives the default. For IsExactlyTrue, every value except "true" is false.
    bool GetBoolValue(const std::string& name, bool defaultValue);
    bool IsExactlyTrue(const std::string& name, bool defaultValue);
    // Like GetBoolValue, for a switch that masks something while it is on. It throws for a value that is neither "true"
    // nor "false", and for an update that does not switch it off with exactly "false".
    bool IsOn(const std::string& name, bool defaultValue);
    // Returns whether the setting has the value with which it lifts masks, in any case. Any other text leaves them.
    bool LiftsMasks(const std::string& name, const std::string& liftingValue);
    // Names a value that the setting does not know in the debug file, because the host gets a default without an error.
    void ReportUnknown(const std::string& name, const std::string& value) const;
    // Throws if the element has an attribute that no lookup has asked for. Without this, a misspelt mask is no mask.
    void RefuseMisspelling() const;

    // Stores an update. Returns true if its value is new and a lookup has come across its key.
    [[nodiscard]] bool Update(const std::string& key, const std::string& value);
    // Returns the settings that the key has been found to change.
    const std::set<std::string>& GetSettingsOf(const std::string& key) const;
    // For taking back updates that are refused.
    const CmUpdates& GetUpdates() const { return mUpdates; }
    void RestoreUpdates(CmUpdates updates) { mUpdates = std::move(updates); }

private:
    const CmStageElement mElement;
    CmUpdates mUpdates;
    std::set<std::string> mNames;                        // Those that a lookup has asked for.
    std::map<std::string, std::set<std::string>> mKeys;  // The settings of each key that a lookup has come across.
};

}  // namespace NmToolkit
