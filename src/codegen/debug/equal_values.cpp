// Numbers the values that the source computes, and follows them through its copies.
#include "codegen/debug/equal_values.h"

#include "codegen/debug/assignments.h"
#include "nur/shader/code_history.h"
#include "nur/shader/inner_state.h"
#include "tzc/nur/type.h"

using namespace tzc;

namespace {

class Numbering : public SureValue {
  public:
    Numbering(const NUR_Shader* shader, DebugValues& values, ValueNames& names, TZC_MM* mm)
        : shader_(shader),
          values_(values),
          names_(names),
          temporaries_(mm),
          firstNumbers_(mm),
          reads_(mm),
          loaded_(mm),
          words_(mm),
          written_(mm),
          parameters_(mm),
          arguments_(mm),
          before_(mm),
          found_(mm),
          calls_(mm),
          results_(mm),
          places_(mm),
          merged_(mm),
          chosen_(mm),
          steps_(mm),
          chains_(mm),
          given_(mm) {}

    TZC_ERR prepare() {
        nextNumber_ = EqualValues::givenTo(count());
        TZC_TRY(parameters_.resize(count()));
        TZC_TRY(arguments_.resize(count()));
        TZC_TRY(before_.resize(count()));
        for (const auto& [reg, number] : values_.regs) TZC_TRY(names_.addKnownReg(reg));
        for (const NUR_Inst* inst : AllInsts(shader_)) {
            TZC_TRY(names_.addOriginal(inst));
            if (inst->opcode == NUR_OP_CALL) {
                const NUR_Function* callee = NUR_Inst_GetCallee(inst);
                TZC_TRY(calls_.set(callee, calls_.get(callee) + 1));
            }
            forEachDest(inst, [&](const Range& range) {
                forEachPart(range, [&](const Part& part) {
                    if (part.known != NUR_NONE) return;
                    Temporary temporary = temporaries_.get(part.key);
                    ++temporary.writers;
                    check(temporaries_.set(part.key, temporary));
                });
            });
        }
        for (const uint32_t id : idsOf(shader_->attributes)) addInput(symbolAt(shader_, id));
        endOfInputs_ = nextNumber_;
        return err_;
    }
    uint32_t count() const { return NUR_CHANNEL_COUNT * values_.regs.size(); }

    void arrive(const NUR_Inst* inst, uint32_t*) {
        function_ = functionOf(inst);
        const bool isStart = !inst->prev || inst->opcode == NUR_OP_LABEL;
        if (isStart || writesMemory(inst->opcode) || ordersMemory(inst->opcode)) loaded_.clear();
        block_ += isStart;
    }
    void apply(const NUR_Inst* inst, uint32_t* state) {
        if (inst->opcode == NUR_OP_PARM || !inst->dest || !namesSymbol(inst->dest->kind)) return;
        const Range dest = rangeOf(inst->dest);
        const bool isCopy = inst->opcode == NUR_OP_MOV && !inst->src[0]->modifier &&
                            !inst->dest->modifier && !inst->isPacked;
        if (!dest.isCertain) return applyIndexed(inst, isCopy, dest, state);
        written_.clear();
        forEachPart(dest, [&](const Part& part) { check(written_.push(part)); });
        for (Part& part : written_) {
            part.value = isCopy ? valueOf(inst->src[0], dest, part, state)
                                : valueThatStays(inst, dest, part, state);
            part.isNew = !part.value || isMerged(part.value);
            if (!part.isNew) continue;
            const uint32_t merged = std::exchange(part.value, newValue(inst, dest, part, state));
            if (merged) std::replace(state, state + count(), merged, part.value);
            if (isCopy && hasRunTimeIndex(inst->src[0])) {
                const uint32_t choice =
                    choiceOf(inst->src[0], part.offset - dest.offset, part.channel, state);
                check(chosen_.set(part.value, choice));
                if (const uint32_t* given = notes_ ? given_.find(choice) : nullptr)
                    check(values_.equals.same.set(part.value, *given));
                else if (notes_ && choice)
                    check(given_.set(choice, part.value));
            }
            // What is copied has a number from now on, unless it has kept that of the caller.
            const uint32_t source = isCopy ? sourceOf(inst->src[0], dest, part).known : NUR_NONE;
            if (source != NUR_NONE && !state[source]) state[source] = part.value;
        }
        for (const Part& part : written_) {
            if (part.known != NUR_NONE) {
                noteKept({part.known, inst->sourceLocation}, state[part.known] == part.value);
                state[part.known] = part.value;
            } else {
                keep(part.key, part.value);
            }
            if (notes_ && part.known != NUR_NONE)
                noteOnly(values_.equals.assigned, {part.known, inst->sourceLocation}, part.value);
            if (!notes_) continue;
            const ValueNames::Part named =
                names_.partOf(dest.symbol, part.offset, part.channel, inst->sourceLocation);
            // What the source itself chooses, as for a component with an index, is one value.
            const bool isChoice = inst->opcode == NUR_OP_SELECT || inst->opcode == NUR_OP_CSELECT;
            const bool isFirm =
                isChoice || (part.known == NUR_NONE && temporaries_.get(part.key).writers == 1);
            if (!part.isNew) {
                names_.addCopied(named, part.value);
            } else if (part.value) {
                names_.assign(named, {part.value, isFirm});
            }
            // It is neither of them when the line does both.
            if (names_.copiesAnother(named)) names_.assign(named, {});
        }
    }

