// Fragment shaders as mobile applications write them, on a chip that runs two threads at a time.
// Through each door they do what the evaluator makes of their text with 32 bits.
#include <gtest/gtest.h>

#include "bed/option_word.h"
#include "bed/program/linked.h"
#include "conform/door.h"
#include "frontend/legacy_run.h"

using frontend::Source;
using frontend::Stage;

namespace {

// For the two tests that set halves against 32-bit floats: a half keeps 11 significant bits, so
// from 1 to 2 its neighbours lie about 0.001 apart, and sin, pow or normalize widen that further.
constexpr Tolerance kTolerance = {0.1f, 0.02f};
constexpr uint32_t kAlways = 3;  // of ztOPTION_DUAL16_MODE

// The outputs meet the inputs of kDeclarations by location and type, so a change to one has to be
// made in both. Precision may differ between the stages: all four are high here, while normal,
// coord and choice arrive as medium. Integers cannot be interpolated, hence the flat on choice on
// both sides.
const char kVertex[] = R"(#version 310 es
precision highp float;
layout(location = 0) in vec4 place;
layout(location = 1) in vec4 second;
layout(location = 0) out vec3 normal;
layout(location = 1) out vec2 coord;
layout(location = 2) out vec4 position;
layout(location = 3) flat out ivec2 choice;
void main() {
    gl_Position = place;
    normal = second.xyz;
    coord = place.xy * 0.5;
    position = place * 4.0 + second;
    choice = ivec2(place.zw);
})";

// The two precision lines make each unqualified float, int and uint of a fragment medium, so a
// fragment has to write highp where it needs 32 bits. GLSL wants #version before all else, so this
// text comes first and sourcesOf appends to it.
const char kHead[] = R"(#version 310 es
precision mediump float;
precision mediump int;
layout(location = 0) out vec4 color;
)";
// Each is declared where the text names it.
const std::pair<const char*, const char*> kDeclarations[] = {
    {"normal", "layout(location = 0) in vec3 normal;\n"},
    {"coord", "layout(location = 1) in vec2 coord;\n"},
    {"position", "layout(location = 2) in highp vec4 position;\n"},
    {"choice", "layout(location = 3) flat in ivec2 choice;\n"},
    {"picture", "uniform lowp sampler2D picture;\n"},
    {"tint", "uniform vec4 tint;\n"},
    {"eye", "uniform highp vec4 eye;\n"},
};

