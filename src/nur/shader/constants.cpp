// The constants of a shader. Equal ones are stored once, and named by one id.
#include <algorithm>
#include <cstring>
#include <span>

#include "nur/constant/fold.h"
#include "nur/refusal.h"
#include "nur/shader/tables.h"
#include "nur/type/table.h"
#include "nur/views.h"
#include "support/block_table.h"
#include "support/destroyed.h"
#include "support/try.h"
#include "tzc/nur/shader.h"

using namespace tzc;

uint32_t tzc::hashConstant(const void* key) {
    const auto* constant = static_cast<const NUR_Const*>(key);
    const uint32_t* words = constant->value.u32;
    const uint32_t sum = words[0] + (words[1] << 5) + (words[2] << 10) + (words[3] << 15);
    // The low 8 bits choose among the usual 256 buckets. Files keep the order in these, so the bits
    // must stay as they are, though most floats share them. In a larger table the others help.
    uint32_t mixed = constant->typeId;
    for (uint32_t i = 0; i < 4; ++i) mixed = (mixed ^ words[i]) * 0x9e3779b1;
    return ((mixed ^ mixed >> 16) << 8 | (sum & 0xff)) & 0x7fffffff;
}

uint32_t tzc::matchConstants(const void* entryKey, const void* searchedKey) {
    const auto* entry = static_cast<const NUR_Const*>(entryKey);
    const auto* searched = static_cast<const NUR_Const*>(searchedKey);
    if (entry->typeId != searched->typeId) return false;
    uint32_t count = std::size(entry->value.u32);
    if (isBuiltinType(entry->typeId)) {
        constexpr uint32_t kRegisterWords = 4;
        count = std::min(count, kRegisterWords * builtinType(entry->typeId).regCount);
    }
    const uint32_t* words = entry->value.u32;
    const uint32_t* others = searched->value.u32;
    // Most differ in the first.
    return !count || (*words == *others && std::equal(words, words + count, others));
}

// How many bytes of a constant its type has: one word for each component, or two.
static size_t constantSize(uint32_t typeId) {
    const NUR_BuiltinTypeInfo* type = isBuiltinType(typeId) ? &builtinType(typeId) : nullptr;
    const bool isPlain =
        type && (type->kind == NUR_TYPEKIND_SCALAR || type->kind == NUR_TYPEKIND_VECTOR);
    if (!isPlain || !type->componentCount) return sizeof(NUR_Const::value);
    const size_t componentSize = builtinType(type->componentTypeId).byteSize > 4 ? 8 : 4;
    return std::min(type->componentCount * componentSize, sizeof(NUR_Const::value));
}

// In memory, the columns of a matrix may have gaps between them, and those of a constant have none.
static void warnOfGaps(const NUR_Shader* shader, const NUR_Const& constant) {
    if (!isBuiltinType(constant.typeId)) return;
    const NUR_BuiltinTypeInfo& type = builtinType(constant.typeId);
    if (type.kind != NUR_TYPEKIND_MATRIX) return;
    const uint32_t count = type.componentCount * type.regCount;
    const auto isCleared = [](uint32_t word) { return !word; };
    if (std::ranges::all_of(std::span(constant.value.u32).subspan(count), isCleared)) return;
    TZC_WARN(TZC_ERR_INVALID_DATA,
             "a constant of the type %s in the %s stage goes on behind its %u words: "
             "its columns have no gaps between them",
             type.name, stageName(shader), count);
}

TZC_ERR NUR_Shader_AddConstant(NUR_Shader* shader, uint32_t typeId, const void* value,
                               uint32_t* outId) {
    TZC_TRY(checkOwner(shader, "a constant"));
    if (!typeAt(shader, typeId)) return refuseType(typeId);
    if (!value) return TZC_REFUSE(TZC_ERR_INVALID_ARGUMENT, "a constant has no value");
    NUR_Const constant = {.typeId = typeId};
    const size_t size = constantSize(typeId);
    std::memcpy(&constant.value, value, size);
    // Registers hold a narrow integer with its sign, and so does an immediate.
    if (const uint32_t component = wordTypeOf(typeId))
        for (uint32_t& word : std::span(constant.value.u32, size / sizeof(uint32_t)))
            word = cutToWidth(word, component);
    warnOfGaps(shader, constant);
    const BlockTableView<NUR_Const> constants(&shader->constTable);
    const uint32_t id = constants.addUnique(constant);
    if (id == kNoEntry) return TZC_ERR_OUT_OF_MEMORY;
    constants[id].id = id;
    if (outId) *outId = id;
    return TZC_OK;
}
