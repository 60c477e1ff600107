// Keeps the used space equal to the sizes of the files. Create a CmCountedChange before a file is created, changed or
// deleted:
//
//     const CmCountedChange counted(space, file);
//     file.Truncate(size);
//
// At the end of the scope it reports how the size on the disk has changed, whether or not the change succeeded. If the
// disk cannot tell one of the sizes, nothing is reported. It throws nothing.
#pragma once

#include <cerrno>
#include <cstdint>
#include <exception>
#include <optional>
#include <utility>

#include "Database/Bank/SpaceAndTime.h"
#include "Primitives/Error/Error.h"
#include "Primitives/File/File.h"

namespace NmDatabase {

class CmCountedChange {
public:
    CmCountedChange(IFileSpace& space, NmFile::CmFile file)
        : mSpace(space), mFile(std::move(file)), mOldSize(Measure()) {}
    ~CmCountedChange() {
        const std::optional<std::uint64_t> newSize = Measure();
        if (mOldSize && newSize) mSpace.ReportResize(*mOldSize, *newSize);
    }
    CmCountedChange(const CmCountedChange&) = delete;
    CmCountedChange& operator=(const CmCountedChange&) = delete;

private:
    std::optional<std::uint64_t> Measure() const {
        try {
            return mFile.GetSize();
        } catch (const NmError::CmError& error) {
            const auto* const cause = NmError::FindCause<NmError::CmSystemError>(error);
            if (cause != nullptr && cause->GetErrorCode() == ENOENT) return 0;
        } catch (const std::exception&) {
        }
        return std::nullopt;
    }

    IFileSpace& mSpace;
    const NmFile::CmFile mFile;
    const std::optional<std::uint64_t> mOldSize;
};

}  // namespace NmDatabase
