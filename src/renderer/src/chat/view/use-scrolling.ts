import { type RefObject, useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import { ReadingPlace } from './reading-place'
import { firstBelow, lastAbove } from './turn-rows'

/** So close to its end, a chat still follows it. */
const STICK_PX = 80
/** Held sideways, a phone may show little more than that: whoever goes back by half of it reads there. */
const STICK_SHARE = 1 / 4
const FOUND_LIGHT_MS = 1600
/** By then, the turns are drawn that are in sight where a chat was left, or that its new width has brought there. */
const DRAWN_AFTER_MS = 500
const LINE_HEIGHT_PX = 20
/** A question may leave less of the chat: nothing to read, and no room for the button that leads to its end. */
const LEAST_TO_READ_PX = 56
/** A match so close to an edge is hard to see. */
const MATCH_MARGIN_PX = 40

interface ScrollPlace {
  isPinned: boolean
  limit: number
  /** The turn at the upper edge, and how far above the edge it begins. Unlike pixels, it is the same after a new start. */
  turn: string | null
  offset: number
}

/** Where each chat was left. */
const places = new Map<string, ScrollPlace>()

export const rememberedLimit = (key: string) => places.get(key)?.limit

interface ScrollingOptions {
  /** Under which its place is remembered. */
  placeKey: string
  /** How many turns are read. */
  limit: number
  /** How many are shown: more than that, once the conversation has gone on. */
  turnCount: number
  /** Changes with everything that may put something new at the end. */
  content: unknown
  /** The place of the first turn that is shown; null while nothing is. */
  firstTurn: number | null
  /** The agent has finished something that the person hasn't seen: they come for that. */
  hasNews: boolean
}

/** Keeps a chat at its end while the person is there, and everything in its place while they are not. */
export function useScrolling(options: ScrollingOptions) {
  const { placeKey, limit, turnCount, content, firstTurn, hasNews } = options
  const scroller = useRef<HTMLDivElement>(null)
  const column = useRef<HTMLDivElement>(null)
  const isPinned = useRef(hasNews || (places.get(placeKey)?.isPinned ?? true))
  const isPlaced = useRef(false)
  /** The chat came back to where it was left, and nobody has scrolled it since. */
  const isRestored = useRef(false)
  /** Where the end was when the chat went there itself. */
  const endTop = useRef(Number.NaN)
  /** In pixels, when the chat was last looked at. */
  const width = useRef(0)
  const widthChangedAt = useRef(Number.NEGATIVE_INFINITY)
  const [reading] = useState(() => new ReadingPlace())
  const hasHands = useHands(scroller)
  /** All lines break anew then. */
  const hasNewWidth = () => {
    const { clientWidth } = scroller.current!
    if (![0, clientWidth].includes(width.current)) widthChangedAt.current = performance.now()
    width.current = clientWidth
    return performance.now() - widthChangedAt.current <= DRAWN_AFTER_MS
  }
  /** Whoever selects, opens or folds something there doesn't want it to move away. */
  const isHeld = () => !hasNewWidth() && hasHands()
  const [isAtEnd, setIsAtEnd] = useState(isPinned.current)
  const [canJump, setCanJump] = useState(true)
  /** A turn that the person is led to. It may be drawn only now. */
  const [lit, setLit] = useState<{ turn: number } | null>(null)

  const note = useEffectEvent(() => {
    const area = scroller.current
    if (!area || !isPlaced.current) return
    reading.note(area, column.current!)
    setCanJump(hasMoreToRead(area))
    const below = area.scrollHeight - area.scrollTop - area.clientHeight
    // Turns that are drawn only now have made it longer, and nobody has left its end.
    const hasGrown = isPinned.current && !isHeld() && Math.abs(area.scrollTop - endTop.current) <= 1
    // Until the turns there are drawn, the place where it was left may seem to be the end.
    isRestored.current &&= reading.isKept(area)
    isPinned.current =
      hasGrown || (below < Math.min(STICK_PX, area.clientHeight * STICK_SHARE) && !isRestored.current)
    setIsAtEnd(isPinned.current)
    places.set(placeKey, {
      isPinned: isPinned.current,
      limit: isPinned.current ? limit : Math.max(limit, turnCount),
      ...upperTurn(area, column.current!),
    })
  })
  const goToEnd = (area: HTMLElement) => {
    area.scrollTop = area.scrollHeight
    endTop.current = area.scrollTop
  }
  const follow = useEffectEvent(() => {
    const area = scroller.current
    if (!area) return
    // What was sent before the conversation could be read stays in sight, too.
    if (!isPlaced.current) return isPinned.current ? goToEnd(area) : undefined
    // All of a conversation that begins anew is in sight, wherever the person was in the one before.
    const isLonger = area.scrollHeight > area.clientHeight
    setCanJump(hasMoreToRead(area))
    const isReading = !isPinned.current && isLonger
    if (isReading) reading.keep(area)
    // Whoever has hands on it may have the end in sight again.
    if (isHeld() || (!isPinned.current && !isReading)) note()
    else if (!isReading) goToEnd(area)
  })

  // biome-ignore lint/correctness/useExhaustiveDependencies: the content has changed
  useLayoutEffect(() => {
    const area = scroller.current!
    if (firstTurn === null) return
    const isNew = !isPlaced.current
    isPlaced.current = true
    if (isNew && !isPinned.current) {
      restore(area, reading, places.get(placeKey)!)
      isRestored.current = true
    } else if (isNew) goToEnd(area)
    else follow()
  }, [content, firstTurn, placeKey])

  const isShown = firstTurn !== null
  const settle = useEffectEvent(() => {
    if (!isRestored.current) return
    isRestored.current = false
    note()
  })
  useEffect(() => {
    if (!isShown) return
    const timer = setTimeout(() => settle(), DRAWN_AFTER_MS)
    return () => clearTimeout(timer)
  }, [isShown])
  useEffect(() => {
    // Pictures come, turns are drawn for the first time, the message box grows.
    const sizes = new ResizeObserver(() => follow())
    sizes.observe(scroller.current!)
    sizes.observe(column.current!)
    return () => sizes.disconnect()
  }, [])
  const goTo = useEffectEvent((turn: number) => toTurn(turn))
  useLayoutEffect(() => {
    if (!lit) return
    goTo(lit.turn)
    const timer = setTimeout(setLit, FOUND_LIGHT_MS, null)
    return () => clearTimeout(timer)
  }, [lit])

  const scrollTo = (top: number) => {
    scroller.current!.scrollTop = top
    note()
  }
  const toTurn = (turn: number) => {
    const row = scroller.current!.querySelector(`[data-turn="${turn}"]`)
    if (!row) return
    isPinned.current = false
    reading.put(scroller.current!, row, 0)
    note()
  }
  /** Unless it can be seen well already, a match comes a third of the way down, and below the search field. */
  const toMatch = (match: Range) => {
    const area = scroller.current!
    const { top, bottom, height } = area.getBoundingClientRect()
    const covered = Number.parseFloat(getComputedStyle(area).scrollPaddingTop) || 0
    const found = match.getBoundingClientRect()
    const isInSight =
      found.top >= top + Math.max(covered, MATCH_MARGIN_PX) && found.bottom <= bottom - MATCH_MARGIN_PX
    isPinned.current = false
    reading.put(area, match, isInSight ? found.top - top : Math.max(covered, height / 3))
    note()
  }
  return {
    scroller,
    column,
    isAtEnd,
    /** To the end, when the chat isn't there. */
    canJump,
    litTurn: lit?.turn ?? null,
    note: () => note(),
    toTurn,
    toMatch,
    reveal: (turn: number) => setLit({ turn }),
    /** Before more turns are asked for. */
    holdForEarlier: () => {
      note()
      isPinned.current = false
    },
    /** Before turns come between those that are shown: one of these stays where it is. */
    holdInSight: () => {
      const area = scroller.current!
      const { top, bottom } = area.getBoundingClientRect()
      const row = isPinned.current ? lastAbove(column.current!, bottom) : firstBelow(column.current!, top)
      if (!row) return
      isPinned.current = false
      reading.put(area, row, row.getBoundingClientRect().top - top)
    },
    toEnd: () => {
      isPinned.current = true
      goToEnd(scroller.current!)
      note()
    },
    toTop: () => scrollTo(0),
    byPage: (direction: 1 | -1) => {
      const area = scroller.current!
      const line = Number.parseFloat(getComputedStyle(area).lineHeight) || LINE_HEIGHT_PX
      scrollTo(area.scrollTop + direction * Math.max(1, area.clientHeight - line))
    },
    pin: () => {
      isPinned.current = true
    },
  }
}

/** Tells whether the person has their hands on the text: they select, or have just opened something. */
function useHands(scroller: RefObject<HTMLElement | null>): () => boolean {
  const isPressed = useRef(false)
  useEffect(() => {
    const area = scroller.current!
    const press = () => {
      isPressed.current = true
    }
    const letGo = () => {
      // What the press opened has its size after the next frame.
      requestAnimationFrame(() =>
        requestAnimationFrame(() => {
          isPressed.current = false
        }),
      )
    }
    area.addEventListener('pointerdown', press)
    area.addEventListener('keydown', press)
    window.addEventListener('pointerup', letGo)
    window.addEventListener('pointercancel', letGo)
    window.addEventListener('keyup', letGo)
    // Whoever goes to another window lets go of the keys there.
    window.addEventListener('blur', letGo)
    return () => {
      area.removeEventListener('pointerdown', press)
      area.removeEventListener('keydown', press)
      window.removeEventListener('pointerup', letGo)
      window.removeEventListener('pointercancel', letGo)
      window.removeEventListener('keyup', letGo)
      window.removeEventListener('blur', letGo)
    }
  }, [scroller])
  return () => {
    const selection = getSelection()
    const isSelecting =
      selection !== null && !selection.isCollapsed && scroller.current!.contains(selection.anchorNode)
    return isPressed.current || isSelecting
  }
}

const hasMoreToRead = ({ scrollHeight, clientHeight }: Element) =>
  scrollHeight > clientHeight && clientHeight >= LEAST_TO_READ_PX

function upperTurn(area: Element, column: Element): Pick<ScrollPlace, 'turn' | 'offset'> {
  const { top } = area.getBoundingClientRect()
  const row = firstBelow(column, top) ?? lastAbove(column, top)
  return row
    ? { turn: row.dataset['turn']!, offset: top - row.getBoundingClientRect().top }
    : { turn: null, offset: 0 }
}

function restore(area: HTMLElement, reading: ReadingPlace, { turn, offset }: ScrollPlace): void {
  const row = turn === null ? null : area.querySelector<HTMLElement>(`[data-turn="${turn}"]`)
  if (!row) return
  // With a guessed height, a long turn would end before the line that was read, and never be drawn.
  for (const element of [row.parentElement!, row]) element.style.contentVisibility = 'visible'
  reading.put(area, row, -offset)
}
