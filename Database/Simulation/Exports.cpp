#include "Database/Simulation/Exports.h"

#include <algorithm>
#include <memory>
#include <stdexcept>

#include "Database/Simulation/Site.h"
#include "Toolkits/Storage/Testing/TestStorage.h"

namespace NmSimulation {
namespace {

using namespace NmToolkit;

// Returns the description of a source that plays the export.
std::string Export(const std::string& source, const CmTimeSlice& span, const std::string& folder,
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
    return text;
}

// Returns the numbers of the exported records. The first export verifies what the recorder has signed, and a copy of it
// verifies its own signatures.
std::vector<int> ExportAndPlay(const SmCamera& camera, const std::string& source, const CmTimeSlice& span) {
    const NmTesting::CmTemporaryFolder folder("/dev/shm");
    const std::string evidence = Export(source, span, folder / "case",
                                        "<signing recorded_signatures='include' exported_signatures='generate'>" +
                                            NmTesting::ReadText(SAMPLE_CERTIFICATE) + "</signing>");
    Export(evidence, span, folder / "copy", "<signing exported_signatures='include'/>");
    std::vector<int> numbers;
    for (const NmTesting::SmClipPacket& packet : NmTesting::CmTestPlayer(evidence).PlayAll())
        numbers.push_back(static_cast<int>(Identify(camera, {packet.bytes.begin(), packet.bytes.end()})));
    return numbers;
}

// Reads the banks as another process does, while the server records.
void ExportSpan(CmSite& site) {
    SmCamera& camera = site.DrawCamera();
    const std::vector<SmExpectedRecord>& records = camera.expected.records;
    const std::size_t last = records.size() - 1;
    const CmTimeStamp begin = records[last - std::min(last, std::size_t(site.Draw(100)))].time.GetBegin();
    const CmTimeSlice span(begin, begin + Hour * (1 + site.Draw(10)));
    site.Note(camera.name + " " + span.GetAsString());

    std::string source =
        "<toolkit type='source'><provider>qvks</provider><config><table><name>" + camera.name + "</name>";
    for (const SmDisk& disk : site.disks.all)
        if (!disk.isAway) source += "<bank><path>" + site.GetPath(disk) + "</path></bank>";
    source += "</table></config></toolkit>";

    std::vector<int> exported;
    const bool isDone = site.Ask([&] {
        try {
            exported = ExportAndPlay(camera, source, span);
        } catch (const NmError::CmError&) {
            // Until they are repaired, tables of two banks can have the same name.
            site.database.RunRepairs();
            exported = ExportAndPlay(camera, source, span);
        }
    });
    if (!isDone) return;
    const std::string brokenPromise =
        camera.expected.CompareExport(exported, span, site.now, site.AreDisksWell() ? SmVisible::All : SmVisible::Some);
    if (!brokenPromise.empty()) throw std::runtime_error("An export of " + camera.name + ": " + brokenPromise);
}

}  // namespace

std::vector<SmEvent> GetExportEvents() { return {{"Somebody exports a span", 3, ExportSpan}}; }

}  // namespace NmSimulation
