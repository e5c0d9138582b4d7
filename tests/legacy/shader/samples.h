// Two legacy shaders with a little of everything, and their way to bytes and back.
#pragma once

#include <cstring>
#include <stdexcept>

#include "bed/legacy/text.h"
#include "hep.h"
#include "tzc/debuginfo.h"
#include "tzc/legacy/binary.h"
#include "tzc/options.h"

// Turns a negative status into an exception that carries its number; zero and positive statuses
// pass. The helpers here call it after each step that must succeed, so a broken sample stops at
// once.
inline void require(ztSTATUS status) {
    if (status < 0) throw std::runtime_error("status " + std::to_string(status));
}

// The raw pointer has no value until the construct call succeeds. `require` throws before a failed
// one could be wrapped, so the returned owner holds a constructed shader.
inline LegacyShaderPtr newShader(uint32_t type) {
    ztSHADER* shader;
    require(ztSHADER_Construct(type, &shader));
    return LegacyShaderPtr(shader);
}

// The text gives the declarations and the code. The io block, the feedback names, the local
// variable, the load-time constant and the source are then attached by hand to the parsed shader,
// so their order relative to the text matters: the indices below refer to what was parsed.
inline LegacyShaderPtr richVertexShader() {
    LegacyShaderPtr built = parseLegacy(R"(vertex
        attribute float4 position location(1)
        attribute mediump matrix2x2 turn location(4)
        attribute int2 picks flat
        uniform float4 half4 = (0.5, 0.5, 0.5, 0.5)
        uniform struct s[2] { float4 a  float b[2] }
        uniform sampler2D heights[2]
        uniformblock Lights size(32) { float4 sun offset(0)  int count offset(16) }
        storageblock data size(16) unsized { int4 head offset(0)  int tail[] offset(16) }
        variable float4 array[2] = t10
        variable int gl_VertexID = i12
        output float4 gl_Position = t1
        output float2 uv[2] = t2

        AND_BITWISE i4.x, gl_VertexID.x, 1
        MUL array[0], position, half4
        ADD.SAT array[1], "s[1].a", -|turn[1].xy|
        MOV t5, array[i4.x]
        CALL lift
        LOAD t7, Lights.x, 0
        JMP.L over, picks.y, 0
        STORE i4.x, data.x, 16
      over:
        ADD t1, t6, t7
        MOV uv[0].xy, t6
        MOV uv[1].xy, "s[0].b"[1].x
        function lift(in t5, out t6) {
            TEXLOD heights[1], 1.0
            TEXLD t6, heights[1], t5.xy
            RET
        })");
    ztSHADER* shader = built.get();
    ztDESCRIPTION description{};
    description.prevBlock = -1;
    description.isOutput = true;
    ztIO_BLOCK* block;
    require(ztSHADER_AddIoBlock(shader, "Block", "v", &description, 0, &block));
    ztOUTPUT* member;
    require(ztSHADER_AddOutputWithLocation(shader, "v.x", ztTYPE_FLOAT, ztPRECISION_HIGH, false, 1,
                                           7, ztINTERPOLATE_FLAT, 5, 0, true, 0, &member));
    // Block and member refer to each other by index. Both directions and the flag have to be set
    // together, or one side would name a partner that does not know it.
    member->ioBlockIndex = block->index;
    member->flags |= ztOUTPUT_FLAG_BLOCK_MEMBER;
    block->description.firstMember = member->index;
    // Three forms of name: one element of an array, the marker that moves on to the next buffer,
    // and a member of a block. The count passed below must match this array.
    const char* captured[] = {"uv[1]", "gl_NextBuffer", "Block.x"};
    require(ztSHADER_SetTransformFeedbackVarying(shader, 3, captured, ztFEEDBACK_INTERLEAVED));

    ztFUNCTION* lift = shader->functions[0];
    // Room for exactly one pointer. The store after it uses the count as its place and so relies
    // on the function having no local variables yet.
    require(
        ztoOS_Allocate(nullptr, sizeof(void*), reinterpret_cast<void**>(&lift->localVariables)));
    lift->localVariables[lift->localVariableCount++] = shader->variables[shader->variableCount - 1];
    // One instruction is allocated, so both counts below must be 1. It is a copy of instruction 1,
    // the product written to `array[0]`, with its target index then set to 0.
    require(ztoOS_Allocate(nullptr, sizeof shader->code[0],
                           reinterpret_cast<void**>(&shader->ltcExpressions)));
    shader->ltcExpressions[0] = shader->code[1];
    shader->ltcExpressions[0].target.index = 0;
    shader->ltcInstructionCount = shader->ltcUniformCount = 1;
    require(ztSHADER_InsertList(shader, &shader->ltcCodeUniformIndex, 0, 0, 0));
    shader->uniforms[0]->ltcPlace = 0;
    // Three different numbers, so that fields exchanged on the way to bytes and back would show.
    require(ztSHADER_InsertList(shader, &shader->codeIndexLists[1], 5, 6, 7));
    require(ztoOS_StrDup(nullptr, "void main()", &shader->source));
    // The length leaves out the terminating null: 11 for this text.
    shader->sourceSize = std::strlen(shader->source);
    shader->shaderId = 77;
    return built;
}

