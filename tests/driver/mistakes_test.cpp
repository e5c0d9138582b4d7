// What a front end or a driver can forget. None of it may pass for a success, and each refusal says
// what is missing.
#include <gmock/gmock.h>

#include "bed/chip.h"
#include "bed/nur/text/shader_text.h"
#include "bed/refusal.h"
#include "hep.h"
#include "hep_test.h"
#include "nur/code/opcode_classes.h"
#include "nur/code/questions.h"
#include "nur/symbol/builtin_names.h"
#include "nur/type/table.h"
#include "nur/views.h"
#include "tzc/nur/api.h"
#include "tzc/profile.h"
#include "tzc/shader_api.h"

namespace {

// A request that compiles as it stands: a chip, a small fragment shader, one uniform buffer, one
// range of push constants, and the parameters that tie them together. A test takes a fresh one,
// changes what it is about and calls compile(). The members point at each other by address, param
// to context and layout, context to chip, layout to binding and range, so the next compile sees a
// change to a member. For the same reason a copy would go on pointing into the Request it was made
// from.
struct Request {
    // Looks in the request's own `shader`, not in param.shader. A test that puts another shader
    // into param alone must use the static form below, or it would change a shader that is not the
    // one compiled.
    NUR_Inst* inst(uint32_t opcode) const { return inst(opcode, shader.get()); }
    // Goes through main in order and gives the first instruction with the opcode, so of the two
    // LOADs it finds the one that reads `pushed`. It goes by the opcode of the moment: who turns
    // an ADD into a TEXLD finds it afterwards under NUR_OP_TEXLD. Functions beside main are not
    // looked at.
    static NUR_Inst* inst(uint32_t opcode, const NUR_Shader* shader) {
        for (NUR_Inst* each : tzc::instsOf(shader->mainFunction))
            if (each->opcode == opcode) return each;
        // Callers go on with the result without a test of their own, so a row that names an opcode
        // which main lacks ends in a null pointer and not in a failed expectation.
        return nullptr;
    }
    // Like inst() it searches the request's own shader. For a shader that only param knows, tests
    // call findSymbol themselves.
    NUR_Symbol* symbol(const char* name) const { return findSymbol(shader.get(), name); }
    // Gives what is said on the way.
    std::string compile(ztSTATUS status = ztSTATUS_OK,
                        TZC_SHADER_EXECUTABLE_PROFILE* sep = nullptr) {
        // The capture spans the compile alone. What the library says while a test changes the
        // shader, as the setters do in GiveWarnings, needs a capture of its own.
        hepTestCaptureConsole();
        // An EXPECT and not an ASSERT, so that the console is taken back also when the status is
        // another one, and the caller can still show what was said. Without a `sep` the compile
        // has nowhere to put its code, which the tests use where they look at messages alone.
        EXPECT_EQ(tzcCompileShader(&param, sep), status);
        return hepTestTakeConsole();
    }

