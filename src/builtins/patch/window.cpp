// Directives about where a fragment lies: in depth, and in a window that is upside down.
#include "builtins/link/arguments.h"
#include "builtins/patch/directives.h"

using namespace tzc;

namespace {

// Looks through the code of the whole shader, functions included. A write on a single branch is
// enough, even if it is not reached at run time.
bool isWritten(const ztSHADER* shader, uint32_t temp) {
    return std::ranges::any_of(codeOf(shader), [&](const ztSL_INSTRUCTION& inst) {
        // The role is checked first, because the target of other instructions need not be a
        // register: that of a call names a function.
        return sl::roleOf(inst) == sl::Role::Written && sl::targetOf(inst).number() == temp;
    });
}

// Gives a depth output that surely has a temp. One that the shader declares without a temp gets a
// new one, and a shader with no depth output gets "#Depth".
ztSTATUS getDepth(ztSHADER* shader, ztOUTPUT** out) {
    *out = patch::findOutput(shader, ztBUILTIN_DEPTH);
    if (*out && (*out)->tempIndex != ztNO_TEMP) return ztSTATUS_OK;
    const uint32_t temp = ztSHADER_NewTempRegs(shader, 1, ztTYPE_FLOAT);
    if (*out) return sl::give(&(*out)->tempIndex, temp);
    return ztSHADER_AddOutputWithLocation(shader, "#Depth", ztTYPE_FLOAT, ztPRECISION_HIGH,
                                          /*isArray=*/false, /*arrayLength=*/1, temp,
                                          ztINTERPOLATE_SMOOTH, /*location=*/-1, /*fieldIndex=*/-1,
                                          /*isInvariant=*/false, /*unused=*/0, out);
}

// The temp that the code reads from now on.
sl::Target standIn(ztSHADER* shader, const ztATTRIBUTE* attribute) {
    const uint32_t temp = ztSHADER_NewTempRegs(shader, 1, attribute->type);
    // Callers emit their own read of the attribute after this, so that it still reads the
    // attribute and not the temp that it is to fill.
    _ztSHADER_RedirectAttribute(shader, attribute, temp);
    return patch::targetLike(attribute, temp);
}

void flipY(sl::Emitter& code, ztSHADER* shader, const ztATTRIBUTE* attribute,
           const sl::Source& height) {
    const sl::Target flipped = standIn(shader, attribute);
    const sl::Source value = patch::valueOf(attribute);
    // Copies all components first, as the subtraction writes only y and the others would be
    // undefined in the new temp.
    code.mov(flipped, value);
    code.emit(ztSL_SUB, flipped.only(ztSL_ENABLE_Y), height, value.y());
}

// Upside down, a step along y goes the other way, so each derivative along y changes its sign:
// 0.25 becomes -0.25. Those along x stay as they are.
void negateDerivatives(sl::Emitter& code, ztSHADER* shader) {
    const std::span instructions = codeOf(shader);
    for (uint32_t index = 0; index < instructions.size(); ++index) {
        if (instructions[index].opcode != ztSL_DSY) continue;
        const sl::Target result = sl::targetOf(instructions[index]);
        // Has the format, components and precision of the old result, so the negation behind it
        // writes just what the derivative wrote.
        const sl::Target unflipped = code.newTemp(result.format, result.enable, result.precision);
        sl::setTarget(instructions[index], unflipped);
        code.after(index).emit(ztSL_SUB, result, sl::constant(0, result.format), unflipped.read());
    }
}

// interpolateAtOffset() moves along the derivatives. Once its code is in the shader they are
// negated there; until then its offset is.
void negateOffsets(sl::Emitter& code, const ztSHADER* shader) {
    for (const ztFUNCTION* function : functionsOf(shader)) {
        // A function that has code by now is left alone, since negateDerivatives deals with the
        // derivatives in it. Doing both would cancel out.
        if (function->kind != ztFUNCTION_KIND_INTERPOLATE_AT_OFFSET ||
            function->argumentCount < 2 || !codeOf(shader, function).empty())
            continue;
        // The offset is the second argument, and only its y is turned round: (0.25, 0.125) becomes
        // (0.25, -0.125).
        const sl::Target y = patch::argumentOf(function, 1, ztSL_FLOAT).only(ztSL_ENABLE_Y);
        for (const ztSL_INSTRUCTION& inst : codeOf(shader)) {
            if (inst.opcode != ztSL_CALL || sl::findCallee(shader, inst.target.index) != function)
                continue;
            // The negation goes right in front of each call, where the argument has already been
            // filled in.
            code.before(&inst - shader->code);
            code.mov(y, code.compute(ztSL_SUB, ztSL_ENABLE_Y, sl::constant(0.0f), y.read()));
        }
    }
}

}  // namespace

