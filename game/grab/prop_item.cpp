/*
 * Connects a prop's events with the functions that a script has set for them, and describes the
 * prop's data to the reflection system. Each Run method passes the prop's script table first, then
 * its own arguments, and does nothing while its function is unset. Nothing here keeps state
 * between calls.
 */
#include "game/grab/prop_item.h"

#include "engine/physics/body.h"
#include "engine/physics/collider.h"

using namespace engine;

PropItem* propOf(Collider& collider) {
    auto* own = collider.object().get<PropItem>();
    // A part without a prop of its own falls back to the object of its body, so hitting any solid
    // part of a compound prop finds the prop. A trigger doesn't, because its volume may reach far
    // beyond the prop.
    return own || collider.isTrigger() || !collider.body() ? own : collider.body()->object().get<PropItem>();
}

void PropItem::RunExtrusionHandle(SceneObject* object, float changeVlaue) {
    if (luaOnExtrusionHandle) luaOnExtrusionHandle->call(luaObject, object, double(changeVlaue));
}
void PropItem::RunEnterExitExtrusionHandle(SceneObject* object, bool bEnter) {
    if (luaOnEnterExitExtrusionHandle) luaOnEnterExitExtrusionHandle->call(luaObject, object, bEnter);
}
void PropItem::OnFixJoint2Grabbable(SceneObject* object) {
    if (luaOnFixJoint2Grabbable) luaOnFixJoint2Grabbable->call(luaObject, object);
    // Runs after the script function, so these listeners see what the script has already changed.
    OnFixJoint2GrabbableAction(object);
}
void PropItem::RunLuaHitSleepyBubble(SceneObject* transform) {
    if (luaOnHitSleepyBubble) luaOnHitSleepyBubble->call(luaObject, transform);
}

// A number such as 10025, which has no name here, still converts, because TypeOf<PropType> looks
// up names only for values that aren't numbers.
DESCRIBE_ENUM(PropType, None, Hammer, Thermometer, Ice, XRay, Tweezers, Syringe, Scalpel, SprayAntiAllergy,
              PotionStimulant, Virus, Poop, Stone, Carrot, Dog, Pimple, IceShell, SmallEarwax, BigEarwax, Beripimple,
              Arrow, StethoscopeChestPiece, SprayAntifungal, Capsule, ColdVirus, ScaldDecal, SprayBurneelie, Foxtail,
              Flamethrower, Cloth, Scrape, NoseHair, Cupping, GlobeFish, StethoscopeEarPieces, Snivel, Tube, Swab,
              SkinBlackDecal, Pupil, Magnifier, Nameplate, Ipad, Bullet, ToothDecay, Oximeter, BulletHurt,
              OxygenCylinder, PosMachine, CarrotBroken, CottonSwab, VisionStick, EyeMask, Sticker, Coin, Fishscale,
              WaterStain, Cabinet, CutItem, DressupEquipment, NpcLeftHand, NpcRightHand, NpcLeftFoot, NpcRightFoot,
              Defibrillator);
// The private id is no field: it is reached through GetId and SetId, and setting it leaves cfgId
// unchanged.
DESCRIBE(PropItem, Component) {
    FIELDS(propType, cfgId, Temperature, nearbyNpcDistance, IsNearbyNpc, grabable, size, grabbed, grabbed_effect,
           grabbed_sound, CouldBeShattered, ShatteredEffect, ShatteredSound, Shatterable, ShatterableSound,
           SnapZoneItemGrabbable, EnableDistanceRelease, ReleaseDistance, Spiked, Broken, BeforeBrokenChange,
           BeforeBrokenLock, TinyItemMaxDepth, BrokenAble, luaObject, luaOnExtrusionHandle,
           luaOnEnterExitExtrusionHandle, luaOnBreakEventHandle, luaOnJointEventHandle, luaOnHitSleepyBubble,
           luaOnTweezerClampOrRelease, luaOnTweezerAfterGrab, luaOnWaterGunHit, luaOnWaterGunHitNpc,
           luaOnWaterGunHitGround, luaOnWaterGunHitHand, luaPullOutEnd, luaOnFixJoint2Grabbable);
    EVENTS(onKillSelfBeauseExtrusion, OnFixJoint2GrabbableAction);
    METHODS(GetInteractionType, GetId, SetId, FreeSelfBeauseOfExtrusion, RunExtrusionHandle,
            RunEnterExitExtrusionHandle, OnFixJoint2Grabbable, RunLuaHitSleepyBubble);
}
DESCRIBE(BaseInfo, Component) {
    FIELDS(temperature);
    METHODS(GetTemperature);
}
