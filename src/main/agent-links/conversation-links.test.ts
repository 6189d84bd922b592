/*
 * Checks how a terminal session's link to an agent conversation is stored, checked against the
 * disk at start and turned into a resume command, with a real record store in a temporary folder.
 * Most tests fill the store through `setSessions()`, let one of the classes act, and read the
 * result back through `storedLinks()` or the broadcast mock. The classes share no state but that
 * store, so a test may build another instance over it halfway. The last group replaces the clock
 * and the foreground agent to follow a typed Codex resume.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import type { Broadcast } from '../../bridge/types'
import type { TerminalSession } from '../../shared/records/workspaces'
import { openStore, type RecordStore } from '../records/store'
import { CodexResumeCheck } from './codex/resume-check'
import { ConversationLinks } from './conversation-links'
import { SessionRestores } from './session-restores'
import { StoredLinkCheck } from './stored-link-check'

const ID = '01234567-89ab-cdef-0123-456789abcdef'
const OTHER = 'fedcba98-7654-3210-fedc-ba9876543210'
/**
 * `cc` is the one alias known here. Other names, such as `work`, resolve to nothing and stand for
 * commands of the person's own.
 */
const resolveAlias = (name: string) => (name === 'cc' ? 'claude --verbose' : undefined)

let folder: string
let store: RecordStore
let broadcast: ReturnType<typeof vi.fn>
let links: ConversationLinks

beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
  folder = mkdtempSync(join(tmpdir(), 'links-'))
  store = openStore(join(folder, 'config.json'), folder)
  broadcast = vi.fn()
  // No reader for entered commands is passed here; tests in which the typed line matters build
  // `links` again with one.
  links = new ConversationLinks(store, resolveAlias, broadcast as Broadcast)
})
afterEach(() => {
  // The Codex resume tests install fake timers, which would otherwise stay in place for the tests
  // after them.
  vi.useRealTimers()
  vi.restoreAllMocks()
  rmSync(folder, { recursive: true })
})

/**
 * Replaces the whole workspace list with one workspace, `w` at `/code`. Sessions get the ids `s0`,
 * `s1` and so on by position, and given fields override the defaults because they are spread last.
 */
function setSessions(...sessions: Partial<TerminalSession>[]): void {
  store.set('workspaces', [
    {
      id: 'w',
      name: 'w',
      path: '/code',
      createdAt: 0,
      sessions: sessions.map((session, index) => ({
        id: `s${index}`,
        name: '',
        cwd: '',
        type: 'regular' as const,
        ...session,
      })),
    },
  ])
}

const storedLinks = () =>
  store
    .get('workspaces')![0]!
    .sessions.map(({ cliToolName, cliSessionId, cliCommand }) => [cliToolName, cliSessionId, cliCommand])

