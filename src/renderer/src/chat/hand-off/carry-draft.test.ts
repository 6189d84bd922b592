/*
 * Runs the moves of an unsent draft between chat and terminal against a made-up transport, with
 * the real draft store underneath. Most tests let the terminal give one answer, then check two
 * things: what the draft of session "a" holds, and what the person is told. The rest turn on
 * timing, with text typed or views changed while an answer is still due.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import type { AgentKind } from '../../../../shared/agents'
import type { PlaceDraftResult, TakeDraftResult } from '../../../../shared/conversation/chat-result'
import type { ConversationSnapshot } from '../../../../shared/conversation/snapshot'
import { showHandoffNotice } from '../../ui/notices/handoff-notice'
import { readDraft, replaceDraft } from '../composer/drafts'
import { carryDraft, draftBackAfterStop, draftFromTerminal, draftToTerminal } from './carry-draft'

const endNotice = vi.fn()
// vi.mock is lifted above the imports, but endNotice is read only when a notice is shown, and by
// then it is set.
vi.mock('../../ui/notices/handoff-notice', () => ({ showHandoffNotice: vi.fn(() => endNotice) }))

beforeEach(() => {
  vi.mocked(showHandoffNotice).mockClear()
  // The draft store outlives each test, so every one starts from the same words.
  replaceDraft('a', 'in the chat')
})

interface Terminal {
  place?: () => Promise<PlaceDraftResult>
  take?: () => Promise<TakeDraftResult>
  agent?: AgentKind | null
}

/**
 * A function left out stays undefined, which is how a transport without that ability looks to the
 * code. An agent of null stays null, since the default replaces only undefined.
 */
const transportTo = ({ place, take, agent = 'codex' }: Terminal) => ({
  getConversation: async () => ({ agent }) as ConversationSnapshot,
  placeDraftInTerminal: place,
  takeTerminalDraft: take,
})

test.each<[PlaceDraftResult, AgentKind | null, string, string | undefined]>([
  [{ status: 'placed' }, 'claude', '', undefined],
  [{ status: 'busy' }, 'claude', 'in the chat', 'The terminal input line already has text'],
  [{ status: 'refused', reason: 'awaiting_input' }, 'claude', 'in the chat', 'A question is on screen'],
  [{ status: 'refused', reason: 'not_running' }, 'claude', 'in the chat', undefined],
  [{ status: 'unsupported' }, 'codex', 'in the chat', 'Codex: your unsent Chat message stays in Chat'],
  [{ status: 'unsupported' }, null, 'in the chat', 'Your unsent Chat message stays in Chat'],
])('to the terminal: %j of %s', async (result, agent, draft, notice) => {
  const told = await draftToTerminal(transportTo({ place: async () => result, agent }), 'a')
  expect(readDraft('a')).toBe(draft)
  expect(told).toEqual(notice ? expect.stringContaining(notice) : null)
})

test('whoever keeps what a chat showed last is not made to read one turn of it', async () => {
  const lastConversation = () => ({ agent: 'opencode' }) as ConversationSnapshot
  const getConversation = vi.fn()
  const place = async (): Promise<PlaceDraftResult> => ({ status: 'unsupported' })
  const transport = { ...transportTo({ place }), lastConversation, getConversation }
  expect(await draftToTerminal(transport, 'a')).toContain('OpenCode: your unsent')
  expect(getConversation).not.toHaveBeenCalled()
})

// Holds the terminal's answers back to settle them after the view has changed. The first comes
// when its turn has been replaced, so no notice appears. The second comes during its own turn and
// shows one, which the next change of view takes away.
test('what is told of a draft is told in the view that it was for', async () => {
  const answers: ((result: PlaceDraftResult) => void)[] = []
  const transport = transportTo({ place: () => new Promise(resolve => answers.push(resolve)) })
  const told = () => vi.mocked(showHandoffNotice).mock.calls.length
  carryDraft(transport, 'a', 'chat', 'terminal')
  carryDraft(transport, 'a', 'terminal', 'chat')
  answers[0]!({ status: 'busy' })
  // A timer fires after the pending promise callbacks, so a notice that was wrongly shown would be
  // counted by now.
  await new Promise(resolve => setTimeout(resolve))
  expect(told()).toBe(0)

  carryDraft(transport, 'a', 'chat', 'terminal')
  answers[1]!({ status: 'busy' })
  await vi.waitFor(() => expect(told()).toBe(1))
  carryDraft(transport, 'a', 'terminal', 'chat')
  expect(endNotice).toHaveBeenCalledOnce()
})

// The draft is emptied only if it still equals what was handed over; here it changes before the
// terminal answers.
test('what is typed while a draft moves stays', async () => {
  const place = async (): Promise<PlaceDraftResult> => {
    replaceDraft('a', 'newer')
    return { status: 'placed' }
  }
  await draftToTerminal(transportTo({ place }), 'a')
  expect(readDraft('a')).toBe('newer')
})

test.each<[TakeDraftResult, string, string | undefined]>([
  [{ status: 'moved', text: 'typed there' }, 'in the chat\ntyped there', undefined],
  [{ status: 'left', reason: 'several_lines' }, 'in the chat', 'more than one line'],
  [{ status: 'left', reason: 'not_cleared' }, 'in the chat', 'in the terminal — it stays there'],
  [{ status: 'empty' }, 'in the chat', undefined],
])('to the chat: %j', async (result, draft, notice) => {
  const told = await draftFromTerminal(transportTo({ take: async () => result }), 'a')
  expect(readDraft('a')).toBe(draft)
  expect(told).toEqual(notice ? expect.stringContaining(notice) : null)
})

// The draft is empty when the move begins, so the terminal's text goes in front of what was typed
// meanwhile, with no line break: "One " + "sentence". A draft that already had words gets the text
// on a new line after them, as in the cases above.
test('a sentence that goes on while its beginning comes to the chat stays in order', async () => {
  replaceDraft('a', '')
  const take = async (): Promise<TakeDraftResult> => {
    replaceDraft('a', 'sentence')
    return { status: 'moved', text: 'One ' }
  }
  await draftFromTerminal(transportTo({ take }), 'a')
  expect(readDraft('a')).toBe('One sentence')
})

const taken = (text: string) => async (): Promise<TakeDraftResult> => ({ status: 'moved', text })

// Whatever was taken has left the terminal, so it must end up somewhere. Words that match the
// stopped message join the draft. Others are offered back to the terminal, and join the draft if
// that is refused, fails or isn't possible.
test.each<[string, Terminal, string, string]>([
  ['the stopped message', { take: taken('mend it') }, 'moved', 'in the chat\nmend it'],
  [
    'other words, put back',
    { take: taken('own'), place: async () => ({ status: 'placed' }) },
    'other',
    'in the chat',
  ],
  [
    'other words, refused',
    { take: taken('own'), place: async () => ({ status: 'busy' }) },
    'other',
    'in the chat\nown',
  ],
  [
    'other words, lost',
    { take: taken('own'), place: () => Promise.reject(new Error()) },
    'other',
    'in the chat\nown',
  ],
  ['other words, no way back', { take: taken('own') }, 'other', 'in the chat\nown'],
  ['nothing', { take: async () => ({ status: 'empty' }) }, 'none', 'in the chat'],
])('after a stop, the terminal holds %s', async (_, terminal, outcome, draft) => {
  // The sent text has spaces around it on purpose: both sides are trimmed before they are
  // compared, so "mend it" still counts as the stopped message.
  expect(await draftBackAfterStop(transportTo(terminal), 'a', ' mend it ')).toBe(outcome)
  expect(readDraft('a')).toBe(draft)
})
