constant float weights[9] = {1, 2, 1, 2, 4, 2, 1, 2, 1};

kernel __attribute__((reqd_work_group_size(8, 8, 1)))
void convolve(global const uchar* image, global uchar* result, int width, int height) {
    const int x = get_global_id(0), y = get_global_id(1);
    float sum = 0;
    for (int dy = -1; dy <= 1; dy++) {
        for (int dx = -1; dx <= 1; dx++) {
            const int column = clamp(x + dx, 0, width - 1), row = clamp(y + dy, 0, height - 1);
            sum += weights[(dy + 1) * 3 + dx + 1] * image[row * width + column];
        }
    }
    result[y * width + x] = (uchar)(sum / 16);
}
