// Which members of uniform blocks get constant registers, and which the code must load from memory:
//
//     A member that                                  gets registers
//     an operand names, or reaches by its index      always: nothing turns such a read into a load
//     was read by an index, which the code has lost  in the default block, and in no other
//     is any other                                   while there is room
//
// Those with a choice are taken block by block. The blocks come first that may lie in registers as
// a whole. Each that does releases a spare register, which may let members of others come back.
#include "config/chip.h"
#include "legacy/link/blocks/blocks.h"
#include "legacy/shader/operand.h"
#include "legacy/shader/refusal.h"
#include "tzc/hints.h"

using namespace tzc;
using tree::kMemberInMemory;

namespace {

// A block has its list of members only once somebody has asked how many there are.
ztSTATUS listMembers(const ztSHADER* shader, ztUNIFORM_BLOCK* block) {
    return ztSHADER_GetUniformBlockUniformCount(shader, block, nullptr);
}

Members<ztUNIFORM> membersOf(const ztUNIFORM_BLOCK* block) {
    return {block->members, block->memberCount};
}

// The uniforms that an operand names, or may reach by its index, by position.
ztSTATUS findNamedUniforms(const ztSHADER* shader, sl::Scratch<bool>& isNamed) {
    TZC_TRY(isNamed.grow(shader->uniformCount));
    for (const ztSL_INSTRUCTION& inst : codeOf(shader)) {
        for (const uint32_t which : {0, 1}) {
            const sl::Source source = sl::sourceOf(inst, which);
            const int32_t first =
                source.isUniform() ? sl::uniformPosition(shader, source.number()) : -1;
            if (first == -1) continue;
            int32_t last = first;
            if (source.isIndexed() || source.offset())
                (void)ztSHADER_GetUniformIndexingRange(shader, first, 0, &last, nullptr, nullptr);
            std::fill(&isNamed[first], &isNamed[std::max(first, last)] + 1, true);
        }
    }
    return ztSTATUS_OK;
}

class Placement {
  public:
    Placement(ztSHADER* shader, uint32_t budget, bool* anyInMemory)
        : shader_(shader), left_(budget), anyInMemory_(anyInMemory) {}

    // A block whose `isInMemory` is set needs its memory: a member has no registers, or an earlier
    // link had to leave a load from it. So that may be set from the start. reserve() and place()
    // set it for others, and only bringBack() clears it.
    ztSTATUS run() {
        TZC_TRY(reserve());
        if (left_ < 0)
            return TZC_REFUSE(ztSTATUS_LIMIT_EXCEEDED,
                              "the uniforms of the %s stage need %d constant registers too many",
                              sl::stageName(shader_), static_cast<int>(-left_));
        // First those that may lie in registers as a whole, then the rest.
        for (ztUNIFORM_BLOCK* block : uniformBlocksOf(shader_))
            if (!block->isInMemory) place(block);
        for (ztUNIFORM_BLOCK* block : uniformBlocksOf(shader_))
            if (!block->isPlaced) place(block);
        // Some of the spare registers that place() has released may be left over.
        for (ztUNIFORM_BLOCK* block : uniformBlocksOf(shader_))
            if (block->isInMemory && left_ > 0) bringBack(block);
        return ztSTATUS_OK;
    }
    int64_t left() const { return left_; }

  private:
    // The plain uniforms, the addresses, and the members that have no choice.
    ztSTATUS reserve() {
        sl::Scratch<bool> isNamed;
        TZC_TRY(findNamedUniforms(shader_, isNamed));
        uint32_t plainVectors;
        TZC_TRY(ztSHADER_GetUniformVectorCount(shader_, &plainVectors));
        // Each block but the first has a register set aside for its address. The generator packs
        // four addresses into one, so some are spare, and releaseSpare() gives them out one by one.
        // To do so at once would only change who gets registers.
        //
        //     blocks                       1   2   3   4   5   8
        //     registers set aside          0   1   2   3   4   7
        //     that the addresses take      1   1   1   1   2   2
        //     spare                        0   0   1   1   2   4
        //
        // Of four or eight blocks one stays unused. A single one has none set aside: if the default
        // block fills every register, its address goes without (codegen/resources/uniforms.cpp).
        const int64_t forAddresses = int64_t{shader_->uniformBlockCount} - 1;
        left_ -= plainVectors + forAddresses;
        spare_ = forAddresses - (shader_->uniformBlockCount / 4 + 1);
        for (ztUNIFORM_BLOCK* block : uniformBlocksOf(shader_)) {
            TZC_TRY(listMembers(shader_, block));
            block->isPlaced = false;
            for (ztUNIFORM* member : membersOf(block)) {
                const int32_t position = sl::uniformPosition(shader_, member->index);
                member->flags &= ~(kMemberInMemory | ztUNIFORM_FLAG_IN_REGISTERS);
                // The code may have lost what indexed it; then only the default block keeps its
                // registers.
                const bool isIndexed = member->flags & ztUNIFORM_FLAG_READ_INDEXED;
                if ((position != -1 && isNamed[position]) ||
                    (isIndexed && block->index == shader_->defaultUboIndex))
                    take(member);
                else if (isIndexed)
                    moveToMemory(block, member);
            }
        }
        return ztSTATUS_OK;
    }

    void place(ztUNIFORM_BLOCK* block) {
        for (ztUNIFORM* member : membersOf(block)) {
            if (member->flags & (kMemberInMemory | ztUNIFORM_FLAG_IN_REGISTERS)) continue;
            if (fits(member))
                take(member);
            else
                moveToMemory(block, member);
        }
        block->isPlaced = true;
        if (!block->isInMemory) releaseSpare();
    }

    void bringBack(ztUNIFORM_BLOCK* block) {
        block->isInMemory = false;
        for (ztUNIFORM* member : membersOf(block)) {
            if (!(member->flags & kMemberInMemory)) continue;
            if (fits(member) && !(member->flags & ztUNIFORM_FLAG_READ_INDEXED))
                take(member);
            else
                block->isInMemory = true;
        }
        if (!block->isInMemory) releaseSpare();
    }

    // For a block with all members in registers. Its address keeps its place all the same, since
    // whoever reads a member marks the address as used (shader/members/uniform_usage.cpp).
    void releaseSpare() { left_ += spare_-- > 0; }

    bool fits(const ztUNIFORM* member) const { return sl::registerCountOf(member) <= left_; }
    void take(ztUNIFORM* member) {
        member->flags = (member->flags & ~kMemberInMemory) | ztUNIFORM_FLAG_IN_REGISTERS;
        left_ -= sl::registerCountOf(member);
    }
    void moveToMemory(ztUNIFORM_BLOCK* block, ztUNIFORM* member) {
        member->flags |= kMemberInMemory;
        block->isInMemory = *anyInMemory_ = true;
    }

    ztSHADER* shader_;
    int64_t left_;
    int64_t spare_ = 0;  // of the registers that are set aside for addresses
    bool* anyInMemory_;
};

}  // namespace

uint32_t tree::constantRegisterLimit(uint32_t shaderType) {
    return uniformVectorLimit(*ztGetHWCaps(), *ztGetPatchId(), shaderType == ztSHADER_TYPE_VERTEX);
}

ztSTATUS _ztLinkPlaceUniformBlocks(ztSHADER* shader, uint32_t budget, uint32_t* used,
                                   bool* anyInMemory) {
    Placement placement(shader, budget, anyInMemory);
    TZC_TRY(placement.run());
    return sl::give(used, static_cast<uint32_t>(std::max<int64_t>(budget - placement.left(), 0)));
}
