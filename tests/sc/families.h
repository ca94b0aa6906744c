// The GPU families by the names that the test tools take. The first one is family 1.
#pragma once

inline constexpr const char* kFamilies[] = {"deverel", "ilkmar", "jandrel", "orbeck", "pellow", "galvor1", "hestel"};
