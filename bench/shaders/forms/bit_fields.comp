#version 450
layout(binding = 0) buffer Words { uint words[]; };

void main() {
    uint word = words[gl_LocalInvocationIndex];
    uint red = word >> 11 & 31u, green = word >> 5 & 63u, blue = word & 31u;
    words[gl_LocalInvocationIndex] = red << 3 | green << 10 | blue << 19;
}
