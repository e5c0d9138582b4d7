// The last pass. On request it puts two instructions behind the main function of a fragment shader
// that drop a fragment whose colour is almost zero. They do not run until the driver moves the end
// of the code over them. Then it prints what the options ask for.
#include "codegen/mcode/inst.h"
#include "nur/dump/trace.h"
#include "nur/views.h"
#include "profile/debuginfo/debuginfo.h"
#include "profile/passes.h"
#include "profile/sep/record.h"
#include "support/dumper.h"
#include "support/try.h"

using namespace tzc;

namespace {

constexpr uint32_t kAddedCount = 2;
// The weight of each channel in the sum, and the least sum that is kept.
constexpr uint32_t kValues[kAddedCount] = {std::bit_cast<uint32_t>(1.0f),
                                           std::bit_cast<uint32_t>(1.0f / 256)};

// The register of the only colour; kUnassigned when there are more, none, or it has two registers.
uint32_t onlyColorRegister(const TZC_IO_MAPPING_TABLE& outputs) {
    const uint64_t colors = outputs.usageMappings[TZC_IO_USAGE_COLOR].ioIndexMask;
    if (!std::has_single_bit(colors)) return kUnassigned;
    const auto& channel = firstChannelOf(outputs.ioRegMappings[std::countr_zero(colors)]);
    return channel.flags & TZC_IO_CHANNEL_HAS_HIGH_HALF ? kUnassigned : channel.hwRegNo;
}

// The sum takes the place of the colour's alpha, also in a fragment that is kept. `constReg` holds
// the values; with kUnassigned they are immediates.
bool encodeZeroKill(const TZC_MC_CODEC& codec, uint32_t color, uint32_t constReg,
                    TZC_MC_INST* code) {
    TZC_MC_DECODED_INST insts[kAddedCount] = {};
    auto& [sum, kill] = insts;
    sum.opcode = MC_OP_DP4;
    sum.hasDest = 1;
    sum.dest.reg = color;
    sum.dest.writeMask = NUR_ENABLE_W;
    sum.sources[0].swizzle = NUR_SWIZZLE_XYZW;
    kill.opcode = MC_OP_TEXKILL;
    kill.control.condition = MC_COND_LT;
    kill.sources[0].swizzle = NUR_SWIZZLE_WWWW;

    for (uint32_t i = 0; i < kAddedCount; ++i) {
        insts[i].sourceCount = 2;
        insts[i].sources[0].reg = color;
        TZC_MC_SRC& value = insts[i].sources[1];
        if (constReg == kUnassigned) {
            value.type = MC_SRC_IMMEDIATE;
            value.value = kValues[i];
        } else {
            value.type = MC_SRC_UNIFORM;
            value.reg = constReg;
            value.swizzle = i * NUR_SWIZZLE_YYYY;  // xxxx, then yyyy
        }
        if (!tzcMC_EncodeInst(&codec, &insts[i], &code[i])) return false;
    }
    return true;
}

void moveDebugRanges(TZC_DI_CONTEXT* debugInfo, uint32_t endPc) {
    const auto move = [endPc](auto& range) {
        if (range.startPc > endPc) range.startPc += kAddedCount;
        // The greatest number is the end of all longer code.
        if (range.endPc > endPc && range.endPc < UINT16_MAX - kAddedCount) {
            range.endPc += kAddedCount;
        }
    };
    std::ranges::for_each(std::span(debugInfo->lines, debugInfo->lineCount), move);
    std::ranges::for_each(std::span(debugInfo->hwLocs, debugInfo->hwLocCount), move);
    for (TZC_DIE& entry : std::span(debugInfo->dies, debugInfo->dieCount)) {
        if (entry.tag == TZC_DI_TAG_SUBPROGRAM) move(entry);
    }
}

TZC_ERR addValueRegister(Sep* sep) {
    TZC_CONST_MAPPING_TABLE& table = sep->constMapping;
    TZC_CONST_VAL_MAPPING* literal = tzcSEP_AddConstValMappings(&table, 1);
    if (!literal) return TZC_ERR_OUT_OF_MEMORY;
    tzcSEP_InitializeConstValMapping(literal);
    table.maxHwConstRegIndex = table.hwConstRegCount++;
    literal->hwConstLoc.hwRegNo = table.maxHwConstRegIndex;
    literal->hwConstLoc.hwRegRange = 1;
    for (uint32_t i = 0; i < kAddedCount; ++i) {
        literal->constValue[i] = kValues[i];
        tzcSEP_SetChannelBit(&literal->hwConstLoc, i);
    }

    // The literals may have moved from under the list of those that are spilled.
    for (TZC_PRIV_MEM_MAPPING& memory : privMemoriesOf(*sep)) {
        if (!memory.countOfConstValPointers) continue;
        TZC_CONST_VAL_MAPPING** pointer = memory.constValPointers;
        for (TZC_CONST_VAL_MAPPING& other : literalsOf(*sep)) {
            if (other.hwConstLoc.hwAccessMode == TZC_CONST_ACCESS_MEMORY) *pointer++ = &other;
        }
    }
    return TZC_OK;
}

TZC_ERR appendZeroKill(const NUR_Shader* shader, const ztHW_CAPS& caps, Sep* sep) {
    const uint32_t color = onlyColorRegister(sep->outputMapping.perVertex);
    if (color == kUnassigned) return TZC_OK;
    uint32_t constReg = kUnassigned;
    // An instruction for both threads of dual-16 code takes no immediates but packed halves.
    if (!ztHW_HasFeature(&caps, TZC_HW_IMMEDIATES) || hintOf(*sep, TZC_HINT_executeOnDual16)) {
        constReg = sep->constMapping.hwConstRegCount;
        // Where the stages share their registers, the next one may be another stage's.
        if (constReg >= caps.stageConstRegCount[TZC_PEP_STAGE_FRAGMENT] ||
            hintOf(*sep, TZC_HINT_allocCrByUnifiedMode) == TZC_ALLOC_GPIPE_BOTTOM_PS_TOP) {
            return TZC_OK;
        }
    }

    TZC_MC_INST added[kAddedCount];
    TZC_MC_CODEC codec;
    tzcMC_BeginCodec(&codec, &caps, hintOf(*sep, TZC_HINT_executeOnDual16), 1);
    const bool isEncoded = encodeZeroKill(codec, color, constReg, added);
    tzcMC_EndCodec(&codec);
    if (!isEncoded) return TZC_ERR_FAILURE;
    // A jump to the end of main leads to the new instructions. Where functions follow, there is an
    // empty slot in between, so none of them begins there.
    TZC_TRY(insertCode(caps, added, /*pc=*/sep->endPC + 1, /*firstMoved=*/sep->endPC + 2, sep));
    if (constReg != kUnassigned) TZC_TRY(addValueRegister(sep));
    tzcSetHint(&sep->exeHints, TZC_HINT_psZeroKillAppended, 1);
    if (shader->debugInfo) moveDebugRanges(shader->debugInfo, sep->endPC);
    return TZC_OK;
}

}  // namespace

