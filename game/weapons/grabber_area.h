#pragma once

#include "game/grab/grabber.h"

namespace Hestan {

class MagazineSlide;

// The trigger at a tool's magazine. A hand inside it grabs the magazine instead of the tool.
class GrabberArea : public engine::Component {
public:
    engine::Ref<MagazineSlide> magazineSlide;
    engine::Ref<Grabber> InArea; // the first empty hand
    std::vector<engine::Ref<Grabber>> grabbersInArea;

    Grabber* GetOpenGrabber() const;

    void onFrame() override;
    void onTriggerEnter(engine::Collider& collider) override;
    void onTriggerExit(engine::Collider& collider) override;
    void onDisable() override;

private:
    template <class Gone> void remove(Gone&& isGone);
};

}
