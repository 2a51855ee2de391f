// The OpenXR loader wants a library. What it looks for is in the program of the tests: scripted_headset.cpp.
int scriptedRuntime(const void* loader, void* request);
__attribute__((visibility("default"))) int xrNegotiateLoaderRuntimeInterface(const void* loader, void* request) {
    return scriptedRuntime(loader, request);
}
