// What only fragment shaders have: built-ins that share registers, precisions, and two threads at a
// time.
#include "bed/nur/random/shader.h"
#include "bed/option_word.h"
#include "bed/program/stage.h"
#include "bed/seeds.h"
#include "hwpass/fixture.h"
#include "nur/emitter.h"
#include "tzc/nur/api.h"
#include "tzc/options.h"

using namespace tzc;

namespace {

// Runs passes on small shaders given as text and checks both the form and the meaning of what
// comes out. Tests of a single pass go through Subject and then look at opcodes, symbols,
// precisions or attributes, while the first and the last test compile whole shaders and compare
// what they compute. Tables of cases pair a piece of code with the expected outcome. Options are
// set by OptionWord objects, which have to be made before the run and stay in scope while it
// lasts.
TEST(FragmentBuiltins, MachineCodeComputesWhatTheShaderSaid) {
    const std::string head = R"(ES32:fragment
        level 4
        vec4 in hp gl_Position;
        vec4 in hp layout(location=0) a;
        vec4 out hp layout(location=0) r;
        float global hp t;)";
    // Each case adds one built-in to the variables of the head. The first writes the depth, may
    // change it again when the jump is not taken, and still reads gl_Position.z at the end on both
    // paths, so r comes out wrong if the depth takes the place of z too early.
    const struct {
        const char* declarations;
        const char* code;
    } cases[] = {
        {"float out hp gl_FragDepth;", R"(
            MOV gl_FragDepth, a.x
            JMPC.lt end, a.y, 0.0
            MAD gl_FragDepth, gl_FragDepth, 0.5, gl_Position.z
            LABEL end:
            MUL r, a, gl_Position.zzzz)"},
        {"float out hp gl_FragDepth;",
         "RCP t, gl_Position.z\nMUL r, t, gl_Position.zzzz\nMOV gl_FragDepth, a.x"},
        {"int in flat hp gl_Layer;", "CONVERT t, gl_Layer\nMAD r, a, t, gl_Position.wwww"},
        {"bool in gl_FrontFacing;",
         "MOV r, a\nJMPC.eq end, gl_FrontFacing, true\nNEG r, a\nLABEL end:"},
        {"vec2 in mp gl_PointCoord;", "MUL r, a, gl_PointCoord.xyxy"},
    };
    for (const auto& [declarations, code] : cases) {
        for (const char* chip : {"reference", "full"}) {
            const CompileSetup setup = {.chip = useChip(chip), .runs = 6};
            EXPECT_EQ(compilesRight(withMain(head + declarations, code), setup), "") << code;
        }
    }
}

TEST(FragmentBuiltins, TheDepthWaitsOnlyWhereItWouldOverwriteWhatIsRead) {
    // In the first text z is read after the depth has been written, and the pass answers with two
    // more moves and a label. Reading only x after the write, or reading z without writing a depth
    // at all, has to leave the code as it was.
    for (const auto& [code, opcodes] :
         {std::pair("MOV gl_FragDepth, 0.5\nMOV r, gl_Position.z", "MOV MOV MOV LABEL MOV"),
          {"MOV gl_FragDepth, 0.5\nMOV r, gl_Position.x", "MOV MOV"},
          {"MOV r, gl_Position.z", "MOV"}}) {
        Subject subject(withMain(R"(ES30:fragment
            level 7
            vec4 in gl_Position;
            float out gl_FragDepth;
            float out r;)",
                                 code));
        ASSERT_EQ(subject.run(TZC_PASS(TZC_FRAGDEPTHFIX)), "");
        EXPECT_EQ(subject.opcodes(), opcodes);
    }
}

TEST(FragmentBuiltins, OnlyTheOldestShadersReadTheSideAsAFloat) {
    // The two texts differ only in their client: ES11 keeps its lone SELECT, while ES20 gets an
    // F2I put in front of it.
    for (const auto& [client, opcodes] : {std::pair("ES11", "SELECT"), {"ES20", "F2I SELECT"}}) {
        Subject subject(withMain(
            std::string(client) + ":fragment\nlevel 7\nbool in gl_FrontFacing;\nvec4 out r;",
            "SELECT.nz r, gl_FrontFacing, 1.0, 0.5"));
        ASSERT_EQ(subject.run(TZC_PASS(TZC_INTFRONTFACING)), "");
        EXPECT_EQ(subject.opcodes(), opcodes);
    }
}