void TZC_SEPPOST_GetPassProp(TZC_PASS_PROPERTY* property, void*) {
    property->levelMask |= TZC_PASS_LEVEL_LAST;
    property->optionKind = TZC_OPTION_SEP;
}

uint32_t TZC_SEPPOST_NeedRun(TZC_PASS_WORKER* worker) {
    return worker->passData && tzcIsValidSEP(static_cast<const Sep*>(worker->passData));
}

TZC_ERR TZC_SEPPOST_Perform(TZC_PASS_WORKER* worker) {
    Sep* sep = static_cast<Sep*>(worker->passData);
    NUR_Shader* shader = shaderOf(worker);
    if (shader->kind == NUR_SHADER_FRAGMENT && shader->flags & NUR_SHADERFLAG_POST_PASS) {
        TZC_TRY(appendZeroKill(shader, hwConfigOf(worker)->caps, sep));
    }

    if (tzcOPTN_CheckDumpFlag(shader->dumpOptions, shader->id, TZC_DUMP_FINAL_IR)) {
        dumpTitled(shader, "Shader IR");
        if (worker->dumper->position) tzcDumper_DumpBuffer(worker->dumper);
    }
    if (worker->options->trace ||
        tzcOPTN_CheckDumpFlag(shader->dumpOptions, shader->id, TZC_DUMP_CODEGEN)) {
        (void)tzcPrintSEP(worker->compileParam->systemContext, sep, shader);
    }
    return TZC_OK;
}
