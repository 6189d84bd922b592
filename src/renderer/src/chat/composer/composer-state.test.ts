/*
 * Drives ComposerState, which stands behind the message box, through a fake chat that records what
 * is sent and answers when the test says so. A test opens a box, writes and submits, answers the
 * recorded send, and then waits with eventually, because answers land in later promise turns.
 * Drafts, files and notices belong to a session and outlive its boxes, so two boxes can share them
 * and the hooks must empty them between tests. Two tests near the end check functions of the keys
 * alone, without a box.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { eventually } from '../../../../../test/eventually'
import type { AttachResult, SendResult } from '../../../../shared/conversation/chat-result'
import type { ChatTransport, SendOptions } from '../../../../shared/conversation/chat-transport'
import type { ConversationTurn } from '../../../../shared/conversation/turns'
import type { DictationEvent } from '../../../../shared/dictation'
import { hearDraft, keepDraftsWith } from '../../ui/drafts'
import { type ComposerHost, ComposerState } from './composer-state'
import { appendDraft, placeInDraft, readDraft, saveDraft } from './drafts'
import { sendsQueuedNow, writesText } from './keys'

/** A chat whose answers the test gives when it wants to. */
class TestChat {
  /**
   * Each entry settles its own promise, so a test can answer sends in whatever order it likes. An
   * Error rejects, anything else resolves.
   */
  readonly sent: { text: string; options?: SendOptions; answer(result: SendResult | Error): void }[] = []
  /**
   * One flat line for each call, such as 'stop 7', so that a single comparison checks which calls
   * came and in what order.
   */
  readonly dictated: string[] = []
  /**
   * Does nothing until a box connects its dictation; then it is the listener that subscribed last.
   */
  tell = (_event: DictationEvent) => {}
  readonly transport = {
    // The name decides: 'bad' is refused, while 'plan.md' gets the path '/files/plan.md'.
    attachFile: async (_id: string, { name }: File) =>
      name === 'bad'
        ? { status: 'rejected', reason: 'unreadable', message: 'The file could not be read.' }
        : { status: 'attached', path: `/files/${name}` },
    listCommands: async () => [{ name: 'review', description: '', source: 'skill', trigger: '$' }],
    dictation: {
      status: async () => ({ available: true }),
      // Each run gets the same id, so an event with 7 also fits a run that has ended, and one with
      // 6 belongs to none.
      start: async () => ({ status: 'started', id: 7 }),
      stop: (id: number) => this.dictated.push(`stop ${id}`),
      cancel: (id: number, reason: string) => this.dictated.push(`cancel ${id} ${reason}`),
      report: (id: number, { type, text }: { type: string; text?: string }) =>
        this.dictated.push(`${type} ${id}${text ? ` ${text}` : ''}`),
      onEvent: (listener: (event: DictationEvent) => void) => {
        this.tell = listener
        return () => {}
      },
    },
  } as unknown as ChatTransport
  /**
   * Must stand below transport, which it reads while the fields are set up. Boxes fetch it through
   * a function, so a test can change it halfway and the open boxes go by the new values.
   */
  readonly host: ComposerHost = {
    transport: this.transport,
    agentName: 'Claude',
    codex: false,
    promptOptions: null,
    pendingPick: false,
    isAnswered: false,
    onPick: vi.fn(),
    onConfirmPick: vi.fn(),
    onAnswerFirst: vi.fn(),
    onInterrupt: async () => null,
    onSend: (text, options) =>
      new Promise((resolve, reject) => {
        const answer = (result: SendResult | Error) =>
          result instanceof Error ? reject(result) : resolve(result)
        this.sent.push({ text, options, answer })
      }),
  }

