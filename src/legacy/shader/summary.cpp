// What one look over a whole shader tells: the information record, the dual-16 decision, and a few
// yes-or-no questions.
#include "config/chip.h"
#include "config/patch_ids.h"
#include "legacy/shader/members/records.h"
#include "legacy/shader/shader.h"
#include "legacy/shader/temps.h"
#include "tzc/options.h"

using namespace tzc;
using sl::Source;

namespace {

// The values are those that ztGetDual16Mode gives; any other one means no dual-16.
enum Dual16Mode {
    kDual16ByApplication = 1,
    kDual16ByShader = 2,
    kDual16Always = 3
};
// The limit itself still suits: 1023 passes and 1024 does not.
constexpr uint32_t kMostDual16Instructions = 1023;

// Records where each builtin lives: the index of an input, or the temp of an output or a variable.
// A later fill overwrites an earlier one, so where several match the same slot, a variable wins
// over an output and an output over an input.
void fillBuiltinSlots(const ztSHADER* shader, ztSHADER_INFO* info) {
    // The ids run downwards from the position. The cleared record holds 0, which would be a real
    // index or temp, so -1 has to mark what is absent. The entry is used without a null test, so
    // each id in this range except the one skipped needs one in the builtin table.
    for (int32_t id = ztBUILTIN_POSITION; id >= ztBUILTIN_SUBSAMPLE_DEPTH; --id)
        if (id != ztBUILTIN_HELPER_INVOCATION) info->builtinSlot[sl::builtinOf(id)->infoSlot] = -1;
    const auto fill = [&](int32_t id, sl::BuiltinSide side, uint32_t value) {
        const sl::Builtin* builtin = sl::builtinOf(id);
        // Names that are no builtin have no entry, and a builtin counts only on the sides that its
        // entry allows.
        if (builtin && builtin->infoSides & side) info->builtinSlot[builtin->infoSlot] = value;
    };
    for (const ztATTRIBUTE* attribute : attributesOf(shader))
        fill(sl::builtinIdOf(attribute), sl::kFromInput, attribute->index);
    for (const ztOUTPUT* output : outputsOf(shader))
        fill(sl::builtinIdOf(output), sl::kFromOutput, output->tempIndex);
    for (const ztVARIABLE* variable : variablesOf(shader))
        fill(sl::builtinIdOf(variable), sl::kFromVariable, variable->tempIndex);
}

// Works only after fillBuiltinSlots. An absent builtin has slot -1, which no temp number equals.
// The flags only gather: once set, no later instruction clears them.
void noteTemp(ztSHADER_INFO* info, int32_t temp) {
    info->usesVertexIdTemp |= temp == info->builtinSlot[ztINFO_SLOT_VERTEX_ID];
    info->usesInstanceIdTemp |= temp == info->builtinSlot[ztINFO_SLOT_INSTANCE_ID];
    info->usesDepthTemp |= temp == info->builtinSlot[ztINFO_SLOT_DEPTH];
    info->usesSubsampleDepthTemp |= temp == info->builtinSlot[ztINFO_SLOT_SUBSAMPLE_DEPTH];
}

bool readsInput(const ztSHADER_INFO* info, const Source& source, uint32_t slot) {
    return source.kind == ztSL_KIND_ATTRIBUTE &&
           static_cast<int32_t>(source.number()) == info->builtinSlot[slot];
}

// A condition that tests against zero looks at one value, so a jump or kill with such a condition
// is not counted.
bool comparesTwo(const ztSL_INSTRUCTION& inst) {
    constexpr uint8_t kComparing[] = {ztSL_JMP, ztSL_JMP_ANY, ztSL_KILL, ztSL_SET, ztSL_CMP};
    return std::ranges::count(kComparing, inst.opcode) && !sl::isZeroTest(inst.target.condition);
}

// Dual-16 has ways of its own for the position, for constants and for normalising.
bool needsHighPrecision(const ztSHADER_INFO* info, const ztSL_INSTRUCTION& inst,
                        const Source& source) {
    // What the stage before hands on is halved as a float.
    if (source.kind == ztSL_KIND_ATTRIBUTE &&
        (source.format == ztSL_INT || source.format == ztSL_UINT))
        return true;
    if (source.precision != ztPRECISION_HIGH || source.isConstant()) return false;
    // Under a NORM only a temp of high precision counts; a uniform or an input does not.
    if (inst.opcode == ztSL_NORM) return source.isTemp();
    // In a comparison of two values a high-precision uniform counts whatever the other operands
    // are.
    if (source.isUniform() && comparesTwo(inst)) return true;
    // Elsewhere it counts only when the target and source 0 are both of lower precision. So a
    // uniform that is itself source 0 never counts here, as its own precision fails the test. A
    // high-precision uniform as source 1, beside a medium source 0 and a medium target, does.
    if (source.isUniform())
        return inst.target.precision != ztPRECISION_HIGH &&
               inst.source[0].precision != ztPRECISION_HIGH;
    // What is left are temps and inputs of high precision. They all count, except the position
    // input.
    return !readsInput(info, source, ztINFO_SLOT_POSITION);
}

void noteInstruction(ztSHADER_INFO* info, const ztSL_INSTRUCTION& inst) {
    // A target without enabled components writes nothing, so its precision and format say nothing
    // about the shader.
    if (inst.target.enable) {
        info->usesHighPrecision |= inst.target.precision == ztPRECISION_HIGH;
        info->usesIntegerTarget |=
            inst.target.format == ztSL_INT || inst.target.format == ztSL_UINT;
        // Only the index register is noted, because it is read. The temp that the instruction
        // writes is not a use of a builtin.
        if (inst.target.indexMode) noteTemp(info, inst.targetIndexReg);
    }
    for (const Source& source : {sl::sourceOf(inst, 0), sl::sourceOf(inst, 1)}) {
        if (source.isTemp()) noteTemp(info, source.number());
        if (source.isIndexed()) noteTemp(info, source.indexReg);
        info->readsPositionInput |= readsInput(info, source, ztINFO_SLOT_POSITION);
        info->readsFrontFacingInput |= readsInput(info, source, ztINFO_SLOT_FRONT_FACING);
        info->usesHighPrecision |= needsHighPrecision(info, inst, source);
    }
}

// Without a record it collects one itself, and a failure there means no. Collecting does not fill
// callerFlag and callerCount, so in such a record both are 0 and neither can refuse; they matter
// only when the caller passes its own. A single CALL rules dual-16 out.
bool suitsDual16(const ztSHADER* shader, const ztSHADER_INFO* info) {
    ztSHADER_INFO own{};
    if (!info && failed(ztSHADER_CollectShaderInfo(shader, &own))) return false;
    if (!info) info = &own;
    return !info->usesHighPrecision && !info->usesIntegerTarget && !info->usesVertexIdTemp &&
           !info->usesInstanceIdTemp && !info->callerFlag &&
           info->callerCount <= kMostDual16Instructions && !info->opcodeCount[ztSL_CALL];
}

// Blanks, line ends and backslashes of the text are passed over where the pattern has none.
bool containsLoosely(const char* text, const char* pattern) {
    // Every place where the first character fits is tried as a start. "main ( ) {" matches
    // "main(){", since a blank is skipped wherever the pattern wants something else. A blank in
    // the pattern itself has to be a blank in the text: a tab there is skipped, not taken for it.
    // The match is complete when the pattern runs out.
    for (; *text; ++text) {
        const char* wanted = pattern;
        if (*text != *wanted) continue;
        for (const char* at = text; *at && *wanted; ++at) {
            if (*at == *wanted)
                ++wanted;
            else if (!std::strchr("\\\t\n\r ", *at))
                break;
        }
        if (!*wanted) return true;
    }
    return false;
}

}  // namespace

