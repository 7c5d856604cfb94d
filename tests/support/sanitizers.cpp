// ThreadSanitizer doesn't see the futexes and atomics by which GLib and PulseAudio hand memory from thread to
// thread, and takes what they do inside for data races, as well as what a filter of D-Bus messages got when
// it was added. Nor does it see the lock within glibc's tzset().
extern "C" const char* __tsan_default_suppressions() {
    return "called_from_lib:libglib-2.0.so\n"
           "called_from_lib:libgobject-2.0.so\n"
           "called_from_lib:libgio-2.0.so\n"
           "race:zizo::Ibus::hear\n"
           "race:answer_ibus\n"
           "mutex:libgvfscommon\n"
           "called_from_lib:libpulse.so\n"
           "called_from_lib:libpulsecommon\n"
           "race:tzset_internal\n";
}

// With LOCPATH set, glibc's newlocale() forgets the path that it has made of it.
extern "C" const char* __lsan_default_suppressions() { return "leak:argz_add_sep\n"; }
