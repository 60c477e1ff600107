/*
 * Loads, marks, rewrites and deletes the index files of a column through one template for the
 * three kinds of index. A load copies the header and entries into the caller's memory and checks
 * the end marker; a load for a writer then overwrites that marker with "OPEN". A save writes the
 * memory back and normally ends the file in "CLOS" again, so a file abandoned in between is
 * refused by the next load. Changes are noted in the column's mUnsynced, which its index files
 * share. A direct save of the primary index syncs what is noted there before it writes "CLOS", so
 * the other files must be saved first.
 */
#include "Database/ColumnBank/IndexFile.h"

#include <cstring>
#include <type_traits>

#include "Database/Bank/CountedChange.h"
#include "Database/ColumnBank/JointSave.h"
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

// These constants are tested in plain ifs and not in "if constexpr", so both branches must compile
// for each of the three header types.
template <class Header>
constexpr bool IsPrimary = std::is_same_v<Header, SmPrimaryHeader>;
template <class Header>
constexpr bool IsSecondary = std::is_same_v<Header, SmSecondaryHeader>;

// The name returned here both locates the file in the column and identifies it in the column's
// list of unsynced changes. The number is ignored unless the index is secondary.
template <class Header>
std::string GetFileName(std::uint32_t number) {
    if (IsSecondary<Header>) return GetSecondaryIndexFileName(number);
    return IsPrimary<Header> ? PrimaryIndexFileName : CompoundIndexFileName;
}

// How messages name the index.
template <class Header>
std::string Describe(const std::string& path) {
    const char* const kind = IsPrimary<Header> ? "primary" : IsSecondary<Header> ? "secondary" : "compound";
    return std::string(kind) + " table file '" + path + "'";
}

template <class Header>
[[noreturn]] void ThrowNotFound(const CmFile& path) {
    NM_THROW(CmFileError, "Could not find " + Describe<Header>(path.GetPath()) + "!", CmFileError::WrongKind);
}

// Opening a named pipe would block until another process opens it too.
void CheckMissingOrRegular(const CmFile& path) {
    if (!path.IsRegular() && path.GetState() != SmFileState::Missing)
        NM_THROW(CmFileError, "'" + path.GetPath() + "' exist but is not a regular file!", CmFileError::WrongKind);
}

// Looks at the last MarkerSize bytes and nothing else, so a true result says nothing about the
// header or the entries. A file too short for a marker throws instead of returning false.
bool EndsClosed(const CmRandomAccessFile& file) {
    const std::uint64_t size = file.GetSize();
    if (size < MarkerSize)
        NM_THROW(CmFileError, "Failed to seek file position in '" + file.GetPath() + "'!", CmFileError::Seek);
    char marker[MarkerSize];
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
    // A file shorter than its header shows up as a short read, so the byte count has to be
    // compared; the absence of an exception is not enough.
    if (file.ReadAt(0, &header, sizeof header) != sizeof header)
        NM_THROW(CmFileError, "Error reading header of " + Describe<Header>(file.GetPath()) + "!",
                 CmFileError::ReadFile);
}

// The count is checked against the file's size before any memory is allocated.
template <class Header, class Entry>
void ReadEntries(const CmRandomAccessFile& file, std::uint64_t offset, std::uint32_t count,
                 std::vector<Entry>& entries) {
    // The count is widened before the multiplication, so a large count from a damaged file cannot
    // wrap around in 32 bits and match the file's size by accident.
    const std::uint64_t bytes = std::uint64_t{count} * sizeof(Entry);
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
    // These two checks apply to writers only. A reader gets the entries even if the counters
    // disagree.
    if (access == SmAccess::ReadWrite) {
        if (header.count == 0 && header.recordCount != 0)
            NM_THROW(CmIntegrityError, "Primary table file '" + file.GetPath() + "' has invalid record counter!",
                     CmIntegrityErrorCode::InvalidState);
        // An entry stands for at least one record: 5 entries with 3 records are refused, 5 entries
        // with 5 records pass.
        if (header.recordCount < header.count)
            NM_THROW(CmIntegrityError, "Primary table file '" + file.GetPath() + "' has more elements than records!",
                     CmIntegrityErrorCode::InvalidState);
    }
    ReadEntries<SmPrimaryHeader>(file, sizeof header, header.count, entries);
}

