// The coefficients of the three colour matrices.
#pragma once

#include "Primitives/Pixels/Pixels.h"

namespace NmPixels {

struct SmCoefficients {
    double luma[3], cb[3], cr[3];  // The weights of red, green and blue. Chroma is centred at 128.
    double black;                  // The luma value of black.
    double scale;                  // The weight of luma in red, green and blue.
    double redCr, greenCb, greenCr, blueCb;
};

inline const SmCoefficients& GetCoefficients(SmMatrix matrix) {
    static constexpr SmCoefficients all[] = {
        {{0.299, 0.587, 0.114},
         {-0.16874, -0.33126, 0.5},
         {0.5, -0.41869, -0.08131},
         0,
         1,
         1.402,
         -0.34414,
         -0.71414,
         1.772},
        {{0.257, 0.504, 0.098},
         {-0.148, -0.291, 0.439},
         {0.439, -0.368, -0.071},
         16,
         1.164,
         1.596,
         -0.392,
         -0.813,
         2.017},
        {{0.299, 0.587, 0.114}, {-0.147, -0.289, 0.436}, {0.615, -0.515, -0.100}, 0, 1, 1.140, -0.394, -0.581, 2.032}};
    return all[static_cast<int>(matrix) - 1];
}

// How the centred chroma samples of BT.709 contribute to the samples of BT.601. Luma is also copied.
struct SmFrom709 {
    double lumaCb, lumaCr, cbCb, cbCr, crCb, crCr;
};

inline SmFrom709 GetFrom709(bool fullRange) {
    // In video range, luma has 219 steps and chroma has 224.
    const double scale = fullRange ? 1 : 219.0 / 224;
    return {0.1016 * scale, 0.1961 * scale, 0.98985, -0.11065, -0.07245, 0.98340};
}

}  // namespace NmPixels
