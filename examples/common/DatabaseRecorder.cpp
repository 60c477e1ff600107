#include "DatabaseRecorder.h"

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>
#include <stdexcept>
#include <system_error>

#include "Host.h"

namespace NmExamples {
namespace {

enum class SmRequest : std::uint16_t {
    ApplyConfiguration = 10,
    OpenTable = 13,
    CloseTable = 14,
    OpenCursor = 32,
    CloseCursor = 33,
    GetColumnIdOfTableWriteCursor = 38,
    Record = 47,
    AddRecords = 48,
    SignTable = 60,
    SetStickers = 115,
    Authenticate = 117
};
enum class SmResponse : std::uint16_t { Success = 2, Failure = 3, Integer = 4, Table = 8, Cursor = 10 };

constexpr std::size_t HeaderSize = 8, SubRecordOverhead = 32;
constexpr std::uint16_t AnonymousMethod = 1, OpenOrCreate = 1, FiveColumns = 2, RecordingCursor = 4;
constexpr std::string_view MediaColumn = "7ea9b53b-749e-420b-891b-43b238f6144e";
constexpr std::string_view MotionColumn = "908d3e34-3510-4372-9e3f-20c53b92490a";

// Appends big-endian numbers and bytes to a packet's header.
struct SmPacket {
    explicit SmPacket(SmRequest id) { Header(id); }

    SmPacket& Header(SmRequest id) { return U16(static_cast<std::uint16_t>(id)).Zeros(6); }
    SmPacket& Number(std::uint64_t value, int size) {
        while (size-- > 0) bytes += static_cast<char>(value >> 8 * size);
        return *this;
    }
    SmPacket& U16(std::uint64_t value) { return Number(value, 2); }
    SmPacket& U32(std::uint64_t value) { return Number(value, 4); }
    SmPacket& U64(std::uint64_t value) { return Number(value, 8); }
    SmPacket& Zeros(std::size_t count) {
        bytes.append(count, '\0');
        return *this;
    }
    SmPacket& Bytes(std::string_view text) {
        bytes += text;
        return *this;
    }
    SmPacket& Record(std::int64_t begin, std::int64_t end, std::size_t size, std::size_t subRecords, bool state) {
        Header(SmRequest::Record).U64(static_cast<std::uint64_t>(begin)).U64(static_cast<std::uint64_t>(end));
        return Zeros(12).U32(size).U32(subRecords).U16(state).Zeros(2);
    }

    std::string bytes;
};

std::uint64_t ReadNumber(std::string_view bytes) {
    std::uint64_t value = 0;
    for (const char byte : bytes) value = value << 8 | static_cast<std::uint8_t>(byte);
    return value;
}

template <class Result>
Result Check(Result result, const char* what) {
    if (result < 0) throw std::system_error(errno, std::generic_category(), what);
    return result;
}

sockaddr_in GetLoopback(std::uint16_t port) { return {AF_INET, htons(port), {htonl(INADDR_LOOPBACK)}, {}}; }

}  // namespace

CmDatabaseConnection::SmSocket::SmSocket()
    : descriptor(Check(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0), "socket")) {}

CmDatabaseConnection::SmSocket::~SmSocket() { close(descriptor); }

std::uint16_t FindFreePort() {
    const CmDatabaseConnection::SmSocket probe;
    sockaddr_in address = GetLoopback(0);
    socklen_t size = sizeof address;
    Check(bind(probe.descriptor, reinterpret_cast<sockaddr*>(&address), size), "bind");
    Check(getsockname(probe.descriptor, reinterpret_cast<sockaddr*>(&address), &size), "getsockname");
    return ntohs(address.sin_port);
}

