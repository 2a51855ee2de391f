#pragma once

namespace engine {

class Body;

// A passing body goes through solid objects, and neither it nor what it carries pushes any. Triggers still notice it.
void setPassing(Body& body, bool passes);
bool isPassing(const Body& body);

}
