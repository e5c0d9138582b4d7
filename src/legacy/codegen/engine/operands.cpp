// Temps, attributes, uniforms and samplers as registers, and the address register through which
// they are indexed. Each of its four components remembers the index that it holds, so that the next
// instruction with this index need not load it. forgetAddresses() ends that when the index is
// written, and at labels, CALLs and MOVAs.
//
// Some shaders come with their registers given (isPreallocated). Their code means other things by a
// temp and an index, and in dual-16 code more values lie in a pair of registers (isPair):
//
//                  in other shaders                          with registers given
//     temp         one of tempArray, which gets a register   the register itself, or for an id its
//                  when the code first needs it              NUR_HWREG_*
//     index        a component of a temp, which is loaded    a component of the address register,
//                  into the address register here            which the code itself has loaded
//     pair         the position and the depth                those two, and all that has high
//                                                            precision
#include "legacy/codegen/engine/operands.h"

#include "legacy/codegen/resources/resources.h"
#include "tzc/nur/code.h"

using namespace tzc;
using namespace tzc::cg;
using namespace mcField;

namespace {

// Chips that do not hand the ids over in a register have a source type for each. That of the vertex
// id means a temp of high precision in dual-16 code, but only fragment stages have such code.
constexpr uint32_t kVertexIdType = MC_SRC_HIGH_TEMP, kInstanceIdType = MC_SRC_SPECIAL;
constexpr uint32_t kFaceInYVersion = 3;  // of DX; its shaders find the face in y

// The source type of a temp that stands for the vertex or the instance id; 0 for any other temp.
uint32_t specialTypeOf(const ztCODEGEN* codegen, uint32_t number) {
    if (tree::hasFeature(codegen->tree, TZC_HW_VERTEX_ID_INPUTS)) return 0;
    if (codegen->isPreallocated)
        return number == NUR_HWREG_VERTEX_ID     ? kVertexIdType
               : number == NUR_HWREG_INSTANCE_ID ? kInstanceIdType
                                                 : 0;
    const ztLINKTREE_TEMP& temp = codegen->tree->tempArray[number];
    const int32_t name = temp.variable && !temp.definitions ? sl::builtinIdOf(temp.variable) : 0;
    return name == ztBUILTIN_VERTEX_ID     ? kVertexIdType
           : name == ztBUILTIN_INSTANCE_ID ? kInstanceIdType
                                           : 0;
}

// Where a temp lies. If the x and y of t1 are r5.zw, its swizzle leads from x to z and from y to w,
// and its shift is 2. Reads go through the swizzle, and an instruction that writes t1 is moved by
// the shift:
//
//     MOV t2, t1.yx      mov  r6, r5.wz
//     MOV t1.y, t2.y     mov  r5.w, r6.y
struct TempPlace {
    uint32_t reg;
    uint32_t swizzle = kMcSwizzleXyzw;
    uint32_t shift = 0;
};

template <class Operand>
ztSTATUS findTemp(ztCODEGEN* codegen, const Operand& operand, ztCG_DYING dying, TempPlace* place) {
    const uint32_t number = operand.number() + operand.offset();
    if (codegen->isPreallocated) {
        if (number >= codegen->registerCount) return ztSTATUS_NOT_FOUND;
        *place = {.reg = number};
        _ztCG_NoteRegisterUse(codegen, number);
        return ztSTATUS_OK;
    }
    // Beside an index the offset may lead out of the array, and the index back into it.
    const uint32_t named = operand.isIndexed() ? operand.number() : number;
    if (named >= codegen->tree->tempCount) return ztSTATUS_INVALID_INDEX;
    ztLINKTREE_TEMP& temp = codegen->tree->tempArray[named];
    TZC_TRY(_ztCG_AssignTempRegister(codegen, temp, dying));
    *place = {temp.reg + number - named, temp.swizzle, static_cast<uint32_t>(temp.shift)};
    return ztSTATUS_OK;
}

ztSTATUS readTemp(ztCODEGEN* codegen, const sl::Source& source, TZC_MC_SRC* read) {
    if (const uint32_t type = specialTypeOf(codegen, source.number())) {
        *read = registerSource(type, 0, source.swizzle);
        return ztSTATUS_OK;
    }
    TempPlace place;
    TZC_TRY(findTemp(codegen, source, {}, &place));
    *read = tempSource(place.reg, sl::composeSwizzles(place.swizzle, source.swizzle));
    return ztSTATUS_OK;
}

// A temp that only ever holds known constants is read as one. Its moves are made all the same, so
// without room among the constants the temp serves.
ztSTATUS readAsConstant(ztCODEGEN* codegen, const sl::Source& source, TZC_MC_SRC* read,
                        bool* isRead) {
    *isRead = false;
    if (codegen->isPreallocated || source.isIndexed() || source.offset()) return ztSTATUS_OK;
    const ztLINKTREE_TEMP& temp = codegen->tree->tempArray[source.number()];
    const uint32_t components = sl::componentsRead(source.swizzle);
    for (const uint32_t component : {X, Y, Z, W})
        if (components >> component & 1 && temp.constUsage[component] != ztCONST_KNOWN)
            return ztSTATUS_OK;
    // The literals that are still to come need the room more.
    if (codegen->constantList.size() * 4 > codegen->constantCount) return ztSTATUS_OK;
    ztCG_CONSTANT constant;
    const ztSTATUS status = _ztCG_AllocConstant(codegen, components, temp.constValue, &constant);
    if (failed(status)) return status == ztSTATUS_OUT_OF_MEMORY ? status : ztSTATUS_OK;
    *read = registerSource(constant.isInTemp ? MC_SRC_TEMP : MC_SRC_UNIFORM, constant.reg,
                           sl::composeSwizzles(constant.swizzle, source.swizzle));
    *isRead = true;
    return ztSTATUS_OK;
}

TZC_MC_SRC readFace(const ztCODEGEN* codegen) {
    if (codegen->frontFacingEnable)
        return tempSource(codegen->frontFacingRegister,
                          sl::replicate(std::countr_zero(codegen->frontFacingEnable)));
    const ztSHADER* shader = codegen->tree->shader;
    const bool isInY =
        sl::languageOf(shader) == ztLANGUAGE_DX && shader->compilerVersion == kFaceInYVersion;
    return registerSource(MC_SRC_FACE, 0, sl::replicate(isInY ? Y : X));
}

ztSTATUS readAttribute(ztCODEGEN* codegen, const sl::Source& source, TZC_MC_SRC* read) {
    const ztATTRIBUTE* attribute = attributesOf(codegen->tree->shader).at(source.number());
    if (!attribute) return ztSTATUS_INVALID_INDEX;
    if (sl::isBuiltin(attribute, ztBUILTIN_FRONT_FACING)) {
        *read = readFace(codegen);
    } else if (sl::isBuiltin(attribute, ztBUILTIN_HELPER_INVOCATION)) {
        *read = tempSource(codegen->helperRegister, ztSL_SWIZZLE_XXXX);
    } else if (const uint32_t sample = sampleSourceOf(attribute)) {
        *read = registerSource(MC_SRC_SPECIAL, sample, source.swizzle);
    } else if (sl::isBuiltin(attribute, ztBUILTIN_POSITION)) {
        *read = tempSource(codegen->positionRegister, source.swizzle);
    } else {
        if (attribute->inputIndex < 0) return ztSTATUS_INVALID_INDEX;
        *read = tempSource(attribute->inputIndex + source.offset(), source.swizzle);
        _ztCG_NoteRegisterUse(
            codegen, attribute->inputIndex + std::max(sl::registerCountOf(attribute), 1u) - 1);
    }
    return ztSTATUS_OK;
}

ztSTATUS readUniform(ztCODEGEN* codegen, const sl::Source& source, TZC_MC_SRC* read) {
    const ztUNIFORM* uniform = sl::uniformByNumber(codegen->tree->shader, source.number());
    if (!uniform || uniform->physical < 0) return ztSTATUS_INVALID_INDEX;
    const uint32_t reg = uniform->physical + source.offset();
    if (sl::isSampler(uniform)) {  // as a value it is its number
        ztCG_CONSTANT constant;
        if (source.isIndexed()) return ztSTATUS_FAILED;
        TZC_TRY(codegen->hasIntegers
                    ? _ztCG_AllocConstUint1(codegen, &constant, reg)
                    : _ztCG_AllocConstFloat1(codegen, &constant, static_cast<float>(reg)));
        *read = registerSource(constant.isInTemp ? MC_SRC_TEMP : MC_SRC_UNIFORM, constant.reg,
                               constant.swizzle);
        return ztSTATUS_OK;
    }
    if (reg > kMcSlots[0].reg.limit()) return ztSTATUS_LIMIT_EXCEEDED;
    *read =
        registerSource(MC_SRC_UNIFORM, reg, sl::composeSwizzles(uniform->swizzle, source.swizzle));
    return ztSTATUS_OK;
}

// Without integers all numbers are floats. One that is written as both, such as a counter that
// starts with the constant 0.0, is an integer.
bool holdsFloat(const ztCODEGEN* codegen, uint32_t temp, uint32_t component) {
    if (!codegen->hasIntegers) return true;
    bool isWritten = false;
    for (const ztLINKTREE_ITEM* writer : Chain(codegen->tree->tempArray[temp].definitions)) {
        const ztSL_INSTRUCTION& inst = codegen->tree->shader->code[writer->index];
        if (!(inst.target.enable >> component & 1)) continue;
        if (!sl::isFloat(inst.target.format)) return false;
        isWritten = true;
    }
    return isWritten;
}

// A component of the address register that holds nothing, or else one that the instruction does not
// need.
bool findAddressComponent(const ztCODEGEN* codegen, uint32_t* found) {
    for (const bool mayEvict : {false, true})
        for (*found = X; *found <= W; ++*found)
            if (!(codegen->addressComponentsInUse >> *found & 1) &&
                (mayEvict || !codegen->addressEntries[*found].isLoaded))
                return true;
    return false;
}

// Loads the index, unless some component still has it.
ztSTATUS _ztCG_LoadAddressRegister(ztCODEGEN* codegen, uint32_t temp, uint32_t component,
                                   uint32_t* relative) {
    const auto isWanted = [&](const ztCODEGEN_ADDRESS_ENTRY& entry) {
        return entry.isLoaded && entry.temp == temp && entry.component == component;
    };
    uint32_t channel =
        std::ranges::find_if(codegen->addressEntries, isWanted) - codegen->addressEntries;
    if (channel > W) {
        if (!findAddressComponent(codegen, &channel)) return ztSTATUS_NOT_FOUND;
        TZC_MC_INST load =
            instruction(holdsFloat(codegen, temp, component) ? MC_OP_MOVAF : MC_OP_MOVAI);
        mcSet(load, kWriteMask, 1u << channel);
        TZC_MC_SRC index;
        TZC_TRY(
            readTemp(codegen, sl::temp(temp, ztSL_INT).swizzled(sl::replicate(component)), &index));
        _ztCG_SetSource(load, 2, index);
        TZC_TRY(_ztCG_EmitInstruction(codegen, load));
        codegen->addressEntries[channel] = {true, temp, component};
    }
    codegen->addressComponentsInUse |= 1u << channel;
    *relative = MC_REL_A0_X + channel;
    return ztSTATUS_OK;
}

// How the chip's instruction names the index of the operand. Code that has its registers loads the
// address register itself.
template <class Operand>
ztSTATUS findIndex(ztCODEGEN* codegen, const Operand& operand, uint32_t* relative) {
    *relative = operand.indexMode;
    if (!operand.isIndexed() || codegen->isPreallocated) return ztSTATUS_OK;
    if (operand.indexMode > ztSL_INDEXED_W) return ztSTATUS_INVALID_INDEX;
    return _ztCG_LoadAddressRegister(codegen, operand.indexReg, operand.indexMode - ztSL_INDEXED_X,
                                     relative);
}

// Whether the register is the first of a pair, in dual-16 code. These are pairs:
//
//     r0                  the position when it comes in, and the depth when it leaves
//     positionRegister    a copy of the position
//     any other           only where registers were given beforehand: what has high precision
//
// Where they were, r0 may also hold some other value, if there is neither position nor depth.
template <class Operand>
bool isPair(const ztCODEGEN* codegen, const Operand& operand, uint32_t reg) {
    const bool hasPosition = reg == 0 || reg == codegen->positionRegister;
    if (!codegen->isPreallocated) return hasPosition;
    return operand.precision == ztPRECISION_HIGH || (hasPosition && codegen->hasPositionPair);
}

void markPair(const ztCODEGEN* codegen, TZC_MC_INST& inst, uint32_t slot,
              const sl::Source& source) {
    if (reads(inst, slot, MC_SRC_TEMP) && isPair(codegen, source, sourceIn(inst, slot).reg))
        mcSet(inst, kMcSlots[slot].type, MC_SRC_HIGH_TEMP);
}

ztSTATUS setSource(ztCODEGEN* codegen, TZC_MC_INST& inst, uint32_t slot, const sl::Source& source,
                   TZC_MC_SRC read) {
    TZC_TRY(findIndex(codegen, source, &read.relative));
    read.negate = source.negate;
    read.absolute = source.absolute;
    _ztCG_SetSource(inst, slot, read);
    return ztSTATUS_OK;
}

}  // namespace

