/*
 * Derives the visible object from the world clock instead of counting frames, and switches objects
 * just when the resulting index changes.
 */
#include "game/render/shadows_animation_play.h"

using namespace engine;

void ShadowsAnimationPlay::onEnable() {
    int count = int(shadowGOs.size());
    startPosIndex = randomPose && count > 1 ? chance().range(0, count - 1) : 0;
    showPose(); // otherwise the first frame would show all objects
}

void ShadowsAnimationPlay::onFrame() { showPose(); }

void ShadowsAnimationPlay::showPose() {
    // The lower limit of 0.02 prevents a division by zero. At time 1.1 with a step of 0.2 and
    // start 2, the index is 5 + 2 = 7, which shows object 3 of four.
    int index = int(std::floor(world().clock.time / std::max(timeStep, 0.02f))) + startPosIndex;
    if (index == m_currentPoseIndex) return;
    m_currentPoseIndex = index;
    for (size_t i = 0; i < shadowGOs.size(); ++i)
        if (shadowGOs[i]) shadowGOs[i]->setActive(i == size_t(index) % shadowGOs.size());
}

DESCRIBE(ShadowsAnimationPlay, Component) {
    FIELDS(shadowGOs, randomPose, timeStep, startPosIndex);
    readOnly<&Self::m_currentPoseIndex>("m_currentPoseIndex");
}
