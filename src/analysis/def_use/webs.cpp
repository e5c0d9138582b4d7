// Webs: definitions and usages that must live in one register. These belong together:
//   - what reaches one usage,
//   - what one instruction writes, in all channels and registers,
//   - what is tied (Tie, below), though no usage and no instruction connects it.
//
// _tzcDU_BuildAllWebs() makes them from the whole code. From then on _tzcDU_BuildWeb() keeps them
// up, whenever a usage is linked with definitions.
#include "analysis/def_use/internal.h"
#include "analysis/def_use/joints.h"
#include "nur/shader/debugged.h"
#include "support/memory.h"
#include "support/try.h"
#include "tzc/compile.h"
#include "tzc/nur/symbol.h"

using namespace tzc;

// ---- what belongs together though no usage connects it

namespace {

// The ways in which definitions of a register can be tied. One may be tied to some of them in one
// way and to others in another.
enum class Tie {
    Output,      // the chip wants all values of an output in one register
    SampleMask,  // its register comes with bits of the chip, and what is written joins them
    Debugged,    // a debugger looks for all values in one place
    ByNumber,    // NUR_Inst::tie
};
constexpr Tie kAllTies[] = {Tie::Output, Tie::SampleMask, Tie::Debugged, Tie::ByNumber};
constexpr uint32_t kNotTied = UINT32_MAX;  // as in NUR_Inst::tie

// The feature is named after the other thing that these chips do differently.
bool keepsOutputsTogether(const NUR_Shader* shader) {
    const TZC_COMPILE_PARAM* param = shader->compileParam;
    return param && param->systemContext && param->systemContext->hwConfig &&
           tzcHW_HasFeature(param->systemContext->hwConfig, TZC_HW_NO_GS_OUTPUT_MEM_OFFSETS);
}

// The definitions of a register that get the same number are tied.
uint32_t tieNumber(const NUR_Shader* shader, const TZC_DU_DEF* def, Tie tie) {
    const auto oneFor = [](bool isTied) { return isTied ? 0 : kNotTied; };
    switch (tie) {
        case Tie::Output:
            return oneFor(def->flags & TZC_DEF_OUTPUT && keepsOutputsTogether(shader));
        case Tie::SampleMask:
            return oneFor(def->flags & TZC_DEF_SAMPLE_MASK);
        case Tie::Debugged:
            return oneFor(isDebugged(shader, def->reg));
        case Tie::ByNumber:
            return def->flags & TZC_DEF_TIED ? def->inst->tie : kNotTied;
    }
    return kNotTied;
}

// The newest definition that is tied to the given one in this way and for which isWanted(index)
// holds; NUR_NONE when there is none.
template <class IsWanted>
uint32_t findTied(const TZC_DU_INFO* du, const TZC_DU_DEF* def, Tie tie, IsWanted isWanted) {
    const NUR_Shader* shader = du->reachingDefs.dfa.callGraph->shader;
    const uint32_t number = tieNumber(shader, def, tie);
    if (number == kNotTied) return NUR_NONE;
    const auto defs = defsOfReg(du, def->reg);
    for (auto other = defs.begin(); other != defs.end(); ++other) {
        if (isWanted(other.index()) && tieNumber(shader, *other, tie) == number)
            return other.index();
    }
    return NUR_NONE;
}

// The registers that the definition's instruction writes. A pseudo instruction stands for another
// one in each register.
RegRange regsOfInst(const TZC_DU_DEF* def) {
    if (!(def->flags & TZC_DEF_ONE_OF_SEVERAL)) return {def->reg, 1};
    const DefRange range = defRangeOf(def->inst);
    return {range.first, range.count};
}

// Mates are the definitions by one instruction, in the order of registers and then channels. Finds
// the first from a register channel on; NUR_NONE when there is none.
uint32_t findMate(const TZC_DU_INFO* du, const TZC_DU_DEF* def, const RegRange& regs, uint32_t reg,
                  uint32_t channel) {
    for (; reg < regs.first + regs.count; ++reg, channel = 0) {
        for (; channel < NUR_CHANNEL_COUNT; ++channel) {
            if (!nurEnableHas(def->channelMask, channel)) continue;
            const uint32_t index = findDef(du, def->inst, reg, channel);
            if (index != NUR_NONE) return index;
        }
    }
    return NUR_NONE;
}

}  // namespace

