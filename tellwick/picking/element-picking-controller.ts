import type { Hint } from '../hints/catalog'
import { Observed } from '../observed'
import type { PictureOptions } from '../picture/within-limit'
import type { FeedbackQueue, SubmitOutcome } from '../queue/feedback-queue'
import { Draft, type DraftState, type OwnPicture } from '../report/draft'
import { normalizePin, type Size } from '../report/pin'
import { type CreateReport, type FeedbackReport, isValidComment, type Point } from '../report/report'
import { type RouteWatcher, webRouteWatcher } from '../route-watcher'
import { describeElement, type ElementDescription, isElement, isOwnUi } from './describe-element'
import { type Marker, MarkerStore } from './markers'
import { resolvePickTarget } from './pick-target'

/** What is being written about one element. */
export interface AnnotationPopup extends Omit<DraftState, 'touched'> {
  /** No other has it. */
  number: number
  element: ElementDescription
  point: Point
  canSave: boolean
  saving: boolean
  hintsAvailable: boolean
}

export interface PickingState {
  active: boolean
  /** The page has its pointer back for a while. */
  paused: boolean
  hovered: ElementDescription | null
  popup: AnnotationPopup | null
  markers: readonly Marker[]
}

export interface PickingOptions extends PictureOptions {
  queue: FeedbackQueue
  createReport: CreateReport
  store?: MarkerStore
  /** Hears of what is picked in place of a popup. */
  onPick?(element: ElementDescription, point: Point): void
  /** Under which the page's markers are kept. */
  getPathname?(): string
  /** Null: nothing is listened to. */
  doc?: Document | null
  getViewport?(): Size
  rankHintsFor?(element: ElementDescription): readonly Hint[]
  /** Null: the page has one path only. */
  watchRoutes?: RouteWatcher | null
}

/** One popup, beside what is drawn of it. */
interface Annotation extends Pick<AnnotationPopup, 'number' | 'element' | 'point' | 'saving'> {
  draft: Draft
  /** The marker of a report that was refused, and is written anew. */
  refusedId?: string | undefined
}

/** Much of a page acts on the press, before there is a click. */
const KEPT_FROM_PAGE = [
  ...['pointerdown', 'pointerup', 'mousedown', 'mouseup', 'touchstart', 'touchend'],
  // Programs in terminals may follow the pointer.
  ...['mousemove', 'click', 'dblclick', 'auxclick', 'contextmenu'],
]
const HOVERS = ['pointerover', 'pointermove']
/** What is pointed at moves with the page, also when a keyboard takes half of that. */
const MOVES = ['scroll', 'resize']
/** A finger that moves further scrolls. */
const PRESS_MOVES_PX = 10

const INITIAL_PICKING_STATE: PickingState = {
  active: false,
  paused: false,
  hovered: null,
  popup: null,
  markers: [],
}

export const ownPathname = (): string => globalThis.location?.pathname || '/'

/**
 * Pointing at things: what is pressed gets a popup for a comment instead of the press, and a marker once that is sent.
 * Each popup keeps to itself, so the next thing can be pointed at while a report is still on its way.
 */
export class ElementPickingController extends Observed<PickingState> {
  private readonly store: MarkerStore
  private readonly getPathname: () => string
  private readonly page: Window | null
  private annotation: Annotation | null = null
  private popups = 0
  /** What was sent from this page, by the reports' ids, until it has arrived. */
  private readonly sent = new Map<string, Annotation>()
  /** The path whose markers are shown. */
  private path: string
  private hoveredTarget: Element | null = null
  private pressedAt: Point | null = null
  private forgetDraft = () => {}
  private forgetRoutes: (() => void) | null = null
  private readonly forgetQueue: () => void

  constructor(private readonly options: PickingOptions) {
    super(INITIAL_PICKING_STATE)
    const { doc = globalThis.document ?? null } = options
    this.store = options.store ?? new MarkerStore()
    this.getPathname = options.getPathname ?? ownPathname
    this.page = doc?.defaultView ?? null
    this.path = this.getPathname()
    this.set({ markers: this.loadMarkers() })
    // From the start, and on the window: menus that open later must not hear of a press before this does.
    for (const type of KEPT_FROM_PAGE) {
      this.page?.addEventListener(type, this.keepFromPage, { capture: true, passive: false })
    }
    for (const type of HOVERS) this.page?.addEventListener(type, this.hover, true)
    for (const type of MOVES) this.page?.addEventListener(type, this.followHovered, true)
    this.forgetQueue = options.queue.subscribe(() => this.followReports())
  }

  dispose(): void {
    for (const type of KEPT_FROM_PAGE) this.page?.removeEventListener(type, this.keepFromPage, true)
    for (const type of HOVERS) this.page?.removeEventListener(type, this.hover, true)
    for (const type of MOVES) this.page?.removeEventListener(type, this.followHovered, true)
    this.forgetRoutes?.()
    this.forgetQueue()
    this.forgetDraft()
    this.forgetListeners()
  }

  get isActive(): boolean {
    return this.getState().active
  }

