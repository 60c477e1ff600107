/*
 * Tests the log event writer with fake toolkits, which CreateInstance picks by the text of their
 * description. The recording sinks append each event to the global entries, and the tests read
 * single values back with ValueOf. All fakes count themselves in alive, which shows whether the
 * writer keeps and releases the right ones.
 */
#include "Toolkits/Framework/Log/LogEventWriter.h"

#include <Ostrakit/Ostrakit.h>
#include <gmock/gmock.h>

#include <cstring>

#include "Primitives/Xerces/Xerces.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"

using namespace NmToolkit;

namespace {

std::vector<std::string> entries;
// Goes up in each fake's constructor and down in its destructor, so 0 after the writer's scope
// means that none leaked.
int alive = 0;

// Is no ImSinkToolkit, so the writer has to drop it right after creating it.
class CmOtherToolkit : public ImToolkit {
public:
    CmOtherToolkit() { ++alive; }
    ~CmOtherToolkit() override { --alive; }
    void Break() override {}
};

// Stores the events that it receives, or fails in every call.
class CmRecordingSink : public ImSinkToolkit {
public:
    explicit CmRecordingSink(bool fails) : mFails(fails) { ++alive; }
    ~CmRecordingSink() override { --alive; }
    void Break() override {}
    void Connect(std::int64_t) override { FailIfSo(); }
    void Disconnect() override {}
    void Start() override {}
    void Stop() override {}
    void PutData(const ImData* data) override {
        FailIfSo();
        // The text is stored because the writer's event object ends with the call. The cast to a
        // reference throws if the data is not an event.
        entries.push_back(dynamic_cast<const ImEventData&>(*data).GetEventText());
    }

private:
    void FailIfSo() const {
        if (mFails) throw CmNotConnectedError<ImNotConnectedError::NotConnected>();
    }
    bool mFails;
};

// Returns "missing" for an absent element, to tell it from an element that is present but empty.
std::string ValueOf(const std::string& entry, const std::string& path) {
    std::string value;
    const auto node = NmXerces::CmXmlWrapper::LoadXml(entry)->SelectSingleNode("/log_entry/" + path);
    if (!node) return "missing";
    node->GetValue(value);
    return value;
}

void Read(CmLogEventWriter& writer, const std::string& configuration) {
    writer.ReadLogSinks(
        NmXerces::CmXmlWrapper::LoadXml("<config>" + configuration + "</config>")->GetDocumentElement());
}

}  // namespace

// Creates the sinks of these tests.
ImToolkit* CreateInstance(const char* description) {
    // The failing sink must be tested first, because the next pattern matches its description too.
    // The patterns have double quotes although the configurations have single ones, so they rely
    // on the description being written anew from the parsed XML.
    if (std::strstr(description, "<toolkit type=\"sink\"><fails/></toolkit>")) return new CmRecordingSink(true);
    if (std::strstr(description, "<toolkit type=\"sink\"")) return new CmRecordingSink(false);
    return std::strstr(description, "type=\"other\"") ? new CmOtherToolkit : nullptr;
}
void DeleteInstance(ImToolkit* toolkit) { delete toolkit; }

// Two of the four toolkits record events, so two events give four entries: 0 and 1 belong to the
// first event, 2 and 3 to the second.
TEST(LogEventWriter, EverySinkGetsAnEntryOfItsOwn) {
    entries.clear();
    {
        CmLogEventWriter writer("chrec");
        Read(writer,
             "<log_sink><toolkit type='sink'><fails/></toolkit></log_sink>"
             "<log_sink><toolkit type='other'/></log_sink>"
             "<log_sink><toolkit type='sink'/></log_sink>"
             "<log_sink module='m' group='g' user_id='u'><toolkit type='sink'/></log_sink>");
        // The two recording sinks and the failing one remain. The toolkit of the other type is
        // already gone.
        EXPECT_EQ(alive, 3);
        writer.WriteLogEvent("id", "a < b", "ToolkitMessage", {{"lost", "3"}, {"bytes", ""}});
        writer.WriteLogEvent("id", "text\x1B\uFFFE\uFFFF", "c", {});
    }
    EXPECT_EQ(alive, 0);
    ASSERT_EQ(entries.size(), 4u);
    EXPECT_EQ(ValueOf(entries[0], "application"), "Toolkits");
    EXPECT_EQ(ValueOf(entries[0], "component"), "Toolkit");
    EXPECT_EQ(ValueOf(entries[0], "module"), "chrec");
    EXPECT_EQ(ValueOf(entries[0], "message_culture"), "en_US");
    EXPECT_EQ(ValueOf(entries[0], "message_text"), "a < b");
    EXPECT_EQ(ValueOf(entries[0], "message_variables/lost"), "3");
    EXPECT_EQ(ValueOf(entries[0], "version"), "");
    EXPECT_EQ(ValueOf(entries[1], "module"), "m");
    EXPECT_EQ(ValueOf(entries[1], "group"), "Toolkit");
    EXPECT_EQ(ValueOf(entries[1], "user_id"), "u");
    // The escape character, U+FFFE and U+FFFF become one space each, hence three spaces.
    EXPECT_EQ(ValueOf(entries[2], "message_text"), "text   ");
    EXPECT_EQ(ValueOf(entries[2], "message_variables"), "missing");
}

// The first call creates a sink before it meets the element without a toolkit, and the second call
// adds none. So one toolkit stays alive until the writer ends.
TEST(LogEventWriter, ThrowsIfASinkCannotBeCreated) {
    {
        CmLogEventWriter writer("chrec");
        EXPECT_THROW(Read(writer, "<log_sink><toolkit type='sink'/></log_sink><log_sink/>"),
                     CmConfigurationError<ImConfigurationError::Invalid>);
        EXPECT_THROW(Read(writer, "<log_sink><toolkit type='unknown'/></log_sink>"),
                     CmFileError<ImFileError::OpenFile>);
        EXPECT_EQ(alive, 1);
    }
    EXPECT_EQ(alive, 0);
}
