/*
 * Checks one pass of a shader compiler on shaders that are written as text. Most tests build a
 * shader, compile it in place, and then look at one of three things: what an evaluator makes of it
 * before and after, what was printed to the console, or which symbols and instructions are left.
 * Because compiling changes the shader itself, a test that needs the untouched form reads the text
 * again. Console checks depend on order: the capture has to begin before the compiler whose
 * messages count, and is taken right after it. The helpers at the top build the texts and hold the
 * checks that several tests share.
 */
#include <gmock/gmock.h>

#include "bed/nur/behaviour.h"
#include "bed/nur/io_block.h"
#include "bed/nur/passes.h"
#include "bed/nur/random/shader.h"
#include "bed/program/stage.h"
#include "bed/seeds.h"
#include "hep_test.h"
#include "nur/code/questions.h"
#include "nur/driver_shader.h"
#include "nur/type/table.h"
#include "nur/views.h"
#include "tzc/nur/api.h"
#include "tzc/nur/setters.h"

using namespace tzc;

namespace {

// What should be gone at the end of the pass.
std::string leftovers(NUR_Shader* shader) {
    // The result names the first thing found and is empty when nothing is left, so callers compare
    // it with "" and a failure shows the kind of leftover.
    for (NUR_Function* function : functionsOf(shader)) {
        for (NUR_Inst* inst : instsOf(function)) {
            if (inst->opcode == NUR_OP_PARM) return "a PARM";
            // A write to a variable counts as much as a read, so the destination joins the
            // sources. The null test below lets an instruction without a destination pass.
            // Operands inside an argument list or texture modifiers are not reached, because the
            // list is itself an operand of another kind than a symbol.
            std::vector<NUR_Operand*> operands(inst->src, inst->src + inst->srcCount);
            operands.push_back(inst->dest);
            for (const NUR_Operand* operand : operands) {
                if (!operand || operand->kind != NUR_OPND_SYMBOL) continue;
                // Goes by the type of the access and not by that of the symbol: a single vec4
                // taken out of an array passes here, the array as a whole does not.
                if (!fitsOneRegister(operand->typeId)) return "an aggregate";
                const NUR_Symbol* symbol = operand->symbol;
                // Values that live in virtual registers may be named only through a symbol of the
                // VIRREG kind at this point. Symbols without such registers behind them do not
                // count.
                if (symbol->kind != NUR_SYM_VIRREG && NUR_Symbol_IsVirRegBacked(symbol))
                    return "a variable";
            }
        }
    }
    return "";
}

// The change runs inside keepsBehaviour, which gets both the shader and the function that alters
// it and so can compare before with after. As the shader is changed in place, the leftovers are
// then looked for in the expanded code. Both checks are EXPECT, so a loop over cases goes on after
// a failure.
void expectSameWhenExpanded(NUR_Shader* shader, const TZC_HW_CONFIG& chip = useChip()) {
    EXPECT_EQ(keepsBehaviour(shader, [&] { EXPECT_EQ(Compiler(shader, chip).compileTo(2), ""); }),
              "");
    EXPECT_EQ(leftovers(shader), "") << dumpShader(shader);
}

// Hands the shader back after the checks, so that a caller can look up the symbols the pass has
// made. It comes back expanded, also when a check has failed.
ShaderPtr expanded(const std::string& text) {
    ShaderPtr shader = readShader(text);
    expectSameWhenExpanded(shader.get());
    return shader;
}

// The declarations stand in front of main, so they may hold whole functions that the code calls.
// The stage is fixed to fragment, which is why tests of other stages write out their own text.
std::string inMain(const std::string& declarations, const std::string& code) {
    return "VK:fragment\n" + declarations + "\nfunction @main(void)() {\n" + code + "\n}\n";
}

// In text a uniform struct is a block, so a variable stands in for one that lies in registers.
ShaderPtr withLooseUniform(const std::string& text, const char* name) {
    // The text has to declare a variable called stand_in. The uniform takes over its type
    // unchanged, so the types and register indexes that the operands carry stay right after the
    // switch.
    ShaderPtr shader = readShader(text);
    const NUR_Symbol* standIn = findSymbol(shader.get(), "stand_in");
    uint32_t id;
    EXPECT_EQ(NUR_Shader_AddSymbolWithName(shader.get(), NUR_SYM_UNIFORM, name,
                                           typeAt(shader.get(), standIn->typeId), 0, &id),
              TZC_OK);
    // Only sources in the main function are redirected. A write to stand_in would still go to the
    // variable, so the texts must do no more than read it.
    for (NUR_Inst* inst : instsOf(shader->mainFunction)) {
        for (NUR_Operand* source : sourcesOf(inst)) {
            if (source->kind == NUR_OPND_SYMBOL && source->symbol == standIn)
                source->symbol = symbolAt(shader.get(), id);
        }
    }
    return shader;
}

TEST(Expand, KeepsWhatRandomShadersDo) {
    // Even seeds ask for phis and odd ones do not: seed 4 has them, seed 7 has none. The trace
    // prints the seed, which is what it takes to make a failing shader again.
    for (uint32_t seed : seeds(60)) {
        SCOPED_TRACE(seed);
        expectSameWhenExpanded(makeRandomShader(seed, {.phis = seed % 2 == 0}).get());
    }
}

TEST(Expand, MultipliesMatricesAlsoIntoTheirOwnSources) {
    // Each column takes a location of its own, so the mat3 a fills 0 to 2, the mat2X3 b fills 3
    // and 4, and v comes at 5. A mat2X3 thus has two columns of three numbers. The outputs are
    // spaced in the same way.
    const std::string declarations = R"(
        mat3 in layout(location=0) a;
        mat2X3 in layout(location=3) b;
        vec3 in layout(location=5) v;
        vec2 in layout(location=6) s;
        mat3X2 in layout(location=7) c;
        mat3 uniform u;
        mat3 out layout(location=0) m;
        mat2X3 out layout(location=3) n;
        vec3 out layout(location=5) w;)";
    // The delicate cases name m or w on both sides, since a column that is written early may still
    // be needed for a later one. Take MUL m, m, float m[0].y with m[0].y = 2: scaling the first
    // column turns that number into 4, and a second column scaled by it would come out twice too
    // large. The product of a vec3 and a vec2 into n is a matrix too: for vec2 v.yx its first
    // column is v times v.y and its second v times v.x.
    for (const char* code :
         {"MUL w, a, v", "MUL w, v, u", "MUL n, a, b", "MUL vec2 w.xy, v, b", "MUL w, b, vec2 v.zy",
          "MUL n, v, vec2 v.yx", "MUL m, a, 2.0", "ADD m, a, u", "MUL w, b, vec2 s.xyzw",
          "MUL w, vec2 s.xyzw, c", "MUL n, v, vec2 s.xyzw", "MOV m, a\n MUL m, m, u\n MUL m, a, m",
          "MOV m, a\n MUL m, m, float m[0].y", "MOV m, u\n MUL m, vec3 m[1], vec3 m[0]",
          "MOV w, v\n MUL w, w, a\n MUL w, a, w", "MUL w, v, vec2(3.0, 0.3).y"}) {
        SCOPED_TRACE(code);
        // The evaluator adds no matrices, so that one is only looked at.
        const ShaderPtr shader = readShader(inMain(declarations, code));
        // The first letter tells the ADD case from those with MUL and MOV, so a new case whose
        // text begins with A would take this branch as well and have its results left unchecked.
        if (code[0] == 'A') {
            EXPECT_EQ(Compiler(shader.get()).compileTo(2), "");
            EXPECT_EQ(leftovers(shader.get()), "");
        } else {
            expectSameWhenExpanded(shader.get());
        }
    }
}

// The evaluator knows none of these, so each has other code that means the same.
TEST(Expand, FillsMatricesWithConstantsNegatedOnesAndScalars) {
    // The order of the variables matters: behind is declared next to f and gets v.y. A fill that
    // walked on from the register of f for the second column would pick up that number and give
    // another result.
    const std::string declarations = R"(
        mat2[2] in layout(location=0) a;
        vec2 in layout(location=4) v;
        int in flat layout(location=5) i;
        mat2[2] uniform u;
        mat2 global m;
        int global k;
        float global f;
        float global behind;
        vec2 out layout(location=0) w;)";
    // Leaves 0 or 2 in k. An index counts registers, not elements, and a mat2 takes two of them,
    // so these are the starts of the two matrices in a and in u.
    const std::string start = "AND_BITWISE k, i, 2\n";
    // The first text is compiled, the second says the same in other code and is only evaluated.
    // mat2(1, 2, 3, 4) has the columns (1, 2) and (3, 4), so for v = (5, 6) the MUL gives (5, 10)
    // and the MAD adds (18, 24), which makes (23, 34). A scalar fills all components and not just
    // the diagonal, hence vec2(3.0, 3.0) for both columns. A negated matrix times v equals the
    // matrix times v negated.
    const std::pair<const char*, const char*> cases[] = {
        {"MOV m, mat2(1.0, 2.0, 3.0, 4.0)\n MUL w, m, v",
         "MUL w, vec2(1.0, 2.0), v.x\n MAD w, vec2(3.0, 4.0), v.y, w"},
        {"MOV m, u[2].neg\n MUL w, m, v", "MOV m, u[2]\n MUL w, m, v.neg"},
        {"MOV m, u[k.x].neg\n MUL w, m, v", "MOV m, u[k.x]\n MUL w, m, v.neg"},
        {"MOV m, a[k.x].neg\n MUL w, m, v", "MOV m, a[k.x]\n MUL w, m, v.neg"},
        {"MOV m, 3.0\n MUL w, m, v", "MUL w, vec2(3.0, 3.0), v.x\n MAD w, vec2(3.0, 3.0), v.y, w"},
        {"MOV f, v.x\n MOV behind, v.y\n MOV m, f\n MUL w, m, v",
         "MUL w, v.xx, v.x\n MAD w, v.xx, v.y, w"},
        {"MOV m, float v.y\n MUL w, m, v", "MUL w, v.yy, v.x\n MAD w, v.yy, v.y, w"},
        {"MOV m, float u[1].y\n MUL w, m, v",
         "MUL w, vec2 u[1].yy, v.x\n MAD w, vec2 u[1].yy, v.y, w"},
        {"MOV m, mat2 a\n MOV m, float m[0].y\n MUL w, m, v",
         "MUL w, vec2 a[0].yy, v.x\n MAD w, vec2 a[0].yy, v.y, w"},
        {"MOV m, float a[k.x].y\n MUL w, m, v",
         "MOV f, float a[k.x].y\n MUL w, f, v.x\n MAD w, f, v.y, w"},
    };
    for (const auto& [code, meaning] : cases) {
        SCOPED_TRACE(code);
        const ShaderPtr shader = readShader(inMain(declarations, start + code));
        // ASSERT ends the whole test here, since comparing a shader that did not compile would say
        // nothing.
        ASSERT_EQ(Compiler(shader.get()).compileTo(2), "");
        EXPECT_EQ(
            sameBehaviour(readShader(inMain(declarations, start + meaning)).get(), shader.get()),
            "");
    }
}

// Later tests index by the register counts of these types. An Inner takes three: one for p and two
// for q. An Outer takes 18: one for n, two for m, six for inner, three for k and six for g.
const std::string kStructs = R"(
    struct Inner { vec2 p; float[2] q; }
    struct Outer { int n; mat2X3 layout(row_major) m; struct Inner[2] inner; mat3 k; vec2[2][3] g; })";

TEST(Expand, LoadsAndStoresWholeStructsByTheirLayout) {
    // The two layouts put the same members at different bytes. The floats of q, for instance, lie
    // 16 bytes apart in std140 and 4 apart in std430, so using the wrong rules would read other
    // numbers.
    for (const std::string layout : {"std140", "std430"}) {
        // The LOAD gets its offset from a variable, so the place of each member has to be added to
        // a value that is not a constant. index is 0 or 1; when it is 1, the LOAD and the STORE
        // meet in the same block. The row_major m lies in memory by its three rows, although its
        // registers hold its two columns.
        expanded(inMain(kStructs + R"(
            struct Outer[2] buffer layout()" +
                            layout + R"( set=0 binding=0) data;
            struct Outer out layout(location=0) result;
            struct Outer global value;
            struct Outer global stored;
            uint global offset;
            uint in flat layout(location=0) which;
            uint global index;)",
                        R"(
            AND_BITWISE index, which, 1u
            MOV offset, 0u
            LOAD value, data[index.x], offset
            STORE value, data[1], 0u, value
            MOV result, value)"));
    }
}

// They come in parts, of which the first one overwrites what has led to them all.
TEST(Expand, AStructureMayBeFoundByItsOwnFirstMember) {
    // A Node takes four registers: next at 0, m at 1 and 2, f at 3. So 4 is the start of the
    // second element of nodes. The member written first is next, which here also holds the
    // address, the offset or the index. If nodes[4] held 7, a second part that read its index anew
    // would look at nodes[7 + 1] instead of nodes[4 + 1]. What leads to the value has to be kept
    // before the first part arrives.
    for (const char* code : {"MOV uint node[0], uint data\n LOAD node, uint node[0], 0u",
                             "MOV uint node[0], 0u\n LOAD node, data, uint node[0]",
                             "MOV uint node[0], 1u\n LOAD node, data[node.x], 0u",
                             "MOV uint node[0], 4u\n MOV node, struct Node nodes[node.x]",
                             "MOV uint node[0], 4u\n LDARR node, nodes, uint node[0]"}) {
        SCOPED_TRACE(code);
        // nodes is filled from the input for the cases that read a variable, the others read the
        // buffer. Copying the whole of node to the output makes the result depend on all members,
        // not just on the first.
        expanded(inMain(R"(
            struct Node { uint next; mat2 layout(row_major) m; float f; }
            struct Node[2] buffer layout(std430 set=0 binding=0) data;
            struct Node[2] in flat layout(location=0) given;
            struct Node[2] global nodes;
            struct Node global node;
            struct Node out layout(location=0) result;)",
                        "MOV nodes, given\n" + std::string(code) + "\n MOV result, node"));
    }
}