  get isPaused(): boolean {
    return this.getState().paused
  }

  /** Goes on with what was on when the page was left. Answers whether it was. */
  restore(): boolean {
    if (!this.store.isPickingActive()) return false
    this.start()
    return true
  }

  start(): void {
    if (this.isActive) return
    this.store.setPickingActive(true)
    this.set({ active: true, paused: false })
    if (this.path !== this.getPathname()) this.syncPath()
    const { watchRoutes = webRouteWatcher } = this.options
    this.forgetRoutes =
      watchRoutes?.(() => {
        if (this.path !== this.getPathname()) this.syncPath()
      }) ?? null
  }

  stop(): void {
    this.store.setPickingActive(false)
    this.forgetRoutes?.()
    this.forgetRoutes = null
    this.forgetHovered()
    this.show(null)
    this.set({ active: false, paused: false })
  }

  pause(): void {
    if (!this.isActive || this.isPaused) return
    this.forgetHovered()
    this.set({ paused: true })
  }

  resume(): void {
    if (this.isActive && this.isPaused) this.set({ paused: false })
  }

  togglePause(): void {
    if (this.isPaused) this.resume()
    else this.pause()
  }

  /** The page shows another path: its own markers, and nothing that was begun on the one before. */
  syncPath(): readonly Marker[] {
    this.resume()
    this.path = this.getPathname()
    this.forgetHovered()
    this.show(null)
    this.set({ markers: this.loadMarkers() })
    this.followReports()
    return this.getState().markers
  }

  /** Only what is drawn goes: the reports are on their way. */
  clearMarkers(): void {
    if (this.getState().markers.length === 0) return
    this.store.clear(this.path)
    this.set({ markers: [] })
  }

  setAnnotationComment(comment: string): void {
    this.annotation?.draft.setComment(comment)
  }

  applyHint(id: string): void {
    this.edit(draft => draft.applyHint(id))
  }

  toggleHints(): void {
    this.annotation?.draft.toggleHints()
  }

  /** Sending waits until it is read. */
  attachAnnotationImage(image: OwnPicture): void {
    this.edit(draft => void draft.attach(image))
  }

  removeAnnotationImage(): void {
    this.edit(draft => draft.removeScreenshot())
  }

  cancelAnnotation(): void {
    this.show(null)
  }

  /** A report that was refused for good can be changed and sent again. */
  reopen({ id, x, y, selector, comment }: Marker): void {
    const sent = this.sent.get(id)
    if (sent) {
      this.show({ ...sent, number: this.popups++, saving: false, refusedId: id })
      return
    }
    // An earlier page has sent it.
    const { document } = this.page!
    const target = (selector && findElement(document, selector)) || document.body
    this.openPopup(target, { x, y }, { comment, refusedId: id })
  }

  /** Null when there was nothing to send. */
  async saveAnnotation(): Promise<SubmitOutcome | null> {
    const { annotation, path } = this
    if (!annotation || annotation.saving || !isValidComment(annotation.draft.getState().comment)) return null
    const { element, point, draft, refusedId } = annotation
    this.setSaving(annotation, true)
    await draft.whenPictured()
    const { createReport, queue } = this.options
    const { comment, screenshot, usedHintIds: hintIds } = draft.getState()
    try {
      const parts = { comment, screenshot, hintIds, element, pin: point }
      const report = await createReport({ kind: 'annotation', priority: 'unset', ...parts })
      const { clientSubmissionId: id } = report
      if (refusedId) this.forget(path, refusedId)
      this.sent.set(id, annotation)
      this.mark(path, report, 'sending')
      if (this.annotation?.draft === draft) this.show(null)
      const outcome = await queue.submit(report)
      this.setStatus(path, id, outcome.queued ? 'pending' : outcome.delivered ? 'done' : 'failed')
      this.followReports()
      return outcome
    } catch (error) {
      console.warn('tellwick: 제보를 만들지 못했다', error)
      this.setSaving(annotation, false)
      return null
    }
  }

  /** Marks what a report from elsewhere names. */
  noteSubmitted(report: FeedbackReport, delivered: boolean): void {
    if (report.element || report.pin) this.mark(this.path, report, delivered ? 'done' : 'pending')
  }

  private mark(path: string, report: FeedbackReport, status: Marker['status']): void {
    const { clientSubmissionId: id, createdAt: at, comment, element, pin } = report
    const place = { x: pin?.x ?? 0, y: pin?.y ?? 0, selector: element?.selector ?? null }
    this.showMarkers(path, this.store.upsert(path, { id, ...place, comment, status, at }))
  }

  private setStatus(path: string, id: string, status: Marker['status']): void {
    this.showMarkers(path, this.store.updateStatus(path, id, status))
  }

  private forget(path: string, id: string): void {
    this.sent.delete(id)
    this.showMarkers(path, this.store.remove(path, id))
  }

  /** The page may have moved on since the report was begun. */
  private showMarkers(path: string, markers: readonly Marker[]): void {
    if (path === this.path) this.set({ markers })
  }

