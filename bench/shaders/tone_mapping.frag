#version 450
layout(set = 0, binding = 0) uniform sampler2D scene;
layout(set = 0, binding = 1) uniform sampler2D bloom;
layout(set = 0, binding = 2) uniform Grading { float exposure; float bloomStrength; float saturation; float vignette; vec3 tint; };
layout(location = 0) in vec2 uv;
layout(location = 0) out vec4 color;

vec3 filmic(vec3 x) {
    return clamp((x * (2.51 * x + 0.03)) / (x * (2.43 * x + 0.59) + 0.14), 0.0, 1.0);
}
vec3 toSrgb(vec3 c) {
    vec3 low = c * 12.92;
    vec3 high = 1.055 * pow(c, vec3(1.0 / 2.4)) - 0.055;
    return mix(high, low, lessThanEqual(c, vec3(0.0031308)));
}

void main() {
    vec3 hdr = abs(texture(scene, uv).rgb) + bloomStrength * abs(texture(bloom, uv).rgb);
    vec2 fromCenter = uv - 0.5;
    hdr *= exposure * (1.0 - vignette * dot(fromCenter, fromCenter));
    float luminance = dot(hdr, vec3(0.2126, 0.7152, 0.0722));
    hdr = mix(vec3(luminance), hdr, saturation) * tint;
    color = vec4(toSrgb(filmic(max(hdr, 0.0))), 1.0);
}
