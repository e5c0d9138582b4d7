// Links of legacy shaders: what they refuse, and what they leave behind.
#include <gmock/gmock.h>

#include "bed/chip.h"
#include "bed/legacy/eval.h"
#include "bed/legacy/kernel.h"
#include "bed/legacy/random.h"
#include "bed/listed_app.h"
#include "bed/option_word.h"
#include "bed/program/comparison.h"
#include "bed/refusal.h"
#include "bed/results.h"
#include "bed/seeds.h"
#include "hep_test.h"
#include "legacy/link/blocks/blocks.h"
#include "legacy/link/graphics.h"
#include "legacy/link/interfaces.h"
#include "legacy/link/random_programs.h"
#include "legacy/shader/samples.h"
#include "legacy/tree/tree.h"
#include "tzc/legacy/merge.h"
#include "tzc/legacy/patch.h"

namespace {

// The flags of a plain link. Tests that need a certain code generator take what useLevel returns
// instead, or add it to these. TheFaceColour tests rely on the pair as well:
// ABackFaceHasTheBackColour clears exactly these two bits to get a link without optimization.
constexpr uint32_t kFlags = ztLINK_DEAD_CODE | ztLINK_OPTIMIZE;

// Parses one shader for each text and links them in the order of the texts, so all[i] is the
// shader of texts[i]. Tests change a shader through `all` between construction and link(). The
// tests of whole programs use LegacyProgram, whose shaders are looked up by stage and which also
// holds a state.
struct Shaders {
    // The raw pointer is taken once the shader lies in `owned`. It points to the shader and not to
    // its owner, so it stays good when `owned` grows and moves its elements.
    explicit Shaders(const std::vector<std::string>& texts) {
        // An empty list is allowed and gives an object without shaders.
        for (const std::string& text : texts)
            all.push_back(owned.emplace_back(parseLegacy(text)).get());
    }
    // Gives neither a word for the precision of dual fragments nor a state, so the status is the
    // result and the caller has nothing to free. The shaders themselves may be changed by the
    // link: a test that wants a fresh start has to parse them again.
    ztSTATUS link() { return ztLinkProgram(all.size(), all.data(), kFlags, nullptr, nullptr); }

