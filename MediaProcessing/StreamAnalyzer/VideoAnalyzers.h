// The analyzers of the codecs whose headers state the picture size directly. They are stateless, so they find a size
// only in data that carries one. An empty buffer throws CmIntegrityError.
#pragma once

#include "MediaProcessing/VideoCodecCommon/VideoAnalyzer.h"

namespace NmMediaProcessing {

class CmVideoAnalyzerH263 final : public ImVideoAnalyzer {
public:
    bool Analyze(const std::uint8_t* data, std::uint64_t size, SmVideoAnalysisResult& result) override;
};

// Also reads streams with short headers.
class CmVideoAnalyzerMPEG4 final : public ImVideoAnalyzer {
public:
    bool Analyze(const std::uint8_t* data, std::uint64_t size, SmVideoAnalysisResult& result) override;
};

class CmVideoAnalyzerJPEG final : public ImVideoAnalyzer {
public:
    bool Analyze(const std::uint8_t* data, std::uint64_t size, SmVideoAnalysisResult& result) override;
};

// Needs a complete frame.
class CmVideoAnalyzerMxPEG final : public ImVideoAnalyzer {
public:
    bool Analyze(const std::uint8_t* data, std::uint64_t size, SmVideoAnalysisResult& result) override;
};

}  // namespace NmMediaProcessing
