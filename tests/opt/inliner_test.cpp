/*
 * Runs the inlining pass over small shaders written as text and checks that they still do the same
 * and which functions are left. A test sets what the text does not give, such as flags, precisions
 * or registers, then hands the shader to judge, which applies the passes to that very object and
 * returns an empty string if it has no complaint. Checks on names or instructions therefore have
 * to follow judge, and another trial needs a shader of its own. Arguments and results travel in
 * numbered registers: a caller writes temp(40), and the callee has a parameter bound to it.
 */
#include <cstring>
#include <map>
#include <set>

#include "bed/program/stage.h"
#include "nur/symbol/reg_symbol.h"
#include "opt/judge.h"
#include "tzc/driver_options.h"
#include "tzc/nur/setters.h"

namespace {

const tzc::Pass kPass = TZC_PASS(TZC_IL);

// Keeps the order of the shader's own list and puts a space behind each name, the last one too, so
// expected strings look like "f g main ".
std::string functionNames(const NUR_Shader* shader) {
    std::string names;
    for (const NUR_Function* function : tzc::functionsOf(shader)) {
        names +=
            std::string(tzc::textAt(shader, tzc::symbolAt(shader, function->symbolId)->nameId)) +
            " ";
    }
    return names;
}

// Has a loop, an early return, a local variable and parameters of all three kinds.
constexpr char kCallee[] = R"(
    function @f(void)(vec4 inparm x ==> temp(40), vec4 ioparm y ==> temp(41), vec4 outparm r ==> temp(42)) {
        int local count;
        MOV count, 0
        MOV r, x
        JMPC.lt again, x.x, 0.0
        RET
        LABEL again:
        ADD y, y, x
        ADD count, count, 1
        JMPC.lt again, count, 3
        RET
    }
    function @g(void)() {
        MOV temp(40), b
        MOV temp(41), a
        CALL @f
        ADD s, temp(41), temp(42)
        RET
    })";
// There are three calls of f, two here and one in g, but a single call of g. Which functions go
// and which stay in the tests below depends on these counts. As y is an ioparm, temp(41) carries a
// value in and another one out.
constexpr char kCalls[] =
    "MOV temp(40), a; MOV temp(41), b; CALL @f; MOV t, temp(41); MOV o, temp(42); CALL @g;"
    "MOV temp(40), s; MOV temp(41), t; CALL @f; ADD p, temp(41), temp(42)";

TEST(Inliner, EveryCallGetsACopyOfItsOwn) {
    const ShaderPtr shader = smallShader(kCalls, kCallee, 4);
    ASSERT_EQ(judge(shader.get(), {kPass}), "");
    EXPECT_EQ(functionNames(shader.get()), "main ");
    // A copy's labels and variables end in numbers of their own. Two copies with the same label
    // would jump into each other, and the moves show that one x takes a while another takes s.
    EXPECT_THAT(
        codeOf(shader.get()),
        testing::AllOf(testing::HasSubstr("JMP main_f_0_0;"), testing::HasSubstr("JMP main_f_0_1;"),
                       testing::HasSubstr("-x-0-0, a"), testing::HasSubstr("-x-0-1, s")));
}

// Some registers of a variable may need more than the others.
TEST(Inliner, ACopyHasThePrecisionOfEachRegister) {
    const ShaderPtr shader = smallShader(kCalls, kCallee, 4);
    // The precision is set on the symbol of the register, not on the variable x, so a copy that
    // asked the variable alone would miss it.
    NUR_Shader_FindVirRegSymbol(shader.get(), 40)->precision = NUR_PRECISION_MEDIUM;
    ASSERT_EQ(judge(shader.get(), {kPass}), "");
    std::set<uint32_t> precisions;
    for (const NUR_Inst* inst : tzc::instsOf(shader->mainFunction)) {
        // Jumps and the like have no destination. They get an empty name below, since strstr must
        // not be given a null pointer.
        const NUR_Symbol* variable =
            inst->dest ? NUR_Operand_GetUnderlyingSymbol(inst->dest) : nullptr;
        const char* name = variable ? tzc::textAt(shader.get(), variable->nameId) : "";
        if (std::strstr(name, "-x-")) precisions.insert(inst->dest->symbol->precision);
    }
    // The set must hold just this one value. It would be empty if no write to a copy of x had been
    // found, so the test cannot pass for lack of copies.
    EXPECT_THAT(precisions, testing::ElementsAre(NUR_PRECISION_MEDIUM));
}

// Else the vectorizer could not pack what two copies compute. Here those are parameters of a
// function that went in before, and a variable of all functions that only one uses, for one value
// at a time; another counts its calls.
TEST(Inliner, CopiesShareOnlyWhatOneRunHandsToTheNext) {
    // The call of inner stands once in outer, and outer is called twice. Each run of outer writes
    // t with MAX before reading it, so t can be separate in each copy, while s has to go on from
    // the value that the run before left.
    const ShaderPtr shader = smallShader(
        "MOV s, 0.0; MOV temp(42), a; CALL @outer; MOV o, temp(43);"
        "MOV temp(42), b; CALL @outer; ADD p, s, temp(43)",
        R"(
    function @inner(void)(vec4 inparm x ==> temp(40), vec4 outparm r ==> temp(41)) {
        MUL r, x, x
        RET
    }
    function @outer(void)(vec4 inparm y ==> temp(42), vec4 outparm q ==> temp(43)) {
        MAX t, y, 1.0
        JMPC.lt skip, y.x, 0.0
        ADD s, s, 1.0
        MIN t.x, t.x, 2.0
        LABEL skip:
        MOV temp(40), t
        CALL @inner
        MOV q, temp(41)
        RET
    })",
        4);
    ASSERT_EQ(judge(shader.get(), {kPass}), "");
    // Maps an opcode to the different symbols its instructions write. Two copies that share a
    // variable add one entry, two with variables of their own add two.
    std::map<uint32_t, std::set<const NUR_Symbol*>> written;
    for (const NUR_Inst* inst : tzc::instsOf(shader->mainFunction))
        if (inst->dest) written[inst->opcode].insert(inst->dest->symbol);
    // One MUL for each copy of outer, with a separate r from the inner that went in with it.
    EXPECT_EQ(written[NUR_OP_MUL].size(), 2u) << codeOf(shader.get());
    // MAX writes t, which every run sets anew, so the two copies must not write the same symbol.
    EXPECT_EQ(written[NUR_OP_MAX].size(), 2u) << codeOf(shader.get());
    // The last one writes an output.
    EXPECT_EQ(written[NUR_OP_ADD].size(), 2u) << codeOf(shader.get());
}

