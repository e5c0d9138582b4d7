#include "driver/primitive_checks.h"

#include <algorithm>
#include <bit>
#include <bitset>
#include <utility>

#include "config/chip.h"
#include "nur/code/questions.h"
#include "nur/refusal.h"
#include "nur/shader/stage_layout.h"
#include "nur/shader/state.h"
#include "nur/symbol/builtin_names.h"
#include "nur/symbol/reg_symbol.h"
#include "nur/type/table.h"
#include "profile/io_layout.h"
#include "support/map.h"
#include "tzc/nur/setters.h"
#include "tzc/nur/shader.h"

using namespace tzc;

namespace {

// The variable that the operand names. The code of an expanded shader names a register of it.
const NUR_Symbol* variableIn(const NUR_Operand* operand) {
    const bool isSymbol = operand && operand->kind == NUR_OPND_SYMBOL && operand->symbol;
    return isSymbol ? underlyingSymbol(operand) : nullptr;
}

// Nobody has looked at the code yet. One with more sources than there is room for is refused later.
bool hasRoomForSources(const NUR_Shader* shader) {
    return !anyInst(shader, [](const NUR_Inst* inst) { return inst->srcCount > NUR_MAX_SOURCES; });
}

// ---- geometry

// The fewest vertices of a strip that gives a primitive.
uint32_t verticesPerStrip(const NUR_Shader* geometry) {
    switch (geometry->layout.geometry.outputPrimitive) {
        case NUR_GEOMETRY_LINE_STRIP:
            return 2;
        case NUR_GEOMETRY_TRIANGLE_STRIP:
            return 3;
        default:
            return 1;
    }
}

const NUR_Inst* targetOf(const NUR_Inst* jump) {
    const NUR_Label* label = jumpTarget(jump);
    return label ? label->definition : nullptr;
}

// Whether an invocation that comes here does nothing more.
bool isAtEnd(const NUR_Inst* inst) {
    uint32_t left = 8;  // jumps, which may lead round
    while (inst && inst->opcode != NUR_OP_RET) {
        const bool isJumpAway = inst->opcode == NUR_OP_JMP && left--;
        if (!isJumpAway && inst->opcode != NUR_OP_LABEL) return false;
        inst = isJumpAway ? targetOf(inst) : inst->next;
    }
    return true;
}

const NUR_Inst* findBehind(const NUR_Inst* inst, const NUR_Inst* wanted) {
    while (inst && inst != wanted) inst = inst->next;
    return inst;
}

// Leads to what each invocation runs next, if their ways do not part. One of a geometry stage may
// have ended before, as by `if (isHidden) return;`, but only in the main function.
bool goOn(const NUR_Inst** inst) {
    const NUR_Inst *last = *inst, *target = targetOf(last);
    *inst = last->next;
    if (!isJump(last)) return true;
    if (isConditionalJump(last)) {
        const NUR_Function* function = functionOf(last);
        const NUR_Shader* shader = function->shader;
        if (shader->kind != NUR_SHADER_GEOMETRY || function != shader->mainFunction) return false;
        if (isAtEnd(target)) return true;
        if (!isAtEnd(last->next)) return false;
    }
    *inst = findBehind(last, target);
    return *inst;  // else it is a loop
}

// Nobody has looked at the code yet.
const NUR_Function* calledBy(const NUR_Inst* inst) {
    const bool isKnown = inst->dest && inst->dest->kind == NUR_OPND_FUNCTION;
    const NUR_Function* function = isKnown ? inst->dest->function : nullptr;
    return function && function->shader == functionOf(inst)->shader ? function : nullptr;
}

// Visits what each invocation runs first, up to where their ways part, also in the functions that
// the main one calls, but not in those that they call. Returns whether that is all.
template <class Visit>
bool forEachFirst(const NUR_Function* function, Visit& visit) {
    const NUR_Inst* inst = function ? firstInst(function) : nullptr;
    while (inst && inst->opcode != NUR_OP_RET) {
        visit(inst);
        if (inst->opcode == NUR_OP_CALL) {
            const bool isMain = function == function->shader->mainFunction;
            const NUR_Function* called = isMain ? calledBy(inst) : nullptr;
            if (!called || called == function || !forEachFirst(called, visit)) return false;
        }
        if (!goOn(&inst)) return false;
    }
    return true;
}
template <class Visit>
bool forEachFirst(const NUR_Shader* shader, Visit visit) {
    return forEachFirst(shader->mainFunction, visit);
}

// The bit of the output that an operand of the instruction names, by its place among the first 64.
uint64_t outputIn(const NUR_Inst* inst, const NUR_Operand* operand) {
    const NUR_Symbol* variable = variableIn(operand);
    if (!variable) return 0;
    const std::span<const uint32_t> ids = idsOf(functionOf(inst)->shader->outputs);
    const auto place = std::ranges::find(ids, variable->id) - ids.begin();
    return place < std::min<int64_t>(std::ssize(ids), 64) ? uint64_t{1} << place : 0;
}
uint64_t outputWrittenBy(const NUR_Inst* inst) {
    uint64_t written = outputIn(inst, inst->dest);
    const NUR_Operand* list = inst->opcode == NUR_OP_PARM ? inst->src[0] : nullptr;
    if (!list || list->kind != NUR_OPND_PARAMETERS || !list->parameters) return written;
    // A function may give its results there.
    for (const NUR_Operand* argument : argsOf(list->parameters))
        written |= outputIn(inst, argument);
    return written;
}

// Components of the first 64 outputs: first each x, then each y. One that has several registers has
// only an x, for all of it.
using Components = std::bitset<4 * 64>;

Components componentsIn(const NUR_Inst* inst, const NUR_Operand* operand) {
    Components found;
    const uint64_t output = outputIn(inst, operand);
    if (!output) return found;
    const uint32_t typeId = variableIn(operand)->typeId;
    const bool isVector = fitsOneRegister(typeId),
               isWhole = operand != inst->dest || !operand->swizzle || operand->indexWord ||
                         inst->opcode == NUR_OP_STARR;
    const uint32_t all = isVector ? (1u << typeInfo(typeId).componentCount) - 1 : 1;
    for (uint32_t channel = 0; channel < 4; ++channel)
        if (all >> channel & 1 && (!isVector || isWhole || operand->swizzle >> channel & 1))
            found.set(64 * channel + std::countr_zero(output));
    return found;
}

// What a call, or an intrinsic such as FREXP, gives in its arguments.
Components componentsInArguments(const NUR_Inst* inst) {
    Components found;
    const NUR_Operand* list = inst->opcode == NUR_OP_PARM        ? inst->src[0]
                              : inst->opcode == NUR_OP_INTRINSIC ? inst->src[1]
                                                                 : nullptr;
    if (!list || list->kind != NUR_OPND_PARAMETERS || !list->parameters) return found;
    for (const NUR_Operand* argument : argsOf(list->parameters))
        found |= componentsIn(inst, argument);
    return found;
}

// An EMIT0 leaves all outputs undefined. This finds what the code writes for one vertex, and in no
// case for another.
class PartialVertices {
  public:
    explicit PartialVertices(TZC_MM* mm) : mm_(mm), labels_(mm) {}

