// Simulates failing disks, killed processes and power cuts by replacing NmFile::CmFileCalls.
//
// A "change" is a call that creates, writes, resizes, syncs, closes, renames or removes something. A test makes the
// first change fail, then the second, and so on, until the operation gets through:
//
//     for (int failAt = 1, done = 0; !done; ++failAt) {
//         {
//             NmTesting::CmFaultyFiles files(failAt);       // or: NmTesting::CmPowerCut files(folder, failAt);
//             try { Save(); } catch (const NmError::CmError&) {}
//             done = !files.HasStruck();
//         }
//         ... reopen and check ...
//     }
//
// CmBadSectors damages what is there already.
//
// Each object affects every file of the process while it lives. The objects can be nested. Create and destroy them
// while no other thread is using files; their other methods are thread-safe.
#pragma once

#include <fcntl.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <climits>
#include <csignal>
#include <cstdio>
#include <filesystem>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <stdexcept>
#include <string>
#include <system_error>
#include <utility>
#include <vector>

#include "Primitives/File/FileHelpersOS.h"
#include "Primitives/File/linux/FileCalls.h"

namespace NmTesting {

// Installs itself for its lifetime and forwards every call. Derive from it to observe or alter some calls.
class CmForwardingFiles : public NmFile::CmFileCalls {
public:
    CmForwardingFiles() : mNext(Replace(*this)) {}
    ~CmForwardingFiles() override { Replace(mNext); }
    CmForwardingFiles(const CmForwardingFiles&) = delete;
    CmForwardingFiles& operator=(const CmForwardingFiles&) = delete;

    int Open(int folder, const char* path, int flags, mode_t mode) override {
        return mNext.Open(folder, path, flags, mode);
    }
    ssize_t Read(int file, void* buffer, std::size_t count) override { return mNext.Read(file, buffer, count); }
    ssize_t ReadAt(int file, void* buffer, std::size_t count, std::uint64_t offset) override {
        return mNext.ReadAt(file, buffer, count, offset);
    }
    ssize_t Write(int file, const void* data, std::size_t count) override { return mNext.Write(file, data, count); }
    ssize_t WriteAt(int file, std::span<const iovec> pieces, std::uint64_t offset) override {
        return mNext.WriteAt(file, pieces, offset);
    }
    ssize_t CopyRange(int source, int target, std::size_t count) override {
        return mNext.CopyRange(source, target, count);
    }
    int Allocate(int file, std::uint64_t length) override { return mNext.Allocate(file, length); }
    int SetLength(int file, std::uint64_t length) override { return mNext.SetLength(file, length); }
    int Sync(int file) override { return mNext.Sync(file); }
    int SyncFileSystem(int folder) override { return mNext.SyncFileSystem(folder); }
    int StartWriteBack(int file, std::uint64_t offset, std::uint64_t count) override {
        return mNext.StartWriteBack(file, offset, count);
    }
    int Close(int file) override { return mNext.Close(file); }
    int Rename(const char* source, const char* target, unsigned flags) override {
        return mNext.Rename(source, target, flags);
    }
    int Remove(int folder, const char* name, int flags) override { return mNext.Remove(folder, name, flags); }
    int MakeFolder(int folder, const char* name) override { return mNext.MakeFolder(folder, name); }
    int GetSpace(const char* path, NmFile::SmSpace& space) override { return mNext.GetSpace(path, space); }

protected:
    NmFile::CmFileCalls& mNext;
};

// Skips every sync. A sweep over hundreds of steps is much faster inside one of these.
class CmSkippedSyncs : public CmForwardingFiles {
public:
    int Sync(int) override { return 0; }
    int SyncFileSystem(int) override { return 0; }
};

// Reports the free space that the test chooses. Writes are not limited by it.
class CmFakeFreeSpace : public CmForwardingFiles {
public:
    // Applies to every path that begins with the prefix; the longest prefix wins. std::nullopt makes the query fail.
    void Set(const std::string& pathPrefix, std::optional<NmFile::SmSpace> space) {
        const std::lock_guard lock(mLock);
        mSpaces[pathPrefix] = space;
    }

