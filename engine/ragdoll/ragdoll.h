#pragma once

#include "engine/physics/ignored_collisions.h"
#include "engine/physics/joint.h"
#include "engine/physics/penetration.h"
#include "engine/physics/physics.h"
#include "engine/scene/world.h"

namespace engine {

class RagdollController;
class Animator;

// Extrapolates a motion from its last two poses, because only one pose per frame is known.
class PoseTrack {
public:
    void reset(const Pose& pose) { last = previous = pose, interval = 0; }
    void add(const Pose& pose, double now, float frame); // seconds
    void transformBy(const Pose& change) { last = change * last, previous = change * previous; }
    Pose at(double time) const;
    // The pose one frame before `time`. It is interpolated, so it doesn't overshoot when the direction changes.
    Pose delayedAt(double time) const { return at(time - double(interval)); }
    const Pose& latest() const { return last; }
    bool isAtRest() const { return interval <= 0; }

private:
    Pose last, previous;
    double lastTime = 0;
    float interval = 0; // seconds between the two poses; 0 while at rest
};

// One part of a ragdoll: a physical bone that follows an animated one. All fields may be changed at any time.
class Muscle : public Counted {
public:
    std::string name;
    Ref<SceneObject> transform; // the physical bone
    Ref<Body> body;
    Ref<ConfigurableJoint> joint;  // to the parent muscle; the first muscle has none
    Ref<SceneObject> target;       // the animated bone; it is displayed at the pose of the physical one
    Ref<SceneObject> customTarget; // pins the muscle instead of `target`; for example a holding hand
    int index = 0, parent = -1;    // in the controller's `muscles`
    bool isInitialised = false;

    // --- settings
    float maxPinWeight = 1;                                  // 0 to 1: how firmly the muscle is pinned to its target
    float muscleWeight = 1;                                  // scales the controller's `muscleSpring`
    float muscleDamper = 1;                                  // scales the controller's `muscleDamper`
    float maxForce = std::numeric_limits<float>::infinity(); // newton metres
    bool angularPinning = false;                             // also pins the rotation

    // --- state
    float pinWeightMultiplier = 1; // 0 to 1: drops with a hit, and recovers
    float impulseMultiplier = 1;   // scales the impulses of hits
    Vector3 accumulatedForce{0};   // newtons, applied in the next step
    Vector3 pull{0};               // newton seconds; impulse that the holder exerts in 20 ms

    // False after it or its bone was destroyed; the other muscles keep their indices.
    bool exists() const { return transform && body; }
    // The pose in the animation, which may differ from the displayed one.
    const Pose& animatedPose() const { return animated; }
    Vector3 animatedPosition() const { return animated.position; }
    Quaternion animatedRotation() const { return animated.rotation; }

private:
    friend class RagdollController;
    Pose animated;   // in the world, in this frame
    PoseTrack track; // the animated pose, relative to the character
    // Targets of the physical bone at the end and at the beginning of this step.
    Pose aim, previousAim;
    // Local poses of the animated bone: as displayed, and as animated.
    Pose shownLocalPose, animatedLocalPose;
    Pose offset;      // of the physical bone, relative to the animated one
    Pose restPose;    // relative to the parent muscle, when the joint began
    float length = 0; // metres from the hips to the muscle, along the limb
    bool isShown = false;
};

struct MuscleHit {
    int muscleIndex = 0;
    float unPin = 0;  // how much of the pin weight the muscle loses
    Vector3 force{0}; // newton seconds
    Vector3 position{0};
};

// The reaction of a ragdoll to hits: the muscles around the hit lose their pin weight, and recover.
class RagdollBehaviour : public Component {
public:
    Ref<RagdollController> controller; // null: the nearest one on this object or above
    float spread = 0.5f;               // 0 to 1: the part of the lost pin weight that neighbouring muscles lose too
    virtual void MuscleHit(const engine::MuscleHit& hit, bool noUnPin);
    void onCreate() override;
    void onStep() override;
};

// Drives a skeleton of physical bodies towards an animated one. The bodies are pinned to the animation, so they keep
// their balance.
class RagdollController : public Component {
public:
    enum class State { Alive, Dead, Frozen }; // see `state`
    // Active: physical; Kinematic: follows the animation exactly, and pushes others; Disabled: only animated.
    enum class Mode { Active, Kinematic, Disabled };
    // SittingDown, StandingUp: between a seat and the floor in front of it. Rising: gets up after a fall.
    enum class Posture { Standing, SittingDown, Sitting, StandingUp, Fallen, Rising };

    Ref<SceneObject> targetRoot; // the animated character
    // Parents first. If empty, a muscle is created for each body below, to follow the bone of the same name.
    std::vector<Keep<Muscle>> muscles;
    std::vector<Ref<RagdollBehaviour>> behaviours;
    float muscleSpring = 100; // newton metres per radian
    float muscleDamper = 5;   // newton metre seconds per radian
    float pinWeight = 1;      // 0 to 1: scales the pin weights of all muscles, except held ones
    float recoverTime = 1;    // seconds until a lost pin weight has recovered

