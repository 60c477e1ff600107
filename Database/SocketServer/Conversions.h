// Converts between the fields of packets and the arguments and results of a session's operations.
//
// The functions are thread-safe, and fail only for lack of memory unless they say otherwise.
#pragma once

#include <cstdint>
#include <set>
#include <string>
#include <utility>

#include "Database/Operations/DirectRequestHandler.h"
#include "Database/Packets/Requests.h"
#include "Database/Packets/Responses.h"

namespace NmDatabase::NmConversions {

// Every run of digits that fits 63 bits gives its low 32 bits.
std::set<std::int32_t> ParseEventIds(const std::string& text);
// Returns 0 if the text is not a number, and the largest result for a number that is negative or too large.
std::uint32_t ParseTimeout(const std::string& text);
// Splits at the first line feed. Without one, both strings are empty.
std::pair<std::string, std::string> SplitLine(const std::string& text);
SmBankInfo ToBankInfo(const SmAddBankRequest& request);
// These two throw NmTimeStamp::CmTimeError for a time that is out of range.
NmTimeStamp::CmTimeSlice ToSlice(std::int64_t begin, std::int64_t end);
CmStickerList ToStickerList(const SmSetStickersRequest& request);

template <class Strings>
SmStringListResponse ToStringList(const Strings& strings) {
    SmStringListResponse response;
    for (const std::string& each : strings) response.Add(each);
    return response;
}
SmStringListResponse ToStringList(const std::string& string);

SmEventResponse ToResponse(const CmDatabaseEvent& event);
SmBankInfoListResponse ToResponse(const std::list<SmTableDiskUsage>& usages);
SmFilesystemDiskUsageListResponse ToResponse(const std::list<SmFilesystemDiskUsage>& usages);
// Existing clients expect exactly two strings for each bank.
enum class SmProblems { LeaveOut, Include };
SmBankStatusListResponse ToResponse(const std::vector<SmBankStatus>& banks, SmProblems problems);
SmStringListListResponse ToResponse(const CmDataFiles& files);

}  // namespace NmDatabase::NmConversions
