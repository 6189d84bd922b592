/*
 * Builds what phones are told about sessions from the stored workspaces, the relations between
 * sessions and what the dependencies report at that moment; nothing is kept between calls. The
 * list and the surroundings of one session both start from the sidebar's order and the same set of
 * unlisted ids, which are threads and hidden sessions. The list still has rows for these, marked
 * as threads, but they count for no folder or tree. The rows are made by phoneRow, the
 * surroundings by relatedForPhone.
 */
import type { AgentKind } from '../../../shared/agents'
import {
  isAnchored,
  type SessionRelation,
  sessionIndex,
  unlistedSessionIds,
} from '../../../shared/organisation/relations'
import { groupBySessionFolder, type SessionFolder } from '../../../shared/organisation/session-folders'
import { sessionForestFor } from '../../../shared/organisation/session-forest'
import { type SessionMention, sessionMentionsFor } from '../../../shared/organisation/session-mentions'
import {
  orderForAllSessions,
  sessionsInSidebarOrder,
  workspacesInLoadOrder,
} from '../../../shared/organisation/sidebar-order'
import type { PhoneRelatedResponse } from '../../../shared/phone/api'
import type { PhoneSessionsResponse } from '../../../shared/phone/sessions'
import type { SessionEntry } from '../../../shared/records/lists'
import type { Workspace } from '../../../shared/records/workspaces'
import type { RemoteConnectionState } from '../../../shared/remote/connection'
import type { SessionScreenStatus } from '../../../shared/session-screen-status'
import { type RecordStore, storedEntry, storedSettings, storedWorkspaces } from '../../records/store'
import { relatedForPhone } from './related'
import { phoneRow, phoneTemplateLogo } from './session-rows'

/**
 * Some of these functions are taken off the object and called alone, and list() spreads it into
 * another one. They therefore have to be own properties that don't rely on `this`, not methods of
 * a class instance.
 */
export interface PhoneSessionDependencies {
  store: RecordStore
  relations(): readonly SessionRelation[]
  sessionFolders(): readonly SessionFolder[]
  /** The sessions that the person looked at last, the latest first. */
  recentSessions(): readonly string[]
  /** The order that the window's sidebar shows; null until it has told it. */
  sidebarOrder(): readonly string[] | null
  /** What the agents do that aren't idle. */
  statuses(): readonly SessionScreenStatus[]
  hasTerminal(id: string): boolean
  hasExited(id: string): boolean
  /** Missing as long as sessions run on this machine only. */
  remoteState?: (id: string) => RemoteConnectionState | undefined
  /** The agent whose chat the session has. */
  agentOf(id: string): AgentKind | null
  /**
   * Questions and errors of agents go through this before they are put in a row.
   */
  maskLine(text: string): string
}

/** What phones see of all sessions. */
export class PhoneSessions {
  constructor(private readonly deps: PhoneSessionDependencies) {}

  find(id: string): { name: string; agent: AgentKind | null } | null {
    const found = storedEntry(this.deps.store, id)
    return found ? { name: found.session.name, agent: this.deps.agentOf(id) } : null
  }

