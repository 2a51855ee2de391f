/*
 * Holds four independent components: a bottle's liquid, a mirror reveal, a switch for X-ray
 * glasses and a logger of skinned vertices. The liquid watches position, rotation and fill level,
 * has `Moved` measure the bottle again only after a change, and updates the wobble in each frame
 * that takes time. The mirror advances its clock in `onStep` and shows the result in `onFrame`.
 */
#include "game/props/bottle_water.h"

#include <cmath>
#include <limits>

using namespace engine;

// --- the liquid

void bottlewater::onStart() {
    auto* shown = object().get<Renderer>();
    if (shown) material = shown->material();
    originheight = maxheight - minheight;
    centerheight = (maxheight + minheight) * 0.5f;
    // Recording the starting pose keeps the first frame from seeing a jump, which would start a
    // wobble.
    pos = lastPos = object().position();
    rotate = object().rotation();
    lastRot = object().eulerAngles();
    if (material) material->setVector("transformPosition", {pos, 0});
}

void bottlewater::onFrame() {
    if (!material) return;
    Vector3 place = object().position();
    Vector3 moved = place - pos;
    // Compares squared lengths, so the limit is a distance of 0.00001. `pos` changes only when the
    // limit is reached, so slow drift adds up until it counts.
    if (dot(moved, moved) >= 1e-10f) {
        pos = place;
        material->setVector("transformPosition", {pos, 0});
        isMoved = true;
    }
    // The dot product of two equal rotations is 1; this limit is a turn of about 0.16 degrees.
    if (dot(object().rotation(), rotate) <= 0.999999f) {
        rotate = object().rotation();
        isMoved = true;
    }
    // `full2` starts at -1, outside the range of `full`, so the first frame sets the height even
    // if the bottle never moves.
    if (full != full2) {
        full2 = full;
        isMoved = true;
    }
    if (isMoved) Moved();
    // Skipped while the game is paused, when the frame time is 0 and speeds can't be computed.
    if (float passed = world().clock.frameTime; passed > 0) slosh(passed);
}

void bottlewater::slosh(float passed) {
    time += passed;
    // The share of the wobble lost in this frame, 2% for 0.02 s at a `Recovery` of 1. The clamp
    // keeps a long frame from pushing the wobble past zero.
    float calmed = clamp(passed * Recovery, 0.0f, 1.0f);
    wobbleAmountToAddX = lerp(wobbleAmountToAddX, 0.0f, calmed);
    wobbleAmountToAddZ = lerp(wobbleAmountToAddZ, 0.0f, calmed);
    pulse = 2 * pi * WobbleSpeed;
    wobbleAmountX = wobbleAmountToAddX * std::sin(pulse * time);
    wobbleAmountZ = wobbleAmountToAddZ * std::sin(pulse * time);
    material->setFloat("_WobbleX", wobbleAmountX);
    material->setFloat("_WobbleZ", wobbleAmountZ);

    Vector3 angles = object().eulerAngles();
    velocity = (lastPos - object().position()) / passed;
    for (int axis = 0; axis < 3; ++axis)
        angularVelocity[axis] = deltaAngle(lastRot[axis], angles[axis]); // continuous across 360 degrees
    // The clamp limits what one frame adds, not the sum. With `MaxWobble` 0.03, moving along x at
    // 0.5 m/s without turning adds -0.015, and any speed above 1 m/s adds -0.03. The material
    // shows it from the next frame on.
    wobbleAmountToAddX += clamp((velocity.x + 0.2f * angularVelocity.z) * MaxWobble, -MaxWobble, MaxWobble);
    wobbleAmountToAddZ += clamp((velocity.z + 0.2f * angularVelocity.x) * MaxWobble, -MaxWobble, MaxWobble);
    lastPos = object().position();
    lastRot = angles;
}

void bottlewater::Moved() {
    isMoved = false;
    auto* shape = object().get<MeshFilter>();
    if (!shape || !shape->sharedMesh || !material) return;
    float low = std::numeric_limits<float>::max(), high = std::numeric_limits<float>::lowest();
    const Matrix& toWorld = object().matrix();
    for (const Vector3& vertex : shape->sharedMesh->vertices) {
        // The extent is measured in world space because it changes as the bottle tilts.
        float y = transformPoint(toWorld, vertex).y;
        low = std::min(low, y), high = std::max(high, y);
    }
    // True only if the mesh has no vertices.
    if (low > high) return;
    height = high - low;
    // With a `centerheight` of -0.5 and a bottle 0.2 high, a full bottle gives -0.401 and an empty
    // one -0.601. Lying on its side at 0.08 high, the full one gives -0.461.
    material->setFloat("_HeightFactor", centerheight + (full - 0.5f) * height - 0.001f);
}