TEST(FragmentBuiltins, TheLayerLeavesLastAndBehindTheOtherOutputs) {
    Subject subject(
        withMain("ES32:fragment\nlevel 7\nint in gl_Layer;\nvec4[2] out r;", "MOV r[0], 1.0"));
    // An array of two that starts at 1 takes the output places 1 and 2, so the layer has to land
    // at 3. Counting output variables alone would give a different place.
    subject.symbol("r")->ioIndex = 1;
    ASSERT_EQ(subject.run(TZC_PASS(TZC_SPECIALHWPATCH)), "");
    EXPECT_EQ(subject.opcodes(), "MOV LABEL MOV");
    EXPECT_EQ(subject.symbol("#ps_out_layer")->ioIndex, 3);
    EvalInput input;
    input.values["gl_Layer"] = {5};
    EXPECT_EQ(evaluate(subject.shader.get(), input).outputs.at("#ps_out_layer")[0].bits, 5u);
}

TEST(FragmentBuiltins, TheSampleMaskKeepsTheOtherBitsOfItsRegister) {
    for (const char* chip : {"reference", "all-stages"}) {
        Subject subject(withMain(R"(ES32:fragment
            level 7
            int in n;
            int out r;
            int[1] out gl_SampleMask ==> temp(9);)",
                                 R"(
            STARR int temp(9), 0, n
            CMOV.gt int temp(9), n, 100, 1
            LDARR r, int temp(9), 0)"),
                        useChip(chip));
        ASSERT_EQ(subject.run(TZC_PASS(TZC_SPECIALHWPATCH)), "");
        // What the chip has put there.
        Emitter code = Emitter::atStart(subject.shader->mainFunction);
        // Looked up only now because the register wanted is the one that the output has after the
        // pass. The move is emitted at the start of main, so 0xabcf is in the register before the
        // shader's own code runs.
        const NUR_Symbol* output =
            symbolAt(subject.shader.get(), idsOf(subject.shader->outputs).back());
        code.into(NUR_Shader_FindVirRegSymbol(subject.shader.get(), output->firstVirReg))
            .mov(0xabcf);
        ASSERT_EQ(code.finish(), TZC_OK);
        EvalInput input;
        input.values["n"] = {0x35};
        const EvalResult result = evaluate(subject.shader.get(), input);
        ASSERT_EQ(result.error, "");
        // Only the low four bits come from the shader: 0x35 gives 5, and the abc of 0xabcf stays,
        // which makes 0xabc5. The CMOV does nothing here, as 0x35 is 53 and not above 100. Reading
        // the mask back into r must still give the whole 0x35, without the bits that were in the
        // register before.
        EXPECT_EQ(result.outputs.at("gl_SampleMask")[0].bits, 0xabc5u) << chip;
        EXPECT_EQ(result.outputs.at("r")[0].bits, 0x35u) << chip;
    }
}

// ---- precision

