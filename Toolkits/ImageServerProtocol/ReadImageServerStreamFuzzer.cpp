// A server's byte stream must give the same messages whole and cut into single bytes. The first byte selects the
// connection's settings.
#include <cstdlib>
#include <iostream>

#include "Toolkits/ImageServerProtocol/StreamsForTests.h"

using namespace NmImageServer;

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    if (size == 0) return 0;
    std::cerr.rdbuf(nullptr);  // The reader reports every damaged message there.
    const SmReaderSettings settings{(data[0] & 1) != 0, (data[0] & 8) == 0, (data[0] & 4) != 0};
    const std::int32_t maskVersion = data[0] & 2;
    const std::string_view bytes(reinterpret_cast<const char*>(data) + 1, size - 1);
    if (DescribeStream(bytes, size, settings, maskVersion) != DescribeStream(bytes, 1, settings, maskVersion))
        std::abort();
    return 0;
}
