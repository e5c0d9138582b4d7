/*
 * Interprets a shader instruction by instruction and collects its outputs, vertices and memory, or
 * the first error. evaluateGroup gives each invocation a run of its own over one common memory and
 * resumes the runs in turn, each up to its next barrier. Within a run, next_ already points behind
 * the current instruction when step is called, and jumps, calls and returns steer by overwriting
 * it. Errors are thrown as EvalError from any depth and turned into text by run and finish.
 */
#include "bed/eval.h"

#include <algorithm>
#include <list>

#include "bed/eval_run.h"
#include "hep_test.h"
#include "nur/opcode_table.h"
#include "nur/type_table.h"
#include "nur/views.h"
#include "support/dumper.h"
#include "tzc/nur_api.h"

using namespace tzc;

// Keeps the bits of each float and not its value: 1.0 becomes 0x3f800000.
std::vector<uint32_t> evalFloats(std::initializer_list<float> values) {
    std::vector<uint32_t> words;
    for (const float value : values) words.push_back(std::bit_cast<uint32_t>(value));
    return words;
}

EvalResult evaluate(NUR_Shader* shader, const EvalInput& input) {
    return evaluateGroup(shader, {&input, 1})[0];
}

// Needs at least one invocation, since the memory is set up from the first one's input alone.
std::vector<EvalResult> evaluateGroup(NUR_Shader* shader, std::span<const EvalInput> invocations) {
    EvalMemory memory(shader, invocations[0]);
    std::list<EvalRun> runs;
    for (const EvalInput& input : invocations) runs.emplace_back(shader, input, memory);
    // Each round runs every invocation to its next barrier or its end, and counts those at a
    // barrier. Of four, a count of 4 starts another round, 0 ends the loop, and 3 fails them all.
    // A run that broke off with an error counts as not arrived, but keeps its own message.
    for (size_t waiting = runs.size(); waiting;) {
        waiting = std::ranges::count_if(runs, &EvalRun::run);
        if (waiting && waiting != runs.size()) {
            for (EvalRun& run : runs) run.fail("not all invocations come to the barrier");
            break;
        }
    }
    std::vector<EvalResult> results;
    for (EvalRun& run : runs) results.push_back(run.finish());
    return results;
}

EvalRun::EvalRun(NUR_Shader* shader, const EvalInput& input, EvalMemory& memory)
    : shader_(shader), input_(input), state_(shader, input, memory) {}

std::string EvalRun::describe(const std::string& what) const {
    // There is no instruction to show when the error arises behind the last one of a function, as
    // when arguments are passed back there.
    if (!inst_) return what;
    char buffer[1024];
    TZC_DUMPER dumper;
    tzcDumper_Initialize(&dumper, nullptr, nullptr, buffer, sizeof buffer);
    dumper.shader = shader_;
    hepTestCaptureConsole();
    NUR_Inst_Dump(&dumper, inst_);
    tzcDumper_DumpBuffer(&dumper);
    std::string text = hepTestTakeConsole();
    while (text.ends_with('\n')) text.pop_back();
    // The last frame names the function that is being executed, so the text reads "function:
    // instruction: what".
    const NUR_Symbol* name = symbolAt(shader_, frames_.back().function->symbolId);
    return textAt(shader_, name->nameId) + (": " + text) + ": " + what;
}

// ---------------------------------------------------------------- control flow

bool EvalRun::run() {
    try {
        // No steps yet means the first call. Later calls go on at inst_, which the last barrier
        // left on the instruction behind it.
        if (!result_.steps) {
            state_.start();
            enter(shader_->mainFunction, nullptr);
            inst_ = next_;
        }
        while (!frames_.empty() && !result_.isKilled) {
            if (!inst_) {  // behind the function's last instruction
                // A function that ends without RET returns here all the same.
                leave();
                inst_ = next_;
                continue;
            }
            // The count goes on across barriers. With a limit of 100, the step numbered 101
            // throws.
            if (++result_.steps > input_.maxSteps) throw EvalError{"the shader does not end"};
            next_ = inst_->next;
            step();
            // Noted before inst_ moves on, so that the next call of run does not meet the same
            // barrier again.
            const bool isBarrier = inst_->opcode == NUR_OP_BARRIER;
            inst_ = next_;
            if (isBarrier) return true;
        }
    } catch (const EvalError& error) {
        fail(describe(error.what));
    }
    return false;
}

