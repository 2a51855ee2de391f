#include "tests/engine/ui/panel_world.h"

using namespace engine;

struct LayoutTest : testing::Test {
    PanelWorld world;
    template <class Group> Group& group(Vector2 size) { return world.add<Group>("group", {400, 300}, size); }
    // The rectangles of the children from the group's upper left corner, as "x y width height".
    std::string childRectangles(LayoutGroup& group) {
        world.frames(1);
        std::string all;
        Rect r = group.object().get<Rectangle>()->rect();
        for (SceneObject* child : group.object().children()) {
            Rect c = child->get<Rectangle>()->rect();
            Vector3 at = child->localPosition();
            all += format("{0:F0} {1:F0} {2:F0} {3:F0}, ", at.x + c.x - r.x, r.y + r.height - (at.y + c.y + c.height),
                          c.width, c.height);
        }
        return all;
    }
    LayoutElement& addTo(LayoutGroup& group, float width, float height, float flexible = -1) {
        auto& element = world.add<LayoutElement>("child", {0, 0}, {10, 10}, &group.object());
        element.preferredWidth = width;
        element.preferredHeight = height;
        element.flexibleWidth = flexible;
        return element;
    }
};

TEST_F(LayoutTest, RowsDistributeTheirWidth) {
    auto& row = group<HorizontalLayout>({200, 50});
    row.padding = {10, 10, 5, 5};
    row.spacing = 10;
    row.childForceExpandWidth = row.childForceExpandHeight = false;
    addTo(row, 40, 20);
    auto& second = addTo(row, 60, 30);
    EXPECT_EQ(childRectangles(row), "10 5 40 20, 60 5 60 30, ");
    row.childAlignment = Alignment::LowerRight;
    EXPECT_EQ(childRectangles(row), "80 25 40 20, 130 15 60 30, ");
    second.flexibleWidth = 1; // takes the remaining width
    EXPECT_EQ(childRectangles(row), "10 25 40 20, 60 15 130 30, ");
    row.childForceExpandHeight = true;
    // Too narrow: all children shrink equally towards their minimum.
    row.object().get<Rectangle>()->setSizeDelta({100, 50});
    EXPECT_EQ(childRectangles(row), "10 5 28 40, 48 5 42 40, ");
    row.object().child("child")->setActive(false);
    EXPECT_EQ(childRectangles(row).substr(childRectangles(row).find(", ") + 2), "10 5 80 40, ");
}

TEST_F(LayoutTest, RowsRespectPriorityScaleAndDirection) {
    auto& row = group<HorizontalLayout>({200, 50});
    row.childForceExpandWidth = row.childForceExpandHeight = false;
    auto& first = addTo(row, 40, 20);
    addTo(row, 60, 20);
    auto& other = first.object().add<LayoutElement>(); // a second opinion about the same child
    other.preferredWidth = 30;
    EXPECT_EQ(childRectangles(row), "0 0 40 20, 40 0 60 20, ") << "the larger of two equal ones";
    other.priority = first.priority + 1;
    EXPECT_EQ(childRectangles(row), "0 0 30 20, 30 0 60 20, ");
    other.priority = first.priority - 1;
    EXPECT_EQ(childRectangles(row), "0 0 40 20, 40 0 60 20, ");
    row.reverseArrangement = true;
    EXPECT_EQ(childRectangles(row), "60 0 40 20, 0 0 60 20, ");

    row.reverseArrangement = false;
    row.childScaleWidth = row.childScaleHeight = true;
    first.object().setLocalScale({2, 0.5f, 1}); // looks 80 wide and 10 high
    for (bool controls : {true, false}) {
        row.childControlWidth = row.childControlHeight = controls;
        world.frames(1);
        std::vector<float> edges;
        for (SceneObject* child : row.object().children())
            for (int corner : {1, 3}) {
                Vector3 at = child->get<Rectangle>()->worldCorners()[size_t(corner)];
                edges.insert(edges.end(), {at.x - 300, 325 - at.y}); // from the row's upper left corner
            }
        std::vector<float> expected{0, 0, 80, 10, 80, 0, 140, 20};
        for (size_t i = 0; i < edges.size(); ++i) EXPECT_NEAR(edges[i], expected[i], 0.01f) << controls << " " << i;
    }
}

TEST_F(LayoutTest, NestedGroupsAndFittersSettleInOneFrame) {
    auto& column = group<VerticalLayout>({100, 10});
    column.childForceExpandHeight = false;
    column.object().add<SizeFitter>().verticalFit = SizeFitter::Fit::PreferredSize;
    addTo(column, 10, 20);
    auto& inner = world.add<VerticalLayout>("inner", {0, 0}, {10, 10}, &column.object());
    inner.spacing = 2;
    addTo(inner, 10, 30);
    addTo(inner, 10, 40);
    auto& label = world.add<Label>("text", {0, 0}, {10, 10}, &column.object());
    label.setFontSize(20);
    label.setText("a text that needs several lines");
    world.frames(1);
    float text = label.preferredHeight();
    EXPECT_GT(label.lineCount(), 2);
    EXPECT_NEAR(column.object().get<Rectangle>()->size().y, 20 + 72 + text, 0.1f);
    EXPECT_EQ(label.rectangle().size(), Vector2(100, text));
    label.setText("short");
    world.frames(1);
    EXPECT_NEAR(column.object().get<Rectangle>()->size().y, 92 + label.preferredHeight(), 0.1f);
    EXPECT_LT(label.preferredHeight(), text / 2);
    auto& note = world.add<Label>("note", {0, 0}, {10, 10}, &inner.object());
    world.frames(1);
    note.setText("one\ntwo\nthree");
    callMember(inner, "RebuildNow"); // must not keep the column from growing
    world.frames(1);
    EXPECT_NEAR(inner.object().get<Rectangle>()->size().y, 74 + note.preferredHeight(), 0.1f);
}

