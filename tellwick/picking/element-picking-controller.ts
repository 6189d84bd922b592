import type { Hint } from '../hints/catalog'
import { Observed } from '../observed'
import type { Capture } from '../picture/within-limit'
import type { FeedbackQueue } from '../queue/feedback-queue'
import { Draft } from '../report/draft'
import { type CreateReport, isValidComment, type Point } from '../report/report'
import { describeElement, type ElementDescription, isOwnUi } from './describe-element'
import type { Marker, MarkerStore } from './markers'
import { resolvePickTarget } from './pick-target'

/** What is being written about one element. */
export interface AnnotationPopup {
  /** No other has it. */
  number: number
  element: ElementDescription
  point: Point
  draft: Draft
  saving: boolean
  /** The marker of a report that was refused, and is written anew. */
  refusedId?: string
}

export interface PickingState {
  active: boolean
  /** The page has its pointer back for a while. */
  paused: boolean
  hovered: ElementDescription | null
  popup: AnnotationPopup | null
  markers: readonly Marker[]
}

interface PickingOptions {
  queue: FeedbackQueue
  createReport: CreateReport
  capture: Capture
  screenshotLimit: number
  store: MarkerStore
  /** The page's, under which its markers are kept. */
  path: string
  hintsFor(element: ElementDescription): readonly Hint[]
}

/** Much of a page acts on the press, before there is a click. */
const KEPT_FROM_PAGE = [
  ...['pointerdown', 'pointerup', 'mousedown', 'mouseup', 'touchstart', 'touchend'],
  // Programs in terminals may follow the pointer.
  ...['mousemove', 'click', 'dblclick', 'auxclick', 'contextmenu'],
]
/** A finger that moves further scrolls. */
const PRESS_MOVES_PX = 10

/**
 * Pointing at things: what is pressed gets a popup for a comment instead of the press, and a marker once that is sent.
 * Each popup keeps to itself, so the next thing can be pointed at while a report is still on its way.
 */
export class ElementPickingController extends Observed<PickingState> {
  private hoveredTarget: Element | null = null
  private pressedAt: Point | null = null
  private popups = 0
  /** What was sent from this page, by the reports' ids, until it has arrived. */
  private readonly sent = new Map<string, AnnotationPopup>()
  private readonly unsubscribe: () => void

  constructor(private readonly options: PickingOptions) {
    const { store, path, queue } = options
    // Those of a page that went meanwhile are in the queue at best.
    for (const { id, status } of store.list(path)) {
      if (status === 'sending') store.updateStatus(path, id, 'pending')
    }
    super({
      active: store.isPickingActive(),
      paused: false,
      hovered: null,
      popup: null,
      markers: store.list(path),
    })
    // From the start, and on the window: menus that open later must not hear of a press before this does.
    for (const type of KEPT_FROM_PAGE)
      window.addEventListener(type, this.keepFromPage, { capture: true, passive: false })
    window.addEventListener('pointerover', this.hover, true)
    window.addEventListener('pointermove', this.hover, true)
    this.unsubscribe = queue.subscribe(() => this.followReports())
  }

  dispose(): void {
    for (const type of KEPT_FROM_PAGE) window.removeEventListener(type, this.keepFromPage, true)
    window.removeEventListener('pointerover', this.hover, true)
    window.removeEventListener('pointermove', this.hover, true)
    this.unsubscribe()
  }

  start(): void {
    this.options.store.setPickingActive(true)
    this.set({ active: true, paused: false })
  }

  stop(): void {
    this.options.store.setPickingActive(false)
    this.forgetHovered()
    this.set({ active: false, paused: false, popup: null })
  }

  togglePause(): void {
    this.forgetHovered()
    this.set({ paused: !this.get().paused })
  }

  /** Only what is drawn goes: the reports are on their way. */
  clearMarkers(): void {
    this.options.store.clear(this.options.path)
    this.set({ markers: [] })
  }

  cancelAnnotation(): void {
    this.set({ popup: null })
  }

  /** A report that was refused for good can be changed and sent again. */
  reopen({ id, x, y, selector, comment }: Marker): void {
    const sent = this.sent.get(id)
    if (sent) {
      this.set({ popup: { ...sent, number: this.popups++, saving: false, refusedId: id } })
      return
    }
    // An earlier page has sent it.
    const target = (selector && document.querySelector(selector)) || document.body
    this.openPopup(target, { x, y }, { comment, refusedId: id })
  }

