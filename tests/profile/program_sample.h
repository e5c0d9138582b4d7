// Programs' profiles with something in every table, and their way to and from a file.
#pragma once

#include <vector>

#include "bed/chip.h"
#include "bed/nur/text/shader_text.h"
#include "profile/program/record.h"
#include "tzc/link.h"
#include "tzc/nur/api.h"

using Bytes = std::vector<uint8_t>;

// Deriving from the C structure lets the object be passed straight to the functions that take a
// profile. Copies are forbidden because two objects would finalize the same tables.
struct OwnedPep : TZC_PROGRAM_EXECUTABLE_PROFILE {
    OwnedPep() { (void)tzcInitializePEP(this); }
    OwnedPep(const OwnedPep&) = delete;
    ~OwnedPep() { (void)tzcFinalizePEP(this); }
};

// The stream alone, which ends in a tag; empty without memory.
inline Bytes saveProfile(TZC_EP_KIND kind, const void* profile) {
    // With a null buffer and capacity 0 the saver allocates the memory itself, and it must go back
    // through releaseOwned once the bytes are copied.
    uint8_t* buffer = nullptr;
    const uint32_t capacity = tzcSaveEPToBinary(kind, profile, &buffer, 0);
    // The returned size can include zeros behind the stream. They are cut off below, which loses
    // no data because the closing tag does not end in a zero byte.
    Bytes bytes(buffer, buffer + capacity);
    tzc::releaseOwned(buffer);
    while (!bytes.empty() && !bytes.back()) bytes.pop_back();
    return bytes;
}

// Success means that the loader used up the whole input, so leftover bytes count as a failure too.
// The profile must have been initialized, as OwnedPep and OwnedSep do.
inline bool loadsWhole(TZC_EP_KIND kind, const Bytes& bytes, void* profile) {
    return tzcLoadEPFromBinary(kind, bytes.data(), bytes.size(), profile) == bytes.size();
}

