/*
 * Declares a component that writes a smoothed frame rate to its own object's label.
 */
#pragma once

#include "engine/ui/label.h"

namespace Hestan {

class FPSText : public engine::Component {
public:
    void onStart() override { text = object().get<engine::Label>(); }
    void onFrame() override;

private:
    engine::Ref<engine::Label> text;
    float deltaTime = 0; // seconds, smoothed
};

}
