// Classes of opcodes that many passes ask for. Whoever moves, merges or drops a read of memory
// decides by these what may lie between.
#pragma once

#include "nur/code/opcode_table.h"

namespace tzc {

inline constexpr bool isBitwise(uint32_t opcode) {
    return opcode >= NUR_OP_AND_BITWISE && opcode <= NUR_OP_NOT_BITWISE;
}
// Of these the others move bits to other places.
inline constexpr bool isBitwiseOrShift(uint32_t opcode) {
    return opcode >= NUR_OP_AND_BITWISE && opcode <= NUR_OP_RSHIFT;
}

inline constexpr bool isGlobalAtomic(uint32_t opcode) {
    return opcode >= NUR_OP_ATOMADD && opcode <= NUR_OP_ATOMXOR;
}

// In the memory of a work group.
inline constexpr bool isLocalAtomic(uint32_t opcode) {
    return opcode >= NUR_OP_ATOMADD_L && opcode <= NUR_OP_ATOMXOR_L;
}

inline constexpr bool isAtomic(uint32_t opcode) {
    return isGlobalAtomic(opcode) || isLocalAtomic(opcode) || opcode == NUR_OP_ATOMADD_S;
}

inline constexpr bool isImageAccess(uint32_t opcode) {
    return (opcode >= NUR_OP_IMG_READ && opcode <= NUR_OP_IMG_STORE_3D) ||
           (opcode >= NUR_OP_VX_IMG_READ && opcode <= NUR_OP_VX_IMG_STORE_3D);
}

// LOAD and STORE, also those to a thread's spill memory (_S) and to that of the work group (_L).
inline bool isPlainLoad(uint32_t opcode) {
    return opcode == NUR_OP_LOAD || opcode == NUR_OP_LOAD_S || opcode == NUR_OP_LOAD_L;
}
inline bool isPlainStore(uint32_t opcode) {
    return opcode == NUR_OP_STORE || opcode == NUR_OP_STORE_S || opcode == NUR_OP_STORE_L;
}
// Source 0 is an address, and source 1 an offset from it.
inline bool takesAddress(uint32_t opcode) {
    return isPlainLoad(opcode) || isPlainStore(opcode) || isAtomic(opcode);
}
inline bool loadsAttribute(uint32_t opcode) {
    return opcode == NUR_OP_LOAD_ATTR || opcode == NUR_OP_LOAD_ATTR_O || opcode == NUR_OP_ATTR_LD;
}
inline bool readsImage(uint32_t opcode) {
    return (opcode >= NUR_OP_IMG_READ && opcode <= NUR_OP_IMG_LOAD_3D) ||
           (opcode >= NUR_OP_VX_IMG_READ && opcode <= NUR_OP_VX_IMG_LOAD_3D);
}
// Accesses, addresses and queries: source 0 is an image.
inline bool takesImage(uint32_t opcode) {
    return (opcode >= NUR_OP_IMG_READ && opcode <= NUR_OP_IMG_ARRAY_SIZE) || isImageAccess(opcode);
}
inline bool queriesSampler(uint32_t opcode) {
    return opcode >= NUR_OP_GET_SAMPLER_IDX && opcode <= NUR_OP_GET_SAMPLER_LS;
}
// Whether the source must stay in a constant register, where the chip reads several at once.
inline bool isWideUniformSource(uint32_t opcode, uint32_t index) {
    return index && nurOpcodeWideUniformSource(&opcodeInfo(opcode)) == index;  // 0 is none
}

inline bool isVision(uint32_t opcode) {
    return opcodeInfo(opcode).flags & NUR_OPF_VX;
}

// Memory, images, textures and the attributes of other vertices. In this question and the next, the
// opcodes stand by name whose rows in the table lack the flag.
inline bool readsMemory(uint32_t opcode) {
    return (opcodeInfo(opcode).flags & NUR_OPF_READS_MEMORY) || opcode == NUR_OP_VX_GATHER ||
           opcode == NUR_OP_VX_GATHER_B || opcode == NUR_OP_VX_ATOMIC_S ||
           opcode == NUR_OP_VX_ATOMIC_S_B;
}

inline bool writesMemory(uint32_t opcode) {
    return (opcodeInfo(opcode).flags & NUR_OPF_WRITES_MEMORY) ||
           (opcode >= NUR_OP_VX_SCATTER && opcode <= NUR_OP_VX_ATOMIC_S_B);
}

// No read may cross it: what other threads have written shows behind it.
inline constexpr bool ordersMemory(uint32_t opcode) {
    return opcode >= NUR_OP_BARRIER && opcode <= NUR_OP_FLUSH;
}

}  // namespace tzc
