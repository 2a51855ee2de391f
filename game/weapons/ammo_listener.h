#pragma once

namespace Hestan {

// Notified when a magazine is attached or detached. Weapons implement it, and the syringe, whose magazine is the
// potion's bottle.
class AmmoListener {
public:
    virtual ~AmmoListener() = default;
    virtual void OnAttachedAmmo() = 0;
    virtual void OnDetachedAmmo() = 0;
};

}
