/*
 * Works out which session a report belongs to by looking at the elements on the page that carry a
 * session id. resolveTerminalTarget tries three sources in turn and names the one that answered.
 * Both the pointing and the fallbacks rest on visibleWith, which measures the page anew at each
 * call.
 */
import type { Box } from '../../../../tellwick/picking/describe-element'
import type { TerminalTarget } from '../../../shared/feedback/terminal-facts'

const SESSION_ATTRIBUTE = 'data-session-id'
const SIDEBAR_SESSION_ATTRIBUTE = 'data-session-item'

/** The session that a report is about: where the person pointed, else where they typed last, else the only one there. */
export function resolveTerminalTarget(box: Box | null, lastFocused: string | null): TerminalTarget | null {
  const picked = box && sessionContaining(box)
  if (picked) return { sessionId: picked, source: 'picked' }
  const shown = visibleWith(SESSION_ATTRIBUTE).map(({ sessionId }) => sessionId)
  // A session that was typed in but is no longer on screen is passed over.
  if (lastFocused !== null && shown.includes(lastFocused))
    return { sessionId: lastFocused, source: 'focused' }
  // The set counts sessions, not elements: two elements of one session still give it, while none
  // or two different ones give null.
  return new Set(shown).size === 1 ? { sessionId: shown[0]!, source: 'visible' } : null
}

export const sessionOfNode = (node: EventTarget | null): string | null =>
  (node instanceof Element && node.closest(`[${SESSION_ATTRIBUTE}]`)?.getAttribute(SESSION_ATTRIBUTE)) || null

/** The smallest of those around the middle of the box. */
function sessionContaining({ x, y, width, height }: Box): string | null {
  const [middleX, middleY] = [x + width / 2, y + height / 2]
  // Sidebar entries count only for pointing; the fallbacks above look at the first attribute
  // alone.
  const around = [...visibleWith(SESSION_ATTRIBUTE), ...visibleWith(SIDEBAR_SESSION_ATTRIBUTE)].filter(
    ({ box }) => box.left <= middleX && middleX <= box.right && box.top <= middleY && middleY <= box.bottom,
  )
  const [smallest] = around.sort((one, other) => areaOf(one.box) - areaOf(other.box))
  return smallest?.sessionId ?? null
}

const areaOf = ({ width, height }: DOMRect) => width * height

function visibleWith(attribute: string): { sessionId: string; box: DOMRect }[] {
  return [...document.querySelectorAll(`[${attribute}]:not([${attribute}=""])`)]
    .filter(element => element.checkVisibility({ visibilityProperty: true }))
    .map(element => ({ sessionId: element.getAttribute(attribute)!, box: element.getBoundingClientRect() }))
    .filter(({ box }) => areaOf(box) > 0)
}