    void pass(const NUR_Inst* call, uint32_t* state, bool isEntry) {
        if (isEntry) {
            // In legacy code the registers have their arguments already.
            forEachInput(NUR_Inst_GetCallee(call), [&](const Part& part) {
                arguments_[part.known] = copied(state[part.known]);
            });
        } else {
            loaded_.clear();
            ++block_;
        }
        forEachArgument(call, [&](const NUR_Symbol* parameter, const NUR_Operand* arg) {
            if (isEntry && parameter->storageClass != NUR_STORAGE_OUTPARM)
                enter(call, parameter, arg, state);
            if (!isEntry && isResult(parameter, arg)) giveBack(call, parameter, arg, state);
        });
    }
    // What a function finds in each component has a number, too. So what it copies or leaves as it
    // was is known behind the call.
    void open(const NUR_Function* function, uint32_t* state) {
        check(found_.set(function, nextNumber_));
        for (uint32_t i = 0; i < count(); ++i) state[i] = nextNumber_++;
        forEachInput(function,
                     [&](const Part& part) { state[part.known] = numberOf(part, function); });
    }
    void leave(const NUR_Inst* call, const uint32_t* effect, Vector<uint32_t>& state) {
        const uint32_t found = found_.get(NUR_Inst_GetCallee(call));
        std::ranges::copy(state, before_.begin());
        merged_.clear();
        for (uint32_t i = 0; i < count(); ++i) {
            const uint32_t value = effect[i], from = value - found;
            if (from == i && before_[i]) continue;
            const uint32_t known =
                from < count() ? copied(before_[from]) : valueBehind(call, value);
            // Those that get the same are equal, whatever it is.
            state[i] = known ? known : mergedAt(call, {value, value}, i);
        }
    }

    void begin(uint32_t* state) const {
        for (uint32_t i = 0; i < count(); ++i)
            if (values_.isInput[i / NUR_CHANNEL_COUNT]) state[i] = EqualValues::givenTo(i);
    }
    // Where ways meet, components that have been equal on each of them still are.
    bool join(Vector<uint32_t>& from, uint32_t* into, const void* place) {
        bool isChanged = false;
        merged_.clear();
        for (uint32_t i = 0; i < count(); ++i) {
            const uint32_t before = into[i], now = from[i];
            const bool isSame = before == kUnreached || (before == now && !isMergedAt(place, now));
            into[i] = isSame ? now : mergedAt(place, {before, now}, i);
            isChanged |= into[i] != before;
        }
        return isChanged;
    }
    uint32_t sameAs(uint32_t value) const { return values_.equals.sameAs(value); }
    // Whether what it meets now is certain.
    void setNotes(bool notes) { notes_ = notes; }
    TZC_ERR error() const { return err_; }

  private:
    struct Range {
        const NUR_Symbol* symbol;
        uint32_t offset, regCount, channels;
        bool isCertain;
    };
    struct Part {
        ValueNames::Part key;
        uint32_t known;  // the component of a variable that a debugger knows, else NUR_NONE
        uint32_t offset, channel;
        uint32_t value;
        bool isNew;
    };
    struct Temporary {
        uint32_t writers, value, block;
        const NUR_Function* function;  // that has written it last
        // The call that has given it, and what the function has there: the same value, if it has
        // come from the same stretch of code.
        const NUR_Inst* call = nullptr;
        uint32_t given = 0, givenIn = 0;
        uint32_t sameCount = 0;  // of the last writers that have given it the same value
    };

    // A number may be the first of these, and each that lies some steps from it. Steps are powers
    // of two: however large the numbers are that it is computed from, its low bits are right.
    struct Steps {
        static constexpr uint64_t kWhole = uint64_t{1} << 31;  // that of a number that is known
        bool leadTo(uint32_t number) const { return !((number - first) & (step - 1)); }
        uint64_t step = 1;
        uint32_t first = 0;
    };

    void check(TZC_ERR err) { err_ = err_ ? err_ : err; }

    struct Ways {
        uint32_t before, now;
    };
    // The value of a component where ways meet, or where an index may have chosen it. No
    // instruction gives it, so its number only tells which others are equal.
    static constexpr uint32_t kFirstMerged = 1u << 30;
    static bool isMerged(uint32_t value) { return value >= kFirstMerged && value < kBefore; }
    bool isMergedAt(const void* place, uint32_t value) const {
        const uint32_t* number = isMerged(value) ? places_.find(place) : nullptr;
        return number && value - kFirstMerged - *number * count() < count();
    }
    uint32_t mergedAt(const void* place, Ways ways, uint32_t component) {
        // What nobody knows on one of the ways equals no other.
        const bool isKnown = copied(ways.before) && copied(ways.now);
        const uint32_t* known = isKnown ? merged_.find(ways) : nullptr;
        if (known) return *known;
        if (!places_.contains(place)) check(places_.set(place, places_.size()));
        const uint64_t number = kFirstMerged + uint64_t{places_.get(place)} * count() + component;
        const uint32_t value = number < kBefore ? static_cast<uint32_t>(number) : 0;
        if (isKnown) check(merged_.set(ways, value));
        return value;
    }

