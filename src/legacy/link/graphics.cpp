#include "legacy/link/graphics.h"

#include "builtins/patch/placing.h"
#include "config/chip.h"
#include "legacy/shader/emitter.h"
#include "legacy/shader/opcodes.h"
#include "tzc/options.h"

using namespace tzc;

namespace {

// The gl_Color of the fixed pipeline. In a vertex shader it is an attribute; in a fragment shader,
// the front or the back colour that the vertex stage gives, as the face is. Front ends hand it over
// under these two names with a '#'.
struct Color {
    std::string_view attribute, varying;
    const char *front, *back;
};
constexpr Color kColors[] = {
    {"#AttrColor", "#VaryingColor", "gl_FrontColor", "gl_BackColor"},
    {"#AttrSecondaryColor", "#VaryingSecondaryColor", "gl_FrontSecondaryColor",
     "gl_BackSecondaryColor"},
};
constexpr uint32_t kBoundingBoxTemps = 2;  // it is an array of two corners

template <class Record>
Record* builtin(Members<Record> records, int32_t id) {
    return records.find([&](const Record* record) { return sl::isBuiltin(record, id); });
}

// Null also when it is only declared.
const ztOUTPUT* outputWithTemp(const ztSHADER* shader, int32_t id) {
    const ztOUTPUT* output = builtin(outputsOf(shader), id);
    return output && output->tempIndex != ztNO_TEMP ? output : nullptr;
}

ztATTRIBUTE* attributeNamed(const ztSHADER* shader, std::string_view name) {
    return attributesOf(shader).find([&](ztATTRIBUTE* each) { return sl::nameOf(each) == name; });
}

// The output has no location, so that it takes none from the application's outputs.
ztSTATUS addOutput(ztSHADER* shader, const char* name, uint32_t type, uint32_t precision,
                   uint32_t temp) {
    ztOUTPUT* output;
    return ztSHADER_AddOutputWithLocation(shader, name, type, precision, /*isArray=*/false,
                                          /*arrayLength=*/1, temp, ztINTERPOLATE_SMOOTH,
                                          /*location=*/-1, /*fieldIndex=*/-1, /*isInvariant=*/false,
                                          /*unused=*/0, &output);
}

ztSTATUS findOrAddInput(ztSHADER* shader, const char* name, uint32_t type, uint32_t mode,
                        uint32_t precision, ztATTRIBUTE** input) {
    *input = builtin(attributesOf(shader), ztSHADER_GetBuiltinId(name));
    if (*input) return ztSTATUS_OK;
    return ztSHADER_AddAttribute(shader, name, type, /*arrayLength=*/1, /*texture=*/false, mode,
                                 precision, input);
}

// Lets `write` put its code wherever the stage hands its outputs on.
template <class Write>
ztSTATUS beforeOutputsLeave(ztSHADER* shader, Write write) {
    sl::Emitter code(shader);
    if (shader->type == ztSHADER_TYPE_GEOMETRY) {
        for (const ztSL_INSTRUCTION& inst : codeOf(shader))
            if (inst.opcode == ztSL_EMIT_VERTEX) write(code.before(&inst - shader->code));
    } else {
        _ztSHADER_InsertAtMainEnd(code, shader);
        write(code);
    }
    TZC_TRY(code.finish());
    return ztSHADER_Pack(shader);
}

// Puts the value in place of the attribute, which is in use no more. What reads it keeps its own
// swizzle and format.
void readInstead(ztSHADER* shader, ztATTRIBUTE* attribute, const sl::Source& value) {
    for (ztSL_INSTRUCTION& inst : codeOf(shader)) {
        for (const uint32_t which : {0, 1}) {
            sl::Source source = sl::sourceOf(inst, which);
            if (source.kind != ztSL_KIND_ATTRIBUTE || source.number() != attribute->index) continue;
            source.kind = value.kind;
            source.index = value.index;
            source.indexMode = value.indexMode;
            source.indexReg = value.indexReg;
            sl::setSource(inst, which, source);
        }
    }
    // In a pipeline, all that an earlier link has left enabled counts as read.
    attribute->flags &= ~uint32_t{ztATTRIBUTE_FLAG_STATICALLY_USED | ztATTRIBUTE_FLAG_ENABLED |
                                  ztATTRIBUTE_FLAG_ALWAYS_USED};
}

ztSTATUS chooseColor(ztSHADER* fragment, const ztSHADER* vertex, const Color& color,
                     ztATTRIBUTE* varying) {
    const auto input = [&](const char* name, ztATTRIBUTE** attribute) {
        const ztOUTPUT* output =
            vertex ? builtin(outputsOf(vertex), ztSHADER_GetBuiltinId(name)) : nullptr;
        return findOrAddInput(fragment, name, ztTYPE_FLOAT_X4, output ? output->shaderMode : 0,
                              varying->precision, attribute);
    };
    ztATTRIBUTE *front, *back = nullptr, *facing = nullptr;
    TZC_TRY(input(color.front, &front));
    if (fragment->flags & ztSHADER_FLAG_TWO_SIDED) {
        TZC_TRY(input(color.back, &back));
        TZC_TRY(findOrAddInput(fragment, "gl_FrontFacing", ztTYPE_FLOAT, ztINTERPOLATE_SMOOTH,
                               ztPRECISION_MEDIUM, &facing));
    }
    sl::Emitter code(fragment);
    const sl::Target chosen = code.newTemp(ztSL_FLOAT, ztSL_ENABLE_XYZW, front->precision);
    readInstead(fragment, varying, chosen.read());
    _ztSHADER_InsertAtMainStart(code, fragment);
    if (back) {
        code.emit(ztSL_CMP, chosen.when(ztSL_COND_Z), sl::read(facing).x(), sl::read(back));
        code.emit(ztSL_CMP, chosen.when(ztSL_COND_NZ), sl::read(facing).x(), sl::read(front));
    } else {
        code.mov(chosen, sl::read(front));
    }
    return code.finish();
}

// The rasteriser puts the coordinate into the slot of a varying, so the legacy generator needs an
// output for it, whatever that holds.
ztSTATUS passPointCoord(ztSHADER* producer, const ztSHADER* fragment) {
    ztATTRIBUTE* input = builtin(attributesOf(fragment), ztBUILTIN_POINT_COORD);
    if (!input || usesFullLinker()) return ztSTATUS_OK;
    input->flags |= ztATTRIBUTE_FLAG_TEXTURE;
    if (builtin(outputsOf(producer), ztBUILTIN_POINT_COORD)) return ztSTATUS_OK;
    return addOutput(producer, "#PointCoord", ztTYPE_FLOAT_X2, ztPRECISION_DEFAULT, 0);
}

// Some chips leave out the w of the fragment's position, and the legacy generator computes it from
// this varying. The full linker reads it where the chip puts it.
ztSTATUS passPositionW(ztSHADER* producer, ztSHADER* fragment) {
    if (usesFullLinker()) return ztSTATUS_OK;
    const ztOUTPUT* position = outputWithTemp(producer, ztBUILTIN_POSITION);
    if (!position || !builtin(attributesOf(fragment), ztBUILTIN_POSITION) ||
        builtin(outputsOf(producer), ztBUILTIN_POSITION_W) || chipHas(TZC_HW_POSITION_W))
        return ztSTATUS_OK;
    const uint32_t temp = ztSHADER_NewTempRegs(producer, 1, ztTYPE_FLOAT);
    TZC_TRY(beforeOutputsLeave(producer, [&](sl::Emitter& code) {
        code.mov(sl::target(temp, ztSL_ENABLE_X, ztSL_FLOAT), sl::read(position).w());
    }));
    TZC_TRY(addOutput(producer, "#Position.w", ztTYPE_FLOAT, ztPRECISION_HIGH, temp));
    ztATTRIBUTE* input;
    return findOrAddInput(fragment, "#Position.w", ztTYPE_FLOAT, ztINTERPOLATE_SMOOTH,
                          ztPRECISION_HIGH, &input);
}

}  // namespace