  async saveAnnotation(): Promise<void> {
    const { popup } = this.get()
    if (!popup || popup.saving || !isValidComment(popup.draft.get().comment)) return
    const { element, point, draft, refusedId } = popup
    const { comment, usedHintIds } = draft.get()
    this.setSaving(draft, true)
    await draft.whenPictured()
    const { createReport, queue, store, path } = this.options
    try {
      const report = await createReport({
        kind: 'annotation',
        comment,
        priority: 'unset',
        screenshot: draft.get().screenshot,
        pin: point,
        element,
        hintIds: usedHintIds,
      })
      const { clientSubmissionId: id, createdAt: at } = report
      const marker: Marker = { id, ...point, selector: element.selector, comment, status: 'sending', at }
      if (refusedId) this.forget(refusedId)
      this.sent.set(id, popup)
      this.set({ markers: store.upsert(path, marker) })
      if (this.get().popup?.draft === draft) this.set({ popup: null })
      const { queued } = await queue.submit(report)
      if (queued) this.set({ markers: store.updateStatus(path, id, 'pending') })
      else this.followReports()
    } catch (error) {
      console.warn('tellwick: 제보를 만들지 못했다', error)
      this.setSaving(draft, false)
    }
  }

  /** Another popup may have taken its place. */
  private setSaving(draft: Draft, saving: boolean): void {
    const { popup } = this.get()
    if (popup?.draft === draft) this.set({ popup: { ...popup, saving } })
  }

  private forget(id: string): void {
    this.sent.delete(id)
    this.options.store.remove(this.options.path, id)
  }

  /** Says at each marker what became of its report, as far as that is known. */
  private followReports(): void {
    const { queue, store, path } = this.options
    for (const { id, status } of this.get().markers) {
      if (status === 'done' || status === 'failed') continue
      const outcome = queue.getOutcome(id)
      if (outcome?.delivered) this.sent.delete(id)
      if (outcome) this.set({ markers: store.updateStatus(path, id, outcome.delivered ? 'done' : 'failed') })
    }
  }

  private isForPage({ target, isTrusted }: Event): boolean {
    const { active, paused } = this.get()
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
    if (!(target instanceof Element)) return
    const { left, top, width, height } = target.getBoundingClientRect()
    this.openAnnotation(target, { x: left + width / 2, y: top + height / 2 })
  }

  private press({ button, isPrimary, clientX: x, clientY: y }: PointerEvent): void {
    this.pressedAt = button === 0 && isPrimary ? { x, y } : null
  }

  private letGo({ target, clientX: x, clientY: y }: PointerEvent): void {
    const from = this.pressedAt
    this.pressedAt = null
    if (!from || !(target instanceof Element)) return
    if (Math.hypot(x - from.x, y - from.y) <= PRESS_MOVES_PX) this.openAnnotation(target, { x, y })
  }

  private openAnnotation(target: Element, at: Point): void {
    const point = { x: clamp(at.x / innerWidth), y: clamp(at.y / innerHeight) }
    this.openPopup(resolvePickTarget(target, at), point)
  }

  private openPopup(
    target: Element,
    point: Point,
    before: { comment?: string; refusedId?: string } = {},
  ): void {
    const { hintsFor, screenshotLimit, capture } = this.options
    const { comment, refusedId } = before
    const element = describeElement(target)
    const draft = new Draft(hintsFor(element), screenshotLimit, comment)
    this.set({ popup: { number: this.popups++, element, point, draft, saving: false, refusedId } })
    void draft.capture(capture)
  }

  private hover = (event: PointerEvent): void => {
    if (this.isForPage(event) || !(event.target instanceof Element)) return
    const target = resolvePickTarget(event.target, { x: event.clientX, y: event.clientY })
    if (target === this.hoveredTarget) return
    this.hoveredTarget = target
    this.set({ hovered: describeElement(target) })
  }

  private forgetHovered(): void {
    this.hoveredTarget = null
    this.set({ hovered: null })
  }
}

/** Questions of the desktop itself, in an element of their own kind: nothing of the page can be used before an answer. */
const isAboveAll = (target: EventTarget | null) => target instanceof Element && target.localName.includes('-')

const clamp = (fraction: number) => Math.min(1, Math.max(0, fraction || 0))
