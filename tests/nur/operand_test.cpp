// What operands denote: identity, overlap, the registers and channels they touch, their values.
#include "tzc/nur/operand.h"

#include <gtest/gtest.h>

#include <bit>
#include <cmath>
#include <cstring>

#include "nur/code/questions.h"
#include "nur/views.h"
#include "tzc/nur/create.h"
#include "tzc/nur/function.h"
#include "tzc/nur/shader.h"
#include "tzc/nur/type.h"

namespace {

// Gives each test a fresh fragment shader with one function, main. The helpers build symbols,
// registers and instructions by hand, so a test decides exactly what an operand refers to before
// it asks the library about it.
class OperandTest : public testing::Test {
  protected:
    void SetUp() override {
        // A fatal failure here makes GoogleTest skip the test body, so no test runs with a main_
        // that is still null.
        ASSERT_EQ(NUR_Shader_Construct(nullptr, NUR_SHADER_FRAGMENT, &shader_), 0u);
        ASSERT_EQ(NUR_Shader_AddFunction(&shader_, 0, "main", NUR_TYPE_VOID, &main_), 0u);
    }
    void TearDown() override { (void)NUR_Shader_Destroy(&shader_); }

    // A variable with registers, as the expansion of symbols leaves it.
    NUR_Symbol* variable(const char* name, uint32_t typeId,
                         uint32_t storageClass = NUR_STORAGE_GLOBAL) {
        auto* type = static_cast<NUR_Type*>(NUR_GetSymFromId(&shader_.typeTable, typeId));
        uint32_t id;
        EXPECT_EQ(
            NUR_Shader_AddSymbolWithName(&shader_, NUR_SYM_VARIABLE, name, type, storageClass, &id),
            0u);
        auto* symbol = static_cast<NUR_Symbol*>(NUR_GetSymFromId(&shader_.symbalTable, id));
        const uint32_t count = NUR_Type_GetVirRegCount(&shader_, type, UINT32_MAX);
        // The registers form one run and endVirReg is one past the last: an array of eight that
        // starts at register 10 ends at 18.
        symbol->firstVirReg = NUR_Shader_AllocVirRegs(&shader_, count);
        symbol->endVirReg = symbol->firstVirReg + count;
        return symbol;
    }
    // The register's own symbol, owned by the variable.
    NUR_Symbol* regOf(const NUR_Symbol* owner, uint32_t offset) {
        auto* type =
            static_cast<NUR_Type*>(NUR_GetSymFromId(&shader_.typeTable, NUR_TYPE_FLOAT_X4));
        uint32_t id;
        // A register's symbol is identified by its number where a variable has a name. The type is
        // a vector of four whatever the owner's type is.
        EXPECT_EQ(NUR_Shader_AddSymbol(&shader_, NUR_SYM_VIRREG, owner->firstVirReg + offset, type,
                                       NUR_STORAGE_NONE, &id),
                  0u);
        auto* symbol = static_cast<NUR_Symbol*>(NUR_GetSymFromId(&shader_.symbalTable, id));
        // The owner's id and the offset lead from a single register back to the whole variable,
        // which the tests of touched registers and overlap depend on.
        symbol->variableId = owner->id;
        symbol->regOffset = offset;
        // This copies the end as it is now. A test that changes the owner's end has to do so
        // before calling regOf if the register is to have the new one.
        symbol->endVirReg = owner->endVirReg;
        return symbol;
    }
    NUR_Inst* add(uint32_t opcode, uint32_t typeId = NUR_TYPE_FLOAT_X4) {
        NUR_Inst* inst;
        EXPECT_EQ(NUR_Function_AddInstruction(main_, opcode, typeId, &inst), 0u);
        // Some opcodes, such as KILL, have no destination. A destination's swizzle field holds a
        // mask of written channels, while a source's holds four channel numbers, hence the two
        // different constants.
        if (inst->dest) {
            inst->dest->swizzle = NUR_ENABLE_XYZW;
            inst->dest->typeId = typeId;
        }
        for (NUR_Operand* source : tzc::sourcesOf(inst)) {
            source->swizzle = NUR_SWIZZLE_XYZW;
            source->typeId = typeId;
        }
        return inst;
    }
    void setSymbol(NUR_Operand* operand, const NUR_Symbol* symbol) {
        NUR_Operand_SetSymbol(operand, main_, symbol->id);
    }
    uint32_t constant(uint32_t typeId, std::initializer_list<uint32_t> words) {
        // The value starts zeroed, so words that are not listed are zero: five words for a vector
        // of eight leave the last three at 0. The list must not be longer than the array it is
        // copied into.
        NUR_Const value{};
        std::copy(words.begin(), words.end(), value.value.u32);
        uint32_t id;
        EXPECT_EQ(NUR_Shader_AddConstant(&shader_, typeId, &value.value, &id), 0u);
        return id;
    }

