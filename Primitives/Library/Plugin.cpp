// The library that the tests load. It depends on the C library, whose functions a look-up must not return.
#include <cstdlib>

extern "C" __attribute__((visibility("default"))) int Answer() { return std::atoi("42"); }
