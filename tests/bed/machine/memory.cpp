// The machine instructions that reach memory, images, textures and the attributes of other
// vertices.
#include <algorithm>
#include <bit>

#include "bed/machine/runner.h"
#include "codegen/mcode/fields.h"

namespace {

// Texture reads are known by their first source and not by their opcode, so one with an opcode
// that sample() lacks still gets there and ends in its error.
bool isTextureRead(const TZC_MC_DECODED_INST& inst) {
    return inst.sourceCount && inst.sources[0].type == MC_SRC_SAMPLER;
}

TextureRead::Vector floatsOf(const McChannels& value) {
    return std::bit_cast<TextureRead::Vector>(value);
}

}  // namespace

// Hands the instruction to the method for its kind and gives false, with nothing changed, when it
// is none of these. The atomics are tested as a range, which needs their opcodes to be
// consecutive, as does the table in atomic().
bool McRunner::access() {
    const uint32_t opcode = mcEncodedOpcode(inst_.opcode);
    const bool isPrimitive =
        opcode == MC_OP_EXTENDED && mcIsAny(inst_.subOpcode, MC_EXT_EMIT, MC_EXT_RESTART);
    if (isTextureRead(inst_)) {
        sample();
    } else if (mcIsAny(opcode, MC_OP_LOAD, MC_OP_STORE)) {
        loadOrStore(opcode == MC_OP_STORE);
    } else if (opcode >= MC_OP_ATOM_ADD && opcode <= MC_OP_ATOM_XOR) {
        atomic();
    } else if (mcIsAny(opcode, MC_OP_IMG_LOAD, MC_OP_IMG_LOAD_3D, MC_OP_IMG_STORE,
                       MC_OP_IMG_STORE_3D, MC_OP_IMG_ADDR, MC_OP_IMG_ADDR_3D)) {
        accessImage();
    } else if (isPrimitive ||
               mcIsAny(opcode, MC_OP_LOAD_ATTR, MC_OP_STORE_ATTR, MC_OP_SELECT_MAP)) {
        accessAttributes();
    } else {
        return false;
    }
    return true;
}

// Gives a reference, so that callers read and write through the same lookup. The address must be a
// multiple of 4 and inside a block; anything else throws, and nothing is created.
uint32_t& McRunner::wordAt(uint32_t address) {
    if (inst_.control.memoryFlags & (MC_MEM_BIG_ENDIAN_MASK | MC_MEM_ZEMI_MASK)) {
        throw McError{"a form of memory access that is not known"};
    }
    const bool isLocal = inst_.control.memoryFlags & MC_MEM_LOCAL_MASK;
    McMemory& memory = isLocal ? group_.localMemory : group_.memory;
    // This finds the first block that starts behind the address, so the one before it is the only
    // candidate. With eight words at 0x1000, address 0x1010 is index 4, while 0x1020 would be
    // index 8 and is an error.
    auto block = memory.upper_bound(address);
    if (address % 4 == 0 && block != memory.begin()) {
        --block;
        const uint32_t index = (address - block->first) / 4;
        if (index < block->second.size()) return block->second[index];
    }
    throw McError{"no word of memory at address " + std::to_string(address)};
}

uint32_t McRunner::address() {
    // The sum wraps at 32 bits, which makes negative offsets work.
    return read(0, kMcUint)[0] + read(1, kMcInt)[0];
}

// The y and z of the first source are the first and the last byte that may be touched, both
// included. The sum has 64 bits because it could wrap: 16 bytes from 0xFFFFFFFC would seem to end
// at 0xB and pass.
bool McRunner::mayTouch(uint32_t first, uint32_t bytes) {
    if (!machine_.checksBounds) return true;
    const McChannels base = read(0, kMcUint);
    return first >= base[1] && uint64_t{first} + bytes - 1 <= base[2];
}

