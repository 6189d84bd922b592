import { agyDataDir } from '../../agent-programs/agy/files'
import { claudeConfigDir } from '../../agent-programs/claude/files'
import { codexHome } from '../../agent-programs/codex/rollouts'
import { opencodeDatabasePath } from '../../agent-programs/opencode/files'
import { intervalSetting } from '../../interval-setting'
import { type RecordStore, storedWorkspaces } from '../../records/store'
import type { CodexCaptures } from '../codex/captures'
import type { ConversationLinks } from '../conversation-links'
import { AgySessionSync } from './agy-session-sync'
import { ClaudeSessionSync } from './claude-session-sync'
import { CodexSessionSync } from './codex-session-sync'
import { OpencodeSessionSync } from './opencode-session-sync'

interface SessionSyncsDependencies {
  store: RecordStore
  links: Pick<ConversationLinks, 'noteClaudeConversation' | 'noteAgyConversation' | 'noteOpencodeSession'>
  captures: Pick<CodexCaptures, 'noteCodexConversation'>
  env: NodeJS.ProcessEnv
  homeFolder: string
  /** The terminals' shells by process id. */
  listPtyPids(): ReadonlyMap<number, string>
  /** A terminal's window title as its program last set it. */
  title(terminalId: string): string | undefined
}

export interface SessionSyncs {
  start(): void
  stop(): void
  /** Whatever the session's agent has open is to be linked again, also what was linked before. */
  forget(sessionId: string): void
}

/** What links the conversations that agents have open in the terminals, for as long as the application runs. */
export function createSessionSyncs(dependencies: SessionSyncsDependencies): SessionSyncs {
  const { store, links, captures, env, homeFolder, listPtyPids, title } = dependencies
  // A remote session is never linked to what runs here: without it nothing is reported for it twice.
  const storedLinks = () => {
    const sessions = storedWorkspaces(store).flatMap(workspace => workspace.sessions)
    return new Map(sessions.filter(({ remote }) => !remote).map(session => [session.id, session]))
  }
  const terminals = { storedLinks, ptyPids: listPtyPids }
  const syncs = [
    new ClaudeSessionSync({
      ...terminals,
      configDir: () => claudeConfigDir(env, homeFolder),
      intervalMs: intervalSetting(env['ORVANE_CLAUDE_SYNC_MS']),
      onConversation: links.noteClaudeConversation,
    }),
    new CodexSessionSync({
      ...terminals,
      codexHome: () => codexHome(env, homeFolder),
      intervalMs: intervalSetting(env['ORVANE_CODEX_SYNC_MS']),
      onConversation: captures.noteCodexConversation,
    }),
    new AgySessionSync({
      ...terminals,
      dataDir: () => agyDataDir(env, homeFolder),
      intervalMs: intervalSetting(env['ORVANE_AGY_SYNC_MS']),
      onConversation: links.noteAgyConversation,
    }),
    new OpencodeSessionSync({
      ...terminals,
      defaultStore: () => opencodeDatabasePath(env, homeFolder),
      title,
      intervalMs: intervalSetting(env['ORVANE_OPENCODE_SYNC_MS']),
      onSession: links.noteOpencodeSession,
    }),
  ]
  return {
    start() {
      for (const sync of syncs) sync.start()
    },
    stop() {
      for (const sync of syncs) sync.stop()
    },
    forget(sessionId) {
      for (const sync of syncs) sync.forget(sessionId)
    },
  }
}
