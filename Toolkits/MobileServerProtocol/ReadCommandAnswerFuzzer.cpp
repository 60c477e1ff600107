// A command answer, from its status line on, must give the same response whole and cut into single bytes.
#include <cstdlib>

#include "Toolkits/MobileServerProtocol/AnswersForTests.h"

using namespace NmMobileServerCommunication;

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const std::string_view bytes(reinterpret_cast<const char*>(data), size);
    if (DescribeAnswer(bytes, SmAnswerKind::Command, size) != DescribeAnswer(bytes, SmAnswerKind::Command, 1))
        std::abort();
    return 0;
}
