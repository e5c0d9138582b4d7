// How long the legacy code generator must keep each temp and attribute in its registers. It takes
// the instructions in one order, main from its start and a function just before its first call, and
// holds a register over one stretch of that order. So the stretch must cover every place at which
// the value is live. That is found for one temp at a time, backwards from its readers: over a call
// that cannot write it, and else through the function and out to all its callers. A value that is
// live before the generator meets its name is so at a loop head or the start of a function, and is
// listed there.
//
//     MOV t1, a          The order is MOV, MOV, the code of f, CALL, ADD. Say that f changes t2.
//     MOV t2, b          Back from the ADD, the search for t1 passes over the CALL and lists t1 at
//     CALL f             the start of f, which must leave its register alone. That for t2 goes on
//     ADD t3, t1, t2     through f, and from its start to the second MOV.
#include <utility>

#include "legacy/shader/code/calls.h"
#include "legacy/tree/tree.h"
#include "tzc/legacy/link.h"

using namespace tzc;
using namespace tzc::tree;

namespace {

constexpr uint32_t kNowhere = UINT32_MAX;

// ---------------------------------------------------------------- the code

// Main goes on behind the functions that lie in its way.
uint32_t nextOfMain(const ztLINKTREE* tree, uint32_t index) {
    while (index < tree->codeCount && tree->codeArray[index].owner)
        index = std::max(index + 1, sl::codeEndOf(tree->codeArray[index].owner));
    return std::min(index, tree->codeCount);
}

// The code count behind the last instruction of main or of a function.
uint32_t nextOf(const ztLINKTREE* tree, uint32_t index) {
    const ztFUNCTION* owner = tree->codeArray[index].owner;
    if (!owner) return nextOfMain(tree, index + 1);
    const bool goesOn = index + 1 < tree->codeCount && tree->codeArray[index + 1].owner == owner;
    return goesOn ? index + 1 : tree->codeCount;
}

// The first instruction of the function, or kNowhere for anything but a call of one with code.
uint32_t calleeStart(const ztLINKTREE* tree, uint32_t index) {
    const ztSL_INSTRUCTION& inst = tree->shader->code[index];
    const bool isCall = inst.opcode == ztSL_CALL && inst.target.index < tree->codeCount &&
                        tree->codeArray[inst.target.index].owner;
    return isCall ? inst.target.index : kNowhere;
}

ztSTATUS findCallers(ztLINKTREE* tree) {
    sl::CodeOwners owners;
    TZC_TRY(owners.build(tree->shader));
    for (uint32_t index = 0; index < tree->codeCount; ++index) {
        ztLINKTREE_CODE& entry = tree->codeArray[index];
        entry.owner = owners.at(index);
        entry.callLevel = -1;
        entry.loopEnd = index;
        entry.callers = nullptr;
        entry.preservedTemps = nullptr;
    }
    for (uint32_t index = 0; index < tree->codeCount; ++index) {
        const uint32_t target = sl::isJump(tree->shader->code[index]) ? jumpTarget(tree, index)
                                                                      : calleeStart(tree, index);
        if (target < tree->codeCount)
            TZC_TRY(push(tree, &tree->codeArray[target].callers, {nullptr, index}));
    }
    return ztSTATUS_OK;
}

bool isBackEdge(const ztLINKTREE* tree, uint32_t from, uint32_t to) {
    return from >= to && sl::isJump(tree->shader->code[from]);
}

// The last jump back to the instruction, or -1.
int32_t loopJumpOf(const ztLINKTREE* tree, uint32_t head) {
    for (const ztLINKTREE_CODE_REF* caller : Chain(tree->codeArray[head].callers))
        if (isBackEdge(tree, caller->index, head)) return caller->index;
    return -1;
}

struct Block {
    uint32_t first, last;  // places in the order
    uint32_t floor;        // the earliest place that can be reached from here
    uint32_t firstEdge;    // of those that lead here

    // Of the first block of a function.
    uint32_t firstCall;  // of those that it makes, as edges from their blocks
    uint32_t passedBy;   // the last value that was carried over a call of it

    // Of the search for one value.
    uint32_t value;          // which one, from 1 on; what else stands here may be an earlier one's
    uint8_t liveIn, killed;  // components
};

struct Edge {
    uint32_t from;
    uint32_t next;  // in the same list, of edges to a block or of a function's calls; 0 ends it
    uint32_t call;  // the block whose call it returns from, or kNowhere
};

// The instructions in the generator's order, cut into blocks.
class Order {
  public:
    explicit Order(ztLINKTREE* tree) : tree_(tree) {}

