/*
 * Checks where uniforms end up in constant registers and sampler slots. Most tests write a small
 * shader with reading(), run the TZC_UA pass on it through a Subject, and compare the places,
 * spelled out by placesOf(), with an expected string. The UnifiedUniforms tests pair a vertex and
 * a fragment shader in a Program, whose allocate() gathers both into one table so that they are
 * placed together. The LayoutUniforms tests hand the compiler a resource layout before the pass,
 * which then decides what has a place and how large it is. Whatever a test sets on symbols or on
 * the request has to be set before the allocation.
 */
#include <random>
#include <set>

#include "bed/seeds.h"
#include "codegen/passes.h"
#include "codegen/uniforms/allocator.h"
#include "hwpass/fixture.h"
#include "hwpass/immediates.h"
#include "nur/emitter.h"
#include "nur/res_alloc.h"
#include "tzc/nur/api.h"

using namespace tzc;

namespace {

// "c3.yz" for constant registers, "s5" for a sampler slot, "-" for no place.
std::string placeOf(const NUR_Symbol* symbol) {
    if (!isPlaced(symbol->uniform)) return "-";
    const std::string number = std::to_string(symbol->uniform->hwReg);
    if (_tzcUA_IsSamplerUniform(symbol)) return "s" + number;
    std::string place = "c" + number + ".";
    // Only the first register is spelled out, so a vec2[8] at register 0 reads "c0.xy" like a
    // single vec2. How far an array reaches shows only in where its neighbours go.
    for (uint32_t i = 0; i < NUR_Symbol_GetRegComponentCount(symbol); ++i) {
        place += "xyzw"[nurSwizzleChannel(symbol->uniform->swizzle, i)];
    }
    return place;
}

std::string placesOf(const NUR_Shader* shader) {
    std::string places;
    // The order is that of the shader's own uniform list, not that of the registers, so an
    // expected string can be read alongside the declarations.
    for (uint32_t id : idsOf(shader->uniforms)) {
        places += (places.empty() ? "" : " ") + placeOf(symbolAt(shader, id));
    }
    return places;
}

// A shader that reads the x of each of the operands, and samples those whose name starts with t.
std::string reading(const std::string& stage, const std::string& uniforms,
                    const std::vector<std::string>& operands) {
    std::string code;
    // The index in an operand is what tells the allocator how much of an array is needed: "a[3]"
    // reads a fixed element, "a[i.x]" one that is known only at run time.
    for (const std::string& operand : operands) {
        code +=
            operand[0] == 't' ? "TEXLD r, " + operand + ", 0.5\n" : "MOV r.x, " + operand + ".x\n";
    }
    // The global i is declared for the operands that index with i.x.
    return withMain("ES30:" + stage + "\nlevel 8\nvec4 out r;\nint global i;\n" + uniforms, code);
}

// Front ends mark what the source text uses; here only the code counts.
void forgetUses(NUR_Shader* shader) {
    // Without this a uniform that is declared but never read could still count as used and take a
    // place, and a test that expects "-" for it would fail.
    for (uint32_t id : idsOf(shader->uniforms)) symbolAt(shader, id)->flags &= ~NUR_UNIFLAG_USED;
}

// In the first case d needs two channels where c0 has one left, so it opens c1, and the later e
// goes back to fill c0.w. In the fourth a[3] is the highest element read, so a takes c0 to c3, b
// starts at c4, and c still fits into the unused c0.zw.
TEST(UniformAllocator, PacksIntoTheLowestRegisterWithRoom) {
    const struct {
        const char* uniforms;
        // A run-time index takes the array whole, so b lands on c8 behind vec4[8]. In mat2[4] the
        // index counts registers: a[2] is the third, the first of the second matrix, and since
        // that matrix is kept whole, b starts at c4.
        std::vector<std::string> read;
        // Constants may share channels if their values lie there in the same order. With 1, 2, 3
        // in c0.yzw, the pair 2, 3 is found at c0.zw and 1 at c0.y, but 3, 2 is the wrong way
        // round and gets c1.xy.
        const char* places;
    } cases[] = {
        {"float uniform a; float uniform b; float uniform c; vec2 uniform d; float uniform e;",
         {"a", "b", "c", "d", "e"},
         "c0.x c0.y c0.z c1.xy c0.w"},
        {"float uniform a; vec3 uniform b;", {"a", "b"}, "c0.x c0.yzw"},
        {"vec4 uniform a; vec4 uniform b;", {"b"}, "- c0.xyzw"},
        {"vec2[8] uniform a; mat3 uniform b; vec2 uniform c;",
         {"a[3]", "a[1]", "b[0]", "c"},
         "c0.xy c4.xyz c0.zw"},
        {"vec4[8] uniform a; vec4 uniform b;", {"a[i.x]", "b"}, "c0.xyzw c8.xyzw"},
        {"mat2[4] uniform a; vec4 uniform b;", {"a[2]", "b"}, "c0.xy c4.xyzw"},
        {"float uniform p; vec3 uniform a = vec3(1.0, 2.0, 3.0); vec2 uniform b = vec2(2.0, 3.0);"
         "float uniform c = float(1.0); vec2 uniform d = vec2(3.0, 2.0);",
         {"p", "a", "b", "c", "d"},
         "c0.x c0.yzw c0.zw c0.y c1.xy"},
        {"sampler2D[3] uniform t; sampler2D uniform tUnused; sampler2D uniform t2;",
         {"t[0]", "t2"},
         "s0 - s3"},
    };
    for (const auto& [uniforms, read, places] : cases) {
        Subject subject(reading("fragment", uniforms, read));
        // Has to happen before the pass, or the uniforms that are declared but not read would not
        // be sure to come out as "-".
        forgetUses(subject.shader.get());
        ASSERT_EQ(subject.run(TZC_PASS(TZC_UA)), "");
        EXPECT_EQ(placesOf(subject.shader.get()), places) << uniforms;
    }
}

// The place of t2 or a shows the size of what is in front of it: 2 times 3 elements push it to 6,
// and 3 times 5 to 15. The number read counts through all the elements, so t[5] is the last of
// sampler2D[2][3].
TEST(UniformAllocator, AnArrayOfArraysHasAPlaceForEachElement) {
    const struct {
        const char* uniforms;
        std::vector<std::string> read;
        const char* places;
    } cases[] = {
        {"sampler2D[2][3] uniform t; sampler2D uniform t2;", {"t[5]", "t2"}, "s0 s6"},
        {"sampler2D[3][5] uniform t; sampler2D uniform t2;", {"t[0]", "t2"}, "s0 s15"},
        {"image_2d[2][3] uniform p; vec4 uniform a;", {"p[5]", "a"}, "c0.xyzw c6.xyzw"},
    };
    for (const auto& [uniforms, read, places] : cases) {
        Subject subject(reading("fragment", uniforms, read));
        ASSERT_EQ(subject.run(TZC_PASS(TZC_UA)), "");
        EXPECT_EQ(placesOf(subject.shader.get()), places) << uniforms;
    }
    // 3 times 6 makes 18 samplers, more than the 16 that a fragment shader gets here, although
    // only the first is read.
    Subject tooMany(reading("fragment", "sampler2D[3][6] uniform t;", {"t[0]"}));
    tooMany.run(TZC_PASS(TZC_UA));
    EXPECT_EQ(tooMany.compiler.err, kNoSamplerSlot);
}

TEST(UniformAllocator, KeepsGroupsTogetherAndStartsAtXWhenTold) {
    Subject subject(reading("vertex",
                            "float uniform one = float(1.0); vec2 uniform v = vec2(4.0, 5.0);"
                            "float uniform a; vec2 uniform b; float uniform five = float(5.0);",
                            {"one", "v", "a", "b", "five"}));
    // Both fields get the same number, which makes b the end of the group that a begins. The two
    // then take registers in a row, c1 and c2, although a alone would have fitted into c0.w.
    subject.symbol("a")->uniform->groupEnd = subject.symbol("b")->uniform->physicalIndex = 77;
    // The value 5.0 already lies in c0.z as the second half of v. The flag rules that channel out,
    // so the constant gets a register where it can begin at x.
    subject.symbol("five")->flags2 |= NUR_SYMFLAG2_START_AT_X;
    ASSERT_EQ(subject.run(TZC_PASS(TZC_UA)), "");
    EXPECT_EQ(placesOf(subject.shader.get()), "c0.x c0.yz c1.x c2.xy c3.x");
    // The address counts bytes: four to each channel and sixteen to a register. As v begins at
    // c0.y, it lies 4 bytes behind the start of the constants.
    EXPECT_EQ(subject.symbol("v")->uniform->address, 4 * 0xC000 + 4u);
}

// A legacy driver's counters have uniforms of their own, and are read through the buffer's.
TEST(UniformAllocator, CountersOfOneBufferTakeItsPlaceAndNoOther) {
    const struct {
        const char* uniforms;
        const char* places;
    } cases[] = {
        {"uint uniform all; uint uniform a; uint uniform b; uint uniform rest;",
         "c0.x c0.x c0.x c0.y"},
        {"uint uniform a; uint uniform b; uint uniform rest; uint uniform all;",
         "c0.x c0.x c0.y c0.x"},
    };
    for (const auto& [uniforms, places] : cases) {
        // Nothing reads the uniform called all, yet it gets a place, because the counters are
        // linked to it.
        Subject subject(reading("fragment", uniforms, {"a", "b", "rest"}));
        for (const char* counter : {"a", "b"}) {
            subject.symbol(counter)->flags |= NUR_UNIFLAG_ATOMIC_COUNTER;
            // The link holds the id of the buffer's symbol. Both counters name the same one, so
            // all three share c0.x and rest takes the next channel. The second case declares the
            // buffer last, to show that the order doesn't matter.
            subject.symbol(counter)->uniform->linkedSymbol = subject.symbol("all")->id;
        }
        ASSERT_EQ(subject.run(TZC_PASS(TZC_UA)), "");
        EXPECT_EQ(placesOf(subject.shader.get()), places) << uniforms;
    }
}

// The array t has two elements, so the slots always cover a run of three. Without an offset t
// comes first: s16 and s17, then s18 for t2. With an offset of 20 the run starts there, but is
// filled from the top: t has s21 and s22, and t2 has s20. A chip that goes from the bottom turns
// this round.
TEST(UniformAllocator, NumbersSamplersAsTheChipDoes) {
    const struct {
        TZC_HW_CONFIG chip;
        int32_t offsetBase;  // -1: the shader has no offset
        const char* places;
    } cases[] = {
        {chipWith({}), -1, "s16 s18"},
        {chipWith({TZC_HW_SAMPLER_BASE_STATES}), -1, "s0 s2"},
        {chipWith({}), 20, "s21 s20"},
        {chipWith({TZC_HW_SAMPLERS_FROM_BOTTOM}), 20, "s20 s22"},
        {chipWith({TZC_HW_SAMPLER_BASE_STATES}), 20, "s1 s0"},
    };
    for (const auto& [chip, offsetBase, places] : cases) {
        Subject subject(
            reading("vertex", "sampler2D[2] uniform t; sampler2D uniform t2;", {"t[0]", "t2"}),
            chip);
        // The mode and the base belong together; a base of -1 goes with the mode switched off.
        subject.shader->isSamplerOffsetMode = offsetBase >= 0;
        subject.shader->samplerBase = offsetBase;
        ASSERT_EQ(subject.run(TZC_PASS(TZC_UA)), "");
        EXPECT_EQ(placesOf(subject.shader.get()), places);
    }
}

// The limits are tested from both sides: 320 registers and 16 samplers fit, one more of either
// doesn't. For the vec4 arrays the last element has to be read, as only registers up to the
// highest index read are taken. A sampler array counts in full, even if only t[0] is read.
TEST(UniformAllocator, FailsWhenTheLastElementHasNoRoom) {
    const struct {
        const char* uniforms;
        const char* read;
        TZC_ERR err;
    } cases[] = {
        {"vec4[320] uniform a;", "a[319]", TZC_OK},
        {"vec4[321] uniform a;", "a[320]", kNoConstantSpace},
        {"sampler2D[16] uniform t;", "t[0]", TZC_OK},
        {"sampler2D[17] uniform t;", "t[0]", kNoSamplerSlot},
    };
    for (const auto& [uniforms, read, err] : cases) {
        Subject subject(reading("fragment", uniforms, {read}));
        subject.run(TZC_PASS(TZC_UA));
        EXPECT_EQ(subject.compiler.err, err) << uniforms;
        // The flag has to tell a failed allocation from a finished one, so that it is set only
        // when there was no error.
        EXPECT_EQ(subject.shader->isUniformsAllocated, !err);
    }
}

// A chip without immediates reads them from the registers behind the last that is taken.
TEST(UniformAllocator, LateNumbersHaveTheRestOfTheRegisters) {
    TZC_HW_CONFIG chip = chipWith({{TZC_HW_IMMEDIATES, false}});
    // Six registers are few enough to be used up by the array and the late numbers: with four
    // taken, the first two numbers get c4 and c5, and the third has no room.
    chip.caps.constRegCount = 6;
    for (uint32_t taken = 3; taken <= 6; ++taken) {
        Subject subject(reading("fragment", "vec4[" + std::to_string(taken) + "] uniform a;",
                                {"a[" + std::to_string(taken - 1) + "]"}),
                        chip);
        NUR_Shader* shader = subject.shader.get();
        ASSERT_EQ(subject.run(TZC_PASS(TZC_UA)), "");
        for (uint32_t number = 0; number < 3; ++number) {
            Emitter code = Emitter::atEnd(shader->mainFunction);
            // The numbers 0.3, 1.3 and 2.3 differ, so none of them can share the place of an
            // earlier one.
            code.into(subject.symbol("r")).add(subject.symbol("r"), 0.3f + number);
            ASSERT_EQ(code.finish(), TZC_OK);
            // Called directly, after the pass has already fixed the places of the other uniforms;
            // those must stay, so a number can only go behind them.
            const TZC_ERR err = _tzcUA_PlaceLateNumbers(shader, &chip, &shader->pool.mm);
            ASSERT_EQ(err, taken + number < 6 ? TZC_OK : kNoConstantSpace) << taken << number;
            if (err) break;
            // On success the number in the instruction has been replaced by a uniform that holds
            // it.
            const NUR_Operand* source = subject.insts().back()->src[1];
            ASSERT_TRUE(uniformIn(source));
            // Only the register is compared, not the channel. Two characters are enough, as the
            // highest register here is c5.
            EXPECT_EQ(placeOf(source->symbol).substr(0, 2), "c" + std::to_string(taken + number));
        }
    }
}

// ---- all stages at once

struct Program {
    Program(const std::string& vertexText, const std::string& fragmentText)
        : vertex(vertexText), fragment(fragmentText) {
        // Both shaders forget their marks, so a test that reads nothing has to set
        // NUR_UNIFLAG_USED itself if it wants places.
        forgetUses(vertex.shader.get());
        forgetUses(fragment.shader.get());
    }
    TZC_ERR allocate(const TZC_HW_CONFIG& chip = useChip()) {
        // Stages that the program lacks stay null in the array.
        NUR_Shader* shaders[TZC_PEP_STAGE_COUNT] = {};
        shaders[TZC_PEP_STAGE_VERTEX] = vertex.shader.get();
        shaders[TZC_PEP_STAGE_FRAGMENT] = fragment.shader.get();
        TZC_GLOBAL_UNIFORM_TABLE table;
        // The table is set up, then filled from the shaders, then allocated from, in this order.
        // It is built afresh in each call, so a second call links the same shaders again and
        // starts from what the first left in them. An error in any step ends the call and is
        // returned, which is how conflicts of locations reach the tests.
        TZC_TRY(tzcUF_InitGlobalUniformTable(&table, shaders, nullptr, &vertex.shader->pool.mm, 0));
        TZC_TRY(tzcUF_BuildGlobalUniformTable(&table));
        return tzcUA_AllocUnifiedUniforms(&table, &chip);
    }
    Subject vertex, fragment;
};

TEST(UnifiedUniforms, StagesAgreeAndNoTwoUniformsMeet) {
    for (uint32_t seed : seeds(60)) {
        std::mt19937 random(seed);
        const auto below = [&](uint32_t limit) { return static_cast<uint32_t>(random() % limit); };
        std::string declared[2];
        std::vector<std::string> read[2];
        for (int n = 0; n < 12; ++n) {
            const char* types[] = {"float", "vec2", "vec3", "vec4", "mat2", "mat3"};
            // Two in three uniforms are no arrays, which is written as length 0; the others have
            // one to six elements.
            const uint32_t length = below(3) ? 0 : 1 + below(6);
            const std::string name = "u" + std::to_string(n);
            const std::string line = types[below(6)] +
                                     (length ? "[" + std::to_string(length) + "]" : "") +
                                     " uniform " + name + ";\n";
            // A stage declares a uniform three times in four, and reads three in four of those it
            // declares. So some are shared, some belong to one stage, and some are declared but
            // never read.
            for (int stage = 0; stage < 2; ++stage) {
                if (!below(4)) continue;
                declared[stage] += line;
                // For a length of 0 the limit becomes 1, which gives index 0 and avoids a
                // remainder by zero.
                if (below(4))
                    read[stage].push_back(name + "[" + std::to_string(below(length + !length)) +
                                          "]");
            }
        }
        Program program(reading("vertex", declared[0], read[0]),
                        reading("fragment", declared[1], read[1]));
        // Stages may be linked again.
        const TZC_HW_CONFIG chip = useChip(seed % 2 ? "no-immediates" : "reference");
        // The second round meets shaders whose uniforms already have places, and must come to a
        // valid result again.
        for (const char* link : {"first", "second"})
            ASSERT_EQ(program.allocate(chip), TZC_OK) << link;

        // The first map finds a uniform that has different places in the two stages, the second
        // finds a channel that belongs to two uniforms. Both are keyed by things that the stages
        // have in common: names, and registers with their channels.
        std::map<std::string, std::string> placeOfName;
        std::map<std::pair<uint32_t, uint32_t>, std::string> holder;
        for (const Subject* stage : {&program.vertex, &program.fragment}) {
            for (const NUR_Inst* inst : stage->insts()) {
                const NUR_Symbol* symbol = inst->src[0]->symbol;
                const std::string name = textAt(stage->shader.get(), symbol->nameId);
                ASSERT_TRUE(isPlaced(symbol->uniform));
                // The element that is read must lie within the registers that were set aside for
                // the uniform.
                ASSERT_LT(constantOffsetOf(inst->src[0]), int(usedRegCountOf(symbol)));
                // If the name is already there, emplace() leaves the map as it is and returns the
                // earlier entry, so the place seen first is compared with the present one.
                EXPECT_EQ(placeOfName.emplace(name, placeOf(symbol)).first->second,
                          placeOf(symbol));
                for (uint32_t reg = 0; reg < usedRegCountOf(symbol); ++reg) {
                    // All four channels are looked up even for a float, so the unused parts of a
                    // swizzle also have to point to channels that the uniform owns.
                    for (uint32_t i = 0; i < NUR_CHANNEL_COUNT; ++i) {
                        const std::pair channel = {symbol->uniform->hwReg + reg,
                                                   nurSwizzleChannel(symbol->uniform->swizzle, i)};
                        EXPECT_EQ(holder.emplace(channel, name).first->second, name) << seed;
                    }
                }
            }
        }
    }
}

// As the checks of addresses bring them: a number may have a uniform that nobody has read so far.
TEST(UnifiedUniforms, NumbersThatAreReadLaterGetTheirPlaces) {
    const TZC_HW_CONFIG chip = useChip("no-immediates");
    const std::string uniforms = "vec4 uniform a; float uniform old = float(0.3);";
    // For 0.3 the shader already has the uniform old, which was left without a place because
    // nothing read it. For 0.7 there is none yet. Either way the number has to end in a register.
    for (const float number : {0.3f, 0.7f}) {
        Program program(reading("vertex", uniforms, {"a"}), reading("fragment", uniforms, {"a"}));
        ASSERT_EQ(program.allocate(chip), TZC_OK);
        const Subject& fragment = program.fragment;
        Emitter code = Emitter::atEnd(fragment.shader->mainFunction);
        code.into(fragment.symbol("r")).add(fragment.symbol("a"), number);
        ASSERT_EQ(code.finish(), TZC_OK);
        bool isChanged;
        // Has to come before the pass is run again: it puts a uniform where the new instruction
        // has its number, and the pass then finds that uniform without a place.
        ASSERT_EQ(moveValuesToUniforms(fragment.insts().back(), &chip, &isChanged), TZC_OK);
        // Only the fragment shader is allocated again, so the shared uniform a must not move; the
        // last check compares it with the vertex shader, which has not been touched.
        ASSERT_EQ(program.fragment.run(TZC_PASS(TZC_UA)), "");
        const NUR_Operand* source = fragment.insts().back()->src[1];
        ASSERT_TRUE(uniformIn(source));
        EXPECT_TRUE(isPlaced(source->symbol->uniform)) << number;
        EXPECT_EQ(placeOf(fragment.symbol("a")), placeOf(program.vertex.symbol("a")));
    }
}

TEST(UnifiedUniforms, AGroupHasTheMembersThatAnyStageReads) {
    const std::string uniforms =
        "vec4 uniform a; vec4 uniform b; vec4 uniform c; sampler2D uniform t;";
    Program program(reading("vertex", uniforms, {"a", "c", "t"}),
                    reading("fragment", uniforms, {"a", "b", "c", "t"}));
    for (const Subject* stage : {&program.vertex, &program.fragment}) {
        // The group runs from a to c, and with b in the middle. The marks are set in both stages,
        // since each has symbols of its own.
        stage->symbol("a")->uniform->groupEnd = stage->symbol("c")->uniform->physicalIndex = 2;
    }
    ASSERT_EQ(program.allocate(), TZC_OK);
    EXPECT_EQ(placesOf(program.fragment.shader.get()), "c0.xyzw c1.xyzw c2.xyzw s0");
    // The vertex shader never reads b, but b still has c1 there. Otherwise c would follow a
    // directly in this stage and lie elsewhere than in the other.
    EXPECT_EQ(placesOf(program.vertex.shader.get()), "c0.xyzw c1.xyzw c2.xyzw s0");
}

// A driver then looks up where each of them went.
TEST(UnifiedUniforms, EachStageSaysWhetherASamplerHasTheNumberThatItAskedFor) {
    const std::string uniforms = "sampler2D uniform t; sampler2D uniform t2;";
    // The number is a pair of bits: bit 0 lets the vertex shader ask for another slot, bit 1 the
    // fragment shader. With 2, for instance, only the fragment shader asks for slot 3.
    for (const uint32_t asked : {0, 1, 2, 3}) {
        Program program(reading("vertex", uniforms, {"t", "t2"}),
                        reading("fragment", uniforms, {"t", "t2"}));
        const auto ask = [](const Subject& stage, bool isOther) {
            stage.symbol("t")->uniform->requestedReg = 0;
            // The second sampler gets slot 1 in any case. A request for 1 is thus met, while one
            // for 3 is not and has to be reported.
            stage.symbol("t2")->uniform->requestedReg = isOther ? 3 : 1;
        };
        ask(program.vertex, asked & 1);
        ask(program.fragment, asked & 2);
        ASSERT_EQ(program.allocate(), TZC_OK);
        EXPECT_EQ(placesOf(program.fragment.shader.get()), "s0 s1");
        // Although the places are shared, the flag is kept for each stage, because the stages may
        // have asked for different slots.
        EXPECT_EQ(program.vertex.shader->isSamplerRemapped, asked & 1) << asked;
        EXPECT_EQ(program.fragment.shader->isSamplerRemapped, asked >> 1) << asked;
    }
}

TEST(UnifiedUniforms, APlaceIsOneThatEachStageHas) {
    const std::string uniforms =
        "vec4[9] uniform a; vec4 uniform b; sampler2D uniform t; sampler2D uniform t2;";
    const struct {
        // Reading a[8] takes nine registers and b one more, so ten are just enough. Each failing
        // case lowers a single limit by one, which shows that the smaller stage decides, and that
        // samplers are limited both in total and per stage.
        uint32_t vertexRegs, fragmentRegs, samplers, samplersOfStage;
        TZC_ERR err;
    } cases[] = {
        {10, 10, 2, 2, TZC_OK},          {9, 10, 2, 2, kNoConstantSpace},
        {10, 9, 2, 2, kNoConstantSpace}, {10, 10, 1, 2, kNoSamplerSlot},
        {10, 10, 2, 1, kNoSamplerSlot},
    };
    for (const auto& [vertexRegs, fragmentRegs, samplers, samplersOfStage, err] : cases) {
        // Without unified registers each stage has a limit of its own, which the next two lines
        // set.
        TZC_HW_CONFIG chip = chipWith({{TZC_HW_UNIFIED_CONST_REGS, false}});
        chip.caps.stageConstRegCount[TZC_PEP_STAGE_VERTEX] = vertexRegs;
        chip.caps.stageConstRegCount[TZC_PEP_STAGE_FRAGMENT] = fragmentRegs;
        chip.caps.samplerCount = samplers;
        chip.caps.maxStageSamplers = samplersOfStage;
        const std::vector<std::string> all = {"a[8]", "b", "t", "t2"};
        Program program(reading("vertex", uniforms, all), reading("fragment", uniforms, all));
        EXPECT_EQ(program.allocate(chip), err)
            << vertexRegs << " " << fragmentRegs << " " << samplers << " " << samplersOfStage;
    }
}

TEST(UnifiedUniforms, AFailureLeavesEachStageToItself) {
    const std::string shared = "vec4[100] uniform both;";
    for (const bool wasLinkedBefore : {false, true}) {
        // Together the first pair needs one register for both[0] and 300 for a, which fits. Once
        // the fragment shader reads both[99], the shared array takes 100 registers, and 400 are
        // more than there are.
        Program program(reading("vertex", shared + "vec4[300] uniform a;", {"both[0]", "a[299]"}),
                        reading("fragment", shared, {"both[0]"}));
        // The second round starts from a vertex shader that already has shared places, which the
        // failure then has to take back.
        if (wasLinkedBefore) {
            ASSERT_EQ(program.allocate(), TZC_OK);
        }
        Program other(reading("vertex", shared, {}), reading("fragment", shared, {"both[99]"}));
        std::swap(program.fragment.shader, other.fragment.shader);
        EXPECT_EQ(program.allocate(), kNoConstantSpace);
        // No half-finished places may remain, since the stage is allocated by itself next.
        EXPECT_EQ(placesOf(program.vertex.shader.get()), "- -");
        EXPECT_FALSE(program.vertex.shader->isUnifiedUniforms);
        EXPECT_EQ(program.vertex.run(TZC_PASS(TZC_UA)), "");
        // Alone, the vertex shader reads only both[0], so one register is enough for that array
        // and a follows at c1.
        EXPECT_EQ(placesOf(program.vertex.shader.get()), "c0.xyzw c1.xyzw");
        std::swap(program.fragment.shader, other.fragment.shader);  // each back to its compiler
    }
}

// The array a covers locations 4 to 6. Another name at 4, or a itself at 9, contradicts the vertex
// shader; b at 6 lies in the middle of a, and b at 7 is free. No stage reads any of them, so
// locations are checked for declared uniforms too.
TEST(UnifiedUniforms, LocationsMustAgree) {
    const struct {
        const char* fragment;
        TZC_ERR err;
    } cases[] = {
        {"vec4[3] uniform layout(location=4) a;", TZC_OK},
        {"vec4 uniform layout(location=7) b;", TZC_OK},
        {"vec4 uniform layout(location=4) b;", TZC_ERR_LOCATION_MISMATCH},
        {"vec4[3] uniform layout(location=9) a;", TZC_ERR_LOCATION_MISMATCH},
        {"vec4 uniform layout(location=6) b;", TZC_ERR_LOCATION_USED_TWICE},
    };
    for (const auto& [fragment, err] : cases) {
        Program program(reading("vertex", "vec4[3] uniform layout(location=4) a;", {}),
                        reading("fragment", fragment, {}));
        EXPECT_EQ(program.allocate(), err) << fragment;
    }
}

// A stage has no two uniforms of one kind and name, but `t` may be a sampler and an image.
TEST(UnifiedUniforms, AStageSharesWhatIsOfOneKindAndName) {
    // In the text the image is called other; both get the name t only once the shaders have been
    // read.
    const std::string sampler = "sampler2D uniform t;", image = "image_2d uniform other;",
                      located = "sampler2D uniform layout(location=1) t;",
                      locatedImage = "image_2d uniform layout(location=2) other;";
    const struct {
        std::string vertex, fragment;
        const char *vertexPlaces, *fragmentPlaces;
    } cases[] = {
        {"vec4 uniform t;", image, "c0.xyzw", "c1.xyzw"},
        {sampler + image, sampler, "s0 c0.xyzw", "s0"},
        {sampler + image, image + sampler, "s0 c0.xyzw", "c0.xyzw s0"},
        {located + image, located, "s0 c0.xyzw", "s0"},
        {located + locatedImage, locatedImage + located, "s0 c0.xyzw", "c0.xyzw s0"},
    };
    for (const auto& [vertex, fragment, vertexPlaces, fragmentPlaces] : cases) {
        Program program(reading("vertex", vertex, {}), reading("fragment", fragment, {}));
        for (const Subject* stage : {&program.vertex, &program.fragment}) {
            NUR_Shader* shader = stage->shader.get();
            uint32_t name;
            // Each shader has its own strings, so the name is added to both and the id is used
            // only within its shader.
            ASSERT_EQ(NUR_Shader_AddString(shader, "t", &name), TZC_OK);
            for (uint32_t id : idsOf(shader->uniforms)) {
                symbolAt(shader, id)->nameId = name;
                // Program has cleared this flag and no code reads these uniforms, so without it
                // they would have no places.
                symbolAt(shader, id)->flags |= NUR_UNIFLAG_USED;
            }
        }
        EXPECT_EQ(program.allocate(), TZC_OK) << vertex << fragment;
        EXPECT_EQ(placesOf(program.vertex.shader.get()), vertexPlaces) << vertex << fragment;
        EXPECT_EQ(placesOf(program.fragment.shader.get()), fragmentPlaces) << vertex << fragment;
    }
}

// ---- by a resource layout

TEST(LayoutUniforms, EveryBindingAndRangeHasItsWholePlace) {
    Subject subject(reading("fragment", R"(
        uint[3] uniform block_addr layout(set=0 binding=1) blocks;
        sampler2D[2] uniform layout(set=1 binding=0) t;
        vec2 uniform layout(offset=20) pushed;
        float uniform constant = float(0.1);)",
                            {"blocks[0]", "t[1]", "pushed", "constant"}));
    // The declaration has only an offset, so the kind of storage is set here, before the pass
    // looks for the range that holds it.
    subject.symbol("pushed")->storageClass = NUR_UNIFORM_PUSH_CONSTANT;
    // Each entry gives the type, the set, the binding and the number of elements.
    const TZC_PROG_VK_BINDING bindings[] = {{TZC_DESCRIPTOR_STORAGE_BUFFER, 0, 0, 2},
                                            {TZC_DESCRIPTOR_UNIFORM_BUFFER, 0, 1, 3},
                                            {TZC_DESCRIPTOR_COMBINED_IMAGE_SAMPLER, 1, 0, 2}};
    const TZC_PUSH_CONST_RANGE ranges[] = {{0, 16}, {20, 8}};
    TZC_SHADER_RESOURCE_LAYOUT layout = {3, bindings, 2, ranges};
    // The request keeps only a pointer, so the layout and the arrays it points to must live until
    // the pass has run.
    subject.compiler.request.resourceLayout = &layout;
    ASSERT_EQ(subject.run(TZC_PASS(TZC_UA)), "");

