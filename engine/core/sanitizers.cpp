#if defined(__SANITIZE_ADDRESS__)
// Default options of the address sanitizer for all our programs. In g++ 12, it misreads the thread-local memory of
// libraries such as the graphics driver if that begins 16 bytes into a page: at the end of the program, the leak
// checker then follows invalid pointers and dies with "Tracer caught signal 11". This option makes it find the same
// memory in another way.
extern "C" const char* __asan_default_options() { return "intercept_tls_get_addr=0"; }
#elif defined(__SANITIZE_THREAD__)
// False positives of the thread sanitizer: it doesn't see how threads of the software renderer, the sound library and
// the sound server wait for each other, nor that exceptions shared by several threads are reference-counted.
extern "C" const char* __tsan_default_suppressions() {
    return "race:swrast_dri.so\nrace:libopenal\nrace:libpulse\nrace:std::__exception_ptr::exception_ptr::_M_release\n";
}
#endif
