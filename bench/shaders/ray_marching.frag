#version 450
layout(set = 0, binding = 0) uniform View { vec3 eye; float time; vec3 sun; float aspect; };
layout(location = 0) in vec2 uv;
layout(location = 0) out vec4 color;

float sphere(vec3 p, float r) { return length(p) - r; }
float box(vec3 p, vec3 size) {
    vec3 d = abs(p) - size;
    return length(max(d, 0.0)) + min(max(d.x, max(d.y, d.z)), 0.0);
}
float smoothMin(float a, float b, float k) {
    float h = clamp(0.5 + 0.5 * (b - a) / k, 0.0, 1.0);
    return mix(b, a, h) - k * h * (1.0 - h);
}
float scene(vec3 p) {
    float shape = smoothMin(sphere(p - vec3(0.0, 1.0, 0.0), 1.0), box(p, vec3(1.5, 0.25, 1.5)), 0.3);
    return min(shape, p.y + 0.5);
}
vec3 normalAt(vec3 p) {
    const vec2 e = vec2(0.01, 0.0);
    return normalize(vec3(scene(p + e.xyy) - scene(p - e.xyy), scene(p + e.yxy) - scene(p - e.yxy),
                          scene(p + e.yyx) - scene(p - e.yyx)));
}

void main() {
    vec3 direction = normalize(vec3((uv - 0.5) * vec2(aspect, 1.0), -1.5));
    float t = 0.0;
    bool hit = false;
    for (int i = 0; i < 64; i++) {
        float d = scene(eye + direction * t);
        if (d < 0.002) {
            hit = true;
            break;
        }
        t += d;
        if (t > 30.0) break;
    }
    vec3 sky = mix(vec3(0.7, 0.8, 0.9), vec3(0.3, 0.5, 0.9), clamp(direction.y, 0.0, 1.0));
    if (!hit) {
        color = vec4(sky, 1.0);
        return;
    }
    vec3 n = normalAt(eye + direction * t);
    float light = max(dot(n, normalize(sun)), 0.0) * 0.9 + 0.1;
    color = vec4(mix(vec3(0.8, 0.6, 0.4) * light, sky, clamp(t / 30.0, 0.0, 1.0)), 1.0);
}
