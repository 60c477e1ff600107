// Remembers which files of a column folder have changed, so that they can be synced before "pindex.idx" gets "CLOS".
// Not thread-safe: only the operations that change a column use it, and their callers serialize them.
#pragma once

#include <functional>
#include <map>
#include <set>
#include <string>
#include <vector>

#include "Primitives/File/Directory.h"

namespace NmDatabase {

class CmUnsyncedFiles {
public:
    // The file was written, and is no longer being written.
    void NoteWritten(const std::string& name) {
        SmState& state = mFiles.try_emplace(name, SmState::Written).first->second;
        if (state != SmState::NewIndex) state = SmState::Written;
    }
    // The file is never synced before "CLOS". If a power cut takes it or a part of it, it has no "CLOS" of its own, and
    // is made again from the blocks.
    void NoteNewIndex(const std::string& name) {
        mFiles[name] = SmState::NewIndex;
        NoteNamesChanged();
    }
    // Nothing in the file has to survive a power cut before the next sync.
    void NoteNewBlock(const std::string& name) {
        mNewBlocks.insert(name);
        NoteNamesChanged();
    }
    bool IsNewBlock(const std::string& name) const { return mNewBlocks.contains(name); }
    // The file may be written at any time until NoteWritten or NoteDeleted is called for it.
    void NoteLent(const std::string& name) { mFiles[name] = SmState::Lent; }
    void NoteDeleted(const std::string& name) {
        mFiles.erase(name);
        mNewBlocks.erase(name);
        mDeleted = true;
        NoteNamesChanged();
    }
    void NoteNamesChanged() { mNamesChanged = true; }
    // Any file may be unsynced, for example because a process that was killed wrote it. The column's indexes are being
    // rebuilt from its files, so a write that was lost earlier no longer matters.
    void NoteEverything() {
        mEverything = true;
        mLostWrite = false;
    }
    // The system has reported that written data was lost. It does not do so twice.
    void NoteLostWrite() { mLostWrite = true; }
    void ForgetLostWrite() { mLostWrite = false; }

    // These throw NmFile::CmFileError.
    void CheckForLostWrite(const NmFile::CmDirectory& directory) const;
    // A column that never had records has none to lose, so nothing is synced for it.
    void Sync(const NmFile::CmDirectory& directory, bool hasRecords);
    // These two are for a caller that runs the steps of Sync in several threads.
    std::vector<std::function<void()>> ListSyncs(const NmFile::CmDirectory& directory) const;
    void NoteSynced();

private:
    enum class SmState { Written, Lent, NewIndex };

    std::map<std::string, SmState> mFiles;
    std::set<std::string> mNewBlocks;
    bool mNamesChanged = false;
    bool mDeleted = false;
    bool mEverything = false;
    bool mLostWrite = false;
};

}  // namespace NmDatabase
