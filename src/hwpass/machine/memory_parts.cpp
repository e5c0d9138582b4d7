// Each invocation of a kernel has private memory of its own, and each work group local memory.
// There is room for as many as run at a time, one part behind the other. The code finds its own:
//
//     IMADLO0  address, index, size, base
//
// The index is the number of the invocation, or of the work group. The base is a uniform, by whose
// name the kind of memory is known: #private_address, #sh_local_address for the local memory of
// kernels, #sh_sharedVar for variables that a work group shares. Kernels that come from OpenCL's
// own driver, as legacy shaders, count further than there is room:
//
//     memory                             the code becomes
//     private, from OpenCL's own driver  IMOD    place, index, #WorkThreadCount
//                                        IMADLO0 address, place, size, base
//     local, where the chip itself says  MOV     address, gl_LocalInvocationID.w
//         where each part is
//     other local, from that driver      IMOD    place, index, #workGroupCount
//                                        IMADLO0 address, place, size, base
//     any other                          stays as it is
//
// Where more than one product is added, the number of the part comes from their sum: see wrapSum().
#include "hwpass/machine/memory_parts.h"

#include <bit>
#include <cstring>

#include "analysis/address_origins.h"
#include "hwpass/edit.h"
#include "hwpass/variables.h"
#include "hwpass/walks.h"
#include "nur/refusal.h"
#include "nur/symbol/builtin_names.h"
#include "nur/symbol/reg_symbol.h"
#include "support/reciprocal.h"
#include "tzc/nur/api.h"