    ztSTATUS build() {
        TZC_TRY(placeOf_.grow(tree_->codeCount));
        std::ranges::fill(placeOf_, kNowhere);
        TZC_TRY(followCalls());
        findLoopEnds();
        TZC_TRY(cutBlocks());
        TZC_TRY(edges.push({}));  // takes the number 0
        for (uint32_t block = 0; block + 1 < blocks.size(); ++block) TZC_TRY(connect(block));
        findFloors();
        return ztSTATUS_OK;
    }

    // kNowhere for code that is never generated.
    uint32_t placeOf(uint32_t index) const { return placeOf_[index]; }
    uint32_t instructionAt(uint32_t place) const { return instructions_[place]; }
    uint32_t blockAt(uint32_t place) const { return blockAt_[place]; }
    uint32_t blockOf(uint32_t index) const { return blockAt_[placeOf_[index]]; }
    // The end of main, without instructions.
    uint32_t exitBlock() const { return blocks.size() - 1; }

    sl::Scratch<Block> blocks;
    sl::Scratch<Edge> edges;

  private:
    ztSTATUS followCalls() {
        sl::Scratch<uint32_t> calls;  // that wait for their function
        uint32_t index = nextOfMain(tree_, 0);
        while (index < tree_->codeCount || calls.size()) {
            if (index == tree_->codeCount) index = calls.pop();
            tree_->codeArray[index].callLevel = calls.size();
            const uint32_t callee = calleeStart(tree_, index);
            if (callee != kNowhere && tree_->codeArray[callee].callLevel < 0) {  // the first call
                TZC_TRY(calls.push(index));
                index = callee;
                continue;
            }
            placeOf_[index] = instructions_.size();
            TZC_TRY(instructions_.push(index));
            index = nextOf(tree_, index);
        }
        return ztSTATUS_OK;
    }

    // For `loopEnd` in the tree; the live ranges do without it. All calls of a function come behind
    // it, so backwards they are known when it is reached.
    void findLoopEnds() {
        int32_t end = -1;
        for (uint32_t index = 0; index < tree_->codeCount; ++index) {
            end = std::max({end, loopJumpOf(tree_, index), static_cast<int32_t>(index)});
            tree_->codeArray[index].loopEnd = end;
        }
        for (uint32_t place = instructions_.size(); place-- > 0;) {
            const uint32_t index = instructions_[place];
            const ztFUNCTION* owner = tree_->codeArray[index].owner;
            if (!owner || owner->codeStart != index) continue;
            for (const ztLINKTREE_CODE_REF* caller : Chain(tree_->codeArray[index].callers))
                if (calleeStart(tree_, caller->index) == index) liftLoopEnd(owner, caller->index);
        }
    }

    // Of the loops around its calls, the one that ends last in the order counts for a function.
    void liftLoopEnd(const ztFUNCTION* function, uint32_t call) {
        const int32_t end = tree_->codeArray[call].loopEnd;
        if (placeOf_[call] == kNowhere || end == static_cast<int32_t>(call)) return;
        const int32_t old = tree_->codeArray[function->codeStart].loopEnd;
        if (placeOf_[old] != kNowhere && placeOf_[old] >= placeOf_[end]) return;
        for (uint32_t index = function->codeStart; index < tree_->codeCount;
             index = nextOf(tree_, index))
            tree_->codeArray[index].loopEnd = end;
    }

    ztSTATUS cutBlocks() {
        TZC_TRY(blockAt_.grow(instructions_.size()));
        bool isCut = true;
        for (uint32_t place = 0; place < instructions_.size(); ++place) {
            const uint32_t index = instructions_[place];
            if (isCut || tree_->codeArray[index].callers || instructions_[place - 1] + 1 != index)
                TZC_TRY(startBlock(place));
            blockAt_[place] = blocks.size() - 1;
            blocks[blockAt_[place]].last = place;
            const ztSL_INSTRUCTION& inst = tree_->shader->code[index];
            const bool isJumpOrCall = sl::roleOf(inst) == sl::Role::Jump;
            // The end of a function may lie right before its call, but does not lead there.
            isCut = isJumpOrCall || inst.opcode == ztSL_RET || nextOf(tree_, index) != index + 1;
        }
        return startBlock(instructions_.size());
    }

    ztSTATUS startBlock(uint32_t place) {
        Block block{};
        block.first = block.last = block.floor = place;
        return blocks.push(block);
    }

