#version 450
layout(location = 0) in vec4 a;
layout(location = 1) in vec4 b;
layout(location = 0) out vec4 color;

uniform layout(binding = 0) sampler2D map;
void main() {
    vec4 texel = texture(map, a.xy);
    if (texel.w < 0.5) discard;
    color = texel * b;
}
