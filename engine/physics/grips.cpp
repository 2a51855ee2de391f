#include "engine/physics/solver.h"

#include <algorithm>
#include <cmath>

// Feet, and whatever else of a jointed body touches something.
//
// Going through contacts and joints by turns, a light foot and the heavy body above it pass what is wrong to and fro,
// and each round takes only a small part of it away. So it is worked out first how each grip answers to a push on the
// others, with all that hangs together. Then the grips are solved among themselves, and the joints follow at once.
namespace engine {

constexpr float fine = 3e-5f; // metres or radians a second

// Says whether it came all the way.
bool IslandSolver::settleGrips() {
    constexpr size_t most = 120; // grips; beyond it rounds cost less
    auto isScaled = [this](int i) { return rows[size_t(i)].isScaled; };
    if (!blockCount || std::any_of(single.begin(), single.end(), isScaled)) return false;
    solveBlocks();
    gatherTouching();
    idle = single;
    for (int tries = 0; tries < 4; ++tries) {
        size_t former = tries ? grips.size() : 0;
        gatherLimits();
        if (grips.size() == former) return true;
        if (grips.size() > most) return false;
        findAnswers();
        if (!allGiveWay()) return false;
        solveGrips();
        solveBlocks();
    }
    return false;
}

void IslandSolver::gatherTouching() {
    touching.clear(), friction.clear(), grips.clear();
    for (const ContactPairs& four : pairs)
        for (size_t i = four.first; i < four.first + size_t(four.room); ++i)
            for (int lane = 0; lane < four.count; ++lane) {
                const ContactPoints& point = points[i];
                if (!point.source[lane]) continue;
                friction.push_back(point.friction[lane]);
                for (int k : {0, 1, 2}) {
                    auto take = [lane](const Wide& v) { return btVector3(v.x[lane], v.y[lane], v.z[lane]); };
                    JointRow& row = touching.emplace_back();
                    row.a = four.a[lane], row.b = four.b[lane];
                    const SolverBody &a = bodies[size_t(row.a)], &b = bodies[size_t(row.b)];
                    row.along = take(point.axes[k]);
                    row.turnA = take(point.armA).cross(row.along);
                    row.turnB = -take(point.armB).cross(row.along);
                    row.pushA = row.along * a.lightness;
                    row.pushB = -row.along * b.lightness;
                    row.spinA = a.spin * row.turnA;
                    row.spinB = b.spin * row.turnB;
                    row.inverse = point.inverse[k][lane];
                    row.target = point.speed.wanted[k][lane];
                    row.impulse = point.speed.impulse[k][lane];
                }
            }
    for (JointRow& row : touching) grips.push_back(&row);
}
// Most limits are not reached, and most muscles are as strong as they have to be.
void IslandSolver::gatherLimits() {
    std::erase_if(idle, [this](int i) {
        JointRow& row = rows[size_t(i)];
        float wanted = std::clamp(row.impulse + missing(row) * row.inverse, row.least, row.most);
        if (row.impulse == 0 && std::abs(wanted) <= fine * row.inverse) return false;
        grips.push_back(&row);
        return true;
    });
}

static void add(float* to, const float* what, float times, size_t width) {
    for (size_t i = 0; i < width; i += 4)
        reinterpret_cast<Four&>(to[i]) += reinterpret_cast<const Four&>(what[i]) * times;
}

void IslandSolver::findAnswers() {
    size_t count = grips.size();
    width = (count + 3) / 4 * 4;
    answers.assign(count * width, 0);
    for (size_t i = 0; i < count; ++i) {
        for (size_t k = 0; k <= i; ++k)
            if (shareBody(*grips[i], *grips[k])) answers[i * width + k] = answerOf(*grips[i], *grips[k]);
        answers[i * width + i] += grips[i]->softness;
    }
    // The joints take a share of each push: one on a foot is felt along the leg, and hardly in the hands.
    for (size_t i = 0; i < blockCount; ++i) {
        const JointBlock& block = blocks[i];
        size_t lines = block.rows.size();
        felt.assign(lines * width, 0);
        for (size_t joint = 0; joint + 1 < block.joints.size(); ++joint)
            for (size_t k = 0; k < count; ++k) {
                size_t begin = size_t(block.joints[joint]), end = size_t(block.joints[joint + 1]);
                if (!shareBody(rows[size_t(block.rows[begin])], *grips[k])) continue;
                for (size_t line = begin; line < end; ++line)
                    felt[line * width + k] = answerOf(rows[size_t(block.rows[line])], *grips[k]);
            }
        for (size_t line = 0; line < lines; ++line) {
            const double* factors = &block.lower[line * lines];
            float* here = &felt[line * width];
            for (size_t k = size_t(block.first[line]); k < line; ++k)
                if (factors[k] != 0) add(here, &felt[k * width], float(-factors[k]), width);
            for (size_t k = 0; k < width; k += 4) reinterpret_cast<Four&>(here[k]) *= float(factors[line]);
            for (size_t k = 0; k < count; ++k)
                if (here[k] != 0) add(&answers[k * width], here, -here[k], k + 1);
        }
    }
    for (size_t i = 0; i < count; ++i)
        for (size_t k = i + 1; k < width; ++k)
            answers[i * width + k] = k < count ? answers[k * width + i] : 0; // both ways alike
}

// What a hand holds fast has nowhere to go when it meets a wall: no impulse settles that, and only rounds keep it
// moderate.
bool IslandSolver::allGiveWay() const {
    for (size_t i = 0; i < grips.size(); ++i)
        if (!(answers[i * width + i] * grips[i]->inverse > 1e-4f)) return false; // of how it would give way alone
    return true;
}

void IslandSolver::solveGrips() {
    constexpr int mostRounds = 100;
    size_t count = grips.size();
    wrong.assign(width, 0), impulses.assign(width, 0);
    for (size_t i = 0; i < count; ++i) wrong[i] = missing(*grips[i]), impulses[i] = grips[i]->impulse;
    courses.assign(width / 2, {});
    float most = 0, lastSize = 0;
    auto resistance = [this](size_t i) { return answers[i * width + i]; };
    auto change = [&](size_t i, float wanted) {
        float by = wanted - std::exchange(impulses[i], wanted);
        if (by == 0) return;
        most = std::max(most, std::abs(by) * resistance(i));
        add(wrong.data(), &answers[i * width], -by, width);
    };
    for (int round = 0; round < mostRounds; ++round) {
        most = 0;
        for (size_t i = touching.size(); i < count; ++i)
            change(i, std::clamp(impulses[i] + wrong[i] / resistance(i), grips[i]->least, grips[i]->most));
        for (size_t i = 0; i < touching.size(); i += 3) {
            change(i, std::max(impulses[i] + wrong[i] / resistance(i), 0.0f));
            // What slides is slowed the way that single rounds slow it.
            float inverseX = touching[i + 1].inverse, inverseY = touching[i + 2].inverse;
            float pace = 1 / std::max(inverseX * resistance(i + 1), inverseY * resistance(i + 2));
            float x = impulses[i + 1] + wrong[i + 1] * inverseX * pace,
                  y = impulses[i + 2] + wrong[i + 2] * inverseY * pace;
            float grip = friction[i / 3] * impulses[i], pull = std::sqrt(x * x + y * y),
                  share = pull > grip ? grip / pull : 1;
            change(i + 1, x * share);
            change(i + 2, y * share);
        }
        if (most < fine) break;
        if (round + 1 < mostRounds) hastenGrips(round == 0, lastSize);
    }
    for (size_t i = 0; i < count; ++i) apply(*grips[i], impulses[i] - grips[i]->impulse);
    size_t next = 0;
    for (const ContactPairs& four : pairs)
        for (size_t i = four.first; i < four.first + size_t(four.room); ++i)
            for (int lane = 0; lane < four.count; ++lane)
                if (points[i].source[lane])
                    for (int k : {0, 1, 2}) points[i].speed.impulse[k][lane] = touching[next++].impulse;
}
// The corners of a foot know nearly the same, and agree slowly. So they go on along their way, as `hasten` does.
void IslandSolver::hastenGrips(bool isFirst, float& lastSize) {
    Four sizes{};
    for (size_t i = 0; i < width; i += 4) {
        Four step = reinterpret_cast<Four&>(impulses[i]) - courses[i / 4].last;
        sizes += step * step;
    }
    float size = sum(sizes) + sizes[3], share = !isFirst && size < lastSize ? size / lastSize : 0;
    lastSize = isFirst ? 0 : size;
    auto goOn = [&](float* now, Course& course) {
        Four &here = reinterpret_cast<Four&>(*now), more = course.way * share;
        course.way = isFirst ? Four{} : here - course.last + more;
        course.last = here += more;
    };
    for (size_t i = 0; i < width; i += 4) goOn(&impulses[i], courses[i / 4]), goOn(&wrong[i], courses[(width + i) / 4]);
}

}
