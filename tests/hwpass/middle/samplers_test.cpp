/*
 * Checks the passes that rewrite reads and queries of samplers and images. Texel offsets are
 * folded into coordinates, virtual instructions become plain operands or reads of added uniforms,
 * and images are joined with samplers or handed to library functions. Some tests compare what a
 * shader computes, others look at its symbols, its instructions or its text. Where a query reads
 * an added uniform, the pass runs first and the evaluation then supplies values under that
 * uniform's name.
 */
#include <gmock/gmock.h>

#include "bed/nur/behaviour.h"
#include "bed/nur/passes.h"
#include "bed/nur/text/shader_text.h"
#include "bed/program/stage.h"
#include "hwpass/passes.h"
#include "nur/code/questions.h"
#include "nur/views.h"
#include "tzc/image.h"

using namespace tzc;
using testing::ContainsRegex;
using testing::HasSubstr;
using testing::Not;

namespace {

// The head comes first, so it can choose the stage and add declarations. The code lands inside
// main, and a RET and a closing brace follow it. Code may therefore end main itself and open
// another function, which then gets that RET and brace.
ShaderPtr withCode(const std::string& code, const std::string& head = "VK:fragment\nlevel 4") {
    return readShader(head + R"(
        vec4 in layout(location=0) a;
        vec4 in layout(location=1) b;
        vec4 out layout(location=0) result;
        ivec4 out layout(location=1) size;
        sampler2D uniform layout(set=0 binding=0) one;
        sampler2D[4] uniform layout(set=0 binding=1) many;
        sampler_2d_shadow uniform layout(set=0 binding=2) shadow;
        sampler_2d_array uniform layout(set=0 binding=3) layers;
        sampler_2d_rect uniform layout(set=0 binding=4) rect;
        function @main(void)() {
        )" + code + "\nRET\n}");
}

// The code afterwards.
std::string expectSameAfter(const Pass& pass, const ShaderPtr& shader) {
    // The pass runs inside the callback, since the behaviour from before it is needed for
    // comparison. The dump is taken afterwards and shows the changed shader.
    EXPECT_EQ(
        keepsBehaviour(shader.get(), [&] { EXPECT_EQ(Compiler(shader.get()).run(pass), ""); }), "");
    return dumpShader(shader.get());
}

// An offset counts texels, so the shift of a normalized coordinate depends on the size of the
// level that is read, whether that comes from lod, bias or derivatives. With projection it must
// act after the division: added before a division by 4.0, one texel would become a quarter.
TEST(TexelOffsets, MoveTheCoordinateByTexelsOfTheLevelThatIsRead) {
    for (const char* stage : {"VK:fragment\nlevel 3", "VK:vertex\nlevel 3"}) {
        // A read without a modifier ends in a comma, so that the offset can be appended to both
        // forms.
        for (const std::string read :
             {"TEXLD result, one, a.wz,", "TEXLD result, sampler2D many[2], a.xy, [lod, 2.7]",
              "TEXLD result, one, a.xy, [lod, b.y]", "TEXLD result, one, a.xy, [bias, b.y]",
              "TEXLD result, layers, a.xyw,", "TEXLDPCF result.x, shadow, a.xyz,",
              "TEXLD result, rect, a.xy,", "TEXLDPROJ result, one, vec3(0.5, 1.0, 4.0),",
              "TEXLDPROJ result, one, vec4(0.5, 1.0, 9.0, 4.0).yxzw,",
              "TEXLDPCFPROJ result.x, shadow, vec4(0.5, 1.0, 0.8, 2.0),",
              "TEXLDPCFPROJ result.x, shadow, vec4(0.5, 1.0, 2.0, 2.0), [gather_refZ, 0.2]",
              "TEXLD result, one, a.xy, [dpdx, vec2(0.25, 0.1)] [dpdy, vec2(0.1, 0.05)]",
              "TEXLD result, one, a.xy, [gather_comp, 1]",
              "TEXLD_U result, one, ivec2(3, 4), [lod, 1]"}) {
            SCOPED_TRACE(read);
            // The two offsets differ in sign and size, so exchanged axes would change the result.
            const ShaderPtr shader = withCode(read + " [offset, ivec2(-1, 2)]", stage);
            EXPECT_THAT(expectSameAfter(TZC_PASS(TZC_TEXLODEXPAND), shader),
                        Not(HasSubstr("offset,")));
        }
    }
    for (const std::string read :
         {"TEXLD result, line, a.x,", "TEXLD result, line, a.x, [dpdx, 0.25] [dpdy, 0.1]",
          "TEXLDPROJ result, line, vec2(0.5, 4.0),"}) {
        const ShaderPtr shader =
            withCode(read + " [offset, -1]",
                     "VK:fragment\nlevel 3\nsampler1D uniform layout(set=0 binding=5) line;");
        EXPECT_THAT(expectSameAfter(TZC_PASS(TZC_TEXLODEXPAND), shader), Not(HasSubstr("offset,")))
            << read;
    }
    // An offset of zero needs no size and no sum, so the read must still be the first instruction.
    const ShaderPtr shader = withCode("TEXLD result, one, a.xy, [offset, ivec2(0, 0)]");
    expectSameAfter(TZC_PASS(TZC_TEXLODEXPAND), shader);
    EXPECT_EQ(firstInst(shader->mainFunction)->opcode, NUR_OP_TEXLD);
}

TEST(Gather, TakesTheChannelFromAnyConstant) {
    // The three spellings all mean channel 2: as a number, as the z of ivec3(3, 1, 2), and as the
    // initial value of a uniform.
    for (const char* channel : {"2", "ivec3(3, 1, 2).zzzz", "wanted"}) {
        const ShaderPtr shader =
            withCode(std::string("TEXLD result, one, a.xy, [gather_comp, ") + channel + "]",
                     "VK:fragment\nint uniform wanted = int(2);");
        for (const char* chip : {"full", "full-4-71"})
            EXPECT_EQ(compilesRight(shader.get(), {.chip = useChip(chip)}), "") << channel << chip;
    }
}

TEST(Gather, ComparesWithTheLastOfTheCoordinateOrAValueApart) {
    // Without gather_refZ the reference is the last component: z for the 2D sampler, w for the 2D
    // array, whose z is the layer, and for the cube, whose direction takes xyz. A cube array uses
    // all four for direction and layer, so its reference has to come apart.
    const struct {
        const char* sampler;
        const char* read;
    } cases[] = {
        {"sampler_2d_shadow", "a.xyz, [gather_comp, 0]"},
        {"sampler_2d_shadow", "a.xyz, [gather_comp, 0] [offset, ivec2(1, -1)]"},
        {"sampler_2d_shadow", "a.xy, [gather_comp, 0] [gather_refZ, b.x]"},
        {"sampler_2d_array_shadow", "a, [gather_comp, 0]"},
        {"sampler_2d_array_shadow", "a.xyz, [gather_comp, 0] [gather_refZ, b.x]"},
        {"sampler_cube_shadow", "a, [gather_comp, 0]"},
        {"sampler_cube_shadow", "a.xyz, [gather_comp, 0] [gather_refZ, b.x]"},
        {"sampler_cube_array_shadow", "a, [gather_comp, 0] [gather_refZ, b.x]"},
    };
    for (const auto& [sampler, read] : cases) {
        for (const char* chip : {"full", "full-4-71"}) {
            SCOPED_TRACE(std::string(sampler) + ' ' + read + ' ' + chip);
            const ShaderPtr shader = withCode(
                std::string("TEXLDPCF result, depth, ") + read,
                "VK:fragment\n" + std::string(sampler) + " uniform layout(set=0 binding=5) depth;");
            EXPECT_EQ(compilesRight(shader.get(), {.chip = useChip(chip)}), "");
        }
    }
}

// The sampler `one` passes through a second register, temp(12).y, before it is used. The pass must
// follow that copy back to the GET_SAMPLER_IDX and put the uniform itself into the read.
TEST(VirtualInsts, SamplersThatWerePassedAreNamedAgain) {
    const ShaderPtr shader = withCode(R"(
        GET_SAMPLER_IDX uint temp(10), one, 0u
        GET_SAMPLER_IDX uint temp(11), many, 2u
        MOV uint temp(12).y, uint temp(10)
        TEXLD vec4 temp(13), sampler2D temp(12).y, a.xy
        TEXLD vec4 temp(14), sampler2D temp(11).x, a.xy
        SUB result, vec4 temp(13), vec4 temp(14))");
    ASSERT_EQ(Compiler(shader.get()).run(TZC_PASS(TZC_VINSTCONV)), "");
    // From the RET at the end, one step back is the SUB and two steps the second read. The first
    // read stands directly before it.
    const NUR_Inst* second = lastInst(shader->mainFunction)->prev->prev;
    EXPECT_EQ(second->prev->src[0]->symbol, findSymbol(shader.get(), "one"));
    EXPECT_EQ(second->src[0]->symbol, findSymbol(shader.get(), "many"));
    EXPECT_EQ(second->src[0]->index, 2);
}

// The sampler is taken at index 1, and the index becomes 2 before the read. Putting the register
// back into the read as it stands would give many[2]. The second change hides the increment in a
// called function.
TEST(VirtualInsts, APassedSamplerKeepsItsElementWhenTheIndexChanges) {
    const std::string increment = "ADD uint temp(10), uint temp(10), 1u";
    for (const char* head : {"VK:fragment\nlevel 4", "VK:fragment\nlevel 6"}) {
        for (const std::string& change : {increment, std::string("CALL @next")}) {
            const ShaderPtr shader = withCode(
                "MOV uint temp(10), 1u\nGET_SAMPLER_IDX uint temp(11), many, uint temp(10)\n" +
                    change +
                    "\nTEXLD result, sampler2D temp(11).x, a.xy\nRET\n}\nfunction @next(void)() "
                    "{\n" +
                    increment,
                head);
            ASSERT_EQ(Compiler(shader.get()).run(TZC_PASS(TZC_VINSTCONV)), "");
            // The expected result comes from a shader that names many[1] outright, so the test
            // does not fix how the index is kept.
            const ShaderPtr direct = withCode("TEXLD result, sampler2D many[1], a.xy", head);
            EXPECT_EQ(difference(evaluate(direct.get()), evaluate(shader.get())), "")
                << head << change;
        }
    }
}

TEST(VirtualInsts, QueriesReadTheUniformOfTheirElement) {
    // These values make the different forms of index below all come to 2: temp(10) directly,
    // temp(12) by negating -2, and table[i.x] through i.x = 1.
    const std::string index =
        "MOV uint temp(10), 2u\nMOV int temp(12), -2\nMOV i, 1\nMOV table[0], 3u\nMOV table[1], "
        "2u\n";
    for (const std::string level : {"4", "6"}) {
        const std::string head =
            "VK:fragment\nlevel " + level + "\nuint[2] global table; int global i;";
        for (const char* code :
             {"GET_SAMPLER_LBS size, many, 2u", "GET_SAMPLER_LBS size, sampler2D many[2], 0u",
              "GET_SAMPLER_LBS size, many, uint temp(10)", "GET_SAMPLER_LBS size, many, table[1]",
              "GET_SAMPLER_LBS size, many, int temp(12).neg",
              "GET_SAMPLER_LBS size, many, table[i.x]",
              "LDARR sampler2D temp(11), many, uint temp(10)\n GET_SAMPLER_LBS size, sampler2D "
              "temp(11).x, 0u",
              "GET_SAMPLER_IDX uint temp(11), many, 2u\n GET_SAMPLER_LBS size, uint temp(11), "
              "0u"}) {
            SCOPED_TRACE(code);
            const ShaderPtr shader = withCode(index + code, head);
            ASSERT_EQ(Compiler(shader.get()).run(TZC_PASS(TZC_VINSTCONV)), "");
            EXPECT_THAT(dumpShader(shader.get()), Not(HasSubstr("GET_SAMPLER_LBS")));
            // One row for each of the four samplers. Only the third holds 64 by 32, and the others
            // would give a height of 0, 1 or 3, so a wrong element shows.
            const EvalResult ran = evaluate(
                shader.get(), {.values = {{"many$LevelBaseSize",
                                           {0, 0, 0, 0, 1, 1, 1, 1, 64, 32, 1, 0, 3, 3, 3, 3}}}});
            ASSERT_EQ(ran.error, "");
            EXPECT_EQ(ran.outputs.at("size")[1].bits, 32u);
        }
    }
}

TEST(VirtualInsts, EachTextureOfAnArrayOfArraysHasItsSize) {
    // Index 3 counts through both dimensions, 1 * 2 + 1, and must reach the last of four rows.
    const ShaderPtr shader = withCode("GET_SAMPLER_LBS size, nested, 3u",
                                      "VK:fragment\nlevel 4\nsampler2D[2][2] uniform nested;");
    ASSERT_EQ(Compiler(shader.get()).run(TZC_PASS(TZC_VINSTCONV)), "");
    const EvalResult ran = evaluate(
        shader.get(),
        {.values = {{"nested$LevelBaseSize", {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 64, 32, 1, 0}}}});
    ASSERT_EQ(ran.error, "");
    EXPECT_EQ(ran.outputs.at("size")[1].bits, 32u);
}

// The driver knows one set of sizes for each binding.
TEST(VirtualInsts, ImagesShareTheirSizesOnlyAtOneBinding) {
    // The query is about `right` each time. With the same set and binding its sizes lie in the
    // uniform named after `left`, which is declared first. An equal binding in another set is not
    // enough.
    for (const auto& [left, right, asked] :
         {std::tuple{"", "", "right"},
          {"layout(set=0 binding=7) ", "layout(set=0 binding=7) ", "left"},
          {"layout(set=0 binding=7) ", "layout(set=1 binding=7) ", "right"}}) {
        const ShaderPtr shader = withCode("GET_SAMPLER_LBS size, right, 0u",
                                          std::string("VK:fragment\nlevel 4\nimage_2d uniform ") +
                                              left + "left;\nimage_2d uniform " + right + "right;");
        ASSERT_EQ(Compiler(shader.get()).run(TZC_PASS(TZC_VINSTCONV)), "");
        const EvalResult ran = evaluate(
            shader.get(), {.values = {{asked + std::string("$LevelBaseSize"), {64, 32, 1, 0}}}});
        ASSERT_EQ(ran.error, "");
        EXPECT_EQ(ran.outputs.at("size")[1].bits, 32u) << asked;
    }
}

TEST(VirtualInsts, FloatAndIntegerQueriesShareOneUniform) {
    // size is an ivec4 and result a vec4. One uniform serves both, so one of the reads has to
    // convert.
    const ShaderPtr shader =
        withCode("GET_SAMPLER_LMM size, one, 0u\n GET_SAMPLER_LMM result, one, 0u");
    EXPECT_THAT(expectSameAfter(TZC_PASS(TZC_VINSTCONV), shader), HasSubstr("CONVERT"));
    // The sampler's record must lead to the added uniform by its id.
    EXPECT_EQ(findSymbol(shader.get(), "one")->uniform->sampler.lodMinMaxId,
              findSymbol(shader.get(), "one$LodMinMax")->id);
}

TEST(VirtualInsts, AQueryReadsNoUniformOfTheShaderItself) {
    expectSameAfter(TZC_PASS(TZC_VINSTCONV),
                    withCode("GET_SAMPLER_LS size, one, 0u\n MOV result, oneLevelsSamples",
                             "VK:fragment\nlevel 4\nvec4 uniform oneLevelsSamples;"));
}

// The offset needs the size of a sampler that the function knows only as a parameter, and the two
// calls pass different elements. If the call remains, the size must reach the function as well.
// The sum at the end makes the output depend on both calls.
TEST(SamplerParameters, HaveASizeWithAndWithoutTheInliner) {
    for (const char* options : {"-IL:off", "-IL:on"}) {
        EXPECT_EQ(compilesRight(R"(VK:fragment
            vec4 in layout(location=0) a;
            vec4 out layout(location=0) result;
            vec4 global t;
            sampler2D[2] uniform layout(set=0 binding=0) many;
            function @read(void)(sampler2D inparm s, vec4 inparm at, vec4 outparm texel) {
                TEXLD texel, s, at.xy, [lod, at.z] [offset, ivec2(1, 2)]
                RET
            }
            function @main(void)() {
                PARM @read, [many[0], a, t]
                CALL @read
                PARM @read, [many[1], a.wzyx, result]
                CALL @read
                ADD result, result, t
            })",
                                {.options = options}),
                  "")
            << options;
    }
}

