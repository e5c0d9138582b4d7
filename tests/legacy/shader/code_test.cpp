// Building code, editing it, and what is known of functions and temps.
#include <gmock/gmock.h>

#include <functional>
#include <random>

#include "bed/chip.h"
#include "bed/legacy/eval.h"
#include "bed/legacy/random.h"
#include "bed/refusal.h"
#include "bed/seeds.h"
#include "hep_test.h"
#include "legacy/shader/code/calls.h"
#include "legacy/shader/emitter.h"
#include "legacy/shader/samples.h"
#include "legacy/shader/temps.h"
#include "tzc/legacy/merge.h"
#include "tzc/legacy/patch.h"

using namespace testing;
using namespace tzc;

namespace {

// Shaders are built here through the ztSHADER calls or parsed from text, then packed, edited or
// analysed, and the outcome is compared by dump, by instruction number or by running the code. An
// instruction is opened by an opcode call and filled by the source calls after it, so the order of
// the builder calls is itself under test. Refusals are checked by status and by the report on the
// console, which is captured just before the call. The tests of inserting and moving check that
// jumps, calls and function starts still lead to the right instructions, and many compare the
// shader's behaviour before and after the edit.
constexpr uint32_t kHigh = ztPRECISION_HIGH;

// Covers the whole life of hand-built code: open an instruction, add modifiers and sources, place
// labels, pack, and compare the dump. Refused calls are mixed in, and the dump at the end shows
// that they left no trace.
TEST(LegacyBuilder, FillsAnInstructionPieceByPiece) {
    useChip();
    const LegacyShaderPtr owner = newShader(ztSHADER_TYPE_FRAGMENT);
    ztSHADER* s = owner.get();
    ztUNIFORM* uniform;
    ztATTRIBUTE* attribute;
    require(ztSHADER_AddUniform(s, "u", ztTYPE_FLOAT_X4, 8, ztPRECISION_LOW, &uniform));
    require(ztSHADER_AddAttribute(s, "a", ztTYPE_INT_X2, 2, 0, 0, ztPRECISION_MEDIUM, &attribute));
    // No instruction has been opened yet, so there is nothing whose type could be updated.
    EXPECT_EQ(ztSHADER_UpdateResOpType(s, 1), ztSTATUS_INVALID_DATA);

    require(ztSHADER_AddOpcode(s, ztSL_ADD, 3, ztSL_ENABLE_XY, ztSL_FLOAT, kHigh, 0));
    require(ztSHADER_AddSaturation(s, true));
    // The offset 6 is split into a multiple of four and a rest from 0 to 3: 6 = 4 + 2, which the
    // dump shows as uniform_P2(0+2+4).
    require(ztSHADER_AddSourceUniform(s, uniform, ztSL_SWIZZLE_XYYY, 6));
    require(ztSHADER_UpdateSourcePacked(s, 1, 2));
    // Just one source has been added so far, so number 3 names none.
    EXPECT_EQ(ztSHADER_UpdateSourcePacked(s, 3, 2), ztSTATUS_INVALID_DATA);
    // The refused sampler must not use up a source slot: the attribute below still becomes the
    // second source of the ADD.
    EXPECT_EQ(ztSHADER_AddSourceSamplerIndexed(s, 0, 0, 0), ztSTATUS_INVALID_DATA);
    // Beside an index in a temp there is no place for the multiple of four, so of the offset 5 = 4
    // + 1 the 1 remains. The dump shows it as 0+1+temp(9).y.
    require(ztSHADER_AddSourceAttributeIndexedFormatted(s, attribute, 0, 5, ztSL_INDEXED_Y, 9,
                                                        ztSL_INT));
    require(ztSHADER_UpdateTargetPacked(s, 4));
    require(ztSHADER_UpdateResOpType(s, 9));
    // The uniform and the attribute fill both sources of the ADD, so a third is refused.
    EXPECT_EQ(ztSHADER_AddSourceConstant(s, 1), ztSTATUS_INVALID_DATA);

    // The rounding mode is given before its instruction and goes to the MOV opened next, while the
    // saturation above was given after its opcode. The dump has ADD.SAT and MOV.RTN accordingly.
    require(ztSHADER_AddRoundingMode(s, ztSL_ROUND_RTN));
    require(ztSHADER_AddOpcode(s, ztSL_MOV, 4, ztSL_ENABLE_X, ztSL_UINT64, kHigh, 0));
    // Bit 48 does not survive in the stored constant. The dump shows 4294967297, which is 2^32 +
    // 1, the sum of the two lower bits.
    const uint64_t value = 1 | 1ull << 32 | 1ull << 48;
    require(ztSHADER_AddSourceConstantFormatted(s, &value, ztSL_UINT64));
    // Both jumps name labels that are not placed yet. That is allowed until the shader is packed.
    require(ztSHADER_AddOpcodeConditional(s, ztSL_JMP, ztSL_ALWAYS, 10, 0));
    require(ztSHADER_AddOpcodeConditional(s, ztSL_JMP, ztSL_ALWAYS, 3, 0));
    require(ztSHADER_AddLabel(s, 10));
    require(ztSHADER_AddLabel(s, 0xffffffff));
    // The answer is one above the highest ordinary label, 10. The label 0xffffffff does not count,
    // or the result would wrap round; numbers at that end belong to functions.
    EXPECT_EQ(ztSHADER_FindNextUsedLabelId(s), 11);
    hepTestCaptureConsole();
    // Label 3 is used but nowhere placed. Packing fails with a report that names it, and leaves
    // the shader fit to be completed and packed again.
    EXPECT_EQ(ztSHADER_Pack(s), ztSTATUS_INVALID_DATA);
    EXPECT_EQ(faultOfReport(hepTestTakeConsole(), ztSTATUS_INVALID_DATA, "label 3"), "");
    require(ztSHADER_AddLabel(s, 3));
    require(ztSHADER_Pack(s));

    // Labels 10 and 3 were both placed behind the last instruction, number 3, so both jumps go to
    // 4, the end of the code.
    EXPECT_EQ(
        dumpCode(s),
        "ADD.SAT temp_P4(3).hp.xy, uniform_P2(0+2+4).lp.xy, attribute.int(0+1+temp(9).y).mp.x\n"
        "MOV.RTN temp.ulong(4).hp.x, 4294967297\nJMP 4\nJMP 4\n");
    // The update was made while the ADD was the latest instruction, so it belongs to instruction
    // 0.
    EXPECT_EQ(s->code[0].resOpType, 9);
    EXPECT_EQ(s->codeCount, 4);
    // The highest temp named is 9, the index of the attribute, and the count is one more. Temps
    // that serve merely as an index count as well.
    EXPECT_EQ(s->tempRegCount, 10);
    // The flag comes from adding the uniform as a source; the test never sets it itself.
    EXPECT_TRUE(uniform->flags & ztUNIFORM_FLAG_READ_DIRECTLY);
}

// A label that has the number of an instruction is no place to go to otherwise.
TEST(LegacyBuilder, ACallMayNameTheFirstInstructionOfItsFunction) {
    const LegacyShaderPtr owner = newShader(ztSHADER_TYPE_VERTEX);
    ztSHADER* s = owner.get();
    require(ztSHADER_AddOpcode(s, ztSL_NOP, 0, 0, ztSL_FLOAT, kHigh, 0));
    for (const char* name : {"f", "g"}) {
        ztFUNCTION* function;
        require(ztSHADER_AddFunction(s, name, &function));
        require(ztSHADER_BeginFunction(s, function));
        require(ztSHADER_AddOpcode(s, ztSL_RET, 0, 0, ztSL_FLOAT, kHigh, 0));
        require(ztSHADER_EndFunction(s, function));
    }
    // The NOP is instruction 0, the RET of f is 1, and so g begins at 2.
    const uint32_t g = s->functions[1]->codeStart;
    ASSERT_EQ(g, 2);
    // The target is the number of an instruction, not of a label. It is accepted because a
    // function begins there. The CALL itself becomes instruction 3.
    require(ztSHADER_AddOpcodeConditionalFormattedEnable(s, ztSL_CALL, ztSL_ALWAYS, ztSL_FLOAT,
                                                         ztSL_ENABLE_XYZW, g, 0));
    // A label of the same number is another matter.
    require(ztSHADER_AddOpcodeConditional(s, ztSL_JMP, ztSL_ALWAYS, g, 0));
    // Label 2 stands behind the jump, at instruction 5, while the function g begins at instruction
    // 2. The two meanings of the same number must be kept apart.
    require(ztSHADER_AddLabel(s, g));
    // Three NOPs in front move everything by three: the CALL from 3 to 6 and its target from 2 to
    // 5, the jump from 4 to 7 and its label from 5 to 8.
    require(ztSHADER_InsertNOP2BeforeCode(s, 0, 3, false, false));
    require(ztSHADER_Pack(s));
    EXPECT_EQ(s->code[6].target.index, 5);
    EXPECT_EQ(s->code[7].target.index, 8);
    EXPECT_EQ(s->functions[1]->codeStart, 5);
}

TEST(LegacyBuilder, CountsTheTempsInEveryPlace) {
    useChip();
    const LegacyShaderPtr owner = newShader(ztSHADER_TYPE_VERTEX);
    ztSHADER* s = owner.get();
    // Adds a MOV that names a temp in four places: the target, the index of the target, the source
    // and the index of the source. It returns the shader's count of temps afterwards.
    const auto add = [&](uint32_t target, uint32_t index, uint32_t source, uint32_t sourceIndex) {
        require(ztSHADER_AddOpcodeIndexed(s, ztSL_MOV, target, ztSL_ENABLE_X, ztSL_INDEXED_X, index,
                                          ztSL_FLOAT, kHigh, 0));
        require(ztSHADER_AddSourceIndexed(s, ztSL_KIND_TEMP, source, 0, ztSL_INDEXED_X, sourceIndex,
                                          ztSL_FLOAT, kHigh));
        return s->tempRegCount;
    };
    // In each of these four calls another place holds the highest number, and the count must be
    // one above it: 3 gives 4, 4 gives 5, 5 gives 6 and 6 gives 7.
    EXPECT_EQ(add(3, 1, 1, 1), 4);
    EXPECT_EQ(add(1, 4, 1, 1), 5);
    EXPECT_EQ(add(1, 1, 5, 1), 6);
    EXPECT_EQ(add(1, 1, 1, 6), 7);

    // Registers from 128 to 139 have a meaning of their own.
    s->flags |= ztSHADER_FLAG_HW_REGISTERS;
    // With the flag set, temp 128 is not taken for an ordinary one. Otherwise the count would leap
    // from 7 to 129.
    EXPECT_EQ(add(128, 1, 1, 1), 7);
    // A request must not touch 128 to 139 and must not be split around them. Two temps from 126
    // fit, as 126 and 127. Three would reach 128, so the whole run begins at 140. From 139 on, the
    // next free number is 140 or, once that is passed, the count itself.
    for (const auto& [taken, count, first] :
         {std::tuple{126, 2, 126}, {126, 3, 140}, {126, 20, 140}, {139, 1, 140}, {141, 1, 141}}) {
        s->tempRegCount = taken;
        EXPECT_EQ(ztSHADER_NewTempRegs(s, count, 0), first) << taken << " " << count;
    }
}

// Goes through calls that must be refused, then through calls that succeed with a warning. The
// shader is carried along from step to step, so the steps depend on their order: names, labels and
// the open instruction come from earlier ones.
TEST(LegacyBuilder, SaysWhatItCannotTake) {
    useChip();
    const LegacyShaderPtr owner = newShader(ztSHADER_TYPE_VERTEX),
                          other = newShader(ztSHADER_TYPE_FRAGMENT);
    ztSHADER* s = owner.get();
    ztUNIFORM* uniform;
    ztATTRIBUTE* attribute;
    // These belong to the fragment shader on purpose. They are offered to the vertex shader below,
    // which must refuse what it does not own.
    require(ztSHADER_AddUniform(other.get(), "u", ztTYPE_FLOAT_X4, 1, kHigh, &uniform));
    require(ztSHADER_AddAttribute(other.get(), "a", ztTYPE_FLOAT_X4, 1, 0, 0, kHigh, &attribute));
    require(ztSHADER_AddOutput(other.get(), "c", ztTYPE_FLOAT_X4, 1, 1, kHigh));
    const auto readOutput = [&](const ztOUTPUT* output, uint32_t offset) {
        return ztSHADER_AddSourceOutputIndexedFormattedWithPrecision(
            s, output, 0, offset, ztSL_NOT_INDEXED, 0, ztSL_FLOAT, kHigh);
    };
    // Checks two things about a call: that it returns the wanted status, and that the report on
    // the console fits the returned status and contains the reason. The console has to be captured
    // before the call, since the report is written during it.
    const auto refuses = [](const char* reason, ztSTATUS wanted, auto call) {
        hepTestCaptureConsole();
        const ztSTATUS status = call();
        EXPECT_EQ(faultOfReport(hepTestTakeConsole(), status, reason), "");
        EXPECT_EQ(status, wanted) << reason;
    };
    ztSHADER* unborn;
    for (const auto& [type, reason] :
         {std::pair(0x8b31, "0x8b31 is no ztSHADER_TYPE"), {0, "0x0 is no"}, {7, "0x7 is no"}})
        refuses(reason, ztSTATUS_INVALID_ARGUMENT,
                [&, type = type] { return ztSHADER_Construct(type, &unborn); });
    refuses("before its instruction", ztSTATUS_INVALID_DATA,
            [&] { return ztSHADER_AddSourceConstant(s, 1); });
    refuses("9999 is no ztSL_OPCODE", ztSTATUS_INVALID_ARGUMENT,
            [&] { return ztSHADER_AddOpcode(s, 9999, 1, 1, ztSL_FLOAT, kHigh, 0); });
    refuses("99 is no ztSL_CONDITION", ztSTATUS_INVALID_ARGUMENT,
            [&] { return ztSHADER_AddOpcodeConditional(s, ztSL_KILL, 99, 0, 0); });
    refuses("98 is no ztSL_CONDITION", ztSTATUS_INVALID_ARGUMENT, [&] {
        return ztSHADER_AddOpcodeConditionIndexed(s, ztSL_SET, 98, 1, ztSL_ENABLE_X,
                                                  ztSL_NOT_INDEXED, 0, ztSL_FLOAT, kHigh, 0);
    });
    // Both opcodes need a label to go to, and this call has no parameter for one. They have to be
    // added with ztSHADER_AddOpcodeConditional or its relatives.
    for (const uint32_t opcode : {ztSL_JMP, ztSL_CALL})
        refuses("in the vertex shader has no label", ztSTATUS_INVALID_ARGUMENT, [&] {
            return ztSHADER_AddOpcode(s, opcode, 3, ztSL_ENABLE_XYZW, ztSL_FLOAT, kHigh, 0);
        });
    // Functions take their labels from 0xffffffff downwards. A jump to such a label would enter a
    // function without a call, so it is refused.
    refuses("JMP in the vertex shader goes to a function", ztSTATUS_INVALID_ARGUMENT,
            [&] { return ztSHADER_AddOpcodeConditional(s, ztSL_JMP, ztSL_ALWAYS, 0xffffffff, 0); });
    // A swizzle is passed where the mask of enabled components belongs. The two are easily
    // confused, and the value shows which one was given.
    refuses("MUL in the vertex shader enables 0xe4", ztSTATUS_INVALID_ARGUMENT, [&] {
        return ztSHADER_AddOpcode(s, ztSL_MUL, 1, ztSL_SWIZZLE_XYZW, ztSL_FLOAT, kHigh, 0);
    });
    refuses("no instruction to change", ztSTATUS_INVALID_DATA,
            [&] { return ztSHADER_UpdateResOpType(s, 1); });
    // None of the refused opcodes above may have opened an instruction or left one half filled.
    // The sum checks both counters at once.
    EXPECT_EQ(s->lastInstruction + s->instructionState, 0u);
    // The source calls below need an open instruction, or they would be refused for the lack of
    // one and not for the reason under test.
    require(ztSHADER_AddOpcode(s, ztSL_MOV, 1, ztSL_ENABLE_XYZW, ztSL_FLOAT, kHigh, 0));
    refuses("99 is no ztSL_KIND", ztSTATUS_INVALID_ARGUMENT,
            [&] { return ztSHADER_AddSource(s, 99, 0, 0, ztSL_FLOAT, kHigh); });
    refuses("20 is no ztSL_FORMAT", ztSTATUS_INVALID_ARGUMENT,
            [&] { return ztSHADER_AddSource(s, ztSL_KIND_TEMP, 1, 0, 20, kHigh); });
    refuses("16 is no ztSL_FORMAT", ztSTATUS_INVALID_ARGUMENT,
            [&] { return ztSHADER_AddOpcode(s, ztSL_LOAD, 1, 1, ztSL_INVALID_FORMAT, kHigh, 0); });
    refuses("9 is no ztPRECISION", ztSTATUS_INVALID_ARGUMENT,
            [&] { return ztSHADER_AddSource(s, ztSL_KIND_TEMP, 1, 0, ztSL_FLOAT, 9); });
    refuses("9 is no ztPRECISION", ztSTATUS_INVALID_ARGUMENT,
            [&] { return ztSHADER_AddOpcode(s, ztSL_MOV, 1, 1, ztSL_FLOAT, 9, 0); });
    refuses("'gl_PointSize' of the vertex shader has 19 elements", ztSTATUS_INVALID_ARGUMENT,
            [&] { return ztSHADER_AddOutput(s, "gl_PointSize", ztTYPE_FLOAT, 19, 1, kHigh); });
    refuses("cannot have kernels of 40000 arguments", ztSTATUS_INVALID_ARGUMENT,
            [&] { return ztSHADER_SetMaxKernelFunctionArgs(s, 40000); });
    refuses("5 is no ztSL_ROUNDING", ztSTATUS_INVALID_ARGUMENT,
            [&] { return ztSHADER_AddRoundingMode(s, ztSL_ROUND_RTN + 1); });
    refuses("0x1e4 is no ztSL_SWIZZLE", ztSTATUS_INVALID_ARGUMENT,
            [&] { return ztSHADER_AddSource(s, ztSL_KIND_TEMP, 1, 0x1e4, ztSL_FLOAT, kHigh); });
    refuses("0x1e4 is no ztSL_SWIZZLE", ztSTATUS_INVALID_ARGUMENT,
            [&] { return ztSHADER_AddSourceSamplerIndexed(s, 0x1e4, ztSL_NOT_INDEXED, 0); });
    refuses("57 is no ztSL_INDEX_MODE", ztSTATUS_INVALID_ARGUMENT, [&] {
        return ztSHADER_AddSourceIndexed(s, ztSL_KIND_TEMP, 1, 0, 57, ztSL_INDEXED_X, ztSL_FLOAT,
                                         kHigh);
    });
    // A plain source takes the number of a register. The bits of a constant are refused there
    // whatever their size, and the report names the call that takes them.
    for (const uint32_t bits : {2u, 0x3f800000u})
        refuses("needs ztSHADER_AddSourceConstantFormatted", ztSTATUS_INVALID_ARGUMENT, [&] {
            return ztSHADER_AddSource(s, ztSL_KIND_CONSTANT, bits, 0, ztSL_FLOAT, kHigh);
        });
    refuses("a constant of the vertex shader has no value", ztSTATUS_INVALID_ARGUMENT,
            [&] { return ztSHADER_AddSourceConstantFormatted(s, nullptr, ztSL_FLOAT); });
    refuses("'u' does not belong to the vertex", ztSTATUS_INVALID_ARGUMENT,
            [&] { return ztSHADER_AddSourceUniform(s, uniform, 0, 0); });
    refuses("'a' does not belong to the vertex", ztSTATUS_INVALID_ARGUMENT,
            [&] { return ztSHADER_AddSourceAttribute(s, attribute, 0, 0); });
    refuses("'c' does not belong to the vertex", ztSTATUS_INVALID_ARGUMENT,
            [&] { return readOutput(other->outputs[0], 0); });
    // Each kernel numbers its arguments from 0.
    const LegacyShaderPtr program = parseLegacy(
        "kernels\n kernel k(uint a = u8.x) {\n RET\n }\n kernel l(uint b = u9.x) {\n RET\n }");
    // This is the first argument of the kernel k. The kernel l has a first argument too, so its
    // number alone would not show a mix-up.
    ztUNIFORM* argument = program->kernelFunctions[0]->uniformArguments[0];
    refuses("'a' belongs neither to the program nor to a kernel that", ztSTATUS_INVALID_ARGUMENT,
            [&] { return ztSHADER_AddSourceUniform(program.get(), argument, 0, 0); });
    // Sets by hand which kernel is being built. The same argument is refused again, and now the
    // report can name the kernel.
    program->currentKernelFunction = program->kernelFunctions[1];
    refuses("'a' belongs neither to the program nor to the kernel l", ztSTATUS_INVALID_ARGUMENT,
            [&] { return ztSHADER_AddSourceUniform(program.get(), argument, 0, 0); });
    refuses("vertex shader reads an input, output or uniform that is null",
            ztSTATUS_INVALID_ARGUMENT, [&] { return ztSHADER_AddSourceUniform(s, nullptr, 0, 0); });
    refuses("vertex shader reads an input, output or uniform that is null",
            ztSTATUS_INVALID_ARGUMENT,
            [&] { return ztSHADER_AddSourceAttribute(s, nullptr, 0, 0); });
    // The name alone decides: another type does not make a second input 'a' acceptable.
    refuses("fragment shader has an input 'a' already", ztSTATUS_INVALID_ARGUMENT, [&] {
        return ztSHADER_AddAttribute(other.get(), "a", ztTYPE_FLOAT, 1, 0, 0, kHigh, nullptr);
    });

    // The built-in name is kept as '#InstanceID'. Adding that spelling afterwards therefore
    // clashes with it, although the two strings differ.
    require(ztSHADER_AddAttribute(s, "gl_InstanceID", ztTYPE_INT, 1, 0, 0, kHigh, nullptr));
    refuses("vertex shader has an input '#InstanceID' already", ztSTATUS_INVALID_ARGUMENT, [&] {
        return ztSHADER_AddAttribute(s, "#InstanceID", ztTYPE_INT, 1, 0, 0, kHigh, nullptr);
    });
    refuses("gl_FragCoord as its input 'gl_Position'", ztSTATUS_INVALID_ARGUMENT, [&] {
        return ztSHADER_AddAttribute(other.get(), "gl_FragCoord", ztTYPE_FLOAT_X4, 1, 0, 0, kHigh,
                                     nullptr);
    });
    // The output 'o' with its two elements is used by several checks below: as a duplicate, for an
    // index out of range, for capturing, and for offsets past its end.
    require(ztSHADER_AddOutput(s, "o", ztTYPE_FLOAT_X4, 2, 1, kHigh));
    refuses("vertex shader has an output 'o' already", ztSTATUS_INVALID_ARGUMENT,
            [&] { return ztSHADER_AddOutput(s, "o", ztTYPE_FLOAT, 1, 1, kHigh); });
    refuses("9999 of 'p' is no ztTYPE", ztSTATUS_INVALID_ARGUMENT,
            [&] { return ztSHADER_AddOutput(s, "p", 9999, 1, 1, kHigh); });
    refuses("9999 of 'p' is no ztTYPE", ztSTATUS_INVALID_ARGUMENT,
            [&] { return ztSHADER_AddAttribute(s, "p", 9999, 1, 0, 0, kHigh, nullptr); });
    refuses("the name of a uniform of the vertex shader is null", ztSTATUS_INVALID_ARGUMENT,
            [&] { return ztSHADER_AddUniform(s, nullptr, ztTYPE_FLOAT, 1, kHigh, nullptr); });
    refuses("the name of an output of the vertex shader is null", ztSTATUS_INVALID_ARGUMENT,
            [&] { return ztSHADER_AddOutput(s, nullptr, ztTYPE_FLOAT, 1, 1, kHigh); });
    refuses("the name of an input of the vertex shader is null", ztSTATUS_INVALID_ARGUMENT, [&] {
        return ztSHADER_AddAttribute(s, nullptr, ztTYPE_FLOAT, 1, 0, 0, kHigh, nullptr);
    });
    refuses("the name of a function of the vertex shader is null", ztSTATUS_INVALID_ARGUMENT,
            [&] { return ztSHADER_AddFunction(s, nullptr, nullptr); });

    refuses("vertex shader has no output 'p'", ztSTATUS_OUTPUT_NOT_FOUND,
            [&] { return ztSHADER_AddOutputIndexed(s, "p", 0, 1); });
    // With two elements the indices 0 and 1 are valid, so 2 is the first that is not.
    refuses("'o' of the vertex shader has 2 elements", ztSTATUS_INDEX_OUT_OF_RANGE,
            [&] { return ztSHADER_AddOutputIndexed(s, "o", 2, 1); });
    // The first name is good and the second is null, so the check has to go through the whole list
    // and not stop at its head.
    const char* captured[] = {"o", nullptr};
    refuses("the name of a captured output of the vertex shader is null", ztSTATUS_INVALID_ARGUMENT,
            [&] { return ztSHADER_SetTransformFeedbackVarying(s, 2, captured, 0); });
    refuses("the name of a captured output of the vertex shader is null", ztSTATUS_INVALID_ARGUMENT,
            [&] { return ztSHADER_SetTransformFeedbackVarying(s, 1, nullptr, 0); });
    // Now both names can be read, but no output is called 'p'. That is an unbound reference and no
    // longer an invalid argument.
    captured[1] = "p";
    refuses("no output 'p' to capture", ztSTATUS_UNBOUND_REFERENCE,
            [&] { return ztSHADER_SetTransformFeedbackVarying(s, 2, captured, 0); });
    // In a description the links to other blocks are indices, where -1 stands for none. A zeroed
    // struct therefore names block 0 as its predecessor and is refused.
    const ztDESCRIPTION zeros{};
    refuses("the prevBlock of the block 'B' is 0", ztSTATUS_INVALID_ARGUMENT,
            [&] { return ztSHADER_AddUniformBlock(s, "B", &zeros, 0, -1, 1, nullptr); });
    refuses("the block 'B' has no description", ztSTATUS_INVALID_ARGUMENT,
            [&] { return ztSHADER_AddStorageBlock(s, "B", nullptr, 0, nullptr); });

    // From here on the variable holds a uniform of the vertex shader itself. A 4x4 matrix takes
    // four registers, so the offsets 0 to 3 are inside it.
    require(ztSHADER_AddUniform(s, "m", ztTYPE_FLOAT_4X4, 1, kHigh, &uniform));
    // The uniform is found by its name, but a float cannot stand for a matrix. The call reports
    // the mismatch and does not add a second 'm'.
    refuses("vertex shader has a uniform 'm' of another type", ztSTATUS_UNIFORM_MISMATCH,
            [&] { return ztSHADER_FindAddUniform(s, "m", ztTYPE_FLOAT, 1, kHigh, nullptr); });
    const int32_t length = -4;
    refuses("'x' has the length -4", ztSTATUS_INVALID_ARGUMENT, [&] {
        return ztSHADER_AddUniformEx1(s, "x", ztTYPE_FLOAT, kHigh, -1, -1, -1, 1, &length, 0, 0, -1,
                                      -1, 0, nullptr, nullptr);
    });
    // No variable has been added to this shader yet, so 77 cannot be the number of a parent.
    refuses("'x' cannot have this parent", ztSTATUS_INVALID_ARGUMENT, [&] {
        return ztSHADER_AddVariableEx(s, "x", ztTYPE_FLOAT, 0, nullptr, 1, ztVARIABLE_NORMAL, kHigh,
                                      0, 77, -1, nullptr);
    });
    require(ztSHADER_AddAttribute(s, "a", ztTYPE_FLOAT_X4, 1, 0, 0, kHigh, &attribute));
    // A negative offset is refused outright, whereas one past the end, as in the calls below,
    // succeeds and is merely reported.
    refuses("reads 'm' at the offset -1", ztSTATUS_INVALID_ARGUMENT,
            [&] { return ztSHADER_AddSourceUniform(s, uniform, 0, -1); });
    refuses("reads 'o' at the offset -1", ztSTATUS_INVALID_ARGUMENT,
            [&] { return readOutput(s->outputs[0], -1); });
    // The calls from here to the end of the capture must succeed. What is wrong with them appears
    // as warnings, which are gathered and searched together.
    hepTestCaptureConsole();
    // Offset 3 is the last register of 'm' and must pass in silence; offset 4 is the first one
    // past it. The instructions here get two sources each where that lets one serve for two
    // checks.
    require(ztSHADER_AddSourceUniform(s, uniform, 0, 3));
    require(ztSHADER_AddSourceUniform(s, uniform, 0, 4));
    require(ztSHADER_AddUniform(s, "array", ztTYPE_FLOAT_X4, 2, kHigh, &uniform));
    require(ztSHADER_AddOpcode(s, ztSL_MOV, 1, ztSL_ENABLE_XYZW, ztSL_FLOAT, kHigh, 0));
    require(ztSHADER_AddSourceUniform(s, uniform, 0, 2));
    require(ztSHADER_AddSourceAttribute(s, attribute, 0, 1));
    require(ztSHADER_AddOpcode(s, ztSL_MOV, 1, ztSL_ENABLE_XYZW, ztSL_FLOAT, kHigh, 0));
    // Temp 5 is given as an index while the mode says that nothing is indexed, so the temp is
    // ignored with a warning.
    require(ztSHADER_AddSourceUniformIndexed(s, uniform, 0, 0, ztSL_NOT_INDEXED, 5));
    // Here the index does count, but the offset 6 = 4 + 2 cannot be kept beside it. Its rest 2 is
    // used, and the warning says so.
    require(ztSHADER_AddSourceUniformIndexed(s, uniform, 0, 6, ztSL_INDEXED_X, 5));
    // The target gets the same check as a source: temp 6 is named as an index but the mode leaves
    // it out.
    require(ztSHADER_AddOpcodeIndexed(s, ztSL_MOV, 1, ztSL_ENABLE_XYZW, ztSL_NOT_INDEXED, 6,
                                      ztSL_FLOAT, kHigh, 0));
    require(readOutput(s->outputs[0], 2));
    require(ztSHADER_AddOutput(s, "plain", ztTYPE_FLOAT_X4, 0, 1, kHigh));
    const std::string console = hepTestTakeConsole();
    // Guards against a warning that comes one register too early.
    EXPECT_EQ(console.find("register 3"), console.npos);
    EXPECT_NE(console.find("register 4 of 'm', which has 4"), console.npos) << console;
    EXPECT_NE(console.find("register 2 of 'array', which has 2"), console.npos) << console;
    EXPECT_NE(console.find("register 1 of 'a', which has 1"), console.npos) << console;
    EXPECT_NE(console.find("register 2 of 'o', which has 2"), console.npos) << console;
    EXPECT_NE(console.find("the index in temp 5 does not count"), console.npos) << console;
    EXPECT_NE(console.find("the index in temp 6 does not count"), console.npos) << console;
    EXPECT_NE(console.find("offset 6 beside an index in the vertex shader counts as 2"),
              console.npos)
        << console;
    EXPECT_NE(console.find("output 'plain' of the vertex shader has no"), console.npos) << console;

    // Placing a label twice at the same spot is harmless, as both mean the same instruction. After
    // the NOP the place is another one, and the third attempt below is refused.
    require(ztSHADER_AddLabel(s, 7));
    require(ztSHADER_AddLabel(s, 7));
    require(ztSHADER_AddOpcode(s, ztSL_NOP, 0, 0, ztSL_FLOAT, kHigh, 0));
    refuses("0xffffffff in the vertex shader is no temp", ztSTATUS_INVALID_ARGUMENT, [&] {
        return ztSHADER_AddOpcode(s, ztSL_MOV, ztNO_TEMP, ztSL_ENABLE_X, ztSL_FLOAT, kHigh, 0);
    });
    // 1 << 22 is the 0x400000 of the report. The open instruction is still the NOP, because the
    // MOV before it was refused.
    refuses("0x400000 in the vertex shader is no temp", ztSTATUS_INVALID_ARGUMENT,
            [&] { return ztSHADER_AddSource(s, ztSL_KIND_TEMP, 1 << 22, 0, ztSL_FLOAT, kHigh); });
    refuses("places label 7 twice", ztSTATUS_INVALID_ARGUMENT,
            [&] { return ztSHADER_AddLabel(s, 7); });
    // A shader of its own, as packing would otherwise involve the code gathered so far.
    // Instruction 0 exists, being the CALL itself, but no function begins there, so the number 0
    // is of no use as a target.
    const LegacyShaderPtr calling = newShader(ztSHADER_TYPE_VERTEX);
    require(ztSHADER_AddOpcodeConditional(calling.get(), ztSL_CALL, ztSL_ALWAYS, 0, 0));
    refuses("calls label 0, which is nowhere: a CALL takes the label in", ztSTATUS_INVALID_DATA,
            [&] { return ztSHADER_Pack(calling.get()); });
    ztFUNCTION *f, *g;
    require(ztSHADER_AddFunction(s, "f", &f));
    require(ztSHADER_AddFunction(s, "g", &g));
    require(ztSHADER_BeginFunction(s, f));
    // Bodies do not nest: f has to be ended before g may begin.
    refuses("'g' begins in 'f'", ztSTATUS_INVALID_ARGUMENT,
            [&] { return ztSHADER_BeginFunction(s, g); });
    refuses("'g' ends without a beginning", ztSTATUS_INVALID_ARGUMENT,
            [&] { return ztSHADER_EndFunction(s, g); });
    // This RET gives f a body of one instruction. Without it there would be nothing to protect
    // from being begun again.
    require(ztSHADER_AddOpcode(s, ztSL_RET, 0, 0, ztSL_FLOAT, kHigh, 0));
    require(ztSHADER_EndFunction(s, f));
    refuses("'f' of the vertex shader has a body already", ztSTATUS_INVALID_REQUEST,
            [&] { return ztSHADER_BeginFunction(s, f); });
    // The refused second beginning must leave the recorded length as it was.
    EXPECT_EQ(f->codeLength, 1u);
    // A function may be begun and ended with no instruction between. What matters is that the two
    // calls come in pairs.
    require(ztSHADER_BeginFunction(s, g));
    require(ztSHADER_EndFunction(s, g));
    refuses("'g' is none of the fragment shader", ztSTATUS_INVALID_ARGUMENT,
            [&] { return ztSHADER_BeginFunction(other.get(), g); });
    const LegacyShaderPtr kernels = newShader(ztSHADER_TYPE_CL);
    ztKERNEL_FUNCTION* kernel;
    require(ztSHADER_AddKernelFunction(kernels.get(), "k", &kernel));
    refuses("'k' ends without a beginning", ztSTATUS_INVALID_ARGUMENT,
            [&] { return ztSHADER_EndKernelFunction(kernels.get(), kernel, 0); });
}

// Arrays are declared with the number of their first temp, and nothing in that call shows how many
// temps were really taken. The mistake is noticed later, when further temps are requested and
// would fall inside the array.
TEST(LegacyBuilder, WarnsWhereTheNextTempWouldBeTheSame) {
    useChip();
    const LegacyShaderPtr owner = newShader(ztSHADER_TYPE_VERTEX);
    ztSHADER* s = owner.get();
    const auto said = [](auto call) {
        hepTestCaptureConsole();
        call();
        return hepTestTakeConsole();
    };
    EXPECT_EQ(said([&] { ztSHADER_NewTempRegs(s, 4, ztTYPE_FLOAT_4X4); }), "");
    EXPECT_EQ(said([&] { ztSHADER_NewTempRegs(s, 0, ztTYPE_UNKNOWN); }), "");
    // An int needs one temp. A request for none would hand out the same number again to the next
    // caller.
    EXPECT_THAT(said([&] { ztSHADER_NewTempRegs(s, 0, ztTYPE_INT); }),
                testing::HasSubstr("takes 0 of the 1 temps that a int needs"));

    // Takes the given number of temps but always declares an array of four, so any number below
    // four leaves the array overlapping what is taken next.
    const auto addTable = [&](uint32_t temps) {
        const uint32_t first = ztSHADER_NewTempRegs(s, temps, ztTYPE_FLOAT_X4);
        require(ztSHADER_AddVariable(s, "table", ztTYPE_FLOAT_X4, 4, first));
    };
    // Two temps are taken one by one, so that a warning that is repeated for each of them would
    // show.
    const auto takeTwo = [&] {
        for (int i = 0; i < 2; ++i) ztSHADER_NewTempRegs(s, 1, ztTYPE_FLOAT);
    };
    addTable(4);
    EXPECT_EQ(said(takeTwo), "");
    addTable(1);
    const std::string console = said(takeTwo);
    // The array is reported once and not again for the second temp, though that one lies inside it
    // too.
    EXPECT_EQ(std::ranges::count(console, '\n'), 1) << console;
    EXPECT_THAT(console, testing::HasSubstr("takes 1 of the 4 temps that its array 'table' needs"));

    // The same for an output array of three elements, so that outputs are seen to be checked as
    // variables are.
    const auto addOutputs = [&](const char* name, uint32_t temps) {
        const uint32_t first = ztSHADER_NewTempRegs(s, temps, ztTYPE_FLOAT_X4);
        require(ztSHADER_AddOutput(s, name, ztTYPE_FLOAT_X4, 3, first, kHigh));
    };
    addOutputs("all", 3);
    EXPECT_EQ(said(takeTwo), "");
    addOutputs("one", 1);
    EXPECT_THAT(said(takeTwo),
                testing::HasSubstr("takes 1 of the 3 temps that its array 'one' needs"));
    addOutputs("moved", 1);
    // Elements 1 and 2 are given temps of their own afterwards. The array then no longer needs
    // three temps in a row from its first, so having taken one at the start is legitimate.
    const auto moveAll = [&] {
        for (uint32_t i = 1; i < 3; ++i)
            require(ztSHADER_AddOutputIndexed(s, "moved", i,
                                              ztSHADER_NewTempRegs(s, 1, ztTYPE_FLOAT_X4)));
    };
    EXPECT_EQ(said(moveAll), "");
}

// The sanitizers tell of those that read its memory.
TEST(LegacyBuilder, ADestroyedShaderIsNoticed) {
    useChip();
    // The pointer is released from its owner, since the test destroys the shader itself and it
    // must not be destroyed a second time at the end of the scope.
    ztSHADER* s = newShader(ztSHADER_TYPE_CL).release();
    ASSERT_EQ(ztSHADER_Destroy(s), ztSTATUS_OK);
    ztUNIFORM* uniform;
    // The three links are set to -1 for none, so that the description itself is acceptable and the
    // destroyed shader is what remains to be refused.
    const ztDESCRIPTION block = {.firstMember = -1, .nextBlock = -1, .prevBlock = -1};
    const uint32_t version[2] = {};
    const char* const varying = "o";
    // The calls are stored as functions and run later one at a time, so that each has its own
    // captured console and its own report to check.
    const std::function<ztSTATUS()> calls[] = {
        [&] { return ztSHADER_AddUniform(s, "u", ztTYPE_FLOAT_X4, 1, kHigh, &uniform); },
        [&] { return ztSHADER_GetUniformByName(s, "u", 1, &uniform); },
        [&] { return ztSHADER_AddAttribute(s, "a", ztTYPE_FLOAT_X4, 1, 0, 0, kHigh, nullptr); },
        [&] { return ztSHADER_AddOutput(s, "o", ztTYPE_FLOAT_X4, 1, 1, kHigh); },
        [&] { return ztSHADER_AddOpcode(s, ztSL_MOV, 1, 1, ztSL_FLOAT, kHigh, 0); },
        [&] { return ztSHADER_AddOpcodeConditional(s, ztSL_JMP, ztSL_ALWAYS, 1, 0); },
        [&] { return ztSHADER_AddLabel(s, 1); },
        [&] { return ztSHADER_AddFunction(s, "f", nullptr); },
        [&] { return ztSHADER_AddUniformBlock(s, "b", &block, 0, -1, 1, nullptr); },
        [&] { return ztSHADER_AddStorageBlock(s, "b", &block, 0, nullptr); },
        [&] { return ztSHADER_AddVariable(s, "v", ztTYPE_FLOAT, 1, 1); },
        [&] { return ztSHADER_SetTransformFeedbackVarying(s, 1, &varying, 0); },
        [&] { return ztSHADER_SetCompilerVersion(s, version); },
        [&] { return ztSHADER_SetFlag(s, 1); },
        [&] { return ztSHADER_LoadKernel(s, "k"); },
        [&] { return ztSHADER_DynamicPatch(s, nullptr); },
    };
    for (const auto& call : calls) {
        hepTestCaptureConsole();
        EXPECT_EQ(call(), ztSTATUS_INVALID_ARGUMENT);
        EXPECT_EQ(faultOfReport(hepTestTakeConsole(), ztSTATUS_INVALID_ARGUMENT,
                                "has already been destroyed"),
                  "");
    }
    // This call returns the number of a temp and no status, so 0 is its answer on failure.
    EXPECT_EQ(ztSHADER_NewTempRegs(s, 1, ztTYPE_FLOAT), 0);
}

// Whoever goes on after a failure has one.
TEST(LegacyBuilder, ANullShaderIsAnInvalidArgument) {
    const uint32_t words[2] = {};
    // The first call has a good type but nowhere to put the shader; the others get null for the
    // shader. The calls have all been made by the time the loop compares the first status.
    for (const ztSTATUS status :
         {ztSHADER_Construct(ztSHADER_TYPE_VERTEX, nullptr),
          ztSHADER_SetCompilerVersion(nullptr, words),
          ztSHADER_AddAttribute(nullptr, "a", ztTYPE_FLOAT, 1, 0, 0, kHigh, nullptr),
          ztSHADER_AddUniform(nullptr, "u", ztTYPE_FLOAT, 1, kHigh, nullptr),
          ztSHADER_AddOutput(nullptr, "o", ztTYPE_FLOAT, 1, 1, kHigh),
          ztSHADER_AddFunction(nullptr, "f", nullptr), ztSHADER_BeginFunction(nullptr, nullptr),
          ztSHADER_AddOpcode(nullptr, ztSL_MOV, 1, 1, ztSL_FLOAT, kHigh, 0),
          ztSHADER_AddOpcodeConditional(nullptr, ztSL_JMP, ztSL_ALWAYS, 1, 0),
          ztSHADER_AddSourceConstant(nullptr, 1), ztSHADER_AddLabel(nullptr, 1),
          ztSHADER_Pack(nullptr), ztInitGLSLCaps(nullptr)})
        EXPECT_EQ(status, ztSTATUS_INVALID_ARGUMENT);
    EXPECT_EQ(ztSHADER_NewTempRegs(nullptr, 1, ztTYPE_FLOAT), 0);
}

TEST(LegacyFunctions, KeepTheirLabelsApartAndAreFoundByTheirCode) {
    const LegacyShaderPtr shader = parseLegacy("vertex\nfunction f()\nfunction g() {\nRET\n}");
    ztFUNCTION* found;
    // f has no body and so no first instruction. The RET at 0 belongs to g, and f must not be
    // found in its stead although it comes first.
    require(ztSHADER_GetFunctionByHeadIndex(shader.get(), 0, &found));
    EXPECT_STREQ(found->name, "g");
    EXPECT_EQ(ztSHADER_DeleteFunction(shader.get(), nullptr), ztSTATUS_UNBOUND_REFERENCE);
    require(ztSHADER_DeleteFunction(shader.get(), shader->functions[0]));
    require(ztSHADER_AddFunction(shader.get(), "h", &found));
    // f and g had 0xffffffff and 0xfffffffe, so h gets 0xfffffffd. If the label followed from the
    // number of functions left after the deletion, h would get the one that g still holds.
    EXPECT_EQ(found->label, 0xfffffffd);
    int32_t start, end;
    // The one instruction belongs to g. Main has no code, which is answered with success and a
    // start of -1.
    require(ztSHADER_FindMainCodeRange(shader.get(), &start, &end));
    EXPECT_EQ(start, -1);
}

// A property of one function has to reach its callers at any depth, whatever the order in which
// they are written: here each caller stands before the function it calls.
TEST(LegacyFunctions, RecursionAndSamplersAreHandedUpToTheCallers) {
    const std::string functions = R"(
        function top() {
            CALL middle
            CALL middle
        }
        function middle() {
            CALL leaf
        }
        function leaf() {
            TEXLD t1, sampler(0), t2
        }
        function reaches() {
            CALL ping
        }
        function ping() {
            CALL pong
        }
        function pong() {
            CALL ping
        }
    )";
    for (const std::string head : {"vertex", "vertex unpacked"}) {
        const LegacyShaderPtr shader = parseLegacy(head + functions + "CALL top");
        // Recursive functions in the shader are no error as long as main does not come to them.
        // Here main calls top, which leads to leaf alone.
        EXPECT_EQ(ztSHADER_AnalyzeFunctions(shader.get(), true), ztSTATUS_OK);
        for (uint32_t i = 0; i < 6; ++i) {
            // The functions are numbered as written: top, middle and leaf are 0 to 2; reaches,
            // ping and pong are 3 to 5. 'reaches' is in no cycle itself but calls into one, and is
            // marked as well.
            EXPECT_EQ(shader->functions[i]->recursive, i >= 3) << i;
            EXPECT_EQ(shader->functions[i]->flags == ztFUNCTION_FLAG_USES_SAMPLER, i < 3) << i;
        }
        // The same functions, but now main calls 'reaches' and so enters the cycle of ping and
        // pong. The analysis must fail.
        EXPECT_EQ(
            ztSHADER_AnalyzeFunctions(parseLegacy(head + functions + "CALL reaches").get(), true),
            ztSTATUS_RECURSION);
    }
}

