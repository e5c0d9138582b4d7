// Each register or slot in memory holds what was last put there. So it has a value of the source
// from the instruction on that gives it, through all copies, until something else overwrites it.
#include "codegen/debug/held_values.h"

#include "codegen/debug_values.h"
#include "codegen/uniforms/allocator.h"
#include "nur/code/opcode_classes.h"
#include "nur/symbol/builtin_names.h"
#include "opt/common/code.h"

using namespace tzc;

namespace {

constexpr uint32_t kSlotSize = 16;

bool isSlotAccess(const NUR_Inst* inst) {
    return inst->opcode == NUR_OP_LOAD_S || inst->opcode == NUR_OP_STORE_S;
}

uint32_t regCountOf(const NUR_Symbol* symbol) {
    const NUR_Symbol* variable = symbol->kind == NUR_SYM_VIRREG ? variableOf(symbol) : symbol;
    if (!variable || variable->kind != NUR_SYM_VARIABLE) return 1;
    return std::max(variable->endVirReg, variable->firstVirReg + 1) - variable->firstVirReg;
}

// Then an index may come on top of a column's number.
bool holdsMatrices(const NUR_Symbol* variable) {
    uint32_t typeId = variable->typeId;
    if (isBuiltinType(typeId)) return false;
    while (!isBuiltinType(typeId) && typeId != NUR_NONE)
        typeId = typeAt(shaderOf(variable), typeId)->baseTypeId;
    return typeId == NUR_NONE || builtinType(typeId).kind == NUR_TYPEKIND_MATRIX;
}

// Whether it leaves what was there when a condition does not hold.
bool mayKeepOld(const NUR_Inst* inst) {
    return NUR_Inst_IsPartialDestWrite(inst) || inst->opcode == NUR_OP_SELECT ||
           inst->opcode == NUR_OP_CSELECT;
}

// The instruction right in front whose result the store puts into its slot in memory, or null.
const NUR_Inst* makerOfStored(const NUR_Inst* inst) {
    if (inst->opcode != NUR_OP_STORE_S || isIndexedSlot(inst)) return nullptr;
    const NUR_Inst* maker = inst->prev;
    return maker && !isSlotAccess(maker) && namesRegister(maker->dest) &&
                   maker->dest->hwRegister == inst->src[2]->hwRegister
               ? maker
               : nullptr;
}

bool isPlainRegister(const NUR_Operand* source) {
    return namesRegister(source) && source->flags & NUR_OPNDFLAG_HAS_HW_REG && !source->modifier &&
           !source->leftShift && !hasRunTimeIndex(source) &&
           source->hwRegister < NUR_HWREG_FIRST_SPECIAL;
}

// The register that the instruction copies as it is, or null.
const NUR_Operand* copiedBy(const NUR_Inst* inst) {
    const NUR_Operand* source = inst->opcode == NUR_OP_MOV ? inst->src[0] : onlySummandOf(inst);
    const bool isSame = source && !inst->isPacked && !inst->dest->modifier;
    return isSame && isPlainRegister(source) ? source : nullptr;
}

bool isPlainCopy(const NUR_Inst* inst) {
    return copiedBy(inst);
}

// By its component, as the places of registers come first.
uint32_t placeOf(const NUR_Operand* operand, uint32_t channel) {
    return NUR_CHANNEL_COUNT * operand->hwRegister +
           ((channel + operand->hwChannel) & (NUR_CHANNEL_COUNT - 1));
}

// The register from which the channel comes as it is. In v[i] = x the others keep what they have,
// and when a loop's rounds lie one after another, i is known.
const NUR_Operand* copiedBy(const NUR_Inst* inst, uint32_t channel) {
    if (const NUR_Operand* source = copiedBy(inst)) return source;
    const NUR_Operand* source = chosenFor(inst, channel);
    return source && source == inst->src[2] && isPlainRegister(source) ? source : nullptr;
}

bool copiesUniform(const NUR_Inst* inst) {
    if (inst->opcode != NUR_OP_MOV || inst->isPacked) return false;
    const NUR_Operand* source = inst->src[0];
    return isUniform(source) && !isModifiedOrShifted(source) && !inst->dest->modifier &&
           !hasRunTimeIndex(source);
}

bool readsVertex(const NUR_Inst* inst) {
    return inst->opcode == NUR_OP_LOAD_ATTR && readsSameVertex(inst);
}

// Where these have one name for what they load, it is the same vertex's, whatever holds its number,
// or the same word of memory.
bool loadSame(const NUR_Inst* inst, const NUR_Inst* other) {
    return other && inst->opcode == other->opcode &&
           (inst->opcode == NUR_OP_LOAD_ATTR || inst->opcode == NUR_OP_LOAD);
}

bool givesLiteral(const NUR_Inst* inst) {
    if (inst->opcode != NUR_OP_MOV || inst->isPacked || inst->dest->modifier) return false;
    const uint32_t last = std::bit_width(inst->dest->swizzle + 0u) - 1;
    return literalIn(functionOf(inst)->shader, inst->src[0], last) != NUR_NONE;
}

// The input whose bit the instruction turns into the boolean that the source reads, or null.
const NUR_Symbol* flagReadBy(const NUR_Inst* inst) {
    if (inst->opcode != NUR_OP_F2I || !namesRegister(inst->src[0])) return nullptr;
    const NUR_Symbol* input = variableOf(inst->src[0]->symbol);
    return input && isFlagInput(input) ? input : nullptr;
}

bool readsConstant(const NUR_Inst* inst) {
    return copiesUniform(inst) || readsVertex(inst) || flagReadBy(inst) || givesLiteral(inst);
}

// The lines that may have assigned to each component last. When one of them is none that the source
// allows, a pass has taken an assignment away.
class LastLines : public AnyValue {
  public:
    using Assignment = Assignments::Assignment;

    LastLines(const DebugValues& values, const ValueNames& names, Assignments& assignments,
              TZC_MM* mm)
        : values_(values),
          names_(names),
          assignments_(assignments),
          calls_(names),
          begins_(mm),
          before_(mm) {}

    TZC_ERR prepare(const NUR_Shader* shader, TZC_MM* mm) {
        TZC_TRY(before_.resize(assignments_.count()));
        Set<uint32_t> calls(mm);
        const NUR_Inst* start = nullptr;
        for (const NUR_Inst* inst : AllInsts(shader)) {
            if (Assignments::isStart(inst)) start = inst;
            uint32_t call = 0;
            for (uint32_t copy = names_.copyOf(inst); copy; copy = names_.copyAt(copy).outer)
                if (names_.copyAt(copy).callee && !isOfKernel(values_, names_.copyAt(copy)))
                    call = copy;
            if (!call || calls.contains(call)) continue;
            TZC_TRY(calls.set(call));
            TZC_TRY(begins_.set(start));
        }
        return TZC_OK;
    }
    void begin(Origins* state) const {
        for (const auto& [reg, number] : values_.regs)
            for (uint32_t i = 0; i < NUR_CHANNEL_COUNT && values_.isInput[number]; ++i)
                state[NUR_CHANNEL_COUNT * number + i] =
                    originOf({NUR_CHANNEL_COUNT * number + i, DebugValues::kGiven, 0});
    }
    void arrive(const NUR_Inst* inst, Origins* state) {
        // What a line has given in front of a call's first code is from another round of a loop.
        for (uint32_t i = 0; i < assignments_.count() && begins_.contains(inst); ++i)
            state[i] &= ~kAhead;
        std::ranges::fill(before_, Before::kAsNow);
        assignments_.passLost(inst, false, [&](const Assignment& lost) {
            Before& before = before_[lost.component];
            const bool isOwn = lost.part.location == inst->sourceLocation;
            if (!isOwn && inst->opcode != NUR_OP_JMP)
                before = Before::kAsNow;
            else if (!isOwn && !isToCome(inst, lost))
                before = Before::kOther;
            else if (before == Before::kAsNow)
                before = isTrue(inst, lost.component, state) ? Before::kTrue : Before::kOther;
            lose(lost, state);
        });
    }
    // The same of what it had before the instruction's own line has lost an assignment to it, right
    // in front of the instruction, or a jump what is yet to come in the source.
    bool wasTrue(uint32_t component) const { return before_[component] == Before::kTrue; }
    void depart(const NUR_Inst* inst, Origins* state) { lose(inst, true, state); }
    void apply(const NUR_Inst* inst, Origins* state) {
        const bool isAhead = calls_.isInFront(inst);
        assignments_.passWritten(inst, [&](const Assignment& assignment, uint32_t) {
            assign(assignment, assignment.isCertain, state);
            if (isAhead && !isKept(assignment)) state[assignment.component] |= kAhead;
        });
    }
    bool changesOnWay(const NUR_Inst* jump) const { return assignments_.hasLostOnWay(jump); }
    void turn(const NUR_Inst* jump, Origins* state) const {
        assignments_.forEachOnWay(jump,
                                  [&](const Assignment& assignment) { lose(assignment, state); });
    }
    // Whether what the component has got last is what the source says.
    bool isTrue(const NUR_Inst* inst, uint32_t component, const Origins* state) const {
        const uint32_t line = inst->sourceLocation;
        const Origins origins = state[component];
        return values_.isTrue(component, line, origins) &&
               !isAheadOfCall(values_, names_, inst, component, origins);
    }

