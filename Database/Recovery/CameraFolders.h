// Finds the folders that hold recordings of some cameras by their names. It opens no table, so it also finds those that
// are damaged, or that another process is moving.
//
// Thread-safe. Nothing throws NmError::CmError: a directory that cannot be listed has no folders.
#pragma once

#include <list>
#include <set>
#include <string>
#include <string_view>

#include "Primitives/File/Directory.h"

namespace NmDatabase {

using CmCameras = std::list<std::string>;

// Returns true if the name is that of a camera's live table, or one that a split, archiving or a repair makes from it.
bool IsTableOf(const CmCameras& cameras, std::string_view name);
// Returns the paths of the tables in the bank. Those that are being deleted are left out.
std::set<std::string> FindTablesOf(const CmCameras& cameras, const NmFile::CmDirectory& bank);
// Returns the paths of the tables that recovery has moved out of the bank because they are damaged.
std::set<std::string> FindUnrepairableTablesOf(const CmCameras& cameras, const NmFile::CmDirectory& bank);

}  // namespace NmDatabase
