#include "game/props/breakable.h"

#include "engine/graphics/fracture.h"
#include "engine/physics/contact.h"
#include "game/grab/prop_item.h"
#include "game/scripts/game_utility.h"
#include "game/scripts/observer.h"

using namespace engine;

void Breakable::onStart() {
    std::vector<std::pair<Renderer*, Mesh*>> solid;
    for (auto* renderer : object().allInChildren<MeshRenderer>())
        if (Mesh* mesh = renderer->sharedMesh(); mesh && renderer->isActive()) solid.emplace_back(renderer, mesh);
    for (auto& [renderer, mesh] : solid) prepare(*renderer, *mesh, std::max(pieces / int(solid.size()), 1));
}
void Breakable::prepare(Renderer& renderer, Mesh& mesh, int count) {
    auto* body = object().get<Body>();
    for (const Keep<Mesh>& part : fracture(mesh, count, chance())) {
        SceneObject& shard = world().create("Shard", &renderer.object());
        shard.setActive(false);
        shard.setLocalPose(Vector3(0), noRotation);
        auto& shown = shard.add<MeshRenderer>();
        shown.setSharedMesh(part);
        shown.setSharedMaterials(renderer.sharedMaterials());
        shard.add<MeshCollider>().setMesh(part);
        shard.get<MeshCollider>()->setConvex(true);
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
    auto* body = object().get<Body>();
    for (auto& shard : shards) {
        if (!shard) continue;
        shard->setParent(nullptr);
        shard->setActive(true);
        auto& own = *shard->get<Body>();
        Vector3 middle = own.worldCenterOfMass();
        own.setVelocity((body ? body->velocityAt(middle) : Vector3(0)) + normalized(middle - point) * spread);
        if (body) own.setAngularVelocity(body->angularVelocity());
        shard->destroyAfter(pieceLifeTime);
    }
    OnDemolished.raise();
    object().setActive(false);
}

// --- blows

void DamageHelper::onTriggerEnter(Collider& other) {
    SceneObject& struck = other.object().get<PropItem>() || !other.body() ? other.object() : other.body()->object();
    shatter(struck, other.closestPoint(object().position()), true);
}
void DamageHelper::onContactBegin(const Contact& contact) {
    if (contact.object) shatter(*contact.object, contact.points.empty() ? contact.object->position() : contact.points.back().position, false);
}
void DamageHelper::tryShatterOther(SceneObject* other, bool callPropDetach) {
    if (!other) return;
    auto* collider = other->inChildren<Collider>();
    shatter(*other, collider ? collider->closestPoint(object().position()) : other->position(), callPropDetach);
}
void DamageHelper::shatter(SceneObject& other, const Vector3& point, bool callPropDetach) {
    Ref<PropItem> prop = other.get<PropItem>();
    auto* breakable = other.get<Breakable>();
    if (!prop || !prop->CouldBeShattered || !breakable) return;
    if (!breakable->ApplyDamage(damageValue, point, damageRadius)) {
        if (!breakable->damageEnabled || breakable->currentDamage < breakable->maxDamage) return;
        breakable->Demolish(point);
    }
    bool isInBody = callPropDetach && prop && other.parent() && GameUtility::FindGameObjectInParents(other.parent(), "zhongjizhu_virtual");
    if (isInBody) Observer::Instance().Dispatch(62002, {prop});
}

DESCRIBE(Breakable, Component) {
    field<&Self::pieces>("pieces");
    field<&Self::pieceLifeTime>("pieceLifeTime");
    field<&Self::spread>("spread");
    field<&Self::damageEnabled>("damageEnabled");
    field<&Self::maxDamage>("maxDamage");
    field<&Self::currentDamage>("currentDamage");
    event<&Self::OnDemolished>("OnDemolished");
    method<&Self::ApplyDamage>("ApplyDamage");
    method<&Self::Demolish>("Demolish");
}
DESCRIBE(DamageHelper, Component) {
    field<&Self::damageValue>("damageValue");
    field<&Self::damageRadius>("damageRadius");
    method<&Self::tryShatterOther>("tryShatterOther");
}
