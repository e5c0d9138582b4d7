// Written programs: built-ins, what linking saves, and the other ways to call the linker.
#include <gmock/gmock.h>

#include <cstring>
#include <regex>

#include "bed/chip_with.h"
#include "bed/nur/io_block.h"
#include "bed/option_word.h"
#include "bed/program/linked.h"
#include "bed/program/resources.h"
#include "hep_test.h"
#include "link/random_program.h"
#include "link/request.h"
#include "link/stage_text.h"
#include "nur/symbol/reg_symbol.h"
#include "tzc/driver_options.h"
#include "tzc/nur/api.h"
#include "tzc/options.h"
#include "tzc/shader_api.h"

using testing::ElementsAre;
using testing::ElementsAreArray;

namespace {

// Each name goes to useChip, and a test that loops over this array links its programs once for
// each of them. A new name here therefore multiplies the work: the test of the unordered
// conditions alone links 6 conditions times 12 pieces of code times 4 chips, which is 288
// programs.
constexpr const char* kChips[] = {"full", "unified", "small", "reference"};

// The size in the states is in bytes, and the division by 4 turns it into a count of 32-bit words.
// The span owns nothing, so the states have to outlive it. Callers whose request ends with their
// own scope copy the words into a vector before they return.
std::span<const uint32_t> wordsOf(const TZC_HW_PIPELINE_SHADERS_STATES& states) {
    return {states.stateBuffer, states.stateBufferSize / 4};
}

// Each case is a pair of stage texts that is linked for the four chips. linksRight answers with a
// text about what went wrong, so an empty string is the only good result, and the message of a
// failure names the case and the chip.
TEST(Programs, BuiltInsAndSharedLocations) {
    // The varying takes z and x of the input in that order and halves them, so v.x is place.z *
    // 0.5 and v.y is place.x * 0.5. A value that arrives in the wrong channel thus differs from
    // the expected one, unless the inputs happen to be alike.
    const std::string out = "vec2 out layout(location=3) v;", write = "MUL v, place.zx, 0.5\n";
    const std::string in = "vec2 in layout(location=3) v;";
    // The numbers in the declarations matter as much as the code. In the case of the overlapping
    // arrays, a covers locations 1 and 2 in component 0, b covers 2 and 3 in component 1, c covers
    // 3 and 4 in component 2, and d covers 4 and 5 in component 3. Locations 2, 3 and 4 thus hold
    // two arrays each. They are declared out of order, so a place cannot simply be counted up from
    // the order of declaration.
    const struct {
        const char* what;
        std::string vertex, fragment;
    } cases[] = {
        {"ids",
         vertexText(out + "int in gl_VertexIndex; int in gl_InstanceIndex;",
                    "CONVERT v.x, gl_InstanceIndex\nCONVERT v.y, gl_VertexIndex"),
         fragmentText(in, "MOV color, v.xyyx")},
        {"points", vertexText("float out gl_PointSize;" + out, write + "MOV gl_PointSize, 3.0"),
         fragmentText("vec2 in gl_PointCoord;" + in, "ADD color, v.xyyx, gl_PointCoord.xxyy")},
        {"primitive id", vertexText(out, write),
         fragmentText("int in flat gl_PrimitiveID;" + in,
                      "MOV color.xyz, v.xyy\nCONVERT color.w, gl_PrimitiveID")},
        {"the one device", vertexText(out, write),
         fragmentText("int in gl_DeviceIndex; vec4[2] global table; int global i;" + in,
                      "MOV table[0], v.xyyx\nCONVERT i, v.x\nAND_BITWISE i, i, 1\n"
                      "MOV table[i.x], v.yxxy\nMOV table[gl_DeviceIndex.x], v.yyyy\n"
                      "ADD color, table[i.x], table[gl_DeviceIndex.x]")},
        {"the layer that nobody has written, as the value of a phi", vertexText(out, write),
         fragmentText("int in flat gl_Layer; int global n;" + in,
                      "LABEL start:\nMOV color, v.xyyx\nJMPC.gt end, v.x, 0.0\nLABEL other:\n"
                      "JMP end\nLABEL end:\nSPV_PHI n, {[gl_Layer, start], [7, other]}\n"
                      "CONVERT color.w, n")},
        {"whether it is a helper", vertexText(out, write),
         fragmentText("bool in gl_HelperInvocation; bool global b;" + in,
                      "MOV color, v.xyyx\nCONVERT color.w, gl_HelperInvocation\n"
                      "MOV b, gl_HelperInvocation\nCSELECT.nz color.z, b, 2.0, v.x\n"
                      "JMPC.nz end, gl_HelperInvocation\nADD color.x, v.x, 1.0\nLABEL end")},
        {"depth before the colours", vertexText(out, write),
         fragmentText("float out gl_FragDepth; vec2 out layout(location=2) second;" + in,
                      "MOV gl_FragDepth, v.y\nADD second, v, v\nMOV color, v.yxxy")},
        {"attributes in one location",
         vertexText(out + "float in layout(location=2 component=3) a; vec2 in layout(location=2 "
                          "component=0) b;",
                    "MAD v, b.yx, a.xx, b"),
         fragmentText(in, "MOV color, v.xyyx")},
        {"colours in one location", vertexText(out, write),
         fragmentText(in + "vec2 out layout(location=1 component=2) high; vec2 out "
                           "layout(location=1 component=0) low;",
                      "MOV color, v.xyyx\nADD high, v, 1.0\nMUL low, v.yx, 3.0")},
        {"the first component where another names its own",
         vertexText(
             "vec2 in layout(location=2) a; float in layout(location=2 component=3) b;"
             "vec2[2] out layout(location=1) low; float out layout(location=2 component=2) c;",
             "MUL low[0], a, b.xx\nADD low[1], a.yx, b.xx\nADD c, b, a.x"),
         fragmentText(
             "vec2[2] in layout(location=1) low; float in layout(location=2 component=2) c;"
             "vec3 out layout(location=1) rgb; float out layout(location=1 component=3) a;",
             "MOV color, low[1].xyyx\nMUL rgb, low[0].xyx, c.xxx\nMOV a, c")},
        {"both in OpenGL",
         vertexText("vec2 out v; float in layout(location=2 component=3) a; vec2 in "
                    "layout(location=2 component=0) b;",
                    "MAD v, b.yx, a.xx, b", "GL"),
         fragmentText("vec2 in v; vec2 out layout(location=1 component=2) high; vec2 out "
                      "layout(location=1 component=0) low;",
                      "MOV color, v.xyyx\nADD high, v, 1.0\nMUL low, v.yx, 3.0", "GL")},
        {"arrays of which each shares a location with the next",
         vertexText("float[2] out layout(location=1 component=0) a;"
                    "float[2] out layout(location=4 component=3) d;"
                    "float[2] out layout(location=3 component=2) c;"
                    "float[2] out layout(location=2 component=1) b;",
                    "MOV a[0], place.x\nMOV a[1], place.y\nMOV b[0], place.z\nMOV b[1], place.w\n"
                    "ADD c[0], place.x, 1.0\nADD c[1], place.y, 1.0\nADD d[0], place.z, 1.0\n"
                    "ADD d[1], place.w, 1.0"),
         fragmentText("float[2] in layout(location=1 component=0) a;"
                      "float[2] in layout(location=4 component=3) d;"
                      "float[2] in layout(location=3 component=2) c;"
                      "float[2] in layout(location=2 component=1) b;",
                      "MOV color.x, a[1]\nMOV color.y, b[1]\nMOV color.z, c[0]\nMOV color.w, d[1]\n"
                      "ADD color.x, color.x, d[0]\nADD color.y, color.y, a[0]")},
        {"members that an index chooses, with modifiers",
         vertexText("struct Pair { vec4 a; vec4 b; }\nstruct Pair out layout(location=1) pair;",
                    "MOV vec4 pair[0], place\nADD vec4 pair[1], place, 1.0"),
         fragmentText("struct Pair { vec4 a; vec4 b; }\nstruct Pair in layout(location=1) pair;"
                      "int global i;",
                      "CONVERT i, vec4 pair[0].x\nAND_BITWISE i, i, 1\n"
                      "MUL color, vec4 pair[i.x].neg, 2.0\nMAD color, vec4 pair[i.x].abs, 3.0, "
                      "color")},
        {"interpolations that only the reader names",
         vertexText(numbered(4, "float out layout(location=#) v#;"),
                    numbered(4, "MUL v#, place.x, #.5")),
         fragmentText("float in flat layout(location=0) v0; float in layout(location=1) v1;"
                      "float in flat layout(location=2) v2; float in layout(location=3) v3;",
                      "MAD color.xy, v0.xx, v1.xx, v2.xx\nADD color.zw, v3.xx, v1.xx")},
    };
    // Indices that are computed at run time are masked before use. In the cases of the device and
    // of the chosen members, i is a converted varying ANDed with 1, so it is 0 or 1 and stays
    // within the two elements that are declared. Keep the mask when such a case is changed, since
    // an index out of range would leave no defined result to compare.
    for (const auto& [what, vertex, fragment] : cases) {
        for (const char* chip : kChips) {
            EXPECT_EQ(linksRight({vertex, fragment}, {.chip = useChip(chip), .runs = 1}), "")
                << what << " on " << chip;
        }
    }
}

// The stand-in for gl_FragColor has no location, and the others may come first.
TEST(Programs, TheBuiltInColourIsTheFirstTarget) {
    // The position in this array is the number that the orders below refer to: 0 is the depth, 1
    // the colour and 2 the sample mask. The code of the shader stays the same while only the
    // declarations change places, so a difference between the rounds can come from the order
    // alone.
    const std::string outputs[] = {"float out hp gl_FragDepth;", "vec4 out hp gl_Color;",
                                   "int out hp gl_SampleMask;"};
    // The three orders are rotations, so each output is declared first once, second once and last
    // once. The colour stands first only in the order 1, 2, 0, and in the other two it has to
    // become the first target although something else precedes it.
    for (const std::array order : {std::array{0, 1, 2}, {1, 2, 0}, {2, 0, 1}}) {
        for (const char* chip : kChips) {
            const std::string fragment = stageText(
                "ES20:fragment",
                "vec2 in hp v;" + outputs[order[0]] + outputs[order[1]] + outputs[order[2]],
                "MOV gl_FragDepth, v.x\nMOV gl_SampleMask, 6\nADD gl_Color, v.xyyx, 0.25");
            // The first entry of the order is enough to name the round in a failure, because no
            // two of the rotations begin with the same number.
            EXPECT_EQ(
                linksRight({vertexText("vec2 out hp v;", "MUL v, place.zx, 0.5", "ES20"), fragment},
                           {.chip = useChip(chip), .runs = 1}),
                "")
                << order[0] << chip;
        }
    }
}

// A front end that builds a shader once gives each copy its specialisation constants.
TEST(Programs, AUniformWithAValueIsFolded) {
    // The shader is read once, and its text leaves the value of count open. With a count of 1 the
    // jump is taken and the colour is 1.0. With 4 the jump falls through, and the colour is 4.0
    // times 3.0, which is 12.0. The two values thus take different paths through the same source.
    const ShaderPtr built = readShader(fragmentText(
        "int uniform count; float global scale;",
        "CONVERT scale, count\nMOV color, scale.xxxx\nJMPC.lt end, count, 2\nMUL color, color, "
        "3.0\nLABEL end"));
    // Each round works on a copy of its own. The constant and the flag are set on symbols of the
    // copy, so the shader that was built first still has no value when the second round copies it.
    for (const uint32_t count : {1, 4}) {
        NUR_Shader* copy = nullptr;
        ASSERT_EQ(tzcCopyShader(&copy, built.get()), ztSTATUS_OK);
        // The constant is handed over as raw 32-bit words. Only the first one carries the count,
        // and the initialiser sets the other 31 to zero, so nothing undefined is passed along.
        const uint32_t value[32] = {count};
        NUR_Symbol* uniform = findSymbol(copy, "count");
        // The call stores the value in the copy's table of constants and writes its id straight
        // into the uniform. Both this and the flag after it have to be in place before the link,
        // since it is the link that folds the value.
        ASSERT_EQ(NUR_Shader_AddConstant(copy, NUR_TYPE_INT, value, &uniform->uniform->constId),
                  TZC_OK);
        NUR_Symbol_SetFlag(uniform, NUR_UNIFLAG_INITIALIZED);
        const ShaderPtr vertex = readShader(vertexText());
        NUR_Shader* const stages[] = {vertex.get(), copy};
        const LinkedProgram program(stages, {.chip = useChip("full")});
        EXPECT_EQ(program.status, ztSTATUS_OK);
        EXPECT_EQ(program.difference(), "") << count;
        // One instruction for either count is the proof of the folding. The conversion, the
        // comparison, the jump and the multiplication all depend on count alone, so once it is
        // known only the write of a constant colour is left. A correct picture alone would not
        // show this, which is why the count is checked beside the difference.
        EXPECT_EQ(program.pep.stages[TZC_PEP_STAGE_FRAGMENT].instCount, 1u);
        // The copy is a plain pointer that no ShaderPtr owns, so it is destroyed by hand. This
        // comes after the last look at the program, which was linked from it.
        EXPECT_EQ(tzcDestroyShader(copy), ztSTATUS_OK);
    }
}

// A front end may name each value that the application pushes, and not the block.
TEST(Programs, PushedValuesLieInRegisters) {
    // The offsets leave holes on purpose. A float at 4 ends at 8, the vec2 at 16 ends at 24, the
    // two vec4 from 32 end at 64, and the ivec3 begins right there. Registers that were handed out
    // by counting the values, and not by their offsets, would not match what is pushed.
    const std::string values =
        "float uniform layout(offset=4) scale; vec2 uniform layout(offset=16) shift;"
        "vec4[2] uniform layout(offset=32) tints; ivec3 uniform layout(offset=64) last;";
    for (const char* name : kChips) {
        const ShaderPtr shaders[] = {
            readShader(vertexText(values + "vec2 out layout(location=0) v;",
                                  "MAD v, place.xy, scale.xx, shift")),
            readShader(fragmentText(values + "vec2 in layout(location=0) v; vec4 global t;",
                                    "CONVERT t, last.xyzx\nMAD t, t, tints[1], v.xyyx\n"
                                    "ADD color, t, tints[0]"))};
        // Both stages declare all four values, although the vertex code uses only scale and shift
        // and the fragment code only last and tints. The class is therefore changed in both
        // shaders, before either of them is linked. The result of findSymbol is used directly, so
        // a name in the list has to occur in both texts.
        for (const ShaderPtr& shader : shaders) {
            for (const char* value : {"scale", "shift", "tints", "last"})
                findSymbol(shader.get(), value)->storageClass = NUR_UNIFORM_PUSH_CONSTANT;
        }
        // By an option, all that may goes to memory.
        for (const char* options : {"", "-DUBO:heuristics:1"}) {
            // The two shader objects are read once per chip and then linked twice, first without
            // options and then with the one that prefers memory. The changed storage class thus
            // has to hold for both links.
            EXPECT_EQ(linksRight(std::vector{shaders[0].get(), shaders[1].get()},
                                 {.chip = useChip(name), .options = options, .runs = 1}),
                      "")
                << name << options;
        }
    }
}

// Without the layout that they are linked with, in which one range is for both stages.
TEST(Programs, StagesMayBeCompiledUpToALevelFirst) {
    // The block has three vec4 and begins at byte 48 of the pushed values, so it ends at 96. One
    // LOAD has the fixed offset 16. The other takes its offset from n, which is v.x converted,
    // ANDed with 1 and multiplied by 16. That gives 0 or 16, a step of exactly one vec4, so the
    // access is dynamic and yet stays inside the array.
    const std::string pushed =
        "struct Pushed { vec4[3] a; } struct Pushed push_constant layout(std430 offset=48) pushed;"
        "vec4 global t; uint global n;";
    const ShaderPtr shaders[] = {
        readShader(vertexText("vec4 out layout(location=0) v;", "MOV v, place.wzyx")),
        readShader(fragmentText(pushed + "vec4 in layout(location=0) v;",
                                "LOAD color, pushed, 16u\nCONVERT n, v.x\nAND_BITWISE n, n, 1u\n"
                                "MUL n, n, 16u\nLOAD t, pushed, n\nADD color, color, t"))};
    // Four chips, two sets of flags and four levels make 32 links of the same pair. The flag for
    // robust access is part of the product because it changes how the LOAD with the computed
    // offset is compiled, and that happens at a level that may lie before or after the point where
    // the first compile stops.
    for (const char* name : kChips)
        for (const uint32_t flags : {0u, uint32_t{TZC_COMPILE_ROBUST_ACCESS}})
            for (const uint32_t level : {TZC_COMPILE_TO_HIGH, TZC_COMPILE_TO_MIDDLE,
                                         TZC_COMPILE_TO_LOW, TZC_COMPILE_TO_MACHINE})
                EXPECT_EQ(linksRight(
                              std::vector{shaders[0].get(), shaders[1].get()},
                              {.chip = useChip(name), .flags = flags, .runs = 2, .firstTo = level}),
                          "")
                    << name << " " << flags << " " << level;
}

// The distances of one that was compiled apart have other places than those of a linked program.
TEST(Programs, AStageThatWasCompiledApartFindsItsDistances) {
    // The place of the @ is fixed: the nine characters of "float[4] " come before it, so it has
    // index 9, and the lambda below replaces just that character. If the type is written
    // differently, for instance with two digits, the index has to change as well.
    const std::string distances = "float[4] @ gl_ClipDistance;";
    const auto on = [&](const char* side) { return std::string(distances).replace(9, 1, side); };
    // Only one stage is compiled ahead in each round, chosen by the bit in firstStages, while the
    // other comes to the link as source. The level is combined with the flag for separate stages,
    // so the first compile does not count on a partner. The fragments read distances 3 and 1,
    // which are place.x times 3.5 and 1.5, and a shifted place gives another number.
    for (const uint32_t stage : {TZC_PEP_STAGE_VERTEX, TZC_PEP_STAGE_FRAGMENT})
        for (const uint32_t level : {TZC_COMPILE_TO_HIGH, TZC_COMPILE_TO_MACHINE})
            EXPECT_EQ(linksRight({vertexText(on("out"), numbered(4,
                                                                 "MUL gl_ClipDistance[#], "
                                                                 "place.x, #.5")),
                                  fragmentText(on("in"),
                                               "MOV color, gl_ClipDistance[3].xxxx\n"
                                               "MOV color.y, gl_ClipDistance[1]")},
                                 {.chip = useChip("full"),
                                  .runs = 1,
                                  .firstTo = level | TZC_COMPILE_SEPARATE_STAGES,
                                  .firstStages = 1u << stage}),
                      "")
                << stage << " " << level;
}

TEST(Programs, AnEarlierCompileMayHaveKnownOtherRanges) {
    // The two layouts describe the same bytes differently. This range covers only the 16 bytes
    // from 16 on, where the block of the shader lies, and belongs to the fragment stage alone. The
    // common one starts at 0 and is 32 long, so the block lies in its second half. Registers that
    // are counted from the start of a range therefore differ between the two.
    const TZC_PROGRAM_PUSH_CONST_RANGE own = {{16, 16}, 1 << TZC_PEP_STAGE_FRAGMENT};
    TZC_PROGRAM_RESOURCE_LAYOUT layout = {.pushConstCount = 1, .pushConsts = &own};
    const TZC_PUSH_CONST_RANGE common = {0, 32};
    TZC_SHADER_RESOURCE_LAYOUT firstLayout = {.pushConstCount = 1, .pushConsts = &common};
    // Gives the disassembled fragment code after an optional first compile to the given level.
    // Level 0 skips that step, which makes it the plain link that the others are compared with.
    // The request is built anew in each call, because the compile works on the shader that the
    // request holds.
    const auto codeAfter = [&](uint32_t level) {
        LinkRequest request(
            useChip("full"),
            {vertexText(),
             fragmentText("struct Data { vec4 a; }"
                          "struct Data push_constant layout(std430 offset=16) pushed;",
                          "LOAD color, pushed, 0u")});
        // The parameter points at the very shader that the request will link afterwards, and at
        // the request's own context. Whatever the first compile has settled by its own layout is
        // thus still in the shader when the link arrives with the other one.
        TZC_COMPILE_PARAM first = {.clientApi = NUR_CLIENT_VK,
                                   .systemContext = &request.context,
                                   .compileFlags = level,
                                   .shader = request.param.shaders[TZC_PEP_STAGE_FRAGMENT],
                                   .resourceLayout = &firstLayout};
        EXPECT_EQ(level ? tzcCompileShader(&first, nullptr) : ztSTATUS_OK, ztSTATUS_OK);
        // The program's layout is set only now, after the first compile. It lives in the body of
        // the test and is caught by reference, so the pointer stays valid during the link.
        request.param.resourceLayout = &layout;
        EXPECT_EQ(request.link(), ztSTATUS_OK);
        return disassemble(request.pep.stages[TZC_PEP_STAGE_FRAGMENT], request.chip.caps);
    };
    // Comparing the text of the code is stricter than running it. A register that was left over
    // from the first layout would show up here even if the values in it happened to be right.
    for (const uint32_t level : {TZC_COMPILE_TO_HIGH, TZC_COMPILE_TO_MACHINE})
        EXPECT_EQ(codeAfter(level), codeAfter(0)) << level;
}

// A layout should name it once. Each mention gives it a place, and the code reads the last one.
TEST(Programs, ARangeThatIsNamedTwiceLiesWhereTheCodeReadsIt) {
    ShaderPtr fragment =
        readShader(fragmentText("vec4 uniform layout(offset=16) tint;", "MOV color, tint"));
    NUR_Symbol* tint = findSymbol(fragment.get(), "tint");
    // The text declares an ordinary uniform, and only this assignment makes it a pushed value. It
    // has to happen before the shader is moved into the request and linked, since the storage
    // class decides which layout applies to it.
    tint->storageClass = NUR_UNIFORM_PUSH_CONSTANT;
    const TZC_PROGRAM_PUSH_CONST_RANGE range = {{16, 16}, 1 << TZC_PEP_STAGE_FRAGMENT};
    // Both entries are equal in offset, size and stage, so the second mention brings nothing new.
    // The link is expected to succeed and to report one entry and not two.
    const TZC_PROGRAM_PUSH_CONST_RANGE ranges[] = {range, range};
    TZC_PROGRAM_RESOURCE_LAYOUT layout = {.pushConstCount = 2, .pushConsts = ranges};

    LinkRequest request(useChip("full"), {vertexText()});
    // The request takes over the shader here, and the local pointer is empty afterwards. The
    // symbol that was looked up before is still good, because the shader itself has not moved and
    // lives as long as the request does.
    request.add(std::move(fragment));
    request.param.resourceLayout = &layout;
    ASSERT_EQ(request.link(), ztSTATUS_OK);
    ASSERT_EQ(request.pep.vk.countOfPushConstants, 1u);
    // The register that the driver is told has to be the one that the link has written into the
    // symbol, because that is where the code reads. The count is asserted first, so that entry 0
    // is known to exist.
    EXPECT_EQ(request.pep.vk.pushConstants[0].locations[TZC_PEP_STAGE_FRAGMENT].hwRegNo,
              static_cast<uint32_t>(tint->uniform->hwReg));
}

// Flat and smooth values share a slot, and so do distances, when the layer takes the last one.
TEST(Programs, TheLayerHasRoomBesideAllVaryings) {
    // The 14 varyings fill locations 0 to 13, and the cases below put their values into 14 and 15
    // or into the distances. The layer is written on top of that. All this fits only when a flat
    // and a smooth value can be put into one slot, so a simpler allocator would run out of room.
    const std::string many = numbered(14, "vec4 @ layout(location=#) v#;");
    const struct {
        std::string values, write, read;
    } last[] = {
        {"float @ flat layout(location=14) a; float @ layout(location=15) b;",
         "MOV a, place.x\nMOV b, place.y", "ADD color, t, a.xxxx\nADD color, color, b.xxxx"},
        {"int @ flat layout(location=14) a; float @ layout(location=15) b;",
         "CONVERT a, place.x\nMOV b, place.y", "CONVERT t.x, a\nADD color, t, b.xxxx"},
        {"float[2] @ gl_ClipDistance;", numbered(2, "MUL gl_ClipDistance[#], place.x, #.5"),
         "ADD color, t, gl_ClipDistance[1].xxxx"}};
    // Each @ in the text becomes in or out, so both stages share one declaration and cannot drift
    // apart. The search starts from the beginning each time, and it ends because the inserted word
    // has no @ of its own.
    const auto on = [](std::string text, const std::string& side) {
        for (size_t at; (at = text.find('@')) != text.npos;) text.replace(at, 1, side);
        return text;
    };
    // The fragments add up all 14 varyings. With the factors 0.5 to 13.5, whose sum is 98, t
    // becomes 1 + 98 * place before the last value is added. A varying that is lost or read from a
    // wrong slot thus changes the sum.
    for (const auto& [values, write, read] : last) {
        EXPECT_EQ(linksRight(
                      {vertexText(on(many + values, "out") + "int out flat gl_Layer;",
                                  "MOV gl_Layer, 3\n" + numbered(14, "MUL v#, place, #.5") + write),
                       fragmentText(on(many + values, "in") + "vec4 global t;",
                                    "MOV t, 1.0\n" + numbered(14, "ADD t, t, v#") + read)},
                      {.chip = useChip("full"), .runs = 1}),
                  "")
            << values;
    }
}

// Where stages are linked together, nobody but the next one takes the distances.
TEST(Programs, AnArrayOfManyDistancesReachesTheNextStage) {
    // Nine distances need more than two registers of four channels. The code reads number 8, which
    // is the first of the third register, and number 1, which lies in the first, so both ends of
    // the array are looked at.
    EXPECT_EQ(linksRight({vertexText("float[9] out gl_ClipDistance;",
                                     numbered(9, "MUL gl_ClipDistance[#], place.x, #.5")),
                          fragmentText("float[9] in gl_ClipDistance;",
                                       "ADD color, gl_ClipDistance[8].xxxx, "
                                       "gl_ClipDistance[1].xxxx")},
                         {.chip = useChip("full"), .runs = 1}),
              "");
}

// Only the last stage before the fragments keeps to it: another one must see what was written.
TEST(Programs, PointsStayWithinTheRangeOfTheChip) {
    // Links the stages for a chip whose points may be 2 to 77 wide and tells whether the code
    // limits the size itself. The answer comes from the listing: 77.0 occurs in none of the
    // sources, so it can only have got there through a clamp. The first argument says whether the
    // chip limits the size by itself.
    const auto isClamped = [](bool byChip, std::initializer_list<std::string_view> stages) {
        TZC_HW_CONFIG chip = useChip("full");
        chip.caps.minPointSize = 2;
        chip.caps.maxPointSize = 77;
        setChipFeature(chip, TZC_HW_POINT_SIZE_CLAMP, byChip);
        // The configuration is changed before the program is built from it. The limits and the
        // feature belong to this local copy, so the three calls below do not disturb each other.
        const LinkedProgram program(stages, {.chip = chip});
        EXPECT_EQ(program.complaint, "");
        return program.listing().find("77.0") != std::string::npos;
    };
    const std::string vertex = vertexText("float out gl_PointSize;", "MOV gl_PointSize, place.x");
    // This stage reads the point size as it was written and makes a position of it, but it writes
    // no size itself. A clamp in the vertex stage would therefore change the picture, and there is
    // nothing in this stage to clamp.
    const std::string geometry =
        stageText("VK:geometry\ngeometry invocations 1 max_vertices 1 in 0 out 0",
                  "float in per_vertex gl_PointSize; vec4 out gl_Position; vec4 global t;",
                  "ATTR_LD t.x, gl_PointSize, 0, 0\nMOV gl_Position, t.xxxx\nEMIT0");
    const std::string fragment = fragmentText("", "MOV color, 1.0");
    // The three calls cover the rule from each side. The vertex code clamps when it is last and
    // the chip does not do it. It leaves the size alone when the chip does it, and also when a
    // geometry stage follows that has to see the size as written.
    EXPECT_TRUE(isClamped(false, {vertex, fragment}));
    EXPECT_FALSE(isClamped(true, {vertex, fragment}));
    EXPECT_FALSE(isClamped(false, {vertex, geometry, fragment}));
}

// Depth, layer and sample mask compete for the channels of the position's register.
TEST(Programs, IntegersAreFlatUnasked) {
    // Returns the state words of a pair whose varying has the given type and, if asked, the word
    // flat. The same location text is used in both stages, so they agree on the qualifier. The
    // words are copied out, since the request that owns them ends with the call.
    const auto statesOf = [](const std::string& type, const std::string& flat) {
        const std::string location = flat + " layout(location=1) v;";
        LinkRequest request(useChip("reference"),
                            {vertexText(type + " out" + location, "CONVERT v, place.xyyy"),
                             fragmentText(type + " in" + location, "CONVERT color, v.xyyy")});
        EXPECT_EQ(request.link(), ztSTATUS_OK);
        const std::span words = wordsOf(request.states);
        return std::vector(words.begin(), words.end());
    };
    // The first comparison shows that the qualifier adds nothing to an integer. The second one is
    // its control: for floats the word does change the states, so the first result cannot come
    // from states that ignore it altogether.
    EXPECT_EQ(statesOf("ivec2", ""), statesOf("ivec2", " flat"));
    EXPECT_NE(statesOf("vec2", ""), statesOf("vec2", " flat"));
}

TEST(Programs, FragmentBuiltInsInEveryMixture) {
    // Each bit switches one ingredient of the program, so the counter from 0 to 127 goes through
    // the combinations. kEnd is the first number with a bit beyond the last ingredient and has to
    // be doubled when another one is added.
    enum : uint32_t {
        kColor = 1,
        kDepth = 2,
        kMask = 4,
        kLayer = 8,
        kReadsLayer = 16,
        kCoordW = 32,
        kDual16 = 64,
        kEnd = 128
    };
    constexpr uint32_t kAlways = 3;
    // The mode and the word that says it was given are set as a pair for the whole test. What
    // differs between the mixtures is the feature of the chip, which follows the bit kDual16.
    const OptionWord given(ztOPTION_DUAL16_GIVEN, 1), mode(ztOPTION_DUAL16_MODE, kAlways);
    uint32_t dualCount = 0;
    for (uint32_t mixture = 0; mixture < kEnd; ++mixture) {
        // At least one of the sample mask, the layer and the dual mode has to be there. This drops
        // the 16 mixtures that are made of nothing but the colour, the depth, the read layer and
        // the w of the position.
        if (!(mixture & (kMask | kLayer | kDual16))) continue;
        // The inverted mixture has a bit set where the mixture has none, so the test is true as
        // soon as either the layer or the colour is missing. Mixture 24 reads the layer but has no
        // colour, and is skipped. Mixture 25 has all three and stays. After both conditions 72
        // mixtures are left to link.
        if (mixture & kReadsLayer && (~mixture & (kLayer | kColor))) continue;
        // A part that is switched off still leaves its line break. The pieces can therefore be
        // strung together without care for which of them are there, and two instructions never end
        // up in one line.
        const auto with = [&](uint32_t bit, const char* text) {
            return std::string(mixture & bit ? text : "") + "\n";
        };
        const std::string vertex = vertexText("vec2 out hp v;", "MUL v, place.zx, 0.5", "ES32");
        // This stage takes part only when the mixture has the layer. It hands the varying on as w
        // with its two channels swapped, so fragments that got the value of the vertex stage
        // directly would see other numbers.
        const std::string geometry = stageText(
            "ES32:geometry\ngeometry invocations 1 max_vertices 1 in 0 out 0",
            "vec2 in hp per_vertex v; vec4 out gl_Position; int out flat gl_Layer; vec2 out hp w; "
            "vec2 global t;",
            "ATTR_LD t, v, 0, 0\nMOV gl_Position, t.xyxy\nMOV w, t.yx\nMOV gl_Layer, 5\nEMIT0");
        // The name has to follow the stage before, because these texts give no locations: behind
        // the geometry stage the varying is called w, and directly behind the vertex stage it is
        // v.
        const std::string in = mixture & kLayer ? "w" : "v";
        // Without a colour and a depth the varying is declared but not read, and t begins as a
        // constant. The sample mask is 6 in most mixtures, but it is computed from t.y when the w
        // of the position takes part. So the mask is tried both as a known number and as one that
        // is found at run time.
        const std::string fragment = stageText(
            "ES32:fragment",
            with(kReadsLayer, "int in hp flat gl_Layer;") + "vec2 in hp " + in +
                "; vec4 global hp t;" + with(kCoordW, "vec4 in hp gl_Position;") +
                with(kMask, "int out hp gl_SampleMask;") +
                with(kDepth, "float out hp gl_FragDepth;") + with(kColor, "vec4 out hp color;"),
            (mixture & (kColor | kDepth) ? "MOV t, " + in + ".xyyx\n"
                                         : "MOV t, vec4(1.0, 2.0, 3.0, 4.0)\n") +
                with(kReadsLayer, "CONVERT t.z, gl_Layer") +
                with(kCoordW, "MUL t.y, gl_Position.w, 0.5") +
                with(kMask,
                     mixture & kCoordW ? "CONVERT gl_SampleMask, t.y" : "MOV gl_SampleMask, 6") +
                with(kDepth, "MOV gl_FragDepth, t.y") + with(kColor, "ADD color, t, t.yzwx"));
        TZC_HW_CONFIG chip = useChip("full");
        setChipFeature(chip, TZC_HW_DUAL16, mixture & kDual16);
        const CompileSetup setup = {.chip = chip, .runs = 1};
        const LinkedProgram program = mixture & kLayer
                                          ? LinkedProgram({vertex, geometry, fragment}, setup)
                                          : LinkedProgram({vertex, fragment}, setup);
        // The complaint is looked at before the difference, since a program that did not link has
        // nothing to compare. Both checks end the test at the first bad mixture, and its number
        // tells by its bits which ingredients were in it.
        ASSERT_EQ(program.complaint, "") << mixture;
        ASSERT_EQ(program.difference(), "") << mixture << program.listing();
        dualCount += program.states.hints.dual16Hint;
    }
    // A link may turn the dual mode down without an error. If it did so each time, the mixtures
    // with that bit would test nothing more than those without it, and this sum would be 0.
    EXPECT_GT(dualCount, 0u);
}

// What the driver decides by, of which running a program shows little.
std::string flagsOf(const ztHINTS& hints) {
// The macro takes the text and the value from the same word, so a label cannot name another field
// than the one it is read from. It is removed again after the table.
#define FLAG(name) \
    { #name, hints.name }
    // The order of this table is the order of the names in the result. The expected strings below
    // have to follow it, as in "psSampleFreq psAnySample", and a new entry in the middle can
    // change strings that contain its neighbours.
    const std::pair<const char*, uint32_t> all[] = {
        FLAG(psizeOut),     FLAG(psizeLast),       FLAG(psDepthOut),       FLAG(psKill),
        FLAG(psDsx),        FLAG(psDsy),           FLAG(psFacingOrPos),    FLAG(psLastCentroid),
        FLAG(psSampleFreq), FLAG(psSampleMaskOut), FLAG(psAnySample),      FLAG(soPsize),
        FLAG(soUsed),       FLAG(primIdOut),       FLAG(psFragOutUsage),   FLAG(psEarlyTest),
        FLAG(psFlatMode),   FLAG(computeBarrier),  FLAG(computeGroupIdIn), FLAG(computeLocalIdIn)};
#undef FLAG
    std::string text;
    // A field counts as set when it is anything but zero, so a number with several bits gives its
    // name once. A space is put in front of each name but the first, and hints without any of
    // these fields give an empty string.
    for (const auto& [name, value] : all)
        if (value) text += std::string(text.empty() ? "" : " ") + name;
    return text;
}

TEST(Programs, TheDriverIsToldWhatTheCodeDoes) {
    const std::string pass = "MOV v, place";
    // Builds a pair in which the fragments first copy the varying to the colour and then run the
    // given code. That code may write the colour again. The third argument replaces the whole
    // qualifier of the input, so that flat, centroid or sample can be tried without other code.
    const auto pair = [&](const std::string& declarations, const std::string& code,
                          const std::string& input = "vec4 in") {
        return std::vector{
            vertexText("vec4 out layout(location=0) v;", pass),
            fragmentText(input + " layout(location=0) v;" + declarations, "MOV color, v\n" + code)};
    };
    // The counterpart for the vertex stage: the given code stands there, and the fragment shader
    // is the default one. A flag that turns up can then only come from the vertex code.
    const auto alone = [](const std::string& declarations, const std::string& code) {
        return std::vector{vertexText(declarations, code), fragmentText()};
    };
    // The pairs that differ in one letter draw the line. Reading y of the position sets
    // psFacingOrPos and reading x sets nothing, and DSY sets it beside psDsy while DSX sets only
    // psDsx. The first case is the empty one, which shows that the copying around the code sets no
    // flag of its own.
    const std::pair<std::vector<std::string>, const char*> cases[] = {
        {pair("", ""), ""},
        {pair("", "", "vec4 in flat"), "psFlatMode"},
        {pair("", "", "vec4 in centroid"), "psLastCentroid"},
        {pair("", "", "vec4 in sample"), "psSampleFreq psAnySample"},
        {pair("", "KILL.lt v.x, 0.5"), "psKill"},
        {pair("", "DSX color, v"), "psDsx"},
        {pair("", "DSY color, v"), "psDsy psFacingOrPos"},
        {pair("float out gl_FragDepth;", "MOV gl_FragDepth, v.x"), "psDepthOut"},
        {pair("int out gl_SampleMask;", "MOV gl_SampleMask, 5"), "psSampleMaskOut"},
        {pair("int in gl_SampleID;", "CONVERT color.x, gl_SampleID"), "psSampleFreq"},
        {pair("bool in gl_FrontFacing;", "CSELECT.nz color, gl_FrontFacing, v, 1.0"),
         "psFacingOrPos"},
        {pair("vec4 in gl_Position;", "MOV color.x, gl_Position.y"), "psFacingOrPos"},
        {pair("vec4 in gl_Position;", "MOV color.x, gl_Position.x"), ""},
        {pair("vec2 in gl_PointCoord;", "MOV color.xy, gl_PointCoord"), "psFacingOrPos"},
        {alone("float out gl_PointSize;", "MOV gl_PointSize, 2.0"), "psizeOut psizeLast"},
        {{vertexText(), stageText("VK:fragment\nearly_fragment_test",
                                  "vec4 out layout(location=0) color;", "MOV color, 1.0")},
         "psEarlyTest"},
        {{stageText("VK:compute\ngroup_size 2 1 1",
                    "struct D { uint[4] a; } struct D buffer layout(std430 set=0 binding=0) d;"
                    "uvec3 in gl_LocalInvocationID;",
                    "BARRIER\nSTORE uint d, d, 0u, gl_LocalInvocationID.x")},
         "computeBarrier computeLocalIdIn"},
    };
    for (const auto& [texts, flags] : cases) {
        LinkRequest request(useChip("full"), texts);
        ASSERT_EQ(request.link(), ztSTATUS_OK) << texts.back();
        // The whole string is compared, so a flag too many fails just like a missing one. The last
        // text is named in the message, because in all cases but one the interesting code stands
        // in the last stage.
        EXPECT_EQ(flagsOf(request.states.hints), flags) << texts.back();
    }
}

TEST(Programs, VaryingsArePackedAndUnreadOnesCostNothing) {
    // Links the same pair with additional code for the vertex stage. The varying called unread and
    // the attribute extra are declared in any case, so the two programs below differ by the one
    // instruction and not by their interfaces.
    const auto link = [](const std::string& moreCode) {
        return LinkedProgram(
            {vertexText(numbered(2, "float out v#; vec3 out w#;") +
                            "vec4 out unread; vec4 in layout(location=5) extra;",
                        numbered(2, "ADD v#, place.x, #.5\nADD w#, place, #.25") + moreCode,
                        "ES32"),
             fragmentText(
                 numbered(2, "float in v#; vec3 in w#;") + "vec4 in unread; vec3 global t;",
                 "MOV t, w0\n" + numbered(2, "MAD t, t, v#.x, w#") + "MOV color, t.xyzx", "ES32")},
            {.chip = useChip("full")});
    };
    // The second program computes a value for unread from two attributes, and the fragments
    // declare that varying without reading it. The first program serves as the measure of what the
    // vertex stage costs without this work.
    const LinkedProgram plain = link(""), wasteful = link("MAD unread, extra, place, extra");
    ASSERT_EQ(wasteful.complaint + wasteful.difference(), "");
    // The two floats and the two vec3 have 2 * (1 + 3) = 8 channels, which fill exactly two
    // registers of four. A count of 3 would mean that the vec4 which nobody reads got a place, or
    // that the small values were not put together.
    EXPECT_EQ(wasteful.states.hints.stageInputCount, 2u);
    // Equal counts mean that the MAD is gone. The link has to find out from the fragment stage
    // that the value is not wanted and then remove the code that leads to it.
    EXPECT_EQ(wasteful.states.hints.vsInstCount, plain.states.hints.vsInstCount);
}

TEST(Programs, WorkGroupsGetTheirIdsAndMemory) {
    // The letters say which ids the shader declares and in which order: L is the local one, W that
    // of the group and G the global one. Orders as well as subsets are tried, since the registers
    // for the ids depend on which of them are there.
    for (const char* ids : {"L", "W", "G", "LW", "GL", "WG", "LWG", "GWL", "WLG"}) {
        std::string declarations = R"(struct Data { uvec4[256] words; }
            struct Data buffer layout(std430 set=0 binding=0) data;
            uvec3 global sum; uint global at; uvec3 global unread;)";
        // The sum starts at zero and takes in each id as sum * 7 + id. For "LW" the result is 7 *
        // L + W, and for "WL" it would be another one, so two ids that have changed places do not
        // cancel out.
        std::string code = "MOV sum, uvec3(0u, 0u, 0u)\n";
        for (const char id : std::string_view(ids)) {
            const std::string name = id == 'L'   ? "gl_LocalInvocationID"
                                     : id == 'W' ? "gl_WorkGroupID"
                                                 : "gl_GlobalInvocationID";
            declarations += "uvec3 in " + name + ";\n";
            code += "MAD sum, sum, uvec3(7u, 7u, 7u), " + name + "\n";
        }
        // The AND keeps the row between 0 and 255, and the factor 16 makes bytes of it. The
        // largest offset is 4080, the start of the last of the 256 rows, so no group writes past
        // the block however large its id is.
        code += "AND_BITWISE at, sum.x, 255u\nMUL at, at, 16u\nSTORE unread, data, at, sum";
        for (const char* chip : {"full", "small"}) {
            EXPECT_EQ(linksRight({stageText("VK:compute\ngroup_size 3 1 1", declarations, code)},
                                 {.chip = useChip(chip), .runs = 1}),
                      "")
                << ids << " on " << chip;
        }
    }
}

// The compiler itself reads all of it, for the index of the group.
TEST(Programs, AWorkGroupIdMayBeDeclaredShorterThanItIs) {
    // The shader declares the id of the group as a single uint, yet one of the lines reads its y
    // and another takes xy through a type of two channels. The lines with the index of the group
    // add a reader that the shader itself does not spell out.
    for (const char* code :
         {"MOV sum.x, gl_WorkGroupIndex", "MOV sum.xy, uvec2 gl_WorkGroupID.xy",
          "MOV sum.x, gl_WorkGroupID.y", "MUL sum.x, gl_WorkGroupIndex, gl_WorkGroupID"}) {
        SCOPED_TRACE(code);
        // All four channels of the sum get 5 first, and the line under test then replaces one or
        // two of them. The whole vector is stored, so the channels that the line must not touch
        // are checked as well.
        const std::string text =
            stageText("VK:compute\ngroup_size 1 1 1",
                      R"(struct Data { uvec4 a; }
            struct Data buffer layout(std430 set=0 binding=0) data;
            uint in gl_WorkGroupIndex; uint in gl_WorkGroupID;
            uvec4 global sum; uvec4 global unread;)",
                      "MOV sum, 5u\n" + std::string(code) + "\nSTORE unread, data, 0u, sum");
        EXPECT_EQ(linksRight({text}, {.chip = useChip("full"), .runs = 3}), "");
        // The program is linked a second time only to look at its input mapping, which linksRight
        // does not hand out. A copy of the text goes in, so the two links have no shader in
        // common.
        LinkRequest request(useChip("full"), {text});
        EXPECT_EQ(request.link(), ztSTATUS_OK);
        const TZC_IO_MAPPING_TABLE& inputs =
            request.pep.stages[TZC_PEP_STAGE_COMPUTE].inputMapping.perVertex;
        // The mask 7 stands for x, y and z. It has to be complete even for the lines that name a
        // single channel, because the index of a group is computed from all three.
        EXPECT_EQ(inputs.usageMappings[TZC_IO_USAGE_THREADGROUPID].mainChannelMask, 7u);
    }
}

