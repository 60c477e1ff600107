/*
 * Describes toolkits as nested settings, builds the installation from them and measures it while
 * it records. Each camera's pictures pass through one fork to its recorder and to the wall, and a
 * writer thread stores them in groups. A ledger grows only after the database has accepted a
 * group, so most questions about progress are put to the ledgers. The database must exist before
 * the channels, and the channels before the wall, since each depends on the one before.
 */
#include "Site.h"

#include <algorithm>
#include <limits>
#include <map>
#include <mutex>

#include "Cameras.h"

namespace NmLoad {
namespace {

using namespace NmExamples;
using namespace NmToolkit;
using namespace std::chrono_literals;
using std::to_string;

constexpr std::size_t Tiles = 16;
constexpr int PipeLength = 40;      // Groups of one second each.
constexpr int MostFailures = 3000;  // The faulty disk may cause so many in five minutes.
constexpr std::int64_t WriterTimeout = 250;

std::string Tag(const std::string& name, const std::string& content) {
    return "<" + name + ">" + content + "</" + name + ">";
}

std::string GetTableName(int camera) { return "camera-" + to_string(camera); }
std::string GetLiveBank(const SmSetup& setup) { return setup.folder / "live"; }
std::string GetArchiveBank(const SmSetup& setup) { return setup.folder / "archive"; }
std::string GetFaultyBank(const SmSetup& setup) { return setup.GetFaultyDisk() / "bank"; }

// Only the banks' sizes make retention act. It deletes one archive at a time, and has too few threads for one of a
// camera's archives to overtake the next, so what it keeps of each camera is one unbroken stretch. Little is
// preallocated, because that counts toward the size at which a table is split.
std::string DescribeServer(const SmSetup& setup, std::uint16_t port) {
    // One thread for every sixteen cameras, but at least one and at most four: 8 cameras get 1, 40
    // get 2, and 100 get 4.
    const int archivers = std::clamp(setup.cameras / 16, 1, 4);
    const std::string settings =
        Tag("banks", Tag("bank", Tag("path", Escape(GetLiveBank(setup)))) +
                         Tag("bank", Tag("path", Escape(GetArchiveBank(setup)))) +
                         Tag("bank", Tag("path", Escape(GetFaultyBank(setup))))) +
        Tag("logging", Tag("path", Escape(setup.folder / "log")) + Tag("prefix", "database")) +
        Tag("socket_communication", Tag("port_number", to_string(port))) +
        Tag("table_split",
            Tag("max_size_in_mb", to_string(setup.archiveMebibytes)) + Tag("live_table_periodic_checks", "1")) +
        Tag("thread_pools",
            Tag("delete_thread_pool_size", "1") + Tag("high_priority_archive_thread_pool_size", to_string(archivers))) +
        Tag("disk_utilization",
            Tag("precreate_sizes", Tag("regular", "262144") + Tag("sequence", "4096") + Tag("signature", "4096"))) +
        Tag("disk_usage_monitor", Tag("check_interval_in_seconds", "1") + Tag("force_delete_limit_in_mb", "0") +
                                      Tag("force_archive_limit_in_mb", "0"));
    return Describe("source", "qvks", Tag("database_server", settings));
}

std::string DescribeDetector(const std::string& source, SmMotionScope scope) {
    const std::string pictures = scope == SmMotionScope::KeyFrames ? "key_frames_only" : "all_frames";
    return Describe("source", "zkr",
                    "<stream_motion_detection on_level='0.01' off_level='0.005' detection_scope='" + pictures + "'>" +
                        source + "</stream_motion_detection>");
}

}  // namespace

// The port is reserved before the server is described, because mPort is declared ahead of mServer.
// With the two members swapped, the port would be read before it exists.
CmDatabase::CmDatabase(const SmSetup& setup) : mSetup(setup), mServer("database", DescribeServer(setup, GetPort())) {}

void CmDatabase::StartRetention() const {
    const auto describeBank = [&](const std::string& path, int archives, const std::string& more) {
        // A bank's limit covers all cameras that share it. With 64 cameras, no others and archives
        // of 1 MiB, the live bank gets 64 and the archive bank 384.
        const int mebibytes = (mSetup.cameras + mSetup.others) * archives * mSetup.archiveMebibytes;
        return Tag("bank", Tag("path", Escape(path)) + Tag("max_size_in_mb", to_string(mebibytes)) + more);
    };
    // Only the live bank gets a link, so its surplus moves on to the archive bank, whose own
    // surplus is deleted.
    const std::string link = Tag("archive", Tag("link", Tag("destination_bank", Escape(GetArchiveBank(mSetup)))));
    CmDatabaseConnection connection(GetPort());
    connection.ApplyConfiguration(
        Tag("database", describeBank(GetLiveBank(mSetup), SmSetup::LiveArchives, link) +
                            describeBank(GetArchiveBank(mSetup), SmSetup::StoredArchives, "")));
    connection.SetNoStickers();
}

std::string CmDatabase::DescribeRecording(int camera) const { return DescribeTable(mServer, GetTableName(camera)); }

// The order of the members matters: mQuirk selects later settings, mGroups plays the fork, and
// mWriter comes last so that everything its function uses exists before it and outlives it.
CmChannel::CmChannel(const SmSetup& setup, int camera, const CmDatabase& database, SmMotionScope scope)
    : mQuirk(FindQuirk(setup, camera)),
      mLedger(setup, camera),
      mFork(GetTableName(camera), Describe("source", "zfork",
                                           Tag("max_queue_length", mQuirk != nullptr ? "1000" : "100") +
                                               DescribeDetector(DescribeCamera(setup, camera), scope))),
      mConnection(database.GetPort()),
      mTable(mConnection, mQuirk != nullptr ? GetFaultyBank(setup) : GetLiveBank(setup), GetTableName(camera),
             SmSigning::On),
      mGroups(GetTableName(camera) + " recording", DescribeLiveSource(),
              mQuirk != nullptr ? mQuirk->pipeLength : PipeLength),
      mWriter({}, [this] { StoreNextGroup(WriterTimeout); }) {}

// The source stops first, so that no more groups arrive, then the writer, so that only this thread
// uses the table. Groups still waiting in the collector are stored before the table closes.
void CmChannel::Finish() {
    mGroups.Stop();
    mWriter.Stop();
    while (StoreNextGroup(0)) continue;
    mTable.Close();
}

std::string CmChannel::DescribeLiveSource() const { return DescribeBranch(mFork); }

bool CmChannel::StoreNextGroup(std::int64_t timeout) {
    const DataPtr data = mGroups.Read(timeout);
    if (const auto* group = dynamic_cast<const ImMediaDataVector*>(data.get())) {
        Times times;
        for (const ImMediaData* packet : group->GetMediaDataVector())
            times.push_back(mQuirk != nullptr ? GetSentTime(*packet) : packet->GetBeginTimeStamp());
        Store(group->GetMediaDataVector());
        // Must follow Store, so that the ledger never lists a picture the database has not
        // accepted. A kill between the two leaves stored pictures without an entry, which
        // SmReadBack counts as unacknowledged.
        mLedger.Append(times);
        mGroupsWithMotion += HasMotion(*group);
    }
    // Tells whether data arrived, not whether it was a group, so Finish keeps draining past data
    // of another type.
    return data != nullptr;
}

void CmChannel::Store(const std::vector<ImMediaData*>& packets) {
    for (int failures = 0;; ++failures) {
        try {
            return mTable.Add(packets);
        } catch (const std::runtime_error&) {
            // A steady camera's first failure is final. A quirky camera tries again every 100 ms,
            // and gives up at the failure after 3000 retries, which is 300 seconds of pauses.
            if (mQuirk == nullptr || failures == MostFailures) throw;
        }
        std::this_thread::sleep_for(100ms);
    }
}

// Retention is set before the first camera records. The channels are built in place in deques,
// because each writer's function holds its channel's address, and a deque does not move its
// elements when it grows at the end.
CmSite::CmSite(const SmSetup& setup, SmMotionScope scope, const std::vector<int>& quirkyCameras) : mDatabase(setup) {
    mDatabase.StartRetention();
    for (int camera = 0; camera < setup.cameras; ++camera) mChannels.emplace_back(setup, camera, mDatabase, scope);
    for (const int camera : quirkyCameras) mQuirkyChannels.emplace_back(setup, camera, mDatabase, scope);
}

void CmSite::ThrowIfFailed() {
    for (std::deque<CmChannel>* const channels : {&mChannels, &mQuirkyChannels})
        for (CmChannel& channel : *channels) channel.ThrowIfFailed();
}

// The channels finish in parallel. If one get throws, the remaining futures still wait for their
// tasks when they are destroyed, because they come from std::async, so no channel is still
// finishing when this method is left.
void CmSite::Finish() {
    std::vector<std::future<void>> results;
    for (std::deque<CmChannel>* const channels : {&mChannels, &mQuirkyChannels})
        for (CmChannel& channel : *channels)
            results.push_back(std::async(std::launch::async, &CmChannel::Finish, &channel));
    for (std::future<void>& result : results) result.get();
}

std::uint64_t CmSite::CountStoredPictures() const {
    std::uint64_t count = 0;
    for (const CmChannel& channel : mChannels) count += channel.GetLedger().GetCount();
    return count;
}

bool CmSite::HaveAllStored(std::int64_t time) const {
    const auto hasStored = [&](const CmChannel& channel) {
        const std::size_t count = channel.GetLedger().GetCount();
        // An empty ledger counts as not stored, so a time of 0 merely asks whether every camera
        // has stored something.
        return count != 0 && channel.GetLedger().Read(count - 1, 1).front() >= time;
    };
    return std::all_of(mChannels.begin(), mChannels.end(), hasStored) &&
           std::all_of(mQuirkyChannels.begin(), mQuirkyChannels.end(), hasStored);
}

bool CmSite::HasRetentionDeleted() const {
    const CmLedger& ledger = mChannels.front().GetLedger();
    if (ledger.GetCount() == 0) return false;
    const CmToolkit<ImPlaybackSourceToolkit> source(mDatabase.DescribeRecording(0));
    source->ConnectSimple(Timeout);
    // The mode also accepts an earlier picture, so finding nothing means that the beginning of the
    // recording is gone. Each call connects a source of its own.
    return source->MoveTo(ledger.Read(0, 1).front(), MoveToMode::TimeOrBefore) == StatusNone;
}

// Keeps a picture count and the latest picture time for each source. The mutex lets the renderer
// report while the trial asks, and GetTile returns a copy so that no caller touches the map
// without it. A source that has shown nothing reads as zeros.
class CmWall::CmHandler : public ImRendererToolkit::ImRenderingHandler {
public:
    struct SmTile {
        std::uint64_t pictures = 0;
        std::int64_t time = 0;
    };

