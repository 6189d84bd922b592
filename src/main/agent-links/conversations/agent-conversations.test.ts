/*
 * Checks how AgentConversations lists and links conversations, against real transcript files in a
 * temporary folder. The sessions, the foreground program and the guards live in module variables,
 * which the service reads through callbacks, so a test can change the situation after the service
 * is built or even halfway through a call. What the service does to a session or a terminal is
 * added to one array, which lets a test check both the order of the effects and their absence. The
 * helpers write Claude and Codex transcripts whose start time, file time and folder can be set
 * apart from one another.
 */
import {
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, describe, expect, test } from 'vitest'
import { eventually } from '../../../../test/eventually'
import type { TerminalSession } from '../../../shared/records/workspaces'
import { claudeProjectSlug } from '../../agent-programs/claude/files'
import type { ForegroundAgent } from '../../agent-programs/foreground-agent'
import { Refusal } from '../../refusal'
import { AgentConversations } from './agent-conversations'

/**
 * STARTED is the default start of both the written conversations and the running Codex. NOW, a day
 * later, is the service's clock and the default file time.
 */
const STARTED = Date.parse('2026-03-01T10:00:00Z')
const NOW = Date.parse('2026-03-02T10:00:00Z')
/**
 * Pads the decimal number to twelve digits, so uuid(0xabc) ends in 2748. The letters in the first
 * group make upper and lower case differ.
 */
const uuid = (number: number) => `0a1b2c3d-0000-4000-8000-${String(number).padStart(12, '0')}`
const SHELL: ForegroundAgent = { kind: 'shell', runningId: null, startedAt: null }
/**
 * Runs without telling which conversation it shows, so only the start time can tie one to it: a
 * conversation from STARTED counts as started here, one from 31 seconds later doesn't.
 */
const CODEX: ForegroundAgent = { kind: 'codex', runningId: null, startedAt: STARTED, argv: 'codex' }

let folder: string
let project: string
let sessions: TerminalSession[]
let front: ForegroundAgent
/** What the service did, in order. */
let deeds: unknown[]
/**
 * Replaced by single tests to refuse, to change the situation in the middle of a call, or to hold
 * the call up.
 */
let guards: Record<'beforeConnect' | 'beforeResume' | 'beforeInput', () => void>
let conversations: AgentConversations

beforeEach(() => {
  // The temporary directory may itself be reached through a link, as on macOS. Resolving it first
  // keeps the expected paths equal to resolved ones.
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'conversations-')))
  project = join(folder, 'project')
  mkdirSync(project)
  sessions = ['a', 'b'].map(id => ({ id, name: `Session ${id}`, cwd: project, type: 'regular' }))
  front = SHELL
  deeds = []
  guards = { beforeConnect: () => {}, beforeResume: () => {}, beforeInput: () => {} }
  conversations = new AgentConversations({
    // Hands out copies, so a change reaches the stored sessions only through `update`, and a
    // session that is removed during a call is noticed only by asking again.
    sessions: () => structuredClone(sessions),
    foreground: async () => front,
    resolveAlias: name => (name === 'cc' ? 'claude --verbose' : undefined),
    // The arrow looks the guard up at the time of the call. Passing `guards.beforeConnect` itself
    // would fix the empty one from the setup.
    beforeConnect: () => guards.beforeConnect(),
    // Being async, this also waits for a promise that a guard returns, although the guard's type
    // says void. The test of waiting calls depends on it.
    beforeResume: async () => guards.beforeResume(),
    beforeInput: () => guards.beforeInput(),
    update: (id, link) => {
      Object.assign(sessions.find(session => session.id === id)!, link)
      deeds.push(['update', id, link.cliSessionId])
    },
    // `push` returns the new length, which is at least 1, so the write is reported as successful.
    write: (id, text) => deeds.push(['write', id, text]) > 0,
    forget: id => deeds.push(['forget', id]),
    codexHome: () => join(folder, 'codex'),
    claudeConfigDir: () => join(folder, 'claude'),
    now: () => NOW,
  })
})
afterEach(() => rmSync(folder, { recursive: true }))

