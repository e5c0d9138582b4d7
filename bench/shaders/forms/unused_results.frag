#version 450
layout(location = 0) in vec4 a;
layout(location = 1) in vec4 b;
layout(location = 0) out vec4 color;

uniform layout(binding = 0) sampler2D map;
vec4 light(vec2 at, out float shade) {
    vec4 texel = texture(map, at);
    shade = pow(texel.w, 5.0);
    return texel;
}
void main() {
    float shade;
    color = vec4(light(a.xy, shade).xyz, 1.0);
}