// ---- joining

namespace {

void join(TZC_DU_INFO* du, uint32_t webIndex, TZC_DU_DEF* def, uint32_t index) {
    TZC_DU_WEB* web = webAt(du, webIndex);
    def->web = webIndex;
    def->nextInWeb = web->firstDef;
    web->firstDef = index;
    ++web->defCount;
    web->channelMask |= 1 << def->channel;
}

void join(TZC_DU_INFO* du, uint32_t webIndex, TZC_DU_USAGE* usage, uint32_t index) {
    TZC_DU_WEB* web = webAt(du, webIndex);
    usage->web = webIndex;
    usage->nextInWeb = web->firstUsage;
    web->firstUsage = index;
}

// Puts a definition or usage into the web. If it is in another one already, the two webs become
// one.
template <class Entry>
void joinOrMerge(TZC_DU_INFO* du, uint32_t webIndex, Entry* entry, uint32_t index) {
    if (entry->web == NUR_NONE) {
        join(du, webIndex, entry, index);
    } else if (entry->web != webIndex) {
        _tzcDU_MergeWebs(du, webIndex, entry->web);
    }
}

TZC_ERR makeWeb(TZC_DU_INFO* du, uint32_t* outWeb) {
    const TZC_DU_WEB web = {.firstDef = NUR_NONE, .firstUsage = NUR_NONE};
    *outWeb = tzcBT_AddEntry(&du->webTable, &web);
    return *outWeb == kNoEntry ? TZC_ERR_OUT_OF_MEMORY : TZC_OK;
}

}  // namespace

extern "C" void _tzcDU_MergeWebs(TZC_DU_INFO* du, uint32_t keptWeb, uint32_t absorbedWeb) {
    TZC_DU_WEB* absorbed = webAt(du, absorbedWeb);
    // join() changes the links that the loops follow, which DuChain has read by then.
    const auto defs = defsOf(du, absorbed);
    for (auto def = defs.begin(); def != defs.end(); ++def) join(du, keptWeb, *def, def.index());
    const auto usages = usagesOf(du, absorbed);
    for (auto usage = usages.begin(); usage != usages.end(); ++usage) {
        join(du, keptWeb, *usage, usage.index());
    }
    *absorbed = {.firstDef = NUR_NONE, .firstUsage = NUR_NONE};
}

void tzcDU_MergeWebs(TZC_DU_INFO* du, uint32_t keptWeb, uint32_t absorbedWeb) {
    if (du->isWebsBuilt && keptWeb != absorbedWeb) _tzcDU_MergeWebs(du, keptWeb, absorbedWeb);
}

// ---- upkeep
//
// A usage has been linked with definitions, the seeds. What shares a web when all webs are built
// anew must share one here too, but for joints: nobody makes one while there are webs. A web never
// breaks up, so it may also hold what has lost its link to the rest.

// A web that a seed is in already, or else one of their usages. All others will merge with it.
static uint32_t webOfSeeds(const TZC_DU_INFO* du, std::span<const uint32_t> seeds) {
    for (const uint32_t index : seeds) {
        const TZC_DU_DEF* def = defAt(du, index);
        if (def->web != NUR_NONE) return def->web;
    }
    for (const uint32_t index : seeds) {
        for (const TZC_DU_USAGE* usage : usagesOf(du, defAt(du, index))) {
            if (usage->web != NUR_NONE) return usage->web;
        }
    }
    return NUR_NONE;
}

