/*
 * These tests compile kernels from shader text with tzcCreateKernel and mostly run a work group of
 * the result on a simulated chip, comparing the words it stores. Two base texts serve most tests,
 * which splice in declarations before "function" and instructions before a landmark such as
 * "BARRIER", so the spelling and spacing of those texts matter. Kernel holds a shader with its
 * chip, request, profile and states; create() compiles it, and resultsOf() then places the
 * arguments by the profile and runs the states. Other tests capture the console around create()
 * and compare status and report. What a test changes in the shader, chip or request has to be
 * changed before create().
 */
#include <gmock/gmock.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

#include "bed/chip.h"
#include "bed/nur/text/shader_text.h"
#include "bed/option_word.h"
#include "bed/program/hardware.h"
#include "bed/refusal.h"
#include "bed/results.h"
#include "hep_test.h"
#include "tzc/link.h"
#include "tzc/nur/api.h"
#include "tzc/tzc.h"

// Its own includes are all above, so they bring nothing into the namespace.
namespace example {
// The example has a main of its own. Under another name, and inside a namespace, it can be
// compiled into the test program, which calls buildKernel directly.
#define main compileKernel
#include "../../examples/kernel.c"
#undef main
}  // namespace example

using testing::ElementsAre;

namespace {

// results[id] = id * scale.x + scale.y, with an argument between the two that nothing reads.
constexpr const char* kScaling = R"(CL:compute
        level 4
        group_size 4 1 1
        uint uniform results;
        float uniform unread;
        uvec2 uniform scale;
        uvec3 in gl_GlobalInvocationID;
        uint global at;
        uint global value;
        uint global none;
        function @main(void)() {
            MUL     at, gl_GlobalInvocationID.x, 4u
            MAD     value, gl_GlobalInvocationID.x, scale.x, scale.y
            STORE   none, results, at, value
            RET
        })";

// results[id] = the id of the one that stands as far from the other end of the group.
constexpr const char* kTurning = R"(VK:compute
        group_size 4 1 1
        uint uniform results;
        float uniform unread;
        uvec2 uniform scale;
        uint buffer shared numbers size 16;
        uvec3 in gl_GlobalInvocationID;
        uvec3 in gl_LocalInvocationID;
        uint global own;
        uint global other;
        uint global at;
        uint global value;
        uint global none;
        function @main(void)() {
            MAD     value, gl_GlobalInvocationID.x, scale.x, scale.y
            MUL     own, gl_LocalInvocationID.x, 4u
            STORE   none, numbers, own, value
            BARRIER
            SUB     other, 12u, own
            LOAD    value, numbers, other
            MUL     at, gl_GlobalInvocationID.x, 4u
            STORE   none, results, at, value
            RET
        })";

// The members point at one another: request at context and shader, context at chip, shader at
// info. A copy would still point into the object it was taken from, so tests construct a Kernel in
// place and change its members there.
struct Kernel {
    // Gives the shader by hand what a front end would supply: argument numbers, the marks of a
    // pointer, properties and a kernel function. Any text passed in must declare scale, unread and
    // results as uniforms, since findSymbol looks up all three.
    explicit Kernel(const char* chipName, const char* text = kScaling)
        : shader(readShader(text)), chip(useChip(chipName)) {
        // The order of the names is the order of the arguments: scale is 0, unread is 1 and
        // results is 2. The arrays called arguments in the tests follow it, as in {{3, 100}, {},
        // {kResults}}.
        uint32_t number = 0;
        for (const char* name : {"scale", "unread", "results"}) {
            findSymbol(shader.get(), name)->uniform->bindingKey = number++;
        }
        // A uint becomes a pointer by two marks, the address space and isPointer.
        // PointersThatAreNotMarkedAreNoticed takes them away one at a time to see the warnings.
        NUR_Symbol* results = findSymbol(shader.get(), "results");
        results->addressSpace = NUR_ADDRSPACE_GLOBAL;
        results->uniform->isPointer = 1;
        NUR_ValueList* properties = &info.properties;
        // The leading 1 is the place where the property turns up in the profile:
        // RunsWithTheArgumentsWhereTheProfileSays finds 4, 1, 1 in kep.properties[1].
        const NUR_KernelProperty groupSize = {1, 3, {4, 1, 1}};
        EXPECT_EQ(NUR_ValueList_Init(&shader->pool.mm, 1, sizeof groupSize, &properties), TZC_OK);
        EXPECT_EQ(NUR_ValueList_Add(properties, &groupSize), TZC_OK);
        // A second property of another kind goes along in each kernel made here, so that creation
        // has to cope with it beside the group size.
        const NUR_KernelProperty unknown = {3, 3, {7, 7, 7}};
        EXPECT_EQ(NUR_ValueList_Add(properties, &unknown), TZC_OK);
        // The kernel function has to be main itself. WithoutItsSharedMemoryIsNoticed sets another
        // function here and is refused.
        shader->kernelFunction = shader->mainFunction;
        shader->kernelFunction->kernelInfo = &info;
        (void)tzcInitializeHwPipelineShadersStates(&context, &states);
    }
    // The body runs before any member is destroyed, so context and chip still exist when the
    // states are given back through them.
    ~Kernel() {
        (void)tzcFinalizeHwPipelineShadersStates(&context, &states);
        (void)tzcFinalizeKEP(&kep);
    }
    // Compiles the shader into kep and states. It can succeed only once for a shader:
    // IsCreatedOnce shows that a second call is refused because the shader has its code already.
    ztSTATUS create() {
        const ztSTATUS status = tzcCreateKernel(&request, &kep, &states);
        // A profile is noted only after success. After a failure it is an empty one, as
        // HasAnEmptyProfileAfterAFailure checks.
        if (status == ztSTATUS_OK) noteProfile(TZC_EP_KERNEL, &kep);
        return status;
    }

    // Declared before shader because the shader keeps a pointer to it. Members are destroyed in
    // reverse order, so the shader goes first and never points at an info that is gone.
    NUR_KernelInfo info = {.isMain = 1};
    ShaderPtr shader;
    TZC_HW_CONFIG chip;
    // Takes the address of chip, which stays the same when a test assigns another configuration to
    // chip. Changes to chip.caps before create() are therefore seen through the context.
    TZC_SYSTEM_CONTEXT context = {&chip, nullptr, ztoSHADER_AllocateVidMem, ztoSHADER_FreeVidMem};
    // Its initializer calls shader.get(), so it has to be declared after shader. Moved above it,
    // it would read a pointer that has not been constructed yet.
    TZC_COMPILE_PARAM request = {.clientApi = NUR_CLIENT_CL,
                                 .systemContext = &context,
                                 .compileFlags = TZC_COMPILE_LEVELS | TZC_COMPILE_CODEGEN,
                                 .shader = shader.get()};
    TZC_KERNEL_EXECUTABLE_PROFILE kep = {};
    TZC_HW_PIPELINE_SHADERS_STATES states;
};

// One work group, with the arguments in the registers that the profile names, or in the default
// block.
std::vector<uint32_t> resultsOf(const TZC_HW_CONFIG& chip, const TZC_KERNEL_EXECUTABLE_PROFILE& kep,
                                const TZC_HW_PIPELINE_SHADERS_STATES& states,
                                std::span<const std::vector<uint32_t>> arguments, uint32_t address,
                                uint32_t count, uint32_t group = 1) {
    // An address for the block of arguments that have no registers. It has to differ from the
    // address given for the results, or both would be the same entry of hardware.memory.
    static constexpr uint32_t kDefaultBlock = 0x8000000;
    // The buffers count their size in bytes, while the spans count words, hence the division by 4.
    Hardware hardware(chip.caps, {states.stateBuffer, states.stateBufferSize / 4},
                      {states.stateDelta, states.stateDeltaSize / 4}, states.hints);
    // Puts the words of one argument where its location says, either into the default block or
    // into constant registers. An empty argument, such as the one for unread, writes nothing in
    // either case.
    const auto write = [&](const TZC_CONST_HW_LOCATION& location, std::span<const uint32_t> words) {
        if (location.hwAccessMode == TZC_CONST_ACCESS_MEMORY) {
            std::vector<uint32_t>& block = hardware.memory[kDefaultBlock];
            // Repeated for each argument in memory, but with the same size each time, so words
            // written earlier stay. Offsets are in bytes: memOffset 8 is word 2 of the block.
            block.resize(kep.sep.defaultUboMapping.dubSize / 4);
            std::ranges::copy(words, &block.at(location.memOffset / 4));
            return;
        }
        // The lowest bit set in the mask is the first channel. A mask of binary 1100 gives channel
        // 2, and the words then fill consecutive states from there.
        uint32_t state = hardware.constantState(hardware.computePipe(), location.hwRegNo,
                                                std::countr_zero(location.validChannelMask));
        for (const uint32_t word : words) hardware.states[state++] = word;
    };
    // constant.number is the argument's number, so it picks the row of arguments. An array with
    // fewer rows than the highest number in the profile would be read past its end.
    for (const auto& constant : std::span(kep.constants, kep.countOfConstants))
        write(constant.value->hwFirstConstLoc, arguments[constant.number]);
    // Code that reads arguments from the default block needs the address of that block, which is
    // no argument of the kernel. The profile lists it among the private constants, and here it
    // gets the address under which write() has stored the block.
    const TZC_STATIC_PRIV_MAPPING_TABLE& own = kep.sep.staticPrivMapping;
    for (const auto& value : std::span(own.privConstantMappings, own.countOfPrivConstantMapping)) {
        if (value.privConstKind == TZC_PRIV_CONST_DEFAULT_UBO_ADDRESS)
            write(value.location.subArray->hwFirstConstLoc, {&kDefaultBlock, 1});
    }
    // Sizes the results to count words before the run, and new words are 0. The tests rely on
    // this: words of groups that did not run are expected to be 0.
    hardware.memory[address].resize(count);
    // Runs a single group, counted along x. With the usual size of 4, group 1 has the ids 4 to 7,
    // so its results begin at word 4.
    hardware.runGroup({group, 0, 0});
    return hardware.memory[address];
}

