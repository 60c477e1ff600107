// The dictionary toolkit, through which a host shares toolkits by name. See doc/toolkits/dictionary.md.
//
// All dictionaries are views of the one CmToolkitRegistry. Thread-safe.
#pragma once

#include <Ostrakit/WorkToolkits.h>

#include <memory>
#include <string>
#include <utility>

namespace NmToolkit {

class CmQTDGenericToolkit : public ImDictionaryToolkit {
public:
    explicit CmQTDGenericToolkit(std::string description) : mDescription(std::move(description)) {}

    void Break() override {}
    void Add(const std::string& name, const std::string& description) override;
    bool Remove(const std::string& name) override;

    // Returns a reference to the toolkit that the description's "lookup" element names, or null if there is no such
    // element. Throws ImConfigurationError if the description is invalid or the name is unknown.
    std::unique_ptr<ImToolkit> Lookup() const;

private:
    const std::string mDescription;
};

// Returns a reference if the description asks for a lookup, and a dictionary otherwise.
ImToolkit* CreateQTDToolkit(const std::string& description);

}  // namespace NmToolkit
