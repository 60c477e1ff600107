// The settings of a trial, which its child processes share, and the sizes that follow from them.
#pragma once

#include <algorithm>
#include <cstdint>
#include <filesystem>
#include <string>
#include <vector>

namespace NmLoad {

inline constexpr int PicturesPerSecond = 25, PicturesInGroup = 25;
inline constexpr std::int64_t PictureInterval = 1000 / PicturesPerSecond;  // Milliseconds.

struct SmSetup {
    // The banks' limits, in archives for each camera.
    static constexpr int LiveArchives = 1, StoredArchives = 6;

    int GetRecordedMebibytes() const { return std::max(1, seconds * kilobits / 8 / 1024); }  // By one camera.
    // Retention deletes a picture only when some camera has stored more than so many since. This is half of the archive
    // bank, because archives are deleted whole and a postponed split lets them outgrow their size.
    std::size_t GetProtectedPictures() const {
        return std::size_t{StoredArchives / 2} * archiveMebibytes * 1024 * 8 * PicturesPerSecond / kilobits;
    }

    // What the quirky cameras record is below this folder, which SetDiskFault affects.
    std::filesystem::path GetFaultyDisk() const { return folder / "faulty"; }

    std::vector<std::string> GetChildCommand(const std::string& role) const {
        using std::to_string;
        return {"/proc/self/exe", role,
                "--folder",       folder,
                "--cameras",      to_string(cameras),
                "--seconds",      to_string(seconds),
                "--kilobits",     to_string(kilobits),
                "--port",         to_string(cameraPort)};
    }

    std::filesystem::path folder;
    int cameras = 64;
    int others = 0;  // Further ones that are recorded into the same banks.
    int seconds = 600;
    int kilobits = 1000;       // Each camera's bit rate.
    int archiveMebibytes = 1;  // The size at which a live table is split.
    int cameraPort = 0;
};

}  // namespace NmLoad
