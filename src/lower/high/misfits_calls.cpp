// Arguments for the shader's own functions.
#include "lower/high/misfits.h"
#include "nur/code/open_swizzle.h"

using namespace tzc;
using namespace tzc::misfits;

namespace {

// A scalar goes to all components of a parameter, but does not take more than one back.
bool fills(const NUR_Symbol* parameter, const NUR_BuiltinTypeInfo& type,
           const NUR_BuiltinTypeInfo& given) {
    // A float for a vec3 that is just passed in is repeated in x, y and z. For a parameter that is
    // written back, the test below has 1 >= 3 and fails.
    if (given.kind == NUR_TYPEKIND_SCALAR && parameter->storageClass == NUR_STORAGE_INPARM)
        return true;
    // More components than needed are accepted, such as a vec4 for a vec3. checkArgument() may
    // warn of them.
    return given.componentCount >= type.componentCount;
}

// Of an array or a struct, which goes to the parameter register by register.
TZC_ERR checkWholeArgument(const NUR_Inst* parm, const NUR_Symbol* parameter,
                           const NUR_Operand* argument) {
    // Just variables and uniforms are compared, as their declared types tell the registers. Other
    // arguments pass.
    if (!symbolOfKinds(argument, NUR_SYM_VARIABLE, NUR_SYM_UNIFORM) ||
        haveSameRegisters(shaderOf(parameter), parameter->typeId, argument->typeId))
        return TZC_OK;
    return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                      "a call of '%s' in the %s stage gives '%s' for '%s', which is an array or a "
                      "struct of another type or length",
                      nameOfFunction(parm->dest->function), stageName(shaderOf(parameter)),
                      nameOf(argument->symbol), nameOf(parameter));
}

// Called after fills() has accepted the argument, so a shorter one can be nothing but a scalar for
// an input parameter.
void warnOfOneNumber(const NUR_Inst* parm, const NUR_Symbol* parameter,
                     const NUR_BuiltinTypeInfo& type) {
    TZC_WARN(
        TZC_ERR_INVALID_DATA,
        "a call of '%s' in the %s stage gives one number for '%s', a %s, which has it everywhere",
        nameOfFunction(parm->dest->function), stageName(shaderOf(parameter)), nameOf(parameter),
        type.name);
}

// The argument must be a symbol, as its name is printed. The caller makes sure of that with
// isReadWhole().
void warnOfLongArgument(const NUR_Inst* parm, const NUR_Symbol* parameter,
                        const NUR_Operand* argument) {
    TZC_WARN(TZC_ERR_INVALID_DATA,
             "a call of '%s' in the %s stage gives '%s', a %s, for '%s', a %s",
             nameOfFunction(parm->dest->function), stageName(shaderOf(parameter)),
             nameOf(argument->symbol), typeInfo(argument->typeId).name, nameOf(parameter),
             typeInfo(parameter->typeId).name);
}

}  // namespace

