// Uniform blocks and storage blocks. Each is a symbol with a structure type, and knows the uniform
// that holds its address.
#include "legacy/convert/conversion.h"
#include "legacy/shader/refusal.h"

namespace tzc::convert {
namespace {

template <class Block, class Record>
TZC_ERR describeBlock(Conversion& c, const Block* block, NUR_Symbol* symbol, Record* record) {
    const NUR_Symbol* address =
        symbolIn(c.uniforms, sl::uniformPosition(c.shader, block->uniformIndex));
    if (!address) return TZC_ERR_INVALID_DATA;
    symbol->layoutFlags = _tzcConv_ConvertBlockLayout(block->storageKind) | NUR_LAYOUT_HAS_LOCATION;
    symbol->location = 0;
    symbol->binding = block->bindingPoint;
    record->uniformId = address->id;
    record->dataSize = block->byteSize;
    record->flags |= block->blockFlags & kSharedBlockFlags;
    return TZC_OK;
}

TZC_ERR addBlock(const Conversion& c, uint32_t kind, uint32_t nameId, uint32_t typeId,
                 uint32_t storage, NUR_Symbol** out) {
    const TZC_ERR err = addSymbol(c.nur, kind, nameId, typeId, storage, out);
    if (err != TZC_ERR_ALREADY_PRESENT) return err;
    return TZC_REFUSE(err, "the %s shader has two blocks '%s'", sl::stageName(c.shader),
                      textAt(c.nur, nameId));
}

// The blocks of an array share a type: `structId` is that of the one before, or NUR_NONE.
TZC_ERR _tzcConv_ConvertUniformBlock(Conversion& c, const ztUNIFORM_BLOCK* block,
                                     uint32_t structId) {
    uint32_t nameId;
    TZC_TRY(NUR_Shader_AddString(c.nur, block->name, &nameId));
    if (structId == NUR_NONE) {
        TZC_TRY(NUR_Shader_AddStructType(c.nur, /*isUnion=*/false, nameId, /*allowDuplicate=*/false,
                                         &structId));
        TZC_TRY(addFields(c, structId, block->description.firstMember));
    }
    NUR_Symbol* symbol;
    TZC_TRY(addBlock(c, NUR_SYM_UBO, nameId, structId, NUR_UNIFORM_PLAIN, &symbol));
    symbol->precision = translatePrecision(block->description.precision);
    symbol->addressSpace = NUR_ADDRSPACE_CONSTANT;
    symbol->qualifier = NUR_QUALIFIER_CONST;
    if (sl::nameOf(block) == ztDEFAULT_UBO_NAME) {
        symbol->flags |= NUR_UBOFLAG_DEFAULT_BLOCK;
        c.nur->defaultUboIndex = symbol->uniformBlock->blockIndex;
    } else if (sl::nameOf(block) == ztCONSTANT_UBO_NAME) {
        symbol->flags |= NUR_UBOFLAG_CONSTANT_BLOCK;
        // An earlier link has made it: NUR_Shader_GetConstantUBO().
        symbol->uniformBlock->flags |= NUR_BLOCK_CONSTANTS;
        c.nur->constUboIndex = symbol->uniformBlock->blockIndex;
        c.nur->isConstSpilled = 1;
    }
    return describeBlock(c, block, symbol, symbol->uniformBlock);
}

// Each member becomes an array, of length 1 if it is declared as none, and so does the block. Only
// an array without a length, -1, has the type of its element.
TZC_ERR _tzcConv_ConvertStorageBlockMember(Conversion& c, uint32_t structId,
                                           const ztVARIABLE* member) {
    uint32_t nameId, typeId;
    TZC_TRY(NUR_Shader_AddString(c.nur, member->name, &nameId));
    if (sl::isStruct(member)) {
        TZC_TRY(NUR_Shader_AddStructType(c.nur, /*isUnion=*/false, nameId, /*allowDuplicate=*/false,
                                         &typeId));
        for (const ztVARIABLE* child : childrenOf(c.shader, member))
            TZC_TRY(_tzcConv_ConvertStorageBlockMember(c, typeId, child));
    } else if (translateType(member->type, &typeId)) {
        typeId = NUR_TYPE_UNKNOWN;
    }
    if (const int32_t length = _tzcConv_FoldCLArrayIntoVector(c, member, &typeId); length > 0)
        TZC_TRY(NUR_Shader_AddArrayType(c.nur, typeId, length, /*stride=*/0, &typeId));
    NUR_Symbol* field;
    return addField(c.nur, structId, nameId, typeId, &field);
}

TZC_ERR convertStorageBlock(Conversion& c, const ztSTORAGE_BLOCK* block) {
    uint32_t nameId, typeId;
    TZC_TRY(NUR_Shader_AddString(c.nur, nameInNur(block), &nameId));
    TZC_TRY(NUR_Shader_AddStructType(c.nur, /*isUnion=*/false, nameId, /*allowDuplicate=*/false,
                                     &typeId));
    for (const ztVARIABLE* member : Siblings(variablesOf(c.shader), block->description.firstMember))
        TZC_TRY(_tzcConv_ConvertStorageBlockMember(c, typeId, member));
    if (block->description.arrayLength > 0)
        TZC_TRY(NUR_Shader_AddArrayType(c.nur, typeId, block->description.arrayLength, /*stride=*/0,
                                        &typeId));
    NUR_Symbol* symbol;
    TZC_TRY(addBlock(c, NUR_SYM_BUFFER, nameId, typeId, NUR_STORAGE_NONE, &symbol));
    if (block->blockFlags & ztBLOCK_FLAG_SHARED_VARIABLES) c.nur->localMemorySize = block->byteSize;
    return describeBlock(c, block, symbol, symbol->storageBlock);
}

}  // namespace

const char* nameInNur(const ztSTORAGE_BLOCK* block) {
    return block->blockFlags & ztBLOCK_FLAG_SHARED_VARIABLES ? "#sh_sharedVar" : block->name;
}

TZC_ERR convertBlocks(Conversion& c) {
    // In their order, so that a member's block has the same index on both sides.
    for (const ztUNIFORM_BLOCK* block : uniformBlocksOf(c.shader)) {
        const uint32_t previous = block->description.prevBlock;
        const NUR_IdList& blocks = c.nur->uniformBlocks;
        TZC_TRY(_tzcConv_ConvertUniformBlock(
            c, block,
            previous < blocks.count ? symbolAt(c.nur, blocks.ids[previous])->typeId : NUR_NONE));
    }
    for (const ztSTORAGE_BLOCK* block : storageBlocksOf(c.shader))
        TZC_TRY(convertStorageBlock(c, block));
    return TZC_OK;
}

}  // namespace tzc::convert
