// The index file operations of CmColumnBank. The three kinds of index share one reader and one writer.
#include "Database/ColumnBank/ColumnBank.h"

#include <cstring>
#include <type_traits>

#include "Database/Errors/CodedErrors.h"

using NmError::CmError;
using NmError::CmIntegrityError;
using NmError::CmIntegrityErrorCode;
using NmFile::CmFile;
using NmFile::CmFileError;
using NmFile::CmRandomAccessFile;
using NmFile::SmAccess;
using NmFile::SmFileState;
using NmFile::SmOpenMode;

namespace NmDatabase {
namespace {

// Every disk writes at least this many aligned bytes either completely or not at all.
constexpr std::uint64_t SectorSize = 512;

// How messages name the index.
template <class Header>
std::string Describe(const std::string& path) {
    // A header type that is neither primary nor secondary is called compound, so another kind of
    // index would need its own branch here.
    const char* const kind = std::is_same_v<Header, SmPrimaryHeader>     ? "primary"
                             : std::is_same_v<Header, SmSecondaryHeader> ? "secondary"
                                                                         : "compound";
    return std::string(kind) + " table file '" + path + "'";
}

template <class Header>
[[noreturn]] void ThrowNotFound(const CmFile& path) {
    NM_THROW(CmFileError, "Could not find " + Describe<Header>(path.GetPath()) + "!", CmFileError::WrongKind);
}

// The index files in this file are opened through this function, so the transfer limits are set
// before the first read or write.
CmRandomAccessFile Open(const CmFile& path, std::uint32_t openMode, std::uint32_t access,
                        const SmBlockFileSettings& settings) {
    CmRandomAccessFile file(path.GetPath(), openMode, access);
    file.SetTransferLimits(settings.indexFiles.read, settings.indexFiles.write);
    return file;
}

// Opening a named pipe would block until another process opens it too.
void CheckMissingOrRegular(const CmFile& path) {
    // A missing file passes, because the callers treat it differently: a writer may create it,
    // while a verification fails when it tries to open it.
    if (!path.IsRegular() && path.GetState() != SmFileState::Missing)
        NM_THROW(CmFileError, "'" + path.GetPath() + "' exist but is not a regular file!", CmFileError::WrongKind);
}

// Tells whether the last save was completed. It throws for a file shorter than the marker, so
// callers have to expect an exception as well as false.
bool EndsClosed(const CmRandomAccessFile& file) {
    const std::uint64_t size = file.GetSize();
    if (size < MarkerSize)
        NM_THROW(CmFileError, "Failed to seek file position in '" + file.GetPath() + "'!", CmFileError::Seek);
    char marker[MarkerSize];
    // The length is compared first, so after a short read the unfilled bytes of the marker are not
    // looked at.
    return file.ReadAt(size - MarkerSize, marker, MarkerSize) == MarkerSize &&
           std::memcmp(marker, ClosedMarker, MarkerSize) == 0;
}

void CheckClosed(const CmRandomAccessFile& file) {
    if (!EndsClosed(file))
        NM_THROW(CmFileError, "Error verifying file '" + file.GetPath() + "'. It has not been properly closed!",
                 CmFileError::OpenFile);
}

template <class Header>
void ReadHeader(const CmRandomAccessFile& file, Header& header) {
    // A short read is treated as an error, because the rest of the header would keep the values
    // the caller passed in.
    if (file.ReadAt(0, &header, sizeof header) != sizeof header)
        NM_THROW(CmFileError, "Error reading header of " + Describe<Header>(file.GetPath()) + "!",
                 CmFileError::ReadFile);
}

// The count is checked against the file's size before any memory is allocated.
template <class Header, class Entry>
void ReadEntries(const CmRandomAccessFile& file, std::uint64_t offset, std::uint32_t count,
                 std::vector<Entry>& entries) {
    // The multiplication is done in 64 bits. If an entry took 16 bytes, 400,000,000 entries would
    // need 6,400,000,000 bytes, which does not fit in 32 bits.
    const std::uint64_t bytes = std::uint64_t{count} * sizeof(Entry);
    // The size must match exactly. With an offset of 16, three entries of 12 bytes and a marker of
    // 4, the file must have 56 bytes; both a cut file and one with extra bytes are refused.
    if (file.GetSize() != offset + bytes + MarkerSize)
        NM_THROW(CmIntegrityError, "Wrong number of elements found in " + Describe<Header>(file.GetPath()) + "!",
                 CmIntegrityErrorCode::InvalidState);
    entries.resize(count);
    if (file.ReadAt(offset, entries.data(), bytes) != bytes)
        NM_THROW(CmFileError, "Error reading elements of " + Describe<Header>(file.GetPath()) + "!",
                 CmFileError::ReadFile);
}

// The three overloads of ReadIndex read everything but the marker. `access` is one of SmAccess.
void ReadIndex(const CmRandomAccessFile& file, std::uint32_t access, SmPrimaryHeader& header,
               std::vector<SmPrimaryEntry>& entries) {
    ReadHeader(file, header);
    // A writer would go on counting from these numbers, so they must agree. A load for reading
    // skips the checks.
    if (access == SmAccess::ReadWrite) {
        if (header.count == 0 && header.recordCount != 0)
            NM_THROW(CmIntegrityError, "Primary table file '" + file.GetPath() + "' has invalid record counter!",
                     CmIntegrityErrorCode::InvalidState);
        // Several records may share an entry, but an entry without a record is not allowed: 4
        // entries need a recordCount of at least 4.
        if (header.recordCount < header.count)
            NM_THROW(CmIntegrityError, "Primary table file '" + file.GetPath() + "' has more elements than records!",
                     CmIntegrityErrorCode::InvalidState);
    }
    ReadEntries<SmPrimaryHeader>(file, sizeof header, header.count, entries);
}

void ReadIndex(const CmRandomAccessFile& file, std::uint32_t, SmSecondaryHeader& header,
               std::vector<SmSecondaryEntry>& entries) {
    ReadHeader(file, header);
    // SaveSecondaryTable deletes an index without entries instead of writing it, so a file with a
    // count of zero does not come from a finished save.
    if (header.count == 0)
        NM_THROW(CmIntegrityError, "Empty secondary table file '" + file.GetPath() + "' found!",
                 CmIntegrityErrorCode::InvalidState);
    ReadEntries<SmSecondaryHeader>(file, sizeof header, header.count, entries);
}

// While this old form was in use, every block file ended in four bytes that are not record data.
SmCompoundEntry ConvertOldEntry(const std::string& directory, const SmOldCompoundEntry& old) {
    try {
        // The old entry lacks the block's data size, so each conversion asks for the size of a
        // block file. For 2052 bytes the new entry gets 2048.
        const std::uint64_t blockSize = CmFile(directory, GetBlockFileName(old.blockNumber)).GetSize();
        return {old.blockNumber, static_cast<std::uint32_t>(blockSize - MarkerSize), old.times};
    } catch (const CmError& cause) {
        NM_THROW(CmError, "Compound index file is indexing block files that does not exist!", cause);
    }
}

void ReadIndex(const CmRandomAccessFile& file, std::uint32_t, SmCompoundHeader& header,
               std::vector<SmCompoundEntry>& entries) {
    // A file that is too short for a header fails the size check.
    if (file.ReadAt(0, &header, sizeof header) < sizeof header.version) header = {};
    // This test must come before the conversion below, which takes any other number for the start
    // of an old file.
    if (header.version < SmCompoundHeader::CurrentVersion)
        NM_THROW(CmFileError, "Wrong file format version in compound table file '" + file.GetPath() + "'!",
                 CmFileError::ReadFile);
    if (header.version == SmCompoundHeader::CurrentVersion)
        return ReadEntries<SmCompoundHeader>(file, sizeof header, header.count, entries);

    // The old form has no version: its first 32 bits are the count, and they were read into the
    // low bits of the version. The cast recovers them, and the header in memory becomes one of the
    // current form.
    header = {SmCompoundHeader::CurrentVersion, static_cast<std::uint32_t>(header.version)};
    std::vector<SmOldCompoundEntry> oldEntries;
    // The entries of the old form follow directly after the count, so the offset is the size of
    // that one field and not of the whole header.
    ReadEntries<SmCompoundHeader>(file, sizeof header.count, header.count, oldEntries);
    const std::string directory = CmFile(file.GetPath()).GetDirectoryPath();
    entries.clear();
    // The order of the entries is kept. If a block file is missing, the exception leaves only the
    // entries converted so far.
    for (const SmOldCompoundEntry& old : oldEntries) entries.push_back(ConvertOldEntry(directory, old));
}

// The path for readers: it neither marks the file nor notes a change, so the index stays closed.
// Header and entries are filled before the marker is checked, so after an exception their content
// must not be used.
template <class Header, class Entry>
void LoadReadOnly(const CmColumnBank& column, const CmFile& path, const SmBlockFileSettings& settings, Header& header,
                  std::vector<Entry>& entries) {
    if (!path.IsRegular()) {
        // In an existing column a missing index is an error. In a new one it stands for an index
        // without entries, and no file is created for it.
        if (!column.IsNew()) ThrowNotFound<Header>(path);
        header = {};
        return entries.clear();
    }
    const CmRandomAccessFile file = Open(path, SmOpenMode::OpenExisting, SmAccess::Read, settings);
    ReadIndex(file, SmAccess::Read, header, entries);
    // The marker is checked after the content, so a file with both faults is reported with the
    // wrong size or count.
    CheckClosed(file);
}

}  // namespace

// The operations that change one index file.
template <class Header, class Entry>
class CmColumnBank::CmIndexWriter {
public:
    // A writer is created for a single operation and holds no state between calls. It refers to
    // the column, which must outlive it.
    CmIndexWriter(CmColumnBank& column, const std::string& name)
        : mColumn(column), mName(name), mPath(column.GetFile(name)) {}

