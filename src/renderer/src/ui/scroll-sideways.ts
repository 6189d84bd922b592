import type { WheelEvent } from 'react'

/** For a row without a scroll bar: a mouse with one wheel reaches all of it. */
export function scrollSideways({ currentTarget, deltaX, deltaY }: WheelEvent<HTMLElement>): void {
  if (deltaX === 0) currentTarget.scrollLeft += deltaY
}
