// The equations of KHR_blend_equation_advanced. Colours come and go premultiplied; each
// _kex_blend_* is the function f of the source and the target without their alpha.
// What //@ and $ mean is said in builtins/library/template.h.
//@include glsl/header.glsl

// BIT is the ztBLEND_* bit. A chip with advanced blending of its own has the equations of CHIP.
//@table equations  MODE            BIT    CHIP
//@                 multiply        1      1
//@                 overlay         2      1
//@                 darken          4      1
//@                 lighten         8      1
//@                 colordodge      16     0
//@                 colorburn       32     0
//@                 hardlight       64     1
//@                 softlight       128    0
//@                 difference      256    1
//@                 exclusion       512    1
//@                 hsl_hue         1024   0
//@                 hsl_saturation  2048   0
//@                 hsl_color       4096   0
//@                 hsl_luminosity  8192   0
//@                 screen          16384  1
//@end

vec3 _kex_blend_multiply(vec3 s, vec3 d) { return s * d; }
vec3 _kex_blend_screen(vec3 s, vec3 d) { return s + d - s * d; }
vec3 _kex_blend_darken(vec3 s, vec3 d) { return min(s, d); }
vec3 _kex_blend_lighten(vec3 s, vec3 d) { return max(s, d); }
vec3 _kex_blend_difference(vec3 s, vec3 d) { return abs(d - s); }
vec3 _kex_blend_exclusion(vec3 s, vec3 d) { return s + d - 2.0 * s * d; }

vec3 _kex_blend_hardlight(vec3 s, vec3 d) {
    return mix(1.0 - 2.0 * (1.0 - s) * (1.0 - d), 2.0 * s * d, lessThanEqual(s, vec3(0.5)));
}
vec3 _kex_blend_overlay(vec3 s, vec3 d) { return _kex_blend_hardlight(d, s); }

vec3 _kex_blend_colordodge(vec3 s, vec3 d) {
    vec3 dodged = mix(vec3(1.0), min(d / (1.0 - s), 1.0), lessThan(s, vec3(1.0)));
    return mix(dodged, vec3(0.0), lessThanEqual(d, vec3(0.0)));
}
vec3 _kex_blend_colorburn(vec3 s, vec3 d) { return 1.0 - _kex_blend_colordodge(1.0 - s, 1.0 - d); }

vec3 _kex_blend_softlight(vec3 s, vec3 d) {
    vec3 lift = mix(sqrt(d) - d, d * ((16.0 * d - 12.0) * d + 3.0), lessThanEqual(d, vec3(0.25)));
    return d + (2.0 * s - 1.0) * mix(lift, d * (1.0 - d), lessThanEqual(s, vec3(0.5)));
}

float _kex_blendLowest(vec3 c) { return min(min(c.r, c.g), c.b); }
float _kex_blendHighest(vec3 c) { return max(max(c.r, c.g), c.b); }
float _kex_blendLuminosity(vec3 c) { return dot(c, vec3(0.30, 0.59, 0.11)); }

// What then lies outside 0 to 1 is drawn towards the grey of that luminosity.
vec3 _kex_blendWithLuminosity(vec3 base, vec3 of) {
    float grey = _kex_blendLuminosity(of);
    vec3 color = base + (grey - _kex_blendLuminosity(base));
    float lowest = _kex_blendLowest(color);
    float highest = _kex_blendHighest(color);
    if (lowest < 0.0 && lowest < grey) color = grey + (color - grey) * grey / (grey - lowest);
    if (highest > 1.0 && highest > grey)
        color = grey + (color - grey) * (1.0 - grey) / (highest - grey);
    return color;
}

vec3 _kex_blendWithSaturation(vec3 base, vec3 of) {
    float lowest = _kex_blendLowest(base);
    float own = _kex_blendHighest(base) - lowest;
    if (own <= 0.0) return vec3(0.0);
    return (base - lowest) * (_kex_blendHighest(of) - _kex_blendLowest(of)) / own;
}

vec3 _kex_blend_hsl_hue(vec3 s, vec3 d) {
    return _kex_blendWithLuminosity(_kex_blendWithSaturation(s, d), d);
}
vec3 _kex_blend_hsl_saturation(vec3 s, vec3 d) {
    return _kex_blendWithLuminosity(_kex_blendWithSaturation(d, s), d);
}
vec3 _kex_blend_hsl_color(vec3 s, vec3 d) { return _kex_blendWithLuminosity(s, d); }
vec3 _kex_blend_hsl_luminosity(vec3 s, vec3 d) { return _kex_blendWithLuminosity(d, s); }

// Exactly 1 where a channel equals alpha, however the chip divides: dodge and burn jump there.
vec3 _kex_blendStraight(vec4 c) {
    return c.a == 0.0 ? vec3(0.0) : mix(c.rgb / c.a, vec3(1.0), equal(c.rgb, c.aaa));
}

// f counts where both cover the pixel, and each colour where it does alone.
vec4 _kex_blendOver(vec3 f, vec4 source, vec4 target) {
    vec3 parts = vec3(source.a * target.a, source.a * (1.0 - target.a), target.a * (1.0 - source.a));
    return vec4(f * parts.x + _kex_blendStraight(source) * parts.y +
                    _kex_blendStraight(target) * parts.z,
                parts.x + parts.y + parts.z);
}

// state: whether to blend, and the bit of the equation.
//@if $REDUCEDBLEND
#define KEX_PARAMETERS vec4 source, highp sampler2D renderTarget, ivec2 state
#define KEX_TARGET texelFetch(renderTarget, ivec2(gl_FragCoord.xy), 0)
//@else
#define KEX_PARAMETERS vec4 source, highp sampler2D renderTarget, float width, float height, ivec2 state
#define KEX_TARGET texture(renderTarget, gl_FragCoord.xy / vec2(width, height))
//@end

//@for equations
//@if $REDUCEDBLEND$CHIP != 11
vec4 _blend_equation_advanced_$MODE(KEX_PARAMETERS) {
    if (state.x == 0) return source;
    vec4 target = KEX_TARGET;
    vec3 f = _kex_blend_$MODE(_kex_blendStraight(source), _kex_blendStraight(target));
    return _kex_blendOver(f, source, target);
}
//@end
//@end

vec4 _blend_equation_advanced_all(KEX_PARAMETERS) {
    if (state.x == 0) return source;
    vec4 target = KEX_TARGET;
    vec3 s = _kex_blendStraight(source);
    vec3 d = _kex_blendStraight(target);
    vec3 f;
//@for equations
//@if $REDUCEDBLEND$CHIP != 11
    if (state.y == $BIT) f = _kex_blend_$MODE(s, d); else
//@end
//@end
    return source;
    return _kex_blendOver(f, source, target);
}

void main() {}