    // Prepares the index for a writer, using the table's open counts to decide how much is needed:
    // nothing, just the "OPEN" marker, or reading the file as well. The allocator learns of space
    // that a new file takes, and of the growth that the next save brings to a compound index in
    // the old form.
    void Load(IFileSpace& allocator, const SmBlockFileSettings& settings, Header& header, std::vector<Entry>& entries,
              std::uint64_t openCount, std::uint64_t readOnlyCount) {
        if (!mPath.IsRegular()) {
            CheckMissingOrRegular(mPath);
            // Users who have the table open rely on the file, so its absence is an error for them
            // unless the column is new. Without users it is created again.
            if (openCount != 0 && !mColumn.IsNew()) ThrowNotFound<Header>(mPath);
            header = {};
            entries.clear();
            return Create(allocator, settings);
        }
        // With 3 openings of which 2 are read-only, one writer exists; with 3 of 3 there are only
        // readers. An existing writer has already marked the file "OPEN", so checking it for
        // "CLOS" again would fail.
        const bool hasWriter = openCount != 0 && openCount != readOnlyCount;
        if (hasWriter) return;

        mColumn.BeginChange();
        const CmRandomAccessFile file = Open(mPath, SmOpenMode::OpenExisting, SmAccess::ReadWrite, settings);
        // If readers have the table open, the entries in memory are in use and stay untouched.
        // Only the first user of all reads the file.
        if (openCount == 0) ReadIndex(file, SmAccess::ReadWrite, header, entries);
        CheckClosed(file);
        // Noted before the write, so that a marker write that fails partway is still counted as a
        // change to the file.
        NoteWritten();
        // The marker is replaced in place and does not change the size, so this value also serves
        // as the old size in the report to the allocator below.
        const std::uint64_t size = file.GetSize();
        try {
            file.WriteAt(size - MarkerSize, OpenMarker, MarkerSize);
            // The caller may change block files as soon as this returns. If "OPEN" were still in a
            // cache, a power cut could leave a "CLOS" on the disk that vouches for the wrong
            // records.
            if (IsPrimary) file.Sync();
        } catch (const CmError& cause) {
            ThrowMarkerError(cause);
        }
        // The save will write a compound index of the old form in the current, longer one.
        if (std::is_same_v<Header, SmCompoundHeader>)
            allocator.ReportResize(size, EmptyIndexSize<Header> + entries.size() * sizeof(Entry));
    }

