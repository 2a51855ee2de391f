#include "engine/content/content.h"
#include "engine/core/files.h"
#include "engine/core/text.h"
#include "engine/script/vm.h"
#include "engine/ui/label.h"
#include "game/ui/context.h"
#include "game/ui/view_binding.h"

#include <benchmark/benchmark.h>

using namespace engine;

// A panel with 300 labels in a column, each bound to its own field if `bound`. In each frame, `changes` fields get a
// new text; with `width`, its width changes too.
static void boundFields(benchmark::State& state) {
    World world;
    content().clear();
    content().addFolder(BENCH_CONTENT);
    SceneObject& board = world.create("Board");
    board.add<Canvas>().rectangle().setSizeDelta({400, 6000});
    board.add<VerticalLayout>();
    auto& binding = board.add<Orvane::UiAdapter::ViewBinding>();
    constexpr int count = 300;
    for (int i = 0; i < count; ++i) {
        auto& label = world.create("Label", &board).add<Label>();
        label.setText("Measure 10");
        label.setFontSize(12);
        if (state.range(0))
            binding.uiBindings.push_back({.Component = label, .BindTo = "model.field" + std::to_string(i)});
    }
    Vm vm;
    vm.loader = [](std::string& name) {
        return std::optional(files::readText(BENCH_CONTENT "/scripts/" + replaceAll(name, ".", "/") + ".lua"));
    };
    vm.run("model = {} for i = 0, 299 do model['field' .. i] = 'Measure 10' end\n"
           "function change(i, n) model['field' .. i] = 'Measure ' .. n end");
    auto context = make<Orvane::Context>("return { data = { model = model } }", ScriptMachine::of(vm));
    context->Attach(board);
    Keep<Function> change(vm.global("change").function());
    for (int i = 0; i < 20; ++i) world.frame(0.011f);
    int n = 0;
    for (auto _ : state) {
        for (int i = 0; i < state.range(1); ++i, ++n)
            change->call(n % count, (state.range(2) && n / count % 2 ? 1000 : 10) + n % 89);
        world.frame(0.011f);
    }
}
BENCHMARK(boundFields)
    ->ArgNames({"bound", "changes", "width"})
    ->Args({0, 0, 0})
    ->Args({1, 0, 0})
    ->Args({1, 1, 0})
    ->Args({1, 10, 0})
    ->Args({1, 1, 1})
    ->Unit(benchmark::kMicrosecond);
