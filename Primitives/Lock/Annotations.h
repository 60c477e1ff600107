// Marks for clang's lock checker (-Wthread-safety); other compilers see nothing.
#pragma once

#ifdef __clang__
#define NM_ANNOTATION(x) __attribute__((x))
#else
#define NM_ANNOTATION(x)
#endif

#define NM_LOCK NM_ANNOTATION(capability("mutex"))
#define NM_SCOPED_LOCK NM_ANNOTATION(scoped_lockable)
#define NM_GUARDED_BY(lock) NM_ANNOTATION(guarded_by(lock))               // the field
#define NM_POINTEE_GUARDED_BY(lock) NM_ANNOTATION(pt_guarded_by(lock))    // what the field points to
#define NM_REQUIRES(...) NM_ANNOTATION(requires_capability(__VA_ARGS__))  // the caller holds it
#define NM_EXCLUDES(...) NM_ANNOTATION(locks_excluded(__VA_ARGS__))       // the caller must not hold it
#define NM_ACQUIRE(...) NM_ANNOTATION(acquire_capability(__VA_ARGS__))
#define NM_RELEASE(...) NM_ANNOTATION(release_capability(__VA_ARGS__))
#define NM_TRY_ACQUIRE(...) NM_ANNOTATION(try_acquire_capability(__VA_ARGS__))
#define NM_NO_LOCK_CHECK NM_ANNOTATION(no_thread_safety_analysis)  // say why beside it

namespace NmThread {
// Selects the inverse mode of a scoped guard, by type so that the lock checker sees it.
enum class SmInverse { Unlock };
}  // namespace NmThread
