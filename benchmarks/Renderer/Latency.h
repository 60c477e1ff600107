// Measures how long live pictures take from their packet to the host, beside a bare loop around libavcodec.
#pragma once

#include <string>

// Runs the scenarios whose name contains the filter. Call it before anything that starts threads, because it forks.
void MeasureLatency(const std::string& filter = {});
