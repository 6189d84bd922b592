/*
 * Types through `Typing` and the service's `sendInput`, then checks what the agent or shell behind
 * the terminal received as well as what the calls answered. A call can resolve before the program
 * has read or drawn its text, so arrivals are awaited with `eventually`, on `heard()` for agents
 * and on the mirror's screen for shells. Tests that need a certain state, such as a busy agent or
 * a cursor outside the box, wait until the mirror shows it before they type.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { eventually } from '../../../test/eventually'
import { startService } from '../control-api/test-service'
import { forEachAgent, LONG_TEXT } from './test-typing'
import type { TypingInput } from './typing'

beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
  vi.spyOn(console, 'warn').mockImplementation(() => {})
})

test('texts at once arrive one after another, also when one of them fails', async () => {
  await forEachAgent('', async ({ id, heard, name }, { service, hands }) => {
    // All four start before any is awaited, so they queue on one terminal. The second is turned
    // away in `lookFirst`, before a character is typed, and its failure must not keep the lane
    // from going on to the third.
    const sent = await Promise.allSettled([
      hands.typing.typeForChat(id, 'One'),
      hands.typing.typeForChat(id, 'Two', () => false),
      service.work.sendInput(id, { text: LONG_TEXT }),
      hands.typing.typeForChat(id, 'Four'),
    ])
    expect(sent, name).toMatchObject([
      { value: true },
      { reason: { code: 'revoked' } },
      { value: { aiControlled: true } },
      { value: true },
    ])
    await eventually(() => expect(heard(), name).toEqual(['One', LONG_TEXT, 'Four']))
  })
})

test('a plain shell runs each text as a command of its own', async () => {
  const { service, openShell, mirror } = startService()
  const id = await openShell()
  const { work } = service
  // Newlines at the end are cut before the Enter, so the first text leaves no empty commands
  // behind. The second loses its Escape and its \x03 but keeps `[D`, and its inner newline makes
  // two commands. The sums tell output from input: `one1` can only come from a shell that ran the
  // line.
  await Promise.all([
    work.sendInput(id, { text: 'echo one$((1))\r\n\r\n' }),
    work.sendInput(id, { text: 'echo two\x1b[D\x03$((2))\necho three$((3))' }),
    work.sendInput(id, { keys: ['x', 'Ctrl-C'] }),
  ])
  // The keys are typed last, so once their `^C` and a new prompt stand there, the output above can
  // be checked without another wait.
  await eventually(() => expect(mirror.screen(id).slice(-2)).toEqual(['$ x^C', '$']))
  expect(mirror.screen(id).filter(row => !row.includes('echo') && !row.startsWith('$'))).toEqual([
    'one1',
    'two[D2',
    'three3',
  ])
})

test.each(['1. Do you want to proceed?\n2. Enter to confirm', 'Press enter to continue'])(
  'the words of a question in a text are no question: %j',
  async text => {
    // What stands on the screen decides whether a message is refused as typed into a question.
    // These texts put such words there themselves, and must still be sent, once and whole.
    await forEachAgent('', async ({ id, heard, name }, { hands }) => {
      expect(await hands.typing.typeForChat(id, text), name).toBe(true)
      await eventually(() => expect(heard(), name).toEqual([text]))
    })
  },
)

test('control characters arrive as text, or not at all', async () => {
  // Left whole, `\x1b[201~` would end a bracketed paste, and what follows would count as keys.
  // Without its Escape it is plain text: `[201~`. \x03, \x7f, \x9b and \x00 vanish, the tab stays,
  // and \r\n becomes \n.
  const text = '\x1b[201~\x03One\ttwo\r\nthree\x1b\x1b[A\x7f\x9b4\x00'
  await forEachAgent('', async ({ id, heard, name }, { hands }) => {
    expect(await hands.typing.typeForChat(id, text), name).toBe(true)
    await eventually(() => expect(heard(), name).toEqual(['[201~One\ttwo\nthree[A4']))
  })
})

test('a message right after a stop arrives whole', async () => {
  await forEachAgent(
    `await agent.message(); hear(await agent.work(60_000))`,
    async ({ id, heard, stop, name }, { service, hands, host, mirror }) => {
      await hands.typing.typeForChat(id, 'Work')
      // The stop has to hit an agent at work; an earlier one would test nothing.
      await eventually(() => expect(mirror.showsBusy(id), name).toBe(true))
      await stop()
      await hands.typing.typeForChat(id, 'Do this instead')
      await eventually(() => expect(heard(), name).toEqual([false, 'Do this instead']))

      // The draft waits in the box while an Escape comes from outside the lane. The empty text
      // then only presses Enter, and has to let the Escape settle first: a program may read Escape
      // and a key right behind it as one key with Alt.
      await service.work.sendInput(id, { text: 'Later', submit: false })
      host.writeInput(id, '\x1b')
      await service.work.sendInput(id, { text: '' })
      await eventually(() => expect(heard(), name).toEqual([false, 'Do this instead', 'Later']))
    },
  )
})

test('an agent whose cursor is elsewhere as it draws is there, however long a look takes', async () => {
  const { hands, openAgent, host, mirror } = startService()
  const { id, tell } = await openAgent(
    'claude',
    `void told()
      .then(() => process.stdout.write('\\x1b7\\x1b[H'))
      .then(told)
      .then(() => process.stdout.write('\\x1b8'))`,
  )
  const hasCursorInBox = (has: boolean) =>
    eventually(() => expect(mirror.hasCursorInBox(id, 'claude')).toBe(has))
  tell()
  await hasCursorInBox(false)
  // Bound before the spy is set, or the mock would call itself.
  const look = host.frontProgram.bind(host)
  let looks = 0
  // The first look takes 600 ms while the cursor is away, and the cursor returns only during the
  // second. A reader that gave up by the time spent, after a single look, would answer that the
  // cursor is outside the box.
  vi.spyOn(host, 'frontProgram').mockImplementation(async () => {
    if (++looks === 1) await new Promise(resolve => setTimeout(resolve, 600))
    else if (looks === 2) {
      tell()
      await hasCursorInBox(true)
    }
    return look(id)
  })
  expect(await hands.inFront.read(id)).toMatchObject({ agent: 'claude', hasCursorInBox: true })
})

test('a clock that was set back holds up nobody', async () => {
  const { hands, openAgent, host } = startService()
  const { id, heard } = await openAgent('claude')
  host.writeInput(id, '\x1b')
  const { now } = Date
  // The Escape was written at the real time, so it now seems to lie an hour ahead. A wait reckoned
  // from that difference alone would last the hour.
  vi.spyOn(Date, 'now').mockImplementation(() => now() - 3_600_000)
  await hands.typing.typeForChat(id, 'Work')
  await eventually(() => expect(heard()).toEqual(['Work']))
})

test('what cannot be typed is refused at once', async () => {
  const { hands, openShell, host } = startService()
  const id = await openShell()
  // Turns a refusal into its code; input that is accepted gives a boolean instead, which matches
  // none of the codes below.
  const refused = (input: TypingInput, session = id) =>
    hands.typing.type(session, input).catch(({ code }) => code)
  expect(await refused({})).toEqual('bad_request')
  // A key, and no text.
  expect(await refused({ text: '\x03' })).toEqual('bad_request')
  // Keys are resolved before the lane is entered, so the good `enter` in front of the bad name is
  // not pressed either.
  expect(await refused({ keys: ['enter', 'ab'] })).toEqual('bad_key')
  expect(await refused({ text: 'x'.repeat(100_001) })).toEqual('too_large')
  // Blank lines within a text cost nothing.
  expect(await refused({ text: `x${'\n'.repeat(99_000)}x` }, 'gone')).toEqual('not_found')
  host.writeInput(id, 'exit\r')
  // Until the shell has ended this is accepted, so it is asked again and again; with no text and
  // no Enter, the repeats leave nothing behind.
  await eventually(async () => expect(await refused({ text: '', submit: false })).toEqual('exited'))
})
