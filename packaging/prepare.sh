# What ./run, ./test and bench/run have in common: install what is missing, build what changed.
# Read with `.` from the project's folder; every function does nothing when there is nothing to do.

build_folder=${BUILD_FOLDER:-build${SANITIZE:+-$SANITIZE}}

say() { printf '\033[1m%s\033[0m\n' "$*" >&2; }

as_root() {
    if [ "$(id -u)" = 0 ]; then "$@"
    elif command -v sudo >/dev/null; then sudo "$@"
    else
        say "Installing packages needs root: $*"
        return 1
    fi
}

# A fresh Debian updates itself in its first minutes, and lets nobody else install meanwhile.
run_apt() {
    local said='' complaints
    complaints=$(mktemp)
    until as_root env LC_ALL=C DEBIAN_FRONTEND=noninteractive \
        apt-get -qq -o Dpkg::Use-Pty=0 "$@" >/dev/null 2>"$complaints"; do
        # An earlier installation was broken off.
        if grep -q 'dpkg was interrupted' "$complaints" &&
            as_root env DEBIAN_FRONTEND=noninteractive dpkg --configure -a >/dev/null; then
            continue
        fi
        if ! grep -qE 'Could not get lock|Unable to acquire' "$complaints"; then
            cat "$complaints" >&2
            rm "$complaints"
            return 1
        fi
        [ -n "$said" ] || say "Waiting for another program that is installing packages"
        said=yes
        sleep 2
    done
    rm "$complaints"
}

# install_packages LISTS...: Debian packages, one a line. Node counts as installed from wherever it has come.
install_packages() {
    local list
    for list in "$@"; do install_list "$list"; done
}

install_list() {
    local list=$1 missing=() package stamp
    stamp=$build_folder/.installed-${list//\//-}
    [ "$stamp" -nt "$list" ] && return
    for package in $(grep -v '^#' "$list"); do
        case $package in nodejs) command -v node >/dev/null && continue ;; npm) command -v npm >/dev/null && continue ;; esac
        dpkg-query -W -f '${Status}' "$package" 2>/dev/null | grep -q 'ok installed' || missing+=("$package")
    done
    if [ ${#missing[@]} -gt 0 ]; then
        say "Installing ${#missing[@]} packages"
        run_apt update
        run_apt install -y --no-install-recommends "${missing[@]}"
    fi
    mkdir -p "$build_folder"
    touch "$stamp"
}

# install_node_packages FOLDER: what its lock file names.
install_node_packages() {
    local installed=$1/node_modules/.package-lock.json
    [ "$installed" -nt "$1/package-lock.json" ] && return
    say "Installing the npm packages of $1"
    (cd "$1" && npm ci --no-audit --no-fund --loglevel=error >&2)
    touch "$installed"
}

# Also by the build itself, so that no page in the program is older than its source.
build_pages() {
    local built=frontend/dist/index.html
    if [ -e "$built" ] && [ -z "$(find frontend \( -path frontend/node_modules -o -path frontend/dist -o \
        -path frontend/tests \) -prune -o -type f -newer "$built" -print -quit)" ]; then
        return
    fi
    install_node_packages frontend
    say "Building the pages"
    local begun=$(date +%s.%N) # what is saved from now on may not be in them
    (cd frontend && npm run --silent build -- --logLevel warn >&2)
    touch -d "@$begun" "$built"
}

# A release, unless BUILD_TYPE names another of CMake's or SANITIZE a preset. Again after new packages: CMake may find
# more now.
configure() {
    local made=$build_folder/build.ninja
    if [ -e "$made" ] && [ -z "$(find "$build_folder" -maxdepth 1 -name '.installed-*' -newer "$made")" ]; then
        cmake --build "$build_folder" --target build.ninja -- --quiet >&2 # there may be new programs
        return
    fi
    local kind=(-G Ninja -DCMAKE_BUILD_TYPE="${BUILD_TYPE:-Release}")
    [ -z "${SANITIZE:-}" ] || kind=(--preset "$SANITIZE")
    cmake -S . -B "$build_folder" "${kind[@]}" --log-level=WARNING >&2
    touch "$made"
}

build_program() { # TARGETS...
    configure
    if [ -t 2 ]; then
        cmake --build "$build_folder" --target "$@" >&2
    else
        NINJA_STATUS='[%f/%t] ' cmake --build "$build_folder" --target "$@" | in_tenths >&2
    fi
}

# Ninja's progress for a log, which has no line that could be written over.
in_tenths() {
    local line shown=0
    while IFS= read -r line; do
        if [[ ! $line =~ ^\[([0-9]+)/([0-9]+)\] ]]; then
            printf '%s\n' "$line"
        elif ((BASH_REMATCH[2] > 20 && BASH_REMATCH[1] * 10 / BASH_REMATCH[2] > shown)); then
            shown=$((BASH_REMATCH[1] * 10 / BASH_REMATCH[2]))
            echo "Building: ${shown}0 %"
        fi
    done
}

# in_own_session COMMAND...: with a session bus and folders of its own. The accessibility bus lies in one of them: two
# sessions in the same folders take its socket from each other, or from the desktop of whoever runs the tests.
# A desktop has a language, which a machine without one may lack.
in_own_session() {
    local folder status=0
    folder=$(mktemp -d)
    XDG_RUNTIME_DIR=$folder XDG_CACHE_HOME=$folder/cache XDG_CONFIG_HOME=$folder/config XDG_SESSION_TYPE=x11 \
        LANG=${LANG:-C.UTF-8} env -u WAYLAND_DISPLAY dbus-run-session -- "$@" || status=$?
    rm -rf "$folder" 2>/dev/null || true # a service that is just leaving may still write there
    return $status
}
