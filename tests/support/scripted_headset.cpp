/*
 * Acts as an OpenXR runtime that answers from the fields of the living ScriptedHeadset. The
 * constructor writes a runtime manifest and names it in XR_RUNTIME_JSON; scriptedRuntime then
 * hands over find, which looks up the other functions by their OpenXR names. The test changes
 * fields or queues events, and the game notices through its next calls. waitFrame advances the
 * shared clock, and endFrame copies the submitted eye images back into the headset for the test to
 * check. Handles are plain addresses of objects kept here, so those objects must not move while
 * the game uses them.
 */
#include "tests/support/scripted_headset.h"

#include "engine/core/files.h"

#include <algorithm>
#include <cstring>
#include <list>
#include <mutex>
#include <thread>

using namespace engine;

namespace {

// Set by the constructor and cleared by the destructor. The functions below use it without a
// check, so a ScriptedHeadset must exist during calls to the runtime, and a second one would take
// the place of the first.
ScriptedHeadset* headset = nullptr;

// --- the runtime's state

struct Space {
    enum From { Head, Eyes, Room, Hand };
    Space(From from, int hand, const Pose& offset) : from(from), hand(hand), offset(offset) {}
    From from;
    int hand;
    Pose offset;
    // Computed anew on each call, so spaces that already exist follow when the test moves the
    // head, a hand or the local origin.
    Pose pose() const { // relative to the floor
        return (from == Head   ? headset->head
                : from == Eyes ? headset->localOrigin
                : from == Hand ? headset->hands[hand]
                               : Pose{}) *
               offset;
    }
};
struct Chain {
    GLuint texture = 0;
};
// A list, because handles are the addresses of its elements and a growing vector would move them.
std::list<Space> spaces; // of the session
std::list<Chain> chains;
// A path's number is its index here plus 1, since 0 is XR_NULL_PATH. Texts are only ever appended,
// which keeps numbers valid across sessions and headsets.
std::vector<std::string> paths;
std::map<std::string, std::vector<XrActionSuggestedBinding>> bindings; // by profile
// In nanoseconds, so it starts at one second. It advances in waitFrame alone and isn't reset for a
// new headset.
XrTime now = 1'000'000'000;

template <class Handle> Handle handleOf(void* object) { return reinterpret_cast<Handle>(object); }
template <class Object, class Handle> Object& objectOf(Handle handle) { return *reinterpret_cast<Object*>(handle); }
// Convert between the engine's and OpenXR's poses without changing the axes.
Pose raw(const XrPosef& p) {
    return {{p.position.x, p.position.y, p.position.z},
            {p.orientation.w, p.orientation.x, p.orientation.y, p.orientation.z}};
}
XrPosef raw(const Pose& p) {
    return {{p.rotation.x, p.rotation.y, p.rotation.z, p.rotation.w}, {p.position.x, p.position.y, p.position.z}};
}

// Serves OpenXR's pair of calls: the first with capacity 0 learns the count, the second gets the
// items. A capacity that is too small also gets just the count.
template <class Item> XrResult list(std::initializer_list<Item> items, uint32_t capacity, uint32_t* count, Item* into) {
    *count = uint32_t(items.size());
    if (capacity >= items.size()) std::copy(items.begin(), items.end(), into);
    return XR_SUCCESS;
}
// XR_NULL_PATH makes the index wrap around to a huge number, so at() throws.
const std::string& textOf(XrPath path) { return paths.at(size_t(path) - 1); }

// Unbinds the game's OpenGL context: a runtime may bind its own in calls about images and need not restore the game's.
XrResult loseContext() {
    eglMakeCurrent(eglGetCurrentDisplay(), EGL_NO_SURFACE, EGL_NO_SURFACE, EGL_NO_CONTEXT);
    // Returns the session's scripted result, so that callers can end with this call.
    return headset->session;
}

XrResult extensions(const char*, uint32_t capacity, uint32_t* count, XrExtensionProperties* into) {
    *count = uint32_t(headset->extensions.size());
    for (size_t i = 0; i < std::min(headset->extensions.size(), size_t(capacity)); ++i)
        std::strcpy(into[i].extensionName, headset->extensions[i]);
    return XR_SUCCESS;
}
// No function here reads the instance, so any address that isn't null will do as its handle. A new
// instance also clears a failure that the test had set in `session`.
XrResult createInstance(const XrInstanceCreateInfo*, XrInstance* instance) {
    *instance = handleOf<XrInstance>(&paths);
    headset->session = XR_SUCCESS;
    return XR_SUCCESS;
}
XrResult nameInstance(XrInstance, XrInstanceProperties* into) {
    std::strcpy(into->runtimeName, "Scripted");
    return XR_SUCCESS;
}
XrResult nameSystem(XrInstance, XrSystemId, XrSystemProperties* into) {
    std::strcpy(into->systemName, "Cardboard");
    return XR_SUCCESS;
}
XrResult getSystem(XrInstance, const XrSystemGetInfo*, XrSystemId* system) {
    *system = 1;
    // The system's number is written even without a headset; the result alone tells the game that
    // none is there.
    return headset->isPluggedIn ? XR_SUCCESS : XR_ERROR_FORM_FACTOR_UNAVAILABLE;
}
XrResult toPath(XrInstance, const char* text, XrPath* path) {
    static std::mutex mutex;
    // Searching and adding are one step under the lock, so two threads with the same new text get
    // the same number.
    std::lock_guard lock(mutex);
    auto found = std::find(paths.begin(), paths.end(), text);
    if (found == paths.end()) found = paths.insert(found, text);
    *path = XrPath(found - paths.begin()) + 1;
    return XR_SUCCESS;
}
XrResult pollEvent(XrInstance, XrEventDataBuffer* event) {
    // This is one of OpenXR's success codes, so the game must compare with XR_SUCCESS to know
    // whether it got an event.
    if (headset->events.empty()) return XR_EVENT_UNAVAILABLE;
    *event = headset->events.front();
    headset->events.pop_front();
    return XR_SUCCESS;
}
XrResult versions(XrInstance, XrSystemId, XrGraphicsRequirementsOpenGLESKHR*) { return XR_SUCCESS; }

// --- a session

XrResult createSession(XrInstance, const XrSessionCreateInfo* wanted, XrSession* session) {
    auto* drawing = static_cast<const XrGraphicsBindingEGLMNDX*>(wanted->next);
    // The binding must be the first structure in the chain, and its context must be current on the
    // calling thread.
    if (!drawing || drawing->type != XR_TYPE_GRAPHICS_BINDING_EGL_MNDX || drawing->context != eglGetCurrentContext() ||
        !drawing->config)
        return XR_ERROR_GRAPHICS_DEVICE_INVALID;
    // Even a refused session costs the game its context, so its error path has to bind the context
    // again too.
    if (headset->isBusy) return loseContext(), XR_ERROR_LIMIT_REACHED;
    *session = handleOf<XrSession>(headset);
    headset->session = XR_SUCCESS;
    ++headset->sessions;
    // The events wait in the queue until the game polls them; READY is its signal to call
    // xrBeginSession.
    headset->report(XR_SESSION_STATE_IDLE), headset->report(XR_SESSION_STATE_READY);
    return loseContext();
}
XrResult destroySession(XrSession) {
    // Deleting textures needs the game's context, so this comes before loseContext. Afterwards the
    // handles of all chains and spaces are invalid. The call succeeds even if the session is lost.
    for (Chain& chain : chains) glDeleteTextures(1, &chain.texture);
    chains.clear(), spaces.clear();
    loseContext();
    return XR_SUCCESS;
}
XrResult beginSession(XrSession, const XrSessionBeginInfo*) {
    headset->report(XR_SESSION_STATE_SYNCHRONIZED);
    // FOCUSED must come last, as report sets isFocused from the latest state. A headset that is
    // laid down stops at SYNCHRONIZED, and sync then reports that the focus is missing.
    if (!headset->isLaidDown) headset->report(XR_SESSION_STATE_VISIBLE), headset->report(XR_SESSION_STATE_FOCUSED);
    return headset->session;
}
XrResult endSession(XrSession) { return headset->session; }
XrResult createSpace(XrSession, const XrReferenceSpaceCreateInfo* wanted, XrSpace* space) {
    // Any type other than VIEW and LOCAL counts as the room, whose origin is on the floor.
    auto from = wanted->referenceSpaceType == XR_REFERENCE_SPACE_TYPE_VIEW    ? Space::Head
                : wanted->referenceSpaceType == XR_REFERENCE_SPACE_TYPE_LOCAL ? Space::Eyes
                                                                              : Space::Room;
    *space = handleOf<XrSpace>(&spaces.emplace_back(from, 0, raw(wanted->poseInReferenceSpace)));
    return headset->session;
}
XrResult createHandSpace(XrSession, const XrActionSpaceCreateInfo* wanted, XrSpace* space) {
    // Used as the index into `hands`: 1 for the right hand, 0 for any other path. The action
    // itself is ignored, so different pose actions of a hand differ only by their offsets.
    bool isRight = textOf(wanted->subactionPath) == "/user/hand/right";
    *space = handleOf<XrSpace>(&spaces.emplace_back(Space::Hand, isRight, raw(wanted->poseInActionSpace)));
    return headset->session;
}
// Gives the pose at the moment of the call, whatever time is asked for. With a hand 1.4 m above
// the floor and an unturned local origin at 1.6 m, the hand is at y = -0.2. Without tracking, the
// flags are 0 and `pose` stays as the caller left it.
XrResult locate(XrSpace space, XrSpace base, XrTime, XrSpaceLocation* place) {
    place->locationFlags =
        headset->isTracked ? XR_SPACE_LOCATION_POSITION_VALID_BIT | XR_SPACE_LOCATION_ORIENTATION_VALID_BIT : 0;
    // Hands out of the cameras' sight keep a valid position, but without the flag that marks it as
    // tracked.
    if (headset->isTracked && headset->areHandsSeen) place->locationFlags |= XR_SPACE_LOCATION_POSITION_TRACKED_BIT;
    if (headset->isTracked) place->pose = raw(objectOf<Space>(base).pose().inverse() * objectOf<Space>(space).pose());
    return headset->session;
}
XrResult locateEyes(XrSession, const XrViewLocateInfo* wanted, XrViewState* state, uint32_t, uint32_t* count,
                    XrView* views) {
    state->viewStateFlags = XR_VIEW_STATE_POSITION_VALID_BIT | XR_VIEW_STATE_ORIENTATION_VALID_BIT;
    *count = 2;
    // Both views are written whatever the capacity, so the caller needs room for two.
    for (int i = 0; i < 2; ++i) {
        // An eye's pose is relative to the head, so it is taken to the floor's coordinates first
        // and then into the wanted space.
        views[i].pose = raw(objectOf<Space>(wanted->space).pose().inverse() * headset->head * headset->eyes[i].pose);
        views[i].fov = headset->eyes[i].fov;
    }
    return headset->session;
}

// --- pictures

XrResult eyeSizes(XrInstance, XrSystemId, XrViewConfigurationType, uint32_t capacity, uint32_t* count,
                  XrViewConfigurationView* into) {
    constexpr uint32_t size = ScriptedHeadset::size;
    // Recommended and largest size are both 128, with one sample per pixel. endFrame reads back
    // squares of this size.
    XrViewConfigurationView eye{XR_TYPE_VIEW_CONFIGURATION_VIEW, nullptr, size, size, size, size, 1, 1};
    return list({eye, eye}, capacity, count, into);
}
XrResult formats(XrSession, uint32_t capacity, uint32_t* count, int64_t* into) {
    return list({int64_t(GL_RGBA8), int64_t(GL_SRGB8_ALPHA8)}, capacity, count, into);
}
XrResult createChain(XrSession, const XrSwapchainCreateInfo* wanted, XrSwapchain* chain) {
    // A chain has a single texture, which is why acquire always answers with index 0. Creating it
    // needs the game's context and leaves the texture bound.
    Chain& made = chains.emplace_back();
    glGenTextures(1, &made.texture);
    glBindTexture(GL_TEXTURE_2D, made.texture);
    glTexStorage2D(GL_TEXTURE_2D, 1, GLenum(wanted->format), GLsizei(wanted->width), GLsizei(wanted->height));
    *chain = handleOf<XrSwapchain>(&made);
    return headset->session;
}
XrResult images(XrSwapchain chain, uint32_t capacity, uint32_t* count, XrSwapchainImageBaseHeader* into) {
    XrSwapchainImageOpenGLESKHR image{XR_TYPE_SWAPCHAIN_IMAGE_OPENGL_ES_KHR, nullptr, objectOf<Chain>(chain).texture};
    return list({image}, capacity, count, reinterpret_cast<XrSwapchainImageOpenGLESKHR*>(into));
}
XrResult acquire(XrSwapchain, const XrSwapchainImageAcquireInfo*, uint32_t* index) {
    *index = 0;
    return headset->session;
}
// Unbinds the context between acquiring an image and drawing to it, so a game that doesn't bind it
// again draws nothing.
XrResult waitForImage(XrSwapchain, const XrSwapchainImageWaitInfo*) { return loseContext(); }
XrResult release(XrSwapchain, const XrSwapchainImageReleaseInfo*) { return headset->session; }
XrResult waitFrame(XrSession, const XrFrameWaitInfo*, XrFrameState* frame) {
    frame->predictedDisplayPeriod = 20'000'000;
    // With a period of 20 ms and missedFrames = 2, the clock advances by 60 ms. The exchange
    // resets the number, so the following frame is on time again.
    frame->predictedDisplayTime = now += frame->predictedDisplayPeriod * (1 + std::exchange(headset->missedFrames, 0));
    frame->shouldRender = true;
    return headset->session;
}
XrResult beginFrame(XrSession, const XrFrameBeginInfo*) { return loseContext(); }
XrResult endFrame(XrSession, const XrFrameEndInfo* frame) {
    // Counts rejected and empty frames too, whereas `pictures` counts those that get past both
    // checks below.
    ++headset->frames;
    // The game must pass on exactly the time it got from the latest waitFrame.
    if (frame->displayTime != now) return XR_ERROR_TIME_INVALID;
    if (!frame->layerCount) return headset->session;
    ++headset->pictures;
    // The first layer must be a projection with two views; further layers are ignored.
    auto& both = reinterpret_cast<const XrCompositionLayerProjection&>(*frame->layers[0]);
    GLuint framebuffer = 0;
    glGenFramebuffers(1, &framebuffer);
    glBindFramebuffer(GL_READ_FRAMEBUFFER, framebuffer);
    for (int i = 0; i < 2; ++i) {
        ScriptedHeadset::Eye& eye = headset->eyes[i];
        eye.shown = both.views[i];
        // Kept relative to the floor, so the test can compare it with `head` even if the local
        // origin moves later.
        eye.shown.pose = raw(objectOf<Space>(both.space).pose() * raw(eye.shown.pose));
        eye.pixels.resize(headset->size * headset->size * 4);
        glFramebufferTexture2D(GL_READ_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D,
                               objectOf<Chain>(eye.shown.subImage.swapchain).texture, 0);
        // Waits until the drawing is finished, then copies 128 x 128 x 4 = 65,536 bytes, bottom
        // row first. The read starts at the texture's corner, whatever rectangle the view names.
        glReadPixels(0, 0, headset->size, headset->size, GL_RGBA, GL_UNSIGNED_BYTE, eye.pixels.data());
    }
    glDeleteFramebuffers(1, &framebuffer);
    // Comes last, because the calls above need the context.
    return loseContext();
}

// --- controllers

XrResult createActions(XrInstance, const XrActionSetCreateInfo*, XrActionSet* set) {
    *set = handleOf<XrActionSet>(&bindings);
    // A full runtime refuses here, after the instance was created without an error.
    return headset->isFull ? XR_ERROR_LIMIT_REACHED : XR_SUCCESS;
}
XrResult createAction(XrActionSet, const XrActionCreateInfo* wanted, XrAction* action) {
    // A map's values keep their addresses, so these can be handles. The same name always gets the
    // same handle, also in a later instance; the numbers themselves are unused.
    static std::map<std::string, int> known;
    *action = handleOf<XrAction>(&known[wanted->actionName]);
    return XR_SUCCESS;
}
XrResult suggest(XrInstance, const XrInteractionProfileSuggestedBinding* all) {
    // Replaces what was suggested for this profile before, including suggestions from an earlier
    // headset.
    bindings[textOf(all->interactionProfile)].assign(all->suggestedBindings,
                                                     all->suggestedBindings + all->countSuggestedBindings);
    return XR_SUCCESS;
}
XrResult attach(XrSession, const XrSessionActionSetsAttachInfo*) { return headset->session; }
XrResult sync(XrSession, const XrActionsSyncInfo*) {
    // A failure of the session takes precedence over missing focus.
    return headset->session != XR_SUCCESS || headset->isFocused ? headset->session : XR_SESSION_NOT_FOCUSED;
}
XrResult profileOf(XrSession, XrPath, XrInteractionProfileState* state) {
    state->interactionProfile = XR_NULL_PATH;
    // Both hands get the same answer, as the hand's path is ignored. A null path means that no
    // controller is known.
    if (!headset->profile.empty() && (!headset->areControllersOff || headset->keepsProfile))
        toPath({}, headset->profile.c_str(), &state->interactionProfile);
    return headset->session;
}
// Finds the first binding of the action for the wanted hand:
// "/user/hand/right/input/trigger/value" fits the hand "/user/hand/right". Empty means inactive,
// because the controllers are off or the current profile has no such binding. A bound input that
// the test never set still counts as active.
std::optional<Vector2> valueOf(const XrActionStateGetInfo& wanted) {
    if (headset->areControllersOff) return {};
    for (auto& [action, path] : bindings[headset->profile])
        if (action == wanted.action && textOf(path).starts_with(textOf(wanted.subactionPath)))
            return headset->inputs[textOf(path)];
    return {};
}
XrResult number(XrSession, const XrActionStateGetInfo* wanted, XrActionStateFloat* state) {
    auto value = valueOf(*wanted);
    state->isActive = bool(value), state->currentState = value.value_or(Vector2(0)).x;
    return headset->session;
}
XrResult direction(XrSession, const XrActionStateGetInfo* wanted, XrActionStateVector2f* state) {
    Vector2 value = valueOf(*wanted).value_or(Vector2(0));
    state->isActive = bool(valueOf(*wanted)), state->currentState = {value.x, value.y};
    return headset->session;
}

// Destroying has no effect here; spaces, for example, stay until destroySession clears them.
template <class Handle> XrResult forget(Handle) { return XR_SUCCESS; }

XrResult find(XrInstance, const char* name, PFN_xrVoidFunction* function) {
    auto f = [](auto* call) { return reinterpret_cast<PFN_xrVoidFunction>(call); };
    // A function that is missing here is reported as unsupported, so new ones must be added to
    // this table.
    static const std::map<std::string, PFN_xrVoidFunction> known = {
        {"xrGetInstanceProcAddr", f(find)},
        {"xrEnumerateInstanceExtensionProperties", f(extensions)},
        {"xrCreateInstance", f(createInstance)},
        {"xrDestroyInstance", f(forget<XrInstance>)},
        {"xrGetInstanceProperties", f(nameInstance)},
        {"xrGetSystem", f(getSystem)},
        {"xrGetSystemProperties", f(nameSystem)},
        {"xrStringToPath", f(toPath)},
        {"xrPollEvent", f(pollEvent)},
        {"xrGetOpenGLESGraphicsRequirementsKHR", f(versions)},
        {"xrCreateSession", f(createSession)},
        {"xrDestroySession", f(destroySession)},
        {"xrBeginSession", f(beginSession)},
        {"xrEndSession", f(endSession)},
        {"xrCreateReferenceSpace", f(createSpace)},
        {"xrCreateActionSpace", f(createHandSpace)},
        {"xrDestroySpace", f(forget<XrSpace>)},
        {"xrLocateSpace", f(locate)},
        {"xrLocateViews", f(locateEyes)},
        {"xrEnumerateViewConfigurationViews", f(eyeSizes)},
        {"xrEnumerateSwapchainFormats", f(formats)},
        {"xrCreateSwapchain", f(createChain)},
        {"xrEnumerateSwapchainImages", f(images)},
        {"xrAcquireSwapchainImage", f(acquire)},
        {"xrWaitSwapchainImage", f(waitForImage)},
        {"xrReleaseSwapchainImage", f(release)},
        {"xrWaitFrame", f(waitFrame)},
        {"xrBeginFrame", f(beginFrame)},
        {"xrEndFrame", f(endFrame)},
        {"xrCreateActionSet", f(createActions)},
        {"xrDestroyActionSet", f(forget<XrActionSet>)},
        {"xrCreateAction", f(createAction)},
        {"xrSuggestInteractionProfileBindings", f(suggest)},
        {"xrAttachSessionActionSets", f(attach)},
        {"xrSyncActions", f(sync)},
        {"xrGetCurrentInteractionProfile", f(profileOf)},
        {"xrGetActionStateFloat", f(number)},
        {"xrGetActionStateVector2f", f(direction)}};
    auto found = known.find(name);
    *function = found == known.end() ? nullptr : found->second;
    return *function ? XR_SUCCESS : XR_ERROR_FUNCTION_UNSUPPORTED;
}

// scriptedRuntime writes straight into the loader's memory through this type, so the order and
// types of the fields must not change, even of those that aren't used here.
struct Request { // laid out like the loader's XrNegotiateRuntimeRequest
    int type;
    uint32_t version;
    size_t size;
    uint32_t interfaceVersion;
    XrVersion apiVersion;
    PFN_xrGetInstanceProcAddr find;
};

}

