import type { Hint } from '../hints/catalog'
import { Observed } from '../observed'
import type { ElementDescription } from '../picking/describe-element'
import type { PictureOptions } from '../picture/within-limit'
import type { FeedbackQueue, SubmitOutcome } from '../queue/feedback-queue'
import type { Platform } from './context'
import { Draft, type DraftState, type OwnPicture } from './draft'
import { FocusRing } from './focus-ring'
import {
  COMMENT_MAX_CHARS,
  type CreateReport,
  type FeedbackReport,
  isValidComment,
  type Point,
  type Priority,
} from './report'

export const SUBMIT_DONE_MESSAGE = '보냈습니다'
export const SUBMIT_PENDING_MESSAGE = '대기 중'
export const SUBMIT_FAILED_MESSAGE = '보내지 못했습니다'
const SCREENSHOT_FAILED_MESSAGE = '캡처 실패 — 파일로 첨부할 수 있습니다'
const COMMENT_REQUIRED_MESSAGE = '의견을 입력해주세요'
export const COMMENT_TOO_LONG_MESSAGE = '4,000자 이하로 입력해주세요'
/** Of the button that opens the form. */
export const FLOATING_BUTTON_ID = 'tellwick-floating-button'

const SUBMIT_MESSAGES = {
  idle: null,
  sending: null,
  pending: SUBMIT_PENDING_MESSAGE,
  sent: SUBMIT_DONE_MESSAGE,
  failed: SUBMIT_FAILED_MESSAGE,
}

interface OwnState {
  open: boolean
  /** What was picked; null for the whole screen. */
  element: ElementDescription | null
  priority: Priority
  pin: Point | null
  /** What became of the report that was sent last. Only while it is being sent, the form can't be changed. */
  submitStatus: keyof typeof SUBMIT_MESSAGES
  /** How many reports wait for another attempt. */
  pending: number
  /** They are tried again, because the person asked for it. */
  retrying: boolean
  closeConfirmVisible: boolean
  restoreFocusTo: string | null
}

export interface ReportModalState extends OwnState, Omit<DraftState, 'touched'> {
  screenshotMessage: string | null
  submitMessage: string | null
  commentError: string | null
  canSubmit: boolean
  /** A pin can be placed on the picture, which a host draws that is no page. */
  canPin: boolean
  showRetry: boolean
  actions: readonly ('pick' | 'pin')[]
  /** The controls, in an order for hosts that have none of their own. */
  focusOrder: readonly string[]
  focused: string | null
  hintsAvailable: boolean
}

export interface ReportModalOptions extends PictureOptions {
  queue: FeedbackQueue
  createReport: CreateReport
  platform: Platform
}

export interface OpenReport {
  element?: ElementDescription | null
  /** Where it was picked. */
  pin?: Point | null
}

/** What the person has written and may get back. */
interface Written extends Pick<OwnState, 'priority' | 'pin'> {
  draft: Draft
  pinAnchor: PinAnchor
}

/** A pin in the picture goes with it; one on the page stays. */
type PinAnchor = 'picture' | 'viewport'

/** What outlives the form when it closes. */
interface Kept {
  keepText?: boolean
  keepResult?: boolean
}

const CLOSED: OwnState = {
  open: false,
  element: null,
  priority: 'unset',
  pin: null,
  submitStatus: 'idle',
  pending: 0,
  retrying: false,
  closeConfirmVisible: false,
  restoreFocusTo: null,
}

/** The form for a whole report. One that could not be sent yet leaves it to the next. */
export class ReportModalController extends Observed<ReportModalState> {
  private own = CLOSED
  private draft: Draft
  private hints: readonly Hint[] = []
  private pinAnchor: PinAnchor = 'picture'
  private readonly ring = new FocusRing()
  private lastReport: FeedbackReport | null = null
  /** What the queue holds of this form, by the reports' ids, until it is known what became of it. */
  private readonly waiting = new Map<string, Written>()
  /** What was refused for good while something else stood in the form. */
  private readonly refused: Written[] = []
  private forgetDraft = () => {}
  private readonly forgetQueue: () => void

  constructor(private readonly options: ReportModalOptions) {
    const draft = new Draft(options)
    super({ ...stateOf(CLOSED, draft.getState(), options.platform), focused: null })
    this.draft = draft
    this.take(draft)
    this.forgetQueue = options.queue.subscribe(({ pending }) => {
      this.change({ pending })
      this.follow()
    })
  }

  dispose(): void {
    this.forgetQueue()
    this.forgetDraft()
    this.forgetListeners()
  }

  stopQueue(): void {
    this.options.queue.stop()
  }

