/*
 * Explains the words and marks of the related list in a panel. `useHelp` keeps two flags, pinned
 * and hovered, and either one shows the panel. The caller holds its result and gives the same one
 * to the button and the panel, so both act on shared state.
 */
import { Info } from 'lucide-react'
import { useState } from 'react'
import { IconButton } from '../../ui/button'
import { SUBMENU_ATTRIBUTE, useCloseOnPressOutside } from '../../ui/layers/close-on-outside'
import styles from './related-list.module.css'

/**
 * The terms serve as React keys in the panel and must differ from each other.
 */
const HELP_LINES = [
  ['Talk', 'a session with the Talk role — opened for you to talk in'],
  [
    'connected',
    'an older pair: an agent typed into a session it had not opened (new pairs are not made this way)',
  ],
  [
    'by hand',
    'dragged onto a session in the sidebar, or added here — it goes under the session it was dropped on. An agent adds the same kind of pair when it takes over a session',
  ],
  ['Grey text', "the session's project (workspace) name"],
  ['Idle / Working / Waiting for you / Starting / Exited', 'what the session is doing right now'],
  ['Dot', 'grey = idle · blue, pulsing = working · amber, pulsing = waiting for you · red = exited'],
  ['#', 'copy the session ID'],
  ['×', 'remove it from this list (the session keeps running)'],
  ['Drag', 'drop a session row onto another in the sidebar to put it under that one'],
] as const

/** Shown while the pointer asks for it, and for longer once it was pressed. */
export function useHelp() {
  const [isPinned, setIsPinned] = useState(false)
  const [isHovered, setIsHovered] = useState(false)
  return {
    isPinned,
    setIsPinned,
    setIsHovered,
    isShown: isPinned || isHovered,
    // Clears both flags. The pointer may still rest on the button, and dropping the pin alone
    // would leave the panel open.
    hide() {
      setIsPinned(false)
      setIsHovered(false)
    },
  }
}

type Help = ReturnType<typeof useHelp>

/**
 * A press while the panel is merely hovered pins it instead of closing it. A press while it is
 * pinned hides it even under the pointer, and hovering shows it again only after the pointer has
 * left and come back.
 */
export const HelpButton = ({ help }: { help: Help }) => (
  <IconButton
    size="small"
    title="What do these labels mean?"
    aria-pressed={help.isPinned}
    // A press on it closes the panel by its own click, not as one outside.
    {...{ [SUBMENU_ATTRIBUTE]: 'help' }}
    onClick={() => (help.isPinned ? help.hide() : help.setIsPinned(true))}
    onPointerEnter={() => help.setIsHovered(true)}
    onPointerLeave={() => help.setIsHovered(false)}
  >
    <Info size={14} />
  </IconButton>
)

export function HelpPanel({ help }: { help: Help }) {
  // A press outside removes the pin and leaves the hover flag to the pointer events.
  const panel = useCloseOnPressOutside(() => help.setIsPinned(false))
  return (
    <div
      ref={panel}
      className={styles.help}
      role="note"
      onPointerEnter={() => help.setIsHovered(true)}
      onPointerLeave={() => help.setIsHovered(false)}
    >
      {HELP_LINES.map(([term, meaning]) => (
        <p key={term}>
          <b>{term}</b> — {meaning}
        </p>
      ))}
    </div>
  )
}