extern "C" __attribute__((visibility("default"))) int scriptedRuntime(const void*, void* request) {
    // The calling thread sleeps forever, so code that has to survive this must make the call on a
    // thread it can do without.
    if (headset->hangs)
        for (;;) std::this_thread::sleep_for(std::chrono::hours(1));
    auto& answer = *static_cast<Request*>(request);
    answer.interfaceVersion = 1, answer.apiVersion = XR_MAKE_VERSION(1, 0, 0), answer.find = find;
    return XR_SUCCESS;
}

ScriptedHeadset::ScriptedHeadset() {
    headset = this;
    auto library = std::filesystem::absolute(BUILD_FOLDER "/openxr-runtime.so");
    auto manifest = files::temporaryFolder("varnholt-headset") / "runtime.json";
    files::write(manifest,
                 R"({"file_format_version": "1.0.0", "runtime": {"library_path": ")" + library.string() + "\"}}");
    // Must happen before the loader looks for a runtime; the 1 replaces a value that is already
    // set.
    setenv("XR_RUNTIME_JSON", manifest.c_str(), 1);
}
ScriptedHeadset::~ScriptedHeadset() {
    std::error_code none;
    // Finds the folder through the variable, so a test must not change XR_RUNTIME_JSON in between.
    // The error code keeps a failed removal from throwing in a destructor.
    std::filesystem::remove_all(std::filesystem::path(std::getenv("XR_RUNTIME_JSON")).parent_path(), none);
    unsetenv("XR_RUNTIME_JSON");
    headset = nullptr;
}
template <class Event> static void post(std::deque<XrEventDataBuffer>& events, const Event& event) {
    // Event structures start with the same type and next fields as the buffer, so the game can
    // tell them apart by type after this copy.
    std::memcpy(&events.emplace_back(), &event, sizeof event);
}
void ScriptedHeadset::report(XrSessionState state) {
    // Changes at once, while the game learns of the state when it polls. Any other state, such as
    // VISIBLE, takes the focus away.
    isFocused = state == XR_SESSION_STATE_FOCUSED;
    post(events, XrEventDataSessionStateChanged{XR_TYPE_EVENT_DATA_SESSION_STATE_CHANGED, nullptr,
                                                handleOf<XrSession>(this), state, now});
}
void ScriptedHeadset::recenter(const Pose& to) {
    // Existing local spaces move immediately, before the game has read the event.
    localOrigin = to;
    post(events, XrEventDataReferenceSpaceChangePending{XR_TYPE_EVENT_DATA_REFERENCE_SPACE_CHANGE_PENDING, nullptr,
                                                        handleOf<XrSession>(this), XR_REFERENCE_SPACE_TYPE_LOCAL, now});
}
void ScriptedHeadset::changeRate(float from, float to) {
    // Only announces the change; waitFrame keeps its period of 20 ms.
    post(events,
         XrEventDataDisplayRefreshRateChangedFB{XR_TYPE_EVENT_DATA_DISPLAY_REFRESH_RATE_CHANGED_FB, nullptr, from, to});
}
