// The binary form of symbols and of the records that hang on them. io.h shows how one description
// serves to save and to load.
#include "nur/binary/io.h"
#include "nur/code/questions.h"
#include "support/hash_table.h"

using namespace tzc;

namespace {

// ---- uniforms

// Pointers mean nothing in a file: they are stored as 0, and what they point to follows the record.
// One word (constPayload) holds the id of a constant, or for an array a pointer to its ids.
template <class Io>
void describeUniform(Io& io, RecordOf<Io, NUR_Uniform>& uniform, const NUR_Symbol& symbol) {
    NUR_Uniform stored = uniform;
    if constexpr (!Io::kLoads) {
        if (!stored.resOpMasks) stored.resOpMaskCount = 0;
        stored.resOpMasks = nullptr;
        stored.constPayload = constArrayType(io.shader(), symbol, uniform) ? 0 : stored.constId;
    }
    io.bytes(&stored, sizeof stored);
    if constexpr (Io::kLoads) {
        uniform = stored;
        uniform.constPayload = stored.constId;  // a damaged file may have a pointer here
    }
    io.array(uniform.resOpMasks, stored.resOpMaskCount);

    const NUR_Type* array = constArrayType(io.shader(), symbol, uniform);
    if (!array) return;
    uint32_t count = arrayLengthOf(array);
    io.counted(count, uniform.constIds);
    io.require(!count || count == arrayLengthOf(array));
}

// ---- blocks

template <class Io, class Block>
void describeBlockHead(Io& io, Block& block) {
    io.words(block.symbolId, block.flags);
    io.half(block.blockIndex);
    io.words(block.uniformId, block.dataSize);
}

template <class Io>
void describeStorageBlock(Io& io, RecordOf<Io, NUR_StorageBlock>& block) {
    describeBlockHead(io, block);
    io.counted(block.memberCount, block.members);
}

// A member is stored as the id of its symbol.
void describeUniformBlock(Saver& io, const NUR_UniformBlock& block) {
    describeBlockHead(io, block);
    io.words(block.memberCount);
    for (uint32_t i = 0; i < block.memberCount; ++i) {
        const NUR_Uniform* member = block.members[i];
        io.words(member ? member->symbolId : NUR_NONE);
    }
}

// The uniforms of the members exist once all symbols are loaded.
void describeUniformBlock(Loader& io, NUR_UniformBlock& block) {
    describeBlockHead(io, block);
    uint32_t count;
    uint32_t* ids;
    io.counted(count, ids);
    if (!count) return;
    block.members = io.allocate<NUR_Uniform*>(count);
    auto* pending = io.allocate<NUR_PendingBlock>();
    if (!pending) return;
    block.memberCount = count;
    pending->block = &block;
    pending->memberIds = ids;
    tzcUNILST_Append(&io.context()->pendingBlocks, &pending->links);
}

void findMembers(Loader& io) {
    TZC_UNI_LIST* blocks = &io.context()->pendingBlocks;
    while (auto* pending = reinterpret_cast<NUR_PendingBlock*>(tzcUNILST_RemoveHead(blocks))) {
        const NUR_UniformBlock* block = pending->block;
        for (uint32_t i = 0; i < block->memberCount; ++i) {
            const NUR_Symbol* member = symbolAt(io.shader(), pending->memberIds[i]);
            block->members[i] = member && hasUniform(member) ? member->uniform : nullptr;
        }
        tzcMM_Free(io.mm(), pending);
    }
}

template <class Io>
void describeIoBlock(Io& io, RecordOf<Io, NUR_IoBlock>& block) {
    io.words(block.symbolId, block.flags);
    io.half(block.blockIndex);
    io.words(block.blockNameLength, block.instanceNameLength, block.direction);
}

// ---- symbols
//
// What the file has of a symbol, in this order:
//
//     the first 8 bytes, typeId to ioBlockId, the layout    all symbols
//     the function that it belongs to                       local symbols
//     nameId                                                all
//     the payload                                           by kind: describePayload()
//     structTypeId                                          all
//     samplerFunctionId, imageId, functionId                few: describePartsAndFunction()
//     endVirReg, containerId, "SYMB"                        all
//
// Whatever decides whether a word is there stands in front of it. So the order must stay, also
// where the code looks as if it did not matter.
//
// NUR_Symbol has unions: some words mean something else for other kinds of symbols. Here each goes
// by one name for all kinds:
//
//                     register                     sampled image            constant
//     nameId          its number                                            its id
//     firstVirReg     its variable
//     structTypeId    its place in the variable    its sampler
//     endVirReg                                    its elements of arrays
//
// A sampled image is a variable that stands for an image and mostly a sampler, which are bound
// apart: see nurSymbolSetSampledImage.

// Places in the lists, NUR_NONE for a symbol without a record.
uint32_t storedIndex(const NUR_Uniform* uniform) {
    return uniform ? uniform->index : NUR_NONE;
}
// A block without a place has the index 0xffff, which the sign makes NUR_NONE.
template <class Block>
uint32_t storedIndex(const Block* block) {
    return block ? static_cast<uint32_t>(static_cast<int16_t>(block->blockIndex)) : NUR_NONE;
}

// The record that registration gives to a symbol. `describeRecord` describes it.
template <class Io, class Record, class Describe>
void describeRegistered(Io& io, RecordOf<Io, NUR_Symbol>& symbol, Record* NUR_Symbol::*record,
                        Describe describeRecord) {
    if constexpr (Io::kLoads) {
        symbol.payload = 0;
        const uint32_t index = io.word();
        if (io.error() || index == NUR_NONE) return;
        io.fail(NUR_Shader_RegisterSymbol(io.shader(), &symbol, index, /*enterLists=*/false));
        if (io.error()) return;
        describeRecord();
        io.require((symbol.*record)->symbolId == symbol.id);
    } else {
        io.words(storedIndex(symbol.*record));
        if (symbol.*record) describeRecord();
    }
}

template <class Io>
void describePayload(Io& io, RecordOf<Io, NUR_Symbol>& symbol) {
    switch (symbol.kind) {
        case NUR_SYM_UNIFORM:
        case NUR_SYM_SAMPLER:
        case NUR_SYM_SAMPLER_T:
        case NUR_SYM_IMAGE:
        case NUR_SYM_IMAGE_T:
            describeRegistered(io, symbol, &NUR_Symbol::uniform,
                               [&] { describeUniform(io, *symbol.uniform, symbol); });
            break;
        case NUR_SYM_UBO:
            describeRegistered(io, symbol, &NUR_Symbol::uniformBlock,
                               [&] { describeUniformBlock(io, *symbol.uniformBlock); });
            break;
        case NUR_SYM_BUFFER:
            describeRegistered(io, symbol, &NUR_Symbol::storageBlock,
                               [&] { describeStorageBlock(io, *symbol.storageBlock); });
            break;
        case NUR_SYM_IOBLOCK:
            describeRegistered(io, symbol, &NUR_Symbol::ioBlock,
                               [&] { describeIoBlock(io, *symbol.ioBlock); });
            break;
        case NUR_SYM_FIELD:
            if constexpr (Io::kLoads) {
                symbol.fieldInfo =
                    io.word() == NUR_NONE ? nullptr : io.template allocate<NUR_FieldInfo>();
            } else {
                io.words(symbol.fieldInfo ? 0 : NUR_NONE);
            }
            if (symbol.fieldInfo) io.bytes(symbol.fieldInfo, sizeof(NUR_FieldInfo));
            break;
        case NUR_SYM_FUNCTION:
            if constexpr (Io::kLoads) symbol.function = nullptr;
            break;
        default:
            // The low half of the payload. Those that are left have no more: a variable's first
            // register, the variable of a register, and 0.
            io.words(symbol.firstVirReg);
            if constexpr (Io::kLoads) {
                if (symbol.kind == NUR_SYM_VIRREG) {
                    io.require(symbol.regNumber < io.shader()->nextVirReg);
                    if (io.error()) return;
                    io.fail(
                        NUR_Shader_RegisterSymbol(io.shader(), &symbol, 0, /*enterLists=*/false));
                }
            }
    }
}

// The words that only some symbols have. This is the format of stored shaders: to change it takes a
// new tzcNUR_ComputeLayoutSignature().
//
//                                             samplerFunctionId   imageId   functionId
//     sampled image                                  yes            yes        yes
//     field or function with the same flag                          yes        yes
//     register of a function's variable                                        yes
template <class Io>
void describePartsAndFunction(Io& io, RecordOf<Io, NUR_Symbol>& symbol) {
    if (symbol.flags & NUR_SYMFLAG_NO_VIRREG) {
        const bool isVariable = symbol.kind != NUR_SYM_FIELD && symbol.kind != NUR_SYM_FUNCTION;
        if (isVariable) io.words(symbol.samplerFunctionId);
        io.words(symbol.imageId, symbol.functionId);
    } else if (symbol.kind == NUR_SYM_VIRREG &&
               (isParameterClass(symbol.storageClass) || symbol.variableId & NUR_ID_LOCAL)) {
        io.words(symbol.functionId);
    }
}

template <class Io>
void describeSymbol(Io& io, RecordOf<Io, NUR_Symbol>& symbol) {
    constexpr uint32_t kHeadSize = offsetof(NUR_Symbol, reserved0);
    constexpr uint32_t kLayoutSize =
        offsetof(NUR_Symbol, ownerShader) - offsetof(NUR_Symbol, layoutFlags);
    static_assert(kHeadSize == 8 && kLayoutSize == 52);
    io.bytes(&symbol, kHeadSize);
    io.words(symbol.typeId, symbol.redirectId, symbol.flags, symbol.flags2, symbol.id,
             symbol.ioBlockId);
    io.bytes(&symbol.layoutFlags, kLayoutSize);

    const bool isLocal = symbol.flags & NUR_SYMFLAG_LOCAL;
    if constexpr (Io::kLoads) {
        io.require(symbol.kind < NUR_SYM_KIND_COUNT);
        if (io.error()) symbol.kind = NUR_SYM_UNKNOWN;
        const uint32_t ownerId = isLocal ? io.word() : NUR_NONE;
        symbol.ownerShader = io.shader();
        if (isLocal) io.postponeOwner(symbol, ownerId);
        // These stay where describePartsAndFunction() finds no other ones.
        symbol.functionId = ownerId;
        symbol.imageId = NUR_NONE;
    } else if (isLocal) {
        io.function(symbol.ownerFunction);
    }
    io.words(symbol.nameId);
    describePayload(io, symbol);
    io.words(symbol.structTypeId);
    describePartsAndFunction(io, symbol);
    io.words(symbol.endVirReg);
    // Only fields have a container. Of a register the file has none, whatever its record says.
    uint32_t containerId = symbol.kind == NUR_SYM_VIRREG ? NUR_NONE : symbol.containerId;
    io.words(containerId);
    if constexpr (Io::kLoads) symbol.containerId = containerId;
    io.tag(tagOf("SYMB"));
}

}  // namespace

