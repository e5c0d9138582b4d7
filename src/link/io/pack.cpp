// Fewer and fuller slots between two stages: narrow values share one. Both sides of an interface
// are always packed alike, so that the packed variables find each other as their members did.
#include "link/io/interface.h"
#include "nur/symbol/reg_symbol.h"
#include "nur/type/table.h"
#include "profile/sep/record.h"
#include "tzc/nur/symbol.h"

using namespace tzc;

namespace {

std::span<NUR_Symbol* const> membersOf(const TZC_IO_VEC_PACK& pack) {
    return {pack.members, pack.count};
}

bool isCaptured(const NUR_Symbol* output) {
    const NUR_Shader* shader = shaderOf(output);
    return std::ranges::any_of(feedbackIdsOf(shader),
                               [&](uint32_t id) { return feedbackVariable(shader, id) == output; });
}

// Feedback may name a single register of an array, which must stay what it is.
bool isCapturedByRegister(const NUR_Symbol* output) {
    const NUR_Shader* shader = shaderOf(output);
    return std::ranges::any_of(feedbackIdsOf(shader), [&](uint32_t id) {
        const NUR_Symbol* captured = symbolAt(shader, id);
        return captured->kind == NUR_SYM_VIRREG && variableOf(captured) == output;
    });
}

// ---- symbols that share a location

// Puts the others behind the pack's end, and returns them.
std::span<NUR_Symbol*> dropUnused(TZC_IO_VEC_PACK& pack) {
    NUR_Symbol **end = pack.members + pack.count, **unused = pack.members;
    for (NUR_Symbol** io = pack.members; io != end; ++io) {
        if (isLive(*io)) std::rotate(unused++, io, io + 1);
    }
    pack.count = static_cast<uint32_t>(unused - pack.members);
    return {unused, end};
}

// Whether the packed variables will match. Those of arrays must begin and end alike.
bool arePartners(const TZC_IO_VEC_PACK& output, const TZC_IO_VEC_PACK& input) {
    const auto isTwin = [](const NUR_Symbol* a, const NUR_Symbol* b) {
        return a->location == b->location && a->component == b->component && haveSameType(a, b);
    };
    // Arrays must be as wide on both sides, even those of one element.
    const auto isAlone = [](const NUR_Symbol* io) {
        return isBuiltinType(io->typeId) && regCountOf(io) == 1;
    };
    const auto hasPartner = [&](const NUR_Symbol* io) {
        return std::ranges::any_of(membersOf(output), [&](const NUR_Symbol* partner) {
            return partner->location == io->location && partner->component == io->component;
        });
    };
    // The first member says whether the packed integers have a sign.
    const auto componentOf = [](const TZC_IO_VEC_PACK& pack) {
        const NUR_Symbol* first = pack.members[0];
        return builtinType(typeInsideArrays(shaderOf(first), first->typeId)->typeId)
            .componentTypeId;
    };
    return std::ranges::equal(membersOf(output), membersOf(input), isTwin) ||
           (output.count && componentOf(output) == componentOf(input) &&
            std::ranges::all_of(membersOf(output), isAlone) &&
            std::ranges::all_of(membersOf(input), isAlone) &&
            std::ranges::all_of(membersOf(input), hasPartner));
}

// What is left apart still finds its partner by location and component.
TZC_ERR packSharedLocations(const TZC_LINK_CONTEXT& context, NUR_Shader* producer,
                            NUR_Shader* consumer) {
    if (!(consumer->flags2 & NUR_SHADERFLAG2_INPUTS_SHARE_LOCATIONS)) return TZC_OK;
    IoPacks outputs(context.mm), inputs(context.mm);
    const auto packLocation = [&](uint32_t location, bool isPerPatch) {
        TZC_IO_VEC_PACK output = packAt(producer, IoSide::kOutputs, location, isPerPatch);
        TZC_IO_VEC_PACK input = packAt(consumer, IoSide::kInputs, location, isPerPatch);
        const std::span<NUR_Symbol*> unread = dropUnused(output);
        dropUnused(input);
        if (input.count > 1 && arePartners(output, input) && canVectorizeIo(producer, output) &&
            canVectorizeIo(consumer, input)) {
            // An input must not take them for the packed output.
            for (NUR_Symbol* io : unread) io->flags |= NUR_SYMFLAG_VECTORIZED_OUT;
            TZC_TRY(outputs.push(output));
            TZC_TRY(inputs.push(input));
        }
        return TZC_OK;
    };
    for (uint32_t location = 0; location < NUR_LOCATION_LIST_COUNT; ++location) {
        for (const bool isPerPatch : {false, true}) TZC_TRY(packLocation(location, isPerPatch));
    }
    TZC_TRY(vectorizeIo(producer, outputs, context.mm));
    return vectorizeIo(consumer, inputs, context.mm);
}

// ---- narrow values

struct Candidate {
    NUR_Symbol* output;
    // Null, or unused, when only transform feedback or the stage itself reads the output.
    NUR_Symbol* input;
};

// The two sides of one slot.
struct PackPair {
    TZC_IO_VEC_PACK outputs = {.location = kUnassigned, .isOutputSide = 1};
    TZC_IO_VEC_PACK inputs = {.location = kUnassigned};
    uint32_t componentCount = 0;

