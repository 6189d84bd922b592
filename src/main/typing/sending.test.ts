/*
 * Checks when a text counts as sent, and that its Enter never answers a question that came up
 * meanwhile. Scripts make the agent lose Enters, redraw, hang, ask or go on working, while the
 * test types by way of the chat or of another client. There are three outcomes to tell apart: true
 * for sent, false for a text that was left unsent, and a refusal whose code says why nothing can
 * be said or typed. What the agent heard is checked against that outcome. Several tests depend on
 * timing, so they set the pace of the waits themselves.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import { beforeEach, expect, test, vi } from 'vitest'
import { eventually } from '../../../test/eventually'
import { freezer } from '../../../test/freezer'
import { PACE, startService } from '../control-api/test-service'
import type { TerminalManager } from '../terminal/terminal-manager'
import { forEachAgent, LONG_TEXT } from './test-typing'

beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
  vi.spyOn(console, 'warn').mockImplementation(() => {})
})

test('a lost Enter is pressed again', async () => {
  // Two Enters go missing and the third one counts. The text is heard once, so it is the key that
  // is repeated and not the text.
  await forEachAgent('agent.loseEnters(2)', async ({ id, heard, name }, { hands }) => {
    expect(await hands.typing.typeForChat(id, 'Hello'), name).toBe(true)
    expect(heard(), name).toEqual(['Hello'])
  })
})

test('a lost Enter shows once the agent has drawn its screen anew', async () => {
  const script = `agent.refresh(); agent.loseEnters(1); await agent.lostEnter()
    agent.show(() => ''); await new Promise(done => setTimeout(done, 400))`
  await forEachAgent(script, async ({ id, heard, name }, { hands }) => {
    expect(await hands.typing.typeForChat(id, 'Hello'), name).toBe(true)
    await eventually(() => expect(heard(), name).toEqual(['Hello']))
  })
})

test('a word that only looks like a command arrives as it is, and commands stay commands', async () => {
  await forEachAgent('', async ({ id, heard, name }, { hands }) => {
    // The same word twice in a row: the second must not be mistaken for the first one, still on
    // the screen.
    for (const word of ['/home', '/home']) expect(await hands.typing.typeForChat(id, word), name).toBe(true)
    expect(
      heard().map(text => String(text).trim()),
      name,
    ).toEqual(['/home', '/home'])
    // A command counts as sent though the agent hears no message. It has ended by the next line,
    // which therefore finds no agent.
    expect(await hands.typing.typeForChat(id, '/exit'), name).toBe(true)
    await expect(hands.typing.typeForChat(id, 'Hello'), name).rejects.toMatchObject({ code: 'no_agent' })
  })
})

test('a text in whose place Enter puts another one isn’t called sent', async () => {
  // No Enter gets through here, yet “Hello” disappears from the box. That it is gone must not be
  // taken as proof that it was sent.
  const script = `agent.loseEnters(9)
    void agent.lostEnter().then(() => agent.show(width => agent.draw.idle(width, { draft: 'Another' })))`
  await forEachAgent(script, async ({ id, name }, { hands }) => {
    await expect(hands.typing.typeForChat(id, 'Hello'), name).rejects.toMatchObject({ code: 'unseen' })
  })
})

test('a command that opens a menu in place of the box was sent', async () => {
  const menu = ['Select Model', '', '› 1. Fast', '  2. Thorough', '', '  enter select · esc back']
  // The first Enter is lost and then the box gives way to a menu. For a command that is a sign of
  // success, unlike a changed draft after a plain text.
  const script = `agent.loseEnters(1); void agent.lostEnter().then(() => agent.show(() => ${JSON.stringify(menu.join('\r\n'))}))`
  const { hands, openAgent } = startService({ pace: PACE })
  const { id } = await openAgent('codex', script)
  expect(await hands.typing.typeForChat(id, '/model')).toBe(true)
})

test('a text that stays in the box was not sent, folded or not', async () => {
  const stays = (text: string) =>
    forEachAgent('agent.loseEnters(3)', async ({ id, heard, name }, { service, inputs }) => {
      const answer = await service.work.sendInput(id, { text, keys: ['Enter'] })
      expect(answer.submitted, name).toBe(false)
      expect(heard(), name).toEqual([])
      // An unsent text must leave no entry among the session's inputs either.
      expect(inputs.entries(id), name).toEqual([])
    })
  // The short text has blank lines, wide characters and an e with a separate accent, so its length
  // in characters differs from its width on the screen. The long one stands for texts that the box
  // folds.
  await Promise.all([stays('\n \nÉté ✔️ 你好 e\u0301\nthere'), stays(LONG_TEXT)])
})

test('a text of which the agent has drawn only the beginning was not sent', async () => {
  // The box shows “Tidy”, the beginning of the text, and no more. That is still the unsent text,
  // so the answer is false and not “unseen”.
  const script = `agent.loseEnters(9)
    void agent.draft().then(() => agent.show(width => agent.draw.idle(width, { draft: 'Tidy' })))`
  await forEachAgent(script, async ({ id, heard, name }, { hands }) => {
    expect(await hands.typing.typeForChat(id, 'Tidy up every folder of this project'), name).toBe(false)
    expect(heard(), name).toEqual([])
  })
})

test('a text whose box is only half drawn gets no Enter, and counts as sent by none', async () => {
  // The script goes past lostEnter() only if an Enter arrives while the box is a bare line. Then
  // “Hello” appears for 60 ms and the agent is killed, which tempts the typing to take the
  // vanished text for sent.
  const script = `agent.loseEnters(9)
    const wait = ms => new Promise(done => setTimeout(done, ms))
    void agent.draft().then(async () => {
      agent.show(() => '─'.repeat(20))
      await agent.lostEnter()
      await wait(30)
      agent.show(width => agent.draw.idle(width, { draft: 'Hello' }))
      await wait(60)
      process.kill(process.pid, 'SIGKILL')
    })`
  await forEachAgent(script, async ({ id, heard, name }, { hands }) => {
    const answer = await hands.typing.typeForChat(id, 'Hello').catch(({ code }) => code)
    // Timing decides between these two answers; true would be the wrong one.
    expect([false, 'unseen'], name).toContain(answer)
    expect(heard(), name).toEqual([])
  })
})

/**
 * Notes the index of the chosen option: a bare Enter gives 0, down and Enter give 1. A stray Enter
 * therefore shows up in what was heard.
 */
