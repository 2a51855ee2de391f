#include "engine/headset/controllers.h"

#include "engine/input/dead_zone.h"
#include "engine/reflect/names.h"

#include <algorithm>

namespace engine::xr {

struct Binding {
    Control control;
    const char* left;
    const char* right = left; // null: this hand's controller lacks the control
};
// Degrees by which a handle's upper end leans back while the hand that holds it points forwards.
constexpr float handle = 60, wand = 45; // a wand lies flatter in the hand
constexpr float thumbRest = 0.4f;       // distance from a trackpad's centre up to which a thumb only lies on it
struct Profile {
    const char* path;
    const char* name; // the controller's name in the game
    const char* extension;
    float lean;
    std::vector<Binding> bindings;
    bool hasTrackpad = false; // instead of a thumbstick
};

static const std::vector<Profile>& profiles() {
    using enum Control;
    static const std::vector<Binding> letters = {{PrimaryButton, "x/click", "a/click"},
                                                 {SecondaryButton, "y/click", "b/click"}};
    static const std::vector<Binding> letterTouches = {{PrimaryTouched, "x/touch", "a/touch"},
                                                       {SecondaryTouched, "y/touch", "b/touch"},
                                                       {TriggerTouched, "trigger/touch"},
                                                       {ThumbstickTouched, "thumbstick/touch"}};
    static const std::vector<Binding> stick = {
        {Trigger, "trigger/value"}, {Primary2DAxis, "thumbstick"}, {Primary2DAxisClick, "thumbstick/click"}};
    auto all = [](std::initializer_list<std::vector<Binding>> parts) {
        std::vector<Binding> bindings;
        for (auto& part : parts) bindings.insert(bindings.end(), part.begin(), part.end());
        return bindings;
    };
    static const std::vector<Profile> known = {
        {"oculus/touch_controller", "Touch Controller", nullptr, handle,
         all({stick, letters, letterTouches, {{Grip, "squeeze/value"}, {Menu, "menu/click", nullptr}}})},
        {"valve/index_controller", "Index Controller", nullptr, handle,
         all({stick,
              {{Grip, "squeeze/value"},
               {TriggerTouched, "trigger/touch"},
               {ThumbstickTouched, "thumbstick/touch"},
               {PrimaryButton, "a/click"},
               {SecondaryButton, "b/click"},
               {PrimaryTouched, "a/touch"},
               {SecondaryTouched, "b/touch"},
               {Secondary2DAxis, "trackpad"},
               {Menu, "trackpad/force"}}})}, // the system reserves the only menu button
        {"bytedance/pico_neo3_controller", "Pico Controller", "XR_BD_controller_interaction", handle,
         all({stick, letters, letterTouches, {{Grip, "squeeze/value"}, {Menu, "menu/click"}}})},
        {"bytedance/pico4_controller", "Pico Controller", "XR_BD_controller_interaction", handle,
         all({stick, letters, letterTouches, {{Grip, "squeeze/value"}, {Menu, "menu/click", nullptr}}})},
        {"hp/mixed_reality_controller", "Mixed Reality Controller", "XR_EXT_hp_mixed_reality_controller", handle,
         all({stick, letters, {{Grip, "squeeze/value"}, {Menu, "menu/click"}}})},
        {"microsoft/motion_controller", "Mixed Reality Controller", nullptr, handle,
         all({stick,
              {{Grip, "squeeze/click"},
               {Menu, "menu/click"},
               {Secondary2DAxis, "trackpad"},
               {PrimaryButton, "trackpad/click"}}})},
        {"htc/vive_controller",
         "Vive Controller",
         nullptr,
         wand,
         {{Grip, "squeeze/click"},
          {Trigger, "trigger/value"},
          {Menu, "menu/click"},
          {Primary2DAxis, "trackpad"},
          {Primary2DAxisClick, "trackpad/click", nullptr},
          {PrimaryButton, nullptr, "trackpad/click"},
          {ThumbstickTouched, "trackpad/touch"}},
         true},
        {"khr/simple_controller",
         "Simple Controller",
         nullptr,
         handle,
         {{Grip, "select/click"}, // the only button grabs items and uses them
          {Trigger, "select/click"},
          {Menu, "menu/click", nullptr},
          {PrimaryButton, nullptr, "menu/click"}}},
    };
    return known;
}
static std::string pathOf(const Profile& profile) { return std::string("/interaction_profiles/") + profile.path; }
// The hand's pose relative to the centre of the handle that it holds.
static Pose handPoseFor(float lean, bool isLeft) {
    // The handle's centre, in metres, relative to the hand's position in the game.
    const Vector3 fist(isLeft ? -0.015f : 0.015f, -0.005f, -0.008f);
    Quaternion turn = euler(lean, 0, 0);
    return {turn * -fist, turn};
}
static bool isAxis(Control control) { return control == Control::Primary2DAxis || control == Control::Secondary2DAxis; }

// --- actions and their bindings

Controllers::Controllers(const Runtime& runtime) : runtime(runtime) {
    for (Hand& hand : hands) hand.user = runtime.path(hand.path);
    XrActionSetCreateInfo wanted{XR_TYPE_ACTION_SET_CREATE_INFO};
    write("hands", wanted.actionSetName);
    write("Hands", wanted.localizedActionSetName);
    XR(xrCreateActionSet, runtime.instance, &wanted, &actions);
    grip = make("hand", XR_ACTION_TYPE_POSE_INPUT);
    for (const Profile& profile : profiles())
        for (const Binding& binding : profile.bindings)
            if (XrAction& action = controls[binding.control]; !action)
                action = make(nameOf(binding.control),
                              isAxis(binding.control) ? XR_ACTION_TYPE_VECTOR2F_INPUT : XR_ACTION_TYPE_FLOAT_INPUT);

    for (const Profile& profile : profiles()) {
        if (profile.extension && !runtime.has(profile.extension)) continue;
        std::vector<XrActionSuggestedBinding> suggested;
        for (Hand& hand : hands) {
            bool isLeft = &hand == hands;
            auto suggest = [&](XrAction action, const char* input) {
                if (input) suggested.push_back({action, runtime.path(std::string(hand.path) + "/input/" + input)});
            };
            suggest(grip, "grip/pose");
            for (const Binding& binding : profile.bindings)
                suggest(controls[binding.control], isLeft ? binding.left : binding.right);
        }
        XrInteractionProfileSuggestedBinding all{XR_TYPE_INTERACTION_PROFILE_SUGGESTED_BINDING};
        all.interactionProfile = runtime.path(pathOf(profile));
        all.countSuggestedBindings = uint32_t(suggested.size());
        all.suggestedBindings = suggested.data();
        if (XrResult result = xrSuggestInteractionProfileBindings(runtime.instance, &all); XR_FAILED(result))
            logWarning("{0} rejects the bindings of {1}: {2}", runtime.name, profile.path, int(result));
    }
}

Controllers::~Controllers() {
    if (actions) xrDestroyActionSet(actions);
}

XrAction Controllers::make(const std::string& name, XrActionType type) {
    XrPath users[] = {hands[0].user, hands[1].user};
    XrActionCreateInfo wanted{XR_TYPE_ACTION_CREATE_INFO};
    std::string plain = name;
    std::transform(plain.begin(), plain.end(), plain.begin(),
                   [](char c) { return c >= 'A' && c <= 'Z' ? char(c + 32) : c; });
    write(plain, wanted.actionName);
    write(name, wanted.localizedActionName);
    wanted.actionType = type;
    wanted.countSubactionPaths = 2, wanted.subactionPaths = users;
    XrAction action = XR_NULL_HANDLE;
    XR(xrCreateAction, actions, &wanted, &action);
    return action;
}

// --- a session

void Controllers::begin(XrSession with) {
    session = with;
    XrSessionActionSetsAttachInfo attached{XR_TYPE_SESSION_ACTION_SETS_ATTACH_INFO};
    attached.countActionSets = 1, attached.actionSets = &actions;
    XR(xrAttachSessionActionSets, session, &attached);
    for (Hand& hand : hands) {
        XrActionSpaceCreateInfo wanted{XR_TYPE_ACTION_SPACE_CREATE_INFO};
        wanted.action = grip, wanted.subactionPath = hand.user;
        wanted.poseInActionSpace = poseOf(Pose{});
        XR(xrCreateActionSpace, session, &wanted, &hand.grip);
    }
}

void Controllers::end() {
    for (Hand& hand : hands) {
        if (hand.grip) xrDestroySpace(hand.grip);
        hand.grip = XR_NULL_HANDLE, hand.profile = XR_NULL_PATH;
        hand.silentFrom.reset();
    }
    session = XR_NULL_HANDLE;
}

// A controller counts as lost only after half a second without input, so that the hand doesn't drop its item earlier.
static bool isLost(std::optional<XrTime>& silentFrom, XrTime now) {
    if (!silentFrom) silentFrom = now;
    return now - *silentFrom > 500'000'000; // nanoseconds
}

void Controllers::updateDevices(Input& input, XrTime time) {
    for (Hand& hand : hands) {
        XrInteractionProfileState state{XR_TYPE_INTERACTION_PROFILE_STATE};
        XR(xrGetCurrentInteractionProfile, session, hand.user, &state);
        if (hand.device && !state.interactionProfile && !isLost(hand.silentFrom, time)) continue;
        if (bool(hand.device) == (state.interactionProfile != XR_NULL_PATH) && hand.profile == state.interactionProfile)
            continue;
        hand.profile = state.interactionProfile;
        if (hand.device) input.disconnect(*hand.device);
        if (!hand.profile) continue;
        auto found = std::find_if(profiles().begin(), profiles().end(), [&](auto& profile) {
            return (!profile.extension || runtime.has(profile.extension)) &&
                   runtime.path(pathOf(profile)) == hand.profile;
        });
        bool isKnown = found != profiles().end();
        hand.handPose = handPoseFor(isKnown ? found->lean : handle, &hand == hands);
        hand.hasTrackpad = isKnown && found->hasTrackpad;
        hand.device = &input.connect(hand.traits, isKnown ? found->name : "Controller");
    }
}

void Controllers::disconnect(Input& input) {
    for (Hand& hand : hands)
        if (hand.device) input.disconnect(*hand.device);
}

std::optional<Vector2> Controllers::value(const Hand& hand, Control control, XrAction action) const {
    XrActionStateGetInfo which{XR_TYPE_ACTION_STATE_GET_INFO};
    which.action = action, which.subactionPath = hand.user;
    if (isAxis(control)) {
        XrActionStateVector2f state{XR_TYPE_ACTION_STATE_VECTOR2F};
        XR(xrGetActionStateVector2f, session, &which, &state);
        if (!state.isActive) return {};
        Vector2 place(state.currentState.x, state.currentState.y);
        return hand.hasTrackpad ? withoutDrift(place, thumbRest) : withoutDrift(place);
    }
    XrActionStateFloat state{XR_TYPE_ACTION_STATE_FLOAT};
    XR(xrGetActionStateFloat, session, &which, &state);
    if (!state.isActive) return {};
    if (control == Control::Grip || control == Control::Trigger) return Vector2(withFullTravel(state.currentState), 0);
    // Some buttons measure the force, also that of a thumb that only lies on them.
    float threshold = hand.device && hand.device->isOn(control) ? 0.3f : 0.5f;
    return Vector2(state.currentState > threshold ? 1 : 0, 0);
}

// Some runtimes still report the profile of a controller that is off. Its device is then replaced by one without
// buttons, because a device whose values all become 0 seems to be released by the player.
void Controllers::readButtons(Hand& hand, Input& input, XrTime time) {
    std::map<Control, Vector2> values;
    for (auto& [control, action] : controls)
        if (auto now = value(hand, control, action)) values[control] = *now;
    auto thumb = values.find(Control::Primary2DAxis);
    bool isAtEdge = hand.hasTrackpad && thumb != values.end() && length(thumb->second) > 0.5f;
    if (isAtEdge) values[Control::PrimaryButton] = Vector2(0); // some players press a trackpad's edge to turn
    if (!values.empty()) hand.silentFrom.reset();
    else if (!isLost(hand.silentFrom, time)) return;
    else if (hand.device->has(Control::Grip)) return input.disconnect(*hand.device);
    for (auto& [control, action] : controls)
        if (auto now = values.find(control); now != values.end()) hand.device->set(control, now->second);
        else if (hand.device->has(control)) hand.device->set(control, Vector2(0));
}

// While a menu of the system uses the controllers, the buttons stay unchanged, so that the hands keep their items. The
// sticks return to rest; otherwise the player would walk on.
void Controllers::rest() {
    for (Hand& hand : hands) {
        hand.isSeen = false; // the controller will be elsewhere when the menu is closed
        for (auto& [control, action] : controls)
            if (hand.device && isAxis(control) && hand.device->has(control)) hand.device->set(control, Vector2(0));
    }
}

void Controllers::read(Input& input, XrSpace floor, XrTime time) {
    XrActiveActionSet active{actions, XR_NULL_PATH};
    XrActionsSyncInfo all{XR_TYPE_ACTIONS_SYNC_INFO};
    all.countActiveActionSets = 1, all.activeActionSets = &active;
    if (XR(xrSyncActions, session, &all) == XR_SESSION_NOT_FOCUSED) return rest();
    updateDevices(input, time);
    for (Hand& hand : hands) {
        if (!hand.device) continue;
        readButtons(hand, input, time);
        if (!hand.device) continue;
        XrSpaceLocation place{XR_TYPE_SPACE_LOCATION};
        XR(xrLocateSpace, hand.grip, floor, time, &place);
        // A controller that the cameras see again, or that was used for the system's menu, has no pose for one frame.
        // Otherwise its way from the last known to the real position would count as a fast movement of the hand.
        bool isSeen = place.locationFlags & XR_SPACE_LOCATION_POSITION_TRACKED_BIT;
        bool isFound = !std::exchange(hand.isSeen, isSeen) && isSeen;
        if (isPoseValid(place) && !isFound) hand.device->set(poseOf(place.pose) * hand.handPose);
        else hand.device->losePose();
    }
}

}