void ReadIndex(const CmRandomAccessFile& file, std::uint32_t, SmSecondaryHeader& header,
               std::vector<SmSecondaryEntry>& entries) {
    ReadHeader(file, header);
    // Save deletes a secondary index that has no entries, so a stored count of zero is treated as
    // damage.
    if (header.count == 0)
        NM_THROW(CmIntegrityError, "Empty secondary table file '" + file.GetPath() + "' found!",
                 CmIntegrityErrorCode::InvalidState);
    ReadEntries<SmSecondaryHeader>(file, sizeof header, header.count, entries);
}

// While this old form was in use, every block file ended in four bytes that are not record data.
SmCompoundEntry ConvertOldEntry(const std::string& directory, const SmOldCompoundEntry& old) {
    try {
        // The old entry has no size, so it is taken from the block file: a file of 1004 bytes
        // gives 1000 bytes of record data after the four-byte ending is subtracted.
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
    // The first bytes decide between three cases: a number below the current version is an error,
    // the current version is read directly, and a larger number means the old form, which has no
    // version field.
    if (header.version < SmCompoundHeader::CurrentVersion)
        NM_THROW(CmFileError, "Wrong file format version in compound table file '" + file.GetPath() + "'!",
                 CmFileError::ReadFile);
    if (header.version == SmCompoundHeader::CurrentVersion)
        return ReadEntries<SmCompoundHeader>(file, sizeof header, header.count, entries);

    // The old form starts with its 32-bit count. Those bytes were read as part of the version, and
    // the cast gets them back. The new header must be built before the entries are read, because
    // it supplies the count.
    header = {SmCompoundHeader::CurrentVersion, static_cast<std::uint32_t>(header.version)};
    std::vector<SmOldCompoundEntry> oldEntries;
    ReadEntries<SmCompoundHeader>(file, sizeof header.count, header.count, oldEntries);
    const std::string directory = CmFile(file.GetPath()).GetDirectoryPath();
    entries.clear();
    for (const SmOldCompoundEntry& old : oldEntries) entries.push_back(ConvertOldEntry(directory, old));
}

}  // namespace

// The settings are kept by reference, so they must outlive this object just like the column. mFile
// is built from mName, so mName has to stay declared before it.
template <class Header, class Entry>
CmIndexFile<Header, Entry>::CmIndexFile(CmColumnBank& column, const SmBlockFileSettings& settings, std::uint32_t number)
    : mColumn(column), mSettings(settings), mName(GetFileName<Header>(number)), mFile(column.GetFile(mName)) {}

template <class Header, class Entry>
CmRandomAccessFile CmIndexFile<Header, Entry>::Open(std::uint32_t openMode, std::uint32_t access) const {
    CmRandomAccessFile file(mFile.GetPath(), openMode, access);
    file.SetTransferLimits(mSettings.indexFiles.read, mSettings.indexFiles.write);
    return file;
}

// The primary index is not noted, because it vouches for the others.
template <class Header, class Entry>
void CmIndexFile<Header, Entry>::NoteWritten() {
    if (!IsPrimary<Header>) mColumn.mUnsynced.NoteWritten(mName);
}

// Leaves the file as it is, so the index can be loaded this way repeatedly. If it throws, the
// header and the entries may already have been overwritten, because the marker is checked last.
template <class Header, class Entry>
void CmIndexFile<Header, Entry>::LoadReadOnly(Header& header, std::vector<Entry>& entries) const {
    if (!mFile.IsRegular()) {
        // A missing index is normal only in a new column, which then appears as an empty one.
        if (!mColumn.IsNew()) ThrowNotFound<Header>(mFile);
        header = {};
        return entries.clear();
    }
    const CmRandomAccessFile file = Open(SmOpenMode::OpenExisting, SmAccess::Read);
    ReadIndex(file, SmAccess::Read, header, entries);
    CheckClosed(file);
}