/**
 * Strings are written as they stand, which allows damaged lines; objects become JSON. A last empty
 * string ends the file with a line break, so that a test can append a further record.
 */
function put(path: string, records: readonly (object | string)[], updatedAt = NOW): string {
  const file = join(folder, path)
  mkdirSync(dirname(file), { recursive: true })
  writeFileSync(
    file,
    records.map(record => (typeof record === 'string' ? record : JSON.stringify(record))).join('\n'),
  )
  // Takes seconds, not milliseconds. It must follow the write, which would otherwise set the
  // file's time to the real clock.
  utimesSync(file, updatedAt / 1000, updatedAt / 1000)
  return file
}

const said = (content: unknown, more: object = {}) => ({
  type: 'user',
  message: { role: 'user', content },
  ...more,
})

function putClaude(
  number: number,
  content: unknown = 'Hello',
  { cwd = project, updatedAt = NOW } = {},
): string {
  const timestamp = new Date(STARTED).toISOString()
  const path = `claude/projects/${claudeProjectSlug(cwd)}/${uuid(number)}.jsonl`
  // The broken first line has to be skipped: both the folder and the first message stand in the
  // second.
  return put(path, ['{"damaged', said(content, { cwd, timestamp }), ''], updatedAt)
}

function putCodex(
  number: number,
  { cwd = project, day = '2026/03/01', started = STARTED, updatedAt = NOW } = {},
) {
  // The start in the record, the day in the path and the file's time are set independently, so
  // tests can make them disagree.
  const payload = { id: uuid(number), timestamp: new Date(started).toISOString(), cwd, source: 'cli' }
  return put(
    `codex/sessions/${day}/rollout-2026-${number}-${uuid(number)}.jsonl`,
    [
      { type: 'session_meta', payload },
      { type: 'event_msg', payload: { type: 'user_message', message: 'Hello, Codex' } },
      '',
    ],
    updatedAt,
  )
}

/**
 * The last four digits of an id give back the number that it was made from, for numbers below
 * 10000.
 */
const listed = async () => (await conversations.list('a')).items.map(item => Number(item.id.slice(-4)))