// An entry has no #version, default precision or output, and none of the seven names of
// kDeclarations, as sourcesOf puts those before it. It may add globals of its own, but not under
// one of the seven names, which would then be declared twice. Two tests loop over the whole list,
// so a new entry has to compile for Vulkan and link at all three legacy levels. What needs 32 bits
// must say highp: 100000 * (choice.y & 3) reaches 300000, where a signed number of 16 bits ends at
// 32767.
const char* const kFragments[] = {
    // Lights in an array of structs, through a loop.
    R"(struct Light { highp vec3 place; lowp vec3 shade; float reach; int kind; };
    uniform Light lights[3];
    void main() {
        vec3 sum = vec3(0.1);
        for (int i = 0; i < 3; i++) {
            highp vec3 way = lights[i].place - position.xyz;
            highp float far = length(way);
            vec3 n = normalize(normal + vec3(0.0, 0.0, 0.5));
            float lit = max(dot(n, way / (far + 1.0)), 0.0);
            if ((lights[i].kind & 1) == 0) lit = min(lit, lights[i].reach);
            sum += lights[i].shade * lit;
        }
        color = vec4(sum, tint.a);
    })",
    // Texture lookups at coordinates of each precision.
    R"(uniform lowp sampler2D layers[2];
    void main() {
        lowp vec4 base = texture(picture, vec2(0.25, 0.5));
        mediump vec4 a = textureLod(layers[0], vec2(0.5, 0.5), 0.0);
        highp vec4 b = textureLod(layers[1], vec2(0.75, 0.25), 1.0);
        color = base * tint + a - b;
        if (base.a < -100.0) discard;
    })",
    // Functions of mixed parameters that write them.
    R"(void split(highp float x, out mediump float whole, out highp float part) {
        highp float f = floor(x);
        whole = f;
        part = x - f;
    }
    void turn(inout mediump vec2 v, mediump int times) {
        for (mediump int i = 0; i < times; ++i) v = vec2(-v.y, v.x);
    }
    highp vec2 both(mediump vec2 a, lowp vec2 b) { return a + b; }
    void main() {
        float whole; highp float part;
        split(position.x * 0.25 + 0.125, whole, part);
        vec2 v = normal.xy;
        turn(v, (choice.x & 3) + 1);
        highp float whole2; mediump float part2;
        split(2.625, whole2, part2);
        color = vec4(whole, v, whole2 + part2) + both(v, tint.xy).xyxy;
    })",
    // Structs and arrays of mixed members, indexed at run time.
    R"(struct Inner { highp float h; mediump float m; };
    struct Outer { mediump vec2 v[2]; Inner inner[2]; mediump int n; highp int k; };
    void main() {
        Outer o;
        o.v[0] = normal.xy; o.v[1] = tint.zw;
        o.inner[0] = Inner(position.x, normal.z);
        o.inner[1] = Inner(normal.y, position.y);
        o.n = choice.x & 1; o.k = 100000 * (choice.y & 3);
        Outer p = o;
        p.inner[o.n].m += 1.0;
        p.v[o.n ^ 1].y = p.inner[o.n].h;
        int pick = p.k == 100000 ? 1 : 0;
        color = vec4(p.v[pick], p.inner[pick].m, float(p.k / 100000));
    })",
    // Places on the screen, which medium precision does not hold.
    R"(void main() {
        highp vec2 at = gl_FragCoord.xy * 0.25;
        mediump vec2 cell = fract(at);
        int x = int(gl_FragCoord.x) & 7;
        float shade = (cell.x > 0.4) == (cell.y > 0.4) ? 1.0 : 0.25;
        color = vec4(shade, cell, float(x));
        if (gl_FragCoord.y < -5000.0) discard;
    })",
    // Depth, and a discard that depends on both precisions.
    R"(void main() {
        float a = clamp(tint.x, 0.0, 1.0);
        if (a < 0.5 && position.x < eye.x) discard;
        gl_FragDepth = a * 0.5 + 0.25;
        color = gl_FrontFacing ? tint : vec4(gl_PointCoord, tint.xy);
    })",
    // Such structs without a high member.
    R"(struct Part { float f; int n; vec2 v; };
    void main() {
        Part parts[3];
        for (int i = 0; i < 3; ++i) parts[i] = Part(normal[i], i + choice.x % 4, coord * float(i));
        int which = choice.y & 1;
        parts[which].n ^= 5;
        parts[1].n &= 7;
        parts[which + 1].f += 0.5;
        color = vec4(parts[which].f, float(parts[which].n), parts[which + 1].v + float(parts[2].n));
    })",
    // Integers of both signs, whose halves have other limits.
    R"(uniform ivec4 small; uniform uint mask;
    void main() {
        ivec4 s = small & 63;
        s = s - 32;
        mediump uint u = mask & 255u;
        mediump int q = s.x / (abs(s.y) + 1), r = abs(s.z) % 7;
        highp int wide = s.x * 4000;
        s.w = s.w < 0 ? s.w >> 1 : s.w << 2;
        uint bits = (u << 3) ^ (u >> 2);
        bool less = s.x < s.y, above = u > 100u;
        color = vec4(float(q + r), float(wide / 4000), float(s.w), less != above ? 1.0 : 0.0);
        color.x += float(bits & 15u) + float(min(s.x, -3)) + float(max(u, 7u) >> 4);
    })",
    R"(uniform bool isFirst; uniform uint first; uniform uint second;
    void main() {
        uint picked = isFirst ? first : second;
        color = vec4(float(picked & 255u) / 255.0);
    })",
    // A switch, and loops that end early.
    R"(void main() {
        vec4 sum = vec4(0);
        for (int i = 0; i < 6; ++i) {
            if (i == (choice.x & 7)) continue;
            if (i > (choice.y & 3) + 2) break;
            switch (i & 3) {
                case 0: sum.x += tint.x; break;
                case 1: sum.y += normal.y;
                case 2: sum.z += 0.5; break;
                default: sum.w -= float(i);
            }
        }
        color = sum;
    })",
    // Matrices, and products of both precisions.
    R"(uniform mat3 turn; uniform highp mat4 view;
    void main() {
        mediump mat3 m = transpose(turn);
        highp vec4 p = view * vec4(normal, 1.0);
        vec3 n = m * normal;
        mat2 small = mat2(m) * 0.5;
        small[choice.x & 1] += 1.0;
        color = vec4(n.xy + small * coord, p.z * 0.25, turn[choice.y & 1][2]);
    })",
    // Bits of floats, and conversions, which need all of their bits.
    R"(void main() {
        mediump vec2 back = uintBitsToFloat(floatBitsToUint(normal.xy));
        highp int bits = floatBitsToInt(position.x);
        highp float again = intBitsToFloat(bits);
        mediump float exponent = float((floatBitsToUint(tint.y) >> 23u) & 255u);
        color = vec4(back, again, exponent * 0.0625);
    })",
    // Derivatives of both.
    R"(void main() {
        highp vec2 d = dFdx(position.xy);
        mediump vec2 e = dFdy(normal.xy);
        float w = fwidth(tint.x);
        color = vec4(d * 0.5 + e, w, 1.0);
    })",
    // Noise as it is written everywhere, and what it is compared with.
    R"(highp float noise(highp vec2 p) { return fract(sin(dot(p, vec2(0.5, 0.25))) * 4.0); }
    void main() {
        mediump float n = noise(position.xy);
        bvec3 which = greaterThan(normal, vec3(0.0));
        vec3 c = mix(tint.rgb, normal, which);
        color = vec4(all(which) ? c : c.zyx, any(not(which)) ? 1.0 : 0.0) * step(-1.0, n);
        color.a += smoothstep(-2.0, 2.0, normal.x) + sign(tint.y) + pow(abs(tint.z) + 1.0, 0.5);
    })",
    // Those that the older generators run two at a time have no integers.
    R"(void main() {
        vec3 n = normalize(normal + vec3(0.0, 0.0, 0.5));
        vec3 l = normalize(tint.xyz + vec3(0.25));
        float diffuse = max(dot(n, l), 0.0);
        float shine = pow(max(2.0 * dot(n, l) * n.z - l.z, 0.0), 4.0);
        vec4 base = texture(picture, vec2(0.5, 0.25));
        color = vec4(base.rgb * diffuse + shine, base.a);
    })",
    R"(void main() {
        vec4 base = tint;
        if (base.a < 0.25) discard;
        vec2 v = coord;
        if (v.x > v.y) v = v.yx; else v *= 0.5;
        float shade = v.x < 0.0 ? -v.x : v.y;
        color = mix(base, vec4(v, shade, 1.0), step(0.5, fract(tint.x)));
    })",
    R"(uniform float weights[3];
    void main() {
        vec2 sum = vec2(0.0);
        for (float i = 0.0; i < 3.0; i += 1.0) sum += normal.xy * i;
        mat2 turn = mat2(0.5, 0.25, -0.25, 0.5);
        vec2 v = turn * sum + weights[0] * weights[2];
        bool isIn = all(lessThan(abs(v), vec2(2.0))) || weights[1] > 0.0;
        color = vec4(v, isIn ? 1.0 : 0.0, gl_FrontFacing ? 0.25 : 0.75);
    })",
    R"(void main() {
        vec3 a = clamp(normal, -1.0, 1.0);
        vec3 b = sqrt(abs(a)) + exp2(a) + sin(a) * cos(a.yzx);
        b += floor(a * 2.0) + ceil(a) + sign(a) + inversesqrt(abs(a) + 1.0) + log2(abs(a) + 2.0);
        color = vec4(cross(a, b), length(b)) + vec4(dFdx(tint.x));
        color.xy += mod(abs(coord) + 0.125, 8.0);
    })",
    R"(void split(vec4 v, out vec2 low, inout float high) { low = v.xy; high += v.w; }
    vec4 chosen(bool first) { if (first) return tint; return vec4(normal, 1.0); }
    void main() {
        vec2 low; float high = coord.y;
        split(chosen(coord.x > 0.0), low, high);
        gl_FragDepth = clamp(high, 0.0, 1.0);
        color = vec4(low, high, coord.x != coord.y);
    })",
    // What a block holds.
    R"(layout(std140) uniform Material { lowp vec4 diffuse; highp float depth; mediump int mode;
        mediump float weights[4]; highp ivec2 big; } material;
    void main() {
        mediump float sum = 0.0;
        for (int i = 0; i < 4; i++) sum += material.weights[i] * 0.25;
        highp ivec2 big = material.big;
        bool same = big.x == big.y;
        color = material.diffuse + vec4(sum, material.depth, same ? 1.0 : 0.0,
                                        float(material.mode & 3));
    })",
    // Constants for which a half has no room, compared with halves and picked for a float.
    R"(void main() {
        vec2 level = floor(coord * 4.0);
        highp vec2 far = mix(position.xy, vec2(100000.0), notEqual(level, vec2(100000.0)));
        color = vec4(far * 0.00001, level);
    })",
};

