// Without the full linker a shader goes to NUR, through the passes, and back, and must compute what
// it did before.
#include <gmock/gmock.h>

#include "bed/legacy/program.h"
#include "bed/legacy/random.h"
#include "bed/nur/passes.h"
#include "bed/nur/text/shader_text.h"
#include "bed/seeds.h"
#include "hep_test.h"
#include "hwpass/variables.h"
#include "hwpass/walks.h"
#include "legacy/convert/converted.h"
#include "legacy/convert/idioms.h"
#include "legacy/link/bridge.h"
#include "nur/emitter.h"
#include "nur/symbol/builtin_names.h"
#include "nur/views.h"
#include "tzc/legacy/merge.h"

namespace {

// Checks the round trip of a legacy shader into NUR and back by running the code rather than by
// matching its text, with a few exceptions. Conversion back writes into the shader it started
// from, so a test records the old behaviour, or evaluates the NUR, before it converts back. Tests
// that only send a shader round use comesBackRight; those that need code no legacy instruction
// yields edit the NUR with an Emitter and take the NUR's own result as the expected one. The chip
// and the level are set up apart from the shader, so useOlderChip comes before the conversion: it
// selects the named chip and then sets the level to ztNURCG_NUR.
TZC_HW_CONFIG useOlderChip(const std::string& name) {
    const TZC_HW_CONFIG chip = useChip(name);
    useLevel(ztNURCG_NUR);
    return chip;
}

// Returns an empty string on success and otherwise text that tells which step went wrong, so
// callers compare with "" and get the reason printed. The shader is overwritten on the way, so a
// second check needs a freshly made one.
std::string comesBackRight(ztSHADER* shader, const TZC_HW_CONFIG& chip, const char* options) {
    // Must come first: after the conversion back the original code is gone from the shader and
    // nothing is left to compare with.
    const Behaviour before = behaviourOf(shader, 2);
    const Converted converted(shader);
    if (converted.status) return "status " + std::to_string(converted.status);
    // Null and "" differ here: null skips the compiler, so the two conversions are tested alone,
    // while "" runs it without extra options on the same NUR that is then converted back.
    if (options) {
        Compiler compiler(converted.nur, chip, 0, options);
        if (std::string wrong = compiler.compileToCode(); !wrong.empty()) return wrong;
    }
    // The NUR is dumped only for a failed conversion, as the shader may then hold nothing that
    // shows the cause.
    if (const ztSTATUS status = tzcConvertNurShader2ZtShader(shader, converted.nur, 0))
        return "back: status " + std::to_string(status) + "\n" + dumpShader(converted.nur);
    return difference(before, shader);
}

// Kernels are left out on chips without the integer feature, and there the other types are
// generated without integers. A seed divisible by 4 adds "-IL:on": seed 8 gets it, seed 9 runs
// with "".
TEST(ConvertFromNur, RandomShadersComputeTheSame) {
    for (const char* name : {"basic", "es3", "unified"})
        for (uint32_t type : {ztSHADER_TYPE_VERTEX, ztSHADER_TYPE_FRAGMENT, ztSHADER_TYPE_CL})
            for (uint32_t seed : seeds(4)) {
                const TZC_HW_CONFIG chip = useOlderChip(name);
                const bool integers = tzcHW_HasFeature(&chip, TZC_HW_INTEGER);
                if (type == ztSHADER_TYPE_CL && !integers) continue;
                const LegacyShaderPtr shader =
                    makeRandomLegacy(seed, {.instCount = 40, .type = type, .integers = integers});
                EXPECT_EQ(comesBackRight(shader.get(), chip, seed % 4 ? "" : "-IL:on"), "")
                    << name << " type " << type << " seed " << seed;
            }
}

// The evaluator indexes variables, which an allocated array is not.
TEST(ConvertFromNur, AllocatedRegistersAreTheTemps) {
    for (uint32_t type : {ztSHADER_TYPE_VERTEX, ztSHADER_TYPE_FRAGMENT})
        for (uint32_t seed : seeds(3)) {
            // The generator is told to make no arrays, because with "-RA:on" the registers that
            // come back are allocated ones, and an array would no longer be a variable that can be
            // indexed.
            const TZC_HW_CONFIG chip = useOlderChip("es3");
            const LegacyShaderPtr shader =
                makeRandomLegacy(seed, {.instCount = 40, .type = type, .arrays = false});
            EXPECT_EQ(comesBackRight(shader.get(), chip, "-RA:on"), "")
                << "type " << type << " seed " << seed;
            // Equal results alone would not show that the allocation came back with the code, so
            // the flag on the rewritten shader is checked too.
            EXPECT_TRUE(shader->flags & ztSHADER_FLAG_HW_REGISTERS);
        }
}

// v[2] starts at t2 and so also covers t3. The MUL therefore writes v[1], which the ADD reads
// again to make v[0]: one register is an output element and a temp at once, and allocation has to
// keep both uses together. The matrix input is read by element in the same way.
TEST(ConvertFromNur, ElementsOfInputsAndOutputsKeepTheirAllocatedRegisters) {
    const TZC_HW_CONFIG chip = useOlderChip("es3");
    const LegacyShaderPtr shader = parseLegacy(R"(vertex
        attribute float4 place
        attribute matrix2x4 pair
        output float4 gl_Position = t1
        output float4 v[2] = t2
        MUL t3, pair[1], place
        MOV t1, place.wzyx
        ADD t2, pair[0], t3)");
    EXPECT_EQ(comesBackRight(shader.get(), chip, "-RA:on"), "");
}

// The index is numbers.x & 1, so it is 0 or 1 whatever the input, and its value is known only at
// run time. That keeps the access from being folded to one fixed texture.
TEST(ConvertFromNur, TexturesAreIndexedByAnAddressRegister) {
    const TZC_HW_CONFIG chip = useOlderChip("es3");
    const LegacyShaderPtr shader =
        parseLegacy(kHead + "AND_BITWISE i2.x, numbers.x, 1\n TEXLD t1, several[i2.x], color.xy");
    EXPECT_EQ(comesBackRight(shader.get(), chip, "-RA:on"), "");
}

// unread[3] is declared ahead of the samplers that follow it. If one side counted those three and
// the other did not, the later samplers would be off by three, and the shader would read the wrong
// textures. Both levels have to agree on the numbers.
TEST(ConvertFromNur, SamplersInTempsGetTheNumbersOfTheGenerator) {
    const std::string fragment = R"(fragment
        uniform sampler2D unread[3]
        uniform sampler2D several[2]
        uniform sampler2D plain
        uniform float4 color
        uniform int4 numbers
        output float4 result = t1)" +
                                 std::string(kSamplerArgument);
    // The least vertex stage that makes a pair to link; it passes on nothing but the position.
    const std::string vertex =
        "vertex\n attribute float4 place\n output float4 gl_Position = t1\n MOV t1, place";
    for (const uint32_t level : {ztNURCG_NUR, ztNURCG_FULL_LINKER})
        EXPECT_EQ(legacyLinksRight({vertex, fragment},
                                   {.level = level, .withFlags = ztLINK_NO_INLINE, .runs = 1}),
                  "");
}