// Here that write is the first instruction of all.
TEST(Inliner, CopiesShareNothingThatEachRunWritesFirst) {
    const ShaderPtr shader = smallShader(
        "MOV temp(40), a; CALL @f; MOV o, temp(41); MOV temp(40), b; CALL @f; MOV p, temp(41)",
        R"(
    function @f(void)(vec4 inparm x ==> temp(40), vec4 outparm r ==> temp(41)) {
        MAX t, x, 1.0
        MUL r, t, t
        RET
    })",
        4);
    ASSERT_EQ(judge(shader.get(), {kPass}), "");
    std::set<const NUR_Symbol*> written;
    for (const NUR_Inst* inst : tzc::instsOf(shader->mainFunction))
        if (inst->opcode == NUR_OP_MAX) written.insert(inst->dest->symbol);
    // The two copies of MAX each write a t of their own; a shared t would leave one symbol in the
    // set.
    EXPECT_EQ(written.size(), 2u) << codeOf(shader.get());
}

// A jump may lead into a loop behind a write, which the rounds then do without: straight, or by way
// of code below the loop.
TEST(Inliner, CopiesShareWhatALoopReadsThatIsEnteredBehindAWrite) {
    // Three rounds if entered from above: l.x goes from 0 to 3 and the jump back is taken at 1 and
    // 2. Entering at middle skips the write of s, yet the jump to top then leads to a read of it.
    constexpr char kLoop[] = R"(
        MOV s, a
        LABEL top:
        ADD o, s, 1.0
        LABEL middle:
        ADD l.x, l.x, 1
        JMPC.lt top, l.x, 3
        RET
    )";
    // The row "below" reaches middle by way of a block that stands after the RET, so going through
    // the code from top to bottom does not show that the loop has this entry.
    const struct {
        std::string target, codeBelow;
    } rows[] = {{"middle", ""}, {"below", "LABEL below:\nJMP middle\n"}};
    for (const auto& [target, codeBelow] : rows) {
        const std::string start = "MOV l.x, 0\nJMPC.eq " + target + ", k.x, 0";
        // The first call has k.x at 1 and sets s. The second has 0 and jumps past that write: l.x
        // becomes 1, the loop goes back to top, and the ADD reads the s of the first call. With an
        // s for each copy, that value would be lost.
        const ShaderPtr shader =
            smallShader("MOV k.x, 1; CALL @f; MOV k.x, 0; CALL @f",
                        "function @f(void)() {\n" + start + kLoop + codeBelow + "}", 4);
        EXPECT_EQ(judge(shader.get(), {kPass}), "") << codeOf(shader.get());
    }
}

TEST(Inliner, CodeWithoutLinesTakesThatOfItsCall) {
    const ShaderPtr shader = smallShader(kCalls, kCallee, 4);
    // The callee f is left out on purpose, so that its copies have to take a line from their
    // calls.
    for (const auto& [name, line] : {std::pair{"main", 7}, {"g", 5}}) {
        for (NUR_Inst* inst : tzc::instsOf(findFunction(shader.get(), name)))
            inst->sourceLine = line;
    }
    ASSERT_EQ(judge(shader.get(), {kPass}), "");
    std::set<uint32_t> lines;
    for (const NUR_Inst* inst : tzc::instsOf(shader->mainFunction)) lines.insert(inst->sourceLine);
    // Copies of f called from main show 7, the one called from g shows 5. An instruction left
    // without a line would add a third value to the set.
    EXPECT_THAT(lines, testing::ElementsAre(5, 7));
}

// Where the optimiser has done away with the moves around a call.
TEST(Inliner, CopiesShareAParameterThatOthersRead) {
    const std::string call = "MOV temp(40), a; MOV temp(41), b; CALL @f; ";
    // Each row goes on after a first call of f and touches its registers in a way that plain moves
    // in and out would not: a result serves directly as the next argument, an inparm is read after
    // the call, or a read happens on one path only. In the last row the second call gets x and y
    // of temp(41) from a, but z and w from the first call, so that parameter cannot start afresh
    // in the second copy.
    for (const char* rest :
         {"MOV temp(40), temp(42); CALL @f; ADD o, temp(41), temp(42)", "ADD o, temp(40), temp(42)",
          "MOV o, a; JMPC.lt x, i.x, 0; ADD o, temp(41), temp(42); LABEL x:; MOV p, temp(42)",
          "ADD temp(42), temp(42), 1.0; MOV o, temp(42)",
          "MOV o, a; MOV temp(40), a; MOV temp(40), b; CALL @f; MOV p, temp(42)",
          "MOV o, a; CMOV.lt temp(40), a, b, u; CALL @f; MOV p, temp(42)",
          "TEXLD o, tex, vec2(0.25, 0.5), [bias, temp(42).x]",
          "MOV temp(41).xy, a; MOV o, temp(41); CALL @f; MOV p, temp(41)"}) {
        EXPECT_EQ(
            judge(smallShader(
                      call + rest,
                      std::string("sampler2D uniform layout(set=0 binding=1) tex;") + kCallee, 4)
                      .get(),
                  {kPass}),
            "")
            << rest;
    }
}

