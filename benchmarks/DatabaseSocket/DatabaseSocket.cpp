// Compares the database's TCP port with plain servers that transfer the same bytes. The clients of both sides send
// prepared bytes and do not parse the answers.
#include <fcntl.h>

#include <fstream>
#include <functional>
#include <list>
#include <thread>

#include "Database/Server/Server.h"
#include "Database/Server/SocketClientForTests.h"
#include "Testing/TemporaryFolder.h"
#include "benchmarks/Compare.h"

using namespace NmDatabase;
using NmMeasure::Compare;
using NmTesting::CmDescriptor;
using Client = CmTestSocketClient;
using Id = SmRequestId;

namespace {

constexpr int Pictures = 25;
constexpr std::size_t PictureSize = 20000;
// Receive blocks until exactly the expected number of bytes has come, so these sizes must match
// the server's format. With a size too large a client would wait for ever, and with one too small
// the rest would be taken for the start of the next answer.
constexpr std::size_t SuccessSize = 16, AddRecordHeadSize = 48, RecordHeadSize = 72;
// 16 + 72 + 25 * (72 + 20000) = 501888 bytes for an answer with a whole group.
constexpr std::size_t RecordsSize = 16 + RecordHeadSize + Pictures * (RecordHeadSize + PictureSize);

// Throws to end the benchmark. In a thread of CmPlainPair or of MeasureRecording nothing catches
// the exception, so there it terminates the process.
void Check(bool ok) {
    if (!ok) throw std::runtime_error("The benchmark got an unexpected result");
}
// Overwrites bytes and never resizes it, so the caller chooses the length beforehand. MSG_WAITALL
// keeps recv from returning with only part of a large message. The result is false when the peer
// has closed the connection, and the serving loops use that as their normal end.
bool Receive(int socket, std::string& bytes) {
    return recv(socket, bytes.data(), bytes.size(), MSG_WAITALL) == static_cast<ssize_t>(bytes.size());
}
// Serves for sockets and files alike. A partial write counts as a failure and is not continued.
void Put(int descriptor, const std::string& bytes) {
    Check(write(descriptor, bytes.data(), bytes.size()) == static_cast<ssize_t>(bytes.size()));
}
// The last byte of an answer is not 0 for a move that found a record.
char Exchange(Client& client, const std::string& request, std::string& answer) {
    // There is one request under way at a time, since the next can't be sent before the whole
    // answer has been read. The plain servers' answers pass the same test of the second byte, so
    // both sides do equal work in the client.
    client.Send(request);
    Check(Receive(client.GetDescriptor(), answer) && answer[1] != static_cast<char>(SmResponseId::Failure));
    return answer.back();
}

// A client with a thread of its own at the other end.
class CmPlainPair {
public:
    // The thread starts while the object is still being constructed. It can use mListener, which
    // is complete by then, and waits in Accept until the initializer of mClient connects.
    explicit CmPlainPair(std::function<void(int)> serve)
        : mThread([this, serve] {
              const CmDescriptor socket = mListener.Accept();
              const int on = 1;
              // Without this, Nagle's algorithm could hold back a small answer, and the comparison
              // would measure that delay.
              setsockopt(socket.Get(), IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
              serve(socket.Get());
          }) {}
    Client& GetClient() { return mClient; }

private:
    // The order of these members matters. The listener must exist before the thread accepts and
    // before the client asks for the port. Destruction runs backwards, so the client goes before
    // mThread is joined; serve returns only once its Receive fails, and the join waits for that.
    NmTesting::CmListener mListener;
    std::jthread mThread;
    Client mClient{mListener.GetPort(), Client::SmLogin::None};
};

// A request to add a group, which can be moved on in time.
class CmGroupRequest {
public:
    // Encodes the packet once, outside the measured time. Copies of the object have bytes of their
    // own, so each side moves its times on independently.
    explicit CmGroupRequest(const SmOpenColumn& writer)
        : mBytes(Encode(Id::AddRecords, AddRequest(writer, MakeGroup(0, Pictures, PictureSize)))) {}
    std::size_t GetSize() const { return mBytes.size(); }