TEST(LegacyTemps, TheWalkNamesEachWithItsRole) {
    // A use is written as its role (r read, w written, n neither), the temp, and a hexadecimal
    // mask with x=1, y=2, z=4, w=8. In the ADD, t3.wzyx under .xy reads w and z, 8 + 4 = c. DP3
    // reads three components though it writes one, so t3.yyyw gives 2. STORE reads its target, as
    // that holds the value. COPY moves 40 bytes, which take three registers of 16.
    const std::pair<const char*, const char*> cases[] = {
        {"ADD t1[i2.z].xy, t3.wzyx, uniform(0+i4.y)", "r3:c r4:2 r2:4 w1:3 "},
        {"DP3 t1.x, t2, t3.yyyw", "r2:7 r3:2 w1:1 "},
        {"STORE i1.xz, u2.x, 4", "r2:1 r1:5 "},
        {"STORE1 i1.x, u2.x, i3.y", "r2:1 r3:2 n1:1 "},
        {"JMP.L 7, t2.y, 1.0", "r2:2 "},
        {"COPY t1.x, t5, 40u", "r5:f*3 w1:f*3 "},
    };
    for (const auto& [text, expected] : cases) {
        std::ostringstream uses;
        const LegacyShaderPtr shader = parseLegacy(std::string("vertex\n") + text);
        // The order is part of the expectation: sources come first, each before its index, then
        // the index of the target, and the target last.
        for (const sl::TempUse& use : sl::tempsOf(shader->code[0]))
            uses << (use.isWritten() ? 'w'
                     : use.isRead()  ? 'r'
                                     : 'n')
                 << use.temp << ':' << std::hex << +use.components
                 << (use.count > 1 ? "*" + std::to_string(use.count) : "") << ' ';
        EXPECT_EQ(uses.str(), expected) << text;
    }
}