    // The owners. They must live as long as `all` is used, which holds because both are members of
    // one object.
    std::vector<LegacyShaderPtr> owned;
    // The same shaders as plain pointers in one block of memory, as the C interface wants them.
    // Its size is the count that link() passes.
    std::vector<ztSHADER*> all;
};

// Goes through the refusals that ztLinkProgram makes before it generates code. Rows with
// ztSTATUS_OK stand beside their refused neighbours, so that a check which became too strict would
// be seen as well.
TEST(LegacyLink, RefusesWhatDoesNotFit) {
    // The description of the chip is shared by the whole process, so a test chooses it before its
    // first link and does not rely on what the test before has left.
    useChip("full");
    // A block of 16 bytes with one float4. Both stages take it unchanged in the row that links.
    // The refused rows after that change one thing at a time: the type of the member, the size,
    // the offset or the name of the block.
    const std::string block = "\n storageblock b size(16) { float4 a offset(0) }";
    // Each row has the texts and the status of their link. Seven shaders are refused for their
    // number; six pass that check and are then refused because six vertex stages make no program.
    // Likewise GL 1.3 beside GL 1.5 links, while the same difference of versions without
    // language(GL) does not.
    const std::pair<std::vector<std::string>, ztSTATUS> cases[] = {
        {std::vector<std::string>(7, "vertex"), ztSTATUS_TOO_MANY_SHADERS},
        {std::vector<std::string>(6, "vertex"), ztSTATUS_STAGES_NOT_LINKABLE},
        {{"library"}, ztSTATUS_STAGES_NOT_LINKABLE},
        {{"compute", "fragment"}, ztSTATUS_STAGES_NOT_LINKABLE},
        {{"vertex version(3, 0)", "fragment"}, ztSTATUS_LANGUAGE_VERSION_MISMATCH},
        {{"vertex version(3, 0)", "geometry", "fragment version(3, 0)"},
         ztSTATUS_LANGUAGE_VERSION_MISMATCH},
        {{"vertex language(GL) version(1, 3)", "fragment language(GL) version(1, 5)"}, ztSTATUS_OK},
        {{"vertex language(GL)", "fragment"}, ztSTATUS_INVALID_DATA},
        {{"vertex", "geometry\n attribute float4 a flags(65536)"}, ztSTATUS_INTERFACE_MISMATCH},
        {{"vertex", "tcs\n output float4 a flags(32768) = t1"}, ztSTATUS_INTERFACE_MISMATCH},
        {{"vertex client(9)"}, ztSTATUS_FAILED},
        {{"compute layout(4, 0, 1, 1)"}, ztSTATUS_INVALID_WORK_GROUP_SIZE},
        {{"compute layout(65536, 65536, 1, 1)"}, ztSTATUS_INVALID_WORK_GROUP_SIZE},
        {{"vertex" + block, "fragment" + block}, ztSTATUS_OK},
        {{"vertex" + block, "fragment\n storageblock b size(16) { int4 a offset(0) }"},
         ztSTATUS_STORAGE_BLOCK_MISMATCH},
        {{"vertex" + block, "fragment\n storageblock b size(32) { float4 a offset(0) }"},
         ztSTATUS_STORAGE_BLOCK_MISMATCH},
        {{"vertex\n storageblock b size(32) { float4 a offset(0) }",
          "fragment\n storageblock b size(32) { float4 a offset(16) }"},
         ztSTATUS_STORAGE_BLOCK_MISMATCH},
        // The member has no block's name before its own.
        {{"vertex" + block, "fragment\n storageblock c size(16) { float4 a offset(0) }"},
         ztSTATUS_STORAGE_BLOCK_MISMATCH},
        {{"compute\n storageblock s size(99999999) shared { float4 a offset(0) }"},
         ztSTATUS_LIMIT_EXCEEDED},
    };
    // Each round parses its shaders anew, as a link may change them and a status must not depend
    // on the row before.
    for (const auto& [texts, status] : cases) {
        // Capturing starts directly before the link, so that the report which is judged belongs to
        // this row alone.
        hepTestCaptureConsole();
        // The last text names the row in a failure, since most rows differ from their neighbours
        // there.
        EXPECT_EQ(Shaders(texts).link(), status) << texts.back();
        // The report has to agree with the status as well. faultOfReport gives an empty string
        // when it has nothing to object to. The empty reason says that these rows do not care
        // about the wording.
        EXPECT_EQ(faultOfReport(hepTestTakeConsole(), status, ""), "") << texts.back();
    }
    // Asks for more temps than a shader can have, first 2^28 = 268435456 and then 2^32 - 1 =
    // 4294967295. Their sum needs more than 32 bits and would wrap to 268435455, so a check that
    // adds them carelessly could be deceived.
    Shaders many({"vertex", "fragment"});
    // The results are dropped on purpose: what is tested is that the link finds the shader
    // unusable, whatever the caller made of the failed requests.
    for (const uint32_t count : {1u << 28, -1u})
        (void)ztSHADER_NewTempRegs(many.all[0], count, ztTYPE_FLOAT);
    // The status is that for resources, and not that for a limit of the language.
    EXPECT_EQ(many.link(), ztSTATUS_OUT_OF_RESOURCES);
    // What the compiler has found wrong with a stage ends each link.
    Shaders shaders({"vertex", "fragment"});
    // Two empty stages link without an error, so the status can come from nothing but this field.
    // It is set by hand after parsing, and the link has to return it as it stands.
    shaders.all[1]->notStagesRelatedLinkError = ztSTATUS_UNIFORM_MISMATCH;
    // The value itself is compared, which shows that the link hands on the recorded status instead
    // of one of its own.
    EXPECT_EQ(shaders.link(), ztSTATUS_UNIFORM_MISMATCH);
}

// A library without the variant for an image's format leaves calls half changed. The next link must
// not take them for done, and read the texels in another format.
TEST(LegacyLink, AHalfLinkedFunctionEndsEachLink) {
    // The formats of images and the variants for them are looked up for a chip, so it is chosen
    // before anything is parsed.
    useChip("full");
    // This library has `load` in its plain form. The shader below asks for a variant that depends
    // on the format of an image, and that is missing here.
    const LegacyShaderPtr library =
        parseLegacy("fragment\nfunction load(in u2, out u3) {\nMOV u3, u2\nRET\n}");
    // The three ways into the linker, each brought to one signature. The lambdas capture nothing,
    // so they become plain function pointers. `&shader` is the address of the parameter, which is
    // good for an array of one element during the call.
    const std::pair<const char*, ztSTATUS (*)(ztSHADER*)> links[] = {
        {"fragment",
         [](ztSHADER* shader) { return ztLinkProgram(1, &shader, kFlags, nullptr, nullptr); }},
        {"fragment",
         [](ztSHADER* shader) { return ztLinkShaders(nullptr, shader, kFlags, nullptr); }},
        {"compute size(1, 1, 1)",
         [](ztSHADER* shader) { return ztLinkKernel(shader, kFlags, nullptr); }},
    };
    // The shader is parsed again for each way, because the failed step leaves its calls half
    // changed, and that is the state under test.
    for (const auto& [stage, link] : links) {
        // `load` is declared without a body and has a kind, so its code must come from a library.
        // The fragment and the compute rows share this text; the stage with its layout is put in
        // front of it.
        const LegacyShaderPtr shader =
            parseLegacy(stage + std::string("\nuniform uimage2D image\nuniform uint to\n"
                                            "function load(in u4, out u5) kind(79)\n"
                                            "MOV u4, image\nCALL load\nSTORE u5, to, 0u"));
        // The format is set by hand, as the text gives none. Without it there would be no variant
        // to miss, and the first link would have no reason to fail.
        shader->uniforms[0]->imageTexelFormat = ztIMAGE_RGBA32UI;
        // Begins before the library is linked, since both steps may print. The text is taken out
        // and dropped at the end of the round.
        hepTestCaptureConsole();
        // The first failure. It is expected to give the status that the later link repeats.
        EXPECT_EQ(ztSHADER_LinkLibFunction(shader.get(), library.get(), "load", nullptr),
                  ztSTATUS_LIBRARY_FUNCTION_MISSING);
        // The link must fail with the same status. If it took the half changed call for a finished
        // one, it would succeed, and the shader would read texels in the wrong format.
        EXPECT_EQ(link(shader.get()), ztSTATUS_LIBRARY_FUNCTION_MISSING) << stage;
        (void)hepTestTakeConsole();
    }
}

// Stages are told apart by the type that is written in the shader, and not by the parameter
// through which they come. Both shaders here are complete and would link in their right places.
TEST(LegacyLink, AStageInThePlaceOfAnotherIsRefused) {
    useChip("full");
    Shaders shaders({"vertex\n output float4 gl_Position = t1\n MOV t1, 1.0",
                     "fragment\n output float4 o location(0) = t1\n MOV t1, 1.0"});
    // Names for the two shaders, which the calls below pass in the wrong places.
    ztSHADER *const vertex = shaders.all[0], *const fragment = shaders.all[1];
    // Takes the link as something to call, so that the console is captured before it runs. The
    // reason is a regular expression that has to be found in the report, beside the common status
    // ztSTATUS_STAGES_NOT_LINKABLE.
    const auto expectRefusal = [](auto link, const char* reason) {
        hepTestCaptureConsole();
        const ztSTATUS status = link();
        EXPECT_EQ(status, ztSTATUS_STAGES_NOT_LINKABLE);
        EXPECT_EQ(faultOfReport(hepTestTakeConsole(), status, reason), "");
    };
    // ztLinkShaders takes the vertex stage first. The two are exchanged here, and the first wrong
    // one is named in the report.
    expectRefusal([&] { return ztLinkShaders(fragment, vertex, kFlags, nullptr); },
                  "a fragment shader is given for the vertex stage");
    // With no vertex stage at all, the shader in the second place is still checked.
    expectRefusal([&] { return ztLinkShaders(nullptr, vertex, kFlags, nullptr); },
                  "a vertex shader is given for the fragment stage");
    // A vertex shader has no kernel functions, so ztLinkKernel has to stop at its type before it
    // looks for them.
    expectRefusal([&] { return ztLinkKernel(vertex, kFlags, nullptr); },
                  "a vertex shader is given for the kernel");
    // 4 is the number of the fragment stage among the hints.
    const LegacyShaderPtr kernel = parseLegacy("kernels");
    // The kernel stands where a fragment shader would. A program that went by the number alone
    // could take it for one.
    ztSHADER* all[] = {vertex, kernel.get()};
    expectRefusal([&] { return ztLinkProgram(2, all, kFlags, nullptr, nullptr); },
                  "a kernel makes a program .* has the type 4, ztSHADER_TYPE_CL");
}

// Members of a storage block that both stages declare get each other's index in linkedIndex. The
// fragment stage declares one variable more before its block, which moves its member to another
// index.
TEST(LegacyLink, TellsWhereTheOtherStageHasAMember) {
    useChip("full");
    const std::string block = "\n storageblock b size(16) { float4 a offset(0) }";
    Shaders shaders({"vertex" + block, "fragment\n variable float4 other = t9" + block});
    ASSERT_EQ(shaders.link(), ztSTATUS_OK);
    // Finds the first member of a block among the variables of a stage. Each stage has one block
    // with one member, so the first is the one that is meant. It is called again after each use,
    // and reads the shaders as the link has left them.
    const auto member = [&](uint32_t stage) {
        return tzc::variablesOf(shaders.all[stage]).find([](const ztVARIABLE* variable) {
            return variable->category == ztVARIABLE_BLOCK_MEMBER;
        });
    };
    // Without this the test would prove little: with equal indices a link that stored each
    // member's own index would pass too.
    ASSERT_NE(member(0)->index, member(1)->index);
    // Both directions are compared, since each stage has to be able to find its partner.
    EXPECT_EQ(member(0)->linkedIndex, member(1)->index);
    EXPECT_EQ(member(1)->linkedIndex, member(0)->index);
}

// A uniform block of 99999999 bytes is too big for the chip, whichever generator makes the code.
// The check must therefore not sit in a part that just one of them passes through.
TEST(LegacyLink, ABlockHasItsLimitOnEveryRoad) {
    useChip("full");
    // The oldest and the newest way of linking. The stage that holds the block also reads it, so
    // it cannot be dropped before it is measured.
    for (const uint32_t level : {ztNURCG_LEGACY, ztNURCG_FULL_LINKER}) {
        // useLevel both chooses the generator and returns the flags for it, so it is called before
        // the link, and its result is what the link gets.
        const uint32_t flags = useLevel(level);
        LegacyProgram program(
            {"vertex\n attribute float4 a\n output float4 gl_Position = t1\n"
             "MOV t1, a",
             "fragment\n uniformblock B size(99999999) { float4 m offset(0) }\n"
             "output float4 color = t1\n LOAD t1, B, 0"});
        // The level is printed on failure, as the text of the program is the same in both rounds.
        EXPECT_EQ(program.link(flags), ztSTATUS_LIMIT_EXCEEDED) << level;
    }
}

// The levels of code generation for the tests that must hold on each of them. 0 is the legacy
// generator and 2 the full linker; other tests compare with these values or use the names
// ztNURCG_LEGACY and ztNURCG_FULL_LINKER.
constexpr uint32_t kLevels[] = {0, 1, 2};

// What the rows of the two big tables begin with. It ends behind a line break, so that a row can
// go on with declarations or with code. Places count: `u` is uniform 0 and `s` is uniform 1, so
// the first uniform that a row adds is number 2, and `a` is attribute 0. Temp 1 is the position,
// and a row that leaves it unwritten would be warned of that.
const std::string kVertexHead =
    "vertex\n attribute float4 a\n attribute float2 pair\n uniform float2 u\n"
    "uniform sampler2D s\n output float4 gl_Position = t1\n ";

// Each road goes over the code in another way, so all is checked before they part.
TEST(LegacyLink, RefusesCodeThatNobodyCanMean) {
    // A short name for the status that nearly the whole table expects.
    constexpr ztSTATUS kInvalid = ztSTATUS_INVALID_DATA;
    // One row for each mistake. Some mistakes depend on what stands around them. TEXLOD, for
    // example, modifies the next texture load: with a MOV between them there is none behind it,
    // and a label between them would let a jump reach the load without its modifier.
    const struct {
        // Goes behind kVertexHead, so it may use the declarations there and has to write temp 1
        // where it shall link.
        const char* code;
        // Three statuses occur: ztSTATUS_INVALID_DATA, ztSTATUS_NOT_A_SAMPLER for a texture load
        // through something else, and ztSTATUS_OK.
        ztSTATUS status;
        // A regular expression for the report. It is empty in the rows that link.
        const char* reason;
    } rows[] = {
        {"MUL t1, a", kInvalid, "MUL in the vertex shader has no second source"},
        {"MOV t1", kInvalid, "MOV .* no first source"},
        {"uniformblock #ConstantUBO size(16) { float4 m offset(0) }\n LOAD t1, #ConstantUBO, 0",
         kInvalid, "uniform block '#ConstantUBO', a name that only a link gives"},
        {"TEXLD t1, s", kInvalid, "TEXLD .* no second source"},
        {"MOV t1, a\n JMP.L end, a\n end:", kInvalid, "JMP .* no second source"},
        {"MOV t1, a\n JMP.NZ end\n end:", kInvalid, "JMP .* no first source"},
        {"MOV t1, a\n KILL.G", kInvalid, "KILL .* no first source"},
        {"SET.L t1, a", kInvalid, "SET .* no second source"},
        {"MUL t1, a, s", kInvalid, "MUL in the vertex shader takes the sampler 's' for a value"},
        {"TEXLD t1, s, s", kInvalid, "TEXLD .* takes the sampler 's' for a value"},
        {"TEXLD t1, u, pair", ztSTATUS_NOT_A_SAMPLER, "a texture through 'u', which is no sampler"},
        {"TEXLD t1, a, pair", ztSTATUS_NOT_A_SAMPLER, "a texture through 'a', which is no sampler"},
        {"TEXLOD s, 1.0\n MOV t1, a", kInvalid, "TEXLOD .* no texture load behind it"},
        {"TEXLOD s, 1.0\n MOV t2, a\n TEXLD t1, s, t2", kInvalid, "TEXLOD .* no texture load"},
        {"MOV t1, a\n TEXBIAS s, 1.0", kInvalid, "TEXBIAS .* no texture load behind it"},
        {"MOV t1, a\n BITEXTRACT i2.x, 3", kInvalid, "BITEXTRACT .* no BITRANGE before it"},
        {"MOV t1, a\n EMIT_VERTEX", kInvalid, "EMIT_VERTEX .* only geometry has it"},
        {"TEXLOD 1.0, s\n TEXLD t1, s, pair", kInvalid, "TEXLOD .* the sampler 's' for a value"},
        {"F2I i2, a\n IMAGE_RD t1, s, i2", kInvalid, "IMAGE_RD .* the sampler 's' for an image"},
        {"uniform image2D i\n TEXLD t1, i, pair", ztSTATUS_NOT_A_SAMPLER, "'i', which is no"},
        {"uniformblock B size(16) { float4 m offset(0) }\n MOV t1, a\n STORE t1, B, 0", kInvalid,
         "STORE in the vertex shader writes to the uniform block 'B'"},
        {"MOV t1, a\n CALL 0", kInvalid, "CALL .* instruction 0, where no function begins"},
        {"uniform float4 k\n uniform float k\n MOV t1, a", kInvalid,
         "two uniforms 'k' of different types"},
        {"uniform float j\n uniform float j\n uniform float4 k\n uniform float k\n MOV t1, a",
         kInvalid, "two uniforms 'k' of different types"},
        {"MOV t1, a\n CALL f\n out:\n MOV t2, t1\n function f() {\n JMP out\n RET\n }", kInvalid,
         "JMP leaves the function 'f' of the vertex shader"},
        {"TEXGRAD s, pair\n TEXLD t1, s, pair", kInvalid, "TEXGRAD .* the sampler 's' for a value"},
        {"GET_SAMPLER_LBS i2, u\n I2F t1, i2", ztSTATUS_NOT_A_SAMPLER, "'u', which is no sampler"},
        {"LOAD t1, s, 0", kInvalid, "LOAD .* the sampler 's' for an address"},
        {"uniform sampler_t k\n TEXLD t1, k, pair", ztSTATUS_NOT_A_SAMPLER, "of type sampler_t"},
        {"MOV t1, a\n JMP in\n function f() {\n MUL t2, a, a\n in:\n RET\n }", kInvalid,
         "JMP .* goes to a label within the function 'f'"},
        {"JMP.L in, a.x, 0.5\n TEXLOD s, 1.0\n in:\n TEXLD t1, s, pair", kInvalid,
         "JMP .* leads into a group: its label stands between TEXLOD and the TEXLD"},
        {"F2I i2, a\n BITRANGE i3.x, 0, 4\n in:\n BITEXTRACT i3.x, i2.x\n I2F t1, i3.x\n"
         "JMP.L in, t1.x, 0.5",
         kInvalid, "JMP .* leads into a group: its label stands between BITRANGE and"},
        {"TEXLOD s, 1.0\n TEXBIAS s, 1.0\n TEXLD t1, s, pair.xyyy", kInvalid,
         "TEXBIAS .* stands behind TEXLOD: only one can modify"},
        {"uniform atomic_uint c\n ATOMADD u2.x, c, 1u\n MOV t1, a", kInvalid,
         "the atomic counter 'c' of the vertex shader has no counterBuffer"},
        {"uniform atomic_uint c\n STORE1 u2.x, c, 1u\n MOV t1, a", kInvalid,
         "STORE1 .* the atomic counter 'c' for an address"},
        {"attribute sampler2D map\n MOV t1, map.x", kInvalid,
         "reads the input 'map' of type sampler2D, which only a uniform can have"},
        {"attribute float gl_FrontFacing\n MOV t1, gl_FrontFacing.x", kInvalid,
         "reads 'gl_FrontFacing', which only a fragment shader has"},
        {"attribute uint3 #group_id\n I2F t1, #group_id.x", kInvalid,
         "reads 'gl_WorkGroupID', which only a compute shader has"},
        {"attribute float3 gl_TessCoord\n MOV t1, gl_TessCoord.xyzz", kInvalid,
         "'gl_TessCoord', which only a tessellation evaluation shader has"},
        {"attribute int gl_PrimitiveID\n I2F t1, gl_PrimitiveID.x", kInvalid,
         "'gl_PrimitiveID', which only tessellation and fragment shaders have"},
        {"attribute uint gl_SubgroupSize\n I2F t1, gl_SubgroupSize.x", kInvalid,
         "reads 'gl_SubgroupSize', which no legacy shader has"},
        {"attribute int gl_InstanceIndex\n I2F t1, gl_InstanceIndex.x", kInvalid,
         "reads 'gl_InstanceIndex', which no legacy shader has"},
        {"MOV t1, a\n JMP on\n function f() {\n RET\n }\n on:\n MUL t1, a, a", ztSTATUS_OK, ""},
        {"MOV t1, a\n JMP on\n on:\n function f() {\n RET\n }\n MUL t1, a, a", ztSTATUS_OK, ""},
        {"TEXLOD s, 1.0\n TEXLD t1, s, pair.xyyy", ztSTATUS_OK, ""},
        {"MOV t1, a\n CALL f\n function f() {\n JMP.L out, a.x, 0.5\n MOV t1, u.xyyy\n out:\n "
         "RET\n }",
         ztSTATUS_OK, ""},
        {"MOV t1, a\n CALL f\n function f() {\n MOV t9, 1.0\n RET t9\n }", ztSTATUS_OK, ""},
        {"MOV t1, a\n JMP.NZ end, a.x\n JMP end\n end:", ztSTATUS_OK, ""},
        {"SET.Z t1, a, 1.0\n SET.NZ t1, a, 0.5", ztSTATUS_OK, ""},
        {"TEXLD t1, s, pair.xyyy", ztSTATUS_OK, ""},
    };
    // The chip stays the same for the whole test, including the single programs behind the table.
    useChip("full");
    // The whole table is run for each level, and the same status and reason are wanted there. A
    // check that had moved into one generator would be missed on the other two.
    for (const uint32_t level : kLevels) {
        // Has to be called before the programs of this round are linked, as it also sets the
        // level.
        const uint32_t flags = useLevel(level);
        // The names in the binding follow the order of the fields of the unnamed struct: code,
        // status, reason.
        for (const auto& [code, status, reason] : rows) {
            // Built anew for each level, because a link may rewrite the code of its shaders.
            LegacyProgram program({kVertexHead + code});
            hepTestCaptureConsole();
            // Code and level together name the failing case.
            EXPECT_EQ(program.link(flags), status) << code << level;
            // For the accepted rows the status is ztSTATUS_OK and the reason empty, so here too
            // the report is judged with the status of the row.
            EXPECT_EQ(faultOfReport(hepTestTakeConsole(), status, reason), "") << code << level;
        }
    }
    // From here on come states that the text form cannot express. Each program is parsed in good
    // order and then spoilt by hand before its link.
    LegacyProgram program({kVertexHead + "function f() {\n RET\n }\n MOV t1, a"});
    // Makes the shader look as if ztSHADER had begun the function `f` and not yet ended it. A
    // front end that forgets to end a function leaves such a shader.
    program.shaders[0]->currentFunction = program.shaders[0]->functions[0];
    hepTestCaptureConsole();
    // These single cases run with kFlags alone: the check stands before the ways part, as the
    // table above has shown for its own rows.
    EXPECT_EQ(program.link(kFlags), kInvalid);
    EXPECT_EQ(faultOfReport(hepTestTakeConsole(), kInvalid, "the function 'f' .* has no end"), "");

    LegacyProgram endless(
        {"vertex\n uniform float4 k\n output float4 gl_Position = t1\n MOV t1, k"});
    // A length of -1 is how an array without a length is written for storage blocks further below.
    // A plain uniform has no memory whose size could settle it, so it is refused.
    endless.shaders[0]->uniforms[0]->arrayLength = -1;
    hepTestCaptureConsole();
    EXPECT_EQ(endless.link(kFlags), kInvalid);
    EXPECT_EQ(faultOfReport(hepTestTakeConsole(), kInvalid, "'k', whose arrayLength is -1"), "");

    // Declarations make no instructions, so the CALL is instruction 0, although many lines stand
    // before it.
    LegacyProgram tested({kVertexHead + "CALL f\n MOV t1, a\n function f() {\n RET\n }"});
    // The condition of a jump or call is kept in the target of the instruction. A call has to be
    // unconditional: a program that wants a choice has to jump around it.
    tested.shaders[0]->code[0].target.condition = ztSL_COND_NZ;
    hepTestCaptureConsole();
    EXPECT_EQ(tested.link(kFlags), kInvalid);
    EXPECT_EQ(faultOfReport(hepTestTakeConsole(), kInvalid, "CALL .* has a condition"), "");

    // The position has four components, and a float2 gives it two. The report says both numbers,
    // "with 2 of 4".
    LegacyProgram flat({"vertex\n output float2 gl_Position = t1\n MOV t1.xy, 1.0"});
    hepTestCaptureConsole();
    EXPECT_EQ(flat.link(kFlags), kInvalid);
    EXPECT_EQ(faultOfReport(hepTestTakeConsole(), kInvalid, "'gl_Position' with 2 of 4"), "");

    // Instruction 0 is the MOV and instruction 1 the jump, which is then changed twice.
    LegacyProgram farther({kVertexHead + "MOV t1, a\n JMP.L end, a.x, 0.5\n end:"});
    // Another kind of jump than the one in the text, to show that the check of the label covers it
    // too.
    farther.shaders[0]->code[1].opcode = ztSL_JMP_ANY;
    // The program has two instructions, so a jump to 1000 leads far outside of it. Code that
    // followed the index without looking would read beyond the array.
    farther.shaders[0]->code[1].target.index = 1000;
    hepTestCaptureConsole();
    EXPECT_EQ(farther.link(kFlags), kInvalid);
    EXPECT_EQ(faultOfReport(hepTestTakeConsole(), kInvalid, "JMP_ANY .* instruction 1000, and"),
              "");

    // One shader with something for each of the faults below: `all` is uniform 2 behind the two of
    // the head, `list` is variable 0 with temps 4 and 5, F2I is instruction 0 and MUL instruction
    // 1, and `f` is function 0 with one argument in temp 9. As it stands, nothing in it is
    // refused; each fault spoils one field.
    const std::string indexed = kVertexHead +
                                "uniform float4 all[4]\n variable float4 list[2] = t4\n "
                                "F2I i2.x, a.x\n MUL t1, a, all[i2.x]\n "
                                "function f(in t9) {\n RET\n }";
    // A change and the reason that it must bring. The change is a plain function that gets the
    // parsed shader. The numbers in the reasons are worked out from the spoilt field, so a wrong
    // calculation in a check would show as well.
    const std::pair<void (*)(ztSHADER*), const char*> faults[] = {
        {[](ztSHADER* shader) { shader->uniforms[2]->arrayLength = 0; }, "'all', which has no el"},
        {[](ztSHADER* shader) { shader->uniforms[2]->type = ztTYPE_UNKNOWN; },
         "'all', whose type is ztTYPE_UNKNOWN"},
        {[](ztSHADER* shader) { shader->attributes[0]->type = ztTYPE_UNKNOWN; },
         "'a', whose type is ztTYPE_UNKNOWN"},
        {[](ztSHADER* shader) { shader->functions[0]->arguments[0].temp = ztNO_TEMP; },
         "argument of 'f' .* has the temp 0xffffffff"},
        {[](ztSHADER* shader) {
             // Turns the MUL into a COPY, whose second source is a number of bytes.
             shader->code[1].opcode = ztSL_COPY;
             // Source 1 is the second one, as they count from 0. The bits 0x42000000 are 32.0 as a
             // float. Taken as the integer that COPY wants they are 1107296256, which is the
             // number in the report. A front end that gives the size as a float makes this
             // mistake.
             tzc::sl::setSource(shader->code[1], 1, tzc::sl::constant(0x42000000, ztSL_FLOAT));
         },
         "COPY .* takes 1107296256 bytes, more than all temps have: the second source is an int"},
        {[](ztSHADER* shader) { shader->variables[0]->arrayLength = 0x42000000; },  // 32.0f
         "'list' of the vertex shader has 1107296256 temps from temp 4 on, and there are 1048576"},
        {[](ztSHADER* shader) { shader->functions[0]->arguments[0].enable = 0x1f; },
         "argument of 'f' .* the enable 0x1f"},
    };
    // Parsed again for every fault, so that each report speaks of one spoilt field and not of
    // those before it.
    for (const auto& [spoil, reason] : faults) {
        LegacyProgram spoilt({indexed});
        // Between parsing and linking, the same place where a faulty front end would have left the
        // wrong value.
        spoil(spoilt.shaders[0].get());
        hepTestCaptureConsole();
        EXPECT_EQ(spoilt.link(kFlags), kInvalid) << reason;
        EXPECT_EQ(faultOfReport(hepTestTakeConsole(), kInvalid, reason), "");
    }

    // `m` lies in a block, so its value has to be fetched by a LOAD with an offset. Here the MUL
    // names it directly, as it could name a plain uniform.
    LegacyProgram direct(
        {kVertexHead + "uniformblock B size(16) { float4 m offset(0) }\n MUL t1, a, m"});
    hepTestCaptureConsole();
    EXPECT_EQ(direct.link(kFlags), kInvalid);
    EXPECT_EQ(faultOfReport(hepTestTakeConsole(), kInvalid, "reads 'm', which lies in a block"),
              "");
}

// It reaches all temps behind it, but the chip has chosen where the depth lies.
TEST(LegacyLink, AnIndexIntoNoVariableLeavesTheDepthInItsRegister) {
    // The varying `v` gets the same value as the position, so that the fragment stage has
    // something that changes from one pixel to the next.
    const std::string vertex =
        "vertex\n attribute float4 a\n output float4 gl_Position = t1\n output float4 v = t2\n"
        "MOV t1, a\n MOV t2, a";
    // `gl_Depth` is put in temp 12, just behind the two temps of the table. This is the temp that
    // an index without bounds would seem to reach.
    const std::string head =
        "fragment\n attribute float4 v\n uniform int which\n output float4 color = t1\n"
        "output float gl_Depth = t12\n";
    // One write of the depth, placed before or after the table by the loop below.
    const std::string depth = "MOV t12.x, 0.25\n";
    // Temps 10 and 11 are the table. The AND with 1 leaves 0 or 1 of `which`, so t10[i4.x] reads
    // temp 10 or temp 11 and temp 12 stays out of reach in fact, though the linker cannot take
    // that for granted.
    const std::string table =
        "MOV t10, v\n MOV t11, 2.0\n AND_BITWISE i4.x, which.x, 1\n MOV t1, t10[i4.x]\n";
    useChip("es3");
    // The three levels assign registers in different code, and each must respect the place of the
    // depth.
    for (const uint32_t level : kLevels) {
        const uint32_t flags = useLevel(level);
        // The depth is written once before the table and once after it. In the first order its
        // value has to survive the writes and the indexed read.
        for (const std::string& code : {depth + table, table + depth}) {
            // The reference is the same code with a variable of two elements at temp 10, which
            // sets bounds for the index. It is not linked, and serves as the source that the
            // linked program is compared with.
            LegacyProgram declared({vertex, head + "variable float4 both[2] = t10\n" + code});
            // The same code without the variable. This is the program that is linked and run.
            LegacyProgram linked({vertex, head + code});
            hepTestCaptureConsole();
            EXPECT_EQ(linked.link(flags), ztSTATUS_OK);
            // A warning, and no refusal: the status above is still ztSTATUS_OK.
            EXPECT_THAT(hepTestTakeConsole(), testing::HasSubstr("an index behind temp 10"));
            // An empty difference says that both programs give the same results, the depth
            // included.
            EXPECT_EQ(difference(declared, linked), "") << level << code;
        }
    }
}

// The opposite of the table above: here each link succeeds, and doubtful code is told in exactly
// one line. Silent rows are as important, because a warning for legal code would teach people to
// overlook them.
TEST(LegacyLink, WarnsOnceOfCodeThatMayBeMeant) {
    // Code and a regular expression; an empty one wants silence. Neighbours draw the border. A
    // LOAD of four components at byte 16 ends at 16 + 16 = 32 and is told where the block has 16
    // bytes, while one component at byte 28 of 32 ends at 32 and is silent. A shift by 33 is told,
    // and one by 31 is not. Where text has brackets, the pattern has dots: 'l.0..d' finds
    // 'l[0].d'.
    const std::pair<const char*, const char*> rows[] = {
        {"MOV t1, pair\n ADD t1, pair, 1.0", "reads component z of 'pair', which has 2"},
        {"MUL t1, a, u", "reads component z of 'u', which has 2"},
        {"DP3 t1, a, u", "reads component z of 'u', which has 2"},
        {"NORM t1, u", "NORM .* reads component z of 'u', which has 2"},
        {"NORM t1.xy, u\n MOV t1.zw, a", ""},
        {"MOV t1, a\n JMP.L end, pair, 0.5\n MOV t1, a.y\n end:",
         "JMP .* reads component z of 'pair', which has 2"},
        {"MOV t1, a\n JMP.L end, pair.xyyy, 0.5\n MOV t1, a.y\n end:", ""},
        {"ADD t1, t5, t6", "reads temp 5, to which nothing writes"},
        {"variable float4 lost = t7\n MOV t1, t7", "reads from 'lost' what nothing has written"},
        {"uniform int n\n MUL t1, a, n.x", "MUL .* the bits of an integer for a float: only I2F"},
        {"uniform int n\n MOV t1, a\n JMP.EQ end, a.x, n.x\n end:",
         "JMP .* the bits of an integer for a float"},
        {"uniform int n\n MOV t1, a\n JMP.L end, a.x, n.x.float\n end:",
         "JMP .* the bits of an integer for a float"},
        {"uniform int n\n MOV t1, a\n JMP.EQ end, n.x.float, 0.0\n end:",
         "JMP .* the bits of an integer for a float"},
        {"uniform int n\n MOV t1, a\n JMP.EQ end, a.x, n.x.float\n end:", ""},
        {"uniform int n\n MOV t1, a\n JMP.NE end, n.x.float, a.x\n end:", ""},
        {"MUL t1, a, 7u", "MUL .* the bits of an integer for a float"},
        {"MOV t1, 7u", "MOV .* the bits of an integer for a float"},
        {"MOV t1, -7", "MOV .* the bits of an integer for a float"},
        {"CMP.L i2.x, a.x, 0.5\n CMP.Z t1, i2.x, a\n CMP.NZ t1, i2.x, 1",
         "CMP .* the bits of an integer for a float"},
        {"CMP.L i2.x, a.x, 0.5\n SET.Z t1, i2.x, 3\n SET.NZ t1, i2.x, a",
         "SET .* the bits of an integer for a float"},
        {"MOV t1, a\n CMP.L i2.x, a.x, 0.5\n CMP.Z i3.x, i2.x, 4\n CMP.NZ i3.x, i2.x, 1.5",
         "CMP .* the bits of a float for an integer"},
        {"CMP.L i2.x, a.x, 0.5\n CMP.Z t1, i2.x, a\n CMP.NZ t1, i2.x, 2139095040u", ""},
        {"CMP.L i2.x, a.x, 0.5\n CMP.Z t1, i2.x, a\n CMP.NZ t1, i2.x, 0", ""},
        {"CMP.L i2.x, a.x, 0.5\n CMP.Z i3.x, i2.x, 4\n CMP.NZ i3.x, i2.x, 1\n I2F t1, i3.x", ""},
        {"MOV t1, 1065353216u", ""},
        {"MOV t1, a\n F2I i2.x, a.x\n ADD i2.x, i2.x, 1.5",
         "ADD .* a float for an integer: only F2I"},
        {"MOV t1, a\n MOV i2.x, 1.5", "MOV .* the bits of a float for an integer"},
        {"MOV t1, a\n F2I i2.x, a.x\n JMP.L end, i2.x, 1.5\n end:",
         "JMP .* a float for an integer"},
        {"LOAD t1, u.x, 0", "LOAD .* the bits of a float for an integer"},
        {"uniform uint p\n LOAD t1, p.x, 16.0", "LOAD .* the bits of a float for an integer"},
        {"output float4 other = t1\n MOV t1, a", "'gl_Position' and 'other' .* share a temp"},
        {"output matrix4x4 m = t5\n output float4 n = t6\n MOV t1, a", "'m' and 'n' .* share"},
        {"output float4 m[3] = t0\n MOV t1, a", "'gl_Position' and 'm' .* share a temp"},
        {"output float4 n = t7\n output float2 m[3] = t5\n MOV t7, a\n MOV t1, a",
         "'n' and 'm' .* share a temp"},
        {"output float4 n = t8\n output float2 m[3] = t5\n MOV t8, a\n MOV t1, a", ""},
        {"MOV t1, a\n function main() {\n MOV t1, a\n RET\n }",
         "never calls its function 'main': the code that runs lies in none"},
        {"uniform float k\n uniform float k\n MOV t1, a", "has two uniforms 'k'"},
        {"uniform uint #k flags(9)\n uniform uint #k flags(9)\n MOV t1, a", ""},
        {"uniform uint #k flags(1)\n uniform uint #k flags(1)\n MOV t1, a", "two uniforms '#k'"},
        {"MOV t2.y, a\n MUL t1, a, t2.x", "reads a component of temp 2, to which nothing writes"},
        {"F2I t2, a\n MUL t1, a, t2", "the integers in temp 2 for floats: only I2F converts"},
        {"F2I i2, a\n I2F i3, i2\n MOV t1, a\n ADD i4, i3, 1",
         "the floats in temp 3 for integers: only F2I converts"},
        {"F2I i2, a\n I2F t3, i2\n MOV t2, 0.0\n MAX t1, t3, t2", ""},
        {"MOV t2, 0.0\n MAX t3, a, t2\n F2I i2, a\n I2F t4, i2\n ADD t1, t3, t4", ""},
        {"MOV i2.x, 0\n MOV t1, a\n again:\n JMP.GE end, i2.x, 4\n MUL t1, t1, t2.x\n"
         "ADD i2.x, i2.x, 1\n JMP again\n end:",
         "the integers in temp 2 for floats"},
        {"F2I i3, a\n POPCOUNT i2, i3\n MUL t1, a, t2", "the integers in temp 2 for floats"},
        {"uniform uint n\n SUB u2.x, 1597463007u, n.x\n MUL t1, a, t2.x", ""},
        {"uniform uint n\n SUB u2.x, 99u, n.x\n MUL t1, a, t2.x", "the integers in temp 2 for"},
        {"uniform isampler2D n\n TEXLD i2, n, pair\n MUL t1, a, t2", "the integers in temp 2"},
        {"uniform isampler2D n\n TEXLD t1, n, pair", "reads integers through 'n' into a target of"},
        {"uniform isampler2D n\n TEXLD i2, n, pair\n I2F t1, i2", ""},
        {"F2I i2, a\n TEXLD t1, s, t2.xy", "the integers in temp 2 for floats"},
        {"F2I i2, a\n TEXLOD s, t2.x\n TEXLD t1, s, pair", "the integers in temp 2 for floats"},
        {"MOV t2, a\n TEXLOD s, t2.x\n TEXLD t1, s, pair", ""},
        {"SET.L i2, a, 1.0\n MUL t1, a, t2", "the integers in temp 2 for floats"},
        {"F2I i2, a\n AND_BITWISE i2, i2, 255\n MUL t1, a, t2",
         "the integers in temp 2 for floats"},
        {"F2I i2, a\n RSHIFT i3, i2, 24\n MUL t1, a, t3", "the integers in temp 3 for floats"},
        {"MOV i2, a\n AND_BITWISE i2, i2, 8388608u\n RSHIFT i3, i2, 8\n MUL t1, t2, t3", ""},
        {"F2I i2, a\n RSHIFT i2, i2, 9\n OR_BITWISE i2, i2, 1065353216u\n MUL t1, a, t2", ""},
        {"F2I i2, a\n MUL i2, i2, 3\n I2F t1, i2", ""},
        {"F2I i2, a\n MOV t3, t2\n MUL t1, a, t3", ""},
        {"SIN i2, a\n MOV t1, t2", "SIN .* has the format of integers, and computes floats"},
        {"F2I i2, a\n LSHIFT i2, i2, 1.0\n I2F t1, i2", "LSHIFT .* a float for an integer"},
        {"uniform float p\n LOAD t1, p.x.uint, 0", "LOAD .* the bits of a float for an integer"},
        {"output int4 n = t5\n MUL t5, a, a\n MOV t1, a", "writes floats to its output 'n'"},
        {"output int4 n = t5\n MOV t5, a\n MOV t1, a", "writes floats to its output 'n'"},
        {"output int4 n = t5\n MOV i5, a\n MOV t1, a", ""},
        {"SET t2, a, 1.0\n MOV t1, t2", "SET .* has sources, and no condition"},
        {"MUL.L t1, a, a", "MUL .* has a condition, which only JMP"},
        {"F2I i2.x, a.x\n MOV t3, a\n MOV t1, t3[i2.x]", "index behind temp 3, which is in no"},
        {"MOV t1, a\n BARRIER", "BARRIER in the vertex shader has nobody to wait for"},
        {"uniformblock B size(16) { float4 m offset(0) }\n LOAD t1, B, 16",
         "LOAD .* reaches to byte 32 of 'B', which has 16"},
        {"uniformblock B size(64) { float4 m offset(0) }\n LOAD t1, B, 30",
         "'B' at byte 30, where"},
        {"uniformblock B size(64) { float4 m offset(0) }\n LOAD t1, B, -16", "'B' at byte -16"},
        {"uniformblock B size(32) { float4 m offset(0) }\n LOAD t1, B, 0\n LOAD t2.w, B, 28", ""},
        {"uniformblock B size(32) { float4 m offset(0)  float4 n offset(16) }\n LOAD t1, B, 4",
         "LOAD .* begins at byte 4, within '.*m', and goes on behind it"},
        {"uniformblock B size(32) { float n offset(0)  float3 m offset(16) }\n MOV t1, a\n"
         "LOAD t1.xyz, B, 4",
         "LOAD .* begins at byte 4 of 'B', where no member lies"},
        {"uniformblock B size(32) { float3 m offset(0)  float n offset(12)  float4 l offset(16) }\n"
         "MOV t1, a\n LOAD t1.x, B, 12\n LOAD t1.y, B, 28",
         ""},
        {"uniformblock B size(32) { float3 m offset(0)  float n offset(12)  float o offset(16) }\n"
         "LOAD t1, B, 0\n LOAD t2.xy, B, 12",
         ""},
        {"uniform samplerCubic c\n TEXLD t1, c, pair",
         "TEXLD .* has 2 components of a coordinate for 'c', which takes 3"},
        {"uniform sampler2DArray l\n MOV t2.xy, pair\n TEXLD t1, l, t2.xy",
         "for 'l', which takes 3"},
        {"uniform sampler2DShadow d\n TEXLD t1, d, pair", "for 'd', which takes 3"},
        {"TEXLDP t1, s, pair", "for 's', which takes 3"},
        {"uniform sampler2DShadow d\n TEXLDPCF t1, d, pair", "TEXLDPCF .* for 'd', which takes 3"},
        {"TEXLDPCF t1, s, a", "TEXLDPCF .* the depth in 's', which is no shadow texture"},
        {"uniform sampler2DShadow d\n TEXLDPCF t1, d, a", ""},
        {"uniform sampler2DShadow d\n MOV t2.xyw, a\n TEXLDPCF t1, d, t2", ""},
        {"uniform sampler2DShadow d\n MOV t2.xyz, a\n TEXLDPCF t1, d, t2",
         "reads a component of temp 2, to which nothing writes"},
        {"MOV t2.xy, a\n TEXLD t1, s, t2", ""},
        // An offset leads from a vector of three to one of four.
        {"uniform struct l[2] { float3 d  float4 c }\n F2I i2.x, a.x\n MUL i2.x, i2.x, 2\n"
         "MOV t1, \"l[0].d\"[i2.x+1]",
         ""},
        {"uniform struct l[2] { float3 d  float4 c }\n MOV t1, \"l[0].d\"",
         "reads component w of 'l.0..d', which has 3"},
        {"uniform samplerCubic c\n TEXLD t1, c, a\n TEXLD t2, c, a.w", ""},
        {"TEXLD t1, s, pair.zwww", "TEXLD .* reads component z of the coordinate for 's', .* 2"},
        {"uniform sampler2DShadow d\n TEXGATHER 0, a.z\n TEXLD t1, d, pair", ""},
        {"MOV t1.xyz, a", "never writes some components of its output 'gl_Position'"},
        {"RET\n MOV t1, a", "MOV in 'main' of the vertex shader never runs"},
        {"MOV t1, a\n JMP.L more, a.x, 0.5\n RET\n more:\n MOV t1, a.y", ""},
        {"MOV t1, a\n RET\n function f() {\n RET\n }", ""},
        {"MOV t1, a\n RET\n JMP end\n end:\n RET", ""},
        {"MOV t1, a\n RET\n JMP end\n end:\n MOV t1, a", "MOV in 'main' .* never runs"},
        {"MOV i2.x, 0\n F2I i3.x, a.x\n ADD i2.x, i2.x, i3.x\n MOV t1, a\n"
         "JMP.L end, t2.x, 0.5\n end:",
         "the integers in temp 2 for floats"},
        {"MOV t2, 0.0\n ADD t2, t2, a\n MOV t1, t2", ""},
        {"function f(in t5, out t6) {\n MOV t6, t5\n RET\n }\n CALL f\n MOV t1, t6",
         "calls 'f', and nothing writes its argument in temp 5"},
        {"uniformblock B size(0) { float4 m offset(0) }\n LOAD t1, B, 0", "'B' .* has no byteSize"},
        {"uniformblock B size(32) { float4 m offset(0)  float n offset(4) }\n LOAD t1, B, 0",
         "'B' .* has members that overlap"},
        {"uniformblock B size(32) { float3 m offset(0)  float n offset(12) }\n LOAD t1, B, 0", ""},
        {"uniformblock B size(32) { float4 m offset(0)  float4 m offset(16) }\n LOAD t1, B, 0",
         "the uniform block 'B' .* has two members of one name"},
        {"storageblock S size(32) { float4 m offset(0)  float4 m offset(16) }\n LOAD t1, S, 0",
         "the storage block 'S' .* has two members of one name"},
        {"MOV i2, a\n AND_BITWISE i2, a, i2\n ADD t3, a, 0u\n MOV t1, t3", ""},
        {"MOV t1, pair.xyyy\n MUL t2.xy, pair, u\n ADD t1.xy, t1, t2\n DP2 t1.x, pair, u", ""},
        {"variable float4 all[2] = t7\n F2I i2.x, a.x\n MOV all[i2.x], a\n MOV t1, t8", ""},
        {"variable float4 all[2] = t7\n F2I i2.x, a.x\n MOV all[i2.x], a\n ADD t1, t8, t9",
         "reads temp 9, to which nothing writes"},
        {"again:\n JMP.GE end, t2.x, a.x\n ADD t2.x, t2.x, 1.0\n JMP again\n end:\n MOV t1, a",
         "reads temp 2 before it is written"},
        // So is an index, whatever becomes of the element.
        {"uniform float4 k[4]\n MOV t1, a\n again:\n ADD t1, t1, k[i2.x]\n ADD i2.x, i2.x, 1\n"
         "JMP.L again, i2.x, 4",
         "reads temp 2 before it is written"},
        {"uniform float4 k[4]\n MOV t3, k[i2.x]\n F2I i2.x, a.x\n ADD t1, t3, k[i2.x]",
         "reads temp 2 before it is written"},
        {"variable float4 own[2] = t7\n MOV t7, a\n MOV t8, a\n MOV own[i2.x], a\n"
         "F2I i2.x, a.x\n MOV t1, own[i2.x]",
         "reads temp 2 before it is written"},
        {"uniform float4 k[4]\n MOV t1, a\n MOV i3.x, 0\n again:\n JMP.Z first, i3.x\n"
         "ADD t1, t1, k[i2.x]\n first:\n F2I i2.x, t1.x\n ADD i3.x, i3.x, 1\n"
         "JMP.L again, i3.x, 4",
         ""},
        {"F2I i3.x, a.x\n BITRANGE i4.x, i2.x, 4\n BITEXTRACT i5.x, i3.x\n MOV i2.x, i5.x\n"
         "I2F t1, i2.x",
         "reads temp 2 before it is written"},
        {"MOV t1, a\n JMP.L on, a.x, 0.5\n MOV t1, t2\n on: MUL t2, a, a\n ADD t1, t1, t2",
         "reads temp 2 before it is written"},
        {"MOV t1, a\n again:\n JMP.L on, a.x, 0.5\n MOV t1, t2\n on: MUL t2, a, a\n"
         "JMP.L again, t1.x, 4.0",
         ""},
        {"MOV t2.x, 0.0\n MOV t1, a\n again:\n JMP.GE end, t2.x, a.x\n ADD t1, t1, a\n"
         "ADD t2.y, a.x, 1.0\n JMP again\n end:",
         "closes a loop whose test always finds the same"},
        {"MOV t2.x, 0.0\n MOV t1, a\n again:\n ADD t1, t1, a\n JMP.L again, t2.x, 4.0",
         "closes a loop whose test always finds the same"},
        {"MOV t2.x, 0.0\n MOV t1, a\n again:\n JMP.GE end, t2.x, a.x\n ADD t1, t1, a\n"
         "JMP.G end, t1.x, 4.0\n JMP again\n end:",
         ""},
        {"MOV t1, a\n again:\n JMP.GE end, u.x, a.x\n ADD t1, t1, a\n JMP again\n end:", ""},
        {"MOV t3.x, a.x\n MOV t1, a\n again:\n JMP.GE end, t3.x, 0.5\n ADD t1, t1, a\n"
         "JMP.L end, t3.x, 0.5\n MUL t1, t1, a\n JMP again\n end:",
         ""},
        // The inner loop also ends by going on with the outer one.
        {"MOV t3.xy, a.xy\n MOV t1, a\n outer:\n ADD t3.y, t3.y, 1.0\n JMP.GE end, t3.y, 9.0\n"
         "MOV t2.x, 0.0\n inner:\n JMP.GE end, t3.x, 0.5\n ADD t1, t1, a\n"
         "ADD t2.x, t2.x, 1.0\n JMP.GE outer, t2.x, 4.0\n JMP inner\n end:",
         ""},
        {"MOV t3.xy, a.xy\n MOV t1, a\n outer:\n ADD t3.y, t3.y, 1.0\n JMP.L on, t3.y, 9.0\n"
         "RET\n on:\n MOV t2.x, 0.0\n inner:\n ADD t1, t1, a\n ADD t2.x, t2.x, 1.0\n"
         "JMP.GE outer, t2.x, 4.0\n JMP inner",
         ""},
        {"variable float4 sum = t7\n MOV t2.x, 0.0\n again:\n JMP.GE end, t2.x, a.x\n"
         "ADD t7, t7, a\n ADD t2.x, t2.x, 1.0\n JMP again\n end:\n ADD t7, t7, a\n MOV t1, t7",
         "reads 'sum' before it is written"},
        {"MOV t1, a\n MOV t3.x, 0.0\n again:\n JMP.Z first, t3.x\n ADD t1, t1, t2\n first:\n"
         "MUL t2, a, a\n ADD t3.x, t3.x, 1.0\n JMP.L again, t3.x, 4.0",
         ""},
        {"MOV t2.x, 0.0\n MOV t1, a\n again:\n ADD t1, t1, a\n ADD t2.x, t2.x, 0.0\n"
         "JMP.L again, t2.x, 4.0",
         "closes a loop whose test always finds the same"},
        {"function f(out t5) {\n MOV t5, a\n RET\n }\n MOV t1, t5",
         "reads temp 5, a result of 'f', which it never calls"},
        {"function f(out t5) {\n MOV t5, a\n MUL t5, t5, a\n RET\n }\n MOV t1, a", ""},
        {"function f(out t5) {\n MOV t5, a\n RET\n }\n MOV t5, u.xyxy\n MOV t1, t5", ""},
        {"uniform float4 all[8]\n F2I i2.x, a\n MUL i2.x, i2.x, 16\n ADD t1, a, all[i2.x]",
         "index for 'all' that counts in steps of 16, and there are 8"},
        {"variable float4 own[4] = t5\n MOV t5, a\n MOV i2.x, 4\n MOV temp(5+i2.x), a\n"
         "MOV t1, t5",
         "MOV .* writes register 4 of 'own', which has 4"},
        {"uniform float4 some[3]\n MOV t1, a\n JMP.L on, a.x, 5.0\n MOV i2.x, 5\n"
         "ADD t1, a, some[i2.x]\n on:",
         ""},
        {"uniformblock B size(32) { float4 m offset(0) }\n MOV t1, a\n JMP.L on, a.x, 5.0\n"
         "LOAD t1, B, 32\n F2I i2, a\n MOD i2, i2, 0\n LSHIFT i2, i2, 32\n I2F t1, i2\n on:",
         ""},
        {"variable float4 own[4] = t5\n MOV t5, a\n F2I i2.x, a\n MUL i2.x, i2.x, 16\n"
         "ADD t1, a, temp(5+i2.x)",
         "index for 'own' that counts in steps of 16, and there are 4"},
        {"attribute float4 list[3]\n MOV i2.x, 3\n MOV t1, list[i2.x]",
         "MOV .* reads register 3 of 'list', which has 3"},
        {"uniform matrix4x4 all[2]\n F2I i2.x, a\n LSHIFT i2.x, i2.x, 2\n ADD t1, a, all[i2.x]",
         ""},
        {"TEXBIAS s, 1.0\n TEXLD t1, s, a", "TEXBIAS .* compares neighbours"},
        {"MOV t1, a\n MOV i2.x, 0\n again:\n JMP.L on, a.x, 0.5\n ADD t5, t5, a\n on:\n"
         "ADD i2.x, i2.x, 1\n JMP.L again, i2.x, 4\n ADD t1, t1, t5\n MOV t5, a\n"
         "ADD t1, t1, t5",
         "reads temp 5 before it is written"},
        {"MOV t1, a\n MOV i2.x, 0\n again:\n JMP.L on, a.x, 0.5\n ADD t1, t5, a\n on:\n"
         "MOV t5, a\n ADD i2.x, i2.x, 1\n JMP.L again, i2.x, 4",
         ""},
        {"MOV t1, temp(3+2)", "reads temp 5, to which nothing writes"},
        {"MOV temp(3+2), a\n MOV t1, temp(3+2)", ""},
        {"CALL f\n MUL t1, t5, a\n function f() {\n MUL t5, a, a\n RET\n }", ""},
        {"CALL f\n MOV t1, a\n function f() {\n RET\n MUL t5, a, a\n }",
         "MUL in 'f' of the vertex shader never runs"},
        {"CALL f\n MOV t1, a\n function f() {\n JMP.L out, a.x, 0.5\n RET\n out:\n"
         "MUL t5, a, a\n RET\n }",
         ""},
        {"MOV t1, a\n F2I i2, a\n AND_BITWISE t3, i2, 3",
         "AND_BITWISE .* has the format of floats, and computes integers"},
        {"uniformblock B size(16) { float4 m offset(0) }\n MOV t1, B.x",
         "MOV .* takes the address of 'B' for a vector"},
        {"uniformblock B size(16) { float4 m offset(0) }\n MOV u2.x, B.x\n LOAD t1, u2.x, 0", ""},
        {"uniformblock B size(16) { float4 m offset(0) }\n I2F t1, B.x",
         "I2F .* takes the address of 'B' for a value"},
        {"uniformblock B size(16) { float4 m offset(0) }\n MOV t1, a\n JMP.L end, B.x, 16u\n end:",
         "JMP .* takes the address of 'B' for a value"},
        {"uniformblock B size(16) { float4 m offset(0) }\n MOV t1, a\n JMP.EQ end, B.x, 0u\n end:",
         ""},
        {"uniformblock B size(16) { float4 m offset(0) }\n LOAD t1, B.y, 0",
         "LOAD .* reads component y of 'B', which has 1"},
        {"output float gl_Depth = t5\n MOV t5.x, a.x\n MOV t1, a",
         "'gl_Depth', which only a fragment shader has"},
        {"output float gl_TessLevelOuter = t5\n MOV t5.x, a.x\n MOV t1, a",
         "'gl_TessLevelOuter', which only a tessellation control shader has"},
        {"output float gl_FrontFacing = t5\n MOV t5.x, a.x\n MOV t1, a",
         "'gl_FrontFacing', which is an input"},
        {"output float gl_Deep = t5\n MOV t5.x, a.x\n MOV t1, a",
         "'gl_Deep', and no built-in one is called so"},
        {"function f(in t5, out t6) {\n MOV t6, t5\n RET\n }\n MOV t1, a", ""},
        {"function f(in t5) {\n MUL t5, t5, 2.0\n RET\n }\n MOV t5, a\n CALL f\n MOV t1, t5",
         "argument of 'f' in temp 5 .* ztARGUMENT_IN, and read behind the call"},
        {"function f(out t5, out t6) {\n MOV t6, t5\n RET\n }\n MOV t5, a\n CALL f\n MOV t1, t6",
         "argument of 'f' in temp 5 .* ztARGUMENT_OUT, which it only reads"},
        {"function f(in t5, out t6) {\n ADD t5, t5, 1.0\n MOV t6, t5\n RET\n }\n MOV t5, a\n"
         "CALL f\n MOV t7, t6\n MOV t5, t7\n ADD t5, t5, a\n CALL f\n MOV t1, t6",
         ""},
        {"function f(in t5, out t6.x) {\n ADD t6.x, t5.x, 1.0\n RET\n }\n MOV t5, a\n CALL f\n"
         "MUL t1, a, t6",
         "reads a component of temp 6, to which nothing writes"},
        {"function f(in t5, out t6) {\n MUL t6, t5, 2.0\n RET\n }\n CALL f\n MOV t5, a\n"
         "MOV t1, t6",
         "reads temp 5 before it is written"},
        {"function f(in t5, out t6) {\n MUL t6, t5, 2.0\n RET\n }\n MOV t5.xyz, a\n CALL f\n"
         "MOV t1, t6",
         "calls 'f', and nothing writes a component of its argument in temp 5"},
        {"function f(in t5, out t6.xyz) {\n MUL t6.xyz, t5, 2.0\n RET\n }\n MOV t5.xyz, a\n"
         "CALL f\n MOV t1, t6.xyzz",
         ""},
        {"function f(in t5.xyz, out t6) {\n MUL t6, t5, 2.0\n RET\n }\n MOV t5, a\n CALL f\n"
         "MOV t1, t6",
         "'f' .* reads more components of its argument in temp 5 than ztFUNCTION_AddArgument"},
        {"function f(inout t5.xyz) {\n MUL t5, t5, 2.0\n RET\n }\n MOV t5, a\n CALL f\n"
         "MOV t1, t5",
         "'f' .* reads more components of its argument in temp 5 than ztFUNCTION_AddArgument"},
        {"function f(in t5.x, out t6) {\n MUL t6, a, t5.xxxx\n RET\n }\n MOV t5.y, a\n CALL f\n"
         "MOV t1, t6",
         "calls 'f', and nothing writes a component of its argument in temp 5"},
        {"function f(in t5.x, out t6) {\n MUL t6, a, t5.yyyy\n RET\n }\n MOV t5.x, a\n CALL f\n"
         "MOV t1, t6",
         "reads a component of temp 5, to which nothing writes"},
        // What t7 holds may be in vain, as it is used again.
        {"function f(in t5.x, out t6) {\n POW t7.x, a.x, t5.y\n JMP.L on, a.x, 0.5\n MOV t7.x, a\n"
         "on:\n MUL t6, a, t7.x\n RET\n }\n MOV t5.x, a\n CALL f\n MOV t1, t6",
         "argument of 'f' in temp 5 .* is read in a component that ztFUNCTION_AddArgument"},
        {"function f(in t5.x, in t5.y, out t6) {\n MUL t6, a, t5.yyyy\n MUL t6, t6, t5.xxxx\n"
         "RET\n }\n MOV t5.xy, a\n CALL f\n MOV t1, t6",
         ""},
        // The function has a use of its own for the last component, and copies too much.
        {"function f(in t5.xyz, out t6) {\n MOV t5.w, 1.0\n MUL t6, t5, 2.0\n RET\n }\n"
         "MOV t5, a\n CALL f\n MOV t1, t6",
         ""},
        {"function f(in t5.xyz, out t6.xyz) {\n MOV t7, t5\n MUL t6.xyz, t7, 2.0\n RET\n }\n"
         "MOV t5, a\n CALL f\n MOV t1, t6.xyzz",
         ""},
        {"function f(in t5, out t6) {\n MUL t6, t6, t5\n RET\n }\n MOV t5, a\n CALL f\n"
         "MOV t1, t6",
         "argument of 'f' in temp 6 .* ztARGUMENT_OUT, which it reads before"},
        {"function f(out t5) {\n MOV t2.x, 0.0\n again:\n ADD t5, t5, a\n ADD t2.x, t2.x, 1.0\n"
         "JMP.L again, t2.x, 4.0\n RET\n }\n CALL f\n MOV t1, t5",
         "argument of 'f' in temp 5 .* ztARGUMENT_OUT, which it reads before"},
        {"function g(out t7) {\n MOV t7, a\n RET\n }\n function f(out t5) {\n CALL g\n"
         "ADD t2, t5, t7\n MOV t5, t2\n RET\n }\n CALL f\n MOV t1, t5",
         "argument of 'f' in temp 5 .* ztARGUMENT_OUT, which it reads before"},
        {"function g() {\n MOV t5, a\n RET\n }\n function f(out t5) {\n CALL g\n"
         "ADD t2, t5, a\n MOV t5, t2\n RET\n }\n CALL f\n MOV t1, t5",
         ""},
        {"function g(out t7) {\n MOV t7, a\n RET\n }\n function f(inout t5) {\n CALL g\n"
         "ADD t2, t5, t7\n MOV t5, t2\n RET\n }\n CALL f\n MOV t1, t5",
         "argument of 'f' in temp 5 .* ztARGUMENT_INOUT, and no caller gives it a value"},
        {"function f(out t5) {\n MOV t2.x, 0.0\n again:\n JMP.Z first, t2.x\n ADD t5, t5, a\n"
         "JMP on\n first:\n MOV t5, a\n on:\n ADD t2.x, t2.x, 1.0\n"
         "JMP.L again, t2.x, 4.0\n RET\n }\n CALL f\n MOV t1, t5",
         ""},
        {"CALL f\n MOV t1, t5\n RET\n function f(inout t5) {\n MUL t5, t5, 3.0\n RET\n }",
         "argument of 'f' in temp 5 .* ztARGUMENT_INOUT, and no caller gives it a value"},
        {"function f(inout t5) {\n MOV t2.x, 0.0\n again:\n ADD t5, t5, a\n ADD t2.x, t2.x, 1.0\n"
         "JMP.L again, t2.x, 4.0\n RET\n }\n CALL f\n MOV t1, t5",
         "argument of 'f' in temp 5 .* ztARGUMENT_INOUT, and no caller gives it a value"},
        {"MOV t5, a\n MOV i2.x, 0\n again: CALL f\n ADD i2.x, i2.x, 1\n JMP.L again, i2.x, 4\n"
         "MOV t1, t5\n RET\n function f(in t5) {\n MUL t5, t5, 3.0\n RET\n }",
         "argument of 'f' in temp 5 .* ztARGUMENT_IN, and read behind the call"},
        {"MOV t1, a\n CALL f\n JMP.L on, a.x, 0.5\n MUL t1, a, t5\n on: RET\n"
         "function f(in t5) {\n MUL t5, a, 3.0\n RET\n }",
         "argument of 'f' in temp 5 .* ztARGUMENT_IN, and read behind the call"},
        {"MOV t1, a\n MOV i2.x, 0\n MOV t5, a\n again: ADD t1, t1, t5\n CALL f\n CALL g\n"
         "ADD i2.x, i2.x, 1\n JMP.L again, i2.x, 4\n RET\n"
         "function f(in t5) {\n MUL t5, t5, 3.0\n RET\n }\n"
         "function g(out t6) {\n MOV t6, a\n RET\n }",
         "argument of 'f' in temp 5 .* ztARGUMENT_IN, and read behind the call"},
        {"MOV t1, a\n MOV i2.x, 0\n again: MOV t5, a\n ADD t1, t1, t5\n CALL f\n"
         "JMP.L on, a.x, 0.5\n ADD t1, t1, a\n on: ADD i2.x, i2.x, 1\n"
         "JMP.L again, i2.x, 4\n RET\n function f(in t5) {\n MUL t5, t5, 3.0\n RET\n }",
         ""},
        {"function f(in t5) {\n MUL t5, t5, 2.0\n RET\n }\n MOV t1, a", ""},
        {"uniformblock B size(16) { float4 m offset(0) }\n LOAD t1, B[1], 0",
         "LOAD .* address from register 1 of 'B', which has 1"},
        {"attribute int gl_VertexId\n I2F t1, gl_VertexId.x",
         "reads 'gl_VertexId', and no built-in input is called so"},
        {"output float gl_PointSize = t2\n MUL t3, a, 2.0\n MOV t1, t3",
         "never writes its output 'gl_PointSize'"},
        {"F2I i2, a\n DIV i3, i2, 0\n I2F t1, i3", "DIV .* divides integers by 0"},
        {"F2I i2, a\n LSHIFT i3, i2, 33\n I2F t1, i3", "LSHIFT .* shifts a word by 33"},
        {"F2I i2, a\n LSHIFT i3, i2, 31\n I2F t1, i3", ""},
        {"uniform sampler2D o\n TEXLOD o, 1.0\n TEXLD t1, s, pair.xyyy",
         "TEXLD .* names 's', and what modifies it names 'o'"},
        {"uniform sampler2D o[2]\n TEXLOD o[1], 1.0\n TEXLD t1, o[0], pair.xyyy",
         "TEXLD .* names element 0 of 'o', and what modifies it names element 1"},
        {"uniform sampler2D o[2]\n TEXLOD o[1], 1.0\n TEXLD t1, o[1], pair.xyyy", ""},
        {"uniform int n\n CONV t1, n.xxxx, float", "CONV .* from the ztSL_FORMAT 0, of floats"},
        {"uniform int n\n CONV t1, n.xxxx, int", ""},
        {"MOV t1, a\n STORE t1, 0u, 0u", "STORE .* takes 0 for its address"},
        {"uniformblock B size(32) { float4 m offset(0)  int4 n offset(16) }\n LOAD t2, B, 16\n"
         "MUL t1, a, t2",
         "the integers in temp 2 for floats"},
        {"uniformblock B size(32) { float4 m offset(0)  int4 n offset(16) }\n LOAD i2, B, 0\n"
         "I2F t1, i2",
         "the floats in temp 2 for integers"},
        {"uniformblock B size(32) { float4 m offset(0)  int4 n offset(16) }\n LOAD t2, B, 16\n"
         "I2F t2, i2\n LOAD i3, B, 0\n MUL t1, t3, t2",
         ""},
        {"uniformblock B size(16) { float3 m offset(0)  int n offset(12) }\n LOAD t2, B, 0\n"
         "I2F t2.w, i2\n MUL t1, a, t2",
         ""},
        {"MOV t1, a\n JMP.L end, a.x, 0.5\n on:\n JMP on\n end:", "JMP .* goes to itself"},
        {"MOV t1, a\n on:\n JMP.L on, a.x, 0.5", "JMP .* goes to itself"},
        {"MOV t1, a\n again:\n ADD t1, t1, a\n JMP again", "JMP .* closes a loop that nothing"},
        {"MOV t1, a\n again:\n ADD t1, t1, a\n JMP.G on, t1.x, 9.0\n JMP again\n on:", ""},
        {"MOV t1, a\n again:\n ADD t1, t1, a\n JMP.L more, t1.x, 9.0\n RET\n more:\n JMP again",
         ""},
        {"MOV t1, a, a", "MOV .* has two sources, and reads one"},
        {"MOV t1, a\n SET.AND t2.x, a.x, 1.0", "the ztSL_CONDITION 7, which tests the bits"},
        {"CROSS t2, a, a.yzxw\n MOV t1, t2", "CROSS .* writes w, and gives x, y and z"},
        {"CROSS t2.xyz, a, a.yzxw\n MOV t1, t2.xyzz", ""},
        {"attribute float gl_VertexID\n MUL t1, a, gl_VertexID.x",
         "MUL .* takes 'gl_VertexID' for a float: it is an integer"},
        {"attribute int4 gl_VertexID\n I2F t1, gl_VertexID",
         "I2F .* reads component y of 'gl_VertexID', which has 1"},
        {"attribute int gl_VertexID\n I2F t1, gl_VertexID.x", ""},
        {"output int gl_PointSize = t5\n MOV i5.x, 4\n MOV t1, a",
         "writes integers to its output 'gl_PointSize', which takes floats"},
        {"F2I i2, a\n TEXLD t1, s, i2.xyyy", "TEXLD .* has a coordinate of integers"},
        {"F2I i2, a\n TEXLD_U t1, s, i2.xyyy", ""},
        {"TEXLD t1, s.x, pair.xyyy", ""},  // a texture of one channel, read as grey
        {"MAX t1, a, 1e-38", ""},
        {"TEXLOD s, 3\n TEXLD t1, s, pair.xyyy", "TEXLOD .* gives an integer, and the coordinate"},
        {"TEXLOD s, 0\n TEXLD t1, s, pair.xyyy", ""},
        {"uniformblock u size(16) { float4 m offset(0) }\n MOV t1, a",
         "the vertex shader has a block and a uniform 'u'"},
        {"output float3 v = t5\n MOV t5, a\n MOV t1, a", "components to its output 'v' than the 3"},
        {"output float gl_PointSize = t5\n MOV i5.x, 4\n MOV t1, a",
         "writes integers to its output 'gl_PointSize', which is declared float"},
        {"output int4 n = t5\n MUL t5.xyz, a, a\n MOV t6, a\n MOV t5.w, t6.x\n MOV t1, a",
         "writes floats to its output 'n'"},
        {"MUL t1, a, 2.8e-45", "MUL .* the bits of an integer for a float"},
        {"MOV t1, a\n JMP.L end, a.x, 1.4e-45\n end:", "JMP .* an integer for a float"},
        {"uniform float4 k = (1.0, 2.8e-45, 1.0, 1.0)\n MUL t1, a, k",
         "'k' .* of type float4, and its value has the bits of integers"},
        {"CMP.L i2, a, 1.0\n MUL t1, a, t2", "the integers in temp 2 for floats"},
        {"CMP.L t2, a, 1.0\n MUL t1, a, t2", ""},
        {"uniform float4 k\n F2I i2.x, a.x\n MUL t1, a, k[i2.x]",
         "reads 'k' through an index, and it has one element"},
        {"uniform float4 k[1]\n F2I i2.x, a.x\n MUL t1, a, k[i2.x]", ""},
        {"function f(out t5) {\n MUL t6, a, a\n RET\n }\n CALL f\n MOV t1, t5",
         "reads temp 5, a result of 'f', which never writes it"},
        {"function f(out t5) {\n MUL t6, a, a\n RET\n }\n CALL f\n MOV t1, a", ""},
        {"MOV t7, a\n MOV i2.x, 0\n again: CALL f\n MOV t8, t5\n ADD t7, t7, t8\n"
         "ADD i2.x, i2.x, 1\n JMP.L again, i2.x, 4\n MOV t1, t7\n RET\n"
         "function f(out t5) {\n MUL t6, a, a\n RET\n }",
         "reads temp 5, a result of 'f', which never writes it"},
        {"MUL t1, a, t5\n CALL f\n ADD t1, t1, t5\n function f(out t5) {\n MOV t5, a\n RET\n }",
         "reads temp 5 before it is written"},
        {"CALL f\n MUL t1, a, t5\n CALL f\n function f(out t5) {\n MOV t5, a\n RET\n }", ""},
        // It does not matter where the function stands.
        {"function f(out t5) {\n MOV t5, a\n RET\n }\n MUL t1, a, t5\n CALL f\n ADD t1, t1, t5",
         "reads temp 5 before it is written"},
        {"function f() {\n MOV t5, a\n RET\n }\n MUL t1, a, t5\n CALL f\n ADD t1, t1, t5",
         "reads temp 5 before it is written"},
        {"function f(out t5) {\n MOV t5, a\n RET\n }\n CALL f\n MUL t1, a, t5", ""},
        {"CALL f\n MOV t5, a\n MOV t1, t6\n"
         "function f(in t5, out t6) {\n ADD t5, t5, a\n MUL t6, t5, 2.0\n RET\n }",
         "reads temp 5 before it is written"},
        {"function f(in t5, out t6) {\n ADD t5, t5, a\n MUL t6, t5, 2.0\n RET\n }\n"
         "CALL f\n MOV t5, a\n MOV t1, t6",
         "reads temp 5 before it is written"},
        // It needs nothing of its argument.
        {"CALL f\n MOV t1, t6\n"
         "function f(in t5, out t6) {\n MOV t5, a\n MUL t6, t5, 2.0\n RET\n }",
         ""},
        // What a function reads on some ways alone may have no value yet.
        {"MOV t5, t2\n CALL f\n MOV t2, t5\n MOV t1, t2\n"
         "function f(inout t5) {\n ADD t5, t5, a\n RET\n }",
         "reads temp 2 before it is written"},
        {"MOV t5, t2\n CALL f\n MOV t2, t5\n MOV t1, t2\n"
         "function f(inout t5) {\n JMP.L first, a.x, 1.0\n ADD t5, t5, a\n RET\n first:\n"
         "MOV t5, a\n RET\n }",
         ""},
        {"MOV t5, t2\n CALL f\n MOV t2, t5\n MOV t1, t2\n"
         "function f(out t5) {\n ADD t5, a, a\n RET\n }",
         ""},
        {"CALL f\n MOV t1, t6\n function f(inout t5, out t6) {\n MUL t6, t5, 2.0\n RET\n }",
         "nothing writes its argument in temp 5"},
        // What the first call makes, a later one reads.
        {"MOV t2.x, 0.0\n CALL g\n MOV t1, t6\n CALL g\n ADD t1, t1, t6\n"
         "function g(out t6) {\n JMP.EQ make, t2.x, 0.0\n MUL t6, t5, 2.0\n RET\n"
         "make:\n CALL f\n MOV t2.x, 1.0\n MUL t6, t5, 2.0\n RET\n }\n"
         "function f() {\n MOV t5, a\n RET\n }",
         ""},
        {"MOV t2.x, 0.0\n CALL g\n MOV t1, t6\n CALL g\n ADD t1, t1, t6\n"
         "function g(out t6) {\n JMP.EQ make, t2.x, 0.0\n MUL t6, t5, 2.0\n RET\n"
         "make:\n MOV t5, a\n MOV t2.x, 1.0\n MUL t6, t5, 2.0\n RET\n }",
         ""},
        {"MOV t1, a\n MOV t3.x, 0.0\n again:\n JMP.Z first, t3.x\n ADD t1, t1, t5\n first:\n"
         "CALL f\n ADD t3.x, t3.x, 1.0\n JMP.L again, t3.x, 4.0\n"
         "function f(out t5) {\n MOV t5, a\n RET\n }",
         ""},
        {"MOV t5.xyz, 0.0\n MOV t3.x, 0.0\n again:\n JMP.GE end, t3.x, a.x\n ADD t5, t5, a\n"
         "ADD t3.x, t3.x, 1.0\n JMP again\n end:\n CALL f\n MOV t1, t5\n"
         "function f() {\n MUL t5, t5, 0.5\n RET\n }",
         "reads temp 5 before it is written"},
        {"MOV t3.x, 0.0\n again:\n CALL f\n JMP.GE end, t3.x, a.x\n ADD t5, t5, a\n"
         "ADD t3.x, t3.x, 1.0\n JMP again\n end:\n CALL f\n MOV t1, t5\n"
         "function f() {\n MOV t5, a\n RET\n }",
         ""},
        {"variable float4 one = t7\n F2I i2.x, a.x\n MOV t7, a\n MOV t8, a\n MOV t1, t7[i2.x]",
         "index behind temp 7, and its variable 'one' has one element"},
        {"variable float4 one[1] = t7\n F2I i2.x, a.x\n MOV t7, a\n MOV t1, t7[i2.x]", ""},
        {"MOV t2.x, 0.0\n MOV t1, a\n again:\n JMP.GE end, t2.x, a.x\n CALL f\n JMP again\n"
         "end:\n function f() {\n ADD t1, t1, a\n RET\n }",
         "closes a loop whose test always finds the same"},
        {"MOV t2.x, 0.0\n MOV t1, a\n again:\n JMP.GE end, t2.x, a.x\n CALL f\n JMP again\n"
         "end:\n function f() {\n ADD t1, t1, a\n ADD t2.x, t2.x, 1.0\n RET\n }",
         ""},
        {"MOV t2.x, 0.0\n MOV t1, a\n again:\n JMP.GE end, t2.x, a.x\n CALL f\n JMP again\n"
         "end:\n function f() {\n CALL g\n RET\n }\n function g() {\n ADD t1, t1, a\n RET\n }",
         "closes a loop whose test always finds the same"},
        {"MOV t2.x, 0.0\n MOV t1, a\n again:\n JMP.GE end, t2.x, a.x\n CALL f\n JMP again\n"
         "end:\n function f() {\n CALL g\n RET\n }\n"
         "function g() {\n ADD t1, t1, a\n ADD t2.x, t2.x, 1.0\n RET\n }",
         ""},
        {"MOV t1, a\n again:\n MOV t2.x, 0.0\n JMP.GE end, t2.x, a.x\n ADD t1, t1, a\n"
         "ADD t2.x, t2.x, 1.0\n JMP again\n end:",
         "closes a loop whose test always finds the same"},
        {"MOV t1, a\n MOV t3.x, 0.0\n outer:\n MOV t2.x, 0.0\n inner:\n JMP.GE next, t2.x, a.x\n"
         "ADD t1, t1, a\n ADD t2.x, t2.x, 1.0\n JMP inner\n next:\n ADD t3.x, t3.x, 1.0\n"
         "JMP.L outer, t3.x, 4.0",
         ""},
        {"MOV t1, a\n again:\n MOV t2.x, 0.0\n JMP.Z end, t2.x\n ADD t1, t1, a\n JMP again\n end:",
         ""},
        {"MOV t1, a\n again:\n MOV i2.x, 0\n JMP.L on, a.x, 0.5\n ADD t1, t1, a\n on:\n"
         "ADD i2.x, i2.x, 1\n JMP.L again, i2.x, 5",
         "closes a loop whose test always finds the same"},
        {"MOV t1, a\n MOV i2.x, 0\n again:\n ADD t1, t1, a\n ADD i3.x, i2.x, 1\n"
         "JMP.L again, i3.x, 5",
         "closes a loop whose test always finds the same"},
        {"MOV t1, a\n again:\n ADD t1, t1, a\n MOV i2.x, 0\n JMP.NZ again, i2.x", ""},
        {"MOV t1, a\n again:\n MOV i2.x, 0\n ADD t1, t1, a\n ADD i3.x, i2.x, 9\n"
         "MOV i2.x, i3.x\n JMP.L again, i2.x, 5",
         ""},
        {"MOV t1, a\n MOV i2.x, 0\n again:\n ADD t1, t1, a\n ADD i3.x, i2.x, 1\n MOV i2.x, i3.x\n"
         "JMP.L again, i3.x, 5",
         ""},
        {"MOV t1, a\n MOV i3.x, 0\n again:\n MOV i2.x, i3.x\n inner:\n ADD t1, t1, a\n"
         "ADD i2.x, i2.x, 1\n ADD i3.x, i3.x, 1\n JMP.L inner, i2.x, 5\n JMP.L again, i3.x, 9",
         ""},
        {"MOV t1, a\n F2I u2.x, a.x\n again:\n JMP.L end, u2.x, 0u\n ADD t1, t1, a\n"
         "SUB u2.x, u2.x, 1u\n JMP again\n end:",
         "closes a loop whose test always finds the same"},
        {"MOV t2.x, 0.0\n MOV t1, a\n again:\n JMP.L end, t2.x, a.x\n ADD t1, t1, a\n"
         "ADD t2.x, t2.x, 1.0\n JMP again\n end:",
         "closes a loop that counts away from its end"},
        {"MOV i2.x, 4\n MOV t1, a\n again:\n ADD t1, t1, a\n SUB i2.x, i2.x, 1\n"
         "JMP.L again, i2.x, 8",
         "closes a loop that counts away from its end"},
        {"MOV i2.x, 4\n MOV t1, a\n again:\n JMP.L end, i2.x, 0\n ADD t1, t1, a\n"
         "ADD i2.x, i2.x, -1\n JMP again\n end:",
         ""},
        {"MOV i2.xy, 1\n MOV t1, a\n again:\n ADD i2.x, i2.y, -1\n ADD i2.y, i2.y, 3\n"
         "ADD t1, t1, a\n JMP.L again, i2.x, 20",
         ""},
        // Behind 0 comes the greatest number.
        {"MOV u2.x, 4u\n MOV t1, a\n again:\n JMP.GE end, u2.x, 5u\n ADD t1, t1, a\n"
         "SUB u2.x, u2.x, 1u\n JMP again\n end:",
         ""},
        // What starts, steps and ends by constants is tried.
        {"MOV i2.x, 0\n MOV t1, a\n again:\n JMP.GE end, i2.x, 64\n ADD t1, t1, a\n"
         "LSHIFT i2.x, i2.x, 1\n JMP again\n end:",
         "closes a loop whose counter never comes to its end"},
        {"MOV i2.x, 1\n MOV t1, a\n again:\n JMP.GE end, i2.x, 64\n ADD t1, t1, a\n"
         "LSHIFT i2.x, i2.x, 1\n JMP again\n end:",
         ""},
        {"MOV i2.x, 64\n MOV t1, a\n again:\n ADD t1, t1, a\n RSHIFT i2.x, i2.x, 1\n"
         "JMP.GE again, i2.x, 0",
         "closes a loop whose counter never comes to its end"},
        {"MOV u2.x, 4u\n MOV t1, a\n again:\n JMP.LE end, u2.x, 0u\n ADD t1, t1, a\n"
         "ADD u2.x, u2.x, 1u\n JMP again\n end:",
         "closes a loop whose counter never comes to its end"},
        // A `continue`, with and without a jump around it.
        {"MOV i2.x, 0\n MOV t1, a\n again:\n JMP.GE end, i2.x, 4\n JMP.EQ again, i2.x, 2\n"
         "ADD t1, t1, a\n ADD i2.x, i2.x, 1\n JMP again\n end:",
         "JMP .* leads back to tests that find the same again"},
        {"MOV i2.x, 0\n MOV t1, a\n again:\n JMP.L in, i2.x, 4\n JMP end\n in:\n"
         "JMP.NE on, i2.x, 2\n JMP again\n on:\n ADD t1, t1, a\n ADD i2.x, i2.x, 1\n"
         "JMP again\n end:",
         "JMP .* leads back to tests that find the same again"},
        {"MOV i2.x, 0\n MOV t1, a\n again:\n JMP.GE end, i2.x, 4\n JMP.EQ next, i2.x, 2\n"
         "ADD t1, t1, a\n next:\n ADD i2.x, i2.x, 1\n JMP again\n end:",
         ""},
        {"MOV i2.x, 0\n MOV t1, a\n again:\n ADD i2.x, i2.x, 1\n JMP.GE end, i2.x, 4\n"
         "JMP.EQ again, i2.x, 2\n ADD t1, t1, a\n JMP again\n end:",
         ""},
        {"MOV t1, a\n JMP.NZ end, a.x, 1.0\n MOV t1, u.xyyy\n end:",
         "JMP .* has two sources, and its condition tests the first against 0"},
        {"MOV t1, a\n JMP.NZ end, a.x, 0.0\n MOV t1, u.xyyy\n end:", ""},
        // What is left at once, and a jump back that closes no loop.
        {"MOV t2, a\n MOV t1, a\n again:\n JMP.L end, t2.x, 0.5\n MOV t1, u.xyyy\n"
         "JMP.Z again, 1\n end:",
         ""},
        {"MOV t2, a\n JMP.L late, t2.x, 0.5\n early:\n MOV t1, a\n JMP.L end, t2.y, 0.5\n"
         "MOV t1, u.xyyy\n JMP end\n late:\n MOV t2.z, 1.0\n JMP early\n end:",
         ""},
        // The second part of a structure, or of a vector, has no value, and is copied in vain.
        {"MOV t5, a\n MOV t7, t5\n MOV t8, t6\n MOV t1, t7", ""},
        {"MOV t5, a\n MOV t7, t5\n MOV t8, t6\n MUL t1, t7, t8", "reads temp 6, to which nothing"},
        {"MOV t2.xy, a\n MOV t3, t2\n MOV t1, t3.xyxy", ""},
        {"MOV t2.xy, a\n MOV t3, t2\n MOV t1, t3.xyzx", "reads a component of temp 2, to which"},
        {"MOV t7, t5\n MOV t8, t7\n ADD t8, t8, a\n MOV t1, t8", "reads temp 5, to which nothing"},
        // So is what an output gets, unless main ends with it.
        {"MOV t1, a\n MOV t1, t5", "reads temp 5, to which nothing"},
        {"MOV t1, a\n MOV t1.xyz, t5\n function f() {\n RET\n }", "reads temp 5, to which nothing"},
        {"JMP.L other, a.x, 0.5\n MOV t1, t5\n JMP end\n other:\n MOV t1, a\n end:",
         "reads temp 5, to which nothing"},
        {"MOV t1, a\n MOV t1, t5\n JMP.L end, a.x, 0.5\n MUL t1, t1, a\n end:",
         "reads temp 5, to which nothing"},
        {"MOV t1, t5\n MOV t1, a", ""},
        {"MOV t1, t5\n JMP.L other, a.x, 0.5\n MOV t1, a.y\n JMP end\n other:\n MOV t1, a\n end:",
         ""},
        {"MOV t5.xyz, a\n MOV t1, a\n MOV t1, t5", ""},
        // The copy is read before its temp gets something else.
        {"MOV t2.xyw, a\n MUL t3, a, t2.x\n MOV t4, t3\n MUL t3, a, t2.z\n ADD t1, t4, t3",
         "reads a component of temp 2, to which nothing"},
        {"MOV t2.xyw, a\n MUL t3, a, t2.x\n MOV t4, t3\n MUL t3, a, t2.z\n MOV t3, a\n"
         "ADD t1, t4, t3",
         ""},
        {"MOV t3, t2\n ADD t2, a, 1.0\n ADD t1, t3, t2", "reads temp 2 before it is written"},
        {"MOV t3, t2\n ADD t2, a, 1.0\n MOV t3, a\n ADD t1, t3, t2", ""},
        // So is a sum of vectors that nobody reads whole.
        {"MOV t2.xy, a\n ADD t3, t2, 1.0\n MUL t3, a, t3\n MOV t1, t3.xyxy", ""},
        {"MOV t2.xy, a\n ADD t3, t2, 1.0\n MUL t3, a, t3\n MOV t1, t3.xyzx",
         "reads a component of temp 2, to which"},
        {"ADD t3, t2, 1.0\n MOV t1, a", "reads temp 2, to which nothing"},
        {"MOV t2.xy, a\n ADD t3, t2, 1.0\n MOV t2, a\n ADD t1, t2, t3.xyxy", ""},
        {"MOV t2.xy, a\n ADD t3, t2, 1.0\n MOV t2, a\n ADD t1, t2, t3.xyzx",
         "reads temp 2 before it is written"},
        {"function f(out t5, out t6) {\n MOV t5, a\n RET\n }\n CALL f\n MOV t7, t5\n"
         "MOV t8, t6\n MOV t1, t7",
         ""},
        {"function f(inout t5) {\n MUL t5, a, a\n RET\n }\n MOV t5, t7\n CALL f\n MOV t1, t5", ""},
        {"function f(out t5) {\n MOV t5, t7\n RET\n }\n CALL f\n MUL t1, a, t5",
         "reads temp 7, to which nothing"},
        {"MOV t1, a\n CMP.G temp.bool(2).hp.x, a.x, 0.5\n"
         "JMP.EQ end, temp.bool(2).hp.x, 1\n MOV t1, u.xyyy\n end:",
         "JMP .* compares the result of CMP with 1, and true is -1"},
        {"MOV t1, a\n CMP.G i2.x, a.x, 0.5\n JMP.EQ end, i2.x, 1\n MOV t1, u.xyyy\n end:", ""},
        {"MOV t1, a\n CMP.G temp.bool(2).hp.x, a.x, 0.5\n"
         "XOR_BITWISE temp.bool(2).hp.x, temp.bool(2).hp.x, 1\n JMP.Z end, temp.bool(2).hp.x\n"
         "MOV t1, u.xyyy\n end:",
         "XOR_BITWISE .* negates the result of CMP by 1, and true is -1"},
        {"MOV t1, a\n SET.G t2.x, a.x, 0.5\n"
         "XOR_BITWISE temp.bool(2).hp.x, temp.bool(2).hp.x, 1\n JMP.Z end, temp.bool(2).hp.x\n"
         "MOV t1, u.xyyy\n end:",
         "XOR_BITWISE .* negates what SET gives in the format of floats"},
        {"MOV t1, a\n CMP.G i2.x, a.x, 0.5\n JMP.NE end, i2.x, 0\n MOV t1, u.xyyy\n end:", ""},
        {"MOV t1, a\n SET.G i2.x, a.x, 0.5\n JMP.EQ end, i2.x, 1\n MOV t1, u.xyyy\n end:", ""},
        {"MOV t1, a\n CMP.G i2.x, a.x, 0.5\n SET.G i2.x, a.y, 0.5\n JMP.EQ end, i2.x, 1\n"
         "MOV t1, u.xyyy\n end:",
         ""},
        {"uniform sampler2DArray l\n MOV t2, a\n TEXLD t1, l, t2.xy",
         "has 2 components of a coordinate for 'l', which takes 3"},
        {"uniform sampler2DArray l\n MOV t2, a\n TEXLD t1, l, t2.xyz", ""},
        {"uniform sampler2DArray l\n MOV t2.xy, a\n MOV i2.z, 2\n TEXLD t1, l, t2.xyz",
         "the integers in temp 2 for floats"},
        {"uniform float4 all[9]\n uniform int n\n MOV t2.x, n.x.float\n ADD t1, a, all[t2.x]",
         "an integer for an index in temp 2, which is written in the format of floats"},
        {"uniform float4 all[9]\n uniform int n\n MOV i2.x, n.x.float\n ADD t1, a, all[t2.x]", ""},
        {"uniform float4 all[9]\n MOV t2.x, a.x\n ADD t1, a, all[t2.x]", ""},
        {"MOV t1, a\n MOV i2.x, 0\n JMP.GE end, i2.x, 4\n again:\n ADD t1, t1, a\n"
         "ADD i2.x, i2.x, 1\n JMP again\n end:",
         "closes a loop that nothing leaves"},
        {"MULHI t1, a, a", "MULHI .* has the format of floats, and computes integers"},
        {"STEP i2, a, a\n I2F t1, i2", "STEP .* the format of integers, and computes floats"},
        {"ABS i2, a\n I2F t1, i2", "ABS .* takes the bits of a float for an integer"},
        {"F2I i2, a\n ADD.SAT i2, i2, 1\n I2F t1, i2", "ADD .* saturates integers in vain"},
        {"ADD.SAT t1, a, a", ""},
        {"MOV t2, a\n CONV i2, t2, int\n I2F t1, i2", "the floats in temp 2 for integers"},
        {"SET.L t1, a, 1.0\n SET.GE t1, a, 2.0", "SET .* undoes the one before it"},
        {"SET.L t1, a, 1.0\n SET.GE t1, a, t1", ""},
        {"SET.Z t1, a\n SET.NZ t1, a, 2.0", "one of the two SET of a select .* has no value"},
        {"uniform sampler3D v\n MOV t2.xy, a\n TEXLD t1, v, t2.xy",
         "has 2 components .* for 'v', which takes 3"},
        {"uniform sampler3D v\n TEXLD t1, v, a.xyyy", ""},
        {"uniform sampler3D v\n MOV t2.xyz, a\n TEXLD t1, v, t2", ""},
        {"uniform sampler3D v\n TEXLD t1, v, a.xxyy\n TEXLD t1, v, a.x", ""},
        {"uniform samplerCubeArray c\n TEXLD t1, c, a.xyz", "has 3 .* for 'c', which takes 4"},
        {"storageblock S size(16) { float4 m offset(0) }\n MOV t1, a\n ADD u2.x, S.x, 4u\n"
         "STORE u2.x, u2.x, 4u",
         "STORE .* stores its own address"},
        {"storageblock S size(16) { float4 m offset(0) }\n MOV t1, a\n ADD u2.x, S.x, 4u\n"
         "STORE1 u2.x, u2.x, 4u",
         ""},
        {"storageblock S size(16) { float4 m offset(0) }\n attribute uint n\n MOV t1, a\n"
         "STORE1 u2.x, n.x, 4u",
         "STORE1 .* takes the input 'n' for an address"},
        // The second temp is a number first, and then an address that is made of it.
        {"storageblock S size(16) { float4 m offset(0) }\n F2I u4, a\n MUL u2.x, u4.x, 4u\n"
         "ADD u2.x, u2.x, S.x\n LOAD t1, u2.x, 0u\n MUL u3.x, u4.y, 4u\n STORE1 u3.x, u3.x, u2.x",
         "STORE1 .* takes temp 3 for an address, and it has that of no block"},
    };
    // One chip and one set of flags are enough here, as each row asks for the wording of a warning
    // and not for the code that comes out.
    useChip("full");
    for (const auto& [code, reason] : rows) {
        LegacyProgram program({kVertexHead + code});
        hepTestCaptureConsole();
        // Whatever is told, the link goes on. A row that is refused would belong in the test
        // before.
        EXPECT_EQ(program.link(kFlags), ztSTATUS_OK) << code;
        const std::string console = hepTestTakeConsole();
        // Each warning takes one line, so counting line breaks counts warnings. It also proves
        // that a mistake which is found at several instructions is told once.
        EXPECT_EQ(std::ranges::count(console, '\n'), *reason ? 1 : 0) << code << console;
        // An empty pattern is found in any text, so for the silent rows the count above is what
        // decides.
        EXPECT_TRUE(std::regex_search(console, std::regex(reason))) << code << console;
    }
    // Two instructions with the same fault, to see that the second one adds no line.
    LegacyProgram program({kVertexHead + "MOV t2, a\n MOV t3, a\n MOV t1, a"});
    // Instructions 0 and 1 are the MOVs to temps 2 and 3. With an empty enable they write no
    // component. The text form has no way to say this, so the field is cleared by hand. The third
    // MOV still writes the position.
    for (const uint32_t index : {0, 1}) program.shaders[0]->code[index].target.enable = 0;
    hepTestCaptureConsole();
    EXPECT_EQ(program.link(kFlags), ztSTATUS_OK);
    const std::string console = hepTestTakeConsole();
    // One line for both instructions.
    EXPECT_EQ(std::ranges::count(console, '\n'), 1) << console;
    EXPECT_NE(console.find("MOV in the vertex shader writes nothing"), console.npos) << console;

    // Fields with values that the text form does not give. Unlike the faults in the refusals
    // above, these leave a program that can still be linked, so a warning is wanted with
    // ztSTATUS_OK.
    const std::pair<void (*)(ztSHADER*), const char*> faults[] = {
        {[](ztSHADER* shader) { shader->code[0].opcode = ztSL_NOP; },
         "NOP in the vertex shader has a source, and does nothing"},
        {[](ztSHADER* shader) {
             // Instruction 1 is the F2I. Its source becomes the constant 2 in the format of a
             // bool, where the report expects 1 for true.
             tzc::sl::setSource(shader->code[1], 0, tzc::sl::constant(2, ztSL_BOOL));
         },
         "in the vertex shader takes 2 for a bool: true is 1"},
        {[](ztSHADER* shader) { shader->code[0].target.format = ztSL_UNORM8; },
         "MOV in the vertex shader has the ztSL_FORMAT 11, of which no shader has numbers"},
        {[](ztSHADER* shader) { shader->code[0].source[0].format = ztSL_UNORM8; },
         "MOV in the vertex shader has the ztSL_FORMAT 11, of which no shader has numbers"},
        {[](ztSHADER* shader) { shader->compilerVersion = 320; },
         "the vertex shader has the compilerVersion 320, which is no version"},
        {[](ztSHADER* shader) { shader->variables[0]->arrayLength = 99; },
         "an index behind temp 7, whose variable goes on to temp 105: the shader has"},
        {[](ztSHADER* shader) {
             // Cuts the link from a structure to its first member in all uniforms, as the loop
             // does not have to look for the structure that way.
             for (ztUNIFORM* uniform : tzc::uniformsOf(shader)) uniform->firstChild = -1;
         },
         "no uniform names the structure 'one' of the vertex shader as its parent"},
    };
    // The shader has a part for each fault: an indexed variable, a structure with one member, and
    // a first MOV that can be changed without harm to the others. `all` begins at temp 7, so a
    // length of 99 takes it to temp 7 + 99 - 1 = 105, the number in the expected text.
    for (const auto& [spoil, reason] : faults) {
        LegacyProgram spoilt(
            {kVertexHead +
             "variable float4 all[2] = t7\n uniform struct one { float4 member }\n"
             "MOV t10, a\n F2I i2.x, a.x\n MOV t7, a\n MOV t8, a\n MOV t1, all[i2.x]"});
        // The change comes after parsing, so the parser has no chance to refuse the value.
        spoil(spoilt.shaders[0].get());
        hepTestCaptureConsole();
        EXPECT_EQ(spoilt.link(kFlags), ztSTATUS_OK) << reason;
        // The text is searched for as it is, and not as a pattern. Other warnings may stand beside
        // it.
        EXPECT_THAT(hepTestTakeConsole(), testing::HasSubstr(reason));
    }
}

// NORM names four components here, and needs those that it writes.
TEST(LegacyLink, AnArgumentMayHaveFewerComponentsThanItsReaderNames) {
    useChip("full");
    // The two levels beside the legacy generator.
    for (const uint32_t level : {ztNURCG_NUR, ztNURCG_FULL_LINKER}) {
        // The extra flag is there for the call: the argument and its components matter as long as
        // `f` stays a function.
        const uint32_t flags = useLevel(level) | ztLINK_NO_INLINE;
        LegacyProgram program({kVertexHead +
                               "MOV t5.xy, a\n CALL f\n MOV t1, t6.xyyy\n RET\n"
                               "function f(in t5.xy, out t6.xy) {\n NORM t6.xy, t5\n RET\n }"});
        hepTestCaptureConsole();
        EXPECT_EQ(program.link(flags), ztSTATUS_OK);
        // Complete silence is wanted, and not just the absence of one warning.
        EXPECT_EQ(hepTestTakeConsole(), "");
    }
}

// Instructions are added through the interface, as a front end does, and the link is made with and
// without ztSHADER_Pack before it. The check of loops may not depend on what packing does.
TEST(LegacyLink, ChecksCodeThatNobodyHasPacked) {
    useChip("full");
    for (const bool isPacked : {false, true}) {
        LegacyProgram program({kVertexHead + "MOV t1, a"});
        // The raw pointer is for the calls of the C interface; the program keeps the shader.
        ztSHADER* shader = program.shaders[0].get();
        // The label is put where the next instruction will stand, behind the MOV of the text. So
        // the jump below goes back to the BARRIER.
        EXPECT_EQ(ztSHADER_AddLabel(shader, 0), ztSTATUS_OK);
        // Something between the label and the jump, so that the loop has a body and is not a jump
        // to itself, which has a warning of its own in the table above.
        EXPECT_EQ(ztSHADER_AddOpcode(shader, ztSL_BARRIER, 0, 0, 0, 0, 0), ztSTATUS_OK);
        // The jump goes back to label 0. No instruction between them leaves the loop, which is
        // what the warning says.
        EXPECT_EQ(ztSHADER_AddOpcodeConditional(shader, ztSL_JMP, 0, 0, 0), ztSTATUS_OK);
        // Packing is the one difference between the two rounds, so both have to give the same
        // warning.
        if (isPacked) {
            EXPECT_EQ(ztSHADER_Pack(shader), ztSTATUS_OK);
        }
        hepTestCaptureConsole();
        EXPECT_EQ(program.link(kFlags), ztSTATUS_OK);
        EXPECT_THAT(hepTestTakeConsole(), testing::HasSubstr("closes a loop that nothing leaves"));
    }
}

// The main code is added after the shader was packed: temp 5 gets 1, and `f` adds it to itself, so
// the position becomes 2 in all four components. The call has to find the function though it came
// later.
TEST(LegacyLink, PackedCodeMayStillGetCalls) {
    useChip("full");
    LegacyProgram program({kVertexHead + "function f(in t5, out t1) {\n ADD t1, t5, t5\n RET\n }"});
    ztSHADER* shader = program.shaders[0].get();
    // Packs the shader while it has nothing but the function. What comes after this has to be
    // taken in all the same.
    EXPECT_EQ(ztSHADER_Pack(shader), ztSTATUS_OK);
    // A MOV into temp 5, the argument of `f`. Its source is given by the next call, so the two
    // must stay together and in this order.
    EXPECT_EQ(
        ztSHADER_AddOpcode(shader, ztSL_MOV, 5, ztSL_ENABLE_XYZW, ztSL_FLOAT, ztPRECISION_HIGH, 0),
        ztSTATUS_OK);
    // Becomes the source of the instruction that was added last.
    EXPECT_EQ(ztSHADER_AddSourceConstant(shader, 1), ztSTATUS_OK);
    // The target of the call is the label of the function, read from the shader, because the text
    // does not choose its number.
    EXPECT_EQ(ztSHADER_AddOpcodeConditional(shader, ztSL_CALL, ztSL_ALWAYS,
                                            shader->functions[0]->label, 0),
              ztSTATUS_OK);
    hepTestCaptureConsole();
    EXPECT_EQ(program.link(kFlags), ztSTATUS_OK);
    // Silence shows that the check sees both the write of the argument and the write of the
    // position through the call.
    EXPECT_EQ(hepTestTakeConsole(), "");
}

// An output can be declared without a temp. The checks that compare ranges of temps, or look for
// writes, must treat that as a case of its own.
TEST(LegacyLink, AnOutputWithoutATempSharesNone) {
    useChip("full");
    LegacyProgram program(
        {"vertex\n attribute float4 a\n output matrix4x4 m = t5\n"
         "output float4 gl_Position = t1\n MOV t1, a"});
    // ztNO_TEMP is 0xffffffff, as a report above prints it. A matrix of four vectors from there
    // would end at 0xffffffff + 4, which wraps to 3 in 32 bits, and such a range could seem to
    // cover temp 1 of the position.
    program.shaders[0]->outputs[0]->tempIndex = ztNO_TEMP;
    hepTestCaptureConsole();
    // The legacy level is asked for here, and nothing may be told of the output, neither that it
    // shares a temp nor that it lacks one.
    EXPECT_EQ(program.link(useLevel(kLevels[0])), ztSTATUS_OK);
    EXPECT_EQ(std::string(hepTestTakeConsole()), "");

    // For a colour the same value is told, as is temp 99, to which no instruction writes. Both
    // link, and they have different texts, since in the first case no temp is given at all.
    for (const auto& [temp, reason] :
         {std::pair(ztNO_TEMP, "'color' of the fragment shader has no t"),
          {99u, "the fragment shader never writes its output 'color'"}}) {
        LegacyProgram colors(
            {kVertexHead + "MOV t1, a", "fragment\n output float4 color = t1\n MOV t1, 1.0"});
        // The shaders of a LegacyProgram are found by the number of their stage, so the fragment
        // shader has the same place whether or not the stages between are there.
        colors.shaders[ztHINTS_STAGE_FRAGMENT]->outputs[0]->tempIndex = temp;
        hepTestCaptureConsole();
        EXPECT_EQ(colors.link(kFlags), ztSTATUS_OK);
        EXPECT_THAT(hepTestTakeConsole(), testing::HasSubstr(reason));
    }
}

// Checks the description of blocks that a front end has filled in. One good program is spoilt in
// one field for each row, and the warning has to name what does not agree. Rows with an empty
// reason are unusual descriptions that are still right.
TEST(LegacyLink, WarnsOfABlockThatDoesNotListItsMembers) {
    useChip("full");
    // The change gets the block `B` and its second member `n`, a float4 at byte 16 of 32. With
    // offset 32 it would end at 48, and as a matrix of four vectors, 16 bytes apart, at 16 + 64 =
    // 80, both behind the 32 bytes. A float at byte 20 is legal; a pair there is not, as it needs
    // a multiple of 8.
    const std::pair<void (*)(ztUNIFORM_BLOCK*, ztUNIFORM*), const char*> ofUniforms[] = {
        {[](auto* block, auto*) { block->description.firstMember = -1; }, "names no firstMember"},
        {[](auto* block, auto*) { ++block->description.firstMember; }, "has another before it"},
        {[](auto* block, auto*) { block->auxHalf = 1; }, "element of an array, .* no prevBlock"},
        {[](auto*, auto* last) { last->category = ztUNIFORM_NORMAL; }, "of another category"},
        {[](auto*, auto* last) { last->blockIndex = 1; }, "a member with another blockIndex"},
        {[](auto*, auto* last) { last->parent = 0; }, "a member whose parent is not -1"},
        {[](auto*, auto* last) { last->offset = 32; }, "has members behind its byteSize"},
        {[](auto*, auto* last) { last->prevSibling = -1; }, "a member without a prevSibling"},
        {[](auto*, auto* last) { last->precision = 8; }, "precision 8 of '.*n' is no ztPRECISION"},
        {[](auto*, auto* last) { last->offset = -1; }, "has a member without an offset"},
        {[](auto*, auto* last) { last->type = ztTYPE_SAMPLER_2D; }, "a member that is no number"},
        {[](auto*, auto* last) { last->arrayLength = 2; }, "has an array without a stride"},
        {[](auto*, auto* last) { last->arrayDimCount = 1, last->arrayLength = 0; },
         "has an array of length 0"},
        {[](auto*, auto* last) { last->type = ztTYPE_FLOAT_2X2; }, "has a matrix without a stride"},
        {[](auto*, auto* last) { last->type = ztTYPE_FLOAT_2X2, last->vectorStride = 4; },
         "has a matrix whose vectors overlap"},
        {[](auto*, auto* last) { last->type = ztTYPE_FLOAT_2X2, last->vectorStride = 8; },
         "has a member that its layout places elsewhere"},
        {[](auto*, auto* last) { last->type = ztTYPE_FLOAT_4X4, last->vectorStride = 16; },
         "has members behind its byteSize"},
        {[](auto*, auto* last) { last->type = ztTYPE_FLOAT_X2, last->offset = 20; },
         "has a member that its layout places elsewhere"},
        {[](auto*, auto* last) { last->type = ztTYPE_FLOAT, last->offset = 20; }, ""},
        {[](auto* block, auto* last) {
             // A layout that packs vectors closely. The matrix is kept by rows, which makes four
             // vectors of two floats with 8 bytes each: 16 + 4 * 8 = 48, so the block is made just
             // long enough.
             block->storageKind = ztBLOCK_LAYOUT_STD430, block->byteSize = 48;
             // A distance of 8 would let the vectors overlap if they had four floats.
             last->type = ztTYPE_FLOAT_2X4, last->vectorStride = 8;
             // Row order is what turns the long vectors of the matrix into short ones. Without it
             // the distance of 8 would be wrong, and the row could not be silent.
             last->stageBits.isRowMajor = 1;
         },
         ""},
    };
    // The same for storage blocks, whose members are variables. The second member `team` has four
    // letters, and so have the names copied over it, which leaves the end of the string in its
    // place. "T.am" names the block `T`, which the program declares; there is no block `U`, so
    // "U.am" is a name like others.
    const std::pair<void (*)(ztSTORAGE_BLOCK*, ztVARIABLE*), const char*> ofVariables[] = {
        {[](auto* block, auto*) { block->description.firstMember = -1; }, "names no firstMember"},
        {[](auto*, auto* last) { std::memcpy(last->name, "T.am", 4); },
         "the name of another block"},
        {[](auto*, auto* last) { std::memcpy(last->name, "U.am", 4); }, ""},
        {[](auto*, auto* last) { last->ownerBlock = -1; }, "another blockIndex or ownerBlock"},
        {[](auto*, auto* last) { last->memoryOffset = 0; }, "has members that overlap"},
        {[](auto* block, auto*) { block->byteSize = 16; }, "has members behind its byteSize"},
        {[](auto* block, auto*) { block->blockFlags = ztBLOCK_FLAG_UNSIZED; },
         "has ztBLOCK_FLAG_UNSIZED, and no array without a length"},
        {[](auto* block, auto* last) {
             // A length of -1 stands for an array without a length. Such an array needs a distance
             // between its elements, because the size at run time is counted in them; here it has
             // none.
             last->arrayLength = -1;
             // With the flag in place, the missing stride is the one thing left to tell.
             block->blockFlags = ztBLOCK_FLAG_UNSIZED;
         },
         "ends in an array without a stride"},
        {[](auto*, auto* last) { last->memoryOffset = -1; }, "has a member without an offset"},
        {[](auto*, auto* last) { last->arrayLength = -1, last->arrayStride = 16; },
         "has no ztBLOCK_FLAG_UNSIZED"},
        {[](auto* block, auto* last) {
             // Array and stride are right, and the flag is missing.
             last->arrayLength = -1, last->arrayStride = 16;
             // A size of 0 does not replace the flag: the warning is the same as with the old
             // size.
             block->byteSize = 0;
         },
         "has no ztBLOCK_FLAG_UNSIZED"},
        {[](auto* block, auto* last) {
             // The full description of a block with an open end: length -1, a distance of 16 for a
             // float4, and the flag in the next line. With the three together nothing is told.
             last->arrayLength = -1, last->arrayStride = 16;
             block->blockFlags = ztBLOCK_FLAG_UNSIZED;
         },
         ""},
        {[](auto* block, auto* last) {
             // A float4 takes 16 bytes, so elements 4 bytes apart lie on each other.
             last->arrayLength = -1, last->arrayStride = 4;
             block->blockFlags = ztBLOCK_FLAG_UNSIZED;
         },
         "has an array whose elements overlap"},
    };
    // Runs one row for either kind of block. `blocks` and `members` are pointers to members of
    // ztSHADER and choose between uniformBlocks with uniforms, and storageBlocks with variables.
    // That is why the parameters are generic.
    const auto expectWarning = [](auto blocks, auto members, auto forget, const char* reason) {
        LegacyProgram program(
            {kVertexHead +
             "uniformblock B size(32) { float4 m offset(0)  float4 n offset(16) }\n"
             "storageblock S size(32) { float4 o offset(0)  float4 team[1] offset(16) }\n"
             "storageblock T size(16) { float4 q offset(0) }\n"
             "LOAD t1, B, 0"});
        ztSHADER* shader = program.shaders[0].get();
        // Each kind has the block under test in the first place, `B` or `S`. `T` stands behind `S`
        // and is there for its name.
        auto* block = (shader->*blocks)[0];
        // firstMember is an index into the members of the whole shader, so the member behind it is
        // the second one of this block. This holds because both tested blocks have two members,
        // declared one after the other.
        forget(block, (shader->*members)[block->description.firstMember + 1]);
        hepTestCaptureConsole();
        EXPECT_EQ(program.link(kFlags), ztSTATUS_OK);
        const std::string console = hepTestTakeConsole();
        // For a silent row the console must be empty, and for the others it must not be. How many
        // lines there are is left open.
        EXPECT_EQ(console.empty(), !*reason) << console;
        // An empty reason matches here in any case; the line above has decided.
        EXPECT_TRUE(std::regex_search(console, std::regex(reason))) << reason;
    };
    // Two loops are needed, as the functions in the two tables take different types.
    for (const auto& row : ofUniforms)
        expectWarning(&ztSHADER::uniformBlocks, &ztSHADER::uniforms, row.first, row.second);
    for (const auto& row : ofVariables)
        expectWarning(&ztSHADER::storageBlocks, &ztSHADER::variables, row.first, row.second);
}

// Else they would read the id of the invocation, or write to another memory.
TEST(LegacyLink, ComputeStagesNameTheirInputsAndMemories) {
    // A block to store into stands in front of each row, because a compute shader that stores
    // nothing has a warning of its own.
    const std::string head =
        "compute layout(4, 1, 1, 1)\n storageblock S size(64) { uint4 m offset(0) }\n";
    // Names are compared with their capitals: 'gl_localInvocationID' is refused, and
    // 'gl_LocalInvocationID' links, as does '#local_id' for the same input. Declared with three
    // elements, that input is refused too.
    const std::pair<const char*, const char*> rows[] = {
        {"attribute uint3 myId\n MOV u2, myId\n STORE u2, S, 0", "reads 'myId', and no built-in"},
        {"attribute uint3 gl_localInvocationID\n MOV u2, gl_localInvocationID\n STORE u2, S, 0",
         "reads 'gl_localInvocationID', and no built-in"},
        {"attribute uint3 gl_NumWorkGroups\n MOV u2, gl_NumWorkGroups\n STORE u2, S, 0",
         "reads 'gl_NumWorkGroups', which no legacy shader has"},
        {"attribute uint3 #local_id[3]\n MOV u2, #local_id\n STORE u2, S, 0",
         "reads 'gl_LocalInvocationID', which is declared with 3 elements"},
        {"MOV u2, 7u\n STORE_L u2, S, u2", "STORE_L .* 'S', which does not lie in the memory"},
        {"attribute uint3 gl_LocalInvocationID\n MOV u2, gl_LocalInvocationID\n STORE u2, S, 0",
         ""},
        {"attribute uint3 #local_id\n MOV u2, #local_id\n STORE u2, S, 0", ""},
    };
    useChip("full");
    for (const auto& [code, reason] : rows) {
        // A row with a reason is a refusal, and a row without one has to link. No third case is in
        // the table.
        const ztSTATUS status = *reason ? ztSTATUS_INVALID_DATA : ztSTATUS_OK;
        hepTestCaptureConsole();
        // The program is a temporary of this line and is gone before the report is taken.
        EXPECT_EQ(LegacyProgram({head + code}).link(kFlags), status) << code;
        EXPECT_EQ(faultOfReport(hepTestTakeConsole(), status, reason), "") << code;
    }
}

// First come rows about addresses, outputs and shared memory, then rows about whether something
// has been written to it, and last those where one warning must not hide another.
TEST(LegacyLink, WarnsOfMemoryAndOutputsThatNoWorkGroupHas) {
    const std::string head =
        "compute layout(4, 1, 1, 1)\n storageblock S size(64) { uint4 m offset(0) }\n";
    // Reads the shared block and hands the value on to `S`, so that the read has an effect.
    const std::string read = "LOAD u2, Mine, 0u\n STORE u2, S, 0u";
    // Writes the whole of the shared block before it is read. The rows for blocks that are wrong
    // in another way use this, so that they are not told of a missing write too.
    const std::string use = "MOV u2, 1u\n STORE u2, Mine, 0u\n" + read;
    // The declaration for the rows about writes. It is kept apart since some rows above declare
    // the block in another way.
    const std::string mine = "storageblock Mine size(16) shared { uint4 a offset(0) }\n";
    // A row has its code, its status and a pattern. `S.x` is the address of the block and `S.y`
    // its size, as the expected texts show: comparing S.y is silent, comparing S.x is told. A LOAD
    // of one component at byte 96 ends at 100, past the 64 of `S`; the block declared unsized may
    // be read there.
    const std::tuple<std::string, ztSTATUS, const char*> rows[] = {
        {"ATOMADD u2.x, S.x, 1u", ztSTATUS_OK, ""},
        {"MOV u3.x, 1u\n ATOMADD u2.x, u3.x, S.x", ztSTATUS_OK, "the address of 'S' for the value"},
        {"SET.L u2.x, S.y, 16u\n STORE u2.x, S, 0u", ztSTATUS_OK, ""},
        {"SET.L u2.x, S.x, 16u\n STORE u2.x, S, 0u", ztSTATUS_OK, "the address of 'S' for a value"},
        {"ATOMADD u2.x, S[1].x, 1u", ztSTATUS_OK, "register 1 of 'S', .* must be added to"},
        {"LOAD u2, S[1], 0u\n STORE u2, S, 0u", ztSTATUS_OK, "register 1 of 'S', .* second source"},
        {"LOAD u2, S.y, 0u\n STORE u2, S, 0u", ztSTATUS_OK, "takes the size of 'S'"},
        {"LOAD u2.x, S, 2u\n STORE u2.x, S, 0u", ztSTATUS_OK, "'S' at byte 2, where"},
        {"LOAD u2.x, S, 96u\n STORE u2.x, S, 0u", ztSTATUS_OK, "to byte 100 of 'S', which has 64"},
        {"storageblock #free size(16) unsized\n LOAD u2.x, #free, 96u\n STORE u2.x, S, 0u",
         ztSTATUS_OK, ""},
        {"MOV u3, 1u\n ATOMCMPXCHG u2.x, S.x, u3.x", ztSTATUS_OK,
         "expects the value that it writes"},
        {"MOV u3, 1u\n ATOMCMPXCHG u2.x, S.x, u3.xy", ztSTATUS_OK, ""},
        {"ADD u2.x, S.x, 4u", ztSTATUS_OK, "the compute shader stores nothing"},
        {"ADD u2.x, S.x, 4u\n BARRIER", ztSTATUS_OK, "the compute shader stores nothing"},
        {"BARRIER", ztSTATUS_OK, ""},
        {"output float4 color = t1\n MOV t1, 1.0", ztSTATUS_OK, "nobody takes the output 'color'"},
        {"DSX t1, 1.0\n STORE t1, S, 0u", ztSTATUS_OK, "DSX .* compares neighbours"},
        {"storageblock Mine size(16) shared { uint4 a offset(0) }\n" + use, ztSTATUS_OK,
         "all work groups share the memory of 'Mine'"},
        {"storageblock Mine shared { uint4 a offset(0) }\n" + use, ztSTATUS_INVALID_DATA,
         "'Mine', which has no byteSize"},
        {"storageblock Mine size(16) shared { uint4 a offset(0) }\n"
         "storageblock Other size(16) shared { uint4 b offset(0) }\n" +
             use,
         ztSTATUS_INVALID_DATA, "in one block, and not in 'Mine' and 'Other'"},
    };
    useChip("full");
    for (const auto& [code, status, reason] : rows) {
        hepTestCaptureConsole();
        EXPECT_EQ(LegacyProgram({head + code}).link(kFlags), status) << code;
        const std::string console = hepTestTakeConsole();
        // The two refused rows print one line as well, so the count holds for each row with a
        // reason.
        EXPECT_EQ(std::ranges::count(console, '\n'), *reason ? 1 : 0) << code << console;
        EXPECT_TRUE(std::regex_search(console, std::regex(reason))) << code << console;
    }
    // Whether the code gives the shared memory a value. Storing back what was just loaded from it
    // does not count, even to another place or behind a jump. Once a single component comes from
    // elsewhere it does. In the last row `u3.x` is 1 on one way and loaded on the other, so the
    // store may bring in something new.
    for (const auto& [code, isWritten] :
         {std::pair(read, false),
          {use, true},
          {"ATOMADD u3.x, Mine.x, 1u\n" + read, true},
          {"ADD u3.x, Mine.x, 4u\n STORE1 u4.x, u3.x, 1u\n" + read, true},
          {"LOAD u2.x, Mine, 0u\n STORE u2.x, Mine, 4u\n" + read, false},
          {"LOAD u2, Mine, 0u\n MOV u2.x, 1u\n STORE u2, Mine, 0u\n" + read, true},
          {"MOV u3, 1u\n JMP.L on, u3.x, 3u\n LOAD u2.x, Mine, 0u\n STORE u2.x, Mine, 4u\n on:\n" +
               read,
           false},
          {"MOV u3, 1u\n again:\n JMP.L on, u3.x, 3u\n LOAD u3.x, Mine, 0u\n on:\n"
           "STORE u3.x, Mine, 4u\n JMP.L again, u3.x, 3u\n" +
               read,
           true}}) {
        LegacyProgram program({head + mine + code});
        // Set by hand, since the text has no word for it. With it a shared block lies in global
        // memory by intention, so the warning that all work groups share it stays away and the
        // rows with a write can be silent.
        program.shaders[0]->flags |= ztSHADER_FLAG_SHARED_IN_GLOBAL_MEMORY;
        hepTestCaptureConsole();
        EXPECT_EQ(program.link(kFlags), ztSTATUS_OK) << code;
        const std::string console = hepTestTakeConsole();
        // The rows without a write have to print something, and the check below says what.
        EXPECT_EQ(console.empty(), isWritten) << code << console;
        EXPECT_EQ(
            console.find("shared variables of 'Mine', to which nothing writes") == console.npos,
            isWritten)
            << code << console;
    }
    // What is told beside the warning of the first row with `shared`.
    const std::pair<const char*, const char*> both[] = {
        {"storageblock Mine size(16) shared { uint4 a offset(0) }\n"
         "LOAD u2, Mine, 16u\n STORE u2, S, 0u",
         "reaches to byte 32 of 'Mine', which has 16"},
        {"storageblock Mine size(16) shared { uint4 a offset(0) }\n"
         "LOAD_L u2, Mine, 16u\n STORE u2, S, 0u",
         "LOAD_L in the compute shader reaches to byte 32 of 'Mine', which has 16"},
        {"storageblock Mine size(32) shared { uint4 a[2] offset(0) }\n"
         "LOAD_L u2, Mine, 16.0\n STORE u2, S, 0u",
         "LOAD_L in the compute shader takes the bits of a float for an integer"},
        {"storageblock S size(16) shared { uint4 a offset(0) }\n MOV u2, 1u\n STORE u2, S, 0u",
         "'S' of the compute shader has the name of another one"},
        {"storageblock #s size(16) shared\n storageblock #s size(16)\n MOV u2, 1u\n"
         "STORE u2, S, 0u",
         "'#s' of the compute shader has the name of another one"},
    };
    for (const auto& [code, reason] : both) {
        // Run without the flag and with it, since the flag changes what else is told and must not
        // change this.
        for (const uint32_t flag : {0u, uint32_t{ztSHADER_FLAG_SHARED_IN_GLOBAL_MEMORY}}) {
            LegacyProgram program({head + code});
            program.shaders[0]->flags |= flag;
            hepTestCaptureConsole();
            (void)program.link(kFlags);
            // The status is left aside, and a part of the text is enough, because the warning
            // about sharing may stand beside it.
            EXPECT_THAT(hepTestTakeConsole(), testing::HasSubstr(reason));
        }
    }
}

// The flag on the shader says that it has shared variables in global memory, but a block may lack
// the mark that says it holds them. Then the link can only warn that the groups share it.
TEST(LegacyLink, WarnsOfSharedVariablesThatAreNotMarked) {
    useChip("full");
    for (const std::string mark : {"shared", ""})
        for (const char* members : {"", " { uint4 a offset(0) }"}) {
            // The block `#mine` comes in four forms: marked or not, with members or without. The
            // warning has to depend on the mark alone.
            LegacyProgram program(
                {"compute layout(4, 1, 1, 1)\n storageblock S size(64) { uint4 m offset(0) }\n"
                 "storageblock #mine size(16) " +
                 mark + members + "\n LOAD u2, #mine, 0u\n STORE u2, S, 0u"});
            // The flag belongs to the shader and the mark to the block. The test sets the first in
            // each round and varies the second.
            program.shaders[0]->flags |= ztSHADER_FLAG_SHARED_IN_GLOBAL_MEMORY;
            hepTestCaptureConsole();
            EXPECT_EQ(program.link(kFlags), ztSTATUS_OK);
            // Without the mark the warning is wanted. With it the wanted text is empty, which any
            // output contains, so for those rows the status of the link is the check.
            EXPECT_THAT(
                hepTestTakeConsole(),
                testing::HasSubstr(mark.empty() ? "work groups share the memory of '#mine'" : ""));
        }
}

// Whether work groups get parts of their own depends on a flag of the link too. With
// ztLINK_KEEP_OUTPUTS the memory stays whole, and the warning has to name that flag.
TEST(LegacyLink, WarnsOfALinkThatLeavesTheSharedMemoryWhole) {
    useChip("full");
    // First without the flag, then with it. The cast gives both elements of the list one type.
    for (const uint32_t flag : {0u, uint32_t{ztLINK_KEEP_OUTPUTS}}) {
        LegacyProgram program(
            {"compute layout(4, 1, 1, 1)\n storageblock S size(64) { uint4 m offset(0) }\n"
             "storageblock Mine size(16) shared { uint4 a offset(0) }\n"
             "LOAD u2, Mine, 0u\n STORE u2, S, 0u"});
        // The condition on the side of the shader is met in both rounds, so the difference comes
        // from the flag of the link.
        program.shaders[0]->flags |= ztSHADER_FLAG_SHARED_IN_GLOBAL_MEMORY;
        hepTestCaptureConsole();
        EXPECT_EQ(program.link(kFlags | flag), ztSTATUS_OK);
        // The text must be missing exactly when the flag is not set. Other warnings, such as the
        // one that nothing writes to `Mine`, do not disturb this.
        EXPECT_EQ(hepTestTakeConsole().find("as the link flag ztLINK_KEEP_OUTPUTS gives them") ==
                      std::string::npos,
                  !flag);
    }
}

// The driver's buffer has room for that many, and without a number for all that it starts.
TEST(LegacyLink, OnlyTheFullLinkerCountsTheGroupsThatShareABuffer) {
    useChip("full");
    for (const uint32_t level : kLevels) {
        // The barrier between the write and the read makes a shader that depends on its group
        // having memory of its own.
        LegacyProgram program(
            {"compute layout(4, 1, 1, 1)\n storageblock S size(64) { uint4 m offset(0) }\n"
             "storageblock Mine size(16) shared { uint4 a offset(0) }\n"
             "MOV u2, 1u\n STORE u2, Mine, 0u\n BARRIER\n LOAD u2, Mine, 0u\n STORE u2, S, 0u"});
        program.shaders[0]->flags |= ztSHADER_FLAG_SHARED_IN_GLOBAL_MEMORY;
        // Ends the test on a failure, because the hints that are read next exist after a
        // successful link.
        ASSERT_EQ(program.link(useLevel(level)), ztSTATUS_OK);
        // The shared variables lie in global memory, so no local memory is asked for on any level.
        EXPECT_EQ(program.state.hints->sharedMemorySize, 0u) << level;
        EXPECT_EQ(program.state.hints->concurrentGroupCount != 0, level == 2) << level;
    }
}

// They have other names in GLSL.
TEST(LegacyLink, TheIdsOfAnInvocationHaveTwoNames) {
    // Three inputs with two names each. The swizzle .xyzz in the text fills the fourth component
    // that the store needs, since the ids have three.
    for (const char* name : {"#local_id", "gl_LocalInvocationID", "#global_id",
                             "gl_GlobalInvocationID", "#group_id", "gl_WorkGroupID"})
        for (const uint32_t level : kLevels)
            EXPECT_EQ(legacyLinksRight(
                          {std::string("compute layout(2, 1, 1, 1)\n attribute uint3 ") + name +
                           "\n storageblock S size(64) { uint4 m offset(0) }\n MOV u2, " + name +
                           ".xyzz\n STORE u2, S, 0u"},
                          {.level = level}),
                      "")
                << name << level;
}

// Loading a kernel takes one out of a program that may hold several, and prepares it for the link.
// The rows spoil what the front end records about the kernel `k`, and then tell what is fatal and
// what is just odd.
TEST(LegacyLink, AKernelIsLoadedWhenItWasBuiltToItsEnd) {
    // codeEnd is where the body ends; the part that passes the arguments and calls the body lies
    // behind it, up to the end of the kernel's code. Zero in codeEnd means that the body was never
    // ended.
    const std::tuple<void (*)(ztSHADER*), ztSTATUS, const char*> rows[] = {
        {[](ztSHADER*) {}, ztSTATUS_OK, ""},
        {[](ztSHADER* program) { program->kernelFunctions[0]->codeEnd = 0; }, ztSTATUS_INVALID_DATA,
         "the body of the kernel 'k' has no end"},
        {[](ztSHADER* program) { program->kernelFunctions[0]->function.codeLength = 0; },
         ztSTATUS_INVALID_DATA, "the kernel 'k' has no code"},
        {[](ztSHADER* program) {
             // Moves the end of the body to the end of all code of the kernel. No instruction is
             // then left for the part that calls the body, so it can be loaded and does nothing.
             ztKERNEL_FUNCTION* kernel = program->kernelFunctions[0];
             kernel->codeEnd = kernel->function.codeStart + kernel->function.codeLength;
         },
         ztSTATUS_OK, "the kernel 'k' does nothing"},
        {[](ztSHADER* program) {
             // Asks for groups of 8 and then of 4 items. The second request replaces the first, so
             // the kernel gets 4, and the change is told.
             for (const uint32_t x : {8, 4}) {
                 const uint32_t size[] = {x, 1, 1};
                 (void)ztKERNEL_FUNCTION_AddKernelFunctionProperties(
                     program->kernelFunctions[0], ztKERNEL_REQUIRED_GROUP_SIZE, 3, size);
             }
         },
         ztSTATUS_OK, "the kernel 'k' requires work groups of two sizes, and gets the last"},
        {[](ztSHADER* program) { program->kernelFunctions[1]->function.name[0] = 'k'; },
         ztSTATUS_INVALID_DATA, "two kernels 'k'"},
    };
    useChip("full");
    // The program has two kernels, `k` and `l`. The last row renames `l` to `k` by its one letter,
    // which makes the name ambiguous.
    for (const auto& [change, status, reason] : rows) {
        const LegacyShaderPtr program =
            parseLegacy("kernels\n kernel k() {\n MOV u8, 1u\n RET\n }\n kernel l() {\n RET\n }");
        // Has to come before the kernel is loaded, since loading reads these fields.
        change(program.get());
        hepTestCaptureConsole();
        EXPECT_EQ(ztSHADER_LoadKernel(program.get(), "k"), status) << reason;
        EXPECT_TRUE(std::regex_search(hepTestTakeConsole(), std::regex(reason))) << reason;
        // ztSTATUS_OK is 0, so this leaves out the rows that were refused. What follows needs a
        // loaded kernel.
        if (status) continue;
        // Loading the same kernel again is allowed and changes nothing in the answer.
        EXPECT_EQ(ztSHADER_LoadKernel(program.get(), "k"), ztSTATUS_OK);
        hepTestCaptureConsole();
        // Loading another one is not: the first load has removed it from the program. To run `l`,
        // a caller needs the program as it was before.
        EXPECT_EQ(ztSHADER_LoadKernel(program.get(), "l"), ztSTATUS_INVALID_DATA);
        EXPECT_EQ(faultOfReport(hepTestTakeConsole(), ztSTATUS_INVALID_DATA,
                                "the kernel 'l' is gone, as 'k' was loaded before"),
                  "");
    }
}

// Before ztLinkKernel a kernel must be loaded, and its entry part must fill the arguments and call
// the body. The test breaks these conditions one after the other and reads what the link says.
TEST(LegacyLink, AKernelIsChosenAndItsEntryPartCallsIt) {
    useChip("full");
    // The argument `data` is an address in temp 8. The body stores through it, so it cannot be
    // dropped without being noticed.
    const char* text =
        "kernels\n kernel k(global data = u8.x) size(1, 1, 1) {\n STORE u8, u8.x, 0u\n RET\n }";
    // Gives the number of the status and, right behind it, what was printed. One comparison then
    // covers both: "0" alone is a success without a word.
    const auto say = [](ztSHADER* kernel) {
        hepTestCaptureConsole();
        const ztSTATUS status = ztLinkKernel(kernel, kFlags, nullptr);
        return std::to_string(status) + hepTestTakeConsole();
    };
    // The program is not loaded here. The temporary owner lives until the end of the full
    // expression, so the pointer is good during the call.
    EXPECT_THAT(say(parseLegacy(text).get()), testing::HasSubstr("no kernel of the program is"));
    // Removes one kind of instruction from the entry part. Without its MOV the argument is never
    // filled; without its CALL the body is never reached.
    for (const uint32_t opcode : {ztSL_MOV, ztSL_CALL}) {
        const LegacyShaderPtr kernel = parseLegacy(text);
        ASSERT_EQ(ztSHADER_LoadKernel(kernel.get(), "k"), ztSTATUS_OK);
        // Read after loading, since the entry part is what loading has put behind the body.
        const uint32_t bodyEnd = kernel->kernelFunctions[0]->codeEnd;
        // From the end of the body to the end of the code, which leaves instructions of the same
        // kind in the body untouched. An instruction that is overwritten with {} keeps its place,
        // so no index moves.
        for (ztSL_INSTRUCTION& inst : tzc::codeOf(kernel.get()).subspan(bodyEnd))
            if (inst.opcode == opcode) inst = {};
        EXPECT_THAT(say(kernel.get()),
                    testing::HasSubstr(opcode == ztSL_MOV ? "nothing writes its argument in temp 8"
                                                          : "nothing calls the body"));
    }
    // Another copy for the next fault, as the one before has lost a part of its code.
    const LegacyShaderPtr turned = parseLegacy(text);
    ASSERT_EQ(ztSHADER_LoadKernel(turned.get(), "k"), ztSTATUS_OK);
    const auto code = tzc::codeOf(turned.get());
    // Copies the call of the entry part over the first instruction of the body, which makes the
    // body call itself. The search finds something because loading succeeded and the entry part
    // has a call.
    code[0] = *std::ranges::find(code, ztSL_CALL, &ztSL_INSTRUCTION::opcode);
    EXPECT_THAT(say(turned.get()), testing::HasSubstr("the body of the kernel 'k' calls itself"));
    // A second function behind the kernel, with ranges that are then made to cross.
    const LegacyShaderPtr around =
        parseLegacy(std::string(text) + "\n function f() {\n BARRIER\n RET\n }");
    ASSERT_EQ(ztSHADER_LoadKernel(around.get(), "k"), ztSTATUS_OK);
    // Puts the beginning of `f` one instruction into the body. Code that walks from function to
    // function by these ranges could not tell to which of them the instruction belongs.
    around->functions[0]->codeStart = around->kernelFunctions[0]->function.codeStart + 1;
    EXPECT_THAT(say(around.get()),
                testing::HasSubstr("the function 'f' lies within the kernel 'k'"));
    const LegacyShaderPtr wide = parseLegacy(text);
    ASSERT_EQ(ztSHADER_LoadKernel(wide.get(), "k"), ztSTATUS_OK);
    // 1 << 16 is 65536, one more than 16 bits can hold. The other two sizes stay 1, as the
    // expected text shows.
    wide->layout.compute.localSize[0] = 1 << 16;
    EXPECT_THAT(say(wide.get()), testing::HasSubstr("has work groups of 65536 x 1 x 1"));
    const LegacyShaderPtr mistyped = parseLegacy(text);
    ASSERT_EQ(ztSHADER_LoadKernel(mistyped.get(), "k"), ztSTATUS_OK);
    // `data` is the first uniform of the kernel and is used as an address in the body. Declared as
    // a float, it no longer fits that use.
    mistyped->uniforms[0]->type = ztTYPE_FLOAT;
    EXPECT_THAT(say(mistyped.get()),
                testing::HasSubstr("'data', which is declared float, for integers"));
    // A front end may copy all arguments as integers. What counts is how the body reads them.
    for (const std::string sum : {"ADD t9.x, t9.x, 1.0", "ADD i9.x, i9.x, 1"}) {
        const LegacyShaderPtr copying =
            parseLegacy("kernels\n kernel k(global data = u8.x, float f = t9.x) size(1, 1, 1) {\n" +
                        sum + "\n STORE t9.x, u8.x, 0u\n RET\n }");
        ASSERT_EQ(ztSHADER_LoadKernel(copying.get(), "k"), ztSTATUS_OK);
        // Gives each MOV the format of unsigned integers, for target and source. That is what a
        // front end does that copies arguments without looking at their types, and it is no
        // mistake by itself.
        for (ztSL_INSTRUCTION& inst : tzc::codeOf(copying.get()))
            if (inst.opcode == ztSL_MOV) inst.target.format = inst.source[0].format = ztSL_UINT;
        // sum[4] is the letter of the target behind "ADD ", t for a float and i for an integer.
        // The warning is due for the integer sum, where the body really treats `f` as something it
        // was not declared to be.
        EXPECT_EQ(say(copying.get()).find("'f', which is declared float, for integers") !=
                      std::string::npos,
                  sum[4] == 'i')
            << sum;
    }
    // Local memory has to be divided among the groups, and the entry part does so by adding an
    // offset to the address. Without any such sum all groups would get the same memory.
    for (const std::string entry : {"", " entry { ADD u8.x, u8.x, 16u }"}) {
        const LegacyShaderPtr sharing = parseLegacy(text + entry);
        ASSERT_EQ(ztSHADER_LoadKernel(sharing.get(), "k"), ztSTATUS_OK);
        // Turns the argument from a global address into one of local memory. This is done after
        // loading, when the uniform for the argument can be found.
        tzc::sl::setKind(sharing->uniforms[0], ztUNIFORM_KIND_KERNEL_ARG_LOCAL);
        // The warning and the empty entry part have to go together.
        EXPECT_EQ(say(sharing.get()).find("all work groups of the kernel share the memory of") !=
                      std::string::npos,
                  entry.empty());
    }
    // The argument fills the x of temp 8. The body takes its address from y, which nobody has set.
    const LegacyShaderPtr misread = parseLegacy(
        "kernels\n kernel k(global data = u8.x) size(1, 1, 1) {\n LOAD u9.x, u8.y, 0u\n"
        "STORE u9.x, u8.x, 4u\n RET\n }");
    ASSERT_EQ(ztSHADER_LoadKernel(misread.get(), "k"), ztSTATUS_OK);
    EXPECT_THAT(say(misread.get()),
                testing::HasSubstr("reads a component of temp 8, to which nothing writes"));
    // It may copy what has no value, but do nothing else with it.
    for (const std::string use : {"STORE u9.x, u8.x, 0u", "STORE u8.x, u8.x, u9.x",
                                  "JMP.Z on, u9.x\n STORE u8.x, u8.x, 0u\n on:",
                                  "MOV u10, u9\n STORE u10.x, u8.x, 0u", "MOV u10, u9"}) {
        const LegacyShaderPtr empty = parseLegacy(
            "kernels\n kernel k(global data = u8.x) size(1, 1, 1) {\n" + use + "\n RET\n }");
        ASSERT_EQ(ztSHADER_LoadKernel(empty.get(), "k"), ztSTATUS_OK);
        EXPECT_EQ(
            say(empty.get()).find("reads temp 9, to which nothing writes") != std::string::npos,
            use != "MOV u10, u9")
            << use;
    }
    // The same text once more, for what concerns the interface rather than the code.
    const LegacyShaderPtr whole = parseLegacy(text);
    hepTestCaptureConsole();
    // An unknown kind of property is not an error for the caller: the status is ztSTATUS_OK, and
    // the line on the console is the only sign.
    EXPECT_EQ(
        ztKERNEL_FUNCTION_AddKernelFunctionProperties(whole->kernelFunctions[0], 7, 0, nullptr),
        ztSTATUS_OK);
    EXPECT_THAT(hepTestTakeConsole(), testing::HasSubstr("7 is no ztKERNEL_PROPERTY_TYPE"));
    hepTestCaptureConsole();
    // Asking for a kernel that is not there is refused, and the next lines show that the program
    // can still be loaded after that.
    EXPECT_EQ(ztSHADER_LoadKernel(whole.get(), "other"), ztSTATUS_INVALID_DATA);
    EXPECT_THAT(hepTestTakeConsole(), testing::HasSubstr("has no kernel 'other'"));
    ASSERT_EQ(ztSHADER_LoadKernel(whole.get(), "k"), ztSTATUS_OK);
    // Nothing is printed for a kernel that is in order, in spite of the odd property.
    EXPECT_EQ(say(whole.get()), "0");
    hepTestCaptureConsole();
    // ztLinkProgram takes an array of pointers, so the pointer needs a variable whose address can
    // be given.
    ztSHADER* kernel = whole.get();
    // A kernel alone may go through ztLinkProgram too. It was refused above when it came together
    // with a vertex shader.
    EXPECT_EQ(ztLinkProgram(1, &kernel, kFlags, nullptr, nullptr), ztSTATUS_OK);
    (void)hepTestTakeConsole();
}

// A pipeline is made of stages that were linked before. If one was not, its status is still
// ztSTATUS_OK, and a warning names the stage.
TEST(LegacyLink, WarnsOfAPipelineOfStagesThatWereNeverLinked) {
    useChip("full");
    Shaders shaders({"vertex\n output float4 gl_Position = t1\n MOV t1, 1.0"});
    // The same shader is used in both rounds, first as it was parsed and then after a link of its
    // own. The order matters, since it cannot become unlinked again.
    for (const bool isLinked : {false, true}) {
        // Both states start at zero, which the links require of a state they get. In the first
        // round `alone` stays so until it is given to ztFreeProgramState.
        ztPROGRAM_STATE alone{}, state{};
        if (isLinked) {
            // Stops the test if the stage itself does not link, because the absence of the warning
            // would then prove nothing.
            ASSERT_EQ(ztLinkProgram(1, shaders.all.data(), kFlags, nullptr, &alone), ztSTATUS_OK);
        }
        hepTestCaptureConsole();
        EXPECT_EQ(ztLinkProgramPipeline(1, shaders.all.data(), &state), ztSTATUS_OK);
        // The warning has to be missing exactly in the round where the stage was linked.
        EXPECT_EQ(hepTestTakeConsole().find("vertex stage of the pipeline was never linked") ==
                      std::string::npos,
                  isLinked);
        (void)ztFreeProgramState(&alone);
        (void)ztFreeProgramState(&state);
    }
}

// An output of the fragment stage that is never written leaves a colour or a depth without
// meaning. The rows show which writes count: a part of a colour is enough, and so is one element
// of an array or a write in a function that is called.
TEST(LegacyLink, WarnsOfColorsThatNobodyWrites) {
    // The patterns are plain text here. In the row with gl_Depth as a float4 a write to z does not
    // help, since the depth is taken from x. A shader that does nothing but KILL need not write a
    // colour.
    const std::pair<const char*, const char*> rows[] = {
        {"output float4 color = t1\n MOV t2, 1.0", "never writes its output 'color'"},
        {"output float4 color = t1\n function f() {\n MOV t1, 1.0\n RET\n }\n"
         "function g() {\n CALL f\n }",
         "never writes its output 'color'"},
        {"output float4 color = t1\n MOV t1.xyz, 1.0", ""},
        {"output float2 color = t1\n MOV t1.x, 1.0\n MOV t1.y, 0.5", ""},
        {"output float4 colors[2] = t1\n MOV t1, 1.0", ""},
        {"output float4 colors[2] = t1\n MOV t2, 1.0", ""},
        {"output float4 colors[2] = t1\n MOV t3, 1.0", "never writes its output 'colors'"},
        {"output float4 color = t1\n output float gl_Depth = t2\n MOV t1, 1.0\n MOV t2.z, 0.5",
         "never writes its output 'gl_Depth'"},
        {"output float4 color = t1\n output float gl_Depth = t2\n MOV t1, 1.0",
         "never writes its output 'gl_Depth'"},
        {"output float4 color = t1\n output float4 gl_Depth = t2\n MOV t1, 1.0\n MOV t2.z, 0.5",
         "never writes x of its output 'gl_Depth'"},
        {"output float4 color = t1\n KILL", ""},
        {"output float4 color = t1\n output float4 copy = t1\n"
         "MOV t1, 0.5\n ADD t1, t1, 0.25",
         ""},
        {"output float4 color = t1\n output float4 normal = t1\n MOV t1, 0.5\n MOV t1, 1.0",
         "'color' and 'normal' of the fragment shader share a temp"},
        {"output float4 color = t1\n attribute float4 gl_Position\n"
         "JMP.L on, gl_Position.x, 8.0\n KILL\n on:",
         "never writes its output 'color'"},
        {"output float4 color = t1\n attribute bool gl_FrontFacing\n MOV t1, gl_FrontFacing.x",
         "writes integers to its output 'color'"},
        // floatBitsToUint() is a MOV.
        {"output uint color = t1\n attribute float4 gl_Position\n"
         "MOV u1.x, gl_Position.z.uint",
         ""},
        {"output uint color = t1\n attribute float4 gl_Position\n"
         "RSHIFT u1.x, gl_Position.z.uint, 4u",
         "takes 'gl_Position' for an integer: it is a float"},
        {"output float4 gl_Position = t1\n MOV t1, 1.0",
         "output 'gl_Position', which comes too late"},
        {"output int gl_Layer = t1\n MOV i1.x, 1", "output 'gl_Layer', which comes too late"},
    };
    useChip("full");
    for (const auto& [code, reason] : rows) {
        // The vertex stage is the same simple one each time, so that what is told comes from the
        // fragment stage.
        LegacyProgram program({kVertexHead + "MOV t1, a", std::string("fragment\n ") + code});
        hepTestCaptureConsole();
        EXPECT_EQ(program.link(kFlags), ztSTATUS_OK) << code;
        const std::string console = hepTestTakeConsole();
        EXPECT_EQ(std::ranges::count(console, '\n'), *reason ? 1 : 0) << code << console;
        // An empty reason is found at the start of any text; the count before it is what keeps
        // such rows silent.
        EXPECT_NE(console.find(reason), console.npos) << code << console;
    }
}

// ztSHADER_AddOutput gives an output the number of its record for a location.
TEST(LegacyLink, TheFirstTargetHasTheFirstColour) {
    // The arguments of ztSHADER_AddOutput after the shader, in its order, without the precision.
    struct Output {
        const char* name;
        // In this order a front end can easily exchange the last two, and the third row does so.
        uint32_t type, length, temp;
    };
    // The code below writes temp 2 and the x of temp 7, which are the temps given here.
    const Output depth = {"gl_Depth", ztTYPE_FLOAT, 1, 7}, color = {"color", ztTYPE_FLOAT_X4, 1, 2};
    // Outputs in the order of their adding, the location of the first colour, and a pattern. In
    // the third row length 2 and temp 1 stand for length 1 and temp 2: the output then covers
    // temps 1 and 2, and the write to temp 2 reaches just its second element.
    const std::tuple<std::vector<Output>, uint32_t, const char*> rows[] = {
        {{color, depth}, 0, ""},
        {{depth, color}, 1, "'color', has location 1: .* 'gl_Depth' comes before it"},
        // The length in the place of the temp, and the other way round.
        {{{"color", ztTYPE_FLOAT_X4, 2, 1}, depth}, 0, "'color' but for the last of 2 elements"},
    };
    useChip("full");
    for (const uint32_t level : kLevels) {
        const uint32_t flags = useLevel(level);
        for (const auto& [outputs, location, reason] : rows) {
            // The fragment text declares no output. They are added by hand below, because the text
            // form would choose the locations itself.
            LegacyProgram program(
                {kVertexHead + "MOV t1, a", "fragment\n MOV t2, 1.0\n MOV t7.x, 0.5"});
            // Added one after the other, as the number of the record is what becomes the location.
            for (const auto& [name, type, length, temp] : outputs)
                ASSERT_EQ(ztSHADER_AddOutput(program.shaders[ztHINTS_STAGE_FRAGMENT].get(), name,
                                             type, length, temp, ztPRECISION_HIGH),
                          ztSTATUS_OK);
            hepTestCaptureConsole();
            ASSERT_EQ(program.link(flags), ztSTATUS_OK) << reason;
            const std::string console = hepTestTakeConsole();
            EXPECT_EQ(std::ranges::count(console, '\n'), *reason ? 1 : 0) << reason << console;
            EXPECT_TRUE(std::regex_search(console, std::regex(reason))) << reason << console;
            // The place of the first colour target in the hints. It has to be the same on each
            // level, with or without the warning.
            EXPECT_EQ(program.state.hints->psRtOutputs[0], location) << reason << level;
        }
    }
}

// Render targets are numbered without gaps in the order of the locations. Here these are 0, 2, 3
// and 5, so `first` gets target 0, the two elements of `pair` get 1 and 2, and `last` gets 3.
TEST(LegacyLink, EachColourKnowsItsTarget) {
    useChip("full");
    for (const uint32_t level : kLevels) {
        const uint32_t flags = useLevel(level);
        // Declared in another order than that of the locations, and with the depth between the
        // colours, so that neither the order of the text nor the number of a record gives the
        // right answer by chance.
        LegacyProgram program({kVertexHead + "MOV t1, a",
                               "fragment\n output float4 last location(5) = t1\n"
                               "output float gl_Depth = t2\n output float4 first location(0) = t3\n"
                               "output float4 pair[2] location(2) = t4\n MOV t1, 0.1\n"
                               "MOV t2.x, 0.2\n MOV t3, 0.3\n MOV t4, 0.4\n MOV t5, 0.5"});
        ASSERT_EQ(program.link(flags), ztSTATUS_OK);
        std::vector<uint32_t> targets;
        // Goes through the records in the order of the declarations, where the array has one for
        // each element. That makes five records for four outputs.
        for (const ztOUTPUT* output : tzc::outputsOf(program.shaders[ztHINTS_STAGE_FRAGMENT].get()))
            targets.push_back(output->renderTarget);
        // The second value belongs to gl_Depth, which is no colour and keeps 0, the same number as
        // the first colour. Code that looks for a target has to leave the depth out.
        EXPECT_THAT(targets, testing::ElementsAre(3, 0, 0, 1, 2)) << level;
    }
}

// The legacy generator can link two outputs of the same name, and the other two levels cannot. In
// both cases the console must have a single line, so the refusal must not repeat what the warning
// has said.
TEST(LegacyLink, TwoOutputsOfOneNameAreToldWithoutMore) {
    useChip("full");
    for (const uint32_t level : {ztNURCG_LEGACY, ztNURCG_NUR, ztNURCG_FULL_LINKER}) {
        const uint32_t flags = useLevel(level);
        LegacyProgram program(
            {"vertex\n attribute float4 a\n output float4 gl_Position = t1\n"
             "output float4 gl_Position = t2\n MOV t1, a\n MOV t2, a",
             "fragment\n output float4 color = t1\n MOV t1, 1.0"});
        hepTestCaptureConsole();
        const ztSTATUS status = program.link(flags);
        const std::string console = hepTestTakeConsole();
        // A success is wanted on the legacy level and a failure on the other two; which status the
        // failure has is left open.
        EXPECT_EQ(status == ztSTATUS_OK, level == ztNURCG_LEGACY) << level;
        // Counts the lines of the warning and of the report together.
        EXPECT_EQ(std::ranges::count(console, '\n'), 1) << console;
        EXPECT_THAT(console, testing::HasSubstr("has two outputs 'gl_Position'"));
    }
}

// What the fragment stage reads must have been written by the vertex stage. The warning depends on
// the elements that are read, and not on the declarations, which are the same in each row.
TEST(LegacyLink, WarnsOfVaryingsThatNobodyWrites) {
    // The vertex stage writes `w`, all of `x` and `y` through an index, the first vector of `m` in
    // temp 13, and the second element of `z` in temp 16. So m[1] in temp 14 and z[0] in temp 15
    // have no value. An index that is known at run time alone is given the benefit of the doubt.
    const std::pair<const char*, const char*> rows[] = {
        {"MOV t2, v", "never writes its output 'v', which the next one needs"},
        {"MOV t2, w", ""},
        {"ADD t2, x[0], y[1]", ""},
        {"MOV t2, m[1].xyyy", "never writes a part of its output 'm', which"},
        {"MOV t2, m[0].xyyy", ""},
        {"MOV t2, z[0]", "never writes a part of its output 'z', which"},
        {"F2I i3.x, w.x\n ADD t2, z[1], z[i3.x]", ""},
    };
    useChip("full");
    for (const auto& [code, reason] : rows) {
        // The outputs lie in temps that follow each other: `x` has 9 and 10, `y` 11 and 12, `m` 13
        // and 14, `z` 15 and 16. Writes to `x` and `y` through an index must be seen as reaching
        // just these arrays, or the unwritten parts behind them would pass for written.
        LegacyProgram program({kVertexHead + "output float4 v = t5\n output float4 w = t6\n"
                                             "variable float4 all[2] = t7\n"
                                             "output float4 x[2] = t9\n output float4 y[2] = t11\n"
                                             "output matrix2x2 m = t13\n output float4 z[2] = t15\n"
                                             "F2I i2.x, a.x\n MOV all[i2.x], a\n MOV t1, t7\n"
                                             "MOV t6, a\n MOV x[i2.x], a\n MOV y[i2.x], a\n"
                                             "MOV t13.xy, a\n MOV t16, a",
                               std::string("fragment\n attribute float4 v\n attribute float4 w\n"
                                           "attribute float4 x[2]\n attribute float4 y[2]\n"
                                           "attribute matrix2x2 m\n attribute float4 z[2]\n"
                                           "output float4 color = t2\n ") +
                                   code});
        hepTestCaptureConsole();
        EXPECT_EQ(program.link(kFlags), ztSTATUS_OK) << code;
        const std::string console = hepTestTakeConsole();
        EXPECT_EQ(std::ranges::count(console, '\n'), *reason ? 1 : 0) << code << console;
        EXPECT_NE(console.find(reason), console.npos) << code << console;
    }
}

// gl_VertexID is known, but to another stage. The table of the vertex shaders above has it as an
// input that links, so the refusal here comes from the stage and not from the name.
TEST(LegacyLink, OnlyTheVertexStageHasTheNumberOfTheVertex) {
    useChip("full");
    LegacyProgram program({kVertexHead + "MOV t1, a",
                           "fragment\n attribute int gl_VertexID\n output float4 color = t1\n"
                           "I2F t1, gl_VertexID.x"});
    hepTestCaptureConsole();
    EXPECT_EQ(program.link(kFlags), ztSTATUS_INVALID_DATA);
    EXPECT_EQ(faultOfReport(hepTestTakeConsole(), ztSTATUS_INVALID_DATA,
                            "I2F .* 'gl_VertexID', which only a vertex shader has"),
              "");
}

// Inputs with a location are joined to outputs by that number. Two outputs, or two inputs, with
// the same one make the choice ambiguous where somebody asks for it.
TEST(LegacyLink, AnInputWithALocationMeansOneOutput) {
    // Two outputs that both claim location 5. By themselves they are not refused: in the third row
    // the input has the name of one of them as well.
    const std::string one = "one location(5)", two = "two location(5)";
    // Each row puts two outputs and two inputs into one program and changes their names and
    // locations.
    const struct {
        // Pieces of declarations: a name, and a location where there is one. `x` and `y` have
        // none.
        std::string outputs[2], inputs[2];
        // Names the second of the two that clash, as the first one came in good order.
        const char* reason;  // null where they link
    } rows[] = {
        {{one, two}, {"any location(5)", "x"}, "'two' of the vertex stage has location 5"},
        {{one, "y"},
         {"a location(5)", "b location(5)"},
         "'b' of the fragment stage has location 5"},
        {{one, two}, {one, "x"}, nullptr},  // what has no location may get this number
        {{one, "two location(6)"}, {"a location(6)", "b location(5)"}, nullptr},
    };
    useChip("full");
    for (const auto& [outputs, inputs, reason] : rows) {
        // `x` is declared for all rows at location 9, so that an input `x` without a location
        // finds its output by name. The three outputs get different values, or at least different
        // orders of components.
        LegacyProgram program(
            {kVertexHead + "output float4 " + outputs[0] + " = t2\n output float4 " + outputs[1] +
                 " = t3\n output float4 x location(9) = t4\n"
                 "MOV t1, a\n MOV t2, a\n MOV t3, a.wzyx\n MOV t4, a",
             "fragment\n attribute float4 " + inputs[0] + "\n attribute float4 " + inputs[1] +
                 "\n output float4 color = t1\n MUL t1, attribute(0), attribute(1)"});
        // The null pointer decides the status, so it must not be passed on as a string. The next
        // check replaces it with an empty one.
        const ztSTATUS wanted = reason ? ztSTATUS_LOCATION_USED_TWICE : ztSTATUS_OK;
        hepTestCaptureConsole();
        EXPECT_EQ(program.link(kFlags), wanted) << outputs[1] << inputs[0];
        EXPECT_EQ(faultOfReport(hepTestTakeConsole(), wanted, reason ? reason : ""), "");
    }
}

// ztSHADER_AddOutput gives the position a location too, the number of its record.
TEST(LegacyLink, ABuiltInOutputIsFoundByItsNameAlone) {
    // The colour is the attribute in the reverse order, so that a link which took the position by
    // mistake would give other results. The # is replaced by a location below.
    const std::string vertex =
        "vertex\n attribute float4 a\n output float4 gl_Position location(0) = t1\n"
        "output float4 color location(#) = t2\n MOV t1, a\n MOV t2, a.wzyx";
    // The input has another spelling than the output, `colour` for `color`. So the location alone
    // can join the two.
    const std::string fragment =
        "fragment\n attribute float4 colour location(0)\n output float4 o = t1\n MOV t1, colour";
    for (const uint32_t level : kLevels) {
        // Location 0 for both outputs: the program has to link and compute the same as its source.
        EXPECT_EQ(legacyLinksRight({replaced(vertex, "#", "0"), fragment}, {.level = level}), "");
        useChip("full");
        const uint32_t flags = useLevel(level);
        // With location 1 the position is the one output left at location 0. It is built in and
        // may not be found that way.
        LegacyProgram program({replaced(vertex, "#", "1"), fragment});
        hepTestCaptureConsole();
        EXPECT_EQ(program.link(flags), ztSTATUS_NO_MATCHING_OUTPUT) << level;
        EXPECT_EQ(faultOfReport(hepTestTakeConsole(), ztSTATUS_NO_MATCHING_OUTPUT,
                                "reads 'colour', which the vertex stage does not write"),
                  "");
    }
}

// Here names agree and locations do not, or the flags of the link contradict each other. The full
// text is a warning, and each link succeeds.
TEST(LegacyLink, WarnsOfLocationsAndFlagsThatDoNotFitTogether) {
    // The input, the flag that is added, and the pattern. The output is `v` at location 3 in each
    // row. An input without a location meets it by name and is silent.
    const std::tuple<const char*, uint32_t, const char*> rows[] = {
        {"v location(3)", 0, ""},
        {"v", 0, ""},
        {"v location(4)", 0, "'v' has location 3 in the vertex stage, and 4 in the fragment stage"},
        {"v", ztLINK_SEPARATE_STAGES, "with ztLINK_SEPARATE_STAGES the stages do not meet"},
        {"v", ztLINK_LEGACY_CODEGEN | ztLINK_NUR_CODEGEN, "0x3000.* choose two levels"},
    };
    useChip("full");
    // The guard lives until the end of the test, so the option returns to its old value after the
    // last row.
    const OptionWord forced(ztOPTION_NURCG_FORCED, 0);  // the last row would force it for all
    for (const auto& [input, flag, reason] : rows) {
        LegacyProgram program({kVertexHead + "output float4 v location(3) = t2\n MOV t1, a\n"
                                             "MOV t2, a",
                               std::string("fragment\n attribute float4 ") + input +
                                   "\n output float4 color = t1\n MOV t1, v"});
        hepTestCaptureConsole();
        // The flag is added to the common ones. Just one row has ztLINK_SEPARATE_STAGES, and that
        // warning comes although the names and types agree.
        EXPECT_EQ(program.link(kFlags | flag), ztSTATUS_OK) << input;
        const std::string console = hepTestTakeConsole();
        EXPECT_EQ(std::ranges::count(console, '\n'), *reason ? 1 : 0) << console;
        EXPECT_TRUE(std::regex_search(console, std::regex(reason))) << console;
    }
    // The legacy generator joins the two by their locations.
    LegacyProgram crossed({kVertexHead + "output float4 v location(3) = t2\n"
                                         "output float4 w location(4) = t3\n MOV t1, a\n"
                                         "MOV t2, a\n MOV t3, a",
                           "fragment\n attribute float4 v location(4)\n"
                           "output float4 color = t1\n MOV t1, v"});
    // On this level `v` at location 4 of the fragment stage would get what the vertex stage writes
    // to `w`. The names make it look right, so the difference has to be told.
    hepTestCaptureConsole();
    EXPECT_EQ(crossed.link(useLevel(ztNURCG_LEGACY)), ztSTATUS_OK);
    EXPECT_THAT(hepTestTakeConsole(), testing::HasSubstr("'v' has location 3 in the vertex stage, "
                                                         "and 4 in the fragment stage"));
}

// They meet those of other programs.
TEST(LegacyLink, SeparateStagesNeedNotFitEachOther) {
    useChip("full");
    // One ordinary name and one built-in one, since the two are looked up in different ways.
    for (const std::string input : {"v", "gl_PrimitiveID"}) {
        for (const uint32_t separate : {0u, ztLINK_SEPARATE_STAGES}) {
            // The legacy level is set in each round; the added flag is the one difference.
            const uint32_t flags = useLevel(ztNURCG_LEGACY) | separate;
            LegacyProgram program(
                {"vertex\n attribute float4 a\n output float4 gl_Position = t1\n MOV t1, a",
                 "fragment\n attribute float4 " + input + "\n output float4 color = t1\n MOV t1, " +
                     input});
            const ztSTATUS wanted = separate ? ztSTATUS_OK : ztSTATUS_NO_MATCHING_OUTPUT;
            hepTestCaptureConsole();
            EXPECT_EQ(program.link(flags), wanted);
            // The same reason is passed in both rounds. In the round that links there is no
            // refusal to which it could belong.
            EXPECT_EQ(faultOfReport(hepTestTakeConsole(), wanted, "reads '" + input + "'"), "");
        }
    }
}

// `gl_position` with a small p is an ordinary output, so the vertex stage has no position and
// nothing would be drawn. The link cannot refuse this and therefore warns.
TEST(LegacyLink, WarnsOfAMisspeltPosition) {
    useChip("full");
    // The right name runs first and must not be warned of. The fragment stage reads a uniform, so
    // no varying can confuse the picture.
    for (const std::string name : {"gl_Position", "gl_position"}) {
        LegacyProgram program(
            {"vertex\n attribute float4 a\n output float4 " + name + " = t1\n MOV t1, a",
             "fragment\n uniform float4 u\n output float4 color = t1\n MOV t1, u"});
        hepTestCaptureConsole();
        EXPECT_EQ(program.link(kFlags), ztSTATUS_OK);
        // The warning has to appear for the misspelt name and to be absent for the right one.
        EXPECT_EQ(hepTestTakeConsole().find("no output gl_Position") != std::string::npos,
                  name == "gl_position");
    }
}

// A program may be there for the values that transform feedback records. Then a missing position
// is no reason for a warning, but a recorded output that is never written is one.
TEST(LegacyLink, AProgramForTransformFeedbackNeedsNoPosition) {
    useChip("full");
    // The second row writes temp 2 instead of temp 1, where `speed` lies. The reasons are plain
    // text.
    for (const auto& [code, reason] :
         {std::pair("MUL t1, a, a", ""), {"MUL t2, a, a", "never writes its output 'speed'"}}) {
        LegacyProgram program(
            {std::string("vertex\n attribute float4 a\n output float4 speed = t1\n") + code,
             "fragment\n output float4 color = t1\n MOV t1, 1.0"});
        // A variable is needed because the call takes an array of names, here of length 1.
        const char* name = "speed";
        // Must be done before the link: the names belong to the shader and tell the link which
        // outputs are wanted.
        EXPECT_EQ(ztSHADER_SetTransformFeedbackVarying(program.shaders[0].get(), 1, &name, 0),
                  ztSTATUS_OK);
        hepTestCaptureConsole();
        EXPECT_EQ(program.link(kFlags), ztSTATUS_OK);
        const std::string console = hepTestTakeConsole();
        // One line at most, so the missing position is not told beside the missing write.
        EXPECT_EQ(std::ranges::count(console, '\n'), *reason ? 1 : 0) << console;
        EXPECT_THAT(console, testing::HasSubstr(reason));
    }
}

// A front end that numbers outputs one by one gives a matrix a location that reaches over the next.
TEST(LegacyLink, OutputsThatAreFoundByNameMayOverlap) {
    for (const uint32_t level : {0, 1, 2}) {
        useChip("full");
        const uint32_t flags = useLevel(level);
        // ztLINK_VALIDATED takes the link through fewer or other checks, and the answer must be
        // the same. The fragment stage reads m[1] and `v`, which are both at location 2 by the
        // numbers.
        for (const uint32_t flag : {0u, uint32_t{ztLINK_VALIDATED}}) {
            LegacyProgram program(
                {"vertex\n attribute float4 a\n output float4 gl_Position = t1\n MOV t1, a\n"
                 "output matrix3x3 m location(1) = t2\n output float4 v location(2) = t5\n"
                 "MOV t2.xyz, a\n MOV t3.xyz, a.yzw\n MOV t4.xyz, a.zwx\n MOV t5, a.wzyx",
                 "fragment\n attribute matrix3x3 m\n attribute float4 v\n"
                 "output float4 color location(0) = t1\n ADD t1, m[1].xyzz, v"});
            hepTestCaptureConsole();
            EXPECT_EQ(program.link(flags | flag), ztSTATUS_OK) << level << flag;
            // Also no warning, since there is nothing that the front end would have to change.
            EXPECT_EQ(hepTestTakeConsole(), "") << level << flag;
        }
    }
}

// In the language gl_Color is an input too.
TEST(LegacyLink, TheColourOfAVertexComesInAsItsFrontColour) {
    // The colour is the attribute with its components in reverse, so it cannot be taken for the
    // position.
    const std::string vertex =
        "vertex client(3) version(1, 0)\n attribute float4 a\n output float4 gl_Position = t1\n"
        "output float4 gl_FrontColor = t2\n MOV t1, a\n MOV t2, a.wzyx";
    // Makes the fragment stage with the given name for its input. Its output is called gl_Color in
    // both uses.
    const auto fragment = [](const std::string& name) {
        return "fragment client(3) version(1, 0)\n output float4 gl_Color = t1\n attribute "
               "float4 " +
               name + "\n MUL t1, " + name + ", 0.5";
    };
    for (const uint32_t level : kLevels)
        EXPECT_EQ(legacyLinksRight({vertex, fragment("gl_FrontColor")}, {.level = level}), "");
    // Here the input has the name that the language uses, which is also that of the output. The
    // report should tell the front end the name that is meant.
    LegacyProgram program({vertex, fragment("gl_Color")});
    hepTestCaptureConsole();
    // The status is not fixed. It is handed to faultOfReport, which judges the report with
    // whatever the link gave.
    const ztSTATUS status = program.link(useLevel(ztNURCG_FULL_LINKER));
    EXPECT_EQ(faultOfReport(hepTestTakeConsole(), status, "'gl_Color': .* called gl_FrontColor"),
              "");
}

// A chip that is described without registers for a thread cannot run anything. The link has to
// name the field that is wrong, so that nobody looks for the fault in the shader.
TEST(LegacyLink, SaysThatTheChipsDescriptionLacksRegisters) {
    useChip("full");
    const uint32_t flags = kFlags | useLevel(ztNURCG_LEGACY);
    // Set after useChip, which fills in the description. The field is spoilt in the description
    // that is in use, and not in a copy.
    ztGetHWCaps()->threadRegCount = 0;
    LegacyProgram program(
        {"vertex\n attribute float4 a\n output float4 gl_Position = t1\n MOV t1, a",
         "fragment\n output float4 color = t1\n MOV t1, 1.0"});
    hepTestCaptureConsole();
    // As the field is to be named, the test takes the status as it comes and asks for
    // "threadRegCount" in the report.
    const ztSTATUS status = program.link(flags);
    EXPECT_EQ(faultOfReport(hepTestTakeConsole(), status, "threadRegCount"), "");
}

// Both are legal, and may be forgotten.
TEST(LegacyLink, WarnsOfWhatTheVertexStageLeavesOut) {
    // `missing` is the name that has to be told, with its quotes, or null where nothing is.
    const struct {
        const char *vertex, *fragment, *missing;
    } rows[] = {
        {"MOV t1, a \n MOV t2, a", "MOV t1, v", nullptr},
        {"MOV t2, a", "MOV t1, v", "'gl_Position'"},
        {"MOV t1, a", "MOV t1, v", "'v'"},
        {"MOV t1, a", "MOV t1, 1.0", nullptr},
    };
    // Level 1 runs on another chip than the other two, so the warning is not tied to one pair of
    // chip and level.
    for (const uint32_t level : {0u, 1u, 2u}) {
        useChip(level == 1 ? "es3" : "full");
        const uint32_t flags = kFlags | useLevel(level);
        for (const auto& [vertex, fragment, missing] : rows) {
            LegacyProgram program(
                {std::string("vertex\n attribute float4 a\n output float4 gl_Position = t1\n "
                             "output float4 v = t2\n ") +
                     vertex,
                 std::string("fragment\n attribute float4 v\n output float4 color = t1\n ") +
                     fragment});
            hepTestCaptureConsole();
            EXPECT_EQ(program.link(flags), ztSTATUS_OK);
            const std::string console = hepTestTakeConsole();
            // Both kinds of omission print one line, and a program where both are in order prints
            // none.
            EXPECT_EQ(std::ranges::count(console, '\n'), missing ? 1 : 0) << console;
            // For a null pointer an empty text is searched for, which is found at once. Giving the
            // null pointer to find would not be allowed.
            EXPECT_NE(console.find(missing ? missing : ""), console.npos) << console;
        }
    }
}

// Writes a line `count` times and puts the number of the round, from 0 on, in the place of each #.
// So repeated(2, "MOV t#, a") gives "MOV t0, a" and "MOV t1, a", each with a line break. A count
// of 0 gives an empty text.
std::string repeated(uint32_t count, const std::string& line) {
    std::string text;
    // All # of a line get the same number: "output float4 v# = t1#" becomes v0 = t10 in the first
    // round and v16 = t116 in the seventeenth.
    for (uint32_t i = 0; i < count; ++i)
        text += replaced(line, "#", std::to_string(i).c_str()) + "\n";
    return text;
}

// Each sine takes several instructions of the chip, so the code is longer than it looked.
TEST(LegacyLink, CodeThatOutgrowsTheStatesRunsFromMemoryWhereItCan) {
    // The added constants are 0.5, 1.5 and so on, which keeps the steps from being equal. The code
    // depends on one uniform, and each step on the one before, so nothing can be left out.
    const std::string sines =
        "uniform float4 u\n MOV t1, u\n" + repeated(70, "SIN t2, t1\n ADD t1, t2, #.5");
    // Linked as a program and as a pipeline, since the two lay out the states of the stages in
    // different ways.
    for (const uint32_t level : {ztNURCG_LEGACY, ztNURCG_NUR})
        for (const bool isPipeline : {false, true})
            EXPECT_EQ(linksRight({"vertex\n output float4 gl_Position = t1\n" + sines,
                                  "fragment\n output float4 o location(0) = t1\n" + sines},
                                 {.chip = "unified", .level = level, .isPipeline = isPipeline}),
                      "")
                << level << isPipeline;
}

// The chip has more. Of an array only the elements up to the last that is read count where the link
// may cut it.
TEST(LegacyLink, UniformsStayWithinTheLimitsOfTheLanguage) {
    // First the result where arrays are cut, then where they stay whole. u[9] with a read of u[7]
    // is cut to 8 vectors and fits the limit of 8, while the whole array has 9. A matrix4x4 takes
    // four vectors, so two of them make 8. A float2 counts as a full vector, so nine of them are
    // too many.
    const std::tuple<const char*, bool, bool> cases[] = {
        {"uniform float4 u[8]\n MOV t1, u[7]", true, true},
        {"uniform float4 u[9]\n MOV t1, u[7]", true, false},
        {"uniform float4 u[9]\n MOV t1, u[8]", false, false},
        {"uniform matrix4x4 m[2]\n MOV t1, m", true, true},
        {"uniform matrix4x4 m[3]\n MOV t1, m", false, false},
        {"uniform sampler2D s[3]\n TEXLD t1, s[1], a.xy", true, false},
        {"uniform sampler2D s[3]\n TEXLD t1, s[2], a.xy", false, false},
        {"uniform int4 i\n uniform image2D s[3]\n IMAGE_RD t1, s[1], i.xy", true, false},
        {"uniform int4 i\n uniform image2D s[3]\n IMAGE_RD t1, s[2], i.xy", false, false},
        {"uniform uint counters[2] flags(0x80000)\n I2F t1, counters[1]", true, true},
        {"uniform uint counters[3] flags(0x80000)\n I2F t1, counters[2]", false, false},
        {"uniform float2 u[9]\n MOV t1.xy, u[8]", false, false},
    };
    useChip("full");
    // The flags of this level contain ztLINK_CUT_UNIFORM_ARRAYS, which the second run of each row
    // takes away again.
    const uint32_t flags = useLevel(ztNURCG_LEGACY);
    // Limits of the language, and not of the chip. They are lowered after useChip has filled them,
    // so that short texts reach them: 8 vectors, 2 samplers, 2 images and 2 counted uniforms.
    ztGetGLSLCaps()->words[ztGLSL_STAGE_UNIFORM_VECTORS] = 8;
    ztGetGLSLCaps()->words[ztGLSL_STAGE_SAMPLERS] = 2;
    ztGetGLSLCaps()->words[ztGLSL_STAGE_IMAGES] = 2;
    ztGetGLSLCaps()->words[ztGLSL_STAGE_COUNTED_UNIFORMS] = 2;
    for (const auto& [code, fitsWhenCut, fitsWhole] : cases) {
        // The program is built again for each of the two runs, because cutting changes the
        // declarations.
        for (const bool isCut : {true, false}) {
            LegacyProgram program(
                {"vertex\n attribute float4 a\n output float4 gl_Position = t1\n" +
                 std::string(code)});
            hepTestCaptureConsole();
            // The two expectations of the row are chosen by the same variable as the flags, so
            // they cannot be exchanged.
            EXPECT_EQ(program.link(isCut ? flags : flags & ~ztLINK_CUT_UNIFORM_ARRAYS),
                      (isCut ? fitsWhenCut : fitsWhole) ? ztSTATUS_OK : ztSTATUS_LIMIT_EXCEEDED)
                << code << isCut;
            (void)hepTestTakeConsole();
        }
    }
    // For some applications a pair counts as half a vector.
    const ListedApp app(tzc::kExactUniformCountApps);
    // With the application on the list, 16 pairs count as 8 vectors and fit the limit of 8. The
    // seventeenth would need a ninth vector.
    for (const auto& [length, fits] : {std::pair{16, true}, {17, false}}) {
        // The last element is read, so that cutting the array cannot make it shorter than its
        // declared length.
        const std::string end = std::to_string(length - 1);
        LegacyProgram program({"vertex\n output float4 gl_Position = t1\n uniform float2 u[" +
                               std::to_string(length) + "]\n MOV t1, u[" + end + "].xyxy"});
        EXPECT_EQ(program.link(flags), fits ? ztSTATUS_OK : ztSTATUS_LIMIT_EXCEEDED) << length;
    }
}

// Each has its status, and leaves no state and no video memory.
TEST(LegacyLink, TheOlderGeneratorRefusesWhatDoesNotFit) {
    // Head of a vertex stage without code. Rows that need their own declarations or code go on
    // from here.
    const std::string vertex = "vertex\n attribute float4 a\n output float4 gl_Position = t1\n";
    // The same for the fragment stage. Its output has location 0, which the rows about locations
    // used twice rely on.
    const std::string fragment = "fragment\n output float4 o location(0) = t1\n";
    // A complete pair that links. Further declarations may stand behind the code.
    const std::string plainVertex = vertex + "MOV t1, a\n",
                      plainFragment = fragment + "MOV t1, 1.0\n";
    // Declares `count` things and adds them all up, so none of them can be dropped as unread. Each
    // sum is turned by .yzwx before the next, which keeps the additions from being joined. In both
    // strings the # is the number of the thing; a declaration may also be empty, as in the row for
    // too many instructions.
    const auto sum = [](uint32_t count, const std::string& declared, const std::string& term) {
        return repeated(count, declared) + "MOV t1, 0.0\n" +
               repeated(count, "ADD t2, t1.yzwx, " + term + "\n MOV t1, t2");
    };
    // Adds one text to each stage of the plain pair. Used where the stages have to agree, or where
    // one of them declares too much.
    const auto withUniform = [&](const std::string& one, const std::string& other) {
        return std::vector{plainVertex + one, plainFragment + other};
    };
    // Adds an output to the vertex stage and an input to the fragment stage, which reads v.x. The
    // input must therefore be called `v`, and the output may have another name.
    const auto withVarying = [&](const std::string& output, const std::string& input) {
        return std::vector{plainVertex + output, fragment + input + "\n MOV t1, v.x"};
    };
    // Makes the same texts ones of ES 2, which has other rules for the precision and the
    // interpolation of varyings.
    const auto asEs2 = [](std::vector<std::string> texts) {
        for (std::string& text : texts) {
            // The first line of a text names the stage, and the version goes to its end, before
            // the first line break.
            text.insert(text.find('\n'), " client(3) version(1, 1)");
            // ES 2 has no outputs with locations, so the colour gets its built-in name. The
            // brackets are escaped because the pattern is a regular expression.
            text = replaced(text, "o location\\(0\\)", "gl_Color");
        }
        return texts;
    };
    // The same for desktop GL, with the version as a parameter. Rows use it to show where a rule
    // ends: a difference in flags(512) is refused in 4.1 and links in 4.2, and one in `flat` is
    // refused in 4.3 and links in 4.4.
    const auto asDesktop = [](const char* version, std::vector<std::string> texts) {
        for (std::string& text : texts)
            text.insert(text.find('\n'),
                        " client(7) language(GL) version(" + std::string(version) + ")");
        return texts;
    };
    // Reads an array through an index from a uniform, so the link cannot know which elements are
    // needed and has to keep them all. With 9000 elements and the index vector there are 9001
    // vectors, or 36004 components, the number in the expected report.
    const auto reading = [](uint32_t length) {
        return "uniform int4 i\n uniform float4 u[" + std::to_string(length) +
               "]\n MOV i3.x, i.x\n MOV t1, u[i3.x]";
    };
    // The name of a chip may take features away: "unified-" with the number of one is that chip
    // without it.
    const std::string statesOnly = "unified-" + std::to_string(TZC_HW_SEPARATE_START_END_STATES);
    // Two hundred instructions before sines are expanded. Both stages get them in the last row,
    // where one stage alone would have fit.
    const std::string sines =
        "uniform float4 u\n MOV t1, u\n" + repeated(100, "SIN t2, t1\n ADD t1, t2, u");
    // Chip, texts, status and an optional pattern. The chip is a plain pointer, so `statesOnly`
    // has to outlive the table.
    const struct {
        const char* chip;
        std::vector<std::string> texts;
        ztSTATUS status;
        const char* reason = "";
    } cases[] = {
        {"full", withVarying("output float4 v = t2", "attribute float4 v"), ztSTATUS_OK},
        {"full", withVarying("", "attribute float4 v"), ztSTATUS_NO_MATCHING_OUTPUT},
        {"full", withUniform("", "attribute float4 unread"), ztSTATUS_OK},
        {"full", withVarying("output float3 v = t2", "attribute float4 v"),
         ztSTATUS_INTERFACE_MISMATCH},
        {"full", withVarying("output float4 v flat = t2", "attribute float4 v"),
         ztSTATUS_INTERFACE_MISMATCH},
        {"full", withVarying("output float4 w location(5) = t2", "attribute float4 v location(5)"),
         ztSTATUS_OK},
        {"full", withVarying("output float3 w location(5) = t2", "attribute float4 v location(5)"),
         ztSTATUS_INTERFACE_MISMATCH, "'w' of the vertex stage and 'v'"},
        {"full", withVarying("output float4 v flags(512) = t2", "attribute float4 v"), ztSTATUS_OK},
        {"full", asEs2(withVarying("output float4 v flags(512) = t2", "attribute float4 v")),
         ztSTATUS_INTERFACE_MISMATCH},
        {"full",
         asDesktop("4, 1", withVarying("output float4 v flags(512) = t2", "attribute float4 v")),
         ztSTATUS_INTERFACE_MISMATCH},
        {"full",
         asDesktop("4, 2", withVarying("output float4 v flags(512) = t2", "attribute float4 v")),
         ztSTATUS_OK},
        {"full", asDesktop("4, 3", withVarying("output float4 v flat = t2", "attribute float4 v")),
         ztSTATUS_INTERFACE_MISMATCH},
        {"full", asDesktop("4, 4", withVarying("output float4 v flat = t2", "attribute float4 v")),
         ztSTATUS_OK},
        {"full", asDesktop("1, 3", withUniform("uniform float4 u", "uniform mediump float4 u")),
         ztSTATUS_OK},
        {"full", withUniform("", "output float4 p location(0) = t2"), ztSTATUS_LOCATION_USED_TWICE},
        {"full",
         withUniform("attribute matrix2x2 m location(40)\n attribute float n location(41)", ""),
         ztSTATUS_LOCATION_USED_TWICE},
        {"full", withUniform("attribute float4 n location(0)\n attribute matrix2x2 m", ""),
         ztSTATUS_OK},
        {"full",
         withUniform("attribute float n location(41)\n attribute matrix2x2 m location(40)", ""),
         ztSTATUS_LOCATION_USED_TWICE},
        {"full", withUniform("", "output float #Depth location(0) = t2"), ztSTATUS_OK},
        {"full", withUniform("uniform float4 u", "uniform int4 u"), ztSTATUS_UNIFORM_MISMATCH},
        {"full", withUniform("uniform float4 u", "uniform mediump float4 u"),
         ztSTATUS_UNIFORM_MISMATCH},
        {"full", withUniform("uniform defaultp int u", "uniform int u"), ztSTATUS_OK},
        {"full", withUniform("uniform defaultp sampler2D u", "uniform lowp sampler2D u"),
         ztSTATUS_OK},
        {"full", asEs2(withUniform("uniform defaultp float u", "uniform float u")), ztSTATUS_OK},
        {"full", withUniform("uniform defaultp bool u", "uniform defaultp bool u"), ztSTATUS_OK},
        // Each stage has only those members of the default block that it declares.
        {"full",
         withUniform("uniformblock #DefaultUBO size(16) { float a  int b }",
                     "uniformblock #DefaultUBO size(16) { int b }"),
         ztSTATUS_OK},
        {"full",
         withUniform("uniformblock #DefaultUBO size(16) { float a  int b }",
                     "uniformblock #DefaultUBO size(16) { int a }"),
         ztSTATUS_UNIFORM_MISMATCH},
        {"full",
         withUniform("uniform struct s { float a }", "uniform struct s { mediump float a }"),
         ztSTATUS_UNIFORM_MISMATCH},
        {"full",
         withUniform("uniform struct s[2] { float a }", "uniform struct s[2] { float a  float b }"),
         ztSTATUS_UNIFORM_MISMATCH},
        {"full",
         withUniform("uniformblock B size(16) { float a }", "uniformblock B size(16) { int a }"),
         ztSTATUS_UNIFORM_MISMATCH},
        {"full", withUniform("uniformblock B size(99999999) { float a }", ""),
         ztSTATUS_LIMIT_EXCEEDED},
        {"full",
         {vertex + reading(9000)},
         ztSTATUS_LIMIT_EXCEEDED,
         "36004 components of uniforms, of at most 1024; a float counts as four"},
        {"full", asDesktop("4, 1", {vertex + reading(600)}), ztSTATUS_NOT_FOUND,
         "more constant registers for its uniforms than"},
        {"full",
         {vertex + "uniform sampler2D s[40]\n TEXLD t1, s, t1"},
         ztSTATUS_LIMIT_EXCEEDED,
         "more textures than"},
        {"full", {vertex + sum(17, "attribute float4 a#", "a#")}, ztSTATUS_TOO_MANY_INPUTS},
        {"full",
         {plainVertex + repeated(17, "output float4 v# = t1#"),
          fragment + sum(17, "attribute float4 v#", "v#")},
         ztSTATUS_TOO_MANY_VARYINGS},
        {"full",
         {plainVertex + "CALL f\n function f() {\n MOV t2, t1\n CALL f\n RET\n }"},
         ztSTATUS_INVALID_DATA,
         "'f' .* calls itself"},
        {"full", withUniform("", "output float4 p location(12) = t2"), ztSTATUS_TOO_MANY_OUTPUTS},
        {"full", withUniform("", "output float4 gl_Color location(1) = t2"),
         ztSTATUS_TOO_MANY_OUTPUTS},
        {"basic", {plainVertex, plainFragment}, ztSTATUS_NO_ES30_SUPPORT},
        {"full",
         {plainVertex, "geometry layout(1, 3, 4, 5)\n output float4 gl_Position = t1\n MOV t1, 1.0",
          plainFragment},
         ztSTATUS_FAILED,
         "only the full linker"},
        {"es3", {"kernels\n kernel k() {\n RET\n }"}, ztSTATUS_NO_OPENCL_SUPPORT},
        {"small",
         {vertex + "uniform float4 u\n" + sum(300, "", "u")},
         ztSTATUS_TOO_MANY_INSTRUCTIONS},
        // Each stage would fit alone.
        {statesOnly.c_str(), {vertex + sines, fragment + sines}, ztSTATUS_TOO_MANY_INSTRUCTIONS},
    };
    // Has to be taken back at the end, as the chip of the tests is shared with those that follow.
    hepTestChip().userDebug = 1;  // what is printed beside the report counts among the results
    for (const auto& [chip, texts, status, reason] : cases) {
        // Chosen for each row, because some rows need a smaller chip.
        useChip(chip);
        // The long ones compute with uniforms alone.
        const uint32_t flags = useLevel(ztNURCG_LEGACY) & ~ztLINK_FOLD_LTC;
        LegacyProgram program(texts);
        hepTestCaptureConsole();
        // The end of long programs is cut off, so that a failure can still be read.
        EXPECT_EQ(program.link(flags), status) << "case " << texts.back().substr(0, 200);
        EXPECT_EQ(faultOfReport(hepTestTakeConsole(), status, reason), "");
        // What follows is about refusals. A successful link has a state, and the program frees it.
        if (status == ztSTATUS_OK) continue;
        // Neither hints nor states may be left, or a driver that looks at the pointers would use a
        // program that does not exist.
        EXPECT_FALSE(program.state.hints || program.state.stateBuffer || program.state.stateDelta);
        // The program of the round before is gone by now, so a count of 0 says that this link has
        // given back all the video memory it took.
        EXPECT_EQ(hepTestVideoMemoryNodeCount(), 0);
    }
    hepTestChip().userDebug = 0;
}

// Two stages that declare the same block share one binding in the driver. They must agree in the
// binding point, the layout and the shape of an array of blocks, and not just in their members.
TEST(LegacyLink, BlocksOfTwoStagesAgreeInAllThatADriverBinds) {
    useChip("full");
    const uint32_t flags = useLevel(ztNURCG_LEGACY);
    // Links a pair in which the fragment stage alone is changed. `blocks` is a pointer to the
    // member of ztSHADER that holds the blocks, which lets one function serve uniform and storage
    // blocks.
    const auto linked = [&](auto blocks, const std::string& kind, auto change) {
        // Two blocks, so that one of them can be made to look like the neighbour of the other in
        // an array.
        const std::string two = kind + " a size(16) { float4 x offset(0) }\n" + kind +
                                " b size(16) { float4 y offset(0) }\n";
        LegacyProgram program(
            {"vertex\n attribute float4 p\n output float4 gl_Position = t1\n" + two + "MOV t1, p",
             "fragment\n output float4 o location(0) = t1\n" + two + "MOV t1, 1.0"});
        // The change gets the array of blocks of the fragment stage. It runs before the link and
        // leaves the vertex stage as it was.
        change(program.shaders[ztHINTS_STAGE_FRAGMENT].get()->*blocks);
        return program.link(flags);
    };
    // The same five programs for each kind of block, of which just the unchanged one links. The
    // kinds differ in the status for the refusal.
    const auto expect = [&](auto blocks, const std::string& kind, ztSTATUS refusal) {
        // The pair as it stands. If this failed, the refusals below would prove nothing.
        EXPECT_EQ(linked(blocks, kind, [](auto**) {}), ztSTATUS_OK);
        EXPECT_EQ(linked(blocks, kind, [](auto** all) { all[1]->bindingPoint = 3; }), refusal);
        // Flips the lowest bit, which gives another layout than that of the vertex stage, whatever
        // the number was.
        EXPECT_EQ(linked(blocks, kind, [](auto** all) { all[1]->storageKind ^= 1; }), refusal);
        // An array of blocks, of which the other stage has single ones.
        EXPECT_EQ(linked(blocks, kind, [](auto** all) { all[0]->description.nextBlock = 1; }),
                  refusal);
        // The second of two blocks says that there is one before it, and the first says nothing of
        // a next. Either half of the chain has to be enough for a refusal.
        EXPECT_EQ(linked(blocks, kind, [](auto** all) { all[1]->description.prevBlock = 0; }),
                  refusal);
    };
    // The two statuses differ, though the rule is the same.
    expect(&ztSHADER::uniformBlocks, "uniformblock", ztSTATUS_UNIFORM_MISMATCH);
    expect(&ztSHADER::storageBlocks, "storageblock", ztSTATUS_STORAGE_BLOCK_MISMATCH);
}

// GLSL lets all declarations but one leave the binding out.
TEST(LegacyLink, TheBindingOfASamplerHoldsForAllStages) {
    useChip("full");
    for (const uint32_t level : {0, 1, 2}) {
        // Each stage is the giver once, as the link goes through the stages in a fixed order and
        // could carry a binding in one direction alone.
        for (const uint32_t giver : {ztHINTS_STAGE_VERTEX, ztHINTS_STAGE_FRAGMENT}) {
            const uint32_t flags = useLevel(level);
            LegacyProgram program(
                {"vertex\n attribute float4 p\n output float4 gl_Position = t1\n"
                 "uniform sampler2D s\n TEXLD t1, s, p",
                 "fragment\n output float4 o location(0) = t1\n"
                 "uniform sampler2D s\n TEXLD t1, s, 0.5"});
            // Gives a reference, so the same function sets the binding before the link and reads
            // it afterwards. Each stage has the sampler as its first and only uniform.
            const auto bindingOf = [&](uint32_t stage) -> int32_t& {
                return program.shaders[stage]->uniforms[0]->bindingPoint;
            };
            // Set by hand and for one stage; the other keeps what the parser gives to a sampler
            // without a binding.
            bindingOf(giver) = 3;
            EXPECT_EQ(program.link(flags), ztSTATUS_OK) << level << giver;
            EXPECT_EQ(bindingOf(ztHINTS_STAGE_VERTEX), 3);
            EXPECT_EQ(bindingOf(ztHINTS_STAGE_FRAGMENT), 3);
        }
    }
}

// The application fills one buffer for both.
TEST(LegacyLink, BlocksOfTwoStagesHaveOneLayout) {
    // The layout of the vertex stage. It goes behind the name of the block, so the last part of
    // this test can give it to a block with another name.
    const std::string mine = "size(32) { float4 m offset(0) }\n";
    // The same layout, then one with another size, and then one with another offset. The first
    // must link and the other two must not.
    const std::string others[] = {mine, "size(64) { float4 m offset(0) }\n",
                                  "size(32) { float4 m offset(16) }\n"};
    useChip("full");
    for (const uint32_t level : kLevels) {
        const uint32_t flags = useLevel(level);
        for (const std::string& other : others) {
            LegacyProgram program({kVertexHead + "uniformblock B " + mine + "LOAD t1, B, 0",
                                   "fragment\n output float4 o location(0) = t1\n uniformblock B " +
                                       other + "LOAD t1, B, 0"});
            // Says both things at once: equal layouts link, and others do not. Which status a
            // level gives for the refusal is left open.
            EXPECT_EQ(program.link(flags) == ztSTATUS_OK, other == mine) << level << other;
        }
        // The check that follows is one of the full linker.
        if (level != ztNURCG_FULL_LINKER) continue;
        // The blocks have different names, `B` and `C`, and each has a member `m`. The names of
        // members are seen without that of the block, so `m` would mean two things.
        LegacyProgram named({kVertexHead + "uniformblock B " + mine + "LOAD t1, B, 0",
                             "fragment\n output float4 o location(0) = t1\n uniformblock C " +
                                 mine + "LOAD t1, C, 0"});
        hepTestCaptureConsole();
        const ztSTATUS status = named.link(flags);
        EXPECT_EQ(status, ztSTATUS_DECLARATION_MISMATCH);
        EXPECT_EQ(faultOfReport(hepTestTakeConsole(), status,
                                "'m' lies in the block 'B' of the vertex stage, and in 'C' of"),
                  "");
    }
}

// Odd requests must get a status and not crash: no stage at all, no kernel, a shader with an
// unknown type, and pipelines without a state.
TEST(LegacyLink, ARequestWithoutStagesOrStatesHasItsAnswer) {
    useChip("full");
    ztPROGRAM_STATE state = {};
    // Both stages may be missing one at a time, as other tests show, but not together.
    EXPECT_EQ(ztLinkShaders(nullptr, nullptr, kFlags, &state), ztSTATUS_STAGES_NOT_LINKABLE);
    EXPECT_EQ(ztLinkKernel(nullptr, kFlags, &state), ztSTATUS_INVALID_ARGUMENT);

    const std::string vertex =
        "vertex\n attribute float4 a\n output float4 gl_Position = t1\n MOV t1, a";
    const std::string fragment = "fragment\n output float4 o location(0) = t1\n MOV t1, 1.0";
    Shaders odd({vertex, fragment});
    // Changed behind the parser. No stage has the type 7, so code that uses the type as an index
    // must be stopped before it.
    odd.all[0]->type = 7;
    hepTestCaptureConsole();
    // The report has to name the number that was found, which the front end can then look for.
    const ztSTATUS oddStatus = ztLinkShaders(odd.all[0], odd.all[1], kFlags, &state);
    EXPECT_EQ(faultOfReport(hepTestTakeConsole(), oddStatus, "type 7 of a shader is no"), "");
    for (const uint32_t level : {ztNURCG_LEGACY, ztNURCG_FULL_LINKER}) {
        const uint32_t flags = useLevel(level);
        // Links a pipeline and gives no state, so the result is the status alone. The shaders are
        // gone when the function returns.
        const auto linkPipeline = [&](const std::vector<std::string>& texts) {
            Shaders shaders(texts);
            return ztLinkProgramPipeline(shaders.all.size(), shaders.all.data(), nullptr);
        };
        EXPECT_EQ(linkPipeline({vertex, fragment}), ztSTATUS_OK);
        // A fragment stage alone makes no pipeline, whereas a compute stage alone does.
        EXPECT_EQ(linkPipeline({fragment}), ztSTATUS_STAGES_NOT_LINKABLE);
        EXPECT_EQ(linkPipeline({"compute"}), ztSTATUS_OK);
        // Only the new linker has more stages.
        const ztSTATUS status = level ? ztSTATUS_OK : ztSTATUS_FAILED;
        const std::string geometry = "geometry layout(1, 3, 4, 5)";
        EXPECT_EQ(linkPipeline({vertex, geometry, fragment}), status);
        // The same three stages as a program, which has to get the same answer as the pipeline.
        Shaders program({vertex, geometry, fragment});
        EXPECT_EQ(ztLinkProgram(3, program.all.data(), flags, nullptr, nullptr), status);
    }
}

// How precise the mode for two fragments at a time shall be comes from the application with the
// link, unless the option has been given from outside. Then the given value stays.
TEST(LegacyLink, TheApplicationSaysHowPreciseTwoFragmentsAtATimeAreUnlessItIsGiven) {
    useChip("full");
    for (const bool isGiven : {false, true}) {
        // The guards set an option for the time of one round and are undone in reverse order at
        // its end.
        const OptionWord given(ztOPTION_DUAL16_HIGHP_GIVEN, isGiven);
        const OptionWord word(ztOPTION_DUAL16_HIGHP, 1);
        Shaders shaders({"vertex", "fragment"});
        // Different from the 1 that the option has before, so that it can be seen which of the two
        // won.
        const uint32_t wanted = 5;
        ASSERT_EQ(ztLinkProgram(2, shaders.all.data(), kFlags, &wanted, nullptr), ztSTATUS_OK);
        // The link writes the wish of the application into the option itself, where it is read
        // here.
        EXPECT_EQ(ztGetOptimizerOption()[ztOPTION_DUAL16_HIGHP], isGiven ? 1u : 5u);
    }
}

// The driver gives both the value of one vertex attribute.
TEST(LegacyLink, InputsOfEs2MayShareALocation) {
    // The bits of the floats 1, 2, 3 and 4. Both names get the same value, since a driver has one
    // value for a location.
    const std::vector<uint32_t> value = {0x3f800000, 0x40000000, 0x40400000, 0x40800000};
    // Once directly and once after saving and loading, which must keep the double use of the
    // location.
    for (const bool isReloaded : {false, true})
        EXPECT_EQ(
            legacyLinksRight({"vertex client(3) version(1, 1)\n attribute float4 first\n"
                              "attribute float4 a location(3)\n attribute float4 b location(3)\n"
                              "attribute float4 last location(5)\n output float4 gl_Position = t1\n"
                              "MUL t1, a, 2.0\n JMP.L end, first.x, 0.0\n ADD t1, b, last\n end:",
                              "fragment client(3) version(1, 1)\n output float4 gl_Color = t1\n"
                              "MOV t1, 1.0"},
                             {.chip = "es3",
                              .level = ztNURCG_LEGACY,
                              .isReloaded = isReloaded,
                              .input = {.values = {{"a", value}, {"b", value}}}}),
            "")
            << isReloaded;
}

// A program with more constants than fit into the code of the shader itself, so that they are
// loaded as uniforms. Their values must be found again in a program that was saved.
TEST(LegacyLink, ASavedProgramHasTheConstantsThatItLoads) {
    const std::string vertex =
        "vertex\n attribute float4 a\n output float4 gl_Position = t1\nMOV t1, a";
    std::string constants = "fragment\n uniform float4 u\n output float4 color = t1\nMOV t1, u\n";
    // Adds 399 instructions, by turns MUL and ADD, so that neither kind can be joined into one.
    // The number is written behind "1.0": the first constant is 1.01 and the last one 1.0399.
    for (uint32_t i = 1; i < 400; ++i)
        constants += std::string(i % 2 ? "MUL" : "ADD") + " t1, t1, 1.0" + std::to_string(i) + "\n";
    // The run without saving tells whether a failure comes from the link or from the saved form.
    for (const uint32_t level : {0, 1, 2})
        for (const bool isReloaded : {false, true})
            EXPECT_EQ(
                legacyLinksRight({vertex, constants}, {.level = level, .isReloaded = isReloaded}),
                "")
                << level << isReloaded;
}

// A saved program keeps its client and language. Desktop GL is tried with a pair of stages and
// with a compute shader, as the two are saved in different ways.
TEST(LegacyLink, ASavedProgramMayBeOfDesktopOpenGl) {
    // Goes into the first line of each text, behind the name of the stage and, for compute, its
    // layout.
    const std::string head = " client(7) language(GL) version(4, 6)";
    for (const uint32_t level : {ztNURCG_LEGACY, ztNURCG_FULL_LINKER}) {
        // One setup for both programs of a round; each of them is linked, saved and loaded.
        const LegacySetup setup = {.level = level, .isReloaded = true};
        EXPECT_EQ(legacyLinksRight({"vertex" + head +
                                        "\n attribute float4 a\n output float4 gl_Position = t1\n"
                                        "MOV t1, a",
                                    "fragment" + head +
                                        "\n uniform float4 u\n output float4 o = t1\n MOV t1, u"},
                                   setup),
                  "")
            << level;
        // The uniform is stored into the block, so its value must come through the saved form too.
        EXPECT_EQ(legacyLinksRight(
                      {"compute layout(1, 1, 1, 1)" + head +
                       "\n storageblock b size(16) { float4 x offset(0) }\n uniform float4 u\n"
                       "MOV t1, u\n STORE t1, b.x, 0u"},
                      setup),
                  "")
            << level;
    }
}

// Options make the linker print its steps. Asking for them must not change the code, and the
// headings must come in the order of the steps.
TEST(LegacyLink, ShowsItsStepsWhenAskedAndTakesTheSameOnes) {
    // Code that gives several steps something to do. The MOV before the ADD and the remainder of
    // integers by 7 belong to headings that the first case waits for.
    const std::string vertex = R"(vertex
        attribute float4 a
        uniform int4 n
        output float4 gl_Position = t1
        output float4 v = t2
        MOV t1, a
        ADD t1, t1.yzwx, a
        MOD i3, n, 7
        I2F t2, i3)";
    const std::string fragment =
        "fragment\n attribute float4 v\n output float4 o location(0) = t1\n MUL t1, v, v.w";
    // Needed for the full linker, which takes more stages than two.
    const std::string geometry =
        "geometry layout(1, 3, 4, 5)\n output float4 gl_Position = t1\n"
        "output float4 v = t2\n MOV t1, 1.0\n MOV t2, 2.0\n EMIT_VERTEX";
    // Samples an image with a sampler that is given as a number, and reads the id of the group.
    // The headings of the last case are about these two.
    const std::string kernel = R"(kernels shared(10)
        attribute uint3 #group_id
        uniform image2d_t picture
        uniform int how
        kernel k(global data = u8.x) size(1, 1, 1) {
            I2F t9.xy, #group_id.xy
            MOV u10, picture
            IMAGE_SAMPLER u12, u10, how.x
            IMAGE_RD t11, u10, t9.xy
            STORE t11, u8.x, 0u
            RET
        })";
    // The titles are in the order in which they must be found, and need not be all that is
    // printed.
    const struct {
        const char* chip;
        uint32_t level;
        std::vector<std::string> texts;
        std::vector<const char*> titles;
    } cases[] = {
        {"es3",
         ztNURCG_LEGACY,
         {vertex, fragment},
         {"Incoming Vertex Shader", "Incoming Fragment Shader", "After add mov before",
          "After convert 32bit Modulus", "Incoming vertex shader", "Incoming fragment shader",
          "Removed dead code from the fragment shader", "Linked vertex shader",
          "Linked fragment shader", "Optimized the vertex shader",
          "Cleaned up the fragment tree."}},
        {"full",
         ztNURCG_NUR,
         {vertex, fragment},
         {"Incoming Vertex Shader", "Converted NUR shader IR", "(from NUR)", "(after NUR pass)"}},
        {"full",
         ztNURCG_FULL_LINKER,
         {vertex, geometry, fragment},
         {"Incoming vertex Shader", "Incoming geometry Shader", "Incoming fragment Shader",
          "Converted NUR shader IR."}},
        {"unified",
         ztNURCG_FULL_LINKER,
         {kernel},
         {"Incoming Shader", "Change image_rd to texld", "After calculate workGroupId",
          "Allocate Constant Uniform."}},
    };
    const OptionWord withoutNur(ztOPTION_CL_NURCG, 0);
    for (const auto& [chip, level, texts, titles] : cases) {
        // The configuration is returned, so that a feature can be added to the chip afterwards.
        TZC_HW_CONFIG config = useChip(chip);
        // The kernel is the one case with a single text. It needs the feature for the step that
        // calculates the id of its group.
        if (texts.size() == 1) setChipFeature(config, TZC_HW_MULTI_GPU, true);
        // One listing without printing and one with it. `console` keeps the output of the later
        // round, the one that prints.
        std::string listings[2], console;
        // First silent, then printing. The titles are searched after the loop, so the order of the
        // two rounds matters.
        for (const uint32_t shows : {0, 1}) {
            const uint32_t flags = useLevel(level) | ztLINK_MULTI_GPU | ztLINK_PAIR_IMAGE_SAMPLERS;
            // Three options are set together and undone at the end of the round.
            const OptionWord words[] = {{ztOPTION_DUMP_OPTIMIZER, shows},
                                        {ztOPTION_DUMP_OPTIMIZER_VERBOSE, shows},
                                        {ztOPTION_DUMP_CODEGEN_VERBOSE, shows}};
            hepTestCaptureConsole();
            LegacyProgram program(texts);
            const ztSTATUS status = program.link(flags);
            console = hepTestTakeConsole();
            // The output is shown on failure, since it tells how far the link came.
            ASSERT_EQ(status, ztSTATUS_OK) << chip << level << console;
            // Numbers of shaders differ from one program to the next, so they are removed before
            // the listings are compared.
            listings[shows] = replaced(program.listing(), "id:\\d+|#sh\\d+", "");
        }
        EXPECT_EQ(listings[0], listings[1]);
        // Each search goes on from the title before it, which is how the order is checked.
        size_t at = 0;
        for (const char* title : titles) {
            const size_t next = console.find(title, at);
            EXPECT_NE(next, console.npos) << title;
            // A title that is missing leaves the place as it was, so those behind it are still
            // looked for and one failure does not cause others.
            if (next < console.npos) at = next;
        }
    }
}

