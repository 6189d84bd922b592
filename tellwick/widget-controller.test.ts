/*
 * Drives the widget controller together with its modal and queue, replacing what lies at the
 * edges: the adapter's answer, the captured picture and, in one test, `fetch`. A table checks the
 * moves from screen to screen. The other tests each follow a longer course, such as a report that
 * waits and is then refused. Most go through `setUp`, whose parts they use to steer the outcome
 * and look at what was sent.
 */
import { expect, test, vi } from 'vitest'
import type { RequestOptions } from './ingest/adapter'
import {
  buildReport,
  createCorvelAdapter,
  type ElementDescription,
  FeedbackQueue,
  type ReportParts,
  type SubmitResult,
  WidgetController,
  type WidgetOptions,
} from './native'
import { PinController } from './report/pin'
import { createWebStorage } from './storage'

type Platform = WidgetOptions['platform']

const PICTURE = { base64: 'AAAA', contentType: 'image/png' }
const BUTTON = { tag: 'button', attributes: {} } as unknown as ElementDescription
const SIZE = { width: 200, height: 100 }

function setUp(platform: Platform, options: Partial<WidgetOptions> = {}) {
  // Every `submit` answers with this same object, so a test that assigns to it changes how the
  // next delivery ends.
  const answer: SubmitResult = { ok: true, id: '1', retryable: false, retryAfterMs: null }
  const sent: ReportParts[] = []
  const storage = createWebStorage()
  const queue = new FeedbackQueue({
    storage,
    adapter: {
      submit: async report => {
        sent.push(report)
        return answer
      },
    },
    flushIntervalMs: 0,
    warn: () => {},
  })
  const context = { app: 'shop', platform, sessionId: 's', storage }
  const widget = new WidgetController({
    queue,
    platform,
    createReport: parts => buildReport(parts, context),
    capture: async () => PICTURE,
    ...options,
  })
  return { widget, modal: widget.modal, queue, sent, answer }
}

/**
 * Steps for the table: each receives the widget, so rows can be written before there is one.
 */
type Act = (widget: WidgetController) => unknown
const write: Act = widget => widget.modal.setComment('It hangs')
const open: Act = widget => widget.openReport()
const pick: Act = widget => widget.startPicking()
const openPin: Act = widget => widget.openPinScreen()

// Each row gives the screen that `before` leads to, an event and the screen that follows. Closing
// the form has several rows because its end depends on the past: "button" normally, "picking" if
// that was on, and still "modal" when a comment is written and nothing was confirmed.
test.each<[from: string, Platform, event: string, before: Act[], Act, to: string]>([
  ['button', 'web', 'a report', [], open, 'modal'],
  ['button', 'web', 'picking', [], pick, 'picking'],
  ['button', 'native', 'picking, where there is no page', [], pick, 'button'],
  ['picking', 'web', 'a report of what was picked', [pick], open, 'modal'],
  ['picking', 'web', 'the end of picking', [pick], widget => widget.stopPicking(), 'button'],
  ['modal', 'web', 'closing', [open], widget => widget.closeReport(), 'button'],
  ['modal', 'web', 'closing', [pick, open], widget => widget.closeReport(), 'picking'],
  ['modal', 'web', 'closing', [open, write], widget => widget.closeReport(), 'modal'],
  ['modal', 'web', 'closing for sure', [open, write], widget => widget.confirmCloseReport(), 'button'],
  ['modal', 'web', 'a delivery', [pick, open, write], widget => widget.submitReport(), 'picking'],
  ['modal', 'web', 'picking', [open], pick, 'picking'],
  ['modal', 'web', 'the end of picking', [pick, open], widget => widget.stopPicking(), 'modal'],
  ['modal', 'web', 'a pin, where nobody draws it', [open], openPin, 'modal'],
  ['modal', 'native', 'a pin', [open], openPin, 'pin'],
  ['pin', 'native', 'confirming it', [open, openPin], widget => widget.confirmPin(), 'modal'],
  ['pin', 'native', 'cancelling it', [open, openPin], widget => widget.cancelPin(), 'modal'],
  ['pin', 'native', 'a delivery', [open, write, openPin], widget => widget.submitReport(), 'button'],
])('leaves the screen "%s" (%s) by %s', async (from, platform, _, before, event, to) => {
  const { widget } = setUp(platform)
  // Taken one after another: opening ends when the picture is there, and the pin screen needs that
  // picture.
  for (const act of before) await act(widget)
  // A row whose preparation goes astray fails here, before its event can hide it.
  expect(widget.getScreen()).toBe(from)
  await event(widget)
  expect(widget.getScreen()).toBe(to)
})