TEST(LegacyInsert, TheFlagsSayWhoComesToTheNewCode) {
    // CALL is instruction 0 and the jump to 'end' is 1. 'end', 'top' and the start of f all fall
    // on instruction 2, so one insertion has to treat three kinds of arrivals differently.
    const std::string text = R"(
        CALL f
        JMP end
        end:
        function f() {
          top:
            JMP.Z top, t1.x
            RET
        })";
    // Three NOPs go in at 2, and the old instruction 2 moves to 5. A target of 2 thus enters the
    // new code and 5 passes it. With jumps alone entering, the loop inside f still goes to 5: f
    // then begins at 5, and the NOPs lie outside it.
    const struct {
        uint32_t jumpsEnter, callsEnter, call, mainJump, loop, start;
    } cases[] = {{0, 0, 5, 5, 5, 5}, {1, 0, 5, 2, 5, 5}, {0, 1, 2, 5, 5, 2}, {1, 1, 2, 2, 2, 2}};
    for (const auto& [jumpsEnter, callsEnter, call, mainJump, loop, start] : cases) {
        const LegacyShaderPtr shader = parseLegacy("vertex" + text);
        require(ztSHADER_InsertNOP2BeforeCode(shader.get(), 2, 3, jumpsEnter, callsEnter));
        EXPECT_EQ(shader->code[0].target.index, call);
        EXPECT_EQ(shader->code[1].target.index, mainJump);
        EXPECT_EQ(shader->code[5].target.index, loop);
        EXPECT_EQ(shader->functions[0]->codeStart, start);
        // f had two instructions, 2 and 3, and ended at 4. Whether or not it takes in the NOPs at
        // its head, its end moves by three to 7.
        EXPECT_EQ(sl::codeEndOf(shader->functions[0]), 7);
    }
}