    ztSTATUS addEdge(uint32_t from, uint32_t to, uint32_t call) {
        TZC_TRY(edges.push({from, blocks[to].firstEdge, call}));
        blocks[to].firstEdge = edges.size() - 1;
        blocks[from].floor = std::min(blocks[from].floor, blocks[to].first);
        return ztSTATUS_OK;
    }

    // Adds the edge from a block to the instruction `to`. With the code count that is the end of
    // the function `owner`, from which edges lead behind all its calls; where such a call ends a
    // function itself, they lead on behind the calls of that one.
    ztSTATUS lead(uint32_t from, const ztFUNCTION* owner, uint32_t to, uint32_t call = kNowhere,
                  uint32_t depth = 0) {
        if (to < tree_->codeCount)
            return placeOf_[to] == kNowhere ? ztSTATUS_OK : addEdge(from, blockOf(to), call);
        if (!owner) return addEdge(from, exitBlock(), call);
        if (depth > tree_->shader->functionCount + tree_->shader->kernelFunctionCount)
            return ztSTATUS_RECURSION;
        for (const ztLINKTREE_CODE_REF* site : Chain(tree_->codeArray[owner->codeStart].callers))
            if (calleeStart(tree_, site->index) != kNowhere && placeOf_[site->index] != kNowhere)
                TZC_TRY(lead(from, tree_->codeArray[site->index].owner, nextOf(tree_, site->index),
                             blockOf(site->index), depth + 1));
        return ztSTATUS_OK;
    }

    // Adds the edges from the end of a block. A call leads only to its function, whose end leads
    // behind the call. The function that makes the call lists it with its first block.
    ztSTATUS connect(uint32_t block) {
        const uint32_t index = instructions_[blocks[block].last];
        const ztSL_INSTRUCTION& inst = tree_->shader->code[index];
        const ztFUNCTION* owner = tree_->codeArray[index].owner;
        uint32_t target = calleeStart(tree_, index);
        if (target != kNowhere && owner && placeOf_[owner->codeStart] != kNowhere) {
            uint32_t& calls = blocks[blockOf(owner->codeStart)].firstCall;
            TZC_TRY(edges.push({block, calls, kNowhere}));
            calls = edges.size() - 1;
        }
        if (sl::isJump(inst)) target = jumpTarget(tree_, index);
        if (inst.opcode == ztSL_RET) target = tree_->codeCount;
        if (target != kNowhere) TZC_TRY(lead(block, owner, target));
        if (target != kNowhere && inst.target.condition == ztSL_ALWAYS) return ztSTATUS_OK;
        return lead(block, owner, nextOf(tree_, index));
    }

    // A jump back, or a call of code that lies before it, leads to an earlier place. What lies
    // before a block's floor cannot run after the block. So the search for a value that nothing
    // writes before the block stops at the floor. It is found as if every block led to all later
    // ones: that can only lower it, and then a register is at worst kept where it need not be.
    //
    //     0         MOV t1, a               floor 0
    //     1  again: ADD t2, t1, 1           floor 1
    //     2         JMP.L skip, t2, 0       floor 1
    //     3         ADD t2, t2, 1           floor 1, by the jump below
    //     4  skip:  JMP.L again, t2, 5      floor 1
    //     5         MOV t3, t2              floor 5
    void findFloors() {
        for (uint32_t block = exitBlock(); block-- > 0;)
            blocks[block].floor = std::min(blocks[block].floor, blocks[block + 1].floor);
        for (uint32_t block = 0; block < exitBlock(); ++block)
            blocks[block].floor = blocks[blockAt_[blocks[block].floor]].floor;
    }

    ztLINKTREE* tree_;
    sl::Scratch<uint32_t> placeOf_;
    sl::Scratch<uint32_t> instructions_;
    sl::Scratch<uint32_t> blockAt_;
};

// ---------------------------------------------------------------- one value

// What an instruction does to one temp.
struct Access {
    uint32_t place;
    uint8_t read, killed;
};

Access accessOf(const ztLINKTREE* tree, uint32_t index, uint32_t temp) {
    const ztSL_INSTRUCTION& inst = tree->shader->code[index];
    // A SET or CMP by itself writes in any case: one value where its condition holds, and 0
    // elsewhere. Of two that make a select only the second counts as a write, since it still reads
    // what was there before the first.
    const bool endsComparison = (inst.opcode == ztSL_SET || inst.opcode == ztSL_CMP) &&
                                tree->codeArray[index].groupEnd == index + 1;
    const bool isSure =
        !inst.target.packedCount && (inst.target.condition == ztSL_ALWAYS || endsComparison);
    Access access{};
    for (const sl::TempUse& use : sl::tempsOf(inst)) {
        const auto [first, end] = rangeOf(tree, use);
        if (temp < first || temp >= end) continue;
        if (use.isRead())
            access.read |= use.components;
        else if (use.isWritten() && isSure && !use.isIndexed)
            access.killed |= use.components;
    }
    return access;
}

class Liveness {
  public:
    Liveness(ztLINKTREE* tree, Order& order) : tree_(tree), order_(order) {}

