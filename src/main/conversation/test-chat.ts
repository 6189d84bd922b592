/*
 * Builds a ConversationService for a test on top of the control API's test service, with agent
 * data, drafts and environment variables pointing into the test's home and folder. What the
 * service reports or asks for is collected in `changes` and `forks`, so a test can look at it
 * afterwards. `open` starts an agent in a terminal and hands back readers for that one session,
 * and `link` writes to the stored session what a test wants the service to find there. Cleanup is
 * registered in here and runs in reverse order of registration.
 */
import { randomUUID } from 'node:crypto'
import { copyFileSync, mkdtempSync, readdirSync, readFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { expect, onTestFinished, vi } from 'vitest'
import { eventually } from '../../../test/eventually'
import type { AgentKind } from '../../shared/agents'
import type { ConversationSnapshot } from '../../shared/conversation/snapshot'
import { threadForkedAt } from '../../shared/organisation/relations'
import { findSession, sessionFolder } from '../../shared/records/lists'
import type { TerminalSession } from '../../shared/records/workspaces'
import { PACE, startService } from '../control-api/test-service'
import { Drafts } from '../drafts/drafts'
import type { OpenForkInput } from '../new-sessions/fork-session'
import { TranscriptReader } from '../transcript/transcript-reader'
import { ConversationService } from './conversation-service'
import type { ConversationDependencies } from './dependencies'

/** The service with the control API's typing, real terminals and agents' stand-ins in them. */
export function startChats(dependencies: Partial<ConversationDependencies> = {}) {
  const keepers: Drafts[] = []
  // The last to end. One that still has something to save would go on trying in the tests after this one. A disk may hang.
  onTestFinished(async () => {
    // Waits until the drafts are on disk, but a second at most, so that a hanging disk can't hold
    // up the test run.
    await Promise.race([Promise.all(keepers.map(keeper => keeper.saved())), sleep(1000)])
  })
  // Each keeper opened here joins the list that the hook above waits for, the ones of `nextStart`
  // too.
  const openDrafts = (file: string) => {
    const keeper = new Drafts(file)
    keepers.push(keeper)
    return keeper
  }
  const api = startService()
  const home = homedir()
  const { hands, store, host, mirror, inputs, relations, activities, folder } = api
  const agentFiles = join(home, '.agents')
  // All three agents share one folder below the home, which is also where the transcript reader
  // looks for them.
  for (const name of ['CLAUDE_CONFIG_DIR', 'CODEX_HOME', 'ANTIGRAVITY_APP_DATA_DIR']) {
    vi.stubEnv(name, agentFiles)
  }
  vi.stubEnv('OPENCODE_DB', join(home, 'opencode.db'))
  const changes: { id: string; revision: number }[] = []
  const forks: OpenForkInput[] = []
  const find = (id: string) => findSession(store.get('workspaces')!, id)
  const keptIn = join(folder, 'drafts.json')
  const keeper = openDrafts(keptIn)
  const all: ConversationDependencies = {
    session: id => {
      const found = find(id)
      if (!found) return null
      const { cliFolder } = found.session
      // An agent that runs in another folder than its session has `cliFolder`; then that is the
      // `cwd`, and `otherFolder` tells a fork to change into it first.
      return { ...found.session, cwd: cliFolder ?? sessionFolder(found), otherFolder: cliFolder }
    },
    reader: new TranscriptReader({
      // OpenCode is read from one database file, the others from a folder.
      data: agent => (agent === 'opencode' ? join(home, 'opencode.db') : agentFiles),
      relocateMs: 0,
    }),
    listCommands: async () => [],
    home,
    mirror,
    terminals: host,
    typing: hands.typing,
    inFront: hands.inFront.read,
    readerOnceStarted: hands.starts.readerOnceStarted,
    ownState: id => activities.ownState(id),
    restsSince: id => activities.restsSince(id),
    isShellInFront: id => activities.isShellInFront(id),
    resolveAlias: () => undefined,
    // Notes the request before passing it on. A test that brings its own `openFork` replaces this
    // one through the spread below, and `forks` then stays empty.
    openFork: input => {
      forks.push(input)
      return hands.forks.openFork(input)
    },
    markApiTurns: (id, turns) => inputs.mark(id, turns, () => undefined),
    threadForkedAt: id => threadForkedAt(relations.list(), id),
    onChange: (id, revision) => changes.push({ id, revision }),
    attachmentRoot: () => join(folder, 'orvane-chat'),
    keeper,
    pace: PACE,
    ...dependencies,
  }
  const chats = new ConversationService(all)
  /** The chats as the next start finds them, if this one ends now. */
  const nextStart = async () => {
    // The copy is taken from the disk, so whatever is still unsaved has to be written first.
    await keeper.saved()
    // This one goes on writing to its own.
    const copy = join(mkdtempSync(join(folder, 'next-')), 'drafts.json')
    copyFileSync(keptIn, copy)
    return new ConversationService({ ...all, keeper: openDrafts(copy) })
  }
  // Registered after the wait for the drafts, so it runs before it: the service stops first, then
  // its last drafts are saved.
  onTestFinished(() => {
    chats.stop()
    vi.unstubAllEnvs()
  })

  const link = (id: string, fields: Partial<TerminalSession>) => {
    const workspaces = store.get('workspaces')!
    Object.assign(findSession(workspaces, id)!.session, fields)
    store.set('workspaces', workspaces)
  }

  /** Opens a session whose agent is ready, and links its conversation. `keys` answers what was typed there. */
  const open = async (agent: AgentKind, script?: string) => {
    // A log folder for each opened agent, so that `keys` reads nothing that was typed into another
    // one.
    const logs = mkdtempSync(join(folder, 'keys-'))
    const conversation = randomUUID()
    // Claude takes its conversation id at the start, so it can be linked at once. For the others
    // the test has to link the id once there is one.
    const start = agent === 'claude' ? `claude --session-id ${conversation}` : agent
    const { id, heard, tell } = await api.openAgent(`ORVANE_AGENT_LOG=${logs} ${start}`, script)
    link(id, { cliToolName: agent, ...(agent === 'claude' && { cliSessionId: conversation }) })
    // The logs hold raw bytes as latin1 text, one JSON object a line. Turning them back into bytes
    // before decoding keeps longer characters whole: é is logged as the two characters Ã© and
    // comes out as é.
    const keys = () =>
      readdirSync(logs)
        .flatMap(name => readFileSync(join(logs, name), 'utf8').split('\n'))
        .filter(Boolean)
        .map(line => Buffer.from(JSON.parse(line).bytes, 'latin1').toString())
        .join('')
    // Asks again until the named fields match; the fields left out don't matter.
    const shows = (expected: Partial<Record<keyof ConversationSnapshot, unknown>>) =>
      eventually(async () => expect(await chats.getConversation(id)).toMatchObject(expected))
    return { id, heard, tell, keys, shows }
  }
  return { ...api, chats, keeper, nextStart, changes, forks, link, open }
}
