// The search engine of the tests, "scripted-engine.so". The <plugin_configuration> of each object says how it behaves:
//
//     <refuse>Start</refuse>       That function returns false. GetData does so after its hits.
//     <throw>Start</throw>         Likewise, but it throws an int.
//     <omit>Start</omit>           That member of the object's table stays null.
//     <hits>10 20 1 a ...</hits>   Begin, end, flags (1 starts and 2 ends a sequence) and object id ("-" for none).
//     <then>wait</then>            After its hits, GetData waits for Stop. "endless" makes up hits until then, and
//                                  "slow" does so with pauses. <finite/> in the engine's own configuration forbids
//                                  both.
//
// An assistant echoes the request, but writes no response for <silent/>.
#pragma once

#include <Ostrakit/SearchEngine.h>

#include <condition_variable>
#include <functional>
#include <mutex>
#include <string>
#include <vector>

namespace NmTesting {

// The state that the engine shares with the test. The library's function GetEngineJournal returns it.
struct SmEngineJournal {
    std::mutex mutex;
    std::condition_variable changed;
    bool isRecording = false;
    std::vector<std::string> calls;  // For example "Start Speed 0 100": the function, the property and the arguments.
    int objects = 0;                 // Engines and their objects that have not been destroyed.
    int startsDuringGetData = 0;
    bool holdIndex = false;  // While this is set, Index waits after it has recorded its call.
    // If these are set, they run in place of the functions. Set them before the calls begin.
    std::function<bool(taviIndexData_t&)> onIndex;
    std::function<bool(taviQueryResult_t&, const taviLibrary_t&)> onGetData;
};

}  // namespace NmTesting
