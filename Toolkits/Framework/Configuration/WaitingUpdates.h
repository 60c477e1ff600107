// Updates of settings whose target cannot be reached just now. They are state and not commands: they wait until they
// can be applied, and nothing but a later update takes their place.
//
// Each update stays whole, because its target accepts or refuses it as a whole. One is dropped when a later one sets
// everything that it sets, so no old value comes after a new one, and the number of updates is bounded by that of the
// combinations of names that a host uses.
//
// Not thread-safe.
#pragma once

#include <Ostrakit/Toolkit.h>
#include <Ostrakit/ToolkitError.h>

#include <algorithm>
#include <exception>
#include <list>
#include <optional>
#include <utility>

namespace NmToolkit {

// Returns whether an update has failed because its target could not be reached. Otherwise the target has refused it.
inline bool IsUnreachable(const std::exception& error) {
    return dynamic_cast<const ImStreamError*>(&error) != nullptr ||
           dynamic_cast<const ImNotConnectedError*>(&error) != nullptr ||
           dynamic_cast<const ImAuthorizationError*>(&error) != nullptr ||
           dynamic_cast<const ImBreakError*>(&error) != nullptr;
}

// Adds a later update to settings that wait to be passed on together. Each name keeps its latest values.
inline void AddLaterSettings(ConfigurationList& waiting, const ConfigurationList& later) {
    waiting.remove_if([&](const auto& old) {
        return std::any_of(later.begin(), later.end(), [&](const auto& each) { return each.first == old.first; });
    });
    waiting.insert(waiting.end(), later.begin(), later.end());
}

class CmWaitingUpdates {
public:
    struct SmUpdate {
        ConfigurationList settings;
        bool isRefused = false;  // By somebody outside. Only those of its values apply that mask more than before.
    };

    bool IsEmpty() const { return mUpdates.empty(); }

    void Add(SmUpdate update) {
        const auto isSetAgain = [&](const auto& old) {
            return std::any_of(update.settings.begin(), update.settings.end(),
                               [&](const auto& setting) { return setting.first == old.first; });
        };
        mUpdates.remove_if([&](const SmUpdate& earlier) {
            return (earlier.isRefused || !update.isRefused) &&
                   std::all_of(earlier.settings.begin(), earlier.settings.end(), isSetAgain);
        });
        mUpdates.push_back(std::move(update));
    }

    // Returns the oldest update, or nothing if there is none.
    std::optional<SmUpdate> Take() {
        if (mUpdates.empty()) return std::nullopt;
        std::optional<SmUpdate> oldest = std::move(mUpdates.front());
        mUpdates.pop_front();
        return oldest;
    }

private:
    std::list<SmUpdate> mUpdates;
};

}  // namespace NmToolkit
