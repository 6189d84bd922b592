import type { TerminalSession } from '../../../../shared/records/workspaces'
import { requestTerminalInput } from '../../terminal/page-events'
import { isCovered } from '../../ui/layers/keyboard'
import { isMac } from '../../ui/mac'
import { typingElsewhere } from './focus-place'

/** How long a new terminal may take until it has the keyboard. */
const PATIENCE_MS = 2000

const KEYS: Readonly<Record<string, string | undefined>> = {
  Enter: '\r',
  Tab: '\t',
  Backspace: '\x7f',
  Escape: '\x1b',
  ArrowUp: '\x1b[A',
  ArrowDown: '\x1b[B',
  ArrowRight: '\x1b[C',
  ArrowLeft: '\x1b[D',
  Home: '\x1b[H',
  End: '\x1b[F',
  Delete: '\x1b[3~',
}

/** What a terminal makes of a key; nothing for one that types nothing, such as the keys of a paste. */
function textOf({ key, ctrlKey, shiftKey, altKey, metaKey }: KeyboardEvent): string | undefined {
  if (metaKey) return undefined
  if (ctrlKey) {
    const isLetter = /^[a-z]$/i.test(key) && !shiftKey && !altKey
    return isLetter ? String.fromCharCode(key.toUpperCase().charCodeAt(0) - 64) : undefined
  }
  const text = key.length === 1 ? key : KEYS[key]
  return text && altKey && !isMac ? `\x1b${text}` : text
}

interface Typed {
  text: string
  isPaste: boolean
}

/** What was typed for the newest terminal that is on its way; null while none is. */
let typed: Typed[] | null = null

/** A field that the person turned to has its own keys. */
const isMeantFor = (pieces: Typed[] | null): pieces is Typed[] =>
  pieces !== null && !isCovered() && !typingElsewhere()

/** Keeps the key for the terminal that is on its way. Answers whether it did. */
export function typedAhead(event: KeyboardEvent): boolean {
  const text = isMeantFor(typed) ? textOf(event) : undefined
  if (text) typed!.push({ text, isPaste: false })
  return text !== undefined
}

function pastedAhead(event: ClipboardEvent): void {
  if (!isMeantFor(typed)) return
  event.preventDefault()
  event.stopImmediatePropagation()
  typed.push({ text: event.clipboardData?.getData('text/plain') ?? '', isPaste: true })
}

/**
 * Until the new terminal has the keyboard, the session before it does. An agent there would take what is typed for the
 * new one, perhaps as an answer.
 */
export async function typeAheadInto(opening: Promise<TerminalSession | null>): Promise<void> {
  const own: Typed[] = []
  typed = own
  const end = new AbortController()
  window.addEventListener('paste', pastedAhead, { capture: true, signal: end.signal })
  try {
    const session = await opening
    if (!session) return
    await hasKeyboard(session.id)
    for (const { text, isPaste } of own) requestTerminalInput(session.id, text, isPaste)
  } finally {
    end.abort()
    if (typed === own) typed = null
  }
}

function hasKeyboard(sessionId: string): Promise<void> {
  return new Promise(resolve => {
    const stop = new AbortController()
    const end = () => {
      stop.abort()
      resolve()
    }
    const look = ({ target }: FocusEvent) => {
      if ((target as Element).closest(`[data-session-id="${CSS.escape(sessionId)}"]`)) end()
    }
    document.addEventListener('focusin', look, stop)
    setTimeout(end, PATIENCE_MS)
  })
}
