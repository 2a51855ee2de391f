#pragma once

#include "engine/scene/component.h"

// On an element that stays pressed until the trigger is let go, wherever the pointer's ray has gone.
class LongPointerPress : public engine::Component {};