  /**
   * Can be called again for the same session, which gives a second box on the same draft. The
   * selection is read through a function as well, so a test sets it right before the step that
   * needs it.
   */
  open(sessionId = 'one') {
    const box = new ComposerState(
      sessionId,
      () => this.host,
      () => ({ selectionStart: this.selection[0], selectionEnd: this.selection[1] }),
    )
    const hide = box.show()
    const leave = box.dictation.connect(this.transport.dictation)
    const close = () => {
      leave()
      hide()
    }
    this.opened.push({ box, close })
    return { box, close, contents: () => box.contents.getState() }
  }
  /**
   * Holds closed boxes too. A test that closes its box itself has it closed a second time at the
   * end, so closing must bear being repeated.
   */
  private readonly opened: { box: ComposerState; close(): void }[] = []

  /** Leaves nothing in the boxes for the next test. */
  end(): void {
    for (const { box, close } of this.opened) {
      // Files outlive their box, and closing alone would leave them to the next test. The hook
      // before each test empties only 'one' and 'two', not a session like 'next page'.
      for (const { id } of box.contents.getState().attachments) box.removeAttachment(id)
      close()
    }
  }
  /**
   * Start and end, as a text field gives them; two equal numbers are a caret.
   */
  selection: [number, number] = [0, 0]
}

const refusal: SendResult = { status: 'rejected', reason: 'awaiting_input', message: 'Answer it first.' }
/**
 * For moments when promises need their turn but nothing in the box shows that they had it.
 */
const settle = () => eventually(() => Promise.resolve())

/** What outlives the page, by its place. */
const kept = new Map<string, unknown>()
// Set once for all tests, and the map is never emptied: what it holds counts only after the test
// itself has changed that draft.
keepDraftsWith((place, { value }) => kept.set(place, value))
/**
 * Plays another window: the value comes in as news of a draft and isn't put into the map here.
 */
const writeElsewhere = (place: string, value: unknown) => hearDraft(place, { value, at: Date.now() })

let chat: TestChat
beforeEach(() => {
  // Both sessions start empty, or the text of the last test would stand in the next one's box.
  for (const id of ['one', 'two']) saveDraft(id, { text: '', attachments: [] })
  chat = new TestChat()
})
afterEach(() => chat.end())

test('what was given back goes once the conversation has it, unless it was changed', async () => {
  const { box, contents } = chat.open()
  const unseen: SendResult = { status: 'rejected', reason: 'unseen', message: 'Look first.' }
  const turn = (text: string): ConversationTurn => ({
    role: 'user',
    ts: null,
    parts: [{ kind: 'text', text }],
  })
  // Each pair is what the person adds after the refusal, and what is left once the conversation
  // shows 'Go on'. Untouched text goes; 'Go on now' is new text and stays. The notice goes both
  // times.
  for (const [added, left] of [
    ['', ''],
    [' now', 'Go on now'],
  ]) {
    box.write('Go on')
    void box.send()
    // The list grows over both rounds, so the last entry is the one of this round.
    chat.sent.at(-1)!.answer(unseen)
    await eventually(() =>
      expect(contents()).toMatchObject({ text: 'Go on', notice: { text: 'Look first.' } }),
    )
    // Turns are compared by their text: another message from the user proves nothing about this
    // one.
    box.noteTurns([turn('Something else')])
    expect(contents().text).toBe('Go on')
    if (added) box.type(`Go on${added}`, 0, false)
    box.noteTurns([turn('Go on')])
    expect(contents()).toMatchObject({ text: left, notice: null })
  }
})

/** Answers what a file that is on its way becomes. */
function holdFiles() {
  // The file must be added before it arrives: until attachFile is called, arrive does nothing. It
  // holds one file, since a second call would replace the first one's resolve.
  let arrive = (_result: AttachResult) => {}
  chat.transport.attachFile = () => new Promise(resolve => (arrive = resolve))
  return (name: string) => arrive({ status: 'attached', path: `/files/${name}` })
}