// All have to reach the barrier before one goes on, and each keeps what it spills.
TEST(Programs, ALargeWorkGroupSharesFewRegisters) {
    // The chip is made poor for this test: 64 registers for a group of 32 would be 2 for each
    // invocation, if they were shared out evenly. The shader keeps far more than that alive, so it
    // can only work by spilling.
    TZC_HW_CONFIG chip = useChip("full");
    chip.caps.threadBudget = 1;
    chip.caps.tempRegFileSize = 64;
    const std::string declarations = R"(struct Data { vec4[32] rows; }
        struct Data buffer layout(std430 set=0 binding=0) data; uvec3 in gl_LocalInvocationID;
        uint global at; vec4 global unread; vec4 global sum; vec4 global x;)" +
                                     numbered(20, "vec4 global t#;");
    // The first loop fills t0 to t19, and the second one, behind the barrier, reads them all
    // again. Twenty vectors are thus alive at the barrier for each invocation. Each step turns the
    // channels of the sum round and scales them differently, so that the kept values are not alike
    // and cannot be merged.
    const std::string code = "CONVERT sum, gl_LocalInvocationID.xxxx\nMOV x, sum\n" +
                             numbered(20,
                                      "MAD sum, sum.yzwx, vec4(0.5, 0.25, 1.5, 0.75), x\n"
                                      "MOV t#, sum") +
                             "BARRIER\n" + numbered(20, "MAD sum, sum, 0.5, t#") +
                             "LSHIFT at, gl_LocalInvocationID.x, 4u\nSTORE unread, data, at, sum";
    // The store goes to the local id shifted by 4, which is 16 bytes per invocation. The ids 0 to
    // 31 give offsets up to 496, and with that the 32 rows are filled exactly and no two
    // invocations share one. Values that were mixed up between them would be seen.
    const std::string text = stageText("VK:compute\ngroup_size 32 1 1", declarations, code);
    EXPECT_EQ(linksRight({text}, {.chip = chip, .runs = 1}), "");
}