TEST(Precision, RisesWhereSixteenBitsWouldNotDo) {
    // The three elements of array lie on temp(40) to temp(42), so a case that names temp(41) works
    // on its middle element and expects the whole array to rise. The variables wide and exact are
    // highp from the start and are therefore left out of the expected names.
    const std::string head = R"(ES30:fragment
        level 5
        vec2 in mp uv;
        int in flat mp k;
        vec4 out mp color;
        int out mp count;
        uint uniform hp base;
        sampler2D uniform lp tex;
        isampler2D uniform lp whole;
        int global mp i;
        int global mp j;
        int global lp low;
        vec2 global mp f;
        vec2 global mp g;
        int[3] global mp array ==> temp(40);
        vec2 global hp wide;
        int global hp exact;
        sampler2D uniform hp fine;
        sampler2D[2] uniform lp layers;
        float out mp gl_FragDepth;
        int out mp gl_SampleMask;
        vec2 in mp gl_PointCoord;
        bool in mp gl_FrontFacing;)";
    const struct {
        const char* code;
        // Given to ztOPTION_DUAL16_HIGHP, and some rows repeat a text with another value to show
        // its effect. MOV f, uv before a TEXLD raises nothing with 0, but uv and f with 0x1; with
        // ADD in place of the MOV nothing rises even then.
        uint32_t option;
        // Names in the order of the list in the loop below, not in that of the code, each followed
        // by a space. A new row has to keep to this, or the comparison of strings fails.
        const char* raised;
        bool hasNewStates = false;
    } cases[] = {
        {"ADD i, j, 4\nLOAD color, base, i", 0, "i "},
        {"LOAD color, base, low", 0, "low "},
        {"LOAD color, base, int temp(41)", 0, "array "},
        {"IMG_LOAD_3D color, i, j, low", 0, "i j "},
        {"XOR_BITWISE i, low, 40000\nAND_BITWISE j, j, j", 0, "i j "},
        {"MOV count, k", 0, "k count "},
        {"MOV f, uv\nTEXLD color, tex, f", 0, ""},
        {"MOV f, uv\nTEXLD color, tex, f", 0x1, "uv f "},
        {"ADD f, uv, uv\nTEXLD color, tex, f", 0x1, ""},
        {"ADD f, uv, uv\nMOD g, f, 3.0", 0x4, "uv f g "},
        {"MOV color, 1.0", 0x20, "color "},
        {"TEXLD i, whole, f\nXOR_BITWISE low, low, 1", 0, "i low "},
        {"CSELECT.gz i, j, int base, j\nADD j, i, i", 0, ""},
        {"CSELECT.gz i, j, int base, j\nADD f.x, float i, 1.0", 0, "i j "},
        {"XOR_BITWISE i, i, 40000\nCSELECT.gz j, j, int base, j\nAND_BITWISE array[0], 1, 1", 0,
         "i j array "},
        {"CSELECT.selmsb exact, i, i, i\nNOT_BITWISE j, j", 0, "i j "},
        {"AND_BITWISE exact, exact, 1\nCSELECT.selmsb i, exact, j, j", 0, ""},
        {"AND_BITWISE i, j, j\nAND_BITWISE array[0], array[0], exact\nADD i, i, array[0]\n"
         "XOR_BITWISE count, j, j",
         0, "count j array "},
        // memory and images
        {"STORE i, base, 4u, j", 0, "i j "},
        {"ATOMADD i, base, 4u, j", 0, ""},
        {"IMG_LOAD color, i, j, low", 0, "i "},
        {"IMG_STORE count, i, j, k", 0, "k count i "},
        {"IMG_STORE_3D count, i, j, array[0]", 0, "count i j array "},
        {"MOVA i, j", 0, "i "},
        // textures
        {"TEXLD f, fine, g", 0, "f "},
        {"TEXLD exact, whole, f\nXOR_BITWISE low, low, 1", 0, ""},
        {"TEXLD i, whole, f\nXOR_BITWISE low, low, 1", 0, "", true},
        {"TEXLD_GATHER color, tex, f", 0, "color f "},
        {"TEXLD_GATHER_PCF color, tex, f", 0, "color f "},
        {"TEXLD color, tex, uv", 0, ""},
        {"TEXLD color, tex, uv\nADD low, low, k", 0x1, "uv k "},
        {"XOR_BITWISE i, i, 40000\nXOR_BITWISE j, i, low\nTEXLD color, tex, uv", 0x1,
         "uv color i j "},
        {"XOR_BITWISE i, i, 40000\nTEXLD color, tex, uv\nXOR_BITWISE j, i, low", 0x1,
         "uv color i j low "},
        {"TEXLD color, tex, gl_PointCoord", 0x1, ""},
        {"MOV f, g\nTEXLD color, tex, f", 0x1, ""},
        {"LDARR i, layers, j\nTEXLD color, i, f", 0, "color i "},
        {"LDARR f, vec2 temp(40), j\nTEXLD color, tex, f", 0x1, ""},
        // what options name
        {"RCP f, g\nFRAC f, g\nMOD f, g, 3.0", 0, ""},
        {"RCP f, g", 0x2, "f g "},
        {"FRAC f, g", 0x4, "f g "},
        {"ADD wide, uv, uv\nMOD g, wide, 3.0", 0x4, "g "},
        // built-ins
        {"MOV gl_FragDepth, 0.5", 0, "gl_FragDepth "},
        {"CONVERT f.x, gl_FrontFacing", 0, ""},
        {"CONVERT i, uv.x", 0, "uv "},
    };
    for (const auto& [code, option, raised, hasNewStates] : cases) {
        Subject subject(withMain(head, code), chipWith({{TZC_HW_INST_STATES_V2, hasNewStates}}));
        const OptionWord word(ztOPTION_DUAL16_HIGHP, option);
        ASSERT_EQ(subject.run(TZC_PASS(TZC_ADJPRECISION)), "");
        std::string names;
        for (const char* name : {"uv", "k", "color", "count", "i", "j", "low", "f", "g", "array",
                                 "gl_FragDepth", "gl_PointCoord", "gl_FrontFacing"}) {
            const NUR_Symbol* variable = subject.symbol(name);
            if (variable->precision == NUR_PRECISION_HIGH) names += name + std::string(" ");
            // A variable and its virtual registers each carry a precision. Both have to change
            // together, for an array in each of its registers.
            for (uint32_t reg = 0; reg < NUR_Symbol_GetVirRegCount(nullptr, variable); ++reg) {
                EXPECT_EQ(
                    NUR_Shader_FindVirRegSymbol(subject.shader.get(), variable->firstVirReg + reg)
                        ->precision,
                    variable->precision);
            }
        }
        EXPECT_EQ(names, raised) << code;
    }
}