// A member has the order of what it is in, unless it says its own.
TEST(Expand, LoadsAndStoresMatricesInTheOrderOfTheirBlock) {
    // One text serves both forms: the order is given either once for the blocks or for each matrix
    // member, and an empty argument simply falls away. The member own says column_major in both,
    // so the order of the block must not reach it.
    const auto text = [](const std::string& ofBlocks, const std::string& ofMembers) {
        const std::string matrix = "; mat2X3 " + ofMembers,
                          block =
                              " struct Data buffer layout(std430 " + ofBlocks + " set=0 binding=";
        // The matrix stands directly in Data and once more within an array of structs that names
        // no order itself, so the order of the block has to be handed down through that level as
        // well.
        return inMain("struct Inner { float f" + matrix + " k; }" +
                          "struct Data { mat2 layout(column_major) own" + matrix +
                          " m; struct Inner[2] inner; }" + block + "0) from;" + block + "1) to;" +
                          "struct Data out layout(location=0) result; struct Data global value;",
                      "LOAD value, from, 0u\n STORE value, to, 0u, value\n MOV result, value");
    };
    const ShaderPtr shader = expanded(text("row_major", ""));
    // The member-wise text is left unexpanded and serves as the measure. In a std430 mat2X3 the
    // number in column 0 and row 1 lies at byte 8 when stored by rows of two, and at byte 4 when
    // stored by columns, so a lost order shows up in the values.
    EXPECT_EQ(sameBehaviour(readShader(text("", "layout(row_major)")).get(), shader.get()), "");
}

// Whether their type says the stride or leaves it to the block.
TEST(Expand, LoadsAndStoresWholeArraysByTheLayoutOfTheirBlock) {
    // The strides follow from the layouts. In std140 an Item has p at 0 and its three floats from
    // 16 on, 16 bytes apart, which ends at 64. In std430 the floats lie at 8, 12 and 16 and end at
    // 20, which is rounded up to a multiple of the 8 of a vec2 and gives 24. A vec3 takes 16 bytes
    // in std430 but 12 when packed.
    const struct {
        const char *layout, *type, *stride;
    } rows[] = {
        {"std140", "vec2", "16"},        {"std430", "vec2", "8"},         {"std430", "vec3", "16"},
        {"std140", "struct Item", "64"}, {"std430", "struct Item", "24"}, {"packed", "vec3", "12"},
    };
    for (const auto& [layout, type, stride] : rows) {
        SCOPED_TRACE(std::string(layout) + type);
        // The parameter is all that stands between the brackets: "3" leaves the stride open, while
        // "3 stride 24" fixes it, for the list in the blocks and for the variables alike.
        const auto text = [&](const std::string& length) {
            const std::string array = type + ("[" + length) + "] ",
                              block = std::string(" buffer layout(") + layout + " set=0 binding=";
            return inMain("struct Item { vec2 p; float[3] q; } struct Data { " + array +
                              "list; } struct Data" + block + "0) from; struct Data" + block +
                              "1) to; " + array + "out layout(location=0) result; " + array +
                              "global value;",
                          "LOAD value, from, 0u\n STORE value, to, 0u, value\n MOV result, value");
        };
        // The form without a stride is the one that gets compiled. The form with the stride from
        // the table is only evaluated, so those numbers are what the pass is measured by.
        const ShaderPtr shader = readShader(text("3"));
        ASSERT_EQ(Compiler(shader.get()).compileTo(2), "");
        EXPECT_EQ(
            sameBehaviour(readShader(text(std::string("3 stride ") + stride)).get(), shader.get()),
            "");
    }
}

// All but the code that computes it read the address of their own group's part.
TEST(Expand, SharedMemoryIsThatOfTheGroupAlsoForArguments) {
    // The code uses numbers in two ways: as a plain value among the arguments of max, and as the
    // address of a LOAD. Both have to see the address of the group's own part.
    const ShaderPtr shader = readShader(R"(VK:compute
        group_size 4 1 1
        uint buffer shared numbers size 16;
        struct Results { uint[2] words; }
        struct Results buffer layout(std430 set=0 binding=0) results;
        uint global at;
        function @main(void)() {
            INTRINSIC at, max, [numbers, 4u]
            STORE at, results, 0u, at
            LOAD at, numbers, 4u
            STORE at, results, 4u, at
        })");
    // Taken before compiling and used after it, so that finding the symbol again does not depend
    // on its name.
    const uint32_t id = findSymbol(shader.get(), "numbers")->id;
    ASSERT_EQ(Compiler(shader.get()).compileTo(2), "");
    // The storage block leads to the uniform with the address of the memory as a whole, of which
    // each group has a part.
    const uint32_t whole = symbolAt(shader.get(), id)->storageBlock->uniformId;
    // One reader is right, namely the code that works out the part of the group. If a use of
    // numbers had kept the address of the whole, there would be two or more.
    uint32_t readers = 0;
    for (NUR_Inst* inst : AllInsts(shader.get()))
        for (const NUR_Operand* source : AllSources(inst))
            readers += source->kind == NUR_OPND_SYMBOL && source->symbol->id == whole;
    EXPECT_EQ(readers, 1u) << dumpShader(shader.get());
}

TEST(Expand, IndexesArraysOfStructsByAnyChannel) {
    // An Inner takes three registers, so index becomes 0 or 3 and picks the first or the second
    // element, while passed[6] is the third. stand_in[5] is 3 + 2, that is q[1] of the second
    // element. list[3 + index.x] reaches the second or the third. Both x and y of index choose
    // elements, so the channel must not be lost when the access is taken apart.
    const ShaderPtr shader = withLooseUniform(inMain(kStructs + R"(
        struct Inner[3] global stand_in;
        struct Inner[3] in layout(location=0) passed;
        struct Inner[3] global list;
        struct Inner out layout(location=0) first;
        struct Inner out layout(location=3) second;
        struct Inner out layout(location=6) third;
        float out layout(location=9) one;
        uvec2 in flat layout(location=9) which;
        uvec2 global index;)",
                                                     R"(
        AND_BITWISE index, which, 1u
        MUL index, index, 3u
        MOV list, stand_in
        MOV struct Inner list[index.x], struct Inner passed[6]
        MOV first, struct Inner list[index.y]
        MOV second, struct Inner stand_in[index.y]
        MOV struct Inner list[3 + index.x], struct Inner stand_in[3]
        MOV third, struct Inner passed[index.x]
        MOV one, float stand_in[5])"),
                                              "given");
    expectSameWhenExpanded(shader.get());
    // Whoever asks what an access through the first member may touch learns of all.
    EXPECT_EQ(findSymbol(shader.get(), "list[0].p")->endVirReg,
              findSymbol(shader.get(), "list[2].q")->endVirReg);
    // The second element begins at location 3 with its p, so its q follows at 4.
    EXPECT_EQ(findSymbol(shader.get(), "passed[1].q")->location, 4);
}

// The evaluator moves one register there, so each has a MOV that means the same.
TEST(Expand, ElementsOfSeveralRegistersMoveWhole) {
    const std::string declarations = kStructs + R"(
        struct Inner[3] in layout(location=0) passed;
        mat2[2] in layout(location=9) a;
        vec2 in layout(location=13) v;
        uvec2 in flat layout(location=14) which;
        mat2[2] uniform u;
        struct Inner[3] global list;
        mat2[2] global g;
        mat2 global m;
        uvec2 global k;
        float global f;
        struct Inner out layout(location=0) o;
        vec2 out layout(location=3) w;)";
    // k.x becomes 0 or 2, the starts of a mat2, and k.y becomes 0 or 3, the starts of an Inner. f
    // holds k.y as a float, for the case in which the index is no integer and has to be converted.
    const std::string start = R"(
        AND_BITWISE k, which, 1u
        MUL k, k, uvec2(2u, 3u)
        I2F f, k.y
        MOV g, a
        MOV list, passed
        )";
    // The index of LDARR and STARR counts registers just as the one in brackets does, and the two
    // add up: list[3] with k.y = 3 gives the third Inner, at 6. In the first STARR case the second
    // matrix of g must still be that of a when k.x is 0, and must be the first one of u when k.x
    // is 2.
    const std::pair<const char*, const char*> cases[] = {
        {"LDARR m, g, 2\n MUL w, m, v", "MOV m, mat2 g[2]\n MUL w, m, v"},
        {"LDARR m, a, k.x\n MUL w, m, v", "MOV m, mat2 a[k.x]\n MUL w, m, v"},
        {"LDARR m, u, k.x\n MUL w, m, v", "MOV m, mat2 u[k.x]\n MUL w, m, v"},
        {"STARR g, k.x, mat2 u\n MUL w, mat2 g[2], v",
         "MOV mat2 g[k.x], mat2 u\n MUL w, mat2 g[2], v"},
        {"LDARR o, list, k.y", "MOV o, struct Inner list[k.y]"},
        {"LDARR o, list[3], k.y", "MOV o, struct Inner list[3 + k.y]"},
        {"LDARR o, list[k.y], 3", "MOV o, struct Inner list[3 + k.y]"},
        {"LDARR w, vec2 g[k.x], 1", "MOV w, vec2 g[1 + k.x]"},
        {"LDARR o, list, f", "MOV o, struct Inner list[k.y]"},
        {"STARR list, k.y, struct Inner passed[6]\n MOV o, struct Inner list[3]",
         "MOV struct Inner list[k.y], struct Inner passed[6]\n MOV o, struct Inner list[3]"},
    };
    for (const auto& [code, meaning] : cases) {
        SCOPED_TRACE(code);
        const ShaderPtr shader = readShader(inMain(declarations, start + code));
        ASSERT_EQ(Compiler(shader.get()).compileTo(2), "");
        // Asked separately, because the comparison that follows looks at results and not at what
        // still stands in the code.
        EXPECT_EQ(leftovers(shader.get()), "");
        EXPECT_EQ(
            sameBehaviour(readShader(inMain(declarations, start + meaning)).get(), shader.get()),
            "");
    }
}

// A front end may have whole values assigned by functions, while its variables wait for registers.
TEST(Expand, GeneratedAssignmentsDoWhatAMoveDoes) {
    // The moves have a constant index, one in a register and none at all, on the left as well as
    // on the right. Together they give the generators all the kinds of index that indexOf can
    // return.
    const std::string text = inMain(kStructs + R"(
        struct Inner[3] in layout(location=0) passed;
        mat3 in layout(location=9) turned;
        uint in flat layout(location=12) which;
        struct Inner[3] global list;
        mat3 global m;
        uint global index;
        struct Inner out layout(location=0) first;
        struct Inner[3] out layout(location=3) all;
        mat3 out layout(location=12) last;)",
                                    R"(
        AND_BITWISE index, which, 1u
        MUL index, index, 3u
        MOV list, passed
        MOV struct Inner list[index.x], struct Inner passed[6]
        MOV first, struct Inner list[3]
        MOV struct Inner list[6], struct Inner passed[index.x]
        MOV all, list
        MOV m, turned
        MOV last, m)");
    const ShaderPtr shader = readShader(text);
    NUR_Function* main = shader->mainFunction;
    // Turns the index of an operand into the pair of kind and value that the generators take,
    // since they get the variable and its index apart from each other.
    const auto indexOf = [](const NUR_Operand* operand) {
        if (operand->indexMode != NUR_INDEX_NONE)
            return std::pair(NUR_GENKIND_SYMBOL, indexSymbolId(operand));
        // An operand without an index counts as element 0.
        const uint32_t element = operand->isImmediateIndex ? operand->index : 0;
        // Constants go in two ways on purpose of coverage: 3 is odd and is passed as an immediate,
        // 6 is even and is passed with the kind NONE. Both have to lead to the register of that
        // number.
        return std::pair(element % 2 ? NUR_GENKIND_IMMEDIATE : NUR_GENKIND_NONE, element);
    };
    // The body adds and deletes instructions, so the walk depends on instsOf giving a list that
    // this does not disturb.
    for (NUR_Inst* inst : instsOf(main)) {
        if (inst->opcode != NUR_OP_MOV) continue;
        const NUR_Type* type = typeAt(shader.get(), inst->dest->typeId);
        // Structs and arrays have a generator each. What is neither, here the mat3, goes to the
        // simple one, although it takes several registers.
        const auto assign = type->kind == NUR_TYPEKIND_STRUCT  ? NUR_Shader_GenStructAssignment
                            : type->kind == NUR_TYPEKIND_ARRAY ? NUR_Shader_GenArrayAssignment
                                                               : NUR_Shader_GenSimpleAssignment;
        const auto [toKind, to] = indexOf(inst->dest);
        const auto [fromKind, from] = indexOf(inst->src[0]);
        // The type is that of the part that moves and not that of the variable: for list[6] it is
        // Inner, while the id names the whole of list.
        EXPECT_EQ(assign(shader.get(), main, inst, type, inst->dest->symbol->id,
                         inst->src[0]->symbol->id, toKind, to, fromKind, from),
                  TZC_OK);
        // The old move may go only now, because until here it marks the place for the new code and
        // supplies the ids and indexes.
        EXPECT_EQ(NUR_Function_DeleteInstruction(main, inst), TZC_OK);
    }
    EXPECT_EQ(Compiler(shader.get()).compileTo(2), "");
    // The text is read anew, as the moves it is about are gone from the compiled shader.
    EXPECT_EQ(sameBehaviour(readShader(text).get(), shader.get()), "");
}