ztSTATUS ztSHADER_CollectShaderInfo(const ztSHADER* shader, ztSHADER_INFO* info) {
    // Must come first, as noteInstruction compares every operand with these slots.
    fillBuiltinSlots(shader, info);
    // The older code generator gives every load of a vertex shader a level.
    const bool addsLevels =
        shader->type == ztSHADER_TYPE_VERTEX && !ztSHADER_UsesNurCodeGenerator();
    uint32_t previous = ztSL_NOP;
    for (const ztSL_INSTRUCTION& inst : codeSlotsOf(shader)) {
        // The test keeps an unknown opcode from counting past the end of the array.
        if (inst.opcode < ztSL_OPCODE_COUNT) ++info->opcodeCount[inst.opcode];
        // A load with a TEXLOD right before it already has its level, and that one was counted by
        // itself. So a TEXLOD followed by two loads counts two: its own, and one added for the
        // second load.
        if (addsLevels && sl::hasFlag(inst, sl::kTextureLoad) && previous != ztSL_TEXLOD)
            ++info->opcodeCount[ztSL_TEXLOD];
        noteInstruction(info, inst);
        previous = inst.opcode;
    }
    return ztSTATUS_OK;
}

uint32_t ztSHADER_IsDual16Shader(const ztSHADER* shader, const ztSHADER_INFO* info) {
    // Only fragment shaders come into question, and neither those of desktop GL nor those of VG,
    // whether the client or the language says so.
    if (shader->type != ztSHADER_TYPE_FRAGMENT || shader->clientApiVersion == ztCLIENT_GL ||
        shader->clientApiVersion == ztCLIENT_VG || sl::languageOf(shader) == ztLANGUAGE_VG)
        return 0;
    switch (ztGetDual16Mode(chipHas(TZC_HW_FULL_LINKER))) {
        // Applications on the first list get dual-16 without a look at the shader; those on the
        // second only if the shader also suits it.
        case kDual16ByApplication:
            return isListed(kDual16AlwaysApps, *ztGetPatchId()) ||
                   (isListed(kDual16TestedApps, *ztGetPatchId()) && suitsDual16(shader, info));
        case kDual16ByShader:
            return suitsDual16(shader, info);
        case kDual16Always:
            return 1;
        default:
            return 0;
    }
}

