#pragma once

#include "engine/scene/world.h"

namespace Varnholt {

// What services and start-up panels ask of the launcher that started them.
class Launcher : public engine::Component {
public:
    static inline engine::PerWorld<engine::Ref<Launcher>> running;

    std::string cacheDebugTimeStampsKey =
        "HarrowVinelyDebugTimeStamps"; // the stored setting that turns debug mode on for a day
    bool hasEnterGame = false;         // the app runs: what it is made of stays as it is until the next start
    virtual void BeginEnterGame() = 0; // once the player has confirmed the notice
    virtual void RecordStartupLog(int stepType) = 0;
    virtual void OnExitGame() = 0;
};

}
