// The registers that hold a stage's inputs when it starts. The chip fills them in a row, in the
// order of the attributes. The row begins at
//
//     r0    in a vertex shader or kernel
//     r1    in a vertex shader without attributes, where the chip fills r0 all the same, and in a
//           fragment shader: r0 has the position, and takes the depth in z
//     r2    in dual-16 code, if it needs all bits of these two: then each thread has its own, in r0
//           and r1
//
// Behind the row lie the ids of the vertex and the instance, or the register for a kernel's loads.
// A shader whose registers NUR has allocated keeps them.
#include "config/gates.h"
#include "legacy/codegen/machine/registers.h"
#include "legacy/codegen/resources/resources.h"

using namespace tzc;

namespace {

bool isFragment(const ztCODEGEN* codegen) {
    return codegen->stageKind == ztSHADER_TYPE_FRAGMENT;
}

bool isInUse(const ztLINKTREE* tree, const ztATTRIBUTE* attribute) {
    return tree->attributeArray[attribute->index].inUse;
}

// Of a fragment: these come in r0, or in no register.
bool isSpecial(const ztATTRIBUTE* attribute) {
    const int32_t id = sl::builtinIdOf(attribute);
    return id == ztBUILTIN_POSITION || id == ztBUILTIN_POINT_SIZE || id == ztBUILTIN_FRONT_FACING ||
           id == ztBUILTIN_HELPER_INVOCATION || cg::sampleSourceOf(attribute);
}

// What the prologues and the driver must know of an input that has its register.
void noteInput(const ztLINKTREE* tree, ztCODEGEN* codegen, ztATTRIBUTE* attribute, ztHINTS* hints) {
    const auto noteComponents = [&](uint8_t* isRead) {
        for (uint32_t component = 0; component < 4; ++component)
            isRead[component] = _ztCG_IsComponentRead(tree, attribute->index, component);
    };
    attribute->flags |= ztATTRIBUTE_FLAG_ALWAYS_USED;
    if (!isFragment(codegen)) return;
    if (attribute->flags & ztATTRIBUTE_FLAG_CENTROID) hints->psLastCentroid = 1;
    switch (sl::builtinIdOf(attribute)) {
        case ztBUILTIN_POSITION:
        case ztBUILTIN_POINT_SIZE:
            codegen->preparesPositionW = codegen->flags & ztLINK_POSITION_PROLOGUE;
            noteComponents(hints->psInputMaskBytes);
            break;
        case ztBUILTIN_SAMPLE_POSITION:
            hints->psSamplePositionIn = 1;
            [[fallthrough]];
        case ztBUILTIN_SAMPLE_ID:  // the compiler's own read does not ask for a run for each sample
            if (!(attribute->flags & ztATTRIBUTE_FLAG_COMPILER_MADE)) hints->psSampleFreq = 1;
            break;
        case ztBUILTIN_FRONT_FACING:
            codegen->frontFacingPrologue = codegen->flags & ztLINK_FRONT_FACING_PROLOGUE;
            hints->psFrontFacingIn = 1;
            break;
        case ztBUILTIN_POINT_COORD:
            codegen->pointCoordPrologue = codegen->flags & ztLINK_POINT_COORD_PROLOGUE;
            codegen->pointCoordRegister = attribute->inputIndex;
            noteComponents(hints->psInputMaskBytes + 4);
            break;
    }
}

void _ztCG_LogAttribute(const ztATTRIBUTE* attribute, uint32_t rows, int32_t lastUse) {
    if (rows == 1)
        ztoOS_Print("Attribute(%d) assigned to register r%d (last use %d)", attribute->index,
                    attribute->inputIndex, lastUse);
    else
        ztoOS_Print("Attribute(%d) assigned to register r%d - r%d (last use %d)", attribute->index,
                    attribute->inputIndex, attribute->inputIndex + rows - 1, lastUse);
}

ztSTATUS reserve(ztCODEGEN* codegen, uint32_t first, uint32_t count,
                 uint32_t enable = ztSL_ENABLE_XYZW, int32_t mark = ztCG_FOR_GOOD) {
    if (uint64_t{first} + count > codegen->registerCount)
        return isFragment(codegen) ? ztSTATUS_TOO_MANY_VARYINGS : ztSTATUS_TOO_MANY_INPUTS;
    if (!count) return ztSTATUS_OK;
    _ztCG_MarkRegisterMap({&codegen->registerMap[first], count}, enable, mark);
    _ztCG_NoteRegisterUse(codegen, first + count - 1);
    return ztSTATUS_OK;
}

// Attributes may share a location, and then one has the registers: the last earlier one there. Null
// for an attribute that shares none.
const ztATTRIBUTE* ownerOfLocation(const ztLINKTREE* tree, const ztATTRIBUTE* attribute) {
    if (!(attribute->flags & ztATTRIBUTE_FLAG_SHARES_LOCATION)) return nullptr;
    for (uint32_t position = attribute->index; position-- > 0;) {
        const ztATTRIBUTE* other = tree->shader->attributes[position];
        if (other && other->location == attribute->location &&
            other->flags & ztATTRIBUTE_FLAG_OWNS_REGISTERS)
            return other;
    }
    return nullptr;
}

ztSTATUS assignRegisters(const ztLINKTREE* tree, ztCODEGEN* codegen, ztATTRIBUTE* attribute,
                         uint32_t* next) {
    const ztLINKTREE_ATTRIBUTE& entry = tree->attributeArray[attribute->index];
    const uint32_t rows = sl::registerCountOf(attribute);
    const ztATTRIBUTE* owner = ownerOfLocation(tree, attribute);
    if (owner && sl::registerCountOf(owner) >= rows) {
        attribute->inputIndex = owner->inputIndex;
    } else {
        attribute->flags |= ztATTRIBUTE_FLAG_OWNS_REGISTERS;
        attribute->inputIndex = *next;
        *next += rows;
    }
    // The last instruction that needs the registers. Those that are shared stay taken: each
    // attribute knows its own readers alone. One without readers may still be read by a prologue,
    // so its registers stay until the first instruction.
    const int32_t mark = owner                             ? int32_t{ztCG_FOR_GOOD}
                         : !entry.users                    ? 0
                         : entry.lastUse == ztLAST_USE_END ? int32_t{ztCG_FOR_GOOD}
                                                           : entry.lastUse;
    // The chip fills the whole register of a vertex's attribute.
    const uint32_t enable = codegen->stageKind == ztSHADER_TYPE_VERTEX
                                ? uint32_t{ztSL_ENABLE_XYZW}
                                : sl::firstComponents(sl::typeInfoOf(attribute).components);
    if (ztSHADER_DumpCodeGenVerbose(tree->shader)) _ztCG_LogAttribute(attribute, rows, mark);
    return reserve(codegen, attribute->inputIndex, rows, enable, mark);
}

// Gives out registers from `*next` on, which becomes the first free one.
ztSTATUS assignFrom(const ztLINKTREE* tree, ztCODEGEN* codegen, uint32_t* next, ztHINTS* hints) {
    TZC_TRY(reserve(codegen, 0, *next));
    for (ztATTRIBUTE* attribute : attributesOf(tree->shader)) {
        attribute->flags &= ~uint32_t{ztATTRIBUTE_FLAG_OWNS_REGISTERS};
        attribute->inputIndex = -1;
        if (!isInUse(tree, attribute)) continue;
        if (!isFragment(codegen) || !isSpecial(attribute))
            TZC_TRY(assignRegisters(tree, codegen, attribute, next));
        else if (!cg::sampleSourceOf(attribute))
            attribute->inputIndex = 0;
        noteInput(tree, codegen, attribute, hints);
    }
    return ztSTATUS_OK;
}

ztSTATUS _ztCG_AssignAttributes(const ztLINKTREE* tree, ztCODEGEN* codegen, uint32_t* next,
                                ztHINTS* hints) {
    *next = isFragment(codegen) || _ztCG_VertexStartsAtOne(tree, codegen);
    return assignFrom(tree, codegen, next, hints);
}

// The position of each thread has a register.
ztSTATUS _ztCG_AssignAttributesDual16(const ztLINKTREE* tree, ztCODEGEN* codegen, uint32_t* next,
                                      ztHINTS* hints) {
    *next = 2;
    return assignFrom(tree, codegen, next, hints);
}

void _ztCG_MapPreallocatedAttributes(const ztLINKTREE* tree, ztCODEGEN* codegen, ztHINTS* hints) {
    for (ztATTRIBUTE* attribute : attributesOf(tree->shader)) {
        if (!isInUse(tree, attribute) || attribute->inputIndex < 0) continue;
        if (!isFragment(codegen) || !isSpecial(attribute))
            attribute->flags |= ztATTRIBUTE_FLAG_OWNS_REGISTERS;
        // The values of a sample have numbers that name no register.
        if (!cg::sampleSourceOf(attribute))
            _ztCG_NoteRegisterUse(codegen,
                                  attribute->inputIndex + sl::registerCountOf(attribute) - 1);
        noteInput(tree, codegen, attribute, hints);
    }
}

void _ztCG_MapPreallocatedAttributesDual16(const ztLINKTREE* tree, ztCODEGEN* codegen,
                                           ztHINTS* hints) {
    _ztCG_NoteRegisterUse(codegen, 1);
    _ztCG_MapPreallocatedAttributes(tree, codegen, hints);
}

ztLINKTREE_TEMP* tempOfOutput(const ztLINKTREE* tree, int32_t id) {
    const ztOUTPUT* output =
        outputsOf(tree->shader).find([&](const ztOUTPUT* each) { return sl::isBuiltin(each, id); });
    const int32_t temp = output ? tree->outputArray[output->index].tempIndex : -1;
    return temp < 0 ? nullptr : &tree->tempArray[temp];
}

// Whether the depth or the position needs all its bits in dual-16 code.
bool _ztCG_FindDual16Attribute(const ztLINKTREE* tree) {
    const auto isReadPosition = [tree](const ztATTRIBUTE* attribute) {
        return sl::isBuiltin(attribute, ztBUILTIN_POSITION) &&
               tree->attributeArray[attribute->index].users;
    };
    return attributesOf(tree->shader).find(isReadPosition) || tempOfOutput(tree, ztBUILTIN_DEPTH);
}

void fixRegister(const ztLINKTREE* tree, ztLINKTREE_TEMP& temp, uint32_t reg, uint32_t swizzle) {
    temp.reg = reg;
    temp.swizzle = swizzle;
    temp.shift = sl::componentAt(swizzle, 0);
    if (ztSHADER_DumpCodeGenVerbose(tree->shader)) _ztCG_DumpTempRegister(temp);
}

bool isUsedId(const ztLINKTREE_TEMP& temp, int32_t id) {
    return temp.variable && temp.inUse && sl::isBuiltin(temp.variable, id);
}

// Whether the ids of the vertex or the instance come in a register.
bool hasIdAttributes(const ztLINKTREE* tree) {
    return tree->shader->type == ztSHADER_TYPE_VERTEX &&
           tree::hasFeature(tree, TZC_HW_VERTEX_ID_INPUTS) &&
           std::ranges::any_of(tree::tempsOf(tree), [](const ztLINKTREE_TEMP& temp) {
               return isUsedId(temp, ztBUILTIN_VERTEX_ID) || isUsedId(temp, ztBUILTIN_INSTANCE_ID);
           });
}

// They share one: the vertex in x, and the instance in y.
ztSTATUS placeIds(const ztLINKTREE* tree, ztCODEGEN* codegen, uint32_t reg) {
    for (ztLINKTREE_TEMP& temp : tree::tempsOf(tree)) {
        if (isUsedId(temp, ztBUILTIN_VERTEX_ID)) fixRegister(tree, temp, reg, ztSL_SWIZZLE_XXXX);
        if (isUsedId(temp, ztBUILTIN_INSTANCE_ID)) fixRegister(tree, temp, reg, ztSL_SWIZZLE_YYYY);
    }
    return reserve(codegen, reg, 1);
}

// The depth goes back in the register that the position came in, and those of the samples go into
// one that is replaced when all others are known.
void _ztCG_PrepareRegisterReplacement(const ztLINKTREE* tree, ztCODEGEN* codegen) {
    if (ztLINKTREE_TEMP* depth = tempOfOutput(tree, ztBUILTIN_DEPTH))
        fixRegister(tree, *depth, 0, ztSL_SWIZZLE_ZZZZ);
    if (ztLINKTREE_TEMP* depths = tempOfOutput(tree, ztBUILTIN_SUBSAMPLE_DEPTH)) {
        fixRegister(tree, *depths, ztCG_PLACEHOLDER_REGISTER, ztSL_SWIZZLE_XYZW);
        codegen->writesSampleDepths = true;
        codegen->sampleDepthsTemp = depths->index;
    }
}

}  // namespace

