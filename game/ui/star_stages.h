#pragma once

#include "engine/core/maths.h"

#include <vector>

// A bar of three stages with gaps between them: how far it is filled at so much reputation.
struct StarStages {
    float bothEndsGap = 0.02f, middleGap = 0.06f; // parts of the bar
    std::vector<int> limits{0, 500, 2000, 5000};  // the start of the first stage, and the end of each

    float stage() const { return (1 - 2 * (bothEndsGap + middleGap)) / 3; }
    float filled(int reputation) const {
        for (size_t i = 1; i < limits.size(); ++i) {
            if (limits[i] < reputation) continue;
            float part = float(reputation - limits[i - 1]) / float(std::max(limits[i] - limits[i - 1], 1));
            return bothEndsGap + (middleGap + stage()) * float(i - 1) + stage() * part;
        }
        return 1;
    }
};
// So much nearer to its goal.
inline float steppedTo(float now, float goal, float step) {
    return std::abs(goal - now) < step ? goal : now + (goal > now ? step : -step);
}
