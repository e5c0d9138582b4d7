// The states of the vertex pipe: how many registers the chip fills, which register goes into each
// output slot, and how the load is balanced. Slot 0 is the position and the point size the last;
// between them lie the varyings, in the order of the fragment stage's inputs. Chips without
// TZC_HW_COMPUTE_ON_FRAGMENT_PIPE run kernels here, too.
#include "config/chip.h"
#include "legacy/codegen/resources/resources.h"
#include "legacy/codegen/states/states.h"
#include "link/states/values.h"
#include "nur/type/table.h"
#include "tzc/exe_hints.h"

using namespace tzc;
using namespace tzc::cg;

namespace {

constexpr uint32_t kMostSlots = 32;
constexpr uint32_t kSlotsInOldStates = 16;
constexpr uint32_t kSlotsInHints = 3;  // behind those: their registers are told to the driver

struct Slots {
    uint32_t count = 1;
    uint32_t components = 0;
    bool hasPointSize = false;
    uint8_t registers[kMostSlots] = {};
    const char* kinds[kMostSlots] = {};
};

const char* kindOf(const ztLINKTREE_OUTPUT& entry) {
    static constexpr const char* kPlain[] = {"1", "1", "2", "3", "4"};
    static constexpr const char* kPacked[] = {"2_2", "3_1", "2_1_1", "1_1_1_1"};
    return entry.isPacked ? kPacked[entry.pattern] : kPlain[std::min(entry.components, 4u)];
}

// A row that nobody writes takes whatever r0 has.
void fillSlots(StageStates& stage, const ztOUTPUT* output, uint32_t first, const char* kind,
               Slots& slots) {
    const ztLINKTREE_OUTPUT& entry = stage.tree->outputArray[output->index];
    const uint32_t rows = std::max(sl::typeInfoOf(output).rows, 1u);
    if (first + rows > kMostSlots) return stage.fail(ztSTATUS_TOO_MANY_VARYINGS);
    for (uint32_t row = 0; row < rows; ++row) {
        const int32_t temp = entry.tempIndex < 0 ? -1 : entry.tempIndex + row;
        slots.registers[first + row] = std::max(registerOf(stage, temp), 0);
        slots.kinds[first + row] = kind;
    }
    slots.count = std::max(slots.count, first + rows);
    slots.components += rows * sl::typeInfoOf(output).components;
}

Slots collectSlots(StageStates& stage) {
    Slots slots;
    const ztOUTPUT* pointSize = nullptr;
    for (const ztOUTPUT* output : outputsOf(stage.shader)) {
        const ztLINKTREE_OUTPUT& entry = stage.tree->outputArray[output->index];
        if (sl::isBuiltin(output, ztBUILTIN_POSITION))
            fillSlots(stage, output, 0, "4", slots);
        else if (sl::isBuiltin(output, ztBUILTIN_POINT_SIZE))
            pointSize = output;
        else if (entry.isLinked)
            fillSlots(stage, output, entry.fragmentIndex + 1 - entry.slotShift, kindOf(entry),
                      slots);
    }
    slots.hasPointSize = pointSize;
    if (pointSize) fillSlots(stage, pointSize, slots.count, "1", slots);
    return slots;
}

void saySlots(const StageStates& stage, const Slots& slots) {
    stage.say("VS: outputCount=%u %s", slots.count, slots.hasPointSize ? "(pointSize)" : "");
    stage.say("VS: attributes mapping:");
    char line[128];
    uint32_t length = 0;
    for (uint32_t slot = 0; slot < slots.count; ++slot) {
        (void)ztoOS_PrintStrSafe(line, sizeof line, &length, "%so%d <- r%d (%s)",
                                 length ? ", " : "VS: ", slot, slots.registers[slot],
                                 slots.kinds[slot] ? slots.kinds[slot] : "4");
        if (slot % 4 != 3 && slot < kSlotsInOldStates && slot + 1 < slots.count) continue;
        stage.say(line);
        length = 0;
    }
}

// The ids come in the register behind the attributes. Where these take all inputs that the chip
// has, the state must name it.
void programInputs(StageStates& stage, uint32_t inputs) {
    constexpr uint32_t kWithIds = 1u << 31;
    const ztCODEGEN* codegen = stage.codegen;
    if (inputs > codegen->maxAttributes) return stage.fail(ztSTATUS_TOO_MANY_INPUTS);
    const uint32_t timeout = fetchStepsFor(inputs);
    uint32_t count = std::max(inputs, 1u), ids = 0;
    if (codegen->idAttributes) {
        const bool skipsR0 = _ztCG_VertexStartsAtOne(stage.tree, codegen);
        count = skipsR0 + inputs + 1;
        ids = kWithIds;
        if (inputs == codegen->maxAttributes)
            ids |= field(ztSHADER_GetVertexInstIdInputIndex(stage.shader), 16, 6);
    }
    stage.set(STATE_VS_INPUTS, field(count, 0, 6) | field(timeout, 8, 5) | ids);
    stage.say("VS: attributeCount=%u", count);
    stage.say("VS: timeout=%u", timeout);
}

void programOutputs(StageStates& stage, const Slots& slots) {
    constexpr uint32_t kBufferUnits = kVertexBufferBytes / 1024;
    constexpr uint64_t kMostInWindow = 256;
    const bool isV2 = stage.has(TZC_HW_VARYING_STATES_V2);
    if (!isV2 && slots.count > kSlotsInOldStates + kSlotsInHints)
        return stage.fail(ztSTATUS_TOO_MANY_VARYINGS);
    const uint32_t inStates = isV2 ? slots.count : std::min(slots.count, kSlotsInOldStates);
    for (uint32_t word = 0; word < (inStates + 3) / 4; ++word)
        stage.set((isV2 ? STATE_VS_OUTPUT_MAP_V2 : STATE_VS_OUTPUT_MAP) + word,
                  packFields(slots.registers, 8, word));
    stage.hints.vsOutputReg16 = slots.registers[kSlotsInOldStates];
    stage.hints.vsOutputReg17 = slots.registers[kSlotsInOldStates + 1];
    stage.hints.vsOutputReg18 = slots.registers[kSlotsInOldStates + 2];
    if (!isV2) return;
    const uint32_t cores = stage.codegen->coreCount;
    stage.set(STATE_VS_OUTPUTS,
              field(kThreadsPerCore * cores * slots.count, 8, 11) | field(slots.count, 0, 6));
    const uint32_t vertices = kVertexBufferBytes / (slots.count * kRegisterBytes);
    const uint32_t window = std::min(reuseWindowFor(vertices), kMostInWindow);
    stage.set(STATE_VS_BUFFER,
              field(cores, 14, 6) | field(window, 20, 9) | field(kBufferUnits, 0, 6));
}

// How fast the stage may deliver without flooding the rasterizer, and how often the vertex buffer
// has room for all threads. link/states/values.h has the chip's formulas for both hints.
void balanceLoad(StageStates& stage, const Slots& slots) {
    const ztHW_CAPS& caps = stage.tree->hwCaps;
    const bool hasOutputs = stage.shader->outputCount;
    // The slots of a vertex as if no varyings had been packed, rounded up to pairs: 4 for the
    // position and two varyings.
    uint32_t size = (slots.count + stage.tree->packedOutputCount + 1) & ~1u;
    // Some chips go by the slots that its components would fill, and one more: also 4 for the
    // position, a vec3 and a vec2, which have 9 components. The point size counts as two.
    if (stage.has(TZC_HW_VS_OUTPUT_BY_COMPONENTS))
        size = (slots.components + slots.hasPointSize + 3) / 4 + 1;
    if (!hasOutputs) size = 1;
    const uint32_t room = caps.vsRateWordA - caps.vsRateWordB * size;
    int32_t rate = outputRateFor(room);
    int32_t batch = outputBatchFor(kThreadsPerCore * stage.codegen->coreCount, size);
    if (hasOutputs) ztOPT_getLoadBalanceForShader(stage.shader, &rate, &batch);
    stage.hints.vsOutputRate = rate;
    stage.hints.vsOutputBatch = batch;
    stage.say("VS: balanceMin=%u, balanceMax=%u", rate, batch);
}

void noteOutputs(StageStates& stage, const Slots& slots) {
    ztHINTS& hints = stage.hints;
    hints.vsInstCount = stage.codegen->instructionCount;
    hints.vertexShaderId = stage.shader->id;
    // That of a kernel, which has no outputs, is 1: programIdSizes() takes it for one id.
    hints.stageInputCount = hints.vsOutputSlots = slots.count;
    hints.psizeOut = hints.psizeOut2 = slots.hasPointSize;
    if (slots.hasPointSize) hints.psizeSlot = slots.count - 1;
    hints.psizeLast = 1;
    hints.vsClipDistances = stage.shader->clipDistanceWord;
    hints.computeOnFragmentPipeHint = 0;
}

void programConstantBase(StageStates& stage) {
    if (!stage.codegen->unifiedConstants) return;
    stage.set(STATE_VS_CONST_BASE, 0);
    if (stage.codegen->isKernel) return;
    ztHINTS& hints = stage.hints;
    hints.unifiedConstMode = TZC_ALLOC_FIXED;
    hints.packedConstRegCount = hints.constRegUsage = hints.vertexConstantCount =
        usedConstantCount(stage.codegen);
    hints.unifiedConstantCount = stage.tree->hwCaps.unifiedConstCount;
}

}  // namespace

void tzc::cg::programVertexPipe(StageStates& stage) {
    const ztCODEGEN* codegen = stage.codegen;
    const Slots slots = collectSlots(stage);
    const uint32_t inputs = countInputRows(stage), registers = codegen->maxRegister + 1;
    noteOutputs(stage, slots);
    if (stage.verbose) {
        sayHead(stage, 1);
        stage.say("VS: inputCount=%u, attribute mapping:", inputs);
        sayAttributes(stage);
        saySlots(stage, slots);
    }
    programInputs(stage, inputs);
    stage.set(STATE_VS_TEMPS, field(registers, 0, 7));
    stage.say("VS: numRegisters=%u", registers);
    stage.hints.vsTempCount = registers;
    programOutputs(stage, slots);
    balanceLoad(stage, slots);
    if (codegen->isKernel) {
        // Drivers look there for those of all that computes.
        stage.hints.psInputSlots = std::max(inputs, 1u);
        stage.hints.psTempCount = registers;
        programIdSizes(stage);
    }
    programControl(stage, 0);
    stage.hints.vsInstEnd = codegen->endPC - 1;
    programConstantBase(stage);
}
