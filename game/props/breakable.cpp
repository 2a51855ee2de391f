#include "game/props/breakable.h"

#include "engine/graphics/fracture.h"
#include "engine/physics/async_shapes.h"
#include "engine/physics/contact.h"
#include "game/grab/prop_item.h"
#include "game/props/on_body.h"
#include "game/scripts/game_utility.h"
#include "game/scripts/observer.h"

#include <deque>

using namespace engine;
using Hestan::Grabbable;

Routine Breakable::cutAhead() {
    cutting = cutAll();
    while (true) {
        pace.left = 1;
        if (cutting.resume(pace)) co_return;
        co_await nextFrame();
    }
}

void Breakable::cut() {
    if (!cutting) cutting = cutAll();
    pace.left = -1; // -1: no pauses between the pieces
    cutting.resume(pace);
}

SteppedTask Breakable::cutAll() {
    std::vector<std::pair<Ref<Renderer>, Keep<Mesh>>> solid;
    for (auto* renderer : object().allInChildren<MeshRenderer>())
        if (Mesh* mesh = renderer->sharedMesh(); mesh && renderer->isActive()) solid.emplace_back(renderer, mesh);
    for (auto& [renderer, mesh] : solid) co_await prepare(renderer, mesh, std::max(pieces / int(solid.size()), 1));
}

// Returns a simplified collision shape: the outermost points along the axes and towards the corners. Pieces overlap at
// first, and comparing all their vertices would take too long.
static Keep<Surface> simplifiedHull(const Mesh& mesh) {
    std::vector<Vector3> outermost;
    for (int x : {-1, 0, 1})
        for (int y : {-1, 0, 1})
            for (int z : {-1, 0, 1}) {
                int axes = std::abs(x) + std::abs(y) + std::abs(z);
                if (axes != 1 && axes != 3) continue;
                Vector3 direction(x, y, z);
                auto farthest =
                    std::ranges::max_element(mesh.vertices, {}, [&](const Vector3& v) { return dot(v, direction); });
                if (std::ranges::find(outermost, *farthest) == outermost.end()) outermost.push_back(*farthest);
            }
    outermost.resize(std::max(outermost.size(), size_t(3)), outermost[0]); // a hull needs three points
    return make<PointSurface>(std::move(outermost), std::vector<uint32_t>{0, 1, 2});
}

// The pieces of a mesh, shared by all objects with that mesh: cutting takes long, and a replacement is often created at
// the moment when an object breaks.
struct Cut {
    Keep<Mesh> whole;
    uint32_t version; // version of the mesh's vertices when it was cut
    int count;
    struct Piece {
        Keep<Mesh> shownMesh;
        Keep<Surface> surface;
        std::shared_ptr<const SharedHull> hull; // reused by the next object with this mesh
    };
    std::vector<Piece> pieces;
};

static PerWorld<std::deque<Cut>> cuts; // a deque: references to its cuts stay valid while others are added
static PerWorld<uint64_t> latestCut;   // frame of the latest cut
static Cut& cutOf(Mesh& mesh, int count) {
    auto isIt = [&](const Cut& cut) {
        return cut.whole == &mesh && cut.version == mesh.vertices.version && cut.count == count;
    };
    if (auto known = std::ranges::find_if(*cuts, isIt); known != cuts->end()) return *known;
    Cut cut{&mesh, mesh.vertices.version, count, {}};
    Random random;
    for (const Keep<Mesh>& piece : fracture(mesh, count, random))
        cut.pieces.push_back({piece, simplifiedHull(*piece), nullptr});
    return cuts->emplace_back(std::move(cut));
}