    static bool isWhole(const NUR_Operand* operand) {
        return !isBuiltinType(operand->typeId) ||
               builtinType(operand->typeId).kind == NUR_TYPEKIND_MATRIX;
    }
    uint32_t regCountOf(uint32_t typeId) const {
        return std::max(NUR_Type_GetVirRegCount(shader_, typeAt(shader_, typeId), UINT32_MAX), 1u);
    }
    Range rangeOf(const NUR_Operand* operand) const {
        const uint32_t channels = isWhole(operand)  ? uint32_t{NUR_ENABLE_XYZW}
                                  : operand->isDest ? operand->swizzle
                                                    : leadingChannels(typeInfo(operand).channels);
        if (hasRunTimeIndex(operand)) {
            // A register stands for the variable that it belongs to.
            const NUR_Symbol* symbol = operand->symbol;
            const NUR_Symbol* variable =
                symbol->kind == NUR_SYM_VIRREG ? variableOf(symbol) : nullptr;
            if (variable) symbol = variable;
            const uint32_t reserved = symbol->kind == NUR_SYM_VARIABLE && symbol->endVirReg
                                          ? symbol->endVirReg - symbol->firstVirReg
                                          : 0;
            return {symbol, 0, std::max(reserved, regCountOf(symbol->typeId)), channels, false};
        }
        return {operand->symbol, static_cast<uint32_t>(constantOffsetOf(operand)),
                regCountOf(operand->typeId), channels, true};
    }
    Range rangeOf(const NUR_Symbol* parameter) const {
        return {parameter, 0, regCountOf(parameter->typeId), NUR_ENABLE_XYZW, true};
    }
    // Calls visit(part) for what a debugger knows of the parameters that have a value from the
    // start.
    template <class Visit>
    void forEachInput(const NUR_Function* function, const Visit& visit) const {
        for (const uint32_t id : idsOf(function->parameters)) {
            const NUR_Symbol* parameter = NUR_Function_GetSymFromId(function, id);
            if (parameter->storageClass == NUR_STORAGE_OUTPARM) continue;
            forEachPart(rangeOf(parameter), [&](const Part& part) {
                if (part.known != NUR_NONE) visit(part);
            });
        }
    }
    static bool isResult(const NUR_Symbol* parameter, const NUR_Operand* arg) {
        return parameter->storageClass != NUR_STORAGE_INPARM && namesSymbol(arg->kind);
    }
    template <class Visit>
    static void forEachArgument(const NUR_Inst* call, const Visit& visit) {
        const NUR_Inst* parm = call->prev;
        if (!parm || parm->opcode != NUR_OP_PARM || parm->src[0]->kind != NUR_OPND_PARAMETERS)
            return;
        const NUR_Function* callee = NUR_Inst_GetCallee(call);
        const auto args = argsOf(parm->src[0]->parameters);
        for (uint32_t i = 0; i < std::min<size_t>(args.size(), callee->parameters.count); ++i)
            if (args[i])
                visit(NUR_Function_GetSymFromId(callee, callee->parameters.ids[i]), args[i]);
    }
    // A call writes the arguments that it gives results to.
    template <class Visit>
    void forEachDest(const NUR_Inst* inst, const Visit& visit) const {
        if (inst->opcode == NUR_OP_CALL) {
            forEachArgument(inst, [&](const NUR_Symbol* parameter, const NUR_Operand* arg) {
                if (isResult(parameter, arg)) visit(rangeOf(arg));
            });
        } else if (inst->opcode != NUR_OP_PARM && inst->dest && namesSymbol(inst->dest->kind)) {
            visit(rangeOf(inst->dest));
        }
    }
    template <class Visit>
    void forEachPart(const Range& range, const Visit& visit) const {
        for (uint32_t i = range.offset; i < range.offset + range.regCount; ++i)
            for (const uint32_t channel : Channels(range.channels))
                visit(partAt(range.symbol, i, channel));
    }
    Part partAt(const NUR_Symbol* symbol, uint32_t offset, uint32_t channel) const {
        const NUR_Symbol* variable = symbol->kind == NUR_SYM_VIRREG ? variableOf(symbol) : nullptr;
        const uint32_t given = offset;
        if (variable) {
            offset += symbol->regNumber - variable->firstVirReg;
            symbol = variable;
        }
        const bool isReserved = symbol->kind != NUR_SYM_VARIABLE || symbol->endVirReg;
        const uint32_t first =
            symbol->kind == NUR_SYM_VARIABLE ? symbol->firstVirReg : firstRegOf(symbol);
        const uint32_t* number =
            isReserved && first != NUR_NONE ? values_.regs.find(first + offset) : nullptr;
        return {{symbol, NUR_CHANNEL_COUNT * offset + channel, 0},
                number ? NUR_CHANNEL_COUNT * *number + channel : NUR_NONE,
                given,
                channel,
                0,
                false};
    }

    void addInput(const NUR_Symbol* input) {
        if (input->kind != NUR_SYM_VARIABLE) return;
        forEachPart({input, 0, regCountOf(input->typeId), NUR_ENABLE_XYZW, true},
                    [&](const Part& part) {
                        if (part.known != NUR_NONE || temporaries_.contains(part.key)) return;
                        check(values_.equals.inputs.set(part.key, nextNumber_));
                        check(temporaries_.set(part.key, {0, nextNumber_++, 0, nullptr}));
                    });
    }

    // Whether each component is a whole number in a word.
    static bool isWord(const NUR_Operand* operand) {
        const uint32_t scalar = isWhole(operand) ? NUR_NONE : scalarTypeOf(operand->typeId);
        return !operand->modifier && (scalar == NUR_TYPE_INT || scalar == NUR_TYPE_UINT);
    }
    // What the instruction has from a source, as in a + 0, or where it chooses between two that are
    // equal; else 0.
    uint32_t valueThatStays(const NUR_Inst* inst, const Range& dest, const Part& part,
                            const uint32_t* state) {
        if (inst->isPacked || !isWord(inst->dest)) return 0;
        const auto valueIn = [&](uint32_t source) {
            const NUR_Operand* operand = inst->src[source];
            return isWord(operand) ? valueOf(operand, dest, part, state) : 0;
        };
        switch (inst->opcode) {
            case NUR_OP_SELECT:
            case NUR_OP_CSELECT:
                return valueIn(1) == valueIn(2) ? valueIn(1) : 0;
            case NUR_OP_ADD:
            case NUR_OP_OR_BITWISE:
            case NUR_OP_XOR_BITWISE:
                if (valueIn(0) == valueWith(0)) return valueIn(1);
                [[fallthrough]];
            case NUR_OP_SUB:
            case NUR_OP_LSHIFT:
            case NUR_OP_RSHIFT:
                return valueIn(1) == valueWith(0) ? valueIn(0) : 0;
            default:
                return 0;
        }
    }