// A move under a condition leaves an output alone, wherever an index leads.
TEST(Expand, ConditionalWritesThroughAnIndexMayKeepWhatIsThere) {
    // index is 0 or 3, so the write goes to register 2 or 5, which is q[1] of the first or of the
    // second element. When passed[2] is not below 0.5, that register has to keep what the copy
    // before has put there. A plain write of the output would lose it.
    const ShaderPtr shader = readShader(inMain(kStructs + R"(
        struct Inner[3] out layout(location=0) list;
        struct Inner[3] in layout(location=0) passed;
        int in flat layout(location=9) which;
        int global index;)",
                                               R"(
        AND_BITWISE index, which, 1
        MUL index, index, 3
        MOV list, passed
        CMOV.lt float list[2 + index.x], float passed[2], 0.5, float passed[5])"));
    expectSameWhenExpanded(shader.get());
}

// An index may lead from one leaf to the next, but not where there is only one.
TEST(Expand, KeepsThePrecisionOfAnArrayThatIsItsStructuresOnlyMember) {
    const ShaderPtr shader = expanded(inMain(R"(
        struct One { vec4[3] mp a; }
        struct Two { vec4[3] mp a; vec4[3] mp b; }
        struct One in layout(location=0) one;
        struct Two in layout(location=3) two;
        vec4 out layout(location=0) result;
        int in flat layout(location=9) which;
        int global index;)",
                                             R"(
        AND_BITWISE index, which, 1
        ADD result, vec4 one[index.x], vec4 two[index.x])"));
    // one has a single leaf, so the index cannot leave it and a keeps its medium precision. In
    // two, registers 0 to 2 are a and 3 to 5 are b. An index that is not constant might run from
    // one into the other, and so a ends up with high precision, although the bit mask keeps it
    // within a here.
    EXPECT_EQ(findSymbol(shader.get(), "one.a")->precision, NUR_PRECISION_MEDIUM);
    EXPECT_EQ(findSymbol(shader.get(), "two.a")->precision, NUR_PRECISION_HIGH);
}

// Such a shader moves them as integers of 16 bits.
TEST(Expand, HalvesKeepTheirBitsOnTheirWayThroughMemory) {
    const ShaderPtr shader = readShader(R"(VK:fragment
        flags 0x80
        struct Words { uint[8] words; }
        struct Words buffer layout(std430 set=0 binding=0) data;
        half global h;
        half global none;
        float out layout(location=0) result;
        function @main(void)() {
            LOAD h, data, 4u
            STORE none, data, 12u, h
            MOV result, 1.0
        })");
    ASSERT_EQ(Compiler(shader.get()).compileTo(4), "");
    // The dump has spaces between opcode and type, and the pattern takes any number of them.
    // Loading and storing are both checked, since the bits survive only if the two treat them
    // alike.
    EXPECT_THAT(dumpShader(shader.get()), testing::ContainsRegex("LOAD +ushort"));
    EXPECT_THAT(dumpShader(shader.get()), testing::ContainsRegex("STORE +ushort"));
}

TEST(Expand, FindsEachMemberOfAUniformWithArraysOfStructs) {
    // A Tree takes eight registers: height at 0, the leaves at 1 to 4 with p and q in turn, turn
    // at 5 and 6, tint at 7. So 4 is q of the second leaf and 12 the same in the second tree, 11
    // is 8 + 3, p of its second leaf, and 14 is 8 + 6, the last column of its matrix. index is 0
    // or 8, so 2 + index.y is q of the first leaf in either tree.
    const ShaderPtr shader = withLooseUniform(inMain(R"(
        struct Leaf { vec2 p; float q; }
        struct Tree { float height; struct Leaf[2] leaves; mat2 turn; vec4 tint; }
        struct Tree[2] global stand_in;
        float[6] out layout(location=0) o;
        vec4[3] out layout(location=6) v;
        uvec2 in flat layout(location=9) which;
        uvec2 global index;)",
                                                     R"(
        AND_BITWISE index, which, 1u
        MUL index, index, 8u
        MOV o[0], float stand_in[0]
        MOV o[1], float stand_in[4]
        MOV o[2], float stand_in[12]
        MOV o[3], float stand_in[index.x]
        MOV o[4], float stand_in[2 + index.y]
        MOV o[5], float stand_in[8]
        MOV v[0], vec4 stand_in[7]
        MOV v[1], vec4 stand_in[15]
        MOV vec2 v[2].xy, vec2 stand_in[11]
        MOV vec2 v[2].zw, vec2 stand_in[14].xxxy)"),
                                              "trees");
    expectSameWhenExpanded(shader.get());
}

TEST(Expand, StoresStructsAndMatricesThatLieInUniforms) {
    // A Pack takes seven registers, three each for v and m and one for rest, hence the factor 7
    // for j. In memory it takes 112 bytes: 48 for v, 48 for m and 8 for rest, rounded up to a
    // multiple of 16. Four of them end at 448, where more begins, and its second mat3 follows 48
    // bytes later at 496. These two stores name no struct, so the matrix 16 beside data gives the
    // distance between columns.
    const ShaderPtr shader = withLooseUniform(inMain(R"(
        struct Pack { vec4[3] v; mat3 m; vec2 rest; }
        struct Data { struct Pack[4] packs; mat3[2] more; }
        struct Data buffer layout(std430 set=0 binding=0) data;
        struct Pack[2] global stand_in;
        mat3[2] uniform n;
        struct Pack global any;
        mat3 global m;
        uvec2 in flat layout(location=0) which;
        uint global k;
        uvec2 global j;
        vec4 out layout(location=0) result;)",
                                                     R"(
        AND_BITWISE k, which.x, 1u
        MUL k, k, 3u
        AND_BITWISE j, which, 1u
        MUL j, j, 7u
        STORE any, data, 0u, struct Pack stand_in[7]
        STORE any, data, 112u, struct Pack stand_in[j.y]
        STORE m, data{matrix 16}, 448u, mat3 n[k.x]
        STORE m, data{matrix 16}, 496u, mat3 n[3]
        MOV result, 1.0)"),
                                              "packs");
    expectSameWhenExpanded(shader.get());
}

// The chip has one type for an instruction, and would read the wrong bits.
TEST(Expand, RefusesOperandsThatDoNotGoTogether) {
    // Each row is compiled in a shader of its own. int and uint go together, as in KILL.lt i.x,
    // 1u, but float and int do not. A component behind the last one counts only if the instruction
    // uses it: vec4 v.xyzw of the vec3 v is refused for w, and passes for w.xyz and for DP3, which
    // reads three. For CMOV and CSELECT the compared values and the chosen ones are matched apart
    // from each other.
    const struct {
        const char* code;
        const char* reason = nullptr;  // none for what must pass
    } rows[] = {
        {"FLOOR k, i", "FLOOR .* makes floats"},
        {"SIN k, i", "SIN .* makes floats"},
        {"POW k, i, i", "POW .* makes floats"},
        {"SIGN k, i"},
        {"SIGN w, i", "SIGN .* vec4 and ivec4"},
        {"STEP w, i, a", "STEP .* vec4 and ivec4"},
        {"KILL.lt a.x, i.x", "KILL .* float and int"},
        {"KILL.lt a.x, 1", "KILL .* float and int"},
        {"KILL.lt i.x, 1u"},
        {"KILL.nz i.x"},
        {"CSELECT.lt w, i, a, a", "CSELECT .* ivec4 and vec4"},
        {"CSELECT.nz w, i, a, a"},
        {"CSELECT.nz truth, i.x, a.x, truth", "CSELECT .* bool and float"},
        {"CMOV.lt w, i, 1, a"},
        {"DOT k.x, a, a", "DOT .* int and vec4"},
        {"DP3 w.x, i, i", "DP3 .* float and ivec4"},
        {"CROSS v, ivec3 i.xyzz, ivec3 i.xyzz", "CROSS .* vec3 and ivec3"},
        {"NEG k, i"},
        {"NEG k, a", "NEG .* ivec4 and vec4"},
        {"MAD k, i, i, a", "MAD .* ivec4 and vec4"},
        {"MAX w, a, i", "MAX .* vec4 and ivec4"},
        {"TEXLD w, maps, v.xy", "TEXLD .* one texture, .* 'maps'"},
        {"TEXLD w, maps[1], v.xy"},
        {"NOT_BITWISE w, a", "NOT_BITWISE .* makes integers"},
        {"ADD m, n, m", "ADD .* mat3 and mat2"},
        {"ADD m, m, o", "ADD .* mat3 and mat3X2"},
        {"ADD m, m, 1.0"},
        {"ADD m, m, v", "ADD .* mat3 and vec3"},
        {"MUL v, m, v"},
        {"MUL v, m, vec2 v.xy", "MUL .* mat3 and vec2"},
        {"MUL m, m, n", "MUL .* mat3 and mat2"},
        {"MOV w, v.xyzz"},
        {"MOV w, vec4 v.xyzw", "component behind the last one of 'v'"},
        {"MOV w.xyz, vec4 v.xyzw"},
        {"ADD m, 1.0, m"},
        {"MOV w, tex", "value from the texture 'tex'"},
        {"MOV tex, w", "writes to 'tex'"},
        {"MOV u, w", "writes to 'u'"},
        {"STORE w, block, 0u, a", "writes to 'block'"},
        {"LDARR w, block, 1", "LDARR .* LOAD must read 'block'"},
        {"LDARR k.x, block, 1", "LDARR .* LOAD must read 'block'"},
        {"STARR block, 1, w", "STARR .* writes to 'block'"},
        {"LDARR k.x, blocks, 1"},
        {"LOAD w, ivec3 k.xyzz, 0u", "takes 'k' for an address, .* ivec3 and must be uint"},
        {"LOAD w, int k.y, 0u"},
        {"TEXLD w, u, v.xy", "TEXLD .* no texture to read, but values"},
        {"TEXLD w, tex, i.xy", "TEXLD .* and ivec2"},
        {"TEXLD w, tex, v.x", "TEXLD .* and float"},
        {"CMOV w, a, w, a", "CMOV .* no condition"},
        {"MUL w, tex, a", "value from the texture 'tex'"},
        {"MUL w, a, tex", "value from the texture 'tex'"},
        {"CMOV.lt w, tex, a, a", "value from the texture 'tex'"},
        {"CMOV.lt w, a, tex, a", "value from the texture 'tex'"},
        {"KILL v.x, 0.0", "KILL .* no condition"},
        {"INTRINSIC w, clamp, [a, 0.0, 1.0]"},
        {"INTRINSIC w, clamp, [a, i, a]", "clamp .* vec4 and ivec4"},
        {"INTRINSIC w, min, [a, tex]", "min .* value from the texture 'tex'"},
        {"INTRINSIC w, floor, [vec4 v.xyzw]", "floor .* component behind the last one of 'v'"},
        {"INTRINSIC w.x, length, [v]"},
        {"TEXLD w, tex, v.xy, [lod, i.x]",
         "level or sample of TEXLD .* type int, and must be float"},
        {"TEXLD w, tex, v.xy, [offset, v.xy]", "offset of TEXLD .* type vec2, and must be ivec2"},
        {"TEXLD w, tex, v.xy, [lod, 0.0]"},
        {"TEXLD w, tex, vec2 v.wwww", "TEXLD .* component behind the last one of 'v'"},
        {"TEXLD w, tex, v.xy, [dpdx, v.xy]", "TEXLD .* no value for its gradient in y"},
        {"INTRINSIC v, normalize, [v, v, v]", "normalize .* has 3 arguments, and takes 1"},
        {"MOV list, more"},
        {"ADD list, more, more", "ADD .* makes one value, where MOV copies all of 'list'"},
        {"CMOV.lt list, a, more, more", "CMOV .* makes one value"},
        {"ADD vec4 list[1], a, more[2]"},
        {"MOV vec4 pairs[1], a", "behind the last one of 'pairs'"},
        {"TEXLD_U w, samples, i.xy", "TEXLD_U .* no sample, which NUR_Operand_SetTexldFetchMS"},
        {"TEXLD_U w, samples, i.xy, [fetchms, 1]"},
        {"TEXLD_U w, samples, i.xy, [lod, 1]", "TEXLD_U .* no sample"},
        {"TEXLDL w, tex, v.xy", "TEXLDL .* no level"},
        {"INTRINSIC m, abs, [m]", "abs .* takes a mat3, and is only for scalars and vectors"},
        {"INTRINSIC w, mix, [a, a, m]", "mix .* takes a mat3"},
        {"INTRINSIC m, select, [m, m, m]", "select .* takes a mat3"},
        {"INTRINSIC w.x, length, [m]", "length .* takes a mat3"},
        {"INTRINSIC m, transpose, [m]"},
        {"LENGTH w.x, m", "LENGTH .* takes a mat3"},
        {"ANY truth, m", "ANY .* takes a mat3"},
        {"COMPARE.eq truth, m, m", "COMPARE .* takes a mat3"},
        {"SET.lt truth, m, 1.0", "SET .* takes a mat3"},
        {"COMPARE.eq truth, m[1].x, m[0].x"},
        {"KILL.lt m, m", "KILL .* takes a mat3"},
        {"JMPC.ne end, m, m\nLABEL end:", "JMPC .* takes a mat3"},
        {"CMOV.lt m, a.x, 0.0, m"},
        {"MOV w.x, m", "MOV .* float and mat3"},
        {"MUL w, m, m", "MUL .* vec4 and mat3"},
        {"MUL m, o, m", "MUL .* mat3 and mat3"},
        {"MUL o, o, m"},
        {"INTRINSIC w.x, distance, [v, v]"},
        {"INTRINSIC w.x, distance, [a, v]", "distance .* vec4 and vec3"},
        {"INTRINSIC w.x, distance, [a, 0.0]"},
        {"TEXLD w, both[k.x], v.xy", "index of 'both', which stands for one texture"},
        {"TEXLD w, both[1], v.xy", "index of 'both', which stands for one texture"},
        {"TEXLD w, both, v.xy"},
        {"TEXLD w, any[k.x], v.xy"},
        {"MOV w, vec4 parts[1]"},
        {"MOV w, vec4 parts[0]", "MOV .* reads a component behind the last one of 'parts'"},
        {"MOV w, vec4 parts[2]", "MOV .* reads a component behind the last one of 'parts'"},
        {"MOV w, vec4 parts[4]"},
        {"MOV vec4 parts[3], w", "MOV .* writes a component behind the last one of 'parts'"},
        {"MOV w, vec4 parts[k.x]"},
        {"JMPC.lt end, float v.wwww, 0.5\nLABEL end:", "JMPC .* behind the last one of 'v'"},
        {"JMPC.lt end, float v.zzzz, 0.5\nLABEL end:"},
        {"KILL.lt 0.5, float v.wwww", "KILL .* behind the last one of 'v'"},
        {"LENGTH w.x, vec3 v.xyww", "LENGTH .* behind the last one of 'v'"},
        {"DP3 w.x, a, vec3 v.xyww", "DP3 .* behind the last one of 'v'"},
        {"DP3 w.x, a, vec4 v.xyzw"},
        {"STARR list, 1, vec4 v.xyzw", "STARR .* behind the last one of 'v'"},
        {"INTRINSIC w.x, length, [vec3 v.xyww]", "length .* behind the last one of 'v'"},
        {"TEXLD w, tex, a.xy, [lod, float v.wwww]", "TEXLD .* behind the last one of 'v'"},
    };
    for (const auto& [code, reason] : rows) {
        // A Part takes three registers: uv, tint and one normal. So parts[1] and parts[4] are the
        // two tints and may be read as a vec4, while 0, 2 and 3 meet a vec2 or a vec3. With an
        // index in a register it is not known which member is meant, and the row passes. both
        // stands for one texture and takes no index, whereas any is made from images[] and takes
        // one.
        const ShaderPtr shader = readShader(inMain(R"(
            vec4 in layout(location=0) a;
            ivec4 in flat layout(location=1) i;
            struct Block { vec4 a; }
            struct Block uniform layout(std140 set=0 binding=0) block;
            struct Block[2] uniform layout(std140 set=0 binding=6) blocks;
            sampler2D uniform layout(set=0 binding=1) tex;
            vec4 uniform u;
            mat3 global m;
            mat2 global n;
            mat3X2 global o;
            vec3 global v;
            vec4 global w;
            vec4[3] global list;
            vec4[3] global more;
            vec2[3] global pairs;
            sampler_2d_ms uniform layout(set=0 binding=2) samples;
            image_2d[2] uniform layout(set=0 binding=3) images;
            sampler uniform layout(set=0 binding=4) smp;
            sampler2D[2] uniform layout(set=0 binding=5) maps;
            sampler2D[2] global sampled(images, smp) both;
            sampler2D[2] global sampled(images[], smp) any;
            bool global truth;
            struct Part { vec2 uv; vec4 tint; vec3[1] normals; }
            struct Part[2] global parts;
            ivec4 global k;)",
                                                   code));
        // Begins after the text has been read, so that only the messages of the compiler are
        // matched.
        hepTestCaptureConsole();
        // Success has to agree with the table: a row with a reason must fail, and one without must
        // compile.
        EXPECT_EQ(Compiler(shader.get()).compileTo(2).empty(), !reason) << code;
        // A row without a reason must be silent too, because "^$" matches nothing but an empty
        // text. A new warning for such code would therefore fail here.
        EXPECT_THAT(hepTestTakeConsole(), testing::ContainsRegex(reason ? reason : "^$")) << code;
    }
}