  private:
    // A jump to code that is gone has lost what that assigned. Its own line never finds that.
    bool isToCome(const NUR_Inst* jump, const Assignment& lost) const {
        const Origins* allowed = values_.known.find({lost.component, jump->sourceLocation});
        const Origins origin = originOf(lost.mayBeFrom ? lost.asSure() : lost);
        return allowed && origin != kUnknown && !(*allowed & origin);
    }
    void lose(const NUR_Inst* inst, bool isBehind, Origins* state) {
        assignments_.passLost(inst, isBehind,
                              [&](const Assignment& assignment) { lose(assignment, state); });
    }
    void lose(const Assignment& assignment, Origins* state) const {
        const bool isCertain = !assignment.mayBeFrom;
        assign(isCertain ? assignment : assignment.asSure(), isCertain, state);
    }
    // Whether x = x has been there or not makes no difference.
    void assign(const Assignment& assignment, bool isCertain, Origins* state) const {
        Origins& origins = state[assignment.component];
        const Origins origin = originOf(assignment);
        const bool isOwn = assignment.copied == assignment.component;
        if (!isKept(assignment) && (assignment.location || !isOwn))
            mark(origins, origin, isCertain && origin != kUnknown);
    }
    bool isKept(const Assignment& assignment) const {
        return values_.equals.keeps.get({assignment.component, assignment.location});
    }
    Origins originOf(const Assignment& assignment) const {
        const uint32_t* line = values_.lines.find({assignment.component, assignment.location});
        return assignment.location && line ? Origins{1} << *line : kUnknown;
    }

    const DebugValues& values_;
    const ValueNames& names_;
    Assignments& assignments_;
    CallsAhead calls_;
    Set<const NUR_Inst*> begins_;  // the starts of blocks in which the code of a call begins
    enum class Before : uint8_t {
        kAsNow,
        kTrue,
        kOther
    };
    Vector<Before> before_;  // by component, what the line's own losses right in front have ended
};

}  // namespace

// Calls visit(place).
template <class Visit>
void HeldValues::forEachWritten(const NUR_Inst* inst, const Visit& visit) const {
    const NUR_Operand* dest = inst->dest;
    const auto visitRegs = [&](uint32_t first, uint32_t end, uint32_t channels) {
        for (uint32_t reg = first; reg < end; ++reg)
            for (const uint32_t channel : Channels(channels))
                visit(NUR_CHANNEL_COUNT * reg + channel);
    };
    if (inst->opcode == NUR_OP_STORE_S) {
        const uint32_t slot = numberIn(inst, 1) / kSlotSize;
        if (isBase(inst->src[0]) && slot < slotCount_)
            return visitRegs(regCount_ + slot, regCount_ + slot + 1, dest->swizzle);
        const auto [first, end] = arrayOf(inst);
        return visitRegs(regCount_ + first, regCount_ + end, dest->swizzle);
    }
    // Another store leaves nothing useful in the register that it names.
    if (!namesRegister(dest) || !(dest->flags & NUR_OPNDFLAG_HAS_HW_REG) ||
        dest->hwRegister >= NUR_HWREG_FIRST_SPECIAL)
        return;
    const uint32_t reg = dest->hwRegister;
    if (hasRunTimeIndex(dest) || mayTouchArray(inst)) {
        const uint32_t count = regCountOf(dest->symbol);
        return visitRegs(reg - std::min(reg, count), std::min(reg + count, regCount_),
                         NUR_ENABLE_XYZW);
    }
    visitRegs(reg, reg + 1, dest->swizzle << dest->hwChannel & NUR_ENABLE_XYZW);
}

// The slots that a store with an index may reach. Its address is made just before, from where some
// element of the array lies.
std::pair<uint32_t, uint32_t> HeldValues::arrayOf(const NUR_Inst* store) const {
    const NUR_Inst* address = store->prev;
    while (address && !(namesRegister(address->dest) && isBase(address->dest)))
        address = address->prev;
    if (!address || !isBase(store->src[0]) || address->srcCount != 3 ||
        numberIn(address, 2) == NUR_NONE || !namesSymbol(store->src[2]->kind))
        return {0, slotCount_};
    const NUR_Symbol* array = store->src[2]->symbol;
    const NUR_Symbol* variable = array->kind == NUR_SYM_VIRREG ? variableOf(array) : nullptr;
    const uint32_t before = variable ? array->regNumber - variable->firstVirReg : 0;
    const uint32_t column = variable && holdsMatrices(variable) ? NUR_CHANNEL_COUNT - 1 : 0;
    const uint32_t slot = numberIn(address, 2) / kSlotSize;
    const uint32_t first = slot - std::min(slot, before);
    return {first - std::min(first, column), std::min(first + regCountOf(array), slotCount_)};
}

HeldValues::Name HeldValues::nameOf(const NUR_Inst* inst, uint32_t channel) const {
    const NUR_Operand* dest = inst->dest;
    // What goes to an array in memory names the first element, whichever the index chooses.
    if (!namesRegister(dest) || isSlotAccess(inst) || storedDataOf(inst) || hasRunTimeIndex(dest) ||
        mayTouchArray(inst) || isForArrayInMemory(inst))
        return {};
    // The code that computes an input stands in front of the source's.
    const NUR_Symbol* variable = names_.copyOf(inst) ? nullptr : variableOf(dest->symbol);
    const uint32_t* number =
        variable && variable->flags & NUR_SYMFLAG_UNUSED ? values_.regs.find(regOf(dest)) : nullptr;
    if (number && values_.isInput[*number])
        return {EqualValues::givenTo(NUR_CHANNEL_COUNT * *number + channel), ValueNames::kOriginal};
    const bool isFirm = names_.valueOf(inst, channel).isFirm;
    return isFirm || !mayKeepOld(inst) ? names_.nameOf(inst, channel) : Name{};
}

