// What a front end may leave out of an instruction, and what not.
#include <algorithm>
#include <utility>

#include "lower/high/expand.h"
#include "lower/high/misfits.h"
#include "nur/code/named_symbols.h"
#include "nur/code/opcode_classes.h"
#include "nur/code/opcode_table.h"
#include "nur/code/open_swizzle.h"
#include "nur/constant/fold.h"
#include "nur/refusal.h"
#include "support/block_table.h"
#include "support/numeric.h"
#include "support/vector.h"
#include "tzc/nur/symbol.h"

using namespace tzc;

namespace {

// Whether an instruction can do without the source. Barriers may have sources or none, reads of
// textures and images end with optional ones, and a comparison with 0 has one. But source 1 of a
// CSELECT or SELECT is a value.
bool mayLack(const NUR_Inst* inst, const NUR_OpcodeInfo& info, uint32_t source) {
    // An instruction that reads and also writes memory, as an atomic one may, is not treated as a
    // read: its later sources are no options.
    const bool isRead = info.flags & NUR_OPF_READS_MEMORY && !(info.flags & NUR_OPF_WRITES_MEMORY);
    const bool namesImage = inst->opcode == NUR_OP_IMG_ADDR || inst->opcode == NUR_OP_IMG_ADDR_3D;
    if (isRead || namesImage) return source >= 2;
    // For example, a jump that compares its source 0 with 0 needs no source 1. With a condition of
    // two operands, the missing source 1 is an error.
    if (info.flags & NUR_OPF_HAS_CONDITION)
        return source == 1 && isOneOperandCondition(inst->condition) &&
               inst->opcode != NUR_OP_CSELECT && inst->opcode != NUR_OP_SELECT;
    return !info.definesValue;  // of all others, what gives a value needs every source
}

// These may be there for their effect alone, so an empty destination is no mistake. All others
// with a place for a destination must fill it.
bool mayIgnoreResult(uint32_t opcode) {
    return isAtomic(opcode) || opcode == NUR_OP_INTRINSIC || opcode == NUR_OP_EXTCALL;
}

// The message always ends in "has no" and what is given. That is why callers pass texts such as
// "value in a source, but a label or a function".
TZC_ERR refuse(const NUR_Inst* inst, const char* what) {
    return TZC_REFUSE(TZC_ERR_INVALID_DATA, "%s in the %s stage has no %s", nameOf(inst),
                      stageName(functionOf(inst)->shader), what);
}

// Counts on the order of the kinds: those up to NUR_OPND_UNDEF hold nothing that could be read or
// written.
bool isEmpty(const NUR_Operand* operand) {
    return !operand || operand->kind <= NUR_OPND_UNDEF;
}

// Such an operand says where to go or what to call. It is not empty, but it gives no value either,
// so isEmpty() alone would let it pass.
bool namesCode(const NUR_Operand* source) {
    return source->kind == NUR_OPND_LABEL || source->kind == NUR_OPND_FUNCTION ||
           source->kind == NUR_OPND_INTRINSIC || source->kind == NUR_OPND_NAME;
}

// Whether a function can do without the argument: those of textures and images end with optional
// ones. A store needs its texel, the argument 2.
bool mayLackArgument(uint32_t function, size_t argument) {
    // Both ranges count on the order of the function numbers. A function put between their ends
    // gets optional arguments from number 2 on.
    const bool isAccess =
        (function >= NUR_INTRIN_IMAGE_STORE && function <= NUR_INTRIN_IMAGE_LOAD_3D) ||
        (function >= NUR_INTRIN_IMAGE_FETCH && function <= NUR_INTRIN_TEXLD_FETCH_MS);
    const bool isStore =
        function == NUR_INTRIN_IMAGE_STORE || function == NUR_INTRIN_IMAGE_STORE_3D;
    return isAccess && argument >= (isStore ? 3 : 2);
}

// An integer may hold the bits of a float. But those of a small number are nearly 0, whatever type
// it was given. Kernels have such floats too.
void warnOfTinyFloats(const NUR_Inst* inst, const NUR_Operand* source, uint32_t givenTypeId,
                      std::span<const uint32_t> words) {
    // Integers, and shaders whose numbers have no types to go by, give no reason for a warning.
    if (typeInfo(source->typeId).componentTypeId != NUR_TYPE_FLOAT ||
        !hasTypedNumbers(functionOf(inst)->shader))
        return;
    // The two cases need different tests. What was given as a float is suspicious only if its bits
    // are those of a small integer; what was given as an integer already if its bits make no usual
    // float. The integer 1 read as a float is about 1.4e-45, not 1.0.
    const bool isGivenAsFloat = typeInfo(givenTypeId).componentTypeId == NUR_TYPE_FLOAT;
    if (isGivenAsFloat && isOpenClKernel(functionOf(inst)->shader)) return;
    for (const uint32_t word : words) {
        if (!(isGivenAsFloat ? isSmallIntegerInFloat(word) : isNoUsualFloat(word))) continue;
        // One warning for each constant is enough, so the first word that looks wrong ends the
        // search.
        return TZC_WARN(TZC_ERR_INVALID_DATA,
                        "%s in the %s stage takes the bits of the integer %u for a "
                        "float",
                        nameOf(inst), stageName(functionOf(inst)->shader), word);
    }
}

void warnOfDoubleConstant(const NUR_Inst* inst, const NUR_Operand* source) {
    if (!isDouble(source->typeId)) return;
    TZC_WARN(TZC_ERR_INVALID_DATA,
             "%s in the %s stage reads a constant of the type %s, and computes with floats of 32 "
             "bits",
             nameOf(inst), stageName(functionOf(inst)->shader), typeInfo(source->typeId).name);
}

// Looks at the constant behind the id: it has to exist, and to have the components that the source
// reads. The two warnings do not change the result.
TZC_ERR checkConstant(const NUR_Inst* inst, const NUR_Operand* source) {
    warnOfDoubleConstant(inst, source);
    const NUR_Const* constant = constantAt(functionOf(inst)->shader, source->constId);
    if (!constant) return refuse(inst, "constant with the id that it reads");
    const uint32_t count = typeInfo(constant->typeId).componentCount;
    // Only as many words as the type has components are looked at; those behind them are not part
    // of the constant.
    const std::span words(constant->value.u32, count);
    warnOfTinyFloats(inst, source, constant->typeId, words);
    // A type without components says nothing about the length, so it passes. Otherwise a constant
    // at least as wide as the source is wide enough for every swizzle.
    if (!count || count >= typeInfo(source->typeId).componentCount) return TZC_OK;
    // Of a vec2, the swizzle xyy makes three components.
    const bool isRead = NUR_Swizzle_GetUsedChannels(NUR_ENABLE_XYZW, source->swizzle) >> count;
    // The used channels are shifted by the count, so what remains lies behind the constant. Of a
    // vec2 read as a vec3, xyy uses the bits 0011, which leaves 0. With xyz it is 0111, which
    // leaves 1, and the source is refused.
    if (typeInfo(source->typeId).kind == NUR_TYPEKIND_VECTOR && !isRead) return TZC_OK;
    return refuse(inst, "constant with as many components as it reads");
}

// Called for all sources, so everything but numbers passes. The type is tested first, since
// checkConstant() goes by its components.
TZC_ERR checkNumber(const NUR_Inst* inst, const NUR_Operand* source) {
    if (source->kind != NUR_OPND_CONST && source->kind != NUR_OPND_IMMEDIATE) return TZC_OK;
    if (!(typeFlagsOf(source->typeId) & NUR_BUILTIN_HAS_DATA))
        return refuse(inst, "type for a number");
    if (source->kind == NUR_OPND_CONST) return checkConstant(inst, source);
    // An immediate is one word and has no type besides that of its source. So it counts as given
    // in the type in which it is read.
    warnOfTinyFloats(inst, source, source->typeId, {&source->immediate, 1});
    return TZC_OK;
}

// Looks at each place for a modifier of a texture read: it has to be filled if a flag asks for it,
// and must hold a value if it is filled. The names stand in the order of the places, as the flags
// do.
TZC_ERR checkModifiers(const NUR_Inst* inst, const NUR_Operand* modifiers) {
    constexpr const char* kNames[] = {"value for its bias",
                                      "value for its level or sample",
                                      "value for its gradient in x",
                                      "value for its gradient in y",
                                      "value for the component that it gathers",
                                      "value to compare with",
                                      "value for its offset"};
    // A 0 stands for a modifier that no flag asks for here. If such a place is null, it is simply
    // not used.
    static constexpr uint32_t kFlags[NUR_TEXLD_SLOT_COUNT] = {
        NUR_TEXLDFLAG_BIAS,  NUR_TEXLDFLAG_LOD | NUR_TEXLDFLAG_FETCH_MS, 0, 0, 0, 0,
        NUR_TEXLDFLAG_OFFSET};
    const auto isMissing = [modifiers](uint32_t slot) {
        // An operand that is there but empty is missing too, whatever the flags say. Modifiers
        // that have modifiers themselves are refused here as well, so nothing has to follow them
        // any deeper.
        if (const NUR_Operand* value = modifiers->texld[slot])
            return isEmpty(value) || value->kind == NUR_OPND_TEXLD;
        if (modifiers->texldFlags & kFlags[slot]) return true;
        const bool isGradient = slot == NUR_TEXLD_DX || slot == NUR_TEXLD_DY;
        // The gradients come in pairs: if only the one in x is given, the place for y is the one
        // that is missing.
        return isGradient && (modifiers->texld[NUR_TEXLD_DX] || modifiers->texld[NUR_TEXLD_DY]);
    };
    for (uint32_t slot = 0; slot < NUR_TEXLD_SLOT_COUNT; ++slot)
        if (isMissing(slot)) return refuse(inst, kNames[slot]);
    // A level or a bias is one number, for which a missing swizzle does no harm. Of a gradient or
    // an offset, several components count.
    for (const uint32_t slot : {NUR_TEXLD_DX, NUR_TEXLD_DY, NUR_TEXLD_OFFSET}) {  // the vectors
        const NUR_Operand* modifier = modifiers->texld[slot];
        if (modifier && hasOpenSwizzle(modifier)) warnOfNoSwizzle(inst, modifier);
    }
    return TZC_OK;
}

// Whether more than one channel of the source counts.
bool readsSeveral(const NUR_Inst* inst, const NUR_Operand* source) {
    // Everything other than the plain x counts as several, even a lone y.
    const bool writesSeveral = inst->dest && inst->dest->swizzle != NUR_ENABLE_X;
    switch (inst->opcode) {
        case NUR_OP_INTRINSIC: {
            const uint32_t function = inst->src[0]->intrinsic;
            // These two give a single number but are computed from whole vectors, so the
            // destination tells nothing about what they read.
            return writesSeveral || function == NUR_INTRIN_LENGTH ||
                   function == NUR_INTRIN_DISTANCE;
        }
        case NUR_OP_PARM:  // checkArgument() has looked at the parameter
        case NUR_OP_DOT:
        case NUR_OP_DP2:
        case NUR_OP_DP3:
        case NUR_OP_DP4:
        case NUR_OP_CROSS:
        case NUR_OP_LENGTH:
        case NUR_OP_NORM:
        case NUR_OP_NORM_DP2:
        case NUR_OP_NORM_DP3:
        case NUR_OP_NORM_DP4:
        case NUR_OP_ALL:
        case NUR_OP_ANY:
            // What all of these read does not follow from their destination: a DOT that writes
            // only x still needs all components of its sources.
            return true;
        case NUR_OP_FWIDTH:
            return writesSeveral;
        case NUR_OP_ATOMCMPXCHG:
            return source == inst->src[2];
        case NUR_OP_STARR:
            // Only the operand that carries the data depends on the width of the result. The
            // others, such as an index, are read as one number, so a missing swizzle changes
            // nothing there.
            return writesSeveral && source == inst->src[1];
        case NUR_OP_LDARR:
        case NUR_OP_ATTR_LD:
            return writesSeveral && source == inst->src[0];
        case NUR_OP_ATTR_ST:
        case NUR_OP_STORE:
            return writesSeveral && source == inst->src[2];
        default:
            // Source 0 names the texture or image, which has no components to choose from.
            // Coordinates and the like come behind it.
            if (nurOpcodeIsTextureSample(inst->opcode)) return source != inst->src[0];
            if (isImageAccess(inst->opcode)) return source != inst->src[0];
            // An operation that works component by component reads as many channels as it writes.
            // For the rest nothing is known, so there is no warning.
            return writesSeveral && opcodeInfo(inst->opcode).flags & NUR_OPF_COMPONENTWISE;
    }
}

// Whether the stage has the function. As an opcode, a BARRIER that has nobody to wait for does
// nothing. As a function it would be looked for in a library.
TZC_ERR checkStage(const NUR_Inst* inst) {
    const NUR_Shader* shader = functionOf(inst)->shader;
    // A library has no stage of its own yet, so what it may call cannot be decided here.
    if (shader->kind == NUR_SHADER_LIBRARY) return TZC_OK;
    if (isVision(inst->opcode) && !isOpenClKernel(shader)) {
        return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                          "%s stands in the %s stage, and only OpenCL kernels have it",
                          nameOf(inst), stageName(shader));
    }
    // Source 0 is read as a function here. For an INTRINSIC, checkIntrinsic() has to come first,
    // since it makes sure that there is one.
    const bool waits =
        inst->opcode == NUR_OP_INTRINSIC && inst->src[0]->intrinsic == NUR_INTRIN_BARRIER;
    if (!waits || shader->kind == NUR_SHADER_COMPUTE || shader->kind == NUR_SHADER_TC)
        return TZC_OK;
    return TZC_REFUSE(TZC_ERR_INVALID_DATA, "%s in the %s stage has nobody to wait for",
                      nameOf(inst), stageName(shader));
}

