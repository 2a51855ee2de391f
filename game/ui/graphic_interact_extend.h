#pragma once

#include "engine/animation/tween.h"
#include "engine/ui/selectable.h"

// What a graphic looks like while a pointer is over it, and a picture beside it whose colour comes and goes.
class GraphicInteractExtend : public engine::Component,
                              public engine::PointerEnterHandler,
                              public engine::PointerExitHandler {
public:
    enum class HighlightedMode { Color, Brightness, Animator, Material };

    HighlightedMode highlightedMode = HighlightedMode::Color;
    engine::Color highlightedColor{1, 1, 1, 1};
    float highlightedBrightness = 1.2f;
    engine::Keep<engine::Material> highlightedMaterial;
    engine::Keep<engine::Texture> highlightedTexture, selectedTexture, normalTexture; // for scripts, as the sprites
    engine::Keep<engine::Sprite> highlightedSprite, selectedSprite, normalSprite;
    engine::Ref<engine::Graphic> graphic;
    engine::Color normalColor{1, 1, 1, 1};
    engine::Keep<engine::Material> normalMaterial;
    engine::Ref<engine::SceneObject> selectobj; // while it is active, its picture is shown in place of the own one
    bool selectishave = false;
    engine::Keep<engine::Sprite> selectImage;
    engine::Color selectColor{1, 1, 1, 1};
    engine::Ref<engine::SceneObject> enterGameobj; // there while the pointer is
    engine::Ref<engine::Image> targetImage;        // goes from one colour to the other and back, for ever
    engine::Color startColor{1, 1, 1, 1}, endColor{0, 0, 0, 1};
    float transitionDuration = 2; // seconds

    void SetNormalColor(const engine::Color& color);
    void OnEnable() {} // scripts call it; all is done at its creation
    void OnPointerEnter(engine::PointerEvent&) override;
    void OnPointerExit(engine::PointerEvent&) override;
    void onCreate() override;
    void onDisable() override;
    void onDestroy() override;

private:
    void light();
    void darken();
    bool isLit = false;
    struct Look {
        engine::Color color;
        engine::Keep<engine::Sprite> sprite;
    };
    std::optional<Look> own; // of its image, from the first time that a pointer came
    engine::Keep<engine::ValueTween> transition;
};

// A control that does nothing by itself but show its states.
class GraphicSetColor : public engine::Selectable {};