namespace tzc {
namespace {

constexpr DriverUniform kThreadCount = {"#WorkThreadCount", NUR_TYPE_USHORT,
                                        NUR_UNIFORM_WORK_THREAD_COUNT, NUR_PRECISION_MEDIUM};
constexpr DriverUniform kGroupCount = {"#workGroupCount", NUR_TYPE_USHORT,
                                       NUR_UNIFORM_WORK_GROUP_COUNT, NUR_PRECISION_MEDIUM};

bool isCalled(const NUR_Symbol* symbol, const char* name) {
    return symbol && !std::strcmp(textAt(shaderOf(symbol), symbol->nameId), name);
}

bool isSum(const NUR_Inst* inst) {
    return inst->opcode == NUR_OP_ADD || inst->opcode == NUR_OP_IMADLO0;
}

bool addsNumber(const NUR_Inst* inst) {
    return inst->opcode == NUR_OP_ADD && inst->src[1]->kind == NUR_OPND_IMMEDIATE;
}

// The uniform to which the instruction adds an index, scaled or not, or a place inside of the part.
NUR_Symbol* baseAddressOf(const NUR_Inst* inst) {
    if (inst->opcode == NUR_OP_IMADLO0) return uniformIn(inst->src[2]);
    if (inst->opcode != NUR_OP_ADD) return nullptr;
    NUR_Symbol *first = uniformIn(inst->src[0]), *second = uniformIn(inst->src[1]);
    if (inst->src[0]->modifier) return second;  // wrapSum() takes the first away
    // One of two uniforms is a place inside of the part.
    const bool isFirst = first && (!second || holdsGroupMemory(first) || holdsPrivateMemory(first));
    return isFirst ? first : second;
}

// The instruction before this one, in the same block, that writes what the operand reads.
NUR_Inst* writerOf(NUR_Inst* inst, const NUR_Operand* operand) {
    if (!namesRegister(operand)) return nullptr;
    const uint32_t channels = channelsRead(inst, operand);
    while (!startsBlock(inst)) {
        inst = inst->prev;
        if (namesRegister(inst->dest) && inst->dest->swizzle & channels &&
            firstRegOf(inst->dest->symbol) == firstRegOf(operand->symbol))
            return inst;
    }
    return nullptr;
}

// Where an index is multiplied by the size of the parts.
struct Scaling {
    uint32_t size;  // what is looked for has more than this
    NUR_Inst* inst = nullptr;
    uint32_t index = 0;  // which of its sources
};

// Looks at the products in what the instruction computes. In `group * 256 + item * 4` the one with
// the largest factor leads to the part. Of what is added to `known` it leaves out that, and other
// addresses.
void findScaling(NUR_Inst* inst, Scaling& found, const NUR_Inst* known = nullptr,
                 uint32_t depth = 0) {
    constexpr uint32_t kDeepest = 6;
    const auto numberIn = [&](uint32_t which) {
        const NUR_Operand* source = inst->src[which];
        return source->kind == NUR_OPND_IMMEDIATE ? source->immediate : 0;
    };
    const auto note = [&](uint32_t size, uint32_t index) {
        if (size > found.size) found = {size, inst, index};
    };
    const bool isProduct = inst->opcode == NUR_OP_MUL || inst->opcode == NUR_OP_IMADLO0;
    if (inst->opcode == NUR_OP_LSHIFT) note(1u << (numberIn(1) & 31), 0);
    if (isProduct) {
        note(numberIn(1), 0);
        note(numberIn(0), 1);
    }
    if ((!isSum(inst) && !isProduct) || depth == kDeepest) return;
    for (const NUR_Operand* source : sourcesOf(inst)) {
        NUR_Inst* writer = writerOf(inst, source);
        const bool isLeftOut = known && writer && (writer == known || baseAddressOf(writer));
        if (writer && !isLeftOut) findScaling(writer, found, known, depth + 1);
    }
}

// The last instruction that adds an index to the base. The first may only add a place inside of the
// part, as the address of a variable has one, or one of several products.
NUR_Inst* sumFrom(NUR_Inst* inst, uint32_t size) {
    NUR_Inst* sum = inst;
    if (!namesRegister(sum->dest)) return sum;
    for (NUR_Inst* next = inst->next; next && !startsBlock(next); next = next->next) {
        const auto namesSum = [&](const NUR_Operand* operand, uint32_t channels) {
            return namesRegister(operand) && channels & sum->dest->swizzle &&
                   firstRegOf(operand->symbol) == firstRegOf(sum->dest->symbol);
        };
        const auto readsSum = [&](const NUR_Operand* source) {
            return namesSum(source, channelsRead(next, source));
        };
        Scaling scaling = {.size = size - 1};
        const bool isHigherSum = isSum(next) && std::ranges::any_of(sourcesOf(next), readsSum);
        if (isHigherSum) findScaling(next, scaling, sum);
        if (isHigherSum && (scaling.inst || (sum == inst && addsNumber(inst))))
            sum = next;
        else if (next->dest && namesSum(next->dest, next->dest->swizzle))
            break;  // nobody reads it any more
    }
    return sum;
}

bool isReadElsewhere(const NUR_Inst* product, NUR_Inst* sum) {
    for (NUR_Inst* inst : instsOf(functionOf(sum)))
        for (const NUR_Operand* source : sourcesOf(inst)) {
            if (inst == sum || !namesRegister(source) ||
                firstRegOf(source->symbol) != firstRegOf(product->dest->symbol))
                continue;
            const NUR_Inst* writer = writerOf(inst, source);
            if (!writer || writer == product) return true;
        }
    return false;
}

// Whether the sum adds nothing but the product to the base, and nobody else needs the product.
bool isWholeIndex(const Scaling& scaling, NUR_Inst* sum, const NUR_Inst* first) {
    const auto isBase = [&](const NUR_Operand* source) {
        return sum == first ? uniformIn(source) != nullptr
                            : addsNumber(first) && writerOf(sum, source) == first;
    };
    if (scaling.inst == sum) return isBase(sum->src[2]);
    const auto areProductAndBase = [&](uint32_t product, uint32_t base) {
        return writerOf(sum, sum->src[product]) == scaling.inst && isBase(sum->src[base]);
    };
    return sum->opcode == NUR_OP_ADD && !isSum(scaling.inst) &&
           (areProductAndBase(0, 1) || areProductAndBase(1, 0)) &&
           !isReadElsewhere(scaling.inst, sum);
}

// Sound in a kernel that runs alone.
void warnOfNoPart(const NUR_Symbol* base) {
    TZC_WARN(TZC_ERR_INVALID_DATA,
             "the kernel adds to the address of its %s memory no number times the size of one part",
             isCalled(base, "#private_address") ? "private" : "local");
}

uint32_t channelOf(const NUR_Operand* dest) {
    return static_cast<uint32_t>(std::countr_zero(uint32_t{dest->swizzle}));
}

// Of any other sum it takes the number of the part that it leads to:
//
//     ADD     offset, -base, address
//     MULHI   part, offset, 2^32 / size      or a shift alone
//     IMOD    place, part, count
//     ADD     excess, place, -part
//     IMADLO0 address, excess, size, address
TZC_ERR wrapSum(NUR_Inst* sum, const NUR_Symbol* base, uint32_t size, const NUR_Symbol* count) {
    constexpr uint32_t kUint = NUR_TYPE_UINT;
    const Value address = Value(sum->dest).channel(channelOf(sum->dest)).as(kUint);
    Emitter code = Emitter::after(sum);
    Value part = code.add(kUint, Value(base, kUint).negated(), address);
    const Reciprocal reciprocal = reciprocalOf(size, /*valueBits=*/31);
    if (!std::has_single_bit(size))
        part = code.op(NUR_OP_MULHI, kUint, {part, reciprocal.multiplier});
    const uint32_t shift = std::has_single_bit(size) ? std::countr_zero(size) : reciprocal.shift;
    if (shift) part = code.op(NUR_OP_RSHIFT, kUint, {part, shift});
    const Value place = code.op(NUR_OP_IMOD, NUR_TYPE_USHORT, {part.as(NUR_TYPE_USHORT), count});
    const Value excess = code.add(kUint, place, part.negated());
    code.into(address).op(NUR_OP_IMADLO0, {excess, size, address});
    return code.finish();
}

// Takes the index modulo the number of threads, or of work groups, that run at a time. The parts
// have at least `least` bytes, and most often `size`.
TZC_ERR wrapIndex(NUR_Shader* shader, NUR_Inst* inst, uint32_t least, uint32_t size,
                  const DriverUniform& count) {
    const NUR_Symbol* base = baseAddressOf(inst);
    NUR_Inst* sum = sumFrom(inst, size);
    Scaling scaling = {.size = least - 1};
    findScaling(sum, scaling);
    if (!scaling.inst) {
        warnOfNoPart(base);
        return TZC_OK;
    }
    NUR_Symbol* uniform;
    TZC_TRY(getDriverUniform(shader, count, &uniform));
    if (!isWholeIndex(scaling, sum, inst)) return wrapSum(sum, base, size, uniform);
    NUR_Operand* index = scaling.inst->src[scaling.index];
    Emitter code = Emitter::before(scaling.inst);
    code.op(NUR_OP_IMOD, NUR_TYPE_USHORT,
            {Value(index).channel(channelOf(scaling.inst->dest)).as(NUR_TYPE_USHORT), uniform})
        .storeIn(index);
    return code.finish();
}

// Whether the chip itself says where a group's part of the local memory is. Into how many parts it
// divides the memory is a state that only the fragment unit has. The flag is set when the chip's
// own local memory is in use.
bool getsLocalAddressFromChip(const NUR_Shader* shader, const TZC_HW_CONFIG* hw) {
    return tzcHW_HasFeature(hw, TZC_HW_COMPUTE_GROUP_HINT) &&
           tzcHW_HasFeature(hw, TZC_HW_COMPUTE_GROUP_STATE) &&
           tzcHW_HasFeature(hw, TZC_HW_COMPUTE_ON_FRAGMENT_PIPE) &&
           shader->flags & NUR_SHADERFLAG_LOCAL_MEMORY;
}

// The chip puts the address of the group's memory into the w of gl_LocalInvocationID.
TZC_ERR takeLocalAddress(NUR_Shader* shader, NUR_Inst* inst, NUR_Symbol* base) {
    NUR_Symbol *id, *reg;
    TZC_TRY(useBuiltinInput(shader, NUR_NAME_GL_LOCAL_INVOCATION_ID, NUR_TYPE_UINT_X4, &id));
    TZC_TRY(registerOfVariable(shader, id, &reg));
    id->typeId = reg->typeId = NUR_TYPE_UINT_X4;
    turnIntoMove(inst, Value(reg).w().as(NUR_TYPE_UINT));
    shader->state->isSharedMemoryRebased = 1;
    // Nobody reads the uniform any more.
    base->flags = (base->flags & ~NUR_UNIFLAG_USED) | NUR_SYMFLAG_INACTIVE;
    return TZC_OK;
}

// The rows of the table at the top.
enum class Way {
    kModuloThreads,
    kFromChip,
    kModuloGroups,
    kAsItIs,
};

Way wayToPart(const TZC_PASS_WORKER* worker, const NUR_Inst* inst, const NUR_Symbol* base) {
    const NUR_Shader* shader = shaderOf(worker);
    const bool isKernel = isOpenClKernel(shader);
    const bool isFromOpenClDriver = isKernel && shader->clientKind != NUR_CLIENT_VK;
    if (isFromOpenClDriver && shader->privateMemorySize && isCalled(base, "#private_address"))
        return Way::kModuloThreads;
    const bool isLocal = (isKernel && isCalled(base, "#sh_local_address")) ||
                         (!isFromOpenClDriver && isCalled(base, "#sh_sharedVar"));
    if (!isLocal || !NUR_Shader_GetLocalMemorySize(shader)) return Way::kAsItIs;
    // The variable says that this is the address of the whole part, and not of something in it.
    if (getsLocalAddressFromChip(shader, hwConfigOf(worker)) &&
        isCalled(variableIn(inst->dest), "#sh_localMemoryAddress") && !addsNumber(inst))
        return Way::kFromChip;
    return isFromOpenClDriver ? Way::kModuloGroups : Way::kAsItIs;
}

// Front ends guess how many work groups run at a time, and register allocation corrects the number.
// On a chip without immediates it comes from the driver.
TZC_ERR readGroupCount(TZC_PASS_WORKER* worker, NUR_Inst* modulo) {
    NUR_Symbol* count;
    TZC_TRY(getDriverUniform(shaderOf(worker), kGroupCount, &count));
    readFrom(modulo->src[1], count);
    report(worker, TZC_PASS_SPOILS_DEF_USE);
    return TZC_OK;
}

}  // namespace

TZC_ERR fitMemoryParts(TZC_PASS_WORKER* worker) {
    NUR_Shader* shader = shaderOf(worker);
    const bool hasImmediates = tzcHW_HasFeature(hwConfigOf(worker), TZC_HW_IMMEDIATES);
    const NUR_Symbol* undivided = nullptr;  // a memory whose address is used as it is
    for (NUR_Inst* inst : AllInsts(shader)) {
        if (!hasImmediates && inst->isGroupPlace) TZC_TRY(readGroupCount(worker, inst));
        const NUR_Symbol* accessed = takesAddress(inst->opcode) ? uniformIn(inst->src[0]) : nullptr;
        if (accessed && wayToPart(worker, inst, accessed) != Way::kAsItIs) undivided = accessed;
        NUR_Symbol* base = baseAddressOf(inst);
        const Way way = base ? wayToPart(worker, inst, base) : Way::kAsItIs;
        if (way == Way::kAsItIs) continue;
        report(worker, TZC_PASS_SPOILS_DEF_USE);
        if (way == Way::kFromChip) {
            TZC_TRY(takeLocalAddress(shader, inst, base));
        } else {
            // That of private memory is for all kernels of the program, and one may have less.
            const uint32_t localSize = NUR_Shader_GetLocalMemorySize(shader);
            TZC_TRY(way == Way::kModuloThreads
                        ? wrapIndex(shader, inst, 1, shader->privateMemorySize, kThreadCount)
                        : wrapIndex(shader, inst, localSize, localSize, kGroupCount));
        }
        // Register allocation then has to leave room for a whole work group at a time.
        if (way == Way::kModuloThreads) shader->flags |= NUR_SHADERFLAG_BOUNDED_BY_GROUP_TOO;
    }
    if (undivided) warnOfNoPart(undivided);
    return TZC_OK;
}

}  // namespace tzc