CmDatabaseConnection::CmDatabaseConnection(std::uint16_t port) {
    const sockaddr_in address = GetLoopback(port);
    Check(connect(mSocket.descriptor, reinterpret_cast<const sockaddr*>(&address), sizeof address),
          "Connecting to the database");
    const int on = 1;
    setsockopt(mSocket.descriptor, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
    Call(SmPacket(SmRequest::Authenticate).U64(AnonymousMethod).Zeros(8).bytes);
}

void CmDatabaseConnection::SetNoStickers() { Call(SmPacket(SmRequest::SetStickers).Zeros(8).bytes); }

void CmDatabaseConnection::ApplyConfiguration(const std::string& document) {
    Call(SmPacket(SmRequest::ApplyConfiguration).U32(document.size()).Zeros(4).Bytes(document).bytes);
}

std::string CmDatabaseConnection::Receive(std::size_t size) {
    std::string bytes(size, '\0');
    for (std::size_t done = 0; done < size;) {
        const ssize_t count = recv(mSocket.descriptor, &bytes[done], size - done, 0);
        if (count == 0) throw std::runtime_error("The database has closed the connection");
        if (count > 0 || errno != EINTR) done += static_cast<std::size_t>(Check(count, "Reading from the database"));
    }
    return bytes;
}

std::uint64_t CmDatabaseConnection::Call(const std::string& request) {
    for (std::size_t done = 0; done < request.size();) {
        const ssize_t count = send(mSocket.descriptor, &request[done], request.size() - done, MSG_NOSIGNAL);
        if (count >= 0 || errno != EINTR) done += static_cast<std::size_t>(Check(count, "Writing to the database"));
    }
    const std::string response = Receive(HeaderSize + 8);
    const std::string_view block = std::string_view(response).substr(HeaderSize);
    switch (static_cast<SmResponse>(ReadNumber(response.substr(0, 2)))) {
        case SmResponse::Success:
            return ReadNumber(block);
        case SmResponse::Integer:
            Receive(8);  // The second value.
            return ReadNumber(block);
        case SmResponse::Table:
        case SmResponse::Cursor:
            return ReadNumber(block.substr(0, 4));
        case SmResponse::Failure:
            throw std::runtime_error("The database has refused a request: " + Receive(ReadNumber(block.substr(2, 2))));
    }
    throw std::runtime_error("The database has sent an unexpected response");
}

CmTableRecorder::CmTableRecorder(CmDatabaseConnection& connection, const std::string& bank, const std::string& table,
                                 SmSigning signing)
    : mConnection(connection) {
    SmPacket open(SmRequest::OpenTable);
    open.U16(OpenOrCreate)
        .U16(table.size())
        .U16(bank.size())
        .Zeros(6)
        .U16(FiveColumns)
        .Zeros(2)
        .Bytes(table)
        .Bytes(bank);
    mTable = static_cast<std::uint32_t>(connection.Call(open.bytes));
    if (signing == SmSigning::On)
        connection.Call(SmPacket(SmRequest::SignTable).U16(table.size()).U16(true).Zeros(4).Bytes(table).bytes);
    OpenCursor();
}

void CmTableRecorder::OpenCursor() {
    mCursor = static_cast<std::uint32_t>(mConnection.Call(
        SmPacket(SmRequest::OpenCursor).Zeros(8).U32(mTable).Zeros(4).U16(RecordingCursor).Zeros(6).bytes));
    mMediaColumn = GetColumnId(MediaColumn);
    mMotionColumn = GetColumnId(MotionColumn);
}

std::uint32_t CmTableRecorder::GetColumnId(std::string_view name) {
    SmPacket request(SmRequest::GetColumnIdOfTableWriteCursor);
    request.Zeros(8).U32(mCursor).U16(name.size()).Zeros(2).Bytes(name);
    return static_cast<std::uint32_t>(mConnection.Call(request.bytes));
}

void CmTableRecorder::Add(const std::vector<NmToolkit::ImMediaData*>& packets) {
    if (packets.empty()) return;
    if (packets.front()->GetBeginTimeStamp() < mLatest) {
        CloseCursor();
        OpenCursor();
    }
    mLatest = packets.back()->GetBeginTimeStamp();
    std::size_t size = 0;
    std::vector<const NmToolkit::ImMediaData*> motionChanges;
    for (const NmToolkit::ImMediaData* packet : packets) {
        size += SubRecordOverhead + packet->GetDataSize();
        if (HasMotion(*packet) != mHasMotion) motionChanges.push_back(packet);
        mHasMotion = HasMotion(*packet);
    }

    SmPacket request(SmRequest::AddRecords);
    request.U32(mCursor).U32(1 + motionChanges.size()).Zeros(8).U32(mMediaColumn);
    for (std::size_t i = 0; i < motionChanges.size(); ++i) request.U32(mMotionColumn);
    request.Record(packets.front()->GetBeginTimeStamp(), packets.back()->GetBeginTimeStamp(), size, packets.size(),
                   false);
    for (const NmToolkit::ImMediaData* packet : packets) {
        const std::int64_t time = packet->GetBeginTimeStamp();
        request.Record(time, time, packet->GetDataSize(), 0, false)
            .Bytes({reinterpret_cast<const char*>(packet->GetDataPointer()), packet->GetDataSize()});
    }
    for (const NmToolkit::ImMediaData* packet : motionChanges)
        request.Record(packet->GetBeginTimeStamp(), packet->GetBeginTimeStamp(), 0, 0, HasMotion(*packet));
    mConnection.Call(request.bytes);
}

void CmTableRecorder::CloseCursor() { mConnection.Call(SmPacket(SmRequest::CloseCursor).U32(mCursor).Zeros(4).bytes); }

void CmTableRecorder::Close() {
    CloseCursor();
    mConnection.Call(SmPacket(SmRequest::CloseTable).U32(mTable).Zeros(4).bytes);
}

}  // namespace NmExamples