// The first error stays, since later ones may just follow from it.
void EvalRun::fail(const std::string& error) {
    if (result_.error.empty()) result_.error = error;
}

EvalResult EvalRun::finish() {
    // After an error the outputs and the memory are not collected. Otherwise the memory is read
    // when all runs of the group have stopped, so each result shows what the whole group left.
    if (!result_.error.empty()) return result_;
    try {
        result_.outputs = state_.outputs();
        result_.memory = state_.memory.contents();
    } catch (const EvalError& error) {
        fail(error.what);
    }
    return result_;
}

void EvalRun::step() {
    switch (inst_->opcode) {
        // Runs take turns and do not overlap, so these have nothing to do here. Stopping at a
        // barrier is the work of run.
        case NUR_OP_NOP:
        case NUR_OP_BARRIER:
        case NUR_OP_MEM_BARRIER:
        case NUR_OP_FLUSH:
            return;
        case NUR_OP_LABEL:
            return enterLabel();
        case NUR_OP_JMP:
            return jump();
        case NUR_OP_JMPC:
        case NUR_OP_JMP_ANY:
            if (isJumpTaken()) jump();
            return;
        case NUR_OP_PARM:
            if (inst_->src[0]->kind != NUR_OPND_PARAMETERS) throw EvalError{"no arguments"};
            // Kept until the next CALL, where enter uses them up.
            args_ = inst_->src[0]->parameters;
            return;
        case NUR_OP_CALL:
            return enter(NUR_Inst_GetCallee(inst_), inst_);
        case NUR_OP_RET:
            return leave();
        case NUR_OP_KILL: {
            // One channel that holds is enough to kill. The loop still looks at the rest, so an
            // undefined channel is reported even behind one that holds.
            const auto results = conditions();
            for (const EvalWord& holds : results) {
                if (!holds.isDefined) throw EvalError{"depends on a value that nobody wrote"};
                if (holds.bits) result_.isKilled = true;
            }
            return;
        }
        case NUR_OP_EMIT0:
            // The vertex takes a copy of the outputs, which are then forgotten, so that a value of
            // this vertex does not pass for one written for the next.
            result_.vertices.push_back(state_.outputs());
            return state_.forgetOutputs();
        case NUR_OP_RESTART0:
            // An empty entry between the vertices marks the restart.
            result_.vertices.emplace_back();
            return;
        case NUR_OP_PHI:
        case NUR_OP_SPV_PHI:
            return choosePhis();
        default:
            return compute();
    }
}

void EvalRun::enter(NUR_Function* function, NUR_Inst* call) {
    constexpr size_t kMaxDepth = 100;
    if (!function) throw EvalError{"no such function"};
    if (frames_.size() == kMaxDepth) throw EvalError{"calls without end"};
    // Done before the new frame is pushed, so an error in the arguments is told of the caller.
    if (args_) passArguments(function, args_, false);
    // The frame keeps the caller's label and arguments, because the callee sets both anew: the
    // label for its own phis, the arguments for its own calls. Clearing args_ also keeps a later
    // CALL without PARM from using old ones.
    frames_.push_back({function, call, args_, label_});
    label_ = nullptr;
    args_ = nullptr;
    next_ = firstInst(function);
}

void EvalRun::leave() {
    // A copy, since pop_back destroys the original.
    const Frame frame = frames_.back();
    frames_.pop_back();
    label_ = frame.label;
    // The outermost function has no call, so next_ becomes null and run ends with no frames left.
    next_ = frame.call ? frame.call->next : nullptr;
    if (frame.args) passArguments(frame.function, frame.args, true);
}

