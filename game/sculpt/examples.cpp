/*
 * Sample components that sculpt through Plastrel_Realtime, move the camera and show the state of
 * the tools. The two sculpting samples cast a ray in each frame, pass the point it hits to
 * Kdt_OnCustomSculpting and end their strokes with Kdt_OnStopSculpting. The cameras turn mouse
 * movement into angles that they keep between frames. The UI handler reads brush values and mesh
 * counts from Plastrel_Realtime and moves sliders with the scroll wheel.
 */
#include "engine/ui/button.h"
#include "engine/ui/slider.h"
#include "game/sculpt/input_sample.h"

using namespace engine;

// Examples of sculpting with mouse and keyboard.
namespace {
Input& input(Component& who) { return who.world().part<Input>(); }

// Presses a heightmap into the model where the mouse clicks.
class KdExampleCustomHeightmapSculpting : public Component {
public:
    Ref<Plastrel_Realtime> realtimeSculpting;
    Ref<Camera> mainCam;
    Ref<SceneObject> sampleBrush;
    Ref<Plastrel_Model> targetModel;
    float customRadius = 0.75f, customIntensity = 0.3f, customHeightmapRotation = 0;
    Keep<Plastrel_HeightmapBrushSrc> heightmapBrushObject;

    void onFrame() override {
        if (!sampleBrush || !mainCam || !realtimeSculpting) return;
        Vector3 turn = sampleBrush->eulerAngles();
        // Size and rotation are set before the checks below, so the sample brush follows these
        // settings even while sculpting has to wait. Only the y angle is replaced.
        sampleBrush->setLocalScale(Vector3(customRadius));
        sampleBrush->setEulerAngles({turn.x, customHeightmapRotation, turn.z});
        // While earlier sculpting is still in progress, the brush stays in place and clicks are
        // ignored.
        if (!Plastrel_Thread::threadDone || sculptingProgress != 0) return;
        Ray ray = mainCam->screenPointToRay(Vector3(input(*this).mousePosition, 0));
        Hit hit = physics().ray(ray.origin, ray.direction);
        if (!hit) return;
        // Only the visible brush is raised by 0.05; the sculpting uses the hit point itself. This
        // comes before the test of the button, so the brush follows the mouse without a click.
        sampleBrush->setPosition(hit.point + Vector3(0, 0.05f, 0));
        if (!input(*this).mouse.wentDown(MouseButton::Left)) return;
        realtimeSculpting->Kdt_OnCustomSculpting(targetModel, hit.point, hit.normal, sampleBrush->eulerAngles(),
                                                 heightmapBrushObject, customHeightmapRotation, customRadius,
                                                 customIntensity, true);
        realtimeSculpting->Kdt_OnStopSculpting(); // each click is a stroke of its own
    }
};

// An object that moves over the model and sculpts by itself.
class KdExampleCustomSculpting : public Component {
public:
    Ref<Plastrel_Realtime> realtimeSculpting;
    Ref<SceneObject> sampleObject;
    Ref<Plastrel_Model> targetModel;
    float customRadius = 0.25f, customIntensity = 0.8f;
    bool lowerBrush = false;
    float sampleObjectHeight = -0.95f;

    void onFrame() override {
        if (!sampleObject || !realtimeSculpting) return;
        double t = world().clock.time;
        // The place depends on the time alone, so the frame rate doesn't change the path. x swings
        // between -0.8 and 0.8, z between 0.7 and 2.3. As the two rates differ, the path weaves
        // over the area and repeats only after about 21 seconds. At time 0 the object is at x 0, z
        // 2.3.
        sampleObject->setPosition(
            {float(std::sin(1.5 * t)) * 0.8f, sampleObjectHeight, float(std::cos(1.2 * t)) * 0.8f + 1.5f});
        // The ray follows the object's own downward direction, so turning the object aims it.
        Hit hit = physics().ray(sampleObject->position(), -sampleObject->up(), 1);
        if (hit) {
            realtimeSculpting->Kdt_OnCustomSculpting(targetModel, hit.point, hit.normal, !lowerBrush, customRadius,
                                                     customIntensity, true, SculptType::VertexNormal,
                                                     VertextNormalType::VertexOrigin);
            doingSculpting = true;
        } else if (std::exchange(doingSculpting, false)) {
            // Ends the stroke in the first frame without a hit. The exchange clears the flag, so
            // further misses don't end it again.
            realtimeSculpting->Kdt_OnStopSculpting();
        }
    }

private:
    bool doingSculpting = false;
};

// Looks around with the mouse and walks on a level plane. The angles add up in `rotation`, in
// degrees, and the orientation is rebuilt from them in each frame, so no roll can creep in.
class KdExampleFirstPersonController : public Component {
public:
    void onFrame() override {
        Input& in = input(*this);
        in.locksCursor = true;
        rotation.x += in.axis("Mouse X") * sensitivity;
        // Stopping at 88 degrees keeps the view from tipping over at straight up or down.
        rotation.y = clamp(rotation.y + in.axis("Mouse Y") * sensitivity, -yRotationLimit, yRotationLimit);
        // The right factor acts first: the tilt, then the turn about the vertical axis. The other
        // order would slant the horizon.
        object().setLocalRotation(angleAxis(rotation.x, {0, 1, 0}) * angleAxis(rotation.y, {-1, 0, 0}));
        Vector3 way = object().directionToWorld({in.axis("Horizontal"), 0, in.axis("Vertical")});
        // Dropping y keeps the height, but also shortens the step when looking up or down: at 60
        // degrees, walking forward covers half the distance.
        object().setPosition(object().position() + Vector3(way.x, 0, way.z) * (moveSpeed * world().clock.frameTime));
    }

private:
    float moveSpeed = 3, sensitivity = 2, yRotationLimit = 88;
    Vector2 rotation{0};
};

// Circles a target at a variable distance. Input changes the wanted angles and distance at once,
// while the camera glides after them. It runs in onAfterFrame, so it sees where the target was
// moved to in onFrame.
class KdExampleOrbitalCamera : public Component {
public:
    Ref<SceneObject> mainCamera, orbitalTarget;
    float distance = 5, xSpeed = 40, ySpeed = 110, yMinLimit = -35, yMaxLimit = 80, distanceMin = 1.5f,
          distanceMax = 15, smoothSpeed = 8;
    bool useInputToMove = true;
    MouseButton MoveInput = MouseButton::Right;