    // The first binding is not read, but its two elements still hold c0 and c1, so blocks has c2
    // to c4 in x. The range that begins at byte 20 is 4 bytes into a register. It takes c2.yzw,
    // with byte 16 at y, so pushed, at byte 20, is c2.zw. The constant then fits into c3.y.
    EXPECT_EQ(placesOf(subject.shader.get()), "c2.x s0 c2.zw c3.y");
    const TZC_SHADER_RES_ALLOC& record = *subject.shader->resAlloc;
    const auto words = [](const TZC_RES_BINDING_ALLOC& entry) {
        return std::vector{entry.isUsed, entry.hwReg, entry.hwRegCount};
    };
    // The three words say whether the shader uses the binding, where it begins and how many
    // registers or slots it has. The unread one still reports its place.
    EXPECT_THAT(words(record.bindings[0]), testing::ElementsAre(0, 0, 2));
    EXPECT_THAT(words(record.bindings[1]), testing::ElementsAre(1, 2, 3));
    EXPECT_THAT(words(record.bindings[2]), testing::ElementsAre(1, 0, 2));
    EXPECT_FALSE(record.pushConsts[0].isUsed);
    EXPECT_EQ(record.pushConsts[1].hwReg, 2u);
    // The range begins amid a register, and has all of it from there on.
    EXPECT_EQ(record.pushConsts[1].swizzle, NUR_Enable_2_Swizzle(NUR_ENABLE_YZW));
}

