/*
 * Interprets a shader instruction by instruction and collects what it writes. evaluateGroup makes
 * one EvalRun for each invocation and runs them in turn, each up to its next barrier, until none
 * waits; finish then gathers outputs and memory. Within a run, step handles jumps, calls, phis and
 * kills itself and leaves the computing instructions to compute. Operands are turned into a Place
 * by placeOf, and registerAt finds the live register behind it for reading and writing. Whatever
 * is not known throws an EvalError, which run keeps as the error of the result.
 */
#include "bed/nur/eval/eval.h"

#include <algorithm>
#include <list>

#include "bed/half.h"
#include "bed/nur/eval/run.h"
#include "bed/watch.h"
#include "hep_test.h"
#include "nur/code/opcode_classes.h"
#include "nur/code/opcode_table.h"
#include "nur/code/questions.h"
#include "nur/type/table.h"
#include "nur/views.h"
#include "support/dumper.h"
#include "tzc/nur/api.h"

using namespace tzc;

// Keeps the bits of each float, which is the form that EvalInput::values takes: 1.0 becomes
// 0x3f800000.
std::vector<uint32_t> evalFloats(std::initializer_list<float> values) {
    std::vector<uint32_t> words;
    for (const float value : values) words.push_back(std::bit_cast<uint32_t>(value));
    return words;
}

EvalResult evaluate(NUR_Shader* shader, const EvalInput& input) {
    return evaluateGroup(shader, {&input, 1})[0];
}

// The memory is made from the input of the first invocation alone, so there must be at least one,
// and blocks given with the others have no effect on it.
std::vector<EvalResult> evaluateGroup(NUR_Shader* shader, std::span<const EvalInput> invocations) {
    EvalMemory memory(shader, invocations[0]);
    return evaluateGroup(shader, invocations, memory);
}

std::vector<EvalResult> evaluateGroup(NUR_Shader* shader, std::span<const EvalInput> invocations,
                                      EvalMemory& memory) {
    memory.useShader(shader);
    // Elements of a list are built in place and never move when more are added.
    std::list<EvalRun> runs;
    for (const EvalInput& input : invocations) runs.emplace_back(shader, input, memory);
    // run gives true for an invocation that waits at a barrier and false for one that has ended,
    // was killed or failed. As long as all wait, the next round takes them on from there. If three
    // of four wait, the fourth can no longer come, and the group fails.
    for (size_t waiting = runs.size(); waiting;) {
        waiting = std::ranges::count_if(runs, &EvalRun::run);
        if (waiting && waiting != runs.size()) {
            for (EvalRun& run : runs) run.fail("not all invocations come to the barrier");
            break;
        }
    }
    std::vector<EvalResult> results;
    // Taken only after the last round, so that each result shows the memory as the whole group has
    // left it.
    for (EvalRun& run : runs) results.push_back(run.finish());
    return results;
}

EvalRun::EvalRun(NUR_Shader* shader, const EvalInput& input, EvalMemory& memory)
    : shader_(shader), input_(input), state_(shader, input, memory) {}

std::string EvalRun::describe(const std::string& what) const {
    if (!inst_) return what;
    char buffer[1024];
    TZC_DUMPER dumper;
    tzcDumper_Initialize(&dumper, nullptr, nullptr, buffer, sizeof buffer);
    dumper.shader = shader_;
    hepTestCaptureConsole();
    (void)NUR_Inst_Dump(&dumper, inst_);
    // What the dump has left in the buffer must reach the console before the captured text is
    // taken.
    tzcDumper_DumpBuffer(&dumper);
    std::string text = hepTestTakeConsole();
    while (text.ends_with('\n')) text.pop_back();
    const NUR_Symbol* name = symbolAt(shader_, frames_.back().function->symbolId);
    return textAt(shader_, name->nameId) + (": " + text) + ": " + what;
}

// ---------------------------------------------------------------- control flow

bool EvalRun::run() {
    // Steps are zero only before the first instruction, so the start is made once; a later call
    // goes on with inst_, which already stands behind the barrier.
    try {
        if (!result_.steps) {
            state_.start();
            enter(shader_->mainFunction, nullptr);
            inst_ = next_;
        }
        while (!frames_.empty() && !result_.isKilled) {
            // Running off the end returns as RET does, and is not counted as a step. For main,
            // leave empties frames_ and the loop ends.
            if (!inst_) {  // behind the function's last instruction
                leave();
                inst_ = next_;
                continue;
            }
            if (++result_.steps > input_.maxSteps) throw EvalError{"the shader does not end"};
            // Set before the step, so that jumps, calls, returns and phis can replace it.
            next_ = inst_->next;
            if (currentWatch.source) currentWatch.source(inst_, state_);
            step();
            if (currentWatch.source) currentWatch.source(inst_, state_);
            // Asked before inst_ moves on. The return comes after the move, or the next call would
            // stop at the same barrier again.
            const bool isBarrier = inst_->opcode == NUR_OP_BARRIER;
            inst_ = next_;
            if (isBarrier) return true;
        }
    } catch (const EvalError& error) {
        fail(describe(error.what));
    }
    return false;
}

