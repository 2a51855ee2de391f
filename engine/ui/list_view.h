#pragma once

#include "engine/ui/scroll_view.h"

namespace engine {

// A vertical list of any length with only as many rows as can be seen: those that leave at one end come back at the
// other. All rows are as high as the first template. The provider gives the row of an index, made with `NewItem`, or
// none.
class ListView : public Component {
public:
    using Provider = Callback<SceneObject*(ListView*, int)>;
    Ref<ScrollView> scroll;                  // none: the one on its own object
    std::vector<Ref<SceneObject>> templates; // known by their names; they hide themselves
    Padding padding;
    float spacing = 0;

    void Init(int count, Provider provider);
    void SetCount(int count, bool toStart = true);
    void Refresh(); // asks for all shown rows again
    void RefreshRow(int index);
    void ScrollTo(int index); // to the upper edge of the view
    SceneObject* NewItem(const std::string& templateName);
    SceneObject* Row(int index) const; // none while it is not shown
    int Count() const { return count; }

    void onCreate() override;
    void onAfterFrame() override;

private:
    struct Shown {
        int index = 0;
        Ref<SceneObject> object;
        std::string kind;
    };
    ScrollView& view() const;
    float step() const { return rowHeight + spacing; }
    void show(int index);
    void putAway(Shown& row);
    void showWhatIsSeen();

    int count = 0;
    Provider provider;
    std::vector<Shown> rows;
    std::map<std::string, std::vector<Ref<SceneObject>>> idle;
    std::string lastKind; // of the row that the provider has just made
    float rowHeight = 0;
};

}
