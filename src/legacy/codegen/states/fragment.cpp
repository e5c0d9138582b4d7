// The states of the fragment pipe, which also runs compute shaders and most kernels: the registers
// of the colours, and the size and interpolation of each varying. Varying k arrives in register
// k + 1.
#include "config/gates.h"
#include "legacy/codegen/resources/resources.h"
#include "legacy/codegen/states/states.h"
#include "legacy/shader/dump/dump.h"
#include "link/states/values.h"
#include "nur/type/table.h"
#include "tzc/exe_hints.h"

using namespace tzc;
using namespace tzc::cg;

namespace {

constexpr uint32_t kMostTargets = 16;
constexpr uint32_t kMostVaryings = 32;
constexpr uint32_t kLastTargetRegister = 63;

bool isFragment(const StageStates& stage) {
    return stage.codegen->stageKind == ztSHADER_TYPE_FRAGMENT;
}

// ---------------------------------------------------------------- outputs

bool isColor(const ztOUTPUT* output) {
    return !sl::isBuiltin(output) || sl::isBuiltin(output, ztBUILTIN_COLOR);
}

// Indexed by location. Outputs without one take the first places that are free.
using Colors = std::array<ztOUTPUT*, kMostTargets>;

Colors sortColors(StageStates& stage) {
    constexpr uint32_t kOldTargets = 4;
    Colors colors{};
    for (const bool hasLocation : {true, false}) {
        for (ztOUTPUT* output : outputsOf(stage.shader)) {
            if (!isColor(output) || (output->location != -1) != hasLocation) continue;
            const uint32_t location = hasLocation
                                          ? output->location
                                          : std::ranges::find(colors, nullptr) - colors.begin();
            // The application has as many as GLSL says, the compiler's own outputs as many as the
            // chip. Only languages older than ES 3 have built-in colours, and promise four of them.
            uint32_t limit = ztGetGLSLCaps()->words[ztGLSL_DRAW_BUFFERS];
            if (sl::nameOf(output).starts_with('#')) limit = stage.tree->hwCaps.renderTargetCount;
            if (sl::isBuiltin(output, ztBUILTIN_COLOR))
                limit = stage.codegen->isTorve ? 0 : kOldTargets;
            if (location < std::min(limit, kMostTargets)) {
                colors[location] = output;
                continue;
            }
            if (sl::isBuiltin(output))
                stage.codegen->tree->shortage = "colours by the name gl_Color";
            stage.fail(ztSTATUS_TOO_MANY_OUTPUTS);
        }
    }
    return colors;
}

// Whether some instruction writes nothing but the alpha of a colour. It is a hint for the driver,
// of shaders that never become NUR.
bool writesAlphaAlone(const StageStates& stage, const ztOUTPUT* color) {
    const int32_t temp = stage.tree->outputArray[color->index].tempIndex;
    if (temp < 0 || sl::typeInfoOf(color).components != 4) return false;
    for (const ztLINKTREE_ITEM* writer : Chain(stage.tree->tempArray[temp].definitions))
        if (stage.shader->code[writer->index].target.enable == ztSL_ENABLE_W) return true;
    return false;
}

uint32_t colorRegister(StageStates& stage, const ztOUTPUT* color) {
    const int32_t reg = registerOf(stage, stage.tree->outputArray[color->index].tempIndex);
    if (reg < 0) stage.say("Fragment Shader has no output, using r0.");
    if (reg > int32_t{kLastTargetRegister}) stage.fail(ztSTATUS_NOT_FOUND);
    if (stage.verbose) {
        char name[256];
        sl::printName(color, name, sizeof name);
        stage.say("%s: output %s ==> r%d", stageNameOf(stage.codegen), name, std::max(reg, 0));
    }
    return std::max(reg, 0);
}

// The built-in colours of the older languages keep their locations as targets.
void programTargets(StageStates& stage) {
    static constexpr HwState kStates[] = {STATE_PS_TARGETS, STATE_PS_TARGETS_4_TO_7,
                                          STATE_PS_TARGETS_8_TO_11, STATE_PS_TARGETS_12_TO_15};
    ztHINTS& hints = stage.hints;
    const bool looksForAlpha = ztGetNURCGLevel(stage.has(TZC_HW_FULL_LINKER)) == ztNURCG_LEGACY;
    std::ranges::fill(hints.psRtOutputs, UINT32_MAX);
    uint8_t registers[kMostTargets] = {};
    const Colors colors = isFragment(stage) ? sortColors(stage) : Colors{};
    for (uint32_t location = 0, target = 0; location < kMostTargets; ++location) {
        ztOUTPUT* color = colors[location];
        if (!color) continue;
        if (sl::isBuiltin(color, ztBUILTIN_COLOR)) target = location;
        registers[target] = colorRegister(stage, color);
        hints.outputLocationMask |= 1u << target;
        hints.psRtOutputs[target] = location;
        if (looksForAlpha && writesAlphaAlone(stage, color)) hints.psAlphaAlone = 1;
        color->renderTarget = target++;
    }
    for (uint32_t word = 0; word < std::size(kStates); ++word) {
        const uint32_t value = packFields(registers, 8, word);
        if (!word || hints.outputLocationMask >> 4 * word & 0xf)
            stage.set(kStates[word], hints.psOutputRegs[word] = value);
    }
}

// ---------------------------------------------------------------- inputs

// What the older states say of a component. PointS and PointT are x and y of the point coordinate.
enum Interpolation : uint8_t {
    kSmooth,
    kFlat,
    kPointS,
    kPointT
};
constexpr uint8_t kConstantType = 2;  // in the newer ones

struct Varyings {
    uint32_t count = 0;
    uint32_t componentCount = 0;
    uint8_t sizes[kMostVaryings] = {};
    uint8_t interpolations[4 * kMostVaryings] = {};
    uint8_t types[4 * kMostVaryings] = {};
};

// 0 for a type that no varying can have.
uint32_t sizeOf(const StageStates& stage, const ztATTRIBUTE* attribute) {
    if (stage.has(TZC_HW_PS_INPUT_SLOT_STATES)) return 4;
    const ztSHADER_TYPE_INFO& type = sl::typeInfoOf(attribute);
    const bool isPlain = type.category >= ztCATEGORY_FLOAT && type.category <= ztCATEGORY_BOOL;
    return isPlain && !type.isPacked ? type.components : 0;
}

// Of a point, x and y of a texture coordinate are the point coordinate. Packing may have moved them
// to z and w of another varying.
Interpolation interpolationOf(const ztATTRIBUTE* attribute, uint32_t size, uint32_t component) {
    const bool isSprite = component < 2
                              ? attribute->flags & ztATTRIBUTE_FLAG_TEXTURE
                              : size == 4 && attribute->flags & ztATTRIBUTE_FLAG_POINT_COORD;
    if (isSprite) return component % 2 ? kPointT : kPointS;
    // Flat shading is for colours: the built-in fog stays smooth, though only by these states.
    const bool isFog = size == 1 && sl::isBuiltin(attribute, ztBUILTIN_FOG_FRAG_COORD);
    return attribute->componentModes[component] == ztINTERPOLATE_FLAT && !isFog ? kFlat : kSmooth;
}

void addVarying(StageStates& stage, const ztATTRIBUTE* attribute, Varyings& varyings) {
    const uint32_t size = sizeOf(stage, attribute);
    if (!size || varyings.count >= std::min(stage.codegen->maxVaryings, kMostVaryings))
        return stage.fail(ztSTATUS_TOO_MANY_VARYINGS);
    if (stage.has(TZC_HW_PS_INPUT_SLOT_STATES))
        stage.set(STATE_VARYING_KINDS + varyings.count,
                  attribute->flags & ztATTRIBUTE_FLAG_TEXTURE ? kTexCoordVarying : kPlainVarying);
    if (sl::isBuiltin(attribute, ztBUILTIN_POINT_COORD))
        stage.hints.psPointCoordComp = varyings.componentCount;
    varyings.sizes[varyings.count++] = size;
    for (uint32_t component = 0; component < size; ++component) {
        const uint32_t at = varyings.componentCount++;
        varyings.interpolations[at] = interpolationOf(attribute, size, component);
        if (attribute->componentModes[component] != ztINTERPOLATE_FLAT) continue;
        varyings.types[at] = kConstantType;
    }
}

void sayPacking(const StageStates& stage, const Varyings& varyings) {
    const uint32_t most = stage.codegen->maxVaryings;
    char line[80];
    uint32_t length = 0;
    for (uint32_t i = 0; i < (most > 12 ? 16u : most > 8 ? 12u : 8u); ++i)
        (void)ztoOS_PrintStrSafe(line, sizeof line, &length, "%s%u", i ? "," : "",
                                 varyings.sizes[i]);
    stage.say("%s: packing=%s", stageNameOf(stage.codegen), line);
}

void programVaryings(StageStates& stage) {
    Varyings varyings;
    for (const ztATTRIBUTE* attribute : attributesOf(stage.shader))
        if (takesRegisters(stage.tree, attribute))
            for (uint32_t row = 0; row < sl::registerCountOf(attribute) && !stage.status; ++row)
                addVarying(stage, attribute, varyings);
    stage.hints.inputComponentCount = (varyings.componentCount + 1) & ~1u;
    stage.say("%s: componentCount=%u", stageNameOf(stage.codegen), stage.hints.inputComponentCount);
    if (stage.verbose) sayPacking(stage, varyings);
    if (stage.has(TZC_HW_VARYING_STATES_V2)) {
        for (const HwState first : {STATE_VARYING_SIZES_V2, STATE_PS_INPUT_SIZES_V2})
            for (uint32_t i = 0; i < kMostVaryings / 8; ++i)
                stage.set(first + i, packFields(varyings.sizes, 4, i));
        for (uint32_t i = 0; i < 4 * kMostVaryings / 8; ++i)
            stage.set(STATE_VARYING_TYPES_V2 + i, packFields(varyings.types, 4, i));
        return;
    }
    const uint32_t most = stage.codegen->maxVaryings;
    if (varyings.count > 16) return stage.fail(ztSTATUS_TOO_MANY_VARYINGS);
    stage.set(STATE_VARYING_SIZES, packFields(varyings.sizes, 4, 0));
    if (most > 8) stage.set(STATE_VARYING_SIZES_HIGH, packFields(varyings.sizes, 4, 1));
    stage.set(STATE_VARYING_INTERPOLATION_0, packFields(varyings.interpolations, 2, 0));
    stage.set(STATE_VARYING_INTERPOLATION_1, packFields(varyings.interpolations, 2, 1));
    if (most > 8)
        stage.set(STATE_VARYING_INTERPOLATION_2, packFields(varyings.interpolations, 2, 2));
    if (most > 12)
        stage.set(STATE_VARYING_INTERPOLATION_3, packFields(varyings.interpolations, 2, 3));
}

// Bit 0 is always set. The state has another one for a last input of at most two components. It
// stands for floats alone: an integer counts as wide.
uint32_t specialInputsState(const StageStates& stage) {
    uint32_t type = ztTYPE_FLOAT_X4;
    for (const ztATTRIBUTE* attribute : attributesOf(stage.shader))
        if (stage.tree->attributeArray[attribute->index].inUse) type = attribute->type;
    const bool isNarrow =
        type == ztTYPE_FLOAT || type == ztTYPE_FLOAT_X2 || type == ztTYPE_FLOAT_2X2;
    return 1 | field(isNarrow, 1, 1);
}

void noteInputs(StageStates& stage) {
    const ztCODEGEN* codegen = stage.codegen;
    ztHINTS& hints = stage.hints;
    const uint32_t inputs = hints.stageInputCount = countInputRows(stage);
    hints.plainOutputSlots = inputs + 1;
    hints.psInputSlots = isFragment(stage) ? inputs + 1 : std::max(inputs, 1u);
    // A shader that writes the depths of its samples has them in the last register that its code
    // names, and the driver counts that one itself. What it reads of its sample, such as the id,
    // lies in one more, which no code names.
    const bool hasSampleValues = attributesOf(stage.shader).find([&](const ztATTRIBUTE* input) {
        return sampleSourceOf(input) && stage.tree->attributeArray[input->index].inUse;
    });
    hints.psTempCount = codegen->maxRegister + 1 - codegen->writesSampleDepths + hasSampleValues;
    if (hasSampleValues) hints.psSpecialInputCode = 0;  // in x of the last register
    if (isFragment(stage))
        hints.psEarlyTest = stage.shader->earlyFragTest;
    else
        hints.computeOnFragmentPipeHint = 1;
    const char* name = stageNameOf(codegen);
    stage.say("%s: elementCount=%u", name, inputs);
    stage.say("%s: fsInputCount=%u", name, hints.psInputSlots);
    stage.say("%s: varying mapping:", name);
    sayAttributes(stage);
    stage.say("%s: fsMaxTemp=%u", name, hints.psTempCount);
}

// ---------------------------------------------------------------- the rest

uint32_t controlBits(const ztCODEGEN* codegen) {
    if (codegen->hasStatesV2) return codegen->isDual16 ? kControlDual16V2 : 0;
    return kControlSelectsFragment | (codegen->isDual16 ? kControlDual16 : 0);
}

// Where both stages share the constant registers, those of the vertex stage begin at 0. Here is
// said where ours do. Each register has 4 states and 16 bytes.
void programConstantBase(StageStates& stage) {
    constexpr uint32_t kStatesPerRegister = 4, kStateBytes = 4;
    if (!stage.codegen->unifiedConstants) return;
    ztHINTS& hints = stage.hints;
    const uint32_t used = usedConstantCount(stage.codegen);
    const uint32_t all = stage.tree->hwCaps.constRegCount;
    if (used > all) return stage.fail(ztSTATUS_LIMIT_EXCEEDED);
    uint32_t first;  // of our registers
    if (stage.computes()) {
        first = 0;
        hints.unifiedConstMode = TZC_ALLOC_FIXED;
    } else if (stage.has(TZC_HW_FIXED_CONST_ALLOC)) {  // right behind those of the vertex stage
        first = hints.vertexConstantCount;
        hints.unifiedConstMode = TZC_ALLOC_FIXED;
    } else {  // at the upper end
        first = all - used;
        hints.unifiedConstMode = TZC_ALLOC_PACK_FLOAT;
    }
    stage.set(STATE_PS_CONST_BASE, field(first, 0, 10));
    hints.fragmentConstantCount = used;
    hints.packedPsConstBase = first;
    hints.constRegUsage = hints.vertexConstantCount + used;
    if (stage.computes()) return;

    stage.constantBase += first * kStatesPerRegister;
    hints.unifiedConstantCount = stage.tree->hwCaps.unifiedConstCount;
    hints.psConstAddress[0] += first * kRegisterBytes;
    hints.psConstRegBase[0] = first;
    if (!stage.isFinal) return;
    for (ztUNIFORM* uniform : uniformsOf(stage.shader)) {
        if (uniform->physical < 0 || !sl::hasTypeId(uniform) || sl::isSampler(uniform)) continue;
        const uint32_t firstComponent = sl::componentAt(uniform->swizzle, 0);
        uniform->address = uniform->physical * kRegisterBytes +
                           (stage.constantBase + firstComponent) * kStateBytes;
    }
}

}  // namespace

void tzc::cg::programFragmentPipe(StageStates& stage) {
    const ztCODEGEN* codegen = stage.codegen;
    ztHINTS& hints = stage.hints;
    const bool writesDepth = outputsOf(stage.shader).find([](const ztOUTPUT* output) {
        return sl::isBuiltin(output, ztBUILTIN_DEPTH);
    });
    hints.psDepthOut = writesDepth;
    hints.psInstCount = codegen->instructionCount;
    hints.fragmentShaderId = stage.shader->id;
    hints.dual16Hint = codegen->isDual16;
    hints.psDual16Fixup = codegen->hasPositionPair;
    hints.psKill = codegen->killEmitted;
    sayHead(stage, 2);

    stage.set(STATE_SPECIAL_INPUTS, specialInputsState(stage));
    programTargets(stage);
    noteInputs(stage);
    if (isFragment(stage))
        programVaryings(stage);
    else if (stage.has(TZC_HW_COMPUTE_ON_FRAGMENT_PIPE))
        programIdSizes(stage);
    programControl(stage, controlBits(codegen));
    programConstantBase(stage);
}