const ASK = `hear(await agent.choose('permission', { command: 'rm -rf build' }))`

test.each([
  ['before the text', ASK, PACE],
  // So long the text is in sight.
  [
    'between the text and its Enter',
    `await agent.draft(); await new Promise(done => setTimeout(done, 80)); ${ASK}`,
    1,
  ],
  [
    'after a lost Enter',
    // One second after the Enter it counts as lost, after three it is pressed again.
    `agent.loseEnters(1); await agent.lostEnter(); await new Promise(done => setTimeout(done, 2000)); ${ASK}`,
    1,
  ],
])('no message answers a question that appears %s', async (when, script, pace) => {
  const run: Parameters<typeof forEachAgent>[1] = async ({ id, heard, name }, started) => {
    const { service, hands, mirror } = started
    const isAsked = () => eventually(() => expect(mirror.asksQuestion(id), name).toBe(true))
    await hands.typing.typeForChat(id, 'Go on')
    if (when === 'before the text') {
      await isAsked()
      const refusal = { code: 'awaiting_input' }
      await expect(hands.typing.typeForChat(id, 'npm test'), name).rejects.toMatchObject(refusal)
      await expect(service.work.sendInput(id, { text: '' }), name).rejects.toMatchObject(refusal)
    } else {
      // The text was typed, but its Enter was held back or not repeated because of the question,
      // so it counts as unsent.
      expect(await hands.typing.typeForChat(id, 'npm test'), name).toBe(false)
      await isAsked()
    }
    expect(heard(), name).toEqual([])

    // Picking the second option yields 1, which proves that the question was still open and that
    // its selection hadn't been moved.
    await service.work.sendInput(id, { keys: ['down', 'enter'] })
    await eventually(() => expect(heard(), name).toEqual([1]))
  }
  // The first message is taken without being noted, so the list of what was heard starts empty.
  await forEachAgent(`await agent.message(); ${script}`, run, pace)
})

