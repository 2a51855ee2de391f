#pragma once

#include "engine/graphics/line.h"
#include "engine/graphics/particles.h"
#include "engine/physics/collider.h"
#include "engine/physics/ignored_collisions.h"
#include "engine/scene/template.h"
#include "game/grab/grabbable_events.h"
#include "game/props/tool_noise.h"

class WaterDropPool;
class WaterLine;
class WaterLinePool;

// A drop of water with its own rigid body. When its lifetime ends, it returns to its pool to be shot again.
class WaterDrop : public engine::Component {
public:
    engine::Ref<engine::Body> rigidbody;
    engine::Ref<engine::SphereCollider> sphereCollider;
    float width = 0.1f; // metres
    float lifeTime = 0; // seconds left
    engine::Ref<WaterDropPool> pool;
    engine::Ref<WaterLine> waterLine;
    engine::IgnoredCollisions passing; // the drop passes through the gun

    void OnUpdate(float dt);
    void SetLinearVelocity(const engine::Vector3& velocity);
    void onCreate() override;
    void onFrame() override;
};

class WaterDropPool : public engine::Object {
public:
    WaterDropPool(engine::Keep<engine::Template> drop, int initialCount, engine::Ref<engine::SceneObject> parent);
    WaterDrop* Get(const engine::Vector3& position, const engine::Quaternion& rotation, float width);
    void Release(WaterDrop* waterDrop, float delay);
    void clear(); // destroys the unused drops

private:
    WaterDrop& make();
    std::vector<engine::Ref<WaterDrop>> unused;
    engine::Keep<engine::Template> drop;
    engine::Ref<engine::SceneObject> parent;
};

// The visible jet: a line through points that fly out of the nozzle and fall slowly.
class WaterLine : public engine::Component {
public:
    struct Point {
        engine::Vector3 pos{0}, speed{0};
    };
    std::vector<engine::Ref<WaterDrop>> waterDrops;
    engine::Ref<WaterLinePool> pool;
    engine::Ref<engine::LineRenderer> lineRenderer;
    bool needUpdate = true; // unused; kept for existing content
    bool bFiring = true, bHasLastPoint = false;
    engine::Ref<engine::SceneObject> startPoint, firePoint;
    engine::Ref<engine::ParticleEffect> waterSplashParticle;

    void AddDrop(WaterDrop*) {}
    void RemoveDrop(WaterDrop* waterDrop);
    void SetLastPoint(const engine::Vector3& position);
    void removeLastPoint();
    void onStart() override;
    void onFrame() override;

private:
    void rebuild();
    static constexpr size_t maxPoints = 29; // in the air; the line has another point at the nozzle
    std::array<Point, maxPoints> particles;
    size_t particleCount = 0, particleIndex = 0;
    float sinceFired = 0; // seconds
    float sincePoint = 0; // seconds since the newest point left the nozzle
    engine::Vector3 lastPoint{0};
};

class WaterLinePool : public engine::Object {
public:
    engine::Ref<engine::SceneObject> startPoint; // the nozzle, where new lines start
    WaterLinePool(engine::Keep<engine::Material> lineMaterial, engine::Ref<engine::SceneObject> parent);
    WaterLine* Get();
    void Release(WaterLine* waterLine);

private:
    std::vector<engine::Ref<WaterLine>> unused;
    engine::Keep<engine::Material> lineMaterial;
    engine::Ref<engine::SceneObject> parent;
};

// An older water gun, which shoots single drops with physics.
class WaterGun : public Hestan::GrabbableEvents {
public:
    engine::Keep<engine::Template> waterDropTemplate;
    engine::Ref<engine::SceneObject> firePoint;
    float fireForce = 10;                     // initial speed of a drop, metres per second
    float fireRate = 0.05f;                   // seconds between two drops
    float maxDropLifeTime = 1;                // seconds
    float minWidth = 0.02f, maxWidth = 0.05f; // metres
    engine::Ref<engine::ParticleEffect> waterSplashParticle;
    engine::Keep<WaterDropPool> waterDropPool;
    engine::Keep<WaterLinePool> waterLinePool;
    engine::Ref<engine::SceneObject> TriggerTransform;
    engine::Ref<WaterLine> currentWaterLine;

    void OnTrigger(float triggerValue) override;
    void OnRelease() override;
    void onStart() override;
    void onFrame() override;
    void onDisable() override;
    void onDestroy() override;

private:
    void fire();
    float fireTimer = 0;
    ToolNoise noise{"event:/gameplay/water_spray"};
    engine::Keep<engine::Material> lineMaterial;
    bool bFire = false;
};

class WaterGunWater : public engine::Component {};