// The second one takes 1 << 32 registers and some more.
TEST(Expand, RefusesVariablesThatTakeTooManyRegisters) {
    // 65537 times 65536 is 65536 more than 1 << 32. Counted in 32 bits it would wrap around to
    // 65536, which is below the limit of 524288, so the count must not be cut off before it is
    // compared.
    for (const std::string type : {"vec4[600000]", "vec4[65537][65536]"}) {
        // The code does not touch large at all; its declaration alone has to be refused.
        const ShaderPtr shader = readShader(inMain(type + " global large;", "NOP"));
        hepTestCaptureConsole();
        EXPECT_NE(Compiler(shader.get()).compileTo(2), "") << type;
        EXPECT_THAT(hepTestTakeConsole(),
                    testing::HasSubstr("take more than 524288 registers with 'large'"));
    }
}

// What a front end gets from NUR_Function_NewParameters or NUR_Function_NewOperand is empty.
TEST(Expand, RefusesArgumentsThatWereNeverFilled) {
    // Finds an argument through the source that holds the list. That is source 0 for PARM and
    // source 1 for INTRINSIC, as the calls in the table show.
    const auto argument = [](NUR_Inst* inst, uint32_t list, uint32_t number) {
        return inst->src[list]->parameters->args[number];
    };
    // The rows differ in whether a value is needed. given is an inparm and is copied into the
    // function, so an empty argument is refused. result is an outparm, which brings nothing in,
    // and its argument may stay empty.
    const struct {
        const char* code;
        // A std::function and not a plain pointer, because most of the finders capture argument.
        std::function<NUR_Operand*(NUR_Inst*)> find;
        const char* reason;  // none for what may stay empty
    } rows[] = {
        {"INTRINSIC w, clamp, [a, 0.0, 1.0]", [&](auto* inst) { return argument(inst, 1, 2); },
         "clamp in the fragment stage has no value for argument 2"},
        {"PARM @f, [a, w]\n CALL @f", [&](auto* inst) { return argument(inst, 0, 0); },
         "no value for 'given' of 'f'"},
        {"PARM @f, [a, w]\n CALL @f", [&](auto* inst) { return argument(inst, 0, 1); }, nullptr},
        {"TEXLD w, tex, a.xy, [lod, 0.0]",
         [](NUR_Inst* inst) { return inst->src[2]->texld[NUR_TEXLD_LOD]; },
         "TEXLD in the fragment stage has no value for its level"},
        {"INTRINSIC w, image_store, [layers, ivec3(1, 2, 3), a]",
         [&](auto* inst) { return argument(inst, 1, 2); },
         "image_store in the fragment stage has no value for argument 2"},
    };
    for (const auto& [code, find, reason] : rows) {
        const ShaderPtr shader = readShader(inMain(R"(
            vec4 in layout(location=0) a;
            sampler2D uniform layout(set=0 binding=1) tex;
            image_2d_array uniform layout(set=0 binding=2) layers;
            vec4 global w;
            function @f(void)(vec4 inparm given, vec4 outparm result) {
                MOV result, given
            })",
                                                   code));
        // The text gives a value to each operand in these rows, so the empty one is made by hand,
        // in the first instruction of main.
        find(firstInst(shader->mainFunction))->kind = NUR_OPND_UNDEF;
        hepTestCaptureConsole();
        EXPECT_EQ(Compiler(shader.get()).compileTo(2).empty(), !reason) << code;
        // An empty text is found in any console, so the row without a reason is judged only by
        // whether it compiles.
        EXPECT_THAT(hepTestTakeConsole(), testing::HasSubstr(reason ? reason : "")) << code;
    }
}

// They go to the parameter register by register.
TEST(Expand, RefusesArraysAndStructsOfAnotherKindForAParameter) {
    // type is that of the parameter, argument names a variable declared below. Names of members do
    // not matter, but their types and order do: Pair fits Given, Swapped does not. whole is
    // refused for vec4[3] although it takes three registers as well, because its numbers are
    // integers. A single vec4 does not fill an array, and an array does not fit a single vec4.
    for (const auto& [type, argument, fits] : {std::tuple{"vec4[3]", "same", true},
                                               {"vec4[3]", "long", false},
                                               {"vec4[3]", "w", false},
                                               {"vec4[3]", "whole", false},
                                               {"vec4", "same", false},
                                               {"float", "pair", false},
                                               {"mat3[2]", "turned", true},
                                               {"struct Given", "pair", true},
                                               {"struct Given", "swapped", false},
                                               {"struct Given", "same", false}}) {
        // Both directions are tried. For an outparm the copy runs from the parameter to the
        // argument, and it needs the same match.
        for (const std::string way : {"inparm", "outparm"}) {
            const ShaderPtr shader =
                readShader(inMain(R"(
                struct Given { float a; ivec2 b; }
                struct Pair { float x; ivec2 y; }
                struct Swapped { ivec2 b; float a; }
                struct Pair global pair;
                struct Swapped global swapped;
                vec4[3] global same;
                vec4[4] global long;
                ivec4[3] global whole;
                mat3[2] global turned;
                vec4 global w;
                function @f(void)()" + std::string(type) +
                                      " " + way + " given) { RET }",
                                  "PARM @f, [" + std::string(argument) + "]\n CALL @f"));
            hepTestCaptureConsole();
            EXPECT_EQ(Compiler(shader.get()).compileTo(2).empty(), fits) << argument;
            // The message has to name the argument as well as the parameter, so that the faulty
            // call can be found in a long shader.
            EXPECT_THAT(hepTestTakeConsole(),
                        testing::ContainsRegex(fits ? "^$"
                                                    : "a call of 'f' .* gives '" +
                                                          std::string(argument) + "' for 'given'"));
        }
    }
}

// Texture modifiers may stand in a list of arguments.
NUR_Operand*& levelInList(NUR_Inst* read) {
    // Gives the slot that holds the operand and not the operand itself, so a caller can put
    // another one in its place. args[2] is the inner list of [tex, a.xy, [lod, a.z]].
    return read->src[1]->parameters->args[2]->texld[NUR_TEXLD_LOD];
}

TEST(Expand, RefusesAnOperandInTwoPlaces) {
    using Find = NUR_Operand*& (*)(NUR_Inst*);
    // The & in the return type is needed: it yields the slot in the instruction, where a plain
    // auto would yield a copy of the pointer and nothing could be assigned through it.
    const Find second = [](NUR_Inst * inst) -> auto& {
        return inst->src[1];
    };
    const Find level = [](NUR_Inst * inst) -> auto& {
        return inst->src[2]->texld[NUR_TEXLD_LOD];
    };
    // The three rows reach an operand at growing depth: a direct source, a modifier of a texture
    // instruction, and a modifier within the argument list of an intrinsic.
    for (const auto& [code, find] :
         {std::pair{"MUL w, a, a", second},
          {"TEXLD w, tex, a.xy, [lod, a.z]", level},
          {"INTRINSIC w, texld, [tex, a.xy, [lod, a.z]]", levelInList}}) {
        // The code stands there twice and so makes two instructions of the same form, which lets
        // one finder work on both.
        const ShaderPtr shader = readShader(
            inMain("vec4 in layout(location=0) a; sampler2D uniform layout(set=0 binding=1) tex;"
                   "vec4 global w;",
                   std::string(code) + "\n" + code));
        NUR_Inst* first = firstInst(shader->mainFunction);
        // From here on both instructions point to one operand. Whatever rewrote it for the first
        // would change the second as well, so sharing has to be refused and not worked around.
        find(first->next) = find(first);
        hepTestCaptureConsole();
        EXPECT_NE(Compiler(shader.get()).compileTo(2), "") << code;
        EXPECT_THAT(hepTestTakeConsole(),
                    testing::HasSubstr("in the fragment stage has an operand that stands elsewhere "
                                       "too"));
    }
}

TEST(Expand, RefusesAModifierOfAnotherShader) {
    // Two shaders from the same text have symbols of the same names and types. Only the shader
    // they belong to tells them apart, so a check by name would notice nothing.
    const auto read = [] {
        return readShader(
            inMain("vec4 in layout(location=0) a; sampler2D uniform layout(set=0 binding=1) tex;"
                   "vec4 global w;",
                   "INTRINSIC w, texld, [tex, a.xy, [lod, a.z]]"));
    };
    const ShaderPtr shader = read(), other = read();
    // The modifier now points into other, which therefore has to live until the compiler has run.
    levelInList(firstInst(shader->mainFunction))->symbol = findSymbol(other.get(), "a");
    hepTestCaptureConsole();
    EXPECT_NE(Compiler(shader.get()).compileTo(2), "");
    EXPECT_THAT(hepTestTakeConsole(), testing::HasSubstr("names 'a' of another shader"));
}

TEST(Expand, WarnsOfAVectorThatIsTooShort) {
    // b has two components. MUL w, a, b writes four channels and so asks for more than that.
    // Writing only w.xy is quiet, and so is a swizzle that spells out the repetition, such as
    // b.yxxx, or an access that is itself typed as a vec4.
    for (const auto& [code, isShort] : {std::pair{"MUL w, a, b", true},
                                        {"MUL w.xy, a, b", false},
                                        {"MOV w, b", true},
                                        {"MUL w, a, b.yxxx", false},
                                        {"MUL w, a, vec4 b.xyyy", false},
                                        {"STARR list, 1, b", true},
                                        {"STARR list, 1, b.xyxy", false},
                                        {"INTRINSIC w, max, [a, b]", true},
                                        {"INTRINSIC w, normalize, [b]", true},
                                        {"INTRINSIC w, refract, [a, a, b.x]", false},
                                        {"INTRINSIC w, faceforward, [a, b, a]", true}}) {
        const ShaderPtr shader = readShader(
            inMain("vec4 in layout(location=0) a; vec2 in layout(location=1) b; vec4 global w;"
                   "vec4[2] global list;",
                   code));
        hepTestCaptureConsole();
        // It is only a warning, so the shader has to compile in both kinds of rows.
        EXPECT_EQ(Compiler(shader.get()).compileTo(2), "") << code;
        // Looks for this one message, so other output does not make a quiet row fail.
        EXPECT_EQ(hepTestTakeConsole().find("more components than 'b' has") != std::string::npos,
                  isShort)
            << code;
    }
}

