import type { AgentKind } from '../../shared/agents'
import type { ForegroundAgent } from '../agent-programs/foreground-agent'
import { agentRunBy } from '../agent-programs/programs'
import type { InputBoxReading } from '../agent-programs/screen/input-box'
import type { TerminalMirror } from '../terminal/mirror/terminal-mirror'

/** Who reads what is typed; null for a program that is not known. */
export type Reader = AgentKind | 'shell' | null

export type InputBoxes = Pick<TerminalMirror, 'inputBox'>

/** As the process in front tells: a session's own record knows of a new agent only after its first message. */
export function readerIn({ kind, argv = '' }: ForegroundAgent): Reader {
  if (kind === 'claude' || kind === 'codex' || kind === 'shell') return kind
  return agentRunBy(argv)
}

/** The reader's input box, or null when it shows none. */
export function readPromptBox(boxes: InputBoxes, terminalId: string, reader: Reader): InputBoxReading | null {
  return reader === 'shell' ? null : boxes.inputBox(terminalId, reader ?? undefined)
}