describe('a conversation seen in a terminal', () => {
  // A command already linked for Claude Code wins over the session's first command. The first
  // command counts if it starts Claude Code, also through an alias: `cc --model opus` is kept,
  // `npm start` gives plain `claude`. A command linked for another agent is not carried over.
  test.each<[before: Partial<TerminalSession>, cliCommand: string]>([
    [{}, 'claude'],
    [{ initialCommand: 'cc --model opus' }, 'cc --model opus'],
    [{ initialCommand: 'npm start' }, 'claude'],
    [
      { initialCommand: 'cc', cliToolName: 'claude', cliSessionId: OTHER, cliCommand: 'claude --ide' },
      'claude --ide',
    ],
    [{ cliToolName: 'codex', cliSessionId: OTHER, cliCommand: 'codex --yolo' }, 'claude'],
  ])('of Claude Code, with %j before, is started again by %j', async (before, cliCommand) => {
    setSessions(before)
    await links.noteClaudeConversation('s0', ID, null)
    expect(storedLinks()).toEqual([['claude', ID, cliCommand]])
    expect(broadcast.mock.calls).toEqual([
      [
        'cliSessionDetected',
        { workspaceId: 'w', sessionId: 's0', cliToolName: 'claude', cliSessionId: ID, cliCommand },
      ],
    ])
    // Noting the same conversation again changes nothing, so windows are not told a second time.
    await links.noteClaudeConversation('s0', ID, null)
    expect(broadcast).toHaveBeenCalledTimes(1)
  })

  // What was typed replaces the known command, less the parts that pick a conversation: `work
  // --fast --resume` with an id becomes `work --fast`, and `claude -c` becomes `claude`. With
  // null, the known command stays.
  test.each<[entered: string | null, known: string | undefined, cliCommand: string]>([
    ['work --fast', undefined, 'work --fast'],
    [`work --fast --resume ${OTHER}`, 'claude --ide', 'work --fast'],
    ['claude -c', 'claude --ide', 'claude'],
    ['claude --model opus', 'work --fast', 'claude --model opus'],
    [null, 'work --fast', 'work --fast'],
  ])('that %j began, after %j, is started again by %j', async (entered, known, cliCommand) => {
    // Spreading an undefined `known` adds no fields, so the first case starts without a link.
    setSessions({ initialCommand: 'npm start', ...(known && { cliToolName: 'claude', cliCommand: known }) })
    const enteredBefore = vi.fn(() => entered)
    links = new ConversationLinks(store, resolveAlias, broadcast as Broadcast, enteredBefore)
    await links.noteClaudeConversation('s0', ID, null, 5)
    expect(storedLinks()).toEqual([['claude', ID, cliCommand]])
    // The 5 given as the fourth argument above must reach the reader unchanged, together with the
    // session id.
    expect(enteredBefore).toHaveBeenCalledWith('s0', 5)
  })

  // For a first command of several lines the reader gives just the last one, such as `here'` or
  // `fi`. The start command therefore has to come from the whole text, with the prompt and the
  // surrounding shell code left out.
  test.each([
    ["claude --model opus 'Look\nhere'", "here'", 'claude --model opus'],
    ['claude \\\n  --model opus', '--model opus', 'claude  --model opus'],
    ['if true; then\n  claude --ide\nfi', 'fi', 'claude --ide'],
    ['start() {\n  "$1"\n}\nstart claude', 'start claude', 'claude'],
  ])(
    'that began with the session, by %j, is started again without its last line',
    async (initialCommand, entered, cliCommand) => {
      setSessions({ initialCommand })
      links = new ConversationLinks(store, resolveAlias, broadcast as Broadcast, () => entered)
      await links.noteClaudeConversation('s0', ID, null, 5)
      expect(storedLinks()).toEqual([['claude', ID, cliCommand]])
    },
  )

  const YOLO = 'claude --dangerously-skip-permissions'
  // Here the session already has this very conversation, so the typed line tells how it goes on. A
  // readable one sets the options anew: after `claude -c` the skipped permissions are gone. Null
  // keeps the known command whole. An empty or unrecognised line drops options that loosen
  // permissions, while `--model opus` stays; a known command equal to the typed one stays too.
  test.each<[entered: string | null, known: string, cliCommand: string]>([
    ['claude -c', YOLO, 'claude'],
    ['git pull && claude --model opus -c', YOLO, 'claude --model opus'],
    [`${YOLO} --continue`, 'claude', YOLO],
    ['cc --model opus -c', 'cc --model opus', 'cc --model opus'],
    [
      `claude --resume ${OTHER} --fork-session --permission-mode plan`,
      `claude --permission-mode plan`,
      `claude --permission-mode plan`,
    ],
    // Orvane has brought it back.
    [null, YOLO, YOLO],
    // It can't be told, or is a script that goes on with the conversation.
    ['', YOLO, 'claude'],
    ['', 'claude --model opus', 'claude --model opus'],
    ['go-on', 'claude --allowedTools Bash', 'claude'],
    ['go-on', 'go-on', 'go-on'],
  ])('that %j goes on with, after %j, is started again by %j', async (entered, known, cliCommand) => {
    setSessions({ cliToolName: 'claude', cliSessionId: ID, cliCommand: known })
    links = new ConversationLinks(store, resolveAlias, broadcast as Broadcast, () => entered)
    await links.noteClaudeConversation('s0', ID, null, 5)
    expect(storedLinks()).toEqual([['claude', ID, cliCommand]])
  })

  // `argv` is the full command line and `runs` the command derived from it. A plain resume drops
  // `--yolo`, and a newly given sandbox replaces the old one. In the third case `runs` has lost
  // the `-c` setting, yet the known command is kept because `argv` shows the same setting, just
  // quoted differently.
  test.each<
    [cliToolName: 'codex' | 'opencode', argv: string, runs: string, known: string, cliCommand: string]
  >([
    ['codex', 'codex resume --last', 'codex', 'codex --yolo', 'codex'],
    [
      'codex',
      'codex -s read-only resume',
      'codex -s read-only',
      'codex -s danger-full-access',
      'codex -s read-only',
    ],
    ['codex', `codex -c a="b c" resume ${ID}`, 'codex', `codex -c 'a="b c"'`, `codex -c 'a="b c"'`],
    ['opencode', 'opencode -c', 'opencode', 'opencode --auto', 'opencode'],
  ])(
    'of %s that runs as %j (%j), after %j, is started again by %j',
    async (cliToolName, argv, runs, known, cliCommand) => {
      setSessions({ cliToolName, cliSessionId: ID, cliCommand: known })
      await links.noteConversation(cliToolName, 's0', ID, runs, null, argv)
      expect(storedLinks()).toEqual([[cliToolName, ID, cliCommand]])
    },
  )

  test('that can not be told leaves the linked one, which the latest start goes on with', async () => {
    const others = { cliToolName: 'claude', cliSessionId: OTHER, cliCommand: 'claude --ide' } as const
    setSessions({ cliToolName: 'codex', cliSessionId: ID, cliCommand: 'codex --yolo' }, others)
    // Both sessions see a Codex start with no conversation id. In `s0` the link keeps its id but
    // loses `--yolo`, since the new command line lacks it; `s1` belongs to Claude Code and must
    // stay as it is.
    for (const session of ['s0', 's1'])
      await links.noteStart('codex', session, 'codex', 'codex resume --last')
    expect(storedLinks()).toEqual([
      ['codex', ID, 'codex'],
      ['claude', OTHER, 'claude --ide'],
    ])
  })

  test('of Antigravity and OpenCode is told and stored once', async () => {
    setSessions({}, {})
    // The second round repeats both conversations, so two broadcasts are expected instead of four.
    for (let times = 0; times < 2; times++) {
      await links.noteConversation('agy', 's0', ID, 'agy --model x', null)
      await links.noteConversation('opencode', 's1', 'ses_1', 'opencode', null)
    }
    expect(storedLinks()).toEqual([
      ['agy', ID, 'agy --model x'],
      ['opencode', 'ses_1', 'opencode'],
    ])
    expect(broadcast).toHaveBeenCalledTimes(2)
  })

  // A folder is stored when it differs from the workspace's own and can be quoted for a shell.
  // `$(app)` and double quotes are plain text between single quotes, but a single quote would end
  // the quoting there, and a carriage return is refused as well.
  test.each([
    [null, undefined],
    ['/code', undefined],
    ['/code/app', '/code/app'],
    ['/code/$(app) "1"', '/code/$(app) "1"'],
    ["/code/'; rm -rf .", undefined],
    ['/code/\rls', undefined],
  ])('is resumed in its own folder, %j: %j', async (runsIn, kept) => {
    setSessions({})
    // A refused folder must not look like a change on the second round, or it would be broadcast
    // again.
    for (let times = 0; times < 2; times++) await links.noteClaudeConversation('s0', ID, runsIn)
    expect(store.get('workspaces')![0]!.sessions[0]!.cliFolder).toBe(kept)
    expect(broadcast).toHaveBeenCalledTimes(1)
  })

  test('keeps the start command when the new one starts something else', () => {
    setSessions({ cliToolName: 'codex', cliCommand: 'codex --yolo' })
    // `start-agent` is not recognisably Codex, so it must not displace a command that is known to
    // start it.
    links.persistDetectedSession({
      terminalId: 's0',
      cliToolName: 'codex',
      cliSessionId: ID,
      baseCommand: 'start-agent',
    })
    expect(storedLinks()).toEqual([['codex', ID, 'codex --yolo']])
  })
})

