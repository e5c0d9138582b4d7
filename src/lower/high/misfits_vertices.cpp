// Loads and stores of what other vertices or the patch have.
#include <algorithm>

#include "lower/high/misfits.h"
#include "nur/symbol/builtin_names.h"
#include "nur/symbol/reg_symbol.h"

using namespace tzc;
using namespace tzc::misfits;

namespace {

// A vertex has a number, and what is read or stored the type of the input or output.
TZC_ERR checkVertexValue(const NUR_Inst* inst, const NUR_Operand* vertex, const NUR_Operand* io,
                         const NUR_Operand* value) {
    const NUR_BuiltinTypeInfo *number = valueTypeOf(vertex), *wanted = valueTypeOf(io),
                              *given = valueTypeOf(value);
    if (holdsFloats(number)) return refuseTypes(inst, builtinType(NUR_TYPE_INT), *number);
    // If the type of either side is unknown, there is nothing to compare and the pair passes.
    if (wanted && given && !areAlike(*wanted, *given)) return refuseTypes(inst, *wanted, *given);
    // A vertex known only at run time passes here. Of a number only the top bit counts: 5 goes on,
    // while 0xFFFFFFFF is refused and shown as -1. The upper limit is left to checkAttributeStore,
    // which knows the count of output vertices.
    if (vertex->kind != NUR_OPND_IMMEDIATE || !(vertex->immediate >> 31)) return TZC_OK;
    return TZC_REFUSE(TZC_ERR_INVALID_INDEX, "%s in the %s stage names vertex %d",
                      NUR_OpcodeNames[inst->opcode], stageName(functionOf(inst)->shader),
                      static_cast<int>(vertex->immediate));
}

// A register may choose an element, or have come to a wrong place.
TZC_ERR checkElementChoice(const NUR_Inst* inst, const NUR_Operand* io,
                           const NUR_Operand* element) {
    const NUR_Symbol* variable = underlyingSymbol(io);
    // A refusal needs all of this at once: a symbol as the element, and a variable that fits one
    // register and so has no second element to choose. A number as the element passes.
    if (element->kind != NUR_OPND_SYMBOL || !variable || variable->kind != NUR_SYM_VARIABLE ||
        !fitsOneRegister(variable->typeId))
        return TZC_OK;
    return refuseSymbol(inst, "has a register for the element of what is no array,", variable);
}

// The chip gives the invocation these in registers, and has no such attribute.
bool isInRegister(const NUR_Symbol* input) {
    // Null gives false, so a caller may pass what underlyingSymbol returns untested. isInput and
    // isOutput do read through their pointer and need a symbol.
    return input && (input->nameId == NUR_NAME_GL_TESS_COORD ||
                     input->nameId == NUR_NAME_GL_PRIMITIVE_IDIN ||
                     input->nameId == NUR_NAME_GL_INVOCATION_ID);
}

bool isInput(const NUR_Symbol* symbol) {
    return symbol->kind == NUR_SYM_VARIABLE &&
           (symbol->storageClass == NUR_STORAGE_IN || symbol->storageClass == NUR_STORAGE_PATCH_IN);
}
bool isOutput(const NUR_Symbol* symbol) {
    return symbol->kind == NUR_SYM_VARIABLE && (symbol->storageClass == NUR_STORAGE_OUT ||
                                                symbol->storageClass == NUR_STORAGE_PATCH_OUT);
}

// A front end may declare only the x of a position, and then gets no more. Any other float may well
// go to several components.
void warnOfPositionInFloat(const NUR_Inst* load) {
    const NUR_Symbol* input = underlyingSymbol(load->src[0]);
    // A load into one component asks for no more than the x, and so draws no warning.
    if (!input || input->nameId != NUR_NAME_GL_IN_GL_POSITION ||
        load->src[0]->typeId != NUR_TYPE_FLOAT || channelCount(load->dest->swizzle) == 1)
        return;
    TZC_WARN(TZC_ERR_INVALID_DATA,
             "%s in the %s stage has the x of '%s' for several components, since its type is float",
             nameOf(load), stageName(functionOf(load)->shader), nameOf(input));
}

// Where a value comes from that may have been copied since.
struct Origin {
    // Reader and operand belong together: a writer is looked up as seen from the instruction that
    // reads the operand. Whoever changes one must change the other.
    const NUR_Inst* reader;
    const NUR_Operand* operand;