// Code that is never reached may have such an index.
TEST(Expand, AConstantIndexBehindTheEndGivesTheLastElement) {
    // last is the highest start from which the whole element still fits, counted in registers for
    // variables and uniforms and in elements for maps and blocks. pair has six registers and its
    // second mat3 begins at 3, so 4 becomes 3 even though register 4 exists. Two vec4 out of the
    // six in many begin at 4 at the latest. A negative index leads to the last element too, not to
    // the first.
    for (const auto& [code, index, last, name] :
         {std::tuple{"MOV w, values[#]", 9, 3, "values"},
          {"MOV values[#], w", -1, 3, "values"},
          {"MOV w, table[#]", 3, 2, "table"},
          {"MOV w.xyz, vec3 m[#].xyz", 7, 2, "m"},
          {"LDARR m, pair, #", 4, 3, "pair"},
          {"MOV struct Inner list[#], one", 6, 4, "list"},
          {"MOV one, struct Inner list[#]", -2, 4, "list"},
          {"LDARR one, list, #", 5, 4, "list"},
          {"MOV two, vec4[2] many[#]", 6, 4, "many"},
          {"TEXLD w, maps[#], vec2(0.5, 0.5)", 2, 1, "maps"},
          {"LOAD w, blocks[#], 0u", 4, 1, "blocks"}}) {
        // Compiles the code with a number in place of the #. It replaces it in a fresh copy, so
        // the # is still there for the second call.
        const auto expandedWith = [code = code](int element) {
            std::string text = code;
            const ShaderPtr shader =
                readShader(inMain(R"(
                struct Block { vec4 a; }
                struct Inner { vec4 p; float q; }
                struct Block[2] uniform layout(std140 set=0 binding=0) blocks;
                sampler2D[2] uniform layout(set=0 binding=1) maps;
                vec4[3] uniform table;
                vec4[4] global values;
                mat3 global m;
                mat3[2] global pair;
                struct Inner[3] global list;
                struct Inner global one;
                vec4[3][2] global many;
                vec4[2] global two;
                vec4 global w;)",
                                  text.replace(text.find('#'), 1, std::to_string(element))));
            EXPECT_EQ(Compiler(shader.get()).compileTo(2), "") << text;
            return dumpShader(shader.get());
        };
        // Made before the capture begins, so that nothing printed for the valid index can be
        // mistaken for the message about the other one.
        const std::string expected = expandedWith(last);
        hepTestCaptureConsole();
        // The dumps have to be equal as texts: the index has been moved before any code is made
        // from it, and no trace of the old one may remain.
        EXPECT_EQ(expandedWith(index), expected) << code;
        // The message shows the index as it was written, not the one that is used instead.
        EXPECT_THAT(hepTestTakeConsole(),
                    testing::ContainsRegex("index " + std::to_string(index) + " for '" + name));
    }
}

// The same addresses and the same code as for one array of all the blocks.
TEST(Expand, AnArrayOfArraysOfBlocksHasAnAddressForEach) {
    // Two times three makes six blocks, and an index counts across both dimensions, so many[5] is
    // the last block in either form.
    const auto expandedAs = [](const char* type) {
        const ShaderPtr shader =
            readShader("VK:fragment struct Block { vec4 a; } struct Block" + std::string(type) +
                       " buffer layout(std430 set=0 binding=0) many; vec4 out layout(location=0) w;"
                       "function @main(void)() { LOAD w, many[5], 0u }");
        EXPECT_EQ(Compiler(shader.get()).compileTo(2), "") << type;
        EXPECT_EQ(idsOf(shader->storageBlocks).size(), 6u) << type;
        EXPECT_EQ(elementCountOf(findSymbol(shader.get(), "many_BaseAddr")), 6u) << type;
        // The place in the array of addresses from which the first instruction reads. Counting the
        // dimensions in another order or with another step would make it differ between the two
        // types.
        return constantOffsetOf(firstInst(shader->mainFunction)->src[0]);
    };
    EXPECT_EQ(expandedAs("[2][3]"), expandedAs("[6]"));
}

// Symbols of several kinds may have one name, and what a front end puts in front of that of a block
// does not count.
TEST(Expand, BlocksMayShareTheirName) {
    // Each row gives one of the symbols a second name. In the first, the uniform block one is
    // called two, just like the storage block; in the second it is the other way round.
    const std::pair<const char*, const char*> rows[] = {
        {"one", "two"},    {"two", "one"},    {"whole", "two"},  {"many", "two"},
        {"more", "x.one"}, {"one", "x.many"}, {"more", "x.many"}};
    for (const auto& [block, name] : rows) {
        SCOPED_TRACE(std::string(block) + " is called " + name);
        const ShaderPtr shader = readShader(R"(VK:fragment
            struct Data { vec4 tint; }
            struct Data uniform layout(std140 set=0 binding=0) one;
            struct Data buffer layout(std430 set=0 binding=1) two;
            struct Data[2] uniform layout(std140 set=0 binding=2) many;
            struct Data[2] uniform layout(std140 set=0 binding=3) more;
            struct Data global whole;
            vec4 global a; vec4 global b; vec4 global c; vec4 global d;
            vec4 out layout(location=0) color;
            function @main(void)() {
                LOAD a, one, 0u
                LOAD b, two, 0u
                LOAD c, many[1], 0u
                LOAD d, more[1], 0u
                MUL a, a, b
                MAD color, c, d, a
            })");
        uint32_t nameId;
        ASSERT_EQ(NUR_Shader_AddString(shader.get(), name, &nameId), TZC_OK);
        // The name is changed in the symbol after the text has been read. The operands already
        // point to their symbols and stay right, so only a lookup by name within the compiler
        // could go astray.
        symbolAt(shader.get(), findSymbol(shader.get(), block)->id)->nameId = nameId;
        EXPECT_EQ(Compiler(shader.get()).compileTo(2), "");
        // The loads stand in the order of their bindings, and an element of an array of blocks has
        // the binding of the array, so many[1] still shows 2. A mix-up through a name appears here
        // as a wrong number or a wrong order.
        std::vector<uint32_t> bindings;
        for (const NUR_Inst* inst : instsOf(shader->mainFunction))
            if (inst->opcode == NUR_OP_LOAD) bindings.push_back(inst->src[0]->symbol->binding);
        EXPECT_THAT(bindings, testing::ElementsAre(0, 1, 2, 3));
    }
}

TEST(Expand, AConstantElementOfAVertexStaysInItsArray) {
    // corners takes the locations 0 to 2 and next begins at 3, so element 3 used as it stands
    // would reach into another variable. It has to be treated as 2, the last one.
    for (const std::string code : {"ATTR_LD w, corners, 0, ", "ATTR_ST corners, vertex, "}) {
        const auto expandedWith = [&](const char* element) {
            // code ends with a comma and waits for the element. The store needs its value behind
            // that, while the load has none.
            const ShaderPtr shader = readShader(
                "VK:TC\noutput_vertices 3\n"
                "vec4[3] out per_vertex layout(location=0) corners; int global vertex;"
                "vec4 out per_vertex layout(location=3) next; vec4 global w;"
                "function @main(void)() {" +
                code + element + (code.starts_with("ATTR_ST") ? ", w" : "") + "\nRET }");
            EXPECT_EQ(Compiler(shader.get()).compileTo(2), "") << code;
            return dumpShader(shader.get());
        };
        const std::string last = expandedWith("2");
        hepTestCaptureConsole();
        // The whole dump for 3 has to equal that for 2, so both the element and the rest of the
        // code are covered.
        EXPECT_EQ(expandedWith("3"), last) << code;
        EXPECT_THAT(hepTestTakeConsole(), testing::HasSubstr("index 3 for 'corners'"));
    }
}

TEST(Expand, RefusesWhatEachVertexHasWithoutAVertex) {
    // A vector, a struct, an array and one element of an array. The 1 in many[1] counts within the
    // array and does not choose a vertex, so it is refused like the others.
    for (const char* code : {"MOV w, place", "MOV s, whole", "MOV two, many", "MOV w, many[1]"}) {
        const ShaderPtr shader = readShader(std::string(R"(VK:geometry
            geometry invocations 1 max_vertices 1 in 1 out 0
            struct Inner { vec4 p; float q; }
            vec4 in per_vertex layout(location=0) place;
            struct Inner in per_vertex layout(location=1) whole;
            vec4[2] in per_vertex layout(location=3) many;
            struct Inner global s; vec4[2] global two; vec4 global w;
            function @main(void)() {)") + code +
                                            "}");
        hepTestCaptureConsole();
        EXPECT_NE(Compiler(shader.get()).compileTo(2), "") << code;
        EXPECT_THAT(hepTestTakeConsole(),
                    testing::HasSubstr("MOV in the geometry stage names no vertex of"));
    }
}

// The shaders compile in all rows, and a row with "^$" must print nothing. An integer that goes
// into a float is judged by its bits: 1 and -2 are reported, but not -1, where all bits are set as
// in a mask, nor 1065353216, which are the bits of 1.0f. Only the channels that are written count,
// so ivec4(1, 0, 0, 1) into w.yz is quiet.
TEST(Expand, WarnsOfWhatMayBeMeant) {
    // The rows about truth rest on two kinds of true. SET gives 1, whose bits inverted are -2,
    // while those of 0 become -1, so the inverse is true in both cases; AND_BITWISE with true
    // keeps the lowest bit and mends that. COMPARE gives -1, whose inverse is 0. For the same
    // reason a SET result is not less than 0, and one of COMPARE does not equal true.
    for (const auto& [code, warning] :
         {std::pair{"BARRIER", "BARRIER .* nobody to wait for"},
          {"LOAD w, empty, 0u", "byte 16 of 'empty', which has 0"},
          {"CALL @f", "calls 'f', which has no code"},
          {"CALL @g", "^$"},
          {"MUL w, tall, w", "MUL .* than the 3 of a mat4X3 and a vec4"},
          {"MOV list, swapped", "copies the bits of 'swapped' to an array or a struct"},
          {"MOV list, same", "^$"},
          {"STORE x, data, 0u, w", "STORE .* makes a float of 'w', a vec4"},
          {"STORE x, data, 0u, w.x", "^$"},
          {"STORE w, data, 0u, x", "STORE .* writes a vec4, .* and 'x' is a float"},
          {"STORE w, data, 0u, float w.y", "^$"},
          {"STORE w, data, 0u, 0.0", "^$"},
          {"INTRINSIC x, normalize, [w]", "normalize .* makes a float of 'w', a vec4"},
          {"CMOV.lt w, x, 0.0, number", "CMOV .* copies the bits of a ivec4 to a vec4"},
          {"CMP.lt number, x, 0.0, w", "CMP .* copies the bits of a vec4 to a ivec4"},
          {"CSELECT.nz w, x, number, w", "CSELECT .* copies the bits of a ivec4 to a vec4"},
          {"CSELECT.nz x, w.x, 1, 0", "CSELECT .* bits of the integer 1 for a float"},
          {"CSELECT.nz x, w.x, -2, 0", "CSELECT .* bits of the integer -2 for a float"},
          {"CSELECT.nz x, w.x, -1, 0", "^$"},
          {"CSELECT.nz x, w.x, 1065353216, 0", "^$"},
          {"MOV w, ivec4(1, 0, 0, 1)", "MOV .* bits of the integer 1 for a float"},
          {"MOV w.yz, ivec4(1, 0, 0, 1)", "^$"},
          {"CSELECT.nz w, w.x, ivec4(0, 0, 7, 0), w", "CSELECT .* bits of the integer 7"},
          {"CSELECT.nz w, w.x, ivec4(0, 1065353216, 0, 0), w", "^$"},
          {"CSELECT.nz number.x, w.x, 1.0, 0.0", "copies the bits of a float to a int"},
          {"CSELECT.nz number.x, w.x, 1, 0.0", "^$"},
          {"MOV w, number", "^$"},
          {"COMPARE.lt truth, x, 0.5\nCONVERT.ne x, truth", "CONVERT .* has a condition"},
          {"DP2 x, three, three", "DP2 .* reads 2 components of 'three', a vec3"},
          {"DP2 x, three.xy, three.yz", "^$"},
          {"DP3 x, w, w", "^$"},
          {"MUL w.xyz, tall, w", "^$"},
          {"MUL w, w.xyz, tall", "^$"},
          {"MOV vec2 w.zw, vec2 w.xyyy", "MOV .* the y of 'w' for several"},
          {"MOV vec2 w.zw, vec2 w.xxxy", "^$"},
          {"MOV vec2 w.zw, vec2 w.yyyy", "^$"},
          {"MOV vec2 w.w, vec2 w.xyyy", "^$"},
          {"MOV w.w, vec2 w.xyyy", "^$"},
          {"MOV w.xw, vec2 w.xyyy", "^$"},
          {"STORE w.y, data, 0u, x", "^$"},
          {"STORE w.xy, data, 0u, x", "STORE .* writes a vec2, .* and 'x' is a float"},
          {"MUL w, w, float w.xyzw", "MUL .* reads 'w' as one number"},
          {"MUL w.x, w, float w.xyzw", "^$"},
          {"MUL w, w, float w.yyyy", "^$"},
          {"MOV w, vec3(1.0, 2.0, 3.0).xyzw", "MOV .* behind the last one of a constant, a vec3"},
          {"MOV w.xyz, vec3(1.0, 2.0, 3.0).xyzw", "^$"},
          {"ADD w, w, vec3(1.0, 2.0, 3.0)",
           "ADD .* more components than a constant has, read as a vec3"},
          {"MOV vec4 w.zw, vec2(0.0, 1.0).xyyy", "MOV .* the y of a constant for several"},
          {"MOV vec2 w.zw, vec2(0.0, 1.0).xyyy", "MOV .* the y of a constant for several"},
          {"MOV vec4 w.zw, vec2(0.0, 1.0).xxxy", "^$"},
          {"MOV w.xyz, vec3(1.0, 2.0, 3.0)", "^$"},
          {"STORE w, data, 0u, vec3(1.0, 2.0, 3.0)",
           "STORE .* than a constant has, read as a vec3"},
          {"INTRINSIC w, mix, [x, w, w]", "mix .* scalar 'x' first and the vector 'w' last"},
          {"INTRINSIC w, mix, [x, w, 0.5]", "^$"},
          {"INTRINSIC w, mix, [w, number, truth]", "mix .* copies the bits of a ivec4 to a vec4"},
          {"INTRINSIC w, mix, [x, x, w]", "^$"},
          {"INTRINSIC w, mix, [0.0, w, w]", "^$"},
          {"INTRINSIC w, clamp, [x, x, w]", "clamp .* scalar 'x' first and the vector 'w' last"},
          {"INTRINSIC w, clamp, [w, x, w]", "^$"},
          {"INTRINSIC w, smoothstep, [x, x, w]", "^$"},
          {"SET.lt truth, x, 0.5\nNOT_BITWISE other, truth\nCMOV.nz x, other, 0, 0.5",
           "CMOV .* always finds 'other' true"},
          {"SET.lt truth, x, 0.5\nNOT_BITWISE other, truth\nCMOV.eq x, other, 0, 0.5",
           "CMOV .* always finds 'other' true"},
          {"SET.lt truth, x, 0.5\nNOT_BITWISE other, truth\nAND_BITWISE other, other, true\n"
           "CMOV.nz x, other, 0, 0.5",
           "^$"},
          {"COMPARE.lt truth, x, 0.5\nNOT_BITWISE other, truth\nCMOV.nz x, other, 0, 0.5", "^$"},
          {"MOV x, truth", "MOV .* copies the bits of a bool to a float"},
          {"INTRINSIC w, select, [w, w, truth]", "select .* copies the bits of a bool to a vec4"},
          {"INTRINSIC w, select, [truth, w, 0.5]", "^$"},
          {"COMPARE.lt truth, x, 0.5\nMOV w, x\nJMPC.eq end, truth, true\nLABEL end:",
           "JMPC .* COMPARE gives -1"},
          {"COMPARE.lt truth, x, 0.5\nSET.lt other, x, 0.1\nSET.eq other, other, truth",
           "SET .* for what is true in 'truth'"},
          {"COMPARE.lt truth, x, 0.5\nSET.lt truth, x, 0.1\nCMOV.eq x, truth, true, 0.5", "^$"},
          {"COMPARE.lt truth, x, 0.5\nCMOV.lt x, truth, 0, 0.5", "^$"},
          {"SET.lt bools[1], x, 0.5\nCOMPARE.lt bools[0], x, 0.1\n"
           "CMOV.eq x, bools[1], true, 0.5",
           "^$"},
          {"SET.lt truth, x, 0.5\nCMOV.lt x, truth, 0, 0.5", "never finds 'truth' less than 0"},
          {"CMOV.lt w, gl_FrontFacing, 0, w", "never finds 'gl_FrontFacing' less than 0"},
          {"CMOV.lt w, number.x, 0, w", "^$"},
          {"MOV w, x\nJMPC.lt end, x, float w.zxxx\nLABEL end:", "JMPC .* reads 'w' as one"},
          {"SET.lt truth, byte, 256", "SET .* compares 'byte' with 256, which no uchar can be"},
          {"SET.eq truth, -1, byte", "SET .* compares 'byte' with -1, which no uchar can be"},
          {"SET.lt truth, byte, 255", "^$"}}) {
        // A vec4 loaded at 0 ends at byte 16, which Empty does not have. f has no code at all,
        // whereas g has a RET and is quiet. The mat4X3 tall times a vec4 gives three numbers, one
        // too few for w. Same differs from List only in the names of its members, Swapped in their
        // order. byte holds 0 to 255, so a comparison with 255 may succeed, and one with 256 or -1
        // is reported.
        const ShaderPtr shader = readShader(inMain(R"(
            struct Empty { }
            struct Empty uniform layout(std140 set=0 binding=0) empty;
            struct Data { vec4 a; }
            struct Data buffer layout(std430 set=0 binding=1) data;
            struct List { float f; ivec2 i; }
            struct Swapped { ivec2 i; float f; }
            struct Same { float g; ivec2 j; }
            struct List global list; struct Swapped global swapped; struct Same global same;
            vec4 global w; mat4X3 global tall; float global x;
            vec3 global three; ivec4 global number; bool global truth; bool global other;
            uchar global byte; bool[2] global bools; bool in gl_FrontFacing;
            function @f(void)() { }
            function @g(void)() { RET })",
                                                   code));
        hepTestCaptureConsole();
        EXPECT_EQ(Compiler(shader.get()).compileTo(2), "") << code;
        EXPECT_THAT(hepTestTakeConsole(), testing::ContainsRegex(warning));
    }
}

