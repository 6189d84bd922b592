import type { TmuxReference } from '../../shared/records/workspaces'
import { shellWord } from '../login-shell/login-shell'

/** A session whose conversation is to be found on its host, and what is known of it here. */
export interface SyncRow {
  sessionId: string
  tmux: TmuxReference
  /** The conversation that is copied so far, and how much of it. */
  known: string | null
  offset: number
}

/** What a host says of one session. */
export interface SyncFrame {
  sessionId: string
  /** The conversation in the session's pane; null without one. */
  conversation: string | null
  /** Where the bytes begin in its file there. */
  offset: number
  bytes: Buffer
}

/** Where Claude Code keeps its files on the host, for "sh". */
// biome-ignore lint/suspicious/noTemplateCurlyInString: a shell reads it
export const CLAUDE_CONFIG = '${CLAUDE_CONFIG_DIR:-$HOME/.claude}'

/**
 * Prints for each session which Claude Code conversation runs in its pane, and what its file holds beyond what is known:
 * a line "@@ session conversation size offset count", and as many bytes.
 */
export function syncScript(rows: readonly SyncRow[], sentinel: string, maxBytes: number): string {
  const frames = rows.map(({ sessionId, tmux, known, offset }) => {
    const server = tmux.socket === 'default' ? 'default' : 'ours'
    return `frame ${sessionId} ${server} ${shellWord(tmux.name)} ${known ?? '-'} ${offset}`
  })
  return `printf '%s\\n' ${sentinel}
config=${CLAUDE_CONFIG}
processes=$(ps -A -o pid= -o ppid= 2>/dev/null)
panes() {
  if [ "$1" = default ]; then shift; tmux "$@"; else shift; tmux -L orvane "$@"; fi 2>/dev/null
}
frame() {
  found=
  level=$(panes "$2" list-panes -t "=$3:" -F '#{pane_pid}' | head -n 1)
  # The agent that is closest to the pane's shell.
  while [ -n "$level" ] && [ -z "$found" ]; do
    for pid in $level; do
      [ -r "$config/sessions/$pid.json" ] || continue
      found=$(tr -d '\\n' <"$config/sessions/$pid.json" | sed -n 's/.*"sessionId" *: *"\\([0-9A-Fa-f-]*\\)".*/\\1/p')
      [ -z "$found" ] || break
    done
    level=$(printf '%s\\n' "$processes" | awk -v parents="$level" \\
      'BEGIN { split(parents, list, " "); for (i in list) wanted[list[i]] = 1 } wanted[$2] { printf "%s ", $1 }')
  done
  [ -n "$found" ] || { echo "@@ $1 - 0 0 0"; return; }
  for file in "$config"/projects/*/"$found".jsonl; do break; done
  [ -f "$file" ] || { echo "@@ $1 $found 0 0 0"; return; }
  size=$(($(wc -c <"$file")))
  offset=$5
  [ "$found" = "$4" ] && [ "$size" -ge "$offset" ] || offset=0
  count=$((size - offset))
  [ "$count" -le ${maxBytes} ] || count=${maxBytes}
  echo "@@ $1 $found $size $offset $count"
  [ "$count" -eq 0 ] || tail -c "+$((offset + 1))" "$file" | head -c "$count"
}
${frames.join('\n')}
exit 0`
}

const HEADER = /^@@ ([A-Za-z0-9-]{1,64}) (-|[0-9A-Fa-f-]{36}) \d+ (\d+) (\d+)$/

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
    const [, sessionId, conversation, offset, count] =
      HEADER.exec(end < 0 ? '' : output.toString('utf8', at, end)) ?? []
    at = end + 1 + Number(count)
    if (!sessionId || at > output.length) return
    const bytes = output.subarray(end + 1, at)
    if (!left.delete(sessionId)) continue
    yield {
      sessionId,
      conversation: conversation === '-' ? null : conversation!,
      offset: Number(offset),
      bytes,
    }
  }
}
