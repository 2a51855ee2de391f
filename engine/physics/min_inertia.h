#pragma once

namespace engine {

class Body;

// In the next step, the body resists rotation as if its radius of gyration were at least this many metres.
void setMinInertiaRadius(Body& body, float radius);

}