ztSTATUS ztSHADER_GetComputeIdAttributeOrder(const ztSHADER* shader, uint32_t* order) {
    enum Id {
        kGlobal,
        kGroup,
        kLocal
    };
    // By the first and the second; a missing one counts as the global id.
    static constexpr uint8_t kOrders[3][3] = {{3, 2, 3}, {4, 1, 1}, {5, 0, 0}};
    // Starting from the global id is what makes a missing one count as such. With the group id
    // first and the local id second, kOrders[1][2] gives 1. With the local id alone, kOrders[2][0]
    // gives 5.
    Id ids[2] = {kGlobal, kGlobal};
    uint32_t count = 0;
    for (const ztATTRIBUTE* attribute : attributesOf(shader)) {
        // One test for each attribute is enough to stay inside `ids`, because an attribute is one
        // builtin at most. A third id cannot change the answer.
        if (count == std::size(ids)) break;
        // A disabled attribute takes no place in the order.
        if (!(attribute->flags & ztATTRIBUTE_FLAG_ENABLED)) continue;
        if (sl::isBuiltin(attribute, ztBUILTIN_GLOBAL_ID)) ids[count++] = kGlobal;
        if (sl::isBuiltin(attribute, ztBUILTIN_GROUP_ID)) ids[count++] = kGroup;
        if (sl::isBuiltin(attribute, ztBUILTIN_LOCAL_ID)) ids[count++] = kLocal;
    }
    return sl::give(order, kOrders[ids[0]][ids[1]]);
}

// Fails at the first instruction that reads the temp it writes. The whole index words are
// compared, so the same temp with different offset bits does not count as the same.
ztSTATUS ztSHADER_CheckValidity(const ztSHADER* shader) {
    for (const ztSL_INSTRUCTION& inst : codeSlotsOf(shader)) {
        if (!sl::targetIsTemp(inst)) continue;
        for (const ztSL_SOURCE& source : inst.source)
            if (source.kind == ztSL_KIND_TEMP && source.index == inst.target.index)
                return ztSTATUS_FAILED;
    }
    return ztSTATUS_OK;
}

// One long or double operand is enough, be it the target or either source. For the control opcodes
// the formats are ignored, whatever those fields hold.
uint32_t ztSHADER_Has64BitOperation(const ztSHADER* shader) {
    const auto isWide = [](uint32_t format) { return sl::isLong(format) || format == ztSL_DOUBLE; };
    return std::ranges::any_of(codeSlotsOf(shader), [&](const ztSL_INSTRUCTION& inst) {
        const bool isControl = inst.opcode == ztSL_NOP || inst.opcode == ztSL_JMP ||
                               inst.opcode == ztSL_CALL || inst.opcode == ztSL_RET;
        return !isControl && (isWide(inst.target.format) || isWide(inst.source[0].format) ||
                              isWide(inst.source[1].format));
    });
}

ztSTATUS ztSHADER_CheckClipW(const char* vertexSource, const char* fragmentSource,
                             uint32_t* clipW) {
    constexpr char kVertex[] =
        "void main(){gl_Position=mvp*vec4(in_position,1.0);gl_Position.z=gl_Position.w;"
        "out_texcoord0=in_texcoord0;}";
    constexpr char kFragment[] =
        "void main(){gl_FragColor=texture2D(texture_unit0,out_texcoord0);}";
    // Both shaders must match. Otherwise, and also when a source is null, *clipW is left alone and
    // the result is still OK, so the caller has to set it to 0 beforehand.
    if (vertexSource && fragmentSource && containsLoosely(vertexSource, kVertex) &&
        containsLoosely(fragmentSource, kFragment))
        *clipW = 1;
    return ztSTATUS_OK;
}
