// A blocking client of the socket protocol on loopback, for tests and benchmarks.
//
// A closed connection throws CmResponseError or CmRequestError, and an unexpected response std::runtime_error.
#pragma once

#include <netinet/tcp.h>

#include <stdexcept>
#include <string>

#include "Database/ColumnBank/ColumnNames.h"
#include "Database/Operations/DirectRequestHandler.h"
#include "Database/Packets/Requests.h"
#include "Database/Packets/Responses.h"
#include "Database/Packets/StreamsForTests.h"
#include "Testing/Network.h"

namespace NmDatabase {

// Returns the bytes instead of sending them, so that a test can join several requests, cut one
// short or append a body of its own.
template <class Request>
std::string Encode(SmRequestId id, const Request& request) {
    CmStringOutput output;
    WriteRequest(id, request, output);
    return output.bytes;
}

// The numbers under which the server knows an opened table, its cursor and its column. Later
// requests refer to them.
struct SmOpenColumn {
    std::int32_t table = 0;
    std::int32_t cursor = 0;
    std::uint32_t column = 0;
};

// Is itself an input stream, so ReadResponse can parse straight from the socket. Requests and
// answers are matched by order alone, so a test that sends several must read as many answers.
class CmTestSocketClient : public NmCommon::ImInputStream {
public:
    enum class SmLogin { Anonymous, None };

    // Requests leave at once because of TCP_NODELAY. The anonymous login, method 1, goes through
    // Ask, so the constructor throws if the server refuses it.
    explicit CmTestSocketClient(std::uint16_t port, SmLogin login = SmLogin::Anonymous)
        : mSocket(NmTesting::ConnectTo(port)) {
        const int on = 1;
        setsockopt(mSocket.Get(), IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
        if (login == SmLogin::Anonymous) Ask(SmRequestId::Authenticate, SmInfoRequest{1});
    }

    int GetDescriptor() const { return mSocket.Get(); }
    // A failure shows in the next read.
    void Send(std::string_view bytes) { send(mSocket.Get(), bytes.data(), bytes.size(), MSG_NOSIGNAL); }
    // Blocks until 'count' bytes have arrived or the connection ends. An error counts as 0 bytes,
    // just like an orderly close.
    std::size_t Read(void* buffer, std::size_t count, std::uint32_t = OwnMode) override {
        return static_cast<std::size_t>(std::max<ssize_t>(recv(mSocket.Get(), buffer, count, MSG_WAITALL), 0));
    }
    // Waits for the next byte, and returns true if the server closes the connection instead.
    bool IsClosedUnanswered() {
        // This byte is lost. After a result of false the answer can no longer be parsed, so this
        // should be the last thing asked of a connection that goes on.
        char byte;
        return Read(&byte, 1) == 0;
    }
    void Reset() {
        // Lingering for zero seconds makes the close send a reset instead of an orderly end, and
        // unsent data is dropped.
        const linger abort{1, 0};
        setsockopt(mSocket.Get(), SOL_SOCKET, SO_LINGER, &abort, sizeof abort);
        mSocket = NmTesting::CmDescriptor();
    }

    template <class Request>
    CmResponse Call(SmRequestId id, const Request& request) {
        Send(Encode(id, request));
        return ReadResponse(*this);
    }
    // Throws with the server's own description if the answer is a failure. With SmFailureResponse
    // as the expected type, a test can ask for a refusal.
    template <class Response = SmSuccessResponse, class Request>
    Response Ask(SmRequestId id, const Request& request) {
        CmResponse response = Call(id, request);
        if (auto* const expected = std::get_if<Response>(&response)) return std::move(*expected);
        const auto* const failure = std::get_if<SmFailureResponse>(&response);
        throw std::runtime_error("Request " + std::to_string(static_cast<int>(id)) + ": " +
                                 (failure != nullptr ? failure->description : "unexpected response"));
    }

    // Opens a cursor on the media column. The table is created if a bank is given.
    SmOpenColumn OpenMedia(SmCursorKind kind, const std::string& name, const std::string& bank = {}) {
        // A bank makes the mode 1, which also opens a table that exists already. Without one it is
        // 0, and a table that does not exist is an error.
        const SmOpenTableRequest open{.createMode = !bank.empty(), .name = name, .bank = bank, .columnSet = 1};
        const std::int32_t table = Ask<SmTableResponse>(SmRequestId::OpenTable, open).table;
        const std::int32_t cursor =
            Ask<SmCursorResponse>(SmRequestId::OpenCursor, SmOpenCursorRequest{table, static_cast<std::uint16_t>(kind)})
                .cursor;
        // Relies on the order of the enumeration, where the kinds below RecordingWrite are read
        // cursors.
        const SmRequestId id = kind < SmCursorKind::RecordingWrite ? SmRequestId::GetColumnIdOfTableReadCursor
                                                                   : SmRequestId::GetColumnIdOfTableWriteCursor;
        const auto column = Ask<SmIntegerResponse>(id, SmCursorInfoRequest{cursor, 0, MediaColumnName});
        return {table, cursor, static_cast<std::uint32_t>(column.first)};
    }

private:
    NmTesting::CmDescriptor mSocket;
};

// Returns the group of pictures for that second of a recording. Each picture has its own content.
inline CmRecord MakeGroup(int second, int pictureCount, std::size_t pictureSize) {
    // In milliseconds. Picture 1 of second 2 gets the time 1600000002040 and is filled with the
    // byte 2 * 31 + 1 = 63.
    constexpr std::int64_t start = 1600000000000, interval = 40;
    // Has its full size from the start, because the parts point into these strings until the
    // record is built.
    std::vector<std::string> pictures(pictureCount);
    std::vector<SmRecordData> parts;
    for (int i = 0; i < pictureCount; ++i) {
        pictures[i].assign(pictureSize, static_cast<char>(second * 31 + i));
        const NmTimeStamp::CmTimeStamp time(start + second * std::int64_t{1000} + i * interval);
        parts.push_back({time, time, 0, pictureSize, pictures[i].data()});
    }
    return CmRecord(parts);
}

// Wraps one record for one column, which is as much as the recordings of these tests need.
inline SmAddRecordsRequest AddRequest(const SmOpenColumn& writer, CmRecord record) {
    SmAddRecordsRequest request{writer.cursor, {writer.column}};
    request.records.push_back({std::move(record)});
    return request;
}

}  // namespace NmDatabase
