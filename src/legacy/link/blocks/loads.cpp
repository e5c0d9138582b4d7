// A load from a uniform block becomes a read of the member's registers, where its offset is a
// constant, or provably an index times the member's stride plus a constant. All others stay, and
// their block has to be in memory.
//
//     MUL  t5, t4, 16
//     ADD  t6, t5, 32
//     LOAD t7, block, t6   ->   MOV  t7, list[i]
//
// Here `list` begins at byte 32 and has a stride of 16, and i is a copy of t4 from before the MUL:
// t4 itself may have changed since.
#include <optional>

#include "config/chip.h"
#include "config/gates.h"
#include "legacy/link/blocks/blocks.h"
#include "legacy/shader/dump/dump.h"
#include "legacy/shader/emitter.h"
#include "legacy/shader/temps.h"
#include "tzc/options.h"

using namespace tzc;

namespace {

// index * scale + bytes; without a scale just bytes.
struct Offset {
    uint32_t bytes = 0;  // may stand for a negative number
    int32_t scale = 0;
    sl::Source index{};
    uint32_t indexReader = 0;  // the instruction before which the index has its value
};

// Goes back through the sums that make the offset. The search ends at a multiplication: a constant
// below it belongs to the index, and must not lead into a neighbouring member.
std::optional<Offset> offsetIn(const tree::Writers& writers, sl::Source source, uint32_t index) {
    constexpr int32_t kLargestShift = 16;
    Offset offset;
    for (;;) {
        if (source.hasModifier() || sl::isFloat(source.format)) return std::nullopt;
        if (source.isConstant()) {
            offset.bytes += source.bits();
            return offset;
        }
        if (!source.isTemp() || source.isIndexed() || source.offset()) return std::nullopt;
        tree::NearValue value;
        ztLINKTREE_EvaluateTempNear(writers, source.number(), index, &value);
        if (value.kind == tree::NearValue::Kind::kUnknown) return std::nullopt;
        if (value.kind == tree::NearValue::Kind::kConstant) {
            offset.bytes += value.number;
            return offset;
        }
        // The writer adds the number to its unknown source, or multiplies or shifts that by it. A
        // MOV has no second source, and adds 0.
        const ztSL_INSTRUCTION* writer = value.writer;
        const uint32_t component = std::countr_zero(uint32_t{writer->target.enable});
        source = sl::sourceOf(*writer, value.unknownSource).swizzled(sl::replicate(component));
        index = writers.indexOf(writer);
        const uint32_t opcode = writer->opcode;
        const int32_t number = value.number;
        if (opcode == ztSL_ADD || opcode == ztSL_MOV) {
            offset.bytes += number;
            continue;
        }
        const bool shifts = opcode == ztSL_LSHIFT && value.unknownSource == 0 && number >= 0 &&
                            number <= kLargestShift;
        if (!shifts && (opcode != ztSL_MUL || number <= 0)) return std::nullopt;
        return Offset{offset.bytes, shifts ? 1 << number : number, source, index};
    }
}

// How many registers a step of so many bytes goes on in the member: those of an element, or one for
// a column of a matrix. 0 when it is neither, and when `row`, to which the constant part of the
// offset leads, lies beyond the first of them: with `vec4 list[3], next[3]` from byte 0 on, byte
// i * 16 + 32 is that of list[i + 2] and of next[i - 1], whose registers may lie apart.
uint32_t registersPerStep(const ztUNIFORM* member, uint32_t row, int32_t bytes) {
    const uint32_t rows = sl::typeInfoOf(member).rows;
    if (member->arrayLength > 1 && bytes == member->elementStride) return row < rows ? rows : 0;
    return rows > 1 && !member->stageBits.isRowMajor && bytes == member->vectorStride && !row;
}

// Whether a MOV from the member's registers can take the place of the load. It gives whole words,
// from x on, and as many as a register has.
bool canBeReadFor(const ztUNIFORM* member, uint32_t component, const ztSL_TARGET& target) {
    const ztSHADER_TYPE_INFO& type = sl::typeInfoOf(member);
    const uint32_t count = ztSL_EnableComponentCount(target.enable);
    const uint32_t available =
        type.rows > 1 && member->stageBits.isRowMajor ? 1 : type.components - component;
    const uint32_t format = ztTYPE_GetFormat(type.type);
    return !(member->flags & tree::kMemberInMemory) && count <= available &&
           target.enable == sl::firstComponents(count) && !target.packedCount &&
           format <= ztSL_UINT && target.format <= ztSL_UINT &&
           sl::isFloat(format) == sl::isFloat(target.format);
}

bool convertLoad(ztSHADER* shader, const tree::Writers& writers, sl::Emitter& code, uint32_t index,
                 const ztUNIFORM* address) {
    ztSL_INSTRUCTION& load = shader->code[index];
    const sl::Source block = sl::sourceOf(load, 0), added = sl::sourceOf(load, 1);
    std::optional<Offset> offset = added.kind ? offsetIn(writers, added, index) : Offset{};
    // A temp must hold a kernel's address of constant memory plus so many bytes.
    int32_t start = 0;
    if (block.isIndexed() || !offset ||
        (block.isTemp() && !ztLINKTREE_EvaluateTemp(writers, block.number(), index, &start)))
        return false;
    offset->bytes += start;
    uint32_t row, component;
    ztUNIFORM* member = ztLINKTREE_FindBlockMember(shader, address, block.offset(), offset->bytes,
                                                   &row, &component);
    if (!member || !canBeReadFor(member, component, load.target)) return false;

    sl::Source value = sl::read(member);
    value.swizzle = ztSL_ConvertEnable2PackedSwizzle(load.target.enable << component);
    if (offset->scale) {
        const uint32_t step = registersPerStep(member, row, offset->scale);
        if (!step || shader->tempRegCount >= sl::kLastIndexRegister) return false;
        const sl::Target copy =
            code.newTemp(offset->index.format, ztSL_ENABLE_X, ztPRECISION_MEDIUM);
        code.before(offset->indexReader).setLocation(load.srcLoc);
        if (step == 1)
            code.mov(copy, offset->index);
        else
            code.emit(ztSL_MUL, copy, offset->index, sl::constant(step, copy.format));
        value = value.indexedBy(copy.index);
    }
    member->flags |= ztUNIFORM_FLAG_IN_REGISTERS |
                     (offset->scale ? ztUNIFORM_FLAG_READ_INDEXED : ztUNIFORM_FLAG_READ_DIRECTLY);
    load.opcode = ztSL_MOV;
    load.rounding = load.saturate = load.resOpType = 0;
    sl::setSource(load, 0, value.atOffset(row));
    sl::setSource(load, 1, {});
    return true;
}

const ztUNIFORM* blockAddressOf(const ztSHADER* shader, const ztSL_INSTRUCTION& inst) {
    const sl::Source base = sl::sourceOf(inst, 0);
    if (inst.opcode != ztSL_LOAD || !base.isUniform()) return nullptr;
    const ztUNIFORM* address = sl::uniformByNumber(shader, base.number());
    return address && address->category == ztUNIFORM_BLOCK_ADDRESS &&
                   sl::kindOf(address) == ztUNIFORM_KIND_NONE
               ? address
               : nullptr;
}

void keepInMemory(const ztSHADER* shader, const ztUNIFORM* address) {
    for (ztUNIFORM_BLOCK* block : uniformBlocksOf(shader))
        if (block->uniformIndex == address->index) block->isInMemory = true;
}

// `addressOf` gives the address of the block that an instruction may load from, or null.
template <class AddressOf>
ztSTATUS convertLoads(ztSHADER* shader, AddressOf addressOf) {
    const auto code = codeOf(shader);
    tree::Writers writers;
    TZC_TRY(writers.build(shader));
    sl::Emitter emitter(shader);
    for (uint32_t first = 0, end; first < code.size(); first = end) {
        end = sl::groupEnd(code, first);
        for (uint32_t index = first; index < end; ++index) {
            const ztUNIFORM* address = addressOf(code[index]);
            // In a group the load is only the address of an atomic.
            if (address &&
                (end - first > 1 || !convertLoad(shader, writers, emitter, index, address)))
                keepInMemory(shader, address);
        }
    }
    return emitter.finish();
}

// Kernels read their constant memory through pointers. Where others lead is not known, so any load
// that stays may need the block.
ztSTATUS constantLoadsToUniforms(ztSHADER* kernel, const ztUNIFORM* address) {
    return convertLoads(kernel, [&](const ztSL_INSTRUCTION& inst) {
        return inst.opcode == ztSL_LOAD && sl::sourceOf(inst, 0).isTemp() ? address : nullptr;
    });
}

}  // namespace