TEST(Inliner, CopiesShareAnArrayThatIsWrittenByIndex) {
    // The array x takes registers 60 and 61. As k.x is 0 or 1 depending on i.x, the STARR may
    // write either, and the callee then reads both by number. A copy that took over just the
    // registers with a plain MOV would miss b.
    const ShaderPtr shader = smallShader(
        "MOV temp(60), a; MOV temp(61), a; AND_BITWISE k.x, i.x, 1; STARR vec4 temp(60), k.x, b; "
        "CALL @f; MOV o, temp(62)",
        "function @f(void)(vec4[2] inparm x ==> temp(60), vec4 outparm r ==> temp(62)) {\n"
        "MUL r, temp(60), temp(61).wzyx\nRET\n}",
        4);
    EXPECT_EQ(judge(shader.get(), {kPass}), "");
}

// The functions of a legacy shader take an array of their own register by register. One that the
// caller leaves out is shared by the copies.
TEST(Inliner, AnArrayKeepsTheElementsThatWereParameters) {
    const ShaderPtr shader =
        smallShader("MOV array[1], a; CALL @f; MOV o, array[1]",
                    "vec4[2] global array ==> temp(60);\n"
                    "function @f(void)(vec4 ioparm x ==> temp(70), vec4 ioparm y ==> temp(71)) {\n"
                    "OR_BITWISE k.x, i.x, 1\nAND_BITWISE k.x, k.x, 1\nSTARR array, k.x, b\nRET\n}",
                    4);
    // The text declares x and y at registers 70 and 71. They have to be moved onto those of the
    // array before judge runs.
    const NUR_Symbol* array = findSymbol(shader.get(), "array");
    const NUR_Function* f = findFunction(shader.get(), "f");
    // Puts parameter 0 on register 60 and parameter 1 on 61, so that each one is an element of the
    // array. The callee's index is (i.x | 1) & 1, which is 1 for any i.x, so the STARR writes b to
    // the element that main reads back.
    for (const uint32_t i : {0, 1}) {
        NUR_Symbol* parameter = NUR_Function_GetSymFromId(f, f->parameters.ids[i]);
        parameter->firstVirReg = array->firstVirReg + i;
        parameter->endVirReg = 0;
    }
    EXPECT_EQ(judge(shader.get(), {kPass, TZC_PASS(TZC_CPP)}), "");
    EXPECT_EQ(functionNames(shader.get()), "main ");
}

// Both copies share it, for the second call takes the first element as the first call has left it.
// Who reads it by an index that is known only at run time may still read any element.
TEST(Inliner, AnArrayOrMatrixStaysWholeWhenItsFunctionIsGone) {
    // Both types take the three registers 70 to 72. The index works out as 1 whatever i.x holds,
    // though no constant says so. The first call thus returns b as t, the second finds t in
    // register 71, and o becomes b + b.
    for (const char* type : {"vec4[3]", "mat3"}) {
        SCOPED_TRACE(type);
        const ShaderPtr shader = smallShader(
            "MOV temp(70), a; MOV temp(71), b; MOV temp(72), s; CALL @f; MOV t, temp(73);"
            "MOV temp(71), t; MOV temp(72), a; CALL @f; ADD o, t, temp(73)",
            "function @f(void)(" + std::string(type) +
                " ioparm x ==> temp(70), vec4 outparm r ==> temp(73)) {\n"
                "OR_BITWISE k.x, i.x, 1\nAND_BITWISE k.x, k.x, 1\nLDARR r, x, k.x\nRET\n}",
            4);
        // The second pass runs after the copies are in. Elements that seem to be read by nobody
        // have to outlast it, for the index may reach them.
        EXPECT_EQ(judge(shader.get(), {kPass, TZC_PASS(TZC_DCE)}), "");
        EXPECT_EQ(functionNames(shader.get()), "main ");
    }
}

// Of an array of structs, each member of each element is a parameter of its own, which counts as
// reaching to the end of the array. Here only some are written anew for the second call.
TEST(Inliner, AnArrayOfStructsStaysWholeInEachCopy) {
    // The registers that a row does not name keep what the first call left in them. A copy
    // therefore has to take the old elements along with the new.
    for (const char* between : {"MOV temp(70), t", "MOV temp(71), t", "MOV temp(72), t",
                                "MOV temp(70), t; MOV temp(72), a", "MOV temp(71), t; MOV p, b"}) {
        // Read by instruction, read by operand, and a write through the index followed by a read
        // of z. In the last one, z has changed if the index was 2.
        for (const char* access : {"LDARR r, x, k.x", "MOV r, x[k.x]", "MOV x[k.x], s\nMOV r, z"}) {
            SCOPED_TRACE(std::string(between) + " " + access);
            // The index is min((i.x | 1) & 3, 2), so 1 or 2: counted from x in register 70 it
            // lands on y or z, which are other parameters. The final ADDs sum up registers 70 to
            // 72, so an element that got lost in a copy shows in p.
            const ShaderPtr shader = smallShader(
                "MOV temp(70), a; MOV temp(71), b; MOV temp(72), s; CALL @f; MOV t, temp(73);" +
                    std::string(between) +
                    "; CALL @f; ADD o, t, temp(73); ADD p, temp(70), temp(71); ADD p, p, temp(72)",
                "function @f(void)(vec4 ioparm x ==> temp(70), vec4 ioparm y ==> temp(71), "
                "vec4 ioparm z ==> temp(72), vec4 outparm r ==> temp(73)) {\n"
                "OR_BITWISE k.x, i.x, 1\nAND_BITWISE k.x, k.x, 3\nMIN k.x, k.x, 2\n" +
                    std::string(access) + "\nRET\n}",
                4);
            // Sets the end of all three to 73, one past the last: x then spans three registers, y
            // two and z one. The register and its variable both carry an end and have to agree.
            for (uint32_t number = 70; number < 73; ++number) {
                NUR_Symbol* reg = NUR_Shader_FindVirRegSymbol(shader.get(), number);
                reg->endVirReg = tzc::variableOf(reg)->endVirReg = 73;
            }
            EXPECT_EQ(judge(shader.get(), {kPass, TZC_PASS(TZC_DCE)}), "");
            EXPECT_EQ(functionNames(shader.get()), "main ");
        }
    }
}

