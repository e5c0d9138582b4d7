#version 450
layout(set = 0, binding = 1) uniform sampler2D sheet;
layout(location = 0) in vec2 uv;
layout(location = 0) out vec4 color;

void main() {
    color = texture(sheet, uv);
    if (color.a == 0.0) discard;
}
