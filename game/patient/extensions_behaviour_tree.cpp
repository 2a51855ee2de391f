/*
 * Passes control both ways between the engine and an entity's Lua table. Scripts steer the
 * behaviour graph and its blackboard through the reflected methods, while gameplay code reports
 * events that end as calls of named functions in the table. Those reports go through callScript,
 * which contains script errors and applies the caller's Missing rule; OnNpcPunch makes its own
 * call because it passes several results on. The graph controls, and reads and writes of single
 * variables, use references cached by ManuallyResetComponent and do nothing while these are null.
 */
#include "game/patient/extensions_behaviour_tree.h"

#include "engine/animation/spline.h"
#include "engine/core/text.h"
#include "engine/reflect/names.h"
#include "game/base/logger.h"
#include "game/scripts/observer.h"

#include <cmath>

using namespace engine;
using Varnholt::Logger;

// Only numbers and text are converted directly; any other kind is logged by its description.
static std::string toText(const Value& value) {
    bool isPlain = value.isNumber() || value.kind() == Value::Kind::Text;
    return isPlain ? TypeOf<std::string>::from(value) : value.describe();
}

// Calls the function with the table as first argument, as a colon call in Lua does. The result is
// an empty value if the table or function is missing or the script fails.
template <class... Arguments>
Value ExtensionsBehaviourTree::callScript(Missing rule, std::string_view name, const Arguments&... arguments) {
    // The local reference keeps the table for the whole call, even if the script replaces or
    // clears luaObject meanwhile.
    Keep<Table> table = luaObject;
    // Only Logged reports the missing table here. Required goes on without a function and is
    // reported below as a missing function, and Skipped stays silent in both places.
    if (!table && rule == Missing::Logged) return Logger::LogError("luaObject is null"), Value();
    Keep<Function> function(table ? table->get(name).function() : nullptr);
    if (!function && rule != Missing::Skipped)
        Logger::LogError(format("{0} has no function {1} in its table", object().name(), name));
    Value result;
    // An error in the script must not interrupt the caller.
    if (function)
        guarded(format("{0} of {1}", name, object().name()), [&] { result = function->call(table, arguments...); });
    return result;
}

// The blackboard the owner refers to comes before one on the object. Without an owner there is
// none, even if the object has a Blackboard.
void ExtensionsBehaviourTree::ManuallyResetComponent() {
    owner = object().get<GraphOwner>();
    blackboard = !owner ? nullptr : owner->blackboard ? owner->blackboard.get() : object().get<Blackboard>();
}

void ExtensionsBehaviourTree::onEnable() {
    if (owner) owner->onStarted.add(*this, &ExtensionsBehaviourTree::reportFirstStart);
}

void ExtensionsBehaviourTree::onDisable() {
    if (owner) owner->onStarted.remove(*this, &ExtensionsBehaviourTree::reportFirstStart);
    // An inactive object tells real deactivation from the case where only this component is
    // disabled.
    if (object().tag() == "IceShell" && !object().isActive()) NotifyNpcShattered();
}

// Reports only the first start, because scripts may restart the graph in response.
void ExtensionsBehaviourTree::reportFirstStart() {
    // The flag is set before the script runs, so a restart from inside the callback already finds
    // it true and isn't reported.
    if (!std::exchange(hasStarted, true)) OnTreeStarted();
}

// Scripts can call this too, not just onDestroy. Clearing the table at the end makes a later call
// return at once, so on_destroy isn't repeated.
void ExtensionsBehaviourTree::OnDestroy() {
    if (!luaObject) return;
    callScript(Missing::Skipped, "on_destroy");
    luaObject = nullptr;
}

int ExtensionsBehaviourTree::GetUID() { return luaObject ? int(luaObject->get("uid").whole()) : 0; }
Keep<Table> ExtensionsBehaviourTree::GetNpcLuaObject() {
    return Keep<Table>(callScript(Missing::Skipped, "get_npc").table());
}

// --- the blackboard

