// Finds the output behind each input of a stage, keeps alive the outputs that somebody reads, and
// gives both sides their common indices.
#include <algorithm>
#include <cstring>

#include "link/io/interface.h"
#include "lower/high/distances.h"
#include "nur/code/questions.h"
#include "nur/emitter.h"
#include "nur/refusal.h"
#include "nur/symbol/builtin_names.h"
#include "nur/symbol/reg_symbol.h"
#include "nur/type/table.h"
#include "profile/sep/record.h"
#include "tzc/nur/create.h"
#include "tzc/nur/shader.h"
#include "tzc/nur/symbol.h"
#include "tzc/nur/type.h"

using namespace tzc;

namespace {

// Whether it is that of a vertex, which the stage before must have written.
bool isPointSize(const NUR_Symbol* input) {
    return hasAttributeMemory(shaderOf(input)) &&
           (isNamed(input, NUR_NAME_GL_POINT_SIZE) || isNamed(input, NUR_NAME_GL_IN_GL_POINT_SIZE));
}
// A stage may hand it on, whether anybody has written it or not.
bool mayHandOn(const NUR_Symbol* input) {
    return isPointSize(input) && findOutput(shaderOf(input), NUR_NAME_GL_POINT_SIZE);
}

bool isLightingColor(uint32_t nameId) {
    return nameId == NUR_NAME_GL_FRONT_COLOR || nameId == NUR_NAME_GL_FRONT_SECONDARY_COLOR ||
           nameId == NUR_NAME_GL_BACK_COLOR || nameId == NUR_NAME_GL_BACK_SECONDARY_COLOR;
}

// Only the input says how it is interpolated.
bool inputDecides(const NUR_Symbol* input) {
    constexpr uint32_t kVersion44 = 0x04040000;
    const NUR_Shader* shader = shaderOf(input);
    return shader->clientKind == NUR_CLIENT_VK ||
           (shader->clientKind == NUR_CLIENT_GL && shader->apiVersion >= kVersion44);
}

bool areInterpolatedAlike(const NUR_Symbol* output, const NUR_Symbol* input) {
    return inputDecides(input) ||
           (!((output->flags ^ input->flags) & NUR_SYMFLAG_FLAT) &&
            !((output->flags2 ^ input->flags2) & NUR_SYMFLAG2_NOPERSPECTIVE));
}

// In Vulkan an input may read the first components of a longer vector.
bool readsPartOf(const NUR_Symbol* input, const NUR_Symbol* output) {
    if (!isBuiltinType(input->typeId) || !isBuiltinType(output->typeId)) return false;
    const NUR_BuiltinTypeInfo &part = builtinType(input->typeId),
                              &whole = builtinType(output->typeId);
    return whole.kind == NUR_TYPEKIND_VECTOR &&
           (part.kind == NUR_TYPEKIND_SCALAR || part.kind == NUR_TYPEKIND_VECTOR) &&
           part.componentTypeId == whole.componentTypeId &&
           part.componentCount <= whole.componentCount;
}

TZC_ERR refusePair(TZC_ERR code, const char* what, const NUR_Symbol* output,
                   const NUR_Symbol* input) {
    return TZC_REFUSE(code, "'%s' of the %s stage and '%s' of the %s stage differ in their %s",
                      nameOf(output), stageName(shaderOf(output)), nameOf(input),
                      stageName(shaderOf(input)), what);
}

// Only the shaders of NUR_CLIENT_VK have got their registers by now. Where one still waits for
// them, its client may be what is wrong.
TZC_ERR refuseQualifiers(const NUR_Symbol* output, const NUR_Symbol* input) {
    const bool isWaiting = input->flags & NUR_SYMFLAG_NEEDS_EXPANSION;
    return refusePair(TZC_ERR_INTERFACE_MISMATCH,
                      isWaiting ? "qualifiers, as only shaders of NUR_CLIENT_VK may" : "qualifiers",
                      output, input);
}

TZC_ERR refuseUnwritten(const NUR_Symbol* input, const NUR_Shader* producer) {
    const auto isNamesake = [&](uint32_t id) {
        return !std::strcmp(nameOf(symbolAt(producer, id)), nameOf(input));
    };
    const bool isOfPatch = isPerPatch(input);
    if (std::ranges::any_of(idsOf(isOfPatch ? producer->outputs : producer->perPatchOutputs),
                            isNamesake))
        return TZC_REFUSE(TZC_ERR_NO_MATCHING_OUTPUT,
                          "the %s stage reads '%s' of %s, and the %s stage writes it for %s",
                          stageName(shaderOf(input)), nameOf(input),
                          isOfPatch ? "the patch" : "a vertex", stageName(producer),
                          isOfPatch ? "each vertex" : "the patch");
    const auto lacksLocation = [&](uint32_t id) {
        const NUR_Symbol* output = symbolAt(producer, id);
        return output->location == -1 && !std::strcmp(nameOf(output), nameOf(input));
    };
    if (input->location != -1 && std::ranges::any_of(idsOf(producer->outputs), lacksLocation)) {
        return TZC_REFUSE(TZC_ERR_NO_MATCHING_OUTPUT,
                          "the %s stage reads '%s', which has no location in the %s stage; "
                          "nurSymbolSetLocation gives it one",
                          stageName(shaderOf(input)), nameOf(input), stageName(producer));
    }
    return TZC_REFUSE(TZC_ERR_NO_MATCHING_OUTPUT,
                      "the %s stage reads '%s', which the %s stage does not write",
                      stageName(shaderOf(input)), nameOf(input), stageName(producer));
}

TZC_ERR checkPair(const NUR_Symbol* output, const NUR_Symbol* input) {
    const NUR_Shader* producer = shaderOf(output);
    const bool isVulkan = producer->clientKind == NUR_CLIENT_VK;
    if (!haveSameType(output, input) && !(isVulkan && readsPartOf(input, output))) {
        return refusePair(TZC_ERR_INTERFACE_MISMATCH, "type", output, input);
    }
    // The flags that both must have or both lack, by the rules of their language version.
    uint32_t alike = NUR_Shader_IsES20(shaderOf(input)) ? uint32_t{NUR_SYMFLAG_INVARIANT} : 0;
    if (!inputDecides(input) && !NUR_Shader_IsES31OrAbove(producer)) alike |= NUR_IOFLAG_SAMPLE;
    if ((output->flags ^ input->flags) & alike ||
        (!isBuiltIn(input) && !areInterpolatedAlike(output, input))) {
        return refuseQualifiers(output, input);
    }
    return regCountOf(output) == regCountOf(input)
               ? TZC_OK
               : refusePair(TZC_ERR_NO_MATCHING_OUTPUT, "size", output, input);
}

// The input through which the fragment stage hands on the layer that it was given.
TZC_ERR addLayerInput(NUR_Shader* shader, NUR_Symbol** outInput) {
    NUR_Symbol* input = NUR_Shader_FindSymbolByNameId(shader, NUR_SYM_VARIABLE, NUR_NAME_GL_LAYER);
    const bool hasRegister = input && !(input->flags & NUR_SYMFLAG_NEEDS_EXPANSION);
    *outInput = input = NUR_Shader_AddInput(shader, NUR_TYPE_UINT, false, NUR_NAME_GL_LAYER);
    if (!input) return TZC_ERR_OUT_OF_MEMORY;
    input->flags &= ~(NUR_SYMFLAG_UNUSED | NUR_SYMFLAG_NEEDS_EXPANSION);
    input->precision = NUR_PRECISION_HIGH;
    if (hasRegister) return TZC_OK;

    NUR_Symbol* reg;
    TZC_TRY(addRegister(shader, input->typeId, NUR_PRECISION_HIGH, &reg));
    reg->variableId = input->id;
    input->firstVirReg = reg->regNumber;
    input->endVirReg = reg->endVirReg = reg->regNumber + 1;
    return TZC_OK;
}

// Decides which outputs of a stage live on. It runs anew in each LinkMode, and only the last run
// gives out indices. Each run first calls all outputs unused, and then keeps, in this order,
//   - what an input of the next stage reads: all that is no built-in, and the built-ins for which
//     tzcLNK_IsBuiltinFromProducer() holds;
//   - gl_Layer, if the fragment stage has to hand it on;
//   - the built-ins that the hardware takes, whoever reads them: those for which
//     tzcLNK_IsBuiltinMatchedOutput() does not hold;
//   - what transform feedback captures, and what a control stage reads back itself.
class Matcher {
  public:
    Matcher(const Interface& interface, LinkMode mode, TZC_MM* mm)
        : io_(interface), mode_(mode), search_(interface, mm), unnamed_(mm), mm_(mm) {}

