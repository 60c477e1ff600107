// The two functions of the library.
//
// A host describes the toolkit it wants in an XML text, gets an object, finds its interfaces with dynamic_cast, and
// gives it back with DeleteInstance, never with delete:
//
//     <toolkit type="source"><provider>imagefolder</provider><config>...</config></toolkit>
//
// Type and provider choose the toolkit. What its config holds is told in the README of its folder (Toolkits).
//
// Everything here is header-only; link libOstrakit.so, or load it, with libstdc++ as a shared library, exceptions and
// run-time types on. Threads: any, several at once too; Toolkit.h tells what holds for one toolkit.
#pragma once

#include <Ostrakit/PropertyKeys.h>
#include <Ostrakit/Toolkit.h>
#include <Ostrakit/WorkToolkits.h>

extern "C" {
// The description must not be null. It is a NUL-terminated UTF-8 string, and is copied. Returns null if there is no
// such toolkit or it cannot be created; doc/host-guide.md shows how to find out why. Only exceptions that are not the
// library's own, such as std::bad_alloc, pass through.
__attribute__((visibility("default"))) NmToolkit::ImToolkit* CreateInstance(const char* description);
// Ends what the toolkit is doing, then deletes it. Null is allowed.
__attribute__((visibility("default"))) void DeleteInstance(NmToolkit::ImToolkit* toolkit);
}
