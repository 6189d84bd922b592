/*
 * Lets a chat answer, stop and write to scripted agents, and compares what arrives on their side:
 * `heard` collects what the script got, `keys` what was typed. Several requests are often started
 * at once, because the danger lies in their keys getting mixed or hitting the wrong question. A
 * signature ties an answer to the question it was meant for. What depends on an agent's reaction
 * is polled, as it comes in the agent's own time.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { eventually } from '../../../test/eventually'
import { freezer } from '../../../test/freezer'
import { startChats } from './test-chat'

beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
  vi.spyOn(console, 'warn').mockImplementation(() => {})
})

/** An agent that works until it is stopped, and then puts the message back if it does so at all. */
const untilStopped = (putsBack = false) => `
  for (;;) {
    const text = await agent.message()
    hear(text)
    if (await agent.work(60_000)) agent.answer('Done')
    ${putsBack ? 'else agent.putBack(text)' : ''}
  }`

test.each(['claude', 'codex'] as const)(
  'each request of %s is answered once, however many answer it and however alike they are',
  async agent => {
    const { chats, open, host } = startChats()
    const ask = `hear(await agent.choose('permission', { command: 'git push' }))`
    const asking = `await agent.draft(); agent.putBack(''); ${ask}; ${ask}`
    const { id, heard, keys, shows } = await open(agent, asking)
    host.writeInput(id, 'x')
    await shows({ working: false, prompt: { kind: 'permission', answerable: true } })
    expect(await chats.send(id, 'Go on')).toMatchObject({ status: 'rejected', reason: 'awaiting_input' })
    if (agent === 'claude') expect(await chats.takeTerminalDraft(id)).toEqual({ status: 'empty' })
    const { signature } = (await chats.getConversation(id)).prompt!
    const answer = () => chats.answerPrompt(id, { signature, optionIndex: 1 })
    // All three carry one signature. The first takes the question, and by their turn the other two
    // find it changed.
    const results = await Promise.all([answer(), answer(), answer()])
    expect(results.map(({ status }) => status)).toEqual(['answered', 'rejected', 'rejected'])
    expect(results[1]).toMatchObject({ reason: 'prompt_changed' })
    await eventually(() => expect(heard()).toEqual([1]))
    // After the x come one Down, to option 1, and one Enter. The refused answers have typed
    // nothing.
    expect(keys()).toBe('x\x1b[B\r')
    // The second question looks like the first.
    await eventually(async () => {
      // Text and options are the same as before, so only a new signature keeps a late answer to
      // the first question from hitting this one.
      const again = (await chats.getConversation(id)).prompt?.signature
      expect(again).not.toBe(signature)
      expect(await chats.answerPrompt(id, { signature: again!, optionIndex: 0 })).toEqual({
        status: 'answered',
      })
    })
    // This still sends the first signature.
    expect(await answer()).toMatchObject({ reason: 'prompt_changed' })
    await eventually(() => expect(heard()).toEqual([1, 0]))
  },
)

test('a card stays as it was while the highlight moves to its answer', async () => {
  const { chats, open } = startChats()
  const options = `[{ label: 'One' }, { label: 'Two' }, { label: 'Three' }, { label: 'Four' }]`
  const { id, heard, shows } = await open(
    'claude',
    `await agent.message(); hear(await agent.choose('question', { question: 'Which one?', options: ${options} }))`,
  )
  await chats.send(id, 'Choose')
  await shows({ prompt: { kind: 'question' } })
  const card = async () => (await chats.getConversation(id)).prompt?.signature
  const signature = (await card())!
  // A set keeps each value once and in the order of arrival. A card that changed with the
  // highlight would add a further signature between the first one and 'answered'.
  const seen = new Set<string | undefined>()
  // Option 3 is the last of four, so the highlight has to pass others on its way. `finally` adds
  // the mark that ends the loop below, even if the answer throws.
  const answered = chats.answerPrompt(id, { signature, optionIndex: 3 }).finally(() => seen.add('answered'))
  while (!seen.has('answered')) seen.add(await card())
  expect(await answered).toEqual({ status: 'answered' })
  // A moment without any card is allowed, a card with another signature isn't.
  expect([...seen].filter(shown => shown !== undefined)).toEqual([signature, 'answered'])
  await eventually(() => expect(heard()).toEqual([3]))
})