    // The place is left as it is where nothing that runs names the value. Also notes in the run
    // which components are read.
    ztSTATUS ofTemp(ztLINKTREE_TEMP& temp, uint32_t* lastPlace) {
        accesses_.truncate(0);
        for (ztLINKTREE_ITEM* list : {temp.definitions, temp.users}) {
            for (const ztLINKTREE_ITEM* item : Chain(list)) {
                if (item->kind != ztITEM_INSTRUCTION) continue;
                Access access = accessOf(tree_, item->index, temp.index);
                tree_->tempArray[temp.runStart].runUsage |= access.read;
                access.place = order_.placeOf(item->index);
                if (access.place != kNowhere) TZC_TRY(accesses_.push(access));
            }
        }
        if (!accesses_.size()) return ztSTATUS_OK;
        std::ranges::sort(accesses_, {}, &Access::place);
        // Where no write can have come, nothing is to be kept. But no instruction writes
        // gl_VertexID and gl_InstanceID: the chip has put them into their temps before the code
        // begins, so what has no definition is kept from there.
        const uint32_t floor = order_.blocks[order_.blockAt(accesses_[0].place)].floor;
        TZC_TRY(spread(&temp, temp.definitions ? floor : 0));
        *lastPlace = last_;
        return ztSTATUS_OK;
    }

    // An input is there from the beginning, and as a whole: x stands for all of it.
    ztSTATUS ofAttribute(const ztLINKTREE_ATTRIBUTE& attribute, uint32_t* lastPlace) {
        accesses_.truncate(0);
        for (const ztLINKTREE_ITEM* user : Chain(attribute.users)) {
            const uint32_t place = order_.placeOf(user->index);
            if (place == kNowhere) continue;
            TZC_TRY(accesses_.push({place, ztSL_ENABLE_X, 0}));
        }
        if (!accesses_.size()) return ztSTATUS_OK;
        std::ranges::sort(accesses_, {}, &Access::place);
        TZC_TRY(spread(nullptr, 0));
        *lastPlace = last_;
        return ztSTATUS_OK;
    }

  private:
    Block& visit(uint32_t number) {
        Block& block = order_.blocks[number];
        if (block.value != value_) block.liveIn = block.killed = 0;
        block.value = value_;
        return block;
    }

    // Goes back from the readers, edge by edge, until a write or the floor ends the search. enter()
    // notes what is live at the start of a block, and leave() what is live at its end.
    ztSTATUS spread(ztLINKTREE_TEMP* temp, uint32_t floor) {
        ++value_;
        temp_ = temp;
        last_ = accesses_[accesses_.size() - 1].place;
        findWriters();
        // In the order of the code, so that what a block has written before it reads is left out.
        for (const Access& access : accesses_) {
            const uint32_t number = order_.blockAt(access.place);
            TZC_TRY(enter(number, access.read & ~visit(number).killed));
            order_.blocks[number].killed |= access.killed;
        }
        if (temp && temp->isOutput) TZC_TRY(enter(order_.exitBlock(), temp->usage));
        while (work_.size()) {
            const Block& block = order_.blocks[work_.pop()];
            for (uint32_t at = block.firstEdge; at; at = order_.edges[at].next) {
                const Edge& edge = order_.edges[at];
                const bool passes = edge.call != kNowhere && !mayWrite(edge.call);
                const uint32_t from = passes ? edge.call : edge.from;
                if (order_.blocks[from].last < floor) continue;
                if (passes && temp) TZC_TRY(ztLINKTREE_AddLiveAcrossCall(from));
                TZC_TRY(leave(from, block.liveIn));
            }
        }
        return ztSTATUS_OK;
    }

    void findWriters() {
        writer_ = nullptr;
        firstWrite_ = kNowhere;
        hasSeveralWriters_ = false;
        for (const ztLINKTREE_ITEM* item : Chain(temp_ ? temp_->definitions : nullptr)) {
            const ztFUNCTION* owner = tree_->codeArray[item->index].owner;
            if (!owner) continue;
            hasSeveralWriters_ |= writer_ && writer_ != owner;
            writer_ = owner;
            firstWrite_ = std::min(firstWrite_, order_.placeOf(item->index));
        }
    }

