import { AGENTS, type AgentKind } from '../../shared/agents'
import { AGENT_PROGRAMS } from '../agent-programs/programs'
import { type RecordStore, storedWorkspaces } from '../records/store'
import { unlink } from './conversation-links'

/**
 * Removes the links to conversations that are gone from the disk. Where an agent's conversations can't all be listed,
 * nothing is known to be gone, and its links stay.
 */
export function validateCliSessionIds(store: RecordStore, env: NodeJS.ProcessEnv, home: string): void {
  const log = (text: string) => console.log(`[validateCliSessionIds] ${text}`)
  log('Starting validation...')
  const list = (agent: AgentKind): ReadonlySet<string> | null => {
    const { dataPath, conversationIds } = AGENT_PROGRAMS[agent]
    const data = dataPath(env, home)
    if (!conversationIds || data === null) return null
    const ids = conversationIds(data)
    const { shortName } = AGENTS[agent]
    if (ids) log(`Found ${ids.size} session(s) in ${shortName} storage`)
    else log(`${shortName} storage unavailable; preserving ${shortName} ids`)
    return ids
  }
  const listed = new Map<AgentKind, ReadonlySet<string> | null>()

  const workspaces = storedWorkspaces(store)
  let changed = false
  for (const session of workspaces.flatMap(workspace => workspace.sessions)) {
    // In early records only Claude Code's conversations had ids, and no agent was named.
    const { cliSessionId: id, cliToolName: agent = 'claude' } = session
    if (!id) continue
    if (!listed.has(agent)) listed.set(agent, list(agent))
    const ids = listed.get(agent)
    if (!ids) continue
    if (ids.has(id.toLowerCase())) {
      log(`KEEP session ${id} (file exists)`)
      continue
    }
    log(`CLEAR stale session ${id} (no file)`)
    unlink(session)
    changed = true
  }
  if (changed) store.set('workspaces', workspaces)
}
