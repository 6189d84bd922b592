import type { RunningProcess } from './processes/agent-processes'
import type { ProcessRow } from './processes/process-table'
import type { InputBoxReading } from './screen/input-box'
import type { TerminalScreen } from './screen/terminal-screen'

/** A part of a text, as a program takes it. The path of a picture that is pasted by itself becomes that picture. */
export interface TextPiece {
  text: string
  as: 'paste' | 'keys' | 'picture'
}

/** What the main process asks of an agent's program. */
export interface AgentProgram {
  /** Where it keeps its files; null when it keeps none. */
  dataPath(env: NodeJS.ProcessEnv, home: string): string | null
  /** The ids of all conversations there, in lower case; null when some can't be listed. Missing where others may exist elsewhere. */
  conversationIds?(data: string): ReadonlySet<string> | null
  /** Whether a process with these arguments talks with whoever sits at its terminal. */
  isInteractive(argv: string): boolean
  /** What its input box holds; null when it shows none. */
  readBox(screen: TerminalScreen): InputBoxReading | null
  /**
   * Whether the cursor stands in its own input box, which then takes what is typed. Null where the cursor doesn't tell, and
   * only the words on the screen do. `isTelling`: it has stood there since the program was started, so its place always tells.
   */
  hasCursorInBox(screen: TerminalScreen, isTelling?: boolean): boolean | null
  /** In what pieces it takes a text, one after another. `hasCursor` is what `hasCursorInBox` has just said. */
  piecesOf(text: string, hasCursor: boolean | null): readonly TextPiece[]
  /**
   * What sends a text behind the answer that it writes, while Enter would cut that off. Null while it wouldn't, undefined while
   * the screen doesn't tell. `title` is its terminal's.
   */
  queueKey?(screen: TerminalScreen, title: string | undefined): string | null | undefined
  /**
   * What is typed right before Enter, one after another, where that would otherwise not send the text in the input box; none where
   * it would. `queues`: its `queueKey` is pressed in place of Enter.
   */
  keysBeforeEnter?(screen: TerminalScreen, queues: boolean): readonly string[]
  /** Of a text with several lines, only the first one is read. */
  readsFirstLine?: true
  /** The messages to it that its screen shows, the latest one last. There may be other texts among them. */
  readMessages?(screen: TerminalScreen): string[]
  /** What a running one says that it does: null when it says nothing, undefined while that can't be read. */
  ownState?(process: RunningProcess): OwnState | null | undefined
  /** The same from its terminal's title, which it sets anew with each change. */
  stateInTitle?(title: string): OwnState['state'] | null
  /** The version of a running one; null when it doesn't say. */
  versionOf?(process: RunningProcess): string | null
  /** It shows its cursor only where the person has turned to it, and may lose the first of two pieces of a text. */
  isFormer?(process: RunningProcess): boolean
}

export interface OwnState {
  state: 'working' | 'waiting' | 'idle'
  /** In milliseconds since the epoch; 0 when it doesn't say. */
  since: number
}

/** An agent that runs in a terminal. */
export interface RunningAgent {
  terminalId: string
  pid: number
  /** In milliseconds since the epoch, in whole seconds. */
  startedAt: number
  argv: string
  cwd: string | null
  files: readonly string[]
}

/** Tells which conversations an agent's processes show, by the files that they have open or by what else there is. */
export interface OpenConversations {
  /** Changes whenever a conversation is opened or begun; null while there can be none. */
  mark(now: number, terminalIds: readonly string[]): string | null
  /** For each of those that run, the conversation that it shows; null when it can't be told. `processes` are all that there are. */
  of(running: readonly RunningAgent[], processes: readonly ProcessRow[]): Promise<(string | null)[]>
  /** Whether an agent shows that it waits for the first message of a conversation. */
  isNew?(agent: RunningAgent): boolean
  /** What starts the agent again as that process was started, without the part that names the conversation. */
  startCommand(argv: string): string
}