// On this chip both stages take their constants from one file. Each has an array of 200 vectors
// and one for the index, which makes 201, and 402 for both.
TEST(LegacyLink, StagesThatShareConstantRegistersMustFitTogether) {
    // The arrays have different names, `w` and `u`, so they cannot be the same uniform, and both
    // are read through an index, so they cannot be cut.
    const std::string vertex =
        "vertex\n uniform int4 i\n uniform float4 w[200]\n output float4 gl_Position = t1\n"
        "MOV i3.x, i.x\n MOV t1, w[i3.x]";
    const std::string fragment =
        "fragment\n uniform int4 i\n uniform float4 u[200]\n output float4 o location(0) = t1\n"
        "MOV i3.x, i.x\n MOV t1, u[i3.x]";
    // Exactly enough registers, and then one too few. Each stage alone would fit in both rounds.
    for (const uint32_t count : {402, 401}) {
        useChip("unified");
        // Set after useChip in each round, since that describes the chip again.
        ztGetHWCaps()->unifiedConstCount = count;
        const uint32_t flags = useLevel(ztNURCG_LEGACY);
        LegacyProgram program({vertex, fragment});
        const ztSTATUS status = count == 402 ? ztSTATUS_OK : ztSTATUS_LIMIT_EXCEEDED;
        hepTestCaptureConsole();
        EXPECT_EQ(program.link(flags), status);
        EXPECT_EQ(faultOfReport(hepTestTakeConsole(), status, "need 402 constant registers"), "");
    }
}

