#include "Database/Packets/Responses.h"

namespace NmDatabase {
namespace {

template <std::size_t Index = 0>
CmResponse ReadResponseBody(CmPacketReader& reader, SmResponseId id) {
    if constexpr (Index == std::variant_size_v<CmResponse>) {
        reader.ThrowMalformed(NM_LOCATION, "Received response header with unknown identification!");
    } else {
        if (id != std::variant_alternative_t<Index, CmResponse>::Id) return ReadResponseBody<Index + 1>(reader, id);
        CmResponse response(std::in_place_index<Index>);
        ReadBody(reader, std::get<Index>(response));
        return response;
    }
}

}  // namespace

std::vector<std::string> SmStringListResponse::GetStrings() const {
    std::vector<std::string> strings;
    for (std::size_t begin = 0, end; (end = lines.find('\n', begin)) != std::string::npos; begin = end + 1)
        strings.push_back(lines.substr(begin, end - begin));
    return strings;
}

CmResponse ReadResponse(NmCommon::ImInputStream& stream) {
    CmPacketReader reader(stream, SmPacketKind::Response);
    return ReadResponseBody(reader, SmResponseId{reader.ReadHeader()});
}

void WriteResponse(const CmResponse& response, NmCommon::ImOutputStream& stream) {
    CmPacketWriter writer(stream, SmPacketKind::Response);
    std::visit([&](const auto& each) { WritePacket(writer, each.Id, each); }, response);
}

}  // namespace NmDatabase