// The link puts those into memory, whoever hands the shaders over, and whether or not the stages
// know each other.
TEST(Programs, NumbersAndUniformsForWhichThereAreNoRegistersLieInMemory) {
    TZC_HW_CONFIG chip = useChip("full");
    // Each stage may use four constant registers and no more. The shaders want six uniforms and
    // six vectors of numbers each, so at least some of both kinds have to go elsewhere.
    std::ranges::fill(chip.caps.stageConstRegCount, 4);
    // Each of the six rounds multiplies by a vector of its own and adds the product with its own
    // uniform. In round 2 the numbers are 2.1, 2.2, 3.2 and 4.2. No vector repeats another one, so
    // they cannot share a register, and the result depends on all of them.
    const auto sums = [](const std::string& from, const std::string& to) {
        return "MOV " + to + ", " + from + "\n" +
               numbered(6, "MUL t, " + to + ".yzwx, vec4(#.1, #.2, 3.#, 4.#)\nMAD " + to +
                               ", t, u#, " + to);
    };
    const std::string variables = "vec4 global t;" + numbered(6, "vec4 uniform u#;");
    // The four clients are tried with and without the flag for separate stages, which makes eight
    // links. The sources are otherwise the same, so a failure for one client points to how its
    // constants are laid out.
    for (const char* client : {"VK", "GL", "ES32", "D3D"}) {
        SCOPED_TRACE(client);
        const std::string vertex = vertexText("vec4 out layout(location=0) v;" + variables,
                                              sums("place", "v"), client),
                          fragment = fragmentText("vec4 in layout(location=0) v;" + variables,
                                                  sums("v", "color"), client);
        for (const uint32_t flags : {0u, uint32_t{TZC_COMPILE_SEPARATE_STAGES}}) {
            EXPECT_EQ(linksRight({vertex, fragment}, {.chip = chip, .flags = flags, .runs = 1}),
                      "");
        }
    }
}

// What has one name in two stages that are linked together is one uniform, and so has one type.
TEST(Programs, StagesThatAreCompiledApartHaveUniformsOfTheirOwn) {
    // The names a and b occur in both stages, but with their types exchanged: a is a vec2 for the
    // vertices and a vec4 for the fragments, and b the other way round. If the stages shared them,
    // one of the two would read too little of a value. That is why the flag for separate stages is
    // part of each of these links.
    for (const char* chip : {"full", "small", "unified"}) {
        for (const char* client : {"D3D", "ES32"}) {
            EXPECT_EQ(linksRight({vertexText("vec4 out layout(location=0) v;"
                                             "vec2 uniform a; vec4 uniform b;",
                                             "MUL v, place, a.xyxy\nADD v, v, b", client),
                                  fragmentText("vec4 in layout(location=0) v;"
                                               "vec4 uniform a; vec2 uniform b;",
                                               "MUL color, v, a\nADD color.xy, color, b", client)},
                                 {.chip = useChip(chip), .flags = TZC_COMPILE_SEPARATE_STAGES}),
                      "")
                << client << chip;
        }
    }
}

// A front end may end each branch with a jump, also behind a `return`. Whether a LABEL stands
// between them depends on who has cleaned up before.
TEST(Programs, WhatAnEarlyReturnLeavesIsWritten) {
    // For a positive place.x the stage returns with v still at 5.0. Otherwise it goes on and adds
    // one of four computed elements, chosen by i ANDed with 3. The write of 5.0 thus matters on
    // both paths. The JMP directly behind the RET can never be reached and is there as a block
    // without a way in.
    const std::string code = numbered(4, "MUL m[#], place.x, #.5") + R"(MOV v, 5.0
        JMPC.gt leave, place.x, 0.0
        JMP on
        LABEL leave
        RET
        JMP on
        LABEL on
        CONVERT i, place.y
        AND_BITWISE i, i, 3
        ADD v, v, m[i.x])";
    // Three clients and three sets of options make nine links of the same code. The options change
    // which passes run, and so they change whether the unreachable jump is still there when the
    // outputs are gathered.
    for (const char* client : {"VK", "GL", "D3D"}) {
        for (const char* options : {"", "-IL:on", "-O:1"}) {
            EXPECT_EQ(linksRight({vertexText("float out layout(location=1) v; float[4] global m;"
                                             "int global i;",
                                             code, client),
                                  fragmentText("float in layout(location=1) v;",
                                               "MOV color, v.xxxx", client)},
                                 {.chip = useChip("full"), .options = options, .runs = 4}),
                      "")
                << client << options;
        }
    }
}

TEST(Programs, ABoolIsMadeOfAnyNumber) {
    // Two bools are packed into each result. The first is the id times 0.25, that is 0, 0.25, 0.5
    // and 0.75, and the second is 1 minus the id, that is 1, 0, -1 and -2. With the first times 16
    // plus the second the four invocations store 1, 16, 17 and 17. A bool that was made by cutting
    // off the fraction would spoil the last three.
    const std::string code = R"(CONVERT part, gl_LocalInvocationID.x
        MUL part, part, 0.25
        CONVERT truth, part
        CONVERT sum, truth
        SUB below, 1, int gl_LocalInvocationID.x
        CONVERT number, below
        CONVERT truth, number
        CONVERT n, truth
        MAD sum, sum, 16u, n
        LSHIFT n, gl_LocalInvocationID.x, 2u
        STORE sum, d, n, sum)";
    // The type is that of number, through which the second value passes on its way to the bool. In
    // the unsigned types -1 and -2 become large numbers, which are still not zero, so the expected
    // results are the same for all eight.
    for (const char* type : {"float", "int", "uint", "half", "short", "ushort", "char", "uchar"}) {
        SCOPED_TRACE(type);
        const std::string declarations =
            R"(struct D { uint[4] n; } uvec3 in gl_LocalInvocationID;
            struct D buffer layout(std430 set=0 binding=0) d;
            float global part; int global below; bool global truth; uint global sum; uint global n;
            )" +
            std::string(type) + " global number;";
        EXPECT_EQ(linksRight({stageText("VK:compute\ngroup_size 4 1 1", declarations, code)},
                             {.chip = useChip("full"), .runs = 2}),
                  "");
    }
}

// Also where the chip's instructions for integers take none.
TEST(Programs, ModifiersOfIntegersMayStandAnywhere) {
    // The uniform k is there so that a line can negate a source that is neither a temporary nor a
    // known number. The other two vectors are temporaries, which the code fills from the varying
    // before the line under test runs.
    const std::string declarations =
        "ivec4 in flat layout(location=0) v; ivec4 global i; ivec4 global n; ivec4 uniform k;";
    for (const char* line :
         {"MAX i, k.neg, k.neg", "MIN i.yz, k.zw.neg, k.zw.neg", "MAX i, i.neg, i.neg",
          "MIN i, i.neg, i.neg", "MAX i, i.neg, i.yxwz.neg", "MOD i.xy, i.yy.abs, 18048",
          "MOD i, i.abs, n.abs", "DIV i, i.neg, n.x.abs", "MUL i, i.neg, n.neg",
          "AND_BITWISE i, i.neg, n.abs"}) {
        for (const char* chip : {"full", "full-22", "small", "full+81", "full+81-22"}) {
            SCOPED_TRACE(std::string(line) + " on " + chip);
            // The varying is -7, 9, 20000 and -70000, so there are both signs and one value beyond
            // 16 bits. Adding 3, 4, 5 and 6 gives n as -4, 13, 20005 and -69994. None of these is
            // zero, and therefore the lines may divide by n or take a remainder without an
            // undefined result.
            const std::string code = std::string("MOV i, v\nADD n, v, ivec4(3, 4, 5, 6)\n") + line +
                                     "\nCONVERT color, i";
            EXPECT_EQ(linksRight({vertexText("ivec4 out flat layout(location=0) v;",
                                             "MOV v, ivec4(-7, 9, 20000, -70000)"),
                                  fragmentText(declarations, code)},
                                 {.chip = useChip(chip)}),
                      "");
        }
    }
}

TEST(Programs, FunctionsOfVectorsMayWriteAnyChannels) {
    // The colour is set to v before the call, and n is v turned round and halved. Most of the
    // calls write only y, z and w, so x has to keep the value from before. An expansion that used
    // the destination as scratch space would be caught by that.
    const std::string variables = "vec4 in layout(location=0) v;vec4 global n;";
    // The two ratios for refract lead to different ends. With 3.0 the term under the root can
    // become negative, and then the function gives zero, while with 0.5 and vectors of ordinary
    // length it usually does not. The last call hands a single number to cross, which stands for
    // all three of its channels.
    for (const char* call :
         {"color.yzw, normalize, [v.xxyz]", "color.yzw, faceforward, [v.xxyz, n.wwzy, n.xxyz]",
          "color.yzw, refract, [v.xxyz, n.xxyz, 0.5]", "color.yzw, refract, [v.xxyz, n.xxyz, 3.0]",
          "vec4 color.xyz, cross, [v.xyz, n.zxy]", "vec4 color.xyz, cross, [v.xyz, 2.0]"}) {
        SCOPED_TRACE(call);
        EXPECT_EQ(
            linksRight({vertexText("vec4 out layout(location=0) v;",
                                   "MUL v, place, vec4(0.5, -0.25, 0.125, 1.0)"),
                        fragmentText(variables, std::string("MOV color, v\nMUL n, v.wzyx, 0.5\n"
                                                            "INTRINSIC ") +
                                                    call)},
                       {.chip = useChip("full")}),
            "");
    }
}

// A front end that serves Vulkan too may set them for every client.
TEST(Programs, FlagsForVulkanDoNoHarmInOtherShaders) {
    // The texts are for ES32 and name no locations. The vertex stage writes v before w, and the
    // fragments use both with different weights, so varyings that were matched in a wrong order
    // would change the colour.
    const ShaderPtr shaders[] = {
        readShader(vertexText("vec4 uniform scale; vec4 out v; vec4 out w;",
                              "MUL v, place, scale\nADD w, place, 1.0", "ES32")),
        readShader(fragmentText("vec3 uniform tint; float uniform gain; vec4 in v; vec4 in w;",
                                "MUL color, w, gain\nMAD color, v, tint.xyzz, color", "ES32"))};
    // The flags are set on the finished shaders, after reading and before linking. Uniforms get
    // the one for matching by location although they have none, and both lists of stage variables
    // get the one for expansion. The link has to go by the client and not by these flags.
    for (const ShaderPtr& shader : shaders) {
        for (const uint32_t id : tzc::idsOf(shader->uniforms))
            tzc::symbolAt(shader.get(), id)->flags |= NUR_SYMFLAG_MATCH_BY_LOCATION;
        for (const NUR_IdList* list : {&shader->attributes, &shader->outputs})
            for (const uint32_t id : tzc::idsOf(*list))
                tzc::symbolAt(shader.get(), id)->flags |= NUR_SYMFLAG_NEEDS_EXPANSION;
    }
    // These are plain pointers for the call. The shaders stay owned by the array above, which
    // lives until the end of the test.
    NUR_Shader* const sources[] = {shaders[0].get(), shaders[1].get()};
    EXPECT_EQ(linksRight(sources, {.chip = useChip("full")}), "");
}

TEST(Programs, AnInputOfAnExpandedShaderMayLackItsRegisters) {
    // The matrix gives the test an input of more than one register. Its second column lies at
    // offset 1, so the rewriting below has one operand for which the offset is not zero.
    const ShaderPtr shaders[] = {
        readShader(vertexText("mat2 in m; vec4 out v; vec2 out w;",
                              "MUL v, place, 0.5\nADD w, vec2 m[0], vec2 m[1]", "ES32")),
        readShader(fragmentText("vec4 in v; vec2 in w;", "MUL color, v, w.xyxy", "ES32"))};
    for (const ShaderPtr& shader : shaders) {
        // Turns each read of an input register into a read of the variable itself. The operand
        // first names the symbol of a register, underlyingSymbol finds the variable behind it, and
        // the offset of the register within the variable becomes an index in the operand.
        for (const NUR_Inst* inst : tzc::instsOf(shader->mainFunction)) {
            for (NUR_Operand* source : tzc::sourcesOf(inst)) {
                NUR_Symbol* variable = tzc::underlyingSymbol(source);
                // Operands without a variable behind them are passed over, and so are those whose
                // variable is not an input. The null test has to come first, since the storage
                // class is read through the same pointer.
                if (!variable || variable->storageClass != NUR_STORAGE_IN) continue;
                // The offset is taken from the old symbol and has to be read before the next line
                // puts the variable in its place. For the second column of the matrix it is 1.
                // Where it is 0 no index is set, and the operand stays as plain as it was.
                const uint32_t offset = source->symbol->regOffset;
                source->symbol = variable;
                if (offset) NUR_Operand_SetRelIndexingImmed(source, static_cast<int32_t>(offset));
            }
        }
        // The ranges of registers are cleared only when no operand goes through them any more. An
        // empty range, with both ends at 0, is how the inputs look to the linker here, and it has
        // to give them registers itself.
        for (const uint32_t id : tzc::idsOf(shader->attributes)) {
            NUR_Symbol* input = tzc::symbolAt(shader.get(), id);
            input->firstVirReg = input->endVirReg = 0;
        }
    }
    NUR_Shader* const sources[] = {shaders[0].get(), shaders[1].get()};
    EXPECT_EQ(linksRight(sources, {.chip = useChip("full")}), "");
}

