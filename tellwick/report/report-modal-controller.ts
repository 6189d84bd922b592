import type { Hint } from '../hints/catalog'
import { Observed } from '../observed'
import type { Capture } from '../picture/within-limit'
import type { FeedbackQueue, SubmitOutcome } from '../queue/feedback-queue'
import { Draft } from './draft'
import { type CreateReport, isValidComment, type Priority } from './report'

export const SUBMIT_DONE_MESSAGE = '보냈습니다'
export const SUBMIT_PENDING_MESSAGE = '대기 중'
export const SUBMIT_FAILED_MESSAGE = '보내지 못했습니다'

export interface ReportModalState {
  isOpen: boolean
  draft: Draft
  priority: Priority
  submitStatus: 'idle' | 'sending' | 'failed'
  /** How many reports wait for another attempt. */
  pending: number
  /** They are tried again, because the person asked for it. */
  isRetrying: boolean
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

type Written = Pick<ReportModalState, 'draft' | 'priority'>

/** The form for reports about the whole screen. One that could not be sent yet leaves it to the next. */
export class ReportModalController extends Observed<ReportModalState> {
  /** What the queue holds of this form, by the reports' ids, until it is known what became of it. */
  private readonly waiting = new Map<string, Written>()
  /** What was refused for good while something else stood in the form. */
  private readonly refused: Written[] = []
  private readonly unsubscribe: () => void

  constructor(private readonly options: ReportModalOptions) {
    super({
      isOpen: false,
      draft: new Draft([], options.screenshotLimit),
      priority: 'unset',
      submitStatus: 'idle',
      pending: 0,
      isRetrying: false,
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

  /** What was written before pointing at something is still there. */
  open(): void {
    const { isOpen, submitStatus } = this.get()
    if (isOpen) return
    this.set({ isOpen: true })
    if (submitStatus !== 'sending' && !this.takeBack()) this.begin()
  }

  recapture(): void {
    void this.get().draft.capture(this.options.capture)
  }

  setPriority(priority: Priority): void {
    this.set({ priority })
  }

  /** Asks first when something would be lost. */
  requestClose(): void {
    const { submitStatus } = this.get()
    if (submitStatus !== 'sending' && !this.isBlank()) this.set({ closeConfirmVisible: true })
    else this.close()
  }

  cancelClose(): void {
    this.set({ closeConfirmVisible: false })
  }

  close(): void {
    if (this.get().submitStatus !== 'sending') this.empty()
    this.dismiss()
  }

  /** The person goes to point at something and may come back. */
  dismiss(): void {
    this.set({ isOpen: false, closeConfirmVisible: false })
  }

  async submit(): Promise<void> {
    const { draft, priority, submitStatus } = this.get()
    draft.touch()
    const { comment, screenshotStatus } = draft.get()
    if (submitStatus === 'sending' || screenshotStatus === 'capturing' || !isValidComment(comment)) return
    this.set({ submitStatus: 'sending' })
    const { announce, createReport, queue } = this.options
    let outcome: SubmitOutcome | null = null
    try {
      await draft.whenPictured()
      const { screenshot, usedHintIds: hintIds } = draft.get()
      const parts = { comment, priority, screenshot, hintIds }
      const report = await createReport({ kind: 'report', pin: null, element: null, ...parts })
      outcome = await queue.submit(report)
      if (outcome.queued) this.waiting.set(report.clientSubmissionId, { draft, priority })
    } catch (error) {
      console.warn('tellwick: 제보를 만들지 못했다', error)
    }
    if (!outcome?.delivered && !outcome?.queued) {
      this.set({ submitStatus: 'failed' })
      announce(SUBMIT_FAILED_MESSAGE)
      return
    }
    this.empty()
    if (outcome.delivered) this.dismiss()
    else if (this.get().isOpen) this.begin()
    announce(outcome.delivered ? SUBMIT_DONE_MESSAGE : SUBMIT_PENDING_MESSAGE)
    this.follow()
  }

  /** Those that wait. When all have arrived and nothing new is written, the form has done its work. */
  async retry(): Promise<void> {
    this.set({ isRetrying: true })
    await this.options.queue.retryNow()
    this.set({ isRetrying: false })
    if (this.get().pending === 0 && this.isBlank()) this.close()
  }

  private isBlank = () => this.get().draft.get().comment === ''

  /** Those that waited, also since an earlier form. */
  private follow(): void {
    const { queue, announce } = this.options
    for (const [id, written] of this.waiting) {
      const outcome = queue.getOutcome(id)
      if (!outcome) continue
      this.waiting.delete(id)
      if (!outcome.delivered) this.refused.push(written)
      announce(outcome.delivered ? SUBMIT_DONE_MESSAGE : SUBMIT_FAILED_MESSAGE)
    }
    if (this.get().submitStatus === 'idle') this.takeBack()
  }

  /** What was refused can be changed and sent again, as soon as nothing else stands in the form. */
  private takeBack(): boolean {
    const written = this.isBlank() && this.refused.shift()
    if (written) this.set({ ...written, submitStatus: 'failed' })
    return Boolean(written)
  }

  private empty(): void {
    const draft = new Draft([], this.options.screenshotLimit)
    this.set({ draft, priority: 'unset', submitStatus: 'idle' })
  }

  /** With new suggestions, and a picture of what the page shows now. */
  private begin(): void {
    const { hints, screenshotLimit, capture } = this.options
    const draft = new Draft(hints(), screenshotLimit, this.get().draft.get().comment)
    this.set({ draft, submitStatus: 'idle' })
    void draft.capture(capture)
  }
}
