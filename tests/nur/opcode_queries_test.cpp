// What instructions ask of textures and of the vision unit.
#include "tzc/nur/opcode_queries.h"

#include <gmock/gmock.h>

#include <bit>
#include <vector>

#include "nur/code/vision.h"
#include "tzc/nur/function.h"

namespace {

// Asks single instructions, built on the stack without a shader or function, what can be read off
// their opcode and sources. The questions are which kind of texture access they make, whether they
// write just part of their destination, whether a store's data lies outside a plain register, and
// which state word a vision operation needs. Each test puts operands together with the two
// helpers, runs the query over a table of cases, and often repeats it with another opcode to show
// that the opcode matters. Instructions hold bare pointers to their operands, so the operands have
// to live as long as the instruction is used.
NUR_Operand operandOf(uint32_t kind, uint32_t typeId = NUR_TYPE_FLOAT_X4) {
    NUR_Operand operand = {};
    operand.kind = kind;
    operand.typeId = typeId;
    return operand;
}

// The rest of the instruction is zero, including dest, which a test sets itself where a query
// needs it. The copy does not check the length, so the list must fit into src.
NUR_Inst instOf(uint32_t opcode, const std::vector<NUR_Operand*>& sources) {
    NUR_Inst inst = {};
    inst.opcode = opcode;
    inst.srcCount = sources.size();
    std::copy(sources.begin(), sources.end(), inst.src);
    return inst;
}

TEST(ResOpType, OfTextureLoads) {
    // Both markers belong to the test and lie above the six flag bits that are handed on, so they
    // can share a number with real flags.
    constexpr uint32_t kNoModifier = 0x100;
    constexpr uint32_t kWithReference = 0x200;
    struct Case {
        uint32_t opcode, modifier, expected;
    };
    // Flags are ranked and depend on the opcode. Bias wins over LOD when both are set, a gradient
    // on TEXLDPCF leaves the plain PCF type, and a gather stays a gather with a LOD flag. Opcodes
    // that carry the bias or LOD in their name need no modifier.
    for (const Case& c : {
             Case{NUR_OP_TEXLD, kNoModifier, NUR_RESOP_SAMPLE},
             Case{NUR_OP_TEXLD, NUR_TEXLDFLAG_OFFSET, NUR_RESOP_SAMPLE},
             Case{NUR_OP_TEXLD, NUR_TEXLDFLAG_BIAS | NUR_TEXLDFLAG_LOD, NUR_RESOP_SAMPLE_BIAS},
             Case{NUR_OP_TEXLDPROJ, NUR_TEXLDFLAG_LOD, NUR_RESOP_SAMPLE_PROJ_LOD},
             Case{NUR_OP_TEXLDPROJ, NUR_TEXLDFLAG_GRADIENT, NUR_RESOP_SAMPLE_PROJ_GRAD},
             Case{NUR_OP_TEXLDPCF, NUR_TEXLDFLAG_GRADIENT, NUR_RESOP_SAMPLE_PCF},
             Case{NUR_OP_TEXLDPCF, NUR_TEXLDFLAG_BIAS, NUR_RESOP_SAMPLE_PCF_BIAS},
             Case{NUR_OP_TEXLD_GATHER, kNoModifier, NUR_RESOP_GATHER},
             Case{NUR_OP_TEXLD, NUR_TEXLDFLAG_GATHER, NUR_RESOP_GATHER},
             Case{NUR_OP_TEXLD, NUR_TEXLDFLAG_GATHER | kWithReference, NUR_RESOP_GATHER_PCF},
             Case{NUR_OP_TEXLD, NUR_TEXLDFLAG_FETCH_MS, NUR_RESOP_FETCH_MS},
             Case{NUR_OP_TEXLD_BIAS, kNoModifier, NUR_RESOP_SAMPLE_BIAS},
             Case{NUR_OP_TEXLD_U_BIAS, kNoModifier, NUR_RESOP_SAMPLE_BIAS},
             Case{NUR_OP_TEXLD_BIAS_PCF, kNoModifier, NUR_RESOP_SAMPLE_PCF_BIAS},
             Case{NUR_OP_TEXLDL, kNoModifier, NUR_RESOP_SAMPLE_LOD},
             Case{NUR_OP_TEXLD_LOD, kNoModifier, NUR_RESOP_SAMPLE_LOD},
             Case{NUR_OP_TEXLD_U_LOD, kNoModifier, NUR_RESOP_SAMPLE_LOD},
             Case{NUR_OP_TEXLD_LOD_PCF, kNoModifier, NUR_RESOP_SAMPLE_PCF_LOD},
             Case{NUR_OP_TEXLD_GATHER_PCF, kNoModifier, NUR_RESOP_GATHER_PCF},
             Case{NUR_OP_TEXLD_GATHER, NUR_TEXLDFLAG_LOD, NUR_RESOP_GATHER},
             Case{NUR_OP_TEXLD_PLAIN, kNoModifier, NUR_RESOP_UNKNOWN},
             Case{NUR_OP_ADD, kNoModifier, NUR_RESOP_UNKNOWN},
         }) {
        NUR_Operand sampler = operandOf(NUR_OPND_SYMBOL), coordinate = sampler, value = sampler;
        NUR_Operand modifier = operandOf(NUR_OPND_TEXLD);
        // Strips the test's own markers. For a gather with reference, just the gather flag is left
        // here, and the reference goes into its slot below.
        modifier.texldFlags = c.modifier & 0x3f;
        // It is the operand in this slot, not a flag, that makes a gather a comparing one.
        if (c.modifier & kWithReference) modifier.texld[NUR_TEXLD_GATHER_REFZ] = &value;
        NUR_Inst inst = instOf(c.opcode, {&sampler, &coordinate});
        // Without a modifier the instruction has two sources, and the query has to manage without
        // a third.
        if (c.modifier != kNoModifier) {
            inst.src[2] = &modifier;
            inst.srcCount = 3;
        }
        EXPECT_EQ(NUR_Inst_UpdateResOpType(&inst), TZC_OK);
        EXPECT_EQ(inst.resOpType, c.expected) << "opcode " << c.opcode << ", " << c.modifier;

        // No case in the table expects FETCH, so a type worked out anew would be noticed.
        inst.resOpType = NUR_RESOP_FETCH;
        EXPECT_EQ(NUR_Inst_UpdateResOpType(&inst), TZC_OK);
        EXPECT_EQ(inst.resOpType, uint32_t{NUR_RESOP_FETCH}) << "a type that is there stays";
    }
}

TEST(ResOpType, OfIntrinsics) {
    // By default the list has two arguments, the second one typed. The other fields let a case add
    // the modifier as third argument, replace it by another kind of operand, or put the sampler
    // type on the first argument.
    struct Case {
        uint32_t kind, typeId, expected, count = 2, lastKind = NUR_OPND_TEXLD,
                                         firstTypeId = NUR_TYPE_UNKNOWN;
    };
    // For an image fetch, a multisampled type on either of the two arguments gives FETCH_MS. For
    // the sampling kinds the third argument decides: TEXLD is SAMPLE with two arguments and
    // SAMPLE_LOD with three.
    for (const Case& c : {
             Case{NUR_INTRIN_IMAGE_FETCH, NUR_TYPE_SAMPLER_2D_MS, NUR_RESOP_FETCH_MS},
             Case{NUR_INTRIN_IMAGE_FETCH, NUR_TYPE_SAMPLER_2D, NUR_RESOP_FETCH},
             Case{NUR_INTRIN_IMAGE_FETCH, 1000, NUR_RESOP_FETCH},
             Case{NUR_INTRIN_IMAGE_FETCH, NUR_TYPE_INT_X2, NUR_RESOP_FETCH_MS, 2, NUR_OPND_TEXLD,
                  NUR_TYPE_SAMPLER_2D_MS},
             Case{NUR_INTRIN_TEXLD_PROJ, NUR_TYPE_SAMPLER_2D, NUR_RESOP_SAMPLE_PROJ},
             Case{NUR_INTRIN_TEXLD_PROJ, NUR_TYPE_SAMPLER_2D, NUR_RESOP_SAMPLE_PROJ_LOD, 3},
             Case{NUR_INTRIN_TEXLD_PROJ, NUR_TYPE_SAMPLER_2D, NUR_RESOP_SAMPLE_PROJ, 3,
                  NUR_OPND_IMMEDIATE},
             Case{NUR_INTRIN_TEXLD, NUR_TYPE_SAMPLER_2D, NUR_RESOP_SAMPLE},
             Case{NUR_INTRIN_TEXLD, NUR_TYPE_SAMPLER_2D, NUR_RESOP_SAMPLE_LOD, 3},
             Case{NUR_INTRIN_TEXLDPCF, NUR_TYPE_SAMPLER_2D, NUR_RESOP_SAMPLE},
             Case{NUR_INTRIN_TEXLD_FETCH_MS, NUR_TYPE_SAMPLER_2D_MS, NUR_RESOP_SAMPLE},
             Case{NUR_INTRIN_TEXLD_GATHER, NUR_TYPE_SAMPLER_2D, NUR_RESOP_GATHER},
             Case{NUR_INTRIN_SIN, NUR_TYPE_FLOAT, NUR_RESOP_UNKNOWN},
         }) {
        NUR_Operand kind = operandOf(NUR_OPND_INTRINSIC);
        kind.intrinsic = c.kind;
        NUR_Operand first = operandOf(NUR_OPND_SYMBOL, c.firstTypeId),
                    second = operandOf(NUR_OPND_SYMBOL, c.typeId);
        NUR_Operand modifier = operandOf(c.lastKind);
        // Set even when the operand is an immediate. The case with NUR_OPND_IMMEDIATE thus shows
        // that the operand's kind is looked at before its flags.
        modifier.texldFlags = NUR_TEXLDFLAG_LOD;
        // The argument pointers follow the struct in the same piece of memory, so the storage has
        // room for three of them and the alignment of the struct.
        alignas(NUR_Parameters) std::byte storage[sizeof(NUR_Parameters) + 3 * sizeof(void*)] = {};
        NUR_Parameters* parameters = new (storage) NUR_Parameters;
        // All three arguments are filled in, whatever the count says. With a count of 2 the
        // modifier is there but must not be seen.
        parameters->count = c.count;
        parameters->args[0] = &first;
        parameters->args[1] = &second;
        parameters->args[2] = &modifier;
        NUR_Operand list = operandOf(NUR_OPND_PARAMETERS);
        list.parameters = parameters;
        NUR_Inst inst = instOf(NUR_OP_INTRINSIC, {&kind, &list});
        EXPECT_EQ(NUR_Inst_UpdateResOpType(&inst), TZC_OK);
        EXPECT_EQ(inst.resOpType, c.expected) << c.kind << " of type " << c.typeId;
    }
}

// A write is whole when its bins run from 0 to the last component of the type. For INT_X4 that is
// 0 to 3, so 0 to 2 and 1 to 3 are both partial. For CHAR_P16 it is 0 to 15, and either half alone
// is partial.
TEST(VisionWrites, AreWholeWhenTheyFillTheirRegister) {
    const struct {
        uint32_t typeId, startBin, endBin, isPartial;
    } cases[] = {
        {NUR_TYPE_INT_X4, 0, 3, 0},    {NUR_TYPE_INT_X4, 0, 2, 1},    {NUR_TYPE_INT_X4, 1, 3, 1},
        {NUR_TYPE_INT_X4, 0, 0, 1},    {NUR_TYPE_CHAR_P16, 0, 15, 0}, {NUR_TYPE_CHAR_P16, 0, 7, 1},
        {NUR_TYPE_CHAR_P16, 8, 15, 1}, {NUR_TYPE_SHORT_P8, 0, 7, 0},  {NUR_TYPE_SHORT_P8, 4, 7, 1},
    };
    for (const auto& [typeId, startBin, endBin, isPartial] : cases) {
        NUR_Operand dest = operandOf(NUR_OPND_SYMBOL, typeId), value = dest,
                    modifier = operandOf(NUR_OPND_VX_MODIFIER);
        const tzc::VxModifier bins = {.endBin = endBin, .startBin = startBin};
        // The operand carries the modifier as a plain 32-bit word. bit_cast requires both to be of
        // the same size, so a change of the struct's size fails to compile.
        modifier.vxModifier = std::bit_cast<uint32_t>(bins);
        NUR_Inst inst = instOf(NUR_OP_VX_ABSDIFF, {&value, &value, &modifier});
        inst.dest = &dest;
        EXPECT_EQ(NUR_Inst_IsPartialDestWrite(&inst), isPartial) << typeId << " " << startBin;
        // The same operands with an opcode outside the vision unit: the bins no longer count. ADD
        // is whole and CMOV partial in every case of the table.
        inst.opcode = NUR_OP_ADD;
        EXPECT_FALSE(NUR_Inst_IsPartialDestWrite(&inst));
        inst.opcode = NUR_OP_CMOV;
        EXPECT_TRUE(NUR_Inst_IsPartialDestWrite(&inst));
    }
}

TEST(Stores, KnowWhetherTheirDataLiesInAPlainRegister) {
    NUR_Symbol variable = {}, uniform = {}, image = {};
    variable.kind = NUR_SYM_VARIABLE;
    uniform.kind = NUR_SYM_UNIFORM;
    image.kind = NUR_SYM_IMAGE;
    // Of these, just the undefined operand and the variable without an index count as plain. The
    // same variable with an index does not, nor do uniforms and images.
    const struct {
        uint32_t kind;
        NUR_Symbol* symbol;
        uint32_t indexMode;
        bool isNonTemp;
    } cases[] = {
        {NUR_OPND_IMMEDIATE, nullptr, NUR_INDEX_NONE, true},
        {NUR_OPND_CONST, nullptr, NUR_INDEX_NONE, true},
        {NUR_OPND_UNDEF, nullptr, NUR_INDEX_NONE, false},
        {NUR_OPND_SYMBOL, &variable, NUR_INDEX_NONE, false},
        {NUR_OPND_SYMBOL, &variable, NUR_INDEX_X, true},
        {NUR_OPND_SYMBOL, &uniform, NUR_INDEX_NONE, true},
        {NUR_OPND_SYMBOL, &image, NUR_INDEX_NONE, true},
    };
    for (const auto& c : cases) {
        // The address is an immediate, which would itself give true. A query that looked at the
        // wrong source would therefore fail in the two cases that expect false.
        NUR_Operand data = operandOf(c.kind), address = operandOf(NUR_OPND_IMMEDIATE);
        data.symbol = c.symbol;
        data.indexMode = c.indexMode;
        const NUR_Inst store = instOf(NUR_OP_STORE, {&address, &address, &data});
        EXPECT_EQ(NUR_Inst_StoreDataIsNonTemp(&store), c.isNonTemp) << &c - cases;
        // The wide vision stores have their data one place further on.
        for (const uint32_t opcode : {NUR_OP_VX_SCATTER_B, NUR_OP_VX_ATOMIC_S_B}) {
            // Source 2 is an address here, so reading the data from its place in an ordinary store
            // would give true for each case.
            const NUR_Inst wide = instOf(opcode, {&address, &address, &address, &data});
            EXPECT_EQ(NUR_Inst_StoreDataIsNonTemp(&wide), c.isNonTemp) << &c - cases;
        }
        // Source 2 holds the same data as in the store, but the question has an answer just for
        // stores. For other opcodes it is false, even with an immediate there.
        const NUR_Inst add = instOf(NUR_OP_ADD, {&address, &address, &data});
        EXPECT_FALSE(NUR_Inst_StoreDataIsNonTemp(&add));
    }
}

// Sources of the types uint, short and uchar: formats 5, 3 and 7.
class VisionState : public testing::Test {
  protected:
    // Rebuilds the instruction around the fixture's operands, so a test can change a source first
    // and then call this. The modifier is looked up the way a caller would do it and passed on.
    // The destination has to be set because working out the state may also write its modifier, as
    // a saturating IADD does.
    uint32_t stateOf(uint32_t opcode, uint32_t modifierWord) {
        modifier.vxModifier = modifierWord;
        inst = instOf(opcode, {&sources[0], &sources[1], &sources[2], &modifier});
        inst.dest = &dest;
        return NUR_Inst_GetZemiState(&inst, NUR_Inst_GetZemiModifierOperand(&inst));
    }

