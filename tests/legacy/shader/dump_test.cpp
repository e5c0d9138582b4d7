// The text of a legacy shader.
#include "tzc/legacy/dump.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>

#include "bed/chip.h"
#include "hep_test.h"
#include "legacy/shader/dump/dump.h"
#include "legacy/shader/operand.h"
#include "legacy/shader/samples.h"
#include "tzc/options.h"

namespace {

// Compares the whole dump letter for letter, down to UNKONWN_TYPE and the blanks behind RET. A
// change to one line of the dump, or to the sample shader, has to be carried over here.
TEST(LegacyDump, ShowsAllOfAShader) {
    useChip();
    const LegacyShaderPtr shader = richVertexShader();
    // The id appears in the title and in the header of the shader, so it is set to a number that
    // the expected text can name.
    shader->id = 5;
    hepTestCaptureConsole();
    // With null as its first argument the text goes to the console. A test below passes a file
    // there.
    ztDump_Shader(nullptr, "Title", nullptr, shader.get(), true);
    const std::string banner = std::string(79, '=') + "\n", stars = std::string(79, '*') + "\n";
    // Ranges include their last number: lift() covers 11 to 13, and CALL 11 leads to its first
    // instruction. A register is written as its base and an offset, so temp(10+1) is the second
    // element of the array in temp(10 - 11). A parent is the number of another uniform: s[0].a
    // names 2, which is s[0], and that names 1, which is s. The int4 head takes 16 bytes, hence
    // the offset of tail.
    EXPECT_EQ(hepTestTakeConsole(), banner + "Title (id:5)\n" + stars + R"([FUNCTIONS]

  main() := [0-13]

  lift() := [11-13]
    argument(0) [ I] := hp temp(5)
    argument(1) [ O] := hp temp(6)
)" + stars + R"(
[ES31:SHADER (id:5)]

  attribute(0) := smooth  highp float4 position (location = 1) (field index = -1) flags:;
  attribute(1) := smooth  mediump matrix2x2 turn (location = 4) (field index = -1) flags:;
  attribute(2) := flat  highp int2 picks (location = -1) (field index = -1) flags:;
  highp int4 head :offset 0;
  highp int tail[] :offset 16;
  highp float4 array[2] ==> temp(10 - 11);
  highp int #VertexID ==> temp(12);
  uniformblock(0) := Lights :binding 0 flags:;
  storageblock(0) := data :binding 0 flags:;
  uniform(0) :=  highp float4 half4 :location -1 :binding -1 :parent -1 flags:;
  uniform(1) := struct highp UNKONWN_TYPE s[2] :location -1 :binding -1 :parent -1 flags:;
  uniform(2) := struct highp UNKONWN_TYPE s[0] :location -1 :binding -1 :parent 1 flags:;
  uniform(3) :=  highp float4 s[0].a :location -1 :binding -1 :parent 2 flags:;
  uniform(4) :=  highp float s[0].b[2] :location -1 :binding -1 :parent 2 flags:;
  uniform(5) := struct highp UNKONWN_TYPE s[1] :location -1 :binding -1 :parent 1 flags:;
  uniform(6) :=  highp float4 s[1].a :location -1 :binding -1 :parent 5 flags:;
  uniform(7) :=  highp float s[1].b[2] :location -1 :binding -1 :parent 5 flags:;
  uniform(8) :=  highp sampler2D heights[2] :physical 0 :swizzle 0 :location -1 :binding -1 :parent -1 flags:;
  uniform(9) := block_addr highp uint Lights :blockindex 0 :location -1 :binding -1 :parent -1 flags: Used_In_Shader;
  uniform(10) := block_member highp float4 sun :blockindex 0 :offset 0 :location -1 :binding -1 :parent -1 flags:;
  uniform(11) := block_member highp int count :blockindex 0 :offset 16 :location -1 :binding -1 :parent -1 flags:;
  uniform(12) := block_addr highp uint2 data :blockindex 0 :location -1 :binding -1 :parent -1 flags:;
  output(0) := smooth highp float4 #Position (location = -1) (field index = -1) ==> temp(1) flags:;
  output(1) := smooth  highp float2[2] uv[0] (location = -1) (field index = -1) ==> temp(2) flags:;
  output(2) := smooth  highp float2[2] uv[1] (location = -1) (field index = -1) ==> temp(3) flags:;
  output(3) := flat highp float v.x (location = 5) (field index = 0) ==> temp(7) flags:;
     0: AND_BITWISE     temp.int(4).hp.x, temp.int(12).hp.x, 1
     1: MUL             temp(10).hp, attribute(0).hp, uniform(0).hp
     2: ADD.SAT         temp(10+1).hp, uniform(6).hp, attribute(1+1).mp.neg.abs.xy
     3: MOV             temp(5).hp, temp(10+temp(4).x).hp
     4: CALL            11
     5: LOAD            temp(7).hp, uniform.uint(9).hp.x, 0
     6: JMP.L           8, attribute.int(2).hp.y, 0
     7: STORE           temp.int(4).hp.x, uniform.uint(12).hp.x, 16
     8: ADD             temp(1).hp, temp(6).hp, temp(7).hp
     9: MOV             temp(2).hp.xy, temp(6).hp
    10: MOV             temp(2+1).hp.xy, uniform(4+1).hp.x
    11: TEXLOD          uniform(8+1).hp, 1.000000
    12: TEXLD           temp(6).hp, uniform(8+1).hp, temp(5).hp.xy
    13: RET             
 ltcUniformCount (1), ltcUniformBegin (0) 
 	 ltcCodeUniformIndex[0] = 0 
 ltcInstructionCount (1)
     0: MUL             temp(0).hp, attribute(0).hp, uniform(0).hp
)" + banner);
}

TEST(LegacyDump, ShowsConstantsAndSpecialSources) {
    useChip();
    // Each text is parsed as a fragment shader of one instruction, and its line in the dump must
    // match exactly. Constants are shown by their type: char(65) as 'A', 0.5 as 0.500000. A
    // selection in the usual order is left out, while .zw and .xyzx are printed.
    const std::pair<const char*, const char*> cases[] = {
        {"MOV b1.x, true", "MOV                     temp.bool(1).hp.x, true\n"},
        {"MOV t1.char, char(65)", "MOV                     temp.char(1).hp, 'A'\n"},
        {"MOV t1.long, long(-2)", "MOV                     temp.long(1).hp, -2\n"},
        {"CONV.RTZ i1, t2.zw, half",
         "CONV.RTZ                temp.int(1).hp, temp(2).hp.zw, half\n"},
        {"INTRINSIC t1, 1, t2.xyzx",
         "INTRINSIC               temp(1).hp, UNKNOWN, temp(2).hp.xyzx\n"},
        {"KILL.L t1.x, 0.5", "KILL.L                  temp(1).hp.x, 0.500000\n"},
    };
    for (const auto& [text, expected] : cases) {
        hepTestCaptureConsole();
        // With -1 no number stands in front of the line. The call with 12 further down shows the
        // other case.
        dbg_dumpIR(parseLegacy(std::string("fragment\n") + text)->code, -1);
        EXPECT_EQ(hepTestTakeConsole(), expected);
    }
    // Whatever is not 0 is true.
    const LegacyShaderPtr truth = parseLegacy("fragment\nMOV b1.x, true");
    for (const uint32_t bits : {1u, 2u, ~0u, 0u}) {
        // Replaces the first source of the parsed MOV by a boolean constant with just these bits,
        // so 2 and ~0 are tried besides 1 and 0.
        tzc::sl::setSource(truth->code[0], 0, tzc::sl::constant(bits, ztSL_BOOL));
        hepTestCaptureConsole();
        dbg_dumpIR(truth->code, -1);
        EXPECT_THAT(hepTestTakeConsole(), testing::HasSubstr(bits ? ", true" : ", false"));
    }
    const ztSL_INSTRUCTION located = {.opcode = ztSL_RET, .srcLoc = 3 << 16 | 4};
    // The options are shared by whatever runs in this process, so the level is set back at the end
    // of the test. Otherwise later dumps could show locations too.
    ztGetOptimizerOption()[ztOPTION_DEBUG_LEVEL] = ztDEBUG_LOCATIONS;
    hepTestCaptureConsole();
    dbg_dumpIR(&located, 12);
    EXPECT_EQ(hepTestTakeConsole(), "    12: RET             , srcLoc(line = 3, col = 4)\n");
    ztGetOptimizerOption()[ztOPTION_DEBUG_LEVEL] = ztDEBUG_OFF;
}

TEST(LegacyDump, NamesTheBufferOfACounter) {
    useChip();
    const LegacyShaderPtr shader = parseLegacy(
        "fragment\nuniform atomic_uint a\nuniform atomic_uint b\nuniform uint buffer\n"
        "attribute float4 c[3] patch\nattribute float d flags(4)");
    // Makes the uniform with the index 2 the buffer of counter a. The dump then gives the binding
    // point of that buffer, 7, as the binding of the counter. Counter b has no buffer and shows
    // #undef(-1).
    shader->uniforms[0]->counterBuffer = 2;
    // As a block it is printed with the word for its category and no longer with the type it was
    // declared with.
    shader->uniforms[2]->category = ztUNIFORM_BLOCK_CATEGORY;
    shader->uniforms[2]->bindingPoint = 7;
    const std::string text = dumpShader(shader.get());
    EXPECT_THAT(text, testing::HasSubstr(" a :binding buffer(7) :location"));
    EXPECT_THAT(text, testing::HasSubstr(" b :binding #undef(-1) :location"));
    EXPECT_THAT(text, testing::HasSubstr("uniform(2) := block highp UNKONWN_TYPE buffer"));
    EXPECT_THAT(text, testing::HasSubstr("patch smooth  highp float4 c[3] "));
}

TEST(LegacyDump, SaysWhatAUniformIsFor) {
    useChip();
    const LegacyShaderPtr shader = parseLegacy("fragment\nuniform float4 u");
    // The first pair fixes the type of the list, so its category is made an int, which lets the
    // bare 7 stand in the last one. An empty word leaves two blanks in a row, which the search
    // text below reproduces by adding a blank behind the word.
    for (const auto& [category, word] : {std::pair(int{ztUNIFORM_NORMAL}, ""),
                                         {ztUNIFORM_STRUCT, "struct"},
                                         {ztUNIFORM_TOP_LEVEL_STRUCT, "struct"},
                                         {ztUNIFORM_BLOCK_CATEGORY, "block"},
                                         {ztUNIFORM_BLOCK_MEMBER, "block_member"},
                                         {ztUNIFORM_BLOCK_ADDRESS, "block_addr"},
                                         {ztUNIFORM_LOD_MIN_MAX, ""},
                                         {7, "Invalid"}}) {
        // The same shader is used throughout, with only the category written over, so nothing else
        // can change the line.
        shader->uniforms[0]->category = category;
        EXPECT_THAT(dumpShader(shader.get()),
                    testing::HasSubstr("uniform(0) := " + std::string(word) + " "));
    }
}

TEST(LegacyDump, WritesToAFileWhatItWritesToTheConsole) {
    useChip();
    const LegacyShaderPtr shader = richVertexShader();
    shader->ltcUniformCount = 0;  // the console ends these lines itself
    hepTestCaptureConsole();
    ztDump_Shader(nullptr, "Title", nullptr, shader.get(), true);
    const std::string wanted = hepTestTakeConsole();
    const std::string path = testing::TempDir() + "legacy_dump_test";
    void* file;
    require(ztoOS_Open(nullptr, path.c_str(), HEP_OPEN_WRITE, &file));
    // The same call as above but for the file, so the two texts may differ in nothing.
    ztDump_Shader(file, "Title", nullptr, shader.get(), true);
    // Written behind the dump through the same handle, which shows that the dump leaves the file
    // open and its text complete up to there.
    ztDump_PutString(file, "end");
    // The file is closed before it is read, so that nothing written is still held back.
    require(ztoOS_Close(nullptr, file));
    std::ifstream in(path);
    EXPECT_EQ(std::string(std::istreambuf_iterator<char>(in), {}), wanted + "end");
    std::filesystem::remove(path);

    hepTestCaptureConsole();
    dbg_dumpShader(shader.get());
    const std::string shown = hepTestTakeConsole();
    // The lines above the first star belong to the title, which dbg_dumpShader is not given. From
    // there on both texts must be the same.
    EXPECT_EQ(shown.substr(shown.find('*')), wanted.substr(wanted.find('*')));
}

}  // namespace