    // Writes the first header.count entries and closes the index. Exceptions from the file
    // operations are turned into false, and the file may then be left unfinished.
    bool Save(const SmBlockFileSettings& settings, const Header& header, const std::vector<Entry>& entries) {
        // Refused before the file is touched, because the write below would otherwise read beyond
        // the end of the vector.
        if (header.count > entries.size()) return false;
        const std::size_t bytes = header.count * sizeof(Entry);
        try {
            CheckMissingOrRegular(mPath);
            mColumn.BeginChange();
            // The opening below creates a missing file, so the directory has a new name to sync
            // and not just new content.
            if (!mPath.IsRegular()) mColumn.mUnsynced.NoteNamesChanged();
            NoteWritten();
            CmRandomAccessFile file = Open(mPath, SmOpenMode::OpenOrCreate, SmAccess::Write, settings);
            const std::uint64_t oldSize = file.GetSize(), size = EmptyIndexSize<Header> + bytes;
            // The old content is overwritten instead of truncated first. Otherwise another file could take the space on
            // a full disk, and some file systems would flush the file when it is closed.
            const auto write = [&](const char* marker) {
                file.WriteAt(0, {{&header, sizeof header}, {entries.data(), bytes}, {marker, MarkerSize}});
                // Cutting comes after writing, so the new content is in place before the old tail
                // goes. Without the cut, the file would end in an old marker and its size would
                // not match the count.
                if (oldSize > size) file.SetSize(size);
            };
            // An index that fits a sector gets its entries and its "CLOS" in one write, which spares a sync.
            const bool fitsSector = size <= SectorSize;
            // An index of exactly 512 bytes still fits, one of 513 does not. The longer one could
            // be torn by a power cut, so it keeps "OPEN" until its entries are written.
            if (!fitsSector) {
                write(OpenMarker);
                // Puts the entries on the disk before "CLOS" is written. Without this, the disk
                // could receive the marker first and vouch for entries that are not there.
                if (IsPrimary) file.Sync();
            }
            // This must happen before either branch below, because the primary "CLOS" declares the
            // records in the other files complete.
            if (IsPrimary) mColumn.mUnsynced.Sync(mColumn.GetDirectory(), /*hasRecords=*/header.count != 0);
            // "CLOS" itself may reach the disk later, because a power cut then costs only a repair.
            if (fitsSector)
                write(ClosedMarker);
            else
                file.WriteAt(size - MarkerSize, ClosedMarker, MarkerSize);
            // Closed inside the try block, so that an exception from closing also makes the save
            // fail.
            file.Close();
            return true;
        } catch (const CmError&) {
            return false;
        }
    }

