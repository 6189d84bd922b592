import type { AgentKind } from '../../shared/agents'
import { sessionFolder } from '../../shared/records/lists'
import { type RecordStore, storedWorkspaces } from '../records/store'

interface LinkedConversation {
  agent: AgentKind
  id: string
  folder: string
}

/** The conversations that sessions are linked to, for whoever asks for every session again and again. */
export class LinkedConversations {
  private links: Map<string, LinkedConversation> | null = null

  constructor(private readonly store: RecordStore) {
    store.on('changed', key => {
      if (key === 'workspaces') this.links = null
    })
  }

  /** Null when the session has none with this agent. */
  of(sessionId: string, agent: AgentKind): LinkedConversation | null {
    this.links ??= this.read()
    const link = this.links.get(sessionId)
    return link?.agent === agent ? link : null
  }

  private read() {
    const links = new Map<string, LinkedConversation>()
    for (const workspace of storedWorkspaces(this.store)) {
      for (const session of workspace.sessions) {
        const { id, cliToolName: agent, cliSessionId } = session
        if (!agent || !cliSessionId) continue
        links.set(id, { agent, id: cliSessionId, folder: sessionFolder({ workspace, session }) })
      }
    }
    return links
  }
}
