#pragma once

#include "engine/scene/world.h"

namespace Varnholt {

// The launcher's interface for services and start-up panels.
class Launcher : public engine::Component {
public:
    static inline engine::PerWorld<engine::Ref<Launcher>> running;

    // Key of the stored time at which debug mode was turned on. Debug mode stays on for a day.
    std::string cacheDebugTimeStampsKey = "HarrowVinelyDebugTimeStamps";
    bool hasEnterGame = false;         // true once the app runs; newer content is then used from the next start on
    virtual void BeginEnterGame() = 0; // called when the player has confirmed the safety notice
    virtual void RecordStartupLog(int stepType) = 0;
    virtual void OnExitGame() = 0;
};

}