// The id of a built-in type needs no entry in the shader. Any other has to lead to one, or later
// lookups would find no type.
bool hasKnownType(const NUR_Shader* shader, const NUR_Operand* operand) {
    return isBuiltinType(operand->typeId) || typeAt(shader, operand->typeId);
}

// Checks the function first, then the number of arguments, then each argument. The later steps use
// what the earlier ones have made certain, so the order has to stay.
TZC_ERR checkIntrinsic(const NUR_Inst* inst) {
    const NUR_Operand *function = inst->src[0], *list = inst->src[1];
    if (function->kind != NUR_OPND_INTRINSIC)
        return refuse(inst, "function to call, which NUR_Operand_SetIntrinsic gives it");
    // Both ends are excluded: neither NUR_INTRIN_UNKNOWN nor NUR_INTRIN_LAST is a function.
    if (function->intrinsic <= NUR_INTRIN_UNKNOWN || function->intrinsic >= NUR_INTRIN_LAST)
        return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                          "INTRINSIC in the %s stage calls the function %u, and no NUR_INTRIN_ has "
                          "that number",
                          stageName(functionOf(inst)->shader), function->intrinsic);
    if (list->kind != NUR_OPND_PARAMETERS) return TZC_OK;  // a kernel's are in PARAM_CHAINs
    if (!list->parameters) return refuse(inst, "list of arguments");
    TZC_TRY(misfits::checkArgumentCount(inst));
    const std::span<NUR_Operand*> args = argsOf(list->parameters);
    for (size_t i = 0; i < args.size(); ++i) {
        // An argument may be null, so each test asks for that first. A null one is judged at the
        // end by whether the function can do without it.
        if (args[i] && !hasKnownType(functionOf(inst)->shader, args[i]))
            return refuseType(args[i]->typeId);
        if (args[i] && hasOpenSwizzle(args[i])) warnOfNoSwizzle(inst, args[i]);
        const bool hasModifiers = args[i] && args[i]->kind == NUR_OPND_TEXLD;
        if (hasModifiers) TZC_TRY(checkModifiers(inst, args[i]));
        // Modifiers count as a value here, since checkModifiers() has looked into them. A list
        // inside the list does not, nor does a label or a function.
        const bool isThere =
            !isEmpty(args[i]) && args[i]->kind != NUR_OPND_PARAMETERS && !namesCode(args[i]);
        // An image store without argument 2 is refused, and without argument 3 passes. For
        // functions outside of the two ranges, each argument is needed.
        if (isThere || mayLackArgument(function->intrinsic, i)) continue;
        return TZC_REFUSE(TZC_ERR_INVALID_DATA, "%s in the %s stage has no value for argument %zu",
                          nameOf(inst), stageName(functionOf(inst)->shader), i);
    }
    return TZC_OK;
}