template <class Io>
void tzc::describeSymbols(Io& io, RecordOf<Io, TZC_BLOCK_TABLE>& table) {
    using Symbol = RecordOf<Io, NUR_Symbol>;
    describeTable(io, table, 0,
                  [&io](void* entry) { describeSymbol(io, *static_cast<Symbol*>(entry)); });
    describeHashIndex(io, table);
    if constexpr (Io::kLoads) findMembers(io);
}

template void tzc::describeSymbols(Saver&, const TZC_BLOCK_TABLE&);
template void tzc::describeSymbols(Loader&, TZC_BLOCK_TABLE&);

// ---- by name

TZC_ERR tzcNUR_SaveSymbolTable(TZC_NUR_SHADER_IO* io, const TZC_BLOCK_TABLE* table) {
    return perform<Saver>(io, [=](Saver& saver) { describeSymbols(saver, *table); });
}
TZC_ERR tzcNUR_LoadSymbolTable(TZC_NUR_SHADER_IO* io, TZC_BLOCK_TABLE* table) {
    return perform<Loader>(io, [=](Loader& loader) { describeSymbols(loader, *table); });
}
TZC_ERR tzcNUR_SaveSymbol(TZC_NUR_SHADER_IO* io, const NUR_Symbol* symbol) {
    return perform<Saver>(io, [=](Saver& saver) { describeSymbol(saver, *symbol); });
}
TZC_ERR tzcNUR_LoadSymbol(TZC_NUR_SHADER_IO* io, NUR_Symbol* symbol) {
    return perform<Loader>(io, [=](Loader& loader) { describeSymbol(loader, *symbol); });
}
TZC_ERR tzcNUR_SaveUniformRecord(TZC_NUR_SHADER_IO* io, const NUR_Uniform* uniform) {
    const NUR_Symbol* symbol = symbolAt(io->shader, uniform->symbolId);
    if (!symbol) return TZC_ERR_INVALID_ARGUMENT;
    return perform<Saver>(io, [=](Saver& saver) { describeUniform(saver, *uniform, *symbol); });
}
TZC_ERR tzcNUR_LoadUniformRecord(TZC_NUR_SHADER_IO* io, NUR_Uniform* uniform, uint32_t kind) {
    const NUR_Symbol* symbol = symbolAt(io->shader, uniform->symbolId);
    if (!symbol || symbol->kind != kind) return TZC_ERR_INVALID_ARGUMENT;
    return perform<Loader>(io, [=](Loader& loader) { describeUniform(loader, *uniform, *symbol); });
}
TZC_ERR tzcNUR_SaveUboRecord(TZC_NUR_SHADER_IO* io, const NUR_UniformBlock* block) {
    return perform<Saver>(io, [=](Saver& saver) { describeUniformBlock(saver, *block); });
}
TZC_ERR tzcNUR_LoadUboRecord(TZC_NUR_SHADER_IO* io, NUR_UniformBlock* block) {
    return perform<Loader>(io, [=](Loader& loader) {
        describeUniformBlock(loader, *block);
        findMembers(loader);
    });
}
TZC_ERR tzcNUR_SaveSboRecord(TZC_NUR_SHADER_IO* io, const NUR_StorageBlock* block) {
    return perform<Saver>(io, [=](Saver& saver) { describeStorageBlock(saver, *block); });
}
TZC_ERR tzcNUR_LoadSboRecord(TZC_NUR_SHADER_IO* io, NUR_StorageBlock* block) {
    return perform<Loader>(io, [=](Loader& loader) { describeStorageBlock(loader, *block); });
}
TZC_ERR tzcNUR_SaveIoBlockRecord(TZC_NUR_SHADER_IO* io, const NUR_IoBlock* block) {
    return perform<Saver>(io, [=](Saver& saver) { describeIoBlock(saver, *block); });
}
TZC_ERR tzcNUR_LoadIoBlockRecord(TZC_NUR_SHADER_IO* io, NUR_IoBlock* block) {
    return perform<Loader>(io, [=](Loader& loader) { describeIoBlock(loader, *block); });
}
