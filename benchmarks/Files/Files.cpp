// Compares file streams, copies, listings and the text log with system calls and the standard library. All files are in
// the temporary directory, so set TMPDIR to measure another file system.
#include <fcntl.h>
#include <unistd.h>

#include <ctime>
#include <filesystem>
#include <fstream>
#include <list>
#include <string>
#include <vector>

#include "Primitives/File/Directory.h"
#include "Primitives/File/File.h"
#include "Primitives/Log/Log.h"
#include "Testing/TemporaryFolder.h"
#include "benchmarks/Compare.h"

using namespace NmFile;
using NmMeasure::Compare;
using NmMeasure::Keep;
namespace fs = std::filesystem;

namespace {

constexpr std::size_t Block = 64 << 10, Blocks = 256;

void MeasureStreams(const std::string& folder) {
    std::vector<char> block(Block, 'x');
    // Both sides use the same file, so that neither has an advantage from the page cache.
    const CmFile file(folder, "stream");
    const auto ours = file.OpenFileStream(SmOpenMode::CreateNew, {1, SmAccess::ReadWrite});
    const int peer = ::open(file.GetPath().c_str(), O_RDWR);
    Compare(
        "system stream, write of 64 KiB", Blocks,
        [&] {
            ours->Seek(0, SmSeekOrigin::Begin);
            for (std::size_t i = 0; i < Blocks; ++i) ours->Write(block.data(), Block);
        },
        "write",
        [&] {
            ::lseek(peer, 0, SEEK_SET);
            for (std::size_t i = 0; i < Blocks; ++i) Keep(::write(peer, block.data(), Block));
        });
    Compare(
        "system stream, read of 64 KiB", Blocks,
        [&] {
            ours->Seek(0, SmSeekOrigin::Begin);
            for (std::size_t i = 0; i < Blocks; ++i) Keep(ours->Read(block.data(), Block));
        },
        "read",
        [&] {
            ::lseek(peer, 0, SEEK_SET);
            for (std::size_t i = 0; i < Blocks; ++i) Keep(::read(peer, block.data(), Block));
        });
    ::close(peer);
}

void MeasureCopies(const std::string& folder) {
    const CmFile source(folder, "source"), ours(folder, "copy-ours");
    const fs::path peer = folder + "/copy-peer";
    {
        std::ofstream file(source.GetPath(), std::ios_base::binary);
        const std::vector<char> megabyte(1 << 20, 'x');
        for (int i = 0; i < 256; ++i) file.write(megabyte.data(), 1 << 20);
    }
    Compare(
        "copy of a file of 256 MiB", 1, [&] { source.Copy(ours, true); }, "std::filesystem::copy_file",
        [&] { fs::copy_file(source.GetPath(), peer, fs::copy_options::overwrite_existing); });
    for (const std::string& path : {source.GetPath(), ours.GetPath(), peer.string()}) fs::remove(path);
}

void MeasureDirectories(const std::string& folder) {
    constexpr int files = 2000;
    int copies = 0;
    const CmDirectory many(folder, "many");
    for (int i = 0; i < files; ++i) {
        const fs::path part = many.GetPath() + "/" + std::to_string(i / 200);
        fs::create_directories(part);
        std::ofstream(part / (std::to_string(i) + ".dat")) << std::string(2000, 'x');
    }
    Compare(
        "copy of a tree, a file", files,
        [&] { many.CopyTo(CmDirectory(folder, "tree" + std::to_string(++copies)), [](bool) { return true; }); },
        "std::filesystem::copy",
        [&] { fs::copy(many.GetPath(), folder + "/tree" + std::to_string(++copies), fs::copy_options::recursive); });

    const CmDirectory flat(folder, "flat");
    fs::create_directory(flat.GetPath());
    for (int i = 0; i < files; ++i) std::ofstream(flat.GetPath() + "/" + std::to_string(i) + ".dat") << i;
    Compare(
        "listing with sizes and times, a file", files,
        [&] {
            std::list<SmFileInfo> infos;
            std::list<CmDirectory> folders;
            flat.List(infos, folders);
            Keep(infos.size());
        },
        "directory_iterator, size and time",
        [&] {
            struct SmInfo {
                fs::path path;
                std::uintmax_t size;
                fs::file_time_type time;
            };
            std::list<SmInfo> infos;
            for (const fs::directory_entry& each : fs::directory_iterator(flat.GetPath()))
                infos.push_back({each.path(), each.file_size(), each.last_write_time()});
            Keep(infos.size());
        });
}

void MeasureLog(const std::string& folder) {
    constexpr int times = 1000;
    NmLog::CmLog log;
    log.Open(CmDirectory(folder, "log"), "measure", 30, 1 << 30);
    const std::string level = "INFO", message = "Table 'Gate 7' was opened with 12 blocks";
    std::ofstream peer(folder + "/peer.log", std::ios_base::app);
    Compare(
        "log entry", times,
        [&] {
            for (int i = 0; i < times; ++i) log.AddLogEntry(level, message);
        },
        "std::ofstream, strftime and std::endl",
        [&] {
            for (int i = 0; i < times; ++i) {
                const std::time_t now = std::time(nullptr);
                std::tm local;
                ::localtime_r(&now, &local);
                char text[64];
                std::strftime(text, sizeof text, "%Y-%m-%d %H:%M:%S%z", &local);
                peer << text << " [" << 4712 << "] " << level << " - " << message << std::endl;
            }
        });
}

}  // namespace

int main() {
    const NmTesting::CmTemporaryFolder folder;
    MeasureStreams(folder.GetPath());
    MeasureDirectories(folder.GetPath());
    MeasureLog(folder.GetPath());
    MeasureCopies(folder.GetPath());
}
