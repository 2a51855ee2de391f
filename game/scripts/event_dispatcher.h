#pragma once

#include "game/base/mono_singleton.h"

// The arguments of an event. They are kept between dispatches.
class GameEventArg {
public:
    std::vector<engine::Value> mArgList;

    void SetArg(int index, engine::Value value); // extends the list if necessary
    engine::Value GetArg(int index) const;       // an empty value beyond the end
    template <class T> T GetArg(int index) const {
        engine::Value value = GetArg(index);
        return value.isNone() ? T{} : engine::TypeOf<T>::from(value);
    }
    // The following getters also convert texts. They throw if the value can't be converted.
    int GetArgInt(int index) const;
    uint32_t GetArgUint(int index) const;
    float GetArgFloat(int index) const;
    bool GetArgBool(int index) const;
};

// A callback for an event. Copies count as the same listener: keep one to unregister it.
class EventListener {
public:
    using Call = std::function<void(GameEventArg&)>;
    EventListener(Call call) : call(std::make_shared<const Call>(std::move(call))) {}
    void operator()(GameEventArg& argument) const { (*call)(argument); }
    bool operator==(const EventListener&) const = default;

private:
    std::shared_ptr<const Call> call;
};

class GameEvent {
public:
    void Dispatch(); // stops at the first listener that throws
    void RegisterEvent(const EventListener& listener);
    void UnRegisterEvent(const EventListener& listener); // removes only the last of several registrations
    void SetArg(int index, engine::Value value) { mArg.SetArg(index, std::move(value)); }
    GameEventArg& GetEventArg() { return mArg; }

private:
    // Lists are replaced, never changed, so that other threads can register listeners, also during a dispatch.
    using EventListernerType = std::vector<EventListener>;
    template <class Change> void replace(const Change& change);
    GameEventArg mArg;
    std::atomic<std::shared_ptr<const EventListernerType>> mListener;
};

// Numbered events between compiled components. Scripts can't use them.
class EventDispatcher : public Varnholt::Framework::MonoSingleton<EventDispatcher> {
public:
    GameEvent& GetEvent(int id) { return mEvents[id]; }
    GameEventArg& GetEventArg(int id) { return GetEvent(id).GetEventArg(); }
    void Dispatch(int id) { GetEvent(id).Dispatch(); }
    void Register(int id, const EventListener& onCallBack) { GetEvent(id).RegisterEvent(onCallBack); }
    void UnRegister(int id, const EventListener& onCallBack) { GetEvent(id).UnRegisterEvent(onCallBack); }
    void onDestroy() override { mEvents.clear(); }

private:
    std::map<int, GameEvent> mEvents;
};