// A front end may have one swizzle for all.
TEST(Expand, ChannelsBehindAValueDoNotCount) {
    // Each source holds 5 and is read with .xyzw, although it has only one or two components. The
    // channels behind the last one may neither be reported nor take part in the comparison.
    for (const std::string source :
         {"int numbers[1]", "int data[1]", "int records[1 + at]", "int count", "ivec2 pairs[1]",
          "ivec2 pairs[at]", "ivec2 pair"}) {
        // Decides what the source is compared with: an int with the number 5, an ivec2 with five,
        // which also has the long swizzle.
        const bool isNumber = source.starts_with("int ");
        // at is 0, so records[1 + at] is the number of the first Data, whose a lies in register 0.
        // count has its 5 from its own initial value, because evaluate gets no inputs.
        const ShaderPtr shader = readShader(inMain(R"(
            struct Data { vec4 a; int number; }
            struct Data global data; struct Data[2] global records; int uniform count = int(5);
            int[2] global numbers; ivec2[2] global pairs; ivec2 global pair; ivec2 global five;
            int global at; float out layout(location=0) result;)",
                                                   R"(
            MOV at, 0
            MOV int data[1], 5
            MOV int records[1], 5
            MOV numbers[1], 5
            MOV ivec2 pairs[0], 5
            MOV ivec2 pairs[1], 5
            MOV pair, 5
            MOV five, 5
            MOV result, 0.0
            JMPC.ne end, )" + source + ".xyzw, " + (isNumber ? "5" : "ivec2 five.xyzw") +
                                                       R"(
            MOV result, 1.0
            LABEL end:)"));
        hepTestCaptureConsole();
        EXPECT_EQ(Compiler(shader.get()).compileTo(2), "");
        EXPECT_EQ(hepTestTakeConsole(), "") << source;
        const EvalResult result = evaluate(shader.get(), {});
        // Stops here on an error, as reading outputs that are not there would throw.
        ASSERT_EQ(result.error, "") << dumpShader(shader.get());
        // result is 1.0 only if the jump was not taken, which means that the source was found
        // equal to 5 in the channels that count.
        EXPECT_EQ(result.outputs.at("result")[0].bits, std::bit_cast<uint32_t>(1.0f)) << source;
    }
}

TEST(Expand, AVectorMayGoIntoTheLastChannels) {
    // Each written channel takes the letter at its own place. For v.yz and pair.xxyy that is x for
    // y and y for z; shifted to the first two channels the letters would be x and x. LENGTH and
    // DOT write only w and still have to read two components. v begins as 0.25 throughout, so a
    // write that strays into another channel shows in color.
    for (const std::string code :
         {"NORM v.yz, vec2 pair.xxyy", "FWIDTH v.zw, vec2 pair.xxxy", "CONJ v.zw, vec2 pair.xyxy",
          "NORM v.xy, vec2 pair.xyzw", "MUL v.yz, vec2 pair.xxyy, 2.0",
          "LENGTH v.w, vec2 pair.xyzw", "DOT v.w, vec2 pair.xyzw, vec2 pair.yxzw",
          "MOV v.zw, vec2 pairs[at].xyxy", "ADD v.yw, vec2 pairs[at].xxyy, vec2 pair.xyxx"})
        EXPECT_EQ(compilesRight(inMain(R"(
            vec2 in layout(location=0) pair; int in flat layout(location=1) any;
            vec4 global v; vec2[2] global pairs; int global at;
            vec4 out layout(location=0) color;)",
                                       R"(
            MOV v, 0.25
            MOV pairs[0], pair
            MOV pairs[1], 0.75
            AND_BITWISE at, any, 1
            )" + code + "\nMOV color, v")),
                  "")
            << code;
}

// A new operand reads x everywhere, until NUR_Operand_SetSwizzle is called.
TEST(Expand, WarnsOfAVectorWithoutASwizzle) {
    // isMeant marks the rows in which x alone is right, because one component is all that is read
    // or the source is a scalar. length writes a single number too, but reads a whole vector, so
    // it belongs to the other kind.
    const struct {
        const char* code;
        bool isMeant = false;
    } cases[] = {
        {"MOV w, a"},
        {"MUL w, a, a"},
        {"MUL w, a, vec4(1.0, 2.0, 3.0, 4.0)"},
        {"DOT x, a, a"},
        {"NORM w, a"},
        {"FWIDTH w, a"},
        {"TEXLD w, tex, place"},
        {"TEXLD w, tex, place, [dpdx, place] [dpdy, place]"},
        {"TEXLD w, tex, place, [offset, ivec2(1, 2)]"},
        {"IMG_READ w, image, texel"},
        {"STORE w, data, 0u, a"},
        {"STARR list, 0, a"},
        {"INTRINSIC w, normalize, [a]"},
        {"INTRINSIC x, length, [a]"},
        {"PARM @f, [a]\nCALL @f"},
        {"MOV x, a", true},
        {"FWIDTH x, a", true},
        {"MUL w, x, 0.5", true},
        {"LOAD w, data, 0u", true},
        {"INTRINSIC x, max, [a, 0.5]", true},
    };
    for (const auto& [code, isMeant] : cases) {
        const ShaderPtr shader = readShader(inMain(R"(
            struct Data { vec4 a; }
            struct Data buffer layout(std430 set=0 binding=1) data;
            sampler2D uniform layout(set=0 binding=2) tex;
            image_2d uniform layout(set=0 binding=3) image;
            vec4 in layout(location=0) a; vec2 in layout(location=1) place;
            vec4 global w; float global x; ivec2 global texel; vec4[2] global list;
            function @f(void)(vec4 inparm a) { RET })",
                                                   code));
        NUR_Function* main = shader->mainFunction;
        // Puts a new operand for the same symbol or constant into the slot and leaves it without a
        // swizzle. Operands of other kinds, such as immediates, and symbols that are no plain
        // variables keep what the text gave them.
        const auto renew = [main](NUR_Operand*& operand) {
            const NUR_Operand* old = operand;
            if (old->kind != NUR_OPND_CONST &&
                (old->kind != NUR_OPND_SYMBOL || old->symbol->kind != NUR_SYM_VARIABLE))
                return;
            // Inside a lambda an ASSERT leaves only the lambda, so the loops around it go on.
            ASSERT_EQ(NUR_Function_NewOperand(main, &operand), TZC_OK);
            if (old->kind == NUR_OPND_CONST)
                NUR_Operand_SetConst(operand, old->typeId, old->constId);
            else
                NUR_Operand_SetSymbol(operand, main, old->symbol->id);
        };
        NUR_Inst* inst = firstInst(main);
        // If there are texture modifiers, only those are renewed and the direct sources keep their
        // swizzles. The message in such a row can then only come from a modifier.
        const bool hasModifiers = inst->srcCount > 2 && inst->src[2]->kind == NUR_OPND_TEXLD;
        for (NUR_Operand*& source : sourcesOf(inst)) {
            if (source->kind == NUR_OPND_PARAMETERS)
                std::ranges::for_each(argsOf(source->parameters), renew);
            if (!hasModifiers) renew(source);
        }
        if (hasModifiers)
            for (NUR_Operand*& modifier : inst->src[2]->texld)
                if (modifier) renew(modifier);
        // Saved before either shader is compiled, because compiling changes it.
        const DriverShader kept = loadShader(saveShader(shader.get()));
        for (NUR_Shader* each : {shader.get(), kept.get()}) {
            hepTestCaptureConsole();
            EXPECT_EQ(Compiler(each).compileTo(2), "") << code;
            const std::string console = hepTestTakeConsole();
            // Notice is due only in the shader whose operands were made here. The copy that went
            // through saving and loading has to stay quiet, although it has the same code.
            const bool isNoticed = !isMeant && each == shader.get();
            EXPECT_EQ(console.find("nobody has given it a swizzle") != std::string::npos, isNoticed)
                << code << console;
            // MUL w, a, a has two operands without a swizzle, and still no more than one line may
            // come of it.
            EXPECT_LE(std::ranges::count(console, '\n'), 1) << code << console;
        }
    }
}

