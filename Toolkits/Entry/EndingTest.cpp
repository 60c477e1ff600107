// A host may end in any way while every kind of toolkit is at work. Without arguments, this program serves media, and
// starts itself as such a host once for each way to end, over plain connections and over TLS.
#include <openssl/x509.h>
#include <unistd.h>

#include <csignal>
#include <cstdlib>
#include <functional>
#include <iostream>
#include <list>
#include <thread>

#include "Testing/Clips.h"
#include "Testing/ImageServer/StandInImageServer.h"
#include "Testing/MobileServer/StandInMobileServer.h"
#include "Testing/Program.h"
#include "Testing/TestAuthority.h"
#include "Toolkits/Audio/ListenerForTests.h"
#include "Toolkits/Export/ExportsForTests.h"
#include "Toolkits/Fork/ForksForTests.h"
#include "Toolkits/Renderer/Toolkit/HostForTests.h"

using namespace NmTesting;
using namespace NmToolkit;

// What the hosts have at their end is not deleted, as in many hosts. The sanitizers ask here whether to report that.
extern "C" int __lsan_is_turned_off() { return 1; }
// ThreadSanitizer asks for its options here. Without this one, it could report threads that nobody
// joined, and a report changes the exit status that RunHosts compares.
extern "C" const char* __tsan_default_options() { return "report_thread_leaks=0"; }