test.each(['claude', 'codex'] as const)(
  'while %s hasn’t reacted to an answer, no other one is typed, and a lost key keeps none away for good',
  async agent => {
    const { chats, open, host } = startChats()
    const ask = `hear(await agent.choose('permission', { command: 'git push' }))`
    const { id, heard, keys, shows } = await open(
      agent,
      `await agent.draft(); agent.putBack(''); ${ask}; ${ask}`,
    )
    const answer = async (optionIndex: number) => {
      const { signature } = (await chats.getConversation(id)).prompt!
      return chats.answerPrompt(id, { signature, optionIndex })
    }
    const notReacted = { status: 'rejected', message: 'The agent has not reacted to your last answer yet.' }
    host.writeInput(id, 'x')
    await shows({ prompt: { kind: 'permission', answerable: true } })

    const { freeze, thaw } = await freezer(host, id)
    // A frozen agent can't redraw, so no key shows an effect. The second try picks another option
    // and must be held back just the same.
    freeze()
    expect(await answer(1)).toMatchObject(notReacted)
    expect(await answer(0)).toMatchObject(notReacted)
    thaw()
    await eventually(async () => expect(await answer(0)).toEqual({ status: 'answered' }))
    // Option 1, chosen while the agent was frozen, was never confirmed: only the 0 arrives.
    await eventually(() => expect(heard()).toEqual([0]))

    // The keys compared below depend on where the highlight starts, so this waits until it stands
    // on option 0 of the second question.
    await eventually(async () => {
      const { options } = (await chats.getConversation(id)).prompt!
      expect(options.findIndex(({ selected }) => selected)).toBe(0)
    })
    const typedBefore = keys().length
    // One write reports success without reaching the terminal, as if the key were lost. Later
    // calls go through to the real method again.
    vi.spyOn(host, 'writeInput').mockReturnValueOnce(true)
    expect(await answer(1)).toMatchObject(notReacted)
    await eventually(async () => expect(await answer(1)).toEqual({ status: 'answered' }))
    await eventually(() => expect(heard()).toEqual([0, 1]))
    // From option 0 the highlight goes to 1, back to 0 and to 1 again, and only then comes the one
    // Enter. Whatever moves are repeated, Enter must find option 1.
    expect(keys().slice(typedBefore)).toBe('\x1b[B\x1b[A\x1b[B\r')
  },
)

test('an answer that its host is not heard of stays on its card until the host answers', async () => {
  let isSilent = false
  const { chats, open, host } = startChats({
    inputRefusal: () => (isSilent ? 'The host does not answer.' : null),
    reachesHost: async () => {
      // The host falls silent only when it is asked about, so the keys of the first answer have
      // already gone out by then.
      isSilent = true
      return false
    },
  })
  const ask = `hear(await agent.choose('permission', { command: 'git push' }))`
  const { id, heard, shows } = await open(
    'claude',
    `await agent.draft(); agent.putBack(''); ${ask}; await agent.message()`,
  )
  host.writeInput(id, 'x')
  await shows({ prompt: { kind: 'permission' } })
  const { signature } = (await chats.getConversation(id)).prompt!
  const message = "“Yes” may still arrive: the host doesn't answer."
  // The second round picks option 1, yet the message still speaks of “Yes”: the first answer is
  // pending, and no other may be typed over it.
  for (const optionIndex of [0, 1]) {
    expect(await chats.answerPrompt(id, { signature, optionIndex })).toMatchObject({ message })
  }
  expect((await chats.getConversation(id)).prompt).toMatchObject({ signature })
  isSilent = false
  await shows({ prompt: null })
  // Only the first answer got through, and only once.
  expect(heard()).toEqual([0])
})

test('words of one’s own reach a question of Codex whole', async () => {
  const { chats, open } = startChats()
  const question = `{ question: 'Which one?', options: [{ label: 'This' }, { label: 'That' }] }`
  const { id, heard, shows } = await open(
    'codex',
    `await agent.message(); hear([await agent.choose('question', ${question}), agent.notes])`,
  )
  await chats.send(id, 'Choose')
  await shows({ prompt: { kind: 'question', answerable: true } })
  const { signature } = (await chats.getConversation(id)).prompt!
  const customText = 'Neither of them, but one that is as long as this sentence'
  expect(await chats.answerPrompt(id, { signature, customText })).toEqual({ status: 'answered' })
  // The two options have the indexes 0 and 1, so 2 is the row after them, where the person's own
  // words go.
  await eventually(() => expect(heard()).toEqual([[2, customText]]))
})