// Each run writes the elements before it reads one, but an index finds them only side by side.
TEST(Inliner, CopiesShareTheArraysAndMatricesOfTheShader) {
    for (const char* type : {"vec4[3]", "mat4"}) {
        // In the second way the store may replace the element that is read next: r is a if k.x is
        // 1, and x + 1.0 if it is 0. Splitting the list into single variables would lose that
        // link.
        for (const char* read : {"LDARR r, list, k.x", "STARR list, k.x, a\nMOV r, vec4 list[1]",
                                 "MOV r, vec4 list[k.x]"}) {
            SCOPED_TRACE(std::string(type) + " " + read);
            const ShaderPtr shader = smallShader(
                "MOV temp(70), a; CALL @f; MOV o, temp(71); MOV temp(70), b; CALL @f;"
                "MOV p, temp(71)",
                std::string(type) +
                    " global list;\n"
                    "function @f(void)(vec4 inparm x ==> temp(70), vec4 outparm r ==> temp(71)) {\n"
                    "MOV vec4 list[0], x\nADD vec4 list[1], x, 1.0\nADD vec4 list[2], x, 2.0\n"
                    "AND_BITWISE k.x, i.x, 1\n" +
                    read + "\nRET\n}",
                4);
            EXPECT_EQ(judge(shader.get(), {kPass}), "");
            EXPECT_EQ(functionNames(shader.get()), "main ");
        }
    }
}

TEST(Inliner, EachCopyPairsTheImageAndTheSamplerOfItsOwnCall) {
    // Ends within the brackets of sampled, so that each shader below can put in its own image and
    // sampler and close the declaration.
    const std::string declarations = R"(VK:fragment
        vec4 out layout(location=0) first;
        vec4 out layout(location=1) second;
        image_2d uniform layout(set=0 binding=0) wood;
        image_2d uniform layout(set=0 binding=1) stone;
        sampler uniform layout(set=0 binding=2) smooth;
        sampler uniform layout(set=0 binding=3) sharp;
        image_2d[3] uniform layout(set=0 binding=4) pictures;
        sampler[3] uniform layout(set=0 binding=5) filters;
        sampler2D global sampled()";
    // The second call goes to look directly or by way of outer, which hands its own parameters on.
    // In the last two rows the sampler or the image is a fixed element of an array instead of a
    // parameter.
    const struct {
        const char* secondCallee;
        bool takesSampler = true;  // or has always the same
        bool takesImage = true;
    } rows[] = {{"@look"}, {"@outer"}, {"@look", false}, {"@look", true, false}};
    for (const auto& [callee, takesSampler, takesImage] : rows) {
        const std::string secondCallee = callee;
        const std::string image = takesImage ? "wood" : "pictures[2]";
        const std::string sampler = takesSampler ? "smooth" : "filters[1]";
        const std::string head = declarations + image + ", " + sampler + ") both;\n";
        // The same picture without functions: wood with smooth, then stone with sharp, or the
        // fixed element where nothing is passed. It reads at 0.25 only, because the read at 0.75
        // in look is overwritten by the next one.
        const ShaderPtr plain =
            readShader(head + "sampler2D global sampled(" + (takesImage ? "stone" : image) + ", " +
                       (takesSampler ? "sharp" : sampler) + R"() other;
            function @main(void)() {
                TEXLD first, both, vec2(0.25, 0.5)
                TEXLD second, other, vec2(0.25, 0.5)
            })");
        const ShaderPtr shader = readShader(head + R"(
            function @look(void)(image_2d inparm picture, sampler inparm filter, vec4 outparm texel) {
                TEXLD texel, both, vec2(0.75, 0.5)
                TEXLD texel, both, vec2(0.25, 0.5)
            }
            function @outer(void)(image_2d inparm i, sampler inparm s, vec4 outparm t) {
                PARM @look, [i, s, t]
                CALL @look
            }
            function @main(void)() {
                PARM @look, [wood, smooth, first]
                CALL @look
                PARM )" + secondCallee + ", [stone, sharp, second]\n CALL " +
                                            secondCallee + "\n}");
        NUR_Function* look = findFunction(shader.get(), "look");
        // Parameters are numbered within their function, so the lookup goes through look and not
        // through the shader.
        const auto parameter = [&](uint32_t index) {
            return NUR_Function_GetSymFromId(look, look->parameters.ids[index]);
        };
        NUR_Symbol* both = findSymbol(shader.get(), "both");
        // The text gave both a global image and sampler. Here it is made to follow parameters 0
        // and 1 of look instead, so its meaning changes from call to call. A side that stays fixed
        // refers to the whole array and keeps its index, 2 for pictures and 1 for filters.
        nurSymbolSetSampledImage(
            both, takesImage ? parameter(0) : findSymbol(shader.get(), "pictures"),
            both->imageIndex, takesSampler ? parameter(1) : findSymbol(shader.get(), "filters"),
            both->samplerIndex);
        // An id alone does not tell whose parameter it is. The image and the sampler each have a
        // field for the function, and a side that stays global must not get one.
        if (takesImage) both->functionId = look->symbolId;
        if (takesSampler) both->samplerFunctionId = look->symbolId;
        for (const uint64_t options : {uint64_t{0}, uint64_t{TZC_DRIVER_INLINE}}) {
            const CompiledStage compiled(shader.get(), {.driverOptions = options});
            ASSERT_EQ(compiled.complaint, "") << secondCallee << options;
            EXPECT_EQ(compiled.difference(plain.get()), "") << secondCallee << options;
        }
    }
}