describe('the list', () => {
  test('holds what both agents know of the folder, the latest first', async () => {
    putCodex(1, { updatedAt: NOW - 3000 })
    putClaude(2, 'My key is sk-abcdefghijklmnopqrstuv\n\n  and more', { updatedAt: NOW - 2000 })
    putCodex(3, { started: STARTED + 31_000, updatedAt: NOW - 1000 })
    // Number 4 belongs to the parent folder and number 5 has a folder with a slash at its end.
    // Both have the latest file time, so they would come first if they were let in.
    putCodex(4, { cwd: folder })
    putClaude(5, 'Hello', { cwd: `${project}/` })
    Object.assign(sessions[0]!, { cliToolName: 'codex', cliSessionId: uuid(1) })
    // Upper case on purpose: the link must still be matched with the lower-case id of the file.
    Object.assign(sessions[1]!, { cliToolName: 'claude', cliSessionId: uuid(2).toUpperCase() })
    front = CODEX

    const list = await conversations.list('a')
    expect(list).toMatchObject({
      cwd: project,
      front: { kind: 'codex', runningId: null, startedAt: STARTED },
      current: { agent: 'codex', id: uuid(1) },
      truncated: false,
    })
    // The order 3, 2, 1 follows the file times. The first message has its key blanked and its line
    // breaks and spaces drawn together. Number 1 has no `linkedTo`, though session a is linked to
    // it, since that names another session.
    expect(list.items).toEqual([
      expect.objectContaining({ id: uuid(3), startedHere: false, linkedTo: null }),
      {
        agent: 'claude',
        id: uuid(2),
        startedAt: STARTED,
        updatedAt: NOW - 2000,
        bytes: expect.any(Number),
        firstMessage: 'My key is [REDACTED] and more',
        startedHere: false,
        linkedTo: { sessionId: 'b', name: 'Session b' },
      },
      expect.objectContaining({
        id: uuid(1),
        firstMessage: 'Hello, Codex',
        startedHere: true,
        linkedTo: null,
      }),
    ])
  })

  test('has the conversations of a folder that is reached through a link, but no linked files', async () => {
    const link = join(folder, 'link')
    symlinkSync(project, link)
    putClaude(1)
    putClaude(2, 'Hello', { cwd: link })
    putCodex(3, { cwd: link })
    // Offers number 4, from the parent folder, under the name of number 5 among the project's
    // files. Neither number may appear.
    symlinkSync(
      putClaude(4, 'Hello', { cwd: folder }),
      join(folder, `claude/projects/${claudeProjectSlug(project)}/${uuid(5)}.jsonl`),
    )
    sessions[0]!.cwd = link
    // All the files have the same time, so their order is not tested and the numbers are sorted.
    expect((await listed()).sort()).toEqual([1, 2, 3])
  })

  test('leaves out what nobody said anything in', async () => {
    const picture = {
      type: 'image',
      source: { type: 'base64', media_type: 'image/png', data: 'iVBORw0KGgo=' },
    }
    putClaude(1, [picture])
    const file = putClaude(2, [picture])
    // Appends one whole record and one that breaks off, as in a file that is still being written.
    // The text after the picture makes the conversation count.
    writeFileSync(file, `${JSON.stringify(said('See above'))}\n{"type":"us`, { flag: 'a' })
    expect(await conversations.list('a')).toMatchObject({
      items: [{ id: uuid(2), firstMessage: 'See above' }],
    })
  })

  test('has those that begin with pictures of some megabytes', async () => {
    const data = 'A'.repeat(3_000_000)
    const source = { type: 'base64', media_type: 'image/png', data }
    const file = putClaude(1, [{ type: 'image', source }])
    writeFileSync(file, `${JSON.stringify(said('See above'))}\n`, { flag: 'a' })
    const rollout = putCodex(2)
    // The session's metadata must stay the first line, so the picture goes between it and the
    // message.
    const [head, ...messages] = readFileSync(rollout, 'utf8').split('\n')
    const content = [{ type: 'input_image', image_url: `data:image/png;base64,${data}` }]
    const picture = { type: 'response_item', payload: { type: 'message', role: 'user', content } }
    writeFileSync(rollout, [head, JSON.stringify(picture), ...messages].join('\n'))

    const { items } = await conversations.list('a')
    // Both files were written to after their time was set, so they carry the real clock's time and
    // no order can be expected.
    expect(items.map(item => item.firstMessage).sort()).toEqual(['Hello, Codex', 'See above'])
    const request = { agent: 'claude', id: uuid(1) }
    expect(await conversations.connect('a', request)).toMatchObject({ status: 'connected' })
  })

  test('ends with the 30 latest, and with the last 90 days of Codex', async () => {
    // 2 December is exactly 90 days before NOW and already falls outside. The list is then empty
    // but still says that it was cut short.
    putCodex(99, { day: '2025/12/02' })
    expect(await conversations.list('a')).toMatchObject({ items: [], truncated: true })
    for (let number = 1; number <= 30; number++) putCodex(number, { updatedAt: NOW - number * 1000 })
    // Its file time is NOW, later than that of the thirty, yet it is not expected: 1 March alone
    // fills the limit, so the older day adds nothing.
    putCodex(98, { day: '2026/02/28' })
    putClaude(31, 'Hello', { updatedAt: NOW })
    const { items, truncated } = await conversations.list('a')
    expect(items.map(({ id }) => id)).toEqual([
      uuid(31),
      ...Array.from({ length: 29 }, (_, index) => uuid(index + 1)),
    ])
    expect(truncated).toBe(true)
  })
})