// The lowest written channel is the one at the address, the others follow it.
void McRunner::loadOrStore(bool isStore) {
    // The lowest channel of the mask belongs to the start address, so an empty mask gives no place
    // to begin.
    if (!inst_.dest.writeMask) throw McError{"an access without channels"};
    const uint32_t scale = inst_.control.offsetTimes3 ? 3 : 1;
    const uint32_t start =
        read(0, kMcUint)[0] + (read(1, kMcInt)[0] << inst_.control.offsetShift) * scale;
    const McFormat type = format();
    const uint32_t size = type.width / 8;
    const auto lowest = static_cast<uint32_t>(std::countr_zero(inst_.dest.writeMask));
    // Must come before the operands are read: from here on each channel is one element, also for 8
    // and 16 bits.
    inst_.control.pack = 1;
    McChannels value = isStore ? read(2) : McChannels{};
    // Reaches from the lowest to the highest channel and includes the gaps. Mask 0b1010 with 32
    // bits gives 4 * (4 - 1) = 12 bytes.
    const uint32_t span = size * (std::bit_width(inst_.dest.writeMask + 0u) - lowest);
    // The bounds are tested for the whole span, so an access that is partly outside does nothing
    // at all: a load gives zeros, and a store leaves even the words inside alone.
    for (uint32_t channel = 0; channel < 4 && mayTouch(start, span); ++channel) {
        if (!isWritten(channel)) continue;
        const uint32_t at = start + size * (channel - lowest);
        // The byte where the element starts in its word, rounded down to its size. 16 bits at
        // 0x1002 give 2 and the word at 0x1000. At 0x1003 it is also 2, which leaves 0x1001, and
        // wordAt() refuses that; so an element that is not aligned is an error.
        const uint32_t inside = at % 4 / size * size;
        const uint32_t mask = UINT32_MAX >> (32 - type.width) << 8 * inside;
        uint32_t& word = wordAt(at - inside);
        uint32_t bits = isStore ? value[channel] : type.widen(word >> 8 * inside);
        // Floats pass through the same rounding of results as arithmetic, in loads and in stores.
        // Without the denorm bit a denormal number becomes 0.
        if (type.isFloat) bits = resultBits(inst_, std::bit_cast<float>(bits));
        // Replaces the bits of this element and keeps its neighbours in the word. For 16 bits at
        // byte 2 the mask is 0xFFFF0000.
        if (isStore) word = (word & ~mask) | (type.narrow(bits) << 8 * inside & mask);
        value[channel] = bits;
    }
    isStore ? spoilDest() : write(value);
}

// Gives the old value.
void McRunner::atomic() {
    const McFormat type = format();
    // An exchange only moves bits, so it is the one atomic that may have a float type.
    if ((type.isFloat && inst_.opcode != MC_OP_ATOM_XCHG) || type.width != 32)
        throw McError{"a data type that is not known"};
    const uint32_t at = address();
    if (!mayTouch(at, sizeof(uint32_t))) return write({});
    uint32_t& word = wordAt(at);
    const McChannels value = read(2);
    const uint32_t old = word, operand = value[0];
    // Equal values count as not less, which makes no difference to minimum or maximum. The type
    // matters: 0xFFFFFFFF is less than 1 when signed.
    const bool isLess =
        type.isSigned ? static_cast<int32_t>(operand) < static_cast<int32_t>(old) : operand < old;
    // In the order of the opcodes.
    const uint32_t results[] = {old + operand,
                                operand,
                                old == operand ? value[1] : old,
                                isLess ? operand : old,
                                isLess ? old : operand,
                                old | operand,
                                old & operand,
                                old ^ operand};
    // All eight results are computed and the opcode picks one, so the table must keep the order of
    // the opcodes. For the compare and exchange, x of the third source is the expected value and y
    // the new one.
    word = results[inst_.opcode - MC_OP_ATOM_ADD];
    write({old, old, old, old});
}

