import type { AgentKind } from '../../shared/agents'
import { isInteractiveAgy } from '../agent-programs/agy/command'
import type { ForegroundAgent } from '../agent-programs/foreground-agent'
import { isInteractiveOpencode } from '../agent-programs/opencode/command'
import type { InputBoxReading } from '../agent-programs/screen/input-box'
import type { TerminalMirror } from '../terminal/mirror/terminal-mirror'

/** Who reads what is typed; null for a program that is not known. */
export type Reader = AgentKind | 'shell' | null

export type InputBoxes = Pick<TerminalMirror, 'inputBox' | 'codexInput' | 'opencodeInput'>

/** As the process in front tells: a session's own record knows of a new agent only after its first message. */
export function readerIn({ kind, argv = '' }: ForegroundAgent): Reader {
  if (kind === 'claude' || kind === 'codex' || kind === 'shell') return kind
  if (isInteractiveOpencode(argv)) return 'opencode'
  return isInteractiveAgy(argv) ? 'agy' : null
}

/** The reader's input box, or null when it shows none. */
export function readPromptBox(boxes: InputBoxes, terminalId: string, reader: Reader): InputBoxReading | null {
  if (reader === 'shell') return null
  if (reader === 'codex') return boxes.codexInput(terminalId)
  return reader === 'opencode' ? boxes.opencodeInput(terminalId) : boxes.inputBox(terminalId)
}
