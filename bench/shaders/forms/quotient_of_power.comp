#version 450
layout(binding = 0) buffer Words { uint words[]; };

void main() {
    uint i = gl_LocalInvocationIndex;
    words[i] = words[i] / 8u + words[i] % 16u + words[i] * 5u;
}