// An input is in its register when the shader begins, or once the first instruction that writes
// there has loaded it.
TZC_ERR HeldValues::findInputs(const NUR_Shader* shader) {
    constexpr uint32_t kElsewhere =
        NUR_SYMFLAG_ARRAYED_PER_VERTEX | NUR_SYMFLAG_UNUSED | NUR_SYMFLAG_VECTORIZED_OUT;
    TZC_TRY(given_.resize(stateSize(), kBefore));
    std::fill_n(given_.begin(), placeCount(), 0);
    for (const uint32_t id : idsOf(shader->attributes)) {
        const NUR_Symbol* input = symbolAt(shader, id);
        if (input->flags & kElsewhere || input->hwRegister >= regCount_ || isFlagInput(input))
            continue;
        const bool isLoaded =
            shader->kind == NUR_SHADER_TE && isNamed(input, NUR_NAME_GL_PRIMITIVE_ID);
        const uint32_t count = isLoaded ? 1 : NUR_CHANNEL_COUNT * regCountOf(input);
        const NUR_Symbol* shown = names_.originalOf(input);
        for (uint32_t i = 0; i < count; ++i) {
            const uint32_t channel = i % NUR_CHANNEL_COUNT + input->hwChannel;
            const uint32_t reg = input->hwRegister + i / NUR_CHANNEL_COUNT;
            const uint32_t shownReg = shown->firstVirReg + i / NUR_CHANNEL_COUNT;
            const uint32_t* number = values_.regs.find(shownReg);
            const uint32_t value =
                number ? EqualValues::givenTo(NUR_CHANNEL_COUNT * *number + i % NUR_CHANNEL_COUNT)
                       : values_.equals.inputs.get({input, i, 0});
            if (!value || reg >= regCount_ || channel >= NUR_CHANNEL_COUNT) continue;
            given_[NUR_CHANNEL_COUNT * reg + channel] = makers_.size();
            if (isLoaded) {
                awaited_ = makers_.size();
                TZC_TRY(makers_.push({}));
            }
            const uint32_t first = assignments_.componentOf(shownReg);
            if (first != NUR_NONE)
                setComponent(first + i % NUR_CHANNEL_COUNT, makers_.size(),
                             given_.data() + placeCount());
            TZC_TRY(ids_.set({value, ValueNames::kOriginal}, makers_.size()));
            TZC_TRY(makers_.push({}));
        }
    }
    return TZC_OK;
}

// A copy gives only what nothing else does.
TZC_ERR HeldValues::findMakers(const NUR_Shader* shader, bool areCopies) {
    constexpr uint32_t kSeveral = UINT32_MAX;
    const uint32_t knownCount = makers_.size();
    uint32_t block = 0;
    for (const NUR_Inst* inst : AllInsts(shader)) {
        block += inst->opcode == NUR_OP_LABEL;
        const bool mayGive = namesRegister(inst->dest) && !readsConstant(inst) && !isOwnCopy(inst);
        if (mayGive && isPlainCopy(inst) == areCopies) {
            for (const uint32_t channel : Channels(inst->dest->swizzle)) {
                // It may compute some channels, and keep others.
                if (!areCopies && copiedBy(inst, channel)) continue;
                // What the source copies there is not the line's other value.
                if (areCopies && names_.isCopied(names_.partOf(inst, channel))) continue;
                const Name name = nameOf(inst, channel);
                if (!name.value) continue;
                if (const uint32_t* known = ids_.find(name)) {
                    if (areCopies && *known < knownCount) continue;
                    Maker& maker = makers_[*known];
                    if (loadSame(inst, maker.inst)) continue;
                    maker = maker.block == block ? Maker{inst, block} : Maker{nullptr, kSeveral};
                } else {
                    TZC_TRY(ids_.set(name, makers_.size()));
                    TZC_TRY(makers_.push({inst, block}));
                }
            }
        }
        block += isJump(inst) || inst->opcode == NUR_OP_RET || inst->opcode == NUR_OP_CALL;
    }
    return TZC_OK;
}

// Several lines may compute the same.
TZC_ERR HeldValues::findAlike() {
    for (const auto& [name, id] : ids_) {
        Maker& maker = makers_[id];
        if (!maker.inst) continue;
        const Name same = {values_.equals.sameAs(name.value), name.copy};
        if (!alike_.contains(same)) TZC_TRY(alike_.set(same, id));
        const uint32_t first = alike_.get(same);
        if (functionOf(makers_[first].inst) == functionOf(maker.inst)) maker.alike = first;
    }
    return TZC_OK;
}

// Once all others have numbers.
TZC_ERR HeldValues::findConstants(const NUR_Shader* shader) {
    // Inputs that the code computes.
    for (uint32_t i = 0; i < componentCount(); ++i)
        if (values_.isInput[i / NUR_CHANNEL_COUNT] && given_[placeCount() + i] == kBefore)
            if (const uint32_t id = ids_.get({EqualValues::givenTo(i), ValueNames::kOriginal}))
                setComponent(i, id, given_.data() + placeCount());
    for (const uint32_t id : idsOf(shader->attributes)) {
        const NUR_Symbol* input = symbolAt(shader, id);
        const uint32_t component = assignments_.componentOf(input->firstVirReg);
        if (!isFlagInput(input) || component >= componentCount()) continue;
        const uint32_t number = numberOf(input, 0);
        setComponent(component, number, given_.data() + placeCount());
        TZC_TRY(ids_.set({EqualValues::givenTo(component), ValueNames::kOriginal}, number));
    }
    for (const NUR_Inst* inst : AllInsts(shader)) {
        if (!namesRegister(inst->dest) || !readsConstant(inst)) continue;
        for (const uint32_t channel : Channels(inst->dest->swizzle)) {
            const Name name = nameOf(inst, channel);
            const uint32_t* known = ids_.find(name);
            const uint32_t number = constantIn(inst, channel);
            const bool isMade = known && *known < makers_.size();
            if (!name.value || (isMade && !loadSame(inst, makers_[*known].inst))) continue;
            TZC_TRY(ids_.set(name, known && !isMade && *known != number ? 0 : number));
            if (readsVertex(inst) && values_.equals.reads.contains(name.value))
                TZC_TRY(ids_.set({name.value, ValueNames::kOriginal}, number));
        }
    }
    return err_;
}

// A register has what is in its place in memory, even if nothing has written that yet. So they are
// still equal where a way that leaves the register alone meets one that writes it.
void HeldValues::findOldValues() {
    for (const auto& [reg, slot] : slots_) {
        const uint32_t first = assignments_.componentOf(reg);
        for (uint32_t i = 0; i < NUR_CHANNEL_COUNT && first != NUR_NONE && slot != NUR_NONE; ++i) {
            const uint32_t place = NUR_CHANNEL_COUNT * (regCount_ + slot) + i;
            if (given_[placeCount() + first + i] != kBefore) continue;
            given_[place] = numberOf(&slots_, place);
            setComponent(first + i, given_[place], given_.data() + placeCount());
        }
    }
}

uint32_t HeldValues::constantIn(const NUR_Inst* inst, uint32_t channel) {
    const NUR_Operand* source = inst->src[0];
    if (givesLiteral(inst)) return numberOf(literalIn(ctx_->shader, source, channel));
    if (const NUR_Symbol* input = flagReadBy(inst)) return numberOf(input, 0);
    if (readsVertex(inst))
        return numberOf(source->symbol, uint64_t{vertexOf(inst)} << 33 |
                                            (NUR_CHANNEL_COUNT * numberIn(inst, 2) + channel));
    return numberOf(names_.partOf(source->symbol, static_cast<uint32_t>(constantOffsetOf(source)),
                                  nurSwizzleChannel(source->swizzle, channel), 0));
}

