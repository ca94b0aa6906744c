/* Has the front end and the shader compiler check their programs after every step, in whatever program this is part of.
   The library looks for it, too, so it must be visible. */
__attribute__((visibility("default"))) const char vtc_check_every_step = 1;
