/*
 * Loads each JSON template under "ui" once per language and expects a label's wrapped text to be
 * no taller than its rectangle.
 */
#include "engine/ui/label.h"
#include "engine/ui/rectangle.h"
#include "game/ui/multi_lang_manager.h"
#include "tests/support/player.h"

using namespace engine;

TEST(Panels, TextsFitTheirPanels) {
    content().addFolder(SOURCE_FOLDER "/content");
    GameWorld world;
    MultiLangManager& words = MultiLangManager::Instance();
    words.Startup();
    for (const std::string& language : words.languages()) {
        words.setLanguage(language);
        for (const std::string& address : content().list("ui")) {
            if (!address.ends_with(".json")) continue;
            Ref<SceneObject> panel = content().load<Template>(address)->instantiate(world);
            world.frames(2);      // layouts size their children
            if (!panel) continue; // it closes itself, like the panel of an ad that has ended
            for (Label* label : panel->allInChildren<Label>(true)) {
                // Wrapped text alone is measured: a single line passes unchecked, and so does a
                // label with autoSize.
                if (label->lineCount() < 2 || label->autoSize()) continue;
                auto& lines = label->lines();
                // The height runs from the top of the first line to the bottom of the last; a font
                // size of 20 gives 5 units of slack.
                float height = lines.front().top - lines.back().bottom - label->fontSize() / 4; // without outer margins
                EXPECT_LE(height, label->object().get<Rectangle>()->size().y)
                    << language << ", " << address << ": " << label->text();
            }
            panel->destroyNow();
        }
    }
}
