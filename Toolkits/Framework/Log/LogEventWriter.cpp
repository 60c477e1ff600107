/*
 * Turns a log event into one XML document per sink and passes it to the sink toolkits that the
 * configuration names. ReadLogSinks stores each sink with its attributes, and WriteLogEvent later
 * lays the event's values over a copy of them. Before ReadLogSinks has added a sink, an event goes
 * nowhere. Each sink has a failure state of its own, so a toolkit error in one does not keep the
 * event from the others.
 */
#include "Toolkits/Framework/Log/LogEventWriter.h"

#include <algorithm>
#include <boost/algorithm/string/replace.hpp>

#include "Primitives/Xerces/Xerces.h"
#include "Toolkits/Framework/Data/EventData.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"
#include "Toolkits/Framework/Factory/NestedToolkit.h"

namespace NmToolkit {
namespace {

using CmNode = boost::shared_ptr<NmXerces::CmXmlNodeWrapper>;

// The attributes of a sink and their defaults.
constexpr std::pair<const char*, const char*> sinkFields[] = {{"application", ""},
                                                              {"component", ""},
                                                              {"group", ""},
                                                              {"message_culture", "en_US"},
                                                              {"module", ""},
                                                              {"object_id", ""},
                                                              {"object_location_id", ""},
                                                              {"object_location_name", ""},
                                                              {"object_name", ""},
                                                              {"object_type", ""},
                                                              {"severity", ""},
                                                              {"status", ""},
                                                              {"token", ""},
                                                              {"user_id", ""},
                                                              {"user_location", ""},
                                                              {"version", ""}};

// Replaces the characters that XML cannot represent. Otherwise one in a device's name would cost the whole event.
std::string ToXmlCharacters(std::string text) {
    // Where char is signed, the bytes of a multi-byte UTF-8 character are negative: 0xC3 is -61.
    // Without the test for c >= 0 they would count as control characters and be replaced.
    const auto isControl = [](char c) { return c >= 0 && c < ' ' && c != '\t' && c != '\n' && c != '\r'; };
    std::replace_if(text.begin(), text.end(), isControl, ' ');
    // In UTF-8 these two characters take three bytes each, so whole strings are replaced. Each
    // becomes a single space.
    for (const char* character : {"\uFFFE", "\uFFFF"}) boost::algorithm::replace_all(text, character, " ");
    return text;
}

void AddFields(const CmNode& parent, const CmLogEventWriter::Fields& fields) {
    for (const auto& [name, value] : fields) parent->AddChild(name)->SetValue(ToXmlCharacters(value));
}

std::string MakeEntry(const CmLogEventWriter::Fields& fields, const CmLogEventWriter::Fields& variables) {
    const auto document = NmXerces::CmXmlWrapper::CreateDocument("log_entry");
    const CmNode root = document->GetDocumentElement();
    AddFields(root, fields);
    if (!variables.empty()) AddFields(root->AddChild("message_variables"), variables);
    return document->ToString("UTF-8");
}

}  // namespace

CmLogEventWriter::~CmLogEventWriter() = default;

void CmLogEventWriter::ReadLogSinks(const CmNode& configuration) {
    for (const CmNode& element : configuration->SelectNodes("log_sink")) {
        Fields fields;
        // The default is assigned first, and the same map entry then receives the attribute, so an
        // absent attribute leaves the default in place.
        for (const auto& [name, value] : sinkFields) element->GetAttributeValue(name, fields[name] = value);
        const auto sink =
            std::dynamic_pointer_cast<ImSinkToolkit>(CreateNestedToolkit(element->SelectSingleNode("toolkit")));
        // The cast gives null for a toolkit that is not a sink. Such a toolkit is left out without
        // an error.
        if (!sink) continue;
        // Added before Connect, so a sink that fails to connect is still offered later events.
        SmSink& added = mSinks.emplace_back();
        added.toolkit = sink;
        added.fields = std::move(fields);
        try {
            sink->Connect(-1);
        } catch (const ImToolkitError&) {  // It may take events later.
            added.failures.ReportCurrentException();
        }
    }
}

void CmLogEventWriter::WriteLogEvent(const std::string& messageId, const std::string& messageText,
                                     const std::string& category, const Fields& variables) {
    const NmTimeStamp::CmTimeStamp now(NmTimeStamp::SmStampKind::Now);
    const std::string time = std::to_string(now.GetAsMilliseconds());
    for (SmSink& sink : mSinks) {
        // The copy keeps this event's values out of the configured fields, which the next event
        // needs unchanged.
        Fields fields = sink.fields;
        // An empty field counts as unset: module='m' stays m, but an empty or absent module
        // becomes mModule.
        const auto setDefault = [&](const char* name, const std::string& value) {
            if (fields[name].empty()) fields[name] = value;
        };
        setDefault("application", "Toolkits");
        setDefault("component", "Toolkit");
        setDefault("module", mModule);
        // From here on configured values are overwritten, so group='g' still yields Toolkit.
        fields["group"] = "Toolkit";
        fields["category"] = category;
        fields["message_id"] = messageId;
        fields["message_text"] = messageText;
        fields["received_time_stamp"] = fields["custom_time_stamp"] = time;
        // Built outside the try block, so an error in making the entry reaches the caller and is
        // not charged to the sink. The event is a local object, so its address is valid only
        // during PutData.
        const CmEventData event(MakeEntry(fields, variables), now, nullptr);
        try {
            sink.toolkit->PutData(&event);
            // Reached only if PutData did not throw, so a sink stays marked as failing until it
            // accepts an event.
            sink.failures.Clear();
        } catch (const ImToolkitError&) {  // The other sinks still get the event.
            sink.failures.ReportCurrentException();
        }
    }
}

}  // namespace NmToolkit
