#pragma once

namespace engine {

class Body;

// A body that passes meets nothing solid: it goes through things, and neither it nor what it carries pushes any.
// Triggers see it as always.
void setPassing(Body& body, bool passes);
bool isPassing(const Body& body);

}
