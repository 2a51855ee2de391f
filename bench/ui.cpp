#include "engine/ui/controls.h"
#include "engine/ui/panels.h"
#include "game/ui/recycle_view.h"

#include <benchmark/benchmark.h>

using namespace engine;

// Frame time of a panel with buttons and labels that nobody uses. 0 elements measure the empty frame.
static void stillPanel(benchmark::State& state) {
    World world;
    auto& canvas = world.create("Board").add<Canvas>();
    for (int i = 0; i < state.range(0) / 2; ++i) {
        SceneObject& button = world.create("Button", &canvas.object());
        button.add<Image>();
        button.add<Button>();
        world.create("Text", &button).add<Label>().setText("Measure " + std::to_string(i));
    }
    for (int i = 0; i < 20; ++i) world.frame(0.02f);
    for (auto _ : state) {
        if (state.range(1))
            // Like a panel that follows the player
            canvas.object().setPosition({0, 0, float(state.iterations() % 100)});
        world.frame(0.011f);
    }
}
BENCHMARK(stillPanel)
    ->ArgNames({"elements", "moves"})
    ->Args({0, 0})
    ->Args({500, 0})
    ->Args({500, 1})
    ->Unit(benchmark::kMicrosecond);

// Scrolls by one row in each frame.
static void scrollList(benchmark::State& state) {
    World world;
    auto& canvas = world.create("Board").add<Canvas>();
    auto& view = world.create("View", &canvas.object()).add<ScrollView>();
    view.object().get<Rectangle>()->setSizeDelta({200, 300});
    auto& content = world.create("Content", &view.object()).add<Rectangle>();
    content.setPivot({0.5f, 1});
    view.content = content;
    SceneObject& row = world.create("Item", &content.object());
    row.add<Rectangle>().setSizeDelta({200, 30});
    row.add<Label>();
    auto& list = view.object().add<ListView>();
    list.templates.push_back(row);
    row.setActive(false);
    list.Init(int(state.range(0)), [](ListView* owner, int index) -> SceneObject* {
        SceneObject* made = owner->NewItem("Item");
        made->get<Label>()->setText(std::to_string(index % 10));
        return made;
    });
    world.frame(0.011f);
    int at = 0;
    for (auto _ : state) {
        list.ScrollTo(at++ % 90);
        world.frame(0.011f);
    }
}
BENCHMARK(scrollList)->ArgName("rows")->Arg(100)->Arg(100000)->Unit(benchmark::kMicrosecond);

// Scrolls a little in each frame.
static void recycleList(benchmark::State& state) {
    World world;
    auto& canvas = world.create("Board").add<Canvas>();
    auto& view = world.create("View", &canvas.object()).add<ScrollView>();
    view.object().get<Rectangle>()->setSizeDelta({300, 300});
    SceneObject& viewport = world.create("Viewport", &view.object());
    viewport.add<Rectangle>().setSizeDelta({300, 300});
    auto& content = world.create("Content", &viewport).add<Rectangle>();
    view.content = content;
    view.viewport = viewport.get<Rectangle>();
    SceneObject& cell = world.create("Cell", &content.object());
    cell.add<Rectangle>().setSizeDelta({300, 30});
    cell.get<Rectangle>()->setAnchors({0, 1}, {0, 1});
    cell.add<Label>();
    int rows = int(state.range(0));
    auto& list = viewport.add<Varnholt::UI::RecycleView>();
    list.Init([](SceneObject* shown, int index) { shown->get<Label>()->setText(std::to_string(index % 10)); });
    list.ShowList(rows);
    world.frame(0.011f);
    float hidden = content.size().y - 300, at = 0, step = 7;
    for (auto _ : state) {
        at += step;
        if (at > hidden || at < 0) at = std::clamp(at, 0.0f, hidden), step = -step;
        content.setAnchoredPosition({0, at});
        world.frame(0.011f);
    }
}
BENCHMARK(recycleList)->ArgName("rows")->Arg(20)->Arg(10000)->Arg(100000)->Unit(benchmark::kMicrosecond);