test('a window links and unlinks the sessions that exist and run here', () => {
  setSessions({}, { remote: { host: 'box' } })
  expect(links.update('w', 's0', ID, 'claude', 'cc')).toBe(true)
  // Without a command argument the earlier `cc` stays, even though the conversation changes.
  expect(links.update('w', 's0', OTHER, 'claude')).toBe(true)
  expect(links.update('w', 's1', ID, 'claude')).toBe(false)
  expect(links.update('x', 's0', ID, 'claude')).toBe(false)
  // The agent name is checked too: an unknown one is refused, and the link set before it survives.
  expect(links.update('w', 's0', ID, 'rm')).toBe(false)
  expect(storedLinks()).toEqual([
    ['claude', OTHER, 'cc'],
    [undefined, undefined, undefined],
  ])
  expect(links.clear('w', 'missing')).toBe(false)
  expect(links.clear('w', 's0')).toBe(true)
  expect(storedLinks()[0]).toEqual([undefined, undefined, undefined])
})

describe('at start', () => {
  const LATER = '11111111-2222-3333-4444-555555555555'
  const check = (claude = 'claude') => {
    const folders = { claude, codex: 'codex', agy: 'agy', opencode: '' }
    // Only Claude Code's folder can be switched, which is how the tests below act out a change of
    // account between two starts.
    return new StoredLinkCheck(store, agent => join(folder, folders[agent]))
  }
  const validate = (claude?: string) => check(claude).validateCliSessionIds()
  const write = (path: string, text = '') => {
    mkdirSync(dirname(join(folder, path)), { recursive: true })
    writeFileSync(join(folder, path), text)
  }
  // Writes a conversation in which the person has said something. That differs from a file that
  // merely exists: an empty one or one with just a title may give way to another conversation.
  const talk = (account: string, id: string) => {
    const message = { role: 'user', content: 'hello' }
    const record = { type: 'user', cwd: '/code', timestamp: '2026-01-02T03:04:05Z', message }
    write(`${account}/projects/-code/${id}.jsonl`, `${JSON.stringify(record)}\n`)
  }
  const link = (cliToolName: TerminalSession['cliToolName'], cliSessionId: string) => ({
    cliToolName,
    cliSessionId,
  })
  const linked = () => storedLinks().map(([, id]) => id)

  test('links without a conversation on disk are removed', async () => {
    write(`elsewhere/${ID}.jsonl`)
    mkdirSync(join(folder, 'claude', 'projects'), { recursive: true })
    // The project folder is a link, so the search has to follow links to find the conversation.
    symlinkSync(join(folder, 'elsewhere'), join(folder, 'claude', 'projects', '-code'))
    // An id in capitals with a suffix still counts as this conversation, whereas the file below
    // lies one folder too deep and does not.
    write(`codex/sessions/2026/01/02/rollout-x-${ID.toUpperCase()}_part.jsonl`)
    write(`codex/sessions/2026/01/02/too-deep/rollout-x-${OTHER}.jsonl`)
    write(`agy/brain/${ID}/.system_generated/logs/transcript_full.jsonl`)
    const agents = ['claude', undefined, 'codex', 'agy', 'opencode'] as const
    // Gives each agent two sessions, one with an id that was written above and one with an id that
    // was not, ten in all.
    setSessions(...agents.flatMap(agent => [link(agent, ID), link(agent, OTHER)]))
    await validate()
    // Each pair keeps its first link and loses its second, except OpenCode's, which keeps both.
    // The pair without an agent name ends like Claude Code's.
    expect(linked()).toEqual([
      ...[ID, undefined, ID, undefined, ID, undefined, ID, undefined],
      ...[ID, OTHER],
    ])
  })

  test("links stay while their agent's folder cannot be read", async () => {
    // No agent folder exists at this point. A folder that cannot be read proves nothing about its
    // conversations, so no link may be dropped.
    setSessions(link('claude', ID), link('codex', ID), link('agy', ID))
    await validate()
    expect(linked()).toEqual([ID, ID, ID])
  })

  test('whoever uses two accounts in turn goes on with the conversation of each', async () => {
    talk('claude', ID)
    talk('second', LATER)
    const first = { cliToolName: 'claude', cliSessionId: ID, cliCommand: 'cc', cliFolder: '/app' } as const
    setSessions(first)
    expect((await validate()).size).toBe(0)
    // The answer maps the session to the folder in which its conversation was missed; an empty map
    // means that nothing was missed.
    expect(await validate('second')).toEqual(new Map([['s0', join(folder, 'second')]]))
    links.update('w', 's0', LATER, 'claude', 'claude --verbose')
    // Two rounds show that each switch remembers the link it displaces. The first link also comes
    // back with its command `cc` and its folder, not just its id.
    for (let turns = 0; turns < 2; turns++) {
      expect((await validate()).size).toBe(0)
      expect(links.linkOf('s0')).toEqual(first)
      await validate('second')
      expect(storedLinks()).toEqual([['claude', LATER, 'claude --verbose']])
    }
  })

  test('a conversation that is there again takes the place of one in which nobody said anything', async () => {
    talk('claude', ID)
    // Both sessions start with the same conversation, so both remember it once the second account
    // lacks it.
    setSessions(link('claude', ID), link('claude', ID))
    // Gives the second account a readable folder; without one, the check could not tell that the
    // first conversation is missing there.
    talk('second', OTHER)
    await validate('second')
    links.update('w', 's0', LATER, 'claude')
    // This file exists but holds no message, so the remembered conversation may take its place.
    write(`claude/projects/-code/${LATER}.jsonl`, '{"type":"custom-title"}\n')
    await validate()
    // Only one session can have it.
    expect(linked()).toEqual([ID, undefined])
    // Whoever begins anew stays there.
    links.update('w', 's0', LATER, 'claude')
    // `s0` keeps the conversation that was begun anew, which leaves the old one free for `s1`.
    await validate()
    expect(linked()).toEqual([LATER, ID])

    setSessions(link('claude', ID))
    await validate('second')
    links.update('w', 's0', LATER, 'claude')
    // Now the newer conversation has a message in it, so the old one no longer replaces it,
    // although it is there again.
    talk('claude', LATER)
    await validate()
    expect(linked()).toEqual([LATER])
  })

  test('no conversation is given up before a start file was asked where else they are', async () => {
    talk('claude', OTHER)
    talk('second', ID)
    let account = 'claude'
    // Asking changes the account that the folder callback reads, so the check has to look the
    // folder up again afterwards to find the conversation.
    const learnFolders = vi.fn(async () => {
      account = 'second'
    })
    const start = () =>
      new StoredLinkCheck(store, () => join(folder, account)).validateCliSessionIds(learnFolders)
    setSessions(link('claude', OTHER))
    await start()
    // The conversation was found at once, so nothing had to be asked.
    expect(learnFolders).not.toHaveBeenCalled()
    setSessions(link('claude', ID))
    await start()
    expect(linked()).toEqual([ID])
  })

  test('what the person disconnected does not come back', async () => {
    talk('claude', ID)
    talk('second', OTHER)
    setSessions(link('claude', ID))
    await validate('second')
    // Clearing must also drop the remembered link; otherwise the next check would bring it back,
    // as its conversation is on disk.
    links.clear('w', 's0')
    await validate()
    expect(linked()).toEqual([undefined])
  })

  test('a conversation in which nobody said anything is not missed', async () => {
    talk('claude', ID)
    setSessions(link('claude', ID), link('claude', OTHER))
    // Notes which conversations are on disk before they disappear. Just the first has a file, so
    // after the removal only `s0` is reported, and `s1` remembers nothing.
    check().noteKnown()
    rmSync(join(folder, 'claude/projects/-code'), { recursive: true })
    expect([...(await validate()).keys()]).toEqual(['s0'])
    expect(store.get('workspaces')![0]!.sessions[1]).not.toHaveProperty('missingLinks')
  })
})

