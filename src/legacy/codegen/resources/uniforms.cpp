// The constant registers of a stage's uniforms. All that one index can reach lies in a row, in the
// same components. Those that an earlier link has placed come first, so that they stay where they
// were; a shader that has been through NUR has its places already.
#include "config/patch_ids.h"
#include "legacy/codegen/machine/constants.h"
#include "legacy/codegen/resources/resources.h"
#include "legacy/shader/members/tables.h"
#include "legacy/shader/shader.h"
#include "nur/type/table.h"

using namespace tzc;

namespace {

constexpr uint32_t kLineSize = 512;

// Whether the uniforms have their places already.
bool _ztSHADER_HasFlag4(const ztSHADER* shader) {
    return shader->flags & ztSHADER_FLAG_UNIFORMS_MAPPED;
}

// ---------------------------------------------------------------- constants

ztSTATUS valueOf(const ztSHADER* shader, const ztUNIFORM* uniform, uint32_t reg,
                 ztCG_CONST_ENTRY* entry) {
    *entry = {};
    entry->count = sl::typeInfoOf(uniform).components;
    return sl::readConstant(shader, uniform, reg, entry->values);
}

// The states load them, and the code may find its own constants among them.
ztSTATUS listValues(const ztSHADER* shader, ztCODEGEN* codegen, const ztUNIFORM* uniform,
                    uint32_t rows) {
    if (!(uniform->flags & ztUNIFORM_FLAG_INITIALIZED)) return ztSTATUS_OK;
    for (uint32_t row = 0; row < rows; ++row) {
        ztCG_CONST_ENTRY entry;
        TZC_TRY(valueOf(shader, uniform, row, &entry));
        entry.reg = uniform->physical + row;
        entry.swizzle = uniform->swizzle;
        TZC_TRY(codegen->constantList.push(entry));
    }
    return ztSTATUS_OK;
}

ztSTATUS _ztCG_ReserveMappedUniforms(const ztSHADER* shader, ztCODEGEN* codegen, ztHINTS* hints) {
    const uint32_t taken = cg::fillsSamplersFromBothEnds(codegen->tree) ? hints->samplerMask : 0;
    for (const ztUNIFORM* uniform : uniformsOf(shader)) {
        if (uniform->physical < 0 || !sl::hasTypeId(uniform)) continue;
        const uint32_t first = uniform->physical;
        if (sl::isSampler(uniform)) {
            if (uniform->flags & ztUNIFORM_FLAG_INACTIVE) continue;
            const uint32_t end = first + std::max(uniform->arrayLength, 1);
            codegen->lastSampler = std::max(codegen->lastSampler, end - 1);
            for (uint32_t number = first; number < std::min(end, 32u); ++number) {
                if (taken >> number & 1) return cg::refuseSamplers(codegen->tree);
                hints->samplerMask |= 1u << number;
            }
            continue;
        }
        if (first >= codegen->constantCount) return ztSTATUS_LIMIT_EXCEEDED;
        // The elements behind the last one in use have got no registers.
        const uint32_t usedRows = uniform->usedArraySize * sl::typeInfoOf(uniform).rows;
        const uint32_t rows = std::min(usedRows ? usedRows : sl::registerCountOf(uniform),
                                       codegen->constantCount - first);
        _ztCG_MarkRegisterMap({&codegen->constantImage[first], rows},
                              sl::componentsRead(uniform->swizzle), ztCG_FOR_GOOD);
        TZC_TRY(listValues(shader, codegen, uniform, rows));
    }
    return ztSTATUS_OK;
}

// ---------------------------------------------------------------- who gets registers

// Who gets registers depends on the uniform's kind, and on who reads it: the code, only the
// load-time constants, or nobody.
//
//                                          code     constants   nobody
//     plain uniform, value of the driver   Placed   LeftAlone   Placed (a)
//     address of memory                    Placed   LeftAlone   Placed (a)
//     member of a uniform block
//         that is to be in registers       Placed   LeftAlone   Placed (a)
//         any other                        Placed   LeftAlone   LeftAlone
//     address of a uniform block
//         with all members in registers    Placed   LeftAlone   Placed (a) (b)
//         any other                        Placed   LeftAlone   LeftAlone
//     image of a kernel, index of a view   Placed   LeftAlone   LeftAlone
//
// The driver computes the load-time constants and uploads their results, so what they alone read
// need not be in a register. The application still sets it, and so it stays as visible as it was.
// (a) Most links have ztLINK_CUT_UNIFORM_ARRAYS, and spare these registers: see fateOfUnread().
// (b) Whoever reads a member marks the address too, so nobody reads anything of this block. Why it
//     gets a register there is not known, but without it all later uniforms would move.
//
// When registers run short, some of these lose theirs again: see placeOrMakeRoom().
enum class Fate {
    Placed,     // gets registers, and so the application sees it
    Shown,      // the application sees it all the same,
    Hidden,     // or does not
    LeftAlone,  // no registers; as visible as it was
};

class Mapping {
  public:
    Mapping(const ztLINKTREE* tree, ztCODEGEN* codegen)
        : tree_(tree), shader_(tree->shader), codegen_(codegen) {
        // Some members of blocks may lie in registers. _ztLinkPlaceUniformBlocks has chosen them if
        // the shader has a default block, or, being a kernel, a default UBO.
        hasChosenMembers_ =
            shader_->uniformBlockCount &&
            (shader_->defaultUboIndex != -1 || (codegen->isKernel && shader_->defaultUBO));
        // Else it is all of them, if the chip has no blocks or the driver uploads them so, or none.
        hasAllMembers_ = shader_->uniformBlockCount && !hasChosenMembers_ &&
                         (!tree::hasFeature(tree, TZC_HW_UNIFORM_BLOCKS) || tree->uploadMode);
    }

