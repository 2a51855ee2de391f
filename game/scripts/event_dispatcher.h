#pragma once

#include "game/base/mono_singleton.h"

// What an event brings along; it stays from one raise to the next.
class GameEventArg {
public:
    std::vector<engine::Value> mArgList;

    void SetArg(int index, engine::Value value); // the list grows as far as needed
    engine::Value GetArg(int index) const;       // none beyond the end
    template <class T> T GetArg(int index) const {
        engine::Value value = GetArg(index);
        return value.isNone() ? T{} : engine::TypeOf<T>::from(value);
    }
    // These take numbers and texts alike, and fail for a text that is no such thing.
    int GetArgInt(int index) const;
    uint32_t GetArgUint(int index) const;
    float GetArgFloat(int index) const;
    bool GetArgBool(int index) const;
};

// Hears an event. Copies are the same listener: keep one to take it off again.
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
    void Dispatch(); // the first listener that fails ends it
    void RegisterEvent(const EventListener& listener);
    void UnRegisterEvent(const EventListener& listener); // the last one, if it is there several times
    void SetArg(int index, engine::Value value) { mArg.SetArg(index, std::move(value)); }
    GameEventArg& GetEventArg() { return mArg; }

private:
    // Lists never change, they are replaced: a raise keeps to its own, and threads may register side by side.
    using EventListernerType = std::vector<EventListener>;
    template <class Change> void replace(const Change& change);
    GameEventArg mArg;
    std::atomic<std::shared_ptr<const EventListernerType>> mListener;
};

// Events among compiled code, by number. Scripts have no part in them.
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