std::vector<Source> sourcesOf(const std::string& fragment) {
    std::string head = kHead;
    // The search is for bare letters and heeds their case: normalize alone would bring in normal,
    // but gl_FragCoord does not bring in coord. Leaving out what is not named keeps the integer
    // and highp inputs away from shaders of medium floats, which the legacy test needs to find
    // some that run two at a time.
    for (const auto& [name, declaration] : kDeclarations)
        if (fragment.find(name) != fragment.npos) head += declaration;
    return {{Stage::Vertex, kVertex}, {Stage::Fragment, head + fragment}};
}

// The Vulkan and OpenGL tests pass the result on in their setup. The legacy test drops it, and so
// relies on what useChip and setChipFeature do beyond the returned value.
TZC_HW_CONFIG dual16Chip(bool hasNarrowInputs) {
    TZC_HW_CONFIG chip = useChip("full");
    setChipFeature(chip, TZC_HW_DUAL16, true);
    // Set for false as well, so that the answer comes from the argument and not from what the chip
    // named "full" brings along.
    setChipFeature(chip, TZC_HW_DUAL16_NARROW_IO, hasNarrowInputs);
    return chip;
}

TEST(MediumPrecision, ThroughTheDoorOfVulkan) {
    frontend::legacy::installCompilers();
    // Both have names so that they live to the end of the test; a temporary would be destroyed
    // with its own statement, before the first shader is compiled.
    const OptionWord given(ztOPTION_DUAL16_GIVEN, 1), mode(ztOPTION_DUAL16_MODE, kAlways);
    for (const char* text : kFragments) {
        for (const bool hasNarrowInputs : {false, true}) {
            const CompileSetup setup = {.chip = dual16Chip(hasNarrowInputs),
                                        .runs = 6,
                                        .tolerance = kTolerance,
                                        .driverOptions = frontend::kDriverOptions};
            // Compiled anew for each kind of input, so the second pass does not start from a
            // program that the first has already been through.
            frontend::Program program(frontend::compileGlsl(sourcesOf(text)));
            const LinkedProgram linked(conform::shadersOfEs(program, setup.chip), setup);
            // Both texts are empty on success, so the joined text fails the check if either has
            // something to say, and shows it. EXPECT lets the remaining shaders run after a
            // failure.
            EXPECT_EQ(linked.complaint + linked.difference(), "") << text << linked.listing();
            // Without this, a shader compiled for 32 bits throughout would pass the comparison
            // above and try nothing of 16 bits.
            EXPECT_TRUE(linked.states.hints.dual16Hint) << text;
        }
    }
}