TEST(LayoutUniforms, APushedBlockBelongsToTheRangeThatItBeginsWith) {
    Subject subject(reading("fragment", "vec4 uniform layout(offset=16) pushed;", {"pushed"}));
    subject.symbol("pushed")->storageClass = NUR_UNIFORM_PUSH_CONSTANT;
    // Marks the uniform as a block that is accessed like a buffer, so it is matched with ranges by
    // where it begins.
    subject.symbol("pushed")->uniform->flags |= NUR_UNIREC_BUFFER_ACCESS;
    // Two may begin alike.
    const TZC_PUSH_CONST_RANGE ranges[] = {{0, 16}, {16, 16}, {16, 32}};
    TZC_SHADER_RESOURCE_LAYOUT layout = {0, nullptr, 3, ranges};
    subject.compiler.request.resourceLayout = &layout;
    ASSERT_EQ(subject.run(TZC_PASS(TZC_UA)), "");
    EXPECT_EQ(placesOf(subject.shader.get()), "c0.xyzw");
    const TZC_PUSH_CONST_ALLOC* entries = subject.shader->resAlloc->pushConsts;
    EXPECT_FALSE(entries[0].isUsed);
    // Both ranges that start at byte 16 are given the register of the block, as the shader cannot
    // tell which of them was meant. The range at 0 has no reader and is not used.
    for (const uint32_t i : {1, 2}) {
        EXPECT_TRUE(entries[i].isUsed);
        EXPECT_EQ(entries[i].hwReg, 0u);
    }
}

