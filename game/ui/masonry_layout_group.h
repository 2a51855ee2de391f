#pragma once

#include "engine/ui/layout.h"

// Packs children of different sizes into columns of the same width: each takes whole cells, and the first free place.
class MasonryLayoutGroup : public engine::LayoutGroup {
public:
    int TargetCellsWide = 5;             // columns
    float TargetCellAspect = 1.7777778f; // a cell's height for its width
    float Spacing = 8;

    void SetLayout();
    void measure(int) override {}
    void arrange(int) override { SetLayout(); } // heights follow from the widths of the first time

private:
    Settings settings() const override;
};
