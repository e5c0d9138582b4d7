// Gives each stage the place of its code, its first constant register and its first sampler. What
// does not fit the chip is TZC_ERR_NOT_FOUND.
//
// Code lies in the instruction states, which are few, or in video memory, from where only chips
// with an instruction cache can run it:
//
//     no cache                       the states; what does not fit them is refused
//     a cache for long code          the states if all stages fit them, else video memory. A
//                                    fragment stage alone lies there in any case, unless all
//                                    stages share the states
//     a cache for all code           video memory
//
// How constants and samplers are shared out, the compiler has chosen (profile/sep/hints.cpp). The
// first stage's hints tell it: see Sharing in link.h.
#include <numeric>
#include <utility>

#include "link/hw/link.h"
#include "link/states/values.h"
#include "support/refuse.h"

using namespace tzc;

namespace {

// The slots of the stages. A compute stage is alone, and takes the first.
constexpr uint32_t kFirst = TZC_PEP_STAGE_VERTEX, kFragment = TZC_PEP_STAGE_FRAGMENT;

// Where the stages do not share their constants or samplers, only these two are held to a limit.
constexpr bool isLimitedAlone(uint32_t slot) {
    return slot == kFirst || slot == kFragment;
}

// Calls place(slot, record, profile) for the stages that are there, until one does not fit.
template <class Place>
bool fitEach(StageRecords records, Place place) {
    for (uint32_t slot = 0; slot < TZC_HW_STAGE_COUNT; ++slot) {
        if (records[slot].sep && !place(slot, records[slot], *records[slot].sep)) return false;
    }
    return true;
}

template <class Count>
uint64_t sumOf(StageRecords records, Count count) {
    uint64_t sum = 0;
    for (const TZC_HW_STAGE_RECORD& record : records) sum += record.sep ? count(*record.sep) : 0;
    return sum;
}

// What there is too little of.
struct Shortage {
    const char* stage = nullptr;  // null for all together
    uint64_t count = 0;
    uint32_t limit = 0;
    bool isBase = false;  // not the number, but where the first one lies