void HeldValues::measure(const NUR_Shader* shader) {
    for (const NUR_Inst* inst : AllInsts(shader)) {
        const auto note = [&](const NUR_Operand* operand) {
            if (namesRegister(operand) && operand->flags & NUR_OPNDFLAG_HAS_HW_REG &&
                operand->hwRegister < NUR_HWREG_FIRST_SPECIAL)
                regCount_ = std::max(regCount_, operand->hwRegister + 1u);
        };
        note(inst->dest);
        for (const NUR_Operand* source : sourcesOf(inst)) note(source);
        if (!isSlotAccess(inst) || isIndexedSlot(inst)) continue;
        const uint32_t slot = numberIn(inst, 1) / kSlotSize;
        slotCount_ = std::max(slotCount_, slot + 1);
        const NUR_Inst* maker = makerOfStored(inst);
        if (!maker || err_) continue;
        const NUR_Operand* made = maker->dest;
        // One that lies in several slots is in none for sure.
        const uint32_t reg = regOf(made) + static_cast<uint32_t>(constantOffsetOf(made));
        err_ = slots_.set(reg, slots_.get(reg, slot) == slot ? slot : NUR_NONE);
    }
}

void HeldValues::apply(const NUR_Inst* inst, uint32_t* state) {
    uint32_t now[NUR_CHANNEL_COUNT] = {};  // by channel of the place
    const NUR_Operand* dest = inst->dest;
    const auto valueCopiedTo = [&](uint32_t channel) {
        const uint32_t place = copiedTo(inst, channel);
        return place == NUR_NONE ? 0 : copied(state[place]);
    };
    if (isSlotAccess(inst)) {
        for (const uint32_t channel : Channels(dest->swizzle))
            now[channel] = valueCopiedTo(channel);
    } else if (namesRegister(dest)) {
        for (const uint32_t channel : Channels(dest->swizzle)) {
            const uint32_t place = placeOf(dest, channel) & (NUR_CHANNEL_COUNT - 1);
            now[place] = readsConstant(inst) ? constantIn(inst, channel) : valueCopiedTo(place);
            // The source may have a name of its own for what it copies, as behind a call.
            const bool isNamed =
                (!now[place] || isPlainCopy(inst)) && !mayLeaveAlone(inst, channel);
            const uint32_t id = isNamed ? ids_.get(nameOf(inst, channel)) : 0;
            const NUR_Inst* maker = id < makers_.size() ? makers_[id].inst : nullptr;
            if (id && (maker == inst || loadSame(inst, maker))) {
                now[place] = alikeOf(id);
            } else if (id >= makers_.size() && inst->opcode == NUR_OP_LOAD_ATTR)
                now[place] = id;
            else if (awaited_ && state[placeOf(dest, channel)] == awaited_)
                now[place] = awaited_ + 1;
        }
    }
    assignments_.passWritten(
        inst, [&](const Assignments::Assignment& assignment, uint32_t channel) {
            if (!assignment.isCertain) return change(inst, assignment, state);
            const uint32_t component = assignment.component;
            const uint32_t place = placeOf(dest, channel);
            uint32_t& held = now[place & (NUR_CHANNEL_COUNT - 1)];
            // What it may keep has to be the old value of the variable.
            const bool mayKeep = mayLeaveAlone(inst, channel);
            const uint32_t before = mayKeep && dest->hwRegister < regCount_ ? state[place] : 0;
            if (!held && (!mayKeep || (before && before == state[placeCount() + component])))
                held = numberOf(inst, channel);
            assign(assignment, assignment.location ? held : 0, state + placeCount());
            // Its register has that, even if nobody knows which line gives it.
            state[placeCount() + assignments_.count() + component] = held;
        });
    forEachWritten(inst, [&](uint32_t place) {
        const bool isCertain = !hasRunTimeIndex(dest) && !mayTouchArray(inst) &&
                               !(inst->opcode == NUR_OP_STORE_S && isIndexedSlot(inst));
        if (isCertain)
            state[place] = now[place & (NUR_CHANNEL_COUNT - 1)];
        else if (state[place] && mayReach(inst, place))
            state[place] = numberOf(inst, NUR_CHANNEL_COUNT + place);
        Hint& hint = hints_[state[place]];
        if (state[hint.place] != state[place]) hint = {place, 0};
    });
}

// Whether an index may lead the instruction to the place, which lies near the array.
bool HeldValues::mayReach(const NUR_Inst* inst, uint32_t place) const {
    const NUR_Symbol* array =
        inst->opcode == NUR_OP_STORE_S ? nullptr : underlyingSymbol(inst->dest);
    const uint32_t* number = array ? values_.regs.find(array->firstVirReg) : nullptr;
    const uint32_t home = number ? homeOf(NUR_CHANNEL_COUNT * *number) : NUR_NONE;
    const uint32_t first = home / NUR_CHANNEL_COUNT;
    const auto isInArray = [&](uint32_t reg) { return reg - first < regCountOf(array); };
    if (home != NUR_NONE && isInArray(inst->dest->hwRegister) &&
        !isInArray(place / NUR_CHANNEL_COUNT))
        return false;
    const uint32_t resident = residents_[place];
    return resident == NUR_NONE ||
           values_.mayBeChosen(resident, inst->dest->swizzle, inst->sourceLocation);
}

// An index may have chosen the component, which then changes in its home, too.
void HeldValues::change(const NUR_Inst* inst, const Assignments::Assignment& assignment,
                        uint32_t* state) {
    const uint32_t component = assignment.component, slot = slots_.get(assignment.reg, NUR_NONE);
    const uint32_t home =
        slot == NUR_NONE ? homeOf(component)
                         : NUR_CHANNEL_COUNT * (regCount_ + slot) + component % NUR_CHANNEL_COUNT;
    const uint32_t value = state[placeCount() + component];
    const bool isHome = home != NUR_NONE && assignment.location && value && state[home] == value;
    assign(assignment, isHome ? numberOf(inst, NUR_CHANNEL_COUNT + home) : 0, state + placeCount());
}

uint32_t HeldValues::givenBy(const Assignments::Assignment& assignment) {
    const uint32_t component = assignment.component, location = assignment.location;
    const ValueNames::Part& part = assignment.part;
    if (!location) return 0;
    // A pass may have put another value there, for the same line. What has been an index may be a
    // number by now.
    const uint32_t assigned =
        values_.equals.assigned.get({component, location}, EqualValues::kByIndex);
    const bool isKnown = assigned != EqualValues::kByIndex;
    uint32_t value = names_.hasValue(part) || !isKnown ? names_.valueAt(part).number : assigned;
    return !isKnown || value == assigned ? resolve(value, assignment.copy) : 0;
}

uint32_t HeldValues::numberOf(uint32_t word) {
    return word == NUR_NONE ? 0 : numberOf(this, word);
}

uint32_t HeldValues::numberOf(const ValueNames::Part& uniform) {
    const NUR_Symbol* symbol = uniform.symbol;
    const bool isLiteral = symbol->flags & NUR_UNIFLAG_INITIALIZED && symbol->uniform;
    const uint32_t word = isLiteral ? wordIn(ctx_->shader, symbol->uniform->constId, symbol->typeId,
                                             uniform.component)
                                    : NUR_NONE;
    const uint32_t number = word == NUR_NONE ? numberOf(symbol, uniform.component) : numberOf(word);
    if (!err_) err_ = uniforms_.set(number, uniform);
    return number;
}

// The component of the constant registers that has this value, or NUR_NONE.
uint32_t HeldValues::constantWith(uint32_t id) const {
    const ValueNames::Part* part = uniforms_.find(id);
    const NUR_Uniform* uniform = part ? part->symbol->uniform : nullptr;
    if (!uniform || !isPlaced(uniform)) return NUR_NONE;
    const uint32_t component = part->component;
    return NUR_CHANNEL_COUNT * (uniform->hwReg + component / NUR_CHANNEL_COUNT) +
           nurSwizzleChannel(uniform->swizzle, component % NUR_CHANNEL_COUNT);
}

uint32_t HeldValues::numberOf(const void* origin, uint64_t index) {
    if (const uint32_t* known = numbers_.find({origin, index})) return *known;
    const uint32_t number = hints_.size();
    if (!err_) err_ = numbers_.set({origin, index}, number);
    if (!err_) err_ = hints_.push({});
    return err_ ? 0 : number;
}

