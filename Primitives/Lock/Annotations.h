// Annotations for clang's thread safety analysis (-Wthread-safety). They expand to nothing with other compilers.
#pragma once

#ifdef __clang__
#define NM_ANNOTATION(x) __attribute__((x))
#else
#define NM_ANNOTATION(x)
#endif

#define NM_LOCK NM_ANNOTATION(capability("mutex"))
#define NM_SCOPED_LOCK NM_ANNOTATION(scoped_lockable)
#define NM_GUARDED_BY(lock) NM_ANNOTATION(guarded_by(lock))               // Guards the field.
#define NM_POINTEE_GUARDED_BY(lock) NM_ANNOTATION(pt_guarded_by(lock))    // Guards what the field points to.
#define NM_REQUIRES(...) NM_ANNOTATION(requires_capability(__VA_ARGS__))  // The caller must hold the lock.
#define NM_EXCLUDES(...) NM_ANNOTATION(locks_excluded(__VA_ARGS__))       // The caller must not hold the lock.
#define NM_ACQUIRE(...) NM_ANNOTATION(acquire_capability(__VA_ARGS__))
#define NM_RELEASE(...) NM_ANNOTATION(release_capability(__VA_ARGS__))
#define NM_TRY_ACQUIRE(...) NM_ANNOTATION(try_acquire_capability(__VA_ARGS__))
#define NM_ASSERT_HELD NM_ANNOTATION(assert_capability(this))
#define NM_NO_LOCK_CHECK NM_ANNOTATION(no_thread_safety_analysis)  // Add a comment that says why.

namespace NmThread {
// Selects the inverse mode of a scoped guard. It is a separate type so that the analysis can see the difference.
enum class SmInverse { Unlock };
}  // namespace NmThread
