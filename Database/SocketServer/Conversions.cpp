#include "Database/SocketServer/Conversions.h"

#include <limits>

#include "Primitives/Common/ValueText.h"

using NmTimeStamp::CmTimeStamp;

namespace NmDatabase::NmConversions {

std::set<std::int32_t> ParseEventIds(const std::string& text) {
    constexpr char digits[] = "0123456789";
    std::set<std::int32_t> ids;
    for (std::size_t begin, end = 0; (begin = text.find_first_of(digits, end)) != std::string::npos;) {
        end = text.find_first_not_of(digits, begin);
        std::int64_t id = 0;
        if (NmCommon::FromString(id, text.substr(begin, end - begin))) ids.insert(static_cast<std::int32_t>(id));
    }
    return ids;
}

std::uint32_t ParseTimeout(const std::string& text) {
    constexpr std::uint32_t longest = std::numeric_limits<std::uint32_t>::max();
    std::int64_t timeout = 0;
    if (!NmCommon::FromString(text, timeout)) return 0;
    // Clients send -1 to wait without a limit.
    return timeout < 0 || timeout > longest ? longest : static_cast<std::uint32_t>(timeout);
}

std::pair<std::string, std::string> SplitLine(const std::string& text) {
    const std::size_t lineFeed = text.find('\n');
    if (lineFeed == std::string::npos) return {};
    return {text.substr(0, lineFeed), text.substr(lineFeed + 1)};
}

SmBankInfo ToBankInfo(const SmAddBankRequest& request) {
    return {.path = request.path,
            .alternateId = request.alternateId,
            .password = request.password,
            .value = SmBankValue{request.bankValue},
            .openInBackground = (request.options & SmAddBankRequest::OpenInBackground) != 0,
            .readOnly = request.readOnly};
}

NmTimeStamp::CmTimeSlice ToSlice(std::int64_t begin, std::int64_t end) {
    return {CmTimeStamp(begin), CmTimeStamp(end)};
}

CmStickerList ToStickerList(const SmSetStickersRequest& request) {
    CmStickerList stickers;
    for (const SmStickerGroup& group : request.groups)
        for (const SmStickerEntry& each : group.stickers)
            stickers.emplace_back(group.table, SmSticker{each.name, CmTimeStamp(each.begin), CmTimeStamp(each.end)});
    return stickers;
}

SmStringListResponse ToStringList(const std::string& string) { return ToStringList(std::span(&string, 1)); }

SmEventResponse ToResponse(const CmDatabaseEvent& event) {
    return {event.GetTime(),
            static_cast<std::uint32_t>(event.GetId()),
            static_cast<std::uint32_t>(event.GetSeverity()),
            {event.GetMessage(), event.GetBankDirectory().GetPath(), event.GetBankText(), event.GetTableName(),
             event.GetTableText(), event.GetSubjectText()}};
}

SmBankInfoListResponse ToResponse(const std::list<SmTableDiskUsage>& usages) {
    SmBankInfoListResponse response;
    for (const SmTableDiskUsage& each : usages)
        response.elements.push_back(
            SmBankInfoResponse{{each.used, each.available, each.locked}, ToStringList(each.bankPath)});
    return response;
}

SmFilesystemDiskUsageListResponse ToResponse(const std::list<SmFilesystemDiskUsage>& usages) {
    SmFilesystemDiskUsageListResponse response;
    for (const SmFilesystemDiskUsage& each : usages)
        response.elements.push_back(SmFilesystemDiskUsageResponse{{each.database, each.available},
                                                                  {each.locked},
                                                                  {each.used, each.total},
                                                                  ToStringList(each.root.GetPath())});
    return response;
}

SmBankStatusListResponse ToResponse(const std::vector<SmBankStatus>& banks, SmProblems problems) {
    SmBankStatusListResponse response;
    for (const SmBankStatus& each : banks) {
        std::uint64_t status = 0;
        if (each.opening) status |= SmBankStatusResponse::Opening;
        if (each.reserved) status |= SmBankStatusResponse::Reserved;
        if (each.available) status |= SmBankStatusResponse::Available;
        if (each.hasError) status |= SmBankStatusResponse::HasError;
        if (each.attemptEnded) status |= SmBankStatusResponse::AttemptEnded;
        SmStringListResponse texts = ToStringList(std::vector{each.directory.GetPath(), each.alternateId});
        if (problems == SmProblems::Include)
            for (const std::string& problem : each.problems) texts.Add(problem);
        response.elements.push_back(SmBankStatusResponse{{status}, std::move(texts)});
    }
    return response;
}

SmStringListListResponse ToResponse(const CmDataFiles& files) {
    SmStringListListResponse response;
    for (const auto& [directory, names] : files) {
        SmStringListResponse list = ToStringList(directory);
        for (const std::string& name : names) list.Add(name);
        response.elements.push_back(std::move(list));
    }
    return response;
}

}  // namespace NmDatabase::NmConversions
