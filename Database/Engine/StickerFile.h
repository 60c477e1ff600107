// Reads and writes a bank's stickers.xml and its copy, which doc/database-files.md describes.
//
// Thread-safe; the caller serializes access to the same bank. Failures throw NmError::CmError.
#pragma once

#include <optional>

#include "Database/Stickers/StickerSet.h"
#include "Primitives/File/Directory.h"

namespace NmDatabase {

// Returns nothing if the bank has no file of this name. Throws if a single bit of it has changed.
std::optional<SmStickerSet> ReadStickerFile(const NmFile::CmDirectory& bank, const char* name);
// Returns whether the last list that was stored had no sticker, even if the list itself has been lost.
bool HadNoStickers(const NmFile::CmDirectory& bank);
// Durable. Whatever fails, the file is either the old or the new one. The copy is never older than the file.
void WriteStickerFile(const NmFile::CmDirectory& bank, const SmStickerSet& stickers);

}  // namespace NmDatabase
