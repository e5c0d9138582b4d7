// One shader with a bit of everything, for tests of what must treat every part of a shader right:
// dumps, copies, files.
#pragma once

// Holds the text of one fragment shader in which structs, inputs, outputs, globals, uniforms,
// blocks, images, a called function, branches and a phi stand together. Its parts depend on one
// another: `main` hands `color` and `t` to `@shade` with PARM before CALL. `JMPC.gt` goes to
// `right`, or the next JMP goes to `left`. Both paths meet at `end`, where SPV_PHI names the two
// labels again, so a renamed label or symbol must change wherever it is used.
inline constexpr char kRichShader[] = R"(VK:fragment
early_fragment_test

struct Light {
    vec4 position;
    float[3] weights;
    mat4 layout(row_major) transform;
}
struct Pair {
    struct Light inner;
    int count;
}

vec4 in layout(location=0) color;
vec2 in flat centroid layout(location=1 component=2) place;
vec4 out layout(location=0) result;
vec4 global t;
vec4 global u;
uint anyp global i;
mat4 global m;
struct Pair[2] global pairs;
vec4 uniform tint = vec4(1.0, 0.5, 0.0, 1.0);
float[2] uniform steps = {float(0.25), float(-2.0)};
struct Light[2] uniform layout(std140 set=0 binding=1) lights;
struct Light buffer layout(std430 set=0 binding=2) store;
struct Light push_constant pushed;
sampler2D[4] uniform layout(set=1 binding=0) tex;
image_2d uniform layout(set=1 binding=1 image_format=1f) picture;

function @shade(void)(vec4 inparm v, vec4 outparm r) {
    float local s;
    MOV     s, v.w.neg
    MUL     r, v, s.x
    RET
}
function @main(void)() {
    LABEL   start:
    MOV     i.anyp, 3u
    PARM    @shade, [color, t]
    CALL    @shade
    JMPC.gt right, color.x, 0.5
    JMP     left
    LABEL   left:
    TEXLD   t, tex[2], place, [bias, 1.5] [offset, ivec2(1, -1)]
    JMP     end
    LABEL   right:
    INTRINSIC t, mix, [t, u, color.w]
    JMP     end
    LABEL   end:
    SPV_PHI u, {[t, left], [t.abs.neg, right]}
    LOAD    m, lights[1]{matrix 16 row_major}, 64u
    ADD     u.sat.xy, tint.rtz.yx, m[i.x].zw
    IMG_QUERY ivec2 u, picture, SIZE
    KILL.lz u.x
    MOV     result, u
    RET
}
)";
