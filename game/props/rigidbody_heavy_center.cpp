/*
 * Describes the marker's settings to the engine, without behaviour of its own.
 */
#include "game/props/rigidbody_heavy_center.h"

using namespace engine;
DESCRIBE(RigidbodyHeavyCenter, Component) { FIELDS(gizmoColor, sphereSize, axisLength); }