// The kernel "first" calls "second" through a function; "third" has nothing to do with them.
inline LegacyShaderPtr richKernelProgram() {
    LegacyShaderPtr built = parseLegacy(R"(kernels constants(3, 4, 5) private(8)
        attribute uint3 #global_id
        uniform uint #constant_address flags(9)
        uniform struct s { int4 a  int b }
        variable int4 unused flags(0x20) = i20
        variable int4 pair[2] = i21

        kernel second(global out = u1.x, int value = i2.x) {
            STORE i2.x, u1.x, 4
            RET
        }
        function through(in u3.x) {
            MOV u1.x, u3.x
            LOAD i2.x, #constant_address.x, 8
            CALL second
            RET
        }
        kernel first(int bias = i4.x, global out = u5.x) size(8, 8, 1) hint(16, 16, 1) shared(32) {
            AND_BITWISE u6.x, #global_id.x, 1
            MOV pair[0], "s.a"
            ADD pair[1], "s.b".x, i4.x
            MOV i7, pair[u6.x]
            STORE i7.x, u5.x, 0
            MOV u3.x, u5.x
            CALL through
            RET
        }
        kernel third() {
            RET
        })");
    // Five bytes are the four letters and their terminator. The name starts at the beginning of
    // this buffer, hence place 0 in the argument.
    require(ztSHADER_AddTypeNameBuffer(built.get(), 5, "Name"));
    built->kernelFunctions[1]->uniformArguments[0]->typeNamePlace = 0;
    require(ztKERNEL_FUNCTION_AddImageSampler(built->kernelFunctions[1], 1, true, 0x12));
    // This reference points into the optimizer's shared options, so a change outlives the
    // function. The level is raised for the one call that builds the debug information and set to
    // off before the status is checked; otherwise a throw would leave it raised for later tests.
    uint32_t& debugLevel = ztGetOptimizerOption()[ztOPTION_DEBUG_LEVEL];
    debugLevel = ztDEBUG_LOCATIONS;
    const ztSTATUS status = tzcDIConstructContext(nullptr, nullptr, &built->debugInfo);
    debugLevel = ztDEBUG_OFF;
    require(status);
    return built;
}

// Saves in two calls: the first, with a null buffer, yields the size, and the second fills a
// string of that size. Kernels go through the Ex variant, as they do in `loadLegacy`.
inline std::string saveLegacy(const ztSHADER* shader) {
    const auto save = shader->type == ztSHADER_TYPE_CL ? ztSHADER_SaveEx : ztSHADER_Save;
    uint32_t size;
    require(save(shader, nullptr, &size));
    // A byte that the save skips stays a question mark and not a zero, which could pass for a
    // written value.
    std::string image(size, '?');
    require(save(shader, image.data(), &size));
    return image;
}

// Whatever type the image has; null when it does not load.
inline LegacyShaderPtr loadLegacy(std::string_view image, ztSTATUS* status = nullptr) {
    // The type is read from the image itself before anything is loaded. The size test must come
    // first, because indexing a string_view is unchecked: byte 18 exists from a length of 19 on. A
    // shorter image goes to the plain loader.
    constexpr size_t kTypeOffset = 18;
    const bool isKernel = image.size() > kTypeOffset && image[kTypeOffset] == ztSHADER_TYPE_CL;
    LegacyShaderPtr shader = newShader(ztSHADER_TYPE_PRECOMPILED);
    const ztSTATUS result =
        (isKernel ? ztSHADER_LoadEx : ztSHADER_Load)(shader.get(), image.data(), image.size());
    // The status is handed out for failures too, when the shader itself is dropped. Unlike
    // `require`, the next line takes a positive status for a failure.
    if (status) *status = result;
    return result == ztSTATUS_OK ? std::move(shader) : nullptr;
}

// Copies into a freshly constructed shader that the caller then owns, so the source stays as it
// was. A failed copy throws, and the half-filled target is released by its owner.
inline LegacyShaderPtr copyLegacy(const ztSHADER* shader) {
    LegacyShaderPtr copy = newShader(ztSHADER_TYPE_PRECOMPILED);
    require(ztSHADER_Copy(copy.get(), shader));
    return copy;
}
