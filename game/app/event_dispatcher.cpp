/*
 * Stores an event's arguments as loosely typed values, converts them when they are read, and calls
 * the event's listeners. The listeners are kept in a list that is never changed once it is
 * published: registering and unregistering swap in an altered copy, so `Dispatch` can walk its
 * list without a lock.
 */
#include "game/app/event_dispatcher.h"

#include <charconv>

using namespace engine;

void GameEventArg::SetArg(int index, Value value) {
    if (index < 0) throw Error("an event has no argument {0}", index);
    // Setting argument 3 of an empty list makes four entries; the gaps hold the same default
    // `Value` that `GetArg` returns for an index out of range.
    if (size_t(index) >= mArgList.size()) mArgList.resize(size_t(index) + 1);
    mArgList[size_t(index)] = std::move(value);
}
Value GameEventArg::GetArg(int index) const {
    return index >= 0 && size_t(index) < mArgList.size() ? mArgList[size_t(index)] : Value();
}

// The whole trimmed text has to be a number: " 12 " gives 12, while "12a", an empty text, an
// overflow, "1.5" as an int or "-1" as an unsigned number goes to `wants`. An absent value counts
// as 0.
template <class Number> static Number parsed(const Value& value, const char* wanted) {
    if (value.isNone()) return 0;
    std::string text = trimmed(TypeOf<std::string>::from(value));
    Number number{};
    auto [end, failure] = std::from_chars(text.data(), text.data() + text.size(), number);
    if (failure != std::errc() || end != text.data() + text.size()) wants(wanted, value);
    return number;
}
int GameEventArg::GetArgInt(int index) const { return parsed<int>(GetArg(index), "a whole number"); }
uint32_t GameEventArg::GetArgUint(int index) const { return parsed<uint32_t>(GetArg(index), "a whole number from 0 on"); }
float GameEventArg::GetArgFloat(int index) const { return parsed<float>(GetArg(index), "a number"); }
bool GameEventArg::GetArgBool(int index) const {
    Value value = GetArg(index);
    if (value.isNone() || value.kind() == Value::Kind::Flag) return value.flag();
    std::string text = lowered(trimmed(value.text()));
    if (text != "true" && text != "false") wants("true or false", value);
    return text == "true";
}

void GameEvent::Dispatch() {
    // Holds the list as it is now. A listener that is added or removed during the loop therefore
    // affects only later calls.
    if (auto listeners = mListener.load())
        for (auto& listener : *listeners) listener(mArg);
}

// If another thread publishes first, the exchange fails and loads that list into `present`, and
// the change is made again on a fresh copy. So `change` can run several times and must alter
// nothing but the list it gets.
template <class Change> void GameEvent::replace(const Change& change) {
    std::shared_ptr<const EventListernerType> present = mListener.load(), next;
    do {
        auto copy = present ? std::make_shared<EventListernerType>(*present) : std::make_shared<EventListernerType>();
        change(*copy);
        next = std::move(copy);
    } while (!mListener.compare_exchange_weak(present, next));
}
void GameEvent::RegisterEvent(const EventListener& listener) {
    replace([&](EventListernerType& list) { list.push_back(listener); });
}
void GameEvent::UnRegisterEvent(const EventListener& listener) {
    replace([&](EventListernerType& list) {
        // Removes only the latest equal registration: A, B, A becomes A, B. `base()` points one
        // past a reverse iterator's element, hence the `next`.
        auto last = std::find(list.rbegin(), list.rend(), listener);
        if (last != list.rend()) list.erase(std::next(last).base());
    });
}

DESCRIBE(EventDispatcher, Varnholt::Framework::ServiceBase) {}