    // Both sides must be packed alike, if the next stage reads any of it.
    bool canTake(const Candidate& candidate) const {
        return candidate.input ? !isLive(candidate.input) || inputs.count == outputs.count
                               : std::ranges::none_of(membersOf(inputs), isLive);
    }
    void add(const Candidate& candidate) {
        const bool isPaired = candidate.input && inputs.count == outputs.count;
        componentCount += NUR_Symbol_GetRegComponentCount(candidate.output);
        addTo(outputs, candidate.output);
        if (isPaired) {
            addTo(inputs, candidate.input);
        } else {
            inputs.count = 0;
        }
    }

  private:
    static void addTo(TZC_IO_VEC_PACK& pack, NUR_Symbol* member) {
        pack.members[pack.count++] = member;
        if (pack.location == kUnassigned && hasLocation(member)) pack.location = member->location;
    }
};

// A built-in would lose its meaning, and what starts inside a location its place there.
bool isPackable(const NUR_Symbol* output) {
    const NUR_Shader* shader = shaderOf(output);
    const NUR_Type* type = typeAt(shader, output->typeId);
    const bool isArray = type->kind == NUR_TYPEKIND_ARRAY;
    const uint32_t elementId = isArray ? type->baseTypeId : type->typeId;
    if (isBuiltIn(output) || firstComponentOf(output) || !isBuiltinType(elementId) ||
        isCapturedByRegister(output))
        return false;
    const NUR_BuiltinTypeInfo& element = builtinType(elementId);
    return element.channels >= 1 && element.channels < NUR_CHANNEL_COUNT &&
           (element.regCount == 1 || (element.kind == NUR_TYPEKIND_MATRIX && !isArray));
}

bool isPackable(const Candidate& candidate) {
    return isPackable(candidate.output) &&
           (!candidate.input ||
            (haveSameType(candidate.output, candidate.input) && !isBuiltIn(candidate.input) &&
             !std::strstr(textAt(shaderOf(candidate.input), candidate.input->nameId), "gl_in.")));
}

// Those of several registers must all be the same array, or the same matrix.
bool fitsShape(const NUR_Symbol* output, const TZC_IO_VEC_PACK& pack) {
    const auto shapeOf = [](const NUR_Symbol* io) {
        return std::pair(regCountOf(io),
                         typeAt(shaderOf(io), io->typeId)->kind == NUR_TYPEKIND_ARRAY);
    };
    return std::ranges::all_of(membersOf(pack), [&](const NUR_Symbol* member) {
        return regCountOf(member) == 1 || regCountOf(output) == 1 ||
               shapeOf(member) == shapeOf(output);
    });
}

bool tzcLNK_CanPackIo(const Candidate& candidate, const PackPair& pack) {
    if (!pack.outputs.count) return true;
    const auto canFollow = [](const NUR_Symbol* io, const TZC_IO_VEC_PACK& side) {
        return tzcVEC_AreIoSymbolsCompatible(shaderOf(io), io, membersOf(side).back());
    };
    return pack.canTake(candidate) &&
           pack.componentCount + NUR_Symbol_GetRegComponentCount(candidate.output) <=
               NUR_CHANNEL_COUNT &&
           fitsShape(candidate.output, pack.outputs) && canFollow(candidate.output, pack.outputs) &&
           (!candidate.input || !pack.inputs.count || canFollow(candidate.input, pack.inputs));
}

class Packer {
  public:
    Packer(const Interface& interface, TZC_MM* mm)
        : io_(interface), mm_(mm), pairs_(mm), outputs_(mm), inputs_(mm) {}