describe('the resume command', () => {
  // The stored command is used if it plainly starts the agent or is the person's own, like `work`.
  // `codex exec x`, `agy; rm -rf .` and `opencoder` give way to the bare agent name. There is no
  // command at all if the agent is missing or the id has the wrong form, such as one followed by
  // `; ls`.
  test.each<[link: Partial<TerminalSession>, command: string | null]>([
    [
      { cliToolName: 'claude', cliSessionId: ID, cliCommand: 'cc --model opus' },
      `cc --model opus --resume ${ID}`,
    ],
    [{ cliToolName: 'claude', cliSessionId: ID }, `claude --resume ${ID}`],
    [{ cliToolName: 'claude', cliSessionId: ID, cliCommand: 'work --fast' }, `work --fast --resume ${ID}`],
    [{ cliToolName: 'codex', cliSessionId: ID, cliCommand: 'codex exec x' }, `codex resume ${ID}`],
    [
      { cliToolName: 'agy', cliSessionId: ID, cliCommand: ' agy --model=x ' },
      `agy --model=x --conversation ${ID}`,
    ],
    [{ cliToolName: 'agy', cliSessionId: ID, cliCommand: 'agy; rm -rf .' }, `agy --conversation ${ID}`],
    [{ cliToolName: 'opencode', cliSessionId: 'ses_1', cliCommand: 'opencoder' }, 'opencode --session ses_1'],
    [{ cliToolName: 'opencode', cliSessionId: ID }, null],
    [{ cliToolName: 'claude', cliSessionId: `${ID}; ls` }, null],
    [{ cliSessionId: ID }, null],
    [{}, null],
  ])('of %j is %j', async (link, command) => {
    setSessions(link)
    const restores = new SessionRestores(
      store,
      async () => {},
      resolveAlias,
      () => false,
    )
    restores.pendingSessionRestores.add('s0')
    expect(await restores.getSessionResumeCommand('s0')).toBe(command)
    // A session stays pending if there is something to resume; without a command it is taken off
    // the list.
    expect(restores.pendingSessionRestores.has('s0')).toBe(command !== null)
    // Only the person knows what their own command does with it.
    expect(restores.resumeWaits('s0')).toBe(command?.startsWith('work') ?? false)
  })
})