test.each(['stays', 'goes to another session'])(
  'what is sent before its file is there goes with it, when the person %s',
  async where => {
    const arrive = holdFiles()
    const { box, close } = chat.open()
    void box.addFiles([new File([], 'plan.md')])
    box.write('Read this')
    box.submit()
    // The held message belongs to the session and not to the box on screen, so it still goes,
    // without another press, after the box is closed.
    if (where !== 'stays') close()
    arrive('plan.md')
    await eventually(() => expect(chat.sent.map(({ text }) => text)).toEqual(['@/files/plan.md Read this']))
    expect(readDraft('one')).toBe('')
  },
)

test('what is sent before its file is there stays, and says so, when that fails', async () => {
  chat.transport.attachFile = async () => refusal
  const { box, contents } = chat.open()
  void box.addFiles([new File([], 'plan.md')])
  box.write('Read this')
  box.submit()
  // The wait is over when heldText is null again, and missed holds the id of the one file that
  // failed. The words are neither sent nor lost.
  await eventually(() => expect(contents()).toMatchObject({ heldText: null, missed: [expect.any(Number)] }))
  expect([chat.sent, contents().text]).toEqual([[], 'Read this'])
})

test('what was changed since waits to be sent again', async () => {
  const arrive = holdFiles()
  const { box, contents } = chat.open()
  void box.addFiles([new File([], 'plan.md')])
  box.write('Read this')
  box.submit()
  // Writing after the press lifts the hold. The file still becomes ready, but nothing goes by
  // itself, because the box no longer says what was submitted.
  box.write('Read this twice')
  arrive('plan.md')
  await eventually(() => expect(contents().attachments).toMatchObject([{ state: 'ready' }]))
  expect([chat.sent, contents().heldText]).toEqual([[], null])
})

test('files wait in the box while another session is on screen, also one that is still on its way', async () => {
  const arrive = holdFiles()
  const first = chat.open()
  void first.box.addFiles([new File([], 'plan.md')])
  first.close()
  const other = chat.open('two')
  expect(other.contents().attachments).toEqual([])
  other.close()
  const again = chat.open()
  // The file was added in the first box and arrives when the third is open. It shows there because
  // the result goes to the session.
  arrive('plan.md')
  await eventually(() => expect(again.contents().attachments).toMatchObject([{ state: 'ready' }]))
  again.box.submit()
  // A file is enough for a message: without words, the mention stands alone and no space follows
  // it.
  expect(chat.sent.map(({ text }) => text)).toEqual(['@/files/plan.md'])
  again.close()
  expect(chat.open().contents().attachments).toEqual([])
})

test('a file that was on its way when its page ended is told, not forgotten', () => {
  const { box } = chat.open()
  void box.addFiles([new File([], 'plan.md')])
  // Nothing may be awaited before this, or the file would be ready. The draft as kept with the
  // file under way is given to a session that has no box yet, as a newly loaded page would find
  // it.
  writeElsewhere('chat:next page', kept.get('chat:one'))
  expect(chat.open('next page').contents().attachments).toMatchObject([{ name: 'plan.md', state: 'error' }])
})

test('a refused message comes back with its files, before what was written meanwhile', async () => {
  const { box, contents } = chat.open()
  // One name has a space, so its mention needs quotes; the other is refused, so it must never be
  // mentioned.
  await box.addFiles([new File([], 'a b.txt'), new File([], 'bad')])
  box.write('first')
  box.submit()
  // The person hears first that a file is missing.
  expect(chat.sent).toEqual([])
  box.submit()
  expect(chat.sent[0]!.text).toBe('@"/files/a b.txt" first')
  // The box is free at once, before any answer, and the count tells that one message is under way.
  expect(contents()).toMatchObject({ text: '', attachments: [], sending: 1 })

  box.write('later')
  await box.addFiles([new File([], 'c')])
  chat.sent[0]!.answer(refusal)
  // What comes back stands first, with a blank line before 'later'. Its files come before 'c' as
  // well, and the failed one returns although it was not part of the sent text.
  await eventually(() => expect(contents().text).toBe('first\n\nlater'))
  expect(contents().attachments.map(file => [file.name, file.state])).toEqual([
    ['a b.txt', 'ready'],
    ['bad', 'error'],
    ['c', 'ready'],
  ])
  expect(contents()).toMatchObject({ sending: 0, notice: { tone: 'error', text: 'Answer it first.' } })
})