// Outside the image reads give zeros and writes nothing.
void McRunner::accessImage() {
    const uint32_t opcode = mcEncodedOpcode(inst_.opcode);
    const bool isStore = mcIsAny(opcode, MC_OP_IMG_STORE, MC_OP_IMG_STORE_3D);
    const bool hasSlice = mcIsAny(opcode, MC_OP_IMG_LOAD_3D, MC_OP_IMG_STORE_3D, MC_OP_IMG_ADDR_3D);
    const bool wantsAddress = mcIsAny(opcode, MC_OP_IMG_ADDR, MC_OP_IMG_ADDR_3D);
    if (inst_.control.memoryFlags & MC_MEM_ZEMI_MASK) throw McError{"a vision instruction"};
    inst_.control.pack = 1;
    const McChannels image = read(0, kMcUint);
    McChannels at = read(1, kMcInt);
    // The third source is an offset in x and y for loads, but the value to write for stores, so
    // the kind of access has to be known first.
    if (!isStore && !wantsAddress && inst_.sourceCount > 2) {
        for (uint32_t i = 0; i < 2; ++i) at[i] += texelOffset(read(2, kMcUint)[0], i);
    }
    const auto address = texelAddress(image, at[0], at[1], hasSlice ? at[2] : image[0]);
    McChannels value = isStore ? read(2) : McChannels{};
    // A texel is four words in a row here. Without an address the loop does not start, and the
    // zeros from above are the result, also when the address itself was asked for.
    for (uint32_t channel = 0; channel < 4 && address; ++channel) {
        if (isStore) wordAt(*address + 4 * channel) = value[channel];
        value[channel] = wantsAddress ? *address : wordAt(*address + 4 * channel);
    }
    isStore ? spoilDest() : write(value);
}

// Collects from the opcode and its sources what the read needs, lets bed/texture.h do it, and
// sorts the channels of the result by the swizzle of the sampler. The sources behind the
// coordinate mean something else for each opcode, which is what the switch settles.
void McRunner::sample() {
    const TZC_MC_SRC& sampler = inst_.sources[0];
    const auto texture = machine_.textures.find(indexed(sampler.reg, sampler.relative));
    if (texture == machine_.textures.end()) throw McError{"a sampler without a texture"};
    inst_.control.pack = 1;
    const auto floats = [&](uint32_t number) { return floatsOf(read(number, kMcFloat)); };
    TextureRead what;
    what.coordinate = floats(1);
    what.givesIntegers = !format().isFloat;
    // The sources are the coordinates of two neighbouring points and not differences. With the
    // pixel at 0.5 and a neighbour at 0.625 the gradient is 0.125.
    const auto takePoints = [&] {
        what.gradients = {floats(2), floats(3)};
        for (TextureRead::Vector& point : *what.gradients) {
            for (uint32_t i = 0; i < 3; ++i) point[i] -= what.coordinate[i];
        }
    };
    // Sets the level to 0, so a case with a level of its own must set it after this call.
    const auto takeTexel = [&](TextureRead::Kind kind) {
        const McChannels texel = read(1, kMcInt);
        for (uint32_t i = 0; i < 4; ++i)
            what.coordinate[i] = static_cast<float>(static_cast<int32_t>(texel[i]));
        // To the chip a line and a buffer are planes of one row.
        if (textureDirectionChannels(texture->second.typeId) == 1 && texel[1])
            throw McError{"a texel of a row that is not there"};
        what.kind = kind;
        what.level = 0;
    };
    const uint32_t opcode = inst_.opcode;
    const bool isQuery =
        opcode == MC_OP_LODQG || (opcode == MC_OP_EXTENDED && inst_.subOpcode == MC_EXT_LODQ);
    switch (opcode) {
        case MC_PSEUDO_TEXLD:
        case MC_PSEUDO_TEXLD_PCF:
            if (!machine_.hasNeighbours) throw McError{"a texture read without a level"};
            break;
        case MC_PSEUDO_TEXLDL:
        case MC_PSEUDO_TEXLDL_PCF:
        case MC_OP_TEXLD_U_F_L:
            what.level = floats(2)[0];
            break;
        case MC_PSEUDO_TEXLDB:
        case MC_PSEUDO_TEXLDB_PCF:
        case MC_PSEUDO_TEXLD_U_F_B_BIAS:
            what.bias = floats(2)[0];
            break;
        case MC_OP_TEXLDL:
            what.level = what.coordinate[3];
            break;
        case MC_OP_TEXLDB:
            what.bias = what.coordinate[3];
            break;
        case MC_OP_TEXLDGPCF:
            // The reference is in w, which takePoints() does not use; the gradients come from the
            // cases below.
            what.reference = what.coordinate[3];
            [[fallthrough]];
        case MC_OP_TEXLDD:
        case MC_OP_LODQG:
            takePoints();
            break;
        case MC_PSEUDO_TEXLD_GATHER:
        case MC_PSEUDO_TEXLD_GATHER_PCF:
            what.kind = TextureRead::Kind::Gather;
            what.number = read(2, kMcInt)[0];
            break;
        case MC_OP_TEXLD_U_S_L:
        case MC_OP_TEXLD_U_U_L: {
            // Front ends give the level as an integer or as a float, and the code does not say
            // which.
            takeTexel(TextureRead::Kind::Fetch);
            const uint32_t level = read(2, kMcUint)[0];
            // Small numbers are integer levels. The bits of 1.0 are 0x3F800000, far above the
            // limit, and 0 is the same in both forms.
            what.level = level < 0x100 ? static_cast<float>(level) : floats(2)[0];
            break;
        }
        default:
            if (isQuery) {
                if (inst_.sourceCount > 2) what.bias = floats(2)[0];
            } else if (opcode == MC_OP_EXTENDED && inst_.subOpcode == MC_EXT_TEXLD_FETCH_MS) {
                takeTexel(TextureRead::Kind::Multisample);
                what.number = read(2, kMcInt)[0];
            } else {
                throw McError{"a texture read that is not known"};
            }
    }
    if (mcIsAny(opcode, MC_PSEUDO_TEXLD_PCF, MC_PSEUDO_TEXLDL_PCF, MC_PSEUDO_TEXLDB_PCF,
                MC_PSEUDO_TEXLD_GATHER_PCF)) {
        // The reference is the last source, wherever that is: a level or bias before it moves it
        // back by one.
        what.reference = floats(inst_.sourceCount - 1)[0];
    }
    // Derivatives from the neighbouring pixels step in when the instruction brought neither a
    // level nor gradients.
    if (gradients_ && texture->second.picture && !what.level && !what.gradients)
        what.gradients = {floatsOf((*gradients_)[0]), floatsOf((*gradients_)[1])};
    const McChannels texel =
        isQuery ? queryTextureLevel(texture->second, what) : readTexture(texture->second, what);
    McChannels value;
    for (uint32_t channel = 0; channel < 4; ++channel) {
        // Two bits for each channel, so 0xE4 keeps the order and 0x1B reverses it.
        value[channel] = texel[sampler.swizzle >> 2 * channel & 3];
    }
    write(value);
}