    // Whether types tell where an access with a run-time index may begin.
    bool hasKnownBegins(const NUR_Operand* access) const {
        return isBuiltinType(access->typeId)
                   ? regCountOf(access->typeId) == 1
                   : typeAt(shader_, access->typeId)->kind == NUR_TYPEKIND_STRUCT;
    }
    // Whether that may be this register of its variable.
    bool mayBeginAt(const NUR_Operand* access, const Range& variable, uint32_t offset,
                    const uint32_t* state) const {
        // An index counts from there. In an array of structures it leads to one member of each.
        const uint32_t start =
            partAt(access->symbol, static_cast<uint32_t>(constantOffsetOf(access)), 0)
                .key.component /
            NUR_CHANNEL_COUNT;
        if (start > offset || !stepsOf(indexIn(access, state)).leadTo(offset - start)) return false;
        // Legacy code has a whole vector for each member.
        const uint32_t known = partAt(variable.symbol, offset, 0).known;
        if (known != NUR_NONE && !values_.mayBeChosen(known / NUR_CHANNEL_COUNT, variable.channels))
            return false;
        const NUR_Type* type = typeAt(shader_, variable.symbol->typeId);
        type = NUR_Type_GetVirRegType(shader_, type, offset);
        while (!isBuiltinType(type->typeId) && type->typeId != access->typeId) {
            const auto fields =
                type->kind == NUR_TYPEKIND_STRUCT ? fieldsOf(type) : std::span<uint32_t>();
            type = typeAt(shader_, fields.empty() ? type->baseTypeId
                                                  : symbolAt(shader_, fields.front())->typeId);
            if (!type) return true;
        }
        return type->typeId == access->typeId ||
               (!isWhole(access) &&
                !(variable.channels & ~leadingChannels(builtinType(type->typeId).channels)));
    }
    // The other elements keep what they have, and so do members that the access cannot reach. One
    // that gets what it has already does, too.
    void applyIndexed(const NUR_Inst* inst, bool isCopy, const Range& variable, uint32_t* state) {
        const NUR_Operand* dest = inst->dest;
        const uint32_t count = regCountOf(dest->typeId);
        bool isKnown = false;
        for (uint32_t i = 0; i < variable.regCount && !isKnown && hasKnownBegins(dest); ++i)
            isKnown = mayBeginAt(dest, variable, i, state);
        uint32_t begin = NUR_NONE, offset = NUR_NONE, firstBegin = NUR_NONE;
        written_.clear();  // what any element gets
        forEachPart(variable, [&](const Part& part) {
            if (std::exchange(offset, part.offset) != part.offset) merged_.clear();
            if (isKnown && begin != part.offset && mayBeginAt(dest, variable, part.offset, state))
                begin = part.offset;
            const bool isReached = !isKnown || (begin != NUR_NONE && part.offset - begin < count);
            const Range element = {variable.symbol, begin, count, variable.channels, true};
            const uint32_t value = !isKnown || !isReached ? 0
                                   : isCopy ? valueOf(inst->src[0], element, part, state)
                                            : numberOf(inst, element, part, state);
            firstBegin = std::min(firstBegin, begin);
            if (notes_ && isCopy && value && begin == firstBegin) {
                Part written = part;
                written.value = value;
                check(written_.push(written));
            }
            // A call may give an element back as it was.
            const uint32_t choice = chosen_.get(value);
            const bool isKept =
                !isReached || (value && value == valueAt(part, state)) ||
                (choice && choice == choiceOf(dest, part.offset - begin, part.channel, state));
            if (part.known != NUR_NONE) {
                const EqualValues::At at = {part.known, inst->sourceLocation};
                noteKept(at, isKept);
                // Once the index is known, either of two assignments on the line may be lost.
                if (notes_ && isReached && values_.equals.assigned.contains(at))
                    names_.assign(
                        names_.partOf(variable.symbol, part.offset, part.channel, at.location), {});
                if (notes_ && isReached)
                    noteOnly(values_.equals.assigned, at, EqualValues::kByIndex);
                // Those of one register that get equal values stay equal if they were.
                if (!isKept)
                    state[part.known] = mergedAt(inst, {state[part.known], value}, part.known);
            } else if (!isKept) {
                keep(part.key, 0);
            }
        });
        for (const Part& part : written_)
            if (const uint32_t choice =
                    choiceOf(dest, part.offset - firstBegin, part.channel, state))
                check(given_.set(choice, sameAs(part.value)));
    }