// Whether a texture read names a uniform or block that holds values: that has no sampler slot.
bool readsTextureOfValues(const NUR_Inst* inst) {
    if (!nurOpcodeIsTextureSample(inst->opcode) || inst->src[0]->kind != NUR_OPND_SYMBOL)
        return false;
    // The kind is what decides. The symbol is not null here, because checkNames() has refused
    // operands without one.
    const uint32_t kind = inst->src[0]->symbol->kind;
    return kind == NUR_SYM_UNIFORM || kind == NUR_SYM_UBO || kind == NUR_SYM_BUFFER;
}

// Nothing translates an operand that leads to an element or a member of another operand.
bool namesPart(const NUR_Operand* operand) {
    return operand->kind == NUR_OPND_ARRAY || operand->kind == NUR_OPND_FIELD;
}
TZC_ERR refusePart(const NUR_Inst* inst) {
    return refuse(inst,
                  "variable where it names a member or an element: NUR_Operand_SetSymbolWithType "
                  "and NUR_Operand_SetRelIndexingImmed lead there");
}

// Whether the destination can take the result. That of a STORE only says the type, as a number
// does.
bool canBeWritten(const NUR_Inst* inst) {
    const uint32_t kind = inst->dest->kind;
    const bool isNumber = kind == NUR_OPND_IMMEDIATE || kind == NUR_OPND_CONST;
    // The number passes only for an instruction that writes memory and is not atomic: an atomic
    // one gives back a value, and that needs a real place.
    return kind == NUR_OPND_SYMBOL || kind == NUR_OPND_VIRREG ||
           (isNumber && writesMemory(inst->opcode) && !isAtomic(inst->opcode));
}

