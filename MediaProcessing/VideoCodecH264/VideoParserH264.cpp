/*
 * Forwards each call to one implementation object that lives as long as the parser, so that users
 * of the header do not depend on its class.
 */
#include "MediaProcessing/VideoCodecH264/VideoParserH264.h"

#include "MediaProcessing/VideoCodecH264/Parser/VideoParserH264Implementation.h"

namespace NmMediaProcessing {

CmVideoParserH264::CmVideoParserH264() : mImplementation(std::make_unique<CmVideoParserH264Implementation>()) {}
// Defined here because unique_ptr can only delete a complete type.
CmVideoParserH264::~CmVideoParserH264() = default;

void CmVideoParserH264::Reset() { mImplementation->Reset(); }

bool CmVideoParserH264::Parse(ImVideoParserDataSource& source, SmH264VideoParserResult& result) {
    return mImplementation->ParseNALUnit(source, result);
}

void CmVideoParserH264::SetOptions(const SmH264ParserOptions& options) { mImplementation->SetOptions(options); }

}  // namespace NmMediaProcessing
