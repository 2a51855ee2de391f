#pragma once

#include "engine/scene/component.h"

// Roles that a control can have for a view-model. An adapter wraps a control and has one or more of these roles. The
// view-model sets the callbacks in them.
namespace Orvane {

// Displays a value of the view-model. The value can only be written; reading it returns nil.
struct DataConsumer {
    virtual ~DataConsumer() = default;
    engine::Value writeOnly() const { return {}; }
};
template <class T> struct ConsumerOf : DataConsumer { virtual void setValue(const T& value) = 0; };

// Reports a value that the player has entered.
struct DataProducer {
    virtual ~DataProducer() = default;
};
template <class T> struct ProducerOf : DataProducer { engine::Callback<void(T)> OnValueChange; };

// Reports an action of the player.
struct EventEmitter {
    virtual ~EventEmitter() = default;
};
struct ClickEmitter : EventEmitter {
    engine::Callback<void()> OnAction;
};
struct ToggleEmitter : EventEmitter {
    engine::Callback<void(bool)> OnAction; // receives whether the toggle is on
};
struct ProcessEmitter : EventEmitter {
    engine::Callback<void(float)> OnAction; // receives the new value
};

}