TEST_F(LayoutTest, GridsFillFromAnyCornerAlongEitherAxis) {
    auto& grid = group<GridLayout>({100, 100});
    grid.cellSize = {30, 20};
    grid.spacing = {5, 5};
    for (int i = 0; i < 4; ++i) addTo(grid, 1, 1);
    EXPECT_EQ(childRectangles(grid), "0 0 30 20, 35 0 30 20, 70 0 30 20, 0 25 30 20, ");
    grid.startCorner = GridLayout::Corner::LowerRight;
    EXPECT_EQ(childRectangles(grid), "70 25 30 20, 35 25 30 20, 0 25 30 20, 70 0 30 20, ");
    grid.startCorner = GridLayout::Corner::UpperRight;
    EXPECT_EQ(childRectangles(grid), "70 0 30 20, 35 0 30 20, 0 0 30 20, 70 25 30 20, ");
    grid.startCorner = GridLayout::Corner::LowerLeft;
    EXPECT_EQ(childRectangles(grid), "0 25 30 20, 35 25 30 20, 70 25 30 20, 0 0 30 20, ");
    grid.startCorner = GridLayout::Corner::UpperLeft;
    grid.constraint = GridLayout::Constraint::FixedRowCount;
    EXPECT_EQ(childRectangles(grid), "0 0 30 20, 35 0 30 20, 0 25 30 20, 35 25 30 20, ");
    grid.startAxis = GridLayout::Axis::Vertical;
    grid.constraint = GridLayout::Constraint::FixedColumnCount;
    EXPECT_EQ(childRectangles(grid), "0 0 30 20, 0 25 30 20, 35 0 30 20, 35 25 30 20, ");
    grid.constraint = GridLayout::Constraint::Flexible;
    grid.spacing = {-30, -20}; // cells overlap completely, so any number fits
    EXPECT_EQ(childRectangles(grid), "0 0 30 20, 0 0 30 20, 0 0 30 20, 0 0 30 20, ");
}

TEST_F(LayoutTest, ColumnsFollowAllChanges) {
    auto& column = group<VerticalLayout>({100, 200});
    column.childControlHeight = column.childForceExpandHeight = false;
    // Rows without a picture take up space, too.
    auto row = [&](float height) -> SceneObject& {
        SceneObject& object = world.create("row", &column.object());
        object.add<Rectangle>().setSizeDelta({10, height});
        return object;
    };
    SceneObject &first = row(20), &second = row(30);
    EXPECT_EQ(childRectangles(column), "0 0 100 20, 0 20 100 30, ");
    column.spacing = 5;
    EXPECT_EQ(childRectangles(column), "0 0 100 20, 0 25 100 30, ");
    first.get<Rectangle>()->setSize(1, 40);
    EXPECT_EQ(childRectangles(column), "0 0 100 40, 0 45 100 30, ");
    second.setSiblingIndex(0);
    EXPECT_EQ(childRectangles(column), "0 0 100 30, 0 35 100 40, ");
    second.setParent(&world.canvas.object());
    EXPECT_EQ(childRectangles(column), "0 0 100 40, ");
    column.childControlHeight = true;
    auto& element = first.add<LayoutElement>();
    element.preferredHeight = 60;
    EXPECT_EQ(childRectangles(column), "0 0 100 60, ");
    element.preferredHeight = 70; // as a tween sets it
    EXPECT_EQ(childRectangles(column), "0 0 100 70, ");
}

TEST_F(LayoutTest, FittersFollowTheirSettings) {
    auto& picture = world.add<AspectFitter>("picture", {400, 300}, {100, 10});
    auto height = [&] { return world.frames(1), picture.object().get<Rectangle>()->size().y; };
    EXPECT_EQ(height(), 10);
    picture.aspectMode = AspectFitter::Mode::WidthControlsHeight;
    picture.aspectRatio = 2;
    EXPECT_EQ(height(), 50);
    picture.aspectRatio = 4;
    EXPECT_EQ(height(), 25);
    // A picture inside its frame, or around it.
    using Mode = AspectFitter::Mode;
    auto& inner =
        world.add<AspectFitter>("inner", {0, 0}, {1, 1}, &world.add<Image>("frame", {400, 300}, {100, 50}).object());
    for (auto [mode, ratio, size] : {std::tuple(Mode::FitInParent, 4.0f, Vector2(100, 25)),
                                     {Mode::FitInParent, 1, {50, 50}},
                                     {Mode::EnvelopeParent, 4, {200, 50}},
                                     {Mode::EnvelopeParent, 1, {100, 100}}}) {
        inner.aspectMode = mode, inner.aspectRatio = ratio;
        world.frames(1);
        EXPECT_EQ(inner.object().get<Rectangle>()->size(), size) << ratio;
    }
    auto& text = world.add<Label>("text", {400, 300}, {100, 10});
    auto& fitter = text.object().add<SizeFitter>();
    text.setText("a line");
    world.frames(1);
    EXPECT_EQ(text.rectangle().size().y, 10);
    fitter.verticalFit = SizeFitter::Fit::PreferredSize;
    world.frames(1);
    EXPECT_NEAR(text.rectangle().size().y, text.preferredHeight(), 0.1f);
    text.object().add<LayoutElement>().minHeight = 3;
    fitter.verticalFit = SizeFitter::Fit::MinSize;
    world.frames(1);
    EXPECT_EQ(text.rectangle().size().y, 3);
}