test.each(['claude', 'codex', 'agy', 'opencode'] as const)(
  'a stop, a message and a text of somebody else don’t mix in %s',
  async agent => {
    const { chats, open, service } = startChats()
    const { id, heard, keys, shows } = await open(agent, untilStopped())
    // An agent at rest gets no Esc. The comparison of keys at the end relies on no stray text
    // coming from this either.
    expect(await chats.interrupt(id)).toMatchObject({ reason: 'not_working' })
    await chats.send(id, 'first')
    await shows({ working: true })
    const others = service.work.sendInput(id, { text: 'from a script', client: 'test' })
    // All three start before any is awaited, so they compete for the same input box.
    const results = await Promise.all([chats.interrupt(id), chats.send(id, 'second'), others])
    // It waits no longer where the agent has stopped before it is looked at.
    const status = expect.stringMatching(/^(queued|sent)$/)
    expect(results).toMatchObject([{ status: 'stopped' }, { status }, {}])
    await eventually(() => expect(heard()).toHaveLength(2))
    await shows({ working: true })
    // Each turn would last a minute, so the text that is still waiting is heard only after another
    // stop.
    await chats.interrupt(id)
    await eventually(() => expect(heard().toSorted()).toEqual(['first', 'from a script', 'second']))
    // Paste marks go first, since they contain an Esc themselves. Cut at each Enter and Esc, the
    // rest must give three whole texts: two that ran together would form one piece. Sorting leaves
    // their order open.
    expect(
      keys()
        .replace(/\x1b\[20[01]~/g, '')
        .split(/[\r\x1b]/)
        .filter(Boolean)
        .toSorted(),
    ).toEqual(['first', 'from a script', 'second'])
  },
)

test('an agent that goes on working after a stop is left to its terminal', async () => {
  const { chats, open } = startChats()
  const { id, heard, shows } = await open(
    'claude',
    'await agent.message(); while (!(await agent.work(60_000))) hear("Esc")',
  )
  await chats.send(id, 'Go')
  await shows({ working: true, totalTurns: 1 })
  // `work` gives false on Esc and the loop starts it again at once, so the agent is still busy
  // with the same message when the wait runs out.
  expect(await chats.interrupt(id)).toEqual({
    status: 'rejected',
    reason: 'not_stopped',
    message: 'The agent is still working. Stop it in its terminal.',
  })
  // One entry means that one Esc arrived: the stop doesn't go on pressing keys at an agent that
  // ignores it.
  expect(heard()).toEqual(['Esc'])
})

test('OpenCode is stopped by two keys, also where the reason for its next try covers what it says of that', async () => {
  const { chats, open } = startChats()
  const reason = 'The request would exceed the limit that is set for this key and this minute.'
  // The first turn runs without a reason and the second with the long one, so both forms of the
  // busy row are met.
  const { id, heard, shows } = await open(
    'opencode',
    `for (const reason of ['', ${JSON.stringify(reason)}]) {
      await agent.message()
      hear(await agent.work(60_000, { reason }))
    }`,
  )
  for (const stops of [1, 2]) {
    expect(await chats.send(id, 'Go')).toEqual({ status: 'sent' })
    await shows({ working: true })
    expect(await chats.interrupt(id)).toEqual({ status: 'stopped' })
    // Each stopped `work` adds one false, so the list is [false] after the first round and [false,
    // false] after the second.
    await eventually(() => expect(heard()).toEqual(Array(stops).fill(false)))
  }
})

test('Codex is stopped by a second key where the first one only leaves vim’s INSERT', async () => {
  const { chats, open } = startChats()
  const { id, heard, shows } = await open(
    'codex',
    `await agent.message()
    for (const inserts of [true, false]) hear(await agent.work(60_000, { inserts }))`,
  )
  await chats.send(id, 'Go')
  await shows({ working: true })
  expect(await chats.interrupt(id)).toEqual({ status: 'stopped' })
  await eventually(() => expect(heard()).toEqual([false, false]))
})

test('a stopped message comes back to the chat, and nothing else does', async () => {
  const { chats, open, host } = startChats()
  const { id, heard, shows } = await open('claude', untilStopped(true))
  const take = (returned: string) => chats.takeTerminalDraft(id, undefined, returned)
  // The three texts have no line break, one and nine, as a box may show a long prompt folded
  // instead of as it was.
  for (const text of ['one line', 'two\nlines', `${'many\n'.repeat(9)}lines`]) {
    await chats.send(id, text)
    await shows({ working: true })
    await chats.interrupt(id)
    await eventually(async () => expect(await take(text)).toEqual({ status: 'moved', text }))
    // The first take has emptied the box, so the same prompt can't come back twice.
    expect(await take(text)).toEqual({ status: 'empty' })
  }
  expect(heard()).toHaveLength(3)

  // What the person pasted looks like a long message that came back.
  host.writeInput(id, `\x1b[200~${'own\n'.repeat(5)}words\x1b[201~`)
  // The paste has five line breaks, 'one line' has none and the text after it nine. Even folded,
  // it can be neither of them, so it stays in the box.
  await eventually(async () => expect(await take('one line')).toEqual({ status: 'left', reason: 'kept' }))
  expect(await take(`${'many\n'.repeat(9)}lines`)).toEqual({ status: 'left', reason: 'kept' })
})
