#version 450
layout(location = 0) in vec4 a;
layout(location = 0) out vec4 color;

float box(vec3 p, float r) {
    vec3 q = abs(p) - r;
    return length(max(q, 0.0)) + min(max(q.x, max(q.y, q.z)), 0.0);
}

float map(vec3 p) {
    float d = box(p, 1.0);
    d = min(d, box(p.yzx - 1.5, 0.1));
    d = min(d, box(p.yzx - 2.5, 0.2));
    d = min(d, box(p.yzx - 3.5, 0.3));
    d = min(d, box(p.yzx - 4.5, 0.4));
    d = min(d, box(p.yzx - 5.5, 0.5));
    d = min(d, box(p.yzx - 6.5, 0.6));
    d = min(d, box(p.yzx - 7.5, 0.7));
    d = min(d, box(p.yzx - 8.5, 0.8));
    d = min(d, box(p.yzx - 9.5, 0.9));
    d = min(d, box(p.yzx - 10.5, 0.10));
    d = min(d, box(p.yzx - 11.5, 0.11));
    d = min(d, box(p.yzx - 12.5, 0.12));
    d = min(d, box(p.yzx - 13.5, 0.13));
    d = min(d, box(p.yzx - 14.5, 0.14));
    d = min(d, box(p.yzx - 15.5, 0.15));
    d = min(d, box(p.yzx - 16.5, 0.16));
    d = min(d, box(p.yzx - 17.5, 0.17));
    d = min(d, box(p.yzx - 18.5, 0.18));
    d = min(d, box(p.yzx - 19.5, 0.19));
    return d;
}

vec3 normal(vec3 p) {
    vec2 e = vec2(0.01, 0.0);
    return normalize(vec3(map(p + e.xyy) - map(p - e.xyy), map(p + e.yxy) - map(p - e.yxy), map(p + e.yyx) - map(p - e.yyx)));
}

float march(vec3 o, vec3 d) {
    float t = 0.0;
    for (int i = 0; i < 64; ++i) t += map(o + d * t);
    return t;
}

vec3 render(vec3 d) {
    float t = march(vec3(0.0), d);
    vec3 n = normal(d * t);
    return n * march(d * t, n);
}

void mainImage(out vec4 c, vec2 p) { c = vec4(render(vec3(p, 1.0)), 1.0); }

void main() { mainImage(color, a.xy); }