// A driver finds a kernel by its first instruction.
TEST(LegacyInsert, AKernelBeginsWithWhatIsPutInFrontOfIt) {
    const LegacyShaderPtr shader =
        parseLegacy("kernels\nkernel k() {\nNOP\nRET\n}\nkernel l() {\nMOV t1, t2\nRET\n}");
    // l begins at 2, behind the NOP and RET of k. Unlike a plain function it keeps that start even
    // when calls are not to enter the new code.
    for (const uint32_t callsEnter : {0, 1}) {
        const uint32_t start = shader->kernelFunctions[1]->function.codeStart;
        require(ztSHADER_InsertNOP2BeforeCode(shader.get(), start, 2, false, callsEnter));
        EXPECT_EQ(shader->kernelFunctions[1]->function.codeStart, start);
        // Each round puts two NOPs in front, so the MOV stands at 2 + 2 = 4 after the first and at
        // 6 after the second.
        EXPECT_EQ(shader->code[start + 2 + 2 * callsEnter].opcode, ztSL_MOV);
    }
}

// What a label's user has become since goes its own way.
TEST(LegacyInsert, ALabelForgetsTheInstructionsThatNoLongerNameIt) {
    const LegacyShaderPtr shader =
        parseLegacy("vertex unpacked\nJMP end\nJMP end\nMOV t7, t2\nend:\nMOV t3, t4");
    // The first jump is overwritten with the MOV to t7, but nothing tells the label. Its record of
    // who jumps to it is now out of date.
    shader->code[0] = shader->code[2];
    require(ztSHADER_InsertNOP2BeforeCode(shader.get(), 3, 2, true, false));
    require(ztSHADER_Pack(shader.get()));
    // Had the stale record been followed, the target register 7 of the MOV would have been
    // replaced by the label's place. The real jump goes to 3, where the new NOPs begin, because
    // jumps were to enter them.
    EXPECT_EQ(shader->code[0].target.index, 7);
    EXPECT_EQ(shader->code[1].target.index, 3);
    // Inserting before -1 succeeds and adds nothing: the count stays at 6, the four instructions
    // and the two NOPs from before.
    require(ztSHADER_InsertNOP2BeforeCode(shader.get(), -1, 2, true, false));
    EXPECT_EQ(shader->codeCount, 6);
}