// The two share a field. What NUR_Operand_SetSwizzle writes is meant, also where it is the same.
TEST(Expand, WarnsOfAWriteEnableInASource) {
    // set is the last function called on the operand, with value as its argument. The third row
    // writes the bits of a write enable through NUR_Operand_SetSwizzle and must pass, so it is the
    // function that decides and not the number.
    const struct {
        const char* code;
        void (*set)(NUR_Operand* source, uint32_t value);
        uint32_t value;
        bool isNoticed;
    } cases[] = {
        {"MOV w, a", NUR_Operand_SetEnable, NUR_ENABLE_XYZW, true},
        {"MOV w.xyz, vec3 a.xyz", NUR_Operand_SetEnable, NUR_ENABLE_XYZ, true},
        {"MOV w, a", NUR_Operand_SetSwizzle, NUR_ENABLE_XYZW, false},
        {"MOV w.x, a", NUR_Operand_SetEnable, NUR_ENABLE_XYZW, true},
        {"MOV w.x, float a", NUR_Operand_SetEnable, NUR_ENABLE_X, true},
    };
    for (const auto& [code, set, value, isNoticed] : cases) {
        const ShaderPtr shader = readShader(inMain("vec4 in layout(location=0) a; vec4 global w;",
                                                   std::string(code) + "\nMOV w, a"));
        NUR_Function* main = shader->mainFunction;
        // In the rows that are noticed both instructions get such an operand, and yet one line is
        // expected below, so the same finding must not be printed twice. In a quiet row the second
        // instruction keeps the operand from the text.
        for (NUR_Inst* inst : {firstInst(main), firstInst(main)->next}) {
            // Read before the slot is filled anew, because the old operand is what knows the type
            // of the access.
            const uint32_t typeId = inst->src[0]->typeId;
            ASSERT_EQ(NUR_Function_NewOperand(main, &inst->src[0]), TZC_OK);
            NUR_Operand_SetSymbolWithType(inst->src[0], main, findSymbol(shader.get(), "a")->id,
                                          typeId);
            // A proper swizzle comes first, so a message shows that an earlier swizzle does not
            // excuse a write enable that replaces it.
            NUR_Operand_SetSwizzle(inst->src[0], NUR_SWIZZLE_XYZW);
            set(inst->src[0], value);
            if (!isNoticed) break;
        }
        hepTestCaptureConsole();
        EXPECT_EQ(Compiler(shader.get()).compileTo(2), "") << code;
        const std::string console = hepTestTakeConsole();
        EXPECT_EQ(std::ranges::count(console, '\n'), isNoticed ? 1 : 0) << code << console;
        EXPECT_EQ(console.find("'a' by a write enable") != std::string::npos, isNoticed) << code;
    }
}

TEST(Expand, WarnsOfMembersThatShareARegister) {
    // The vec4 a takes register 0, so b belongs into 1. With 0 the two lie on top of each other
    // and a warning is due. With 1 the console has to stay empty.
    for (const uint32_t reg : {0, 1}) {
        const ShaderPtr shader = readShader(inMain(
            "struct Pair { vec4 a; vec4 b; } struct Pair[2] global pairs;", "MOV vec4 pairs, 1.0"));
        // The fields belong to Pair, so the array around it has to be taken off first.
        const NUR_Type* type =
            typeInsideArrays(shader.get(), findSymbol(shader.get(), "pairs")->typeId);
        // The byte offset is 16 in both runs. Only the register changes, and so only the register
        // can cause the warning.
        NUR_Symbol_SetFieldOffsets(symbolAt(shader.get(), fieldsOf(type)[1]), 16, reg);
        hepTestCaptureConsole();
        EXPECT_EQ(Compiler(shader.get()).compileTo(2), "");
        const std::string console = hepTestTakeConsole();
        EXPECT_EQ(std::ranges::count(console, '\n'), reg ? 0 : 1) << console;
        EXPECT_THAT(console, testing::ContainsRegex(
                                 reg ? "^$" : "'b' of 'pairs.0.' .* begins at register 1"));
    }
}

// They begin where the block does, which need not be a multiple of anything.
TEST(Expand, RefusesPushConstantsThatTheChipCannotRead) {
    // The offset counts from the start of the block, so the sum of both has to be a multiple of 4:
    // 0 + 0 and 2 + 2 are, 2 + 0 and 4 + 2 are not. The message adds a remark on the block only
    // where its start is the cause. The line break that ends the last pattern makes sure that the
    // remark is missing there.
    for (const auto& [start, offset, reason] :
         {std::tuple{0u, "0u", "^$"},
          {2u, "2u", "^$"},
          {2u, "0u", "offset 0 into 'data', .* the block does not begin at one"},
          {4u, "2u", "offset 2 into 'data', .* a multiple of 4\n"}}) {
        const ShaderPtr shader = readShader(inMain(
            "struct Data { vec4 a; vec4 b; } struct Data push_constant data; float global x;",
            "LOAD x, data, " + std::string(offset)));
        // Set on the symbol after reading, so the same text serves all rows.
        nurSymbolSetOffset(findSymbol(shader.get(), "data"), start);
        hepTestCaptureConsole();
        const bool isRight = Compiler(shader.get()).compileTo(2).empty();
        const std::string console = hepTestTakeConsole();
        // The result and the console have to agree: an error is printed exactly when the compiler
        // fails.
        EXPECT_EQ(isRight, console.find("Error") == std::string::npos);
        EXPECT_THAT(console, testing::ContainsRegex(reason)) << start << offset;
    }
}

TEST(Expand, CopiesArgumentsInAndBack) {
    // result.wy goes in as v, so v.x is w and v.y is y. With w = 1, y = 2 and p = (10, 20), turn
    // makes v = (2 + 10, 1 + 20), and the copy back leaves 12 in w and 21 in y, with x and z
    // untouched. between calls turn twice with first and last changing places, so what came out of
    // the first call has to be back in its variable before the parameters are filled again.
    // nothing shows that an empty function may be called.
    expanded("VK:fragment" + kStructs + R"(
        vec4 in layout(location=0) color;
        struct Inner in layout(location=1) given;
        vec4 out layout(location=0) result;
        struct Inner out layout(location=1) taken;
        function @turn(void)(vec2 ioparm v, struct Inner inparm from, struct Inner outparm to) {
            struct Inner local kept;
            MOV kept, from
            ADD v, v.yx, vec2 kept[0]
            MOV to, kept
        }
        function @nothing(void)() {}
        function @between(void)(vec4 ioparm w, struct Inner outparm last) {
            struct Inner local first;
            MOV first, given
            PARM @turn, [vec2 w.zx, first, last]
            CALL @turn
            PARM @turn, [vec2 w.xy, last, first]
            CALL @turn
            MOV last, first
        }
        function @main(void)() {
            MOV result, color
            PARM @turn, [vec2 result.wy, given, taken]
            CALL @turn
            PARM @between, [result, taken]
            CALL @between
            CALL @nothing
        })");
}

TEST(Expand, ComputesTheInputsThatTheChipLacks) {
    const ShaderPtr kernel = readShader(R"(VK:compute
        group_size 4 3 2
        uint in gl_WorkGroupIndex;
        uint in gl_LocalInvocationIndex;
        uvec3 in gl_WorkGroupSize;
        uvec3 in gl_NumWorkGroups;
        uvec2 out result;
        uvec3 out sizes;
        function @main(void)() {
            MOV result.x, gl_WorkGroupIndex
            MOV result.y, gl_LocalInvocationIndex
            MAD sizes, gl_NumWorkGroups, 10u, gl_WorkGroupSize
        })");
    ASSERT_EQ(Compiler(kernel.get()).compileTo(2), "");
    // Only the ids and the number of groups are given. The two indexes and the group size have to
    // come from code that the pass adds or from constants of the shader.
    const EvalResult ran =
        evaluate(kernel.get(), {.values = {{"gl_WorkGroupID", {1, 2, 3}},
                                           {"gl_NumWorkGroups", {5, 7, 9}},
                                           {"gl_LocalInvocationID", {3, 2, 1, 0}}}});
    ASSERT_EQ(ran.error, "");
    // Counts along x first, then by rows of 5 groups, then by layers of 5 times 7: 1 + 10 + 105 =
    // 116.
    EXPECT_EQ(ran.outputs.at("result")[0].bits, 1 + 2 * 5 + 3 * 5 * 7u);
    // The same within a group, whose size is 4 by 3 by 2: 3 + 8 + 12 = 23.
    EXPECT_EQ(ran.outputs.at("result")[1].bits, 3 + 2 * 4 + 1 * 4 * 3u);
    // Ten times (5, 7, 9) plus the group size (4, 3, 2) gives 54, 73 and 92, which are 19 apart.
    for (const uint32_t i : {0, 1, 2}) EXPECT_EQ(ran.outputs.at("sizes")[i].bits, 54 + 19 * i);

    // gl_InstanceIndex has to include the first instance. Where the chip has the feature, its
    // number is taken as it comes and 5 stays 5. Otherwise the base of 100 is added, which makes
    // 105.
    for (const bool countsFromBase : {false, true}) {
        const ShaderPtr shader = readShader(R"(VK:vertex
            int in gl_VertexIndex;
            uint in gl_InstanceIndex;
            ivec2 out layout(location=0) result;
            function @main(void)() {
                MOV result.x, gl_VertexIndex
                MOV result.y, gl_InstanceIndex
            })");
        TZC_HW_CONFIG chip = useChip();
        setChipFeature(chip, TZC_HW_INSTANCE_INDEX, countsFromBase);
        ASSERT_EQ(Compiler(shader.get(), chip).compileTo(2), "");
        const EvalResult result = evaluate(
            shader.get(),
            {.values = {{"gl_VertexID", {4}}, {"gl_InstanceID", {5}}, {"#BaseInstance", {100}}}});
        ASSERT_EQ(result.error, "");
        EXPECT_EQ(result.outputs.at("result")[0].bits, 4u);
        EXPECT_EQ(result.outputs.at("result")[1].bits, countsFromBase ? 5u : 105u);
    }
}

// The chip runs such shaders in another way.
TEST(Expand, FrontEndsNeedNotSayWhatTheCodeShows) {
    const std::string none = "vec4 in layout(location=0) v;";
    // The first row is the control: an ordinary input sets neither flag. In the other rows a
    // single input or instruction has to be enough, even if main makes no use of the input.
    for (const auto& [stage, variables, code, flag] :
         std::initializer_list<std::tuple<const char*, std::string, const char*, uint32_t>>{
             {"fragment", none, "", 0},
             {"fragment", "vec4 in sample layout(location=0) v;", "", NUR_SHADERFLAG_SAMPLE_RATE},
             {"fragment", "int in gl_SampleID;", "", NUR_SHADERFLAG_SAMPLE_RATE},
             {"fragment", "vec2 in gl_SamplePosition;", "", NUR_SHADERFLAG_SAMPLE_RATE},
             {"compute", "", "BARRIER", NUR_SHADERFLAG_BOUNDED_BY_GROUP}}) {
        const ShaderPtr shader = readShader("VK:" + std::string(stage) + "\n" + variables +
                                            "\nfunction @main(void)() {\n" + code + "\nRET\n}");
        // Removes whatever reading the text may have set, so that a flag found afterwards comes
        // from compiling.
        shader->flags = 0;
        ASSERT_EQ(Compiler(shader.get()).compileTo(2), "");
        // Limits the comparison to the two flags in question. Others that are set meanwhile do not
        // matter.
        constexpr uint32_t kFound = NUR_SHADERFLAG_SAMPLE_RATE | NUR_SHADERFLAG_BOUNDED_BY_GROUP;
        EXPECT_EQ(shader->flags & kFound, flag) << variables << code;
    }
}

// Front ends may leave it to the language, which lets no fragment interpolate them.
TEST(Expand, IntegersThatAFragmentTakesAreFlatAlsoInStructures) {
    const ShaderPtr shader = readShader(R"(VK:fragment
        struct Inner { uvec2 u; vec2 f; }
        struct Data { vec4 a; int[2] b; struct Inner[2] c; }
        struct Data in layout(location=1) all;
        ivec3 in layout(location=0) n;
        vec4 in layout(location=12) v;
        vec4 out layout(location=0) color;
        function @main(void)() {
            MOV color, v
        })");
    ASSERT_EQ(Compiler(shader.get()).compileTo(2), "");
    // The flag belongs to the leaf and not to the whole structure: in one and the same Inner, u is
    // flat and f is not. The elements of c are checked apart from each other, since each has its
    // own symbols.
    for (const auto& [name, isFlat] :
         std::initializer_list<std::pair<const char*, bool>>{{"n", true},
                                                             {"v", false},
                                                             {"all.a", false},
                                                             {"all.b", true},
                                                             {"all.c[0].u", true},
                                                             {"all.c[1].u", true},
                                                             {"all.c[1].f", false}}) {
        const NUR_Symbol* input = findSymbol(shader.get(), name);
        // A leaf under another name would give null here, and the dump then shows what the names
        // are.
        ASSERT_NE(input, nullptr) << name << dumpShader(shader.get());
        EXPECT_EQ(!!(input->flags & NUR_SYMFLAG_FLAT), isFlat) << name;
    }
}

