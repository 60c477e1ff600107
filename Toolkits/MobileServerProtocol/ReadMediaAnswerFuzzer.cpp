// A media answer, pushed or pulled, must give the same responses whole and cut into single bytes.
#include <cstdlib>

#include "Toolkits/MobileServerProtocol/AnswersForTests.h"

using namespace NmMobileServerCommunication;

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const std::string_view bytes(reinterpret_cast<const char*>(data), size);
    for (const SmAnswerKind kind : {SmAnswerKind::Push, SmAnswerKind::Pull})
        if (DescribeAnswer(bytes, kind, size) != DescribeAnswer(bytes, kind, 1)) std::abort();
    return 0;
}
