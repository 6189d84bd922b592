import { mkdirSync, readdirSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { eventually } from '../../../../test/eventually'
import { THREAD_BRIEF, withThreadBrief } from '../../../shared/conversation/thread-brief'
import type { ConversationTurn } from '../../../shared/conversation/turns'
import { startChats } from '../test-chat'
import { forkFirstMessage } from './first-message'
import { forkBaseCommand, forkCommand, withPermissionMode } from './fork-command'

beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
})

/** The conversation that the only Codex of a test began. */
function codexConversation(): string {
  const names = readdirSync(join(homedir(), '.agents', 'sessions'), { recursive: true, encoding: 'utf8' })
  // Throws while there is no transcript yet, which `eventually` takes as a reason to try again.
  return /[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}/.exec(names.find(name => name.endsWith('.jsonl'))!)![0]
}

test.each(['claude', 'codex'] as const)('a reply of %s goes on in a session of its own', async agent => {
  const { chats, open, link, forks, store, relations, folder } = startChats()
  const { id, shows } = await open(agent)
  link(id, { name: 'Area' })
  // Nothing was said yet: Codex has no linked conversation and Claude's has no turns, and both end
  // in the same reason.
  expect(await chats.fork(id, { scope: 'whole', message: '' })).toMatchObject({ reason: 'no_conversation' })
  await chats.send(id, 'Mend it')
  // Codex chooses its id itself, so it is read from the name of its transcript. Claude's was
  // linked by `open`, and the empty fields change nothing.
  await eventually(() => link(id, agent === 'codex' ? { cliSessionId: codexConversation() } : {}))
  await shows({ totalTurns: 2 })
  const [, reply] = (await chats.getConversation(id)).turns
  // Turn 0 is the message, turn 1 the reply to it.
  const at = { turnIndex: 1, turnTs: reply!.ts }

  const whole = await chats.fork(id, { ...at, scope: 'whole', message: 'Test it', quote: true })
  expect(whole).toMatchObject({ status: 'forked', name: 'Area · thread', messageSent: true })
  const conversation = store.get('workspaces')![0]!.sessions[0]!.cliSessionId
  const quoted = 'About this reply of yours:\n\n> Done\n\nTest it'
  // `cliCommand` is what the new session keeps for later starts, so it has no trace of the
  // forking.
  expect(forks[0]).toMatchObject({
    anchor: at,
    command:
      agent === 'codex' ? `codex fork ${conversation}` : `claude --resume ${conversation} --fork-session`,
    cliCommand: agent,
    prompt: withThreadBrief(quoted),
    watchCodex: agent === 'codex',
  })
  // The folder has to exist, or the command would start without changing into it.
  mkdirSync(join(folder, 'app'))
  link(id, { cliFolder: join(folder, 'app') })
  // An excerpt starts a fresh agent without the conversation id. Its prompt begins with the copied
  // context, so the slash command doesn't stand at the start.
  const excerpt = await chats.fork(id, { ...at, scope: 'excerpt', message: '/compact' })
  expect(excerpt).toMatchObject({ status: 'forked', messageSent: true })
  expect(forks[1]).toMatchObject({ command: `cd ${folder}/app; ${agent}`, watchCodex: false })
  expect(forks[1]!.prompt).toContain('"Area": its last 2 turns up to the reply')
  // Just the two forks that opened left a relation; the rejected one at the start left none.
  expect(relations.list().map(({ from, anchor }) => [from, anchor])).toEqual([
    [id, at],
    [id, at],
  ])

  // The index is right but the time isn't, as when the conversation changed after the chat showed
  // it.
  const moved = await chats.fork(id, { ...at, turnTs: '2026-01-01T00:00:00Z', scope: 'whole', message: '' })
  expect(moved).toMatchObject({ reason: 'turn_changed' })
  // Without a time only the index counts, and it points at the person's own message.
  const own = await chats.fork(id, { turnIndex: 0, scope: 'whole', message: '' })
  expect(own).toMatchObject({ message: expect.stringContaining('Turn 0 is no reply') })
  expect(await chats.replyQuote(id, at)).toBe('Done')
  expect(await chats.replyQuote(id, { ...at, turnIndex: 0 })).toBe('')
})

test('the first words in a thread carry the brief, and the chat shows them without it', async () => {
  const { chats, open, relations } = startChats()
  const { id, heard, shows } = await open('claude')
  const forkedAt = Date.now()
  // Makes the session a thread in the relations, from which the service learns when it was forked.
  relations.recordOpened('parent', id, forkedAt, { turnTs: null })
  for (const text of ['/compact', 'first', 'second']) {
    await chats.send(id, text)
    // Each message has to be answered before the next goes out, so that the order of what was
    // heard is certain.
    await shows({ working: false, queued: [] })
    await eventually(() => expect(heard().at(-1)).toContain(text))
  }
  // A slash command goes out bare and doesn't use up the brief: the first message with words still
  // carries it, and the one after doesn't.
  expect(heard()).toEqual(['/compact', withThreadBrief('first'), 'second'])
  await shows({ totalTurns: 6 })
  const { turns } = await chats.getConversation(id)
  // Each message and its reply take two turns, so "first" is turn 2 and "second" turn 4.
  expect(turns[2]).toMatchObject({ threadBrief: THREAD_BRIEF, parts: [{ text: 'first' }] })
  expect(turns[4]).not.toHaveProperty('threadBrief')
  // The time was taken before the first message, so all six turns count; from a later time on
  // there are none.
  expect(await chats.threadReplies(id, forkedAt)).toBe(6)
  expect(await chats.threadReplies(id, Date.now() + 1000)).toBe(0)
})

