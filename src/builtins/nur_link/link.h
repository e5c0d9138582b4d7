// Linking libraries into a NUR shader. A request lists *link points*, each of which says for what a
// library is linked, such as all reads of one texture. Each kind of them has three rules,
// LinkRules: where the shader needs a function, what that is called, and how the place comes to use
// it.
#pragma once

#include "builtins/nur_link/importer.h"
#include "nur/emitter.h"
#include "tzc/compile.h"

// Whose functions are linked: those of the entry's library, or intrinsics.
enum TZC_LIB_LINK_SOURCE : uint32_t {
    TZC_LIB_LINK_FROM_ENTRY = 0,
    TZC_LIB_LINK_FROM_GLSL = 1,
    TZC_LIB_LINK_FROM_OPENCL = 2,
};

struct TZC_LIB_LINK_CONTEXT {
    NUR_Shader* shader;
    const TZC_LIB_LINK_ENTRY* entry;
    const TZC_HW_CONFIG* hw;
    TZC_MM* mm;
    TZC_LIB_LINK_SOURCE source;
};

extern "C" {

// *outChanged, which may be null, says whether the shader is another than before.
TZC_ERR tzcLinkLibFunctions(const TZC_HW_CONFIG* hw, TZC_MM* mm, NUR_Shader* shader,
                            const TZC_LIB_LINK_TABLE* table, uint32_t* outChanged);

uint32_t tzcShaderHasIntrinsicCalls(const NUR_Shader* shader);
// Appends what the library's function needs to know besides the intrinsic's own arguments.
TZC_ERR tzcExpandIntrinsicArgs(NUR_Shader* shader, const TZC_HW_CONFIG* hw, NUR_Inst* inst,
                               uint32_t kind);

// The points that need no library.
TZC_ERR tzcLinkFixFrontFacingSelect(NUR_Shader* shader);
TZC_ERR tzcLinkFixFrontFacingTrue(NUR_Shader* shader);
TZC_ERR tzcLinkSetResourceValue(const TZC_LIB_LINK_POINT* point, NUR_Shader* shader);
TZC_ERR tzcLinkBindImageFormats(NUR_Shader* shader, const TZC_LIB_LINK_POINT* point);

}  // extern "C"

namespace tzc {

// A place that needs a function: an instruction, or an output.
struct LinkRequest {
    NUR_Inst* inst;
    NUR_Symbol* output;
};

struct FunctionName {
    char text[256];
};

struct LinkRules {
    TZC_ERR (*collect)(const TZC_LIB_LINK_CONTEXT&, Vector<LinkRequest>&);
    // Null where the link point has the name itself.
    FunctionName (*nameFor)(const TZC_LIB_LINK_CONTEXT&, const LinkRequest&);
    TZC_ERR (*patch)(const TZC_LIB_LINK_CONTEXT&, const LinkRequest&, NUR_Function*);
};
extern const LinkRules kIntrinsicRules, kLayerRules, kTexelFetchRules;

FunctionName intrinsicFunctionName(const TZC_LIB_LINK_CONTEXT& context, const LinkRequest& request);

// ---- companions
// A companion is a sampler or image that the compiler adds beside one of the shader's own, and that
// the driver then binds. It is passed to the library's function as well:
//
//     imageLoad(picture, place)    becomes    load(picture, place, picture$ExtraLayer)
//
// A driver tells its companions apart by their tags: a tag is the companionTag of the link point
// that has asked for one, or UINT32_MAX for what the compiler needs itself.

// The uniform, sampler or image that a source reads, itself or through copies; else null.
NUR_Symbol* resourceIn(const NUR_Inst* inst, const NUR_Operand* source);
// Texels of 16 bytes may lie in two images of 8 each: see hasExtraLayer() in
// hwpass/middle/images.h. This is the companion with the second halves. It is made when first
// asked for, and so is the next one.
TZC_ERR getExtraLayer(NUR_Symbol* resource, uint32_t tag, NUR_Symbol** outLayer);
// The image as which a texel buffer is read.
TZC_ERR getTexelBufferImage(NUR_Symbol* sampler, uint32_t tag, NUR_Symbol** outImage);
// The source reads an element of a sampler or image, which resourceIn() has found. This gives the
// same element of that one's companion.
TZC_ERR getCompanionElement(const NUR_Inst* inst, const NUR_Operand* source, NUR_Symbol* companion,
                            Value* outElement);

}  // namespace tzc
