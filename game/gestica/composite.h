#pragma once

#include "game/gestica/executor.h"

namespace Gestica {

// Plays several animations on one time line, with the executors that its hand has for them.
class CompositeAnimationExecutor : public FirstPersonAnimationExecutorBase {
public:
    using FirstPersonAnimationExecutorBase::FirstPersonAnimationExecutorBase;
    using Type = FirstPersonAnimationType;
    Type AnimationType() const override { return Type::Composite; }

    int GetActiveSubAnimationCount() const { return int(m_Active.size()); }
    const CompositeAnimationItem* GetActiveSubAnimation(int index) const;
    bool IsSubAnimationPlaying(Type type) const;
    virtual std::vector<Type> GetActiveSubAnimationTypes() const;
    // What is stopped stays stopped until its time is over.
    virtual bool StopSubAnimation(Type type, bool forceComplete);
    virtual int StopAllActiveSubAnimations(bool forceComplete);
    FirstPersonAnimationExecutorBase* GetCurrentSubAnimationExecutor() const;

    void Stop() override;
    void PreviewAtProgress(Request request, float progress) override;
    bool ShouldStopOnHit() const override;

protected:
    void OnAnimationStart() override;
    void OnAnimationUpdate(float t) override;
    void OnAnimationComplete() override { endItems(); }
    void OnAnimationStop() override { endItems(); }
    void CacheInitialState() override;
    std::vector<HandSide> MovedHands() const override { return m_Moved; }

private:
    using SubExecutor = engine::Keep<IFirstPersonAnimationExecutor>;
    struct Active {
        size_t index; // of the item in the config, which a script may change meanwhile
        Type type;
        SubExecutor executor;
        float LocalTime, BlendWeight;
    };
    const std::vector<CompositeAnimationItem>& items() const { return m_CompositeConfig->SubAnimations; }
    SubExecutor executorFor(const CompositeAnimationItem& item) const; // none, with a warning, when nothing plays it
    Request requestFor(const CompositeAnimationItem& item) const;
    void startItem(size_t index, float t);
    void stopItem(const Active& entry, bool forceComplete);
    void endItems();

    engine::Keep<FirstPersonCompositeAnimationConfig> m_CompositeConfig;
    std::vector<Active> m_Active;
    std::vector<size_t> m_Stopped; // before their time was over
    std::vector<HandSide> m_Moved;
    float m_LastTime = 0;
};

}