ztSTATUS _ztCG_SetSourceFromOperand(ztCODEGEN* codegen, TZC_MC_INST& inst, uint32_t slot,
                                    const sl::Source& source) {
    TZC_MC_SRC read;
    switch (source.kind) {
        case ztSL_KIND_NONE:
            return ztSTATUS_OK;
        case ztSL_KIND_TEMP: {
            bool isConstant;
            TZC_TRY(readAsConstant(codegen, source, &read, &isConstant));
            if (!isConstant) TZC_TRY(readTemp(codegen, source, &read));
            break;
        }
        case ztSL_KIND_ATTRIBUTE:
            TZC_TRY(readAttribute(codegen, source, &read));
            break;
        case ztSL_KIND_UNIFORM:
            TZC_TRY(readUniform(codegen, source, &read));
            break;
        case ztSL_KIND_SAMPLER:  // as a value: its number, or the temp that holds it; no sum
            if (!source.isIndexed())
                return placeConstant(codegen, inst, slot, source.samplerNumber());
            if (source.samplerNumber()) return ztSTATUS_FAILED;
            return _ztCG_SetSourceFromOperand(
                codegen, inst, slot,
                sl::temp(source.indexReg, ztSL_UINT)
                    .swizzled(sl::replicate(source.indexMode - ztSL_INDEXED_X)));
        default:
            return ztSTATUS_INVALID_INDEX;
    }
    return setSource(codegen, inst, slot, source, read);
}

