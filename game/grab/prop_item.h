#pragma once

#include "engine/reflect/types.h"
#include "engine/scene/world.h"

// Kinds of props. The values are configuration ids, which the scripts use.
enum class PropType : int32_t {
    None = 0,
    Hammer = 10001,
    Thermometer = 10002,
    Ice = 10003,
    XRay = 10004,
    Tweezers = 10005,
    Syringe = 10006,
    Scalpel = 10007,
    SprayAntiAllergy = 10008,
    PotionStimulant = 10009,
    Virus = 10010,
    Poop = 10011,
    Stone = 10012,
    Carrot = 10013,
    Dog = 10014,
    Pimple = 10015,
    IceShell = 10016,
    SmallEarwax = 10017,
    BigEarwax = 10018,
    Beripimple = 10019,
    Arrow = 10020,
    StethoscopeChestPiece = 10021,
    SprayAntifungal = 10022,
    Capsule = 10023,
    ColdVirus = 10024,
    ScaldDecal = 10026,
    SprayBurneelie = 10027,
    Foxtail = 10028,
    Flamethrower = 10029,
    Cloth = 10030,
    Scrape = 10031,
    NoseHair = 10032,
    Cupping = 10034,
    GlobeFish = 10035,
    StethoscopeEarPieces = 10036,
    Snivel = 10037,
    Tube = 10038,
    Swab = 10039,
    SkinBlackDecal = 10040,
    Pupil = 10041,
    Magnifier = 10048,
    Nameplate = 10049,
    Ipad = 10050,
    Bullet = 10051,
    ToothDecay = 10052,
    Oximeter = 10073,
    BulletHurt = 10074,
    OxygenCylinder = 10075,
    PosMachine = 10079,
    CarrotBroken = 10081,
    CottonSwab = 10083,
    VisionStick = 10084,
    EyeMask = 10085,
    Sticker = 10086,
    Coin = 10091,
    Fishscale = 100001,
    WaterStain = 100002,
    Cabinet = 100003,
    CutItem = 100004,
    DressupEquipment = 100005,
    NpcLeftHand = 100006,
    NpcRightHand = 100007,
    NpcLeftFoot = 100008,
    NpcRightFoot = 100009,
    Defibrillator = 100010,
};

// Unlike other enumerations, accepts numbers without a name, because new content has kinds of its own.
template <> struct engine::TypeOf<PropType> {
    static PropType from(const Value& v) {
        return PropType(v.isNumber() ? wholeWithin(v, INT32_MIN, INT32_MAX) : enumerationFrom(v, typeid(PropType)));
    }
    static void write(void* at, const Value& v) { *static_cast<PropType*>(at) = from(v); }
    static int fits(const Value& v) { return v.isNumber() || !v.text().empty(); }
    static const Type& type() {
        static const Type type{
            Type::Kind::Enumeration, sizeof(PropType), &typeid(PropType), TypeOf<int>::type().read, write, fits,
            makeOne<PropType>};
        return type;
    }
};

// Holds a prop's data, and the script functions to call when something happens to the prop.
class PropItem : public engine::Component {
public:
    using Script = engine::Keep<engine::Function>;

    PropType propType = PropType::None;
    int cfgId = 0;
    float Temperature = 0;
    float nearbyNpcDistance = 0;
    bool IsNearbyNpc = false, grabable = false;
    int size = 0;
    bool grabbed = false;
    int grabbed_effect = 0, grabbed_sound = 0;
    bool CouldBeShattered = false; // true: a blow can shatter the prop
    int ShatteredEffect = 0, ShatteredSound = 0;
    bool Shatterable = false;
    int ShatterableSound = 0;
    bool SnapZoneItemGrabbable = false; // hands can grab the prop directly out of a snap zone
    bool EnableDistanceRelease = false; // a snap zone releases the prop beyond `ReleaseDistance`
    float ReleaseDistance = 1;          // metres
    bool Spiked = false;                // true: the prop can be skewered
    bool Broken = false, BeforeBrokenChange = false, BeforeBrokenLock = false;
    float TinyItemMaxDepth = 0.005f; // metres that a tiny item is pushed in before it is squeezed out
    bool BrokenAble = false;

    engine::Keep<engine::Table> luaObject; // the prop's script table: first argument of every script function below
    Script luaOnExtrusionHandle, luaOnEnterExitExtrusionHandle, luaOnHitSleepyBubble, luaOnWaterGunHit,
        luaOnWaterGunHitNpc, luaOnWaterGunHitGround, luaPullOutEnd, luaOnFixJoint2Grabbable;
    // Only stored here: the game doesn't call these functions, but scripts can.
    Script luaOnBreakEventHandle, luaOnJointEventHandle, luaOnTweezerClampOrRelease, luaOnTweezerAfterGrab,
        luaOnWaterGunHitHand;
    engine::Callback<void()> onKillSelfBeauseExtrusion;
    engine::Callback<void(engine::SceneObject*)> OnFixJoint2GrabbableAction;

    int GetInteractionType() { return int(propType); }
    int GetId() { return id; }
    void SetId(int value) { id = value; }
    void FreeSelfBeauseOfExtrusion() { onKillSelfBeauseExtrusion(); }
    void RunExtrusionHandle(engine::SceneObject* object, float changeVlaue);
    void RunEnterExitExtrusionHandle(engine::SceneObject* object, bool bEnter);
    void OnFixJoint2Grabbable(engine::SceneObject* object); // called when the prop is pinned to a tool
    void RunLuaHitSleepyBubble(engine::SceneObject* transform);

private:
    int id = 0;
};

// Returns the prop on the collider's object, or on the body of a solid collider; null if there is none.
PropItem* propOf(engine::Collider& collider);

class BaseInfo : public engine::Component {
public:
    float temperature = 36.5f;
    float GetTemperature() { return temperature; }
};
