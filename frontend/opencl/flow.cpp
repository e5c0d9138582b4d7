// The blocks of a function, its branches and calls.
//
// A phi has two temps. Each block before it writes the first, whichever way it leaves, and the phi
// copies that to the second: so no value is overwritten while somebody may still read it.
#include <algorithm>
#include <utility>

#include "opencl/translator.h"

namespace frontend::opencl {
namespace {

// Of each case in a switch: its literal and its block.
uint32_t caseWords(const spirv::Module& module, const Instruction& in) {
    // The literal takes two words for a 64-bit selector and one otherwise; the block's id takes
    // one more.
    return module.typeOf(in[0]).width == 64 ? 3 : 2;
}

}  // namespace

// An instruction that leaves the function has no successors. A block can appear twice, when two
// cases of a switch share it.
std::vector<Id> successorsOf(const spirv::Module& module, const Instruction& last) {
    if (last.opcode == spv::OpBranch) return {last[0]};
    if (last.opcode == spv::OpBranchConditional) return {last[1], last[2]};
    if (last.opcode != spv::OpSwitch) return {};
    std::vector<Id> blocks;
    const uint32_t step = caseWords(module, last);
    // The operands are the selector, the default block and then the cases, each with its block
    // last. With two words a case, the blocks are at 3, 5, 7 and so on; the default is added
    // behind them.
    for (size_t at = 1 + step; at < last.operands.size(); at += step) blocks.push_back(last[at]);
    blocks.push_back(last[1]);
    return blocks;
}

namespace {

uint64_t literalOf(std::span<const uint32_t> words) {
    // The low word comes first.
    return words[0] | (words.size() > 1 ? uint64_t{words[1]} << 32 : 0);
}

uint32_t opposite(uint32_t condition) {
    constexpr std::pair<uint32_t, uint32_t> kPairs[] = {
        {ztSL_COND_EQ, ztSL_COND_NE}, {ztSL_COND_L, ztSL_COND_GE}, {ztSL_COND_G, ztSL_COND_LE}};
    // Taking the condition from the sum of its pair leaves the other one: EQ + NE - EQ = NE. A
    // condition outside the six gives ztSL_ALWAYS.
    for (const auto& [one, other] : kPairs)
        if (condition == one || condition == other) return one + other - condition;
    return ztSL_ALWAYS;
}

uint32_t samplerValueOf(const Instruction& sampler) {
    static_assert(+spv::SamplerAddressingModeRepeatMirrored == +TZC_SAMPLER_ADDRESS_MIRROR);
    // The addressing mode is passed on by its SPIR-V number, which works as long as both
    // enumerations agree; the assertion holds them together at one value.
    return sampler[0] | (sampler[1] ? TZC_SAMPLER_NORMALIZED_COORDS : 0) |
           (sampler[2] == spv::SamplerFilterModeLinear ? TZC_SAMPLER_LINEAR : 0);
}

}  // namespace

void Translator::translateCode(Id function, std::span<const Value> arguments, Frame frame,
                               ztFUNCTION* record) {
    // The frame in use is put aside and restored at the end, because an inlined call comes back
    // here in the middle of its caller.
    Frame* const outer = std::exchange(frame_, &frame);
    const spirv::Function& source = module_.function(function);
    frame.debugEntry = notes_.addFunction(source);
    if (record) record->debugEntry = frame.debugEntry;
    for (size_t i = 0; i < source.parameters.size(); ++i) {
        const Instruction& parameter = source.parameters[i];
        const Type& type = module_.type(parameter.type);
        if (type.kind == spv::OpTypePointer &&
            module_.decorations(parameter.result).get(spv::DecorationFuncParamAttr) ==
                spv::FunctionParameterAttributeByVal) {
            // The callee gets memory of its own with a copy of the argument, so its writes do not
            // reach the caller's object. The parameter is then known by its address and has no
            // entry among the values.
            const Address own = frame.addresses[parameter.result] = newPrivate(*type.element);
            copyMemory(own, {arguments[i]}, type.element->byteSize, type.element->alignment);
        } else {
            frame.values[parameter.result] = arguments[i];
        }
    }

    auto start = source.code.begin();
    for (auto at = start; at != source.code.end(); ++at) {
        if (at->opcode == spv::OpLabel) start = at;
        // The span of the current block grows with each instruction, from behind its label up to
        // and including the latest one. A label with nothing behind it keeps an empty span, which
        // orderBlocks rejects.
        frame.blocks[start->result] = {start + 1, at + 1};
        // Literals are counted as if they were ids, so a count can be higher than the real number
        // of uses.
        for (const uint32_t word : at->operands) ++frame.mentions[word];
    }
    enterFirstLine(source);
    if (notes_) findLocals(source);
    std::vector<Id> order;
    orderBlocks(source.code.at(0).result, order);
    // Blocks are taken from the back of the list, so the entry comes first. Those that cannot be
    // reached from it are not in the list and get no code.
    while (!order.empty()) {
        frame.block = order.back();
        order.pop_back();
        // No block has the id 0, so the last block falls through to nothing and jumps wherever it
        // goes.
        frame.nextBlock = order.empty() ? 0 : order.back();
        code_.place(frame.labels[frame.block]);
        forgetCopies();
        for (const Instruction& in : frame.blocks[frame.block]) translate(in);
    }
    frame_ = outer;
}

// What comes in front of a function's statements, as the copies of its arguments, belongs there.
void Translator::enterFirstLine(const spirv::Function& function) {
    const auto first = std::ranges::find_if(function.code, &Instruction::line);
    if (first != function.code.end()) code_.enterLine(first->line, 1);
}

// From the last block to the first, so that every value is known before it is read.
void Translator::orderBlocks(Id block, std::vector<Id>& order) {
    // The label also marks the block as visited. It is set before the successors are followed,
    // which ends the recursion at loops.
    if (!frame_->labels.try_emplace(block, code_.newLabel()).second) return;
    if (frame_->blocks[block].empty()) spirv::damaged("a block without an end");
    const std::vector<Id> successors = successorsOf(module_, frame_->blocks[block].back());
    // Following the successors backwards puts the first one right behind its block. If A branches
    // to T or F, and both go on to M, the list becomes M, F, T, A and is read as A, T, F, M.
    for (auto next = successors.rbegin(); next != successors.rend(); ++next)
        orderBlocks(*next, order);
    order.push_back(block);
}

void Translator::translate(const Instruction& in) {
    notes_.enter(in);
    if (in.line) code_.enterLine(in.line, std::max(notes_.column, 1u));
    const auto give = [&](const Value& result) {
        // A result without lanes, as from a void call, is not recorded. Others take the format of
        // the instruction's type, whatever signed format they were computed in.
        if (result.count()) frame_->values[in.result] = result.as(formatOf(in));
    };
    switch (in.opcode) {
        case spv::OpNop:
        case spv::OpLoopMerge:
        case spv::OpSelectionMerge:
        case spv::OpLifetimeStart:
        case spv::OpLifetimeStop:
            return;
        case spv::OpUndef:
            return give(constantValue(in));
        case spv::OpPhi:
            // The temps exist by now: in this order a reachable block comes after at least one
            // block that leads to it, and feedPhis made them there.
            return give(code_.copy(frame_->incoming.at(in.result)));
        case spv::OpBranch:
        case spv::OpBranchConditional:
        case spv::OpSwitch:
            // The moves have to stand in front of the jumps, since nothing behind a taken jump
            // runs. Phis of successors that are not taken are written too, which touches their
            // first temps alone.
            feedPhis(in);
            return branch(in);
        case spv::OpReturnValue:
            code_.move(frame_->result, value(in[0]));
            [[fallthrough]];
        case spv::OpReturn:
        case spv::OpUnreachable:
            // An inlined copy must not return from its caller, so it jumps to the label behind
            // itself.
            return frame_->end ? code_.jump(*frame_->end) : code_.write(ztSL_RET, {});
        case spv::OpFunctionCall:
            return give(callFunction(in));
        case spv::OpExtInst:
            return give(standardFunction(in));
        default:
            break;
    }
    // The first step that returns a value, even one without lanes, ends the search.
    for (const auto step : {&Translator::accessMemory, &Translator::atomic, &Translator::compute,
                            &Translator::compare, &Translator::classify, &Translator::convert,
                            &Translator::moveLanes, &Translator::accessImage})
        if (const std::optional<Value> result = (this->*step)(in)) return give(*result);
    notTranslated(in.name());
}

void Translator::feedPhis(const Instruction& last) {
    for (const Id next : successorsOf(module_, last)) {
        for (const Instruction& phi : frame_->blocks[next]) {
            // Phis stand at the start of a block, so the first other instruction ends them.
            if (phi.opcode != spv::OpPhi) break;
            // The operands are pairs of a value and the block it comes from; the loop stops at the
            // pair of the block now being translated.
            size_t from = 0;
            while (phi[from + 1] != frame_->block) from += 2;
            Value& incoming = frame_->incoming[phi.result];
            // Whichever predecessor is translated first makes the temps, and the others write to
            // the same ones.
            if (!incoming.count()) incoming = code_.temps(formatOf(phi), countOf(phi));
            code_.move(incoming, value(phi[from]));
        }
    }
}

void Translator::goTo(Id block) {
    if (block != frame_->nextBlock) code_.jump(frame_->labels[block]);
}

void Translator::branch(const Instruction& in) {
    if (in.opcode == spv::OpBranch) return goTo(in[0]);
    if (in.opcode == spv::OpSwitch) {
        const Value selector = value(in[0]);
        const uint32_t step = caseWords(module_, in);
        // The cases are tested one by one and the default is reached when none matched. constant()
        // cuts the literal to the selector's width, so -1 for an 8-bit selector, written as
        // 0xffffffff, is compared as 0xff.
        for (size_t at = 2; at + step <= in.operands.size(); at += step)
            code_.jump(frame_->labels[in[at + step - 1]], ztSL_COND_EQ, selector,
                       constant(literalOf(in.from(at).first(step - 1)), selector.format));
        return goTo(in[1]);
    }
    // A recorded comparison is repeated in the jump itself; any other condition is tested as a
    // boolean against 0.
    const auto& [condition, a, b] = frame_->comparisons.contains(in[0])
                                        ? frame_->comparisons[in[0]]
                                        : Comparison{ztSL_COND_NE, value(in[0]), constant(0)};
    // What does not hold for a NaN has no opposite.
    const bool turns = in[1] == frame_->nextBlock && !a.isFloat();
    // When the true block comes next, a < b turns into a jump to the false block on a >= b, and
    // goTo then emits nothing.
    code_.jump(frame_->labels[in[turns ? 2 : 1]], turns ? opposite(condition) : condition, a, b);
    goTo(in[turns ? 1 : 2]);
}

Value Translator::callFunction(const Instruction& in) {
    const std::vector<Value> arguments = values(in.from(1));
    const bool isVoid = module_.type(in.type).kind == spv::OpTypeVoid;
    // There are three ways: a function without a body that is not foreign is assembled by its
    // name, one that is not inlined is called, and the body of any other is translated in place.
    if (module_.function(in[0]).code.empty() && !isForeign(in[0]))
        return assemble(module_.name(in[0]), isVoid ? +ztSL_UINT : formatOf(in), arguments);
    if (!isInlined(in[0])) return call(*functions_.at(in[0]), arguments);
    // The temps are made before the body, so that each return in it moves its value to the same
    // place.
    const Value result = isVoid ? Value{} : code_.temps(formatOf(in), countOf(in));
    const uint32_t end = code_.newLabel();
    translateCode(in[0], arguments, {result, end});
    code_.place(end);
    return result;
}

// ---- values

uint32_t Translator::formatOf(const Type& type) const {
    if (type.isVector()) return formatOf(*type.element);
    if (type.isComposite()) notTranslated("a structure or an array as a value");
    // Integers and booleans get unsigned formats here. Code for which the sign matters asks for it
    // with signedIf.
    if (type.kind != spv::OpTypeFloat) return integerFormat(type.width);
    if (type.width == 64) notTranslated("double");
    return type.width == 16 ? ztSL_FLOAT16 : ztSL_FLOAT;
}

Value Translator::value(Id id) {
    if (const auto known = frame_->values.find(id); known != frame_->values.end())
        return known->second;
    // Constants are built anew at each use, as lanes that cost no instruction.
    if (const Instruction* given = module_.constant(id)) return constantValue(*given);
    if (!frame_->addresses.contains(id) && !variables_.contains(id))
        spirv::damaged("%" + std::to_string(id) + " is no value");
    return sumOf(address(id));
}

std::vector<Value> Translator::values(std::span<const uint32_t> ids) {
    std::vector<Value> all;
    for (const Id id : ids) all.push_back(value(id));
    return all;
}

Value Translator::constantValue(const Instruction& in) {
    const uint32_t format = formatOf(in);
    Value lanes;
    switch (in.opcode) {
        case spv::OpConstant:
            return constant(literalOf(in.operands), format);
        case spv::OpConstantTrue:
            return constant(UINT32_MAX);
        case spv::OpConstantFalse:
        case spv::OpConstantNull:
        case spv::OpUndef:
            // An undefined value is given as zero, and one lane is repeated for a vector.
            return constant(0, format).spread(countOf(in));
        case spv::OpConstantSampler:
            return constant(samplerValueOf(in));
        case spv::OpConstantComposite:
            // A part may itself be a vector, and all its lanes are appended.
            for (const Id part : in.operands) lanes += value(part);
            return lanes;
        default:
            notTranslated(in.name());
    }
}

}  // namespace frontend::opencl