test('messages that are refused one after another come back in their order, before what was written meanwhile', async () => {
  const { box, contents } = chat.open()
  for (const text of ['one', 'two', 'three']) {
    box.write(text)
    // The third text stays in the box unsent, as what was written meanwhile.
    if (text !== 'three') box.submit()
  }
  chat.sent[0]!.answer(refusal)
  await eventually(() => expect(contents().text).toBe('one\n\nthree'))
  // Putting each refused text at the very top would give two, one, three. The second has to find
  // its place behind the first, which is already back.
  chat.sent[1]!.answer(refusal)
  await eventually(() => expect(contents().text).toBe('one\n\ntwo\n\nthree'))
})

test('a message that is fetched to be edited stands before what was written and sent meanwhile', async () => {
  const { box, contents } = chat.open()
  const send = (text: string) => {
    box.write(text)
    box.submit()
  }
  // Taken before anything is written, so it marks a spot ahead of both messages sent after it.
  const place = placeInDraft('one')
  send('two')
  send('three')
  chat.sent[0]!.answer(refusal)
  await eventually(() => expect(contents().text).toBe('two'))
  // The first 'one' is the text, the second is the session.
  box.editText('one', 'one', place)
  expect(contents().text).toBe('one\n\ntwo')
  // An edit between two refusals must not confuse the order: 'three' still lands behind the
  // changed text.
  box.write('one\n\ntwo, too')
  chat.sent[1]!.answer(refusal)
  await eventually(() => expect(contents().text).toBe('one\n\ntwo, too\n\nthree'))

  // Taken when all three texts stood in the box, which is then cut down to 'one'. The fetched text
  // lands behind that, after a single line break and not a blank line.
  const placeBehind = placeInDraft('one')
  box.write('one')
  box.editText('two', 'one', placeBehind)
  expect(contents().text).toBe('one\ntwo')
})

test('what is refused after the person has gone to another session comes back where it was written', async () => {
  const first = chat.open()
  await first.box.addFiles([new File([], 'a')])
  first.box.write('for one')
  first.box.submit()
  first.close()

  const second = chat.open('two')
  second.box.write('for two')
  // A send that throws is treated like a refused one: the error's message becomes the notice, and
  // it waits for a box of session 'one'.
  chat.sent[0]!.answer(new Error('No connection'))
  await eventually(() => expect(readDraft('one')).toBe('for one'))
  expect(second.contents()).toMatchObject({ text: 'for two', attachments: [], notice: null })
  expect(chat.open().contents()).toMatchObject({
    text: 'for one',
    attachments: [{ name: 'a', state: 'ready' }],
    notice: { text: 'No connection' },
  })
  // The notice is told once. The box opened just above has taken it, so the next one opens without
  // it.
  expect(chat.open().contents().notice).toBeNull()
})

test('who has come back before the refusal reads in the new box why the message is there again', async () => {
  const first = chat.open()
  first.box.write('for one')
  first.box.submit()
  first.close()
  const again = chat.open()
  // The box that sent this is closed. The notice goes to the one now open for the session.
  chat.sent[0]!.answer(refusal)
  await eventually(() => expect(again.contents().text).toBe('for one'))
  expect(again.contents().notice?.text).toBe('Answer it first.')
})