// The inlined call that this copy of the code belongs to.
uint32_t HeldValues::callOf(uint32_t copy) const {
    while (copy && !names_.copyAt(copy).callee) copy = names_.copyAt(copy).outer;
    return copy;
}

// The innermost inlined call that both lie in; 0 when none is.
uint32_t HeldValues::commonCall(uint32_t call, uint32_t other) const {
    if (call == kBefore || other == kBefore) return 0;
    for (; call; call = callOf(names_.copyAt(call).outer))
        for (uint32_t i = other; i; i = callOf(names_.copyAt(i).outer))
            if (i == call) return call;
    return 0;
}

// Whether the function of the inlined call may be the only one that has the variable.
bool HeldValues::isOwnOf(uint32_t call, uint32_t component) const {
    const auto* function = std::ranges::find(values_.callees, names_.copyAt(call).callee,
                                             &DebugValues::Callee::symbolId);
    const uint32_t owner = values_.owners[values_.variables[component / NUR_CHANNEL_COUNT]];
    return function == values_.callees.end() || owner == DebugValues::kNobody ||
           owner == static_cast<uint32_t>(function - values_.callees.begin());
}

// What a function's own variables have had in another call is gone, but for the arguments.
void HeldValues::enterCall(const NUR_Inst* inst, uint32_t* components) {
    const uint32_t copy = names_.copyOf(inst), call = callOf(copy);
    uint32_t& last = components[2 * assignments_.count()];
    if (!copy || last == call) return;
    // A pass may have put some of the outer code there, and the call goes on behind it.
    if (commonCall(last, call) == call) return;
    last = call;
    for (uint32_t i = 0; i < componentCount(); ++i) {
        const Assignments::Last latest = assignments_.latestOf(i);
        const bool isFresh = latest.location == names_.copyAt(call).location ||
                             commonCall(callOf(latest.copy), call) == call;
        if (!isOwnOf(call, i) || isFresh || values_.isInput[i / NUR_CHANNEL_COUNT]) continue;
        setComponent(i, 0, components);
        components[lossAt(i)] = components[latestLossAt(i)] = 0;
        lastPast_[i] = past_.size();
    }
}

void HeldValues::arrive(const NUR_Inst* inst, uint32_t* state) {
    if (inst->opcode == NUR_OP_LABEL || !inst->prev) past_.clear();
    enterCall(inst, state + placeCount());
    if (inst->opcode == NUR_OP_JMP)
        std::copy_n(state + placeCount(), componentCount(), inFront_.begin());
    lose(inst, false, state);
}

void HeldValues::lose(const NUR_Inst* inst, bool isBehind, uint32_t* state) {
    assignments_.passLost(inst, isBehind, [&](const Assignments::Assignment& assignment) {
        lose(inst, assignment, state);
    });
}

// Whether the line gives the variable what that has already. An inlined function has registers of
// its own for it.
bool HeldValues::isKeptBy(const Assignments::Assignment& assignment) const {
    const ValueNames::Part& part = assignment.part;
    const bool isOfVariable = assignment.component < componentCount();
    const uint32_t component = isOfVariable
                                   ? assignment.component
                                   : assignments_.componentOf(Assignments::shownReg(part)) +
                                         part.component % NUR_CHANNEL_COUNT;
    return values_.equals.keeps.get({component, assignment.location | assignment.mayBeFrom});
}

void HeldValues::lose(const NUR_Inst* inst, const Assignments::Assignment& assignment,
                      uint32_t* state) {
    // What its register has had by the time, which may be older than what the source says.
    uint32_t* components = state + placeCount();
    const uint32_t component = assignment.component, latest = components[component];
    const uint32_t held = valueCopiedBy(assignment, component, components);
    const bool isKept = isKeptBy(assignment);
    uint32_t value = isKept && latest ? latest : lostValue(inst, assignment, components);
    // Of x = x, the code may have read another place that has the same. Else it changes nothing.
    if (assignment.copied == component && (isKept ? value : held) == latest) return;
    // Then it makes no difference whether it did.
    if (assignment.mayBeFrom && value != latest) value = 0;
    assign(assignment, value, components);
}

// The code behind the jump goes on with what was there.
void HeldValues::turn(const NUR_Inst* jump, uint32_t* state) {
    const uint32_t count = past_.size();
    assignments_.forEachOnWay(
        jump, [&](const Assignments::Assignment& assignment) { lose(jump, assignment, state); });
    while (past_.size() > count) {
        const Past past = past_.pop();
        lastPast_[past.component] = past.previous;
    }
}

// What the assignment gives that was lost there.
uint32_t HeldValues::lostValue(const NUR_Inst* inst, const Assignments::Assignment& given,
                               const uint32_t* components) {
    // Another copy of the code may have a number for the index, and so a value for the line.
    if (!given.isCertain) return 0;
    const Assignments::Assignment assignment = given.mayBeFrom ? given.asSure() : given;
    uint32_t value = givenBy(assignment);
    if (isOfAnotherCall(value, functionOf(inst))) value = 0;
    if (!value && assignment.location && assignment.copied != NUR_NONE)
        value = valueCopiedBy(assignment, assignment.copied, components);
    if (!value && assignment.location && assignment.uniform.symbol)
        value = numberOf(assignment.uniform);
    return value;
}

void HeldValues::assign(const Assignments::Assignment& assignment, uint32_t value,
                        uint32_t* components) {
    const uint32_t component = assignment.component;
    const auto add = [&](const Past& past) {
        if (!err_) err_ = past_.push(past);
        return !err_;
    };
    if (!hasPast(component)) {
        // What it had before depends on when that was: the register may lack an assignment.
        const uint32_t value = components[component];
        const uint32_t inRegister = components[assignments_.count() + component];
        const uint32_t last = kBefore - components[latestLossAt(component)];
        if (!add({component, inRegister, Assignments::kStillThere})) return;
        if (last && !(add({component, 0, last, past_.size() - 1}) &&
                      add({component, value, components[lossAt(component)], past_.size() - 1})))
            return;
        lastPast_[component] = past_.size() - 1;
    }
    const uint32_t time = assignment.time;
    if (!add({component, value, time, lastPast_[component], assignment.part.location,
              assignment.copy}))
        return;
    lastPast_[component] = past_.size() - 1;
    components[component] = value;
    components[lossAt(component)] = std::min(time, kBefore);
    uint32_t& left = components[latestLossAt(component)];
    if (time == Assignments::kStillThere) {
        components[assignments_.count() + component] = value;
        left = kBefore;
    } else if (assignment.copied != component) {
        left = std::min(left, kBefore - time);
    }
}

// What the register of the component had when a copy of it was lost. An assignment that had been
// lost already left the value before it there.
uint32_t HeldValues::valueCopiedBy(const Assignments::Assignment& lost, uint32_t component,
                                   const uint32_t* components) const {
    if (!hasPast(component)) {
        const uint32_t value = components[component];
        const uint32_t inRegister = components[assignments_.count() + component];
        if (lost.time <= components[lossAt(component)]) return copied(value);
        const uint32_t latest = kBefore - components[latestLossAt(component)];
        return lost.time > latest && value == inRegister ? copied(inRegister) : 0;
    }
    const Past* past = &past_[lastPast_[component]];
    while (past->time < lost.time) past = &past_[past->previous];
    // Of v = v.yx, a part may still be there, or have been lost by itself. In another round of an
    // unrolled loop it is another assignment.
    const bool isOfSame = past->location == lost.location && past->copy == lost.copy &&
                          component != lost.component &&
                          component / NUR_CHANNEL_COUNT == lost.component / NUR_CHANNEL_COUNT;
    return isOfSame ? 0 : copied(past->value);
}