// Desktop OpenGL accepts precision qualifiers but gives them no effect. So the integers have to
// keep 32 bits here, although kHead makes them medium and the chip has the dual16 feature.
TEST(MediumPrecision, MeansNothingInOpenGl) {
    // As & binds tighter than |, each factor is an odd number from 1 to 255, and the products run
    // from 70001 to 17850255, too large for 16 bits even at the least. A size of 2 gives the
    // factor 3 and the product 210003: divided by 1000 that is 210, with the remainder 3. Cut to
    // 16 bits it would be 13395, which gives 13 and 395, so either channel shows the loss.
    const std::string text = R"(uniform uvec2 sizes;
    void main() {
        uvec2 large = (sizes & 0xffu | 1u) * 70001u;
        color = vec4(large.x / 1000u, large.y % 1000u, 0, 1);
    })";
    const CompileSetup setup = {.chip = dual16Chip(false), .runs = 6};
    frontend::Program program(frontend::compileGlsl(sourcesOf(text)));
    // The client is named here, where the Vulkan test leaves that argument out. The option words
    // which that test sets are not set here either.
    const LinkedProgram linked(conform::shadersOfEs(program, setup.chip, NUR_CLIENT_GL), setup);
    EXPECT_EQ(linked.complaint + linked.difference(), "") << linked.listing();
}

