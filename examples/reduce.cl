// Each work group adds up its part of the numbers.
kernel void reduce(global const float* numbers, global float* sums, local float* part) {
    const size_t own = get_local_id(0);
    part[own] = numbers[get_global_id(0)];
    for (uint step = get_local_size(0) / 2; step > 0; step /= 2) {
        barrier(CLK_LOCAL_MEM_FENCE);
        if (own < step) part[own] += part[own + step];
    }
    if (own == 0) sums[get_group_id(0)] = part[0];
}
