// The code of access chains is run, and the place that it finds is compared with the one that the
// layout gives directly.
#include <vector>

#include "bed/nur/eval/eval.h"
#include "bed/nur/passes.h"
#include "bed/nur/text/shader_text.h"
#include "hep_test.h"
#include "nur/emitter.h"
#include "register_machine.h"

namespace tzc::test {
namespace {

using Indices = std::vector<uint32_t>;

// struct Item { float a[3]; row_major mat2x3 rows; mat2x3 columns; vec3 v; }
// struct Block { vec4 head; Item items[4]; }
struct AccessChain : testing::Test {
    // a takes 3 * 16 bytes, rows 3 rows of 16, columns 2 columns of 16, and v begins at 128. Its
    // 12 bytes end at 140, which is rounded up to 144.
    static constexpr uint32_t kItemBytes = 144;
    // In registers a takes 3, each matrix 2 for its columns, and v 1. So the members begin at 0,
    // 3, 5 and 7.
    static constexpr uint32_t kItemRegs = 8;

    // The order of these members matters, as each initializer uses those above it: the machine
    // needs the shader, the block needs the item, and base needs the block.
    TestShader shader;
    RegisterMachine machine{shader};
    NUR_Function* function = nullptr;
    // Goes up with each evaluation, which keeps the names of functions and index variables apart
    // within one shader.
    uint32_t chainId = 0;

    uint32_t itemId = shader.structOf("Item", {{"a", shader.arrayOf(NUR_TYPE_FLOAT, 3, 16)},
                                               {"rows", NUR_TYPE_MAT2X3, NUR_LAYOUT_ROW_MAJOR},
                                               {"columns", NUR_TYPE_MAT2X3},
                                               {"v", NUR_TYPE_FLOAT_X3}});
    uint32_t blockId = shader.structOf(
        "Block", {{"head", NUR_TYPE_FLOAT_X4}, {"items", shader.arrayOf(itemId, 4, kItemBytes)}});
    // What the chains start from. Tests put other symbols here, and evaluate() takes both the base
    // and its type from it.
    NUR_Symbol* base = shader.add(NUR_SYM_VARIABLE, "base", blockId, NUR_STORAGE_GLOBAL);

    AccessChain() {
        place(itemId, {0, 48, 96, 128});
        place(blockId, {0, 16});
    }

    // Gives the first fields of a struct their byte offsets, in the order of declaration. The
    // matrix stride is set on fields of other types too. There must not be more offsets than
    // fields.
    void place(uint32_t structId, std::vector<int32_t> offsets) {
        const auto fields = fieldsOf(shader.type(structId));
        for (size_t i = 0; i < offsets.size(); ++i) {
            NUR_FieldInfo* info = symbolAt(shader, fields[i])->fieldInfo;
            info->offset = offsets[i];
            info->matrixStride = 16;
        }
    }

    // Evaluates and runs a chain. Bit i of `dynamic` puts index i in a register.
    NUR_AccessChainResult evaluate(const Indices& indices, uint32_t dynamic,
                                   const NUR_AccessChainOptions& options) {
        ++chainId;
        // A new function for each chain, so that the machine runs the code of this chain alone and
        // opcodes() lists nothing else.
        function = shader.function(("f" + std::to_string(chainId)).c_str());
        Indices values = indices;
        Indices kinds(indices.size(), NUR_GENKIND_IMMEDIATE);
        for (uint32_t i = 0; i < indices.size(); ++i) {
            // With 0b1010, indices 1 and 3 come from registers and the others are plain numbers.
            if (!(dynamic >> i & 1)) continue;
            const std::string name = "i" + std::to_string(chainId) + "_" + std::to_string(i);
            const NUR_Symbol* index =
                shader.add(NUR_SYM_VARIABLE, name.c_str(), NUR_TYPE_UINT, NUR_STORAGE_GLOBAL);
            // The register gets its number before the code runs. The chain itself sees just the
            // symbol's id, so the number can reach the result only through the emitted code.
            machine.at(index)[0] = indices[i];
            values[i] = index->id;
            kinds[i] = NUR_GENKIND_SYMBOL;
        }
        // Copies of both arrays, to show below that the evaluation leaves its caller's indices as
        // they were.
        const Indices given[] = {values, kinds};
        NUR_AccessChainResult result = {};
        EXPECT_EQ(NUR_Operand_EvaluateOffsetByAccessChain(
                      shader, function, chainId, base, base->typeId, &options, values.data(),
                      kinds.data(), static_cast<uint32_t>(indices.size()), &result),
                  0u);
        EXPECT_EQ(given[0], values);
        EXPECT_EQ(given[1], kinds);
        // Run before returning, so that callers can read offsets, vertices and copied vectors from
        // the registers at once.
        machine.run(function);
        return result;
    }

