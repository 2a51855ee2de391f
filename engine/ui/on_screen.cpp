#include "engine/ui/on_screen.h"

#include "engine/graphics/camera.h"
#include "engine/input/input.h"
#include "engine/ui/image.h"

namespace engine {

OnScreen::OnScreen(World& world) : world(world) {
    world.at(
        Stage::Layout, [this] { layOut(); }, -100);
}

void OnScreen::box(const Rect& rect, std::string text) {
    show({rect, std::move(text), {1, 1, 1, 1}, {0, 0, 0, 0.5f}, 12, Alignment::UpperCenter});
}

bool OnScreen::button(const Rect& rect, std::string text, float textSize) {
    show({rect, std::move(text), {1, 1, 1, 1}, {0.2f, 0.2f, 0.2f, 0.8f}, textSize, Alignment::MiddleCenter});
    return isClicked(rect);
}

bool OnScreen::isClicked(const Rect& rect) const {
    const Input& input = world.part<Input>();
    auto isInside = [&](Vector2 point) { return rect.contains({point.x, screenSize().y - point.y}); };
    // While the mouse acts as a finger, its click is also among the touches, and must only count once.
    if (!input.mouseTouches && input.mouse.wentUp(MouseButton::Left) && isInside(input.mousePosition)) return true;
    for (const Touch& touch : input.allTouches())
        if (touch.phase == TouchPhase::Ended && isInside(touch.position)) return true;
    return false;
}

OnScreen::Column::Column(OnScreen& screen, const Rect& area, bool hasBox) : screen(screen), area(area) {
    if (hasBox) screen.box(area);
    this->area = {area.x + 4, area.y + 4, area.width - 8, area.height - 8};
}

Rect OnScreen::Column::take(float height) {
    Rect line{area.x, area.y, area.width, height};
    space(height + 2);
    return line;
}

void OnScreen::Column::label(std::string text, float size, Alignment alignment, const Color& color) {
    Keep<Font> font = Font::standard();
    float width = 0;
    int lines = 1;
    for (char32_t letter : codePoints(text)) {
        Font* from = nullptr;
        width += font->glyph(letter, from).advance * size;
        if (letter == '\n' || width > area.width) ++lines, width = 0;
    }
    screen.show(
        {take(float(lines) * size * font->lineHeight()), std::move(text), color, {0, 0, 0, 0}, size, alignment});
}

bool OnScreen::Column::button(std::string text, float height) { return screen.button(take(height), std::move(text)); }

int OnScreen::Column::toolbar(int chosen, const std::vector<std::string>& texts) {
    Rect line = take(24);
    float width = line.width / float(std::max<size_t>(texts.size(), 1));
    for (size_t i = 0; i < texts.size(); ++i)
        if (screen.button({line.x + width * float(i), line.y, width - 2, line.height},
                          int(i) == chosen ? "<b>" + texts[i] + "</b>" : texts[i]))
            chosen = int(i);
    return chosen;
}

// Shows the items of the last frame on a separate canvas in front of all others.
void OnScreen::layOut() {
    shown = std::exchange(pending, {});
    if (!canvas && shown.empty()) return;
    if (!canvas) {
        canvas = world.create("OnScreen");
        canvas->survivesScenes = true;
        Canvas& top = canvas->add<Canvas>();
        top.renderMode = CanvasMode::Overlay;
        top.sortingOrder = 30000;
    }
    for (size_t i = 0; i < std::max(shown.size(), canvas->children().size()); ++i) {
        SceneObject* place = canvas->childAt(int(i));
        if (i >= shown.size()) {
            place->setActive(false);
            continue;
        }
        if (!place) place = &world.create("Item", canvas);
        SceneObject& words = place->childAt(0) ? *place->childAt(0) : world.create("Text", place);
        Image& background = place->getOrAdd<Image>();
        Label& label = words.getOrAdd<Label>(); // a script may have removed the previous one
        background.raycastTarget = label.raycastTarget = false;
        const Item& item = shown[i];
        place->setActive(true);
        Rectangle& rectangle = place->getOrAdd<Rectangle>();
        rectangle.setAnchors({0, 1}, {0, 1});
        rectangle.setPivot({0, 1});
        rectangle.setSizeDelta({item.rect.width, item.rect.height});
        rectangle.setAnchoredPosition({item.rect.x, -item.rect.y});
        background.setColor(item.background);
        label.rectangle().fillParent();
        label.setFontSize(item.size);
        label.setAlignment(item.alignment);
        label.setColor(item.color);
        label.setText(item.text);
    }
}

}