TEST(Kernel, TellsADeveloperWhatItHas) {
    const OptionWord asked(ztOPTION_DUMP_CODEGEN_VERBOSE, 1);
    Kernel kernel("reference", kTurning);
    kernel.shader->clientApi = NUR_API_CL;
    // The kernel borrows the name of a symbol that is in the text anyway, which is why the dump is
    // expected to say "KernelFunction: results".
    kernel.shader->kernelNameId = findSymbol(kernel.shader.get(), "results")->nameId;
    hepTestCaptureConsole();
    EXPECT_EQ(kernel.create(), ztSTATUS_OK);
    const std::string said = hepTestTakeConsole();
    EXPECT_THAT(said, testing::HasSubstr("KernelFunction: results\n"));
    EXPECT_THAT(said, testing::HasSubstr("skip symbol with hw location"));
}

TEST(Kernel, RunsWithTheArgumentsWhereTheProfileSays) {
    constexpr uint32_t kResults = 0x7000000;
    // With scale = {3, 100}, group 1 computes 4 * 3 + 100 = 112 for its first id and 7 * 3 + 100 =
    // 121 for its last. Words 0 to 3 belong to group 0 and stay 0.
    const std::vector<uint32_t> arguments[] = {{3, 100}, {}, {kResults}};
    for (const char* chip : {"full", "small"}) {
        Kernel kernel(chip);
        // Set before create() so that the size can be found again in the profile, although the
        // code of this kernel uses no private memory.
        kernel.shader->privateMemorySize = 48;
        ASSERT_EQ(kernel.create(), ztSTATUS_OK);
        const TZC_KERNEL_EXECUTABLE_PROFILE& kep = kernel.kep;
        EXPECT_EQ(kep.privateMemorySize, 48u);
        ASSERT_EQ(kep.countOfArguments, 3u);
        // The argument that nothing reads still has its entry, with name and type, and counts
        // among the three. Otherwise the numbers of the arguments behind it would no longer fit.
        EXPECT_STREQ(kep.arguments[1].name, "unread");
        EXPECT_STREQ(kep.arguments[1].typeName, "float");
        EXPECT_EQ(kep.arguments[2].addressSpace, NUR_ADDRSPACE_GLOBAL);
        EXPECT_THAT(kep.properties[1].values, ElementsAre(4, 1, 1));

        EXPECT_THAT(resultsOf(kernel.chip, kep, kernel.states, arguments, kResults, 8),
                    ElementsAre(0, 0, 0, 0, 112, 115, 118, 121))
            << chip;
    }
}

// The code finds it by 16 bits of its number.
TEST(Kernel, AnInvocationSharesItsPrivateMemoryWithNoneBesideIt) {
    Kernel kernel("full");
    kernel.shader->privateMemorySize = 48;
    // A budget of 3 is no power of two, so the count of concurrent items cannot simply be taken
    // from it.
    kernel.chip.caps.threadBudget = 3;
    ASSERT_EQ(kernel.create(), ztSTATUS_OK);
    // The count has to divide 65536. With 3 it would not: number 65535 leaves 0 when divided by 3,
    // and the next number wraps to 0 in 16 bits and leaves 0 too, so two neighbours would get the
    // same memory.
    EXPECT_EQ(0x10000 % kernel.states.hints.concurrentItemCount, 0);
}

// Each component of a ushort2 has a channel for itself, but in memory two bytes.
TEST(Kernel, ArgumentsWithoutRegistersLieInTheDefaultBlock) {
    constexpr uint32_t kResults = 0x7000000;
    std::string text = kTurning;
    // Replaces only the word "uvec2" in front of scale. The text then reads "uvec2 global factors;
    // usvec2 uniform scale", which makes the argument narrow and adds a wide variable to convert
    // it into.
    text.replace(text.find("uvec2 uniform scale"), 5, "uvec2 global factors; usvec2");
    text.replace(text.find("scale.x, scale.y"), 16, "factors.x, factors.y");
    // The first MAD is the one that reads the factors, so the conversion has to stand right before
    // it.
    text.insert(text.find("MAD"), "CONVERT factors, scale\n");
    // With 3 constant registers the arguments do not fit and go to the default block. With 16 they
    // stay in registers, and the profile reports a block of size 0.
    for (const uint32_t registers : {3, 16}) {
        Kernel kernel("full", text.c_str());
        std::ranges::fill(kernel.chip.caps.stageConstRegCount, registers);
        ASSERT_EQ(kernel.create(), ztSTATUS_OK);
        const bool isInMemory = kernel.kep.sep.defaultUboMapping.dubSize;
        EXPECT_EQ(isInMemory, registers == 3);
        // In registers 3 and 100 take a word each. In memory they share one, with the second in
        // the upper half: 3 | 100 << 16 is 0x640003.
        const std::vector<uint32_t> scale = {3, 100}, scaleInMemory = {3 | 100 << 16};
        const std::vector<uint32_t> arguments[] = {
            isInMemory ? scaleInMemory : scale, {}, {kResults}};
        // The kernel turns the group round, so id 4 stores the number of id 7, which is 7 * 3 +
        // 100 = 121, and id 7 stores that of id 4, 112.
        EXPECT_THAT(resultsOf(kernel.chip, kernel.kep, kernel.states, arguments, kResults, 8),
                    ElementsAre(0, 0, 0, 0, 121, 118, 115, 112));
    }
}

// A second allocation of registers would take those of the first for other ones.
TEST(Kernel, IsCreatedOnce) {
    Kernel kernel("full");
    ASSERT_EQ(kernel.create(), ztSTATUS_OK);
    // It gets no value here, unlike the kep of a Kernel. That it has no arguments at the end must
    // come from the refused call, which empties the profile before it returns.
    TZC_KERNEL_EXECUTABLE_PROFILE second;
    hepTestCaptureConsole();
    EXPECT_EQ(tzcCreateKernel(&kernel.request, &second, nullptr), ztSTATUS_INVALID_ARGUMENT);
    EXPECT_THAT(hepTestTakeConsole(), testing::HasSubstr("has got its code before"));
    EXPECT_EQ(second.countOfArguments, 0u);
}

TEST(Kernel, OfTheExampleScalesItsIds) {
    constexpr uint32_t kResults = 0x7000000;
    // The example numbers its arguments differently from the texts above: the pointer is argument
    // 0 and the factor is argument 1.
    const std::vector<uint32_t> arguments[] = {{kResults}, {7}};
    TZC_HW_CONFIG chip = useChip("full");
    TZC_SYSTEM_CONTEXT context = {&chip, nullptr, ztoSHADER_AllocateVidMem, ztoSHADER_FreeVidMem};
    // The shader comes from the example as a plain pointer and not in a ShaderPtr, so the test
    // destroys it itself, after the states and the profile.
    NUR_Shader* shader = example::buildKernel();
    TZC_COMPILE_PARAM request = {.clientApi = NUR_CLIENT_CL,
                                 .systemContext = &context,
                                 .compileFlags = TZC_COMPILE_LEVELS | TZC_COMPILE_CODEGEN,
                                 .shader = shader};
    TZC_KERNEL_EXECUTABLE_PROFILE kep;
    TZC_HW_PIPELINE_SHADERS_STATES states;
    EXPECT_EQ(tzcInitializeHwPipelineShadersStates(&context, &states), ztSTATUS_OK);
    ASSERT_EQ(tzcCreateKernel(&request, &kep, &states), ztSTATUS_OK);
    const std::vector<uint32_t> results = resultsOf(chip, kep, states, arguments, kResults, 128);
    // Group 1 has the ids 64 to 127, and each stores 7 times the id opposite to it: 191 is 64 +
    // 127. Id 64 stores 7 * 127 = 889 and id 127 stores 7 * 64 = 448.
    for (uint32_t id = 64; id < 128; ++id) EXPECT_EQ(results[id], 7 * (191 - id));
    // The last word of group 0, which did not run. An index that is too low by one would show
    // here.
    EXPECT_EQ(results[63], 0u);
    (void)tzcFinalizeHwPipelineShadersStates(&context, &states);
    (void)tzcFinalizeKEP(&kep);
    (void)tzcDestroyShader(shader);
}

