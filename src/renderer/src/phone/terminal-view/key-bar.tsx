/*
 * Draws the row of keys and reports each press through onKey. Plain keys report on click, while
 * arrows also go through a key repeat that follows the pointer from press to release. Pressing a
 * key never takes the focus, so the phone's keyboard stays up.
 */
import { type PointerEvent, useEffect, useEffectEvent, useState } from 'react'
import styles from './key-bar.module.css'
import { createKeyRepeat, KEY_BAR_ITEMS, type KeyBarItem } from './keys'

interface KeyBarProps {
  /** Somebody takes the keys. */
  isLive: boolean
  /** The next key goes with Ctrl. */
  isCtrlHeld: boolean
  onKey(key: KeyBarItem): void
}

export const KeyBar = ({ isLive, isCtrlHeld, onKey }: KeyBarProps) => (
  // biome-ignore lint/a11y/useSemanticElements: a fieldset is for forms
  <div className={styles.bar} role="group" aria-label="Keys" aria-disabled={!isLive}>
    {KEY_BAR_ITEMS.map(key => (
      <KeyBarButton key={key.item} item={key} held={key.item === 'Ctrl' && isCtrlHeld} onKey={onKey} />
    ))}
  </div>
)

interface KeyBarButtonProps {
  item: KeyBarItem
  held: boolean
  onKey(key: KeyBarItem): void
}

function KeyBarButton({ item, held, onKey }: KeyBarButtonProps) {
  // The key repeat is made once, yet this calls the onKey of the latest render.
  const send = useEffectEvent(() => onKey(item))
  // Made in the state's initializer, so that one repeat lasts as long as the button; keys other
  // than arrows have none.
  const [press] = useState(() => ('arrow' in item ? createKeyRepeat(() => send()) : null))
  // A repeat still running when the button goes must not send any more.
  useEffect(() => () => press?.cancel(), [press])
  const down = (event: PointerEvent) => {
    // The keyboard stays with the line.
    event.preventDefault()
    press?.press(event.clientX, event.clientY)
  }
  return (
    <button
      type="button"
      aria-label={item.name}
      aria-pressed={item.item === 'Ctrl' ? held : undefined}
      onPointerDown={down}
      onMouseDown={event => event.preventDefault()}
      onPointerMove={event => press?.move(event.clientX, event.clientY)}
      onPointerUp={() => press?.release()}
      onPointerLeave={() => press?.release()}
      onPointerCancel={() => press?.cancel()}
      onContextMenu={event => event.preventDefault()}
      onClick={() => {
        // Without a repeat this is undefined, and the click counts. For an arrow, a false from
        // takeClick keeps the click from sending the key.
        if (press?.takeClick() !== false) onKey(item)
      }}
    >
      <span data-sign={item.label.length === 1 || undefined}>{item.label}</span>
    </button>
  )
}