TEST(ConvertFromNur, StagesThatAreLinkedTogetherStillFit) {
    useOlderChip("es3");
    // near and far leave in t2 and t3, and the built-in input sits in t4, read as the integer i4.
    // near holds the vertex number in both components, and far is place.zw * 2, so swapped outputs
    // give different values.
    const LegacyShaderPtr vertex = parseLegacy(R"(vertex
        attribute float4 place
        variable int gl_VertexID = t4
        output float4 gl_Position = t1
        output float2 near = t2
        output float2 far = t3
        MOV t1, place
        I2F t2.xy, i4.x
        MUL t3.xy, place.zw, 2.0)");
    // The swizzles cross components on purpose to expose a mix-up: t1.z is far.y + 1.5 and t1.w is
    // far.x + 2.5. With far = (4, 6), the last two components are 7.5 and 6.5.
    const LegacyShaderPtr fragment = parseLegacy(R"(fragment
        attribute float2 near
        attribute float2 far
        output float4 gl_Color = t1
        MOV t2.x, 1.5
        MOV t2.y, 2.5
        MUL t1.xy, near, t2
        ADD t1.zw, far.xxyx, t2.xxxy)");
    // Both stages are recorded before the link, since linking replaces the code of each in place.
    const Behaviour before[] = {behaviourOf(vertex.get()), behaviourOf(fragment.get())};
    // Zeroed first, so the stages that are not set below stay null.
    tzc::tree::Stages stages = {};
    stages[tzc::tree::kVertex] = vertex.get();
    stages[tzc::tree::kFragment] = fragment.get();
    // Has to exist before the link starts, so that it can name the pass that failed and hold any
    // complaint raised on the way.
    const PassChecker checker;
    ASSERT_EQ(_ztLinkThroughNUR(stages, false, 0, nullptr), ztSTATUS_OK) << checker.failedPass;
    EXPECT_EQ(checker.complaint, "");
    EXPECT_EQ(difference(before[0], vertex.get()), "");
    EXPECT_EQ(difference(before[1], fragment.get()), "");
}

