// What the site's administrator does: slips, and a new system disk after the old one was lost.
#pragma once

#include <vector>

namespace NmSimulation {

struct SmEvent;

std::vector<SmEvent> GetAdministratorEvents();

}  // namespace NmSimulation
