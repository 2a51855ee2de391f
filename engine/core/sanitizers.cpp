#if defined(__SANITIZE_ADDRESS__)
// What the address sanitizer asks each of our programs. That of g++ 12 misreads the thread-local memory of libraries
// such as the graphics driver when it begins 16 bytes into a page: at the end of the program the leak checker then
// follows nonsense and dies with "Tracer caught signal 11". Without this hook it finds the same memory in another way.
extern "C" const char* __asan_default_options() { return "intercept_tls_get_addr=0"; }
#elif defined(__SANITIZE_THREAD__)
// The same of the thread sanitizer: it doesn't see how threads of the software renderer and the sound server wait for
// each other, nor that an exception which several threads keep is counted and ends with the last of them.
extern "C" const char* __tsan_default_suppressions() {
    return "race:swrast_dri.so\nrace:libpulse\nrace:std::__exception_ptr::exception_ptr::_M_release\n";
}
#endif
