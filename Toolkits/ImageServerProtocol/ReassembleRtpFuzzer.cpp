// A series of datagrams, each after a length byte. Datagrams of other senders must not change what is delivered, and
// no more bytes may come out than went in.
#include <cstdlib>

#include "Primitives/BitStream/ByteReader.h"
#include "Toolkits/ImageServerProtocol/RtpReassembler.h"

using namespace NmImageServer;

static std::string GetBytes(const CmRtpReassembler::SmResult& result) {
    if (result.liveStatus) return result.liveStatus->statusXml;
    if (!result.frame || result.frame->packets.empty()) return {};
    const auto& packet = *result.frame->packets.front();
    return {reinterpret_cast<const char*>(packet.GetData()), packet.GetSize()};
}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    constexpr std::uint32_t Source = 7;
    constexpr std::size_t SourceOffset = 8;
    CmRtpReassembler all(Source, {}), filtered(Source, {});
    NmBitStream::CmBigEndianReader input(data, size);
    std::size_t delivered = 0;
    std::span<const std::uint8_t> datagram;
    for (std::uint8_t length = 0; input.Read(length) && input.ReadBytes(length, datagram);) {
        NmBitStream::CmBigEndianReader header(datagram);
        std::uint32_t source = 0;
        const bool isOurs = header.Skip(SourceOffset) && header.Read(source) && source == Source;
        const std::string bytes = GetBytes(all.Feed(datagram));
        if (bytes != (isOurs ? GetBytes(filtered.Feed(datagram)) : "")) std::abort();
        delivered += bytes.size();
        if (delivered > input.GetPosition()) std::abort();
    }
    return 0;
}
