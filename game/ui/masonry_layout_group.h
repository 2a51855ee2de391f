#pragma once

#include "engine/ui/layout.h"

// Packs children of different sizes into a grid of equal cells. Each child takes as many whole cells as it needs, at
// the first free position.
class MasonryLayoutGroup : public engine::LayoutGroup {
public:
    int TargetCellsWide = 5;             // columns
    float TargetCellAspect = 1.7777778f; // height of a cell divided by its width
    float Spacing = 8;

    void SetLayout();
    void measure(int) override {}
    void arrange(int) override { SetLayout(); } // called for each axis, because the heights depend on the widths

private:
    Settings settings() const override;
};
