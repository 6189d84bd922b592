import { cloneElement, type ReactElement } from 'react'

/** Draws the parts of a text one after another. They never change places, so each is known by its own. */
export const inOrder = <Part>(
  parts: readonly Part[],
  draw: (part: Part, place: number) => ReactElement | string,
) =>
  parts.map((part, place) => {
    const drawn = draw(part, place)
    // biome-ignore lint/suspicious/noArrayIndexKey: see above
    return typeof drawn === 'string' ? drawn : cloneElement(drawn, { key: place })
  })
