#include "Database/Simulation/Exports.h"

#include <algorithm>
#include <atomic>
#include <functional>
#include <memory>
#include <stdexcept>

#include "Database/Record/RecordHeader.h"
#include "Database/Simulation/Site.h"
#include "Database/StorageBank/DefaultBankPassword.h"
#include "Toolkits/Storage/Testing/TestStorage.h"

namespace NmSimulation {
namespace {

using namespace NmToolkit;

// Does something between two reads, as if another thread did it meanwhile.
class CmInterruptedReads final : public NmTesting::CmForwardingFiles {
public:
    CmInterruptedReads(int readsBefore, std::function<void()> event)
        : mReadsBefore(readsBefore), mEvent(std::move(event)) {}
    ssize_t ReadAt(int file, void* buffer, std::size_t count, std::uint64_t offset) override {
        if (mReadsBefore-- == 0) mEvent();
        return mNext.ReadAt(file, buffer, count, offset);
    }

private:
    std::atomic<int> mReadsBefore;
    const std::function<void()> mEvent;
};

struct SmExport {
    std::string source;  // Plays it.
    bool isVerified;     // False if some records came without a signature.
};

SmExport Export(const std::string& source, const CmTimeSlice& span, const std::string& folder,
                const std::string& signing) {
    const auto toolkit = NmTesting::Create<ImExportToolkit>(
        "<toolkit type='export'><provider>qvks</provider><config><span begin='" +
        span.GetBegin().GetAsRFC3339String(true) + "' end='" + span.GetEnd().GetAsRFC3339String(true) +
        "'/><bank_path>" + folder + "</bank_path><table><name>evidence</name></table>" + signing + "<track>" + source +
        "</track></config></toolkit>");
    ImData* result = nullptr;
    std::string text;
    try {
        toolkit->Export(result, &text);
    } catch (const ImToolkitError& error) {
        NM_THROW(NmError::CmError, error.GetDescription());
    }
    const std::unique_ptr<ImData> owner(result);
    if (result->GetProperty(PropertyKeys::RecordsMissing) != nullptr)
        throw std::runtime_error("An export could not read all records");
    return {text, result->GetProperty(PropertyKeys::SignaturesMissing) == nullptr};
}

// --- What anybody can do to an export without its key ---

// Takes the second record out of a column. Returns false if it is the last one, because nobody can tell that.
bool TakeOutRecord(const std::string& column) {
    const std::string file = column + "/block0.blk";
    std::string bytes = NmTesting::ReadText(file);
    const auto findEnd = [&](std::size_t begin) {
        if (begin == bytes.size()) return begin;
        const auto* const header = reinterpret_cast<const std::uint8_t*>(&bytes[begin]);
        return begin + NmDatabase::SmRecordHeader::Load(header).GetTotalSize();
    };
    const std::size_t begin = findEnd(0), end = findEnd(begin);
    const bool isLast = end == bytes.size();
    bytes.erase(begin, end - begin);
    std::filesystem::remove_all(column);
    std::filesystem::create_directory(column);
    NmTesting::WriteText(file, bytes);
    return !isLast;
}

void AddRecord(CmSite& site, const std::string& bank, CmTimeStamp time) {
    site.clock.SetWallTime(site.now + Hour);
    NmTesting::CmTestDatabase forger(NmTesting::SmCatalogue::None);
    forger.Start({});
    forger->Public_AddBank({.path = bank, .alternateId = {}, .password = NmDatabase::BuiltInBankPassword});
    forger->Public_SetStickers({});
    const auto number = static_cast<int>((time - NmTesting::TimeOfRecord(0)).GetSeconds());
    const auto picture = NmTesting::MakeVideoPacket(NmMediaProcessing::SmVideoCodec::H264, std::vector<std::uint8_t>(9),
                                                    time.GetAsMilliseconds(), time.GetAsMilliseconds())
                             .bytes;
    NmTesting::CmTestRecorder(*forger, "forgery", bank).Write(number, {picture.begin(), picture.end()});
    forger->Public_MakeTableArchiveOfOtherTable("forgery", "evidence");
}

// Returns false if there was nothing to forge.
bool Forge(CmSite& site, const std::string& bank, CmTimeStamp time) {
    if (site.Draw(2) == 0) return AddRecord(site, bank, time), true;
    TakeOutRecord(bank + "/evidence/" + NmDatabase::ExportedSignatureColumnName);
    return TakeOutRecord(bank + "/evidence/" + NmDatabase::MediaColumnName);
}

// --- Events ---

// Returns the numbers of the exported records. The first export verifies what the recorder has signed, and a copy of it
// verifies its own signatures. A forged one must not pass.
std::vector<int> ExportAndPlay(CmSite& site, const SmCamera& camera, const std::string& source,
                               const CmTimeSlice& span) {
    const NmTesting::CmTemporaryFolder folder("/dev/shm");
    const std::string evidence = Export(source, span, folder / "case",
                                        "<signing recorded_signatures='include' exported_signatures='generate'>" +
                                            NmTesting::ReadText(SAMPLE_CERTIFICATE) + "</signing>")
                                     .source;
    // A part of the export can leave out signatures between its recordings.
    const CmTimeSlice whole(CmTimeStamp(), site.now + MaxAge);
    const auto verify = [&](const std::string& copy) {
        return Export(evidence, whole, folder / copy, "<signing exported_signatures='include'/>").isVerified;
    };
    std::vector<int> numbers;
    for (const NmTesting::SmClipPacket& packet : NmTesting::CmTestPlayer(evidence).PlayAll())
        numbers.push_back(static_cast<int>(Identify(camera, {packet.bytes.begin(), packet.bytes.end()})));
    if (!verify("copy")) throw std::runtime_error("An export lacks signatures");
    if (numbers.empty()) return numbers;
    const CmTimeStamp begin = camera.expected.records[static_cast<std::size_t>(numbers.front())].time.GetBegin();
    bool passes = false;
    if (Forge(site, folder / "case", begin)) (void)NmError::Attempt([&] { passes = verify("forged"); });
    if (passes) throw std::runtime_error("A forged export passes for a genuine one");
    return numbers;
}

// The begin of a <table> element says what it plays. It reads the banks as another process does, while the server
// records.
std::string DescribeSource(const CmSite& site, const std::string& table) {
    std::string source = "<toolkit type='source'><provider>qvks</provider><config>" + table;
    for (const SmDisk& disk : site.disks.all)
        if (!disk.isAway) source += "<bank><path>" + site.GetPath(disk) + "</path></bank>";
    return source + "</table></config></toolkit>";
}

void ExportSpan(CmSite& site) {
    SmCamera& camera = site.DrawCamera();
    const std::vector<SmExpectedRecord>& records = camera.expected.records;
    const std::size_t last = records.size() - 1;
    const CmTimeStamp begin = records[last - std::min(last, std::size_t(site.Draw(100)))].time.GetBegin();
    const CmTimeSlice span(begin, begin + Hour * (1 + site.Draw(10)));
    site.Note(camera.name + " " + span.GetAsString());

    const std::string source = DescribeSource(site, "<table><name>" + camera.name + "</name>");
    std::vector<int> exported;
    const bool isArchived = site.Draw(2) == 0;
    const auto goOn = [&] {
        (void)NmError::Attempt([&] {
            if (!isArchived) return (void)site.database.Split(camera.name);
            site.database->CheckDiskUsage();
            site.database.RunTasks();
        });
    };
    const bool isDone = site.Ask([&] {
        try {
            const CmInterruptedReads server(site.Draw(1000), goOn);
            exported = ExportAndPlay(site, camera, source, span);
        } catch (const NmError::CmError&) {
            // Until they are repaired, tables of two banks can have the same name. Until its recorder comes back, a
            // table that was created during a kill can lack columns.
            site.database.RunRepairs();
            if (!camera.recorder && !site.disks.all[camera.disk].isAway) OpenRecorder(site, camera);
            exported = ExportAndPlay(site, camera, source, span);
        }
    });
    if (!isDone) return;
    const std::string brokenPromise =
        camera.expected.CompareExport(exported, span, site.now, site.AreDisksWell() ? SmVisible::All : SmVisible::Some);
    if (!brokenPromise.empty()) throw std::runtime_error("An export of " + camera.name + ": " + brokenPromise);
}

// Returns what a source delivers on its way forward, which must be the same backward.
template <class Item, class Describe>
std::vector<Item> PlayBothWays(const std::string& source, const Describe& describe) {
    std::vector<Item> items, backward;
    try {
        NmTesting::CmTestPlayer player(source);
        for (auto status = player->MoveFirst(); status == StatusSuccess; status = player->MoveNext())
            items.push_back(describe(*player.Get()));
        for (auto status = player->MoveLast(); status == StatusSuccess; status = player->MovePrevious())
            backward.push_back(describe(*player.Get()));
    } catch (const ImToolkitError& error) {
        NM_THROW(NmError::CmError, error.GetDescription());
    }
    std::reverse(backward.begin(), backward.end());
    if (items != backward) throw std::runtime_error("Another process plays other records backward");
    return items;
}

std::vector<CmTimeSlice> PlayRecordedPeriods(const CmSite& site, const SmCamera& camera) {
    return PlayBothWays<CmTimeSlice>(
        DescribeSource(site, "<table column='Recording_Sequence'><name>" + camera.name + "</name>"),
        [](const ImData& item) {
            const auto& period = dynamic_cast<const ImSequenceInfoData&>(item);
            return CmTimeSlice(CmTimeStamp(period.GetSequenceBeginTimeStamp()),
                               CmTimeStamp(period.GetSequenceEndTimeStamp()));
        });
}

// What the other camera plays may hide what was recorded at the same time.
void CompareFilledGaps(const CmSite& site, const SmCamera& camera, const SmCamera& other,
                       const std::vector<std::string>& played) {
    std::vector<CmTimeSlice> others = PlayRecordedPeriods(site, other);
    for (const std::string& picture : played)
        if (picture.find(other.label) != std::string::npos)
            others.push_back(other.expected.records[Identify(other, picture)].time);
    std::vector<int> counts(camera.expected.records.size());
    for (const std::string& picture : played)
        if (picture.find(camera.label) != std::string::npos) ++counts[Identify(camera, picture)];
    for (std::size_t i = 0; i < counts.size(); ++i) {
        const SmExpectedRecord& record = camera.expected.records[i];
        const bool isHidden = std::any_of(others.begin(), others.end(),
                                          [&](const CmTimeSlice& period) { return period.Overlaps(record.time); });
        const bool isMissing = counts[i] == 0 && !isHidden && camera.expected.MustExist(record, site.now);
        if (isMissing || (counts[i] > 1 && !record.isCopied))
            throw std::runtime_error(camera.name + (isMissing ? " lacks record " : " repeats record ") +
                                     std::to_string(i) + " beside another camera");
    }
}

// Another process also plays what waits for an event on the disk. If the camera's clock was set back, it lies before
// what the same table has recorded, and confuses the order.
bool WaitsInThePast(const SmCamera& camera) {
    const std::vector<SmExpectedRecord>& records = camera.expected.records;
    const SmExpectedRecord& last = records.back();
    return last.fate == SmFate::Waiting &&
           std::any_of(records.begin(), records.end(),
                       [&](const SmExpectedRecord& each) { return last.time.GetBegin() < each.time.GetBegin(); });
}

// Each camera fills the gaps of the other one.
void PlayTwoAsOne(CmSite& site) {
    const SmCamera &first = site.DrawCamera(), &second = site.DrawCamera();
    // A picture that was sent again can be missing forward after it was thinned.
    if (&first == &second || first.expected.isThinned || !site.AreDisksWell()) return;
    if (WaitsInThePast(first) || WaitsInThePast(second)) return;
    site.Note(first.name + " and " + second.name);
    site.Ask([&] {
        site.database.RunRepairs();
        const std::string both = "<table><name>" + first.name + "</name><name>" + second.name + "</name>";
        const auto played = PlayBothWays<std::string>(DescribeSource(site, both), [](const ImData& item) {
            const ImMediaData& picture = *NmTesting::ElementsOf(item).front();
            return std::string(picture.GetDataPointer(), picture.GetDataPointer() + picture.GetDataSize());
        });
        CompareFilledGaps(site, first, second, played);
        CompareFilledGaps(site, second, first, played);
    });
}

}  // namespace

std::vector<SmEvent> GetExportEvents() {
    return {
        {"Somebody exports a span", 3, ExportSpan},
        {"Somebody plays two cameras as one", 3, PlayTwoAsOne},
    };
}

}  // namespace NmSimulation
