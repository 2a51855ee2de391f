/*
 * Places children on a grid whose cell size follows from the width of the rectangle. Each
 * preferred size becomes a number of whole cells, and a scan from the top left finds the first
 * free block for it. The block is marked before the next child is placed, so the order of the list
 * decides the result, and small children can fill gaps further up.
 */
#include "game/ui/masonry_layout_group.h"

#include <cmath>

using namespace engine;

MasonryLayoutGroup::Settings MasonryLayoutGroup::settings() const {
    Settings all = LayoutGroup::settings();
    all[5] = float(TargetCellsWide), all[6] = TargetCellAspect, all[7] = Spacing;
    return all;
}

// A length of 130 with cells of 50 is 2.6 and gives 3 cells. A cell size of zero gives no finite
// number and therefore 1.
static int cellsFor(float length, float cell, int most) {
    double cells = roundEven(double(length / cell));
    return std::isfinite(cells) ? int(std::clamp(cells, 1.0, double(most))) : 1;
}

void MasonryLayoutGroup::SetLayout() {
    if (TargetCellsWide <= 0) TargetCellsWide = 1;
    int columns = TargetCellsWide;
    float width =
        (object().getOrAdd<Rectangle>().size().x - padding.along(0) - Spacing * float(columns - 1)) / float(columns);
    float height = width * TargetCellAspect;
    std::vector<bool> inUse; // cells row by row; those beyond the end are free
    auto isFree = [&](int column, int row, int wide, int high) {
        for (int r = row; r < row + high; ++r)
            for (int c = column; c < column + wide; ++c)
                if (size_t cell = size_t(r * columns + c); cell < inUse.size() && inUse[cell]) return false;
        return true;
    };
    // Includes the gaps inside the block: two cells of 100 with a spacing of 8 are 208 long.
    auto length = [&](float cell, int count) { return cell * float(count) + Spacing * float(count - 1); };
    for (Rectangle* child : list) {
        int wide = cellsFor(engine::layoutSize(child->object(), 0).preferred, width, columns);
        int high = cellsFor(engine::layoutSize(child->object(), 1).preferred, height, 10);
        int column = 0, row = 0;
        // This ends because `wide` is at most `columns` and rows beyond the end of `inUse` are
        // free.
        while (!isFree(column, row, wide, high))
            if (++column + wide > columns) column = 0, ++row;
        // Never shrinks, since a child that fills a gap can end above the last row.
        inUse.resize(std::max(inUse.size(), size_t((row + high) * columns)));
        for (int r = row; r < row + high; ++r) std::fill_n(inUse.begin() + r * columns + column, wide, true);
        place(*child, 0, (width + Spacing) * float(column) + padding.left, length(width, wide));
        place(*child, 1, (height + Spacing) * float(row) + padding.top, length(height, high));
    }
}

DESCRIBE(MasonryLayoutGroup, engine::LayoutGroup) { FIELDS(TargetCellsWide, TargetCellAspect, Spacing); }
