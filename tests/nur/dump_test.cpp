/*
 * Prints shaders, instructions, symbols, constants, types and operands and compares the text with
 * what is expected, as whole strings or by the parts that matter. The fixture picks a chip before
 * a test's body runs and holds one shader, mostly read from text and often altered in place before
 * it is printed. Single printers get a dumper on a stack buffer with the console captured, while
 * whole dumps go through the shader's own dumper, whose settings a test may change first. Options
 * lie outside the shader, so the test that sets them also clears them.
 */
#include "tzc/nur/dump.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>
#include <sstream>
#include <utility>

#include "bed/chip.h"
#include "bed/nur/text/shader_text.h"
#include "hep_test.h"
#include "nur/code/pseudo_inst.h"
#include "nur/dump/value_format.h"
#include "nur/stored_shader.h"
#include "nur/views.h"
#include "project.h"
#include "support/dumper.h"
#include "tzc/mcode.h"
#include "tzc/nur/api.h"
#include "tzc/options.h"

using namespace tzc;
using testing::HasSubstr;
using testing::Not;

namespace {

// What a printer prints, flushed lines and the rest.
template <class Print>
std::string printed(NUR_Shader* shader, Print print, bool verbose = false) {
    char buffer[4096] = "";
    TZC_DUMPER dumper;
    tzcDumper_Initialize(&dumper, nullptr, nullptr, buffer, sizeof buffer);
    dumper.shader = shader;
    dumper.verbose = verbose;
    hepTestCaptureConsole();
    print(&dumper);
    // position marks the end of what still waits in the buffer. It goes after the console's text
    // because flushed characters were written first.
    const std::string rest(buffer, dumper.position);
    return hepTestTakeConsole() + rest;
}

// shader_ lives until the test ends, so instructions and symbols found in it can be held as plain
// pointers.
class Dump : public testing::Test {
  protected:
    void SetUp() override { useChip(); }

    // Searches main alone, in order. The result is null when main has no such instruction, so a
    // test's shader text must contain the opcode before the pointer is read through.
    NUR_Inst* firstOf(uint32_t opcode) const {
        for (NUR_Inst* inst : instsOf(findFunction(shader_.get(), "main"))) {
            if (inst->opcode == opcode) return inst;
        }
        return nullptr;
    }
    std::string line(const NUR_Inst* inst, bool verbose = false) const {
        return printed(
            shader_.get(), [&](TZC_DUMPER* dumper) { (void)NUR_Inst_Dump(dumper, inst); }, verbose);
    }
    std::string symbol(const char* name, bool verbose = false) const {
        return printed(
            shader_.get(),
            [&](TZC_DUMPER* dumper) {
                EXPECT_EQ(NUR_Symbol_Dump(dumper, findSymbol(shader_.get(), name), 0), TZC_OK);
            },
            verbose);
    }