// The pass asks for an analysis at the first selection, and that removes what is never reached.
TEST(Precision, TheFirstSelectionMayBeNeverReached) {
    Subject subject(withMain(R"(ES30:fragment
        level 5
        int global mp i;
        uint uniform hp base;)",
                             "JMP end\nCSELECT.gz i, i, int base, i\nLABEL end:"));
    // With a check of its own nothing asks for analyses before the pass.
    subject.compiler.alsoCheck = [](NUR_Shader*) { return std::string(); };
    EXPECT_EQ(subject.run(TZC_PASS(TZC_ADJPRECISION)), "");
    // The source had a CSELECT between these two. That it is gone shows that the removal did take
    // place during this run, and the pass has to go on from there without it.
    EXPECT_EQ(subject.opcodes(), "JMP LABEL");
}

TEST(Precision, WhatOneFunctionWorksWithConcernsNoOther) {
    Subject subject(withMain(R"(ES30:fragment
        level 5
        int global mp i;
        int global mp j;
        int global mp k;
        function @first(void)() {
            XOR_BITWISE i, i, 40000
            RET
        }
        function @second(void)() {
            XOR_BITWISE j, j, j
            RET
        })",
                             "CALL @first\nCALL @second\nXOR_BITWISE k, k, k"));
    // 40000 is above 32767, the most that 16 signed bits hold, so i has to rise. Within one
    // function that would raise j as well, as the row with an XOR of 40000 and an AND of j shows
    // in the table above. Here j and k stay medium because their instructions stand in other
    // functions.
    ASSERT_EQ(subject.run(TZC_PASS(TZC_ADJPRECISION)), "");
    EXPECT_EQ(subject.symbol("i")->precision, NUR_PRECISION_HIGH);
    EXPECT_EQ(subject.symbol("j")->precision, NUR_PRECISION_MEDIUM);
    EXPECT_EQ(subject.symbol("k")->precision, NUR_PRECISION_MEDIUM);
}

// ---- dual-16

std::string repeated(const std::string& line, uint32_t count) {
    // Each line ends in a newline, so results can be joined to each other and to further code; a
    // count of 0 gives an empty text.
    std::string text;
    while (count--) text += line + "\n";
    return text;
}