// --- the mirror

void Scene_Mirror_VFX::onEnable() {
    // Runs on each enabling, so the reveal starts over with the mirror hidden.
    if (mirror) mirror->setEnabled(false);
    time = 0;
    isOn = false;
}

void Scene_Mirror_VFX::onStart() {
    if (!targetRenderer) targetRenderer = object().get<Renderer>();
    if (targetRenderer) material = targetRenderer->material();
    if (material) material->setTextureOffset("_MaskTex", {0, 0});
    onEnable();
}

void Scene_Mirror_VFX::onStep() {
    time += world().clock.step;
    // `time` serves both phases, first the wait and then the hold, so it restarts at 0 between
    // them.
    if (!isOn && time >= StartTime) {
        time = 0;
        isOn = true;
    } else if (isOn && time >= HoldTime) {
        onFrame(); // a mirror that appears only at the end has not been enabled yet
        object().setActive(false);
    }
}

void Scene_Mirror_VFX::onFrame() {
    if (!isOn) return;
    // A `HoldTime` of 0 counts as complete, which avoids dividing by zero. With a `HoldTime` of 2,
    // 0.5 s gives 0.25 and moves the mask by -0.25.
    float progress = HoldTime > 0 ? time / HoldTime : 1;
    if (material) material->setTextureOffset("_MaskTex", {0, -progress});
    if (progress >= MirrorEnableTime && mirror && !mirror->isEnabled()) mirror->setEnabled(true);
}

// --- the glasses

void SwitchXRay::OpenXRay() {
    if (outline) outline->setEnabled(false);
    for (auto& glass : eyeglassRenderers)
        if (glass) glass->setEnabled(showEyeglassWhenWear);
    if (xray) xray->setActive(true);
}

void SwitchXRay::CloseXRay() {
    // The glasses reappear whatever `showEyeglassWhenWear` says, as that flag applies only while
    // they are worn.
    for (auto& glass : eyeglassRenderers)
        if (glass) glass->setEnabled(true);
    if (xray) xray->setActive(false);
}

void SkinnedMeshColliderHelper::onFrame() {
    if (!skinnedMeshRenderer || !skinnedMeshRenderer->sharedMesh) return;
    const Mesh& mesh = *skinnedMeshRenderer->sharedMesh;
    std::vector<Matrix> bones;
    // Stops at the shorter of the two lists. A missing bone gets the identity matrix, which keeps
    // the later indices aligned.
    for (size_t i = 0; i < skinnedMeshRenderer->bones.size() && i < mesh.bindPoses.size(); ++i)
        bones.push_back(skinnedMeshRenderer->bones[i] ? skinnedMeshRenderer->bones[i]->matrix() * mesh.bindPoses[i]
                                                      : Matrix(1));
    std::vector<FourBones> weights = mesh.fourBones();
    for (size_t i = 0; i < weights.size(); ++i) {
        Vector3 place(0);
        // Blends the positions that up to four bones give: weights 0.75 and 0.25 on heights 1 and
        // 2 yield 1.25. Bone indices outside the list add nothing.
        for (int k = 0; k < 4; ++k)
            if (size_t bone = size_t(weights[i].bones[k]); bone < bones.size())
                place += weights[i].weights[k] * transformPoint(bones[bone], mesh.vertices[i]);
        logInfo("Vertex {0}: {1}", i, format("({0}, {1}, {2})", place.x, place.y, place.z));
    }
}

DESCRIBE(bottlewater, Component) {
    FIELDS(material, height, full, minheight, maxheight, MaxWobble, WobbleSpeed, Recovery);
    METHODS(Moved);
}
DESCRIBE(Scene_Mirror_VFX, Component) { FIELDS(StartTime, HoldTime, MirrorEnableTime, isOn, mirror, targetRenderer); }
DESCRIBE(SwitchXRay, Component) {
    FIELDS(showEyeglassWhenWear, eyeglassRenderers, xray, outline);
    METHODS(OpenXRay, CloseXRay);
}
DESCRIBE(SkinnedMeshColliderHelper, Component) { field<&Self::skinnedMeshRenderer>("skinnedMeshRenderer"); }
