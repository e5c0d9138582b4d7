// The generated moves are run, and what they leave is compared with a copy of the value in memory.
#include <vector>

#include "hep_test.h"
#include "register_machine.h"

namespace tzc::test {
namespace {

constexpr uint32_t kJunk = 0xbad;

struct Generate : testing::Test {
    TestShader shader;
    NUR_Function* function = shader.function("main");
    RegisterMachine machine{shader};

    // struct { float; mat3; vec2[2]; struct { int; mat2x3; }[2]; bool; }
    uint32_t innerId = shader.structOf("Inner", {{"i", NUR_TYPE_INT}, {"n", NUR_TYPE_MAT2X3}});
    uint32_t structId = shader.structOf("Outer", {{"f", NUR_TYPE_FLOAT},
                                                  {"m", NUR_TYPE_MAT3},
                                                  {"v", shader.arrayOf(NUR_TYPE_FLOAT_X2, 2)},
                                                  {"s", shader.arrayOf(innerId, 2)},
                                                  {"b", NUR_TYPE_BOOL}});
    // the components in each register of that value
    std::vector<uint32_t> components = {1, 3, 3, 3, 2, 2, 1, 3, 3, 1, 3, 3, 1};

    NUR_Symbol* variable(const char* name, uint32_t typeId) {
        NUR_Symbol* symbol = shader.add(NUR_SYM_VARIABLE, name, typeId, NUR_STORAGE_GLOBAL);
        giveRegisters(shader, symbol);
        return symbol;
    }
    uint32_t constant(uint32_t typeId, uint32_t first) {
        uint32_t value[32] = {};
        for (uint32_t i = 0; i < builtinType(typeId).channels; ++i) value[i] = first + i;
        uint32_t id = NUR_NONE;
        EXPECT_EQ(NUR_Shader_AddConstant(shader, typeId, value, &id), 0u);
        return id;
    }
    void fill(const NUR_Symbol* symbol, uint32_t from, uint32_t count, uint32_t word) {
        for (uint32_t i = 0; i < count; ++i) {
            machine.at(symbol, from + i) = {word, word + 1, word + 2, word + 3};
            word += word == kJunk ? 0 : 0x10;
        }
    }
    // Junk around the value must stay, and so must the channels that a register does not use.
    void expectValue(const NUR_Symbol* symbol, uint32_t from, uint32_t word, uint32_t step) {
        const auto count = static_cast<uint32_t>(components.size());
        for (uint32_t i = 0; i < count; ++i) {
            for (uint32_t c = 0; c < 4; ++c) {
                const uint32_t expected =
                    c < components[i] ? word + i * 0x10 * step + c * step : kJunk + c;
                EXPECT_EQ(machine.at(symbol, from + i)[c], expected)
                    << "register " << i << "." << c;
            }
        }
        EXPECT_EQ(machine.at(symbol, from + count)[0], kJunk);
        if (from) {
            EXPECT_EQ(machine.at(symbol, from - 1)[0], kJunk);
        }
    }
};

TEST_F(Generate, ZerosEveryPart) {
    const NUR_Symbol* values = variable("values", shader.arrayOf(structId, 3));
    fill(values, 0, 39, kJunk);
    ASSERT_EQ(NUR_Shader_GenStructZeroInit(shader, function, nullptr, values->id, structId, 13),
              0u);
    machine.run(function);
    expectValue(values, 13, 0, 0);
    const NUR_Symbol* value = variable("value", structId);
    fill(value, 0, 13, kJunk);
    NUR_Function* zeros = shader.function("zeros");
    ASSERT_EQ(NUR_Shader_CompositeConstruct(shader, zeros, nullptr, value->id, structId, 1, nullptr,
                                            nullptr, 0),
              0u);
    machine.run(zeros);
    for (uint32_t i = 0; i < 13; ++i) EXPECT_EQ(machine.at(value, i)[0], 0u) << i;

    // each immediate has the type of what it clears
    std::vector<uint32_t> types;
    for (const NUR_Inst* inst : instsOf(function)) types.push_back(inst->src[0]->typeId);
    EXPECT_THAT(types, testing::AllOf(testing::SizeIs(13), testing::Contains(NUR_TYPE_INT).Times(2),
                                      testing::Contains(NUR_TYPE_BOOL).Times(1)));
}

TEST_F(Generate, ArraysOfNoLength) {
    const uint32_t unsizedId = shader.arrayOf(NUR_TYPE_FLOAT_X4, 5);
    shader.type(unsizedId)->flags |= NUR_TYPEFLAG_UNSIZED_ARRAY;
    const NUR_Symbol* values = variable("values", unsizedId);
    const uint32_t none = shader.arrayOf(NUR_TYPE_FLOAT, 0);
    EXPECT_EQ(NUR_Shader_GenZeroInit(shader, function, nullptr, values->id, none), 0u);
    EXPECT_EQ(NUR_Shader_GenArrayAssignment(shader, function, nullptr, shader.type(none),
                                            values->id, values->id, 12, 0, 12, 0),
              0u);
    EXPECT_EQ(NUR_Shader_CompositeConstruct(shader, function, nullptr, values->id, none, 0, nullptr,
                                            nullptr, 0),
              0u);
    EXPECT_FALSE(firstInst(function));
    EXPECT_EQ(NUR_Shader_GenZeroInit(shader, function, nullptr, values->id, unsizedId), 0u);
    EXPECT_EQ(firstInst(function), lastInst(function));
}

// Both sides lie in registers or outside, at an index that is a number or in a register.
TEST_F(Generate, AssignsEveryPart) {
    const uint32_t arrayId = shader.arrayOf(structId, 3);
    const NUR_Symbol* variables[] = {variable("to", arrayId), variable("from", arrayId)};
    const NUR_Symbol* uniforms[] = {shader.add(NUR_SYM_UNIFORM, "uto", arrayId),
                                    shader.add(NUR_SYM_UNIFORM, "ufrom", arrayId)};
    const NUR_Symbol* index = variable("index", NUR_TYPE_UINT);
    machine.at(index)[0] = 13;

    for (uint32_t variant = 0; variant < 16; ++variant) {
        SCOPED_TRACE(variant);
        const NUR_Symbol* to = (variant & 1 ? uniforms : variables)[0];
        const NUR_Symbol* from = (variant & 2 ? uniforms : variables)[1];
        const bool isToIndexed = variant & 4;
        const bool isFromIndexed = variant & 8;
        fill(to, 0, 39, kJunk);
        fill(from, 13, 13, 0x1000);

        NUR_Function* code = shader.function(("f" + std::to_string(variant)).c_str());
        ASSERT_EQ(NUR_Shader_GenStructAssignment(
                      shader, code, nullptr, shader.type(structId), to->id, from->id,
                      isToIndexed ? NUR_GENKIND_SYMBOL : NUR_GENKIND_IMMEDIATE,
                      isToIndexed ? index->id : 13,
                      isFromIndexed ? NUR_GENKIND_SYMBOL : NUR_GENKIND_IMMEDIATE,
                      isFromIndexed ? index->id : 13),
                  0u);
        machine.run(code);
        expectValue(to, 13, 0x1000, 1);
    }
}

TEST_F(Generate, AssignsPointers) {
    uint32_t pointer;
    ASSERT_EQ(NUR_Shader_AddPointerType(shader, structId, 0, NUR_ADDRSPACE_GLOBAL, &pointer), 0u);
    const uint32_t node = shader.structOf(
        "Node",
        {{"value", NUR_TYPE_FLOAT_X2}, {"next", pointer}, {"others", shader.arrayOf(pointer, 2)}});
    const NUR_Symbol *to = variable("to", node), *from = variable("from", node);
    fill(to, 0, 4, kJunk);
    fill(from, 0, 4, 0x1000);
    ASSERT_EQ(NUR_Shader_GenStructAssignment(shader, function, nullptr, shader.type(node), to->id,
                                             from->id, NUR_GENKIND_IMMEDIATE, 0,
                                             NUR_GENKIND_IMMEDIATE, 0),
              0u);
    machine.run(function);
    EXPECT_THAT(machine.at(to, 0), testing::ElementsAre(0x1000, 0x1001, kJunk + 2, kJunk + 3));
    for (uint32_t i = 1; i < 4; ++i) EXPECT_EQ(machine.at(to, i)[0], 0x1000 + i * 0x10) << i;
}

TEST_F(Generate, InsertsInFrontInTheSameOrder) {
    const NUR_Symbol* to = variable("to", NUR_TYPE_MAT3);
    const NUR_Symbol* from = variable("from", NUR_TYPE_MAT3);
    NUR_Inst* last;
    ASSERT_EQ(NUR_Function_AddInstruction(function, NUR_OP_RET, 0, &last), 0u);
    ASSERT_EQ(NUR_Shader_GenSimpleAssignment(shader, function, last, shader.type(NUR_TYPE_MAT3),
                                             to->id, from->id, 12, 0, 12, 0),
              0u);
    uint32_t reg = to->firstVirReg;
    for (const NUR_Inst* inst : instsOf(function)) {
        if (inst != last) {
            EXPECT_EQ(inst->dest->symbol->regNumber, reg++);
        }
    }
    EXPECT_EQ(reg, to->firstVirReg + 3);
    EXPECT_EQ(lastInst(function), last);
}

TEST_F(Generate, VectorFromParts) {
    const NUR_Symbol* to = variable("to", NUR_TYPE_FLOAT_X4);
    const NUR_Symbol* middle = variable("middle", NUR_TYPE_FLOAT_X2);
    machine.at(middle) = {21, 22, 0, 0};
    const uint32_t ids[] = {constant(NUR_TYPE_FLOAT, 1), middle->id, constant(NUR_TYPE_FLOAT, 4)};
    const uint32_t kinds[] = {12, 3, 12};
    ASSERT_EQ(NUR_Shader_CompositeConstruct(shader, function, nullptr, to->id, NUR_TYPE_FLOAT_X4, 0,
                                            ids, kinds, 3),
              0u);
    machine.run(function);
    EXPECT_THAT(machine.at(to), testing::ElementsAre(1, 21, 22, 4));
    // what does not fill the register, or does not fit in it, is refused, and leaves no code
    const uint32_t pairs[] = {middle->id, middle->id, middle->id};
    const uint32_t symbols[] = {3, 3, 3};
    NUR_Function* none = shader.function("none");
    for (const uint32_t count : {1, 3}) {
        hepTestCaptureConsole();
        EXPECT_NE(NUR_Shader_CompositeConstruct(shader, none, nullptr, to->id, NUR_TYPE_FLOAT_X4, 0,
                                                pairs, symbols, count),
                  0u);
        EXPECT_THAT(hepTestTakeConsole(),
                    testing::HasSubstr(std::to_string(2 * count) + " components in all"));
    }
    EXPECT_FALSE(firstInst(none));
    const NUR_Symbol* whole = variable("whole", NUR_TYPE_INT_X4);
    const uint32_t wholeId = whole->id;
    hepTestCaptureConsole();
    EXPECT_EQ(NUR_Shader_CompositeConstruct(shader, none, nullptr, to->id, NUR_TYPE_FLOAT_X4, 0,
                                            &wholeId, symbols, 1),
              0u);
    EXPECT_THAT(hepTestTakeConsole(), testing::HasSubstr("gets the bits of 'whole'"));
}

TEST_F(Generate, AggregatesFromParts) {
    const NUR_Symbol* column = variable("column", NUR_TYPE_FLOAT_X3);
    machine.at(column) = {1, 2, 3, 0};
    const NUR_Symbol* matrix = variable("matrix", NUR_TYPE_MAT2X3);
    const uint32_t columns[] = {constant(NUR_TYPE_FLOAT_X3, 7), column->id};
    const uint32_t columnKinds[] = {12, 3};
    ASSERT_EQ(NUR_Shader_CompositeConstruct(shader, function, nullptr, matrix->id, NUR_TYPE_MAT2X3,
                                            0, columns, columnKinds, 2),
              0u);
    machine.run(function);
    EXPECT_THAT(machine.at(matrix, 0), testing::ElementsAre(7, 8, 9, 0));
    EXPECT_THAT(machine.at(matrix, 1), testing::ElementsAre(1, 2, 3, 0));

    // parts that are aggregates stay one move each, at the right register
    const NUR_Symbol* inner = variable("inner", innerId);
    const NUR_Symbol* inners = variable("inners", shader.arrayOf(innerId, 2));
    const NUR_Symbol* outer = variable("outer", structId);
    const NUR_Symbol* pairs = variable("pairs", shader.arrayOf(NUR_TYPE_FLOAT_X2, 2));
    const uint32_t parts[] = {constant(NUR_TYPE_FLOAT, 5), matrix->id, pairs->id, inners->id};
    const uint32_t partKinds[] = {12, 3, 3, 3};
    const uint32_t both[] = {inner->id, inner->id};
    const uint32_t bothKinds[] = {3, 3};
    struct {
        const NUR_Symbol* to;
        const uint32_t* ids;
        const uint32_t* kinds;
        uint32_t count;
        std::vector<int32_t> indices;
    } const cases[] = {
        {outer, parts, partKinds, 4, {0, 1, 4, 6}},
        {inners, both, bothKinds, 2, {0, 3}},
    };
    for (const auto& c : cases) {
        NUR_Function* code = shader.function(shader.nameOf(c.to).c_str());
        ASSERT_EQ(NUR_Shader_CompositeConstruct(shader, code, nullptr, c.to->id, c.to->typeId, 0,
                                                c.ids, c.kinds, c.count),
                  0u);
        std::vector<int32_t> indices;
        for (const NUR_Inst* inst : instsOf(code)) indices.push_back(inst->dest->index);
        EXPECT_EQ(indices, c.indices);
    }
    const uint32_t constantKinds[] = {12, 12};
    EXPECT_NE(NUR_Shader_CompositeConstruct(shader, function, nullptr, inners->id, inners->typeId,
                                            0, columns, constantKinds, 2),
              0u);
}

TEST_F(Generate, RefusesWhatIsNotThere) {
    const NUR_Symbol* to = variable("to", structId);
    EXPECT_NE(NUR_Shader_GenStructAssignment(shader, function, nullptr, shader.type(structId),
                                             to->id, 0x12345, 12, 0, 12, 0),
              0u);
    EXPECT_NE(NUR_Shader_GenZeroInit(shader, function, nullptr, 0x12345, structId), 0u);
    EXPECT_NE(NUR_Shader_CompositeConstruct(shader, function, nullptr, to->id, 0x12345, 0, nullptr,
                                            nullptr, 0),
              0u);
    // More parts than the value has.
    const uint32_t ids[] = {constant(NUR_TYPE_FLOAT_X3, 1), constant(NUR_TYPE_FLOAT_X3, 2),
                            constant(NUR_TYPE_FLOAT_X3, 3)};
    const uint32_t kinds[] = {12, 12, 12};
    for (const uint32_t typeId :
         {uint32_t{NUR_TYPE_MAT2X3}, innerId, shader.arrayOf(NUR_TYPE_FLOAT_X2, 2)}) {
        EXPECT_EQ(NUR_Shader_CompositeConstruct(shader, function, nullptr, to->id, typeId, 0, ids,
                                                kinds, 3),
                  TZC_ERR_INVALID_ARGUMENT);
    }
    EXPECT_NE(NUR_Shader_GenZeroInit(shader, function, nullptr, to->id, 0x12345), 0u);
    EXPECT_NE(NUR_Shader_GenStructAssignment(shader, function, nullptr, shader.type(structId),
                                             to->id, to->id, NUR_GENKIND_SYMBOL, 0x12345, 12, 0),
              0u);
    uint32_t kind, value;
    EXPECT_NE(NUR_Shader_GenIndexAdd(shader, function, nullptr, 1, NUR_GENKIND_SYMBOL, 0x12345,
                                     &kind, &value),
              0u);
    // An operand has no room for such an index.
    for (const auto& [toIndex, fromIndex] : {std::pair{kIndexLimit, 0u}, {0u, kIndexLimit}}) {
        EXPECT_EQ(
            NUR_Shader_GenPartMove(shader, function, nullptr, to->id, NUR_TYPE_FLOAT, 12, toIndex,
                                   NUR_GENKIND_SYMBOL, to->id, 12, fromIndex, 0, 0, 0),
            TZC_ERR_OUT_OF_RESOURCES);
    }
    EXPECT_FALSE(firstInst(function));
}

}  // namespace
}  // namespace tzc::test
