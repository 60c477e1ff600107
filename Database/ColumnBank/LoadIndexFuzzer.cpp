// Any bytes as each of the three index files: a file that loads is saved with the same bytes, and one that does not
// load stays as it is.
#include <cstdlib>
#include <string>

#include "Database/ColumnBank/IndexFile.h"
#include "Database/ColumnBank/ParentForTests.h"
#include "Testing/FaultyFiles.h"

using namespace NmDatabase;

namespace {

void Check(bool holds) {
    // Aborting ends the process, so the handler in Try cannot swallow a failed check as it does a
    // CmError.
    if (!holds) std::abort();
}

// `loadAndSave` returns false if it has converted the file.
template <class LoadAndSave>
void Try(const std::string& path, const std::string& bytes, const LoadAndSave& loadAndSave) {
    // A CmError from loading falls through to the comparison, so refused files are compared as
    // well as saved ones. Only a false result skips it.
    NmTesting::WriteText(path, bytes);
    try {
        if (!loadAndSave()) return;
    } catch (const NmError::CmError&) {
    }
    Check(NmTesting::ReadText(path) == bytes);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const NmTesting::CmSkippedSyncs skippedSyncs;
    static NmTesting::SmColumnParent parent;
    const auto column = CmColumnBank::CreateAndOpen(parent, MediaColumnName, true);
    const std::string bytes(reinterpret_cast<const char*>(data), size), folder = column->GetPath() + "/";
    const SmBlockFileSettings settings;
    // Entries that name block 0 then find a block file, here one of five bytes.
    NmTesting::WriteText(folder + GetBlockFileName(0), "block");

    Try(folder + PrimaryIndexFileName, bytes, [&] {
        CmPrimaryIndexFile file(*column, settings);
        SmPrimaryHeader header;
        std::vector<SmPrimaryEntry> entries;
        // Verify and LoadReadOnly run on the same bytes before Load. If one of them throws a
        // CmError, the rest is skipped and the file must still be unchanged.
        file.Verify();
        file.LoadReadOnly(header, entries);
        file.Load(header, entries, SmIndexUse::Unused);
        Check(file.Save(header, entries));
        return true;
    });
    Try(folder + GetSecondaryIndexFileName(0), bytes, [&] {
        CmSecondaryIndexFile file(*column, settings, 0);
        SmSecondaryHeader header;
        std::vector<SmSecondaryEntry> entries;
        file.Load(header, entries, SmIndexUse::Unused);
        Check(file.Save(header, entries));
        return true;
    });
    Try(folder + CompoundIndexFileName, bytes, [&] {
        CmCompoundIndexFile file(*column, settings);
        SmCompoundHeader header;
        std::vector<SmCompoundEntry> entries, again;
        file.Load(header, entries, SmIndexUse::Unused);
        Check(file.Save(header, entries));
        // Reading the saved file again checks the entries even where the bytes may differ.
        file.LoadReadOnly(header, again);
        Check(again == entries);
        // These four bytes are CurrentVersion, -1, in the file. A file that begins otherwise has
        // the old form and is saved with a current header, so its bytes are not compared.
        return bytes.starts_with("\xFF\xFF\xFF\xFF");
    });
    return 0;
}
