kernel __attribute__((reqd_work_group_size(64, 1, 1)))
void sum(global const float* values, global float* sums, int count, local float* partial) {
    const int own = get_local_id(0), size = get_local_size(0);
    float total = 0;
    for (int i = get_global_id(0); i < count; i += get_global_size(0)) total += values[i];
    partial[own] = total;
    for (int stride = size / 2; stride > 0; stride /= 2) {
        barrier(CLK_LOCAL_MEM_FENCE);
        if (own < stride) partial[own] += partial[own + stride];
    }
    if (own == 0) sums[get_group_id(0)] = partial[0];
}
