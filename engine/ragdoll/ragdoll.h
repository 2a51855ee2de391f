#pragma once

#include "engine/physics/joint.h"
#include "engine/physics/physics.h"
#include "engine/physics/sunk.h"
#include "engine/scene/world.h"

namespace engine {

class RagdollController;
class Animator;

// Where something will be that is seen now and then: it goes on as it went between the last two times.
class PoseTrack {
public:
    void reset(const Pose& pose) { last = previous = pose, interval = 0; }
    void add(const Pose& pose, double now, float frame); // seconds
    void transformBy(const Pose& way) { last = way * last, previous = way * previous; }
    Pose at(double time) const;
    const Pose& latest() const { return last; }

private:
    Pose last, previous;
    double lastTime = 0;
    float interval = 0; // seconds between the two; 0: it rests
};

// One part of a body: a physical bone that wants to be where the animated one is. All may be written while it runs.
class Muscle : public Counted {
public:
    std::string name;
    Ref<SceneObject> transform; // the physical bone
    Ref<Body> body;
    Ref<ConfigurableJoint> joint;  // to the part above it; the first one has none
    Ref<SceneObject> target;       // the animated bone, which is shown where the physical one is
    Ref<SceneObject> customTarget; // pins it there instead: the hand that holds it
    int index = 0, parent = -1;    // in the controller's muscles
    bool isInitialised = false;

    // properties
    float maxPinWeight = 1;                                  // 0 to 1: how firmly it keeps its place
    float muscleWeight = 1;                                  // of the controller's spring, towards the animated turn
    float muscleDamper = 1;                                  // of the controller's damper
    float maxForce = std::numeric_limits<float>::infinity(); // newton metres
    bool angularPinning = false;                             // it keeps its turn in the world too
    bool isCarried = false; // by a seat: as long as he keeps his balance, nobody pushes or pulls it off that

    // state
    float pinWeightMultiplier = 1; // falls with a hit, and recovers
    float impulseMultiplier = 1;   // of the impulses that hits give it
    Vector3 accumulatedForce{0};   // newtons that somebody wants to act on it in the next step
    Vector3 pull{0};               // newton seconds that whoever holds it gives it in 20 ms: the blow when it is let go

    bool isThere() const {
        return transform && body;
    } // parts of a body may be destroyed; the others keep their numbers
    // Where the animation has it, whatever is shown.
    const Pose& animatedPose() const { return animated; }
    Vector3 animatedPosition() const { return animated.position; }
    Quaternion animatedRotation() const { return animated.rotation; }

private:
    friend class RagdollController;
    Pose animated;                          // in this frame, in the world
    PoseTrack track;                        // the same as the character sees it
    Pose aim, previousAim;                  // of the physical bone, at the end and at the beginning of this step
    Pose shownLocalPose, animatedLocalPose; // local ones of the animated bone: as shown, and its own
    Pose offset;                            // of the physical bone towards the animated one
    Pose restPose;                          // towards the part above it, when the joint began
    float length = 0;                       // metres from the hips, along the parts between
    bool isShown = false;
};

struct MuscleHit {
    int muscleIndex = 0;
    float unPin = 0;  // how much of its hold the muscle loses
    Vector3 force{0}; // newton seconds
    Vector3 position{0};
};

// What a body does about a hit: it gives way around the place, and finds its hold again.
class RagdollBehaviour : public Component {
public:
    Ref<RagdollController> controller; // none: the one at or above it
    float spread = 0.5f;               // of a muscle's loss that its neighbours share
    virtual void MuscleHit(const engine::MuscleHit& hit, bool noUnPin);
    void onCreate() override;
    void onStep() override;
};

// Drives a skeleton of bodies towards an animated one. It is pinned to it, so it needs no balance of its own.
class RagdollController : public Component {
public:
    enum class State { Alive, Dead, Frozen };        // moves; hangs limp; stays as it is
    enum class Mode { Active, Kinematic, Disabled }; // physical; follows exactly and pushes; only animated
    enum class Balance { Standing, Fallen, Rising };

    Ref<SceneObject> targetRoot;       // the animated character
    std::vector<Keep<Muscle>> muscles; // parents first; empty: one for each body below, aimed at the bone of its name
    std::vector<Ref<RagdollBehaviour>> behaviours;
    float muscleSpring = 100, muscleDamper = 5; // newton metres a radian, and the same a second
    float pinWeight = 1;                        // of all muscles
    float recoverTime = 1;                      // seconds from no hold to a full one

