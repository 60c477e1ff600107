// Measures how long live pictures take from their packet to the host, beside a bare loop around libavcodec.
#pragma once

void MeasureLatency();