// Two words go into group memory at 8 and 12 and are read back in the other order. u5 comes from 8
// + 4 and holds numbers.y, u6 comes from 8 and holds numbers.x, so out receives the pair swapped.
// The last word ends at byte 16, within the 32 that the kernel declares.
TEST(ConvertFromNur, AKernelKeepsTheMemoryOfItsGroup) {
    const TZC_HW_CONFIG chip = useOlderChip("es3");
    const LegacyShaderPtr shader = parseLegacy(R"(kernels
        kernel k(global out = u8.x, uint4 numbers = u9) size(1, 1, 1) shared(32) {
            MOV u2.x, 8
            STORE_L u0.x, u2.x, u9.x
            ADD u3.x, u2.x, 4
            STORE_L u0.x, u3.x, u9.y
            LOAD_L u5.x, u2.x, 4
            LOAD_L u6.x, u2.x, 0
            STORE u5.x, u8.x, 0u
            STORE u6.x, u8.x, 4u
            RET
        })");
    // A kernel has to be chosen by name before the shader can be run or converted as one.
    ASSERT_EQ(ztSHADER_LoadKernel(shader.get(), "k"), ztSTATUS_OK);
    EXPECT_EQ(comesBackRight(shader.get(), chip, nullptr), "");
}

// A refused conversion must not leave a half-written shader behind: the caller gets an error and
// still holds code that computes what it did.
TEST(ConvertFromNur, WhatHasNoFormLeavesTheCodeAlone) {
    useOlderChip("es3");
    const LegacyShaderPtr shader = parseLegacy(kHead + "ADD t1, color, table[0]");
    const Behaviour before = behaviourOf(shader.get());
    const Converted converted(shader.get());
    // Only the opcode of the ADD is replaced, so the NUR is otherwise what the conversion made and
    // the refusal can come from nothing else.
    tzc::firstInst(converted.nur->mainFunction)->opcode = NUR_OP_NEXTAFTER;
    EXPECT_EQ(tzcConvertNurShader2ZtShader(shader.get(), converted.nur, 0),
              ztSTATUS_INVALID_ARGUMENT);
    EXPECT_EQ(difference(before, shader.get()), "");
}

// Round n lets n allocations of the conversion back succeed and fails the next, so each one in
// turn is the one that fails. The same seed makes the same shader again in each round. The loop
// stops at the first status other than out of memory, and that has to be success.
TEST(ConvertFromNur, EachAllocationMayFail) {
    useOlderChip("es3");
    ztSTATUS status = ztSTATUS_OUT_OF_MEMORY;
    for (uint64_t successes = 0; status == ztSTATUS_OUT_OF_MEMORY; ++successes) {
        hepTestFailAllocationsAfter(kHepNeverFail / 2);  // not noted: builds differ in the rounds
        const LegacyShaderPtr shader = makeRandomLegacy(1, {.instCount = 30});
        const Converted converted(shader.get());
        // The limit is set only now, after the shader and its NUR are built, so that the count
        // covers the conversion back alone.
        hepTestFailAllocationsAfter(successes);
        status = tzcConvertNurShader2ZtShader(shader.get(), converted.nur, 0);
        // Lifted at once, so that neither clean-up nor the next round runs under the small limit.
        hepTestFailAllocationsAfter(kHepNeverFail);
    }
    EXPECT_EQ(status, ztSTATUS_OK);
}