SteppedTask Breakable::prepare(const Ref<Renderer>& renderer, const Keep<Mesh>& mesh, int count) {
    // At most one mesh is cut per frame, because a cut takes as long as preparing many pieces.
    while (pace.left >= 0 && *latestCut == world().clock.frame) co_await pace.step();
    *latestCut = world().clock.frame;
    Cut& known = cutOf(*mesh, count);
    std::vector<Ref<MeshCollider>> colliders; // weak references: pieces can be destroyed before the next frame
    for (auto& [shownMesh, surface, hull] : known.pieces) {
        co_await pace.step();
        if (!renderer) co_return;
        auto* body = object().get<Body>();
        SceneObject& shard = world().create("Shard", &renderer->object());
        shard.setActive(false);
        shard.isHidden = true;
        shard.setLayer(renderer->object().layer());
        auto& shown = shard.add<MeshRenderer>();
        shown.setSharedMesh(shownMesh);
        shown.setSharedMaterials(renderer->sharedMaterials());
        auto& collider = shard.add<MeshCollider>();
        collider.setConvex(true);
        collider.setMesh(surface);
        hull = buildHullAhead(collider);
        // The pieces overlap at first, and separating them all at once would be slow. So falling pieces pass
        // through each other, which isn't noticeable.
        for (auto& other : colliders)
            if (other) collider.ignore(*other);
        colliders.emplace_back(collider);
        shard.add<Body>().setMass(body ? std::max(body->mass() / float(std::max(pieces, 1)), 0.005f) : 0.05f);
        shards.emplace_back(shard);
    }
}

bool Breakable::ApplyDamage(float damage, const Vector3& point, float) {
    if (!damageEnabled || isBroken) return false;
    currentDamage += damage;
    if (currentDamage < maxDamage) return false;
    Demolish(point);
    return true;
}

void Breakable::Demolish(const Vector3& point) {
    if (std::exchange(isBroken, true)) return;
    cut();
    auto* body = object().get<Body>();
    for (auto& shard : shards) {
        if (!shard) continue;
        shard->setParent(nullptr);
        shard->setActive(true);
        shard->destroyAfter(pieceLifeTime);
        auto* own = shard->get<Body>();
        if (!own) continue;
        Vector3 center = own->worldCenterOfMass();
        own->setVelocity((body ? body->velocityAt(center) : Vector3(0)) + normalized(center - point) * spread);
        if (body) own->setAngularVelocity(body->angularVelocity());
    }
    OnDemolished.raise();
    if (!isAlive()) return;
    detachAll();
    if (isAlive()) object().setActive(false);
}

// Makes hands and attached items let go of the broken object.
void Breakable::detachAll() {
    Ref<Grabbable> item = object().get<Grabbable>();
    if (!item) return;
    leaveHands(item);
    if (!item) return;
    if (item->BAttachToGrabbable()) item->DetachFromGrabbable(true);
    if (!item) return;
    for (auto& hanging : std::vector<Ref<Grabbable>>(item->attachedGrabbables))
        if (hanging) hanging->DetachFromGrabbable(true);
}

// --- damage by touch

void DamageHelper::onTriggerEnter(Collider& other) {
    SceneObject& struck = other.object().get<PropItem>() || !other.body() ? other.object() : other.body()->object();
    shatter(struck, other.closestPoint(object().position()), true);
}

void DamageHelper::onContactBegin(const Contact& contact) {
    if (contact.object)
        shatter(*contact.object, contact.points.empty() ? contact.object->position() : contact.points.back().position,
                false);
}

void DamageHelper::tryShatterOther(SceneObject* other, bool callPropDetach) {
    if (!other) return;
    auto* collider = other->inChildren<Collider>();
    shatter(*other, collider ? collider->closestPoint(object().position()) : other->position(), callPropDetach);
}

void DamageHelper::shatter(SceneObject& other, const Vector3& point, bool callPropDetach) {
    Ref<PropItem> prop = other.get<PropItem>();
    auto* breakable = other.get<Breakable>();
    if (!prop || !prop->CouldBeShattered || !breakable || breakable->IsBroken()) return;
    bool isInBody =
        callPropDetach && other.parent() && GameUtility::FindGameObjectInParents(other.parent(), "zhongjizhu_virtual");
    if (breakable->ApplyDamage(damageValue, point, damageRadius) && isInBody && prop)
        Observer::Instance().Dispatch(62002, {prop});
}

DESCRIBE(Breakable, Component) {
    FIELDS(pieces, pieceLifeTime, spread, damageEnabled, maxDamage, currentDamage);
    EVENTS(OnDemolished);
    METHODS(ApplyDamage, Demolish);
}
DESCRIBE(DamageHelper, Component) {
    FIELDS(damageValue, damageRadius);
    METHODS(tryShatterOther);
    method<&Self::onTriggerEnter>("OnTriggerEnter");
    method<&Self::onContactBegin>("OnContactBegin");
}
