#pragma once

#include "engine/scene/world.h"

namespace Varnholt {

// What the services ask of the launcher that started them.
class Launcher : public engine::Component {
public:
    static inline engine::PerWorld<engine::Ref<Launcher>> running;

    std::string cacheDebugTimeStampsKey = "HarrowVinelyDebugTimeStamps"; // the stored setting that turns debug mode on for a day
    bool hasEnterGame = false; // the app runs: what it is made of stays as it is until the next start
    virtual void RecordStartupLog(int stepType) = 0;
    virtual void OnExitGame() = 0;
};

}
