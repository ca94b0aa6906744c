kernel void halve(global const int* x, global int* y) {
  size_t i = get_global_id(0);
  if (x[i] > 0) y[i] = x[i] / 2;
}
