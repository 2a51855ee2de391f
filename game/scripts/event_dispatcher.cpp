#include "game/scripts/event_dispatcher.h"

#include <cmath>

using namespace engine;

void GameEventArg::SetArg(int index, Value value) {
    if (index < 0) throw Error("an event has no argument {0}", index);
    if (size_t(index) >= mArgList.size()) mArgList.resize(size_t(index) + 1);
    mArgList[size_t(index)] = std::move(value);
}

Value GameEventArg::GetArg(int index) const {
    return index >= 0 && size_t(index) < mArgList.size() ? mArgList[size_t(index)] : Value();
}

static double numberOf(const Value& value, double least, double most) {
    double number = 0;
    if (value.isNone()) return 0;
    if (!parseNumber(TypeOf<std::string>::from(value), number) || number < least || number > most)
        wants("a number", value);
    return number;
}

static int64_t wholeOf(const Value& value, double least, double most) {
    double number = numberOf(value, least, most);
    if (number != std::floor(number)) wants("a whole number", value);
    return int64_t(number);
}

int GameEventArg::GetArgInt(int index) const { return int(wholeOf(GetArg(index), INT32_MIN, INT32_MAX)); }
uint32_t GameEventArg::GetArgUint(int index) const { return uint32_t(wholeOf(GetArg(index), 0, UINT32_MAX)); }
float GameEventArg::GetArgFloat(int index) const { return float(numberOf(GetArg(index), -HUGE_VAL, HUGE_VAL)); }

bool GameEventArg::GetArgBool(int index) const {
    Value value = GetArg(index);
    if (value.isNone() || value.kind() == Value::Kind::Flag) return value.flag();
    std::string text = lowered(trimmed(value.text()));
    if (text != "true" && text != "false") wants("true or false", value);
    return text == "true";
}

void GameEvent::Dispatch() {
    if (auto listeners = mListener.load())
        for (auto& listener : *listeners) listener(mArg);
}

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
        auto last = std::find(list.rbegin(), list.rend(), listener);
        if (last != list.rend()) list.erase(std::next(last).base());
    });
}

DESCRIBE(EventDispatcher, Varnholt::Framework::ServiceBase) {}
