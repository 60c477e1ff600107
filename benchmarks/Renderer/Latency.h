// Measures how long live pictures take from their packet to the host, beside a bare loop around libavcodec.
#pragma once

#include <string>

// Runs the scenarios whose name contains the filter.
void MeasureLatency(const std::string& filter = {});