// As the functions of a legacy kernel may do with its arguments, be they few or many.
TEST(Inliner, AFunctionThatStaysReadsItsCallersParameter) {
    // The extra functions do not touch temp(40). They only raise the number of functions, as the
    // result should not depend on it.
    for (const uint32_t others : {0, 10}) {
        std::string calls = "MOV temp(40), a\nCALL @f", functions = R"(
            function @g(void)() {
                ADD o, temp(40), 1.0
                RET
            }
            function @f(void)(vec4 inparm x ==> temp(40)) {
                CALL @g
                RET
            })";
        for (uint32_t i = 0; i < others; ++i) {
            const std::string name = "@h" + std::to_string(i);
            calls += "\nCALL " + name;
            functions += "\nfunction " + name + "(void)() {\nADD p, p, a\nRET\n}";
        }
        const ShaderPtr shader = smallShader(calls, functions, 4);
        // Since g stays a function and reads register 40, the copy of f in main must still leave
        // its argument there. A renamed x would leave g with an old value.
        findFunction(shader.get(), "g")->flags |= NUR_FUNCFLAG_NOINLINE;
        EXPECT_EQ(judge(shader.get(), {.passes = {kPass}, .options = "-IL:on"}), "") << others;
        EXPECT_EQ(functionNames(shader.get()), "g main ");
    }
}

TEST(Inliner, Choices) {
    // Builds a new shader for every choice, because judge changes it, and returns the names that
    // are left. The flags go to f alone; g has none and a single call.
    const auto left = [](const std::string& options, uint32_t flagsOfF, uint32_t onlyForced = 0) {
        const ShaderPtr shader = smallShader(kCalls, kCallee, 4);
        findFunction(shader.get(), "f")->flags |= flagsOfF;
        TZC_IL_PASS_DATA data = {1, onlyForced};
        EXPECT_EQ(judge(shader.get(), {.passes = {kPass}, .options = options, .passData = &data}),
                  "");
        return functionNames(shader.get());
    };
    EXPECT_EQ(left("-IL:level:0", 0), "f main ");  // no budget, but one call costs nothing
    // The mark on f outweighs the missing budget, so its three calls go too.
    EXPECT_EQ(left("-IL:level:0", NUR_FUNCFLAG_INLINE), "main ");
    // Here the single call of g does not help it: what is marked goes in, the rest stays.
    EXPECT_EQ(left("-IL:heuristics:0", NUR_FUNCFLAG_INLINE), "g main ");
    EXPECT_EQ(left("", NUR_FUNCFLAG_NOINLINE), "f main ");
    // Neither function is marked as forced, so both stay, even g with its one call.
    EXPECT_EQ(left("", 0, 1), "f g main ");
    EXPECT_EQ(left("-IL:level:1", NUR_FUNCFLAG_FORCE_INLINE), "g main ");
}

// The length counts the ADDs; the RET comes on top, so 40 gives 41 instructions. The ADDs build on
// each other through o, so a body that is lost or run twice changes the result.
std::string functionOfLength(const std::string& name, uint32_t length) {
    std::string text = "function @" + name + "(void)() {\n";
    for (uint32_t i = 0; i < length; ++i) text += "ADD o, o, a\n";
    return text + "RET\n}\n";
}

std::string callsOf(const std::string& name, uint32_t count) {
    std::string text;
    while (count--) text += "CALL @" + name + "; ";
    return text;
}

// Beside what a long one does, two steps for a call are few.
TEST(Inliner, LeavesLongFunctionsThatHaveSeveralCalls) {
    // Of these, long and longer have one call each and disappear. By then once holds the 60 ADDs
    // of long, and with two calls it is too long to copy, whereas short with 40 is not.
    const std::string functions = functionOfLength("short", 40) + functionOfLength("long", 60) +
                                  "function @once(void)() {\nCALL @long\nRET\n}\n" +
                                  functionOfLength("longer", 60);
    const ShaderPtr shader = smallShader(
        "MOV o, b; CALL @short; CALL @short; CALL @once; CALL @once; CALL @longer", functions);
    ASSERT_EQ(judge(shader.get(), {{kPass}}), "");
    EXPECT_EQ(functionNames(shader.get()), "once main ");
}

// The copies of one function have room, but not those of both; the one in the loop is worth more.
TEST(Inliner, LeavesWhatWouldOutgrowTheChip) {
    constexpr uint32_t kLength = 20;
    // Copies of one function fill at most seven tenths of the limit. With a limit of 1000 that is
    // 1000 / 20 / 10 * 7 = 35 calls, or 700 instructions, and 1400 for both functions. The
    // divisions round down, so a limit below 200 would give no calls at all.
    const uint32_t count = useChip().caps.psInstLimit / kLength / 10 * 7;
    const std::string functions = functionOfLength("f", kLength) + functionOfLength("g", kLength);
    const std::string loop = "LABEL again:; " + callsOf("f", count) + "JMPC.lt again, o.x, 9.0; ";
    const std::string others = callsOf("g", count);
    // Both orders are tried, so that f cannot win merely by standing first.
    for (const std::string& code : {loop + others, others + loop}) {
        const ShaderPtr shader = smallShader("MOV o, b; " + code, functions);
        ASSERT_EQ(judge(shader.get(), {.passes = {kPass}, .isRun = false}), "");
        EXPECT_EQ(functionNames(shader.get()), "g main ");
    }
}