// The type of a block or a texture gives its operand no channels to write.
TZC_ERR refuseWithoutEnable(const NUR_Inst* inst) {
    const NUR_Symbol* symbol = inst->dest->kind == NUR_OPND_SYMBOL ? inst->dest->symbol : nullptr;
    // For a variable or a register the enable was simply forgotten. For other symbols an enable
    // would not help, so the message names the symbol instead.
    if (!symbol || symbol->kind == NUR_SYM_VARIABLE || symbol->kind == NUR_SYM_VIRREG)
        return refuse(inst, "write enable");
    return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                      "%s in the %s stage writes to '%s', which is no variable", nameOf(inst),
                      stageName(functionOf(inst)->shader), nameOf(symbol));
}

bool isRemoved(const NUR_Function* function) {
    // A removed function still has its symbol, and the flag on it tells. Null counts as not
    // removed, so the test for a missing function has to be made elsewhere.
    return function && NUR_Function_GetSymFromId(function, function->symbolId)->flags &
                           NUR_FUNCSYM_DECLARED_ONLY;
}
TZC_ERR refuseRemoved(const NUR_Inst* call) {
    return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                      "%s in the %s stage names '%s', which NUR_Shader_RemoveFunction has removed",
                      nameOf(call), stageName(functionOf(call)->shader),
                      nameOfFunction(call->dest->function));
}

bool namesLabel(const NUR_Operand* dest) {
    return dest->kind == NUR_OPND_LABEL && dest->label;
}

// A jump is right if its label has a LABEL that places it, in the same function, and if the label
// lists who jumps to it. Each test needs the one before, since the later ones follow the pointers.
TZC_ERR checkJump(const NUR_Inst* inst) {
    if (!namesLabel(inst->dest) || !inst->dest->label->definition)
        return refuse(inst, "LABEL to go to");
    const NUR_Label* label = inst->dest->label;
    if (functionOf(label->definition) != functionOf(inst))
        return refuse(inst, "LABEL in its own function to go to");
    const NUR_Operand* placed = label->definition->dest;
    // The way has to lead back. If label A has as its definition an instruction that places label
    // B, a jump to A would land at B.
    if (!placed || !namesLabel(placed) || placed->label != label)
        return refuse(inst, "LABEL to go to: nurLabelSetDefinition gave its label that of another");
    if (label->referrers) return TZC_OK;
    return refuse(inst, "LABEL that knows it: see NUR_Function_BuildLabelReferrers");
}

// Whether the instruction compares its sources. A KILL without a condition ends every fragment, and
// has no sources then.
bool needsCondition(const NUR_Inst* inst) {
    // For these, a missing condition is always an error. A KILL is the one case that depends on
    // its sources.
    switch (inst->opcode) {
        case NUR_OP_CMOV:
        case NUR_OP_CMP:
        case NUR_OP_COMPARE:
        case NUR_OP_CSELECT:
        case NUR_OP_JMPC:
        case NUR_OP_SELECT:
        case NUR_OP_SET:
            return true;
        default:
            return inst->opcode == NUR_OP_KILL && inst->srcCount && !isEmpty(inst->src[0]);
    }
}

// Each place for an operand has one, be it empty. Where a front end has freed some, or written
// null, they are as in a new instruction.
TZC_ERR fillDest(NUR_Inst* inst) {
    // Only for an instruction whose destination is null: it would replace one that is there.
    // Opcodes without a place for a destination keep their null, so later code still has to ask.
    if (!(opcodeInfo(inst->opcode).flags & NUR_OPF_HAS_DEST)) return TZC_OK;
    TZC_TRY(NUR_Function_NewOperand(functionOf(inst), &inst->dest));
    inst->dest->isDest = 1;
    return TZC_OK;
}
TZC_ERR fillSources(NUR_Inst* inst) {
    // The count is only raised, never lowered. What a front end has given beyond the table stays,
    // so that checkOperands() can refuse it or let it pass.
    inst->srcCount = std::max<uint32_t>(inst->srcCount, opcodeInfo(inst->opcode).sourceCount);
    for (NUR_Operand*& source : sourcesOf(inst))
        if (!source) TZC_TRY(NUR_Function_NewOperand(functionOf(inst), &source));
    return TZC_OK;
}

