#include "Database/Server/PerformanceCounters.h"

#include <exception>
#include <utility>

#include "Primitives/Error/Attempt.h"
#include "Primitives/File/FileHelpers.h"

namespace NmDatabase {

CmFilePerformanceCounterManager::CmFilePerformanceCounterManager(NmFile::CmFile file) : mFile(std::move(file)) {
    Start(NmTimeStamp::CmTimeSpan::FromSeconds(1), nullptr);
}

CmFilePerformanceCounterManager::~CmFilePerformanceCounterManager() {
    NmError::Attempt([this] { Cancel(); });
    NmError::Attempt([this] { SaveIfChanged(); });
}

void CmFilePerformanceCounterManager::UpdateCallCounters(std::size_t operation, std::uint64_t milliseconds) {
    mCounters[operation].lastMilliseconds.store(milliseconds, std::memory_order_relaxed);
    mCounters[operation].calls.fetch_add(1, std::memory_order_relaxed);
}

bool CmFilePerformanceCounterManager::OnTimer(void*) {
    SaveIfChanged();
    return true;
}

std::string CmFilePerformanceCounterManager::Format() const {
    std::string text;
    const auto addMetric = [&](const std::string& name, const char* type, const char* help, auto SmCounters::*value) {
        text += "# HELP " + name + " " + help + "\n# TYPE " + name + " " + type + "\n";
        for (std::size_t i = 0; i < mCounters.size(); ++i) {
            if (mCounters[i].calls == 0) continue;
            text += name + "{operation=\"" + SessionOperations[i].name + "\"} " +
                    std::to_string((mCounters[i].*value).load()) + "\n";
        }
    };
    addMetric("ostrakit_database_calls_total", "counter", "Calls since the server started, including failed ones.",
              &SmCounters::calls);
    addMetric("ostrakit_database_last_call_milliseconds", "gauge", "The duration of the latest call.",
              &SmCounters::lastMilliseconds);
    return text;
}

void CmFilePerformanceCounterManager::SaveIfChanged() {
    try {
        std::string text = Format();
        if (text == mSaved) return;
        // Nobody needs the file after a power cut.
        NmFile::CmFileHelpers::SaveFile(mFile, text, NmFile::CmFileHelpers::SmSync::No);
        mSaved = std::move(text);
    } catch (const std::exception&) {
        // The next tick tries again.
    }
}

}  // namespace NmDatabase