// What passes may make, and no ztSL instruction becomes by itself.
TEST(ConvertFromNur, ExpansionsComputeWhatNurDoes) {
    // A case written with an opcode alone has condition 0.
    struct Case {
        uint32_t opcode, condition;
    };
    // Indexed by isInteger: the first list is for floats, the second for integers.
    std::vector<Case> cases[] = {
        {{NUR_OP_MAD}, {NUR_OP_MIX}, {NUR_OP_FMA}},
        {{NUR_OP_MAD}, {NUR_OP_MADSAT}, {NUR_OP_IMADLO0}, {NUR_OP_IMADHI0}}};
    // Five opcodes with seven shared conditions and one of their own type add 40 cases to each
    // list, which makes 43 for floats and 44 for integers.
    for (const uint32_t opcode :
         {NUR_OP_CMOV, NUR_OP_CMP, NUR_OP_SELECT, NUR_OP_SET, NUR_OP_COMPARE}) {
        for (const uint32_t condition : {NUR_COND_NONE, NUR_COND_LT, NUR_COND_NE, NUR_COND_GEZ,
                                         NUR_COND_NOT, NUR_COND_ANYMSB, NUR_COND_SELMSB})
            for (std::vector<Case>& some : cases) some.push_back({opcode, condition});
        cases[false].push_back({opcode, NUR_COND_NAN});
        cases[true].push_back({opcode, NUR_COND_XOR});
    }
    const std::vector<Case> saturating = {{NUR_OP_ADD}, {NUR_OP_SUB}, {NUR_OP_MUL}};
    useOlderChip("es3");
    // Floats run the whole list with and without saturation. Integers with saturation run only the
    // three opcodes in saturating; the choice below relies on NUR_DSTMOD_NONE being zero.
    for (const auto& [isInteger, modifier] : {std::pair(false, NUR_DSTMOD_NONE),
                                              {false, NUR_DSTMOD_SAT},
                                              {true, NUR_DSTMOD_NONE},
                                              {true, NUR_DSTMOD_SAT}})
        for (const auto& [opcode, condition] :
             isInteger&& modifier ? saturating : cases[isInteger]) {
            // Three instructions give the inserted code its place: the second fills the register
            // that it works on, and the third carries the result to t1, where it can be seen. For
            // integers i3 is (numbers & 3) - 1, from -1 to 2, so negative, zero and positive
            // values can occur.
            const LegacyShaderPtr shader = parseLegacy(
                kHead + (isInteger ? "AND_BITWISE i2, numbers, 3\n SUB i3, i2, 1\n I2F t1, i3"
                                   : "MOV t2, color\n SUB t3, t2, table[0]\n MOV t1, t3"));
            const Converted converted(shader.get());
            NUR_Inst* second = tzc::firstInst(converted.nur->mainFunction)->next;
            tzc::Emitter code = tzc::Emitter::after(second);
            const tzc::Value own(second->dest->symbol, second->dest->typeId);
            // Read as floats these are 1, 0, 0, -2. The swizzle wxyx turns them into -2, 1, 0, 1,
            // so the operand carries a swizzle as well as a modifier, and the components that are
            // compared differ in sign and include zero.
            const uint32_t bits[] = {isInteger ? 1 : 0x3f800000u, 0, 0, isInteger ? 2 : 0xc0000000};
            tzc::Value constant = code.constant(own.typeId(), bits).swizzled("wxyx");
            // The condition's number serves only to vary the modifiers. For floats, remainder 1
            // gives 2, -1, -0, -1 and remainder 2 gives -2, -1, -0, -1.
            if (condition % 3 == 1) constant = constant.negated();
            if (condition % 3 == 2) constant = constant.absolute().negated();
            // The register is source and destination at once, shifted by one: x is made from y,
            // and w from x. An expansion that writes x before it has read it for w computes
            // something else. Component y is masked out and must keep its old value.
            code.into(tzc::Dest(own).only(NUR_ENABLE_XYZW & ~NUR_ENABLE_Y).withModifier(modifier))
                .op(opcode,
                    {own.swizzled("yzwx"), constant,
                     isInteger && modifier ? tzc::Value() : tzc::Value(second->src[0]).negated()},
                    condition);
            // A modifier that comes before another may lose its meaning.
            if (!isInteger) {
                const tzc::Value other(second->src[0]);
                // With own = -2 and other = 3 this is 2 + -3 = -1, and the next line makes -1 * 3
                // = -3. Dropping or reordering a modifier changes the sign of an operand.
                code.into(own).add(own.negated().absolute(), other.absolute().negated());
                code.into(own).mul(own.absolute().negated(), other.negated().absolute());
            }
            ASSERT_EQ(code.finish(), TZC_OK);
            EvalInput input = legacyInput(shader.get(), opcode + condition);
            // The NaN stands in color's second component, which the swizzle yzwx moves to x. Left
            // in y it would fall under the mask and test nothing.
            if (condition == NUR_COND_NAN) input.values["color"] = evalFloats({0.5f, NAN, 2, -1});
            // Expected values come from the edited NUR, since the inserted instructions were never
            // in the legacy shader.
            const EvalResult expected = evaluate(converted.nur, input);
            ASSERT_EQ(tzcConvertNurShader2ZtShader(shader.get(), converted.nur, 0), ztSTATUS_OK);
            EXPECT_EQ(difference(expected, evaluate(shader.get(), input)), "")
                << dumpShader(converted.nur);
        }
}