void EvalRun::passArguments(const NUR_Function* callee, const NUR_Parameters* args, bool isReturn) {
    const auto parameters = idsOf(callee->parameters);
    if (parameters.size() != args->count) throw EvalError{"another number of arguments"};
    for (uint32_t i = 0; i < args->count; ++i) {
        const NUR_Symbol* parameter =
            NUR_Function_GetSymFromId(const_cast<NUR_Function*>(callee), parameters[i]);
        const uint32_t role = parameter->storageClass;
        const NUR_Operand* arg = args->args[i];
        // On entry outparms are skipped, on return inparms. A parameter of any other storage class
        // is copied both ways.
        if (role == (isReturn ? NUR_STORAGE_INPARM : NUR_STORAGE_OUTPARM)) continue;
        // Whole values are copied register by register, without swizzle or modifier.
        if (isAggregate(parameter->typeId)) {
            const Place place = placeOf(arg);
            for (uint32_t reg = 0; reg < regCountOf(parameter->typeId); ++reg) {
                EvalRegister& inside = state_.registerOf(parameter, reg);
                EvalRegister& outside = registerAt(place, reg);
                (isReturn ? outside : inside) = isReturn ? inside : outside;
            }
            continue;
        }
        EvalRegister& value = state_.registerOf(parameter, 0);
        if (!isReturn) {
            value = read(arg);
            continue;
        }
        // Each component goes back to the channel that it is read from.
        const Place place = placeOf(arg);
        EvalRegister& target = registerAt(place);
        // For a vec2 passed as an argument with swizzle yz, component 0 goes to channel 1 and
        // component 1 to channel 2, each moved on by the shift of the hardware register.
        for (uint32_t channel = 0; channel < builtinType(parameter->typeId).channels; ++channel) {
            target[nurSwizzleChannel(arg->swizzle, channel) + place.shift] = value[channel];
        }
    }
}

void EvalRun::jump() {
    const NUR_Label* label = jumpTarget(inst_);
    if (!label || !label->definition) throw EvalError{"a jump to nowhere"};
    // Lands on the label's defining instruction and not behind it, so that enterLabel notes the
    // block after a jump just as after falling in.
    next_ = label->definition;
}

// All channels must meet the condition. That two vectors differ takes but one.
bool EvalRun::isJumpTaken() {
    const auto results = conditions();
    bool all = true, any = false;
    // A channel that holds sets any, one that does not clears all. For 1 and 0 that leaves any
    // true and all false: a jump on NE is taken, one on LT is not.
    for (const EvalWord& holds : results) {
        if (!holds.isDefined) throw EvalError{"depends on a value that nobody wrote"};
        (holds.bits ? any : all) = holds.bits;
    }
    const bool takesAny = inst_->opcode == NUR_OP_JMP_ANY || inst_->condition == NUR_COND_NE ||
                          inst_->condition == NUR_COND_ANYMSB;
    return takesAny ? any : all;
}

void EvalRun::enterLabel() {
    // The phis behind this label choose by the block that control came from, which is the last
    // label passed in this function.
    previousLabel_ = label_;
    label_ = inst_->dest->label;
}

// All phis of a block read their values before the first one is written.
void EvalRun::choosePhis() {
    struct Choice {
        const NUR_Operand* dest;
        std::vector<EvalRegister> value;
    };
    // Take a = phi(b) and b = phi(a) with a = 1 and b = 2. Collecting first gives a = 2 and b = 1;
    // writing at once would give 2 and 2.
    std::vector<Choice> choices;
    // The whole row of phis is done in one step, and next_ ends on the first instruction behind
    // it.
    for (next_ = inst_; next_ && next_->opcode == inst_->opcode; next_ = next_->next) {
        if (next_->src[0]->kind != NUR_OPND_PHI) throw EvalError{"a phi without values"};
        const auto operands = operandsOf(next_->src[0]->phi);
        const auto chosen = std::find_if(operands.begin(), operands.end(), [&](const auto& entry) {
            return entry.label == previousLabel_;
        });
        if (chosen == operands.end()) throw EvalError{"no value for the block that was left"};
        Choice& choice = choices.emplace_back(Choice{next_->dest, {}});
        if (isAggregate(next_->dest->typeId)) {
            const Place place = placeOf(chosen->value);
            for (uint32_t i = 0; i < regCountOf(next_->dest->typeId); ++i) {
                choice.value.push_back(registerAt(place, i));
            }
        } else {
            choice.value.push_back(read(chosen->value));
        }
    }
    for (const Choice& choice : choices) {
        // Goes straight to write, so neither saturation nor narrowing to the type of dest takes
        // place.
        for (uint32_t i = 0; i < choice.value.size(); ++i) write(choice.dest, choice.value[i], i);
    }
}

// ---------------------------------------------------------------- operands

EvalType EvalRun::typeOf(const NUR_Operand* operand) const {
    const auto type = evalTypeOf(operand->typeId);
    if (!type) throw EvalError{"a type that is not known"};
    return *type;
}