// A descriptor of every table in set 2, declared for both stages. The shaders are gone afterwards.
inline ztSTATUS linkDescriptorSample(TZC_PROGRAM_EXECUTABLE_PROFILE* pep,
                                     uint32_t logFlags = NUR_BLOCK_UNSIZED,
                                     const std::string& log = "uint count; vec4[] entries;") {
    // The resources of this stage are one uniform block and one push constant. corners is an array
    // of two integer vectors from location 3 on, and only its element 1 is read.
    const ShaderPtr vertex = readShader(R"(VK:vertex
        struct Camera { vec4 scale; }
        struct Camera uniform layout(std140 set=2 binding=0) camera;
        struct Pushed { vec4 shift; }
        struct Pushed push_constant pushed;
        ivec2[2] in layout(location=3) corners;
        vec4 in layout(location=0) position;
        vec4 out gl_Position;
        vec4 global t;
        vec4 global s;
        function @main(void)() {
            LOAD    t, camera, 0u
            LOAD    s, pushed, 0u
            MAD     gl_Position, position, t, s
            CONVERT gl_Position.x, corners[1].y
            RET
        })");
    // The caller's text becomes the members of the storage block. With the default, entries starts
    // at byte 16, since a vec4 is aligned to 16 bytes behind the 4 bytes of count, and that is
    // where the LOAD of log reads. Another text must still leave something to load at that offset.
    const ShaderPtr fragment = readShader("VK:fragment\nstruct Log { " + log + R"( }
        struct Log buffer layout(std430 set=2 binding=1) log;
        sampler2D[2] uniform layout(set=2 binding=2) textures;
        image_2d[2] uniform layout(set=2 binding=3) pictures;
        sampler uniform layout(set=2 binding=4) filter;
        sampler2D[2] global sampled(pictures[], filter) both;
        sampler2D uniform layout(set=2 binding=5) texels;
        image_2d uniform layout(set=2 binding=6) attachment;
        usamplerBuffer uniform layout(set=2 binding=7) fetched;
        isamplerBuffer uniform layout(set=2 binding=8) whole;
        vec4 out layout(location=1) color;
        vec4 global t;
        vec4 global s;
        uvec4 global u;
        ivec4 global n;
        uint global i;
        function @main(void)() {
            TEXLD_U u, fetched, ivec2(1, 0)
            CONVERT s, u
            TEXLD_U n, whole, ivec2(2, 0)
            CONVERT t, n
            ADD     s, s, t
            LOAD    t, log, 16u
            ADD     t, t, s
            TEXLD   s, textures[1], t.xy
            AND_BITWISE i, u.x, 1u
            TEXLD   color, both[i.x], s.xy
            RET
        })");
    // The assignment replaces all flags of the block, so a caller that passes its own value must
    // include NUR_BLOCK_UNSIZED if it still wants it.
    findSymbol(fragment.get(), "log")->storageBlock->flags = logFlags;
    if (NUR_Uniform_SetResOpBits(fragment.get(), findSymbol(fragment.get(), "textures")->uniform, 2,
                                 1)) {
        return ztSTATUS_OUT_OF_MEMORY;
    }
    constexpr uint32_t kBoth = 1 << TZC_PEP_STAGE_VERTEX | 1 << TZC_PEP_STAGE_FRAGMENT;
    // Each row gives kind, set, binding and array size, then the stages. The numbers must match
    // the layouts in the shader texts: textures is an array of two at binding 2, hence 2, 2, 2.
    // The stage mask names both stages even where only one shader declares the resource.
    const TZC_PROGRAM_BINDING bindings[] = {
        {{TZC_DESCRIPTOR_UNIFORM_BUFFER, 2, 0, 1}, kBoth},
        {{TZC_DESCRIPTOR_STORAGE_BUFFER, 2, 1, 1}, kBoth},
        {{TZC_DESCRIPTOR_COMBINED_IMAGE_SAMPLER, 2, 2, 2}, kBoth},
        {{TZC_DESCRIPTOR_SAMPLED_IMAGE, 2, 3, 2}, kBoth},
        {{TZC_DESCRIPTOR_SAMPLER, 2, 4, 1}, kBoth},
        {{TZC_DESCRIPTOR_UNIFORM_TEXEL_BUFFER, 2, 5, 1}, kBoth},
        {{TZC_DESCRIPTOR_INPUT_ATTACHMENT, 2, 6, 1}, kBoth},
        {{TZC_DESCRIPTOR_UNIFORM_TEXEL_BUFFER, 2, 7, 1}, kBoth},
        {{TZC_DESCRIPTOR_UNIFORM_TEXEL_BUFFER, 2, 8, 1}, kBoth},
    };
    const TZC_PROGRAM_DESCRIPTOR_SET set = {std::size(bindings), bindings};
    // The range covers 16 bytes from offset 0, just the one vec4 of Pushed, and is visible to the
    // vertex stage alone.
    const TZC_PROGRAM_PUSH_CONST_RANGE range = {{0, 16}, 1 << TZC_PEP_STAGE_VERTEX};
    TZC_PROGRAM_RESOURCE_LAYOUT layout = {1, &set, 1, &range};
    TZC_HW_CONFIG chip = useChip("full");
    TZC_SYSTEM_CONTEXT context = {&chip};
    // The request only points at the layout, the context and, further down, the library table. All
    // of them are locals of this function and live until tzcLinkProgram has returned.
    TZC_PROGRAM_LINK_PARAM request = {.clientApi = NUR_CLIENT_VK,
                                      .systemContext = &context,
                                      .compileFlags = TZC_COMPILE_LEVELS | TZC_COMPILE_CODEGEN,
                                      .resourceLayout = &layout};
    // The driver has texel buffers read as images, whose descriptions lie in registers, and each
    // texture from two layers.
    const ShaderPtr library = readShader(R"(VK:library
        function @fetch(void)(uvec4 inparm image, ivec2 inparm at, uvec4 outparm texel) {
            MOV     texel, image
            RET
        }
        function @fetchWhole(void)(uvec4 inparm image, ivec2 inparm at, ivec4 outparm texel) {
            MOV     texel, image
            RET
        }
        function @sample(void)(sampler2D inparm s, vec4 inparm at, int inparm class,
                               float inparm part, int inparm operation, sampler2D inparm layer,
                               vec4 outparm texel) {
            vec4 local second;
            TEXLD   texel, s, at.xy
            TEXLD   second, layer, at.xy
            ADD     texel, texel, second
            RET
        })");
    // Builds the entry that ties one library function to one binding of set 2. Mind the order: the
    // parameters are mode, then flags, while the structure takes flags before mode.
    const auto link = [&](const char* name, uint32_t binding, uint32_t mode, uint32_t flags) {
        const TZC_LIB_LINK_POINT point = {
            TZC_LIB_LINK_TEXEL_FETCH,
            0,
            name,
            {.texelFetch = {2, binding, 1, tzcPEP_GetResOpBit(NUR_RESOP_SAMPLE), flags, mode}}};
        return TZC_PROGRAM_LIB_LINK_ENTRY{
            {NUR_LEVEL_MIDDLE, library.get(), nullptr, 0, nullptr, 1, point}, UINT32_MAX};
    };
    // The texel buffers at 7 and 8 each have their own function, because one is read as unsigned
    // and the other as signed integers. Bindings 2 and 4 share @sample: 2 is the array of combined
    // textures, 4 the separate filter that the fragment shader joins with pictures.
    TZC_PROGRAM_LIB_LINK_ENTRY entries[] = {
        link("fetch", 7, TZC_TEXEL_FETCH_AS_IMAGE, 0),
        link("fetchWhole", 8, TZC_TEXEL_FETCH_AS_IMAGE, 0),
        link("sample", 2, TZC_TEXEL_FETCH_CALL, TZC_TEXEL_FETCH_EXTRA_LAYER),
        link("sample", 4, TZC_TEXEL_FETCH_CALL, TZC_TEXEL_FETCH_EXTRA_LAYER)};
    TZC_PROGRAM_LIB_LINK_TABLE table = {std::size(entries), entries};
    request.libraryLinks = &table;
    request.shaders[TZC_PEP_STAGE_VERTEX] = vertex.get();
    request.shaders[TZC_PEP_STAGE_FRAGMENT] = fragment.get();
    return tzcLinkProgram(&request, pep, nullptr);
}