// Each invocation is a subgroup. A front end may read their numbers with a sign.
TEST(Kernel, NumbersItsSubgroups) {
    constexpr uint32_t kResults = 0x7000000;
    const std::vector<uint32_t> arguments[] = {{3, 100}, {}, {kResults}};
    // In the rows with number, it is -7, -3, 1 and 5 for the four ids. Four subgroups are less
    // than 5 only, hence 0, 0, 0, 1; read without a sign, -7 and -3 would be huge and give 1 too.
    // The MIN row writes -7 as ~0u - 6 and -3 as ~0u - 2.
    const struct {
        const char* code;
        std::vector<uint32_t> results;
    } rows[] = {
        {"MOV value, gl_NumSubgroups", {4, 4, 4, 4}},
        {"MOV value, gl_SubgroupID", {0, 1, 2, 3}},
        {"ADD value, gl_SubgroupSize, gl_SubgroupInvocationID", {1, 1, 1, 1}},
        {"NONUNIFORM_ELECT elected\nCSELECT.nz value, elected, 5u, 6u", {5, 5, 5, 5}},
        {"BITCAST count, gl_NumSubgroups\nSET.lt value, count, number", {0, 0, 0, 1}},
        {"MOV count, gl_NumSubgroups\nSET.gt value, count, number", {1, 1, 1, 0}},
        {"BITCAST count, gl_NumSubgroups\nMIN value, count, number", {~0u - 6, ~0u - 2, 1, 4}},
        {"BITCAST count, gl_SubgroupID\nSET.gt value, count, number", {1, 1, 1, 0}},
    };
    // The built-in numbers have to come out the same whether or not the shader says that it is for
    // OpenCL.
    for (const bool isOpenCl : {true, false}) {
        for (const auto& [code, results] : rows) {
            SCOPED_TRACE(code);
            std::string text = kTurning;
            // The declarations go before the first function. Those a row does not read are
            // declared all the same.
            text.insert(text.find("function"),
                        "uint in gl_NumSubgroups; uint in gl_SubgroupID; uint in gl_SubgroupSize;"
                        "uint in gl_SubgroupInvocationID; int global count; int global number;"
                        "bool global elected;\n");
            // -7, -3, 1 and 5
            text.insert(text.find("MUL     at"),
                        "CONVERT number, gl_GlobalInvocationID.x\nMAD number, number, 4, -7\n" +
                            std::string(code) + "\n");
            Kernel kernel("full", text.c_str());
            if (isOpenCl) nurShaderSetApi(kernel.shader.get(), NUR_API_CL, 0x01020000);
            ASSERT_EQ(kernel.create(), ztSTATUS_OK);
            EXPECT_EQ(resultsOf(kernel.chip, kernel.kep, kernel.states, arguments, kResults, 4, 0),
                      results);
        }
    }
}

// OpenCL asks for NaN, also where a factor is known to be 0.
TEST(Kernel, ZeroTimesInfinityIsNoNumber) {
    constexpr uint32_t kResults = 0x7000000, kInfinity = 0x7f800000;
    // scale.y carries the bits of infinity, and BITCAST brings them into x unchanged. A conversion
    // would instead make a large finite number of the integer.
    const std::vector<uint32_t> arguments[] = {{0, kInfinity}, {}, {kResults}};
    // The zero stands as the first or second factor, in a sum, and behind a MOV, where it is known
    // only after following y. DIV gets its NaN from infinity divided by itself.
    for (const char* code : {"MUL x, x, 0.0", "MUL x, 0.0, x", "MAD x, x, 0.0, 1.0",
                             "FMA x, 0.0, x, 1.0", "DIV x, x, x", "MOV y, 0.0\nMUL x, x, y"}) {
        SCOPED_TRACE(code);
        std::string text = kTurning;
        text.insert(text.find("function"), "float global x; float global y;\n");
        // Inserted after the shared memory has been read, just before the result is stored, so
        // value is overwritten. Only NaN differs from itself, so SET.ne gives 1 exactly when x is
        // no number.
        text.insert(text.find("MUL     at"),
                    "BITCAST x, scale.y\n" + std::string(code) + "\nSET.ne value, x, x\n");
        Kernel kernel("full", text.c_str());
        nurShaderSetApi(kernel.shader.get(), NUR_API_CL, 0x01020000);
        ASSERT_EQ(kernel.create(), ztSTATUS_OK);
        EXPECT_THAT(resultsOf(kernel.chip, kernel.kep, kernel.states, arguments, kResults, 4, 0),
                    ElementsAre(1, 1, 1, 1));
    }
}

// Each group turns its numbers round, in memory of its own: of so many, some must use it again.
TEST(Kernel, SharesMemoryInEachGroup) {
    // With a scale of {1, 0} each number is the id itself. Group 4000 has the ids 16000 to 16003,
    // so turned round it stores 16003 down to 16000.
    constexpr uint32_t kResults = 0x7000000, kGroup = 4000;
    const std::vector<uint32_t> arguments[] = {{1, 0}, {}, {kResults}};
    // With atomics, some chips have no place for it but a buffer.
    std::string changing = kTurning;
    // The two atomics take 7 away and add 2, so each number ends up 5 lower, which is the other
    // value of less. What they return in value does not matter, because the LOAD behind the
    // barrier overwrites it.
    changing.insert(changing.find("BARRIER"),
                    "ATOMSUB value, numbers, own, 7u\nATOMADD value, numbers, own, 2u\n");
    for (const char* chip : {"full", "small", "full+58+88", "full+58+88+90", "full+81", "full-81",
                             "full-22", "full+58-22"}) {
        for (const uint32_t less : {0, 5}) {
            Kernel kernel(chip, less ? changing.c_str() : kTurning);
            nurShaderSetApi(kernel.shader.get(), NUR_API_CL, 0x01020000);
            ASSERT_EQ(kernel.create(), ztSTATUS_OK);
            // The results need 4 * 4000 + 4 = 16004 words, since the group writes at its global
            // ids. Only the last four are its own.
            const std::vector<uint32_t> results =
                resultsOf(kernel.chip, kernel.kep, kernel.states, arguments, kResults,
                          4 * kGroup + 4, kGroup);
            EXPECT_THAT(std::span(results).last(4),
                        ElementsAre(16003 - less, 16002 - less, 16001 - less, 16000 - less))
                << chip;
        }
    }
}

// The chip reads its own memory by other instructions than a buffer. Here both hold the numbers of
// the group, and an instruction may get a pointer to either, or one that nobody knows.
TEST(Kernel, SharesMemoryWhereAllPointersReachIt) {
    constexpr uint32_t kResults = 0x7000000;
    const std::vector<uint32_t> arguments[] = {{1, 0}, {}, {kResults}};
    // Each text replaces the LOAD and leaves in value what it reads at other, through numbers,
    // through group or through both. As both places hold the same numbers, the right answer is the
    // same whichever pointer is taken, while an instruction of the wrong kind would read something
    // else.
    for (const std::string load : {
             "CSELECT.nz from, odd, numbers, group\n LOAD value, from, other",
             "MOV from, numbers\n JMPC.ne there, odd, 0u\n MOV from, group\n LABEL there:\n"
             "LOAD value, from, other",
             "PARM @read, [numbers, other, value]\n CALL @read\n"
             "PARM @read, [group, other, odd]\n CALL @read\n MAX value, value, odd",
             "STORE none, results, at, numbers\n LOAD from, results, at\n"
             "LOAD value, from, other",
             "MOV list[odd.x], numbers\n XOR_BITWISE odd, odd, 1u\n MOV list[odd.x], group\n"
             "MOV from, list[which.x]\n LOAD value, from, other",
             // Null, where the memory of the first group begins on the chip
             "MOV from, numbers\n MOV value, 77u\n JMPC.eq there, from, 0u\n"
             "LOAD value, from, other\n LABEL there:",
             "MOV from, numbers\n LOAD value, from, other\n CSELECT.nz value, from, value, 77u",
             // The distance between two places in one of them
             "ADD from, numbers, other\n SUB from, from, numbers\n ADD from, from, group\n"
             "LOAD value, from, 0u",
         }) {
        std::string text = kTurning;
        // The 29 characters are the whole instruction, including its four spaces. This comes
        // before the insertions, which would otherwise add text in which the landmark might be
        // found first.
        text.replace(text.find("LOAD    value, numbers, other"), 29, load);
        // Copies the group's numbers into results as well, before the barrier, so that they are
        // there when others read them. at - own is the byte offset of the group's first id, and
        // with results added, group is the address of that copy. odd differs between neighbours,
        // and which keeps its first value while a row changes odd.
        text.insert(text.find("BARRIER"), R"(
            MUL     at, gl_GlobalInvocationID.x, 4u
            STORE   none, results, at, value
            SUB     group, at, own
            ADD     group, group, results
            AND_BITWISE odd, gl_LocalInvocationID.x, 1u
            MOV     which, odd
            )");
        // The function @read gets its pointer as a plain uint parameter. The row with two calls
        // passes it numbers once and group once, so the same code has to serve both kinds of
        // memory.
        text.insert(text.find("function"), R"(uint global group; uint global odd; uint global from;
            uint[2] global list; uint global which;
            function @read(void)(uint inparm memory, uint inparm place, uint outparm number) {
                LOAD    number, memory, place
                RET
            }
            )");
        for (const char* chip : {"full", "small", "full+58+88", "full-22"}) {
            Kernel kernel(chip, text.c_str());
            ASSERT_EQ(kernel.create(), ztSTATUS_OK);
            // The group is 0 and the scale {1, 0}, so the numbers are 0 to 3 and come back turned
            // round. A 77 would mean that the address of numbers was taken for null.
            EXPECT_THAT(
                resultsOf(kernel.chip, kernel.kep, kernel.states, arguments, kResults, 4, 0),
                ElementsAre(3, 2, 1, 0))
                << chip << ": " << load;
        }
    }
}

