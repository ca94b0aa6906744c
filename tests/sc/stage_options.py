#!/usr/bin/env python3
"""What a client's options do to programs that draw:

    stage_options.py BUILD/draw

With each option the drawing's programs or their records change, but not the picture."""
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
        return ran.stderr, "no picture"
    return ran.stdout, ran.stdout[ran.stdout.rindex("color0"):]


def judge(row):
    option, chip, drawing = row.split()
    (usual, picture), (changed, other) = draw(chip, drawing, []), draw(chip, drawing, ["-x", option])
    if picture == "no picture" or other == "no picture":
        return f"{option}: {drawing} isn't drawn: {usual if picture == 'no picture' else changed}"
    if picture != other:
        return f"{option}: {drawing} becomes another picture"
    return "" if usual != changed else f"{option}: {drawing} has the same programs"


# Option, chip, drawing.
ROWS = """
ADD_S_CBRANCH_EXECZ_AT_SHADER_START_TO_SUPPORT_ICACHE_PREFETCH hestel channel_of_point
ALLOW_RE_Z                                                     hestel channel_of_point
AVOID_LDS_BANK_CONFLICT_ONCHIP_GS                              hestel fourth_stream
AVOID_LDS_BANK_CONFLICT_ONCHIP_TESS                            hestel channel_of_point
DISABLE_PEEPHOLE_ON_SMALL_SHADERS                              hestel few_instructions
ESKEL_GS_MAX_EMIT_VERTEX_CONTROL                               hestel geometry_branch
ESKEL_SPI_NULL_WAVE_WORKAROUND_BUG335260                       hestel channel_of_point
ESKEL_ZEXP_BUG337892                                           hestel pixel_values
GALVOR_DISABLE_INPUTOUTPUT_D16_PACKING                         hestel two_halves
HESTEL_DS_OPTIMIZE_DATA_FETCH                                  hestel channel_of_point
HESTEL_LS_VGPR_RESTORE_WORKAROUND_BUGKORVEQ_1415               hestel channel_of_point
HESTEL_SET_OUT_OF_BOUND_VIEWPORT_INDEX_ZERO                    hestel viewport_chosen
HESTEL_SPLIT_USER_DATA_SGPRS                                   hestel channel_of_point
HS_ICP_NUM_BY_USER_DATA                                        hestel tessellation
HS_IDENTIFY_PASS_THROUGH                                       hestel tessellation
HS_OFFCHIP_SKIP_DATA_COPYING_FOR_CULLED_PATCHES                hestel tessellation
HS_REMOVE_TESS_FACTOR_WRITES                                   hestel tessellation
UNPATCHABLE_EXPORTS                                            hestel depth
"""

rows = ROWS.strip().splitlines()
with concurrent.futures.ThreadPoolExecutor(2) as pool:
    problems = [problem for problem in pool.map(judge, rows) if problem]
print("\n".join(problems) if problems else f"{len(rows)} options change programs and no picture")
sys.exit(bool(problems))