    TZC_ERR run() {
        TZC_TRY(search_.begin());
        TZC_TRY(findUnnamed());
        for (NUR_Symbol* output : io_.outputs) output->flags |= NUR_SYMFLAG_UNUSED;
        if (assigns()) {
            for (NUR_Symbol* output : io_.outputs) output->ioIndex = -1;
            for (NUR_Symbol* input : io_.inputs) input->ioIndex = -1;
        }
        for (NUR_Symbol* input : io_.inputs) TZC_TRY(matchInput(input));
        if (assigns()) TZC_TRY(handOnLayer());
        keepHardwareIo();
        TZC_TRY(keepUnreadOutputs());
        const uint64_t count = std::max(nextOutput_, nextInput_);
        if (count <= kMaxIoIndices) return TZC_OK;
        return TZC_REFUSE(TZC_ERR_VERTEX_BUFFER_FULL,
                          "%u locations go from the %s stage to the %s stage, of at most %u",
                          static_cast<uint32_t>(count), stageName(io_.producer),
                          stageName(io_.consumer), uint32_t{kMaxIoIndices});
    }

  private:
    bool assigns() const { return mode_ == LinkMode::kAssign; }

    void giveIndex(NUR_Symbol* io, uint64_t& next) {
        if (!assigns()) return;
        io->ioIndex = static_cast<int32_t>(next);
        next += regCountOf(io);
    }
    void keep(NUR_Symbol* output) {
        output->flags &= ~NUR_SYMFLAG_UNUSED;
        giveIndex(output, nextOutput_);
    }
    // Nobody has kept it yet. One that was merged into another is kept as that.
    static bool isSpare(const NUR_Symbol* output) {
        return output->flags & NUR_SYMFLAG_UNUSED && !(output->flags & NUR_SYMFLAG_VECTORIZED_OUT);
    }
    bool comesFromProducer(const NUR_Symbol* input) const {
        return !isBuiltIn(input) ||
               tzcLNK_IsBuiltinFromProducer(io_.producer, io_.consumer, input->nameId, assigns());
    }