// The short ones come first.
TEST(LayoutUniforms, VariablesOfOneBindingShareThePlaceOfTheLongest) {
    // Each pair names one binding, with a single element declared before the array. If the place
    // were sized by the first of them, blocks and ts would run into whatever comes next.
    Subject subject(reading("fragment", R"(
        uint uniform block_addr layout(set=0 binding=0) one;
        uint[3] uniform block_addr layout(set=0 binding=0) blocks;
        sampler2D uniform layout(set=1 binding=0) t;
        sampler2D[2] uniform layout(set=1 binding=0) ts;
        vec2 uniform layout(offset=0) early;
        vec2 uniform layout(offset=20) late;)",
                            {"one", "blocks[2]", "t", "ts[1]", "early", "late"}));
    for (const char* name : {"early", "late"})
        subject.symbol(name)->storageClass = NUR_UNIFORM_PUSH_CONSTANT;
    const TZC_PROG_VK_BINDING bindings[] = {{TZC_DESCRIPTOR_UNIFORM_BUFFER, 0, 0, 3},
                                            {TZC_DESCRIPTOR_COMBINED_IMAGE_SAMPLER, 1, 0, 2}};
    const TZC_PUSH_CONST_RANGE ranges[] = {{0, 16}, {20, 8}};
    TZC_SHADER_RESOURCE_LAYOUT layout = {2, bindings, 2, ranges};
    subject.compiler.request.resourceLayout = &layout;
    ASSERT_EQ(subject.run(TZC_PASS(TZC_UA)), "");
    // The three blocks take the x of c0 to c2. The range at 0 needs a full register and gets c3,
    // while the one at 20 fits into c0.yzw behind the block, which puts late at c0.zw.
    EXPECT_EQ(placesOf(subject.shader.get()), "c0.x c0.x s0 s0 c3.xy c0.zw");
    EXPECT_EQ(subject.shader->resAlloc->bindings[0].hwRegCount, 3u);
    EXPECT_EQ(subject.shader->resAlloc->bindings[1].hwRegCount, 2u);
}