    State state = State::Alive; // may be written at any time
    Mode mode() const { return theMode; }
    void setMode(Mode mode);
    bool isInitialised() const { return initialised; }
    bool isSwitchingMode() const { return switchingMode; }       // until the next step
    bool isSwitchingToAlive() const { return switchingToAlive; } // until it found its hold again
    void resurrect();                                            // who lies gets up where it lies

    // Without its balance nothing pins it any more, and the character goes along with its body. Once it has lain still
    // it gets up with one of these states of its animator; without them it is pulled upright.
    std::string riseFromBack = "RiseBack", riseFromBelly = "RiseBelly";
    bool risesByItself = true;
    float restBeforeRise = 1; // seconds
    Balance balance() const { return theBalance; }
    void fall();
    void rise();
    Event<> onRisen;

    void teleport(const Vector3& position, const Quaternion& rotation); // the character and its bodies, at rest
    Muscle* find(std::string_view name) const;

    Event<> onInitialised;
    Event<> onBeforeBones; // each frame, once the animation is done and before the shown bones take the bodies' places

    void onCreate() override;
    void onStart() override;
    void onStep() override;
    void onAfterFrame() override;
    void onEnable() override { mustResetJoints = !muscles.empty(); }
    void onDisable() override;

private:
    DESCRIBED;
    void initialise();
    std::vector<std::pair<Ref<SceneObject>, Pose>> restPoses; // the animated bones as they were made
    void resetJoints();
    void followRoot();
    void carryBodies(const Pose& way);
    void readTargets();
    void restoreAnimatedPose(); // the shown bones, for the next animation
    void placeBodies();
    void updateAims(double time, float step);
    void drive(Muscle& muscle, float step);
    void pin(Muscle& muscle, float weight, float step);
    Pose holdPose(const Muscle& muscle) const;
    void pullAlong(const Muscle& held, Vector3 change);
    void releasePins(); // but for what somebody holds

    bool isDown() const { return state == State::Dead || (state == State::Alive && theBalance == Balance::Fallen); }
    Muscle* hips() const;
    Animator* animator() const;
    bool isLying() const;
    bool isInAir();
    float reach() const { return hipsHeight + 0.1f; } // metres from its hips to a ground that it can step on
    float groundBelow(const Vector3& point, float most);
    Pose standingPose();
    void followBody();
    Vector3 offsetFromEdge();
    void getUp();
    bool moveCharacterToBody();
    Vector3 offsetToRoom();
    bool isHeld() const;
    void crawlDown();
    void crawl();
    void keepBalance();
    void ignoreOverlaps(bool tells);
    void ignoreNearbyColliders();
    bool isUnderfoot(const Collider& thing) const;
    bool isOffTarget(const Muscle& muscle) const;
    void updateIgnoredColliders();
    std::optional<Vector3> offsetOutOfWall();
    void leaveWall();

    Pose lastRootPose;                  // where this object stood last
    PoseTrack character;                // the character
    double simulatedTime = 0;           // up to when the bodies are simulated, in game time
    Vector3 hipsUp{0}, hipsAhead{0};    // of the figure, in the space of its hips' body
    float hipsHeight = 0;               // metres, as it stands
    float waitTime = 0;                 // seconds that it has lain still, or been getting up
    Vector3 crawlOffset{0};             // it still crawls so far, to get up there
    float lastCrawlDistance = 0;        // metres, when it last looked
    float minCrawlDistance = 0;         // metres that it has to crawl in any case
    std::vector<Sunk> ignoredColliders; // what it was put into, until it is out of that
    Vector3 lastFreePosition{0};        // where nothing was between it and its limbs
    Balance theBalance = Balance::Standing;
    std::string riseState; // the state of its animator
    Mode theMode = Mode::Active;
    State lastState = State::Alive;
    bool initialised = false, switchingMode = false, switchingToAlive = false, watchesAnimation = false,
         mustResetJoints = false;
};

// Sits on a muscle's body or below it: tells the controller what strikes it. Others derive their own from it.
class MuscleRelay : public Component {
public:
    Ref<RagdollController> controller;
    int muscleIndex = 0;
    float collisionUnPinScale = 1;
    float hitThreshold = 1; // newton seconds that a body shrugs off
    Muscle* muscle() const;
    void onContactBegin(const Contact& contact) override;
};

}