// `/tmp` has to exist on the machine and `/gone` must not. For an existing folder a `cd` is put in
// front, or the target of the present one is replaced while its separator stays. For a missing one
// the plain agent command is left.
test.each([
  ['claude', '/tmp', 'cd /tmp; claude'],
  ['cd app && claude --verbose', '/tmp', 'cd /tmp && claude --verbose'],
  ['. env.sh; cd "a b"; A=1 claude', '/tmp', '. env.sh; cd /tmp; A=1 claude'],
  ['claude', '/gone', 'claude'],
  ['git stash && claude', '/gone', 'claude'],
])('%j that ran in %j is resumed by %j', async (cliCommand, cliFolder, expected) => {
  setSessions({ cliToolName: 'claude', cliSessionId: ID, cliCommand, cliFolder })
  const restores = new SessionRestores(
    store,
    async () => {},
    resolveAlias,
    () => false,
  )
  expect(await restores.getSessionResumeCommand('s0')).toBe(`${expected} --resume ${ID}`)
})

test('where nobody has ever talked with Claude Code, it begins the conversation that it could not resume', async () => {
  setSessions({ cliToolName: 'claude', cliSessionId: ID, cliCommand: 'claude --model opus' })
  // The last callback answers true here, which turns `--resume` into `--session-id`: the
  // conversation begins under the stored id instead of failing to resume.
  const restores = new SessionRestores(
    store,
    async () => {},
    resolveAlias,
    () => true,
  )
  expect(await restores.getSessionResumeCommand('s0')).toBe(`claude --model opus --session-id ${ID}`)
})