// Lets the first allocation of a link fail, then the second, and so on until one link gets
// through. Each failure on the way has to give an error and to leave nothing behind.
TEST(LegacyLink, EveryAllocationMayFailOnEveryRoad) {
    const std::vector<std::string> pair = {R"(vertex
        attribute float4 a
        uniform float4 scale
        output float4 gl_Position = t1
        output float2 v = t2
        output float2 w = t3
        MOV t4.xy, 1.5
        MOV t4.zw, 2.0
        CALL f
        MOV t2.xy, t1.wz
        MOV t3.xy, t1.yx
        function f() {
            MUL t1, a, t4
            RET
        })",
                                           R"(fragment
        attribute float2 v
        attribute float2 w
        output float4 color location(0) = t1
        SUB t1, v.xyxy, w.xxyy)"};
    // For the kernel way. It is loaded and linked by its own functions, so it allocates at other
    // places than the pair.
    const std::vector<std::string> kernel = {R"(kernels
        kernel k(global data = u8.x) size(1, 1, 1) {
            LOAD i9.x, u8.x, 4u
            STORE i9.x, u8.x, 0u
            RET
        })"};
    useChip("full");
    for (const uint32_t level : {0, 1, 2}) {
        // 0 links the pair as a program, 1 links it as a pipeline, and 2 links the kernel.
        for (const uint32_t entry : {0, 1, 2}) {
            const uint32_t flags = useLevel(level);
            // Any failure will do as a start: it lets the loop below begin.
            ztSTATUS status = ztSTATUS_FAILED;
            // `successes` is how many allocations go well before one fails. The loop ends with the
            // first link that needs no more than that, so each allocation has been the failing one
            // before.
            for (uint64_t successes = 0; status != ztSTATUS_OK; ++successes) {
                // A bound for a link that would never succeed, for instance because it keeps a
                // failure from an earlier round.
                ASSERT_LT(successes, 5000u);
                // Parsed before the failures are switched on, so they hit the link and not the
                // preparation. It is new in each round, as a failed link may have changed its
                // shaders.
                LegacyProgram program(entry == 2 ? kernel : pair);
                hepTestFailAllocationsAfter(successes);
                status = entry == 1 ? program.linkAsPipeline(flags) : program.link(flags);
                // Switched off at once, because the checks and their messages allocate as well.
                hepTestFailAllocationsAfter(kHepNeverFail);
                if (status == ztSTATUS_OK) {
                    // The link that got through is compared with a fresh source, which shows that
                    // the failures before it have left no trace in what the process shares.
                    EXPECT_EQ(difference(LegacyProgram(entry == 2 ? kernel : pair), program), "");
                    continue;
                }
                // Errors are negative, and which one it is does not matter here.
                EXPECT_LT(status, 0);
                EXPECT_FALSE(program.state.hints || program.state.stateBufferSize);
                // Ends the test at the first leak, since a count that stays above 0 would fail in
                // all later rounds too.
                ASSERT_EQ(hepTestVideoMemoryNodeCount(), 0);
            }
        }
    }
}