    int GetSpace(const char* path, NmFile::SmSpace& space) override {
        const std::lock_guard lock(mLock);
        for (auto each = mSpaces.rbegin(); each != mSpaces.rend(); ++each) {
            if (!std::string_view(path).starts_with(each->first)) continue;
            if (!each->second) {
                errno = EIO;
                return -1;
            }
            space = *each->second;
            return 0;
        }
        return mNext.GetSpace(path, space);
    }

private:
    std::mutex mLock;
    std::map<std::string, std::optional<NmFile::SmSpace>> mSpaces;
};

// Makes a folder count as a disk of the given size, which may hold so many files. Writes are not limited by that.
class CmSmallDisk : public CmForwardingFiles {
public:
    CmSmallDisk(std::string folder, std::uint64_t size, std::uint64_t mostFiles = 0)
        : mFolder(std::move(folder)), mSize(size), mMostFiles(mostFiles) {}

    int GetSpace(const char* path, NmFile::SmSpace& space) override {
        if (!std::string_view(path).starts_with(mFolder)) return mNext.GetSpace(path, space);
        space = Measure();
        return 0;
    }
    NmFile::SmSpace Measure() const {
        std::uint64_t used = mUsedByOthers, files = 0;
        Count(used, files);
        return {mSize - std::min(mSize, used), mSize, mMostFiles, mMostFiles - std::min(mMostFiles, files)};
    }
    // Another program leaves only so many bytes.
    void Fill(std::uint64_t left) {
        mUsedByOthers = 0;
        mUsedByOthers = Measure().available - left;
    }
    void Empty() { mUsedByOthers = 0; }

protected:
    // Adds what the folder holds.
    virtual void Count(std::uint64_t& bytes, std::uint64_t& files) const { Add(mFolder, bytes, files); }

private:
    // Other threads may create and delete files meanwhile.
    static void Add(const std::filesystem::path& folder, std::uint64_t& bytes, std::uint64_t& files) {
        std::error_code gone;
        for (std::filesystem::directory_iterator each(folder, gone), end; each != end; each.increment(gone)) {
            ++files;
            if (each->is_directory(gone) && !each->is_symlink(gone))
                Add(each->path(), bytes, files);
            else if (const std::uintmax_t size = each->file_size(gone); !gone)
                bytes += size;
        }
    }

    const std::string mFolder;
    const std::uint64_t mSize, mMostFiles;
    std::uint64_t mUsedByOthers = 0;
};

// Makes parts of files unreadable, as a bad sector does. Reads that touch such a part fail with EIO. So do writes, for
// which the system has to read the rest of the page first.
class CmBadSectors : public CmForwardingFiles {
public:
    void Damage(const std::string& path, std::uint64_t offset, std::uint64_t size) {
        const std::lock_guard lock(mLock);
        auto file = std::make_unique<NmFile::CmFileHandle>(::open(path.c_str(), O_PATH | O_CLOEXEC));
        struct stat info {};
        if (::fstat(file->Get(), &info) != 0) throw std::system_error(errno, std::generic_category(), path);
        mDamages.push_back({std::move(file), info.st_dev, info.st_ino, offset, offset + size});
    }
    void Heal() {
        const std::lock_guard lock(mLock);
        mDamages.clear();
    }

    ssize_t Read(int file, void* buffer, std::size_t count) override {
        const off_t offset = ::lseek(file, 0, SEEK_CUR);
        return Touches(file, static_cast<std::uint64_t>(offset), count) ? Fail() : mNext.Read(file, buffer, count);
    }
    ssize_t ReadAt(int file, void* buffer, std::size_t count, std::uint64_t offset) override {
        return Touches(file, offset, count) ? Fail() : mNext.ReadAt(file, buffer, count, offset);
    }
    ssize_t WriteAt(int file, std::span<const iovec> pieces, std::uint64_t offset) override {
        std::size_t count = 0;
        for (const iovec& piece : pieces) count += piece.iov_len;
        return Touches(file, offset, count) ? Fail() : mNext.WriteAt(file, pieces, offset);
    }

private:
    struct SmDamage {
        std::unique_ptr<NmFile::CmFileHandle> file;  // Prevents the reuse of the inode number.
        dev_t device;
        ino_t inode;
        std::uint64_t begin;
        std::uint64_t end;
    };

