// A shader's beginning and end.
#include "tzc/nur/shader.h"

#include "nur/shader/stage_layout.h"
#include "nur/shader/tables.h"
#include "nur/symbol/builtin_names.h"
#include "nur/symbol/hash.h"
#include "nur/symbol/known_words.h"
#include "nur/type/table.h"
#include "support/block_table.h"
#include "support/chunk_store.h"
#include "support/destroyed.h"
#include "support/memory.h"
#include "support/try.h"
#include "tzc/caps.h"
#include "tzc/nur/type.h"

using namespace tzc;

namespace {

constexpr uint32_t kPoolChunkSize = 8192;
constexpr uint32_t kDumpBufferSize = 2048;
constexpr uint32_t kSmallBlock = 16384;
constexpr uint32_t kBigBlock = 32768;
// For the tables that are searched by content. Each of them is also given a hash, a match function
// and a bucket count, which the instruction table does without.
constexpr uint32_t kFindsEntries = TZC_BT_HASH_INDEX | TZC_BT_HASH_ADDED;

// Needed by every shader, also one without full initialisation, so nothing here may rely on the
// string or type tables.
TZC_ERR initInstructions(NUR_Shader* shader) {
    TZC_MM* mm = &shader->pool.mm;
    TZC_TRY(initBlockTable(&shader->instTable, mm,
                           {.flags = TZC_BT_RECYCLE | TZC_BT_BY_ADDRESS,
                            .entrySize = sizeof(NUR_Inst),
                            .blockSize = kSmallBlock}));
    return tzcHTBL_Initialize(&shader->virRegTable, mm, tzcHTBL_HashIdentity, nullptr, 512);
}

// The names come first in every string table, so that their ids are constants.
TZC_ERR initStrings(NUR_Shader* shader) {
    // An entry is a single byte, so the id of a string is the offset of its first character.
    TZC_TRY(initBlockTable(&shader->stringTable, &shader->pool.mm,
                           {.flags = kFindsEntries,
                            .entrySize = 1,
                            .blockSize = kBigBlock,
                            .hash = tzcHTBL_HashString,
                            .match = tzcHTBL_StringKeyEqual,
                            .bucketCount = 1024}));
    return addBuiltinNames(shader->stringTable);
}

// The names of the builtin types go into the string table, so initStrings must have run before.
TZC_ERR initTypes(NUR_Shader* shader) {
    TZC_TRY(initBlockTable(&shader->typeTable, &shader->pool.mm,
                           {.flags = kFindsEntries | TZC_BT_RECYCLE,
                            .entrySize = sizeof(NUR_Type),
                            .blockSize = kBigBlock,
                            .hash = hashType,
                            .match = matchTypes,
                            .bucketCount = 512}));
    return addBuiltinTypes(shader->stringTable, shader->typeTable);
}

TZC_ERR initIdLists(NUR_Shader* shader) {
    const struct {
        NUR_IdList* list;
        uint32_t capacity;
    } lists[] = {
        {&shader->attributes, 16},      {&shader->outputs, 4},
        {&shader->perPatchInputs, 8},   {&shader->perPatchOutputs, 4},
        {&shader->outputRegs, 4},       {&shader->perPatchOutputRegs, 4},
        {&shader->uniforms, 32},        {&shader->globals, 64},
        {&shader->sharedVariables, 64}, {&shader->uniformBlocks, 32},
        {&shader->storageBlocks, 32},   {&shader->ioBlocks, 32},
        {&shader->extraIds2, 32},
    };
    // list is a copy of the pointer in the array, because NUR_IdList_Init wants the address of
    // one. It already points at the field in the shader.
    for (auto [list, capacity] : lists) {
        TZC_TRY(NUR_IdList_Init(&shader->pool.mm, capacity, &list));
    }
    return TZC_OK;
}

}  // namespace

