#include "game/grab/prop_item.h"

using namespace engine;

void PropItem::RunExtrusionHandle(SceneObject* object, float changeVlaue) {
    if (luaOnExtrusionHandle) luaOnExtrusionHandle->call(luaObject, object, double(changeVlaue));
}
void PropItem::RunEnterExitExtrusionHandle(SceneObject* object, bool bEnter) {
    if (luaOnEnterExitExtrusionHandle) luaOnEnterExitExtrusionHandle->call(luaObject, object, bEnter);
}
void PropItem::OnFixJoint2Grabbable(SceneObject* object) {
    if (luaOnFixJoint2Grabbable) luaOnFixJoint2Grabbable->call(luaObject, object);
    OnFixJoint2GrabbableAction(object);
}
void PropItem::RunLuaHitSleepyBubble(SceneObject* transform) {
    if (luaOnHitSleepyBubble) luaOnHitSleepyBubble->call(luaObject, transform);
}

DESCRIBE_ENUM(PropType, None, Hammer, Thermometer, Ice, XRay, Tweezers, Syringe, Scalpel, SprayAntiAllergy,
              PotionStimulant, Virus, Poop, Stone, Carrot, Dog, Pimple, IceShell, SmallEarwax, BigEarwax, Beripimple,
              Arrow, StethoscopeChestPiece, SprayAntifungal, Capsule, ColdVirus, ScaldDecal, SprayBurneelie, Foxtail,
              Flamethrower, Cloth, Scrape, NoseHair, Cupping, GlobeFish, StethoscopeEarPieces, Snivel, Tube, Swab,
              SkinBlackDecal, Pupil, Magnifier, Nameplate, Ipad, Bullet, ToothDecay, Oximeter, BulletHurt,
              OxygenCylinder, PosMachine, CarrotBroken, CottonSwab, VisionStick, EyeMask, Sticker, Coin, Fishscale,
              WaterStain, Cabinet, CutItem, DressupEquipment, NpcLeftHand, NpcRightHand, NpcLeftFoot, NpcRightFoot,
              Defibrillator);
DESCRIBE(PropItem, Component) {
    field<&Self::propType>("propType");
    field<&Self::cfgId>("cfgId");
    field<&Self::Temperature>("Temperature");
    field<&Self::nearbyNpcDistance>("nearbyNpcDistance");
    field<&Self::IsNearbyNpc>("IsNearbyNpc");
    field<&Self::grabable>("grabable");
    field<&Self::size>("size");
    field<&Self::grabbed>("grabbed");
    field<&Self::grabbed_effect>("grabbed_effect");
    field<&Self::grabbed_sound>("grabbed_sound");
    field<&Self::CouldBeShattered>("CouldBeShattered");
    field<&Self::ShatteredEffect>("ShatteredEffect");
    field<&Self::ShatteredSound>("ShatteredSound");
    field<&Self::Shatterable>("Shatterable");
    field<&Self::ShatterableSound>("ShatterableSound");
    field<&Self::SnapZoneItemGrabbable>("SnapZoneItemGrabbable");
    field<&Self::EnableDistanceRelease>("EnableDistanceRelease");
    field<&Self::ReleaseDistance>("ReleaseDistance");
    field<&Self::Spiked>("Spiked");
    field<&Self::Broken>("Broken");
    field<&Self::BeforeBrokenChange>("BeforeBrokenChange");
    field<&Self::BeforeBrokenLock>("BeforeBrokenLock");
    field<&Self::TinyItemMaxDepth>("TinyItemMaxDepth");
    field<&Self::BrokenAble>("BrokenAble");
    field<&Self::luaObject>("luaObject");
    field<&Self::luaOnExtrusionHandle>("luaOnExtrusionHandle");
    field<&Self::luaOnEnterExitExtrusionHandle>("luaOnEnterExitExtrusionHandle");
    field<&Self::luaOnBreakEventHandle>("luaOnBreakEventHandle");
    field<&Self::luaOnJointEventHandle>("luaOnJointEventHandle");
    field<&Self::luaOnHitSleepyBubble>("luaOnHitSleepyBubble");
    field<&Self::luaOnTweezerClampOrRelease>("luaOnTweezerClampOrRelease");
    field<&Self::luaOnTweezerAfterGrab>("luaOnTweezerAfterGrab");
    field<&Self::luaOnWaterGunHit>("luaOnWaterGunHit");
    field<&Self::luaOnWaterGunHitNpc>("luaOnWaterGunHitNpc");
    field<&Self::luaOnWaterGunHitGround>("luaOnWaterGunHitGround");
    field<&Self::luaOnWaterGunHitHand>("luaOnWaterGunHitHand");
    field<&Self::luaPullOutEnd>("luaPullOutEnd");
    field<&Self::luaOnFixJoint2Grabbable>("luaOnFixJoint2Grabbable");
    event<&Self::onKillSelfBeauseExtrusion>("onKillSelfBeauseExtrusion");
    event<&Self::OnFixJoint2GrabbableAction>("OnFixJoint2GrabbableAction");
    method<&Self::GetInteractionType>("GetInteractionType");
    method<&Self::GetId>("GetId");
    method<&Self::SetId>("SetId");
    method<&Self::FreeSelfBeauseOfExtrusion>("FreeSelfBeauseOfExtrusion");
    method<&Self::RunExtrusionHandle>("RunExtrusionHandle");
    method<&Self::RunEnterExitExtrusionHandle>("RunEnterExitExtrusionHandle");
    method<&Self::OnFixJoint2Grabbable>("OnFixJoint2Grabbable");
    method<&Self::RunLuaHitSleepyBubble>("RunLuaHitSleepyBubble");
}
DESCRIBE(BaseInfo, Component) {
    field<&Self::temperature>("temperature");
    method<&Self::GetTemperature>("GetTemperature");
}
