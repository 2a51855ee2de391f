/*
 * Declares the component that holds an entity's Lua table beside references to its graph owner and
 * blackboard. SetLuaObject supplies the table, and until then a report has no script to reach.
 * onCreate looks up the references, onEnable listens for the graph's start through them, and
 * onDestroy makes the last call into the script before the table is let go.
 */
#pragma once

#include "engine/graph/graph.h"
#include "engine/physics/collider.h"
#include "game/grab/prop_item.h"
#include "game/grab/scripted_entity.h"

#include <concepts>

// Connects an entity's behaviour graph and blackboard to its Lua table. Tools and props report here what happens to the
// patient, and each report calls a function of that table.
class ExtensionsBehaviourTree : public ScriptedEntity {
public:
    using Transform = engine::SceneObject;
    using Text = const std::string&;

    // SetLuaObject replaces it without telling the old table, and OnDestroy sets it to null.
    engine::Keep<engine::Table> luaObject;
    bool IsPatient = false;
    engine::Ref<Transform> mouthCenter;

    engine::Keep<engine::Table> scriptTable() override { return luaObject; }
    void SetLuaObject(const engine::Keep<engine::Table>& table) { luaObject = table; }
    engine::Keep<engine::Table> GetLuaObject() { return luaObject; }
    int GetUID();
    engine::Keep<engine::Table> GetNpcLuaObject();

    // --- the blackboard
    void SetBlackboardVariable(Text key, const engine::Value& value);
    engine::Value GetBlackboardVariable(Text key);
    // The typed read for C++ callers. Without a blackboard it gives T{}, so IsNpcStartLeave and
    // IsNpcFinishLeave are then false.
    template <class T> T GetBlackboardVariable(Text key) { return blackboard ? blackboard->get<T>(key) : T{}; }
    void AddBlackboardVariable(Text key, const engine::Value& value);
    void AddBodyGuardVar();
    void EnableNpcMoveToDoctor(bool enable);
    bool IsNpcStartLeave() { return GetBlackboardVariable<bool>("start_leave"); }
    bool IsNpcFinishLeave() { return GetBlackboardVariable<bool>("has_left"); }
    // Written through SetBlackboardVariable, so the flag follows the variable's kind: for an Int
    // variable true is stored as 1.
    void BellyOnSnap() { SetBlackboardVariable("is_stone", true); }
    void BellyOnDetach() { SetBlackboardVariable("is_stone", false); }

    // --- the graph
    void StartBehaviourTree();
    void StopBehaviourTree();
    void PauseBehaviourTree();
    void ResumeBehaviourTree();
    void RestartBehaviourTree();
    void SendTriggerEvent(Text eventName, const engine::Value& eventValue);
    void ManuallyResetComponent(); // call it after adding a graph at run time
    void OnNodeStatusChanged(Text nodeName, engine::GraphStatus status);
    void OnBlackboardVariableChanged(Text variableName, const engine::Value& newValue);
    void OnBlackboardVariableChanged(const engine::Value& value);

    // --- reported to the scripts
    void OnTreeStarted();
    void NotifyNpcShattered();
    void StartMoveToSeat();
    void StartMoveToDoctor();
    void StartLeavingDoctor();
    void NotifyMovementComplete();
    void CallLuaFunc(int param);
    void NotifyTreatmentComplete();
    void NotifyTreatmentStart();
    void SetNpcBaseValueByIntValue(int k, int v);
    void SetNpcBaseValueByFloatValue(int k, float v);
    void SetNpcColdVirusInside(int value);
    void PlayGrabbedEffect(Transform* t);
    void PlayThunderEffect(Transform* t);
    void NpcStruckByLightning();
    void NpcStruckByLightningOff();
    void NotifyNpcFall();
    void NotifyNpcEnablePuppet();
    void NpcOnPrick(Transform* go, bool into, Transform* knifeGo); // reports only pricks into the belly
    void NpcTummyOnPrick(bool isPrickInto, Transform* knifeGo);
    void OnPropEnterEar(PropType pt, bool isRight);
    void OnPropLeaveEar(bool isRight);
    void OnPropEnterBody(PropType pt);
    void OnPropLeaveBody(PropType pt);
    void SetNpcTemperature(float temperature);
    void SetNpcBodyInside(int value, PropType propTyte);
    bool NpcIsFrozen();
    void OnDestroy();
    void OnNpcPunch();
    void OnHitOtherProp();
    void PlayPullSound(Transform* t);
    void NpcStopAnimator();
    void NpcPlayAnimator();
    void NpcForceDie();
    void SendCallbackEvent(int eventID);

    // The parameters aren't passed on; they only let scripts select this overload.
    void CallLuaFunction(Text func_name, Text p1 = {}, Text p2 = {}, Text p3 = {}, Text p4 = {}, Text p5 = {},
                         Text p6 = {});
    void CallLuaFunction(Text func_name, engine::Collider* collider);
    void CallLuaFunctionWithFlag(Text func_name, bool flag);
    // A plain bool parameter would also attract pointers: a string literal converts to bool more
    // readily than to std::string, so CallLuaFunction("f", "x") would pick it. The constraint
    // admits real flags only.
    template <std::same_as<bool> Flag> void CallLuaFunction(Text func_name, Flag flag) {
        CallLuaFunctionWithFlag(func_name, flag);
    }

    // Has to run before onEnable, which listens to the owner only if it is already known.
    void onCreate() override { ManuallyResetComponent(); }
    void onEnable() override;
    void onDisable() override;
    void onDestroy() override { OnDestroy(); }

private:
    // Skipped suits functions that a script may leave out; under the other two a missing one is
    // logged as an error. No rule throws.
    enum class Missing { Skipped, Logged, Required }; // how to treat a missing table or function
    // Defined in the source file, so it can be called only from there.
    template <class... Arguments>
    engine::Value callScript(Missing rule, std::string_view function, const Arguments&... arguments);

    void reportFirstStart();

    // Null until ManuallyResetComponent finds them, and again if it later finds none, so test them
    // before use.
    engine::Ref<engine::GraphOwner> owner;
    engine::Ref<engine::Blackboard> blackboard;
    // Nothing resets it, so stopping, restarting or enabling again brings no second report.
    bool hasStarted = false;
};