    // Whether the temp may change during the call. All that a call runs comes before it in the
    // order, and is not the caller; so neither later writes nor those of the caller alone count.
    bool mayWrite(uint32_t call) const {
        const uint32_t place = order_.blocks[call].last;
        return firstWrite_ < place &&
               (hasSeveralWriters_ ||
                writer_ != tree_->codeArray[order_.instructionAt(place)].owner);
    }

    ztSTATUS leave(uint32_t number, uint32_t components) {
        Block& block = visit(number);
        last_ = std::max(last_, block.last);
        return enter(number, components & ~block.killed);
    }

    ztSTATUS enter(uint32_t number, uint32_t components) {
        Block& block = visit(number);
        if (!(components & ~block.liveIn)) return ztSTATUS_OK;
        if (!block.liveIn && temp_ && number != order_.exitBlock())
            TZC_TRY(ztLINKTREE_AddPreservedTemp(order_.instructionAt(block.first)));
        block.liveIn |= components;
        return work_.push(number);
    }

    // The function, and all that it calls, must leave the temp's registers alone.
    ztSTATUS ztLINKTREE_AddLiveAcrossCall(uint32_t call) {
        TZC_TRY(calls_.push(call));
        while (calls_.size()) {
            const uint32_t start =
                calleeStart(tree_, order_.instructionAt(order_.blocks[calls_.pop()].last));
            Block& entry = order_.blocks[order_.blockOf(start)];
            if (std::exchange(entry.passedBy, value_) == value_) continue;
            TZC_TRY(ztLINKTREE_AddPreservedTemp(start));
            for (uint32_t at = entry.firstCall; at; at = order_.edges[at].next)
                TZC_TRY(calls_.push(order_.edges[at].from));
        }
        return ztSTATUS_OK;
    }

    // Nothing happens unless a loop or a function starts at the instruction.
    ztSTATUS ztLINKTREE_AddPreservedTemp(uint32_t index) {
        ztLINKTREE_CODE& entry = tree_->codeArray[index];
        const bool startsLoop = loopJumpOf(tree_, index) >= 0;
        if (!startsLoop && !(entry.owner && entry.owner->codeStart == index)) return ztSTATUS_OK;
        ztLINKTREE_TEMP* first = &tree_->tempArray[temp_->runStart];
        if (entry.preservedTemps && entry.preservedTemps->temp == first) return ztSTATUS_OK;
        return push(tree_, &entry.preservedTemps, {nullptr, first});
    }

