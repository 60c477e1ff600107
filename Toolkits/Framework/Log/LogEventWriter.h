// Sends a toolkit's log events to the log sinks in its configuration, as "log_entry" documents. See doc/log-entries.md.
//
// A sink is another toolkit. If it cannot be created, ReadLogSinks throws. If it fails to connect or to accept an
// event, it is skipped.
//
// Threads: ReadLogSinks needs exclusive access. Afterwards any thread may write events, as far as the sinks allow that.
#pragma once

#include <Ostrakit/WorkToolkits.h>

#include <boost/smart_ptr/shared_ptr.hpp>
#include <list>
#include <map>
#include <memory>
#include <string>
#include <utility>

#include "Toolkits/Framework/Errors/FaultLine.h"

namespace NmXerces {
class CmXmlNodeWrapper;
}

namespace NmToolkit {

class CmLogEventWriter {
public:
    using Fields = std::map<std::string, std::string>;

    // The module is the origin that entries report, unless a sink's configuration overrides it.
    explicit CmLogEventWriter(std::string module) : mModule(std::move(module)) {}
    virtual ~CmLogEventWriter();
    CmLogEventWriter(const CmLogEventWriter&) = delete;
    CmLogEventWriter& operator=(const CmLogEventWriter&) = delete;

    // Creates a sink for every "log_sink" child of the element. Throws ImConfigurationError if one has no "toolkit"
    // element, and ImFileError if its toolkit cannot be created. The earlier sinks are kept.
    void ReadLogSinks(const boost::shared_ptr<NmXerces::CmXmlNodeWrapper>& configuration);
    // The variables become elements, so their names must be valid XML names.
    void WriteLogEvent(const std::string& messageId, const std::string& messageText, const std::string& category,
                       const Fields& variables);

private:
    struct SmSink {
        std::shared_ptr<ImSinkToolkit> toolkit;
        Fields fields;
        CmFaultLine failures{"Log sink"};
    };

    const std::string mModule;
    std::list<SmSink> mSinks;
};

}  // namespace NmToolkit
