/** Below the person's home on the other machine. */
export const remoteJobFolder = (jobId: string) => `~/.loomdesk/jobs/${jobId}`

/** What is read at once, and how much of what was missed without a connection. */
const CHUNK_BYTES = 1024 * 1024
const BACKLOG_BYTES = 16 * 1024 * 1024

const EXPAND = `expand() {
  case $1 in "~" | "~/"*) printf %s "$HOME\${1#"~"}" ;; *) printf %s "$1" ;; esac
}
`

/**
 * Runs in tmux, which outlives the connection. Like here, only the newest part of a long output is kept, and the file beside
 * the log says how much is missing at its beginning.
 */
const RUN = `dir=$1 limit=$2
shift 2
end=$(($(date +%s) + limit))
watch_over() {
  while sleep 1; do
    if [ "$limit" -gt 0 ] && [ "$(date +%s)" -ge "$end" ]; then
      trap "" HUP TERM
      echo timeout > "$dir/exit"
      kill -TERM 0
      sleep 2
      kill -KILL 0
    fi
    size=$(wc -c < "$dir/log")
    [ "$size" -gt ${BACKLOG_BYTES} ] || continue
    tail -c ${CHUNK_BYTES} "$dir/log" | head -c ${CHUNK_BYTES} > "$dir/tail"
    : > "$dir/log"
    cat "$dir/tail" >> "$dir/log"
    dropped=$(cat "$dir/log.dropped" 2> /dev/null)
    echo "$((\${dropped:-0} + size - ${CHUNK_BYTES}))" > "$dir/log.dropped"
  done
}
watch_over &
watcher=$!
"$@" >> "$dir/log" 2>&1 < /dev/null
code=$?
kill "$watcher"
echo "$code" > "$dir/exit.new" && mv "$dir/exit.new" "$dir/exit"`

/** Takes the job's folder, the tmux session, where to run, the time limit in seconds or 0, and the program with its arguments. */
export const START = `${EXPAND}dir=$(expand "$1") session=$2 cwd=$(expand "$3") limit=$4
shift 4
mkdir -p -m 700 "$dir" && : > "$dir/log" && cd "$cwd" || exit
command -v tmux > /dev/null || { echo "tmux is not installed." >&2; exit 127; }
start() {
  tmux new-session -d -s "$session" sh -lc '${RUN}' sh "$dir" "$limit" "$@" && : > "$dir/begun"
}
# The tmux server ends with its last session, and refuses whoever comes at that moment.
start "$@" 2> /dev/null || { sleep 1; start "$@"; }`

/**
 * Takes the file with the exit code, the log, the tmux session, how much of the log is known, and a word that no greeting of
 * the other machine says. The answer is a line that begins with it and ends with where the output behind it belongs.
 */
export const LOOK = `${EXPAND}exit=$(expand "$1") log=$(expand "$2") session=$3 known=$4
state=running
[ -z "$session" ] || tmux has-session -t "=$session" 2> /dev/null || state=gone
code=$(head -n 1 2> /dev/null < "$exit")
dropped=$(cat "$log.dropped" 2> /dev/null)
dropped=\${dropped:-0}
size=$(wc -c 2> /dev/null < "$log")
size=$((\${size:-0}))
from=$((known - dropped))
[ "$from" -ge "$((size - ${BACKLOG_BYTES}))" ] || from=$((size - ${BACKLOG_BYTES}))
[ "$from" -ge 0 ] || from=0
printf '%s %s %s %s %s\\n' "$5" "$state" "\${code:--}" "$((dropped + size))" "$((dropped + from))"
[ "$size" -le "$from" ] || tail -c "+$((from + 1))" "$log" | head -c ${CHUNK_BYTES}`

/**
 * Takes the tmux session, and the job's folder unless somebody else has started the job. Succeeds when nothing of it runs any
 * more, whatever it does about signals.
 */
export const END = `${EXPAND}session=$1 dir=$(expand "$2")
# A session of this name may have been there before.
[ -z "$dir" ] || [ -e "$dir/begun" ] || exit 0
command -v tmux > /dev/null && command -v ps > /dev/null || exit 127
# Asked for the panes of a session that is gone, tmux would name those of another one.
panes=$(tmux list-panes -a -F '#{session_name} #{pane_pid} #{pane_tty}' 2> /dev/null |
  awk -v session="$session" '$1 == session { printf "%s %s ", $2, $3 }')
[ -n "$panes" ] || exit 0
list_processes() {
  ps -A -o pid= -o ppid= -o tty= | awk -v panes="$panes" '
    BEGIN {
      count = split(panes, words, " ")
      for (i = 1; i < count; i += 2) { found[words[i]]; sub("^/dev/", "", words[i + 1]); ttys[words[i + 1]] }
    }
    { parent[$1] = $2; if ($3 in ttys) found[$1] }
    END {
      do {
        more = 0
        for (pid in parent) if (!(pid in found) && (parent[pid] in found)) { found[pid]; more = 1 }
      } while (more)
      for (pid in found) print pid
    }'
}
wait_for_end() {
  for _ in 1 2 3 4 5 6 7 8 9 10; do
    # What has ended may still be listed.
    ps -o stat= -p "$(echo $processes | tr ' ' ,)" | grep -qv '^ *Z' || return 0
    sleep 0.1
  done
  return 1
}
processes=$(list_processes)
kill -TERM $processes 2> /dev/null
wait_for_end
processes="$processes $(list_processes)"
kill -KILL $processes 2> /dev/null
tmux kill-session -t "=$session" 2> /dev/null
wait_for_end`

/** Takes the folder of a job whose output has been read. */
export const TIDY = `${EXPAND}rm -rf "$(expand "$1")"`
