#include "engine/graphics/gl/display.h"
#include "engine/ui/prerender_letters.h"
#include "tests/engine/ui/panel_world.h"

using namespace engine;

struct LabelTest : testing::Test {
    PanelWorld world;
    Label& label = world.add<Label>("text", {400, 300}, {200, 100});
    std::string lines() { // after wrapping, separated by bars
        std::string all;
        for (auto& line : label.lines()) {
            if (!all.empty()) all += '|';
            for (size_t i = line.first; i < line.first + line.count; ++i)
                if (auto& c = label.characters()[i]; c.letter != '\n' && (c.isVisible || c.letter == ' '))
                    all += fromCodePoints(&c.letter, 1);
        }
        return all;
    }
};

TEST_F(LabelTest, HugeTextsAreCutOff) {
    std::string letters;
    while (letters.size() < 10'000'000) letters += "血氧仪";
    label.setText(letters);
    EXPECT_GT(label.characters().size(), 60'000u);
    EXPECT_LT(label.characters().size(), 70'000u);
    EXPECT_EQ(label.characters().back().letter, U'仪'); // not cut within a character
    EXPECT_EQ(label.text().size(), letters.size());
}

TEST_F(LabelTest, BreaksLinesWhereAReaderExpectsIt) {
    label.setFontSize(20);
    struct {
        float width;
        const char *text, *lines;
    } cases[] = {
        {200, "Blood pressure", "Blood pressure"},
        {100, "Blood pressure", "Blood |pressure"},
        {100, "two\nlines", "two|lines"},
        {85, "血氧仪正在测量", "血氧仪正|在测量"},
        {85, "请把手指，放好", "请把手|指，放好"}, // a comma never begins a line
        {85, "请把手（放好", "请把手|（放好"},     // nor does a bracket end one
        {60, "Oxygenation", "Oxyge|nation"},       // too long for any line
        {100, "<nobr>AB CD EF</nobr> GH", "AB CD EF |GH"},
        {85, "请测量<nobr>血氧</nobr>了", "请测量|血氧了"}, // the line may break before and after the tag
        {200, "", ""},
    };
    for (auto& c : cases) {
        label.rectangle().setSizeDelta({c.width, 100});
        label.setText(c.text);
        EXPECT_EQ(lines(), c.lines) << c.text;
    }
}

TEST_F(LabelTest, TagsFormatLettersAndUnknownTagsAreShown) {
    struct {
        const char *text, *shown;
    } cases[] = {
        {"<color=red>a</color>b", "ab"},
        {"<b>a</b><i>b</i>", "ab"},
        {"a < b > c", "a < b > c"},
        {"<color=nothing>a", "<color=nothing>a"},
        {"<noparse><b></noparse>", "<b>"},
        {"a<br>b", "a|b"},
        {"<heart>", "<heart>"},
        {"</b>a", "a"},
        {"<#00FF00>a", "a"},
        {"<size=", "<size="},
        {"<link=\"cure\">a</link>b", "ab"},
    };
    for (auto& c : cases) {
        label.setFontSize(12);
        label.setText(c.text);
        EXPECT_EQ(lines(), c.shown) << c.text;
    }
    label.setRichText(false);
    label.setText("<b>a</b>");
    EXPECT_EQ(lines(), "<b>a</b>");
    label.setRichText(true);

    label.setFontSize(10);
    label.setText("a<color=#FF000080>a<size=20>a</size><link=\"cure\">cure</link></color>a");
    const auto& mesh = label.meshes()[0];
    auto color = [&](int letter) {
        return mesh.vertices[size_t(label.characters()[size_t(letter)].vertexIndex)].color;
    };
    auto width = [&](int letter) {
        return label.characters()[size_t(letter)].right - label.characters()[size_t(letter)].left;
    };
    EXPECT_EQ(color(0), (Color{1, 1, 1, 1}));
    EXPECT_EQ(color(1).g, 0);
    EXPECT_NEAR(color(1).a, 0.5f, 0.01f);
    EXPECT_NEAR(width(2), 2 * width(1), 0.01f);
    EXPECT_EQ(color(7), (Color{1, 1, 1, 1}));

    label.setColor({1, 1, 1, 0.5f}); // a fading text: its coloured words fade, too
    label.setText("<color=#FF000080>a</color>b<size=+10>b</size><size=50%>b</size>");
    auto& faded = label.meshes()[0].vertices;
    EXPECT_NEAR(faded[0].color.a, 0.25f, 0.01f);
    EXPECT_NEAR(width(2), 2 * width(1), 0.01f);
    EXPECT_NEAR(width(3), width(1) / 2, 0.01f);
}

TEST_F(LabelTest, SetColorChangesLettersWithoutAColourTag) {
    label.setText("a<color=#00FF00>b</color>");
    label.meshes();
    label.setColor({1, 0, 0, 1});
    auto& corners = label.meshes()[0].vertices;
    EXPECT_EQ(corners[0].color, Color(1, 0, 0, 1));
    EXPECT_EQ(corners[4].color, Color(0, 1, 0, 1));
}

TEST_F(LabelTest, StaysInsideItsRectangle) {
    label.setFontSize(20);
    label.setText("The patient is sleeping soundly in the second bed of the ward");
    label.setOverflow(Label::Overflow::Ellipsis);
    label.rectangle().setSizeDelta({120, 50}); // two lines
    Rect r = label.rectangle().rect();
    size_t drawn = 0;
    for (auto& mesh : label.meshes())
        for (auto& v : mesh.vertices) {
            ++drawn;
            EXPECT_GT(v.position.x, r.x - 4); // a letter's soft edge reaches out a little
            EXPECT_LT(v.position.x, r.x + r.width + 4);
            EXPECT_GT(v.position.y, r.y - 4);
        }
    size_t letters = 0;
    for (auto& c : label.characters()) letters += c.isVisible;
    EXPECT_EQ(drawn, (letters + 1) * 4) << "all letters and the ellipsis";
    EXPECT_LT(letters, 30u);

    label.setOverflow(Label::Overflow::Overflow);
    label.setMaxSize(60);
    label.setMinSize(2);
    label.setAutoSize(true);
    const auto& lines = label.lines();
    EXPECT_GE(lines.back().bottom, r.y - 0.01f);
    float least = 1e9f;
    for (auto& line : lines) least = std::min(least, line.bottom);
    EXPECT_GT(lines.size(), 2u);
    EXPECT_LT(least - r.y, 12) << "the text fills the rectangle";
    label.rectangle().setSizeDelta({120, 100});
    label.setText("Anaesthesia");
    EXPECT_EQ(label.lineCount(), 1) << "smaller letters are better than a broken word";
}

TEST_F(LabelTest, FollowsItsAlignment) {
    label.setFontSize(20);
    label.setText("88");
    Rect r = label.rectangle().rect();
    for (int i = 0; i < 9; ++i) {
        label.setAlignment(Alignment(i));
        const auto& line = label.lines()[0];
        Vector2 f = fractions(Alignment(i));
        EXPECT_NEAR(line.left - r.x, (r.width - (line.right - line.left)) * f.x, 0.01f) << i;
        EXPECT_NEAR(line.bottom - r.y, (r.height - (line.top - line.bottom)) * f.y, 0.01f) << i;
    }
    label.setRightToLeft(true);
    EXPECT_NEAR(label.characters()[0].right, label.lines()[0].right, 0.01f);
    EXPECT_NEAR(label.characters()[1].left, label.lines()[0].left, 0.01f);
    label.setRightToLeft(false);

    label.setAlignment(Alignment::UpperLeft);
    label.setText("88\n<align=right>88</align>\n<align=center>88");
    float height = label.lines()[0].top - label.lines()[0].bottom, width = label.lines()[0].right - r.x;
    label.setLineSpacing(1.5f);
    for (int i = 0; i < 3; ++i) {
        const auto& line = label.lines()[size_t(i)];
        EXPECT_NEAR(line.left - r.x, (r.width - width) * (i == 0 ? 0 : i == 1 ? 1 : 0.5f), 0.01f) << i;
        EXPECT_NEAR(line.top, r.y + r.height - 1.5f * height * float(i), 0.01f) << i;
    }
}

TEST_F(LabelTest, SingleLettersCanBeMoved) {
    label.setText("Hi !");
    world.frames(1);
    auto height = [&](int i) {
        return label.meshes()[0].vertices[size_t(label.characters()[size_t(i)].vertexIndex)].position.y;
    };
    float before = height(1);
    label.moveCharacter(1, {0, 40, 0});
    label.moveCharacter(1, {0, 30, 0});
    label.moveCharacter(2, {0, 30, 0}); // a space has nothing to move
    EXPECT_NEAR(height(1), before + 30, 1e-3f);
    label.ForceMeshUpdate();
    EXPECT_NEAR(height(1), before, 1e-3f);
}

TEST_F(LabelTest, LatinAndChineseComeFromTheInstalledFonts) {
    Keep<Font> font = Font::standard();
    for (char32_t letter : U"Aß血氧仪●○…℃ǎ") { // the last two have no strokes in the first font
        if (!letter) break;
        Font* from = nullptr;
        auto& glyph = font->glyph(letter, from);
        ASSERT_TRUE(glyph.isKnown && from) << uint32_t(letter);
        // The glyph's picture must have pixels inside and outside the letter.
        Texture& page = *from->page(glyph.page);
        int inside = 0, outside = 0;
        auto side = float(Font::pageSize);
        for (int y = int(glyph.uv.y * side); y < int((glyph.uv.y + glyph.uv.height) * side); ++y)
            for (int x = int(glyph.uv.x * side); x < int((glyph.uv.x + glyph.uv.width) * side); ++x)
                (page.data()[size_t(y * Font::pageSize + x)] > 128 ? inside : outside)++;
        EXPECT_GT(inside, 20) << uint32_t(letter);
        EXPECT_GT(outside, 20) << uint32_t(letter);
    }
    Font* from = nullptr;
    font->glyph(U' ', from);
    EXPECT_EQ(from, font.get()) << "the width of a space must match the letters around it";
    EXPECT_NE(&font->glyph(U'✅', from), &font->glyph(U'❌', from)) << "the two signs must differ";
    EXPECT_THROW(Font::read(Bytes{1, 2, 3}, "broken.ttf"), Error);
    label.setText("a text");
    float width = label.preferredWidth();
    Font::setStandard(font->fallbackFontAssetTable.at(0));
    EXPECT_NE(label.preferredWidth(), width);
    Font::setStandard(nullptr);
    EXPECT_EQ(label.preferredWidth(), width);
}

// Fonts that were converted badly say 64 units per em for letters that are 2048 units large.
TEST_F(LabelTest, FontsWithMuchTooLargeLettersAreRefused) {
    Bytes file = files::readBytes("/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf");
    auto number = [&](size_t at) {
        return size_t(file[at]) << 24 | file[at + 1] << 16 | file[at + 2] << 8 | file[at + 3];
    };
    size_t entry = 12; // of the table "head" in the font's list of tables
    while (std::string_view(reinterpret_cast<char*>(&file[entry]), 4) != "head") entry += 16;
    uint8_t* unitsPerEm = &file[number(entry + 8) + 18];
    EXPECT_NO_THROW(Font::read(file, "sound.ttf"));
    unitsPerEm[0] = 0, unitsPerEm[1] = 64;
    EXPECT_THROW(Font::read(file, "large.ttf"), Error);
}

TEST_F(LabelTest, StrokesOfBoldChineseLettersStayApart) {
    Display display{world, {.width = 800, .height = 600}};
    label.setFontSize(96);
    label.setColor({1, 1, 1, 1});
    label.setText("置");
    auto strokes = [&] { // the most that a vertical line through the letter crosses
        world.frames(1);
        auto drawn = display.picture();
        int most = 0;
        for (int x = 300; x < 500; ++x) {
            int crossed = 0;
            for (int y = 200; y < 400; ++y) crossed += drawn->pixel(x, y).g > 0.5f && drawn->pixel(x, y - 1).g <= 0.5f;
            most = std::max(most, crossed);
        }
        return most;
    };
    int regular = strokes();
    EXPECT_GE(regular, 7);
    label.setStyle(Label::Style::Bold);
    EXPECT_EQ(strokes(), regular);
}

TEST_F(LabelTest, LettersArePreparedAFewPerFrame) {
    Keep<Font> font = Font::standard();
    font->clear();
    auto inkedPixels = [&] {
        int inked = 0;
        for (uint8_t pixel : font->page(0)->data()) inked += pixel > 128;
        return inked;
    };
    prerenderLetters(*font, "诊所血氧待治疗金币声望按键继续诊所");
    world.frames(1);
    int first = inkedPixels();
    EXPECT_GT(first, 0);
    world.frames(8);
    int all = inkedPixels();
    EXPECT_GT(all, 3 * first);
    label.setText("诊所血氧");
    world.frames(2);
    EXPECT_EQ(inkedPixels(), all);
}
