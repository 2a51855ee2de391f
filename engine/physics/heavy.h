#pragma once

namespace engine {

class Body;

// In the next step, contacts and joints turn the body only as much as one with this radius of gyration in metres.
void setMinInertiaRadius(Body& body, float reach);

}