    // Kept apart from Delete because a save that removes an empty secondary index has no allocator
    // to report to.
    void DeleteIfPresent() {
        if (mPath.GetState() == SmFileState::Missing) return;
        mColumn.DeleteFile(mName);
        // If a power cut brought the deleted index back, its "CLOS" would vouch for files that have changed since.
        if (IsPrimary) mColumn.GetDirectory().Sync();
    }

    // Gives back the same amount that Create reserves for an empty index, whether or not the file
    // was still there. An exception during the deletion leaves the reserved space unchanged.
    void Delete(IFileSpace& allocator) {
        DeleteIfPresent();
        allocator.ReleaseSpace(EmptyIndexSize<Header>);
    }

private:
    // Known at compile time but used in plain ifs, so the code in both branches has to compile for
    // each header type.
    static constexpr bool IsPrimary = std::is_same_v<Header, SmPrimaryHeader>;
    static constexpr bool IsSecondary = std::is_same_v<Header, SmSecondaryHeader>;

    // The primary index is not noted here, because it is synced when it is saved.
    void NoteWritten() {
        if (!IsPrimary) mColumn.mUnsynced.NoteWritten(mName);
    }

    // The space is reserved last, so a creation that fails leaves the allocator's numbers as they
    // were.
    void Create(IFileSpace& allocator, const SmBlockFileSettings& settings) {
        mColumn.BeginChange();
        // Without its primary index, an existing column has no proof of what reached the disk.
        // Noting everything makes the next save of the primary index sync all files before it
        // vouches for them.
        if (IsPrimary && !mColumn.IsNew()) mColumn.mUnsynced.NoteEverything();
        const CmRandomAccessFile file = Open(mPath, SmOpenMode::CreateNew, SmAccess::Write, settings);
        // Noted only once the file has been opened, so a failed creation leaves no note about a
        // file that does not exist.
        if (!IsPrimary) mColumn.mUnsynced.NoteNewIndex(mName);
        try {
            WriteEmptyIndex(file);
        } catch (const CmError&) {
            // An exception from the cleanup is dropped so that the caller gets the original error,
            // which the throw below passes on.
            try {
                mColumn.DeleteFile(mName);
            } catch (const CmError&) {
                // What remains is refused by the next load.
            }
            throw;
        }
        allocator.AllocateSpace(EmptyIndexSize<Header>);
    }