test('a text in the way in the terminal is cleared only with its own words', async () => {
  const { box, contents } = chat.open()
  const busy: SendResult = {
    status: 'rejected',
    reason: 'input_busy',
    message: 'The line has text.',
    draft: 'ls',
  }
  box.write('go')
  box.submit()
  chat.sent[0]!.answer(busy)
  await eventually(() =>
    expect(contents()).toMatchObject({ text: 'go', busy: { draft: 'ls' }, notice: null }),
  )
  box.clearAndSend()
  // The send carries the very words that were reported as in the way, not just a yes to clearing
  // the line.
  expect(chat.sent[1]).toMatchObject({ text: 'go', options: { clearDraft: 'ls' } })
  chat.sent[1]!.answer({ status: 'queued' })
  await eventually(() => expect(contents().notice?.text).toMatch(/^Claude is working — it gets this/))

  // A quick reply was never in the box, and still is what the person agreed to send.
  void box.sendQuickReply('yes', [])
  chat.sent[2]!.answer(busy)
  // The box stays empty, so the text to send again has to be remembered apart from it; the next
  // press sends 'yes'.
  await eventually(() => expect(contents()).toMatchObject({ text: '', busy: { draft: 'ls' } }))
  box.clearAndSend()
  expect(chat.sent[3]).toMatchObject({ text: 'yes', options: { clearDraft: 'ls' } })
})

test('one quick reply goes at a time, named as the agent knows it, and never into the box', async () => {
  const { box, contents } = chat.open()
  chat.host.codex = true
  // The command is looked up in the agent's list, where its trigger is '$'. That takes a promise,
  // which is why the send is waited for.
  void box.sendQuickReply('/review', null)
  void box.sendQuickReply('yes', null)
  await eventually(() => expect(chat.sent).toHaveLength(1))
  expect(chat.sent[0]!.text).toBe('$review')
  chat.sent[0]!.answer(refusal)
  // Unlike a written message, a refused quick reply doesn't come back as text.
  await eventually(() => expect(contents()).toMatchObject({ text: '', quickReply: null }))
})

test('what is sent while an answer is on its way goes after it, unless the person writes on', async () => {
  const { box, contents } = chat.open()
  const sendBehindAnswer = (text: string) => {
    // The options are still there but already answered: the state between a pick and its arrival.
    // What is submitted then stays in the box under a notice.
    Object.assign(chat.host, { promptOptions: [1, 2], isAnswered: true })
    box.write(text)
    box.submit()
    expect(contents()).toMatchObject({
      text,
      notice: { text: expect.stringMatching(/^Your answer is still/) },
    })
    // The question must be off the host before hasGone is called, since a message submitted while
    // there are options is taken as an answer to them.
    Object.assign(chat.host, { promptOptions: null, isAnswered: false })
  }
  sendBehindAnswer('And the tests')
  box.hasGone('question')
  await eventually(() => expect(chat.sent.map(({ text }) => text)).toEqual(['And the tests']))
  expect(contents()).toMatchObject({ text: '', notice: null })

  sendBehindAnswer('And')
  // Now the text differs from what was submitted, so the notice asks for another press. The count
  // below stays at the one send of the first round.
  box.write('And the')
  box.hasGone('question')
  expect(contents().notice?.text).toBe('Your answer is there. Send your message now.')
  expect(chat.sent).toHaveLength(1)
})

test('while a question is on screen, only its numbers are taken', () => {
  const { box, contents } = chat.open()
  chat.host.promptOptions = [1, 2, 3]
  // Out of range, no number at all, and more than a number: none of them is a pick, and the text
  // stays to be corrected.
  for (const text of ['4', 'yes', '2 or 3']) {
    box.write(text)
    box.submit()
    expect(contents()).toMatchObject({
      text,
      notice: { text: expect.stringMatching(/^Answer the question/) },
    })
  }
  // An empty list is not null: there is a question, but none that a number could answer. The box
  // still holds '2 or 3'.
  chat.host.promptOptions = []
  box.submit()
  expect(contents().notice?.text).toBe('Answer the question above first.')
  // Three refused texts and the press without options make four.
  expect(chat.host.onAnswerFirst).toHaveBeenCalledTimes(4)
  box.hasGone('question')
  expect(contents().notice).toBeNull()

  chat.host.promptOptions = [1, 2, 3]
  // A full-width digit with spaces around it counts as 2.
  box.write(' ２ ')
  box.submit()
  expect(chat.host.onPick).toHaveBeenCalledWith(2)
  expect(contents().text).toBe('')
  // The box is empty by now, and submitting confirms the pick that waits instead of doing nothing.
  chat.host.pendingPick = true
  box.submit()
  expect(chat.host.onConfirmPick).toHaveBeenCalledOnce()
  expect(chat.sent).toEqual([])
})

