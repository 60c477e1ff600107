// Plays a live source as a stream of its pictures: folder-player DESCRIPTION.xml COUNT
//
// With a folder of stills it makes a test camera: folder-player camera.xml 250 | ffplay -f mjpeg -
#include <Ostrakit/Ostrakit.h>

#include <cstdio>
#include <cstdlib>
#include <exception>
#include <fstream>
#include <iostream>
#include <iterator>
#include <memory>
#include <string>

using namespace NmToolkit;

// Creates a live source from the description in a file and copies the body of each picture to the
// standard output, one after the other, until COUNT is reached. Messages and progress go to the
// standard error, because anything else on the standard output would corrupt the stream.
int main(int argumentCount, char** arguments) {
    if (argumentCount != 3) {
        std::cerr << "folder-player DESCRIPTION.xml COUNT\n";
        return 1;
    }
    std::ifstream file(arguments[1]);
    if (!file) {
        std::cerr << "cannot read " << arguments[1] << '\n';
        return 1;
    }
    const std::string description(std::istreambuf_iterator<char>(file), {});
    const int count = std::atoi(arguments[2]);

    const std::unique_ptr<ImToolkit, void (*)(ImToolkit*)> toolkit(CreateInstance(description.c_str()), DeleteInstance);
    auto* live = dynamic_cast<ImLiveSourceToolkit*>(toolkit.get());
    // This also catches a null toolkit, since a dynamic_cast of null gives null.
    if (live == nullptr) {
        std::cerr << "no live source; set OSTRAKIT_DEBUG=/dev/stderr to see why\n";
        return 1;
    }
    try {
        live->ConnectSimple(5000);
        live->StartLiveStream({});
        std::int64_t first = 0;
        // The counter only advances for pictures, so other records don't use up COUNT. If COUNT is
        // not a number, atoi gives 0 and the loop is skipped.
        for (int i = 0; i < count;) {
            ImData* received = nullptr;
            if (live->GetLiveData(received, 2000) != StatusSuccess) {
                std::cerr << "no frame\n";
                return 1;
            }
            // Takes ownership before the type is known, so that the continue below frees the
            // record too.
            const std::unique_ptr<ImData> data(received);
            const auto* media = dynamic_cast<const ImMediaData*>(received);
            if (media == nullptr) continue;  // the state of the camera, for example
            if (i == 0) first = data->GetBeginTimeStamp();
            std::fwrite(media->GetMediaBodyPointer(), 1, media->GetMediaBodySize(), stdout);
            std::cerr << i++ << " +" << data->GetBeginTimeStamp() - first << " ms " << media->GetMediaBodySize()
                      << " bytes" << (data->GetProperty("Metadata") != nullptr ? " metadata" : "") << '\n';
        }
        live->StopLiveStream();
        live->Disconnect();
        // The loop doesn't look at the result of fwrite. The error flag of the stream stays set,
        // so this finds earlier failures as well as those of the last flush.
        if (std::fflush(stdout) != 0 || std::ferror(stdout) != 0) {
            std::cerr << "the pictures could not be written\n";
            return 1;
        }
    } catch (const ImToolkitError& error) {
        std::cerr << error.GetDescription() << '\n';
        return 1;
    } catch (const std::exception& error) {
        std::cerr << error.what() << '\n';
        return 1;
    }
}
