#pragma once

#include "engine/core/maths.h"

#include <vector>

// Converts a reputation to the fill amount of a bar, which has three stages with gaps between them.
struct StarStages {
    float bothEndsGap = 0.02f, middleGap = 0.06f; // fractions of the bar
    // Reputation at the start of the first stage and at the end of each stage.
    std::vector<int> limits{0, 500, 2000, 5000};

    float stage() const { return (1 - 2 * (bothEndsGap + middleGap)) / 3; }
    float filled(int reputation) const {
        for (size_t i = 1; i < limits.size(); ++i) {
            if (limits[i] < reputation) continue;
            float fraction = float(reputation - limits[i - 1]) / float(std::max(limits[i] - limits[i - 1], 1));
            return bothEndsGap + (middleGap + stage()) * float(i - 1) + stage() * fraction;
        }
        return 1;
    }
};
