// What passes ask of a shader: dual-16 mode, work groups, moves around calls, counts.
#include "tzc/nur/query.h"

#include "config/pass_options.h"
#include "hep_test.h"
#include "nur/symbol/builtin_names.h"
#include "register_machine.h"
#include "support/dumper.h"
#include "support/hash_table.h"
#include "tzc/options.h"

namespace tzc::test {
namespace {

// A type id that the shader's type table does not hold. The tests use it to reach the paths where
// a type lookup fails.
constexpr uint32_t kMissingType = 0x1234;

// Each test builds instructions in one fragment shader and asks about them through check(), which
// leaves its two answers in isSingle and isNotSupported. Both fields therefore describe the latest
// check() alone and must be read before the next one.
struct Dual16 : testing::Test {
    TestShader shader{NUR_SHADER_FRAGMENT};
    NUR_Function* function = shader.function("main");
    uint32_t isSingle = 0;
    uint32_t isNotSupported = 0;

    NUR_Inst* inst(uint32_t opcode, uint32_t typeId) {
        NUR_Inst* made = nullptr;
        EXPECT_EQ(NUR_Function_AddInstruction(function, opcode, typeId, &made), 0u);
        // An opcode may come without a destination, hence the test for null. Where there is one,
        // its type is set to the type asked for, since the answer for DIV or MUL depends on it.
        if (made->dest) made->dest->typeId = typeId;
        return made;
    }
    NUR_Symbol* symbol(uint32_t kind, const char* name, uint32_t typeId, uint32_t precision) {
        // Only variables get the global storage class; uniforms and other kinds are added with 0.
        NUR_Symbol* made =
            shader.add(kind, name, typeId, kind == NUR_SYM_VARIABLE ? NUR_STORAGE_GLOBAL : 0);
        made->precision = precision;
        return made;
    }
    void read(NUR_Operand* source, const NUR_Symbol* from) {
        NUR_Operand_SetSymbol(source, function, from->id);
    }
    // Runs the query on one instruction with tracing on and hands back its error code. What it
    // prints is captured, so that a test can compare the stated reason; a caller without interest
    // in it passes no string.
    TZC_ERR check(NUR_Inst* of, std::string* trace = nullptr) {
        TZC_PASS_OPTIONS options = {.trace = 0x4};
        char buffer[256];
        TZC_DUMPER dumper;
        tzcDumper_Initialize(&dumper, nullptr, nullptr, buffer, sizeof buffer);
        // Cleared here because the query is only relied on to raise it. isSingle is not cleared,
        // so the expectations of 0 after a 1 also show that the query writes that answer on each
        // call.
        isNotSupported = 0;
        hepTestCaptureConsole();
        const TZC_ERR err =
            NUR_Inst_NeedsSingleT(of, &isSingle, &isNotSupported, nullptr, &options, &dumper, 0);
        // Taken even if nobody wants the text, so that each capture is ended before the next
        // check() begins another.
        const std::string printed = hepTestTakeConsole();
        if (trace) *trace = printed;
        return err;
    }
};

// The operands are left unset here, so the opcode and the type decide alone. Division shows that
// both count: it needs single mode for int but not for float, while an int multiplication can stay
// in dual-16.
TEST_F(Dual16, Opcodes) {
    struct {
        uint32_t opcode;
        uint32_t typeId;
        uint32_t isSingle;
    } const cases[] = {
        {NUR_OP_DIV, NUR_TYPE_FLOAT, 0},      {NUR_OP_DIV, NUR_TYPE_INT, 1},
        {NUR_OP_REM, NUR_TYPE_UINT_X4, 1},    {NUR_OP_MUL, NUR_TYPE_INT, 0},
        {NUR_OP_ATOMXOR_L, NUR_TYPE_INT, 1},  {NUR_OP_ATOMADD, NUR_TYPE_INT, 1},
        {NUR_OP_ATOMADD_S, NUR_TYPE_INT, 1},  {NUR_OP_IMG_READ, NUR_TYPE_FLOAT, 0},
        {NUR_OP_IMG_LOAD, NUR_TYPE_FLOAT, 1}, {NUR_OP_SWIZZLE, NUR_TYPE_FLOAT, 1},
        {NUR_OP_ILOAD, NUR_TYPE_FLOAT, 1},    {NUR_OP_ISTORE, NUR_TYPE_FLOAT, 1},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(check(inst(c.opcode, c.typeId)), 0u);
        EXPECT_EQ(isSingle, c.isSingle) << c.opcode;
    }
}

// One move gets a new source again and again, so each answer has to come from the present operand
// and not from an earlier one.
TEST_F(Dual16, Operands) {
    std::string trace;
    NUR_Inst* move = inst(NUR_OP_MOV, NUR_TYPE_FLOAT);
    const NUR_Symbol* high = symbol(NUR_SYM_VARIABLE, "high", NUR_TYPE_FLOAT, NUR_PRECISION_HIGH);
    read(move->src[0], high);
    EXPECT_EQ(check(move, &trace), 0u);
    EXPECT_TRUE(isSingle);
    EXPECT_EQ(trace, "needs to run in singleT because of source0.\n");
    EXPECT_EQ(high->precision, uint32_t{NUR_PRECISION_HIGH});

    // The small immediate replaces the highp variable, and the same move no longer needs single
    // mode. The query also has a side effect: it leaves medium precision on the immediate operand.
    NUR_Operand_SetImmediateInt(move->src[0], 5);
    EXPECT_EQ(check(move, &trace), TZC_OK);
    EXPECT_FALSE(isSingle);
    EXPECT_EQ(trace, "");
    EXPECT_EQ(uint32_t{move->src[0]->precision}, uint32_t{NUR_PRECISION_MEDIUM});

    // 40000 lies above 32767, the largest int that still counts as fitting 16 bits, so single mode
    // is needed.
    NUR_Operand_SetImmediateInt(move->src[0], 40000);
    EXPECT_EQ(check(move), TZC_OK);
    EXPECT_TRUE(isSingle);

    // Both uniforms are mediump, so the type makes the difference: the int one needs single mode
    // and the float one does not.
    for (uint32_t typeId : {NUR_TYPE_INT, NUR_TYPE_FLOAT}) {
        const char* name = typeId == NUR_TYPE_INT ? "i" : "f";
        read(move->src[0], symbol(NUR_SYM_UNIFORM, name, typeId, NUR_PRECISION_MEDIUM));
        EXPECT_EQ(check(move), TZC_OK);
        EXPECT_EQ(isSingle, typeId == NUR_TYPE_INT);
    }

    // an error is not forgotten over the operands that follow
    NUR_Inst* add = inst(NUR_OP_ADD, NUR_TYPE_FLOAT);
    // The first source fails with an unknown type and the second is too large for 16 bits.
    // Expecting both the error and isSingle proves that the loop over the sources goes on after a
    // failure and still returns that failure.
    NUR_Operand_SetImmediate(add->src[0], kMissingType, 0);
    NUR_Operand_SetImmediateInt(add->src[1], 40000);
    EXPECT_EQ(check(add), TZC_ERR_NO_TYPE);
    EXPECT_TRUE(isSingle);
}

// An image whose descriptor variable already has virtual registers cannot be accessed in dual-16
// mode. Only the source that holds the image counts: IMG_READ is refused for source 0 but not for
// source 1, the 3D forms are refused for source 1, and a MOV that reads the same variable is no
// image access.
TEST_F(Dual16, ImagesInRegisters) {
    NUR_Symbol* image = symbol(NUR_SYM_VARIABLE, "image", NUR_TYPE_UINT_X4, NUR_PRECISION_MEDIUM);
    // Without this the variable would have no registers and the test would not reach the case it
    // is about.
    giveRegisters(shader, image);
    struct {
        uint32_t opcode;
        uint32_t source;
        uint32_t isNotSupported;
    } const cases[] = {
        {NUR_OP_IMG_READ, 0, 1},    {NUR_OP_IMG_READ, 1, 0}, {NUR_OP_IMG_LOAD_3D, 1, 1},
        {NUR_OP_IMG_ADDR_3D, 1, 1}, {NUR_OP_MOV, 0, 0},
    };
    for (const auto& c : cases) {
        NUR_Inst* access = inst(c.opcode, NUR_TYPE_FLOAT_X4);
        read(access->src[c.source], image);
        EXPECT_EQ(check(access), TZC_OK);
        EXPECT_EQ(isNotSupported, c.isNotSupported) << c.opcode << " source " << c.source;
    }
}

// The limits depend on the type. An int fits from -32767 to 32767, so -32768 is already refused,
// and a uint fits up to 65535. Float immediates are accepted whatever their bits are, whereas a
// half is refused even for 0. An unknown type gives 0 and not an error.
TEST_F(Dual16, ImmediatesOf16Bits) {
    struct {
        uint32_t typeId;
        int32_t value;
        uint32_t fits;
    } const cases[] = {
        {NUR_TYPE_FLOAT, INT32_MAX, 1}, {NUR_TYPE_SHORT, 1, 1},   {NUR_TYPE_INT, -32767, 1},
        {NUR_TYPE_INT, -32768, 0},      {NUR_TYPE_INT, 32768, 0}, {NUR_TYPE_UINT, 65535, 1},
        {NUR_TYPE_UINT, 65536, 0},      {NUR_TYPE_HALF, 0, 0},    {kMissingType, 0, 0},
    };
    for (const auto& c : cases) {
        NUR_Operand operand = {};
        // Immediates are stored as raw 32-bit words, so -32767 goes in as 0xFFFF8001 and has to be
        // read back as signed because of its type.
        NUR_Operand_SetImmediate(&operand, c.typeId, static_cast<uint32_t>(c.value));
        EXPECT_EQ(NUR_Operand_ImmFits16Bit(&operand), c.fits) << c.typeId << " " << c.value;
    }
}

TEST_F(Dual16, DepthAndSampleSymbols) {
    uint32_t id = NUR_NONE;
    // Adds an output variable under the id of a built-in name, which is how the queries recognize
    // it.
    const auto builtin = [&](uint32_t nameId) {
        EXPECT_EQ(NUR_Shader_AddSymbol(shader, NUR_SYM_VARIABLE, nameId,
                                       shader.type(NUR_TYPE_FLOAT), NUR_STORAGE_OUT, &id),
                  0u);
        return symbolAt(shader, id);
    };
    NUR_Symbol* depth = builtin(NUR_NAME_GL_FRAG_DEPTH);
    // Must come before the lookup below, which finds the register symbol by the number that is
    // stored in the variable here.
    giveRegisters(shader, depth);
    const NUR_Symbol* depthReg = NUR_Shader_FindVirRegSymbol(shader, depth->firstVirReg);
    const NUR_Symbol* sample = builtin(NUR_NAME_GL_SAMPLE_ID);
    // the number of this register is the name id of gl_SampleID
    ASSERT_EQ(NUR_Shader_AddSymbol(shader, NUR_SYM_VIRREG, NUR_NAME_GL_SAMPLE_ID,
                                   shader.type(NUR_TYPE_FLOAT), 0, &id),
              0u);
    // This register belongs to no variable. Its number is equal to a built-in name id, so a query
    // that took the number for a name without looking at the symbol's kind would wrongly report a
    // sample built-in.
    const NUR_Symbol* freeReg = symbolAt(shader, id);
    EXPECT_TRUE(NUR_Symbol_IsFragDepth(depth));
    // The register itself has no built-in name; the answer comes by way of the variable that it
    // belongs to.
    EXPECT_TRUE(NUR_Symbol_IsFragDepth(depthReg));
    EXPECT_FALSE(NUR_Symbol_IsFragDepth(sample));
    EXPECT_TRUE(NUR_Symbol_IsSampleOrDepthBuiltin(depthReg));
    EXPECT_TRUE(NUR_Symbol_IsSampleOrDepthBuiltin(sample));
    EXPECT_FALSE(NUR_Symbol_IsSampleOrDepthBuiltin(freeReg));
}

// ---- work groups

struct WorkGroup : testing::Test {
    TestShader shader{NUR_SHADER_COMPUTE};
    TZC_HW_CONFIG hw = {};

