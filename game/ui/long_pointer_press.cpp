/*
 * Registers a marker component that adds no fields or methods.
 */
#include "game/ui/long_pointer_press.h"

DESCRIBE(LongPointerPress, engine::Component) {}