  /** The report that was made last, whatever became of it. */
  getLastReport = (): FeedbackReport | null => this.lastReport

  /** What was written before pointing at something is still there. Ends once the picture is taken. */
  async open({ element = null, pin = null }: OpenReport = {}): Promise<void> {
    const { open, submitStatus } = this.own
    if (open) return
    this.change({ open: true, restoreFocusTo: null })
    if (submitStatus === 'sending' || (!element && this.takeBack())) {
      this.focus('comment')
      return
    }
    this.pinAnchor = pin ? 'viewport' : 'picture'
    this.change({ element, pin, submitStatus: 'idle' })
    await this.begin()
  }

  /** Asks first when something would be lost. */
  requestClose(): 'confirm' | 'closed' {
    if (this.own.submitStatus === 'sending' || this.isBlank()) {
      this.close()
      return 'closed'
    }
    this.change({ closeConfirmVisible: true })
    return 'confirm'
  }

  confirmClose(): void {
    this.close()
  }

  cancelClose(): void {
    this.change({ closeConfirmVisible: false })
  }

  /** The person goes to point at something and may come back. */
  dismiss(): void {
    this.close({ keepText: true })
  }

  close(kept: Kept = {}): void {
    // What is being sent needs it all, and shows how it ends.
    if (!this.isLocked()) this.empty(kept)
    this.change({ open: false, closeConfirmVisible: false, restoreFocusTo: FLOATING_BUTTON_ID })
  }

  setComment(comment: string): void {
    this.edit(draft => draft.setComment(comment))
  }

  setPriority(priority: Priority): void {
    if (!this.isLocked()) this.change({ priority })
  }

  setPin(pin: Point | null, anchor: PinAnchor = 'picture'): void {
    if (this.isLocked()) return
    this.pinAnchor = anchor
    this.change({ pin })
  }

  get canCapture(): boolean {
    return Boolean(this.options.capture)
  }

  recapture(): void {
    this.edit(draft => void draft.capture())
  }

  removeScreenshot(): void {
    this.edit(draft => draft.removeScreenshot())
  }

  /** Sending waits until it is read. */
  attachFile(image: OwnPicture): void {
    this.edit(draft => void draft.attach(image))
  }

  /** For the next time it opens: nothing changes under a finger. */
  setHints(hints: readonly Hint[]): void {
    if (!this.own.open) this.hints = hints
  }

  applyHint(id: string): void {
    this.edit(draft => draft.applyHint(id))
  }

  toggleHints(): void {
    this.draft.toggleHints()
  }

  /** Answers whether the control is there. */
  focus(id: string): boolean {
    if (!this.ring.focus(id)) return false
    this.change({})
    return true
  }

  tabNext = () => this.moveFocus(this.ring.next)
  tabPrev = () => this.moveFocus(this.ring.prev)

  /** Null when there was nothing to send. */
  async submit(): Promise<SubmitOutcome | null> {
    const { draft, pinAnchor } = this
    draft.touch()
    if (this.isLocked() || !isValidComment(draft.getState().comment)) return null
    this.change({ submitStatus: 'sending' })
    await draft.whenPictured()
    // A pin went with its picture, should that have been another one.
    const { element, priority, pin } = this.own
    const { comment, screenshot, usedHintIds: hintIds } = draft.getState()
    const kind = element ? 'annotation' : 'report'
    const outcome = await this.send({ kind, comment, priority, screenshot, pin, element, hintIds })
    if (!outcome.delivered && !outcome.queued) {
      this.change({ submitStatus: 'failed' })
      return outcome
    }
    this.change({ submitStatus: outcome.delivered ? 'sent' : 'pending' })
    // What was picked has a marker that says what becomes of it.
    if (outcome.delivered || element) this.close({ keepResult: true })
    else {
      this.waiting.set(this.lastReport!.clientSubmissionId, { draft, priority, pin, pinAnchor })
      this.empty({ keepResult: true })
      if (this.own.open) void this.begin()
      this.follow()
    }
    return outcome
  }

  /** Those that wait. When all have arrived and nothing new is written, the form has done its work. */
  async retry(): Promise<void> {
    if (!this.getState().showRetry) return
    this.change({ retrying: true })
    const { queue } = this.options
    await queue.retryNow().catch(() => {})
    const pending = await queue.size()
    this.change({ retrying: false, pending })
    if (pending === 0 && this.isBlank() && this.own.submitStatus !== 'failed')
      this.close({ keepResult: true })
  }

  private async send(parts: Parameters<CreateReport>[0]): Promise<SubmitOutcome> {
    try {
      this.lastReport = await this.options.createReport(parts)
      return await this.options.queue.submit(this.lastReport)
    } catch (error) {
      console.warn('tellwick: 제보를 만들지 못했다', error)
      return { delivered: false, id: null, queued: false }
    }
  }