    // Lists the outputs that no instruction of their own stage names. So far the flag UNUSED says
    // that; run() then sets it anew, and from there on it says that the next stage reads none.
    TZC_ERR findUnnamed() {
        // Legacy stages are asked when they are linked.
        if (mode_ != LinkMode::kMarkLive || io_.producer->clientKind != NUR_CLIENT_VK)
            return TZC_OK;
        if (io_.producer->kind == NUR_SHADER_TC) return findUnstored();
        for (NUR_Symbol* output : io_.outputs) {
            if (!(output->flags & NUR_SYMFLAG_UNUSED)) continue;
            TZC_TRY(unnamed_.push(output));
            if (isNamed(output, NUR_NAME_GL_POSITION) && io_.consumer->kind == NUR_SHADER_FRAGMENT)
                warnOfUnwritten(output);
        }
        return TZC_OK;
    }
    // The outputs of a control stage lie in memory, whether anything is stored there or not. The
    // next stage may name built-ins that nobody writes, but for the position and the point size.
    TZC_ERR findUnstored() {
        for (NUR_Symbol* output : io_.outputs)
            if (!isBuiltIn(output) || isNamed(output, NUR_NAME_GL_POSITION) ||
                isNamed(output, NUR_NAME_GL_POINT_SIZE))
                TZC_TRY(unnamed_.push(output));
        for (const NUR_Inst* inst : AllInsts(io_.producer)) {
            const NUR_Symbol* written = inst->dest ? underlyingSymbol(inst->dest) : nullptr;
            unnamed_.eraseIf([written](const NUR_Symbol* output) { return output == written; });
        }
        return TZC_OK;
    }
    // It may be meant so, or forgotten.
    static void warnOfUnwritten(const NUR_Symbol* output) {
        tzcERR_ReportWarning(__FILE_NAME__, __LINE__, shownStatus(TZC_ERR_NO_MATCHING_OUTPUT),
                             "the %s stage never writes its output '%s', which the next one needs",
                             stageName(shaderOf(output)), nameOf(output));
    }

