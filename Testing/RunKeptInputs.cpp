// Runs a fuzz target over files named on the command line: what a build without a fuzzer does with it.
#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstdio>
#include <fstream>
#include <iterator>
#include <memory>
#include <string>

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size);

int main(int count, char** names) {
    for (int i = 1; i < count; ++i) {
        std::ifstream file(names[i], std::ios::binary);
        if (!file) {
            std::fprintf(stderr, "cannot read %s\n", names[i]);
            return 1;
        }
        const std::string text{std::istreambuf_iterator<char>(file), {}};
        // An exact heap block, so that a memory checker sees a read past the input's end.
        const auto bytes = std::make_unique<std::uint8_t[]>(text.size());
        std::copy(text.begin(), text.end(), bytes.get());
        LLVMFuzzerTestOneInput(bytes.get(), text.size());
    }
    std::printf("%d kept inputs ran\n", count - 1);
}