// Each instruction is known by its source location.
std::map<uint32_t, const ztFUNCTION*> ownersOf(const ztSHADER* shader) {
    sl::CodeOwners owners;
    require(owners.build(shader));
    std::map<uint32_t, const ztFUNCTION*> result;
    // Entries are keyed by source location, not by position, so two maps can be compared across an
    // insertion. Instructions without a location are left out, as inserted NOPs would otherwise
    // appear in the second map.
    for (uint32_t i = 0; i < shader->lastInstruction; ++i)
        if (shader->code[i].srcLoc) result[shader->code[i].srcLoc] = owners.at(i);
    return result;
}

// Lists the first instruction of each group, stepping from the end of one to the next. These are
// the places where code may be put in without tearing apart instructions that work together.
std::vector<uint32_t> groupStarts(const ztSHADER* shader) {
    std::vector<uint32_t> starts;
    for (uint32_t i = 0; i < shader->lastInstruction; i = sl::groupEnd(codeOf(shader), i))
        starts.push_back(i);
    return starts;
}

TEST(LegacyGroups, ReachOverWhatMayStandInThem) {
    // The numbers are the starts of the groups. Two CMADs make a pair, but a CMAD followed by a
    // CMADCJ does not; four CMADCJs make two pairs. In the second case a LOAD may stand between
    // BITRANGE and BITEXTRACT without ending the group.
    const std::pair<std::string, std::vector<uint32_t>> cases[] = {
        {"TEXLOD s, 1.0\nTEXGATHER s, 0\nTEXLD t1, s, t2", {0, 3}},
        {"BITRANGE i2.x, 1, 2\nLOAD i3.x, u4.x, 0\nBITEXTRACT i1.x, i3.x, i5.x", {0, 3}},
        {"ARCTRIG0 t3.x, t2.x\nARCTRIG1 t1.x, t2.x", {0, 2}},
        {"CMAD t1, t2, t3\nCMAD t1, t4", {0, 2}},
        {"CMAD t1, t2, t3\nCMADCJ t1, t4", {0, 1, 2}},
        {"CMADCJ t1, t2, t3\nCMADCJ t1, t4\nCMADCJ t1, t2, t3\nCMADCJ t1, t4", {0, 2, 4}},
        {"PARAM_CHAIN t1, t2, t3\nINTRINSIC t1, 1, t4", {0, 2}},
    };
    for (const auto& [code, starts] : cases) {
        // The MOV at the end is a group by itself. Its start shows where the group before it
        // stopped, which a shader ending with that group could not show.
        const LegacyShaderPtr shader =
            parseLegacy("fragment\nuniform sampler2D s\n" + code + "\nMOV t1, t2");
        EXPECT_EQ(groupStarts(shader.get()), starts) << code;
    }
}

