// The OpenXR loader expects the runtime in a shared library. This one calls the runtime in scripted_headset.cpp, which
// is part of the test program.
int scriptedRuntime(const void* loader, void* request);
__attribute__((visibility("default"))) int xrNegotiateLoaderRuntimeInterface(const void* loader, void* request) {
    return scriptedRuntime(loader, request);
}
