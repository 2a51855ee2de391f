#pragma once

#include "engine/animation/tween.h"
#include "engine/ui/selectable.h"

// Highlights a graphic while a pointer is over it. It can also animate the colour of a second image.
class GraphicInteractExtend : public engine::Component,
                              public engine::PointerEnterHandler,
                              public engine::PointerExitHandler {
public:
    enum class HighlightedMode { Color, Brightness, Animator, Material };

    HighlightedMode highlightedMode = HighlightedMode::Color;
    engine::Color highlightedColor{1, 1, 1, 1};
    float highlightedBrightness = 1.2f;
    engine::Keep<engine::Material> highlightedMaterial;
    // The following textures and sprites have no effect. Scripts and content may set them.
    engine::Keep<engine::Texture> highlightedTexture, selectedTexture, normalTexture;
    engine::Keep<engine::Sprite> highlightedSprite, selectedSprite, normalSprite;

    engine::Ref<engine::Graphic> graphic;
    engine::Color normalColor{1, 1, 1, 1};
    engine::Keep<engine::Material> normalMaterial;
    // While this object is active, the highlighted graphic shows the object's sprite.
    engine::Ref<engine::SceneObject> selectobj;
    bool selectishave = false;
    engine::Keep<engine::Sprite> selectImage;
    engine::Color selectColor{1, 1, 1, 1};
    engine::Ref<engine::SceneObject> enterGameobj; // active while the pointer is over the graphic
    engine::Ref<engine::Image> targetImage; // its colour changes between `startColor` and `endColor` indefinitely
    engine::Color startColor{1, 1, 1, 1}, endColor{0, 0, 0, 1};
    float transitionDuration = 2; // seconds

    void SetNormalColor(const engine::Color& color);
    void OnEnable() {} // no effect; scripts may call it
    void OnPointerEnter(engine::PointerEvent&) override;
    void OnPointerExit(engine::PointerEvent&) override;
    void onCreate() override;
    void onDisable() override;
    void onDestroy() override;

private:
    void highlight();
    void removeHighlight();
    bool isHighlighted = false;
    struct Look {
        engine::Color color;
        engine::Keep<engine::Sprite> sprite;
    };
    std::optional<Look> originalLook; // look of the own image, saved when it is first highlighted
    engine::Keep<engine::ValueTween> transition;
};

// A control that only displays its state.
class GraphicSetColor : public engine::Selectable {};
