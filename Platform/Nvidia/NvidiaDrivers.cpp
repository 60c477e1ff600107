/*
 * Keeps the installed drivers as one atomic pointer for the whole process, null until something is
 * installed.
 */
#include "Platform/Nvidia/NvidiaDrivers.h"

#include <atomic>

namespace NmPlatform {
namespace {

constinit std::atomic<const SmNvidiaDrivers*> installed{nullptr};

}  // namespace

const SmNvidiaDrivers* GetNvidiaDrivers() { return installed; }

void InstallNvidiaDrivers(const SmNvidiaDrivers& drivers) { installed = &drivers; }

}  // namespace NmPlatform
