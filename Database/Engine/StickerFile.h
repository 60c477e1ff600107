// Reads and writes a bank's stickers.xml, which doc/database-files.md describes.
//
// Thread-safe; the caller serializes access to the same bank. Failures throw NmError::CmError.
#pragma once

#include <optional>

#include "Database/ArchiveMap/StickerSet.h"
#include "Primitives/File/Directory.h"

namespace NmDatabase {

// Returns nothing if the bank has no such file.
std::optional<SmStickerSet> ReadStickerFile(const NmFile::CmDirectory& bank);
// Durable. Whatever fails, the file is either the old or the new one.
void WriteStickerFile(const NmFile::CmDirectory& bank, const SmStickerSet& stickers);

}  // namespace NmDatabase
