/*
 * Plays what the quirky cameras have recorded and compares it with their ledgers, packet by
 * packet. PlayRecording turns a source into the list of sending times from the signatures, which
 * ExpectWhole matches with the stored ones. ExpectExports sends the same recording through a
 * signed table, two films and a still image, and ExpectPictures decodes the films and the still to
 * count pictures and look for the mask. Each camera is first played with a disk fault switched on,
 * where losses are merely counted, and then without it, where nothing may be missing.
 */
#include "QuirkyRecordings.h"

#include <algorithm>
#include <cstdio>
#include <stdexcept>
#include <string>

#include "FaultyDisk.h"
#include "Ledger.h"
#include "Quirks.h"
#include "Site.h"
#include "Testing/Clips.h"
#include "Testing/TemporaryFolder.h"

namespace NmLoad {
namespace {

using namespace NmExamples;
using namespace NmTesting;
using namespace NmToolkit;
using std::to_string;

struct SmPlayed {
    Times sent;  // When the packets were sent, in the order in which they are played.
    std::size_t pictures = 0;
    std::int64_t begin = 0, end = 0;  // As the camera has stamped them.
    int unreadableRecords = 0;
};

SmPlayed PlayRecording(const std::string& description) {
    SmPlayed played;
    const CmToolkit<ImPlaybackSourceToolkit> source(description);
    source->ConnectSimple(Timeout);
    for (auto status = source->MoveFirst(); status == StatusSuccess; status = source->MoveNext()) {
        // Inside the loop, so an unreadable record costs only itself and playing goes on with the
        // next one. A packet whose signature does not fit still ends the playback, since
        // GetSentTime throws another type.
        try {
            const DataPtr record = GetData(source);
            for (const ImMediaData* packet : dynamic_cast<const ImMediaDataVector&>(*record).GetMediaDataVector()) {
                const std::int64_t time = packet->GetBeginTimeStamp();
                // Zero means that nothing was seen yet. The smallest and the largest stamp are
                // sought because stamps may fall.
                if (played.begin == 0 || time < played.begin) played.begin = time;
                played.end = std::max(played.end, time);
                played.sent.push_back(GetSentTime(*packet));
                played.pictures += !IsSound(*packet);
            }
        } catch (const ImStreamError&) {
            ++played.unreadableRecords;
        }
    }
    return played;
}

// Expects each packet once, and in the order in which they were sent. What was recorded after the clock was set back
// may be played first.
void ExpectWhole(const SmPlayed& played, const Times& stored, bool wasClockSetBack) {
    const Times& sent = played.sent;
    // Finds the first time that is smaller than the one before it. For 7 8 9 1 2 3 that is the 1,
    // and the parts are swapped to 1 2 3 7 8 9. A second fall would remain and fail the
    // comparison.
    const auto secondPart = wasClockSetBack ? std::is_sorted_until(sent.begin(), sent.end()) : sent.end();
    Times ordered(secondPart, sent.end());
    ordered.insert(ordered.end(), sent.begin(), secondPart);
    if (ordered != stored || played.unreadableRecords != 0)
        throw std::runtime_error("Of " + to_string(stored.size()) + " packets, " + to_string(sent.size()) +
                                 " are played, not all of them once and in order");
}

// The size of the clips that the quirky cameras send; the raw pictures are divided by it.
constexpr std::size_t Width = 64, Height = 48;
constexpr char Mask[] = "2x2;10;00";

// Decodes a film or still images, and expects the upper left quarter to be black in each of them, or in none.
void ExpectPictures(const std::string& files, std::size_t count, bool isMasked) {
    const CmTemporaryFolder folder;
    std::vector<std::string> arguments{"-threads", "1",        "-i",   files, "-map",
                                       "0:v:0",    "-pix_fmt", "gray", "-f",  "rawvideo"};
    // The pictures keep their times, which can be a millisecond apart.
    for (const char* each : {"-fps_mode", "passthrough", "-enc_time_base", "1:1000"}) arguments.emplace_back(each);
    arguments.push_back(folder / "pictures");
    // An input option has to stand before `-i`, so it goes to the front.
    if (files.ends_with(".jpg")) arguments.insert(arguments.begin(), {"-pattern_type", "glob"});
    // The initialisers run from left to right, so ffmpeg has finished before its output is read.
    const std::string errors = RunFfmpeg(arguments), pictures = ReadText(folder / "pictures");
    // Gray has one byte per pixel, 3072 per picture, so the size gives the count. The check also
    // keeps the loops below within the data.
    if (pictures.size() != count * Width * Height)
        throw std::runtime_error("Exported were " + to_string(pictures.size() / Width / Height) + " of " +
                                 to_string(count) + " pictures. " + errors);
    for (std::size_t i = 0; i < count; ++i) {
        constexpr std::uint8_t black = 32;
        std::uint8_t brightest = 0;
        for (std::size_t row = 0; row < Height / 2; ++row)
            for (std::size_t column = 0; column < Width / 2; ++column)
                brightest =
                    std::max(brightest, static_cast<std::uint8_t>(pictures[(i * Height + row) * Width + column]));
        // Without a mask, a quarter in which no pixel is brighter than 32 fails too, so dark
        // pictures cannot pass for masked ones.
        if ((brightest <= black) != isMasked) throw std::runtime_error("The privacy mask is wrong in an export");
    }
}

void ExpectExports(const std::string& source, const SmPlayed& played, const Times& stored, bool wasClockSetBack) {
    const CmTemporaryFolder folder;
    const std::string span = DescribeSpan(played.begin, played.end), track = "<track>" + source + "</track>",
                      maskedTrack = "<track>" +
                                    Describe("source", "zkr",
                                             "<set_property name='Privacy_Mask' value='" + std::string(Mask) + "'>" +
                                                 source + "</set_property>") +
                                    "</track>";
    // The export verifies the signatures that it copies.
    const std::string table =
        Export("qvks", span + track + "<bank_path>" + folder / "bank" +
                           "</bank_path><table><name>export</name></table>"
                           "<signing recorded_signatures='include' exported_signatures='generate'/>");
    ExpectWhole(PlayRecording(table), stored, wasClockSetBack);

    Export("mkv", span + track + "<file>" + folder / "film.mkv" + "</file>");
    ExpectPictures(folder / "film.mkv", played.pictures, false);
    Export("mkv", span + maskedTrack + "<file>" + folder / "masked.mkv" + "</file>");
    ExpectPictures(folder / "masked.mkv", played.pictures, true);
    // The span begins and ends at the first stamp, so one still is expected.
    Export("qvsi", DescribeSpan(played.begin, played.begin) + maskedTrack + "<codec_name>JPEG</codec_name><directory>" +
                       folder / "stills" + "</directory>");
    ExpectPictures(folder / "stills/*.jpg", 1, true);
}

}  // namespace

void ReadBackQuirkyCameras(const SmSetup& setup) {
    const CmDatabase database(setup);
    std::size_t all = 0, allReadable = 0;
    for (const int camera : GetQuirkyCameras(setup)) {
        const SmQuirk& quirk = *FindQuirk(setup, camera);
        const std::string source = database.DescribeRecording(camera);
        const CmLedger ledger(setup, camera);
        // Becomes a sorted list without duplicates, the form that ExpectWhole compares with.
        Times stored = ledger.Read(0, ledger.GetCount());
        std::sort(stored.begin(), stored.end());  // The camera may have repeated some.
        stored.erase(std::unique(stored.begin(), stored.end()), stored.end());
        const auto fail = [&](const std::string& reason) {
            throw std::runtime_error("The camera with " + std::string(quirk.name) + ": " + reason);
        };
        try {
            SetDiskFault(setup.GetFaultyDisk(), SmDiskFault::BadSectors);
            const SmPlayed readable = PlayRecording(source);
            // The fault is lifted before the second playback, as ExpectWhole tolerates no
            // unreadable record.
            SetDiskFault(setup.GetFaultyDisk(), SmDiskFault::None);
            const SmPlayed played = PlayRecording(source);
            const bool wasClockSetBack = quirk.habit == SmHabit::SetsItsClockBack;
            ExpectWhole(played, stored, wasClockSetBack);
            ExpectExports(source, played, stored, wasClockSetBack);
            all += stored.size();
            allReadable += readable.sent.size();
        } catch (const std::runtime_error& error) {
            fail(error.what());
        } catch (const ImToolkitError& error) {
            fail(error.GetDescription());
        }
    }
    std::printf("Packets of quirky cameras %zu, read in spite of bad sectors %zu\n", all, allReadable);
    // Losing nothing would mean that the fault had no effect, and losing more than half that it
    // spread far beyond the records hit. Of 1000 packets, 500 to 999 are accepted.
    if (allReadable == all || allReadable < all / 2)
        throw std::runtime_error("The bad sectors should have cost a few records");
}

}  // namespace NmLoad
