# Divisions of floats become calls of a function that is as inexact as a GPU's.
s/fdiv float ([^,]+), ([^,]+)(, !.*)?$/call float @inexact_division(float \1, float \2)/
$ a declare float @inexact_division(float, float)
