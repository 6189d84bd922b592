import type { Terminal } from '@xterm/xterm'

const STARTUP_PROMPT_WATCH_MS = 60_000
const KEY_GAP_MS = 120
/** A screen is read when nothing was printed for this long. */
const SETTLE_MS = 1500
const MAX_ANSWERS = 5
/** How many rows from the wanted option the cursor may stand. */
const OPTION_WINDOW = 3

const UP = '\x1b[A'
const DOWN = '\x1b[B'
const ENTER = '\r'

const CLAUDE_TRUST = /Yes, I trust this folder/
const CODEX_UPDATE = /Update available!/
const CODEX_SKIP = /^\s*(?:[❯›>]\s*)?2\.\s*Skip\s*$/
const CODEX_TRUST = /Do you trust the contents of this directory/
const CODEX_CONTINUE = /Yes, continue/
const OPTION_CURSOR = /^\s*[❯›>]\s/

/**
 * Answers what an agent may ask before it brings a resumed conversation back, for a minute. `send` types one key.
 * Answers the function that stops it.
 */
export function watchStartupPrompts(
  terminal: Pick<Terminal, 'buffer' | 'rows' | 'onWriteParsed'>,
  send: (key: string) => void,
): () => void {
  let keyTimers: ReturnType<typeof setTimeout>[] = []
  let settleTimer: ReturnType<typeof setTimeout> | undefined
  let answers = 0

  const lookAfter = (delay: number) => {
    clearTimeout(settleTimer)
    settleTimer = setTimeout(look, delay)
  }
  const look = () => {
    const keys = startupPromptAnswer(screenLines(terminal))
    if (!keys) return
    if (answers === MAX_ANSWERS) return stop()
    answers++
    const [first, ...later] = keys
    send(first!)
    keyTimers = later.map((key, index) => setTimeout(() => send(key), (index + 1) * KEY_GAP_MS))
    // A prompt that is still there then is answered again.
    lookAfter(keys.length * KEY_GAP_MS + SETTLE_MS)
  }
  const stop = () => {
    output.dispose()
    clearTimeout(settleTimer)
    clearTimeout(endTimer)
    for (const timer of keyTimers) clearTimeout(timer)
  }
  const output = terminal.onWriteParsed(() => lookAfter(SETTLE_MS))
  const endTimer = setTimeout(stop, STARTUP_PROMPT_WATCH_MS)
  return stop
}

/** The keys that answer the question on the screen; null when there is none of those we know. */
export function startupPromptAnswer(lines: readonly string[]): string[] | null {
  const rowOf = (pattern: RegExp) => lines.findIndex(line => pattern.test(line))
  if (rowOf(CLAUDE_TRUST) >= 0) return moveToAndConfirm(lines, rowOf(CLAUDE_TRUST))
  if (rowOf(CODEX_UPDATE) >= 0 && rowOf(CODEX_SKIP) >= 0) return ['2']
  if (rowOf(CODEX_TRUST) >= 0 && rowOf(CODEX_CONTINUE) >= 0)
    return moveToAndConfirm(lines, rowOf(CODEX_CONTINUE))
  return null
}

function moveToAndConfirm(lines: readonly string[], target: number): string[] | null {
  for (let distance = 0; distance <= OPTION_WINDOW; distance++) {
    if (OPTION_CURSOR.test(lines[target - distance] ?? '')) return [...Array(distance).fill(DOWN), ENTER]
    if (OPTION_CURSOR.test(lines[target + distance] ?? '')) return [...Array(distance).fill(UP), ENTER]
  }
  return null
}

function screenLines({ buffer: { active }, rows }: Pick<Terminal, 'buffer' | 'rows'>): string[] {
  return Array.from(
    { length: rows },
    (_, row) =>
      active
        .getLine(active.viewportY + row)
        ?.translateToString()
        .trimEnd() ?? '',
  )
}
