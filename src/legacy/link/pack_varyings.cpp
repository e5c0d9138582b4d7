// Varying packing: a vec2 and two floats, for instance, become one vec4 with the floats in z and w.
// The first member of such a group keeps its output, temp and attribute, and gets a wider type; the
// others move into its free components. That is only right for an output whose temp holds nothing
// else, and whose writers can give their result in other components.
//
//     vertex     MOV  t5.xy, a             MOV  t5.xy, a
//                MOV  t6.x, b         ->   MOV  t5.z, b
//     fragment   ADD  r, v5.x, v6.x        ADD  r, v5.x, v5.z
#include "legacy/link/pack_varyings.h"

#include "legacy/opt/list.h"
#include "legacy/opt/passes/arithmetic.h"
#include "legacy/shader/shader.h"

using namespace tzc;
using sl::isDotProduct;

namespace {

// What passes these limits is not packed.
constexpr uint32_t kMostGroups = 32;
// Indexed by the number of components less 1.
constexpr uint32_t kMostCandidates[] = {128, 64, 32};

// Where the components of a member land.
enum Landing : uint8_t {
    kInPlace,
    kXYToZW,
    kXToY,
    kXToZ,
    kXToW,
};

constexpr uint32_t distanceOf(Landing landing) {
    constexpr uint32_t kDistances[] = {0, 2, 1, 2, 3};
    return kDistances[landing];
}
constexpr uint32_t widthOf(Landing landing) {
    return landing == kXYToZW ? 2 : 1;
}

// A scalar is read in its new place whatever the selector said.
uint32_t landedComponent(uint32_t component, Landing landing) {
    if (landing == kXYToZW) return component < 2 ? component + 2 : component;
    return landing == kInPlace ? component : distanceOf(landing);
}

struct Member {
    ztLINKTREE_OUTPUT* output;
    Landing landing;
    const ztLINKTREE_OUTPUT* first;  // of its group
};

struct Group {
    ztPACKING pattern;
    uint32_t count;
    uint32_t width;
    Member members[4];

    void add(ztLINKTREE_OUTPUT* output) {
        constexpr Landing kScalarLandings[] = {kInPlace, kXToY, kXToZ, kXToW};
        const Landing landing = count && output->components == 2 ? kXYToZW : kScalarLandings[width];
        members[count] = {output, landing, count ? members[0].output : output};
        width += output->components;
        ++count;
    }
};

bool hasComponents(const ztSL_SOURCE& source) {
    return source.kind != ztSL_KIND_NONE && source.kind != ztSL_KIND_SAMPLER &&
           source.kind != ztSL_KIND_CONSTANT;
}

void ztLINKTREE_ShiftEnable(ztSL_TARGET& target, Landing landing) {
    if (const uint32_t moved = target.enable & sl::firstComponents(widthOf(landing)))
        target.enable = moved << distanceOf(landing);
}

// Adapts a source of an instruction whose result moves.
void ztLINKTREE_ShiftWriteSwizzle(ztSL_SOURCE& source, Landing landing) {
    for (uint32_t position = 0; position < widthOf(landing) && hasComponents(source); ++position)
        source.swizzle = ztSL_SetSwizzleComponent(
            position + distanceOf(landing), ztSL_GetSwizzleComponent(position, &source), &source);
}

// Adapts a source whose value has moved.
void ztLINKTREE_ShiftReadSwizzle(ztSL_SOURCE& source, Landing landing) {
    for (uint32_t position = 0; position < 4 && hasComponents(source); ++position)
        source.swizzle = ztSL_SetSwizzleComponent(
            position, landedComponent(ztSL_GetSwizzleComponent(position, &source), landing),
            &source);
}

template <class Operand>
void retargetIndex(Operand& operand, const Member& member) {
    if (!operand.isIndexed() || operand.indexReg != member.output->tempIndex) return;
    operand =
        operand.indexedBy(member.first->tempIndex,
                          landedComponent(operand.indexMode - ztSL_INDEXED_X, member.landing));
}

void ztLINKTREE_RetargetTempRead(ztSL_INSTRUCTION& inst, uint32_t which, const Member& member) {
    sl::Source source = sl::sourceOf(inst, which);
    if (source.kind == ztSL_KIND_NONE || source.isConstant()) return;
    if (source.isTemp() && source.number() == static_cast<uint32_t>(member.output->tempIndex)) {
        source.setNumber(member.first->tempIndex);
        ztLINKTREE_ShiftReadSwizzle(source, member.landing);
    }
    retargetIndex(source, member);
    sl::setSource(inst, which, source);
}

void ztLINKTREE_RetargetAttributeRead(ztSL_INSTRUCTION& inst, const Member& member) {
    for (const uint32_t which : {0, 1}) {
        sl::Source source = sl::sourceOf(inst, which);
        if (source.kind != ztSL_KIND_ATTRIBUTE ||
            source.number() != static_cast<uint32_t>(member.output->attributeIndex))
            continue;
        source.setNumber(member.first->attributeIndex);
        ztLINKTREE_ShiftReadSwizzle(source, member.landing);
        sl::setSource(inst, which, source);
    }
}

// The type of the same family with so many components in each row; other families have no widths.
uint32_t ztLINKTREE_RetypeComponents(uint32_t type, uint32_t width) {
    constexpr uint32_t kFamilies[] = {ztTYPE_FLOAT, ztTYPE_INT,  ztTYPE_UINT,
                                      ztTYPE_FIXED, ztTYPE_LONG, ztTYPE_ULONG};
    const ztSHADER_TYPE_INFO& old = sl::typeInfo(type);
    if (old.components == width || !std::ranges::count(kFamilies, old.componentType)) return type;
    for (const ztSHADER_TYPE_INFO& other : ztvShaderTypeInfo)
        if (other.componentType == old.componentType && other.rows == old.rows &&
            other.components == width && !other.isPacked)
            return other.type;
    return ztTYPE_UNKNOWN;
}

uint32_t hasTemp(const void* member, const void* temp) {
    return static_cast<const Member*>(member)->output->tempIndex ==
           *static_cast<const int32_t*>(temp);
}
uint32_t hasAttribute(const void* member, const void* attribute) {
    return static_cast<const Member*>(member)->output->attributeIndex ==
           *static_cast<const int32_t*>(attribute);
}

class Packer {
  public:
    Packer(ztLINKTREE* vertex, ztLINKTREE* fragment) : vertex_(vertex), fragment_(fragment) {
        ztLIST_Initialize(&moved_, &sl::kPlatformListCallbacks);
    }
    Packer(const Packer&) = delete;
    ~Packer() { (void)ztLIST_Clear(&moved_, /*freesData=*/false); }