TEST(CombinedSamplers, OneForEachPair) {
    const ShaderPtr shader = readShader(R"(VK:fragment
        level 3
        vec4 out layout(location=0) result;
        image_2d[2] uniform layout(set=0 binding=0) pictures;
        sampler uniform layout(set=0 binding=1) smooth;
        sampler2D global sampled(pictures[0], smooth) first;
        sampler2D global sampled(pictures[1], smooth) second;
        sampler_2d_shadow global sampled(pictures[0], smooth) again;
        function @main(void)() {
            TEXLD result.x, first, vec2(0.5, 0.5)
            TEXLD result.y, second, vec2(0.5, 0.5)
            TEXLDPCF result.z, again, vec3(0.5, 0.5, 0.5)
        })");
    ASSERT_EQ(Compiler(shader.get()).run(TZC_PASS(TZC_COMBSAMPLER)), "");
    const NUR_Inst* inst = firstInst(shader->mainFunction);
    // Two uniforms are declared and two are added. `first` and `again` pair the same picture and
    // sampler, so they share a symbol; `second` takes element 1 of the pictures and needs its own.
    EXPECT_EQ(shader->uniforms.count, 4u);
    EXPECT_EQ(inst->src[0]->symbol->storageClass, NUR_UNIFORM_SAMPLED_IMAGE);
    EXPECT_EQ(inst->next->src[0]->symbol->imageIndex, 1);
    EXPECT_EQ(inst->next->next->src[0]->symbol, inst->src[0]->symbol);
    // The shared symbol cannot carry both types, so the operand says that this read compares.
    EXPECT_EQ(inst->next->next->src[0]->typeId, NUR_TYPE_SAMPLER_2D_SHADOW);
}

