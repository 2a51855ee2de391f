/*
 * Runs the headset's frames, from the runtime's events to the images shown to each eye. The
 * constructor starts the session and creates a swapchain per eye; `handleEvent` then follows the
 * runtime's states and sets `isRunning`. `begin` waits for the runtime, stores `displayTime` and
 * locates the poses for that moment, and `end` copies the two halves of the game's picture and
 * submits them with the same poses and time. Head and controllers are located relative to `floor`,
 * so it must exist before poses are read. The runtime may switch the OpenGL context, so
 * `restoreContext` comes before the game's own drawing calls.
 */
#include "engine/headset/session.h"

#include "engine/graphics/gl/painter.h"
#include "engine/graphics/gl/upload.h"

#include <algorithm>
#include <cmath>

namespace engine::xr {

static constexpr XrViewConfigurationType twoEyes = XR_VIEW_CONFIGURATION_TYPE_PRIMARY_STEREO;

// Member initializers capture the current context and both eye views before this body runs, so the
// game's context must already be current.
Session::Session(const Runtime& runtime, Controllers& controllers, Input& input)
    : runtime(runtime), controllers(controllers), input(input), system(runtime.headset()) {
    XrSystemProperties found{XR_TYPE_SYSTEM_PROPERTIES};
    XR(xrGetSystemProperties, runtime.instance, system, &found);
    name = format("{0} ({1})", found.systemName, runtime.name);
    // The destructor does not run when a constructor throws, so a session that was started has to
    // be destroyed here.
    try {
        session = startSession(runtime, system);
        restoreContext();
        head = space(XR_REFERENCE_SPACE_TYPE_VIEW);
        createSwapchains();
        controllers.begin(session);
    } catch (...) {
        if (session) xrDestroySession(session); // also destroys everything created with it
        restoreContext();
        throw;
    }
}

// The controllers finish while the session still exists. The framebuffer belongs to the game's
// context, so it can be deleted once that is current again. The eye views then return to what they
// were before the session.
Session::~Session() {
    disconnectDevices();
    controllers.end();
    xrDestroySession(session);
    restoreContext();
    if (framebuffer) glDeleteFramebuffers(1, &framebuffer);
    eyeView(Eye::Left) = originalViews[0];
    eyeView(Eye::Right) = originalViews[1];
    gl::Painter::get().forgetState();
}

XrSpace Session::space(XrReferenceSpaceType type, const XrPosef& at) const {
    XrReferenceSpaceCreateInfo wanted{XR_TYPE_REFERENCE_SPACE_CREATE_INFO};
    wanted.referenceSpaceType = type, wanted.poseInReferenceSpace = at;
    XrSpace made = XR_NULL_HANDLE;
    XR(xrCreateReferenceSpace, session, &wanted, &made);
    return made;
}

void Session::createSwapchains() {
    XrViewConfigurationView views[2] = {{XR_TYPE_VIEW_CONFIGURATION_VIEW}, {XR_TYPE_VIEW_CONFIGURATION_VIEW}};
    uint32_t count = 0;
    XR(xrEnumerateViewConfigurationViews, runtime.instance, system, twoEyes, 2, &count, views);
    // Both swapchains take the size recommended for the first view, so one width and height serve
    // both eyes.
    width = int(views[0].recommendedImageRectWidth), height = int(views[0].recommendedImageRectHeight);
    XR(xrEnumerateSwapchainFormats, session, 0, &count, nullptr);
    std::vector<int64_t> formats(count);
    XR(xrEnumerateSwapchainFormats, session, count, &count, formats.data());
    if (std::find(formats.begin(), formats.end(), GL_SRGB8_ALPHA8) == formats.end())
        throw Error("{0} doesn't support the format of the game's images", runtime.name);
    for (Side& side : sides) {
        XrSwapchainCreateInfo wanted{XR_TYPE_SWAPCHAIN_CREATE_INFO};
        wanted.usageFlags = XR_SWAPCHAIN_USAGE_COLOR_ATTACHMENT_BIT | XR_SWAPCHAIN_USAGE_SAMPLED_BIT;
        wanted.format = GL_SRGB8_ALPHA8;
        wanted.width = uint32_t(width), wanted.height = uint32_t(height);
        wanted.sampleCount = wanted.faceCount = wanted.arraySize = wanted.mipCount = 1;
        XR(xrCreateSwapchain, session, &wanted, &side.chain);
        side.images = texturesOf(side.chain, runtime.sharing);
    }
    restoreContext();
    gl::Painter::get().forgetState();
}

// The buffer is read as the event's real structure after its type has been checked, since OpenXR's
// events share their first members.
void Session::handleEvent(const XrEventDataBuffer& event) {
    // The change lies in the future, so its time is stored, and `begin` rebuilds the floor when a
    // frame reaches it.
    if (event.type == XR_TYPE_EVENT_DATA_REFERENCE_SPACE_CHANGE_PENDING)
        floorChange = reinterpret_cast<const XrEventDataReferenceSpaceChangePending&>(event).changeTime;
    if (event.type != XR_TYPE_EVENT_DATA_SESSION_STATE_CHANGED) return;
    auto& change = reinterpret_cast<const XrEventDataSessionStateChanged&>(event);
    if (change.session != session) return; // from a former session
    state = change.state;
    if (state == XR_SESSION_STATE_READY) {
        // The runtime accepts frames after xrBeginSession, so `isRunning` is set once that has
        // succeeded.
        XrSessionBeginInfo wanted{XR_TYPE_SESSION_BEGIN_INFO, nullptr, twoEyes};
        XR(xrBeginSession, session, &wanted);
        isRunning = true;
    } else if (state == XR_SESSION_STATE_STOPPING) {
        // Clearing `isBegun` makes a later `end` return at once, because no frame may be submitted
        // to a stopped session.
        isRunning = isBegun = false;
        displayTime = 0; // otherwise the next frame would seem to last as long as the pause
        XR(xrEndSession, session);
        disconnectDevices();
    }
    if (state == XR_SESSION_STATE_LOSS_PENDING) throw Failure("xrPollEvent", XR_ERROR_SESSION_LOST);
    hasEnded |= state == XR_SESSION_STATE_EXITING;
}

// --- a frame

// Creates the space for all poses. Its origin is the runtime's, which moves when the player recentres the view; its
// height is that of the room's floor.
void Session::findFloor() {
    if (floor) xrDestroySpace(floor);
    XrSpace local = space(XR_REFERENCE_SPACE_TYPE_LOCAL), room = XR_NULL_HANDLE;
    XrPosef middle{{0, 0, 0, 1}, {0, -1.6f, 0}}; // typical eye height, for runtimes that don't report the floor
    try {
        // The stage space is optional in OpenXR. Without it, or without a valid position, the
        // typical height remains.
        room = space(XR_REFERENCE_SPACE_TYPE_STAGE);
        XrSpaceLocation place{XR_TYPE_SPACE_LOCATION};
        XR(xrLocateSpace, room, local, displayTime, &place);
        // Example: if the room's origin lies 1.2 m below the local one, y becomes -1.2, and a head
        // at local height 0 is then 1.2 m above the floor.
        if (isPoseValid(place)) middle.position.y = place.pose.position.y;
    } catch (const Failure& missing) {
        if (missing.result != XR_ERROR_REFERENCE_SPACE_UNSUPPORTED) throw;
    }
    if (room) xrDestroySpace(room);
    xrDestroySpace(local);
    floor = space(XR_REFERENCE_SPACE_TYPE_LOCAL, middle);
    floorChange.reset();
}

float Session::begin() {
    // A frame that was never ended is submitted empty, so that begun and ended frames stay paired.
    if (isBegun) end(nullptr);
    XrFrameState frame{XR_TYPE_FRAME_STATE};
    XR(xrWaitFrame, session, nullptr, &frame);
    XR(xrBeginFrame, session, nullptr);
    restoreContext();
    isBegun = true;
    // An unwanted frame must still be begun and ended; `end` then submits it without a layer.
    isWanted = frame.shouldRender;
    // Times are in nanoseconds: a period of 11,111,111 gives 0.0111 s, or 90 Hz. The minimum keeps
    // the length above zero if the runtime reports no period.
    frameLength = std::max(float(double(frame.predictedDisplayPeriod) / 1e9), 0.001f);
    XrTime former = std::exchange(displayTime, frame.predictedDisplayTime);
    // This order matters: the floor is located at the new `displayTime`, and the poses are located
    // relative to the floor.
    if (floorChange && displayTime >= *floorChange) findFloor();
    updatePoses();
    // A former time of 0 means that there is no previous frame to measure from, so one period is
    // returned. If a 90 Hz display skips a frame, the result is about 0.0222 s.
    return former ? std::max(float(double(displayTime - former) / 1e9), 0.0f) : frameLength;
}

// Runs again for each frame begun while the session is not shown, so it must cope with having
// nothing connected.
void Session::disconnectDevices() {
    controllers.disconnect(input);
    if (device) input.disconnect(*device);
}

void Session::updatePoses() {
    if (!isShown()) return disconnectDevices();
    if (!device) device = &input.connect(InputDevice::Head, runtime.name);
    device->set(Control::UserPresence, 1.0f);
    XrSpaceLocation place{XR_TYPE_SPACE_LOCATION};
    XR(xrLocateSpace, head, floor, displayTime, &place);
    // While the headset isn't tracked, it keeps its last pose.
    if (place.locationFlags & XR_SPACE_LOCATION_POSITION_VALID_BIT) headPose.position = place.pose.position;
    // Position and orientation are checked separately, so a headset that has lost its position can
    // still turn the view.
    if (place.locationFlags & XR_SPACE_LOCATION_ORIENTATION_VALID_BIT) headPose.orientation = place.pose.orientation;
    device->set(poseOf(headPose));

    // Located relative to the head, so the results are each eye's offset from it, not its place in
    // the room.
    XrViewLocateInfo wanted{XR_TYPE_VIEW_LOCATE_INFO, nullptr, twoEyes, displayTime, head};
    XrViewState found{XR_TYPE_VIEW_STATE};
    XrView views[2] = {{XR_TYPE_VIEW}, {XR_TYPE_VIEW}};
    uint32_t count = 0;
    XR(xrLocateViews, session, &wanted, &found, 2, &count, views);
    for (int i = 0; i < 2; ++i) {
        Pose eye = poseOf(views[i].pose);
        const XrFovf& angles = sides[i].fov = views[i].fov;
        // The tangents are the edges of the view at distance 1. Angles of -45° and 45° give -1 and
        // 1; left and down are normally negative.
        eyeView(i ? Eye::Right : Eye::Left) = {eye,
                                               {std::tan(angles.angleLeft), std::tan(angles.angleRight),
                                                std::tan(angles.angleDown), std::tan(angles.angleUp)}};
        // Built from the kept head pose, so it matches what is drawn even while tracking is lost.
        // An unturned head at height 1.6 with an eye at x -0.032 gives (-0.032, 1.6, 0).
        sides[i].pose = poseOf(poseOf(headPose) * eye);
    }
    controllers.read(input, floor, displayTime);
}

// OpenXR requires this order for an image: acquire, wait, write, release. The runtime chooses the
// image, so the texture is attached anew for each copy.
void Session::copy(RenderTexture& picture, int side) {
    uint32_t image = 0;
    XR(xrAcquireSwapchainImage, sides[side].chain, nullptr, &image);
    XrSwapchainImageWaitInfo noTimeout{XR_TYPE_SWAPCHAIN_IMAGE_WAIT_INFO, nullptr, XR_INFINITE_DURATION};
    XR(xrWaitSwapchainImage, sides[side].chain, &noTimeout);
    restoreContext();
    if (!framebuffer) glGenFramebuffers(1, &framebuffer);
    glBindFramebuffer(GL_READ_FRAMEBUFFER, gl::framebufferOf(picture));
    glBindFramebuffer(GL_DRAW_FRAMEBUFFER, framebuffer);
    glFramebufferTexture2D(GL_DRAW_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, sides[side].images[image], 0);
    // Scissoring also limits blits and could cut off part of the eye's image.
    glDisable(GL_SCISSOR_TEST);
    int half = picture.width() / 2;
    // For a picture 4000 pixels wide, side 0 reads x from 0 to 2000 and side 1 from 2000 to 4000.
    // The blit scales the half if its size differs from the swapchain's.
    glBlitFramebuffer(side * half, 0, (side + 1) * half, picture.height(), 0, 0, width, height, GL_COLOR_BUFFER_BIT,
                      GL_LINEAR);
    XR(xrReleaseSwapchainImage, sides[side].chain, nullptr);
}

void Session::end(RenderTexture* picture) {
    if (!std::exchange(isBegun, false)) return;
    XrCompositionLayerProjectionView views[2] = {{XR_TYPE_COMPOSITION_LAYER_PROJECTION_VIEW},
                                                 {XR_TYPE_COMPOSITION_LAYER_PROJECTION_VIEW}};
    XrCompositionLayerProjection both{XR_TYPE_COMPOSITION_LAYER_PROJECTION};
    both.space = floor;
    both.viewCount = 2, both.views = views;
    const auto* layer = reinterpret_cast<const XrCompositionLayerBaseHeader*>(&both);
    bool isDrawn = picture && isWanted && isShown();
    for (int i = 0; isDrawn && i < 2; ++i) {
        copy(*picture, i);
        // The runtime needs the pose and angles used for drawing, so that it can correct the image
        // for later head movement.
        views[i].pose = sides[i].pose, views[i].fov = sides[i].fov;
        views[i].subImage = {sides[i].chain, {{0, 0}, {width, height}}, 0};
    }
    // The frame is ended even if nothing was drawn. A layer count of 0 then keeps the unfilled
    // views from being read.
    XrFrameEndInfo wanted{XR_TYPE_FRAME_END_INFO,           nullptr,           displayTime,
                          XR_ENVIRONMENT_BLEND_MODE_OPAQUE, isDrawn ? 1u : 0u, &layer};
    XR(xrEndFrame, session, &wanted);
    restoreContext();
    gl::Painter::get().forgetState();
}

}