    ztSTATUS run() {
        findCandidates();
        formGroups();
        if (!groupCount_) return ztSTATUS_OK;
        for (Group& group : groups())
            for (uint32_t i = 1; i < group.count; ++i)
                TZC_TRY(ztLIST_AddNode(&moved_, &group.members[i]));
        for (const ztLINKTREE_TEMP& temp : tree::tempsOf(vertex_))
            if (const Member* member = temp.isOutput ? find(hasTemp, temp.index) : nullptr)
                moveTemp(temp, *member);
        moveAttributes();
        for (const Group& group : groups()) recordGroup(group);
        TZC_TRY(tree::refresh(vertex_));
        return tree::refresh(fragment_);
    }

  private:
    // The outputs of one width that are in no group yet.
    struct Candidates {
        ztLINKTREE_OUTPUT* outputs[kMostCandidates[0]];
        uint32_t next;
        uint32_t end;

        uint32_t left() const { return end - next; }
    };

    std::span<Group> groups() { return {groups_, groupCount_}; }
    std::span<ztLINKTREE_OUTPUT> outputs() const {
        return {vertex_->outputArray, vertex_->outputCount};
    }
    ztOUTPUT* recordOf(const ztLINKTREE_OUTPUT& output) const {
        return vertex_->shader->outputs[&output - vertex_->outputArray];
    }
    ztATTRIBUTE* attributeOf(const ztLINKTREE_OUTPUT& output) const {
        return attributesOf(fragment_->shader).at(output.attributeIndex);
    }
    const Member* find(uint32_t (*compare)(const void*, const void*), int32_t key) const {
        const ztLIST_NODE* node = ztLIST_FindNode(&moved_, &key, compare);
        return node ? static_cast<const Member*>(node->data) : nullptr;
    }

    // ------------------------------------------------------------ who may move

    // Whether the instruction, which writes a candidate, can give its result in other components.
    // It may read no output either: that could move to the same temp, and some expansions cannot
    // bear an instruction that reads its own target.
    bool canWriteElsewhere(uint32_t index, uint32_t components) const {
        const ztSL_INSTRUCTION& inst = vertex_->shader->code[index];
        const bool isSelect = inst.opcode == ztSL_SET || inst.opcode == ztSL_CMP;
        const auto readsOutput = [&](const sl::TempUse& use) {
            return use.isRead() && vertex_->tempArray[use.temp].isOutput;
        };
        const bool worksInPlace = sl::hasFlag(inst, sl::kPerComponent) &&
                                  !sl::isMsbTest(inst.target.condition) &&
                                  !inst.target.packedCount && !inst.source[0].packedCount;
        // Of the groups only a select may move: both of its halves write the temp.
        return (worksInPlace || isDotProduct(inst)) && !(inst.target.enable & ~components) &&
               (isSelect || !vertex_->codeArray[index].isGrouped()) &&
               std::ranges::none_of(sl::tempsOf(inst), readsOutput);
    }

