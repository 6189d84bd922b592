import { setTimeout as sleep } from 'node:timers/promises'
import { showsInputBox } from '../agent-programs/screen/input-box'
import type { TerminalMirror } from '../terminal/mirror/terminal-mirror'
import { TERMINAL_REPORT, type TerminalManager } from '../terminal/terminal-manager'
import { ENTER } from '../typing/keys'

const STARTUP_PROMPT_WATCH_MS = 60_000
const KEY_GAP_MS = 120
/** A screen is read when nothing was printed for this long. */
const SETTLE_MS = 1500
const MAX_ANSWERS = 5
const LOOK_MS = 100

const UP = '\x1b[A'
const DOWN = '\x1b[B'

interface StartupQuestion {
  /** Stands above the options, if these alone don't tell. */
  asks?: RegExp
  /** All that there may be to choose from. */
  options: readonly RegExp[]
  wanted: RegExp
  /** Chooses the wanted one at once. */
  key?: string
}

const QUESTIONS: readonly StartupQuestion[] = [
  {
    options: [/^Yes, I trust this folder$/, /^No, exit$/],
    wanted: /^Yes/,
  },
  {
    asks: /Do you trust the contents of this directory/,
    options: [/^Yes, continue$/, /^No, quit$/],
    wanted: /^Yes/,
  },
  {
    asks: /Trust this folder\?/,
    options: [/^Trust and continue$/, /^Back to Agent Command Center$/],
    wanted: /^Trust/,
  },
  {
    // The conversation went on in a worktree of its own.
    asks: /^\s*Working directory · resume$/,
    options: [/^(?:Use|Always use) (?:session|current) directory\b/],
    wanted: /^Use session/,
  },
  {
    asks: /Update available!/,
    options: [/^Update now\b/, /^Skip$/, /^Skip until next version$/],
    wanted: /^Skip$/,
    key: '2',
  },
]

/** Codex draws its input box before it asks. */
const RESUMING = /^\s*Resuming session…$/

const OPTION = /^\s*([❯›>]\s+)?(?:(\d)\.\s+)?(.*?)\s*$/
/** A row of the keys that a menu takes may stand below it. */
const FOOTER = /^\s*(?:press )?(?:enter|esc)\b/i

/**
 * The next key that answers the question at the end of the screen; null when it is none of those that agents ask before they
 * bring a conversation back. The same words in what an agent says or wants to run have something else around them.
 */
export function startupPromptKey(lines: readonly string[]): string | null {
  const rows = lines.filter(line => line.trim() !== '')
  if (FOOTER.test(rows.at(-1) ?? '')) rows.pop()
  for (const { asks, options, wanted, key } of QUESTIONS) {
    const texts = rows.map(row => OPTION.exec(row)![3]!)
    const start = texts.findLastIndex(text => !options.some(option => option.test(text))) + 1
    const menu = texts.slice(start)
    const [, , firstNumber = '1'] = OPTION.exec(rows[start] ?? '')!
    const highlighted = rows.slice(start).findIndex(row => OPTION.exec(row)![1])
    const target = menu.findIndex(text => wanted.test(text))
    if (menu.length < 2 || firstNumber !== '1' || highlighted < 0 || target < 0) continue
    if (asks && !rows.slice(0, start).some(row => asks.test(row))) continue
    return key ?? (target === highlighted ? ENTER : target > highlighted ? DOWN : UP)
  }
  return null
}

interface StartupPromptDependencies {
  terminals: Pick<TerminalManager, 'events' | 'writeInput' | 'frontProgram'>
  mirror: Pick<TerminalMirror, 'flush' | 'screen' | 'lastOutputAt' | 'outputCount'>
}

/**
 * Answers what an agent may ask before it brings a resumed conversation back, for a minute. Once it has drawn its input box, or
 * somebody else has typed, every question is the person's.
 */
export async function answerStartupPrompts(
  id: string,
  { terminals, mirror }: StartupPromptDependencies,
): Promise<void> {
  let isOver = false
  let isOurs = false
  const noteKey = (typedInto: string, data: string) => {
    isOver ||= typedInto === id && !isOurs && !TERMINAL_REPORT.test(data)
  }
  const noteExit = (ended: string) => {
    isOver ||= ended === id
  }
  terminals.events.on('typed', noteKey)
  terminals.events.on('exited', noteExit)

  const end = Date.now() + STARTUP_PROMPT_WATCH_MS
  let answers = 0
  let pressed = { key: '', at: 0, outputCount: 0 }
  /** What an arrow moved is drawn at once, and a program that is slow to do so would take a second one with it. */
  const isAtRest = () => {
    const hasMoved = [UP, DOWN].includes(pressed.key) && mirror.outputCount(id) > pressed.outputCount
    return Date.now() - Math.max(mirror.lastOutputAt(id), pressed.at) >= (hasMoved ? KEY_GAP_MS : SETTLE_MS)
  }
  const nextKey = () => {
    const rows = mirror.screen(id)
    isOver ||= showsInputBox(rows) && !rows.some(row => RESUMING.test(row))
    return isOver || !isAtRest() ? null : startupPromptKey(rows)
  }
  try {
    while (!isOver && Date.now() < end) {
      await sleep(LOOK_MS)
      await mirror.flush(id)
      if (!nextKey()) continue
      const front = await terminals.frontProgram(id)
      await mirror.flush(id)
      // No wait from here to the key.
      const key = nextKey()
      if (!key || front?.reader === 'shell') continue
      const isAnswer = key !== UP && key !== DOWN
      if (isAnswer && answers++ === MAX_ANSWERS) return
      isOurs = true
      terminals.writeInput(id, key)
      isOurs = false
      pressed = { key, at: Date.now(), outputCount: mirror.outputCount(id) }
    }
  } finally {
    terminals.events.off('typed', noteKey)
    terminals.events.off('exited', noteExit)
  }
}
