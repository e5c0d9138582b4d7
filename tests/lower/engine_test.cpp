// The pattern engine, on tables made for the purpose.
#include "bed/nur/checker.h"
#include "lower/lowering.h"
#include "lower/patterns/common.h"

using namespace tzc;
using namespace tzc::notation;

namespace {

// The engine hands its callback nothing but the context. Deriving from it lets the callback cast
// back and find the list, which holds as long as the context passed in is a Table.
struct Table : TZC_PATTERN_CONTEXT {
    PatternList list;
};

// Every instruction is offered the same list, whatever its opcode. A run that is meant to fail
// stops halfway, so its shader is not put through the checker.
ShaderPtr transformed(const std::string& code, PatternList list, TZC_ERR expected = TZC_OK) {
    ShaderPtr shader = shaderWith(
        "vec4 global a; vec4 global b; ivec4 global i; vec4[2] uniform u;"
        "vec8 global wide; sampler2D uniform tex;",
        code);
    Table table;
    table.list = list;
    const auto choose = [](TZC_PATTERN_CONTEXT* context, NUR_Inst*) {
        return static_cast<Table*>(context)->list;
    };
    tzcPATN_Initialize(&table, nullptr, shader.get(), &shader->pool.mm, choose, hasOpcode);
    EXPECT_EQ(tzcPATN_Transform(&table), expected);
    tzcPATN_Finalize(&table);
    if (!expected) {
        EXPECT_EQ(checkShader(shader.get()), std::vector<std::string>());
    }
    return shader;
}

std::string opcodesAfter(const std::string& code, PatternList list) {
    return opcodesOf(transformed(code, list).get());
}

TEST(PatternEngine, KnowsWhenTwoMentionsAreOneOperand) {
    // Both rows emit nothing, so a match removes the instruction: an empty text means that the
    // operands were held to be one, and the opcode that they were not.
    static constexpr TZC_PATTERN kSquare[] = {{{match(NUR_OP_MUL, o1, o2, o2)}, {}}};
    static constexpr TZC_PATTERN kInPlace[] = {{{match(NUR_OP_MOV, o1, o1)}, {}}};
    for (const char* same :
         {"a, a", "a.neg.yx, a.neg.yx", "1.0, 1.0", "u[1], u[1]", "i, uvec4 i"}) {
        EXPECT_EQ(opcodesAfter(std::string("MUL b, ") + same, kSquare), "") << same;
    }
    // The order of modifiers counts: for a = 3, a.abs.neg is -3 and a.neg.abs is 3.
    for (const char* other : {"a, b", "a.xy, a.yx", "a, a.abs", "1.0, 2.0", "1, 1u", "u[0], u[1]",
                              "a, ivec4 a", "a.rte, a", "a.abs.neg, a.neg.abs"}) {
        EXPECT_EQ(opcodesAfter(std::string("MUL b, ") + other, kSquare), "MUL") << other;
    }
    // A swizzle is read by channel. In a.wyzx the second and third letters are y and z, so a.yz
    // keeps its values; a.yz as a source would put z into y.
    EXPECT_EQ(opcodesAfter("MOV a.yz, a.wyzx", kInPlace), "");
    EXPECT_EQ(opcodesAfter("MOV a.yz, a.yz", kInPlace), "MOV");
    EXPECT_EQ(opcodesAfter("MOV a.sat, a", kInPlace), "MOV");
}

TEST(PatternEngine, RowsNameAllOperandsThatAreDefined) {
    // Both rows name four operands. The lod fits into o4, but dpdx and dpdy are two, so the first
    // row fails, and the second matches because its flag lets o4 stand for them together.
    static constexpr TZC_PATTERN kParts[] = {{{match(NUR_OP_TEXLD, o1, o2, o3, o4)}, {}}};
    static constexpr TZC_PATTERN kWhole[] = {
        {{match(NUR_OP_TEXLD, o1, o2, o3, o4)}, {}, TZC_PATTERN_WHOLE_MODIFIERS}};
    EXPECT_EQ(opcodesAfter("TEXLD a, tex, b, [lod, 1.0]", kParts), "");
    EXPECT_EQ(opcodesAfter("TEXLD a, tex, b, [dpdx, a] [dpdy, b]", kParts), "TEXLD");
    EXPECT_EQ(opcodesAfter("TEXLD a, tex, b, [dpdx, a] [dpdy, b]", kWhole), "");
}

// The flags belong to the first row alone. Its COS can be met by the second row, or by the third
// together with an ABS before it, so the final opcodes show where the search went on.
template <uint32_t flags>
constexpr TZC_PATTERN kChain[] = {
    {{match(NUR_OP_SIN, o1, o2)}, {emit(NUR_OP_COS, o1, o2)}, flags},
    {{match(NUR_OP_COS, o1, o2)}, {emit(NUR_OP_TAN, o1, o2)}},
    {{match(NUR_OP_ABS, o1, o2), match(NUR_OP_COS, o3, o4)}, {emit(NUR_OP_NEG, o1, o2)}},
};

TEST(PatternEngine, GoesOnWhereThePatternSays) {
    const std::string code = "ABS a, b \n SIN a, b";
    // Without a flag the search goes on behind the new COS. Resuming at it gives TAN, and resuming
    // before it finds ABS and COS together and gives NEG.
    EXPECT_EQ(opcodesAfter(code, kChain<0>), "ABS COS");
    EXPECT_EQ(opcodesAfter(code, kChain<TZC_PATTERN_RESUME_AT_NEW>), "ABS TAN");
    EXPECT_EQ(opcodesAfter(code, kChain<TZC_PATTERN_RESUME_BEFORE>), "NEG");
    // Nothing stands before the SIN here, so the search resumes at the COS itself.
    EXPECT_EQ(opcodesAfter("SIN a, b", kChain<TZC_PATTERN_RESUME_BEFORE>), "TAN");
    // A kept match leaves the SIN in place, and no COS is emitted.
    EXPECT_EQ(opcodesAfter(code, kChain<TZC_PATTERN_KEEP>), "ABS SIN");
}

TEST(PatternEngine, TakesConditionAndPlaceFromTheMatch) {
    static constexpr TZC_PATTERN kSecond[] = {
        {{match(NUR_OP_SET, o1, o2, o3), match(NUR_OP_COMPARE, o4, o5, o6)},
         {emit(NUR_OP_CMP, kSameAsSecond, o4, o5, o6, o1)}}};
    const ShaderPtr shader = transformed("SET.lt a, a, b \n COMPARE.ge b, a, b", kSecond);
    const NUR_Inst* made = firstInst(shader->mainFunction);
    // The SET has LT and the COMPARE has GE, so this value can have come from the second
    // instruction alone.
    EXPECT_EQ(made->condition, NUR_COND_GE);
    EXPECT_EQ(made->typeId, NUR_TYPE_FLOAT_X4);
    EXPECT_TRUE(made->isFromPattern);
}

TEST(PatternEngine, WideTemporariesGetAllTheirRegisters) {
    static constexpr TZC_PATTERN kTwo[] = {
        {{match(NUR_OP_ABS, o1, o2)},
         {emit(NUR_OP_NEG, t1, o2), emit(NUR_OP_NEG, t2, t1), emit(NUR_OP_MAX, o1, t1, t2)}}};
    const ShaderPtr shader = transformed("ABS wide, wide", kTwo);
    const NUR_Inst* last = lastInst(shader->mainFunction);
    // A vec8 takes two registers, so t2 starts two after t1, and the next free number is two after
    // t2. With one register each, the upper half of t1 would overlap t2.
    EXPECT_EQ(last->src[1]->symbol->regNumber, last->src[0]->symbol->regNumber + 2);
    EXPECT_EQ(shader->nextVirReg, last->src[1]->symbol->regNumber + 2);
}

void fail(TZC_PATTERN_CONTEXT* context, NUR_Inst*, NUR_Operand*) {
    check(context, TZC_ERR_NOT_FOUND);
}

TEST(PatternEngine, AnActionThatFailsEndsTheRun) {
    static constexpr TZC_PATTERN kFailing[] = {
        {{match(NUR_OP_SIN, o1, o2)}, {emit(NUR_OP_COS, o1, o2(fail))}}};
    const ShaderPtr shader = transformed("SIN a, b \n SIN b, a", kFailing, TZC_ERR_NOT_FOUND);
    // The COS was already inserted when the action on its operand failed. The matched SIN has not
    // been removed by then, and the second one was never reached.
    EXPECT_EQ(opcodesOf(shader.get()), "COS SIN SIN");
}

}  // namespace
