// Makes the saves of several columns wait for the disk only once.
//
//     CmJointSave save;
//     for (CmColumnBank* column : columns) save.Add(*column);
//     ... close the columns' cursors, which saves the indexes ...
//     save.Finish();
//
// From Add to Finish, a save of the primary index leaves out the syncing and "CLOS", so nobody may open the column.
// Finish syncs the files of all columns at the same time. If it throws, the disk may have lost records. Then "CLOS" is
// missing, so the columns are repaired when they are opened again.
//
// Not thread-safe. The columns must outlive the object.
#pragma once

#include <vector>

#include "Database/ColumnBank/ColumnBank.h"

namespace NmDatabase {

class CmJointSave {
public:
    CmJointSave() = default;
    // Finishes the saves unless that was done, and ignores failures.
    ~CmJointSave();
    CmJointSave(const CmJointSave&) = delete;
    CmJointSave& operator=(const CmJointSave&) = delete;

    void Add(CmColumnBank& column);
    void Finish();

    // For the save of a primary index, which still ends in "OPEN".
    void Take(CmColumnBank& column, NmFile::CmRandomAccessFile index);

private:
    struct SmSave {
        CmColumnBank* column;
        NmFile::CmRandomAccessFile index;
    };

    std::vector<CmColumnBank*> mColumns;
    std::vector<SmSave> mSaves;
};

}  // namespace NmDatabase
