// A converted shader computes what the legacy one does, in the evaluator and as machine code.
#include "legacy/convert/convert.h"

#include <gmock/gmock.h>

#include "bed/chip.h"
#include "bed/legacy/eval.h"
#include "bed/legacy/program.h"
#include "bed/legacy/random.h"
#include "bed/nur/checker.h"
#include "bed/nur/passes.h"
#include "bed/nur/text/shader_text.h"
#include "bed/option_word.h"
#include "bed/program/stage.h"
#include "bed/results.h"
#include "bed/seeds.h"
#include "hep_test.h"
#include "legacy/convert/converted.h"
#include "legacy/convert/idioms.h"
#include "legacy/convert/types.h"
#include "legacy/shader/members/variables.h"
#include "legacy/shader/operand.h"
#include "legacy/shader/samples.h"
#include "legacy/shader/views.h"
#include "nur/code/questions.h"
#include "nur/symbol/reg_symbol.h"
#include "nur/type/table.h"
#include "opt/passes.h"
#include "tzc/legacy/merge.h"

namespace {

// Legacy shaders are written as text or generated at random, converted to the newer form, and then
// compared with the original by running both on the same input. The helper below carries that path
// for many of the tests: it converts, checks the structure, evaluates both sides with two inputs
// and, when asked to, compiles the result and runs it as machine code. It returns an empty string
// on success and otherwise the first complaint, so callers compare it with "". Other tests inspect
// the converted symbols, types and flags directly, feed in damaged shaders, or convert back to the
// legacy form. Many tests choose a chip first, and hand edits to a legacy shader have to come
// before the conversion that should see them.
std::string convertsRight(ztSHADER* shader, bool compiles) {
    const Converted converted(shader);
    if (converted.status) return "status " + std::to_string(converted.status);
    // The loop returns in its first round, so one complaint is reported and a well-formed shader
    // falls through.
    for (const std::string& complaint : checkShader(converted.nur)) return complaint;
    // Two seeds give two different inputs, which makes it less likely that a wrong result agrees
    // by chance.
    for (uint32_t seed : {0, 1}) {
        const EvalInput input = legacyInput(shader, seed);
        const EvalResult expected = evaluate(shader, input);
        // An error of the legacy evaluator counts as a failure of the test. Without this return,
        // the converted shader would be compared with a result that means nothing.
        if (!expected.error.empty()) return expected.error;
        std::string wrong = difference(expected, evaluate(converted.nur, input));
        if (!wrong.empty()) return wrong;
    }
    // A caller passes false for code that should be compared in the evaluator alone. Everything
    // checked up to here applies to both kinds.
    if (!compiles) return "";
    const ztHW_CAPS caps = *ztGetHWCaps();
    for (const char* options : {"", "-IL:on -SCL:on"}) {
        // The empty option string has a zero first character, so its round runs for every shader
        // that gets here. The second set is skipped for a shader with neither functions nor
        // variables.
        if (*options && !shader->functionCount && !shader->variableCount) break;
        CompileSetup setup = {.chip = {caps}, .options = options, .input = legacyInput(shader)};
        setup.runs = 1;
        if (std::string wrong = compilesRight(converted.nur, setup); !wrong.empty()) return wrong;
    }
    return "";
}

// Walks the legacy type table and looks up the translated type of each entry. If the register
// count differed, temps laid out by the legacy compiler would overlap or leave gaps after
// conversion.
TEST(ConvertToNur, ValuesTakeAsManyRegistersAsBefore) {
    for (const ztSHADER_TYPE_INFO& legacy : ztvShaderTypeInfo) {
        uint32_t typeId;
        ASSERT_EQ(tzc::convert::translateType(legacy.type, &typeId), TZC_OK);
        const NUR_BuiltinTypeInfo& type = tzc::builtinType(typeId);
        // Types outside the range from scalar to matrix are only required to translate. The sizes
        // below are compared just for kinds inside it, which relies on the order of the
        // enumeration.
        if (type.kind < NUR_TYPEKIND_SCALAR || type.kind > NUR_TYPEKIND_MATRIX) continue;
        EXPECT_EQ(legacy.rows, type.regCount) << legacy.name;
        EXPECT_EQ(legacy.logicalComponents, type.componentsPerReg) << legacy.name;
        EXPECT_EQ(legacy.isPacked, !!(type.flags & NUR_BUILTIN_PACKED)) << legacy.name;
        // For a packed type the two tables may count components differently, so the channel count
        // is compared for unpacked types alone.
        EXPECT_TRUE(legacy.isPacked || legacy.components == type.channels) << legacy.name;
    }
}

// Passes false to the helper, so these shaders are compared in the evaluator without being
// compiled. That leaves room for more seeds than the machine code test below uses.
TEST(ConvertToNur, RandomShadersComputeTheSame) {
    useChip();
    for (uint32_t type :
         {ztSHADER_TYPE_VERTEX, ztSHADER_TYPE_FRAGMENT, ztSHADER_TYPE_COMPUTE, ztSHADER_TYPE_CL})
        for (uint32_t seed : seeds(15))
            EXPECT_EQ(convertsRight(makeRandomLegacy(seed, {.type = type}).get(), false), "")
                << "type " << type << " seed " << seed;
}

// The same comparison with compilation added. It asks for fewer seeds and sets the instruction
// count to 40, and the message names type and seed so that a failure can be generated again.
TEST(ConvertToNur, RandomShadersRunAsMachineCode) {
    useChip();
    for (uint32_t type :
         {ztSHADER_TYPE_VERTEX, ztSHADER_TYPE_FRAGMENT, ztSHADER_TYPE_COMPUTE, ztSHADER_TYPE_CL})
        for (uint32_t seed : seeds(5))
            EXPECT_EQ(
                convertsRight(makeRandomLegacy(seed, {.instCount = 40, .type = type}).get(), true),
                "")
                << "type " << type << " seed " << seed;
}

// Puts the shared declarations in front of each snippet, parses the whole and runs the full
// comparison. An idiom may also name an opcode that must appear in the converted code, which
// catches a conversion that computes the right values but misses the intended instruction.
void checkIdioms(const std::string& head, std::span<const Idiom> idioms) {
    for (const Idiom& idiom : idioms) {
        const LegacyShaderPtr shader = parseLegacy(head + idiom.code);
        EXPECT_EQ(convertsRight(shader.get(), idiom.compiles), "") << idiom.code;
        // The helper keeps its own conversion to itself, so the shader is converted once more to
        // look at its instructions.
        const Converted converted(shader.get());
        const auto isAskedFor = [&](NUR_Inst* inst) { return inst->opcode == idiom.opcode; };
        // Opcode zero means that no particular instruction is asked for. The null check turns a
        // failed conversion into a failed expectation instead of a crash while walking the code.
        EXPECT_TRUE(!idiom.opcode || (converted.nur && tzc::anyInst(converted.nur, isAskedFor)))
            << idiom.code;
    }
}

TEST(ConvertToNur, IdiomsComputeTheSame) {
    TZC_HW_CONFIG chip = useChip();
    checkIdioms(kHead, kIdioms);
    checkIdioms(kComputeHead, kMemoryIdioms);
    // The chip is set up anew before the fused multiply-add feature is switched on, because the
    // idioms below must be converted with that feature present.
    chip = useChip();
    setChipFeature(chip, TZC_HW_FMA, true);
    // Entries with an opcode must yield that instruction. In the first one t2 is read again by the
    // last ADD, so the product has to survive even though an FMA appears. Entries without an
    // opcode are near misses or overlaps where just the values count. The last entry sets its
    // final field to false and is therefore not compiled.
    const Idiom fused[] = {
        {"FMA_MUL t2, color, table[0]\n FMA_ADD t3, t2, table[1]\n ADD t1, t2, t3", NUR_OP_FMA},
        // Two halves that look at different values, or write to different places.
        {"MOV t1, color\n CMP.Z t1, color, table[0]\n CMP.NZ t1, color.yxwz, table[1]"},
        {"MOV t1, color\n CMP.Z t1, color.x, table[0]\n CMP.NZ t2, color.x, table[1]\n ADD t1, t1, "
         "t2"},
        {"MOV t1, color\n SET.Z t1, color, table[0]\n SET.NZ t1, color.yxwz, table[1]"},
        {"MOV t1, color\n CMP.Z t1, color, table[0]\n CMP.LZ t1, color, table[1]"},
        // The product takes the place of a source, or of its index.
        {"MOV t2, color\n FMA_MUL t2, t2.yxwz, table[0]\n FMA_ADD t1, t2, table[1]"},
        {"AND_BITWISE i2.x, numbers.x, 3\n FMA_MUL t2, table[i2.x], color\n"
         "FMA_ADD t1, t2, color"},
        {"MOV t1, color\n CMAD t1.xy, table[0].zw, table[1].yx\n CMAD t1.xy, table[0].zw, "
         "table[2].wx",
         NUR_OP_CMAD, false},
    };
    checkIdioms(kHead, fused);
}

// These lists hold unusual forms and run on the chip called "full". They go through the same
// helper, so an idiom can still ask for an opcode or opt out of compilation.
TEST(ConvertToNur, FormsThatNoFrontEndHereWritesComputeTheSame) {
    useChip("full");
    checkIdioms(kHead, kOddIdioms);
    checkIdioms(kComputeHead, kOddMemoryIdioms);
}

// Main may still name what a function declares, and two of its blocks may use one name.
TEST(ConvertToNur, VariablesOfAFunctionAreArraysToo) {
    useChip("full");
    // Main adds either a plain input or t21. The latter is the second register of the array that
    // starts at t20, so main then reads a register that belongs to a variable of the function.
    for (const std::string other : {"color", "t21"}) {
        const LegacyShaderPtr shader = parseLegacy(kHead + R"(
            variable float4 own[2] = t20
            variable float4 own[2] = t22
            MOV t10, color
            CALL f
            ADD t1, t11, )" + other + R"(
            function f(in t10, out t11) {
                MOV t20, t10
                MOV t21, table[0]
                MOV t22, table[1]
                MOV t23, t10
                AND_BITWISE i3.xy, numbers, 1
                ADD t11, t20[i3.x], t22[i3.y]
                RET
            })");
        const EvalInput input = legacyInput(shader.get());
        // The expected result is taken while the variables still belong to the shader. The edits
        // that follow change where they are declared, not what the code computes.
        const EvalResult expected = evaluate(shader.get(), input);
        ztFUNCTION* f = shader->functions[0];
        void* list;
        // The list holds two pointers and comes from the allocator of the library, since it
        // becomes part of the function's own data.
        ASSERT_EQ(ztoOS_Allocate(nullptr, 2 * sizeof(ztVARIABLE*), &list), ztSTATUS_OK);
        f->localVariables = static_cast<ztVARIABLE**>(list);
        // Moves the last two variables of the shader into the function, in reverse order.
        // Shrinking one count while growing the other leaves each pointer in a single list. With
        // two variables, slot 0 receives variables[1] and slot 1 receives variables[0].
        while (f->localVariableCount < 2)
            f->localVariables[f->localVariableCount++] = shader->variables[--shader->variableCount];
        const Converted converted(shader.get());
        ASSERT_EQ(converted.status, ztSTATUS_OK);
        EXPECT_THAT(checkShader(converted.nur), testing::IsEmpty());
        EXPECT_EQ(difference(expected, evaluate(converted.nur, input)), "") << other;
        EXPECT_EQ(compilesRight(converted.nur, {.chip = {*ztGetHWCaps()}, .input = input}), "")
            << other;
    }
}

// Checks properties that evaluation would not reveal: names, qualifiers, precision words and the
// dual16 threshold. Most of them are read from the printed form of the converted shader.
TEST(ConvertToNur, PassesOnWhatTheCodeDoesNotShow) {
    useChip("full");
    const LegacyShaderPtr shader = parseLegacy(kHead + R"(
        variable struct v { float4 a  float2 b } = t10
        uniform samplerBuffer floats
        uniform isamplerBuffer signed
        uniform usamplerBuffer unsigned
        variable uint place flags(0x100) = t12
        variable uint places[2] flags(0x300) = t13
        MOV u12.x, 1u
        MOV u13.x, u12.x
        MOV u14.x, u13.x
        MOV t10, color
        MOV t11, table[0]
        NOP table[0]
        ADD t1, t10, t11.xyxy)");
    shader->dual16Threshold = 1;
    // The structure takes three entries, one for v and one for each of its two members. So place
    // is variables[3] and places is variables[4]; another variable declared before them would
    // shift both indices.
    shader->variables[3]->variableQualifiers = ztQUALIFIER_GLOBAL_SPACE;
    shader->variables[4]->variableQualifiers = ztQUALIFIER_LOCAL_SPACE | ztQUALIFIER_CONST;
    const Converted converted(shader.get());
    ASSERT_EQ(converted.status, ztSTATUS_OK);
    EXPECT_EQ(converted.nur->dual16Threshold, 1);
    const std::string text = dumpShader(converted.nur);
    EXPECT_THAT(text, testing::HasSubstr("struct v {\n    vec4 hp  struct v::a;\n    vec2 hp "));
    // The NOP was written with a source. The pattern allows nothing but spaces after the opcode,
    // so the source must be gone.
    EXPECT_THAT(text, testing::ContainsRegex("NOP *\n"));
    // The printed lines tie each qualifier to its temps. An array of two uint values takes a
    // register for each element, hence 13 - 14.
    for (const char* line :
         {"uint * global_space hp global  place ==> temp(12)",
          "uint[2]  local_space const hp precise global  places ==> temp(13 - 14)"})
        EXPECT_THAT(text, testing::HasSubstr(line));
}

// The chip hands these ids over in registers that must be kept free for them.
TEST(ConvertToNur, AGeometryShaderTakesTheIdsThatItReads) {
    useChip("full");
    // The mask covers both flags, so the comparison below also fails when the flag of the other id
    // is set by mistake.
    constexpr uint32_t kIds =
        NUR_SHADERFLAG_READS_INVOCATION_ID | NUR_SHADERFLAG_READS_PRIMITIVE_ID_IN;
    // The shader text is the same in the three rounds except for the attribute name. The name
    // "other" must set neither flag, which shows that an ordinary integer attribute is not taken
    // for an id.
    for (const auto& [name, flag] :
         {std::pair<std::string, uint32_t>{"gl_InvocationID", NUR_SHADERFLAG_READS_INVOCATION_ID},
          {"gl_PrimitiveIDIn", NUR_SHADERFLAG_READS_PRIMITIVE_ID_IN},
          {"other", 0}}) {
        const LegacyShaderPtr shader =
            parseLegacy("geometry layout(1, 4, 0, 1)\nattribute int " + name +
                        "\noutput float4 gl_Position = t1\nI2F t1, " + name + ".x\nEMIT_VERTEX");
        const Converted converted(shader.get());
        ASSERT_EQ(converted.status, ztSTATUS_OK);
        EXPECT_EQ(converted.nur->flags & kIds, flag) << name;
    }
}

// Blocks, captured outputs, members, arrays and calls, all in one.
TEST(ConvertToNur, ARichVertexShaderComputesTheSame) {
    useChip("full");
    const LegacyShaderPtr shader = richVertexShader();
    EXPECT_EQ(convertsRight(shader.get(), true), "");
    const Converted converted(shader.get());
    ASSERT_EQ(converted.status, ztSTATUS_OK);
    const NUR_Shader* nur = converted.nur;
    const std::span captured = tzc::idsOf(*nur->transformFeedback.varyings);
    ASSERT_EQ(captured.size(), 2u);
    // The captured varyings can be reached through the list of ids and through the register query.
    // Both must give the same symbols in the same order.
    for (uint32_t i = 0; i < captured.size(); ++i)
        EXPECT_EQ(NUR_Shader_GetTransformFeedbackVaryingRegInfo(nur, i)->symbolId, captured[i]);
}

// The elements of an array of blocks are of one type, with the members of the first.
TEST(ConvertToNur, BlocksOfAnArrayShareTheirMembers) {
    useChip("full");
    const std::string members = " size(32) { float4 a offset(0)  int b offset(16) }\n";
    // The second element of L is declared with a size but no members, while Other repeats the
    // member text of L[0]. This separates sharing a type from merely having equal members.
    const LegacyShaderPtr shader =
        parseLegacy(kHead + "uniformblock \"L[0]\"" + members + "uniformblock \"L[1]\" size(32)\n" +
                    "uniformblock Other" + members + "LOAD t2, \"L[1]\".x, 0\nADD t1, t2, color");
    // Links L[1] to the block at index 0, which the text cannot say. It must be set before the
    // conversion, because this link is what makes the two blocks elements of one array.
    shader->uniformBlocks[1]->description.prevBlock = 0;
    EXPECT_EQ(convertsRight(shader.get(), true), "");
    const Converted converted(shader.get());
    ASSERT_EQ(converted.status, ztSTATUS_OK);
    std::vector<uint32_t> types;
    for (const uint32_t id : tzc::idsOf(converted.nur->uniformBlocks)) {
        types.push_back(tzc::symbolAt(converted.nur, id)->typeId);
        // Two fields are expected for L[1] as well, though its declaration lists none.
        EXPECT_EQ(tzc::fieldsOf(tzc::typeAt(converted.nur, types.back())).size(), 2u);
    }
    ASSERT_EQ(types.size(), 3u);
    EXPECT_EQ(types[0], types[1]);
    // Other has the same members at the same offsets and must still keep a type of its own.
    EXPECT_NE(types[0], types[2]);
}

// What a driver asks about the kernel must not be answered for one that it calls.
TEST(ConvertToNur, TheLoadedKernelIsTheOneThatTheDriverAsksAbout) {
    useChip("full");
    // The kernel of interest stands between two others and calls both. Their sizes, 2 and 16,
    // differ from its 4, so taking the first or the last kernel by mistake shows up in the checks
    // below.
    const LegacyShaderPtr shader = parseLegacy(R"(kernels args(2)
        kernel before(int a = i1.x, global out = u2.x) size(2, 1, 1) {
            STORE i1.x, u2.x, 0
            RET
        }
        kernel loaded(global out = u3.x, int a = i4.x) size(4, 1, 1) hint(8, 2, 1) {
            MOV i1.x, i4.x
            MOV u2.x, u3.x
            CALL before
            ADD i5.x, i4.x, 3
            MOV i6.x, i5.x
            ADD u7.x, u3.x, 4u
            CALL behind
            RET
        }
        kernel behind(int b = i6.x, global out = u7.x) size(16, 1, 1) {
            STORE i6.x, u7.x, 0
            RET
        })");
    // The kernel has to be loaded before anything is converted, as the conversion takes its main
    // kernel from this choice.
    ASSERT_EQ(ztSHADER_LoadKernel(shader.get(), "loaded"), ztSTATUS_OK);
    EXPECT_EQ(convertsRight(shader.get(), true), "");
    // Gives the kernels the entries 5, 6 and 7. The loaded kernel stands at index 1, so 6 is the
    // value expected further down.
    for (uint32_t i = 0; i < 3; ++i) shader->kernelFunctions[i]->function.debugEntry = 5 + i;
    const Converted converted(shader.get());
    ASSERT_EQ(converted.status, ztSTATUS_OK);
    const NUR_Shader* nur = converted.nur;
    EXPECT_STREQ(tzc::textAt(nur, nur->kernelNameId), "loaded");
    ASSERT_TRUE(nur->kernelFunction);
    EXPECT_EQ(nur->kernelFunction->debugEntry, 6);
    const NUR_KernelInfo* info = nur->kernelFunction->kernelInfo;
    EXPECT_EQ(info->nameId, nur->kernelNameId);
    EXPECT_EQ(tzc::idsOf(info->uniformArgs).size(), 2u);
    // The table stores its elements behind an untyped pointer, so they are viewed as kernel
    // properties before their values are read.
    const std::span properties(static_cast<const NUR_KernelProperty*>(info->properties.elements),
                               info->properties.count);
    // Two properties are expected, the size and then the hint, in that order. The called kernels
    // declare no hint.
    ASSERT_EQ(properties.size(), 2u);
    EXPECT_THAT(properties[0].values, testing::ElementsAre(4, 1, 1));
    EXPECT_THAT(properties[1].values, testing::ElementsAre(8, 2, 1));
}

// Adds a variable in a way that the shader text cannot express, with an explicit parent and
// previous sibling; -1 stands for none. An unknown type makes the entry a structure, and a length
// above 1 makes it an array. The returned position is what later calls pass as parent or previous,
// so a parent must be added before its members.
int16_t addVariable(ztSHADER* shader, const char* name, uint32_t type, uint32_t temp,
                    int16_t parent = -1, int16_t previous = -1, int32_t length = 1) {
    int16_t position = -1;
    // EXPECT is used because the function returns a value, while the ASSERT macros of the test
    // library return without one.
    EXPECT_EQ(ztSHADER_AddVariableEx(shader, name, type, length > 1, &length, temp,
                                     type == ztTYPE_UNKNOWN ? ztVARIABLE_STRUCT : ztVARIABLE_NORMAL,
                                     ztPRECISION_HIGH, 0, parent, previous, &position),
              ztSTATUS_OK);
    return position;
}

// The temps between the parts of a structure may belong to other values. The first round leaves a
// gap between two members, the second between two elements of an array.
TEST(ConvertToNur, MembersNeedNotLieInARow) {
    useChip("full");
    for (const int32_t length : {1, 2}) {
        const LegacyShaderPtr shader = parseLegacy(kHead + R"(
            MOV t10, color
            MOV t11, table[0]
            MOV t13, table[1]
            MUL t2, t10, t11
            ADD t1, t2, t13.wzyx)");
        // The structure starts at t10 in both rounds, but its second part lies at t13. Assuming
        // consecutive registers would place that part at t11, which here holds table[0].
        const int16_t all = addVariable(shader.get(), "v", ztTYPE_UNKNOWN, 10, -1, -1, length);
        if (length == 1) {
            const int16_t first = addVariable(shader.get(), "v.a", ztTYPE_FLOAT_X4, 10, all);
            addVariable(shader.get(), "v.b", ztTYPE_FLOAT_X4, 13, all, first);
        } else {
            // For an array, the elements are structures of their own below v, chained by the
            // previous position. Each then carries its member.
            const int16_t first = addVariable(shader.get(), "v[0]", ztTYPE_UNKNOWN, 10, all);
            addVariable(shader.get(), "v[0].a", ztTYPE_FLOAT_X4, 10, first);
            const int16_t second =
                addVariable(shader.get(), "v[1]", ztTYPE_UNKNOWN, 13, all, first);
            addVariable(shader.get(), "v[1].a", ztTYPE_FLOAT_X4, 13, second);
        }
        EXPECT_EQ(convertsRight(shader.get(), true), "") << length;
    }
}

// Some front ends declare an array of structures by the members of its first element alone.
TEST(ConvertToNur, LaterElementsAreLikeTheFirst) {
    useChip("full");
    const LegacyShaderPtr shader = parseLegacy(kHead + R"(
        MOV t10, color
        MOV i11.xy, 3
        MOV t12, table[0]
        MOV i13.xy, 5
        ADD i5.xy, i11, i13.yx
        I2F t6.xy, i5
        ADD t7, t10, t12.wzyx
        ADD t1, t7, t6.xyxy)");
    // The array has two elements, but members are added for the first alone, at t10 and t11. An
    // element is thus two registers long, so v[1].a must be found at t12 and v[1].b at t13, which
    // the code writes and reads.
    const int16_t all = addVariable(shader.get(), "v", ztTYPE_UNKNOWN, 10, -1, -1, 2);
    const int16_t first = addVariable(shader.get(), "v.a", ztTYPE_FLOAT_X4, 10, all);
    addVariable(shader.get(), "v.b", ztTYPE_INT_X2, 11, all, first);
    EXPECT_EQ(convertsRight(shader.get(), true), "");
}

TEST(ConvertToNur, ElementsOfAnOutputMayLieApart) {
    useChip("full");
    const LegacyShaderPtr shader = parseLegacy(R"(vertex
        attribute float4 a
        output float4 gl_Position = t1
        output float4 m[3] = t2
        MOV t1, a
        ADD t2, a, 1.0
        MUL t3, a, 2.0
        MUL t4, a, t3
        ADD t5, t3, 4.0
        ADD t8, t4, 8.0)");
    // The declaration places m at t2, and these calls move elements 1 and 2 to t5 and t8. Temps t3
    // and t4 then hold plain intermediate values; treating m as t2 to t4 would turn them into
    // outputs.
    for (const auto& [element, temp] : {std::pair{1, 5}, {2, 8}})
        ASSERT_EQ(ztSHADER_AddOutputIndexed(shader.get(), "m", element, temp), ztSTATUS_OK);
    EXPECT_EQ(convertsRight(shader.get(), true), "");
    EXPECT_EQ(tzc::sl::indexingRangeAt(shader.get(), 2).size(), 0u);  // a link warns of an index
}

// All kernels of a program have the addresses of their memories in the same first temps, under
// names of their own.
TEST(ConvertToNur, SharedTempsMayHaveSeveralNames) {
    useChip("full");
    // The array base covers t1 to t3 and so overlaps both the scalar of the same name and other.
    // The index is 0 or 1, so the kernel stores 5 + 7 = 12 or 7 + 7 = 14. Splitting the scalars
    // from the array would break the indexed read.
    const LegacyShaderPtr shader = parseLegacy(R"(kernels shared(16)
        variable uint base = t1
        variable uint other = t2
        variable uint4 base[3] = t1
        variable uint4 list[2] = t20
        kernel k(global data = u18.x, int which = i19.x) size(1, 1, 1) {
            MOV u1, 5u
            MOV u2, 7u
            MOV u3, 9u
            AND_BITWISE i17.x, i19.x, 1
            MOV u16, u1[i17.x]
            ADD u16, u16, u2
            STORE u16, u18.x, 0u
            RET
        })");
    // As in the other kernel tests, the kernel is loaded first and converted afterwards.
    ASSERT_EQ(ztSHADER_LoadKernel(shader.get(), "k"), ztSTATUS_OK);
    EXPECT_EQ(convertsRight(shader.get(), true), "");
}

// No instruction names the last temps.
TEST(ConvertToNur, AnOutputThatNobodyWritesHasAllItsRegisters) {
    useChip("full");
    const LegacyShaderPtr shader = parseLegacy(
        "vertex\nattribute float4 a\noutput float4 gl_Position = t1\n"
        "output matrix4x4 m[2] = t40\nMOV t1, a");
    const Converted converted(shader.get());
    ASSERT_EQ(converted.status, ztSTATUS_OK);
    EXPECT_THAT(checkShader(converted.nur), testing::IsEmpty());
    // Two 4x4 matrices need eight registers from t40 to t47, so at least 48 must exist. A count
    // taken from the instructions alone would stop after t1.
    EXPECT_GE(NUR_Shader_GetVirRegCount(converted.nur), 40u + 8u);
}

// OpenCL declares a wide vector as an array of its parts, and has initial values in memory.
TEST(ConvertToNur, WideVectorsAndConstantsOfAKernel) {
    useChip("full");
    // The constants are initial values in memory, so a whole program is built instead of a single
    // shader. The kernel pointer taken from it stays valid only while the program lives.
    LegacyProgram program({R"(kernels constants(1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14)
        uniform int2 pairs[3] flags(0x20) offset(4)
        uniform int4 eight[2] flags(0x20) offset(24)
        variable int4 copy[2] flags(0x4000) = t10
        kernel k(global data = u8.x, int which = i9.x) {
            AND_BITWISE i2.x, i9.x, 1
            COPY i10, eight, 32u
            ADD i3, i10[i2.x], pairs[1+i2.x].xyxy
            ADD i4, i3, eight[1]
            STORE i4, u8.x, 0u
            RET
        })"});
    ztSHADER* kernel = program.shaders[0].get();
    for (ztUNIFORM* uniform : tzc::uniformsOf(kernel))
        if (tzc::sl::nameOf(uniform) == "eight") uniform->argumentVectorWidth = 8;
    EXPECT_EQ(convertsRight(kernel, true), "");
    const Converted converted(kernel);
    const std::string text = dumpShader(converted.nur);
    // The dump must show one int8 for both the uniform and its copy, although the registers are
    // still indexed in halves by i10[i2.x].
    EXPECT_THAT(text, testing::ContainsRegex("int8[^\n]* eight"));
    EXPECT_THAT(text, testing::ContainsRegex("int8 [^\n]*copy"));
}

// The id arrives in t2 and the code later writes t2 itself. The final read must see the new value:
// for vertex 2 the output is 7.0, not 2.0.
TEST(ConvertToNur, AWrittenVertexIdIsACopy) {
    useChip();
    const LegacyShaderPtr shader = parseLegacy(R"(vertex
        variable int gl_VertexID = t2
        output float4 gl_Position = t1
        ADD i3.x, i2.x, 5
        MOV i2.x, i3.x
        I2F t1, i2.x)");
    EXPECT_EQ(convertsRight(shader.get(), true), "");
}

// The called function has a known name and a body of nothing but RET, so the call must turn into a
// single vision instruction whose operands are the argument registers.
TEST(ConvertToNur, AVisionCallIsOneInstruction) {
    useChip();
    const LegacyShaderPtr shader = parseLegacy(kHead + R"(
        MOV t2, color
        MOV t3, table[0]
        CALL kex_intrinsic_vx_AbsDiff__a
        MOV t1, t4
        function kex_intrinsic_vx_AbsDiff__a(in t2, in t3, out t4) {
            RET
        })");
    const Converted converted(shader.get());
    ASSERT_EQ(converted.status, ztSTATUS_OK);
    // The first two instructions are the MOVs that fill the arguments, so the third is the one
    // that replaced the call.
    const NUR_Inst* inst = tzc::firstInst(converted.nur->mainFunction)->next->next;
    ASSERT_EQ(inst->opcode, NUR_OP_VX_ABSDIFF);
    EXPECT_EQ(inst->dest->symbol->regNumber, 4);
    EXPECT_EQ(inst->src[1]->symbol->regNumber, 3);
    // Besides the two arguments the instruction carries a modifier operand, which the legacy call
    // did not spell out.
    EXPECT_EQ(inst->src[2]->kind, NUR_OPND_VX_MODIFIER);
    EXPECT_EQ(inst->src[2]->vxModifier, 0x300);
}

// Here the function of that name has a real body. Replacing the call by the instruction would lose
// the multiplication by 3, so the results would differ.
TEST(ConvertToNur, AFunctionOfTheSourceMayBeNamedLikeAVisionFunction) {
    useChip();
    const LegacyShaderPtr shader = parseLegacy(kHead + R"(
        MOV t2, color
        CALL kex_intrinsic_vx_AbsDiff__a
        MOV t1, t4
        function kex_intrinsic_vx_AbsDiff__a(in t2, out t4) {
            MUL t4, t2, 3.0
            RET
        })");
    EXPECT_EQ(convertsRight(shader.get(), true), "");
}

TEST(ConvertToNur, EachVisionFunctionIsTheInstructionOfItsName) {
    useChip();
    uint32_t known = 0;
    for (const std::string name :
         {"icastD",   "icastP",    "AbsDiff",   "IAdd",       "IAccSq",    "Lerp",
          "Filter",   "MagPhase",  "MulShift",  "DP16x1",     "DP8x2",     "DP4x4",
          "DP2x8",    "DP32x1",    "DP16x2",    "DP8x4",      "DP4x8",     "DP2x16",
          "DP32x1_b", "DP16x2_b",  "DP8x4_b",   "DP4x8_b",    "DP2x16_b",  "Clamp",
          "BiLinear", "SelectAdd", "AtomicAdd", "BitExtract", "BitReplace"})
        for (const std::string family : {"vx", "vxmc"}) {
            const LegacyShaderPtr shader =
                parseLegacy(kHead + "CALL kex_intrinsic_" + family + "_" + name +
                            "__a\n function kex_intrinsic_" + family + "_" + name +
                            "__a(in t2, in t3, in t4, out t5) {\n RET\n }\n MOV t1, t5");
            const Converted converted(shader.get());
            ASSERT_EQ(converted.status, ztSTATUS_OK);
            const NUR_Inst* inst = tzc::firstInst(converted.nur->mainFunction);
            // Each family has what the other has not.
            if (inst->opcode == NUR_OP_CALL) continue;
            // The instruction name is the function name in capitals behind a prefix, so DP32x1_b
            // becomes VX_DP32X1_B.
            std::string expected = "VX_" + name;
            std::ranges::transform(expected, expected.begin(), toupper);
            EXPECT_EQ(NUR_OpcodeNames[inst->opcode], expected) << family;
            EXPECT_EQ(inst->dest->symbol->regNumber, 5) << name;
            // A pair is a 256-bit value held in two sources, the high half first. The source count
            // is tested before src[1] is touched.
            const bool isPair = inst->srcCount > 1 && inst->src[0]->flags & NUR_OPNDFLAG_T256_HI &&
                                inst->src[1]->flags & NUR_OPNDFLAG_T256_LO;
            EXPECT_EQ(isPair, name.ends_with("_b")) << name;
            ++known;
        }
    // Of the 58 combinations, 46 become instructions and 12 remain calls. The exact count keeps
    // the skip above from hiding a name that is no longer recognised.
    EXPECT_EQ(known, 46u);
}

TEST(ConvertToNur, WhatHasNoFormIsRefused) {
    useChip();
    const LegacyShaderPtr shader = parseLegacy(kHead + "MOV t1, color");
    // A null place for the result is refused with a status.
    EXPECT_EQ(tzcConvertZtShader2NurShader(shader.get(), nullptr), ztSTATUS_FAILED);
    const std::pair<uint32_t, ztSTATUS> cases[] = {
        {ztSL_UNPACK, ztSTATUS_INVALID_ARGUMENT},
        {ztSL_TEXBIAS, ztSTATUS_INVALID_ARGUMENT},
        {ztSL_CALL, ztSTATUS_FAILED},
        {ztSL_OPCODE_COUNT, ztSTATUS_FAILED},
    };
    for (const auto& [opcode, status] : cases) {
        // One shader is reused and its first opcode is overwritten in each round, so the operands
        // stay those of the MOV. The expected status depends on the opcode.
        shader->code[0].opcode = opcode;
        const Converted converted(shader.get());
        EXPECT_EQ(converted.status, status) << opcode;
        // A failed conversion must hand out no shader, so a caller has nothing to release.
        EXPECT_EQ(converted.nur, nullptr);
    }
    shader->code[0].opcode = ztSL_JMP;
    // The target lies far beyond the end of the code and has to be refused before it is followed.
    shader->code[0].target.index = 100;
    EXPECT_EQ(Converted(shader.get()).status, ztSTATUS_FAILED);

    for (const uint32_t kind :
         {ztSL_KIND_ATTRIBUTE, ztSL_KIND_UNIFORM, ztSL_KIND_SAMPLER, ztSL_KIND_OUTPUT}) {
        const LegacyShaderPtr damaged = parseLegacy(kHead + "ADD t1, color, table[1]");
        // Replaces the second source with number 99 of the given kind, far more than the short
        // header declares. Each round parses a new shader, so the damage does not carry over.
        tzc::sl::setSource(
            damaged->code[0], 1,
            tzc::sl::makeSource(kind, 99, ztSL_SWIZZLE_XYZW, ztSL_FLOAT, ztPRECISION_HIGH));
        // Capturing starts just before the conversion, so the text taken afterwards contains its
        // message about the index.
        hepTestCaptureConsole();
        EXPECT_EQ(Converted(damaged.get()).status, ztSTATUS_FAILED) << kind;
        EXPECT_THAT(hepTestTakeConsole(), testing::HasSubstr(" 99, which is not there")) << kind;
    }
}

TEST(ConvertToNur, EachAllocationMayFail) {
    useChip();
    const LegacyShaderPtr shader = makeRandomLegacy(1, {.instCount = 30, .type = ztSHADER_TYPE_CL});
    // The starting value just lets the loop begin. Each round allows one more allocation before
    // failure: 0, then 1, then 2, until the status is something other than out of memory.
    ztSTATUS status = ztSTATUS_OUT_OF_MEMORY;
    uint64_t successes = 0;
    for (; status == ztSTATUS_OUT_OF_MEMORY; ++successes) {
        hepTestFailAllocationsAfter(successes);
        status = Converted(shader.get()).status;
        // Failing is switched off at once, so allocations made by the test itself are not hit.
        hepTestFailAllocationsAfter(kHepNeverFail);
    }
    EXPECT_EQ(status, ztSTATUS_OK);
    // The counter also grows after the round that succeeds. A success at the first try would leave
    // it at 1, so a value above 1 proves that at least one failure was reported.
    EXPECT_GT(successes, 1);
}

// The driver fills each by what it is for.
TEST(ConvertToNur, EveryPurposeOfAUniformIsAnother) {
    useChip("full");
    const std::vector<uint32_t> categories = {ztUNIFORM_SAMPLE_LOCATION,
                                              ztUNIFORM_MULTISAMPLE_BUFFERS,
                                              ztUNIFORM_SAMPLER_FOR_CL_IMAGE,
                                              ztUNIFORM_IMAGE_FOR_CL_IMAGE,
                                              ztUNIFORM_WORK_THREAD_COUNT,
                                              ztUNIFORM_WORK_GROUP_COUNT,
                                              ztUNIFORM_WORK_GROUP_ID_OFFSET,
                                              ztUNIFORM_GLOBAL_ID_OFFSET,
                                              ztUNIFORM_VIEW_INDEX};
    // The address for spilled registers belongs to a storage block.
    std::vector<uint32_t> kinds(ztUNIFORM_KIND_SPILL_ADDRESS);
    std::iota(kinds.begin(), kinds.end(), 0);
    kinds.insert(kinds.end(),
                 {ztUNIFORM_KIND_GLOBAL_WORK_SCALE, ztUNIFORM_KIND_NUM_GROUPS_SINGLE_GPU});
    std::string text = "fragment\n output float4 o = t1\n";
    // Declares one uniform for each kind and category, in the same order in which the loop below
    // assigns them.
    for (uint32_t i = 0; i < kinds.size() + categories.size(); ++i)
        text += "uniform uint u" + std::to_string(i) + "\n";
    const LegacyShaderPtr shader = parseLegacy(text + "MOV t1, 1.0");
    // The first uniforms receive a kind and the rest a category. The index into the categories
    // therefore starts again at zero after the last kind.
    for (uint32_t i = 0; i < shader->uniformCount; ++i)
        if (i < kinds.size())
            tzc::sl::setKind(shader->uniforms[i], kinds[i]);
        else
            shader->uniforms[i]->category = categories[i - kinds.size()];
    const Converted converted(shader.get());
    ASSERT_EQ(converted.status, ztSTATUS_OK);
    std::set<uint32_t> purposes;
    for (const uint32_t id : tzc::idsOf(converted.nur->uniforms))
        purposes.insert(tzc::symbolAt(converted.nur, id)->storageClass);
    // A set drops duplicates, so its size equals the number of uniforms only if no two purposes
    // were mapped to the same storage class.
    EXPECT_EQ(purposes.size(), shader->uniformCount);
}

TEST(ConvertToNur, ArgumentsOfAKernelHaveTheirNamedTypes) {
    useChip("full");
    // The names lie one after another, each ended by a zero, and are addressed by their offset.
    // Their order has to match the cases below and the arguments a to e.
    constexpr char kNames[] = "plain\0record\0choice\0number\0alias";
    // A union is expected to have the kind of a structure; a flag on the type tells them apart.
    // The first case carries no named type at all.
    const std::pair<uint32_t, uint32_t> cases[] = {{0, NUR_TYPEKIND_SCALAR},
                                                   {ztUNIFORM_NAMED_STRUCT, NUR_TYPEKIND_STRUCT},
                                                   {ztUNIFORM_NAMED_UNION, NUR_TYPEKIND_STRUCT},
                                                   {ztUNIFORM_NAMED_ENUM, NUR_TYPEKIND_ENUM},
                                                   {ztUNIFORM_NAMED_TYPEDEF, NUR_TYPEKIND_TYPEDEF}};
    for (const bool isPointer : {false, true}) {
        const std::string argument = isPointer ? "global " : "int ";
        const LegacyShaderPtr shader =
            parseLegacy("kernels args(5)\nkernel k(" + argument + "a = u8.x, " + argument +
                        "b = u9.x, " + argument + "c = u10.x, " + argument + "d = u11.x, " +
                        argument + "e = u12.x) {\nRET\n}");
        ASSERT_EQ(ztSHADER_AddTypeNameBuffer(shader.get(), sizeof kNames, kNames), ztSTATUS_OK);
        ASSERT_EQ(ztSHADER_LoadKernel(shader.get(), "k"), ztSTATUS_OK);
        int32_t nameAt = 0;
        for (uint32_t i = 0; i < 5; ++i) {
            ztUNIFORM* uniform = shader->uniforms[i];
            ASSERT_EQ(ztUNIFORM_SetFormat(uniform, ztSL_INT | cases[i].first, isPointer),
                      ztSTATUS_OK);
            uniform->typeNamePlace = nameAt;
            // Steps over the name and its zero. The offsets become 0, 6, 13, 20 and 27.
            nameAt += std::strlen(kNames + nameAt) + 1;
        }
        const Converted converted(shader.get());
        ASSERT_EQ(converted.status, ztSTATUS_OK);
        // Without pointers the plain int is skipped, and the check begins with the first named
        // type.
        for (uint32_t i = isPointer ? 0 : 1; i < 5; ++i) {
            const NUR_Symbol* symbol = NUR_Shader_FindSymbolByName(converted.nur, NUR_SYM_UNIFORM,
                                                                   shader->uniforms[i]->name);
            ASSERT_TRUE(symbol) << i;
            const NUR_Type* type = tzc::typeAt(converted.nur, symbol->uniform->typeId);
            // A pointer argument has a pointer type, so the named type is found one level deeper.
            if (isPointer) {
                EXPECT_EQ(type->kind, NUR_TYPEKIND_POINTER) << i;
                type = tzc::typeAt(converted.nur, type->baseTypeId);
            }
            EXPECT_EQ(type->kind, cases[i].second) << i;
            EXPECT_EQ(!!(type->flags & NUR_TYPEFLAG_UNION), i == 2);
            const char* name = kNames + shader->uniforms[i]->typeNamePlace;
            // For index 0 the name is not compared, since a plain type does not take its name from
            // the buffer.
            EXPECT_TRUE(!i || !std::strcmp(tzc::textAt(converted.nur, type->nameId), name)) << name;
        }
    }
}

TEST(ConvertToNur, PointersLeadToFormatsThatNoRegisterHas) {
    useChip("full");
    // These formats can stand behind a pointer even though no register has them. The value just
    // after the event format is not one of the listed types and is expected to become uint.
    for (const auto& [format, typeId] : {std::pair<uint32_t, uint32_t>{ztSL_VOID, NUR_TYPE_VOID},
                                         {ztSL_SAMPLER_T, NUR_TYPE_SAMPLER_T},
                                         {ztSL_EVENT_T, NUR_TYPE_EVENT_T},
                                         {ztSL_EVENT_T + 1, NUR_TYPE_UINT}}) {
        const LegacyShaderPtr shader = parseLegacy("kernels\nkernel k(global a = u8.x) {\nRET\n}");
        ASSERT_EQ(ztSHADER_LoadKernel(shader.get(), "k"), ztSTATUS_OK);
        ASSERT_EQ(ztUNIFORM_SetFormat(shader->uniforms[0], format, true), ztSTATUS_OK);
        const Converted converted(shader.get());
        ASSERT_EQ(converted.status, ztSTATUS_OK);
        const NUR_Symbol* symbol =
            NUR_Shader_FindSymbolByName(converted.nur, NUR_SYM_UNIFORM, shader->uniforms[0]->name);
        EXPECT_EQ(tzc::typeAt(converted.nur, symbol->uniform->typeId)->baseTypeId, typeId)
            << format;
    }
}

// A pipeline is made of stages that have been linked alone, and so have them all already.
TEST(ConvertFromNur, UniformsThatPassesHaveMadeAreKnownAgain) {
    useChip("full");
    const LegacyShaderPtr shader =
        parseLegacy(kHead + "uniform image2D picture\n TEXLD t1, plain, color.xy");
    // This conversion owns the shader that is extended below, so it has to outlive the conversion
    // back.
    const Converted first(shader.get());
    ASSERT_EQ(first.status, ztSTATUS_OK);
    NUR_Shader* nur = first.nur;
    const NUR_Symbol* sampler = NUR_Shader_FindSymbolByName(nur, NUR_SYM_SAMPLER, "plain");
    const NUR_Symbol* image = NUR_Shader_FindSymbolByName(nur, NUR_SYM_IMAGE, "picture");
    // Each entry is a uniform as a compiler pass might add it. The kind must survive the way to
    // the legacy form and back, whatever the name, and the types include short and signed ones to
    // show that they survive too.
    const struct {
        const char* name;
        uint32_t kind, typeId = NUR_TYPE_UINT, symbolKind = NUR_SYM_UNIFORM;
    } made[] = {
        {"a", NUR_UNIFORM_LOD_MIN_MAX, NUR_TYPE_FLOAT_X4},
        {"b", NUR_UNIFORM_LEVEL_BASE_SIZE, NUR_TYPE_INT_X4},
        {"$ConstBorderValue", NUR_UNIFORM_CONST_BORDER_VALUE, NUR_TYPE_UINT_X4},
        {"c", NUR_UNIFORM_WORK_THREAD_COUNT, NUR_TYPE_USHORT},
        {"d", NUR_UNIFORM_WORK_GROUP_COUNT, NUR_TYPE_USHORT},
        {"e", NUR_UNIFORM_WORK_GROUP_ID_OFFSET, NUR_TYPE_UINT_X3},
        {"f", NUR_UNIFORM_GLOBAL_INVOCATION_ID_OFFSET, NUR_TYPE_UINT_X3},
        {"g", NUR_UNIFORM_VIEW_INDEX, NUR_TYPE_INT},
        {"h", NUR_UNIFORM_GL_IMAGE_FOR_IMAGE_T, image->typeId, NUR_SYM_IMAGE},
    };
    for (const auto& [name, kind, typeId, symbolKind] : made) {
        uint32_t nameId, id;
        ASSERT_EQ(NUR_Shader_AddString(nur, name, &nameId), TZC_OK);
        ASSERT_EQ(
            NUR_Shader_AddSymbol(nur, symbolKind, nameId, tzc::typeAt(nur, typeId), kind, &id),
            TZC_OK);
        NUR_Uniform* uniform = tzc::symbolAt(nur, id)->uniform;
        uniform->physicalIndex = UINT16_MAX;
        // An image entry refers to the image that it stands for, while the others are linked to
        // the sampler. The link has to be set before converting back.
        if (symbolKind == NUR_SYM_IMAGE)
            uniform->image.firstImageId = image->id;
        else
            uniform->linkedSymbol = sampler->id;
    }
    ASSERT_EQ(tzcConvertNurShader2ZtShader(shader.get(), nur, 0), ztSTATUS_OK);
    noteRecords(*shader);
    std::vector<std::string> ofSampler;
    for (const ztUNIFORM* uniform : tzc::uniformsOf(shader.get()))
        if (uniform->name == std::string("plain"))
            for (const ztUNIFORM* child : tzc::childrenOf(shader.get(), uniform))
                ofSampler.push_back(child->name);
    // Although more entries are linked to the sampler, just the two sizes of its texture levels
    // are expected as its children, in the order in which they were added.
    EXPECT_EQ(ofSampler, (std::vector<std::string>{"a", "b"}));
    // Converts the changed legacy shader a second time. Nothing but the legacy records carries the
    // kinds across, so a lost one shows up in the loop below.
    const Converted again(shader.get());
    ASSERT_EQ(again.status, ztSTATUS_OK);
    for (const auto& [name, kind, typeId, symbolKind] : made) {
        const NUR_Symbol* symbol = NUR_Shader_FindSymbolByName(again.nur, symbolKind, name);
        ASSERT_TRUE(symbol) << name;
        EXPECT_EQ(symbol->storageClass, kind) << name;
        EXPECT_EQ(symbol->typeId, typeId) << name;
    }
}

TEST(ConvertFromNur, TheLegacyShaderLearnsWhereThingsLie) {
    useChip("full");
    const OptionWord verbose(ztOPTION_DUMP_CODEGEN_VERBOSE, 1), uniforms(ztOPTION_DUMP_UNIFORM, 1);
    // Capturing starts before the conversion, because the dumps checked at the end are printed on
    // the way in as well as on the way back.
    hepTestCaptureConsole();
    const LegacyShaderPtr shader = parseLegacy(R"(vertex
        attribute float4 idle
        attribute float4 place
        uniform float4 unread
        uniform float4 scale
        uniform float4 shift
        output float4 gl_Position = t1
        MUL t2, place, scale
        ADD t1, t2, shift)");
    const Converted converted(shader.get());
    const CompiledStage stage(converted.nur, {.chip = useChip("full")});
    ASSERT_EQ(stage.complaint, "");
    // The compiled shader is converted back into the same legacy shader, which thereby learns the
    // places that compilation has chosen.
    ASSERT_EQ(tzcConvertNurShader2ZtShader(shader.get(), stage.shader, 0), ztSTATUS_OK);
    noteRecords(*shader);

    // The attribute idle and the uniform unread are not named by any instruction, so the legacy
    // side must mark them as unused while their declarations stay.
    EXPECT_TRUE(shader->attributes[0]->flags & ztATTRIBUTE_FLAG_UNUSED);
    EXPECT_FALSE(shader->attributes[1]->flags & ztATTRIBUTE_FLAG_UNUSED);
    EXPECT_GE(shader->attributes[1]->inputIndex, 0);
    EXPECT_FALSE(shader->uniforms[0]->flags & ztUNIFORM_FLAG_USED_IN_SHADER);
    // The two uniforms in use share the first two places. Which of them comes first is left open.
    EXPECT_THAT((std::array{shader->uniforms[1]->physical, shader->uniforms[2]->physical}),
                testing::UnorderedElementsAre(0, 1));
    const std::string printed = hepTestTakeConsole();
    for (const char* part :
         {"Incoming ztSL shader IR", "before patternMatch IR", "Converted NUR shader IR",
          "Converted ztSL shader IR (from NUR)", "NUR Uniform Mapping", " name shift physical "})
        EXPECT_THAT(printed, testing::HasSubstr(part));
}

// Front ends of the first chips give every register the format of a float.
TEST(ConvertToNur, AConversionSaysWhatItsSidesAreWhateverTheirFormats) {
    useChip("full");
    // Each pair holds the code under test and the same code with formats that match what the
    // conversions do. In the first pair F2I leaves an integer in t2 despite its float format, and
    // I2F must read those bits as an integer.
    const std::pair<const char*, const char*> cases[] = {
        {"F2I t2, color\n I2F t1, i2", "F2I i2, color\n I2F t1, i2"},
        {"MUL t3, color, 9.0\n F2I i2, i3\n I2F t1, i2",
         "MUL t3, color, 9.0\n F2I i2, t3\n I2F t1, i2"},
        {"F2I t2, color\n I2F i1, t2", "F2I i2, color\n I2F t1, i2"},
        {"F2I i2, color\n I2F t1, t2", "F2I i2, color\n I2F t1, i2"},
        {"F2I t2.half, color\n I2F t1, t2.short", "F2I t2.short, color\n I2F t1, t2.short"},
        {"F2I t2.short, color\n I2F t1, t2.half", "F2I t2.short, color\n I2F t1, t2.short"},
    };
    for (const auto& [code, meaning] : cases) {
        const LegacyShaderPtr shader = parseLegacy(kHead + code),
                              plain = parseLegacy(kHead + meaning);
        // The input is made from the correctly typed shader and used for both. This works because
        // the two share one header and so declare the same inputs.
        const EvalInput input = legacyInput(plain.get());
        const EvalResult expected = evaluate(plain.get(), input);
        ASSERT_EQ(expected.error, "") << meaning;
        const Converted converted(shader.get());
        ASSERT_EQ(converted.status, ztSTATUS_OK) << code;
        EXPECT_EQ(difference(expected, evaluate(converted.nur, input)), "") << code;
    }
}

TEST(ConvertToNur, MarksTheDriversOwnBlocksAndPreciseArguments) {
    useChip("full");
    const LegacyShaderPtr shader = parseLegacy(kHead + R"(
        uniformblock other size(16) { float4 x offset(0) }
        uniformblock #DefaultUBO size(16) { float4 y offset(0) }
        uniformblock #ConstantUBO size(16) { float4 z offset(0) }
        MOV t20, color
        MOV t21, table[0]
        CALL f
        MOV t1, t22
        function f(in t20, in t21, out t22) {
            MUL t23, t20, t21
            ADD t22, t23, t20
            RET
        })");
    // The second argument is the one passed in t21. It is the single argument marked here, so the
    // loop at the end expects the precise flag on that register alone.
    shader->functions[0]->arguments[1].flags |= ztARGUMENT_FLAG_PRECISE;
    const Converted converted(shader.get());
    ASSERT_EQ(converted.status, ztSTATUS_OK);
    NUR_Shader* nur = converted.nur;
    // The marks are listed in the order of the blocks in the text. The first block has an ordinary
    // name and must carry neither flag.
    const uint32_t marks[] = {0, NUR_UBOFLAG_DEFAULT_BLOCK, NUR_UBOFLAG_CONSTANT_BLOCK};
    uint32_t count = 0;
    for (const uint32_t id : tzc::idsOf(nur->uniformBlocks)) {
        const uint32_t flags = tzc::symbolAt(nur, id)->flags;
        // Masking with both flags also catches a block that was marked as default and constant at
        // once.
        EXPECT_EQ(flags & (marks[1] | marks[2]), marks[count++]);
    }
    EXPECT_EQ(count, 3u);
    // The shader keeps the position of each special block in its list, counted from zero.
    EXPECT_EQ(nur->defaultUboIndex, 1u);
    EXPECT_EQ(nur->constUboIndex, 2u);
    for (const uint32_t temp : {20, 21, 22})
        EXPECT_EQ(!!(NUR_Shader_FindVirRegSymbol(nur, temp)->flags & NUR_SYMFLAG_PRECISE),
                  temp == 21)
            << temp;
}

TEST(ConvertToNur, IntegersAreComparedByTheFormatOfTheFirst) {
    useChip("full");
    // With an unsigned first operand, -5 counts as 4294967291. A number such as 3 is then less
    // than it, while a signed comparison would say the opposite. The later entries mix 8 and 16
    // bit formats, compare in a jump, and try 64 bits in the evaluator alone.
    const Idiom comparisons[] = {
        {"SET.L i2, numbers.uint, -5\n I2F t1, i2"},
        {"SET.GE i2, numbers.uint, |numbers.yzwx|\n I2F t1, i2"},
        {R"(CONV t2.ushort, numbers, int
            CONV t3.short, numbers.yzwx, int
            SET.L i4, t2.ushort, t3.short
            SET.EQ i5, t3.short, t2.ushort.yzwx
            ADD i4, i4, i5
            I2F t1, i4)"},
        {R"(CONV t2.char, numbers, int
            CONV t3.uchar, numbers.yzwx, int
            MOV t1, color
            JMP.G end, t2.char, t3.uchar
            MOV t1, table[0]
            end:)"},
        {"CONV t2.ulong.x, numbers.x, int\n SET.L i4.x, t2.ulong.x, long(-5)\n I2F t1, i4.x", 0,
         false},
    };
    checkIdioms(kHead, comparisons);
}

// Whatever temps the element has, or shares with another output.
TEST(ConvertToNur, ACapturedElementIsARegisterOfItsOutput) {
    useChip("full");
    // The temps are tried at the first register of a, at its second, and not assigned at all. The
    // result must depend on the declaration of b and not on these numbers.
    for (const uint32_t temp : {2u, 3u, uint32_t{ztNO_TEMP}}) {
        const LegacyShaderPtr shader = parseLegacy(
            "vertex client(7)\noutput float4 gl_Position = t1\noutput float4 a[2] = t2\n"
            "output float4 b[2] = t2\nMOV t1, 1.0\nMOV t2, 2.0\nMOV t3, 3.0");
        const char* names[] = {"b[1]", "gl_Position"};
        require(ztSHADER_SetTransformFeedbackVarying(shader.get(), 2, names, 0));
        // Each array element has its own output entry: gl_Position is 0, a is 1 and 2, and b is 3
        // and 4. Both elements of b receive the same temp, so the temp alone cannot tell which one
        // is captured.
        for (uint32_t i : {3, 4}) shader->outputs[i]->tempIndex = temp;
        const Converted converted(shader.get());
        ASSERT_EQ(converted.status, ztSTATUS_OK);
        const std::span captured = tzc::idsOf(*converted.nur->transformFeedback.varyings);
        ASSERT_EQ(captured.size(), 2u);
        // The first captured name is b[1], so the symbol must belong to b and have offset 1, even
        // where a occupies the same temp.
        const NUR_Symbol* reg = tzc::symbolAt(converted.nur, captured[0]);
        EXPECT_STREQ(tzc::textAt(converted.nur, tzc::variableOf(reg)->nameId), "b");
        EXPECT_EQ(reg->regOffset, 1u);
    }
}

// A first element of as many structures as the array is long.
TEST(ConvertToNur, StructuresInTheFirstElementAreNoElements) {
    useChip("full");
    const LegacyShaderPtr shader = parseLegacy(kHead + R"(
        MOV t10, color
        MOV t11, table[0]
        MOV t12, table[1]
        MOV t13, color.wzyx
        ADD t7, t10, t11
        ADD t8, t12, t13
        ADD t1, t7, t8)");
    // The array has length 2 and its first element holds two structures, a and b. Counting the
    // structures below v would mistake them for v[0] and v[1].
    const int16_t all = addVariable(shader.get(), "v", ztTYPE_UNKNOWN, 10, -1, -1, 2);
    const int16_t first = addVariable(shader.get(), "v.a", ztTYPE_UNKNOWN, 10, all);
    addVariable(shader.get(), "v.a.x", ztTYPE_FLOAT_X4, 10, first);
    const int16_t second = addVariable(shader.get(), "v.b", ztTYPE_UNKNOWN, 11, all, first);
    addVariable(shader.get(), "v.b.y", ztTYPE_FLOAT_X4, 11, second);
    EXPECT_EQ(convertsRight(shader.get(), true), "");
    const Converted converted(shader.get());
    // One element takes t10 and t11, so two elements reach to t13. Mistaking the members for
    // elements would end the array at t11.
    EXPECT_THAT(dumpShader(converted.nur), testing::HasSubstr("v ==> temp(10 - 13)"));
}

TEST(ConvertToNur, SharedTempsOfATakenName) {
    useChip("full");
    const LegacyShaderPtr shader = parseLegacy(R"(kernels shared(16)
        variable uint base = t5
        variable uint count = t6
        variable uint base = t7
        variable uint other = t2
        variable uint4 base[3] = t8
        kernel k(global data = u18.x) size(1, 1, 1) {
            ADD u16, u7, u2
            STORE u16, u18.x, 0u
            RET
        })");
    ASSERT_EQ(ztSHADER_LoadKernel(shader.get(), "k"), ztSTATUS_OK);
    const Converted converted(shader.get());
    ASSERT_EQ(converted.status, ztSTATUS_OK);
    const std::string text = dumpShader(converted.nur);
    // The scalar at t5 keeps the name base, and the array that wants the same name gets a suffix,
    // here the number of its first temp.
    for (const char* kept : {"base ==> temp(5)", "count ==> temp(6)", "base$$8 ==> temp(8 - 10)"})
        EXPECT_THAT(text, testing::HasSubstr(kept));
    // The scalars at t7 and t2 must not appear as variables, although the kernel reads both temps.
    for (const char* leftOut : {"==> temp(7)", "==> temp(2)"})
        EXPECT_THAT(text, testing::Not(testing::HasSubstr(leftOut)));
}

// Code that is linked later may call the one and then the other.
TEST(ConvertToNur, AFunctionOfALibraryFindsWhatAnotherLeaves) {
    const LegacyShaderPtr library = parseLegacy(R"(library
        variable float4 kept flags(0x1) = t20
        function put(in t10) {
            ADD t20, t10, t10
            RET
        }
        function get(out t11) {
            MOV t11, t20
            RET
        })");
    const Converted converted(library.get());
    ASSERT_EQ(converted.status, ztSTATUS_OK);
    Compiler compiler(converted.nur);
    // Runs dead code elimination by itself. Within put nothing reads t20, so keeping the ADD
    // depends on the conversion having marked the variable as visible outside the function.
    EXPECT_EQ(compiler.run(TZC_PASS(TZC_DCE)), "");
    // If the ADD had been removed, the first instruction of put would be something else.
    EXPECT_EQ(tzc::firstInst(findFunction(converted.nur, "put"))->opcode, NUR_OP_ADD);
}

}  // namespace
