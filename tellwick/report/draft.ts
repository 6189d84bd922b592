import type { Hint } from '../hints/catalog'
import { Observed } from '../observed'
import { type Capture, captureWithinLimit } from '../picture/within-limit'
import type { Screenshot } from './report'

export interface DraftState {
  comment: string
  /** It was written in, or was to be sent: what is wrong with it can be said. */
  isTouched: boolean
  screenshot: Screenshot | null
  screenshotStatus: 'none' | 'capturing' | 'ready' | 'failed'
  hints: readonly Hint[]
  hintsExpanded: boolean
  /** In the order in which they were pressed. */
  usedHintIds: readonly string[]
}

/** A comment in the making, with its picture and the suggestions for it. */
export class Draft extends Observed<DraftState> {
  private userToggledHints = false
  /** The newest picture; those before it come too late. */
  private picture: Promise<void> = Promise.resolve()

  constructor(
    hints: readonly Hint[],
    private readonly screenshotLimit: number,
    comment = '',
  ) {
    super({
      comment,
      isTouched: false,
      screenshot: null,
      screenshotStatus: 'none',
      hints,
      hintsExpanded: comment === '',
      usedHintIds: [],
    })
  }

  /** The suggestions fold away once something is written, unless the person has folded or unfolded them. */
  setComment(comment: string): void {
    const { hintsExpanded, usedHintIds } = this.get()
    const isBlank = comment.trim() === ''
    this.set({
      comment,
      isTouched: true,
      hintsExpanded: isBlank || (this.userToggledHints && hintsExpanded),
      usedHintIds: isBlank ? [] : usedHintIds,
    })
  }

  applyHint(id: string): void {
    const { comment, hints, usedHintIds } = this.get()
    const hint = hints.find(hint => hint.id === id)
    if (!hint || usedHintIds.includes(id)) return
    this.set({ usedHintIds: [...usedHintIds, id] })
    this.setComment(comment === '' ? hint.draft : `${comment}\n${hint.draft}`)
  }

  toggleHints(): void {
    this.userToggledHints = true
    this.set({ hintsExpanded: !this.get().hintsExpanded })
  }

  touch(): void {
    this.set({ isTouched: true })
  }

  /** Takes a picture of the page. */
  capture(capture: Capture): Promise<void> {
    this.set({ screenshot: null, screenshotStatus: 'capturing' })
    return this.take(capture)
  }

  /** The person's own picture replaces that of the page, whichever is ready first. */
  attach(screenshot: Screenshot): Promise<void> {
    return this.take(async () => screenshot)
  }

  removeScreenshot(): void {
    this.picture = Promise.resolve()
    this.set({ screenshot: null, screenshotStatus: 'none' })
  }

  /** Waits for a picture that is being taken. */
  async whenPictured(): Promise<void> {
    let waited: Promise<void> | undefined
    while (waited !== this.picture) {
      waited = this.picture
      await waited
    }
  }

  private take(capture: Capture): Promise<void> {
    const picture = captureWithinLimit(capture, this.screenshotLimit).then(screenshot => {
      if (this.picture === picture) {
        this.set({ screenshot, screenshotStatus: screenshot ? 'ready' : 'failed' })
      }
    })
    this.picture = picture
    return picture
  }
}
