/*
 * Opens the file that an export writes, and keeps a set of paths, shared by the whole process, so
 * that no two objects write the same file. The constructor first makes the directory, then claims
 * the path, and only then opens the stream, because opening empties whatever is there. The claim
 * lasts as long as the object, so closing the stream does not give the path free.
 */
#include "Toolkits/Export/MatroskaExport/OutputFile.h"

#include <filesystem>
#include <set>

#include "Primitives/File/Directory.h"
#include "Primitives/File/FileHelpersOS.h"
#include "Primitives/Lock/CriticalSection.h"
#include "Primitives/Thread/Thread.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"

namespace NmToolkit {
namespace {

constexpr int OpenRetries = 5;
constexpr std::uint32_t RetryMilliseconds = 200;

struct SmClaimedPaths {
    NmThread::CmCriticalSection section{"FilmsBeingWritten"};
    std::set<std::string> paths NM_GUARDED_BY(section);
};

// Never destroyed, so a claim that is released while the process shuts down still finds the set
// and its lock.
SmClaimedPaths& GetClaimed() {
    static auto& claimed = *new SmClaimedPaths;
    return claimed;
}

}  // namespace

// A lock of the system would not do: on some network shares it also stops the stream that writes the file.
CmOutputFile::CmClaim::CmClaim(const std::string& path) {
    std::error_code unknown;
    const std::filesystem::path target = std::filesystem::absolute(NmFile::SystemPath(path), unknown);
    if (std::filesystem::is_other(target, unknown)) return;
    mPath = std::filesystem::weakly_canonical(target, unknown);
    if (unknown) mPath = target.lexically_normal();
    SmClaimedPaths& claimed = GetClaimed();
    const NmThread::CmScopedCriticalSectionLock lock(claimed.section);
    // A throw here leaves the claim unconstructed. Its destructor does not run, so the entry of
    // the other export stays in the set.
    if (!claimed.paths.insert(mPath).second)
        throw CmFileError<ImFileError::OpenFile>(path, "Another export is writing this file.");
}

CmOutputFile::CmClaim::~CmClaim() {
    SmClaimedPaths& claimed = GetClaimed();
    const NmThread::CmScopedCriticalSectionLock lock(claimed.section);
    claimed.paths.erase(mPath);
}

CmOutputFile::CmOutputFile(const std::string& path) : mFile(path) {
    const std::string directory = mFile.GetDirectoryPath();
    try {
        if (!directory.empty()) NmFile::CmFileHelpersOS::EnsureFolder(directory);
    } catch (const NmError::CmError& error) {
        throw CmFileError<ImFileError::MakeDirectory>(directory, error.GetDescription());
    }
    mClaim.emplace(path);
    // Makes up to six attempts with five pauses of 200 ms between them, so a file that stays
    // blocked fails after about a second of waiting.
    for (int retries = 0; !mStream; ++retries) {
        try {
            mStream = mFile.OpenOutputFileStream(NmFile::SmOpenMode::CreateOrReplace);
        } catch (const NmError::CmError& error) {
            if (retries == OpenRetries) throw CmFileError<ImFileError::OpenFile>(path, error.GetDescription());
            NmThread::CmThread::Sleep(RetryMilliseconds);
        }
    }
}

void CmOutputFile::Close() { mStream->Close(); }

void CmOutputFile::Sync() const {
    std::error_code unknown;
    if (std::filesystem::is_other(NmFile::SystemPath(mFile.GetPath()), unknown)) return;
    mFile.Sync();
    // The directory holds the entry of a new file, so it is synchronized too, after the content.
    NmFile::CmDirectory(mFile.GetDirectoryPath()).Sync();
}

void CmOutputFile::Delete() {
    try {
        Close();
    } catch (const NmError::CmError&) {  // What could not be written is deleted anyway.
    }
    mFile.Delete();
}

}  // namespace NmToolkit
