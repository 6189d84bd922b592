/*
 * Draws the search bar of a chat and keeps its matches in step with what is typed and what is
 * drawn. A new query or version makes a layout effect search the turns again; the ranges found are
 * then painted, with the current one marked apart. Moving is separate from finding: only a new
 * step object calls onGo, so turns that grow during a search change the count and the marks
 * without scrolling the chat.
 */
import { ChevronDown, ChevronUp, Search, X } from 'lucide-react'
import {
  type KeyboardEvent,
  type MouseEvent,
  type RefObject,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { IconButton } from '../../ui/button'
import { classes } from '../../ui/classes'
import { useClosedByBack } from '../../ui/layers/keyboard'
import over from '../../ui/over-session.module.css'
import styles from './find-bar.module.css'
import { findInTurns, paintFindMatches } from './find-in-turns'

interface ChatFindProps {
  scroller: RefObject<HTMLElement | null>
  /** Changes whenever what the chat draws may have. */
  version: unknown
  /** Grows with every wish to search. */
  focusCount: number
  /** Earlier turns aren't loaded. */
  isPartial: boolean
  /** The person is about to type. */
  onType(): void
  /** Brings a match into sight. */
  onGo(match: Range): void
  onClose(): void
}

/** The field keeps it: on a phone, the bar would leave the finger together with the keyboard. */
const keepKeyboard = (event: MouseEvent) => event.preventDefault()

/** Looks for words in the turns as they are drawn. */
export function ChatFind({ scroller, version, focusCount, isPartial, onType, onGo, onClose }: ChatFindProps) {
  const field = useRef<HTMLInputElement>(null)
  useClosedByBack(onClose)
  // Serves only as this bar's key among the painted marks. It must stay the same object for as
  // long as the bar lives, or old marks would remain under a key that nobody removes.
  const [bar] = useState(() => ({}))
  const [query, setQuery] = useState('')
  const [found, setFound] = useState<{ of: string; matches: readonly Range[] }>({ of: '', matches: [] })
  const { matches } = found
  /** Each step is a new object: it leads to the match, and what the agent writes doesn't. */
  const [step, setStep] = useState({ index: 0 })
  // The matches can shrink under a step: with index 7 and three matches left, this gives 2. With
  // none it gives 0, and current is undefined.
  const index = Math.min(step.index, Math.max(0, matches.length - 1))
  const current = matches[index]

  // biome-ignore lint/correctness/useExhaustiveDependencies: each wish gives it the keyboard
  useEffect(() => {
    field.current!.focus()
    field.current!.select()
  }, [focusCount])
  // biome-ignore lint/correctness/useExhaustiveDependencies: what is drawn has changed
  useLayoutEffect(() => {
    setFound({ of: query, matches: findInTurns(scroller.current!, query) })
  }, [scroller, query, version])
  useLayoutEffect(() => paintFindMatches(bar, { all: matches, current }), [bar, matches, current])
  // Kept apart from the painting above, so that marks are taken away when the bar goes and not
  // between two paintings.
  useEffect(() => () => paintFindMatches(bar, null), [bar])
  const shownStep = useRef(step)
  const goTo = useEffectEvent(onGo)
  useLayoutEffect(() => {
    // Right after typing, the matches still belong to the previous query, so the step stays open
    // until found.of has caught up. It also stays open while nothing matches, and is followed once
    // a match appears. The step from the first render counts as shown: opening the bar moves
    // nothing.
    if (shownStep.current === step || !current || found.of !== query) return
    shownStep.current = step
    goTo(current)
  }, [step, current, found, query])

  const stepBy = (by: number) => {
    // Wraps at both ends: of five matches, back from 0 gives (0 - 1 + 5) % 5 = 4, and on from 4
    // gives 0. With a single match the index stays, but the new object leads to it again.
    if (matches.length > 0) setStep({ index: (index + by + matches.length) % matches.length })
  }
  const handleKey = (event: KeyboardEvent) => {
    // During composition, Enter and the arrows belong to the input method.
    if (event.nativeEvent.isComposing) return
    const isChord = event.metaKey || event.ctrlKey
    if (event.key === 'Escape') onClose()
    else if (event.key === 'Enter') stepBy(event.shiftKey ? -1 : 1)
    else if (event.key === 'ArrowDown' && !isChord) stepBy(1)
    else if (event.key === 'ArrowUp' && !isChord) stepBy(-1)
    else return
    event.preventDefault()
    event.stopPropagation()
  }
  const isBlank = query.trim() === ''
  return (
    <search className={classes(over.find, styles.bar)}>
      <Search size={14} />
      <input
        ref={field}
        placeholder="Find in this chat"
        aria-label="Find in this chat"
        spellCheck={false}
        autoComplete="off"
        value={query}
        onFocus={onType}
        onChange={event => {
          setQuery(event.target.value)
          // Needed even if the index was 0 already: the new object is what leads to the first
          // match of the new query.
          setStep({ index: 0 })
        }}
        onKeyDown={handleKey}
      />
      <span className={styles.found}>
        <span className={styles.count} aria-live="polite">
          {!isBlank && (matches.length > 0 ? `${index + 1} / ${matches.length}` : 'No match')}
        </span>
        {isPartial && !isBlank && (
          <span
            className={styles.note}
            title="Earlier turns are not loaded — «Show earlier» at the top adds them to the search"
          >
            shown turns
          </span>
        )}
      </span>
      <IconButton
        size="small"
        title="Previous match (⇧Enter)"
        aria-label="Previous match"
        disabled={matches.length === 0}
        onMouseDown={keepKeyboard}
        onClick={() => stepBy(-1)}
      >
        <ChevronUp size={14} />
      </IconButton>
      <IconButton
        size="small"
        title="Next match (Enter)"
        aria-label="Next match"
        disabled={matches.length === 0}
        onMouseDown={keepKeyboard}
        onClick={() => stepBy(1)}
      >
        <ChevronDown size={14} />
      </IconButton>
      <IconButton size="small" title="Close (Esc)" aria-label="Close find" onClick={onClose}>
        <X size={14} />
      </IconButton>
    </search>
  )
}