// Those of 1 and 2 meet in an AND, and a jump tests that of 0.5.
TEST(Programs, ABoolOfAnExpandedShaderIsMadeOfAnyNumber) {
    for (const char* client : {"GL", "ES32", "D3D"}) {
        for (const char* type : {"vec4", "ivec4", "uvec4", "hvec4"}) {
            // The declarations serve both stages, and the @ is filled in later. The type under
            // test is that of number only, so the product is formed in floats and turned into that
            // type before the bool is made of it.
            const std::string declarations =
                "vec4 @ layout(location=0) v; vec4 global t; bvec4 global truth; bvec4 global "
                "both;" +
                std::string(type) + " global number;";
            // The last factor is 0.0, so truth.w is false for finite inputs. The AND pairs each
            // channel with the next one, and w with x, so z and w of the result are false as well,
            // and x and y depend on the input. The jump then skips the addition of 2.0 when
            // truth.x holds. Both stages run this code with their own source and destination.
            const auto code = [](const std::string& from, const std::string& to) {
                return "MUL t, " + from + ", vec4(0.5, 1.0, 2.0, 0.0)\nCONVERT number, t\n" +
                       "CONVERT truth, number\nAND_BITWISE both, truth, truth.yzwx\n" + "CONVERT " +
                       to + ", both\nJMPC.nz end, truth.x\n" + "ADD " + to + ", " + to +
                       ", 2.0\nLABEL end";
            };
            // Each stage gets its own copy of the declarations, in which the single @ is replaced.
            // One call is enough here, because only the varying has a direction.
            std::string out = declarations, in = declarations;
            out.replace(out.find('@'), 1, "out");
            in.replace(in.find('@'), 1, "in");
            EXPECT_EQ(linksRight({vertexText(out, code("place", "v"), client),
                                  fragmentText(in, code("v", "color"), client)},
                                 {.chip = useChip("full"), .runs = 4}),
                      "")
                << client << type;
        }
    }
}

// Only at run time is it known which element of `at` has the 3.
TEST(Programs, AnIndexMayComeFromAnArray) {
    // The mask leaves 0 or 1 in i. The array is then 3, 2 or 1, 3, and nothing at compile time
    // tells which. All the numbers that it can hold are valid indices of m, which has four
    // elements, and 3 reaches the last of them.
    const std::string code = numbered(4, "MUL m[#], v, #.5") + R"(CONVERT i, v.x
        AND_BITWISE i, i, 1
        MOV at[0], 1
        MOV at[1], 2
        MOV at[i], 3
        MOV color, m[at])";
    for (const char* client : {"GL", "ES32", "D3D"})
        EXPECT_EQ(linksRight({vertexText("vec4 out layout(location=0) v;", "MOV v, place", client),
                              fragmentText("vec4 in layout(location=0) v; vec4[4] global m;"
                                           "int[2] global at; int global i;",
                                           code, client)},
                             {.chip = useChip("full"), .runs = 4}),
                  "");
}

// OR with 2143289344, which is 0x7FC00000, sets all bits of the exponent and the top one of the
// fraction. Whatever v.x was, the result is no number. It goes into a.z, while the other channels
// of a and all of b stay ordinary, so the operands below can choose whether such a value takes
// part.
TEST(Programs, AnyConditionMayHoldForWhatIsNoNumber) {
    const std::string declarations =
        "vec4 in layout(location=0) v; vec4 global a; vec4 global b; int global bits;";
    for (const char* condition : {"eq_uq", "ne_uq", "lt_uq", "gt_uq", "le_uq", "ge_uq"}) {
        // The question mark stands for the condition. The list goes through what such a condition
        // can control: whole results, some channels, a choice, jumps on one or two channels, and
        // kills. Some jumps compare a.z and others only numbers, and for those a condition that
        // always held would be wrong.
        for (const std::string code :
             {"SET.? color, a, b", "CMP.? color.xzw, a, b, v", "CMOV.? color.yzw, a, b, v.wzyx",
              "CSELECT.? color, a, b, v", "JMPC.? end, a.z, b.x\nMOV color.x, 7.0\nLABEL end:",
              "JMPC.? end, a.x, b.y\nMOV color.x, 7.0\nLABEL end:",
              "JMP_ANY.? end, a.xy, b.xy\nMOV color.x, 7.0\nLABEL end:",
              "JMPC.? end, a.zx, b.xy\nMOV color.x, 7.0\nLABEL end:",
              "JMPC.? end, a.xy, b.xy\nMOV color.x, 7.0\nLABEL end:",
              "JMPC.? end, 0.1, a.xy\nMOV color.x, 7.0\nLABEL end:", "KILL.? a.zw, b.xy",
              "KILL.? a.x, b.y"}) {
            // The parentheses are needed: the condition is a plain pointer to characters, and
            // adding a character to it directly would move the pointer. The inner sum makes a
            // string first, and the outer one puts the condition in front of it.
            SCOPED_TRACE(condition + (' ' + code));
            // The question mark is an operator in a regular expression and is therefore escaped.
            // Without the backslashes the pattern would not be valid.
            const std::string decided = std::regex_replace(code, std::regex("\\?"), condition);
            const std::string fragment =
                fragmentText(declarations,
                             "MOV color, v\nMOV a, v\nMOV b, v.xzyy\n"
                             "OR_BITWISE bits, int v.x, 2143289344\nMOV int a.z, bits\n" +
                                 decided);
            // The fragment text is built once for the condition and the code, outside this loop,
            // so that the four chips get the same source.
            for (const char* chip : kChips)
                EXPECT_EQ(linksRight({vertexText("vec4 out layout(location=0) v;", "MOV v, place"),
                                      fragment},
                                     {.chip = useChip(chip), .runs = 2}),
                          "")
                    << chip;
        }
    }
}

// x is a number, and y is none.
TEST(Programs, WhatIsNoNumberIsNeitherFiniteNorInfinite) {
    // The two conditions are not opposites here. A number is finite, so with a.x the jump for fin
    // is taken. For a.y neither jump may be taken. A compiler that made one condition by inverting
    // the other would pass for a.x and fail for a.y.
    for (const std::string condition : {"fin", "infin"}) {
        for (const std::string channel : {"x", "y"}) {
            // Taking the jump leaves a mark: it leads to the block that writes 7.0 into the red
            // channel. When it is not taken, the JMP behind it goes around that block and the
            // colour stays v.
            const std::string code =
                "MOV color, v\nOR_BITWISE bits, int v.x, 2143289344\n"
                "MOV a, v\nMOV int a.y, bits\nJMPC." +
                condition + " other, a." + channel +
                "\nJMP end\nLABEL other:\nMOV color.x, 7.0\nLABEL end:";
            EXPECT_EQ(linksRight({vertexText("vec4 out layout(location=0) v;", "MOV v, place"),
                                  fragmentText("vec4 in layout(location=0) v; vec4 global a; "
                                               "int global bits;",
                                               code)},
                                 {.chip = useChip("full"), .runs = 2}),
                      "")
                << code;
        }
    }
}

TEST(Programs, APhiMayWriteAParameter) {
    // The parameter is written only by the phi, once as a pure output and once as one that also
    // brings a value in. The second kind already has a value when the function begins, and the phi
    // has to replace it on both paths.
    for (const std::string storage : {"outparm", "ioparm"}) {
        // The text is spelled out whole, since it needs a function beside the main one. That
        // function gives x when x.x is above 0.5 and fixed numbers otherwise. It is called twice
        // with the same result variable and with v.x and v.y in the first channel, so one picture
        // can take both paths, and the first result has to be saved before the second call
        // overwrites it.
        const std::string fragment = R"(VK:fragment
            vec4 in layout(location=0) v; vec4 out layout(location=0) color; vec4 global result;
            function @choose(void)(vec4 inparm x, vec4 )" +
                                     storage + R"( y) {
                LABEL start:
                JMPC.gt end, x.x, 0.5
                LABEL other:
                JMP end
                LABEL end:
                SPV_PHI y, {[x, start], [vec4(1.0, 2.0, 3.0, 4.0), other]}
                RET
            }
            function @main(void)() {
                MOV result, v
                PARM @choose, [v, result]
                CALL @choose
                MOV color, result
                PARM @choose, [v.yxzw, result]
                CALL @choose
                ADD color, color, result
                RET
            })";
        for (const char* chip : kChips)
            EXPECT_EQ(
                linksRight({vertexText("vec4 out layout(location=0) v;", "MOV v, place"), fragment},
                           {.chip = useChip(chip)}),
                "")
                << storage << " on " << chip;
    }
}

// An index reaches all that a function has put there, also in the copies of its code.
TEST(Programs, InlinedCopiesKeepTheArraysOfTheShaderWhole) {
    // The four elements are v, v + 1, v * 2 and v turned round, so each of them can be told from
    // the others. They are written with fixed indices, and the code that follows uses one that is
    // known only from a parameter.
    const std::string fill =
        "MOV list[0], v\nADD list[1], v, 1.0\nMUL list[2], v, 2.0\nMOV list[3], v.wzyx\n";
    // The cases differ in how the array is declared and in how the index is used: for reading, for
    // writing, and through LDARR and STARR. In the structure a pair of registers belongs together,
    // so its code clears the lowest bit of the index. Index 3 thus becomes 2 and reads registers 2
    // and 3.
    const struct {
        std::string array, code;
    } cases[] = {
        {"vec4[4] global list;", fill + "MOV r, list[i.x]"},
        {"vec4[4] global list;", fill + "LDARR r, list, i"},
        {"vec4[4] global list;", fill + "STARR list, i, 5.0\nADD r, list[1], list[2]"},
        {"vec4[4] global list;", fill + "MOV list[i.x], 5.0\nADD r, list[1], list[2]"},
        {"vec4[4] global list;",
         "MOV list[0], 1.0\nMOV list[1], 2.0\nMOV list[2], 4.0\nMOV list[3], 8.0\n"
         "MOV r, list[i.x]"},
        {"float[4] global list;",
         "MOV list[0], v.x\nMOV list[1], v.y\nMOV list[2], v.z\nMOV list[3], v.w\n"
         "MOV r, list[i.x]"},
        {"mat4 global list;",
         "MOV vec4 list[0], v\nADD vec4 list[1], v, 1.0\nMUL vec4 list[2], v, 2.0\n"
         "MOV vec4 list[3], v.wzyx\nMOV r, vec4 list[i.x]"},
        {"struct S { vec4 p; vec4 q; } struct S[2] global list;",
         "MOV vec4 list[0], v\nADD vec4 list[1], v, 1.0\nMUL vec4 list[2], v, 2.0\n"
         "MOV vec4 list[3], v.wzyx\nAND_BITWISE k, i, 2\nMOV r, vec4 list[k.x]\n"
         "ADD r, r, vec4 list[1 + k.x]"},
    };
    // The number 2 reaches the fragments as a flat varying, so the compiler of that stage does not
    // see it as a constant in the source. The indices that follow from it are 2 and 1 in the first
    // call of @twice, and 0 and 3 in the second.
    const std::string vertex =
        vertexText("vec4 out layout(location=0) v; int out layout(location=1) flat n;",
                   "MOV v, place\nMOV n, 2");
    for (const auto& [array, code] : cases) {
        // @twice calls @f with j and then with 3 - j and gives a * 3 + b. With n as 2 the whole
        // shader reads each of the four elements once. For the plain read the colour is 38 * v + 5
        // plus v turned round. The function changes its parameter j, and main still needs n
        // afterwards, so that change must not reach the caller.
        const std::string fragment =
            "VK:fragment\nvec4 in layout(location=0) v; int in layout(location=1) flat n;"
            "vec4 out layout(location=0) color; vec4 global a; vec4 global b; vec4 global c;"
            "int global i; int global k; " +
            array + "\nfunction @f(void)(int inparm j, vec4 outparm r) {\nMOV i, j\n" + code + R"(
                RET
            }
            function @twice(void)(int inparm j, vec4 outparm s) {
                PARM @f, [j, a]
                CALL @f
                SUB j, 3, j
                PARM @f, [j, b]
                CALL @f
                MAD s, a, 3.0, b
                RET
            }
            function @main(void)() {
                PARM @twice, [n, c]
                CALL @twice
                MOV color, c
                SUB k, n, 2
                PARM @twice, [k, c]
                CALL @twice
                MAD color, color, 5.0, c
            RET })";
        // Two sets of options and four chips are tried for each of the eight cases, which makes 64
        // links. The message carries the array and the code, since the cases have no names.
        for (const char* options : {"", "-IL:on"})
            for (const char* chip : kChips)
                EXPECT_EQ(
                    linksRight({vertex, fragment}, {.chip = useChip(chip), .options = options}), "")
                    << array << '\n'
                    << code << '\n'
                    << options << " on " << chip;
    }
}

// The copies fit the small chip only when the moves around the calls have become few. Then just the
// member that is written between the calls is handed over anew, and the others stay where they are.
TEST(Programs, InlinedCopiesKeepAnArrayOfStructsWhole) {
    // The 35 rounds are 70 instructions that depend on each other, so none of them can be dropped.
    // They give q = q * 5 + n each time. Together with the four calls this makes the inlined code
    // long, and its length is what the test is about.
    std::string work, calls;
    for (int i = 0; i < 35; ++i) work += "MAD t, q, 5, n\nMOV q, t\n";
    // Between two calls only the float of the first element is written, and it grows by 1.0 each
    // time. The sum takes in each result as sum * 3 + r, so the four results cannot change places
    // unnoticed.
    for (int i = 0; i < 4; ++i)
        calls +=
            "PARM @f, [list, r]\nCALL @f\nADD float list[0], float list[0], 1.0\n"
            "MAD sum, sum, 3, r\n";
    // The index in @f looks computed, but it is always 3: 7 AND 1 is 1, and 1 * 2 + 1 is 3. It
    // means the int of the second element, which each call reads at its start and changes at its
    // end. At the close the first float is n + 4, and it is added too, so both members have to
    // come through all the calls.
    const std::string kernel = R"(VK:compute
        group_size 4 1 1
        struct D { int[4] n; } uvec3 in gl_LocalInvocationID; struct S { float a; int b; }
        struct D buffer layout(std430 set=0 binding=0) d; struct S[2] global list; int global n;
        int global q; int global t; int global r; int global k; int global sum; float global x;
        function @f(void)(struct S[2] ioparm s, int outparm result) {
            MOV q, int s[3]
            )" + work + R"(
            MOV k, 7
            AND_BITWISE k, k, 1
            MAD k, k, 2, 1
            ADD int s[k.x], int s[k.x], q
            MOV result, q
            RET
        }
        function @main(void)() {
            MOV n, int gl_LocalInvocationID.x
            CONVERT x, n
            MOV float list[0], x
            MOV int list[1], n
            MOV float list[2], x
            MOV int list[3], n
            MOV sum, 0
            )" + calls + R"(
            CONVERT k, float list[0]
            ADD sum, sum, k
            LSHIFT k, n, 2
            STORE sum, d, uint k, sum
            RET
        })";
    // The functions are inlined on request of the driver options and not by a string of compiler
    // options. The loop covers all the chips, although the length is a concern mainly for the
    // small one.
    for (const char* chip : kChips)
        EXPECT_EQ(linksRight({kernel}, {.chip = useChip(chip), .driverOptions = TZC_DRIVER_INLINE}),
                  "")
            << chip;
}

// The first source decides for both bounds, and the destination for a quotient.
TEST(Programs, OneSignCountsWhereIntsMeetUints) {
    // The variables have mixed signs on purpose: i and r are ints, and u and at are uints. A line
    // can override the type in place, as in "uint i", and so the same value can be seen with
    // either sign.
    const std::string declarations =
        "struct D { int[4] n; } uvec3 in gl_LocalInvocationID; int global i; uint global u;"
        "struct D buffer layout(std430 set=0 binding=0) d; int global r; uint global at;";
    // For the first invocation i is -100 and u holds the same bits, which are 4294967196 without a
    // sign. Held between 3 and 6, that is 6 as a uint and would be 3 as an int. Divided by 7 into
    // an int it is -14, and as a uint it would be 613566742. The results are far apart, so a wrong
    // sign cannot hide.
    for (const std::string code :
         {"INTRINSIC r, clamp, [u, i, 6]", "INTRINSIC r, clamp, [u, 3, 6]",
          "INTRINSIC r, clamp, [4294967291u, 3, 6]", "INTRINSIC r, clamp, [i, 3u, 6u]",
          "DIV r, u, 7u", "DIV r, u, at", "REM r, u, 7u", "REM r, u, at", "MOD r, u, 8u",
          "DIV uint r, i, 7", "REM uint r, i, at", "MIN r, u, i", "MIN r, u, 3", "MAX uint r, i, u",
          "MAX uint r, i, 7", "MIN r, i, 3\nMIN i, uint i, 3\nSUB r, r, i",
          "MIN r, i, uint at\nMIN i, uint at, i\nSUB r, r, i",
          "MOV i, -5\nMOV r, 0\nLABEL head:\nADD i, i, 1\nADD r, r, i\nJMPC.gt head, 2, uint i",
          "MOV i, 5\nMOV r, 0\nLABEL head:\nADD i, i, -1\nADD r, r, i\nJMPC.lt head, 2u, i"}) {
        for (const char* options : {"", "-O:1"}) {
            for (const char* chip : {"full", "full+81"}) {
                // The first line makes at 2 to 5, so it can serve as a divisor and is never zero.
                // The values of i follow as -100, -150, -200 and -250. After the code under test
                // the variable is used again, now for the offset of the store, and therefore that
                // shift has to stay behind the code.
                const std::string text = stageText(
                    "VK:compute\ngroup_size 4 1 1", declarations,
                    "ADD at, gl_LocalInvocationID.x, 2u\nMUL i, int at, -50\nMOV u, uint i\n" +
                        code + "\nLSHIFT at, gl_LocalInvocationID.x, 2u\nSTORE r, d, at, r");
                EXPECT_EQ(linksRight({text}, {.chip = useChip(chip), .options = options}), "")
                    << code << ' ' << options << " on " << chip;
            }
        }
    }
}

// Where nobody wants the old value, a front end leaves the destination as it is, or takes it away.
TEST(Programs, AtomicsNeedNoDestination) {
    // The block holds the sum at byte 0 and the smallest value at byte 4, and each of the four
    // invocations changes both. Nothing reads the results in the shader, so the atomics have to
    // stay for what they do to memory, although their destination is undefined.
    const std::vector<std::string> text = {
        stageText("VK:compute\ngroup_size 4 1 1",
                  R"(struct D { uint sum; int least; } uvec3 in gl_LocalInvocationID;
                  struct D buffer layout(std430 set=0 binding=0) d;)",
                  "ATOMADD __undef, d, 0u, gl_LocalInvocationID.x\nATOMMIN __undef, d, 4u, -5")};
    EXPECT_EQ(linksRight({text[0]}, {.chip = useChip("full"), .runs = 2}), "");
    // The same two atomics in the form that they have after expansion: the block is reached
    // through the address in x of a separate variable, and the offset is counted from there. The
    // destination is undefined here too.
    const std::string expanded =
        stageText("ES32:compute\ngroup_size 4 1 1",
                  R"(struct D { uint sum; int least; } uvec3 in gl_LocalInvocationID;
                  struct D buffer layout(std430 binding=0) d; uvec2 storage block_addr d_BaseAddr;)",
                  "ATOMADD __undef, d_BaseAddr.x, 0u, gl_LocalInvocationID.x\n"
                  "ATOMMIN __undef, d_BaseAddr.x, 4u, -5");
    EXPECT_EQ(linksRight({expanded}, {.chip = useChip("full"), .runs = 2}), "");
    // Gives the machine code as a string of bytes, with the destinations either left in place or
    // taken away. The shader is changed inside the request, before the link. Freeing the
    // destination is tried on each instruction of main, since the code has nothing but
    // instructions whose result nobody wants.
    const auto link = [&](bool isFreed) {
        LinkRequest request(useChip("full"), text);
        const NUR_Shader* shader = request.param.shaders[TZC_PEP_STAGE_COMPUTE];
        for (NUR_Inst* inst : tzc::instsOf(shader->mainFunction))
            if (isFreed) NUR_Inst_FreeDest(inst);
        EXPECT_EQ(request.link(), ztSTATUS_OK);
        const auto& stage = request.pep.stages[TZC_PEP_STAGE_COMPUTE];
        const auto* code = reinterpret_cast<const char*>(stage.machineCode);
        // The length is given explicitly, because machine code may contain zero bytes and would
        // otherwise end at the first one. The string is a copy, which is needed since the code
        // belongs to the request.
        return std::string(code, stage.instCount * sizeof *stage.machineCode);
    };
    EXPECT_EQ(link(true), link(false));
}