    TZC_ERR findIn(const NUR_Function* main, Components* forgotten) {
        Components written, missing;
        TZC_TRY(follow(main, &written, &missing, /*depth=*/0));
        *forgotten = missing & given_;
        for (const NUR_Inst* inst : instsOf(main))
            if (inst->opcode == NUR_OP_LABEL) TZC_TRY(labels_.set(inst, labels_.size()));
        uint32_t passed = 0;
        for (const NUR_Inst* inst : instsOf(main)) {
            passed += inst->opcode == NUR_OP_LABEL;
            *forgotten |= lostInLoop(inst, passed);
        }
        if (!stepsLeft_) forgotten->reset();
        return TZC_OK;
    }

  private:
    static constexpr uint32_t kDeepest = 4;  // call in a call that is followed

    // `written` is what may have been written for the next vertex, before the function and then
    // behind it. Where ways meet, it is what any of them has written.
    TZC_ERR follow(const NUR_Function* function, Components* written, Components* missing,
                   uint32_t depth) {
        Map<const NUR_Inst*, Components> atLabels(mm_);
        Components atEnd, missingHere;
        for (bool isSettled = false; !isSettled;) {  // a loop may lead back with more
            isSettled = true;
            missingHere.reset();
            Components now = *written, results;
            bool isReached = true;
            for (const NUR_Inst* inst : instsOf(function)) {
                if (const Components* others = atLabels.find(inst)) {
                    now |= *others;
                    isReached = true;
                }
                if (!isReached) continue;
                if (!takeStep()) return TZC_OK;
                now |= componentsIn(inst, inst->dest);
                (inst->opcode == NUR_OP_PARM ? results : now) |= componentsInArguments(inst);
                if (inst->opcode == NUR_OP_EMIT0) {
                    given_ |= now;
                    missingHere |= ~now;
                    now.reset();
                } else if (inst->opcode == NUR_OP_CALL) {
                    if (const NUR_Function* called = enter(inst, depth))
                        TZC_TRY(follow(called, &now, &missingHere, depth + 1));
                    now |= std::exchange(results, {});
                } else if (const NUR_Inst* target = targetOf(inst)) {
                    const Components* known = atLabels.find(target);
                    const Components there = known ? *known | now : now;
                    isSettled = isSettled && known && *known == there;
                    TZC_TRY(atLabels.set(target, there));
                }
                if (inst->opcode != NUR_OP_JMP && inst->opcode != NUR_OP_RET) continue;
                if (inst->opcode == NUR_OP_RET) atEnd |= now;
                now.reset();
                isReached = false;
            }
            atEnd |= now;
        }
        *written = atEnd;
        *missing |= missingHere;
        return TZC_OK;
    }