    static int Fail() {
        errno = EIO;
        return -1;
    }
    bool Touches(int file, std::uint64_t offset, std::size_t count) const {
        const std::lock_guard lock(mLock);
        if (mDamages.empty()) return false;
        struct stat info {};
        ::fstat(file, &info);
        for (const SmDamage& each : mDamages)
            if (each.device == info.st_dev && each.inode == info.st_ino && offset < each.end &&
                each.begin < offset + count)
                return true;
        return false;
    }

    mutable std::mutex mLock;
    std::vector<SmDamage> mDamages;
};

// Makes the n-th change fail, counted from 1. A failing write leaves half of its data behind.
class CmFaultyFiles : public CmForwardingFiles {
public:
    enum class SmFault {
        Once,      // Only that change fails.
        AllAfter,  // That change and all later ones fail.
        Kill,      // The process dies of SIGKILL. See IsKilledAt.
    };
    static constexpr int Never = INT_MAX;

    explicit CmFaultyFiles(int failAt = Never, SmFault fault = SmFault::Once, int reason = ENOSPC)
        : mFailAt(failAt), mFault(fault), mReason(reason) {}

    // Restarts the count. Use it to set up without faults first, or with Never to heal the disk.
    void FailAt(int change) {
        mFailAt = Never;
        mChanges = 0;
        mFailAt = change;
    }
    bool HasStruck() const { return mChanges >= mFailAt; }
    int GetChangeCount() const { return mChanges; }

    int Open(int folder, const char* path, int flags, mode_t mode) override {
        const bool changes = (flags & (O_CREAT | O_TRUNC)) != 0;
        return changes && Strikes() ? Fail() : mNext.Open(folder, path, flags, mode);
    }
    ssize_t Write(int file, const void* data, std::size_t count) override {
        if (!Strikes()) return mNext.Write(file, data, count);
        if (mChanges == mFailAt) (void)mNext.Write(file, data, count / 2);
        return Fail();
    }
    ssize_t WriteAt(int file, std::span<const iovec> pieces, std::uint64_t offset) override {
        if (!Strikes()) return mNext.WriteAt(file, pieces, offset);
        if (mChanges == mFailAt) {
            std::string all;
            for (const iovec& piece : pieces) all.append(static_cast<const char*>(piece.iov_base), piece.iov_len);
            const iovec half{all.data(), all.size() / 2};
            (void)mNext.WriteAt(file, std::span(&half, 1), offset);
        }
        return Fail();
    }
    ssize_t CopyRange(int source, int target, std::size_t count) override {
        return Strikes() ? Fail() : mNext.CopyRange(source, target, count);
    }
    int Allocate(int file, std::uint64_t length) override { return Strikes() ? Fail() : mNext.Allocate(file, length); }
    int SetLength(int file, std::uint64_t length) override {
        return Strikes() ? Fail() : mNext.SetLength(file, length);
    }
    int Sync(int file) override { return Strikes() ? Fail() : mNext.Sync(file); }
    int SyncFileSystem(int folder) override { return Strikes() ? Fail() : mNext.SyncFileSystem(folder); }
    int Close(int file) override {
        const int result = mNext.Close(file);
        return Strikes() ? Fail() : result;
    }
    int Rename(const char* source, const char* target, unsigned flags) override {
        return Strikes() ? Fail() : mNext.Rename(source, target, flags);
    }
    int Remove(int folder, const char* name, int flags) override {
        return Strikes() ? Fail() : mNext.Remove(folder, name, flags);
    }
    int MakeFolder(int folder, const char* name) override {
        return Strikes() ? Fail() : mNext.MakeFolder(folder, name);
    }

private:
    bool Strikes() {
        const int change = ++mChanges;
        return change == mFailAt || (mFault != SmFault::Once && change > mFailAt);
    }
    int Fail() const {
        if (mFault == SmFault::Kill) ::raise(SIGKILL);
        errno = mReason;
        return -1;
    }

