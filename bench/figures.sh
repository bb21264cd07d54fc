# For the scripts beside it, which print figures next to their goals:
#
#   . "$(dirname "$0")/figures.sh"
#   build dictionary coders                                # Release, the programs
#   figures=$(counters coders StreetNames)                 # those benchmarks, all their counters
#   show "Size by zlib's, in each block:" '/size$' most 1.1
#   figures=$(counters dictionary WithOneError | worst ratio)
#   show "One error, time by a scan's" ratio most 0.02
set -euo pipefail
cd "$(dirname "${BASH_SOURCE[0]}")/.."

build() {
  cmake -S . -B out/release -G Ninja -DCMAKE_BUILD_TYPE=Release >/dev/null
  cmake --build out/release --target "${@/#/bench_}" >&2
}

# The counters of a benchmark, each as "name/counter value", without blanks in the name.
counters() {
  "out/release/bench_$1" --benchmark_filter="$2" --benchmark_min_time=0.3 --benchmark_format=json \
    2>/dev/null |
    awk -F'": ' '{ gsub(/[", ]/, "", $1); gsub(/[",]/, "", $2) }
                 $1 == "name" { gsub(/ /, "_", $2); name = $2 } { print name "/" $1, $2 }'
}
# The largest value of one counter, as "counter value".
worst() {
  awk -v counter="$1" '$1 ~ "/" counter "$" && $2 + 0 > most { most = $2 + 0 }
                       END { if (!most) exit 1; print counter, most }'
}
# Prints the figures whose names match, with the goal: "least" or "most" and a number, or nothing.
show() {
  awk -v text="$1" -v names="$2" -v kind="${3:-}" -v goal="${4:-}" '
    $1 ~ names {
      missed = kind == "least" && $2 < goal || kind == "most" && $2 > goal
      split($1, part, "/")
      printf "%-58s %8.3g   %s%s\n", text " " part[2], $2,
             kind ? "goal: at " kind " " goal : "no goal", missed ? ", missed" : ""
    }' <<<"$figures"
}
