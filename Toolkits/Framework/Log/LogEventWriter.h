// Reports what happens inside a toolkit to the log sinks of its configuration, as "log_entry" documents:
// doc/log-entries.md.
//
// A sink is another toolkit. One that cannot be made fails the reading; one that does not connect or does not take an
// event is passed over.
// Threads: ReadLogSinks alone; after it any number may write events, as far as the sinks allow that.
#pragma once

#include <Ostrakit/WorkToolkits.h>

#include <boost/smart_ptr/shared_ptr.hpp>
#include <list>
#include <map>
#include <string>
#include <utility>

namespace NmXerces {
class CmXmlNodeWrapper;
}

namespace NmToolkit {

class CmLogEventWriter {
public:
    using Fields = std::map<std::string, std::string>;

    // The module is what entries name as their origin, unless a sink's configuration says otherwise.
    explicit CmLogEventWriter(std::string module) : mModule(std::move(module)) {}
    virtual ~CmLogEventWriter();
    CmLogEventWriter(const CmLogEventWriter&) = delete;
    CmLogEventWriter& operator=(const CmLogEventWriter&) = delete;

    // Every "log_sink" child of the element. Throws CmConfigurationError<ImConfigurationError::Invalid> for one without
    // a "toolkit" element and CmFileError<ImFileError::OpenFile> for one that describes no toolkit; the sinks before it
    // stay.
    void ReadLogSinks(const boost::shared_ptr<NmXerces::CmXmlNodeWrapper>& configuration);
    // The variables become elements, so their names must be names in XML.
    void WriteLogEvent(const std::string& messageId, const std::string& messageText, const std::string& category,
                       const Fields& variables);

private:
    struct SmSink {
        ImSinkToolkit* toolkit;
        Fields fields;
    };

    const std::string mModule;
    std::list<SmSink> mSinks;
};

}  // namespace NmToolkit
