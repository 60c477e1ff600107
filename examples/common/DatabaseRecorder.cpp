#include "DatabaseRecorder.h"

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <sys/time.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <functional>
#include <stdexcept>
#include <system_error>
#include <utility>

#include "Host.h"

namespace NmExamples {
namespace {

using namespace NmToolkit;

enum class SmRequest : std::uint16_t {
    StartListeningForEvents = 1,
    GetEvent = 3,
    ApplyConfiguration = 10,
    OpenTable = 13,
    CloseTable = 14,
    OpenCursor = 32,
    CloseCursor = 33,
    GetColumnIdOfTableReadCursor = 37,
    GetColumnIdOfTableWriteCursor = 38,
    MoveLast = 41,
    MovePrevious = 42,
    GetRecords = 46,
    Record = 47,
    AddRecords = 48,
    SignTable = 60,
    OpenSticker = 72,
    DeleteSticker = 74,
    TableExists = 108,
    BreakSequence = 109,
    SetStickers = 115,
    Authenticate = 117
};
enum class SmResponse : std::uint16_t {
    Success = 2,
    Failure = 3,
    Integer = 4,
    Table = 8,
    Cursor = 10,
    Record = 11,
    Records = 12,
    Event = 13
};

constexpr std::size_t HeaderSize = 8, SubRecordOverhead = 32;
constexpr std::uint16_t AnonymousMethod = 1, TokenMethod = 4, OpenExisting = 0, OpenOrCreate = 1, FiveColumns = 2;
constexpr std::uint16_t ReadingCursor = 3, RecordingCursor = 4;
constexpr std::string_view MediaColumn = "7ea9b53b-749e-420b-891b-43b238f6144e";
constexpr std::string_view MotionColumn = "908d3e34-3510-4372-9e3f-20c53b92490a";

// All in milliseconds. The first two tell a clock that was set back from one that was corrected, and from sound that
// arrives later than the video.
constexpr std::int64_t LargestCorrection = 900, LargestLag = 10'000, SmallestGap = 2000, SmallestJump = 60'000;
constexpr std::size_t RememberedPackets = 2000, HashedBytes = 4096;

// Appends big-endian numbers and bytes to a packet's header.
struct SmPacket {
    SmPacket() = default;
    explicit SmPacket(SmRequest id) { Header(id); }
    // The body that most requests have.
    SmPacket(SmRequest id, std::uint64_t value, std::string_view text = {}) {
        Header(id).U64(value).U16(text.size()).Zeros(6).Bytes(text);
    }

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

// The header of a packet; see doc/packets.md.
constexpr std::size_t TypeEnd = 2, Number = 8, NumberSize = 2, FlagsEnd = 12, StreamTime = 12, PictureTime = 20,
                      TimeSize = 8, HeaderEnd = 32;

std::string_view GetView(const ImMediaData& packet) {
    return {reinterpret_cast<const char*>(packet.GetDataPointer()), packet.GetDataSize()};
}

std::int64_t ReadTime(std::string_view packet, std::size_t offset) {
    return static_cast<std::int64_t>(ReadNumber(packet.substr(offset, TimeSize)));
}

void WriteTime(char* to, std::int64_t time) {
    SmPacket().U64(static_cast<std::uint64_t>(time)).bytes.copy(to, TimeSize);
}

template <class Result>
Result Check(Result result, const char* what) {
    if (result < 0) throw std::system_error(errno, std::generic_category(), what);
    return result;
}

std::string OpenCursor(std::uint64_t table, std::uint16_t kind) {
    return SmPacket(SmRequest::OpenCursor).Zeros(8).U32(table).Zeros(4).U16(kind).Zeros(6).bytes;
}
std::string GetColumnId(SmRequest kind, std::uint64_t cursor, std::string_view name) {
    return SmPacket(kind).Zeros(8).U32(cursor).U16(name.size()).Zeros(2).Bytes(name).bytes;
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

CmDatabaseConnection::CmDatabaseConnection(std::uint16_t port, const std::string& token)
    : mPort(port),
      mLogin(SmPacket(SmRequest::Authenticate, token.empty() ? AnonymousMethod : TokenMethod, token).bytes) {
    Renew();
}

int CmDatabaseConnection::Renew() {
    char byte;  // The server sends nothing unasked, so all that can arrive now is the end of the connection.
    if (mIsLoggedIn && recv(mSocket->descriptor, &byte, 1, MSG_PEEK | MSG_DONTWAIT) < 0 && errno == EAGAIN)
        return mCount;
    mIsLoggedIn = false;
    mSocket.emplace();
    const int on = 1;
    setsockopt(mSocket->descriptor, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
    const timeval longestSilence{60, 0};
    for (const int direction : {SO_RCVTIMEO, SO_SNDTIMEO})
        setsockopt(mSocket->descriptor, SOL_SOCKET, direction, &longestSilence, sizeof longestSilence);
    const sockaddr_in address = GetLoopback(mPort);
    Check(connect(mSocket->descriptor, reinterpret_cast<const sockaddr*>(&address), sizeof address),
          "Connecting to the database");
    Exchange(mLogin);
    mIsLoggedIn = true;
    for (const std::string& request : mRepeated) {
        try {
            Exchange(request);
        } catch (const std::runtime_error&) {
            // Another client has set stickers. If the connection is lost, the next request tells.
        }
    }
    return ++mCount;
}

std::uint64_t CmDatabaseConnection::Call(const std::string& request, int session) {
    const int current = Renew();
    if (session != AnySession && session != current) throw std::runtime_error("The connection was lost");
    return Exchange(request);
}

void CmDatabaseConnection::SetNoStickers() {
    Call(*mRepeated.insert(SmPacket(SmRequest::SetStickers).Zeros(8).bytes).first);
}

void CmDatabaseConnection::Lock(const std::string& table, const std::string& name, std::int64_t begin,
                                std::int64_t end) {
    constexpr std::uint16_t create = 1;
    SmPacket request(SmRequest::OpenSticker);
    request.U64(static_cast<std::uint64_t>(begin)).U64(static_cast<std::uint64_t>(end)).U16(create);
    Call(request.U16(name.size()).U16(table.size()).Zeros(2).Bytes(table).Bytes(name).bytes);
}

void CmDatabaseConnection::Unlock(const std::string& table, const std::string& name) {
    SmPacket request(SmRequest::DeleteSticker);
    Call(request.U16(name.size()).U16(table.size()).Zeros(4).Bytes(table).Bytes(name).bytes);
}

void CmDatabaseConnection::ApplyConfiguration(const std::string& document) {
    Call(SmPacket(SmRequest::ApplyConfiguration).U32(document.size()).Zeros(4).Bytes(document).bytes);
}

void CmDatabaseConnection::ListenForEvents() {
    constexpr int mostPending = 1000;
    const std::string request = SmPacket(SmRequest::StartListeningForEvents, mostPending).bytes;
    Call(request);
    mRepeated.insert(request);
}

std::optional<SmDatabaseEvent> CmDatabaseConnection::ReadEvent(std::int64_t timeout) {
    constexpr std::uint32_t firstNotice = 100, lastNotice = 102;  // These say why there is no event.
    SmDatabaseEvent event;
    event.time = static_cast<std::int64_t>(Call(SmPacket(SmRequest::GetEvent, 0, std::to_string(timeout)).bytes));
    const std::string block = Receive(32);
    const auto number = [&](std::size_t offset) { return ReadNumber(std::string_view(block).substr(offset, 4)); };
    event.id = static_cast<std::uint32_t>(number(0));
    event.severity = static_cast<std::uint32_t>(number(4));
    std::string bankId, secondTable, subject;
    std::size_t size = 4;
    for (std::string* each : {&event.message, &event.bank, &bankId, &event.table, &secondTable, &subject})
        *each = Receive(number(size += 4));
    if (event.id >= firstNotice && event.id <= lastNotice) return std::nullopt;
    return event;
}

std::uint64_t CmDatabaseConnection::Exchange(const std::string& request) {
    for (std::size_t done = 0; done < request.size();)
        done += CheckTransfer(send(mSocket->descriptor, &request[done], request.size() - done, MSG_NOSIGNAL),
                              "Writing to the database");
    const std::string response = Receive(HeaderSize + 8);
    const std::string_view block = std::string_view(response).substr(HeaderSize);
    switch (static_cast<SmResponse>(ReadNumber(response.substr(0, 2)))) {
        case SmResponse::Success:
        case SmResponse::Event:
            return ReadNumber(block);
        case SmResponse::Integer:
            Receive(8);  // The second value.
            return ReadNumber(block);
        case SmResponse::Table:
        case SmResponse::Cursor:
        case SmResponse::Records:
            return ReadNumber(block.substr(0, 4));
        case SmResponse::Record:
            break;  // Only within records.
        case SmResponse::Failure:
            throw std::runtime_error("The database has refused a request: " + Receive(ReadNumber(block.substr(2, 2))));
    }
    throw std::runtime_error("The database has sent an unexpected response");
}

std::vector<std::string> CmDatabaseConnection::GetRecord(const std::string& request) {
    constexpr std::size_t sizeOffset = 56, countOffset = 60, blockSize = 64;
    Call(request);
    std::vector<std::string> packets;
    if (static_cast<SmResponse>(ReadNumber(Receive(HeaderSize).substr(0, 2))) != SmResponse::Record) return packets;
    std::string block = Receive(blockSize);
    const std::uint64_t subRecords = ReadNumber(block.substr(countOffset, 4));
    do {
        if (subRecords != 0) block = Receive(HeaderSize + blockSize).substr(HeaderSize);
        packets.push_back(Receive(ReadNumber(block.substr(sizeOffset, 4))));
    } while (packets.size() < subRecords);
    return packets;
}

std::string CmDatabaseConnection::Receive(std::size_t size) {
    std::string bytes(size, '\0');
    for (std::size_t done = 0; done < size;)
        done += CheckTransfer(recv(mSocket->descriptor, &bytes[done], size - done, 0), "Reading from the database");
    return bytes;
}

std::size_t CmDatabaseConnection::CheckTransfer(ssize_t count, const char* action) {
    if (count > 0) return static_cast<std::size_t>(count);
    if (count < 0 && errno == EINTR) return 0;
    const int error = count == 0 ? ECONNRESET : errno == EAGAIN ? ETIMEDOUT : errno;
    shutdown(mSocket->descriptor, SHUT_RDWR);
    throw std::system_error(error, std::generic_category(), action);
}

CmTableRecorder::SmMedia::SmMedia(std::string_view packet) {
    const std::uint64_t type = packet.size() > HeaderEnd ? ReadNumber(packet.substr(0, TypeEnd)) : 0;
    isVideo = type == 0x0010;
    isKeyFrame = isVideo && (packet[FlagsEnd - 1] & 1) != 0;
    hasTime = isVideo || type == 0x0020 || type == 0x0030;
    isNumbered = hasTime && ReadNumber(packet.substr(Number, NumberSize)) != 0;
    if (hasTime) time = storedTime = ReadTime(packet, isVideo ? PictureTime : StreamTime);
    if (isVideo) keyFrameTime = ReadTime(packet, StreamTime);
    const std::hash<std::string_view> hash;
    content = hash(packet.substr(0, StreamTime)) * 31 + hash(packet.substr(hasTime ? HeaderEnd : 0, HashedBytes));
}

CmTableRecorder::SmMedia::SmMedia(const ImMediaData* packet) : SmMedia(GetView(*packet)) {
    time = packet->GetBeginTimeStamp();
    const auto* const number = dynamic_cast<const ImInt64Property*>(packet->GetProperty(PropertyKeys::SequenceNumber));
    if (number != nullptr) sequence = number->GetValue();
}

CmTableRecorder::CmTableRecorder(CmDatabaseConnection& connection, const std::string& bank, const std::string& table,
                                 SmSigning signing)
    : mConnection(connection), mBank(bank), mName(table), mSigning(signing) {
    Open();
}

void CmTableRecorder::Add(const std::vector<ImMediaData*>& packets) {
    if (packets.empty()) return;
    const SmMedia first(packets.front());
    if (first.isVideo && !first.isKeyFrame && first.keyFrameTime == mLostKeyFrame)
        throw std::runtime_error("The key frame of these pictures was not stored");
    // If anything fails from here on, the next call opens everything anew.
    const bool isOpen = std::exchange(mIsOpen, false);
    if (first.isKeyFrame) mLostKeyFrame = first.keyFrameTime;
    if (!isOpen || mConnection.Renew() != mSession) Open();
    const auto isStored = [this](const ImMediaData* packet) { return IsStored(SmMedia(packet)); };
    Store({std::find_if_not(packets.begin(), packets.end(), isStored), packets.end()});
    if (first.isKeyFrame) mLostKeyFrame = 0;
    mIsOpen = true;
}

void CmTableRecorder::Open() {
    try {
        CloseTable();
    } catch (const std::runtime_error&) {
        // The last records may be lost.
    }
    const int previous = std::exchange(mSession, mConnection.Renew());
    if (previous != mSession) mPackets.clear();  // The server can have stored more than it was able to confirm.
    const bool exists = Call(SmPacket(SmRequest::TableExists, 0, mName).bytes) != 0;
    try {
        OpenTable(exists ? OpenExisting : OpenOrCreate);  // It can have been moved to another bank.
    } catch (const std::runtime_error&) {
        if (!exists) throw;
        OpenTable(OpenOrCreate);  // Its disk is read-only, or a power cut has left it without columns.
    }
    if (mPackets.empty()) ReadEnd();
}

void CmTableRecorder::OpenTable(std::uint16_t mode) {
    CloseTable();
    SmPacket open(SmRequest::OpenTable);
    open.U16(mode).U16(mName.size()).U16(mBank.size()).Zeros(6).U16(FiveColumns).Zeros(2);
    mTable = Call(open.Bytes(mName).Bytes(mBank).bytes);
    if (mSigning == SmSigning::On)
        Call(SmPacket(SmRequest::SignTable).U16(mName.size()).U16(true).Zeros(4).Bytes(mName).bytes);
    mCursor = Call(OpenCursor(*mTable, RecordingCursor));
    mMediaColumn = Call(GetColumnId(SmRequest::GetColumnIdOfTableWriteCursor, mCursor, MediaColumn));
    mMotionColumn = Call(GetColumnId(SmRequest::GetColumnIdOfTableWriteCursor, mCursor, MotionColumn));
    mHasMotion = false;
}

void CmTableRecorder::ReadEnd() {
    const std::uint64_t cursor = Call(OpenCursor(*mTable, ReadingCursor));
    const std::uint64_t column = Call(GetColumnId(SmRequest::GetColumnIdOfTableReadCursor, cursor, MediaColumn));
    const auto move = [&](SmRequest request) {
        return Call(SmPacket(request).U32(cursor).U32(column).Zeros(8).bytes) != 0;
    };
    std::deque<SmMedia> end;
    bool isThere = move(SmRequest::MoveLast);
    while (isThere && end.size() < RememberedPackets && (end.empty() || !end.front().isKeyFrame)) {
        const std::vector<std::string> packets =
            mConnection.GetRecord(SmPacket(SmRequest::GetRecords).U32(cursor).U32(1).U32(column).bytes);
        const std::vector<SmMedia> media(packets.begin(), packets.end());
        end.insert(end.begin(), media.begin(), media.end());
        isThere = move(SmRequest::MovePrevious);
    }
    Call(SmPacket(SmRequest::CloseCursor).U32(cursor).Zeros(4).bytes);
    mPackets = std::move(end);
}

void CmTableRecorder::Close() {
    if (mConnection.Renew() != mSession) Open();  // Only an answer tells that what was stored before is safe.
    mIsOpen = false;
    CloseTable();
}

void CmTableRecorder::CloseTable() {
    // This closes the cursor too. The database gives the number to the next table that is opened.
    if (const auto table = std::exchange(mTable, std::nullopt))
        Call(SmPacket(SmRequest::CloseTable).U32(*table).Zeros(4).bytes);
}

const CmTableRecorder::SmMedia* CmTableRecorder::FindLast(bool isVideo) const {
    const auto last =
        std::find_if(mPackets.rbegin(), mPackets.rend(), [&](const SmMedia& each) { return each.isVideo == isVideo; });
    return last == mPackets.rend() ? nullptr : &*last;
}

bool CmTableRecorder::IsStored(const SmMedia& packet) const {
    const SmMedia* const last = FindLast(packet.isVideo);
    // Times are only moved forward. Pictures without a number can be alike, so theirs must be near.
    const auto isSame = [&](const SmMedia& each) {
        const std::int64_t shift = each.storedTime - packet.time;
        return each.content == packet.content && shift >= 0 && (packet.isNumbered || shift <= LargestCorrection);
    };
    return last != nullptr && packet.time <= last->time && std::any_of(mPackets.begin(), mPackets.end(), isSame);
}

std::int64_t CmTableRecorder::GetTime(const SmMedia& packet) const {
    if (packet.isVideo || FindLast(/*isVideo=*/true) == nullptr) return packet.time;
    const std::int64_t latest = mPackets.back().storedTime;
    const bool isOld = latest - mPackets.front().storedTime < LargestLag &&
                       packet.time - latest > std::abs(packet.time - mPreviousEnd);
    const SmMedia* const sound = FindLast(/*isVideo=*/false);
    const bool isAlone = sound != nullptr && packet.sequence == sound->sequence &&
                         packet.time - std::max(latest, sound->time) > SmallestJump;
    return isOld || isAlone ? latest : packet.time;
}

void CmTableRecorder::Continue(const SmMedia& packet) {
    if (mPackets.empty()) return;
    const std::int64_t time = GetTime(packet), latest = mPackets.back().storedTime;
    const std::int64_t interval = mPackets.size() > 1 ? latest - mPackets.end()[-2].storedTime : 0;
    const SmMedia* const sameKind = FindLast(packet.isVideo);
    const bool isEarlier =
        time < latest - LargestLag || (sameKind != nullptr && time < sameKind->time - LargestCorrection);
    // The current group of pictures continues after the change, so sound does not begin the new archive.
    if (isEarlier && (packet.isVideo || FindLast(/*isVideo=*/true) == nullptr)) {
        Open();  // The cursor accepts nothing that is earlier than its last record.
        mPreviousEnd = latest;
        mPackets.clear();
    } else if (time - latest > SmallestGap + 3 * interval ||
               (mPackets.back().sequence != 0 && packet.sequence != mPackets.back().sequence)) {
        Call(SmPacket(SmRequest::BreakSequence).U64(time).Zeros(8).U32(*mTable).Zeros(4).bytes);
        mHasMotion = false;  // Motion that goes on must be started again, as after Open.
    }
}

void CmTableRecorder::Store(const std::vector<ImMediaData*>& packets) {
    if (packets.empty()) return;
    std::vector<SmMedia> media(packets.begin(), packets.end());
    Continue(media.front());
    const SmMedia* const last = FindLast(media.front().isVideo);
    std::int64_t keyFrameTime = last != nullptr ? last->keyFrameTime : media.front().keyFrameTime;
    std::int64_t latest = mPackets.empty() ? 0 : mPackets.back().storedTime;
    SmPacket columns, records, motion;
    columns.U32(mMediaColumn);
    std::size_t size = 0;
    bool hasMotion = mHasMotion;
    for (std::size_t i = 0; i < media.size(); ++i) {
        SmMedia& packet = media[i];
        const std::string_view bytes = GetView(*packets[i]);
        packet.storedTime = latest = std::max(GetTime(packet), latest + 1);
        if (packet.isKeyFrame) keyFrameTime = latest;
        packet.keyFrameTime = keyFrameTime;
        records.Record(latest, latest, bytes.size(), 0, false).Bytes(bytes);
        char* const header = &records.bytes[records.bytes.size() - bytes.size()];
        if (packet.hasTime) WriteTime(header + StreamTime, packet.isVideo ? keyFrameTime : latest);
        if (packet.isVideo) WriteTime(header + PictureTime, latest);
        size += SubRecordOverhead + bytes.size();
        const bool isKnown = packets[i]->GetProperty(PropertyKeys::HasMotion) != nullptr;  // Not of sound, for example.
        if (!isKnown || HasMotion(*packets[i]) == hasMotion) continue;
        columns.U32(mMotionColumn);
        motion.Record(latest, latest, 0, 0, hasMotion = !hasMotion);
    }
    SmPacket request(SmRequest::AddRecords);
    request.U32(mCursor).U32(columns.bytes.size() / 4).Zeros(8).Bytes(columns.bytes);
    request.Record(media.front().storedTime, latest, size, media.size(), false);
    Call(request.Bytes(records.bytes).Bytes(motion.bytes).bytes);
    mPackets.insert(mPackets.end(), media.begin(), media.end());
    while (mPackets.size() > RememberedPackets) mPackets.pop_front();
    mHasMotion = hasMotion;
}

}  // namespace NmExamples