    std::atomic<int> mFailAt;
    const SmFault mFault;
    const int mReason;
    std::atomic<int> mChanges{0};
};

// Runs work in a forked child that is killed at its n-th change. Returns true if the child was killed and false if
// work finished first. Throws if work threw or crashed. Call it while the process has no other threads; assertions
// inside work do not reach the test.
template <class Work>
bool IsKilledAt(int change, Work&& work) {
    const pid_t child = ::fork();
    if (child < 0) throw std::system_error(errno, std::generic_category(), "fork");
    if (child == 0) {
        const CmSkippedSyncs skippedSyncs;
        const CmFaultyFiles files(change, CmFaultyFiles::SmFault::Kill);
        try {
            work();
            ::_exit(0);
        } catch (const std::exception& error) {
            std::fprintf(stderr, "The child process failed: %s\n", error.what());
        } catch (...) {
            std::fprintf(stderr, "The child process failed.\n");
        }
        ::_exit(1);
    }
    int status = 0;
    while (::waitpid(child, &status, 0) < 0 && errno == EINTR) {
    }
    if (WIFSIGNALED(status) && WTERMSIG(status) == SIGKILL) return true;
    if (status != 0) throw std::runtime_error("The child process ended with status " + std::to_string(status));
    return false;
}

// Cuts the power at the n-th change, or at the end of the object's life if that comes first. From the cut on, every
// change fails with EIO. The destructor then rewrites the folder as it would be after a reboot, so close everything
// that uses the folder before that.
//
// The rules are those that POSIX guarantees:
// - Whatever is in the folder when the object is created is on the disk.
// - The content and size of a file are on the disk after a sync of that file.
// - A created or removed name is on the disk after a sync of its folder.
// - A rename is atomic, and is on the disk after a sync of either folder.
// Changes that bypass CmFileCalls, such as those of standard streams and SQLite, count as synced at once. Those made
// after the cut are lost.
class CmPowerCut : public CmForwardingFiles {
public:
    // Which unsynced changes are lost. A real disk may keep either kind without the other.
    enum class SmLoss { Everything, ContentsOnly, NamesOnly };
    static constexpr int Never = INT_MAX;

    explicit CmPowerCut(std::string folder, int cutAt = Never, SmLoss loss = SmLoss::Everything)
        : mFolder(std::move(folder)), mLoss(loss), mCutAt(cutAt) {
        // Each unsynced change keeps a descriptor open.
        rlimit limit{};
        ::getrlimit(RLIMIT_NOFILE, &limit);
        limit.rlim_cur = limit.rlim_max;
        ::setrlimit(RLIMIT_NOFILE, &limit);
    }
    ~CmPowerCut() override {
        Cut();
        for (const std::string& name : List(Pin(AT_FDCWD, mFolder + "/.")->Get()))
            std::filesystem::remove_all(mFolder + "/" + name);
        for (const SmNode& node : mSurvivor->children) Restore(node, mFolder);
    }

    // Restarts the count, for tests that set up first.
    void CutAt(int change) {
        const std::lock_guard lock(mLock);
        mChanges = 0;
        mCutAt = change;
    }
    // Cuts the power now, unless it is already off.
    void Cut() {
        const std::lock_guard lock(mLock);
        CutLocked();
    }
    bool HasStruck() const {
        const std::lock_guard lock(mLock);
        return mSurvivor.has_value();
    }