    // An object of the request's own, so a row may overwrite its caps or take features away
    // without touching the chip of the next row.
    TZC_HW_CONFIG chip = useChip("full");
    // Rows rely on how this text is built. LOAD of `pushed` comes before LOAD of `surface`, so
    // inst(NUR_OP_LOAD) means the first. ADD, JMPC, JMP, MAD and RET stand once each. Nobody jumps
    // to `start`, while JMPC and JMP both go to `end`. The type Surface has a member `tint`, and
    // there is a global `tint` too, which the tests of names need. A new line here can change
    // which instruction a row hits.
    ShaderPtr shader = readShader(R"(VK:fragment
        struct Surface { vec4 tint; }
        struct Surface uniform layout(std140 set=0 binding=3) surface;
        struct Surface push_constant pushed;
        vec4 in layout(location=0) a;
        vec4 in layout(location=1) b;
        vec4 out layout(location=0) color;
        vec4 global tint;
        vec4 global sum;
        vec4 global pushedTint;
        function @main(void)() {
            LABEL   start:
            LOAD    pushedTint, pushed, 0u
            LOAD    tint, surface, 0u
            ADD     sum, a, b
            JMPC.lt end, a.x, b.x
            JMP     end
            LABEL   end:
            MAD     color, sum, tint, pushedTint
            RET
        })");
    // Suits `surface` in the shader: a uniform buffer in set 0 at binding 3, with one descriptor.
    // The messages for set 0, binding 3 come from this pair, and a test whose shader has a texture
    // or a storage buffer there must change `type`.
    TZC_PROG_VK_BINDING binding = {TZC_DESCRIPTOR_UNIFORM_BUFFER, 0, 3, 1};
    // From byte 0 on, 16 bytes, which is just the one vec4 of `pushed`. A range of 12 bytes would
    // end before the last component, as GiveWarnings tries out.
    TZC_PUSH_CONST_RANGE range = {0, 16};
    // Holds the addresses of `binding` and `range`, which therefore have to be declared before it.
    // The counts say 1 and 1. A test that has more descriptors must set both the pointer and the
    // count.
    TZC_SHADER_RESOURCE_LAYOUT layout = {1, &binding, 1, &range};
    // Names `chip` by its address, so changes to the chip's caps or private data reach the
    // compiler without another step.
    TZC_SYSTEM_CONTEXT context = {&chip, nullptr, ztoSHADER_AllocateVidMem, ztoSHADER_FreeVidMem};
    // Comes last because its initialisers read the members above, and members are set up in the
    // order of their declaration. shader.get() is taken once: who puts another shader into
    // `shader` must set param.shader again, since the old one is gone by then. Both groups of
    // flags are needed, as the first rows of AreNamed show by leaving out one or both.
    TZC_COMPILE_PARAM param = {.clientApi = NUR_CLIENT_VK,
                               .systemContext = &context,
                               .compileFlags = TZC_COMPILE_LEVELS | TZC_COMPILE_CODEGEN,
                               .shader = shader.get(),
                               .resourceLayout = &layout};
};

// As a front end does for the variables of a shader that comes expanded.
static void giveRegister(NUR_Shader* shader, NUR_Symbol* symbol) {
    // One register is taken from the shader and the variable is told its number. A register has a
    // symbol of its own beside that of the variable, which the rest of the function makes and ties
    // to it.
    symbol->firstVirReg = NUR_Shader_AllocVirRegs(shader, 1);
    // The end is the first number that no longer belongs to the variable. With a first register of
    // 7 the end is 8, which makes one register.
    symbol->endVirReg = symbol->firstVirReg + 1;
    uint32_t id;
    // For a register the place of the name holds its number. The type is a vec4 whatever the
    // variable has, which is enough for the variables that the rows pass here.
    EXPECT_EQ(NUR_Shader_AddSymbol(shader, NUR_SYM_VIRREG, symbol->firstVirReg,
                                   tzc::typeAt(shader, NUR_TYPE_FLOAT_X4), NUR_STORAGE_NONE, &id),
              TZC_OK);
    // The way back from the register to its variable. Without it the variable would know its
    // register, but nobody who meets the register in code could tell whose it is.
    tzc::symbolAt(shader, id)->variableId = symbol->id;
}

// A table of single mistakes. Each row spoils a fresh Request through `make`, and the loop at the
// end compiles it and compares status and message. Rows with ztSTATUS_OK stand among the others to
// show where the line runs: an index of 0 into what is no array passes, and an index of 1 does
// not. Since a row changes one thing, or what must go along with it, the message can be held
// against just that mistake.
TEST(Mistakes, AreNamed) {
    const struct {
        // A plain pointer to a function, so the lambdas can capture nothing. What a row needs it
        // must get from the Request, and nothing can be carried from one row to the next.
        void (*make)(Request&);
        ztSTATUS status;
        // A pattern and not a plain text: `.*` stands for the words between the parts that matter.
        // It names the culprit and what is wanted, so that a refusal for another reason does not
        // count.
        const char* reason;
    } mistakes[] = {
        {[](Request&) {}, ztSTATUS_OK, ""},
        // the request
        {[](Request& r) { r.param.compileFlags = TZC_COMPILE_CODEGEN; }, ztSTATUS_INVALID_ARGUMENT,
         "TZC_COMPILE_LEVELS .* 0x10"},
        {[](Request& r) { r.param.compileFlags = 0; }, ztSTATUS_INVALID_ARGUMENT,
         "TZC_COMPILE_CODEGEN, and are 0x0"},
        {[](Request& r) {
             // Compiles to the high level alone at first, with the binding as it should be, and
             // moves the binding afterwards. The second compile must look at the layout again,
             // although the shader has been through a compile before.
             r.param.compileFlags = TZC_COMPILE_TO_HIGH;
             ASSERT_EQ(tzcCompileShader(&r.param, nullptr), ztSTATUS_OK);
             // Puts back what Request had set. With TZC_COMPILE_TO_HIGH left in place the second
             // compile would be another request than the one this row is about.
             r.param.compileFlags = TZC_COMPILE_LEVELS | TZC_COMPILE_CODEGEN;
             r.binding.binding = 2;
         },
         ztSTATUS_INVALID_ARGUMENT, "set 0, binding 3, .* fragment stage has 'surface'"},
        {[](Request& r) {
             // The first compile takes the shader up a level. What is added behind that comes too
             // late, which is what the row is after.
             r.param.compileFlags = TZC_COMPILE_TO_HIGH;
             ASSERT_EQ(tzcCompileShader(&r.param, nullptr), ztSTATUS_OK);
             r.param.compileFlags = TZC_COMPILE_LEVELS | TZC_COMPILE_CODEGEN;
             uint32_t late;
             // The same call is fine before a first compile. The new output is refused here
             // because the shader has already been taken up a level.
             ASSERT_EQ(NUR_Shader_AddSymbolWithName(r.shader.get(), NUR_SYM_VARIABLE, "late",
                                                    tzc::typeAt(r.shader.get(), NUR_TYPE_FLOAT_X4),
                                                    NUR_STORAGE_OUT, &late),
                       TZC_OK);
             // Says that the variable still waits for its expansion, which in this shader is over.
             NUR_Symbol_SetFlag(r.symbol("late"), NUR_SYMFLAG_NEEDS_EXPANSION);
         },
         ztSTATUS_INVALID_ARGUMENT, "compiled up to a level, and has got inputs, outputs or code"},
        {[](Request& r) { r.binding.binding = 2; }, ztSTATUS_INVALID_ARGUMENT,
         "set 0, binding 3, .* fragment stage has 'surface'"},
        {[](Request& r) { r.range.offset = 16; }, ztSTATUS_INVALID_ARGUMENT,
         "push constants at byte 0, .* fragment stage has 'pushed'"},
        {[](Request& r) { r.range.size = 0; }, ztSTATUS_INVALID_ARGUMENT,
         "push constants at byte 0, .* fragment stage has 'pushed'"},
        {[](Request& r) { r.layout.bindings = nullptr; }, ztSTATUS_INVALID_ARGUMENT, "1 bindings"},
        {[](Request& r) { r.context.hwConfig = nullptr; }, ztSTATUS_INVALID_ARGUMENT, "hwConfig"},
        {[](Request& r) { r.param.shader = nullptr; }, ztSTATUS_INVALID_ARGUMENT, "no shader"},
        {[](Request& r) { std::memset(&r.chip.caps, 0xcd, sizeof r.chip.caps); },
         ztSTATUS_INVALID_ARGUMENT, "hwConfig has no chip's description"},
        {[](Request& r) { r.binding.arraySize = 0; }, ztSTATUS_INVALID_ARGUMENT,
         "arraySize of 0 at set 0, binding 3, where the fragment stage has 1 of 'surface'"},
        {[](Request& r) { r.binding.arraySize = 0xffffffff; }, ztSTATUS_INVALID_ARGUMENT,
         "arraySize of 4294967295 at set 0, binding 3, of at most"},
        {[](Request& r) { r.binding.type = 99; }, ztSTATUS_INVALID_ARGUMENT,
         "type 99 at set 0, binding 3"},
        {[](Request& r) { r.binding.set = 0xffffffff; }, ztSTATUS_INVALID_ARGUMENT,
         "binding 3 in set 4294967295"},
        {[](Request& r) {
             // Makes private data and destroys it at once. The field is not cleared, so the
             // request goes on naming data that is gone, and the compile has to tell that from
             // data that is there.
             EXPECT_EQ(tzcCreatePrivateData(nullptr, &r.chip.privateData), ztSTATUS_OK);
             EXPECT_EQ(tzcDestroyPrivateData(nullptr, r.chip.privateData), ztSTATUS_OK);
         },
         ztSTATUS_INVALID_ARGUMENT, "private data has already been destroyed"},
        // the shader
        {[](Request& r) { r.shader->level = 0; }, ztSTATUS_INVALID_ARGUMENT, "nurShaderSetLevel"},
        {[](Request& r) { r.shader->level = NUR_LEVEL_MIDDLE; }, ztSTATUS_INVALID_ARGUMENT,
         "level 4, and was not compiled that far"},
        {[](Request& r) { r.shader->mainFunction = nullptr; }, ztSTATUS_FAILED, "called main"},
        {[](Request& r) {
             // Takes main out of the shader by the library's own call. The row before only clears
             // the pointer. Both end in the same status and the same words.
             EXPECT_EQ(NUR_Shader_RemoveFunction(r.shader.get(), r.shader->mainFunction), TZC_OK);
         },
         ztSTATUS_FAILED, "called main"},
        {[](Request& r) { r.symbol("a")->typeId = 4000; }, ztSTATUS_INVALID_ARGUMENT,
         "'a' .* a type that the shader lacks"},
        {[](Request& r) { r.symbol("surface")->typeId = NUR_NONE; }, ztSTATUS_INVALID_ARGUMENT,
         "'surface' .* a type that the shader lacks"},
        {[](Request& r) { NUR_Symbol_SetFlag(r.symbol("tint"), NUR_SYMFLAG_LOCAL); },
         ztSTATUS_INVALID_ARGUMENT, "'tint' .* NUR_SYMFLAG_LOCAL, which only symbols of a"},
        {[](Request& r) { r.shader->clientKind = NUR_CLIENT_ES32; }, ztSTATUS_INVALID_ARGUMENT,
         "NUR_LEVEL_HIGH, which only those of NUR_CLIENT_VK have"},
        {[](Request& r) { r.symbol("a")->flags &= ~NUR_SYMFLAG_NEEDS_EXPANSION; },
         ztSTATUS_INVALID_DATA, "'a' .* NUR_SYMFLAG_NEEDS_EXPANSION"},
        {[](Request& r) { giveRegister(r.shader.get(), r.symbol("surface")); },
         ztSTATUS_INVALID_ARGUMENT, "'surface' .* firstVirReg, which only a NUR_SYM_VARIABLE"},
        {[](Request& r) { giveRegister(r.shader.get(), r.symbol("tint")); }, ztSTATUS_INVALID_DATA,
         "'tint' .* has symbols for its registers"},
        {[](Request& r) { r.symbol("surface")->flags &= ~NUR_SYMFLAG_NEEDS_EXPANSION; },
         ztSTATUS_INVALID_DATA, "'surface' .* NUR_SYMFLAG_NEEDS_EXPANSION"},
        {[](Request& r) {
             // Without a location an input has to be a built-in one, and those are known by their
             // names. `gl_FragCord` lacks an o, so it is no built-in name, and the message asks
             // for a location.
             r.symbol("b")->location = -1;
             EXPECT_EQ(NUR_Shader_AddString(r.shader.get(), "gl_FragCord", &r.symbol("b")->nameId),
                       TZC_OK);
         },
         ztSTATUS_INVALID_DATA, "'gl_FragCord' .* no location"},
        {[](Request& r) {
             // Here the name is spelled as in GLSL, but this library has the place of a fragment
             // under gl_Position, and the message says so. The location goes for the same reason
             // as in the row before.
             r.symbol("b")->location = -1;
             EXPECT_EQ(NUR_Shader_AddString(r.shader.get(), "gl_FragCoord", &r.symbol("b")->nameId),
                       TZC_OK);
         },
         ztSTATUS_INVALID_DATA, "'gl_FragCoord' .* is gl_Position"},
        {[](Request& r) { r.symbol("color")->location = -1; }, ztSTATUS_INVALID_DATA,
         "'color' .* no location, which nurSymbolSetLocation"},
        {[](Request& r) { r.symbol("b")->kind = 0; }, ztSTATUS_INVALID_DATA,
         "'b' .* listed as a variable, and has the kind 0"},
        {[](Request& r) { r.symbol("b")->id = r.symbol("a")->id; }, ztSTATUS_INVALID_DATA,
         "'b' .* was given the id"},
        {[](Request& r) { r.symbol("b")->flags |= NUR_SYMFLAG_LD_ST_ATTR; }, ztSTATUS_INVALID_DATA,
         "'b' .* the flag 0x1000, which only the library sets"},
        {[](Request& r) { r.symbol("b")->flags |= NUR_SYMFLAG_VECTORIZED_OUT; },
         ztSTATUS_INVALID_DATA, "'b' .* the flag 0x8000000"},
        {[](Request& r) { r.symbol("b")->nameId = NUR_NAME_GL_INSTANCE_INDEX; },
         ztSTATUS_INVALID_DATA, "fragment stage has no built-in input 'gl_InstanceIndex'"},
        {[](Request& r) { r.symbol("color")->nameId = NUR_NAME_GL_POSITION; },
         ztSTATUS_INVALID_DATA, "fragment stage has no built-in output 'gl_Position'"},
        {[](Request& r) { r.symbol("color")->nameId = NUR_NAME_GL_LAYER; }, ztSTATUS_INVALID_DATA,
         "fragment stage has no built-in output 'gl_Layer'"},
        {[](Request& r) { r.symbol("color")->nameId = NUR_NAME_GL_SAMPLE_ID; },
         ztSTATUS_INVALID_DATA, "fragment stage has no built-in output 'gl_SampleID'"},
        {[](Request& r) { r.symbol("color")->nameId = NUR_NAME_GL_COLOR; }, ztSTATUS_INVALID_DATA,
         "fragment stage has no built-in output 'gl_Color'"},
        {[](Request& r) { r.symbol("b")->nameId = NUR_NAME_GL_FRONT_FACING; },
         ztSTATUS_INVALID_DATA, "'gl_FrontFacing' .* type vec4, and must be bool"},
        {[](Request& r) { r.symbol("b")->nameId = NUR_NAME_GL_POINT_COORD; }, ztSTATUS_INVALID_DATA,
         "'gl_PointCoord' .* type vec4, and must be vec2"},
        {[](Request& r) { r.symbol("b")->nameId = NUR_NAME_GL_SAMPLE_POSITION; },
         ztSTATUS_INVALID_DATA, "'gl_SamplePosition' .* type vec4, and must be vec2"},
        {[](Request& r) { r.symbol("b")->nameId = NUR_NAME_GL_FRAG_DEPTH; }, ztSTATUS_INVALID_DATA,
         "fragment stage has no built-in input 'gl_FragDepth'"},
        {[](Request& r) {
             // Adds a variable without a storage class and lets the ADD read it, so that code
             // depends on it and not just the list of variables.
             uint32_t id;
             EXPECT_EQ(NUR_Shader_AddSymbolWithName(r.shader.get(), NUR_SYM_VARIABLE, "x",
                                                    tzc::typeAt(r.shader.get(), NUR_TYPE_FLOAT_X4),
                                                    NUR_STORAGE_NONE, &id),
                       TZC_OK);
             // Set so that the storage class is what remains to be told. A variable that lacks
             // this flag has a refusal of its own, as the row for 'a' shows.
             NUR_Symbol_SetFlag(tzc::symbolAt(r.shader.get(), id), NUR_SYMFLAG_NEEDS_EXPANSION);
             // Takes the place of `b` in the ADD. The id belongs to the shader, and main is passed
             // as the function in which it is looked up.
             NUR_Operand_SetSymbol(r.inst(NUR_OP_ADD)->src[1], r.shader->mainFunction, id);
         },
         ztSTATUS_INVALID_DATA, "'x' .* storage class"},
        // an instruction
        {[](Request& r) { r.inst(NUR_OP_ADD)->src[1]->kind = NUR_OPND_UNDEF; },
         ztSTATUS_INVALID_DATA, "ADD .* no source 1"},
        {[](Request& r) { r.inst(NUR_OP_ADD)->src[1]->symbol = nullptr; }, ztSTATUS_INVALID_DATA,
         "ADD .* has no symbol in a source"},
        {[](Request& r) { r.inst(NUR_OP_ADD)->srcCount = 7; }, ztSTATUS_INVALID_DATA,
         "ADD .* has a srcCount of 7, of at most 5"},
        {[](Request& r) { r.inst(NUR_OP_ADD)->src[1] = nullptr; }, ztSTATUS_INVALID_DATA,
         "ADD .* no source 1"},
        {[](Request& r) {
             // Makes an operand its own level of detail. Who follows the modifiers of a texture
             // from one operand to the next would go round here without end, so an operand that
             // stands in two places has to be found first.
             NUR_Operand* source = r.inst(NUR_OP_MAD)->src[2];
             NUR_Operand_SetTexldLod(source, source);
         },
         ztSTATUS_INVALID_DATA, "MAD .* has an operand that stands elsewhere too"},
        {[](Request& r) {
             // From here on the instruction must be looked up as a TEXLD. Its third source, once
             // the last summand of the MAD, serves as the operand that holds the modifiers.
             r.inst(NUR_OP_MAD)->opcode = NUR_OP_TEXLD;
             NUR_Operand *modifiers = r.inst(NUR_OP_TEXLD)->src[2], *level;
             EXPECT_EQ(NUR_Function_NewOperand(r.shader->mainFunction, &level), TZC_OK);
             // With the next line this closes a ring of two operands: the level has the modifiers
             // for its level, and the modifiers have the level. The row before does the same with
             // one. This time the message speaks of a level without a value.
             NUR_Operand_SetTexldLod(level, modifiers);
             NUR_Operand_SetTexldLod(modifiers, level);
         },
         ztSTATUS_INVALID_DATA, "TEXLD .* no value for its level"},
        {[](Request& r) { NUR_Inst_SetSrcNum(r.inst(NUR_OP_MAD), 1); }, ztSTATUS_INVALID_DATA,
         "MAD .* no source 1"},
        {[](Request& r) { NUR_Inst_FreeSource(r.inst(NUR_OP_JMPC), 0); }, ztSTATUS_INVALID_DATA,
         "JMPC .* no source 0"},
        {[](Request& r) { r.inst(NUR_OP_LOAD)->src[1]->kind = NUR_OPND_UNDEF; },
         ztSTATUS_INVALID_DATA, "LOAD .* no source 1"},
        {[](Request& r) { r.inst(NUR_OP_LOAD)->dest->typeId = NUR_TYPE_MAT4; },
         ztSTATUS_INVALID_DATA, "LOAD .* nurOperandSetMatrixLayout"},
        {[](Request& r) {
             NUR_Operand_SetConst(r.inst(NUR_OP_ADD)->src[1], NUR_TYPE_FLOAT_X4, 999);
         },
         ztSTATUS_INVALID_DATA, "ADD .* no constant with the id"},
        {[](Request& r) { r.inst(NUR_OP_JMPC)->src[1]->kind = NUR_OPND_UNDEF; },
         ztSTATUS_INVALID_DATA, "JMPC .* no source 1"},
        {[](Request& r) { nurInstSetCondition(r.inst(NUR_OP_JMPC), 77); }, ztSTATUS_INVALID_DATA,
         "JMPC .* no condition"},
        {[](Request& r) { r.inst(NUR_OP_ADD)->opcode = NUR_OP_SET; }, ztSTATUS_INVALID_DATA,
         "SET .* no condition"},
        {[](Request& r) { r.inst(NUR_OP_MAD)->opcode = NUR_OP_SELECT; }, ztSTATUS_INVALID_DATA,
         "SELECT .* no condition"},
        {[](Request& r) {
             // Gives an index without the mode that says which channel holds it. The message names
             // nurOperandSetIndexMode, the call that the next row makes.
             NUR_Operand_SetRelIndexing(r.inst(NUR_OP_ADD)->src[1], r.symbol("tint")->id);
         },
         ztSTATUS_INVALID_DATA, "ADD .* an index of 'b', .* nurOperandSetIndexMode"},
        {[](Request& r) {
             // The id 99999 belongs to no symbol of the shader. The index mode is set, unlike in
             // the row before, so that the unknown id is the reason left.
             NUR_Operand* source = r.inst(NUR_OP_ADD)->src[1];
             NUR_Operand_SetRelIndexing(source, 99999);
             nurOperandSetIndexMode(source, NUR_INDEX_X);
         },
         ztSTATUS_INVALID_DATA, "ADD .* an index of 'b' that names no symbol"},
        {[](Request& r) { NUR_Operand_SetRelIndexingImmed(r.inst(NUR_OP_ADD)->src[1], 1); },
         ztSTATUS_INVALID_DATA, "ADD .* index 1 for 'b', which is no array"},
        {[](Request& r) { NUR_Operand_SetRelIndexingImmed(r.inst(NUR_OP_ADD)->src[1], 0); },
         ztSTATUS_OK, ""},
        {[](Request& r) { r.inst(NUR_OP_RET)->opcode = NUR_OP_EMIT0; }, ztSTATUS_INVALID_DATA,
         "EMIT0 stands in the fragment stage"},
        {[](Request& r) { r.inst(NUR_OP_RET)->opcode = NUR_OP_EMIT; }, ztSTATUS_INVALID_DATA,
         "EMIT .* front ends, which have EMIT0"},
        {[](Request& r) { r.inst(NUR_OP_ADD)->opcode = NUR_OP_PHI; }, ztSTATUS_INVALID_DATA,
         "PHI .* front ends, which have SPV_PHI"},
        {[](Request& r) { r.inst(NUR_OP_ADD)->opcode = NUR_OP_SPV_PHI; }, ztSTATUS_INVALID_DATA,
         "SPV_PHI .* its shader has lost NUR_SHADERFLAG_FRONT_END_SSA"},
        {[](Request& r) { r.inst(NUR_OP_ADD)->opcode = NUR_OP_GETLOD; }, ztSTATUS_INVALID_DATA,
         "GETLOD .* which have NUR_INTRIN_IMAGE_QUERY_LOD"},
        {[](Request& r) { NUR_Operand_SetParameters(r.inst(NUR_OP_ADD)->src[0], nullptr); },
         ztSTATUS_INVALID_DATA, "ADD .* no value in a source, but a list of arguments"},
        {[](Request& r) {
             // Borrows the label of the first LABEL for the destination of the ADD. A label is no
             // place for a result, whichever one it is.
             NUR_Operand_SetLabel(r.inst(NUR_OP_ADD)->dest, r.inst(NUR_OP_LABEL)->dest->label);
         },
         ztSTATUS_INVALID_DATA, "ADD .* no variable for its result, but a label"},
        {[](Request& r) {
             NUR_Operand_SetImmediateFloat(r.inst(NUR_OP_ADD)->dest, 0);
             // Gives the number a write enable. Without one the row could be refused for that, and
             // would say nothing about a number in place of a variable.
             NUR_Operand_SetEnable(r.inst(NUR_OP_ADD)->dest, NUR_ENABLE_X);
         },
         ztSTATUS_INVALID_DATA, "ADD .* no variable for its result, but a label, a number"},
        {[](Request& r) { NUR_Operand_SetParameters(r.inst(NUR_OP_LOAD)->dest, nullptr); },
         ztSTATUS_INVALID_DATA, "LOAD .* no variable for its result"},
        {[](Request& r) {
             // The request gets another shader, with a function that takes one argument. Assigning
             // to `shader` lets go of the old one, and the next statement has to bring
             // param.shader up to date before anything is compiled.
             r.shader = readShader(
                 "VK:fragment vec4 out layout(location=0) color;"
                 "function @f(void)(vec4 inparm a) { RET }"
                 "function @main(void)() { PARM @f, [color]\n CALL @f\n RET }");
             r.param.shader = r.shader.get();
             // PARM names its function in the destination and has the list of arguments in source
             // 0. The first argument, `color`, is then emptied of its value.
             NUR_Operand* argument = r.inst(NUR_OP_PARM)->src[0]->parameters->args[0];
             NUR_Operand_SetParameters(argument, nullptr);
         },
         ztSTATUS_INVALID_DATA, "a call in the fragment stage has no value for 'a' of 'f'"},
        {[](Request& r) {
             // A function may stand where a CALL or PARM names it, but not among the sources of an
             // ADD.
             NUR_Operand_SetFunction(r.inst(NUR_OP_ADD)->src[1], r.shader->mainFunction);
         },
         ztSTATUS_INVALID_DATA, "ADD .* no value in a source, but a label or a function"},
        // operands that do not go together
        {[](Request& r) { r.inst(NUR_OP_ADD)->opcode = NUR_OP_LSHIFT; }, ztSTATUS_INVALID_DATA,
         "LSHIFT .* makes integers, .* a vec4"},
        {[](Request& r) { NUR_Operand_SetImmediateInt(r.inst(NUR_OP_ADD)->src[1], 1); },
         ztSTATUS_INVALID_DATA, "ADD .* types vec4 and int"},
        {[](Request& r) { r.inst(NUR_OP_ADD)->opcode = NUR_OP_AND_BITWISE; }, ztSTATUS_INVALID_DATA,
         "AND_BITWISE .* makes integers"},
        {[](Request& r) {
             // Both changes look up the ADD by its opcode, so the type has to be changed before
             // the opcode is. In the other order the second look-up would find nothing.
             r.inst(NUR_OP_ADD)->src[1]->typeId = NUR_TYPE_MAT3;
             r.inst(NUR_OP_ADD)->opcode = NUR_OP_MUL;
         },
         ztSTATUS_INVALID_DATA, "MUL .* types vec4 and mat3"},
        {[](Request& r) { r.inst(NUR_OP_ADD)->src[1]->typeId = NUR_TYPE_MAT3; },
         ztSTATUS_INVALID_DATA, "ADD .* types vec4 and mat3"},
        {[](Request& r) { NUR_Operand_SetImmediateInt(r.inst(NUR_OP_JMPC)->src[1], 1); },
         ztSTATUS_INVALID_DATA, "JMPC .* types float and int"},
        {[](Request& r) {
             // Names the whole block as a summand. What is in a block has to be fetched by LOAD,
             // and the message says so and names the block.
             NUR_Operand_SetSymbol(r.inst(NUR_OP_ADD)->src[0], r.shader->mainFunction,
                                   r.symbol("surface")->id);
         },
         ztSTATUS_INVALID_DATA, "ADD .* LOAD must get it, from 'surface'"},
        {[](Request& r) { NUR_Operand_SetImmediateFloat(r.inst(NUR_OP_LOAD)->src[1], 16); },
         ztSTATUS_INVALID_DATA, "LOAD .* types float and uint"},
        {[](Request& r) {
             // An offset is a number, and `surface` is a block of memory. The address in source 0
             // stays as it was.
             NUR_Operand_SetSymbol(r.inst(NUR_OP_LOAD)->src[1], r.shader->mainFunction,
                                   r.symbol("surface")->id);
         },
         ztSTATUS_INVALID_DATA, "LOAD .* takes for an offset 'surface'"},
        {[](Request& r) { r.inst(NUR_OP_LOAD)->src[0]->typeId = NUR_TYPE_FLOAT; },
         ztSTATUS_INVALID_DATA, "LOAD .* takes 'pushed' for an address, .* float and must be uint"},
        {[](Request& r) { r.inst(NUR_OP_ADD)->opcode = NUR_OP_TEXLD; }, ztSTATUS_INVALID_DATA,
         "TEXLD .* types vec4 and sampler2D"},
        {[](Request& r) {
             // `a` is an input. The code of a shader reads its inputs and does not write to them.
             NUR_Operand_SetSymbol(r.inst(NUR_OP_ADD)->dest, r.shader->mainFunction,
                                   r.symbol("a")->id);
         },
         ztSTATUS_INVALID_DATA, "ADD .* writes to 'a'"},
        {[](Request& r) { r.symbol("b")->typeId = NUR_TYPE_FLOAT_X2; }, ztSTATUS_INVALID_DATA,
         "ADD .* behind the last one of 'b'"},
        {[](Request& r) { r.symbol("sum")->typeId = NUR_TYPE_FLOAT_X2; }, ztSTATUS_INVALID_DATA,
         "ADD .* writes a component behind the last one of 'sum'"},
        {[](Request& r) {
             // A new KILL with a condition but without anything to compare. The row after this one
             // gives it the first of the two values, so that the message moves on from source 0 to
             // source 1.
             NUR_Inst* kill;
             EXPECT_EQ(NUR_Function_PrependInstruction(r.shader->mainFunction, NUR_OP_KILL,
                                                       NUR_TYPE_VOID, &kill),
                       TZC_OK);
             nurInstSetCondition(kill, NUR_COND_LT);
         },
         ztSTATUS_INVALID_DATA, "KILL .* no source 0"},
        {[](Request& r) {
             NUR_Inst* kill;
             EXPECT_EQ(NUR_Function_PrependInstruction(r.shader->mainFunction, NUR_OP_KILL,
                                                       NUR_TYPE_VOID, &kill),
                       TZC_OK);
             // One side of the comparison is there now, the other is still open.
             NUR_Operand_SetImmediateFloat(kill->src[0], 1);
             nurInstSetCondition(kill, NUR_COND_LT);
         },
         ztSTATUS_INVALID_DATA, "KILL .* no source 1"},
        {[](Request& r) {
             // Asks for a whole matrix with its columns 4 bytes apart. A column of a mat4 has four
             // floats, so 16 bytes, and at a distance of 4 each would lie over three quarters of
             // the one before.
             NUR_Inst* load = r.inst(NUR_OP_LOAD);
             load->dest->typeId = NUR_TYPE_MAT4;
             nurOperandSetMatrixLayout(load->src[0], 4, NUR_LAYOUT_COLUMN_MAJOR);
         },
         ztSTATUS_INVALID_DATA, "LOAD .* have 16 bytes and lie 4 bytes apart"},
        {[](Request& r) {
             // Renames an input to a built-in one that the fragment stage does have, and gives it
             // a type that this one cannot have. The other rows of this kind use names that the
             // stage lacks.
             NUR_Symbol* input = r.symbol("b");
             input->nameId = NUR_NAME_GL_POSITION;
             input->typeId = NUR_TYPE_INT_X4;
         },
         ztSTATUS_INVALID_DATA, "'gl_Position' .* type ivec4, and must be vec4"},
        {[](Request& r) {
             // The pointer is kept in `add` because the opcode changes on the next line. Then the
             // block takes the place where a TEXLD has its texture.
             NUR_Inst* add = r.inst(NUR_OP_ADD);
             add->opcode = NUR_OP_TEXLD;
             NUR_Operand_SetSymbol(add->src[0], r.shader->mainFunction, r.symbol("surface")->id);
         },
         ztSTATUS_INVALID_DATA, "TEXLD .* no texture"},
        {[](Request& r) { r.inst(NUR_OP_MAD)->dest->kind = NUR_OPND_UNDEF; }, ztSTATUS_INVALID_DATA,
         "MAD .* no destination"},
        {[](Request& r) { NUR_Operand_SetImmediate(r.inst(NUR_OP_MAD)->src[1], NUR_TYPE_VOID, 3); },
         ztSTATUS_INVALID_DATA, "MAD .* no type for a number"},
        {[](Request& r) { r.inst(NUR_OP_MAD)->dest->swizzle = 0; }, ztSTATUS_INVALID_DATA,
         "MAD .* no write enable"},
        {[](Request& r) {
             // For a destination the swizzle holds the write enable, and 0 means that no channel
             // is written. It has to be cleared before the opcode changes, since the look-up goes
             // by MAD.
             r.inst(NUR_OP_MAD)->dest->swizzle = 0;
             r.inst(NUR_OP_MAD)->opcode = NUR_OP_ATOMADD;
         },
         ztSTATUS_INVALID_DATA, "ATOMADD .* no write enable"},
        {[](Request& r) {
             // Two things do not suit here: the destination is a block, and its write enable is
             // empty. The expected words show which is told, that the block is no variable.
             NUR_Operand* dest = r.inst(NUR_OP_ADD)->dest;
             NUR_Operand_SetSymbol(dest, r.shader->mainFunction, r.symbol("surface")->id);
             dest->swizzle = 0;
         },
         ztSTATUS_INVALID_DATA, "ADD .* writes to 'surface', which is no variable"},
        {[](Request& r) { NUR_Operand_SetEnable(r.inst(NUR_OP_MAD)->dest, NUR_SWIZZLE_XYZW); },
         ztSTATUS_INVALID_DATA, "MAD .* no write enable, but a swizzle"},
        {[](Request& r) {
             // Adds a second LABEL at the end of main that places `end` once more. Two places for
             // one label leave open where a jump goes.
             NUR_Inst* label;
             EXPECT_EQ(NUR_Function_AddInstruction(r.shader->mainFunction, NUR_OP_LABEL,
                                                   NUR_TYPE_UNKNOWN, &label),
                       TZC_OK);
             NUR_Operand_SetLabel(label->dest, r.inst(NUR_OP_JMP)->dest->label);
             // Lets the label point to the new instruction, as a front end would. The older LABEL
             // still names the same label in its destination, and that is how the two are found.
             nurLabelSetDefinition(label->dest->label, label);
         },
         ztSTATUS_INVALID_DATA, "LABEL .* places 'end', and another places it too"},
        {[](Request& r) {
             // The definition of `start` is set to the ADD, which places no label. The LABEL
             // itself still names `start`, so label and instruction contradict each other.
             NUR_Inst* label = r.inst(NUR_OP_LABEL);
             nurLabelSetDefinition(label->dest->label, r.inst(NUR_OP_ADD));
         },
         ztSTATUS_INVALID_DATA, "LABEL .* places 'start', whose nurLabelSetDefinition names a ADD"},
        {[](Request& r) {
             // Puts another conditional jump to `end` before the MAD, behind the LABEL itself. The
             // label's list of those who refer to it was made before that and is not renewed here.
             // The expected words name NUR_Function_BuildLabelReferrers, and a LABEL that went
             // away although a jump still needed it.
             NUR_Inst* jump;
             EXPECT_EQ(
                 NUR_Function_AddInstructionBefore(r.shader->mainFunction, NUR_OP_JMPC,
                                                   NUR_TYPE_VOID, r.inst(NUR_OP_MAD), false, &jump),
                 TZC_OK);
             nurInstSetCondition(jump, NUR_COND_LT);
             // Both values and the condition are given, so that the jump is whole and the label is
             // what is left to complain about.
             NUR_Operand_SetImmediateFloat(jump->src[0], 1);
             NUR_Operand_SetImmediateFloat(jump->src[1], 2);
             NUR_Operand_SetLabel(jump->dest, r.inst(NUR_OP_JMPC)->dest->label);
         },
         ztSTATUS_INVALID_DATA, "LABEL that was removed, .* NUR_Function_BuildLabelReferrers"},
        {[](Request& r) {
             NUR_Operand_SetLabel(r.inst(NUR_OP_ADD)->src[1], r.inst(NUR_OP_JMP)->dest->label);
         },
         ztSTATUS_INVALID_DATA, "ADD .* no value in a source, but a label"},
        {[](Request& r) { r.symbol("tint")->typeId = NUR_TYPE_VOID; }, ztSTATUS_INVALID_DATA,
         "'tint' .* a type of which there are no values"},
        {[](Request& r) { std::ranges::fill(r.chip.caps.features, 0); }, ztSTATUS_FAILED,
         "lacks TZC_HW_TORVE0 and all other features"},
        // Nobody jumps there.
        {[](Request& r) { r.inst(NUR_OP_LABEL)->dest->label->definition = nullptr; }, ztSTATUS_OK,
         ""},
        {[](Request& r) { r.inst(NUR_OP_JMP)->dest->label->definition = nullptr; },
         ztSTATUS_INVALID_DATA, "JMP.* no LABEL to"},
        {[](Request& r) {
             // The label that main jumps to gets its LABEL in another function. A jump stays
             // within its function, so this is as good as no LABEL.
             NUR_Function* other;
             EXPECT_EQ(NUR_Shader_AddFunction(r.shader.get(), 0, "f", NUR_TYPE_VOID, &other),
                       TZC_OK);
             NUR_Inst* label;
             EXPECT_EQ(NUR_Function_AddInstruction(other, NUR_OP_LABEL, NUR_TYPE_UNKNOWN, &label),
                       TZC_OK);
             nurLabelSetDefinition(r.inst(NUR_OP_JMP)->dest->label, label);
         },
         ztSTATUS_INVALID_DATA, "JMP.* no LABEL in its own function"},
        {[](Request& r) {
             // The label of the JMP now points to the LABEL of `start`, which names `start` in its
             // destination. So the definition leads to an instruction that places another label.
             NUR_Inst* jump = r.inst(NUR_OP_JMP);
             nurLabelSetDefinition(jump->dest->label, r.inst(NUR_OP_LABEL));
         },
         ztSTATUS_INVALID_DATA, "JMP.* no LABEL to go to: .* gave its label that of another"},
        {[](Request& r) { r.inst(NUR_OP_JMP)->dest->label->referrers = nullptr; },
         ztSTATUS_INVALID_DATA, "JMP.* NUR_Function_BuildLabelReferrers"},
        {[](Request& r) {
             // Builds an INTRINSIC by hand, as a front end does: destination, write enable,
             // function and list of arguments. All but the function suit it.
             NUR_Inst* call;
             NUR_Parameters* none;
             NUR_Function* main = r.shader->mainFunction;
             EXPECT_EQ(
                 NUR_Function_PrependInstruction(main, NUR_OP_INTRINSIC, NUR_TYPE_FLOAT_X4, &call),
                 TZC_OK);
             EXPECT_EQ(NUR_Function_NewParameters(main, 0, &none), TZC_OK);
             NUR_Operand_SetSymbol(call->dest, main, r.symbol("sum")->id);
             NUR_Operand_SetEnable(call->dest, NUR_ENABLE_XYZW);
             // An opcode is given where the number of an intrinsic function belongs. Both are
             // plain numbers, so nothing stops the call. As an intrinsic the number, 38, is a
             // function for kernels, and the message tells the number to help find the mix-up.
             NUR_Operand_SetIntrinsic(call->src[0], NUR_OP_NORM);
             NUR_Operand_SetParameters(call->src[1], none);
         },
         ztSTATUS_INVALID_DATA, "fragment stage is a function of kernels: its number, 38,"},
        {[](Request& r) {
             // Here too the number is wrong, but belongs to no function at all. The second
             // statement looks for INTRINSIC because the first has just made the ADD one.
             r.inst(NUR_OP_ADD)->opcode = NUR_OP_INTRINSIC;
             NUR_Operand_SetIntrinsic(r.inst(NUR_OP_INTRINSIC)->src[0], 9999);
         },
         ztSTATUS_INVALID_DATA, "INTRINSIC .* the function 9999, and no NUR_INTRIN_ has"},
        {[](Request& r) { r.inst(NUR_OP_ADD)->opcode = NUR_OP_CALL; }, ztSTATUS_INVALID_DATA,
         "CALL .* no function to call, which NUR_Operand_SetFunction"},
        {[](Request& r) { NUR_Operand_SetLabel(r.inst(NUR_OP_LABEL)->dest, nullptr); },
         ztSTATUS_INVALID_DATA, "LABEL .* no label to place"},
        {[](Request& r) { NUR_Operand_SetImmediateUint(r.inst(NUR_OP_LOAD)->src[1], 2); },
         ztSTATUS_INVALID_DATA, "LOAD .* offset 2 into 'pushed', .* vec4 .* multiple of 4"},
        {[](Request& r) {
             // Takes the location away and then renames the output to a built-in one. A vec4 is
             // too much for a depth, which is one float.
             r.symbol("color")->location = -1;
             r.symbol("color")->nameId = NUR_NAME_GL_FRAG_DEPTH;
         },
         ztSTATUS_INVALID_DATA, "'gl_FragDepth' .* type vec4, and must be float"},
        {[](Request& r) { r.shader->magic = 0; }, ztSTATUS_INVALID_ARGUMENT, "tzcCreateShader"},
        {[](Request& r) { r.inst(NUR_OP_ADD)->opcode = NUR_OP_MAXOPCODE; }, ztSTATUS_INVALID_DATA,
         "an instruction in 'main' .* opcode [0-9]+, which is none"},
        {[](Request& r) { r.inst(NUR_OP_ADD)->opcode = NUR_OP_VX_IMG_READ; }, ztSTATUS_INVALID_DATA,
         "VX_IMG_READ stands in the fragment stage, and only OpenCL kernels"},
        {[](Request& r) { r.inst(NUR_OP_ADD)->opcode = NUR_OP_COPY; }, ztSTATUS_INVALID_DATA,
         "COPY .* no number of bytes"},
        {[](Request& r) {
             // Turns the block of push constants into an array of 3000000 of them. The status is
             // that of resources running out and not of false data: the type is well formed, but
             // there are more elements than the 65535 that the message allows.
             NUR_Symbol* pushed = r.symbol("pushed");
             EXPECT_EQ(NUR_Shader_AddArrayType(r.shader.get(), pushed->typeId, 3000000, 0,
                                               &pushed->typeId),
                       TZC_OK);
         },
         ztSTATUS_OUT_OF_RESOURCES, "more than 65535 uniforms, or blocks of one kind"},
        {[](Request& r) {
             r.inst(NUR_OP_ADD)->opcode = NUR_OP_COPY;
             // As an integer these bits say 1107296256 bytes. A front end that hands over a float
             // where a count is wanted would get just that.
             NUR_Operand_SetImmediateUint(r.inst(NUR_OP_COPY)->src[1], 0x42000000);  // 32.0f
         },
         ztSTATUS_INVALID_DATA, "COPY .* no number of bytes in source 1, or one of more than its"},
        {[](Request& r) {
             // Makes an operand for the whole of `tint` and lets the ADD read its member 0. The
             // message points to NUR_Operand_SetRelIndexingImmed, which the compiler wants in
             // place of such an access.
             NUR_Inst* add = r.inst(NUR_OP_ADD);
             NUR_Operand* whole;
             EXPECT_EQ(NUR_Function_NewOperand(r.shader->mainFunction, &whole), TZC_OK);
             NUR_Operand_SetSymbol(whole, r.shader->mainFunction, r.symbol("tint")->id);
             NUR_Operand_SetFieldAccess(add->src[0], whole, 0);
         },
         ztSTATUS_INVALID_DATA, "ADD .* names a member .* NUR_Operand_SetRelIndexingImmed"},
        {[](Request& r) { r.inst(NUR_OP_ADD)->opcode = NUR_OP_SETP; }, ztSTATUS_FAILED,
         "no instruction for SETP"},
        {[](Request& r) { r.inst(NUR_OP_ADD)->src[1]->subIndex = 1; }, ztSTATUS_INVALID_DATA,
         "ADD .* the subIndex 1 for 'b', which has 1 registers"},
        {[](Request& r) { r.inst(NUR_OP_MAD)->opcode = NUR_OP_ADD; }, ztSTATUS_INVALID_DATA,
         "ADD .* no place for so many sources"},
        {[](Request& r) { r.inst(NUR_OP_JMP)->dest->label->definition->opcode = NUR_OP_NOP; },
         ztSTATUS_INVALID_DATA, "JMPC .* no LABEL to"},
        {[](Request& r) { r.inst(NUR_OP_JMP)->opcode = NUR_OP_NOP; }, ztSTATUS_OK, ""},
        {[](Request& r) {
             // The opcode needs a feature of the chip, and the row takes just that feature from
             // the request's own copy of the caps. The row on `features` above it takes them all,
             // and fails with another status.
             r.inst(NUR_OP_ADD)->opcode = NUR_OP_PRE_DIV;
             ztHW_SetFeature(&r.chip.caps, TZC_HW_DIV_TRIG_PI, 0);
         },
         ztSTATUS_INVALID_DATA, "PRE_DIV .* lacks TZC_HW_DIV_TRIG_PI"},
    };
    // Runs every row on a request of its own, so a shader or chip that one row has spoiled is gone
    // before the next begins.
    for (const auto& [make, status, reason] : mistakes) {
        Request request;
        // Must come before the compile and after the Request is complete, since the rows change
        // members through their pointers. Rows that compile once themselves do so in here.
        make(request);
        TZC_SHADER_EXECUTABLE_PROFILE sep;
        // Sets up the profile, which is declared without a value, before the compile gets its
        // address.
        EXPECT_EQ(tzcInitializeSEP(&sep), ztSTATUS_OK);
        // Without this a failure in the loop would give the same line for all rows. The reason
        // tells them apart, though it is empty for those that pass.
        SCOPED_TRACE(reason);
        // compile() already checks the status. faultOfReport takes status and reason together with
        // the console, and an empty answer means that it has nothing to object to.
        EXPECT_EQ(faultOfReport(request.compile(status, &sep), status, reason), "");
        // Also after a refusal. Finalizing has to work on a profile that a failed compile was
        // given.
        EXPECT_EQ(tzcFinalizeSEP(&sep), ztSTATUS_OK);
    }
}

// Mistakes that can be written down as text, so the rows hold shaders and no lambdas. The subjects
// go from the size of a work group over calls, built-in inputs, textures, memory and operands to
// indices. Among them stand a few rows that pass, close to one that does not: reading z of
// gl_GlobalInvocationID is fine, reading its w is not.
TEST(Mistakes, OfComputeStagesAreNamed) {
    const struct {
        // All that follows the line "VK:compute". The group size comes first, and two rows get it
        // wrong: a side of 0 makes an empty group, and 65536 by 65536 makes 4294967296
        // invocations, which in 32 bits would wrap round to 0.
        const char* code;
        ztSTATUS status;
        // Where two functions call each other, the pattern leaves open which is named: '[fg]'
        // takes either of them, since the circle has no first one.
        const char* reason;
    } stages[] = {
        {"group_size 0 1 1  function @main(void)() { RET }", ztSTATUS_INVALID_DATA, "work group"},
        {"group_size 65536 65536 1  function @main(void)() { RET }", ztSTATUS_INVALID_DATA,
         "work group"},
        {"group_size 1 1 1  function @main(void)() { PARM @main, []\n CALL @main\n RET }",
         ztSTATUS_INVALID_DATA, "'main' .* calls itself"},
        {"group_size 1 1 1  function @f(void)() { CALL @g\n RET } "
         "function @g(void)() { CALL @f\n RET } function @main(void)() { CALL @f\n RET }",
         ztSTATUS_INVALID_DATA, "'[fg]' .* calls itself"},
        {"group_size 1 1 1  function @f(void)(float inparm a) { RET } "
         "function @main(void)() { CALL @f\n RET }",
         ztSTATUS_INVALID_DATA, "'f' has no PARM"},
        {"group_size 1 1 1  function @f(void)() { RET } "
         "function @main(void)() { PARM @f, []\n RET }",
         ztSTATUS_INVALID_DATA, "'f' has no CALL"},
        {"group_size 1 1 1  function @f(void)() { RET } function @g(void)() { RET } "
         "function @main(void)() { PARM @f, []\n CALL @g\n RET }",
         ztSTATUS_INVALID_DATA, "'f' has no CALL"},
        {"group_size 1 1 1  function @f(void)() { RET } function @main(void)() { PARM @f, [] }",
         ztSTATUS_INVALID_DATA, "'f' has no CALL"},
        {"group_size 1 1 1  function @f(void)(float inparm a) { RET } "
         "function @main(void)() { PARM @f, []\n CALL @f\n RET }",
         ztSTATUS_INVALID_DATA, "'f' has 0 arguments, and needs 1"},
        {"group_size 1 1 1  uint buffer shared s size 16; uint buffer shared t size 16; "
         "function @main(void)() { RET }",
         ztSTATUS_INVALID_DATA, "'s' and 't' are both shared memory"},
        {"group_size 1 1 1  int global i;  function @f(void)(float inparm a) { RET } "
         "function @main(void)() { PARM @f, [i]\n CALL @f\n RET }",
         ztSTATUS_INVALID_DATA, "call of 'f' .* types float and int for 'a'"},
        {"group_size 1 1 1  sampler2D uniform layout(set=0 binding=3) s; vec4 global c; "
         "function @main(void)() { TEXLD c, s, vec2(0.5, 0.5), 0.0\n RET }",
         ztSTATUS_INVALID_DATA, "TEXLD .* source 2, which NUR_Operand_SetTexldLod"},
        {"group_size 1 1 1  uint buffer shared s size 4294967295; uint global c; "
         "function @main(void)() { LOAD c, s, 0u\n RET }",
         ztSTATUS_INVALID_DATA, "shares 4294967295 bytes"},
        {"group_size 1 1 1  vec3 global v;  function @f(void)(float inparm a) { RET } "
         "function @main(void)() { PARM @f, [float v.wwww]\n CALL @f\n RET }",
         ztSTATUS_INVALID_DATA, "PARM .* reads a component behind the last one of 'v'"},
        {"group_size 1 1 1  vec3 global v;  function @f(void)(float outparm a) { RET } "
         "function @main(void)() { PARM @f, [float v.wwww]\n CALL @f\n RET }",
         ztSTATUS_INVALID_DATA, "PARM .* writes a component behind the last one of 'v'"},
        {"group_size 1 1 1  half global v;  function @f(void)(float inparm a) { RET } "
         "function @main(void)() { PARM @f, [v]\n CALL @f\n RET }",
         ztSTATUS_INVALID_DATA, "types float and half for 'a'"},
        {"group_size 1 1 1  vec2 global v;  function @f(void)(vec4 inparm a) { RET } "
         "function @main(void)() { PARM @f, [v]\n CALL @f\n RET }",
         ztSTATUS_INVALID_DATA, "types vec4 and vec2 for 'a'"},
        {"group_size 1 1 1  float global v;  function @f(void)(vec4 outparm a) { RET } "
         "function @main(void)() { PARM @f, [v]\n CALL @f\n RET }",
         ztSTATUS_INVALID_DATA, "types vec4 and float for 'a'"},
        {"group_size 1 1 1  struct S { vec4 a; } struct S buffer layout(std430 set=0 binding=3) s;"
         "function @f(void)(vec4 inparm a) { RET } "
         "function @main(void)() { PARM @f, [s]\n CALL @f\n RET }",
         ztSTATUS_INVALID_DATA, "LOAD must get it, from 's'"},
        {"group_size 1 1 1  uvec3 in get_global_id;  function @main(void)() { RET }",
         ztSTATUS_INVALID_DATA, "no built-in one is called so"},
        {"group_size 1 1 1  uvec3 in #global_id;  function @main(void)() { RET }",
         ztSTATUS_INVALID_DATA, "no built-in one is called so"},
        {"group_size 1 1 1  uvec4 in gl_GlobalInvocationID; uint global c; "
         "function @main(void)() { MOV c, gl_GlobalInvocationID.z\n RET }",
         ztSTATUS_OK, ""},
        {"group_size 1 1 1  uvec4 in gl_GlobalInvocationID; uint global c; "
         "function @main(void)() { MOV c, gl_GlobalInvocationID.w\n RET }",
         ztSTATUS_INVALID_DATA, "MOV .* behind the last one of 'gl_GlobalInvocationID'"},
        {"group_size 1 1 1  uvec4 in gl_NumWorkGroups; uint global c; "
         "function @main(void)() { MOV c, gl_NumWorkGroups.w\n RET }",
         ztSTATUS_INVALID_DATA, "MOV .* behind the last one of 'gl_NumWorkGroups'"},
        {"group_size 1 1 1  uvec2 in gl_LocalInvocationIndex; uint global c; "
         "function @main(void)() { MOV c, gl_LocalInvocationIndex.y\n RET }",
         ztSTATUS_INVALID_DATA, "MOV .* behind the last one of 'gl_LocalInvocationIndex'"},
        {"group_size 1 1 1  float in gl_SubgroupID;  function @main(void)() { RET }",
         ztSTATUS_INVALID_DATA, "'gl_SubgroupID' .* type float, and must be of integers"},
        {"group_size 1 1 1  vec3 in gl_NumWorkGroups;  function @main(void)() { RET }",
         ztSTATUS_INVALID_DATA, "'gl_NumWorkGroups' .* type vec3, and must be of integers"},
        {"group_size 1 1 1  vec3 in gl_LocalInvocationID;  function @main(void)() { RET }",
         ztSTATUS_INVALID_DATA, "'gl_LocalInvocationID' .* type vec3, and must be of integers"},
        {"group_size 1 1 1  float in gl_SubgroupSize;  function @main(void)() { RET }",
         ztSTATUS_INVALID_DATA, "'gl_SubgroupSize' .* type float, and must be of integers"},
        {"group_size 1 1 1  vec4 out gl_Position;  function @main(void)() { RET }",
         ztSTATUS_INVALID_DATA, "compute stage has no built-in output 'gl_Position'"},
        {"group_size 1 1 1  int out gl_Layer;  function @main(void)() { RET }",
         ztSTATUS_INVALID_DATA, "compute stage has no built-in output 'gl_Layer'"},
        {"group_size 1 1 1  vec4 out layout(location=0) c;  function @main(void)() { RET }",
         ztSTATUS_INVALID_DATA, "'c' has a location, and the compute stage"},
        {"group_size 1 1 1  vec4[4] global a; vec4 global v; "
         "function @main(void)() { MOV v, a\n RET }",
         ztSTATUS_INVALID_DATA, "MOV .* takes one value from all of 'a'"},
        {"group_size 1 1 1  vec4[0] global a;  function @main(void)() { RET }",
         ztSTATUS_INVALID_DATA, "'a' .* has no length"},
        {"group_size 1 1 1  bool global b; vec4 global v; "
         "function @main(void)() { MOV b, v.x\n RET }",
         ztSTATUS_INVALID_DATA, "MOV .* types bool and"},
        {"group_size 1 1 1  isampler2D uniform layout(set=0 binding=3) s; vec4 global c; "
         "function @main(void)() { TEXLD c, s, vec2(0.5, 0.5)\n RET }",
         ztSTATUS_INVALID_DATA, "TEXLD .* types isampler2D and vec4"},
        {"group_size 1 1 1  samplerCube uniform layout(set=0 binding=3) s; vec4 global c; "
         "function @main(void)() { TEXLD c, sampler2D s, vec2(0.5, 0.5)\n RET }",
         ztSTATUS_INVALID_DATA, "TEXLD .* takes 's', a samplerCube, for a sampler2D"},
        {"group_size 1 1 1  usampler2D[2] uniform layout(set=0 binding=3) s; vec4 global c; "
         "function @main(void)() { TEXLD c, sampler2D s[1], vec2(0.5, 0.5)\n RET }",
         ztSTATUS_INVALID_DATA, "TEXLD .* takes 's', a usampler2D, for a sampler2D"},
        {"group_size 1 1 1  samplerBuffer uniform layout(set=0 binding=3) s; vec4 global c; "
         "function @main(void)() { TEXLD c, s, vec2(0.5, 0.5)\n RET }",
         ztSTATUS_INVALID_DATA, "TEXLD .* types samplerBuffer and vec2"},
        {"group_size 1 1 1  sampler_2d_shadow uniform layout(set=0 binding=3) s; vec4 global c; "
         "function @main(void)() { TEXLDPCF c, s, vec2(0.5, 0.5)\n RET }",
         ztSTATUS_INVALID_DATA, "TEXLDPCF .* types sampler_2d_shadow and vec2"},
        {"group_size 1 1 1  sampler_2d_shadow uniform layout(set=0 binding=3) s; vec4 global c; "
         "function @main(void)() { TEXLDPCF c, s, vec2(0.5, 0.5), [lod, 0.0]\n RET }",
         ztSTATUS_INVALID_DATA, "TEXLDPCF .* types sampler_2d_shadow and vec2"},
        {"group_size 1 1 1  sampler_2d_shadow uniform layout(set=0 binding=3) s; vec4 global c; "
         "function @main(void)() { TEXLDPCF c, s, ivec3(1, 2, 3)\n RET }",
         ztSTATUS_INVALID_DATA, "TEXLDPCF .* types sampler_2d_shadow and ivec3"},
        {"group_size 1 1 1  sampler2D uniform layout(set=0 binding=3) s; vec4 global c; "
         "function @main(void)() { TEXLDPROJ c, s, ivec3(1, 2, 3)\n RET }",
         ztSTATUS_INVALID_DATA, "TEXLDPROJ .* types sampler2D and ivec3"},
        {"group_size 1 1 1  sampler uniform layout(set=0 binding=3) s; vec4 global c; "
         "function @main(void)() { TEXLD c, s, vec2(0.5, 0.5)\n RET }",
         ztSTATUS_INVALID_DATA, "TEXLD .* sampler without a texture, 's'"},
        {"group_size 1 1 1  uint buffer shared s size 16; uint global c; "
         "function @main(void)() { ATOMADD c, s, 6u, 1u\n RET }",
         ztSTATUS_INVALID_DATA, "ATOMADD .* offset 6 into 's'"},
        {"group_size 1 1 1  uint buffer shared s size 16; uint global c; "
         "function @main(void)() { ATOMADD c, s, 4u, 1.0\n RET }",
         ztSTATUS_INVALID_DATA, "ATOMADD .* types uint and float"},
        {"group_size 1 1 1  uint buffer shared s size 16; uint global c; float global v; "
         "function @main(void)() { STORE c, s, 4u, v\n RET }",
         ztSTATUS_INVALID_DATA, "STORE .* types uint and float"},
        {"group_size 1 1 1  uint buffer shared s size 16; uint global c; "
         "function @sum(void)() { LOAD c, s, 4u\n RET }",
         ztSTATUS_FAILED, "called main"},
        {"group_size 1 1 1  function @main(void)() { KILL\n RET }", ztSTATUS_FAILED,
         "no instruction for KILL in the compute"},
        {"group_size 1 1 1  vec3 global v; ivec3 global i; float global c; "
         "function @main(void)() { DOT c, v, i\n RET }",
         ztSTATUS_INVALID_DATA, "DOT .* types vec3 and ivec3"},
        {"group_size 1 1 1  int global i; float global c; "
         "function @main(void)() { INTRINSIC c, normalize, [i]\n RET }",
         ztSTATUS_INVALID_DATA, "normalize .* types float and int"},
        {"group_size 1 1 1  float global v; float global c; function @main(void)() { I2F c, v\n "
         "RET }",
         ztSTATUS_INVALID_DATA, "I2F .* types float and int"},
        {"group_size 1 1 1  float global v; float global c; function @main(void)() { F2I c, v\n "
         "RET }",
         ztSTATUS_INVALID_DATA, "F2I .* types float and int"},
        {"group_size 1 1 1  int global i; int global c; function @main(void)() { F2I c, i\n RET }",
         ztSTATUS_INVALID_DATA, "F2I .* types int and float"},
        {"group_size 1 1 1  sampler2D uniform layout(set=0 binding=3) s; vec4 global c; "
         "function @main(void)() { TEXLD_U c, s, vec2(0.5, 0.5)\n RET }",
         ztSTATUS_INVALID_DATA, "TEXLD_U .* types vec2 and int"},
        {"group_size 1 1 1  sampler_2d_array uniform layout(set=0 binding=3) s; vec4 global c; "
         "function @main(void)() { TEXLD c, s, vec2(0.5, 0.5)\n RET }",
         ztSTATUS_INVALID_DATA, "TEXLD .* types sampler_2d_array and vec2"},
        {"group_size 1 1 1  sampler_2d_array uniform layout(set=0 binding=3) s; vec4 global c; "
         "function @main(void)() { TEXLD_U c, s, ivec2(1, 2)\n RET }",
         ztSTATUS_INVALID_DATA, "TEXLD_U .* types sampler_2d_array and ivec2"},
        {"group_size 1 1 1  sampler2D uniform layout(set=0 binding=3) s; vec4 global c; "
         "function @main(void)() { TEXLDPROJ c, s, vec2(0.5, 0.5)\n RET }",
         ztSTATUS_INVALID_DATA, "TEXLDPROJ .* types sampler2D and vec2"},
        {"group_size 1 1 1  sampler_2d_array_shadow uniform layout(set=0 binding=3) s; "
         "float global c; function @main(void)() { TEXLDPCF c, s, vec3(0.5, 0.5, 1.0)\n RET }",
         ztSTATUS_INVALID_DATA, "TEXLDPCF .* types sampler_2d_array_shadow and vec3"},
        {"group_size 1 1 1  sampler2D uniform layout(set=0 binding=3) s; vec4 global c; "
         "function @main(void)() { TEXLD c, s, vec2(0.5, 0.5), [offset, 1]\n RET }",
         ztSTATUS_INVALID_DATA, "offset of TEXLD .* type int, and must be ivec2 for a sampler2D"},
        {"group_size 1 1 1  sampler2D uniform layout(set=0 binding=3) s; vec4 global c; "
         "function @main(void)() { TEXLD c, s, vec2(0.5, 0.5), [gather_comp, 4]\n RET }",
         ztSTATUS_INVALID_DATA, "TEXLD .* gathers component 4"},
        {"group_size 1 1 1  uint buffer shared s size 16; half global kind; float global v; "
         "function @main(void)() { STORE kind, s, 4u, v\n RET }",
         ztSTATUS_INVALID_DATA, "STORE .* types half and float"},
        {"group_size 1 1 1  uint buffer shared s size 16; half global h; uint global n; "
         "function @main(void)() { LOAD h, s, 0u\n JMPC.le on, h, 0.0\n STORE n, s, 4u, 1u\n "
         "LABEL on:\n RET }",
         ztSTATUS_INVALID_DATA, "JMPC .* types half and float"},
        {"group_size 1 1 1  vec4 global v; vec4 global c; vec3 global l; mat4 global m; int global "
         "i; bool global b; "
         "function @main(void)() { DOT c, m, v\n RET }",
         ztSTATUS_INVALID_DATA, "DOT .* types mat4 and vec4"},
        {"group_size 1 1 1  vec4 global v; vec4 global c; vec3 global l; mat4 global m; int global "
         "i; bool global b; "
         "function @main(void)() { CROSS c, v, v\n RET }",
         ztSTATUS_INVALID_DATA, "CROSS .* types vec4 and vec3"},
        {"group_size 1 1 1  vec4 global v; vec4 global c; vec3 global l; mat4 global m; int global "
         "i; bool global b; "
         "function @main(void)() { ADD b, b, b\n RET }",
         ztSTATUS_INVALID_DATA, "ADD .* makes numbers, .* a bool"},
        {"group_size 1 1 1  vec4 global v; vec4 global c; vec3 global l; mat4 global m; int global "
         "i; bool global b; "
         "function @main(void)() { BITFIND_MSB v, v\n RET }",
         ztSTATUS_INVALID_DATA, "BITFIND_MSB .* makes integers"},
        {"group_size 1 1 1  vec4 global v; vec4 global c; vec3 global l; mat4 global m; int global "
         "i; bool global b; "
         "function @main(void)() { MULHI v, v, v\n RET }",
         ztSTATUS_INVALID_DATA, "MULHI .* makes integers"},
        {"group_size 1 1 1  vec4 global v; vec4 global c; vec3 global l; mat4 global m; int global "
         "i; bool global b; "
         "function @main(void)() { BITINSERT i, v.x, i, i, i\n RET }",
         ztSTATUS_INVALID_DATA, "BITINSERT .* types int and float"},
        {"group_size 1 1 1  vec4 global v; vec4 global c; vec3 global l; mat4 global m; int global "
         "i; bool global b; "
         "function @main(void)() { NORM i, i\n RET }",
         ztSTATUS_INVALID_DATA, "NORM .* makes floats, .* a int"},
        {"group_size 1 1 1  vec4 global v; vec4 global c; vec3 global l; mat4 global m; int global "
         "i; bool global b; "
         "function @main(void)() { IMG_WIDTH i, v\n RET }",
         ztSTATUS_INVALID_DATA, "IMG_WIDTH .* types vec4 and image_2d"},
        {"group_size 1 1 1  vec4 global v; vec4 global c; vec3 global l; mat4 global m; int global "
         "i; bool global b; "
         "function @main(void)() { I2I i, i, i\n RET }",
         ztSTATUS_INVALID_DATA, "I2I .* number of a type"},
        {"group_size 1 1 1  vec4 global v; vec4 global c; vec3 global l; mat4 global m; int global "
         "i; bool global b; "
         "function @main(void)() { ATTR_LD c, v, 0, 0\n RET }",
         ztSTATUS_INVALID_DATA, "ATTR_LD .* compute stage, which reaches no other"},
        {"group_size 1 1 1  vec4 global v; vec4 global c; vec3 global l; mat4 global m; int global "
         "i; bool global b; "
         "function @main(void)() { MOV i.sat, i\n RET }",
         ztSTATUS_INVALID_DATA, "MOV .* modifier 1 for a result"},
        {"group_size 1 1 1  vec4 global v; vec4 global c; vec3 global l; mat4 global m; int global "
         "i; bool global b; "
         "function @main(void)() { MOV v, c.x3\n RET }",
         ztSTATUS_INVALID_DATA, "MOV .* modifier 4 for a source"},
        {"group_size 1 1 1  vec4 global v; vec4 global c; vec3 global l; mat4 global m; int global "
         "i; bool global b; "
         "function @main(void)() { MOV v, c[i.x]\n RET }",
         ztSTATUS_INVALID_DATA, "index of 'c', which is no array"},
        {"group_size 1 1 1  vec4 global v; vec4 global c; vec3 global l; mat4 global m; int global "
         "i; bool global b; "
         "function @main(void)() { MOV v, m[i.y]\n RET }",
         ztSTATUS_INVALID_DATA, "index of 'm' in a channel"},
        {"group_size 1 1 1  vec8 global w; vec4 global v; int global i; "
         "function @main(void)() { MOV v, w[i.x]\n RET }",
         ztSTATUS_OK, ""},
        {"group_size 1 1 1  struct S { vec4[4] a; } struct S buffer layout(std430 set=0 binding=3) "
         "s; vec4 global v; int global i; "
         "function @main(void)() { LOAD v, uvec2 s[i.x], 0u\n RET }",
         ztSTATUS_INVALID_DATA, "LOAD .* index of 's', which is no array"},
        {"group_size 1 1 1  vec4 global v; vec4 global c; vec3 global l; mat4 global m; int global "
         "i; bool global b; "
         "function @main(void)() { LDARR v, c, i\n RET }",
         ztSTATUS_INVALID_DATA, "LDARR .* takes for an array 'c'"},
        {"group_size 1 1 1  vec4 global v; vec4[4] global list; "
         "function @main(void)() { LDARR v, 3, list\n RET }",
         ztSTATUS_INVALID_DATA, "LDARR .* takes for an index 'list'"},
        {"group_size 1 1 1  vec4 global v; vec4 global c; vec3 global l; mat4 global m; int global "
         "i; bool global b; "
         "function @main(void)() { STARR c, i, v\n RET }",
         ztSTATUS_INVALID_DATA, "STARR .* takes for an array 'c'"},
        {"group_size 1 1 1  sampler2D uniform layout(set=0 binding=3) s; vec4 global c; vec4 "
         "global v; vec2 global p; "
         "function @main(void)() { TEXLD c, s, p, [lod, v]\n RET }",
         ztSTATUS_INVALID_DATA, "level or sample of TEXLD .* type vec4, and must be float"},
        {"group_size 1 1 1  sampler2D uniform layout(set=0 binding=3) s; vec4 global c; vec4 "
         "global v; vec2 global p; "
         "function @main(void)() { TEXLD c, s, p, [dpdx, 1.0] [dpdy, 1.0]\n RET }",
         ztSTATUS_INVALID_DATA, "gradient in x of TEXLD .* type float, and must be vec2"},
        {"group_size 1 1 1  sampler2D uniform layout(set=0 binding=3) s; vec4 global c; vec4 "
         "global v; vec2 global p; "
         "function @main(void)() { TEXLD c, s, p, [fetchms, 1]\n RET }",
         ztSTATUS_INVALID_DATA, "TEXLD .* types sampler2D and sampler_2d_ms"},
        {"group_size 1 1 1  sampler_2d_ms uniform layout(set=0 binding=3) s; vec4 global c; "
         "function @main(void)() { TEXLD c, s, ivec2(1, 2), [lod, 1]\n RET }",
         ztSTATUS_INVALID_DATA, "TEXLD .* no sample, which NUR_Operand_SetTexldFetchMS gives"},
        {"group_size 1 1 1  sampler2D uniform layout(set=0 binding=3) s; vec4 global c; vec4 "
         "global v; vec2 global p; "
         "function @main(void)() { TEXLD c, s, p, [gather_refZ, 1.0]\n RET }",
         ztSTATUS_INVALID_DATA, "TEXLD .* only TEXLDPCF"},
        {"group_size 1 1 1  sampler2D uniform layout(set=0 binding=3) s; vec4 global c; vec4 "
         "global v; vec2 global p; "
         "function @main(void)() { TEXLD c, s, [lod, 1.0]\n RET }",
         ztSTATUS_INVALID_DATA, "TEXLD .* no value in a source, but modifiers"},
        {"group_size 1 1 1  vec3 global v; float global c; "
         "function @main(void)() { DP4 c, v, v\n RET }",
         ztSTATUS_INVALID_DATA, "DP4 .* types vec4 and vec3"},
        {"group_size 1 1 1  vec4[4] global a; vec4 global v; int global i; "
         "function @main(void)() { LDARR v, i, a\n RET }",
         ztSTATUS_INVALID_DATA, "LDARR .* takes for an index 'a'"},
        {"group_size 1 1 1  vec4[4] global a; vec4 global v; int global i; "
         "function @main(void)() { STARR a, v, i\n RET }",
         ztSTATUS_INVALID_DATA, "STARR .* takes for an index 'v'"},
        {"group_size 1 1 1  vec4[4] global a; vec4 global v; float global f; "
         "function @main(void)() { MOV v, a[f.x]\n RET }",
         ztSTATUS_INVALID_DATA, "MOV .* index of 'a' that is no integer"},
        {"group_size 1 1 1  vec4[4] global a; vec4 global v; "
         "function @main(void)() { MOV v, a[a.x]\n RET }",
         ztSTATUS_INVALID_DATA, "MOV .* index of 'a' that is no integer"},
        {"group_size 1 1 1  vec4[4] global a; int[2] global i; vec4 global v; "
         "function @main(void)() { MOV i[0], 1\n MOV v, a[i.x]\n RET }",
         ztSTATUS_OK, ""},
        {"group_size 1 1 1  sampler2D uniform layout(set=0 binding=3) s; vec4 global v; "
         "function @main(void)() { TEXLD_GATHER v, s, v.xy, 1\n RET }",
         ztSTATUS_INVALID_DATA, "TEXLD_GATHER .* have TEXLD and NUR_Operand_SetTexldGatherComp"},
        {"group_size 1 1 1  sampler_cube_array_shadow uniform layout(set=0 binding=3) s; "
         "vec4 global v; function @main(void)() { TEXLDPCF v, s, v, [gather_comp, 0]\n RET }",
         ztSTATUS_INVALID_DATA, "TEXLDPCF .* types sampler_cube_array_shadow and vec4"},
        {"group_size 1 1 1  vec4 global v; function @main(void)() { LOOP\n RET }",
         ztSTATUS_INVALID_DATA, "LOOP .* have LABEL, JMP and JMPC"},
        {"group_size 1 1 1  vec4[4] global a; vec4 global v; "
         "function @main(void)() { MOV a, v\n RET }",
         ztSTATUS_INVALID_DATA, "MOV .* fills an array .* than there is in 'v'"},
        {"group_size 1 1 1  vec4[4] global a; vec4[2] global b; "
         "function @main(void)() { MOV a, b\n RET }",
         ztSTATUS_INVALID_DATA, "MOV .* fills an array .* than there is in 'b'"},
        {"group_size 1 1 1  vec4[4] global a; vec4[4] global b; "
         "function @main(void)() { MOV a, b\n RET }",
         ztSTATUS_OK, ""},
        {"group_size 1 1 1  uint buffer shared s size 16; uint global c; "
         "function @main(void)() { ATOMCMPXCHG c, s, 4u, 1u\n RET }",
         ztSTATUS_INVALID_DATA, "ATOMCMPXCHG .* types uvec2 and uint"},
        // Nobody calls it.
        {"group_size 1 1 1  function @f(void)() { CALL @f\n RET } function @main(void)() { RET }",
         ztSTATUS_OK, ""},
    };
    // The rows are taken by reference and run in order, with nothing shared between them but the
    // table.
    for (const auto& [code, status, reason] : stages) {
        Request request;
        // Kept in a variable beside the request, which goes on owning its fragment shader. The
        // layout also stays that of the fragment shader, a uniform buffer at binding 3. The rows
        // that are to pass declare nothing with a binding, so they have no quarrel with it.
        const ShaderPtr compute = readShader("VK:compute\n" + std::string(code));
        // Only param learns of the shader. request.inst() and request.symbol() would still look
        // into the fragment shader.
        request.param.shader = compute.get();
        TZC_SHADER_EXECUTABLE_PROFILE sep;
        EXPECT_EQ(tzcInitializeSEP(&sep), ztSTATUS_OK);
        // The code serves as the trace here, since several rows expect the same words.
        SCOPED_TRACE(code);
        EXPECT_EQ(faultOfReport(request.compile(status, &sep), status, reason), "");
        EXPECT_EQ(tzcFinalizeSEP(&sep), ztSTATUS_OK);
    }
}

// `f` calls itself, and reads `v` behind the call after having written it before. Whoever follows
// the code through the circle may think that a variable is read unwritten. The test wants one
// message, that of the recursion, and no second one about `v` or `i`.
TEST(Mistakes, WhatRecursionReadsIsNotSaidToBeUnwritten) {
    Request request;
    // Level 2 marks a shader that comes expanded, in the manner of a client other than Vulkan. The
    // old shader of the request goes away with this assignment, and param.shader must follow.
    request.shader = readShader(R"(ES32:vertex
        level 2
        vec4[8] uniform table;
        vec4 in place;
        vec4 out gl_Position;
        int global i;
        vec4 global v;
        function @f(void)() { CONVERT i, place.x
            MUL v, table[i], place
            CALL @f
            MUL gl_Position, v, place
            RET }
        function @main(void)() { CALL @f
            RET })");
    request.param.shader = request.shader.get();
    request.param.clientApi = NUR_CLIENT_ES32;
    // The layout of Request describes blocks that this shader does not have.
    request.param.resourceLayout = nullptr;
    // MatchesRegex has to cover the whole text. With [^\n]* on both sides and one \n at the end
    // there is room for a single line, so a second message would fail the test.
    EXPECT_THAT(request.compile(ztSTATUS_INVALID_DATA),
                testing::MatchesRegex("[^\n]*'f' of the vertex stage calls itself[^\n]*\n"));
}

// Each has one instruction whose operands do not suit it, or suit it just so.
TEST(Mistakes, OfOperandsAreNamed) {
    // One instruction per row, set into a shader that has something of each kind: a buffer,
    // textures, an image, a table of constants and variables of several types. Rows that pass mark
    // the borders, as `pair.y`, one uint, is good for an offset, and `pair`, two of them, is not.
    const struct {
        // Stands in the middle of main. A row with a jump brings the LABEL along in the same
        // string.
        const char* code;
        // Decides the expected status too: an empty one means that the row has to compile.
        const char* reason;  // empty for none
    } cases[] = {
        {"CSELECT.nz v, i, v, 0.0", ""},
        {"CSELECT.nz v, i", "CSELECT .* no source 1"},
        {"MOV v, vec4 b", "MOV .* LOAD must get it, from 'b'"},
        {"ATOMADD_L u, b, 0u, 1u", "ATOMADD_L .* chip's own memory, where there is no 'b'"},
        {"STORE_L u, b, 0u, 1u", "STORE_L .* chip's own memory"},
        {"LOAD v, table, 0u", "LOAD .* for an address all of 'table'"},
        {"LOAD v, uint table, 0u", "LOAD .* for an address the constants of 'table'"},
        {"LOAD v, b, pair", "'pair' for an address, .* uvec2 and must be uint"},
        {"LOAD v, b, pair.y", ""},
        {"STORE v, b, 0u, table", "STORE .* one value from all of 'table'"},
        {"STORE u, b, 0u, img", "STORE .* from the texture 'img'"},
        {"ATOMADD u, b, 0u, table", "ATOMADD .* one value from all of 'table'"},
        {"CMOV.nz v, table, 0, v", "CMOV .* one value from all of 'table'"},
        {"LDARR v, table, 0", ""},
        {"ATOMADD u, b, 0u, pair", "ATOMADD .* types uint and uvec2"},
        {"ATOMADD b, b, 0u, 1u", "ATOMADD .* writes to 'b'"},
        {"ATOMADD uvec2 pair, b, 0u, pair", "ATOMADD .* types uint and uvec2"},
        {"TEXLD_U v, texels, i", ""},
        {"TEXLD v, plane, cube", "TEXLD .* a value from the texture 'cube'"},
        {"TEXLD v, plane, table", "TEXLD .* one value from all of 'table'"},
        {"TEXLD v, plane, v.xy, [lod, cube]", "TEXLD .* a value from the texture 'cube'"},
        {"TEXLD v, plane, v.xy, [offset, b]", "TEXLD .* must get it, from 'b'"},
        {"TEXLDL v, plane, v.xy, plane", "TEXLDL .* a value from the texture 'plane'"},
        {"INTRINSIC v.xy, image_query_lod, [plane, cube]", "image_query_lod .* texture 'cube'"},
        {"INTRINSIC i, image_query_levels, [b]", "image_query_levels .* texture or an image 'b'"},
        {"IMG_STORE v, img, ivec2 pair, plane", "IMG_STORE .* a value from the texture 'plane'"},
        {"IMG_STORE v, img, ivec2 pair, b", "IMG_STORE .* must get it, from 'b'"},
        {"IMG_LOAD v, img, table, 0", "IMG_LOAD .* one value from all of 'table'"},
        {"LOAD v, b, plane", "LOAD .* a value from the texture 'plane'"},
        {"DP3 v, plane, v", "DP3 .* a value from the texture 'plane'"},
        {"DOT v, v, b", "DOT .* must get it, from 'b'"},
        {"INTRINSIC v.xyz, cross, [v.xyz, img]", "cross .* a value from the texture 'img'"},
        {"ANY i, plane", "ANY .* a value from the texture 'plane'"},
        {"ALL i, table", "ALL .* one value from all of 'table'"},
        {"STARR two, plane, v", "STARR .* for an index 'plane'"},
        {"TEXLD v, texels, i", "TEXLD .* samplerBuffer, whose texels TEXLD_U reads"},
        {"IMG_LOAD v, img, ivec2 pair, 0", ""},
        {"IMG_LOAD v, img.xxxx, ivec2 pair, 0", "IMG_LOAD .* all that describes 'img'"},
        {"CROSS v.xyz, v.xyz, v.zyx", ""},
        {"CROSS vec4 v.xyz, v.xyz, v.zyx", ""},
        {"CONVERT v.x, uvec2 b.yyyy", ""},
        {"CROSS vec3 v.xyz, v.xyz, vec2 v.xy", "CROSS .* types vec3 and vec2"},
        {"GET_SAMPLER_LBS i, plane, 0", ""},
        {"GET_SAMPLER_LBS i, plane, 1", "GET_SAMPLER_LBS .* index 1 for 'plane', .* no array"},
        {"IMG_WIDTH i, plane", "IMG_WIDTH .* where GET_SAMPLER_LBS asks the texture 'plane'"},
        {"TEXLD_U v, plane, ivec2 pair, [lod, i]", ""},
        {"TEXLD_U v, plane, ivec2 pair, [lod, v.x]",
         "level or sample of TEXLD_U .* type float, and must be int"},
        {"INTRINSIC i, madsat, [i, i, i]", ""},
        {"INTRINSIC v, madsat, [v, v, v]", "madsat .* makes integers"},
        {"CONV v, i, 2", ""},
        {"CONV v, i, 4", "CONV .* chip's number of a type .* CONVERT needs none"},
        {"INTRINSIC i, pow, [i, i]", "pow .* makes floats"},
        {"INTRINSIC v.xyz, cross, [v.xyz, v.zyx]", ""},
        {"INTRINSIC vec3 v.xyz, cross, [v.xyz, vec2 v.xy]", "cross .* types vec3 and vec2"},
        {"INTRINSIC vec3 v.xyz, cross, [v.x, v.xyz]", "cross .* types vec3 and float"},
        {"INTRINSIC i, findlsb, [i]", ""},
        {"INTRINSIC v, findlsb, [v]", "findlsb .* makes integers"},
        {"LOAD v, b.y, 0u", "LOAD .* for an address the size, which is in y, of 'b'"},
        {"ADDSAT v, v, v", "ADDSAT .* makes integers"},
        {"SINPI i, i", "SINPI .* makes floats"},
        {"DOT u, pair, pair", "DOT .* types float and uvec2"},
        {"GETEXP i, v.x", ""},
        {"GETEXP i, i", "GETEXP .* types int and float"},
        {"IMG_WIDTH i, img", ""},
        {"IMG_WIDTH v.x, img", "IMG_WIDTH .* types float and int"},
        {"IMG_WIDTH i, b", "IMG_WIDTH .* for a texture or an image 'b'"},
        {"INTRINSIC i, image_query_levels, [plane]", ""},
        {"INTRINSIC v.x, image_query_levels, [plane]", "image_query_levels .* types float and int"},
        {"INTRINSIC i, image_query_levels, [v]", "image_query_levels .* vec4 and sampler2D"},
        {"INTRINSIC pair, image_query_lod, [plane, v.xy]", "image_query_lod .* uvec2 and float"},
        {"INTRINSIC v.xy, image_query_lod, [plane, v.x]", "image_query_lod .* sampler2D and float"},
        {"INTRINSIC v.xy, image_query_lod, [plane, pair]",
         "image_query_lod .* sampler2D and uvec2"},
        {"TEXLD v, plane, v.xy, [gather_comp, 1]", ""},
        {"TEXLD v, plane, v.xy, [bias, 1.0] [lod, 1.0]",
         "TEXLD .* both a bias and a level, which exclude each other"},
        {"TEXLD v, samples, ivec2 pair, [fetchms, 1]", ""},
        {"TEXLD v, samples, ivec2 pair, [fetchms, 1.0]", "sample .* type float, and must be int"},
        {"TEXLDPROJ v, cube, v", "TEXLDPROJ .* projects onto a samplerCube"},
        {"TEXLD_U v, cube, ivec3(1, 2, 3)", "TEXLD_U .* the texels of a samplerCube"},
        {"STORE u, b, 0u, b", "STORE .* where LOAD must get it, from 'b'"},
        {"STORE uchar u, b, 0u, u", "STORE .* types uchar and uint"},
        {"LOAD v, b, table", "LOAD .* for an offset all of 'table'"},
        {"ATOMADD u, b, 0u, table", "ATOMADD .* one value from all of 'table'"},
        {"MOV two, 0.5", "MOV .* one value for all of 'two'"},
        {"JMPC.lt on, table, 0.5\n LABEL on:", "JMPC .* one value from all of 'table'"},
        {"JMPC.lt on, b, 5u\n LABEL on:", "JMPC .* where LOAD must get it, from 'b'"},
        {"DP4 v.x, vec4 b, v", "DP4 .* where LOAD must get it, from 'b'"},
        {"TEXLD v, plane, vec2 b", "TEXLD .* where LOAD must get it, from 'b'"},
        {"TEXLD v, plane, v.xy, [lod, 1.0], 1.0", "TEXLD .* a plain value for source 3"},
        {"IMG_WRITE v, img, ivec2 pair, vec4 b", "IMG_WRITE .* must get it, from 'b'"},
        {"LDARR v, table, img", "LDARR .* a value from the texture 'img'"},
        {"STORE v, b, 0u, turn", "STORE .* types vec4 and mat4"},
        {"STORE turn, b{matrix 16}, 0u, v", "STORE .* with more than there is in 'v'"},
        {"FMA i, i, i, i", "FMA .* makes floats"},
        {"TEXLD_U v, samples, ivec2 pair, [fetchms, 1]",
         "TEXLD_U .* the number of a sample, which TEXLD takes"},
        {"TEXLD v, space, v.xyz, [gather_comp, 1]", "TEXLD .* gathers from a sampler3D"},
        {"TEXLD v, cube, v.xyz, [gather_comp, 1]", ""},
        {"TEXLD v, cube, v.xyz, [offset, ivec3(1, 1, 1)]", "TEXLD .* an offset for a samplerCube"},
        {"TEXLD v, cube, v.xyz, [offset, ivec2(1, 1)]", "TEXLD .* an offset for a samplerCube"},
        {"MUL v, turn, v", ""},
        {"MUL turn, turn, 2.0", ""},
        {"MUL v, turn, 2.0", "MUL .* types vec4 and mat4"},
        {"MUL turn, turn, v", "MUL .* a vector of a mat4 and a vec4, and its result is a mat4"},
        {"MUL turn, v, 2.0", "MUL .* a vector of a vec4 and a float, and its result is a mat4"},
        {"BREAK", "BREAK .* ends nothing, as a JMP"},
        {"TRAP", "TRAP .* ends nothing, as a KILL"},
        {"PRAGMA v, v", "PRAGMA .* nothing translates it"},
        {"STORE i.y, b, 0u, i", "STORE .* behind the last one of 'i'"},
        {"STORE v.y, b, 0u, v", ""},
        {"STORE v.sat, b, 0u, v", "STORE .* modifier 1 for a result"},
        {"LDARR v, table, pair.y", ""},
        {"LDARR v, table, pair", "LDARR .* for an index 'pair'"},
    };
    for (const auto& [code, reason] : cases) {
        // Before the row's instruction v, pair, i and turn get values, and behind it i and v are
        // stored, so what a row reads has mostly been written and what it computes has a use. The
        // texts around `code` close over it as it stands, line breaks included.
        const ShaderPtr shader = readShader(std::string(R"(VK:compute
            group_size 1 1 1
            struct S { vec4 a; }
            struct S buffer layout(std430 set=0 binding=0) b;
            samplerBuffer uniform layout(set=0 binding=1) texels;
            image_2d uniform layout(set=0 binding=2) img;
            sampler2D uniform layout(set=0 binding=3) plane;
            sampler3D uniform layout(set=0 binding=4) space;
            samplerCube uniform layout(set=0 binding=5) cube;
            sampler_2d_ms uniform layout(set=0 binding=6) samples;
            mat4 global turn;
            vec4[2] uniform table = { vec4(1.0, 2.0, 3.0, 4.0), vec4(5.0, 6.0, 7.0, 8.0) };
            vec4 global v; uvec2 global pair; int global i; uint global u; vec4[2] global two;
            function @main(void)() {
                MOV v, 0.5
                MOV pair, 1u
                MOV i, 1
                MOV turn, 1.0
                )") + code + "\n STORE u, b, 0u, i\n STORE v, b, 0u, v\n RET }");
        // Lends its chip and parameters. Its own shader is not compiled.
        Request request;
        request.param.shader = shader.get();
        // The shader has seven bindings, 0 to 6, and the layout of the request knows only binding
        // 3. Without a layout nothing is held against it, and the operands alone decide.
        request.param.resourceLayout = nullptr;
        // An empty reason begins with the closing zero, so `*reason` is false for it and the row
        // must end in ztSTATUS_OK. The others end in ztSTATUS_INVALID_DATA without exception,
        // which saves a column.
        const ztSTATUS status = *reason ? ztSTATUS_INVALID_DATA : ztSTATUS_OK;
        SCOPED_TRACE(code);
        // No profile is passed, since the code that comes out is of no interest here.
        EXPECT_EQ(faultOfReport(request.compile(status), status, reason), "");
    }
}

// A front end may hand over functions that another stage calls.
TEST(Mistakes, OfVertexStagesAreNamed) {
    // The rows go through inputs that belong to other stages, opcodes that the vertex stage has no
    // instruction for, and input types that hold no values. The last one has a KILL in a function
    // that nobody calls, and passes, as a function may come along that was meant for another
    // stage.
    const struct {
        // Stands outside of main. Besides inputs it may hold a function, as in the last row.
        const char* declarations;
        // The body of main without its RET, which the loop adds.
        const char* code;
        ztSTATUS status;
        const char* reason;
    } stages[] = {
        {"vec4 in layout(location=0) a;", "MOV gl_Position, a", ztSTATUS_OK, ""},
        {"", "MOV gl_Position, 1.0\n MOV gl_Position.xy, -1", ztSTATUS_OK, "the integer -1 for a"},
        {"float in gl_PointSize;", "MOV gl_Position, gl_PointSize", ztSTATUS_INVALID_DATA,
         "vertex stage has no built-in input 'gl_PointSize'"},
        {"vec4 in gl_LastFragData;", "MOV gl_Position, gl_LastFragData", ztSTATUS_INVALID_DATA,
         "vertex stage has no built-in input 'gl_LastFragData'"},
        {"int in gl_InvocationID;", "CONVERT gl_Position, gl_InvocationID", ztSTATUS_INVALID_DATA,
         "vertex stage has no built-in input 'gl_InvocationID'"},
        {"int in gl_PatchVerticesIn;", "CONVERT gl_Position, gl_PatchVerticesIn",
         ztSTATUS_INVALID_DATA, "vertex stage has no built-in input 'gl_PatchVerticesIn'"},
        {"int in gl_PrimitiveID;", "CONVERT gl_Position, gl_PrimitiveID", ztSTATUS_INVALID_DATA,
         "vertex stage has no built-in input 'gl_PrimitiveID'"},
        {"int in gl_PrimitiveIDIn;", "CONVERT gl_Position, gl_PrimitiveIDIn", ztSTATUS_INVALID_DATA,
         "vertex stage has no built-in input 'gl_PrimitiveIDIn'"},
        {"int in gl_Layer;", "CONVERT gl_Position, gl_Layer", ztSTATUS_INVALID_DATA,
         "vertex stage has no built-in input 'gl_Layer'"},
        {"uint in gl_NumSubgroups;", "CONVERT gl_Position, gl_NumSubgroups", ztSTATUS_INVALID_DATA,
         "vertex stage has no built-in input 'gl_NumSubgroups'"},
        {"vec4 in gl_in.gl_Position;", "MOV gl_Position, gl_in.gl_Position", ztSTATUS_INVALID_DATA,
         "vertex stage has no built-in input 'gl_in.gl_Position'"},
        {"vec4 in a;", "MOV gl_Position, a", ztSTATUS_INVALID_DATA, "'a' .* no location"},
        {"vec4 in layout(location=0) a;", "KILL.lt a.x, 0.0\n MOV gl_Position, a", ztSTATUS_FAILED,
         "no instruction for KILL in the vertex"},
        {"vec4 in layout(location=0) a;", "DSX gl_Position, a", ztSTATUS_FAILED,
         "no instruction for DSX in the vertex"},
        {"sampler2D in layout(location=0) a;", "MOV gl_Position, 1.0", ztSTATUS_INVALID_DATA,
         "'a' .* type sampler2D, of which there are no values"},
        {"image_2d in layout(location=0) a;", "MOV gl_Position, 1.0", ztSTATUS_INVALID_DATA,
         "'a' .* type image_2d, of which there are no values"},
        {"bool in layout(location=0) a;", "MOV gl_Position, 1.0", ztSTATUS_INVALID_DATA,
         "'a' of the vertex stage is a bool"},
        {"vec4 patch in layout(location=0) a;", "MOV gl_Position, a", ztSTATUS_INVALID_DATA,
         "'a' .* NUR_STORAGE_PATCH_IN, which only the tessellation evaluation"},
        {"vec4 in layout(location=0) a; function @unused(void)() { KILL.lt a.x, 0.0\n RET }",
         "MOV gl_Position, a", ztSTATUS_OK, ""},
    };
    for (const auto& [declarations, code, status, reason] : stages) {
        Request request;
        // The output gl_Position is declared for all rows, so a row that wants to read gl_Position
        // as an input must use the name gl_in.gl_Position.
        const ShaderPtr vertex =
            readShader("VK:vertex\nvec4 out gl_Position;\n" + std::string(declarations) +
                       "\nfunction @main(void)() {\n" + code + "\nRET\n}");
        request.param.shader = vertex.get();
        TZC_SHADER_EXECUTABLE_PROFILE sep;
        EXPECT_EQ(tzcInitializeSEP(&sep), ztSTATUS_OK);
        SCOPED_TRACE(code);
        EXPECT_EQ(faultOfReport(request.compile(status, &sep), status, reason), "");
        EXPECT_EQ(tzcFinalizeSEP(&sep), ztSTATUS_OK);
    }
}

// What only fragments have may have been meant for the stage that is built beside this one.
TEST(Mistakes, WarnOfWhatOnlyFragmentsHave) {
    // The fragment stage has levels that are biased, early tests and a rate of samples. A vertex
    // shader that asks for them compiles, but something is said. The first row reads a texture
    // without a bias and shows that this alone is quiet.
    const struct {
        // Runs on the shader after it was read, for what is set by a call.
        // nurShaderSetEarlyFragTest has the right signature itself and needs no lambda.
        void (*change)(NUR_Shader* vertex);
        const char* code;
        // "^$" fits an empty console and nothing else, because ^ and $ stand for the ends of the
        // whole text here. An empty pattern would not do: ContainsRegex finds it in everything.
        const char* words;
    } rows[] = {
        {[](NUR_Shader*) {}, "TEXLD gl_Position, tex, a", "^$"},
        {[](NUR_Shader*) {}, "TEXLD gl_Position, tex, a, [bias, 1.0]", "TEXLD .* has a bias"},
        {nurShaderSetEarlyFragTest, "MOV gl_Position, a.xyxy", "vertex stage has an early test"},
        {[](NUR_Shader* vertex) { nurShaderSetFlag(vertex, NUR_SHADERFLAG_SAMPLE_RATE); },
         "MOV gl_Position, a.xyxy", "vertex stage has NUR_SHADERFLAG_SAMPLE_RATE"},
    };
    for (const auto& [change, code, words] : rows) {
        const ShaderPtr vertex = readShader(
            "VK:vertex\nsampler2D uniform layout(set=0 binding=3) tex; vec2 in layout(location=0) "
            "a;"
            "vec4 out gl_Position; function @main(void)() {\n" +
            std::string(code) + "\nRET\n}");
        // Before the compile, as a front end sets its flags while it builds the shader.
        change(vertex.get());
        Request request;
        request.param.shader = vertex.get();
        // The shader has a texture at binding 3, where Request describes a uniform buffer.
        request.binding.type = TZC_DESCRIPTOR_COMBINED_IMAGE_SAMPLER;
        EXPECT_THAT(request.compile(), testing::ContainsRegex(words)) << code;
    }
}

// A front end may have one swizzle for all.
TEST(Mistakes, WhatIsBehindThePlaceInATextureDoesNotCount) {
    // `place` is a vec3, read as a vec3 through the swizzle xyzw. The w would lie behind its last
    // component, but a vec3 takes three channels, and the fourth is not read. So the compile has
    // to be silent, where a real reading of w would be refused.
    const ShaderPtr fragment = readShader(R"(VK:fragment
        sampler_2d_array uniform layout(set=0 binding=3) pictures;
        vec3 in layout(location=0) given;
        vec4 out layout(location=0) color;
        vec3 global place;
        function @main(void)() {
            MUL place, given, 2.0
            TEXLD color, pictures, vec3 place.xyzw, [lod, 0.0]
            RET
        })");
    Request request;
    request.param.shader = fragment.get();
    request.binding.type = TZC_DESCRIPTOR_COMBINED_IMAGE_SAMPLER;
    TZC_SHADER_EXECUTABLE_PROFILE sep;
    EXPECT_EQ(tzcInitializeSEP(&sep), ztSTATUS_OK);
    // The whole console must be empty, which is stronger than the absence of one message.
    EXPECT_EQ(request.compile(ztSTATUS_OK, &sep), "");
    EXPECT_EQ(tzcFinalizeSEP(&sep), ztSTATUS_OK);
}

// A link says so too, and of tessellation more: it knows both stages.
TEST(Mistakes, OfStagesThatAreCompiledAloneAreNamed) {
    // Parts from which the rows put their shaders together. This one leaves main open, so that a
    // row can write gl_TessLevelOuter[1] or leave it out, and then close with RET.
    const std::string control =
        "int in gl_InvocationID; vec4 out per_vertex layout(location=0) corner;"
        "float[4] patch out gl_TessLevelOuter; float[2] patch out gl_TessLevelInner;"
        "function @main(void)() {\nATTR_ST corner, gl_InvocationID, 0, vec4(1.0, 1.0, 1.0, 1.0)\n"
        "MOV gl_TessLevelOuter[0], 1.0\n";
    // Complete as it is, unlike the control stage. The rows vary the lines before it.
    const std::string evaluation =
        "vec4 out gl_Position; function @main(void)() {\n"
        "MOV gl_Position, 1.0\nRET\n}";
    // Reads the third coordinate of the patch. Triangles have one, and with quads it is 0, for
    // which the compile succeeds with a warning.
    const std::string thirdCoordinate =
        "vec3 in gl_TessCoord; vec4 out gl_Position; function @main(void)() {\n"
        "MOV gl_Position, float gl_TessCoord.zzzz\nRET\n}";
    // Ends behind the EMIT0 with main still open, so a row can go on and write gl_Position once
    // more, when no vertex will take it any longer.
    const std::string geometry =
        "vec4 out gl_Position; function @main(void)() {\n"
        "MOV gl_Position, 1.0\nEMIT0\n";
    // Emits one vertex a round. i starts at 0 and goes up before the test, so the number that a
    // row appends is the number of vertices. With 3 the rounds have i = 0, 1 and 2, and then 3 < 3
    // fails. 4 is one more than max_vertices allows, and 2 are too few for a triangle.
    const std::string loop =
        "vec4 out gl_Position; int global i; function @main(void)() {\nMOV i, 0\nLABEL on:\n"
        "CONVERT gl_Position, i\nEMIT0\nADD i, i, 1\nJMPC.lt on, i, ";
    const struct {
        std::string text;
        ztSTATUS status;
        // A pattern for the console, where "^$" demands silence. Square brackets would be special
        // in it, so gl_TessLevelOuter.1. writes dots for them.
        const char* words;
    } rows[] = {
        {"TC\ninput_vertices 3\noutput_vertices 3\n" + control +
             "MOV gl_TessLevelOuter[1], 1.0\nRET\n}",
         ztSTATUS_OK, "^$"},
        {"TC\ninput_vertices 3\noutput_vertices 3\n" + control + "RET\n}", ztSTATUS_OK,
         "never writes gl_TessLevelOuter.1., which"},
        {"TC\ninput_vertices 3\n" + control + "RET\n}", ztSTATUS_INVALID_DATA,
         "says no number of vertices"},
        {"TC\noutput_vertices 3\n" + control + "MOV gl_TessLevelOuter[1], 1.0\nRET\n}", ztSTATUS_OK,
         "nurShaderSetInputVertexCount has not said .* patches of 3"},
        {"TC\ninput_vertices 3\noutput_vertices 3\nvec4 global t; vec4 in per_vertex "
         "layout(location=0) given;" +
             control + "ATTR_LD t, given, 3, 0\nMOV gl_TessLevelOuter[1], t.x\nRET\n}",
         ztSTATUS_OK, "reads vertex 3, of which there are 3, and gets 0"},
        {"TE\ninput_vertices 3\ntess quads\n" + evaluation, ztSTATUS_OK, "^$"},
        {"TE\ninput_vertices 3\ntess triangles\n" + thirdCoordinate, ztSTATUS_OK, "^$"},
        {"TE\ninput_vertices 3\ntess quads\n" + thirdCoordinate, ztSTATUS_OK,
         "reads gl_TessCoord.z, which is 0 for all but triangles"},
        {"TE\ntess quads\n" + evaluation, ztSTATUS_OK, "does not know how many vertices a patch"},
        {"fragment\nvec4 out layout(location=0) color; function @main(void)() { RET }", ztSTATUS_OK,
         "never writes its output 'color'"},
        {"geometry\ngeometry invocations 1 max_vertices 1 in 0 out 0\n" + geometry + "RET\n}",
         ztSTATUS_OK, "^$"},
        {"geometry\ngeometry invocations 0 max_vertices 1 in 0 out 0\n" + geometry + "RET\n}",
         ztSTATUS_INVALID_DATA, "never runs"},
        {"geometry\ngeometry invocations 1 max_vertices 0 in 0 out 0\n" + geometry + "RET\n}",
         ztSTATUS_OK, "may emit no vertex"},
        {"geometry\ngeometry invocations 1 max_vertices 1 in 0 out 0\n" + geometry +
             "MOV gl_Position, 2.0\nRET\n}",
         ztSTATUS_OK, "writes 'gl_Position' behind its last EMIT0"},
        {"geometry\ngeometry invocations 1 max_vertices 3 in 0 out 6\n" + loop + "3\nRET\n}",
         ztSTATUS_OK, "^$"},
        {"geometry\ngeometry invocations 1 max_vertices 3 in 0 out 6\n" + loop + "4\nRET\n}",
         ztSTATUS_OK, "emits 4 vertices, and may emit 3"},
        {"geometry\ngeometry invocations 1 max_vertices 3 in 0 out 6\n" + loop + "2\nRET\n}",
         ztSTATUS_OK, "ends a strip of 2 vertices, which gives no triangle"},
    };
    for (const auto& [text, status, words] : rows) {
        // The text begins with the name of the stage, which has to follow "VK:" directly.
        const ShaderPtr shader = readShader("VK:" + text);
        Request request;
        request.param.shader = shader.get();
        TZC_SHADER_EXECUTABLE_PROFILE sep;
        EXPECT_EQ(tzcInitializeSEP(&sep), ztSTATUS_OK);
        // Looks at one message only and lets others pass, except in the rows with "^$".
        EXPECT_THAT(request.compile(status, &sep), testing::ContainsRegex(words)) << text;
        EXPECT_EQ(tzcFinalizeSEP(&sep), ztSTATUS_OK);
    }
}

// Their code is asked for levels and coordinates before all else.
TEST(Mistakes, ATessellationStageWithTooManySourcesIsNamed) {
    // One control and one evaluation stage. What these stages say about levels and coordinates is
    // looked up early in the compile, and this must not come before the check of the instructions.
    for (const char* layout : {"TC\ninput_vertices 3\noutput_vertices 3", "TE\ntess quads"}) {
        const ShaderPtr shader = readShader("VK:" + std::string(layout) +
                                            "\nvec4 global v;\n"
                                            "function @main(void)() { MOV v, 0.5\nRET }");
        Request request;
        request.param.shader = shader.get();
        // An instruction has room for 5 sources, as the message in AreNamed says. Whoever trusts a
        // count of 7 and walks through the sources reads behind them, so the count has to be
        // refused before the first walk.
        Request::inst(NUR_OP_MOV, shader.get())->srcCount = 7;
        EXPECT_THAT(request.compile(ztSTATUS_INVALID_DATA), testing::HasSubstr("a srcCount of 7"));
    }
}

// The type of a struct tells no channels, so a front end that goes by the type writes none.
TEST(Mistakes, AWholeStructNeedsNoWriteEnable) {
    // Copies a whole struct from one variable to another with an empty write enable. For a vector
    // this is refused, as the row "MAD .* no write enable" of AreNamed shows.
    Request request;
    const ShaderPtr shader = readShader(R"(VK:fragment
        struct S { vec4 a; vec2 b; }
        struct S global s; struct S global copy;
        vec4 out layout(location=0) color;
        function @main(void)() {
            MOV vec4 s[0], 0.5
            MOV vec2 s[1], 1.0
            MOV copy, s
            MOV color, vec4 copy[0]
            RET
        })");
    request.param.shader = shader.get();
    // Clears the write enable where the type of the destination is not a built-in one. That hits
    // `MOV copy, s` alone: the MOVs into s[0] and s[1] have the types vec4 and vec2, and the last
    // has a vec4.
    for (NUR_Inst* inst : tzc::instsOf(shader->mainFunction))
        if (inst->dest && !tzc::isBuiltinType(inst->dest->typeId)) inst->dest->swizzle = 0;
    // Not even a warning may come of it.
    EXPECT_EQ(request.compile(), "");
}

// A field is made in two steps: NUR_Shader_AddFieldSymbol gives it a symbol, and NUR_Type_AddField
// puts it into its struct. The test leaves out the second and then sets offsets and strides, which
// have no meaning yet.
TEST(Mistakes, AFieldNeedsItsStructFirst) {
    const ShaderPtr shader = readShader("VK:vertex\nstruct S { vec4 a; }");
    // The search for the struct starts at the type float and goes up by one id at a time until a
    // struct comes. It ends because the text above declares one. Without `struct S` it would run
    // off the table.
    uint32_t nameId, id, structId = NUR_TYPE_FLOAT;
    while (tzc::typeAt(shader.get(), structId)->kind != NUR_TYPEKIND_STRUCT) ++structId;
    ASSERT_EQ(NUR_Shader_AddString(shader.get(), "b", &nameId), TZC_OK);
    // Names the struct S, but S does not list the new field after this.
    ASSERT_EQ(
        NUR_Shader_AddFieldSymbol(shader.get(), nameId, tzc::typeAt(shader.get(), NUR_TYPE_FLOAT),
                                  tzc::typeAt(shader.get(), structId), NUR_STORAGE_NONE, &id),
        TZC_OK);
    hepTestCaptureConsole();
    // Gives nullptr to say that nothing was set, and the console tells why.
    EXPECT_EQ(NUR_Symbol_SetFieldOffsets(tzc::symbolAt(shader.get(), id), 16, 1), nullptr);
    EXPECT_THAT(hepTestTakeConsole(), testing::ContainsRegex("'b' .* NUR_Type_AddField"));
    hepTestCaptureConsole();
    // Has no result to look at, so the message is the one sign that the call did nothing.
    nurFieldSetStrides(tzc::symbolAt(shader.get(), id), 16, -1);
    EXPECT_THAT(hepTestTakeConsole(), testing::ContainsRegex("'b' .* NUR_Type_AddField"));
}

// Who adds the same variable again may only look for it.
TEST(Mistakes, NamesThatAreTakenAreNamed) {
    // Adds things under names that exist, and looks both at the error and at the words. A second
    // `tint` of the same type and class gives the error in silence, as some front ends use the
    // call for a search. A different type or class means two variables under one name, and that is
    // said.
    Request request;
    NUR_Shader* shader = request.shader.get();
    // Tries to add `tint`, a global vec4 in the shader of Request. Type and class are what the
    // three calls vary. The id is thrown away.
    const auto add = [shader](uint32_t typeId, uint32_t storageClass) {
        uint32_t id;
        return NUR_Shader_AddSymbolWithName(shader, NUR_SYM_VARIABLE, "tint",
                                            tzc::typeAt(shader, typeId), storageClass, &id);
    };
    hepTestCaptureConsole();
    // Equal in every respect to the variable that exists.
    EXPECT_EQ(add(NUR_TYPE_FLOAT_X4, NUR_STORAGE_GLOBAL), TZC_ERR_ALREADY_PRESENT);
    EXPECT_EQ(hepTestTakeConsole(), "");
    hepTestCaptureConsole();
    // Only the storage class differs, which is enough for another variable.
    EXPECT_EQ(add(NUR_TYPE_FLOAT_X4, NUR_STORAGE_IN), TZC_ERR_ALREADY_PRESENT);
    EXPECT_THAT(hepTestTakeConsole(), testing::HasSubstr("has another variable 'tint'"));
    hepTestCaptureConsole();
    // Now the class fits again and the type does not.
    EXPECT_EQ(add(NUR_TYPE_INT, NUR_STORAGE_GLOBAL), TZC_ERR_ALREADY_PRESENT);
    EXPECT_THAT(hepTestTakeConsole(), testing::HasSubstr("has another variable 'tint'"));
    hepTestCaptureConsole();
    NUR_Function* second;
    // For functions there is no silent case here: a second `main` is told at once.
    EXPECT_EQ(NUR_Shader_AddFunction(shader, 0, "main", NUR_TYPE_VOID, &second),
              TZC_ERR_ALREADY_PRESENT);
    EXPECT_THAT(hepTestTakeConsole(), testing::HasSubstr("has another function 'main'"));

    const auto addPosition = [shader](uint32_t storageClass) {
        uint32_t id;
        return NUR_Shader_AddSymbolWithName(shader, NUR_SYM_VARIABLE, "gl_Position",
                                            tzc::typeAt(shader, NUR_TYPE_FLOAT_X4), storageClass,
                                            &id);
    };
    // The fragment shader of Request has no gl_Position yet, so the first one goes in.
    EXPECT_EQ(addPosition(NUR_STORAGE_IN), TZC_OK);
    hepTestCaptureConsole();
    // With the name taken by an input, the output of that name is refused. The message tells a way
    // out: an input of that meaning can be called gl_in.gl_Position, and then the two do not meet.
    EXPECT_EQ(addPosition(NUR_STORAGE_OUT), TZC_ERR_ALREADY_PRESENT);
    EXPECT_THAT(hepTestTakeConsole(), testing::HasSubstr("input is called gl_in.gl_Position"));

    uint32_t nameId, id;
    ASSERT_EQ(NUR_Shader_AddString(shader, "tint", &nameId), TZC_OK);
    // The struct Surface, in which `tint` is a member. The members of a struct have names of their
    // own, so the global `tint` does not stand in the way, but a second member does.
    const uint32_t structId = request.symbol("surface")->typeId;
    hepTestCaptureConsole();
    // The error is that of a name which is taken, and `id` is used by the call after it. So the
    // refused call has to fill it in.
    EXPECT_EQ(NUR_Shader_AddFieldSymbol(shader, nameId, tzc::typeAt(shader, NUR_TYPE_FLOAT),
                                        tzc::typeAt(shader, structId), NUR_STORAGE_NONE, &id),
              TZC_ERR_ALREADY_PRESENT);
    EXPECT_THAT(hepTestTakeConsole(),
                testing::ContainsRegex("struct 'Surface' .* has a member 'tint'"));
    hepTestCaptureConsole();
    // Putting the member into its struct a second time gives the same error as making a second
    // symbol for it.
    EXPECT_EQ(NUR_Type_AddField(shader, tzc::typeAt(shader, structId), id),
              TZC_ERR_ALREADY_PRESENT);
    EXPECT_THAT(hepTestTakeConsole(), testing::HasSubstr("has a member 'tint'"));
}

TEST(Mistakes, OperandsOfNoTypeAreNamed) {
    // The type of an operand is spoiled in five places, with three types each. Destinations are
    // one kind of place, an argument within the list of an INTRINSIC the other, which a check of
    // the plain sources would pass by.
    const auto destOf = [](NUR_Inst* inst) { return inst->dest; };
    // An INTRINSIC has its function in source 0 and the list of arguments in source 1. The shader
    // below calls max with two arguments, so there is an args[1].
    const auto secondArgumentOf = [](NUR_Inst* inst) { return inst->src[1]->parameters->args[1]; };
    const struct {
        uint32_t opcode;
        // Gives the operand to be spoiled, once the instruction with this opcode has been found.
        NUR_Operand* (*operandOf)(NUR_Inst*);
    } kOperands[] = {{NUR_OP_ADD, destOf},
                     {NUR_OP_TEXLD, destOf},
                     {NUR_OP_INTRINSIC, destOf},
                     {NUR_OP_INTRINSIC, secondArgumentOf},
                     {NUR_OP_LDARR, destOf}};
    for (const auto& [opcode, operandOf] : kOperands) {
        // Has one instruction for each opcode of the table. The operands have fitting types, so
        // the one that is spoiled is alone with its fault.
        const ShaderPtr shader = readShader(R"(VK:fragment
            sampler2D uniform layout(set=0 binding=3) tex;
            vec4 in layout(location=0) a; vec4 out layout(location=0) color; vec4[2] global list;
            function @main(void)() {
                MOV       list[0], a
                ADD       color, a, a
                TEXLD     color, tex, a.xy
                INTRINSIC color, max, [a, a]
                LDARR     color, list, 0
                RET
            })");
        // The same shader is used for all three types, one compile after the other. An id that
        // stands for no type at all makes a bad argument. The other two do exist, but there are no
        // values of them, and that makes bad data.
        for (const auto& [typeId, status, reason] :
             {std::tuple(99999u, ztSTATUS_INVALID_ARGUMENT, "no type with the id 99999"),
              {NUR_TYPE_UNKNOWN, ztSTATUS_INVALID_DATA, "with the type __unknown, of which"},
              {NUR_TYPE_SAMPLER_2D, ztSTATUS_INVALID_DATA, "with the type sampler2D, of which"}}) {
            // Overwrites the type of the round before, so a refused compile has to leave the
            // instruction where it was.
            operandOf(Request::inst(opcode, shader.get()))->typeId = typeId;
            Request request;
            request.param.shader = shader.get();
            // The texture at binding 3 would not suit the uniform buffer in the layout.
            request.param.resourceLayout = nullptr;
            EXPECT_THAT(request.compile(status), testing::HasSubstr(reason));
        }
    }
}

TEST(Mistakes, OperandsOfAnotherShaderAreNamed) {
    // Both are built from the same text, so each has a symbol `a`, and their ids give nothing
    // away. `other` is declared first and therefore lives longer than `request`, which points into
    // it.
    Request other, request;
    // Writes the pointer by hand. NUR_Operand_SetSymbol would look an id up in the shader it is
    // given, and could not bring about this mixture.
    request.inst(NUR_OP_ADD)->src[0]->symbol = other.symbol("a");
    EXPECT_EQ(faultOfReport(request.compile(ztSTATUS_INVALID_DATA), ztSTATUS_INVALID_DATA,
                            "ADD .* names 'a' of another shader"),
              "");
}

// What a call gives back may be read behind it.
TEST(Mistakes, VariablesOfAnotherFunctionAreNamed) {
    // The same shader is tried with a parameter that only goes in and with one that comes out.
    // What goes in belongs to the function. What comes out has a value for the caller.
    for (const uint32_t storage : {NUR_STORAGE_INPARM, NUR_STORAGE_OUTPARM}) {
        const ShaderPtr shader = readShader(R"(VK:fragment
            vec4 in layout(location=0) v;
            vec4 out layout(location=0) color;
            function @f(void)(vec4 outparm a) { MOV a, v
                RET }
            function @main(void)() { ADD color, v, v
                RET })");
        Request request;
        request.param.shader = shader.get();
        NUR_Function* function;
        ASSERT_EQ(NUR_Shader_FindFunctionByName(shader.get(), "f", &function), TZC_OK);
        // Parameters are counted per function. This is the id of `a`, the one parameter of `f`.
        const uint32_t id = function->parameters.ids[0];
        // The text says outparm for both rounds, and the class is set here, so nothing but the
        // class differs between them.
        NUR_Function_GetSymFromId(function, id)->storageClass = storage;
        // `f` is passed as the function and not main, since the id has to be looked up among the
        // symbols of `f`. The ADD stands in main.
        NUR_Operand_SetSymbol(request.inst(NUR_OP_ADD, shader.get())->src[1], function, id);
        // The pattern in the call below is chosen by this status, which takes ztSTATUS_OK for 0.
        const ztSTATUS status = storage == NUR_STORAGE_INPARM ? ztSTATUS_INVALID_DATA : ztSTATUS_OK;
        EXPECT_EQ(faultOfReport(request.compile(status), status,
                                status ? "ADD .* reads 'a', which belongs to 'f'" : ""),
                  "");
    }
}

// The bits of 1.0 are a number as good as any, but nobody means those of a small integer.
TEST(Mistakes, WarnOfIntegersThatAreReadAsFloats) {
    // Pairs of bits and whether they are noticed. 0 is the same number as an integer and as a
    // float. 0x3f800000 is 1.0, a likely thing to write as bits. 3 read as a float is a tiny
    // number next to 0, which nobody means.
    constexpr std::pair<uint32_t, bool> kNumbers[] = {{0, false}, {0x3f800000, false}, {3, true}};
    // Three ways for the bits to get into the ADD: a constant of integers read as floats, a
    // constant that is declared as floats but was filled with integers, and a single number in the
    // operand itself.
    for (const uint32_t typeId : {NUR_TYPE_INT_X4, NUR_TYPE_FLOAT_X4, NUR_TYPE_FLOAT}) {
        for (const auto& [number, isNoticed] : kNumbers) {
            Request request;
            NUR_Operand* source = request.inst(NUR_OP_ADD)->src[1];
            if (typeId == NUR_TYPE_FLOAT) {
                // A scalar needs no constant. The number and its type are put into the operand.
                NUR_Operand_SetImmediate(source, typeId, number);
            } else {
                // Fills the four components that are read. The words behind them stay 0.
                const uint32_t value[32] = {number, number, number, number};
                uint32_t id;
                ASSERT_EQ(NUR_Shader_AddConstant(request.shader.get(), typeId, value, &id), TZC_OK);
                // The operand says vec4 whatever type the constant was added with. With
                // NUR_TYPE_INT_X4 the two types differ, and the bits are read as floats without
                // being converted.
                NUR_Operand_SetConst(source, NUR_TYPE_FLOAT_X4, id);
            }
            // The compile has to succeed in all nine rounds. What differs is whether something is
            // said.
            const std::string console = request.compile();
            EXPECT_EQ(console.find("bits of the integer 3 for a float") != console.npos, isNoticed)
                << console;
        }
    }
}

// Its id may lead to any symbol, also to one that is no value.
TEST(Mistakes, IdsOfAnotherShaderMayLeadToAMember) {
    Request request;
    NUR_Shader* shader = request.shader.get();
    const NUR_Type* surface = tzc::typeAt(shader, request.symbol("surface")->typeId);
    // Puts the id of the member `tint` into the LOAD, as may happen with an id that was got from
    // another shader: ids are plain numbers, and this one leads to a symbol that is there but has
    // no value of its own.
    NUR_Operand_SetSymbol(request.inst(NUR_OP_LOAD)->src[0], shader->mainFunction,
                          tzc::fieldsOf(surface)[0]);
    // An address has to be a uint, or the LOAD is refused for its type, as AreNamed shows. With
    // the type in order the member is what the message has to speak of.
    request.inst(NUR_OP_LOAD)->src[0]->typeId = NUR_TYPE_UINT;
    EXPECT_EQ(faultOfReport(request.compile(ztSTATUS_INVALID_DATA), ztSTATUS_INVALID_DATA,
                            "'tint' .* is a member of a struct, .* another shader's"),
              "");
}

// A uniform with a value of its own needs two things: uniform->constId names the value, and
// NUR_UNIFLAG_INITIALIZED says that it counts. The rows leave out one or the other.
TEST(Mistakes, ASpecialisationConstantNeedsAValue) {
    // `head` is a Vulkan shader that still has to be expanded, `expanded` one that comes at level
    // 2. For a marked uniform both have to give the same answers.
    const std::string head = "VK:fragment", expanded = "ES32:fragment\nlevel 2";
    for (const auto& [client, hasValue, isMarked, hasLayout] : {std::tuple{head, true, false, true},
                                                                {head, true, false, false},
                                                                {head, false, true, true},
                                                                {head, true, true, true},
                                                                {expanded, false, true, true},
                                                                {expanded, true, true, true}}) {
        const ShaderPtr shader = readShader(client + R"(
            int uniform count;
            vec4 out layout(location=0) color;
            function @main(void)() { CONVERT color, count.xxxx
                RET })");
        Request request;
        request.param.shader = shader.get();
        // Without a layout nobody can say that the uniform will be given a value, but nobody can
        // rule it out either. So the compile goes through, and the warning remains.
        if (!hasLayout) request.param.resourceLayout = nullptr;
        NUR_Symbol* count = findSymbol(shader.get(), "count");
        const uint32_t value[32] = {3};
        uint32_t id;
        // The constant is added in any case. Whether the uniform knows of it is decided by the
        // next line.
        ASSERT_EQ(NUR_Shader_AddConstant(shader.get(), NUR_TYPE_INT, value, &id), TZC_OK);
        // Without this the uniform is left as the reader made it, with nothing valid in constId.
        if (hasValue) count->uniform->constId = id;
        // Flag and id are set apart from each other, so that a row can have one without the other.
        if (isMarked) NUR_Symbol_SetFlag(count, NUR_UNIFLAG_INITIALIZED);
        TZC_SHADER_EXECUTABLE_PROFILE sep;
        EXPECT_EQ(tzcInitializeSEP(&sep), ztSTATUS_OK);
        // Read from the top: no layout passes, and so does a mark with a value. A mark without a
        // value is bad data, since the shader contradicts itself. Without a mark the request is at
        // fault, for the layout gives the uniform no value. {head, true, false, true} has a value
        // that nobody marked, and ends in ztSTATUS_INVALID_ARGUMENT.
        const ztSTATUS status = !hasLayout || (isMarked && hasValue) ? ztSTATUS_OK
                                : isMarked                           ? ztSTATUS_INVALID_DATA
                                                                     : ztSTATUS_INVALID_ARGUMENT;
        const std::string console = request.compile(status, &sep);
        EXPECT_EQ(faultOfReport(console, status,
                                isMarked ? "'count' .*constId names no constant"
                                         : "'count' .* has no value: .* NUR_UNIFLAG_INITIALIZED"),
                  "");
        // That the uniform has no value is said whenever the mark is absent, with the refusal as
        // well as with the warning. With a mark these words may not come, even if the constant
        // does not exist.
        EXPECT_EQ(console.find("'count' of the fragment stage has no value") != console.npos,
                  !isMarked);
        EXPECT_EQ(tzcFinalizeSEP(&sep), ztSTATUS_OK);
    }
}

TEST(Mistakes, AnExpandedShaderNamesTypesAndBlocksThatThereAre) {
    // For a shader that comes expanded the library has not done the work itself, so it must look
    // at what the front end filled in: types of outputs and uniforms, and flags that the library
    // keeps for its own use.
    const std::tuple<const char*, void (*)(NUR_Symbol*), ztSTATUS, const char*> faults[] = {
        {"color", [](NUR_Symbol* color) { color->typeId = 300; }, ztSTATUS_INVALID_ARGUMENT,
         "'color' .* a type that the shader lacks"},
        {"gains", [](NUR_Symbol* gains) { gains->typeId = 300; }, ztSTATUS_INVALID_ARGUMENT,
         "'gains' .* a type that the shader lacks"},
        {"gains", [](NUR_Symbol* gains) { gains->flags |= NUR_UNIFLAG_MOVED_TO_CUBO; },
         ztSTATUS_INVALID_DATA, "'gains' .* the library has moved to a block"},
    };
    for (const auto& [name, spoil, status, reason] : faults) {
        // Fits together until `spoil` gets hold of one symbol. The code reads `gains` and writes
        // `color`, so neither can be dropped as unused.
        const ShaderPtr shader = readShader(R"(ES32:fragment
            level 2
            vec4[8] uniform gains;
            vec4 out layout(location=0) color;
            function @main(void)() { MOV color, gains[2]
                RET })");
        // Changes the fields of the symbol directly and not by a call of the library, which might
        // refuse.
        spoil(findSymbol(shader.get(), name));
        Request request;
        request.param.shader = shader.get();
        EXPECT_EQ(faultOfReport(request.compile(status), status, reason), "");
    }
}

TEST(Mistakes, AnArrayDoesNotConsistOfItself) {
    const ShaderPtr shader = readShader(R"(VK:fragment
        vec4[4] global tints;
        vec4 out layout(location=0) color;
        function @main(void)() { MOV tints[0], 1.0
            MOV color, tints[0]
            RET })");
    const uint32_t id = findSymbol(shader.get(), "tints")->typeId;
    // The array now names itself as the type of its elements. Who goes from an array to its
    // elements until something else comes would never arrive, so this has to be found before any
    // such walk.
    tzc::typeAt(shader.get(), id)->baseTypeId = id;
    Request request;
    request.param.shader = shader.get();
    EXPECT_EQ(faultOfReport(request.compile(ztSTATUS_INVALID_ARGUMENT), ztSTATUS_INVALID_ARGUMENT,
                            "an array of itself"),
              "");
}

// Lets the MUL read four components of a constant that has two.
static void takePair(Request& request, uint32_t swizzle) {
    // The initialiser gives 0.5 and 2.0 and leaves the rest at 0. The constant is added as a vec2,
    // so only these two belong to it.
    const float words[NUR_CHANNEL_COUNT] = {0.5f, 2.0f};
    uint32_t id;
    EXPECT_EQ(NUR_Shader_AddConstant(request.shader.get(), NUR_TYPE_FLOAT_X2, words, &id), TZC_OK);
    NUR_Operand* factor = request.inst(NUR_OP_MUL)->src[1];
    // Type and constant disagree on purpose: the operand is a vec4, the constant has two
    // components. Whether that is harmful depends on the swizzle.
    NUR_Operand_SetConst(factor, NUR_TYPE_FLOAT_X4, id);
    // XYZW asks for z and w, which the constant lacks, and is refused. XYYY also fills four
    // channels, but takes them from x and y, and is fine. The two last rows of the next test try
    // both.
    NUR_Operand_SetSwizzle(factor, swizzle);
}

// A shader that comes expanded already has registers for its variables, uniforms for the addresses
// of its blocks, and LOADs that go by these addresses. A front end has made all of it, so the rows
// spoil the ties between symbols: the range of registers, the way from a register to its variable,
// the class and type of an address. Much of it is said and compiled all the same.
TEST(Mistakes, OfExpandedShadersAreNamed) {
    const struct {
        void (*make)(Request&);
        ztSTATUS status;
        // A pattern, with "^$" for silence. Rows with ztSTATUS_OK may have words too, those of a
        // warning.
        const char* words;
    } mistakes[] = {
        {[](Request&) {}, ztSTATUS_OK, "^$"},
        {[](Request& r) { r.shader->level = NUR_LEVEL_LOW; }, ztSTATUS_INVALID_ARGUMENT,
         "level 6, and was not compiled that far: .* has NUR_LEVEL_HIGH_EXPANDED"},
        {[](Request& r) {
             // Turns the LOAD into a call of normalize, and claims a higher level for the shader
             // than it has reached. The claim is refused just as it is for the untouched code in
             // the row before.
             NUR_Inst* call = r.inst(NUR_OP_LOAD);
             call->opcode = NUR_OP_INTRINSIC;
             call->src[0]->kind = NUR_OPND_INTRINSIC;
             call->src[0]->intrinsic = NUR_INTRIN_NORMALIZE;
             r.shader->level = NUR_LEVEL_MIDDLE;
         },
         ztSTATUS_INVALID_ARGUMENT, "level 4, and was not compiled that far"},
        // variables
        {[](Request& r) { r.symbol("table")->endVirReg = r.symbol("table")->firstVirReg + 1; },
         ztSTATUS_OK, "'table' .* has 1 registers by its endVirReg, and its type takes 3"},
        {[](Request& r) { r.symbol("table")->endVirReg = NUR_NONE; }, ztSTATUS_OUT_OF_MEMORY,
         "'table' .* has [0-9]+ registers by its endVirReg, and its type takes 3"},
        {[](Request& r) { r.symbol("table")->endVirReg = 0; }, ztSTATUS_OK, "^$"},
        {[](Request& r) { r.inst(NUR_OP_MUL)->dest->symbol->variableId = r.symbol("table")->id; },
         ztSTATUS_OK, "output 'glow' .* has a register whose variableId is not that of"},
        {[](Request& r) { r.symbol("table")->firstVirReg = r.symbol("table")->endVirReg = 0; },
         ztSTATUS_OK, "^$"},  // the code names the registers
        {[](Request& r) {
             // Lets `table` begin at the register of `glow`. The end is set to 0, which draws no
             // remark by itself, as a row further up shows, so the shared register is what remains
             // to be told.
             r.symbol("table")->firstVirReg = r.symbol("glow")->firstVirReg;
             r.symbol("table")->endVirReg = 0;
         },
         ztSTATUS_OK, "index into 'table', whose firstVirReg is the register of another variable"},
        {[](Request& r) { r.symbol("glow")->firstVirReg = r.symbol("glow")->id + 100; },
         ztSTATUS_INVALID_DATA, "output 'glow' .* firstVirReg .*, and no register has that number"},
        {[](Request& r) { r.symbol("glow")->typeId = NUR_TYPE_BOOL_X4; }, ztSTATUS_OK,
         "'glow' .* type bvec4, and no target holds truth values"},
        {[](Request& r) { r.symbol("glow")->location = -1; }, ztSTATUS_OK,
         "'glow' .* has no location, .* and 'color' has one"},
        {[](Request& r) { r.symbol("table")->storageClass = NUR_STORAGE_SHARED; },
         ztSTATUS_INVALID_DATA, "'table' .* NUR_STORAGE_SHARED, and .* is a storage block"},
        {[](Request& r) { r.inst(NUR_OP_LDARR)->src[0]->symbol->variableId = NUR_NONE; },
         ztSTATUS_INVALID_DATA, "LDARR .* index of register .*, whose variableId names no"},
        {[](Request& r) {
             // LDARR goes by an index into `table` as well, and stands before the MAX. It is made
             // a NOP so that the MAX is the first to stumble over the register without a variable.
             r.inst(NUR_OP_LDARR)->opcode = NUR_OP_NOP;
             r.inst(NUR_OP_MAX)->src[1]->symbol->variableId = NUR_NONE;
         },
         ztSTATUS_INVALID_DATA, "MAX .* index of register .*, whose variableId names no"},
        {[](Request& r) { r.inst(NUR_OP_CONVERT)->dest->symbol->typeId = NUR_TYPE_FLOAT; },
         ztSTATUS_INVALID_DATA, "MAX .* index of .* whose register has a type of floats"},
        // uniforms and blocks
        {[](Request& r) {
             // The bits of 3.0, not the integer 3, which would be noticed for itself. The constant
             // is named by the uniform, but the flag that makes it count is left out.
             const uint32_t value[32] = {std::bit_cast<uint32_t>(3.0f)};
             ASSERT_EQ(NUR_Shader_AddConstant(r.shader.get(), NUR_TYPE_FLOAT, value,
                                              &r.symbol("gain")->uniform->constId),
                       TZC_OK);
         },
         ztSTATUS_OK, "'gain' .* a constId, which counts only with NUR_UNIFLAG_INITIALIZED"},
        {[](Request& r) { giveRegister(r.shader.get(), r.symbol("gain")); },
         ztSTATUS_INVALID_ARGUMENT, "'gain' .* firstVirReg, which only a NUR_SYM_VARIABLE"},
        {[](Request& r) { r.symbol("gain")->typeId = NUR_TYPE_VOID; }, ztSTATUS_INVALID_DATA,
         "'gain' .* has no type of numbers"},
        {[](Request& r) { r.symbol("gain")->typeId = NUR_TYPE_DOUBLE; }, ztSTATUS_OK,
         "'gain' .* the type double, and holds floats of 32 bits"},
        {[](Request& r) { r.symbol("data")->storageBlock->flags |= NUR_BLOCK_SHARED; }, ztSTATUS_OK,
         "'data' .* is marked as shared memory"},
        {[](Request& r) {
             // The address of a storage block gets the class that the address of a uniform block
             // has. The numbers are the same either way, so this is told and not refused.
             r.symbol("data_BaseAddr")->storageClass = NUR_UNIFORM_UNIFORM_BLOCK_ADDR;
         },
         ztSTATUS_OK,
         "block 'data' .* has an address with the class NUR_UNIFORM_UNIFORM_BLOCK_ADDR"},
        {[](Request& r) { r.symbol("data_BaseAddr")->typeId = NUR_TYPE_UINT; }, ztSTATUS_OK,
         "block 'data' .* has an address of one number"},
        // operands
        {[](Request& r) { NUR_Operand_SetRelIndexingImmed(r.inst(NUR_OP_ADD)->src[1], 0); },
         ztSTATUS_OK, "^$"},
        {[](Request& r) { NUR_Operand_SetRelIndexingImmed(r.inst(NUR_OP_ADD)->src[1], 1); },
         ztSTATUS_INVALID_DATA, "ADD .* index 1 for 'gain', which is no array"},
        {[](Request& r) { r.inst(NUR_OP_LOAD)->src[0]->symbol = r.symbol("data"); },
         ztSTATUS_INVALID_DATA, "LOAD .* names the block 'data' itself"},
        {[](Request& r) { r.inst(NUR_OP_MUL)->src[0]->symbol = r.symbol("data_BaseAddr"); },
         ztSTATUS_INVALID_DATA, "MUL .* LOAD must get it, from the address in 'data_BaseAddr'"},
        {[](Request& r) { r.inst(NUR_OP_MUL)->src[0] = r.inst(NUR_OP_ADD)->src[0]; },
         ztSTATUS_INVALID_DATA, "MUL .* has an operand that stands elsewhere too"},
        {[](Request& r) { takePair(r, NUR_SWIZZLE_XYZW); }, ztSTATUS_INVALID_DATA,
         "MUL .* no constant with as many components"},
        {[](Request& r) { takePair(r, NUR_SWIZZLE_XYYY); }, ztSTATUS_OK, "^$"},
    };
    for (const auto& [make, status, words] : mistakes) {
        Request request;
        // Replaces the shader before `make` runs, so the rows can use r.inst() and r.symbol().
        // `table` has three registers. LDARR reads it by the uniform `i`, MAX by the variable `k`,
        // which are two ways to an index that the rows spoil one at a time. `data_BaseAddr` is the
        // uniform with the address of the block `data`.
        request.shader = readShader(R"(ES32:fragment
            level 2
            struct Data { vec4 a; }
            struct Data buffer layout(std430) data;
            uvec2 storage block_addr data_BaseAddr;
            float uniform gain;
            int uniform i;
            vec4[3] global table;
            int global k;
            vec4 in layout(location=0) u;
            vec4 in layout(location=1) v;
            vec4 out layout(location=0) color;
            vec4 out layout(location=1) glow;
            function @main(void)() {
                LOAD    table[0], data_BaseAddr, 0u
                ADD     table[1], table[0], gain.xxxx
                MOV     table[2], 1.0
                LDARR   color, table, i
                MUL     glow, table[1], 0.5
                CONVERT k, v.x
                MAX     glow, glow, table[k]
                ADD     glow, glow, u
                RET
            })");
        // The pointer in param is that of the shader which the assignment has just released.
        request.param.shader = request.shader.get();
        request.param.clientApi = NUR_CLIENT_ES32;
        request.param.resourceLayout = nullptr;
        make(request);
        const std::string console = request.compile(status);
        // Looks for the words alone, with no second look at the status, which compile() has
        // checked. With "^$" the console has to be empty.
        EXPECT_THAT(console, testing::ContainsRegex(words));
    }
}

// An operand has one index, that of the later call.
TEST(Mistakes, AnIndexThatWasOneBeforeIsForgotten) {
    // Compiles the same small shader each time, lets `change` at the operand that reads `gains`,
    // and gives back the machine code as bytes, so that two results can be compared as strings.
    const auto codeWith = [](void (*change)(NUR_Operand * gain)) {
        Request request;
        // The index 2 is a constant in the operand from the start, put there by the reader.
        request.shader = readShader(R"(ES32:fragment
            level 2
            vec4[4] uniform gains;
            vec4 out layout(location=0) color;
            function @main(void)() { MOV color, gains[2]
                RET })");
        request.param.shader = request.shader.get();
        request.param.clientApi = NUR_CLIENT_ES32;
        request.param.resourceLayout = nullptr;
        change(request.inst(NUR_OP_MOV)->src[0]);
        TZC_SHADER_EXECUTABLE_PROFILE sep;
        EXPECT_EQ(tzcInitializeSEP(&sep), ztSTATUS_OK);
        EXPECT_EQ(request.compile(ztSTATUS_OK, &sep), "");
        // A copy of the instructions, made while the profile still has them. The length in bytes
        // is their number times the size of one element, and zeros among them do no harm, since
        // the string is given its length.
        const std::string code(reinterpret_cast<const char*>(sep.machineCode),
                               sep.instCount * sizeof *sep.machineCode);
        EXPECT_EQ(tzcFinalizeSEP(&sep), ztSTATUS_OK);
        return code;
    };
    // The mode of an index in a register is set on an operand whose index is the constant 2. With
    // no register to go with it the mode may change nothing: both runs must give the same bytes.
    EXPECT_EQ(codeWith([](NUR_Operand*) {}),
              codeWith([](NUR_Operand* gain) { nurOperandSetIndexMode(gain, NUR_INDEX_X); }));
}

TEST(Mistakes, AnIntegerThatIsGivenForAFloatIsNoticed) {
    // The integer 3, which is noticed. 0, which is the same in both types. And the bits of 3.0,
    // which are what a front end should hand over.
    for (const uint32_t bits : {3u, 0u, std::bit_cast<uint32_t>(3.0f)}) {
        const ShaderPtr shader = readShader(R"(VK:fragment
            vec2 uniform gain = vec2(1.0, 1.0);
            vec4 out layout(location=0) color;
            function @main(void)() { MOV color, gain.xxxx
                RET })");
        const uint32_t value[32] = {bits};
        // Replaces the vec2(1.0, 1.0) of the text by writing the new id over the old one. The
        // uniform stays marked as having a value, which the reader did for the one in the text.
        // The second component is 0.
        ASSERT_EQ(NUR_Shader_AddConstant(shader.get(), NUR_TYPE_FLOAT_X2, value,
                                         &findSymbol(shader.get(), "gain")->uniform->constId),
                  TZC_OK);
        Request request;
        request.param.shader = shader.get();
        // The code reads only the x of `gain`, and that is the word the loop varies.
        EXPECT_THAT(request.compile(),
                    testing::ContainsRegex(bits == 3 ? "'gain' .* bits of a small integer" : "^$"));
    }
}

TEST(Mistakes, InCallsAreNamed) {
    // Reads the same text anew at each call. The test needs two shaders that are alike in all but
    // identity, one to compile and one to borrow a symbol from.
    const auto read = [] {
        return readShader(R"(VK:fragment
            vec4 in layout(location=0) a;
            vec4 out layout(location=0) color;
            vec4 global w;
            function @f(void)(vec4 inparm given, vec4 outparm result) {
                MOV result, given
                RET
            }
            function @main(void)() {
                PARM @f, [a, w]
                CALL @f
                INTRINSIC color, clamp, [w, 0.0, 1.0]
                RET
            })");
    };
    const struct {
        // `parm` is the first instruction of main. From there the CALL is parm->next, and the
        // INTRINSIC is the one behind it, which the rows reach without a search.
        void (*make)(NUR_Inst* parm, NUR_Symbol* foreign);
        const char* reason;
    } mistakes[] = {
        {[](NUR_Inst* parm, NUR_Symbol* foreign) {
             // Replaces `a` by the `w` of the other shader. This shader has a `w` too, so a
             // comparison by name would see nothing wrong.
             parm->src[0]->parameters->args[0]->symbol = foreign;
         },
         "PARM .* names 'w' of another shader"},
        {[](NUR_Inst* parm, NUR_Symbol*) {
             // PARM and CALL still name the function after it has been taken out. The pointer is
             // fetched first, since it is needed both for the shader and for the function itself.
             NUR_Function* f = parm->dest->function;
             EXPECT_EQ(NUR_Shader_RemoveFunction(f->shader, f), TZC_OK);
         },
         "PARM .* names 'f', which NUR_Shader_RemoveFunction has removed"},
        {[](NUR_Inst* parm, NUR_Symbol* foreign) {
             // The same foreign symbol, now among the arguments of the INTRINSIC.
             parm->next->next->src[1]->parameters->args[0]->symbol = foreign;
         },
         "clamp .* names 'w' of another shader"},
        {[](NUR_Inst* parm, NUR_Symbol*) {
             // A parameter gets the class of an input of the stage. The two words mean different
             // things: what is passed to a function has NUR_STORAGE_INPARM.
             const NUR_Function* f = parm->dest->function;
             NUR_Function_GetSymFromId(f, f->parameters.ids[0])->storageClass = NUR_STORAGE_IN;
         },
         "'given' of 'f' .* storage class of an input, .* NUR_STORAGE_INPARM"},
        {[](NUR_Inst* parm, NUR_Symbol*) {
             // The second parameter is an outparm, so its argument gets written when the call
             // returns. Here that argument becomes `a`, which is an input.
             NUR_Operand** args = parm->src[0]->parameters->args;
             args[1]->symbol = args[0]->symbol;
         },
         "a call of 'f' .* gives 'result' to 'a', which no code can write"},
        {[](NUR_Inst* parm, NUR_Symbol*) { parm->next->dest = nullptr; },
         "PARM for 'f' has no CALL"},
        {[](NUR_Inst* parm, NUR_Symbol*) { parm->next->next->dest->swizzle = NUR_SWIZZLE_XYZW; },
         "clamp .* no write enable, but a swizzle"},
        {[](NUR_Inst* parm, NUR_Symbol*) { parm->next->next->dest->swizzle = 0; },
         "clamp .* no write enable\n"},
    };
    for (const auto& [make, reason] : mistakes) {
        const ShaderPtr shader = read(), other = read();
        Request request;
        request.param.shader = other.get();  // whose symbols have registers from now on
        // Compiles the lender first. Its `w` has a register from then on, so a borrowed symbol
        // looks ready for use and can be told only by the shader that it belongs to.
        ASSERT_EQ(tzcCompileShader(&request.param, nullptr), ztSTATUS_OK);
        // Has to come after the compile above, since it hands out a symbol of `other`, and before
        // param.shader is set back to the shader under test.
        make(tzc::firstInst(shader->mainFunction), findSymbol(other.get(), "w"));
        request.param.shader = shader.get();
        SCOPED_TRACE(reason);
        EXPECT_EQ(
            faultOfReport(request.compile(ztSTATUS_INVALID_DATA), ztSTATUS_INVALID_DATA, reason),
            "");
    }
}

TEST(Mistakes, TypesOfAnotherShaderAreNamed) {
    // Two shaders from one text, so the struct Surface has the same name, and the same place among
    // the types, in both.
    const Request other, request;
    NUR_Shader* shader = request.shader.get();
    // Types are passed as pointers here. The check must ask whether the pointer lies in this
    // shader's own table, for everything that can be read through it looks right.
    const NUR_Type* foreign = tzc::typeAt(other.shader.get(), other.symbol("surface")->typeId);
    const NUR_Type* own = tzc::typeAt(shader, request.symbol("surface")->typeId);
    uint32_t nameId, id;
    ASSERT_EQ(NUR_Shader_AddString(shader, "x", &nameId), TZC_OK);
    // The call under test is the argument, and so has run by the time the body takes the console.
    // The capture must therefore be started in the statement before, and not in here.
    const auto reportOf = [](TZC_ERR err) {
        EXPECT_EQ(err, TZC_ERR_INVALID_ARGUMENT);
        return hepTestTakeConsole();
    };
    hepTestCaptureConsole();
    EXPECT_THAT(reportOf(NUR_Shader_AddSymbol(shader, NUR_SYM_VARIABLE, nameId, foreign,
                                              NUR_STORAGE_GLOBAL, &id)),
                testing::HasSubstr("'x' is to have a type that the shader lacks"));
    hepTestCaptureConsole();
    EXPECT_THAT(
        reportOf(NUR_Shader_AddFieldSymbol(shader, nameId, foreign, own, NUR_STORAGE_NONE, &id)),
        testing::HasSubstr("'x' is to have a type that the shader lacks"));
}

// What does no harm is said all the same.
TEST(Mistakes, GiveWarnings) {
    // Collects what is said without a refusal, first by the setters and then by compiles. `sep`
    // goes from one compile to the next, and each time it is finalized in between.
    Request request;
    NUR_Inst* jump = request.inst(NUR_OP_JMP);
    hepTestCaptureConsole();
    // A JMP has no source, so the number has nowhere to go. The setter can only say so, as it
    // gives nothing back.
    NUR_Operand_SetImmediateUint(jump->src[0], 1);
    EXPECT_THAT(hepTestTakeConsole(), testing::HasSubstr("its instruction does not have"));
    hepTestCaptureConsole();
    // With a symbol in hand the message can tell more: it names `a` and the last instruction of
    // the function.
    NUR_Operand_SetSymbol(jump->src[0], request.shader->mainFunction, request.symbol("a")->id);
    EXPECT_THAT(hepTestTakeConsole(), testing::ContainsRegex("'a' .* the last one is RET"));
    hepTestCaptureConsole();
    // An id that belongs to nothing. The compile further down succeeds, so the setter must leave
    // the ADD with a source that can be used.
    NUR_Operand_SetSymbol(request.inst(NUR_OP_ADD)->src[0], request.shader->mainFunction, 99999);
    EXPECT_THAT(hepTestTakeConsole(), testing::HasSubstr("a symbol with the id 99999"));

    // The first LOAD reads `pushed`, and inst() would stop there. So the loop asks for the symbol
    // as well, and moves the offset of the LOAD from `surface` to 64. It reads a vec4, 16 bytes,
    // and so reaches to byte 80 of a block that has 16.
    for (NUR_Inst* inst : tzc::instsOf(request.shader->mainFunction))
        if (inst->opcode == NUR_OP_LOAD && inst->src[0]->symbol == request.symbol("surface"))
            inst->src[1]->immediate = 64;
    // -1 stands for a set and a binding that nobody gave. It is told, and the compile goes on.
    nurSymbolSetBinding(request.symbol("surface"), -1, -1);
    TZC_SHADER_EXECUTABLE_PROFILE sep;
    EXPECT_EQ(tzcInitializeSEP(&sep), ztSTATUS_OK);
    const std::string console = request.compile(ztSTATUS_OK, &sep);
    EXPECT_THAT(console, testing::ContainsRegex("LOAD .* byte 80 of 'surface', which has 16"));
    EXPECT_THAT(console, testing::ContainsRegex("'surface' .* no binding"));
    EXPECT_EQ(tzcFinalizeSEP(&sep), ztSTATUS_OK);

    Request ofPushed;
    // The first LOAD is the one from `pushed`. From offset 16 a vec4 goes to byte 32. That is
    // behind the range, which ends at 16, and behind the block as well, and each of the two is
    // said.
    ofPushed.inst(NUR_OP_LOAD)->src[1]->immediate = 16;
    const std::string pushed = ofPushed.compile(ztSTATUS_OK, &sep);
    EXPECT_THAT(pushed, testing::ContainsRegex("at byte 16, .* reads from 'pushed'"));
    EXPECT_THAT(pushed, testing::ContainsRegex("LOAD .* byte 32 of 'pushed', which has 16"));
    EXPECT_EQ(tzcFinalizeSEP(&sep), ztSTATUS_OK);

    // A shader full of things that are allowed and seldom meant: a shadow texture read without a
    // comparison, one component for all four, gathers of a depth, an integer in a float,
    // conditions on instructions that have none. All are to come out of one successful compile.
    const ShaderPtr plain = readShader(R"(VK:fragment
        sampler_2d_shadow uniform layout(set=0 binding=3) depth;
        sampler2D uniform layout(set=0 binding=3) plain;
        vec2 in layout(location=0) a;
        vec4 out layout(location=0) color;
        vec4 global c;
        function @main(void)() {
            TEXLD   c, depth, a
            TEXLD   c, plain.xxxx, a
            TEXLD   c.w, plain.xxxx, a
            TEXLD   c, plain, a.xx
            MOV     c.x, 4
            TEXLDPCF c, depth, a, [gather_refZ, 0.5]
            TEXLDPCF c.x, depth, a, [gather_refZ, 0.5]
            TEXLDPCF c, depth, a, [gather_comp, 0] [gather_refZ, 0.5]
            TEXLDPCF c, depth, a, [gather_comp, 1] [gather_refZ, 0.5]
            MUL.lt  c, c, c
            CMOV.lt c, c.x, 0.0, a
            MOV     color, c
            RET
        })");
    // Nobody has given the last one a swizzle. Whoever writes xxxx means it.
    NUR_Inst* read = Request::inst(NUR_OP_TEXLD, plain.get())->next->next->next;
    // Puts a fresh operand in place of the texture that the reader had made. A symbol is set and
    // no swizzle, which is what a front end leaves that does not think of it.
    ASSERT_EQ(NUR_Function_NewOperand(plain->mainFunction, &read->src[0]), TZC_OK);
    NUR_Operand_SetSymbol(read->src[0], plain->mainFunction, findSymbol(plain.get(), "plain")->id);
    Request ofPlain;
    ofPlain.param.shader = plain.get();
    ofPlain.binding.type = TZC_DESCRIPTOR_COMBINED_IMAGE_SAMPLER;
    const std::string doubts = ofPlain.compile(ztSTATUS_OK, &sep);
    EXPECT_THAT(doubts, testing::ContainsRegex("TEXLD .* does not compare,.* 'depth'"));
    // The remark is to come once. The search goes on one character behind the first hit and must
    // find nothing more, though several TEXLDPCF here gather.
    const size_t alone = doubts.find("needs a component too, by NUR_Operand_SetTexldGather");
    EXPECT_NE(alone, std::string::npos) << doubts;
    EXPECT_EQ(doubts.find("needs a component too", alone + 1), std::string::npos) << doubts;
    EXPECT_THAT(doubts, testing::ContainsRegex("TEXLDPCF .* component 1, and a depth is"));
    // Again just once: for the operand whose swizzle nobody has set. The two reads through
    // plain.xxxx have the same swizzle in the end, but were written so.
    const size_t open = doubts.find("first component of 'plain' for all");
    EXPECT_NE(open, std::string::npos) << doubts;
    EXPECT_EQ(doubts.find("first component of 'plain' for all", open + 1), std::string::npos);
    EXPECT_THAT(doubts, testing::Not(testing::HasSubstr("'a' for all")));  // as for a ramp
    EXPECT_THAT(doubts, testing::ContainsRegex("MOV .* bits of the integer 4 for a float"));
    EXPECT_THAT(doubts, testing::ContainsRegex("MUL .* has a condition"));
    EXPECT_THAT(doubts, testing::ContainsRegex("CMOV .* makes more components than 'a' has"));
    EXPECT_EQ(tzcFinalizeSEP(&sep), ztSTATUS_OK);

    const ShaderPtr compared = readShader(R"(VK:fragment
        sampler2D uniform layout(set=0 binding=3) plain;
        vec4 out layout(location=0) color;
        function @main(void)() {
            MOV     color, 0.5
            TEXLDPCF color.x, plain, vec3(0.5, 0.5, 0.5)
            RET
        })");
    // Uses the same request for another shader. The layout still suits it, as both have a texture
    // at binding 3.
    ofPlain.param.shader = compared.get();
    EXPECT_THAT(ofPlain.compile(ztSTATUS_OK, &sep),
                testing::ContainsRegex("TEXLDPCF .* compares .* 'plain', a sampler2D"));
    EXPECT_EQ(tzcFinalizeSEP(&sep), ztSTATUS_OK);

    Request shortRange;
    // `pushed` has 16 bytes, 0 to 15, and the range now ends at 12. So the last component is
    // outside of it, and the message names the last byte, 15.
    shortRange.range.size = 12;
    EXPECT_THAT(shortRange.compile(ztSTATUS_OK, &sep),
                testing::ContainsRegex("at byte 15, .* from 'pushed'"));
    EXPECT_EQ(tzcFinalizeSEP(&sep), ztSTATUS_OK);
}

// The member `a` is moved over or behind the end of `m`. In std140 a mat4 and a vec4[4] take 64
// bytes, so 64 is the first free byte. A float[4] has its elements 16 bytes apart, and the last
// begins at 48 and ends at 52. So 52 is free although the array counts as 64 bytes long, and 48 is
// not.
TEST(Mistakes, WarnOfMembersThatOverlap) {
    const struct {
        const char* type;
        // The new offset of `a`, in bytes from the start of the block.
        int32_t offset;
        bool isNoticed;
    } rows[] = {
        {"mat4", 64, false},    {"mat4", 48, true},      {"mat4", 16, true},
        {"vec4[4]", 64, false}, {"vec4[4]", 48, true},   {"vec4[4]", 16, true},
        {"float[4]", 48, true}, {"float[4]", 52, false},  // behind the last float
    };
    for (const auto& [type, offset, isNoticed] : rows) {
        SCOPED_TRACE(testing::Message() << type << " " << offset);
        const ShaderPtr shader = readShader("VK:fragment\nstruct S { " + std::string(type) +
                                            R"( m; float a; }
            struct S uniform layout(std140 set=0 binding=3) b;
            vec4 out layout(location=0) color;
            function @main(void)() {
                MOV color, 1.0
                RET
            })");
        const NUR_Type* block = tzc::typeAt(shader.get(), findSymbol(shader.get(), "b")->typeId);
        // Moves the last field after the reader has laid out the struct. The front end does the
        // layout in real use, so the compiler has to take such an offset as it comes.
        tzc::symbolAt(shader.get(), tzc::fieldsOf(block).back())->fieldInfo->offset = offset;
        Request request;
        request.param.shader = shader.get();
        const std::string console = request.compile();
        EXPECT_EQ(console.find("'m' and 'a' of 'b'") != console.npos, isNoticed) << console;
    }
}

// Four columns reach over what follows two rows.
TEST(Mistakes, WarnOfMembersThatOverlapInTheOrderOfTheirBlock) {
    // The matrix is laid out by rows: two of them, 16 bytes apart, end at byte 32, where `f`
    // begins. When the order is taken from the block, the same matrix has four columns, needs 64
    // bytes and runs over `f`.
    for (const bool hasColumns : {false, true}) {
        const ShaderPtr shader = readShader(R"(VK:fragment
            struct S { mat4X2 m; float f; }
            struct S uniform layout(std140 row_major set=0 binding=3) b;
            float out layout(location=0) shade;
            function @main(void)() {
                LOAD shade, b, 32u
                RET
            })");
        NUR_Symbol* block = findSymbol(shader.get(), "b");
        // Only the flag goes. The offsets remain those that the reader worked out for rows, and
        // that makes the overlap.
        if (hasColumns) block->layoutFlags &= ~NUR_LAYOUT_ROW_MAJOR;
        Request request;
        request.param.shader = shader.get();
        const std::string console = request.compile();
        EXPECT_EQ(console.find("members 'm' and 'f' of 'b'") != console.npos, hasColumns)
            << console;
    }
}

TEST(Mistakes, WarnOfElementsThatOverlap) {
    // An Item has a vec3 and a float behind it, 16 bytes in all. At a distance of 16 the elements
    // touch, at 32 there is a gap, and at 12 the second begins over the weight of the first.
    for (const auto& [stride, isNoticed] : {std::pair{16, false}, {32, false}, {12, true}}) {
        const ShaderPtr shader = readShader(R"(VK:fragment
            struct Item { vec3 place; float weight; }
            struct S { struct Item[2] items; }
            struct S buffer layout(std430 set=0 binding=3) b;
            function @main(void)() { RET })");
        const NUR_Type* type = tzc::typeAt(shader.get(), findSymbol(shader.get(), "b")->typeId);
        NUR_Symbol* items = tzc::symbolAt(shader.get(), tzc::fieldsOf(type)[0]);
        const uint32_t itemId = tzc::typeAt(shader.get(), items->typeId)->baseTypeId;
        // Makes a new type of array with the wanted stride and gives it to the member, since the
        // stride belongs to the array's type and not to the member.
        ASSERT_EQ(NUR_Shader_AddArrayType(shader.get(), itemId, 2, stride, &items->typeId), TZC_OK);
        Request request;
        request.param.shader = shader.get();
        request.binding.type = TZC_DESCRIPTOR_STORAGE_BUFFER;
        hepTestCaptureConsole();
        // Calls the compiler itself and not compile(), with no profile. The overlap is told, and
        // the status is ztSTATUS_OK all the same.
        EXPECT_EQ(tzcCompileShader(&request.param, nullptr), ztSTATUS_OK);
        const std::string console = hepTestTakeConsole();
        EXPECT_EQ(console.find("12 bytes apart, and take 16") != console.npos, isNoticed)
            << console;
    }
}

TEST(Mistakes, AMatrixInAStructNeedsItsStride) {
    const ShaderPtr shader = readShader(R"(VK:fragment
        struct S { vec4 a; mat4 m; }
        struct S buffer layout(std430 set=0 binding=3) b;
        struct S global s;
        vec4 out layout(location=0) color;
        function @main(void)() {
            LOAD s, b, 0u
            MOV color, vec4 s[2]
            RET
        })");
    // `s` and `b` share the struct S, so changing the field through one changes it for both. Field
    // 1 is the matrix.
    const NUR_Type* type = tzc::typeAt(shader.get(), findSymbol(shader.get(), "s")->typeId);
    // -1 says that neither stride is known. LOAD has to fetch the whole struct, and without the
    // distance between the columns it cannot tell where in memory those of `m` lie. For a matrix
    // in registers alone it would not matter.
    nurFieldSetStrides(tzc::symbolAt(shader.get(), tzc::fieldsOf(type)[1]), -1, -1);
    Request request;
    request.param.shader = shader.get();
    EXPECT_EQ(faultOfReport(request.compile(ztSTATUS_INVALID_DATA), ztSTATUS_INVALID_DATA,
                            "LOAD .* the matrix 'm' .* nurFieldSetStrides"),
              "");
}

// The columns of one matrix may lie between those of another.
TEST(Mistakes, WarnOfMatricesThatOverlap) {
    // An element takes all column strides but the last, plus one column: a mat4 with 16 takes 3 *
    // 16 + 16 = 64, with 64 it takes 3 * 64 + 16 = 208, and a mat3 takes 2 * 16 + 12 = 44. A
    // smaller distance is told, with one exception: with columns 32 apart and elements 16 apart,
    // the columns of the second matrix, at 16, 48, 80 and 112, fall between those of the first.
    const struct {
        const char* type;
        // `stride` is the distance from one matrix to the next, `matrixStride` that from one
        // column to the next within it. Both are in bytes.
        uint32_t stride, matrixStride;
        const char* warning;  // empty for none
    } rows[] = {
        {"mat4", 64, 16, ""},
        {"mat4", 32, 16, "32 bytes apart, and take 64"},
        {"mat4", 64, 64, "64 bytes apart, and take 208"},
        {"mat4", 16, 32, ""},
        {"mat4", 16, 16, "16 bytes apart, and take 64"},
        {"mat3", 48, 16, ""},
        {"mat3", 44, 16, ""},
        {"mat3", 36, 16, "36 bytes apart, and take 44"},
        {"mat4X2", 32, 8, ""},
        {"mat4X2", 28, 8, "28 bytes apart, and take 32"},
    };
    for (const auto& [type, stride, matrixStride, warning] : rows) {
        SCOPED_TRACE(testing::Message() << type << " " << stride << " " << matrixStride);
        const ShaderPtr shader = readShader("VK:fragment\nstruct S { " + std::string(type) +
                                            R"([2] poses; }
            struct S buffer layout(std430 set=0 binding=3) b;
            function @main(void)() { RET })");
        const NUR_Type* block = tzc::typeAt(shader.get(), findSymbol(shader.get(), "b")->typeId);
        NUR_Symbol* poses = tzc::symbolAt(shader.get(), tzc::fieldsOf(block)[0]);
        const uint32_t matrixId = tzc::typeAt(shader.get(), poses->typeId)->baseTypeId;
        ASSERT_EQ(NUR_Shader_AddArrayType(shader.get(), matrixId, 2, stride, &poses->typeId),
                  TZC_OK);
        // The stride of the columns is kept with the member, the stride of the elements with its
        // type. So the two are set in different places.
        poses->fieldInfo->matrixStride = static_cast<int32_t>(matrixStride);
        Request request;
        request.param.shader = shader.get();
        request.binding.type = TZC_DESCRIPTOR_STORAGE_BUFFER;
        const std::string console = request.compile();
        EXPECT_THAT(console, testing::HasSubstr(warning));
        // An empty warning is found in any text, so the line before proves nothing for the quiet
        // rows. This one demands that their console is empty, and that the others have something
        // in it.
        EXPECT_EQ(console.empty(), !*warning) << console;
    }
}

// Also where it is an argument, or what a texture is read with.
TEST(Mistakes, AConstantIsOneThatThereIs) {
    // Constants are named by their ids also in places that are no plain sources: in the arguments
    // of a function, and in the level of a texture read. A check that only goes through src[]
    // would let both through.
    for (const uint32_t opcode : {NUR_OP_INTRINSIC, NUR_OP_TEXLD}) {
        const ShaderPtr shader = readShader(R"(VK:fragment
            sampler2D uniform layout(set=0 binding=3) picture;
            vec4 in layout(location=0) given;
            vec4 out layout(location=0) color;
            function @main(void)() { INTRINSIC color, max, [given, given]
                TEXLD color, picture, given.xy
                RET })");
        Request request;
        request.param.shader = shader.get();
        request.binding.type = TZC_DESCRIPTOR_COMBINED_IMAGE_SAMPLER;
        NUR_Inst* inst = Request::inst(opcode, shader.get());
        NUR_Operand* number;
        // The level needs an operand of its own, which then hangs from source 2 of the TEXLD. The
        // other opcode has an argument ready to be changed.
        if (opcode == NUR_OP_TEXLD) {
            ASSERT_EQ(NUR_Function_NewOperand(shader->mainFunction, &number), TZC_OK);
            NUR_Operand_SetTexldLod(inst->src[2], number);
        } else {
            number = tzc::argsOf(inst->src[1]->parameters)[1];
        }
        // The id 999 belongs to no constant of this small shader.
        NUR_Operand_SetConst(number, NUR_TYPE_FLOAT_X4, 999);
        EXPECT_EQ(faultOfReport(request.compile(ztSTATUS_INVALID_DATA), ztSTATUS_INVALID_DATA,
                                "no constant with the id"),
                  "")
            << opcode;
    }
}

// One id in place of the list is taken for an address.
TEST(Mistakes, AnArrayOfConstantsNeedsAListOfThem) {
    // An array needs one constant for each element, and so a list of ids. The three numbers are
    // what may stand there instead: a first id, a later one, and the mark for none.
    for (const uint32_t id : {0u, 3u, uint32_t{NUR_NONE}}) {
        const ShaderPtr shader = readShader(R"(VK:fragment
            vec4[2] uniform table = { vec4(1.0, 2.0, 3.0, 4.0), vec4(5.0, 6.0, 7.0, 8.0) };
            vec4 out layout(location=0) color;
            function @main(void)() { MOV color, table[1]
                RET })");
        NUR_Uniform* table = findSymbol(shader.get(), "table")->uniform;
        table->constIds = nullptr;
        // Written after the list was cleared. As the line above the test says, a single id may be
        // taken for an address, and in this order it is the id that stays.
        table->constId = id;
        Request request;
        request.param.shader = shader.get();
        hepTestCaptureConsole();
        // Must end in a status. Following the id as if it were a list would read from an address
        // like 3.
        EXPECT_EQ(tzcCompileShader(&request.param, nullptr), ztSTATUS_INVALID_DATA);
        EXPECT_EQ(faultOfReport(hepTestTakeConsole(), ztSTATUS_INVALID_DATA,
                                "'table' .* no list of constants in its uniform->constIds"),
                  "");
    }
}

// The bits of another type make another number.
TEST(Mistakes, AConstantHasTheTypeOfItsUniform) {
    // The uniforms are made of ints. Constants of ints and of uints are taken, since their bits
    // mean the same or nearly so. The bits of a float mean a different number, and are refused.
    for (const uint32_t typeId : {NUR_TYPE_INT_X2, NUR_TYPE_UINT_X2, NUR_TYPE_FLOAT_X2}) {
        // One uniform that is a vector and one that is an array, since the two keep their
        // constants in different fields.
        for (const char* changed : {"count", "steps"}) {
            const ShaderPtr shader = readShader(R"(VK:fragment
                ivec2 uniform count = ivec2(3, 4);
                ivec2[2] uniform steps = { ivec2(5, 6), ivec2(7, 8) };
                ivec2 out layout(location=0) color;
                function @main(void)() { ADD color, count, steps[1]
                    RET })");
            const uint32_t value[32] = {7};
            uint32_t id;
            ASSERT_EQ(NUR_Shader_AddConstant(shader.get(), typeId, value, &id), TZC_OK);
            // `count` has a built-in type and names its constant in constId. `steps` is an array,
            // and its second element, the one that the code reads, is named in constIds[1].
            NUR_Symbol* uniform = findSymbol(shader.get(), changed);
            (tzc::isBuiltinType(uniform->typeId) ? uniform->uniform->constId
                                                 : uniform->uniform->constIds[1]) = id;
            // Also picks the pattern below: the refused case names both types, ivec2 and vec2.
            const ztSTATUS status =
                typeId == NUR_TYPE_FLOAT_X2 ? ztSTATUS_INVALID_DATA : ztSTATUS_OK;
            Request request;
            request.param.shader = shader.get();
            EXPECT_EQ(faultOfReport(request.compile(status), status,
                                    status ? "type ivec2, and its value .* the type vec2" : ""),
                      "")
                << changed << " " << typeId;
        }
    }
}

TEST(Mistakes, WarnOfMembersBehindAnArrayWithoutALength) {
    // Once the first member loses its length, and once the second. An array whose end is open can
    // have nothing behind it, so only the first case is told, and it names `second`.
    for (const size_t unsizedField : {0, 1}) {
        const ShaderPtr shader = readShader(R"(VK:compute
            group_size 1 1 1
            struct S { uint[2] first; uint[2] second; }
            struct S buffer layout(std430 set=0 binding=3) b;
            function @main(void)() { RET })");
        const NUR_Type* type = tzc::typeAt(shader.get(), findSymbol(shader.get(), "b")->typeId);
        NUR_Symbol* field = tzc::symbolAt(shader.get(), tzc::fieldsOf(type)[unsizedField]);
        // An array of one element with a stride of 4 takes the place of the member's type, and the
        // next step marks that new type. The type that the other member has stays as it was.
        ASSERT_EQ(NUR_Shader_AddArrayType(shader.get(), NUR_TYPE_UINT, 1, 4, &field->typeId),
                  TZC_OK);
        nurTypeSetUnsized(tzc::typeAt(shader.get(), field->typeId));
        Request request;
        request.param.shader = shader.get();
        request.binding.type = TZC_DESCRIPTOR_STORAGE_BUFFER;
        const std::string console = request.compile();
        EXPECT_EQ(console.find("has no length, and 'second'") != console.npos, unsizedField == 0)
            << console;
    }
}

TEST(Mistakes, WarnOfAnArrayOfNoElements) {
    // A length of 0 can mean that the length is open, but then the type must say so. The mark
    // makes the difference, and the array is the last member both times.
    for (const bool isMarked : {false, true}) {
        const ShaderPtr shader = readShader(R"(VK:compute
            group_size 1 1 1
            struct S { uint[2] first; uint[2] second; }
            struct S buffer layout(std430 set=0 binding=3) b;
            function @main(void)() { RET })");
        const NUR_Type* type = tzc::typeAt(shader.get(), findSymbol(shader.get(), "b")->typeId);
        NUR_Symbol* field = tzc::symbolAt(shader.get(), tzc::fieldsOf(type)[1]);
        ASSERT_EQ(NUR_Shader_AddArrayType(shader.get(), NUR_TYPE_UINT, 0, 4, &field->typeId),
                  TZC_OK);
        if (isMarked) nurTypeSetUnsized(tzc::typeAt(shader.get(), field->typeId));
        Request request;
        request.param.shader = shader.get();
        request.binding.type = TZC_DESCRIPTOR_STORAGE_BUFFER;
        // Compares two truths: that nothing was found, and that the type was marked. So the words
        // must come without the mark, and must not come with it.
        EXPECT_EQ(request.compile().find("'second' of 'b' in the compute stage has the length 0") ==
                      std::string::npos,
                  isMarked);
    }
}

TEST(Mistakes, WarnOfABlockWithoutALengthWhoseMembersHaveOne) {
    // The block is said to have no length. That needs a last member that has none, which among
    // these three is just "uint[]".
    for (const char* last : {"uint", "uint[4]", "uint[]"}) {
        const ShaderPtr shader = readShader(std::string(R"(VK:compute
            group_size 1 1 1
            struct S { uint first; )") + last +
                                            R"( second; }
            struct S buffer layout(std430 set=0 binding=3) b;
            function @main(void)() { RET })");
        nurSymbolSetBlockFlag(findSymbol(shader.get(), "b"), NUR_BLOCK_UNSIZED);
        Request request;
        request.param.shader = shader.get();
        request.binding.type = TZC_DESCRIPTOR_STORAGE_BUFFER;
        // The comparison is with a std::string, so it goes by the letters. Two pointers to char
        // would be compared by address.
        EXPECT_THAT(request.compile(),
                    testing::ContainsRegex(last == std::string("uint[]")
                                               ? "^$"
                                               : "'b' .* NUR_BLOCK_UNSIZED, and no member"));
    }
}

TEST(Mistakes, WarnOfMembersThatNoBlockHasSo) {
    // 16 is where std140 puts the array behind a vec4. 18 is no multiple of the 4 bytes of a
    // float, so each component would be split in two. An open length is something for storage
    // blocks, and this is a uniform block.
    const struct {
        int32_t offset;
        bool isUnsized;
        const char* warning;  // empty for none
    } cases[] = {{16, false, ""},
                 {18, false, "'second' of 'b' .* splits the components"},
                 {16, true, "'second' of 'b' .* no length, which only a storage block's"}};
    for (const auto& [offset, isUnsized, warning] : cases) {
        const ShaderPtr shader = readShader(R"(VK:fragment
            struct S { vec4 first; vec4[2] second; }
            struct S uniform layout(std140 set=0 binding=3) b;
            vec4 out layout(location=0) color;
            function @main(void)() { LOAD color, b, 0u
                RET })");
        const NUR_Type* type = tzc::typeAt(shader.get(), findSymbol(shader.get(), "b")->typeId);
        const NUR_Symbol* field = tzc::symbolAt(shader.get(), tzc::fieldsOf(type)[1]);
        // The symbol is const here, but its fieldInfo is reached through a pointer and can be
        // changed.
        field->fieldInfo->offset = offset;
        if (isUnsized) nurTypeSetUnsized(tzc::typeAt(shader.get(), field->typeId));
        Request request;
        request.param.shader = shader.get();
        const std::string console = request.compile();
        EXPECT_THAT(console, testing::ContainsRegex(warning));
        // One line for a warning, none without. The pattern alone would not notice a second
        // message, and an empty pattern fits everything.
        EXPECT_EQ(std::ranges::count(console, '\n'), *warning ? 1 : 0) << console;
    }
}

// Vectors of chars and shorts take less memory than registers.
TEST(Mistakes, SmallNumbersMayLieTogether) {
    // By std430 `first` lies at 0, `second` at 4, `third` at 8, `list` at 16 and `items` at 32. So
    // the code reads `second`, writes list[3] at 16 + 3 * 4 = 28, and reads and writes `third`.
    // Counted in full registers of 16 bytes these accesses would seem to run into their
    // neighbours.
    const ShaderPtr shader = readShader(R"(VK:fragment
        struct Item { ucvec4 a; usvec2 b; }
        struct S { ucvec4 first; ucvec4 second; usvec4 third; ucvec4[4] list; struct Item[2] items; }
        struct S buffer layout(std430 set=0 binding=3) b;
        vec4 out layout(location=0) color;
        ucvec4 global v; usvec4 global w;
        function @main(void)() {
            LOAD v, b, 4u
            STORE v, b, 28u, v
            LOAD w, b, 8u
            STORE w, b, 8u, w
            MOV color, 1.0
            RET })");
    Request request;
    request.param.shader = shader.get();
    request.binding.type = TZC_DESCRIPTOR_STORAGE_BUFFER;
    // Nothing at all may be said, neither of members that overlap nor of bytes that belong to
    // none.
    EXPECT_EQ(request.compile(), "");
}

// The application goes by the same rules.
TEST(Mistakes, WarnOfMembersThatLieOtherwiseThanTheirBlockSays) {
    // In a block of std140 no vector may reach over a multiple of 16 bytes, and elements lie a
    // multiple of 16 apart. A vec4 at 4 goes to 20 and breaks this. A vec3 at 4 ends at 16 and
    // just fits, at 8 it ends at 20 and does not. The application fills the buffer by these rules,
    // so another offset means other bytes.
    const struct {
        uint32_t typeId, stride;  // 0 for no array
        int32_t offset;
        const char* warning;  // empty for none
    } rows[] = {
        {NUR_TYPE_FLOAT_X4, 0, 16, ""},
        {NUR_TYPE_FLOAT_X4, 0, 4, "'b' of 's' .* reaches over a multiple of 16 bytes"},
        {NUR_TYPE_FLOAT_X3, 0, 4, ""},
        {NUR_TYPE_FLOAT_X3, 0, 8, "'b' of 's' .* reaches over a multiple of 16 bytes"},
        {NUR_TYPE_FLOAT, 16, 16, ""},
        {NUR_TYPE_FLOAT, 4, 16, "'b' of 's' .* elements that are no multiple of 16 bytes apart"},
    };
    // The same offsets are tried in a block that does not claim std140. There they are nobody's
    // mistake, and the console stays empty.
    for (const bool isStd140 : {true, false}) {
        for (const auto& [typeId, stride, offset, warning] : rows) {
            const ShaderPtr shader = readShader(R"(VK:fragment
                struct S { float a; vec4 b; }
                struct S uniform layout(std140 set=0 binding=3) s;
                vec4 out layout(location=0) color;
                function @main(void)() { MOV color, 1.0
                    RET })");
            NUR_Symbol* block = findSymbol(shader.get(), "s");
            // Takes the claim away and leaves the members where they are.
            if (!isStd140) block->layoutFlags &= ~NUR_LAYOUT_STD140;
            const NUR_Type* type = tzc::typeAt(shader.get(), block->typeId);
            NUR_Symbol* member = tzc::symbolAt(shader.get(), tzc::fieldsOf(type)[1]);
            // The member gets the type of the row. With a stride this is replaced below by an
            // array of four such elements.
            member->typeId = typeId;
            member->fieldInfo->offset = offset;
            if (stride) {
                ASSERT_EQ(NUR_Shader_AddArrayType(shader.get(), typeId, 4, stride, &member->typeId),
                          TZC_OK);
            }
            Request request;
            request.param.shader = shader.get();
            const std::string console = request.compile();
            EXPECT_THAT(console, testing::ContainsRegex(isStd140 ? warning : "^$"));
            // Without std140 even a row with a warning must be silent, hence both conditions.
            EXPECT_EQ(std::ranges::count(console, '\n'), isStd140 && *warning ? 1 : 0) << console;
        }
    }
}

// Else the work groups would overlap.
TEST(Mistakes, SharedMemoryIsAsLargeAsItsBlock) {
    // The code stores 4 bytes at 60, so it needs all 64 that the block has.
    const ShaderPtr shader = readShader(R"(VK:compute
        group_size 1 1 1
        uint buffer shared s size 64;
        uint global u;
        function @main(void)() { STORE u, s, 60u, 1u
            RET })");
    // A front end may say too little. With 16 bytes for each group, the second would begin in the
    // middle of the first.
    shader->localMemorySize = 16;
    Request request;
    request.param.shader = shader.get();
    EXPECT_EQ(request.compile(), "");
    // The compile has to raise the number to the size of the block, in the shader itself, where
    // the driver reads it.
    EXPECT_EQ(shader->localMemorySize, 64u);
}

TEST(Mistakes, WarnOfWhatNobodyGivesOrGets) {
    // Shared memory holds nothing before the group has stored something. The rows ask whether a
    // store can come before a read: one in front, one on a path that may be taken, one from an
    // earlier round of a loop, or one in a function that is called. As soon as one of them can,
    // nothing is said.
    const std::pair<const char*, const char*> cases[] = {
        {"LOAD u, s, 4u", "LOAD .* reads from 's', where nothing is stored"},
        {"ATOMADD u, s, 4u, 1u", "ATOMADD .* reads from 's', where nothing is stored"},
        {"ATOMAND u, s, 4u, 0u\n ATOMADD u, s, 4u, 1u", ""},
        {"ATOMADD u, s, 4u, 1u\n JMPC.gt on, u, 3u\n LOAD u, s, 4u\n LABEL on:",
         "ATOMADD .* reads from 's', where nothing is stored"},
        {"LOAD u, s, 4u\n STORE u, s, 4u, u", "LOAD .* where nothing is stored before"},
        {"LOAD pair, s, 8u\n MOV pair.x, 1u\n STORE pair, s, 8u, pair\n LOAD u, s, 8u", ""},
        {"MOV u, 1u\n JMPC.lt on, u, 3u\n LOAD u, s, 4u\n STORE u, s, 4u, u\n LABEL on:\n LOAD u, "
         "s, 4u",
         "LOAD .* where nothing is stored before"},
        {"MOV u, 1u\n JMPC.lt on, u, 3u\n STORE u, s, 4u, u\n LABEL on:\n LOAD u, s, 4u", ""},
        {"MOV u, 1u\n LABEL next:\n JMPC.lt on, u, 3u\n LOAD u, s, 4u\n LABEL on:\n STORE u, s, "
         "4u, u\n"
         "JMPC.lt next, u, 3u",
         ""},
        {"CALL @f\n LOAD u, s, 4u", ""},
        {"ADD u, s, 4u\n STORE u, u, 0u, 1u\n LOAD u, s, 4u", ""},
        {"MOV result, 1u", "'result' is an output of the compute stage"},
    };
    for (const auto& [code, warning] : cases) {
        // `f` stores to byte 4 and is there in every row, but only one calls it, so a store counts
        // if its function is reached. `result` is declared only for the row that uses it, since an
        // output of a compute stage gives a warning of its own.
        const ShaderPtr shader = readShader(
            std::string("VK:compute\ngroup_size 1 1 1\nuint buffer shared s size 16; uint global u;"
                        "uvec2 global pair; function @f(void)() { STORE u, s, 4u, 1u\n RET }") +
            (std::strstr(code, "result") ? "uint out result;" : "") + "function @main(void)() {" +
            code + "\n RET }");
        Request request;
        request.param.shader = shader.get();
        const std::string console = request.compile();
        EXPECT_THAT(console, testing::ContainsRegex(warning));
        // Holds every row to its one message, and the quiet ones to none.
        EXPECT_EQ(std::ranges::count(console, '\n'), *warning ? 1 : 0) << code << console;
    }
}

// Puts each number of the code into a constant, a scalar or the last component of a vector. Does
// nothing for a count of 0.
static void nameNumbers(NUR_Shader* shader, uint32_t componentCount) {
    // A count of 0 leaves the numbers in the operands, so that callers can pass all their counts
    // in one loop.
    if (!componentCount) return;
    // Goes through the instructions of all functions and through their sources, and passes by
    // whatever is not an immediate number.
    for (NUR_Inst* inst : tzc::AllInsts(shader)) {
        for (NUR_Operand* source : tzc::AllSources(inst)) {
            if (source->kind != NUR_OPND_IMMEDIATE) continue;
            // 77 fills the first component as a decoy. With a count of 2 the words are {77,
            // number}, and who forgets the swizzle works with 77 and gives another warning, or
            // none. With a count of 1 the next line overwrites it.
            uint32_t words[32] = {77}, id;
            words[componentCount - 1] = source->immediate;
            // Kept because the operand is set to something else below, and the type of one
            // component is needed twice.
            const uint32_t typeId = source->typeId;
            ASSERT_EQ(
                NUR_Shader_AddConstant(shader, tzc::vectorType(typeId, componentCount), words, &id),
                TZC_OK);
            // The operand keeps its scalar type, though the constant may be a vector.
            NUR_Operand_SetConst(source, typeId, id);
            // Picks the component that holds the number, for all four channels. For a count of 2
            // this is 1 * YYYY, for a count of 1 it is 0, which is x throughout.
            NUR_Operand_SetSwizzle(source, (componentCount - 1) * NUR_SWIZZLE_YYYY);
        }
    }
}

// Each may be meant so, or never run.
TEST(Mistakes, WarnOfDoubtfulCode) {
    // Code that is allowed and probably not meant. A doubtful row has a quiet one nearby that
    // differs in a detail: BITEXTRACT of 8 bits from bit 24 ends at 32 and is fine, from bit 25 on
    // it does not fit. What stands behind a condition is not told, since it may never run: MOD by
    // 0 is quiet between JMPC and its LABEL, and is told behind the LABEL, where both ways meet.
    const struct {
        // Several rows turn on what stands for true. SET gives 1 and COMPARE gives -1. NOT_BITWISE
        // makes 0 of -1, which is false, but -2 of 1, which still counts as true. So the same line
        // is quiet behind COMPARE and told behind SET. Others go by single bits: after AND_BITWISE
        // with 4 a variable is 0 or 4, and a comparison with 1 can never hold.
        const char* code;
        // A pattern for the one line that is expected. The name of the opcode comes first, so a
        // message about another instruction of the frame does not fit.
        const char* warning;  // empty for none
    } cases[] = {
        {"LDARR v, list, 3", ""},
        {"LDARR v, list, 4", "LDARR .* index 4 for 'list', .* which is 3"},
        {"STARR list, -1, v", "STARR .* index -1 for 'list'"},
        {"LSHIFT i, i, 31", ""},
        {"LSHIFT i, i, 32", "LSHIFT .* shifts by 32"},
        {"MOD i, i, 0", "MOD .* divides by 0"},
        {"JMPC.gt on, i, 3\n MOD i, i, 0\n LSHIFT i, i, 32\n LOAD v, b, 4\n MOV list[4], v\n"
         "LABEL on:",
         ""},
        {"JMPC.gt on, i, 3\n LABEL on:\n MOD i, i, 0", "MOD .* divides by 0"},
        {"JMPC.gt on, i, 3\n INTRINSIC v, clamp, [v, 1.0, 0.0]\n LABEL on:", ""},
        {"JMPC.gt on, i, 3\n RET\n LABEL on:\n MOD i, i, 0", ""},
        {"DIV v, v, 0.0", ""},
        {"KILL.lt v.x, 0.0", ""},
        {"KILL.not v.x", ""},
        {"KILL.not v.x, 0.5", "KILL .* does not read its second source"},
        {"KILL.lt float v.xzxx, 0.0", "KILL .* reads 'v' as one number"},
        {"CONVERT d, v.x", "'d' .* type double"},
        {"PARM @f, [v.x]\n CALL @f", "call of 'f' .* one number for 'a', a vec3"},
        {"STORE v, b, -16, v", "STORE .* offset -16, which lies before 'b'"},
        {"ATOMXCHG v.x, b, 0u, 1.0", ""},
        {"ATOMADD v.x, b, 0u, 1.0", "ATOMADD .* works on floats"},
        {"JMP on\n LABEL lost:\n MOV v, v\n JMP on\n LABEL on:", ""},
        {"JMP on\n LABEL on:\n MOV v, v", ""},
        {"MOV i, ivec2 v.yy", ""},
        {"PARM @f, [v]\n CALL @f", "call of 'f' .* gives 'v', a vec4, for 'a', a vec3"},
        {"PARM @f, [v.xyz]\n CALL @f", ""},
        {"ADD vec2 v.xy, v, vec2(0.5, 0.5)", ""},
        {"ADD pair, v, vec2(0.5, 0.5)", "ADD .* makes a vec2 of 'v', a vec4"},
        {"MOV float v.xyzw, 0.5", "MOV .* writes 4 components of 'v' with a float"},
        {"MOV i, 0\n ATOMMAX i, b, i, 7u", ""},
        {"MOV i, 0\n ATOMMAX i, b, i, 4294967295u", "ATOMMAX .* compares as int, .* type uint"},
        {"MOV mat4 poses[4], 0.0", ""},
        {"MOV mat4 poses[4], 0.0\n MUL vec2 v.xy, mat4 poses[4], v", ""},
        {"MOV mat4 poses[4], 0.0\n MUL pair, mat4 poses[4], v",
         "MUL .* fewer components than the 4 of a mat4 and a vec4"},
        {"MOV mat4 poses[1], 0.0", "MOV .* index 1 for 'poses', which counts registers"},
        {"LOAD v, b, 0", ""},
        {"LOAD v, b, 4", "LOAD .* reaches to byte 20 of 'b', which has 16"},
        {"LOAD v.w, b, 12", ""},
        {"LOAD.lt v, b, 0", "LOAD .* has a condition, and does not look at it"},
        {"BITEXTRACT i, i, 24, 8", ""},
        {"BITEXTRACT i, i, 25, 8", "BITEXTRACT .* 8 bits from bit 25 on"},
        {"BITEXTRACT i, i, 8, 0", ""},
        {"BITINSERT i, i, 3, 30, 8", "BITINSERT .* 8 bits from bit 30 on"},
        {"INTRINSIC v, clamp, [v, 0.0, 1.0]", ""},
        {"INTRINSIC v, clamp, [v, 1.0, 0.0]", "clamp .* between 1 and 0: the least comes first"},
        {"INTRINSIC v, clamp, [v, vec4(1.0, 2.0, 3.0, 4.0), 0.0]", "clamp .* between 1 and 0"},
        {"INTRINSIC v, clamp, [v, 0.0, vec4(1.0, 2.0, 3.0, 4.0)]", ""},
        {"MOV i, 1\n INTRINSIC i, clamp, [i, -7, 0]", ""},
        {"MOV i, 1\n INTRINSIC i, clamp, [i, 7, 0]", "clamp .* between 7 and 0"},
        {"MOV i, 1\n INTRINSIC uint i, clamp, [uint i, 0, -1]", ""},
        {"MOV i, 1\n CONVERT i.rtp, v.x", ""},
        {"MOV i, 1\n CONVERT i.gt, v.x", "CONVERT .* the rounding 6, which is none"},
        {"MOV i, 1\n CONVERT i, v.x.rtp", "CONVERT .* a rounding for its source"},
        {"MOV pair, 0.5\n CONVERT whole, pair", "CONVERT .* more components than 'pair' has"},
        {"MOV pair, 0.5\n CONVERT whole.xy, pair", ""},
        {"MOV pair, 0.5\n BITCAST whole, pair", "BITCAST .* more components than 'pair' has"},
        {"BITCAST usvec2 whole.xy, i", "BITCAST .* of a int to each component of a usvec2"},
        {"BITCAST hvec2 v.xy, v.x", "BITCAST .* of a float to each component of a hvec2"},
        {"BITCAST usvec2 whole.x, i", ""},
        {"BITCAST ivec2 whole.xy, i", ""},
        {"BITCAST uchar_P4 i, i", ""},
        {"MOV pair, 0.5\n F2I whole, pair", "F2I .* more components than 'pair' has"},
        {"MOV pair, 0.5\n BITCAST whole.xy, pair", ""},
        {"MOV pair, 0.5\n CONVERT pair, dvec2(0.5, 0.5)", "CONVERT .* constant of the type dvec2"},
        {"MIN i, uint i, 2147483647", ""},
        {"MIN i, i, -1", ""},
        {"MIN i, uint i, -1", "MIN .* an int and a uint, .* -1 or 4294967295"},
        {"DIV i, i, 4000000000u", "DIV .* an int and a uint"},
        {"SET.ne truth, uint i, -1", ""},
        {"SET.lt truth, uint i, -1", ""},
        {"SET.lt truth, i, 4294967295u", "SET .* an int and a uint"},
        {"MIN uint i, uint i, -1", ""},
        {"SET.lt truth, v.x, 0.5\n CSELECT.nz i, truth, i, 3", ""},
        {"SET.lt truth, v.x, 0.5\n CSELECT.nz i, i, 3, truth", "CSELECT .* 'truth' last"},
        {"SET.lt truth, v.x, 0.5\n LOGICAL_NOT v.x, truth", "LOGICAL_NOT .* 1 to a float"},
        {"SET.lt truth, v.x, 0.5\n XOR_BITWISE truth, truth, true\n CONVERT v.x, truth", ""},
        {"COMPARE.lt truth, v.x, 0.5\n XOR_BITWISE truth, truth, true\n CONVERT v.x, truth",
         "XOR_BITWISE .* COMPARE gives -1"},
        {"MUL i, uint b, 3", "MUL .* the address of 'b'"},
        {"SET.lt truth, v.x, 0.5\n CSELECT.eq i, truth, i, 3", "CSELECT .* a boolean with 'i'"},
        {"SET.lt truth, v.x, 0.5\n CSELECT.ne i, truth, 5, 7",
         "CSELECT .* 5, which no bool can be"},
        {"SET.lt truth, v.x, 0.5\n CSELECT.ne i, truth, 1, 0", ""},
        {"SET.lt truth, v.x, 0.5\n CMOV.eq i, truth, -1, 7", "CMOV .* -1, which no bool can be"},
        {"COMPARE.lt truth, v.x, 0.5\n CMOV.eq i, truth, -1, 7", ""},
        {"COMPARE.lt truth, v.x, 0.5\n CMOV.eq i, truth, 2, 7", "CMOV .* 2, which no bool can be"},
        {"AND_BITWISE i, i, 4\n MOV truth, i\n CMOV.eq i, truth, 4, 7", ""},
        {"SET.lt truth, v.x, 0.5\n JMPC.eq on, truth, 2\n MOV v, 0.5\n LABEL on:",
         "JMPC .* 2, which no bool can be"},
        {"SET.lt truth, v.x, 0.5\n CONVERT v.x, truth", ""},
        {"COMPARE.lt truth, v.x, 0.5\n CONVERT v.x, truth", "CONVERT .* COMPARE gives -1"},
        {"SET.lt truth, v.x, 0.5\n LOGICAL_NOT truth, truth\n CONVERT v.x, truth", ""},
        {"SET.lt truth, v.x, 0.5\n NOT_BITWISE truth, truth\n CONVERT v.x, truth",
         "CONVERT .* NOT_BITWISE makes -2 of 1"},
        {"SET.lt truth, v.x, 0.5\n SET.lt other, v.y, 0.5\n AND_BITWISE truth, truth, other\n"
         "NOT_BITWISE truth, truth\n CONVERT v.x, truth",
         "CONVERT .* NOT_BITWISE makes -2 of 1"},
        {"COMPARE.lt truth, v.x, 0.5\n COMPARE.lt other, v.y, 0.5\n"
         "AND_BITWISE truth, truth, other\n NOT_BITWISE truth, truth\n CMOV.nz v, truth, 0, 1.0",
         ""},
        {"NOT_BITWISE truth, gl_FrontFacing\n CMOV.nz v, truth, 0, 1.0",
         "CMOV .* NOT_BITWISE makes -2 of 1"},
        {"COMPARE.lt truth, v.x, 0.5\n CMOV.nz v, truth, 0, 1.0", ""},
        {"COMPARE.lt truth, v.x, 0.5\n CMOV.nz v, truth, 2.0, 1.0", "CMOV .* its second source"},
        {"COMPARE.lt truth, v.x, 0.5\n CMOV.ne v, truth, false, 1.0", ""},
        {"COMPARE.lt truth, v.x, 0.5\n CMOV.eq v, truth, true, 1.0", "CMOV .* COMPARE gives -1"},
        {"COMPARE.lt i, v.x, 0.5\n CMOV.eq v, i, 1, 1.0", "CMOV .* COMPARE gives -1"},
        {"COMPARE.lt i, v.x, 0.5\n AND_BITWISE i, i, 1\n CMOV.eq v, i, 1, 1.0", ""},
        {"COMPARE.lt i, v.x, 0.5\n XOR_BITWISE whole, 1, i\n CONVERT v.x, i", ""},
        {"AND_BITWISE i, i, 4\n MOV truth, i\n CMOV.nz v, truth, 0, 1.0", ""},
        {"ADD i, i, 3\n AND_BITWISE i, i, 4\n MOV truth, i\n CMOV.eq v, truth, true, 1.0",
         "CMOV .* compares 'truth' with 1, .* only the bits 0x4"},
        {"AND_BITWISE i, i, 1\n MOV truth, i\n CMOV.eq v, truth, true, 1.0", ""},
        {"ADD i, i, 3\n AND_BITWISE i, i, 4\n CMOV.eq v, i, 1, 1.0",
         "CMOV .* compares 'i' with 1, .* only the bits 0x4"},
        {"ADD i, i, 3\n AND_BITWISE i, 4, i\n SET.ne truth, i, 1",
         "SET .* compares 'i' with 1, .* only the bits 0x4"},
        {"ADD i, i, 3\n AND_BITWISE i, i, 3\n CMOV.eq v, 4, i, 1.0",
         "CMOV .* compares 'i' with 4, .* only the bits 0x3"},
        {"ADD i, i, 3\n AND_BITWISE i, i, 6\n CMOV.eq v, i, 2, 1.0", ""},
        {"ADD i, i, 3\n AND_BITWISE i, i, 1\n CMOV.eq v, i, 1, 1.0\n CMOV.eq v, i, 2, 3.0", ""},
        {"ADD i, i, 3\n AND_BITWISE i, i, 6\n CMOV.lt v, i, 8, 1.0", ""},
        {"ADD i, i, 3\n AND_BITWISE uchar byte, i, 240\n CMOV.eq v, char byte, -128, 1.0", ""},
        {"AND_BITWISE i, i, 5\n CMOV.eq v, i, 1, 1.0", ""},
        {"AND_BITWISE i, i, 4\n CMOV.eq v, i, 4, 1.0", ""},
        {"AND_BITWISE i, 4, 1\n CMOV.eq v, i, 1, 1.0", ""},  // a setting that is off
        {"AND_BITWISE i, i, 4\n CMOV.eq v, i, 1, 1.0", ""},
        {"AND_BITWISE i, i, 4\n ADD i, i, 1\n CMOV.eq v, i, 1, 1.0", ""},
        // A loop that is unrolled, with a variable for each round.
        {"ADD i, i, 3\n AND_BITWISE whole.x, i, 3\n CMOV.eq v, int whole.x, 3, 1.0\n"
         "AND_BITWISE i, i, 3\n CMOV.eq v, i, 4, 2.0",
         ""},
        {"ADD i, i, 3\n AND_BITWISE whole.x, i, 4\n CMOV.eq v, int whole.x, 0, 1.0\n"
         "AND_BITWISE i, i, 4\n CMOV.eq v, i, 1, 2.0",
         "CMOV .* compares 'i' with 1, .* only the bits 0x4"},
        {"ADD i, i, 3\n AND_BITWISE truth, i, 4\n SET.lt other, v.x, 0.5\n"
         "AND_BITWISE truth, truth, other\n CMOV.nz v, truth, 0, 1.0",
         "AND_BITWISE .* joins 'truth', .* only the bits 0x4, with a boolean"},
        {"ADD i, i, 3\n AND_BITWISE i, i, 6\n MOV truth, i\n"
         "XOR_BITWISE truth, gl_FrontFacing, truth\n CMOV.nz v, truth, 0, 1.0",
         "XOR_BITWISE .* joins 'truth', .* only the bits 0x6, with a boolean"},
        {"ADD i, i, 3\n AND_BITWISE i, i, 4\n SET.lt other, v.x, 0.5\n"
         "XOR_BITWISE i, i, int other\n CONVERT v.x, i",
         ""},
        {"ADD i, i, 3\n AND_BITWISE i, i, 4\n SET.lt other, v.x, 0.5\n"
         "OR_BITWISE truth, bool i, other\n CMOV.nz v, truth, 0, 1.0",
         ""},
        {"ADD i, i, 3\n AND_BITWISE i, i, 5\n SET.lt other, v.x, 0.5\n"
         "AND_BITWISE i, i, int other\n CONVERT v.x, i",
         ""},
        {"ADD i, i, 3\n AND_BITWISE i, i, 4\n AND_BITWISE i, i, 1\n CONVERT v.x, i", ""},
        {"ADD i, i, 3\n AND_BITWISE i, i, 4\n COMPARE.lt other, v.x, 0.5\n"
         "AND_BITWISE truth, bool i, other\n CMOV.nz v, truth, 0, 1.0",
         ""},
        {"MOV turn, 0.5\n MOV v, vec4 turn", ""},  // its first column
        {"MOV turn, 0.5\n STORE v, b, 0, vec4 turn", ""},
        {"MOV turn, 0.5\n MOV v, vec4 turn[0]", ""},
        {"MOV turn, 0.5\n MOV v, vec4 turn\n ADD v, v, vec4 turn[1]", ""},
        {"ADD i, i.y, 1", "ADD .* reads the y of 'i', which has the type int, and gets its x"},
        {"ADD i, int i.xyzw, 1", ""},
        {"MOV numbers[1], i\n JMPC.eq on, int numbers[1].xyzw, 1\n MOV v, 0.5\n LABEL on:", ""},
        {"MOV pair, 0.5\n NORM pair, vec2 pair.xyzw", ""},
        {"MOV pair, 0.5\n DOT v.w, vec2 pair.xyzw, vec2 pair.xyzw", ""},
        {"MOV pair, 0.5\n LENGTH v.w, vec2 pair.xyzw", ""},
        {"MOV pair, 0.5\n JMPC.eq on, vec2 pair.xyzw, 0.5\n MOV v, 0.5\n LABEL on:", ""},
        {"MOV whole, 1\n ADD whole.y, i.y, 1", ""},
        {"MOV pairs[0], 0.5\n MOV pairs[1], 0.5\n MOV pair, vec2 pairs[i].xyzw\n"
         "ADD v.xy, vec2 pairs[i].xyzw, pair\n STORE vec2 v.xy, b, 0, vec2 pairs[i].xyzw",
         ""},
        {"MOV i, 1\n CONVERT numbers[0], v.x\n LOAD v, int numbers, i",
         "LOAD .* the first element of 'numbers', an array in registers"},
        {"MOV i, 1\n CONVERT numbers[0], v.x\n LOAD v, int numbers[0], i", ""},
        {"LABEL one:\n JMP on\n LABEL on:\n SPV_PHI v, {[vec3 given.xyzz, one]}",
         "SPV_PHI .* makes more components than 'given' has"},
        {"ADD v, vec2 given.xzzz, 0.5", "ADD .* more components than 'given' has, read as a vec2"},
        {"ADD v.xy, vec2 given.xzzz, 0.5\n ADD v, v, vec2 given.yyyy", ""},
        {"MOV pair, 0.5\n MOV v, vec2 pair.yxxx", ""},
        {"MOV i, 1\n ADD i, uint b, 16\n MOV numbers[0], i\n LOAD v, int numbers, 0", ""},
        {"MOV numbers[0], i\n MOV numbers[1], 5\n LDARR i, numbers, i\n CONVERT v.x, i", ""},
        {"LOAD v, b, gl_PrimitiveID", "LOAD .* takes 'gl_PrimitiveID' for an offset"},
        {"LSHIFT i, gl_PrimitiveID, 4\n LOAD v, b, i", ""},
        {"SUB i, uvec2 b.yyyy, 16", "SUB .* bytes are bound to 'b', .* nurTypeSetUnsized"},
        {"SUB i, uvec2 known.yyyy, 16", "SUB .* how many bytes 'known' has"},
        {"DOT v.x, v.xyzz, given.xyzz", "DOT .* the z of .* more than once: .* vec3"},
        {"DOT v.x, v.xyzz, given", ""},
        {"DOT v.x, v.xyzz, vec4(1.0, 2.0, 3.0, 4.0)", ""},
        {"DOT v.x, v.xyzz, given.xyyy", ""},
        {"DOT v.x, v.xxyy, given.xyxx", ""},
        {"DOT v.x, v.xxxx, given.xxxx", ""},
        {"DOT v.x, vec3 v.xyyy, vec3 given.xyyy", "DOT .* the y of .* more than once: .* vec2"},
        {"DOT v.x, vec3 v.xyzz, vec3 given.xyzz", ""},
        {"LENGTH v.x, v.xyzz", "LENGTH .* the z of 'v' more than once: .* vec3"},
        {"INTRINSIC v.x, distance, [v.xyyy, given.xyyy]", "distance .* the y of .* vec2"},
        {"INTRINSIC v, normalize, [given.xyzz]", "normalize .* the z of 'given' .* write no more"},
        {"INTRINSIC v.xyz, normalize, [given.xyzz]", ""},
        {"INTRINSIC v, faceforward, [v, given.xyzz, given.xyzz]", "faceforward .* the z of"},
    };
    // Compiles one row in a frame that has a variable of each kind. Before the row's code v, i and
    // all four elements of `list` are written, so what is read from them has a value, and `color`
    // takes v at the end.
    const auto expectWarning = [](const char* code, const char* warning, uint32_t constantLength) {
        SCOPED_TRACE(code);
        // The one row that begins with CONVERT is the one that writes to `d`. A variable of
        // doubles is worth a warning itself, so the others must not have it, or their lines would
        // not count up.
        const bool hasDouble = std::string_view(code).starts_with("CONVERT");
        const ShaderPtr shader = readShader(std::string(R"(VK:fragment
            struct S { vec4 a; }
            struct S buffer layout(std430 set=0 binding=3) b;
            struct S push_constant known;
            vec4 in layout(location=0) given;
            vec4 out layout(location=0) color;
            vec4 global v; vec2 global pair; vec4[4] global list; int global i;
            mat4[2] global poses; ivec4 global whole; bool global truth;
            mat4 global turn; int[2] global numbers; uchar global byte; vec2[2] global pairs;
            bool global other; bool in gl_FrontFacing; int in flat gl_PrimitiveID; )") +
                                            (hasDouble ? "double global d;" : "") +
                                            R"(
            function @f(void)(vec3 inparm a) { RET }
            function @main(void)() {
                MOV v, given
                MOV i, 1
                MOV list[0], v
                MOV list[1], v
                MOV list[2], v
                MOV list[3], v
                )" + code + "\n MOV color, v\n RET }");
        // Must run before the compile. It moves the numbers of the whole shader, also those of the
        // frame, into constants if the length is not 0.
        nameNumbers(shader.get(), constantLength);
        Request request;
        request.param.shader = shader.get();
        request.binding.type = TZC_DESCRIPTOR_STORAGE_BUFFER;
        TZC_SHADER_EXECUTABLE_PROFILE sep;
        EXPECT_EQ(tzcInitializeSEP(&sep), ztSTATUS_OK);
        // Doubtful code compiles. The status is ztSTATUS_OK for all rows.
        const std::string console = request.compile(ztSTATUS_OK, &sep);
        EXPECT_THAT(console, testing::ContainsRegex(warning));
        // One line at most. A second remark on the same code, or one on the frame, fails here even
        // if the pattern was found.
        EXPECT_EQ(std::ranges::count(console, '\n'), *warning ? 1 : 0) << console;
        EXPECT_EQ(tzcFinalizeSEP(&sep), ztSTATUS_OK);
    };
    // Each row runs three times: with its numbers in the operands, as constants of one component,
    // and as the second component of a vector. The answer has to be the same, so the checks must
    // look through a constant to its value.
    for (const auto& [code, warning] : cases)
        for (const uint32_t constantLength : {0, 1, 2})
            expectWarning(code, warning, constantLength);
}

// Some of these loops are unrolled before anybody asks what they read.
TEST(Mistakes, WarnOfLoopsThatLackSomething) {
    // The usual body of a loop over a buffer: reads a vec4 at byte i and goes on by its 16 bytes.
    // Rows leave out `next` to make a loop that does not get on.
    const std::string load = "LOAD v, b, i\n", next = "ADD i, i, 16\n";
    // Puts code between a test at the top, which leaves when i has reached n, and a jump back.
    const auto from = [](const std::string& code) {  // tests at its top
        return "LABEL on:\n JMPC.ge out, i, n\n" + code + "JMP on\n LABEL out:";
    };
    // Here the code runs once before the first test, and the loop goes on while i is less than n.
    const auto until = [](const std::string& code) {  // tests at its bottom
        return "LABEL on:\n" + code + "JMPC.lt on, i, n";
    };
    // Makes a loop that ends only when a number is hit exactly. From "i, 3" it takes the name
    // before the comma and writes "ADD i, i, 3", and then jumps back as long as the bound is not
    // met.
    const auto count = [](const std::string& step, const std::string& bound) {
        return "LABEL on:\n ADD sum, sum, given\n ADD " + step.substr(0, step.find(',')) + ", " +
               step + "\n JMPC.ne on, " + bound;
    };
    // `unset` is for a sum that is read before anything was put into it, `endless` for a loop
    // whose test can never come out otherwise.
    const char *unset = "reads from 'sum' what nothing has written", *endless = "nothing leaves";
    // Steps of 3 from 0 give 15 and then 18, and pass over 16, while steps of 4 hit it. From 0 by
    // -4 it goes from -12 to -16 and misses -14. Ten times 0.1 in floats is not quite 1.0, but
    // eight times 0.125 is. With the bound `none`, which is 0, the loop is left at once. With
    // `few`, 5, and a step of 0, it never is.
    const std::tuple<std::string, const char*> cases[] = {
        {"MOV sum, 1.0\n" + from(load + "MUL sum, sum, v\n" + next), ""},
        {from(load + "MUL sum, sum, v\n" + next), unset},
        {from(load + "ADD sum, sum, v\n" + next), unset},
        {from(load + "MIN sum, v, sum\n" + next), unset},
        {from(load + "MAD sum, v, v, sum\n" + next), unset},
        {until(load + "MUL sum, sum, v\n" + next), unset},
        {from("JMPC.ge first, v.x, 1.0\n MOV sum, v\n LABEL first:\n" + load + "MUL sum, sum, v\n" +
              next),
         ""},
        {"MOV sum, 0.0\n" + from(load + "ADD sum, sum, v\n"), endless},
        // Each step adds 0, so nothing but the test is left when it is looked at.
        {"MOV sum, 0.0\n MOV total, 0\n" + from("ADD total, total, i\n") +
             "\n CONVERT sum.x, total",
         endless},
        {"MOV sum, 0.0\n MOV total, 0\n" + from("ADD total, total, i\n" + next) +
             "\n CONVERT sum.x, total",
         ""},
        {"MOV sum, 0.0\n" + count("i, 3", "i, 16"), "nothing leaves .* steps over the number"},
        {"MOV sum, 0.0\n" + count("i, 4", "i, 16"), ""},
        {"MOV sum, 0.0\n" + count("i, -4", "i, -14"), "steps over the number"},
        {"MOV sum, 0.0\n MOV v.x, 0.0\n" + count("v.x, 0.1", "v.x, 1.0"), "steps over the number"},
        {"MOV sum, 0.0\n MOV v.x, 0.0\n" + count("v.x, 0.125", "v.x, 1.0"), ""},
        {"MOV sum, 0.0\n" + from(load + "ADD sum, sum, v\n CONVERT i, v.x\n"), ""},
        {"MOV sum, 0.0\n" + from(load + "ADD sum, sum, v\n KILL.lt sum.x, 0.0\n"), ""},
        {"MOV sum, 0.0\n" + from(load + "ADD sum, sum, v\n JMPC.gt out, sum.x, 9.0\n"), ""},
        // Ends in its first round, since i is known.
        {"MOV sum, 0.0\n MOV i, 1\n LABEL on:\n LOAD v, b, 0\n ADD sum, sum, v\n"
         "JMPC.ne out, i, 0\n JMP on\n LABEL out:",
         ""},
        // Constants may be given to the shader to switch a loop off.
        {"MOV sum, 0.0\n LABEL on:\n JMPC.ge out, i, none\n" + load +
             "ADD sum, sum, v\n ADD i, i, none\n JMP on\n LABEL out:",
         ""},
        {"MOV sum, 0.0\n LABEL on:\n JMPC.ge out, i, few\n" + load +
             "ADD sum, sum, v\n ADD i, i, none\n JMP on\n LABEL out:",
         endless},
        // One round, or many that end in another way, may be what a uniform chooses between.
        {"MOV sum, 0.0\n LABEL on:\n" + load + "ADD sum, sum, v\n JMPC.lt on, n, 3", ""},
    };
    for (const auto& [code, warning] : cases) {
        SCOPED_TRACE(code);
        // n comes from an input, so no bound of n is known in advance, while i is known to start
        // at 0. `none` and `few` are uniforms with values of their own. `sum` is left without a
        // value, which the rows give it or not, and `color` reads it at the end.
        const ShaderPtr shader = readShader(R"(VK:fragment
            struct S { vec4 a; }
            struct S buffer layout(std430 set=0 binding=3) b;
            vec4 in layout(location=0) given;
            vec4 out layout(location=0) color;
            vec4 global v; vec4 global sum; int global i; int global n; int global total;
            int uniform none = int(0); int uniform few = int(5);
            function @main(void)() {
                MOV v, given
                CONVERT n, given.x
                MOV i, 0
                )" + code + "\n MOV color, sum\n RET }");
        Request request;
        request.param.shader = shader.get();
        request.binding.type = TZC_DESCRIPTOR_STORAGE_BUFFER;
        const std::string console = request.compile();
        EXPECT_THAT(console, testing::ContainsRegex(warning));
        // Also a loop that lacks two things may give only one line.
        EXPECT_EQ(std::ranges::count(console, '\n'), *warning ? 1 : 0) << console;
    }
}

// The last round of an unrolled loop has an index behind the end, and a test before it.
TEST(Mistakes, NoWarningOfIndicesThatATestKeepsInside) {
    // Four elements, and k runs from 1 to 4. In the round with k = 4 the JMPC skips the access.
    // When the loop is unrolled, a copy of the access with the index 4 is left behind that test,
    // and it may not be told, whether it is a read or a write, by LDARR and STARR or by an index
    // in the operand.
    const char* accesses[] = {
        "LDARR v, list, k\n ADD sum, sum, v\n",
        "ADD sum, sum, list[k.x]\n",
        "STARR list, k, sum\n",
        "MOV list[k.x], sum\n",
        "LDARR v, table, k\n ADD sum, sum, v\n",
        "ADD sum, sum, vec4 columns[k.x]\n",
    };
    for (const char* access : accesses) {
        SCOPED_TRACE(access);
        // `table`, `list` and `columns` all have four elements or columns, so one bound serves
        // each access.
        const ShaderPtr shader = readShader(R"(VK:fragment
            vec4 in layout(location=0) given;
            vec4 out layout(location=0) color;
            vec4[4] uniform table = {vec4(1.0, 2.0, 3.0, 4.0), vec4(5.0, 6.0, 7.0, 8.0),
                                     vec4(1.5, 2.5, 3.5, 4.5), vec4(5.5, 6.5, 7.5, 8.5)};
            vec4[4] global list; mat4 global columns; vec4 global v; vec4 global sum;
            int global i; int global k;
            function @main(void)() {
                MOV sum, given
                MOV list[0], given
                MOV list[1], given.yzwx
                MOV list[2], given.zwxy
                MOV list[3], given.wxyz
                MOV columns, 1.0
                MOV i, 0
                LABEL on:
                ADD k, i, 1
                JMPC.ge next, k, 4
                )" + std::string(access) + R"(
                LABEL next:
                ADD i, i, 1
                JMPC.lt on, i, 4
                ADD color, sum, list[3]
                RET })");
        Request request;
        request.param.shader = shader.get();
        // Any word at all would be a false alarm.
        EXPECT_EQ(request.compile(), "");
    }
}

// An offset that goes up by less than an element has can only be the number of one.
TEST(Mistakes, WarnOfOffsetsThatCountElements) {
    // Cut off on purpose: gl_LocalInvocationIndex and gl_LocalInvocationID both begin so, and one
    // pattern serves for the two.
    const std::string local = "'gl_LocalInvocationI",
                      bytes = ".* for an offset, which counts bytes";
    // i starts at 0, and the code of the row has to bring it on. `count` is either n, which is
    // read from memory, or a plain number.
    const auto loop = [](const std::string& code, const char* count) {
        return "MOV i, 0\n LABEL on:\n" + code + "JMPC.lt on, i, " + count;
    };
    // An offset counts bytes. If it goes up by 1 and the access takes 4 bytes, each would lie over
    // three quarters of the one before, so it must be the number of an element. Multiplied by 4,
    // or added up by 1 and 3 in one round, it is fine, and for a uchar a step of 1 is right. In
    // the row with the count 4 the rounds are known, and the message has the offset 1 in place of
    // a name.
    const std::tuple<std::string, const char*, std::string> cases[] = {
        {"LOAD v, b, uint gl_LocalInvocationIndex", "uint", local + bytes},
        {"LOAD v, b, uint gl_GlobalInvocationID.x", "uvec4", "'gl_GlobalInvocationID'" + bytes},
        {"LOAD v, b, uint gl_LocalInvocationIndex", "uchar", ""},
        {"AND_BITWISE n, gl_GlobalInvocationID.x, 3u\n JMPC.ne on, n, 0u\n"
         "LOAD v, b, uint gl_GlobalInvocationID.x\n LABEL on:",
         "uint", ""},
        {"MUL i, gl_LocalInvocationIndex, 4u\n LOAD v, b, i", "uint", ""},
        {"MIN i, gl_LocalInvocationID.y, n\n ADD i, i, 16\n LOAD v, b, i", "uint", local + bytes},
        {"MUL i, gl_LocalInvocationID.y, n\n ADD i, i, 16\n LOAD v, b, i", "uint", ""},
        {"MUL i, gl_LocalInvocationID.y, 4u\n LOAD v, 64u, i", "uint", "a number for an address"},
        {"LOAD v, n, 0u\n LOAD v, 16u, n", "uint", ""},
        {"MOV pair.x, gl_LocalInvocationID.x\n MUL pair.y, gl_LocalInvocationID.x, 4u\n"
         "MIN pair, pair, n\n LOAD v, b, uint pair.y",
         "uint", ""},
        {loop("LOAD v, b, i\n STORE v, b, 0u, v\n ADD i, i, 1\n", "n"), "uint", "'i'" + bytes},
        {loop("LOAD v, b, i\n STORE v, b, 0u, v\n ADD i, i, 1\n ADD i, i, 3\n", "n"), "uint", ""},
        {loop("LOAD v, b, i\n STORE v, b, 0u, v\n ADD i, i, 4\n", "n"), "uint", ""},
        {loop("LOAD v, b, i\n STORE v, b, 0u, v\n ADD i, i, 1\n", "4"), "uint", "the offset 1, "},
        {loop("LSHIFT n, i, 2\n LOAD v, b, n\n STORE v, b, 0u, v\n ADD i, i, 1\n", "4"), "uint",
         ""},
    };
    for (const auto& [code, type, warning] : cases) {
        SCOPED_TRACE(code + " " + type);
        // The type of the row is that of `v`, and decides how many bytes an access takes. n is
        // loaded from the buffer, so nothing is known of it: a product with n may well be a number
        // of bytes.
        const ShaderPtr shader = readShader(
            "VK:compute\ngroup_size 4 4 1\nuint in gl_LocalInvocationIndex;"
            "uvec3 in gl_GlobalInvocationID; uvec3 in gl_LocalInvocationID;"
            "uint global i; uint global n; uvec2 global pair; " +
            std::string(type) +
            " global v; struct Data { uint[99] a; }"
            "struct Data buffer layout(std430 set=0 binding=3) b;\n"
            "function @main(void)() {\n LOAD n, b, 16u\n" +
            code + "\n STORE v, b, 0u, v\n RET }");
        Request request;
        request.param.shader = shader.get();
        request.binding.type = TZC_DESCRIPTOR_STORAGE_BUFFER;
        const std::string console = request.compile();
        EXPECT_THAT(console, testing::ContainsRegex(warning));
        // The type names and texts are strings here, so the quiet rows are known by empty().
        EXPECT_EQ(std::ranges::count(console, '\n'), warning.empty() ? 0 : 1) << console;
    }
}

// Each invocation has an element of its own, if all run the access.
TEST(Mistakes, WarnOfSharedMemoryThatIsTooSmallForTheGroup) {
    // Lets only the invocations with x below 4 get to the access. For them x * 8 stays within the
    // 32 bytes, but x is known to go up to 7, so the check has to leave out what not all of them
    // run.
    const std::string guard = "JMPC.ge out, gl_LocalInvocationID.x, 4u\n";
    // The group is 8 wide and 2 high, so x goes to 7 and y to 1, and `s` has 32 bytes. x * 4 ends
    // at 7 * 4 + 4 = 32 and fits. x * 16 ends at 112 + 4 = 116. With 4 added to x * 4 the end is
    // 36, and so it is for a uvec2, which takes 8 bytes from 28 on. y * 16 ends at 20.
    const std::pair<std::string, const char*> cases[] = {
        {"MUL i, gl_LocalInvocationID.x, 4u\n STORE n, s, i, 7u", ""},
        {"MUL i, gl_LocalInvocationID.x, 16u\n STORE n, s, i, 7u", "to byte 116 of .* has 32"},
        {"LSHIFT i, gl_LocalInvocationID.x, 4\n STORE n, s, i, 7u", "to byte 116 of .* has 32"},
        {"MUL i, gl_LocalInvocationID.x, 4u\n ADD i, i, 4u\n STORE n, s, i, 7u",
         "to byte 36 of .* has 32"},
        {"MUL i, gl_LocalInvocationID.x, 4u\n ADD i, i, 0u\n STORE uvec2 pair, s, i, 7u",
         "to byte 36 of .* has 32"},
        {"MUL i, gl_LocalInvocationID.x, 4u\n ADD i, i, -4\n STORE n, s, i, 7u", ""},
        {"MUL i, gl_LocalInvocationID.x, 4u\n LOAD bytes, b, 0u\n STORE bytes, s, i, bytes", ""},
        {"MUL i, gl_LocalInvocationID.x, 8u\n LOAD bytes, b, 0u\n STORE bytes, s, i, bytes",
         "to byte 60 of .* has 32"},
        {"MUL i, gl_LocalInvocationID.y, 16u\n STORE n, s, i, 7u", ""},
        {"LSHIFT pair, uvec2 gl_LocalInvocationID.xy, 4u\n STORE n, s, uint pair.y, 7u", ""},
        {"LSHIFT pair, uvec2 gl_LocalInvocationID.xy, 4u\n STORE n, s, uint pair.x, 7u",
         "to byte 116 of .* has 32"},
        {guard + "MUL i, gl_LocalInvocationID.x, 8u\n STORE n, s, i, 7u", ""},
        {"MUL i, gl_LocalInvocationID.x, 16u\n STORE n, b, i, 7u", ""},
    };
    for (const auto& [code, warning] : cases) {
        SCOPED_TRACE(code);
        // The code stores to `s` and reads it behind LABEL `out` for every row, so that the memory
        // has a use and nothing is read unwritten. The label is there also when no row jumps to
        // it.
        const ShaderPtr shader = readShader(
            "VK:compute\ngroup_size 8 2 1\nuvec3 in gl_LocalInvocationID; uint global i;"
            "uint global n; uvec2 global pair; ucvec4 global bytes; uint buffer shared s size 32; "
            "struct Data { "
            "uint[99] a; }"
            "struct Data buffer layout(std430 set=0 binding=3) b;\n"
            "function @main(void)() {\n" +
            code +
            "\n LABEL out:\n STORE n, s, 0u, 1u\n LOAD n, s, 0u\n STORE n, b, 0u, n\n RET }");
        Request request;
        request.param.shader = shader.get();
        request.binding.type = TZC_DESCRIPTOR_STORAGE_BUFFER;
        const std::string console = request.compile();
        EXPECT_THAT(console, testing::ContainsRegex(warning));
        EXPECT_EQ(std::ranges::count(console, '\n'), *warning ? 1 : 0) << console;
    }
}

// Nothing that the function does may end the loop.
TEST(Mistakes, WarnOfEndlessLoopsThatCallFunctions) {
    // The first part goes into the function, the second is the test in the loop. A loop is endless
    // if neither main nor the function changes what the test reads, and the function cannot end
    // the shader. KILL in the function is a way out. ADD to i is one too, but only if a test looks
    // at i, and the row with no test shows that.
    for (const auto& [code, test, isNoticed] :
         {std::tuple{"ADD sum, sum, sum", "JMPC.ge out, i, n", true},
          {"ADD i, i, 1", "JMPC.ge out, i, n", false},
          {"KILL.lt sum.x, 0.0", "JMPC.ge out, i, n", false},
          {"ADD sum, sum, sum", "JMPC.ge out, i, 5", true},  // never true, so the test is removed
          {"ADD i, i, 1", "JMPC.ge out, i, 5", false},
          {"KILL.lt sum.x, 0.0", "JMPC.ge out, i, 5", false},
          {"ADD i, i, 1", "", true},
          {"KILL.lt sum.x, 0.0", "", false}}) {
        // i starts at 0 and main does not change it. Whatever brings it on must happen in `f`, so
        // the check has to look into the function that the loop calls.
        const ShaderPtr shader = readShader(R"(VK:fragment
            vec4 in layout(location=0) given;
            vec4 out layout(location=0) color;
            vec4 global sum; int global i; int global n;
            function @f(void)() { )" + std::string(code) +
                                            R"(
                RET }
            function @main(void)() {
                MOV     sum, given
                CONVERT n, given.x
                MOV     i, 0
                LABEL   on:
)" + test + R"(
                ADD     sum, sum, given
                CALL    @f
                JMP     on
                LABEL   out:
                MOV     color, sum
                RET })");
        Request request;
        request.param.shader = shader.get();
        const std::string console = request.compile();
        EXPECT_EQ(console.find("a loop that nothing leaves") != console.npos, isNoticed)
            << code << console;
    }
}

// Without a destination the value says what lies in memory.
TEST(Mistakes, OfAtomicsWhoseResultNobodyWantsAreNamed) {
    // An atomic access takes its type from the destination as a rule. If nobody wants the result
    // there is none, and what is left to go by is the type of the value. The rows that pass and
    // those that do not must come out as they would with a destination.
    const struct {
        // `b` has a float at byte 0 and a uint at byte 4, and `s` has 16 bytes. So an offset of 6
        // splits a number, an access at 0 takes a float for a uint, and one at 16 reaches to byte
        // 20.
        const char* code;
        ztSTATUS status;
        const char* words;  // empty for none
    } cases[] = {
        {"ATOMADD u, b, 4u, 1u", ztSTATUS_OK, ""},
        {"ATOMCMPXCHG u, b, 4u, pair", ztSTATUS_OK, ""},
        {"ATOMXCHG u, b, 0u, 1.0", ztSTATUS_OK, ""},
        {"ATOMADD u, b, 6u, 1u", ztSTATUS_INVALID_DATA, "ATOMADD .* offset 6 into 'b'"},
        {"ATOMADD u, b, 4u, pair", ztSTATUS_INVALID_DATA, "ATOMADD .* types uint and uvec2"},
        {"ATOMCMPXCHG u, b, 4u, 1u", ztSTATUS_INVALID_DATA, "ATOMCMPXCHG .* types uvec2 and uint"},
        {"ATOMADD u, b, 0u, 1.0", ztSTATUS_OK, "ATOMADD .* works on floats"},
        {"ATOMADD u, s, 0u, uchar 1", ztSTATUS_OK, "ATOMADD .* works on the type uchar"},
        {"ATOMADD u, b, 0u, 1u", ztSTATUS_OK, "ATOMADD .* takes 'f' of 'b' for uint"},
        {"ATOMADD u, s, 16u, 1u", ztSTATUS_OK, "ATOMADD .* reaches to byte 20 of 's'"},
    };
    for (const auto& [code, status, words] : cases) {
        SCOPED_TRACE(code);
        const ShaderPtr shader = readShader(std::string(R"(VK:compute
            group_size 1 1 1
            struct S { float f; uint u; }
            struct S buffer layout(std430 set=0 binding=3) b;
            uint buffer shared s size 16;
            uint global u; uvec2 global pair;
            function @main(void)() {
                MOV pair, 1u
                STORE u, s, 0u, 0u
                )") + code + "\n RET }");
        // The reader wants a destination in the text, so each row names `u`, and it is taken away
        // again here. The STORE of the frame is no atomic and keeps its own.
        for (NUR_Inst* inst : tzc::instsOf(shader->mainFunction))
            if (tzc::isAtomic(inst->opcode)) {
                // An operand as it is when new, without a symbol or a type.
                ASSERT_EQ(NUR_Function_NewOperand(shader->mainFunction, &inst->dest), TZC_OK);
                // Marks it as the destination, which a new operand does not know of itself.
                inst->dest->isDest = 1;
            }
        Request request;
        request.param.shader = shader.get();
        request.binding.type = TZC_DESCRIPTOR_STORAGE_BUFFER;
        const std::string console = request.compile(status);
        EXPECT_THAT(console, testing::ContainsRegex(words));
        EXPECT_EQ(std::ranges::count(console, '\n'), *words ? 1 : 0) << console;
    }
}

TEST(Mistakes, WithImagesAreNamed) {
    // The descriptor of a storage image, which is the usual one. Some rows pass others to see
    // whether the layout suits what the code does with the image.
    constexpr uint32_t kStored = TZC_DESCRIPTOR_STORAGE_IMAGE;
    // The plain case: `p` is an ivec2, as a place in a 2D image needs, and `v` is the texel. Rows
    // for types, formats and descriptors reuse it, so that the code is not what they are refused
    // for.
    const std::string store = "IMG_STORE v, img, p, v";
    const struct {
        // Type, storage class, and sometimes a qualifier or a format in front of the binding. The
        // number after image_format is read as hexadecimal: 45 in the text is the 69 of the
        // message.
        const char* type;
        std::string code;
        // Goes into the binding of the request. An image that is stored to must not be given as
        // sampled, as a buffer of texels or as an attachment. One that is only read may be an
        // attachment.
        uint32_t descriptor;
        ztSTATUS status;
        const char* words;
    } rows[] = {
        {"image_2d uniform", store, kStored, ztSTATUS_OK, ""},
        {"image_2d uniform", "IMG_STORE v, img, v, v", kStored, ztSTATUS_INVALID_DATA,
         "a vec4 for the place of a texel in 'img', whose type is image_2d"},
        {"image_2d uniform", "IMG_STORE v, img, p.x, v", kStored, ztSTATUS_INVALID_DATA,
         "a int for the place"},
        {"image_2d uniform", "INTRINSIC v, image_store, [img, v, v]", kStored,
         ztSTATUS_INVALID_DATA, "image_store .* a vec4 for the place"},
        {"image_2d uniform", "INTRINSIC v, image_load, [img, v]", kStored, ztSTATUS_INVALID_DATA,
         "image_load .* a vec4 for the place"},
        {"image_2d uniform", "INTRINSIC v, image_addr, [img, v]", kStored, ztSTATUS_INVALID_DATA,
         "image_addr .* a vec4 for the place"},
        {"sampler2D uniform", "INTRINSIC v, image_fetch, [img, v]", kStored, ztSTATUS_INVALID_DATA,
         "image_fetch .* types vec4 and int"},
        {"image_2d uniform", "IMG_LOAD v, img, v, 0", kStored, ztSTATUS_OK,
         "IMG_LOAD .* floats for the place of a texel in 'img', which takes whole numbers"},
        {"subpassInput uniform", "ADD v, v, v\nIMG_LOAD v, img, v, 0",
         TZC_DESCRIPTOR_INPUT_ATTACHMENT, ztSTATUS_OK, ""},
        {"image_2d uniform", "IMG_READ v, img, p", kStored, ztSTATUS_OK, ""},
        {"image_2d uniform", "IMG_READ v, img, p, 0", kStored, ztSTATUS_OK, ""},
        {"image_2d uniform", "IMG_READ v, img, p, v", kStored, ztSTATUS_INVALID_DATA,
         "IMG_READ .* a texel, a vec4, in source 2, as IMG_WRITE takes it"},
        {"uimage_2d uniform", store, kStored, ztSTATUS_INVALID_DATA, "types uimage_2d and vec4"},
        {"image_3d uniform", "IMG_STORE v, img, q, v", kStored, ztSTATUS_INVALID_DATA,
         "IMG_STORE .* is not for a image_3d, which NUR_INTRIN_IMAGE_LOAD and"},
        {"image_3d uniform", "IMG_WRITE_3D v, img, q, v", kStored, ztSTATUS_INVALID_DATA,
         "IMG_WRITE_3D .* is not for a image_3d, which NUR_INTRIN_IMAGE_LOAD and"},
        {"image_3d uniform", "IMG_STORE v, image_2d img, p, v", kStored, ztSTATUS_INVALID_DATA,
         "IMG_STORE .* takes 'img', a image_3d, for a image_2d"},
        {"image_2d uniform", "IMG_STORE_3D v, img, q, v", kStored, ztSTATUS_INVALID_DATA,
         "IMG_STORE_3D .* is not for a image_2d"},
        {"sampler2D uniform", store, kStored, ztSTATUS_INVALID_DATA, "the texture 'img'"},
        {"struct S { vec4 m; } struct S buffer", store, TZC_DESCRIPTOR_STORAGE_BUFFER,
         ztSTATUS_INVALID_DATA, "IMG_STORE .* takes for an image 'img'"},
        {"image_2d uniform", "IMG_STORE v, p, p, v", kStored, ztSTATUS_INVALID_DATA,
         "types ivec2 and image_2d"},
        {"image_2d uniform", "IMG_STORE v, img, p, vec3 v.xyz", kStored, ztSTATUS_OK,
         "makes more components than 'v' has"},
        {"image_2d uniform read_only", store, kStored, ztSTATUS_OK, "the qualifier of 'img'"},
        {"image_2d uniform write_only", "IMG_LOAD v, img, p, 0", kStored, ztSTATUS_OK,
         "the qualifier of 'img'"},
        {"image_2d uniform", store, TZC_DESCRIPTOR_SAMPLED_IMAGE, ztSTATUS_INVALID_ARGUMENT,
         "what is only sampled at set 0, binding 3"},
        {"image_2d uniform", store, TZC_DESCRIPTOR_COMBINED_IMAGE_SAMPLER,
         ztSTATUS_INVALID_ARGUMENT, "what is only sampled at set 0, binding 3"},
        {"image_2d uniform", store, TZC_DESCRIPTOR_STORAGE_TEXEL_BUFFER, ztSTATUS_INVALID_ARGUMENT,
         "a buffer of texels at set 0, binding 3"},
        {"image_2d uniform", store, TZC_DESCRIPTOR_INPUT_ATTACHMENT, ztSTATUS_INVALID_ARGUMENT,
         "an input attachment at set 0, binding 3"},
        {"image_2d uniform", "IMG_LOAD v, img, p, 0", TZC_DESCRIPTOR_INPUT_ATTACHMENT, ztSTATUS_OK,
         ""},
        {"subpassInput uniform", "IMG_LOAD v, img, p, 0", TZC_DESCRIPTOR_INPUT_ATTACHMENT,
         ztSTATUS_OK, "IMG_LOAD .* one texel of the attachment 'img' for all fragments"},
        {"subpassInputMS uniform", "IMG_LOAD v, img, p, 0", TZC_DESCRIPTOR_INPUT_ATTACHMENT,
         ztSTATUS_INVALID_DATA, "IMG_LOAD .* names no sample of an attachment, .* 'img'"},
        {"subpassInputMS uniform", "INTRINSIC v, image_load, [img, p]",
         TZC_DESCRIPTOR_INPUT_ATTACHMENT, ztSTATUS_INVALID_DATA, "image_load .* names no sample"},
        {"image_2d_mssa uniform", "IMG_READ v, img, p", kStored, ztSTATUS_INVALID_DATA,
         "IMG_READ .* no single sample of the image 'img'"},
        {"image_2d_mssa uniform", store, kStored, ztSTATUS_INVALID_DATA, "no single sample"},
        {"image_2d_array_mssa uniform", "INTRINSIC v, image_load, [img, q]", kStored,
         ztSTATUS_INVALID_DATA, "image_load .* no single sample of the image 'img'"},
        {"image_2d uniform layout(image_format=3)", store, kStored, ztSTATUS_OK, ""},
        {"image_2d uniform layout(image_format=3)", "IMG_STORE v, img, p, v.x", kStored,
         ztSTATUS_OK, ""},
        {"image_2d uniform layout(image_format=2)", "IMG_STORE v, img, p, v.x", kStored,
         ztSTATUS_OK, "IMG_STORE .* one number of 'v' to all channels of 'img'"},
        {"image_2d uniform layout(image_format=2)", "IMG_STORE v, img, p, 0.0", kStored,
         ztSTATUS_OK, ""},
        {"image_2d uniform layout(image_format=45)", store, kStored, ztSTATUS_INVALID_DATA,
         "'img' .* the format 69, and no NUR_IMAGE_ has"},
        {"image_2d uniform layout(image_format=9)", store, kStored, ztSTATUS_INVALID_DATA,
         "'img' .* a format of integers, and the type image_2d"},
    };
    for (const auto& [type, code, descriptor, status, words] : rows) {
        SCOPED_TRACE(std::string(type) + " " + code);
        // `type` may bring a layout(...) of its own, so the text can hold two of them in a row. v,
        // p and q get values first: without them the rows might be told that something is read
        // unwritten.
        const ShaderPtr shader = readShader(
            "VK:compute\ngroup_size 1 1 1\n" + std::string(type) +
            " layout(set=0 binding=3) img; vec4 global v; ivec2 global p; ivec3 global q;"
            "function @main(void)() { MOV v, 0.5\n MOV p, 1\n MOV q, 1\n" +
            code + "\n RET }");
        Request request;
        request.param.shader = shader.get();
        request.binding.type = descriptor;
        const std::string console = request.compile(status);
        EXPECT_THAT(console, testing::ContainsRegex(words));
        // Refusals too are held to one line, unlike in the tests that go by faultOfReport alone.
        EXPECT_EQ(std::ranges::count(console, '\n'), *words ? 1 : 0) << console;
    }
}

// Each shader has its own.
TEST(Mistakes, OfEachKindTheFirstIsTold) {
    // Three LOADs take a member for another type: byte 0 is an int read as a float, byte 8 a float
    // read as an int, byte 4 a uint read as a float. Two BARRIERs are doubtful as well. That makes
    // two kinds, and of each kind one line.
    const std::string code = R"(
        struct S { int n; uint u; float f; }
        struct S buffer layout(std430 set=0 binding=3) b;
        vec4 out layout(location=0) color;
        float global a; int global i;
        function @main(void)() {
            LOAD a, b, 0u
            LOAD i, b, 8u
            LOAD a, b, 4u
            BARRIER
            BARRIER
            CONVERT color, i
            MOV color.x, a
            RET
        })";
    // Runs twice, with a shader read anew. If the library kept in mind for good what it has told,
    // the second would be silent.
    for (int shader = 0; shader < 2; ++shader) {
        const ShaderPtr read = readShader("VK:fragment" + code);
        Request request;
        request.param.shader = read.get();
        request.binding.type = TZC_DESCRIPTOR_STORAGE_BUFFER;
        const std::string console = request.compile();
        EXPECT_THAT(console, testing::ContainsRegex("takes 'n' of 'b' for float.*\n.*BARRIER"));
        // Two lines for five doubtful instructions.
        EXPECT_EQ(std::ranges::count(console, '\n'), 2) << console;
    }
}

TEST(Mistakes, WarnOfAConstantVectorThatIsReadAsOneNumber) {
    // The operand has the swizzle xyzw both times. As a vec4 it reads the whole constant. As a
    // single float it has room for one number, and the other three are lost.
    for (const uint32_t typeId : {NUR_TYPE_FLOAT, NUR_TYPE_FLOAT_X4}) {
        Request request;
        const float numbers[32] = {1, 2, 3, 4};
        uint32_t id;
        ASSERT_EQ(NUR_Shader_AddConstant(request.shader.get(), NUR_TYPE_FLOAT_X4, numbers, &id),
                  TZC_OK);
        NUR_Operand* source = request.inst(NUR_OP_ADD)->src[1];
        // The type is that of the operand alone. The constant is a vec4 in both rounds.
        NUR_Operand_SetConst(source, typeId, id);
        NUR_Operand_SetSwizzle(source, NUR_SWIZZLE_XYZW);
        EXPECT_THAT(request.compile(),
                    testing::ContainsRegex(
                        typeId == NUR_TYPE_FLOAT ? "ADD .* reads a constant as one number" : "^$"));
    }
}

// In memory they may have them.
TEST(Mistakes, WarnOfGapsBetweenTheColumnsOfAConstant) {
    // A mat3 takes 9 words, one column directly behind the other. Who pads each column to four
    // words has a word that is not 0 behind the ninth: here the 1 at index 10. For a mat2, with 4
    // words, the 1 at index 5 is the telling one. The arrays have 32 words because the check looks
    // behind those that the type needs.
    constexpr float kPacked[32] = {1, 2, 3, 4, 5, 6, 7, 8, 9},
                    kWithGaps[32] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0};
    // The same words are quiet as a mat4X3, whose 12 words include index 10. A vector has no
    // columns, so numbers behind its third one mean nothing.
    const std::tuple<uint32_t, const float*, const char*> cases[] = {
        {NUR_TYPE_MAT3, kPacked, ""},
        {NUR_TYPE_MAT3, kWithGaps, "mat3 in the fragment stage goes on behind its 9 words"},
        {NUR_TYPE_MAT2, kWithGaps, "mat2 in the fragment stage goes on behind its 4 words"},
        {NUR_TYPE_MAT4X3, kWithGaps, ""},
        {NUR_TYPE_FLOAT_X3, kPacked, ""},
    };
    const ShaderPtr shader = readShader("VK:fragment\n");
    for (const auto& [typeId, words, warning] : cases) {
        hepTestCaptureConsole();
        // The constant is added all the same, and the caller may do without its id.
        EXPECT_EQ(NUR_Shader_AddConstant(shader.get(), typeId, words, nullptr), TZC_OK);
        const std::string console = hepTestTakeConsole();
        EXPECT_THAT(console, testing::HasSubstr(warning));
        EXPECT_EQ(console.empty(), !*warning) << console;
    }
}

// By them passes know where the shader begins.
TEST(Mistakes, TheFlagsOfMainMayBeReplaced) {
    // Overwrites all flags of main, also those that were set when the shader was read. The compile
    // then has to know main by something else.
    Request request;
    request.shader->mainFunction->flags = NUR_FUNCFLAG_NOINLINE;
    TZC_SHADER_EXECUTABLE_PROFILE sep;
    EXPECT_EQ(tzcInitializeSEP(&sep), ztSTATUS_OK);
    EXPECT_EQ(request.compile(ztSTATUS_OK, &sep), "");
    // An end above 0 means that instructions came out. Silence and ztSTATUS_OK alone would also
    // fit a shader that was taken to be empty.
    EXPECT_GT(sep.endPC, 0u);
    EXPECT_EQ(tzcFinalizeSEP(&sep), ztSTATUS_OK);
}

TEST(Mistakes, WarnOfResultsThatNobodyGets) {
    // A function that writes to a parameter which only goes in gives the caller nothing. It is
    // told if the written value is not read any more. If the function goes on working with it, as
    // with `MOV v, result`, the parameter serves as a variable, and that is fine. So are ioparm
    // and outparm, which go back to the caller.
    for (const auto& [parameter, code, isNoticed] :
         {std::tuple{"inparm", "MOV result, 1.0", true},
          {"inparm", "ADD result, result, 1.0", true},
          {"inparm", "MUL result, result, 2.0\nMOV v, result", false},
          {"ioparm", "ADD result, result, 1.0", false},
          {"outparm", "MOV result, 1.0", false}}) {
        // main gives v a value, passes it and shows it afterwards, so an argument that comes back
        // has a use.
        const ShaderPtr shader = readShader(std::string(R"(VK:fragment
            vec4 out layout(location=0) color;
            vec4 global v;
            function @f(void)(vec4 )") + parameter +
                                            " result) { " + code + R"(
                RET }
            function @main(void)() {
                MOV v, 0.5
                PARM @f, [v]
                CALL @f
                MOV color, v
                RET
            })");
        Request request;
        request.param.shader = shader.get();
        const std::string console = request.compile();
        EXPECT_EQ(console.find("'result', which is no NUR_STORAGE_OUTPARM") != console.npos,
                  isNoticed)
            << console;
    }
}

// A range may begin before the block. The offsets in the code count from the block all the same.
TEST(Mistakes, PushConstantsThatBeginInTheirRangeGiveNoWarning) {
    // The block lies at bytes 16 to 32, and the range goes from 0 to 32 and so covers it. The LOAD
    // has the offset 0, which counts from the beginning of the block. If it were counted from that
    // of the range, the access would seem to lie before the block.
    Request request;
    nurSymbolSetOffset(request.symbol("pushed"), 16);
    request.range = {0, 32};
    EXPECT_EQ(request.compile(), "");
}

// Else code would read them from the buffer that is bound there.
TEST(Mistakes, PushConstantsTakeNoBinding) {
    // Gives the push constants the same set and binding as `surface`, which is the worst case:
    // there is a buffer at that place to be read by mistake.
    Request request;
    nurSymbolSetBinding(request.symbol("pushed"), 0, 3);
    TZC_SHADER_EXECUTABLE_PROFILE sep;
    EXPECT_EQ(tzcInitializeSEP(&sep), ztSTATUS_OK);
    // The $ behind the line break lets nothing follow this message.
    EXPECT_THAT(request.compile(ztSTATUS_OK, &sep),
                testing::ContainsRegex("'pushed' .* takes no binding\n$"));
    const NUR_Symbol *pushed = request.symbol("pushed"), *surface = request.symbol("surface");
    // Tells where the address of a block is kept: from the block to the uniform that holds its
    // address, and from there to the register and the channels. Two blocks may share a register
    // and differ in the channels, so both count.
    const auto placeOf = [](const NUR_Symbol* block) {
        const NUR_Uniform* address =
            tzc::symbolAt(tzc::shaderOf(block), block->uniformBlock->uniformId)->uniform;
        return std::pair(address->hwReg, address->swizzle);
    };
    // At the same place the code would read `pushed` from the buffer of `surface`.
    EXPECT_NE(placeOf(pushed), placeOf(surface));
    EXPECT_EQ(tzcFinalizeSEP(&sep), ztSTATUS_OK);
}

TEST(Mistakes, WarnOfTwoDescriptorsAtOnePlace) {
    Request request;
    // The first is the binding of Request, the second a sampler at the same set and number. Copied
    // by value, so the request's own binding stays as it is.
    const TZC_PROG_VK_BINDING twins[] = {request.binding, {TZC_DESCRIPTOR_SAMPLER, 0, 3, 1}};
    request.layout.bindings = twins;
    // Has to go up together with the pointer. With a count of 1 the second descriptor would not be
    // seen.
    request.layout.bindingCount = 2;
    EXPECT_THAT(request.compile(), testing::HasSubstr("two descriptors at set 0, binding 3"));
}

// A qualifier is a promise about the accesses. Reading breaks write_only, and storing breaks
// read_only. An atomic exchange writes too, so it counts as a store. `volatile` promises nothing
// of the sort.
TEST(Mistakes, WarnOfQualifiersThatAreBroken) {
    const struct {
        const char* qualifier;
        const char* access;
        bool isNoticed;
    } cases[] = {
        {"read_only", "LOAD v, b, 0u", false},           {"read_only", "STORE v, b, 0u, v", true},
        {"read_only", "ATOMXCHG v.x, b, 0u, 1.0", true}, {"write_only", "STORE v, b, 0u, v", false},
        {"write_only", "LOAD v, b, 0u", true},           {"volatile", "LOAD v, b, 0u", false},
    };
    for (const auto& [qualifier, access, isNoticed] : cases) {
        SCOPED_TRACE(std::string(qualifier) + " " + access);
        // The qualifier stands between `buffer` and the layout. v is written before the access and
        // shown behind it, so that neither a load nor a store is without a use.
        const ShaderPtr shader = readShader(std::string(R"(VK:fragment
            struct S { vec4 a; }
            struct S buffer )") + qualifier +
                                            R"( layout(std430 set=0 binding=3) b;
            vec4 out layout(location=0) color;
            vec4 global v;
            function @main(void)() {
                MOV v, 0.5
                )" + access + "\n MOV color, v\n RET }");
        Request request;
        request.param.shader = shader.get();
        request.binding.type = TZC_DESCRIPTOR_STORAGE_BUFFER;
        const std::string console = request.compile();
        EXPECT_EQ(console.find("the qualifier of 'b'") != console.npos, isNoticed) << console;
    }
}

TEST(Mistakes, WarnOfAFunctionWhoseResultIsLost) {
    const ShaderPtr shader = readShader(R"(VK:fragment
        vec4 out layout(location=0) color;
        function @main(void)() {
            MOV       color, 0.5
            INTRINSIC color, sqrt, [color]
            RET
        })");
    // The reader always gives an INTRINSIC its destination, so it is taken away here by its kind.
    // sqrt does nothing but compute a result, so the call without one is useless, and this is said
    // without a refusal.
    Request::inst(NUR_OP_INTRINSIC, shader.get())->dest->kind = NUR_OPND_UNDEF;
    Request request;
    request.param.shader = shader.get();
    request.param.resourceLayout = nullptr;
    EXPECT_THAT(request.compile(), testing::HasSubstr("sqrt in the fragment stage has no dest"));
}

// By the rules of std140: `list` begins at byte 32, `inner` at 80 and `m` at 112.
TEST(Mistakes, WarnOfBytesThatAreNoMember) {
    // Each access is held against the members of the block. Behind `flag` the vec3 `k` lies at 16
    // and `l` at 28. `end` is at 160, `h` and `g` at 176, `points` at 192 and `rows` at 224. So 20
    // is within `k` and a vec3 from there runs over its end at 28, and 140 is the gap behind the
    // second column of `m`, which begins at 128.
    const struct {
        // Offsets that are computed are followed back to i. i * 16 + 32 goes through `list` by its
        // elements, 16 bytes apart, and i * 4 + 32 does not, unless i itself goes up by 4 or has
        // its two lowest bits cleared by AND_BITWISE with 12. (i + 2) * 16 comes to the same as i
        // * 16 + 32 and is quiet too.
        const char* access;
        // A plain piece of the text and no pattern, so brackets need no care.
        const char* warning;  // empty for none
    } cases[] = {
        {"LOAD i, b, 0u", ""},
        {"LOAD f, b, 0u", "'flag' of 'b' for float, and its type is int"},
        {"LOAD f, b, 4u", "byte 4 of 'b', behind 'flag'"},
        {"LOAD v, b, 16u", ""},  // a front end may read a register whole
        {"LOAD v.xyz, b, 20u", "byte 20 of 'b', and goes on behind 'k'"},
        {"LOAD f, b, 24u", ""},
        {"LOAD i, b, 24u", "'k' of 'b' for int"},
        {"LOAD uint i, b, 24u", ""},
        {"LOAD f, b, 48u", ""},
        {"LOAD f, b, 36u", "byte 36 of 'b', behind 'list'"},
        {"LOAD v, b, 32u", "of 'b', and its y lies in the gap behind an element of 'list'"},
        {"LSHIFT k, i, 4\n ADD k, k, 32\n LOAD v, b, k\n MUL v, v, 2.0", "its y lies in the gap"},
        {"LOAD v.yz, b, 0u\n MUL v.z, v.z, 2.0", "its z lies in the gap behind 'flag'"},
        {"LOAD v, b, 32u\n MOV v, v.x", ""},
        {"LOAD v, b, 32u\n MUL v, v, 2.0\n MAX v, v, 0.5\n MOV v, v.x", ""},
        {"LOAD v, b, 32u\n MOV v.yzw, 0.5", ""},
        {"LOAD f, b, 96u", "'n' of 'b' for float"},
        {"LOAD f, b, 104u", ""},
        {"LOAD f, b, 176u", "'h' of 'b' for float, and its type is half"},
        {"MUL k, i, 16\n ADD k, k, 32\n LOAD f, b, k", ""},
        {"LSHIFT k, i, 2\n ADD k, k, 32\n LOAD f, b, k",
         "'list' in 'b' for 4 bytes apart, and they lie 16 apart"},
        {"MUL j, i, 4\n MUL k, j, 4\n ADD k, k, 32\n LOAD f, b, k", ""},
        {"MUL k, 16, i\n ADD k, 32, k\n LOAD f, b, k", ""},
        {"MUL k, 8, i\n ADD k, 32, k\n LOAD f, b, k", "'list' in 'b' for 8 bytes apart"},
        {"MAD k, i, 16, 32\n LOAD f, b, k", ""},
        {"MAD k, i, 4, 32\n LOAD f, b, k", "'list' in 'b' for 4 bytes apart"},
        {"ADD k, i, 2\n MUL k, k, 16\n LOAD f, b, k", ""},
        {"ADD k, i, 8\n MUL k, k, 4\n LOAD f, b, k", "'list' in 'b' for 4 bytes apart"},
        {"MUL k, i, 4\n LOAD f, raw, k", ""},
        {"AND_BITWISE j, i, 12\n MUL k, j, 4\n ADD k, k, 32\n LOAD f, b, k", ""},
        {"LABEL on:\n MUL k, i, 4\n ADD k, k, 32\n LOAD f, b, k\n ADD i, i, 4\n"
         "JMPC.lt on, i, 12",
         ""},
        {"MUL k, i, 4\n ADD k, k, 208\n LOAD f, b, k", ""},  // a component of points[1]
        {"MUL k, i, 12\n ADD k, k, 192\n LOAD v.xyz, b, k", "'points' in 'b' for 12 bytes apart"},
        {"LOAD bytes, words, 7u", ""},
        {"LOAD v, b, 128u", ""},
        {"LOAD f, b, 140u", "byte 140 of 'b', behind 'm'"},
        {"LOAD v, b, 120u", "byte 120 of 'b', and goes on behind a column of 'm'"},
        {"LOAD n, b{matrix 16}, 112u", ""},
        {"LOAD n, b{matrix 16}, 128u", "byte 128 of 'b', and goes on behind 'm'"},
        {"LOAD n, b{matrix 64}, 112u",
         "'m' of 'b' for columns 64 bytes apart, and it has columns 16"},
        {"LOAD n, b{matrix 16 row_major}, 112u", "'m' of 'b' for rows 16 bytes apart"},
        // The product may have its sides exchanged for that.
        {"LOAD n, b{matrix 16}, 224u\n MUL vec3 v.xyz, n, vec3 v", "'rows' of 'b' for columns"},
        {"LOAD n, b{matrix 16}, 224u\n MUL vec3 v.xyz, vec3 v, n", ""},
        {"LOAD o, b{matrix 16}, 112u", "byte 112 of 'b', and goes on behind 'm'"},
        {"LOAD n, b{matrix 16}, 0u", "'flag' of 'b' for mat3, and its type is int"},
        {"LOAD n, b{matrix 16}, 20u", "byte 20 of 'b', and goes on behind 'k'"},
        {"LOAD n, b{matrix 16}, 16u", ""},  // whose columns may be members
        {"LOAD n, raw{matrix 16}, 0u", ""},
        {"MUL k, i, 48\n ADD k, k, 112\n LOAD n, b{matrix 16}, k", ""},
        {"LOAD v.xyz, b{matrix 16}, 112u", "a vec3, and takes only the first column of 'm' in 'b'"},
        {"MUL k, i, 48\n ADD k, k, 112\n LOAD v.xyz, b{matrix 16}, k", "the first column of 'm'"},
        {"LOAD v.xyz, b, 112u", ""},
        // Code may choose one of the columns, or take them one by one.
        {"MUL k, i, 16\n ADD k, k, 112\n LOAD v.xyz, b{matrix 16}, k", ""},
        {"LOAD v.xyz, b{matrix 16}, 112u\n LOAD v.xyz, b{matrix 16}, 128u", ""},
        {"LOAD v.xyz, b{matrix 16 row_major}, 224u\n LOAD n, b{matrix 16 row_major}, 224u",
         "a vec3, and takes only the first row of 'rows' in 'b'"},
        {"MUL k, i, 48\n ADD k, k, 112\n LOAD n, b{matrix 48}, k",
         "'m' of 'b' for columns 48 bytes apart, and it has columns 16"},
        {"MUL k, i, 16\n ADD k, k, 88\n LOAD f, b, k", ""},
        {"MUL k, i, 16\n ADD k, k, 80\n LOAD f, b, k", "'n' of 'b' for float"},
        {"ADD k, i, -1\n MUL k, k, 16\n ADD k, k, 80\n LOAD one, b, k", ""},
        {"MUL k, i, 16\n LOAD one, b, k", "an array or a struct at byte 0 of 'b'"},
        {"LOAD one, b, 96u", ""},
        {"LOAD one, b, 88u", "an array or a struct at byte 88 of 'b'"},
        {"LOAD one, b, 160u", "an array or a struct at byte 160 of 'b'"},
        {"LOAD one, raw, 16u", ""},
        {"LOAD one, raw, 64u", "byte 64 of 'raw'"},
        {"LOAD both, b, 80u", ""},
        {"LOAD both, b, 96u", "an array or a struct at byte 96 of 'b'"},
        {"LOAD pair, b, 48u", ""},
        {"LOAD pair, b, 64u", "an array or a struct at byte 64 of 'b'"},
        {"LOAD f, raw, 8u", ""},
        {"LOAD v, raw, 16u", ""},
    };
    for (const auto& [access, warning] : cases) {
        SCOPED_TRACE(access);
        // Three blocks lie at the same binding, which the request describes once. `b` has members
        // of all sorts. `raw` is an array of uvec4, as front ends declare memory whose members
        // they do not know, and rows read floats, vectors and a matrix from it in silence. `words`
        // has small numbers side by side.
        const std::string text = std::string(R"(VK:fragment
            struct I { int n; vec2 v; }
            struct S { int flag; vec3 k; float l; float[3] list; struct I[2] inner; mat3 m; vec4 end;
                       half h; half g; vec3[2] points; mat3 layout(row_major) rows; }
            struct W { uint[8] list; }
            struct W uniform layout(std430 set=0 binding=3) words; ucvec2 global bytes;
            struct S uniform layout(std140 set=0 binding=3) b;
            struct R { uvec4[4] words; }
            struct R uniform layout(std140 set=0 binding=3) raw;
            vec4 out layout(location=0) color;
            int global i; int global j; int global k; float global f; vec4 global v;
            mat3 global n; mat3X4 global o;
            struct I global one; struct I[2] global both; float[2] global pair;
            function @main(void)() { )") +
                                 access + "\n MOV color, v\n RET }";
        const ShaderPtr shader = readShader(text);
        Request request;
        request.param.shader = shader.get();
        TZC_SHADER_EXECUTABLE_PROFILE sep;
        EXPECT_EQ(tzcInitializeSEP(&sep), ztSTATUS_OK);
        const std::string console = request.compile(ztSTATUS_OK, &sep);
        EXPECT_THAT(console, testing::HasSubstr(warning));
        // Asks for remarks on a LOAD only. Other remarks, on a variable that was left unwritten
        // for instance, are let through, since many rows leave some of them so.
        EXPECT_EQ(console.find("LOAD") == std::string::npos, !*warning) << console;
        EXPECT_EQ(tzcFinalizeSEP(&sep), ztSTATUS_OK);
    }
}

// A member has the order of its block, unless it says its own.
TEST(Mistakes, WarnOfRowsThatAreReadAsColumns) {
    // The order of a matrix comes from the member if it states one, and otherwise from the block.
    // The access states its own, and the two have to agree. In the last case the member's
    // column_major goes before the block's row_major.
    const struct {
        const char* block;
        const char* member;
        const char* access;
        bool isNoticed;
    } cases[] = {
        {"", "", "{matrix 16}", false},
        {"", "", "{matrix 16 row_major}", true},
        {"row_major", "", "{matrix 16}", true},
        {"row_major", "", "{matrix 16 row_major}", false},
        {"row_major", "layout(column_major)", "{matrix 16}", false},
    };
    // Where the place is not known, all matrices of the block tell, unless numbers may lie there.
    const std::pair<const char*, const char*> places[] = {
        {"", "0u"}, {"", "place"}, {"vec4 v;", "place"}, {"vec4[4] v;", "place"}};
    // Every combination of order is tried at every place, which makes 20 shaders.
    for (const auto& [block, member, access, isNoticed] : cases) {
        for (const auto& [others, offset] : places) {
            SCOPED_TRACE(std::string(block) + " " + member + " " + access + " " + others + offset);
            // `place` is a flat input, so where it is the offset nobody can tell which member is
            // read. A matrix has to be judged by what the block holds.
            const ShaderPtr shader =
                readShader("VK:fragment\nstruct S { mat4 " + std::string(member) + " m;" + others +
                           " }\n" + "struct S uniform layout(std140 " + block +
                           " set=0 binding=3) b;\n" + "uint in flat layout(location=0) place;\n" +
                           "vec4 out layout(location=0) color; mat4 global n;\n" +
                           "function @main(void)() { LOAD n, b" + access + ", " + offset +
                           "\n MOV color, vec4 n[1]\n RET }");
            Request request;
            request.param.shader = shader.get();
            const std::string console = request.compile();
            // With `vec4[4] v` in the block the unknown place may lie in that array, whose numbers
            // can be read as a matrix in either order. So the bracket in `others` turns the
            // warning off. A single vec4 beside the matrix is too small for that and changes
            // nothing.
            EXPECT_EQ(console.find("takes 'm' of 'b' for") != console.npos,
                      isNoticed && !std::strchr(others, '['))
                << console;
        }
    }
}

}  // namespace
