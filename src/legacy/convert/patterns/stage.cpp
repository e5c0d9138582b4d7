// Runs the pattern engine over the converted code. A row names the variant that it takes beside its
// opcode, and so tells apart what only ztSL has different opcodes for.
#include "legacy/convert/patterns/lists.h"

namespace tzc::convert {
namespace {

PatternList _tzcConv_GetPattern(PatternContext* context, NUR_Inst* inst) {
    const Conversion& c = conversionOf(context);
    PatternList list = selectPatterns(inst->opcode);
    if (list.empty()) list = valuePatterns(inst->opcode);
    if (list.empty()) list = memoryPatterns(inst);
    return list.empty() ? arcPatterns(c, inst) : list;
}

// The variants are kept by the address of an instruction. What a pattern has made may lie where a
// deleted instruction did, and must not pass for its variant.
bool _tzcConv_ComparePatternInst(PatternContext* context, const TZC_PATTERN_INST* row,
                                 const NUR_Inst* inst) {
    const uint32_t opcode = row->opcode & ((1u << kVariantShift) - 1);
    if (opcode != inst->opcode && opcode != kAnyOpcode) return false;
    const Variant variant = inst->isFromPattern ? kPlain : conversionOf(context).variants.get(inst);
    return row->opcode >> kVariantShift == variant;
}

bool mayOverwrite(const NUR_Operand* dest, const NUR_Operand* source) {
    if (!namesSymbol(source->kind) || !namesSymbol(dest->kind)) return false;
    if (isIndexedByRegister(source) && indexSymbolId(source) == dest->symbol->id) return true;
    if (!hasRunTimeIndex(dest) && !hasRunTimeIndex(source)) return shareRegister(dest, source);
    return NUR_Operand_GetUnderlyingSymbol(dest) == NUR_Operand_GetUnderlyingSymbol(source);
}

}  // namespace

bool sparesFirstSources(PatternContext* context, NUR_Inst* inst) {
    return std::ranges::none_of(sourcesOf(context->matched), [inst](const NUR_Operand* source) {
        return mayOverwrite(inst->dest, source);
    });
}

bool readsPrevious(PatternContext*, NUR_Inst* inst) {
    return NUR_Operand_IsSameSymbolAndIndexing(inst->src[0], inst->prev->dest);
}

TZC_ERR applyPatterns(Conversion& c) {
    PatternContext context;
    tzcPATN_Initialize(&context, &c, c.nur, c.mm, _tzcConv_GetPattern, _tzcConv_ComparePatternInst);
    const TZC_ERR err = tzcPATN_Transform(&context);
    tzcPATN_Finalize(&context);
    return err;
}

}  // namespace tzc::convert