// Of what a function calls, its copies bring as many calls.
TEST(Inliner, CountsTheCallsInCopies) {
    constexpr uint32_t kLength = 20;
    // One more copy than fits: with a limit of 1000 that is 51 calls, and 51 times 20 is 1020. By
    // itself g is short and looks cheap to copy; the count comes out right only if the f inside it
    // is included.
    const uint32_t count = useChip().caps.psInstLimit / kLength + 1;
    const ShaderPtr shader = smallShader(
        "MOV o, b; " + callsOf("g", count),
        functionOfLength("f", kLength) + "function @g(void)() {\nCALL @f\nADD o, o, b\nRET\n}\n");
    ASSERT_EQ(judge(shader.get(), {.passes = {kPass}, .isRun = false}), "");
    EXPECT_EQ(functionNames(shader.get()), "g main ");
}

// With an instruction cache, code that is too long anyway may still grow for what runs often.
TEST(Inliner, CopiesShortFunctionsIntoTheLongestCode) {
    // The length of h is twice the limit, so the code is too long before anything is copied. Of
    // the other two, f is short enough to be worth it and g is not.
    const std::string functions = functionOfLength("f", 5) + functionOfLength("g", 200) +
                                  functionOfLength("h", useChip().caps.psInstLimit * 2);
    for (const auto& [cache, left] :
         {std::pair{std::vector<uint32_t>{}, "f g h main "},
          {std::vector<uint32_t>{TZC_HW_SEPARATE_START_END_STATES}, "g h main "}}) {
        const ShaderPtr shader = smallShader(
            "MOV o, b; CALL @f; CALL @f; CALL @g; CALL @g; CALL @h; CALL @h", functions);
        ASSERT_EQ(judge(shader.get(), {.passes = {kPass}, .features = cache, .isRun = false}), "");
        EXPECT_EQ(functionNames(shader.get()), left);
    }
}

TEST(Inliner, CutsDeepChainsOfCalls) {
    std::string chain = "function @f5(void)() {\nADD o, a, b\nRET\n}\n";
    // Builds f4 down to f1, each calling the next, while f3 calls f5 as well. So f5 has two calls
    // and the others one, as long as main calls just f1.
    for (char i = '4'; i > '0'; --i) {
        chain += std::string("function @f") + i + "(void)() {\nCALL @f" + static_cast<char>(i + 1) +
                 (i == '3' ? "\nCALL @f5" : "") + "\nADD o, o, a\nRET\n}\n";
    }
    const ShaderPtr shader = smallShader("CALL @f1", chain);
    ASSERT_EQ(judge(shader.get(), {{kPass}, "-IL:heuristics:1"}), "");
    // Although f3 and f4 have one call each, they stay: the chain is cut below f2, and only f1 and
    // f2 go into main.
    EXPECT_EQ(functionNames(shader.get()), "f5 f4 f3 main ");
    const ShaderPtr whole = smallShader("CALL @f1", chain);
    ASSERT_EQ(judge(whole.get(), {{kPass}, "-IL:heuristics:0"}), "");
    EXPECT_EQ(functionNames(whole.get()), "f5 f4 f3 f2 f1 main ");
    // What has one call goes before what would be copied.
    const ShaderPtr shared = smallShader("CALL @f1; CALL @f1; CALL @f2", chain);
    ASSERT_EQ(judge(shared.get(), {{kPass}, "-IL:heuristics:1"}), "");
    // Now f1 and f2 have two calls each, as has f5, while f3 and f4 still have one. Those two go
    // into f2, and the three with more calls stay.
    EXPECT_EQ(functionNames(shared.get()), "f5 f2 f1 main ");
}

// Each calls the next one twice, if only once when it runs.
TEST(Inliner, CutsTheLongestChainsIntoPartsOfLikeLength) {
    // The division binds tighter than the shift, so this is 4 << 10 = 4096: four parts of ten
    // functions, where each part doubles ten times. Without a cut, f40 alone would be copied 2 to
    // the power of 39 times.
    constexpr uint32_t kDepth = 40, kLeastCopies = 4 << kDepth / 4;
    std::string chain = functionOfLength("f" + std::to_string(kDepth), 1);
    for (uint32_t i = kDepth; i-- > 1;) {
        // The jump skips the second call while a.x is below 1000, so a run goes down the chain
        // once, though the code has two calls at each step.
        const std::string call = "CALL @f" + std::to_string(i + 1) + "\n";
        chain += "function @f" + std::to_string(i) + "(void)() {\nADD o, o, a\n" + call +
                 "JMPC.lt once, a.x, 1000.0\n" + call + "LABEL once:\nRET\n}\n";
    }
    const ShaderPtr shader = smallShader("MOV o, b; CALL @f1", chain);
    ASSERT_EQ(judge(shader.get(), {{kPass}, "-IL:heuristics:1"}), "");
    // A link has five instructions: ADD, JMPC, RET and two CALLs. The factor 2 covers the copies
    // further up, as 1 + 2 + 4 and so on stays below twice the last term. The bound is 40960.
    EXPECT_LE(NUR_Shader_GetTotalInstCount(shader.get()), 5 * 2 * kLeastCopies);
}