// It takes two registers, the second of which is no place for the components to come.
TEST(ConvertFromNur, AVectorOfLongConstantsIsPutTogetherInTemps) {
    useOlderChip("es3");
    const LegacyShaderPtr shader = parseLegacy(R"(kernels
        kernel k(global out = u8.x) size(1, 1, 1) {
            MOV t10.long, long(3)
            STORE t10.long, u8.x, 0u
            RET
        })");
    ASSERT_EQ(ztSHADER_LoadKernel(shader.get(), "k"), ztSTATUS_OK);
    const Converted converted(shader.get());
    ASSERT_EQ(converted.status, ztSTATUS_OK);
    // Finds the move of long(3) by its type; if several match, the last one is taken.
    NUR_Inst* move = nullptr;
    for (const NUR_Function* function : tzc::functionsOf(converted.nur))
        for (NUR_Inst* inst : tzc::instsOf(function))
            if (inst->opcode == NUR_OP_MOV && inst->dest->typeId == NUR_TYPE_INT64_X4) move = inst;
    ASSERT_TRUE(move);
    // Lanes 1 and 3 have different upper and lower halves, and differ from each other, so swapped
    // halves or registers show in the stored result. The rest of the array is zero.
    const uint64_t values[16] = {7, 0x9abcdef012345678, 7, 0x765432100f0f0f0f};
    uint32_t id;
    ASSERT_EQ(NUR_Shader_AddConstant(converted.nur, NUR_TYPE_INT64_X4, values, &id), TZC_OK);
    // Placed after the original move and writing to the same destination, so the STORE sees the
    // new vector and not the 3.
    tzc::Emitter code = tzc::Emitter::after(move);
    code.into(tzc::Dest(move->dest)).mov(tzc::Value::constant(tzc::constantAt(converted.nur, id)));
    ASSERT_EQ(code.finish(), TZC_OK);
    const EvalInput input = legacyInput(shader.get());
    const EvalResult expected = evaluate(converted.nur, input);
    ASSERT_EQ(tzcConvertNurShader2ZtShader(shader.get(), converted.nur, 0), ztSTATUS_OK);
    EXPECT_EQ(difference(expected, evaluate(shader.get(), input)), "") << dumpCode(shader.get());
}