    // Reads a part of the result as a number, whichever form it has. A symbol has its value only
    // once the chain's code has run, which evaluate() sees to.
    uint32_t valueOf(uint32_t kind, uint32_t value) {
        return kind == NUR_GENKIND_SYMBOL ? machine.at(symbolAt(shader, value))[0] : value;
    }
    // The instructions of the chain that was evaluated last.
    std::vector<uint32_t> opcodes() const {
        std::vector<uint32_t> found;
        for (const NUR_Inst* inst : instsOf(function)) found.push_back(inst->opcode);
        return found;
    }
};

TEST_F(AccessChain, OffsetsInBytes) {
    struct {
        Indices indices;
        uint32_t mayBeDynamic;  // struct members are always numbers
        uint32_t offset;
        uint32_t isRowMajorComponent;
        uint32_t arrayStride = 0;  // of the innermost array that the chain has come to
    } const cases[] = {
        {{}, 0, 0, 0},
        {{1}, 0, 16, 0, kItemBytes},
        {{1, 2}, 0b10, 16 + 2 * kItemBytes, 0, kItemBytes},
        {{1, 3, 0}, 0b10, 16 + 3 * kItemBytes, 0, 16},
        {{1, 3, 0, 2}, 0b1010, 16 + 3 * kItemBytes + 2 * 16, 0, 16},
        {{1, 2, 1, 1, 2}, 0b11010, 16 + 2 * kItemBytes + 48 + 2 * 16 + 1 * 4, 0},
        {{1, 2, 1, 1}, 0b1010, 16 + 2 * kItemBytes + 48 + 1 * 4, 1},
        {{1, 2, 2, 1, 2}, 0b11010, 16 + 2 * kItemBytes + 96 + 1 * 16 + 2 * 4, 0},
        {{1, 1, 3, 2}, 0b1010, 16 + 1 * kItemBytes + 128 + 2 * 4, 0},
    };
    for (const auto& c : cases) {
        // Tries every set of run-time indices, 0 to 31 for up to five of them, and passes over the
        // sets with an index that has to be a number.
        for (uint32_t dynamic = 0; dynamic < 32; ++dynamic) {
            if (dynamic & ~c.mayBeDynamic) continue;
            SCOPED_TRACE(testing::Message() << testing::PrintToString(c.indices) << dynamic);
            const NUR_AccessChainResult result = evaluate(c.indices, dynamic, {.inBytes = true});
            // One index in a register is enough to make the offset a symbol. With numbers alone it
            // must be folded into an immediate.
            EXPECT_EQ(result.offsetKind,
                      uint32_t{dynamic ? NUR_GENKIND_SYMBOL : NUR_GENKIND_IMMEDIATE});
            // For indices 1, 2, 1, 1, 2 this is 16 + 288 + 48 + 32 + 4 = 388. The matrix is
            // row-major, so the last index, the row, steps by 16 and the column by 4.
            EXPECT_EQ(valueOf(result.offsetKind, result.offset), c.offset);
            // Set for a whole column of a row-major matrix, whose components are a stride apart in
            // memory. A single component of it is an ordinary place.
            EXPECT_EQ(result.isRowMajorComponent, c.isRowMajorComponent);
            EXPECT_EQ(result.arrayStride, c.arrayStride);
            EXPECT_EQ(result.vertex, NUR_NONE);
        }
    }
}

TEST_F(AccessChain, MatricesHaveTheOrderOfTheirBlock) {
    // The member at index 2 names no order of its own, so it follows the block and turns
    // row-major: component 2 of column 1 lies at 2 * 16 + 1 * 4.
    base->layoutFlags = NUR_LAYOUT_ROW_MAJOR;
    const NUR_AccessChainResult rows = evaluate({1, 2, 2, 1, 2}, 0, {.inBytes = true});
    EXPECT_EQ(rows.offset, 16 + 2 * kItemBytes + 96 + 2 * 16 + 1 * 4);
    // An order on the member itself wins over that of the block, which is still row-major here.
    // The same indices now give 1 * 16 + 2 * 4.
    symbolAt(shader, fieldsOf(shader.type(itemId))[2])->layoutFlags = NUR_LAYOUT_COLUMN_MAJOR;
    const NUR_AccessChainResult columns = evaluate({1, 2, 2, 1, 2}, 0, {.inBytes = true});
    EXPECT_EQ(columns.offset, 16 + 2 * kItemBytes + 96 + 1 * 16 + 2 * 4);
}

TEST_F(AccessChain, OffsetsInRegisters) {
    struct {
        Indices indices;
        uint32_t mayBeDynamic;
        uint32_t offset;
        uint32_t component;
    } const cases[] = {
        {{0, 2}, 0, 0, 2},
        {{1, 2}, 0b10, 1 + 2 * kItemRegs, NUR_NONE},
        {{1, 3, 0, 2}, 0b1010, 1 + 3 * kItemRegs + 2, NUR_NONE},
        {{1, 3, 2, 1, 2}, 0b1010, 1 + 3 * kItemRegs + 5 + 1, 2},
        // registers hold columns, whatever the layout in memory
        {{1, 3, 1, 1, 2}, 0b1010, 1 + 3 * kItemRegs + 3 + 1, 2},
        {{1, 3, 1, 1}, 0b1010, 1 + 3 * kItemRegs + 3 + 1, NUR_NONE},
    };
    for (const auto& c : cases) {
        for (uint32_t dynamic = 0; dynamic < 16; ++dynamic) {
            if (dynamic & ~c.mayBeDynamic) continue;
            SCOPED_TRACE(testing::Message() << testing::PrintToString(c.indices) << dynamic);
            const NUR_AccessChainResult result = evaluate(c.indices, dynamic, {});
            // For indices 1, 3, 2, 1 and 2 this is 1 + 24 + 5 + 1 = 31, behind the one register of
            // head. The last index adds nothing, as it selects within the register.
            EXPECT_EQ(valueOf(result.offsetKind, result.offset), c.offset);
            // A component is given apart from the offset, and is NUR_NONE where the chain ends at
            // a whole register or more.
            EXPECT_EQ(result.component, c.component);
            EXPECT_FALSE(result.isRowMajorComponent);
        }
    }
    // Two run-time indices and the constant parts between them come to three instructions.
    evaluate({1, 3, 2, 1}, 0b1010, {});
    EXPECT_THAT(opcodes(), testing::ElementsAre(NUR_OP_MUL, NUR_OP_MAD, NUR_OP_ADD));
    // An array that begins at register 0 has no constant part, so no addition of zero may follow
    // the multiplication.
    base = shader.add(NUR_SYM_VARIABLE, "items", shader.arrayOf(itemId, 4), NUR_STORAGE_GLOBAL);
    evaluate({3}, 0b1, {});
    EXPECT_THAT(opcodes(), testing::ElementsAre(NUR_OP_MUL));
}

// A matrix takes several registers, but is one value.
TEST_F(AccessChain, OffsetsInValues) {
    // head is 1 value and an item has 3 + 1 + 1 + 1 = 6, with v at 5. The place is therefore 1 + 6
    // + 5 = 12, where counting registers would give 1 + 8 + 7 = 16.
    EXPECT_EQ(evaluate({1, 1, 3}, 0, {.countElements = true}).offset, 1u + 6 + 5);
}

// A base that is known by its address has the places of what the address leads to.
TEST_F(AccessChain, PointersLeadToTheirValues) {
    uint32_t pointerId;
    ASSERT_EQ(NUR_Shader_AddPointerType(shader, blockId, 0, NUR_ADDRSPACE_GLOBAL, &pointerId), 0u);
    // The variable has the pointer's type, yet the indices are those of the block, with none spent
    // on following the pointer.
    base = shader.add(NUR_SYM_VARIABLE, "pointer", pointerId, NUR_STORAGE_GLOBAL);
    for (uint32_t dynamic : {0, 0b1010}) {
        const NUR_AccessChainResult result = evaluate({1, 3, 0, 2}, dynamic, {.inBytes = true});
        EXPECT_EQ(valueOf(result.offsetKind, result.offset), 16 + 3 * kItemBytes + 2 * 16);
    }
}

// The array that stands for the vector holds the components of the right register.
TEST_F(AccessChain, VectorIndexedAtRunTime) {
    // Fills the whole block, 1 + 4 * 8 = 33 registers, with numbers that tell their origin: 4 *
    // register + component.
    for (uint32_t reg = 0; reg < 33; ++reg) {
        machine.at(base, reg) = {reg * 4, reg * 4 + 1, reg * 4 + 2, reg * 4 + 3};
    }
    struct {
        Indices indices;
        uint32_t dynamic;
        uint32_t reg;
        uint32_t componentCount;
    } const cases[] = {
        {{0, 1}, 0b10, 0, 4},
        {{1, 3, 3, 1}, 0b1000, 1 + 3 * kItemRegs + 7, 3},
        {{1, 3, 3, 1}, 0b1010, 1 + 3 * kItemRegs + 7, 3},
        {{1, 3, 2, 1, 0}, 0b11010, 1 + 3 * kItemRegs + 6, 3},
        {{1, 3, 1, 1, 0}, 0b11010, 1 + 3 * kItemRegs + 4, 3},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << testing::PrintToString(c.indices) << c.dynamic);
        const NUR_AccessChainResult result = evaluate(c.indices, c.dynamic, {});
        ASSERT_TRUE(result.vectorArray);
        // The offset has been used up in making the copy, so what remains for the caller is the
        // array and an index into it.
        EXPECT_EQ(result.offsetKind, NUR_GENKIND_NONE);
        EXPECT_EQ(valueOf(result.componentKind, result.component), c.indices.back());
        // As long as the vector has components, so 3 for a vec3 and not the 4 of its register.
        EXPECT_EQ(shader.type(result.vectorArray->typeId)->arrayLength, c.componentCount);
        for (uint32_t i = 0; i < c.componentCount; ++i) {
            // Each component has become an element with a register of its own. For v of item 3, in
            // register 32, they are 128, 129 and 130.
            EXPECT_EQ(machine.at(result.vectorArray, i)[0], c.reg * 4 + i);
        }
    }
}

TEST_F(AccessChain, FirstIndexNamesTheVertex) {
    NUR_Symbol* block =
        shader.add(NUR_SYM_VARIABLE, "in", shader.arrayOf(blockId, 3), NUR_STORAGE_IN);
    base = block;
    NUR_AccessChainResult result = evaluate({2, 1, 1, 3}, 0b1, {.isPerVertex = true});
    // The vertex is split off from the offset, so it can be chosen at run time while the offset
    // stays an immediate.
    EXPECT_EQ(valueOf(result.vertexKind, result.vertex), 2u);
    EXPECT_EQ(result.offsetKind, NUR_GENKIND_IMMEDIATE);
    EXPECT_EQ(result.offset, 1 + kItemRegs + 7);
    // The vertex is handed back as it came, and the rest is known, so there is nothing to emit.
    EXPECT_FALSE(firstInst(function));

    result = evaluate({2, 1, 1, 3}, 0, {.isPerVertex = true, .hasNoVertexIndex = true});
    EXPECT_EQ(result.vertex, NUR_NONE);
    // Now the first index is one into an ordinary array. A block takes 33 registers, which makes 2
    // * 33 + 1 + 8 + 7 = 82.
    EXPECT_EQ(result.offset, 2 * (1 + 4 * kItemRegs) + 1 + kItemRegs + 7);

    // the stride of the vertices is not that of the array in each
    base = shader.add(NUR_SYM_VARIABLE, "lists",
                      shader.arrayOf(shader.arrayOf(NUR_TYPE_FLOAT, 4), 3, 64), NUR_STORAGE_IN);
    // The stride of 64 belongs to the vertices, and the index behind them steps by 16.
    EXPECT_EQ(evaluate({1, 2}, 0, {.isPerVertex = true, .inBytes = true}).offset, 2 * 16u);
    base = block;

    // a vector of that vertex, its component chosen at run time
    for (uint32_t dynamic : {0b10000u, 0b10101u}) {
        // The third argument is the vertex. Only vertex 2 gets these numbers, so a copy made from
        // another vertex would show.
        machine.at(base, 1 + kItemRegs + 7, 2) = {70, 71, 72, 0};
        result = evaluate({2, 1, 1, 3, 1}, dynamic, {.isPerVertexLoaded = true});
        ASSERT_TRUE(result.vectorArray);
        for (uint32_t i = 0; i < 3; ++i) EXPECT_EQ(machine.at(result.vectorArray, i)[0], 70 + i);
        // The register stays in the result beside the copy: 1 + 8 + 7 = 16, whether or not the
        // item was chosen at run time.
        EXPECT_EQ(valueOf(result.offsetKind, result.offset), 1 + kItemRegs + 7);
    }
}

// corner[i][j], where each vertex has a corner, and own[j], where `own` is a copy of corner[i]. The
// shader is run as a front end makes it, and compiled.
TEST(AccessChainOfAVertex, HasAComponentChosenAtRunTime) {
    const struct {
        const char* base;
        NUR_AccessChainOptions options;
        const char* refusal = "";
    } cases[] = {
        {"corner", {.isPerVertexLoaded = true}},
        {"corner", {.loadAttributes = true, .isPerVertexLoaded = true}},
        {"own", {.isPerVertex = true}},
        {"own", {.isPerVertex = true, .loadAttributes = true}},
        {"corner", {.isPerVertex = true}, "MOV .* names no vertex of 'corner'"},
    };
    for (const auto& [base, options, refusal] : cases) {
        SCOPED_TRACE(testing::Message() << base << options.isPerVertex << options.loadAttributes);
        const ShaderPtr shader = readShader(R"(VK:TE
            tess triangles
            vec4 in per_vertex layout(location=0) corner;
            float out layout(location=0) result;
            uint uniform i; uint uniform j; vec4 global own;
            function @main(void)() { ATTR_LD own, corner, i, 0 })");
        const auto symbol = [&](const char* name) { return findSymbol(shader.get(), name); };
        uint32_t cornersId;
        // The chain goes by this type, one vec4 for each of the three vertices, even for own,
        // which is a single vec4 and has no vertices of its own.
        ASSERT_EQ(NUR_Shader_AddArrayType(shader.get(), NUR_TYPE_FLOAT_X4, 3, 0, &cornersId), 0u);
        const Indices ids = {symbol("i")->id, symbol("j")->id}, kinds(2, NUR_GENKIND_SYMBOL);
        NUR_AccessChainResult place;
        ASSERT_EQ(NUR_Operand_EvaluateOffsetByAccessChain(shader.get(), shader->mainFunction, 1,
                                                          symbol(base), cornersId, &options,
                                                          ids.data(), kinds.data(), 2, &place),
                  0u);
        EXPECT_EQ(place.vertex, ids[0]);
        // Where the index into the array is found depends on the options: in the offset when
        // attributes are loaded, otherwise in the component.
        const uint32_t element = options.loadAttributes ? place.offset : place.component;
        // Goes behind the code that the evaluation has just put at the end of the function, since
        // it reads the array which that code fills.
        Emitter code = Emitter::atEnd(shader->mainFunction);
        code.into(symbol("result"))
            .mov(Value(place.vectorArray, NUR_TYPE_FLOAT)
                     .indexedBy(Value(symbolAt(shader.get(), element), NUR_TYPE_UINT)));
        ASSERT_EQ(code.finish(), 0u);

        EvalInput input;
        // Vertex 2 alone gets a value. With i = 2 and j = 2 the shader has to come to its third
        // component, which is 3.
        input.values = {{"corner@2", evalFloats({1, 2, 3, 4})}, {"i", {2}}, {"j", {2}}};
        // Runs the shader as it stands at the time of the call. A failed run gives 0, which no
        // case expects, instead of looking for an output that is not there.
        const auto result = [&] {
            const EvalResult run = evaluate(shader.get(), input);
            EXPECT_EQ(run.error, "");
            return run.error.empty() ? run.outputs.at("result")[0].asFloat() : 0;
        };
        if (!*refusal) {
            EXPECT_EQ(result(), 3);
        }
        hepTestCaptureConsole();
        // Compiling has to succeed exactly for the cases that name no refusal.
        EXPECT_EQ(Compiler(shader.get()).compileTo(2).empty(), !*refusal);
        EXPECT_THAT(hepTestTakeConsole(), testing::ContainsRegex(refusal));
        if (!*refusal) {
            // The same input on the compiled shader, which must still give what it gave before.
            EXPECT_EQ(result(), 3);
        }
    }
}

// Attributes that are addressed in bytes come as a register and a component.
TEST_F(AccessChain, AttributesInBytes) {
    constexpr uint32_t kFirst = 32;  // the block begins behind others
    // Moves both members of the block by 32 bytes, in place of the offsets that the constructor
    // set.
    place(blockId, {kFirst, kFirst + 16});
    base = shader.add(NUR_SYM_VARIABLE, "in", shader.arrayOf(blockId, 3), NUR_STORAGE_IN);
    const NUR_AccessChainOptions options = {
        .loadAttributes = true, .inBytes = true, .isPerVertexLoaded = true};

    // items[1].v.y
    const uint32_t offset = 16 + kItemBytes + 128 + 4;
    NUR_AccessChainResult result = evaluate({2, 1, 1, 3, 1}, 0, options);
    // With numbers alone the result stays in bytes, and it includes the 32 in front of the block:
    // 324.
    EXPECT_EQ(result.offset, kFirst + offset);
    EXPECT_EQ(result.component, NUR_NONE);
    EXPECT_FALSE(result.loadsAttributes);

    result = evaluate({2, 1, 1, 3, 1}, 0b1, options);
    // A vertex chosen at run time turns the place into a register and a component. The bytes in
    // front of the block are taken off first: 292 / 16 is register 18, and the 4 bytes left over
    // are component 1.
    EXPECT_EQ(result.offset, offset / 16);
    EXPECT_EQ(result.component, 1u);
    EXPECT_TRUE(result.loadsAttributes);

    // Puts an array of plain vectors in the block's place for one check and keeps the block to
    // restore it.
    NUR_Symbol* block = std::exchange(
        base,
        shader.add(NUR_SYM_VARIABLE, "v", shader.arrayOf(NUR_TYPE_FLOAT_X4, 3), NUR_STORAGE_IN));
    result = evaluate({2, 1}, 0b1, options);
    EXPECT_EQ(result.offset, 0u);
    EXPECT_EQ(result.component, 1u);
    base = block;

    // a component that is known at run time only is found in a copy of its register
    machine.at(base, offset / 16, 2) = {50, 51, 52, 53};
    // First the component alone is chosen at run time, then the vertex and the item as well.
    for (uint32_t dynamic : {0b10u << 3, 0b10101u}) {
        result = evaluate({2, 1, 1, 3, 1}, dynamic, options);
        ASSERT_TRUE(result.vectorArray);
        // Here the offset, not the component, is the index into the copy. It must lead to y of
        // vertex 2.
        const uint32_t element = valueOf(result.offsetKind, result.offset);
        EXPECT_EQ(machine.at(result.vectorArray, element)[0], 51u);
    }
    // a whole vector needs its register only
    result = evaluate({2, 1, 1, 3}, 0b101, options);
    // Even with the vertex and the item chosen at run time, no copy is made.
    EXPECT_FALSE(result.vectorArray);
    EXPECT_EQ(valueOf(result.offsetKind, result.offset), offset / 16);
}

TEST_F(AccessChain, HalfOfAnAttributesRegister) {
    const uint32_t pairsId =
        shader.structOf("Pairs", {{"pairs", shader.arrayOf(NUR_TYPE_FLOAT_X2, 4, 8)}});
    place(pairsId, {0});
    base = shader.add(NUR_SYM_VARIABLE, "in", pairsId, NUR_STORAGE_IN);
    // Two pairs of 8 bytes share a register, so pair 3, at byte 24, is the second half of register
    // 1.
    machine.at(base, 1) = {50, 51, 52, 53};
    const NUR_AccessChainResult result = evaluate({0, 3}, 0b10, {.loadAttributes = true});
    ASSERT_TRUE(result.vectorArray);
    // Each element of the copy holds one pair, which begins at x whichever half of the register it
    // came from.
    const Register& half =
        machine.at(result.vectorArray, valueOf(result.offsetKind, result.offset));
    EXPECT_EQ(half[0], 52u);
    EXPECT_EQ(half[1], 53u);
}

// Outside a block no layout says how far the parts of an attribute are apart.
TEST_F(AccessChain, AttributesWithoutABlock) {
    // Wraps the type in an array of three vertices, so the first index is the vertex and adds
    // nothing to the offset. Each call needs a new name, as it adds a symbol.
    const auto offsetIn = [&](const char* name, uint32_t typeId, const Indices& indices,
                              uint32_t dynamic) {
        base = shader.add(NUR_SYM_VARIABLE, name, shader.arrayOf(typeId, 3), NUR_STORAGE_IN);
        const NUR_AccessChainResult result =
            evaluate(indices, dynamic, {.loadAttributes = true, .isPerVertexLoaded = true});
        return valueOf(result.offsetKind, result.offset);
    };
    const uint32_t vectorsId = shader.arrayOf(NUR_TYPE_FLOAT_X4, 4);
    const uint32_t matricesId = shader.arrayOf(NUR_TYPE_MAT3, 4);
    EXPECT_EQ(offsetIn("vectors", vectorsId, {1, 3}, 0b1), 3u);
    EXPECT_EQ(offsetIn("vectorsAt", vectorsId, {1, 3}, 0b10), 3u);
    EXPECT_EQ(offsetIn("matrix", NUR_TYPE_MAT3, {1, 2}, 0b1), 2u);
    // A mat3 takes three registers, one for each column, so column 2 of matrix 3 is at 3 * 3 + 2 =
    // 11.
    EXPECT_EQ(offsetIn("matrices", matricesId, {1, 3, 2}, 0b1), 3 * 3 + 2u);
    EXPECT_EQ(offsetIn("matricesAt", matricesId, {1, 3, 2}, 0b111), 3 * 3 + 2u);
}

TEST_F(AccessChain, MembersOfAUnionShareTheirRegisters) {
    const uint32_t unionId =
        shader.structOf("Union", {{"m", NUR_TYPE_MAT2}, {"v", NUR_TYPE_FLOAT_X4}}, true);
    base = shader.add(NUR_SYM_VARIABLE, "union", unionId, NUR_STORAGE_GLOBAL);
    // In a struct v would come behind the two registers of m. In a union it begins at 0 like m.
    EXPECT_EQ(evaluate({1}, 0, {}).offset, 0u);
}

// struct { float head; mat2 m[2]; float list[3][4]; } of a uniform block, whose types say no
// stride.
TEST_F(AccessChain, StridesAreKnownWhenTheBlockIsLaidOut) {
    const uint32_t innerId = shader.arrayOf(NUR_TYPE_FLOAT, 4);
    const uint32_t structId = shader.structOf("Plain", {{"head", NUR_TYPE_FLOAT},
                                                        {"m", shader.arrayOf(NUR_TYPE_MAT2, 2)},
                                                        {"list", shader.arrayOf(innerId, 3)}});
    base = shader.add(NUR_SYM_UBO, "plain", structId);
    // Naming the layout does not yet work out any strides, so the first call below is refused.
    base->layoutFlags = NUR_LAYOUT_STD140;
    const Indices values = {2, 1}, kinds = {NUR_GENKIND_IMMEDIATE, NUR_GENKIND_IMMEDIATE};
    const NUR_AccessChainOptions options = {.inBytes = true};
    // Asks for list[1] in bytes. There is no place for a result, because the call is expected to
    // fail.
    const auto refused = [&] {
        return NUR_Operand_EvaluateOffsetByAccessChain(shader, shader.function("early"), 1, base,
                                                       structId, &options, values.data(),
                                                       kinds.data(), 2, nullptr);
    };
    hepTestCaptureConsole();
    EXPECT_EQ(refused(), TZC_ERR_INVALID_DATA);
    EXPECT_THAT(hepTestTakeConsole(), testing::HasSubstr("'plain'"));

    // Works out the block's layout, after which the same kind of chain has an answer.
    ASSERT_EQ(NUR_InterfaceBlock_CalcDataByteSize(shader, base, true), 0u);
    // m begins at 16 and each mat2 takes 32, so m[1] is at 48. list begins behind both, at 80, and
    // each inner array takes 4 * 16 = 64: list[2] is at 208 and list[1][3] at 192.
    for (const auto& [indices, offset] : std::initializer_list<std::pair<Indices, uint32_t>>{
             {{1, 1}, 16 + 32}, {{2, 2}, 80 + 2 * 64}, {{2, 1, 3}, 80 + 64 + 3 * 16}}) {
        for (const uint32_t dynamic : {0b000u, 0b010u, 0b110u}) {
            // Leaves out sets that name an index the chain does not have, such as 0b110 with two
            // indices.
            if (dynamic >> indices.size()) continue;
            const NUR_AccessChainResult result = evaluate(indices, dynamic, options);
            EXPECT_EQ(valueOf(result.offsetKind, result.offset), offset)
                << testing::PrintToString(indices) << dynamic;
        }
    }
}

TEST_F(AccessChain, RefusesWhatHasNoPlace) {
    const NUR_AccessChainOptions options = {.inBytes = true};
    // A float variable, which cannot serve as an index.
    const uint32_t realId = shader.add(NUR_SYM_VARIABLE, "r", NUR_TYPE_FLOAT)->id;
    constexpr uint32_t kNumber = NUR_GENKIND_IMMEDIATE, kSymbol = NUR_GENKIND_SYMBOL;
    const struct {
        uint32_t typeId;
        Indices indices, kinds;
        const char* words;
    } cases[] = {
        {blockId, {2}, {kNumber}, "a member behind the last one"},
        {blockId, {realId}, {kSymbol}, "a float"},
        {0x12345, {2}, {kNumber}, ""},
        {NUR_TYPE_FLOAT_X4, {1, 0}, {kNumber, kNumber}, "one number"},  // into a component
        {shader.arrayOf(NUR_TYPE_FLOAT, 4), {realId}, {kSymbol}, "a float"},
        {itemId, {1, 0, realId}, {kNumber, kNumber, kSymbol}, "a float"},  // a row-major matrix
        {NUR_TYPE_SAMPLER_2D, {1}, {kNumber}, "an index for"},
    };
    function = shader.function("main");
    NUR_AccessChainResult result = {};
    for (const auto& [typeId, indices, kinds, words] : cases) {
        hepTestCaptureConsole();
        // The type is passed for itself and need not be that of base, so each case can start from
        // a type that suits it.
        EXPECT_NE(NUR_Operand_EvaluateOffsetByAccessChain(
                      shader, function, 1, base, typeId, &options, indices.data(), kinds.data(),
                      static_cast<uint32_t>(indices.size()), &result),
                  0u)
            << typeId;
        EXPECT_THAT(hepTestTakeConsole(), testing::HasSubstr(words));
    }
    // The result is shared by all the cases, so this shows that none of the refused chains marked
    // it as valid.
    EXPECT_FALSE(result.isValid);
}

}  // namespace
}  // namespace tzc::test
