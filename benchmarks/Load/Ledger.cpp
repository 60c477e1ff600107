/*
 * Stores the times as raw 8-byte entries back to back in one file per camera, so an index times
 * EntrySize is an offset and the file size gives the count.
 */
#include "Ledger.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <stdexcept>

namespace NmLoad {

using NmTesting::Checked;

constexpr std::size_t EntrySize = sizeof(Times::value_type);

CmLedger::CmLedger(const SmSetup& setup, int camera) {
    const std::filesystem::path file = setup.folder / "ledgers" / std::to_string(camera);
    create_directories(file.parent_path());
    // O_APPEND puts each write at the current end, and pread takes its own offset, so reading does
    // not disturb appending.
    mFile = NmTesting::CmDescriptor(Checked(open(file.c_str(), O_RDWR | O_CREAT | O_APPEND | O_CLOEXEC, 0600)));
}

void CmLedger::Append(const Times& times) {
    const std::size_t size = times.size() * EntrySize;
    if (size != 0 && write(mFile.Get(), times.data(), size) != static_cast<ssize_t>(size))
        throw std::runtime_error("Cannot write a ledger");
}

std::size_t CmLedger::GetCount() const {
    struct stat status;
    Checked(fstat(mFile.Get(), &status));
    return static_cast<std::size_t>(status.st_size) / EntrySize;
}

Times CmLedger::Read(std::size_t first, std::size_t count) const {
    Times times(count);
    const std::size_t size = count * EntrySize;
    if (size != 0 &&
        pread(mFile.Get(), times.data(), size, static_cast<off_t>(first * EntrySize)) != static_cast<ssize_t>(size))
        throw std::runtime_error("Cannot read a ledger");
    return times;
}

std::size_t CmLedger::CountFrom(std::int64_t time) const {
    // The binary search relies on ascending entries: with 10, 20 and 30, counting from 20 gives 2.
    const Times times = Read(0, GetCount());
    return static_cast<std::size_t>(times.end() - std::lower_bound(times.begin(), times.end(), time));
}

}  // namespace NmLoad
