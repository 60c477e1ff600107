// Everything that reads the recordings. Each picture that is read is compared with the footage, byte for byte.
//
// Failures: std::runtime_error for a picture that is missing, repeated or different, and the toolkits' own errors.
#pragma once

#include <atomic>
#include <cstdint>
#include <random>

#include "Cameras.h"
#include "Site.h"
#include "Worker.h"

namespace NmLoad {

// Two threads that keep seeking in and exporting the recordings while those are written, split, archived and deleted.
class CmReaders {
public:
    CmReaders(const SmSetup& setup, const CmFootage& footage, const CmSite& site);

    void ThrowIfFailed();
    void Stop();

    std::uint64_t CountSeeks() const { return mSeeks; }
    std::uint64_t CountExports() const { return mExports; }

private:
    // Calls the function with up to `count` consecutive times of the camera's recording, chosen at random.
    template <class Read>
    void ReadSomewhere(int camera, std::size_t count, std::mt19937& random, Read read) const;
    void SeekInOneCamera(std::mt19937& random);
    void ExportOneCamera(std::mt19937& random);

    const SmSetup& mSetup;
    const CmFootage& mFootage;
    const CmSite& mSite;
    std::atomic<std::uint64_t> mSeeks = 0, mExports = 0;
    CmWorker mSeeker, mExporter;
};

struct SmReadBack {
    std::uint64_t stored = 0;          // Acknowledged by the database.
    std::uint64_t read = 0;            // Those that were read back. Retention has deleted the others.
    std::uint64_t unacknowledged = 0;  // Read back too, although the process was killed before it noted them.
};

enum class SmEnding { Orderly, Killed };

// Starts the database again, without retention, and holds every recording against its ledger.
SmReadBack ReadBack(const SmSetup& setup, const CmFootage& footage, SmEnding ending);

}  // namespace NmLoad