TEST(Kernel, SharesWholeMatrices) {
    constexpr uint32_t kResults = 0x7000000;
    const std::vector<uint32_t> arguments[] = {{1, 0}, {}, {kResults}};
    std::string text = kTurning;
    // Reads the four numbers by rows and writes them back by columns, which transposes them.
    // Without the first barrier one invocation could read what another has already written, and
    // without the second the turning could begin before the matrix is complete.
    text.insert(text.find("LOAD"), R"(LOAD m, numbers{matrix 8 row_major}, 0u
            BARRIER
            STORE   m, numbers{matrix 8}, 0u, m
            BARRIER
            )");
    text.insert(text.find("function"), "mat2 global m;\n");
    Kernel kernel("full", text.c_str());
    ASSERT_EQ(kernel.create(), ztSTATUS_OK);
    // Group 1 shares 4, 5, 6, 7. Read as the rows (4, 5) and (6, 7) and stored by columns, they
    // become 4, 6, 5, 7, which turned round is 7, 5, 6, 4. The integers pass through a matrix of
    // floats, so their bits must come through unchanged.
    EXPECT_THAT(resultsOf(kernel.chip, kernel.kep, kernel.states, arguments, kResults, 8),
                ElementsAre(0, 0, 0, 0, 7, 5, 6, 4));
}

TEST(Kernel, WarnsOfPointersThatAreUsedForSomethingElse) {
    // Each row swaps the first occurrence of was for is. The pattern "^$" matches only an empty
    // console, so the rows that have it say that correct use brings no warning. The two rows with
    // ANY differ in the comparison alone: COMPARE sets all bits of a true component, SET gives 1,
    // whose highest bit is clear.
    const struct {
        const char *was, *is;
        uint32_t addressSpace;
        ztSTATUS status;
        const char* words;
    } rows[] = {
        {"", "", NUR_ADDRSPACE_GLOBAL, ztSTATUS_OK, "^$"},
        {"", "", NUR_ADDRSPACE_CONSTANT, ztSTATUS_OK,
         "STORE .* where 'results' points, which is constant memory"},
        {"results, at", "results, 2u", NUR_ADDRSPACE_GLOBAL, ztSTATUS_OK,
         "STORE .* takes a uint at the offset 2 from 'results', which counts bytes"},
        {"BARRIER", "BARRIER\nLSHIFT value, value, 33u", NUR_ADDRSPACE_GLOBAL, ztSTATUS_OK,
         "LSHIFT .* shifts by 33, which is the same as by 1"},
        {"numbers, other", "numbers, 3u", NUR_ADDRSPACE_GLOBAL, ztSTATUS_OK,
         "LOAD .* takes a uint at the offset 3 from 'numbers', which counts bytes"},
        {"BARRIER", "BARRIER\nMOV number, results", NUR_ADDRSPACE_GLOBAL, ztSTATUS_INVALID_DATA,
         "MOV .* the address in 'results'"},
        {"gl_GlobalInvocationID.x, 4u", "gl_GlobalInvocationID.x, 1u", NUR_ADDRSPACE_GLOBAL,
         ztSTATUS_OK, "STORE .* takes 'gl_GlobalInvocationID' for an offset"},
        {"STORE   none, results, at",
         "ADD at, results, gl_GlobalInvocationID.x\nSTORE none, at, 0u", NUR_ADDRSPACE_GLOBAL,
         ztSTATUS_OK, "STORE .* takes 'gl_GlobalInvocationID' for an offset"},
        {"BARRIER", "BARRIER\nMUL at, results, 3u", NUR_ADDRSPACE_GLOBAL, ztSTATUS_OK,
         "MUL .* the address of 'results'"},
        {"BARRIER", "BARRIER\nCOMPARE.lt pair, gl_GlobalInvocationID.xy, 3u\nANY at, pair",
         NUR_ADDRSPACE_GLOBAL, ztSTATUS_OK, "^$"},
        {"BARRIER", "BARRIER\nSET.lt pair, gl_GlobalInvocationID.xy, 3u\nANY at, pair",
         NUR_ADDRSPACE_GLOBAL, ztSTATUS_OK, "ANY .* 'pair' for its highest bit"},
        {"float uniform", "double uniform", NUR_ADDRSPACE_GLOBAL, ztSTATUS_OK,
         "'unread' .* the type double"},
    };
    for (const auto& [was, is, addressSpace, status, words] : rows) {
        SCOPED_TRACE(is);
        std::string text = kTurning;
        // An empty was is found at position 0 and replaces nothing, so the first two rows use the
        // base text as it is and differ in the address space.
        text.replace(text.find(was), std::string_view(was).size(), is);
        text.insert(text.find("function"), "float global number; ivec2 global pair;\n");
        Kernel kernel("full", text.c_str());
        nurShaderSetApi(kernel.shader.get(), NUR_API_CL, 0x01020000);
        // Overrides the address space that the constructor has set, which lets one row call the
        // results constant memory and so draw a warning for the STORE.
        findSymbol(kernel.shader.get(), "results")->addressSpace = addressSpace;
        hepTestCaptureConsole();
        EXPECT_EQ(kernel.create(), status);
        EXPECT_THAT(hepTestTakeConsole(), testing::ContainsRegex(words));
    }
}

TEST(Kernel, RefusesWhatIsNotThere) {
    // An entry that asks for two image formats but does not supply them. The last library row
    // points at it, while the one before has a count and no entries at all.
    TZC_LIB_LINK_ENTRY formats = {.linkLevel = NUR_LEVEL_MIDDLE, .pointCount = 1};
    formats.point.kind = TZC_LIB_LINK_IMAGE_FORMATS;
    formats.point.data.imageFormats.formatCount = 2;
    const struct {
        TZC_LIB_LINK_TABLE libraries;
        uint32_t flags;
        ztSTATUS status;
        const char* words;
    } rows[] = {
        {{}, 0, ztSTATUS_OK, ""},
        {{.count = 1}, 0, ztSTATUS_INVALID_ARGUMENT, "1 libraries"},
        {{.count = 1, .entries = &formats}, 0, ztSTATUS_INVALID_ARGUMENT, "2 formats"},
        {{}, NUR_UNIFLAG_MOVED_TO_CUBO, ztSTATUS_INVALID_DATA, "'scale' .* moved to a block"},
    };
    // The row is copied and not bound by reference, because the request takes the address of
    // libraries, and the rows themselves are const.
    for (auto [libraries, flags, status, words] : rows) {
        Kernel kernel("full", kTurning);
        kernel.request.libraryLinks = &libraries;
        // Added with |=, so the rows with 0 leave the flags of scale as the shader text made them.
        findSymbol(kernel.shader.get(), "scale")->flags |= flags;
        hepTestCaptureConsole();
        EXPECT_EQ(kernel.create(), status) << words;
        // faultOfReport compares the captured report with the status and the words expected, and
        // an empty string is its answer when they agree.
        EXPECT_EQ(faultOfReport(hepTestTakeConsole(), status, words), "");
    }
}

TEST(Kernel, ItsFunctionsTakeNumbersOfOneKind) {
    for (const auto& [call, words] :
         {std::pair("clamp, [number, 0, 1]", "clamp .* mixes the types float and int"),
          {"pow, [number, value]", "pow .* mixes the types float and uint"},
          {"clamp, [number, 0.0, 1.0]", "^$"}}) {
        std::string text = kTurning;
        // number is a float, so 0 and 1 in the first call are of another type and are refused,
        // while 0.0 and 1.0 are accepted. The conversions around the call bring the shared number
        // into it and back.
        text.insert(text.find("BARRIER"), "CONVERT number, value\nINTRINSIC number, " +
                                              std::string(call) + "\nCONVERT value, number\n");
        text.insert(text.find("function"), "float global number;\n");
        Kernel kernel("full", text.c_str());
        nurShaderSetApi(kernel.shader.get(), NUR_API_CL, 0x01020000);
        hepTestCaptureConsole();
        // Creation has to succeed exactly in the row that expects an empty console. An error
        // without a status, or a status without words, fails the test.
        EXPECT_EQ(kernel.create() == ztSTATUS_OK, words == std::string("^$")) << call;
        EXPECT_THAT(hepTestTakeConsole(), testing::ContainsRegex(words));
    }
}