// The order of the checks matters: presence and kind come first, then storage class, then whole
// arrays and structs, and the components last, as each step relies on what the earlier ones have
// ruled out.
TZC_ERR tzc::checkArgument(const NUR_Inst* parm, const NUR_Symbol* parameter,
                           const NUR_Operand* argument) {
    // A null argument and an undefined one count the same. A parameter that is just written may go
    // without, since the function reads nothing from the caller there. After these two tests the
    // argument can be dereferenced.
    const bool isEmpty = !argument || argument->kind == NUR_OPND_UNDEF;
    if (isEmpty && parameter->storageClass == NUR_STORAGE_OUTPARM) return TZC_OK;
    if (isEmpty || (argument->kind != NUR_OPND_SYMBOL && argument->kind != NUR_OPND_VIRREG &&
                    argument->kind != NUR_OPND_IMMEDIATE && argument->kind != NUR_OPND_CONST)) {
        return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                          "a call in the %s stage has no value for '%s' of '%s'",
                          stageName(shaderOf(parameter)), nameOf(parameter),
                          nameOfFunction(parm->dest->function));
    }
    if (parameter->storageClass == NUR_STORAGE_IN) {
        return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                          "'%s' of '%s' in the %s stage has the storage class of an input, and a "
                          "parameter needs NUR_STORAGE_INPARM",
                          nameOf(parameter), nameOfFunction(parm->dest->function),
                          stageName(shaderOf(parameter)));
    }
    // Parameters other than NUR_STORAGE_INPARM are copied back to the argument after the call, so
    // it must be something that can be written.
    if (parameter->storageClass != NUR_STORAGE_INPARM && isReadOnly(argument)) {
        return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                          "a call of '%s' in the %s stage gives '%s' to '%s', which no code can "
                          "write",
                          nameOfFunction(parm->dest->function), stageName(shaderOf(parameter)),
                          nameOf(parameter), nameOf(argument->symbol));
    }
    // This has to come before typeInfo() below, which is asked about built-in types here.
    if (!isBuiltinType(parameter->typeId)) return checkWholeArgument(parm, parameter, argument);
    const NUR_BuiltinTypeInfo& type = typeInfo(parameter->typeId);
    // Types without data have no components or shape to compare.
    if (!(type.flags & NUR_BUILTIN_HAS_DATA)) return TZC_OK;

    // A texture may go to a parameter that is itself a sampler or an image, but not to one that
    // holds plain values.
    const NUR_Symbol* texture = textureIn(argument);
    if (texture && type.kind != NUR_TYPEKIND_SAMPLER && !(type.flags & NUR_BUILTIN_ANY_IMAGE))
        return refuseSymbol(parm, "takes a value from the texture", texture);
    const NUR_Symbol* block = blockIn(argument);
    if (block && holdsFloats(&type))  // integers may be its address and its size
        return refuseSymbol(parm, "takes a value, where LOAD must get it, from", block);
    // The parameter is built-in here and the argument is not, such as an array of vectors for a
    // matrix. They pass if they take the same number of registers.
    if (!isBuiltinType(argument->typeId)) return checkWholeArgument(parm, parameter, argument);

    const NUR_BuiltinTypeInfo* given = valueTypeOf(argument);
    if (!given) return TZC_OK;
    // The kind of number, the shape and the length must all suit. fills() comes last and lets a
    // scalar stand for a longer input parameter.
    if (!areAlike(*given, type) || !fitsShape(type, *given) || !fills(parameter, type, *given)) {
        return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                          "a call of '%s' in the %s stage mixes the types %s and %s for '%s'",
                          nameOfFunction(parm->dest->function), stageName(shaderOf(parameter)),
                          type.name, given->name, nameOf(parameter));
    }
    if (type.componentCount > 1 && hasOpenSwizzle(argument)) warnOfNoSwizzle(parm, argument);
    const uint32_t channels = leadingChannels(type.componentCount);
    // What the function reads is checked as a source, also where it is written back later. A
    // parameter that is just written needs its own message. For a vec2 parameter and the argument
    // v.xz, the used channels are binary 101. Shifted by the 2 components of a vec2 v, that leaves
    // 1 and is refused; shifted by the 3 of a vec3, it leaves 0 and passes.
    if (parameter->storageClass != NUR_STORAGE_OUTPARM) {
        TZC_TRY(checkComponents(parm, argument, channels));
    } else if (NUR_Swizzle_GetUsedChannels(channels, argument->swizzle) >> componentsOf(argument)) {
        return refuseSymbol(parm, "writes a component behind the last one of", argument->symbol);
    }
    if (given->componentCount < type.componentCount) warnOfOneNumber(parm, parameter, type);
    // A vec4 named as xyzw for a vec3 loses its w unnoticed, hence the warning. Other swizzles
    // count as a choice and stay silent.
    if (given->componentCount > type.componentCount && isReadWhole(argument, *given))
        warnOfLongArgument(parm, parameter, argument);
    return TZC_OK;
}