    ztLINKTREE* tree_;
    Order& order_;
    sl::Scratch<Access> accesses_;
    sl::Scratch<uint32_t> work_;
    sl::Scratch<uint32_t> calls_;
    ztLINKTREE_TEMP* temp_ = nullptr;
    const ztFUNCTION* writer_ = nullptr;  // these three are about the functions that write it
    bool hasSeveralWriters_ = false;
    uint32_t firstWrite_ = kNowhere;
    uint32_t value_ = 0;
    uint32_t last_ = 0;
};

// ---------------------------------------------------------------- the temps

// Until the runs are known, runLength says how far the temp's own operands reach.
void findRuns(ztLINKTREE* tree) {
    for (ztLINKTREE_TEMP& temp : tempsOf(tree)) temp.runLength = 1;
    for (const ztSL_INSTRUCTION& inst : codeOf(tree->shader)) {
        for (const sl::TempUse& use : sl::tempsOf(inst)) {
            if (use.role == sl::Role::Named) continue;
            const auto [first, end] = rangeOf(tree, use);
            uint32_t& length = tree->tempArray[first].runLength;
            length = std::max(length, end - first);
        }
    }
    for (uint32_t start = 0, end; start < tree->tempCount; start = end) {
        end = start + 1;
        for (uint32_t number = start; number < end; ++number)
            end = std::max(end, number + tree->tempArray[number].runLength);
        for (ztLINKTREE_TEMP& temp : tempsOf(tree).subspan(start, end - start)) {
            temp.runStart = start;
            temp.runLength = end - start;
            temp.runUsage = 0;
        }
    }
}

// The hardware takes as many components of an output as its type has.
void widenOutputs(ztLINKTREE* tree) {
    for (const ztOUTPUT* output : outputsOf(tree->shader)) {
        const ztLINKTREE_OUTPUT& entry = tree->outputArray[output->index];
        if (entry.tempIndex < 0) continue;
        for (ztLINKTREE_TEMP& temp : tempsOf(tree).subspan(entry.tempIndex, entry.tempCount))
            temp.runUsage |= sl::firstComponents(sl::typeInfoOf(output).components);
    }
}

ztSTATUS findLastUse(ztLINKTREE* tree, const Order& order, Liveness& liveness,
                     std::span<ztLINKTREE_TEMP> run) {
    int64_t last = -1;
    bool isOutput = false;
    for (ztLINKTREE_TEMP& temp : run) {
        uint32_t place = kNowhere;
        TZC_TRY(liveness.ofTemp(temp, &place));
        if (place != kNowhere) last = std::max<int64_t>(last, place);
        isOutput |= temp.isOutput;
        run[0].runUsage |= temp.runUsage | temp.usage | ztSL_ENABLE_X;
    }
    const bool staysToEnd = isOutput || (last >= 0 && !(tree->buildFlags & ztLINK_LIVE_RANGES));
    for (ztLINKTREE_TEMP& temp : run) {
        temp.runUsage = run[0].runUsage;
        temp.lastUse = staysToEnd ? ztLAST_USE_END
                       : last < 0 ? ztLAST_USE_NONE
                                  : static_cast<int32_t>(order.instructionAt(last));
    }
    return ztSTATUS_OK;
}

// The generator reads a known component as the constant that it holds. It is known when every
// writer moves the same one into it: then it does not matter which of them ran.
void findConstants(const ztLINKTREE* tree, ztLINKTREE_TEMP& temp) {
    std::ranges::fill(temp.constUsage, ztCONST_UNDECIDED);
    if (!tree->isOptimized) return;
    for (const ztLINKTREE_ITEM* writer : Chain(temp.definitions)) {
        const ztSL_INSTRUCTION& inst = tree->shader->code[writer->index];
        const sl::Source source = sl::sourceOf(inst, 0);
        // The record of a half or a narrow integer has other bits than its register.
        const bool isWord = source.format == ztSL_FLOAT || source.format == ztSL_INT ||
                            source.format == ztSL_UINT || source.format == ztSL_BOOL;
        if (!temp.isPrivate() || !isPlainMov(inst) || !source.isConstant() || !isWord) {
            std::ranges::fill(temp.constUsage, ztCONST_VARIES);
            return;
        }
        for (uint32_t component = 0; component < 4; ++component) {
            ztCONST_USAGE& usage = temp.constUsage[component];
            if (!(inst.target.enable >> component & 1) || usage == ztCONST_VARIES) continue;
            const bool differs =
                usage == ztCONST_KNOWN && temp.constValue[component] != source.bits();
            usage = differs ? ztCONST_VARIES : ztCONST_KNOWN;
            temp.constValue[component] = source.bits();
        }
    }
}

}  // namespace

uint32_t tzc::tree::jumpTarget(const ztLINKTREE* tree, uint32_t index) {
    const uint32_t target = std::min(tree->shader->code[index].target.index, tree->codeCount);
    const ztFUNCTION* owner = tree->codeArray[index].owner;
    if (!owner) return nextOfMain(tree, target);
    return target < tree->codeCount && tree->codeArray[target].owner == owner ? target
                                                                              : tree->codeCount;
}

ztSTATUS ztLINKTREE_ComputeLiveRanges(ztLINKTREE* tree) {
    TZC_TRY(findCallers(tree));
    Order order(tree);
    TZC_TRY(order.build());
    Liveness liveness(tree, order);
    for (ztLINKTREE_ATTRIBUTE& attribute : std::span(tree->attributeArray, tree->attributeCount)) {
        uint32_t place = kNowhere;
        if (tree->buildFlags & ztLINK_LIVE_RANGES) TZC_TRY(liveness.ofAttribute(attribute, &place));
        attribute.lastUse =
            place == kNowhere ? ztLAST_USE_END : static_cast<int32_t>(order.instructionAt(place));
    }
    findRuns(tree);
    widenOutputs(tree);
    for (uint32_t start = 0; start < tree->tempCount; start += tree->tempArray[start].runLength)
        TZC_TRY(findLastUse(tree, order, liveness,
                            tempsOf(tree).subspan(start, tree->tempArray[start].runLength)));
    for (ztLINKTREE_TEMP& temp : tempsOf(tree)) findConstants(tree, temp);
    return ztSTATUS_OK;
}
