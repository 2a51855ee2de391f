#pragma once

#include "engine/ui/rectangle.h"

// Gives the children of a panel the size that they want, and the panel that of the largest one. Panels of the same kind
// below it go along.
class DynamicWidth : public engine::Component {
public:
    float padding = 10;
    float maxWidth = std::numeric_limits<float>::max();
    float minWidth = 32;
    std::vector<engine::Ref<engine::SceneObject>> blackList; // these stay as they are, and do not count
    engine::Ref<engine::Rectangle> rectTransform;

    void UpdateWidth();
    void UpdateHeight();
    void UpdateSize();
    void onCreate() override;

private:
    template <class Call> std::array<float, 2> fit(Call&& fitOne);
};