// Converts the value to the variable's kind of number, or returns an empty value if it is no number.
static Value converted(VariableKind kind, const Value& value) {
    // Flags count as 1 or 0, and text counts only if it parses as a number. An empty value isn't
    // turned away: it passes with whatever number() gives for it.
    double number = value.number();
    if (value.kind() == Value::Kind::Flag) number = value.flag();
    else if (value.kind() == Value::Kind::Text && !parseNumber(value.text(), number)) return {};
    else if (!value.isNumber() && value.kind() != Value::Kind::Text && !value.isNone()) return {};
    // An Int variable gets the nearest whole number, so the text "2.6" becomes 3. In the default
    // rounding mode halves go to the even neighbour: 2.5 becomes 2 and 3.5 becomes 4.
    return kind == VariableKind::Int ? Value(int64_t(std::nearbyint(number))) : Value(number);
}

// A number variable keeps its kind whatever a script passes. For an absent key, a variable of
// another kind or a value that can't be converted, the blackboard gets the value as it came.
void ExtensionsBehaviourTree::SetBlackboardVariable(Text key, const Value& value) {
    if (!owner || !blackboard) return;
    if (key == "humanstate_id") Logger::LogError(format("SetBlackboardVariable humanstate_id is {0}", toText(value)));
    const Variable* variable = blackboard->find(key);
    bool isNumber = variable && (variable->kind == VariableKind::Int || variable->kind == VariableKind::Float);
    Value number = isNumber ? converted(variable->kind, value) : Value();
    blackboard->set(key, number ? number : value);
}

// An unknown key gives an empty value, and so does a Spline variable, whose content isn't handed
// out here.
Value ExtensionsBehaviourTree::GetBlackboardVariable(Text key) {
    const Variable* variable = owner && blackboard ? blackboard->find(key) : nullptr;
    return variable && variable->kind != VariableKind::Spline ? variable->value : Value();
}

void ExtensionsBehaviourTree::AddBlackboardVariable(Text key, const Value& value) {
    if (owner && blackboard) blackboard->add(key, value);
}

void ExtensionsBehaviourTree::EnableNpcMoveToDoctor(bool enable) {
    // AddBodyGuardVar declares this variable with true, so a patient set up that way may move
    // until this is called with false.
    if (blackboard) blackboard->set("can_move", enable);
}

// Works on the object's own Blackboard, not on the cached one, so it needs neither an owner nor an
// earlier ManuallyResetComponent. The two differ if the owner refers to a blackboard elsewhere.
void ExtensionsBehaviourTree::AddBodyGuardVar() {
    auto* board = object().get<Blackboard>();
    if (!board) return;
    board->add("splineContainer", VariableKind::Spline);
    board->add("trun_speed", 360.0f);
    for (auto* name : {"is_enter", "is_enter_finish", "is_exit", "is_initialized", "is_wander"})
        board->add(name, false);
    board->add("wander_target", VariableKind::Object);
    board->add("wander_speed", 0.2f);
    board->add("wander_stop_distance", 0.2f);
    board->add("wander_idle_time", 2.0f);
    board->add("can_move", true);
}

// --- the graph

void ExtensionsBehaviourTree::StartBehaviourTree() {
    if (owner) owner->startGraph();
}

void ExtensionsBehaviourTree::StopBehaviourTree() {
    if (owner) owner->stopGraph(true);
}

void ExtensionsBehaviourTree::PauseBehaviourTree() {
    if (owner) owner->pause();
}

void ExtensionsBehaviourTree::ResumeBehaviourTree() {
    if (owner) owner->resume();
}

void ExtensionsBehaviourTree::RestartBehaviourTree() {
    if (owner) owner->restart();
}

void ExtensionsBehaviourTree::SendTriggerEvent(Text eventName, const Value& eventValue) {
    if (owner) owner->sendEvent(eventName, eventValue, owner);
}

void ExtensionsBehaviourTree::OnNodeStatusChanged(Text nodeName, GraphStatus status) {
    Logger::Log("Node {0} status: {1}", nodeName, nameOf(status));
}