TEST(Dual16, IsChosenWhereItPays) {
    // Has to begin with the four characters ES30, because one row cuts them off with substr(4) to
    // put VK in their place.
    const std::string head =
        "ES30:fragment\nlevel 7\nvec4 in mp a;\nvec4 in hp h;\nvec4 out mp r;\n";
    // Narrow adds read only a, which is mediump, while wide ones also read h in highp, so the
    // counts set the share of full-precision work. Mode 2 takes 6 wide of 10 and refuses 7. Mode 3
    // takes 7 of 10 but refuses 424 of 600, which is just under 71 percent. Modes 0 and 1 refuse
    // even nine narrow adds.
    const auto mix = [](uint32_t narrow, uint32_t wide) {
        return repeated("ADD r, a, a", narrow) + repeated("ADD r, a, h", wide);
    };
    // For rows where something other than a wide add counts against the mode. Four LOADs among ten
    // instructions are refused although six wide adds among ten are accepted, so a LOAD weighs
    // more than a wide add, unless TZC_HW_FAST_HALF_READS is set. Likewise two MADs that read
    // three different registers of u tip nine narrow adds over, while two that read u[1] three
    // times do not.
    const std::string more = head + R"(
        vec4[4] uniform mp u;
        uint uniform hp base;
        ivec2 in flat hp n;)";
    const struct {
        std::string text;
        uint32_t mode;
        bool isChosen;
        FeatureSetting feature = TZC_HW_DUAL16;
    } cases[] = {
        {withMain(head, mix(4, 6)), 2, true},
        {withMain(head, mix(3, 7)), 2, false},
        {withMain(head, mix(3, 7)), 3, true},
        {withMain(head, mix(176, 424)), 3, false},
        {withMain(head, mix(9, 0)), 1, false},
        {withMain(head, mix(9, 0)), 0, false},
        {withMain(head + "vec4[3] in hp more;\nvec4[5] in mp most;", mix(9, 0)), 3, false},
        {withMain(head + "function @f(void)() { RET\n}", mix(9, 0) + "CALL @f"), 3, false},
        {withMain("VK" + head.substr(4), mix(9, 0)), 3, false},
        // copies of constant registers
        {withMain(more, mix(9, 0) + repeated("MAD r, u[0], u[1], u[2]", 2)), 2, false},
        {withMain(more, mix(9, 0) + repeated("MAD r, u[1], u[1], u[1]", 2)), 2, true},
        {withMain(more, mix(9, 0) + repeated("MAD r, u[n.x], u[n.x], u[n.x]", 2)), 2, false},
        {withMain(more, mix(9, 0) + repeated("MAD r, u[0], u[1], u[2]", 2)), 2, true,
         TZC_HW_MANY_CONST_READS},
        // numbers that a jump cannot hold
        {withMain(more, mix(10, 0) + repeated("JMPC.eq end, n.x, 7", 3) + "LABEL end:"), 2, true},
        {withMain(more, mix(10, 0) + repeated("JMPC.eq end, n.x, 70000", 3) + "LABEL end:"), 2,
         false},
        // reads that fill half a register
        {withMain(more, mix(7, 0) + repeated("LOAD r, base, 0u", 3)), 2, true},
        {withMain(more, mix(6, 0) + repeated("LOAD r, base, 0u", 4)), 2, false},
        {withMain(more, mix(6, 0) + repeated("LOAD r, base, 0u", 4)), 2, true,
         TZC_HW_FAST_HALF_READS},
    };
    for (const auto& [text, mode, isChosen, feature] : cases) {
        Subject subject(text, chipWith({feature}, "dual16"));
        const OptionWord given(ztOPTION_DUAL16_GIVEN, 1), word(ztOPTION_DUAL16_MODE, mode);
        ASSERT_EQ(subject.run(TZC_PASS(TZC_DUAL16)), "");
        EXPECT_EQ(subject.shader->dual16Mode, isChosen) << text.substr(0, 300);
        // The head declares a before h, so h in front shows that the inputs were reordered, and a
        // in front that a refused shader kept its order.
        EXPECT_EQ(subject.shader->attributes.ids[0], subject.symbol(isChosen ? "h" : "a")->id);
    }
}