// Parts of like length would make more than twice as much of these.
TEST(Inliner, CopiesTheLeastOfFunctionsThatAreUnlike) {
    std::string chain = functionOfLength("f6", 400);
    // Each row names a function, the one it calls, how many times, and its own number of ADDs. A
    // callee comes before its caller, from f6 up to f1.
    for (const auto& [name, next, calls, length] : {std::tuple{"f5", "f6", 1, 100},
                                                    {"f4", "f5", 10, 400},
                                                    {"f3", "f4", 20, 400},
                                                    {"f2", "f3", 20, 400},
                                                    {"f1", "f2", 20, 100}}) {
        chain += "function @" + std::string(name) + "(void)() {\n";
        for (int i = 0; i < calls; ++i) chain += "CALL @" + std::string(next) + "\n";
        for (int i = 0; i < length; ++i) chain += "ADD o, o, a\n";
        chain += "RET\n}\n";
    }
    const ShaderPtr shader = smallShader("MOV o, b; CALL @f1", chain);
    ASSERT_EQ(
        judge(shader.get(), {.passes = {kPass}, .options = "-IL:heuristics:1", .isRun = false}),
        "");
    // With f6 inside, f5 has 500 ADDs. Ten copies in f4 and its own 400 make 5400, and f3, f2 and
    // f1 add 900, which is 6300 and some calls. Twenty copies of a function with 400 would already
    // make 8000, so the cuts have to fall where the calls are many.
    EXPECT_LE(NUR_Shader_GetTotalInstCount(shader.get()), 7000);
}

// What a driver links later may call it.
TEST(Inliner, KeepsWhatNobodyCallsYet) {
    // The plus signs turn the lambdas into plain function pointers. Without them each would have a
    // type of its own, and the list could not be formed.
    for (const auto prepare :
         {+[](NUR_Shader* part) { part->flags |= NUR_SHADERFLAG_NO_MIDDLE_CLEANUPS; },
          +[](NUR_Shader* library) { library->isLibrary = 1; },
          +[](NUR_Shader* library) { library->kind = NUR_SHADER_LIBRARY; }}) {
        const ShaderPtr shader = smallShader("MOV o, a", kChangesS, 4);
        EXPECT_EQ(judge(shader.get(), {.passes = {kPass}, .isRun = false, .prepare = prepare}), "");
        // Although main has no call of f here, f must still be there after the pass, under each of
        // the three marks.
        EXPECT_EQ(functionNames(shader.get()), "f main ");
    }
}

// In a function that is copied, an index or an argument of the library may be a local variable.
TEST(Inliner, ACopyHasItsOwnIndexesAndArguments) {
    const char* head =
        "sampler2D[2] uniform layout(set=0 binding=1) tex;\n"
        "image_2d uniform layout(set=0 binding=7) image;\n";
    const std::string f =
        "function @f(void)(int inparm x ==> temp(40), vec4 outparm r ==> "
        "temp(41)) {\n";
    // The index is 0 or 1 because of the AND, so it stays within the two elements of tex. The
    // calls take it from i.x and i.y, so a copy that kept the index of the other would read the
    // wrong texture.
    EXPECT_EQ(judge(smallShader("AND_BITWISE temp(40).x, i.x, 1; CALL @f; MOV o, temp(41); "
                                "AND_BITWISE temp(40).x, i.y, 1; CALL @f; MOV p, temp(41)",
                                head + f + "TEXLD r, tex[x.x], vec2(0.25, 0.5)\nRET\n}", 4)
                        .get(),
                    {kPass}),
              "");
    // The argument list of the INTRINSIC must name the copy's own x as well, not just its
    // destination r. The second pass removes the move between the list and the call.
    expectRewrites({.passes = {kPass, TZC_PASS(TZC_CFO)}, .isRun = false},
                   {{"MOV int temp(40).x, i.x; CALL @f; MOV o, temp(41)",
                     "MOV 45-42-x-0-0.x, i.x; INTRINSIC 45-42-r-0-0, ?, image, 45-42-x-0-0.x; "
                     "MOV o, 45-42-r-0-0",
                     head + f + "INTRINSIC r, image_load, [image, x]\nRET\n}"}},
                   4);
}

// The caller uses what it has passed, or got, as an index.
TEST(Inliner, AParameterMayBeAnIndexOfTheCaller) {
    // Both rows end up reading table[2]: the first passes 2 in the last call, the second gets 1 +
    // 1 back. If the parameter is renamed in the copy, the index in the caller has to follow or
    // keep its register.
    for (const char* code : {"MOV temp(40), 1; CALL @f; MOV temp(40), 2; CALL @f; MOV o, "
                             "table[temp(40).x]",
                             "MOV temp(40), 1; CALL @f; MOV o, table[temp(41).x]"}) {
        EXPECT_EQ(judge(smallShader(code,
                                    "function @f(void)(ivec4 inparm x ==> temp(40), ivec4 outparm "
                                    "r ==> temp(41)) {\nADD oi, x, i\nADD r, x, 1\nRET\n}",
                                    4)
                            .get(),
                        {kPass}),
                  "")
            << code;
    }
}