test('a message that is too long or still waits for a file stays', async () => {
  const { box, contents } = chat.open()
  // The words alone just fit. With '@/files/a' and a space before them they come to 100,010
  // characters, so the second press fails too, though the file is ready by then.
  box.write('x'.repeat(100_000))
  void box.addFiles([new File([], 'a')])
  box.submit()
  await settle()
  box.submit()
  expect(chat.sent).toEqual([])

  // The paste replaces 5 selected characters: 100,000 - 5 + 1,005 is 101,000, which is 1,000 too
  // many.
  chat.selection = [0, 5]
  box.notePaste('y'.repeat(1005))
  expect(contents().notice?.text).toBe('1,000 characters of the paste did not fit: a message holds 100,000.')
  // With true as the last argument the notice about the paste survives the change; with false, the
  // next change takes it away.
  box.type(contents().text, 0, true)
  expect(contents().notice).not.toBeNull()
  box.type(contents().text, 0, false)
  expect(contents().notice).toBeNull()
})

test('all boxes of a session show one draft', () => {
  const [one, peek] = [chat.open(), chat.open()]
  one.box.write('typed')
  expect(peek.contents().text).toBe('typed')
  // Without a session, the text goes to the box's own draft, behind what is there. With 'two',
  // further down, this box stays as it is.
  peek.box.editText('edited')
  expect(one.contents().text).toBe('typed\nedited')
  one.box.editText('for another', 'two')
  appendDraft('two', 'more')
  expect(readDraft('two')).toBe('for another\nmore')
  expect(one.contents().text).toBe('typed\nedited')
  // It was sent from another window.
  writeElsewhere('chat:one', null)
  expect([one.contents().text, peek.contents().text, readDraft('one')]).toEqual(['', '', ''])
})

test('a message that comes back has its files as files', () => {
  const path = '/tmp/orvane-chat/2026-03-01/17-ab.png'
  const { box, contents } = chat.open()
  box.write('Also')
  const known = { id: 1, name: 'shop.png', size: 9, path, state: 'ready' } as const
  saveDraft('two', { attachments: [known] })
  box.editText(`@${path} @/tmp/orvane-chat/2026-03-01/18-cd.txt look at @src/a.ts`)
  expect(contents().text).toBe('Also\nlook at @src/a.ts')
  expect(contents().attachments.map(({ name }) => name)).toEqual(['shop.png', '18-cd.txt'])
  // That file is in the box already, so its mention adds no words.
  appendDraft('one', `@${path}`)
  expect(contents().text).toBe('Also\nlook at @src/a.ts')
})

test('files are kept with the words that speak of them, once an agent can read them', async () => {
  const { box, contents } = chat.open()
  box.write('look at')
  await box.addFiles([new File([], 'a'), new File([], 'bad')])
  // Only the file with a path is kept; the failed one is not.
  const files = [{ name: 'a', size: 0, path: '/files/a' }]
  expect(kept.get('chat:one')).toEqual({ text: 'look at', files })

  // The 7 is no file and is passed over. The failed file was never kept, yet its chip outlives the
  // change from elsewhere and stands last.
  writeElsewhere('chat:one', { text: 'look at b', files: [...files, { ...files[0], path: '/files/b' }, 7] })
  expect(contents().attachments.map(({ path, state }) => path ?? state)).toEqual([
    '/files/a',
    '/files/b',
    'error',
  ])
  const leavesFirst = vi.spyOn(chat.host, 'onSend').mockImplementation(async (_text, options) => {
    // Checked during the handover: the draft is still kept then and is emptied only afterwards. In
    // the other order, a page that ended in between would take the text with it.
    expect([options?.draft, kept.get('chat:one')]).toMatchObject(['chat:one', { text: 'look at b' }])
    return { status: 'sent' }
  })
  // The first press only tells that a file is missing.
  box.submit()
  box.submit()
  expect(leavesFirst).toHaveBeenCalled()
  // Null and not undefined: the place is written as empty, not left alone.
  expect(kept.get('chat:one')).toBeNull()
})