test('says when picking changes, but not what it began with', () => {
  const onPickingChange = vi.fn()
  const { widget } = setUp('web', { onPickingChange, initialPicking: true })
  expect(widget.getScreen()).toBe('picking')
  // Picking is on from the start, so this changes nothing and returns before the callback.
  widget.setPicking(true)
  expect(onPickingChange).not.toHaveBeenCalled()
  widget.stopPicking()
  expect(onPickingChange.mock.calls).toEqual([[false]])
})

test('a pin goes with its picture, and one on the page stays', async () => {
  const { widget, modal } = setUp('native')
  await widget.openReport()
  // The form is open but the pin screen is not, so the point is refused.
  expect(widget.placePin({ x: 1, y: 1 }, SIZE)).toBeNull()
  widget.openPinScreen()
  widget.placePin({ x: 20, y: 20 }, SIZE)
  // Moves the same draft. Against 200 by 100, 50 gives 0.25, and 900 gives 9, which is held to 1.
  widget.placePin({ x: 50, y: 900 }, SIZE)
  expect(widget.confirmPin()).toEqual({ x: 0.25, y: 1 })
  widget.openPinScreen()
  widget.placePin({ x: 0, y: 0 }, SIZE)
  // Drops the draft at the corner and goes back to the pin confirmed before.
  widget.cancelPin()
  expect(modal.getState().pin).toEqual({ x: 0.25, y: 1 })
  // The form loses its pin with the picture, and the widget then resets its own pin to match.
  modal.removeScreenshot()
  expect(widget.getState()).toMatchObject({ pinConfirmed: null, modal: { pin: null, canPin: false } })
  widget.closeReport()
  // This pin comes with the report of an element and not from the pin screen, so it outlasts the
  // picture.
  await widget.openReport({ element: BUTTON, pin: { x: 0.5, y: 0.5 } })
  modal.removeScreenshot()
  expect(modal.getState().pin).toEqual({ x: 0.5, y: 0.5 })
})

test('a report that waits leaves the form to the next, and comes back when it is refused', async () => {
  const { widget, modal, queue, answer } = setUp('web')
  const fields = () => modal.getState()
  // A failure that may be retried: the queue keeps the report, and the form is emptied but stays
  // open.
  Object.assign(answer, { ok: false, retryable: true })
  await widget.openReport()
  write(widget)
  modal.setPriority('high')
  expect(await widget.submitReport()).toMatchObject({ queued: true })
  expect(fields()).toMatchObject({ open: true, comment: '', priority: 'unset', submitMessage: '대기 중' })
  modal.setComment('Something else')
  // The refusal is now final, but the form already holds another text, which must not be
  // overwritten.
  Object.assign(answer, { retryable: false })
  await widget.retryReport()
  expect(fields()).toMatchObject({ comment: 'Something else', submitMessage: '보내지 못했습니다' })
  Object.assign(answer, { ok: true })
  expect(await widget.submitReport()).toMatchObject({ delivered: true })
  expect(fields()).toMatchObject({ open: false, submitMessage: '보냈습니다' })
  // With that text delivered the form is free, and the refused report returns with its comment and
  // priority.
  await widget.openReport()
  expect(fields()).toMatchObject({ comment: 'It hangs', priority: 'high', submitStatus: 'failed' })
  await widget.submitReport()
  expect(await queue.size()).toBe(0)
})

test('a picture that can’t be read changes nothing, and the report goes', async () => {
  const { widget, modal, sent } = setUp('native')
  await widget.openReport()
  modal.setComment('It hangs')
  // Not awaited: the report is submitted while the file is still being read, and the captured
  // picture is what goes.
  modal.attachFile(() => Promise.reject(new Error('No access')))
  expect((await widget.submitReport())?.delivered).toBe(true)
  expect(sent[0]?.screenshot).toEqual(PICTURE)
})

