/*
 * Test components that poll the mouse and keys once per frame and turn them into physics actions.
 * The shooters create an object per click and give it a push or a velocity. Dragging is split in
 * two: onFrame picks a body and updates targetPosition, and onStep pulls the body there with a
 * damped spring. RopeController only sets the speed that its Rope should reach, and the Rope does
 * the resizing. The descriptions at the end list the fields and methods that are available by
 * name.
 */
#include "game/debug/test_components.h"

#include "engine/input/input.h"
#include "engine/reflect/json.h"
#include "engine/scene/template.h"

using namespace engine;

static const Input& input() { return World::current().part<Input>(); }

void FPSControllerShoot::onFrame() {
    Camera* camera = Camera::main();
    if (!camera || !input().mouse.wentDown(MouseButton::Left)) return;
    SceneObject& box = world().create("Cube");
    box.setPosition(camera->object().position());
    box.add<MeshRenderer>().setSharedMesh(Mesh::box());
    box.add<BoxCollider>();
    auto& body = box.add<Body>();
    // The third coordinate is the depth, so the target lies 10 units in front of the camera under
    // the pointer.
    Vector3 target = camera->screenToWorldPoint(Vector3(input().mousePosition, 10));
    box.lookAt(target);
    body.addRelativeForce(normalized(target - object().position()) * velocity);
}

void RaycastShooter::onFrame() {
    Camera* camera = Camera::main();
    if (!camera || !input().mouse.wentDown(MouseButton::Left)) return;
    Vector3 direction = camera->screenPointToRay(Vector3(input().mousePosition, 0)).direction;
    if (showDebugRay)
        debugRay(camera->object().position(), direction * maxRayDistance, debugRayColor, debugRayDuration);
    shoot(direction); // whether or not the ray hits anything
}

void RaycastShooter::shoot(const Vector3& direction) {
    if (!ballPrefab) return logWarning("没有设置球体预制体！");
    // Callers must have checked that there is a main camera, as onFrame does before it calls this.
    Pose start{Camera::main()->object().position(), noRotation};
    SceneObject& ball = ballPrefab->instantiate(world(), nullptr, &start);
    ball.setActive(true);
    ball.setLocalScale(Vector3(ballSize));
    Body* body = ball.get<Body>();
    if (!body) return logWarning("球体预制体没有刚体组件！");
    // An impulse changes the speed by force over mass at once: 10 on a ball of 2 kg adds 5 m/s.
    // Forces don't move kinematic bodies, so those fall through to the mover below, where
    // shootForce has no effect.
    if (!body->isKinematic()) return body->addForce(direction * shootForce, ForceMode::Impulse);
    if (auto* mover = ball.get<KinematicRigidController>()) mover->SetVelocity(5, direction);
}

// `dir` is expected to have length 1; otherwise the real speed differs from `speed`. The speed is
// stored as well because onFrame uses it as a switch: zero or a negative value stops the movement.
void KinematicRigidController::SetVelocity(float speed, const Vector3& dir) {
    _velocity = dir * speed;
    this->speed = speed;
}
void KinematicRigidController::onFrame() {
    if (speed > 0 && !isZero(_velocity))
        object().setPosition(object().position() + _velocity * world().clock.frameTime);
}

// --- dragging

void RagdollMouseDrag::onStart() {
    // The camera is looked up once; without one, onFrame returns before anything can be selected.
    mainCamera = Camera::main();
    auto& line = object().add<LineRenderer>();
    line.setSharedMaterial(Material::sprite().copy());
    line.startColor = {1, 0, 0, 1};
    line.endColor = {1, 235 / 255.0f, 4 / 255.0f, 1};
    line.startWidth = 0.05f;
    line.endWidth = 0.02f;
    // Hidden until select() finds a body.
    line.setEnabled(false);
    dragLine = line;
}

// Needs mainCamera, which onFrame checks before it calls this or select().
Ray RagdollMouseDrag::mouseRay() const { return mainCamera->screenPointToRay(Vector3(input().mousePosition, 0)); }

void RagdollMouseDrag::onFrame() {
    if (!mainCamera) return;
    // The press is handled before the release, so a click that begins and ends within one frame
    // leaves nothing selected.
    if (input().mouse.wentDown(MouseButton::Left)) select();
    if (input().mouse.wentUp(MouseButton::Left)) release();
    if (!isDragging || !selectedRigidbody) return;
    Vector3 position = selectedRigidbody->object().position();
    // The target is limited relative to the body's present position: with a limit of 3, a pointer
    // 5 m away gives a target 3 m away in the same direction. This also bounds the spring's
    // stretch in onStep.
    targetPosition = position + clampLength(mouseRay().at(selectionDistance) + offset - position, maxDragDistance);
    dragLine->positions = {position, targetPosition};
}

void RagdollMouseDrag::select() {
    Ray ray = mouseRay();
    // The mask has one bit, for dragLayer. `& 31` keeps the shift within the 32 bits, so 27 stays
    // 27 and 33 becomes 1.
    Hit hit = physics().ray(ray.origin, ray.direction, unlimited, 1u << (dragLayer & 31));
    Body* body = hit ? hit.object()->get<Body>() : nullptr;
    if (!body) return;
    selectedRigidbody = body;
    // The distance stays fixed during the drag, so the grabbed point follows the pointer without
    // moving nearer or farther along the ray.
    selectionDistance = hit.distance;
    // Keeps the body from jumping to the pointer. If it is hit 0.5 m above its centre, the offset
    // is 0.5 m downwards, and the first target is the body's own position.
    offset = body->object().position() - hit.point;
    isDragging = true;
    dragLine->positions = {body->object().position(), ray.at(selectionDistance)};
    dragLine->setEnabled(true);
}

