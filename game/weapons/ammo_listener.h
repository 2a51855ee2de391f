#pragma once

namespace Hestan {

// What a magazine socket tells the tool that it sits in: a weapon, or a syringe, whose magazine is the potion's bottle.
class AmmoListener {
public:
    virtual ~AmmoListener() = default;
    virtual void OnAttachedAmmo() = 0;
    virtual void OnDetachedAmmo() = 0;
};

}
