/*
 * Changes the look of a graphic while the pointer is over it and restores it when the pointer
 * leaves or the component is disabled. The normal look is captured at creation, and the highlight
 * is undone according to `highlightedMode`. With a selection object, that mode is chosen anew on
 * each highlight. Independently of the pointer, a tween blends the colour of `targetImage` back
 * and forth.
 */
#include "game/ui/graphic_interact_extend.h"

#include "game/ui/pointer_call.h"

using namespace engine;

void GraphicInteractExtend::onCreate() {
    graphic = object().get<Graphic>();
    if (graphic) {
        normalColor = graphic->color();
        normalMaterial = graphic->material();
    }
    // Keeps its value if the object is destroyed later, so `selectobj` still has to be checked
    // before use.
    selectishave = bool(selectobj);
    if (auto* image = selectobj ? selectobj->get<Image>() : nullptr) {
        selectImage = image->sprite();
        selectColor = image->color();
    }
    if (!targetImage) return;
    targetImage->setColor(startColor);
    transition = tweens::field(*targetImage, "color", Value(endColor), transitionDuration);
    transition->loops = -1;
    transition->loopKind = LoopKind::BackAndForth;
}

// The tween writes to `targetImage` and is ended together with this component.
void GraphicInteractExtend::onDestroy() {
    if (transition) transition->kill();
}

// The remembered look has to change too, otherwise removing a highlight of the Material kind would
// bring back the old colour. The graphic itself isn't recoloured here.
void GraphicInteractExtend::SetNormalColor(const Color& color) {
    normalColor = color;
    if (originalLook) originalLook->color = color;
}

void GraphicInteractExtend::OnPointerEnter(PointerEvent&) {
    isHighlighted = true;
    if (graphic) {
        highlight();
        // With a selection object, `enterGameobj` isn't switched on.
        if (selectishave) return;
    }
    if (enterGameobj) enterGameobj->setActive(true);
}

void GraphicInteractExtend::highlight() {
    auto* image = object().get<Image>();
    // Taken only once, so a second enter without an exit can't record the highlighted look as the
    // original.
    if (image && !originalLook) originalLook = Look{image->color(), image->sprite()};
    if (selectishave) {
        bool isSelected = selectobj && selectobj->isActive();
        // The mode is overwritten so that removeHighlight undoes what was applied here, even if
        // the selection changes meanwhile.
        highlightedMode = isSelected ? HighlightedMode::Material : HighlightedMode::Color;
        if (!isSelected) return graphic->setColor(highlightedColor);
        if (image) {
            image->setSprite(selectImage);
            image->setColor(selectColor);
        }
        graphic->setMaterial(highlightedMaterial);
        // Hidden by its scale and not deactivated, because its active state is what marks the
        // selection.
        return selectobj->setLocalScale(Vector3(0));
    }
    Color c = normalColor;
    float b = highlightedBrightness;
    if (highlightedMode == HighlightedMode::Material) graphic->setMaterial(highlightedMaterial);
    // Starts from the normal colour, so repeated highlights don't add up. Alpha is scaled too:
    // with 0.5, {0.8, 0.6, 0.4, 1} becomes {0.4, 0.3, 0.2, 0.5}.
    if (highlightedMode == HighlightedMode::Brightness) graphic->setColor({c.r * b, c.g * b, c.b * b, c.a * b});
    if (highlightedMode == HighlightedMode::Color) graphic->setColor(highlightedColor);
}

void GraphicInteractExtend::OnPointerExit(PointerEvent&) { removeHighlight(); }
void GraphicInteractExtend::onDisable() { // a closed panel isn't notified when the pointer leaves
    if (isHighlighted) removeHighlight();
}

void GraphicInteractExtend::removeHighlight() {
    isHighlighted = false;
    if (graphic) {
        // The remembered look comes first; in the Color and Brightness modes `normalColor` then
        // replaces its colour.
        if (auto* image = object().get<Image>(); image && originalLook) {
            image->setSprite(originalLook->sprite);
            image->setColor(originalLook->color);
        }
        // Undoes the hiding in highlight(). The scale is set to 1 whatever it was before.
        if (selectobj) selectobj->setLocalScale(Vector3(1));
        if (highlightedMode == HighlightedMode::Color || highlightedMode == HighlightedMode::Brightness)
            graphic->setColor(normalColor);
        if (highlightedMode == HighlightedMode::Material) graphic->setMaterial(normalMaterial);
    }
    if (enterGameobj) enterGameobj->setActive(false);
}

DESCRIBE_ENUM(GraphicInteractExtend::HighlightedMode, Color, Brightness, Animator, Material);
DESCRIBE(GraphicInteractExtend, engine::Component) {
    FIELDS(highlightedMode, highlightedColor, highlightedBrightness, highlightedMaterial, highlightedTexture,
           selectedTexture, normalTexture, highlightedSprite, selectedSprite, normalSprite);
    // The fields that aren't stored are filled by onCreate from the objects themselves.
    field<&Self::normalColor>("normalColor").isStored = false;
    field<&Self::normalMaterial>("normalMaterial").isStored = false;
    FIELDS(selectobj);
    field<&Self::selectishave>("selectishave").isStored = false;
    field<&Self::selectImage>("selectImage").isStored = false;
    field<&Self::selectColor>("selectColor").isStored = false;
    FIELDS(enterGameobj, targetImage, startColor, endColor, transitionDuration);
    METHODS(SetNormalColor, OnEnable);
    extension<&pointerCall<Self, &Self::OnPointerEnter>>("OnPointerEnter").defaults(nullptr);
    extension<&pointerCall<Self, &Self::OnPointerExit>>("OnPointerExit").defaults(nullptr);
}

DESCRIBE(GraphicSetColor, engine::Selectable) {}
