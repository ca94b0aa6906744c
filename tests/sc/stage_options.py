#!/usr/bin/env python3
"""What a client's options do to programs that draw:

    stage_options.py BUILD/draw

With each option the drawing's programs or their records change, but not the picture, unless a row says so. What
options_test.cpp can't try on kernels stands here."""
import concurrent.futures
import pathlib
import re
import shlex
import subprocess
import sys

HERE = pathlib.Path(__file__).parent


def draw(chip, drawing, options):
    """What the drawing's first RUN line gives: all that is printed, and the picture."""
    path = HERE / "drawings" / f"{drawing}.test"
    line = re.search(r"RUN: %draw (.*?)(\||$)", path.read_text(), re.M).group(1)
    words = shlex.split(line.replace("%s", str(path)))
    if "-t" in words:
        del words[words.index("-t"):words.index("-t") + 2]
    ran = subprocess.run([*sys.argv[1].split(), "-t", chip, "-v", "-p", *options, *words], capture_output=True, text=True)
    if ran.returncode or "color0" not in ran.stdout:
        return ran.stderr, NONE
    return ran.stdout, ran.stdout[ran.stdout.rindex("color0"):]


def judge(row):
    option, chip, drawing, *more = row.split()
    expected = more.pop() if more and more[-1] in (ANOTHER, NONE) else SAME
    (usual, picture), (changed, other) = draw(chip, drawing, more), draw(chip, drawing, ["-x", option, *more])
    if picture == NONE:
        return f"{option}: {drawing} isn't drawn: {usual}"
    outcome = NONE if other == NONE else SAME if picture == other else ANOTHER
    if outcome != expected:
        return f"{option}: {drawing} has {outcome}, not {expected}: {changed if outcome == NONE else other}"
    return "" if usual != changed else f"{option}: {drawing} has the same programs"


# Option, chip, drawing; what else is asked for, with and without the option; what becomes of the picture.
SAME, ANOTHER, NONE = "same-picture", "another-picture", "no-picture"
ROWS = """
ADD_S_CBRANCH_EXECZ_AT_SHADER_START_TO_SUPPORT_ICACHE_PREFETCH hestel channel_of_point
ALLOW_RE_Z                                                     hestel channel_of_point
AVOID_LDS_BANK_CONFLICT_ONCHIP_GS                              hestel fourth_stream
AVOID_LDS_BANK_CONFLICT_ONCHIP_TESS                            hestel channel_of_point
DISABLE_PEEPHOLE_ON_SMALL_SHADERS                              hestel few_instructions
DISPATCH_DRAW                                                  hestel copy              no-picture
ESKEL_GS_MAX_EMIT_VERTEX_CONTROL                               hestel geometry_branch
ESKEL_SPI_NULL_WAVE_WORKAROUND_BUG335260                       hestel channel_of_point
ESKEL_ZEXP_BUG337892                                           hestel pixel_values
GALVOR_DISABLE_INPUTOUTPUT_D16_PACKING                         hestel two_halves
GALVOR_EXPORT_D16                                              hestel halves
HESTEL_DS_OPTIMIZE_DATA_FETCH                                  hestel channel_of_point
HESTEL_LS_VGPR_RESTORE_WORKAROUND_BUGKORVEQ_1415               hestel channel_of_point
HESTEL_SET_OUT_OF_BOUND_VIEWPORT_INDEX_ZERO                    hestel viewport_chosen
HESTEL_SPLIT_USER_DATA_SGPRS                                   hestel channel_of_point
HESTEL_TRANSFORM_FOR_POPS                                      hestel ordered
HS_ICP_NUM_BY_USER_DATA                                        hestel tessellation
HS_IDENTIFY_PASS_THROUGH                                       hestel tessellation
HS_NO_PASS_THROUGH_OGL                                         hestel corners_by_number -x HS_IDENTIFY_PASS_THROUGH
HS_OFFCHIP_SKIP_DATA_COPYING_FOR_CULLED_PATCHES                hestel tessellation
HS_REMOVE_TESS_FACTOR_WRITES                                   hestel tessellation
IF_CONVERSION_ALWAYS                                           hestel sample_for_some   -x DirectRoute
IGNORE_CONSERVATIVE_DEPTH_CLAMP                                hestel depth             another-picture
IGNORE_FETCH_IN_CF                                             hestel sample_in_if      no-picture
LATE_POSITION_EXPORT                                           hestel exports
QTRK484126_VINTERP_READLANE_DEPENDENCY                         hestel exports
SCHEDULE_EXPORTS                                               hestel exports
SIMPLIFY_DS_USING_KNOWN_PATCH_INFO                             hestel tessellation_phases -d ds:3735=128
SUPPRESS_DUMMY_PARAMETER_EXPORT                                hestel channel_of_point
UNPATCHABLE_EXPORTS                                            hestel depth
USE_ID_INPUTS_FROM_FETCH_SHADER                                hestel corners_by_number
"""

rows = ROWS.strip().splitlines()
with concurrent.futures.ThreadPoolExecutor(2) as pool:
    problems = [problem for problem in pool.map(judge, rows) if problem]
print("\n".join(problems) if problems else f"{len(rows)} options change programs")
sys.exit(bool(problems))
