import { isPrompt } from '../../../shared/commands/prompt'
import { readShellsInFront } from '../../agent-programs/shells/shell-in-front'
import type { TerminalMirror } from '../../terminal/mirror/terminal-mirror'

/** How long a line may take to show itself after its last key. On a busy machine, shells are slow to echo it. */
const ECHO_MS = 2000
const LOOK_MS = 10

type Screens = Pick<TerminalMirror, 'flush' | 'hasAtPrompt' | 'bracketedPaste'>

/** Whether a line that was typed stands at a prompt of the shell in front, which will take it for a command. */
export async function isTypedCommand(
  terminalId: string,
  line: string,
  shellPid: number | undefined,
  screens: Screens,
): Promise<boolean> {
  if (shellPid === undefined) return false
  const inFront = await readShellsInFront(new Map([[shellPid, terminalId]]))
  return inFront?.get(terminalId) === true && showsAtPrompt(terminalId, line, screens)
}

/** What stands behind a prompt. */
export const BEHIND_PROMPT = /[$#%❯➜λ»>]\s+(\S.*)$/

/**
 * The command that an Enter is about to run: empty when it can't be told, null when no shell seems to read it. Where the keys don't
 * tell it, as with one from the shell's history, `typed` is empty, and the screen does, once it shows the end that was typed.
 */
export function commandAtPrompt(
  screens: Pick<TerminalMirror, 'hasAtPrompt' | 'bracketedPaste' | 'inputLine'>,
  terminalId: string,
  typed: string,
  end: string,
  /** What stood there before the line was begun. */
  prompt = '',
): string | null {
  const { before } = screens.inputLine(terminalId)
  const editing = screens.bracketedPaste(terminalId)
  // Some prompts go on behind their sign.
  const isBehind = prompt.trim() !== '' && before.startsWith(prompt)
  const shown = isBehind ? before.slice(prompt.length) : BEHIND_PROMPT.exec(before)?.[1]
  const line = typed.trim()
  // The first keys may have been for another program, such as the one that leaves it.
  const isWhole =
    line !== '' &&
    (screens.hasAtPrompt(terminalId, line, editing) !== null ||
      (shown !== undefined && line.startsWith(shown.trimEnd())))
  const isShown = shown && (before.trimEnd().endsWith(end.trimEnd()) || end.endsWith(shown))
  const command = isWhole ? line : isShown ? shown.trim() : ''
  if (command === '') return shown || isPrompt(before, editing) ? '' : null
  // Not all of it may be drawn yet.
  const isCommand = screens.hasAtPrompt(terminalId, command, editing) ?? isPrompt(before, editing)
  return isCommand ? command : null
}

async function showsAtPrompt(terminalId: string, line: string, screens: Screens): Promise<boolean> {
  const deadline = Date.now() + ECHO_MS
  for (;;) {
    await screens.flush(terminalId)
    const atPrompt = screens.hasAtPrompt(terminalId, line, screens.bracketedPaste(terminalId))
    if (atPrompt !== null || Date.now() >= deadline) return atPrompt ?? false
    await new Promise(resolve => setTimeout(resolve, LOOK_MS))
  }
}