// A fragment stage may read both colours, and a link needs an output for each of its inputs. So
// there are two, though nothing may ever write to the temps of those that are added.
ztSTATUS _ztLinkVertexColorOutputs(ztSHADER* vertex) {
    for (const Color& color : kColors) {
        ztATTRIBUTE* attribute = attributeNamed(vertex, color.attribute);
        if (!attribute) continue;
        for (const char* name : {color.front, color.back})
            if (!builtin(outputsOf(vertex), ztSHADER_GetBuiltinId(name)))
                TZC_TRY(addOutput(vertex, name, ztTYPE_FLOAT_X4, ztPRECISION_DEFAULT,
                                  ztSHADER_NewTempRegs(vertex, 1, ztTYPE_FLOAT_X4)));
        // Only drivers look at this flag of a vertex attribute.
        attribute->flags &= ~uint32_t{ztATTRIBUTE_FLAG_NOT_PER_VERTEX};
    }
    return ztSTATUS_OK;
}

ztSTATUS _ztLinkFragmentColorVaryings(ztSHADER* fragment, const ztSHADER* vertex) {
    for (const Color& color : kColors)
        if (ztATTRIBUTE* varying = attributeNamed(fragment, color.varying))
            TZC_TRY(chooseColor(fragment, vertex, color, varying));
    return ztSTATUS_OK;
}