    // A vertex stage may do without the output, and what reads it finds something else.
    void warnOfLackingPointSize() const {
        if (mode_ != LinkMode::kMarkLive || io_.producer->clientKind != NUR_CLIENT_VK) return;
        tzcERR_ReportWarning(__FILE_NAME__, __LINE__, shownStatus(TZC_ERR_NO_MATCHING_OUTPUT),
                             "the %s stage reads gl_PointSize, which the %s stage never writes",
                             stageName(io_.consumer), stageName(io_.producer));
    }

    TZC_ERR matchInput(NUR_Symbol* input) {
        const bool isRead = mode_ == LinkMode::kCheck
                                ? (input->flags & NUR_SYMFLAG_STATICALLY_USED) != 0
                                : isLive(input);
        if (!isRead) return TZC_OK;
        if (!comesFromProducer(input)) {
            if (isPointSize(input) && !mayHandOn(input)) warnOfLackingPointSize();
            return TZC_OK;
        }
        NUR_Symbol* output = search_.match(input);
        if (!output) return refuseUnwritten(input, io_.producer);
        if (unnamed_.contains(output) && !mayHandOn(input)) warnOfUnwritten(output);
        // When indices are assigned, the two have been checked before. Since then they may have
        // been packed into shared registers, the input only in part, and differ.
        if (!assigns()) TZC_TRY(checkPair(output, input));
        keep(output);
        if (assigns()) input->ioIndex = output->ioIndex;
        return TZC_OK;
    }

    TZC_ERR handOnLayer() {
        NUR_Symbol* output = findNamed(io_.outputs, NUR_NAME_GL_LAYER);
        if (io_.consumer->kind != NUR_SHADER_FRAGMENT || !output || !isSpare(output)) return TZC_OK;
        NUR_Symbol* input;
        TZC_TRY(addLayerInput(io_.consumer, &input));
        keep(output);
        input->ioIndex = output->ioIndex;
        return TZC_OK;
    }

    // Built-ins that the hardware reads or supplies. Those of one name share their index.
    void keepHardwareIo() {
        const auto isForHardware = [&](const NUR_Symbol* output) {
            return isSpare(output) && isBuiltIn(output) &&
                   !tzcLNK_IsBuiltinMatchedOutput(io_.producer->kind, io_.consumer->kind, output,
                                                  assigns());
        };
        const auto isFromHardware = [&](const NUR_Symbol* input) {
            return isLive(input) && input->ioIndex == -1 && !comesFromProducer(input) &&
                   !isOnBothSides(input);
        };
        nextInput_ = nextOutput_;  // they go in step as long as each output has its input
        for (NUR_Symbol* output : io_.outputs) {
            for (NUR_Symbol* input : io_.inputs) {
                if (isForHardware(output) && isFromHardware(input) &&
                    NUR_Symbol_IoNamesMatch(io_.consumer, input, io_.producer, output)) {
                    keep(output);
                    giveIndex(input, nextInput_);
                }
            }
        }
        for (NUR_Symbol* output : io_.outputs) {
            if (isForHardware(output)) keep(output);
        }
        for (NUR_Symbol* input : io_.inputs) {
            if (isFromHardware(input)) giveIndex(input, nextInput_);
        }
    }

    // What transform feedback captures, and what a control stage reads back.
    TZC_ERR keepUnreadOutputs() {
        for (uint32_t id : feedbackIdsOf(io_.producer)) {
            NUR_Symbol* output = feedbackVariable(io_.producer, id);
            if (std::ranges::count(io_.outputs, output) && isSpare(output)) keep(output);
        }
        if (io_.producer->kind != NUR_SHADER_TC) return TZC_OK;
        if (mode_ == LinkMode::kMarkLive) TZC_TRY(dropUnreadStores());
        for (NUR_Symbol* output : io_.outputs) {
            if (output->flags & NUR_SYMFLAG_STATICALLY_USED && isSpare(output)) keep(output);
        }
        return TZC_OK;
    }

