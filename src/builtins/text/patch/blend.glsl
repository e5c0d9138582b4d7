// Blending as OpenGL has it, for render targets that the chip cannot blend. Equations and factors
// come as the numbers that OpenGL gives them, in floats, for the chip may have no integers; nor
// is there a bool but in an `if`.
// What //@ and $ mean is said in builtins/library/template.h.
//@include glsl/header.glsl

// "One minus" a factor has the number behind that of the factor. These are the odd numbers, but the
// even ones from 32769 on.
vec4 _kex_blendFactor(float number, vec4 source, vec4 target, vec4 constant) {
    float isInverse = 2.0 * fract(0.5 * (number + step(32769.0, number)));
    float factor = number - isInverse;
    vec4 value = vec4(0.0);                                                       // ZERO
    if (factor == 768.0) value = source;                                          // SRC_COLOR
    if (factor == 770.0) value = source.aaaa;                                     // SRC_ALPHA
    if (factor == 772.0) value = target.aaaa;                                     // DST_ALPHA
    if (factor == 774.0) value = target;                                          // DST_COLOR
    if (factor == 776.0) value = vec4(vec3(min(source.a, 1.0 - target.a)), 1.0);  // SRC_ALPHA_SATURATE
    if (factor == 32769.0) value = constant;                                      // CONSTANT_COLOR
    if (factor == 32771.0) value = constant.aaaa;                                 // CONSTANT_ALPHA
    if (isInverse != 0.0) value = 1.0 - value;
    return value;
}

vec4 _do_blendFunc(float equation, vec2 factors, vec4 source, vec4 target, vec4 constant) {
    if (equation == 32775.0) return min(source, target);  // MIN
    if (equation == 32776.0) return max(source, target);  // MAX
    vec4 fromSource = source * _kex_blendFactor(factors.x, source, target, constant);
    vec4 fromTarget = target * _kex_blendFactor(factors.y, source, target, constant);
    if (equation == 32778.0) return fromSource - fromTarget;  // FUNC_SUBTRACT
    if (equation == 32779.0) return fromTarget - fromSource;  // FUNC_REVERSE_SUBTRACT
    return fromSource + fromTarget;
}

// equations: of the colour, of alpha. factors: source and target of the colour, and of alpha.
vec4 _blend_func(vec4 source, highp sampler2D renderTarget, float width, float height,
                 vec4 equations, vec4 factors, vec4 constant, vec4 position, float yInvert) {
    vec2 place = position.xy / vec2(width, height);
    if (yInvert != 0.0) place.y = 1.0 - place.y;
    vec4 target = texture(renderTarget, place);
    return vec4(_do_blendFunc(equations.x, factors.xy, source, target, constant).rgb,
                _do_blendFunc(equations.y, factors.zw, source, target, constant).a);
}

void main() {}
