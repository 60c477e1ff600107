// Toolkits that do something with media or serve requests: exporters, sinks, composites, services, dictionaries.
// What Toolkit.h says of threads, failures and the order of operations holds here too.
#pragma once

#include <Ostrakit/Toolkit.h>

#include <cstdint>
#include <string>

namespace NmToolkit {

class ImExportToolkit : public ImToolkit {
public:
    // Runs the whole export on the calling thread. The result may stay null; the text, if wanted, tells more.
    virtual std::uint32_t Export(ImData*& result, std::string* text) = 0;
    // Ends a running export early, from another thread; keep says whether its output is completed or discarded.
    virtual void Stop(bool keep) = 0;
    // The size that the output would have, in bytes; reads all that an export would read.
    virtual std::uint32_t Estimate(std::uint64_t& size) = 0;
    // As Stop, discarding the output.
    virtual void Abort() = 0;
    // Per cent of the running or last export, from any thread.
    virtual std::uint64_t GetProgress(std::string* text) = 0;
    virtual void UpdateConfigurationList(const ConfigurationList& settings) = 0;
    virtual void UpdateConfiguration(const std::string& name, const std::string& value) = 0;
};

class ImSinkToolkit : public ImToolkit {
public:
    // Milliseconds; -1 has no limit.
    virtual void Connect(std::int64_t timeout) = 0;
    virtual void Disconnect() = 0;
    // Reserved; they do nothing.
    virtual void Start() = 0;
    virtual void Stop() = 0;
    // The data stays the caller's; the sink keeps a clone.
    virtual void PutData(const ImData* data) = 0;
};

class ImCompositeToolkit : public ImToolkit {
public:
    // The toolkit that this one stands for, itself perhaps; it stays the composite's.
    virtual ImToolkit* GetInnerToolkit() = 0;
};

class ImServiceToolkit : public ImToolkit {
public:
    // Request and response are XML texts.
    virtual void ProcessRequest(const std::string& request, std::string& response) = 0;
};

class ImDictionaryToolkit : public ImToolkit {
public:
    // Creates the toolkit that the text describes and registers it under a name that is still free. It lives until it
    // is removed, also without this dictionary.
    virtual void Add(const std::string& name, const std::string& description) = 0;
    // Deletes the toolkit and answers whether it did. One that is in use stays: an ImInvalidOperationError.
    virtual bool Remove(const std::string& name) = 0;
};

}  // namespace NmToolkit
