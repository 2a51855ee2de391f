#pragma once

#include "engine/scene/component.h"

// What a control can do for a view-model. An adapter wraps a control and has one or more of these roles; the functions
// in them are the view-model's.
namespace Orvane {

// Shows a value. It is there to be written: reading it gives none.
struct DataConsumer {
    virtual ~DataConsumer() = default;
    engine::Value unread() const { return {}; }
};
template <class T> struct Shows : DataConsumer { virtual void setValue(const T& value) = 0; };

// Tells what the player has entered.
struct DataProducer {
    virtual ~DataProducer() = default;
};
template <class T> struct Gives : DataProducer { engine::Callback<void(T)> OnValueChange; };

// Tells what the player has done.
struct EventEmitter {
    virtual ~EventEmitter() = default;
};
struct ClickEmitter : EventEmitter {
    engine::Callback<void()> OnAction;
};
struct ToggleEmitter : EventEmitter {
    engine::Callback<void(bool)> OnAction; // whether it is on now
};
struct ProcessEmitter : EventEmitter {
    engine::Callback<void(float)> OnAction; // the new value
};

}
