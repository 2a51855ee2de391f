// The hand's colliders, and copies of the held item's colliders. With the copies, the item stops at walls and pushes
// other objects like the hand itself.
#include "engine/physics/character.h"
#include "engine/physics/physics.h"
#include "game/grab/grabbable.h"
#include "game/grab/grabber.h"
#include "game/grab/pass_through.h"
#include "game/hands/hand_physics.h"
#include "game/hands/hand_reach.h"

using namespace engine;

namespace Hestan {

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
            if (own && other) own->ignoreForScripts(*other, ignorePhysics);
}

void HandPhysics::IgnoreGameObjectCollisions(SceneObject* go, bool ignorePhysics) {
    if (!go) return;
    // When collisions are restored, include inactive objects: an item may be hidden right after its release.
    auto parts = go->allInChildren<Collider>(!ignorePhysics);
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

// --- holding and releasing

// True for an item that follows the hand by its velocity, and therefore lags behind.
static bool lagsBehind(const Grabbable& item, const Grabber* hand) {
    bool isMoved = item.GrabPhysics == GrabPhysics::Velocity && item.updateGrabbable && item.CanBeMoved() &&
                   item.LinkType() == RopeLinkType::None;
    return isMoved && item.GetPrimaryGrabber() == hand && item.object().get<Body>();
}

// The pose to which the item moves. The copies of its colliders are placed there; if they lagged behind with the item,
// a table would stop them only after the hand has passed through it.
static Pose targetPoseOf(Grabbable& item, const Grabber* hand) {
    if (!lagsBehind(item, hand)) return item.object().pose();
    Vector3 fromGrip =
        item.GrabMechanic == GrabType::Snap ? item.object().position() - item.grabPosition() : Vector3(0);
    Quaternion rotation = item.GetGrabbersAveragedRotation();
    return {item.GetGrabbersAveragedPosition() - fromGrip + rotation * (inverse(item.object().rotation()) * fromGrip),
            rotation};
}

// Without this, the displayed item would lag behind a fast hand, and sink into a table that stops the hand.
void showItemAtColliders(HandPhysics& hand) {
    Grabbable* held = hand.HoldingObject() ? hand.ThisGrabber->HeldGrabbable.get() : nullptr;
    SceneObject* copies = hand.GrabbableColRoot();
    if (!held || !copies || !lagsBehind(*held, hand.ThisGrabber)) return;
    if (held->BeingHeldByProp || held->attachToGrabbable || (held->disableGrabTrans && !held->forceEnableGrabTrans))
        return;
    constexpr float delay = 0.1f, duration = 0.2f; // seconds; the delay starts at the grab
    float amount = clamp01((float(hand.world().clock.time - held->LastGrabTime) - delay) / duration);
    SceneObject& object = held->object();
    if (amount > 0)
        object.showAt(lerp(object.position(), copies->position(), amount),
                      slerp(object.rotation(), copies->rotation(), amount));
}

void HandPhysics::watchHeldItem() {
    Ref<Grabbable> held = ThisGrabber ? ThisGrabber->HeldGrabbable : nullptr;
    if (held && held != previousGrabbable) OnGrabbedObject(held);
    else if (!held && previousGrabbable.identityOrNull()) OnReleasedObject(previousGrabbable);
    if (held && grabbableColRoot) {
        grabbableColRoot->setPose(targetPoseOf(*held, ThisGrabber));
        grabbableColRoot->setActive(held->object().isActive()); // a hidden item doesn't collide
    }
    previousGrabbable = held;
}

void HandPhysics::OnGrabbedObject(Grabbable* item) {
    if (previousGrabbable) OnReleasedObject(previousGrabbable);
    heldGrabbable = item;
    if (DisableHandCollidersOnGrab) DisableHandColliders();
    else passingHeldItem = passFingersThrough(item->object());
}

void HandPhysics::OnReleasedObject(Grabbable*) {
    if (DisableHandCollidersOnGrab) EnableHandColliders();
    if (heldGrabbable) start(passReleasedItem(heldGrabbable));
    heldGrabbable = nullptr;
    passingHeldItem.end();
}

// Collisions return after a delay; otherwise the hand would knock the released item away.
Routine HandPhysics::passReleasedItem(Ref<Grabbable> item) {
    IgnoredCollisions passing = passFingersThrough(item->object());
    co_await seconds(0.1);
}

// An item that flies to this hand doesn't collide with it.
void HandPhysics::watchFlyingItem() {
    Ref<Grabbable> flying = ThisGrabber ? ThisGrabber->flyingGrabbable : nullptr;
    if (flying == remoteIgnoredGrabbable) return;
    remoteIgnoredGrabbable = flying;
    passingFlyingItem = flying ? passFingersThrough(flying->object()) : IgnoredCollisions();
}

// --- reaching for small items

// An open hand that reaches for a small item doesn't collide with it; otherwise the fingers would push it away before
// the grip closes, or out of the other hand. Fast blows, fists and upturned palms still collide.
bool HandPhysics::isReaching() const {
    constexpr float blowSpeed = 2; // metres per second
    if (!ThisGrabber || ThisGrabber->HoldingItem() || !ThisGrabber->FreshGrip) return false;
    Vector3 palm = object().right() * (controllerHand == ControllerHand::Left ? 1.0f : -1.0f);
    return palm.y < 0.5f && targetSpeed < blowSpeed;
}

bool HandPhysics::isSmallAndStill(Grabbable& item) const {
    Body* body = item.object().get<Body>();
    bool isSmall = body && !body->isKinematic() && body->mass() <= 0.2f; // kilograms
    return isSmall && length(body->velocity()) < 0.5f && item.bGrabbable && item.CanBeMoved() &&
           item.IsGrabbable(false);
}

// The colliders of an item, and their copies on the hand that holds it.
static std::vector<Ref<Collider>> collidersOf(Grabbable& item) {
    auto own = item.object().allInChildren<Collider>();
    std::vector<Ref<Collider>> parts{own.begin(), own.end()};
    Grabber* holder = item.GetPrimaryGrabber();
    if (!holder || !holder->handPhysics) return parts;
    for (Collider* part : holder->handPhysics->object().allInChildren<Collider>())
        if (grabbableOf(*part) == &item) parts.emplace_back(part);
    return parts;
}

void HandPhysics::ignoreSmallItems() {
    constexpr float reach = 0.15f; // metres: the fingers and their movement in one step
    Ref<Grabbable> held = ThisGrabber ? ThisGrabber->HeldGrabbable : nullptr;
    if (held && held != heldGrabbable) return; // a script has grabbed it; the next frame ignores it as the held item
    bool isHandReaching = isReaching();
    if (!isHandReaching && passingSmallItems.empty()) return;
    auto isInFingers = [this](const Collider& part) {
        return std::any_of(handColliders.begin(), handColliders.end(),
                           [&](auto& own) { return own && own->bounds().intersects(part.bounds()); });
    };
    auto liesOnHand = [this](const Ref<Collider>& part) {
        return std::count(collisions.begin(), collisions.end(), part) &&
               part->bounds().center.y > object().position().y;
    };
    Ref<Collider> near[64];
    size_t count = physics().overlapSphere(object().position(), reach, near, defaultLayers, Triggers::Ignore);
    Items stillPassing;
    for (auto& part : std::span(near, count)) {
        Ref<Grabbable> item = part ? grabbableOf(*part) : nullptr;
        if (!item || item == held || item->BeingHeldByProp || stillPassing.contains(item)) continue;
        bool isNew = !passingSmallItems.contains(item);
        if (isNew ? !isHandReaching || !isSmallAndStill(*item) || liesOnHand(part)
                  : !isHandReaching && !isInFingers(*part))
            continue;
        if (!isNew) {
            stillPassing.insert(passingSmallItems.extract(item));
            continue;
        }
        // The palm still collides with thick free items, to roll a ball; thin ones would shoot out from below it.
        Vector3 half = part->bounds().extents;
        bool isThick = !item->BeingHeld && std::min({half.x, half.y, half.z}) >= 0.025f;
        auto fingers = handColliders;
        if (isThick) std::erase_if(fingers, [](auto& own) { return dynamic_cast<BoxCollider*>(own.get()); });
        stillPassing[item] = {fingers, collidersOf(*item)};
    }
    passingSmallItems = std::move(stillPassing);
}

// A collider's material while a hand holds its item. When two hands hold the item, only the first hand changes the
// material.
struct HeldMaterial : PhysicsMaterial {
    HeldMaterial(const void* owner, const Keep<PhysicsMaterial>& original)
        : PhysicsMaterial(original ? *original : PhysicsMaterial()), owner(owner), original(original) {}
    const void* owner;
    Keep<PhysicsMaterial> original;
};

static Keep<PhysicsMaterial> originalMaterial(const Collider& part) {
    auto* held = dynamic_cast<HeldMaterial*>(part.material().get());
    return held ? held->original : part.material();
}

// Changes the materials of an item and its collider copies while a hand holds it. Nothing bounces; otherwise a rubber
// ball would drum on a wall that it is pressed against. With `slide(true)` there is no friction, so that an item that
// is caught on an obstacle comes free, such as a pen below a desk.
class HeldSurfaces {
public:
    HeldSurfaces(SceneObject& item, SceneObject* copies) {
        add(item);
        if (copies) add(*copies);
        slide(false);
    }
    HeldSurfaces(const HeldSurfaces&) = delete;
    ~HeldSurfaces() {
        for (auto& part : parts) apply(part, part.original);
    }
    void slide(bool isSliding) {
        for (auto& part : parts) apply(part, isSliding ? part.smooth : part.held);
    }

private:
    struct Part {
        Ref<Collider> collider;
        Keep<PhysicsMaterial> original, held, smooth;
    };
    void add(SceneObject& item) {
        for (Collider* part : item.allInChildren<Collider>()) {
            Keep<PhysicsMaterial> original = originalMaterial(*part), held = original;
            if (original && original->bounciness > 0) (held = make<HeldMaterial>(this, original))->bounciness = 0;
            auto smooth = make<HeldMaterial>(this, original);
            smooth->friction = smooth->staticFriction = smooth->bounciness = 0;
            smooth->frictionCombine = PhysicsMaterial::Combine::Minimum;
            parts.push_back({*part, original, held, smooth});
        }
    }
    void apply(const Part& part, const Keep<PhysicsMaterial>& material) {
        if (!part.collider || part.collider->material() == material) return;
        auto* current = dynamic_cast<HeldMaterial*>(part.collider->material().get());
        if (!current || current->owner == this) part.collider->setMaterial(material);
    }
    std::vector<Part> parts;
};

// A held item doesn't collide with the player. Otherwise a player who bends over it or presses it to their chest would
// push it out of the hand and be unable to walk on. This lasts until the released item is clear of the player, so that
// it can be thrown from behind the shoulder.
Routine HandPhysics::whileInHand(Ref<Grabbable> item) {
    IgnoredCollisions passing = passThrough(item->object(), world().findByTag("Player"));
    {
        constexpr float blockedDistance = 0.05f; // metres between the item and its target
        constexpr float slideDelay = 0.3f;       // seconds; a short blow must not make the item slide
        float blockedTime = 0;
        HeldSurfaces surfaces(item->object(), grabbableColRoot);
        while (item && item->BeingHeld) {
            float gap = distance(item->GetGrabbersAveragedPosition(), item->object().position());
            if (isReady())
                gap += distance(AttachTo->position(), object().position()); // an item on a joint holds the hand back
            bool isBlocked = gap > blockedDistance && (item->RecentlyCollided() || !collisions.empty());
            blockedTime = isBlocked ? blockedTime + world().clock.frameTime : 0;
            surfaces.slide(blockedTime > slideDelay);
            bool canReturn = ThisGrabber && ThisGrabber->HeldGrabbable == item && !item->attachToGrabbable;
            if (canReturn && blockedTime > stuckTime && gap > stuckDistance && returnToController(*this))
                blockedTime = 0;
            co_await nextFrame();
        }
    }
    // Also wait while the item is held again; otherwise a hand that is attached to it would collide with the player.
    while (item && (item->BeingHeld || !passing.areApart())) co_await nextFrame();
}

// --- copies of the held item's colliders

void HandPhysics::OnAfterGrabEvent(Grabbable* item) {
    removeColliderCopies(); // of an item that a listener has replaced during its release
    if (item && !item->IsSnapZoneProxy && !item->ParentHandModel && item->autoCombineColliders)
        CombineGrabbableColliders(item);
    if (item && item->CanBeMoved()) start(whileInHand(item));
}

void HandPhysics::OnReleaseEvent(Grabbable*) {
    if (!HoldingObject()) removeColliderCopies(); // another listener may have made the hand grab the next item
}

void HandPhysics::removeColliderCopies() {
    if (auto root = std::exchange(grabbableColRoot, nullptr)) {
        root->setActive(false);
        root->destroy();
    }
    for (auto& original : std::exchange(disabledColliders, {}))
        if (original) original->setEnabled(true);
}

void HandPhysics::CombineGrabbableColliders(Grabbable* item) {
    if (!item) return logWarning("未指定源对象。");
    removeColliderCopies(); // copies may remain from an earlier call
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
        disabledColliders.push_back(original);
    }
    if (capsule)
        for (Collider* copy : root->allInChildren<Collider>()) copy->ignore(*capsule);
}

// Only copies boxes, spheres, capsules and meshes.
void HandPhysics::copyCollider(Collider& original, Grabbable& item, SceneObject& root) {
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
    if (!made) return copy.destroyNow();
    made->setMaterial(originalMaterial(original)); // the other hand may still hold the item
}

}

// Described so that scripts can read it and copy held items.
DESCRIBE(Hestan::HeldMaterial, PhysicsMaterial) {}