// A front end may have a constant for each number, or name a component of a vector. The checks know
// a number by its immediate. A constant of another type is left to checkConstant().
void makeScalarConstantImmediate(const NUR_Inst* inst, NUR_Operand* source) {
    // Rewrites the operand in place if it reads exactly one number of at most 32 bits that is
    // known now. With an index, the number is not settled yet, and the constant has to stay.
    if (source->kind != NUR_OPND_CONST || isIndexed(source) || isArrayOfLoad(inst, source)) return;
    const NUR_BuiltinTypeInfo& type = typeInfo(source->typeId);
    const NUR_Const* constant = constantAt(functionOf(inst)->shader, source->constId);
    if (type.kind != NUR_TYPEKIND_SCALAR || type.byteSize > sizeof(uint32_t) || !constant) return;
    const NUR_BuiltinTypeInfo& own = typeInfo(constant->typeId);
    // A constant of one component is read from there whatever the swizzle says. For a vector, the
    // swizzle has to name the component.
    const bool isScalar = own.componentCount == 1;
    const uint32_t channel = isScalar ? 0 : nurSwizzleChannel(source->swizzle, NUR_CHANNEL_X);
    // The component types must be the same, since the bits are taken over as they are. For a
    // vector, all four places of the swizzle must name one channel: channel 2 times yyyy is zzzz,
    // which passes, while xyyy does not.
    if (own.componentTypeId != type.componentTypeId || channel >= own.componentCount ||
        (!isScalar && source->swizzle != channel * NUR_SWIZZLE_YYYY))
        return;
    NUR_Operand_SetImmediate(source, source->typeId, constant->value.u32[channel]);
    // An immediate has one component only, so a swizzle such as zzzz would now name one that is
    // not there.
    source->swizzle = NUR_SWIZZLE_XXXX;
}

// A whole struct has no components that an enable could name.
bool isWholeStruct(const NUR_Operand* dest) {
    // Without this, a destination that is a whole struct would look like one whose write enable
    // was forgotten. checkPlaces() gives it a full one.
    return dest && dest->kind == NUR_OPND_SYMBOL && dest->symbol->kind == NUR_SYM_VARIABLE &&
           !isBuiltinType(dest->typeId);
}

// Whether another LABEL places the same label. A label knows only the last LABEL that names it.
bool isPlacedTwice(const NUR_Inst* inst) {
    const NUR_Label* label = inst->dest->label;
    // The definition should be this very instruction. With no definition at all, nothing else
    // places the label, and checkJump() refuses jumps to it.
    return label->definition && label->definition != inst;
}

// A front end that builds several shaders at once may have mixed them up. Gives the name of what
// the operand takes from another one, or null.
const char* takenFromAnother(const NUR_Shader* shader, const NUR_Operand* operand) {
    if (!operand) return nullptr;
    // Symbols and functions know their shader, so a foreign one shows by the pointer. Equal ids or
    // names would not tell the shaders apart.
    if (operand->kind == NUR_OPND_SYMBOL && operand->symbol && shaderOf(operand->symbol) != shader)
        return nameOf(operand->symbol);
    if (operand->kind == NUR_OPND_FUNCTION && operand->function &&
        operand->function->shader != shader)
        return nameOfFunction(operand->function);
    // AllSources opens the modifiers of a texture read, but not those in a list of arguments. One
    // that has modifiers itself is refused later.
    if (operand->kind == NUR_OPND_TEXLD)
        for (const NUR_Operand* modifier : operand->texld)
            if (modifier && modifier->kind != NUR_OPND_TEXLD)
                if (const char* name = takenFromAnother(shader, modifier)) return name;
    return nullptr;
}

// Whether the operand reads a variable of another function, where only what a call gives back may
// be read.
bool readsOtherLocal(const NUR_Inst* inst, const NUR_Operand* source) {
    // Variables of the shader belong to no function and always pass. Of local ones, those of the
    // reading function pass too.
    if (source->kind != NUR_OPND_SYMBOL || !source->symbol ||
        source->symbol->kind != NUR_SYM_VARIABLE || !(source->symbol->flags & NUR_SYMFLAG_LOCAL))
        return false;
    const uint32_t storage = source->symbol->storageClass;
    // A caller fetches results from the out and inout parameters of the function it has called. An
    // in parameter or a plain local variable of another function has nothing to say to it.
    return source->symbol->ownerFunction != functionOf(inst) && storage != NUR_STORAGE_OUTPARM &&
           storage != NUR_STORAGE_IOPARM;
}

bool lacksSymbol(const NUR_Operand* operand) {
    return operand && operand->kind == NUR_OPND_SYMBOL && !operand->symbol;
}

