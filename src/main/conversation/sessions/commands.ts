import { can } from '../../../shared/agents'
import type { ChatCommand } from '../../../shared/conversation/chat-command'
import { remoteHostLabel } from '../../../shared/remote/host-name'
import { isFolderInTime } from '../../disk/paths'
import type { ConversationDependencies } from '../dependencies'

/** No menu waits longer for another machine. */
const REMOTE_WAIT_MS = 1500

type Needs = Pick<ConversationDependencies, 'session' | 'listCommands' | 'remoteCommands'>

/** What a person can type at the start of a message to a session's agent. */
export class Commands {
  constructor(private readonly deps: Needs) {}

  /** What is known now; asks no other machine. */
  async known(sessionId: string): Promise<readonly ChatCommand[]> {
    const { session, listCommands, remoteCommands } = this.deps
    const found = session(sessionId)
    const agent = found?.cliToolName
    if (!found || !can(agent, 'listCommands')) return []
    if (found.remoteHost === undefined) {
      const folder = found.cwd && (await isFolderInTime(found.cwd)) ? found.cwd : undefined
      return listCommands(agent, folder)
    }
    return withBuiltins(remoteCommands?.cached(sessionId) ?? [], await listCommands(agent))
  }

  /** For the menu, which may also say why some are missing. */
  async list(sessionId: string): Promise<readonly ChatCommand[]> {
    const { session, listCommands, remoteCommands } = this.deps
    const { remoteHost: host, cliToolName: agent } = session(sessionId) ?? {}
    const known = await this.known(sessionId)
    if (host === undefined || !remoteCommands || !can(agent, 'listCommands')) return known

    const reading = remoteCommands
      .read(sessionId)
      .catch(() => ({ commands: [], unavailable: 'Host skills unavailable.' }))
    let timer: NodeJS.Timeout | undefined
    const tooLate = new Promise<null>(resolve => {
      timer = setTimeout(resolve, remoteCommands.waitMs ?? REMOTE_WAIT_MS, null)
    })
    const answer = await Promise.race([reading, tooLate])
    clearTimeout(timer)
    if (!answer) return [notice(`Reading skills on ${remoteHostLabel(host)}…`), ...known]
    const { commands, unavailable } = answer
    return [
      ...(unavailable ? [notice(unavailable)] : []),
      ...withBuiltins(commands, await listCommands(agent)),
    ]
  }
}

const notice = (description: string): ChatCommand => ({ name: '', description, source: 'notice' })

/** The host's own commands hide built-in ones of the same name. */
function withBuiltins(host: readonly ChatCommand[], agent: readonly ChatCommand[]): ChatCommand[] {
  const names = new Set(host.map(({ name }) => name))
  return [...host, ...agent.filter(({ name, source }) => source === 'builtin' && !names.has(name))]
}