uint32_t EvalRun::regCountOf(uint32_t typeId) const {
    const NUR_Type* type = typeAt(shader_, typeId);
    return type ? NUR_Type_GetVirRegCount(shader_, type, UINT32_MAX) : 1;
}

bool EvalRun::isAggregate(uint32_t typeId) const {
    // A matrix has a built-in type but is handled whole, like a struct. The order matters:
    // builtinType is asked only about built-in types.
    return !isBuiltinType(typeId) || builtinType(typeId).kind == NUR_TYPEKIND_MATRIX;
}

uint32_t EvalRun::indexValue(const EvalWord& word, uint32_t typeId) const {
    if (!word.isDefined) throw EvalError{"an index that nobody wrote"};
    if (evalTypeOf(typeId) != EvalType::Float) return word.bits;
    // A float index is cut towards zero, so 2.7 selects 2. Other types keep their bits, and a
    // negative index works by wrapping: 5 + 0xffffffff is 4.
    return *evalConvert(word.bits, EvalType::Float, EvalType::Int, NUR_ROUND_RTZ, false);
}

EvalRun::Place EvalRun::placeOf(const NUR_Operand* operand) {
    if (operand->kind != NUR_OPND_SYMBOL && operand->kind != NUR_OPND_VIRREG) {
        throw EvalError{"an operand that has no place"};
    }
    uint32_t offset = operand->subIndex;
    if (operand->isImmediateIndex) {
        offset += static_cast<uint32_t>(operand->index);
    } else if (isIndexedByRegister(operand)) {
        const NUR_Symbol* index = symbolAt(shader_, indexSymbolId(operand));
        if (!index) throw EvalError{"an index register that does not exist"};
        // Once registers are allocated the index lives in the hardware register of its symbol,
        // before that under the symbol itself.
        const EvalRegister& value = shader_->isRegsAllocated
                                        ? state_.hardwareRegister(index->hwRegister)
                                        : state_.registerOf(index, 0);
        offset += indexValue(value[operand->indexMode - NUR_INDEX_X], index->typeId);
    } else if (operand->indexMode) {
        throw EvalError{"a way of indexing that is not known"};
    }
    const NUR_Symbol* symbol = operand->symbol;
    // A place without a symbol means a hardware register: register 4 with offset 2 is register 6,
    // and hwChannel becomes the shift. Operands on uniforms stay with their symbol even when they
    // have a hardware register.
    if (operand->flags & NUR_OPNDFLAG_HAS_HW_REG && !hasUniform(symbol)) {
        return {nullptr, operand->hwRegister + offset, operand->hwChannel};
    }
    return {symbol, offset, 0};
}

EvalRegister& EvalRun::registerAt(const Place& place, uint32_t offset) {
    if (!place.symbol) return state_.hardwareRegister(place.offset + offset);
    return state_.registerOf(place.symbol, place.offset + offset);
}

EvalRegister EvalRun::read(const NUR_Operand* operand) {
    EvalRegister value;
    switch (operand->kind) {
        case NUR_OPND_UNDEF:
            // Not an error in itself. Complaints come where a channel that nobody wrote decides
            // something, as in isJumpTaken or indexValue.
            return value;
        case NUR_OPND_IMMEDIATE:
            value.fill({operand->immediate, true});
            return readFrom(operand, value, 0);
        case NUR_OPND_CONST: {
            const NUR_Const* constant = constantAt(shader_, operand->constId);
            if (!constant) throw EvalError{"a constant that does not exist"};
            return readFrom(operand, evalConstant(constant)[0], 0);
        }
        default:
            break;
    }
    const Place place = placeOf(operand);
    if (place.symbol &&
        (place.symbol->kind == NUR_SYM_UBO || place.symbol->kind == NUR_SYM_BUFFER)) {
        // A block reads as its address in channel 0 and its size in bytes in channel 1: ten words
        // give 40.
        const EvalMemory::Block& block = state_.memory.blockOf(place.symbol, place.offset);
        value[0] = {block.address, true};
        value[1] = {static_cast<uint32_t>(block.words.size() * 4), true};
        return readFrom(operand, value, 0);
    }
    return readFrom(operand, registerAt(place), place.shift);
}

