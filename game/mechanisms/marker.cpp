/*
 * Casts a short ray from the tip in each physics step while the pen is held, and turns the hits
 * into pieces of line. `write` finds the surface, `InitDraw` drops points that are too close
 * together, and `DrawPoint` extends the current piece or has `startPiece` begin another.
 * `IsNewDraw` is set whenever contact or the grab ends, so that separate strokes are not joined.
 */
#include "game/mechanisms/marker.h"

#include "engine/physics/physics.h"
#include "game/grab/grabbable.h"

#include <cmath>

using namespace engine;

namespace Hestan {

void Marker::OnGrab(Grabber* grabber) {
    GrabbableEvents::OnGrab(grabber);
    // The test keeps a repeated grab from starting a second loop.
    if (!drawRoutine) drawRoutine = start(WriteRoutine());
}
void Marker::onEnable() { // a hand keeps a marker that is hidden for a while
    if (grab && grab->BeingHeld && !drawRoutine) drawRoutine = start(WriteRoutine());
}
void Marker::OnRelease() {
    stopWriting();
    GrabbableEvents::OnRelease();
}
void Marker::onDisable() { stopWriting(); }

void Marker::stopWriting() {
    if (drawRoutine) drawRoutine->stop();
    drawRoutine = nullptr;
    IsNewDraw = true;
}

Routine Marker::WriteRoutine() {
    for (;; co_await physicsStep()) write();
}

void Marker::write() {
    if (!RaycastStart || RaycastLength <= 0) return;
    Vector3 along = RaycastStart->up();
    Hit surface = physics().ray(RaycastStart->position(), along, RaycastLength, DrawingLayers, Triggers::Ignore);
    if (!surface) {
        IsNewDraw = true;
        return;
    }
    constexpr float gap = 0.0005f; // metres above the surface, so that the line doesn't flicker
    // With the default sizes, a surface 0.0025 m from the tip gives 0.75 * 0.02 = 0.015 m.
    float width = (1 - surface.distance / RaycastLength) * LineWidth;
    InitDraw(surface.point - along * gap, fromTo(-forward, surface.normal), width, DrawColor);
}

void Marker::InitDraw(const Vector3& position, const Quaternion& rotation, float lineWidth, const Color& lineColor) {
    if (IsNewDraw) {
        lastDrawPoint = position;
        // Draws a dot. `IsNewDraw` must still be true here, because `DrawPoint` reads it to start
        // a new piece.
        DrawPoint(position, position, lineWidth, lineColor, rotation);
        IsNewDraw = false;
    } else if (distance(lastDrawPoint, position) > MinDrawDistance) {
        lastDrawPoint = DrawPoint(lastDrawPoint, position, lineWidth, DrawColor, rotation);
    }
}

Vector3 Marker::DrawPoint(const Vector3& from, const Vector3& to, float lineWidth, const Color& lineColor,
                          const Quaternion& rotation) {
    // A piece starts with two points, so it holds at most 100.
    constexpr int maxContinuations = 98;
    if (std::abs(lastLineWidth - lineWidth) > ReuseTolerance || pointsAdded >= maxContinuations) {
        LineRenderer = nullptr;
        pointsAdded = 0;
    } else {
        ++pointsAdded;
    }
    lastLineWidth = lineWidth;
    if (IsNewDraw || !LineRenderer) {
        // The new piece begins at the previous point, so a line split by width or length has no
        // gap.
        startPiece(from, to, lineWidth, lineColor, rotation);
    } else {
        LineRenderer->widthMultiplier = 1;
        LineRenderer->positions.push_back(to);
    }
    return to;
}

void Marker::startPiece(const Vector3& from, const Vector3& to, float width, const Color& color,
                        const Quaternion& rotation) {
    // The pieces are not children of the pen, so they stay in place when it moves.
    if (!root) root = world().create("MarkerLineHolder");
    SceneObject& piece = world().create("DrawLine", root);
    piece.setPose(to, rotation);
    auto& line = piece.add<engine::LineRenderer>();
    line.setColor(color);
    line.startWidth = line.endWidth = width;
    line.widthCurve = Curve::constant(width);
    if (DrawMaterial) line.setSharedMaterial(DrawMaterial);
    line.capVertices = 5;
    line.alignment = LineAlignment::LocalZ;
    line.positions = {from, to};
    LineRenderer = line;
}

}

using namespace Hestan;
DESCRIBE(Hestan::Marker, Hestan::GrabbableEvents) {
    FIELDS(DrawMaterial, DrawColor, LineWidth, RaycastStart, DrawingLayers, RaycastLength, MinDrawDistance,
           ReuseTolerance);
}
