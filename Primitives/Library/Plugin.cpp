// The library that the tests load. It needs the C library.
#include <cstdlib>

extern "C" __attribute__((visibility("default"))) int Answer() { return std::atoi("42"); }
