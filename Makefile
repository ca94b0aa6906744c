# The project's face. `make demo` and `make test` work on a fresh Debian 12 machine.
SHELL := /bin/bash -o pipefail
BUILD := build
JOBS  ?= $(shell nproc)

.PHONY: all demo test quick bench sanitize setup clean

all: setup
	@test -f $(BUILD)/build.ninja || cmake -S . -B $(BUILD) -G Ninja >$(BUILD).log || { cat $(BUILD).log; exit 1; }
	@ninja -C $(BUILD) -j $(JOBS) --quiet | sed -u '/no work to do/d'

setup:
	@tools/setup.sh

demo: all
	@$(BUILD)/examples/demo

test: all
	@ctest --test-dir $(BUILD) --output-on-failure -j $(JOBS)

bench: all
	@tools/bench.sh $(BUILD)

sanitize: setup
	@cmake -S . -B $(BUILD)-sanitize -G Ninja -DVTC_SANITIZE=ON >/dev/null
	@ninja -C $(BUILD)-sanitize -j $(JOBS) --quiet
	@ctest --test-dir $(BUILD)-sanitize --output-on-failure -j $(JOBS)

clean:
	@rm -rf $(BUILD) $(BUILD)-sanitize $(BUILD).log