// The file must still end in "CLOS" here, so this may be called only when no other writer has it
// open. A second call before the next save would find "OPEN" and throw.
template <class Header, class Entry>
void CmIndexFile<Header, Entry>::Load(Header& header, std::vector<Entry>& entries, SmIndexUse use) {
    if (!mFile.IsRegular()) {
        CheckMissingOrRegular(mFile);
        if (use == SmIndexUse::HasReaders && !mColumn.IsNew()) ThrowNotFound<Header>(mFile);
        header = {};
        entries.clear();
        return Create();
    }
    mColumn.BeginChange();
    const CmRandomAccessFile file = Open(SmOpenMode::OpenExisting, SmAccess::ReadWrite);
    // With readers present, the caller's entries are already in use and must not be replaced, but
    // the marker below is still checked and changed.
    if (use == SmIndexUse::Unused) ReadIndex(file, SmAccess::ReadWrite, header, entries);
    CheckClosed(file);
    NoteWritten();
    // The sync belongs inside the try block: a marker that was written but could not be synced is
    // reported as the same marker error.
    try {
        file.WriteAt(file.GetSize() - MarkerSize, OpenMarker, MarkerSize);
        // The primary index needs its "OPEN" on the disk before any record changes. Otherwise a
        // power cut could leave the old "CLOS" next to changed block files.
        if (IsPrimary<Header>) file.Sync();
    } catch (const CmError& cause) {
        ThrowMarkerError(cause);
    }
}

// Writes a default header followed directly by "OPEN", so the new file is not accepted as closed
// until a save has completed it.
template <class Header, class Entry>
void CmIndexFile<Header, Entry>::Create() {
    mColumn.BeginChange();
    // When the primary index is missing from an existing column, nothing tells which files reached
    // the disk, so the next save has to sync all of them.
    if (IsPrimary<Header> && !mColumn.IsNew()) mColumn.mUnsynced.NoteEverything();
    const CmRandomAccessFile file = Open(SmOpenMode::CreateNew, SmAccess::Write);
    if (!IsPrimary<Header>) mColumn.mUnsynced.NoteNewIndex(mName);
    try {
        // This object lives inside the try block, so it is already destroyed when the handler
        // below deletes the file.
        const CmCountedChange counted(mColumn, mFile);
        const Header header;
        try {
            file.WriteAt(0, &header, sizeof header);
        } catch (const CmError& cause) {
            const char* const step =
                IsSecondary<Header> ? "Error writing empty header to " : "Error writing header of ";
            NM_THROW(CmFileError, step + Describe<Header>(mFile.GetPath()) + "!", CmFileError::WriteFile, cause);
        }
        try {
            // There is no "CLOS" on the disk that this would have to replace, so it is not synced.
            file.WriteAt(sizeof header, OpenMarker, MarkerSize);
        } catch (const CmError& cause) {
            ThrowMarkerError(cause);
        }
    } catch (const CmError&) {
        try {
            mColumn.DeleteFile(mName);
        } catch (const CmError&) {
            // What remains is refused by the next load.
        }
        throw;
    }
}

template <class Header, class Entry>
void CmIndexFile<Header, Entry>::ThrowMarkerError(const CmError& cause) const {
    const char* const step = IsSecondary<Header> ? "Error writing end marker to " : "Error writing end marker of ";
    NM_THROW(CmFileError, step + Describe<Header>(mFile.GetPath()) + "!", CmFileError::WriteFile, cause);
}

