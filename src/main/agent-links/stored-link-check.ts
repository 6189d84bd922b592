import { agyConversationExists } from '../agent-programs/agy/files'
import { claudeConversations } from '../agent-programs/claude/files'
import { codexConversations } from '../agent-programs/codex/rollouts'
import { type RecordStore, storedWorkspaces } from '../records/store'
import { unlink } from './conversation-links'

export interface AgentFolders {
  claudeConfigDir: string
  codexHome: string
  agyDataDir: string
}

/**
 * Removes the links to conversations that are gone from the disk. Where an agent's folder cannot be read nothing
 * is known to be gone, and its links stay. OpenCode's are not looked at.
 */
export function validateCliSessionIds(store: RecordStore, folders: AgentFolders): void {
  const log = (text: string) => console.log(`[validateCliSessionIds] ${text}`)
  log('Starting validation...')
  const claude = claudeConversations(folders.claudeConfigDir)
  if (!claude.complete) log('Claude storage unavailable; preserving Claude ids')
  log(`Found ${claude.ids.size} session(s) in Claude storage`)
  const codex = codexConversations(folders.codexHome)

  const workspaces = storedWorkspaces(store)
  let changed = false
  for (const session of workspaces.flatMap(workspace => workspace.sessions)) {
    const id = session.cliSessionId
    if (!id || session.cliToolName === 'opencode') continue
    if (session.cliToolName === 'agy') {
      if (agyConversationExists(folders.agyDataDir, id) !== false) continue
      log(`CLEAR stale agy conversation ${id} (no ledger)`)
    } else {
      const isCodex = session.cliToolName === 'codex'
      const exists = isCodex ? codex.ids.has(id.toLowerCase()) : claude.ids.has(id)
      if (exists) log(`KEEP session ${id} (file exists)`)
      if (exists || !(isCodex ? codex : claude).complete) continue
      log(`CLEAR stale session ${id} (no file)`)
    }
    unlink(session)
    changed = true
  }
  if (changed) store.set('workspaces', workspaces)
}
