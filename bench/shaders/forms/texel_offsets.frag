#version 450
layout(location = 0) in vec4 a;
layout(location = 0) out vec4 color;
layout(set = 0, binding = 0) uniform sampler2D image;
layout(push_constant) uniform Image { vec2 size; };

void main() {
    vec2 d = 1.0 / size;
    color = texture(image, a.xy + vec2(0.0, d.y)) + texture(image, a.xy + vec2(0.0, -d.y)) +
            texture(image, a.xy + vec2(d.x, 0.0)) + texture(image, a.xy + vec2(-d.x, 0.0));
}
