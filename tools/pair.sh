#!/bin/bash
# pair.sh MODULE TOOLS [--setting=value...]
# What ./run --pair starts: a shared rack, the serial cable and two modules, until Ctrl-C.
set -euo pipefail
source "$(dirname "$0")/prepare.sh"
module=$1
tools=$2

pair=${QKRM_STATE:-${XDG_STATE_HOME:-$HOME/.local/state}/qkrm-pair}
time=${QKRM_TIME:-real}
options=()
for option in "${@:3}"; do
    case $option in
    --pair) ;;
    --state=*) pair=${option#*=} ;;
    --time=*) time=${option#*=} ;;
    --interface-[ab]=* | --rack=* | --controller=* | --serial-number=* | --sync-line=*)
        echo "run: each module of a pair has its ${option%%=*} in its own qkrm.conf" >&2
        exit 1
        ;;
    *) options+=("$option") ;;
    esac
done
pair=$(absolute "$pair")
unset QKRM_{STATE,INTERFACE_A,INTERFACE_B,RACK,CONTROLLER,SERIAL_NUMBER,SYNC_LINE}

# The larger serial number is the first ACTIVE.
for n in 1 2; do
    mkdir -p "$pair/$n"
    [[ -e $pair/$n/qkrm.conf ]] || cat >"$pair/$n/qkrm.conf" <<END
interface-a = 127.0.0.$n
interface-b = 127.0.1.$n
rack = $pair/rack
controller = $n
serial-number = $((1003 - n))
sync-line = $pair/cable/$n
END
done
[[ -e $pair/rack ]] || "$tools/qkrm-rack" --rack="$pair/rack" new shared
"$tools/qkrm-rack" --rack="$pair/rack" furnish

trap '' TSTP # Ctrl-Z stops no controller, and no cable
trap exit INT TERM
exec {laid}< <(exec "$tools/qkrm-cable" lay "$pair/cable" "$time")
cable=$!
trap 'kill $cable $(jobs -p) 2>/dev/null; wait' EXIT
read -r -u "$laid"

# The help lists neither the push-button nor a secret as --name=value.
settings=$("$module" --help)
lasting=()
for option in "${options[@]}"; do
    [[ $settings != *$'\n'"${option%%=*}="* ]] || lasting+=("$option")
done
starts=()
for n in 1 2; do
    start=("$module" --state="$pair/$n" --time="$time")
    "${start[@]}" "${options[@]}" > >(sed --unbuffered "s/^/$n| /") 2>&1 &
    starts+=("Kill module $n:        kill -9 $!"
        "Start it again:       $(printf '%q ' "${start[@]}" "${lasting[@]}")")
done

# What to do next stands behind what the modules print at their start. After a role conflict none acts.
for _ in {1..15}; do
    [[ $("$tools/qkrm-rack" --rack="$pair/rack" show) != *"has the bus"* ]] || break
    sleep 1
done
printf '== %s\n' "${starts[@]}"
say "Cut the serial cable: qkrm-cable cut $(printf %q "$pair/cable")"
say "The pair needs a minute to synchronise. Ctrl-C stops it. Its tools, in a second terminal:"
QKRM_STATE=$pair/1 way_to_tools "$tools"
wait "$cable"
