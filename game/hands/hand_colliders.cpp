// The hand's own colliders, and copies of those of the thing that it holds: with them the thing stops at walls and
// pushes others as the hand does.
#include "engine/physics/character.h"
#include "engine/physics/physics.h"
#include "game/grab/grabbable.h"
#include "game/grab/grabber.h"
#include "game/grab/passing.h"
#include "game/hands/hand_physics.h"
#include "game/hands/hand_reach.h"

using namespace engine;

namespace Hestan {

static bool isIn(const auto& list, const auto& one) { return std::find(list.begin(), list.end(), one) != list.end(); }

static bool isTaking(const Grabber* grabber, const Ref<Grabbable>& item) {
    return grabber && (grabber->HeldGrabbable == item || grabber->flyingGrabbable == item);
}

Routine HandPhysics::ignorePlayer() {
    co_await nextFrame();
    SceneObject* player = world().findByTag("Player");
    auto* capsule = player ? player->inChildren<CharacterCapsule>() : nullptr;
    if (!capsule || !capsule->isActive()) co_return;
    for (auto& own : handColliders)
        if (own) own->ignore(*capsule);
}

void HandPhysics::IgnoreArrayCollisions(std::vector<Ref<Collider>> colliders, bool ignorePhysics) {
    for (auto& other : colliders)
        for (auto& own : handColliders)
            if (own && other) own->ignore(*other, ignorePhysics);
}
void HandPhysics::IgnoreGameObjectCollisions(SceneObject* go, bool ignorePhysics) {
    if (!go) return;
    auto parts =
        go->allInChildren<Collider>(!ignorePhysics); // what was hidden as soon as it was let go is solid again as well
    IgnoreArrayCollisions({parts.begin(), parts.end()}, ignorePhysics);
}
void HandPhysics::IgnoreGrabbableCollisions(Grabbable* grab, bool ignorePhysics) {
    if (grab) IgnoreGameObjectCollisions(&grab->object(), ignorePhysics);
}
void HandPhysics::DisableHandColliders() {
    for (auto& own : handColliders)
        if (own) own->setEnabled(false);
}
void HandPhysics::EnableHandColliders() {
    for (auto& own : handColliders)
        if (own) own->setEnabled(true);
}

// --- holding, and letting go

static bool comesAfter(const Grabbable& item, const Grabber* hand) {
    bool isMoved = item.GrabPhysics == GrabPhysics::Velocity && item.updateGrabbable && item.CanBeMoved() &&
                   item.LinkType() == RopeLinkType::None;
    return isMoved && item.GetPrimaryGrabber() == hand && item.object().get<Body>();
}
// A thing comes a little after the hand. Its colliders are where it will be, or a table would stop them when the hand
// is through.
static Pose placeInHand(Grabbable& item, const Grabber* hand) {
    if (!comesAfter(item, hand)) return item.object().pose();
    Vector3 fromGrip =
        item.GrabMechanic == GrabType::Snap ? item.object().position() - item.grabPosition() : Vector3(0);
    Quaternion turned = item.GetGrabbersAveragedRotation();
    return {item.GetGrabbersAveragedPosition() - fromGrip + turned * (inverse(item.object().rotation()) * fromGrip),
            turned};
}
// It is seen where they are, once it has come: else it would slip out of the fingers whenever they move fast, and dip
// into the table that stops them.
void showAtColliders(HandPhysics& hand) {
    Grabbable* held = hand.HoldingObject() ? hand.ThisGrabber->HeldGrabbable.get() : nullptr;
    SceneObject* place = hand.GrabbableColRoot();
    if (!held || !place || !comesAfter(*held, hand.ThisGrabber)) return;
    if (held->BeingHeldByProp || held->attachToGrabbable || (held->disableGrabTrans && !held->forceEnableGrabTrans))
        return;
    constexpr float begins = 0.1f, takes = 0.2f; // seconds after it was taken
    float part = clamp01((float(hand.world().clock.time - held->LastGrabTime) - begins) / takes);
    SceneObject& thing = held->object();
    if (part > 0)
        thing.showAt(lerp(thing.position(), place->position(), part), slerp(thing.rotation(), place->rotation(), part));
}

void HandPhysics::watchHeldItem() {
    Ref<Grabbable> held = ThisGrabber ? ThisGrabber->HeldGrabbable : nullptr;
    if (held && held != _wasHoldingGrabbable) OnGrabbedObject(held);
    else if (!held && _wasHoldingGrabbable.lifeOrNone()) OnReleasedObject(_wasHoldingGrabbable);
    if (held && grabbableColRoot) grabbableColRoot->setPose(placeInHand(*held, ThisGrabber));
    _wasHoldingGrabbable = held;
}
void HandPhysics::OnGrabbedObject(Grabbable* item) {
    if (_wasHoldingGrabbable) OnReleasedObject(_wasHoldingGrabbable);
    heldGrabbable = item;
    if (DisableHandCollidersOnGrab) DisableHandColliders();
    else IgnoreGrabbableCollisions(item, true);
}
void HandPhysics::OnReleasedObject(Grabbable*) {
    if (DisableHandCollidersOnGrab) EnableHandColliders();
    start(ignorePlayer()); // the other hand may have let go of a thing that this one was on, and that is solid to the
                           // player again
    // Not at once, or the hand would knock away what it drops.
    if (heldGrabbable) {
        IgnoreGrabbableCollisions(heldGrabbable, true);
        start(restoreLater(heldGrabbable));
    }
    heldGrabbable = nullptr;
}
Routine HandPhysics::restoreLater(Ref<Grabbable> item) {
    struct Restore { // even when the hand is switched off meanwhile
        Restore(HandPhysics& hand, Ref<Grabbable> item) : hand(hand), item(item) {}
        ~Restore() {
            if (!hand || !item || isIn(hand->passing, item)) return;
            bool isTaken = hand->isActive() && isTaking(hand->ThisGrabber, item); // a hidden hand keeps nothing
            if (!isTaken) hand->IgnoreGrabbableCollisions(item, false);
        }
        Ref<HandPhysics> hand;
        Ref<Grabbable> item;
    } restore(*this, item);
    co_await seconds(0.1);
}

// What flies to this hand flies into it.
void HandPhysics::watchFlyingItem() {
    if (!ThisGrabber) return;
    Ref<Grabbable> flying = ThisGrabber->flyingGrabbable;
    if (remoteIgnoredGrabbable && remoteIgnoredGrabbable != flying) {
        if (ThisGrabber->HeldGrabbable != remoteIgnoredGrabbable)
            IgnoreGrabbableCollisions(remoteIgnoredGrabbable, false);
        remoteIgnoredGrabbable = nullptr;
    }
    if (!flying || flying == remoteIgnoredGrabbable) return;
    remoteIgnoredGrabbable = flying;
    IgnoreGrabbableCollisions(flying, true);
}

// --- what it is about to take

// Fingers that come before the grip would push a small thing out of the hand that wants it. Blows, a fist that has been
// closed for a while, and a palm that looks up meet it all the same.
bool HandPhysics::isReaching() const {
    constexpr float blow = 2; // metres a second
    if (!ThisGrabber || ThisGrabber->HoldingItem() || !ThisGrabber->FreshGrip) return false;
    Vector3 palm = object().right() * (controllerHand == ControllerHand::Left ? 1.0f : -1.0f);
    return palm.y < 0.5f && aimPace < blow;
}
bool HandPhysics::isSmallAndStill(Grabbable& item) const {
    Body* body = item.object().get<Body>();
    bool isSmall = body && !body->isKinematic() && body->mass() < 0.2f; // kilograms
    return isSmall && length(body->velocity()) < 0.5f && item.bGrabbable && item.CanBeMoved() &&
           item.IsGrabbable(false);
}
void HandPhysics::letSmallThingsPass() {
    constexpr float reach = 0.15f; // metres: the fingers, and a step ahead of them
    bool reaches = isReaching();
    if (!reaches && passing.empty()) return;
    auto isInFingers = [this](const Collider& part) {
        return std::any_of(handColliders.begin(), handColliders.end(),
                           [&](auto& own) { return own && own->bounds().intersects(part.bounds()); });
    };
    auto liesOnHand = [this](const Ref<Collider>& part) {
        return isIn(collisions, part) && part->bounds().center.y > object().position().y;
    };
    Ref<Collider> near[64];
    size_t count = physics().overlapSphere(object().position(), reach, near, defaultLayers, Triggers::Ignore);
    std::vector<Ref<Grabbable>> present;
    for (auto& part : std::span(near, count)) {
        Ref<Grabbable> item = part ? grabbableOf(*part) : nullptr;
        if (!item || item->BeingHeld || isIn(present, item)) continue;
        bool isNew = !isIn(passing, item);
        if (isNew ? !reaches || !isSmallAndStill(*item) || liesOnHand(part) : !reaches && !isInFingers(*part)) continue;
        present.push_back(item);
        if (!isNew) continue;
        IgnoreGrabbableCollisions(item, true);
        Vector3 half = part->bounds().extents;
        if (std::min({half.x, half.y, half.z}) < 0.025f) continue;
        for (auto& own :
             handColliders) // the palm may roll a ball along; what is thin would shoot out between it and the table
            if (dynamic_cast<BoxCollider*>(own.get())) own->ignore(*part, false);
    }
    for (auto& item : passing)
        if (item && !isIn(present, item) && !isTaking(ThisGrabber, item)) IgnoreGrabbableCollisions(item, false);
    passing = std::move(present);
}

// What a part of a thing is made of while a hand holds it. Of two hands at one thing the first one decides.
struct HeldMaterial : PhysicsMaterial {
    HeldMaterial(const void* by, const Keep<PhysicsMaterial>& own)
        : PhysicsMaterial(own ? *own : PhysicsMaterial()), by(by), own(own) {}
    const void* by;
    Keep<PhysicsMaterial> own;
};

// The surfaces of a thing while a hand holds it. Nothing bounces, or a rubber ball would drum on the wall that it is
// pressed against. And what is kept from the hand slides along whatever keeps it: a pen gets out from below a desk.
class HeldSurfaces {
public:
    HeldSurfaces(SceneObject& thing, SceneObject* copies) {
        add(thing);
        if (copies) add(*copies);
        slide(false);
    }
    HeldSurfaces(const HeldSurfaces&) = delete;
    ~HeldSurfaces() {
        for (auto& part : parts) put(part, part.own);
    }
    void slide(bool now) {
        for (auto& part : parts) put(part, now ? part.smooth : part.held);
    }

private:
    struct Part {
        Ref<Collider> collider;
        Keep<PhysicsMaterial> own, held, smooth;
    };
    static HeldMaterial* heldMaterial(const Collider& part) {
        return dynamic_cast<HeldMaterial*>(part.material().get());
    }
    void add(SceneObject& thing) {
        for (Collider* part : thing.allInChildren<Collider>()) {
            auto* present = heldMaterial(*part);
            Keep<PhysicsMaterial> own = present ? present->own : part->material(), held = own;
            if (own && own->bounciness > 0) (held = make<HeldMaterial>(this, own))->bounciness = 0;
            auto smooth = make<HeldMaterial>(this, own);
            smooth->friction = smooth->staticFriction = smooth->bounciness = 0;
            smooth->frictionCombine = PhysicsMaterial::Combine::Minimum;
            parts.push_back({*part, own, held, smooth});
        }
    }
    void put(const Part& part, const Keep<PhysicsMaterial>& material) {
        if (!part.collider || part.collider->material() == material) return;
        auto* present = heldMaterial(*part.collider);
        if (!present || present->by == this) part.collider->setMaterial(material);
    }
    std::vector<Part> parts;
};

// Whoever bends over what he holds, or presses it to his chest, would push it out of his hand, and could not walk on.
// Thrown from behind the shoulder it passes him too.
Routine HandPhysics::whileInHand(Ref<Grabbable> item) {
    Passing passing(item->object(), world().findByTag("Player"));
    {
        constexpr float kept = 0.05f; // metres from where the player wants it
        constexpr float soon = 0.3f;  // seconds: a blow is no way out
        float pressed = 0;
        HeldSurfaces surfaces(item->object(), grabbableColRoot);
        while (item && item->BeingHeld) {
            float off = distance(item->GetGrabbersAveragedPosition(), item->object().position());
            if (isReady())
                off += distance(AttachTo->position(), object().position()); // a joint keeps the hand at the thing
            bool isKept = off > kept && (item->RecentlyCollided() || !collisions.empty());
            pressed = isKept ? pressed + world().clock.frameTime : 0;
            surfaces.slide(pressed > soon);
            bool isFree = ThisGrabber && ThisGrabber->HeldGrabbable == item && !item->attachToGrabbable;
            if (isFree && pressed > longAway && off > farAway && comeRound(*this)) pressed = 0;
            co_await nextFrame();
        }
    }
    while (item && (item->BeingHeld || !passing.isApart()))
        co_await nextFrame(); // a hand below it would meet its player from then on
}

// --- copies

void HandPhysics::OnAfterGrabEvent(Grabbable* item) {
    if (item && !item->IsSnapZoneProxy && !item->ParentHandModel && item->autoCombineColliders)
        CombineGrabbableColliders(item);
    if (item && item->CanBeMoved()) start(whileInHand(item));
}
void HandPhysics::OnReleaseEvent(Grabbable*) { dropCopies(); }

void HandPhysics::dropCopies() {
    if (auto root = std::exchange(grabbableColRoot, nullptr)) {
        root->setActive(false);
        root->destroy();
    }
    for (auto& original : std::exchange(switchedOff, {}))
        if (original) original->setEnabled(true);
}
void HandPhysics::CombineGrabbableColliders(Grabbable* item) {
    if (!item) return logWarning("未指定源对象。");
    dropCopies(); // those of an earlier call
    grabbableColRoot = world().create(grabbableColRootName, &object());
    grabbableColRoot->setPose(item->object().pose());
    CopyColliders(item, grabbableColRoot);
}
void HandPhysics::CopyColliders(Grabbable* source, SceneObject* root) {
    if (!source || !root) return logWarning("未指定源对象。");
    SceneObject* player = world().findByTag("Player");
    auto* capsule = player ? player->inChildren<CharacterCapsule>() : nullptr;
    for (Collider* original : source->object().allInChildren<Collider>()) {
        SceneObject& on = original->object();
        Body* own = on.get<Body>();
        if (!original->isEnabled() || original->isTrigger() || on.get<MergeCollisionIgnore>() ||
            (own && !own->isKinematic() && &on != &source->object()))
            continue;
        copyCollider(*original, *source, *root);
        original->setEnabled(false);
        switchedOff.push_back(original);
    }
    if (capsule)
        for (Collider* copy : root->allInChildren<Collider>()) copy->ignore(*capsule);
}
bool HandPhysics::copyCollider(Collider& original, Grabbable& item, SceneObject& root) {
    SceneObject& from = original.object();
    SceneObject& copy = world().create(from.name() + "_RuntimeCopy", &root);
    copy.setPose(from.pose());
    copy.setLocalScale(from.worldScale());
    copy.setLayer(from.layer());
    copy.setTag(from.tag());
    copy.add<GrabbableReference>().targetGrabbable = item;
    Collider* made = nullptr;
    if (auto* box = dynamic_cast<BoxCollider*>(&original)) {
        auto& twin = copy.add<BoxCollider>();
        twin.setCenter(box->center());
        twin.setSize(box->size());
        made = &twin;
    } else if (auto* sphere = dynamic_cast<SphereCollider*>(&original)) {
        auto& twin = copy.add<SphereCollider>();
        twin.setCenter(sphere->center());
        twin.setRadius(sphere->radius());
        made = &twin;
    } else if (auto* capsule = dynamic_cast<CapsuleCollider*>(&original)) {
        auto& twin = copy.add<CapsuleCollider>();
        twin.setCenter(capsule->center());
        twin.setRadius(capsule->radius());
        twin.setHeight(capsule->height());
        twin.setDirection(capsule->direction());
        made = &twin;
    } else if (auto* mesh = dynamic_cast<MeshCollider*>(&original)) {
        auto& twin = copy.add<MeshCollider>();
        twin.setConvex(mesh->isConvex());
        twin.setMesh(mesh->mesh());
        made = &twin;
    }
    if (!made) return copy.destroyNow(), false;
    made->setMaterial(original.material());
    return true;
}

}
