// Both ends of a signed, encrypted export. The password is the first line of the standard input.
//
//     sealed-folder seal PICTURES COUNT DATABASE CASE CERTIFICATE
//         records an image folder's live stream, and exports it to CASE, signed with the certificate in that file
//     sealed-folder open CASE OUTPUT
//         verifies CASE, and writes its pictures into the folder OUTPUT
#include <filesystem>
#include <fstream>
#include <iostream>
#include <sstream>

#include "DatabaseRecorder.h"
#include "Host.h"

namespace {

using namespace NmExamples;
using namespace NmToolkit;
using std::filesystem::path;

// Seal runs a database in this process, records pictures into its table with signing on, and
// exports that table as an encrypted bank. Open reads such a bank with the password, exports it
// once more into a scratch folder, and takes the pictures from that copy alone. Both go through
// ExportGate, which requires signatures, so a failure there ends either command before it reports
// success. main only tells the two commands apart, reads the password and turns exceptions into
// exit code 1.
constexpr std::int64_t Year2100 = 4'102'444'800'000;

// Exports the whole source, and returns the description of the copy. This throws if one of its signatures is missing or
// does not verify.
std::string ExportGate(const std::string& source, const path& folder, const std::string& password,
                       const std::string& signatures, const std::string& certificate = {}) {
    // The span from 0 to Year2100, in milliseconds, takes in the whole source. Seal passes
    // "generate" with the text of a certificate, and Open passes "include" with none. The
    // certificate and the source are inserted as markup without escaping, so both must be
    // well-formed fragments.
    return Export("qvks",
                  DescribeSpan(0, Year2100) + "<bank_path>" + Escape(folder) +
                      "</bank_path><table><name>gate</name></table><encryption><password>" + Escape(password) +
                      "</password></encryption><signing recorded_signatures='include' exported_signatures='" +
                      signatures + "'>" + certificate + "</signing><track>" + source + "</track>",
                  SmSignatures::Required);
}

// Adds the given number of pictures; records of other kinds are skipped without being counted.
// With a count of zero or less it adds none, but still closes the table.
void Record(const path& pictures, int count, CmTableRecorder& table) {
    const CmToolkit<ImLiveSourceToolkit> camera(Describe(
        "source", "imagefolder",
        "<folder>" + Escape(pictures) +
            "</folder><frames_per_second>25</frames_per_second><frames_to_read_ahead>3</frames_to_read_ahead>"));
    camera->ConnectSimple(Timeout);
    camera->StartLiveStream({});
    while (count > 0) {
        const DataPtr data = GetLiveData(camera, Timeout);
        if (!data) throw std::runtime_error("The camera delivers nothing");
        auto* const picture = dynamic_cast<ImMediaData*>(data.get());
        if (picture == nullptr) continue;
        table.Add({picture});
        --count;
    }
    table.Close();
}

// The server comes first, then the connection to its port, then the table, and they are destroyed
// in reverse. The export needs the server to be still registered, as it reads the table through
// that registration.
void Seal(const path& pictures, int count, const path& bank, const path& folder, const path& certificate,
          const std::string& password) {
    const std::uint16_t port = FindFreePort();
    const CmRegistration database(
        "db", Describe("source", "qvks",
                       "<database_server><banks><bank><path>" + Escape(bank) +
                           "</path></bank></banks><socket_communication><port_number>" + std::to_string(port) +
                           "</port_number></socket_communication></database_server>"));
    CmDatabaseConnection connection(port);
    CmTableRecorder table(connection, bank, "gate", SmSigning::On);
    Record(pictures, count, table);
    std::ostringstream text;
    // Inserting a stream buffer that yields no characters sets the fail bit, so an empty
    // certificate file is refused just like a missing one.
    if (!(text << std::ifstream(certificate).rdbuf())) throw std::runtime_error("Cannot read " + certificate.string());
    ExportGate(DescribeTable(database, "gate"), folder, password, "generate", text.str());
}

// Writes no picture before the whole case has been copied: ExportGate throws if a signature is
// missing or wrong, and Play only starts after it has returned.
void Open(const path& folder, const path& output, const std::string& password) {
    const std::string description = Describe("source", "qvks",
                                             "<table><name>gate</name><bank><path>" + Escape(folder) +
                                                 "</path><authorization method='anonymous'><password>" +
                                                 Escape(password) + "</password></authorization></bank></table>");
    std::filesystem::remove_all(output / "scratch");  // It stays if a verification fails.
    const std::string verified = ExportGate(description, output / "scratch", password, "include");

    int count = 0;
    Play(verified, [&](const ImData& record) {
        // A record can hold several pictures, and the numbers run on across records: records with
        // three and two pictures give 1.jpg to 5.jpg. A record of another type makes the cast
        // throw, which ends the command.
        for (const ImMediaData* picture : dynamic_cast<const ImMediaDataVector&>(record).GetMediaDataVector()) {
            std::ofstream file(output / (std::to_string(++count) + ".jpg"), std::ios_base::binary);
            file.write(reinterpret_cast<const char*>(picture->GetMediaBodyPointer()),
                       static_cast<std::streamsize>(picture->GetMediaBodySize()));
            // Flushing here reports a failed open, a failed write or a full disk. The destructor
            // of the stream would close the file without a word.
            if (!file.flush()) throw std::runtime_error("Cannot write into " + output.string());
        }
    });
    std::filesystem::remove_all(output / "scratch");
}

}  // namespace

int main(int argc, char** argv) try {
    // argc is compared first, so argv[1] is not read when there are no arguments.
    const bool seals = argc == 7 && std::string(argv[1]) == "seal", opens = argc == 4 && std::string(argv[1]) == "open";
    if (!seals && !opens)
        throw std::invalid_argument(
            "Usage: sealed-folder seal PICTURES COUNT DATABASE CASE CERTIFICATE | open CASE OUTPUT");
    std::string password;
    std::getline(std::cin, password);
    using std::filesystem::absolute;
    if (seals) Seal(argv[2], std::stoi(argv[3]), absolute(argv[4]), absolute(argv[5]), argv[6], password);
    if (opens) Open(absolute(argv[2]), absolute(argv[3]), password);
    return 0;
} catch (const ImToolkitError& error) {
    std::cerr << error.GetDescription() << '\n';
    return 1;
} catch (const std::exception& error) {
    std::cerr << error.what() << '\n';
    return 1;
}