ztSTATUS _ztCG_SetSourceFromOperandDual16(ztCODEGEN* codegen, TZC_MC_INST& inst, uint32_t slot,
                                          const sl::Source& source) {
    TZC_TRY(_ztCG_SetSourceFromOperand(codegen, inst, slot, source));
    markPair(codegen, inst, slot, source);
    return ztSTATUS_OK;
}

ztSTATUS _ztCG_SetDestDual16(ztCODEGEN* codegen, TZC_MC_INST& inst, const sl::Target& target,
                             uint32_t* shift) {
    TZC_TRY(_ztCG_SetDest(codegen, inst, target, {}, shift));
    const uint32_t reg = mcGet(inst, kDestRegLow);
    if (!isPair(codegen, target, reg)) return ztSTATUS_OK;
    mcSet(inst, kDestHighPrecision, 1);
    _ztCG_NoteRegisterUse(codegen, reg + 1);
    return ztSTATUS_OK;
}

ztSTATUS _ztCG_SetDest(ztCODEGEN* codegen, TZC_MC_INST& inst, const sl::Target& target,
                       ztCG_DYING dying, uint32_t* shift) {
    uint32_t relative;
    TempPlace place;
    TZC_TRY(findIndex(codegen, target, &relative));
    TZC_TRY(findTemp(codegen, target, dying, &place));
    setDest(inst, place.reg, target.enable);
    mcSet(inst, kDestRelative, relative);

    *shift = place.shift;
    if (codegen->isPreallocated) return ztSTATUS_OK;
    // The current function writes this register. An index, a high word or a merged move may reach
    // the others of the temp's run, which is its array or 64-bit value (tree.h).
    const ztLINKTREE_TEMP& first = codegen->tree->tempArray[runOf(codegen->tree, target)];
    for (const ztLINKTREE_TEMP& temp :
         tree::tempsOf(codegen->tree).subspan(first.runStart, first.runLength))
        if (temp.reg >= 0) noteWritten(codegen, temp.reg, 1, temp.runUsage << temp.shift);
    return ztSTATUS_OK;
}