    // A store to memory outlives all later passes, so those that no invocation reads go here.
    TZC_ERR dropUnreadStores() {
        IoList unread(mm_);
        for (NUR_Symbol* output : io_.outputs) {
            if (isSpare(output)) TZC_TRY(unread.push(output));
        }
        if (unread.empty()) return TZC_OK;
        const auto noteRead = [&](const NUR_Operand* operand) {
            const NUR_Symbol* read = operand ? underlyingSymbol(operand) : nullptr;
            unread.eraseIf([read](const NUR_Symbol* output) { return output == read; });
        };
        for (NUR_Inst* inst : AllInsts(io_.producer)) {
            if (inst->opcode != NUR_OP_ATTR_ST) noteRead(inst->dest);
            for (const NUR_Operand* source : AllSources(inst)) noteRead(source);
        }
        for (NUR_Inst* inst : AllInsts(io_.producer)) {
            if (inst->opcode == NUR_OP_ATTR_ST && unread.contains(underlyingSymbol(inst->dest)))
                TZC_TRY(NUR_Function_DeleteInstruction(functionOf(inst), inst));
        }
        for (NUR_Symbol* output : unread) output->flags &= ~NUR_SYMFLAG_STATICALLY_USED;
        return TZC_OK;
    }

    const Interface& io_;
    const LinkMode mode_;
    OutputSearch search_;
    IoList unnamed_;
    TZC_MM* mm_;
    uint64_t nextOutput_ = 0;
    uint64_t nextInput_ = 0;
};

// ---- blocks

bool hasBuiltInMember(const NUR_Shader* shader, uint32_t typeId) {
    const NUR_Type* type = typeInsideArrays(shader, typeId);
    if (!type || type->kind != NUR_TYPEKIND_STRUCT) return false;
    return std::ranges::any_of(fieldsOf(type), [shader](uint32_t id) {
        const NUR_Symbol* member = symbolAt(shader, id);
        return isBuiltIn(member) || hasBuiltInMember(shader, member->typeId);
    });
}

// Takes the partner of `input` out of `outputs`: its namesake, which must be at the same location,
// or the block that shares its location. With MATCH_BY_LOCATION the names do not count.
TZC_ERR matchBlock(const NUR_Symbol* input, IoList& outputs, const NUR_Shader* producer) {
    for (uint32_t i = 0; i < outputs.size(); ++i) {
        const NUR_Symbol* output = outputs[i];
        const bool isSamePlace = output->location == input->location;
        if (input->flags & NUR_SYMFLAG_MATCH_BY_LOCATION) {
            if (!isSamePlace) continue;
        } else if (NUR_Symbol_IoNamesMatch(shaderOf(input), input, shaderOf(output), output)) {
            if (!isSamePlace)
                return refusePair(TZC_ERR_INTERFACE_MISMATCH, "location", output, input);
        } else if (!isSamePlace || !hasLocation(output)) {
            continue;
        }
        if (!areInterpolatedAlike(output, input)) return refuseQualifiers(output, input);
        if (!haveSameType(output, input))
            return refusePair(TZC_ERR_INTERFACE_MISMATCH, "type", output, input);
        outputs.erase(i);
        return TZC_OK;
    }
    return refuseUnwritten(input, producer);
}

// Null outside a block, and for Vulkan, whose members do not keep their block's symbol.
const NUR_Symbol* ioBlockOf(const NUR_Symbol* io) {
    const NUR_Shader* shader = shaderOf(io);
    if (!(io->flags & NUR_SYMFLAG_IOBLOCK_MEMBER) || shader->clientKind == NUR_CLIENT_VK)
        return nullptr;
    const NUR_Symbol* block = symbolAt(shader, io->ioBlockId);
    return block && block->kind == NUR_SYM_IOBLOCK ? block : nullptr;
}

// Several blocks may have a member of one name.
bool areNamesakes(const NUR_Symbol* input, const NUR_Symbol* output) {
    const auto match = [](const NUR_Symbol* a, const NUR_Symbol* b) {
        return NUR_Symbol_IoNamesMatch(shaderOf(a), a, shaderOf(b), b);
    };
    if (!match(input, output)) return false;
    const NUR_Symbol *inputBlock = ioBlockOf(input), *outputBlock = ioBlockOf(output);
    return !inputBlock || !outputBlock || isBuiltIn(input) || match(inputBlock, outputBlock);
}

}  // namespace

