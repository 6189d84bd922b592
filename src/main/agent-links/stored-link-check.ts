import { AGENTS, type AgentKind, can } from '../../shared/agents'
import type { ConversationLink, TerminalSession } from '../../shared/records/workspaces'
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

const linksIn = (sessions: readonly TerminalSession[]): ConversationLink[] =>
  sessions.flatMap(session => [session, ...(session.missingLinks ?? [])]).filter(idOf)

/** The conversations of agents that have none of theirs in their folder: it must be another one than before. */
const elsewhere = (links: readonly ConversationLink[], isThere: Look) => {
  const agentsHere = new Set(links.filter(isThere).map(agentOf))
  return links.filter(link => !agentsHere.has(agentOf(link))).map(idOf)
}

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
   * looked for.
   */
  async validateCliSessionIds(): Promise<Map<string, string>> {
    log('Starting validation...')
    const isThere = this.look()
    const unused = await this.findUnused(isThere)

    const workspaces = storedWorkspaces(this.store)
    const sessions = workspaces.flatMap(workspace => workspace.sessions)
    const known = new Set(this.store.get('knownConversations') ?? elsewhere(linksIn(sessions), isThere))
    const linked = new Set(sessions.map(idOf))
    const lost = new Map<string, string>()
    let changed = false
    for (const session of sessions) {
      const { cliSessionId: id, missingLinks: missing = [] } = session
      const current = linkIn(session)
      const isGone = id !== undefined && isThere(current) === false
      const isFree = !id || isGone || unused.has(session.id)
      const back = isFree && missing.find(link => isThere(link) && !linked.has(idOf(link)))
      if (isGone || back) {
        // Of those that may never have had a word, the latest is enough.
        const left = missing.filter(link => link !== back && known.has(idOf(link)))
        unlink(session)
        session.missingLinks = [...(isGone ? [current] : []), ...left].slice(0, MOST_MISSING)
        if (back) linked.add(idOf(Object.assign(session, back)))
        changed = true
      }
      if (isGone) log(`CLEAR stale session ${id} (no file)`)
      if (session.cliSessionId) log(`KEEP session ${session.cliSessionId} (file exists)`)

      const last = session.missingLinks?.find(link => known.has(idOf(link)))
      const folder = last && this.data(agentOf(last))
      if (folder && !session.cliSessionId) lost.set(session.id, folder)
    }
    if (changed) this.store.set('workspaces', workspaces)
    this.note(known, isThere)
    return lost
  }

  /** Remembers which conversations there are: one that never had a file is only new, and not missed. */
  noteKnown(): void {
    this.note(new Set(this.store.get('knownConversations')), this.look())
  }

  private note(known: ReadonlySet<string>, isThere: Look): void {
    const ids = linksIn(storedWorkspaces(this.store).flatMap(workspace => workspace.sessions))
      .filter(link => known.has(idOf(link)) || isThere(link))
      .map(idOf)
    if (String(ids) !== String(this.store.get('knownConversations')))
      this.store.set('knownConversations', ids)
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
