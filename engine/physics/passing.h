#pragma once

namespace engine {

class Body;

// A passing body, with all bodies below it in the scene, goes through solid objects without pushing them. Triggers
// still report it.
void setPassing(Body& body, bool passes);
bool isPassing(const Body& body);

}
