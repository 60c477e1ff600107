// Signed exports, as a court gets them.
#pragma once

#include <vector>

namespace NmSimulation {

struct SmEvent;

std::vector<SmEvent> GetExportEvents();

}  // namespace NmSimulation
