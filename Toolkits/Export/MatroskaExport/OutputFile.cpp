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
    } catch (const NmError::CmError& error) {
        throw CmFileError<ImFileError::MakeDirectory>(directory, error.GetDescription());
    }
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

void CmOutputFile::Delete() {
    try {
        Close();
    } catch (const NmError::CmError&) {  // What could not be written is deleted anyway.
    }
    mFile.Delete();
}

}  // namespace NmToolkit