  list(): PhoneSessionsResponse {
    const { store, relations, sessionFolders, recentSessions } = this.deps
    const workspaces = storedWorkspaces(store)
    const drawn = this.drawn(workspaces)
    const unlisted = unlistedSessionIds(relations(), workspaces)
    // Turned round, from the fork to its origin, because a row knows only its own id. If two
    // anchored relations lead to one session, the later one wins.
    const forkedFrom = new Map(
      relations()
        .filter(isAnchored)
        .map(({ from, to }) => [to, from]),
    )
    const isListed = ({ session }: SessionEntry) => !unlisted.has(session.id)
    const groups = groupBySessionFolder(orderForAllSessions(drawn, recentSessions()), sessionFolders())

    // Templates whose logo is missing, too long or no PNG get no entry, so hasLogo refuses them
    // and their rows name no template.
    const logos = new Map(
      (store.get('customTemplates') ?? []).flatMap(({ id, logo }) =>
        phoneTemplateLogo(logo) ? [[id, logo!] as const] : [],
      ),
    )
    // The spread has to come first: `statuses` is a function in the dependencies and is replaced
    // here by a map, in which each row finds its status by id.
    const context = {
      ...this.deps,
      isThread: (id: string) => unlisted.has(id),
      forkedFrom: (id: string) => forkedFrom.get(id),
      folderIds: new Set(sessionFolders().map(({ id }) => id)),
      statuses: new Map(this.deps.statuses().map(status => [status.sessionId, status])),
      hasLogo: (templateId: string) => logos.has(templateId),
    }
    const entries = [...groups.folders.flatMap(({ rows }) => rows), ...groups.unfiled]
    const sessions = entries.map(entry => phoneRow(entry, context))
    // A row has a templateId only if hasLogo agreed, so the lookup in `logos` below can't miss.
    // Each logo is sent once, however many rows share it.
    const shownLogos = new Set(sessions.flatMap(({ templateId }) => templateId ?? []))
    const nameOnly = ({ id, name }: SessionFolder) => ({ id, name })
    // A folder with nothing but unlisted sessions is missing from `sessionFolders`, although their
    // rows are sent. The tree is ordered without the recent ids, and is left out only if the
    // setting is exactly false, so an unset one shows it.
    return {
      sessions,
      ...(shownLogos.size > 0 && {
        templateLogos: Object.fromEntries([...shownLogos].map(id => [id, logos.get(id)!])),
      }),
      sessionFolders: groups.folders
        .filter(({ rows }) => rows.some(isListed))
        .map(({ folder }) => nameOnly(folder)),
      allSessionFolders: sessionFolders().map(nameOnly),
      ...(storedSettings(store).showSessionTree !== false && {
        tree: this.tree(orderForAllSessions(drawn, []).filter(isListed)),
      }),
    }
  }

  /** What is around a session; null without one. */
  related(id: string): PhoneRelatedResponse | null {
    const relations = this.deps.relations()
    const workspaces = storedWorkspaces(this.deps.store)
    const unlisted = unlistedSessionIds(relations, workspaces)
    // An unlisted session may still be the one asked about; relatedForPhone then adds it from all
    // workspaces.
    const listed = this.drawn(workspaces).filter(({ session }) => !unlisted.has(session.id))
    return relatedForPhone(relations, listed, workspaces, id)
  }

  mentions(sessionId: string, query: string): SessionMention[] {
    const { store, relations, recentSessions } = this.deps
    const workspaces = workspacesInLoadOrder(storedWorkspaces(store))
    const viewedIds = recentSessions()
    return sessionMentionsFor({ workspaces, relations: relations(), sessionId, viewedIds, query })
  }

  /** The sessions as the window's sidebar draws them, then those that it doesn't know yet. */
  private drawn(workspaces: readonly Workspace[]): SessionEntry[] {
    const { store, sidebarOrder } = this.deps
    const inLoadOrder = sessionsInSidebarOrder(
      workspacesInLoadOrder(workspaces),
      store.get('folders') ?? [],
      storedSettings(store),
    )
    const reported = sidebarOrder()
    if (!reported) return inLoadOrder
    // Looked up among all stored sessions, so a session that the window reports stays even if the
    // load order leaves it out.
    const byId = sessionIndex(workspaces)
    // Reported ids that the store doesn't know are dropped, and a repeated one keeps its first
    // place. If the window reports d, old and b, and `old` is unknown, d and b lead and the others
    // follow in load order.
    const drawn = new Map(reported.flatMap(id => (byId.has(id) ? [[id, byId.get(id)!] as const] : [])))
    return [...drawn.values(), ...inLoadOrder.filter(({ session }) => !drawn.has(session.id))]
  }

  private tree(entries: readonly SessionEntry[]): NonNullable<PhoneSessionsResponse['tree']> {
    const { rows, unlinked } = sessionForestFor(this.deps.relations(), entries)
    return {
      rows: rows.map(({ session, depth }) => ({ id: session.id, depth })),
      unlinked: unlinked.map(({ session }) => session.id),
    }
  }
}
