// The local and private memory of a kernel begins with anything. Its address goes from a uniform
// through temps, so who writes there is known by where each temp may lead:
//
//     MUL   u9.x, #group_id.x, 256u
//     ADD   u9.x, u9.x, #local         the entry part: u9.x leads to #local
//     ADD   u10.x, u9.x, u7.x          the body: so does u10.x
//     LOAD  u11.x, u10.x, 0u           reads there, and no STORE does anything there
#include "legacy/link/handed_over/checks.h"
#include "legacy/shader/temps.h"

namespace tzc::tree {
namespace {

class OwnMemories {
  public:
    explicit OwnMemories(const ztSHADER* shader) : shader_(shader) {}

    ztSTATUS find() {
        for (const ztUNIFORM* uniform : uniformsOf(shader_)) {
            const uint32_t kind = sl::kindOf(uniform);
            const bool isOwn = kind == ztUNIFORM_KIND_LOCAL_ADDRESS ||
                               kind == ztUNIFORM_KIND_PRIVATE_ADDRESS ||
                               kind == ztUNIFORM_KIND_KERNEL_ARG_LOCAL;
            if (isOwn && count_ < std::size(memories_)) memories_[count_++] = uniform;
        }
        if (!count_) return ztSTATUS_OK;
        TZC_TRY(leadsTo_.grow(4 * shader_->tempRegCount));
        while (followTemps()) {
        }
        return ztSTATUS_OK;
    }

    const ztUNIFORM* unwritten() const {
        uint32_t read = 0, written = escaped_;
        const Inst* last = nullptr;
        for (const Inst& inst : codeOf(shader_)) {
            const bool isAtomic = sl::hasFlag(inst, sl::kAtomic);
            // The LOAD in front of an atomic operation may name the place for it.
            const bool isGroup = isAtomic && last && last->opcode == ztSL_LOAD &&
                                 last->target.index == sl::sourceOf(inst, 0).number();
            const uint32_t reached =
                whereSourcesLead(inst, 0) | (isGroup ? whereSourcesLead(*last, 0) : 0);
            const bool isCounter = inst.opcode == ztSL_ATOMADD || inst.opcode == ztSL_ATOMSUB;
            if (sl::hasFlag(inst, sl::kWritesMemory) && !isCounter) written |= reached;
            if (sl::hasFlag(inst, sl::kReadsMemory)) read |= reached;
            if (inst.opcode == ztSL_CALL) written |= givenAway(inst);
            last = &inst;
        }
        const uint32_t unwritten = read & ~written;
        return unwritten ? memories_[std::countr_zero(unwritten)] : nullptr;
    }

  private:
    // Masks of memories.
    uint32_t whereLeads(uint32_t temp, uint32_t component) const {
        const uint32_t place = 4 * temp + component;
        return place < leadsTo_.size() ? leadsTo_[place] : 0;
    }
    uint32_t whereSourcesLead(const Inst& inst, uint32_t position) const {
        uint32_t found = 0;
        for (const uint32_t which : {0u, 1u}) {
            const Source source = sl::sourceOf(inst, which);
            if (source.isTemp())
                found |= whereLeads(source.number() + source.offset(),
                                    sl::componentAt(source.swizzle, position));
            if (!source.isUniform()) continue;
            const ztUNIFORM* uniform = sl::uniformByNumber(shader_, source.number());
            for (uint32_t i = 0; i < count_; ++i)
                if (memories_[i] == uniform) found |= 1u << i;
        }
        return found;
    }

    // Whether any temp turned out to lead further. An address that is stored, or lies in an array,
    // may be anywhere.
    bool followTemps() {
        bool isNew = false;
        for (const Inst& inst : codeOf(shader_)) {
            const bool isLoaded = sl::hasFlag(inst, sl::kReadsMemory);
            for (const sl::TempUse& use : sl::tempsOf(inst)) {
                const bool isStored = sl::hasFlag(inst, sl::kWritesMemory) &&
                                      (use.place == sl::Place::Target || isStoredSource(inst, use));
                for (uint32_t component = 0; component < 4; ++component) {
                    if (!(use.components >> component & 1)) continue;
                    const uint32_t held = whereLeads(use.temp + use.offset, component);
                    if (isStored && use.isRead()) escaped_ |= held;
                    if (!use.isWritten() || isLoaded) continue;
                    const uint32_t found = whereSourcesLead(inst, component);
                    if (use.isIndexed || use.count > 1) escaped_ |= found;
                    const uint32_t place = 4 * (use.temp + use.offset) + component;
                    if (!(found & ~held) || place >= leadsTo_.size()) continue;
                    leadsTo_[place] |= found;
                    isNew = true;
                }
            }
        }
        return isNew;
    }

    static bool isStoredSource(const Inst& inst, const sl::TempUse& use) {
        return use.place == sl::Place::Source1 && inst.opcode != ztSL_STORE;
    }

    // What a function gets whose code is not here.
    uint32_t givenAway(const Inst& call) const {
        const ztFUNCTION* callee = calleeOf(shader_, call);
        if (callee && callee->codeLength) return 0;
        if (!callee) return ~0u;
        uint32_t given = 0;
        for (const ztFUNCTION_ARGUMENT& argument : argumentsOf(callee))
            for (uint32_t component = 0; component < 4; ++component)
                given |= whereLeads(argument.temp, component);
        return given;
    }

    const ztSHADER* shader_;
    const ztUNIFORM* memories_[32] = {};
    uint32_t count_ = 0;
    uint32_t escaped_ = 0;
    sl::Scratch<uint32_t> leadsTo_;  // by temp and component
};

}  // namespace

ztSTATUS warnOfUnwrittenMemory(const ztSHADER* shader) {
    if (shader->type != ztSHADER_TYPE_CL) return ztSTATUS_OK;
    OwnMemories memories(shader);
    TZC_TRY(memories.find());
    if (const ztUNIFORM* memory = memories.unwritten())
        TZC_WARN(ztSTATUS_INVALID_DATA,
                 "the kernel reads the memory of '%s', to which nothing writes before",
                 memory->name);
    return ztSTATUS_OK;
}

}  // namespace tzc::tree