// Stages of a pipeline may be used in other pipelines. So linking a pipeline must not change them,
// and doing it twice must give the same states.
TEST(LegacyLink, APipelineLeavesItsStagesAlone) {
    for (const Road& road : {Road{"unified", 0}, {"unified", 1}, {"unified", 2}}) {
        useChip(road.chip);
        const uint32_t flags = useLevel(road.level);
        // `again` has no shaders. It lends its state to the second link, so that both results
        // exist side by side.
        LegacyProgram program(randomPair(3, road, 20)), again;
        ASSERT_EQ(program.linkAsPipeline(flags), ztSTATUS_OK);
        const std::string before = program.listing();
        // The array has a place for each graphics stage, with nothing where the program has no
        // such stage. ztLinkProgramPipeline is called directly, to use the stages that the first
        // link has seen.
        ASSERT_EQ(
            ztLinkProgramPipeline(ztGRAPHICS_STAGE_COUNT, program.pointers().data(), &again.state),
            0);
        // The code and declarations of the stages are the same as before the second link.
        EXPECT_EQ(program.listing(), before);
        // Must hold before the bytes are compared, as the length for the comparison comes from one
        // of the two.
        ASSERT_EQ(again.state.stateBufferSize, program.state.stateBufferSize);
        EXPECT_EQ(std::memcmp(again.state.stateBuffer, program.state.stateBuffer,
                              again.state.stateBufferSize),
                  0);
    }
}

