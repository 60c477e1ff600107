// The analyzers of the codecs whose headers state the picture size directly. Except for MPEG-2 and MPEG-4, they are
// stateless and find a size only in data that carries one. An empty buffer throws CmIntegrityError.
#pragma once

#include "MediaProcessing/VideoCodecCommon/VideoAnalyzer.h"

namespace NmMediaProcessing {

class CmVideoAnalyzerH263 final : public ImVideoAnalyzer {
public:
    bool Analyze(const std::uint8_t* data, std::uint64_t size, SmVideoAnalysisResult& result) override;
};

// Also reads streams with short headers. Pictures without headers have the size that was found last.
class CmVideoAnalyzerMPEG4 final : public ImVideoAnalyzer {
public:
    bool Analyze(const std::uint8_t* data, std::uint64_t size, SmVideoAnalysisResult& result) override;

private:
    SmVideoAnalysisResult mCachedSize;
};

// Pictures without a sequence header have the size that was found last.
class CmVideoAnalyzerMPEG2 final : public ImVideoAnalyzer {
public:
    bool Analyze(const std::uint8_t* data, std::uint64_t size, SmVideoAnalysisResult& result) override;

private:
    SmVideoAnalysisResult mCachedSize;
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