namespace tzc::cg {

ztSTATUS setSourceFromTarget(ztCODEGEN* codegen, TZC_MC_INST& inst, uint32_t slot,
                             const sl::Target& target) {
    TZC_MC_SRC read;
    TZC_TRY(readTemp(codegen, target.read(), &read));
    TZC_TRY(setSource(codegen, inst, slot, target.read(), read));
    if (codegen->isDual16) markPair(codegen, inst, slot, target.read());
    return ztSTATUS_OK;
}

ztSTATUS setSampler(ztCODEGEN* codegen, TZC_MC_INST& inst, const sl::Source& sampler) {
    uint32_t number = 0, swizzle = sampler.swizzle, relative;
    if (sampler.isTemp()) {  // it holds the number
        swizzle = kMcSwizzleXyzw;
        if (codegen->isPreallocated || sampler.isIndexed()) return ztSTATUS_FAILED;
        TZC_TRY(_ztCG_LoadAddressRegister(codegen, sampler.number() + sampler.offset(),
                                          sl::componentAt(sampler.swizzle, X), &relative));
    } else if (sampler.isUniform()) {
        const ztUNIFORM* uniform = samplerOf(codegen->tree->shader, sampler);
        if (!uniform || uniform->physical < 0) return ztSTATUS_INVALID_INDEX;
        number = uniform->physical + sampler.offset();
        // Behind the end of its array any sampler will do, if an instruction can name it.
        if (number > kSampler.limit() && sampler.offset() >= sl::registerCountOf(uniform))
            number = codegen->lastSampler;
        TZC_TRY(findIndex(codegen, sampler, &relative));
    } else if (sampler.kind == ztSL_KIND_SAMPLER) {
        number = sampler.samplerNumber();  // which has the offset only without an index
        if (sampler.isIndexed()) number += sampler.offset();
        TZC_TRY(findIndex(codegen, sampler, &relative));
    } else if (sampler.isConstant()) {
        number = sampler.bits();
        swizzle = kMcSwizzleXyzw;
        relative = MC_REL_NONE;
    } else {
        return ztSTATUS_NOT_A_SAMPLER;
    }
    if (number > kSampler.limit()) {
        codegen->tree->shortage = "textures";
        return ztSTATUS_LIMIT_EXCEEDED;
    }
    mcSet(inst, kSampler, number);
    mcSet(inst, kSamplerRelative, relative);
    mcSet(inst, kSamplerSwizzle, swizzle);
    return ztSTATUS_OK;
}

void forgetAddresses(ztCODEGEN* codegen, const sl::Target& written) {
    for (ztCODEGEN_ADDRESS_ENTRY& entry : codegen->addressEntries)
        if (entry.isLoaded && written.enable >> entry.component & 1 &&
            codegen->tree->tempArray[entry.temp].runStart == runOf(codegen->tree, written))
            entry = {};
}

}  // namespace tzc::cg
