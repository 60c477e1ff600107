#include "MediaProcessing/GenericByteData/PacketFormat.h"

namespace NmMediaProcessing {

bool ConvertCodecToBlockType(std::uint32_t codec, std::uint32_t& blockType) {
    if (!SmVideoCodec::IsValid(codec)) return false;
    if (codec == SmVideoCodec::MxPEG)
        blockType = SmPacketType::MxPEGBlock;
    else if (codec == SmVideoCodec::MPEG4SP)
        blockType = SmVideoCodec::MPEG4;
    else  // MPEG4SP has no block type of its own, so the types of the codecs after it are one lower.
        blockType = codec < SmVideoCodec::MPEG4SP ? codec : codec - 1;
    return true;
}

bool ConvertBlockTypeToCodec(std::uint32_t blockType, std::uint32_t& codec) {
    if (!SmPacketType::IsBlock(blockType)) return false;
    if (blockType == SmPacketType::PlainJPEG)
        codec = SmVideoCodec::JPEG;
    else if (blockType == SmPacketType::MxPEGBlock)
        codec = SmVideoCodec::MxPEG;
    else
        codec = blockType < SmVideoCodec::MPEG4SP ? blockType : blockType + 1;
    return true;
}

bool MergeFieldMode(std::uint32_t first, std::uint32_t second, std::uint32_t& merged) {
    const auto isInterleaved = [](std::uint32_t mode) {
        return mode == SmFieldMode::InterleavedFields || mode == SmFieldMode::InterleavedFrame;
    };
    if (first != second && !(isInterleaved(first) && isInterleaved(second))) return false;
    merged = first == second ? first : SmFieldMode::InterleavedFields;
    return true;
}

bool ConvertOrientationCode(std::uint32_t code, bool& verticalFlip, bool& horizontalMirror, bool& quarterTurn) {
    // Codes 0 to 3 are the four combinations of flips without a turn. Then come 1 to 3 quarter turns for each
    // combination.
    if (code > 15) return false;
    const std::uint32_t flips = code < 4 ? code : (code - 4) / 3;
    const std::uint32_t turns = code < 4 ? 0 : (code - 4) % 3 + 1;
    const bool halfTurn = turns >= 2;  // Half a turn equals both flips.
    verticalFlip = ((flips & 1) != 0) != halfTurn;
    horizontalMirror = ((flips & 2) != 0) != halfTurn;
    quarterTurn = (turns & 1) != 0;
    return true;
}

std::uint32_t ConvertOrientationFlags(bool verticalFlip, bool horizontalMirror, bool quarterTurn) {
    const std::uint32_t flips = (verticalFlip ? 1 : 0) + (horizontalMirror ? 2 : 0);
    return quarterTurn ? 4 + 3 * flips : flips;
}

}  // namespace NmMediaProcessing