    const NUR_Inst* writer() const {
        // Only the first channel of the swizzle is followed, so a vector is traced by the first
        // component read. A number has no writer and gives null.
        return operand->kind == NUR_OPND_SYMBOL
                   ? writerOf(reader, operand->symbol, nurSwizzleChannel(operand->swizzle, 0))
                   : nullptr;
    }
    bool isNumber() const { return operand->kind == NUR_OPND_IMMEDIATE; }
    bool isFrom(const NUR_Symbol* variable) const {
        // Comparing the underlying symbols lets a register of the variable count as the variable
        // itself.
        return operand->kind == NUR_OPND_SYMBOL && underlyingSymbol(operand) == variable;
    }
    bool isInvocation() const {
        const NUR_Symbol* variable =
            operand->kind == NUR_OPND_SYMBOL ? underlyingSymbol(operand) : nullptr;
        return variable && variable->nameId == NUR_NAME_GL_INVOCATION_ID;
    }
};
// Goes back through MOVs until the writer is another instruction or there is none. After r1 =
// gl_InvocationID and r2 = r1, the origin of r2 is gl_InvocationID, with the first MOV as its
// reader.
Origin originOf(const NUR_Inst* reader, const NUR_Operand* operand) {
    Origin origin = {reader, operand};
    for (const NUR_Inst* writer = origin.writer(); writer && writer->opcode == NUR_OP_MOV;
         writer = origin.writer())
        origin = {writer, writer->src[0]};
    return origin;
}

bool isSum(const NUR_Inst* inst) {
    // Null is allowed, since Origin::writer may find nothing.
    return inst && (inst->opcode == NUR_OP_ADD || inst->opcode == NUR_OP_SUB);
}

// Whether the variable counts the rounds of a loop, from a number of the code on. One that is
// compared with another variable may be that of the invocation where code goes on.
bool isCounter(const NUR_Function* function, const NUR_Symbol* variable) {
    // Stays false until a step is seen, so a variable that is only ever set to numbers is no
    // counter.
    bool grows = false;
    for (const NUR_Inst* inst : instsOf(function)) {
        const auto isFromVariable = [&](const NUR_Operand* source) {
            return originOf(inst, source).isFrom(variable);
        };
        const auto isNumber = [&](const NUR_Operand* source) {
            return originOf(inst, source).isNumber();
        };
        const auto sources = sourcesOf(inst);
        // Goes through the whole function, so one such comparison rules the variable out wherever
        // it stands. With a number among the sources, as in i < 3, the search goes on.
        if (inst->condition && std::ranges::any_of(sources, isFromVariable) &&
            std::ranges::none_of(sources, isNumber))
            return false;
        if (!inst->dest || inst->dest->kind != NUR_OPND_SYMBOL ||
            underlyingSymbol(inst->dest) != variable)
            continue;
        const bool isCopy = inst->opcode == NUR_OP_MOV;
        // This is a start value, such as i = 0. It neither proves nor disproves a counter.
        if (isCopy && isNumber(inst->src[0])) continue;
        // The sum may be written straight to the variable or reach it by copies: for t = i + 1 and
        // i = t, the source of the MOV leads back to the ADD.
        const NUR_Inst* sum = isCopy ? originOf(inst, inst->src[0]).writer() : inst;
        // Any other write ends the search. The variable must be the first source and the number
        // the second, so i + 1 and i - 1 count as steps, but 1 + i does not.
        if (!isSum(sum) || !originOf(sum, sum->src[0]).isFrom(variable) ||
            !originOf(sum, sum->src[1]).isNumber())
            return false;
        grows = true;
    }
    return grows;
}

// Whether the vertex is that of the invocation only by chance.
bool isOtherVertex(const NUR_Inst* store, const NUR_Operand* vertex) {
    const Origin origin = originOf(store, vertex);
    // Numbers are left to the caller, which compares them with the vertex count. The invocation's
    // own number, copied or not, is the right vertex.
    if (origin.operand->kind != NUR_OPND_SYMBOL || origin.isInvocation()) return false;
    // gl_InvocationID + 1 names a neighbour, whichever source the number is. Adding 0 changes
    // nothing, so it does not count here.
    if (const NUR_Inst* sum = origin.writer(); isSum(sum)) {
        const Origin a = originOf(sum, sum->src[0]), b = originOf(sum, sum->src[1]);
        if ((a.isInvocation() && b.isNumber() && b.operand->immediate) ||
            (b.isInvocation() && a.isNumber() && a.operand->immediate))
            return true;
    }
    const NUR_Symbol* variable = underlyingSymbol(origin.operand);
    return variable && variable->kind == NUR_SYM_VARIABLE && isCounter(functionOf(store), variable);
}

// Whether the code compares that of the invocation with the number, as a jump around a store does.
bool comparesInvocation(const NUR_Function* function, uint32_t number) {
    // Looks at the whole function, not only at what leads to the store, and does not ask which
    // condition is tested. Both sides are traced through copies, so a number that was first moved
    // to a register is found too.
    for (const NUR_Inst* inst : instsOf(function)) {
        const auto isInvocation = [&](const NUR_Operand* source) {
            return originOf(inst, source).isInvocation();
        };
        const auto isNumber = [&](const NUR_Operand* source) {
            const Origin origin = originOf(inst, source);
            return origin.isNumber() && origin.operand->immediate == number;
        };
        const auto sources = sourcesOf(inst);
        if (inst->condition && std::ranges::any_of(sources, isInvocation) &&
            std::ranges::any_of(sources, isNumber))
            return true;
    }
    return false;
}

}  // namespace