// A variable may be named with another type, but not with one such as NUR_TYPE_UNKNOWN.
TZC_ERR checkHasValues(const NUR_Inst* inst, const NUR_Operand* operand) {
    // Only a variable or the like that holds values, named with a built-in type that has none, is
    // of interest here. All else passes.
    if (operand->kind != NUR_OPND_SYMBOL || !isBuiltinType(operand->typeId) ||
        typeFlagsOf(operand->typeId) & NUR_BUILTIN_HAS_DATA ||
        !misfits::holdsValue(operand->symbol))
        return TZC_OK;
    const NUR_Type* own = typeInsideArrays(shaderOf(operand->symbol), operand->symbol->typeId);
    // If the symbol's own type has no values either, the operand merely repeats it, and that is no
    // mistake here.
    if (!own || !(typeFlagsOf(own->typeId) & NUR_BUILTIN_HAS_DATA)) return TZC_OK;
    return TZC_REFUSE(
        TZC_ERR_INVALID_DATA,
        "%s in the %s stage names '%s' with the type %s, of which there are no values",
        nameOf(inst), stageName(functionOf(inst)->shader), nameOf(operand->symbol),
        builtinType(operand->typeId).name);
}

// Sees to it that every symbol is there, belongs to this shader and may be read in this function.
// It runs before the other checks, which follow operand->symbol without asking.
TZC_ERR checkNames(NUR_Inst* inst) {
    const NUR_Shader* shader = functionOf(inst)->shader;
    // The destination may be null, and so may its symbol, which is refused only on the next line.
    // takenFromAnother() has to stand both.
    const char* name = takenFromAnother(shader, inst->dest);
    if (lacksSymbol(inst->dest)) return refuse(inst, "symbol in its destination");
    if (inst->dest) TZC_TRY(checkHasValues(inst, inst->dest));
    for (const NUR_Operand* source : AllSources(inst)) {
        if (lacksSymbol(source)) return refuse(inst, "symbol in a source");
        TZC_TRY(checkHasValues(inst, source));
        if (!name) name = takenFromAnother(shader, source);
        // Once a foreign name is found, the test for local variables is left out: a local variable
        // of another shader also has another owner, and the message about the shader says more.
        // The loop still goes on, to refuse missing symbols first.
        if (name || !readsOtherLocal(inst, source)) continue;
        return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                          "%s in the %s stage reads '%s', which belongs to '%s'", nameOf(inst),
                          stageName(shader), nameOf(source->symbol),
                          nameOfFunction(source->symbol->ownerFunction));
    }
    return name
               ? TZC_REFUSE(TZC_ERR_INVALID_DATA, "%s in the %s stage names '%s' of another shader",
                            nameOf(inst), stageName(shader), name)
               : TZC_OK;
}

// Two mistakes look the same to isPlacedTwice(), and the opcode of the definition tells them
// apart: either it is no LABEL at all, or it is a second LABEL for the same label.
TZC_ERR refuseSecondPlace(const NUR_Inst* inst) {
    const NUR_Function* function = functionOf(inst);
    const NUR_Label* label = inst->dest->label;
    const char* name = nameOf(NUR_Function_GetSymFromId(function, label->symbolId));
    if (label->definition->opcode != NUR_OP_LABEL)
        return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                          "LABEL in the %s stage places '%s', whose nurLabelSetDefinition names a "
                          "%s",
                          stageName(function->shader), name, nameOf(label->definition));
    return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                      "LABEL in the %s stage places '%s', and another places it too: a name gives "
                      "only one label",
                      stageName(function->shader), name);
}

// What a front end has in place of an operation that is the library's own, or that nothing
// translates. Null for all others.
const char* frontEndFormOf(uint32_t opcode) {
    // The texts end up behind "is not for front ends, which have", so each names what to write
    // instead. Null means that the opcode may come from a front end.
    switch (opcode) {
        case NUR_OP_GETLOD:
            return "NUR_INTRIN_IMAGE_QUERY_LOD";
        case NUR_OP_COMBINE_TEX_SAMPL:
            return "nurSymbolSetSampledImage";
        case NUR_OP_PHI:
            return "SPV_PHI";
        case NUR_OP_EMIT:
            return "EMIT0";
        case NUR_OP_RESTART:
            return "RESTART0";
        case NUR_OP_TEXLD_GATHER:
            return "TEXLD and NUR_Operand_SetTexldGatherComp";
        case NUR_OP_TEXLD_GATHER_PCF:
            return "TEXLDPCF and NUR_Operand_SetTexldGather";
        case NUR_OP_LOOP:
        case NUR_OP_ENDLOOP:
        case NUR_OP_REP:
        case NUR_OP_ENDREP:
            return "LABEL, JMP and JMPC for loops";
        default:
            return nullptr;
    }
}

}  // namespace

// Warns of a vector that is read with a swizzle nobody has set, or with a write enable in its
// place. Though the instruction is const, the sources of the whole shader change after a warning:
// closeSwizzle() is called on each of them.
void tzc::warnOfNoSwizzle(const NUR_Inst* inst, const NUR_Operand* source) {
    if (source->kind != NUR_OPND_SYMBOL && source->kind != NUR_OPND_CONST) return;
    const uint32_t kind = typeInfo(source->typeId).kind;
    // An enable can only be told from a swizzle by its number, so just the usual ones count: xy,
    // xyz and xyzw for a vector, x for a single number.
    const bool isVector = kind == NUR_TYPEKIND_VECTOR,
               hasEnable = (isVector && (source->swizzle == NUR_ENABLE_XY ||
                                         source->swizzle == NUR_ENABLE_XYZ ||
                                         source->swizzle == NUR_ENABLE_XYZW)) ||
                           (kind == NUR_TYPEKIND_SCALAR && source->swizzle == NUR_ENABLE_X);
    // A swizzle of 0 reads the first component for all. That is wrong only if the instruction
    // looks at more than one, and a swizzle other than 0 that is no enable was set on purpose.
    if (!hasEnable && (!isVector || source->swizzle || !readsSeveral(inst, source))) return;
    const NUR_Shader* shader = functionOf(inst)->shader;
    const auto [quote, name] = misfits::nameInMessage(source);
    if (hasEnable)
        TZC_WARN(TZC_ERR_INVALID_DATA,
                 "%s in the %s stage reads %s%s%s by a write enable, which names other components "
                 "as a swizzle: see NUR_Operand_SetSwizzle",
                 nameOf(inst), stageName(shader), quote, name, quote);
    else
        TZC_WARN(TZC_ERR_INVALID_DATA,
                 "%s in the %s stage reads the first component of %s%s%s for all, since nobody has "
                 "given it a swizzle: see NUR_Operand_SetSwizzle",
                 nameOf(inst), stageName(shader), quote, name, quote);
    // The first stands for all.
    for (NUR_Inst* other : AllInsts(shader))
        for (NUR_Operand* operand : AllSources(other)) closeSwizzle(operand);
}