void ExtensionsBehaviourTree::OnBlackboardVariableChanged(Text variableName, const Value& newValue) {
    Logger::Log("Variable {0} changed to {1}", variableName, toText(newValue));
}

void ExtensionsBehaviourTree::OnBlackboardVariableChanged(const Value&) {
    throw Error("OnBlackboardVariableChanged with a value alone is not implemented");
}

// --- reported to the scripts

void ExtensionsBehaviourTree::OnTreeStarted() { callScript(Missing::Skipped, "on_behaviour_tree_start_callback"); }
void ExtensionsBehaviourTree::NotifyNpcShattered() { callScript(Missing::Skipped, "notify_npc_shattered"); }
void ExtensionsBehaviourTree::StartMoveToSeat() { callScript(Missing::Skipped, "on_start_move_to_seat"); }
void ExtensionsBehaviourTree::StartMoveToDoctor() { callScript(Missing::Skipped, "on_start_move_to_doctor"); }
void ExtensionsBehaviourTree::StartLeavingDoctor() { callScript(Missing::Skipped, "on_start_leaving_doctor"); }
// These four use Logged, so an entity without a table, or a table without the function, leaves an
// error in the log. The neighbours that use Skipped are optional for a script.
void ExtensionsBehaviourTree::NotifyMovementComplete() { callScript(Missing::Logged, "on_movement_complete_callback"); }
void ExtensionsBehaviourTree::CallLuaFunc(int param) { callScript(Missing::Logged, "on_call_lua_func", param); }
void ExtensionsBehaviourTree::NotifyTreatmentComplete() { callScript(Missing::Logged, "notify_treatment_complete"); }
void ExtensionsBehaviourTree::NotifyTreatmentStart() { callScript(Missing::Logged, "notify_treatment_start"); }
// Shares its script function with the float variant; the two names let a caller choose which type
// of number the script receives.
void ExtensionsBehaviourTree::SetNpcBaseValueByIntValue(int k, int v) {
    callScript(Missing::Required, "set_npc_base_value", k, v);
}

void ExtensionsBehaviourTree::SetNpcBaseValueByFloatValue(int k, float v) {
    callScript(Missing::Required, "set_npc_base_value", k, v);
}

// Calls the same script function with a fixed key, but under Skipped, so a table without it is
// passed over silently.
void ExtensionsBehaviourTree::SetNpcColdVirusInside(int value) {
    callScript(Missing::Skipped, "set_npc_base_value", 10013, value);
}

void ExtensionsBehaviourTree::PlayGrabbedEffect(Transform* t) {
    callScript(Missing::Skipped, "play_grabbed_effect", t);
}

void ExtensionsBehaviourTree::PlayThunderEffect(Transform* t) {
    callScript(Missing::Skipped, "play_thunder_effect", t);
}

void ExtensionsBehaviourTree::NpcStruckByLightning() { callScript(Missing::Skipped, "struck_by_lightning"); }
void ExtensionsBehaviourTree::NpcStruckByLightningOff() { callScript(Missing::Skipped, "struck_by_lightning_off"); }
void ExtensionsBehaviourTree::NotifyNpcFall() { callScript(Missing::Skipped, "notify_npc_iceshell_fall"); }
void ExtensionsBehaviourTree::NotifyNpcEnablePuppet() { callScript(Missing::Skipped, "notify_npc_enable_puppet"); }
void ExtensionsBehaviourTree::OnHitOtherProp() { callScript(Missing::Skipped, "hit_other_prop"); }
void ExtensionsBehaviourTree::PlayPullSound(Transform* t) {
    callScript(Missing::Skipped, "play_pull_out_from_npc_sound", t);
}

void ExtensionsBehaviourTree::NpcForceDie() { callScript(Missing::Skipped, "force_die"); }
bool ExtensionsBehaviourTree::NpcIsFrozen() { return callScript(Missing::Skipped, "is_frozen").flag(); }

// Each call is looked up and guarded on its own, so a missing or failing first function doesn't
// keep the second from running. NpcPlayAnimator undoes both and must stay its counterpart.
void ExtensionsBehaviourTree::NpcStopAnimator() {
    callScript(Missing::Skipped, "stop_animator_play");
    callScript(Missing::Skipped, "enable_all_force", false);
}

