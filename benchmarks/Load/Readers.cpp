/*
 * Reads recordings while they are being made and again after the end, and checks each picture
 * against the bytes that the footage generates for its camera and time. Two periodic workers seek
 * and export at random places of a random camera, taken from the ledgers so that only acknowledged
 * pictures are demanded. ReadBack opens the database anew and compares whole recordings with the
 * ledgers. Missing pictures are excused where retention may have deleted them, and the exception
 * types separate them from wrong ones.
 */
#include "Readers.h"

#include <algorithm>
#include <cstring>
#include <stdexcept>

namespace NmLoad {
namespace {

using namespace NmExamples;
using namespace NmToolkit;
using namespace std::chrono_literals;
using std::to_string;

constexpr int SeeksInCamera = 20;
constexpr std::size_t ExportedPictures = 10 * PicturesPerSecond;
// Limits the whole of ReadBack, not each camera.
constexpr auto RepairPatience = 3min;

class CmWrongPictures : public std::runtime_error {
public:
    CmWrongPictures(int camera, const std::string& what) : runtime_error("Camera " + to_string(camera) + ": " + what) {}
};

// Separate from wrong pictures because ReadBack tries again after a kill for this type alone;
// different bytes fail at once.
class CmMissingPictures : public CmWrongPictures {
public:
    using CmWrongPictures::CmWrongPictures;
};

std::size_t Choose(std::size_t count, std::mt19937& random) { return random() % count; }

void AppendCheckedTimes(Times& times, const ImData& group, const CmFootage& footage, int camera) {
    for (const ImMediaData* packet : dynamic_cast<const ImMediaDataVector&>(group).GetMediaDataVector()) {
        const std::int64_t time = packet->GetBeginTimeStamp();
        const std::vector<std::uint8_t> sent = footage.MakePacket(camera, time);
        if (packet->GetDataSize() != sent.size() ||
            std::memcmp(packet->GetDataPointer(), sent.data(), sent.size()) != 0)
            throw CmWrongPictures(camera, "the picture at " + to_string(time) + " differs from the one that was sent");
        // Times must rise strictly, also from one group to the next, which is why the caller's
        // list is passed along. The binary searches rely on it.
        if (!times.empty() && time <= times.back())
            throw CmWrongPictures(camera, "the time goes back to " + to_string(time));
        times.push_back(time);
    }
}

Times PlayChecked(const std::string& description, const CmFootage& footage, int camera) {
    Times times;
    Play(description, [&](const ImData& group) { AppendCheckedTimes(times, group, footage, camera); });
    return times;
}

// Retention goes by the oldest archive of the whole bank, so the camera that is furthest ahead decides.
bool MayHaveBeenDeleted(const SmSetup& setup, std::int64_t time) {
    // With 1000 protected pictures, a single camera that has 1001 from this time on is enough.
    for (int camera = 0; camera < setup.cameras; ++camera)
        if (CmLedger(setup, camera).CountFrom(time) > setup.GetProtectedPictures()) return true;
    return false;
}

// Holds the recording against the ledger. Retention may have taken its beginning.
SmReadBack ReadBackCamera(const SmSetup& setup, const CmFootage& footage, const CmDatabase& database, int camera) {
    const CmLedger ledger(setup, camera);
    const Times stored = ledger.Read(0, ledger.GetCount());
    const Times played = PlayChecked(database.DescribeRecording(camera), footage, camera);
    // Skips what is older than the first played picture. With a ledger of 1 to 10 and 4 to 11
    // played, this points to 4, so 7 were read and 1 is unacknowledged. If nothing was played, all
    // count as lost.
    const auto kept = played.empty() ? stored.end() : std::lower_bound(stored.begin(), stored.end(), played.front());
    for (auto time = kept; time != stored.end(); ++time)
        if (!std::binary_search(played.begin(), played.end(), *time))
            throw CmMissingPictures(camera, "the picture at " + to_string(*time) + " was not read back");

    const auto read = static_cast<std::size_t>(stored.end() - kept);
    // Testing the newest lost picture suffices, as older ones have at least as many pictures after
    // them.
    if (kept != stored.begin() && !MayHaveBeenDeleted(setup, kept[-1]))
        throw CmMissingPictures(camera,
                                "only " + to_string(read) + " pictures are left, which retention cannot explain");
    return {.stored = stored.size(), .read = read, .unacknowledged = played.size() - read};
}

}  // namespace

// Each worker owns a generator with a fixed seed, so the two share no random state and draw the
// same sequence in each run.
CmReaders::CmReaders(const SmSetup& setup, const CmFootage& footage, const CmSite& site)
    : mSetup(setup),
      mFootage(footage),
      mSite(site),
      mSeeker(100ms, [this, random = std::mt19937(1)]() mutable { SeekInOneCamera(random); }),
      mExporter(250ms, [this, random = std::mt19937(2)]() mutable { ExportOneCamera(random); }) {}

void CmReaders::ThrowIfFailed() {
    mSeeker.ThrowIfFailed();
    mExporter.ThrowIfFailed();
}

void CmReaders::Stop() {
    mSeeker.Stop();
    mExporter.Stop();
}

// Starts within the newest three quarters of the protected pictures, which leaves a margin while
// recording goes on. With 1000 stored and 400 protected, the start lies from 700 to 999; from 900,
// at most 100 are read, whatever the count.
template <class Read>
void CmReaders::ReadSomewhere(int camera, std::size_t count, std::mt19937& random, Read read) const {
    const CmLedger& ledger = mSite.GetChannels()[camera].GetLedger();
    const std::size_t stored = ledger.GetCount(), protectedPictures = mSetup.GetProtectedPictures();
    if (stored == 0) return;
    const std::size_t first = stored - 1 - Choose(std::min(stored, protectedPictures * 3 / 4), random);
    const Times times = ledger.Read(first, std::min(count, stored - first));
    // A failure of the read is dropped if retention may have taken the oldest picture of the span,
    // and passed on otherwise.
    try {
        read(times);
    } catch (...) {
        // On an overloaded machine, retention can overtake this thread.
        if (!MayHaveBeenDeleted(mSetup, times.front())) throw;
    }
}

void CmReaders::SeekInOneCamera(std::mt19937& random) {
    const int camera = static_cast<int>(Choose(mSetup.cameras, random));
    const CmToolkit<ImPlaybackSourceToolkit> source(mSite.GetDatabase().DescribeRecording(camera));
    source->ConnectSimple(Timeout);
    for (int i = 0; i < SeeksInCamera; ++i) {
        ReadSomewhere(camera, 1, random, [&](const Times& wanted) {
            Times found;
            // The wanted picture may lie anywhere in the group that the move leads to, so the
            // whole group is searched. A failed move leaves `found` empty and counts as a miss.
            if (source->MoveTo(wanted.front(), MoveToMode::TimeOrBefore) == StatusSuccess)
                AppendCheckedTimes(found, *GetData(source), mFootage, camera);
            if (!std::binary_search(found.begin(), found.end(), wanted.front()))
                throw CmMissingPictures(camera, "a seek has missed the picture at " + to_string(wanted.front()));
            ++mSeeks;
        });
    }
}

// Exports one span both as a film and as a signed table, and plays the table.
void CmReaders::ExportOneCamera(std::mt19937& random) {
    const int camera = static_cast<int>(Choose(mSetup.cameras, random));
    const std::filesystem::path folder = mSetup.folder / "export", film = folder / "film.mkv";
    ReadSomewhere(camera, ExportedPictures, random, [&](const Times& wanted) {
        remove_all(folder);
        const std::string what = DescribeSpan(wanted.front(), wanted.back()) + "<track>" +
                                 mSite.GetDatabase().DescribeRecording(camera) + "</track>";
        Export("mkv", what + "<file>" + Escape(film) + "</file>");
        const std::string table =
            Export("qvks", what + "<bank_path>" + Escape(folder / "bank") +
                               "</bank_path><table><name>export</name></table>"
                               "<signing recorded_signatures='include' exported_signatures='generate'/>");
        const Times found = PlayChecked(table, mFootage, camera);
        // Extra pictures around the span are accepted; only a lack is an error.
        for (const std::int64_t time : wanted)
            if (!std::binary_search(found.begin(), found.end(), time))
                throw CmMissingPictures(camera, "the export from " + to_string(wanted.front()) + " to " +
                                                    to_string(wanted.back()) + " lacks the picture at " +
                                                    to_string(time));
        mExports += 2;
    });
}

SmReadBack ReadBack(const SmSetup& setup, const CmFootage& footage, SmEnding ending) {
    const CmDatabase database(setup);
    const auto deadline = std::chrono::steady_clock::now() + RepairPatience;
    SmReadBack total;
    // The camera advances only after its check has succeeded, so a retry repeats the same one, and
    // its figures are added once.
    for (int camera = 0; camera < setup.cameras;) {
        try {
            const SmReadBack result = ReadBackCamera(setup, footage, database, camera);
            total.stored += result.stored;
            total.read += result.read;
            total.unacknowledged += result.unacknowledged;
            ++camera;
        } catch (const CmMissingPictures&) {
            // After a kill, the tables that were being written come back one by one from the repair in the background.
            if (ending == SmEnding::Orderly || std::chrono::steady_clock::now() > deadline) throw;
            std::this_thread::sleep_for(200ms);
        }
    }
    // After a kill such pictures are legitimate, since it can fall between the storing of a
    // picture and its entry in the ledger.
    if (ending == SmEnding::Orderly && total.unacknowledged != 0)
        throw std::runtime_error("Pictures were read back that had never been stored");
    return total;
}

}  // namespace NmLoad