EvalRegister EvalRun::readFrom(const NUR_Operand* operand, const EvalRegister& value,
                               uint32_t shift) {
    const uint32_t modifier = operand->modifier;
    // The type is looked up only if there is a modifier, so a plain read works for types that
    // typeOf does not know.
    const bool isFloat = modifier && typeOf(operand) == EvalType::Float;
    const auto negate = [&](uint32_t bits) { return isFloat ? bits ^ 0x80000000 : 0 - bits; };
    const auto absolute = [&](uint32_t bits) {
        if (isFloat) return bits & 0x7fffffff;
        return typeOf(operand) == EvalType::Int && bits >> 31 ? 0 - bits : bits;
    };
    EvalRegister result;
    for (uint32_t channel = 0; channel < NUR_CHANNEL_COUNT; ++channel) {
        const uint32_t from = nurSwizzleChannel(operand->swizzle, channel) + shift;
        // With a shift, a swizzle can point behind the register. Such channels keep the initial
        // state of result.
        if (from >= NUR_CHANNEL_COUNT) continue;
        EvalWord word = value[from];
        word.bits = evalNarrow(operand->typeId, word.bits);
        // The order decides the sign when both are set: 5 becomes -5 and then 5 if negated first,
        // otherwise 5 and then -5.
        const bool negatesFirst = operand->modifierOrder == NUR_MODORDER_NEG_FIRST;
        if (modifier & NUR_SRCMOD_NEG && negatesFirst) word.bits = negate(word.bits);
        if (modifier & NUR_SRCMOD_ABS) word.bits = absolute(word.bits);
        if (modifier & NUR_SRCMOD_NEG && !negatesFirst) word.bits = negate(word.bits);
        if (modifier & NUR_SRCMOD_X3) {
            if (isFloat) throw EvalError{"three times a float"};
            word.bits *= 3;
        }
        // The shift comes last: 3 with X3 and a shift of 1 gives 9 and then 18.
        word.bits <<= operand->leftShift;
        result[channel] = word;
    }
    return result;
}

EvalRegister EvalRun::source(uint32_t index) {
    // A source that the instruction does not have reads as a fresh register, so callers need not
    // check the count.
    return index < inst_->srcCount && inst_->src[index] ? read(inst_->src[index]) : EvalRegister{};
}

void EvalRun::write(const NUR_Operand* dest, const EvalRegister& value, uint32_t offset) {
    const Place place = placeOf(dest);
    EvalRegister& target = registerAt(place, offset);
    const bool isWhole = isAggregate(dest->typeId);
    for (uint32_t channel = 0; channel < NUR_CHANNEL_COUNT; ++channel) {
        if (!isWhole && !nurEnableHas(dest->swizzle, channel)) continue;
        // With a shift of 2, channel 2 would land at 4. For a whole value such channels are
        // dropped, for a vector that enables them it is an error.
        if (channel + place.shift >= NUR_CHANNEL_COUNT) {
            if (isWhole) continue;
            throw EvalError{"writes behind the register"};
        }
        target[channel + place.shift] = value[channel];
    }
}

void EvalRun::writeResult(EvalRegister value) {
    const NUR_Operand* dest = inst_->dest;
    if (dest->modifier && (dest->modifier != NUR_DSTMOD_SAT || typeOf(dest) != EvalType::Float)) {
        throw EvalError{"a modifier that is not known"};
    }
    // Saturates before narrowing, so the narrow type gets the clamped value. All channels are
    // treated, and write then picks the enabled ones.
    for (EvalWord& word : value) {
        if (dest->modifier) {
            word.bits = *evalChannel(NUR_OP_SAT, EvalType::Float, word.bits, 0, 0);
        }
        word.bits = evalNarrow(dest->typeId, word.bits);
    }
    write(dest, value);
}

void EvalRun::copyRegisters(const NUR_Operand* dest, const NUR_Operand* from) {
    if (from->modifier) throw EvalError{"a modifier on a whole value"};
    const Place place = placeOf(from);
    // All registers are read before the first is written, so the two ranges may overlap: copying 0
    // to 2 onto 1 to 3 would otherwise spread register 0.
    std::vector<EvalRegister> value;
    for (uint32_t i = 0; i < regCountOf(dest->typeId); ++i) value.push_back(registerAt(place, i));
    for (uint32_t i = 0; i < value.size(); ++i) write(dest, value[i], i);
}