    ztSTATUS run() {
        TZC_TRY(isPlaced_.grow(shader_->uniformCount));
        for (ztUNIFORM* uniform : uniformsOf(shader_))
            if (!sl::isSampler(uniform)) uniform->physical = -1;
        // A uniform's level (mappingLevel) is the number of links that have placed it. In the third
        // link of a shader those of level 2 come first, and get the places that they had: the first
        // ones. What comes from another shader may have been through more links than this one.
        for (uint32_t level = shader_->uniformMappingLevel + 1; level-- > 0;) {
            for (uint32_t position = 0; position < shader_->uniformCount; ++position) {
                ztUNIFORM* uniform = shader_->uniforms[position];
                if (!uniform || isPlaced_[position] ||
                    std::min(uniform->mappingLevel, shader_->uniformMappingLevel) != level)
                    continue;
                // This has a place even if nobody reads it. The chip itself fills it, from x on.
                if (sl::nameOf(uniform) == "#num_groups")
                    uniform->flags |= ztUNIFORM_FLAG_USED_IN_SHADER;
                switch (fateOf(uniform)) {
                    case Fate::Placed:
                        TZC_TRY(placeOrMakeRoom(position));
                        break;
                    case Fate::Shown:
                        uniform->flags &= ~uint32_t{ztUNIFORM_FLAG_INACTIVE};
                        break;
                    case Fate::Hidden:
                        uniform->flags |= ztUNIFORM_FLAG_INACTIVE;
                        break;
                    case Fate::LeftAlone:
                        break;
                }
            }
        }
        ++shader_->uniformMappingLevel;
        return ztSTATUS_OK;
    }