// Adds the seeds' mates, and sorts them all.
static TZC_ERR addMates(const TZC_DU_INFO* du, Vector<uint32_t>& seeds) {
    const NUR_Inst* previous = nullptr;
    for (uint32_t i = 0, count = seeds.size(); i < count; ++i) {
        const TZC_DU_DEF* def = defAt(du, seeds[i]);
        // The seed before has brought the same mates, unless they are a pseudo instruction's.
        if (std::exchange(previous, def->inst) == def->inst && isRealInst(def->inst)) continue;
        const RegRange regs = regsOfInst(def);
        uint32_t mate = findMate(du, def, regs, regs.first, 0);
        while (mate != NUR_NONE) {
            TZC_TRY(seeds.push(mate));
            const TZC_DU_DEF* last = defAt(du, mate);
            mate = findMate(du, def, regs, last->reg, last->channel + 1);
        }
    }
    std::ranges::sort(seeds);
    seeds.truncate(static_cast<uint32_t>(std::unique(seeds.begin(), seeds.end()) - seeds.begin()));
    return TZC_OK;
}

// Joins the web with that of the definitions that this one is tied to, and returns the one that is
// kept. All that are tied in the same way share a web, so that the newest of them leads to it.
static uint32_t mergeWithTied(TZC_DU_INFO* du, const TZC_DU_DEF* def, uint32_t webIndex) {
    for (const Tie tie : kAllTies) {
        const uint32_t tied = findTied(du, def, tie, [&](uint32_t other) {
            return defAt(du, other)->web != NUR_NONE && defAt(du, other)->web != webIndex;
        });
        if (tied == NUR_NONE) continue;
        const uint32_t absorbed = std::exchange(webIndex, defAt(du, tied)->web);
        _tzcDU_MergeWebs(du, webIndex, absorbed);
    }
    return webIndex;
}

TZC_ERR _tzcDU_BuildWeb(TZC_DU_INFO* du, Vector<uint32_t>& seeds) {
    if (seeds.empty()) return TZC_OK;
    TZC_TRY(addMates(du, seeds));
    uint32_t webIndex = webOfSeeds(du, seeds);
    if (webIndex == NUR_NONE) {
        TZC_TRY(makeWeb(du, &webIndex));
    }
    for (const uint32_t index : seeds) {
        TZC_DU_DEF* def = defAt(du, index);
        const bool isNew = def->web == NUR_NONE;
        joinOrMerge(du, webIndex, def, index);
        for (auto usage = usagesOf(du, def); usage != usage.end(); ++usage)
            joinOrMerge(du, webIndex, *usage, usage.index());
        // One that had a web has brought what it is tied to along with that.
        if (isNew) webIndex = mergeWithTied(du, def, webIndex);
    }
    return TZC_OK;
}

// ---- all webs

namespace {

// Disjoint sets of definitions (union-find). Each definition has a link to a lower one of its set,
// and the lowest to itself. The links lie apart from the definitions, so that they fit the cache.
class DefSets {
  public:
    explicit DefSets(std::span<uint32_t> lower) : lower_(lower) {
        for (uint32_t i = 0; i < lower.size(); ++i) lower[i] = i;
    }
    uint32_t lowestOf(uint32_t index) const {
        while (lower_[index] != index) index = lower_[index] = lower_[lower_[index]];
        return index;
    }
    void unite(uint32_t a, uint32_t b) const {
        a = lowestOf(a);
        b = lowestOf(b);
        lower_[std::max(a, b)] = std::min(a, b);
    }
    // Most of the definitions have a link to the same one already.
    void unite(std::span<const uint32_t> defs) const {
        uint32_t lowest = lowestOf(defs.back());
        for (const uint32_t def : defs) {
            if (lower_[def] == lowest) continue;
            unite(def, lowest);
            lowest = lower_[def] = lowestOf(lowest);
        }
    }

