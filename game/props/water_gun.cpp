/*
 * Shoots water in two forms that run side by side: drops with physics, and a line drawn through
 * simulated points. The trigger only sets a flag. In its frame update the gun passes that flag to
 * the line, fires drops on a timer and fetches a line if it has no active one. The line moves its
 * own points without reading the drops. Both pools keep inactive objects for reuse, and a fired
 * drop returns by counting down its own lifetime.
 */
#include "game/props/water_gun.h"

#include "engine/scene/lists.h"
#include "game/grab/pass_through.h"

#include <algorithm>

using namespace engine;

// --- drops

void WaterDrop::onCreate() {
    if (!rigidbody) rigidbody = object().get<Body>();
    if (!sphereCollider) sphereCollider = object().get<SphereCollider>();
}

void WaterDrop::onFrame() { OnUpdate(world().clock.frameTime); }
void WaterDrop::OnUpdate(float dt) {
    lifeTime -= dt;
    if (lifeTime > 0) return;
    if (pool) pool->Release(this, 0);
    else object().destroy(); // the gun was destroyed
    // fire() sets no line on a drop, so this step matters only for drops that were given one
    // elsewhere.
    if (!waterLine) return;
    waterLine->RemoveDrop(this);
    waterLine->removeLastPoint();
}

void WaterDrop::SetLinearVelocity(const Vector3& velocity) {
    if (rigidbody) rigidbody->setVelocity(velocity);
}

WaterDropPool::WaterDropPool(Keep<Template> drop, int initialCount, Ref<SceneObject> parent)
    : drop(drop), parent(parent) {
    for (int i = 0; i < initialCount; ++i) {
        WaterDrop& made = make();
        made.object().setActive(false);
        unused.emplace_back(made);
    }
}

WaterDrop& WaterDropPool::make() {
    if (!drop) throw Error("a water gun has no drop template");
    WaterDrop& made = drop->instantiate(World::current(), parent).getOrAdd<WaterDrop>();
    made.pool = this;
    return made;
}

// The lifetime isn't set here. A reused drop still has the expired one and would go back on its
// next update, so the caller must follow with Release and a positive delay, as fire() does.
WaterDrop* WaterDropPool::Get(const Vector3& position, const Quaternion& rotation, float width) {
    std::erase_if(unused, [](auto& known) { return !known; });
    WaterDrop* next = unused.empty() ? &make() : unused.back().get();
    if (!unused.empty()) unused.pop_back();
    next->object().setPose(position, rotation);
    next->object().setActive(true);
    next->width = width;
    if (next->sphereCollider) next->sphereCollider->setRadius(width / 2);
    return next;
}

// A positive delay only starts the countdown: the drop stays active, and OnUpdate calls this again
// with 0 when the time is up. That second call puts it in the list.
void WaterDropPool::Release(WaterDrop* waterDrop, float delay) {
    if (!waterDrop) return;
    if (delay > 0) {
        waterDrop->lifeTime = delay;
        return;
    }
    waterDrop->object().setActive(false);
    // A drop that is released twice must be listed once, or Get would hand the same drop to two
    // shots.
    addOnce(unused, waterDrop);
}

// Drops in flight aren't in the list. They destroy themselves later, when they find that their
// pool is gone.
void WaterDropPool::clear() {
    for (auto& drop : std::exchange(unused, {}))
        if (drop) drop->object().destroy();
}

// --- the line

WaterLinePool::WaterLinePool(Keep<Material> lineMaterial, Ref<SceneObject> parent)
    : lineMaterial(lineMaterial), parent(parent) {}
WaterLine* WaterLinePool::Get() {
    std::erase_if(unused, [](auto& known) { return !known; });
    if (!unused.empty()) {
        WaterLine* line = unused.back();
        unused.pop_back();
        line->object().setActive(true);
        return line;
    }
    SceneObject& made = World::current().create("WaterGunLine", parent);
    auto& renderer = made.add<LineRenderer>();
    renderer.setPositionCount(0);
    renderer.setSharedMaterial(lineMaterial);
    renderer.startColor = {0, 1, 1, 1}, renderer.endColor = {0, 0, 1, 1};
    auto& line = made.add<WaterLine>();
    line.pool = this, line.lineRenderer = renderer, line.startPoint = startPoint;
    return &line;
}

void WaterLinePool::Release(WaterLine* waterLine) {
    if (!waterLine) return;
    waterLine->object().setActive(false);
    if (waterLine->lineRenderer) waterLine->lineRenderer->setPositionCount(0);
    addOnce(unused, waterLine);
}