test('dictated words stand where the caret was, and it is told what became of them', async () => {
  const { box, contents } = chat.open()
  // Dictation can't be switched on before its status has been answered.
  await settle()
  box.write('abcdef')
  chat.selection = [3, 3]
  box.dictation.toggle()
  await settle()
  // Pressed again before the run is listening, it neither stops nor cancels it.
  box.dictation.toggle()
  expect(chat.dictated).toEqual([])
  chat.tell({ id: 7, type: 'listening' })
  chat.tell({ id: 6, type: 'partial', text: 'of another run' })
  chat.tell({ id: 7, type: 'partial', text: 'hell' })
  chat.tell({ id: 7, type: 'partial', text: 'hello' })
  // A partial replaces the one before it. Spaces are put in on both sides, and the caret stands
  // behind the word: 3 + 1 + 5 is 9.
  expect(contents()).toMatchObject({ text: 'abc hello def', caret: 9 })
  box.dictation.stop()
  // Stopping still lets the last words in; they replace 'hello'.
  chat.tell({ id: 7, type: 'final', text: 'hello there' })
  chat.tell({ id: 7, type: 'ended' })
  expect(box.dictation.isActive).toBe(false)

  box.submit()
  chat.sent[0]!.answer(refusal)
  await eventually(() => expect(contents().text).toBe('abc hello there def'))
  box.submit()
  chat.sent[1]!.answer({ status: 'sent' })
  // The refused send reports nothing. The run stays tied to its words while they are back in the
  // box, and is reported with the whole message once that is sent.
  await eventually(() => expect(chat.dictated).toEqual(['stop 7', 'sent 7 abc hello there def']))
})

test('Escape brings back what dictation replaced, also before it has begun', async () => {
  const { box, contents } = chat.open()
  await settle()
  box.write('one two three')
  // This selects 'two', which the dictated word replaces and Escape must restore.
  chat.selection = [4, 7]
  box.dictation.toggle()
  await settle()
  chat.tell({ id: 7, type: 'partial', text: 'four' })
  expect(contents().text).toBe('one four three')
  box.dictation.cancel()
  expect(contents().text).toBe('one two three')

  box.dictation.toggle()
  // The start has not answered yet, so there is no id to cancel. Once 7 arrives the run is ended
  // at once, as 'discarded' and not 'cancelled'.
  box.dictation.cancel()
  await settle()
  expect(chat.dictated).toEqual(['cancel 7 cancelled', 'cancel 7 discarded'])
})

test('a text that comes from elsewhere ends dictation instead of being written over', async () => {
  const { box, contents } = chat.open()
  await settle()
  box.dictation.toggle()
  await settle()
  chat.tell({ id: 7, type: 'partial', text: 'so far' })
  box.editText('an edited message')
  // It has the id of the run that was just ended, and still must not change the text.
  chat.tell({ id: 7, type: 'partial', text: 'so far and on' })
  expect(contents().text).toBe('so far\nan edited message')

  box.dictation.toggle()
  await settle()
  // This goes to the draft and not through the box, and ends the run all the same.
  appendDraft('one', 'a stopped prompt')
  chat.tell({ id: 7, type: 'partial', text: 'more' })
  expect(contents().text).toBe('so far\nan edited message\na stopped prompt')
  expect(chat.dictated).toEqual(['cancel 7 discarded', 'cancel 7 discarded'])
})

