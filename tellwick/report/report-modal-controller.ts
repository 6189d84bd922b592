import type { Hint } from '../hints/catalog'
import { Observed } from '../observed'
import type { Capture } from '../picture/within-limit'
import type { FeedbackQueue } from '../queue/feedback-queue'
import { Draft } from './draft'
import { type CreateReport, isValidComment, type Priority } from './report'

export const SUBMIT_DONE_MESSAGE = '보냈습니다'
export const SUBMIT_PENDING_MESSAGE = '대기 중'
export const SUBMIT_FAILED_MESSAGE = '보내지 못했습니다'

export interface ReportModalState {
  isOpen: boolean
  draft: Draft
  priority: Priority
  /** "pending": it could not be sent yet. */
  submitStatus: 'idle' | 'sending' | 'pending' | 'failed'
  /** How many reports wait, this one included. */
  pending: number
  closeConfirmVisible: boolean
}

interface ReportModalOptions {
  queue: FeedbackQueue
  createReport: CreateReport
  capture: Capture
  screenshotLimit: number
  hints(): readonly Hint[]
  /** Says what became of a report, also after the form was closed. */
  announce(message: string): void
}

/** With the queue, the report can't be changed any more. */
export const isHandedOver = ({ submitStatus }: Pick<ReportModalState, 'submitStatus'>) =>
  submitStatus === 'sending' || submitStatus === 'pending'

/** The form for a report about the whole screen. */
export class ReportModalController extends Observed<ReportModalState> {
  /** The report that was handed over last, until it is known what became of it. */
  private sentId: string | null = null
  private readonly unsubscribe: () => void

  constructor(private readonly options: ReportModalOptions) {
    super({
      isOpen: false,
      draft: new Draft([], options.screenshotLimit),
      priority: 'unset',
      submitStatus: 'idle',
      pending: 0,
      closeConfirmVisible: false,
    })
    this.unsubscribe = options.queue.subscribe(({ pending }) => {
      this.set({ pending })
      this.follow()
    })
  }

  dispose(): void {
    this.unsubscribe()
  }

  /** A report that waits is shown again. Otherwise a new one begins, with what was written before pointing at something. */
  open(): void {
    const state = this.get()
    if (state.isOpen) return
    if (isHandedOver(state)) {
      this.set({ isOpen: true })
      return
    }
    const { screenshotLimit, hints, capture } = this.options
    const draft = new Draft(hints(), screenshotLimit, state.draft.get().comment)
    this.set({ isOpen: true, draft, submitStatus: 'idle' })
    void draft.capture(capture)
  }

  recapture(): void {
    void this.get().draft.capture(this.options.capture)
  }

  setPriority(priority: Priority): void {
    this.set({ priority })
  }

  /** Asks first when something would be lost. */
  requestClose(): void {
    const state = this.get()
    if (!isHandedOver(state) && state.draft.get().comment !== '') this.set({ closeConfirmVisible: true })
    else this.close()
  }

  cancelClose(): void {
    this.set({ closeConfirmVisible: false })
  }

  close(): void {
    if (isHandedOver(this.get())) this.set({ isOpen: false })
    else this.begin()
  }

  /** The person goes to point at something and may come back. */
  dismiss(): void {
    this.set({ isOpen: false, closeConfirmVisible: false })
  }

  async submit(): Promise<void> {
    const { draft, priority, submitStatus } = this.get()
    draft.touch()
    const { comment, screenshot, screenshotStatus, usedHintIds } = draft.get()
    if (isHandedOver({ submitStatus }) || screenshotStatus === 'capturing' || !isValidComment(comment)) return
    this.set({ submitStatus: 'sending' })
    try {
      const parts = { comment, priority, screenshot, hintIds: usedHintIds }
      const report = await this.options.createReport({ kind: 'report', pin: null, element: null, ...parts })
      this.sentId = report.clientSubmissionId
      await this.options.queue.submit(report)
    } catch (error) {
      console.warn('tellwick: 제보를 만들지 못했다', error)
      this.fail()
      return
    }
    this.wait()
  }

  async retry(): Promise<void> {
    const isOwn = this.sentId !== null
    if (isOwn) this.set({ submitStatus: 'sending' })
    await this.options.queue.retryNow()
    if (isOwn) this.wait()
  }

  /** An attempt is over. */
  private wait(): void {
    this.follow()
    if (this.sentId === null) return
    this.set({ submitStatus: 'pending' })
    this.options.announce(SUBMIT_PENDING_MESSAGE)
  }

  private follow(): void {
    const outcome = this.sentId === null ? null : this.options.queue.getOutcome(this.sentId)
    if (!outcome) return
    if (outcome.delivered) {
      this.begin()
      this.options.announce(SUBMIT_DONE_MESSAGE)
    } else this.fail()
  }

  /** What was written stays, and can be sent again. */
  private fail(): void {
    this.sentId = null
    this.set({ submitStatus: 'failed' })
    this.options.announce(SUBMIT_FAILED_MESSAGE)
  }

  /** Closed and empty. */
  private begin(): void {
    this.sentId = null
    this.set({
      isOpen: false,
      draft: new Draft([], this.options.screenshotLimit),
      priority: 'unset',
      submitStatus: 'idle',
      closeConfirmVisible: false,
    })
  }
}
