// Holders for one open of a block or an index table. A default-constructed or moved-from holder is empty.
// Not thread-safe.
#pragma once

#include <memory>
#include <utility>

namespace NmDatabase {

template <class File>
class CmReadOpen {
public:
    CmReadOpen() = default;
    template <class... Arguments>
    explicit CmReadOpen(std::shared_ptr<File> file, Arguments... arguments) : mFile(std::move(file)) {
        mFile->OpenReadOnly(std::move(arguments)...);
    }
    CmReadOpen(CmReadOpen&&) noexcept = default;
    CmReadOpen& operator=(CmReadOpen other) noexcept {
        mFile.swap(other.mFile);
        return *this;
    }
    ~CmReadOpen() {
        if (mFile) mFile->CloseReadOnly();
    }

    explicit operator bool() const { return mFile != nullptr; }
    const File& operator*() const { return *mFile; }
    const File* operator->() const { return mFile.get(); }

private:
    std::shared_ptr<File> mFile;
};

// Only Close saves. A holder that is destroyed or overwritten abandons the file, which is then left for a repair, so an
// exception can never make a half-finished change look complete.
template <class File>
class CmWriteOpen {
public:
    CmWriteOpen() = default;
    template <class... Arguments>
    explicit CmWriteOpen(std::shared_ptr<File> file, Arguments... arguments) : mFile(std::move(file)) {
        mFile->Open(arguments...);
    }
    CmWriteOpen(CmWriteOpen&&) noexcept = default;
    CmWriteOpen& operator=(CmWriteOpen other) noexcept {
        mFile.swap(other.mFile);
        return *this;
    }
    ~CmWriteOpen() {
        if (mFile) mFile->Abandon();
    }

    // The holder is empty afterwards, even if this throws.
    void Close() {
        if (const std::shared_ptr<File> file = std::move(mFile)) file->Close();
    }

    explicit operator bool() const { return mFile != nullptr; }
    File& operator*() const { return *mFile; }
    File* operator->() const { return mFile.get(); }

private:
    std::shared_ptr<File> mFile;
};

}  // namespace NmDatabase
