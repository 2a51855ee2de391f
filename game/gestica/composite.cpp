/*
 * Plays the items of a composite config on one timeline, each through the executor that the
 * controller has for its type. An update first ends the items whose range is over, then starts
 * those whose range has begun, and finally sets the progress of the running ones and updates them.
 * The lists of running and of stopped items refer to the config by index, so an index has to be
 * checked before use. Listeners may stop or replace the composite during a start or an update, so
 * the loops test for that after each one.
 */
#include "game/gestica/composite.h"

#include "engine/reflect/names.h"
#include "engine/scene/lists.h"
#include "game/gestica/controller.h"

#include <algorithm>

using namespace engine;

namespace Gestica {

// Gives null for an executor that implements only the interface. Such an executor can be started,
// updated and stopped, but its progress can't be set.
static FirstPersonAnimationExecutorBase* baseOf(IFirstPersonAnimationExecutor* executor) {
    return dynamic_cast<FirstPersonAnimationExecutorBase*>(executor);
}
// Sets whether an executor returns the hands to their rest pose when it ends. It doesn't while it plays an animation of
// the composite, because the composite does so itself.
static void allowReturn(IFirstPersonAnimationExecutor& executor, bool isAllowed) {
    if (auto* base = baseOf(&executor)) base->SetShouldRestoreToInitial(isAllowed);
}

CompositeAnimationExecutor::SubExecutor
CompositeAnimationExecutor::executorFor(const CompositeAnimationItem& item) const {
    // The item must have a config; callers check that first.
    Type type = item.AnimationConfig->AnimationType;
    IFirstPersonAnimationExecutor* found = controller->GetExecutor(type, HandSideValue);
    if (!found || found == this || type == Type::Composite) { // a composite within itself would never end
        logWarning("[CompositeAnimationExecutor] 未找到类型 {0} 的执行器", nameOf(type));
        return nullptr;
    }
    return found;
}

Request CompositeAnimationExecutor::requestFor(const CompositeAnimationItem& item) const {
    auto request = make<FirstPersonAnimationRequest>();
    request->Config = item.AnimationConfig;
    request->Type = item.AnimationConfig->AnimationType;
    request->Name = item.AnimationConfig->name;
    request->Duration = item.GetEffectiveDuration();
    request->Intensity = item.IntensityMultiplier;
    return request;
}

static HandSide handOf(const CompositeAnimationItem& item) {
    return item.AnimationConfig->Hand == HandSide::Left ? HandSide::Left : HandSide::Right;
}

void CompositeAnimationExecutor::CacheInitialState() {
    // The list is complete before the base class runs, because MovedHands returns it. A composite
    // of the right hand with an enabled item for the left one yields both hands.
    movedHands = {activeSide()};
    if (auto* composite = dynamic_cast<const FirstPersonCompositeAnimationConfig*>(config()))
        for (auto& item : composite->SubAnimations)
            if (item.Enabled && item.AnimationConfig) addOnce(movedHands, handOf(item));
    FirstPersonAnimationExecutorBase::CacheInitialState();
}

void CompositeAnimationExecutor::OnAnimationStart() {
    compositeConfig = dynamic_cast<FirstPersonCompositeAnimationConfig*>(currentRequest->Config.get());
    // Cleared before the type is tested, since Stop below may go through the running items.
    active.clear();
    stopped.clear();
    lastTime = 0;
    if (compositeConfig) return;
    logError("[CompositeAnimationExecutor] 配置不是组合动画类型");
    Stop();
}

void CompositeAnimationExecutor::OnAnimationUpdate(float t) {
    if (!compositeConfig) return;
    // isPlaying alone isn't enough: a listener may have stopped this animation and started another
    // on the same executor, and then only the request differs.
    Request played = currentRequest;
    auto isStopped = [&] { return !isPlaying || currentRequest != played; }; // by a listener
    // An item also counts as over when it was disabled or when the list has become shorter than
    // its index.
    auto isOver = [&](size_t index) { return index >= items().size() || !items()[index].IsInTimeRange(t); };
    if (t < lastTime) stopped.clear(); // the animation has started over
    lastTime = t;
    std::erase_if(stopped, isOver);
    // Old items end before new ones start, because two items of one type share an executor. With
    // punches at 0–0.4 and 0.5–1, a frame that jumps from 0.3 to 0.6 would otherwise stop the
    // second punch along with the first.
    for (size_t i = active.size(); i-- > 0;) {
        if (!isOver(active[i].index)) continue;
        stopItem(active[i], false);
        active.erase(active.begin() + ptrdiff_t(i));
    }
    for (size_t i = 0; i < items().size(); ++i) {
        bool known = std::find(stopped.begin(), stopped.end(), i) != stopped.end() ||
                     std::any_of(active.begin(), active.end(), [i](auto& entry) { return entry.index == i; });
        if (!known && items()[i].AnimationConfig && items()[i].IsInTimeRange(t)) startItem(i, t);
        if (isStopped()) return;
    }
    for (size_t i = 0; i < active.size(); ++i) {
        Active& entry = active[i];
        if (isOver(entry.index)) continue; // a listener has just changed the config
        const CompositeAnimationItem& item = items()[entry.index];
        SubExecutor executor = entry.executor;
        entry.LocalTime = item.GetLocalTime(t);
        entry.BlendWeight = item.GetBlendWeight(entry.LocalTime);
        // An item from 0.2 to 0.6 has the local time 0.5 when the composite is at 0.4. With a
        // PlaybackSpeed of 2 its executor is then already at 1.
        if (auto* base = baseOf(executor)) base->SetProgress(entry.LocalTime * item.PlaybackSpeed);
        executor->Update(); // a listener may stop the composite, which destroys `entry`
        if (isStopped()) return;
    }
}

void CompositeAnimationExecutor::startItem(size_t index, float t) {
    const CompositeAnimationItem& item = items()[index];
    SubExecutor executor = executorFor(item);
    if (!executor) return;
    float local = item.GetLocalTime(t);
    allowReturn(*executor, false);
    // The entry is added before Execute, so that a listener that stops the composite from there
    // finds this item among the running ones.
    active.push_back({index, item.AnimationConfig->AnimationType, executor, local, item.GetBlendWeight(local)});
    // Scripts may have added or enabled the item after CacheInitialState collected the hands.
    addOnce(movedHands, handOf(item));
    executor->Execute(requestFor(item));
}

void CompositeAnimationExecutor::stopItem(const Active& entry, bool forceComplete) {
    // The executor is shared with animations outside the composite, so it gets its return to the
    // rest pose back, but only after it has stopped. In the other order the stop itself could move
    // the hands.
    SubExecutor executor = entry.executor;
    auto* base = baseOf(executor);
    if (forceComplete && base) base->ForceComplete();
    else executor->Stop();
    allowReturn(*executor, true);
}

void CompositeAnimationExecutor::endItems() {
    // The list is emptied first, so a nested call finds nothing left to stop. That happens when
    // Stop ends the items and OnAnimationStop follows.
    for (auto& entry : std::exchange(active, {})) stopItem(entry, false);
}

// --- sub-animations

const CompositeAnimationItem* CompositeAnimationExecutor::GetActiveSubAnimation(int index) const {
    // The index counts the running items in the order they started, not the items of the config.
    // The result is also null if the config has lost the item since.
    if (index < 0 || size_t(index) >= active.size()) return nullptr;
    size_t item = active[size_t(index)].index;
    return item < items().size() ? &items()[item] : nullptr;
}

std::vector<FirstPersonAnimationType> CompositeAnimationExecutor::GetActiveSubAnimationTypes() const {
    std::vector<Type> types;
    // The type was noted at the start, so later changes to the config don't affect it. A type
    // appears once for each running item that has it.
    for (auto& entry : active) types.push_back(entry.type);
    return types;
}

bool CompositeAnimationExecutor::IsSubAnimationPlaying(Type type) const {
    auto types = GetActiveSubAnimationTypes();
    return std::find(types.begin(), types.end(), type) != types.end();
}

bool CompositeAnimationExecutor::StopSubAnimation(Type type, bool forceComplete) {
    bool any = false;
    for (size_t i = active.size(); i-- > 0;) {
        // stopItem can reach listeners that shorten the list, so the index is tested again in each
        // round.
        if (i >= active.size() || active[i].type != type) continue;
        Active entry = active[i];
        active.erase(active.begin() + ptrdiff_t(i));
        // The timeline may still be within the item's range, and without this note the next update
        // would start it again.
        stopped.push_back(entry.index);
        stopItem(entry, forceComplete);
        logInfo("[CompositeAnimationExecutor] 停止子动画: {0}, 强制完成: {1}", nameOf(type), forceComplete);
        any = true;
    }
    return any;
}

int CompositeAnimationExecutor::StopAllActiveSubAnimations(bool forceComplete) {
    auto all = std::exchange(active, {});
    for (size_t i = all.size(); i-- > 0;) {
        stopped.push_back(all[i].index);
        stopItem(all[i], forceComplete);
    }
    logInfo("[CompositeAnimationExecutor] 停止了 {0} 个活跃子动画, 强制完成: {1}", all.size(), forceComplete);
    return int(all.size());
}

FirstPersonAnimationExecutorBase* CompositeAnimationExecutor::GetCurrentSubAnimationExecutor() const {
    // The item that started first wins; executors without the base class are passed over.
    for (auto& entry : active)
        if (auto* base = baseOf(entry.executor)) return base;
    return nullptr;
}

bool CompositeAnimationExecutor::ShouldStopOnHit() const {
    // The running item decides, not the composite's own config. With no item running, a hit
    // doesn't stop the composite.
    auto* current = GetCurrentSubAnimationExecutor();
    return current && current->ShouldStopOnHit();
}

void CompositeAnimationExecutor::Stop() {
    // The items end first, so that none of them still plays while the base class stops the
    // composite.
    if (isPlaying) endItems();
    FirstPersonAnimationExecutorBase::Stop();
}

void CompositeAnimationExecutor::Resume() {
    FirstPersonAnimationExecutorBase::Resume();
    for (auto& entry : active) entry.executor->Resume(); // otherwise the pause would count as elapsed time for them
}

void CompositeAnimationExecutor::PreviewAtProgress(Request request, float progress) {
    auto composite = dynamic_cast<FirstPersonCompositeAnimationConfig*>(request->Config.get());
    if (!composite) return logError("[CompositeAnimationExecutor] 预览配置不是组合动画类型");
    currentRequest = request;
    compositeConfig = composite;
    // The rest pose is taken only if the preview last stood at 0. After any other progress the
    // hands are already displaced, and that pose would be stored as the rest pose.
    if (lastPreviewProgress == 0) CacheInitialState();
    lastPreviewProgress = currentProgress = progress;
    for (auto& item : composite->GetActiveAnimationsAt(progress)) {
        SubExecutor executor = item.AnimationConfig ? executorFor(item) : nullptr;
        if (!executor) continue;
        // The return is switched off just for the preview, then on again, because the executor
        // isn't entered in the list of running items and nothing else would do it.
        allowReturn(*executor, false);
        executor->Reset();
        executor->PreviewAtProgress(requestFor(item), item.GetLocalTime(progress));
        allowReturn(*executor, true);
    }
}

}