// The new linker gives slots only to what a later stage takes.
TEST(LegacyLink, AVertexStageAloneHasItsPositionInTheFirstSlot) {
    uint32_t tooLong = 0;
    for (uint32_t seed : seeds(26)) {
        // Goes round the list of ways, so that a run with enough seeds reaches each of them.
        const Road& road = kRoads[seed % kRoads.size()];
        if (road.level == ztNURCG_FULL_LINKER) continue;
        useChip(road.chip);
        // Odd seeds add the flag for separate stages, which must not change the place of the
        // position.
        const uint32_t flags = useLevel(road.level) | (seed % 2 ? ztLINK_SEPARATE_STAGES : 0);
        // The pair is made for a way that can run it, and the first text is the vertex stage.
        const std::string text = randomPair(seed, road, 10)[0];
        // Two programs from one text: `source` stays as it is and says what is right, and `linked`
        // is changed by the link.
        LegacyProgram source({text}), linked({text});
        const ztSTATUS status = linked.link(flags);
        // The oldest chips hold 256 instructions.
        if (status == ztSTATUS_TOO_MANY_INSTRUCTIONS && ++tooLong < 3) continue;
        ASSERT_EQ(status, ztSTATUS_OK) << seed;
        const EvalInput input = legacyInput(source.shaders[0].get(), seed);
        // One vertex without attributes yet. The driver fills them in below.
        Draw draw = {.vertices = {{}}};
        // The inputs for this one vertex, chosen from those that belong to the unlinked shader by
        // name.
        const EvalInput vertex = vertexInput(source.shaders[0].get(), input, draw, 0);
        LegacyDriver driver(linked, input);
        // Puts the named values where the linked shader reads them. This is the part that depends
        // on the link.
        driver.placeAttributes(draw.vertices[0], vertex);
        Comparison both;
        // Expected values come from running the source, actual ones from the machine with the
        // states of the link.
        compareVertices(expectedDraw(source, input, draw), driver.hardware.runVertices(draw), both);
        EXPECT_EQ(difference(both.expected, both.actual, kChipTolerance), "")
            << "case " << seed << road.name();
    }
}