// Built-ins are found by their names alone: front ends may number all outputs.
NUR_Symbol* OutputSearch::match(const NUR_Symbol* input) {
    for (NUR_Symbol* output : interface_.outputs) {
        if (output->flags & NUR_SYMFLAG_VECTORIZED_OUT) continue;
        const bool isPartner =
            (hasLocation(output) && output->location == input->location && !isBuiltIn(output) &&
             !isBuiltIn(input)) ||
            (!(input->flags & NUR_SYMFLAG_MATCH_BY_LOCATION && hasLocation(input)) &&
             areNamesakes(input, output));
        if (isPartner && firstComponentOf(output) == firstComponentOf(input) &&
            !isMatched(output)) {
            matched_.pushReserved(output);
            return output;
        }
    }
    return nullptr;
}

NUR_Symbol* tzc::findNamed(IoSymbols symbols, uint32_t nameId) {
    for (NUR_Symbol* symbol : symbols) {
        if (isNamed(symbol, nameId)) return symbol;
    }
    return nullptr;
}

NUR_Symbol* tzc::findOutput(const NUR_Shader* shader, uint32_t nameId) {
    for (const uint32_t id : idsOf(shader->outputs)) {
        if (isNamed(symbolAt(shader, id), nameId)) return symbolAt(shader, id);
    }
    return nullptr;
}

bool tzc::handsOnLayer(const NUR_Shader* producer, const NUR_Shader* consumer) {
    return consumer->kind == NUR_SHADER_FRAGMENT && findOutput(producer, NUR_NAME_GL_LAYER);
}

bool tzc::haveSameType(const NUR_Symbol* a, const NUR_Symbol* b) {
    const NUR_Shader *shaderA = shaderOf(a), *shaderB = shaderOf(b);
    return NUR_Type_Identical(shaderA, typeAt(shaderA, a->typeId), shaderB,
                              typeAt(shaderB, b->typeId));
}

std::span<const uint32_t> tzc::feedbackIdsOf(const NUR_Shader* shader) {
    const NUR_IdList* varyings = shader->transformFeedback.varyings;
    return varyings ? idsOf(*varyings) : std::span<uint32_t>();
}

NUR_Symbol* tzc::feedbackVariable(const NUR_Shader* shader, uint32_t id) {
    NUR_Symbol* varying = symbolAt(shader, id);
    if (varying && varying->flags & NUR_SYMFLAG_VECTORIZED_OUT)
        varying = NUR_Shader_FindVirRegSymbol(shaderOf(varying), varying->firstVirReg);
    return varying ? NUR_Symbol_GetVirRegOwnerInfo(shader, varying).variable : nullptr;
}

bool tzcLNK_IsBuiltinFromProducer(const NUR_Shader* producer, const NUR_Shader* consumer,
                                  uint32_t nameId, bool linksLayer) {
    // A vertex stage need not write what the next one reads of these two.
    const auto isWritten = [&](uint32_t outputName) {
        const bool isOptional =
            producer->kind == NUR_SHADER_VERTEX &&
            (consumer->kind == NUR_SHADER_TC || consumer->kind == NUR_SHADER_GEOMETRY);
        return !isOptional || findOutput(producer, outputName);
    };
    switch (nameId) {
        case NUR_NAME_GL_POSITION:
        case NUR_NAME_GL_POINT_SIZE:
            return hasAttributeMemory(consumer) && isWritten(nameId);
        case NUR_NAME_GL_IN_GL_POSITION:
            return isWritten(NUR_NAME_GL_POSITION);
        case NUR_NAME_GL_IN_GL_POINT_SIZE:
            return isWritten(NUR_NAME_GL_POINT_SIZE);
        case NUR_NAME_GL_LAYER:
            return linksLayer;
        case NUR_NAME_GL_PRIMITIVE_ID:
            return consumer->kind == NUR_SHADER_FRAGMENT && findOutput(producer, nameId);
        default:
            return isDistance(nameId) ? consumer->kind != NUR_SHADER_VERTEX
                                      : isLightingColor(nameId);
    }
}