  private isLocked = () => this.own.submitStatus === 'sending'
  private isBlank = () => this.draft.getState().comment === ''

  private empty({ keepText = false, keepResult = false }: Kept): void {
    const { priority, submitStatus } = this.own
    const { comment } = this.draft.getState()
    this.take(new Draft(this.options, [], keepText ? comment : ''))
    this.pinAnchor = 'picture'
    this.change({
      element: null,
      pin: null,
      priority: keepText ? priority : 'unset',
      submitStatus: keepResult ? submitStatus : 'idle',
    })
  }

  private edit(change: (draft: Draft) => void): void {
    if (!this.isLocked()) change(this.draft)
  }

  private moveFocus(move: () => string | null): string | null {
    const id = move()
    this.change({})
    return id
  }

  /** Those that waited, also since an earlier form. */
  private follow(): void {
    for (const [id, written] of this.waiting) {
      const outcome = this.options.queue.getOutcome(id)
      if (!outcome) continue
      this.waiting.delete(id)
      if (!outcome.delivered) this.refused.push(written)
      if (!this.isLocked()) this.change({ submitStatus: outcome.delivered ? 'sent' : 'failed' })
    }
    if (this.own.open && !this.isLocked()) this.takeBack()
  }

  /** What was refused can be changed and sent again, as soon as nothing else stands in the form. */
  private takeBack(): boolean {
    const written = this.isBlank() && this.refused.shift()
    if (!written) return false
    const { draft, pinAnchor, ...own } = written
    this.take(draft)
    this.pinAnchor = pinAnchor
    this.change({ ...own, element: null, submitStatus: 'failed' })
    return true
  }

  /** With new suggestions, and a picture of what is shown now. */
  private async begin(): Promise<void> {
    const draft = new Draft(this.options, this.hints, this.draft.getState().comment)
    this.take(draft)
    this.focus('comment')
    await draft.capture()
  }

  private take(draft: Draft): void {
    this.forgetDraft()
    let { screenshot } = draft.getState()
    this.draft = draft
    this.forgetDraft = draft.subscribe(state => {
      const isOther = state.screenshot !== screenshot
      screenshot = state.screenshot
      this.change(isOther && this.pinAnchor === 'picture' ? { pin: null } : {})
    })
  }

  private change(change: Partial<OwnState>): void {
    this.own = { ...this.own, ...change }
    const { platform } = this.options
    const state = stateOf(this.own, this.draft.getState(), platform)
    this.ring.setItems(state.focusOrder)
    this.set({ ...state, focused: this.ring.current })
  }
}

function stateOf(
  own: OwnState,
  { touched, ...draft }: DraftState,
  platform: Platform,
): Omit<ReportModalState, 'focused'> {
  const { open, submitStatus, pending } = own
  const { comment, screenshot, screenshotStatus, hints } = draft
  const isLocked = submitStatus === 'sending'
  const isCapturing = screenshotStatus === 'capturing'
  const state = {
    ...own,
    ...draft,
    screenshotMessage: screenshotStatus === 'failed' ? SCREENSHOT_FAILED_MESSAGE : null,
    submitMessage: SUBMIT_MESSAGES[submitStatus],
    commentError: commentErrorOf(comment, touched),
    canSubmit: isValidComment(comment) && !isCapturing && !isLocked,
    canPin: platform === 'native' && open && screenshot !== null && !isCapturing && !isLocked,
    showRetry: pending > 0 || submitStatus === 'pending',
    actions: [platform === 'web' ? 'pick' : 'pin'] as const,
    hintsAvailable: hints.length > 0,
  }
  return { ...state, focusOrder: open ? focusOrderOf(state) : [] }
}

function commentErrorOf(comment: string, touched: boolean): string | null {
  if (comment.length > COMMENT_MAX_CHARS) return COMMENT_TOO_LONG_MESSAGE
  return touched && comment.trim() === '' ? COMMENT_REQUIRED_MESSAGE : null
}

type Shown = Pick<
  ReportModalState,
  'hints' | 'hintsExpanded' | 'hintsAvailable' | 'screenshot' | 'actions' | 'showRetry'
>

const focusOrderOf = (state: Shown): string[] => [
  ...(state.hintsExpanded ? state.hints.map(({ id }) => `hint:${id}`) : []),
  ...(state.hintsAvailable ? ['hint-toggle'] : []),
  'comment',
  'priority',
  state.screenshot ? 'remove-screenshot' : 'attach',
  ...state.actions,
  ...(state.showRetry ? ['retry'] : []),
  'cancel',
  'send',
]
