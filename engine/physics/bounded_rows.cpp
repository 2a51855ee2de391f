#include "engine/physics/solver.h"

#include <algorithm>
#include <cmath>

// Solves the contacts of jointed bodies, such as the feet of a figure, together with the joints.
//
// If contacts and joints were solved in turn, each iteration would remove only a small part of the error between a
// light foot and the heavy body above it. So the joint blocks are eliminated first (Schur complement): the matrix
// `schur` contains how each bounded row (a contact, or a joint at its limit) responds to an impulse on any other,
// joints included. Then the bounded rows are solved among themselves, and the joints follow directly.
namespace engine {

constexpr float convergenceTolerance = 3e-5f; // metres or radians per second

// Returns true when the solution is exact.
bool IslandSolver::solveBoundedRows() {
    constexpr size_t maxRows = 120; // with more rows, plain iterations are faster
    auto isScaled = [this](int i) { return rows[size_t(i)].hasMassScale; };
    if (!blockCount || std::any_of(singleRows.begin(), singleRows.end(), isScaled)) return false;
    solveBlocks();
    gatherContactRows();
    inactiveRows = singleRows;
    for (int tries = 0; tries < 4; ++tries) {
        size_t previousCount = tries ? boundedRows.size() : 0;
        gatherActiveLimits();
        if (boundedRows.size() == previousCount) return true;
        if (boundedRows.size() > maxRows) return false;
        buildSchurComplement();
        if (!canAllMove()) return false;
        solveSchurComplement();
        solveBlocks();
    }
    return false;
}

void IslandSolver::gatherContactRows() {
    contactRows.clear(), friction.clear(), boundedRows.clear();
    for (const ContactBatch& batch : batches)
        for (size_t i = batch.firstPoint; i < batch.firstPoint + size_t(batch.maxPoints); ++i)
            for (int lane = 0; lane < batch.count; ++lane) {
                const BatchPoint& point = points[i];
                if (!point.source[lane]) continue;
                friction.push_back(point.friction[lane]);
                for (int k : {0, 1, 2}) {
                    auto take = [lane](const Wide& v) { return btVector3(v.x[lane], v.y[lane], v.z[lane]); };
                    JointRow& row = contactRows.emplace_back();
                    row.a = batch.a[lane], row.b = batch.b[lane];
                    const SolverBody &a = bodies[size_t(row.a)], &b = bodies[size_t(row.b)];
                    row.axis = take(point.axes[k]);
                    row.angularA = take(point.armA).cross(row.axis);
                    row.angularB = -take(point.armB).cross(row.axis);
                    row.linearResponseA = row.axis * a.inverseMass;
                    row.linearResponseB = -row.axis * b.inverseMass;
                    row.angularResponseA = a.inverseInertia * row.angularA;
                    row.angularResponseB = b.inverseInertia * row.angularB;
                    row.effectiveMass = point.effectiveMass[k][lane];
                    row.target = point.velocity.target[k][lane];
                    row.impulse = point.velocity.impulse[k][lane];
                }
            }
    for (JointRow& row : contactRows) boundedRows.push_back(&row);
}

// Adds the joint rows that are at a limit or use their full force. Most rows never do.
void IslandSolver::gatherActiveLimits() {
    std::erase_if(inactiveRows, [this](int i) {
        JointRow& row = rows[size_t(i)];
        float wanted = std::clamp(row.impulse + residual(row) * row.effectiveMass, row.minImpulse, row.maxImpulse);
        if (row.impulse == 0 && std::abs(wanted) <= convergenceTolerance * row.effectiveMass) return false;
        boundedRows.push_back(&row);
        return true;
    });
}

static void add(float* to, const float* what, float times, size_t width) {
    for (size_t i = 0; i < width; i += 4)
        reinterpret_cast<Four&>(to[i]) += reinterpret_cast<const Four&>(what[i]) * times;
}

void IslandSolver::buildSchurComplement() {
    size_t count = boundedRows.size();
    stride = (count + 3) / 4 * 4;
    schur.assign(count * stride, 0);
    for (size_t i = 0; i < count; ++i) {
        for (size_t k = 0; k <= i; ++k)
            if (shareBody(*boundedRows[i], *boundedRows[k]))
                schur[i * stride + k] = coupling(*boundedRows[i], *boundedRows[k]);
        schur[i * stride + i] += boundedRows[i]->softness;
    }
    // Subtracts the part of each impulse that the joints absorb: an impulse on a foot moves the leg, but hardly the
    // hands.
    for (size_t i = 0; i < blockCount; ++i) {
        const JointBlock& block = blocks[i];
        size_t lines = block.rows.size();
        blockCoupling.assign(lines * stride, 0);
        for (size_t joint = 0; joint + 1 < block.jointStarts.size(); ++joint)
            for (size_t k = 0; k < count; ++k) {
                size_t begin = size_t(block.jointStarts[joint]), end = size_t(block.jointStarts[joint + 1]);
                if (!shareBody(rows[size_t(block.rows[begin])], *boundedRows[k])) continue;
                for (size_t line = begin; line < end; ++line)
                    blockCoupling[line * stride + k] = coupling(rows[size_t(block.rows[line])], *boundedRows[k]);
            }
        for (size_t line = 0; line < lines; ++line) {
            const double* factors = &block.lower[line * lines];
            float* here = &blockCoupling[line * stride];
            for (size_t k = size_t(block.firstNonZero[line]); k < line; ++k)
                if (factors[k] != 0) add(here, &blockCoupling[k * stride], float(-factors[k]), stride);
            for (size_t k = 0; k < stride; k += 4) reinterpret_cast<Four&>(here[k]) *= float(factors[line]);
            for (size_t k = 0; k < count; ++k)
                if (here[k] != 0) add(&schur[k * stride], here, -here[k], k + 1);
        }
    }
    for (size_t i = 0; i < count; ++i)
        for (size_t k = i + 1; k < stride; ++k)
            schur[i * stride + k] = k < count ? schur[k * stride + i] : 0; // symmetric
}

// False when a body can't move away from a contact, such as a rigidly held item that touches a wall. No finite impulse
// solves that; plain iterations keep the impulse moderate.
bool IslandSolver::canAllMove() const {
    for (size_t i = 0; i < boundedRows.size(); ++i)
        // The row's response to an impulse, relative to that without joints.
        if (!(schur[i * stride + i] * boundedRows[i]->effectiveMass > 1e-4f)) return false;
    return true;
}

void IslandSolver::solveSchurComplement() {
    constexpr int maxRounds = 100;
    size_t count = boundedRows.size();
    residuals.assign(stride, 0), impulses.assign(stride, 0);
    for (size_t i = 0; i < count; ++i) residuals[i] = residual(*boundedRows[i]), impulses[i] = boundedRows[i]->impulse;
    trends.assign(stride / 2, {});
    float maxChange = 0, lastSize = 0;
    auto diagonal = [this](size_t i) { return schur[i * stride + i]; };
    auto change = [&](size_t i, float wanted) {
        float by = wanted - std::exchange(impulses[i], wanted);
        if (by == 0) return;
        maxChange = std::max(maxChange, std::abs(by) * diagonal(i));
        add(residuals.data(), &schur[i * stride], -by, stride);
    };
    for (int round = 0; round < maxRounds; ++round) {
        maxChange = 0;
        for (size_t i = contactRows.size(); i < count; ++i)
            change(i, std::clamp(impulses[i] + residuals[i] / diagonal(i), boundedRows[i]->minImpulse,
                                 boundedRows[i]->maxImpulse));
        for (size_t i = 0; i < contactRows.size(); i += 3) {
            change(i, std::max(impulses[i] + residuals[i] / diagonal(i), 0.0f));
            // Scaling by the masses makes this converge. The plain iterations correct the direction of sliding
            // contacts.
            float massX = contactRows[i + 1].effectiveMass, massY = contactRows[i + 2].effectiveMass;
            float step = 1 / std::max(massX * diagonal(i + 1), massY * diagonal(i + 2));
            float x = impulses[i + 1] + residuals[i + 1] * massX * step,
                  y = impulses[i + 2] + residuals[i + 2] * massY * step;
            float maxFriction = friction[i / 3] * impulses[i], size = std::sqrt(x * x + y * y),
                  scale = size > maxFriction ? maxFriction / size : 1;
            change(i + 1, x * scale);
            change(i + 2, y * scale);
        }
        if (maxChange < convergenceTolerance) break;
        if (round + 1 < maxRounds) accelerateBoundedRows(round == 0, lastSize);
    }
    for (size_t i = 0; i < count; ++i) applyImpulse(*boundedRows[i], impulses[i] - boundedRows[i]->impulse);
    size_t next = 0;
    for (const ContactBatch& batch : batches)
        for (size_t i = batch.firstPoint; i < batch.firstPoint + size_t(batch.maxPoints); ++i)
            for (int lane = 0; lane < batch.count; ++lane)
                if (points[i].source[lane])
                    for (int k : {0, 1, 2}) points[i].velocity.impulse[k][lane] = contactRows[next++].impulse;
}

// The corners of a foot constrain nearly the same motion and converge slowly, so this extrapolates like `accelerate`.
void IslandSolver::accelerateBoundedRows(bool isFirst, float& lastSize) {
    Four sizes{};
    for (size_t i = 0; i < stride; i += 4) {
        Four step = reinterpret_cast<Four&>(impulses[i]) - trends[i / 4].previous;
        sizes += step * step;
    }
    float size = sum(sizes) + sizes[3], factor = !isFirst && size < lastSize ? size / lastSize : 0;
    lastSize = isFirst ? 0 : size;
    auto extrapolate = [&](float* now, Trend& trend) {
        Four &here = reinterpret_cast<Four&>(*now), extra = trend.direction * factor;
        trend.direction = isFirst ? Four{} : here - trend.previous + extra;
        trend.previous = here += extra;
    };
    for (size_t i = 0; i < stride; i += 4)
        extrapolate(&impulses[i], trends[i / 4]), extrapolate(&residuals[i], trends[(stride + i) / 4]);
}

}