// Passes put the index of an array access into the operand, or beside it.
TEST(ConvertFromNur, ElementsAreThoseThatTheIndicesName) {
    useOlderChip("es3");
    // Sixteen rounds take each of the eight places twice. For reads, odd rounds use the uniform
    // table and even rounds the registers from t10. A uniform cannot be written, so both rounds of
    // a write use the registers and differ only in their input.
    for (const bool isWrite : {false, true})
        for (uint32_t round = 0; round < 16; ++round) {
            const LegacyShaderPtr shader = parseLegacy(kHead + R"(
                variable float4 a[4] = t10
                MOV t10, table[0]
                MOV t11, table[1]
                MOV t12, table[2]
                MOV t13, table[3]
                AND_BITWISE i2, numbers, 1
                I2F t3, i2
                MOV t1, t10)");
            const Converted converted(shader.get());
            NUR_Shader* nur = converted.nur;
            const auto reg = [&](uint32_t number) {
                return tzc::Value(NUR_Shader_FindVirRegSymbol(nur, number));
            };
            const tzc::Value integer = reg(2), number = reg(3), result = reg(1);
            const tzc::Value array(round % 2 && !isWrite
                                       ? NUR_Shader_FindSymbolByName(nur, NUR_SYM_UNIFORM, "table")
                                       : reg(10).symbol(),
                                   NUR_TYPE_FLOAT_X4);
            // The new code goes behind the last instruction, when the four elements are filled and
            // t1 may be overwritten.
            NUR_Inst* last = tzc::firstInst(nur->mainFunction);
            while (last->next) last = last->next;
            tzc::Emitter code = tzc::Emitter::after(last);
            const uint32_t numbers[] = {0, 0, 0x40000000, 0};
            // Covers an index as integer or float, constant or computed, with the operand naming
            // the array, a fixed element or an indexed one. Element 1 with -(-1.0) beside it is
            // element 2. The computed parts are 0 or 1 each, so no sum exceeds 2 and the access
            // stays within the four elements.
            const std::pair<tzc::Value, tzc::Value> places[] = {
                {array, 2},
                {array, 1.0f},
                {array, code.constant(NUR_TYPE_FLOAT_X4, numbers).z()},
                {array.element(1), tzc::Value(-1.0f).negated()},
                {array.element(1), integer.y()},
                {array.element(1), number.z()},
                {array.indexedBy(integer.x()), integer.y()},
                {array.indexedBy(integer.x()), number.z()},
            };
            const auto& [base, index] = places[round / 2];
            if (isWrite) {
                // Stores the first element reversed; the next two lines fold the four elements
                // into t1 as (t10 + t11) * t12 + t13, so a store to the wrong element changes the
                // result.
                code.into(base).op(NUR_OP_STARR, {index, result.swizzled("wzyx")});
                code.into(result).add(reg(10), reg(11));
                code.into(result).mad(result, reg(12), reg(13));
            } else {
                code.into(result).op(NUR_OP_LDARR, {base, index});
            }
            ASSERT_EQ(code.finish(), TZC_OK);
            const EvalInput input = legacyInput(shader.get(), round);
            const EvalResult expected = evaluate(nur, input);
            // Checked by itself, because a comparison with a failed evaluation would say nothing
            // about the conversion.
            EXPECT_EQ(expected.error, "") << dumpShader(nur);
            ASSERT_EQ(tzcConvertNurShader2ZtShader(shader.get(), nur, 0), ztSTATUS_OK) << round;
            EXPECT_EQ(difference(expected, evaluate(shader.get(), input)), "")
                << round << dumpShader(nur) << dumpShader(shader.get());
        }
}

// Passes may read built-in inputs that the shader does not declare.
TEST(ConvertFromNur, InputsThatAreNewToTheShader) {
    useOlderChip("es3");
    const std::tuple<const char*, uint32_t, uint32_t> cases[] = {
        {"fragment", NUR_NAME_GL_POINT_COORD, NUR_TYPE_FLOAT_X2},
        {"fragment", NUR_NAME_GL_POSITION, NUR_TYPE_FLOAT_X4},
        {"vertex", NUR_NAME_GL_VERTEX_ID, NUR_TYPE_INT},
        {"vertex", NUR_NAME_GL_INSTANCE_ID, NUR_TYPE_INT}};
    for (const auto& [stage, nameId, typeId] : cases) {
        const LegacyShaderPtr shader = parseLegacy(
            stage + std::string("\n attribute float4 a\n output float4 o = t1\n MOV t1, a"));
        const Converted converted(shader.get());
        NUR_Symbol *input, *reg;
        // First the variable is made known to the NUR, then a register is fetched for it; the code
        // reads the register, not the variable.
        ASSERT_EQ(tzc::useBuiltinInput(converted.nur, nameId, typeId, &input), TZC_OK);
        ASSERT_EQ(tzc::registerOfVariable(converted.nur, input, &reg), TZC_OK);
        NUR_Inst* move = tzc::firstInst(converted.nur->mainFunction);
        tzc::Emitter code = tzc::Emitter::after(move);
        tzc::Value value = tzc::Value(reg, typeId).x();
        // The vertex and instance numbers are integers and must become floats before they are
        // added to the float output.
        if (typeId == NUR_TYPE_INT) value = code.op(NUR_OP_CONVERT, NUR_TYPE_FLOAT, {value});
        code.into(move->dest).add(tzc::Value(move->dest), value);
        ASSERT_EQ(code.finish(), TZC_OK);
        const EvalInput given = legacyInput(shader.get(), 1);
        const EvalResult expected = evaluate(converted.nur, given);
        ASSERT_EQ(tzcConvertNurShader2ZtShader(shader.get(), converted.nur, 0), ztSTATUS_OK);
        EXPECT_EQ(difference(expected, evaluate(shader.get(), given)), "")
            << dumpShader(converted.nur) << dumpShader(shader.get());
    }
}