    // What directives have added to a stage since the link that placed the others.
    ztSTATUS placeAdded() {
        TZC_TRY(isPlaced_.grow(shader_->uniformCount));
        for (uint32_t position = 0; position < shader_->uniformCount; ++position) {
            const ztUNIFORM* uniform = shader_->uniforms[position];
            if (uniform && uniform->physical < 0 && uniform->category == ztUNIFORM_NORMAL &&
                sl::hasTypeId(uniform) && !sl::isSampler(uniform) && isReadByCode(uniform))
                TZC_TRY(place(position));
        }
        return ztSTATUS_OK;
    }

  private:
    // The columns of the table, from left to right.
    Fate fateOf(const ztUNIFORM* uniform) const {
        if (!sl::hasTypeId(uniform) || sl::isSampler(uniform)) return Fate::LeftAlone;
        if (uniform->flags & ztUNIFORM_FLAG_USED_IN_SHADER) return Fate::Placed;
        if (uniform->flags & ztUNIFORM_FLAG_USED_IN_LTC) return Fate::LeftAlone;
        return mayStayUnread(uniform) ? fateOfUnread(uniform) : Fate::LeftAlone;
    }
    // The last column: whether such a uniform may have registers though nobody reads it.
    bool mayStayUnread(const ztUNIFORM* uniform) const {
        switch (uniform->category) {
            case ztUNIFORM_BLOCK_MEMBER:
                return hasChosenMembers_ ? uniform->flags & ztUNIFORM_FLAG_IN_REGISTERS
                                         : hasAllMembers_;
            case ztUNIFORM_BLOCK_ADDRESS:
                return hasAllMembers_ || sl::kindOf(uniform) == ztUNIFORM_KIND_CONSTANT_ADDRESS ||
                       sl::kindOf(uniform) == ztUNIFORM_KIND_STORAGE_BLOCK_ADDRESS;
            case ztUNIFORM_SAMPLER_FOR_CL_IMAGE:
            case ztUNIFORM_IMAGE_FOR_CL_IMAGE:
            case ztUNIFORM_VIEW_INDEX:
                return false;
            default:
                return true;
        }
    }
    // Note (a): a link that cuts arrays spares these registers, but for what the passes of NUR have
    // moved to the default block.
    Fate fateOfUnread(const ztUNIFORM* uniform) const {
        if (!(tree_->buildFlags & ztLINK_CUT_UNIFORM_ARRAYS) ||
            uniform->flags & ztUNIFORM_FLAG_IN_DEFAULT_BLOCK)
            return Fate::Placed;
        // An earlier link sets this flag together with ztSHADER_FLAG_UNIFORMS_MAPPED, so a shader
        // has it here only if somebody has changed its flags since.
        if (uniform->flags & ztUNIFORM_FLAG_FORCED_ACTIVE) return Fate::LeftAlone;
        // Of an image the code may read the size alone, which is a uniform below it.
        if (uniform->flags & ztUNIFORM_FLAG_HAS_COMPANIONS)
            return hasReadChild(uniform) ? Fate::Shown : Fate::Hidden;
        return isListed(kKeepUnusedUniformApps, tree_->patchId) ? Fate::Placed : Fate::Hidden;
    }
    bool hasReadChild(const ztUNIFORM* uniform) const {
        for (const ztUNIFORM* child : childrenOf(shader_, uniform))
            if (child->flags & sl::kUsedAnywhere) return true;
        return false;
    }

    // An array gets registers for the part of it that is used, if it may be cut, else for all.
    void settleUsedArraySize(ztUNIFORM* uniform, bool isAlone) const {
        const bool mayBeCut = isAlone && uniform->usedArraySize && tree::mayBeCut(tree_, uniform);
        if (!mayBeCut) uniform->usedArraySize = std::max(uniform->arrayLength, 1);
    }
    static uint32_t rowsOf(const ztUNIFORM* uniform) {
        return sl::typeInfoOf(uniform).rows * uniform->usedArraySize;
    }