uint32_t tzc::cg::sampleSourceOf(const ztATTRIBUTE* input) {
    constexpr uint32_t kSampleId = 16, kSamplePosition = 17, kSampleMaskIn = 18;
    switch (sl::builtinIdOf(input)) {
        case ztBUILTIN_SAMPLE_ID:
            return kSampleId;
        case ztBUILTIN_SAMPLE_POSITION:
            return kSamplePosition;
        case ztBUILTIN_SAMPLE_MASK_IN:
            return kSampleMaskIn;
        default:
            return 0;
    }
}

bool tzc::cg::takesRegisters(const ztLINKTREE* tree, const ztATTRIBUTE* attribute) {
    return isInUse(tree, attribute) && attribute->flags & ztATTRIBUTE_FLAG_OWNS_REGISTERS;
}

bool _ztCG_IsComponentRead(const ztLINKTREE* tree, uint32_t attribute, uint32_t component) {
    for (const ztLINKTREE_ITEM* user : Chain(tree->attributeArray[attribute].users)) {
        for (const uint32_t which : {0, 1}) {
            const sl::Source source = sl::sourceOf(tree->shader->code[user->index], which);
            if (source.kind == ztSL_KIND_ATTRIBUTE && source.number() == attribute &&
                sl::componentsRead(source.swizzle) >> component & 1)
                return true;
        }
    }
    return false;
}

