#version 450
layout(set = 0, binding = 0) uniform Fractal { vec2 center; float zoom; int iterations; vec3 phase; };
layout(location = 0) in vec2 uv;
layout(location = 0) out vec4 color;

void main() {
    vec2 c = center + (uv - 0.5) * zoom;
    vec2 z = vec2(0.0);
    int i;
    for (i = 0; i < iterations; i++) {
        z = vec2(z.x * z.x - z.y * z.y, 2.0 * z.x * z.y) + c;
        if (dot(z, z) > 16.0) break;
    }
    if (i == iterations) {
        color = vec4(0.0, 0.0, 0.0, 1.0);
    } else {
        float shade = float(i) / float(iterations);
        color = vec4(0.5 + 0.5 * cos(6.28318 * (shade + phase)), 1.0);
    }
}