    void keep(const ValueNames::Part& key, uint32_t value) {
        if (Temporary* temporary = temporaries_.find(key)) {
            const bool isSame = std::exchange(temporary->value, value) == value;
            temporary->sameCount = isSame ? temporary->sameCount + 1 : 1;
            temporary->block = block_;
            temporary->function = function_;
            temporary->call = nullptr;
        }
    }
    // Whether a call has given both the same, which may be another value each time.
    bool areGivenAlike(const Part& part, const Part& other) const {
        const Temporary one = temporaries_.get(part.key), two = temporaries_.get(other.key);
        return one.call && one.call == two.call && one.given == two.given &&
               one.givenIn == two.givenIn && one.block == block_ && two.block == block_;
    }
    uint32_t valueAt(const Part& part, const uint32_t* state) const {
        if (part.known != NUR_NONE) return copied(state[part.known]);
        // One with several writers, as an argument that gets a result, has its value until the code
        // may have come another way, unless they all give the same, as for c ? x : x.
        const Temporary temporary = temporaries_.get(part.key);
        // Each call of a function gives another value, which the caller's copy has to tell apart.
        if (temporary.function != function_ && calls_.get(temporary.function) > 1) return 0;
        const bool isOne = temporary.sameCount >= temporary.writers;
        return isOne || temporary.block == block_ ? temporary.value : 0;
    }
    uint32_t valueOf(const NUR_Operand* source, const Range& dest, const Part& part,
                     const uint32_t* state) {
        if (dest.isCertain && dest.regCount == 1) {
            const uint32_t word = literalIn(shader_, source, part.channel);
            if (word != NUR_NONE) return valueWith(word);
        }
        if (namesSymbol(source->kind) && hasRunTimeIndex(source))
            return valueOfEach(source, part.offset - dest.offset, part.channel, state);
        const Part copied = sourceOf(source, dest, part);
        return copied.key.symbol ? valueAt(copied, state) : 0;
    }
    // Stands for what the operand's index chooses: the same as long as neither that nor any element
    // gets another value. 0 when one of them is not known.
    uint32_t choiceOf(const NUR_Operand* operand, uint32_t distance, uint32_t channel,
                      const uint32_t* state) {
        if (!isIndexedByRegister(operand) || !hasKnownBegins(operand)) return 0;
        const Range variable = rangeOf(operand);
        uint32_t choice = indexIn(operand, state);
        uint32_t offset = static_cast<uint32_t>(constantOffsetOf(operand)) + distance;
        // A member's index has its distance from the element added.
        constexpr uint32_t kOpcodeAt = 16 + 8 * 3;
        const EqualValues::Formula* sum = values_.equals.formulas.find(choice);
        const uint32_t* added = sum && sum->operation >> kOpcodeAt == NUR_OP_ADD
                                    ? values_.equals.words.find(sum->sources[1])
                                    : nullptr;
        offset += added ? *added : 0;
        choice = sameAs(added ? sum->sources[0] : choice);
        const auto narrow = [&](uint32_t value) {
            const Link link = {choice, value};
            if (choice && !chains_.contains(link)) check(chains_.set(link, nextNumber_++));
            choice = choice ? chains_.get(link) : 0;
        };
        narrow(partAt(operand->symbol, offset, 0).key.component);
        if (!isWhole(operand) && !operand->isDest)
            channel = nurSwizzleChannel(operand->swizzle, channel);
        for (uint32_t i = 0; i + distance < variable.regCount; ++i) {
            if (!mayBeginAt(operand, variable, i, state)) continue;
            const uint32_t value = valueAt(partAt(variable.symbol, i + distance, channel), state);
            if (!value) return 0;
            narrow(value);
        }
        return choice;
    }
    // What all elements have that the index may choose; 0 if they differ.
    uint32_t valueOfEach(const NUR_Operand* source, uint32_t distance, uint32_t channel,
                         const uint32_t* state) const {
        const Range variable = rangeOf(source);
        if (!isWhole(source)) channel = nurSwizzleChannel(source->swizzle, channel);
        uint32_t common = 0;
        for (uint32_t i = 0; i + distance < variable.regCount && hasKnownBegins(source); ++i) {
            if (!mayBeginAt(source, variable, i, state)) continue;
            const uint32_t value = valueAt(partAt(variable.symbol, i + distance, channel), state);
            if (!value || (common && value != common)) return 0;
            common = value;
        }
        return common;
    }
    // What a copy puts into the part; without a symbol when nobody knows.
    Part sourceOf(const NUR_Operand* source, const Range& dest, const Part& part) const {
        if (!namesSymbol(source->kind) || hasRunTimeIndex(source) || !dest.isCertain)
            return {.known = NUR_NONE};
        const uint32_t channel =
            isWhole(source) ? part.channel : nurSwizzleChannel(source->swizzle, part.channel);
        const auto offset = static_cast<uint32_t>(constantOffsetOf(source));
        return partAt(source->symbol, offset + part.offset - dest.offset, channel);
    }
    uint32_t valueWith(uint32_t word) {
        uint32_t value = words_.get(word);
        if (!value) {
            value = nextNumber_++;
            check(words_.set(word, value));
            check(values_.equals.words.set(value, word));
        }
        return value;
    }
    // The first instruction that reads the same input of the same vertex, which gives each of them
    // its value; null when it may be another one each time.
    const NUR_Inst* firstReadLike(const NUR_Inst* inst, const Range& dest, const uint32_t* state) {
        const NUR_Operand* input = inst->src[0];
        if (inst->opcode != NUR_OP_ATTR_LD || dest.regCount > 1 || !namesSymbol(input->kind) ||
            hasRunTimeIndex(input) || input->symbol->storageClass != NUR_STORAGE_IN ||
            input->swizzle != NUR_SWIZZLE_XYZW)
            return nullptr;
        const bool hasOffset = inst->src[2]->kind != NUR_OPND_UNDEF;
        const uint32_t offset = hasOffset ? numberIn(inst, 2) : 0, vertex = vertexIn(inst, state);
        if (offset == NUR_NONE || vertex == NUR_NONE) return nullptr;
        const ValueNames::Part key = {
            input->symbol, offset + static_cast<uint32_t>(constantOffsetOf(input)), vertex};
        if (!reads_.contains(key)) check(reads_.set(key, inst));
        return reads_.get(key, inst);
    }
    // A temporary may have a copy of the input that has the vertex's number.
    uint32_t vertexIn(const NUR_Inst* inst, const uint32_t* state) const {
        constexpr uint32_t kOfValue = 1u << 31;
        const NUR_Operand* vertex = inst->src[1];
        if (!namesSymbol(vertex->kind) || hasRunTimeIndex(vertex)) return vertexOf(inst);
        const uint32_t value =
            valueAt(partAt(vertex->symbol, static_cast<uint32_t>(constantOffsetOf(vertex)),
                           nurSwizzleChannel(vertex->swizzle, NUR_CHANNEL_X)),
                    state);
        return value && value < endOfInputs_ ? kOfValue | value : vertexOf(inst);
    }
    // The word of memory that a load gives to the channel; without a symbol for all else.
    static ValueNames::Part wordLoadedBy(const NUR_Inst* inst, uint32_t channel) {
        if (inst->opcode != NUR_OP_LOAD || isWhole(inst->dest)) return {};
        const NUR_Operand* base = inst->src[0];
        const uint32_t type = scalarTypeOf(inst->dest->typeId), offset = numberIn(inst, 1);
        const bool isWord = type == NUR_TYPE_FLOAT || type == NUR_TYPE_INT || type == NUR_TYPE_UINT;
        const bool isInOrder = !(inst->dest->swizzle & (inst->dest->swizzle + 1));
        if (!isWord || !isInOrder || inst->dest->modifier || offset == NUR_NONE ||
            !namesSymbol(base->kind) || hasRunTimeIndex(base) ||
            base->symbol->qualifier & NUR_QUALIFIER_VOLATILE)
            return {};
        return {base->symbol, offset + 4 * channel, static_cast<uint32_t>(constantOffsetOf(base))};
    }
    uint32_t newValue(const NUR_Inst* inst, const Range& dest, const Part& part,
                      const uint32_t* state) {
        const ValueNames::Part word = wordLoadedBy(inst, part.channel);
        if (const uint32_t* known = loaded_.find(word)) return *known;
        const uint32_t number = numberOf(inst, dest, part, state);
        if (word.symbol) check(loaded_.set(word, number));
        return number;
    }
    uint32_t numberOf(const NUR_Inst* inst, const Range& dest, const Part& part,
                      const uint32_t* state) {
        const NUR_Inst* read = firstReadLike(inst, dest, state);
        if (read) inst = read;
        if (!firstNumbers_.contains(inst)) {
            check(firstNumbers_.set(inst, nextNumber_));
            nextNumber_ += NUR_CHANNEL_COUNT * dest.regCount;
        }
        const uint32_t number = firstNumbers_.get(inst) +
                                NUR_CHANNEL_COUNT * (part.offset - dest.offset) +
                                firstLike(inst, dest, part.channel, state);
        if (read) check(values_.equals.reads.set(number));
        noteFormula(number, inst, dest, part, state);
        if ((inst->opcode == NUR_OP_ADD || inst->opcode == NUR_OP_MUL) && isWord(inst->dest))
            noteSteps(number, inst, dest, part, state);
        return number;
    }
    void noteSteps(uint32_t number, const NUR_Inst* inst, const Range& dest, const Part& part,
                   const uint32_t* state) {
        const auto stepsIn = [&](uint32_t source) {
            const NUR_Operand* operand = inst->src[source];
            return isWord(operand) && !isModifiedOrShifted(operand)
                       ? stepsOf(valueOf(operand, dest, part, state))
                       : Steps{};
        };
        const Steps one = stepsIn(0), two = stepsIn(1);
        const bool isSum = inst->opcode == NUR_OP_ADD;
        const uint64_t distances =
            isSum ? one.step | two.step
                  : one.step * two.step | one.step * two.first | two.step * one.first;
        check(steps_.set(number, {std::min(distances & -distances, Steps::kWhole),
                                  isSum ? one.first + two.first : one.first * two.first}));
    }
    Steps stepsOf(uint32_t value) const {
        const uint32_t* word = values_.equals.words.find(value);
        return word ? Steps{Steps::kWhole, *word} : steps_.get(value, {});
    }
    uint32_t indexIn(const NUR_Operand* access, const uint32_t* state) const {
        const NUR_Symbol* index =
            isIndexedByRegister(access) ? symbolAt(shader_, indexSymbolId(access)) : nullptr;
        return index ? valueAt(partAt(index, 0, access->indexMode - NUR_INDEX_X), state) : 0;
    }
    void noteFormula(uint32_t number, const NUR_Inst* inst, const Range& dest, const Part& part,
                     const uint32_t* state) {
        EqualValues::Formula formula = {
            uint64_t{inst->opcode} << 16 | inst->condition << 8 | inst->dest->rounding,
            {},
            firstNumbers_.get(inst)};
        // What it was as long as less was known.
        check(values_.equals.same.set(number, number));
        if (!NUR_Inst_IsComponentwise(inst) || NUR_Inst_IsPartialDestWrite(inst) ||
            inst->isPacked || inst->dest->modifier || dest.regCount > 1 ||
            inst->srcCount > EqualValues::Formula::kMaxSources)
            return;
        const auto addType = [&](const NUR_Operand* operand) {
            formula.operation = formula.operation << 8 | scalarTypeOf(operand->typeId);
        };
        addType(inst->dest);
        for (uint32_t i = 0; i < inst->srcCount; ++i) {
            const NUR_Operand* source = inst->src[i];
            if (isWhole(source) || isModifiedOrShifted(source)) return;
            formula.sources[i] = valueOf(source, dest, part, state);
            // What ways have merged may be another value in each round of a loop.
            if (!formula.sources[i] || isMerged(formula.sources[i])) return;
            addType(source);
        }
        if (notes_) check(values_.equals.formulas.set(number, formula));
        formula.first = 0;
        for (uint32_t& source : formula.sources) source = sameAs(source);
        if (!results_.contains(formula)) check(results_.set(formula, nextNumber_++));
        check(values_.equals.same.set(number, results_.get(formula)));
    }
    // The first channel for which the instruction computes the same, as x in v.yy * 2.
    uint32_t firstLike(const NUR_Inst* inst, const Range& dest, uint32_t channel,
                       const uint32_t* state) const {
        if (!NUR_Inst_IsComponentwise(inst) || inst->isPacked || dest.regCount > 1) return channel;
        const auto readsSame = [&](const NUR_Operand* source, uint32_t other) {
            const uint32_t from = nurSwizzleChannel(source->swizzle, channel);
            const uint32_t otherFrom = nurSwizzleChannel(source->swizzle, other);
            if (source->kind == NUR_OPND_IMMEDIATE || from == otherFrom) return true;
            const uint32_t word = literalIn(shader_, source, channel);
            if (word != NUR_NONE) return word == literalIn(shader_, source, other);
            if (!namesSymbol(source->kind) || hasRunTimeIndex(source)) return false;
            const auto offset = static_cast<uint32_t>(constantOffsetOf(source));
            const Part part = partAt(source->symbol, offset, from);
            const Part otherPart = partAt(source->symbol, offset, otherFrom);
            const uint32_t value = valueAt(part, state);
            return value ? value == valueAt(otherPart, state) : areGivenAlike(part, otherPart);
        };
        for (const uint32_t other : Channels(inst->dest->swizzle & ((1u << channel) - 1)))
            if (std::ranges::all_of(sourcesOf(inst), [&](const NUR_Operand* source) {
                    return !isWhole(source) && readsSame(source, other);
                }))
                return other;
        return channel;
    }

