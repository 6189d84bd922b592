import { Observed } from './observed'
import type { SubmitOutcome } from './queue/feedback-queue'
import { PinController, type Size } from './report/pin'
import type { Point } from './report/report'
import {
  type OpenReport,
  ReportModalController,
  type ReportModalOptions,
  type ReportModalState,
} from './report/report-modal-controller'

export interface WidgetState {
  /** "button": nothing but that. "pin": where a host that is no page lets a pin be placed on the picture. */
  screen: 'button' | 'modal' | 'pin' | 'picking'
  modal: ReportModalState
  pinDraft: Point | null
  pinConfirmed: Point | null
  pickingActive: boolean
}

export interface WidgetOptions extends ReportModalOptions {
  /** Pointing at things was turned on or off. */
  onPickingChange?(active: boolean): void
  /** The page was left while it was on. */
  initialPicking?: boolean
}

/** Which of the kit's screens is shown. It draws none of them, so it runs everywhere. */
export class WidgetController extends Observed<WidgetState> {
  readonly modal: ReportModalController
  private readonly pin = new PinController()
  private readonly forget: readonly (() => void)[]

  constructor(private readonly options: WidgetOptions) {
    const modal = new ReportModalController(options)
    const isPicking = options.initialPicking ?? false
    super({
      screen: isPicking ? 'picking' : 'button',
      modal: modal.getState(),
      pinDraft: null,
      pinConfirmed: null,
      pickingActive: isPicking,
    })
    this.modal = modal
    this.forget = [
      this.pin.subscribe(({ draftPin, confirmedPin }) =>
        this.set({ pinDraft: draftPin, pinConfirmed: confirmedPin }),
      ),
      modal.subscribe(state => this.follow(state)),
    ]
    options.queue.start()
  }

  dispose(): void {
    for (const forget of this.forget) forget()
    this.modal.dispose()
    this.modal.stopQueue()
    this.forgetListeners()
  }

  get isPicking(): boolean {
    return this.getState().pickingActive
  }

  getScreen = () => this.getState().screen

  /** The form is there at once; this ends when its picture is taken. */
  async openReport(report: OpenReport = {}): Promise<void> {
    this.set({ screen: 'modal' })
    await this.modal.open(report)
  }

  submitReport(): Promise<SubmitOutcome | null> {
    return this.modal.submit()
  }

  closeReport = () => this.modal.requestClose()
  confirmCloseReport = () => this.modal.confirmClose()
  cancelCloseReport = () => this.modal.cancelClose()
  retryReport = () => this.modal.retry()

  /** Answers whether there is a picture to place a pin on. */
  openPinScreen(): boolean {
    if (!this.modal.getState().canPin) return false
    this.pin.open()
    this.set({ screen: 'pin' })
    return true
  }

  placePin(point: Point, size: Size): Point | null {
    return this.getScreen() === 'pin' ? this.pin.place(point, size) : null
  }

  confirmPin = () => this.leavePinScreen(() => this.pin.confirm())
  cancelPin = () => this.leavePinScreen(() => this.pin.cancel())

  /** Answers whether there is a page to point at. What was written is kept. */
  startPicking(): boolean {
    if (this.options.platform !== 'web') return false
    this.setPicking(true)
    this.modal.dismiss()
    this.set({ screen: 'picking' })
    return true
  }

  /** The form stays. */
  stopPicking(): void {
    this.setPicking(false)
    if (this.getScreen() === 'picking') this.set({ screen: 'button' })
  }

  setPicking(active: boolean): void {
    if (active === this.isPicking) return
    this.set({ pickingActive: active })
    this.options.onPickingChange?.(active)
  }

  private leavePinScreen(leave: () => Point | null): Point | null {
    if (this.getScreen() !== 'pin') return this.getState().pinConfirmed
    const pin = leave()
    this.modal.setPin(pin)
    this.set({ screen: 'modal' })
    return pin
  }

  private follow(modal: ReportModalState): void {
    const { screen, pickingActive, pinConfirmed } = this.getState()
    const isOver = !modal.open && this.getState().modal.open && (screen === 'modal' || screen === 'pin')
    this.set({ modal, ...(isOver && { screen: pickingActive ? 'picking' : 'button' }) })
    // It went with its picture.
    if (!modal.pin && pinConfirmed) this.pin.reset()
  }
}
