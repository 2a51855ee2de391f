#pragma once

namespace engine {

class Body;

// Within the next step, what a body touches turns it only as if it reached so many metres to all sides.
void turnHeavily(Body& body, float reach);

}
