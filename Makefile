# The two commands of a newcomer. Both install what is missing, configure and build; CONTRIBUTING.md has the rest.
.PHONY: run test sanitize clashes tools clean

run: build/release/build.ninja
	cmake --build --preset release --target tour
	build/release/bin/tour

test: build/release/build.ninja
	cmake --build --preset release
	ctest --preset release -j $$(nproc)

# The same tests under the address and undefined-behaviour sanitizers.
sanitize: build/sanitize/build.ninja
	cmake --build --preset sanitize
	ctest --preset sanitize -j $$(nproc)

# Types that two sources define differently: the linker would merge them without a word.
clashes: build/clashes/build.ninja
	cmake --build --preset clashes

build/%/build.ninja: | tools
	cmake --preset $*

tools:
	@scripts/install-tools

clean:
	rm -rf build
