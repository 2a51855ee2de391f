#include "engine/animation/easing.h"

#include "engine/core/maths.h"
#include "engine/reflect/describe.h"

#include <cmath>

namespace engine {

// The ease-in curve of each kind; ease-out and in-out mirror it.
static double easeIn(int kind, double t) {
    switch (kind) {
    case 0: return 1 - std::cos(t * pi / 2);
    case 1: return t * t;
    case 2: return t * t * t;
    case 3: return t * t * t * t;
    case 4: return t * t * t * t * t;
    case 5: return t <= 0 ? 0 : std::pow(2, 10 * (t - 1));
    case 6: return 1 - std::sqrt(std::max(0.0, 1 - t * t));
    case 7: return t <= 0 || t >= 1 ? t : -std::pow(2, 10 * (t - 1)) * std::sin((t - 1.075) * 2 * pi / 0.3);
    case 8: return t * t * (2.70158 * t - 1.70158);
    default: { // bounce: a ball that bounces until it rests, played backwards
        double u = 1 - t;
        if (u < 1 / 2.75) return 1 - 7.5625 * u * u;
        double middle = u < 2 / 2.75 ? 1.5 : u < 2.5 / 2.75 ? 2.25 : 2.625;
        double low = u < 2 / 2.75 ? 0.75 : u < 2.5 / 2.75 ? 0.9375 : 0.984375;
        u -= middle / 2.75;
        return 1 - (7.5625 * u * u + low);
    }
    }
}

float eased(Ease ease, float t) {
    int number = int(ease == Ease::Default ? Ease::OutQuad : ease) - int(Ease::InSine);
    if (t <= 0 || t >= 1) return t <= 0 ? 0.0f : 1.0f;
    if (number < 0 || ease > Ease::InOutBounce) return t;
    int kind = number / 3;
    switch (number % 3) {
    case 0: return float(easeIn(kind, t));
    case 1: return float(1 - easeIn(kind, 1 - t));
    default: return float(t < 0.5f ? easeIn(kind, 2 * t) / 2 : 1 - easeIn(kind, 2 - 2 * t) / 2);
    }
}

}

DESCRIBE_ENUM(engine::Ease, Default, Linear, InSine, OutSine, InOutSine, InQuad, OutQuad, InOutQuad, InCubic, OutCubic,
              InOutCubic, InQuart, OutQuart, InOutQuart, InQuint, OutQuint, InOutQuint, InExpo, OutExpo, InOutExpo,
              InCirc, OutCirc, InOutCirc, InElastic, OutElastic, InOutElastic, InBack, OutBack, InOutBack, InBounce,
              OutBounce, InOutBounce);
