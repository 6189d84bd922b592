import type { Broadcast } from '../../bridge/types'
import { agentNamed } from '../../shared/agents'
import { nameOf } from '../../shared/commands/agent-command'
import type { SessionFolders } from '../organisation/session-folders'
import type { SessionRelations } from '../organisation/session-relations'
import type { RemoteSessionHosts, StartCommandReader } from '../records/add-session'
import { SessionRecords } from '../records/session-records'
import type { RecordStore } from '../records/store'
import type { TerminalMirror } from '../terminal/mirror/terminal-mirror'
import type { TerminalManager } from '../terminal/terminal-manager'
import { InFrontReader, type PendingInputReader } from '../typing/in-front'
import type { NoteApiInput } from '../typing/input-log/api-input-log'
import type { Connections } from '../typing/keyboard'
import { TerminalStarts } from '../typing/terminal-starts'
import { Typing } from '../typing/typing'
import { SessionForks } from './fork-session'
import { SessionOpener } from './open-session'

export interface HandsDependencies extends Connections {
  store: RecordStore
  broadcast: Broadcast
  terminals: TerminalManager
  mirror: TerminalMirror
  relations: SessionRelations
  sessionFolders: SessionFolders
  startCommands: StartCommandReader
  /** Missing where sessions run on this machine only. */
  newSessionHosts?: RemoteSessionHosts
  watchCodexStart(sessionId: string, baseCommand: string): void
  /** As `AgentActivities.restsSince`. */
  restsSince(terminalId: string): number
  pendingInput: PendingInputReader
  noteApiInput: NoteApiInput
  /** What part of the usual waits is taken: agents' stand-ins are quicker than the agents. */
  pace?: number
}

/**
 * What types into sessions and opens them for everybody but the person at the window: agents and scripts, chats, phones,
 * reviews and scheduled prompts. There is one, so they take turns.
 */
export class Hands {
  readonly records: SessionRecords
  readonly inFront: InFrontReader
  readonly starts: TerminalStarts
  readonly typing: Typing
  readonly opener: SessionOpener
  readonly forks: SessionForks

  constructor(deps: HandsDependencies) {
    const records = new SessionRecords(deps.store, deps.broadcast)
    const inFront = new InFrontReader({
      ...deps,
      recordedAgent: id => {
        const { cliToolName, remote, initialCommand = '' } = records.findSession(id)?.session ?? {}
        // Its conversation may not be known yet.
        return (
          cliToolName ?? remote?.conversation?.agent ?? agentNamed(nameOf(initialCommand.split(' ', 1)[0]!))
        )
      },
    })
    const starts = new TerminalStarts({ ...deps, inFront })
    const typing = new Typing({ ...deps, records, inFront, starts })
    this.records = records
    this.inFront = inFront
    this.starts = starts
    this.typing = typing
    this.opener = new SessionOpener({ ...deps, records, starts, typing })
    this.forks = new SessionForks({ ...deps, records, starts, typing })
  }
}
