// Creates the analyzer, parser or sequence splitter for a video codec (an SmVideoCodec value). None of them needs a
// codec library.
//
// Thread-safe. Unless noted, a function throws CmIntegrityError with code 1 for a codec that is unknown or not
// supported.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "MediaProcessing/VideoCodecCommon/VideoAnalyzer.h"
#include "MediaProcessing/VideoCodecCommon/VideoParser.h"
#include "MediaProcessing/VideoCodecCommon/VideoSequenceSplitter.h"

namespace NmMediaProcessing {

// Returns the codec that represents the family of `codec`: MPEG4 for all MPEG-4 variants, H263 for both H.263
// variants, and every other value for itself. It accepts any value.
std::uint32_t GetCodecFamily(std::uint32_t codec);
// The same, but only for the families that are supported: JPEG, MPEG4, H263, H264, H265 and MxPEG.
std::uint32_t GetSupportedCodecFamily(std::uint32_t codec);

// These accept any value. A codec that is not supported has a name too.
bool IsVideoCodecSupported(std::uint32_t codec);
std::string GetVideoCodecName(std::uint32_t codec);

// There is one for MPEG-2 too, which can be copied but not decoded.
std::unique_ptr<ImVideoAnalyzer> CreateVideoAnalyzer(std::uint32_t codec);
// Only H.264 and H.265 have a parser. The other codecs throw CmIntegrityError with code 3.
std::unique_ptr<ImVideoParser> CreateVideoParser(std::uint32_t codec);
// The splitter for JPEG takes the whole buffer as one picture.
std::unique_ptr<ImVideoSequenceSplitter> CreateVideoSequenceSplitter(std::uint32_t codec);

}  // namespace NmMediaProcessing
