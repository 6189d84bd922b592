import type { AgentKind } from '../../../shared/agents'
import { agyDataDir } from '../../agent-programs/agy/files'
import { openAgyConversations } from '../../agent-programs/agy/open-conversation'
import { claudeConfigDir } from '../../agent-programs/claude/files'
import { codexHome } from '../../agent-programs/codex/rollouts'
import { ShownCodexConversations } from '../../agent-programs/codex/shown-conversations'
import { opencodeDatabasePath } from '../../agent-programs/opencode/files'
import { intervalSetting } from '../../interval-setting'
import { type RecordStore, storedWorkspaces } from '../../records/store'
import type { CodexCaptures } from '../codex/captures'
import type { ConversationLinks } from '../conversation-links'
import type { PendingAgents } from '../pending-agents'
import { ClaudeSessionSync } from './claude-session-sync'
import { HOME_SCREEN_TITLE, ShownOpencodeConversations } from './opencode-conversations'
import { RunningAgentsSync } from './running-agents-sync'
import type { SessionSync } from './session-sync'

interface SessionSyncsDependencies {
  store: RecordStore
  links: Pick<ConversationLinks, 'noteClaudeConversation' | 'noteConversation' | 'noteStart'>
  captures: Pick<CodexCaptures, 'noteCodexConversation'>
  pending: Pick<PendingAgents, 'note'>
  env: NodeJS.ProcessEnv
  homeFolder: string
  /** The terminals' shells by process id. */
  listPtyPids(): ReadonlyMap<number, string>
  /** A terminal's window title as its program last set it. */
  title(terminalId: string): string | undefined
  /** What may be messages to an agent on its terminal's screen, the latest one last. */
  messages(terminalId: string, agent: AgentKind): readonly string[]
}

export interface SessionSyncs {
  start(): void
  stop(): void
  /** Looks once more before the terminals end, so that what was begun a moment ago is gone on with next time. */
  look(): Promise<void>
  /** The person, or somebody for them, has sent something: it may have begun a conversation. */
  noteSent(): void
  /** A terminal has this title now. */
  noteTitle(title: string): void
  /** The hook of a Claude Code in that terminal told that it goes on with this conversation. */
  noteClaudeChange(terminalId: string, conversationId: string, folder: string | null): void
  /** Whatever the session's agent has open is to be linked again, also what was linked before. */
  forget(sessionId: string): void
}

/**
 * After a command such as /clear, a chat shows the former conversation for as long. Others tell less of themselves, so that more
 * has to be looked at.
 */
const INTERVALS_MS: Readonly<Record<AgentKind, number>> = {
  claude: 2_000,
  codex: 2_000,
  agy: 5_000,
  opencode: 5_000,
}

/** So long an agent takes to write down what was sent. */
const WRITTEN_MS = 300
/** By then, what a new title belongs to is on the screen. */
const DRAWN_MS = 1000

/** What links the conversations that agents have open in the terminals, for as long as the application runs. */
export function createSessionSyncs(dependencies: SessionSyncsDependencies): SessionSyncs {
  const { store, links, captures, pending, env, homeFolder, listPtyPids, title, messages } = dependencies
  // A remote session is never linked to what runs here: without it nothing is reported for it twice.
  const storedLinks = () => {
    const sessions = storedWorkspaces(store).flatMap(workspace => workspace.sessions)
    return new Map(sessions.filter(({ remote }) => !remote).map(session => [session.id, session]))
  }
  const shared = (agent: AgentKind) => ({
    storedLinks,
    ptyPids: listPtyPids,
    intervalMs: intervalSetting(env[`ORVANE_${agent.toUpperCase()}_SYNC_MS`]) ?? INTERVALS_MS[agent],
  })
  const running = (agent: AgentKind) => ({
    ...shared(agent),
    onUntold: (...start: [terminalId: string, command: string, argv: string]) =>
      links.noteStart(agent, ...start),
  })
  const codexConversations = new ShownCodexConversations(() => codexHome(env, homeFolder), {
    title,
    message: id => messages(id, 'codex').at(-1) ?? null,
  })
  const agyConversations = openAgyConversations(() => agyDataDir(env, homeFolder))
  const opencodeConversations = new ShownOpencodeConversations(() => opencodeDatabasePath(env, homeFolder), {
    title,
    messages: id => messages(id, 'opencode'),
  })
  const claude = new ClaudeSessionSync({
    ...shared('claude'),
    configDir: () => claudeConfigDir(env, homeFolder),
    onConversation: links.noteClaudeConversation,
  })
  const byAgent: Readonly<Record<AgentKind, SessionSync>> = {
    claude,
    codex: new RunningAgentsSync('codex', codexConversations, {
      ...running('codex'),
      onConversation: captures.noteCodexConversation,
    }),
    agy: new RunningAgentsSync('agy', agyConversations, {
      ...running('agy'),
      onConversation: (...found) => links.noteConversation('agy', ...found),
    }),
    opencode: new RunningAgentsSync('opencode', opencodeConversations, {
      ...running('opencode'),
      onConversation: (...found) => links.noteConversation('opencode', ...found),
      onNew: terminalIds => pending.note('opencode', terminalIds),
    }),
  }
  const syncs = Object.values(byAgent)
  const look = async (isThorough?: boolean) => {
    await Promise.all(syncs.map(sync => sync.look(isThorough)))
  }
  let nextLook: NodeJS.Timeout | undefined
  return {
    start() {
      for (const sync of syncs) sync.start()
    },
    stop() {
      clearTimeout(nextLook)
      for (const sync of syncs) sync.stop()
    },
    look: () => look(true),
    noteSent() {
      nextLook ??= setTimeout(() => {
        nextLook = undefined
        void look()
      }, WRITTEN_MS).unref()
    },
    noteTitle(title) {
      if (title !== HOME_SCREEN_TITLE) return
      // Only now can a new OpenCode be shown as a chat. The title comes before the screen: after "/new", that still shows the former
      // conversation, whose title says nothing more.
      void byAgent.opencode.look()
      setTimeout(() => void byAgent.opencode.look(true), DRAWN_MS).unref()
    },
    noteClaudeChange: (...change) => void claude.noteChange(...change),
    forget(sessionId) {
      for (const sync of syncs) sync.forget(sessionId)
    },
  }
}
