#include "engine/reflect/awaitable.h"

#include "engine/reflect/describe.h"

DESCRIBE(engine::Awaitable, engine::Object) {
    property<&Self::isDone>("isDone");
    property<&Self::failure>("failure");
    property<&Self::result>("result");
    method<&Self::onDone>("OnDone");
}