    // What is written in front of a loop that emits vertices, and not in the loop. So many labels
    // have passed before the jump.
    Components lostInLoop(const NUR_Inst* jump, uint32_t passed) {
        const NUR_Inst *start = targetOf(jump), *inst = jump;
        const uint32_t first = labels_.get(start, passed);
        if (first >= passed || !stepsLeft_) return {};  // it leads forwards
        const auto leavesLoop = [&](const NUR_Inst* last) {
            const NUR_Inst* target = last->opcode == NUR_OP_JMP ? targetOf(last) : nullptr;
            const uint32_t label = labels_.get(target, passed);
            return last->opcode == NUR_OP_RET || (target && (label < first || label >= passed));
        };
        Components inside, before;
        bool emits = false, isLastRound = false;
        for (; inst != start; inst = inst->prev) {
            if (inst->opcode == NUR_OP_LABEL || inst->opcode == NUR_OP_RET || isJump(inst))
                isLastRound = leavesLoop(inst);
            emits |= collect(inst, &inside, 0) && !isLastRound;
        }
        if (!emits) return {};
        for (; inst; inst = inst->prev) collect(inst, &before, 0);
        return before & ~inside;
    }
    // Adds what the instruction writes, and returns whether it emits a vertex.
    bool collect(const NUR_Inst* inst, Components* written, uint32_t depth) {
        if (!takeStep()) return false;
        *written |= componentsIn(inst, inst->dest) | componentsInArguments(inst);
        bool emits = inst->opcode == NUR_OP_EMIT0;
        if (inst->opcode != NUR_OP_CALL) return emits;
        if (const NUR_Function* called = enter(inst, depth))
            for (const NUR_Inst* inner : instsOf(called))
                emits |= collect(inner, written, depth + 1);
        return emits;
    }

    const NUR_Function* enter(const NUR_Inst* call, uint32_t depth) {
        const NUR_Function* called = depth < kDeepest ? calledBy(call) : nullptr;
        if (!called) stepsLeft_ = 0;
        return called;
    }

    bool takeStep() { return stepsLeft_ && --stepsLeft_; }

