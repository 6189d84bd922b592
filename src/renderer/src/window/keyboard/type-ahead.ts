import type { TerminalSession } from '../../../../shared/records/workspaces'
import { requestTerminalInput } from '../../terminal/page-events'
import { isMac } from '../../ui/mac'

/** How long a new terminal may take until it has the keyboard. */
const PATIENCE_MS = 2000

const KEYS: Readonly<Record<string, string | undefined>> = { Enter: '\r', Tab: '\t', Backspace: '\x7f' }

/** What was typed for the newest terminal that is on its way; null while none is. */
let typed: { text: string } | null = null

/** Keeps the key for the terminal that is on its way. Answers whether it did. */
export function typedAhead({ key, ctrlKey, altKey, metaKey }: KeyboardEvent): boolean {
  const text = key.length === 1 ? key : KEYS[key]
  if (typed === null || text === undefined || ctrlKey || metaKey || (altKey && !isMac)) return false
  typed.text += text
  return true
}

/**
 * Until the new terminal has the keyboard, the session before it does. An agent there would take what is typed for the
 * new one, perhaps as an answer.
 */
export async function typeAheadInto(opening: Promise<TerminalSession | null>): Promise<void> {
  const own = { text: '' }
  typed = own
  try {
    const session = await opening
    if (!session) return
    await keyboardIn(session.id)
    if (own.text) requestTerminalInput(session.id, own.text)
  } finally {
    if (typed === own) typed = null
  }
}

function keyboardIn(sessionId: string): Promise<void> {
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