bool HeldValues::isMergedAt(const void* place, uint32_t number) const {
    const uint32_t index = number - makers_.size();
    return index < numbers_.size() && numbers_.begin()[index].key.origin == place;
}

// The number of all places whose values merge in the same way.
uint32_t HeldValues::mergedAt(const void* place, Ways ways, uint32_t index) {
    if (const uint32_t* known = merged_.find(ways)) return *known;
    const uint32_t number = numberOf(place, index);
    if (!err_) err_ = merged_.set(ways, number);
    return number;
}

// Places that have had the same value as each other on each way have one where the ways meet, too.
bool HeldValues::join(Vector<uint32_t>& from, uint32_t* into, const void* place) {
    const uint32_t last = valueCount();
    const uint32_t call =
        into[last] == kUnreached ? from[last] : commonCall(into[last], from[last]);
    bool isChanged = std::exchange(into[last], call) != call;
    for (uint32_t i = last + 1; i < from.size(); ++i) {
        isChanged |= from[i] < into[i];
        into[i] = std::min(into[i], from[i]);
    }
    merged_.clear();
    for (uint32_t i = 0; i < last; ++i) {
        const uint32_t before = into[i], now = from[i];
        uint32_t joined = 0;
        if (before == kUnreached || (before == now && !isMergedAt(place, now))) {
            joined = now;
        } else if (before && now) {
            joined = mergedAt(place, {before, now}, i);
        }
        isChanged |= joined != before;
        into[i] = joined;
    }
    return isChanged;
}

// The values of the functions around the call stay the same.
bool HeldValues::isOfAnotherCall(uint32_t value, const NUR_Function* function) const {
    const NUR_Inst* maker = value < makers_.size() ? makers_[value].inst : nullptr;
    const uint32_t merged = value - makers_.size();
    const NUR_Function* owner = maker ? functionOf(maker)
                                : merged < numbers_.size()
                                    ? owners_.get(numbers_.begin()[merged].key.origin)
                                    : nullptr;
    return owner && owner != function && ranks_.get(owner) < ranks_.get(function);
}

// What a function has computed is another value at the next call, and has a number of its own for
// each.
void HeldValues::leave(const NUR_Inst* call, const uint32_t* before, Vector<uint32_t>& state) {
    past_.clear();
    const std::span values(state.data(), valueCount());
    for (uint32_t& value : values)
        if (isOfAnotherCall(value, functionOf(call))) value = numberOf(call, value);
    state[values.size()] = before[values.size()];
}

// What the value is called that code in this copy sees; 0 when nothing gives it.
uint32_t HeldValues::resolve(uint32_t value, uint32_t copy) {
    while (const EqualValues::Parameter* parameter = values_.equals.parameters.find(value)) {
        while (copy && names_.copyAt(copy).callee != parameter->callee)
            copy = names_.copyAt(copy).outer;
        if (!copy) return 0;
        const auto [outer, callee, location] = names_.copyAt(copy);
        value = values_.equals.arguments.get({parameter->component, location});
        copy = outer;
    }
    if (const uint32_t* word = values_.equals.words.find(value)) return numberOf(*word);
    for (uint32_t i = copy; value && i; i = names_.copyAt(i).outer)
        if (const uint32_t id = ids_.get(names_.sameAs({value, i}))) return alikeOf(id);
    if (const uint32_t id = alike_.get({values_.equals.sameAs(value), copy})) return id;
    const ValueNames::Copy& call = names_.copyAt(callOf(copy));
    // Of v * 2, one channel may stand for others, as this call gives them the same.
    constexpr uint32_t kMostSteps = 256;  // x * x asks for x twice
    uint32_t steps = kMostSteps;
    const EqualValues::Formula* formula =
        call.callee ? values_.equals.formulas.find(value) : nullptr;
    for (uint32_t i = 0; formula && i < NUR_CHANNEL_COUNT; ++i)
        if (const uint32_t id = ids_.get(names_.sameAs({formula->first + i, copy}));
            id && isSameIn(call, value, formula->first + i, steps))
            return alikeOf(id);
    const uint32_t around = call.callee ? valueAround(call, value) : 0;
    return around ? resolve(around, call.outer) : 0;
}

// Whether the code around the inlined call has computed the other value as the function does its
// own, from what the call passes on.
bool HeldValues::isSameAround(const ValueNames::Copy& call, uint32_t value, uint32_t other,
                              uint32_t depth) const {
    constexpr uint32_t kMaxDepth = 4;
    const EqualValues& equals = values_.equals;
    if (const EqualValues::Parameter* parameter = equals.parameters.find(value))
        return parameter->callee == call.callee &&
               equals.arguments.get({parameter->component, call.location}) == other;
    // What an input begins with is the same everywhere.
    const bool isGiven = value < EqualValues::givenTo(componentCount());
    if (value == other) return isGiven || equals.words.contains(value);
    const EqualValues::Formula* own = equals.formulas.find(value);
    const EqualValues::Formula* around = own ? equals.formulas.find(other) : nullptr;
    if (!around || own->operation != around->operation || depth == kMaxDepth) return false;
    for (uint32_t i = 0; i < std::size(own->sources); ++i)
        if (!isSameAround(call, own->sources[i], around->sources[i], depth + 1)) return false;
    return true;
}

// Whether the inlined function computes the same for two channels of an instruction, from what the
// call passes on.
bool HeldValues::isSameIn(const ValueNames::Copy& call, uint32_t value, uint32_t other,
                          uint32_t& steps) const {
    const EqualValues& equals = values_.equals;
    if (value == other) return true;
    const auto argumentFor = [&](uint32_t value) {
        const EqualValues::Parameter* parameter = equals.parameters.find(value);
        return parameter && parameter->callee == call.callee
                   ? equals.arguments.get({parameter->component, call.location})
                   : 0;
    };
    if (const uint32_t argument = argumentFor(value)) return argument == argumentFor(other);
    const EqualValues::Formula* one = equals.formulas.find(value);
    const EqualValues::Formula* two = one ? equals.formulas.find(other) : nullptr;
    if (!two || one->first != two->first || !steps) return false;
    --steps;
    for (uint32_t i = 0; i < std::size(one->sources); ++i)
        if (!isSameIn(call, one->sources[i], two->sources[i], steps)) return false;
    return true;
}

// The same value, where a variable has it on the line of the call; else 0.
uint32_t HeldValues::valueAround(const ValueNames::Copy& call, uint32_t value) const {
    for (uint32_t i = 0; i < componentCount() && values_.equals.formulas.contains(value); ++i)
        if (const uint32_t other = values_.equals.values.get({i, call.location});
            other && isSameAround(call, value, other))
            return other;
    return 0;
}

// What the component has in the source when the instruction runs; 0 when that is not sure.
uint32_t HeldValues::latestAt(const NUR_Inst* inst, uint32_t component,
                              const uint32_t* state) const {
    const uint8_t told = isTold_[uint64_t{pcOf(inst)} * componentCount() + component];
    if (inst->opcode == NUR_OP_JMP && assignments_.hasLostAt(inst, component))
        return told & kWasTold ? copied(inFront_[component]) : 0;
    return told & kTold ? copied(state[placeCount() + component]) : 0;
}

// What it has had as the instruction's line began.
uint32_t HeldValues::beganWith(const NUR_Inst* inst, uint32_t component,
                               const uint32_t* state) const {
    if (!(isTold_[uint64_t{pcOf(inst)} * componentCount() + component] & kWasTold) ||
        !hasPast(component) || inst->opcode == NUR_OP_JMP)
        return latestAt(inst, component, state);
    const Past* past = &past_[lastPast_[component]];
    while (past->previous != NUR_NONE && past->location == inst->sourceLocation &&
           past->copy == names_.copyOf(inst))
        past = &past_[past->previous];
    return copied(past->value);
}

