import type { MouseEvent } from 'react'
import { hasPrimaryModifier } from '../../shortcuts/platform-keys'
import { isMac } from '../../ui/mac'

/**
 * What a press on a session does: a click looks at it beside the page. Enter and Space, which click without a pointer, and a
 * click with the primary modifier go to the session itself.
 */
const pressAction = (clickCount: number, primaryModifier: boolean): 'peek' | 'go' =>
  clickCount === 0 || primaryModifier ? 'go' : 'peek'

/** Looks at a session without a pointer. */
export const PEEK_KEYS = isMac ? '⇧Enter' : 'Shift+Enter'

export const pressActionOf = (event: MouseEvent) =>
  event.detail === 0 && event.shiftKey ? 'peek' : pressAction(event.detail, hasPrimaryModifier(event))