    void onAfterFrame() override {
        if (!orbitalTarget || !mainCamera) return;
        Input& in = input(*this);
        if (!useInputToMove || in.mouse.isHeld(MoveInput)) {
            // Turning sideways speeds up with the distance: at distance 5, one unit of mouse
            // movement gives 40 * 5 * 0.02 = 4 degrees. Tilting gives 2.2 degrees at any distance.
            x += in.axis("Mouse X") * xSpeed * distance * 0.02f;
            y -= in.axis("Mouse Y") * ySpeed * 0.02f;
        }
        // Takes off one full turn before applying the limits, so 370 becomes 10 and not the upper
        // limit.
        y = clamp(y < -360 ? y + 360 : y > 360 ? y - 360 : y, yMinLimit, yMaxLimit);
        // With these keys held, the wheel moves a slider of KdExampleUIHandler, so it must not
        // zoom, too. Keep both lists of keys the same.
        bool isForTools = in.keys.isHeld(Key::LeftCtrl) || in.keys.isHeld(Key::LeftAlt) || in.keys.isHeld(Key::R);
        if (!isForTools) distance = clamp(distance - in.axis("Mouse ScrollWheel") * 5, distanceMin, distanceMax);
        Quaternion orbit = euler(Vector3(y, x, 0));
        // The share of the remaining way covered in this frame: 0.16 for a frame of 0.02 seconds
        // at speed 8. The clamp keeps frames longer than 0.125 seconds from overshooting.
        float fraction = clamp(smoothSpeed * world().clock.frameTime, 0, 1);
        mainCamera->setRotation(slerp(mainCamera->rotation(), orbit, fraction));
        mainCamera->setPosition(
            lerp(mainCamera->position(), orbit * Vector3(0, 0, -distance) + orbitalTarget->position(), fraction));
    }

private:
    float x = 0, y = 35;
};

class KdExampleUIHandler : public Component {
public:
    Ref<Plastrel_Realtime> realtimeTarget;
    Ref<Label> radiusTxt, intensityTxt, meshInfoTxt;
    Ref<Slider> radius, intensity, rotation;
    std::vector<Ref<Button>> tools;

    void onFrame() override {
        if (!realtimeTarget) return;
        if (radiusTxt) radiusTxt->setText(format("{0:F1}", realtimeTarget->sid->radius));
        if (intensityTxt) intensityTxt->setText(format("{0:F1}", realtimeTarget->sid->intensity));
        // Moves a slider by the wheel while its key is held. A wheel value of 0.1 adds 0.05 to the
        // radius or 4.5 to the rotation. The keys are tested separately, so holding two moves two
        // sliders.
        auto turn = [&](Key key, Ref<Slider>& slider, float by) {
            if (slider && input(*this).keys.isHeld(key))
                slider->setValue(slider->value() + input(*this).axis("Mouse ScrollWheel") * by);
        };
        turn(Key::LeftCtrl, radius, 0.5f);
        turn(Key::LeftAlt, intensity, 0.5f);
        turn(Key::R, rotation, 45);
    }
    void onAfterFrame() override {
        if (!realtimeTarget) return;
        Plastrel_Model* model = realtimeTarget->lockedModelTarget;
        // The text keeps the last counts while no model is locked.
        if (meshInfoTxt && model && model->workingModelData) {
            const ModelData& d = *model->workingModelData;
            meshInfoTxt->setText(format("Vertices: {0}\nSeams: {1}\nTriangles: {2}\nNormals: {3}\nUVs: {4}",
                                        d.m_vertices.size(), d.m_seams ? d.m_seams->size() : 0, d.m_triangles.size(),
                                        d.m_normals.size(), d.m_uvs.size()));
        }
        // The order of `tools` matters: entry i belongs to brush state i + 1. State 1 disables the
        // first button, and state 0 leaves them all enabled.
        for (size_t i = 0; i < tools.size(); ++i)
            if (tools[i]) tools[i]->setInteractable(int(realtimeTarget->sid->addParams->brushState) != int(i) + 1);
    }
};
}

DESCRIBE(KdExampleCustomHeightmapSculpting, Component) {
    FIELDS(realtimeSculpting, mainCam, sampleBrush, targetModel, customRadius, customIntensity, customHeightmapRotation,
           heightmapBrushObject);
}
DESCRIBE(KdExampleCustomSculpting, Component) {
    FIELDS(realtimeSculpting, sampleObject, targetModel, customRadius, customIntensity, lowerBrush, sampleObjectHeight);
}
// Speed, sensitivity and tilt limit are private and not listed here, so they keep the values from
// the class.
DESCRIBE(KdExampleFirstPersonController, Component) {}
DESCRIBE(KdExampleOrbitalCamera, Component) {
    FIELDS(mainCamera, orbitalTarget, distance, xSpeed, ySpeed, yMinLimit, yMaxLimit, distanceMin, distanceMax,
           smoothSpeed, useInputToMove, MoveInput);
}
DESCRIBE(KdExampleUIHandler, Component) {
    FIELDS(realtimeTarget, radiusTxt, intensityTxt, meshInfoTxt, radius, intensity, rotation, tools);
}
