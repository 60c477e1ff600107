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
    GetTimeSliceOfCursor = 45,
    GetRecords = 46,
    Record = 47,
    AddRecords = 48,
    SignTable = 60,
    BreakSequence = 109,
    SetStickers = 115,
    Authenticate = 117
};
enum class SmResponse : std::uint16_t {
    Success = 2,
    Failure = 3,
    Integer = 4,
    Times = 5,
    Table = 8,
    Cursor = 10,
    Record = 11,
    Records = 12,
    Event = 13
};

constexpr std::size_t HeaderSize = 8, SubRecordOverhead = 32;
constexpr std::uint16_t AnonymousMethod = 1, TokenMethod = 4, OpenExisting = 0, OpenOrCreate = 1, FiveColumns = 2;
constexpr std::uint16_t ReadingCursor = 3, RecordingCursor = 4;
constexpr std::uint32_t NoTable = 0xFFFFFFFF;
constexpr std::string_view MediaColumn = "7ea9b53b-749e-420b-891b-43b238f6144e";
constexpr std::string_view MotionColumn = "908d3e34-3510-4372-9e3f-20c53b92490a";

// All in milliseconds. The first two tell a clock that was set back from one that was corrected, and from sound that
// arrives later than the video.
constexpr std::int64_t LargestCorrection = 1000, LargestLag = 10'000, SmallestGap = 2000;
constexpr std::size_t RememberedPackets = 2000, HashedBytes = 4096;
constexpr int MostSoundInGroup = 1000;  // More means that the video has ended.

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

std::string_view GetView(const ImMediaData& packet) {
    return {reinterpret_cast<const char*>(packet.GetDataPointer()), packet.GetDataSize()};
}

// The header of a packet; see doc/packets.md.
constexpr std::size_t TypeEnd = 2, SequenceNumber = 8, FlagsEnd = 12, StreamTime = 12, PictureTime = 20, TimeSize = 8,
                      HeaderEnd = 32;

bool IsVideo(std::string_view packet) {
    return packet.size() > HeaderEnd && ReadNumber(packet.substr(0, TypeEnd)) == 0x0010;
}
bool IsKeyFrame(std::string_view packet) { return IsVideo(packet) && (packet[FlagsEnd - 1] & 1) != 0; }

// Changes a packet's own time, and moves the time of the key frame that a picture depends on.
void Stamp(std::string& request, std::size_t packet, std::int64_t time, std::int64_t keyFrameShift) {
    const auto write = [&](std::size_t offset, std::uint64_t value) {
        for (std::size_t i = TimeSize; i-- > 0; value >>= 8) request[packet + offset + i] = static_cast<char>(value);
    };
    const std::string_view bytes = std::string_view(request).substr(packet);
    if (bytes.size() <= HeaderEnd) return;
    if (!IsVideo(bytes)) return write(StreamTime, static_cast<std::uint64_t>(time));
    write(StreamTime, ReadNumber(bytes.substr(StreamTime, TimeSize)) + static_cast<std::uint64_t>(keyFrameShift));
    write(PictureTime, static_cast<std::uint64_t>(time));
}