// checkPlaces() must have gone over the function first: the sources are used here without a test
// for null, and symbols are taken to be there. The first mistake ends the check, so the order
// decides which message a front end gets.
TZC_ERR tzc::checkOperands(const NUR_Inst* inst) {
    if (const char* form = frontEndFormOf(inst->opcode))
        return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                          "%s in the %s stage is not for front ends, which have %s", nameOf(inst),
                          stageName(functionOf(inst)->shader), form);
    const NUR_OpcodeInfo& info = opcodeInfo(inst->opcode);
    const NUR_Shader* shader = functionOf(inst)->shader;
    // The types come first, for the destination and for each source, since all later tests look
    // things up by them.
    if (inst->dest && !hasKnownType(shader, inst->dest)) return refuseType(inst->dest->typeId);
    for (uint32_t i = 0; i < inst->srcCount; ++i) {
        const NUR_Operand* source = inst->src[i];
        if (!hasKnownType(shader, source)) return refuseType(source->typeId);
        // A copy of a destination still has its write enable.
        const bool isWritten = source->isDest && source->swizzle;
        if ((hasOpenSwizzle(source) || isWritten) && !isEmpty(source))
            warnOfNoSwizzle(inst, source);
        // Instructions that work by component have a fixed number of sources, so one more would be
        // dropped without a word. Others, such as texture reads, may have more than the table
        // says.
        if (i >= info.sourceCount && info.flags & NUR_OPF_COMPONENTWISE && !isEmpty(source))
            return refuse(inst, "place for so many sources");
        TZC_TRY(checkNumber(inst, source));
        // An empty source that may be missing does not leave the loop here. It passes the tests
        // below because it is of none of their kinds.
        if (isEmpty(source) && !mayLack(inst, info, i)) {
            constexpr const char* kNames[] = {"source 0", "source 1", "source 2", "source 3",
                                              "source 4"};
            return refuse(inst, kNames[i]);
        }
        if (namesPart(source)) return refusePart(inst);
        // Only these three take a label, a function or a list of arguments as a source. What an
        // INTRINSIC makes of it is left to checkIntrinsic().
        const bool takesArguments = inst->opcode == NUR_OP_PARM ||
                                    inst->opcode == NUR_OP_INTRINSIC ||
                                    inst->opcode == NUR_OP_EXTCALL;
        if (source->kind == NUR_OPND_PARAMETERS && !takesArguments)
            return refuse(inst, "value in a source, but a list of arguments");
        if (namesCode(source) && !takesArguments)
            return refuse(inst, "value in a source, but a label or a function");
        if (source->kind != NUR_OPND_TEXLD) continue;
        // Modifiers have one place, source 2 of a texture read. In a list of arguments they are
        // allowed too, but those do not come through this loop.
        if (i != 2 || !nurOpcodeIsTextureSample(inst->opcode))
            return refuse(inst,
                          "value in a source, but modifiers, which source 2 of a TEXLD takes");
        TZC_TRY(checkModifiers(inst, source));
    }
    // What stands in a list of arguments, or in the modifiers of a texture read
    for (const NUR_Operand* source : AllSources(const_cast<NUR_Inst*>(inst))) {
        // AllSources gives the direct sources as well, and the loop above has checked these.
        // Without the test they would be checked twice, and could warn twice.
        if (std::ranges::count(sourcesOf(inst), source)) continue;
        if (!hasKnownType(shader, source)) return refuseType(source->typeId);
        TZC_TRY(checkNumber(inst, source));
    }
    if (inst->opcode == NUR_OP_INTRINSIC) TZC_TRY(checkIntrinsic(inst));
    // This has to follow checkIntrinsic(), as checkStage() reads the function from source 0.
    if (inst->opcode == NUR_OP_INTRINSIC || isVision(inst->opcode)) TZC_TRY(checkStage(inst));
    if (!inst->condition && needsCondition(inst))
        return refuse(inst, "condition, which nurInstSetCondition gives it");
    // The condition and source 0 of a KILL belong together. needsCondition() finds the source
    // without a condition, and this the condition without a source.
    if (inst->opcode == NUR_OP_KILL && inst->condition && isEmpty(inst->src[0]))
        return refuse(inst, "source 0 for its condition");
    if (inst->opcode == NUR_OP_KILL && inst->condition && isEmpty(inst->src[1]) &&
        !isOneOperandCondition(inst->condition))
        return refuse(inst, "source 1 for its condition");
    if (inst->opcode == NUR_OP_SPV_PHI)  // else they are gone by now
        return refuse(inst, "effect, since its shader has lost NUR_SHADERFLAG_FRONT_END_SSA");
    if (inst->dest && namesPart(inst->dest)) return refusePart(inst);
    // The destination of a PARM is not held to the rules for results, though the table says that
    // the opcode defines a value.
    const bool writes = info.definesValue && inst->opcode != NUR_OP_PARM;
    if (writes && !isEmpty(inst->dest) && !canBeWritten(inst))
        return refuse(inst, "variable for its result, but a label, a number or the like");
    // An enable has one bit for each of four components, so xyzw is the largest. Whatever is above
    // can only be a swizzle.
    if (writes && !isEmpty(inst->dest) && inst->dest->swizzle > NUR_ENABLE_XYZW)
        return refuse(inst, "write enable, but a swizzle");
    if (!(info.flags & NUR_OPF_HAS_DEST)) return TZC_OK;
    // From here on the destination is there and not empty. The tests below rely on that and use it
    // without asking.
    if (isEmpty(inst->dest))
        return mayIgnoreResult(inst->opcode) ? TZC_OK : refuse(inst, "destination");
    const bool isCall = inst->opcode == NUR_OP_CALL;
    if (isCall && (inst->dest->kind != NUR_OPND_FUNCTION || !inst->dest->function))
        return refuse(inst, "function to call, which NUR_Operand_SetFunction gives it");
    // This is not only for calls: any destination that names a function is tested, and a removed
    // one has no code left to lead to.
    if (inst->dest->kind == NUR_OPND_FUNCTION && isRemoved(inst->dest->function))
        return refuseRemoved(inst);
    if (inst->opcode == NUR_OP_LABEL && !namesLabel(inst->dest))
        return refuse(inst, "label to place, which NUR_Operand_SetLabel gives it");
    if (inst->opcode == NUR_OP_LABEL && isPlacedTwice(inst)) return refuseSecondPlace(inst);
    // This comes after canBeWritten(), so a destination that is no place for a result is not
    // blamed for its missing enable.
    if (writes && !inst->dest->swizzle) return refuseWithoutEnable(inst);
    if (readsTextureOfValues(inst)) return refuse(inst, "texture to read, but values");
    return isJump(inst) ? checkJump(inst) : TZC_OK;
}