// The older generators run only those two at a time that have nothing but medium floats.
TEST(MediumPrecision, ThroughTheLegacyDoor) {
    constexpr uint32_t kWhereItFits = 2;
    uint32_t counts[3] = {};
    for (const char* text : kFragments) {
        for (const uint32_t level : {0, 1, 2}) {
            dual16Chip(false);
            // Made inside the loop because the mode follows the level: 3 at level 2, but 2 at
            // levels 0 and 1. Locals go in reverse order, so both outlive the programs of their
            // pass.
            const OptionWord given(ztOPTION_DUAL16_GIVEN, 1),
                mode(ztOPTION_DUAL16_MODE, level == 2 ? kAlways : kWhereItFits);
            const uint32_t flags = useLevel(level) & ~ztLINK_POSITION_PROLOGUE;
            // Both get the same texts, but only the second is linked; the first stays as it was
            // read and is what difference measures the other against.
            LegacyProgram sources, linked;
            addGlsl(sources, sourcesOf(text));
            addGlsl(linked, sourcesOf(text));
            // ASSERT leaves the whole test, since a failed link gives nothing to compare; the
            // remaining shaders and the counts at the end are then skipped.
            ASSERT_EQ(linked.link(flags), ztSTATUS_OK) << "level " << level << text;
            EXPECT_EQ(difference(sources, linked, {.runs = 6, .tolerance = kTolerance}), "")
                << "level " << level << text << linked.listing();
            // The hint is added up and not demanded of each shader as in the Vulkan test, because
            // the list also has shaders with integers and highp values, which these generators do
            // not run two at a time.
            counts[level] += linked.state.hints->dual16Hint;
        }
    }
    // At least one shader has to have the hint at each level, or the comparisons there would have
    // covered nothing that runs two at a time.
    for (const uint32_t level : {0, 1, 2}) EXPECT_GT(counts[level], 0u) << "level " << level;
}

}  // namespace
