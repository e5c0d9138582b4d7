#version 450
layout(location = 0) in vec4 a;
layout(location = 1) in vec4 b;
layout(location = 0) out vec4 color;

struct Light { vec3 direction; float power; vec3 tint; };
Light turned(Light light) {
    light.direction = light.direction.zyx;
    return light;
}
void main() {
    Light light = turned(Light(a.xyz, b.w, b.xyz));
    color = vec4(light.tint * (light.power * light.direction.x), 1.0);
}
