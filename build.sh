# Sourced by run, test and .ci/run: installs what the project needs and builds it.

need() {  # need PACKAGE...: installs the Debian packages that are missing
    local missing=()
    for package in "$@"; do
        dpkg -s "$package" >/dev/null 2>&1 || missing+=("$package")
    done
    [ ${#missing[@]} -eq 0 ] && return
    local as_root=()
    [ "$(id -u)" -eq 0 ] || as_root=(sudo)
    "${as_root[@]}" apt-get update -qq
    DEBIAN_FRONTEND=noninteractive "${as_root[@]}" apt-get install -y -qq "${missing[@]}"
}

build() {  # build FOLDER [CMAKE OPTION...]
    local folder=$1
    shift
    cmake -S . -B "$folder" -G Ninja "$@" >/dev/null && cmake --build "$folder"
}
