// How the costs of the database grow with the site: with its cameras, archives, tables, stickers and records.
//
// The banks are made as cheaply as the measured work allows, so an archive often has a folder but no files.
#pragma once

namespace NmLoad {

// Prints each cost for three sizes, and returns false if one of them grows faster than the work.
bool RunGrowth();

}  // namespace NmLoad