// Clears the record, opens its pool and takes everything else from that pool. Without fullInit it
// stops after the instructions, and the tables of strings, symbols, types and constants and the id
// lists stay zeroed. A failure returns at once, and what was allocated by then stays in the pool.
TZC_ERR NUR_Shader_Initialize(void*, uint32_t kind, NUR_Shader* shader, uint32_t fullInit) {
    // Undoes the rememberDestroyed of NUR_Shader_Destroy, so that a shader made again in the same
    // place does not pass for a destroyed one.
    forgetDestroyed(shader);
    *shader = {};
    TZC_TRY(tzcPMP_Intialize(&shader->pool, nullptr, kPoolChunkSize, 8, TZC_PMP_POOLED));
    TZC_MM* mm = &shader->pool.mm;

    shader->magic = NUR_SHADER_MAGIC;
    shader->kind = kind;
    // The clearing left 0 here, which could be taken for a real index, id or register, so these
    // fields need a value of their own for none.
    shader->constUboIndex = UINT32_MAX;
    shader->defaultUboIndex = UINT32_MAX;
    shader->baseSamplerId = NUR_NONE;
    shader->baseSamplerReg = -1;
    shader->kernelNameId = NUR_NONE;
    if (kind == NUR_SHADER_TC || kind == NUR_SHADER_TE) {
        // With this code NUR_Shader_GetTessOutputPrimitive finds a domain above NUR_TESS_QUADS
        // until the layout is declared.
        shader->layout.tess.code = kUnsetTessCode;
    }
    if (kind == NUR_SHADER_COMPUTE) {
        // Whoever makes an OpenCL kernel of it says afterwards whether it declares its size.
        shader->layout.compute.isGroupSizeDeclared = 1;
        // Copied once, so the hardware caps must be set before a compute shader is made.
        shader->layout.compute.defaultGroupSize = ztGetHWCaps()->maxWorkGroupSize;
    }

    // debugValuesOf and historyOf cast this pointer to InnerState, so the block must hold one.
    shader->state = alloc<ShaderState>(mm);
    if (!shader->state) return TZC_ERR_OUT_OF_MEMORY;
    TZC_TRY(NUR_Shader_CreateDumper(shader, /*unused=*/nullptr, kDumpBufferSize));
    TZC_TRY(initInstructions(shader));
    if (!fullInit) return TZC_OK;

    TZC_TRY(initStrings(shader));
    TZC_TRY(initBlockTable(&shader->symbalTable, mm,
                           {.flags = kFindsEntries,
                            .entrySize = sizeof(NUR_Symbol),
                            .blockSize = kBigBlock,
                            .hash = hashSymbol,
                            .match = matchSymbols,
                            .bucketCount = 1024}));
    TZC_TRY(initTypes(shader));
    // hashConstant keeps its low 8 bits for these 256 buckets. Another count would change the
    // order in them, which files keep.
    TZC_TRY(initBlockTable(&shader->constTable, mm,
                           {.flags = kFindsEntries,
                            .entrySize = sizeof(NUR_Const),
                            .blockSize = kSmallBlock,
                            .hash = hashConstant,
                            .match = matchConstants,
                            .bucketCount = 256}));
    return initIdLists(shader);
}

TZC_ERR NUR_Shader_Construct(void* unused, uint32_t kind, NUR_Shader* shader) {
    const tzc::ChunkStore chunks;  // the memory of an earlier shader, whose pages are there
    return NUR_Shader_Initialize(unused, kind, shader, /*fullInit=*/true);
}

// Finalising the pool gives up tables, lists, state and dumper at once, so every pointer into them
// ends here. The record itself is not freed and may be initialised again.
TZC_ERR NUR_Shader_Destroy(NUR_Shader* shader) {
    if (!shader) return TZC_ERR_INVALID_ARGUMENT;
    // Must be declared before the pool is finalised and outlive that call.
    const tzc::ChunkStore chunks;  // so that its memory waits for the next shader
    (void)tzcPMP_Finalize(&shader->pool);
    rememberDestroyed(shader);
    return TZC_OK;
}

// Needs an open pool. The shader gets the dumper only when both blocks exist, so a failure leaves
// shader->dumper unchanged. A second call replaces the dumper, and the old one stays in the pool.
TZC_ERR NUR_Shader_CreateDumper(NUR_Shader* shader, void*, uint32_t bufferSize) {
    TZC_MM* mm = &shader->pool.mm;
    auto* dumper = alloc<TZC_DUMPER>(mm);
    auto* buffer = allocArray<char>(mm, bufferSize);
    if (!dumper || !buffer) return TZC_ERR_OUT_OF_MEMORY;
    tzcDumper_Initialize(dumper, nullptr, nullptr, buffer, bufferSize);
    dumper->shader = shader;
    dumper->printOperandIds = 0;
    dumper->omitBlockHeaders = 0;
    shader->dumper = dumper;
    return TZC_OK;
}