    // Whether the instruction can find the temp in other components. Its sources can. A target that
    // is read cannot, but for that of a STORE: its enable says where the value lies, and that of an
    // image write where it goes.
    bool canReadElsewhere(uint32_t index, uint32_t temp, uint32_t components) const {
        const ztSL_INSTRUCTION& inst = vertex_->shader->code[index];
        return std::ranges::all_of(sl::tempsOf(inst), [&](const sl::TempUse& use) {
            const bool isTargetRead =
                use.temp == temp && use.place == sl::Place::Target && use.isRead();
            return !isTargetRead || (inst.opcode == ztSL_STORE && !(use.components & ~components));
        });
    }

    // Whether the output's temp holds nothing else, and all that write and read it can do so in
    // other components. Some may read it as an index, which only the lower temps can be.
    bool holdsItAlone(const ztLINKTREE_OUTPUT& output) const {
        const ztLINKTREE_TEMP& temp = vertex_->tempArray[output.tempIndex];
        const uint32_t components = sl::firstComponents(output.components);
        if (temp.function || temp.isInRange || temp.index > sl::kLastIndexRegister ||
            (temp.variable && (sl::isBuiltin(temp.variable) || temp.variable->parent != -1 ||
                               sl::registerCountOf(temp.variable) > 1)))
            return false;
        for (const ztLINKTREE_ITEM* writer : Chain(temp.definitions))
            if (!canWriteElsewhere(writer->index, components)) return false;
        for (const ztLINKTREE_ITEM* user : Chain(temp.users))
            if (user->kind == ztITEM_OUTPUT
                    ? &vertex_->outputArray[user->index] != &output
                    : !canReadElsewhere(user->index, temp.index, components))
                return false;
        return true;
    }

    // What is found by its own place stays there: arrays, matrices, and what transform feedback
    // captures. A slot has one place of sampling, and the members of a block keep their order. The
    // coordinate of a point replaces two components, so a scalar that it goes to shares none.
    bool isCandidate(const ztLINKTREE_OUTPUT& output) const {
        constexpr uint32_t kStaysApart = ztATTRIBUTE_FLAG_ALWAYS_USED | ztATTRIBUTE_FLAG_CENTROID |
                                         ztATTRIBUTE_FLAG_SAMPLE | ztATTRIBUTE_FLAG_BLOCK_MEMBER;
        if (!output.isLinked || output.rows > 1 || output.isArrayElement || output.isCaptured ||
            output.tempIndex < 0 || output.components - 1 >= std::size(kMostCandidates))
            return false;
        const ztOUTPUT* record = recordOf(output);
        const ztATTRIBUTE* attribute = attributeOf(output);
        return !sl::isBuiltin(record) && attribute && !(attribute->flags & kStaysApart) &&
               !(output.components == 1 && attribute->flags & ztATTRIBUTE_FLAG_TEXTURE) &&
               ztLINKTREE_RetypeComponents(record->type, 4) != record->type && holdsItAlone(output);
    }

    void findCandidates() {
        // Once temps are registers, their free components may hold something else.
        if (ztSHADER_IsRegisterAllocated(vertex_->shader) ||
            ztSHADER_IsRegisterAllocated(fragment_->shader))
            return;
        // A source that names an output by its number would not follow it.
        for (const ztSL_INSTRUCTION& inst : codeOf(vertex_->shader))
            if (inst.source[0].kind == ztSL_KIND_OUTPUT || inst.source[1].kind == ztSL_KIND_OUTPUT)
                return;
        for (ztLINKTREE_OUTPUT& output : outputs()) {
            if (!isCandidate(output)) continue;
            Candidates& same = candidates_[output.components - 1];
            if (same.end < kMostCandidates[output.components - 1])
                same.outputs[same.end++] = &output;
        }
    }

    // Groups of one of the first kind, and as many of the second as fit beside it: at least one.
    void formGroups(ztPACKING pattern, Candidates& firsts, Candidates& others) {
        const uint32_t needed = &firsts == &others ? 2 : 1;
        while (groupCount_ < kMostGroups && firsts.left() && others.left() >= needed) {
            Group& group = groups_[groupCount_++] = {pattern};
            group.add(firsts.outputs[firsts.next++]);
            while (group.width < 4 && others.left()) group.add(others.outputs[others.next++]);
        }
    }
    void formGroups() {
        auto& [scalars, pairs, triples] = candidates_;
        formGroups(ztPACKING_2_2, pairs, pairs);
        formGroups(ztPACKING_3_1, triples, scalars);
        formGroups(ztPACKING_2_1_1, pairs, scalars);
        formGroups(ztPACKING_1_1_1_1, scalars, scalars);
    }