  /** Those of a page that went meanwhile are in the queue at best. */
  private loadMarkers(): readonly Marker[] {
    const { store, path } = this
    for (const { id, status } of store.list(path)) {
      if (status === 'sending' && !this.sent.has(id)) store.updateStatus(path, id, 'pending')
    }
    return store.list(path)
  }

  /** Says at each marker what became of its report, as far as that is known. */
  private followReports(): void {
    for (const { id, status } of this.getState().markers) {
      if (status === 'done' || status === 'failed') continue
      const outcome = this.options.queue.getOutcome(id)
      if (outcome?.delivered) this.sent.delete(id)
      if (outcome) this.setStatus(this.path, id, outcome.delivered ? 'done' : 'failed')
    }
  }

  private edit(change: (draft: Draft) => void): void {
    if (this.annotation && !this.annotation.saving) change(this.annotation.draft)
  }

  /** Another popup may have taken its place. */
  private setSaving({ draft }: Annotation, saving: boolean): void {
    if (this.annotation?.draft === draft) this.show({ ...this.annotation, saving })
  }

  private show(annotation: Annotation | null): void {
    this.forgetDraft()
    this.annotation = annotation
    if (!annotation) {
      this.forgetDraft = () => {}
      if (this.getState().popup) this.set({ popup: null })
      return
    }
    const { draft, refusedId: _, ...popup } = annotation
    this.forgetDraft = draft.subscribe(({ touched: _, ...written }) => {
      const canSave = isValidComment(written.comment)
      this.set({ popup: { ...popup, ...written, canSave, hintsAvailable: written.hints.length > 0 } })
    })
  }

  private isForPage({ target, isTrusted }: Event): boolean {
    const { active, paused } = this.getState()
    // What the page's own code presses, nobody points at.
    return !active || paused || !isTrusted || isOwnUi(target) || isAboveAll(target)
  }

  private keepFromPage = (event: Event): void => {
    if (this.isForPage(event)) return
    event.stopImmediatePropagation()
    // A finger that is down may still begin to scroll.
    if (!event.type.startsWith('touch') && !event.type.startsWith('pointer')) event.preventDefault()
    // Buttons that are disabled hear of no click, but they can be pointed at.
    if (event.type === 'pointerdown') this.press(event as PointerEvent)
    if (event.type === 'pointerup') this.letGo(event as PointerEvent)
    if (event.type === 'click' && (event as MouseEvent).detail === 0) this.pressByKeyboard(event.target)
  }

  private pressByKeyboard(target: EventTarget | null): void {
    if (!isElement(target)) return
    const { left, top, width, height } = target.getBoundingClientRect()
    this.pick(target, { x: left + width / 2, y: top + height / 2 })
  }

  private press({ button, isPrimary, clientX: x, clientY: y }: PointerEvent): void {
    this.pressedAt = button === 0 && isPrimary ? { x, y } : null
  }

  private letGo({ target, clientX: x, clientY: y }: PointerEvent): void {
    const from = this.pressedAt
    this.pressedAt = null
    if (!from || !isElement(target)) return
    if (Math.hypot(x - from.x, y - from.y) <= PRESS_MOVES_PX) this.pick(target, { x, y })
  }

  private pick(pressed: Element, at: Point): void {
    const { innerWidth: width, innerHeight: height } = this.page!
    const { onPick, getViewport = () => ({ width, height }) } = this.options
    const target = resolvePickTarget(pressed, at)
    const point = normalizePin(at, getViewport())
    if (onPick) onPick(describeElement(target), point)
    else this.openPopup(target, point)
  }

  private openPopup(
    target: Element,
    point: Point,
    { comment, refusedId }: { comment?: string; refusedId?: string } = {},
  ): void {
    const element = describeElement(target)
    const draft = new Draft(this.options, this.options.rankHintsFor?.(element), comment)
    this.show({ number: this.popups++, element, point, draft, saving: false, refusedId })
    void draft.capture()
  }

  private hover = (event: Event): void => {
    if (this.isForPage(event) || !isElement(event.target)) return
    const { clientX: x, clientY: y } = event as PointerEvent
    const target = resolvePickTarget(event.target, { x, y })
    if (target === this.hoveredTarget) return
    this.hoveredTarget = target
    this.set({ hovered: describeElement(target) })
  }

  private followHovered = (): void => {
    if (this.hoveredTarget?.isConnected) this.set({ hovered: describeElement(this.hoveredTarget) })
    else if (this.hoveredTarget) this.forgetHovered()
  }

  private forgetHovered(): void {
    this.hoveredTarget = null
    this.set({ hovered: null })
  }
}

function findElement(document: Document, selector: string): Element | null {
  try {
    return document.querySelector(selector)
  } catch {
    // Pages may have elements whose names no selector can hold.
    return null
  }
}

/** Questions of the desktop itself, in an element of their own kind: nothing of the page can be used before an answer. */
const isAboveAll = (target: EventTarget | null) => isElement(target) && target.localName.includes('-')
