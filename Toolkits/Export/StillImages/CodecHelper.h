// What the still-image export does differently for each file format: the chain that prepares the pictures, the size of
// a file, and the writing. See doc/still-images.md.
//
// Not thread-safe. Failures: ImStreamError::Read for data of the wrong kind, and NmFile::CmFileError.
#pragma once

#include <Ostrakit/Data.h>

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "Primitives/File/Directory.h"

namespace NmToolkit {

class ImCodecHelper {
public:
    virtual ~ImCodecHelper() = default;
    // Returns the size of the file that OutputDataToFile would write.
    virtual std::uint64_t GetSizeOfEncodedData(const ImData& data) const = 0;
    // Creates the directory if necessary. Replaces a file of the same name, unless this object wrote it.
    virtual void OutputDataToFile(ImData& data) = 0;
    // Returns when the files are on the disk, so that a stick can be pulled out.
    virtual void SyncOutputDirectory() const = 0;
    // Deletes the files that this object wrote, and the directories that it created if they are then empty.
    virtual void DeleteOutputDirectory() = 0;
    // Returns the description of the chain that delivers the data for the methods above. Up to the end time, it skips
    // pictures that cannot be decoded. Throws ImInvalidArgumentError::InvalidType if the description of the source is
    // malformed.
    virtual std::string CreateSourceConfiguration(const std::string& source, bool removableMasksLifted,
                                                  std::int64_t endTime) const = 0;
};

// The time is in milliseconds since 1970. The extension includes its dot.
std::string MakeImageFileName(std::int64_t time, const std::string& timeZone, const std::string& extension);

// Names the files and remembers what was created.
class CmCodecHelperBase : public ImCodecHelper {
public:
    void SyncOutputDirectory() const override;
    void DeleteOutputDirectory() override;

protected:
    struct SmStage {
        std::string name;
        std::vector<std::pair<std::string, std::string>> attributes;
    };

    CmCodecHelperBase(const NmFile::CmDirectory& directory, std::string timeZone, std::string extension)
        : mDirectory(directory), mTimeZone(std::move(timeZone)), mExtension(std::move(extension)) {}

    // Calls the function with the file for the picture of that time. If writing fails, the file is deleted, because
    // many viewers show a picture that was cut short as if it were whole.
    void WriteFile(std::int64_t time, const std::function<void(const NmFile::CmFile&)>& write);
    // Nests the stages, the outermost first, around the source. The innermost one must be a video decoder.
    static std::string BuildChain(const std::vector<SmStage>& stages, const std::string& source,
                                  bool removableMasksLifted, std::int64_t endTime);

private:
    // A clock that was set back can give several pictures the same time. They are numbered from 1.
    NmFile::CmFile GetFile(std::int64_t time, int number) const;
    void MakeOutputDirectory();

    const NmFile::CmDirectory mDirectory;
    const std::string mTimeZone, mExtension;
    std::map<std::int64_t, int> mWritten;                  // The number of files for each time.
    std::vector<NmFile::CmDirectory> mCreatedDirectories;  // The innermost first.
};

class CmJPEGHelper final : public CmCodecHelperBase {
public:
    CmJPEGHelper(const NmFile::CmDirectory& directory, const std::string& timeZone)
        : CmCodecHelperBase(directory, timeZone, ".jpg") {}
    std::uint64_t GetSizeOfEncodedData(const ImData& data) const override;
    void OutputDataToFile(ImData& data) override;
    std::string CreateSourceConfiguration(const std::string& source, bool removableMasksLifted,
                                          std::int64_t endTime) const override;
};

class CmBMPHelper final : public CmCodecHelperBase {
public:
    CmBMPHelper(const NmFile::CmDirectory& directory, const std::string& timeZone)
        : CmCodecHelperBase(directory, timeZone, ".bmp") {}
    std::uint64_t GetSizeOfEncodedData(const ImData& data) const override;
    void OutputDataToFile(ImData& data) override;
    std::string CreateSourceConfiguration(const std::string& source, bool removableMasksLifted,
                                          std::int64_t endTime) const override;
};

// The name is "JPEG" or "bitmap", in any case. Returns null for other names.
std::unique_ptr<ImCodecHelper> CreateCodecHelper(const std::string& codecName, const NmFile::CmDirectory& directory,
                                                 const std::string& timeZone);

}  // namespace NmToolkit