namespace {

// It goes to alarm(), in the hosts and in the child of EndInAChild. When the time is up, SIGALRM
// ends the process, and the shell then gives 128 + SIGALRM, which is the wanted status of none of
// the ways.
constexpr unsigned MostSeconds = 400;  // For a host, on a busy machine.

// Moves the object to the heap and never frees it, so its destructor does not run when the host
// ends. The reference is good for the rest of the process, which is why detached threads may
// capture it.
template <class T>
T& Keep(T object) {
    return *new T(std::move(object));
}

// Blocks SIGTERM for the calling thread alone, and returns the set so that the caller can unblock
// the signal or wait for it.
sigset_t BlockTermination() {
    sigset_t termination;
    sigemptyset(&termination);
    sigaddset(&termination, SIGTERM);
    pthread_sigmask(SIG_BLOCK, &termination, nullptr);
    return termination;
}

// The thread leaves the signal to the main thread, as those of the library do.
void RunForEver(const std::function<void()>& work) {
    // A new thread inherits the mask of its creator, so the signal is blocked before the thread
    // exists. Blocking it inside the thread would leave a moment in which the thread could take
    // it.
    const sigset_t termination = BlockTermination();
    std::thread([work] {
        for (;;) work();
    }).detach();
    // The caller must be able to take the signal again, or the raise() in the table below would
    // leave it pending and the host would not end by it.
    pthread_sigmask(SIG_UNBLOCK, &termination, nullptr);
}

void ReadForEver(const std::string& description) {
    auto& source = *Keep(StartSource(description));
    // The first read is on the calling thread, so the source has been used before the next one is
    // started. Only then does the background thread take over.
    Read(source);
    RunForEver([&source] { TryRead(source, Patience); });
}

void ExportForEver(const std::string& provider, const std::string& settings) {
    auto& toolkit = *Keep(Create<ImExportToolkit>(Describe("export", provider, settings)));
    RunForEver([&toolkit] {
        try {
            // The same toolkit exports again and again. An exception that left the thread's
            // function would call std::terminate and spoil the exit status.
            RunExport(toolkit);
        } catch (const std::exception&) {
            // The process is ending.
        }
    });
}

// Returns with the threads still working, so that main can end the process in the midst of it. The
// certificate argument is a thumbprint and is empty for plain connections.
void StartEverything(const std::string& camera, const std::string& microphone, const std::string& mobileCamera,
                     const std::string& certificate, const std::string& folder) {
    const auto dictionary = CreateDictionary();
    // Entries come before those that look them up: the recorder below refers to both "camera" and
    // "recording".
    dictionary->Add("camera", DescribeFork(camera));
    for (const char* pipe : {"recording", "log"}) dictionary->Add(pipe, DescribeFork("<pipe/>"));
    // This one description serves the recorder, a reader and the JPEG encoder, which thus all
    // branch off the same camera fork.
    const std::string branch = DescribeFork("<get_branch>" + DescribeLookup("camera") + "</get_branch>");
    dictionary->Add("recorder",
                    Describe("generic", "chrec",
                             "<source>" + branch + "</source><sink>" +
                                 DescribeFork("<get_sink>" + DescribeLookup("recording") + "</get_sink>") + "</sink>"));
    // The hash element is written only if there is a thumbprint, so the plain hosts have none in
    // their description.
    dictionary->Add(
        "database",
        Describe("source", "qvks",
                 "<database_server><banks><bank><path>" + folder +
                     "/bank</path></bank></banks><socket_communication><port_number>0</port_number>" +
                     (certificate.empty() ? "" : "<serverCertificateHash>" + certificate + "</serverCertificateHash>") +
                     "</socket_communication></database_server>"));
    std::string response;
    Keep(Create<ImServiceToolkit>(Describe("search", "metadata", "<server id='main'/>")))
        ->ProcessRequest("<start_server/>", response);

    ReadForEver(branch);
    ReadForEver(mobileCamera);
    ReadForEver(
        Describe("source", "zkr", "<jpeg_encoder><video_decoder>" + branch + "</video_decoder></jpeg_encoder>"));
    // FRAMES must be a string literal, because it is joined to its neighbours at compile time.
    ReadForEver(Describe("source", "imagefolder",
                         "<folder>" FRAMES "</folder><frames_per_second>10</frames_per_second>"
                         "<frames_to_read_ahead>3</frames_to_read_ahead>"));
    ReadForEver(DescribeFork("<get_branch>" + DescribeLookup("recording") + "</get_branch>"));

    auto& renderer = *new CmTestHost;
    const int tile = renderer.Connect(camera);
    renderer->DoLive(tile, ImRendererToolkit::UnlimitedFrameRate);
    // Waits until the tile has a picture, so the renderer is surely at work when the host ends.
    // The wait for an audio package below does the same for the audio toolkit.
    renderer.Await(tile, [](const SmTile& each) { return !each.pictures.empty(); });

    const auto& audio = Keep(Create<ImAudioToolkit>(Describe("audio", "aud", microphone)));
    const auto& listener = Keep(std::make_shared<NmToolkit::CmListener>());
    listener->Attach(*audio);
    audio->Connect();
    audio->DoLive();
    listener->AwaitPackages(1);

    const std::string track = DescribeSpan(0, 5000) + "<track type='video'>" + camera + "</track>";
    ExportForEver("mkv", "<file>" + folder + "/film.mkv</file>" + track);
    ExportForEver(
        "qvsi", "<codec_name>JPEG</codec_name><directory>" + folder + "</directory><time_zone>UTC</time_zone>" + track);
}

// Only threads of the host may take a signal, and here they all wait for it or block it.
void EndAtAnAwaitedSignal() {
    // The signal has to be blocked before it is sent. Otherwise its default action would end the
    // host with 128 + SIGTERM, but here it stays pending until sigwait takes it, and main goes on
    // to return 0.
    const sigset_t termination = BlockTermination();
    kill(getpid(), SIGTERM);
    int received = 0;
    sigwait(&termination, &received);
}

// A child process that could not start its program exits as a copy of the host.
void EndInAChild() {
    // The child has only the thread that called fork, yet it runs the exit handlers of the whole
    // host in std::exit. It sets an alarm of its own because a child does not inherit its
    // parent's.
    const pid_t child = fork();
    if (child == 0) {
        alarm(MostSeconds);
        execl("/nonexistent", "nonexistent", nullptr);
        std::exit(3);
    }
    int status = 0;
    // A child that hangs is ended by its alarm, so WIFEXITED is false. Status 4 then makes
    // RunHosts report this host, and _Exit skips the exit handlers.
    if (waitpid(child, &status, 0) != child || !WIFEXITED(status) || WEXITSTATUS(status) != 3) std::_Exit(4);
    // The parent must still be able to read from the camera fork after the child has exited.
    Read(*StartSource(DescribeFork("<get_branch>" + DescribeLookup("camera") + "</get_branch>")));
}

// The status is the one the shell gives: the exit code, or 128 plus the number of the signal. With
// SIGTERM as 15, that is 143.
struct SmWay {
    const char* name;
    void (*end)();
    int status = 0;
};
const SmWay ways[] = {
    {"return", [] {}},
    {"exit", [] { std::exit(0); }},
    {"quick_exit", [] { std::quick_exit(0); }},
    {"signal", [] { std::raise(SIGTERM); }, 128 + SIGTERM},
    {"awaited signal", EndAtAnAwaitedSignal},
    {"fork", EndInAChild},
};

// Gives the SHA-1 digest of the first certificate in the text as 40 upper-case digits. A byte 0x3A
// becomes "3A": the shift gives 3, and the mask gives 10, which picks 'A'.
std::string GetThumbprint(const std::string& pem) {
    // A length of -1 makes OpenSSL look for the terminating null, which a std::string has. The
    // text is not copied, so it must outlive the BIO.
    const std::unique_ptr<BIO, decltype(&BIO_free)> text(BIO_new_mem_buf(pem.data(), -1), BIO_free);
    const std::unique_ptr<X509, decltype(&X509_free)> certificate(
        PEM_read_bio_X509(text.get(), nullptr, nullptr, nullptr), X509_free);
    std::uint8_t bytes[EVP_MAX_MD_SIZE];
    unsigned size = 0;
    X509_digest(certificate.get(), EVP_sha1(), bytes, &size);
    std::string digits;
    for (unsigned i = 0; i < size; ++i)
        (digits += "0123456789ABCDEF"[bytes[i] >> 4]) += "0123456789ABCDEF"[bytes[i] & 15];
    return digits;
}

// Returns whether all hosts have ended as they wanted to.
bool RunHosts(const std::string& program, const std::string& certificate) {
    CmStandInImageServer server({.certificate = certificate});
    // The 600 pictures at 10 a second are a minute of video.
    const std::string camera = server.GetDescription(server.AddDevice(
        {.records = GroupIntoRecords(
             MakeVideoClip({.width = 64, .height = 48, .pictures = 600, .picturesPerSecond = 10, .groupLength = 10})),
         .pace = SmLivePace::RealTime}));
    const std::string microphone =
        server.GetDescription(server.AddDevice({.id = "10112233-4455-6677-8899-aabbccddeeff",
                                                .media = SmServedMedia::Audio,
                                                .records = GroupIntoRecords(MakeAudioClip(), 5)}),
                              "<media_type>AUDIO</media_type>");
    const CmStandInMobileServer mobileServer(
        {.certificate = certificate, .records = {{1000, {MakeFakeVideoPacket(1000, 1000)}}}});
    const std::string thumbprint = certificate.empty() ? "" : GetThumbprint(certificate);

    const CmTemporaryFolder folder;
    std::list<CmProgram> hosts;
    for (const SmWay& way : ways) {
        // The hosts run at the same time and write files of the same names, so each needs its own
        // folder.
        std::filesystem::create_directory(folder / way.name);
        // The shell tells a signal from an exit code.
        hosts.emplace_back(std::vector<std::string>{"sh", "-c", "\"$0\" \"$@\"; exit $?", program, way.name, camera,
                                                    microphone, mobileServer.GetDescription(), thumbprint,
                                                    folder / way.name});
    }
    bool isSound = true;
    // All hosts were started before the first is awaited, and they are collected in the order of
    // the table, so the front of the list belongs to this way. A wrong status does not stop the
    // loop, so every failing host is reported.
    for (const SmWay& way : ways) {
        const std::string output = hosts.front().ReadAll();
        const int status = hosts.front().Wait();
        hosts.pop_front();
        if (status == way.status) continue;
        std::cerr << "The host that ends by '" << way.name << "' " << (certificate.empty() ? "" : "over TLS ")
                  << "has ended with status " << status << ":\n"
                  << output << '\n';
        isSound = false;
    }
    return isSound;
}

}  // namespace