TEST(Expand, ABlockOfInputsOrOutputsActsAsAStructureDoes) {
    // Data takes four registers: a at 0, b at 1 and 2, c at 3. The code hands them on in another
    // order, so a member that lands in the wrong place changes the result. The declarations are a
    // parameter because the same code has to run on structures and on what will become blocks.
    const auto text = [](const std::string& declarations, const std::string& in,
                         const std::string& out) {
        return "VK:vertex\n struct Data { vec4 a; vec4[2] b; vec4 c; }\n" + declarations +
               "\n function @main(void)() {\n MOV vec4 " + out + "[0], vec4 " + in + "[3]\n" +
               "ADD vec4 " + out + "[1], vec4 " + in + "[2], vec4 " + in + "[0]\n" + "MOV vec4 " +
               out + "[2], vec4 " + in + "[0]\n" + "MOV vec4 " + out + "[3], vec4 " + in +
               "[1]\n }";
    };
    const ShaderPtr plain = readShader(
        text("struct Data in layout(location=0) From; struct Data out layout(location=0) To;",
             "From", "To"));
    const ShaderPtr shader =
        readShader(text("struct Data global x; struct Data global y;", "x", "y"));
    // The text calls them x and y, and the names From and To exist only from here on. Only y is
    // given the extra 2, and below only the members of To carry NUR_SYMFLAG_INSTANCE_MEMBER.
    makeIoBlock(shader.get(), "x", "From", NUR_STORAGE_IN);
    makeIoBlock(shader.get(), "y", "To", NUR_STORAGE_OUT, 2);
    for (NUR_Shader* each : {plain.get(), shader.get()}) ASSERT_EQ(Compiler(each).compileTo(2), "");

    const EvalResult expected = evaluate(plain.get(), {}), found = evaluate(shader.get(), {});
    // The two texts are joined, so an error in either run stops the test.
    ASSERT_EQ(expected.error + found.error, "") << dumpShader(shader.get());
    // One for each member, with the two elements of b in a single output.
    EXPECT_EQ(found.outputs.size(), 3u);
    EXPECT_EQ(difference(expected, found), "") << dumpShader(shader.get());
    // The symbol of the whole structure is still there and begins with the register of its first
    // member.
    EXPECT_EQ(findSymbol(plain.get(), "To")->firstVirReg,
              findSymbol(plain.get(), "To.a")->firstVirReg);
    const NUR_Symbol* last = findSymbol(shader.get(), "To.c");
    ASSERT_NE(last, nullptr) << dumpShader(shader.get());
    EXPECT_TRUE(last->flags & NUR_SYMFLAG_IOBLOCK_MEMBER);
    EXPECT_TRUE(last->flags & NUR_SYMFLAG_INSTANCE_MEMBER);
    EXPECT_FALSE(findSymbol(shader.get(), "From.c")->flags & NUR_SYMFLAG_INSTANCE_MEMBER);
    // a is at 0 and b at 1 and 2, so c follows at 3.
    EXPECT_EQ(last->location, 3);

    const ShaderPtr arrays =
        readShader(text("struct Data global x; struct Data[2] global y;", "x", "y"));
    makeIoBlock(arrays.get(), "x", "From", NUR_STORAGE_IN);
    makeIoBlock(arrays.get(), "y", "To", NUR_STORAGE_OUT);
    ASSERT_EQ(Compiler(arrays.get()).compileTo(2), "");
    // The second block begins four locations after the first, so its c is at 4 + 3. Its registers
    // are shifted by four in the same way.
    EXPECT_EQ(findSymbol(arrays.get(), "To[1].c")->location, 7);
    EXPECT_EQ(findSymbol(arrays.get(), "To[1].a")->firstVirReg,
              findSymbol(arrays.get(), "To.a")->firstVirReg + 4);
}

// Arrays of blocks leave the list for their elements, which come last.
TEST(Expand, TheDefaultAndTheConstantBlockAreFoundAgain) {
    const ShaderPtr shader = readShader(R"(VK:vertex
        struct Block { vec4 a; }
        struct Block[2] uniform layout(std140 set=0 binding=0) many;
        struct Block uniform layout(std140 set=0 binding=2) defaults;
        struct Block uniform layout(std140 set=0 binding=3) constants;
        function @main(void)() { RET })");
    // These count in the list as it is before compiling: many is 0, defaults 1 and constants 2.
    // Once many has left the front and its elements stand at the end, the two blocks are at 0 and
    // 1, and the stored indexes have to follow them.
    shader->defaultUboIndex = 1;
    shader->constUboIndex = 2;
    ASSERT_EQ(Compiler(shader.get()).compileTo(2), "");
    const std::span<uint32_t> blocks = idsOf(shader->uniformBlocks);
    // Compares what the index leads to and not its number, so the test holds for any order of the
    // list.
    EXPECT_EQ(blocks[shader->defaultUboIndex], findSymbol(shader.get(), "defaults")->id);
    EXPECT_EQ(blocks[shader->constUboIndex], findSymbol(shader.get(), "constants")->id);
}

TEST(Expand, LeavesOfAPushedStructureKeepTheirPlacesInMemory) {
    const ShaderPtr shader = withLooseUniform(R"(VK:vertex
        struct Light { vec4 color; float size; }
        struct Light[2] global stand_in;
        struct Light uniform layout(std140 set=0 binding=0) block;
        vec4 out layout(location=0) result;
        function @main(void)() { MOV result, vec4 stand_in[2] })",
                                              "lights");
    NUR_Symbol* lights = findSymbol(shader.get(), "lights");
    // Made a push constant by hand after reading, and begun at byte 16, so the places below show
    // whether the start of the structure is added.
    lights->storageClass = NUR_UNIFORM_PUSH_CONSTANT;
    nurSymbolSetOffset(lights, 16);
    ASSERT_EQ(Compiler(shader.get()).compileTo(2), "");
    // color is the first member and lies at 16 + 0, size comes behind its 16 bytes at 16 + 16.
    EXPECT_EQ(findSymbol(shader.get(), "lights[0].color")->offset, 16);
    EXPECT_EQ(findSymbol(shader.get(), "lights[0].size")->offset, 32);
    // main reads only register 2, which is the color of the second light. The size beside it has
    // to be marked as used all the same.
    EXPECT_TRUE(findSymbol(shader.get(), "lights[1].size")->flags & NUR_UNIFLAG_USED);
}

// Only the whole array says how far apart its elements are.
TEST(Expand, LeavesOfPushedArraysOfArraysKeepTheirPlacesInMemory) {
    const ShaderPtr shader = withLooseUniform(R"(VK:vertex
        struct Light { vec4 color; float size; }
        struct Room { struct Light[2][3] lights; }
        struct Room global stand_in;
        struct Room uniform layout(std140 set=0 binding=0) block;
        vec4 out layout(location=0) result;
        function @main(void)() { MOV result, vec4 stand_in[2] })",
                                              "room");
    findSymbol(shader.get(), "room")->storageClass = NUR_UNIFORM_PUSH_CONSTANT;
    ASSERT_EQ(Compiler(shader.get()).compileTo(2), "");
    // A Light has 16 + 4 bytes and takes 32 in std140. The second pair of brackets runs fastest: i
    // = 3 is lights[1][1] at byte 96, and i = 5 is lights[2][1] at 160. A distance taken from the
    // inner array alone would go wrong from i = 2 on.
    for (int i = 0; i < 6; ++i) {
        const std::string light =
            "room.lights[" + std::to_string(i / 2) + "][" + std::to_string(i % 2) + "].color";
        EXPECT_EQ(findSymbol(shader.get(), light.c_str())->offset, 32 * i) << light;
    }
}

// The address leads to the range. A block that begins later in it counts from there.
TEST(Expand, APushedBlockIsReadWhereItLiesInItsRange) {
    const ShaderPtr shader = readShader(R"(VK:vertex
        struct Pushed { vec4 a; vec4 b; }
        struct Pushed push_constant layout(std430 offset=16) block;
        vec4 global x;
        vec4 global y;
        uint global offset;
        function @main(void)() {
            MOV offset, 16u
            LOAD x, block, 16u
            LOAD y, block, offset
        })");
    // The range begins at 0 and the block at 16. Its 32 bytes end at 48, which is the size of the
    // range.
    const TZC_PUSH_CONST_RANGE range = {.offset = 0, .size = 48};
    TZC_SHADER_RESOURCE_LAYOUT layout = {.pushConstCount = 1, .pushConsts = &range};
    Compiler compiler(shader.get());
    // The request keeps only a pointer, and the layout points to the range in turn, so both have
    // to live until compileTo has returned.
    compiler.request.resourceLayout = &layout;
    ASSERT_EQ(compiler.compileTo(2), "");
    std::vector<std::string> added;
    for (const NUR_Inst* inst : instsOf(shader->mainFunction)) {
        // Collects the second source of additions and loads in the order of the code: the number
        // if it is an immediate, and the word offset for anything else.
        if (inst->opcode == NUR_OP_ADD || inst->opcode == NUR_OP_LOAD)
            added.push_back(inst->src[1]->kind == NUR_OPND_IMMEDIATE
                                ? std::to_string(inst->src[1]->immediate)
                                : "offset");
    }
    // The constant 16 and the start of the block at 16 are added up beforehand, which gives a LOAD
    // at 32. The second offset is held in a variable, so an ADD of 16 comes first and the LOAD
    // keeps an offset that is no constant.
    EXPECT_THAT(added, testing::ElementsAre("32", "16", "offset"));
}

TEST(Expand, AWholeArrayOfSmallNumbersLiesTogether) {
    // size is what one element takes in bytes: four of one byte, two of two bytes, four of two
    // bytes. For svec4 the loads are at 0, 8 and 16 and the stores at 32, 40 and 48. The elements
    // are not spread to 16 bytes, although the member of the block is an array of uvec4.
    for (const auto& [type, size] : {std::pair{"ucvec4", 4}, {"usvec2", 4}, {"svec4", 8}}) {
        const ShaderPtr shader = readShader(
            "VK:compute\ngroup_size 1 1 1\nstruct S { uvec4[4] a; }"
            "struct S buffer layout(std430 set=0 binding=0) b;" +
            std::string(type) +
            "[3] global list; function @main(void)() {"
            "LOAD list, b, 0u\n STORE list, b, 32u, list\n RET }");
        hepTestCaptureConsole();
        ASSERT_EQ(Compiler(shader.get()).compileTo(2), "");
        EXPECT_EQ(hepTestTakeConsole(), "");
        std::vector<uint32_t> offsets;
        for (const NUR_Inst* inst : instsOf(shader->mainFunction)) {
            if (inst->opcode == NUR_OP_LOAD || inst->opcode == NUR_OP_STORE)
                offsets.push_back(inst->src[1]->immediate);
        }
        EXPECT_THAT(offsets, testing::ElementsAre(0, size, 2 * size, 32, 32 + size, 32 + 2 * size))
            << type;
    }
}

// Where the front end has made a function of its own for that.
TEST(Expand, TheMainFunctionBeginsWithTheGlobalVariables) {
    // The two shaders differ only in whether main calls start itself. Without that call nothing in
    // the text gives kept its value.
    const auto make = [](const std::string& call) {
        return readShader(R"(VK:vertex
            vec4 global kept;
            vec4 out layout(location=0) result;
            function @empty(void)() {}
            function @start(void)() { MOV kept, vec4(1.0, 2.0, 3.0, 4.0) }
            function @main(void)() {)" +
                          call + "\nMOV result, kept }");
    };
    const ShaderPtr expected = make("CALL @start"), shader = make("");
    // The flag goes on all functions, so the pass has to cope with one that is empty and with main
    // carrying it too.
    for (NUR_Function* function : functionsOf(shader.get())) function->flags |= NUR_FUNCFLAG_ENTRY;
    for (NUR_Shader* each : {expected.get(), shader.get()})
        ASSERT_EQ(Compiler(each).compileTo(2), "");
    // Equal behaviour means that start has run before main read kept, just as the explicit call
    // makes it do.
    EXPECT_EQ(sameBehaviour(expected.get(), shader.get()), "");
}

TEST(Expand, NamesLeavesAndBlocks) {
    // vec4 stand_in[2] is tint: the sampler and the image take no registers, and the two floats of
    // gloss take 0 and 1.
    const ShaderPtr shader = withLooseUniform(R"(VK:vertex
        struct PerVertex { vec4 gl_Position; float gl_PointSize; vec4 own; }
        struct Material { sampler2D map; image_2d sheet; float[2] gloss; vec4 tint; }
        struct Particle { vec4 place; }
        struct Swarm { struct Particle[65536] all; }
        struct PerVertex out gl_PerVertex;
        struct PerVertex global copy;
        struct Material global stand_in;
        struct Swarm[2] buffer layout(std430 set=1 binding=2) swarm;
        function @main(void)() {
            MOV vec4 copy[0], vec4 stand_in[2]
            MOV gl_PerVertex, copy
        })",
                                              "material");
    // The numbers agree with swarm in the text: set 1, binding 2 and two blocks.
    const TZC_PROG_VK_BINDING binding = {TZC_DESCRIPTOR_STORAGE_BUFFER, 1, 2, 2};
    TZC_SHADER_RESOURCE_LAYOUT layout = {.bindingCount = 1, .bindings = &binding};
    Compiler compiler(shader.get());
    compiler.request.resourceLayout = &layout;
    ASSERT_EQ(compiler.compileTo(2), "");

    const auto namesIn = [&](const NUR_IdList& list) {
        std::vector<std::string> names;
        for (uint32_t id : idsOf(list))
            names.push_back(textAt(shader.get(), symbolAt(shader.get(), id)->nameId));
        return names;
    };
    using testing::ElementsAre;
    // The members of gl_PerVertex go by their own names alone, also the one that is not built in.
    // Those of the uniform get the name of the variable in front.
    EXPECT_THAT(namesIn(shader->outputs), ElementsAre("gl_Position", "gl_PointSize", "own"));
    // Both blocks of swarm share one uniform for their addresses, and it comes after the leaves of
    // material.
    EXPECT_THAT(namesIn(shader->uniforms),
                ElementsAre("material.map", "material.sheet", "material.gloss", "material.tint",
                            "swarm_BaseAddr"));
    EXPECT_THAT(namesIn(shader->storageBlocks), ElementsAre("swarm[0]", "swarm[1]"));
    // A leaf gets the kind that fits its type, so a sampler or an image within a structure does
    // not stay an ordinary uniform.
    EXPECT_EQ(findSymbol(shader.get(), "material.map")->kind, NUR_SYM_SAMPLER);
    EXPECT_EQ(findSymbol(shader.get(), "material.sheet")->kind, NUR_SYM_IMAGE);
    // Shows that the register index has been turned into the right member, past the two that take
    // no registers.
    EXPECT_EQ(firstInst(shader->mainFunction)->src[0]->symbol,
              findSymbol(shader.get(), "material.tint"));
    EXPECT_TRUE(findSymbol(shader.get(), "swarm_BaseAddr")->flags2 & NUR_SYMFLAG2_FUNC_STATIC);
    // Within a block only the first element of an array has symbols. If each had its own, the
    // 65536 particles in each of the two blocks would need 131072 of them for place alone.
    EXPECT_NE(findSymbol(shader.get(), "swarm[1].all[0].place"), nullptr);
    EXPECT_EQ(findSymbol(shader.get(), "swarm[1].all[1].place"), nullptr);
}

}  // namespace