    // Three different formats, so the expected value tells which source ended up in which field.
    NUR_Operand sources[3] = {operandOf(NUR_OPND_SYMBOL, NUR_TYPE_UINT_X4),
                              operandOf(NUR_OPND_SYMBOL, NUR_TYPE_SHORT_P8),
                              operandOf(NUR_OPND_SYMBOL, NUR_TYPE_UCHAR_P16)};
    NUR_Operand modifier = operandOf(NUR_OPND_VX_MODIFIER);
    NUR_Operand dest = operandOf(NUR_OPND_SYMBOL);
    NUR_Inst inst;
};

TEST_F(VisionState, PacksTheFieldsOfEachOperation) {
    // The modifier is the raw word as the operand carries it. The expected state is written as
    // fields with their shifts, most of them three bits wide.
    struct Case {
        uint32_t opcode, modifier, expected;
    };
    // IADD takes the formats of all three sources: 5 | 3 << 3 | 7 << 6 is 477. Others mix formats
    // with modifier bits. FILTER moves the 9 from bit 16 to bit 3, which gives 5 | 72, or 77.
    // MAGPHASE swaps two neighbours: bit 21 goes to bit 3 and bit 20 to bit 4. The dot products
    // with _B take the format of the third source, 7, where the others take that of the second, 3.
    // An all-ones word shows which operations ignore the modifier, such as INDEXADD with defined
    // sources.
    for (const Case& c : {
             Case{NUR_OP_VX_ABSDIFF, 2 << 2, 2},
             Case{NUR_OP_VX_IADD, 0, 5 | 3 << 3 | 7 << 6},
             Case{NUR_OP_VX_IACCSQ, 1, 3 | 1 << 3},
             Case{NUR_OP_VX_LERP, 1 << 22, 5 | 3 << 3 | 1 << 6},
             Case{NUR_OP_VX_FILTER, 9 << 16, 5 | 9 << 3},
             Case{NUR_OP_VX_MAGPHASE, 1 << 21, 5 | 1 << 3},
             Case{NUR_OP_VX_MAGPHASE, 1 << 20, 5 | 1 << 4},
             Case{NUR_OP_VX_MULSHIFT, 2 << 2, 5 | 3 << 3 | 1 << 6},
             Case{NUR_OP_VX_MULSHIFT, 3 << 2, 5 | 3 << 3},
             Case{NUR_OP_VX_DP8X2, 3 << 2, 5 | 3 << 3 | 3 << 6},
             Case{NUR_OP_VX_DP8X2_B, 3 << 2, 5 | 7 << 3 | 3 << 6},
             Case{NUR_OP_VX_DP2X16, 1 << 2, 5 | 1 << 3 | 3 << 5},
             Case{NUR_OP_VX_DP4X8, 1 << 2, 5 | 1 << 3 | 3 << 5},
             Case{NUR_OP_VX_DP8X4, 1 << 2, 5 | 1 << 3 | 3 << 5},
             Case{NUR_OP_VX_DP16X2, 1 << 2, 5 | 1 << 3 | 3 << 5},
             Case{NUR_OP_VX_DP32X1, 1 << 2, 5 | 1 << 3 | 3 << 5},
             Case{NUR_OP_VX_DP2X16_B, 1 << 2, 5 | 1 << 3 | 7 << 5},
             Case{NUR_OP_VX_DP4X8_B, 1 << 2, 5 | 1 << 3 | 7 << 5},
             Case{NUR_OP_VX_DP8X4_B, 1 << 2, 5 | 1 << 3 | 7 << 5},
             Case{NUR_OP_VX_DP16X2_B, 1 << 2, 5 | 1 << 3 | 7 << 5},
             Case{NUR_OP_VX_DP32X1_B, 1 << 2, 5 | 1 << 3 | 7 << 5},
             Case{NUR_OP_VX_CLAMP, 2, 5 | 1 << 3},
             Case{NUR_OP_VX_BILINEAR, 1 << 22, 5 | 7 << 3 | 1 << 6},
             Case{NUR_OP_VX_INDEXADD, ~0u, 5 | 3 << 3},
             Case{NUR_OP_VX_ATOMICADD, ~0u, 7},
             Case{NUR_OP_VX_SCATTER, 0xd << 16, 5},
             Case{NUR_OP_VX_SCATTER_B, 0xd << 16, 5},
             Case{NUR_OP_VX_GATHER, 0xd << 16, 5},
             Case{NUR_OP_VX_GATHER_B, 0xd << 16, 5},
             Case{NUR_OP_VX_ATOMIC_S, 0x2d << 16, 0x2d},
             Case{NUR_OP_VX_HORZMIN3, ~0u, 0},
             Case{NUR_OP_VX_IMG_LOAD, ~0u, 0},
         }) {
        EXPECT_EQ(stateOf(c.opcode, c.modifier), c.expected) << "opcode " << c.opcode;
        // Several of these words have bit 22 set, which saturates an IADD. For LERP, BILINEAR and
        // the rest it must not touch the destination.
        EXPECT_EQ(dest.modifier, uint32_t{NUR_DSTMOD_NONE});
    }
}

TEST_F(VisionState, HasAFormatForEachType) {
    // The format follows the component type, not the number of components: UINT_X2 has the same 5
    // as the UINT_X4 of the fixture. A type id past the builtin ones falls back to 0. Spelling out
    // the first pair gives the list its type.
    for (const auto& [typeId, format] : {std::pair{NUR_TYPE_FLOAT_X4, 0u},
                                         {NUR_TYPE_HALF_P8, 1u},
                                         {NUR_TYPE_INT_X4, 2u},
                                         {NUR_TYPE_SHORT_P8, 3u},
                                         {NUR_TYPE_CHAR_P16, 4u},
                                         {NUR_TYPE_UINT_X2, 5u},
                                         {NUR_TYPE_USHORT_P4, 6u},
                                         {NUR_TYPE_UCHAR_P8, 7u},
                                         {NUR_TYPE_BUILTIN_COUNT, 0u}}) {
        // Just the first source changes. The second stays a short, which adds 3 << 3, so HALF_P8
        // gives 1 | 24, or 25.
        sources[0].typeId = typeId;
        EXPECT_EQ(stateOf(NUR_OP_VX_INDEXADD, 0), format | 3u << 3) << typeId;
    }
}

TEST_F(VisionState, AnUndefinedSourceKeepsTheFormatOfTheModifier) {
    // The type id is still that of a short, which would give 3. The expected 6 comes from bits 26
    // and up of the modifier and lands in the second field: 5 | 48 is 53.
    sources[1].kind = NUR_OPND_UNDEF;
    EXPECT_EQ(stateOf(NUR_OP_VX_INDEXADD, 6u << 26), 5u | 6u << 3);
}

TEST_F(VisionState, ASaturatingIaddSaturatesItsDestination) {
    // The state itself is not looked at here. Bit 22 of the modifier acts through the destination
    // operand, which the call changes.
    stateOf(NUR_OP_VX_IADD, 1 << 22);
    EXPECT_EQ(dest.modifier, uint32_t{NUR_DSTMOD_SAT});
}

TEST_F(VisionState, OtherInstructionsHaveNoModifier) {
    // The modifier operand is among the sources, yet it must not be found, because the opcode is
    // not one of the vision unit. The state is then asked for with null and is 0.
    inst = instOf(NUR_OP_ADD, {&sources[0], &modifier});
    EXPECT_EQ(NUR_Inst_GetZemiModifierOperand(&inst), nullptr);
    EXPECT_EQ(NUR_Inst_GetZemiState(&inst, nullptr), 0u);
    // Nothing but the opcode changes, and the same operand is now found. It is the second source
    // here and the fourth in stateOf, so its place is not fixed.
    inst.opcode = NUR_OP_VX_HORZMIN3;
    EXPECT_EQ(NUR_Inst_GetZemiModifierOperand(&inst), &modifier);
}

}  // namespace