  private:
    std::span<uint32_t> lower_;
};

// Each definition is united with its next mate, and with the newest other one that it is tied to in
// each way. Link by link, that connects them all.
void uniteDefs(const TZC_DU_INFO* du, const DefSets& sets) {
    for (uint32_t index = 0; index < usageCount(du); ++index) {
        const auto defs = defIndexesOf(usageAt(du, index));
        if (defs.size() > 1) sets.unite(defs);
    }
    for (uint32_t index = 0; index < defCount(du); ++index) {
        const TZC_DU_DEF* def = defAt(du, index);
        if (!def->inst) continue;
        const uint32_t mate = findMate(du, def, regsOfInst(def), def->reg, def->channel + 1);
        if (mate != NUR_NONE) sets.unite(index, mate);
        // A joint makes no code (joints.h), so what it reads must lie where it writes. All that it
        // reads is united by its usage.
        if (def->flags & TZC_DEF_TIED && isJoint(def->inst)) {
            const auto joined = defsReaching(du, def->inst, def->inst->src[0]);
            if (!joined.empty()) sets.unite(index, joined[0]);
        }
        const auto isOther = [index](uint32_t other) { return other != index; };
        for (const Tie tie : kAllTies) {
            const uint32_t tied = findTied(du, def, tie, isOther);
            if (tied != NUR_NONE) sets.unite(index, tied);
        }
    }
}

TZC_ERR makeWebs(TZC_DU_INFO* du, const DefSets& sets) {
    for (uint32_t index = 0; index < defCount(du); ++index) {
        TZC_DU_DEF* def = defAt(du, index);
        if (!def->inst) continue;
        const uint32_t lowest = sets.lowestOf(index);
        uint32_t web = defAt(du, lowest)->web;
        if (lowest == index) {
            TZC_TRY(makeWeb(du, &web));
        }
        join(du, web, def, index);
    }
    for (uint32_t index = 0; index < usageCount(du); ++index) {
        TZC_DU_USAGE* usage = usageAt(du, index);
        const auto defs = defIndexesOf(usage);
        if (!defs.empty()) join(du, defAt(du, defs[0])->web, usage, index);
    }
    return TZC_OK;
}

}  // namespace

TZC_ERR _tzcDU_BuildAllWebs(TZC_MM* mm, TZC_DU_INFO* du) {
    const uint32_t count = defCount(du);
    TZC_TRY(initDuTable(&du->webTable, &du->pool.mm, sizeof(TZC_DU_WEB)));
    du->isWebsBuilt = 1;
    auto* lower = allocArray<uint32_t>(mm, std::max(count, 1u));
    if (!lower) return TZC_ERR_OUT_OF_MEMORY;
    const DefSets sets({lower, count});
    uniteDefs(du, sets);
    const TZC_ERR err = makeWebs(du, sets);
    tzcMM_Free(mm, lower);
    return err;
}

void _tzcDU_DestroyWebs(TZC_DU_INFO* du, uint32_t whole) {
    if (!du->isWebsBuilt) return;
    for (uint32_t index = 0; !whole && index < defCount(du); ++index) {
        defAt(du, index)->web = defAt(du, index)->nextInWeb = NUR_NONE;
    }
    for (uint32_t index = 0; !whole && index < usageCount(du); ++index) {
        usageAt(du, index)->web = usageAt(du, index)->nextInWeb = NUR_NONE;
    }
    tzcBT_Finalize(&du->webTable);
    du->isWebsBuilt = 0;
}

TZC_ERR tzcNUR_BuildWebs(TZC_CALL_GRAPH* callGraph, TZC_DU_INFO* du, uint32_t rebuild) {
    if (du->isWebsBuilt) {
        if (!rebuild) return TZC_OK;
        _tzcDU_DestroyWebs(du, /*whole=*/0);
    }
    const TZC_ERR err = _tzcDU_BuildAllWebs(callGraph->analysisMM, du);
    if (err) _tzcDU_DestroyWebs(du, /*whole=*/0);
    return err;
}

TZC_ERR tzcNUR_DestroyWebs(TZC_DU_INFO* du) {
    _tzcDU_DestroyWebs(du, /*whole=*/0);
    return TZC_OK;
}