test('the keyboard stays on a control that is there', async () => {
  const { widget, modal } = setUp('web')
  modal.setHints([{ id: 'slow', label: '느려요', draft: '느려요.' } as never])
  // Hints are known already, but a closed form has no controls to focus.
  expect(modal.getState()).toMatchObject({ focused: null, focusOrder: [] })
  await widget.openReport()
  const order = [
    'hint:slow',
    'hint-toggle',
    'comment',
    'priority',
    'remove-screenshot',
    'pick',
    'cancel',
    'send',
  ]
  expect(modal.getState()).toMatchObject({ focused: 'comment', focusOrder: order })
  // From the comment, two steps back reach the first control, a third wraps round to "send", and
  // one step forward wraps to the first again.
  expect([modal.tabPrev(), modal.tabPrev(), modal.tabPrev(), modal.tabNext()]).toEqual([
    'hint-toggle',
    'hint:slow',
    'send',
    'hint:slow',
  ])
  modal.focus('remove-screenshot')
  modal.removeScreenshot()
  // The focused control went with the picture, so the focus falls to the first one in the order.
  expect(modal.getState().focused).toBe('hint:slow')
})

// The limit is inclusive: 4000 characters pass and 4001 do not. A lone space is an error at once,
// while the untouched field has none until someone tries to send.
test.each([
  ['', null, false],
  [' ', '의견을 입력해주세요', false],
  ['x'.repeat(4000), null, true],
  ['x'.repeat(4001), '4,000자 이하로 입력해주세요', false],
])('says what is wrong with a comment', async (comment, commentError, canSubmit) => {
  const { widget, modal } = setUp('web')
  await widget.openReport()
  // The empty row skips this, so its field counts as untouched.
  if (comment) modal.setComment(comment)
  expect(modal.getState()).toMatchObject({ comment, commentError, canSubmit })
  if (!canSubmit) expect(await widget.submitReport()).toBeNull()
  if (!comment) expect(modal.getState().commentError).toBe('의견을 입력해주세요')
})

test('a host that is no page sends a report with a pin', async () => {
  const requests: [url: string, options: RequestOptions][] = []
  const storage = createWebStorage()
  // Uses the adapter itself over a replaced `fetch`, so the body can be checked as it would
  // travel.
  const adapter = createCorvelAdapter({
    endpoint: 'https://maker.test/in/project',
    fetch: async (...request) => {
      requests.push(request)
      return { status: 200, headers: { get: () => null }, text: async () => '{"ok":true,"id":"r1"}' }
    },
  })
  const queue = new FeedbackQueue({ storage, adapter })
  const context = {
    app: 'shop',
    platform: 'native' as const,
    sessionId: 's',
    storage,
    getCurrentScreen: () => 'Orders',
    getAppInfo: () => ({ version: '2.0' }),
  }
  const widget = new WidgetController({
    queue,
    platform: 'native',
    createReport: parts => buildReport(parts, context),
    capture: async () => PICTURE,
  })
  await widget.openReport()
  widget.openPinScreen()
  // Half of the width and a quarter of the height: kept as 0.5 and 0.25, and sent as 50 and 25.
  widget.placePin({ x: 100, y: 25 }, SIZE)
  widget.confirmPin()
  write(widget)
  expect(await widget.submitReport()).toEqual({ delivered: true, id: 'r1', queued: false })
  expect(widget.getState()).toMatchObject({ screen: 'button', pinConfirmed: null })
  widget.dispose()
  expect(requests.map(([url]) => url)).toEqual(['https://maker.test/in/project'])
  expect(JSON.parse(requests[0]![1].body!)).toMatchObject({
    clientType: 'app',
    url: 'app://Orders',
    report: {
      comment: 'It hangs',
      pin: { x: 50, y: 25 },
      screenshotBase64: 'AAAA',
      context: { native: { navPath: ['Orders'], appInfo: { version: '2.0' } } },
    },
  })
})

test('a picture has one pin, which moves until it is confirmed', () => {
  const pin = new PinController({ x: 0, y: 0 })
  pin.open()
  // A width of 0 can't be divided by, so x becomes 0; y is 1 of 4, or 0.25.
  pin.place({ x: 1, y: 1 }, { width: 0, height: 4 })
  expect(pin.getState().draftPin).toEqual({ x: 0, y: 0.25 })
  // Fractions are held to the range from 0 to 1: the 2 becomes 1, and NaN becomes 0.
  pin.placeRelative({ x: 2, y: Number.NaN })
  // Cancelling after confirming answers the confirmed pin, not null.
  expect([pin.count, pin.confirm(), pin.cancel()]).toEqual([1, { x: 1, y: 0 }, { x: 1, y: 0 }])
  pin.reset()
  expect(pin.count).toBe(0)
})