void RagdollMouseDrag::release() {
    selectedRigidbody = nullptr;
    isDragging = false;
    dragLine->setEnabled(false);
}

void RagdollMouseDrag::onStep() {
    if (!isDragging || !selectedRigidbody) return;
    // A spring towards the target, less a part that grows with the velocity and keeps the body
    // from swinging on.
    Vector3 pull = (targetPosition - selectedRigidbody->object().position()) * springStrength -
                   selectedRigidbody->velocity() * damping;
    // The limit applies before the scaling. At rest and 1 m from the target, the defaults give 50,
    // below 1000; with a step of 0.02 s the force is 50 * 500 * 0.02 = 500.
    Vector3 force = clampLength(pull, maxForce) * forceMultiplier * world().clock.step;
    selectedRigidbody->addForce(force);
    dragForce = length(force);
}

// --- ropes, states, contacts

void RopeController::onCreate() {
    rope = object().get<Rope>();
    // A closed loop has no free end to let out, so the controller switches itself off.
    if (!rope || rope->isLoop) return setEnabled(false);
    rope->minLinks = minJointCount;
    if (!rope->canResize) {
        rope->canResize = true;
        // The rope may grow by one link beyond its generated size: 20 links give a maximum of 21.
        // The limits must be set before generate() builds the rope again.
        rope->maxLinks = int(rope->links.size()) + 1;
        rope->generate();
    }
    // Has to follow generate(), which may have replaced the links. A kinematic end is not moved by
    // gravity or by its joints.
    if (!rope->links.empty()) rope->links.back()->setKinematic(true);
}

void RopeController::onFrame() {
    if (!rope) return;
    // Copied every frame, so that changes to these settings take effect while the game runs.
    rope->acceleration = acceleration;
    rope->damping = dampening;
    auto& keys = input().keys;
    // Up wins if both keys are held. With neither, the speed is 0 and the rope's damping brings it
    // to rest.
    rope->resizeSpeed = keys.isHeld(Key::UpArrow) ? maxSpeed : keys.isHeld(Key::DownArrow) ? -maxSpeed : 0;
}

// The button handlers use this reference, so the object needs a state manager before a button is
// clicked.
void MainUI::onStart() { objectStateManager = object().get<Varnholt::ObjectStateManager::ObjectStateManager>(); }
void MainUI::OnButtonAClick() {
    logInfo("Button A clicked");
    objectStateManager->EnterState("State1");
}
void MainUI::OnButtonBClick() {
    logInfo("Button B clicked");
    objectStateManager->EnterState("State0");
}

void CollisionTest::onContactBegin(const Contact& contact) {
    logError("{0} collided with {1}", object().name(), contact.object ? contact.object->name() : "");
}

void Varnholt::ObjectStateManager::FieldListTest::onStart() {
    // Only the fields in this class's description below are found; a new member must be added
    // there to be logged.
    auto& fields = classOf<FieldListTest>().fields;
    logInfo("FieldListTest fields: {0}", fields.size());
    for (auto& field : fields) {
        Value value = field->read(this, this);
        // Text skips JSON, so it is logged without quotes and escapes. Other values that have no
        // JSON form fall back to value.text().
        Json json = value.kind() == Value::Kind::Text ? Json() : toJson(*field->type, field->at(this));
        std::string text = json.is_null() || json.is_discarded() ? value.text() : json.dump();
        logInfo("{0}: {1}, is public: {2}", field->name, text, true);
    }
}

DESCRIBE(FPSControllerShoot, Component) { field<&Self::velocity>("velocity"); }
DESCRIBE(RaycastShooter, Component) {
    FIELDS(ballPrefab, shootForce, ballSize, maxRayDistance, showDebugRay, debugRayColor, debugRayDuration);
}
DESCRIBE(KinematicRigidController, Component) {
    FIELDS(_velocity, speed);
    PROPERTIES(velocity);
    METHODS(SetVelocity);
}
DESCRIBE(RagdollMouseDrag, Component) {
    // Only the settings are listed. The state of a drag is left out, since onStart, select() and
    // onFrame set it.
    FIELDS(forceMultiplier, maxForce, damping, springStrength, maxDragDistance, dragLayer);
}
DESCRIBE(RopeController, Component) { FIELDS(minJointCount, maxSpeed, acceleration, dampening); }
DESCRIBE(MainUI, Component) {
    FIELDS(objectStateManager);
    METHODS(OnButtonAClick, OnButtonBClick);
}
DESCRIBE(CollisionTest, Component) {}
DESCRIBE(PressableButtonReference, Component) { field<&Self::button>("button"); }
DESCRIBE(StageGroup, Record) { FIELDS(name, objectReferences); }
DESCRIBE(GameObjectStageManager, Component) { FIELDS(objects, stageGroups); }
DESCRIBE(DogPointLine, Component) { FIELDS(radius, drawLine); }
DESCRIBE(EmptyTestComponent, Component) {}
DESCRIBE(ToggleAdapter, Component) {}
DESCRIBE(Varnholt::ObjectStateManager::FieldListTest, Component) {
    FIELDS(testInt, testFloat, testString, testColor, testAnimator, testTexture, testColor32, testQuaternion);
}
