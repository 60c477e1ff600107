#include "Toolkits/Export/MatroskaExport/OutputFile.h"

#include "Primitives/File/FileHelpersOS.h"
#include "Primitives/Thread/Thread.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"

namespace NmToolkit {
namespace {

constexpr int OpenRetries = 5;
constexpr std::uint32_t RetryMilliseconds = 200;

}  // namespace

CmOutputFile::CmOutputFile(const std::string& path) : mFile(path) {
    const std::string directory = mFile.GetDirectoryPath();
    try {
        if (!directory.empty()) NmFile::CmFileHelpersOS::EnsureFolder(directory);
    } catch (const NmError::CmError&) {
        throw CmFileError<ImFileError::MakeDirectory>(directory);
    }
    for (int retries = 0; !mStream; ++retries) {
        try {
            mStream = mFile.OpenOutputFileStream(NmFile::SmOpenMode::CreateOrReplace);
        } catch (const NmError::CmError&) {
            if (retries == OpenRetries) throw CmFileError<ImFileError::OpenFile>(path);
            NmThread::CmThread::Sleep(RetryMilliseconds);
        }
    }
}

bool CmOutputFile::Close() {
    try {
        mStream->Close();
        return true;
    } catch (const NmError::CmError&) {
        return false;
    }
}

void CmOutputFile::Delete() {
    (void)Close();
    mFile.Delete();
}

}  // namespace NmToolkit
