// One index file of a column: "pindex.idx", "cindex.idx" or one of "sindexN.idx". doc/database-index-files.md has the
// bytes. The table layer keeps the entries in memory and counts who uses them.
//
// The column bank must outlive the object, and its rules for callers and locks hold here too. Failures throw
// NmFile::CmFileError or NmError::CmIntegrityError.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "Database/ColumnBank/ColumnBank.h"

namespace NmDatabase {

enum class SmIndexUse { Unused, HasReaders };

// Instantiated for the three kinds of index in IndexFile.cpp.
template <class Header, class Entry>
class CmIndexFile {
public:
    // Only a secondary index has a number.
    CmIndexFile(CmColumnBank& column, const SmBlockFileSettings& settings, std::uint32_t number = 0);

    const NmFile::CmFile& GetFile() const { return mFile; }
    // Replaces the header and the entries. It refuses a file that does not end in "CLOS", and converts a compound index
    // of the old form in memory.
    void LoadReadOnly(Header& header, std::vector<Entry>& entries) const;
    // The same for the first writer. It marks the file "OPEN", which is on the disk when this returns if the index is
    // the primary one, or creates it if it is missing. If there are readers, the entries stay as they are, and a
    // missing file is an error.
    void Load(Header& header, std::vector<Entry>& entries, SmIndexUse use);
    // Rewrites the file with "CLOS". Throws nothing and returns false if it failed. A secondary index without entries
    // is deleted instead.
    //
    // The "CLOS" of the primary index vouches for the records of the whole column, so save that index last. The block
    // files that have changed since its last save are synced first; if the load created it, as in a repair, all files.
    [[nodiscard]] bool Save(const Header& header, const std::vector<Entry>& entries);
    // Returns true if the file ends in "CLOS".
    bool Verify() const;
    // A missing file is not an error. Durable for the primary index.
    void Delete();
    // Returns the entries that can be read in a damaged or unfinished file. Any of them may be wrong.
    std::vector<Entry> Salvage() const;

private:
    NmFile::CmRandomAccessFile Open(std::uint32_t openMode, std::uint32_t access) const;
    void NoteWritten();
    void Create();
    [[noreturn]] void ThrowMarkerError(const NmError::CmError& cause) const;

    CmColumnBank& mColumn;
    const SmBlockFileSettings& mSettings;
    const std::string mName;
    const NmFile::CmFile mFile;
};

using CmPrimaryIndexFile = CmIndexFile<SmPrimaryHeader, SmPrimaryEntry>;
using CmSecondaryIndexFile = CmIndexFile<SmSecondaryHeader, SmSecondaryEntry>;
using CmCompoundIndexFile = CmIndexFile<SmCompoundHeader, SmCompoundEntry>;

}  // namespace NmDatabase