    TZC_MM* mm_;
    Map<const NUR_Inst*, uint32_t> labels_;  // the number of each in the main function
    Components given_;                       // to any vertex
    uint32_t stepsLeft_ = 1u << 18;          // without any, nothing is known
};

// Whether the stage behind the geometry stage needs the output of each vertex. That stage is null
// where it is not known.
bool isNeededOfEach(const NUR_Symbol* output, const NUR_Shader* next) {
    const bool isOfPrimitive = output->flags & NUR_SYMFLAG_FLAT ||
                               output->nameId == NUR_NAME_GL_LAYER ||
                               output->nameId == NUR_NAME_GL_PRIMITIVE_ID;
    if (isOfPrimitive) return false;  // one vertex decides
    if (!next || isBuiltIn(output) || !hasRoomForSources(next)) return true;
    const auto isInput = [output](const NUR_Operand* source) {
        const NUR_Symbol* input = variableIn(source);
        return input && input->storageClass == NUR_STORAGE_IN &&
               (hasLocation(input) && hasLocation(output) ? input->location == output->location
                                                          : input->nameId == output->nameId);
    };
    for (NUR_Inst* inst : AllInsts(next))
        for (const NUR_Operand* source : AllSources(inst))
            if (isInput(source)) return true;
    return false;
}

TZC_ERR warnOfPartialVertex(const NUR_Shader* geometry, const NUR_Shader* next, TZC_MM* mm) {
    if (!geometry->mainFunction) return TZC_OK;
    Components forgotten;
    TZC_TRY(PartialVertices(mm).findIn(geometry->mainFunction, &forgotten));
    const auto outputAt = [geometry](uint32_t component) {
        return symbolAt(geometry, idsOf(geometry->outputs)[component % 64]);
    };
    uint32_t first = 0;
    while (first < forgotten.size() && !(forgotten[first] && isNeededOfEach(outputAt(first), next)))
        ++first;
    if (first == forgotten.size()) return TZC_OK;
    const NUR_Symbol* output = outputAt(first);
    const uint32_t count =
        fitsOneRegister(output->typeId) ? typeInfo(output->typeId).componentCount : 1;
    bool isWhole = true;
    for (uint32_t channel = 0; channel < count; ++channel)
        isWhole &= forgotten[64 * channel + first % 64];
    const char part[] = {"xyzw"[first / 64], '\0'};
    TZC_WARN(TZC_ERR_INVALID_DATA,
             "the geometry stage writes %s%s'%s' for one vertex and not for another, where "
             "it is undefined",
             isWhole ? "" : part, isWhole ? "" : " of ", nameOf(output));
    return TZC_OK;
}

// The last vertex may lack its EMIT0. Where jumps or calls lead elsewhere, one may follow.
void warnOfLostVertex(const NUR_Shader* geometry) {
    uint64_t lost = 0;
    bool hasEmitted = false;
    const bool isAll = forEachFirst(geometry, [&](const NUR_Inst* inst) {
        lost |= outputWrittenBy(inst);
        if (inst->opcode != NUR_OP_EMIT0) return;
        hasEmitted = true;
        lost = 0;
    });
    if (!isAll || !hasEmitted || !lost) return;
    TZC_WARN(TZC_ERR_INVALID_DATA,
             "the geometry stage writes '%s' behind its last EMIT0, for no vertex",
             nameOf(symbolAt(geometry, idsOf(geometry->outputs)[std::countr_zero(lost)])));
}

// Now that loops are unrolled, a legacy stage may name a vertex that its primitives do not have.
// One that it has named from the start is refused later, and of a stage that came as NUR the
// register allocator warns.
void warnOfVerticesRead(const NUR_Shader* legacyGeometry) {
    uint32_t count = 0;
    forEachFirst(legacyGeometry, [&](const NUR_Inst* inst) {
        const bool reads = inst->opcode == NUR_OP_ATTR_LD || inst->opcode == NUR_OP_LOAD_ATTR;
        if (reads && inst->src[1]->kind == NUR_OPND_IMMEDIATE)
            count = std::max(count, inst->src[1]->immediate + 1);
    });
    const uint32_t given = verticesPerPrimitive(legacyGeometry->layout.geometry.inputPrimitive);
    const bool isRefused = legacyGeometry->state->inputVerticesRead > given;
    if (count <= given || isRefused) return;
    TZC_WARN(TZC_ERR_INVALID_INDEX,
             "the geometry stage reads vertex %u in a loop, and its primitives "
             "have %u vertices",
             count - 1, given);
}

// How many vertices a strip ends with that has too few for a line or a triangle, or 0. Strips
// behind a call, or where the ways of invocations part, are not looked at.
uint32_t verticesOfShortStrip(const NUR_Shader* geometry) {
    const uint32_t needed = verticesPerStrip(geometry);
    uint32_t count = 0, found = 0;
    const auto endStrip = [&] {
        if (!found && count < needed) found = count;
        count = 0;
    };
    const bool isAll = forEachFirst(geometry, [&](const NUR_Inst* inst) {
        if (inst->opcode == NUR_OP_EMIT0) ++count;
        if (inst->opcode == NUR_OP_RESTART0) endStrip();
    });
    if (isAll) endStrip();
    return found;
}

// ---- tessellation

// The elements that the instruction writes of the levels with this name, as bits.
uint32_t levelsWrittenBy(const NUR_Inst* inst, uint32_t nameId) {
    constexpr uint32_t kAll = ~0u;
    const auto isLevel = [nameId](const NUR_Operand* operand) {
        const NUR_Symbol* variable = variableIn(operand);
        return variable && isNamed(variable, nameId);
    };
    for (const NUR_Operand* source : sourcesOf(inst)) {
        // A function may give its results there.
        if (source && source->kind == NUR_OPND_PARAMETERS && source->parameters &&
            std::ranges::any_of(argsOf(source->parameters), isLevel))
            return kAll;
    }
    const NUR_Operand* dest = inst->dest;
    if (!isLevel(dest)) return 0;
    const bool hasIndex = inst->opcode == NUR_OP_STARR || inst->opcode == NUR_OP_ATTR_ST;
    const bool isOne = isBuiltinType(dest->typeId) && !hasIndex &&
                       typeInfo(dest->typeId).componentCount == 1 &&
                       (dest->isImmediateIndex || !dest->indexWord);
    const uint32_t first = dest->symbol->kind == NUR_SYM_VIRREG
                               ? dest->symbol->regNumber - variableIn(dest)->firstVirReg
                               : 0;
    return isOne ? 1u << ((first + constantOffsetOf(dest)) & 31) : kAll;
}

void warnOfMissingLevels(const NUR_Shader* control, uint32_t domain) {
    const struct {
        uint32_t nameId, count;
        const char* name;
    } levels[] = {{NUR_NAME_GL_TESS_LEVEL_OUTER, kTessLevels[domain].outer, "gl_TessLevelOuter"},
                  {NUR_NAME_GL_TESS_LEVEL_INNER, kTessLevels[domain].inner, "gl_TessLevelInner"}};
    for (const auto& [nameId, count, name] : levels) {
        uint32_t missing = (1u << count) - 1;
        for (const NUR_Function* function : functionsOf(control))
            for (const NUR_Inst* inst : instsOf(function))
                missing &= ~levelsWrittenBy(inst, nameId);
        if (!missing) continue;
        TZC_WARN(TZC_ERR_INVALID_DATA,
                 "the tessellation control stage never writes %s[%u], which the chip "
                 "reads",
                 name, static_cast<uint32_t>(std::countr_zero(missing)));
    }
}

bool waits(const NUR_Inst* inst) {
    return inst->opcode == NUR_OP_BARRIER || (inst->opcode == NUR_OP_INTRINSIC && inst->src[0] &&
                                              inst->src[0]->intrinsic == NUR_INTRIN_BARRIER);
}

// Until a BARRIER, an invocation finds no outputs but those that it has stored itself.
void warnOfEarlyRead(const NUR_Shader* control) {
    uint64_t written = 0, early = 0;
    forEachFirst(control, [&](const NUR_Inst* inst) {
        if (waits(inst)) written = ~uint64_t{0};
        if (inst->opcode == NUR_OP_ATTR_LD) early |= outputIn(inst, inst->src[0]) & ~written;
        written |= outputWrittenBy(inst);
    });
    if (!early) return;
    const uint32_t id = idsOf(control->outputs)[std::countr_zero(early)];
    TZC_WARN(TZC_ERR_INVALID_DATA,
             "the tessellation control stage reads its output '%s' before anything is "
             "written to it",
             nameOf(symbolAt(control, id)));
}

// Vertex 0 may be read by the invocation that has written it, and any other one hardly.
void warnOfNoBarrier(const NUR_Shader* control) {
    const NUR_Symbol* output = nullptr;
    for (const NUR_Inst* inst : AllInsts(control)) {
        if (waits(inst)) return;
        const NUR_Operand* vertex = inst->opcode == NUR_OP_ATTR_LD ? inst->src[1] : nullptr;
        const bool isOfOther = vertex && vertex->kind == NUR_OPND_IMMEDIATE && vertex->immediate;
        const NUR_Symbol* read = isOfOther ? variableIn(inst->src[0]) : nullptr;
        if (read && read->storageClass == NUR_STORAGE_OUT) output = read;
    }
    if (!output) return;
    TZC_WARN(TZC_ERR_INVALID_DATA,
             "the tessellation control stage reads what another invocation gives in '%s', and has "
             "no BARRIER to wait for it",
             nameOf(output));
}

// An invocation has the number of the vertex that it writes. Of those that it reads there may be
// fewer.
void warnOfOwnVertex(const NUR_Shader* control) {
    const uint32_t given = control->layout.tess.outputVertexCount,
                   taken = control->layout.tess.inputVertexCount;
    if (!taken || given <= taken) return;
    const NUR_Symbol* input = nullptr;
    forEachFirst(control, [&](const NUR_Inst* inst) {
        if (inst->opcode != NUR_OP_ATTR_LD) return;
        const NUR_Symbol *read = variableIn(inst->src[0]), *vertex = variableIn(inst->src[1]);
        if (read && read->storageClass == NUR_STORAGE_IN && vertex &&
            isNamed(vertex, NUR_NAME_GL_INVOCATION_ID))
            input = read;
    });
    if (!input) return;
    TZC_WARN(TZC_ERR_INVALID_INDEX,
             "each of the %u invocations of the tessellation control stage reads its own vertex of "
             "'%s', and its patches have %u vertices",
             given, nameOf(input), taken);
}

void warnOfControlCode(const NUR_Shader* control, uint32_t domain) {
    if (!hasRoomForSources(control)) return;
    warnOfMissingLevels(control, domain);
    warnOfEarlyRead(control);
    warnOfNoBarrier(control);
    warnOfOwnVertex(control);
}

}  // namespace