    // ------------------------------------------------------------ moving

    void moveTemp(const ztLINKTREE_TEMP& temp, const Member& member) {
        const auto moveTarget = [&](ztSL_INSTRUCTION& inst) {
            ztLINKTREE_ShiftEnable(inst.target, member.landing);
            inst.target.index = member.first->tempIndex;
        };
        for (const ztLINKTREE_ITEM* writer : Chain(temp.definitions)) {
            ztSL_INSTRUCTION& inst = vertex_->shader->code[writer->index];
            moveTarget(inst);
            for (ztSL_SOURCE& source : inst.source)
                if (!isDotProduct(inst)) ztLINKTREE_ShiftWriteSwizzle(source, member.landing);
        }
        for (const ztLINKTREE_ITEM* user : Chain(temp.users)) {
            if (user->kind != ztITEM_INSTRUCTION) continue;
            ztSL_INSTRUCTION& inst = vertex_->shader->code[user->index];
            for (const uint32_t which : {0, 1}) ztLINKTREE_RetargetTempRead(inst, which, member);
            if (!sl::targetIsTemp(inst)) continue;
            if (inst.opcode == ztSL_STORE && inst.target.index == temp.index) moveTarget(inst);
            sl::Target target = sl::targetOf(inst);
            retargetIndex(target, member);
            sl::setTarget(inst, target);
        }
        vertex_->tempArray[member.first->tempIndex].inUse |= temp.inUse;
        vertex_->tempArray[temp.index].inUse = false;
    }

    void moveAttribute(const Member& member) {
        ztLINKTREE_ATTRIBUTE& entry = fragment_->attributeArray[member.output->attributeIndex];
        for (const ztLINKTREE_ITEM* user : Chain(entry.users))
            ztLINKTREE_RetargetAttributeRead(fragment_->shader->code[user->index], member);
        entry.inUse = false;
        ztATTRIBUTE *from = attributeOf(*member.output), *to = attributeOf(*member.first);
        std::copy_n(from->componentModes, widthOf(member.landing),
                    to->componentModes + distanceOf(member.landing));
        to->precision = std::max(to->precision, from->precision);
        // TEXTURE is said of x and y, and POINT_COORD is the same for z and w.
        to->flags &= ~uint32_t{ztATTRIBUTE_FLAG_POINT_COORD};
        if (from->flags & ztATTRIBUTE_FLAG_TEXTURE) to->flags |= ztATTRIBUTE_FLAG_POINT_COORD;
        from->flags |= ztATTRIBUTE_FLAG_PACKED_AWAY;
    }

    // The slots were given out in the order of the attributes, and now close up.
    void moveAttributes() {
        uint32_t freedSlots = 0;
        for (const ztATTRIBUTE* attribute : attributesOf(fragment_->shader)) {
            if (const Member* member = find(hasAttribute, attribute->index)) {
                moveAttribute(*member);
                ++freedSlots;
                continue;
            }
            for (ztLINKTREE_OUTPUT& output : outputs())
                if (output.attributeIndex == attribute->index) output.slotShift = freedSlots;
        }
    }

    void recordGroup(const Group& group) {
        const ztLINKTREE_OUTPUT& first = *group.members[0].output;
        ztOUTPUT* record = recordOf(first);
        ztATTRIBUTE* attribute = attributeOf(first);
        record->type = ztLINKTREE_RetypeComponents(record->type, group.width);
        attribute->type = ztLINKTREE_RetypeComponents(attribute->type, group.width);
        for (const auto& [output, landing, _] : std::span(group.members, group.count)) {
            output->isPacked = true;
            output->pattern = group.pattern;
            output->packedOutput = first.outputIndex;
            if (landing == kInPlace) continue;
            record->precision = std::max(record->precision, recordOf(*output)->precision);
            recordOf(*output)->tempIndex = ztNO_TEMP;
            output->isLinked = false;
            output->tempIndex = -1;
            ++vertex_->packedOutputCount;
        }
    }

    ztLINKTREE* vertex_;
    ztLINKTREE* fragment_;
    Candidates candidates_[std::size(kMostCandidates)] = {};
    Group groups_[kMostGroups];
    uint32_t groupCount_ = 0;
    ztLIST moved_;  // the members but the first of each group
};

}  // namespace

ztSTATUS ztLINKTREE_PackVaryingsNow(ztLINKTREE* vertex, ztLINKTREE* fragment) {
    return Packer(vertex, fragment).run();
}
