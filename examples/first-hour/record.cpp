// Records a live source: record SOURCE.xml BANK TABLE SECONDS
//
// It runs a database in this process. The bank is the folder with the recordings, and the table is one camera in it.
#include <filesystem>
#include <fstream>
#include <iostream>
#include <iterator>

#include "DatabaseRecorder.h"
#include "Host.h"

using namespace NmExamples;
using namespace NmToolkit;

namespace {

// --- Limits ---
// Retention deletes archives, and without <table_split> nothing ever becomes one: the recording stops when the disk is
// full. The other limit keeps the server from deleting at the last 5 GB of a small disk, instead of the last one.
std::string DescribeServer(const std::string& bank, std::uint16_t port) {
    return Describe("source", "qvks",
                    "<database_server><banks><bank><path>" + Escape(bank) +
                        "</path></bank></banks><table_split><max_minutes>60</max_minutes></table_split>"
                        "<disk_usage_monitor><force_archive_limit_in_mb>0</force_archive_limit_in_mb>"
                        "</disk_usage_monitor><socket_communication><port_number>" +
                        std::to_string(port) + "</port_number></socket_communication></database_server>");
}

void SetLimits(CmDatabaseConnection& connection, const std::string& bank) {
    connection.SetNoStickers();  // Until then, nothing is deleted.
    connection.ApplyConfiguration("<database><bank><path>" + Escape(bank) +
                                  "</path><max_size_in_mb>100000</max_size_in_mb><max_minutes>10080</max_minutes>"
                                  "</bank></database>");
}

void PrintProblems(CmDatabaseConnection& connection) {
    while (const auto event = connection.ReadEvent(/*timeout=*/0))
        if (event->severity != 0) std::cerr << event->message << '\n';
}

void Record(const std::string& source, CmTableRecorder& table, std::int64_t milliseconds) {
    CmGroupCollector groups("recording", source, /*length=*/100);
    std::int64_t begin = 0, end = 0;
    std::size_t pictures = 0;
    while (end - begin < milliseconds) {
        const DataPtr data = groups.Read(Timeout);
        if (!data) throw std::runtime_error("The source delivers nothing. " + Advice);
        const auto* group = dynamic_cast<const ImMediaDataVector*>(data.get());
        if (group == nullptr) continue;  // An event, for example.
        try {
            table.Add(group->GetMediaDataVector());
            pictures += group->GetMediaDataVector().size();
        } catch (const std::runtime_error& error) {
            std::cerr << "A group was not stored: " << error.what() << '\n';  // The next one may be.
        }
        if (begin == 0) begin = group->GetBeginTimeStamp();
        end = group->GetEndTimeStamp();
    }
    table.Close();
    std::cout << "Recorded " << pictures << " pictures.\n";
}

}  // namespace

int main(int argc, char** argv) try {
    if (argc != 5) throw std::invalid_argument("Usage: record SOURCE.xml BANK TABLE SECONDS");
    std::ifstream file(argv[1]);
    if (!file) throw std::runtime_error("Cannot read " + std::string(argv[1]));
    const std::string source(std::istreambuf_iterator<char>(file), {}), bank = std::filesystem::absolute(argv[2]);
    const std::uint16_t port = FindFreePort();
    const CmToolkit<> server(DescribeServer(bank, port));
    CmDatabaseConnection connection(port);
    connection.ListenForEvents();
    SetLimits(connection, bank);
    CmTableRecorder table(connection, bank, argv[3], SmSigning::On);
    Record(source, table, 1000 * std::stoll(argv[4]));
    PrintProblems(connection);
    return 0;
} catch (const ImToolkitError& error) {
    std::cerr << error.GetDescription() << '\n';
    return 1;
} catch (const std::exception& error) {
    std::cerr << error.what() << '\n';
    return 1;
}