    TZC_ERR run() {
        TZC_TRY(findPairs());
        pairs_.eraseIf([](const Candidate& pair) { return !isPackable(pair); });
        TZC_TRY(pack());
        TZC_TRY(vectorizeIo(io_.consumer, inputs_, mm_));
        return vectorizeIo(io_.producer, outputs_, mm_);
    }

  private:
    TZC_ERR findPairs() {
        OutputSearch search(io_, mm_);
        TZC_TRY(search.begin());
        const bool isAnyCaptured = !feedbackIdsOf(io_.producer).empty();
        for (NUR_Symbol* input : io_.inputs) {
            const bool mayPair =
                isLive(input) || (isAnyCaptured && !(input->flags & NUR_SYMFLAG_VECTORIZED_OUT));
            if (isBuiltIn(input) || !mayPair) continue;
            NUR_Symbol* output = search.match(input);
            if (!output || !(isLive(input) || isCaptured(output))) continue;
            const bool isPair = isLive(input) || haveSameType(output, input);
            TZC_TRY(pairs_.push({output, isPair ? input : nullptr}));
        }
        const bool isReadBack = io_.producer->kind == NUR_SHADER_TC;
        for (NUR_Symbol* output : io_.outputs) {
            if (isLive(output) && !search.isMatched(output) && (isReadBack || isCaptured(output)))
                TZC_TRY(pairs_.push({output, nullptr}));
        }
        return TZC_OK;
    }

    // A pack of one is none.
    TZC_ERR close(const PackPair& pack) {
        if (pack.outputs.count > 1) TZC_TRY(outputs_.push(pack.outputs));
        return pack.inputs.count > 1 ? inputs_.push(pack.inputs) : TZC_OK;
    }

    // The widest first; each takes the widest that still fit.
    TZC_ERR pack() {
        Vector<Candidate> left(mm_);
        for (uint32_t width = NUR_CHANNEL_COUNT - 1; width; --width) {
            for (const Candidate& pair : pairs_) {
                if (NUR_Symbol_GetRegComponentCount(pair.output) == width) TZC_TRY(left.push(pair));
            }
        }
        while (!left.empty()) {
            PackPair pack;
            for (uint32_t i = 0; i < left.size() && pack.componentCount < NUR_CHANNEL_COUNT;) {
                if (tzcLNK_CanPackIo(left[i], pack)) {
                    pack.add(left[i]);
                    left.erase(i);
                } else {
                    ++i;
                }
            }
            TZC_TRY(close(pack));
        }
        return TZC_OK;
    }

    const Interface& io_;
    TZC_MM* mm_;
    Vector<Candidate> pairs_;
    IoPacks outputs_, inputs_;
};

}  // namespace

TZC_ERR tzcLNK_PackIoBetweenStages(const TZC_LINK_CONTEXT& context, const Interface& interface) {
    return Packer(interface, context.mm).run();
}

TZC_ERR tzc::listSharedLocations(const TZC_LINK_CONTEXT& context, Stages stages) {
    for (NUR_Shader* shader : stages) {
        for (const IoSide side : {IoSide::kInputs, IoSide::kOutputs}) {
            const TZC_ERR err = tzcLNK_CheckIoLocations(context, shader, side);
            if (err == TZC_ERR_OUT_OF_MEMORY) return err;
        }
    }
    return TZC_OK;
}

bool tzc::storesItsLastOutputs(const TZC_LINK_CONTEXT& context, Stages stages) {
    return stages.back()->clientKind == NUR_CLIENT_VK &&
           writesOutputsToMemory(stages.back(), context.hwConfig);
}

TZC_ERR tzc::packIo(const TZC_LINK_CONTEXT& context, Stages stages) {
    if (stages.front()->kind == NUR_SHADER_VERTEX) {
        TZC_TRY(tzcLNK_PackAliasedIo(context, stages.front(), IoSide::kInputs));
    }
    if (stages.back()->kind == NUR_SHADER_FRAGMENT) {
        TZC_TRY(tzcLNK_PackAliasedIo(context, stages.back(), IoSide::kOutputs));
    } else if (storesItsLastOutputs(context, stages)) {
        TZC_TRY(tzcLNK_PackAliasedIo(context, stages.back(), IoSide::kOutputs));
    }
    for (size_t i = 1; i < stages.size(); ++i) {
        TZC_TRY(packSharedLocations(context, stages[i - 1], stages[i]));
        TZC_TRY(
            forEachInterface(context, stages[i - 1], stages[i], [&](const Interface& interface) {
                return tzcLNK_PackIoBetweenStages(context, interface);
            }));
    }
    return TZC_OK;
}
