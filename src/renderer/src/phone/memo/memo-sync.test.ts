/*
 * Runs MemoSync against a pretended Mac and a fake clock, to check when writing is saved, what
 * happens when both sides wrote, and what becomes of words that could not be delivered. The Mac is
 * a plain object with pages and a revision; the tests change it directly, then move the clock so
 * that timers and promises run. Memos opened from the same start share that Mac and the same kept
 * memo, which is how a second opening finds what the first one left.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { PhoneMemoSaved } from '../../../../shared/phone/memo'
import { type KeptMemo, type MemoDependencies, MemoSync } from './memo-sync'

/** The Mac with one memo, and a phone that is opened and closed. */
function start(pages: string[]) {
  // With isReached false, reading and saving throw. answersLost is how many of the next successful
  // saves go unanswered.
  const mac = { pages, revision: 1, isReached: true, answersLost: 0, saves: 0 }
  const view = () => ({
    pages: [...mac.pages],
    hidden: mac.pages.map(() => false),
    revision: `r${mac.revision}`,
  })
  const reach = () => {
    if (!mac.isReached) throw new TypeError('Failed to fetch')
  }
  let kept: KeptMemo | null = null
  const open = (more: Partial<MemoDependencies> = {}) => {
    // Ends the memo as the panel does when it is closed.
    const onClose = vi.fn(() => memo.end())
    const memo = new MemoSync({
      canWrite: true,
      read: async () => {
        reach()
        return view()
      },
      save: async (pages, revision): Promise<PhoneMemoSaved> => {
        reach()
        // Counted before the revision is compared, so refused saves count too.
        mac.saves++
        // Whoever saves on top of an old revision changes nothing and gets the current pages back.
        if (revision !== view().revision) return { status: 'memo_changed', message: 'changed', ...view() }
        Object.assign(mac, { pages, revision: mac.revision + 1 })
        // The pages are stored by now, so the phone sees a failure although the save took place.
        if (mac.answersLost-- > 0) throw new TypeError('Failed to fetch')
        return { status: 'saved', revision: view().revision }
      },
      kept: { read: () => kept, write: memo => (kept = memo) },
      ...more,
    })
    // Neither composing nor focused, so nothing on the phone's screen holds a reading back.
    memo.start({ isComposing: () => false, isFocused: () => false, close: onClose })
    return { memo, onClose, now: () => memo.state.getState() }
  }
  // Raises the revision like a save does, so a save based on the earlier one is refused.
  const writeOnMac = (...pages: string[]) => Object.assign(mac, { pages, revision: mac.revision + 1 })
  return { mac, open, writeOnMac, kept: () => kept }
}

beforeEach(() => {
  vi.useFakeTimers()
  vi.stubGlobal('document', { hidden: false })
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})
/**
 * The async form also lets promises settle between timers, so pass(0) is enough for the first
 * reading to arrive.
 */
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)

test('writing is saved in one go, and what the Mac writes later is shown', async () => {
  const { mac, open, writeOnMac } = start(['a'])
  const { memo, now } = open()
  await pass(0)
  memo.write(['a b'])
  await pass(300)
  memo.write(['a b c'])
  // The second write began the wait again: at 300 + 799 ms nothing has been sent, and one more
  // millisecond sends both changes in a single save.
  await pass(799)
  expect(mac.saves).toBe(0)
  await pass(1)
  expect([mac.pages, mac.saves, now().saveState]).toEqual([['a b c'], 1, 'saved'])
  writeOnMac('a b c', 'second')
  await pass(2000)
  expect(now().pages).toEqual(['a b c', 'second'])
})

// The last column is what both the phone and the Mac have in the end.
test.each([
  ['Load Mac’s', (memo: MemoSync) => memo.loadMacs(), 'theirs'],
  ['Keep mine', (memo: MemoSync) => memo.keepMine(), 'mine, too'],
])('both wrote: the person decides with “%s”', async (_, decide, left) => {
  const { mac, open, writeOnMac } = start(['a'])
  const { memo, now } = open()
  await pass(0)
  memo.write(['mine'])
  // The Mac is at r2 now while the phone has read r1, so its save comes back as memo_changed.
  writeOnMac('theirs')
  await pass(800)
  expect([now().conflict?.reason, now().pages, mac.pages]).toEqual(['changed', ['mine'], ['theirs']])
  // Nobody is stopped in the middle of a word.
  memo.write(['mine, too'])
  // Keeping mine takes the words as they are now, with what was typed after the conflict came up.
  decide(memo)
  await pass(0)
  expect([now().pages, mac.pages, now().conflict]).toEqual([[left], [left], null])
})

test('both wrote, at different places: nobody is asked', async () => {
  const { mac, open, writeOnMac } = start(['one', 'two'])
  const { memo, now } = open()
  await pass(0)
  memo.write(['one', 'two, mine'])
  // Each side changed another page, so the refused save can be merged and sent again without a
  // question.
  writeOnMac('theirs, one', 'two')
  await pass(800)
  expect([now().saveState, mac.pages]).toEqual(['saved', ['theirs, one', 'two, mine']])
  await pass(2000)
  expect([now().pages, now().conflict]).toEqual([['theirs, one', 'two, mine'], null])
})

