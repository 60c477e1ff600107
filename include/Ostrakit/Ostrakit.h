// The library's two exported functions. See doc/host-guide.md for an introduction.
//
// A host describes a toolkit in an XML string and passes it to CreateInstance. It finds the toolkit's interfaces with
// dynamic_cast, and destroys it with DeleteInstance, never with delete.
//
//     <toolkit type="source"><provider>imagefolder</provider><config>...</config></toolkit>
//
// The type and the provider select the toolkit. Its page in doc/toolkits describes the content of the config element.
//
// Link or load libOstrakit.so. The host must use libstdc++ as a shared library, and must have exceptions and run-time
// type information enabled. Both functions are thread-safe; Toolkit.h has the rules for using a toolkit.
#pragma once

#include <Ostrakit/AudioToolkit.h>
#include <Ostrakit/PropertyKeys.h>
#include <Ostrakit/RendererToolkit.h>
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