// Others may write there, so the second LOAD stays, also where the shader comes expanded.
TEST(Programs, AVolatileBlockIsReadEachTime) {
    // The first entry names the block directly. The second one declares variables for the
    // addresses and appends the suffix to the names in the code, so that x becomes x_BaseAddr.x.
    // The rest of the shader is shared, and both forms can be held to the same rule.
    for (const auto& [client, addresses, suffix] :
         {std::tuple{"VK", "", ""},
          {"ES32", "uvec2 storage block_addr x_BaseAddr; uvec2 storage block_addr y_BaseAddr;",
           "_BaseAddr.x"}}) {
        // Gives the number of instructions when the qualifier stands in front of both blocks.
        // Between the two reads of x there is a store to y. It lies in the way of the second read
        // but does not touch x, so without the qualifier that read may reuse the first value.
        const auto lengthWith = [&](const std::string& qualifier) {
            // This text ends in the middle of the layout, after "binding=". The number, the
            // bracket and the name are appended where it is used, once for x with 0 and once for y
            // with 1.
            const std::string block = "struct D buffer " + qualifier + " layout(std430 binding=",
                              x = std::string("x") + suffix, y = std::string("y") + suffix;
            LinkRequest request(
                useChip("full"),
                {stageText(std::string(client) + ":compute\ngroup_size 1 1 1",
                           "struct D { uint n; uint m; } " + block + "0) x; " + block + "1) y; " +
                               addresses + "uint global a; uint global b; uint global none;",
                           "LOAD a, " + x + ", 0u\nSTORE none, " + y + ", 0u, 500u\nLOAD b, " + x +
                               ", 0u\nMAD a, b, 3u, a\nSTORE none, " + y + ", 4u, a")});
            EXPECT_EQ(request.link(), ztSTATUS_OK);
            return request.pep.stages[TZC_PEP_STAGE_COMPUTE].instCount;
        };
        // The difference has to be exactly one instruction, the second LOAD. Nothing else in the
        // shader can be merged because of the missing qualifier, so a larger difference would mean
        // that other code has changed too.
        EXPECT_EQ(lengthWith("volatile"), lengthWith("") + 1) << client;
    }
    // The same question for shared memory. Each invocation stores its own word, and after the
    // barrier all of them read word 0 twice in a row. Only a greater length is asked for here and
    // not a fixed step, since the access to shared memory may take more than one instruction.
    const auto lengthOfSharing = [](const std::string& qualifier) {
        LinkRequest request(
            useChip("full"),
            {stageText("VK:compute\ngroup_size 4 1 1",
                       "uint buffer " + qualifier +
                           " shared x size 16; struct D { uint n; } struct D buffer layout(std430 "
                           "binding=0) y; uvec3 in gl_LocalInvocationID; uint global a; uint "
                           "global b; uint global none;",
                       "MUL a, gl_LocalInvocationID.x, 4u\nSTORE none, x, a, a\nBARRIER\nLOAD a, "
                       "x, 0u\nLOAD b, x, 0u\nMAD a, b, 3u, a\nSTORE none, y, 0u, a")});
        EXPECT_EQ(request.link(), ztSTATUS_OK);
        return request.pep.stages[TZC_PEP_STAGE_COMPUTE].instCount;
    };
    EXPECT_GT(lengthOfSharing("volatile"), lengthOfSharing(""));
}

// On a chip without immediates they need registers after the link has placed the uniforms, which
// must stay where all stages read them.
TEST(Programs, ChecksOfAddressesBringNumbers) {
    // The features are switched on over a base configuration that has no immediates. The fixed
    // allocation of constants makes it matter where the link puts the uniforms, because the
    // numbers that are found later have to go around them.
    const TZC_HW_CONFIG chip =
        chipWith({TZC_HW_FIXED_CONST_ALLOC, TZC_HW_SAMPLERS_FROM_BOTTOM}, "no-immediates");
    // The uniform tint is used in both stages and own only in the first, where it is also declared
    // before tint. The two stages would place tint differently if each counted for itself. The
    // flag for robust access then adds checks around the LOAD, whose numbers come on top of the
    // uniforms.
    const LinkedProgram program(
        {vertexText("vec4 uniform own; vec4 uniform tint; vec4 out v;", "MUL v, own, tint", "ES32"),
         fragmentText(R"(struct Data { vec4[4] words; }
                         struct Data buffer layout(std430 binding=0) data;
                         uvec2 storage block_addr data_BaseAddr;
                         vec4 uniform tint; vec4 in v; vec4 global t;)",
                      "LOAD t, data_BaseAddr.x, 16u\nMAD color, t, tint, v", "ES32")},
        {.chip = chip, .flags = TZC_COMPILE_ROBUST_ACCESS});
    // Both texts are joined, so that a failure shows the complaint and the difference together.
    EXPECT_EQ(program.complaint + program.difference(), "");
}

// In the driver's buffer, in local memory by the group's id, and where the chip says, if it can.
TEST(Programs, GroupsThatRunSideBySideHaveMemoryOfTheirOwn) {
    // The shader is made once, from a fixed seed, and all the configurations below link the same
    // object. Differences in the hints can therefore only come from the chip.
    const ShaderPtr sharing =
        makeRandomShader(3, {.instCount = 40, .stage = NUR_SHADER_COMPUTE, .workGroup = true});
    // The configurations build on each other, and their order matters: the first one has no
    // feature for local memory, and the checks below tell it from the others by its position in
    // the array.
    const FeatureSettings chips[] = {
        {},
        {TZC_HW_LOCAL_MEMORY_ALWAYS, TZC_HW_COMPUTE_GROUP_STATE},
        {TZC_HW_LOCAL_MEMORY_ALWAYS, TZC_HW_COMPUTE_GROUP_STATE, TZC_HW_COMPUTE_GROUP_HINT},
        {TZC_HW_LOCAL_MEMORY_ALWAYS,
         TZC_HW_COMPUTE_GROUP_STATE,
         TZC_HW_COMPUTE_GROUP_HINT,
         {TZC_HW_COMPUTE_ON_FRAGMENT_PIPE, false}}};
    for (const FeatureSettings& features : chips) {
        TZC_HW_CONFIG chip = chipWith(features, "full");
        // Room for four groups, so that most ids are larger.
        chip.caps.localMemorySize = ztGetHWCaps()->localMemorySize = 512;
        // Eight runs are asked for, more than the four groups that fit into the 512 bytes, so the
        // memory has to be used again by later groups.
        const LinkedProgram program(std::vector{sharing.get()}, {.chip = chip, .runs = 8});
        EXPECT_EQ(program.complaint, "") << &features - chips;
        EXPECT_EQ(program.difference(), "") << &features - chips << program.listing();
        // The random shader is only useful here if it really shares something. A barrier in the
        // listing is taken as the sign for that, and without it the checks around it would prove
        // nothing.
        EXPECT_NE(program.listing().find("BARRIER"), std::string::npos) << "nothing is shared";
        const ztHINTS& hints = program.states.hints;
        // The address of the element tells whether it is the first configuration. There the shared
        // data is in the driver's buffer and no local memory is reported, and in the other three
        // the size has to be more than zero.
        EXPECT_EQ(hints.sharedMemorySize != 0, &features != chips);
        // The number of groups that may run at once times the size for one of them must not exceed
        // what the chip has. For the first configuration the product is 0 and the check holds by
        // itself.
        EXPECT_LE(hints.concurrentGroupCount * hints.sharedMemorySize, chip.caps.localMemorySize)
            << &features - chips;
    }
}

TEST(Programs, OtherRequestsGiveTheSameStates) {
    const std::vector<std::string> texts = RandomInterfaces(2, false, false).texts;
    const TZC_HW_CONFIG chip = useChip("reference");
    // Each way of linking gets a request of its own from the same texts, so none of them starts
    // with shaders that another link has already changed.
    LinkRequest whole(chip, texts), validated(chip, texts), statesOnly(chip, texts),
        twoSteps(chip, texts);
    hepTestCaptureConsole();
    ASSERT_EQ(whole.link(), ztSTATUS_OK);
    // This request says that its input has already been checked. It may skip work by that, but it
    // must not lead to other states.
    validated.param.isValidated = 1;
    ASSERT_EQ(validated.link(), ztSTATUS_OK);
    // The place for the profile is null, so the states are all that the caller wants. The next
    // call is the reverse and leaves the states out, and they are then made in a separate step.
    ASSERT_EQ(tzcLinkProgram(&statesOnly.param, nullptr, &statesOnly.states), ztSTATUS_OK);
    ASSERT_EQ(tzcLinkProgram(&twoSteps.param, &twoSteps.pep, nullptr), ztSTATUS_OK);
    // The empty braces set all stages to null, and the loop fills in only the two that this
    // program has. The pointers lead into the profile of the same request, which therefore has to
    // stay alive until the states are made.
    TZC_HW_LINK_REQUEST stages = {&twoSteps.context, {}};
    for (const int stage : {TZC_PEP_STAGE_VERTEX, TZC_PEP_STAGE_FRAGMENT})
        stages.stages[stage] = &twoSteps.pep.stages[stage];
    ASSERT_EQ(tzcProgramHwShaderStages(&stages, &twoSteps.states, 0), ztSTATUS_OK);
    hepTestTakeConsole();
    // The request that was linked in one go is the measure for the three others. Whole buffers of
    // words are compared, in length as well as in content.
    for (const LinkRequest* other : {&validated, &statesOnly, &twoSteps}) {
        EXPECT_THAT(wordsOf(other->states), ElementsAreArray(wordsOf(whole.states)));
    }
}

// Only stages that are compiled apart learn of each other as late as that.
TEST(Programs, TheStatesOfAWholeProgramLeaveItsCodeAsItIs) {
    LinkRequest request(useChip("full"), RandomInterfaces(1, true, true).texts);
    hepTestCaptureConsole();
    ASSERT_EQ(tzcLinkProgram(&request.param, &request.pep, nullptr), ztSTATUS_OK);
    TZC_HW_LINK_REQUEST stages = {&request.context, {}};
    std::vector<TZC_MC_INST> before, after;
    // Puts the code of all stages behind each other, in the order of their slots. A stage without
    // instructions adds nothing, so the same lambda works whatever stages the program has.
    const auto append = [&](std::vector<TZC_MC_INST>& code) {
        for (const auto* sep : stages.stages)
            code.insert(code.end(), sep->machineCode, sep->machineCode + sep->instCount);
    };
    // The slots are filled before the lambda is first called, since it goes through them and
    // follows each pointer. All of them get an address, also those of stages that have no code.
    for (uint32_t i = 0; i < TZC_HW_STAGE_COUNT; ++i) stages.stages[i] = &request.pep.stages[i];
    // The code has to be copied before the states are made. The profiles are changed in place
    // where they are changed at all, so a pointer into them would show the new code on both sides
    // of the comparison.
    append(before);
    ASSERT_EQ(tzcProgramHwShaderStages(&stages, &request.states, 0), ztSTATUS_OK);
    hepTestTakeConsole();
    append(after);
    EXPECT_EQ(std::memcmp(before.data(), after.data(), before.size() * sizeof before[0]), 0);
}

// They know nothing of each other until their profiles are linked.
std::string meetRight(std::initializer_list<std::string_view> texts) {
    // The flag makes the compiler treat each stage as if it did not know the others. The texts
    // then meet only when the states are made, and what is tested is whether their inputs and
    // outputs find each other there.
    return linksRight(texts, {.chip = useChip("full"), .flags = TZC_COMPILE_SEPARATE_STAGES});
}

TEST(Programs, SeparateStagesMeetAtTheirLocations) {
    // The outputs are declared out of order, at 4, 2 and 1, and the fragments read only 1 and 4.
    // Each stage would number its registers differently if it went by order or by count. The value
    // at 2 has no reader and lies between the other two, so it must not shift them.
    EXPECT_EQ(
        meetRight(
            {vertexText(
                 "vec2 out layout(location=4) b; vec4 out layout(location=2) unread; vec3 out "
                 "layout(location=1) a;",
                 "ADD a, place.zyx, 1.0\nMUL b, place.wx, 3.0\nMOV unread, place"),
             fragmentText("vec3 in layout(location=1) a; vec2 in layout(location=4) b;",
                          "MAD color, a.xyzx, b.xyyx, a.zzxy")}),
        "");

    // Declares a float and a vec2 in one location, with the number of the location at the end of
    // their names. For "in" and "2" they are a2 in component 3 and b2 in components 0 and 1.
    // Component 2 stays free, so the two are not neighbours.
    const auto sharing = [](const std::string& storage, const std::string& location) {
        const std::string layout = " " + storage + " layout(location=" + location;
        return "float" + layout + " component=3) a" + location + "; vec2" + layout +
               " component=0) b" + location + ";";
    };
    const std::string vertex =
        vertexText(sharing("in", "2") + sharing("out", "0"), "ADD a0, a2, 1.0\nMUL b0, b2.yx, 3.0");
    // The location of the inputs is a parameter, because this stage follows the vertex stage at 0
    // in one program and the geometry stage at 1 in the other. Its own outputs are always at 3,
    // beside the colour.
    const auto fragment = [&](const std::string& location) {
        return fragmentText(sharing("in", location) + sharing("out", "3"),
                            "MOV color, b" + location + ".xyyx\nMUL a3, a" + location +
                                ", 2.0\nADD b3, b" + location + ", 1.0");
    };
    EXPECT_EQ(meetRight({vertex, fragment("0")}), "");
    // The geometry stage moves both values from location 0 to location 1. Fragments that still
    // looked at the place of the vertex stage would not find what this stage has emitted.
    const std::string geometry =
        stageText("VK:geometry\ngeometry invocations 1 max_vertices 1 in 0 out 0",
                  sharing("in per_vertex", "0") + "vec4 out gl_Position;" + sharing("out", "1"),
                  "ATTR_LD a1, a0, 0, 0\nATTR_LD b1, b0, 0, 0\nMOV gl_Position, vec4(1.0, 2.0, "
                  "3.0, 4.0)\nEMIT0");
    EXPECT_EQ(meetRight({vertex, geometry, fragment("1")}), "");

    // An int that is flat and a vec2 that is smooth share location 2. The way of interpolation
    // thus differs within one location, and the two stages have to agree on it for each component
    // and not for the whole.
    const auto mixed = [](const std::string& storage) {
        return "int " + storage + " flat layout(location=2 component=2) n; vec2 " + storage +
               " layout(location=2 component=0) v;";
    };
    const std::string writer = vertexText(mixed("out"), "MOV v, place.yx\nCONVERT n, place.z");
    const std::string readsBoth =
        fragmentText(mixed("in"), "MOV color, v.xyyx\nCONVERT color.z, n");
    EXPECT_EQ(meetRight({writer, readsBoth}), "");
    // These fragments read only the int and do not mention the vec2 at all. The value still has to
    // be taken from component 2, although for this stage nothing lies before it.
    EXPECT_EQ(meetRight({writer, fragmentText("int in flat layout(location=2 component=2) n;",
                                              "CONVERT color, n.xxxx")}),
              "");
    // The inputs are called m and w here, while the vertex stage calls them n and v. The two
    // stages can therefore only be matched by location and component, and a match by name would
    // find nothing.
    const std::string between = stageText(
        "VK:geometry\ngeometry invocations 1 max_vertices 1 in 0 out 0",
        "int in per_vertex layout(location=2 component=2) m; vec2 in per_vertex "
        "layout(location=2 component=0) w; vec4 out gl_Position;" +
            mixed("out"),
        "ATTR_LD n, m, 0, 0\nATTR_LD v, w, 0, 0\nMOV gl_Position, vec4(1.0, 2.0, 3.0, 4.0)\nEMIT0");
    EXPECT_EQ(meetRight({writer, between, readsBoth}), "");
}

// The code has gone to where the next stage looks, and stays there.
TEST(Programs, SeparateStagesCanBeJoinedAgain) {
    // Only b of the vertex stage and d of the geometry stage have a reader. The values a at 2 and
    // c at 1 have none, and the numbers 5 and 7 are far from where a stage would put its first
    // registers. Both joints thus have something to adjust.
    LinkRequest request(
        useChip("full"),
        {vertexText("vec4 out layout(location=2) a; vec4 out layout(location=5) b;",
                    "ADD a, place, 1.0\nMUL b, place, 3.0"),
         stageText("VK:geometry\ngeometry invocations 1 max_vertices 1 in 0 out 0",
                   "vec4 in per_vertex layout(location=5) b; vec4 out gl_Position;"
                   "vec4 out layout(location=1) c; vec4 out layout(location=7) d;",
                   "ATTR_LD c, b, 0, 0\nATTR_LD d, b, 0, 0\nMOV gl_Position, 1.0\nEMIT0"),
         fragmentText("vec4 in layout(location=7) d;", "MOV color, d")});
    // The flag is set on the request itself, since this test calls the linker directly and does
    // not go through a setup. It has to be there before the call in the next line.
    request.param.compileFlags |= TZC_COMPILE_SEPARATE_STAGES;
    ASSERT_EQ(tzcLinkProgram(&request.param, &request.pep, nullptr), ztSTATUS_OK);
    TZC_HW_LINK_REQUEST stages = {&request.context, {}};
    for (const int stage : {TZC_PEP_STAGE_VERTEX, TZC_PEP_STAGE_GEOMETRY, TZC_PEP_STAGE_FRAGMENT})
        stages.stages[stage] = &request.pep.stages[stage];
    // This is a reference into the profile of the request and not a copy, so it shows the code as
    // it is after each round. The geometry stage is the one to watch, because it has a neighbour
    // on either side.
    const TZC_SHADER_EXECUTABLE_PROFILE& geometry = *stages.stages[TZC_PEP_STAGE_GEOMETRY];
    EXPECT_EQ(tzcGetHint(&geometry.exeHints, TZC_HINT_inputVtxCountPerPrim), 1u);
    std::vector<TZC_MC_INST> before;
    // The states begin afresh in each round, while the profiles are the same ones. In the second
    // round the stages therefore come in already adjusted, and joining them once more must not
    // move anything again.
    for (int round = 0; round < 2; ++round) {
        TZC_HW_PIPELINE_SHADERS_STATES states;
        (void)tzcInitializeHwPipelineShadersStates(&request.context, &states);
        ASSERT_EQ(tzcProgramHwShaderStages(&stages, &states, 0), ztSTATUS_OK);
        (void)tzcFinalizeHwPipelineShadersStates(&request.context, &states);
        // In the first round there is nothing to compare yet, since the copy is made at the end of
        // the loop. Only the second round has the code of an earlier one at hand.
        if (round) {
            EXPECT_EQ(
                std::memcmp(before.data(), geometry.machineCode, before.size() * sizeof before[0]),
                0);
        }
        before.assign(geometry.machineCode, geometry.machineCode + geometry.instCount);
    }
}

// One stage writes the layer and the next does not read it, or the other way round.
TEST(Programs, SeparateStagesNeedNotBothKnowOfTheLayer) {
    const std::string silent = vertexText("vec4 out layout(location=1) a;", "MUL a, place, 3.0");
    const std::string layered = vertexText("vec4 out layout(location=1) a; int out flat gl_Layer;",
                                           "MUL a, place, 3.0\nMOV gl_Layer, 5");
    // The loop adds 2.0 until t.x is at least 9.0, and the layer is read only after it. The
    // register with the layer has to survive the loop, so it must not be handed out to something
    // else as if it were unused.
    const std::string reader =
        fragmentText("int in flat gl_Layer; vec4 in layout(location=1) a; vec4 global t;",
                     "MOV t, a\nLABEL again\nADD t, t, 2.0\nJMPC.lt again, t.x, 9.0\n"
                     "MOV color, t\nCONVERT color.w, gl_Layer");
    EXPECT_EQ(meetRight({silent, reader}), "");

    // The vertex stage always writes layer 5, and none of these fragments read it. They differ in
    // what else occupies the first registers: nothing, the position, the facing, the depth, the
    // sample mask or several temporaries. The layer may turn up beside any of these and must not
    // disturb them.
    for (const auto& [variables, code] : std::initializer_list<std::pair<const char*, const char*>>{
             {"", "MOV color, 1.0"},
             {"vec4 in gl_Position;", "MOV color, gl_Position"},
             {"vec4 in layout(location=1) a; bool in gl_FrontFacing;",
              "CSELECT.nz color, gl_FrontFacing, a, 1.0"},
             {"vec4 in gl_Position; vec4 in layout(location=1) a; float out gl_FragDepth;",
              "MUL color, gl_Position.wzyx, a\nMOV gl_FragDepth, a.x"},
             {"vec4 in layout(location=1) a; vec4 global t; vec4 global u;",
              "MOV color, a\nJMPC.gt end, a.x, 2.0\nMUL t, a, a.yxwz\nADD u, a, t.wxyz\n"
              "MAD color, t, u, a\nLABEL end"},
             {"uint in gl_SampleMaskIn; uint out gl_SampleMask; int in gl_SampleID;",
              "CONVERT color, gl_SampleID.xxxx\nMOV gl_SampleMask, gl_SampleMaskIn"},
             {"uint out gl_SampleMask; vec4 in gl_Position; vec4 in layout(location=1) a;",
              "MUL color, gl_Position, a\nMOV gl_SampleMask, 5"}}) {
        EXPECT_EQ(meetRight({layered, fragmentText(variables, code)}), "");
    }
}