    void noteKept(EqualValues::At at, bool isKept) {
        if (notes_)
            check(values_.equals.keeps.set(at, isKept && values_.equals.keeps.get(at, true)));
    }
    void noteOnly(Map<EqualValues::At, uint32_t>& notes, EqualValues::At at, uint32_t value) {
        const uint32_t* old = notes.find(at);
        check(notes.set(at, old && *old != value ? 0 : value));
    }
    void enter(const NUR_Inst* call, const NUR_Symbol* parameter, const NUR_Operand* arg,
               uint32_t* state) {
        const Range range = rangeOf(parameter);
        forEachPart(range, [&](const Part& part) {
            if (part.known == NUR_NONE) return;
            const uint32_t value = valueOf(arg, range, part, state);
            arguments_[part.known] = value;
            if (notes_) {
                const EqualValues::At at = {part.known, call->sourceLocation};
                // Several calls on the line may give it several values.
                const uint32_t* other = values_.equals.arguments.find(at);
                if (other && (!value || value != *other))
                    names_.assign(names_.partOf(parameter, part.offset, part.channel, at.location),
                                  {});
                noteOnly(values_.equals.arguments, at, value);
            }
            const uint32_t number = numberOf(part, NUR_Inst_GetCallee(call));
            state[part.known] = number;
            if (!notes_) return;
            // It is that of the argument, if all calls give it the same.
            const uint32_t same = value ? sameAs(value) : number;
            check(values_.equals.same.set(
                number, values_.equals.same.get(number, same) == same ? same : number));
        });
    }
    // What a parameter begins with.
    uint32_t numberOf(const Part& parameter, const NUR_Function* function) {
        uint32_t& number = parameters_[parameter.known];
        if (!number) {
            number = nextNumber_++;
            check(values_.equals.parameters.set(number, {parameter.known, function->symbolId}));
        }
        return number;
    }
    // What the caller knows of a value that the function has left: an argument, or a literal.
    uint32_t valueBehind(const NUR_Inst* call, uint32_t value) const {
        const EqualValues::Parameter* parameter = values_.equals.parameters.find(value);
        if (parameter && parameter->callee == NUR_Inst_GetCallee(call)->symbolId)
            return arguments_[parameter->component];
        return values_.equals.words.contains(value) ? value : 0;
    }
    void giveBack(const NUR_Inst* call, const NUR_Symbol* parameter, const NUR_Operand* arg,
                  uint32_t* state) {
        const Range range = rangeOf(arg);
        const bool isWholeArg = range.isCertain && arg->typeId == parameter->typeId &&
                                !(range.channels & (range.channels + 1));
        forEachPart(range, [&](const Part& part) {
            const Part from = partAt(parameter, part.offset - range.offset, part.channel);
            const bool isKnown = isWholeArg && from.known != NUR_NONE;
            const uint32_t value = isKnown ? copied(state[from.known]) : 0;
            if (part.known == NUR_NONE) {
                keep(part.key, value);
                const Temporary result = temporaries_.get(from.key);
                Temporary* temporary = temporaries_.find(part.key);
                if (temporary && isWholeArg && result.writers == 1 && result.value) {
                    temporary->call = call;
                    temporary->given = result.value;
                    temporary->givenIn = result.block;
                }
                return;
            }
            const EqualValues::At at = {part.known, call->sourceLocation};
            noteKept(at, value && value == state[part.known]);
            state[part.known] = value;
            // The line may have assigned the argument before the call does.
            if (notes_) noteOnly(values_.equals.assigned, at, isMerged(value) ? 0 : value);
        });
    }