TEST(Dual16, TellsWhyItIsChosenOrNot) {
    const OptionWord given(ztOPTION_DUAL16_GIVEN, 1), mode(ztOPTION_DUAL16_MODE, 2);
    const std::string head =
        "ES30:fragment\nlevel 7\nvec4 in mp a;\nvec4 in hp h;\nvec4 out mp r;\n";
    // Subject is built before the capture starts, so nothing printed while reading the text gets
    // into the result. The check inside is an EXPECT because a failing ASSERT returns without a
    // value, which a function that returns a string cannot do; it also lets the capture be closed
    // after a failure.
    const auto traceOf = [&](const std::string& text) {
        Subject subject(text, useChip("dual16"), 0, "-DUAL16:trace:7");
        testing::internal::CaptureStdout();
        EXPECT_EQ(subject.run(TZC_PASS(TZC_DUAL16)), "");
        return testing::internal::GetCapturedStdout();
    };
    EXPECT_THAT(traceOf(withMain(head, repeated("ADD r, a, a", 9))),
                testing::AllOf(testing::HasSubstr("before dual16 shader check."),
                               testing::HasSubstr("000: ADD"),
                               testing::HasSubstr("After dual16 shader transform.")));
    // Nine wide adds of nine are more than mode 2 takes, since it already refuses seven of ten.
    EXPECT_THAT(traceOf(withMain(head, repeated("ADD r, a, h", 9))),
                testing::HasSubstr("dual16 not supported.\n"));
    EXPECT_THAT(traceOf(withMain(head + "function @f(void)() { RET\n}", "MOV r, a\nCALL @f")),
                testing::HasSubstr("inst not supported by dual16.\n"));
    EXPECT_THAT(traceOf(withMain(head + "vec4[3] in hp more;\nvec4[5] in mp most;", "MOV r, a")),
                testing::HasSubstr("attribute components exceed 60.\n"));
}

TEST(Dual16, IsLeftWhereFullValuesAreWanted) {
    const struct {
        // The lambdas in the rows capture nothing, so they convert to a plain function pointer. A
        // row that leaves out isChosen gets false, so only the first row, which alters nothing and
        // names no other option, expects the mode to be chosen.
        void (*change)(NUR_Shader*);
        uint32_t option;
        bool isChosen;
    } cases[] = {
        {[](NUR_Shader*) {}, ztOPTION_DUAL16_GIVEN, true},
        {[](NUR_Shader* shader) { shader->clientKind = NUR_CLIENT_VG; }, ztOPTION_DUAL16_GIVEN},
        {[](NUR_Shader* shader) { shader->clientApi = NUR_API_VG; }, ztOPTION_DUAL16_GIVEN},
        {[](NUR_Shader* shader) { shader->flags |= NUR_SHADERFLAG_HIGHP_OUTPUT_ARRAY; },
         ztOPTION_DUAL16_GIVEN},
        {[](NUR_Shader* shader) { shader->id = 3; }, ztOPTION_DUAL16_WINDOW},
        {[](NUR_Shader*) {}, ztOPTION_DEBUG_LEVEL},
    };
    const OptionWord given(ztOPTION_DUAL16_GIVEN, 1), mode(ztOPTION_DUAL16_MODE, 3);
    for (const auto& [change, option, isChosen] : cases) {
        Subject subject(withMain("ES30:fragment\nlevel 7\nvec4 out mp r;", "MOV r, 0.5"),
                        useChip("dual16"));
        // Made after the two words outside the loop. For rows with ztOPTION_DUAL16_GIVEN it only
        // gives that word another nonzero value, so the change alone decides; the last two rows
        // bring in an option of their own.
        const OptionWord word(option, 4);
        change(subject.shader.get());
        ASSERT_EQ(subject.run(TZC_PASS(TZC_DUAL16)), "");
        EXPECT_EQ(subject.shader->dual16Mode, isChosen) << option;
    }
}

TEST(Dual16, InputsForEachThreadComeFirst) {
    // The declared order is a to e, with b, d and e in highp. Those three come first, and a and c
    // follow in the order they had. With TZC_HW_DUAL16_NARROW_IO set, b with its two components
    // drops behind d and e, which have three and four, so bdeac becomes debac.
    for (const auto& [isNarrow, order] : {std::pair(false, "bdeac"), {true, "debac"}}) {
        Subject subject(withMain(R"(ES30:fragment
            level 7
            vec4 in mp a;
            vec2 in hp b;
            vec2 in mp c;
            vec3 in hp d;
            vec4 in hp e;
            vec4 out mp r;)",
                                 "ADD r, a, c.xyxy"),
                        chipWith({{TZC_HW_DUAL16_NARROW_IO, isNarrow}}, "dual16"));
        const OptionWord given(ztOPTION_DUAL16_GIVEN, 1), mode(ztOPTION_DUAL16_MODE, 3);
        ASSERT_EQ(subject.run(TZC_PASS(TZC_DUAL16)), "");
        std::string names;
        for (uint32_t id : idsOf(subject.shader->attributes))
            names += textAt(subject.shader.get(), symbolAt(subject.shader.get(), id)->nameId);
        EXPECT_EQ(names, order);
    }
}