/** The agent hangs from the next Enter on, for so long. */
async function freezeAtEnter(host: TerminalManager, id: string, ms: number) {
  const agent = await freezer(host, id)
  const noteKey = (typedInto: string, data: string) => {
    // The Enter is written apart from the text, so a write of exactly this one character marks the
    // moment. The listener then removes itself, and a repeated Enter freezes nothing.
    if (typedInto !== id || data !== '\r') return
    host.events.off('typed', noteKey)
    agent.freeze()
    setTimeout(agent.thaw, ms)
  }
  host.events.on('typed', noteKey)
}

test('an agent that hangs right after the Enter has the message, and a question that follows gets no other one', async () => {
  const script = `await agent.message(); ${ASK}`
  await forEachAgent(script, async ({ id, heard, name }, { hands, host, mirror }) => {
    // The hang is short enough for the typing to see the agent go on, so the answer is true.
    await freezeAtEnter(host, id, 5000 * PACE)
    expect(await hands.typing.typeForChat(id, 'Hello'), name).toBe(true)
    await eventually(() => expect(mirror.asksQuestion(id), name).toBe(true))
    expect(heard(), name).toEqual([])
  })
})

test('of an agent that goes on hanging, nobody hears that it didn’t get the message', async () => {
  await forEachAgent('', async ({ id, heard, name }, { hands, host }) => {
    // This hang outlasts the wait. The keys stay in the terminal's input meanwhile, and the agent
    // reads them once it thaws; hence a refusal that says it has the message, lest somebody send
    // it twice.
    await freezeAtEnter(host, id, 12_000 * PACE)
    const refusal = { code: 'unseen', message: expect.stringContaining('It has the message') }
    await expect(hands.typing.typeForChat(id, 'Hello'), name).rejects.toMatchObject(refusal)
    await eventually(() => expect(heard(), name).toEqual(['Hello']))
  })
})

test('a message that its conversation shows was sent, whatever hid how that happened', async () => {
  const script = `agent.loseEnters(1); await agent.message(); ${ASK}`
  const run: Parameters<typeof forEachAgent>[1] = async ({ id, heard, name }, { hands, host, mirror }) => {
    if (name === 'agy') return
    const sent = hands.typing.typeForChat(id, 'Hello')
    await eventually(() => expect(mirror.inputBox(id, name)?.typed, name).toBe('Hello'))
    // The first Enter is lost, and the person presses another.
    await sleep(2000)
    // After two seconds the Enter already counts as lost, but it would be repeated only after
    // three. The person's Enter falls in between, and the question then hides the box at once.
    host.writeInput(id, '\r')
    expect(await sent, name).toBe(true)
    expect(heard(), name).toEqual([])
  }
  await forEachAgent(script, run, 1)
})

test('an Enter for a text that was left unsent answers no question that has come since', async () => {
  const script = `agent.loseEnters(9); void agent.message(); await told(); for (;;) ${ASK}`
  await forEachAgent(script, async ({ id, heard, tell, name }, { service, mirror }) => {
    const press = () => service.work.sendInput(id, { keys: ['enter'] })
    // The text stays in the box, so an Enter that follows could well be meant for it.
    expect((await service.work.sendInput(id, { text: 'Hello' })).submitted, name).toBe(false)
    tell()
    await eventually(() => expect(mirror.asksQuestion(id), name).toBe(true))
    // The same press is refused once and then accepted: the first was aimed at the text, the
    // second comes after the caller has heard of the question and picks option 0.
    await expect(press(), name).rejects.toMatchObject({ code: 'awaiting_input' })
    expect(heard(), name).toEqual([])
    // Whoever has looked means the question.
    await press()
    await eventually(() => expect(heard(), name).toEqual([0]))
  })
})

test.each([
  ['one line', 'Next', false],
  ['a word that only looks like a command', '/home', false],
  [
    'a text that covers the keys',
    Array.from({ length: 25 }, (_, index) => `Point ${index + 1}`).join('\n'),
    false,
  ],
  ['one line, though only its title tells,', 'Next', true],
])('Codex queues %s behind the answer that it writes', async (_, text, isFormer) => {
  const { service, hands, openAgent } = startService()
  const { id, heard, tell } = await openAgent(
    'codex',
    `await agent.message(); hear(await agent.work(told(), { writes: true, isFormer: ${isFormer} })); hear(await agent.message())`,
  )
  await service.work.sendInput(id, { text: 'Go on' })
  // Queueing is tested only once Codex is seen to write; sooner, the text would meet another
  // state.
  await eventually(() => expect(hands.typing.seemsToWriteAnswer(id)).toBe(true))
  // True already while the answer is being written, though nothing has been heard: being queued
  // counts as sent. After tell() the work ends and the text arrives.
  expect(await hands.typing.typeForClient(id, { text, queues: true })).toBe(true)
  expect(heard()).toEqual([])
  tell()
  await eventually(() => expect(heard()).toEqual([true, expect.stringContaining(text)]))
})

