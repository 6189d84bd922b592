import type { TmuxReference } from '../../../shared/records/workspaces'
import { shellWord } from '../../login-shell/login-shell'

/** A session whose conversation is to be found on its host, and what is known of it here. */
export interface SyncRow {
  sessionId: string
  /** Where it runs: in tmux, or below a process. */
  place: TmuxReference | number
  /** The conversation that is copied so far, and how much of it. */
  known: string | null
  offset: number
}

/** What a host says of one session. */
export interface SyncFrame {
  sessionId: string
  /** The conversation of the agent that runs there; null without one. */
  conversation: string | null
  /** That agent's folder; empty when it has a name that can't be told. */
  folder: string
  /** That agent's process. */
  pid: number
  /** How long ago it was started, in whole seconds. */
  age: number
  /** Where the bytes begin in its file there. */
  offset: number
  bytes: Buffer
}

/** Where Claude Code keeps its files on the host, for "sh". */
// biome-ignore lint/suspicious/noTemplateCurlyInString: a shell reads it
export const CLAUDE_CONFIG = '${CLAUDE_CONFIG_DIR:-$HOME/.claude}'

/**
 * Prints for each session which Claude Code conversation runs there, and what its file holds beyond what is known: a line
 * "@@ session conversation pid age offset count folder", and as many bytes.
 */
export function syncScript(rows: readonly SyncRow[], sentinel: string, maxBytes: number): string {
  const frames = rows.map(({ sessionId, place, known, offset }) => {
    const words = typeof place === 'number' ? `process ${place}` : `${place.socket} ${shellWord(place.name)}`
    return `frame ${sessionId} ${words} ${known ?? '-'} ${offset}`
  })
  return `printf '%s\\n' ${sentinel}
config=${CLAUDE_CONFIG}
processes=$(ps -A -o pid= -o ppid= -o etime= 2>/dev/null)
now=$(date +%s)
panes() {
  if [ "$1" = default ]; then shift; tmux "$@"; else shift; tmux -L orvane "$@"; fi 2>/dev/null
}
value() {
  tr -d '\\n' <"$config/sessions/$1.json" |
    sed -n -e 's/.*"'$2'" *: *"\\([^"\\\\]*\\)".*/\\1/p' -e 's/.*"'$2'" *: *\\([0-9][0-9]*\\).*/\\1/p'
}
# One that was killed leaves its file to the next process with its number, which began later than that says.
isOwn() {
  told=$(value $1 startedAt)
  age=$(printf '%s\\n' "$processes" | awk -v pid=$1 '
    $1 == pid && $3 { n = split($3, t, /[:-]/); print t[n] + 60 * t[n - 1] + 3600 * t[n - 2] + 86400 * t[n - 3] }')
  [ -z "$told" ] || [ -z "$age" ] || [ $((now - age)) -le $((\${told%???} + 2)) ]
}
frame() {
  found=
  folder=
  if [ "$2" = process ]; then level=$3; else level=$(panes "$2" list-panes -t "=$3:" -F '#{pane_pid}' | head -n 1); fi
  # The agent that is closest to the pane's shell.
  while [ -n "$level" ] && [ -z "$found" ]; do
    for pid in $level; do
      [ -r "$config/sessions/$pid.json" ] && isOwn $pid || continue
      found=$(value $pid sessionId)
      folder=$(value $pid cwd)
      [ -z "$found" ] || break
    done
    level=$(printf '%s\\n' "$processes" | awk -v parents="$level" \\
      'BEGIN { split(parents, list, " "); for (i in list) wanted[list[i]] = 1 } wanted[$2] { printf "%s ", $1 }')
  done
  [ -n "$found" ] || { echo "@@ $1 - 0 0 0 0 "; return; }
  offset=$5
  [ "$found" = "$4" ] || offset=0
  for file in "$config"/projects/*/"$found".jsonl; do break; done
  # It may not be written yet. Nor is what was copied to go with one that was deleted.
  [ -f "$file" ] || { printf '@@ %s %s %d %d %d 0 %s\\n' "$1" "$found" "$pid" "\${age:-0}" "$offset" "$folder"; return; }
  size=$(($(wc -c <"$file")))
  [ "$size" -ge "$offset" ] || offset=0
  count=$((size - offset))
  [ "$count" -le ${maxBytes} ] || count=${maxBytes}
  printf '@@ %s %s %d %d %d %d %s\\n' "$1" "$found" "$pid" "\${age:-0}" "$offset" "$count" "$folder"
  [ "$count" -eq 0 ] || tail -c "+$((offset + 1))" "$file" | head -c "$count"
}
${frames.join('\n')}
exit 0`
}

const HEADER = /^@@ ([A-Za-z0-9-]{1,64}) (-|[0-9A-Fa-f-]{36}) (\d+) (\d+) (\d+) (\d+) (.*)$/

/** The whole frames of an answer, up to where it is damaged. */
export function* readSyncFrames(
  output: Buffer,
  sentinel: string,
  wanted: ReadonlySet<string>,
): Generator<SyncFrame> {
  const begin = output.indexOf(`${sentinel}\n`)
  let at = begin < 0 ? output.length : begin + sentinel.length + 1
  const left = new Set(wanted)
  while (left.size > 0) {
    const end = output.indexOf('\n', at)
    const [, sessionId, conversation, pid, age, offset, count, folder = ''] =
      HEADER.exec(end < 0 ? '' : output.toString('utf8', at, end)) ?? []
    at = end + 1 + Number(count)
    if (!sessionId || at > output.length) return
    const bytes = output.subarray(end + 1, at)
    if (!left.delete(sessionId)) continue
    yield {
      sessionId,
      conversation: conversation === '-' ? null : conversation!,
      folder,
      pid: Number(pid),
      age: Number(age),
      offset: Number(offset),
      bytes,
    }
  }
}