TEST(Images, GetAVariantForEachSamplerAndALibraryCallWhereTheChipFails) {
    // Both reads with 1u can use `picture` itself, and 0x10103, found through temp(2), adds the
    // second uniform. On the first chip that middle read becomes a library call, while the read
    // before it and the write at the end stay instructions.
    const std::string text = R"(CL:compute
        level 3
        image_2d uniform picture;
        function @main(void)() {
            IMG_READ vec4 temp(1), picture, ivec2(1, 2), 1u
            MOV uint temp(2), 0x10103
            IMG_READ vec4 temp(3), picture, vec2(0.5, 0.5), uint temp(2)
            IMG_READ vec4 temp(4), picture, ivec2(3, 2), 1u
            IMG_WRITE uvec4 temp(5), picture, ivec2(0, 0), uvec4 temp(4)
        })";
    TZC_HW_CONFIG chip = useChip();
    ShaderPtr shader = readShader(text);
    ASSERT_EQ(Compiler(shader.get(), chip).run(TZC_PASS(TZC_COMBSAMPLER)), "");
    std::string code = dumpShader(shader.get());
    EXPECT_EQ(shader->uniforms.count, 2u);
    EXPECT_THAT(code, HasSubstr("picture$10103$glImage"));
    EXPECT_THAT(code,
                HasSubstr("_read_image_width_imgread_linear_normCoord_wrap_floatcoord_float_2d"));
    EXPECT_EQ(firstInst(shader->mainFunction)->opcode, NUR_OP_IMG_READ);
    EXPECT_EQ(lastInst(shader->mainFunction)->opcode, NUR_OP_IMG_WRITE);

    // Without image instructions the plain read and the write need library functions too. The
    // shader is read again because the pass has changed it.
    setChipFeature(chip, TZC_HW_IMAGE_INSTS, false);
    shader = readShader(text);
    ASSERT_EQ(Compiler(shader.get(), chip).run(TZC_PASS(TZC_COMBSAMPLER)), "");
    code = dumpShader(shader.get());
    EXPECT_THAT(
        code,
        HasSubstr("_read_image_with_load_nearest_unnormCoord_clamp_intcoord_retf_unorm8_2d_RGBA"));
    EXPECT_THAT(code, HasSubstr("_write_image_with_store_retui_uint8_2d_RGBA"));

    // The driver may know the format.
    shader = readShader(text);
    auto& desc = findSymbol(shader.get(), "picture")->uniform->image.desc;
    // Set before the pass, this replaces the format that is otherwise assumed: RGBA, with unorm8
    // for the vec4 that is read and uint8 for the uvec4 that is written.
    desc.known = 1;
    desc.order = TZC_IMAGE_ORDER_R;
    desc.dataType = TZC_IMAGE_SIGNED_INT16;
    ASSERT_EQ(Compiler(shader.get(), chip).run(TZC_PASS(TZC_COMBSAMPLER)), "");
    EXPECT_THAT(dumpShader(shader.get()), HasSubstr("int16_2d_R"));
}