// As OpenCL says, also of a kernel whose front end has named no API, or another.
TEST(Kernel, ItsPointersMayLeadIntoOneBuffer) {
    constexpr uint32_t kResults = 0x7000000;
    // scale and results get the same address. In this text scale is a single uint, which the lines
    // below turn into a second pointer.
    const std::vector<uint32_t> arguments[] = {{kResults}, {}, {kResults}};
    // The last row passes a constant of the clients where an API belongs. That is reported, and
    // the kernel is created all the same.
    const std::pair<uint16_t, const char*> apis[] = {
        {0, "^$"}, {NUR_API_ES, "^$"}, {NUR_CLIENT_CL, "has the API 9, which is no"}};
    for (const auto& [api, warning] : apis) {
        Kernel kernel("full", R"(VK:compute
        group_size 4 1 1
        uint uniform results;
        float uniform unread;
        uint uniform scale;
        uvec3 in gl_GlobalInvocationID;
        uint global at; uint global before; uint global behind; uint global none;
        function @main(void)() {
            MUL     at, gl_GlobalInvocationID.x, 8u
            LOAD    before, scale, at
            STORE   none, results, at, 7u
            LOAD    behind, scale, at
            ADD     behind, before, behind
            ADD     at, at, 4u
            STORE   none, results, at, behind
            RET
        })");
        // The constructor has marked only results as a pointer. Without these marks scale would be
        // a plain number, and the two could not lead to the same place.
        NUR_Symbol* second = findSymbol(kernel.shader.get(), "scale");
        second->addressSpace = NUR_ADDRSPACE_GLOBAL;
        second->uniform->isPointer = 1;
        nurShaderSetApi(kernel.shader.get(), api, 0x01020000);
        hepTestCaptureConsole();
        // The status is kept and asserted only after the console has been taken, so a failure to
        // create still shows what was printed.
        const ztSTATUS status = kernel.create();
        EXPECT_THAT(hepTestTakeConsole(), testing::ContainsRegex(warning));
        ASSERT_EQ(status, ztSTATUS_OK);
        const std::vector<uint32_t> results =
            resultsOf(kernel.chip, kernel.kep, kernel.states, arguments, kResults, 16);
        // Each id reads 0, stores 7 and reads again through the other pointer, so the sum is 7. If
        // the second load were merged with the first as if nothing lay between, the sum would be
        // 0; if the first moved behind the store, 14. The ids 4 to 7 write two words each, which
        // are words 8 to 15.
        EXPECT_THAT(std::span(results).last(8), testing::Each(7u)) << api;
    }
}

TEST(Kernel, ABoolIsMadeOfAnyNumber) {
    constexpr uint32_t kResults = 0x7000000;
    const std::vector<uint32_t> arguments[] = {{1, 0}, {}, {kResults}};
    // The first of the group has nothing but zeros.
    const std::pair<const char*, const char*> rows[] = {
        {"hvec4", "CONVERT number, value"},
        {"cvec4", "CONVERT number, value"},
        {"uchar_P4", "CONVERT number, value"},
        {"short_P2", "CONVERT number, value.xy"},
        {"ulvec4", "MOV_LONG number, 0u, value"},
        {"bvec4", "CONVERT number, value\nANY number.x, number"},
        {"bvec4", "SET.gt number, value, 0u\nALL number.x, number"},
    };
    // Each row makes number from the id in another type. The ids 2 and 3 show whether it really
    // becomes a bool, since they would otherwise store 2 and 3. The long of the MOV_LONG row has a
    // 0 in one half, so a test of that half alone would call each of them false.
    for (const auto& [type, code] : rows) {
        SCOPED_TRACE(type);
        const std::string text = R"(VK:compute
        group_size 4 1 1
        uint uniform results; float uniform unread; uvec2 uniform scale;
        uvec3 in gl_GlobalInvocationID; uint global at; uint global none;
        uvec4 global value; bvec4 global truth; )" +
                                 std::string(type) + " global number;\nfunction @main(void)() {" +
                                 "\nMOV value, gl_GlobalInvocationID.x\n" + code + R"(
            CONVERT truth.y, number.x
            CONVERT value, truth.y
            MUL     at, gl_GlobalInvocationID.x, 4u
            STORE   none, results, at, value.x
            RET
        })";
        Kernel kernel("full", text.c_str());
        nurShaderSetApi(kernel.shader.get(), NUR_API_CL, 0x01020000);
        ASSERT_EQ(kernel.create(), ztSTATUS_OK);
        EXPECT_THAT(resultsOf(kernel.chip, kernel.kep, kernel.states, arguments, kResults, 4, 0),
                    ElementsAre(0, 1, 1, 1));
    }
}

// Whichever of them it reads, and which of them the chip delivers.
TEST(Kernel, KnowsItsPlace) {
    constexpr uint32_t kResults = 0x7000000, kGroup = 3, kSize = 4;
    const std::vector<uint32_t> arguments[] = {{1, 0}, {}, {kResults}};
    // In group 3 of size 4, global ids begin at 12 and go up by 1, local ids begin at 0, and what
    // belongs to the whole group has a step of 0.
    const struct {
        std::string name;
        uint32_t first, step;  // in the first invocation of the group, and from each to the next
    } inputs[] = {
        {"gl_GlobalInvocationID", kGroup * kSize, 1},
        {"gl_LocalInvocationID", 0, 1},
        {"gl_LocalInvocationIndex", 0, 1},
        {"gl_WorkGroupID", kGroup, 0},
        {"gl_WorkGroupIndex", kGroup, 0},
        {"gl_WorkGroupSize", kSize, 0},
    };
    for (const char* chip : {"full+41", "full-41", "small"}) {
        // Only the first two inputs tell the invocations apart and start at a known word, so they
        // serve as the place to store at. Each is combined with every pair of inputs to read,
        // including a pair of the same one.
        for (const auto& place : std::span(inputs).first(2)) {
            for (const auto& a : inputs) {
                for (const auto& b : inputs) {
                    SCOPED_TRACE(chip + (" " + place.name) + " " + a.name + " " + b.name);
                    std::string text =
                        "VK:compute\ngroup_size 4 1 1\nuint uniform results; "
                        "float uniform unread; uvec2 uniform scale; "
                        "uint global at; uint global value; uint global none;\n";
                    // Declares an input once, even if it is place, a and b at the same time.
                    // Comparing addresses works because place, a, b and input all refer to
                    // elements of the one array.
                    for (const auto& input : inputs) {
                        if (&input == &place || &input == &a || &input == &b)
                            text += (input.name.ends_with("Index") ? "uint in " : "uvec3 in ") +
                                    input.name + ";\n";
                    }
                    text += "function @main(void)() {\nMUL at, " + place.name +
                            ".x, 4u\nMAD value, " + a.name + ".x, 100u, " + b.name +
                            ".x\nSTORE none, results, at, value\nRET\n}";
                    Kernel kernel(chip, text.c_str());
                    // A front end may give one to every input.
                    for (const std::string& name : {place.name, a.name, b.name})
                        nurSymbolSetLocation(findSymbol(kernel.shader.get(), name.c_str()), 0);
                    ASSERT_EQ(kernel.create(), ztSTATUS_OK);
                    const std::vector<uint32_t> results = resultsOf(
                        kernel.chip, kernel.kep, kernel.states, arguments, kResults, 16, kGroup);
                    for (uint32_t i = 0; i < kSize; ++i) {
                        // For example, with the global id as place, gl_WorkGroupID as a and
                        // gl_LocalInvocationID as b, the third invocation stores at word 12 + 2 =
                        // 14 the value 100 * 3 + 2 = 302. The factor 100 keeps the two inputs
                        // apart in the sum.
                        EXPECT_EQ(results[place.first + i],
                                  100 * (a.first + i * a.step) + b.first + i * b.step);
                    }
                }
            }
        }
    }
}

