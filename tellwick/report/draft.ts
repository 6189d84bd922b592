import type { Hint } from '../hints/catalog'
import { Observed } from '../observed'
import { type Capture, captureWithinLimit, orNull, type PictureOptions } from '../picture/within-limit'
import type { Screenshot } from './report'

interface Picture {
  screenshot: Screenshot | null
  screenshotStatus: 'none' | 'capturing' | 'ready' | 'failed'
}

/** A picture of the person's own, or the way to read it. */
export type OwnPicture = Screenshot | Capture

const NO_PICTURE: Picture = { screenshot: null, screenshotStatus: 'none' }

export interface DraftState extends Picture {
  comment: string
  /** It was written in, or was to be sent: what is wrong with it can be said. */
  touched: boolean
  hints: readonly Hint[]
  hintsExpanded: boolean
  /** In the order in which they were pressed. */
  usedHintIds: readonly string[]
}

/** A comment in the making, with its picture and the suggestions for it. */
export class Draft extends Observed<DraftState> {
  private userToggledHints = false
  /** What the newest picture came to; those before it come too late. */
  private picture: Promise<Picture> = Promise.resolve(NO_PICTURE)

  constructor(
    private readonly pictures: PictureOptions,
    hints: readonly Hint[] = [],
    comment = '',
  ) {
    super({
      comment,
      touched: false,
      ...NO_PICTURE,
      hints,
      hintsExpanded: comment === '',
      usedHintIds: [],
    })
  }

  /** The suggestions fold away once something is written, unless the person has folded or unfolded them. */
  setComment(comment: string): void {
    const { hintsExpanded, usedHintIds } = this.getState()
    const isBlank = comment.trim() === ''
    this.set({
      comment,
      touched: true,
      hintsExpanded: isBlank || (this.userToggledHints && hintsExpanded),
      usedHintIds: isBlank ? [] : usedHintIds,
    })
  }

  applyHint(id: string): void {
    const { comment, hints, usedHintIds } = this.getState()
    const hint = hints.find(hint => hint.id === id)
    if (!hint || usedHintIds.includes(id)) return
    this.set({ usedHintIds: [...usedHintIds, id] })
    this.setComment(comment === '' ? hint.draft : `${comment}\n${hint.draft}`)
  }

  toggleHints(): void {
    this.userToggledHints = true
    this.set({ hintsExpanded: !this.getState().hintsExpanded })
  }

  touch(): void {
    this.set({ touched: true })
  }

  /** Takes a picture of what is shown, where the host can. */
  async capture(): Promise<void> {
    const { capture } = this.pictures
    if (!capture) return
    this.set({ screenshot: null, screenshotStatus: 'capturing' })
    await this.take(this.limited(capture))
  }

  /**
   * The person's own picture replaces that of the page, whichever is ready first. What turns out to be none changes
   * nothing.
   */
  attach(image: OwnPicture): Promise<void> {
    const before = this.picture
    const reading = orNull(async () => (typeof image === 'function' ? image() : image))
    return this.take(reading.then(read => (read ? this.limited(async () => read) : before)))
  }

  removeScreenshot(): void {
    void this.take(Promise.resolve(NO_PICTURE))
    this.set(NO_PICTURE)
  }

  /** Waits for a picture that is being taken or read. */
  async whenPictured(): Promise<void> {
    let waited: Promise<Picture> | undefined
    while (waited !== this.picture) {
      waited = this.picture
      await waited
    }
  }

  private async limited(capture: Capture): Promise<Picture> {
    const screenshot = await captureWithinLimit(capture, this.pictures)
    return { screenshot, screenshotStatus: screenshot ? 'ready' : 'failed' }
  }

  private async take(picture: Promise<Picture>): Promise<void> {
    this.picture = picture
    const taken = await picture
    if (this.picture === picture) this.set(taken)
  }
}
