// Blocks of inputs and outputs, which the text of shaders does not have.
#pragma once

#include <gtest/gtest.h>

#include "bed/nur/text/shader_text.h"
#include "nur/views.h"
#include "tzc/nur/api.h"
#include "tzc/nur/setters.h"

// One takes the place of a global variable.
inline void makeIoBlock(NUR_Shader* shader, const char* standInName, const char* name,
                        uint32_t direction, int32_t instanceNameLength = 0) {
    const NUR_Symbol* standIn = findSymbol(shader, standInName);
    uint32_t id;
    // The storage class may stand in the block's record alone.
    const uint32_t storage = direction == NUR_STORAGE_OUT ? direction : uint32_t{NUR_STORAGE_NONE};
    ASSERT_EQ(NUR_Shader_AddSymbolWithName(shader, NUR_SYM_IOBLOCK, name,
                                           tzc::typeAt(shader, standIn->typeId), storage, &id),
              TZC_OK);
    NUR_Symbol* block = tzc::symbolAt(shader, id);
    block->flags |= NUR_SYMFLAG_ENABLED | NUR_SYMFLAG_NEEDS_EXPANSION;
    block->ioBlock->direction = direction;
    block->ioBlock->instanceNameLength = instanceNameLength;
    if (std::string_view(name) != "gl_PerVertex") nurSymbolSetLocation(block, 0);
    for (NUR_Inst* inst : tzc::instsOf(shader->mainFunction)) {
        if (inst->dest && inst->dest->symbol == standIn) inst->dest->symbol = block;
        for (NUR_Operand* source : tzc::sourcesOf(inst))
            if (source->kind == NUR_OPND_SYMBOL && source->symbol == standIn)
                source->symbol = block;
    }
}
