/*
 * Marks a scene object as a seat with a number, initially 0.
 */
#pragma once

#include "engine/scene/component.h"

namespace Hestan {

class Seat : public engine::Component {
public:
    int index = 0;
};

}