// The place that the instruction copies to this channel of its own, or NUR_NONE.
uint32_t HeldValues::copiedTo(const NUR_Inst* inst, uint32_t channel) const {
    if (!isSlotAccess(inst)) {
        const uint32_t from = (channel - inst->dest->hwChannel) & (NUR_CHANNEL_COUNT - 1);
        const NUR_Operand* source = copiedBy(inst, from);
        return source ? placeOf(source, nurSwizzleChannel(source->swizzle, from)) : NUR_NONE;
    }
    if (!isBase(inst->src[0]) || isIndexedSlot(inst)) return NUR_NONE;
    return inst->opcode == NUR_OP_STORE_S
               ? placeOf(inst->src[2], channel)
               : NUR_CHANNEL_COUNT * (regCount_ + numberIn(inst, 1) / kSlotSize) + channel;
}

// What the line is still to assign in the code right behind the instruction, if that is only copied
// until then.
uint32_t HeldValues::valueToCome(const NUR_Inst* inst, uint32_t component,
                                 const uint32_t* state) const {
    if (!values_.lines.contains({component, inst->sourceLocation})) return 0;
    const NUR_Inst* giver = nullptr;
    for (const NUR_Inst* each = inst; each && each->sourceLocation == inst->sourceLocation &&
                                      names_.copyOf(each) == names_.copyOf(inst);
         each = Assignments::isEnd(each) ? nullptr : each->next)
        if (assignments_.channelFor(each, component) != NUR_NONE) giver = each;
    if (!giver || !(giver->dest->flags & NUR_OPNDFLAG_HAS_HW_REG) ||
        giver->dest->hwRegister >= regCount_)
        return 0;
    uint32_t place = placeOf(giver->dest, assignments_.channelFor(giver, component));
    for (const NUR_Inst* each = giver; each != inst->prev; each = each->prev) {
        bool isWritten = false;
        forEachWritten(each, [&](uint32_t written) { isWritten |= written == place; });
        if (!isWritten) continue;
        place = hasRunTimeIndex(each->dest) || mayTouchArray(each)
                    ? NUR_NONE
                    : copiedTo(each, place % NUR_CHANNEL_COUNT);
        if (place == NUR_NONE) return 0;
    }
    return copied(state[place]);
}

TZC_ERR HeldValues::addHome(uint32_t reg, const TZC_DI_VARIABLE_LOCATION& place, uint32_t index,
                            uint32_t components) {
    const uint32_t* number = values_.regs.find(reg);
    const uint32_t shift = place.isRegister && place.channelMask
                               ? std::countr_zero(place.channelMask) - std::countr_zero(components)
                               : 0;
    const uint32_t first =
        NUR_CHANNEL_COUNT *
        (index + (place.isRegister ? place.regFirst : place.offsetStart / kSlotSize));
    for (const uint32_t component : Channels(components))
        if (number)
            TZC_TRY(
                homes_.set(NUR_CHANNEL_COUNT * *number + component,
                           {place.isRegister ? kRegister : kMemory, first + component + shift}));
    return TZC_OK;
}

uint32_t HeldValues::homeOf(uint32_t component) const {
    const Place* home = homes_.find(component);
    if (!home) return NUR_NONE;
    const uint32_t place =
        home->component + (home->kind == kRegister ? 0 : NUR_CHANNEL_COUNT * regCount_);
    return place < placeCount() ? place : NUR_NONE;
}

uint32_t HeldValues::placeWith(uint32_t id, uint32_t component, const uint32_t* state) {
    const uint32_t home = homeOf(component);
    if (home != NUR_NONE && state[home] == id) return home;
    if (const uint32_t constant = constantWith(id); constant != NUR_NONE)
        return placeCount() + constant;
    Hint& hint = hints_[id];
    if (state[hint.place] == id) return hint.place;
    if (hint.missedIn == stretch_) return NUR_NONE;
    // Memory, which comes last, keeps values for longer.
    uint32_t place = placeCount();
    while (place && state[place - 1] != id) --place;
    hint = place ? Hint{place - 1, 0} : Hint{0, stretch_};
    return place ? hint.place : NUR_NONE;
}

// One register or slot that has all components is better than another one for each: a debugger
// takes it for the vector, and else is told of each by itself.
void HeldValues::gather(const uint32_t* ids, uint32_t* places, const uint32_t* state) const {
    const auto countAt = [&](uint32_t first) {
        uint32_t count = 0;
        for (uint32_t i = 0; i < NUR_CHANNEL_COUNT; ++i)
            count += places[i] != NUR_NONE && state[first + i] == ids[i];
        return count;
    };
    uint32_t wanted = 0, most = 0, best = 0, last = 0;
    bool isInOrder = true;
    for (uint32_t i = 0; i < NUR_CHANNEL_COUNT; ++i) {
        if (places[i] == NUR_NONE) continue;
        isInOrder &= !wanted++ || (places[i] > last && (places[i] ^ last) < NUR_CHANNEL_COUNT);
        last = places[i];
    }
    if (isInOrder) return;
    for (uint32_t first = placeCount(); first && most < wanted;) {
        first -= NUR_CHANNEL_COUNT;
        const uint32_t count = countAt(first);
        if (count <= most) continue;
        most = count;
        best = first;
    }
    for (uint32_t i = 0; i < NUR_CHANNEL_COUNT; ++i)
        if (places[i] != NUR_NONE && state[best + i] == ids[i]) places[i] = best + i;
}

TZC_ERR HeldValues::findTold() {
    LastLines lines(values_, names_, assignments_, mm_);
    TZC_TRY(lines.prepare(ctx_->shader, mm_));
    TZC_TRY(isTold_.resize(uint64_t{ctx_->pc} * componentCount()));
    const auto note = [&](const NUR_Inst* inst, const Origins* state, bool isBefore) {
        for (uint32_t i = 0; i < componentCount() && isBefore && inst->machineCodeCount; ++i)
            isTold_[uint64_t{pcOf(inst)} * componentCount() + i] =
                (lines.isTrue(inst, i, state) ? kTold : 0) | (lines.wasTrue(i) ? kWasTold : 0);
        return TZC_OK;
    };
    return ValueFlow<LastLines>(mm_, assignments_.count(), lines)
        .follow(ctx_->shader->mainFunction, note);
}

