// The sink through which a producer feeds a fork that is a pipe. See doc/toolkits/fork.md.
//
// Threads: one at a time, but several sinks may feed one pipe. No call blocks. Failures: Connect throws
// ImConfigurationError if the configuration does not lead to a pipe.
#pragma once

#include <Ostrakit/WorkToolkits.h>

#include <memory>

#include "Toolkits/Fork/ForkInterfaces.h"

namespace NmXerces {
class CmXmlNodeWrapper;
}

namespace NmToolkit {

class CmZFORKInputSinkToolkit : public ImSinkToolkit {
public:
    // Takes the "get_sink" element.
    explicit CmZFORKInputSinkToolkit(const NmXerces::CmXmlNodeWrapper& configuration);

    void Break() override {}
    void Connect(std::int64_t timeout) override;
    void Disconnect() override { mIsConnected = false; }
    void Start() override {}
    void Stop() override {}
    void PutData(const ImData* data) override;

private:
    std::shared_ptr<ImZFORKInputSink> mFork;  // Null if the configuration does not lead to a fork.
    bool mIsConnected = false;
};

}  // namespace NmToolkit