// A push constant that is named by itself is read from one register, as all uniforms are.
TEST(LayoutUniforms, APushedValueInTwoRegistersCannotBeRead) {
    for (const bool isRead : {false, true}) {
        Subject subject(reading("fragment",
                                "vec2 uniform layout(offset=0) a; vec3 uniform layout(offset=8) b;",
                                {isRead ? "b" : "a"}));
        for (const char* name : {"a", "b"})
            subject.symbol(name)->storageClass = NUR_UNIFORM_PUSH_CONSTANT;
        const TZC_PUSH_CONST_RANGE range = {0, 32};
        TZC_SHADER_RESOURCE_LAYOUT layout = {0, nullptr, 1, &range};
        subject.compiler.request.resourceLayout = &layout;
        EXPECT_EQ(subject.run(TZC_PASS(TZC_UA)) == "", !isRead);
    }
}

// So many that a stage could not hold those that it does not read, declared or not.
TEST(LayoutUniforms, UnreadBindingsGiveWay) {
    const std::string block = "uint uniform block_addr layout(set=0 binding=1) block;";
    // In the first round only the layout knows the two large bindings, in the second the shader
    // declares them as well. Each has 1000 elements, far more than a stage has registers, so
    // keeping a place for them would fail.
    for (const char* unread : {"",
                               "uint[1000] uniform block_addr layout(set=0 binding=0) a;"
                               "uint[1000] uniform block_addr layout(set=0 binding=2) b;"}) {
        Subject subject(reading("fragment", block + unread, {"block"}));
        // As the expansion marks the address of each block.
        for (const uint32_t id : idsOf(subject.shader->uniforms))
            symbolAt(subject.shader.get(), id)->flags |= NUR_UNIFLAG_USED;
        const TZC_PROG_VK_BINDING bindings[] = {{TZC_DESCRIPTOR_UNIFORM_BUFFER, 0, 0, 1000},
                                                {TZC_DESCRIPTOR_UNIFORM_BUFFER, 0, 1, 1},
                                                {TZC_DESCRIPTOR_UNIFORM_BUFFER, 0, 2, 1000}};
        TZC_SHADER_RESOURCE_LAYOUT layout = {3, bindings};
        subject.compiler.request.resourceLayout = &layout;
        ASSERT_EQ(subject.run(TZC_PASS(TZC_UA)), "");
        // Only the binding that the code reads has a place, even though the flags call the other
        // two used. An empty text has a zero as its first character, which picks the shorter
        // string.
        EXPECT_EQ(placesOf(subject.shader.get()), *unread ? "c0.x - -" : "c0.x");
    }
}

