#pragma once

#include "engine/graphics/line.h"
#include "game/grab/grabbable_events.h"

namespace Hestan {

// A pen that draws on the surface in front of its tip while it is held. The closer the tip, the thicker the line.
class Marker : public GrabbableEvents {
public:
    using Transform = engine::SceneObject;
    engine::Keep<engine::Material> DrawMaterial;
    engine::Color DrawColor{1, 0, 0, 1};
    float LineWidth = 0.02f;             // metres, when the tip touches the surface
    engine::Ref<Transform> RaycastStart; // the tip, which points along its y axis
    uint32_t DrawingLayers = 1;
    float RaycastLength = 0.01f;   // metres from the tip within which the pen draws
    float MinDrawDistance = 0.02f; // metres between two points of a line
    float ReuseTolerance = 0.001f; // metres; a greater change of width starts a new piece of line

    void OnGrab(Grabber* grabber) override;
    void OnRelease() override;
    void InitDraw(const engine::Vector3& position, const engine::Quaternion& rotation, float lineWidth,
                  const engine::Color& lineColor);
    engine::Vector3 DrawPoint(const engine::Vector3& lastDrawPoint, const engine::Vector3& endPosition, float lineWidth,
                              const engine::Color& lineColor, const engine::Quaternion& rotation);
    void onEnable() override;
    void onDisable() override;

private:
    engine::Routine WriteRoutine();
    void write();
    void startPiece(const engine::Vector3& from, const engine::Vector3& to, float width, const engine::Color& color,
                    const engine::Quaternion& rotation);
    void stopWriting();
    bool IsNewDraw = true; // true when the next touch starts a new line
    engine::Vector3 lastDrawPoint{0};
    engine::Ref<engine::LineRenderer> LineRenderer;
    engine::Ref<Transform> root; // parent of all pieces
    engine::Keep<engine::RunningRoutine> drawRoutine;
    float lastLineWidth = 0;
    int pointsAdded = 0; // number of points added to the current piece
};

}
