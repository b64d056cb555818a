# Sourced by run, test, .ci/run and bench/compare: installs what the project needs and builds it.

[ -d build ] || echo "Installing missing packages and building: this takes some minutes the first time." >&2

need() {  # need PACKAGE...: installs the Debian packages that are missing
    command -v dpkg >/dev/null || return 0  # what another system lacks, cmake says
    local missing=()
    for package in "$@"; do
        dpkg -s "$package" >/dev/null 2>&1 || missing+=("$package")
    done
    [ ${#missing[@]} -eq 0 ] && return
    local as_root=()
    if [ "$(id -u)" -ne 0 ]; then
        command -v sudo >/dev/null || {
            echo "Packages are missing. As root: apt-get install --no-install-recommends ${missing[*]}" >&2
            exit 1
        }
        as_root=(sudo)
    fi
    "${as_root[@]}" apt-get update -qq
    "${as_root[@]}" env DEBIAN_FRONTEND=noninteractive DEBCONF_NOWARNINGS=yes \
        apt-get install -y -qq --no-install-recommends "${missing[@]}" >/dev/null
}

build() {  # build FOLDER [CMAKE OPTION...]
    local folder=$1
    shift
    # cmake refuses what it noted before the clone was moved.
    [ "$(sed -n 's/^CMAKE_HOME_DIRECTORY:INTERNAL=//p' "$folder/CMakeCache.txt" 2>/dev/null)" -ef . ] ||
        rm -rf "$folder"/CMake{Cache.txt,Files}
    # One compiler for each core: by itself ninja starts more, which takes longer.
    cmake -S . -B "$folder" -G Ninja "$@" >/dev/null && cmake --build "$folder" -j "$(nproc)"
}