TZC_ERR tzc::checkGeometry(const NUR_Shader* geometry, const NUR_Shader* next, TZC_MM* mm) {
    if (!geometry || wasLegacy(geometry)) return TZC_OK;
    const auto& layout = geometry->layout.geometry;
    const uint32_t kind = layout.outputPrimitive;
    if (kind != NUR_GEOMETRY_POINTS && kind != NUR_GEOMETRY_LINE_STRIP &&
        kind != NUR_GEOMETRY_TRIANGLE_STRIP) {
        return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                          "the geometry stage gives neither points nor strips, but primitives of "
                          "the kind %u",
                          kind);
    }
    if (!verticesPerPrimitive(layout.inputPrimitive)) {
        return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                          "the geometry stage takes primitives of the kind %u, which there is not",
                          layout.inputPrimitive);
    }
    if (!layout.invocations) {
        return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                          "the geometry stage never runs, as the invocations of "
                          "nurShaderSetGeometry say, or a later call for another kind of stage");
    }
    if (layout.invocations > kMostInvocations || layout.maxVertices > kMostEmittedVertices) {
        return TZC_REFUSE(TZC_ERR_LIMIT_EXCEEDED,
                          "the geometry stage has %u invocations of up to %u vertices, and may "
                          "have %u of %u",
                          layout.invocations, layout.maxVertices, kMostInvocations,
                          kMostEmittedVertices);
    }
    TZC_TRY(warnOfPartialVertex(geometry, next, mm));
    if (geometry->mainFunction) warnOfLostVertex(geometry);
    return TZC_OK;
}

