// "postponed_repairs.txt" lists the table folders that were still waiting for repair when the server stopped, one path
// on each line. It is only a hint: every opening of a bank also finds these folders by their markers.
//
// The caller serializes access to one bank's file. Failures throw NmError::CmError.
#pragma once

#include <cstdint>
#include <list>
#include <set>

#include "Primitives/File/Directory.h"

namespace NmDatabase {

// Replaces the file and returns its size.
std::uint64_t WritePostponedRepairs(const NmFile::CmDirectory& bankDirectory,
                                    const std::set<NmFile::CmDirectory>& directories);
// Appends the folders that are not in the list yet, and deletes the file. Only the last component of a line counts,
// and only if it is a valid table name, so the result never leads out of the bank.
void ReadPostponedRepairs(const NmFile::CmDirectory& bankDirectory, std::list<NmFile::CmDirectory>& directories);

}  // namespace NmDatabase