    int Open(int folder, const char* path, int flags, mode_t mode) override {
        if ((flags & (O_CREAT | O_TRUNC)) == 0) return mNext.Open(folder, path, flags, mode);
        return Change([&] {
            if (const CmPin existing = Pin(folder, path, 0)) {
                if ((flags & O_TRUNC) != 0) KeepContent(existing->Get());
                return mNext.Open(folder, path, flags, mode);
            }
            return ChangeNames({NameOf(folder, path)}, [&] { return mNext.Open(folder, path, flags, mode); });
        });
    }
    ssize_t Write(int file, const void* data, std::size_t count) override {
        return ChangeContent(file, [&] { return mNext.Write(file, data, count); });
    }
    ssize_t WriteAt(int file, std::span<const iovec> pieces, std::uint64_t offset) override {
        return ChangeContent(file, [&] { return mNext.WriteAt(file, pieces, offset); });
    }
    ssize_t CopyRange(int source, int target, std::size_t count) override {
        return ChangeContent(target, [&] { return mNext.CopyRange(source, target, count); });
    }
    int Allocate(int file, std::uint64_t length) override {
        return ChangeContent(file, [&] { return mNext.Allocate(file, length); });
    }
    int SetLength(int file, std::uint64_t length) override {
        return ChangeContent(file, [&] { return mNext.SetLength(file, length); });
    }
    int Sync(int file) override {
        return Change([&] {
            mSyncedContents.erase(IdOf(file));
            CommitNames(IdOf(file));
            return 0;
        });
    }
    int SyncFileSystem(int) override {
        return Change([&] {
            mSyncedContents.clear();
            mUnsyncedNames.clear();
            return 0;
        });
    }
    int Rename(const char* source, const char* target, unsigned flags) override {
        return Change([&] {
            return ChangeNames({NameOf(AT_FDCWD, source), NameOf(AT_FDCWD, target)},
                               [&] { return mNext.Rename(source, target, flags); });
        });
    }
    int Remove(int folder, const char* name, int flags) override {
        return Change(
            [&] { return ChangeNames({NameOf(folder, name)}, [&] { return mNext.Remove(folder, name, flags); }); });
    }
    int MakeFolder(int folder, const char* name) override {
        return Change(
            [&] { return ChangeNames({NameOf(folder, name)}, [&] { return mNext.MakeFolder(folder, name); }); });
    }

private:
    // An O_PATH descriptor. It keeps a removed file readable and prevents the reuse of its inode number.
    using CmPin = std::shared_ptr<NmFile::CmFileHandle>;
    using CmId = std::pair<dev_t, ino_t>;

    // A folder entry and what it referred to before a change; null if it did not exist.
    struct SmName {
        CmPin folder;
        CmId folderId;
        std::string name;
        CmPin before;
    };
    struct SmContent {
        CmPin file;
        std::string bytes;
    };
    // A file, link or folder that survives the cut.
    struct SmNode {
        std::string name;
        struct stat info;
        std::string bytes;
        std::vector<SmNode> children;
    };

    static CmPin Pin(int folder, const std::string& path, int flags = O_NOFOLLOW) {
        const int file = ::openat(folder, path.c_str(), O_PATH | O_CLOEXEC | flags);
        return file < 0 ? nullptr : std::make_shared<NmFile::CmFileHandle>(file);
    }
    static std::string PathOf(int file) { return "/proc/self/fd/" + std::to_string(file); }
    static struct stat StatusOf(int file) {
        struct stat info {};
        ::fstat(file, &info);
        return info;
    }
    static CmId IdOf(int file) {
        const struct stat info = StatusOf(file);
        return {info.st_dev, info.st_ino};
    }
    static std::string ReadAll(int file) {
        const NmFile::CmFileHandle reader(::open(PathOf(file).c_str(), O_RDONLY | O_CLOEXEC));
        std::string bytes(static_cast<std::size_t>(StatusOf(file).st_size), '\0');
        const ssize_t count = ::read(reader.Get(), bytes.data(), bytes.size());
        if (count < 0) throw std::system_error(errno, std::generic_category(), "read");
        bytes.resize(static_cast<std::size_t>(count));
        return bytes;
    }
    static std::vector<std::string> List(int folder) {
        std::vector<std::string> names;
        std::error_code removed;
        for (const auto& entry : std::filesystem::directory_iterator(PathOf(folder), removed))
            names.push_back(entry.path().filename());
        return names;
    }
    static SmName NameOf(int folder, std::string path) {
        while (path.size() > 1 && path.back() == '/') path.pop_back();
        const std::size_t start = path.rfind('/') + 1;
        const CmPin parent = Pin(folder, path.substr(0, start) + ".");
        return {parent, parent ? IdOf(parent->Get()) : CmId(), path.substr(start), Pin(folder, path)};
    }

    template <class Call>
    auto Change(Call call) -> decltype(call()) {
        const std::lock_guard lock(mLock);
        if (++mChanges >= mCutAt) CutLocked();
        if (!mSurvivor) return call();
        errno = EIO;
        return -1;
    }
    template <class Call>
    auto ChangeContent(int file, Call call) -> decltype(call()) {
        return Change([&] {
            if ((::fcntl(file, F_GETFL) & O_DSYNC) == 0) KeepContent(file);
            return call();
        });
    }
    template <class Call>
    int ChangeNames(std::vector<SmName> names, Call call) {
        const int result = call();
        if (result >= 0 && mLoss != SmLoss::ContentsOnly) mUnsyncedNames.push_back(std::move(names));
        return result;
    }

