# What ./run and ./test share: the Debian packages, the build of a preset, and the way to its tools.
# Sourced with `set -euo pipefail`.

BUILD_PACKAGES=(cmake g++ libdw-dev libgnutls28-dev libgtest-dev libmicrohttpd-dev libsnmp-dev ninja-build)
FORMATTER=clang-format-19 # each version lays some lines out in its own way
TEST_PACKAGES=("$FORMATTER" btrfs-progs chromium-driver fuse3 iproute2 libmodbus-dev libnbd-bin mbpoll
    python3 snmp systemd tshark xfsprogs)
PROJECT=$(cd "$(dirname "${BASH_SOURCE[0]}")/.." && pwd)

say() { printf '== %s\n' "$*"; }

# install_missing PACKAGE...: calls apt only when one of them is not there.
install_missing() {
    local package status missing=() as_root=()
    for package in "$@"; do
        status=$(dpkg-query --show --showformat='${db:Status-Status}' "$package" 2>/dev/null) || true
        [[ $status == installed ]] || missing+=("$package")
    done
    ((${#missing[@]} > 0)) || return 0
    say "Installing ${missing[*]}"
    ((EUID == 0)) || as_root=(sudo)
    "${as_root[@]}" apt-get -qq update
    "${as_root[@]}" env DEBIAN_FRONTEND=noninteractive \
        apt-get -qq install --no-install-recommends "${missing[@]}" >/dev/null
}

# build PRESET TARGET...: in the project's folder build/PRESET. Two at a time would build over each
# other. What root builds is given to the owner of the project, who can then build without sudo.
build() (
    exec {lock}<"$PROJECT"
    flock --nonblock "$lock" || { say "Waiting for another build" && flock "$lock"; }
    say "Building build/$1"
    ((EUID != 0)) || [[ -O $PROJECT ]] ||
        trap 'chown --recursive --reference="$PROJECT" "$PROJECT/build"' EXIT
    anew=()
    ! was_moved "$PROJECT/build/$1" || anew=(--fresh)
    cmake -S "$PROJECT" --preset "$1" "${anew[@]}" >/dev/null {lock}<&-
    cmake --build "$PROJECT/build/$1" --target "${@:2}" {lock}<&-
)

# was_moved FOLDER: whether it was configured at another place, as in a copied checkout. CMake refuses it.
was_moved() {
    local place
    place=$(sed -n 's/^CMAKE_CACHEFILE_DIR:INTERNAL=//p' "$1/CMakeCache.txt" 2>/dev/null) || return 1
    [[ -n $place && ! $place -ef $1 ]]
}

# way_to_tools FOLDER: the line with which a shell anywhere finds the tools in that folder, and these
# find the module that has the settings of this environment.
way_to_tools() {
    local setting value line
    line="export PATH=$(printf %q "$1"):\$PATH"
    for setting in QKRM_STATE QKRM_RACK QKRM_INTERFACE_A QKRM_HSE_GROUP; do
        value=${!setting:-}
        [[ -n $value ]] || continue
        case $setting in
        QKRM_STATE | QKRM_RACK) value=$(absolute "$value") ;;
        esac
        line+=" $setting=$(printf %q "$value")"
    done
    printf '%s\n' "$line"
}

# absolute PATH: of one in a setting, which may begin with ~/.
absolute() { realpath --canonicalize-missing "${1/#\~\//$HOME/}"; }

# answer_questions OPTION...: ends the script if they ask for its usage() or the version.
answer_questions() {
    local option
    for option in "$@"; do
        case $option in
        --help | -h) usage ;;
        --version) sed -n 's/.*FIRMWARE_VERSION.*"\(.*\)";/\1/p' "$PROJECT/bsp/include/bsp/Version.h" ;;
        *) continue ;;
        esac
        exit 0
    done
}