/**
 * The one alias carries a mode flag, which is what makes `withPermissionMode` write it out: `cc
 * --model opus` becomes `claude --verbose --model opus` before the new mode is added.
 */
const aliases = (name: string) =>
  name === 'cc' ? 'claude --dangerously-skip-permissions --verbose' : undefined

test.each([
  ['claude', null, 'claude'],
  ['claude --permission-mode plan --verbose', 'auto', 'claude --verbose --permission-mode auto'],
  ['cd "a b" && claude --permission-mode=plan', 'auto', 'cd "a b" && claude --permission-mode auto'],
  ['cc --model opus', 'plan', 'claude --verbose --model opus --permission-mode plan'],
  ['claude | tee log', 'plan', 'claude | tee log --permission-mode plan'],
])('puts the permission mode on %s', (command, mode, expected) => {
  expect(withPermissionMode(command, mode, aliases)).toBe(expected)
})

test('forks with the session’s own start command, unless that can’t be read', () => {
  const read = (saved?: string) => forkBaseCommand('claude', saved, aliases)
  // The id of the earlier conversation must go, or the fork would name two.
  expect(read('claude --model opus --resume 0a1b2c3d-0000-4000-8000-000000000001').input).toBe(
    'claude --model opus',
  )
  // A command in which no agent is recognised gives way to the agent's plain name, for typing and
  // for keeping.
  expect(read('make agent')).toEqual({ input: 'claude', stored: 'claude' })
  expect(forkCommand('claude', 'cc', 'id', 'plan', aliases)).toBe(
    'claude --verbose --permission-mode plan --resume id --fork-session',
  )
})

test('an excerpt holds what was said last, cut and without secrets', () => {
  const turn = (role: ConversationTurn['role'], text: string): ConversationTurn => ({
    role,
    ts: null,
    parts: [{ kind: 'text', text }],
  })
  const message = (...turns: ConversationTurn[]) =>
    forkFirstMessage({ scope: 'excerpt', message: ' ' }, 'codex', 'Area', turns)
  // Without turns there is no block between the heading and the line, and a message of blanks
  // counts as none.
  expect(message()).toMatch(
    /its last 0 turns up to .*\n\n---\n\nThat is the context. Wait for my next message.$/,
  )
  const said = message(turn('user', 'My password: hunter22'), turn('assistant', 'a'.repeat(5000)))
  expect(said).toContain('### Me\nMy password: [REDACTED]\n\n### Codex\naaa')
  // 4000 characters less the 8 of the mark leave 3992.
  expect(said).toContain(`${'a'.repeat(3992)} … (cut)\n\n---`)
  // Here the total length decides: a fourth block would bring it to 12,028, above 12,000. Below,
  // the turns are short and the limit of six decides.
  const long = Array.from({ length: 9 }, (_, index) => turn('user', `${index}`.repeat(3000)))
  expect(message(...long)).toContain('its last 3 turns')
  expect(message(...long.map((_, index) => turn('user', `${index}`)))).toContain('its last 6 turns')
})

test('a first message that the new agent can’t take yet waits in its chat', async () => {
  const place = 'thread:parent:1'
  const { chats, open, keeper } = startChats({
    // Stands in for the opening of the session and calls `onOpened` before it returns. `fork`
    // catches what is thrown in here, so a failed expectation shows as a wrong draft at the end.
    openFork: async ({ onOpened }) => {
      onOpened?.('child')
      // By now the parent's draft is gone and the words wait under the child, so they are not lost
      // if the opening takes long.
      expect([keeper.read(place), keeper.read('waiting:child')]).toMatchObject([null, [{ text: 'Test it' }]])
      // The person writes in the new chat while the first message is still on its way.
      keeper.write('chat:child', { text: 'Yes, trust it' })
      return { sessionId: 'child', name: 'Thread', messageSent: false, note: 'It is asking a question.' }
    },
  })
  const { id, shows } = await open('claude')
  keeper.write(place, 'Test it')
  await chats.send(id, 'Mend it')
  await shows({ totalTurns: 2 })
  await chats.fork(id, { scope: 'whole', message: 'Test it', draft: place })
  // The first message comes before what was written meanwhile, and the waiting copy is removed
  // once the draft holds it.
  expect(keeper.read('chat:child')).toEqual({ text: 'Test it\n\nYes, trust it' })
  expect(keeper.read('waiting:child')).toBeNull()
})
