import { AGENTS, type AgentKind, can } from '../../shared/agents'
import type { ConversationLink } from '../../shared/records/workspaces'
import { AGENT_PROGRAMS } from '../agent-programs/programs'
import { type RecordStore, storedWorkspaces } from '../records/store'
import { linkIn, unlink } from './conversation-links'
import { ConversationFiles } from './conversations/conversation-files'

/** Most of them were deleted, and never come back. */
const MOST_MISSING = 10

/** Null where an agent's conversations can't all be listed, and nothing is known to be gone. */
type Look = (link: ConversationLink) => boolean | null

const log = (text: string) => console.log(`[validateCliSessionIds] ${text}`)
const idOf = ({ cliSessionId = '' }: ConversationLink) => cliSessionId.toLowerCase()
/** In early records only Claude Code's conversations had ids, and no agent was named. */
const agentOf = ({ cliToolName = 'claude' }: ConversationLink): AgentKind => cliToolName

/** Compares the sessions' links with the conversations on the disk. */
export class StoredLinkCheck {
  constructor(
    private readonly store: RecordStore,
    /** Where an agent keeps its files. */
    private readonly data: (agent: AgentKind) => string | null,
  ) {}

  /**
   * Sets links aside whose conversations aren't there, and takes back those that are there again: agents delete old ones, and
   * with another folder, as for a second account, they have others. Answers for the sessions that lack theirs where it was
   * looked for. `learnFolders` is awaited before the first one is given up: it may tell where else an agent keeps them.
   */
  async validateCliSessionIds(learnFolders?: () => Promise<void>): Promise<Map<string, string>> {
    log('Starting validation...')
    let isThere = this.look()
    const stored = storedWorkspaces(this.store).flatMap(workspace => workspace.sessions)
    if (learnFolders && stored.some(session => session.cliSessionId && isThere(session) === false)) {
      await learnFolders()
      isThere = this.look()
    }
    const unused = await this.findUnused(isThere)

    const workspaces = storedWorkspaces(this.store)
    const sessions = workspaces.flatMap(workspace => workspace.sessions)
    const linked = new Set(sessions.map(idOf))
    const wasThere = this.readKnown(sessions, isThere)
    const lost = new Map<string, string>()
    for (const session of sessions) {
      const { cliSessionId: id, missingLinks: missing = [] } = session
      const current = linkIn(session)
      const isGone = id !== undefined && isThere(current) === false
      const isFree = !id || isGone || unused.has(session.id)
      const back = isFree && missing.find(link => isThere(link) && !linked.has(idOf(link)))
      if (isGone || back) {
        const left = isGone && wasThere(current) ? [current] : []
        const others = [...left, ...missing.filter(link => link !== back)].slice(0, MOST_MISSING)
        unlink(session)
        delete session.missingLinks
        Object.assign(session, back, others.length > 0 && { missingLinks: others })
        if (back) linked.add(idOf(back))
      }
      if (isGone) log(`CLEAR stale session ${id} (no file)`)
      if (session.cliSessionId) log(`KEEP session ${session.cliSessionId} (file exists)`)

      const last = session.cliSessionId ? undefined : session.missingLinks?.[0]
      const folder = last && this.data(agentOf(last))
      if (folder) lost.set(session.id, folder)
    }
    this.store.change({ workspaces, knownConversations: undefined })
    return lost
  }

  /** Remembers at the end which conversations there are: nobody misses one in which nothing was ever said. */
  noteKnown(): void {
    const isThere = this.look()
    const sessions = storedWorkspaces(this.store).flatMap(workspace => workspace.sessions)
    const known = sessions.filter(session => session.cliSessionId && isThere(session) !== false)
    this.store.set('knownConversations', known.map(idOf))
  }

  /**
   * Tells whether a conversation was there at the end of the last run. Where that had no time to note it, all of an agent's were
   * whose folder has none of them now: it must be another one.
   */
  private readKnown(
    sessions: readonly ConversationLink[],
    isThere: Look,
  ): (link: ConversationLink) => boolean {
    const known = this.store.get('knownConversations')
    if (known) return link => known.includes(idOf(link))
    const agentsHere = new Set(sessions.filter(isThere).map(agentOf))
    return link => !agentsHere.has(agentOf(link))
  }

  private look(): Look {
    const listed = new Map<AgentKind, ReadonlySet<string> | null>()
    return link => {
      const agent = agentOf(link)
      if (!listed.has(agent)) listed.set(agent, this.list(agent))
      return listed.get(agent)?.has(idOf(link)) ?? null
    }
  }

  private list(agent: AgentKind): ReadonlySet<string> | null {
    const { conversationIds } = AGENT_PROGRAMS[agent]
    const data = this.data(agent)
    if (!conversationIds || data === null) return null
    const ids = conversationIds(data)
    const { shortName } = AGENTS[agent]
    if (ids) log(`Found ${ids.size} session(s) in ${shortName} storage`)
    else log(`${shortName} storage unavailable; preserving ${shortName} ids`)
    return ids
  }

  /** The sessions whose conversation has a file in which nobody said anything, while an earlier one is there again. */
  private async findUnused(isThere: Look): Promise<Set<string>> {
    const folder = (agent: AgentKind) => () => this.data(agent) ?? ''
    const files = new ConversationFiles({ codexHome: folder('codex'), claudeConfigDir: folder('claude') })
    const unused = new Set<string>()
    for (const session of storedWorkspaces(this.store).flatMap(workspace => workspace.sessions)) {
      const { id, cwd, cliSessionId, missingLinks } = session
      const agent = agentOf(session)
      if (!cliSessionId || !can(agent, 'keepFlags') || !isThere(session) || !missingLinks?.some(isThere))
        continue
      if (!(await files.find(agent, cliSessionId, cwd))) unused.add(id)
    }
    return unused
  }
}