int main(int count, char** arguments) {
    // A host gets its own path and six arguments: the way to end, three descriptions, the
    // thumbprint and the folder. An empty thumbprint still counts, since the shell passes "$@" in
    // quotes.
    if (count == 7) {
        alarm(MostSeconds);
        StartEverything(arguments[2], arguments[3], arguments[4], arguments[5], arguments[6]);
        // Some ways do not come back from here. The others return, and the host ends with status 0
        // below.
        for (const SmWay& way : ways)
            if (way.name == std::string(arguments[1])) way.end();
        return 0;
    }
    const std::string certificate = TrustedAuthority().Issue({.names = {"localhost"}});
    const CmTemporaryFolder certificates;
    WriteText(certificates / "localhost.pem", certificate);
    std::filesystem::permissions(certificates / "localhost.pem", std::filesystem::perms::owner_read);
    // The hosts inherit the environment, so this must come before they are started.
    setenv("OSTRAKIT_CERTIFICATES", certificates.GetPath().c_str(), 1);
    // The plain hosts are done before those with TLS start. Both rounds run even if the first
    // fails, because the results are combined only afterwards.
    const bool plain = RunHosts(arguments[0], ""), secure = RunHosts(arguments[0], certificate);
    return plain && secure ? 0 : 1;
}