bool tzcLNK_IsBuiltinMatchedOutput(uint32_t producerKind, uint32_t consumerKind,
                                   const NUR_Symbol* output, bool linksLayer) {
    const bool isRasterized = consumerKind == NUR_SHADER_FRAGMENT;
    switch (output->nameId) {
        case NUR_NAME_GL_POSITION:
            return !isRasterized;
        case NUR_NAME_GL_POINT_SIZE:
            // The rasterizer takes it, unless the vertex shader never writes it: see
            // hwpass/middle/variable_init.cpp, which sets the flag.
            return !isRasterized ||
                   (producerKind == NUR_SHADER_VERTEX && output->flags & NUR_SYMFLAG_UNDEFINED &&
                    !(output->flags & NUR_SYMFLAG_STATICALLY_USED));
        case NUR_NAME_GL_LAYER:
            return linksLayer;
        case NUR_NAME_GL_PRIMITIVE_ID:
            return true;
        default:
            // The chip does not clip by distances: nobody but the next stage takes them.
            return isDistance(output->nameId) || isLightingColor(output->nameId);
    }
}

TZC_ERR tzcLNK_MatchStageIo(const TZC_LINK_CONTEXT& context, LinkMode mode,
                            const Interface& interface) {
    return Matcher(interface, mode, context.mm).run();
}

TZC_ERR tzcLNK_LinkStagesIo(const TZC_LINK_CONTEXT& context, Stages stages, LinkMode mode) {
    NUR_Shader *first = stages.front(), *last = stages.back();
    if (mode == LinkMode::kCheck) TZC_TRY(tzcLNK_PrepareFirstStageInputs(context, first));
    if (mode == LinkMode::kAssign) TZC_TRY(tzcLNK_AssignInputIndices(context, first, false));

    for (size_t i = 1; i < stages.size(); ++i) {
        NUR_Shader *producer = stages[i - 1], *consumer = stages[i];
        if (mode == LinkMode::kCheck && producer->clientKind == NUR_CLIENT_VK) {
            TZC_TRY(tzcLNK_CheckIoLocations(context, producer, IoSide::kOutputs));
            TZC_TRY(tzcLNK_CheckIoLocations(context, consumer, IoSide::kInputs));
        }
        TZC_TRY(forEachInterface(context, producer, consumer, [&](const Interface& interface) {
            return tzcLNK_MatchStageIo(context, mode, interface);
        }));
    }

    if (mode == LinkMode::kCheck) return tzcLNK_PrepareLastStageOutputs(context, last);
    if (mode != LinkMode::kAssign) return TZC_OK;
    return tzcLNK_AssignOutputIndices(context, last, last->kind == NUR_SHADER_FRAGMENT);
}

TZC_ERR tzc::listSharedLocations(const TZC_LINK_CONTEXT& context, Stages stages) {
    for (NUR_Shader* shader : stages) {
        for (const IoSide side : {IoSide::kInputs, IoSide::kOutputs}) {
            // The lists are right also after an error, which the caller has let pass.
            const TZC_ERR err = tzcLNK_CheckIoLocations(context, shader, side);
            if (err == TZC_ERR_OUT_OF_MEMORY) return err;
        }
    }
    return TZC_OK;
}

TZC_ERR tzcLNK_CollectIoBlocks(const NUR_Shader* shader, IoSide side, IoList* blocks) {
    for (uint32_t id : idsOf(shader->ioBlocks)) {
        NUR_Symbol* block = symbolAt(shader, id);
        // A block that does not say which side it is on counts on both.
        const uint32_t storage = block->ioBlock && block->ioBlock->direction
                                     ? block->ioBlock->direction
                                     : block->storageClass;
        const bool isOnOtherSide =
            side == IoSide::kInputs ? storage == NUR_STORAGE_OUT || storage == NUR_STORAGE_PATCH_OUT
                                    : storage == NUR_STORAGE_IN || storage == NUR_STORAGE_PATCH_IN;
        if (!isOnOtherSide) TZC_TRY(blocks->push(block));
    }
    return TZC_OK;
}

TZC_ERR tzc::checkIoBlocks(const TZC_LINK_CONTEXT& context, Stages stages) {
    for (size_t i = 1; i < stages.size(); ++i) {
        IoList outputs(context.mm), inputs(context.mm);
        TZC_TRY(tzcLNK_CollectIoBlocks(stages[i - 1], IoSide::kOutputs, &outputs));
        TZC_TRY(tzcLNK_CollectIoBlocks(stages[i], IoSide::kInputs, &inputs));
        for (const NUR_Symbol* input : inputs) {
            if (isBuiltIn(input) || hasBuiltInMember(stages[i], input->typeId)) continue;
            TZC_TRY(matchBlock(input, outputs, stages[i - 1]));
        }
    }
    return TZC_OK;
}