    State state = State::Alive; // Alive: active; Dead: lies limp; Frozen: keeps its pose. Can be changed at any time
    Mode mode() const { return theMode; }
    void setMode(Mode mode);
    bool isInitialised() const { return initialised; }
    bool isSwitchingMode() const { return switchingMode; }       // true until the next step
    bool isSwitchingToAlive() const { return switchingToAlive; } // true until all muscles have recovered
    void resurrect();                                            // a lying character gets up where it lies

    // The animator shows the posture with its flag `sits` and its states "Sit", "Fall", "RiseBack" and "RiseBelly".
    Posture posture() const { return thePosture; }
    bool isBalanced() const { return thePosture < Posture::Fallen; }
    Event<Posture> onPosture; // raised at the end of a frame in which the posture has changed
    // Sits down on a seat that is behind the character or below it. Nothing can push or pull the hips off the seat.
    void sit(SceneObject& on);
    float legRoom = 0.39f; // metres from a seat to the feet of a character who stands in front of it
    void standUp();
    // After a fall the body isn't pinned any more, and the character moves with it. Once it has lain still, it gets up;
    // without states for this it is pulled upright.
    bool risesByItself = true;
    float restBeforeRise = 1; // seconds
    void fall();
    void rise();

    // Moves the character and its bodies, and stops them.
    void teleport(const Vector3& position, const Quaternion& rotation);
    Muscle* find(std::string_view name) const;

    Event<> onInitialised;
    // Raised in each frame after the animation, before the animated bones are displayed at the poses of the bodies.
    Event<> onBeforeBones;

    void onCreate() override;
    void onStart() override;
    void onStep() override;
    void onAfterFrame() override;
    void onEnable() override { mustResetJoints = !muscles.empty(); }
    void onDisable() override;

protected:
    bool isUnderfoot(const Collider& thing) const;

private:
    DESCRIBED;
    void initialise();
    void updateIndices();
    std::vector<std::pair<Ref<SceneObject>, Pose>> restPoses; // of the animated bones, before any animation
    void resetJoints();
    void followRoot();
    void carryBodies(const Pose& change);
    void readTargets();
    void restoreAnimatedPose(); // moves the bones from their displayed poses back to the animated ones
    void placeBodies();
    void updateAims(double time, float step);
    void drive(Muscle& muscle, float step);
    void pin(Muscle& muscle, float weight, float step);
    Pose holdPose(const Muscle& muscle) const;
    void pullAlong(const Muscle& held, Vector3 change);
    void releasePins(); // except for held muscles

    bool isDown() const { return state == State::Dead || (state == State::Alive && thePosture == Posture::Fallen); }
    Muscle* hips() const;
    Animator* animator() const;
    bool isLying() const;
    bool isInAir();
    float reach() const { return hipsHeight + 0.1f; } // metres from the hips down to the ground, with a small step
    float groundBelow(const Vector3& point, float maxDistance);
    Pose standingPose();
    void followBody();
    Vector3 offsetFromEdge();
    void getUp();
    bool moveCharacterToBody();
    Vector3 offsetToRoom();
    bool isHeld() const;
    void stepAside();
    void crawlDown();
    void crawl();
    void keepBalance();
    void reportPosture();
    bool isAtSeat(const Vector3& position) const;
    void leaveSeat();
    void moveOnSeat();
    void slideOffSeat();
    void ignoreOverlaps(bool logs);
    void ignoreNearbyColliders();
    bool isAnyLimbOffTarget() const;
    void updateIgnoredColliders();
    std::optional<Vector3> offsetOutOfWall();
    void leaveWall();

    Pose lastRootPose; // pose of this object in the last frame or step
    PoseTrack character;
    double simulatedTime = 0;        // game time up to which the bodies are simulated, seconds
    Vector3 hipsUp{0}, hipsAhead{0}; // the figure's directions, in the space of the hips' body
    float hipsHeight = 0;            // metres above the ground, while standing
    float waitTime = 0;              // seconds of lying still, leaning on furniture, getting up or sitting down
    Vector3 crawlOffset{0};          // metres, the remaining way to a place where the character can get up
    float lastCrawlDistance = 0;     // metres at the last check; when it doesn't decrease, the body is stuck
    float minCrawlDistance = 0;      // minimum length of a crawl, metres
    // Colliders that the body was placed in, or got stuck in. Collisions with them are ignored until it is out of them.
    struct Overlap {
        Penetration colliders;
        IgnoredCollisions ignored;
    };
    std::vector<Overlap> overlaps;
    Vector3 lastFreePosition{0}; // of the hips, when there was last no wall between them and a limb
    Posture thePosture = Posture::Standing, reportedPosture = Posture::Standing;
    Ref<SceneObject> seat; // null unless the character sits, sits down or stands up
    IgnoredCollisions bodyAndSeat;
    std::string riseState; // state of the animator for getting up
    Mode theMode = Mode::Active;
    State lastState = State::Alive;
    bool initialised = false, switchingMode = false, switchingToAlive = false, watchesAnimation = false,
         mustResetJoints = false;
};

// Reports hits on a muscle to the controller. Add it to the muscle's body or below; games may derive their own class
// from it.
class MuscleRelay : public Component {
public:
    Ref<RagdollController> controller;
    int muscleIndex = 0;
    float collisionUnPinScale = 1;
    float hitThreshold = 1; // newton seconds; weaker hits are ignored
    Muscle* muscle() const;
    void onContactBegin(const Contact& contact) override;
};

}
