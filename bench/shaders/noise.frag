#version 450
layout(set = 0, binding = 0) uniform Clouds { vec2 wind; float time; float coverage; vec3 skyColor; int octaves; };
layout(location = 0) in vec2 uv;
layout(location = 0) out vec4 color;

float random(ivec2 cell) {
    uint h = uint(cell.x) * 374761393u + uint(cell.y) * 668265263u;
    h = (h ^ (h >> 13)) * 1274126177u;
    return float((h ^ (h >> 16)) & 0xffffu) / 65535.0;
}

float valueNoise(vec2 p) {
    ivec2 cell = ivec2(floor(p));
    vec2 f = fract(p);
    vec2 s = f * f * (3.0 - 2.0 * f);
    return mix(mix(random(cell), random(cell + ivec2(1, 0)), s.x),
               mix(random(cell + ivec2(0, 1)), random(cell + ivec2(1, 1)), s.x), s.y);
}

void main() {
    vec2 p = uv * 4.0 + wind * time;
    float sum = 0.0, amplitude = 0.5;
    for (int i = 0; i < octaves; i++) {
        sum += amplitude * valueNoise(p);
        p = mat2(1.6, 1.2, -1.2, 1.6) * p;
        amplitude *= 0.5;
    }
    float cloud = smoothstep(1.0 - coverage, 1.0, sum);
    color = vec4(mix(skyColor, vec3(1.0), cloud), 1.0);
}