    NUR_Shader shader_{};
    NUR_Function* main_ = nullptr;
};

TEST_F(OperandTest, IdenticalValues) {
    NUR_Inst* inst = add(NUR_OP_ADD);
    NUR_Operand* a = inst->src[0];
    NUR_Operand* b = inst->src[1];
    const uint32_t one = std::bit_cast<uint32_t>(1.0f);
    // The immediate gives 1.0 to each channel that reads it. The constant has 1.0 only in its
    // second word, so it matches while the swizzle reads y four times; XYYY brings in the 0 of x.
    NUR_Operand_SetImmediateFloat(a, 1);
    NUR_Operand_SetConst(b, NUR_TYPE_FLOAT_X4, constant(NUR_TYPE_FLOAT_X4, {0, one, 0, 0}));
    b->swizzle = NUR_SWIZZLE_YYYY;
    EXPECT_TRUE(NUR_Operand_Identical(a, b, &shader_));
    // The question is asked both ways, since the immediate and the constant take different sides
    // of the comparison.
    EXPECT_TRUE(NUR_Operand_Identical(b, a, &shader_));
    b->swizzle = NUR_SWIZZLE_XYYY;
    EXPECT_FALSE(NUR_Operand_Identical(a, b, &shader_));

    // The bits of another type, and a long number's upper half.
    for (const auto& [typeA, typeB, high] :
         {std::tuple{NUR_TYPE_INT, NUR_TYPE_UINT, 0}, {NUR_TYPE_INT64, NUR_TYPE_INT64, 1}}) {
        // Both operands have the same low 32 bits. The first round differs in type alone, the
        // second in the upper half alone: 1 against 2^32 + 1.
        NUR_Operand_SetImmediate(a, typeA, 1);
        NUR_Operand_SetImmediate(b, typeB, 1);
        // SetImmediate is given only 32 bits, so the upper half has to be set after it.
        b->immediateHigh = high;
        EXPECT_FALSE(NUR_Operand_Identical(a, b, &shader_)) << typeA;
    }

    const NUR_Symbol* v = variable("v", NUR_TYPE_FLOAT_X4);
    setSymbol(a, v);
    setSymbol(b, v);
    a->swizzle = b->swizzle = NUR_SWIZZLE_XYZW;
    EXPECT_TRUE(NUR_Operand_Identical(a, b, &shader_));
    b->subIndex = 1;
    EXPECT_FALSE(NUR_Operand_Identical(a, b, &shader_));  // two columns
    b->subIndex = 0;
    // the fifth register, and one that symbol 5 counts
    NUR_Operand_SetRelIndexingImmed(a, 5);
    // Both operands now carry the number 5, and only the kind of index tells a fixed offset from
    // the id of a symbol.
    NUR_Operand_SetRelIndexing(b, 5);
    EXPECT_FALSE(NUR_Operand_Identical(a, b, &shader_));
    NUR_Operand_SetRelIndexingImmed(b, 5);
    EXPECT_TRUE(NUR_Operand_Identical(a, b, &shader_));
    for (NUR_Operand* operand : {a, b}) NUR_Operand_SetRelIndexingImmed(operand, 0);
    // The modifier bits are equal here, so the order alone must decide. For v = 2 the first
    // operand is -2 and the second is 2.
    a->modifier = b->modifier = NUR_SRCMOD_NEG | NUR_SRCMOD_ABS;
    a->modifierOrder = NUR_MODORDER_ABS_FIRST;
    b->modifierOrder = NUR_MODORDER_NEG_FIRST;
    EXPECT_FALSE(NUR_Operand_Identical(a, b, &shader_));  // -|v| and |-v|

    NUR_Operand* dest = inst->dest;
    setSymbol(dest, v);
    a->modifier = 0;
    // A source is compared with a destination by the set of channels: x, x, y, y names the same
    // two as the mask XY.
    a->swizzle = NUR_SWIZZLE(0, 0, 1, 1);
    dest->swizzle = NUR_ENABLE_XY;
    EXPECT_TRUE(NUR_Operand_Identical(a, dest, &shader_));
}

// Channels tell constants of one register apart; others have parts that no channel names.
TEST_F(OperandTest, IdenticalConstants) {
    NUR_Inst* inst = add(NUR_OP_ADD);
    // The first two rows hold the same pair, which differs only in y (2 and 5). Reading x, x, z, w
    // never meets the difference; reading all four does. The 64-bit pair differs in its upper
    // word, and the first pair of eight in its fifth component, neither of which the swizzle can
    // name.
    const struct {
        uint32_t typeId;
        std::initializer_list<uint32_t> a, b;
        uint32_t swizzle;
        bool isSame;
    } rows[] = {
        {NUR_TYPE_INT_X4, {1, 2, 3, 4}, {1, 5, 3, 4}, NUR_SWIZZLE(0, 0, 2, 3), true},
        {NUR_TYPE_INT_X4, {1, 2, 3, 4}, {1, 5, 3, 4}, NUR_SWIZZLE_XYZW, false},
        {NUR_TYPE_INT64, {1, 0}, {1, 1}, NUR_SWIZZLE_XXXX, false},
        {NUR_TYPE_INT_X8, {1, 2, 3, 4, 5}, {1, 2, 3, 4, 6}, NUR_SWIZZLE_XYZW, false},
        {NUR_TYPE_INT_X8, {1, 2, 3, 4, 5}, {1, 2, 3, 4, 5}, NUR_SWIZZLE_XYZW, true},
    };
    for (const auto& row : rows) {
        NUR_Operand_SetConst(inst->src[0], row.typeId, constant(row.typeId, row.a));
        NUR_Operand_SetConst(inst->src[1], row.typeId, constant(row.typeId, row.b));
        inst->src[0]->swizzle = inst->src[1]->swizzle = row.swizzle;
        EXPECT_EQ(NUR_Operand_Identical(inst->src[0], inst->src[1], &shader_), row.isSame)
            << row.typeId;
    }
    // The constant is 2^32 + 1 and the immediate is 1, so they agree in their low words only.
    NUR_Operand_SetConst(inst->src[0], NUR_TYPE_INT64, constant(NUR_TYPE_INT64, {1, 1}));
    NUR_Operand_SetImmediate(inst->src[1], NUR_TYPE_INT64, 1);
    EXPECT_FALSE(NUR_Operand_Identical(inst->src[0], inst->src[1], &shader_));
}

TEST_F(OperandTest, IdenticalInstructions) {
    const NUR_Symbol* v = variable("v", NUR_TYPE_FLOAT_X4);
    const NUR_Symbol* w = variable("w", NUR_TYPE_FLOAT_X4);
    // Fills the first two sources; an opcode with a third one needs it set afterwards, as fused
    // does below.
    const auto make = [&](uint32_t opcode, const NUR_Symbol* x, const NUR_Symbol* y) {
        NUR_Inst* inst = add(opcode);
        setSymbol(inst->src[0], x);
        setSymbol(inst->src[1], y);
        return inst;
    };
    NUR_Inst* sum = make(NUR_OP_ADD, v, w);
    NUR_Inst* swapped = make(NUR_OP_ADD, w, v);
    EXPECT_FALSE(NUR_Inst_Identical(sum, swapped, &shader_, 0, 0));
    // The last argument lets operands change places where the operation allows it. A subtraction
    // stays different even then.
    EXPECT_TRUE(NUR_Inst_Identical(sum, swapped, &shader_, 0, 1));
    EXPECT_FALSE(
        NUR_Inst_Identical(make(NUR_OP_SUB, v, w), make(NUR_OP_SUB, w, v), &shader_, 0, 1));

    // an addition of the same registers as integers gives something else
    NUR_Inst* integerSum = make(NUR_OP_ADD, v, w);
    // The result and both sources change type together, so that the instruction is a consistent
    // integer addition and not a mixed one.
    integerSum->dest->typeId = integerSum->src[0]->typeId = integerSum->src[1]->typeId =
        NUR_TYPE_INT_X4;
    EXPECT_FALSE(NUR_Inst_Identical(sum, integerSum, &shader_, 0, 0));

    NUR_Inst* rounded = make(NUR_OP_ADD, v, w);
    // Equality is checked before the change, so the difference found afterwards can come only from
    // the rounding.
    EXPECT_TRUE(NUR_Inst_Identical(sum, rounded, &shader_, 0, 0));
    rounded->dest->rounding = NUR_ROUND_RTZ;
    EXPECT_FALSE(NUR_Inst_Identical(sum, rounded, &shader_, 0, 0));

    NUR_Inst* precise = make(NUR_OP_ADD, v, w);
    precise->dest->precision = NUR_PRECISION_HIGH;
    // Medium against high precision counts as a difference only when the fourth argument asks for
    // it.
    sum->dest->precision = NUR_PRECISION_MEDIUM;
    EXPECT_TRUE(NUR_Inst_Identical(sum, precise, &shader_, 0, 0));
    EXPECT_FALSE(NUR_Inst_Identical(sum, precise, &shader_, 1, 0));
    // sum is the reference for the table below, which compares precision too, so it has to match
    // freshly made instructions again.
    sum->dest->precision = NUR_PRECISION_DEFAULT;

    // Each entry makes a single change to an instruction that otherwise equals sum. The lambdas
    // capture nothing, which is what lets them convert to plain function pointers.
    const std::pair<const char*, void (*)(NUR_Inst*)> differences[] = {
        {"opcode", [](NUR_Inst* inst) { inst->opcode = NUR_OP_MUL; }},
        {"condition", [](NUR_Inst* inst) { inst->condition = NUR_COND_LT; }},
        {"packing", [](NUR_Inst* inst) { inst->isPacked = 1; }},
        {"number of sources", [](NUR_Inst* inst) { inst->srcCount = 1; }},
        {"saturation", [](NUR_Inst* inst) { inst->dest->modifier = NUR_DSTMOD_SAT; }},
        {"type of the result", [](NUR_Inst* inst) { inst->dest->typeId = NUR_TYPE_INT_X4; }},
        {"type of a source", [](NUR_Inst* inst) { inst->src[1]->typeId = NUR_TYPE_INT_X4; }},
        {"sign", [](NUR_Inst* inst) { inst->src[0]->modifier = NUR_SRCMOD_NEG; }},
        {"channels", [](NUR_Inst* inst) { inst->src[0]->swizzle = NUR_SWIZZLE_XXXX; }},
        {"element", [](NUR_Inst* inst) { NUR_Operand_SetRelIndexingImmed(inst->src[0], 1); }},
        {"column", [](NUR_Inst* inst) { inst->src[0]->subIndex = 1; }},
        {"way to index", [](NUR_Inst* inst) { inst->src[0]->indexMode = NUR_INDEX_X; }},
    };
    for (const auto& [what, change] : differences) {
        NUR_Inst* other = make(NUR_OP_ADD, v, w);
        // The copy must be identical before the change, or the second check would prove nothing.
        // Swapping is allowed here as well, so it must not hide any of the differences.
        EXPECT_TRUE(NUR_Inst_Identical(sum, other, &shader_, 1, 1));
        change(other);
        EXPECT_FALSE(NUR_Inst_Identical(sum, other, &shader_, 1, 1)) << what;
    }
    // Only factors change places.
    const auto fused = [&](const NUR_Symbol* x, const NUR_Symbol* y, const NUR_Symbol* z) {
        NUR_Inst* inst = make(NUR_OP_MAD, x, y);
        setSymbol(inst->src[2], z);
        return inst;
    };
    // With v = 2 and w = 3 the first pair is 2*3+2 and 3*2+2, which agree. The second is 8 against
    // 9, and the third has equal factors but different addends, 7 against 6.
    EXPECT_TRUE(NUR_Inst_Identical(fused(v, w, v), fused(w, v, v), &shader_, 0, 1));
    EXPECT_FALSE(NUR_Inst_Identical(fused(v, w, v), fused(w, v, w), &shader_, 0, 1));
    EXPECT_FALSE(NUR_Inst_Identical(fused(v, v, w), fused(v, v, v), &shader_, 0, 1));
    // Each atomic operation counts.
    NUR_Inst* atomics[] = {fused(v, w, w), fused(v, w, w)};
    // The instructions are built as MAD because that fills three sources, and the opcode is then
    // replaced in place. Their operands are equal, so only the kind of operation can make them
    // differ.
    for (NUR_Inst* inst : atomics) inst->opcode = NUR_OP_ATOMADD_L;
    EXPECT_FALSE(NUR_Inst_Identical(atomics[0], atomics[1], &shader_, 0, 0));
}

// What a result goes through on its way into a register is done when the register is read.
TEST_F(OperandTest, ModifiersStayOnTheirSide) {
    NUR_Inst* inst = add(NUR_OP_ADD);
    setSymbol(inst->dest, variable("v", NUR_TYPE_FLOAT_X4));
    // Destination and source modifiers are kept in the same field with different meanings. A
    // saturation bit carried into a source would be read there as a source modifier.
    inst->dest->modifier = NUR_DSTMOD_SAT;
    inst->dest->rounding = NUR_ROUND_RTZ;
    // The two sources are filled from the destination in two different ways, and the loop below
    // expects both to drop the saturation, the rounding and the destination mark.
    EXPECT_EQ(NUR_Inst_CopySource(inst, 0, inst->dest, 0), TZC_OK);
    NUR_Operand_ReplaceUseOperandWithDef(inst->dest, inst->src[1]);
    for (const NUR_Operand* source : tzc::sourcesOf(inst)) {
        EXPECT_FALSE(source->isDest);
        EXPECT_EQ(source->modifier, 0u);
        EXPECT_EQ(source->rounding, uint32_t{NUR_ROUND_NONE});
    }
    // Between two sources the modifier keeps its meaning, so the copy must preserve the negation.
    // Turning the source into a destination must clear it again.
    inst->src[0]->modifier = NUR_SRCMOD_NEG;
    EXPECT_EQ(NUR_Inst_CopySource(inst, 1, inst->src[0], 0), TZC_OK);
    EXPECT_EQ(inst->src[1]->modifier, uint32_t{NUR_SRCMOD_NEG});
    NUR_Operand_Change2Dest(inst->src[0]);
    EXPECT_EQ(inst->src[0]->modifier, uint32_t{NUR_DSTMOD_NONE});
}

// The modifiers of a texture load share their place with the fields of other operands.
TEST_F(OperandTest, ChangesToAndFromTexldStartClean) {
    NUR_Inst* inst = add(NUR_OP_TEXLD);
    NUR_Operand* operand = inst->src[2];
    setSymbol(operand, variable("v", NUR_TYPE_FLOAT_X4));
    // The negation is set first so that anything left of it would show up in the slots or flags
    // checked after the change.
    operand->modifier = NUR_SRCMOD_NEG;
    NUR_Operand_SetTexldLod(operand, inst->src[1]);
    EXPECT_EQ(operand->texldFlags, uint32_t{NUR_TEXLDFLAG_LOD});
    // Only the LOD slot may be filled; the others must be null, since a non-null slot stands for
    // an operand.
    for (uint32_t i = 0; i < NUR_TEXLD_SLOT_COUNT; ++i) {
        EXPECT_EQ(operand->texld[i], i == NUR_TEXLD_LOD ? inst->src[1] : nullptr);
    }
    // On the way back the slot's pointer must not remain to be read as a modifier or as flags.
    NUR_Operand_SetImmediateInt(operand, 1);
    EXPECT_EQ(operand->modifier, 0u);
    EXPECT_EQ(operand->flags, 0u);
}

TEST_F(OperandTest, TouchedRegisters) {
    uint32_t arrayType;
    // Eight vectors of four take one register each, which is where the counts of 8 below come
    // from.
    ASSERT_EQ(NUR_Shader_AddArrayType(&shader_, NUR_TYPE_FLOAT_X4, 8, 0, &arrayType), 0u);
    const NUR_Symbol* array = variable("a", arrayType);
    const NUR_Symbol* index = variable("i", NUR_TYPE_INT);
    const uint32_t first = array->firstVirReg;

    NUR_Inst* load = add(NUR_OP_LDARR);
    setSymbol(load->src[0], array);
    setSymbol(load->src[1], index);
    NUR_OperandInfo info;
    // The index is a variable, so the load may touch any element and the whole array is reported.
    NUR_Operand_GetOperandInfo(load, load->src[0], &info);
    EXPECT_EQ(info.first, first);
    EXPECT_EQ(info.count, 8u);
    EXPECT_EQ(info.flags, NUR_OPNDINFO_VIRREG | NUR_OPNDINFO_ARRAY);

    // the registers of a field, seen from the fourth
    NUR_Symbol* field = variable("field", arrayType);
    const NUR_Symbol* fourth = regOf(field, 3);
    // The symbol is made as a variable to get its registers, then turned into a field by its kind
    // alone.
    field->kind = NUR_SYM_FIELD;
    setSymbol(load->src[0], fourth);
    NUR_Operand_GetOperandInfo(load, load->src[0], &info);
    // The operand names the register at offset 3, so the start of the field lies three registers
    // before it.
    EXPECT_EQ(info.first, fourth->regNumber - 3);
    EXPECT_EQ(info.count, 8u);
    uint32_t channel;
    // This question is about the single register that the operand names, so it does not step back
    // to the start of the field.
    EXPECT_EQ(NUR_Operand_GetChannelVirReg(&shader_, load, load->src[0], 1, &channel),
              fourth->regNumber);
    // The count follows the end noted on the field itself. The register still has its own copy of
    // the old end, yet without the field's end only one register is reported.
    field->endVirReg = 0;
    NUR_Operand_GetOperandInfo(load, load->src[0], &info);
    EXPECT_EQ(info.count, 1u);
    field->kind = NUR_SYM_VARIABLE;
    // an array whose end is not noted has as many as its type
    NUR_Symbol* open = variable("open", arrayType);
    open->endVirReg = 0;
    setSymbol(load->src[0], open);
    NUR_Operand_GetOperandInfo(load, load->src[0], &info);
    EXPECT_EQ(info.first, open->firstVirReg);
    EXPECT_EQ(info.count, 8u);
    setSymbol(load->src[0], array);

    // what lies in no register says what it is
    const std::pair<uint32_t, uint32_t> resources[] = {
        {NUR_SYM_SAMPLER, NUR_OPNDINFO_SAMPLER}, {NUR_SYM_SAMPLER_T, NUR_OPNDINFO_SAMPLER_T},
        {NUR_SYM_TEXTURE, NUR_OPNDINFO_TEXTURE}, {NUR_SYM_IMAGE, NUR_OPNDINFO_IMAGE},
        {NUR_SYM_IMAGE_T, NUR_OPNDINFO_IMAGE_T}, {NUR_SYM_UBO, 0},
        {NUR_SYM_UNIFORM, NUR_OPNDINFO_UNIFORM}};
    // The flags are compared as a whole, so none of these kinds may also claim to be a register. A
    // UBO gets neither a flag nor a number.
    for (const auto& [kind, flag] : resources) {
        uint32_t id;
        ASSERT_EQ(NUR_Shader_AddSymbolWithName(&shader_, kind, "resource",
                                               tzc::typeAt(&shader_, NUR_TYPE_SAMPLER_2D), 0, &id),
                  0u);
        setSymbol(load->src[0], tzc::symbolAt(&shader_, id));
        // A uniform is reported by its index among the uniforms, the other flagged kinds by their
        // symbol id.
        if (kind == NUR_SYM_UNIFORM) id = tzc::symbolAt(&shader_, id)->uniform->index;
        NUR_Operand_GetOperandInfo(load, load->src[0], &info);
        EXPECT_EQ(info.flags, flag) << kind;
        EXPECT_EQ(info.first, flag ? id : 0) << kind;
    }
    setSymbol(load->src[0], array);

    // of an attribute the element that a number names, or all of them
    NUR_Inst* read = add(NUR_OP_ATTR_LD);
    setSymbol(read->src[0], array);
    // The third source of ATTR_LD selects the element: 3 leads to the register three after the
    // first.
    NUR_Operand_SetImmediateInt(read->src[2], 3);
    NUR_Operand_GetOperandInfo(read, read->src[0], &info);
    EXPECT_EQ(info.indexedReg, first + 3);
    // A constant works like an immediate: its first word is 5, so exactly one register, first + 5,
    // is touched.
    NUR_Operand_SetConst(read->src[2], NUR_TYPE_INT, constant(NUR_TYPE_INT, {5}));
    NUR_Operand_GetOperandInfo(read, read->src[0], &info);
    EXPECT_EQ(info.indexedReg, first + 5);
    EXPECT_EQ(info.count, 1u);
    // A variable index can select any element, so all eight count again.
    setSymbol(read->src[2], index);
    NUR_Operand_GetOperandInfo(read, read->src[0], &info);
    EXPECT_EQ(info.count, 8u);

    // one register of the array lies in what the LDARR reads, and in the element a MOV names
    NUR_Inst* move = add(NUR_OP_MOV);
    // The destination is the register at offset 3 and stays there for the overlap checks that
    // follow.
    setSymbol(move->dest, regOf(array, 3));
    EXPECT_TRUE(NUR_Operand_Overlaps(load, load->src[0], move, move->dest));
    NUR_Inst* element = add(NUR_OP_MOV);
    // The operand is given the element's type, because it denotes one vector of the array and not
    // the whole array.
    NUR_Operand_SetSymbolWithType(element->src[0], main_, array->id, NUR_TYPE_FLOAT_X4);
    for (int at : {2, 3}) {
        // The index and the column add up: element 3 is the register at offset 3, and so is column
        // 1 counted from element 2. Each setting must therefore match for exactly one of the two
        // indices.
        NUR_Operand_SetRelIndexingImmed(element->src[0], at);
        EXPECT_EQ(NUR_Operand_Overlaps(element, element->src[0], move, move->dest), at == 3);
        element->src[0]->subIndex = 1;
        EXPECT_EQ(NUR_Operand_Overlaps(element, element->src[0], move, move->dest), at == 2);
        element->src[0]->subIndex = 0;
    }
    // With a variable index the element is unknown, so an overlap has to be assumed in either
    // index mode.
    NUR_Operand_SetRelIndexing(element->src[0], index->id);
    for (const uint32_t mode : {NUR_INDEX_LOOP, NUR_INDEX_X}) {
        element->src[0]->indexMode = mode;
        EXPECT_TRUE(NUR_Operand_Overlaps(element, element->src[0], move, move->dest));
    }
    // The load's index lies in a register of its own, outside the array.
    EXPECT_FALSE(NUR_Operand_Overlaps(load, load->src[1], move, move->dest));
    NUR_Operand_SetSymbolWithType(read->src[0], main_, array->id, NUR_TYPE_FLOAT_X4);
    for (int at : {2, 3}) {
        // An attribute load is indexed through its third source instead of the operand itself, and
        // must give the same answer.
        NUR_Operand_SetImmediateInt(read->src[2], at);
        EXPECT_EQ(NUR_Operand_Overlaps(read, read->src[0], move, move->dest), at == 3);
    }

    // The register may be the same, but the write goes to w and XYZZ never reads w, so nothing is
    // shared.
    move->dest->swizzle = NUR_ENABLE_W;
    element->src[0]->swizzle = NUR_SWIZZLE_XYZZ;
    EXPECT_FALSE(NUR_Operand_Overlaps(element, element->src[0], move, move->dest));
    EXPECT_FALSE(NUR_Operand_Overlaps(move, move->dest, element, element->src[0]));
    // Walks all sixteen pairs of one channel read and one written, in both argument orders. Only
    // equal channels may overlap.
    for (const uint32_t channel : tzc::Channels(NUR_ENABLE_XYZW)) {
        element->src[0]->swizzle = NUR_SWIZZLE(channel, channel, channel, channel);
        for (const uint32_t other : tzc::Channels(NUR_ENABLE_XYZW)) {
            // A destination's mask has one bit for each channel, so channel 2 becomes 4, whereas
            // the swizzle above holds the channel number itself.
            move->dest->swizzle = 1 << other;
            EXPECT_EQ(NUR_Operand_Overlaps(element, element->src[0], move, move->dest),
                      channel == other);
            EXPECT_EQ(NUR_Operand_Overlaps(move, move->dest, element, element->src[0]),
                      channel == other);
        }
    }
    move->dest->swizzle = NUR_ENABLE_W;

    // Writing only w still touches the one register; the mask does not alter which register is
    // reported.
    NUR_Operand_GetOperandInfo(move, move->dest, &info);
    EXPECT_EQ(info.first, first + 3);
    EXPECT_EQ(info.count, 1u);
    // The destination's symbol is the single register, and the question leads from it to the array
    // that owns it.
    EXPECT_EQ(NUR_Operand_GetUnderlyingSymbol(move->dest), array);
}

// The members of a struct lie behind each other, and the first ends where the last does.
TEST_F(OperandTest, AnIndexIntoOneMemberMayLeadToTheNext) {
    uint32_t arrayType;
    ASSERT_EQ(NUR_Shader_AddArrayType(&shader_, NUR_TYPE_FLOAT_X4, 2, 0, &arrayType), 0u);
    NUR_Symbol* members[] = {variable("a", arrayType), variable("b", arrayType)};
    // With two registers in each array, a begins at r and b at r + 2, and both now end at r + 4.
    // This comes before regOf so that the register symbols copy the new end.
    members[0]->endVirReg = members[1]->endVirReg;
    const NUR_Symbol* lastRegs[] = {regOf(members[0], 1), regOf(members[1], 1)};
    const NUR_Symbol* index = variable("i", NUR_TYPE_INT);
    NUR_Inst* read = add(NUR_OP_MOV);
    NUR_Inst* write = add(NUR_OP_MOV);
    // An index into a may run on into b, but one into b never goes back to a. Reading from b and
    // writing to a is thus the one pair without an overlap.
    for (const int from : {0, 1}) {
        for (const int to : {0, 1}) {
            NUR_Operand_SetSymbolWithType(read->src[0], main_, members[from]->id,
                                          NUR_TYPE_FLOAT_X4);
            NUR_Operand_SetRelIndexing(read->src[0], index->id);
            read->src[0]->indexMode = NUR_INDEX_X;
            setSymbol(write->dest, lastRegs[to]);
            EXPECT_EQ(NUR_Operand_Overlaps(read, read->src[0], write, write->dest), from <= to)
                << from << to;
        }
    }
}

TEST_F(OperandTest, UsedChannels) {
    uint32_t swizzle = 0;
    NUR_Inst* dot = add(NUR_OP_DP3);
    // DP3 reads the first three entries of the swizzle, here x, y and w. The mask therefore
    // includes w, although the operation has only three components.
    dot->src[0]->swizzle = NUR_SWIZZLE(0, 1, 3, 3);
    EXPECT_EQ(NUR_Operand_GetUsedChannels(dot->src[0], dot, &swizzle), NUR_ENABLE_XYW);
    EXPECT_EQ(swizzle, NUR_SWIZZLE(0, 1, 3, 3));
    NUR_Inst* move = add(NUR_OP_MOV);
    // A MOV reads only what it writes: with z alone enabled, just z of the source is used, and the
    // returned swizzle repeats it in all four places.
    move->dest->swizzle = NUR_ENABLE_Z;
    EXPECT_EQ(NUR_Operand_GetUsedChannels(move->src[0], move, &swizzle), NUR_ENABLE_Z);
    EXPECT_EQ(swizzle, uint32_t{NUR_SWIZZLE_ZZZZ});
    // This flag makes all channels count as read, whatever the destination's mask says.
    move->src[0]->flags |= NUR_OPNDFLAG_FULL_READ;
    EXPECT_EQ(NUR_Operand_GetUsedChannels(move->src[0], move, &swizzle), NUR_ENABLE_XYZW);
}

TEST_F(OperandTest, ACopyTouchesAsManyRegistersAsItsBytes) {
    uint32_t arrayType;
    ASSERT_EQ(NUR_Shader_AddArrayType(&shader_, NUR_TYPE_FLOAT_X4, 8, 0, &arrayType), 0u);
    const NUR_Symbol* array = variable("a", arrayType);
    NUR_Inst* copy = add(NUR_OP_COPY);
    setSymbol(copy->src[0], regOf(array, 2));
    for (const uint32_t bytes : {16, 17}) {
        // The second source holds the size in bytes. Sixteen fit into one register of four 32-bit
        // channels; 17 reach into another, and then all 8 registers of the array are reported, not
        // just 2.
        NUR_Operand_SetImmediateUint(copy->src[1], bytes);
        NUR_OperandInfo info;
        NUR_Operand_GetOperandInfo(copy, copy->src[0], &info);
        EXPECT_EQ(info.count, bytes > 16 ? 8u : 1u);
    }
}

// Questions and edits for drivers, which the library has no use for.
TEST_F(OperandTest, WhatOnlyDriversCall) {
    const NUR_Symbol* v = variable("v", NUR_TYPE_FLOAT_X4);
    NUR_Inst* sum = add(NUR_OP_ADD);
    NUR_Operand *const dest = sum->dest, *const a = sum->src[0], *const b = sum->src[1];
    setSymbol(dest, v);
    setSymbol(a, v);
    setSymbol(b, variable("in", NUR_TYPE_FLOAT_X4, NUR_STORAGE_IN));
    EXPECT_FALSE(NUR_Operand_IsInputVariable(a));
    EXPECT_TRUE(NUR_Operand_IsInputVariable(b));

    NUR_Operand_UpdateEnable(dest, NUR_ENABLE_XY);
    NUR_Operand_UpdateSwizzle(a, NUR_SWIZZLE_YYYY);
    // The destination writes x and y while the source reads only y, so the result is the mask of
    // the shared channel. Operands with different symbols give 0.
    EXPECT_EQ(NUR_Operand_OverlapsSameSymbol(dest, a), uint32_t{NUR_ENABLE_Y});
    EXPECT_EQ(NUR_Operand_OverlapsSameSymbol(dest, b), 0u);
    // The mask passed in stands for the channels of the first operand: y meets the destination's x
    // and y, but w does not.
    EXPECT_TRUE(NUR_Operand_OverlapsEnable(sum, a, NUR_ENABLE_Y, sum, dest));
    EXPECT_FALSE(NUR_Operand_OverlapsEnable(sum, a, NUR_ENABLE_W, sum, dest));
    EXPECT_TRUE(NUR_Inst_ContainsOperand(dest, sum) && NUR_Inst_ContainsOperand(b, sum));
    EXPECT_FALSE(NUR_Inst_ContainsOperand(add(NUR_OP_MOV)->src[0], sum));

    // No channel has the number 9, so finding 1 afterwards shows that the call wrote it. Channel 2
    // of the swizzle YYYY is y, which is 1.
    uint32_t value = 9;
    EXPECT_EQ(NUR_Operand_GetChannelVirReg(&shader_, sum, a, 2, &value), v->firstVirReg);
    EXPECT_EQ(value, 1u);
    uint32_t id;
    ASSERT_EQ(NUR_Shader_AddSymbolWithName(
                  &shader_, NUR_SYM_UNIFORM, "u",
                  static_cast<NUR_Type*>(NUR_GetSymFromId(&shader_.typeTable, NUR_TYPE_FLOAT_X4)),
                  0, &id),
              0u);
    const NUR_Symbol* uniform =
        static_cast<NUR_Symbol*>(NUR_GetSymFromId(&shader_.symbalTable, id));
    // The call is given the uniform, and the operand must end up with the symbol that belongs to
    // it.
    NUR_Operand_SetUniform(b, uniform->uniform, &shader_);
    EXPECT_EQ(b->symbol, uniform);
    (void)NUR_Operand_GetChannelVirReg(&shader_, sum, b, 3, &value);
    EXPECT_EQ(value, 3u);
    NUR_Operand_SetImmediateBoolean(b, 1);
    // An immediate lies in no register, so the return value is UINT32_MAX and the output holds its
    // bits instead of a channel.
    EXPECT_EQ(NUR_Operand_GetChannelVirReg(&shader_, sum, b, 3, &value), UINT32_MAX);
    EXPECT_EQ(value, b->immediate);
    // True has to be non-zero; its exact bits are left open here.
    EXPECT_NE(value, 0u);
    // No constant is made for id 9 in this test, as the question concerns only the kind of
    // operand.
    NUR_Operand_SetConst(b, NUR_TYPE_INT, 9);
    EXPECT_FALSE(NUR_Operand_IsInputVariable(b));

    NUR_Inst* move = add(NUR_OP_MOV);
    EXPECT_EQ(NUR_Inst_CopyDest(move, dest, 0), TZC_OK);
    EXPECT_TRUE(move->dest->isDest && move->dest->symbol == v);
    // The copy takes everything from the destination except its mask, which was XY and becomes the
    // W given here.
    NUR_Operand_CopyWithEnable(move->dest, dest, NUR_ENABLE_W);
    EXPECT_EQ(move->dest->swizzle, uint32_t{NUR_ENABLE_W});
    NUR_Operand_Change2Src(move->dest);
    EXPECT_FALSE(move->dest->isDest);

    // The third source carries the modifiers of a gather. The component and the reference value go
    // into separate slots and must not change places.
    NUR_Operand* modifiers = add(NUR_OP_TEXLD_GATHER)->src[2];
    NUR_Operand_SetTexldGather(modifiers, a, b);
    EXPECT_EQ(modifiers->texld[NUR_TEXLD_GATHER_COMP], a);
    EXPECT_EQ(modifiers->texld[NUR_TEXLD_GATHER_REFZ], b);
}

TEST_F(OperandTest, SymbolsAreReplacedWhereverTheyAre) {
    const NUR_Symbol* v = variable("v", NUR_TYPE_FLOAT_X4);
    NUR_Symbol* i = variable("i", NUR_TYPE_INT);
    NUR_Symbol* j = variable("j", NUR_TYPE_INT);
    // The symbol i is placed at three depths: as an argument itself, as the index of another
    // argument, and as the bias inside a texture modifier. A replacement that looked only at the
    // operand's own symbol would miss all of them.
    NUR_Inst* call = add(NUR_OP_INTRINSIC);
    NUR_Parameters* args;
    ASSERT_EQ(NUR_Function_NewParameters(main_, 3, &args), 0u);
    NUR_Operand_SetParameters(call->src[1], args);
    setSymbol(args->args[0], i);
    setSymbol(args->args[1], v);
    NUR_Operand_SetRelIndexing(args->args[1], i->id);
    args->args[1]->indexMode = NUR_INDEX_X;
    NUR_Operand *bias, *offset, *other;
    // The calls return zero on success, so the first one that fails makes the whole condition true
    // and ends the test.
    ASSERT_FALSE(NUR_Function_NewOperand(main_, &bias) || NUR_Function_NewOperand(main_, &offset) ||
                 NUR_Function_NewOperand(main_, &other));
    setSymbol(bias, i);
    setSymbol(offset, v);
    NUR_Operand_SetTexldBias(args->args[2], bias);
    NUR_Operand_SetTexldOffset(args->args[2], offset);

    // The search has to go through the argument list and also into the slots of the texture
    // modifiers.
    for (const NUR_Operand* part : {args->args[0], args->args[2], bias, offset}) {
        EXPECT_TRUE(NUR_Inst_ContainsOperand(part, call));
    }
    EXPECT_FALSE(NUR_Inst_ContainsOperand(other, call));
    EXPECT_TRUE(NUR_Operand_Contains(args->args[2], offset));
    // The two arguments belong to the same list, but neither lies within the other.
    EXPECT_FALSE(NUR_Operand_Contains(args->args[2], args->args[0]));
    EXPECT_FALSE(NUR_Operand_Contains(nullptr, offset));

    // One call on the argument list must reach every use. Where v is indexed by i, only the index
    // changes and v stays.
    EXPECT_EQ(NUR_Operand_ReplaceSymbol(main_, nullptr, call->src[1], i, j), TZC_OK);
    EXPECT_EQ(args->args[0]->symbol, j);
    EXPECT_EQ(args->args[1]->symbol, v);
    EXPECT_EQ(tzc::indexSymbolId(args->args[1]), j->id);
    EXPECT_EQ(bias->symbol, j);
    EXPECT_EQ(offset->symbol, v);
    // An index that is a number names no symbol.
    NUR_Operand_SetRelIndexingImmed(offset, static_cast<int32_t>(i->id));
    // The number was chosen equal to the id of i, so comparing the index without its kind would
    // wrongly replace it.
    EXPECT_EQ(NUR_Operand_ReplaceSymbol(main_, nullptr, offset, i, j), TZC_OK);
    EXPECT_EQ(offset->index, static_cast<int32_t>(i->id));
    // A missing operand and an empty argument list have nothing to replace and count as success.
    EXPECT_EQ(NUR_Operand_ReplaceSymbol(main_, nullptr, nullptr, i, j), TZC_OK);
    NUR_Operand_SetParameters(other, nullptr);
    EXPECT_EQ(NUR_Operand_ReplaceSymbol(main_, nullptr, other, i, j), TZC_OK);
}

// In a union's variable any member may have been written last.
TEST_F(OperandTest, ConstantsAndUnions) {
    NUR_Operand* operand = add(NUR_OP_MOV)->src[0];
    // The lambda refers to the operand itself, so each call sees the changes made to it in
    // between.
    const auto isConstOrUnion = [&] { return NUR_Operand_IsConstOrUnion(&shader_, operand); };
    EXPECT_FALSE(isConstOrUnion());
    // The two types differ only in the union flag, and the answer must follow that flag even
    // though the operand has no value.
    for (const uint32_t isUnion : {0, 1}) {
        uint32_t id;
        ASSERT_EQ(NUR_Shader_AddStructType(&shader_, isUnion, NUR_NONE, true, &id), 0u);
        operand->typeId = id;
        EXPECT_EQ(isConstOrUnion(), isUnion);
    }
    NUR_Operand_SetImmediateInt(operand, 1);
    EXPECT_TRUE(isConstOrUnion());

    NUR_Inst* inst = add(NUR_OP_MOV);
    NUR_Operand_SetConst(inst->src[0], NUR_TYPE_INT_X4, constant(NUR_TYPE_INT_X4, {5, 6, 7, 8}));
    inst->src[0]->swizzle = NUR_SWIZZLE(3, 2, 1, 0);
    uint32_t value;
    // The reversed swizzle maps channel 1 to component 2, whose value in 5, 6, 7, 8 is 7. A
    // constant has no register, hence UINT32_MAX.
    EXPECT_EQ(NUR_Operand_GetChannelVirReg(&shader_, inst, inst->src[0], 1, &value), UINT32_MAX);
    EXPECT_EQ(value, 7u);
}

TEST_F(OperandTest, Negation) {
    NUR_Operand* operand = add(NUR_OP_MOV)->src[0];
    // A half immediate is held as the bits of a 32-bit float, so it negates like one. In the
    // packed row each byte is negated alone: 03 gives fd, 02 gives fe and 01 gives ff. Negating
    // the whole word would give 0xfffefdfd instead.
    const struct {
        uint32_t typeId, value, expected;
    } immediates[] = {
        {NUR_TYPE_FLOAT, std::bit_cast<uint32_t>(2.0f), std::bit_cast<uint32_t>(-2.0f)},
        {NUR_TYPE_HALF, std::bit_cast<uint32_t>(2.0f), std::bit_cast<uint32_t>(-2.0f)},
        {NUR_TYPE_INT, 5, 0u - 5},
        {NUR_TYPE_UINT, 1, 0xffffffff},
        {NUR_TYPE_CHAR, 1, 0xffffffff},
        {NUR_TYPE_FLOAT_X4, std::bit_cast<uint32_t>(2.0f), std::bit_cast<uint32_t>(-2.0f)},
        {NUR_TYPE_CHAR_P4, 0x00010203, 0x00fffefd},
    };
    for (const auto& row : immediates) {
        NUR_Operand_SetImmediate(operand, row.typeId, row.value);
        EXPECT_EQ(NUR_Operand_Negate(&shader_, operand), TZC_OK);
        EXPECT_EQ(operand->immediate, row.expected) << row.typeId;
    }

    // The low word is that of -5 and is taken with its sign. The absolute value is 5 and its
    // negation -5 again, so the upper half is all ones. The modifier is folded into the number and
    // must be gone, or it would apply twice.
    NUR_Operand_SetImmediate(operand, NUR_TYPE_INT64, 0u - 5);
    operand->modifier = NUR_SRCMOD_ABS;
    (void)NUR_Operand_Negate(&shader_, operand);  // -|-5|
    EXPECT_EQ(operand->immediate, 0u - 5);
    EXPECT_EQ(operand->immediateHigh, UINT32_MAX);
    EXPECT_EQ(operand->modifier, 0u);

    NUR_Operand_SetConst(operand, NUR_TYPE_INT64, constant(NUR_TYPE_INT64, {1, 0}));
    EXPECT_EQ(NUR_Operand_Negate(&shader_, operand), TZC_OK);
    // The constant is looked up by the id the operand has afterwards, so the check holds whether
    // or not Negate made a new one.
    const auto* negated =
        static_cast<NUR_Const*>(NUR_GetSymFromId(&shader_.constTable, operand->constId));
    // Minus one fills both 32-bit words of the first number. The second 64-bit slot is not part of
    // the type and must stay 0.
    EXPECT_EQ(negated->value.u64[0], UINT64_MAX);
    EXPECT_EQ(negated->value.u64[1], 0u);

    // -|v|, then v with its absolute value alone
    setSymbol(operand, variable("v", NUR_TYPE_FLOAT_X4));
    operand->modifier = NUR_SRCMOD_ABS;
    EXPECT_EQ(NUR_Operand_Negate(&shader_, operand), TZC_OK);
    EXPECT_EQ(operand->modifier, uint32_t{NUR_SRCMOD_ABS | NUR_SRCMOD_NEG});
    EXPECT_EQ(operand->modifierOrder, uint32_t{NUR_MODORDER_ABS_FIRST});
    // Negating twice removes the sign again and leaves the absolute value in place.
    EXPECT_EQ(NUR_Operand_Negate(&shader_, operand), TZC_OK);
    EXPECT_EQ(operand->modifier, uint32_t{NUR_SRCMOD_ABS});
    // |-v| is |v|, and becomes -|v|
    operand->modifier = NUR_SRCMOD_ABS | NUR_SRCMOD_NEG;
    operand->modifierOrder = NUR_MODORDER_NEG_FIRST;
    EXPECT_EQ(NUR_Operand_Negate(&shader_, operand), TZC_OK);
    EXPECT_EQ(operand->modifier, uint32_t{NUR_SRCMOD_ABS | NUR_SRCMOD_NEG});
    EXPECT_EQ(operand->modifierOrder, uint32_t{NUR_MODORDER_ABS_FIRST});
}

TEST(HalfFloat, TruncatesAndComesBack) {
    // Rounding is toward zero: 0x3f803000 lies halfway between 0x3c01 and 0x3c02 and gives the
    // lower one, and 1.5 times the smallest subnormal gives 0x0001. The exception is overflow,
    // where 65505, just above the largest finite half, becomes infinity. 2^-14 is the smallest
    // normal number.
    const struct {
        float value;
        uint16_t bits;
    } rows[] = {{1, 0x3c00},
                {-0.0f, 0x8000},
                {65504, 0x7bff},
                {65505, 0x7c00},
                {std::bit_cast<float>(0x3f803000u), 0x3c01},
                {0x1p-14f, 0x0400},
                {0x1.8p-24f, 0x0001},
                {-INFINITY, 0xfc00}};
    for (const auto& row : rows) EXPECT_EQ(NUR_ConvFloat32ToFloat16(row.value), row.bits);
    // The counter is wider than 16 bits because a 16-bit one would wrap to 0 and never reach the
    // end.
    for (uint32_t bits = 0; bits < 0x10000; ++bits) {
        const float value = NUR_ConvFloat16ToFloat32(static_cast<uint16_t>(bits));
        // Bits are compared rather than floats, since a NaN is not equal to itself; its payload
        // must also survive the round trip. The assertion stops at the first mismatch instead of
        // reporting thousands.
        ASSERT_EQ(NUR_ConvFloat32ToFloat16(value), bits);
    }
}

// However many bits the front end gives.
TEST(Operand, NarrowNumbersHaveTheirSignInAllBits) {
    NUR_Operand operand = {};
    // As a signed char 0x9c is 156 - 256 = -100, so its upper bits are set. As an unsigned char
    // the same low byte is 156 and the upper bits are cleared. The 16-bit rows do likewise from
    // bit 15, and a full int is kept unchanged.
    for (const auto& [typeId, bits, kept] : {std::tuple{NUR_TYPE_CHAR, 0x9cu, 0u - 100},
                                             {NUR_TYPE_CHAR, 0u - 100, 0u - 100},
                                             {NUR_TYPE_UCHAR, 0u - 100, 0x9cu},
                                             {NUR_TYPE_SHORT, 0x8000u, 0xffff8000},
                                             {NUR_TYPE_USHORT, 0xffff8000, 0x8000u},
                                             {NUR_TYPE_INT, 0x9cu, 0x9cu}}) {
        NUR_Operand_SetImmediate(&operand, typeId, bits);
        EXPECT_EQ(operand.immediate, kept) << typeId;
    }
}

}  // namespace
