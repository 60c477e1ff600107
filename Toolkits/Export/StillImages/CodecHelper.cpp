/*
 * Names, writes, syncs and removes the files of a still image export, and builds the XML
 * description of the chain that feeds it. WriteFile creates the directory at the first picture and
 * counts the files for each time. From these counts alone, SyncOutputDirectory and
 * DeleteOutputDirectory work out the file names again, so the naming must give the same result for
 * the same time and number.
 */
#include "Toolkits/Export/StillImages/CodecHelper.h"

#include <cstdio>
#include <cstdlib>
#include <list>

#include "Primitives/Common/Strings.h"
#include "Primitives/File/FileHelpersOS.h"
#include "Primitives/TimeStamp/TimeZone.h"
#include "Primitives/Xerces/Xerces.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"

namespace NmToolkit {

using namespace NmFile;

std::string MakeImageFileName(std::int64_t time, const std::string& timeZone, const std::string& extension) {
    using NmTimeStamp::CmTimeStampOS;
    const NmTimeStamp::CmTimeStamp stamp(time);
    NmTimeStamp::SmSystemTime local;
    CmTimeStampOS::GetSystemTimeForTimeZone(stamp, timeZone, local);
    // The offset is in milliseconds and becomes minutes. Its sign is printed separately, so the
    // parts are taken from the absolute value: -210 gives "-0330".
    const int offset = static_cast<int>(CmTimeStampOS::GetOffset(stamp, timeZone) / 60'000);
    const int hours = std::abs(offset) / 60, minutes = std::abs(offset) % 60;

    // With a precision of 0, minutes that are 0 print nothing.
    char name[96];
    // For 14:07:09.042 on 5 March 2024 at an offset of 330 minutes, this gives
    // "20240305140709042_UTC+0530". At 120 minutes it ends in "_UTC+02".
    std::snprintf(name, sizeof name, "%d%02d%02d%02d%02d%02d%03d_UTC%c%02d%.*d", local.year, local.month, local.day,
                  local.hour, local.minute, local.second, local.milliseconds, offset < 0 ? '-' : '+', hours,
                  minutes != 0 ? 2 : 0, minutes);
    return name + extension;
}

CmFile CmCodecHelperBase::GetFile(std::int64_t time, int number) const {
    // The first file of a time has no number. The second gets "_2" before the extension.
    const std::string suffix = number > 1 ? "_" + std::to_string(number) : "";
    return CmFile(mDirectory.GetPath(), MakeImageFileName(time, mTimeZone, suffix + mExtension));
}

void CmCodecHelperBase::MakeOutputDirectory() {
    if (mDirectory.GetState() == SmDirectoryState::Directory) return;
    // Goes up to the first directory that exists and notes the missing ones, deepest first. This
    // has to happen before they are created, as they could not be told apart afterwards.
    for (CmDirectory each = mDirectory; !each.GetPath().empty() && each.GetState() == SmDirectoryState::Missing;
         each = each.GetParentPath())
        mCreatedDirectories.push_back(each);
    CmFileHelpersOS::EnsureFolder(mDirectory.GetPath());
}

void CmCodecHelperBase::WriteFile(std::int64_t time, const std::function<void(const CmFile&)>& write) {
    // If the directory disappears later, for example with its disk, the export must fail.
    if (mWritten.empty()) MakeOutputDirectory();
    // The number rises before the write, so pictures with the same time get different names, and a
    // failed write uses up its number too.
    const CmFile file = GetFile(time, ++mWritten[time]);
    try {
        write(file);
    } catch (const NmFile::CmFileError& error) {
        // After any other error, the file is an earlier one that could not be replaced.
        if (error.GetErrorCode() == NmFile::CmFileError::WriteFile) {
            try {
                file.Delete();
            } catch (const NmFile::CmFileError&) {  // The first error is the one to report.
            }
        }
        throw;
    }
}

void CmCodecHelperBase::SyncOutputDirectory() const {
    // Syncing the file system also waits for what others have written, but takes less time than syncing many files.
    constexpr std::size_t mostSingleSyncs = 100;
    if (mWritten.size() > mostSingleSyncs) return mDirectory.SyncFileSystem();
    // A counted file may not exist, because its write failed, so the state is checked first. The
    // directory follows last, so that the new names in it are synced as well.
    for (const auto& [time, files] : mWritten)
        for (int number = 1; number <= files; ++number)
            if (const CmFile file = GetFile(time, number); file.GetState() == SmFileState::File) file.Sync();
    mDirectory.Sync();
}

void CmCodecHelperBase::DeleteOutputDirectory() {
    // Taking the members' contents leaves them empty, so a second call finds nothing to delete,
    // and a later WriteFile prepares the directory again.
    for (const auto& [time, files] : std::exchange(mWritten, {}))
        for (int number = 1; number <= files; ++number)
            if (const CmFile file = GetFile(time, number); file.GetState() == SmFileState::File) file.Delete();
    for (const CmDirectory& directory : std::exchange(mCreatedDirectories, {})) {
        if (directory.GetState() != SmDirectoryState::Directory) continue;
        std::list<CmFile> files;
        std::list<CmDirectory> subdirectories;
        directory.List(files, subdirectories);
        // Only empty directories are removed, so what others have put there stays, and so do the
        // parents. Going from the deepest upwards lets each parent become empty before its turn.
        if (files.empty() && subdirectories.empty()) directory.Remove(/*recursive=*/false);
    }
}

std::string CmCodecHelperBase::BuildChain(const std::vector<SmStage>& stages, const std::string& source,
                                          bool removableMasksLifted, std::int64_t endTime) {
    try {
        const auto document = NmXerces::CmXmlWrapper::CreateDocument("toolkit");
        auto node = document->GetDocumentElement();
        node->SetAttributeValue("type", "source");
        node->AddChild("provider")->SetValue("zkr");
        node = node->AddChild("config");
        // Each stage becomes the child of the one before, so the first is the outermost. For
        // bitmaps, the converter holds the decoder, which holds the source.
        for (const SmStage& stage : stages) {
            node = node->AddChild(stage.name);
            for (const auto& [name, value] : stage.attributes) node->SetAttributeValue(name, value);
        }
        // The node is now the innermost stage, or "config" if there are no stages, so these
        // attributes go to the element that directly holds the source.
        node->SetAttributeValue("number_of_threads", "-1");
        node->SetAttributeValue("removable_masks_lifted", removableMasksLifted ? "true" : "false");
        node->SetAttributeValue("search_end_time", NmTimeStamp::CmTimeStamp(endTime).GetAsRFC3339String(true));
        node->AddChild(NmXerces::CmXmlWrapper::LoadXml(source)->GetDocumentElement());
        return document->ToString("UTF-8");
    } catch (const NmXerces::CmXmlError& error) {
        // A source description that is not valid XML is thus reported as an invalid argument of
        // the export.
        throw CmInvalidArgumentError<ImInvalidArgumentError::InvalidType>("/toolkit/config/track",
                                                                          error.GetDescription());
    }
}

// The name is compared without regard to case. An unknown one gives null, which the caller has to
// check.
std::unique_ptr<ImCodecHelper> CreateCodecHelper(const std::string& codecName, const CmDirectory& directory,
                                                 const std::string& timeZone) {
    if (NmCommon::EqualsNoCase(codecName, "JPEG")) return std::make_unique<CmJPEGHelper>(directory, timeZone);
    if (NmCommon::EqualsNoCase(codecName, "bitmap")) return std::make_unique<CmBMPHelper>(directory, timeZone);
    return nullptr;
}

}  // namespace NmToolkit