void tzc::warnOfVertexCount(const NUR_Shader* geometry) {
    if (wasLegacy(geometry)) warnOfVerticesRead(geometry);

    const auto emits = [](const NUR_Inst* inst) { return inst->opcode == NUR_OP_EMIT0; };
    uint32_t count = 0;
    forEachFirst(geometry, [&](const NUR_Inst* inst) { count += emits(inst); });
    const uint32_t most = geometry->layout.geometry.maxVertices;
    const char* layout = wasLegacy(geometry) ? "layout.geometry" : "nurShaderSetGeometry";
    if (!anyInst(geometry, emits)) {
        TZC_WARN(TZC_ERR_INVALID_DATA, "the geometry stage emits no vertex");
    } else if (!most) {
        TZC_WARN(TZC_ERR_INVALID_DATA,
                 "the geometry stage may emit no vertex, which the maxVertices of %s "
                 "says",
                 layout);
    } else if (count > most) {
        TZC_WARN(TZC_ERR_INVALID_DATA,
                 "the geometry stage emits %u vertices, and may emit %u by the "
                 "maxVertices of %s",
                 count, most, layout);
    } else if (const uint32_t lost = verticesOfShortStrip(geometry)) {
        TZC_WARN(TZC_ERR_INVALID_DATA,
                 "the geometry stage ends a strip of %u %s, which gives no %s", lost,
                 lost == 1 ? "vertex" : "vertices",
                 verticesPerStrip(geometry) == 2 ? "line" : "triangle");
    }
}

