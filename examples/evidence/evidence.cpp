// The way from cameras to evidence: detect motion, record, play back, export and verify.
//
//     evidence CAMERAS OUTPUT NAME...
//
// The database accepts only the token in OUTPUT/recorder.token. OSTRAKIT_DATABASE_TOKENS names the file with its
// digest. For each name, the folder CAMERAS has the descriptions of two live sources, NAME-video.xml and
// NAME-audio.xml. The first camera is the one that is exported.
#include <algorithm>
#include <chrono>
#include <deque>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <random>
#include <sstream>
#include <vector>

#include "DatabaseRecorder.h"
#include "Host.h"

namespace {

using namespace NmExamples;
using namespace NmToolkit;
using std::filesystem::path;
using Packets = std::vector<std::string>;

// Records the named cameras and their sound into tables of one database, reads everything back,
// and exports the first camera as a film and as signed evidence. Run drives the steps: it
// registers the database, connects to it, builds one CmChannel for the video and one for the sound
// of each camera, and lets Record fill them together. Each channel keeps its packets and its first
// and last time in memory, and the later steps compare and cut by these. The tables are closed
// before anything is played back, and a step that fails throws, which ends the program through
// main.
constexpr std::int64_t RecordedMilliseconds = 8000;

// Columns and rows of the mask, then its cells. It hides the neighbour's window.
constexpr char PrivacyMask[] = "8x8;00000000;00000000;00000010;00000000;00000000;00000000;00000000;00000000";

std::string ReadFile(const path& file) {
    std::ostringstream text;
    if (!(text << std::ifstream(file).rdbuf())) throw std::runtime_error("Cannot read " + file.string());
    return text.str();
}

// One camera or microphone on its way into a table. The fork lets further consumers share the source.
class CmChannel {
public:
    CmChannel(const std::string& table, const std::string& source, CmDatabaseConnection& database, const path& bank)
        : mFork(table, Describe("source", "zfork", "<max_queue_length>500</max_queue_length>" + source)),
          mTable(database, bank, table, SmSigning::On),
          mGroups(table + " recording", DescribeBranch(mFork), 500) {}

    // Stores what has arrived, and returns whether the recording is long enough.
    bool Store(std::int64_t timeout) {
        // Only the first read waits for the given timeout. The following ones take what is already
        // there, and the loop ends at the first read without data.
        for (; const DataPtr data = mGroups.Read(timeout); timeout = 0) {
            const auto* group = dynamic_cast<const ImMediaDataVector*>(data.get());
            // Anything other than a group of packets is skipped, so it neither reaches the table
            // nor counts towards the length.
            if (group == nullptr) continue;
            mTable.Add(group->GetMediaDataVector());
            if (packets.empty()) begin = group->GetBeginTimeStamp();
            end = group->GetEndTimeStamp();
            for (const ImMediaData* packet : group->GetMediaDataVector()) packets.push_back(GetBytes(*packet));
        }
        // A recording may fall 100 ms short: from 1000 to 8900 is 7900 ms, which is enough. Before
        // the first group both times are 0, so the result is false.
        return end - begin >= RecordedMilliseconds - 100;
    }
    // The order matters: the collector stops first, then Store picks up the groups that are still
    // waiting, and only then is the table closed.
    void Finish() {
        mGroups.Stop();
        Store(0);
        mTable.Close();
    }