// Conversion fills up the sources of a texture read; whoever writes one anew may leave the last
// out.
TEST(ConvertFromNur, ATextureReadNeedsNoMoreThanItsModifiers) {
    useOlderChip("es3");
    for (const char* modifier :
         {"TEXBIAS plain, color.x", "TEXLOD plain, color.y", "TEXGRAD color.xy, color.zw"}) {
        const LegacyShaderPtr shader =
            parseLegacy(kHead + modifier + "\n TEXLD t1, plain, color.xy");
        const Behaviour before = behaviourOf(shader.get());
        const Converted converted(shader.get());
        NUR_Inst* read = tzc::firstInst(converted.nur->mainFunction);
        while (read->opcode != NUR_OP_TEXLD) read = read->next;
        read->srcCount = 3;
        ASSERT_EQ(tzcConvertNurShader2ZtShader(shader.get(), converted.nur, 0), ztSTATUS_OK);
        EXPECT_EQ(difference(before, shader.get()), "") << modifier;
    }
}

TEST(ConvertFromNur, WhatNoEvaluatorKnowsComesBackAsItWas) {
    useOlderChip("es3");
    for (const char* code : {"TEXU t1, color.z\n TEXLD t1, plain, color.xy",
                             "TEXU_LOD t1, color.z, color.w\n TEXLD t1, plain, color.xy"}) {
        const LegacyShaderPtr shader = parseLegacy(kHead + code);
        // Without values to compare, the text of the code stands in for them, and it must match
        // exactly. The compiler is not run, since its passes could rightly change the text.
        const std::string before = dumpCode(shader.get());
        const Converted converted(shader.get());
        ASSERT_EQ(tzcConvertNurShader2ZtShader(shader.get(), converted.nur, 0), ztSTATUS_OK);
        EXPECT_EQ(dumpCode(shader.get()), before);
    }
}

// No truth value lies between the test and what it chooses.
TEST(ConvertFromNur, ASelectByASignTakesTwoInstructions) {
    const TZC_HW_CONFIG chip = useOlderChip("es3");
    const LegacyShaderPtr shader =
        parseLegacy(kHead + "CMP.LZ t1, color, table[0]\n CMP.GEZ t1, color, table[1]");
    EXPECT_EQ(comesBackRight(shader.get(), chip, nullptr), "");
    // One instruction for each CMP. No passes have run, so none could have removed the first,
    // whose t1 is overwritten by the second; a separate truth value would raise the count.
    EXPECT_EQ(shader->codeCount, 2u) << dumpCode(shader.get());
}

// Each idiom runs once by conversion alone and once through the compiler, and is parsed anew each
// time because the check overwrites its shader. The cast is needed because a braced list of
// nullptr and "" has no common type to deduce.
void checkIdioms(const std::string& head, std::span<const Idiom> idioms) {
    for (const Idiom& idiom : idioms)
        for (const char* options : {static_cast<const char*>(nullptr), ""}) {
            const TZC_HW_CONFIG chip = useOlderChip("es3");
            EXPECT_EQ(comesBackRight(parseLegacy(head + idiom.code).get(), chip, options), "")
                << idiom.code;
        }
}

TEST(ConvertFromNur, IdiomsComputeTheSame) {
    checkIdioms(kHead, kIdioms);
    checkIdioms(kComputeHead, kMemoryIdioms);
    checkIdioms(kHead, kOddIdioms);
    checkIdioms(kComputeHead, kOddMemoryIdioms);
    // The address of a slice and samplers are the library's business, so only here these run.
    constexpr Idiom kSlices[] = {{R"(uniform image3D volume
        uniform image2dArray pages
        AND_BITWISE i3.xyz, numbers, 1
        IMAGE_RD_3D t4, volume, i3.xyz
        IMAGE_RD_3D t5, pages, i3.zxy
        ADD t6, t4.wzyx, values
        MUL t7, t5, values
        IMAGE_WR_3D t6, volume, i3.yzx
        IMAGE_WR_3D t7.hp, pages, i3.xyz
        STORE t6, data.x, 0u
        STORE t7, data.x, 16u)"},
                                 {R"(uniform image2D picture
        uniform uint way
        AND_BITWISE i3.xy, numbers, 1
        IMAGE_SAMPLER t4, picture, way.x
        IMAGE_RD t4, picture, i3.yx
        STORE t4, data.x, 0u)"}};
    // Masking numbers with 1 keeps the coordinates at 0 or 1, and the swizzles zxy and yzx put a
    // different one in the place of the slice, so a slice taken from the wrong component shows.
    checkIdioms(kComputeHead, kSlices);
}

}  // namespace
