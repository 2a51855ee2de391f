/*
 * Turns the places named in a recording into device positions in the scene as it is now, so that
 * playback still hits objects that have moved. Head and hands are computed in world space and
 * converted to the player's tracking space at the end; mouse and finger become pixels, either on
 * the object or as a drag that turns the view. An empty result means that the place can't be
 * resolved at the moment. Nothing is cached: objects are looked up again on each call.
 */
#include "main/visit.h"

#include "engine/graphics/camera.h"
#include "engine/ui/canvas.h"
#include "game/grab/grab_point.h"
#include "game/grab/grabbable.h"
#include "game/grab/grabber.h"
#include "game/player/player_controller.h"
#include "game/player/vr_emulator.h"

using namespace engine;

// Searches depth first for names[next]. A match moves on to the next name for everything below it,
// and other objects pass the same index down, which allows any depth between two names: in
// "trolley/pen", a box under the trolley is searched for "pen" as well. Only the first name has to
// belong to an active object.
static SceneObject* find(const std::vector<SceneObject*>& among, const std::vector<std::string>& names, size_t next) {
    for (SceneObject* one : among) {
        bool fits = one->name() == names[next] && (next > 0 || one->isActive());
        if (fits && next + 1 == names.size()) return one;
        if (SceneObject* found = find(one->children(), names, next + fits)) return found;
    }
    return nullptr;
}

static SceneObject* find(World& world, const std::string& path) {
    return path.find('/') == path.npos ? world.find(path) : find(world.roots(), split(path, '/'), 0);
}
SceneObject* Visit::Find(const std::string& path) { return find(World::current(), path); }

namespace {

class VisitGuide : public Guide {
public:
    explicit VisitGuide(World& world) : world(world) {}

    std::optional<Pose> pose(uint32_t device, const NamedPlace& place, const Pose& now) override {
        SceneObject* target = find(world, place.at);
        auto* player = world.first<Hestan::HestanPlayerController>();
        if (!target || !player || !player->TrackingSpace) return {};
        // Recorded poses are relative to the tracking space. `current` is the device in the world,
        // and the inverse below leads back.
        Pose space = player->TrackingSpace->pose(), current = space * now;
        auto found = device == InputDevice::Head ? eyes(*target, place, current)
                                                 : hand(*target, place, current, device == InputDevice::LeftHand);
        if (!found) return {};
        return space.inverse() * *found;
    }

    std::optional<Vector2> mouse(const NamedPlace& place, Vector2 now) override {
        auto* emulator = world.first<Hestan::VREmulator>();
        // A locked cursor has no position to point with; its movement turns the view instead.
        if (!emulator || !world.part<Input>().locksCursor) return onScreen(place);
        return dragged(place, now, {emulator->CameraLookSensitivityX, emulator->CameraLookSensitivityY});
    }

    std::optional<Vector2> finger(const NamedPlace& place, Vector2 now) override {
        auto* emulator = world.first<Hestan::VREmulator>();
        // For a finger, `with` tells a drag of the view from a touch on the object.
        if (!emulator || place.with.empty()) return onScreen(place);
        return dragged(place, now, {emulator->MobileCameraSensitivityX, emulator->MobileCameraSensitivityY});
    }

private:
    // Returns the position to which mouse or finger must be dragged so that the object `place.at` is in the middle of
    // the view, or behind the object `place.with`, which moves with the view. `sensitivity` is in degrees per pixel.
    std::optional<Vector2> dragged(const NamedPlace& place, Vector2 now, Vector2 sensitivity) {
        SceneObject* target = find(world, place.at);
        SceneObject* with = place.with.empty() ? nullptr : find(world, place.with);
        Camera* camera = Camera::main();
        // A `with` that is named but not found gives no result, rather than silently aiming with
        // the middle of the view.
        if (!target || !camera || (!with && !place.with.empty())) return {};
        const SceneObject& eye = camera->object();
        Vector3 direction = target->position() + place.offset - eye.position();
        Vector3 turn =
            viewTo(direction, with && with != &eye ? eye.toLocal(with->position()) : forward) - eye.eulerAngles();
        // The remainder takes the short way round: from yaw 350 to 10 the difference is -340,
        // which becomes 20 degrees, or 200 pixels at 0.1 degrees per pixel. A positive pitch looks
        // down, hence the minus for y.
        return now + Vector2(std::remainder(turn.y, 360.0f), -std::remainder(turn.x, 360.0f)) / sensitivity;
    }

    std::optional<Vector2> onScreen(const NamedPlace& place) {
        SceneObject* target = find(world, place.at);
        if (!target) return {};
        if (Canvas* canvas = Canvas::above(*target);
            canvas && canvas->mode() == CanvasMode::Overlay) // positions on an overlay are pixels
            return Vector2(target->toWorld(place.offset));
        Vector3 seen =
            Camera::main() ? Camera::main()->worldToScreenPoint(target->position() + place.offset) : Vector3(0);
        // Rejects points behind the camera, and also the zero vector that stands for a missing
        // camera.
        if (seen.z <= 0) return {};
        return Vector2(seen);
    }