// The first error stays: a run that has failed by itself keeps its own message when evaluateGroup
// then fails the whole group.
void EvalRun::fail(const std::string& error) {
    if (result_.error.empty()) result_.error = error;
}

// After an error neither outputs nor memory are collected. A killed run still gives both.
// Collecting them may throw too, and that message stands without an instruction.
EvalResult EvalRun::finish() {
    if (!result_.error.empty()) return result_;
    try {
        result_.outputs = state_.outputs();
        result_.memory = state_.memory.contents();
        result_.memoryAtStart = state_.memory.contentsAtStart();
    } catch (const EvalError& error) {
        fail(error.what);
    }
    return result_;
}

// Runs one instruction. Fences need no work, since the invocations run one after the other and not
// at the same time.
void EvalRun::step() {
    // Of a dual-16 shader the first thread runs.
    if (shader_->dual16Mode && inst_->threadMode == NUR_THREAD_T1) return;
    switch (inst_->opcode) {
        case NUR_OP_NOP:
        case NUR_OP_BARRIER:
        case NUR_OP_MEM_BARRIER:
        case NUR_OP_FENCE:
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
            // The arguments wait here until the next enter copies them into the callee's
            // parameters and clears args_.
            args_ = inst_->src[0]->parameters;
            return;
        case NUR_OP_CALL:
            return enter(NUR_Inst_GetCallee(inst_), inst_);
        case NUR_OP_RET:
            return leave();
        case NUR_OP_KILL: {
            const Numbers holds = conditions();
            // One channel that holds is enough to kill. The loop still looks at the rest, so an
            // undefined channel behind it remains an error.
            for (uint32_t i = 0; i < holds.size(); ++i) {
                if (!holds[i].isDefined) throw EvalError{"depends on a value that nobody wrote"};
                if (holds[i].bits) result_.isKilled = true;
            }
            return;
        }
        case NUR_OP_UNREACHABLE:
            throw EvalError{"code that is never to be reached"};
        case NUR_OP_EMIT0:
            // A vertex takes the outputs as they are now. Forgetting them afterwards keeps the
            // next vertex from inheriting what it did not write itself.
            result_.vertices.push_back(state_.outputs());
            return state_.forgetOutputs();
        case NUR_OP_RESTART0:
            result_.vertices.emplace_back();
            return;
        case NUR_OP_PHI:
        case NUR_OP_SPV_PHI:
            return choosePhis();
        default:
            compute();
            if (input_.halfSeed) shortenResult();
    }
}

// What the instruction has written becomes a number that 16 bits may keep of it. Equal floats that
// are only copied stay equal.
void EvalRun::shortenResult() {
    const NUR_Operand* dest = inst_->dest;
    if (!dest || isHighp(dest) || writesMemory(inst_->opcode)) return;
    const NUR_Type* type = evalInnermostType(shader_, dest->typeId);
    const EvalFormat format = shapeOf(dest).format;
    if (!type || !isBuiltinType(type->typeId) || format.width != 32 ||
        builtinType(type->typeId).componentTypeId == NUR_TYPE_BOOL)
        return;
    // What was computed with high precision may stay so in its copy.
    const auto isHighSymbol = [](const NUR_Operand* operand) {
        return operand->kind == NUR_OPND_SYMBOL && isHighp(operand);
    };
    // A LOAD counts as a copy, and so does a MOV unless its source is a symbol of high precision.
    const bool isCopy = inst_->opcode == NUR_OP_LOAD ||
                        (inst_->opcode == NUR_OP_MOV && !isHighSymbol(inst_->src[0]));
    const uint32_t place = format.isFloat() && isCopy ? 0 : dest->symbol->id;
    // Float copies share place 0, so that one value copied to two symbols is shortened alike.
    // Other results depend on their symbol as well: seed 3 and id 5 give 3 + (5 << 8) = 1283.
    const uint32_t seed = *input_.halfSeed + (place << 8);
    const auto shorten = [&](uint32_t bits) {
        if (!format.isFloat()) return perhapsShort(bits, format.type == EvalType::Int, seed);
        return std::bit_cast<uint32_t>(perhapsHalf(std::bit_cast<float>(bits), seed));
    };
    // Only the bits are replaced afterwards; a channel that nobody wrote stays undefined.
    const Place written = placeOf(dest);
    for (uint32_t reg = 0; reg < regCountOf(dest->typeId); ++reg) {
        EvalRegister& target = registerAt(written, reg);
        for (uint32_t channel = 0; channel < NUR_CHANNEL_COUNT; ++channel) {
            if (isAggregate(dest->typeId) || isWritten(channel))
                target[channel].bits = shorten(target[channel].bits);
        }
    }
}