// Only files have the tables of OpenGL.
inline Bytes openGlSample() {
    // The tables are put together by hand from locals that point at one another, so saveProfile
    // has to run before this function returns. The length 4 given beside the name counts its
    // letters without the closing zero.
    char name[] = "tint";
    uint32_t value = 77;
    TZC_CONST_SUB_ARRAY_MAPPING constants = {.subArraySize = 4};
    TZC_SAMPLER_MAPPING sampler = {.hwSamplerSlot = 9};
    TZC_IO_REG_MAPPING io = {.ioIndex = 2};
    TZC_UAV_MAPPING uav = {.uavSize = 64};
    TZC_PROG_GL_ITEM items[2] = {{{1, 2, 3}, TZC_PROG_GL_ITEM_CONSTANTS},
                                 {{}, TZC_PROG_GL_ITEM_SAMPLER}};
    // The pointer that is set has to agree with the kind of the item: constants for the first,
    // sampler for the second.
    items[0].constants = &constants;
    items[1].sampler = &sampler;
    TZC_PROG_GL_UNIFORM uniform = {5, name, 4, {}, {{}, {items, 2}}, {6, 7}};
    // The member starts with a copy of uniform, so both lead to the same name and the same two
    // items.
    TZC_PROG_GL_BLOCK_MEMBER member = {uniform, {8, 9, 10}};
    TZC_PROG_GL_BLOCK block = {&member, 1, &value};
    TZC_PROG_GL_INTERFACE interfaces[2] = {{1, name, 4, {}, TZC_PROG_GL_INTERFACE_IO},
                                           {2, name, 4, {}, TZC_PROG_GL_INTERFACE_UAV}};
    interfaces[0].io = &io;
    interfaces[1].uav = &uav;
    OwnedPep pep;
    pep.clientKind = TZC_PEP_CLIENT_GL;
    // Each array is followed by its count, and clientKind must say OpenGL for the gl part to be
    // the one that counts.
    pep.gl = {&uniform, 1, {}, &block, 1, 0, interfaces, 2};
    return saveProfile(TZC_EP_PROGRAM, &pep);
}