// A sampler is used with both kinds of coordinates, so its name alone does not tell the variants
// apart.
TEST(Images, AreNamedAfterTheSamplersOfAKernel) {
    // Four reads need three images. The last has the sampler and the kind of coordinates of the
    // second and shares its image, while the third uses `sharp` with integers and gets its own.
    const ShaderPtr shader = readShader(R"(CL:compute
        level 3
        image_2d uniform picture;
        sampler_t uniform smooth;
        sampler_t uniform sharp;
        function @main(void)() {
            IMG_READ vec4 temp(1), picture, vec2(0.5, 0.5), smooth
            IMG_READ vec4 temp(2), picture, vec2(0.5, 0.5), sharp
            IMG_READ vec4 temp(3), picture, ivec2(1, 2), sharp
            IMG_READ vec4 temp(4), picture, vec2(0.1, 0.5), sharp
        })");
    auto& desc = findSymbol(shader.get(), "picture")->uniform->image.desc;
    desc.known = 1;
    desc.order = TZC_IMAGE_ORDER_R;
    desc.dataType = TZC_IMAGE_SIGNED_INT16;
    findSymbol(shader.get(), "smooth")->uniform->sampler.boundValue = 1;
    findSymbol(shader.get(), "sharp")->uniform->sampler.boundValue = 0x10;
    ASSERT_EQ(Compiler(shader.get()).run(TZC_PASS(TZC_COMBSAMPLER)), "");
    std::vector<std::string> images;
    const auto nameOf = [&](const NUR_Symbol* symbol) {
        return std::string(textAt(shader.get(), symbol->nameId));
    };
    for (const uint32_t id : idsOf(shader->uniforms)) {
        const NUR_Symbol* symbol = symbolAt(shader.get(), id);
        if (!isImage(symbol)) continue;
        const auto& record = symbol->uniform->image;
        // This holds for `picture` as well, whose record names itself as the first image. The
        // variants must also take over its format.
        EXPECT_EQ(record.firstImageId, findSymbol(shader.get(), "picture")->id);
        EXPECT_EQ(record.desc.order, TZC_IMAGE_ORDER_R);
        images.push_back(nameOf(symbol) + " " + nameOf(symbolAt(shader.get(), record.samplerId)));
    }
    // The list is in the order of the uniforms and leaves no room for a fourth image.
    EXPECT_THAT(images, testing::ElementsAre("picture smooth", "picture$sharp$glImage sharp",
                                             "picture$1000010$glImage sharp"));
}