    void OnRendering(const ImRendererToolkit::RenderingInformationMap& sources) override {
        const std::lock_guard lock(mMutex);
        for (const auto& [id, information] : sources) {
            const auto& picture =
                dynamic_cast<const ImRendererToolkit::ImD3D9SurfaceRenderingInformation&>(*information);
            std::int64_t left, top, right, bottom;
            picture.GetVisibleRectangle(left, top, right, bottom);
            const bool isBlank = picture.GetD3D9Surface() == nullptr || right - left == 1;
            if (!isBlank) mTiles[id] = {mTiles[id].pictures + 1, picture.GetImageTime()};
        }
    }

    SmTile GetTile(int id) {
        const std::lock_guard lock(mMutex);
        return mTiles[id];
    }

private:
    std::mutex mMutex;
    std::map<int, SmTile> mTiles;
};

CmWall::CmWall(const CmSite& site, const std::vector<std::string>& otherSources)
    : mRenderer(Describe("renderer", "vr", "")) {
    mRenderer->Start();
    mRenderer->SetRenderingHandler(mHandler = new CmHandler);
    const auto parameters = std::make_shared<ImRendererToolkit::SmImageRenderingParameters>();
    parameters->windowWidth = 480;
    parameters->windowHeight = 270;
    parameters->latency = 100;
    ImRendererToolkit::SourceList sources;
    for (const CmChannel& channel : site.GetChannels())
        if (sources.size() < Tiles) sources.emplace_back(channel.DescribeLiveSource(), parameters);
    const std::size_t counted = sources.size();
    for (const CmChannel& channel : site.GetQuirkyChannels())
        sources.emplace_back(channel.DescribeLiveSource(), parameters);
    for (const std::string& source : otherSources) sources.emplace_back(source, parameters);
    mIds = mRenderer->AddSources(sources);
    mRenderer->ConnectSources({mIds.begin(), mIds.end()});
    for (const int id : mIds) mRenderer->DoLive(id, ImRendererToolkit::UnlimitedFrameRate);
    // All sources are played, but only the leading ids are kept for counting, so this must follow
    // the calls that need every id. With 64 steady cameras, 2 quirky ones and 1 other source, 19
    // are shown and 16 counted. It relies on the ids having the order of the sources.
    mIds.resize(counted);
}

std::uint64_t CmWall::CountPicturesOfSlowestTile() const {
    std::uint64_t fewest = std::numeric_limits<std::uint64_t>::max();
    for (const int id : mIds) fewest = std::min(fewest, mHandler->GetTile(id).pictures);
    return fewest;
}

bool CmWall::HaveAllShown(std::int64_t time) const {
    return std::all_of(mIds.begin(), mIds.end(), [&](int id) { return mHandler->GetTile(id).time >= time; });
}

}  // namespace NmLoad