void EvalRun::enter(NUR_Function* function, NUR_Inst* call) {
    constexpr size_t kMaxDepth = 100;
    if (!function) throw EvalError{"no such function"};
    if (frames_.size() == kMaxDepth) throw EvalError{"calls without end"};
    // Passed before the new frame is pushed, so that an error in the arguments is reported under
    // the caller's name.
    if (args_) passArguments(function, args_, false);
    // The frame keeps the caller's label, because labels inside the callee overwrite label_, and a
    // phi or jump behind the call still depends on the block it came from.
    frames_.push_back({function, call, args_, label_});
    label_ = nullptr;
    args_ = nullptr;
    next_ = firstInst(function);
}

void EvalRun::leave() {
    // A copy, since pop_back destroys the original. Main has no call, so next_ becomes null and
    // the run ends.
    const Frame frame = frames_.back();
    frames_.pop_back();
    label_ = frame.label;
    next_ = frame.call ? frame.call->next : nullptr;
    if (frame.args) passArguments(frame.function, frame.args, true);
}

// Copies arguments into the parameters at the call and back at the return. An INPARM is skipped on
// the way back and an OUTPARM on the way in; other parameters go both ways. The place of an
// argument is worked out anew each time, so an index that the callee has changed leads the
// returned value to another register.
void EvalRun::passArguments(const NUR_Function* callee, const NUR_Parameters* args, bool isReturn) {
    const auto parameters = idsOf(callee->parameters);
    if (parameters.size() != args->count) throw EvalError{"another number of arguments"};
    for (uint32_t i = 0; i < args->count; ++i) {
        const NUR_Symbol* parameter =
            NUR_Function_GetSymFromId(const_cast<NUR_Function*>(callee), parameters[i]);
        const uint32_t role = parameter->storageClass;
        const NUR_Operand* arg = args->args[i];
        if (role == (isReturn ? NUR_STORAGE_INPARM : NUR_STORAGE_OUTPARM)) continue;
        if (regCountOf(parameter->typeId) > 1 || isAggregate(parameter->typeId)) {
            if (arg->kind == NUR_OPND_IMMEDIATE || arg->kind == NUR_OPND_CONST) {
                const Place inside = {parameter, 0, 0};
                NUR_Operand whole = *arg;
                // A constant's swizzle says what to read, but in a destination the same field is
                // the write mask. All channels are enabled in the copy, so that none is dropped.
                whole.swizzle = NUR_ENABLE_XYZW;
                writeNumbers(&whole, numbers(arg), &inside);
                continue;
            }
            const Place place = placeOf(arg);
            for (uint32_t reg = 0; reg < regCountOf(parameter->typeId); ++reg) {
                EvalRegister& inside = state_.registerOf(parameter, reg);
                EvalRegister& outside = registerAt(place, 0, reg);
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
        // For the argument t.yx, component 0 goes to y and component 1 to x. Only the channels of
        // the parameter's type are written; the rest of the register keeps its values.
        for (uint32_t channel = 0; channel < builtinType(parameter->typeId).channels; ++channel) {
            target[nurSwizzleChannel(arg->swizzle, channel) + place.shift] = value[channel];
        }
    }
}

void EvalRun::jump() {
    const NUR_Label* label = jumpTarget(inst_);
    if (!label || !label->definition) throw EvalError{"a jump to nowhere"};
    next_ = label->definition;
}

// All channels must meet the condition. That two vectors differ takes but one.
bool EvalRun::isJumpTaken() {
    const Numbers holds = conditions();
    // A channel that holds sets any, one that does not clears all. For the channels 1 and 0,
    // JMPC.gt stays and JMP_ANY.gt jumps.
    bool all = true, any = false;
    for (uint32_t i = 0; i < holds.size(); ++i) {
        if (!holds[i].isDefined) throw EvalError{"depends on a value that nobody wrote"};
        (holds[i].bits ? any : all) = holds[i].bits;
    }
    const bool takesAny = inst_->opcode == NUR_OP_JMP_ANY || inst_->condition == NUR_COND_NE ||
                          inst_->condition == NUR_COND_NE_UQ || inst_->condition == NUR_COND_ANYMSB;
    return takesAny ? any : all;
}

// Phis choose by the block that was left, so the old label is kept when a new one is entered,
// whether by a jump or from the line above.
void EvalRun::enterLabel() {
    previousLabel_ = label_;
    label_ = inst_->dest->label;
}

// All phis of a block read their values before the first one is written.
void EvalRun::choosePhis() {
    struct Choice {
        const NUR_Operand* dest;
        std::vector<EvalRegister> value;
    };
    std::vector<Choice> choices;
    // Takes the whole row of phis in one step and leaves next_ at the first instruction behind it,
    // so that run does not come to the others again.
    for (next_ = inst_; next_ && next_->opcode == inst_->opcode; next_ = next_->next) {
        if (next_->src[0]->kind != NUR_OPND_PHI) throw EvalError{"a phi without values"};
        const auto operands = operandsOf(next_->src[0]->phi);
        const auto chosen = std::find_if(operands.begin(), operands.end(), [&](const auto& entry) {
            return entry.label == previousLabel_;
        });
        if (chosen == operands.end()) throw EvalError{"no value for the block that was left"};
        Choice& choice = choices.emplace_back(Choice{next_->dest, {}});
        // An aggregate is taken over register by register as it lies; other values go through
        // read.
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
        for (uint32_t i = 0; i < choice.value.size(); ++i) write(choice.dest, choice.value[i], i);
    }
}

// ---------------------------------------------------------------- operands

EvalType EvalRun::typeOf(const NUR_Operand* operand) const {
    const auto type = evalTypeOf(operand->typeId);
    if (!type) throw EvalError{"a type that is not known"};
    return *type;
}

// A type that is not in the table counts as one register.
uint32_t EvalRun::regCountOf(uint32_t typeId) const {
    const NUR_Type* type = typeAt(shader_, typeId);
    return type ? NUR_Type_GetVirRegCount(shader_, type, UINT32_MAX) : 1;
}

// Of the builtin types only matrices are aggregates. Of the others all but pointers are, and an
// unknown type is taken for one too.
bool EvalRun::isAggregate(uint32_t typeId) const {
    if (isBuiltinType(typeId)) return builtinType(typeId).kind == NUR_TYPEKIND_MATRIX;
    const NUR_Type* type = typeAt(shader_, typeId);
    return !type || type->kind != NUR_TYPEKIND_POINTER;
}

// A float index is cut towards zero, 2.7 to 2. An integer passes as its bits, so -1 becomes
// 0xffffffff.
uint32_t EvalRun::indexValue(const EvalWord& word, uint32_t typeId) const {
    if (!word.isDefined) throw EvalError{"an index that nobody wrote"};
    if (evalTypeOf(typeId) != EvalType::Float) return word.bits;
    return static_cast<uint32_t>(
        *evalConvert(word.bits, {EvalType::Float}, {EvalType::Int}, NUR_ROUND_RTZ, false));
}

EvalRun::Place EvalRun::placeOf(const NUR_Operand* operand) {
    if (operand->kind != NUR_OPND_SYMBOL && operand->kind != NUR_OPND_VIRREG &&
        operand->kind != NUR_OPND_SAMPLER_INDEXING) {
        throw EvalError{"an operand that has no place"};
    }
    uint32_t offset = operand->subIndex;
    if (operand->isImmediateIndex) {
        offset += static_cast<uint32_t>(operand->index);
    } else if (isIndexedByRegister(operand)) {
        const NUR_Symbol* index = symbolAt(shader_, indexSymbolId(operand));
        if (!index) throw EvalError{"an index register that does not exist"};
        // Once registers are allocated, the index is read from the hardware register of its
        // symbol, before that from the symbol's own. The index mode then picks the channel, with
        // NUR_INDEX_X for the first.
        const EvalRegister& value = shader_->isRegsAllocated
                                        ? state_.hardwareRegister(index->hwRegister)
                                        : state_.registerOf(index, 0);
        offset += indexValue(value[operand->indexMode - NUR_INDEX_X], index->typeId);
    } else if (operand->indexMode) {
        throw EvalError{"a way of indexing that is not known"};
    }
    const NUR_Symbol* symbol = operand->symbol;
    const bool hasVertices = shader_->kind >= NUR_SHADER_TC &&
                             evalVariableOf(symbol)->flags & NUR_SYMFLAG_ARRAYED_PER_VERTEX;
    // Here the index chooses the vertex and only subIndex the register: subIndex 1 with index 2 is
    // register 1 of vertex 2.
    if (hasVertices) return {symbol, operand->subIndex, 0, offset - operand->subIndex};
    if (operand->flags & NUR_OPNDFLAG_HAS_HW_REG && !hasUniform(symbol)) {
        // A place without a symbol is a hardware register. For r4.<1 with an offset of 1 it is r5,
        // and component 0 lies in channel 1. Uniforms keep their symbol even when they have a
        // register.
        return {nullptr, operand->hwRegister + offset, operand->hwChannel};
    }
    return {symbol, offset, 0};
}

// Gives the register itself, not a copy, so writing through the reference changes the state. The
// symbol is tested first, because without one the offset already counts hardware registers.
EvalRegister& EvalRun::registerAt(const Place& place, uint32_t offset, uint32_t part) {
    offset += place.offset;
    if (!place.symbol) return state_.hardwareRegister(offset + part);
    if (place.vertex) return state_.vertexRegister(place.symbol, *place.vertex, offset + part);
    return state_.registerOf(place.symbol, offset, part);
}

EvalRegister EvalRun::read(const NUR_Operand* operand) {
    // An undefined operand reads as four words that nobody wrote, which is no error yet.
    if (operand->kind == NUR_OPND_UNDEF) return {};
    EvalShape shape = shapeOf(operand);
    if (shape.lanes > 1) return swizzled(operand, nullptr, 0);
    shape.groups = 1;
    const Numbers all = numbers(operand, shape);
    EvalRegister value;
    for (uint32_t channel = 0; channel < NUR_CHANNEL_COUNT; ++channel) {
        value[channel] = {static_cast<uint32_t>(all[channel].bits), all[channel].isDefined};
    }
    return value;
}

bool EvalRun::hasSource(uint32_t index) const {
    return index < inst_->srcCount && inst_->src[index] && inst_->src[index]->kind > NUR_OPND_UNDEF;
}

EvalRegister EvalRun::source(uint32_t index) {
    return hasSource(index) ? readWide(inst_->src[index]) : EvalRegister{};
}

// Widens halves to 32-bit floats, so that the caller computes in one format. Integers stay as read
// gives them.
EvalRegister EvalRun::readWide(const NUR_Operand* operand) {
    EvalRegister value = read(operand);
    const EvalShape shape = shapeOf(operand);
    for (EvalWord& word : value) {
        if (shape.format.isFloat())
            word.bits = std::bit_cast<uint32_t>(shape.format.toFloat(word.bits));
    }
    return value;
}

void EvalRun::write(const NUR_Operand* dest, const EvalRegister& value, uint32_t offset) {
    const Place place = placeOf(dest);
    EvalRegister& target = registerAt(place, offset);
    const bool isWhole = isAggregate(dest->typeId);
    for (uint32_t channel = 0; channel < NUR_CHANNEL_COUNT; ++channel) {
        if (!isWhole && !nurEnableHas(dest->swizzle, channel)) continue;
        // With a shift of 2, components 0 and 1 land in z and w and component 2 has no channel
        // left. A whole value drops it, while for others the write mask has asked for it, which is
        // an error.
        if (channel + place.shift >= NUR_CHANNEL_COUNT) {
            if (isWhole) continue;
            throw EvalError{"writes behind the register"};
        }
        target[channel + place.shift] = value[channel];
    }
}

// The counterpart of readWide: floats come in as 32 bits and are turned into the format of the
// destination.
void EvalRun::writeResult(EvalRegister value) {
    const EvalShape shape = shapeOf(inst_->dest);
    if (shape.lanes > 1 || shape.groups > 1) throw EvalError{"a type that is not known"};
    computeEach([&](uint32_t channel, uint32_t) {
        const EvalWord word = value[channel];
        return EvalNumber{
            shape.format.isFloat() ? shape.format.fromFloat(word.asFloat()) : word.bits,
            word.isDefined};
    });
}

void EvalRun::copyRegisters(const NUR_Operand* dest, const NUR_Operand* from) {
    if (from->modifier) throw EvalError{"a modifier on a whole value"};
    const Place place = placeOf(from);
    // All registers are read before the first one is written, so that destination and source may
    // overlap. They are copied as they lie, which is why a modifier cannot be applied and is
    // refused.
    std::vector<EvalRegister> value;
    for (uint32_t i = 0; i < regCountOf(dest->typeId); ++i) value.push_back(registerAt(place, i));
    for (uint32_t i = 0; i < value.size(); ++i) write(dest, value[i], i);
}
