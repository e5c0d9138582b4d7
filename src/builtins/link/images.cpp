// What calls of image functions need: see kinds.h.
//
// A front end calls one function for all formats of an image, such as _kex_image_load_image_2d. The
// library also has variants of it for single formats, such as _kex_image_load_image_2d_rgba8. Which
// one is right depends on the image that a call passes:
//
//     image a of rgba8, b of r32f        becomes
//     CALL _kex_image_load_image_2d(a)   CALL _kex_image_load_image_2d_rgba8(a)
//     CALL _kex_image_load_image_2d(b)   CALL _kex_image_load_image_2d_r32f(b)
#include "builtins/library/sources.h"
#include "builtins/link/companions.h"
#include "builtins/link/function.h"
#include "builtins/link/kinds.h"
#include "builtins/patch/name.h"
#include "legacy/shader/code/builder.h"
#include "legacy/shader/temps.h"

namespace tzc::patch {

// ---- imageSize()

ztSTATUS passImageSizes(ztSHADER* shader, const ztFUNCTION* function) {
    if (!function->argumentCount) return ztSTATUS_LIBRARY_FUNCTION_MISSING;
    OpaqueArguments opaque(shader);
    TZC_TRY(opaque.prepare());
    sl::Scratch<uint32_t> calls;
    TZC_TRY(findCalls(shader, function, calls));
    const Companion size = {"#input_imageSize", ztTYPE_INT_X4, ztPRECISION_HIGH,
                            _ztLIB_GetImageSizeUniform};
    const sl::Target argument = argumentOf(function, 0, ztSL_INT);
    for (const uint32_t call : calls) {
        const uint32_t move = findArgumentMove(shader, call, argument.number());
        if (move == sl::kNoPosition) return ztSTATUS_INVALID_DATA;
        sl::Source value;
        TZC_TRY(opaque.readCompanion(call, argument.number(), size, &value));
        shader->code[move] = sl::instruction(ztSL_MOV, argument, value);
        sl::noteOperands(shader, shader->code[move]);
    }
    return opaque.finish();
}

// ---- imageLoad() and imageStore()

namespace {

// Except in a buffer, a texel of 16 bytes has xy in the image and zw in its extra layer.
bool hasExtraLayer(const ztUNIFORM* image) {
    const uint32_t format = sl::imageFormatOf(image);
    const bool isBuffer = image->type >= ztTYPE_IMAGE_BUFFER && image->type <= ztTYPE_UIMAGE_BUFFER;
    return !isBuffer &&
           (format == ztIMAGE_RGBA32F || format == ztIMAGE_RGBA32I || format == ztIMAGE_RGBA32UI);
}

ztSTATUS getExtraLayer(ztSHADER* shader, const ztUNIFORM* image, ztUNIFORM** out) {
    for (ztUNIFORM* child : childrenOf(shader, image))
        if (sl::kindOf(child) == ztUNIFORM_KIND_EXTRA_LAYER) return sl::give(out, child);
    return ztSTATUS_LIBRARY_FUNCTION_MISSING;
}

constexpr Companion kExtraLayer = {"#input_extraLayer", ztTYPE_UINT_X4, ztPRECISION_HIGH,
                                   getExtraLayer};

// Made of the plain name. Indexed by ztIMAGE_FORMAT; the plain function is that of the 16-bit
// formats.
constexpr const char* kVariantNames[] = {
    "%s", "%s_rgba32f", "%s",      "%s_r32f",     "%s_rgba8", "%s_rgba8_snorm", "%s_rgba32i",
    "%s", "%s_rgba8i",  "%s_r32i", "%s_rgba32ui", "%s",       "%s_rgba8ui",     "%s_r32ui",
};

std::string_view variantNameOf(const ztSHADER* shader, const ztUNIFORM* image) {
    if (usesImageInsts(shader)) return hasExtraLayer(image) ? "%s_1" : "%s";
    return sl::imageFormatOf(image) < std::size(kVariantNames)
               ? kVariantNames[sl::imageFormatOf(image)]
               : "%s";
}

// A variant that a driver has compiled may call imageSize() itself, though none of the built-in
// library does. It then gets the size of this image. All calls share the variant, so it can serve
// no second image, nor an array of them.
ztSTATUS _ztLIB_PatchImageSizeCalls(ztSHADER* shader, const ztFUNCTION* function,
                                    const ztUNIFORM* image) {
    const std::span code = codeOf(shader, function);
    for (size_t index = 0; index < code.size(); ++index) {
        if (code[index].opcode != ztSL_CALL) continue;
        const ztFUNCTION* callee = sl::findCallee(shader, code[index].target.index);
        if (!callee || callee->recursive) continue;
        if (sl::nameOf(callee) != "_kex_image_size") {
            TZC_TRY(_ztLIB_PatchImageSizeCalls(shader, callee, image));
            continue;
        }
        if (!index) return ztSTATUS_INVALID_DATA;
        // It moves the image into the argument, and gets to move the size instead.
        ztSL_INSTRUCTION& move = code[index - 1];
        ztUNIFORM* size;
        TZC_TRY(_ztLIB_GetImageSizeUniform(shader, image, &size));
        const sl::Source before = sl::sourceOf(move, 0), now = sl::read(size);
        const bool isOfAnother = before.isUniform() && before.number() != now.number();
        if (isOfAnother || image->arrayLength > 1) return ztSTATUS_UNIFORM_MISMATCH;
        move.target.format = ztSL_INT;
        sl::setSource(move, 0, now);
    }
    return ztSTATUS_OK;
}

// Lets the code before the call write the argument to another temp. Its components may be written
// one by one, and changed there: `MOV i13.xy, place; ADD i13.x, i13.x, 1`.
ztSTATUS renameArgument(ztSHADER* shader, uint32_t call, const ztFUNCTION_ARGUMENT& argument,
                        uint32_t temp) {
    const std::span code = codeOf(shader);
    const uint32_t callee = code[call].target.index;
    uint32_t first = call, missing = argument.enable;
    for (uint32_t i = call; missing && i-- && !endsCall(code[i], callee);) {
        const sl::Target target = sl::targetOf(code[i]);
        if (sl::roleOf(code[i]) != sl::Role::Written || target.number() != argument.temp) continue;
        if (!(target.enable & missing)) break;  // it was written for something else
        missing &= ~target.enable;
        if (i && sl::isSelectPair(code[i - 1], code[i])) --i;  // both write there
        first = i;
    }
    uint32_t written = 0;
    for (ztSL_INSTRUCTION& inst : code.subspan(first, call - first)) {
        const uint32_t before = written;
        TZC_TRY(sl::renumberTemps(inst, [&](const sl::TempUse& use) {
            if (use.temp != argument.temp) return use.temp;
            if (use.isWritten()) written |= use.components;
            return use.isWritten() || (use.isRead() && use.components & before) ? temp : use.temp;
        }));
    }
    return ztSTATUS_OK;
}

// The call writes and reads the temps of the new function in place of the old one's:
//
//     MOV   u12, image        MOV   u20, image
//     MOV   i13, place        MOV   i22, place
//                             MOV   u21, extra layer      the caller adds it, if `to` takes one
//     CALL  from              CALL  to
//     MOV   t, u14            MOV   t, u23
ztSTATUS leadCallTo(ztSHADER* shader, uint32_t call, const ztFUNCTION* from, const ztFUNCTION* to) {
    const auto counterpart = [&](uint32_t position) {
        return to->arguments[position ? position + to->argumentCount - from->argumentCount : 0];
    };
    for (uint32_t position = 0; position < from->argumentCount; ++position) {
        TZC_TRY(
            renameArgument(shader, call, from->arguments[position], counterpart(position).temp));
    }
    shader->code[call].target.index = to->codeStart;
    for (ztSL_INSTRUCTION& inst : codeOf(shader).subspan(call + 1)) {
        TZC_TRY(sl::renumberTemps(inst, [&](const sl::TempUse& use) {
            const uint32_t position =
                _ztFUNCTION_FindArgumentByTemp(shader, from, use.temp, /*isInput=*/false);
            return use.isRead() && position != sl::kNoPosition ? counterpart(position).temp
                                                               : use.temp;
        }));
        if (endsCall(inst, from->codeStart)) break;
    }
    return ztSTATUS_OK;
}

// An image that a call may pass.
struct Use {
    uint32_t
        call;  // its place among the calls of the plain function, which linking does not change
    const ztUNIFORM* image;
    ztFUNCTION* variant;
};

// The library's own calls stay as they are: they name the variant that they mean.
ztSTATUS findUses(ztSHADER* shader, const ztSHADER* library, const ztFUNCTION* function,
                  sl::Scratch<Use>& uses) {
    OpaqueArguments opaque(shader);
    TZC_TRY(opaque.prepare());
    sl::Scratch<uint32_t> calls;
    TZC_TRY(findCalls(shader, function, calls));
    for (uint32_t i = 0; i < calls.size(); ++i) {
        const ztFUNCTION* caller = opaque.owners().at(calls[i]);
        if (caller && sl::functionByName(library, sl::nameOf(caller))) continue;
        sl::Scratch<ztUNIFORM*> images;
        TZC_TRY(opaque.findUniforms(calls[i], function->arguments[0].temp, images));
        for (const ztUNIFORM* image : images) {
            if (variantNameOf(shader, image) != variantNameOf(shader, images[0]))
                return ztSTATUS_UNIFORM_MISMATCH;
            TZC_TRY(uses.push({i, image, nullptr}));
        }
    }
    return ztSTATUS_OK;
}

ztSTATUS linkVariant(ztSHADER* shader, ztSHADER* library, const ztFUNCTION* function, Use& use) {
    Name name;
    TZC_TRY(name.add(variantNameOf(shader, use.image).data(), function->name));
    TZC_TRY(_ztSHADER_FindOrLinkLibFunction(shader, library, name.text(), &use.variant));
    if (use.variant->argumentCount != function->argumentCount + hasExtraLayer(use.image))
        return ztSTATUS_LIBRARY_FUNCTION_MISSING;
    return _ztLIB_PatchImageSizeCalls(shader, use.variant, use.image);
}

}  // namespace

ztSTATUS chooseImageVariants(ztSHADER* shader, ztSHADER* library, const ztFUNCTION* function) {
    if (!function->argumentCount) return ztSTATUS_LIBRARY_FUNCTION_MISSING;
    sl::Scratch<Use> uses;
    TZC_TRY(findUses(shader, library, function, uses));
    for (Use& use : uses) TZC_TRY(linkVariant(shader, library, function, use));

    // The calls have moved by now, so they are looked up anew.
    OpaqueArguments opaque(shader);
    TZC_TRY(opaque.prepare());
    sl::Scratch<uint32_t> calls;
    TZC_TRY(findCalls(shader, function, calls));
    for (uint32_t i = 0; i < uses.size(); ++i) {
        const auto& [call, image, variant] = uses[i];
        // All images of one call have the same variant.
        const bool isDone = i && uses[i - 1].call == call;
        if (isDone || variant == function) continue;
        if (hasExtraLayer(image))
            TZC_TRY(opaque.passCompanion(calls[call], function->arguments[0].temp, kExtraLayer,
                                         argumentOf(variant, 1, ztSL_UINT)));
        TZC_TRY(leadCallTo(shader, calls[call], function, variant));
    }
    return opaque.finish();
}

}  // namespace tzc::patch