TZC_ERR misfits::checkAttributeAccess(const NUR_Inst* inst) {
    const NUR_Shader* shader = functionOf(inst)->shader;
    if (hasAttributeMemory(shader)) return TZC_OK;
    return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                      "%s stands in the %s stage, which reaches no other vertices",
                      NUR_OpcodeNames[inst->opcode], stageName(shader));
}

TZC_ERR misfits::checkAttributeLoad(const NUR_Inst* inst) {
    TZC_TRY(checkAttributeAccess(inst));
    const NUR_Shader* shader = functionOf(inst)->shader;
    const NUR_Operand* input = inst->src[0];
    // The sources are the input, the vertex and the element, in this order. A tessellation control
    // stage may load outputs as well as inputs; in other stages an output is refused like any
    // other variable that holds a value.
    if (const NUR_Symbol* variable = underlyingSymbol(input); isInRegister(variable))
        return refuseSymbol(inst, "loads what a MOV and its like read,", variable);
    else if (variable && holdsValue(variable) && !isInput(variable) &&
             !(isOutput(variable) && shader->kind == NUR_SHADER_TC))
        return refuseSymbol(inst, "loads from what is no input,", variable);
    TZC_TRY(checkVertexValue(inst, inst->src[1], input, inst->dest));
    TZC_TRY(checkElementChoice(inst, inst->src[0], inst->src[2]));
    const NUR_BuiltinTypeInfo* type = valueTypeOf(inst->src[0]);
    // The warnings follow the last check that can refuse, so a refused load draws neither.
    if (type) warnOfShortVector(inst, inst->src[0], *type);
    warnOfPositionInFloat(inst);
    return TZC_OK;
}

// Only a tessellation control stage stores its outputs, each invocation those of its own vertex or
// of the patch. All others write theirs as variables.
TZC_ERR misfits::checkAttributeStore(const NUR_Inst* inst) {
    TZC_TRY(checkAttributeAccess(inst));
    const NUR_Shader* shader = functionOf(inst)->shader;
    const NUR_Operand* output = inst->dest;
    // The checks below look up and name the symbol of the output, so they need one.
    if (output->kind != NUR_OPND_SYMBOL) return TZC_OK;
    if (shader->kind != NUR_SHADER_TC)
        return refuseSymbol(inst, "stores what a MOV and its like write,", output->symbol);
    const NUR_Symbol* variable = underlyingSymbol(output);
    if (variable && holdsValue(variable) && !isOutput(variable))
        return refuseSymbol(inst, "stores to what is no output,", variable);
    // A store has its vertex, element and value in src[0], src[1] and src[2], and the output in
    // dest.
    const NUR_Operand* vertex = inst->src[0];
    TZC_TRY(checkVertexValue(inst, vertex, output, inst->src[2]));
    TZC_TRY(checkElementChoice(inst, output, inst->src[1]));
    if (const NUR_BuiltinTypeInfo* type = valueTypeOf(inst->src[2]))
        warnOfShortVector(inst, inst->src[2], *type);
    const uint32_t count = shader->layout.tess.outputVertexCount;
    // isOtherVertex is true only if the vertex is a symbol, so the message can name it. A count of
    // 0 does not prevent this warning, but it leaves the check below without a limit.
    if (!isPerPatch(variable) && count != 1 && isOtherVertex(inst, vertex))
        TZC_WARN(TZC_ERR_INVALID_DATA,
                 "%s in the %s stage names a vertex of '%s' by '%s', and writes that of the "
                 "invocation",
                 nameOf(inst), stageName(shader), nameOf(output->symbol), nameOf(vertex->symbol));
    if (isPerPatch(variable) || vertex->kind != NUR_OPND_IMMEDIATE || !count) return TZC_OK;
    // With a count of 3, vertices 0 to 2 pass and 3 is refused. checkVertexValue has already
    // refused numbers with the top bit set.
    if (vertex->immediate >= count) {
        return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                          "%s in the %s stage names vertex %u of '%s', which has %u", nameOf(inst),
                          stageName(shader), vertex->immediate, nameOf(output->symbol), count);
    }
    if (count == 1) return TZC_OK;  // there is only that of the invocation
    // For a count of 3, a store to vertex 0 beside a test of gl_InvocationID against 0 passes
    // silently. Without such a test it is warned of, but still accepted.
    if (comparesInvocation(functionOf(inst), vertex->immediate)) return TZC_OK;
    TZC_WARN(TZC_ERR_INVALID_DATA,
             "%s in the %s stage names vertex %u of '%s', and writes that of the "
             "invocation",
             nameOf(inst), stageName(shader), vertex->immediate, nameOf(output->symbol));
    return TZC_OK;
}