TEST(Images, OfEachShapeHaveFunctionsOfTheirOwn) {
    TZC_HW_CONFIG chip = useChip();
    setChipFeature(chip, TZC_HW_IMAGE_INSTS, false);
    for (const auto& [type, coordinate, suffix] :
         {std::tuple{"image1d_t", "1", "1d"},
          {"image1d_buffer_t", "1", "1dbuffer"},
          {"image1d_array_t", "ivec2(1, 2)", "1darray"},
          {"image2d_t", "ivec2(1, 2)", "2d"},
          {"image2d_array_t", "ivec4(1, 2, 0, 0)", "2darray"},
          {"image3d_t", "ivec4(1, 2, 3, 0)", "3d"}}) {
        const std::string is3D = std::string(type) == "image3d_t" ? "_3D" : "";
        const ShaderPtr shader =
            readShader("CL:compute\nlevel 3\n" + std::string(type) +
                       " uniform picture;\nfunction @main(void)() {\nIMG_READ" + is3D +
                       " vec4 temp(1), picture, " + coordinate + ", 1u\nIMG_WRITE" + is3D +
                       " vec4 temp(5), picture, " + coordinate + ", vec4 temp(1)\n}");
        ASSERT_EQ(Compiler(shader.get(), chip).run(TZC_PASS(TZC_COMBSAMPLER)), "") << type;
        // `_RGBA` must follow the shape directly, so a function for 1darray cannot pass for one
        // for 1d.
        const std::string end = "f_unorm8_" + std::string(suffix) + "_RGBA, ";
        EXPECT_THAT(dumpShader(shader.get()), ContainsRegex("_read_.*" + end)) << type;
        EXPECT_THAT(dumpShader(shader.get()), ContainsRegex("_write_.*" + end)) << type;
    }
}

