#version 450
layout(location = 0) in vec4 a;
layout(location = 0) out vec4 color;
layout(set = 0, binding = 0) uniform sampler2D image;

void main() {
    vec3 turned = cos(a.x) * a.yzw + sin(a.x) * a.zwy;
    color = vec4(texture(image, turned.xy).rgb * cos(a.x) * sin(a.x), 1.0);
}