static constexpr float fallTime = 5; // seconds until the last water has fallen out of sight

void WaterLine::onStart() {
    // Time 0 is the oldest point and time 1 the nozzle, so the jet is 0.01 wide at its far end and
    // 0.02 at the gun.
    if (lineRenderer) lineRenderer->widthCurve.keys = {{.time = 0, .value = 0.01f}, {.time = 1, .value = 0.02f}};
    particles.fill({});
}

void WaterLine::onFrame() {
    float dt = world().clock.frameTime;
    if (!lineRenderer || dt <= 0) return; // otherwise the jet would shrink to its newest points during a pause
    bool isFiring = bFiring && startPoint;
    // This must run before sinceFired is updated: while firing, a value above 0 means that the
    // previous frame wasn't firing, so a new jet begins.
    if (isFiring ? sinceFired > 0 : sinceFired > fallTime)
        particleCount = 0; // a new jet starts without the points of the previous one
    sinceFired = isFiring ? 0 : sinceFired + dt;
    // Points leave the nozzle at a fixed rate; otherwise the jet would be shorter at higher frame rates.
    constexpr float pointInterval = 1 / 72.0f; // seconds
    // While idle it is held at one full interval, so a new jet gets its first point at once.
    // Example: a first frame of 0.02 s gives 0.0339 s, which makes points 0.04 m and 0.012 m from
    // the nozzle and carries 0.0061 s over.
    sincePoint = isFiring ? sincePoint + dt : pointInterval;
    while (isFiring && sincePoint >= pointInterval) {
        sincePoint -= pointInterval;
        Vector3 speed = startPoint->forward() * 2.0f;
        particles[particleIndex] = {startPoint->position() + speed * sincePoint, speed};
        particleIndex = (particleIndex + 1) % maxPoints;
        particleCount = std::min(particleCount + 1, maxPoints);
    }
    lineRenderer->setPositionCount(int(particleCount) + isFiring); // the last one is at the nozzle
    if (isFiring) lineRenderer->setPosition(int(particleCount), startPoint->position());
    for (size_t i = 0; i < particleCount; ++i) {
        // particleIndex is the next slot to write. With index 3 and 5 points, the order is 27, 28,
        // 0, 1, 2. Adding maxPoints first keeps the unsigned subtraction from wrapping below zero.
        Point& point = particles[(particleIndex + maxPoints - particleCount + i) % maxPoints]; // oldest first
        lineRenderer->setPosition(int(i), point.pos);
        point.speed += Vector3(0, -0.981f, 0) * dt;
        point.pos += point.speed * dt;
    }
}

// Does nothing for the line of a gun, which consists of `particles`. Only scripts can fill `waterDrops`.
void WaterLine::RemoveDrop(WaterDrop* waterDrop) {
    if (std::erase(waterDrops, waterDrop)) rebuild();
}

// Draws from the far end to the nozzle: last point, drops, nozzle. Without drops the line goes
// back to its pool inactive, and a gun that is firing then fetches another.
void WaterLine::rebuild() {
    if (!lineRenderer) return;
    std::erase_if(waterDrops, [](auto& drop) { return !drop; });
    if (waterDrops.empty()) {
        if (pool) pool->Release(this);
        if (waterSplashParticle) waterSplashParticle->stop();
        return;
    }
    std::vector<std::pair<Vector3, float>> points; // position, and width of the line
    if (bHasLastPoint) points.emplace_back(lastPoint, 0.01f);
    for (auto& drop : waterDrops) points.emplace_back(drop->object().position(), drop->width);
    if (bFiring && startPoint) points.emplace_back(startPoint->position(), 0.01f);
    lineRenderer->setPositionCount(int(points.size()));
    lineRenderer->widthCurve.keys.clear();
    for (size_t i = 0; i < points.size(); ++i) {
        lineRenderer->setPosition(int(i), points[i].first);
        // Keys are spread evenly by index: four points get times 0, 1/3, 2/3 and 1. The lower
        // limit of 1 avoids dividing zero by zero for a single point.
        lineRenderer->widthCurve.keys.push_back(
            {.time = float(i) / float(std::max<size_t>(points.size() - 1, 1)), .value = points[i].second});
    }
    for (size_t i = 0; i < points.size(); ++i) lineRenderer->widthCurve.smoothTangents(int(i));
}

void WaterLine::SetLastPoint(const Vector3& position) {
    lastPoint = position, bHasLastPoint = true;
    if (!waterSplashParticle) return;
    waterSplashParticle->object().setPosition(position);
    waterSplashParticle->play();
}

