// The two functions of the library.
//
// A host describes the toolkit it wants in an XML text, gets an object, finds its interfaces with dynamic_cast, and
// gives it back with DeleteInstance, never with delete. Everything here is header-only; link libOstrakit.so, or load
// it, with libstdc++ as a shared library, exceptions and run-time types on.
#pragma once

#include <Ostrakit/Toolkit.h>
#include <Ostrakit/WorkToolkits.h>

extern "C" {
// The text is UTF-8, ends with a NUL and is copied. Null when there is no such toolkit or it cannot be made.
__attribute__((visibility("default"))) NmToolkit::ImToolkit* CreateInstance(const char* description);
__attribute__((visibility("default"))) void DeleteInstance(NmToolkit::ImToolkit* toolkit);
}