void ExtensionsBehaviourTree::NpcPlayAnimator() {
    callScript(Missing::Skipped, "recover_animator_play");
    callScript(Missing::Skipped, "enable_all_force", true);
}

void ExtensionsBehaviourTree::NpcOnPrick(Transform* go, bool into, Transform* knifeGo) {
    // The belly is recognised by this exact bone name, so a null or differently named object is
    // dropped. NpcTummyOnPrick reports without this check.
    if (go && go->name() == "Bip001 Pelvis") NpcTummyOnPrick(into, knifeGo);
}

void ExtensionsBehaviourTree::NpcTummyOnPrick(bool isPrickInto, Transform* knifeGo) {
    callScript(Missing::Skipped, "on_prick", isPrickInto, knifeGo);
}

void ExtensionsBehaviourTree::CallLuaFunction(Text name, Text, Text, Text, Text, Text, Text) {
    callScript(Missing::Required, name);
}

void ExtensionsBehaviourTree::CallLuaFunction(Text name, Collider* collider) {
    callScript(Missing::Required, name, collider);
}

void ExtensionsBehaviourTree::CallLuaFunctionWithFlag(Text name, bool flag) {
    callScript(Missing::Required, name, flag);
}

// --- items inside the patient

static int earDetail(bool isRight) { return isRight ? 100092 : 100091; }
// Reports the prop's number as the value of that ear, and OnPropLeaveEar reports 0 for the same
// one. No count of props is kept, so one leaving reports 0 whatever entered before.
void ExtensionsBehaviourTree::OnPropEnterEar(PropType pt, bool isRight) {
    callScript(Missing::Skipped, "update_detailed_value", earDetail(isRight), int(pt));
}

void ExtensionsBehaviourTree::OnPropLeaveEar(bool isRight) {
    callScript(Missing::Skipped, "update_detailed_value", earDetail(isRight), 0);
}

void ExtensionsBehaviourTree::SetNpcTemperature(float temperature) {
    callScript(Missing::Skipped, "set_npc_value_by_treatment", 1000404, temperature);
}

// Ties a prop to the value reported while it is inside the body and to the treatment number it is
// reported under. A Stone that enters sends 1005301 with 2, and one that leaves sends 1005301 with
// 0.
struct Swallowed {
    PropType prop;
    int value, treatment;
};

// Returns null for a prop outside the table, which callers must check.
static const Swallowed* swallowed(PropType prop) {
    // Being static, the table outlives the call, so the returned pointer stays valid.
    static constexpr Swallowed all[] = {{PropType::Poop, 1, 1005101},
                                        {PropType::Stone, 2, 1005301},
                                        {PropType::ColdVirus, 3, 1005402},
                                        {PropType::GlobeFish, 4, 1005502}};
    for (auto& one : all)
        if (one.prop == prop) return &one;
    return nullptr;
}

void ExtensionsBehaviourTree::SetNpcBodyInside(int value, PropType prop) {
    if (auto* known = swallowed(prop))
        callScript(Missing::Skipped, "set_npc_value_by_treatment", known->treatment, value);
}

void ExtensionsBehaviourTree::OnPropEnterBody(PropType prop) {
    // A virus has no entry in the table; it shows as a random temperature drawn from 39 to 50.
    // OnPropLeaveBody draws a new one from 35 to 37 instead of restoring an earlier value.
    if (prop == PropType::Virus) return SetNpcTemperature(float(chance().range(39, 50)));
    auto* known = swallowed(prop);
    // The 0 for an unknown prop never reaches the script, because SetNpcBodyInside drops props
    // outside the table.
    SetNpcBodyInside(known ? known->value : 0, prop);
}

void ExtensionsBehaviourTree::OnPropLeaveBody(PropType prop) {
    if (prop == PropType::Virus) SetNpcTemperature(float(chance().range(35, 37)));
    else SetNpcBodyInside(0, prop);
}

