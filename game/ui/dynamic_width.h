#pragma once

#include "engine/ui/rectangle.h"

// Resizes the children of a panel to their preferred size, and the panel to its largest child. Children with this
// component first do the same.
class DynamicWidth : public engine::Component {
public:
    float padding = 10;
    float maxWidth = std::numeric_limits<float>::max(); // no effect; scripts and content may set it
    float minWidth = 32;
    std::vector<engine::Ref<engine::SceneObject>> blackList; // ignored children
    engine::Ref<engine::Rectangle> rectTransform;

    void UpdateWidth();
    void UpdateHeight();
    void UpdateSize();
    void onCreate() override;

private:
    template <class Call> std::array<float, 2> fit(Call&& fitOne);
};