    const NUR_Shader* shader_;
    DebugValues& values_;
    ValueNames& names_;
    Map<ValueNames::Part, Temporary> temporaries_;
    Map<const NUR_Inst*, uint32_t> firstNumbers_;
    Map<ValueNames::Part, const NUR_Inst*> reads_;  // by input, its offset, and the vertex
    Map<ValueNames::Part, uint32_t> loaded_;        // the words of memory that nothing has written
    Map<uint32_t, uint32_t> words_;                 // the values that literals give
    Vector<Part> written_;
    Vector<uint32_t> parameters_;                  // by component, the value that it begins with
    Vector<uint32_t> arguments_;                   // likewise, what the last call has given it
    Vector<uint32_t> before_;                      // what components had before that
    Map<const NUR_Function*, uint32_t> found_;     // the first number of what it begins with
    Map<const NUR_Function*, uint32_t> calls_;     // how many lead there
    Map<EqualValues::Formula, uint32_t> results_;  // of all that compute it
    Map<const void*, uint32_t> places_;            // where values merge
    Map<Ways, uint32_t> merged_;                   // those of the place at hand
    Map<uint32_t, uint32_t> chosen_;               // by value, the choice that has read it
    Map<uint32_t, Steps> steps_;                   // by value, if that is a whole number
    struct Link {
        uint32_t choice, value;
    };
    Map<Link, uint32_t> chains_;     // choices: of an index's value, and then of one element each
    Map<uint32_t, uint32_t> given_;  // by choice, what was put there with that index, or read
    const NUR_Function* function_ = nullptr;  // whose code it is that runs
    uint32_t nextNumber_ = 0;
    uint32_t endOfInputs_ = 0;  // the first number that no input has
    uint32_t block_ = 0;        // counts the stretches of code that run as a whole
    bool notes_ = false;
    TZC_ERR err_ = TZC_OK;
};

}  // namespace

