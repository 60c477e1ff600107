// How a source tells what an update of its settings means for the privacy masks of items that it has already delivered.
//
// Forks, queues and decoders hold such items. Without this, pictures that a new mask should hide would still leave them
// after the update, and late branches of a fork would get them with the old mask. So code that keeps an item also keeps
// the masks that the source had when it was read:
//
//     queue.push_back({source.GetHeldMasks(), Read(source)});
//     ...
//     item = UpdateMask(std::move(entry.item), entry.masks, source.GetHeldMasks());
#pragma once

#include <Ostrakit/Toolkit.h>

#include <cstdint>
#include <memory>

namespace NmToolkit {

struct SmHeldMasks {
    // Takes the place of the masks of all items that were delivered before the update. Null if there was no such
    // update. Each update makes a new object.
    std::shared_ptr<const ImProperty> mask;
    // How often the masks that are drawn into pictures have changed. Older pictures must no longer be shown.
    std::uint64_t redraws = 0;

    bool operator==(const SmHeldMasks&) const = default;
};

// Returns the item as it may leave now, or null if an old mask was drawn into it. `then` was the source's answer before
// it delivered the item.
std::unique_ptr<ImData> UpdateMask(std::unique_ptr<ImData> item, const SmHeldMasks& then, const SmHeldMasks& now);

class ImHeldMasksSource {
public:
    virtual ~ImHeldMasksSource() = default;
    // Call this on the thread that reads the source.
    virtual SmHeldMasks GetHeldMasks() = 0;
    // Somebody outside has refused an update, so the source does not get it. This applies only those of its values that
    // mask at least as much as the current ones.
    virtual void ApplyMaskingValues(const ConfigurationList& settings) = 0;
};

}  // namespace NmToolkit
