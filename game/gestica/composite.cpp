#include "game/gestica/composite.h"

#include "engine/reflect/names.h"
#include "engine/scene/lists.h"
#include "game/gestica/controller.h"

#include <algorithm>

using namespace engine;

namespace Gestica {

static FirstPersonAnimationExecutorBase* baseOf(IFirstPersonAnimationExecutor* executor) {
    return dynamic_cast<FirstPersonAnimationExecutorBase*>(executor);
}
// While an item plays, the way back is the composite's business.
static void mayReturn(IFirstPersonAnimationExecutor& executor, bool may) {
    if (auto* base = baseOf(&executor)) base->SetShouldRestoreToInitial(may);
}

CompositeAnimationExecutor::SubExecutor
CompositeAnimationExecutor::executorFor(const CompositeAnimationItem& item) const {
    Type type = item.AnimationConfig->AnimationType;
    IFirstPersonAnimationExecutor* found = m_Controller->GetExecutor(type, HandSideValue);
    if (!found || found == this || type == Type::Composite) { // one inside itself would never end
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
    m_Moved = {activeSide()};
    if (auto* composite = dynamic_cast<const FirstPersonCompositeAnimationConfig*>(config()))
        for (auto& item : composite->SubAnimations)
            if (item.Enabled && item.AnimationConfig) addOnce(m_Moved, handOf(item));
    FirstPersonAnimationExecutorBase::CacheInitialState();
}

void CompositeAnimationExecutor::OnAnimationStart() {
    m_CompositeConfig = dynamic_cast<FirstPersonCompositeAnimationConfig*>(m_CurrentRequest->Config.get());
    m_Active.clear();
    m_Stopped.clear();
    m_LastTime = 0;
    if (m_CompositeConfig) return;
    logError("[CompositeAnimationExecutor] 配置不是组合动画类型");
    Stop();
}

void CompositeAnimationExecutor::OnAnimationUpdate(float t) {
    if (!m_CompositeConfig) return;
    auto isOver = [&](size_t index) { return index >= items().size() || !items()[index].IsInTimeRange(t); };
    if (t < m_LastTime) m_Stopped.clear(); // the next round
    m_LastTime = t;
    std::erase_if(m_Stopped, isOver);
    for (size_t i = m_Active.size(); i-- > 0;) {
        if (!isOver(m_Active[i].index)) continue;
        stopItem(m_Active[i], false);
        m_Active.erase(m_Active.begin() + ptrdiff_t(i));
    }
    for (size_t i = 0; i < items().size(); ++i) {
        bool known = std::find(m_Stopped.begin(), m_Stopped.end(), i) != m_Stopped.end() ||
                     std::any_of(m_Active.begin(), m_Active.end(), [i](auto& entry) { return entry.index == i; });
        if (!known && items()[i].AnimationConfig && items()[i].IsInTimeRange(t)) startItem(i, t);
    }
    for (size_t i = 0; i < m_Active.size(); ++i) {
        Active& entry = m_Active[i];
        if (isOver(entry.index)) continue; // a listener has just changed the config
        const CompositeAnimationItem& item = items()[entry.index];
        SubExecutor executor = entry.executor;
        entry.LocalTime = item.GetLocalTime(t);
        entry.BlendWeight = item.GetBlendWeight(entry.LocalTime);
        if (auto* base = baseOf(executor)) base->SetProgress(entry.LocalTime * item.PlaybackSpeed);
        executor->Update(); // its listeners may stop the whole
    }
}

void CompositeAnimationExecutor::startItem(size_t index, float t) {
    const CompositeAnimationItem& item = items()[index];
    SubExecutor executor = executorFor(item);
    if (!executor) return;
    float local = item.GetLocalTime(t);
    mayReturn(*executor, false);
    m_Active.push_back({index, item.AnimationConfig->AnimationType, executor, local, item.GetBlendWeight(local)});
    addOnce(m_Moved, handOf(item));
    executor->Execute(requestFor(item));
}
void CompositeAnimationExecutor::stopItem(const Active& entry, bool forceComplete) {
    SubExecutor executor = entry.executor;
    auto* base = baseOf(executor);
    if (forceComplete && base) base->ForceComplete();
    else executor->Stop();
    mayReturn(*executor, true);
}
void CompositeAnimationExecutor::endItems() {
    for (auto& entry : std::exchange(m_Active, {})) stopItem(entry, false);
}

// --- parts of it

const CompositeAnimationItem* CompositeAnimationExecutor::GetActiveSubAnimation(int index) const {
    if (index < 0 || size_t(index) >= m_Active.size()) return nullptr;
    size_t item = m_Active[size_t(index)].index;
    return item < items().size() ? &items()[item] : nullptr;
}
std::vector<FirstPersonAnimationType> CompositeAnimationExecutor::GetActiveSubAnimationTypes() const {
    std::vector<Type> types;
    for (auto& entry : m_Active) types.push_back(entry.type);
    return types;
}
bool CompositeAnimationExecutor::IsSubAnimationPlaying(Type type) const {
    auto types = GetActiveSubAnimationTypes();
    return std::find(types.begin(), types.end(), type) != types.end();
}
bool CompositeAnimationExecutor::StopSubAnimation(Type type, bool forceComplete) {
    bool any = false;
    for (size_t i = m_Active.size(); i-- > 0;) {
        if (i >= m_Active.size() || m_Active[i].type != type) continue;
        Active entry = m_Active[i];
        m_Active.erase(m_Active.begin() + ptrdiff_t(i));
        m_Stopped.push_back(entry.index);
        stopItem(entry, forceComplete);
        logInfo("[CompositeAnimationExecutor] 停止子动画: {0}, 强制完成: {1}", nameOf(type), forceComplete);
        any = true;
    }
    return any;
}
int CompositeAnimationExecutor::StopAllActiveSubAnimations(bool forceComplete) {
    auto all = std::exchange(m_Active, {});
    for (size_t i = all.size(); i-- > 0;) {
        m_Stopped.push_back(all[i].index);
        stopItem(all[i], forceComplete);
    }
    logInfo("[CompositeAnimationExecutor] 停止了 {0} 个活跃子动画, 强制完成: {1}", all.size(), forceComplete);
    return int(all.size());
}
FirstPersonAnimationExecutorBase* CompositeAnimationExecutor::GetCurrentSubAnimationExecutor() const {
    for (auto& entry : m_Active)
        if (auto* base = baseOf(entry.executor)) return base;
    return nullptr;
}
bool CompositeAnimationExecutor::ShouldStopOnHit() const {
    auto* current = GetCurrentSubAnimationExecutor();
    return current && current->ShouldStopOnHit();
}

void CompositeAnimationExecutor::Stop() {
    if (m_IsPlaying) endItems();
    FirstPersonAnimationExecutorBase::Stop();
}

void CompositeAnimationExecutor::PreviewAtProgress(Request request, float progress) {
    auto composite = dynamic_cast<FirstPersonCompositeAnimationConfig*>(request->Config.get());
    if (!composite) return logError("[CompositeAnimationExecutor] 预览配置不是组合动画类型");
    m_CurrentRequest = request;
    m_CompositeConfig = composite;
    if (m_LastPreviewProgress == 0) CacheInitialState();
    m_LastPreviewProgress = m_Progress = progress;
    for (auto& item : composite->GetActiveAnimationsAt(progress)) {
        SubExecutor executor = item.AnimationConfig ? executorFor(item) : nullptr;
        if (!executor) continue;
        mayReturn(*executor, false);
        executor->Reset();
        executor->PreviewAtProgress(requestFor(item), item.GetLocalTime(progress));
        mayReturn(*executor, true);
    }
}

}
