// Exports a recording as a Matroska film: film BANK TABLE FILM.mkv
//
// The bank may belong to a recorder that is running.
#include <filesystem>
#include <iostream>

#include "Host.h"

using namespace NmExamples;
using namespace NmToolkit;

// Opens the table as a playback source just to learn where its first record begins and its last
// one ends. The same description then goes to Export as the track, with that span, so the film
// covers the whole recording. A toolkit error or a standard exception ends in a message and exit
// code 1.
int main(int argc, char** argv) try {
    if (argc != 4) throw std::invalid_argument("Usage: film BANK TABLE FILM.mkv");
    const std::string bank = std::filesystem::absolute(argv[1]), film = std::filesystem::absolute(argv[3]);
    const std::string recording =
        Describe("source", "qvks",
                 "<table><name>" + Escape(argv[2]) + "</name><bank><path>" + Escape(bank) + "</path></bank></table>");
    const CmToolkit<ImPlaybackSourceToolkit> source(recording);
    source->ConnectSimple(Timeout);
    if (source->MoveFirst() != StatusSuccess) throw std::runtime_error("There is no recording. " + Advice);
    const std::int64_t begin = GetData(source)->GetBeginTimeStamp();
    source->MoveLast();
    const std::int64_t end = GetData(source)->GetEndTimeStamp();
    Export("mkv", "<file>" + Escape(film) + "</file>" + DescribeSpan(begin, end) + "<track>" + recording + "</track>");
    // Time stamps are in milliseconds, and the division drops the rest: a span of 90,500 prints as
    // 90 seconds.
    std::cout << argv[3] << " has " << (end - begin) / 1000 << " seconds.\n";
    return 0;
} catch (const ImToolkitError& error) {
    std::cerr << error.GetDescription() << '\n';
    return 1;
} catch (const std::exception& error) {
    std::cerr << error.what() << '\n';
    return 1;
}