    // The numbers behind the expectations below: 1024 registers over a budget of 4 make 256 rows,
    // and a shader that uses 10 of them fits 256 / 10 = 25 times.
    WorkGroup() {
        hw.caps.threadBudget = 4;
        hw.caps.tempRegFileSize = 1024;
        shader->hwRegCount = 10;
    }
    // Also marks the size as declared. A test that wants an open size has to clear that mark after
    // the call, not before it.
    void setSize(uint32_t x, uint32_t y, uint32_t z) {
        auto& layout = shader->layout.compute;
        layout.groupSize[0] = x;
        layout.groupSize[1] = y;
        layout.groupSize[2] = z;
        layout.isGroupSizeDeclared = 1;
    }
};

// The limit of 113 is divided by the number of rounds a group needs, rounded up, but only once the
// shader is flagged as bounded by its group.
TEST_F(WorkGroup, RegistersForEachThread) {
    setSize(32, 4, 1);
    // The group already has 128 threads here, yet without the flag the whole limit is returned.
    EXPECT_EQ(NUR_Shader_GetMaxRegCountForWorkGroup(shader, &hw), 113u);
    shader->flags |= NUR_SHADERFLAG_BOUNDED_BY_GROUP;
    // 32 * 4 * 1 = 128 threads, 16 at a time, make 8 rounds and leave 113 / 8 = 14 registers.
    EXPECT_EQ(NUR_Shader_GetMaxRegCountForWorkGroup(shader, &hw), 113u / 8);
    shader->dual16Mode = 1;
    // Dual-16 runs twice as many threads at a time, so 128 / 32 = 4 rounds remain and 28 registers
    // are allowed.
    EXPECT_EQ(NUR_Shader_GetMaxRegCountForWorkGroup(shader, &hw), 113u / 4);

    // an OpenCL kernel that leaves its size open gets one for good
    shader->dual16Mode = 0;
    shader->clientApi = NUR_API_CL;
    shader->layout.compute.isGroupSizeDeclared = 0;
    // The capabilities are global and shared with other tests, so the old value is kept and put
    // back.
    const uint32_t assumed = ztGetHWCaps()->assumedWorkGroupSize;
    ztGetHWCaps()->assumedWorkGroupSize = 64;
    // The assumed size of 64 gives 64 / 16 = 4 rounds.
    EXPECT_EQ(NUR_Shader_GetMaxRegCountForWorkGroup(shader, &hw), 113u / 4);
    ztGetHWCaps()->assumedWorkGroupSize = assumed;
    // The global value has been put back by now, so the 64 must come from what the query before
    // stored in the shader.
    EXPECT_EQ(NUR_Shader_GetWorkGroupSize(shader), 64u);
    EXPECT_TRUE(shader->layout.compute.isGroupSizeAdjusted);

    TestShader control(NUR_SHADER_TC);
    control->flags |= NUR_SHADERFLAG_BOUNDED_BY_GROUP_TOO;
    // For this stage the output vertices take the place of the group size. 17 is just over 16 and
    // shows the rounding up: 2 rounds, and 113 / 2 = 56 registers.
    control->layout.tess.outputVertexCount = 17;
    EXPECT_EQ(NUR_Shader_GetMaxRegCountForWorkGroup(control, &hw), 113u / 2);
}

// The product of the three sizes is what counts, not each one: 33 * 15 * 2 = 990 is even and 33 *
// 15 * 1 = 495 is not. 3 * 5 * 2 = 30 is even too, yet the answer is 0, because so small a group
// leaves enough registers for each thread.
TEST_F(WorkGroup, EvenSizesOnSmallChips) {
    shader->flags |= NUR_SHADERFLAG_BOUNDED_BY_GROUP;
    hw.caps.threadBudget = 2;
    struct {
        uint32_t size[3];
        uint32_t isEven;
    } const cases[] = {
        {{33, 15, 2}, 1}, {{33, 15, 1}, 0}, {{34, 15, 1}, 1}, {{3, 5, 2}, 0},  // registers enough
    };
    for (const auto& c : cases) {
        setSize(c.size[0], c.size[1], c.size[2]);
        EXPECT_EQ(NUR_Shader_CheckEvenWorkGroupSize(shader, &hw), c.isEven) << c.size[0];
    }
    // Where the size is open, its default counts.
    setSize(0, 0, 0);
    shader->clientApi = NUR_API_CL;
    // setSize() has just marked the size as declared. That has to be undone, or the three zeros
    // would be taken instead of defaultGroupSize.
    shader->layout.compute.isGroupSizeDeclared = 0;
    shader->layout.compute.isGroupSizeAdjusted = 1;
    for (const uint32_t size : {511, 512}) {
        shader->layout.compute.defaultGroupSize = size;
        EXPECT_EQ(NUR_Shader_CheckEvenWorkGroupSize(shader, &hw), size % 2 == 0);
    }
    shader->clientApi = 0;
    setSize(34, 15, 1);
    // The size 34 * 15 * 1 was accepted with a budget of 2. With 16 the same size gives 0, so the
    // check depends on the chip as well as on the size.
    hw.caps.threadBudget = 16;
    EXPECT_FALSE(NUR_Shader_CheckEvenWorkGroupSize(shader, &hw));
}

// 256 register rows, 10 for each thread, 16 threads at a time.
TEST_F(WorkGroup, WhatRunsAtATime) {
    // No group size is set yet; this count comes from the registers alone and is 25 * 4 * 8 = 800.
    EXPECT_EQ(NUR_Shader_CalcConcurrentWorkItems(shader, &hw), 25u * 4 * 8);
    setSize(8, 1, 1);
    // A group of 8 is smaller than the 16 threads that run at a time, so several groups share
    // them: 16 * 25 / 8 = 50, doubled to 100.
    EXPECT_EQ(NUR_Shader_CalcConcurrentWorkGroups(shader, &hw), 2u * (16 * 25 / 8));
    setSize(40, 1, 1);
    // A group of 40 needs 3 rounds of 16 threads and so 3 * 10 = 30 rows. 256 / 30 rounds down to
    // 8, which gives 2 * 3 * 8 = 48.
    EXPECT_EQ(NUR_Shader_CalcConcurrentWorkGroups(shader, &hw), 2u * (3 * (256 / 30)));
    // 300 registers are more than the 256 rows, so the division gives 0. The results must still
    // not drop to 0.
    shader->hwRegCount = 300;
    EXPECT_EQ(NUR_Shader_CalcConcurrentWorkItems(shader, &hw), 2u);
    EXPECT_EQ(NUR_Shader_CalcConcurrentWorkGroups(shader, &hw), 2u);

    setSize(4, 1, 1);
    EXPECT_EQ(NUR_Shader_CalcWorkGroupsPerCoreGroup(shader, &hw), 4u);
    hw.caps.localMemorySize = 1000;
    // The memory limit is 1000 / 400 = 2 groups. It takes effect only with the flag that is set
    // below; until then the size alone is ignored and the answer stays 4.
    shader->localMemorySize = 400;
    EXPECT_EQ(NUR_Shader_CalcWorkGroupsPerCoreGroup(shader, &hw), 4u);
    shader->flags |= NUR_SHADERFLAG_LOCAL_MEMORY;
    EXPECT_EQ(NUR_Shader_CalcWorkGroupsPerCoreGroup(shader, &hw), 2u);

    // nothing traps before the sizes are known
    setSize(0, 0, 0);
    // Group size, register count and thread budget are all divisors in these calculations, so all
    // of them are set to zero together.
    shader->hwRegCount = 0;
    hw.caps.threadBudget = 0;
    EXPECT_GT(NUR_Shader_CalcConcurrentWorkItems(shader, &hw), 0u);
    EXPECT_GT(NUR_Shader_CalcConcurrentWorkGroups(shader, &hw), 0u);
    // No value is expected here. The call only has to return without a division by zero.
    NUR_Shader_CalcWorkGroupsPerCoreGroup(shader, &hw);
}

// The third argument selects the direction, 0 for larger and 1 for smaller, and the fourth is the
// step. A change is made only if the result stays within 64 to 256; otherwise the call returns
// false and leaves the size as it was.
TEST_F(WorkGroup, KernelsChangeTheirSize) {
    hw.caps.minWorkGroupSize = 64;
    hw.caps.maxWorkGroupSize = 256;
    auto& layout = shader->layout.compute;
    layout.defaultGroupSize = 128;
    layout.isGroupSizeDeclared = 0;
    EXPECT_FALSE(NUR_Shader_AdjustWorkGroupSize(shader, &hw, 0, 128));  // no kernel
    shader->clientApi = NUR_API_CL;
    // 128 + 128 = 256 just reaches the maximum, so the same step cannot be taken a second time.
    EXPECT_TRUE(NUR_Shader_AdjustWorkGroupSize(shader, &hw, 0, 128));
    EXPECT_FALSE(NUR_Shader_AdjustWorkGroupSize(shader, &hw, 0, 128));
    // A step of 512 is larger than the present size of 256. The subtraction must not wrap around
    // to a huge unsigned number.
    EXPECT_FALSE(NUR_Shader_AdjustWorkGroupSize(shader, &hw, 1, 512));
    EXPECT_EQ(layout.defaultGroupSize, 256u);
    // 256 - 192 = 64 is exactly the minimum, which is still allowed.
    EXPECT_TRUE(NUR_Shader_AdjustWorkGroupSize(shader, &hw, 1, 192));
    EXPECT_EQ(layout.defaultGroupSize, 64u);
    layout.isGroupSizeDeclared = 1;
    // 64 + 64 = 128 would be within the limits, but a size that the kernel declares is fixed.
    EXPECT_FALSE(NUR_Shader_AdjustWorkGroupSize(shader, &hw, 0, 64));
}

// ---- call sites

// void f(in vec2 p, out float q): two calls, each with its moves.
struct CallSite : testing::Test {
    // The order of the members matters: they are initialized from top to bottom, and parameter()
    // and reg() add to the shader and to functions that must exist by then.
    TestShader shader;
    NUR_Function* called = shader.function("f");
    NUR_Function* copied = shader.function("f_copy");
    NUR_Function* caller = shader.function("main");
    const NUR_Symbol* in = parameter(called, "p", NUR_TYPE_FLOAT_X2, NUR_STORAGE_INPARM);
    const NUR_Symbol* out = parameter(called, "q", NUR_TYPE_FLOAT, NUR_STORAGE_OUTPARM);
    const NUR_Symbol* copiedIn = parameter(copied, "p", NUR_TYPE_FLOAT_X2, NUR_STORAGE_INPARM);
    const NUR_Symbol* copiedOut = parameter(copied, "q", NUR_TYPE_FLOAT, NUR_STORAGE_OUTPARM);
    // The images stand for the caller's registers that an inlined copy of the body uses in place
    // of in and out. The tests enter them in the map under the callee's register symbols.
    const NUR_Symbol* inImage = reg(NUR_TYPE_FLOAT_X2);
    const NUR_Symbol* outImage = reg(NUR_TYPE_FLOAT);
    const NUR_Symbol* temp = reg(NUR_TYPE_FLOAT);