TEST(LegacyInsert, RandomGapsChangeNeitherResultsNorOwners) {
    useChip();
    for (const uint32_t seed : seeds(30)) {
        std::mt19937 random(seed);
        const LegacyShaderPtr shader =
            makeRandomLegacy(seed, {.type = 1 + seed % 4, .isPacked = seed % 3 != 0});
        // Numbering starts at 1 because ownersOf takes 0 for having no location.
        for (uint32_t i = 0; i < shader->lastInstruction; ++i) shader->code[i].srcLoc = i + 1;
        const auto owners = ownersOf(shader.get());
        const auto insert = [&] {
            for (uint32_t round = 0; round < 30; ++round) {
                // The starts are found anew in each round, since the insertion before has moved
                // the code.
                const std::vector<uint32_t> starts = groupStarts(shader.get());
                // The two lowest bits of the round serve as the flags, so each combination of
                // entering jumps and calls comes up within four rounds.
                require(ztSHADER_InsertNOP2BeforeCode(shader.get(),
                                                      starts[random() % starts.size()],
                                                      1 + random() % 3, round & 1, round & 2));
            }
        };
        ASSERT_EQ(keepsBehaviour(shader.get(), insert, 2), "") << seed;
        // An insertion may move code but must not hand an instruction to another function, which
        // the results alone might not reveal.
        ASSERT_EQ(ownersOf(shader.get()), owners) << seed;
    }
}