// The address in p comes from the block without a binding, and goes once round the loop through
// the ADD. The load and the store inside the loop have to be traced back to it. Afterwards p gets
// the address of a bound block, and the load there must stay.
TEST(LayoutUniforms, ABlockWithoutABindingHasNoMemory) {
    Subject subject(withMain(R"(VK:fragment
        level 8
        uint uniform block_addr lost;
        uint uniform block_addr layout(set=0 binding=0) bound;
        uint global p;
        vec4 out r;)",
                             R"(
        MOV p, lost
        LABEL again:
        ADD p, p, 16u
        LOAD r, p, 0u
        STORE r, p, 0u, r
        JMPC.lt again, r.x, 0.0
        MOV p, bound
        LOAD r, p, 0u)"));
    const TZC_PROG_VK_BINDING binding = {TZC_DESCRIPTOR_UNIFORM_BUFFER, 0, 0, 1};
    TZC_SHADER_RESOURCE_LAYOUT layout = {1, &binding};
    subject.compiler.request.resourceLayout = &layout;
    ASSERT_EQ(subject.run(TZC_PASS(TZC_UA)), "");
    // Compared with the source, the LOAD in the loop has become a MOV and the STORE a NOP, while
    // the last LOAD is unchanged.
    EXPECT_EQ(subject.opcodes(), "MOV LABEL ADD MOV NOP JMPC MOV LOAD");
    // No register holds the missing address, so the first MOV reads an immediate in its place.
    EXPECT_EQ(subject.insts()[0]->src[0]->kind, NUR_OPND_IMMEDIATE);
    EXPECT_EQ(placesOf(subject.shader.get()), "- c0.x");
}

}  // namespace