bool tzc::asksForVertexCount(const NUR_Shader* shader) {
    return NUR_Shader_FindSymbolByNameId(const_cast<NUR_Shader*>(shader), NUR_SYM_VARIABLE,
                                         NUR_NAME_GL_PATCH_VERTICES_IN);
}

// How many vertices it takes and gives.
static TZC_ERR checkControl(const NUR_Shader* control, uint32_t most) {
    const uint32_t given = control->layout.tess.outputVertexCount;
    const uint32_t taken = control->layout.tess.inputVertexCount;
    if (!taken && asksForVertexCount(control)) {
        return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                          "the tessellation control stage reads gl_PatchVerticesIn, and nobody "
                          "says how many vertices the patches of the pipeline have, which "
                          "nurShaderSetInputVertexCount does");
    }
    if (!given) {
        return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                          "the tessellation control stage says no number of vertices, which "
                          "nurShaderSetOutputVertexCount does");
    }
    if (most && std::max(given, taken) > most) {
        return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                          "the tessellation control stage %s patches of %u vertices, of at most %u",
                          given > most ? "gives" : "takes", std::max(given, taken), most);
    }
    return TZC_OK;
}

// Only triangles have a third coordinate. Whoever copies all three may use two of them.
static void warnOfThirdCoordinate(const NUR_Shader* evaluation) {
    if (!hasRoomForSources(evaluation)) return;
    const auto isThird = [](const NUR_Operand* source) {
        const NUR_Symbol* variable = variableIn(source);
        return variable && isNamed(variable, NUR_NAME_GL_TESS_COORD) &&
               source->swizzle == NUR_SWIZZLE_ZZZZ;
    };
    for (NUR_Inst* inst : AllInsts(evaluation))
        for (const NUR_Operand* source : AllSources(inst))
            if (isThird(source))
                return TZC_WARN(TZC_ERR_INVALID_DATA,
                                "the tessellation evaluation stage reads gl_TessCoord.z, which is "
                                "0 for all but triangles");
}

// How it cuts up patches. By itself it may leave that to the control stage.
static TZC_ERR checkEvaluation(const NUR_Shader* evaluation) {
    const uint32_t code = evaluation->layout.tess.code, domain = tessField(code, kTessDomain);
    if (domain > kTessDomain.unset || tessField(code, kTessSpacing) > kTessSpacing.unset ||
        tessField(code, kTessOrder) > NUR_TESS_COUNTER_CLOCKWISE) {
        return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                          "the tessellation evaluation stage has the domain %u, the spacing %u and "
                          "the order %u, and not all of them are known",
                          domain, tessField(code, kTessSpacing), tessField(code, kTessOrder));
    }
    if (domain == NUR_TESS_QUADS || domain == NUR_TESS_ISOLINES) warnOfThirdCoordinate(evaluation);
    return TZC_OK;
}