bool IsNumbered(const ImMediaData* packet) {
    return IsVideo(GetView(*packet)) && ReadNumber(GetView(*packet).substr(SequenceNumber, 2)) != 0;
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

CmDatabaseConnection::CmDatabaseConnection(std::uint16_t port, const std::string& token) {
    const sockaddr_in address = GetLoopback(port);
    Check(connect(mSocket.descriptor, reinterpret_cast<const sockaddr*>(&address), sizeof address),
          "Connecting to the database");
    const int on = 1;
    setsockopt(mSocket.descriptor, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
    const timeval longestSilence{60, 0};
    for (const int direction : {SO_RCVTIMEO, SO_SNDTIMEO})
        setsockopt(mSocket.descriptor, SOL_SOCKET, direction, &longestSilence, sizeof longestSilence);
    SmPacket login(SmRequest::Authenticate);
    login.U64(token.empty() ? AnonymousMethod : TokenMethod).U16(token.size()).Zeros(6).Bytes(token);
    Call(login.bytes);
}

void CmDatabaseConnection::SetNoStickers() { Call(SmPacket(SmRequest::SetStickers).Zeros(8).bytes); }

void CmDatabaseConnection::ApplyConfiguration(const std::string& document) {
    Call(SmPacket(SmRequest::ApplyConfiguration).U32(document.size()).Zeros(4).Bytes(document).bytes);
}

std::size_t CmDatabaseConnection::CheckTransfer(ssize_t count, const char* action) {
    if (count >= 0) return static_cast<std::size_t>(count);
    if (errno == EINTR) return 0;
    const int error = errno;
    shutdown(mSocket.descriptor, SHUT_RDWR);
    throw std::system_error(error, std::generic_category(), action);
}

std::string CmDatabaseConnection::Receive(std::size_t size) {
    std::string bytes(size, '\0');
    for (std::size_t done = 0; done < size;) {
        const ssize_t count = recv(mSocket.descriptor, &bytes[done], size - done, 0);
        if (count == 0) throw std::runtime_error("The database has closed the connection");
        done += CheckTransfer(count, "Reading from the database");
    }
    return bytes;
}

std::uint64_t CmDatabaseConnection::Call(const std::string& request) {
    for (std::size_t done = 0; done < request.size();) {
        const ssize_t count = send(mSocket.descriptor, &request[done], request.size() - done, MSG_NOSIGNAL);
        done += CheckTransfer(count, "Writing to the database");
    }
    const std::string response = Receive(HeaderSize + 8);
    const std::string_view block = std::string_view(response).substr(HeaderSize);
    switch (static_cast<SmResponse>(ReadNumber(response.substr(0, 2)))) {
        case SmResponse::Success:
        case SmResponse::Event:
            return ReadNumber(block);
        case SmResponse::Integer:
            Receive(8);  // The second value.
            return ReadNumber(block);
        case SmResponse::Times:
            return ReadNumber(Receive(6 * 8).substr(8, 8));  // The end of a time slice.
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

void CmDatabaseConnection::ListenForEvents() {
    constexpr int mostPending = 1000;
    Call(SmPacket(SmRequest::StartListeningForEvents).U64(mostPending).Zeros(8).bytes);
}

std::optional<SmDatabaseEvent> CmDatabaseConnection::ReadEvent(std::int64_t timeout) {
    constexpr std::uint32_t firstNotice = 100, lastNotice = 102;  // These say why there is no event.
    const std::string text = std::to_string(timeout);
    SmDatabaseEvent event;
    event.time = static_cast<std::int64_t>(
        Call(SmPacket(SmRequest::GetEvent).U64(0).U16(text.size()).Zeros(6).Bytes(text).bytes));
    const std::string block = Receive(32);
    const auto number = [&](std::size_t offset) { return ReadNumber(std::string_view(block).substr(offset, 4)); };
    event.id = static_cast<std::uint32_t>(number(0));
    event.severity = static_cast<std::uint32_t>(number(4));
    std::string bankId, secondTable, subject;
    std::size_t size = 8;
    for (std::string* each : {&event.message, &event.bank, &bankId, &event.table, &secondTable, &subject}) {
        *each = Receive(number(size));
        size += 4;
    }
    if (event.id >= firstNotice && event.id <= lastNotice) return std::nullopt;
    return event;
}

std::vector<std::string> CmDatabaseConnection::GetRecord(const std::string& request) {
    constexpr std::size_t sizeOffset = 56, countOffset = 60, blockSize = 64;
    Call(request);
    std::vector<std::string> packets;
    std::uint64_t size = 0;
    // Returns the number of sub-records.
    const auto receiveBlock = [&]() -> std::uint64_t {
        const std::string block = Receive(blockSize);
        size = ReadNumber(block.substr(sizeOffset, 4));
        return ReadNumber(block.substr(countOffset, 4));
    };
    if (static_cast<SmResponse>(ReadNumber(Receive(HeaderSize).substr(0, 2))) != SmResponse::Record) return packets;
    const std::uint64_t count = receiveBlock();
    if (count == 0) packets.push_back(Receive(size));
    while (packets.size() < count) {
        Receive(HeaderSize);
        receiveBlock();
        packets.push_back(Receive(size));
    }
    return packets;
}

CmTableRecorder::SmHash::SmHash(std::string_view packet) {
    std::string bytes(packet.substr(0, HashedBytes));
    if (IsVideo(packet)) {
        constexpr std::size_t size = PictureTime + TimeSize - StreamTime;
        times = std::hash<std::string_view>()(packet.substr(StreamTime, size));
        bytes.erase(StreamTime, size);
    }
    content = std::hash<std::string>()(bytes);
}

CmTableRecorder::CmTableRecorder(CmDatabaseConnection& connection, const std::string& bank, const std::string& table,
                                 SmSigning signing)
    : mConnection(connection), mBank(bank), mName(table), mSigning(signing) {
    OpenTable(OpenOrCreate);
    ReadEnd();
    OpenCursor();
}

void CmTableRecorder::OpenTable(std::uint16_t mode) {
    SmPacket open(SmRequest::OpenTable);
    open.U16(mode).U16(mName.size()).U16(mBank.size()).Zeros(6).U16(FiveColumns).Zeros(2).Bytes(mName).Bytes(mBank);
    mTable = static_cast<std::uint32_t>(mConnection.Call(open.bytes));
    if (mSigning == SmSigning::On)
        mConnection.Call(SmPacket(SmRequest::SignTable).U16(mName.size()).U16(true).Zeros(4).Bytes(mName).bytes);
}

void CmTableRecorder::ReopenTable() {
    try {
        Close();
    } catch (const std::runtime_error&) {
        // The last records may be lost.
    }
    try {
        OpenTable(OpenExisting);  // It may have been moved to another bank.
    } catch (const std::runtime_error&) {
        OpenTable(OpenOrCreate);
    }
}

void CmTableRecorder::ReadEnd() {
    const std::uint32_t cursor = OpenCursor(ReadingCursor), media = GetColumnId(ReadingCursor, cursor, MediaColumn);
    const auto move = [&](SmRequest request) {
        return mConnection.Call(SmPacket(request).U32(cursor).U32(media).Zeros(8).bytes) != 0;
    };
    bool isThere = move(SmRequest::MoveLast);
    if (isThere)
        mPreviousEnd = static_cast<std::int64_t>(
            mConnection.Call(SmPacket(SmRequest::GetTimeSliceOfCursor).U64(media).U32(cursor).Zeros(4).bytes));
    for (bool hasKeyFrame = false; isThere && !hasKeyFrame && mHashes.size() < RememberedPackets;
         isThere = move(SmRequest::MovePrevious)) {
        const std::vector<std::string> packets =
            mConnection.GetRecord(SmPacket(SmRequest::GetRecords).U32(cursor).U32(1).U32(media).bytes);
        const std::vector<SmHash> hashes(packets.begin(), packets.end());
        mHashes.insert(mHashes.begin(), hashes.begin(), hashes.end());
        hasKeyFrame = !packets.empty() && IsKeyFrame(packets.front());
    }
    CloseCursor(cursor);
}

void CmTableRecorder::OpenCursor() {
    mStored.hasMotion = false;
    mCursor = OpenCursor(RecordingCursor);
    mMediaColumn = GetColumnId(RecordingCursor, mCursor, MediaColumn);
    mMotionColumn = GetColumnId(RecordingCursor, mCursor, MotionColumn);
}

std::uint32_t CmTableRecorder::OpenCursor(std::uint16_t kind) {
    const SmPacket request = SmPacket(SmRequest::OpenCursor).Zeros(8).U32(mTable).Zeros(4).U16(kind).Zeros(6);
    return static_cast<std::uint32_t>(mConnection.Call(request.bytes));
}

std::uint32_t CmTableRecorder::GetColumnId(std::uint16_t kind, std::uint32_t cursor, std::string_view name) {
    SmPacket request(kind == ReadingCursor ? SmRequest::GetColumnIdOfTableReadCursor
                                           : SmRequest::GetColumnIdOfTableWriteCursor);
    request.Zeros(8).U32(cursor).U16(name.size()).Zeros(2).Bytes(name);
    return static_cast<std::uint32_t>(mConnection.Call(request.bytes));
}

std::ptrdiff_t CmTableRecorder::CountRepeated(const std::vector<ImMediaData*>& packets) const {
    if (packets.empty() || packets.front()->GetBeginTimeStamp() > std::max(mStored.latest, mPreviousEnd)) return 0;
    // The times can have been changed before they were stored.
    const bool ignoresTimes = std::any_of(packets.begin(), packets.end(), IsNumbered);
    const auto isNew = [&](const ImMediaData* packet) {
        return std::none_of(mHashes.begin(), mHashes.end(), [&, hash = SmHash(GetView(*packet))](const SmHash& each) {
            return each.content == hash.content && (ignoresTimes || each.times == hash.times);
        });
    };
    return std::find_if(packets.begin(), packets.end(), isNew) - packets.begin();
}

bool CmTableRecorder::IsOldSound(const ImMediaData& packet) const {
    const std::int64_t time = packet.GetBeginTimeStamp();
    return mStored.latest == 0 && !IsVideo(GetView(packet)) && time <= mPreviousEnd && time > mPreviousEnd - LargestLag;
}

std::int64_t CmTableRecorder::GetTime(const ImMediaData& packet) const {
    const std::int64_t time = packet.GetBeginTimeStamp(), latest = mStored.latest;
    const bool isOld = !IsVideo(GetView(packet)) && latest != 0 && latest - mStored.begin < LargestLag &&
                       time - latest > std::abs(time - mPreviousEnd);
    return isOld ? latest : time;
}

void CmTableRecorder::Prepare(const ImMediaData& packet) {
    const bool isVideo = IsVideo(GetView(packet));
    const std::int64_t time = GetTime(packet), sameKind = isVideo ? mStored.latestVideo : mStored.latestSound;
    const auto* const property = dynamic_cast<const ImInt64Property*>(packet.GetProperty(PropertyKeys::SequenceNumber));
    const std::int64_t lastSequence = std::exchange(mSequence, property != nullptr ? property->GetValue() : 0);
    // The current group of pictures continues after the change, so sound does not begin the new archive.
    const bool waitsForKeyFrame = !isVideo && mStored.latestVideo != 0 && mStored.soundSinceVideo < MostSoundInGroup;
    const bool wasClockSetBack =
        !waitsForKeyFrame && (time < sameKind - LargestCorrection || time < mStored.latest - LargestLag);
    const bool hasFailed = std::exchange(mHasFailed, true);  // Until the record is stored.
    if (hasFailed || wasClockSetBack) {
        if (hasFailed)
            ReopenTable();
        else
            CloseCursor(mCursor);  // It accepts nothing that is earlier than its last record.
        if (wasClockSetBack) {
            mPreviousEnd = mStored.latest;
            mStored = {};
            mHashes.clear();
        }
        OpenCursor();
    } else if (mStored.latest != 0 &&
               (mSequence != lastSequence || time - mStored.latest > SmallestGap + 3 * mStored.interval)) {
        mConnection.Call(SmPacket(SmRequest::BreakSequence).U64(time).Zeros(8).U32(mTable).Zeros(4).bytes);
        mStored.hasMotion = false;  // Motion that continues is stored as new motion, here and after OpenCursor.
    }
}

void CmTableRecorder::Add(const std::vector<ImMediaData*>& group) {
    const std::vector<ImMediaData*> packets(group.begin() + CountRepeated(group), group.end());
    if (packets.empty() || IsOldSound(*packets.front())) return;
    Prepare(*packets.front());

    SmStored stored = mStored;
    std::size_t size = 0;
    std::vector<std::int64_t> times, motionChanges;
    for (const ImMediaData* packet : packets) {
        const std::int64_t time = std::max(GetTime(*packet), stored.latest + 1);
        if (stored.begin == 0) stored.begin = time;
        stored.interval = time - std::exchange(stored.latest, time);
        times.push_back(time);
        size += SubRecordOverhead + packet->GetDataSize();
        if (HasMotion(*packet) != stored.hasMotion) motionChanges.push_back(time);
        stored.hasMotion = HasMotion(*packet);
    }
    const bool isVideo = IsVideo(GetView(*packets.back()));
    (isVideo ? stored.latestVideo : stored.latestSound) = GetTime(*packets.back());
    stored.soundSinceVideo = isVideo ? 0 : stored.soundSinceVideo + 1;

    SmPacket request(SmRequest::AddRecords);
    request.U32(mCursor).U32(1 + motionChanges.size()).Zeros(8).U32(mMediaColumn);
    for (std::size_t i = 0; i < motionChanges.size(); ++i) request.U32(mMotionColumn);
    request.Record(times.front(), times.back(), size, packets.size(), false);
    for (std::size_t i = 0; i < packets.size(); ++i) {
        const std::string_view packet = GetView(*packets[i]);
        const std::int64_t shift = times[i] - packets[i]->GetBeginTimeStamp();
        if (IsKeyFrame(packet)) stored.keyFrameShift = shift;
        request.Record(times[i], times[i], packet.size(), 0, false).Bytes(packet);
        if (shift != 0 || stored.keyFrameShift != 0)
            Stamp(request.bytes, request.bytes.size() - packet.size(), times[i], stored.keyFrameShift);
    }
    bool motion = mStored.hasMotion;
    for (const std::int64_t time : motionChanges) request.Record(time, time, 0, 0, motion = !motion);

    mConnection.Call(request.bytes);
    mHasFailed = false;
    mStored = stored;
    for (const ImMediaData* packet : packets) mHashes.emplace_back(GetView(*packet));
    while (mHashes.size() > RememberedPackets) mHashes.pop_front();
}

void CmTableRecorder::CloseCursor(std::uint32_t cursor) {
    mConnection.Call(SmPacket(SmRequest::CloseCursor).U32(cursor).Zeros(4).bytes);
}

void CmTableRecorder::Close() {
    // This closes the cursor too. The database gives the number to the next table that is opened.
    const std::uint32_t table = std::exchange(mTable, NoTable);
    mConnection.Call(SmPacket(SmRequest::CloseTable).U32(table).Zeros(4).bytes);
}

}  // namespace NmExamples