// Whether the code may come here from another line, be it that of a function, or for another round
// of a loop.
template <class Same>
static bool mayBegin(const NUR_Inst* inst, const Set<const NUR_Inst*>& loops, const Same& isSame) {
    const NUR_Inst* other = inst->prev;
    for (; other && (other->opcode == NUR_OP_LABEL || other->opcode == NUR_OP_JMP ||
                     other->opcode == NUR_OP_NOP);
         other = other->prev) {
        if (loops.contains(other)) return true;
        const bool isLabel = other->opcode == NUR_OP_LABEL;
        for (const NUR_Link* link = isLabel ? other->dest->label->referrers : nullptr; link;
             link = link->next)
            if (!isSame(static_cast<const NUR_Inst*>(link->reference))) return true;
    }
    return !other || other->opcode == NUR_OP_CALL || !isSame(other);
}

TZC_ERR tzc::noteEqualValues(NUR_Shader* shader, TZC_MM* mm) {
    constexpr uint32_t kMaxKnown = 1 << 21;
    DebugValues& values = *debugValuesOf(shader);
    Numbering numbering(shader, values, historyOf(shader)->names, mm);
    TZC_TRY(numbering.prepare());
    const uint32_t count = numbering.count();
    Vector<uint32_t> last(mm);
    TZC_TRY(last.resize(count));
    Set<const NUR_Inst*> labels(mm), loops(mm);
    for (const NUR_Inst* inst : AllInsts(shader)) {
        if (inst->opcode == NUR_OP_LABEL) TZC_TRY(labels.set(inst));
        const NUR_Label* target = jumpTarget(inst);
        if (target && labels.contains(target->definition)) TZC_TRY(loops.set(target->definition));
    }
    const auto noteAt = [&](uint32_t component, uint32_t location, uint32_t value) {
        const uint32_t* known = values.equals.values.find({component, location});
        return known && *known == value
                   ? TZC_OK
                   : values.equals.values.set({component, location}, known ? 0 : value);
    };
    // The first component with a value is the twin of all others that have it.
    Map<uint32_t, uint32_t> firsts(mm);
    const auto noteTwins = [&](uint32_t location, const uint32_t* state) {
        Vector<EqualValues::Twins>& all = values.equals.twins;
        if (const EqualValues::Range* known = values.equals.twinsAt.find(location)) {
            for (auto& [one, other] : std::span(all).subspan(known->first, known->count))
                if (!state[one] || numbering.sameAs(state[one]) != numbering.sameAs(state[other]))
                    one = other;
            return TZC_OK;
        }
        firsts.clear();
        const uint32_t begin = all.size();
        for (uint32_t i = 0; i < count; ++i) {
            const uint32_t value = numbering.sameAs(SureValue::copied(state[i]));
            if (!value) continue;
            if (const uint32_t* first = firsts.find(value))
                TZC_TRY(all.push({*first, i}));
            else
                TZC_TRY(firsts.set(value, i));
        }
        return values.equals.twinsAt.set(location, {begin, all.size() - begin});
    };
    const auto note = [&](const NUR_Inst* inst, const uint32_t* state, bool isBefore) -> TZC_ERR {
        numbering.setNotes(isBefore);
        if (!values.speaksForLine(inst)) return TZC_OK;
        const uint32_t location = inst->sourceLocation;
        TZC_TRY(noteTwins(location, state));
        // The line goes on behind a call with what that has changed.
        const bool isStart =
            isBefore
                ? mayBegin(inst, loops,
                           [&](const NUR_Inst* other) { return other->sourceLocation == location; })
                : inst->opcode == NUR_OP_CALL;
        const bool isLineStart =
            isStart && (!isBefore || mayBegin(inst, loops, [&](const NUR_Inst* other) {
                return other->sourceLine == inst->sourceLine;
            }));
        for (uint32_t i = 0; i < count; ++i) {
            // What the line itself assigns counts from the next one on, unless it is the first.
            if (!isStart && last[i] != SureValue::kBefore) continue;
            last[i] = state[i];
            if (state[i] == SureValue::kBefore) continue;
            TZC_TRY(noteAt(i, location, state[i]));
            if (isLineStart) TZC_TRY(noteAt(i, EqualValues::lineOf(location), state[i]));
        }
        return values.equals.values.size() > kMaxKnown ? TZC_ERR_OUT_OF_RESOURCES : TZC_OK;
    };
    TZC_TRY(ValueFlow<Numbering>(mm, count, numbering).follow(shader->mainFunction, note));
    return numbering.error();
}
