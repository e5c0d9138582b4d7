// Varyings that share slots: which do, and that every value still arrives.
#include <gtest/gtest.h>

#include <random>

#include "bed/seeds.h"
#include "legacy/link/random_programs.h"
#include "legacy/shader/views.h"

using namespace tzc;

namespace {

// The field order is part of the contract: the tests fill this by position, as in {1, "MOV @,
// a.z", "flat"}, and pairWith unpacks it in the same order. A new field belongs at the end.
struct Varying {
    // Must be 1 to 4, as pairWith cuts the mask out of "xyzw" by this length.
    uint32_t width;
    // A "#" stands for the same temp without a mask, so a writer can read it back as "#.x" or
    // build a label from it.
    std::string writer = "MUL @, a.wzyx, k";  // "@" is the target
    std::string qualifier = "";
    // An unread varying is still declared in both stages; only the code that would use it is left
    // out.
    bool isRead = true;
    // Goes directly before "float", so a text that is not empty must end with a space.
    const char* precision = "";
};

// The fragment stage gives each varying a weight of its own, and sums them up.
std::vector<std::string> pairWith(const std::vector<Varying>& varyings, bool isOld = false) {
    const std::string head = isOld ? "client(3) version(1, 1)" : "";
    // The position lives in t1, which a writer may add to or replace. That is how side results,
    // such as a table element chosen by a varying, become visible.
    std::string vertex = "vertex " + head +
                         "\nattribute float4 a\nattribute float4 p\nuniform float4 k\n"
                         "output float4 gl_Position = t1\nMOV t1, p\n";
    std::string fragment = "fragment " + head + "\noutput float4 " +
                           (isOld ? "gl_Color" : "color location(0)") + " = t1\nMOV t1, 0.0\n";
    // Varying i is named v<i> and lives in t<10+i>, so a writer can name the temp of another: t10
    // is that of the first. Writers that need temps of their own must stay clear of this range.
    for (size_t i = 0; i < varyings.size(); ++i) {
        const auto& [width, writer, qualifier, isRead, precision] = varyings[i];
        const std::string name = "v" + std::to_string(i), temp = "t" + std::to_string(10 + i);
        const std::string own = "." + std::string("xyzw", width);
        const std::string declared = precision + std::string("float") +
                                     (width > 1 ? std::to_string(width) : "") + " " + name + " " +
                                     qualifier;
        // For the second varying with width 2, "MUL @, a.wzyx, k" becomes "MUL t11.xy, a.wzyx, k".
        // The "@" goes first, and what replaces it holds no "#" that the outer call could catch.
        vertex += "output " + declared + " = " + temp + "\n" +
                  replaced(replaced(writer, "@", (temp + own).c_str()), "#", temp.c_str()) + "\n";
        fragment += "attribute " + declared + "\n";
        // The sum is also turned by one component after each varying. The x of a vector v0 ends up
        // in another component than the x of v1, so values that change places change the color.
        if (isRead)
            fragment += "MUL t2, " + name + own + ", " + std::to_string(i + 1) +
                        ".0\nADD t3, t1, t2\nMOV t1, t3.yzwx\n";
    }
    return {vertex, fragment};
}

// Gives one digit for each fragment input that still has a slot of its own, in the order of the
// shader. "41" is an input of four components followed by a scalar. Only meaningful after the
// link, which sets the flag.
std::string widthsOf(const LegacyProgram& program) {
    std::string widths;
    for (const ztATTRIBUTE* input : attributesOf(program.shaders[ztHINTS_STAGE_FRAGMENT].get()))
        if (!(input->flags & ztATTRIBUTE_FLAG_PACKED_AWAY))
            widths += std::to_string(sl::typeInfoOf(input).components);
    return widths;
}

TEST(VaryingPacking, GroupsAreFormedByWidth) {
    const Varying one = {1}, two = {2}, three = {3};
    // Each case pairs the varyings with the widths left after the link. Five scalars give "41", as
    // four fill a slot and one is left over. In the cases with "21" the first and last scalar meet
    // while the middle one, by the way it is written, stays alone. In "424" the four scalars merge
    // around the pair, which keeps its place.
    const std::pair<std::vector<Varying>, std::string> cases[] = {
        {{one, one, one}, "3"},
        {{two, two, two}, "42"},
        {{one, three, one}, "41"},
        {{one, two, one, one, one, {4}}, "424"},
        {{one, one, one, one, one}, "41"},
        {{two, {2, "NORM @, a"}}, "22"},
        {{one, {1, "SIN #, a"}, one}, "21"},
        {{one, {1, "DP3 @, a, k"}, {1, "MOV @, a.z", "flat"}}, "3"},
        {{one, {1, "ATAN @, t10.x"}, one}, "21"},
        // One that is an index too is followed to its new component.
        {{one, {1, "uniform float4 table[2]\nMUL @, a, 0.0\nADD t1, p, table[#.x]"}, one}, "3"},
        {{two, {2, "uniform float4 table[2]\nMUL @, a, 0.0\nADD t1, p, table[#.y]"}}, "4"},
        {{one,
          {1,
           "variable float4 box[2] = t60\nMOV t60, k\nMOV t61, p\nMUL @, a, 0.0\n"
           "MOV box[#.x], a\nADD t1, t60, t61"},
          one},
         "3"},
        {{one, {1, "storageblock data size(16)\nMUL @, a, k\nSTORE #.x, data.x, 4u"}, one}, "3"},
        // The temps of an array stay where they are.
        {{one, one, {1, "variable float4 array[2] = #\nMUL @, a, k"}}, "21"},
    };
    // Each case is checked twice: linksRight compares what the programs do, then a link of its own
    // shows the widths. Right values alone would not tell whether anything was packed.
    for (const auto& [varyings, widths] : cases) {
        const std::vector<std::string> texts = pairWith(varyings);
        // The case that writes to a storage block runs on another chip than the rest.
        const bool stores = texts[0].find("STORE") != std::string::npos;
        EXPECT_EQ(linksRight(texts, {.chip = stores ? "unified" : "es3", .level = 0}), "")
            << widths;
        LegacyProgram program(texts);
        ASSERT_EQ(program.link(useLevel(0)), ztSTATUS_OK);
        EXPECT_EQ(widthsOf(program), widths);
    }
    // That of a point would replace a neighbour too.
    useChip("es3");
    LegacyProgram sprites(pairWith({one, one, one}));
    // The flag is set between parsing and linking, on v1, as the fragment stage declares its
    // inputs in the order of the list. The outer two then share a slot and v1 keeps its own.
    sprites.shaders[ztHINTS_STAGE_FRAGMENT]->attributes[1]->flags |= ztATTRIBUTE_FLAG_TEXTURE;
    ASSERT_EQ(sprites.link(useLevel(0)), ztSTATUS_OK);
    EXPECT_EQ(widthsOf(sprites), "21");
}

// Where the link of a stage alone has made code, its inputs keep their places.
TEST(VaryingPacking, APipelinePacksOnEveryRoadToTheOlderGenerator) {
    // Nine scalars and a pair are eleven components, which need three slots of four at least.
    // Unpacked they would take ten.
    std::vector<Varying> varyings(9, {1, "MOV @, a.wzyx"});
    varyings.push_back({2, "MOV @, a.xz"});
    for (const char* chip : {"es3", "unified"}) {
        for (const uint32_t level : {ztNURCG_LEGACY, ztNURCG_NUR}) {
            useChip(chip);
            const uint32_t flags = useLevel(level) | ztLINK_SEPARATE_STAGES;
            LegacyProgram program(pairWith(varyings));
            // Both stages are linked alone before the pipeline link joins them, so the packing has
            // to cope with stages that have already been through a link.
            for (const uint32_t slot : {ztHINTS_STAGE_VERTEX, ztHINTS_STAGE_FRAGMENT}) {
                ztSHADER* stage = program.shaders[slot].get();
                ASSERT_EQ(ztLinkProgram(1, &stage, flags, nullptr, nullptr), ztSTATUS_OK);
            }
            ASSERT_EQ(ztLinkProgramPipeline(ztGRAPHICS_STAGE_COUNT, program.pointers().data(),
                                            &program.state),
                      ztSTATUS_OK);
            // The position, a pair with two of the floats, and the other seven.
            EXPECT_EQ(program.state.hints->vsOutputSlots, 4u) << chip << level;
        }
    }
}

TEST(VaryingPacking, EveryValueArrives) {
    // The writers differ in how the target comes about: in one step, on two paths of a jump, in
    // two conditional halves, or read again afterwards. The last two pass its x on to t1, so a
    // read that was not moved along with the varying shows in the position. With "#" in their
    // names, the label and the table stay unique when one writer is drawn twice.
    const char* const writers[] = {
        "MUL @, a.wzyx, k",
        "MOV @, a.yxwz",
        "DP4 @, a, k",
        "MOV @, k\nJMP.L skip#, k.x, k.y\nADD #.x, a.z, 1.0\nskip#:",
        "CMP.LZ @, k.yzwx, a\nCMP.GEZ @, k.yzwx, a.zwxy",
        "ADD @, a, k.y\nSIN t5.x, p.y\nMUL t6.x, #.x, t5.x\nADD t1.x, t6.x, t5.x",
        "uniform float4 table#[3]\nSET.L @, a.yzwx, k\nMUL t6, table#[#.x+1], p\nADD t1, t6, k",
    };
    // The seed settles the whole program, and the failure message prints it together with the
    // road, which is enough to repeat a case.
    for (const uint32_t seed : seeds(40)) {
        std::mt19937 random(seed);
        std::vector<Varying> varyings(2 + random() % 6);
        // The width comes from 0 to 6 taken modulo 4, so 1, 2 and 3 are twice as likely as 4,
        // which has no room for a neighbour. The braces draw from left to right, which keeps a
        // seed's varyings the same with each compiler.
        for (Varying& varying : varyings)
            varying = {uint32_t(1 + random() % 7 % 4), writers[random() % std::size(writers)],
                       random() % 4 ? "" : "flat", random() % 6 != 0,
                       random() % 3 ? "" : "mediump "};
        const Road& road = kRoads[random() % kRoads.size()];
        // A truncation makes the stages be linked once more.
        const bool relinks = random() % 3 == 0;
        // The texts must be in the old language for the relinking case and for the "basic" chip.
        const std::vector<std::string> texts = pairWith(varyings, relinks || road.chip == "basic");
        const auto build = [&](LegacyProgram& program) {
            program.add(parseLegacy(texts[0] + (relinks ? "CONV t1.z, k.z, float" : "")));
            program.add(parseLegacy(texts[1]));
            // The CONV is the last instruction only because it was appended behind all other
            // vertex code. Anything added after it would get the rounding mode instead.
            if (relinks) codeOf(program.shaders[0].get()).back().rounding = ztSL_ROUND_RTZ;
        };
        ASSERT_EQ(legacyLinksRight(build, {.chip = road.chip,
                                           .level = road.level % 2,
                                           .isPipeline = random() % 4 == 0}),
                  "")
            << seed << ", " << road.name();
    }
}

}  // namespace