ztSTATUS _ztLinkClampColorOutputs(ztSHADER* shader) {
    const auto isColor = [&](const ztOUTPUT* output) {
        if (output->tempIndex == ztNO_TEMP) return false;
        if (shader->type != ztSHADER_TYPE_VERTEX) return sl::isBuiltin(output, ztBUILTIN_COLOR);
        return sl::builtinIdOf(output) >= ztBUILTIN_BACK_SECONDARY_COLOR &&
               sl::builtinIdOf(output) <= ztBUILTIN_FRONT_COLOR;
    };
    if (!(shader->flags & ztSHADER_FLAG_CLAMP_COLORS) || !outputsOf(shader).find(isColor))
        return ztSTATUS_OK;
    return beforeOutputsLeave(shader, [&](sl::Emitter& code) {
        for (const ztOUTPUT* output : outputsOf(shader)) {
            if (!isColor(output)) continue;
            const sl::Target color =
                sl::target(output->tempIndex, ztSL_ENABLE_XYZW, ztSL_FLOAT, output->precision);
            code.emit(ztSL_SAT, color, color.read());
        }
    });
}

ztSTATUS _ztLinkPositionWAndPointCoord(ztSHADER* producer, ztSHADER* fragment) {
    TZC_TRY(passPointCoord(producer, fragment));
    return passPositionW(producer, fragment);
}

void _ztLinkUnwrittenLayer(const ztSHADER* producer, ztSHADER* fragment) {
    ztATTRIBUTE* layer = builtin(attributesOf(fragment), ztBUILTIN_LAYER);
    if (!layer || builtin(outputsOf(producer), ztBUILTIN_LAYER)) return;
    readInstead(fragment, layer, sl::constant(0u));
}

void _ztLinkRemoveBoundingBox(ztSHADER* shader) {
    const ztOUTPUT* output = shader->type == ztSHADER_TYPE_TCS
                                 ? outputWithTemp(shader, ztBUILTIN_BOUNDING_BOX)
                                 : nullptr;
    const ztATTRIBUTE* input = shader->type == ztSHADER_TYPE_TES
                                   ? builtin(attributesOf(shader), ztBUILTIN_BOUNDING_BOX)
                                   : nullptr;
    if (!output && !input) return;
    const auto isBoxTemp = [&](uint32_t temp) {
        return output && temp - output->tempIndex < kBoundingBoxTemps;
    };
    for (ztSL_INSTRUCTION& inst : codeOf(shader)) {
        if (sl::targetIsTemp(inst) && isBoxTemp(sl::targetOf(inst).number())) inst = {};
        for (const uint32_t which : {0, 1}) {
            sl::Source source = sl::sourceOf(inst, which);
            if (source.isTemp() ? isBoxTemp(source.number())
                                : input && source.kind == ztSL_KIND_ATTRIBUTE &&
                                      source.number() == input->index) {
                source = sl::constant(0, source.format);
            } else if (source.isIndexed() && isBoxTemp(source.indexReg)) {
                source.indexMode = ztSL_NOT_INDEXED;
                source.indexReg = 0;
            }
            sl::setSource(inst, which, source);
        }
    }
}
