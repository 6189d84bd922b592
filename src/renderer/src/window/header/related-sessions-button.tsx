/*
 * Draws the button that toggles the map around the viewed session. Its pressed look comes from the
 * model and not from a state of its own, so it also follows the `toggleRelated` keys, which run
 * the same `toggleMapAround`.
 */
import { Waypoints } from 'lucide-react'
import { useWindow } from '../../model/model'
import { mapAroundInFront, toggleMapAround } from '../../model/tabs/map-tab'
import { useShortcutHint } from '../../shortcuts/active-shortcuts'
import { IconButton } from '../../ui/button'
import styles from './header.module.css'

/** Opens the map around the viewed session, and goes back to it. */
export function RelatedSessionsButton({ isCompact }: { isCompact: boolean }) {
  const hint = useShortcutHint()
  return (
    <IconButton
      size={isCompact ? 'tiny' : 'medium'}
      className={isCompact ? undefined : styles.related}
      title={hint('Related', 'toggleRelated')}
      aria-label="Related"
      aria-pressed={useWindow(mapAroundInFront)}
      onClick={toggleMapAround}
    >
      <Waypoints size={isCompact ? 14 : 16} />
    </IconButton>
  )
}