    // Sends the group count times and waits for each answer. The times stay changed in mBytes, so
    // a later call goes on from where this one stopped.
    void Send(Client& client, int count) {
        std::string answer(SuccessSize, 0);
        while (count-- > 0) {
            for (int i = 1; i <= Pictures; ++i) {
                // Finds the records from the end of the packet, where they lie one after another
                // with 48 + 20000 = 20048 bytes each. With i = 1 this is the last record, with i =
                // 25 the first. PacketHeaderSize then skips the header at the start of the record.
                char* const slice = &mBytes[mBytes.size() - i * (AddRecordHeadSize + PictureSize) + PacketHeaderSize];
                const auto time = NmBitStream::Load<std::endian::big, std::int64_t>(slice) + 1000;
                NmBitStream::Store<std::endian::big>(slice, time);
                // The two times lie side by side as big-endian 64-bit numbers and are kept equal,
                // so only the first needs to be read.
                NmBitStream::Store<std::endian::big>(slice + sizeof time, time);
            }
            Exchange(client, mBytes, answer);
        }
    }

private:
    std::string mBytes;
};

struct SmBench {
    // Declared first, so that the folder is removed only after the server has been destroyed.
    NmTesting::CmTemporaryFolder folder;
    std::string bank = folder / "bank";
    CmServer server;
};

void MeasureMoves(SmBench& bench) {
    Client client(bench.server.GetPort());
    const SmOpenColumn writer = client.OpenMedia(SmCursorKind::RecordingWrite, "Small", bench.bank);
    // Writes Times + 1 records, one more than walk visits, so that every move finds one.
    for (int i = 0; i <= NmMeasure::Times; ++i) client.Ask(Id::AddRecords, AddRequest(writer, MakeGroup(i, 1, 100)));
    client.Ask(Id::CloseTable, SmCloseTableRequest{writer.table});
    const SmOpenColumn reader = client.OpenMedia(SmCursorKind::TableRead, "Small");
    const SmMoveNextRequest move{{reader.cursor, reader.column}};
    const std::string first = Encode(Id::MoveFirst, move), next = Encode(Id::MoveNext, move);
    // The thread refers to next, which is declared earlier and so outlives it. One buffer size
    // fits both requests, because first and next encode the same structure.
    CmPlainPair echo([&](int socket) {
        // Filled with 1, because walk takes a last byte of 0 for a move that found nothing.
        const std::string answer(SuccessSize, 1);
        for (std::string request = next; Receive(socket, request);) Put(socket, answer);
    });
    std::string answer(SuccessSize, 0);
    const auto walk = [&](Client& each) {
        // Each walk begins with MoveFirst, so it can be repeated without running off the end of
        // the table.
        for (int i = 0; i < NmMeasure::Times; ++i) Check(Exchange(each, i == 0 ? first : next, answer) != 0);
    };
    Compare(
        "round trip of a move", NmMeasure::Times, [&] { walk(client); }, "echo", [&] { walk(echo.GetClient()); });
}

void MeasureRecording(SmBench& bench, int connections, int groupsPerCall) {
    // Lists, because ours and theirs keep pointers to clients, and elements of a list stay in
    // place when others are added.
    std::list<Client> clients;
    std::list<CmPlainPair> plainPairs;
    using CmSenders = std::vector<std::pair<Client*, CmGroupRequest>>;
    CmSenders ours, theirs;
    for (int i = 0; i < connections; ++i) {
        // The number of connections is part of the name, so that runs with different numbers do
        // not share tables or files.
        const std::string name = "Camera" + std::to_string(connections) + "-" + std::to_string(i);
        Client& client = clients.emplace_back(bench.server.GetPort());
        const CmGroupRequest request(client.OpenMedia(SmCursorKind::RecordingWrite, name, bench.bank));
        ours.emplace_back(&client, request);
        // Path and size are captured by value, since name and request end with this turn of the
        // loop while the thread goes on.
        CmPlainPair& pair = plainPairs.emplace_back([path = bench.folder / name, size = request.GetSize()](int socket) {
            const CmDescriptor file(open(path.c_str(), O_WRONLY | O_CREAT | O_APPEND, 0600));
            for (std::string bytes(size, 0); Receive(socket, bytes);) {
                Put(file.Get(), bytes);
                Put(socket, std::string(SuccessSize, 0));
            }
        });
        theirs.emplace_back(&pair.GetClient(), request);
    }
    const auto send = [groupsPerCall](CmSenders& senders) {
        // The threads are joined when the vector goes out of scope, so the measured time lasts
        // until the slowest connection is done.
        std::vector<std::jthread> threads;
        for (auto& each : senders)
            threads.emplace_back([&each, groupsPerCall] { each.second.Send(*each.first, groupsPerCall); });
    };
    const std::string name = "add a group, connections: " + std::to_string(connections);
    Compare(
        name.c_str(), connections * groupsPerCall, [&] { send(ours); }, "receive and append", [&] { send(theirs); }, 9);
}

void MeasureReading(SmBench& bench) {
    constexpr int groups = 100;
    Client client(bench.server.GetPort());
    const SmOpenColumn writer = client.OpenMedia(SmCursorKind::RecordingWrite, "Large", bench.bank);
    CmGroupRequest(writer).Send(client, groups);
    client.Ask(Id::CloseTable, SmCloseTableRequest{writer.table});
    const SmOpenColumn reader = client.OpenMedia(SmCursorKind::TableRead, "Large");
    const SmMoveNextRequest move{{reader.cursor, reader.column}};
    const std::string first = Encode(Id::MoveFirst, move), next = Encode(Id::MoveNext, move);
    const std::string get = Encode(Id::GetRecords, SmGetRecordsRequest{reader.cursor, {reader.column}});

    NmTesting::WriteText(bench.folder / "plain", std::string(groups * RecordsSize, 1));
    CmPlainPair plain([&](int socket) {
        const CmDescriptor file(open((bench.folder / "plain").c_str(), O_RDONLY));
        std::string moveRequest = next, getRequest = get, record(RecordsSize, 0);
        // Wraps round after the last group, in step with read, which starts again with MoveFirst.
        // Group i lies at offset i * 501888 in the plain file.
        for (int i = 0; Receive(socket, moveRequest); i = (i + 1) % groups) {
            Put(socket, std::string(SuccessSize, 1));
            Check(Receive(socket, getRequest) && pread(file.Get(), record.data(), RecordsSize, i * RecordsSize) > 0);
            Put(socket, record);
        }
    });
    std::string moved(SuccessSize, 0), record(RecordsSize, 0);
    const auto read = [&](Client& each) {
        for (int i = 0; i < groups; ++i) {
            Check(Exchange(each, i == 0 ? first : next, moved) != 0);
            Exchange(each, get, record);
        }
    };
    Compare(
        "move and get a group", groups, [&] { read(client); }, "pread and write", [&] { read(plain.GetClient()); });
}

void MeasureIdleMemory(SmBench& bench) {
    constexpr long connections = 200;
    // The second number in statm is the count of resident pages. Clients and server share this
    // process, so the result covers both ends of a connection.
    const auto residentBytes = [] {
        long total = 0, resident = 0;
        std::ifstream("/proc/self/statm") >> total >> resident;
        return resident * sysconf(_SC_PAGESIZE);
    };
    std::list<Client> clients;
    const long before = residentBytes();
    for (long i = 0; i < connections; ++i) clients.emplace_back(bench.server.GetPort());
    std::printf("resident memory of an idle connection: %ld KiB\n", (residentBytes() - before) / connections / 1024);
}

}  // namespace

int main() {
    SmBench bench;
    // Port 0 lets the system choose a free port, which the clients get from GetPort.
    bench.server.Start("<database_server><banks><bank><path>" + bench.bank +
                           "</path></bank></banks><socket_communication><port_number>0</port_number>"
                           "</socket_communication></database_server>",
                       SmMaintenance::With);
    // Comes first, because memory freed by the other measurements could be used again and hide the
    // growth.
    MeasureIdleMemory(bench);
    MeasureMoves(bench);
    MeasureReading(bench);
    MeasureRecording(bench, 1, 40);
    MeasureRecording(bench, 16, 8);
}