// There the built-ins have their places, when no variable wants them.
TEST(Programs, SeparateStagesMeetAtTheLastLocations) {
    // The variable a moves through high locations, while b stays at 2. The stages write a point
    // size and two distances and read the number of the primitive beside it, so a built-in with a
    // fixed place could meet the variable there and would have to give way.
    for (const std::string first : {"35", "34", "33", "32", "26"}) {
        const std::string varying = " layout(location=" + first + ") a;";
        EXPECT_EQ(
            meetRight({vertexText("float out gl_PointSize; vec4 out layout(location=2) b;"
                                  "float[2] out gl_ClipDistance; vec4 out" +
                                      varying,
                                  "MOV gl_PointSize, 3.0\nMUL a, place, 0.5\nADD b, place, 1.0\n" +
                                      numbered(2, "MUL gl_ClipDistance[#], place.x, #.5")),
                       fragmentText("int in flat gl_PrimitiveID; vec4 in layout(location=2) b;"
                                    "vec4 in" +
                                        varying,
                                    "MAD color, a, 3.0, b\nCONVERT color.w, gl_PrimitiveID")}),
            "")
            << first;
    }
}

// What a geometry stage stores goes to where the fragments look for it.
TEST(Programs, SeparateStagesOfAnyClientMeetInMemory) {
    for (const std::string client : {"VK", "ES32"}) {
        // The geometry stage declares its inputs and outputs in another order than its neighbours
        // do. It emits two vertices, with c as b plus 0.5 or 1.5, and d as the saturated a times
        // 0.25 or 1.25. The temporary t is used for both inputs in turn, so a wrong place for
        // either shows in one of the colours.
        EXPECT_EQ(
            meetRight(
                {vertexText("vec4 out layout(location=3) a; vec4 out layout(location=1) b;",
                            "ADD a, place, 1.0\nMUL b, place, 3.0", client),
                 stageText(client + ":geometry\ngeometry invocations 1 max_vertices 2 in 0 out 0",
                           "vec4 in per_vertex layout(location=1) b; vec4 global t;"
                           "vec4 in per_vertex layout(location=3) a; vec4 out gl_Position;"
                           "vec4 out layout(location=6) c; vec4 out layout(location=2) d;",
                           numbered(2,
                                    "ATTR_LD t, b, 0, 0\nADD c, t, #.5\nMUL gl_Position, t, 2.0\n"
                                    "ATTR_LD t.sat, a, 0, 0\nMUL d, t, #.25\nEMIT0")),
                 fragmentText("vec4 in layout(location=2) d; vec4 in layout(location=6) c;",
                              "MAD color, d, 3.0, c", client)}),
            "")
            << client;
    }
}

// The rasterizer fills their slots, among those that a geometry stage keeps in memory.
TEST(Programs, APointBehindAGeometryStageHasItsCoordinateAndNumber) {
    for (const std::string client : {"VK", "ES32"}) {
        // The four texts are the combinations of the two built-ins: none, each alone and both.
        // With them the number of slots changes that the rasterizer has to fill among the three
        // varyings.
        for (const std::string given : {"", "vec2 in gl_PointCoord;", "int in flat gl_PrimitiveID;",
                                        "int in flat gl_PrimitiveID; vec2 in gl_PointCoord;"}) {
            const auto varyings = [](const std::string& side) {
                return numbered(3, "vec4 " + side + " layout(location=#) v#;");
            };
            // Tells by a piece of the name whether a built-in is among the declarations. The code
            // below then uses only what is declared, so the strings above are the single place
            // where a combination is chosen.
            const auto has = [&](const char* name) { return given.find(name) != given.npos; };
            // The coordinate is added to x and y, and the number of the primitive replaces w. Each
            // of them has channels of its own in t, and a mistake in one does not cover up a
            // mistake in the other.
            const std::string code =
                "MOV t, v2\nMAD t, v0, 0.5, t\n" +
                std::string(has("Coord") ? "ADD t.xy, t.xy, gl_PointCoord\n" : "") +
                (has("ID") ? "CONVERT t.w, gl_PrimitiveID\n" : "") + "MAD color, v1, 0.25, t";
            EXPECT_EQ(
                linksRight(
                    {vertexText("vec4 out layout(location=0) v;", "MUL v, place, 0.5", client),
                     stageText(
                         client + ":geometry\ngeometry invocations 1 max_vertices 1 in 0 out 0",
                         "vec4 in per_vertex layout(location=0) v; vec4 global t;"
                         "vec4 out gl_Position; float out gl_PointSize;" +
                             varyings("out"),
                         "ATTR_LD t, v, 0, 0\nMOV gl_Position, t\nMOV gl_PointSize, 3.0\n" +
                             numbered(3, "ADD v#, t, #.5") + "EMIT0"),
                     fragmentText(given + varyings("in") + "vec4 global t;", code, client)},
                    {.chip = useChip("full")}),
                "")
                << client << " " << given;
        }
    }
}

// Whoever reads more distances than there are gets no other value's place, also from a block.
TEST(Programs, AStageMayReadMoreBuiltInsThanTheOneBeforeWrites) {
    // The fragments declare seven distances and read only the first. The stage before writes one,
    // five or eight, so the declaration is longer in two cases and shorter in the third. The
    // varying v stands beside them and would be the first to suffer if the places were counted
    // wrongly.
    const std::string fragment =
        fragmentText("float[7] in gl_ClipDistance; vec4 in layout(location=0) v;",
                     "ADD color, v, gl_ClipDistance[0].xxxx");
    // Writes the same values either through single built-ins or through a block. In the block the
    // position is register 0 and the first distance register 1, whatever the length of the array.
    // Only the first distance is written, which is also the only one that is read.
    const auto vertex = [](const std::string& distances, bool hasBlock) {
        return stageText(
            "VK:vertex",
            "vec4 in layout(location=0) place; vec4 out layout(location=0) v;" +
                (hasBlock ? "struct Out { vec4 gl_Position; " + distances +
                                " gl_ClipDistance; } struct Out out gl_PerVertex;"
                          : "vec4 out gl_Position; " + distances + " out gl_ClipDistance;"),
            std::string(hasBlock ? "MOV vec4 gl_PerVertex[0], place\n"
                                   "MOV float gl_PerVertex[1].x, place.y\n"
                                 : "MOV vec4 gl_Position, place\n"
                                   "MOV float gl_ClipDistance[0].x, place.y\n") +
                "MUL v, place, 0.5");
    };
    // The input block has the position at 0, the point size at 1 and the distances from 2 on, so
    // the LOAD with index 2 means the first distance. In the other spelling the same value has
    // index 0 of its own array. The stage declares six distances to read and one to write, so both
    // of its sides differ in length from their neighbours.
    const auto geometry = [](bool hasBlock) {
        return stageText(
            "VK:geometry\ngeometry invocations 1 max_vertices 1 in 0 out 0",
            "vec4 in per_vertex layout(location=0) v;" +
                std::string(hasBlock
                                ? "struct In { vec4 gl_Position; float gl_PointSize; float[6] "
                                  "gl_ClipDistance; } struct In in per_vertex gl_in;"
                                : "vec4 in per_vertex \"gl_in.gl_Position\"; float in per_vertex "
                                  "\"gl_in.gl_PointSize\"; float[6] in per_vertex "
                                  "\"gl_in.gl_ClipDistance\";") +
                "float[1] out gl_ClipDistance; vec4 out gl_Position; vec4 out layout(location=0) "
                "w; vec4 global t;",
            std::string("ATTR_LD t, v, 0, 0\nATTR_LD t.x, float ") +
                (hasBlock ? "gl_in, 0, 2" : "\"gl_in.gl_ClipDistance\", 0, 0") +
                "\nMOV w, t\nMOV float gl_ClipDistance[0].x, t.x\nATTR_LD t, vec4 " +
                (hasBlock ? "gl_in, 0, 0" : "\"gl_in.gl_Position\", 0, 0") +
                "\nMOV gl_Position, t\nEMIT0");
    };
    for (const std::string distances : {"float[1]", "float[5]", "float[8]"}) {
        for (const bool hasGeometry : {false, true}) {
            std::string listings[2];
            // The block and the single variables are only two ways to write the same program. The
            // listings are stored by that flag, and after both have been linked they have to be
            // equal to the letter.
            for (const bool hasBlock : {false, true}) {
                const std::string first = vertex(distances, hasBlock), next = geometry(hasBlock);
                const CompileSetup setup = {.chip = useChip("full")};
                const LinkedProgram program = hasGeometry
                                                  ? LinkedProgram({first, next, fragment}, setup)
                                                  : LinkedProgram({first, fragment}, setup);
                ASSERT_EQ(program.complaint, "") << distances << hasGeometry << hasBlock;
                EXPECT_EQ(program.difference(), "") << distances << hasGeometry << hasBlock;
                listings[hasBlock] = program.listing();
            }
            EXPECT_EQ(listings[0], listings[1]) << distances << hasGeometry;
        }
    }
}

// What no invocation of the control stage writes has its place beside what each does.
TEST(Programs, AnEvaluationStageMayNameBuiltInsThatNobodyWrites) {
    // The control stage writes only its varying and the outer levels. It never writes a point size
    // or distances, although the stage after it names both.
    const std::string control = stageText(
        "VK:TC\ninput_vertices 3\noutput_vertices 3",
        "vec4 in per_vertex layout(location=0) v; vec4 out per_vertex layout(location=0) w;"
        "int in gl_InvocationID; float[4] patch out gl_TessLevelOuter; vec4 global t;",
        "ATTR_LD t, v, gl_InvocationID, 0\nMUL t, t, 0.5\nATTR_ST w, gl_InvocationID, 0, t\n" +
            numbered(3, "MOV gl_TessLevelOuter[#], 2.0"));
    // A coordinate of a triangle is never below zero, so the jump is always taken and the two
    // reads of unwritten values never run. The compiler cannot know this and has to give them a
    // place. The result of the program stays defined, since t keeps the value that was read from
    // vertex 2.
    const std::string evaluation = stageText(
        "VK:TE\ntess triangles equal cw",
        "vec3 in gl_TessCoord; float in per_vertex \"gl_in.gl_PointSize\";"
        "float[2] in per_vertex \"gl_in.gl_ClipDistance\"; vec4 in per_vertex layout(location=0) w;"
        "vec4 out gl_Position; vec4 out layout(location=0) x; vec4 global t;",
        "ATTR_LD t, w, 1, 0\nMOV x, t\nATTR_LD t, w, 2, 0\nJMPC.ge end, gl_TessCoord.x, 0.0\n"
        "ATTR_LD t.x, \"gl_in.gl_PointSize\", 1, 0\n"
        "ATTR_LD t.y, float \"gl_in.gl_ClipDistance\", 2, 1\nLABEL end\nMOV gl_Position, t");
    EXPECT_EQ(
        linksRight({vertexText("vec4 out layout(location=0) v;", "ADD v, place, 1.0"), control,
                    evaluation, fragmentText("vec4 in layout(location=0) x;", "MOV color, x")},
                   {.chip = useChip("full")}),
        "");
}

TEST(Programs, ArraysOfAPatchAreReadAndWrittenByElements) {
    // The array belongs to the patch and not to a vertex. Each invocation writes one element of
    // it, number 2 minus its own id, so invocation 0 fills w[2] and invocation 2 fills w[0]. The
    // index is known only at run time, and together the three fill the whole array.
    const std::string control =
        stageText("VK:TC\ninput_vertices 3\noutput_vertices 3",
                  "vec4 in per_vertex layout(location=0) v; vec4[3] patch out layout(location=1) w;"
                  "int in gl_InvocationID; float[4] patch out gl_TessLevelOuter; vec4 global t; "
                  "int global i;",
                  "ATTR_LD t, v, gl_InvocationID, 0\nSUB i, 2, gl_InvocationID\nSTARR w, i, t\n" +
                      numbered(3, "MOV gl_TessLevelOuter[#], 2.0"));
    // The coordinate lies between 0 and 1, so 2.5 times it converts to 0, 1 or 2. These are
    // exactly the elements that exist. A factor of 3 would reach index 3 at the corner.
    const std::string evaluation =
        stageText("VK:TE\ntess triangles equal cw",
                  "vec3 in gl_TessCoord; vec4[3] patch in layout(location=1) w; int global i;"
                  "vec4 out gl_Position; vec4 out layout(location=0) x; vec4 global t;",
                  "MUL t.x, gl_TessCoord.x, 2.5\nCONVERT i, t.x\nLDARR t, w, i\nMOV x, t\n"
                  "MOV gl_Position, t.yzwx");
    EXPECT_EQ(
        linksRight({vertexText("vec4 out layout(location=0) v;", "ADD v, place, 1.0"), control,
                    evaluation, fragmentText("vec4 in layout(location=0) x;", "MOV color, x")},
                   {.chip = useChip("full")}),
        "");
}

TEST(Programs, MembersOfAnArrayOfStructuresAreReadAndWrittenByElements) {
    // An element has two registers, one for the vec4 and one for the float, so the member m of
    // element i is at 2 * i. The loop writes registers 0, 2 and 4 with v + i. Afterwards the index
    // is 0 or 2, and the colour is v or v + 1. The float is never written, so a step of 1 would
    // read a register without a value.
    const std::string code = R"(MOV i, 0
        LABEL next:
        MUL j, i, 2
        CONVERT t, i
        ADD t, t, v
        STARR vec4 s, j, t
        ADD i, i, 1
        JMPC.lt next, i, 3
        CONVERT i, v.x
        AND_BITWISE i, i, 1
        MUL i, i, 2
        LDARR t, vec4 s, i
        MOV color, t)";
    EXPECT_EQ(
        linksRight({vertexText("vec4 out layout(location=0) v;", "ADD v, place, 1.0"),
                    fragmentText("struct S { vec4 m; float n; } struct S[3] global s; vec4 in "
                                 "layout(location=0) v; vec4 global t; int global i; int "
                                 "global j;",
                                 code)},
                   {.chip = useChip("full"), .runs = 4}),
        "");
}

// The array cannot grow, since another member of the block follows it.
TEST(Programs, TessellationStagesApartMayDeclareOtherNumbersOfDistances) {
    // Three distances come before the position, so the position has register 3 of the block. The
    // invocations write t.x times 0.5, 1.5 and 2.5 as their distances. The position itself is not
    // written, but its place is what keeps the array from being made longer.
    const std::string control = stageText(
        "VK:TC\ninput_vertices 3\noutput_vertices 3",
        "struct Out { float[3] gl_ClipDistance; vec4 gl_Position; }"
        "struct Out out per_vertex gl_out; vec4 in per_vertex layout(location=0) v;"
        "int in gl_InvocationID; float[4] patch out gl_TessLevelOuter; vec4 global t;",
        "ATTR_LD t, v, gl_InvocationID, 0\n" +
            numbered(3,
                     "MUL t.y, t.x, #.5\nATTR_ST float gl_out, gl_InvocationID, #, float t.y\n"
                     "MOV gl_TessLevelOuter[#], 2.0"));
    // The second string is the element that is read: the last one of the declared array where it
    // has one or two, and number 2 where six are declared. Only three were written, so the longest
    // declaration still reads a value that exists.
    for (const auto& [length, last] : std::initializer_list<std::pair<const char*, const char*>>{
             {"float[1]", "0"}, {"float[2]", "1"}, {"float[6]", "2"}}) {
        const std::string evaluation =
            stageText("VK:TE\ntess triangles equal cw",
                      std::string(length) +
                          " in per_vertex \"gl_in.gl_ClipDistance\"; vec4 out gl_Position;"
                          "float out layout(location=0) x; float global t;",
                      std::string("ATTR_LD t, float \"gl_in.gl_ClipDistance\", 2, ") + last +
                          "\nMOV x, t\nMOV gl_Position, t.xxxx");
        EXPECT_EQ(meetRight({vertexText("vec4 out layout(location=0) v;", "ADD v, place, 1.0"),
                             control, evaluation,
                             fragmentText("float in layout(location=0) x;", "MOV color, x.xxxx")}),
                  "")
            << length;
    }
}

// Code that asks how many vertices a patch has may name those of larger ones, and goes through them
// all by a variable.
TEST(Programs, AControlStageKnowsHowManyVerticesAPatchHas) {
    const std::string evaluation =
        stageText("VK:TE\ntess triangles equal cw",
                  "vec4 in per_vertex layout(location=0) w; vec4 out gl_Position; vec4 global t;",
                  "ATTR_LD t, w, 1, 0\nMOV gl_Position, t");
    // The sizes lie on both sides of the limit in the code, which reads vertex 4 only when the
    // patch has more than four. For 2 and 3 that read is skipped although it stands in the code,
    // and for 9 it takes place.
    for (const uint32_t count : {2u, 3u, 9u}) {
        // The sum begins with the number of vertices, and the loop adds each of them, from 0 up to
        // that number. The count of output vertices stays 3 in all rounds, so it cannot be
        // mistaken for the count of the input.
        const std::string control = stageText(
            "VK:TC\noutput_vertices 3\ninput_vertices " + std::to_string(count),
            "vec4 in per_vertex layout(location=0) v; vec4 out per_vertex layout(location=0) w;"
            "int in gl_InvocationID; int in gl_PatchVerticesIn; float[4] patch out "
            "gl_TessLevelOuter; float[2] patch out gl_TessLevelInner; vec4 global t;"
            "vec4 global sum; int global i;",
            "MOV i, 0\nCONVERT sum, gl_PatchVerticesIn.xxxx\n"
            "JMPC.le small, gl_PatchVerticesIn, 4\nATTR_LD t, v, 4, 0\nMAD sum, t, 3.0, sum\n"
            "LABEL small:\nLABEL next:\nATTR_LD t, v, i, 0\nADD sum, sum, t\nADD i, i, 1\n"
            "JMPC.lt next, i, gl_PatchVerticesIn\nATTR_ST w, gl_InvocationID, 0, sum\n"
            "MOV gl_TessLevelInner[0], 1.0\n" +
                numbered(3, "MOV gl_TessLevelOuter[#], 2.0"));
        EXPECT_EQ(linksRight({vertexText("vec4 out layout(location=0) v;", "ADD v, place, 1.0"),
                              control, evaluation, fragmentText()},
                             {.chip = useChip("full")}),
                  "")
            << count;
    }
}

// Whatever built-ins it declares before the one that the other stage reads.
TEST(Programs, AStageMayBeCompiledByItselfAndJoined) {
    // The point size is declared and written before the layer, and the fragments do not read it.
    // The fragments in turn declare the position before the layer. The layer thus has another rank
    // among the built-ins of each stage, and the two must still meet.
    const std::string vertex =
        vertexText("float out gl_PointSize; int out flat gl_Layer; vec2 out layout(location=1) a;",
                   "MOV gl_PointSize, 1.0\nMOV a, place.zx\nMOV gl_Layer, 3");
    const std::string fragment =
        fragmentText("vec4 in gl_Position; int in flat gl_Layer; vec2 in layout(location=1) a;",
                     "ADD color, a.xyxy, gl_Position\nCONVERT color.w, gl_Layer");
    CompileSetup setup = {.chip = useChip("reference"), .flags = TZC_COMPILE_SEPARATE_STAGES};
    // This program is linked in the usual way and checked by running it. Its states are then the
    // measure for the stages that are compiled one by one, which are only compared and not run.
    const LinkedProgram program({vertex, fragment}, setup);
    ASSERT_EQ(program.complaint + program.difference(), "");

    // The stages are compiled alone once with the flag for separate stages and once without it. A
    // stage that comes by itself has no partner to look at in either case, so the flag should make
    // no difference to the result.
    for (const uint32_t flags : {uint32_t{TZC_COMPILE_SEPARATE_STAGES}, 0u}) {
        setup.flags = flags;
        CompiledStage first(readShader(vertex).get(), setup),
            last(readShader(fragment).get(), setup);
        // This request has no shaders. It only lends its context and the place for the states,
        // while the code comes from the two stages that were compiled above.
        LinkRequest joined(setup.chip);
        TZC_HW_LINK_REQUEST stages = {&joined.context, {}};
        stages.stages[TZC_PEP_STAGE_VERTEX] = &first.sep;
        stages.stages[TZC_PEP_STAGE_FRAGMENT] = &last.sep;
        ASSERT_EQ(tzcProgramHwShaderStages(&stages, &joined.states, 0), ztSTATUS_OK) << flags;
        EXPECT_THAT(wordsOf(joined.states), ElementsAreArray(wordsOf(program.states))) << flags;
    }
}