TEST(Inliner, ArgumentsByReference) {
    const char* callee =
        "function @f(void)(vec4 inparm x ==> temp(40), vec4 outparm r ==> temp(41)) {\nMUL r, x, "
        "x\nADD r, r, x\nRET\n}";
    // The mark is put on every parameter of f by prepare, because the text has no word for it. The
    // passes may then use the caller's variable in place of the parameter, where that changes
    // nothing.
    const Trial trial = {.passes = {kPass, TZC_PASS(TZC_CFO)}, .prepare = [](NUR_Shader* shader) {
                             NUR_Function* function = findFunction(shader, "f");
                             for (const uint32_t id : tzc::idsOf(function->parameters))
                                 NUR_Function_GetSymFromId(function, id)->flags |=
                                     NUR_SYMFLAG_PASS_BY_REF;
                         }};
    // The plain case, in which no move is left: x becomes a, and r becomes o.
    expectRewrites(
        trial, {{"MOV temp(40), a; CALL @f; MOV o, temp(41)", "MUL o, a, a; ADD o, o, a", callee}});
    // Here a direct replacement could go wrong. In the first row o would stand for both x and r:
    // with a = 3 the MUL makes 9, and the ADD would then give 9 + 9 = 18 instead of 9 + 3 = 12.
    // Other rows pass a swizzle, a negation, a constant or a value put together from two moves, or
    // change s between the move and the call.
    for (const char* code : {"MOV o, a; MOV temp(40), o; CALL @f; MOV o, temp(41)",
                             "MOV temp(40), a.y; CALL @f; MOV o, temp(41).wzyx",
                             "MOV temp(40), a.neg; CALL @f; MOV o, temp(41)",
                             "MOV temp(40), 2.0; CALL @f; MOV o, temp(41)",
                             "MOV temp(40), table[2]; CALL @f; MOV o, temp(41)",
                             "MOV temp(40).x, a; MOV temp(40).yzw, b; CALL @f; MOV o, temp(41)",
                             "MOV temp(40), a; CALL @f; MOV o, a",
                             "MOV temp(40), a; CALL @f; MOV o, temp(41); ADD o, o, a; MOV p, "
                             "temp(41)",
                             "MOV s, a; MOV temp(40), s; ADD s, s, b; CALL @f; MOV o, temp(41)"}) {
        EXPECT_EQ(judge(smallShader(code, callee).get(), trial), "") << code;
    }
    // The callee writes its parameter, so putting a in its place would make the ADD write to a.
    EXPECT_EQ(judge(smallShader("MOV temp(40), a; CALL @f; MOV o, temp(40)",
                                "function @f(void)(vec4 ioparm x ==> temp(40)) {\nADD x, x, "
                                "b\nRET\n}")
                        .get(),
                    trial),
              "");
    // In the first row a write to x must not reach s, which p reads afterwards. In the second it
    // is the other way round: g adds 1.0 to s, while x has to keep the sum from before.
    for (const char* changes : {"ADD x, x, b\nMOV o, x", "CALL @g\nMOV o, x"}) {
        const ShaderPtr shader = smallShader(
            "ADD s, a, b; MOV temp(40), s; CALL @f; ADD p, s, b",
            std::string("function @g(void)() {\nADD s, s, 1.0\nRET\n}\nfunction @f(void)(vec4 "
                        "inparm x ==> temp(40)) {\n") +
                changes + "\nRET\n}");
        // With g kept as a function, its write to s is not among the instructions of the copy and
        // has to be found through the CALL.
        findFunction(shader.get(), "g")->flags |= NUR_FUNCFLAG_NOINLINE;
        EXPECT_EQ(judge(shader.get(), trial), "") << changes;
    }
    // The callee emits a vertex, with what the outputs hold, and leaves them undefined.
    const std::pair<const char*, const char*> emitting[] = {
        {"ADD o, a, b; MOV temp(40), b; CALL @f; MOV o, temp(41); EMIT0", "MUL r, x, x\nEMIT0"},
        {"ADD o, a, b; MOV temp(40), o; CALL @f; ADD o, temp(41), a; EMIT0", "EMIT0\nMUL r, x, x"}};
    // In the first row, writing r straight to o would put x * x into the emitted vertex instead of
    // a + b. In the second, x must be saved before EMIT0, because the MUL reads it after o has
    // become undefined.
    for (const auto& [code, body] : emitting) {
        const ShaderPtr shader = smallShader(
            code, std::string(kGeometry) +
                      "\nfunction @f(void)(vec4 inparm x ==> temp(40), vec4 outparm r ==> "
                      "temp(41)) {\n" +
                      body + "\nRET\n}");
        EXPECT_EQ(judge(shader.get(), trial), "") << code;
    }
    // The argument is an element of an array that the callee writes.
    const ShaderPtr shader = smallShader(
        "MOV temp(16), a; AND_BITWISE k.x, i.x, 1; MOV temp(40), temp(16); CALL @f",
        "function @f(void)(vec4 inparm x ==> temp(40)) {\nSTARR arr, k.x, b\nMOV o, x\nRET\n}");
    // What o gets has to be a, even if the indexed store has just put b into temp(16). Reading the
    // register in place of x would give b then.
    EXPECT_EQ(judge(shader.get(), trial), "");
}

TEST(Inliner, EndsOnRecursionAndKeepsALibraryWhole) {
    const ShaderPtr shader = readShader(R"(
        VK:fragment
        level 4
        vec4 global t;
        function @leaf(void)() {
            ADD t, t, t
            RET
        }
        function @self(void)() {
            CALL @leaf
            CALL @self
            RET
        }
        function @root(void)() {
            CALL @self
            RET
        })");
    // The code is not run, as self calls itself without a way out and would not end.
    ASSERT_EQ(judge(shader.get(), {.passes = {kPass}, .isRun = false}), "");
    // The call of self in root stays, as self would bring the same call along again. With no main
    // here, leaf is kept too, although its one call has been replaced by its code.
    EXPECT_EQ(functionNames(shader.get()), "leaf self root ");
    EXPECT_EQ(codeOf(shader.get(), "self"), "ADD t, t, t; CALL @self");
}

TEST(Inliner, RandomShaders) {
    expectOnRandomShaders({{kPass}}, 15, 4);
    // The two passes in front change the moves around the calls, so the inliner also meets code in
    // which arguments and results no longer pass through plain moves.
    expectOnRandomShaders({{TZC_PASS(TZC_CPP), TZC_PASS(TZC_SIMP), kPass}}, 15, 4);
}

}  // namespace
