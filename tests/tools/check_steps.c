/* Has the shader compiler check its graph after every step, in whatever program this is part of. */
const char vtc_check_every_step = 1;
