import { Observed } from '../observed'
import type { Point } from './report'

export interface Size {
  width: number
  height: number
}

/** What is no number is at the edge. */
export const clamp01 = (fraction: number): number =>
  Number.isFinite(fraction) ? Math.min(1, Math.max(0, fraction)) : 0

/** A point as fractions of the area that it was placed on. */
export const normalizePin = ({ x, y }: Point, { width, height }: Size): Point => ({
  x: clamp01(width > 0 ? x / width : 0),
  y: clamp01(height > 0 ? y / height : 0),
})

export interface PinState {
  opened: boolean
  confirmedPin: Point | null
  draftPin: Point | null
}

/** The one pin of a picture: it moves until it is confirmed. */
export class PinController extends Observed<PinState> {
  constructor(pin: Point | null = null) {
    super({ opened: false, confirmedPin: pin, draftPin: pin })
  }

  get count(): number {
    return this.getState().draftPin ? 1 : 0
  }

  open(): void {
    this.set({ opened: true, draftPin: this.getState().confirmedPin })
  }

  place(point: Point, size: Size): Point {
    const draftPin = normalizePin(point, size)
    this.set({ draftPin })
    return draftPin
  }

  placeRelative({ x, y }: Point): Point {
    return this.place({ x, y }, { width: 1, height: 1 })
  }

  confirm(): Point | null {
    const { draftPin } = this.getState()
    this.set({ opened: false, confirmedPin: draftPin })
    return draftPin
  }

  cancel(): Point | null {
    const { confirmedPin } = this.getState()
    this.set({ opened: false, draftPin: confirmedPin })
    return confirmedPin
  }

  reset(): void {
    this.set({ opened: false, confirmedPin: null, draftPin: null })
  }
}