    // Writes the header and then "OPEN" right behind it, with no entries between. The file stays
    // unfinished until the first save.
    void WriteEmptyIndex(const CmRandomAccessFile& file) {
        const Header header;
        try {
            file.WriteAt(0, &header, sizeof header);
        } catch (const CmError& cause) {
            const char* const step = IsSecondary ? "Error writing empty header to " : "Error writing header of ";
            NM_THROW(CmFileError, step + Describe<Header>(mPath.GetPath()) + "!", CmFileError::WriteFile, cause);
        }
        try {
            // There is no "CLOS" on the disk that this would have to replace, so it is not synced.
            file.WriteAt(sizeof header, OpenMarker, MarkerSize);
        } catch (const CmError& cause) {
            ThrowMarkerError(cause);
        }
    }

    // Shared by Load and WriteEmptyIndex, so a failed marker gives the same message for an
    // existing file and a new one. The original error is attached as the cause.
    [[noreturn]] void ThrowMarkerError(const CmError& cause) const {
        const char* const step = IsSecondary ? "Error writing end marker to " : "Error writing end marker of ";
        NM_THROW(CmFileError, step + Describe<Header>(mPath.GetPath()) + "!", CmFileError::WriteFile, cause);
    }

    CmColumnBank& mColumn;
    const std::string mName;
    const CmFile mPath;
};

// A missing file is an error here, so callers that accept one must test for it first. File errors
// are passed on as CmDatabaseError with the original as the cause, while false just means that the
// marker is not "CLOS".
bool CmColumnBank::VerifyTableIntegrity(const CmFile& file, const SmBlockFileSettings& settings) {
    try {
        CheckMissingOrRegular(file);
        return EndsClosed(Open(file, SmOpenMode::OpenExisting, SmAccess::Read, settings));
    } catch (const CmError& cause) {
        NM_THROW(CmDatabaseError, "Error verifying table file!", cause);
    }
}

void CmColumnBank::LoadPrimaryTableReadOnly(const SmBlockFileSettings& settings, SmPrimaryHeader& header,
                                            std::vector<SmPrimaryEntry>& entries) const {
    LoadReadOnly(*this, GetFile(PrimaryIndexFileName), settings, header, entries);
}

// Must be called before the records of the column are changed, because it puts the "OPEN" marker
// of the primary index on the disk.
void CmColumnBank::LoadPrimaryTableReadWrite(IFileSpace& allocator, const SmBlockFileSettings& settings,
                                             SmPrimaryHeader& header, std::vector<SmPrimaryEntry>& entries,
                                             std::uint64_t openCount, std::uint64_t readOnlyCount) {
    CmPrimaryWriter(*this, PrimaryIndexFileName).Load(allocator, settings, header, entries, openCount, readOnlyCount);
}

// To be called after the other indexes and the block files have been written, since it syncs the
// changes noted so far and then closes the column's index.
bool CmColumnBank::SavePrimaryTable(const SmBlockFileSettings& settings, const SmPrimaryHeader& header,
                                    const std::vector<SmPrimaryEntry>& entries) {
    return CmPrimaryWriter(*this, PrimaryIndexFileName).Save(settings, header, entries);
}

// A new column needs no primary index yet, so it counts as intact without any file being opened.
bool CmColumnBank::VerifyPrimaryTableIntegrity(const SmBlockFileSettings& settings) const {
    return IsNew() || VerifyTableIntegrity(GetFile(PrimaryIndexFileName), settings);
}

void CmColumnBank::DeletePrimaryTable(IFileSpace& allocator) {
    // If the deletion throws, the next step is skipped and the failed write stays remembered,
    // since the old index may still be there.
    CmPrimaryWriter(*this, PrimaryIndexFileName).Delete(allocator);
    // The index is deleted so that the column is rebuilt from its block files. A write that failed earlier must not
    // make that repair fail.
    mUnsynced.ForgetLostWrite();
}

// The number selects one of the column's secondary index files; apart from that, this follows the
// same path as the other two kinds.
void CmColumnBank::LoadSecondaryTableReadOnly(const SmBlockFileSettings& settings, SmSecondaryHeader& header,
                                              std::vector<SmSecondaryEntry>& entries, std::uint32_t number) const {
    LoadReadOnly(*this, GetFile(GetSecondaryIndexFileName(number)), settings, header, entries);
}

void CmColumnBank::LoadSecondaryTableReadWrite(IFileSpace& allocator, const SmBlockFileSettings& settings,
                                               SmSecondaryHeader& header, std::vector<SmSecondaryEntry>& entries,
                                               std::uint64_t openCount, std::uint64_t readOnlyCount,
                                               std::uint32_t number) {
    CmSecondaryWriter(*this, GetSecondaryIndexFileName(number))
        .Load(allocator, settings, header, entries, openCount, readOnlyCount);
}

bool CmColumnBank::SaveSecondaryTable(const SmBlockFileSettings& settings, const SmSecondaryHeader& header,
                                      const std::vector<SmSecondaryEntry>& entries, std::uint32_t number) {
    CmSecondaryWriter writer(*this, GetSecondaryIndexFileName(number));
    // The vector decides here and not header.count: when it is empty, the file is removed and the
    // header is not used.
    if (!entries.empty()) return writer.Save(settings, header, entries);
    try {
        // A file that is already missing counts as success, so saving an empty index twice returns
        // true both times.
        writer.DeleteIfPresent();
        return true;
    } catch (const CmError&) {
        return false;
    }
}

// Unlike the checks of the other two kinds, this makes no exception for a new column: a missing
// file is an error. Failures arrive as CmSecondaryTableError, so the caller can tell them from
// those of the other indexes.
bool CmColumnBank::VerifySecondaryTableIntegrity(const SmBlockFileSettings& settings, std::uint32_t number) const {
    try {
        const CmFile file = GetFile(GetSecondaryIndexFileName(number));
        if (!file.IsRegular())
            NM_THROW(CmFileError, "Secondary table file does not exist as a regular file!", CmFileError::WrongKind);
        return EndsClosed(Open(file, SmOpenMode::OpenExisting, SmAccess::Read, settings));
    } catch (const CmError& cause) {
        NM_THROW(CmSecondaryTableError, "Error verifying secondary table file!", CmSecondaryTableError::Verify, cause);
    }
}

// Collects what is readable for a repair, without checking the marker or the stored count. The
// result is empty if the file is missing, too short for a header or fails with a CmFileError;
// other errors reach the caller.
std::vector<SmSecondaryEntry> CmColumnBank::SalvageSecondaryTable(const SmBlockFileSettings& settings,
                                                                  std::uint32_t number) const {
    std::vector<SmSecondaryEntry> entries;
    try {
        const CmFile path = GetFile(GetSecondaryIndexFileName(number));
        if (!path.IsRegular()) return entries;
        const CmRandomAccessFile file = Open(path, SmOpenMode::OpenExisting, SmAccess::Read, settings);
        const std::uint64_t size = file.GetSize();
        if (size < sizeof(SmSecondaryHeader)) return entries;
        // The number of entries follows from the size alone, because the count may be damaged.
        // Bytes left over at the end, too few for a whole entry, are ignored.
        entries.resize((size - sizeof(SmSecondaryHeader)) / sizeof(SmSecondaryEntry));
        const std::size_t bytes =
            file.ReadAt(sizeof(SmSecondaryHeader), entries.data(), entries.size() * sizeof(SmSecondaryEntry));
        // After a short read, the entries at the end of the vector are incomplete or still zero,
        // so they are removed.
        entries.resize(bytes / sizeof(SmSecondaryEntry));
    } catch (const CmFileError&) {
        entries.clear();
    }
    return entries;
}

// Returns the space of an empty index to the allocator, which SaveSecondaryTable does not do when
// it removes the file.
void CmColumnBank::DeleteSecondaryTable(IFileSpace& allocator, std::uint32_t number) {
    CmSecondaryWriter(*this, GetSecondaryIndexFileName(number)).Delete(allocator);
}

// An index in the old form is converted in memory at each such load; the file keeps its form until
// a writer saves it.
void CmColumnBank::LoadCompoundTableReadOnly(const SmBlockFileSettings& settings, SmCompoundHeader& header,
                                             std::vector<SmCompoundEntry>& entries) const {
    LoadReadOnly(*this, GetCompoundTableFile(), settings, header, entries);
}

// Besides marking the file, this tells the allocator the size that a save would give it. For a
// file just read in the current form, both reported sizes are equal, because the size check has
// already tied the count to the file's length.
void CmColumnBank::LoadCompoundTableReadWrite(IFileSpace& allocator, const SmBlockFileSettings& settings,
                                              SmCompoundHeader& header, std::vector<SmCompoundEntry>& entries,
                                              std::uint64_t openCount, std::uint64_t readOnlyCount) {
    CmCompoundWriter(*this, CompoundIndexFileName).Load(allocator, settings, header, entries, openCount, readOnlyCount);
}

bool CmColumnBank::SaveCompoundTable(const SmBlockFileSettings& settings, const SmCompoundHeader& header,
                                     const std::vector<SmCompoundEntry>& entries) {
    return CmCompoundWriter(*this, CompoundIndexFileName).Save(settings, header, entries);
}

// As with the primary index, a new column passes without a file, and an existing one has to have a
// file that ends in "CLOS".
bool CmColumnBank::VerifyCompoundTableIntegrity(const SmBlockFileSettings& settings) const {
    return IsNew() || VerifyTableIntegrity(GetCompoundTableFile(), settings);
}

// Unlike the deletion of the primary index, this is not synced at once and leaves the memory of
// failed writes alone, because this index does not vouch for other files.
void CmColumnBank::DeleteCompoundTable(IFileSpace& allocator) {
    CmCompoundWriter(*this, CompoundIndexFileName).Delete(allocator);
}

}  // namespace NmDatabase