// Whoever came to an instruction and missed the new code before it would lose the value.
TEST(LegacyEmitter, CodeBeforeAndAfterAnInstructionRunsWithIt) {
    useChip();
    for (const uint32_t seed : seeds(30)) {
        const LegacyShaderPtr shader =
            makeRandomLegacy(seed, {.type = 1 + seed % 4, .isPacked = seed % 3 != 0});
        const auto detour = [&] {
            sl::Emitter code(shader.get());
            // The indices are those of the unedited code and stay valid through the loop, because
            // the emitter holds its additions back until finish().
            for (const uint32_t index : groupStarts(shader.get())) {
                ztSL_INSTRUCTION& inst = shader->code[index];
                // Instructions that do not work component by component are passed over, as their
                // source could not be computed under the target's mask. So are groups, whose
                // members must stay together.
                if (!sl::hasFlag(inst, sl::kPerComponent) ||
                    sl::groupEnd(codeOf(shader.get()), index) > index + 1)
                    continue;
                const sl::Target target = sl::targetOf(inst);
                const uint32_t over = code.before(index).newLabel();
                // The jump skips a MOV that would set the target to zero. If the jump or its label
                // ended up in the wrong place, the results could change.
                code.jump(over);
                code.mov(target, sl::constant(0, target.format));
                code.define(over);
                // The first source now comes from a temp that is filled just before the
                // instruction. A jump that reached the instruction without passing the new code
                // would read a value that was never put there.
                sl::setSource(inst, 0,
                              code.compute(ztSL_MOV, target.enable, sl::sourceOf(inst, 0)));
                // The next step replaces the target by number alone, which does not do for a
                // target with an index or an offset.
                if (target.isIndexed() || target.offset()) continue;
                // The result goes to a new temp first. This has to precede the line below, which
                // reads the instruction's target as it is by then.
                inst.target.index = code.newTemp(target.format, target.enable).number();
                // Copies the result on to the old register, which 'target' still names because it
                // was taken before the change. The condition is set to always, as it belonged to
                // the instruction and not to the copy.
                code.after(index).mov(target.when(ztSL_ALWAYS), sl::targetOf(inst).read());
            }
            require(code.finish());
            // The additions bring labels with them, and packing turns those into instruction
            // numbers.
            require(ztSHADER_Pack(shader.get()));
        };
        ASSERT_EQ(keepsBehaviour(shader.get(), detour, 2), "") << seed;
    }
}