ztSTATUS ztLINKTREE_LoadsToUniforms(ztSHADER* shader) {
    return convertLoads(shader, [&](const auto& inst) { return blockAddressOf(shader, inst); });
}

ztSTATUS _ztLinkConstantsToUniforms(ztSHADER* kernel) {
    // With the full linker, passes on NUR deal with uniform blocks, and go by the loads.
    if (!ztGetOptimizerOption()[ztOPTION_CREATE_DEFAULT_UBO] || !kernel->uniformBlockCount ||
        !chipHas(TZC_HW_UNIFORM_BLOCKS) || usesFullLinker())
        return ztSTATUS_OK;
    kernel->defaultUBO = 1;
    // A kernel has the registers of the pipe that it runs on.
    const uint32_t stage =
        chipHas(TZC_HW_COMPUTE_ON_FRAGMENT_PIPE) ? ztSHADER_TYPE_FRAGMENT : ztSHADER_TYPE_VERTEX;
    bool anyInMemory = false;
    TZC_TRY(_ztLinkPlaceUniformBlocks(kernel, tree::constantRegisterLimit(stage), nullptr,
                                      &anyInMemory));
    const ztUNIFORM* address = uniformsOf(kernel).find(
        [](const ztUNIFORM* uniform) { return sl::nameOf(uniform) == "#constant_address"; });
    if (!address || sl::kindOf(address) != ztUNIFORM_KIND_CONSTANT_ADDRESS)
        return ztSTATUS_INVALID_DATA;
    TZC_TRY(constantLoadsToUniforms(kernel, address));
    if (ztSHADER_DumpOptimizerVerbose(kernel)) sl::dumpTitled("After UBO Transformation", kernel);
    return ztSTATUS_OK;
}