    void put(uint32_t position, uint32_t reg, uint32_t swizzle) {
        ztUNIFORM* uniform = shader_->uniforms[position];
        uniform->physical = reg;
        uniform->swizzle = swizzle;
        uniform->address =
            reg * kRegisterBytes + 4 * sl::componentAt(swizzle, 0) + 4 * codegen_->constantBase;
        uniform->flags &= ~uint32_t{ztUNIFORM_FLAG_INACTIVE};
        ++uniform->mappingLevel;
        isPlaced_[position] = true;
    }

    // An atomic counter. The code reads it through the address of its buffer, so it has its place.
    ztSTATUS placeCounter(uint32_t position, uint32_t buffer) {
        if (!isPlaced_[buffer]) TZC_TRY(placeRange(buffer, buffer));
        put(position, shader_->uniforms[buffer]->physical, shader_->uniforms[buffer]->swizzle);
        return ztSTATUS_OK;
    }

    // A uniform with a constant value may share the components of an equal one.
    ztSTATUS placeConstant(uint32_t position) {
        ztUNIFORM* uniform = shader_->uniforms[position];
        ztCG_CONST_ENTRY value;
        ztCG_CONSTANT place;
        TZC_TRY(valueOf(shader_, uniform, 0, &value));
        TZC_TRY(
            _ztCG_AllocConstant(codegen_, sl::firstComponents(value.count), value.values, &place));
        uniform->usedArraySize = 1;
        put(position, place.reg, place.swizzle);
        return ztSTATUS_OK;
    }

    // All that one index can reach. A sampler among the members leaves a gap, since an index counts
    // it, and so does what the passes of NUR have moved to memory.
    ztSTATUS placeRange(uint32_t first, uint32_t last) {
        const Members<ztUNIFORM> members(shader_->uniforms + first, last - first + 1);
        uint64_t rows = 0;
        uint32_t components = 1;
        for (ztUNIFORM* member : members) {
            settleUsedArraySize(member, first == last);
            rows += rowsOf(member);
            components = std::max(components, sl::typeInfoOf(member).components);
        }
        const ztCG_REQUEST request = {
            .type = _ztCG_MaskToVectorType(sl::firstComponents(components)),
            .rows = static_cast<uint32_t>(std::min<uint64_t>(rows, codegen_->constantCount + 1)),
            .isAligned = sl::nameOf(shader_->uniforms[first]) == "#num_groups"};
        ztCG_PLACE place;
        TZC_TRY(_ztCG_AllocRegister(codegen_->constantImage, request, &place));
        for (uint32_t position = first; position <= last; ++position) {
            ztUNIFORM* member = shader_->uniforms[position];
            if (!member || !sl::hasTypeId(member)) continue;
            const uint32_t own = rowsOf(member);
            const bool isInMemory = member->flags & ztUNIFORM_FLAG_IN_DEFAULT_BLOCK &&
                                    !(member->flags & ztUNIFORM_FLAG_IN_REGISTERS);
            if (!sl::isSampler(member) && !isInMemory) {
                put(position, place.reg, place.swizzle);
                TZC_TRY(listValues(shader_, codegen_, member, own));
            }
            place.reg += own;
        }
        return ztSTATUS_OK;
    }

    ztSTATUS place(uint32_t position) {
        const ztUNIFORM* uniform = shader_->uniforms[position];
        if (sl::typeInfoOf(uniform).category == ztCATEGORY_ATOMIC &&
            uniformsOf(shader_).at(uniform->counterBuffer))
            return placeCounter(position, uniform->counterBuffer);
        int32_t last = position;
        TZC_TRY(ztSHADER_GetUniformIndexingRange(shader_, position, -1, &last, nullptr, nullptr));
        if (last > static_cast<int32_t>(position)) return placeRange(position, last);
        const bool isConstant =
            uniform->flags & ztUNIFORM_FLAG_INITIALIZED && sl::registerCountOf(uniform) == 1;
        return isConstant ? placeConstant(position) : placeRange(position, position);
    }

