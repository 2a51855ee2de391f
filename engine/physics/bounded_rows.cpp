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
    activeContacts.clear(), activeLimits.clear();
    inactiveRows = singleRows;
    for (int tries = 0; tries < 4; ++tries) {
        if (!activateRows()) return true;
        if (boundedRows.size() > maxRows) return false;
        buildSchurComplement();
        if (!canAllMove()) return false;
        solveSchurComplement();
        solveBlocks();
    }
    return false;
}

void IslandSolver::gatherContactRows() {
    contactRows.clear();
    for (const ContactBatch& batch : batches)
        for (size_t i = batch.firstPoint; i < batch.firstPoint + size_t(batch.maxPoints); ++i)
            for (int lane = 0; lane < batch.count; ++lane) {
                const BatchPoint& point = points[i];
                if (!point.source[lane]) continue;
                ContactRows& contact = contactRows.emplace_back();
                contact.friction = point.friction[lane];
                for (int k : {0, 1, 2}) {
                    auto take = [lane](const Wide& v) { return btVector3(v.x[lane], v.y[lane], v.z[lane]); };
                    JointRow& row = contact.rows[k];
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
}

// Adds the contacts that press, and the joint rows that are at a limit or use their full force, to the bounded rows.
// Half of the contacts and most joint rows never do. Returns false when there are no new ones.
bool IslandSolver::activateRows() {
    size_t previousCount = activeContacts.size() + activeLimits.size();
    for (ContactRows& contact : contactRows) {
        const JointRow& normal = contact.rows[0];
        if (contact.isActive || (normal.impulse == 0 && residual(normal) <= 0)) continue;
        contact.isActive = true;
        activeContacts.push_back(&contact);
    }
    std::erase_if(inactiveRows, [this](int i) {
        JointRow& row = rows[size_t(i)];
        float wanted = std::clamp(row.impulse + residual(row) * row.effectiveMass, row.minImpulse, row.maxImpulse);
        if (row.impulse == 0 && std::abs(wanted) <= convergenceTolerance * row.effectiveMass) return false;
        activeLimits.push_back(&row);
        return true;
    });
    boundedRows.clear();
    for (ContactRows* contact : activeContacts)
        for (JointRow& row : contact->rows) boundedRows.push_back(&row);
    boundedRows.insert(boundedRows.end(), activeLimits.begin(), activeLimits.end());
    return activeContacts.size() + activeLimits.size() > previousCount;
}

static void add(float* to, const float* what, float times, size_t width) {
#pragma GCC unroll 4 // saves a third of the instructions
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
        if (!(schur[i * stride + i] * boundedRows[i]->effectiveMass > 3e-6f)) return false;
    return true;
}

void IslandSolver::solveSchurComplement() {
    constexpr int maxRounds = 100;
    size_t count = boundedRows.size(), contactCount = 3 * activeContacts.size();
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
        for (size_t i = contactCount; i < count; ++i)
            change(i, std::clamp(impulses[i] + residuals[i] / diagonal(i), boundedRows[i]->minImpulse,
                                 boundedRows[i]->maxImpulse));
        for (size_t i = 0; i < contactCount; i += 3) {
            change(i, std::max(impulses[i] + residuals[i] / diagonal(i), 0.0f));
            // Scaling by the masses makes the friction converge. A contact that really slides goes without it, so that
            // the friction acts against its motion; otherwise later iterations would have to correct the direction.
            constexpr float still = 0.01f; // metres per second
            float massX = boundedRows[i + 1]->effectiveMass, massY = boundedRows[i + 2]->effectiveMass,
                  speedX = residuals[i + 1], speedY = residuals[i + 2],
                  step = 1 / std::max(massX * diagonal(i + 1), massY * diagonal(i + 2));
            float x = impulses[i + 1] + speedX * massX * step, y = impulses[i + 2] + speedY * massY * step,
                  maxFriction = activeContacts[i / 3]->friction * impulses[i];
            if (x * x + y * y > maxFriction * maxFriction) {
                if (speedX * speedX + speedY * speedY > still * still) {
                    step = 1 / std::max(diagonal(i + 1), diagonal(i + 2));
                    x = impulses[i + 1] + speedX * step, y = impulses[i + 2] + speedY * step;
                }
                if (float size = std::sqrt(x * x + y * y); size > maxFriction)
                    x *= maxFriction / size, y *= maxFriction / size;
            }
            change(i + 1, x);
            change(i + 2, y);
        }
        if (maxChange < convergenceTolerance) break;
        if (round + 1 < maxRounds) accelerateBoundedRows(round == 0, lastSize);
    }
    for (size_t i = 0; i < count; ++i) applyImpulse(*boundedRows[i], impulses[i] - boundedRows[i]->impulse);
    const ContactRows* next = contactRows.data();
    for (const ContactBatch& batch : batches)
        for (size_t i = batch.firstPoint; i < batch.firstPoint + size_t(batch.maxPoints); ++i)
            for (int lane = 0; lane < batch.count; ++lane)
                if (points[i].source[lane]) {
                    for (int k : {0, 1, 2}) points[i].velocity.impulse[k][lane] = next->rows[k].impulse;
                    ++next;
                }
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
