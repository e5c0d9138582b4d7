#version 310 es
precision highp float;
uniform sampler2D image;
uniform vec2 size;
uniform float gain;
in vec2 uv;
out vec4 color;

void main() {
    color = texture(image, uv + 1.0 / size) * (gain * gain + 0.5);
}