void McRunner::accessAttributes() {
    McAttributes* attributes = machine_.attributes;
    if (!attributes) throw McError{"attributes in a stage that has none in memory"};
    inst_.control.pack = 1;
    McChannels first = read(0, kMcUint);
    switch (mcEncodedOpcode(inst_.opcode)) {
        case MC_OP_LOAD_ATTR:
            return write(attributes->load(inst_.control.stage, first[0], read(1, kMcUint)[0],
                                          read(2, kMcUint)[0]));
        case MC_OP_STORE_ATTR:
            attributes->store(first[0], read(1, kMcUint)[0], read(2), inst_.dest.writeMask);
            return spoilDest();
        case MC_OP_SELECT_MAP:  // of two maps of eight vertices, when the vertex is in one of them
            // Vertex 13 is in the first 16, so word1 must be 0, and 13 / 8 % 2 = 1 picks the third
            // source. For any other vertex nothing is written, and the destination keeps what it
            // had.
            if (first[0] / 16 == inst_.control.word1)
                write(read(1 + first[0] / 8 % 2, kMcUint), kMcUint);
            return;
        default:
            // Just x is replaced by the token of the next vertex; the other channels go back as
            // they were read.
            first[0] = inst_.subOpcode == MC_EXT_EMIT ? attributes->emit(first[0])
                                                      : attributes->restart(first[0]);
            write(first, kMcUint);
    }
}
