#include "legacy/tree/order.h"

#include "legacy/shader/code/calls.h"

using namespace tzc;
using namespace tzc::tree;

namespace {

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

bool isBackEdge(const ztLINKTREE* tree, uint32_t from, uint32_t to) {
    return from >= to && sl::isJump(tree->shader->code[from]);
}

}  // namespace

uint32_t tzc::tree::jumpTarget(const ztLINKTREE* tree, uint32_t index) {
    const uint32_t target = std::min(tree->shader->code[index].target.index, tree->codeCount);
    const ztFUNCTION* owner = tree->codeArray[index].owner;
    if (!owner) return nextOfMain(tree, target);
    return target < tree->codeCount && tree->codeArray[target].owner == owner ? target
                                                                              : tree->codeCount;
}

uint32_t tree::calleeStart(const ztLINKTREE* tree, uint32_t index) {
    const ztSL_INSTRUCTION& inst = tree->shader->code[index];
    const bool isCall = inst.opcode == ztSL_CALL && inst.target.index < tree->codeCount &&
                        tree->codeArray[inst.target.index].owner;
    return isCall ? inst.target.index : kNowhere;
}

int32_t tree::loopJumpOf(const ztLINKTREE* tree, uint32_t head) {
    for (const ztLINKTREE_CODE_REF* caller : Chain(tree->codeArray[head].callers))
        if (isBackEdge(tree, caller->index, head)) return caller->index;
    return -1;
}

ztSTATUS Order::build() {
    TZC_TRY(findCallers());
    TZC_TRY(placeOf_.grow(tree_->codeCount));
    std::ranges::fill(placeOf_, kNowhere);
    TZC_TRY(followCalls());
    TZC_TRY(cutBlocks());
    TZC_TRY(edges.push({}));  // takes the number 0
    for (uint32_t block = 0; block + 1 < blocks.size(); ++block) TZC_TRY(connect(block));
    findFloors();
    return ztSTATUS_OK;
}

ztSTATUS Order::findCallers() {
    sl::CodeOwners owners;
    TZC_TRY(owners.build(tree_->shader));
    for (uint32_t index = 0; index < tree_->codeCount; ++index) {
        ztLINKTREE_CODE& entry = tree_->codeArray[index];
        entry.owner = owners.at(index);
        entry.callLevel = -1;
        entry.callers = nullptr;
    }
    for (uint32_t index = 0; index < tree_->codeCount; ++index) {
        const uint32_t target = sl::isJump(tree_->shader->code[index]) ? jumpTarget(tree_, index)
                                                                       : calleeStart(tree_, index);
        if (target < tree_->codeCount)
            TZC_TRY(push(tree_, &tree_->codeArray[target].callers, {nullptr, index}));
    }
    return ztSTATUS_OK;
}

ztSTATUS Order::followCalls() {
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

ztSTATUS Order::cutBlocks() {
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

ztSTATUS Order::startBlock(uint32_t place) {
    Block block{};
    block.first = block.last = block.floor = place;
    return blocks.push(block);
}

// Adds the edges from the end of a block. A call leads only to its function, whose end leads behind
// the call. The function that makes the call lists it with its first block.
ztSTATUS Order::connect(uint32_t block) {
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

// Adds the edge from a block to the instruction `to`. With the code count that is the end of the
// function `owner`, from which edges lead behind all its calls. Where such a call ends a function
// itself, they lead on behind the calls of that one, and name the outermost call:
//
//     CALL f         from the end of g the edge leads here, to the ADD, and names this call
//     ADD ...
//     f: CALL g      what stands last in f
//     g: RET
ztSTATUS Order::lead(uint32_t from, const ztFUNCTION* owner, uint32_t to, uint32_t call,
                     uint32_t depth) {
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

ztSTATUS Order::addEdge(uint32_t from, uint32_t to, uint32_t call) {
    TZC_TRY(edges.push({from, blocks[to].firstEdge, call}));
    blocks[to].firstEdge = edges.size() - 1;
    blocks[from].floor = std::min(blocks[from].floor, blocks[to].first);
    return ztSTATUS_OK;
}

// A jump back, or a call of code that lies before it, leads to an earlier place. What lies before a
// block's floor cannot run after the block. liveness.cpp goes back from the readers of a temp in
// search of its writes: if the code first names the temp in this block, it need not look before the
// floor. This is found as if every block led to all later ones: that can only lower it, and then a
// register is at worst kept where it need not be.
//
//     0         MOV t1, a               floor 0
//     1  again: ADD t2, t1, 1           floor 1
//     2         JMP.L skip, t2, 0       floor 1
//     3         ADD t2, t2, 1           floor 1, by the jump below
//     4  skip:  JMP.L again, t2, 5      floor 1
//     5         MOV t3, t2              floor 5
void Order::findFloors() {
    for (uint32_t block = exitBlock(); block-- > 0;)
        blocks[block].floor = std::min(blocks[block].floor, blocks[block + 1].floor);
    // From its floor the way may go on to that block's own, which is final: it comes earlier.
    for (uint32_t block = 0; block < exitBlock(); ++block)
        blocks[block].floor = blocks[blockAt_[blocks[block].floor]].floor;
}