// --- global events

void ExtensionsBehaviourTree::SendCallbackEvent(int eventID) { Observer::Instance().Dispatch(eventID); }

// Asks the script for values and sends them on as the arguments of a global event. callScript
// would keep just one result, so the function is invoked directly here, with the table as its only
// argument.
void ExtensionsBehaviourTree::OnNpcPunch() {
    Keep<Table> table = luaObject;
    if (!table) return Logger::LogError("luaObject is null");
    Value results[16];
    // Stays 0 if the function is missing or fails; the event is then still dispatched, without
    // arguments.
    size_t count = 0;
    if (Keep<Function> function{table->get("on_get_npc_tran").function()})
        guarded("on_get_npc_tran", [&] {
            Value self(table);
            // Limits the count to the array: were 20 results reported, 16 would be passed on, and
            // the range below stays within bounds.
            count = std::min(function->invoke(&self, 1, results, std::size(results)), std::size(results));
        });
    Observer::Instance().Dispatch(3005, {results, results + count});
}

DESCRIBE(ExtensionsBehaviourTree, ScriptedEntity) {
    using Text = const std::string&;
    constructor<>();
    field<&Self::luaObject>("LuaObject").isStored = false; // a copy is another entity, with a table of its own
    FIELDS(IsPatient, mouthCenter);
    METHODS(SetLuaObject, GetLuaObject, GetUID, GetNpcLuaObject, SetBlackboardVariable);
    // A template shares this name, so the return type and class are spelled out to select the
    // overload that returns a Value.
    method<Args<Text>::of<Value, Self>(&Self::GetBlackboardVariable)>("GetBlackboardVariable");
    METHODS(AddBlackboardVariable, AddBodyGuardVar, EnableNpcMoveToDoctor, IsNpcStartLeave, IsNpcFinishLeave,
            BellyOnSnap, BellyOnDetach, StartBehaviourTree, StopBehaviourTree, PauseBehaviourTree, ResumeBehaviourTree,
            RestartBehaviourTree);
    // Lets scripts leave out the event's value.
    method<&Self::SendTriggerEvent>("SendTriggerEvent").defaults(nullptr);
    METHODS(ManuallyResetComponent, OnNodeStatusChanged);
    method<Args<Text, const Value&>::of(&Self::OnBlackboardVariableChanged)>("OnBlackboardVariableChanged");
    method<Args<const Value&>::of(&Self::OnBlackboardVariableChanged)>("OnBlackboardVariableChanged");
    METHODS(OnTreeStarted, NotifyNpcShattered, StartMoveToSeat, StartMoveToDoctor, StartLeavingDoctor,
            NotifyMovementComplete, CallLuaFunc, NotifyTreatmentComplete, NotifyTreatmentStart,
            SetNpcBaseValueByIntValue, SetNpcBaseValueByFloatValue, SetNpcColdVirusInside, PlayGrabbedEffect,
            PlayThunderEffect, NpcStruckByLightning, NpcStruckByLightningOff, NotifyNpcFall, NotifyNpcEnablePuppet,
            NpcOnPrick, NpcTummyOnPrick, OnPropEnterEar, OnPropLeaveEar, OnPropEnterBody, OnPropLeaveBody,
            SetNpcTemperature, SetNpcBodyInside, NpcIsFrozen, OnDestroy, OnNpcPunch, OnHitOtherProp, PlayPullSound,
            NpcStopAnimator, NpcPlayAnimator, NpcForceDie, SendCallbackEvent);
    method<Args<Text, Text, Text, Text, Text, Text, Text>::of<void, Self>(&Self::CallLuaFunction)>("CallLuaFunction")
        .defaults("", "", "", "", "", "");
    method<Args<Text, Collider*>::of<void, Self>(&Self::CallLuaFunction)>("CallLuaFunction");
    // Registered under the name of the two overloads above, so scripts use one name for all three.
    // The C++ overload for flags is a template, hence the separate method.
    method<&Self::CallLuaFunctionWithFlag>("CallLuaFunction");
}