TZC_ERR HeldValues::find(const TZC_MC_GEN_CONTEXT* ctx) {
    constexpr uint64_t kMaxFound = 1 << 24;
    ctx_ = ctx;
    const uint64_t size = uint64_t{ctx->pc} * componentCount();
    if (names_.hasFailed() || ctx->shader->dual16Mode || size > kMaxFound) return TZC_OK;
    measure(ctx->shader);
    TZC_TRY(makers_.push({}));
    TZC_TRY(assignments_.prepare(ctx->shader));
    TZC_TRY(lastPast_.resize(assignments_.count()));
    TZC_TRY(arguments_.resize(componentCount()));
    TZC_TRY(inFront_.resize(componentCount()));
    TZC_TRY(residents_.resize(placeCount(), NUR_NONE));
    for (const auto& [component, place] : homes_)
        if (const uint32_t home = homeOf(component); home != NUR_NONE)
            residents_[home] = component / NUR_CHANNEL_COUNT;
    // An inlined function has its variables in places of its own, which are no homes.
    for (const NUR_Inst* inst : AllInsts(ctx->shader)) {
        const NUR_Inst* maker = makerOfStored(inst);
        if (!maker) continue;
        const uint32_t slot = regCount_ + numberIn(inst, 1) / kSlotSize;
        const uint32_t reg = Assignments::shownReg(names_.partOf(maker, NUR_CHANNEL_X));
        for (const uint32_t channel : Channels(inst->dest->swizzle))
            residents_[NUR_CHANNEL_COUNT * slot + channel] = values_.regs.get(reg, NUR_NONE);
    }
    TZC_TRY(findInputs(ctx->shader));
    if (const TZC_ERR err = findTold()) return err == TZC_ERR_OUT_OF_RESOURCES ? TZC_OK : err;
    for (const bool areCopies : {false, true}) TZC_TRY(findMakers(ctx->shader, areCopies));
    TZC_TRY(findAlike());
    TZC_TRY(hints_.resize(makers_.size()));
    TZC_TRY(findConstants(ctx->shader));
    findOldValues();
    TZC_TRY(found_.resize(size, kUnknown));
    // By component, its value, and else what it had as the whole line began. What a function that
    // is really called has copied from an argument has no number here but that of the parameter,
    // which may have changed since.
    Vector<uint32_t> wanted(mm_), onLine(mm_), parameters(mm_);
    Vector<uint32_t> twins(mm_);  // a ring of components that are equal on the line
    TZC_TRY(twins.resize(componentCount()));
    TZC_TRY(wanted.resize(componentCount()));
    TZC_TRY(onLine.resize(componentCount()));
    TZC_TRY(parameters.resize(componentCount()));
    // What the components had as the line began. That still counts while it assigns to them.
    Vector<uint32_t> began(mm_);
    TZC_TRY(began.resize(componentCount()));
    uint32_t lastLocation = UINT32_MAX, lastCopy = 0, lastPc = 0, firstPc = 0, firstBlock = 0;
    bool isEntered = true;  // the line, since the last instruction
    const auto isFromLine = [&](const NUR_Inst* jump) {
        return firstPc <= pcOf(jump) && pcOf(jump) <= lastPc;
    };
    const auto assignsNow = [&](uint32_t component) {
        const Assignments::Last latest = assignments_.latestOf(component, firstBlock);
        return latest.copy == lastCopy &&
               EqualValues::lineOf(latest.location) == EqualValues::lineOf(lastLocation);
    };
    // What the allocator has put in front of the code belongs to the first line.
    const NUR_Inst* first = firstInst(ctx->shader->mainFunction);
    while (first && !names_.copyOf(first)) first = first->next;
    bool isInFront = first;
    const auto look = [&](const NUR_Inst* inst, const uint32_t* state, bool isBefore) {
        isInFront &= inst != first;
        const NUR_Inst* model = isInFront ? first : inst;
        const uint32_t copy = names_.copyOf(model), location = model->sourceLocation;
        stretch_ +=
            isBefore ? !inst->prev || inst->opcode == NUR_OP_LABEL : inst->opcode == NUR_OP_CALL;
        isEntered |= isBefore ? !inst->prev : inst->opcode == NUR_OP_CALL;
        if (isBefore && inst->opcode == NUR_OP_LABEL)
            for (const NUR_Link* link = inst->dest->label->referrers; link; link = link->next)
                isEntered |= !isFromLine(static_cast<const NUR_Inst*>(link->reference));
        if (!isBefore || !copy || !inst->machineCodeCount) return TZC_OK;
        if (location != lastLocation || copy != lastCopy) {
            const bool isSure = !history_.isAlwaysRun(location);
            // A jump may lie elsewhere than the rest of its line.
            const bool isOnLine = isSure && model->opcode != NUR_OP_JMP;
            for (uint32_t i = 0; i < wanted.size(); ++i) {
                const uint32_t value = isSure ? values_.equals.values.get({i, location}) : 0;
                wanted[i] = resolve(value, copy);
                const EqualValues::At line = {i, EqualValues::lineOf(location)};
                twins[i] = i;
                onLine[i] = isOnLine ? resolve(values_.equals.values.get(line), copy) : 0;
                const EqualValues::Parameter* parameter = values_.equals.parameters.find(value);
                const bool isOwn = parameter && parameter->callee == functionOf(inst)->symbolId;
                parameters[i] = isOwn ? parameter->component : NUR_NONE;
                // The line may have given it another value meanwhile.
                const bool isArgument =
                    parameters[i] == i && assignments_.latestOf(i, 0).location != location;
                const uint32_t given = isArgument ? latestAt(inst, i, state) : 0;
                if (given) arguments_[i] = given;
            }
            const EqualValues::Range pairs = values_.equals.twinsAt.get(location);
            for (uint32_t i = 0; i < pairs.count && isSure; ++i) {
                const auto [one, other] = values_.equals.twins[pairs.first + i];
                if (one != other) std::swap(twins[one], twins[other]);
            }
        }
        if (EqualValues::lineOf(location) != EqualValues::lineOf(lastLocation) ||
            copy != lastCopy || isEntered) {
            for (uint32_t i = 0; i < began.size(); ++i) began[i] = beganWith(inst, i, state);
            firstPc = pcOf(inst);
            firstBlock = assignments_.block();
        }
        isEntered = false;
        lastLocation = location;
        lastCopy = copy;
        lastPc = pcOf(inst);
        for (uint32_t first = 0; first < wanted.size(); first += NUR_CHANNEL_COUNT) {
            uint32_t ids[NUR_CHANNEL_COUNT], places[NUR_CHANNEL_COUNT];
            // Whose value one instruction or an input gives, so that it is surely gone when no
            // place has it. Where ways meet, its home may have it all the same.
            uint32_t known = 0;
            for (uint32_t i = 0; i < NUR_CHANNEL_COUNT; ++i) {
                const uint32_t component = first + i;
                ids[i] = wanted[component];
                places[i] = ids[i] ? placeWith(ids[i], component, state) : NUR_NONE;
                known |= uint32_t{ids[i] != 0} << i;
                if (places[i] != NUR_NONE) continue;
                const uint32_t latest = latestAt(inst, component, state);
                known |= uint32_t{latest && latest < makers_.size()} << i;
                if (latest) places[i] = placeWith(ids[i] = latest, component, state);
                if (places[i] == NUR_NONE && began[component] && assignsNow(component))
                    places[i] = placeWith(ids[i] = began[component], component, state);
                if (places[i] != NUR_NONE) continue;
                if (const uint32_t next = valueToCome(inst, component, state))
                    places[i] = placeWith(ids[i] = next, component, state);
                if (places[i] == NUR_NONE && onLine[component])
                    places[i] = placeWith(ids[i] = onLine[component], component, state);
                if (places[i] == NUR_NONE && parameters[component] != NUR_NONE)
                    if (const uint32_t given = arguments_[parameters[component]])
                        places[i] = placeWith(ids[i] = given, component, state);
                for (uint32_t other = twins[component]; other != component && places[i] == NUR_NONE;
                     other = twins[other]) {
                    // An argument may be there, for which the line has yet to call the function.
                    const Assignments::Last last = assignments_.latestOf(other);
                    const bool isAhead = last.location == location && last.copy == copy;
                    if (const uint32_t same = isAhead ? 0 : latestAt(inst, other, state))
                        places[i] = placeWith(ids[i] = same, component, state);
                }
            }
            gather(ids, places, state);
            for (uint32_t i = 0; i < NUR_CHANNEL_COUNT; ++i) {
                if (!(known >> i & 1) && places[i] == NUR_NONE) continue;
                for (uint32_t pc = 0; pc < inst->machineCodeCount; ++pc)
                    found_[uint64_t{pcOf(inst) + pc} * wanted.size() + first + i] =
                        placeAt(places[i]);
            }
        }
        return TZC_OK;
    };
    const TZC_ERR err =
        ValueFlow<HeldValues>(mm_, stateSize(), *this).follow(ctx->shader->mainFunction, look);
    if (!err && !err_) return TZC_OK;
    found_.clear();
    return err == TZC_ERR_OUT_OF_RESOURCES ? err_ : err ? err : err_;
}
