#include "engine/reflect/awaitable.h"

#include "engine/reflect/describe.h"

DESCRIBE(engine::Awaitable, engine::Object) {
    PROPERTIES(isDone, failure, result);
    method<&Self::onDone>("OnDone");
}
