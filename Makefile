# The two commands of a newcomer. Both install what is missing, configure and build; CONTRIBUTING.md has the rest.
.PHONY: run test sanitize tools clean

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

build/%/build.ninja: | tools
	cmake --preset $*

tools:
	@scripts/install-tools

clean:
	rm -rf build
