// The link points of fragment shaders: an output whose format takes several render targets, and the
// side of the primitive where the driver has turned it round or draws without sides.
#include "builtins/nur_link/call.h"
#include "builtins/nur_link/link.h"
#include "hwpass/edit.h"
#include "hwpass/variables.h"
#include "hwpass/walks.h"
#include "lower/high/expand.h"
#include "nur/symbol/builtin_names.h"
#include "nur/symbol/names.h"
#include "nur/symbol/reg_symbol.h"
#include "tzc/nur/api.h"

using namespace tzc;

namespace {

// ---- layers

TZC_ERR collectOutput(const TZC_LIB_LINK_CONTEXT& context, Vector<LinkRequest>& requests) {
    const NUR_Shader* shader = context.shader;
    if (shader->kind != NUR_SHADER_FRAGMENT || !shader->mainFunction) return TZC_OK;
    const auto location = static_cast<int32_t>(context.entry->point.data.layers.location);
    for (const uint32_t id : idsOf(shader->outputs)) {
        NUR_Symbol* output = symbolAt(shader, id);
        if (isLive(output) && output->location == location) return requests.push({nullptr, output});
    }
    return TZC_OK;
}

Value valueOf(NUR_Shader* shader, const NUR_Symbol* output) {
    const uint32_t number = firstRegOf(output);
    return Value(number == NUR_NONE ? output : NUR_Shader_FindVirRegSymbol(shader, number),
                 innermostType(shader, output->typeId).typeId);
}

TZC_ERR addLayer(NUR_Shader* shader, const NUR_Symbol* output, uint32_t number,
                 NUR_Symbol** outLayer) {
    const int32_t ioIndex = nextIoIndex(shader, shader->outputs);
    const NUR_Type* type = typeAt(shader, innermostType(shader, output->typeId).typeId);
    uint32_t nameId, id;
    TZC_TRY(addFormattedString(shader, &nameId, "%s_layer%d", textAt(shader, output->nameId),
                               static_cast<int>(number)));
    TZC_TRY(NUR_Shader_AddSymbol(shader, NUR_SYM_VARIABLE, nameId, type, NUR_STORAGE_OUT, &id));
    NUR_Symbol* layer = *outLayer = symbolAt(shader, id);
    layer->flags = output->flags | NUR_SYMFLAG_COMPILER_GEN;
    layer->precision = output->precision;
    layer->component = output->component;
    layer->location = -1;
    layer->sourceLocation = output->location;
    layer->ioIndex = ioIndex;
    return firstRegOf(output) == NUR_NONE ? TZC_OK : addRegistersOf(shader, layer);
}

// Early returns become jumps to where `code` is, at the end of main.
void gatherReturns(Emitter& code, NUR_Function* main) {
    NUR_Label* end = nullptr;
    for (NUR_Inst* inst : instsOf(main)) {
        if (inst->opcode != NUR_OP_RET || !inst->next) continue;
        if (!end) end = code.newLabel();
        Emitter jump = Emitter::before(inst);
        if (end) jump.jump(end);
        if (code.check(jump.finish())) code.check(NUR_Function_DeleteInstruction(main, inst));
    }
    if (end) code.place(end);
}

// The driver's function is f(color, out layer 0, out layer 1, ...). It gets all four channels of
// the colour, with 0 for those that the output lacks. Layer 0 goes back to the output, and the
// others to new outputs, which the driver finds in the profile.
TZC_ERR splitOutput(const TZC_LIB_LINK_CONTEXT& context, const LinkRequest& request,
                    NUR_Function* function) {
    NUR_Shader* shader = context.shader;
    NUR_Function* main = shader->mainFunction;
    NUR_Inst* last = lastInst(main);
    Emitter code =
        Emitter::beforeOrAtEnd(main, last && last->opcode == NUR_OP_RET ? last : nullptr);
    gatherReturns(code, main);

    const Value color = valueOf(shader, request.output);
    const uint32_t enable = NUR_TypeId_Conv2Enable(color.typeId());
    Call call(code, function, context.mm);
    call.pass(0, color, enable);
    call.pass(0, Value::immediate(builtinType(color.typeId()).componentTypeId, 0), ~enable);
    call.call();
    for (uint32_t i = 0; i < context.entry->point.data.layers.layerCount; ++i) {
        NUR_Symbol* layer = request.output;
        const Value result = call.result(i + 1);
        if (!code.check(i ? addLayer(shader, request.output, i, &layer) : TZC_OK)) break;
        code.into(valueOf(shader, layer)).mov(result);
    }
    return code.finish();
}

// ---- the side

bool readsFace(const NUR_Operand* source) {
    const NUR_Symbol* variable = variableIn(source);
    return variable && isNamed(variable, NUR_NAME_GL_FRONT_FACING);
}

// What the source reads in place of the side. At the machine level it reads that as a float.
Value sideFor(const NUR_Operand* source, bool isFront) {
    return typeInfo(source).flags & NUR_BUILTIN_FLOAT ? Value(isFront ? 1.0f : 0.0f)
                                                      : Value::immediate(NUR_TYPE_BOOL, isFront);
}

}  // namespace

const LinkRules tzc::kLayerRules = {collectOutput, nullptr, splitOutput};

TZC_ERR tzcLinkFixFrontFacingSelect(NUR_Shader* shader) {
    for (NUR_Inst* inst : AllInsts(shader)) {
        const NUR_Symbol* turned = nullptr;
        for (NUR_Operand* source : AllSources(inst)) {
            if (!readsFace(source)) continue;
            if (!turned) {
                Emitter code = Emitter::before(inst);
                code.setPrecision(NUR_Operand_GetPrecision(source));
                turned = code.op(NUR_OP_SELECT, sideFor(source, true).typeId(),
                                 {withoutModifiers(source).x(), sideFor(source, false),
                                  sideFor(source, true)},
                                 NUR_COND_NZ)
                             .symbol();
                TZC_TRY(code.finish());
            }
            readFrom(source, turned);
        }
    }
    return TZC_OK;
}

TZC_ERR tzcLinkFixFrontFacingTrue(NUR_Shader* shader) {
    for (NUR_Inst* inst : AllInsts(shader)) {
        for (NUR_Operand* source : AllSources(inst)) {
            if (!readsFace(source)) continue;
            variableIn(source)->flags |= NUR_SYMFLAG_UNUSED;
            sideFor(source, true).storeIn(source);
        }
    }
    return TZC_OK;
}
