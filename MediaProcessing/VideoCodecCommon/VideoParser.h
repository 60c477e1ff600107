// The common base of the bitstream parsers. ImH264VideoParser and ImH265VideoParser add the operations.
#pragma once

namespace NmMediaProcessing {

class ImVideoParser {
public:
    virtual ~ImVideoParser() = default;
};

}  // namespace NmMediaProcessing