// Only clears the flag and stops the splash; the drawn points change at the next rebuild.
void WaterLine::removeLastPoint() {
    bHasLastPoint = false;
    if (waterSplashParticle) waterSplashParticle->stop();
}

// --- the gun

static SceneObject& rootNamed(World& world, const char* name) {
    SceneObject* found = world.find(name);
    return found ? *found : world.create(name);
}

void WaterGun::onStart() {
    lineMaterial = Material::of("Sprites/Default");
    // Drops and lines hang under shared roots instead of the gun, so water in the air doesn't move
    // along with it.
    if (!waterDropPool && waterDropTemplate)
        waterDropPool = new WaterDropPool(waterDropTemplate, 10, rootNamed(world(), "WaterDropTransformRoot"));
    if (!waterLinePool) {
        waterLinePool = new WaterLinePool(lineMaterial, rootNamed(world(), "WaterLineRoot"));
        waterLinePool->startPoint = firePoint;
    }
}

void WaterGun::OnTrigger(float triggerValue) {
    if (!isFromPrimaryHand()) return; // the other hand only steadies the gun
    GrabbableEvents::OnTrigger(triggerValue);
    if (TriggerTransform) TriggerTransform->setLocalEulerAngles({15 * triggerValue, 0, 0});
    // At 0.1 the trigger turns 1.5 degrees without water; at 0.5 it turns 7.5 degrees and the gun
    // fires.
    bool fires = triggerValue > 0.2f;
    if (fires && !bFire && currentWaterLine) currentWaterLine->removeLastPoint();
    bFire = fires;
}

void WaterGun::OnRelease() {
    GrabbableEvents::OnRelease();
    OnTrigger(0);
}

void WaterGun::onDisable() {
    OnTrigger(0);
    noise.end();
    // The line is a separate object that keeps updating, so it must be told to stop. Its last
    // points then fall.
    if (currentWaterLine) currentWaterLine->bFiring = false;
}

void WaterGun::onDestroy() {
    if (waterDropPool) waterDropPool->clear();
    if (currentWaterLine) currentWaterLine->object().destroy();
}

void WaterGun::onFrame() {
    // Comes before the early return, so that the line also learns when firing stops.
    if (currentWaterLine) currentWaterLine->bFiring = bFire;
    if (!bFire) return noise.end();
    noise.play(object());
    fireTimer += world().clock.frameTime;
    if (fireTimer >= fireRate) {
        // Starts again from zero, so there is at most one timed drop per frame. At 72 frames per
        // second, 0.05 s becomes four frames, about 0.056 s.
        fireTimer = 0;
        fire();
    }
    if ((currentWaterLine && currentWaterLine->object().isActive()) || !waterLinePool) return;
    currentWaterLine = waterLinePool->Get();
    currentWaterLine->waterSplashParticle = waterSplashParticle, currentWaterLine->firePoint = firePoint;
    fire();
}

void WaterGun::fire() {
    if (!waterDropPool || !firePoint) return;
    WaterDrop* drop =
        waterDropPool->Get(firePoint->position(), firePoint->rotation(), chance().range(minWidth, maxWidth));
    drop->passing = passThrough(drop->object(), object());
    drop->SetLinearVelocity(firePoint->forward() * fireForce);
    // With a lifetime of 1 s and a drop every 0.05 s, up to about 20 drops are in flight, so the
    // pool grows beyond its first 10.
    waterDropPool->Release(drop, maxDropLifeTime);
}

DESCRIBE(WaterDrop, Component) {
    FIELDS(rigidbody, sphereCollider, width, lifeTime, pool, waterLine);
    METHODS(OnUpdate, SetLinearVelocity);
}
DESCRIBE(WaterDropPool, Object) { METHODS(Get, Release); }
DESCRIBE(WaterLine, Component) {
    FIELDS(waterDrops, pool, lineRenderer, needUpdate, bFiring, bHasLastPoint, startPoint, firePoint,
           waterSplashParticle);
    METHODS(AddDrop, RemoveDrop, SetLastPoint, removeLastPoint);
}
// Lines copy startPoint when they are created, so a later change reaches new lines but not reused
// ones.
DESCRIBE(WaterLinePool, Object) {
    FIELDS(startPoint);
    METHODS(Get, Release);
}
DESCRIBE(WaterGun, Hestan::GrabbableEvents) {
    FIELDS(waterDropTemplate, firePoint, fireForce, fireRate, maxDropLifeTime, minWidth, maxWidth, waterSplashParticle,
           waterDropPool, waterLinePool, TriggerTransform, currentWaterLine);
}
DESCRIBE(WaterGunWater, Component) {}