// ES 2 has no integers of its own.
TEST(LegacyLink, TruncationsBecomeWhatTheChipHas) {
    // Builds the program in one of two forms, with CONV or with the fraction. The rest of the text
    // is the same, so a difference in the results comes from the truncation.
    const auto build = [](bool withConv) {
        const std::string head = " client(3) version(1, 1)\n";
        // Without CONV: x - frac(x), for what is never negative.
        const auto truncated = [&](const std::string& to, const std::string& from) {
            return withConv ? "CONV " + to + ", " + from + ", float\n"
                            : "FRAC t20, " + from + "\n SUB " + to + ", " + from + ", t20\n";
        };
        // The minimum keeps the first index at 2.5 or less, so it becomes 2 at most, and the
        // second one 4. Both stay within the eight elements of the table. The absolute value
        // before it keeps them from being negative.
        auto program = std::make_unique<LegacyProgram>(std::vector<std::string>{
            "vertex" + head + R"(attribute float4 a
                uniform float4 table[8]
                output float4 gl_Position = t1
                output float4 v = t2
                ABS t3, a
                MIN t4, t3, 2.5
            )" + truncated("t5.x", "t4.x") +
                R"(ADD t6.x, t5.x, 2.0
                ADD t1, table[t5.x], table[t6.x]
            )" + truncated("t7", "t3") +
                "NEG t2, t7",
            "fragment" + head + "attribute float4 v\n output float4 gl_Color = t1\n MOV t1, v"});
        // The text form names no rounding, so it is set here. In the form without CONV nothing
        // matches, and the loop changes nothing.
        for (ztSL_INSTRUCTION& inst : tzc::codeOf(program->shaders[0].get()))
            if (inst.opcode == ztSL_CONV) inst.rounding = ztSL_ROUND_RTZ;
        return program;
    };
    for (const Road& road : kRoads) {
        useChip(road.chip);
        const uint32_t flags = useLevel(road.level);
        // Fresh for each way, since the link rewrites it.
        const auto linked = build(true);
        ASSERT_EQ(linked->link(flags), ztSTATUS_OK) << road.name();
        EXPECT_EQ(difference(*build(false), *linked), "")
            << "case " << road.name() << linked->listing();
        // Equal results are not enough: a chip without this instruction must not get it, so it has
        // to be gone from the code.
        EXPECT_EQ(dumpCode(linked->shaders[0].get()).find("CONV"), std::string::npos);
    }
}

// If a kernel is split over several cores, each of them counts its groups from 0, and the offset
// of the core has to be added to the id. The three rows are a link without the split, and two ways
// of making one with it.
TEST(LegacyLink, AKernelOnSeveralCoresAddsItsOffsetToTheGroupId) {
    TZC_HW_CONFIG chip = useChip("unified");
    setChipFeature(chip, TZC_HW_MULTI_GPU, true);
    for (const auto& [split, level, takesNur] :
         {std::tuple{0u, ztNURCG_FULL_LINKER, 0u},
          {uint32_t{ztLINK_MULTI_GPU}, ztNURCG_FULL_LINKER, 0u},
          {uint32_t{ztLINK_MULTI_GPU}, ztNURCG_LEGACY, 1u}}) {
        // Chooses the generator for kernels for this round, and is undone at its end.
        const OptionWord road(ztOPTION_CL_NURCG, takesNur);
        const uint32_t flags = useLevel(level) | split;
        // Temp 2 is the number of the group times 4, in the way in which a part of the local
        // memory is chosen. The kernel stores the id in the order z, y, x and this product behind
        // it.
        LegacyProgram program({R"(kernels shared(10)
            attribute uint3 #local_id
            attribute uint3 #group_id
            kernel k(global data = u8.x) size(1, 1, 1) {
                MUL u2.x, #group_id.x, 4u
                MOV u9.xyz, #group_id.zyx
                MOV u9.w, u2.x
                STORE u9, u8.x, 0u
                RET
            })"});
        // The part of the local memory, whose address lies in temp 2, is that of the group on its
        // core.
        program.shaders[0]->localMemorySize = 64;
        // Must succeed, or there would be no states for the driver below.
        ASSERT_EQ(program.link(flags), ztSTATUS_OK);
        // Also for the uniforms that the link has added for the offset, which need to know their
        // stage like the others.
        for (const ztUNIFORM* uniform : tzc::uniformsOf(program.shaders[0].get()))
            EXPECT_EQ(uniform->stageBits.shaderType, ztSHADER_TYPE_CL) << uniform->name;
        // The offset of this core is given by the name of the uniform that the link makes. The row
        // without the split has no such uniform, so the value has no effect there.
        LegacyDriver driver(program, {.values = {{"#workGroupIdOffset", {10, 20, 30}}}});
        driver.hardware.runGroup({1, 2, 3});
        const std::vector<EvalWord> data = driver.memory().at("data");
        // Group 1, 2, 3 with the offset 10, 20, 30 is stored as 33, 22, 11. The product stays 1 *
        // 4 = 4 and does not become 11 * 4 = 44. Without the split the id is stored as 3, 2, 1.
        EXPECT_EQ((std::array{data[0].bits, data[1].bits, data[2].bits, data[3].bits}),
                  (split ? std::array{33u, 22u, 11u, 4u} : std::array{3u, 2u, 1u, 4u}));
    }
}

// There each core has a part of the memory.
TEST(LegacyLink, AKernelOnSeveralCoresSpillsIntoABlock) {
    TZC_HW_CONFIG chip = useChip("unified");
    setChipFeature(chip, TZC_HW_MULTI_GPU, true);
    const OptionWord withNur(ztOPTION_CL_NURCG, 1);
    std::string text = R"(kernels shared(10)
        attribute uint3 #group_id
        kernel k(global data = u8.x) size(1, 1, 1) {
            MOV u10, #group_id.xyzx
            ADD u10, u10, 3u
    )";
    // 150 vectors are alive at the same time, where a thread has at most 128 registers. So at
    // least 22 of them have to go to memory.
    constexpr uint32_t kCount = 150;
    // Temps 10 to 159. Temp 8 is the address of the result and temp 9 the sum, so neither is
    // overwritten.
    const auto temp = [](uint32_t i) { return "u" + std::to_string(10 + i); };
    // Each value is made of the one before, which fixes the order in which they are computed.
    for (uint32_t i = 1; i < kCount; ++i)
        text += "MUL " + temp(i) + ", " + temp(i - 1) + ", " + temp(i - 1) + ".yzwx\n";
    text += "MOV u9, 0u\n";
    // Uses all of them at the end, from the first one on. That keeps each value alive until then
    // and none can be computed late to save a register.
    for (uint32_t i = 0; i < kCount; ++i) text += "XOR_BITWISE u9, u9, " + temp(i) + "\n";
    text += "STORE u9, u8.x, 0u\nRET\n}";
    const uint32_t flags = useLevel(ztNURCG_FULL_LINKER) | ztLINK_MULTI_GPU;
    LegacyProgram program({text});
    ASSERT_EQ(program.link(flags), ztSTATUS_OK);
    const ztSHADER* kernel = program.shaders[0].get();
    // The kernel declares no block of its own, so the one found here is that of the link.
    ASSERT_EQ(kernel->storageBlockCount, 1u);
    const ztSTORAGE_BLOCK* block = kernel->storageBlocks[0];
    // The block names its uniform by number, and through it the driver learns where to put the
    // address.
    const ztUNIFORM* address = tzc::sl::uniformByNumber(kernel, block->uniformIndex);
    EXPECT_EQ(tzc::sl::kindOf(address), ztUNIFORM_KIND_SPILL_ADDRESS);
    // The uniform must have got a register, since it is needed before anything can be fetched from
    // memory.
    EXPECT_GE(address->physical, 0);
    // A counter, and the registers that did not fit, for each thread.
    EXPECT_GT(block->byteSize, 16 * (kCount - 128));
    (void)takeResults();  // the block's name has the number of the shader
}

// Each may have brought uniforms and a size of its own for them, and may read those of another too.
// Nobody may read those with the names that the passes know.
TEST(LegacyLink, TheKernelsOfAProgramShareTheirMemories) {
    useChip("full");
    // Private memory has two addresses and local memory has two, beside those with the names that
    // the linker itself gives.
    const std::string declarations = R"(kernels private(64) args(1)
        attribute uint3 #global_id
        attribute uint3 #local_id
        attribute uint3 #group_id
        uniform uint #private_address flags(8)
        uniform uint #sh_local_address flags(7)
        uniform uint #private1 flags(8)
        uniform uint #local1 flags(7)
        uniform uint #private2 flags(8)
        uniform uint #local2 flags(7)
    )";
    // Makes one kernel. `first` picks the private memory of temp 2, and `second` that of temp 3
    // and the local memory of temp 4. `size` is how far the private parts of two items lie apart.
    const auto kernel = [](const std::string& name, const std::string& size,
                           const std::string& first, const std::string& second) {
        // The body puts the number of the item into three places, two private and one local, reads
        // them back and stores the sum, which is three times the number. If two items shared a
        // place, a sum would be wrong. The entry part works out the three addresses.
        return "kernel " + name + R"((global out = u1.x) size(4, 1, 1) shared(16) {
            MUL u5.x, #local_id.x, 4u
            MOV u8.x, #global_id.x
            STORE u8.x, u2.x, 0u
            STORE u8.x, u3.x, 4u
            STORE u8.x, u4.x, u5.x
            LOAD u6.x, u2.x, 0u
            LOAD u7.x, u3.x, 4u
            ADD u6.x, u6.x, u7.x
            LOAD u7.x, u4.x, u5.x
            ADD u6.x, u6.x, u7.x
            MUL u5.x, #global_id.x, 4u
            STORE u6.x, u1.x, u5.x
            RET
        } entry {
            MUL u2.x, #global_id.x, )" +
               size + "\n ADD u2.x, u2.x, #private" + first + "\n MUL u3.x, #global_id.x, " + size +
               "\n ADD u3.x, u3.x, #private" + second +
               "\n MUL u4.x, #group_id.x, 16u\n ADD u4.x, u4.x, #local" + second + "\n}\n";
    };
    // `a` and `b` use a memory of their own with 64 bytes for an item. `c` uses both, with 8
    // bytes, which hold its words at 0 and 4.
    const LegacyShaderPtr program =
        parseLegacy(declarations + kernel("a", "64u", "1", "1") + kernel("b", "64u", "2", "2") +
                    kernel("c", "8u", "1", "2"));
    // The size that the interface gives for private memory is 8, while the text says 64. The
    // kernels together need the greater one.
    require(ztSHADER_SetPrivateMemorySize(program.get(), 8));
    // 5000 items in groups of 4 are 1250 groups.
    constexpr uint32_t kItems = 5000;  // more than run at a time
    std::vector<uint32_t> expected(kItems);
    // Item i adds i three times: item 7 has to give 21.
    for (uint32_t i = 0; i < kItems; ++i) expected[i] = 3 * i;
    for (const uint32_t level : {0, 1, 2})
        for (const char* name : {"a", "b", "c"}) {
            const uint32_t flags = useKernelLevel(level);
            // Takes one kernel from the common program for this round. The program is used for all
            // three of them and on each level, so it must still be whole afterwards.
            Kernel loaded(program.get(), name);
            ASSERT_EQ(loaded.link(flags), ztSTATUS_OK);
            // One buffer with a word for each item, filled with zeros. Results other than that of
            // item 0 can therefore not be right by chance.
            std::vector<KernelArgument> arguments = {std::vector<uint32_t>(kItems)};
            // Sizes in items: the global one is a multiple of the local one, which is the 4 that
            // the kernels require.
            loaded.run(arguments, {.global = {kItems, 1, 1}, .local = {4, 1, 1}});
            EXPECT_EQ(arguments[0].as<uint32_t>(), expected) << level << name << loaded.listing();
        }
}

// ztValidateProgramPipeline answers whether an output and an input meet. With equal locations the
// names do not matter; one location more or less, or another interpolation, does.
TEST(LegacyLink, ValidationWantsEachOutputToMeetItsInput) {
    useChip();
    const std::tuple<std::string, std::string, ztSTATUS> cases[] = {
        {"v location(2)", "w location(2)", ztSTATUS_TRUE},
        {"v location(2)", "v location(3)", ztSTATUS_INTERFACE_MISMATCH},
        {"v location(2)", "v flat location(2)", ztSTATUS_INTERFACE_MISMATCH},
        {"v location(2)", "v", ztSTATUS_INTERFACE_MISMATCH},
        {"v location(2)", "gl_Position", ztSTATUS_INTERFACE_MISMATCH},
        {"v", "v", ztSTATUS_INTERFACE_MISMATCH},  // members of structures with other names
    };
    for (const auto& [output, input, status] : cases) {
        // Both stages have a variable with a name of its own, `one` and `other`, for the last row.
        Shaders pair({"vertex\n output float4 " + output + " = t1\n variable float4 one = t2",
                      "fragment\n variable float4 other = t2\n attribute float4 " + input});
        // Points both sides to the first variable of their stage. The first row is accepted in
        // spite of the different names there, since its locations join the two; the last row has
        // no locations and is refused.
        pair.all[0]->outputs[0]->linkHalf = pair.all[1]->attributes[0]->linkHalf = 0;
        for (const int first : {0, 1}) {  // the order does not count
            // Places without a stage are allowed and are passed over. The pair is given in both
            // orders.
            ztSHADER* stages[] = {nullptr, pair.all[first], nullptr, pair.all[1 - first]};
            hepTestCaptureConsole();
            EXPECT_EQ(ztValidateProgramPipeline(4, stages), status) << input;
            // ztSTATUS_TRUE is a good answer and no error, so it is brought to ztSTATUS_OK before
            // the report is judged. The refusals have to name the variable.
            EXPECT_EQ(faultOfReport(hepTestTakeConsole(), status < 0 ? status : ztSTATUS_OK, "v"),
                      "");
        }
    }
    // A geometry stage reads the position of the vertices through gl_in. Its input has another
    // name and is an array, and still belongs to gl_Position.
    const LegacyShaderPtr vertex = parseLegacy("vertex\n output float4 gl_Position = t1");
    const LegacyShaderPtr geometry =
        parseLegacy("geometry layout(1, 3, 3, 5)\n attribute float4 gl_in.gl_Position pervertex");
    ztSHADER* both[] = {vertex.get(), geometry.get()};
    // Any status that is no error will do, as this is about the absence of a refusal.
    EXPECT_GE(ztValidateProgramPipeline(2, both), ztSTATUS_OK);
}

// Instances may have other names, and an array is as long as its twin.
TEST(LegacyLink, ValidationWantsABlockForEachThatIsRead) {
    useChip();
    const std::tuple<const char*, int32_t, ztSTATUS> cases[] = {
        {"Block", 2, ztSTATUS_TRUE},
        {"Block", 3, ztSTATUS_INTERFACE_MISMATCH},
        {"Other", 2, ztSTATUS_INTERFACE_MISMATCH},
    };
    for (const auto& [name, length, status] : cases) {
        Shaders pair({"vertex\n output float4 v location(2) = t1",
                      "fragment\n attribute float4 v location(2)"});
        // Adds a block through the interface. It is described as an array, since the length is one
        // of the things compared.
        const auto addBlock = [&](uint32_t stage, const char* block, const char* instance,
                                  bool isOutput, int32_t blockLength) {
            ztDESCRIPTION description{};
            // -1 says that there is no block before it.
            description.prevBlock = -1;
            description.isOutput = isOutput;
            description.isArray = true;
            description.arrayLength = blockLength;
            EXPECT_EQ(
                ztSHADER_AddIoBlock(pair.all[stage], block, instance, &description, 0, nullptr),
                ztSTATUS_OK);
        };
        // The output of the vertex stage, with two elements, which the rows then meet or miss.
        addBlock(0, "Block", "mine", true, 2);
        // One that only the next program reads.
        addBlock(1, "Block", "result", true, 7);
        // The input under test. It comes behind the output of the same stage, so a search that
        // takes the first block of a name without looking at its direction would find the wrong
        // one, with 7 elements.
        addBlock(1, name, "yours", false, length);
        EXPECT_EQ(ztValidateProgramPipeline(2, pair.all.data()), status) << name << length;
    }
}

// A member may be written with the name of its instance or without. ztLINKTREE_IsSameVarying has
// to compare what is left, if both belong to blocks of one name.
TEST(LegacyLink, MembersOfBlocksMeetWithAndWithoutAnInstance) {
    useChip();
    // The name and the instance of either side. A null instance means that the members are used by
    // their plain names. The last row has two different members, `v` and `w`.
    const struct {
        const char *output, *outputInstance, *input, *inputInstance;
        bool isSame;
    } cases[] = {{"mine.v", "mine", "yours.v", "yours", true},
                 {"v", nullptr, "yours.v", "yours", true},
                 {"mine.v", "mine", "v", nullptr, true},
                 {"v", nullptr, "v", nullptr, true},
                 {"mine.v", "mine", "yours.w", "yours", false}};
    for (const auto& [output, outputInstance, input, inputInstance, isSame] : cases) {
        Shaders pair({std::string("vertex\n output float4 ") + output + " = t1",
                      std::string("fragment\n attribute float4 ") + input});
        // Used for both stages; just the direction is changed between the two calls.
        ztDESCRIPTION description{.prevBlock = -1, .isOutput = true};
        ASSERT_EQ(
            ztSHADER_AddIoBlock(pair.all[0], "Block", outputInstance, &description, 0, nullptr),
            ztSTATUS_OK);
        description.isOutput = false;
        ASSERT_EQ(
            ztSHADER_AddIoBlock(pair.all[1], "Block", inputInstance, &description, 0, nullptr),
            ztSTATUS_OK);
        ztOUTPUT* from = pair.all[0]->outputs[0];
        ztATTRIBUTE* to = pair.all[1]->attributes[0];
        // Makes both variables members of block 0, the one that was just added to their stage.
        from->ioBlockIndex = to->ioBlockIndex = 0;
        EXPECT_EQ(ztLINKTREE_IsSameVarying(pair.all[0], from, pair.all[1], to), isSame) << output;
        // A plain varying is no member of an instance.
        from->ioBlockIndex = -1;
        // A plain `v` meets a member in none of the rows where an instance has a name. Where
        // neither side has an instance, the plain names are equal, and the two are the same.
        EXPECT_EQ(ztLINKTREE_IsSameVarying(pair.all[0], from, pair.all[1], to),
                  !outputInstance && !inputInstance);
    }
}

// Random shaders of four types are run before and after the link. This finds steps of the linker
// that change results in ways nobody has written a test for.
TEST(LegacyLink, RandomStagesComputeTheSameAfterwards) {
    useChip("full");
    for (uint32_t seed : seeds(40)) {
        // The remainder gives types 1 to 4, so four seeds in a row cover each type once.
        const LegacyShaderPtr owned = makeRandomLegacy(seed, {.type = 1 + seed % 4});
        ztSHADER* shader = owned.get();
        // A kernel goes through ztLinkKernel and the others through ztLinkProgram, each as a
        // program of one stage.
        const auto link = [&] {
            EXPECT_EQ(shader->type == ztSHADER_TYPE_CL
                          ? ztLinkKernel(shader, kFlags, nullptr)
                          : ztLinkProgram(1, &shader, kFlags, nullptr, nullptr),
                      ztSTATUS_OK);
        };
        // keepsBehaviour calls the link itself, between two runs of the same shader. The number of
        // the seed is enough to repeat a failure.
        ASSERT_EQ(keepsBehaviour(shader, link), "") << seed;
    }
}

// Calls one pass alone. It gives an instruction a new temp where it reads the one that it writes,
// which matters for a chip that writes some components before it has read the others.
TEST(LegacyLink, NoInstructionReadsItsTargetAfterTheSplit) {
    useChip();
    // The code uses temp 1 for all of it. The ADD reads its target in another order, the texture
    // load takes its coordinate from its target, and the two CMP read it for the test and the
    // value alike. The TEXLOD has to stay with its load.
    const LegacyShaderPtr shader = parseLegacy(R"(fragment
        attribute float4 a
        uniform sampler2D s
        output float4 o = t1
        MOV t1, a
        ADD t1, -t1, t1.yxzw
        TEXLOD s, t1.x
        TEXLD t1, s, t1
        CMP.Z t1, t1.x, a
        CMP.NZ t1, t1.x, t1.wzyx)");
    // The pass returns 0 when it is done, whether or not it had something to change.
    const auto split = [&] { EXPECT_EQ(ztLINKTREE_SplitTargetSourceOverlap(shader.get()), 0); };
    EXPECT_EQ(keepsBehaviour(shader.get(), split), "");
    // The new temps and instructions must also leave a shader that passes the general check.
    EXPECT_EQ(ztSHADER_CheckValidity(shader.get()), ztSTATUS_OK);
}

// A link puts the clamp of the colour behind the code. The shader here ends in two places, at the
// RET and at its last line, and both must have it.
TEST(LegacyLink, ColoursAreChosenAndClampedOnEveryWayOut) {
    useChip();
    const std::string head = "\n output float4 gl_Color = t1\n attribute float4 a\n";
    // The expected result written out: the input has its real name, and each way out has its SAT.
    // It is not linked.
    const LegacyShaderPtr wanted = parseLegacy("fragment" + head + R"(
        attribute float4 gl_FrontColor
        SUB t2, gl_FrontColor, a
        SAT t1, t2
        JMP.L other, a.x, a.y
        RET
      other:
        MUL t2, gl_FrontColor, 9.0
        SAT t1, t2)");
    // The same computation with the name that stands for whichever colour the driver chooses, and
    // without a clamp. The flags on the shader ask for the work that the link does.
    const LegacyShaderPtr shader = parseLegacy("fragment flags(131072)" + head + R"(
        attribute float4 "#VaryingColor"
        SUB t1, "#VaryingColor", a
        JMP.L other, a.x, a.y
        RET
      other:
        MUL t1, "#VaryingColor", 9.0)");
    // A fragment stage alone, which ztLinkShaders takes with nothing in the place of the vertex
    // stage.
    ASSERT_EQ(ztLinkShaders(nullptr, shader.get(), kFlags, nullptr), ztSTATUS_OK);
    // The wanted shader is run for several inputs, so that both sides of the jump are likely to be
    // taken.
    EXPECT_EQ(difference(behaviourOf(wanted.get(), 8), shader.get()), "");
}

// It may be declared and never written.
TEST(LegacyLink, APointHasASize) {
    for (const uint32_t level : {0, 1, 2}) {
        useChip("full");
        const uint32_t flags = useLevel(level);
        LegacyProgram program(
            {"vertex\n attribute float4 a\n output float4 gl_Position = t1\n"
             "output float gl_PointSize = t2\n MOV t1, a",
             "fragment\n output float4 color location(0) = t1\n MOV t1, 1.0"});
        ASSERT_EQ(program.link(flags), ztSTATUS_OK) << level;
        // No inputs are needed, since the size does not depend on any.
        LegacyDriver driver(program, {});
        Draw draw = {.vertices = {{}}};
        // The attribute gets a place even though it has no value here.
        driver.placeAttributes(draw.vertices[0], {});
        const Drawn drawn = driver.hardware.draw(draw);
        // The slot tells where the chip takes the size from. It must exist before it is followed
        // in the next line.
        ASSERT_TRUE(drawn.pointSizeSlot) << level;
        // The registers hold bits, so the expected 1.0 is compared as bits too.
        EXPECT_EQ(drawn.vertices[0][*drawn.pointSizeSlot][0], std::bit_cast<uint32_t>(1.0f))
            << level;
    }
}