// Each of the four invocations stores the same.
TEST(Kernel, ComputesWithVectorsAndNarrowNumbers) {
    constexpr uint32_t kResults = 0x7000000;
    const std::vector<uint32_t> arguments[] = {{1, 0}, {}, {kResults}};
    // results holds what one invocation stores. at begins as 4 * id, and a row whose results are a
    // vector multiplies it by their number of words, so the invocations do not overlap. MIN of an
    // id and 0u gives 0, yet comes from an input, so what is computed from it is not written as a
    // constant in the text.
    const struct {
        const char* declarations;
        const char* code;
        std::vector<uint32_t> results;
    } rows[] = {
        {"ivec16 global wide",
         "MUL at, at, 16u\nMOV wide, ivec16(0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15)\n"
         "STORE wide, results, at, wide",
         {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15}},
        {"cvec16 global wide",
         "MUL at, at, 4u\nMOV wide, 7\nSTORE wide, results, at, wide",
         {0x07070707, 0x07070707, 0x07070707, 0x07070707}},
        {"ivec8 global wide; bvec8 global which",
         "MUL at, at, 8u\nMOV wide, ivec8(1, 5, 2, 6, 3, 7, 4, 8)\nSET.gt which, wide, 4\n"
         "INTRINSIC wide, select, [which, wide, 0]\nSTORE wide, results, at, wide",
         {0, 5, 0, 6, 0, 7, 0, 8}},
        {"ivec8 global wide; int global number",
         "MUL at, at, 8u\nMOV wide, ivec8(1, 2, 3, 4, 5, 6, 7, 8)\n"
         "MIN value, gl_GlobalInvocationID.x, 0u\nADD value, value, 1u\nCONVERT number, value\n"
         "LSHIFT ivec4 wide, number.xxxx, 3\nADD wide, wide, ivec8(1, 2, 3, 4, 5, 6, 7, 8)\n"
         "BITINSERT wide, wide, 5, 8, 4\nSTORE wide, results, at, wide",
         {0x509, 0x50a, 0x50b, 0x50c, 0x50a, 0x50c, 0x50e, 0x510}},
        {"ivec8[2] global list; ivec8 global wide",
         "MUL at, at, 8u\nMOV ivec8 list[0], 7\nMOV ivec8 list[2], ivec8(1, 2, 3, 4, 5, 6, 7, 8)\n"
         "MIN value, gl_GlobalInvocationID.x, 0u\nADD value, value, 2u\nLDARR wide, list, value\n"
         "SUB value, 2u, value\nSTARR list, value, wide\nADD wide, wide, ivec8 list[0]\n"
         "STORE wide, results, at, wide",
         {2, 4, 6, 8, 10, 12, 14, 16}},
        {"ivec8 global wide",
         "MUL at, at, 8u\nMOV wide, ivec8(1, 2, 3, 4, 5, 6, 7, 8)\n"
         "INTRINSIC wide, madsat, [wide, 0x20000000, -1]\nSTORE wide, results, at, wide",
         {0x1fffffff, 0x3fffffff, 0x5fffffff, 0x7ffffffe, 0x7ffffffe, 0x7ffffffe, 0x7ffffffe,
          0x7ffffffe}},
        {"vec4 global a; vec4 global b",
         "MUL at, at, 4u\nMIN value, gl_GlobalInvocationID.x, 0u\nCONVERT a, value.x\nADD a, a, "
         "vec4(1.0, 2.0, 0.0, 5.0)\nMOV b, vec4(0.0, 3.0, 4.0, 6.0)\n"
         "INTRINSIC a, cross, [a, b]\nCONVERT ivec4 b, a\nSTORE ivec4 b, results, at, ivec4 b",
         {8, 0xfffffffc, 3, 0}},
        {"short global number",
         "SUB value, gl_GlobalInvocationID.x, 9u\nCONVERT number, value\n"
         "CSELECT.lz value, number, 70000u, 80000u\nSTORE value, results, at, value",
         {70000}},
        // No register extends the sign of -20. A vector that is known is as narrow as one that is
        // not.
        {"usvec2 global bits; svec2 global number; svec2 global known; ivec4 global wide",
         "MUL at, at, 4u\nMIN value, gl_GlobalInvocationID.x, 0u\nADD value, value, 65516u\n"
         "CONVERT bits, value.xx\nCONVERT number, bits\nADD known, svec2(2, 19), 3\n"
         "MIN bits, svec2 number, svec2 known\nCONVERT wide.xy, svec2 bits\n"
         "MAX number, known, number\nCONVERT wide.zw, number.xxxy\n"
         "STORE wide, results, at, wide",
         {0xffffffec, 0xffffffec, 5, 22}},
        {"ucvec2 global bits; cvec2 global number; cvec2 global known; ivec4 global wide",
         "MUL at, at, 4u\nMIN value, gl_GlobalInvocationID.x, 0u\nADD value, value, 236u\n"
         "CONVERT bits, value.xx\nCONVERT number, bits\nADD known, cvec2(2, 19), 3\n"
         "MIN bits, cvec2 number, cvec2 known\nCONVERT wide.xy, cvec2 bits\n"
         "MAX number, known, number\nCONVERT wide.zw, number.xxxy\n"
         "STORE wide, results, at, wide",
         {0xffffffec, 0xffffffec, 5, 22}},
        // Where a uchar meets chars, the result says whether there are signs, but for MIN the first
        // source does. A move keeps the bits.
        {"uchar global bits; char global number; ivec4 global wide",
         "MUL at, at, 4u\nMOV bits, 200\nMOV number, bits\nMAX number, number, 3\n"
         "CONVERT wide.x, number\nDIV number, bits, 7\nCONVERT wide.y, number\n"
         "RSHIFT number, bits, 2\nCONVERT wide.z, number\nMOV number, -3\n"
         "MIN number, bits, number\nCONVERT wide.w, number\nSTORE wide, results, at, wide",
         {3, 0u - 8, 0u - 14, 0u - 56}},
        {"char global number; int global quotient",
         "DIV number, uchar 200, char 7\nCONVERT quotient, number\n"
         "STORE quotient, results, at, quotient",
         {0u - 8}},
        // The narrower of two that are compared counts in full.
        {"uchar global c; char global minus; ushort global s; bool global is; ivec4 global wide",
         "MUL at, at, 4u\nMIN value, gl_GlobalInvocationID.x, 0u\nADD value, value, 200u\n"
         "CONVERT c, value\nCONVERT minus, c\nMUL value, value, 300u\nCONVERT s, value\n"
         "SET.lt is, c, 300u\nCONVERT wide.x, is\nCOMPARE.gt wide.y, minus, -300\n"
         "SET.lt is, minus, s\nCONVERT wide.z, is\nMOV wide.w, 7\nSTORE wide, results, at, wide\n"
         "JMPC.ge over, c, 300u\nMOV wide.w, 9\nSTORE wide, results, at, wide\nLABEL over:",
         {1, 0xffffffff, 1, 9}},
        // Also where its register has other bits beyond it: here 200 for the char -56.
        {"uchar global c; char global minus; int global zero; bool global is; ivec4 global wide",
         "MUL at, at, 4u\nMIN value, gl_GlobalInvocationID.x, 0u\nCONVERT zero, value\n"
         "ADD value, value, 200u\nCONVERT c, value\nCONVERT minus, c\n"
         "SET.lt is, minus, zero\nCONVERT wide.x, is\nSET.gt is, zero, minus\n"
         "CONVERT wide.y, is\nSET.lt is, minus, 0\nCONVERT wide.z, is\n"
         "SET.gt is, 0, minus\nCONVERT wide.w, is\nSTORE wide, results, at, wide",
         {1, 1, 1, 1}},
        {"char global minus; ushort global s; bool global is; ivec2 global pair; ivec4 global wide",
         "MUL at, at, 4u\nMOV value, 2u\nMOV minus, -16\nSET.lt is, value, minus\n"
         "CONVERT wide.x, is\nMIN value, gl_GlobalInvocationID.x, 0u\nADD value, value, 200u\n"
         "CONVERT minus, value\nCONVERT s, value\nMIN wide.y, minus, s\n"
         "INTRINSIC wide.z, max, [s, minus]\nMAX pair, cvec2(255, 3), ivec2(-7, -7)\n"
         "MOV wide.w, pair.x\nSTORE wide, results, at, wide",
         {1, 0u - 56, 200, 0xffffffff}},
    };
    for (const auto& [declarations, code, expected] : rows) {
        SCOPED_TRACE(code);
        const std::string text = std::string(R"(VK:compute
        group_size 4 1 1
        uint uniform results; float uniform unread; uvec2 uniform scale;
        uvec3 in gl_GlobalInvocationID; uint global at; uint global value; )") +
                                 declarations + ";\nfunction @main(void)() {\n" +
                                 "MUL at, gl_GlobalInvocationID.x, 4u\n" + code + "\nRET\n}";
        Kernel kernel("full", text.c_str());
        nurShaderSetApi(kernel.shader.get(), NUR_API_CL, 0x01020000);
        ASSERT_EQ(kernel.create(), ztSTATUS_OK);
        std::vector<uint32_t> all;
        // Four copies, one for each invocation of group 0. Comparing the whole vector also finds
        // words that were written in the wrong place.
        for (int i = 0; i < 4; ++i) all.insert(all.end(), expected.begin(), expected.end());
        EXPECT_EQ(
            resultsOf(kernel.chip, kernel.kep, kernel.states, arguments, kResults, all.size(), 0),
            all);
    }
}

TEST(Kernel, IsToldWhatToComputeWithInstead) {
    // With hasLongs at 0 the empty code is refused already, because the text below loads an lvec4.
    // The rows behind it allow longs and add an instruction that has to be replaced by others, and
    // the report has to name both.
    const struct {
        uint32_t hasLongs;
        const char* code;
        ztSTATUS status;
        const char* reason;
    } rows[] = {
        {0, "", ztSTATUS_INVALID_DATA, "for LOAD .* must have -OCLINT64INVIR:1"},
        {1, "", ztSTATUS_OK, ""},
        {1, "ADD number, number, number", ztSTATUS_INVALID_DATA, "for ADD .* LONGLO and LONGHI"},
        {1, "CONVERT small, value\nCSELECT.lz value, small, 1.0, value", ztSTATUS_FAILED,
         "for SELECT .* floats, which CONVERT makes of halves"},
    };
    for (const auto& [hasLongs, code, status, reason] : rows) {
        SCOPED_TRACE(reason);
        const OptionWord option(ztOPTION_CL_INT64_IN_NUR, hasLongs);
        // An lvec4 takes 4 * 8 = 32 bytes, so it is read from byte 0 and written to byte 32, and
        // the float at byte 64 begins right behind it.
        const std::string text = std::string(R"(VK:compute
        group_size 4 1 1
        uint uniform results; float uniform unread; uvec2 uniform scale;
        lvec4 global number; half global small; float global value;
        function @main(void)() {
            LOAD    number, results, 0u
            LOAD    value, results, 64u
            )") + code + R"(
            STORE   number, results, 32u, number
            STORE   value, results, 64u, value
            RET
        })";
        Kernel kernel("full", text.c_str());
        nurShaderSetApi(kernel.shader.get(), NUR_API_CL, 0x01020000);
        hepTestCaptureConsole();
        EXPECT_EQ(kernel.create(), status);
        const std::string console = hepTestTakeConsole();
        EXPECT_EQ(faultOfReport(console, status, reason), "");
        // A refusal has to stand alone, without warnings beside it that would distract from the
        // reason.
        EXPECT_EQ(console.find("Warning"), console.npos) << console;
    }
}