// Brings the instructions of a function into the form that the other checks expect, and makes sure
// that no operand stands in two places. Passes that change an operand in place, such as
// makeScalarConstantImmediate(), would otherwise change another instruction along with it.
TZC_ERR tzc::checkPlaces(NUR_Function* function, TZC_MM* mm) {
    Vector<uint8_t> hasPlace(mm);
    TZC_TRY(hasPlace.resize(endId(function->operandTable)));
    // Asking marks the operand as seen, so a second question about the same one gives false. Each
    // place must therefore be asked about exactly once. Null can stand anywhere, and an id outside
    // of the table has no mark and passes.
    const auto isNew = [&](const NUR_Operand* operand) {
        return !operand || operand->id >= hasPlace.size() ||
               !std::exchange(hasPlace[operand->id], 1);
    };
    // A set of modifiers is an operand itself, and each modifier in it is another, so both levels
    // are marked.
    const auto isNewWithModifiers = [&](const NUR_Operand* operand) {
        return isNew(operand) && (!operand || operand->kind != NUR_OPND_TEXLD ||
                                  std::ranges::all_of(operand->texld, isNew));
    };
    // A source is never null here, since fillSources() has run. Arguments in a list may be null,
    // which isNewWithModifiers() allows for.
    const auto areNew = [&](const NUR_Operand* source) {
        return isNewWithModifiers(source) &&
               (source->kind != NUR_OPND_PARAMETERS || !source->parameters ||
                std::ranges::all_of(argsOf(source->parameters), isNewWithModifiers));
    };
    for (NUR_Inst* inst : instsOf(function)) {
        // This must be the first test: the opcode serves to look up its entry in a table, and
        // fillDest() does so right below.
        if (inst->opcode >= NUR_OP_MAXOPCODE) {
            return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                              "an instruction in '%s' of the %s stage has the opcode %u, which is "
                              "none",
                              nameOfFunction(function), stageName(function->shader),
                              uint32_t{inst->opcode});
        }
        // sourcesOf() goes by srcCount, so a count beyond the places for sources has to be refused
        // before anything walks over them.
        if (inst->srcCount > NUR_MAX_SOURCES)
            return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                              "%s in the %s stage has a srcCount of %u, of at most %u",
                              nameOf(inst), stageName(function->shader), uint32_t{inst->srcCount},
                              uint32_t{NUR_MAX_SOURCES});
        if (!inst->dest) TZC_TRY(fillDest(inst));
        // Only an enable that nobody has set is filled in. One that is there stays as it is.
        if (isWholeStruct(inst->dest) && !inst->dest->swizzle)
            inst->dest->swizzle = NUR_ENABLE_XYZW;
        TZC_TRY(fillSources(inst));
        TZC_TRY(checkNames(inst));
        // checkNames() comes before this, and checkOperands() later finds an immediate where a
        // constant of one number stood. A constant that does not fit stays, to be refused there.
        for (NUR_Operand* source : AllSources(inst)) makeScalarConstantImmediate(inst, source);
        // The destination is marked before the sources, so an operand that serves as both in one
        // instruction is found too.
        if (isNew(inst->dest) && std::ranges::all_of(sourcesOf(inst), areNew)) continue;
        return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                          "%s in the %s stage has an operand that stands elsewhere too: "
                          "NUR_Operand_Copy gives each place its own",
                          nameOf(inst), stageName(function->shader));
    }
    return TZC_OK;
}