bool _ztCG_VertexStartsAtOne(const ztLINKTREE* tree, const ztCODEGEN* codegen) {
    return codegen->stageKind == ztSHADER_TYPE_VERTEX &&
           !tree::hasFeature(tree, TZC_HW_VS_COUNT_IDS) &&
           !attributesOf(tree->shader).find([&](auto* each) { return isInUse(tree, each); });
}

ztSTATUS _ztCG_PlaceInputs(ztLINKTREE* tree, ztCODEGEN* codegen, ztHINTS* hints) {
    codegen->hasPositionPair = codegen->isDual16 && _ztCG_FindDual16Attribute(tree);
    codegen->idAttributes = hasIdAttributes(tree);
    codegen->kernelLoadRegister = -1;
    // The driver feeds those that are enabled.
    for (ztATTRIBUTE* attribute : attributesOf(tree->shader))
        if (!isFragment(codegen) && !isInUse(tree, attribute))
            attribute->flags &= ~uint32_t{ztATTRIBUTE_FLAG_ENABLED};
    if (codegen->isPreallocated) {
        (codegen->hasPositionPair ? _ztCG_MapPreallocatedAttributesDual16
                                  : _ztCG_MapPreallocatedAttributes)(tree, codegen, hints);
        return ztSTATUS_OK;
    }
    uint32_t next;  // behind the attributes
    TZC_TRY((codegen->hasPositionPair ? _ztCG_AssignAttributesDual16 : _ztCG_AssignAttributes)(
        tree, codegen, &next, hints));
    if (isFragment(codegen)) _ztCG_PrepareRegisterReplacement(tree, codegen);
    if (codegen->idAttributes) return placeIds(tree, codegen, next);
    if (!codegen->isKernel) return ztSTATUS_OK;
    // All loads of a kernel land there first: see emitLoad() in machine/emit.cpp.
    codegen->kernelLoadRegister = next;
    return reserve(codegen, next, 1);
}