TEST(Kernel, WithoutItsSharedMemoryIsNoticed) {
    // Each mistake changes one thing in a kernel that shares numbers between its invocations. Some
    // are refused, while those with ztSTATUS_OK only print a warning and still give a kernel.
    const struct {
        void (*make)(NUR_Shader*, NUR_Symbol* numbers);
        ztSTATUS status;
        const char* report;
    } mistakes[] = {
        {[](NUR_Shader* shader, NUR_Symbol*) { nurShaderSetWorkGroupSize(shader, 0, 0, 0); },
         ztSTATUS_INVALID_DATA, "Error -17: .*shares 'numbers'"},
        {[](NUR_Shader* shader, NUR_Symbol* numbers) {
             nurSymbolSetSharedMemory(shader, numbers, 0);
         },
         ztSTATUS_INVALID_DATA, "Error -17: .*shared memory of no bytes"},
        {[](NUR_Shader* shader, NUR_Symbol* numbers) {
             numbers->storageBlock->flags = shader->localMemorySize = 0;
             numbers->flags &= ~NUR_SYMFLAG_COMPILER_GEN;
         },
         ztSTATUS_OK, "Warning -17: 'numbers' .* nurSymbolSetSharedMemory"},
        {[](NUR_Shader*, NUR_Symbol* numbers) { nurSymbolSetBinding(numbers, 0, 3); }, ztSTATUS_OK,
         "Warning -17: 'numbers' .* shared memory, which takes no binding"},
        {[](NUR_Shader* shader, NUR_Symbol*) {
             findSymbol(shader, "scale")->uniform->bindingKey = 0xfff;
         },
         ztSTATUS_OK, "Warning -17: .* 'scale', which is no argument"},
        {[](NUR_Shader* shader, NUR_Symbol*) {
             findSymbol(shader, "tile")->addressSpace = NUR_ADDRSPACE_LOCAL;
         },
         ztSTATUS_OK, "Warning -17: each invocation .* its own 'tile'"},
        {[](NUR_Shader* shader, NUR_Symbol*) {
             shader->kernelFunction = findFunction(shader, "other");
         },
         ztSTATUS_INVALID_ARGUMENT, "Error -13: the kernelFunction .* 'other', and must be main"},
        {[](NUR_Shader* shader, NUR_Symbol*) {
             findSymbol(shader, "unread")->typeId = findSymbol(shader, "pair")->typeId;
         },
         ztSTATUS_INVALID_DATA, "Error -17: 'unread' .* a struct, which no argument"},
    };
    std::string text = kTurning;
    // Adds what single rows need: an array of its own for each invocation, a struct type for an
    // argument to take over, and a second function. All rows get them, so none of them may cause a
    // refusal by itself.
    text.insert(text.find("function"),
                "uint[4] global tile;\nstruct Pair { int a; int b; }\nstruct Pair global pair;\n"
                "function @other(void)() { RET }\n");
    // A write to tile, so that the variable is used when a row declares it as local memory.
    text.insert(text.find("BARRIER"), "MOV tile[1], 1u\n");
    for (const auto& [make, status, report] : mistakes) {
        Kernel kernel("full", text.c_str());
        nurShaderSetApi(kernel.shader.get(), NUR_API_CL, 0x01020000);
        // make runs after the API is set and before creation, and gets numbers looked up already,
        // since several of the mistakes concern that symbol.
        make(kernel.shader.get(), findSymbol(kernel.shader.get(), "numbers"));
        hepTestCaptureConsole();
        EXPECT_EQ(kernel.create(), status) << report;
        EXPECT_THAT(hepTestTakeConsole(), testing::ContainsRegex(report));
    }
}

// at is place * scale.x + the local id. With 1u as place, each group computes the same offsets and
// stores its differing global ids there, which is worth a warning. A place that depends on the
// group, or a stored constant, gives none.
TEST(Kernel, GroupsThatShareTheMemoryOfAnArgumentAreNoticed) {
    const struct {
        const char* place;  // that the code adds to its own in the group
        const char* stored;
        const char* warning;
    } rows[] = {
        {"1u", "gl_GlobalInvocationID.x", "all work groups .* share the memory of 'results'"},
        {"gl_GlobalInvocationID.x", "7u", "^$"},
        {"gl_WorkGroupIndex", "gl_GlobalInvocationID.x", "^$"},
        {"gl_WorkGroupID.x", "gl_GlobalInvocationID.x", "^$"},
        {"gl_LocalInvocationID.x", "7u", "^$"},  // there may be only one group
    };
    for (const auto& [place, stored, warning] : rows) {
        SCOPED_TRACE(place);
        const std::string text = std::string(R"(VK:compute
        group_size 4 1 1
        uint uniform results; float uniform unread; uvec2 uniform scale;
        uvec3 in gl_GlobalInvocationID; uvec3 in gl_LocalInvocationID; uvec3 in gl_WorkGroupID;
        uint in gl_WorkGroupIndex; uint global at; uint global none;
        function @main(void)() {
            MAD     at, )") + place +
                                 R"(, scale.x, gl_LocalInvocationID.x
            STORE   none, results, at, )" +
                                 stored +
                                 R"(
            RET
        })";
        Kernel kernel("full", text.c_str());
        nurShaderSetApi(kernel.shader.get(), NUR_API_CL, 0x01020000);
        // Marks the memory behind results as local, although the kernel takes it as an argument.
        // The warning is about this address space, where a kernel may expect memory of its own for
        // each group.
        findSymbol(kernel.shader.get(), "results")->addressSpace = NUR_ADDRSPACE_LOCAL;
        hepTestCaptureConsole();
        EXPECT_EQ(kernel.create(), ztSTATUS_OK);
        EXPECT_THAT(hepTestTakeConsole(), testing::ContainsRegex(warning));
    }
}

TEST(Kernel, ReadsOnlyWhatItsDriverKnows) {
    // Everything declared here has a set and a binding but is no argument of the kernel. Reading
    // or writing it gives a warning and no refusal, and the third row shows that a declaration
    // that nothing uses stays silent.
    const std::tuple<const char*, const char*, const char*> rows[] = {
        {"struct B buffer layout(set=0 binding=3) b;", "LOAD value, uint b, 0u",
         "'b' .* has no memory: a buffer is an argument"},
        {"struct B uniform layout(set=0 binding=3) b;", "LOAD value, uint b, 0u",
         "'b' .* has no memory: a buffer is an argument"},
        {"struct B buffer layout(set=0 binding=3) b;", "", "^$"},
        {"image_2d uniform layout(set=0 binding=3) b; vec4 global t;",
         "MOV t, 1.0\nIMG_WRITE t, b, ivec2(0, 0), t", "reads 'b', which is no argument"},
        {"sampler2D uniform layout(set=0 binding=3) b; vec4 global t;",
         "TEXLD t, b, vec2(0.5, 0.5), [lod, 0.0]\nCONVERT value, t.x",
         "reads 'b', which is no argument"},
    };
    for (const auto& [declared, code, warning] : rows) {
        SCOPED_TRACE(code);
        std::string text = kTurning;
        text.insert(text.find("function"), std::string("struct B { uint a; }\n") + declared);
        // The landmark includes the name results because an earlier STORE with the same spacing
        // writes to numbers.
        text.insert(text.find("STORE   none, results"), std::string(code) + "\n");
        Kernel kernel("full", text.c_str());
        hepTestCaptureConsole();
        EXPECT_EQ(kernel.create(), ztSTATUS_OK);
        EXPECT_THAT(hepTestTakeConsole(), testing::ContainsRegex(warning));
    }
}

TEST(Kernel, PointersThatAreNotMarkedAreNoticed) {
    // Both marks together are silent, one without the other is named by what it lacks, and with
    // neither the compiler notices that the code uses the argument as an address.
    const struct {
        uint32_t isPointer, addressSpace;
        const char* warning;
    } rows[] = {
        {1, NUR_ADDRSPACE_GLOBAL, "^$"},
        {1, NUR_ADDRSPACE_NONE, "'results' has isPointer .*, and no addressSpace"},
        {0, NUR_ADDRSPACE_GLOBAL, "'results' has an addressSpace, and no isPointer"},
        {0, NUR_ADDRSPACE_NONE, "takes its argument 'results' for an address"},
    };
    for (const auto& [isPointer, addressSpace, warning] : rows) {
        Kernel kernel("full", kTurning);
        nurShaderSetApi(kernel.shader.get(), NUR_API_CL, 0x01020000);
        NUR_Symbol* results = findSymbol(kernel.shader.get(), "results");
        results->uniform->isPointer = isPointer;
        results->addressSpace = addressSpace;
        hepTestCaptureConsole();
        EXPECT_EQ(kernel.create(), ztSTATUS_OK);
        const std::string console = hepTestTakeConsole();
        EXPECT_THAT(console, testing::ContainsRegex(warning));
        // One mistake gives at most one line, so the warning about the marks is not followed by a
        // second one about the same symbol.
        EXPECT_LE(std::ranges::count(console, '\n'), 1) << console;
    }
}