TEST(Dual16, BothThreadsComputeWhatOneDoes) {
    // Here array lies on temp(40) to temp(42). The case that stores from temp(41) with j of 0 or 1
    // hits 41 or 42, and its load from temp(40) reads 40 or 41, so both stay inside the array.
    const std::string head = R"(ES30:fragment
        level 4
        vec4 in mp layout(location=0) a;
        vec4 in hp layout(location=1) h;
        int in flat hp layout(location=2) n;
        bool in hp gl_FrontFacing;
        vec4 out mp layout(location=0) r;
        ivec2 out hp layout(location=1) exact;
        vec4 uniform mp tint;
        vec4 uniform hp offset;
        int uniform hp step;
        vec4[4] uniform mp palette;
        sampler2D uniform lp tex;
        struct Data { vec4[4] rows; }
        struct Data buffer layout(std430 binding=0) data;
        uvec2 storage block_addr hp data_BaseAddr;
        vec4 global mp t;
        vec4 global hp wide;
        int global mp i;
        int global hp j;
        bool global mp b;
        vec4[3] global mp array ==> temp(40);)";
    // Many cases hang on a number that 16 bits would spoil. From 4096 to 8192 half floats lie 4
    // apart, so comparing with 4096.5 needs full precision. 40001 and 70000 do not fit 16 signed
    // bits. Where i is -16384, the ADD makes it -32768, which as a uint has to equal 4294934528,
    // or 2 to the power of 32 less 32768. Masks keep accesses in range: n AND 3 picks one of four
    // palette entries, and n AND 48 gives the byte offsets 0, 16, 32 or 48 of the four rows.
    const char* cases[] = {
        "MAD r, a, tint, 0.25",
        "MUL wide, h, 4096.0\nADD wide, wide, offset\nFRAC t, wide\nMAD r, t, a, tint",
        "MAD exact.x, n, 100000, step\nADD exact.y, step, 70000\nMOV r, a",
        "MOV r, a\nADD wide, h, 4096.0\nJMPC.gt end, wide.x, 4096.5\nMUL r, a, tint\nLABEL end:",
        "MOV r, a\nJMPC.lt end, tint.x, offset.y\nNEG r, a\nLABEL end:",
        "MOV r, 0.0\nMOV i, 0\nLABEL again:\nADD r, r, a\nADD i, i, 1\nJMPC.lt again, i, step",
        "MOV r, a\nAND_BITWISE j, n, 1\nADD j, j, 40000\nJMPC.eq end, j, 40001\nNEG r, a\nLABEL "
        "end:",
        "COMPARE.lt b, h.x, h.y\nCSELECT.nz r, b, a, tint",
        "COMPARE.lt b, h.x, h.y\nCSELECT.nz wide, b, a, 0.5\nADD r, wide, offset",
        "CSELECT.gz exact, a.x, n, 70000\nCSELECT.lz i, h.x, step, 3\nCONVERT r, i",
        "CSELECT.nz r, gl_FrontFacing, a, tint",
        "MOV i, 5\nJMPC.lt low, h.x, 0.0\nMOV i, -16384\nLABEL low:\nADD i, i, i\nMOV r, a\n"
        "JMPC.eq end, uint i, 4294934528u\nNEG r, a\nLABEL end:",
        "CSELECT.gz t, a, 0.5, -2.0\nMOV exact, ivec2 t.xy\nADD r, t, a",
        "CONVERT i, a.x\nADD i, i, 3\nCONVERT r, i",
        "TEXLD t, tex, a.xy\nMUL r, t, tint",
        "AND_BITWISE i, n, 3\nLDARR t, palette, i\nMUL r, t, a",
        "MOV vec4 temp(40), a\nMOV vec4 temp(41), tint\nMOV vec4 temp(42), a.wzyx\nAND_BITWISE j, "
        "n, 1\n"
        "STARR vec4 temp(41), j, a.yyxx\nLDARR t, vec4 temp(40), j\nADD r, t, vec4 temp(42)",
        "AND_BITWISE j, n, 48\nLOAD t, data_BaseAddr.x, j\nADD r, t, a",
        "CSELECT.gz exact, a.x, n.neg, 70000\nCSELECT.gz i, h.x, step.neg, 3\nCONVERT r, i",
        "CSELECT.nz r.sat, n, a, tint\nCSELECT.nz wide.sat, i, h, offset\nADD r, r, wide",
        "MOV exact, ivec2 a.xy\nMOV r, a",
        "MOV exact, ivec2 tint.xy\nMOV r, a",
        "CSELECT.lz t, n, h, tint\nADD t, t, tint.neg\nCSELECT.nz r, t, a, 0.5",
        "COMPARE.eq b, tint.x, palette[1].x\nCSELECT.nz r, b, a, tint",
        "COMPARE.ne b, a.x, 0.1\nCSELECT.nz r, b, a, tint",
        "CONVERT i, a.x\nATOMADD i, data_BaseAddr.x, 0u, i\nLOAD exact.x, data_BaseAddr.x, 0u\nMOV "
        "r, a",
        "CSELECT.gz uint i, a.x, 32768u, 65535u\nMOV r, a\nJMPC.eq end, i, 32768\nNEG r, a\nLABEL "
        "end:",
        "CSELECT.gz uint i, a.x, 32768u, 65535u\nMOV r, a\nJMPC.ne end, i, 65535\nNEG r, a\nLABEL "
        "end:",
        "COMPARE.lt b, tint.x, a.x\nCSELECT.nz i, b, n, -3\nCONVERT r, i\nCSELECT.nz r.x, b, 0.1, "
        "a.y",
        "MOV t, tint\nMOV r, a\nJMPC.eq end, t.x, tint.x\nNEG r, a\nLABEL end:",
        "CSELECT.gz t, a.x, tint, palette[2]\nSUB t, t, tint\nCOMPARE.eq b, t.x, 0.0\nCSELECT.nz "
        "r, b, a, 0.1",
        "STEP t, a, 0.1\nSTEP wide, offset, tint\nADD r, t, wide",
        "MOV t, a\nCMOV.gt t, n, 3, tint\nCMOV.lt t, a.x, 0.1, palette[1]\nMOV r, t",
        "CONVERT i, a.x\nADD int t.x, i, i\nSTORE int t.x, data_BaseAddr.x, 4u, int t.x\nMOV r, a",
    };
    // Mode 3 applies unless a row says otherwise. The first row sets mode 0 and so runs the same
    // code without pairing threads, which tells a mistake in a case from one that comes with
    // dual-16.
    const struct {
        FeatureSetting feature;
        uint32_t mode = 3;
        uint32_t flags = 0;
    } setups[] = {
        {TZC_HW_DUAL16, 0},
        {TZC_HW_DUAL16},
        {TZC_HW_DUAL16, 3, TZC_COMPILE_ROBUST_ACCESS},
        {TZC_HW_MANY_CONST_READS},
        {{TZC_HW_IMMEDIATES, false}},
    };
    for (const char* code : cases) {
        // Read once and compiled again for each setup, so the loop counts on compiling to leave
        // source unchanged.
        const ShaderPtr source = readShader(withMain(head, code));
        for (const auto& [feature, mode, flags] : setups) {
            // The tolerance is there because mediump values may be worked out in 16 bits, where
            // results such as those of MAD are rounded more coarsely than in the source shader.
            const CompileSetup setup = {.chip = chipWith({feature}, "dual16"),
                                        .flags = flags,
                                        .runs = 6,
                                        .tolerance = {0.05f, 4e-3f}};
            const OptionWord given(ztOPTION_DUAL16_GIVEN, 1), word(ztOPTION_DUAL16_MODE, mode);
            EXPECT_EQ(compilesRight(source.get(), setup), "") << code;
            // Without this a refused shader would go unnoticed, since a single thread computes the
            // right values too. A new case therefore has to be one that mode 3 accepts under each
            // of the setups.
            EXPECT_EQ(CompiledStage(source.get(), setup).shader->dual16Mode, mode != 0) << code;
        }
    }
}

}  // namespace
