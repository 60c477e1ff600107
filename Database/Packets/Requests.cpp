#include "Database/Packets/Requests.h"

namespace NmDatabase {

void ReadElement(CmPacketReader& reader, SmStickerEntry& sticker) {
    reader.Charge(SmStickerEntry::BlockSize);
    ReadWithoutHeader(reader, sticker);
}

void WriteElement(CmPacketWriter& writer, const SmStickerEntry& sticker) { WriteWithoutHeader(writer, sticker); }

void ReadElement(CmPacketReader& reader, SmStickerGroup& group) {
    // An empty group takes much more memory than its eight bytes, and the engine keeps a copy of the table's name with
    // each sticker. Both count, so that a small request cannot exhaust the memory.
    reader.Charge(sizeof group);
    ReadWithoutHeader(reader, group);
    reader.Charge(group.table.size() * group.stickers.size());
}

void WriteElement(CmPacketWriter& writer, const SmStickerGroup& group) { WriteWithoutHeader(writer, group); }

}  // namespace NmDatabase
