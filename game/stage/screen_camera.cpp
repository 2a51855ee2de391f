#include "game/stage/screen_camera.h"

using namespace engine;

void ScreenCameraSet::StartCamera() {
    if (auto& cameras = *ScreenCameraController::Instance) cameras->StartCamera(id, 0);
}

void ScreenCameraController::onEnable() {
    if (hasStarted) NextCamera(); // the last shot may have ended while this component was disabled
}

void ScreenCameraController::onStart() {
    // Keeps the ids if a script has already started a shot.
    if (!playableDirector || !playableDirector->isPlaying()) playing = lastPlay = 0;
    if (playableDirector) playableDirector->onStopped.add(*this, &ScreenCameraController::OnTimelineStopped);
    hasStarted = true;
    NextCamera();
}

const ScreenCameraSet* ScreenCameraController::find(int id) const {
    for (const ScreenCameraSet& set : screenCameraSets)
        if (set.id == id) return &set;
    return nullptr;
}

std::string ScreenCameraController::GetPlayingCameraName() const {
    const ScreenCameraSet* current = find(playing);
    return current ? current->name : "None";
}

// Starts a random shot, if possible a different one from the last.
void ScreenCameraController::NextCamera() {
    if (playing || !isActive()) return;
    std::vector<int> all, others;
    for (const ScreenCameraSet& set : screenCameraSets) {
        if (!set.randomPool || !set.timelineAsset) continue;
        all.push_back(set.id);
        if (set.id != lastPlay) others.push_back(set.id);
    }
    if (others.empty()) others = all;
    if (!others.empty()) StartCamera(others[size_t(chance().range(0, int(others.size())))], 0);
}

void ScreenCameraController::StartCamera(int id, int position) {
    if (position < 0) return logError("Error: index out of range");
    if (playing && playing < id) {
        if (debug) logInfo("无法打断当前镜头");
        return;
    }
    const ScreenCameraSet* known = find(id);
    if (!known || !known->timelineAsset || !playableDirector) {
        if (debug) logError("没有找到对应的镜头");
        return;
    }
    const ScreenCameraSet set = *known; // a copy, because listeners of `onStopped` may change the list
    if (playing) {
        replaces = true; // prevents a random shot when the current one stops
        playableDirector->stop();
        replaces = false;
        if (playing && playing <= id) return; // a listener has started another shot
    }
    if (set.playerCamera && position > 0) {
        if (size_t(position) > playerPositions.size()) logError("Error: index out of range");
        else if (playerCamera) playerCamera->setPosition(playerPositions[size_t(position) - 1]);
    }
    playing = id;
    playableDirector->timeline = set.timelineAsset;
    playableDirector->play();
    if (debug) logInfo("{0} start", set.name);
}

void ScreenCameraController::OnTimelineStopped(TimelinePlayer*) {
    if (debug) logInfo("{0} stop", GetPlayingCameraName());
    lastPlay = std::exchange(playing, 0);
    if (!replaces) NextCamera();
}

DESCRIBE(ScreenCameraSet, Record) {
    FIELDS(id, name, timelineAsset, playerCamera, randomPool);
    METHODS(StartCamera);
}
DESCRIBE(ScreenCameraController, Component) {
    FIELDS(Instance, debug, playableDirector, screenCameraSets, playerPositions, playerCamera, playing, lastPlay);
    METHODS(StartCamera, NextCamera, GetPlayingCameraName, OnTimelineStopped);
}