// A command waits if running it again would repeat something: a prompt, even one from a template,
// or `npm publish`. Options alone do not count, and a template's `npm start` runs at once.
test.each<[session: Partial<TerminalSession>, waits: boolean]>([
  [{ initialCommand: 'cc --model opus' }, false],
  [{ initialCommand: "cc 'write the notes'" }, true],
  [{ initialCommand: "cc 'write the notes'", templateId: 'notes' }, true],
  [{ initialCommand: 'npm publish' }, true],
  [{ initialCommand: 'npm start', templateId: 'server' }, false],
])('the first command of %j waits for the person after a restart: %j', async (session, waits) => {
  setSessions(session)
  const restores = new SessionRestores(
    store,
    async () => {},
    resolveAlias,
    () => false,
  )
  // Nothing waits until the sessions have been marked, so the same command gives false before the
  // call below and possibly true after it.
  expect(await restores.firstCommandWaits('s0')).toBe(false)
  restores.markLinkedSessions()
  expect(await restores.firstCommandWaits('s0')).toBe(waits)
})

describe('a typed Codex resume', () => {
  // Codex runs through node here, so the id has to be found in a command line that does not begin
  // with `codex`.
  const codex = { kind: 'codex', argv: `node /lib/codex.js resume ${ID}` }
  let front: { kind: string; argv?: string }
  let connect: ReturnType<typeof vi.fn<() => Promise<void>>>
  let check: CodexResumeCheck['check']
  beforeEach(() => {
    vi.useFakeTimers()
    setSessions({})
    connect = vi.fn(async () => {})
    // `check` is taken off its instance, so it must work when called without it. The callback
    // reads `front` anew on each look, which lets a test change the foreground agent midway.
    check = new CodexResumeCheck({ store, connect, foregroundAgent: async () => front }).check
  })

  test('is linked when its Codex comes to the front, the latest one only', async () => {
    front = { kind: 'shell' }
    void check('s0', OTHER, 'codex')
    // The second resume in the same terminal replaces the first. Neither is awaited, because they
    // can settle only once the fake clock moves.
    void check('s0', ID, 'codex --yolo')
    // Three seconds stay below the 4 s limit, so the check is still looking when Codex appears.
    await vi.advanceTimersByTimeAsync(3000)
    expect(connect).not.toHaveBeenCalled()
    front = codex
    await vi.advanceTimersByTimeAsync(5000)
    const conversation = { agent: 'codex', id: ID, force: true }
    expect(connect.mock.calls).toEqual([['s0', conversation, { baseCommand: 'codex --yolo' }]])
  })

  test.each([
    ['another conversation runs', { kind: 'codex', argv: `codex resume ${OTHER}` }],
    ['Claude Code came to the front first', { kind: 'claude' }],
    ['nothing came within 4 s', { kind: 'shell' }],
  ])('is not linked when %s', async (_, first) => {
    front = first
    const done = check('s0', ID, 'codex')
    // Just past the limit. The matching Codex comes to the front afterwards and must no longer
    // count.
    await vi.advanceTimersByTimeAsync(4100)
    front = codex
    await done
    expect(connect).not.toHaveBeenCalled()
  })

  test('that cannot be linked says why', async () => {
    const log = vi.spyOn(console, 'error').mockImplementation(() => {})
    // The failure must not escape from `check`: the await below resolves, and the log gets the
    // error's code, not its message.
    connect.mockRejectedValue(Object.assign(new Error('Gone'), { code: 'not_found' }))
    front = codex
    await check('s0', ID, 'codex')
    expect(log).toHaveBeenCalledWith('[codex-session] resume was not linked:', 'not_found')
  })
})
