#version 450
layout(location = 0) in vec4 a;
layout(location = 0) out vec4 color;
layout(set = 0, binding = 0) uniform U { vec4 u; };

float map(vec3 p) {
    float d = 1e9;
    d = min(d, length(p - vec3(0.0, 0.0, 1.0)) - 0.5);
    d = min(d, length(p - vec3(1.0, 2.0, 1.0)) - 1.5);
    d = min(d, length(p - vec3(2.0, 4.0, 1.0)) - 2.5);
    d = min(d, length(p - vec3(3.0, 6.0, 1.0)) - 3.5);
    d = min(d, length(p - vec3(4.0, 8.0, 1.0)) - 4.5);
    d = min(d, length(p - vec3(5.0, 10.0, 1.0)) - 5.5);
    d = min(d, length(p - vec3(6.0, 12.0, 1.0)) - 6.5);
    d = min(d, length(p - vec3(7.0, 14.0, 1.0)) - 7.5);
    d = min(d, length(p - vec3(8.0, 16.0, 1.0)) - 8.5);
    d = min(d, length(p - vec3(9.0, 18.0, 1.0)) - 9.5);
    d = min(d, length(p - vec3(10.0, 20.0, 1.0)) - 10.5);
    d = min(d, length(p - vec3(11.0, 22.0, 1.0)) - 11.5);
    d = min(d, length(p - vec3(12.0, 24.0, 1.0)) - 12.5);
    d = min(d, length(p - vec3(13.0, 26.0, 1.0)) - 13.5);
    d = min(d, length(p - vec3(14.0, 28.0, 1.0)) - 14.5);
    d = min(d, length(p - vec3(15.0, 30.0, 1.0)) - 15.5);
    d = min(d, length(p - vec3(16.0, 32.0, 1.0)) - 16.5);
    d = min(d, length(p - vec3(17.0, 34.0, 1.0)) - 17.5);
    d = min(d, length(p - vec3(18.0, 36.0, 1.0)) - 18.5);
    d = min(d, length(p - vec3(19.0, 38.0, 1.0)) - 19.5);
    return d;
}

float g(vec3 p) { return map(p) + p.x; }

void main() {
    vec3 p = a.xyz;
    p += g(p * 0.5) * u.xyz;
    p += g(p * 1.5) * u.xyz;
    p += g(p * 2.5) * u.xyz;
    p += g(p * 3.5) * u.xyz;
    color = vec4(p, 1.0);
}