test('dictated words that are deleted count as edited away', async () => {
  const { box } = chat.open()
  await settle()
  box.dictation.toggle()
  await settle()
  chat.tell({ id: 7, type: 'final', text: 'no' })
  chat.tell({ id: 7, type: 'ended' })
  // Only a space is left of 'no', which counts as nothing.
  box.type(' ', 1, false)
  expect(chat.dictated).toEqual(['edited-away 7'])
})

test('the send key sends a waiting message only when nothing else was just sent', () => {
  const press = {
    isSendKey: true,
    isComposing: false,
    isRepeat: false,
    isBoxEmpty: true,
    queuedCount: 1,
    hasQuestion: false,
    hasPick: false,
    isSending: false,
    now: 10_000,
    lastSendAt: 9600,
    compositionEndAt: 0,
  }
  expect(sendsQueuedNow(press)).toBe(true)
  // Each obstacle alone must be enough to stop a press that is otherwise good. A send 400 before
  // now is long enough ago, while 9601 is only 399, and the end of a composition is measured the
  // same way.
  const obstacles: Partial<typeof press>[] = [
    { isSendKey: false },
    { isComposing: true },
    { isRepeat: true },
    { isBoxEmpty: false },
    { queuedCount: 0 },
    { hasQuestion: true },
    { hasPick: true },
    { isSending: true },
    { lastSendAt: 9601 },
    { compositionEndAt: 9601 },
  ]
  for (const obstacle of obstacles) expect(sendsQueuedNow({ ...press, ...obstacle })).toBe(false)
})

// The last two columns are the answers on a Mac and elsewhere. Option makes characters on a Mac,
// so '@' typed with it counts as writing only there.
test.each([
  ['a letter', { key: 'a' }, true, true],
  ['a character that needs Option', { key: '@', altKey: true }, true, false],
  ['a paste', { key: 'v', metaKey: true }, true, true],
  ['a shortcut', { key: 'k', metaKey: true }, false, false],
  ['a key without a character', { key: 'ArrowUp' }, false, false],
])('%s is written', (_, press, onMac, elsewhere) => {
  const event = { ctrlKey: false, metaKey: false, altKey: false, ...press }
  expect([writesText(event, true), writesText(event, false)]).toEqual([onMac, elsewhere])
})

test('what a silent machine refused goes once that answers', async () => {
  const { box, contents } = chat.open()
  chat.host.onSend = async () => ({
    status: 'rejected',
    reason: 'not_running',
    message: 'It is reconnecting.',
  })
  await box.send('go on')
  expect(contents().notice).toMatchObject({ text: 'It is reconnecting.' })
  // A notice goes with the thing it is about: a refusal for 'not_running' ends with the silence.
  box.hasGone('silence')
  expect(contents().notice).toBeNull()
})

test('stops the agent once, and says so until it has an answer', async () => {
  const { box, contents } = chat.open()
  let answer = (_refusal: string | null) => {}
  const onInterrupt = vi.fn(() => new Promise<string | null>(resolve => (answer = resolve)))
  chat.host.onInterrupt = onInterrupt
  const stopping = box.stopAgent()
  // Returns although the first call is still open, and asks the agent nothing. The first is not
  // awaited until it has been answered, or the test would hang.
  await box.stopAgent()
  expect([onInterrupt.mock.calls.length, contents().isStopping]).toEqual([1, true])
  answer('The agent is not working.')
  await stopping
  expect(contents()).toMatchObject({ isStopping: false, notice: { text: 'The agent is not working.' } })
  // The end of a question leaves this notice alone; the end of the work takes it away.
  box.hasGone('question')
  expect(contents().notice).not.toBeNull()
  box.hasGone('work')
  expect(contents().notice).toBeNull()
})
