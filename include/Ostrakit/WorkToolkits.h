// Toolkits that consume media or serve requests: exporters, sinks, composites, services and dictionaries.
// The rules in Toolkit.h about threads, failures and the order of virtual methods also apply here.
#pragma once

#include <Ostrakit/Toolkit.h>

#include <cstdint>
#include <string>

namespace NmToolkit {

class ImExportToolkit : public ImToolkit {
public:
    // Runs the whole export on the calling thread. The result may be null. If text is not null, it receives details.
    virtual std::uint32_t Export(ImData*& result, std::string* text) = 0;
    // Ends a running export early; call it from another thread. The output is finalized if keep is true, and is
    // discarded otherwise.
    virtual void Stop(bool keep) = 0;
    // Estimates the size of the output in bytes, and writes nothing. It may read only samples of the data.
    virtual std::uint32_t Estimate(std::uint64_t& size) = 0;
    // Ends a running estimate. The toolkit's page says what Abort and Break do to an export, and what it then returns.
    virtual void Abort() = 0;
    // Returns the progress of the current or last export in percent. Any thread may call it.
    virtual std::uint64_t GetProgress(std::string* text) = 0;
    virtual void UpdateConfigurationList(const ConfigurationList& settings) = 0;
    virtual void UpdateConfiguration(const std::string& name, const std::string& value) = 0;
};

class ImSinkToolkit : public ImToolkit {
public:
    // The timeout is in milliseconds; -1 means no limit.
    virtual void Connect(std::int64_t timeout) = 0;
    virtual void Disconnect() = 0;
    // Start and Stop are reserved and do nothing.
    virtual void Start() = 0;
    virtual void Stop() = 0;
    // The caller keeps ownership of the data; the sink stores a clone.
    virtual void PutData(const ImData* data) = 0;
};

class ImCompositeToolkit : public ImToolkit {
public:
    // Returns the toolkit that this one represents, which may be itself. The composite keeps ownership.
    virtual ImToolkit* GetInnerToolkit() = 0;
};

// Break does nothing for the metadata search's server and assistant, so their requests cannot be interrupted.
class ImServiceToolkit : public ImToolkit {
public:
    // The request and the response are XML strings.
    virtual void ProcessRequest(const std::string& request, std::string& response) = 0;
};

class ImDictionaryToolkit : public ImToolkit {
public:
    // Creates a toolkit from the description and registers it under a name that must not be in use. The toolkit exists
    // until it is removed, even if this dictionary is deleted first.
    virtual void Add(const std::string& name, const std::string& description) = 0;
    // Deletes the named toolkit and returns whether it did so. Throws ImInvalidOperationError if the toolkit is in use.
    virtual bool Remove(const std::string& name) = 0;
};

}  // namespace NmToolkit