TEST(Images, DriversLearnWhichCasesShareTheirCode) {
    const TZC_HW_CONFIG chip = useChip();
    TZC_IMAGE_DESC image = {1, TZC_IMAGE_3D, TZC_IMAGE_ORDER_RGBA, TZC_IMAGE_SIGNED_INT16,
                            TZC_IMAGE_CLASS_SIGNED};
    // mode starts at a value that differs from the 3 expected below, so the later check shows that
    // it was written.
    uint32_t mode = 9, config;
    EXPECT_EQ(tzcImageWriteNeedLibFuncForHWCfg(&image, &chip, &mode, &config), 0u);
    EXPECT_EQ(config, 2u << 2 | 8 << 5 | 5 << 9 | 1 << 19);
    EXPECT_EQ(tzcImageSamplerNeedLibFuncForHWCfg(&image, 0x10104, &chip, &mode, nullptr, &config),
              1u);
    EXPECT_EQ(mode, 3u);
    EXPECT_EQ(config,
              3u | 2 << 2 | 9 << 5 | 15 << 9 | 1 << 13 | 1 << 14 | 4 << 15 | 2 << 19 | 1 << 21);

    image.order = 0x10c1;  // of a later version of OpenCL
    tzcImageWriteNeedLibFuncForHWCfg(&image, &chip, nullptr, &config);
    // The shift goes before the mask. For the write above, 5 << 9 put 5 into these four bits; an
    // unknown order leaves 0 there.
    EXPECT_EQ(config >> 9 & 15, 0u);
    image.type = TZC_IMAGE_NONE;
    EXPECT_EQ(tzcImageSamplerNeedLibFuncForHWCfg(&image, 0, &chip, &mode, nullptr, &config), 1u);
    // The OR is 0 only if both are. mode still held 3 from the earlier call, so this call must
    // have cleared it.
    EXPECT_EQ(mode | config, 0u);
}

}  // namespace