// Puts them into one buffer, or each into its own.
void capture(NUR_Shader* shader, const std::vector<std::string>& outputs, bool apart = false) {
    // The list of captured outputs is made in the memory pool of the shader itself, so it lives
    // and ends with the shader. The names go in as symbol ids, in the order in which they are
    // given, and each has to exist. Since the checks here can return early, the function has to be
    // void, and it must be called before the shader is linked.
    NUR_TransformFeedbackInfo& feedback = shader->transformFeedback;
    feedback.bufferMode = apart;
    ASSERT_EQ(NUR_IdList_Init(&shader->pool.mm, 4, &feedback.varyings), TZC_OK);
    for (const std::string& name : outputs)
        ASSERT_EQ(NUR_IdList_Add(feedback.varyings, findSymbol(shader, name.c_str())->id), TZC_OK);
}

// As for transform feedback alone. The stage stores all its outputs, and each needs room.
TEST(Programs, AGeometryStageMayBeTheLast) {
    // The empty name stands for no feedback at all, and the other rounds capture one of the three
    // outputs. There is no fragment stage that could say which outputs are wanted, so none of them
    // may be dropped.
    for (const char* captured : {"", "a", "b", "gl_Position"}) {
        const ShaderPtr vertex = readShader(vertexText("vec4 out v;", "MUL v, place, 0.5", "ES32"));
        const ShaderPtr geometry = readShader(stageText(
            "ES32:geometry\ngeometry invocations 1 max_vertices 2 in 0 out 0",
            "vec4 in per_vertex v; vec4 out a; vec4 out b; vec4 out gl_Position; vec4 global t;",
            numbered(2,
                     "ATTR_LD t, v, 0, 0\nADD a, t, #.25\nADD b, t, #.5\n"
                     "ADD gl_Position, t, #.75\nEMIT0")));
        // The capture is set on the geometry stage, since that is the last one here. The test for
        // the first character leaves the shader untouched when no name is given.
        if (*captured) capture(geometry.get(), {captured});
        const std::vector<NUR_Shader*> stages = {vertex.get(), geometry.get()};
        EXPECT_EQ(linksRight(stages, {.chip = useChip("full"), .runs = 1}), "") << captured;
    }
}

TEST(Programs, FeedbackCapturesPartOfALocation) {
    // Beside all else that the chip has room for.
    constexpr uint32_t kCount = 14;
    // The 14 vectors begin at location 2 and end at 15. Together with the values in 0 and 1 they
    // fill 16 locations, so no spare slot is left to which a captured component could be moved.
    const std::string others = "vec4[" + std::to_string(kCount) + "] ";
    // The choices leave holes of different kinds: w alone starts at component 3, low and w leave
    // out component 2 between them, and lone comes from another location than low. In the last one
    // the position stands between two parts of the same location, and the order of the capture is
    // the reverse of the order in the register.
    const std::vector<std::string> captures[] = {
        {"w"}, {"lone", "low"}, {"low", "w"}, {"w", "gl_Position", "low"}};
    for (const std::vector<std::string>& captured : captures) {
        const std::string outputs =
            "vec2 out layout(location=0 component=0) low;"
            "float out layout(location=0 component=3) w;"
            "float out layout(location=1 component=1) lone; vec4 out gl_Position;" +
            others + "out layout(location=2) v;";
        // The code for all outputs is kept apart from the stage, since the geometry stage needs it
        // twice. It reads everything from t, so changing t is enough to make a different vertex.
        const std::string writes =
            "MOV low, t.yx\nMOV lone, t.z\nMOV w, t.w\nMOV gl_Position, t\n" +
            numbered(kCount, "MUL v[#], t, #.5");
        const std::string fragment = fragmentText(
            "vec2 in layout(location=0 component=0) low;"
            "float in layout(location=0 component=3) w;"
            "float in layout(location=1 component=1) lone; vec4 global t;" +
                others + "in layout(location=2) v;",
            "MOV t.xy, low\nMOV t.z, lone\nMOV t.w, w\n" + numbered(kCount, "ADD t, t, v[#]") +
                "MOV color, t");
        const std::string plain =
            vertexText("vec4 out layout(location=0) given;", "MOV given, place");
        // The stage has two ends. It returns early when t.x is not below zero, and otherwise it
        // changes low once more before it ends. What is captured has to be right at both of them,
        // so it is not enough to add the stores at the end of the text.
        const std::string vertex =
            stageText("VK:vertex", "vec4 in layout(location=0) place; vec4 global t;" + outputs,
                      "MOV t, place\n" + writes +
                          "JMPC.lt more, t.x, 0.0\nRET\nLABEL more:\nADD low, t.xy, 0.5");
        // The second vertex is computed from t + 1.0, so the two vertices differ in each value. A
        // capture that used one vertex for both would be noticed.
        const std::string geometry = stageText(
            "VK:geometry\ngeometry invocations 1 max_vertices 2 in 0 out 0",
            "vec4 in per_vertex layout(location=0) given; vec4 global t;" + outputs,
            "ATTR_LD t, given, 0, 0\n" + writes + "EMIT0\nADD t, t, 1.0\n" + writes + "EMIT0");
        for (const bool hasGeometry : {false, true}) {
            for (const uint32_t flags : {0u, uint32_t{TZC_COMPILE_SEPARATE_STAGES}}) {
                SCOPED_TRACE(captured[0] + (hasGeometry ? " of a geometry stage" : "") +
                             (flags ? ", apart" : ""));
                const ShaderPtr last = readShader(hasGeometry ? geometry : vertex);
                // The capture is set on the stage that comes last before the fragments, whichever
                // of the two that is. The shaders are read anew in each round, because the capture
                // is written into the shader.
                capture(last.get(), captured);
                const ShaderPtr first = readShader(plain), colors = readShader(fragment);
                std::vector<NUR_Shader*> stages = {last.get(), colors.get()};
                // The list begins with the last vertex or geometry stage and the fragments. When a
                // geometry stage takes part, the plain vertex stage has to go in front of it to
                // keep the stages in their order.
                if (hasGeometry) stages.insert(stages.begin(), first.get());
                const CompileSetup setup = {.chip = useChip("full"), .flags = flags};
                EXPECT_EQ(linksRight(stages, setup), "");
                // The fragments are the last entry, so taking it away leaves a program for
                // feedback alone. The same shaders are linked a second time, and the captured
                // values must not depend on whether somebody else reads them.
                stages.pop_back();
                EXPECT_EQ(linksRight(stages, setup), "") << "without a fragment stage";
            }
        }
    }
}

// Beside all else that the chip has room for.
TEST(Programs, FeedbackCapturesArraysThatShareLocations) {
    // Both arrays of vec2 lie in locations 0 to 2, one in the first two components and the other
    // in the last two. The 13 vectors follow from 3 to 15, so all 16 locations are full. Each
    // element that is captured is thus half of a register.
    const auto declare = [](const std::string& side) {
        return "vec2[3] " + side + " layout(location=0 component=0) low; vec2[3] " + side +
               " layout(location=0 component=2) high; vec4[13] " + side + " layout(location=3) v;";
    };
    // Two modes and two choices give four programs. In the second choice the halves are named in
    // reverse and have v between them, so the buffer has another order than the registers.
    for (const bool hasBuffersApart : {false, true}) {
        for (const std::vector<std::string>& captured :
             {std::vector<std::string>{"low", "high"}, {"high", "v", "low"}}) {
            const ShaderPtr vertex = readShader(
                vertexText(declare("out"),
                           numbered(3, "MUL low[#], place.xy, #.5\nADD high[#], place.zw, #.5") +
                               numbered(13, "MUL v[#], place, #.0")));
            // The fragments read every element of the three arrays, starting with v[12] and adding
            // the other twelve. Nothing can therefore be left out to make room for the feedback.
            const ShaderPtr fragment = readShader(fragmentText(
                declare("in") + "vec4 global t;",
                "MOV t, v[12]\n" + numbered(3, "ADD t.xy, t.xy, low[#]\nADD t.xy, t.yx, high[#]") +
                    numbered(12, "ADD t, t, v[#]") + "MOV color, t"));
            capture(vertex.get(), captured, hasBuffersApart);
            EXPECT_EQ(linksRight(std::vector{vertex.get(), fragment.get()},
                                 {.chip = useChip("full"), .flags = TZC_COMPILE_SEPARATE_STAGES}),
                      "");
        }
    }
}

TEST(Programs, FeedbackCapturesAnArrayOfOneThatNobodyReads) {
    // Three arrays of one element share location 0: a in component 0, b in 1 and c in 2 and 3. The
    // fragments declare only a and b. The link could drop c for that, but it is the one that is
    // captured and has to stay.
    const ShaderPtr vertex =
        readShader(vertexText("float[1] out layout(location=0 component=0) a;"
                              "float[1] out layout(location=0 component=1) b;"
                              "vec2[1] out layout(location=0 component=2) c;",
                              "MOV a[0], place.x\nMOV b[0], place.y\nMOV c[0], place.wz"));
    const ShaderPtr fragment =
        readShader(fragmentText("float[1] in layout(location=0 component=0) a;"
                                "float[1] in layout(location=0 component=1) b;",
                                "MOV color, a[0].xxxx\nADD color.y, color.y, b[0].x"));
    capture(vertex.get(), {"c"});
    EXPECT_EQ(linksRight(std::vector{vertex.get(), fragment.get()}, {.chip = useChip("full")}), "");
}

// What a vertex stage gives to a geometry stage never reaches the rasterizer.
TEST(Programs, FeedbackCapturesOnlyTheLastStage) {
    // Returns the state words of a program in which the vertex stage either captures its output or
    // does not. The geometry stage never captures anything. The words are copied, since the
    // program that owns them ends with the call.
    const auto statesWith = [](const char* captured) {
        const ShaderPtr vertex =
            readShader(vertexText("vec4 out layout(location=0) v;", "MUL v, place, 0.5"));
        const ShaderPtr geometry =
            readShader(stageText("VK:geometry\ngeometry invocations 1 max_vertices 1 in 0 out 0",
                                 "vec4 in per_vertex layout(location=0) v; vec4 out gl_Position;",
                                 "ATTR_LD gl_Position, v, 0, 0\nEMIT0"));
        if (captured) capture(vertex.get(), {captured});
        NUR_Shader* const stages[] = {vertex.get(), geometry.get()};
        const LinkedProgram program(stages, {.chip = useChip("full")});
        EXPECT_EQ(program.complaint + program.difference(), "");
        const std::span<const uint32_t> words = wordsOf(program.states);
        return std::vector(words.begin(), words.end());
    };
    // Equal states show that the capture of an inner stage has no effect at all. The null pointer
    // stands for the shader on which capture was never called.
    EXPECT_EQ(statesWith("v"), statesWith(nullptr));
}

TEST(Programs, FeedbackFillsFourBuffers) {
    // Four outputs have to work and five have to fail, both when each goes into its own buffer by
    // the mode and when the outputs themselves close the buffers. Each limit is thus tried from
    // both sides.
    for (const auto& [count, isApart] :
         {std::pair(4u, false), {5u, false}, {4u, true}, {5u, true}}) {
        std::string outputs, writes;
        std::vector<std::string> names;
        for (uint32_t i = 0; i < count; ++i) {
            names.push_back("v" + std::to_string(i));
            outputs += "vec4 out layout(location=" + std::to_string(i) + ") " + names[i] + ";";
            writes += "MUL " + names[i] + ", place, " + std::to_string(i) + ".5\n";
        }
        const ShaderPtr vertex = readShader(vertexText(outputs, writes));
        capture(vertex.get(), names, isApart);
        // In the mode with one buffer, each output gets the flag that closes the buffer behind it.
        // The next output then has to start another one, so four outputs need four buffers here
        // too. With buffers apart the mode does this already, and the flag is not set.
        for (const std::string& name : names)
            if (!isApart)
                findSymbol(vertex.get(), name.c_str())->flags2 |=
                    NUR_SYMFLAG2_CLOSES_FEEDBACK_BUFFER;
        NUR_Shader* const stages[] = {vertex.get()};
        const LinkedProgram program(stages, {.chip = useChip("full")});
        // The fifth output has no buffer left, and the link has to say so with its own status and
        // not with success. There is nothing to run in that case, so the round ends before the
        // comparison.
        EXPECT_EQ(program.status, count > 4 ? ztSTATUS_VERTEX_BUFFER_FULL : ztSTATUS_OK);
        if (count > 4) continue;
        EXPECT_EQ(program.difference(), "");
    }
}

// Four distances go into one register, of which feedback takes as many as were declared, also where
// the next stage reads more, fewer or none.
TEST(Programs, FeedbackCapturesDistancesAndStructures) {
    // The structure takes locations 0 to 3 and the vectors 4 to 13. The five and three distances
    // are eight and fill two registers of four. That makes 16 slots in all, so this number cannot
    // grow without leaving the distances no room.
    constexpr uint32_t count = 10;
    // The members of the structure are named by their registers: a is 0, the two elements of b are
    // 1 and 2, and c is 3. The shader is made by a function without arguments, since each round
    // needs a fresh one to set its capture on.
    const auto vertex = [] {
        return vertexText(
            "struct Data { vec2 a; float[2] b; vec4 c; } struct Data out layout(location=0) data;"
            "vec4[" +
                std::to_string(count) +
                "] out layout(location=4) v; float[5] out gl_ClipDistance;"
                "float[3] out gl_CullDistance;",
            "MOV vec2 data[0], place.yx\nMOV float data[1].x, 7.0\nMOV float data[2].x, place.x\n"
            "MOV vec4 data[3], place.wzyx\n" +
                numbered(count, "MUL v[#], place, #.0") +
                numbered(5, "ADD gl_ClipDistance[#], place.x, #.0") +
                numbered(3, "ADD gl_CullDistance[#], place.y, #.5"));
    };
    // The two texts are the lengths of the arrays that the fragments declare, and an empty one
    // means that the array is not declared or read at all. The code reads clip distance 1 and cull
    // distance 0, so a length that is given has to be at least 2 for the first and 1 for the
    // second.
    const auto fragment = [](const std::string& clips, const std::string& culls) {
        return fragmentText(
            "struct Data { vec2 a; float[2] b; vec4 c; }"
            "struct Data in layout(location=0) data; vec4[" +
                std::to_string(count) +
                "] in layout(location=4) "
                "v; vec4 global t; " +
                (clips.empty() ? "" : "float[" + clips + "] in gl_ClipDistance;") +
                (culls.empty() ? "" : "float[" + culls + "] in gl_CullDistance;"),
            "MOV t, vec4 data[3]\n" + numbered(count, "ADD t, t, v[#]") +
                (clips.empty() ? "" : "ADD t.xy, t.xy, gl_ClipDistance[1].xx\n") +
                (culls.empty() ? "" : "ADD t.zw, t.zw, gl_CullDistance[0].xx\n") + "MOV color, t");
    };
    const std::vector<std::string> captures[] = {{"gl_ClipDistance"},
                                                 {"gl_CullDistance", "gl_Position"},
                                                 {"gl_ClipDistance", "gl_CullDistance"},
                                                 {"data", "gl_ClipDistance"}};
    for (const std::vector<std::string>& captured : captures) {
        for (const uint32_t flags : {0u, uint32_t{TZC_COMPILE_SEPARATE_STAGES}}) {
            // The vertex stage always declares five and three. The fragments take exactly that,
            // none, fewer, or a mixture of more and fewer. Feedback must store the same in all
            // four, because it goes by the stage that writes.
            for (const std::string& colors :
                 {fragment("5", "3"), fragment("", ""), fragment("2", ""), fragment("7", "1")}) {
                for (const bool hasBuffersApart : {false, true}) {
                    const ShaderPtr first = readShader(vertex()), last = readShader(colors);
                    capture(first.get(), captured, hasBuffersApart);
                    EXPECT_EQ(linksRight(std::vector{first.get(), last.get()},
                                         {.chip = useChip("full"), .flags = flags}),
                              "")
                        << captured[0] << flags << hasBuffersApart << colors;
                }
            }
        }
    }
}

// Code names the members of a block by their registers, and those of the other stage may be longer.
TEST(Programs, WhatFollowsTheDistancesInABlockStaysThere) {
    // The count has to be the number of registers that the type takes, since the code below
    // computes the places of the later members from it. A plain float counts as one.
    const struct {
        std::string type;
        uint32_t count;
    } clips[] = {{"float", 1}, {"float[3]", 3}, {"float[5]", 5}};
    // Behind the distances follow two cull distances and the position. With n registers for the
    // first array, the second cull distance is at n + 1 and the position at n + 2. For three
    // distances these are 4 and 5.
    const auto block = [](const std::string& type) {
        return "struct Block { " + type +
               " gl_ClipDistance; float[2] gl_CullDistance; vec4 gl_Position; } struct Block ";
    };
    for (const auto& [written, writtenCount] : clips) {
        // The indices follow the length that this stage declares. Only the first and the last of
        // the distances in question are written, namely clip distance 0 and cull distance 1, and
        // then the position.
        const std::string vertex = stageText(
            "VK:vertex", "vec4 in layout(location=0) place;" + block(written) + "out gl_PerVertex;",
            "MOV float gl_PerVertex[0].x, place.x\nMOV float gl_PerVertex[" +
                std::to_string(writtenCount + 1) + "].x, place.y\nMOV vec4 gl_PerVertex[" +
                std::to_string(writtenCount + 2) + "], place.wzyx");
        // Each length of the writer meets each length of the reader, which gives nine pairs. In
        // six of them the lengths differ, and then the same member has another number in each of
        // the two stages.
        for (const auto& [read, readCount] : clips) {
            // The reader computes its indices from its own count. For a writer with one distance
            // and a reader with five, the position is written at 3 and read at 7, and the link has
            // to bring the two together.
            const std::string geometry =
                stageText("VK:geometry\ngeometry invocations 1 max_vertices 1 in 0 out 0",
                          block(read) + "in per_vertex gl_in; vec4 out gl_Position; vec4 global t;",
                          "ATTR_LD t, vec4 gl_in, 0, " + std::to_string(readCount + 2) +
                              "\nATTR_LD t.x, float gl_in, 0, " + std::to_string(readCount + 1) +
                              "\nATTR_LD t.y, float gl_in, 0, 0\nMOV gl_Position, t\nEMIT0");
            const std::string fragment =
                fragmentText(read + " in gl_ClipDistance; float[2] in gl_CullDistance;",
                             "MOV color, float gl_ClipDistance.xxxx\nADD color.y, color.y, "
                             "gl_CullDistance[1].x");
            for (const uint32_t flags : {0u, uint32_t{TZC_COMPILE_SEPARATE_STAGES}}) {
                const CompileSetup setup = {.chip = useChip("full"), .flags = flags};
                EXPECT_EQ(linksRight({vertex, geometry, fragmentText()}, setup), "")
                    << written << " " << read << flags;
                EXPECT_EQ(linksRight({vertex, fragment}, setup), "")
                    << written << " " << read << flags;
                // The shaders are read again for the third link, because capture changes the
                // vertex shader. The whole block is captured here under its own name, so the
                // members have to reach the buffer at the places that the writer has given them.
                const ShaderPtr first = readShader(vertex), last = readShader(fragment);
                capture(first.get(), {"gl_PerVertex"}, false);
                EXPECT_EQ(linksRight(std::vector{first.get(), last.get()}, setup), "")
                    << "captured " << written << " " << read << flags;
            }
        }
    }
}