// Whatever the flags, nobody looks for the input that the colour had.
TEST(LegacyLink, ABackFaceHasTheBackColour) {
    // Both colours are made of the attribute with different factors, a half and a quarter, so a
    // mix-up would be visible.
    const std::string vertex =
        "vertex client(7) language(GL) version(1, 2)\n attribute float4 a\n"
        "output float4 gl_Position = t1\n output float4 gl_FrontColor = t2\n"
        "output float4 gl_BackColor = t3\n MOV t1, a\n MUL t2, a, 0.5\n MUL t3, a, 0.25";
    // The stage with its flags and its code. The output has the same name in both programs.
    const auto fragment = [](const char* flags, const std::string& code) {
        return std::string("fragment client(7) language(GL) version(1, 2) ") + flags +
               "\n output float4 gl_Color = t1\n" + code;
    };
    for (const uint32_t level : {0, 1, 2}) {
        for (const bool isOptimized : {true, false}) {
            for (const bool isPipeline : {false, true}) {
                useChip("full");
                // useLevel is called in either case, because it also sets the level. Without
                // optimization the step must still be done, as the colour does not exist
                // otherwise.
                const uint32_t flags = isOptimized ? useLevel(level) : useLevel(level) & ~kFlags;
                // The reference chooses by gl_FrontFacing: zero gives the back colour, and
                // everything else the front colour.
                LegacyProgram sources(
                    {vertex, fragment("",
                                      "attribute float4 gl_FrontColor\n"
                                      "attribute float4 gl_BackColor\n"
                                      "attribute float gl_FrontFacing\n"
                                      "CMP.Z t1, gl_FrontFacing.x, gl_BackColor\n"
                                      "CMP.NZ t1, gl_FrontFacing.x, gl_FrontColor")});
                // Names the colour without saying which. No code here reads gl_FrontFacing, so the
                // link has to add it.
                LegacyProgram linked({vertex, fragment("flags(0x10000)",
                                                       "attribute float4 \"#VaryingColor\"\n"
                                                       "MOV t1, \"#VaryingColor\"")});
                const ztSTATUS status =
                    isPipeline ? linked.linkAsPipeline(flags) : linked.link(flags);
                ASSERT_EQ(status, ztSTATUS_OK) << level << isOptimized << isPipeline;
                EXPECT_EQ(difference(sources, linked), "") << level << isOptimized << isPipeline;
            }
        }
    }
}

// The counterpart for the vertex stage: each of its four colours has to be clamped where the
// shader asks for it.
TEST(LegacyLink, EachColourOfAVertexIsClamped) {
    useChip();
    for (const std::string name :
         {"gl_FrontColor", "gl_BackColor", "gl_FrontSecondaryColor", "gl_BackSecondaryColor"}) {
        const std::string head = "\n attribute float4 a\n output float4 " + name + " = t1\n";
        // Written with the clamp, as the result has to be. The factor 9 takes most values beyond
        // 1, so that a missing clamp shows.
        const LegacyShaderPtr wanted = parseLegacy("vertex" + head + "MUL t2, a, 9.0\n SAT t1, t2");
        const LegacyShaderPtr shader =
            parseLegacy("vertex flags(131072)" + head + "MUL t1, a, 9.0");
        // The vertex stage alone this time, in the first place of ztLinkShaders.
        ASSERT_EQ(ztLinkShaders(shader.get(), nullptr, kFlags, nullptr), ztSTATUS_OK);
        EXPECT_EQ(difference(behaviourOf(wanted.get()), shader.get()), "") << name;
    }
}

// The clamp is for the outputs that the link adds, and the first temp is none of them.
TEST(LegacyLink, ColoursThatAVertexShaderDoesNotWriteSpareItsOtherOutputs) {
    useChip();
    // The position lies in temp 0 and is nine times the attribute. If it were clamped, all points
    // would lie between 0 and 1.
    const LegacyShaderPtr shader = parseLegacy(R"(vertex flags(131072)
        attribute float4 "#AttrColor"
        output float4 gl_Position = t0
        MUL t0, "#AttrColor", 9.0)");
    const auto link = [&] {
        ASSERT_EQ(ztLinkShaders(shader.get(), nullptr, kFlags, nullptr), ztSTATUS_OK);
    };
    // Compares the results of the shader before and after, which includes the position.
    EXPECT_EQ(keepsBehaviour(shader.get(), link), "");
    // One output was declared, so two have been added.
    EXPECT_EQ(shader->outputCount, 3u);
}

// Whatever the vertex stage leaves unwritten of an output.
TEST(LegacyLink, OnlyWhatTheFragmentStageReadsStartsAtZero) {
    const std::string vertex = R"(vertex
        attribute float4 a
        output float4 gl_Position = t1
        output float4 v = t2
        MOV t1, a
        MOV t2.xy, a.wz)";
    // What the fragment stage does and the components that must be zeroed for it. A choice of x
    // and y needs none. A copy through temp 2 that uses x, y and w needs w, and DP3 reads three
    // components and so needs z.
    const struct {
        std::string code;
        uint32_t zeros;
    } cases[] = {
        {"MOV t1, v", ztSL_ENABLE_Z | ztSL_ENABLE_W},
        {"MOV t1, v.xyyx", 0},
        {"MOV t2, v\n MOV t1, t2.xyyw", ztSL_ENABLE_W},
        {"DP3 t1, v, v", ztSL_ENABLE_Z},
    };
    for (const auto& [code, zeros] : cases) {
        const std::string fragment =
            "fragment\n attribute float4 v\n output float4 color = t1\n " + code;
        useChip();
        Shaders shaders({vertex, fragment});
        ASSERT_EQ(shaders.link(), ztSTATUS_OK);
        // Collects the components that MOVs of constants write. The text of the vertex stage has
        // no such MOV, so what is found has been added by the link.
        uint32_t zeroed = 0;
        for (const ztSL_INSTRUCTION& inst : tzc::codeOf(shaders.all[0]))
            if (inst.opcode == ztSL_MOV && tzc::sl::sourceOf(inst, 0).isConstant())
                zeroed |= inst.target.enable;
        EXPECT_EQ(zeroed, zeros) << code;
        // The saving must not change the result either, so each program is also run on all ways.
        for (const Road& road : kRoads) {
            if (road.chip == "basic") continue;  // has no OpenGL ES 3.0
            EXPECT_EQ(linksRight({vertex, fragment}, {.chip = road.chip, .level = road.level}), "")
                << code << ", " << road.name();
        }
    }
}

// The step that makes the choice of the colour is called by itself here, without the rest of the
// link.
TEST(LegacyLink, TheFacePicksTheColour) {
    useChip();
    const std::string head = "\n output float4 gl_Color = t1\n attribute float gl_FrontFacing\n";
    const LegacyShaderPtr wanted = parseLegacy("fragment" + head + R"(
        attribute float4 gl_FrontColor
        attribute float4 gl_BackColor
        MOV t1, gl_FrontColor
        JMP.NE done, gl_FrontFacing.x, 0.0
        MOV t1, gl_BackColor
      done:)");
    const LegacyShaderPtr shader = parseLegacy("fragment flags(65536)" + head + R"(
        attribute float4 "#VaryingColor"
        MOV t1, "#VaryingColor")");
    // The second argument is for the vertex stage, which is missing. The step works on the
    // fragment stage alone.
    ASSERT_EQ(_ztLinkFragmentColorVaryings(shader.get(), nullptr), ztSTATUS_OK);
    // Both faces are given explicitly: 0 for the back and 1.0 for the front, as bits. Random
    // inputs could miss the zero.
    for (const uint32_t facing : {0u, std::bit_cast<uint32_t>(1.0f)}) {
        const EvalInput input = {.values = {{"gl_FrontFacing", {facing, 0, 0, 0}}}};
        // Both shaders get the same input, so the difference lies in the code.
        EXPECT_EQ(difference(evaluate(wanted.get(), input), evaluate(shader.get(), input)), "");
    }
}

// Constants of a kernel lie in a block and are read through an address. With the option set, those
// at a known offset can be read from uniforms. This needs the address to be marked as that of the
// constants.
TEST(LegacyLink, AKernelReadsItsConstantsFromRegistersWhenAsked) {
    useChip("full");
    (void)useLevel(ztNURCG_LEGACY);
    const OptionWord asked(ztOPTION_CREATE_DEFAULT_UBO, 1);
    for (const bool hasAddress : {true, false}) {
        // The address goes from the entry part into temp 4 and gets 16 added in the body. The link
        // has to follow this to see that the LOAD reads `second`, which begins at byte 16.
        const LegacyShaderPtr kernel = parseLegacy(R"(kernels
            uniformblock #constant_address size(32) { int4 first offset(0)  int4 second offset(16) }
            kernel k(global data = u8.x) size(1, 1, 1) {
                ADD u9.x, u4.x, 16u
                LOAD i10.xy, u9.x, 0u
                STORE i10.xy, u8.x, 0u
                RET
            }
            entry {
                MOV u4.x, #constant_address.x
            })");
        // Loading joins the entry part and the body, and without it there is no address to follow.
        ASSERT_EQ(ztSHADER_LoadKernel(kernel.get(), "k"), ztSTATUS_OK);
        // Marks the uniform that holds the address of the block. In the second round the mark is
        // left out, and then the step must refuse.
        for (ztUNIFORM* uniform : tzc::uniformsOf(kernel.get()))
            if (hasAddress && uniform->category == ztUNIFORM_BLOCK_ADDRESS)
                uniform->flags |= ztUNIFORM_KIND_CONSTANT_ADDRESS;
        // Without the mark the step cannot know which address leads to constants and reports
        // invalid data.
        ASSERT_EQ(_ztLinkConstantsToUniforms(kernel.get()),
                  hasAddress ? ztSTATUS_OK : ztSTATUS_INVALID_DATA);
        // The code was not converted in this round, so there is nothing to look at.
        if (!hasAddress) continue;
        const auto* second = tzc::uniformsOf(kernel.get()).find([](const ztUNIFORM* uniform) {
            return tzc::sl::nameOf(uniform) == "second";
        });
        // The LOAD has become a MOV from the uniform `second`, in the same components. Its index
        // is taken from the shader, because the step may have added uniforms before it.
        EXPECT_THAT(dumpCode(kernel.get()),
                    testing::HasSubstr("MOV temp.int(10).hp.xy, uniform.int(" +
                                       std::to_string(second->index) + ").hp.xy"));
    }
}

// A driver that knows the block from the shader fills memory of its own with the same.
TEST(LegacyLink, LiteralsThatFindNoRegisterComeWithTheState) {
    useChip("full");
    // Leaves four constant registers to each stage. It is done after useChip, which would set the
    // usual number again.
    std::ranges::fill(ztGetHWCaps()->stageConstRegCount, 4);
    const uint32_t flags = useLevel(ztNURCG_FULL_LINKER);
    // Six vectors of four different numbers, such as 1.1, 1.2, 1.3 and 1.4, which is more than
    // four registers can hold.
    std::string code = "MOV t1, a\n";
    // The digit before the point is that of the vector, and the one behind it is the place of the
    // component, so no two of the 24 numbers are equal.
    for (const char* digit : {"1", "2", "3", "4", "5", "6"}) {
        uint32_t place = 0;
        for (const char* channel : {"x", "y", "z", "w"})
            code += std::string("MOV t2.") + channel + ", " + digit + "." +
                    std::to_string(++place) + "\n";
        // Each vector is used at once and the result added to the output, so all literals matter
        // for it.
        code += "MUL t3, t1.yzwx, t2\nADD t1, t1, t3\n";
    }
    const std::vector<std::string> texts = {kVertexHead + code,
                                            "fragment\n output float4 color = t1 location(0)\n"
                                            "MOV t1, 1.0"};
    LegacyProgram sources(texts), linked(texts);
    ASSERT_EQ(linked.link(flags), ztSTATUS_OK);
    // The run uses the memory that came with the state, so wrong contents would show here.
    EXPECT_EQ(difference(sources, linked), "") << linked.listing();
    ASSERT_NE(linked.state.hints, nullptr);
    // Says that the literals did go to memory. Without this the test would pass as well if they
    // had all found registers.
    EXPECT_NE(linked.state.hints->immSpillNode[ztHINTS_MEMORY_VERTEX], nullptr);
}

// Those stay in memory, and with the full linker all do.
TEST(LegacyLink, AKernelMayHaveMoreConstantsThanRegisters) {
    useChip("full");
    for (const uint32_t level : kLevels) {
        // The element that is read begins at byte 16 * count - 16, for 300 vectors at 4784 of
        // 4800.
        for (const uint32_t count : {300, 330, 600, 700}) {
            const uint32_t flags = useLevel(level);
            const OptionWord asked(ztOPTION_CREATE_DEFAULT_UBO, 1);
            const std::string length = std::to_string(count), size = std::to_string(16 * count);
            LegacyProgram program({"kernels\n uniformblock #constant_address size(" + size +
                                   ") { int4 table[" + length + R"(] offset(0) }
                kernel k(global data = u8.x) size(1, 1, 1) {
                    ADD u9.x, u4.x, )" +
                                   std::to_string(16 * count - 16) + R"(u
                    LOAD i10.xy, u9.x, 0u
                    STORE i10.xy, u8.x, 0u
                    RET
                }
                entry {
                    MOV u4.x, #constant_address.x
                })"});
            // Loading is left to the link of the program here, so the declarations are changed
            // before it.
            ztSHADER* kernel = program.shaders[0].get();
            // Adds what the text form does not give: the mark on the address of the block, and the
            // distance between the elements of the table.
            for (ztUNIFORM* uniform : tzc::uniformsOf(kernel)) {
                if (uniform->category == ztUNIFORM_BLOCK_ADDRESS)
                    uniform->flags |= ztUNIFORM_KIND_CONSTANT_ADDRESS;
                // An int4 takes 16 bytes, and the step needs this number to turn an offset into an
                // element.
                if (tzc::sl::nameOf(uniform) == "table") uniform->elementStride = 16;
            }
            EXPECT_EQ(program.link(flags), ztSTATUS_OK) << level << " " << count;
            // A LOAD that is still in the code shows that the table was left in memory. None may
            // be there for the short table on the two lower levels.
            EXPECT_EQ(dumpCode(kernel).find("LOAD") == std::string::npos,
                      level != ztNURCG_FULL_LINKER && count == 300)
                << level << " " << count;
        }
    }
}

// By their names, or by their locations where they have them, in whatever order.
TEST(LegacyLink, ValidationFindsTheOutputOfEachInput) {
    useChip();
    // The two inputs and the answer. With locations the names may differ, as in `x` at 3 and `y`
    // at 2. A name that no output has, or a location that none has, is refused.
    const std::tuple<const char*, const char*, ztSTATUS> cases[] = {
        {"a", "b", ztSTATUS_TRUE},
        {"b", "a", ztSTATUS_TRUE},
        {"b", "x", ztSTATUS_INTERFACE_MISMATCH},
        {"b", "a flat", ztSTATUS_INTERFACE_MISMATCH},
        {"x location(3)", "y location(2)", ztSTATUS_TRUE},
        {"x location(3)", "y location(4)", ztSTATUS_INTERFACE_MISMATCH},
        {"a location(3)", "b location(2)", ztSTATUS_TRUE},
    };
    for (const auto& [first, second, status] : cases) {
        Shaders pair(
            {"vertex\n output float4 a location(2) = t1\n"
             "output float4 b location(3) = t2",
             std::string("fragment\n attribute float4 ") + first + "\n attribute float4 " +
                 second});
        // Where the inputs have no locations, those of the outputs are removed too, so that the
        // names decide. The row tells this by the bracket at the end of its first input.
        if (!std::string_view(first).ends_with(')'))
            for (const uint32_t i : {0, 1}) pair.all[0]->outputs[i]->location = -1;
        EXPECT_EQ(ztValidateProgramPipeline(2, pair.all.data()), status) << first << second;
    }
}

// What is stored of an input or output has no fieldIndex.
TEST(LegacyLink, ValidationTakesAStoredStageBesideAFreshOne) {
    useChip();
    Shaders pair(
        {"vertex\n output float4 v location(2) = t1", "fragment\n attribute float4 v location(2)"});
    ztSHADER *vertex = pair.all[0], *fragment = pair.all[1];
    // Saved and loaded before fieldIndex is changed below. The stored copies therefore stay the
    // same in both rounds.
    const LegacyShaderPtr storedVertex = loadLegacy(saveLegacy(vertex));
    const LegacyShaderPtr storedFragment = loadLegacy(saveLegacy(fragment));
    // The usual value for no field, and one that is set.
    for (const int32_t fieldIndex : {-1, 3}) {
        vertex->outputs[0]->fieldIndex = fragment->attributes[0]->fieldIndex = fieldIndex;
        // All four pairs of fresh and stored stages are tried, among them two stored ones.
        for (ztSHADER* first : {vertex, storedVertex.get()})
            for (ztSHADER* second : {fragment, storedFragment.get()}) {
                ztSHADER* stages[] = {first, second};
                EXPECT_EQ(ztValidateProgramPipeline(2, stages), ztSTATUS_TRUE) << fieldIndex;
            }
    }
    // Both stages are fresh now, and the fragment stage still has the 3 of the last round. As both
    // values are known and differ, 2 and 3 may not be joined.
    vertex->outputs[0]->fieldIndex = 2;
    EXPECT_EQ(ztValidateProgramPipeline(2, pair.all.data()), ztSTATUS_INTERFACE_MISMATCH);
}

// In main, and in what it calls.
TEST(LegacyLink, RefusesACallOfWhatNobodyDefines) {
    useChip("full");
    const std::string head = "vertex\n attribute float4 a\n output float4 gl_Position = t1\n ";
    // The first program calls `lost` from main, the second from the function `known`. In the
    // second one main itself looks complete.
    for (const std::string code :
         {"function lost(in t2, out t3)\n MOV t2, a\n CALL lost\n MOV t1, t3",
          "function lost(in t2, out t3)\n function known(in t4, out t5) {\n MOV t2, t4\n"
          "CALL lost\n ADD t5, t3, t4\n RET\n }\n MOV t4, a\n CALL known\n MOV t1, t5"})
        for (const uint32_t level : kLevels) {
            const uint32_t flags = useLevel(level);
            hepTestCaptureConsole();
            EXPECT_EQ(LegacyProgram({head + code}).link(flags), ztSTATUS_INVALID_DATA) << level;
            EXPECT_EQ(faultOfReport(hepTestTakeConsole(), ztSTATUS_INVALID_DATA,
                                    "calls the function 'lost', which has no code"),
                      "");
        }
}

// Functions of the built-in libraries have no code in the shader. They are compiled by a front end
// that the driver registers, which this test does not have. The report has to say what is missing
// in each of two steps.
TEST(LegacyLink, SaysWhoCompilesTheBuiltInLibraries) {
    useChip("full");
    LegacyProgram program(
        {"vertex\n attribute float4 a\n output float4 gl_Position = t1\n"
         "function _kex_atan2_float(in t2.x, in t3.x, out t4.x)\n"
         "MOV t2.x, a.x\n MOV t3.x, a.y\n CALL _kex_atan2_float\n MOV t1, t4.x"});
    // Marks the function as one of a library. That alone is not enough, as the shader must also
    // say that it needs them.
    program.shaders[0]->functions[0]->kind = ztFUNCTION_KIND_LIBRARY;
    hepTestCaptureConsole();
    EXPECT_EQ(program.link(kFlags), ztSTATUS_INVALID_DATA);
    EXPECT_EQ(faultOfReport(hepTestTakeConsole(), ztSTATUS_INVALID_DATA,
                            "calls '_kex_atan2_float' .* no ztSHADER_FLAG_NEEDS_BUILTINS"),
              "");
    // With the flag the same shader gets one step further, and the status changes to the one for a
    // missing library. The refused link before it has not spoilt the shader.
    program.shaders[0]->flags |= ztSHADER_FLAG_NEEDS_BUILTINS;
    hepTestCaptureConsole();
    EXPECT_EQ(program.link(kFlags), ztSTATUS_LIBRARY_UNAVAILABLE);
    EXPECT_EQ(faultOfReport(hepTestTakeConsole(), ztSTATUS_LIBRARY_UNAVAILABLE,
                            "need the front end that ztSetGLSLCompiler registers"),
              "");
}

// A LOAD from a block computes an address from integers. On a chip without them the link has to
// refuse this and to name the cause.
TEST(LegacyLink, AnAddressNeedsAChipWithIntegers) {
    TZC_HW_CONFIG chip = useChip("full");
    // Takes the feature away from a chip that has it, so the rest of the description stays as it
    // was.
    setChipFeature(chip, TZC_HW_TORVE0, false);
    // Starts before the program is parsed and linked, and is read after the link.
    hepTestCaptureConsole();
    LegacyProgram program(
        {"vertex\n uniformblock b size(32) { float4 m offset(16) }\n"
         "output float4 gl_Position = t1\n LOAD t1, b.x, 16u"});
    EXPECT_EQ(program.link(useLevel(ztNURCG_FULL_LINKER)), ztSTATUS_FAILED);
    EXPECT_EQ(faultOfReport(hepTestTakeConsole(), ztSTATUS_FAILED, "the chip has no integers"), "");
}

// A link writes its result into the state without freeing what was there. If the caller forgot to
// free it, the memory would be lost, and so the link warns.
TEST(LegacyLink, WarnsOfAStateThatHoldsAProgram) {
    useChip("full");
    // `first` keeps a copy of the state, so that the test can free the older program after the
    // second link has written over it.
    ztPROGRAM_STATE state{}, first{};
    for (const bool isHeld : {false, true}) {
        Shaders shaders({"vertex\n output float4 gl_Position = t1\n MOV t1, 1.0"});
        // In the first round this copies zeros, and in the second the finished program of the
        // first.
        first = state;
        hepTestCaptureConsole();
        EXPECT_EQ(ztLinkProgram(1, shaders.all.data(), kFlags, nullptr, &state), ztSTATUS_OK);
        // Silent for the empty state, and told for the one that holds a program. The link succeeds
        // in both rounds.
        EXPECT_EQ(hepTestTakeConsole().find("still has a program") != std::string::npos, isHeld);
    }
    (void)ztFreeProgramState(&first);
    (void)ztFreeProgramState(&state);
}

// The driver keeps the places of the link beside the binary.
TEST(LegacyLink, WarnsOfAStateThatHoldsAComputeProgramWhereOneIsLoaded) {
    useChip("full");
    Shaders shaders(
        {"compute layout(4, 1, 1, 1)\n storageblock S size(64) { uint4 m offset(0) }\n"
         "MOV u2, 1u\n STORE u2, S, 0u"});
    // `linked` belongs to the link that makes the binary, `loaded` to the loading under test, and
    // `first` is the copy of what loading writes over.
    ztPROGRAM_STATE linked{}, loaded{}, first{};
    ASSERT_EQ(ztLinkProgram(1, shaders.all.data(), kFlags, nullptr, &linked), ztSTATUS_OK);
    void* binary = nullptr;
    uint32_t size = 0;
    // Gives a new block of memory with its size. It is freed at the end of the test, after both
    // rounds have read from it.
    ASSERT_EQ(ztSaveComputeProgram(shaders.all[0], &linked, &binary, &size), ztSTATUS_OK);
    // The state is then no longer all zeros, but it holds no program. The first round must
    // therefore stay silent.
    loaded.patchOffsets = linked.patchOffsets;
    for (const bool isHeld : {false, true}) {
        // Taken before the load, for the reason of the test above.
        first = loaded;
        hepTestCaptureConsole();
        EXPECT_EQ(ztLoadComputeProgram(binary, size, shaders.all[0], &loaded), ztSTATUS_OK);
        EXPECT_EQ(hepTestTakeConsole().find("still has a program") != std::string::npos, isHeld);
    }
    // Frees the two loaded programs and the linked one.
    for (ztPROGRAM_STATE* state : {&first, &loaded, &linked}) (void)ztFreeProgramState(state);
    (void)ztoOS_Free(nullptr, binary);
}

// The driver frees the state whatever the link says.
TEST(LegacyLink, AStateThatWasNeverZeroedIsNotFreed) {
    useChip("full");
    // Four ways into the linker with one signature. The last one has no use for the shaders, as it
    // is called without a kernel.
    ztSTATUS (*const links[])(Shaders&, ztPROGRAM_STATE*) = {
        [](Shaders& shaders, ztPROGRAM_STATE* state) {
            return ztLinkProgram(2, shaders.all.data(), kFlags, nullptr, state);
        },
        [](Shaders& shaders, ztPROGRAM_STATE* state) {
            return ztLinkProgramPipeline(2, shaders.all.data(), state);
        },
        [](Shaders& shaders, ztPROGRAM_STATE* state) {
            return ztLinkShaders(shaders.all[0], shaders.all[1], kFlags, state);
        },
        [](Shaders&, ztPROGRAM_STATE* state) { return ztLinkKernel(nullptr, kFlags, state); },
    };
    for (const auto& link : links) {
        // Three patterns, so that neither a certain bit nor a certain size decides whether the
        // contents are noticed.
        for (const uint8_t filler : {0x01, 0x40, 0xcc}) {
            // A vertex shader of ES with a fragment shader of desktop GL, which the test at the
            // beginning shows to be refused. So each of the ways fails, and the contents of the
            // state would stay if nobody cleared them.
            Shaders shaders({"vertex", "fragment language(GL)"});
            ztPROGRAM_STATE state;
            // Fills the whole state, with each pointer and each size in it.
            std::memset(&state, filler, sizeof state);
            hepTestCaptureConsole();
            EXPECT_LT(link(shaders, &state), 0);
            // The mistake is told as well, beside the reason why the link failed.
            EXPECT_THAT(hepTestTakeConsole(), testing::HasSubstr("was not zeroed"));
            // Would follow the false pointers if the link had left them. The status shows that the
            // state was found empty.
            EXPECT_EQ(ztFreeProgramState(&state), ztSTATUS_OK);
        }
    }
}

// A structure within a block is described by its members, which have offsets. The structure has
// none, and the checks of blocks must not take that for a member without a place.
TEST(LegacyLink, StructuresInABlockNeedNoPlaceOfTheirOwn) {
    useChip("full");
    // The members of a uniform block are uniforms and those of a storage block are variables, so
    // two different checks are asked.
    for (const char* kind : {"uniformblock", "storageblock"}) {
        LegacyProgram program({kVertexHead + kind +
                               " B size(32) { struct m { float4 n offset(0) }\n"
                               "struct o { float4 p offset(16) } }\n LOAD t1, B, 0"});
        hepTestCaptureConsole();
        EXPECT_EQ(program.link(kFlags), ztSTATUS_OK) << kind;
        // The missing offset was the warning to fear here, and no other is due either.
        EXPECT_EQ(hepTestTakeConsole(), "") << kind;
    }
}

// Code runs from memory only where the chip can do both, whichever of the two features it has.
TEST(LegacyLink, StagesShareTheStatesOfAChipWithoutACache) {
    const std::string sines =
        "uniform float4 u\n MOV t1, u\n" + repeated(100, "SIN t2, t1\n ADD t1, t2, u");
    // The name takes one feature away with "-" and adds one with "+".
    useChip("unified-" + std::to_string(TZC_HW_SEPARATE_START_END_STATES) + "+" +
            std::to_string(TZC_HW_LAST_INST_STATE));
    // The flag is removed so that the code, which computes with a uniform alone, is not worked out
    // beforehand and becomes short.
    const uint32_t flags = useLevel(ztNURCG_LEGACY) & ~ztLINK_FOLD_LTC;
    LegacyProgram program({"vertex\n output float4 gl_Position = t1\n" + sines,
                           "fragment\n output float4 o location(0) = t1\n" + sines});
    hepTestCaptureConsole();
    EXPECT_EQ(program.link(flags), ztSTATUS_TOO_MANY_INSTRUCTIONS);
    // The report speaks of both stages, because neither of them is too long by itself.
    EXPECT_THAT(hepTestTakeConsole(), testing::HasSubstr("instructions together"));
}

// Also those that no code reads.
TEST(LegacyLink, UniformsAndBlocksKnowTheirStageOnEveryRoad) {
    for (const uint32_t level : {0, 1, 2}) {
        useChip("full");
        const uint32_t flags = useLevel(level);
        LegacyProgram program(
            {"vertex\n uniform float4 unread\n uniformblock B size(16) { float4 m offset(0) }\n"
             "output float4 gl_Position = t1\n MOV t1, 1.0",
             "fragment\n output float4 o location(0) = t1\n MOV t1, 1.0"});
        ASSERT_EQ(program.link(flags), ztSTATUS_OK);
        const ztSHADER* vertex = program.shaders[0].get();
        // `unread` is among these, and so is what belongs to the block.
        for (const ztUNIFORM* uniform : tzc::uniformsOf(vertex))
            EXPECT_EQ(uniform->stageBits.shaderType, vertex->type) << level << uniform->name;
        for (const ztUNIFORM_BLOCK* block : tzc::uniformBlocksOf(vertex))
            EXPECT_EQ(block->stageWord, vertex->type) << level;
    }
}

// The level is that of this link, and not of the last one.
TEST(LegacyLink, AComputeShaderTakesItsRoadAsAKernelToo) {
    const std::string text = R"(compute size(1, 1, 1)
        uniform uint4 a
        uniform uint4 b
        storageblock S size(32) { uint4 m offset(0) uint4 n offset(16) }
        MOD u1, a, b
        DIV u2, a, b
        STORE u1, S, 0u
        STORE u2, S, 16u)";
    // The same values as the constant of this name outside, which it hides within the test.
    constexpr uint32_t kLevels[] = {0, 1, 2};
    for (const uint32_t last : kLevels) {
        for (const uint32_t level : kLevels) {
            useChip("full");
            // Gives the flags of the wanted level, which are used further below.
            const uint32_t flags = useLevel(level);
            const LegacyProgram source({text});
            LegacyProgram linked({text});
            // Sets another level after that. If the link went by what was set last, it would take
            // the wrong way for six of the nine pairs.
            useLevel(last);
            hepTestCaptureConsole();  // it warns that this is no kernel
            const ztSTATUS status = ztLinkKernel(linked.shaders[0].get(), flags, &linked.state);
            (void)hepTestTakeConsole();
            ASSERT_EQ(status, ztSTATUS_OK) << last << level;
            // The remainder and the quotient of integers are computed in different ways on the
            // levels, so a mixture of them would be likely to show here.
            EXPECT_EQ(difference(source, linked), "") << last << level;
        }
    }
}

// The room for arguments is set after the kernel exists, with another number than it was made
// with. Saving must use the number that belongs to the kernel, or the saved form could not be
// read.
TEST(LegacyLink, AKernelCanBeSavedThoughItsRoomForArgumentsWasSetTooLate) {
    const std::string text =
        "kernels\n uniform uint4 a\n kernel k(global data = u8.x) size(1, 1, 1) {\n"
        "MOV u9, a\n STORE u9, u8.x, 0u\n RET\n }";
    useChip("full");
    const uint32_t flags = useLevel(ztNURCG_FULL_LINKER);
    // Is neither linked nor saved, and is the measure for both rounds.
    const LegacyProgram source({text});
    for (const bool isLoadedTwice : {false, true}) {
        LegacyProgram linked({text});
        ztSHADER* shader = linked.shaders[0].get();
        // Comes after parsing, and so after the kernel was added, which is the late call that is
        // meant.
        ASSERT_EQ(ztSHADER_SetMaxKernelFunctionArgs(shader, 3), ztSTATUS_OK);
        // The kernel is loaded once by hand, and the link then finds it loaded. In the other round
        // the link does it alone.
        if (isLoadedTwice) {
            ASSERT_EQ(ztSHADER_LoadKernel(shader, "k"), ztSTATUS_OK);
        }
        ASSERT_EQ(linked.link(flags), ztSTATUS_OK) << isLoadedTwice;
        // Replaces the program by its saved and loaded form. What is compared next has gone
        // through both.
        linked.reload();
        EXPECT_EQ(difference(source, linked), "") << isLoadedTwice;
    }
}

// An option limits the new generator to shaders from a certain number on. It must hold for compute
// shaders as for vertex shaders, and what lies outside must still link and compute the same.
TEST(LegacyLink, TheWindowOfNurIsForAllStages) {
    // So high a first number that the shaders of this test lie before it.
    const OptionWord first(ztOPTION_NURCG_WINDOW, INT32_MAX - 1);
    // Lets the generator print, so that its absence can be seen in the output.
    const OptionWord dumps(ztOPTION_DUMP_CODEGEN_VERBOSE, 1);
    for (const char* text :
         {"vertex\n output float4 gl_Position = t1\n MOV t1, 1.0",
          "compute size(1, 1, 1)\n storageblock S size(16) { uint4 m offset(0) }\n"
          "MOV u1, 7u\n STORE u1, S, 0u"}) {
        useChip("full");
        const uint32_t flags = useLevel(ztNURCG_NUR);
        const LegacyProgram source({text});
        LegacyProgram linked({text});
        hepTestCaptureConsole();
        ASSERT_EQ(linked.link(flags), ztSTATUS_OK);
        // The heading would appear if the new generator had taken the shader. TheStepsThat are
        // shown by this option elsewhere contain it.
        EXPECT_THAT(hepTestTakeConsole(), testing::Not(testing::HasSubstr("from NUR")));
        EXPECT_EQ(difference(source, linked), "");
    }
}

// On the other roads a pass of NUR tells of variables.
TEST(LegacyLink, WarnsOfAVariableWithoutAValueWhereTheLegacyGeneratorFollows) {
    useChip("full");
    // `sum` is temp 7, and `all` has temps 8 and 9. A read through an index is told if no element
    // has been written; one written element is enough to keep the legacy level silent. In the last
    // row temp 9 is read by its number, so the element without a value is known.
    const std::tuple<uint32_t, const char*, const char*> rows[] = {
        {ztNURCG_LEGACY, "MUL t1, a, t7", "reads 'sum', to which nothing writes"},
        {ztNURCG_LEGACY, "MOV t7.x, a\n MUL t1, a, t7",
         "reads a component of 'sum', to which nothing writes"},
        {ztNURCG_LEGACY, "F2I i2.x, a\n ADD t1, a, temp(8+i2.x)",
         "reads 'all', to which nothing writes"},
        {ztNURCG_LEGACY, "MOV t8, a\n F2I i2.x, a\n ADD t1, a, temp(8+i2.x)", ""},
        {ztNURCG_NUR, "F2I i2.x, a\n ADD t1, a, temp(8+i2.x)", "reads from 'all' what nothing has"},
        {ztNURCG_NUR, "MOV t8, a\n ADD t1, t8, t9", "reads 'all', to which nothing writes"},
    };
    for (const auto& [level, code, warning] : rows) {
        // The level changes from row to row, so it is set here and not once for the whole test.
        const uint32_t flags = useLevel(level);
        LegacyProgram program({kVertexHead +
                               "variable float4 sum = t7\n"
                               "variable float4 all[2] = t8\n" +
                               code});
        hepTestCaptureConsole();
        EXPECT_EQ(program.link(flags), ztSTATUS_OK);
        const std::string console = hepTestTakeConsole();
        EXPECT_EQ(std::ranges::count(console, '\n'), *warning ? 1 : 0) << code << console;
        // The empty warning of the silent row is found in any text, and the count before it does
        // the work there.
        EXPECT_THAT(console, testing::HasSubstr(warning)) << code;
    }
}

}  // namespace
