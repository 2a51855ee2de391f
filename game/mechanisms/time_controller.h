/*
 * Declares a component that slows game time and physics steps together, either by its own input
 * check or through calls of `SlowTime` and `ResumeTime`.
 */
#pragma once

#include "engine/audio/source.h"
#include "engine/input/action.h"

namespace Hestan {

// Slows the whole game down while its button is held.
class TimeController : public engine::Component {
public:
    // Values up to 0.0001 stop time completely, and those above 100 count as 100.
    float SlowTimeScale = 0.5f;
    bool YKeySlowsTime = true;
    engine::Keep<engine::InputAction> SlowTimeAction;
    engine::Keep<engine::AudioClip> SlowTimeClip, SpeedupTimeClip;
    bool SetFixedDelta = false; // true: one physics step per displayed frame
    bool CheckInput = true;
    // Acts like a button that is held, but only while `CheckInput` is true.
    bool ForceTimeScale = false;

    bool TimeSlowing() const { return slowingTime; }
    void SlowTime();
    void ResumeTime();
    virtual bool SlowTimeInputDown();
    void onCreate() override;
    void onStart() override;
    void onFrame() override;
    void onDisable() override;

private:
    void playSound(engine::AudioClip* clip);
    void setPace(float scale);
    engine::Routine resumeTimeRoutine();
    engine::Ref<engine::AudioSource> audioSource;
    // The physics step at normal pace, from which slowed steps are calculated.
    float originalFixedDelta = 0.02f; // seconds
    bool slowingTime = false;
    // Set only while the return to normal pace is pending.
    engine::Keep<engine::RunningRoutine> resumeRoutine;
};

}