// A front end may declare the block as it stands in the source.
TEST(Programs, TheBlockOfAVertexActsAsItsMembersDo) {
    const std::string outputs =
        "vec4 out gl_Position; float[3] out mp gl_ClipDistance; float[2] out mp gl_CullDistance;";
    const std::string inputs =
        "vec4 in per_vertex \"gl_in.gl_Position\"; float[3] in mp per_vertex "
        "\"gl_in.gl_ClipDistance\"; float[2] in mp per_vertex "
        "\"gl_in.gl_CullDistance\";";
    // The table rewrites names of single built-ins as places in the block. The position is 0, the
    // clip distances are 1 to 3 and the cull distances 4 and 5, so clip distance 1 becomes 2 and
    // cull distance 1 becomes 5. The declarations of the outputs have to come last, since their
    // replacement contains "vec4 gl_Position", which the third entry would otherwise change.
    const std::pair<std::string, const char*> spellings[] = {
        {"\"gl_in.gl_ClipDistance\", 1, 1", "gl_in, 1, 2"},
        {"\"gl_in.gl_CullDistance\", 2, 0", "gl_in, 2, 4"},
        {"vec4 gl_Position", "vec4 gl_PerVertex[0]"},
        {"float gl_ClipDistance[1]", "float gl_PerVertex[2]"},
        {"float gl_ClipDistance[2]", "float gl_PerVertex[3]"},
        {"float gl_CullDistance[1]", "float gl_PerVertex[5]"},
        {inputs, "struct PerVertex in per_vertex gl_in;"},
        {outputs,
         "struct PerVertex { vec4 gl_Position; float[3] mp gl_ClipDistance; float[2] mp "
         "gl_CullDistance; } struct PerVertex out gl_PerVertex;"},
    };
    const auto withBlocks = [&](std::string text, const std::string& name) {
        // The search goes on from the same place after each replacement. This ends because no
        // replacement contains the text that it stands for, and a new entry has to keep to that.
        for (const auto& [member, ofBlock] : spellings) {
            for (size_t at = 0; (at = text.find(member, at)) != text.npos;)
                text.replace(at, member.size(), ofBlock);
        }
        // Here the position moves on by the length of the new name. One of the names is "gl_in"
        // itself, and without that step it would be found again at the same place for ever. The 5
        // is the length of the old name.
        for (size_t at = 0; (at = text.find("gl_in", at)) != text.npos; at += name.size())
            text.replace(at, 5, name);
        return text;
    };
    // Only the elements 1 and 2 of the clip distances and 1 of the cull distances are written. The
    // elements before them stay without a value, so each write needs a place that is not at the
    // start of its array.
    const auto write = [](const std::string& value) {
        return "MOV vec4 gl_Position, " + value + "\nMOV float gl_ClipDistance[1].x, " + value +
               ".x\nMOV float gl_ClipDistance[2].x, " + value +
               ".y\nMOV float gl_CullDistance[1].x, " + value + ".z\n";
    };
    // With one varying there is room in plenty. With 14, the five distances and their two
    // registers bring the number of slots to 16, so the block may not take more room than its
    // members do.
    for (const uint32_t count : {1u, 14u}) {
        const std::string varyings = "vec4[" + std::to_string(count) + "] ";
        const std::string passed = varyings + "out layout(location=0) v;" + outputs;
        const std::string vertex =
            stageText("VK:vertex", "vec4 in layout(location=0) place;" + passed,
                      write("place") + numbered(count, "MUL v[#], place, #.5"));
        // This stage takes three vertices and reads from number 1 and number 2, each time another
        // array. The index of the vertex and that of the member are thus both tried with values
        // other than zero.
        const std::string geometry =
            stageText("VK:geometry\ngeometry invocations 1 max_vertices 1 in 3 out 0",
                      "vec4 global t;" + passed + inputs,
                      "MOV t, 2.0\nATTR_LD t.x, float \"gl_in.gl_ClipDistance\", 1, 1\n"
                      "ATTR_LD t.y, float \"gl_in.gl_CullDistance\", 2, 0\n" +
                          write("t") + numbered(count, "MUL v[#], t, #.5") + "EMIT0");
        const std::string fragment =
            fragmentText("float[3] in gl_ClipDistance; float[2] in gl_CullDistance;" + varyings +
                             "in layout(location=0) v; vec4 global t;",
                         "MOV t, gl_ClipDistance[2].xxxx\nADD t.y, t.y, gl_CullDistance[1].x\n" +
                             numbered(count, "ADD t, t, v[#]") + "MOV color, t");
        for (const std::vector<std::string>& texts :
             {std::vector{vertex, fragment}, {vertex, geometry, fragment}}) {
            for (const uint32_t flags : {0u, uint32_t{TZC_COMPILE_SEPARATE_STAGES}}) {
                std::string listing;
                // A source may give the block of the vertices that it reads any name.
                for (const std::string name : {"", "gl_in", "corners"}) {
                    std::vector<ShaderPtr> shaders;
                    std::vector<NUR_Shader*> stages;
                    for (const std::string& text : texts) {
                        shaders.push_back(readShader(name.empty() ? text : withBlocks(text, name)));
                        // The list of stages holds plain pointers to the shaders. They stay valid
                        // while the vector of owners grows, because growing moves only the owning
                        // pointers and not the shaders.
                        stages.push_back(shaders.back().get());
                    }
                    const LinkedProgram program(stages, {.chip = useChip("full"), .flags = flags});
                    ASSERT_EQ(program.complaint, "") << stages.size() << flags << name;
                    EXPECT_EQ(program.difference(), "") << stages.size() << flags << name;
                    // In the first round the listing is stored and then compared with itself. In
                    // the later ones the comparison has something to say: neither the block nor
                    // its name may change a single instruction.
                    if (name.empty()) listing = program.listing();
                    EXPECT_EQ(program.listing(), listing) << name;
                }
            }
        }
    }
}

// As symbols of their own kind, or as structures.
TEST(Programs, BlocksOfInputsAndOutputsAreLinkedAsStructuresAre) {
    const std::string types =
        "struct Data { vec4 a; vec2[2] b; float c; }"
        "struct PerVertex { vec4 gl_Position; float gl_PointSize; float[3] gl_ClipDistance; }";
    // The indices are registers within the structures. In the one for the built-ins the position
    // is 0, the point size 1 and the distances 2 to 4, so 3 and 4 are distances 1 and 2. In the
    // other one a is 0, the array b is 1 and 2, and c is 3.
    const std::string vertexCode =
        "MOV vec4 gl_PerVertex[0], place\nMOV float gl_PerVertex[1], 2.0\n"
        "MOV float gl_PerVertex[3], place.x\nMOV float gl_PerVertex[4], place.y\n"
        "MOV vec4 Block[0], place.wzyx\nMOV vec2 Block[1], place.xy\nMOV vec2 Block[2], "
        "place.yz\nMOV float Block[3], place.z";
    const std::string fragmentCode =
        "MAD color, vec4 Block[0], 0.5, vec2 Block[2].xyxy\nADD color.x, color.x, float Block[3]\n"
        "ADD color.y, color.y, gl_ClipDistance[1]";
    // Builds the same program in two ways and returns the code of both stages. Either the
    // structures are declared as an output and an input directly, or they are declared as globals
    // x and y and turned into blocks afterwards.
    const auto linked = [&](bool hasBlocks, uint32_t flags) {
        const std::string out = hasBlocks ? " global x;" : " out layout(location=0) Block;";
        const std::string in = hasBlocks ? " global x;" : " in layout(location=0) Block;";
        const std::string builtin = hasBlocks ? " global y;" : " out gl_PerVertex;";
        // When blocks are used, the code has to name the variables that were declared in their
        // stead. Neither of the two patterns occurs in the other, so the order of the replacements
        // does not matter.
        const auto named = [&](const std::string& code) {
            return hasBlocks
                       ? std::regex_replace(std::regex_replace(code, std::regex("Block"), "x"),
                                            std::regex("gl_PerVertex"), "y")
                       : code;
        };
        const ShaderPtr first =
            readShader(stageText("VK:vertex",
                                 types + "vec4 in layout(location=0) place;struct Data" + out +
                                     "struct PerVertex" + builtin,
                                 named(vertexCode)));
        const ShaderPtr last = readShader(fragmentText(
            types + "float[3] in gl_ClipDistance;struct Data" + in, named(fragmentCode)));
        if (hasBlocks) {
            // The blocks are made on the shaders that have been read, before they are linked. The
            // fragments get only one, since they read the distances as a variable of their own in
            // both ways.
            makeIoBlock(first.get(), "x", "Block", NUR_STORAGE_OUT);
            makeIoBlock(first.get(), "y", "gl_PerVertex", NUR_STORAGE_OUT);
            makeIoBlock(last.get(), "x", "Block", NUR_STORAGE_IN);
        }
        NUR_Shader* const stages[] = {first.get(), last.get()};
        const LinkedProgram program(stages, {.chip = useChip("full"), .flags = flags});
        EXPECT_EQ(program.complaint, "");
        std::string code;
        for (const uint32_t stage : {TZC_PEP_STAGE_VERTEX, TZC_PEP_STAGE_FRAGMENT}) {
            code += disassemble(program.pep.stages[stage], useChip("full").caps);
        }
        return code;
    };
    for (const uint32_t flags : {0u, uint32_t{TZC_COMPILE_SEPARATE_STAGES}})
        EXPECT_EQ(linked(true, flags), linked(false, flags)) << flags;
}

// The chip puts the depths of the samples behind the registers that the hints count.
TEST(Programs, SampleDepthsLieBehindTheLeastNumberOfRegisters) {
    constexpr uint32_t kAlways = 3;
    const OptionWord given(ztOPTION_DUAL16_GIVEN, 1), mode(ztOPTION_DUAL16_MODE, kAlways);
    for (const bool isDual : {false, true}) {
        // The same shader is compiled with the dual mode available and without it, since a
        // register counts differently in that mode. All its variables are highp, and the option
        // words above ask for the mode in spite of that.
        LinkRequest request(chipWith({{TZC_HW_DUAL16, isDual}}, "full"),
                            {vertexText("", "", "ES32"),
                             stageText("ES32:fragment",
                                       "float out hp gl_FragDepth;"
                                       "vec4 inout hp #Subsample_Depth;",
                                       "MOV gl_FragDepth, 0.5\n"
                                       "MOV #Subsample_Depth, vec4(0.5, 0.5, 0.5, 0.5)")});
        ASSERT_EQ(request.link(), ztSTATUS_OK);
        EXPECT_EQ(request.states.hints.dual16Hint, isDual);
        const TZC_IO_MAPPING_TABLE& outputs =
            request.pep.stages[TZC_PEP_STAGE_FRAGMENT].outputMapping.perVertex;
        const uint32_t index = outputs.usageMappings[TZC_IO_USAGE_SAMPLEDEPTH].mainIoIndex;
        // The index is checked before it is used, since an output without a place could have any
        // number there. The assertion ends the test, so the access in the next check is never out
        // of range.
        ASSERT_LT(index, outputs.countOfIoRegMapping);
        // Registers are numbered from 0, so the count of the hints is also the number of the first
        // one behind them. The depths have to be exactly there: a larger count would leave a gap,
        // and a smaller one would let them overlap.
        EXPECT_EQ(outputs.ioRegMappings[index].ioChannelMapping[0].hwRegNo,
                  request.states.hints.psTempCount);
    }
}

// The states have six bits for the register of a colour, and the chip has more registers.
TEST(Programs, ColoursStayWithinReachOfTheStates) {
    // The array has 70 elements that are chosen by an index, so it needs 70 registers in one
    // piece. Six bits reach only from 0 to 63. The colours therefore have to be kept in low
    // registers although the array alone is larger than that range.
    std::string code;
    for (int i = 0; i < 70; ++i)
        code += "ADD many[" + std::to_string(i) + "], v, " + std::to_string(i) + ".0\n";
    // More of them than there are registers below the array.
    code += "AND_BITWISE i, n, 63\nMOV color, many[i.x]";
    for (const char* element : {"0", "1", "2"})
        code += std::string("\nADD i, i, 2\nMOV others[") + element + "], many[i.x]";
    const std::string vertex =
        vertexText("vec4 out layout(location=0) v; int out layout(location=1) flat n;",
                   "MOV v, place\nMOV n, 17");
    const std::string fragment = fragmentText(
        "vec4 in layout(location=0) v; int in layout(location=1) flat n; int global i;"
        "vec4[70] global many; vec4[3] out layout(location=1) others;",
        code);
    for (const char* options : {"", "-RA:regs:76"})
        EXPECT_EQ(linksRight({vertex, fragment}, {.chip = useChip("full"), .options = options}),
                  "");
}

TEST(Programs, LibrariesAreLinkedWhateverLevelsTheyName) {
    // Each number is the level at which the library is linked into its stage. The pairs have equal
    // levels as well as different ones, and in different ones either stage may come first, so the
    // two cannot count on being at the same point.
    for (const auto& [vertexLevel, fragmentLevel] :
         {std::pair{1u, 1u}, {2, 2}, {3, 3}, {5, 5}, {8, 8}, {2, 4}, {4, 1}, {6, 2}}) {
        // The library has one function for each stage. @twice is called by name from the vertex
        // code, while @layers is called by nobody: it is attached to the colour of the fragments
        // and makes two outputs of one.
        const ShaderPtr library = readShader(R"(VK:library
            function @twice(void)(vec4 inparm x, vec4 outparm y) {
                ADD y, x, x
                RET
            }
            function @layers(void)(vec4 inparm color, vec4 outparm low, vec4 outparm high) {
                ADD low, color, color.zwxy
                MUL high, color.yxzw, 3.0
                RET
            })");
        const TZC_LIB_LINK_POINT layers = {TZC_LIB_LINK_LAYERS, 0, "layers", {.layers = {0, 2}}};
        // Both entries use the same library, and the mask at the end of each says for which stage
        // it is. The one for the vertices resolves calls, and the one for the fragments carries
        // the layers. Both keep plain pointers, so the library and the table have to stay alive
        // until the link is done.
        TZC_PROGRAM_LIB_LINK_ENTRY entries[] = {
            {{vertexLevel, library.get(), nullptr, 0, nullptr, 1, {TZC_LIB_LINK_INTRINSICS}},
             1 << TZC_PEP_STAGE_VERTEX},
            {{fragmentLevel, library.get(), nullptr, 0, nullptr, 1, layers},
             1 << TZC_PEP_STAGE_FRAGMENT}};
        TZC_PROGRAM_LIB_LINK_TABLE table = {std::size(entries), entries};
        LinkRequest request(
            useChip("full"),
            {vertexText("vec4 out layout(location=0) v;", "EXTCALL v, twice, [place]"),
             fragmentText("vec4 in layout(location=0) v;", "MOV color, v")});
        request.chip.privateData = nullptr;
        request.param.libraryLinks = &table;
        EXPECT_EQ(request.link(), ztSTATUS_OK) << vertexLevel << " " << fragmentLevel;
        // The fragment shader writes a single colour, so the second output can only come from the
        // function in the library. A count of 1 would mean that the layers were never linked,
        // although the link itself had succeeded.
        EXPECT_EQ(request.pep.countOfFragOutputs, 2u) << vertexLevel << " " << fragmentLevel;
    }
}

TEST(Programs, VideoMemoryCanMove) {
    const std::vector<std::string> texts = crowdedPair();
    // The option leaves the program few registers, so that both stages have to spill. Only then
    // are there spill buffers beside the buffers with the code, and both kinds can be moved.
    LinkedProgram program({texts[0], texts[1]},
                          {.chip = useChip("full"), .options = kFewRegisters, .runs = 1});
    ASSERT_EQ(program.complaint, "");
    // Moves a buffer by changing its address and then writes the new address wherever the states
    // hold the old one. There are two such places for each patch, in the full buffer and in the
    // delta, and both are found through the offsets that the link has recorded. If one were left
    // out, the program would still use the old place.
    const auto move = [&states = program.states](void* node, uint32_t patch) {
        ASSERT_NE(node, nullptr) << patch;
        const uint32_t address = static_cast<HepVideoMemory*>(node)->gpuAddress += 0x4000000;
        states.stateBuffer[states.patchOffsets.stateBufferOffsets[patch]] = address;
        states.stateDelta[states.patchOffsets.stateDeltaOffsets[patch]] = address;
    };
    // Each of the two stages has its own instruction buffer and its own spill buffer. The number
    // of the slot is added to the first patch of each kind, so the patches have to follow the
    // order of the slots.
    for (const uint32_t slot : {ztHINTS_MEMORY_VERTEX, ztHINTS_MEMORY_FRAGMENT}) {
        move(program.states.hints.instMemNode[slot], TZC_HW_PATCH_INSTRUCTIONS + slot);
        move(program.states.hints.tempSpillNode[slot], TZC_HW_PATCH_TEMP_SPILL + slot);
    }
    // This shows that the vertex and the fragment stage really have spilled, and no other one.
    // Without it the test could pass on a program in which half of the patches had no use.
    EXPECT_THAT(program.states.hints.gprSpilledStages, ElementsAre(1, 0, 0, 0, 1, 0, 0));
    // The program runs only now, from the new addresses. It has to give the same picture as before
    // any of the buffers moved.
    EXPECT_EQ(program.difference(), "");
}

// Each vertex has the matrix, and an array of them.
TEST(Programs, AGeometryStageReadsWholeMatrices) {
    // The mat3 takes locations 0 to 2 and the two mat2 take 3 to 6. The columns are written one at
    // a time by their registers, so n[2] and n[3] are the columns of the second small matrix. Each
    // column has another choice of channels, and a wrong one would change the products below.
    const std::string vertex = vertexText(
        "mat3 out layout(location=0) m; mat2[2] out layout(location=3) n;",
        "MOV vec3 m[0], place.xyz\nMOV vec3 m[1], place.yzw\nMUL vec3 m[2], place.xyz, 3.0\n"
        "MOV vec2 n[0], place.xy\nMOV vec2 n[1], place.zw\nMOV vec2 n[2], place.yx\n"
        "MOV vec2 n[3], place.wz");
    // The first load takes the whole mat3 of vertex 2. The second one takes a mat2 of vertex 1
    // from register 2 on, which is the second matrix of the array. Each load thus fills several
    // registers at once, and they have to come from one vertex and from locations that follow each
    // other.
    const std::string geometry = stageText(
        "VK:geometry\ngeometry invocations 1 max_vertices 1 in 3 out 0",
        "mat3 in per_vertex layout(location=0) m; mat2[2] in per_vertex layout(location=3) n;"
        "vec4 in per_vertex \"gl_in.gl_Position\"; vec4 out gl_Position;"
        "vec3 out layout(location=0) w; vec2 out layout(location=1) z;"
        "vec4 global t; mat3 global k; mat2 global j;",
        "ATTR_LD k, m, 2, 0\nMUL w, k, vec3(1.0, 2.0, 0.5)\n"
        "ATTR_LD j, mat2 n, 1, 2\nMUL z, j, vec2(0.5, 3.0)\n"
        "ATTR_LD t, \"gl_in.gl_Position\", 0, 0\nMOV gl_Position, t\nEMIT0");
    // The two products are added in x and y, while z and w show the large matrix alone. An error
    // in the small one can thus be told from an error in the other by the channels that differ.
    const std::string fragment =
        fragmentText("vec3 in layout(location=0) w; vec2 in layout(location=1) z;",
                     "MOV color, w.xyzz\nADD color.xy, color.xy, z");
    EXPECT_EQ(linksRight({vertex, geometry, fragment}, {.chip = useChip("full")}), "");
}

TEST(Programs, ALayerReachesItsTargetThroughFragmentsThatDoNotReadIt) {
    const std::string vertex = vertexText("int out flat gl_Layer; vec2 out layout(location=1) a;",
                                          "MOV a, place.zx\nMOV gl_Layer, 3");
    // The layer is either unknown to the fragments or declared without being read. In both cases
    // its value 3 has to be passed on for the choice of the target, although no code of the
    // fragment stage asks for it.
    for (const char* declared : {"", "int in flat gl_Layer;"}) {
        const std::string fragment = fragmentText(
            std::string(declared) + "vec2 in layout(location=1) a;", "MOV color, a.xyxy");
        for (const char* chip : {"full", "reference"})
            EXPECT_EQ(linksRight({vertex, fragment}, {.chip = useChip(chip)}), "") << declared;
    }
}

}  // namespace