// The depth grows by max(|dz/dx|, |dz/dy|) * bias.x + bias.y.
ztSTATUS patch::biasDepth(ztSHADER* shader, ztPATCH_UNIFORM* bias) {
    TZC_TRY(addUniform(shader, "#sh_DepthBias", {ztTYPE_FLOAT_X2}, &bias->uniform));
    ztATTRIBUTE* position;
    ztOUTPUT* depth;
    TZC_TRY(getPosition(shader, &position));
    TZC_TRY(getDepth(shader, &depth));
    const sl::Source z = sl::read(position).z().withPrecision(depth->precision);
    // A depth that the shader writes is what the bias is added to; else it is the fragment's own
    // z. This is asked before the code below adds a write of its own.
    const sl::Source unbiased = isWritten(shader, depth->tempIndex) ? valueOf(depth) : z;

    sl::Emitter code(shader);
    // At the end of main the shader's last write to its depth has been done.
    _ztSHADER_InsertAtMainEnd(code, shader);
    const auto compute = [&](uint32_t opcode, const sl::Source& a, const sl::Source& b = {}) {
        return code.compute(opcode, ztSL_ENABLE_X, a, b);
    };
    // The slope is that of the fragment's z, even when the shader writes another depth.
    const sl::Source alongX = compute(ztSL_ABS, compute(ztSL_DSX, z));
    const sl::Source alongY = compute(ztSL_ABS, compute(ztSL_DSY, z));
    const sl::Source factors = sl::read(bias->uniform);
    // With slopes of -0.002 and 0.001 and a bias of (2, 0.0001), this gives 0.002 * 2 = 0.004, and
    // the depth grows by 0.0041.
    const sl::Source sloped = compute(ztSL_MUL, compute(ztSL_MAX, alongX, alongY), factors.x());
    code.mov(targetOf(depth), compute(ztSL_ADD, compute(ztSL_ADD, sloped, factors.y()), unbiased));
    return code.finish();
}

// The flipped values are computed at the start of main, before any code that reads them. An
// attribute that the shader does not have is skipped.
ztSTATUS _ztPATCH_YFlipShader(ztSHADER* shader, ztPATCH_UNIFORM* height) {
    sl::Emitter code(shader);
    _ztSHADER_InsertAtMainStart(code, shader);
    // Stays null when there is no position, so the payload keeps no uniform from an earlier
    // shader.
    height->uniform = nullptr;
    if (const ztATTRIBUTE* position = patch::findAttribute(shader, ztBUILTIN_POSITION)) {
        TZC_TRY(_ztSHADER_GetRtHeightUniform(shader, &height->uniform));
        flipY(code, shader, position, patch::valueOf(height->uniform));
    }
    // These two lie between 0 and 1, so their height is 1 and needs no uniform: 0.25 becomes 0.75.
    for (const ztBUILTIN_ID id : {ztBUILTIN_SAMPLE_POSITION, ztBUILTIN_POINT_COORD})
        if (const ztATTRIBUTE* place = patch::findAttribute(shader, id))
            flipY(code, shader, place, sl::constant(1.0f));
    // Turning the window over reverses the winding of triangles, so front and back change places:
    // the new value is true where the old one is 0.
    if (const ztATTRIBUTE* facing = patch::findAttribute(shader, ztBUILTIN_FRONT_FACING)) {
        const sl::Source isFront = patch::valueOf(facing);
        code.emit(ztSL_SET, standIn(shader, facing).when(ztSL_COND_EQ), isFront,
                  sl::constant(0, isFront.format));
    }
    // These two move the place where code is inserted, so they come after all that belongs at the
    // start of main.
    negateDerivatives(code, shader);
    negateOffsets(code, shader);
    return code.finish();
}
