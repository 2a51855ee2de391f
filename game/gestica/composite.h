#pragma once

#include "game/gestica/executor.h"

namespace Gestica {

// Plays several animations on one timeline, each with the hand's executor for its type.
class CompositeAnimationExecutor : public FirstPersonAnimationExecutorBase {
public:
    using FirstPersonAnimationExecutorBase::FirstPersonAnimationExecutorBase;
    using Type = FirstPersonAnimationType;
    Type AnimationType() const override { return Type::Composite; }

    int GetActiveSubAnimationCount() const { return int(active.size()); }
    const CompositeAnimationItem* GetActiveSubAnimation(int index) const;
    bool IsSubAnimationPlaying(Type type) const;
    virtual std::vector<Type> GetActiveSubAnimationTypes() const;
    // A stopped animation doesn't start again until the composite is played from the beginning.
    virtual bool StopSubAnimation(Type type, bool forceComplete);
    virtual int StopAllActiveSubAnimations(bool forceComplete);
    FirstPersonAnimationExecutorBase* GetCurrentSubAnimationExecutor() const;

    void Stop() override;
    void Resume() override;
    void PreviewAtProgress(Request request, float progress) override;
    bool ShouldStopOnHit() const override;

protected:
    void OnAnimationStart() override;
    void OnAnimationUpdate(float t) override;
    void OnAnimationComplete() override { endItems(); }
    void OnAnimationStop() override { endItems(); }
    void CacheInitialState() override;
    std::vector<HandSide> MovedHands() const override { return movedHands; }

private:
    using SubExecutor = engine::Keep<IFirstPersonAnimationExecutor>;
    struct Active {
        size_t index; // index of the item in the config, which scripts may change during playback
        Type type;
        SubExecutor executor;
        float LocalTime, BlendWeight;
    };
    const std::vector<CompositeAnimationItem>& items() const { return compositeConfig->SubAnimations; }
    SubExecutor executorFor(const CompositeAnimationItem& item) const; // null if there is no executor; logs a warning
    Request requestFor(const CompositeAnimationItem& item) const;
    void startItem(size_t index, float t);
    void stopItem(const Active& entry, bool forceComplete);
    void endItems();

    engine::Keep<FirstPersonCompositeAnimationConfig> compositeConfig;
    std::vector<Active> active;
    std::vector<size_t> stopped; // indices of items that were stopped before their end
    std::vector<HandSide> movedHands;
    float lastTime = 0;
};

}