test('a message of another agent is typed once Codex has written its answer, unless the person takes the session back', async () => {
  const { service, mirror, openAgent } = startService()
  const { id, heard, tell } = await openAgent(
    'codex',
    'for (;;) { hear(await agent.message()); await agent.work(told(), { writes: true }) }',
  )
  await service.work.sendInput(id, { text: 'One' })
  await eventually(() => expect(mirror.showsBusy(id)).toBe(true))
  // Both are sent while the first answer is being written. Each waits for its own turn, so “Three”
  // has to wait for the answer to “Two” as well.
  const sent = ['Two', 'Three'].map(text => service.work.sendInput(id, { text }))
  // Long enough for a text that was typed too early to show in the box.
  await new Promise(done => setTimeout(done, 500))
  expect(mirror.screen(id).join('\n')).not.toContain('› Two')
  tell()
  await sent[0]
  await eventually(() => expect(heard()).toEqual(['One', 'Two']))

  // Released while “Three” still waits. The next tell() leaves Codex free, and yet the text must
  // be refused and not typed.
  service.aiControl.releaseSession(id)
  tell()
  await expect(sent[1]).rejects.toMatchObject({ code: 'disconnected' })
  expect(heard()).toEqual(['One', 'Two'])
})

test('a message is sent, and answers nothing, when the agent asks at once below one that was killed at work', async () => {
  const { hands, host, mirror, openAgent, agentCommand } = startService()
  const { id } = await openAgent('claude', 'await agent.message(); await agent.work(60_000)')
  await hands.typing.typeForChat(id, 'Work')
  await eventually(() => expect(mirror.showsBusy(id)).toBe(true))
  // SIGKILL gives the agent no chance to tidy up, so its signs of work stay on the screen above
  // the next agent.
  process.kill((await host.foregroundAgent(id)).pid!, 'SIGKILL')
  await eventually(async () => expect((await host.foregroundAgent(id)).kind).toBe('shell'))

  const { command, heard } = agentCommand('claude', `await agent.message(); ${ASK}`)
  host.writeInput(id, `${command}\r`)
  // The new agent's box has to hold the cursor first; the old box further up could otherwise pass
  // for it.
  await eventually(async () => expect(await hands.inFront.read(id)).toMatchObject({ hasCursorInBox: true }))
  expect(await hands.typing.typeForChat(id, 'Go on')).toBe(true)
  expect(mirror.asksQuestion(id)).toBe(true)
  expect(heard()).toEqual([])
})

test.each([
  ['doesn’t answer', 'does not answer', { reachesHost: async () => false }],
  ['can’t be reached any more', 'dropped while the text was typed', {}],
])('a message that nothing is heard of isn’t called sent where its host %s', async (_, reason, host) => {
  let isAway = false
  const inputRefusal = () => (isAway ? 'The connection dropped.' : null)
  const started = startService({ ...host, inputRefusal })
  // The agent blocks for 20 seconds, so its screen gives no sign of what became of the text, and
  // the state of the connection has to decide.
  const { id, heard, tell } = await started.openAgent(
    'claude',
    `agent.message(); await told(); hear('deaf'); for (const end = Date.now() + 20_000; Date.now() < end; );`,
  )
  tell()
  await eventually(() => expect(heard()).toEqual(['deaf']))
  started.host.events.on('typed', () => {
    // In the second case the connection drops with the first thing typed. In the first it seems to
    // stand, and only reachesHost tells that nothing arrives.
    isAway = !('reachesHost' in host)
  })
  const refusal = { code: 'remote_disconnected', message: expect.stringContaining(reason) }
  await expect(started.hands.typing.typeForChat(id, 'Hello')).rejects.toMatchObject(refusal)
})
