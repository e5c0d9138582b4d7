// Shaders in text. The notation is that of the dump, so that one reads like the other: the
// functions of a dump can be pasted into a test as they are.
//
//     VK:fragment                             // client and stage
//     level 1                                 // how far the code is compiled; 1 when left out
//     early_fragment_test                     // other stages: see below
//
//     struct Light {                          // a block lays its members out, where they do not
//         vec4 position;                      // say their place themselves
//         float[3] weights;
//         mat4 layout(offset=64 matrix_stride=16 row_major) m;
//         vec2[] rest;                        // sized at run time
//     }
//
//     vec4 in layout(location=0) color;       // also: flat noperspective centroid sample precise
//     vec4 out layout(location=0) result;     // invariant per_vertex, and lp mp hp
//     vec4 global t;
//     mat4 global m;
//     int global i;
//     vec4 uniform tint = vec4(1.0, 0.5, 0.0, 1.0);
//     struct Light uniform layout(std140 set=0 binding=1) light;      // uniform block
//     struct Light[2] buffer layout(std430 set=0 binding=2) lights;   // storage block
//     struct Light push_constant pushed;                              // push-constant block
//     uint buffer shared "#sh_sharedVar" size 256;                    // memory of the work group
//     sampler2D[4] uniform layout(set=1 binding=0) tex;
//     image_2d uniform layout(set=1 binding=1) picture;
//     sampler uniform layout(set=1 binding=2) smp;
//     sampler2D global sampled(picture, smp) both;                    // both in one; of an array,
//                                                                     // picture[2], or picture[]
//                                                                     // when an operand says which
//
//     function @scale(void)(vec4 inparm v, vec4 outparm r) {
//         float local s;
//         MOV     s, v.x.neg
//         MUL     r, v, s
//         RET
//     }
//     function @main(void)() {
//         LABEL   start:
//         PARM    @scale, [color, t]
//         CALL    @scale
//         JMPC.gt end, color.x, 0.5
//         TEXLD   t, tex[2], color.xy, [bias, 1.0] [offset, ivec2(1, 2)]
//         LOAD    m, lights[1]{matrix 16 row_major}, 64u
//         LABEL   end:
//         SPV_PHI i, {[1, start], [i, end]}
//         ADD     t.sat.xy, m[2].zw, color.abs.neg.yx
//         MOV     result.w, m[i.x].x
//         RET
//     }
//
// An instruction ends with its line, unless a comma or an open bracket carries it on. Sources that
// are left out stay undefined. An operand is
//     type symbol[index].modifiers.precision.channels{r3.<0}
// where all but the symbol can be left out:
//  - type: the symbol's, or that of as many components as there are channels
//  - symbol: a name, in quotes when it is a word of declarations; temp(12) is register 12
//  - index: counted in registers, as in [3], [i.x], [al] and [vertexId]; in [1 + i.x] the register
//    inside the element comes first. The variable belongs to the shader, not to the function.
//  - modifiers: .neg .abs .x3 .ls2, on a destination .sat .sat0 .sat1; .rte .rtz .rtp .rtn
//  - channels: all that the type has. A source's stand where they are written to: what goes to .zw
//    comes from .xxxy
//  - {r3.<0}: the hardware register and the channel at which the value starts; in dual-16 shaders
//    {r3.<0 r4.<0}
// Values are 5 (int), 5u and 0x1f (uint), 1.5, half 1.5, true, vec2(1.0, 2.0), and 1.5[3fc00000]
// where the bits count; __undef is one that nobody defined.
//
// Symbols get the flags that a front end gives them, unless flags(0x11) stands behind the name.
// From level 2 on variables have registers, chosen with "vec4 global v ==> temp(4);" or the next
// free ones, and operands name the register, as they do once variables are expanded. A uniform gets
// its constant registers with "==> uniform(0) :c(5).xy".
//
// A uniform of the kind "block_addr" and the name data_BaseAddr holds the address of the block
// data.
//
// What the other stages say of themselves:
//     group_size 8 8 1                        // compute
//     output_vertices 3                       // TC
//     input_vertices 3                        // TC, as the driver says it
//     tess quads equal cw point_mode          // TE; triangles isolines, even odd, ccw
//     geometry invocations 1 max_vertices 4 in 3 out 6
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "tzc/nur/nur.h"

struct ShaderDeleter {
    void operator()(NUR_Shader* shader) const;
};
using ShaderPtr = std::unique_ptr<NUR_Shader, ShaderDeleter>;

// Null when the text is wrong; *error then says where and why: "line 5: no symbol 'colour'".
// Without `error` a wrong text ends the program with that message.
ShaderPtr readShader(std::string_view text, std::string* error = nullptr);

// What NUR_Shader_Dump prints, without the title.
std::string dumpShader(NUR_Shader* shader);

// By name; null when there is none.
NUR_Function* findFunction(const NUR_Shader* shader, const char* name);
NUR_Symbol* findSymbol(NUR_Shader* shader, const char* name);
