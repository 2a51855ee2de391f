#pragma once

#include "engine/graphics/line.h"
#include "game/grab/grabbable_events.h"

namespace Hestan {

// A pen: while it is held, its tip leaves a line on what it touches, thicker the harder it is pressed.
class Marker : public GrabbableEvents {
public:
    using Transform = engine::SceneObject;
    engine::Keep<engine::Material> DrawMaterial;
    engine::Color DrawColor{1, 0, 0, 1};
    float LineWidth = 0.02f;             // metres, pressed hard
    engine::Ref<Transform> RaycastStart; // the tip, which writes up its y axis
    uint32_t DrawingLayers = 1;
    float RaycastLength = 0.01f; // metres that the tip gives way
    float MinDrawDistance = 0.02f;
    float ReuseTolerance = 0.001f; // metres of width; a greater change begins a new piece

    void OnGrab(Grabber* grabber) override;
    void OnRelease() override;
    void InitDraw(const engine::Vector3& position, const engine::Quaternion& rotation, float lineWidth,
                  const engine::Color& lineColor);
    engine::Vector3 DrawPoint(const engine::Vector3& lastDrawPoint, const engine::Vector3& endPosition, float lineWidth,
                              const engine::Color& lineColor, const engine::Quaternion& rotation);
    void onDisable() override;

private:
    engine::Routine WriteRoutine();
    void write();
    void startPiece(const engine::Vector3& from, const engine::Vector3& to, float width, const engine::Color& color,
                    const engine::Quaternion& rotation);
    void stopWriting();
    bool IsNewDraw = true; // the next touch begins a line
    engine::Vector3 lastDrawPoint{0};
    engine::Ref<engine::LineRenderer> LineRenderer;
    engine::Ref<Transform> root; // above all pieces
    engine::Keep<engine::RunningRoutine> drawRoutine;
    float lastLineWidth = 0;
    int renderLifeTime = 0; // how often the present piece was continued
};

}