    // Returns the pitch and yaw, in degrees, that turn a head without roll until the point `own` in the head's frame
    // lies in `direction`.
    static Vector3 viewTo(const Vector3& direction, const Vector3& own) {
        // Yaw doesn't change a point's height, so the pitch is solved first, from the height that
        // `own` must reach, and the yaw then covers the rest. For `own` straight ahead and a
        // direction 30 degrees upwards, `rise` is 30 and the pitch -30. The clamp keeps asin from
        // returning NaN when `own` lies too far to the side to reach that height.
        float rise = std::asin(clamp(normalized(direction).y * length(own) / std::hypot(own.y, own.z), -1, 1));
        float pitch = std::atan2(own.y, own.z) - rise;
        float ahead = own.y * std::sin(pitch) + own.z * std::cos(pitch);
        float yaw = std::atan2(direction.x, direction.z) - std::atan2(own.x, ahead);
        return Vector3(pitch, yaw, 0) * (180 / pi);
    }

    static Pose eyes(SceneObject& target, const NamedPlace& place, const Pose& now) {
        Vector3 point = target.position() + place.offset;
        // With `from`, the head is placed relative to the point it looks at; otherwise it only
        // turns where it is.
        Vector3 from = place.from ? point + *place.from : now.position;
        return {from, lookRotation(point - from)};
    }

    // The grab point where this hand holds the item; null if it has none.
    static SceneObject* grip(Hestan::Grabbable* item, Hestan::ControllerHand side) {
        if (!item) return nullptr;
        auto points = item->GetGrabPoints(side);
        return points.empty() ? nullptr : &points.front()->object();
    }

    // Handles three cases: without `with`, the hand goes to the target or its grip; with "finger",
    // its fingertip touches the target; otherwise the tool it holds is brought to the target.
    std::optional<Pose> hand(SceneObject& target, const NamedPlace& place, const Pose& now, bool isLeft) {
        auto side = isLeft ? Hestan::ControllerHand::Left : Hestan::ControllerHand::Right;
        Hestan::Grabber* grabber = nullptr;
        world.each<Hestan::Grabber>([&](Hestan::Grabber& g) {
            if (g.HandSide == side && !g.IsProp) grabber = &g;
        });
        Vector3 there = target.position() + place.offset;
        if (place.with.empty()) {
            auto* item = target.inParents<Hestan::Grabbable>();
            if (item && grabber && grabber->HeldGrabbable == item) return now; // the hand already holds the item
            // The recording may name one of several grab points itself.
            SceneObject* point = target.get<Hestan::GrabPoint>() ? &target : grip(item, side);
            if (!point) return Pose{there, place.rotation.value_or(now.rotation)};
            // `held` is the grip in the item's frame. A recorded rotation applies to the hand, so
            // the item's rotation is derived by undoing the grip's, and the offset shifts the item
            // as a whole.
            Pose held = item->object().pose().inverse() * point->pose();
            Quaternion turned = place.rotation ? *place.rotation * inverse(held.rotation) : item->object().rotation();
            return Pose{item->object().position() + place.offset, turned} * held;
        }
        if (place.with == "finger") {
            SceneObject* body = grabber ? grabber->object().parent() : nullptr;
            SceneObject* tip =
                body ? body->descendant(isLeft ? "Bip001 L Finger1Nub" : "Bip001 R Finger1Nub") : nullptr;
            if (!tip) return {};
            Quaternion rotation = place.rotation.value_or(now.rotation);
            // Steps back from the target by the fingertip's offset in the hand, turned to the new
            // rotation, so that the tip and not the wrist arrives there.
            return Pose{there - rotation * (body->pose().inverse() * tip->pose()).position, rotation};
        }
        SceneObject* tool = find(world, place.with);
        auto* item = tool ? tool->inParents<Hestan::Grabbable>() : nullptr;
        SceneObject* point = grip(item, side);
        // Without a grip, the hand's relation to the tool is known only while this hand holds the
        // item.
        if (!point && !(item && grabber && grabber->HeldGrabbable == item)) return {};
        // An item without grab points stays in the hand as it was grabbed. It trails behind its aim while an obstacle
        // stops it; the hand must not move on because of that.
        Pose held = point ? point->pose() : grabber->object().parent()->pose();
        Pose aimed = point ? item->object().pose() : item->grabTransform().pose();
        // Carries the tool's place within its item over to the aimed pose. The last line then puts
        // the tool on the target and lets the hand follow at the same relative pose.
        Pose toolAimed = aimed * (item->object().pose().inverse() * tool->pose());
        return Pose{there, place.rotation.value_or(target.rotation())} * (toolAimed.inverse() * held);
    }

    World& world;
};

}

std::shared_ptr<Guide> visitGuide(World& world) { return std::make_shared<VisitGuide>(world); }