test('what the Mac deleted of the last save can be put back, and nothing else changes', async () => {
  const { mac, open, writeOnMac } = start(['one'])
  const { memo, now } = open()
  await pass(0)
  memo.write(['one, mine'])
  await pass(800)
  // Takes back the saved words and adds a page. Only the first is a conflict, and keeping mine
  // must leave the new page alone.
  writeOnMac('one', 'new')
  await pass(2000)
  expect(now().conflict).toMatchObject({
    reason: 'overwritten',
    places: [{ mine: 'one, mine', theirs: 'one' }],
  })
  memo.keepMine()
  await pass(0)
  expect(mac.pages).toEqual(['one, mine', 'new'])
})

test('closing waits for the save', async () => {
  const { mac, open } = start(['a'])
  const { memo, onClose } = open()
  await pass(0)
  memo.write(['b'])
  // Closing does not sit out the usual 800 ms: the save begins now, and onClose follows its
  // answer.
  memo.close()
  expect(onClose).not.toHaveBeenCalled()
  await pass(0)
  expect([onClose.mock.calls.length, mac.pages]).toEqual([1, ['b']])
})

test('on a dead line, closing waits for a moment only', async () => {
  const { open } = start(['a'])
  // A save that neither succeeds nor fails, so only a time limit can let the memo close.
  const { memo, onClose } = open({ save: () => new Promise(() => {}) })
  await pass(0)
  memo.write(['b'])
  memo.close()
  await pass(500)
  expect(onClose).toHaveBeenCalledOnce()
})

// The columns after the name are what the Mac writes meanwhile, what it has in the end, and
// whether the phone still keeps its own words.
test.each([
  ['goes once the Mac answers', [], ['a, and mine'], false],
  ['waits for the next opening when somebody wrote there meanwhile', ['theirs'], ['theirs'], true],
])('what was written in a closed memo %s', async (_, onMac, left, isKept) => {
  const { mac, open, writeOnMac, kept } = start(['a'])
  const { memo } = open()
  await pass(0)
  mac.isReached = false
  memo.write(['a, and mine'])
  memo.close()
  await pass(500)
  mac.isReached = true
  if (onMac.length > 0) writeOnMac(...onMac)
  // Saves from a closed memo. If the Mac has changed, there is no panel to ask in, so the Mac's
  // text stands and the phone's is kept.
  await memo.save()
  expect([mac.pages, kept() !== null]).toEqual([left, isKept])
})

test('what couldn’t be saved is there at the next opening, and saved once the Mac answers', async () => {
  const { mac, open, kept } = start(['a'])
  const first = open()
  await pass(0)
  mac.isReached = false
  first.memo.write(['a, and mine'])
  await pass(800)
  expect(first.now()).toMatchObject({
    saveState: 'failed',
    saveError: expect.stringContaining('did not answer'),
  })
  first.memo.close()
  // The save has failed already, so closing does not wait for another one.
  expect(first.onClose).toHaveBeenCalledOnce()
  // onClose has ended it before; ending twice has to be harmless.
  first.memo.end()

  const second = open()
  // Checked before any time has passed: the kept words are there without a reading.
  expect(second.now().pages).toEqual(['a, and mine'])
  await pass(2000)
  // Nobody writes or presses Retry from here on, so the memo has to try again by itself.
  mac.isReached = true
  await pass(2000)
  expect([mac.pages, kept()]).toEqual([['a, and mine'], null])
})

test('a save whose answer is lost is no conflict', async () => {
  const { mac, open, kept } = start(['a'])
  const { memo, now } = open()
  await pass(0)
  mac.answersLost = 1
  memo.write(['b'])
  await pass(3000)
  // One save only: the phone finds its own words on the Mac and takes that for the lost answer,
  // instead of sending them again.
  expect([now().saveState, now().conflict, mac.saves, kept()]).toEqual(['saved', null, 1, null])
})

test('what was saved unanswered stands once, whatever both wrote since', async () => {
  const { mac, open, writeOnMac } = start(['a'])
  const { memo } = open()
  await pass(0)
  mac.answersLost = 1
  memo.write(['a', 'on the wa'])
  await pass(800)
  // The Mac has the unfinished page without the phone knowing. Typing on must replace that page,
  // not put a second one beside it.
  writeOnMac('a', 'on the wa', 'theirs')
  memo.write(['a', 'on the way'])
  await pass(800)
  expect(mac.pages).toEqual(['a', 'on the way', 'theirs'])
})

test('whoever writes without a pause is saved', async () => {
  const { mac, open } = start([''])
  const { memo } = open()
  await pass(0)
  // A write each 500 ms never leaves the pause of 800 ms that a save waits for, so a longest wait
  // has to end it.
  for (let written = 1; written <= 5; written++) {
    memo.write(['x'.repeat(written)])
    await pass(500)
  }
  // The fourth letter came at 1500 ms and the fifth at 2000, so the save went out between them;
  // the fifth is still waiting at 2500.
  expect(mac.pages).toEqual(['xxxx'])
})

test('a Mac that was started anew is no conflict', async () => {
  const { mac, open } = start(['a'])
  const { memo, now } = open()
  await pass(0)
  memo.write(['a b'])
  // Only the revision moves and the text stays, so the refused save has nothing to ask about.
  mac.revision++
  await pass(800)
  expect([now().saveState, now().conflict, mac.pages]).toEqual(['saved', null, ['a b']])
})

test('a phone that only watches follows the Mac', async () => {
  const { open, writeOnMac } = start(['a'])
  // Without the right to write, the memo still reads again as time passes.
  const { now } = open({ canWrite: false })
  await pass(0)
  writeOnMac('b')
  await pass(2000)
  expect(now().pages).toEqual(['b'])
})
