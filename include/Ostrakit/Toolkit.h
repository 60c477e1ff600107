// What every toolkit is.
#pragma once

namespace NmToolkit {

class ImToolkit {
public:
    virtual ~ImToolkit() = default;
    // Ends a call that waits, from another thread.
    virtual void Break() = 0;
};

}  // namespace NmToolkit
