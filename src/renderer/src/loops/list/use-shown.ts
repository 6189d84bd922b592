import { useEffect, useRef } from 'react'

/**
 * What is shown beside a list: the chosen item, or else the first, which so becomes the chosen one. When somebody else deletes
 * it, it stays in place as it was last, for the next press or key is meant for it.
 */
export function useShown<Item extends { id: string }>(
  items: readonly Item[],
  chosenId: string | null,
  choose: (id: string) => void,
) {
  const last = useRef<Item>(undefined)
  const leftId = useRef<string | null>(null)
  const chosen = items.find(({ id }) => id === chosenId)
  const isGone = !chosen && last.current?.id === chosenId && leftId.current !== chosenId
  const shown = isGone ? last.current : (chosen ?? items[0])
  useEffect(() => {
    last.current = shown
    if (shown && shown.id !== chosenId) choose(shown.id)
  })
  /** The person deletes it themselves: the next one takes its place. */
  const leave = (id: string) => {
    leftId.current = id
  }
  return { shown, isGone, leave }
}