    // When registers run short, all uniforms give theirs back that no instruction reads there.
    ztSTATUS placeOrMakeRoom(uint32_t position) {
        if (const ztSTATUS status = place(position); status != ztSTATUS_NOT_FOUND) return status;
        for (ztUNIFORM* uniform : uniformsOf(shader_)) {
            if (uniform->physical < 0 || !isSpare(uniform)) continue;
            _ztCG_MarkRegisterMap({&codegen_->constantImage[uniform->physical], rowsOf(uniform)},
                                  sl::componentsRead(uniform->swizzle), ztCG_FREE);
            uniform->physical = -1;
            --uniform->mappingLevel;
        }
        const ztSTATUS status = place(position);
        const bool canGoWithout =
            status == ztSTATUS_NOT_FOUND && isSpare(shader_->uniforms[position]);
        return canGoWithout ? ztSTATUS_OK : status;
    }
    // Of a block of the compiler's own: a member that the code loads from memory, or the address if
    // it loads nothing. That counts as read when a member is.
    bool isSpare(const ztUNIFORM* uniform) const {
        const int32_t block = uniform->blockIndex;
        if (block == -1 ||
            (block != shader_->defaultUboIndex && block != shader_->constantUboIndex))
            return false;
        if (uniform->category == ztUNIFORM_BLOCK_MEMBER)
            return !(uniform->flags & ztUNIFORM_FLAG_USED_IN_SHADER);
        return uniform->category == ztUNIFORM_BLOCK_ADDRESS && !isReadByCode(uniform);
    }
    bool isReadByCode(const ztUNIFORM* uniform) const {
        return std::ranges::any_of(codeOf(shader_), [&](const ztSL_INSTRUCTION& inst) {
            return reads(inst, 0, uniform) || reads(inst, 1, uniform);
        });
    }
    static bool reads(const ztSL_INSTRUCTION& inst, uint32_t which, const ztUNIFORM* uniform) {
        const sl::Source source = sl::sourceOf(inst, which);
        return source.isUniform() && source.number() == uniform->index;
    }

    const ztLINKTREE* tree_;
    ztSHADER* shader_;
    ztCODEGEN* codegen_;
    bool hasChosenMembers_;  // the link has chosen which members of blocks have registers
    bool hasAllMembers_;     // all have
    sl::Scratch<bool> isPlaced_;
};

void dumpMapping(const ztSHADER* shader) {
    ztoOS_Print("Uniform Mapping(id:%d): \n", static_cast<int>(shader->id));
    for (const ztUNIFORM* uniform : uniformsOf(shader)) {
        char line[kLineSize];
        uint32_t length = 0;
        (void)ztoOS_PrintStrSafe(
            line, sizeof line, &length, "uniform %d name %s physical %d swizzle %d address %d\n",
            uniform->index, uniform->name, uniform->physical, uniform->swizzle, uniform->address);
        ztoOS_Print("%s", line);
    }
    ztoOS_Print("\n");
}

}  // namespace

ztSTATUS _ztCG_MapUniforms(ztLINKTREE* tree, ztCODEGEN* codegen, ztHINTS* hints) {
    ztSHADER* shader = tree->shader;
    if (_ztSHADER_HasFlag4(shader)) {
        TZC_TRY(_ztCG_ReserveMappedUniforms(shader, codegen, hints));
        return Mapping(tree, codegen).placeAdded();
    }
    TZC_TRY(ztSHADER_UpdateUniformUsage(shader, tree->buildFlags));
    TZC_TRY(_ztCG_NumberSamplers(tree, codegen, hints));
    const ztSTATUS status = Mapping(tree, codegen).run();
    if (status == ztSTATUS_NOT_FOUND) tree->shortage = "constant registers for its uniforms";
    TZC_TRY(status);
    if (ztGetOptimizerOption()[ztOPTION_DUMP_UNIFORM]) dumpMapping(shader);
    return ztSTATUS_OK;
}