    // Whether the stage may have so many; notes it if not.
    bool fits(const char* name, uint64_t needed, uint32_t most) {
        if (needed > most) *this = {name, needed, most};
        return needed <= most;
    }
    bool fits(const Sep& sep, uint64_t needed, uint32_t most) {
        return fits(stageName(sep), needed, most);
    }
    bool startsWithin(const Sep& sep, uint32_t base, uint32_t most) {
        isBase = !fits(sep, base, most);
        return !isBase;
    }
    TZC_ERR refuse(const char* what) const {
        const auto shown = static_cast<uint32_t>(count);
        if (isBase) {
            return TZC_REFUSE(TZC_ERR_NOT_FOUND,
                              "the %s of the %s stage begin at %u by the chip's description, "
                              "of at most %u",
                              what, stage, shown, limit);
        }
        if (stage) {
            return TZC_REFUSE(TZC_ERR_NOT_FOUND, "the %s stage has %u %s, of at most %u", stage,
                              shown, what, limit);
        }
        return TZC_REFUSE(TZC_ERR_NOT_FOUND, "the stages have %u %s together, of at most %u", shown,
                          what, limit);
    }
};

const TZC_HW_STAGE_RECORD& firstOf(StageRecords records) {
    return *std::ranges::find_if(records, &TZC_HW_STAGE_RECORD::sep);
}

Sharing sharingOf(StageRecords records, TZC_HINT hint) {
    return static_cast<Sharing>(hintOf(*firstOf(records).sep, hint));
}

// ---- code

// Code that does not fit the states then runs from video memory, and so is no shortage.
bool hasInstCache(const ztHW_CAPS& caps) {
    return ztHW_HasFeature(&caps, TZC_HW_SEPARATE_START_END_STATES);
}

bool codeFitsStates(const ztHW_CAPS& caps, CodeLengths lengths, Shortage& shortage) {
    if (ztHW_HasFeature(&caps, TZC_HW_UNIFIED_INST_STATES)) {
        uint64_t sum = 0;
        for (const CodeLength& length : lengths) sum += length.instCount;
        return shortage.fits(nullptr, sum, caps.instStateAreaSize);
    }
    const CodeLength &first = lengths[kFirst], &fragment = lengths[kFragment];
    // A fragment stage alone runs from video memory where it can.
    if (!first.stage && hasInstCache(caps)) return false;
    return shortage.fits(first.stage, first.instCount,
                         first.isCompute ? caps.psInstLimit : caps.vsInstLimit) &&
           shortage.fits(fragment.stage, fragment.instCount, caps.psInstLimit);
}

// In all but a small area the fragment code ends at the top. For stages between vertex and fragment
// the place means nothing: link/states/primitives.cpp always puts their code into video memory.
void placeInStates(uint32_t areaSize, TZC_HW_STAGE_RECORD& record) {
    if (areaSize <= kSmallInstArea) return;
    record.placementMode =
        areaSize <= kMediumInstArea ? TZC_HW_PLACEMENT_MEDIUM_AREA : TZC_HW_PLACEMENT_LARGE_AREA;
    if (stageOf(*record.sep) != TZC_SEP_STAGE_VS && !isCompute(*record.sep)) {
        record.instStart = areaSize - record.sep->instCount;
    }
}

bool placeCode(const ztHW_CAPS& caps, StageRecords records, Shortage& shortage) {
    CodeLength lengths[TZC_HW_STAGE_COUNT] = {};
    for (uint32_t slot = 0; slot < TZC_HW_STAGE_COUNT; ++slot) {
        if (const Sep* sep = records[slot].sep)
            lengths[slot] = {stageName(*sep), sep->instCount, isCompute(*sep)};
    }
    const bool hasCache = hasInstCache(caps);
    // With both features all code runs from video memory, however short it is.
    const bool isInStates = !(hasCache && ztHW_HasFeature(&caps, TZC_HW_LAST_INST_STATE)) &&
                            codeFitsStates(caps, lengths, shortage);
    return fitEach(records, [&](uint32_t, TZC_HW_STAGE_RECORD& record, const Sep&) {
        if (isInStates) {
            placeInStates(caps.instStateAreaSize, record);
        } else {
            record.placementMode = TZC_HW_PLACEMENT_VIDEO_MEMORY;
        }
        return isInStates || hasCache;
    });
}

// ---- constants

uint32_t constantsOf(const Sep& sep) {
    return sep.constMapping.hwConstRegCount;
}

// False when the stage has constants and the record no room for the base.
bool setConstantBase(TZC_HW_STAGE_RECORD& record, uint32_t base, Shortage& shortage) {
    constexpr uint32_t kMaxBase = 511;  // the highest that the chip takes
    record.constBaseState = 1;
    record.constRegBase = base;
    return !constantsOf(*record.sep) || shortage.startsWithin(*record.sep, base, kMaxBase);
}

bool placeConstants(const ztHW_CAPS& caps, StageRecords records, Shortage& shortage) {
    const uint32_t* partitions = caps.stageConstRegCount;
    const bool isShared = ztHW_HasFeature(&caps, TZC_HW_UNIFIED_CONST_REGS);
    const Sharing sharing = sharingOf(records, TZC_HINT_allocCrByUnifiedMode);
    uint32_t next = 0;
    return fitEach(records, [&](uint32_t slot, TZC_HW_STAGE_RECORD& record, const Sep& sep) {
        // Compute has no partition of its own.
        const uint32_t partition = isCompute(sep) ? kFragment : slot;
        const auto fitsPartition = [&] {
            return shortage.fits(sep, constantsOf(sep), partitions[partition]);
        };
        if (!isShared) return !isLimitedAlone(slot) || fitsPartition();
        switch (sharing) {
            case kOwnParts:
                return fitsPartition() &&
                       setConstantBase(record,
                                       std::accumulate(partitions, partitions + partition, 0u),
                                       shortage);
            case kOneByOne:
            case kFragmentAtTop: {
                const bool isAtTop = sharing == kFragmentAtTop &&
                                     stageOf(sep) == TZC_SEP_STAGE_PS &&
                                     &record != &firstOf(records);
                const uint32_t base = std::exchange(next, next + constantsOf(sep));
                return shortage.fits(nullptr, sumOf(records, constantsOf), caps.constRegCount) &&
                       setConstantBase(record,
                                       isAtTop ? caps.constRegCount - constantsOf(sep) : base,
                                       shortage);
            }
            case kAllFromZero:
                // The stages were given their registers together (codegen/uniforms/unified.cpp), so
                // their code counts from the first one of all.
                return setConstantBase(record, 0, shortage);
            default:  // kFragmentFromZero is for samplers alone
                return true;
        }
    });
}

// ---- samplers

uint32_t samplersOf(const Sep& sep) {
    return sep.samplerMapping.samplerCount;
}

// The stage's part of the slots is where stageSamplerCount puts it, however many the chip has.
void warnOfHighSlot(const ztHW_CAPS& caps, const Sep& sep) {
    const auto last = static_cast<uint32_t>(sep.samplerMapping.maxHwSamplerSlot);
    if (!samplersOf(sep) || last < caps.samplerCount) return;
    TZC_WARN(TZC_ERR_NOT_FOUND,
             "a texture of the %s stage lies in slot %u by the stageSamplerCount of the chip's "
             "description, and by its samplerCount there are %u slots",
             stageName(sep), last, caps.samplerCount);
}

bool placeSamplers(const ztHW_CAPS& caps, StageRecords records, Shortage& shortage) {
    if (!shortage.fits(nullptr, sumOf(records, samplersOf), caps.samplerCount)) return false;
    const bool isShared = ztHW_HasFeature(&caps, TZC_HW_UNIFIED_SAMPLERS);
    const bool hasBases = ztHW_HasFeature(&caps, TZC_HW_SAMPLER_BASE_STATES);
    const Sharing sharing =
        isShared ? sharingOf(records, TZC_HINT_allocSrByUnifiedMode) : kOwnParts;
    uint32_t bottom = 0, top = caps.samplerCount;
    return fitEach(records, [&](uint32_t slot, TZC_HW_STAGE_RECORD& record, const Sep& sep) {
        const uint32_t count = samplersOf(sep);
        if (!hasBases) warnOfHighSlot(caps, sep);
        const uint32_t partition = isCompute(sep) ? uint32_t{TZC_PEP_STAGE_COMPUTE} : slot;
        const auto startAt = [&](uint32_t base) {
            constexpr uint32_t kMaxBase = 127;  // the highest that the chip takes
            record.samplerBaseState = isShared;
            record.samplerBase = base;
            return !count || shortage.startsWithin(sep, base, kMaxBase);
        };
        switch (sharing) {
            case kOwnParts:
                if (!isShared && !isLimitedAlone(slot)) return true;
                return shortage.fits(sep, count, caps.stageSamplerCount[partition]) &&
                       startAt(caps.stageSamplerBase[partition]);
            case kOneByOne:
                return shortage.fits(sep, count, caps.maxStageSamplers) &&
                       startAt(hasBases ? std::exchange(bottom, bottom + count) : 0);
            case kFragmentFromZero:
                return shortage.fits(sep, count, caps.maxStageSamplers) &&
                       startAt(hasBases && isGeometryPipe(sep) ? top -= count : 0);
            case kAllFromZero:
                return startAt(0);
            default:  // kFragmentAtTop is for constants alone
                return true;
        }
    });
}

}  // namespace

TZC_ERR tzc::placeResources(const ztHW_CAPS& caps, StageRecords records) {
    Shortage shortage;
    const char* what = !placeCode(caps, records, shortage)        ? "instructions"
                       : !placeConstants(caps, records, shortage) ? "constant registers"
                       : !placeSamplers(caps, records, shortage)  ? "textures"
                                                                  : nullptr;
    return what ? shortage.refuse(what) : TZC_OK;
}

bool tzc::hasPlaceFor(const ztHW_CAPS& caps, CodeLengths lengths) {
    Shortage shortage;
    return hasInstCache(caps) || codeFitsStates(caps, lengths, shortage);
}

TZC_ERR tzc::refuseLongCode(const ztHW_CAPS& caps, CodeLengths lengths) {
    Shortage shortage;
    return hasInstCache(caps) || codeFitsStates(caps, lengths, shortage)
               ? TZC_OK
               : shortage.refuse("instructions");
}