    ShaderPtr shader_;
};

// Two shaders with every kind of line between them, the second with all details.
TEST_F(Dump, PrintsWholeShaders) {
    // The file holds both dumps end to end, so a change to either text has to be made there in the
    // same order.
    std::ifstream file(projectRoot() / "tests/nur/rich.txt");
    std::stringstream expected;
    expected << file.rdbuf();
    const std::string rich = dumpShader(test::makeStoredShader().get());
    shader_ = readShader(R"(VK:TE
vec4 per_vertex in layout(location=1) corner;
vec4 patch in layout(location=0) inner;
vec4 patch out outer;
vec4 uniform layout(set=1 binding=2) scale ==> uniform(0) :c(7).xy;
struct Edge { float[2] levels; int layout(offset=32) count; }
struct Edge buffer layout(std430 set=0 binding=3) edges;
function @main(void)() {
    MUL outer{r3.<1}, corner[vertexId], scale
    RET
})");
    // Set on this shader's own dumper after the first dump was taken, so that one keeps its plain
    // form.
    shader_->dumper->verbose = shader_->dumper->printOperandIds = 1;
    // The first argument of a kernel may have its type in its record alone.
    NUR_Symbol* scale = findSymbol(shader_.get(), "scale");
    scale->uniform->bindingKey = 0;
    // The exchange hands the old id to the uniform's record and leaves NUR_NONE in the symbol, so
    // the printer can find the type only in the record.
    scale->uniform->typeId = std::exchange(scale->typeId, NUR_NONE);
    EXPECT_EQ(rich + dumpShader(shader_.get()), expected.str());
}

TEST_F(Dump, PrintsTitleAndOptions) {
    shader_ = readShader("VK:TE\nfunction @main(void)() { RET }");
    shader_->id = 12;
    hepTestCaptureConsole();
    dbg_dumpNShader(shader_.get());
    const std::string text = hepTestTakeConsole();
    const std::string stars(56, '*');
    // Only the two ends are compared, as the body of the dump lies between the title and the
    // closing rule.
    EXPECT_TRUE(text.starts_with(stars + "\nDump Shader\n" + stars + "\nDump VK:TE IR. (id:12)\n"))
        << text;
    EXPECT_TRUE(text.ends_with(std::string(56, '=') + "\n")) << text;

    uint32_t* options = ztGetOptimizerOption();
    // A library prints nothing until its option is on, so the same shader gives an empty dump here
    // and a full one below.
    shader_->isLibrary = 1;
    EXPECT_EQ(dumpShader(shader_.get()), "");
    options[ztOPTION_DUMP_LIBRARY] = 1;
    options[ztOPTION_DUMP_SOURCE_LOCATION] = 1;
    // The source line is the middle number of the mark, so 7 comes out as #Loc(0,7,0).
    firstInst(findFunction(shader_.get(), "main"))->sourceLine = 7;
    EXPECT_THAT(dumpShader(shader_.get()), HasSubstr("\t\t #Loc(0,7,0)"));
    // The options belong to no shader and outlive this test; left on, they could add locations to
    // the dumps of later tests.
    options[ztOPTION_DUMP_LIBRARY] = options[ztOPTION_DUMP_SOURCE_LOCATION] = 0;
}

TEST_F(Dump, PrintsMoreWhenVerbose) {
    shader_ = readShader(R"(VK:fragment
vec4 in noperspective layout(location=3) color;
vec4 uniform layout(set=1 binding=2) c ==> uniform(0) :c(7).xy;
sampler2D uniform s ==> uniform(1) :s(2);
function @main(void)() {
    MOV vec4 temp(1){r3.<0}, color{sPos.<1} < T256Hi >
    RET
})");
    EXPECT_THAT(line(firstOf(NUR_OP_MOV), true), testing::AllOf(HasSubstr("temp(1).hp{r3.<0} ,"),
                                                                HasSubstr("{sPos.<1} < T256Hi >")));
    // A register such as r3.<0 and a flag list both contain a <, so its absence shows that the
    // plain line has neither.
    EXPECT_THAT(line(firstOf(NUR_OP_MOV)), Not(HasSubstr("<")));
    // The first entry settles the pair type that the bare braces after it take. One sample mask
    // register has a name; the number after it and NUR_HWREG_NONE print as empty braces.
    for (const auto& [reg, text] : {std::pair{uint32_t{NUR_HWREG_SAMPLE_MASK_IN}, "{smaskIn.<1}"},
                                    {NUR_HWREG_SAMPLE_MASK_IN + 1, "{}"},
                                    {NUR_HWREG_NONE, "{}"}}) {
        firstOf(NUR_OP_MOV)->src[0]->hwRegister = reg;
        EXPECT_THAT(line(firstOf(NUR_OP_MOV), true), HasSubstr(text));
    }
    // Verbose adds the list of common flags after the symbol's place; s below, printed without it,
    // ends at the place.
    EXPECT_EQ(symbol("color", true),
              "vec4 hp noperspective in  color ==> temp(0) common_flags:< enabled noperspective "
              "statically_used >");
    EXPECT_EQ(symbol("s"), "sampler2D hp uniform  s ==> uniform(1) :s(2)");
    // The flag changes only the letter, from :s(2) to :c(2); the number stays.
    findSymbol(shader_.get(), "s")->flags |= NUR_UNIFLAG_SAMPLER_AS_CONST;
    EXPECT_EQ(symbol("s"), "sampler2D hp uniform  s ==> uniform(1) :c(2)");

    const NUR_Symbol* c = findSymbol(shader_.get(), "c");
    EXPECT_EQ(printed(
                  shader_.get(),
                  [&](TZC_DUMPER* dumper) { (void)NUR_Uniform_Dump(dumper, c->uniform); }, true),
              "vec4 hp uniform  layout(binding=2 set=1 ) c ==> uniform(0) :c(7).xy common_flags:< "
              "enabled statically_used > uniform_flags:< used_in_shader >;\n");

    // The pseudo instruction has a line with verbose and nothing at all without it, not even an
    // empty line.
    EXPECT_EQ(line(INPUT_DEF_INST, true), "INPUT_DEF_INST\n");
    EXPECT_EQ(line(INPUT_DEF_INST), "");
}

TEST_F(Dump, PrintsOpenClNames) {
    shader_ = readShader(R"(CL:compute
vec4 global v;
float global f;
function @main(void)() { MOV v.x, f }
)");
    EXPECT_THAT(line(firstOf(NUR_OP_MOV)), HasSubstr("float global  v.x,      float f.x"));
    // Written vec4 in the shader text, the type comes out as float4 in a CL shader, and without
    // the hp that the VK symbols above carry.
    EXPECT_EQ(symbol("v"), "float4 global  v ==> temp(0)");
}

TEST_F(Dump, PrintsValues) {
    shader_ = readShader("VK:vertex");
    const auto valueText = [&](uint32_t typeId, std::vector<uint32_t> words) {
        // Words that a case leaves out become zero, so the whole value is set whatever its type.
        words.resize(32);
        return printed(shader_.get(), [&](TZC_DUMPER* dumper) {
            NUR_Const constant = {.typeId = typeId};
            std::copy(words.begin(), words.end(), constant.value.u32);
            EXPECT_EQ(NUR_Const_Dump(dumper, &constant), TZC_OK);
        });
    };
    // Each float is followed by its bits: 3f800000 is 1.0 and 3f000000 is 0.5.
    EXPECT_EQ(valueText(NUR_TYPE_FLOAT_X2, {0x3f800000, 0x3f000000}),
              "vec2(1.000000[3f800000], 0.500000[3f000000])");
    EXPECT_EQ(valueText(NUR_TYPE_INT, {0xffffffff}), "int(-1)");
    // Unpacked shorts take a word each, while the packed types below put their components side by
    // side in a word, lowest bits first.
    EXPECT_EQ(valueText(NUR_TYPE_SHORT_X2, {0xffffffff, 2}), "svec2(-1, 2)");
    // From the lowest byte up, 0x04ff0201 holds 01, 02, ff and 04, and ff as a signed char is -1.
    EXPECT_EQ(valueText(NUR_TYPE_CHAR_P4, {0x04ff0201}), "char_P4(1, 2, -1, 4)");
    EXPECT_EQ(valueText(NUR_TYPE_USHORT_P2, {0x00020001}), "ushort_P2(1, 2)");
    // A half lies in a float, but for packed ones.
    EXPECT_EQ(valueText(NUR_TYPE_HALF_X2, {0x3f800000, 0xbf000000}),
              "hvec2(1.000000[3f800000], -0.500000[bf000000])");
    // Two halves share a word, the low one first: 3c00 is 1.0 and b800 is -0.5. The third, 3555,
    // is the low half of the second word.
    EXPECT_EQ(valueText(NUR_TYPE_HALF_P3, {0xb8003c00, 0x00003555}),
              "half_P3(1.000000[3c00], -0.500000[b800], 0.333252[3555])");
    // A bool need not be 1 to be true: 2 prints as true.
    EXPECT_EQ(valueText(NUR_TYPE_BOOL_X2, {2, 0}), "bvec2(true, false)");
    // The low word comes first, so the two make 0xfffffffffffffffe, which is -2.
    EXPECT_EQ(valueText(NUR_TYPE_INT64, {0xfffffffe, 0xffffffff}), "int64(-2)");
    // A matrix prints its name and empty parentheses, even with a word set.
    EXPECT_EQ(valueText(NUR_TYPE_MAT2, {1}), "mat2()");
    // Only half of the components have a place in a constant.
    const std::string widest = valueText(NUR_TYPE_UINT64_X32, {});
    // With all words zero a component prints as a single 0, so counting zeros counts components:
    // 32 words have room for 16 of 64 bits.
    EXPECT_EQ(std::count(widest.begin(), widest.end(), '0'), 16) << widest;
    for (uint32_t i = 0; i < kValueFormatCount; ++i) {
        // The table is indexed by type id, so entry i must describe type i; an entry put in the
        // wrong place would give other types its format.
        EXPECT_EQ(NUR_ValueFormatTable[i].typeId, i);
        // The comparison works both ways: ids up to NUR_TYPE_VOID have no width, and those after
        // it must have one.
        EXPECT_EQ(NUR_ValueFormatTable[i].width == 0, i <= NUR_TYPE_VOID) << i;
    }
}

TEST_F(Dump, PrintsChannelsOnce) {
    const auto channels = [](TZC_ERR (*print)(TZC_DUMPER*, uint32_t), uint32_t value) {
        // These printers need no shader, so the dumper goes without one.
        return printed(nullptr, [&](TZC_DUMPER* dumper) { (void)print(dumper, value); });
    };
    EXPECT_EQ(channels(NUR_Swizzle_Dump, NUR_SWIZZLE_XYZW), "");
    EXPECT_EQ(channels(NUR_Swizzle_Dump, NUR_SWIZZLE_XXXX), ".x");
    // Repeats at the end are dropped, so XYYY becomes .xy and XXXX becomes .x. A repeat further in
    // stays: channels 0, 0, 1, 1 give .xxy.
    EXPECT_EQ(channels(NUR_Swizzle_Dump, NUR_SWIZZLE_XYYY), ".xy");
    EXPECT_EQ(channels(NUR_Swizzle_Dump, NUR_SWIZZLE(0, 0, 1, 1)), ".xxy");
    EXPECT_EQ(channels(NUR_Swizzle_Dump, NUR_SWIZZLE(3, 2, 1, 0)), ".wzyx");
    EXPECT_EQ(channels(NUR_Enable_Dump, NUR_ENABLE_XYZW), "");
    // An empty mask prints nothing, just as a full one does, so the text does not tell them apart.
    EXPECT_EQ(channels(NUR_Enable_Dump, NUR_ENABLE_NONE), "");
    EXPECT_EQ(channels(NUR_Enable_Dump, NUR_ENABLE_YW), ".yw");
}

TEST_F(Dump, PrintsPackedOffsets) {
    shader_ = readShader(R"(VK:fragment
int global i;
function @main(void)() { MOV i, offset: <0, 0> }
)");
    // The first two offsets are signed and five bits wide: 0x21 is 1 + (1 << 5) and gives <1, 1>,
    // while 0x1f has all five low bits set and gives -1, then 0. Bits further up bring more
    // entries, as in the last case.
    const struct {
        uint32_t value;
        const char* text;
    } cases[] = {
        {0x21, "offset: <1, 1>"},
        {1, "offset: <1, 0>"},
        {0x1f, "offset: <-1, 0>"},
        {0x1ffffff, "offset: <-1, -1, -1, -1>"},
    };
    for (const auto& [value, text] : cases) {
        firstOf(NUR_OP_MOV)->src[0]->immediate = value;
        EXPECT_THAT(line(firstOf(NUR_OP_MOV)), HasSubstr(text));
    }
}

TEST_F(Dump, PrintsTypesIntoABuffer) {
    shader_ = readShader("VK:vertex\nstruct Node { float x; }");
    NUR_Shader* shader = shader_.get();
    uint32_t nameId, nodeId, pointerId, fieldId, arrayId;
    EXPECT_EQ(NUR_Shader_AddString(shader, "Node", &nameId), TZC_OK);
    // Node is already there from the text, and adding it again yields that same type: the listing
    // at the end shows its x beside the new field.
    ASSERT_EQ(NUR_Shader_AddStructType(shader, 0, nameId, 0, &nodeId), 0u);
    ASSERT_EQ(NUR_Shader_AddPointerType(shader, nodeId, NUR_QUALIFIER_CONST, NUR_ADDRSPACE_GLOBAL,
                                        &pointerId),
              0u);
    ASSERT_EQ(NUR_Shader_AddArrayType(shader, pointerId, 3, 0, &arrayId), 0u);
    EXPECT_EQ(NUR_Shader_AddString(shader, "next", &nameId), TZC_OK);
    // The circle closes in this order: the struct, a pointer to it, a field of that pointer type,
    // and last the field's entry in the struct.
    ASSERT_EQ(NUR_Shader_AddFieldSymbol(shader, nameId, typeAt(shader, pointerId),
                                        typeAt(shader, nodeId), 0, &fieldId),
              0u);
    ASSERT_EQ(NUR_Type_AddField(shader, typeAt(shader, nodeId), fieldId), 0u);

    char text[32] = "untouched";
    // vec4 and its terminating zero need five bytes, so 4 is refused with the buffer left as it
    // was, and 5 is just enough.
    EXPECT_EQ(NUR_Type_DumpToString(shader, NUR_TYPE_FLOAT_X4, text, 4), TZC_ERR_TOO_SHORT);
    EXPECT_STREQ(text, "untouched");
    EXPECT_EQ(NUR_Type_DumpToString(shader, NUR_TYPE_FLOAT_X4, text, 5), 0u);
    EXPECT_STREQ(text, "vec4");
    // This short form drops the pointer's const and address space, which the listing of fields
    // below prints.
    EXPECT_EQ(NUR_Type_DumpToString(shader, arrayId, text, sizeof text), 0u);
    EXPECT_STREQ(text, "struct Node*[3]");
    EXPECT_EQ(NUR_Type_DumpToString(shader, 9999, text, sizeof text), TZC_ERR_FAILURE);

    // A list's node points to its like.
    EXPECT_EQ(printed(shader,
                      [&](TZC_DUMPER* dumper) {
                          // The field next names struct Node without opening it again, so a type
                          // that points to itself ends after one level.
                          EXPECT_EQ(
                              NUR_Type_Dump(dumper, typeAt(shader, nodeId), 1, NUR_TYPEDUMP_FIELDS),
                              TZC_OK);
                      }),
              "struct Node {\n"
              "    float hp  struct Node::x;\n"
              "    global_space const struct Node * struct Node::next;\n"
              "}");
}

TEST_F(Dump, RefusesTypesWithEndlessNames) {
    shader_ = readShader("VK:vertex");
    NUR_Shader* shader = shader_.get();
    uint32_t nameId, structId, arrayId;
    ASSERT_EQ(NUR_Shader_AddString(shader, std::string(2000, 'n').c_str(), &nameId), TZC_OK);
    ASSERT_EQ(NUR_Shader_AddStructType(shader, 0, nameId, 0, &structId), 0u);
    ASSERT_EQ(NUR_Shader_AddArrayType(shader, structId, 3, 0, &arrayId), 0u);
    for (const uint32_t typeId : {structId, arrayId}) {
        // These 3000 bytes would hold the name of 2000, so the refusal comes from a limit inside
        // the function and not from the size passed in.
        char text[3000] = "untouched";
        EXPECT_EQ(NUR_Type_DumpToString(shader, typeId, text, sizeof text), TZC_ERR_TOO_SHORT);
        EXPECT_STREQ(text, "untouched");
    }
}

TEST_F(Dump, PrintsTheNamesOfTypes) {
    shader_ = readShader("VK:vertex");
    NUR_Shader* shader = shader_.get();
    const auto name = [&](const char* text) {
        uint32_t id = NUR_NONE;
        EXPECT_EQ(NUR_Shader_AddString(shader, text, &id), TZC_OK);
        return id;
    };
    uint32_t unionId, namelessId, aliasId, enumId, functionId;
    // The 1 asks for a union, which the text shows as union Word.
    ASSERT_EQ(NUR_Shader_AddStructType(shader, 1, name("Word"), 0, &unionId), 0u);
    ASSERT_EQ(NUR_Shader_AddStructType(shader, 0, name("#1"), 1, &namelessId), 0u);
    // With this flag the name #1 is not printed; __anonymous and a space stand in its place.
    typeAt(shader, namelessId)->flags |= NUR_TYPEFLAG_ANONYMOUS;
    ASSERT_EQ(NUR_Shader_AddTypedefType(shader, NUR_TYPE_INT, name("Index"), 0, 0, &aliasId), 0u);
    ASSERT_EQ(NUR_Shader_AddEnumType(shader, name("Colour"), &enumId), 0u);
    NUR_IdList* parameters = nullptr;
    ASSERT_EQ(NUR_IdList_Init(&shader->pool.mm, 1, &parameters), 0u);
    ASSERT_EQ(NUR_IdList_Add(parameters, NUR_TYPE_INT), 0u);
    // A function type prints as its result alone, ivec2 and a space, without the int parameter.
    ASSERT_EQ(NUR_Shader_AddFunctionType(shader, NUR_TYPE_INT_X2, parameters, &functionId), 0u);
    for (const auto& [typeId, text] : {std::pair{unionId, "union Word"},
                                       {namelessId, "__anonymous "},
                                       {aliasId, "Index"},
                                       {enumId, "enum Colour"},
                                       {functionId, "ivec2 "}}) {
        char found[32] = "";
        EXPECT_EQ(NUR_Type_DumpToString(shader, typeId, found, sizeof found), TZC_OK);
        EXPECT_STREQ(found, text);
    }
}

TEST_F(Dump, PrintsEveryKindOfOperand) {
    shader_ = readShader(R"(VK:vertex
struct Pair { int first; vec2 layout(offset=16) second; }
struct Pair global pair;
float global f;
function @main(void)() { MOV f, 1.0 }
)");
    NUR_Shader* shader = shader_.get();
    NUR_Inst* inst = firstOf(NUR_OP_MOV);
    NUR_Operand* operand = inst->src[0];
    const auto text = [&](uint32_t kind) {
        // Only the kind is overwritten, so one operand serves for several kinds and keeps its
        // symbol.
        operand->kind = kind;
        return printed(shader, [&](TZC_DUMPER* dumper) {
            EXPECT_EQ(NUR_Operand_Dump(dumper, inst, operand, 0), TZC_OK);
        });
    };
    // The symbol has to be set before the kinds are tried, as the SizeOf and OffsetOf texts print
    // it.
    NUR_Operand_SetSymbol(operand, findFunction(shader, "main"), findSymbol(shader, "pair")->id);
    operand->swizzle = NUR_SWIZZLE_XYZW;
    EXPECT_EQ(text(NUR_OPND_NONE), "__none");
    EXPECT_EQ(text(NUR_OPND_UNUSED), "__unused");
    EXPECT_THAT(text(NUR_OPND_SIZEOF), testing::StartsWith("SizeOf[struct Pair hp  pair]"));
    EXPECT_THAT(text(NUR_OPND_OFFSETOF), testing::StartsWith("OffsetOf[struct Pair hp  pair]"));

    // Members with their places, and constants that have a symbol.
    const uint32_t structId = findSymbol(shader, "pair")->typeId;
    NUR_Symbol* second = symbolAt(shader, fieldsOf(typeAt(shader, structId))[1]);
    const auto symbolText = [&](const NUR_Symbol* symbol) {
        return printed(shader, [&](TZC_DUMPER* dumper) {
            EXPECT_EQ(NUR_Symbol_Dump(dumper, symbol, 0), TZC_OK);
        });
    };
    EXPECT_THAT(symbolText(second),
                testing::EndsWith("struct Pair::second ==> fieldInfo(offset:16,  tempOffset:1)"));
    // The start and count of bits appear between the two offsets, and only once isBitField is set.
    second->fieldInfo->isBitField = 1;
    second->fieldInfo->startBit = 3;
    second->fieldInfo->bitCount = 5;
    EXPECT_THAT(symbolText(second),
                testing::EndsWith("(offset:16, startBit:3, bits:5, tempOffset:1)"));
    second->structTypeId = NUR_NONE;
    EXPECT_THAT(symbolText(second), HasSubstr("??::second"));
    const uint32_t value[32] = {5};
    uint32_t id;
    ASSERT_EQ(NUR_Shader_AddConstant(shader, NUR_TYPE_INT, value, &id), 0u);
    // id goes in as the constant's and comes out as the new symbol's, which the next check looks
    // up.
    ASSERT_EQ(NUR_Shader_AddSymbol(shader, NUR_SYM_CONST, id, typeAt(shader, NUR_TYPE_INT), 0, &id),
              0u);
    EXPECT_THAT(symbolText(symbolAt(shader, id)), testing::EndsWith("int(5)"));
}

// With their qualifiers, the parts of an access say their types.
TEST_F(Dump, PrintsAccessesWithQualifiers) {
    shader_ = test::makeStoredShader();
    for (const NUR_Inst* inst : instsOf(findFunction(shader_.get(), "main"))) {
        // The opcode is tested first, so src[0] is read only on a MOV.
        if (inst->opcode != NUR_OP_MOV || inst->src[0]->kind != NUR_OPND_FIELD) continue;
        EXPECT_EQ(printed(shader_.get(),
                          [&](TZC_DUMPER* dumper) {
                              EXPECT_EQ(NUR_Operand_Dump(dumper, inst, inst->src[0], 1), TZC_OK);
                          }),
                  "__unknown struct Pair struct Pair[2]  hp global  pairs.hp.x[uint anyp  i.anyp.x]"
                  "[uint anyp  i.anyp.x].x->hp struct Pair::inner.x");
        return;
    }
    // Reached when no MOV reads a field, so the test cannot pass without comparing anything.
    FAIL();
}

TEST_F(Dump, EndsAtWhatIsMissing) {
    shader_ = readShader(kRichShader);
    NUR_Shader* shader = shader_.get();
    // A uniform that cannot be printed leaves the functions in the dump.
    findSymbol(shader, "tex")->typeId = NUR_NONE;
    hepTestCaptureConsole();
    // The result is still 0: the uniform without a type cuts the list short, with uniform(1)
    // printed and uniform(3) not, and the functions follow.
    EXPECT_EQ(NUR_Shader_Dump(nullptr, "", shader, 0), 0u);
    const std::string text = hepTestTakeConsole();
    EXPECT_THAT(text, testing::AllOf(HasSubstr("uniform(1)"), Not(HasSubstr("uniform(3)")),
                                     HasSubstr("function @main")));

    // Unlike the uniform, an operand with an unknown type id ends the dump with an error. SPV_PHI
    // has been printed by then, KILL has not.
    firstOf(NUR_OP_LOAD)->src[0]->typeId = 9999;
    hepTestCaptureConsole();
    EXPECT_EQ(NUR_Shader_Dump(nullptr, "", shader, 0), TZC_ERR_FAILURE);
    EXPECT_THAT(hepTestTakeConsole(), testing::AllOf(HasSubstr("SPV_PHI"), Not(HasSubstr("KILL"))));
    // A position of 0 shows that no unfinished line is left to lead the next dump.
    EXPECT_EQ(shader->dumper->position, 0u);
}

TEST_F(Dump, HelpsInTheDebugger) {
    shader_ = readShader(kRichShader);
    NUR_Shader* shader = shader_.get();
    const NUR_Function* shade = findFunction(shader, "shade");
    const NUR_Inst* mov = firstInst(shade);
    const uint32_t tintId = findSymbol(shader, "tint")->id;
    const auto console = [](auto print) {
        hepTestCaptureConsole();
        print();
        return hepTestTakeConsole();
    };
    // The id is looked up, so the check holds when symbols are added to the shader text.
    const std::string tint = "SYM_UNIFORM " + std::to_string(tintId);
    EXPECT_THAT(console([&] { dbg_dumpNUR(mov); }), HasSubstr(": MOV "));
    EXPECT_EQ(console([&] { dbg_dumpNTypeId(shader, NUR_TYPE_INT); }), "Type id(4) int\n");
    // An unknown type id prints nothing, not even the Type id prefix.
    EXPECT_EQ(console([&] { dbg_dumpNTypeId(shader, 9999); }), "");
    EXPECT_THAT(console([&] { dbg_dumpNOperand(mov, mov->src[0]); }),
                testing::EndsWith("): hp inparm  v.neg.hp.w\n"));
    EXPECT_THAT(console([&] { dbg_dumpNSymId(shader, tintId); }),
                testing::AllOf(testing::StartsWith(tint), HasSubstr("): vec4 hp uniform  tint\n")));
    // Parameters are numbered within their function, so the id is resolved through shade and not
    // through the shader.
    EXPECT_THAT(console([&] { dbg_dumpNLSymId(shade, shade->parameters.ids[0]); }),
                HasSubstr("vec4 hp inparm  v\n"));
    EXPECT_EQ(console([&] { dbg_dumpNNameId(shader, 10); }), "gl_Position\n");
    EXPECT_THAT(console([&] { dbg_dumpNFunc(shade); }), HasSubstr("function @shade"));
    const TZC_MC_INST nop = {};
    EXPECT_THAT(console([&] { dbg_dumpMCode(&nop, 0); }), HasSubstr("nop"));
}

}  // namespace