TEST(Kernel, AsksForTheBufferOfPrintf) {
    Kernel kernel("full");
    NUR_Symbol* buffer = findSymbol(kernel.shader.get(), "results");
    // Turns results from an argument into the buffer for printf: the storage class says what it
    // is, and the key 0xfff takes it out of the numbered arguments.
    buffer->storageClass = NUR_UNIFORM_PRINTF_ADDRESS;
    buffer->uniform->bindingKey = 0xfff;
    ASSERT_EQ(kernel.create(), ztSTATUS_OK);
    EXPECT_TRUE(kernel.kep.usesPrintf);
    // scale and unread are left as constants. The address of the buffer appears once among the
    // private constants instead, from which a driver learns that it has to supply it.
    EXPECT_EQ(kernel.kep.countOfConstants, 2u);
    const TZC_STATIC_PRIV_MAPPING_TABLE& supplied = kernel.kep.sep.staticPrivMapping;
    EXPECT_EQ(std::ranges::count(
                  std::span(supplied.privConstantMappings, supplied.countOfPrivConstantMapping),
                  TZC_PRIV_CONST_PRINTF_ADDRESS, &TZC_PRIV_CONST_MAPPING::privConstKind),
              1);
}

TEST(Kernel, ThatWasAskedForAsOneSaysSo) {
    // Tested with and without the request flag, so a shader flag that is set in each case would
    // fail as well as one that is never set.
    for (const uint32_t flag : {0u, uint32_t{TZC_COMPILE_KERNEL_FLAG}}) {
        Kernel kernel("full");
        kernel.request.compileFlags |= flag;
        ASSERT_EQ(kernel.create(), ztSTATUS_OK);
        EXPECT_EQ((kernel.shader->flags & NUR_SHADERFLAG_KERNEL_REQUEST) != 0, flag != 0);
    }
}

TEST(Kernel, InAProgramNeedsNoLink) {
    // Starts at a value other than 0, so the check at the end shows that the call has written to
    // it. The second call shows that the result may be left out.
    uint32_t result = 7;
    EXPECT_EQ(tzcLinkKernelProgram(nullptr, &result), ztSTATUS_OK);
    EXPECT_EQ(tzcLinkKernelProgram(nullptr, nullptr), ztSTATUS_OK);
    EXPECT_EQ(result, 0u);
}

TEST(Kernel, HasAnEmptyProfileAfterAFailure) {
    ztSTATUS status = ztSTATUS_FAILED;
    // Each turn lets one more allocation succeed before one fails, until creation gets through.
    // Every allocation in create() thus fails once as the first to do so.
    for (uint64_t successes = 0; status != ztSTATUS_OK; ++successes) {
        // Checked at the start of a turn, when the Kernel of the turn before has been destroyed,
        // so a block of video memory left behind by its failure shows up here.
        ASSERT_EQ(hepTestVideoMemoryNodeCount(), 0);
        Kernel kernel("full");
        // Set only after the Kernel is built and lifted right after create(), so reading the
        // shader and the checks below work with normal allocation.
        hepTestFailAllocationsAfter(successes);
        status = kernel.create();
        hepTestFailAllocationsAfter(kHepNeverFail);
        // The profile has to be whole or empty: valid with three arguments after success, invalid
        // with none after any failure.
        ASSERT_EQ(tzcIsValidSEP(&kernel.kep.sep) != 0, status == ztSTATUS_OK) << successes;
        ASSERT_EQ(kernel.kep.countOfArguments, status == ztSTATUS_OK ? 3u : 0u) << successes;
        // Ends the loop if creation keeps failing for some other reason than the allocations.
        ASSERT_LT(successes, 1000u);
    }
}

// The index would be the x alone.
TEST(Kernel, HasNoInvocationIndexInGroupsOfUnknownSize) {
    // The text has no group_size, so only the call to nurShaderSetWorkGroupSize makes the size
    // known. The index needs the sizes in x and y: in a group of 4 x 2 x 1 the invocation (1, 1,
    // 0) has the index 1 * 4 + 1 = 5.
    for (const bool isSized : {false, true}) {
        Kernel kernel("full", R"(VK:compute
            uint in gl_LocalInvocationIndex;
            uint uniform results;
            float uniform unread;
            uvec2 uniform scale;
            uint global none;
            function @main(void)() {
                STORE none, results, 0u, gl_LocalInvocationIndex
            })");
        nurShaderSetApi(kernel.shader.get(), NUR_API_CL, 0x01020000);
        if (isSized) nurShaderSetWorkGroupSize(kernel.shader.get(), 4, 2, 1);
        const ztSTATUS status = isSized ? ztSTATUS_OK : ztSTATUS_INVALID_DATA;
        hepTestCaptureConsole();
        EXPECT_EQ(kernel.create(), status);
        EXPECT_EQ(faultOfReport(hepTestTakeConsole(), status, "reads 'gl_LocalInvocationIndex'"),
                  "");
    }
}

// A group with barriers must have all its registers at a time. Here neither the kernel nor the chip
// says how many invocations it has.
TEST(Kernel, WithBarriersMayLeaveItsSizeOpen) {
    Kernel kernel("full", R"(VK:compute
        uint uniform results;
        float uniform unread;
        uvec2 uniform scale;
        uint global none;
        function @main(void)() {
            STORE   none, results, 0u, scale.x
            BARRIER
            STORE   none, results, 4u, scale.y
            RET
        })");
    nurShaderSetApi(kernel.shader.get(), NUR_API_CL, 0x01020000);
    // Takes the assumed size away, which would otherwise stand in for the one the kernel leaves
    // open. useCaps then makes a whole configuration from the changed caps, and the context still
    // points at it because chip is assigned in place.
    kernel.chip.caps.assumedWorkGroupSize = 0;
    kernel.chip = useCaps(kernel.chip.caps);
    EXPECT_EQ(kernel.create(), ztSTATUS_OK);
}

TEST(Kernel, MistakesAreNamed) {
    // The functions take the whole Kernel, because the mistakes lie in the request, the context or
    // the info as well as in the shader. Each starts from a fresh one, so they do not add up.
    const struct {
        void (*make)(Kernel&);
        ztSTATUS status;
        const char* reason;
    } mistakes[] = {
        {[](Kernel& k) { k.request.shader = nullptr; }, ztSTATUS_INVALID_ARGUMENT, "no shader"},
        {[](Kernel& k) { k.shader->kind = NUR_SHADER_FRAGMENT; }, ztSTATUS_INVALID_ARGUMENT,
         "fragment stage"},
        {[](Kernel& k) { findSymbol(k.shader.get(), "unread")->uniform->bindingKey = 0; },
         ztSTATUS_INVALID_DATA, "both argument 0"},
        {[](Kernel& k) { k.shader->kernelFunction = nullptr; }, ztSTATUS_INVALID_DATA,
         "no kernelFunction"},
        {[](Kernel& k) { nurShaderSetWorkGroupSize(k.shader.get(), 4, 0, 1); },
         ztSTATUS_INVALID_DATA, "4 x 0 x 1"},
        {[](Kernel& k) { k.context.allocateVideoMemory = nullptr; }, ztSTATUS_INVALID_ARGUMENT,
         "video-memory functions"},
        {[](Kernel& k) { k.context.allocateVideoMemory = [](auto...) { return ztSTATUS{1}; }; },
         ztSTATUS_OUT_OF_MEMORY, "allocateVideoMemory returns 1, and no address"},
        {[](Kernel& k) { memset(&k.info, 0x11, sizeof k.info); }, ztSTATUS_INVALID_DATA,
         "list of properties that is none"},
        {[](Kernel& k) {
             // Makes results a pointer whose type is float. An address has to be held in an
             // integer, so the type is refused.
             const auto results = findSymbol(k.shader.get(), "results");
             k.shader->clientKind = NUR_CLIENT_VK;
             results->uniform->isPointer = 1;
             results->typeId = NUR_TYPE_FLOAT;
         },
         ztSTATUS_INVALID_DATA, "'results' is a pointer of the type float"},
        {[](Kernel& k) {
             // Static, because the request keeps its address after this function has returned.
             static TZC_SHADER_RESOURCE_LAYOUT layout;
             k.request.resourceLayout = &layout;
         },
         ztSTATUS_INVALID_ARGUMENT, "a kernel has a resourceLayout"},
        // The driver chooses its size.
        {[](Kernel& k) { nurShaderSetWorkGroupSize(k.shader.get(), 0, 0, 0); }, ztSTATUS_OK, ""},
    };
    for (const auto& [make, status, reason] : mistakes) {
        Kernel kernel("full");
        make(kernel);
        hepTestCaptureConsole();
        EXPECT_EQ(kernel.create(), status) << reason;
        EXPECT_EQ(faultOfReport(hepTestTakeConsole(), status, reason), "");
    }
}

}  // namespace