TEST(LegacyMove, AStretchOfMainJoinsTheNext) {
    useChip();
    for (const std::string head : {"vertex", "vertex unpacked"}) {
        // The stretch is 0 to 4, the body of next is 5 and 6, and the loop begins at 7. The label
        // 'started' stands right behind the stretch, so the jump to it must end up at the loop and
        // not in the body of the function. 'over' lies inside and has to move along.
        const LegacyShaderPtr shader = parseLegacy(head + R"(
            attribute int n
            output int count = i1
            MOV i1.x, 0
            JMP.L started, n.x, 0
            JMP.G over, n.x, 20
            MOV i1.x, -5
          over:
            MOV i3.x, 0
          started:
            function next(in i1.x, out i2.x) {
                ADD i2.x, i1.x, 2
                RET
            }
          loop:
            CALL next
            MOV i1.x, i2.x
            JMP.L loop, i1.x, 9)");
        const auto move = [&] { require(ztSHADER_MoveCodeListBeforeCode(shader.get(), 7, 0, 4)); };
        EXPECT_EQ(keepsBehaviour(shader.get(), move, 12), "");
        // The old places are filled with NOPs and not removed.
        EXPECT_EQ(shader->code[0].opcode, ztSL_NOP);
    }
}

// Here the stretch moves towards the front, and main has a loop behind it whose label must keep
// its instruction.
TEST(LegacyMove, GoesForwardToo) {
    useChip();
    for (const std::string head : {"vertex", "vertex unpacked"}) {
        const LegacyShaderPtr shader = parseLegacy(head + R"(
            attribute int n
            output int count = i1
            MOV i1.x, 0
            MOV i3.x, 5
            MOV i4.x, n.x
          loop:
            ADD i5.x, i1.x, i3.x
            MOV i1.x, i5.x
            JMP.L loop, i1.x, i4.x)");
        // Puts instructions 1 and 2 before 0. None of the three uses what another sets, so their
        // order may change.
        const auto move = [&] { require(ztSHADER_MoveCodeListBeforeCode(shader.get(), 0, 1, 2)); };
        EXPECT_EQ(keepsBehaviour(shader.get(), move, 4), "");
        // The MOV to i4 was instruction 2 and is now 1, so the stretch has kept its own order.
        EXPECT_EQ(shader->code[1].target.index, 4);
        // What is refused, in turn: a stretch that ends before it begins, one that reaches past
        // the code, a destination past the code, and a destination inside the stretch.
        for (const auto& [destination, first, last] :
             {std::array{0, 2, 1}, {0, 2, 8}, {9, 1, 2}, {2, 1, 2}})
            EXPECT_EQ(ztSHADER_MoveCodeListBeforeCode(shader.get(), destination, first, last),
                      ztSTATUS_INVALID_ARGUMENT);
    }
}

// Jumps to the label come from inside the stretch and from outside. None may run what it skips, nor
// skip what the stretch leads to.
TEST(LegacyMove, AJumpToTheEndOfTheStretchFollowsIt) {
    useChip();
    // In the first case instructions 3 and 4 go behind the 'MOV i2.x, n.x' at the label. The jump
    // from outside must still reach that MOV, or i2 stays 0. The jump inside must now go on to the
    // ADD; sent back to the MOV it would loop. The sum has to stay 9 for n = 9, 5 for n = 5 and 8
    // for n = 1.
    const struct {
        const char* code;
        uint32_t destination, first, last;
    } cases[] = {
        {R"(
            MOV i2.x, 0
            MOV i3.x, 0
            JMP.G end, n.x, 8
            JMP.G end, n.x, 2
            MOV i3.x, 7
          end:
            MOV i2.x, n.x
            ADD i1.x, i2.x, i3.x)",
         6, 3, 4},
        {R"(
            MOV i2.x, 0
            MOV i3.x, 0
            JMP.G end, n.x, 8
            MOV i2.x, 5
            JMP.G end, n.x, 2
            MOV i3.x, 7
          end:
            ADD i1.x, i2.x, i3.x)",
         3, 4, 5},
    };
    for (const std::string head : {"vertex", "vertex unpacked"})
        for (const auto& move : cases) {
            // In the second case instructions 4 and 5 go before 'MOV i2.x, 5'. The jump from
            // outside must still pass both, while the one inside must now run that MOV before the
            // ADD. The sums to keep are 0 for n = 9, 5 for n = 5 and 12 for n = 1.
            const LegacyShaderPtr shader =
                parseLegacy(head + "\nattribute int n\noutput int sum = i1\n" + move.code);
            const auto makeMove = [&] {
                require(ztSHADER_MoveCodeListBeforeCode(shader.get(), move.destination, move.first,
                                                        move.last));
            };
            EXPECT_EQ(keepsBehaviour(shader.get(), makeMove, 12), "") << head << move.code;
        }
}

}  // namespace