describe('a conversation that is linked by hand', () => {
  test('is resumed in its own folder, by a command that waits for the person', async () => {
    putCodex(0xabc)
    // The prompt "fix it" must go, or it would be sent again, and `cd elsewhere` gives way to the
    // conversation's own folder. The flag `-m o3` stays.
    sessions[0]!.initialCommand = 'cd elsewhere && codex -m o3 "fix it"'
    const input = { agent: 'codex', id: uuid(0xabc).toUpperCase(), resume: true }
    const beforeWrite = () => deeds.push('beforeWrite')
    expect(await conversations.connect('a', input, { beforeWrite })).toEqual({
      status: 'connected',
      resumed: false,
      typed: true,
      cliCommand: `cd ${project} && codex -m o3`,
    })
    // The link is stored before anything is typed, and `beforeWrite` runs right before the text.
    // The text has no line break, so it waits at the prompt, which is why `resumed` is false and
    // `typed` true.
    expect(deeds).toEqual([
      ['update', 'a', uuid(0xabc)],
      ['forget', 'a'],
      'beforeWrite',
      ['write', 'a', `cd ${project} && codex -m o3 resume ${uuid(0xabc)}`],
    ])
  })

  test.each([
    ['as the caller says', { baseCommand: 'codex --yolo' }, {}, 'codex --yolo'],
    ['as the session did before', {}, { cliToolName: 'codex', cliCommand: 'codex --oss' }, 'codex --oss'],
    [
      "as the running one, another agent's command set aside",
      {},
      { cliToolName: 'claude', cliCommand: 'cc' },
      'codex -m o3',
    ],
    ['as the session was opened', {}, { initialCommand: 'codex --search' }, 'codex --search'],
  ])('keeps the start command: %s', async (_, hooks, known, cliCommand) => {
    putCodex(1)
    // The other three sources each win over this running command. With only Claude's command
    // known, it is used, less its prompt: `codex -m o3`.
    front = { ...CODEX, argv: 'codex -m o3 fix it' }
    Object.assign(sessions[0]!, known)
    expect(await conversations.connect('a', { agent: 'codex', id: uuid(1) }, hooks)).toMatchObject({
      typed: false,
      cliCommand,
    })
    // Just the update and the forgetting: nothing is typed while Codex is in front.
    expect(deeds).toHaveLength(2)
  })

  // A quoted prompt with `;`, `$` or `|` looks like shell syntax once its quotes are gone, and
  // typing it again would run it. The whole line is dropped for plain `codex`, even the flag
  // before the doubtful part.
  test.each(['codex -m o3 fix; rm -rf x', 'codex -C $HOME', 'codex -m a|b', "codex don't"])(
    'never keeps %j, which lost its quotes in the process table',
    async argv => {
      putCodex(1)
      front = { ...CODEX, argv }
      expect(await conversations.connect('a', { agent: 'codex', id: uuid(1) })).toMatchObject({
        cliCommand: 'codex',
      })
    },
  )

  const claude = { agent: 'claude', id: uuid(1) }
  const codex = { agent: 'codex', id: uuid(2) }
  const late = { agent: 'codex', id: uuid(3) }
  const resumed = { ...claude, resume: true }
  const refuse = () => {
    throw new Refusal('input_busy', 'Not now.')
  }
  // A remote session is refused before its input is looked at, hence the null. Claude is refused
  // even when the running one shows the same conversation. The last two rows change things during
  // `beforeResume`, so the foreground and the session must be checked again after it.
  test.each<[code: string, input: unknown, situation?: () => void]>([
    ['unknown_session', claude, () => sessions.shift()],
    ['remote_session', null, () => Object.assign(sessions[0]!, { remote: { host: 'box' } })],
    ['invalid_id', null],
    ['invalid_id', { agent: 'agy', id: uuid(1) }],
    ['invalid_id', { agent: 'codex', id: `${uuid(1)}.*` }],
    ['invalid_request', { ...claude, force: 'yes' }],
    ['input_busy', claude, () => (guards.beforeConnect = refuse)],
    ['not_found', { agent: 'claude', id: uuid(9) }],
    ['cwd_mismatch', { agent: 'claude', id: uuid(4) }],
    [
      'linked_elsewhere',
      claude,
      () => Object.assign(sessions[1]!, { cliToolName: 'claude', cliSessionId: uuid(1) }),
    ],
    ['foreground_unknown', claude, () => (front = { ...SHELL, kind: 'unknown' })],
    ['agent_running', claude, () => (front = { ...CODEX, kind: 'claude', runningId: uuid(1) })],
    ['agent_running', claude, () => (front = CODEX)],
    ['agent_running', codex, () => (front = { ...CODEX, runningId: uuid(3) })],
    ['not_started_here', late, () => (front = CODEX)],
    ['input_busy', resumed, () => (guards.beforeResume = refuse)],
    ['input_busy', resumed, () => (guards.beforeInput = refuse)],
    ['not_shell', resumed, () => (front = { ...SHELL, kind: 'other' })],
    ['not_shell', resumed, () => (guards.beforeResume = () => (front = { ...SHELL, kind: 'other' }))],
    ['unknown_session', resumed, () => (guards.beforeResume = () => sessions.shift())],
  ])('is refused: %s for %j', async (code, input, situation) => {
    putClaude(1)
    putCodex(2)
    putCodex(3, { started: STARTED + 31_000 })
    putClaude(4, 'Hello', { cwd: folder })
    // Comes after the files are written, and replaces only what differs from an idle shell with
    // two unlinked sessions.
    situation?.()
    await expect(conversations.connect('a', input)).rejects.toMatchObject({ code })
    // Holds for late refusals too: the guards and the second check must come before the link is
    // stored, or a refused call would leave a changed session.
    expect(deeds).toEqual([])
  })

  test('may have another folder that is gone', async () => {
    // This folder doesn't exist on the disk. The same conversation with an existing other folder
    // is refused as `cwd_mismatch`.
    putClaude(4, 'Hello', { cwd: join(folder, 'renamed since') })
    await conversations.connect('a', { agent: 'claude', id: uuid(4) })
    expect(sessions[0]).toMatchObject({ cliSessionId: uuid(4) })
  })

  test('may be a Codex one that began apart from the running Codex, if the person insists', async () => {
    putCodex(3, { started: STARTED + 31_000 })
    front = CODEX
    // Without `force`, the same request is refused as `not_started_here`.
    await conversations.connect('a', { ...late, force: true })
    expect(sessions[0]).toMatchObject({ cliToolName: 'codex', cliSessionId: uuid(3) })
  })

  test('waits for the one before it in the same session', async () => {
    putClaude(1)
    putCodex(2)
    const notYet = () => {}
    let answer = notYet
    guards.beforeResume = () =>
      new Promise<void>(resolve => {
        answer = resolve
      })
    // Three calls for session a, the first held in `beforeResume`. The call for session b must
    // finish meanwhile, which shows that the waiting is per session.
    const first = conversations.connect('a', resumed)
    const wrong = conversations.connect('a', null)
    const last = conversations.connect('a', codex)
    await conversations.connect('b', codex)
    expect(deeds).toEqual([
      ['update', 'b', uuid(2)],
      ['forget', 'b'],
    ])
    // The guard is reached only after some asynchronous steps. Calling `answer` before that would
    // do nothing and leave the first call hanging.
    await eventually(() => expect(answer).not.toBe(notYet))
    answer()
    await expect(first).resolves.toMatchObject({ typed: true })
    await expect(wrong).rejects.toMatchObject({ code: 'invalid_id' })
    // The refused call in between doesn't stop this one. It is judged only at its turn, when
    // session b has already taken the conversation.
    await expect(last).rejects.toMatchObject({
      code: 'linked_elsewhere',
      details: { linkedTo: { sessionId: 'b' } },
    })
  })
})