TZC_ERR tzc::checkTessellation(const NUR_Shader* control, const NUR_Shader* evaluation,
                               uint32_t most) {
    if (wasLegacy(evaluation)) return TZC_OK;
    TZC_TRY(checkControl(control, most));
    TZC_TRY(checkEvaluation(evaluation));
    const uint32_t domain = tessField(evaluation->layout.tess.code, kTessDomain);
    if (domain == kTessDomain.unset) {
        return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                          "the tessellation evaluation stage says not what it tessellates, which "
                          "nurShaderSetTessellation does");
    }
    if (control->level <= NUR_LEVEL_HIGH_EXPANDED) warnOfControlCode(control, domain);
    return TZC_OK;
}

void tzc::settlePatchSize(NUR_Shader* control) {
    auto& layout = control->layout.tess;
    if (layout.inputVertexCount) {
        // What the driver says of its patches holds, whatever vertices the code names.
        control->flags |= NUR_SHADERFLAG_PER_PATCH_LAYOUT;
    } else {
        // Each invocation has a vertex to read. The lowering adds those that the code names.
        layout.inputVertexCount = layout.outputVertexCount;
    }
}

TZC_ERR tzc::checkLoneStage(NUR_Shader* shader, TZC_MM* mm) {
    if (wasLegacy(shader) || shader->level > NUR_LEVEL_HIGH_EXPANDED) return TZC_OK;
    switch (shader->kind) {
        case NUR_SHADER_TC: {
            TZC_TRY(checkControl(shader, /*most=*/0));
            settlePatchSize(shader);
            if (shader->level != NUR_LEVEL_HIGH) return TZC_OK;
            // Isolines take the fewest levels.
            const uint32_t domain = tessField(shader->layout.tess.code, kTessDomain);
            warnOfControlCode(shader, std::min<uint32_t>(domain, NUR_TESS_ISOLINES));
            return TZC_OK;
        }
        case NUR_SHADER_TE:
            return checkEvaluation(shader);
        case NUR_SHADER_GEOMETRY:
            return checkGeometry(shader, /*next=*/nullptr, mm);
        default:
            return TZC_OK;
    }
}

TZC_ERR tzc::checkPrimitives(const NUR_Shader* evaluation, const NUR_Shader* geometry) {
    if (!geometry) return TZC_OK;
    constexpr struct {
        uint32_t kind;
        const char* name;
    } kPrimitives[] = {
        // by TZC_TESS_OUTPUT_*, which tells triangles by their order
        {NUR_GEOMETRY_POINTS, "points"},
        {NUR_GEOMETRY_LINES, "lines"},
        {NUR_GEOMETRY_TRIANGLES, "triangles"},
        {NUR_GEOMETRY_TRIANGLES, "triangles"},
    };
    const auto& given =
        kPrimitives[NUR_Shader_GetTessOutputPrimitive(evaluation->layout.tess.code)];
    const uint32_t taken = geometry->layout.geometry.inputPrimitive;
    if (given.kind == taken) return TZC_OK;
    return TZC_REFUSE(TZC_ERR_INTERFACE_MISMATCH,
                      "the tessellation evaluation stage gives %s, and the geometry stage takes "
                      "primitives of %u vertices%s",
                      given.name, verticesPerPrimitive(taken),
                      taken == NUR_GEOMETRY_LINES_ADJACENCY ? ", lines with their neighbours" : "");
}

void tzc::warnOfLackingStage(const NUR_Shader* shader, const TZC_HW_CONFIG* hw) {
    const bool isGeometry = shader->kind == NUR_SHADER_GEOMETRY;
    if ((!isGeometry && shader->kind != NUR_SHADER_TC) ||
        tzcHW_HasFeature(hw, isGeometry ? TZC_HW_GEOMETRY : TZC_HW_TESSELLATION))
        return;
    TZC_WARN(TZC_ERR_INVALID_DATA, "the program has a %s stage, and the chip no %s",
             stageName(shader), isGeometry ? "TZC_HW_GEOMETRY" : "TZC_HW_TESSELLATION");
}
