// The signature bytes that apply to an image response.
//
// Signatures stay in force for later responses, so copies share the bytes; Set replaces them and never changes them.
// One object is not thread-safe, but its copies may be used on different threads.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

namespace NmImageServer {

class CmSignaturesState {
public:
    using Bytes = std::vector<std::uint8_t>;

    bool IsEmpty() const { return !mBytes || mBytes->empty(); }
    Bytes GetSignatures() const { return mBytes ? *mBytes : Bytes(); }
    void Set(Bytes bytes) { mBytes = std::make_shared<const Bytes>(std::move(bytes)); }
    void Clear() { mBytes.reset(); }

private:
    std::shared_ptr<const Bytes> mBytes;
};

}  // namespace NmImageServer