    // Remembers the synced content of a file before its first unsynced change.
    void KeepContent(int file) {
        if (mLoss != SmLoss::NamesOnly && S_ISREG(StatusOf(file).st_mode) && !mSyncedContents.contains(IdOf(file)))
            mSyncedContents[IdOf(file)] = {Pin(AT_FDCWD, PathOf(file), 0), ReadAll(file)};
    }

    // Makes the changes in a folder durable. A rename also commits earlier changes of its name in the other folder.
    void CommitNames(CmId folder) {
        std::set<std::pair<CmId, std::string>> committed;
        for (std::size_t i = mUnsyncedNames.size(); i-- > 0;) {
            bool commits = false;
            for (const SmName& each : mUnsyncedNames[i])
                commits = commits || each.folderId == folder || committed.contains({each.folderId, each.name});
            if (!commits) continue;
            for (const SmName& each : mUnsyncedNames[i]) committed.emplace(each.folderId, each.name);
            mUnsyncedNames.erase(mUnsyncedNames.begin() + static_cast<std::ptrdiff_t>(i));
        }
    }

    void CutLocked() {
        if (!mSurvivor) mSurvivor = Surviving("", Pin(AT_FDCWD, mFolder + "/.")->Get());
    }

    SmNode Surviving(const std::string& name, int file) const {
        SmNode node{name, StatusOf(file), {}, {}};
        const CmId id = IdOf(file);
        if (S_ISREG(node.info.st_mode)) {
            const auto synced = mSyncedContents.find(id);
            node.bytes = synced != mSyncedContents.end() ? synced->second.bytes : ReadAll(file);
        } else if (S_ISLNK(node.info.st_mode)) {
            char target[PATH_MAX] = {};
            if (::readlinkat(file, "", target, sizeof target - 1) > 0) node.bytes = target;
        } else if (S_ISDIR(node.info.st_mode)) {
            // emplace keeps the first value, which is the state before the oldest unsynced change.
            std::map<std::string, CmPin> entries;
            for (const std::vector<SmName>& change : mUnsyncedNames)
                for (const SmName& each : change)
                    if (each.folderId == id) entries.emplace(each.name, each.before);
            for (const std::string& each : List(file)) entries.emplace(each, Pin(file, each));
            for (const auto& entry : entries)
                if (entry.second) node.children.push_back(Surviving(entry.first, entry.second->Get()));
        }
        return node;
    }

    static void Restore(const SmNode& node, const std::string& folder) {
        const std::string path = folder + "/" + node.name;
        if (S_ISLNK(node.info.st_mode)) return std::filesystem::create_symlink(node.bytes, path);
        if (S_ISDIR(node.info.st_mode)) {
            std::filesystem::create_directory(path);
            for (const SmNode& child : node.children) Restore(child, path);
        } else if (S_ISREG(node.info.st_mode)) {
            const NmFile::CmFileHandle file(::open(path.c_str(), O_WRONLY | O_CREAT | O_CLOEXEC, 0600));
            if (::write(file.Get(), node.bytes.data(), node.bytes.size()) != static_cast<ssize_t>(node.bytes.size()))
                throw std::system_error(errno, std::generic_category(), path);
        }
        ::chmod(path.c_str(), node.info.st_mode & 07777);
        const timespec times[] = {node.info.st_atim, node.info.st_mtim};
        ::utimensat(AT_FDCWD, path.c_str(), times, 0);
    }

    const std::string mFolder;
    const SmLoss mLoss;
    mutable std::mutex mLock;  // Guards everything below, and is held during each change.
    int mCutAt;
    int mChanges = 0;
    std::map<CmId, SmContent> mSyncedContents;        // Only for files with unsynced changes.
    std::vector<std::vector<SmName>> mUnsyncedNames;  // Oldest first. A rename has two names.
    std::optional<SmNode> mSurvivor;                  // Set at the cut.
};

}  // namespace NmTesting