    // The instructions around one call, in program order: two moves that write the input, the
    // call, and a move that reads the output.
    struct Call {
        NUR_Inst* moves[2];
        NUR_Inst* call;
        NUR_Inst* result;
    };

    const NUR_Symbol* reg(uint32_t typeId) {
        uint32_t id = NUR_NONE;
        EXPECT_EQ(NUR_Shader_AddSymbol(shader, NUR_SYM_VIRREG, NUR_Shader_AllocVirRegs(shader, 1),
                                       shader.type(typeId), 0, &id),
                  0u);
        return symbolAt(shader, id);
    }
    // Returns the parameter's register.
    const NUR_Symbol* parameter(NUR_Function* of, const char* name, uint32_t typeId,
                                uint32_t storageClass) {
        uint32_t id = NUR_NONE;
        EXPECT_EQ(NUR_Function_AddParameter(of, name, typeId, storageClass, &id), 0u);
        const NUR_Symbol* made = reg(typeId);
        // Ties the parameter to its register, so that mapping can get from a function's parameter
        // to the symbol that the moves name.
        NUR_Function_GetSymFromId(of, id)->firstVirReg = made->regNumber;
        return made;
    }
    NUR_Inst* move(const NUR_Symbol* to, uint32_t enable, const NUR_Symbol* from) {
        NUR_Inst* made = nullptr;
        EXPECT_EQ(NUR_Function_AddInstruction(caller, NUR_OP_MOV, NUR_TYPE_FLOAT, &made), 0u);
        NUR_Operand_SetSymbol(made->dest, caller, to->id);
        // On a destination the swizzle field holds the mask of the channels that are written.
        made->dest->swizzle = enable;
        NUR_Operand_SetSymbol(made->src[0], caller, from->id);
        return made;
    }
    // Each instruction is appended to the caller, so the order of these statements is the order of
    // the code. The input is written in two halves to show that mapping does not stop at the
    // nearest move.
    Call addCall(const NUR_Symbol* to, const NUR_Symbol* from) {
        Call made;
        made.moves[0] = move(to, NUR_ENABLE_X, temp);
        made.moves[1] = move(to, NUR_ENABLE_Y, temp);
        EXPECT_EQ(NUR_Function_AddInstruction(caller, NUR_OP_CALL, 0, &made.call), 0u);
        NUR_Operand_SetFunction(made.call->dest, called);
        made.result = move(temp, NUR_ENABLE_X, from);
        return made;
    }
    static void expect(const Call& call, const NUR_Symbol* to, const NUR_Symbol* from) {
        EXPECT_EQ(call.moves[0]->dest->symbol, to);
        EXPECT_EQ(call.moves[1]->dest->symbol, to);
        EXPECT_EQ(call.result->src[0]->symbol, from);
    }
};

// The three mappings build on each other. The last one starts from the images that the first one
// left around the second call, so they cannot be reordered.
TEST_F(CallSite, MovesFollowTheParameters) {
    TZC_HASH_TABLE* map = tzcHTBL_Create(&shader->pool.mm, tzcHTBL_HashPointer, nullptr, 16);
    ASSERT_TRUE(map);
    EXPECT_EQ(tzcHTBL_DirectSet(map, in, const_cast<NUR_Symbol*>(inImage)), TZC_OK);
    EXPECT_EQ(tzcHTBL_DirectSet(map, out, const_cast<NUR_Symbol*>(outImage)), TZC_OK);
    const Call first = addCall(in, out);
    const Call second = addCall(in, out);

    // the call of an inlined body: registers of the callee become registers of the caller
    ASSERT_EQ(NUR_Function_MapCallSiteParameters(shader, called, called, caller, second.call,
                                                 second.call, 1, map),
              0u);
    // The first call names the same registers but must stay untouched: the walk from the second
    // call ends at the neighbouring call.
    expect(first, in, out);
    expect(second, inImage, outImage);

    // without a place in front of the call only results are redirected
    ASSERT_EQ(NUR_Function_MapCallSiteParameters(shader, called, called, caller, nullptr,
                                                 first.call, 1, map),
              0u);
    // The moves in front still write the old input register, because no starting point was given
    // for that direction.
    expect(first, in, outImage);

    // a call of a copied function: images become the registers of the copy's parameters
    ASSERT_EQ(NUR_Function_MapCallSiteParameters(shader, copied, called, caller, second.call,
                                                 second.call, 0, map),
              0u);
    // The operands held images before, so the map is used here to tell which parameter an image
    // stands for, and the register of the copy's matching parameter is put in.
    expect(second, copiedIn, copiedOut);
    tzcHTBL_Destroy(map);
}

TEST_F(CallSite, StructsHaveSeveralRegisters) {
    uint32_t id = NUR_NONE;
    const uint32_t structId = shader.structOf(
        "S", {{"a", NUR_TYPE_FLOAT_X2}, {"smp", NUR_TYPE_SAMPLER_2D}, {"b", NUR_TYPE_FLOAT}});
    ASSERT_EQ(NUR_Function_AddParameter(called, "s", structId, NUR_STORAGE_INPARM, &id), 0u);
    NUR_Symbol* parameter = NUR_Function_GetSymFromId(called, id);
    // One register is made for each field, the sampler included, which is why the loop below runs
    // three times.
    giveRegisters(shader, parameter);
    TZC_HASH_TABLE* map = tzcHTBL_Create(&shader->pool.mm, tzcHTBL_HashPointer, nullptr, 16);
    std::vector<std::pair<NUR_Inst*, const NUR_Symbol*>> moves;
    for (uint32_t i = 0; i < 3; ++i) {
        const NUR_Symbol* own = NUR_Shader_FindVirRegSymbol(shader, parameter->firstVirReg + i);
        // The image takes over the type of the register it replaces, so the three images differ in
        // type as the fields do.
        const NUR_Symbol* image = reg(own->typeId);
        EXPECT_EQ(tzcHTBL_DirectSet(map, own, const_cast<NUR_Symbol*>(image)), TZC_OK);
        moves.emplace_back(move(own, NUR_ENABLE_X, temp), image);
    }
    NUR_Inst* call;
    ASSERT_EQ(NUR_Function_AddInstruction(caller, NUR_OP_CALL, 0, &call), 0u);
    NUR_Operand_SetFunction(call->dest, called);
    // There are only inputs, so nothing has to be followed behind the call and that starting point
    // is null.
    ASSERT_EQ(
        NUR_Function_MapCallSiteParameters(shader, called, called, caller, call, nullptr, 1, map),
        0u);
    for (const auto& [inst, image] : moves) EXPECT_EQ(inst->dest->symbol, image);
    tzcHTBL_Destroy(map);
}

// The search begins next to the given instruction, not at it, and goes backwards for inputs and
// forwards for outputs. It ends at another call.
TEST_F(CallSite, FindsTheMovesOfOneCall) {
    const Call first = addCall(in, out);
    const Call second = addCall(in, out);
    NUR_Operand* operand = nullptr;
    // Both moves write the input; the one nearest to the call is found, which is the write to y.
    EXPECT_EQ(NUR_Inst_FindCallParamInst(called, second.call, 1, in, &operand), second.moves[1]);
    EXPECT_EQ(operand, second.moves[1]->dest);
    // Going back from here, only the first call's result move lies before that call. The moves of
    // the first call write the same register, but they are behind the call and must not be found.
    EXPECT_EQ(NUR_Inst_FindCallParamInst(called, second.moves[0], 1, in, nullptr), nullptr);
    EXPECT_EQ(NUR_Inst_FindCallParamInst(called, first.call, 0, out, &operand), first.result);
    EXPECT_EQ(operand, first.result->src[0]);
    // The second call stands between this move and the next one that reads the result, so nothing
    // is found.
    EXPECT_EQ(NUR_Inst_FindCallParamInst(called, first.result, 0, out, nullptr), nullptr);
}

// Behind the call the result is read twice, by arguments of one instruction.
TEST_F(CallSite, ArgumentsFollowTheParameters) {
    NUR_Inst* call;
    ASSERT_EQ(NUR_Function_AddInstruction(caller, NUR_OP_CALL, 0, &call), 0u);
    NUR_Operand_SetFunction(call->dest, called);
    NUR_Inst* reader;
    ASSERT_EQ(NUR_Function_AddInstruction(caller, NUR_OP_INTRINSIC, NUR_TYPE_FLOAT, &reader), 0u);
    NUR_Operand_SetIntrinsic(reader->src[0], NUR_INTRIN_POW);
    NUR_Parameters* args;
    ASSERT_EQ(NUR_Function_NewParameters(caller, 3, &args), 0u);
    NUR_Operand_SetParameters(reader->src[1], args);
    // The first argument is unrelated to the call and has to keep its symbol; the two after it are
    // the reads that have to change.
    const NUR_Symbol* const read[] = {temp, out, out};
    for (uint32_t i = 0; i < 3; ++i) NUR_Operand_SetSymbol(args->args[i], caller, read[i]->id);
    NUR_Operand* operand;
    EXPECT_EQ(NUR_Inst_FindCallParamInst(called, call, 0, out, &operand), reader);
    // The operand returned is the first match inside the argument list, not the source that holds
    // the list.
    EXPECT_EQ(operand, args->args[1]);

    TZC_HASH_TABLE* map = tzcHTBL_Create(&shader->pool.mm, tzcHTBL_HashPointer, nullptr, 16);
    EXPECT_EQ(tzcHTBL_DirectSet(map, out, const_cast<NUR_Symbol*>(outImage)), TZC_OK);
    ASSERT_EQ(
        NUR_Function_MapCallSiteParameters(shader, called, called, caller, call, call, 1, map), 0u);
    EXPECT_EQ(args->args[0]->symbol, temp);
    EXPECT_EQ(args->args[1]->symbol, outImage);
    // Finding stops at the first match, but mapping must go on through the remaining arguments, or
    // the body would be left with two different registers for one result.
    EXPECT_EQ(args->args[2]->symbol, outImage);
    tzcHTBL_Destroy(map);
}

// The function that is called may have fewer parameters than the one whose moves are followed.
TEST_F(CallSite, ParametersThatTheOtherLacksStay) {
    NUR_Function* shorter = shader.function("g");
    const NUR_Symbol* only = parameter(shorter, "p", NUR_TYPE_FLOAT_X2, NUR_STORAGE_INPARM);
    const Call call = addCall(in, out);
    // The call is pointed at the shorter function first; its moves still name the registers of the
    // longer one.
    NUR_Operand_SetFunction(call.call->dest, shorter);
    // No map is needed, since the moves hold the callee's own registers and not images of them.
    ASSERT_EQ(NUR_Function_MapCallSiteParameters(shader, shorter, called, caller, call.call,
                                                 call.call, 0, nullptr),
              0u);
    // The input has a counterpart at the same place and follows it. The output has none and keeps
    // its register.
    expect(call, only, out);
}

// ---- counts and gates

TEST(ShaderCounts, SamplersAndOpcodes) {
    TestShader shader;
    const auto sampler = [&](const char* name, uint32_t typeId, uint32_t flags) {
        NUR_Symbol* symbol = shader.add(NUR_SYM_SAMPLER, name, typeId);
        symbol->flags |= flags;
        return symbol;
    };
    // Of these symbols "used" gives 1 slot and "sized" gives 5, one for each element, although
    // only its size is asked for. The unused sampler, the base sampler and the plain uniform add
    // nothing, which makes 6.
    sampler("unused", NUR_TYPE_SAMPLER_2D, 0);
    sampler("used", NUR_TYPE_SAMPLER_2D, NUR_UNIFLAG_USED);
    sampler("sized", shader.arrayOf(NUR_TYPE_SAMPLER_2D, 5), NUR_UNIFLAG_USED_IN_TEXTURE_SIZE);
    shader->baseSamplerId = sampler("base", NUR_TYPE_SAMPLER_2D, NUR_UNIFLAG_USED)->id;
    shader.add(NUR_SYM_UNIFORM, "plain", NUR_TYPE_FLOAT)->flags |= NUR_UNIFLAG_USED;
    uint32_t count = 99;
    EXPECT_EQ(NUR_Shader_CountSamplerRegs(shader, &count), 0u);
    EXPECT_EQ(count, 6u);

    // A texture and a sampler that are bound apart share the slots of a pair with all their
    // elements.
    const auto bound = [&](uint32_t kind, const char* name, uint32_t typeId, int32_t binding) {
        NUR_Symbol* symbol = shader.add(kind, name, shader.arrayOf(typeId, 3));
        nurSymbolSetBinding(symbol, 0, binding);
        return symbol;
    };
    const NUR_Symbol* textures = bound(NUR_SYM_IMAGE, "textures", NUR_TYPE_IMAGE_2D, 0);
    const NUR_Symbol* samplers = bound(NUR_SYM_SAMPLER, "samplers", NUR_TYPE_SAMPLER, 1);
    const auto pair = [&](const char* name, uint32_t imageIndex, uint32_t samplerIndex) {
        NUR_Symbol* symbol = sampler(name, NUR_TYPE_SAMPLER_2D, NUR_UNIFLAG_USED);
        symbol->storageClass = NUR_UNIFORM_SAMPLED_IMAGE;
        nurSymbolSetSampledImage(symbol, textures, imageIndex, samplers, samplerIndex);
        return symbol;
    };
    const auto slots = [&] {
        EXPECT_EQ(NUR_Shader_CountSamplerRegs(shader, &count), 0u);
        // Takes off the 6 slots counted above, so that only the pairs remain.
        return count - 6;
    };
    pair("second", 1, 0);
    pair("third", 2, 0);
    EXPECT_EQ(slots(), 2u);
    NUR_Symbol* whole = pair("whole", NUR_ELEMENT_BY_REGISTER, NUR_ELEMENT_BY_REGISTER);
    // An index that is known only at run time covers the whole arrays. The two pairs with fixed
    // elements use the same texture and sampler arrays and now share its slot, so the count falls
    // from 2 to 1.
    EXPECT_EQ(slots(), 1u);
    whole->imageId = bound(NUR_SYM_IMAGE, "others", NUR_TYPE_IMAGE_2D, 2)->id;
    // With another texture array the run-time pair no longer covers the fixed ones: they need
    // their 2 slots again, and the pair itself needs 1.
    EXPECT_EQ(slots(), 3u);

    for (const char* name : {"a", "b"}) {
        NUR_Inst* inst;
        ASSERT_EQ(NUR_Function_AddInstruction(shader.function(name), NUR_OP_RET, 0, &inst), 0u);
    }
    uint32_t counts[NUR_OP_MAXOPCODE] = {};
    // The count starts at 1 to show that the function adds to the array and does not clear it: 1
    // and the two returns make 3. Callers have to zero the array themselves.
    counts[NUR_OP_RET] = 1;
    NUR_Shader_CountOpcodes(shader, counts);
    EXPECT_EQ(counts[NUR_OP_RET], 3u);
}

// But for samplers that are bound apart.
TEST(ShaderCounts, EachElementOfAnArrayOfArraysHasASlot) {
    TestShader shader;
    for (const uint32_t typeId : {NUR_TYPE_SAMPLER_2D, NUR_TYPE_SAMPLER}) {
        // Two arrays of three elements give 2 * 3 = 6 slots. The total is 6 although two such
        // symbols are added, so the separate sampler contributes none.
        const uint32_t nested = shader.arrayOf(shader.arrayOf(typeId, 3), 2);
        shader.add(NUR_SYM_SAMPLER, builtinType(typeId).name, nested)->flags |= NUR_UNIFLAG_USED;
    }
    uint32_t count = 99;
    EXPECT_EQ(NUR_Shader_CountSamplerRegs(shader, &count), 0u);
    EXPECT_EQ(count, 6u);
}

TEST(ShaderGates, Dumps) {
    TestShader shader;
    uint32_t* options = ztGetOptimizerOption();
    // The options are global. The copy reaches up to and including ztOPTION_DUMP_LIBRARY, so a
    // test of an option with a higher index would have to extend it.
    std::vector<uint32_t> saved(options, options + ztOPTION_DUMP_LIBRARY + 1);
    const auto isOn = [&](uint32_t id) {
        shader->id = id;
        return NUR_Shader_IsDumpEnabled(shader) != 0;
    };
    options[ztOPTION_DUMP_CODEGEN_VERBOSE] = 0;
    EXPECT_FALSE(isOn(5));
    options[ztOPTION_DUMP_CODEGEN_VERBOSE] = 1;
    // The window is a first and a last shader id: 5 lies within 4 to 6 and is dumped, 7 is not.
    options[ztOPTION_DUMP_WINDOW] = 4;
    options[ztOPTION_DUMP_WINDOW + 1] = 6;
    EXPECT_TRUE(isOn(5));
    EXPECT_FALSE(isOn(7));
    // A library needs its own option in addition to the verbose one and the window.
    shader->isLibrary = 1;
    options[ztOPTION_DUMP_LIBRARY] = 0;
    EXPECT_FALSE(isOn(5));
    options[ztOPTION_DUMP_LIBRARY] = 1;
    EXPECT_TRUE(isOn(5));
    // The shader's own flag overrides all the options that were turned on above.
    shader->flags2 |= NUR_SHADERFLAG2_NO_DUMP;
    EXPECT_FALSE(isOn(5));
    // The checks above are EXPECTs, which do not leave the test when they fail, so the options are
    // put back in that case too.
    std::copy(saved.begin(), saved.end(), options);
}

}  // namespace
}  // namespace tzc::test