    Packets packets;  // Kept only to compare them with the playback.
    // In milliseconds. Run cuts the exports to this span and counts the motion times from its
    // begin.
    std::int64_t begin = 0, end = 0;

private:
    // Members are built in this order, so the fork exists when mGroups asks for a branch of it.
    // They are destroyed in reverse, so the collector goes before the fork.
    const CmRegistration mFork;
    CmTableRecorder mTable;
    CmGroupCollector mGroups;
};

// Serves all channels in turn until every one is long enough, so a channel that gets ahead records
// more than it needs.
void Record(std::deque<CmChannel>& channels) {
    const auto deadline = std::chrono::steady_clock::now() + std::chrono::milliseconds(2 * Timeout);
    for (bool enough = false; !enough;) {
        if (std::chrono::steady_clock::now() > deadline) throw std::runtime_error("A source delivers too little");
        enough = true;
        // Store stands before the && so that it runs for each channel. The other way round, the
        // first short channel would keep those after it from being emptied in that round.
        for (CmChannel& channel : channels) enough = channel.Store(10) && enough;
    }
    for (CmChannel& channel : channels) channel.Finish();
}

// Takes any source description, so Run can use it for the tables and for the exported evidence
// alike.
void RequireSamePackets(const std::string& description, const Packets& recorded) {
    Packets played;
    Play(description, [&](const ImData& group) {
        // The cast to a reference throws if the data is not a group, whereas Store passes over
        // such data.
        for (const ImMediaData* packet : dynamic_cast<const ImMediaDataVector&>(group).GetMediaDataVector())
            played.push_back(GetBytes(*packet));
    });
    // This compares the number of packets, their order and every byte.
    if (played != recorded) throw std::runtime_error("The playback differs from what was recorded");
}

// Reads the motion from the camera's own table. With a begin of 5000, motion from 7500 is printed
// as 2.5 s; the cast to double keeps the fraction.
void ReportMotion(const CmRegistration& database, const std::string& camera, std::int64_t begin) {
    bool found = false;
    Play(DescribeTable(database, camera, "column='Motion_Sequence'"), [&](const ImData& motion) {
        std::cout << "   " << camera << ": motion from "
                  << static_cast<double>(motion.GetBeginTimeStamp() - begin) / 1000 << " s to "
                  << static_cast<double>(motion.GetEndTimeStamp() - begin) / 1000 << " s\n";
        found = true;
    });
    if (!found) throw std::runtime_error("No motion was found at " + camera);
}

// Each letter is drawn straight from the random device. Lowercase letters need no escaping in the
// XML that takes the password.
std::string MakePassword() {
    std::random_device random;
    std::string password(24, ' ');
    std::generate(password.begin(), password.end(), [&] { return static_cast<char>('a' + random() % 26); });
    return password;
}

// Limits: this database is never full. One that records for days needs those of examples/first-hour/record.cpp.
std::string DescribeDatabase(const path& bank, std::uint16_t port) {
    return Describe("source", "qvks",
                    "<database_server><banks><bank><path>" + Escape(bank) +
                        "</path></bank></banks><socket_communication><port_number>" + std::to_string(port) +
                        "</port_number><authentication><anonymous><enable>false</enable></anonymous>"
                        "<token><enable>true</enable></token></authentication></socket_communication>"
                        "</database_server>");
}

void Run(const path& sources, const path& output, const std::vector<std::string>& cameras) {
    const path bank = output / "database";
    const std::uint16_t port = FindFreePort();
    std::cout << "1. Starting the database." << std::endl;
    // The later descriptions of tables refer to this registration, so it has to last until the end
    // of Run.
    const CmRegistration database("database", DescribeDatabase(bank, port));
    CmDatabaseConnection connection(port, ReadFile(output / "recorder.token"));

    std::cout << "2. Recording " << RecordedMilliseconds / 1000
              << " seconds of video and sound, and looking for motion." << std::endl;
    // A deque builds the channels in place and does not move them as it grows, which a vector
    // would have to do.
    std::deque<CmChannel> channels;
    for (const std::string& camera : cameras) {
        // The detector wraps the camera's source ahead of the fork, so what is recorded has passed
        // through it. ReportMotion later finds the result in the same table.
        const std::string detector =
            "<stream_motion_detection on_level='0.01' off_level='0.005' span_minimum_interval='200'>" +
            ReadFile(sources / (camera + "-video.xml")) + "</stream_motion_detection>";
        channels.emplace_back(camera, Describe("source", "zkr", detector), connection, bank);
        channels.emplace_back(camera + "-sound", ReadFile(sources / (camera + "-audio.xml")), connection, bank);
    }
    Record(channels);

    std::cout << "3. Playing the recordings back." << std::endl;
    for (std::size_t i = 0; i < cameras.size(); ++i) {
        // The loop above adds video and sound in pairs: the second camera, i = 1, has channels 2
        // and 3.
        const CmChannel &video = channels[2 * i], &sound = channels[2 * i + 1];
        RequireSamePackets(DescribeTable(database, cameras[i]), video.packets);
        RequireSamePackets(DescribeTable(database, cameras[i] + "-sound"), sound.packets);
        std::cout << "   " << cameras[i] << ": " << video.packets.size() << " pictures and " << sound.packets.size()
                  << " packets of sound, byte for byte as they arrived\n";
        ReportMotion(database, cameras[i], video.begin);
    }

    const std::string& camera = cameras.front();
    // The times of the first camera's video also cut the sound in the film.
    const std::string span = DescribeSpan(channels.front().begin, channels.front().end);
    std::cout << "4. Exporting " << camera << " as a film, with a privacy mask over the neighbour's window."
              << std::endl;
    // The mask wraps only this playback; the table stays as recorded, and step 5 exports it
    // unmasked. The set cell is in row 3 and column 7 of 8 by 8. In a picture of 640x360 that is x
    // from 480 to 560 and y from 90 to 135, which covers the window that evidence-cameras draws at
    // 490, 96.
    const std::string masked = Describe("source", "zkr",
                                        std::string("<set_property name='Privacy_Mask' value='") + PrivacyMask + "'>" +
                                            DescribeTable(database, camera) + "</set_property>");
    Export("mkv", "<file>" + Escape(output / (camera + ".mkv")) + "</file>" + span + "<track type='video'>" + masked +
                      "</track><track type='audio'>" + DescribeTable(database, camera + "-sound") + "</track>");

    std::cout << "5. Exporting " << camera << " as a signed, encrypted database." << std::endl;
    // Both exports share the span, the table name and the demand for signatures. The result
    // describes the exported database as a source, so it can be played or exported again.
    const auto exportTable = [&](const path& folder, const std::string& settings, const std::string& source) {
        return Export("qvks",
                      span + "<bank_path>" + Escape(folder) + "</bank_path><table><name>" + Escape(camera) +
                          "</name></table>" + settings + "<track>" + source + "</track>",
                      SmSignatures::Required);
    };
    const std::string encryption = "<encryption><password>" + MakePassword() + "</password></encryption>";
    const std::string evidence = exportTable(
        output / "evidence", encryption + "<signing recorded_signatures='include' exported_signatures='generate'/>",
        DescribeTable(database, camera));
    std::ofstream description(output / "evidence.xml");
    // The access is narrowed while the file is still empty. The stream was opened before, so it
    // can still write although the mode now allows only reading.
    std::filesystem::permissions(output / "evidence.xml", std::filesystem::perms::owner_read);
    description << evidence;
    // An export verifies the signatures that it copies, and throws if a picture was changed, removed or put in.
    exportTable(output / "scratch",
                encryption + "<signing recorded_signatures='include' exported_signatures='include'/>", evidence);
    std::filesystem::remove_all(output / "scratch");
    // The span covered the whole recording, so the evidence must hold all packets of the first
    // channel.
    RequireSamePackets(evidence, channels.front().packets);
    std::cout << "   Its signatures are valid, and it plays the recorded pictures.\n";
}

}  // namespace

// At least one name is required, because Run takes the first camera for the export. The output
// path is made absolute since it goes into the database's description.
int main(int argc, char** argv) try {
    if (argc < 4) throw std::invalid_argument("Usage: evidence CAMERAS OUTPUT NAME...");
    Run(argv[1], std::filesystem::absolute(argv[2]), {argv + 3, argv + argc});
    return 0;
} catch (const ImToolkitError& error) {
    // Toolkit errors give their text through GetDescription, hence a handler of their own.
    std::cerr << error.GetDescription() << '\n';
    return 1;
} catch (const std::exception& error) {
    std::cerr << error.what() << '\n';
    return 1;
}