// Errors inside the try block become a false result, so callers must check it. After a failure the
// file may be left with "OPEN" or partly written, and the next load then has to refuse it.
template <class Header, class Entry>
bool CmIndexFile<Header, Entry>::Save(const Header& header, const std::vector<Entry>& entries) {
    // Entries beyond header.count are allowed and are not written. A count above the vector's size
    // would make the write read past its end.
    if (header.count > entries.size()) return false;
    const std::size_t bytes = header.count * sizeof(Entry);
    try {
        // The check above has already ensured that header.count is zero here.
        if (IsSecondary<Header> && entries.empty()) {
            Delete();
            return true;
        }
        CheckMissingOrRegular(mFile);
        mColumn.BeginChange();
        // Opening a missing file will create it, which changes the directory as well as the file,
        // so both are noted. The notes come before the write, so that a write failing halfway is
        // covered too.
        if (!mFile.IsRegular()) mColumn.mUnsynced.NoteNamesChanged();
        NoteWritten();
        const CmCountedChange counted(mColumn, mFile);
        CmRandomAccessFile file = Open(SmOpenMode::OpenOrCreate, SmAccess::Write);
        const std::uint64_t oldSize = file.GetSize(), size = EmptyIndexSize<Header> + bytes;
        // The old content is overwritten instead of truncated first. Otherwise another file could take the space on a
        // full disk, and some file systems would flush the file when it is closed.
        const auto write = [&](const char* marker) {
            file.WriteAt(0, {{&header, sizeof header}, {entries.data(), bytes}, {marker, MarkerSize}});
            // The file is cut only after the new content is in place. If the old size was 900 and
            // the new one is 600, the last 300 bytes go; a longer index simply extends the file.
            if (oldSize > size) file.SetSize(size);
        };
        // In a joint save the primary index is left ending in "OPEN" and its open file is handed
        // over. True then means that the entries were written, not that "CLOS" was. An index
        // without entries takes the direct path below.
        if (IsPrimary<Header> && mColumn.mJointSave != nullptr && header.count != 0) {
            mColumn.CheckForLostRecords();
            write(OpenMarker);
            mColumn.mJointSave->Take(mColumn, std::move(file));
            return true;
        }
        // An index that fits a sector gets its entries and its "CLOS" in one write, which spares a sync.
        const bool fitsSector = size <= SectorSize;
        // A larger index may reach the disk in pieces, so it is first written with "OPEN". For the
        // primary index this is synced, so "CLOS" cannot get to the disk before the entries it
        // covers.
        if (!fitsSector) {
            write(OpenMarker);
            if (IsPrimary<Header>) file.Sync();
        }
        // The primary "CLOS" vouches for the whole column, so the other changed files must be on
        // the disk before either branch below writes it.
        if (IsPrimary<Header>) mColumn.mUnsynced.Sync(mColumn.GetDirectory(), /*hasRecords=*/header.count != 0);
        // "CLOS" itself may reach the disk later, because a power cut then costs only a repair.
        if (fitsSector)
            write(ClosedMarker);
        else
            file.WriteAt(size - MarkerSize, ClosedMarker, MarkerSize);
        file.Close();
        return true;
    } catch (const CmError&) {
        return false;
    }
}

// A new column may have no primary or compound index yet, which counts as intact. A secondary
// index is always opened, even in a new column.
template <class Header, class Entry>
bool CmIndexFile<Header, Entry>::Verify() const {
    CheckMissingOrRegular(mFile);
    return (!IsSecondary<Header> && mColumn.IsNew()) || EndsClosed(Open(SmOpenMode::OpenExisting, SmAccess::Read));
}

template <class Header, class Entry>
void CmIndexFile<Header, Entry>::Delete() {
    if (mFile.GetState() != SmFileState::Missing) {
        mColumn.DeleteFile(mName);
        // If a power cut brought the deleted index back, its "CLOS" would vouch for files that have changed since.
        if (IsPrimary<Header>) mColumn.GetDirectory().Sync();
    }
    // Without the primary index, the column is rebuilt from its block files. A write that failed earlier must not make
    // that repair fail.
    if (IsPrimary<Header>) mColumn.mUnsynced.ForgetLostWrite();
}

// Ignores both the marker and the count in the header, since either may be damaged, and derives
// the number of entries from the file's size.
template <class Header, class Entry>
std::vector<Entry> CmIndexFile<Header, Entry>::Salvage() const {
    std::vector<Entry> entries;
    try {
        if (!mFile.IsRegular()) return entries;
        const CmRandomAccessFile file = Open(SmOpenMode::OpenExisting, SmAccess::Read);
        const std::uint64_t size = file.GetSize();
        if (size < sizeof(Header)) return entries;
        // The division drops an incomplete entry at the end. If entries took 12 bytes and 40 bytes
        // followed the header, 3 entries would be kept and 4 bytes ignored.
        entries.resize((size - sizeof(Header)) / sizeof(Entry));
        const std::size_t bytes = file.ReadAt(sizeof(Header), entries.data(), entries.size() * sizeof(Entry));
        // A read that stops early leaves zeroed entries at the end of the vector, so it is cut to
        // those that were read completely.
        entries.resize(bytes / sizeof(Entry));
    } catch (const CmFileError&) {
        entries.clear();
    }
    return entries;
}

// The member functions are defined in this file and not in the header, so other files can link
// only against the kinds instantiated here.
template class CmIndexFile<SmPrimaryHeader, SmPrimaryEntry>;
template class CmIndexFile<SmSecondaryHeader, SmSecondaryEntry>;
template class CmIndexFile<SmCompoundHeader, SmCompoundEntry>;

}  // namespace NmDatabase
